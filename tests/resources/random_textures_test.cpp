/// Textures as a stranger makes them: any kind, any memory, views of views. What is written into
/// them is compared with plain arrays, as the CPU and the GPU read it, and whatever lies beside
/// them must stay as it was. `SEED` and `ROUNDS` in the environment ask for others.
#include <map>

#include "driver/resources/resource_heap.h"
#include "driver/texture_access/compressed_formats.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "tests/resources/runtime_textures.h"
#include "tests/support/setting.h"

namespace {

using platform::make;

// Fills all memory around a texture before the texture is used. It is not zero, so stray clearing
// is noticed as well as stray writes.
constexpr std::uint8_t untouched = 0xC3;

/// The pixels of a texture that has memory, by slice and level, and all that must not change with
/// them.
struct Original {
    using Place = std::array<std::uint32_t, 3>;  ///< plane, slice, level
    // Has no entry until the first write to an image. That write covers all of it, so each byte
    // here is known from then on.
    std::map<Place, std::vector<std::uint8_t>> images;
    bool isOpaque = false;  ///< not everything that the CPU writes can be read again

    // Points into memory without owning it. Where a heap or client memory lies behind it,
    // `keepers` holds that.
    struct Neighbour {
        const std::uint8_t* start;
        std::uint64_t size;
    };
    std::vector<Neighbour> neighbours;
    std::vector<Ref<platform::Object>> keepers;

    // The range must already be filled with `untouched`.
    void watch(const std::uint8_t* start, std::uint64_t size) {
        neighbours.push_back({start, size});
    }
    void expectNeighboursUntouched() const {
        for (const auto& [start, size] : neighbours) {
            // A failed assertion leaves only this function. The main loop asks for fatal failures
            // itself.
            ASSERT_TRUE(
                std::all_of(start, start + size, [](auto byte) { return byte == untouched; }));
        }
    }
};

// A texture or view and the place of its first image in the original. Views share the original of
// the texture they come from, so what is written through one is expected through all others.
struct Shown {
    Ref<GantrelTellanTexture> texture;
    std::shared_ptr<Original> original;
    std::uint32_t plane = 0, firstSlice = 0, firstLevel = 0;
};

class RandomTextures : public RuntimeTextures {
protected:
    // From 0 to limit - 1. A limit of 0 would divide by zero, so callers must make sure there is
    // something to choose from.
    std::uint32_t below(std::uint64_t limit) { return std::uint32_t(_random() % limit); }
    // A value that is listed twice comes up twice as often.
    template <class T>
    T oneOf(std::initializer_list<T> choices) {
        return choices.begin()[below(choices.size())];
    }
    bool oneIn(std::uint32_t count) { return below(count) == 0; }

    /// Formats of an element size that the CPU can copy, mostly ordinary ones.
    std::uint64_t pixelFormat() {
        // Half of the draws come from a short list, the others from all numbers below 630. Not
        // every number is a usable format, so it draws until one is.
        for (;;) {
            const std::uint64_t pixelFormat =
                oneIn(2) ? oneOf<std::uint64_t>({10, 20, 30, 70, 71, 115, 123, 53, 260, 152, 204})
                         : below(630);
            const auto& format =
                Zarn::Fenwo::TextureFormatTable::chooseTextureFormatOBJC(pixelFormat);
            if (format.isSupported() && format.bytesPerElement() && !format.isPVRTC()) {
                return pixelFormat;
            }
        }
    }

    // Draws a limit first and then a side below it, so small sides are frequent but up to 300 is
    // possible.
    std::uint32_t side() { return 1 + below(oneOf({4, 20, 70, 70, 140, 300})); }

