/// Texels of every format, in every way in which textures are stored: what blits, fills and clears
/// leave, compared with plain copies on the CPU.
///
/// Some of all cases, which `SEED` chooses; as many as `ROUNDS` says.
#include <algorithm>
#include <cstring>
#include <random>

#include "driver/resources/textures/fenwor_texture.h"
#include "driver/texture_access/compressed_formats.h"
#include "driver/texture_access/interchange_memory.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/panesh/panesh.h"
#include "platform/tellan/pack_color.h"
#include "tests/blit/blit_encoders.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

/// Surfaces have tiles, which may be compressed.
enum class Storage { plain, compressed, layers, tiles, surface, pages };

// One thing to test: a format, a way of storing it, and how much may be lost. Everything in
// compare() follows from these three values, so the printed form of a Case, with SEED, is enough
// to find a failure again.
struct Case {
    std::uint16_t pixelFormat;
    Storage storage;
    std::uint32_t footprint;  ///< 0: nothing may be lost

    friend std::ostream& operator<<(std::ostream& out, const Case& c) {
        // The storage is the index, so the names must stand in the order of Storage. A new kind of
        // storage needs its name at the same place here, or the last kinds would read past the end
        // of the array.
        constexpr const char* names[] = {"plain",    "compressed",   "in layers",
                                         "in tiles", "in a surface", "in pages"};
        return out << "format " << c.pixelFormat << ' ' << names[int(c.storage)] << ", footprint "
                   << c.footprint;
    }
};

/// What comes next waits for what came before.
void putInOrder(auto& encoder) {
    // Only some encoders have this method, and the function takes any of them. For the others the
    // branch is dropped when the template is compiled, and the call does nothing.
    if constexpr (requires { encoder.barrierAfterEncoderStages(0, 0, 0); }) {
        // Both stages stand on both sides, so it does not matter whether a step runs as a blit or
        // as a dispatch: the next one waits for either.
        constexpr std::uint64_t all = TLQ4StagesDispatch | TLQ4StagesBlit;
        encoder.barrierAfterEncoderStages(all, all, 0);
    }
}

const TextureFormat& formatOf(std::uint64_t pixelFormat) {
    return Fenwo::TextureFormatTable::chooseTextureFormatOBJC(pixelFormat);
}

// Yields 15 cases for each format that passes the filter: three kinds of storage that are tried
// without losses only, and three more with each of the footprints 0 to 3. The order is fixed, so a
// seed picks the same cases as long as the table of formats stays the same.
std::vector<Case> allCases() {
    std::vector<Case> cases;
    // This bound is itself left out: 649 is the last number that is tried. Formats with higher
    // numbers would not be tested until it is raised.
    constexpr std::uint16_t lastFormat = 650;
    for (std::uint16_t i = 1; i < lastFormat; ++i) {
        const auto& format = formatOf(i);
        // What remains has one plane in which every texel has bytes of its own. anyTexel(),
        // anyImage() and the comparisons compute places as y * width + x times the bytes of a
        // texel, which holds for nothing else.
        if (!format.isSupported() || format.video || format.planeCount > 1 ||
            format.isBlockCompressed() || format.isDepthOrStencil()) {
            continue;
        }
        cases.push_back({i, Storage::plain, 0});
        cases.push_back({i, Storage::tiles, 0});
        cases.push_back({i, Storage::pages, 0});
        for (std::uint32_t footprint = 0; footprint < 4; ++footprint) {
            cases.push_back({i, Storage::compressed, footprint});
            cases.push_back({i, Storage::layers, footprint});
            cases.push_back({i, Storage::surface, footprint});
        }
    }
    return cases;
}

// GoogleTest makes a new object for each test, so _random, _heap and _count start afresh. Tests
// that don't seed _random use the default seed of std::mt19937 and thus get the same texels in
// every run.
class StoredFormats : public Blits {
protected:
    // Neither side is a multiple of 32, and 72 is not one of 16 either. So the last column and row
    // of areas are cut off by the edge (80 = 2 * 32 + 16, 72 = 2 * 32 + 8), and the lowest tiles
    // of 16 are only half filled.
    static constexpr std::uint64_t width = 80, height = 72, layers = 4;
    /// Lossy macroblocks have room for plain areas of this size.
    static constexpr std::uint64_t areaSide = 32;

    // The result is null if there is no such texture. For Storage::pages, _heap must be set
    // before, and the texture has no memory until mapAll() is called.
    Ref<GantrelTellanTexture> makeTexture(const Case& c, std::uint64_t level);
    Ref<GantrelTellanTexture> makeOnSurface(TLQTextureDescriptor& descriptor, Storage storage,
                                            std::uint64_t tileSide, std::uint64_t tileBytes);
    Ref<_TLQHeap> makeHeap(std::uint64_t type, std::uint64_t size);
    void mapAll(GantrelTellanTexture& texture);
    Bytes anyTexel(std::uint16_t pixelFormat);
    Bytes anyImage(const Case& c);
    void compare(const Case& c);

    /// Whether the CPU and blits find the same texels in it. `stored`: the format of its memory.
    void meetTheCPU(GantrelTellanTexture& texture, std::uint16_t stored);

    Ref<GantrelTellanTexture> makeAnything(std::uint16_t pixelFormat);
    void fillAndRead(GantrelTellanTexture& texture);

    std::mt19937 _random;
    // makeTexture() takes textures in pages from it. makeAnything() puts a new one here whenever
    // it wants a heap.
    Ref<_TLQHeap> _heap;
    std::size_t _count = 0;  ///< of the cases that the device has
};

