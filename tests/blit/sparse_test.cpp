/// The pages of sparse textures whose page tables the GPU writes.
#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>

#include "driver/blit/sparse_batch.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/texture_access/sparse_layout.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/walker.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using platform::make;
using Kind = eZarnSparseTextureDispatchType;

constexpr std::uint64_t RGBA8 = TLQPixelFormatRGBA8;
// Sixty-four rows of 64 pixels with four bytes each fill it: 64 * 64 * 4 = 16384. The pages that
// the tests count in texels, heap offsets and counter buffers rest on this product, so it must
// change together with side and RGBA8.
constexpr std::uint64_t pageBytes = 16384;
constexpr std::uint32_t side = 64;  ///< pixels of such a page

// The tests write shapes as bare lists, so the order of the fields matters: {4 * side, 4 * side,
// 1, 1, 3} has one level, a depth of one and three layers. A depth above one makes a volume, and
// the layers then do not decide the type.
struct Shape {
    std::uint64_t width, height, levels = 1, depth = 1, layers = 1;
    std::uint64_t format = RGBA8;
};

// The fixture makes a device for each test and collects reports. Tests that expect every operation
// to succeed compare the collected reports with an empty list at their end, as a mapping that a
// queue refuses shows up there and not as a return value.
class SparsePagesTest : public testing::Test {
protected:
    /// From the heap, or without one for pages that the application chooses.
    Ref<GantrelTellanTexture> newTexture(const Shape& shape, _TLQHeap* heap = nullptr,
                                         std::uint64_t pages = TLQSparsePageSize16) {
        auto descriptor = make<TLQTextureDescriptor>();
        descriptor->textureType = shape.depth > 1    ? TLQTextureType3D
                                  : shape.layers > 1 ? TLQTextureType2DArray
                                                     : TLQTextureType2D;
        descriptor->pixelFormat = shape.format;
        descriptor->width = shape.width;
        descriptor->height = shape.height;
        descriptor->depth = shape.depth;
        descriptor->arrayLength = shape.layers;
        descriptor->mipmapLevelCount = shape.levels;
        // With a heap the page size passed to this method goes unused, as newHeap has set it in
        // the heap's own descriptor. Without one, the placement page size below is what makes the
        // texture sparse.
        if (heap) return heap->newTextureWithDescriptor(descriptor.get());
        descriptor->placementSparsePageSize = pages;
        return device->newTextureWithDescriptor(descriptor.get());
    }
    Ref<_TLQHeap> newHeap(std::uint64_t pages, std::uint64_t type) {
        auto descriptor = make<TLQHeapDescriptor>();
        // The count is in pages of 16 KiB, also where textures use larger ones. A caller with 64
        // KiB pages has to ask for four times as many.
        descriptor->size = pages * pageBytes;
        descriptor->type = type;
        descriptor->sparsePageSize = TLQSparsePageSize16;
        return device->newHeapWithDescriptor(descriptor.get());
    }

    // It is declared before the objects that the tests make from it, and base classes come first,
    // so derived fixtures can use it in the initialisers of their own fields.
    const Ref<ZarnFenworDevice> device = newDevice();
    TLQReportCollector reports;
};

// The cast is not checked at run time: the texture must exist and must come from a device of this
// driver.
ZarnFenworFamilyTexture& known(const Ref<GantrelTellanTexture>& texture) {
    return static_cast<ZarnFenworFamilyTexture&>(*texture);
}

// ---- Requests

/// "ENTRY COLUMN,ROW COLUMNSxROWS>PAGE" of each request, PAGE counting from the heap's start.
std::string text(const SparseTexturePlan& plan, std::uint64_t heap) {
    // A plan that fails is told by its reason alone, so that a case can expect either requests or
    // a reason in the same string.
    if (plan.fault) return plan.fault;
    std::string text;
    const auto add = [&](const ZarnSparseTextureConstInputs& record) {
        text += std::to_string(record.firstEntry) + " " + std::to_string(record.firstColumn) + "," +
                std::to_string(record.firstRow) + " " + std::to_string(record.columns) + "x" +
                std::to_string(record.rows);
    };
    for (const auto& [source, destination] : plan.requests) {
        if (!text.empty()) text += "  ";
        add(source);
        // The entry holds an address, from which the heap's start is taken off before the
        // division. A heap at 0x100000 and a page at 0x11c000 give 0x1c000 / 16384 = 7. Requests
        // without a page, such as those that unmap or move, have zero here and get no number.
        const auto page = source.firstPage.get<SparsePageEntry::Page>();
        if (page != 0) text += ">" + std::to_string((page - heap) / pageBytes);
        if (source.moves) {
            text += " to ";
            add(destination);
        }
        if (source.overlap != SparseOverlap::none)
            text += source.overlap == SparseOverlap::destinationBehind ? " behind" : " before";
    }
    return text;
}