    Ref<TLQTextureDescriptor> anything() {
        auto descriptor = describe(pixelFormat(), side(), side());
        auto& d = *descriptor;
        d.textureType = oneIn(2) ? std::uint64_t{TLQTextureType2D} : below(10);
        // The type comes first, and the other fields are then fitted to it: height 1 without a
        // second dimension, square faces for cubes, and depth, layers and samples only for the
        // types that have them.
        if (d.textureType < 2 || d.textureType == TLQTextureTypeTextureBuffer) d.height = 1;
        if (d.textureType == TLQTextureTypeCube || d.textureType == TLQTextureTypeCubeArray) {
            d.height = d.width;
        }
        if (d.textureType == TLQTextureType3D) d.depth = 1 + below(6);
        const auto isArray =
            d.textureType == 1 || d.textureType == 3 || d.textureType == 6 || d.textureType == 8;
        if (isArray) d.arrayLength = 1 + below(4);
        // 2, 4 or 8 samples.
        if (d.textureType == 4 || d.textureType == 8) d.sampleCount = 2u << below(3);
        // Nothing compares the level count with the size. A combination that the device refuses is
        // dropped in `makeTexture`.
        if (oneIn(2)) d.mipmapLevelCount = 1 + below(9);
        d.usage = oneOf<std::uint64_t>({0, 1, 1, 2, 5, 0x11, 0x4002, 0x21});
        d.compressionMode = below(3);
        if (oneIn(4)) d.compressionFootprint = 1 + below(3);
        d.allowGPUOptimizedContents = !oneIn(8);
        if (oneIn(6)) {
            // Private, but mapped, since the test writes and reads through the CPU.
            d.resourceOptions = TLQResourceOptionsStorageModePrivate | TLQResourceOptionsMapForCPU;
        }
        return descriptor;
    }

    // ---- Memory of every kind

    using Maker = Ref<GantrelTellanTexture> (RandomTextures::*)(TLQTextureDescriptor&, Original&);

    // The makers return null where the device refuses. Otherwise they have entered what lies
    // beside the texture and what must be kept alive. Here there is nothing to watch.
    Ref<GantrelTellanTexture> ofItsOwn(TLQTextureDescriptor& descriptor, Original&) {
        return device->newTextureWithDescriptor(&descriptor);
    }

    Ref<GantrelTellanTexture> inAHeap(TLQTextureDescriptor& descriptor, Original& original) {
        const auto need = device->heapTextureSizeAndAlignWithDescriptor(&descriptor);
        if (need.size == 0) return nullptr;
        auto heapDescriptor = make<TLQHeapDescriptor>();
        // Leaves room on both sides. With a size of 48 KiB and an alignment of 16 KiB the heap has
        // at least 176 KiB, and a placed texture starts at 0, 16, 32 or 48 KiB and ends by 96.
        heapDescriptor->size = 3 * need.size + 2 * need.align;
        heapDescriptor->type = oneOf<std::uint64_t>({TLQHeapTypeAutomatic, TLQHeapTypePlacement});
        const auto heap = platform::cast<ZarnFenworFamilyHeap>(
            device->newHeapWithDescriptor(heapDescriptor.get()));
        auto* memory = heap->_resource->virtualAddress();
        const auto size = heap->_resource->resourceSize();
        // Must come before the texture is made, so that writes outside its memory while it is
        // being set up are caught, too.
        std::memset(memory, untouched, size);
        const auto texture = heap->type() == TLQHeapTypeAutomatic
                                 ? heap->newTextureWithDescriptor(&descriptor)
                                 : heap->newTextureWithDescriptor(
                                       &descriptor, need.align * below(need.size / need.align + 1));
        // Unlike other makers, this one treats a refusal as a failure, because the device has just
        // said how much room the texture needs.
        EXPECT_TRUE(texture) << "the device gave the size";
        if (!texture) return nullptr;
        const auto start = texture->virtualAddress() - memory;
        original.watch(memory, start);
        // Reaches to the end of the heap's memory, including what was added by rounding.
        original.watch(memory + start + need.size, size - start - need.size);
        original.keepers.push_back(heap);
        return texture;
    }

