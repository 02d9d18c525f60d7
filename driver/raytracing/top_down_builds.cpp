/*
 * Encodes a whole top-down build from its descriptor. After setup, instances and triangle pairing,
 * the settings are worked out on the CPU and bound, the primitives get their boxes, and a fixed
 * number of rounds cuts them, with launch sizes that lie in GPU memory. The result then goes to
 * one of two encoders, for wide structures or for the others. The settings are shared by all
 * rounds and change once on the way, when primitives are no longer split, so they are bound again
 * there.
 */
#include "driver/raytracing/top_down_builds.h"

#include <algorithm>
#include <cstdio>

#include "driver/common/bits.h"
#include "driver/raytracing/build_preparation.h"

namespace Zarn {
namespace {

constexpr std::uint32_t bindingsSlot = 0, settingsSlot = 1, iterationSlot = 2, instanceSlot = 6;
constexpr std::uint32_t singlePassThreadgroupSize = 512;

using BuildFlag = GBVHBuildFlags;
using SplitFlag = GBVHSplitFlags;

bool hasMotionSegments(const BVHDescriptor& d) {
    return !d.isInstances() && d.motionKeyframeCount >= 2;
}

/// More primitives than may lie under one of the lowest nodes.
bool exceedsInnerLimit(const BVHDescriptor& d) {
    // A limit of 0 means none, and wide structures are not limited at all.
    return !d.isWide() && d.maxPrimitivesPerInnerNode != 0 &&
           d.referenceCount() > d.maxPrimitivesPerInnerNode;
}

GBVHSettings settingsOf(const BVHDescriptor& d) {
    const bool isLimited = exceedsInnerLimit(d);
    const auto& cost = d.getSAHLeafCost();
    GBVHSettings s;
    s.geometryCount = d.geometryCount;
    s.primitiveCount = d.primitiveCount;
    s.minOverlap = 1e-5f;
    s.traversalCost = cost.traversal;
    s.primitiveCost = cost.primitive;
    s.temporalSplitBias = 1.25f;
    // A tree that cuts in two has one inner node fewer than leaves: 1000 references with at least
    // 4 to a leaf give at most 250 leaves and 249 inner nodes.
    s.maxInnerNodes = std::uint32_t(
        d.isWide() ? divideUp<std::uint64_t>(d.referenceCount(), d.minPrimitivesPerLeaf) - 1
                   : d.maxInnerNodeCount());
    s.maxLeafNodes = std::uint32_t(d.topDownLeafNodeCapacity());
    s.maxReferences = std::uint32_t(d.referenceCount());
    s.maxTemporalReferences = std::uint32_t(temporalReferenceCount(d));
    s.branchingFactor = d.isWide() ? 2 : BVHDescriptor::treeWidth;
    s.branchingFactorLog2 = std::uint16_t(floorLog2(s.branchingFactor));
    s.iterationCount = std::uint8_t(iterationCount(d));
    s.buildFlags = BuildFlag{}
                       .set<BuildFlag::LimitsInnerNodes>(isLimited)
                       .set<BuildFlag::MotionSegments>(hasMotionSegments(d))
                       .set<BuildFlag::Batched>(d.primitiveCount >= d.fewestBatched)
                       .set<BuildFlag::Motion>(d.isMotion())
                       .set<BuildFlag::MotionPrimitives>(d.flags.get<BVHFlags::MotionPrimitives>())
                       .set<BuildFlag::MovingInstances>(d.instanceShift && hasMotionSegments(d));
    s.splitFlags = SplitFlag{}
                       .set<SplitFlag::TriangleLeafMode>(d.triangleLeafMode)
                       .set<SplitFlag::SpatialSplits>(d.useSpatialSplits())
                       .set<SplitFlag::SeparatesTemporalSplits>()
                       .set<SplitFlag::FixedPrimitives>(!d.isRefittable() && !d.isInstances())
                       .set<SplitFlag::DeterministicWide>(s.branchingFactor == 8);
    s.motionKeyframeCount = d.motionKeyframeCount;
    s.motionStartTime = d.motionStartTime;
    s.motionEndTime = d.motionEndTime;
    s.maxNodes = s.maxLeafNodes + s.maxInnerNodes;
    // The fewest bytes that hold the node count: 65,535 nodes need two, 65,536 need three, and
    // from 2^24 on it is four.
    s.nodeIndexBytes = s.maxNodes < 1 << 16 ? 2 : s.maxNodes < 1 << 24 ? 3 : 4;
    s.sizeClass = d.referenceClass(d.primitiveCount);
    // In a limited tree the rounds split by the bounds of the lowest inner nodes, and
    // limitInnerNodes follows them. The least is never below two smallest leaves: with 2 per leaf
    // and 3 per inner node it is 4.
    s.splitMinPrimitives =
        isLimited ? std::max<std::uint16_t>(2 * d.minPrimitivesPerLeaf, d.minPrimitivesPerInnerNode)
                  : d.minPrimitivesPerLeaf;
    s.splitMaxPrimitives = isLimited ? d.maxPrimitivesPerInnerNode : d.maxPrimitivesPerLeaf;
    s.maxInnerNodePrimitives = d.isWide() ? 0 : d.maxPrimitivesPerInnerNode;
    s.instanceShift = d.instanceShift;
    s.minLeafPrimitives = d.minPrimitivesPerLeaf;
    s.maxLeafPrimitives = d.maxPrimitivesPerLeaf;
    s.batchSize = d.batchSize();
    s.singlePassThreadgroupSize = singlePassThreadgroupSize;
    return s;
}

// ---- Before the first cut

void encodeSetup(BuilderStream& stream, const TopDownBuild& build) {
    constexpr auto setUp = BuilderKernels::setUpBuild;
    stream.bindValue(0, std::uint64_t(6));
    stream.bindAddress(1, build.setup);
    stream.runThreads(setUp, simdGroup, stream.maximumThreads(setUp));
}

void encodeInstances(BuilderStream& stream, const TopDownBuild& build) {
    // Not in rising order: type 2 takes kernel 19 and type 3 kernel 18. With motion and transform
    // type 1, type 2 moves on to 21.
    constexpr std::uint32_t kernels[] = {16, 17, 19, 18, 20};  // by type of their descriptors
    constexpr std::uint32_t afterComponents = 2;               // the form for such transforms
    const auto& d = build.descriptor;
    if (!d.isInstances() || d.instanceCount == 0 ||
        d.instanceDescriptorType >= std::size(kernels)) {
        return;
    }
    auto kernel = kernels[d.instanceDescriptorType];
    if (d.isMotion() && d.motionTransformType == 1) kernel += afterComponents;
    // Only a message; the build goes on with the kernel already chosen.
    if (!d.isMotion() && d.motionTransformType != 0) {
        std::fputs("Zarn: Motion transform type is not respected for this leaf type\n", stderr);
    }
    stream.bind(instanceSlot, build.instanceParams);
    stream.runThreads(kernel, d.instanceCount, simdGroup);
}

/// Boxes of all primitives, then what belongs together.
void encodePrimitives(BuilderStream& stream, const BVHDescriptor& d) {
    constexpr std::uint32_t mostThreads = 1024;
    constexpr std::uint32_t kinds = 3, boxesOfPrimitives = 156, placesOfPrimitives = 161,
                            boxesOfInstances = 159, placesOfInstances = 164;
    const auto count = d.primitiveCount;
    if (count == 0) return;
    // The remainder keeps the kernel number within the three that exist for primitives.
    const auto kind = std::uint32_t(d.geometryKind) % kinds;
    const bool isMoving = d.isMotion();
    // Adding 31 before rounding down fills the last SIMD-group: with groups of 32, 100 primitives
    // give 131 and then 128 threads. 5000 primitives stop at 1024 threads in 5 threadgroups. The
    // sum has 64 bits, so a count near 2^32 does not wrap.
    const auto threads = std::uint32_t(std::min<std::uint64_t>(count + 31ull, mostThreads));
    const auto simdGroups = threads / simdGroup;
    const auto pass = [&](std::uint32_t kernel, std::uint32_t memorySlot, std::uint32_t words) {
        // Each SIMD-group of the threadgroup gets its own `words` words; four of them with 6 words
        // take 96 bytes.
        stream.setThreadgroupMemoryLength(roundUp(4 * words * simdGroups, 16), memorySlot);
        stream.runThreadgroups(kernel, divideUp(count, mostThreads), roundDown(threads, simdGroup));
    };
    pass(d.isInstances() ? boxesOfInstances + isMoving : boxesOfPrimitives + kind, 4, 1);
    pass(d.isInstances() ? placesOfInstances + isMoving : placesOfPrimitives + kind, 5,
         isMoving ? 14 : 6);
}

// ---- Cuts

/// Launches of a round, whose sizes earlier ones write. Each kernel has a form for motion behind
/// it.
class Rounds {
public:
    Rounds(BuilderStream& stream, const TopDownBuild& build, const GBVHSettings& settings)
        : _stream(stream), _settings(settings), _isMoving(build.descriptor.isMotion()) {
        // The addresses of the launch sizes are read on the CPU, so the bindings record must be
        // filled in before this object is made.
        GBVHBindings bindings;
        std::memcpy(&bindings, build.bindings.cpuAddress, sizeof bindings);
        _sizes = bindings.passSizes.address;
        _finalSize = bindings.finalSizes.address;
    }