// Each case plans one command and compares the requests as text, with nothing run on the GPU. An
// empty string expects a plan that has neither requests nor a fault, as for a region that begins
// outside of its level.
TEST_F(SparsePagesTest, CommandsBecomeRequestsForEachLevelAndSlice) {
    // A hundred pages set the limit for the cases about the heap's end: six pages from page 94
    // just fit, as 94 + 6 = 100, and from page 95 they do not.
    const auto heap = platform::cast<GantrelTellanHeap>(newHeap(100, TLQHeapTypePlacement));
    // In pages, plain has 10 x 6 at its first level, volume 2 x 2 in each of four slices, and
    // array 4 x 4 in each of three. The levels of low are lower than a page, so x counts through
    // its tail: pages 0 to 7 are level 0, 8 and 9 level 1, and 10 the rest. In small, x counts
    // through the slices instead.
    const Shape plain{10 * side, 6 * side, 10}, volume{2 * side, 2 * side, 8, 4},
        array{4 * side, 4 * side, 1, 1, 3}, low{2048, 16, 12}, odd{1025, 32, 11},
        blocks{274, 189, 1, 1, 1, TLQPixelFormatASTC4x4RGBA_LP}, small{side / 2, side / 2, 1, 3};
    struct Case {
        const char* name;
        Shape shape;
        Kind kind;
        // Layers of an array are chosen by slice. For a volume it stays 0 and the region's z
        // chooses, as in the case that begins at z = 2 and gets entries from 512 on.
        std::uint32_t level, slice;
        // Origin and size count pages, not pixels, and may reach past the level. The plan cuts
        // them: nine by nine pages of plain's level 1, which is 320 x 192 pixels, become 5 x 3.
        TLQRegion region;
        const char* expected;
        // The page of the heap that the region's first page gets. Later requests go on counting
        // over places that a level does not have: for odd, page 8 of the tail gets heap page 0,
        // and page 16, the first of level 1, gets 16 - 8 = 8.
        std::uint64_t firstPage = 0;
        // Used by moves alone. It can shorten the region as well: three columns moved to column 8
        // of ten leave two. Where source and destination share pages, the text ends with the
        // direction of the overlap.
        TLQOrigin destination = {};
    } const cases[] = {
        // clang-format off
        {"two rows", plain, Kind::map, 0, 0, {{1, 2, 0}, {3, 2, 1}}, "0 1,2 3x2>7", 7},
        {"unmapped", plain, Kind::unmap, 0, 0, {{0, 0, 0}, {1, 1, 1}}, "0 0,0 1x1"},
        {"cut off at the edges", plain, Kind::map, 0, 0, {{9, 5, 0}, {~0ull, ~0ull, 1}},
         "0 9,5 1x1>0"},
        {"outside", plain, Kind::map, 0, 0, {{10, 0, 0}, {1, 1, 1}}, ""},
        {"level 1", plain, Kind::map, 1, 0, {{0, 0, 0}, {9, 9, 1}}, "128 0,0 5x3>0"},
        {"behind the first level of the tail", plain, Kind::map, 9, 0, {{0, 0, 0}, {1, 1, 1}}, ""},
        {"no such level", plain, Kind::map, 10, 0, {{0, 0, 0}, {1, 1, 1}},
         "The texture has no such level or slice"},
        {"a slice", array, Kind::map, 0, 2, {{0, 0, 0}, {1, 1, 1}}, "512 0,0 1x1>0"},
        {"no such slice", array, Kind::map, 0, 3, {{0, 0, 0}, {1, 1, 1}},
         "The texture has no such level or slice"},
        {"a volume", volume, Kind::map, 0, 0, {{0, 0, 2}, {2, 1, 9}},
         "512 0,0 2x1>3  768 0,0 2x1>5", 3},
        {"not enough pages in the heap", plain, Kind::map, 0, 0, {{0, 0, 0}, {3, 2, 1}},
         "The heap has no such pages", 95},
        {"just enough", plain, Kind::map, 0, 0, {{0, 0, 0}, {3, 2, 1}}, "0 0,0 3x2>94", 94},
        {"a run through the tail", low, Kind::map, 0, 0, {{6, 0, 0}, {4, 1, 1}},
         "0 6,0 2x1>1  8 0,0 2x1>3", 1},
        {"to the end of the tail", low, Kind::unmap, 0, 0, {{9, 0, 0}, {99, 1, 1}},
         "8 1,0 1x1  10 0,0 1x1"},
        {"the tail of a volume", small, Kind::map, 0, 0, {{0, 0, 0}, {3, 1, 1}},
         "0 0,0 1x1>2  256 0,0 1x1>3  512 0,0 1x1>4", 2},
        {"its last page", small, Kind::map, 0, 0, {{2, 0, 0}, {1, 1, 1}}, "512 0,0 1x1>2", 2},
        {"slices of such a tail", small, Kind::map, 0, 0, {{0, 0, 1}, {1, 1, 2}},
         "256 0,0 1x1>2  512 0,0 1x1>3", 2},
        {"a copy of such a tail", small, Kind::move, 0, 0, {{0, 0, 0}, {3, 1, 1}},
         "0 0,0 1x1 to 0 0,0 1x1 behind  256 0,0 1x1 to 256 0,0 1x1 behind  "
         "512 0,0 1x1 to 512 0,0 1x1 behind"},
        {"a copy of its last page", small, Kind::move, 0, 0, {{2, 0, 0}, {1, 1, 1}},
         "512 0,0 1x1 to 512 0,0 1x1 behind", 0, {2, 0, 0}},
        {"a copy of its last page to the first", small, Kind::move, 0, 0, {{2, 0, 0}, {1, 1, 1}},
         "The pages would move to other slices of a volume's tail"},
        // Counted as 16, 4, 1 and 1 pages, of which the levels have 9, 2, 1 and 1.
        {"levels with fewer pages", odd, Kind::map, 0, 0, {{8, 0, 0}, {14, 1, 1}},
         "0 8,0 1x1>0  16 0,0 2x1>8  20 0,0 1x1>12  21 0,0 1x1>13"},
        {"a copy", plain, Kind::move, 0, 0, {{0, 0, 0}, {3, 2, 1}},
         "0 0,0 2x2 to 0 8,3 2x2", 0, {8, 3, 0}},
        {"into itself", plain, Kind::move, 0, 0, {{0, 0, 0}, {3, 2, 1}},
         "0 0,0 3x2 to 0 1,0 3x2 behind", 0, {1, 0, 0}},
        {"and back", plain, Kind::move, 0, 0, {{2, 1, 0}, {3, 2, 1}},
         "0 2,1 3x2 to 0 4,0 3x2 before", 0, {4, 0, 0}},
        // Of 3 x 2 pages that can be seen, but stored as a power of two.
        {"a copy to pages behind the edge", blocks, Kind::move, 0, 0, {{0, 0, 0}, {3, 2, 1}},
         "0 0,0 3x1 to 0 1,1 3x1", 0, {1, 1, 0}},
        {"a copy through the tail", low, Kind::move, 0, 0, {{0, 0, 0}, {4, 1, 1}},
         "0 0,0 2x1 to 0 9,0 2x1", 0, {9, 0, 0}},
        // clang-format on
    };
    for (const auto& [name, shape, kind, level, slice, region, expected, firstPage, into] : cases) {
        SCOPED_TRACE(name);
        const auto texture = newTexture(shape);
        ASSERT_TRUE(texture);
        SparseTextureCommand command{.kind = kind,
                                     .pages = {texture.get(), slice, level, region.origin},
                                     .size = region.size,
                                     .heap = {{heap.get(), firstPage}}};
        // Source and destination are the same texture, level and slice in all cases, which is what
        // makes overlapping moves possible here.
        if (kind == Kind::move) command.destination = {texture.get(), slice, level, into};
        EXPECT_EQ(text(planSparseTexture(command), heap->_resource->gpuAddress()), expected);
    }
}

/// "LEVEL.SLICE COLUMNSxROWS" of each, in macroblocks.
std::string headersOf(const SparseTextureCommand& command) {
    const auto plan = planSparseTexture(command);
    if (plan.fault) return plan.fault;
    // The source texture gives the names of the ranges. The cast needs a texture of this driver,
    // and the plan above has already been checked for a fault.
    const auto& texture = *static_cast<ZarnFenworFamilyTexture&>(*command.pages.texture).impl();
    std::string text;
    for (const auto& copy : plan.headers) {
        // One index runs over levels and slices: with a depth of four, 6 stands for level 1 and
        // slice 2. The first level's depth serves for all levels.
        for (std::uint32_t i = 0; i < texture.levelCount * texture.params.depth; ++i) {
            const auto level = i / texture.params.depth, z = i % texture.params.depth;
            // A header copy carries addresses and no level, so its level and slice are found by
            // comparing where their metadata begin. A copy whose start matches none of them leaves
            // no text.
            if (metadataRange(texture, {0, level, z}).start != copy.source.start) continue;
            text += std::to_string(level) + "." + std::to_string(z) + " " +
                    std::to_string(copy.columns) + "x" + std::to_string(copy.rows) + "  ";
        }
    }
    return text;
}

/// Whatever an application says of sizes: only pages that move take headers along.
TEST_F(SparsePagesTest, HeadersMoveWithTheirPages) {
    auto descriptor = make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType3D;
    descriptor->pixelFormat = RGBA8;
    // The first level has 2 x 2 pages in four slices, the second one page in two slices. From the
    // third level on, with 32 x 32 pixels, the levels share the tail.
    descriptor->width = descriptor->height = 2 * side;
    descriptor->depth = 4;
    descriptor->mipmapLevelCount = 8;
    descriptor->usage = TLQTextureUsageShaderRead;
    descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    const auto heap = newHeap(40, TLQHeapTypeSparse);
    const auto a = heap->newTextureWithDescriptor(descriptor.get());
    const auto b = heap->newTextureWithDescriptor(descriptor.get());
    // Four compressed levels reach down to 16 x 16 pixels, a single macroblock. The expectation
    // for the tail below depends on this, as it names headers of levels 2 and 3 and of no later
    // one.
    ASSERT_TRUE(a && known(a).impl()->compressedLevelCount() == 4);
    ASSERT_EQ(a->firstMipmapInTail(), 2u);
    // Moves between two textures of the same shape, at the same level on both sides, so that the
    // expected text depends on the region and its destination alone.
    const auto move = [&](std::uint64_t level, const TLQOrigin& origin, const TLQSize& size,
                          const TLQOrigin& into) {
        return headersOf({.kind = Kind::move,
                          .pages = {a.get(), 0, level, origin},
                          .size = size,
                          .destination = {b.get(), 0, level, into}});
    };
    // A page of 64 x 64 pixels has 4 x 4 macroblocks of 16 x 16, so one column and two rows of
    // pages take 4 x 8 headers along.
    EXPECT_EQ(move(0, {1, 0, 2}, {1, 2, 1}, {}), "0.2 4x8  ");
    // Sizes near the end of the 64-bit range must not wrap when the origin is added to them. What
    // is left from column 1 and slice 2 on is one column, two rows and slices 2 and 3.
    EXPECT_EQ(move(0, {1, 0, 2}, {~0ull, 1ull << 63, ~0ull}, {}), "0.2 4x8  0.3 4x8  ");
    // Here the destination does the cutting: behind column 1, row 1 and slice 3 there is room for
    // one page, though the source has 2 x 2 pages in four slices.
    EXPECT_EQ(move(0, {}, {2, 2, 100}, {1, 1, 3}), "0.0 4x4  ");
    // One page of the tail holds several levels, and the headers of both compressed ones go along:
    // 32 x 32 pixels are 2 x 2 macroblocks, 16 x 16 are one.
    EXPECT_EQ(move(2, {}, {1, 1, 1}, {}), "2.0 2x2  3.0 1x1  ");
    // A volume's depth halves with its levels, so of nine slices asked for at level 1 two exist.
    EXPECT_EQ(move(1, {}, {1, 1, 9}, {}), "1.0 4x4  1.1 4x4  ");
}

// ---- Batches

ZarnSparseTextureConstInputs pagesAt(std::uint32_t entry, std::uint32_t columns = 1,
                                     std::uint32_t rows = 1) {
    ZarnSparseTextureConstInputs record{};
    record.firstEntry = entry;
    // Three bits for columns and three for rows describe a grid of 8 x 8 pages, within which the
    // records of these tests lie.
    record.columnBits = record.rowBits = 3;
    record.columns = columns;
    record.rows = rows;
    // The same table for each record, so that the entries alone decide whether two records touch
    // the same pages.
    record.pageTable = 1 << 16;
    return record;
}