// Makes the texture so large that its level `level` has exactly width x height texels. So
// compare() can use the same image and the same regions for every case, whichever level it looks
// at.
Ref<GantrelTellanTexture> StoredFormats::makeTexture(const Case& c, std::uint64_t level) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = c.pixelFormat;
    // With level 1 the texture has 160 x 144 texels, and the second of its two levels has the 80 x
    // 72 that the tests expect.
    descriptor->width = width << level;
    descriptor->height = height << level;
    descriptor->mipmapLevelCount = level + 1;
    descriptor->usage = TLQTextureUsageRenderTarget | TLQTextureUsageShaderRead;
    descriptor->compressionFootprint = c.footprint;
    // Tiles, surfaces and pages keep the default mode of the descriptor; for the first two, the
    // surface says how they are stored.
    if (c.storage == Storage::plain) descriptor->compressionMode = TLQTextureCompressionModeNever;
    if (c.storage == Storage::compressed || c.storage == Storage::layers) {
        descriptor->compressionMode = TLQTextureCompressionModeAlways;
    }
    if (c.storage == Storage::layers) {
        // compare() uses one of these layers, which it chooses at random, so that errors in the
        // offset of a layer show up.
        descriptor->textureType = TLQTextureType2DArray;
        descriptor->arrayLength = layers;
        // The CPU knows only the smallest footprint of such textures.
        if (c.footprint % 3 != 0)
            descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    }
    if (c.storage == Storage::pages) return _heap->newTextureWithDescriptor(descriptor.get());
    // This relies on the order of the enumerators: plain, compressed and layers stand before
    // tiles. Pages stand behind but have already returned above, so only tiles and surface go on
    // from here.
    if (c.storage < Storage::tiles) return device->newTextureWithDescriptor(descriptor.get());

    const auto tiles = InterchangeTiledMemory::getPlaneInfo(
        0, c.pixelFormat, formatOf(c.pixelFormat).bytesPerElement());
    // Zero bytes mean that this format has no tiles with this footprint. The null that is returned
    // makes compare() skip the case without counting it.
    if (tiles.tileBytes[c.footprint] == 0) return nullptr;
    return makeOnSurface(*descriptor, c.storage, tiles.macroblock.tileWidth,
                         tiles.tileBytes[c.footprint]);
}

// Puts a texture on a surface of one plane and the same size. The tiles are square with `tileSide`
// texels a side, and each has room for `tileBytes`. Only Storage::surface gets a type of
// compression; with Storage::tiles the same layout holds bare texels.
Ref<GantrelTellanTexture> StoredFormats::makeOnSurface(TLQTextureDescriptor& descriptor,
                                                       Storage storage, std::uint64_t tileSide,
                                                       std::uint64_t tileBytes) {
    const auto surface = Panesh::make(
        {.planes = {{.width = descriptor.width,
                     .height = descriptor.height,
                     .addressFormat = PaneshAddressFormatInterchange,
                     .compressionType = storage == Storage::surface ? 2u : 0u,
                     .compressionFootprint = std::uint32_t(descriptor.compressionFootprint),
                     .compressedTileWidth = tileSide,
                     .compressedTileHeight = tileSide,
                     .bytesPerTile = tileBytes}}});
    return device->newTextureWithDescriptor(&descriptor, surface.get(), 0);
}

// Gives memory to every level of every slice of a sparse texture. This must happen before anything
// is written, as a sparse texture starts without memory behind its texels.
void StoredFormats::mapAll(GantrelTellanTexture& texture) {
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->resourceStateCommandEncoder();
    const auto slices = static_cast<ZarnFenworFamilyTexture&>(texture).impl()->sliceCount();
    // Counts slices first and levels second. With 4 slices, i = 5 is slice 1 of level 1.
    // fillAndRead() walks in the same order.
    for (std::uint64_t i = 0; i < slices * texture.mipmapLevelCount(); ++i) {
        // The region is as large as can be expressed, so that the size of each level need not be
        // computed here.
        encoder->updateTextureMapping(&texture, TLQSparseMappingModeMap,
                                      {{}, {~0ull, ~0ull, ~0ull}}, i / slices, i % slices);
    }
    encoder->endEncoding();
    buffer->commit();
    // The textures are used by other command buffers later, so the mapping has to be complete
    // before this returns.
    buffer->waitUntilCompleted();
}

/// Channels of 10 and 12 bits leave the lowest bits of their 16 empty. Nobody keeps padding.
Bytes StoredFormats::anyTexel(std::uint16_t pixelFormat) {
    // These numbers must name the formats whose channels have 10 bits in 16. If one were missing,
    // its texels would get random bits in places that need not come back, and the comparisons
    // would fail without a real error.
    const bool has10Bits = (576 <= pixelFormat && pixelFormat <= 579) || pixelFormat == 606 ||
                           pixelFormat == 552 || pixelFormat == 553;
    const bool has12Bits = 603 <= pixelFormat && pixelFormat <= 605;
    const bool isPadded = 300 <= pixelFormat && pixelFormat <= 325;
    Bytes texel(formatOf(pixelFormat).bytesPerElement());
    for (std::size_t i = 0; i < texel.size(); ++i) {
        texel[i] = std::uint8_t(_random());
        // The byte at an even place is the low one of its 16 bits. 0xC0 leaves its two highest
        // bits, which make 10 with the 8 bits of the byte behind it.
        if (i % 2 == 0 && has10Bits) texel[i] &= 0xC0;
        // Here four bits of the low byte remain, which make 12 with the high byte.
        if (i % 2 == 0 && has12Bits) texel[i] &= 0xF0;
        // The last of four channels is the padding. In a texel of 8 bytes these are bytes 6 and 7,
        // as 8 / 4 * 3 = 6.
        if (isPadded && i >= texel.size() / 4 * 3) texel[i] = 0;
    }
    return texel;
}

// Makes an image without gaps between its rows. Without losses, each texel is random. With a
// footprint, each area of 32 x 32 has one random texel throughout, so that lossy storage can keep
// it exactly and the tests can still compare byte by byte. An image of 80 x 72 then has 3 x 3
// areas.
Bytes StoredFormats::anyImage(const Case& c) {
    const auto texelBytes = formatOf(c.pixelFormat).bytesPerElement();
    Bytes image(width * height * texelBytes);
    for (std::uint64_t y = 0; y < height; ++y) {
        for (std::uint64_t x = 0; x < width; ++x) {
            auto* const texel = &image[(y * width + x) * texelBytes];
            const auto left = x % areaSide, above = y % areaSide;
            // Copies from the left neighbour, and in the first column of an area from the texel
            // above. Both are written already, as the loops go down the rows and from left to
            // right; another order would copy zeros. The texel at 33, 5 comes from 32, 5, that one
            // from 32, 4, and so on up to the random one at 32, 0.
            if (c.footprint != 0 && left != 0) {
                std::memcpy(texel, texel - texelBytes, texelBytes);
            } else if (c.footprint != 0 && above != 0) {
                std::memcpy(texel, texel - width * texelBytes, texelBytes);
            } else {
                std::ranges::copy(anyTexel(c.pixelFormat), texel);
            }
        }
    }
    return image;
}