    Ref<GantrelTellanTexture> onABuffer(TLQTextureDescriptor& descriptor, Original& original) {
        // At most 4096 bytes or 256 KiB, so the texture often does not fit and is refused.
        const auto buffer = device->newBufferWithLength(1 + below(1 << oneOf({12, 18})), 0);
        std::memset(buffer->contents(), untouched, buffer->length());
        const auto& format =
            Zarn::Fenwo::TextureFormatTable::chooseTextureFormatOBJC(descriptor.pixelFormat);
        const auto row = format.bytesPerElement() * descriptor.width;
        // Mostly a multiple of 16 that may add some padding. A row of 100 bytes gives 112, 128,
        // 144 or 160. One in eight is arbitrary.
        const auto stride = oneIn(8) ? below(2000) : (row + 15 + 16 * below(4)) / 16 * 16;
        const auto offset = oneIn(8) ? below(buffer->length()) : 16 * below(64);
        const auto texture = buffer->newTextureWithDescriptor(&descriptor, offset, stride);
        if (!texture) return nullptr;
        auto* memory = static_cast<std::uint8_t*>(buffer->contents());
        const auto end = offset + implOf(*texture).totalSize(Zarn::View::backing);
        original.watch(memory, offset);
        // The texture may end exactly with the buffer, and then nothing lies behind it.
        if (end < buffer->length()) original.watch(memory + end, buffer->length() - end);
        return texture;
    }

    Ref<GantrelTellanTexture> onASurface(TLQTextureDescriptor& descriptor, Original& original) {
        const auto plane = [&] {
            PaneshPlane plane{.width = 16 + below(200), .height = 16 + below(200)};
            plane.addressFormat = oneOf<std::uint32_t>({0, 0, 2, 3, 5});
            const std::uint32_t tile = oneOf({16, 32}), element = 1u << below(5);
            plane.bytesPerRow = (plane.width * element + 15) / 16 * 16;
            // Each address format needs different facts: tiles and perhaps compression for
            // interchange, a plain data size for the others, and for linear planes the row length
            // alone.
            if (plane.addressFormat == PaneshAddressFormatInterchange) {
                plane.compressedTileWidth = plane.compressedTileHeight = tile;
                plane.bytesPerTile = tile * tile * element;
                if (oneIn(2)) plane.compressionType = 2;
            } else if (plane.addressFormat != PaneshAddressFormatLinear) {
                plane.dataBytes = 1 + below(1 << 20);
            }
            return plane;
        };
        PaneshDescription description;
        description.sliceCount = 1 + below(4);
        for (auto count = 1 + below(3); count != 0; --count) description.planes.push_back(plane());
        const auto planes = description.planes.size();
        const auto surface = Panesh::make(description);
        std::memset(surface->memory().cpu, untouched, surface->memory().size);
        const auto index = below(planes), slice = below(description.sliceCount);
        const auto texture =
            device->newTextureWithDescriptor(&descriptor, surface.get(), index, slice);
        if (!texture) return nullptr;
        // All planes that the texture does not show.
        const auto& impl = implOf(*texture);
        // Both ends are exclusive. One texture may show several planes at once when its format has
        // more than one.
        const auto lastSlice = slice + impl.sliceCount(),
                   lastPlane = index + impl.format.planeCount;
        for (std::uint32_t s = 0; s < description.sliceCount; ++s) {
            for (std::uint32_t p = 0; p < planes; ++p) {
                if (s >= slice && s < lastSlice && p >= index && p < lastPlane) continue;
                // A plane reaches to the start of the next one, or to the first plane of the next
                // slice, so padding between them is watched as well. For the last slice, the place
                // of the slice after it gives the end.
                const auto start = surface->place(s, p).data;
                const auto end =
                    p + 1 < planes ? surface->place(s, p + 1).data : surface->place(s + 1, 0).data;
                original.watch(surface->memory().cpu + start, end - start);
            }
        }
        return texture;
    }

    // An object of the platform, so that `keepers` can hold it like a heap.
    struct ClientMemory final : platform::Object {
        explicit ClientMemory(std::size_t size) : bytes(size, untouched) {}
        std::vector<std::uint8_t> bytes;
    };

