/// Known places in every layout.
#include <gtest/gtest.h>

#include "driver/texture_access/interchange_memory.h"
#include "driver/texture_access/morton.h"
#include "driver/texture_access/tile_shape.h"

namespace Zarn {
namespace {

TEST(Morton, AlternatesBitsUntilOneCoordinateHasNoneLeft) {
    struct Case {
        unsigned firstBits, secondBits;
        std::uint32_t first, second;
        std::uint64_t index;
    };
    // The first coordinate supplies the lowest bit. For 1 and 2 with two bits each, this gives 1 +
    // 8 = 9. With three bits and one, 5 and 1 alternate once, then the rest of 5 follows: 1 + 2 +
    // 8 = 11. Bits beyond the given counts are dropped, so 7 and 9 with none give 0.
    constexpr Case cases[] = {
        {0, 0, 7, 9, 0},   {2, 2, 1, 0, 1},
        {2, 2, 0, 1, 2},   {2, 2, 1, 2, 9},
        {3, 1, 5, 1, 11},  {1, 3, 1, 5, 11},
        {0, 4, 3, 13, 13}, {4, 0, 13, 3, 13},
        {3, 2, 15, 7, 31}, {32, 32, 0xFFFFFFFF, 0, 0x5555'5555'5555'5555},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(interleave(c.first, c.firstBits, c.second, c.secondBits), c.index)
            << c.firstBits << " and " << c.secondBits << " bits of " << c.first << ", " << c.second;
    }
}

TEST(TileShape, KeepsItsAreaOnNarrowAndLowLevels) {
    struct Case {
        TileShape tile;
        std::uint32_t width, height;
        TileShape reshaped;
    };
    // A tile changes when one side of the level is smaller than the tile and the other larger. At
    // 1024 x 5 the height becomes 8, the next power of two, and the width grows from 64 to 512. At
    // 16 x 64 nothing is gained, so it stays.
    constexpr Case cases[] = {
        {{6, 6}, 100, 100, {6, 6}}, {{6, 6}, 16, 1024, {4, 8}}, {{6, 6}, 1024, 5, {9, 3}},
        {{7, 6}, 1, 4096, {0, 13}}, {{6, 6}, 16, 16, {6, 6}},   {{6, 6}, 16, 64, {6, 6}},
    };
    for (const Case& c : cases) {
        const TileShape tile = reshapeTile(c.tile, c.width, c.height);
        EXPECT_TRUE(tile == c.reshaped) << c.width << " x " << c.height << ": 2^" << tile.log2Width
                                        << " x 2^" << tile.log2Height;
    }
}

TEST(TileShape, FillsSixteenKibibytes) {
    // 16 KiB are 131072 bits, or 2^15 elements of 4 bits; the width takes the odd bit.
    EXPECT_TRUE((tileSize(4) == TileShape{8, 7}));
    EXPECT_TRUE((tileSize(32) == TileShape{6, 6}));
    EXPECT_TRUE((tileSize(1024) == TileShape{4, 3}));
    for (const std::uint64_t bits : {0, 2, 24, 96, 2048}) EXPECT_FALSE(tileSize(bits)) << bits;
}

TEST(InterchangeTiledMemory, DescribesEachPlaneOfAFormat) {
    struct Case {
        std::uint64_t format;
        std::uint32_t plane;
        std::uint64_t bytesPerElement;
        unsigned tile, bits;
        std::array<std::uint64_t, 4> tileBytes;
    };
    // The first size is the whole tile: 32 x 32 pixels of 10 bits are 1280 bytes. Bits follow from
    // format and plane, not from the element's bytes: plane 1 of 550 has 8 despite the 4 bytes
    // passed.
    const Case cases[] = {
        {10, 1, 1, 32, 8, {1024, 768, 640, 512}},  {500, 0, 1, 32, 8, {1024, 768, 640, 512}},
        {500, 1, 1, 16, 16, {512, 384, 384, 256}}, {550, 1, 4, 16, 8, {256, 256, 256, 128}},
        {552, 0, 8, 16, 64, {2048, 1024, 768, 0}}, {588, 0, 1, 32, 10, {1280, 1024, 768, 640}},
        {600, 2, 1, 16, 24, {768, 640, 512, 384}}, {629, 0, 4, 16, 32, {1024, 896, 640, 512}},
        {70, 0, 4, 16, 32, {1024, 768, 640, 512}},
    };
    for (const Case& c : cases) {
        const auto info =
            InterchangeTiledMemory::getPlaneInfo(c.plane, c.format, c.bytesPerElement);
        EXPECT_EQ(info.macroblock.tileWidth, c.tile) << c.format;
        EXPECT_EQ(info.macroblock.bitsPerPixel, c.bits) << c.format;
        EXPECT_EQ(info.tileBytes, c.tileBytes) << c.format << ", plane " << c.plane;
    }
}

}  // namespace
}  // namespace Zarn