// Sends one image through uploads, copies, fills, a clear and the CPU, and keeps in `expected`
// what must have come out at each step. The blits are all encoded first and leave their results
// side by side in one buffer; the checks follow in the same order, because `expected` changes
// along the way.
void StoredFormats::compare(const Case& c) {
    // Tiles have no levels, and of the footprints only the smallest is made for them.
    const bool hasLevels =
        c.storage == Storage::layers || (c.storage == Storage::compressed && c.footprint % 3 == 0);
    const std::uint64_t level = hasLevels ? 1 : 0;
    // The random number is drawn only for layers. Changes in the number of draws here or in
    // anyTexel() change everything that the same seed yields afterwards.
    const std::uint64_t slice = c.storage == Storage::layers ? _random() % layers : 0;
    const auto first = makeTexture(c, level), second = makeTexture(c, level);
    const auto plain = makeTexture({c.pixelFormat, Storage::plain, 0}, level);
    // The device has no such texture, which is no error in itself. The test that calls this makes
    // sure that it does not happen too often.
    if (!first) return;
    // The plain texture is no array, so its slice is 0 even when the others use a later one.
    const auto sliceOf = [&](const auto& texture) { return texture == plain ? 0 : slice; };
    ++_count;
    // If the first could be made, an equal second one must be possible, too, and every tested
    // format must exist in plain storage.
    ASSERT_TRUE(second && plain);
    if (c.storage == Storage::pages) {
        mapAll(*first);
        mapAll(*second);
    }
    // The image has plain areas if the case has a footprint, but the fill is always one texel and
    // thus cannot suffer from losses.
    const auto image = anyImage(c);
    const auto fill = anyTexel(c.pixelFormat);
    const auto texelBytes = fill.size();
    const auto row = width * texelBytes, bytes = height * row;
    const TLQSize whole{width, height, 1};
    // Covers x from 32 to 79 and y from 0 to 31. It starts at a multiple of areaSide and ends at
    // another one or at the edge of the texture, so each area is still of one colour afterwards,
    // as lossy storage needs.
    const TLQRegion filled{{areaSide, 0, 0}, {width - areaSide, areaSide, 1}};

    const auto uploaded = device->newBufferWithLength(bytes, 0);
    std::memcpy(uploaded->contents(), image.data(), bytes);
    // The places of the four downloads in `found`, each `bytes` long. The last enumerator counts
    // them and so gives the size of the buffer; a new step belongs before it.
    enum { sent, copied, fromPlain, withFill, steps };
    const auto found = device->newBufferWithLength(steps * bytes, 0);
    // The type of the encoder depends on the way that is tested, so the lambda is generic. Nothing
    // can be checked inside, as the commands have not run yet while they are encoded.
    run([&](auto& encoder) {
        // Nearly every step reads what the one before has written, and encoders with explicit
        // barriers give no order by themselves.
        const auto barrier = [&] { putInOrder(encoder); };
        const auto copy = [&](const auto& from, const auto& to, TLQOrigin origin, TLQSize size) {
            encoder.copyFromTexture(from.get(), sliceOf(from), level, origin, size, to.get(),
                                    sliceOf(to), level, origin, 0);
            barrier();
        };
        const auto download = [&](const auto& texture, std::uint64_t step) {
            encoder.copyFromTexture(texture.get(), sliceOf(texture), level, {}, whole, found.get(),
                                    step * bytes, row, bytes, 0);
            barrier();
        };
        encoder.copyFromBuffer(uploaded.get(), 0, row, bytes, whole, first.get(), slice, level, {},
                               0);
        barrier();
        download(first, sent);
        copy(first, second, {}, whole);
        download(second, copied);
        encoder.copyFromBuffer(uploaded.get(), 0, row, bytes, whole, plain.get(), 0, level, {}, 0);
        // Overwrites the texels that the copy from `first` left. Without this, `second` would
        // already hold the image, and a later copy from `plain` that did nothing would go
        // unnoticed. No barrier is needed before it, as the upload above goes to another texture.
        encoder.fillTexture(second.get(), level, slice, {{}, whole}, fill.data(), texelBytes);
        barrier();
        // Puts the middle column of areas, x from 32 to 63, into `plain`, where the same texels
        // already are. So `plain` must still hold the image, and damage done by a partial copy out
        // of compressed storage shows in the next download.
        copy(first, plain, {areaSide, 0, 0}, {areaSide, height, 1});
        copy(plain, second, {}, whole);
        download(second, fromPlain);
        // This comes last because it changes `first`, from which the steps above have read the
        // unchanged image.
        encoder.fillTexture(first.get(), level, slice, filled, fill.data(), texelBytes);
        barrier();
        download(first, withFill);
    });
    // A fatal failure within run() ends only the function in which it occurs, so it has to be
    // asked for here. The buffer would hold nothing that is worth comparing.
    if (HasFatalFailure()) return;

    auto expected = image;
    // Compares one download with `expected` and names the first texel that differs. With 4 bytes a
    // texel, a difference at byte 1300 is in texel 325, which is 5 4, as 325 = 4 * 80 + 5. It is
    // not fatal, so the later steps are checked as well.
    const auto expect = [&](const std::uint8_t* texels, const char* step) {
        const auto place = std::ranges::mismatch(expected, std::span(texels, bytes)).in1;
        const auto texel = std::uint64_t(place - expected.begin()) / texelBytes;
        EXPECT_EQ(place, expected.end())
            << c << ", " << step << ": " << texel % width << ' ' << texel / width;
    };
    const auto* const texels = static_cast<const std::uint8_t*>(found->contents());
    expect(texels + sent * bytes, "sent");
    expect(texels + copied * bytes, "copied");
    expect(texels + fromPlain * bytes, "by a texture that is not compressed");
    // Does on the CPU what a fill does: each texel of the region in `expected` gets the same
    // bytes.
    const auto paint = [&](const TLQRegion& region, const Bytes& texel) {
        for (std::uint64_t y = 0; y < region.size.height; ++y) {
            for (std::uint64_t x = 0; x < region.size.width; ++x) {
                std::ranges::copy(
                    texel,
                    &expected[(region.origin.y + y) * row + (region.origin.x + x) * texelBytes]);
            }
        }
    };
    paint(filled, fill);
    expect(texels + withFill * bytes, "filled");
    Bytes read(bytes);
    const auto description = static_cast<ZarnFenworFamilyTexture&>(*first).impl()->describe();
    // The CPU is asked only if it can read the memory: no level is compressed, or there is a
    // coding for the macroblocks. Textures in pages are left out altogether.
    if (c.storage != Storage::pages &&
        (description.compressedLevelCount == 0 || macroblockCoding(description))) {
        first->getBytes(read.data(), row, bytes, {{}, whole}, level, slice);
        expect(read.data(), "read by the CPU");
    }

    // By a pass, which may well do it without drawing.
    const TLQClearColor color{1, 0.5, 0.25, 1};
    Bytes cleared(16);
    // TLQPackColor() returns how many bytes it has written, and the texel is cut to that length.
    // No bytes mean that this format cannot be packed, and the test of the clear is left out; this
    // is why it stands at the end.
    cleared.resize(TLQPackColor(c.pixelFormat, color, cleared.data()));
    if (cleared.empty()) return;
    const auto buffer = queue->commandBuffer();
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    auto& attachment = pass->colorAttachments[0];
    // `second` still holds the whole image, so a clear that leaves out some texels is seen.
    attachment.texture = second;
    attachment.level = level;
    attachment.slice = slice;
    attachment.loadAction = TLQLoadActionClear;
    attachment.storeAction = TLQStoreActionStore;
    attachment.clearColor = color;
    // The pass draws nothing: loading clears the attachment, and storing keeps the result.
    buffer->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
    const auto encoder = buffer->blitCommandEncoder();
    // This overwrites the first download, which has been compared by now. So `texels` without an
    // offset is the right place to look below.
    encoder->copyFromTexture(second.get(), slice, level, {}, whole, found.get(), 0, row, bytes, 0);
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    // The description is read only if there is an error, as GoogleTest evaluates what is streamed
    // only on failure.
    ASSERT_FALSE(buffer->error()) << c << buffer->error()->description;
    paint({{}, whole}, cleared);
    expect(texels, "cleared by a pass");
}