    Ref<GantrelTellanTexture> inClientMemory(TLQTextureDescriptor& descriptor, Original& original) {
        const auto layout = device->newTextureLayoutWithDescriptor(&descriptor, false);
        if (!layout) return nullptr;
        constexpr std::uint64_t page = 16384;
        const auto before = page + below(2 * page), size = layout->size();
        // One to three pages before the texture and two behind it. Moving the start to a page
        // boundary uses up less than one of them, so at least one full page stays on either side.
        const auto memory = make<ClientMemory>(before + size + 2 * page);
        original.keepers.push_back(memory);
        auto* start = memory->bytes.data() + before;
        // The distance to the next multiple of a page, computed by unsigned wrap-around: 20480
        // gives 12288 and ends at 32768. A start on a boundary does not move.
        start += -reinterpret_cast<std::uintptr_t>(start) % page;
        // The layout prepares the memory before a texture is made on it. The neighbours are
        // compared later, so writes past the layout's own size would show here, too.
        layout->initializeTextureMemory(start);
        layout->finalizeTextureMemory(start);
        const auto texture = make<ZarnFenworFamilyTexture>();
        if (!texture->initWithBytes(device.get(), start, size, &descriptor, {})) return nullptr;
        original.watch(memory->bytes.data(), start - memory->bytes.data());
        original.watch(start + size, memory->bytes.data() + memory->bytes.size() - (start + size));
        return texture;
    }

    Ref<GantrelTellanTexture> inASharedHandle(TLQTextureDescriptor& descriptor, Original&) {
        const auto properties = device->copyPaneshSharedTextureProperties(&descriptor);
        const auto size = properties.at(kPaneshAllocSize).as<std::uint64_t>();
        // A size of 0 means that the texture cannot be shared. The surface still gets one byte, so
        // that the device is the one to refuse it.
        const auto surface = Panesh::make(
            {.creationProperties = properties,
             .planes = {{.width = 1, .height = 1, .dataBytes = std::max(size, std::uint64_t{1})}}});
        const auto texture = device->newTextureWithDescriptor(&descriptor, surface.get(), 0);
        EXPECT_EQ(texture != nullptr, size != 0) << "the device gave the size";
        return texture;
    }

    // Leaves no neighbours to watch. The heap is only kept alive.
    Ref<GantrelTellanTexture> inPages(TLQTextureDescriptor& descriptor, Original& original) {
        auto heapDescriptor = make<TLQHeapDescriptor>();
        heapDescriptor->size = 16 << 20;
        heapDescriptor->type = TLQHeapTypeSparse;
        heapDescriptor->sparsePageSize =
            oneOf<std::uint64_t>({TLQSparsePageSize16, TLQSparsePageSize64});
        const auto heap = device->newHeapWithDescriptor(heapDescriptor.get());
        original.keepers.push_back(heap);
        return heap->newTextureWithDescriptor(&descriptor);
    }

    /// Channels of 10 or 12 bits in 16 are stored without the others.
    static bool dropsBits(Zarn::HalvaneCompressionGen2::PixelFormat format) {
        using enum Zarn::HalvaneCompressionGen2::PixelFormat;
        return format == R10in16 || format == R12in16 || format == RG10in16 || format == RG12in16 ||
               format == RGBA10in16;
    }

    void makeTexture() {
        constexpr Maker makers[] = {
            &RandomTextures::ofItsOwn,       &RandomTextures::inAHeap,
            &RandomTextures::onABuffer,      &RandomTextures::onASurface,
            &RandomTextures::inPages,        &RandomTextures::inClientMemory,
            &RandomTextures::inASharedHandle};
        // `_made` counts by position in `makers`, so its size has to match the list.
        const auto kind = below(std::size(makers));
        const auto descriptor = anything();
        auto original = std::make_shared<Original>();
        const auto texture = (this->*makers[kind])(*descriptor, *original);
        // A refusal is no failure here. The end of the test makes sure that each kind succeeded
        // often enough.
        if (!texture) return;
        ++_made[kind];
        const auto& impl = implOf(*texture);
        const bool compressed = impl.compressedLevelCount() != 0;
        const bool isLossy = impl.footprint() != Zarn::ZarnTextureFootprint::lossless;
        const auto coding = macroblockCodingForCPU(impl.describe());
        // Lossy footprints, compression without a coding for the CPU and dropped bits all make it
        // impossible to compare bytes. Such textures are still written and read, and their
        // neighbours are still watched.
        original->isOpaque = compressed && (isLossy || !coding || dropsBits(coding->format));
        _shown.push_back({texture, original});
    }

