/*
 * Checks how mapping requests for sparse textures become runs of tiles, for updates from a heap as
 * well as for copies within a texture. The cases are tables of a request and its expected result
 * as text. Each request goes through the mapping function, `text()` prints the outcome, and the
 * strings are compared, so the order of runs, their lengths and the reported room are checked
 * together. A refused request shows its message instead of runs.
 */
#include "driver/submission/sparse_mapping.h"

#include <gtest/gtest.h>

namespace Zarn {
namespace {

// At 4 bytes a pixel a tile has 64 * 64 * 4 = 16384 bytes. Pages of 16384, 65536 and 262144 bytes
// thus hold 1, 4 and 16 tiles.
constexpr std::uint32_t tileSide = 64;  ///< pixels

/// Of 4 bytes a pixel, and large enough for tiles.
TextureParams sparseParams(std::uint32_t pageBytes) {
    // Level 0 is 10 by 6 tiles, so the tile at column x and row y has the number 10 * y + x, and
    // level 1 starts at tile 60.
    return {.pixelFormat = TLQPixelFormatRGBA8,
            .usage = TLQTextureUsageShaderWrite,
            .width = 10 * tileSide,
            .height = 6 * tileSide,
            .mipmapLevelCount = 10,
            .sparsePageBytes = pageBytes,
            .tier1Sparse = true};
}

// 4096 pages of 16384 bytes. Four pages from 4093 on would need page 4096, one more than there is.
constexpr std::uint64_t heapBytes = 64 << 20;

/// "MODE SOURCE+COUNT→TILE" of each entry, MODE being + or -.
std::string text(const SparseMapping& mapping) {
    if (mapping.fault) return mapping.fault;
    // For updates the room may exceed the runs that follow: 3 by 2 tiles give "6:" but only two
    // runs, one for each row.
    std::string text = std::to_string(mapping.room) + ":";
    for (const auto& entry : mapping.entries) {
        text += std::string(entry.map ? " +" : " -") + std::to_string(entry.sourceTile) + "+" +
                std::to_string(entry.tileCount) + "→" + std::to_string(entry.textureTile);
    }
    return text;
}

TEST(SparseMapping, UpdatesBecomeRunsOfTiles) {
    struct Case {
        const char* name;
        TextureParams texture;
        // The braces hold the mode (0 maps, 1 unmaps), the region's origin and size in pages, the
        // level, the slice and the first page in the heap.
        TLQ4TextureMappingOperation operation;
        const char* expected;
    };
    auto array = sparseParams(16384);
    array.textureType = TLQTextureType2DArray;
    // Slices 0 to 2 exist, so the case that asks for slice 3 is refused.
    array.arrayLength = 3;
    auto volume = sparseParams(16384);
    volume.textureType = TLQTextureType3D;
    // Slices lie 85 tiles apart: the region at z = 1 with a depth of 2 starts at tiles 85 and 170.
    volume.depth = 4;
    auto flat = sparseParams(65536);
    flat.textureType = TLQTextureType3D;
    // Smaller than one tile, so even level 0 belongs to the tail, and heap page 1 begins at tile 1
    // * 4 = 4.
    flat.width = flat.height = 32;
    flat.depth = 3;
    auto single = sparseParams(16384);
    single.mipmapLevelCount = 1;
    // In the first case the origin (1, 2) gives tile 2 * 10 + 1 = 21, and the next row 31. Three
    // pages a row from heap page 7 on give sources 7 and 10. With pages of four tiles, page (1, 1)
    // starts at column 2, row 2, which is tile 22, and heap page 5 at tile 20.
    const Case cases[] = {
        {"a run for each row of pages",
         sparseParams(16384),
         {0, {{1, 2, 0}, {3, 2, 1}}, 0, 0, 7},
         "6: +7+3→21 +10+3→31"},
        {"unmapped", sparseParams(16384), {1, {{1, 0, 0}, {2, 1, 1}}, 0, 0, 7}, "2: -7+2→1"},
        {"one page of four tiles",
         sparseParams(65536),
         {0, {{1, 1, 0}, {1, 1, 1}}, 0, 0, 5},
         "4: +20+2→22 +22+2→32"},
        {"pages of 16 tiles, which go on behind the texture",
         sparseParams(262144),
         {0, {{1, 1, 0}, {9, 9, 1}}, 0, 0, 0},
         "32: +0+2→44 +4+2→46 +16+2→48 +20+2→93 +2+2→54 +6+2→56 +18+2→58 +22+2→95 "
         "+8+2→105 +12+2→107 +24+2→109 +28+2→97 +10+2→115 +14+2→117 +26+2→119 +30+2→99"},
        {"level 1", sparseParams(16384), {0, {{0, 0, 0}, {9, 1, 1}}, 1, 0, 0}, "5: +0+5→60"},
        {"outside", sparseParams(16384), {0, {{10, 0, 0}, {1, 1, 1}}, 0, 0, 0}, "0:"},
        {"a size that wraps around",
         sparseParams(16384),
         {0, {{9, 5, 0}, {~0ull, ~0ull, ~0ull}}, 0, 0, 0},
         "1: +0+1→59"},
        {"no such mode",
         sparseParams(16384),
         {2, {{0, 0, 0}, {1, 1, 1}}, 0, 0, 0},
         "There is no such mode"},
        {"not enough pages",
         sparseParams(16384),
         {0, {{0, 0, 0}, {2, 2, 1}}, 0, 0, 4093},
         "The heap has no such pages"},
        {"a page far behind the heap",
         sparseParams(16384),
         {0, {{0, 0, 0}, {1, 1, 1}}, 0, 0, 1ull << 32},
         "The heap has no such pages"},
        {"no such slice",
         array,
         {0, {{0, 0, 0}, {1, 1, 1}}, 0, 3, 0},
         "The texture has no such level or slice"},
        {"slices of a volume", volume, {0, {{0, 0, 1}, {2, 1, 2}}, 0, 0, 3}, "4: +3+2→85 +5+2→170"},
        {"the tail", sparseParams(16384), {0, {{0, 0, 0}, {9, 9, 1}}, 3, 0, 2}, "3: +2+3→82"},
        {"the tail of a volume, all slices in a row",
         flat,
         {0, {{0, 0, 0}, {9, 9, 1}}, 0, 0, 1},
         "4: +4+4→0"},
        {"the tail in larger pages",
         sparseParams(65536),
         {0, {{0, 0, 0}, {9, 9, 1}}, 3, 0, 2},
         "4: +8+3→82 +11+1→96"},
        {"behind the first level of the tail",
         sparseParams(65536),
         {0, {{0, 0, 0}, {1, 1, 1}}, 4, 0, 0},
         "0:"},
        {"no tail", single, {0, {{0, 0, 0}, {1, 1, 1}}, 0, 0, 0}, "1: +0+1→0"},
    };
    for (const auto& [name, params, operation, expected] : cases) {
        SCOPED_TRACE(name);
        const Texture texture(params);
        // The expected runs mean nothing for an invalid texture, so the test stops here instead of
        // comparing.
        ASSERT_TRUE(texture.isValid());
        EXPECT_EQ(text(updateSparseMapping(texture, operation, heapBytes)), expected);
    }
}

TEST(SparseMapping, CopiesShareTiles) {
    struct Case {
        const char* name;
        std::uint32_t pageBytes;
        TLQ4TextureMappingCopy operation;
        const char* expected;
    };
    // The braces hold the source region, its level and slice, then the destination's origin, level
    // and slice. In the second case only column 9 is left at the destination, so one of three
    // tiles is copied, to 5 * 10 + 9 = 59.
    const Case cases[] = {
        {"two rows", 16384, {{{1, 0, 0}, {3, 2, 1}}, 0, 0, {4, 3, 0}, 0, 0}, "2: -11+3→44 -1+3→34"},
        {"cut off at the destination's edge",
         16384,
         {{{0, 0, 0}, {3, 1, 1}}, 0, 0, {9, 5, 0}, 0, 0},
         "1: -0+1→59"},
        {"pages of four tiles",
         65536,
         {{{0, 0, 0}, {2, 1, 1}}, 0, 0, {1, 1, 0}, 0, 0},
         "2: -10+4→32 -0+4→22"},
        {"from a level into the tail", 16384, {{{0, 0, 0}, {1, 1, 1}}, 0, 0, {}, 4, 0}, "0:"},
        {"from tail to tail",
         65536,
         {{{0, 0, 0}, {2, 1, 1}}, 3, 0, {}, 3, 0},
         "2: -82+3→82 -96+1→96"},
    };
    for (const auto& [name, pageBytes, operation, expected] : cases) {
        SCOPED_TRACE(name);
        const Texture texture(sparseParams(pageBytes));
        // Source and destination are the same texture. Where a copy goes to higher rows, its last
        // row comes first ("-11+3→44" before "-1+3→34"), an order in which no row is overwritten
        // before it has been read.
        EXPECT_EQ(text(copySparseMapping(texture, texture, operation)), expected);
    }
}

}  // namespace
}  // namespace Zarn