Ref<_TLQHeap> StoredFormats::makeHeap(std::uint64_t type, std::uint64_t size) {
    TLQHeapDescriptor descriptor;
    descriptor.type = type;
    descriptor.size = size;
    if (type == TLQHeapTypeSparse) descriptor.sparsePageSize = TLQSparsePageSize16;
    return device->newHeapWithDescriptor(&descriptor);
}

TEST_P(StoredFormats, KeepTheirTexels) {
    // compare() needs the heap for the cases with pages, so it must exist before the first of
    // them.
    _heap = makeHeap(TLQHeapTypeSparse, 4 << 20);
    // Seeding before the shuffle makes SEED decide both which cases are run and which texels they
    // use.
    _random.seed(setting("SEED", 1));
    auto cases = allCases();
    std::ranges::shuffle(cases, _random);
    // With more rounds than cases, all cases run once; the list never grows.
    cases.resize(std::min<std::size_t>(cases.size(), setting("ROUNDS", 100)));
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c);
        compare(c);
    }
    // Cases that the device lacks are skipped silently, so without this a device that refused
    // everything would pass. Of 100 cases, at least 51 must have been compared.
    EXPECT_GT(_count, cases.size() / 2);
}

// ---- As the CPU sees them

void StoredFormats::meetTheCPU(GantrelTellanTexture& texture, std::uint16_t stored) {
    const TLQRegion all{{}, {texture.width(), texture.height(), 1}};
    const auto texelBytes = formatOf(stored).bytesPerElement();
    const auto row = all.size.width * texelBytes, bytes = all.size.height * row;
    const auto anything = [&] {
        Bytes texels;
        while (texels.size() < bytes) {
            const auto texel = anyTexel(stored);
            const auto run = _random() % 9;  // some macroblocks are worth to be compressed
            // A run has 1 to 9 equal texels, as `run` is 0 to 8 and both ends count. The second
            // condition cuts the last run, so that there are exactly `bytes` bytes.
            for (std::uint64_t i = 0; i <= run && texels.size() < bytes; ++i) {
                texels.insert(texels.end(), texel.begin(), texel.end());
            }
        }
        return texels;
    };
    const auto buffer = device->newBufferWithLength(bytes, 0);
    const auto written = anything(), uploaded = anything(), texel = anyTexel(stored);
    texture.replaceRegion(all, 0, 0, written.data(), row, 0);
    run([&](auto& encoder) {
        encoder.copyFromTexture(&texture, 0, 0, {}, all.size, buffer.get(), 0, row, bytes, 0);
    });
    EXPECT_EQ(contentOf(buffer), written) << "blits read something else";
    // The buffer still holds what was read from the texture. Other texels go back, so that an
    // upload that did nothing would be noticed.
    std::ranges::copy(uploaded, static_cast<std::uint8_t*>(buffer->contents()));
    run([&](auto& encoder) {
        encoder.copyFromBuffer(buffer.get(), 0, row, bytes, all.size, &texture, 0, 0, {}, 0);
    });
    Bytes read(bytes);
    texture.getBytes(read.data(), row, 0, all, 0, 0);
    EXPECT_EQ(read, uploaded) << "blits write something else";
    run([&](auto& encoder) { encoder.fillTexture(&texture, 0, 0, all, texel.data(), texelBytes); });
    texture.getBytes(read.data(), row, 0, all, 0, 0);
    // One check for each texel, which stops at the first wrong one and prints the offset of its
    // byte.
    for (std::uint64_t i = 0; i < bytes; i += texelBytes) {
        ASSERT_TRUE(std::equal(texel.begin(), texel.end(), &read[i])) << "fills, " << i;
    }
}

/// Whoever made the surface knows of them; the descriptor of a texture need not.
TEST_P(StoredFormats, EachSliceOfASurfaceHasItsLosses) {
    constexpr std::uint64_t side = 128, bytes = 4 * side * side;
    const auto surface = Panesh::make({.sliceCount = 2,
                                       .planes = {{.width = side,
                                                   .height = side,
                                                   .addressFormat = PaneshAddressFormatTiled,
                                                   .compressionType = 3,
                                                   .compressionFootprint = 3,
                                                   .compressedTileWidth = 16,
                                                   .compressedTileHeight = 16,
                                                   .dataBytes = bytes / 2}}});
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    // Neither mode nor footprint of the compression is set here, although the surface has both.
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = side;
    descriptor->usage = TLQTextureUsageShaderRead;
    const TLQRegion all{{}, {side, side, 1}};
    const auto found = device->newBufferWithLength(bytes, 0);
    // The surface has two slices, and each gets a texture of its own in which it is slice 0.
    for (const std::uint8_t slice : {0, 1}) {
        const auto texture =
            device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0, slice);
        ASSERT_TRUE(texture);
        // All bytes are equal, so nothing can be lost. The slices get 64 and 65: in the second
        // round the buffer still holds 64s, so a copy that did nothing, or read the other slice,
        // would be seen.
        const Bytes written(bytes, 64 + slice);
        texture->replaceRegion(all, 0, 0, written.data(), 4 * side, 0);
        run([&](auto& encoder) {
            encoder.copyFromTexture(texture.get(), 0, 0, {}, all.size, found.get(), 0, 4 * side,
                                    bytes, 0);
        });
        EXPECT_TRUE(contentOf(found) == written) << int(slice);
    }
}