    void makeView() {
        // A copy, because adding the view at the end may move the elements of `_shown`.
        const auto parent = _shown[below(_shown.size())];
        const auto& texture = *parent.texture;
        const auto slices = implOf(*parent.texture).sliceCount();
        const auto firstLevel = below(texture.mipmapLevelCount()), firstSlice = below(slices);
        // Half of the views keep the format and half the type. Other choices are often impossible,
        // and then there is simply no view.
        const auto format = oneIn(2) ? texture.pixelFormat() : pixelFormat();
        const auto type = oneIn(2) ? texture.textureType() : below(10);
        // Stays in scope while the view is made and collects what is reported about impossible
        // ones.
        const TLQReportCollector ofWhatCannotBe;
        const auto view = parent.texture->newTextureViewWithPixelFormat(
            format, type, {firstLevel, 1 + below(texture.mipmapLevelCount() - firstLevel)},
            {firstSlice, oneIn(3) ? slices - firstSlice : 1});
        if (!view) return;
        ++_views;
        // A stencil format on a texture with depth and stencil shows the second plane, which has
        // images of its own in the original.
        const bool isStencil = (format == 261 || format == 262) &&
                               (texture.pixelFormat() == 255 || texture.pixelFormat() == 260);
        // Offsets add up along a chain of views: level 1 of a view that starts at level 2 is level
        // 3 of the original.
        _shown.push_back({view, parent.original, parent.plane + isStencil,
                          parent.firstSlice + firstSlice, parent.firstLevel + firstLevel});
    }

    // ---- Contents

    void writeOrRead() {
        auto& shown = _shown[below(_shown.size())];
        auto& texture = *shown.texture;
        const auto level = below(texture.mipmapLevelCount());
        const auto slice = below(implOf(texture).sliceCount());
        const auto whole = imageOf(texture, level);
        const auto& format = implOf(texture).format;
        // All samples of a pixel count as one element.
        const auto element = format.bytesPerElement() * implOf(texture).params.sampleCount;
        const std::uint64_t columns = whole.rowBytes / element, rows = whole.rows;
        const std::uint64_t depth =
            implOf(texture).levelSize(implOf(texture).params.baseLevel + level).depth;
        // Creates an empty image on first use, which is how the next line recognizes one that was
        // never written.
        auto& image =
            shown.original
                ->images[{shown.plane, shown.firstSlice + slice, shown.firstLevel + level}];
        const bool isNew = image.empty();
        if (isNew) image.resize(whole.size() * depth);

        // A box of elements, all of them the first time.
        const auto range = [&](std::uint64_t size) -> std::pair<std::uint64_t, std::uint64_t> {
            // The first write must cover everything, or the plain array would claim bytes that
            // nobody wrote.
            if (isNew || oneIn(4)) return {0, size};
            const auto start = below(size);
            return {start, 1 + below(size - start)};
        };
        const auto [x, width] = range(columns);
        const auto [y, height] = range(rows);
        const auto [z, images] = range(depth);
        const auto pixels = [](std::uint64_t first, std::uint64_t count, std::uint64_t block,
                               std::uint64_t size) {
            // Blocks at the edge may reach past the texture, so the region is cut to its size.
            // With 10 pixels in blocks of 4, the third column starts at 8 and has min(12, 10) - 8
            // = 2 pixels.
            return std::min((first + count) * block, size) - first * block;
        };
        const auto& size = whole.region.size;
        const TLQRegion region{{x * format.blockWidth, y * format.blockHeight, z},
                               {pixels(x, width, format.blockWidth, size.width),
                                pixels(y, height, format.blockHeight, size.height), images}};
        // Random gaps between rows and images, so that code which ignores the client's pitch
        // fails.
        const auto pitch = width * element + below(3) * below(40);
        const auto imagePitch = pitch * height + below(2) * below(100);
        const bool writes = isNew || oneIn(2);
        auto client = writes ? noise(imagePitch * images, _random())
                             : std::vector<std::uint8_t>(imagePitch * images);
        if (writes) {
            texture.replaceRegion(region, level, slice, client.data(), pitch, imagePitch);
        } else {
            texture.getBytes(client.data(), pitch, imagePitch, region, level, slice);
        }
        // The calls above still had to stay within their memory, which the neighbours will tell.
        if (shown.original->isOpaque) return;
        for (std::uint64_t i = 0; i < images * height; ++i) {
            // `i` counts the rows of all images in turn: with a height of 3, row 7 is row 1 of
            // image 2. The client's memory holds only the box, while the plain array is addressed
            // by the place of the box in the whole image.
            auto* ours = &client[i / height * imagePitch + i % height * pitch];
            auto* plain =
                &image[((z + i / height) * rows + y + i % height) * whole.rowBytes + x * element];
            if (writes) {
                std::memcpy(plain, ours, width * element);
            } else {
                // Compares the elements of the row alone, not the gap behind them.
                ASSERT_EQ(std::memcmp(plain, ours, width * element), 0) << nameOf(texture);
            }
        }
    }

