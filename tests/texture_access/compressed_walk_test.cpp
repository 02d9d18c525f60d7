/*
 * Checks copies to and from compressed textures, mostly against a plain image that the test keeps
 * beside them. Level builds a texture in buffers of its own and copies through
 * copyCompressedRegion; Random supplies regions and pixels; paste repeats a write on the plain
 * image, and expectRead compares a region with it. Some tests also use the codec directly on the
 * level's buffers, to see what is stored or to store what a copy would not. A Level must be asked
 * for its codec before use where its combination may not exist.
 */
#include "driver/texture_access/compressed_walk.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "driver/codec/bit_stream.h"
#include "driver/common/bits.h"
#include "driver/texture_access/compressed_formats.h"
#include "driver/texture_access/macroblock_layout.h"
#include "platform/panesh/panesh.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/work_queue.h"

namespace Zarn {
namespace {

using namespace HalvaneCompressionGen2;
using enum ZarnHardwareTextureMemoryOrder;

using Bytes = std::vector<std::uint8_t>;

/// One pixel format for each stored form, and the bytes of a sample.
struct Format {
    std::uint16_t pixelFormat;
    std::uint8_t bytes;
};
constexpr Format kFormatOf[] = {
    {10, 1}, {576, 2}, {603, 2}, {20, 2},  {30, 2},  {578, 4}, {605, 4},
    {40, 2}, {42, 2},  {43, 2},  {41, 2},  {60, 4},  {92, 4},  {90, 4},
    {93, 4}, {70, 4},  {53, 4},  {103, 8}, {110, 8}, {552, 8}, {123, 16},
};

/// A compressed texture of one level and one slice, in memory of exactly the size that it needs.
struct Level {
    TextureDescription texture;
    LevelMemory memory;
    MacroblockCoding coding{};
    const Codec* codec = nullptr;
    std::optional<MacroblockLayout> layout;
    // `memory` points into these two. After a resize its pointers have to be set again, and a
    // copied Level would still point to the buffers of the first.
    Bytes data, metadata;
    std::uint32_t columns = 0, rows = 0;
    // Covers all samples of a pixel: 16 for a format of 4 bytes with 4 samples.
    std::size_t pixelBytes = 0;

