/*
 * Checks that copies between client memory and textures move exactly the right bytes, and that bad
 * regions are refused. The RegionCopy fixture builds a texture and a level from a Case; its
 * offset() computes each element's place on its own, and the parameterized test compares
 * copyRegion in both directions with the result. The remaining tests cover clients in Morton
 * order, the checks of validateRegion, offsets in a sparse texture's tail, and writes that map
 * pages from a ring. Texture memory is an ordinary buffer throughout, so everything runs on the
 * CPU.
 */
#include "driver/texture_access/region_copy.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "driver/texture_access/interchange_memory.h"
#include "driver/texture_access/sparse_layout.h"
#include "driver/texture_access/square_copiers.h"

namespace Zarn {
namespace {

using Order = ZarnHardwareTextureMemoryOrder;
using Dimension = ZarnHardwareTextureDimension;
using Bytes = std::vector<std::uint8_t>;

/// Bit by bit, so that it shares nothing with the code under test.
std::uint64_t morton(std::uint64_t x, std::uint64_t width, std::uint64_t y, std::uint64_t height) {
    // Takes bits of x and y in turn, x first, and stops taking from a side once its size is
    // covered. morton(5, 8, 1, 2) is 11: x0 and y0 give 3, x1 gives nothing, and x2 lands at place
    // 3 because y has run out. Sizes that are no power of two count as the next one, and a size of
    // 1 takes no bits.
    std::uint64_t index = 0;
    unsigned place = 0;
    for (unsigned bit = 0; bit < 32; ++bit) {
        if (1ull << bit < width) index |= (x >> bit & 1) << place++;
        if (1ull << bit < height) index |= (y >> bit & 1) << place++;
    }
    return index;
}

/// A texture with everything that a copy needs, and where its elements should lie.
struct Case {
    const char* name;
    Order order;
    // Width, height and depth are those of level 0; level is the one that gets copied.
    std::uint32_t width, height, depth, levels, level, bytes, samples;
    std::uint64_t format = 0;
    std::uint32_t block = 1;  ///< pixels of an element, across and down
    bool blockTiled = false;