    static std::string nameOf(GantrelTellanTexture& texture) {
        const auto& impl = implOf(texture);
        const auto& params = impl.params;
        std::string name = "format ";
        const std::pair<const char*, std::uint64_t> facts[] = {
            {"", params.pixelFormat},
            {", type ", params.textureType},
            {", ", params.width},
            {" x ", params.height},
            {" x ", params.depth},
            {", layers ", params.arrayLength},
            {", samples ", params.sampleCount},
            {", levels ", params.mipmapLevelCount},
            {", order ", std::uint64_t(impl.layout.order)},
            {", compressed ", impl.compressedLevelCount()},
            {", page ", impl.sparsePageBytes},
            {", surface ", params.surface != nullptr},
            {", row ", params.bytesPerRow}};
        // A view also names its parent, and that one its own, so a failure shows the whole chain.
        for (const auto& [text, value] : facts) name += text + std::to_string(value);
        return texture.parentTexture() ? name + " of " + nameOf(*texture.parentTexture()) : name;
    }

    /// Blits take no video and, in tiles, no colours beside an alpha plane; and nobody maps the
    /// pages of the surfaces here as the GPU expects them.
    static bool isReadByGPU(const Zarn::Texture& texture) {
        const auto& stored =
            Zarn::Fenwo::TextureFormatTable::chooseTextureFormatOBJC(texture.storedFormat());
        const bool isInTiles =
            texture.layout.order == Zarn::ZarnHardwareTextureMemoryOrder::interchange;
        // A video format that only the view has matters just where levels are compressed.
        const bool showsVideo = texture.format.video && texture.compressedLevelCount() != 0;
        return !stored.video && !showsVideo && !(isInTiles && stored.hasAlphaPlane()) &&
               !(texture.params.surface && texture.isBlockTiled());
    }