    /// No codec when the combination does not exist.
    Level(Format format, ZarnHardwareTextureMemoryOrder order, std::uint32_t samples,
          std::uint64_t settings, std::uint32_t width, std::uint32_t height,
          bool blockTiled = false) {
        texture.width = width;
        texture.height = height;
        texture.pixelFormat = format.pixelFormat;
        texture.bytesPerElement = format.bytes;
        texture.sampleCount = samples;
        texture.layout.order = order;
        texture.layout.dimension = ZarnHardwareTextureDimension::d2;
        texture.compression = ZarnTextureCompressionSettings::fromRaw(settings);
        const auto found = macroblockCoding(texture);
        // Leaves `codec` null and the buffers empty, which is how callers learn that there is
        // nothing to test.
        if (!found) return;
        coding = *found;
        codec = codecFor(coding.format, coding.samples, coding.codecSetting, coding.order,
                         coding.footprint);
        pixelBytes = coding.samples * codec->bytesPerSample;
        const std::size_t subblocks = SubblockOrderInfo::of(coding.order, coding.samples).count;

        // The shift comes after the products, so any footprint halves the bits: 4 bytes with one
        // sample are 32 bits, or 16 with a footprint.
        const std::uint64_t bits = 8ull * samples * format.bytes >> (coding.footprint != 0);
        const auto tile = tileSize(bits);
        // A level that is narrower or lower than one tile is not stored in tiles, even in tiled
        // order. At 32 bits a tile is 64 x 64, so a level of 150 x 135 has tiles and one of 64 x
        // 32 has none.
        memory.tiled = order == tiled && tile && width >= tile->width() && height >= tile->height();
        texture.blockTiled = blockTiled;
        if (blockTiled) {
            // The binary logarithm of the pixels in a tile, without regard to a footprint. When it
            // is odd, the height gets the larger half: 11 becomes 5 and 6, a tile 32 wide and 64
            // high.
            const unsigned elements = ceilLog2(kTileBytes / (samples * format.bytes));
            texture.blockInfo.log2TileWidth = std::uint8_t(elements / 2);
            texture.blockInfo.log2TileHeight = std::uint8_t(elements - elements / 2);
            texture.blockInfo.pageBytes = kTileBytes;
            texture.blockInfo.pagesPerTile = 1;
        }
        // Needs `memory.tiled` and the block information from above. The last argument is the room
        // for one macroblock: its subblocks times the bytes that the codec grants each.
        layout = macroblockLayout(texture, memory, coding, subblocks * codec->budget);

        const TileShape macroblock = macroblockShape(coding.samples, coding.order);
        columns = divideUp(width, macroblock.width());
        rows = divideUp(height, macroblock.height());
        std::uint64_t dataSize = 0, headerSize = 0;
        // Asks for the end of every slot and keeps the furthest, so nothing is assumed about which
        // macroblock lies last in memory.
        for (std::uint32_t row = 0; row < rows; ++row) {
            for (std::uint32_t column = 0; column < columns; ++column) {
                dataSize = std::max(dataSize, layout->at(column, row).data + layout->slotBytes);
                headerSize =
                    std::max(headerSize, layout->at(column, row).headers + layout->headerBytes);
            }
        }
        // The new bytes are zero, headers included, and a level in this state reads as pixels of
        // 0. Tests that start from an empty image rely on it.
        data.resize(dataSize);
        metadata.resize(headerSize);
        memory.data = data.data();
        memory.metadata = metadata.data();
    }

    void write(const TextureRegion& region, const Bytes& pixels) {
        const std::size_t pitch = region.width * pixelBytes;
        // Rows are packed without gaps. The client's memory is described by the same type in both
        // directions, with a pointer that is not const, hence the cast; here the pixels are the
        // source.
        copyCompressedRegion(texture, memory, region,
                             {const_cast<std::uint8_t*>(pixels.data()), pitch, 0},
                             CopyDirection::write);
    }
    void read(const TextureRegion& region, std::uint8_t* pixels, std::size_t pitch) {
        copyCompressedRegion(texture, memory, region, {pixels, pitch, 0}, CopyDirection::read);
    }
    Bytes readWhole() {
        // The filling shows which bytes a read left alone. With zeros, a pixel that was skipped
        // could pass for a black one.
        Bytes pixels(texture.width * texture.height * pixelBytes, 0xA5);
        read({.width = texture.width, .height = texture.height}, pixels.data(),
             texture.width * pixelBytes);
        return pixels;
    }
};

class Random {
public:
    // Gives 0 to `limit` - 1, so `limit` must not be 0.
    std::uint32_t below(std::uint32_t limit) { return std::uint32_t(_engine() % limit); }

    // Regions lie within the level and are never empty. About a quarter of the starts are forced
    // to 0 and a third of the sizes reach the far edge, since edges are treated differently from
    // the middle. From x = 140 in a width of 150, the width is 1 to 10.
    TextureRegion region(std::uint32_t width, std::uint32_t height) {
        TextureRegion region;
        region.x = below(4) ? below(width) : 0;
        region.y = below(4) ? below(height) : 0;
        region.width = below(3) ? 1 + below(width - region.x) : width - region.x;
        region.height = below(3) ? 1 + below(height - region.y) : height - region.y;
        return region;
    }

