/*
 * Turns descriptions of geometries into BVHDescriptors and pins down what is derived from them:
 * the builder and its partitions, the flag word, the sizes to allocate and the places of the
 * scratch arrays. A case goes from describe() through the BVHDescriptor constructor, together with
 * a generation, and on to the functions for sizes, leaves or scratch memory, so a field that is
 * read wrongly can show up in the later tests as well. The allocator test depends on its order of
 * calls, because the place given out depends on the requests before it. Sizes and offsets are
 * expected as exact numbers, so a change of layout has to change them here too.
 */
#include "driver/raytracing/bvh_descriptor.h"

#include <gtest/gtest.h>

#include "driver/raytracing/bvh_sizes.h"
#include "tests/raytracing/geometry.h"

namespace Zarn {
namespace {

using Builder = BVHBuilderKind;
constexpr auto refit = TLQAccelerationStructureUsageRefit,
               fastTrace = TLQAccelerationStructureUsagePreferFastIntersection;

// ---- Which builder

TEST(BVHDescriptors, ChooseTheirBuilder) {
    // The counts come in pairs around a limit: 16384 is still small and 16385 is not, 524288 may
    // be traced fast with the medium builder and 524289 only if it is also refitted. The last
    // medium count is what its partitions can hold, 8192 * 16384 = 0x8000000. A small build is one
    // partition with as many leaves as there are primitives. The count 1ull << 32 would be 0 if it
    // were cut to 32 bits, and would then choose the small builder like the first row.
    const struct {
        const char* what;
        std::uint32_t generation;
        std::vector<Geometry> geometries;
        std::uint32_t usage;
        Builder builder;
        std::uint32_t partitionSize, leavesPerPartition;
    } cases[] = {
        {"nothing", 5, {}, 0, Builder::small, 1, 0},
        {"the largest small one", 5, {triangles(16384)}, 0, Builder::small, 1, 16384},
        {"the smallest medium one", 5, {triangles(16385)}, 0, Builder::medium, 512, 2048},
        {"fast to trace", 5, {triangles(524288)}, fastTrace, Builder::medium, 1024, 2048},
        {"too many for that", 5, {triangles(524289)}, fastTrace, Builder::topDown, 1024, 2048},
        {"but refitted", 5, {triangles(524289)}, fastTrace | refit, Builder::medium, 1024, 2048},
        {"the most", 5, {triangles(0x8000000)}, 0, Builder::medium, 8192, 16384},
        {"more than that", 5, {triangles(0x8000001)}, 0, Builder::topDown, 8192, 16384},
        {"more than can be counted", 5, {triangles(1ull << 32)}, 0, Builder::topDown, 8192, 16384},
        {"curves", 5, {curves(10, 40)}, 0, Builder::topDown, 16, 256},
        {"instances", 5, {instances(10)}, 0, Builder::small, 1, 10},
        {"moving instances", 5, {movingInstances(10, 20)}, 0, Builder::topDown, 16, 256},
        {"instances to trace", 2, {instances(10)}, fastTrace, Builder::topDown, 16, 256},
        {"the same, later", 3, {instances(10)}, fastTrace, Builder::small, 1, 10},
    };
    for (const auto& c : cases) {
        const BVHDescriptor d(c.generation, *describe(c.geometries, c.usage), false);
        EXPECT_EQ(d.builderKind, c.builder) << c.what;
        EXPECT_EQ(d.partitionSize, c.partitionSize) << c.what;
        EXPECT_EQ(d.leavesPerPartition, c.leavesPerPartition) << c.what;
    }
    // These geometries have no triangles at all, and nothing to build would mean the small
    // builder. The number of geometries alone, one more than 16384, leads to the top-down one.
    const std::vector<Geometry> many(16385, triangles(0));
    EXPECT_EQ(BVHDescriptor(5, *describe(many), false).builderKind, Builder::topDown);
}

// ---- What the flags say

std::uint32_t bits(std::initializer_list<unsigned> set) {
    std::uint32_t word = 0;
    // A bit must be below 32 for the shift to be defined. The order does not matter and a repeated
    // bit changes nothing: bits({1, 2}) and bits({2, 1, 1}) are both 6.
    for (const auto bit : set) word |= 1u << bit;
    return word;
}

TEST(BVHDescriptors, NoteWhatGeometriesHaveInCommon) {
    auto transparent = triangles(10), indexed = triangles(10);
    transparent.geometry->opaque = false;
    transparent.geometry->allowDuplicateIntersectionFunctionInvocation = false;
    // The cast holds because triangles() makes this kind of geometry. A range that is not empty is
    // what makes it indexed; 120 bytes are enough for ten triangles even with indices of four
    // bytes.
    static_cast<TLQAccelerationStructureTriangleGeometryDescriptor&>(*indexed.geometry)
        .indexBuffer.range = {0x10000, 120};
    // Rows are best read against the one for plain triangles. A refit without indices loses bit 6,
    // while one with indices keeps it and gains bit 3. One transparent geometry among opaque ones
    // is enough to lose bits 4 and 12, so those two speak for all geometries together. Motion adds
    // bits 0, 5 and 13 and takes away 6 and 10.
    const struct {
        const char* what;
        std::vector<Geometry> geometries;
        std::uint32_t usage;
        std::uint64_t keyframes;
        std::uint32_t flags;
    } cases[] = {
        {"nothing", {}, 0, 1, bits({1, 2, 3, 4, 7, 9, 10})},
        {"triangles", {triangles(10)}, 0, 1, bits({1, 2, 4, 6, 7, 9, 10, 11, 12})},
        {"with indices", {indexed}, refit, 1, bits({1, 2, 3, 4, 6, 7, 9, 10, 11, 12})},
        {"without, to be refitted", {triangles(10)}, refit, 1, bits({1, 2, 4, 7, 9, 10, 11, 12})},
        {"not alike", {triangles(10), transparent}, 0, 1, bits({1, 2, 6, 7, 9, 10, 11})},
        {"moving", {movingTriangles(10, 2)}, 0, 2, bits({0, 1, 2, 4, 5, 7, 9, 11, 12, 13})},
        {"boxes", {boxes(10)}, 0, 1, bits({1, 2, 3, 4, 7, 9, 10, 11, 12})},
        {"curves", {curves(10, 40)}, 0, 1, bits({1, 2, 4, 7, 9, 11, 12})},
        {"instances", {instances(10)}, 0, 1, bits({2, 4, 7, 9, 10})},
        {"moving instances", {movingInstances(10, 10)}, 0, 1, bits({0, 2, 4, 7, 9})},
    };
    for (const auto& c : cases) {
        const BVHDescriptor d(5, *describe(c.geometries, c.usage, c.keyframes), false);
        // Compares the whole word, so a flag that is set without being expected fails as much as
        // one that is missing.
        EXPECT_EQ(d.flags.raw(), c.flags) << c.what << ": " << print(d.flags);
    }
}

TEST(BVHDescriptors, ReadBothVersionsOfTheInterface) {
    TLQ4PrimitiveAccelerationStructureDescriptor descriptor;
    const auto moving =
        platform::make<TLQ4AccelerationStructureMotionBoundingBoxGeometryDescriptor>();
    moving->boundingBoxCount = 7;
    descriptor.geometryDescriptors = {moving};
    descriptor.motionKeyframeCount = 3;
    const BVHDescriptor boxes(5, descriptor, false);
    EXPECT_EQ(boxes.geometryKind, BVHGeometryKind::motionBoundingBoxes);
    EXPECT_EQ(boxes.primitiveCount, 7u);
    EXPECT_FALSE(boxes.flags.get<BVHFlags::ClassicPrimitives>());
    EXPECT_TRUE(boxes.flags.get<BVHFlags::MotionKeyframes>());

    // The count is given twice, as a number and as a buffer the GPU reads. Having the buffer makes
    // the kind indirectInstances, and its address must be carried over.
    TLQ4IndirectInstanceAccelerationStructureDescriptor counted;
    counted.instanceCount = 100;
    counted.instanceCountBuffer.range = {0x4000, 4};
    // Leaves 64 bytes for each of the 100 instances, but the stride expected below is 44. The
    // stride therefore does not come from dividing this range, and no stride is set in this test.
    counted.instanceDescriptorBuffer.range = {0x8000, 6400};
    counted.instanceDescriptorType = 2;  // no motion, in this version
    const BVHDescriptor instances(5, counted, false);
    EXPECT_EQ(instances.geometryKind, BVHGeometryKind::indirectInstances);
    EXPECT_EQ(instances.instanceCountAddress, 0x4000u);
    EXPECT_EQ(instances.instanceDescriptorAddress, 0x8000u);
    EXPECT_EQ(instances.instanceDescriptorStride, 44u);
    EXPECT_EQ(instances.motionTransformStride, 48u);
    EXPECT_FALSE(instances.isMotion());
}

TEST(BVHDescriptors, ReportWhatDoesNotFitTogether) {
    // Ends in the middle of the sentence, since the reports differ only in what follows the "and".
    const std::string start =
        "BVHDescriptor: Motion keyframe count mismatch in "
        "TLQPrimitiveAccelerationStructureDescriptor "
        "(TLQPrimitiveAccelerationStructureDescriptor has 2 keyframes and ";
    TLQReportCollector reports;
    // The whole has 2 keyframes. The two still geometries have one each and the last has 3, so
    // these three are reported; the third geometry agrees and must stay silent.
    const auto descriptor =
        describe({triangles(1), triangles(1), movingTriangles(1, 2), movingTriangles(1, 3)}, 0, 2);
    const BVHDescriptor d(5, *descriptor, false);
    const auto one = start +
                     "TLQAccelerationStructureTriangleGeometryDescriptor which can have only one "
                     "keyframe).";
    // Comparing the vectors also fixes the number of reports and their order, which is that of the
    // geometries. Equal reports are not merged: the two still geometries give the same text twice.
    EXPECT_EQ(reports.reports(),
              (std::vector<std::string>{
                  one, one,
                  start + "one of the TLQAccelerationStructureMotionTriangleGeometryDescriptor has "
                          "3 keyframes)."}));
    // A mismatch is reported but does not stop the reading: the geometries at fault still count, 1
    // + 1 + 1 + 1.
    EXPECT_EQ(d.primitiveCount, 4u);
    EXPECT_TRUE(d.isMotion());
    // isMotion() and this flag differ here, so neither can stand in for the other.
    EXPECT_FALSE(d.flags.get<BVHFlags::MotionPrimitives>());
}

// ---- Sizes

TEST(BVHSizes, FollowFromTheDescriptor) {
    auto withData = triangles(50);
    withData.geometry->primitiveDataElementSize = 12;
    auto indexed = triangles(16384);
    // 16384 triangles * 3 indices * 2 bytes = 98304 bytes.
    static_cast<TLQAccelerationStructureTriangleGeometryDescriptor&>(*indexed.geometry)
        .indexBuffer.range = {0x10000, 98304};
    // A usage flag, not to be confused with Builder::small.
    const auto small = TLQAccelerationStructureUsageMinimizeMemory;
    // The body is a part of the structure, so it is the smaller number in each row, and each size
    // is a multiple of 64. Even a structure of nothing needs memory and scratch. The two rows with
    // 600000 triangles differ only in their generation, yet the one with splits takes 182401344
    // bytes and the one in pairs 66103552.
    const struct {
        const char* what;
        std::uint32_t generation;
        std::vector<Geometry> geometries;
        std::uint32_t usage;
        std::uint64_t keyframes;
        std::uint64_t structure, body, scratch;
    } cases[] = {
        {"nothing", 0, {}, 0, 1, 320, 192, 320},
        {"nothing, later", 5, {}, 0, 1, 512, 256, 320},
        {"a triangle", 0, {triangles(1)}, 0, 1, 448, 256, 576},
        {"a triangle, later", 5, {triangles(1)}, 0, 1, 768, 448, 384},
        {"refitted", 3, {indexed}, refit, 1, 1738368, 1730560, 871040},
        {"in partitions", 5, {triangles(16385)}, 0, 1, 2595968, 2525760, 680576},
        {"with splits", 5, {triangles(600000)}, fastTrace, 1, 182401344, 175543808, 20968896},
        {"in pairs", 4, {triangles(600000)}, fastTrace, 1, 66103552, 63360384, 30936896},
        {"boxes", 2, {boxes(100), boxes(100)}, 0, 1, 17536, 17344, 8576},
        {"curves", 3, {curves(1000, 4000)}, 0, 1, 228928, 164736, 98048},
        {"moving curves", 1, {movingCurves(5000, 8000, 3)}, 0, 3, 2868992, 2484800, 2318656},
        {"moving", 5, {movingTriangles(3000, 2)}, refit, 2, 437568, 435712, 336320},
        {"instances", 1, {instances(10)}, 0, 1, 2496, 1728, 704},
        {"many instances", 5, {instances(300000)}, 0, 1, 73825472, 53185152, 13096128},
        {"moving instances", 5, {movingInstances(3000, 6000)}, 0, 1, 1179776, 747648, 906944},
        {"with data", 4, {withData}, small, 1, 8128, 7104, 2688},
    };
    for (const auto& c : cases) {
        const BVHDescriptor d(c.generation, *describe(c.geometries, c.usage, c.keyframes), false);
        const auto sizes = accelerationStructureSizes(d);
        EXPECT_EQ(sizes.accelerationStructureSize, c.structure) << c.what;
        EXPECT_EQ(calcRiaBvhSize(d).body, c.body) << c.what;
        EXPECT_EQ(sizes.buildScratchBufferSize, c.scratch) << c.what;
        // Holds for the rows with the refit usage too: a refit asks for no scratch memory of its
        // own.
        EXPECT_EQ(sizes.refitScratchBufferSize, 0u) << c.what;
    }
}

TEST(BVHSizes, TellKernelsTheirLeaves) {
    // Sets the size through a pointer that copies of a Geometry may share. It is handed only fresh
    // geometries below, so no other row sees the change.
    const auto withData = [](Geometry geometry) {
        geometry.geometry->primitiveDataElementSize = 4;
        return geometry;
    };
    // `second`: of two triangles that share a leaf, for refits
    const struct {
        // The two columns for generations before 5 hold multiples of 16, while the later ones go
        // in steps of 4, as in 84 or 28. Data does not always make a leaf larger: a triangle goes
        // from 48 to 64 bytes in generation 3, but from 64 to 52 in generation 5.
        const char* what;
        Geometry geometry;
        std::uint64_t keyframes;
        std::uint32_t before5, secondBefore5, later, second;
    } cases[] = {
        {"triangles", triangles(1), 1, 48, 64, 64, 64},
        {"moving triangles", movingTriangles(1, 2), 2, 96, 128, 84, 112},
        {"boxes", boxes(1), 1, 48, 48, 32, 32},
        {"curves", curves(1, 4), 1, 32, 32, 16, 16},
        {"moving curves", movingCurves(1, 4, 2), 2, 32, 32, 28, 28},
        {"instances", instances(1), 1, 128, 128, 128, 128},
        {"moving instances", movingInstances(1, 2), 1, 48, 48, 44, 44},
        {"triangles with data", withData(triangles(1)), 1, 64, 96, 52, 76},
        {"boxes with data", withData(boxes(1)), 1, 48, 48, 40, 40},
    };
    for (const auto& c : cases) {
        const auto descriptor = describe({c.geometry}, 0, c.keyframes);
        for (const std::uint32_t generation : {3, 5}) {
            const BVHDescriptor d(generation, *descriptor, true);
            // Triangles have two classes of leaves and both are asked for by name. Other kinds
            // have the one that leafClass() gives, so both checks look at the same leaf and their
            // rows repeat its size.
            const auto first = d.isTriangles() ? BVHLeafClass::triangles : d.leafClass();
            const auto second = d.isTriangles() ? BVHLeafClass::trianglePairs : d.leafClass();
            EXPECT_EQ(leafBytes(d, first), generation < 5 ? c.before5 : c.later) << c.what;
            EXPECT_EQ(leafBytes(d, second), generation < 5 ? c.secondBefore5 : c.second) << c.what;
        }
    }
}

// ---- Scratch memory

std::vector<std::size_t> used(const auto& info) {
    std::vector<std::size_t> entries;
    for (std::size_t i = 0; i < info.entries.size(); ++i) {
        // An entry equal to a default one counts as never allocated. The result is the indices of
        // the others in rising order.
        if (info.entries[i] != SharedBuilderBuffer{}) entries.push_back(i);
    }
    return entries;
}

TEST(BVHScratch, HasOnlyWhatTheBuilderNeeds) {
    // The allocator is given the size of the new structure, whose memory can serve as scratch
    // during the build; 768 is what a single triangle takes in generation 5.
    ScratchAllocator allocator(768);
    const BVHDescriptor triangle(5, *describe({triangles(1)}), false);
    EXPECT_EQ(used(allocatePLOCScratch(triangle, allocator)),
              (std::vector<std::size_t>{0, 1, 2, 4, 21}));

    // Pairs of triangles: three arrays in the new structure, three in the private part.
    BVHDescriptor pairs(4, *describe({triangles(50), triangles(50)}), false);
    // Set by hand, so that a hundred triangles are enough to get the top-down layout.
    pairs.builderKind = Builder::topDown;
    ScratchAllocator large(1 << 20);
    const auto info = allocateTopDownScratch(pairs, large, 10000);
    EXPECT_EQ(info.entries[0], (SharedBuilderBuffer{0, 0, 0, 800}));
    // Places are rounded up to 64 bytes: the 800 bytes before this one end at 832, and 832 + 200 =
    // 1032 puts the next at 1088. The private part counts from 0 again by the same rule.
    EXPECT_EQ(info.entries[1], (SharedBuilderBuffer{0, 0, 832, 200}));
    EXPECT_EQ(info.entries[2], (SharedBuilderBuffer{0, 0, 1088, 1800}));
    EXPECT_EQ(info.entries[41], (SharedBuilderBuffer{4, 1, 0, 800}));
    EXPECT_EQ(info.entries[42], (SharedBuilderBuffer{4, 1, 832, 16}));
    EXPECT_EQ(info.entries[43], (SharedBuilderBuffer{4, 1, 896, 448}));
    // Two entries may name the same memory. Whoever moves one of them has to move the other.
    EXPECT_EQ(info.entries[54], info.entries[3]);
    EXPECT_EQ(info.nodeOffsetWidth, 1u);
    EXPECT_EQ(large.sharedSize(), 0u);
}

TEST(BVHScratch, SumsOverManyNodesNeedRoom) {
    // Starts with a fresh allocator on each call, so the two counts cannot influence each other.
    const auto sums = [](std::uint64_t count) {
        const BVHDescriptor d(5, *describe({curves(count, count)}), false);
        ScratchAllocator allocator(1 << 20);
        const auto info = allocateTopDownScratch(d, allocator, 1 << 20);
        EXPECT_EQ(info.entries[47], SharedBuilderBuffer{});
        return std::pair(d.maxInnerNodeCount(), info.entries[38].size);
    };
    // The inner nodes are 4/7 of the curves, 7168 * 4 / 7 = 4096 and 8750 * 4 / 7 = 5000. Up to
    // 4096 nodes the array of sums stays empty, and at 5000 it is there.
    EXPECT_EQ(sums(7168), (std::pair<std::uint64_t, std::uint64_t>{4096, 0}));
    EXPECT_EQ(sums(8750), (std::pair<std::uint64_t, std::uint64_t>{5000, 16384}));
}

TEST(BVHScratch, WhatDoesNotFitIntoTheStructureIsShared) {
    ScratchAllocator allocator(256);
    EXPECT_EQ(allocator.allocate(1, 100), (SharedBuilderBuffer{1, 0, 0, 100}));
    EXPECT_EQ(allocator.allocate(1, 100), (SharedBuilderBuffer{1, 1, 0, 100}));
    // Being turned away concerns one request only. After the second 100 bytes went to shared
    // memory, these 10 still find a place in the structure, at 100 rounded up to 128.
    EXPECT_EQ(allocator.allocate(1, 10), (SharedBuilderBuffer{1, 0, 128, 10}));
    EXPECT_EQ(allocator.allocate(2, 1000), (SharedBuilderBuffer{2, 1, 0, 1000}));
    EXPECT_EQ(allocator.allocate(4, 1), (SharedBuilderBuffer{4, 1, 0, 1}));
    // Not the plain sum of the shared requests, which would be 128 + 1024 + 64 = 1216 after
    // rounding. Requests with different first arguments each began at offset 0 above.
    EXPECT_EQ(allocator.scratchSize(), 1024u + 64 + 64);
}

}  // namespace
}  // namespace Zarn