// Two records are offered to an empty batch. The first has to be accepted, and the second only
// where neither depends on what the other does, nor on a setting that the batch has once for all.
TEST(SparseBatches, HoldWhatCanRunSideBySide) {
    using Record = ZarnSparseTextureConstInputs;
    // The same field tells heaps apart for mappings and says where counts are written for
    // counters, so the cases use it for both.
    const auto counting = [](Record record, std::uint64_t counters) {
        record.counters = counters;
        return record;
    };
    auto continuing = pagesAt(64);
    // Such a record adds to counters that an earlier one has written. Running the two side by side
    // would lose the order that the sum needs.
    continuing.continuesTail = 1;
    // The counters of 2 x 3 pages take 6 * 4 = 24 bytes, from 1000 up to 1024. A second record
    // that writes from 1024 on is clear of them, while one from 1020 on hits the last of them.
    struct {
        const char* name;
        Kind first, second;
        Record a, b;
        bool together;
    } const cases[] = {
        {"other pages", Kind::map, Kind::map, pagesAt(0), pagesAt(1), true},
        {"the same pages", Kind::map, Kind::map, pagesAt(0, 2), pagesAt(1), false},
        {"another kind", Kind::map, Kind::unmap, pagesAt(0), pagesAt(1), false},
        {"another heap", Kind::map, Kind::map, pagesAt(0), counting(pagesAt(1), 8), false},
        {"other counters", Kind::counters, Kind::counters, counting(pagesAt(0, 2, 3), 1000),
         counting(pagesAt(64), 1024), true},
        {"the same counters", Kind::counters, Kind::counters, counting(pagesAt(0, 2, 3), 1000),
         counting(pagesAt(64), 1020), false},
        {"counters that add up", Kind::counters, Kind::counters, pagesAt(0), continuing, false},
    };
    for (const auto& [name, first, second, a, b, together] : cases) {
        SCOPED_TRACE(name);
        SparseTextureBatch batch;
        Record records[] = {a, b};
        EXPECT_TRUE(batch.tryCoalesce(first, records[0], 4096, {}));
        // The second record is said to lie directly behind the first, so that a refusal comes from
        // its contents and not from its place in memory.
        EXPECT_EQ(batch.tryCoalesce(second, records[1], 4096 + sizeof(Record), {}), together);
        // A refused record must leave the batch as it was, so that the caller can launch it and
        // begin another.
        EXPECT_EQ(batch.count(), together ? 2u : 1u);
    }
}

TEST(SparseBatches, AreLimited) {
    SparseTextureBatch batch;
    std::vector<ZarnSparseTextureConstInputs> records;
    // Every other entry is used, so no two records adjoin and each needs a range of its own.
    // Neighbours might be joined into one range, and the limit would then not be reached.
    for (std::uint32_t i = 0; i < 40; ++i) records.push_back(pagesAt(2 * i));
    // Record and place are given apart, so that a record can be offered at an address that leaves
    // a gap behind the one before.
    const auto add = [&](std::uint32_t i, std::uint32_t place) {
        return batch.tryCoalesce(Kind::unmap, records[i], 4096 + place * sizeof records[0], {});
    };
    for (std::uint32_t i = 0; i < 32; ++i) ASSERT_TRUE(add(i, i)) << i;
    EXPECT_FALSE(add(32, 32));  // one range of entries too many
    // Clearing makes room again and also forgets the address that the next record would have to
    // follow; add(0, 0) begins anew at the first place.
    batch.clear();
    EXPECT_TRUE(add(0, 0));
    EXPECT_FALSE(add(1, 2));  // the record does not follow the first
    batch.clear();
    // Source and destination are both entry 0. A batch accepts a move onto its own pages, but has
    // to say that it reads what it writes.
    EXPECT_TRUE(batch.tryCoalesce(Kind::move, records[0], 4096, pagesAt(0)));
    EXPECT_TRUE(batch.overlapsItself());
}

// ---- What lies where

/// Reads a pixel of a page: what the heap has there, or what the reader had before.
std::uint32_t pixelOf(GantrelTellanTexture& texture, std::uint64_t level, std::uint64_t slice,
                      const TLQOrigin& page) {
    // A page without memory leaves this value in place, so ~0u stands for unmapped in the tests.
    // Contents of a heap must therefore differ from it, or a mapped page would look like a missing
    // one.
    std::uint32_t pixel = ~0u;
    // Columns and rows become pixels, while z is a slice already and is passed on as it is.
    const TLQOrigin origin{page.x * side, page.y * side, page.z};
    texture.getBytes(&pixel, 4, 4, {origin, {1, 1, 1}}, level, slice);
    return pixel;
}

/// Random mappings of a queue against a plain list of which page has what.
TEST_F(SparsePagesTest, QueuesMapGivenPagesOfAHeap) {
    constexpr std::uint64_t heapPages = 64;
    const Ref<GantrelTellanHeap> heap =
        platform::cast<GantrelTellanHeap>(newHeap(heapPages, TLQHeapTypePlacement));
    ASSERT_TRUE(heap);
    // Each word of a page holds the page's number, so one pixel tells which page a place shows. A
    // page has 16384 / 4 = 4096 words; word 4096 is the first that holds 1.
    for (std::uint32_t i = 0; i < heapPages * pageBytes / 4; ++i) {
        const std::uint32_t page = i / (pageBytes / 4);
        std::memcpy(heap->_resource->virtualAddress() + i * 4, &page, 4);
    }
    const auto queue = device->newTLQ4CommandQueue();
    const auto done = device->newSharedEvent();
    // Both count across all shapes, because the event and the collected reports do too. Beginning
    // again at zero for a shape would ask for a value that the event has already passed.
    std::uint64_t commits = 0, refused = 0;
    // A fixed seed gives the same operations in each run, so a failure can be repeated. One more
    // or one fewer call of below changes all that follow it.
    std::minstd_rand random(5);
    const auto below = [&](std::uint64_t limit) { return random() / 7 % limit; };

    // Levels of a plain texture, layers whose edges end inside of pages, and a volume with levels.
    // The second is 5 * 64 + 3 = 323 pixels wide and so has six columns, the last almost empty.
    for (const auto& shape : {Shape{8 * side, 4 * side, 10}, Shape{5 * side + 3, 3 * side, 1, 1, 4},
                              Shape{4 * side, 4 * side, 9, 3}}) {
        const Ref<GantrelTellanTexture> textures[] = {newTexture(shape), newTexture(shape)};
        const auto& impl = *known(textures[0]).impl();
        // Levels in the tail share pages, which the model's one place for each page of a level
        // cannot express, so the test stays in front of them.
        const auto levels = std::min(impl.firstMipInTail(true), impl.levelCount);
        // The comparison is needed for the key of the map. For volumes and arrays alike, slice is
        // the third coordinate, and the calls below put it where the interface wants it.
        struct Place {
            std::uint64_t texture, level, slice, x, y;
            auto operator<=>(const Place&) const = default;
        };
        // A place that is missing was not touched yet, and ~0u marks one that was unmapped. Both
        // are expected to read as ~0u.
        std::map<Place, std::uint32_t> model;
        // The size of a level in pages, rounded up: 323 pixels give (323 + 63) / 64 = 6. The depth
        // of a volume shrinks from level to level, the number of layers does not.
        const auto sizeOf = [&](std::uint64_t level) {
            const auto size = impl.levelSize(std::uint32_t(level));
            return TLQSize{(size.width + side - 1) / side, (size.height + side - 1) / side,
                           shape.depth > 1 ? size.depth : shape.layers};
        };
        for (int round = 0; round < 120; ++round) {
            const std::uint64_t texture = below(2), level = below(levels);
            const auto size = sizeOf(level);
            const auto slice = below(size.depth);
            const bool isVolume = shape.depth > 1;
            // Up to 4 x 3 pages from a place inside of the level, which may reach past its edge.
            // The model needs the cut size, as pages are handed out to the pages that exist.
            const TLQRegion region{{below(size.width), below(size.height), isVolume ? slice : 0},
                                   {1 + below(4), 1 + below(3), 1}};
            const auto width = std::min(region.size.width, size.width - region.origin.x);
            const auto height = std::min(region.size.height, size.height - region.origin.y);
            const auto layer = isVolume ? 0 : slice;
            // Two of three rounds map or unmap, and the third copies, so that copies find both
            // mapped and empty places.
            if (round % 3 != 2) {
                const bool maps = below(3) != 0;
                const auto page = below(heapPages);
                const TLQ4TextureMappingOperation operation{maps ? 0u : 1u, region, level, layer,
                                                            page};
                queue->updateTextureMappings(textures[texture].get(), heap.get(), &operation, 1);
                // The size after the cut counts. Four pages from page 62 on would end at 66 of 64:
                // the whole operation is refused with one report, so the model stays as it is,
                // without the two pages that exist.
                if (maps && page + width * height > heapPages) {
                    ++refused;
                    continue;
                }
                // Pages of the heap are handed out row by row: with a width of 3, i = 4 is column
                // 1 of the second row and gets page + 4.
                for (std::uint64_t i = 0; i < width * height; ++i) {
                    model[{texture, level, slice, region.origin.x + i % width,
                           region.origin.y + i / width}] = maps ? std::uint32_t(page + i) : ~0u;
                }
            } else {
                // The destination may be the same texture and the same slice, in which case the
                // regions can overlap.
                const auto other = below(2), z = below(size.depth);
                const TLQOrigin into{below(size.width), below(size.height), isVolume ? z : 0};
                const TLQ4TextureMappingCopy operation{region, level, layer,
                                                       into,   level, isVolume ? 0 : z};
                queue->copyTextureMappingsFromTexture(textures[texture].get(),
                                                      textures[other].get(), &operation, 1);
                // The copy must act as if all of the source were read before any of the
                // destination is written. Reading from the changing model would spread one page
                // over an overlap.
                const auto before = model;
                for (std::uint64_t y = 0; y < std::min(height, size.height - into.y); ++y) {
                    for (std::uint64_t x = 0; x < std::min(width, size.width - into.x); ++x) {
                        const auto found = before.find(
                            {texture, level, slice, region.origin.x + x, region.origin.y + y});
                        // Empty places are copied too: they take away the page that the
                        // destination had.
                        model[{other, level, z, into.x + x, into.y + y}] =
                            found == before.end() ? ~0u : found->second;
                    }
                }
            }
        }
        // The mappings go to the queue without any command buffer, so the signal behind them is
        // what tells that they are done.
        queue->commit(nullptr, 0);
        queue->signalEvent(done.get(), ++commits);
        ASSERT_TRUE(done->waitUntilSignaledValue(commits, 60000));
        ASSERT_EQ(reports.reports().size(), refused);
        std::size_t mapped = 0;
        for (std::uint64_t texture = 0; texture < 2; ++texture) {
            for (std::uint64_t level = 0; level < levels; ++level) {
                const auto size = sizeOf(level);
                // The index falls apart into slice, row and column. With 6 x 3 pages, 25 is slice
                // 25 / 6 / 3 = 1, column 25 % 6 = 1 and row 25 / 6 % 3 = 1.
                for (std::uint64_t i = 0; i < size.width * size.height * size.depth; ++i) {
                    const Place place{texture, level, i / size.width / size.height, i % size.width,
                                      i / size.width % size.height};
                    const auto found = model.find(place);
                    const auto expected = found == model.end() ? ~0u : found->second;
                    const bool isVolume = shape.depth > 1;
                    ASSERT_EQ(pixelOf(*textures[texture], level, isVolume ? 0 : place.slice,
                                      {place.x, place.y, isVolume ? place.slice : 0}),
                              expected)
                        << texture << " level " << level << " slice " << place.slice << " at "
                        << place.x << "," << place.y;
                    mapped += expected != ~0u;
                }
            }
        }
        // Without this, textures that lost all their pages would agree with a model that is just
        // as empty.
        EXPECT_GT(mapped, 10u);
    }
}

