/*
 * Checks at which byte offsets macroblockLayout puts the data and the headers of a macroblock,
 * against fixed numbers. The first test walks a table of native levels, builds a
 * TextureDescription and a LevelMemory from each row and asks for one place per row. The second
 * does so by hand for interchange levels, changing one description step by step, so a later block
 * inherits what the earlier ones set. Nothing is encoded or copied here; only the arithmetic of
 * the layout is under test.
 */
#include "driver/texture_access/macroblock_layout.h"

#include <gtest/gtest.h>

#include "platform/tellan/tlq_pixel_format.h"

namespace Zarn {
namespace {

using HalvaneCompressionGen2::SubblockOrder;
using enum ZarnHardwareTextureMemoryOrder;

/// A macroblock of a native level. `log2Tile` is 0 x 0 for levels without block tiles.
struct NativeCase {
    // The slot for a macroblock's data follows from bytesPerSample and footprint: any footprint
    // other than 0 halves it.
    std::uint8_t samples, bytesPerSample, footprint;
    std::uint32_t width, height;
    bool tiled;
    TileShape log2Tile;
    // Counted in macroblocks, not pixels: a level of 100 pixels with one sample has columns 0 to
    // 6.
    std::uint32_t column, row;
    // Byte offsets. In the first row of the table column 5 and row 1 interleave to 19, so the data
    // is at 19 * 2048 = 38912 and the header at 19 * 8 = 152.
    std::uint64_t data, headers;
    std::uint8_t log2Alignment = 0;
};

constexpr TileShape kNone{};

// clang-format off
constexpr NativeCase kNativeCases[] = {
    // One sample: twiddled, then cut into block tiles, then into fixed tiles.
    {1,  8, 0,  100,   40, false, kNone,   5,  1,   38912,  152},
    {1,  2, 0,  127,  200, false, kNone,   7, 12,   59904,  936},
    {1,  1, 0,   40, 1000, false, {7, 7},  2, 20,   21504,  672},
    {1,  4, 0,  300,  200, false, {6, 6},  5,  3,   27648,  216},
    {1,  2, 0,   20,  300, false, {6, 7},  1, 17,   17920,  280},
    {1,  8, 0,  300,   20, false, {5, 6}, 13,  1,   55296,  216},
    {1,  2, 0, 1000,  700, false, {6, 7},  5,  9,  280064, 1176},
    {1,  2, 0,   20, 4000, false, {6, 7},  1, 20,   20992,  328},
    {1,  4, 0,  200,  100, false, {6, 6},  5,  4,   82944,  392},
    {1,  4, 0,   20, 1000, false, {6, 6},  1,  9,   19456,  152},
    {1,  2, 0,   16, 1000, false, {6, 7},  0, 40,   20480,  320, 5},
    {1,  1, 0,  300,  200, true,  kNone,  17,  9,   82688, 3096},
    {1,  1, 0,  200,  130, true,  kNone,   9,  8,   49408, 1544},
    {1,  1, 0,  256,  128, true,  kNone,   8,  0,   16384,  512},
    {1,  1, 0,  256,  128, true,  kNone,   7,  7,   16128,  504},
    {1,  2, 0,  300,  100, true,  kNone,  17,  5,   83456, 1304},
    {1,  8, 0,  100,   40, true,  kNone,   5,  1,   22528,  152},
    {1,  8, 0,  100,   40, true,  kNone,   4,  2,   49152,  192},
    {1,  4, 0,  256,  256, true,  kNone,   5,  2,   25600,  200},
    {1, 16, 0,  100,  100, true,  kNone,   3,  1,   28672,   56},
    {1,  4, 3,  100,   70, true,  kNone,   6,  4,   26624,  416},
    {1,  1, 3,  512,  256, true,  kNone,  17,  9,   49536, 3096},
    {1, 16, 3,  100,   40, true,  kNone,   5,  1,   22528,  152},
    // Two samples: the data's row bit comes first, the headers' column bit.
    {2,  8, 0,   48,   40, false, kNone,   2,  4,   49152,  160},
    {2,  8, 0,  100,   40, false, kNone,   5,  3,   79872,  216},
    {2,  8, 0,  100,   70, false, {5, 5},  5,  6,  110592,  456},
    {2,  4, 0,  200,  100, false, kNone,   5,  6,   55296,  456},
    {2,  4, 0,  200,  100, true,  kNone,   5,  6,   88064,  456},
    {2,  4, 3,  128,  128, true,  kNone,   5,  9,   50688,  664},
    {2,  4, 0,  128,   64, true,  kNone,   5,  5,   52224,  408},
    {2,  2, 0,  128,  128, true,  kNone,   2, 12,   45056,  800},
    {2,  2, 0,  128,  128, true,  kNone,   5,  6,   27648,  456},
    {2,  4, 0,  128,  128, true,  kNone,   5,  6,   55296,  456},
    {2, 16, 0,   64,   32, true,  kNone,   3,  3,   61440,  120},
    {2,  8, 0,   96,   48, true,  kNone,   5,  4,   86016,  392},
    // Four samples.
    {4,  4, 0,  100,   40, false, kNone,   5,  3,   27648,  216},
    {4,  4, 0,  100,   70, false, {5, 5},  5,  6,   91136,  456},
    {4,  8, 0,   40,  100, false, {4, 5},  3,  5,   71680,  312},
    {4,  8, 0,   48,   40, false, {4, 5},  5,  4,   83968,  392},
    {4,  8, 0,    8,  512, false, {4, 5},  0, 63,  129024,  504},
    {4,  8, 0,  512,   16, false, {4, 5}, 63,  1,  260096, 1016},
    {4,  8, 0,    8,   20, false, {4, 5},  0,  2,    4096,   16},
    {4,  2, 0,  200,  100, true,  kNone,  13,  6,   94720,  968},
    {4,  1, 0,  150,  100, true,  kNone,  18, 12,   91136, 3360},
    {4,  1, 3,  200,  100, true,  kNone,  17,  9,   49536, 3096},
};
// clang-format on

TEST(MacroblockLayout, PlacesOfNativeLevels) {
    for (const NativeCase& c : kNativeCases) {
        // The casts matter: a std::uint8_t would be streamed as a character, not as a number.
        SCOPED_TRACE(testing::Message()
                     << int(c.samples) << " samples of " << int(c.bytesPerSample) << ", " << c.width
                     << " x " << c.height << ", macroblock " << c.column << ", " << c.row);
        TextureDescription texture;
        // Fixed tiles move the data but not the headers. With 8 bytes and 100 x 40 pixels, a tile
        // of 16384 bytes has 8 slots, 4 across and 2 down. Macroblock 5, 1 is thus number 3 of the
        // second tile, at (8 + 3) * 2048 = 22528, while its header stays at 152 as in the twiddled
        // level.
        texture.layout.order = c.tiled ? tiled : twiddled;
        texture.width = c.width;
        texture.height = c.height;
        texture.sampleCount = c.samples;
        texture.bytesPerElement = c.bytesPerSample;
        // A shape equal to kNone means no block tiles; the exponents copied below are then 0.
        texture.blockTiled = c.log2Tile != kNone;
        texture.blockInfo.log2TileWidth = std::uint8_t(c.log2Tile.log2Width);
        texture.blockInfo.log2TileHeight = std::uint8_t(c.log2Tile.log2Height);
        texture.blockInfo.log2Alignment = c.log2Alignment;
        texture.blockInfo.pageBytes = 16384;
        texture.blockInfo.pagesPerTile = 1;
        LevelMemory level;
        level.tiled = c.tiled;
        // 256 samples fill a macroblock, so 8 bytes per sample give 2048 bytes, as do 16 bytes
        // with a footprint.
        const std::uint64_t slot = (c.footprint ? 128u : 256u) * c.bytesPerSample;
        const auto layout = macroblockLayout(
            texture, level, {{}, c.samples, 0, SubblockOrder::native, c.footprint}, slot);
        EXPECT_EQ(layout.at(c.column, c.row).data, c.data);
        EXPECT_EQ(layout.at(c.column, c.row).headers, c.headers);
    }
}

TEST(MacroblockLayout, PlacesOfInterchangeTiles) {
    TextureDescription texture;
    texture.layout.order = interchange;
    LevelMemory level;

    // A slot of 1024 bytes holds 32 x 32 pixels of one byte, so this level has 3 x 2 macroblocks.
    texture.width = 96;
    texture.height = 64;
    texture.pixelFormat = TLQPixelFormatR8;
    // Longer than the 3 * 1024 bytes of a row's macroblocks, so a layout that ignored the stride
    // would fail in row 1.
    level.stride = 5000;
    const auto large =
        macroblockLayout(texture, level, {{}, 1, 0, SubblockOrder::interchangeTiles, 0}, 1024);
    // Each large macroblock spans four header places of 8 bytes, so the steps are 32 bytes in
    // Morton order: column 2, row 1 is number 6, at 6 * 32 = 192.
    constexpr std::uint64_t headers[2][3] = {{0, 32, 128}, {64, 96, 192}};
    for (std::uint32_t row = 0; row < 2; ++row) {
        for (std::uint32_t column = 0; column < 3; ++column) {
            EXPECT_EQ(large.at(column, row).headers, headers[row][column]);
            EXPECT_EQ(large.at(column, row).data, row * 5000 + column * 1024);
        }
    }

    texture.width = 1920;
    texture.height = 1080;
    texture.pixelFormat = TLQPixelFormatRGBA8;
    texture.bytesPerElement = 4;
    const auto small =
        macroblockLayout(texture, level, {{}, 1, 0, SubblockOrder::interchange, 0}, 1024);
    // The last macroblock of 120 x 68. The bits of column 119 spread to 5397 and those of row 67
    // to 8202, together 13599.
    EXPECT_EQ(small.at(119, 67).headers, 8u * 13599);

    // Without a stride of its own a row of tiles is as long as its macroblocks.
    texture.pixelFormat = TLQPixelFormatARGBV16_XR10;
    texture.bytesPerElement = 8;
    level.stride = 0;
    const auto reduced =
        macroblockLayout(texture, level, {{}, 1, 0, SubblockOrder::interchange, 3}, 768);
    // The level is still 120 macroblocks wide, so this is slot 122, at 122 * 768 = 93696.
    EXPECT_EQ(reduced.at(2, 1).data, 120u * 768 + 2 * 768);

    // 10 bit samples: the tile has 40 of the 64 bytes that a subblock may take.
    texture.pixelFormat = 643;
    const auto packed =
        macroblockLayout(texture, level, {{}, 1, 0, SubblockOrder::interchangeTiles, 0}, 2048);
    // The layout shrinks the slot it was given, 2048 * 40 / 64 = 1280, and places the next
    // macroblock by the smaller size.
    EXPECT_EQ(packed.slotBytes, 1280u);
    EXPECT_EQ(packed.at(1, 0).data, 1280u);
}

}  // namespace
}  // namespace Zarn
