/// Makes the structure out of the tree that a top-down build has found.
#include <algorithm>
#include <array>
#include <cmath>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/raytracing/build_preparation.h"
#include "driver/raytracing/node_tables.h"
#include "driver/raytracing/top_down_builds.h"

namespace Zarn {

// ---- Two-way trees become wide ones

void encodeBuildSAHAwareBVH8(BuilderStream& stream, const TopDownBuild& build) {
    // The tree is scored, gathered into wide nodes and written. The CPU knows only which of the
    // ways is taken; how much each launch has to do is read from the row of sizes that params
    // points to.
    constexpr std::uint32_t wideBuildMaxIters = 16;
    const auto& d = build.descriptor;
    WideBuildParams params;
    std::memcpy(&params, build.output.cpuAddress, sizeof params);
    const auto run = [&](std::uint32_t kernel, std::uint32_t size) {
        stream.runFromMemory(kernel, params.launchSizes.address + size * sizeof(BVHLaunchSize));
    };
    stream.bind(paramsSlot, build.output);
    stream.runThreads(BuilderKernels::beginWideBuild, simdGroup, simdGroup);
    // Where one threadgroup cannot score the whole tree, there is a launch for each round that the
    // cutting had.
    const auto scores = params.scoresInManyGroups ? iterationCount(d) : 1;
    for (std::uint32_t i = 0; i < scores; ++i) run(171, 0);
    if (params.buildsInManyGroups) {
        constexpr std::uint32_t kernels[] = {63, 172, 63, 172, 62, 173};
        // Each kernel takes the size at its own place in the list, 2 to 7, so the two runs of 63
        // read different sizes. All 16 turns are encoded, 96 launches, however soon the tree is
        // done.
        for (std::uint32_t i = 0; i < wideBuildMaxIters; ++i) {
            for (std::uint32_t k = 0; k < std::size(kernels); ++k) run(kernels[k], 2 + k);
        }
    } else {
        run(61, 1);
    }
    run(64, 8);
    run(65, 9);
    // Set before kernel 66; the launches before it run with what slot 0 had until then.
    stream.setThreadgroupMemoryLength(params.threadgroupMemoryLength, 0);
    run(66, 11);
    run(67, 12);
    if (params.compactionMetadata) run(68, 13);
    if (!d.isInstances()) {
        encodeCopyPPD(stream, d, build.resources, builderBufferOf(*build.destination));
    }
}

// ---- Others are written as they are

namespace {

// The kernels for one kind of structure. The first two of `levels` run for the nodes of a level,
// with prefix sums in between, and the third closes the level with a single thread.
struct OutputKernels {
    std::uint32_t start;
    std::array<std::uint32_t, 3> levels;
    std::uint32_t leaves, moreLeaves;
    std::uint32_t leavesPerGroup = 1;  ///< of the last one
};

OutputKernels kernelsOf(const BVHDescriptor& d) {
    const bool isMoving = d.isMotion();
    using K = BuilderKernels;
    // These numbers hold for a structure without geometries. encodeLeaves launches `moreLeaves` in
    // any case, even where it stays 0.
    OutputKernels kernels{K::beginOutput, {24, 26, K::endOutputLevel}, 2, 0};
    if (isMoving) kernels.levels = {112, 113, K::endOutputLevelInMotion};
    if (d.isInstances()) {
        // Type 2 takes kernel 12, or 14 with motion and transform type 1. A type beyond the table
        // keeps the default.
        constexpr std::uint32_t leaves[] = {9, 10, 12, 11, 13}, afterComponents = 2;
        if (isMoving) kernels.start = K::beginOutputInMotion;
        if (d.instanceDescriptorType < std::size(leaves)) {
            kernels.leaves = leaves[d.instanceDescriptorType];
        }
        if (isMoving && d.motionTransformType == 1) kernels.leaves += afterComponents;
        if (isMoving) kernels.moreLeaves = 102;
        return kernels;
    }
    constexpr std::uint32_t forMotion = 102;  // the same kernels once more
    if (d.geometryCount == 0) return kernels;
    if (d.isTriangles()) {
        kernels.leaves = d.hasTrianglePairs() ? 4 : 2;
        kernels.moreLeaves = 1;
        kernels.leavesPerGroup = 8;
    } else {
        kernels.leaves = d.leafClass() == BVHLeafClass::boundingBoxes ? 6 : 8;
    }
    if (isMoving) {
        // Both numbers move together: triangle pairs in motion go from 4 and 1 to 106 and 103.
        kernels.leaves += forMotion;
        kernels.moreLeaves += forMotion;
    }
    return kernels;
}

/// Of the kernel that writes the rest of the leaves.
std::uint32_t leafMemory(const BuilderStream& stream, const BVHDescriptor& d,
                         const HardwareFormatParams& params, std::uint32_t leavesPerGroup) {
    constexpr std::uint32_t tables[] = {800, 1440, 1120, 1440}, least = 224;
    // Only triangles put several leaves in a threadgroup; the others need no memory here.
    if (leavesPerGroup < 2) return 0;
    const std::uint32_t most = d.maxPrimitivesPerInnerNode;
    const auto slots = d.isMotion() && d.isInstances() ? roundUp(20 * most, 16) : 16 * most;
    std::uint32_t bytes = least;
    if (params.primLeafEncodingMode == 2) {
        bytes = std::max(36 * most, least);
    } else if (params.primLeafEncodingMode == 1) {
        // Structures in motion use the third entry whatever the deduplication; otherwise its value
        // is the index and must be below 4.
        bytes = std::max(tables[d.isMotion() ? 2 : params.vertexDeduplication] + slots, least);
    }
    bytes *= 2;
    if (!d.isInstances() && params.qtbEnabled && stream.generation >= 2) {
        // Compared after the doubling, because this need is not doubled. With mode 2 and 8
        // primitives, 288 becomes 576; if this branch applies in generation 5, 128 + 2240 = 2368
        // wins.
        bytes = std::max(bytes, slots + (stream.generation >= 5 ? 2240 : 2048));
    }
    // Memory for each leaf that a SIMD-group works on: with 32 threads and 8 to a leaf, four times
    // 2368 is 9472 bytes.
    return roundUp(simdGroup / leavesPerGroup * bytes, 16);
}

/// For programs that look at instances: how they are described.
std::uint8_t instanceLeafOf(const BVHDescriptor& d) {
    // The table skips 4, which is what type 2 becomes with motion and transform type 1: 3 + 1. 0
    // means that there is nothing to tell.
    constexpr std::uint8_t leaves[] = {1, 2, 3, 5, 6};
    if (!d.isInstances() || d.instanceDescriptorType >= std::size(leaves)) return 0;
    return leaves[d.instanceDescriptorType] + (d.isMotion() && d.motionTransformType == 1);
}

/// How a refit finds its way: the header, and as many words of the order as it says.
void encodeRefitOrder(BuilderStream& stream, const TopDownBuild& build,
                      const BuilderBuffer& destination) {
    constexpr std::uint32_t headerWords = 68, word = 4;
    constexpr std::uint64_t countInHeader = 256;
    // This is the address of the header field, not of the end itself. The copies read the offset
    // when they run, so the field must be written by then.
    const auto end = destination.gpuAddress + offsetof(BVHHeader, instancesEnd);
    const auto noOffset = stream.allocateInline(sizeof(std::uint64_t), false).gpuAddress;
    encodeStridedCopy(stream, {build.refitHeader.gpuAddress, noOffset, word, headerWords, word,
                               destination.gpuAddress, end, word});
    // The order follows directly behind the 272 bytes of the header. Its length is read on the GPU
    // from byte 256 of that header.
    encodeCountedStridedCopy(stream,
                             {build.refitOrder.gpuAddress, noOffset, word, 0, word,
                              destination.gpuAddress + headerWords * word, end, word},
                             {build.refitHeader.gpuAddress + countInHeader, 8});
}

constexpr std::uint32_t treeSlot = 5;  ///< the structure that is written

/// Threads whose number the build has counted by then.
enum OutputCounter : std::uint64_t { ofMoreLeaves = 12, ofLeaves = 16, ofNodes = 28 };
void runCounted(BuilderStream& stream, const TopDownBuild& build, std::uint32_t kernel,
                OutputCounter count, const BuilderStream::ThreadRule& rule) {
    stream.dispatchWithIndirectThreadCountExtended({kernel, build.descriptor.isInstances()},
                                                   {build.counters.gpuAddress + count}, {}, rule);
}

void encodeLevels(BuilderStream& stream, const TopDownBuild& build, const OutputKernels& kernels) {
    constexpr std::uint32_t levelSlot = 7, levelsSlot = 8, childBits = 3;
    const auto& d = build.descriptor;
    // At least 1, so that the root is counted even if the descriptor promises no inner nodes.
    const auto mostNodes = std::uint32_t(std::max<std::uint64_t>(d.maxInnerNodeCount(), 1));
    for (std::uint32_t level = 0; level < d.maxDepth; ++level) {
        stream.bindValue(levelSlot, level);
        stream.bindValue(levelsSlot, d.maxDepth);
        runCounted(stream, build, kernels.levels[0], ofNodes, {1, 1, 1});
        // Upper bound for the nodes of this level, as each has at most eight children. With 1000
        // nodes, levels 0 to 3 allow 1, 8, 64 and 512, and deeper ones 1000. The comparison also
        // keeps the shift below 32 bits.
        const auto nodes = level < std::log2(mostNodes) / childBits
                               ? std::uint32_t(1) << (childBits * level)
                               : mostNodes;
        for (std::size_t i = 0; i < build.sums.size(); ++i) {
            // The true number comes from the counter; `nodes` is only the bound. The sums must lie
            // between the two passes, as the second works with what they make of the first.
            encodePrefixSum(stream, build.sums[i], build.sumScratch[i],
                            build.counters.from(ofNodes), nodes);
        }
        runCounted(stream, build, kernels.levels[1], ofNodes, {});
        stream.bind(treeSlot, builderBufferOf(*build.destination));
        // The next turn reads the same node counter, so the next level's count must stand in it
        // once this one is closed.
        stream.runThreads({kernels.levels[2], d.isInstances()}, 1, 1);
    }
}

void encodeLeaves(BuilderStream& stream, const TopDownBuild& build, const OutputKernels& kernels,
                  HardwareFormatParams& params) {
    constexpr std::uint32_t tablesSlot = 10;
    const auto& d = build.descriptor;
    const auto destination = builderBufferOf(*build.destination);
    if (!d.isInstances() && params.qtbEnabled) {
        // There may be no tables for this generation, and then the slot is left alone.
        if (auto* const tables = stream.device.nodeTables->buffer(stream.generation)) {
            stream.bindAddress(tablesSlot, tables->gpuAddress());
        }
    }
    if (d.leafClass() == BVHLeafClass::curves) {
        encodeCopyControlPoints(stream, d, build.resources, destination);
    }
    stream.bind(treeSlot, destination);
    runCounted(stream, build, kernels.leaves, ofLeaves, {});
    // Written into the record that is bound for the kernels, so that they are told the same length
    // that is set below. It must fit in 16 bits.
    params.secondThreadgroupMemory =
        std::uint16_t(leafMemory(stream, d, params, kernels.leavesPerGroup));
    stream.setThreadgroupMemoryLength(params.secondThreadgroupMemory, 0);
    runCounted(stream, build, kernels.moreLeaves, ofMoreLeaves,
               {1, kernels.leavesPerGroup, kernels.leavesPerGroup});
}

/// What the application keeps with primitives, and how much of it each geometry has.
void encodePrimitiveData(BuilderStream& stream, const TopDownBuild& build,
                         const BuilderBuffer& destination) {
    encodeCopyPPD(stream, build.descriptor, build.resources, destination);
    const auto noOffset = stream.allocateInline(sizeof(std::uint64_t), false).gpuAddress;
    // Takes the data stride out of each geometry's record and packs them one after another
    // directly behind the contents, whose offset is in the header.
    encodeStridedCopy(
        stream, {build.resources.gpuAddress + offsetof(BVHGeometryRecord, dataStride), noOffset,
                 sizeof(BVHGeometryRecord), build.descriptor.geometryCount, sizeof(BVHGeometry),
                 destination.gpuAddress + sizeof(BVHContents),
                 destination.gpuAddress + offsetof(BVHHeader, contents), sizeof(BVHGeometry)});
}

}  // namespace

void encodeEncodeRiaBvh(BuilderStream& stream, const TopDownBuild& build) {
    constexpr std::uint32_t formatSlot = 6, finish = 182;
    const auto& d = build.descriptor;
    // Refers to the record in memory that the GPU reads, so changes made here and in encodeLeaves
    // need no further copy.
    auto& params = *reinterpret_cast<HardwareFormatParams*>(build.output.cpuAddress);
    const auto kernels = kernelsOf(d);
    params.instanceLeaf = instanceLeafOf(d);
    stream.bind(formatSlot, build.output);
    stream.setThreadgroupMemoryLength(0, 0);
    stream.runThreads({kernels.start, d.isInstances()}, 1, 1);
    encodeLevels(stream, build, kernels);
    encodeLeaves(stream, build, kernels, params);

    const auto destination = builderBufferOf(*build.destination);
    if (d.isInstances()) {
        encodeCopyMotionTransforms(stream, d, destination);
    } else {
        encodePrimitiveData(stream, build, destination);
    }
    // Comes after levels and leaves, since it appends at an offset taken from the finished header.
    if (d.isRefittable()) encodeRefitOrder(stream, build, destination);
    stream.bind(treeSlot, destination);
    stream.runThreads(finish, 1, 1);
}

}  // namespace Zarn