/// What goes with a texture has memory from the start, and in the texture's own range.
TEST_F(SparsePagesTest, MetadataNeedNoPages) {
    for (const std::uint64_t format : {RGBA8, std::uint64_t{252}, std::uint64_t{260}}) {
        auto descriptor = make<TLQTextureDescriptor>();
        descriptor->pixelFormat = format;
        descriptor->width = 300;
        descriptor->height = 200;
        descriptor->mipmapLevelCount = 9;
        descriptor->usage = TLQTextureUsageRenderTarget | TLQTextureUsageShaderWrite |
                            TLQTextureUsageCompressedShaderWrite;
        descriptor->sparseTier1 = true;
        descriptor->placementSparsePageSize = TLQSparsePageSize16;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(texture);
        const auto& impl = *known(texture).impl();
        // If nothing were compressed there would be no headers to look at, and the rest would
        // prove little.
        ASSERT_NE(impl.compressedLevelCount(), 0u);
        const auto& companion = *impl.residencyCompanion();
        const auto& headers = impl.compressionMetadata()->plane(0).texture;
        // One past the companion's last byte, so end - 1 is the last address that must have
        // memory. It may touch the end of the texture's range but not pass it.
        const auto end = companion.gpuAddress() + companion.totalSize(View::gpu);
        EXPECT_LE(end, texture->gpuAddress() + texture->resourceSize());
        // Of a second plane too, which no application can map.
        const auto stencil =
            impl.format.hasStencilPlane() ? impl.getGPUVirtualAddress(0, 0, 0, 1) : end - 1;
        // The first header, the first byte of the stencil plane where there is one, and the
        // companion's last byte. Formats without stencil repeat the last one.
        for (const auto address : {headers.gpuAddress(), stencil, end - 1}) {
            auto* const byte = platform::gpu::arena().cpu(address, 1);
            ASSERT_TRUE(byte);
            *byte = 9;
            // This comes between writing and reading, so that the byte is found again only if
            // there is real memory behind the address. No page has been mapped up to here.
            platform::gpu::arena().dropStrayWrites();
            EXPECT_EQ(*byte, 9);
        }
    }
}

/// With pages of four tiles, each row of a page is a run of its own: a hundred thousand of them.
TEST_F(SparsePagesTest, LargeTexturesAreMappedWhole) {
    // Four bytes for each of 16384 * 16384 pixels make 1 GiB, which is 16384 pages of 64 KiB.
    constexpr std::uint64_t pages = 16384ull * 16384 * 4 / 65536;
    // Pages of 64 KiB are 128 x 128 pixels. The side of 16320 is 127.5 of them, so the last column
    // and row are half used and still need whole pages.
    constexpr std::uint64_t sizes[] = {16384, 16384, 16384,
                                       16320};  // the last ends inside of pages
    const auto queue = device->newTLQ4CommandQueue();
    const auto done = device->newSharedEvent();
    auto descriptor = make<TLQTextureDescriptor>();
    descriptor->pixelFormat = RGBA8;
    descriptor->usage = TLQTextureUsageShaderWrite;
    descriptor->sparseTier1 = true;
    descriptor->placementSparsePageSize = TLQSparsePageSize64;
    std::vector<Ref<GantrelTellanTexture>> textures;
    std::vector<Ref<_TLQHeap>> heaps;
    for (std::uint32_t i = 0; i < std::size(sizes); ++i) {
        descriptor->width = descriptor->height = sizes[i];
        textures.push_back(device->newTextureWithDescriptor(descriptor.get()));
        // The helper counts in units of 16 KiB, four of which make one page of this texture.
        heaps.push_back(newHeap(4 * pages, TLQHeapTypePlacement));
        ASSERT_TRUE(textures[i] && heaps[i]);
        // The size is given in pixels where pages are meant, far more than the 128 x 128 that
        // exist, and relies on being cut at the edges.
        const TLQ4TextureMappingOperation whole{0, {{}, {sizes[i], sizes[i], 1}}, 0, 0, 0};
        queue->updateTextureMappings(textures[i].get(), heaps[i].get(), &whole, 1);
        queue->signalEvent(done.get(), i + 1);
        ASSERT_TRUE(done->waitUntilSignaledValue(i + 1, 60000));
    }
    EXPECT_EQ(reports.reports(), std::vector<std::string>{});
    // Spreads the samples over the whole texture. Neither factor shares a divisor with either side
    // length, so the hundred samples of a texture have different columns and rows.
    const auto texelAt = [&](std::uint32_t i, std::uint64_t x, std::uint64_t y) {
        return TLQRegion{{(x * 1237 + i) % sizes[i], (y * 3571 + i) % sizes[i], 0}, {1, 1, 1}};
    };
    // All textures are written before any is read. If two of them shared memory by mistake, the
    // later numbers would have replaced the earlier ones.
    for (const bool writes : {true, false}) {
        for (std::uint32_t i = 0; i < std::size(sizes); ++i) {
            for (std::uint32_t j = 0; j < 100; ++j) {
                // A different number for each texture and sample, from 0 to 399, so that a wrong
                // value also tells where it came from.
                auto texel = i * 100 + j;
                const auto region = texelAt(i, j, j);
                if (writes) {
                    textures[i]->replaceRegion(region, 0, 0, &texel, 4, 4);
                } else {
                    textures[i]->getBytes(&texel, 4, 4, region, 0, 0);
                    EXPECT_EQ(texel, i * 100 + j);
                }
            }
        }
        platform::gpu::arena().dropStrayWrites();
    }
    // A page is the same wherever it is shown.
    const TLQ4TextureMappingOperation first{0, {{}, {1, 1, 1}}, 0, 0, 129};
    std::uint32_t texel = 77;
    textures[0]->replaceRegion({{130, 130, 0}, {1, 1, 1}}, 0, 0, &texel, 4, 4);
    queue->updateTextureMappings(textures[1].get(), heaps[0].get(), &first, 1);
    // The loop has signalled 1 to 4, and an event's next value has to be higher for the wait to
    // mean anything.
    queue->signalEvent(done.get(), 5);
    ASSERT_TRUE(done->waitUntilSignaledValue(5, 60000));
    textures[1]->getBytes(&texel, 4, 4, {{2, 2, 0}, {1, 1, 1}}, 0, 0);
    EXPECT_EQ(texel, 77u);
}