/// A surface may be larger than the texture, and give its tiles and rows more room.
TEST_P(StoredFormats, LieWhereTheirSurfaceSays) {
    constexpr auto tiles = PaneshAddressFormatInterchange, levels = PaneshAddressFormatTiled;
    // With the order `tiles`, the surface states the bytes of one tile, and with `levels` those of
    // all its data. The first two rows differ only in that room: 16 x 16 texels of 4 bytes take
    // 1024 bytes as they are, and a tile gets 512 or 768.
    const struct {
        std::uint16_t pixelFormat;
        std::uint32_t order, footprint;
        std::uint64_t tileBytes, dataBytes = 0;
    } cases[] = {{TLQPixelFormatRGBA8, tiles, 3, 512},
                 {TLQPixelFormatRGBA8, tiles, 3, 768},
                 {TLQPixelFormatRGB10_A2, tiles, 1, 896},
                 {TLQPixelFormatARGBV16_XR10, tiles, 3, 1024},  // has no smaller tiles
                 {TLQPixelFormatRG10X12F, tiles, 3, 384},
                 {TLQPixelFormatRGBA8, levels, 0, 0, 1 << 18},
                 {TLQPixelFormatRGBA8, levels, 3, 0, 1 << 18}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "format " << c.pixelFormat << ", order " << c.order
                                        << ", footprint " << c.footprint);
        // The surface is 120 x 122, the texture 80 x 72. A row of tiles of 16 thus has 8 on the
        // surface, but the texture covers only 5 of them. Whoever counted 5 a row would find the
        // first row of tiles and miss the second.
        const auto surface = Panesh::make({.planes = {{.width = width + 40,
                                                       .height = height + 50,
                                                       .addressFormat = c.order,
                                                       .compressionType = 2,
                                                       .compressionFootprint = c.footprint,
                                                       .compressedTileWidth = 16,
                                                       .compressedTileHeight = 16,
                                                       .bytesPerTile = c.tileBytes,
                                                       .dataBytes = c.dataBytes}}});
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = c.pixelFormat;
        descriptor->width = width;
        descriptor->height = height;
        const auto texture = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
        ASSERT_TRUE(texture);
        constexpr TLQRegion all{{}, {width, height, 1}};
        const auto row = width * formatOf(c.pixelFormat).bytesPerElement(), bytes = height * row;
        // Footprint 3 makes anyImage() use plain areas, which survive in each of these cases, also
        // in those that lose nothing. The storage given here is not looked at.
        const Case plainAreas{c.pixelFormat, Storage::surface, 3};
        const auto first = anyImage(plainAreas), second = anyImage(plainAreas);
        const auto buffer = device->newBufferWithLength(bytes, 0);
        texture->replaceRegion(all, 0, 0, first.data(), row, 0);
        run([&](auto& encoder) {
            encoder.copyFromTexture(texture.get(), 0, 0, {}, all.size, buffer.get(), 0, row, bytes,
                                    0);
        });
        EXPECT_TRUE(contentOf(buffer) == first) << "blits read something else";
        // A different image goes back, as the buffer and the texture both hold the first one by
        // now.
        std::ranges::copy(second, static_cast<std::uint8_t*>(buffer->contents()));
        run([&](auto& encoder) {
            encoder.copyFromBuffer(buffer.get(), 0, row, bytes, all.size, texture.get(), 0, 0, {},
                                   0);
        });
        Bytes found(bytes);
        texture->getBytes(found.data(), row, 0, all, 0, 0);
        EXPECT_TRUE(found == second) << "blits write something else";
    }
}

/// A narrow texture has as many tiles of one size as of the other.
TEST_P(StoredFormats, OfBytesLieInTilesOfTwoSizes) {
    for (const std::uint16_t pixelFormat : {1, 10, 13, 20}) {
        // Compared with tiles of 16, these are less than one tile, one tile and a single row more,
        // one column of three, and three by two. The names hide the width and height of the class.
        for (const auto& [width, height] : {std::pair{8, 9}, {16, 17}, {16, 40}, {40, 17}}) {
            SCOPED_TRACE(testing::Message()
                         << "format " << pixelFormat << ", " << width << " x " << height);
            const auto descriptor = platform::make<TLQTextureDescriptor>();
            descriptor->pixelFormat = pixelFormat;
            descriptor->width = std::uint64_t(width);
            descriptor->height = std::uint64_t(height);
            descriptor->usage = TLQTextureUsageShaderRead | TLQTextureUsageRenderTarget;
            const auto texelBytes = formatOf(pixelFormat).bytesPerElement();
            for (const auto storage : {Storage::tiles, Storage::surface}) {
                for (const std::uint64_t side : {16, 32}) {
                    SCOPED_TRACE(testing::Message() << "surface with tiles of " << side);
                    const auto make = [&, storage = storage] {
                        // Each tile has room for all its texels without compression: 16 x 16 of
                        // one byte take 256 bytes, 32 x 32 of two bytes 2048.
                        return makeOnSurface(*descriptor, storage, side, side * side * texelBytes);
                    };
                    // Two bytes are coded in other ways, too.
                    if (texelBytes == 2 && side == 16 && storage == Storage::surface) {
                        // This combination must be refused: there is no texture, and exactly one
                        // report. The collector has to exist before make() is called to receive
                        // it.
                        const TLQReportCollector refusals;
                        EXPECT_FALSE(make());
                        EXPECT_EQ(refusals.reports().size(), 1u);
                        continue;
                    }
                    const auto texture = make();
                    ASSERT_TRUE(texture);
                    meetTheCPU(*texture, pixelFormat);
                }
            }
            // The descriptor is changed only now, as the textures on surfaces above share it and
            // must not have these settings.
            descriptor->usage |= TLQTextureUsageShaderWrite;  // in tiles, and not compressed
            descriptor->compressionFootprint = 1;
            const auto texture = device->newTextureWithDescriptor(descriptor.get());
            ASSERT_TRUE(texture);
            meetTheCPU(*texture, pixelFormat);
        }
    }
}

