/*
 * Encodes the compute work that builds bounding volume hierarchies on the GPU. Small builds run
 * one after another or share a grouped launch, while medium builds go through a longer chain of
 * kernels. Both begin by pairing triangles and end in the same closing steps. The CPU reads a
 * build's parameter block to choose kernels and repetitions, and the kernels get the same block
 * bound. Many launches take their size from GPU memory, so the order of the kernels matters.
 */
#include "driver/raytracing/bottom_up_builds.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/raytracing/build_preparation.h"

namespace Zarn {
namespace {

constexpr std::uint32_t writeMetadata = 75, writeNodes = 76;

// Read while encoding, so the block must be filled in before any of the functions below is called.
const BVHSmallBuildParams& paramsOf(const SmallBuild& build) {
    return *reinterpret_cast<const BVHSmallBuildParams*>(build.params.cpuAddress);
}

std::uint64_t launchSize(const SmallBuild& build, std::uint32_t number) {
    return paramsOf(build).launchSizes.address + number * sizeof(BVHLaunchSize);
}

void pairTriangles(BuilderStream& stream, const SmallBuild& build) {
    encodeTrianglePairingForBvh(stream, build.descriptor, build.resources, build.pairing);
}

/// What small and medium builds end with.
void finish(BuilderStream& stream, const SmallBuild& build) {
    const auto& params = paramsOf(build);
    stream.setThreadgroupMemoryLength(params.threadgroupMemoryLength, 0);
    stream.runFromMemory(writeNodes, launchSize(build, 0));
    // Launch sizes 0 and 1 are reserved for these closing kernels; the second is used just when
    // metadata for compaction is wanted.
    if (params.compactionMetadata) stream.runFromMemory(writeMetadata, launchSize(build, 1));
    if (build.descriptor.isInstances()) return;
    encodeCopyPPD(stream, build.descriptor, build.resources, builderBufferOf(*build.destination));
}

void encodeOneByOne(BuilderStream& stream, std::span<const SmallBuild> builds) {
    for (const auto& build : builds) {
        // The first build stays in the current substream; each later one opens its own.
        if (&build != builds.data()) stream.encoder.nextVirtualSubstream();
        pairTriangles(stream, build);
        stream.bind(paramsSlot, build.params);
        // The kernels for the index width classes follow one another, so the class is added to the
        // first.
        stream.runThreadgroups(BuilderKernels::buildSmall + paramsOf(build).indexWidthClass, 1,
                               512);
        finish(stream, build);
    }
}

}  // namespace

/// All builds share one launch, which waits for their triangles; then each goes on by itself.
void encodeBuildSmallBVHs(BuilderStream& stream, std::span<const SmallBuild> builds,
                          std::uint32_t group) {
    constexpr std::uint32_t oneByOne = 4;
    // A lone build has nothing to share a launch with, and an empty span encodes nothing at all.
    if (group == oneByOne || builds.size() < 2) return encodeOneByOne(stream, builds);

    auto& encoder = stream.encoder;
    const auto first = encoder.nextVirtualSubstream();
    // Entry i holds the GPU address of build i's parameters; this is how the shared launch reaches
    // them all.
    const auto table =
        stream.BuilderBufferForPrivateAllocation(builds.size() * sizeof(std::uint64_t), true);
    for (std::size_t i = 0; i < builds.size(); ++i) {
        std::memcpy(table.cpuAddress + i * sizeof(std::uint64_t), &builds[i].params.gpuAddress,
                    sizeof(std::uint64_t));
        // Build 0 uses the substream opened above. Three builds thus fill three substreams, and
        // the shared launch gets the fourth.
        if (i != 0) encoder.nextVirtualSubstream();
        pairTriangles(stream, builds[i]);
    }
    const auto together = encoder.nextVirtualSubstream();
    // The shared launch reads what the pairing leaves, so it waits for the substreams of all
    // builds.
    for (auto earlier = first; earlier < together; ++earlier) {
        encoder.waitForVirtualSubstream(earlier);
    }
    stream.bindValue(paramsSlot,
                     BVHGroupedBuild{table.gpuAddress, std::uint32_t(builds.size()), 0});
    // One threadgroup for each build.
    stream.runThreadgroups(BuilderKernels::buildSmallGroup + group, builds.size(), 512);
    for (const auto& build : builds) {
        encoder.nextVirtualSubstream();
        // Waits for the shared launch but not for the other builds, whose closing steps may
        // overlap with this one.
        encoder.waitForVirtualSubstream(together);
        // The slot still holds the grouped parameters, while the closing kernels expect those of a
        // single build.
        stream.bind(paramsSlot, build.params);
        finish(stream, build);
    }
}

// ---- Medium builds

namespace {

/// Places of sizes that earlier kernels leave for later ones.
enum Size : std::uint32_t {
    // The numbers are places in the array of launch sizes, not the order of use. They start at 2
    // because finish uses 0 and 1.
    sizeOfCuts = 3,
    sizeOfCounts = 4,
    sizeOfSums = 5,
    sizeOfParts = 7,
    sizeOfOrder = 6,
    sizeOfFirstBins = 2,
    sizeOfPartitions = 9,
    sizeOfPartitionBoxes = 10,
    sizeOfJoins = 11,
    sizeOfTopTree = 12,
    sizeOfPartitionTrees = 13,
};

/// The keys that order primitives along a curve, eight bits at a time.
void encodeSort(BuilderStream& stream, std::uint32_t count) {
    // Four passes of eight bits cover 32-bit keys, and eight bits give 256 digits. For 5000 keys,
    // 3 groups count and move.
    constexpr std::uint32_t countDigits = 80, sumDigits = 81, moveKeys = 82, passes = 4;
    constexpr std::uint32_t threads = 1024, keysPerGroup = 2048, digits = 256;
    const auto groups = divideUp(count, keysPerGroup);
    stream.bind(8, stream.copyOf(std::array<std::uint32_t, 4>{count, 0, groups, 0}, true));
    // Each pass counts digits, sums the counts and then moves the keys; the next pass works on the
    // order that this one leaves.
    for (std::uint32_t pass = 0; pass < passes; ++pass) {
        stream.bindValue(9, pass);
        stream.runThreadgroups(countDigits, groups, threads);
        stream.runThreadgroups(sumDigits, digits, threads);
        stream.runThreadgroups(moveKeys, groups, threads);
    }
}

}  // namespace

void encodeBuildMediumBVH(BuilderStream& stream, const MediumBuild& build) {
    const auto& d = build.descriptor;
    const auto& params = paramsOf(build);
    const auto count = d.primitiveCount;
    const bool bins = d.flags.get<BVHFlags::BinnedSAH>(), sorts = d.flags.get<BVHFlags::Sort>();
    const auto fromMemory = [&](std::uint32_t kernel, Size size) {
        stream.runFromMemory(kernel, launchSize(build, size));
    };
    pairTriangles(stream, build);
    stream.bind(paramsSlot, build.params);
    // Binning without sorting takes the iterative path. With sorting, or without binning, the
    // shorter path below is used, and all paths meet again at kernel 78.
    const bool bySurface = bins && !sorts;
    // One group per 1024 primitives, but at least 4: 4096 primitives give 4 groups, 5000 give 5.
    stream.runThreadgroups(BuilderKernels::beginMediumBuild,
                           bySurface ? std::max(divideUp(count, 1024), 4u) : 4, 32);
    // Rounded up to whole threadgroups: 5000 primitives run as 5120 threads.
    stream.runThreads(79, roundUp<std::uint64_t>(count, 256), 256);
    if (bySurface) {
        stream.runThreads(91, roundUp<std::uint64_t>(count, 1024), 1024);
        fromMemory(92, sizeOfFirstBins);
        // The number of rounds is fixed while encoding; how much each kernel does comes from
        // memory.
        for (std::uint32_t i = 0; i < params.batchIterationCount; ++i) {
            // The first round follows directly on kernel 92 and so skips this step.
            if (i != 0) fromMemory(87, sizeOfCounts);
            fromMemory(86, sizeOfCuts);
            fromMemory(88, sizeOfSums);
            fromMemory(90, sizeOfOrder);
            fromMemory(89, sizeOfParts);
        }
        fromMemory(95, sizeOfPartitionBoxes);
        fromMemory(94, sizeOfPartitions);
    } else {
        if (sorts) encodeSort(stream, count);
        stream.runThreadgroups(83, 1, 1024);
        if (bins) {
            fromMemory(93, sizeOfCuts);
            stream.runThreadgroups(94, 1, 1024);
        } else {
            fromMemory(84, sizeOfPartitions);
        }
    }
    fromMemory(78, sizeOfPartitionTrees);
    // The kernel of small builds serves here too, but with its launch size taken from memory.
    fromMemory(BuilderKernels::buildSmall + params.indexWidthClass, sizeOfTopTree);
    fromMemory(85, sizeOfJoins);
    finish(stream, build);
}

}  // namespace Zarn