/// A level of 9 pages that the tail counts as 16, and so on: what is said to lie behind the ninth
/// must not take the place of another page.
TEST_F(SparsePagesTest, NothingIsMappedBehindTheLastPageOfALevel) {
    const auto heap = platform::cast<GantrelTellanHeap>(newHeap(32, TLQHeapTypePlacement));
    const auto texture = newTexture({1025, 32, 11});
    const auto queue = device->newTLQ4CommandQueue();
    // The tail counts 16 + 4 + 1 + 1 = 22 pages, and all of them are asked for at once, beginning
    // with page 0 of the heap. Each entry that is mapped thus gets the heap page of its own
    // number.
    const TLQ4TextureMappingOperation whole{0, {{0, 0, 0}, {22, 1, 1}}, 0, 0, 0};
    queue->updateTextureMappings(texture.get(), heap.get(), &whole, 1);
    queue->commit(nullptr, 0);
    const auto done = device->newSharedEvent();
    queue->signalEvent(done.get(), 1);
    ASSERT_TRUE(done->waitUntilSignaledValue(1, 60000));

    const auto& impl = *known(texture).impl();
    // The test reads the page table itself, since pixels cannot show what an entry behind the end
    // of a level holds.
    const auto* const table = reinterpret_cast<const std::uint32_t*>(impl.cpuAddress());
    std::vector<std::uint64_t> pages;
    for (std::uint64_t entry = 0; entry < 22; ++entry) {
        // Entries do not simply stand one behind the other in the table; place tells where the one
        // with this number is.
        const auto address = SparsePageEntry::fromRaw(table[SparsePageEntry::place(entry)])
                                 .get<SparsePageEntry::Page>();
        // An address of zero is an entry without a page. As the heap has 32 pages, 99 cannot be
        // one of them.
        pages.push_back(address ? (address - heap->_resource->gpuAddress()) / pageBytes : 99);
    }
    EXPECT_EQ(pages, (std::vector<std::uint64_t>{0,  1,  2,  3,  4,  5,  6,  7,  8,  99, 99,
                                                 99, 99, 99, 99, 99, 16, 17, 99, 99, 20, 21}));
    EXPECT_EQ(reports.reports(), std::vector<std::string>{});
}

/// As where the kernel maps them: work that is committed later finds its pages, earlier work keeps
/// them.
TEST_F(SparsePagesTest, QueuesMapInOrderWithTheirWork) {
    constexpr std::uint64_t pages = 8;
    const auto heap = platform::cast<GantrelTellanHeap>(newHeap(pages, TLQHeapTypePlacement));
    const auto queue = device->newTLQ4CommandQueue();
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    // The heap is made resident and the textures are not, as the memory that the fills reach
    // belongs to the heap.
    resident->addAllocation(heap.get());
    resident->commit();
    queue->addResidencySet(resident.get());
    std::vector<Ref<GantrelTellanTexture>> textures;
    for (std::uint64_t page = 0; page < pages; ++page) {
        const auto texture = textures.emplace_back(newTexture({side, side}));
        // The whole texture is one page, backed by the heap page of the same number. It captures
        // the loop's variables by reference and so must be called within the same round.
        const auto change = [&](std::uint64_t mode) {
            const TLQ4TextureMappingOperation whole{mode, {{}, {1, 1, 1}}, 0, 0, page};
            queue->updateTextureMappings(texture.get(), heap.get(), &whole, 1);
        };
        change(TLQSparseMappingModeMap);
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        const auto encoder = commands->computeCommandEncoder();
        const std::uint32_t color = 100 + page;
        encoder->fillTexture(texture.get(), 0, 0, {{}, {side, side, 1}}, &color, sizeof color);
        encoder->endEncoding();
        commands->endCommandBuffer();
        GantrelTellan4CommandBuffer* const buffers[] = {commands.get()};
        queue->commit(buffers, 1);
        // This is queued directly behind the commit, with no wait for the fill. If the unmapping
        // overtook it, the color would not reach the heap.
        change(TLQSparseMappingModeUnmap);
    }
    const auto done = device->newSharedEvent();
    queue->signalEvent(done.get(), 1);
    ASSERT_TRUE(done->waitUntilSignaledValue(1, 60000));
    // By now the textures have lost their pages again, so the colors are looked up in the heap's
    // own memory. The first word of each page is enough to tell its texture.
    const auto* const memory = heap->_resource->_res.virtualAddress;
    for (std::uint64_t page = 0; page < pages; ++page) {
        EXPECT_EQ(*reinterpret_cast<const std::uint32_t*>(memory + page * pageBytes), 100 + page);
    }
    EXPECT_EQ(reports.reports(), std::vector<std::string>{});
}

/// Whoever waits for a change of pages waits for what was committed before it, even if there was
/// nothing to change.
TEST_F(SparsePagesTest, EmptyMappingsKeepTheOrder) {
    constexpr std::uint64_t rounds = 100, bytes = 16;
    const auto heap = newHeap(1, TLQHeapTypePlacement);
    const auto color = newTexture({side, side});
    const auto depth = newTexture({side, side, 1, 1, 1, TLQPixelFormatDepth32});
    const auto buffer = device->newBufferWithLength(pageBytes, TLQResourceOptionsStorageModePrivate,
                                                    TLQSparsePageSize16);
    const auto target = device->newBufferWithLength(rounds * bytes, 0);
    ASSERT_TRUE(color && depth && buffer && target);
    const auto queue = device->newTLQ4CommandQueue();
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    resident->addAllocation(target.get());
    resident->commit();
    queue->addResidencySet(resident.get());
    // Each round has 16 bytes of its own in the target, and each call a command buffer of its own,
    // so that a mapping can be queued between two fills.
    const auto fill = [&](std::uint64_t round, std::uint8_t value) {
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        const auto encoder = commands->computeCommandEncoder();
        // The fill waits for earlier mappings of the queue and names no earlier fill. The second
        // fill of a round thus comes after the first only if the mapping between them waits for
        // the first.
        encoder->barrierAfterQueueStages(TLQ4StagesResourceState, TLQ4StagesBlit, 0);
        encoder->fillBuffer(target.get(), {round * bytes, bytes}, value);
        encoder->endEncoding();
        commands->endCommandBuffer();
        GantrelTellan4CommandBuffer* const buffers[] = {commands.get()};
        queue->commit(buffers, 1);
    };
    const TLQ4TextureMappingOperation noPages{};
    const TLQ4TextureMappingCopy noCopies{};
    const TLQ4BufferMappingOperation noBytes{};
    for (std::uint64_t round = 0; round < rounds; ++round) {
        // Five kinds of call, each with no operation at all or with one that covers nothing: round
        // 7 has kind 2 and count 1. A hundred rounds go through the ten pairs ten times.
        const auto kind = round % 5, count = round / 5 % 2;
        // Odd kinds take the depth texture and even ones the color texture, so both updates and
        // copies are tried with either. Kind 0 changes the buffer and does not use it.
        auto* const texture = (kind % 2 ? depth : color).get();
        fill(round, 1);
        if (kind == 0) {
            queue->updateBufferMappings(buffer.get(), heap.get(), &noBytes, count);
        } else if (kind <= 2) {
            queue->updateTextureMappings(texture, heap.get(), &noPages, count);
        } else {
            queue->copyTextureMappingsFromTexture(texture, texture, &noCopies, count);
        }
        fill(round, 2);
    }
    const auto done = device->newSharedEvent();
    queue->signalEvent(done.get(), 1);
    ASSERT_TRUE(done->waitUntilSignaledValue(1, 60000));
    const auto* const filled = static_cast<const std::uint8_t*>(target->contents());
    for (std::uint64_t round = 0; round < rounds; ++round) {
        // A 1 would mean that the first fill of the round ran after the second, or together with
        // it.
        EXPECT_EQ(filled[round * bytes], 2) << round;
    }
    EXPECT_EQ(reports.reports(), std::vector<std::string>{});
}