/// What lies in a compressed texture has the channels of that, whatever a view shows.
TEST_P(StoredFormats, KeepTheirTexelsInViews) {
    constexpr Storage compressed = Storage::compressed, surface = Storage::surface;
    // Each row has a stored format, its storage, and the formats of the views through which the
    // same memory is then read and written.
    const struct {
        std::uint16_t stored;
        Storage storage;
        std::vector<std::uint16_t> views;
    } cases[] = {{70, compressed, {53, 55, 60, 90, 252}},
                 {53, compressed, {70, 63}},
                 {110, compressed, {103, 552}},
                 {552, compressed, {103, 113}},
                 {70, surface, {60, 91, 605}},
                 {576, surface, {20, 23, 603}},
                 {603, surface, {25}},
                 {30, Storage::tiles, {20, 23}}};
    for (const auto& [stored, storage, views] : cases) {
        // The footprint is 0, so nothing may be lost and random texels can be compared exactly.
        const auto texture = makeTexture({stored, storage, 0}, 0);
        ASSERT_TRUE(texture);
        for (const auto shown : views) {
            SCOPED_TRACE(testing::Message() << stored << " shown as " << shown);
            const TLQReportCollector warnings;  // programs would misread what is compressed
            const auto view = texture->newTextureViewWithPixelFormat(shown);
            ASSERT_TRUE(view);
            // A view of compressed memory in another format must raise exactly one report, and one
            // of bare tiles none.
            EXPECT_EQ(warnings.reports().size(), storage == Storage::tiles ? 0 : 1);
            // The stored format is given, not the shown one. Memory of format 576 has 10 bits in
            // each 16, and random texels must leave the others empty even if the view has format
            // 20.
            meetTheCPU(*view, stored);
        }
    }
}

/// Two bytes and numbers of 16 bits are compressed in different ways.
TEST_P(StoredFormats, KeepTheirTexelsAsDepth) {
    constexpr std::uint64_t side = 16, row = 2 * width;
    constexpr TLQRegion all{{}, {width, height, 1}};
    const auto to = makeTexture({TLQPixelFormatDepth16, Storage::compressed, 0}, 0);
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->width = width;
    descriptor->height = height;
    Bytes slope(height * row), found(slope.size());
    for (std::uint64_t i = 0; i < slope.size(); i += 2) {
        // `i` counts bytes, so values rise by 2 from texel to texel and by 1 from row to row: i =
        // 162 is the second texel of the second row and gets 30000 + 2 + 1. The highest, 30229,
        // fits 16 bits. Such a slope is smooth as numbers, but not as pairs of separate bytes.
        const auto value = std::uint16_t(30000 + i % row + i / row);
        std::memcpy(&slope[i], &value, sizeof value);
    }
    for (const std::uint16_t stored : {30, 250}) {
        SCOPED_TRACE(stored);
        descriptor->pixelFormat = stored;
        // Tiles of 16 x 16 texels with two bytes each, 512 in all, which are not compressed. The
        // copy thus has to compress the texels for the depth texture.
        const auto from = makeOnSurface(*descriptor, Storage::tiles, side, 2 * side * side);
        ASSERT_TRUE(from && to);
        from->replaceRegion(all, 0, 0, slope.data(), row, 0);
        run([&](auto& encoder) {
            encoder.copyFromTexture(from.get(), 0, 0, {}, all.size, to.get(), 0, 0, {}, 0);
        });
        to->getBytes(found.data(), row, 0, all, 0, 0);
        EXPECT_EQ(found, slope);
        // `to` is used for both formats. Without zeros in between, the second round could pass
        // with the texels of the first.
        to->replaceRegion(all, 0, 0, Bytes(slope.size()).data(), row, 0);
    }
}

/// Levels that are too small to be compressed lie behind the others, whose size depends on losses.
/// The other texture has a format that is never compressed, or never with losses.
TEST_P(StoredFormats, KeepTheirTexelsInSmallLevels) {
    constexpr std::uint64_t side = 64, levels = 5;
    // The levels have sides of 64, 32, 16, 8 and 4. With footprint 3 only those from level 3 on,
    // with 8 and 4 texels a side, must come back exactly, so the test starts there.
    constexpr struct {
        std::uint64_t format, otherFormat, footprint, firstLevel;  // one that loses nothing
    } cases[] = {{TLQPixelFormatR32UI, TLQPixelFormatYCBCR8A8_444_1PLANE, 0, 0},
                 {TLQPixelFormatRGBA8UI, TLQPixelFormatR11FG11FB10F, 3, 3}};
    for (const auto& c : cases) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->width = descriptor->height = side;
        descriptor->mipmapLevelCount = levels;
        descriptor->pixelFormat = c.format;
        descriptor->compressionFootprint = c.footprint;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        // The same descriptor now describes the other texture: one level of 64 x 64 without
        // losses, large enough for each level that is copied into its corner.
        descriptor->pixelFormat = c.otherFormat;
        descriptor->mipmapLevelCount = 1;
        descriptor->compressionFootprint = 0;
        const auto other = device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(texture && other);
        for (auto level = c.firstLevel; level < levels; ++level) {
            SCOPED_TRACE(testing::Message() << "format " << c.otherFormat << ", level " << level);
            const TLQRegion all{{}, {side >> level, side >> level, 1}};
            // All four formats of the table have 4 bytes a texel; another size would need its own
            // row length.
            const auto row = all.size.width * 4;
            const auto written = contentOf(counting(all.size.height * row));
            texture->replaceRegion(all, level, 0, written.data(), row, 0);
            const auto copy = [&](const auto& from, std::uint64_t fromLevel, const auto& to,
                                  std::uint64_t toLevel) {
                run([&](auto& encoder) {
                    encoder.copyFromTexture(from.get(), 0, fromLevel, {}, all.size, to.get(), 0,
                                            toLevel, {}, 0);
                });
            };
            copy(texture, level, other, 0);
            Bytes found(written.size());
            other->getBytes(found.data(), row, 0, all, 0, 0);
            EXPECT_EQ(found, written);
            // Clears the level before the texels return, so that they can only come from the other
            // texture.
            texture->replaceRegion(all, level, 0, Bytes(written.size()).data(), row, 0);
            copy(other, 0, texture, level);
            texture->getBytes(found.data(), row, 0, all, level, 0);
            EXPECT_EQ(found, written);
        }
    }
}