    // GoogleTest finds this by argument lookup and prints the name in place of the raw bytes of
    // the struct.
    friend void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }
};

constexpr Case cases[] = {
    {"twiddled, 1 byte", Order::twiddled, 100, 60, 1, 7, 0, 1, 1},
    {"twiddled, 2 bytes", Order::twiddled, 300, 21, 1, 7, 1, 2, 1},
    {"twiddled, 4 bytes, 2 samples", Order::twiddled, 37, 90, 1, 1, 0, 4, 2},
    {"twiddled, 16 bytes, 4 samples", Order::twiddled, 33, 20, 1, 1, 0, 16, 4},
    {"twiddled, a column", Order::twiddled, 1, 77, 1, 1, 0, 4, 1},
    {"twiddled, a row", Order::twiddled, 77, 1, 1, 1, 0, 4, 1},
    {"twiddled, volume", Order::twiddled, 40, 30, 6, 3, 1, 8, 1},
    {"twiddled, blocks", Order::twiddled, 100, 52, 1, 1, 0, 16, 1, 134, 4},
    {"block tiled", Order::twiddled, 300, 200, 1, 1, 0, 4, 1, 70, 1, true},
    {"block tiled, low", Order::twiddled, 700, 20, 1, 1, 0, 4, 1, 70, 1, true},
    {"tiled", Order::tiled, 300, 200, 1, 3, 1, 4, 1},
    {"tiled, small level", Order::tiled, 300, 200, 1, 9, 5, 4, 1},
    {"tiled, blocks", Order::tiled, 1000, 600, 1, 1, 0, 8, 1, 131, 4},
    {"interchange, 8 bits", Order::interchange, 100, 70, 1, 1, 0, 1, 1, 10},
    {"interchange, 64 bits", Order::interchange, 50, 33, 1, 1, 0, 8, 1, 110},
    {"linear", Order::linear, 100, 40, 1, 1, 0, 4, 1},
};

class RegionCopy : public testing::TestWithParam<Case> {
protected:
    // Derives the level's size in elements and its memory from the case, so that a new row in the
    // table needs no other code.
    RegionCopy() {
        const auto& c = GetParam();
        texture.width = c.width;
        texture.height = c.height;
        texture.depth = c.depth;
        texture.levelCount = texture.requestedLevelCount = c.levels;
        texture.bytesPerElement = c.bytes;
        texture.sampleCount = c.samples;
        texture.pixelFormat = c.format;
        texture.blockWidth = texture.blockHeight = c.block;
        texture.blockCompressed = c.block > 1;
        texture.layout = {c.order, c.depth > 1 ? Dimension::d3 : Dimension::d2, 0};
        // The samples of an element lie together and move as one unit.
        elementBytes = c.bytes * c.samples;
        levelWidth = std::max(c.width >> c.level, 1u);
        levelHeight = std::max(c.height >> c.level, 1u);
        // Rounded up, since a block that is only partly inside the level is still stored whole.
        columns = (levelWidth + c.block - 1) / c.block;
        rows = (levelHeight + c.block - 1) / c.block;
        if (c.blockTiled) {
            texture.blockTiled = true;
            // 64 x 64 elements of 4 bytes fill the page of 16384 bytes exactly.
            texture.blockInfo.log2TileWidth = texture.blockInfo.log2TileHeight = 6;
            texture.blockInfo.pageBytes = 16384;
            texture.blockInfo.pagesPerTile = 1;
        }
        level.level = c.level;
        // The 48 spare bytes keep a copy that assumes tight rows from passing.
        if (c.order == Order::linear) level.stride = columns * elementBytes + 48;
        // A level is tiled only if a whole tile fits both ways. Level 5 of 300 x 200 has 9 x 6
        // elements, far fewer than the 4096 of a tile, and is laid out as one Morton square
        // instead.
        if (const auto tile = tileSize(8 * elementBytes); tile && c.order == Order::tiled) {
            level.tiled = columns >= tile->width() && rows >= tile->height();
        }
        level.sliceBytes = 1 << 21;
        memory.resize(level.sliceBytes * c.depth);
        // Points into the vector, so memory must not be resized after this.
        level.data = memory.data();
    }

    // The expected byte offset of an element within its slice; x and y count elements, not pixels.
    // The order of the tests matters, as the last line takes whatever has no tiles.
    std::uint64_t offset(std::uint64_t x, std::uint64_t y) const {
        const auto& c = GetParam();
        // Tiles go row by row, with Morton order inside. For the block tiled 300 x 200 case there
        // are 5 across, and element 70, 3 is in tile 1 at 6, 3: 16384 + 30 * 4 = 16504.
        const auto inTiles = [&](std::uint64_t tileWidth, std::uint64_t tileHeight,
                                 std::uint64_t tilesAcross) {
            return (y / tileHeight * tilesAcross + x / tileWidth) * 16384 +
                   morton(x % tileWidth, tileWidth, y % tileHeight, tileHeight) * elementBytes;
        };
        if (c.order == Order::linear) return y * level.stride + x * elementBytes;
        if (c.order == Order::interchange) {
            // Three levels of nesting: tiles row by row, in them subblocks of 8 x 4 row by row, in
            // those Morton order. In a tile of 16 x 16, element 9, 5 is in subblock 3 at 1, 1, so
            // it has place 3 * 32 + 3 = 99.
            const auto plane =
                InterchangeTiledMemory::getPlaneInfo(0, c.format, c.bytes).macroblock;
            const std::uint64_t width = plane.tileWidth, height = plane.tileHeight;
            return ((y / height * ((columns + width - 1) / width) + x / width) * width * height +
                    (y % height / 4 * (width / 8) + x % width / 8) * 32 +
                    morton(x % 8, 8, y % 4, 4)) *
                   elementBytes;
        }
        if (level.tiled) {
            // Has a value here, because the constructor sets level.tiled only when tileSize
            // returned one.
            const auto tile = *tileSize(8 * elementBytes);
            return inTiles(tile.width(), tile.height(),
                           (columns + tile.width() - 1) / tile.width());
        }
        if (c.blockTiled) {  // 64 x 64 elements, or as high as the level and as much wider
            // 4096 elements make a tile only at 4 bytes each; a block tiled case with another size
            // needs other numbers here. The level of 700 x 20 gets tiles of 128 x 32, 6 across.
            const std::uint64_t height = rows < 64 ? 32 : 64, width = 4096 / height;
            return inTiles(width, height, (columns + width - 1) / width);
        }
        // The whole level is one Morton curve, each side rounded up to a power of two.
        return morton(x, columns, y, rows) * elementBytes;
    }