/// Compressed texels have headers, which stay. Others stay until the work is done that wrote them.
TEST_F(SparsePagesTest, DepthReadsZeroWithoutItsPage) {
    const auto heap = platform::cast<GantrelTellanHeap>(newHeap(1, TLQHeapTypePlacement));
    const auto queue = device->newTLQ4CommandQueue();
    const auto done = device->newSharedEvent();
    std::uint64_t commits = 0;
    // The same steps with and without compression, because what stays of texels without a page is
    // kept in different ways, while the expected result is the same.
    for (const auto mode : {TLQTextureCompressionModeDefault, TLQTextureCompressionModeNever}) {
        const auto descriptor = make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatDepth32;
        descriptor->width = 2 * side;
        descriptor->height = side;
        descriptor->usage = TLQTextureUsageRenderTarget;
        descriptor->compressionMode = mode;
        descriptor->placementSparsePageSize = TLQSparsePageSize16;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        const auto texels = device->newBufferWithLength(2 * pageBytes, 0);
        auto* const depth = static_cast<float*>(texels->contents());
        // From 1/16384 to 8192/16384, all above zero and exact as floats. A zero that is read back
        // can therefore not be a value that was written.
        for (std::uint32_t i = 0; i < 2 * side * side; ++i) depth[i] = float(i + 1) / 16384;

        const auto resident = device->newResidencySetWithDescriptor(nullptr);
        for (_TLQAllocation* const used :
             {static_cast<_TLQAllocation*>(heap.get()), static_cast<_TLQAllocation*>(texture.get()),
              static_cast<_TLQAllocation*>(texels.get())}) {
            resident->addAllocation(used);
        }
        resident->commit();
        queue->addResidencySet(resident.get());
        // Only the right half of the texture gets the heap's single page; the left half stays
        // without one.
        const TLQ4TextureMappingOperation second{0, {{1, 0, 0}, {1, 1, 1}}, 0, 0, 0};
        queue->updateTextureMappings(texture.get(), heap.get(), &second, 1);
        // The first round writes and reads in one encoder, the second only reads, after the first
        // is known to be done. This shows the missing page both while the writing is recent and
        // later.
        for (const bool writes : {true, false}) {
            const auto commands = device->newCommandBuffer();
            commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
            const auto encoder = commands->computeCommandEncoder();
            const TLQSize size{2 * side, side, 1};
            if (writes) {
                // A row has 128 floats of 4 bytes, which is 8 * side = 512 bytes.
                encoder->copyFromBuffer(texels.get(), 0, 8 * side, 0, size, texture.get(), 0, 0,
                                        {});
                // The copy back reads the texture that the copy above writes, and writes the
                // buffer that it reads. Without the barrier, both could run at once.
                encoder->barrierAfterEncoderStages(TLQ4StagesBlit, TLQ4StagesBlit, 0);
            }
            encoder->copyFromTexture(texture.get(), 0, 0, {}, size, texels.get(), 0, 8 * side, 0);
            encoder->endEncoding();
            commands->endCommandBuffer();
            GantrelTellan4CommandBuffer* const buffers[] = {commands.get()};
            queue->commit(buffers, 1);
            queue->signalEvent(done.get(), ++commits);
            ASSERT_TRUE(done->waitUntilSignaledValue(commits, 60000));
            // Texels with a column below 64 lie on the missing page and must read zero, though the
            // buffer once had other values for them. The rest come back unchanged.
            for (std::uint32_t i = 0; i < 2 * side * side; ++i) {
                ASSERT_EQ(depth[i], i % (2 * side) < side ? 0 : float(i + 1) / 16384)
                    << i << " mode " << mode << (writes ? " at once" : " later");
            }
        }
    }
}

// ---- Pages that heaps give

class SparseEncoders : public SparsePagesTest {
protected:
    // Mappings can be encoded by two kinds of encoder. These two helpers differ in nothing but the
    // one they ask for, so that a test can run the same lambda through both.
    template <class Encode>
    void runBlits(Encode&& encode) {
        run(&GantrelTellanCommandBuffer::blitCommandEncoder, encode);
    }
    template <class Encode>
    void runMappings(Encode&& encode) {
        run(&GantrelTellanCommandBuffer::resourceStateCommandEncoder, encode);
    }

    // The first pixel of a page at level 0, slice 0. The page's z is not used.
    static void write(GantrelTellanTexture& texture, const TLQOrigin& page, std::uint32_t pixel) {
        texture.replaceRegion({{page.x * side, page.y * side, 0}, {1, 1, 1}}, 0, 0, &pixel, 4, 4);
    }

    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    // Forty pages, which the heap hands out itself. Several tests count on this number, such as
    // the one that asks for 49.
    const Ref<_TLQHeap> heap = newHeap(40, TLQHeapTypeSparse);

private:
    // Encodes, commits and waits, so that callers can look at memory and used sizes right after
    // it. It returns nothing because the fatal assertions of GoogleTest need a void function; they
    // leave this method, but the test that called it goes on.
    template <class Encoder, class Encode>
    void run(Ref<Encoder> (GantrelTellanCommandBuffer::*newEncoder)(), Encode&& encode) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = ((*buffer).*newEncoder)();
        ASSERT_TRUE(encoder);
        encode(*encoder);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        ASSERT_FALSE(buffer->error()) << buffer->error()->description;
    }
};

TEST_F(SparseEncoders, MapAndUnmapPagesOfTheHeap) {
    for (const bool onlyMaps : {false, true}) {
        SCOPED_TRACE(onlyMaps);
        // Picks the encoder for each call, so all steps below are done once with a blit encoder
        // and once with one for resource states.
        const auto run = [&](auto&& encode) { onlyMaps ? runMappings(encode) : runBlits(encode); };
        const auto texture = newTexture({4 * side, 4 * side, 9}, heap.get());
        // Four pages, then three in column 3, then the tail, as the third region belongs to level
        // 3 with its 32 x 32 pixels. Together they take eight pages of the heap.
        const TLQRegion regions[] = {
            {{0, 0, 0}, {2, 2, 1}}, {{3, 1, 0}, {1, 3, 1}}, {{}, {1, 1, 1}}};
        const std::uint64_t levels[] = {0, 0, 3}, slices[] = {0, 0, 0};
        const auto update = [&](std::uint64_t mode) {
            run([&](auto& encoder) {
                encoder.updateTextureMappings(texture.get(), mode, regions, levels, slices, 3);
            });
        };
        update(TLQSparseMappingModeMap);
        EXPECT_EQ(heap->usedSize(), (4 + 3 + 1) * pageBytes);
        write(*texture, {3, 3, 0}, 33);
        EXPECT_EQ(pixelOf(*texture, 0, 0, {3, 3, 0}), 33u);
        // Writing and reading a mapped page must not take another one from the heap.
        EXPECT_EQ(heap->usedSize(), (4 + 3 + 1) * pageBytes);

        // The pages at 3,2 and 3,3 go to column 2. The pixel written before moves with its page,
        // and the old place is left empty.
        run([&](auto& encoder) {
            encoder.moveTextureMappingsFromTexture(texture.get(), 0, 0, {3, 2, 0}, {1, 2, 1},
                                                   texture.get(), 0, 0, {2, 2, 0});
        });
        EXPECT_EQ(pixelOf(*texture, 0, 0, {3, 3, 0}), ~0u);
        EXPECT_EQ(pixelOf(*texture, 0, 0, {2, 3, 0}), 33u);

        update(TLQSparseMappingModeUnmap);
        // The same regions are unmapped, but two pages of column 3 are now in column 2, which the
        // regions do not cover there. Of eight pages, six are given back.
        EXPECT_EQ(heap->usedSize(), 2 * pageBytes);  // those that have moved away
        // Covers the whole level, including places that are empty by now, which must not be given
        // back a second time.
        run([&](auto& encoder) {
            encoder.updateTextureMapping(texture.get(), TLQSparseMappingModeUnmap, {{}, {4, 4, 1}},
                                         0, 0);
        });
        EXPECT_EQ(pixelOf(*texture, 0, 0, {2, 3, 0}), ~0u);
        EXPECT_EQ(heap->usedSize(), 0u);
    }
}