/// Textures may share memory, each for a time.
TEST_P(StoredFormats, StayApartFromLossyOnesInTheSameMemory) {
    TLQHeapDescriptor heap;
    heap.type = TLQHeapTypePlacement;
    // The largest textures here have 262144 bytes of texels: 256 x 256 with 4 bytes, or two layers
    // of 128 x 128 with 8. The heap leaves ample room beyond that for whatever else they need.
    heap.size = 4 << 20;
    const auto memory = device->newHeapWithDescriptor(&heap);
    // Every texture is placed at offset 0, so all of them overlap. What is known about the memory
    // of one must not be applied to another at the same address.
    const auto make = [&](std::uint64_t side, std::uint64_t layers, std::uint64_t footprint,
                          std::uint64_t pixelFormat = TLQPixelFormatRGBA8) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = layers > 1 ? TLQTextureType2DArray : TLQTextureType2D;
        descriptor->pixelFormat = pixelFormat;
        descriptor->width = descriptor->height = side;
        descriptor->arrayLength = layers;
        descriptor->usage = TLQTextureUsageShaderRead | TLQTextureUsageRenderTarget;
        descriptor->compressionMode = TLQTextureCompressionModeAlways;
        descriptor->compressionFootprint = footprint;
        return memory->newTextureWithDescriptor(descriptor.get(), 0);
    };
    for (const std::uint64_t footprint : {1, 2, 3}) {
        for (const std::uint64_t layers : {1, 3}) {
            const auto lossy = make(128, layers, footprint);
            ASSERT_TRUE(lossy);
            // Smaller than the lossy texture, as large, and larger. The lossy one stays alive
            // meanwhile, but nothing is asked of its texels, which the others overwrite.
            for (const std::uint64_t side : {64, 128, 256}) {
                SCOPED_TRACE(testing::Message()
                             << side << " in " << layers << " layers, footprint " << footprint);
                const auto texture = make(side, 1, 0);
                ASSERT_TRUE(texture);
                meetTheCPU(*texture, 70);
            }
            // Texels of one byte instead of four, over the same lossy texture.
            constexpr std::uint64_t smallTexels = TLQPixelFormatR8;
            const auto texture = make(128, 1, 0, smallTexels);
            ASSERT_TRUE(texture);
            meetTheCPU(*texture, smallTexels);
        }
    }
    // Two layers with losses can have as many texels where another one has its headers.
    const auto lossy = make(128, 2, 1, TLQPixelFormatRGBA16F), texture = make(128, 1, 0);
    ASSERT_TRUE(lossy && texture);
    meetTheCPU(*texture, TLQPixelFormatRGBA8);
}

/// It takes the same room with two footprints.
TEST_P(StoredFormats, ShareASingleLossyTileWithTheCPU) {
    constexpr std::uint64_t side = 16, row = 2 * side;
    constexpr TLQRegion all{{}, {side, side, 1}};
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRG8;
    descriptor->width = descriptor->height = side;
    descriptor->usage = TLQTextureUsageShaderRead | TLQTextureUsageCompressedShaderWrite |
                        TLQTextureUsageShaderWrite;
    descriptor->compressionFootprint = 2;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    Bytes texels(side * row);
    // std::ref passes the generator itself. A copy would leave _random where it was, and the next
    // user would get the same numbers again.
    std::ranges::generate(texels, std::ref(_random));
    const auto buffer = device->newBufferWithBytes(texels.data(), texels.size(), 0);
    run([&](auto& encoder) {
        encoder.copyFromBuffer(buffer.get(), 0, row, 0, all.size, texture.get(), 0, 0, {}, 0);
        encoder.copyFromTexture(texture.get(), 0, 0, {}, all.size, buffer.get(), 0, row, 0, 0);
    });
    // Replaces the original texels with those that the CPU finds. Random texels may change in
    // lossy storage, so only the two readings, by blits and by the CPU, are compared with each
    // other.
    texture->getBytes(texels.data(), row, 0, all, 0, 0);
    EXPECT_EQ(contentOf(buffer), texels);
}

/// What the components mean decides how they are rounded.
TEST_P(StoredFormats, RoundAsTheCPUDoes) {
    constexpr TLQRegion all{{}, {width, height, 1}};
    for (const std::uint16_t pixelFormat : {72, 73, 115, 125}) {
        SCOPED_TRACE(pixelFormat);
        const Case half{pixelFormat, Storage::compressed, 3};
        // Both get the same random texels, one from the CPU and one from a blit. The CPU reads
        // both, so a difference can only come from writing.
        const auto first = makeTexture(half, 0), second = makeTexture(half, 0);
        const auto row = width * formatOf(pixelFormat).bytesPerElement();
        Bytes texels(height * row), found(texels.size());
        std::ranges::generate(texels, std::ref(_random));
        const auto buffer = device->newBufferWithBytes(texels.data(), texels.size(), 0);
        first->replaceRegion(all, 0, 0, texels.data(), row, 0);
        first->getBytes(found.data(), row, 0, all, 0, 0);
        // Makes sure that something was lost. If the texels had survived, equal results would say
        // nothing about rounding.
        EXPECT_NE(found, texels);
        run([&](auto& encoder) {
            encoder.copyFromBuffer(buffer.get(), 0, row, texels.size(), all.size, second.get(), 0,
                                   0, {}, 0);
        });
        // The original texels are no longer needed here, as the blit has already taken them from
        // the buffer.
        second->getBytes(texels.data(), row, 0, all, 0, 0);
        EXPECT_EQ(found, texels);
    }
}

// ---- Any size and kind

Ref<GantrelTellanTexture> StoredFormats::makeAnything(std::uint16_t pixelFormat) {
    // Lives until the function returns, so that reports about impossible descriptors are gathered
    // here.
    const TLQReportCollector ofWhatCannotBe;
    const auto below = [&](std::uint64_t limit) { return _random() % limit; };
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    auto& d = *descriptor;
    d.pixelFormat = pixelFormat;
    // Half of the draws are plain 2D textures, and the other half any type up to 3D, 2D among
    // them.
    d.textureType = below(2) ? std::uint64_t{TLQTextureType2D} : below(TLQTextureType3D + 1);
    const bool isCube =
        d.textureType == TLQTextureTypeCube || d.textureType == TLQTextureTypeCubeArray;
    // One half has up to 300 texels a side, the other up to 40, so that sizes around a few tiles
    // are frequent.
    d.width = 1 + below(below(2) ? 300 : 40);
    d.height = isCube ? d.width : 1 + below(below(2) ? 300 : 40);
    // Relies on the two kinds of 1D textures having the lowest numbers.
    if (d.textureType <= TLQTextureType1DArray) d.height = 1;
    if (d.textureType == TLQTextureType3D) d.depth = 1 + below(4);
    if (d.textureType == TLQTextureType1DArray || d.textureType == TLQTextureType2DArray ||
        d.textureType == TLQTextureTypeCubeArray) {
        d.arrayLength = 1 + below(4);
    }
    if (d.textureType == TLQTextureType2DMultisample) {
        d.sampleCount = 4;
    } else if (below(2)) {
        // Nine levels are a full chain for sides from 256 to 300. A smaller texture may get more
        // levels than it can have, which is one of the reasons for a null result.
        d.mipmapLevelCount = 1 + below(9);
    }
    d.usage = TLQTextureUsageRenderTarget | TLQTextureUsageShaderRead;
    d.compressionMode = below(3);
    d.compressionFootprint = below(5);
    if (below(3) == 0) d.resourceOptions = TLQResourceOptionsStorageModePrivate;
    switch (below(4)) {
        case 0:
            // Each texture gets a new heap, so that earlier rounds cannot have used it up.
            _heap = makeHeap(TLQHeapTypeSparse, 64 << 20);
            break;
        case 1:
            _heap = makeHeap(TLQHeapTypeAutomatic, 64 << 20);
            break;
        default:
            return device->newTextureWithDescriptor(descriptor.get());
    }
    return _heap->newTextureWithDescriptor(descriptor.get());
}