    /// Samples of a format: any values, or 0 and 1, which fit into every budget.
    Bytes pixels(PixelFormat format, std::size_t samples, bool smooth) {
        const FormatTraits& traits = kFormats[std::size_t(format)];
        Bytes mask(traits.bytes);  // only significant bits are stored
        // Marks the bits that a channel occupies; others would not come back and would spoil the
        // comparison. A channel of 10 bits from bit 6 gives 0xC0 in the first byte and 0xFF in the
        // second. Smooth pixels keep just the lowest bit of the first channel.
        for (unsigned c = 0; c < (smooth ? 1 : traits.channels); ++c) {
            const unsigned lo = traits.channel[c].lo;
            const unsigned bits = smooth ? 1 : traits.channel[c].bits;
            for (unsigned bit = lo; bit < lo + bits; ++bit) mask[bit / 8] |= 1 << bit % 8;
        }
        Bytes bytes(samples * traits.bytes);
        for (std::size_t i = 0; i < bytes.size(); ++i) {
            bytes[i] = std::uint8_t(_engine() >> 8) & mask[i % mask.size()];
        }
        return bytes;
    }

private:
    // The fixed seed makes each Random repeat the same sequence, so a failure can be repeated too.
    std::mt19937 _engine{7};
};

/// Calls `test` with a small level of every combination that exists, and with block tiles too.
template <class Test>
void forEachCombination(Test test) {
    for (const Format format : kFormatOf) {
        for (const auto order : {twiddled, tiled, interchange}) {
            for (const std::uint32_t samples : {1, 2, 4}) {
                // The sample count makes no difference to the coding of interchange memory, so
                // more samples would repeat the same test.
                if (order == interchange && samples > 1) continue;
                for (const std::uint64_t settings : {0, 8, 0x100, 0x200, 0x300}) {
                    // Settings appear in decimal here: 0x300 is shown as 768.
                    SCOPED_TRACE(testing::Message()
                                 << "format " << format.pixelFormat << ", order " << int(order)
                                 << ", " << samples << " samples, settings " << settings);
                    // Neither side is a multiple of 16, so macroblocks at the right and lower
                    // edges are only partly inside: 150 pixels take 10 columns of 16, with 6
                    // pixels in the last. Both sides still have room for two whole tiles of 64 and
                    // a part of a third.
                    Level level(format, order, samples, settings, 150, 135);
                    if (!level.codec) continue;
                    test(level);
                    if (order != twiddled) continue;
                    Level blocks(format, order, samples, settings, 150, 135, true);
                    test(blocks);
                }
            }
        }
    }
}

// `pixels` holds the region alone, with packed rows; `image` holds the whole slice. The region's z
// is ignored.
void paste(Bytes& image, std::size_t imagePitch, const TextureRegion& region, const Bytes& pixels,
           std::size_t pixelBytes) {
    const std::size_t rowBytes = region.width * pixelBytes;
    for (std::uint32_t row = 0; row < region.height; ++row) {
        std::memcpy(&image[(region.y + row) * imagePitch + region.x * pixelBytes],
                    &pixels[row * rowBytes], rowBytes);
    }
}

/// What a read must leave in client memory: the region's pixels, nothing else.
void expectRead(Level& level, const Bytes& image, const TextureRegion& region) {
    const std::size_t imagePitch = level.texture.width * level.pixelBytes;
    // Leaves 13 bytes between rows, which must keep their 0xA5. The last row has no such gap, so
    // the buffer ends with its last pixel.
    const std::size_t rowBytes = region.width * level.pixelBytes, pitch = rowBytes + 13;
    Bytes client(region.height * pitch - 13, 0xA5), expected = client;
    for (std::uint32_t row = 0; row < region.height; ++row) {
        std::memcpy(&expected[row * pitch],
                    &image[(region.y + row) * imagePitch + region.x * level.pixelBytes], rowBytes);
    }
    level.read(region, client.data(), pitch);
    EXPECT_TRUE(client == expected);
}

/// Forgets the macroblocks that a region touches, so that the others can be compared.
void forget(const Level& level, const TextureRegion& region, Bytes& data, Bytes& metadata) {
    const TileShape macroblock = macroblockShape(level.coding.samples, level.coding.order);
    // Rounds the start down to a macroblock and goes on while one begins before the region's end.
    // For x = 10 and a width of 20, with macroblocks of 16, these are columns 0 and 1, as 32 is
    // beyond 30. The caller passes copies, since the touched slots are overwritten with zeros.
    for (std::uint32_t row = region.y / macroblock.height();
         row * macroblock.height() < region.y + region.height; ++row) {
        for (std::uint32_t column = region.x / macroblock.width();
             column * macroblock.width() < region.x + region.width; ++column) {
            std::memset(&data[level.layout->at(column, row).data], 0, level.layout->slotBytes);
            std::memset(&metadata[level.layout->at(column, row).headers], 0,
                        level.layout->headerBytes);
        }
    }
}

TEST(CompressedRegions, ComeBackAsTheyWereWritten) {
    Random random;
    forEachCombination([&](Level& level) {
        const auto [width, height] = std::pair(level.texture.width, level.texture.height);
        Bytes image(width * height * level.pixelBytes);
        // With a footprint, noise would be rounded and could not be compared exactly. Without one,
        // noise and smooth pixels take turns, so that macroblocks change from one stored form to
        // another.
        const bool smooth = level.coding.footprint != 0;
        for (int i = 0; i < 5; ++i) {
            const TextureRegion region = random.region(width, height);
            const Bytes pixels = random.pixels(
                level.coding.format,
                std::size_t{region.width} * region.height * level.coding.samples, smooth || i % 2);
            // Taken before the write. Once the touched macroblocks are zero in both pairs of
            // copies, any difference left is a write to a macroblock outside the region.
            Bytes data = level.data, metadata = level.metadata;
            level.write(region, pixels);
            paste(image, width * level.pixelBytes, region, pixels, level.pixelBytes);

            Bytes dataAfter = level.data, metadataAfter = level.metadata;
            forget(level, region, data, metadata);
            forget(level, region, dataAfter, metadataAfter);
            EXPECT_TRUE(data == dataAfter && metadata == metadataAfter);
            expectRead(level, image, region);
            // Another region usually mixes pixels from this write, from earlier ones and from
            // places still at 0.
            expectRead(level, image, random.region(width, height));
        }
        expectRead(level, image, {.width = width, .height = height});
        return !testing::Test::HasFailure();
    });
}

/// Those that are stored raw go without the codec. The GPU must find the same.
TEST(CompressedRegions, AreWhatTheCodecReads) {
    Random random;
    for (const Format format : kFormatOf) {
        for (const std::uint32_t samples : {1, 2, 4}) {
            Level level(format, tiled, samples, 0, 64, 32);
            if (!level.codec) continue;
            // Noise hardly compresses, which brings about the raw form.
            const Bytes pixels = random.pixels(level.coding.format, 64 * 32 * samples, false);
            level.write({.width = 64, .height = 32}, pixels);

            Bytes decoded(pixels.size());
            const std::size_t pitch = 64 * level.pixelBytes;
            for (std::uint32_t row = 0; row < level.rows; ++row) {
                for (std::uint32_t column = 0; column < level.columns; ++column) {
                    const auto place = level.layout->at(column, row);
                    // Finds the macroblock's first pixel in the packed image; this works because
                    // 64 and 32 are whole multiples of a macroblock's sides. With 4 bytes a pixel
                    // there are 4 columns and 2 rows, so column 2 of row 1 starts at 16 * 256 + 64
                    // * 2 = 4224.
                    const Macroblock one{
                        &decoded[32 / level.rows * row * pitch + pitch / level.columns * column],
                        &level.data[place.data], &level.metadata[place.headers]};
                    level.codec->decompressMacroblocks({&one, 1}, pitch);
                }
            }
            EXPECT_TRUE(decoded == pixels) << format.pixelFormat << ", " << samples << " samples";
        }
    }
}

/// A macroblock that was cleared takes another form when pixels are written to its middle. The
/// others keep their colour all the time.
TEST(CompressedRegions, AreNotSeenBetweenTwoForms) {
    constexpr std::uint64_t compressed = 8, raw = 0;
    constexpr TextureRegion whole{.width = 16, .height = 16};
    // Covers x from 4 to 12 in all rows, so both sides of the macroblock keep the plain colour.
    constexpr TextureRegion middle{.x = 4, .width = 9, .height = 16};
    const Bytes plain(16 * 16 * 4, 0x5A),
        pixels = Random().pixels(PixelFormat::RGBA8, 9 * 16, false);
    // The codec is chosen once, for the compressed settings, and decodes both forms below.
    // Changing the texture's settings later affects the copies alone.
    Level level({70, 4}, twiddled, 1, compressed, 16, 16);
    unsigned disturbed = 0;
    for (int i = 0; i < 100; ++i) {
        // Each round starts from the cleared form again, and the settings change while no writer
        // is running.
        level.texture.compression = ZarnTextureCompressionSettings::fromRaw(compressed);
        level.write(whole, plain);
        level.texture.compression = ZarnTextureCompressionSettings::fromRaw(raw);
        std::atomic<bool> isWritten = false;
        std::thread writer([&] {
            level.write(middle, pixels);
            isWritten = true;
        });
        do {  // as the GPU does: all headers at once, then what they tell of
            Bytes headers(8), seen(plain.size());
            // The headers are a snapshot, while the payload is read from live memory a moment
            // later. The old headers must therefore not meet a new payload that they would
            // misread, nor new headers a payload that is not there yet.
            std::memcpy(headers.data(), level.metadata.data(), sizeof(std::uint64_t));
            const Macroblock one{seen.data(), level.data.data(), headers.data()};
            level.codec->decompressMacroblocks({&one, 1}, 16 * 4);
            // Pixels 13 to 19 are the last three of row 0 and the first four of row 1. They lie
            // side by side in memory and all outside the middle, so they must be plain at any
            // moment.
            disturbed += !std::equal(&seen[13 * 4], &seen[20 * 4], plain.data());
        } while (!isWritten);
        writer.join();
    }
    EXPECT_EQ(disturbed, 0u);
}

TEST(CompressedRegions, OfAVolumeStepThroughSlicesAndImages) {
    Random random;
    // Built flat, so that its buffers measure one slice; the lines below turn it into a volume of
    // four such slices.
    Level level({70, 4}, twiddled, 1, 0, 40, 20);
    level.texture.layout.dimension = ZarnHardwareTextureDimension::d3;
    level.texture.depth = 4;
    const std::size_t sliceBytes = level.data.size(), headerBytes = level.metadata.size();
    level.data.resize(4 * sliceBytes);
    level.metadata.resize(4 * headerBytes);
    // Growing the buffers may have moved them.
    level.memory.data = level.data.data();
    level.memory.metadata = level.metadata.data();
    level.memory.sliceBytes = sliceBytes;
    level.memory.metadataSliceBytes = headerBytes;

    const TextureRegion region{.x = 3, .y = 2, .z = 1, .width = 30, .height = 18, .depth = 2};
    // Twenty spare bytes follow the 18 * 120 of each image, so a step that ignored the distance
    // between images would read the second one from the wrong place.
    const std::size_t pitch = 30 * 4, image = 18 * pitch + 20;
    Bytes client = random.pixels(level.coding.format, 2 * image / 4, false);
    copyCompressedRegion(level.texture, level.memory, region, {client.data(), pitch, image},
                         CopyDirection::write);
    for (std::uint32_t z = 0; z < 4; ++z) {
        // Reads one slice by itself as a flat texture, through pointers into the volume. This
        // checks where a slice was put without trusting the volume's own way of finding it.
        Level slice({70, 4}, twiddled, 1, 0, 40, 20);
        slice.memory.data = &level.data[z * sliceBytes];
        slice.memory.metadata = &level.metadata[z * headerBytes];
        Bytes expected(40 * 20 * 4);
        if (z == 1 || z == 2) {
            // Slice 1 holds the client's first image and slice 2 the second; slices 0 and 3 must
            // still be empty.
            const auto first = client.begin() + std::ptrdiff_t((z - 1) * image);
            paste(expected, 40 * 4, region, Bytes(first, first + 18 * pitch), 4);
        }
        EXPECT_TRUE(slice.readWhole() == expected) << "slice " << z;
    }
}

/// Whatever headers and payloads hold, nothing outside the slots is read or written, and a pixel
/// has one value, however it is read.
TEST(CompressedRegions, SurviveDamagedTextures) {
    Random random;
    forEachCombination([&](Level& level) {
        for (std::uint8_t& byte : level.metadata) byte = std::uint8_t(random.below(256));
        for (std::uint8_t& byte : level.data) byte = std::uint8_t(random.below(256));
        const std::uint32_t width = level.texture.width, height = level.texture.height;
        // Damaged contents have no right answer, so the whole read becomes the reference for the
        // partial ones.
        const Bytes image = level.readWhole();
        for (int i = 0; i < 4; ++i) {
            const TextureRegion region = random.region(width, height);
            expectRead(level, image, region);
        }
        const TextureRegion region = random.region(width, height);
        // Macroblocks that the region covers in part have to join new pixels with damaged ones.
        // The result is not compared.
        level.write(
            region,
            random.pixels(level.coding.format,
                          std::size_t{region.width} * region.height * level.coding.samples, true));
    });
}

/// Where a footprint has no room for a picture, it keeps a similar one, and that without a change.
TEST(CompressedRegions, RoundWhatDoesNotFit) {
    Random random;
    forEachCombination([&](Level& level) {
        if (level.coding.footprint == 0) return;
        const TextureRegion whole{.width = level.texture.width, .height = level.texture.height};
        const Bytes noise =
            random.pixels(level.coding.format,
                          std::size_t{whole.width} * whole.height * level.coding.samples, false);
        level.write(whole, noise);
        const Bytes rounded = level.readWhole();
        std::uint64_t loss = 0, size = 0;
        // Looks at the last byte of each sample, as in 3, 7, 11 for samples of 4 bytes.
        for (std::size_t i = level.codec->bytesPerSample - 1; i < noise.size();
             i += level.codec->bytesPerSample) {
            loss += std::uint64_t(std::abs(noise[i] - rounded[i]));
            size += noise[i];
        }
        // A picture that came back as zeros would lose exactly `size`, so this limit asks for some
        // likeness.
        EXPECT_LT(loss, size * 2 / 3);
        const TextureRegion inside = random.region(whole.width, whole.height);
        Bytes pixels(inside.width * inside.height * level.pixelBytes);
        level.read(inside, pixels.data(), inside.width * level.pixelBytes);
        // Writes back what was just read. Pixels that were rounded once must not be rounded
        // further, inside the region or around it.
        level.write(inside, pixels);
        EXPECT_TRUE(level.readWhole() == rounded);
    });
}

/// Others may store subblocks without their pixels.
TEST(CompressedRegions, KeepLostSubblocksThatTheyDoNotTouch) {
    // Two macroblocks; each subblock has 16 of the 32 bytes that it would take raw.
    Level level{{10, 1}, tiled, 1, 0x300, 32, 16};
    Random random;
    Bytes written = random.pixels(level.coding.format, 32 * 16, true);
    level.write({.width = 32, .height = 16}, written);
    // Puts noise into one subblock of 8 x 4, which then needs more than its 16 bytes.
    paste(written, 32, {.x = 8, .width = 8, .height = 4},
          random.pixels(level.coding.format, 8 * 4, false), 1);
    const Macroblock first{written.data(), level.data.data(), level.metadata.data()};
    // Goes to the codec directly, because a copy would round the noise to make it fit. The codec
    // instead marks the subblock as lost, with 0xF0 in its header.
    level.codec->compressMacroblocks({&first, 1}, 32, 16, 16);
    ASSERT_EQ(level.metadata[2], 0xF0);
    Bytes image = level.readWhole();
    EXPECT_EQ(image[8], 0xA5);  // the client's own byte

    // Lies in another subblock of the same macroblock, so the lost one must pass through the write
    // with its header unchanged.
    const TextureRegion inAnother{.x = 2, .y = 9, .width = 3, .height = 2};
    const Bytes pixels = random.pixels(level.coding.format, 6, true);
    level.write(inAnother, pixels);
    paste(image, 32, inAnother, pixels, 1);
    EXPECT_EQ(level.metadata[2], 0xF0);
    EXPECT_TRUE(level.readWhole() == image);

    // Touched, it is stored again; the pixels that were lost are 0.
    const TextureRegion inside{.x = 9, .y = 1, .width = 1, .height = 1};
    level.write(inside, {7});
    // The order matters: the whole subblock becomes 0 first, then x = 9 in row 1, at 32 + 9, gets
    // its 7.
    for (std::uint32_t row = 0; row < 4; ++row) std::memset(&image[row * 32 + 8], 0, 8);
    image[32 + 9] = 7;
    EXPECT_TRUE(level.readWhole() == image);
}

/// The CPU moves macroblocks of uncached surfaces as a whole: behind a short payload come zeros.
/// Cached ones keep what was there.
TEST(CompressedRegions, OfUncachedSurfacesMoveWholeSlots) {
    for (std::uint32_t mode = 0; mode <= 0xF00; mode += 0x100) {
        Level level({70, 4}, tiled, 1, 8, 40, 40);
        const auto surface = Panesh::make(
            {.cacheMode = mode | 7, .planes = {{.width = 40, .height = 40, .bytesPerRow = 160}}});
        ASSERT_TRUE(surface);
        level.texture.surface = surface.get();
        std::ranges::fill(level.data, 0xEE);

        Bytes image(40 * 40 * 4, 5);
        level.write({.width = 40, .height = 40}, image);
        const bool uncached = mode == 0x100 || mode >= 0x600;
        // Byte 1023 is the last of the first slot, as 16 x 16 pixels of 4 bytes take 1024. One
        // colour needs far less, so this byte shows whether zeros were written behind the payload
        // or the 0xEE survived.
        EXPECT_EQ(level.data[1023], uncached ? 0 : 0xEE) << mode;

        const TextureRegion inside{.x = 10, .y = 10, .width = 20, .height = 1};
        const Bytes pixels(20 * 4, 6);
        level.write(inside, pixels);
        paste(image, 40 * 4, inside, pixels, 4);
        EXPECT_TRUE(level.readWhole() == image) << mode;
        expectRead(level, image, {.x = 9, .y = 3, .width = 22, .height = 20});
    }
}

/// The hardware knows a shorter form for this subblock than our encoder: two planes.
TEST(CompressedRegions, KeepStoredFormsThatWouldNotFitAgain) {
    constexpr std::uint8_t header = 0x87;
    Level level({30, 2}, tiled, 1, 0x300, 16, 16);
    std::uint8_t payload[16]{};
    BitWriter stream(payload);
    constexpr unsigned plane = 0b00110, reduction = 0b01010101;
    stream.append(plane >> 2, 3);  // the header has the rest
    stream.append(plane, 5);
    stream.append(0, 2 * 3);  // widths of 1
    stream.append(0x8080, 2 * 8);
    stream.append(reduction << 8 | reduction, 2 * 8);
    stream.append(0x7887, 4 * 4);  // gradients
    // The fields above add up to 3 + 5 + 6 + 16 + 16 + 16 = 62 bits, which fit into these 8 bytes.
    std::memcpy(level.data.data(), payload, 8);
    level.metadata[0] = header;

    Bytes image = level.readWhole();
    ASSERT_EQ(image[0], 0x80);
    std::uint8_t ours = 0;
    level.codec->compressSubblock(payload, ours, image.data(), 32, 8, 4);
    // Makes sure that the test has a point: encoded again, the same pixels would exceed the
    // budget. The payload buffer can be reused, as the level has its own copy.
    ASSERT_TRUE(level.codec->isOverBudget(ours));

    // Another subblock of the same macroblock. The first one has to be carried over as it is
    // stored, since encoding it anew would change its pixels.
    const TextureRegion elsewhere{.x = 9, .y = 9, .width = 1, .height = 1};
    level.write(elsewhere, {1, 2});
    paste(image, 32, elsewhere, {1, 2}, 2);
    EXPECT_EQ(level.metadata[0], header);
    EXPECT_TRUE(level.readWhole() == image);
}

/// Other threads take longer to come than most regions to be copied.
TEST(CompressedRegions, WithoutMuchWorkAreCopiedByOneThread) {
    struct Queue final : platform::WorkQueue {
        Queue() : WorkQueue("macroblocks", platform::Quality::normal) {}
        // Counts the call and does the work at once, so a copy that did use the queue would still
        // finish.
        void async(std::function<void()> work) override {
            ++called;
            work();
        }
        void sync(const std::function<void()>& work) override { work(); }
        unsigned called = 0;
    };
    const auto queue = platform::make<Queue>();
    const platform::ManualClock still;
    // One mebibyte of pixels in 1024 macroblocks still counts as little work.
    Level level({70, 4}, tiled, 1, 0, 512, 512);
    level.texture.macroblockQueue = queue.get();
    level.readWhole();
    EXPECT_EQ(queue->called, 0u);
}

TEST(CompressedRegionThreads, WritersOfNeighbouringRegionsKeepEachOthersPixels) {
    const auto partial = platform::WorkQueue::serial("partial macroblocks");
    const auto shared = platform::WorkQueue::concurrent("macroblocks");
    Random random;
    for (const std::uint64_t settings : {0, 8, 0x300}) {
        Level level({70, 4}, tiled, 1, settings, 1000, 600);
        level.texture.partialMacroblockQueue = partial.get();
        level.texture.macroblockQueue = shared.get();
        const Bytes image = random.pixels(level.coding.format, 1000 * 600, settings == 0x300);

        // Four columns and two rows of regions that meet inside macroblocks.
        std::vector<std::thread> writers;
        for (std::uint32_t i = 0; i < 8; ++i) {
            writers.emplace_back([&, i] {
                // 250 and 300 are not multiples of 16: the macroblocks from x = 240 to 255 belong
                // to two writers, and one around x = 250, y = 300 to four. If two of them changed
                // such a macroblock at once, the later would bring back old pixels of the other.
                const TextureRegion region{
                    .x = i % 4 * 250, .y = i / 4 * 300, .width = 250, .height = 300};
                Bytes pixels(250 * 300 * 4);
                for (std::uint32_t row = 0; row < 300; ++row) {
                    std::memcpy(&pixels[row * 1000],
                                &image[((region.y + row) * 1000 + region.x) * 4], 1000);
                }
                level.write(region, pixels);
                // Others may still be writing to the macroblocks at the edges.
                Random places;
                // Starts below 240 and 290 with sizes up to 10 stay inside this writer's 250 x
                // 300, so the expected pixels are known whatever the neighbours do.
                for (int n = 0; n < 50; ++n) {
                    expectRead(level, image,
                               {.x = region.x + places.below(240),
                                .y = region.y + places.below(290),
                                .width = 1 + places.below(10),
                                .height = 1 + places.below(10)});
                }
            });
        }
        for (std::thread& writer : writers) writer.join();
        EXPECT_TRUE(level.readWhole() == image);
    }
}

}  // namespace
}  // namespace Zarn