/// Headers of compressed macroblocks lie outside of the pages, in Morton order.
TEST_F(SparseEncoders, MoveCompressedPagesWithTheirHeaders) {
    auto descriptor = make<TLQTextureDescriptor>();
    descriptor->pixelFormat = RGBA8;
    descriptor->width = descriptor->height = 4 * side;
    descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    const auto texture = heap->newTextureWithDescriptor(descriptor.get());
    ASSERT_NE(known(texture).impl()->compressedLevelCount(), 0u);
    // The headers are reached through the CPU, eight bytes for each macroblock, so the test can
    // mark and compare them without any compressed contents.
    auto* const headers = reinterpret_cast<std::uint64_t*>(
        known(texture).impl()->compressionMetadata()->plane(0).texture.getCPUPtr(0, 0));
    constexpr std::uint64_t blocks = 16, inPage = 4;  // on a side
    // Each header gets its own index, so that its value later tells where it came from.
    for (std::uint64_t i = 0; i < blocks * blocks; ++i) headers[i] = i;
    // Mapping and moving share one encoder, in this order: the page has to be there before it can
    // move.
    runMappings([&](auto& encoder) {
        encoder.updateTextureMapping(texture.get(), TLQSparseMappingModeMap, {{}, {4, 4, 1}}, 0, 0);
        encoder.moveTextureMappingsFromTexture(texture.get(), 0, 0, {1, 0, 0}, {1, 1, 1},
                                               texture.get(), 0, 0, {2, 3, 0});
    });
    // Of each page, 16 headers stand together.
    constexpr auto all = inPage * inPage, from = 1 * all, to = (4 + 8 + 2) * all;
    // Page 1,0 is number 1 in Morton order and page 2,3 is number 4 + 8 + 2 = 14. Headers 224 to
    // 239 must thus hold 16 to 31, while all others keep their own index, those of the source page
    // included.
    for (std::uint64_t i = 0; i < blocks * blocks; ++i) {
        EXPECT_EQ(headers[i], to <= i && i < to + all ? i - to + from : i);
    }
}

/// Whoever reads a page has done so before it moves on.
TEST_F(SparseEncoders, MovePagesBehindTheirReaders) {
    constexpr std::uint64_t copies = 8;
    // One page more than there are copies, as the last move still needs a place to go to.
    const auto texture = newTexture({(copies + 1) * side, side}, heap.get());
    const std::vector<std::uint32_t> page(side * side, 5);
    texture->replaceRegion({{}, {side, side, 1}}, 0, 0, page.data(), 4 * side, 0);
    const auto found = device->newBufferWithLength(copies * pageBytes, 0);
    runBlits([&](auto& encoder) {
        // Each round copies page i out and then moves it one column on, where the next round reads
        // it. No barrier is encoded between them, so the encoder has to keep both orders: move
        // after read, and read after move.
        for (std::uint64_t i = 0; i < copies; ++i) {
            encoder.copyFromTexture(texture.get(), 0, 0, {i * side, 0, 0}, {side, side, 1},
                                    found.get(), i * pageBytes, 4 * side, 0);
            encoder.moveTextureMappingsFromTexture(texture.get(), 0, 0, {i, 0, 0}, {1, 1, 1},
                                                   texture.get(), 0, 0, {i + 1, 0, 0});
        }
    });
    const auto* const pixels = static_cast<const std::uint32_t*>(found->contents());
    for (std::uint64_t i = 0; i < copies * page.size(); ++i) ASSERT_EQ(pixels[i], 5u) << i;
}

/// What an application gives as pages, others can have too.
TEST_F(SparseEncoders, ReadGivenPagesInOrder) {
    constexpr std::uint64_t copies = 8;
    const auto given = newHeap(1, TLQHeapTypePlacement);
    const auto texture = newTexture({side, side});
    // The buffer begins at the heap's first byte and fills its only page, which the texture is
    // mapped to below. Both are then names for the same memory.
    const auto page = given->newBufferWithLength(pageBytes, 0, 0);
    const auto found = device->newBufferWithLength(copies * pageBytes, 0);
    runMappings([&](auto& encoder) {
        encoder.updateTextureMapping(texture.get(), TLQSparseMappingModeMap, {{}, {1, 1, 1}}, 0, 0,
                                     given.get(), 0);
    });
    runBlits([&](auto& encoder) {
        // The fill writes through the buffer and the copy reads through the texture. Without order
        // between them, a copy could see the value of an earlier or a later round.
        for (std::uint64_t i = 0; i < copies; ++i) {
            encoder.fillBuffer(page.get(), {0, pageBytes}, std::uint8_t(i + 1));
            encoder.copyFromTexture(texture.get(), 0, 0, {}, {side, side, 1}, found.get(),
                                    i * pageBytes, 4 * side, 0);
        }
    });
    const auto* const bytes = static_cast<const std::uint8_t*>(found->contents());
    // All bytes of a page are equal in each round, so the order of texels inside of a page does
    // not matter. Copy i must hold i + 1 throughout.
    for (std::uint64_t i = 0; i < copies * pageBytes; ++i) {
        ASSERT_EQ(bytes[i], i / pageBytes + 1) << i;
    }
}

TEST_F(SparseEncoders, CountHowOftenPagesAreUsed) {
    const auto texture = newTexture({4 * side, 4 * side}, heap.get());
    auto* const table = reinterpret_cast<std::uint32_t*>(known(texture).impl()->cpuAddress());
    // The counters stand in the table behind a run of entries. Setting them by hand, to 100 plus
    // the number of their entry, makes the counts known without any access.
    for (std::uint32_t i = 0; i < 16; ++i) table[SparsePageEntry::run + i] = 100 + i;
    const auto counters = device->newBufferWithLength(6 * 4, 0);
    const auto* const counted = static_cast<const std::uint32_t*>(counters->contents());
    const auto count = [&](const TLQRegion& region, bool reset, std::uint64_t offset) {
        runBlits([&](auto& encoder) {
            encoder.getTextureAccessCounters(texture.get(), region, 0, 0, reset, counters.get(),
                                             offset);
        });
    };
    // The pages 1,0 2,0 1,1 and 2,1 have the entries 1, 4, 3 and 6, as columns and rows are
    // interleaved, yet the counts are written row by row. The offset of 4 bytes leaves a word on
    // either side that must stay zero.
    count({{1, 0, 0}, {2, 2, 1}}, true, 4);
    EXPECT_EQ(std::vector(counted, counted + 6),
              (std::vector<std::uint32_t>{0, 101, 104, 103, 106, 0}));
    // Entry 0 was outside of the first region and still has its 100. Entries 1 and 4 were read
    // with a reset and are zero now.
    count({{0, 0, 0}, {3, 1, 1}}, false, 0);
    EXPECT_EQ(std::vector(counted, counted + 3), (std::vector<std::uint32_t>{100, 0, 0}));
}