/// Every level of every slice gets a texel of its own, and an area of another one.
void StoredFormats::fillAndRead(GantrelTellanTexture& texture) {
    const auto pixelFormat = std::uint16_t(texture.pixelFormat());
    const auto& impl = *static_cast<ZarnFenworFamilyTexture&>(texture).impl();
    const auto samples = texture.sampleCount();
    const std::uint64_t texelBytes = formatOf(pixelFormat).bytesPerElement();
    struct Level {
        // `start` is the offset of the level in the buffer, in bytes.
        std::uint64_t slice, level, start;
        TLQSize size;
        TLQRegion area;
        Bytes texel, other;
    };
    std::vector<Level> levels;
    std::uint64_t bytes = 0;
    for (std::uint64_t i = 0; i < impl.sliceCount() * texture.mipmapLevelCount(); ++i) {
        const auto slice = i % impl.sliceCount(), level = i / impl.sliceCount();
        const auto [width, height, depth] = impl.levelSize(std::uint32_t(level));
        // Rounds down to a multiple of areaSide, as lossy storage needs: with a width of 80, a
        // draw of 50 gives 50 / 32 * 32 = 32. The area reaches from there to the right edge, is at
        // most 32 high, and goes through the whole depth.
        const auto x = _random() % width / areaSide * areaSide;
        const auto y = _random() % height / areaSide * areaSide;
        levels.push_back({slice,
                          level,
                          bytes,
                          {width, height, depth},
                          {{x, y, 0}, {width - x, std::min(areaSide, height - y), depth}},
                          anyTexel(pixelFormat),
                          anyTexel(pixelFormat)});
        // Comes after the level is stored, so that its start is the sum of the sizes before it.
        bytes += width * height * depth * samples * texelBytes;
    }
    const auto found = device->newBufferWithLength(bytes, 0);
    run([&](auto& encoder) {
        const auto barrier = [&] { putInOrder(encoder); };
        for (const auto& l : levels) {
            encoder.fillTexture(&texture, l.level, l.slice, {{}, l.size}, l.texel.data(),
                                texelBytes);
        }
        // The areas lie in what was just filled, so the order matters between the two loops.
        // Within one loop each fill has its own level and slice, and none needs to wait for
        // another.
        barrier();
        for (const auto& l : levels) {
            encoder.fillTexture(&texture, l.level, l.slice, l.area, l.other.data(), texelBytes);
        }
        barrier();
        for (const auto& l : levels) {
            // The samples of a texel lie side by side, so a row is longer by their number.
            const auto row = l.size.width * samples * texelBytes;
            encoder.copyFromTexture(&texture, l.slice, l.level, {}, l.size, found.get(), l.start,
                                    row, row * l.size.height, 0);
        }
    });
    if (HasFatalFailure()) return;
    for (const auto& l : levels) {
        const auto* texel = static_cast<const std::uint8_t*>(found->contents()) + l.start;
        const auto& [origin, size] = l.area;
        const auto count = l.size.width * l.size.height * l.size.depth * samples;
        for (std::uint64_t i = 0; i < count; ++i, texel += texelBytes) {
            // `i` counts samples, through all planes of the depth. With 4 samples and a width of
            // 10, i = 47 belongs to texel 11, which is x = 1, y = 1.
            const auto x = i / samples % l.size.width;
            const auto y = i / samples / l.size.width % l.size.height;
            // One comparison for each direction covers both ends, as the numbers have no sign:
            // left of the area, x - origin.x wraps around to a huge value, which is not below the
            // width.
            const bool isInside = x - origin.x < size.width && y - origin.y < size.height;
            ASSERT_TRUE(
                std::ranges::equal(isInside ? l.other : l.texel, std::span(texel, texelBytes)))
                << "slice " << l.slice << ", level " << l.level << ": " << x << ' ' << y;
        }
    }
}

TEST_P(StoredFormats, KeepPlainAreasInAnyTexture) {
    _random.seed(setting("SEED", 1));
    const auto cases = allCases();
    // A fatal failure ends only fillAndRead(), so the loop asks for it and stops, with the round
    // in the trace.
    for (std::uint64_t i = 0; i < setting("ROUNDS", 100) && !HasFatalFailure(); ++i) {
        // Only the format of the case is used. Each one appears equally often in the list, so all
        // are equally likely.
        const auto pixelFormat = cases[_random() % cases.size()].pixelFormat;
        const auto texture = makeAnything(pixelFormat);
        if (!texture) continue;
        ++_count;
        // Textures from the sparse heap need their memory before the first fill.
        if (texture->isSparse()) mapAll(*texture);
        SCOPED_TRACE(testing::Message()
                     << "round " << i << ": format " << pixelFormat << ", type "
                     << texture->textureType() << ", " << texture->width() << " x "
                     << texture->height() << ", levels " << texture->mipmapLevelCount()
                     << ", footprint " << texture->compressionFootprint());
        fillAndRead(*texture);
    }
    // More than half of the random descriptors must have led to a texture, or the test would prove
    // little.
    EXPECT_GT(_count, setting("ROUNDS", 100) / 2);
}

// Runs each of the tests above once for every value in allWays, with a name from nameOf.
INSTANTIATE_TEST_SUITE_P(Ways, StoredFormats, allWays, nameOf);

}  // namespace
}  // namespace Zarn