    std::vector<std::uint8_t> readByGPU(GantrelTellanTexture& texture, const Image& image,
                                        std::uint64_t level, std::uint64_t slice) {
        const auto size = image.size() * image.region.size.depth;
        // Bytes behind the copy that the GPU must leave alone.
        constexpr std::size_t behind = 200;
        const auto buffer = device->newBufferWithLength(size + behind, 0);
        std::memset(buffer->contents(), untouched, size + behind);
        const auto commands = _queue->commandBuffer();
        const auto blits = commands->blitCommandEncoder();
        blits->copyFromTexture(&texture, slice, level, {}, image.region.size, buffer.get(), 0,
                               image.rowBytes, image.size(), 0);
        blits->endEncoding();
        commands->commit();
        // The buffer holds the pixels only once the GPU is done.
        commands->waitUntilCompleted();
        // The message is evaluated only on failure, when there is an error to describe.
        EXPECT_FALSE(commands->error()) << commands->error()->description;
        const auto* const bytes = static_cast<const std::uint8_t*>(buffer->contents());
        EXPECT_TRUE(std::all_of(bytes + size, bytes + size + behind,
                                [](auto byte) { return byte == untouched; }));
        return {bytes, bytes + size};
    }

    void check(const Shown& shown) {
        auto& texture = *shown.texture;
        SCOPED_TRACE(nameOf(texture));
        shown.original->expectNeighboursUntouched();
        if (shown.original->isOpaque) return;
        for (std::uint32_t slice = 0; slice < implOf(texture).sliceCount(); ++slice) {
            for (std::uint32_t level = 0; level < texture.mipmapLevelCount(); ++level) {
                const auto known = shown.original->images.find(
                    {shown.plane, shown.firstSlice + slice, shown.firstLevel + level});
                // Nobody wrote this image, through this texture or any other that shares the
                // original, so its contents are unknown.
                if (known == shown.original->images.end()) continue;
                auto whole = imageOf(texture, level);
                // The plain array holds all depth images of the level, so its size divided by one
                // image gives the depth.
                whole.region.size.depth = known->second.size() / whole.size();
                std::vector<std::uint8_t> read(known->second.size());
                texture.getBytes(read.data(), whole.rowBytes, whole.size(), whole.region, level,
                                 slice);
                // Compared as a plain truth value, so that a failure does not print whole images.
                ASSERT_TRUE(read == known->second)
                    << nameOf(texture) << ", slice " << slice << ", level " << level;
                // Images of the second plane are compared through the CPU only.
                if (shown.plane == 0 && isReadByGPU(implOf(texture))) {
                    ASSERT_TRUE(readByGPU(texture, whole, level, slice) == known->second)
                        << nameOf(texture) << ", slice " << slice << ", level " << level;
                }
            }
        }
    }

    const Ref<GantrelTellanCommandQueue> _queue = device->newCommandQueue();
    // All choices come from this one sequence, so the same seed repeats the same run. A draw that
    // is added or moved changes everything after it.
    std::minstd_rand _random{Zarn::setting("SEED", 1)};
    std::vector<Shown> _shown;
    std::array<unsigned, 7> _made{};
    unsigned _views = 0;
};

TEST_F(RandomTextures, HoldWhatPlainArraysHold) {
    const auto steps = Zarn::setting("ROUNDS", 4000);
    // Assertions in the helpers leave only the helper, so the loop must check for a fatal failure
    // itself.
    for (std::uint64_t step = 0; step < steps && !HasFatalFailure(); ++step) {
        SCOPED_TRACE(step);
        // The first step always tries to make a texture, and so does every step until one
        // succeeds, since the other branches need something to choose from.
        if (_shown.empty() || oneIn(6)) {
            makeTexture();
        } else if (oneIn(6)) {
            // Above 30 textures every step that makes nothing new removes one, which keeps memory
            // in bounds. Otherwise one in twenty does.
            makeView();
        } else if (_shown.size() > 30 || oneIn(20)) {
            const auto gone = below(_shown.size());
            // Compared once more before it goes, as nothing checks it later.
            check(_shown[gone]);
            _shown.erase(_shown.begin() + gone);
        } else {
            writeOrRead();
        }
    }
    for (const auto& shown : _shown) check(shown);
    // Guards against makers that always fail and so test nothing. With 4000 steps each kind needs
    // at least 3 textures, and there must be at least 11 views.
    for (const auto count : _made) EXPECT_GT(count, steps / 2000);
    EXPECT_GT(_views, steps / 400);
}

}  // namespace