TEST_F(SparseEncoders, FailWhereThereIsNothingToMap) {
    const auto texture = newTexture({4 * side, 4 * side}, heap.get()), given = newTexture({8, 8});
    auto ordinary = make<TLQTextureDescriptor>();
    ordinary->pixelFormat = RGBA8;
    const auto plain = device->newTextureWithDescriptor(ordinary.get());
    const auto counters = device->newBufferWithLength(8, 0);
    // Its pages are 0 to 7, so page 8 is the first that it does not have. The largest number
    // checks that adding the size does not wrap around to a page that exists.
    const auto placement = newHeap(8, TLQHeapTypePlacement);
    const auto map = [](GantrelTellanTexture* texture, std::uint64_t level, std::uint64_t slice,
                        std::uint64_t mode = TLQSparseMappingModeMap) {
        // The lambda is called later, in the loop over the cases, so it copies its arguments. The
        // textures behind the pointers live until the end of the test.
        return [=](auto& encoder) {
            encoder.updateTextureMapping(texture, mode, {{}, {1, 1, 1}}, level, slice);
        };
    };
    const auto mapTo = [&](_TLQHeap* heap, std::uint64_t first) {
        return [=, &given](auto& encoder) {
            encoder.updateTextureMapping(given.get(), TLQSparseMappingModeMap, {{}, {1, 1, 1}}, 0,
                                         0, heap, first);
        };
    };
    ordinary->width = ordinary->height = 4 * side;
    ordinary->resourceOptions = TLQResourceOptionsStorageModePrivate;
    const auto compressed = heap->newTextureWithDescriptor(ordinary.get());
    // The headers of a compressed page would have no place in a texture without any, so the two
    // sorts cannot exchange pages.
    const auto move = [&](auto& encoder) {
        encoder.moveTextureMappingsFromTexture(compressed.get(), 0, 0, {}, {1, 1, 1}, texture.get(),
                                               0, 0, {});
    };
    const auto levels = newTexture({4 * side, 4 * side, 2}, heap.get());
    // Shows level 1 alone. A buffer's level is known to the GPU only, so such a view is refused
    // when the command is encoded.
    const auto view =
        levels->newTextureViewWithPixelFormat(RGBA8, TLQTextureType2D, {1, 1}, {0, 1});
    // The buffer has 8 bytes, too few for the eight fields of a region, which gives the second of
    // the two reasons that this helper is used for.
    const auto mapFromBuffer = [&](GantrelTellanTexture* texture) {
        return [=, &counters](auto& encoder) {
            encoder.updateTextureMapping(texture, TLQSparseMappingModeMap, counters.get(), 0);
        };
    };
    const std::pair<std::function<void(GantrelTellanResourceStateCommandEncoder&)>, const char*>
        cases[] = {{mapFromBuffer(view.get()), "The view begins behind the first level"},
                   {mapFromBuffer(levels.get()), "The buffer ends before"},
                   {move, "Only one of the textures is compressed"},
                   {map(nullptr, 0, 0), "There is no texture"},
                   {map(plain.get(), 0, 0), "The texture has no page table"},
                   {map(texture.get(), 1, 0), "The texture has no such level or slice"},
                   {map(texture.get(), 0, 1), "The texture has no such level or slice"},
                   {map(texture.get(), 0, 0, 2), "There is no such mode"},
                   {map(given.get(), 0, 0), "The texture has no heap for its pages"},
                   {mapTo(nullptr, 0), "There is no heap"},
                   {mapTo(placement.get(), 8), "The heap has no such pages"},
                   {mapTo(placement.get(), ~0ull), "The heap has no such pages"}};
    // Each case has its own command buffer, as an error belongs to the buffer. The reason needs to
    // be a part of the description, which may say more.
    for (const auto& [encode, reason] : cases) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->resourceStateCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        ASSERT_TRUE(buffer->error()) << reason;
        EXPECT_NE(buffer->error()->description.find(reason), std::string::npos)
            << buffer->error()->description;
    }
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->blitCommandEncoder();
    // Four pages need 4 * 4 = 16 bytes and the buffer has 8. The error is expected as soon as
    // encoding ends, without a commit.
    encoder->getTextureAccessCounters(texture.get(), {{}, {2, 2, 1}}, 0, 0, false, counters.get(),
                                      0);
    encoder->endEncoding();
    ASSERT_TRUE(buffer->error());
}

/// Its pages are free again, so that others can have them.
TEST_F(SparseEncoders, GiveBackThePagesOfReleasedTextures) {
    // Each round takes 25 of the heap's 40 pages, so the second would already run short if the
    // first texture kept its own.
    for (int i = 0; i < 5; ++i) {
        const auto texture = newTexture({5 * side, 5 * side}, heap.get());
        runMappings([&](auto& encoder) {
            encoder.updateTextureMapping(texture.get(), TLQSparseMappingModeMap, {{}, {5, 5, 1}}, 0,
                                         0);
        });
        EXPECT_EQ(heap->usedSize(), 25 * pageBytes);
    }
    // The last texture went out of scope with its round, and its pages with it.
    EXPECT_EQ(heap->usedSize(), 0u);
}

TEST_F(SparseEncoders, ReportPagesThatTheirHeapDoesNotHave) {
    const auto texture = newTexture({7 * side, 7 * side}, heap.get());
    const auto map = [&](std::uint64_t rows) {
        runMappings([&](auto& encoder) {
            encoder.updateTextureMapping(texture.get(), TLQSparseMappingModeMap, {{}, {7, rows, 1}},
                                         0, 0);
        });
    };
    // Five rows of seven take 35 of the 40 pages, which passes without a report.
    map(5);
    EXPECT_EQ(reports.reports().size(), 0u);
    // The 35 pages that are mapped stay, and 14 more are asked for where 5 are left, so 49 - 40 =
    // 9 are missing. This is a report and no error of the command buffer, which the helper would
    // have caught.
    map(7);
    EXPECT_EQ(heap->usedSize(), heap->size());
    ASSERT_EQ(reports.reports().size(), 1u);
    EXPECT_NE(reports.reports()[0].find("9 pages"), std::string::npos) << reports.reports()[0];
}

/// Only the GPU knows them.
TEST_F(SparseEncoders, TakeRegionsFromBuffers) {
    // The arguments are x, y, z, width, height, depth, level and slice. Regions too large are cut
    // as elsewhere: three columns and nine rows from row 2 of four give 3 * 2 = 6 pages, and in
    // the volume nine slices from slice 1 of four give 2 * 1 * 3 = 6.
    struct {
        Shape shape;
        TLQSparseMappingArguments region;
        std::uint64_t pages;
    } const cases[] = {
        {{4 * side, 4 * side}, {1, 2, 0, 3, 9, 1, 0, 0}, 6},
        {{4 * side, 4 * side, 9}, {0, 0, 0, 1, 1, 1, 3, 0}, 1},  // the tail
        {{4 * side, 4 * side, 2, 1, 3}, {1, 0, 0, 1, 2, 1, 1, 2}, 2},
        {{2 * side, 2 * side, 1, 4}, {0, 0, 1, 2, 1, 9, 0, 0}, 6},
    };
    const auto arguments = device->newBufferWithLength(64, 0);
    for (const auto& [shape, region, pages] : cases) {
        const auto texture = newTexture(shape, heap.get());
        // The arguments begin 4 bytes into the buffer, so an offset that is ignored would give
        // another region.
        std::memcpy(static_cast<std::uint8_t*>(arguments->contents()) + 4, &region, sizeof region);
        const auto update = [&](std::uint64_t mode) {
            runMappings([&](auto& encoder) {
                encoder.updateTextureMapping(texture.get(), mode, arguments.get(), 4);
            });
        };
        update(TLQSparseMappingModeMap);
        EXPECT_EQ(heap->usedSize(), pages * pageBytes);
        // The same pages as without a buffer.
        runMappings([&, &region = region](auto& encoder) {
            encoder.updateTextureMapping(
                texture.get(), TLQSparseMappingModeUnmap,
                {{region.x, region.y, region.z}, {region.width, region.height, region.depth}},
                region.level, region.slice);
        });
        // Unmapping the region given directly must give back exactly what the one from the buffer
        // took. If the two were cut differently, some pages would remain in use.
        EXPECT_EQ(heap->usedSize(), 0u);
        // Once more with the buffer for both directions, as unmapping from a buffer has not been
        // tried yet.
        update(TLQSparseMappingModeMap);
        update(TLQSparseMappingModeUnmap);
        EXPECT_EQ(heap->usedSize(), 0u);
    }
}

/// Many small requests take one launch, and texture blits behind it see what was mapped.
TEST_F(SparseEncoders, MapSideBySide) {
    const auto texture = newTexture({4 * side, 4 * side}, heap.get());
    const auto pixels = device->newBufferWithLength(64, 0);
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->blitCommandEncoder();
    // Two rows of four, each page in a request of its own. No two share a page, so all eight can
    // go into one batch.
    for (std::uint64_t i = 0; i < 8; ++i) {
        encoder->updateTextureMapping(texture.get(), TLQSparseMappingModeMap,
                                      {{i % 4, i / 4, 0}, {1, 1, 1}}, 0, 0);
    }
    // The copy reads a page that the mappings above provide, so it has to close the batch and come
    // after it.
    encoder->copyFromTexture(texture.get(), 0, 0, {}, {4, 4, 1}, pixels.get(), 0, 16, 64);
    encoder->endEncoding();
    buffer->commitEncoder();
    // The submission is walked in place of being waited for, and its listing shows which launches
    // and cache operations the encoder wrote, and in which order.
    const auto result = platform::gpu::walk(buffer->commandBufferStorage()->submission({}), true);
    EXPECT_EQ(result.faults, std::vector<std::string>{});
    // In front of the blit and at the end, caches hear of page tables.
    std::vector<std::string> items;
    // Looks at what follows each pair of spaces in the listing and keeps launches and those
    // synchronisations that name sparse mappings. Everything else is passed over, so other
    // commands may change without breaking the test.
    for (std::size_t at = 0; (at = result.text.find("  ", at)) != std::string::npos; ++at) {
        const auto line = result.text.substr(at + 2, result.text.find('\n', at) - at - 2);
        if (line.starts_with("launch")) items.push_back("launch");
        const auto field = line.find("SparseMappings");
        if (line.starts_with("Synchronise") && field != line.npos)
            items.push_back(line.substr(field));
    }
    // Eight requests have to show up as a single launch. The second launch is the blit, which
    // comes after the caches were told of the new page table.
    EXPECT_EQ(items, (std::vector<std::string>{"launch", "SparseMappings 3}", "launch",
                                               "SparseMappings 2}"}));
}

}  // namespace
}  // namespace Zarn