    void encode(std::uint32_t passes) {
        for (std::uint32_t pass = 0; pass < passes; ++pass) encodePass();
    }
    void limitInnerNodes() { run(154, 5, _isMoving); }
    void finish() { _stream.runFromMemory(166 + _isMoving, _finalSize); }

private:
    void run(std::uint32_t kernel, std::uint32_t size, bool isMoving) {
        // `size` is an index into the row of launch sizes, not a number of threads.
        _stream.runFromMemory(kernel + isMoving, _sizes + size * sizeof(BVHLaunchSize));
    }
    void encodePass() {
        const bool isBatched = _settings.buildFlags.get<BuildFlag::Batched>();
        const bool splits = _settings.splitFlags.get<SplitFlag::SpatialSplits>();
        const bool cutsTime = _settings.buildFlags.get<BuildFlag::MotionSegments>();
        // Without batches only 140 and 168 run. A batched build without motion that splits
        // primitives runs 142, 140, 143, 149, 145, 147, 168. The order matters, since earlier
        // launches write the sizes of later ones.
        if (isBatched) run(142, 2, false);
        run(140, 0, _isMoving);
        if (isBatched) {
            run(143, 3, _isMoving);
            if (splits) run(149, 4, false);
            if (cutsTime) run(150, 4, false);
            run(145, 3, _isMoving);
            if (splits || cutsTime) run(147, 3, _isMoving);
        }
        run(168, 1, _isMoving);
    }