    TextureDescription texture;
    LevelMemory level;
    Bytes memory;
    std::uint64_t elementBytes;
    std::uint32_t levelWidth, levelHeight, columns, rows;
};

// Each round computes with memcpy what a read and a write should leave behind, then runs both and
// compares whole buffers, so a stray byte outside the region fails as well.
TEST_P(RegionCopy, EveryElementGoesToItsPlaceAndNoOtherByteChanges) {
    const auto& c = GetParam();
    const auto depth = std::max(c.depth >> c.level, 1u);
    // A fixed seed, so a failing round comes back on the next run.
    std::mt19937 random(7);
    const auto* const best = usedSquareCopiers;
    for (int round = 0; round < 40; ++round) {
        // Every fourth round uses the portable copiers, the others those that were in use before
        // the test.
        usedSquareCopiers = round % 4 < 3 ? best : &kPortableSquareCopiers;
        // Multiplying by 5 and adding 1 changes every byte and keeps different bytes different, so
        // the random data that earlier rounds wrote stays distinguishable.
        for (auto& byte : memory) byte = std::uint8_t(byte * 5 + 1);
        const auto pick = [&](std::uint32_t size, std::uint32_t block, std::uint32_t& start,
                              std::uint32_t& length) {
            // Start and length are drawn in blocks and scaled to pixels. The region is never empty
            // and never leaves the level: with size 25 and first 20 the length is 1 to 5 blocks.
            const auto first = random() % size;
            start = first * block;
            length = (1 + random() % (size - first)) * block;
        };
        TextureRegion region;
        pick(columns, c.block, region.x, region.width);
        pick(rows, c.block, region.y, region.height);
        pick(depth, 1, region.z, region.depth);
        // The first round takes the whole level, which also fills it with random bytes for the
        // rounds after it.
        if (round == 0) region = {0, 0, 0, columns * c.block, rows * c.block, depth};

        const auto across = region.width / c.block, down = region.height / c.block;
        ClientImage image;
        // Rows get 0 to 2 spare bytes and images 0 to 4, so many elements lie at odd addresses and
        // the padding is checked too.
        image.bytesPerRow = across * elementBytes + round % 3;
        image.bytesPerImage = image.bytesPerRow * down + round % 5;
        Bytes client(image.bytesPerImage * region.depth);
        for (auto& byte : client) byte = std::uint8_t(random());
        image.bytes = client.data();

        // Both start as full copies, so whatever the loops below don't touch is expected to stay
        // as it was.
        auto written = memory;
        auto read = client;
        for (std::uint32_t z = 0; z < region.depth; ++z) {
            for (std::uint32_t y = 0; y < down; ++y) {
                for (std::uint32_t x = 0; x < across; ++x) {
                    const auto inTexture = (region.z + z) * level.sliceBytes +
                                           offset(region.x / c.block + x, region.y / c.block + y);
                    const auto inClient =
                        z * image.bytesPerImage + y * image.bytesPerRow + x * elementBytes;
                    std::memcpy(&read[inClient], &memory[inTexture], elementBytes);
                    std::memcpy(&written[inTexture], &client[inClient], elementBytes);
                }
            }
        }
        ASSERT_TRUE(validateRegion(texture, region, 0, c.level, image));
        // The read goes into a copy, since client is still the source of the write. The read has
        // to run first: its expected bytes were taken from memory before the write.
        auto copy = client;
        image.bytes = copy.data();
        copyRegion(texture, level, region, image, CopyDirection::read);
        ASSERT_EQ(copy, read) << "round " << round;
        image.bytes = client.data();
        copyRegion(texture, level, region, image, CopyDirection::write);
        ASSERT_TRUE(memory == written) << "round " << round;
    }
    usedSquareCopiers = best;
}

INSTANTIATE_TEST_SUITE_P(Layouts, RegionCopy, testing::ValuesIn(cases), [](const auto& info) {
    std::string name = info.param.name;
    // GoogleTest takes only letters, digits and underscores here, and the names must still differ
    // afterwards: "twiddled, 1 byte" becomes twiddled__1_byte.
    std::replace_if(
        name.begin(), name.end(), [](unsigned char c) { return !std::isalnum(c); }, '_');
    return name;
});

TEST(Regions, OfFormatsWithMortonClientsSwapTheTwoOrders) {
    TextureDescription texture;
    texture.width = texture.height = 16;
    texture.bytesPerElement = 8;
    texture.blockWidth = texture.blockHeight = 4;
    texture.blockCompressed = texture.pvrtc = true;
    texture.layout = {Order::twiddled, Dimension::d2, 0};
    std::uint64_t blocks[16], back[16] = {};
    for (std::uint64_t i = 0; i < 16; ++i) blocks[i] = i;
    LevelMemory level;
    level.data = reinterpret_cast<std::uint8_t*>(blocks);
    copyRegion(texture, level, {0, 0, 0, 16, 16, 1}, {reinterpret_cast<std::uint8_t*>(back), 0, 0},
               CopyDirection::read);
    // The texture interleaves with the column bit first, the client with the row bit first, so the
    // bits of each pair change places: block 5 (0101) ends up at place 10 (1010).
    const std::uint64_t expected[16] = {0, 2, 1, 3, 8, 10, 9, 11, 4, 6, 5, 7, 12, 14, 13, 15};
    EXPECT_TRUE(std::equal(back, back + 16, expected));
}

/// A read of 3 x 3 blocks would write to place 13 of the client's Morton order, behind nine blocks.
TEST(Regions, OfFormatsWithMortonClientsHaveNoGaps) {
    TextureDescription texture;
    texture.width = texture.height = 32;
    texture.bytesPerElement = 8;
    texture.blockWidth = texture.blockHeight = 4;
    texture.blockCompressed = texture.pvrtc = true;
    texture.layout = {Order::twiddled, Dimension::d2, 0};
    Bytes client(8 * 8 * 8);
    // Only full Morton ranges pass, here 8 x 8 and 4 x 2 blocks. With 3 x 4 blocks, block 2, 3
    // would have place 13 although twelve blocks end at place 11.
    for (const auto& [width, height, valid] : {std::tuple{32u, 32u, true},
                                               {16u, 8u, true},
                                               {12u, 12u, false},
                                               {12u, 16u, false},
                                               {16u, 12u, false}}) {
        EXPECT_EQ(validateRegion(texture, {0, 0, 0, width, height, 1}, 0, 0, {client.data(), 0, 0}),
                  valid)
            << width << " x " << height;
    }
}

/// The last bytes of a row lie in a page that is not there.
TEST(RegionsDeathTest, MissingClientPagesShowBeforeAnythingIsCopied) {
    const auto page = std::size_t(sysconf(_SC_PAGESIZE));
    // Both pages come from one mapping, so what follows the readable page is known to be the
    // protected one.
    void* pages = mmap(nullptr, 2 * page, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(pages, MAP_FAILED);
    auto* const bytes = static_cast<std::uint8_t*>(pages);
    ASSERT_EQ(mprotect(bytes + page, page, PROT_NONE), 0);
    TextureDescription texture;
    texture.width = 100;
    texture.bytesPerElement = 4;
    const TextureRegion row{0, 0, 0, 100, 1, 1};
    // The row has 400 bytes and ends with the last byte of the readable page. One byte further on,
    // the check itself has to touch the missing page; EXPECT_DEATH runs that in a child process,
    // so the test goes on to unmap.
    EXPECT_TRUE(validateRegion(texture, row, 0, 0, {bytes + page - 400, 0, 0}));
    EXPECT_DEATH(validateRegion(texture, row, 0, 0, {bytes + page - 399, 0, 0}), "");
    munmap(pages, 2 * page);
}

TEST(Regions, AreRefusedWhenTheyLeaveTheLevelOrTheClientsRows) {
    TextureDescription texture;
    texture.width = 100;
    texture.height = 50;
    texture.levelCount = 7;
    texture.requestedLevelCount = 3;
    texture.bytesPerElement = 4;
    texture.layout = {Order::twiddled, Dimension::d2, 1};
    texture.arrayLength = 2;
    std::uint8_t client[65536] = {};
    struct Request {
        TextureRegion region;
        std::uint32_t slice, level;
        std::uint64_t bytesPerRow;
        bool valid;
    };
    // The large strides wrap around in 64 bits: ~0 - 399 acts as -400, and four times 1 << 62 is
    // 0. Likewise x = 0xFFFFFFFF plus a width of 2 is 1 in 32 bits. Level 2 has 25 x 12 pixels and
    // so needs 100 bytes per row; level 3 exists in the texture but is beyond the 3 requested
    // levels.
    for (const auto& [region, slice, level, bytesPerRow, valid] : {
             Request{{0, 0, 0, 100, 50, 1}, 1, 0, 400, true},
             Request{{0, 0, 0, 100, 50, 1}, 1, 0, 0, true},
             Request{{0, 0, 0, 100, 50, 1}, 1, 0, 399, false},
             Request{{1, 0, 0, 100, 50, 1}, 0, 0, 400, false},
             Request{{0, 0, 0, 100, 2, 1}, 0, 0, ~0ull - 399, false},  // the row before
             Request{{0, 0, 0, 100, 5, 1}, 0, 0, 1ull << 62, false},   // the first row again
             Request{{0xFFFFFFFF, 0, 0, 2, 1, 1}, 0, 0, 400, false},
             Request{{0, 0, 0, 0, 50, 1}, 0, 0, 400, false},
             Request{{0, 0, 0, 1, 1, 2}, 0, 0, 400, false},
             Request{{0, 0, 0, 1, 1, 1}, 2, 0, 400, false},
             Request{{0, 0, 0, 25, 12, 1}, 0, 2, 100, true},
             Request{{0, 0, 0, 1, 1, 1}, 0, 3, 400, false},
         }) {
        EXPECT_EQ(validateRegion(texture, region, slice, level, {client, bytesPerRow, 0}), valid);
    }
    EXPECT_FALSE(validateRegion(texture, {0, 0, 0, 1, 1, 1}, 0, 0, {}));
    texture.baseLevel = 6;  // a view may not reach behind the last level
    // Level 1 of the view is level 7 of the texture, whose last one is 6, though 1 is below the
    // requested count.
    EXPECT_FALSE(validateRegion(texture, {0, 0, 0, 1, 1, 1}, 0, 1, {client, 4, 0}));
}

TEST(SparseLayout, PlacesLevelsInTheTail) {
    struct Worked {
        SparseTextureSize texture;
        std::uint32_t level;
        std::uint64_t offset;
    };
    // Sizes round up to powers of two and each level to 128 bytes. In odd, level 3 has 25 x 15
    // elements and takes 32 x 16 * 4 = 2048 bytes, then come 512, 128 and 128, which puts level 7
    // at 2816.
    constexpr SparseTextureSize blocks{16384, 64, 64, 4, 4, 16, 7, 2, true},
        square{16384, 256, 256, 1, 1, 4, 9, 3, true}, odd{16384, 200, 120, 1, 1, 4, 8, 3, false};
    for (const auto& [texture, level, offset] :
         {Worked{blocks, 3, 256}, Worked{blocks, 5, 512}, Worked{square, 4, 4096},
          Worked{square, 8, 5632}, Worked{odd, 3, 0}, Worked{odd, 4, 2048}, Worked{odd, 7, 2816}}) {
        EXPECT_EQ(get_level_offset_within_tail(texture, level), offset) << level;
    }
}

/// A 300 x 200 texture of 4 bytes with 16 KiB pages: its table, the ring of free pages, the pages.
TEST(SparseRegions, WritesMapPagesAndLeaveOutWhatHasNone) {
    // table is the offset at which the pages begin, behind the page table at 0 and the ring at 512
    // KiB.
    constexpr std::uint64_t page = 16384, table = 1 << 20, ringOffset = 512 << 10;
    constexpr std::uint32_t width = 300, height = 200;
    Bytes memory(table + 64 * page);
    TextureDescription texture;
    texture.width = width;
    texture.height = height;
    texture.levelCount = texture.requestedLevelCount = 9;
    texture.bytesPerElement = 4;
    texture.layout = {Order::twiddled, Dimension::d2, 0};
    texture.hasPageTable = true;
    texture.sparsePageBytes = page;
    texture.firstMipInTail = texture.firstMipInTailAlt = 3;
    // The same memory has two addresses: the ring is named by its GPU address and has to be found
    // through cpuAddress.
    texture.gpuAddress = 0x1'0000'0000;
    texture.cpuAddress = memory.data();
    texture.freePageRing = texture.gpuAddress + ringOffset;

    auto* ring = reinterpret_cast<std::uint32_t*>(&memory[ringOffset]);
    // ring[0] counts the pages taken and ring[1] those on offer. The entries are GPU addresses
    // divided by the page size, from 262144 + 64 = 262208 on. Memory has room for 64 pages, so
    // count must not be larger.
    const auto refill = [&](std::uint32_t count) {
        ring[0] = 0;
        ring[1] = count;
        ring[2] = 64;
        for (std::uint32_t i = 0; i < count; ++i) {
            ring[3 + i] = std::uint32_t((texture.gpuAddress + table) / page + i);
        }
    };
    const auto copy = [&](std::uint32_t level, Bytes& client, CopyDirection direction) {
        LevelMemory place;
        place.level = level;
        // The start of the memory for every level; the page table decides where the elements
        // really go.
        place.data = memory.data();
        const TextureRegion whole{0, 0, 0, width >> level, height >> level, 1};
        copyRegion(texture, place, whole, {client.data(), 0, 0}, direction);
    };
    std::mt19937 random(3);
    refill(40);
    for (const std::uint32_t level : {0u, 1u, 3u, 5u}) {
        Bytes picture((width >> level) * (height >> level) * 4), back(picture.size());
        for (auto& byte : picture) byte = std::uint8_t(random());
        copy(level, picture, CopyDirection::write);
        copy(level, back, CopyDirection::read);
        EXPECT_EQ(back, picture) << "level " << level;
    }
    // That is 20 + 6 + 1 = 27: a page holds 64 x 64 elements, and levels 3 and 5 share the one
    // page of the tail.
    EXPECT_EQ(ring[0], 5u * 4 + 3 * 2 + 1);  // pages of levels 0 and 1, and the tail's

    // Clears the page table and with it all mappings, but the ring as well, so the refill has to
    // come after it.
    std::fill(memory.begin(), memory.end(), 0);
    refill(3);
    Bytes picture(width * height * 4, 0xAB), back(picture.size());
    copy(0, picture, CopyDirection::write);
    copy(0, back, CopyDirection::read);
    // Three whole pages come back; the rest of back holds no 0xAB, as nothing was stored for it.
    // The count also relies on the pages going to tiles that lie fully inside the texture: the
    // fifth column of tiles has only 44 of its 64 elements per row.
    EXPECT_EQ(std::count(back.begin(), back.end(), 0xAB), 3 * 64 * 64 * 4);
    ring[2] = 0;  // a ring that cannot be right has no pages
    // Nothing is compared after this write; it only has to return. Level 1 needs 60000 bytes,
    // which picture exceeds.
    copy(1, picture, CopyDirection::write);
}

}  // namespace
}  // namespace Zarn