    BuilderStream& _stream;
    // A reference, not a copy: encodeRounds clears SpatialSplits in this very object, and the
    // passes after that must leave out the kernels for splits.
    const GBVHSettings& _settings;
    const bool _isMoving;
    std::uint64_t _sizes, _finalSize;
};

void setRoundMemory(BuilderStream& stream, const BVHDescriptor& d) {
    stream.setThreadgroupMemoryLength(1728, 6);
    stream.setThreadgroupMemoryLength(d.useSpatialSplits() ? 384 : 0, 7);
    stream.setThreadgroupMemoryLength(d.isMotion() ? 2112 : 0, 8);
    stream.setThreadgroupMemoryLength(d.isMotion() ? 144 : 80, 9);
}

/// Primitives are only cut themselves in the first rounds.
std::uint32_t roundsWithSplits(const GBVHSettings& settings) {
    constexpr std::uint32_t most = 16;
    // Half the rounds, but no more than 16 levels of cutting in two, and at least one round. With
    // 32 rounds and a factor of 2 that is 16; with 12 rounds and a factor of 8 it is min(6, 5), so
    // 5.
    return std::max(1u, std::min<std::uint32_t>(settings.iterationCount / 2,
                                                most / settings.branchingFactorLog2));
}

void encodeRounds(BuilderStream& stream, const TopDownBuild& build, GBVHSettings& settings) {
    const auto& d = build.descriptor;
    const bool isLimited = settings.buildFlags.get<BuildFlag::LimitsInnerNodes>();
    // A limited tree gives up one round for limitInnerNodes: of 10 iterations, 9 are encoded as
    // rounds.
    const std::uint16_t rounds = settings.iterationCount - isLimited, passes = d.isWide() ? 1 : 3;
    setRoundMemory(stream, d);
    stream.bindValue(iterationSlot, std::array<std::uint16_t, 4>{rounds, passes, 0, 0});
    Rounds launches(stream, build, settings);
    for (std::uint32_t i = 0; i < rounds; ++i) {
        // Happens at most once, because the flag it tests is cleared inside. Flag, threadgroup
        // memory and bound settings change together, so that the kernels and encodePass agree on
        // whether there are splits.
        if (settings.splitFlags.get<SplitFlag::SpatialSplits>() &&
            i >= roundsWithSplits(settings)) {
            settings.splitFlags.set<SplitFlag::SpatialSplits>(0);
            stream.setThreadgroupMemoryLength(0, 7);
            stream.bindValue(settingsSlot, settings);
        }
        launches.encode(passes);
    }
    if (isLimited) {
        // One byte for each thread of a SIMD-group and each primitive that a leaf may hold.
        stream.setThreadgroupMemoryLength(simdGroup * d.maxPrimitivesPerLeaf, 10);
        launches.limitInnerNodes();
    }
    launches.finish();
}

}  // namespace

std::uint32_t iterationCount(const BVHDescriptor& d) {
    constexpr std::uint64_t most = 32;
    if (!d.isWide()) return d.maxDepth;
    // Cuts are seldom even, so there are 7/4 as many rounds as a balanced tree has levels. 1000
    // references have 11 levels, and 77/4 rounds up to 20. From 65,537 references on the result
    // stays at 32.
    const std::uint64_t levels = ceilLog2(temporalReferenceCount(d)) + 1;
    return std::uint32_t(std::min(most, divideUp<std::uint64_t>(7 * levels, 4)));
}

void encodeTopDownBuild(BuilderStream& stream, const TopDownBuild& build) {
    constexpr std::uint32_t begin = 151;
    const auto& d = build.descriptor;
    encodeSetup(stream, build);
    encodeInstances(stream, build);
    encodeTrianglePairingForBvh(stream, d, build.resources, build.pairing);

    auto settings = settingsOf(d);
    // Must come after encodeSetup, which uses slots 0 and 1 for values of its own; the settings
    // below take slot 1 for the same reason.
    stream.bind(bindingsSlot, build.bindings);
    const auto simdGroups = singlePassThreadgroupSize / simdGroup;
    // One word for each SIMD-group in a threadgroup of 512 threads. The settings tell the kernels
    // the same size, so both must use the one constant.
    for (const auto slot : {2, 3}) stream.setThreadgroupMemoryLength(4 * simdGroups, slot);
    stream.bindValue(settingsSlot, settings);
    // One thread for each child place of each inner node that there may be.
    stream.runThreads(BuilderKernels::clearNodes, d.maxInnerNodeCount() * BVHDescriptor::treeWidth,
                      simdGroup);
    encodePrimitives(stream, d);
    for (const auto slot : {0, 1}) stream.setThreadgroupMemoryLength(128, slot);
    stream.runThreadgroups(begin, 1, 64);
    encodeRounds(stream, build, settings);

    if (d.isWide()) {
        encodeBuildSAHAwareBVH8(stream, build);
    } else {
        encodeEncodeRiaBvh(stream, build);
    }
}

}  // namespace Zarn
