/// What the kernels of top-down builds are told.
#include <algorithm>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/raytracing/build_resources.h"
#include "driver/raytracing/build_rules.h"
#include "driver/raytracing/node_tables.h"
#include "driver/raytracing/top_down_builds.h"

namespace Zarn {
namespace {

using TopDownScratch = ScratchEntries<TopDownScratchInfo>;

// Sizes worked out once from the descriptor, so that bindingsOf and wideBuildParams give the
// kernels the same lengths. `moving` is `references` multiplied for motion, and equal to it for
// instances and for primitives with fewer than two keyframes.
struct Counts {
    // For wide builds, `inner` is that of a binary tree whose leaves are as small as allowed: 1000
    // references with at least 4 per leaf make 250 leaves and so 249 inner nodes. Other builds
    // take the descriptor's own limit.
    explicit Counts(const BVHDescriptor& d)
        : references(d.referenceCount()),
          moving(temporalReferenceCount(d)),
          leaves(d.topDownLeafNodeCapacity()),
          inner(d.isWide() ? divideUp<std::uint64_t>(references, d.minPrimitivesPerLeaf) - 1
                           : d.maxInnerNodeCount()) {
        // Small builds leave both batch counts at 0, so bindingsOf gives their batch work, bins
        // and splits a length of 0. The test takes primitives, but the batches below are counted
        // from references with motion.
        if (d.primitiveCount < d.fewestBatched) return;
        batches = divideUp<std::uint64_t>(moving, d.batchSize());
        // Two ends to a batch, and at least one pair even where there are no references: 2500
        // references in batches of 1000 make 3 batches and 6 ends.
        batchEnds = std::max<std::uint64_t>(2, 2 * batches);
    }
    // Members are initialised in the order of their declaration, and `inner` is computed from
    // `references`, which must therefore stay in front of it.
    std::uint64_t references, moving, leaves, inner;
    std::uint64_t batches = 0, batchEnds = 0;
};

// Lengths come from two places: from `counts` where the number of elements is known here, and
// through scratch.counted from the layout of the scratch memory. Both must describe the same
// build, or kernels get lengths that do not fit the memory behind the addresses.
GBVHBindings bindingsOf(const BVHDescriptor& d, const TopDownScratch& scratch, const Counts& counts,
                        std::uint64_t pairCounts, std::uint64_t geometries) {
    constexpr std::uint64_t leafBytes = 72, movingLeafBytes = 136;
    GBVHBindings b;
    b.counters = scratch.address(TopDownArrays::counters);
    // One binding serves two purposes: indirect instance builds find their instance count there,
    // the others their pair counts.
    const auto counted =
        d.geometryKind == BVHGeometryKind::indirectInstances ? d.instanceCountAddress : pairCounts;
    // Without an address the binding keeps its default, rather than a null address with a length
    // that is not zero.
    if (counted) b.pairCounts = {counted, d.geometryCount};
    b.geometries = {geometries, d.geometryCount};
    b.references = {scratch.address(TopDownArrays::references), counts.references};
    b.order = scratch.counted(TopDownArrays::order, 4);
    b.nextOrder = scratch.counted(TopDownArrays::nextOrder, 4);
    b.leafWork = {scratch.address(TopDownArrays::leafWork), counts.leaves};
    b.batchWork = {scratch.address(TopDownArrays::batchWork), counts.batches};
    b.nextLeafWork = {scratch.address(TopDownArrays::nextLeafWork), counts.leaves};
    b.nextBatchWork = {scratch.address(TopDownArrays::nextBatchWork), counts.batches};
    b.bins = {scratch.address(TopDownArrays::bins), counts.batches};
    b.splits = {scratch.address(TopDownArrays::splits), counts.batchEnds};
    // The layout has this array just for some builds; a zero address means that it is missing, and
    // the binding stays at its default.
    if (scratch.address(TopDownArrays::spatialSplits))
        b.spatialSplits = {scratch.address(TopDownArrays::spatialSplits), counts.batchEnds};
    // This length is in bytes, unlike that of `leafWork`: 10 leaves take 720 bytes, or 1360 with
    // motion.
    b.leaves = {scratch.address(TopDownArrays::leaves),
                counts.leaves * (d.isMotion() ? movingLeafBytes : leafBytes)};
    b.nodes = scratch.counted(TopDownArrays::nodes);
    // One entry for each node, leaves and inner nodes together; wideBuildParams gives the same sum
    // as `allNodes`.
    b.parents = {scratch.address(TopDownArrays::parents), counts.leaves + counts.inner};
    b.finalSizes = {scratch.address(TopDownArrays::finalSizes), 4};
    // One sum for each block of 1024 references, the last of which may be partly filled: 3000
    // references need 3.
    b.blockSums = {scratch.address(TopDownArrays::blockSums),
                   divideUp<std::uint64_t>(counts.references, 1024)};
    b.sides = {scratch.address(TopDownArrays::sides), counts.moving};
    b.passSizes = {scratch.address(TopDownArrays::passSizes), 6};
    b.levelStarts = scratch.counted(TopDownArrays::levelStarts, 4);
    b.levelEnds = scratch.counted(TopDownArrays::levelEnds, 4);
    b.work = scratch.address(TopDownArrays::work);
    b.nextWork = scratch.address(TopDownArrays::nextWork);
    b.tree = scratch.counted(TopDownArrays::tree, 16);
    b.leafReferences = scratch.counted(TopDownArrays::leafReferences);
    b.children = scratch.counted(TopDownArrays::children);
    // What follows is bound for motion alone; other builds leave these fields at their defaults.
    if (!d.isMotion()) return b;
    b.motionBins = {scratch.address(TopDownArrays::motionBins), counts.batches};
    b.motionReferences = scratch.counted(TopDownArrays::motionReferences, 60);
    // Entries of the scratch layout by number instead of by name. They must follow when entries of
    // TopDownArrays move, and their order here is the order within `motionWork`.
    constexpr std::size_t work[] = {10, 11, 12, 13, 26};
    for (std::size_t i = 0; i < std::size(work); ++i) b.motionWork[i] = scratch.address(work[i]);
    return b;
}

/// Its address, wherever it comes from.
std::uint64_t instanceCountOf(BuilderStream& stream, const BVHDescriptor& d) {
    // Kernels read the count through an address in both cases. A count known now is first copied
    // into the stream, and each call makes a copy of its own.
    return d.instanceCountAddress ? d.instanceCountAddress
                                  : stream.copyOf(d.instanceCount).gpuAddress;
}

BuilderBuffer instanceParams(BuilderStream& stream, const BuildInputs& inputs,
                             std::uint64_t prepared) {
    const auto& d = inputs.descriptor;
    // Builds over primitives get an empty buffer, with no allocation in the stream.
    if (!d.isInstances()) return {};
    TopDownInstanceParams params;
    params.descriptors = d.instanceDescriptorAddress;
    params.childAddresses = inputs.instances.addresses.gpuAddress;
    params.childIndices = inputs.instances.indices.gpuAddress;
    params.motionTransforms = d.motionTransformAddress;
    params.prepared = prepared;
    // `count` is an address from which the kernel reads, while `mostInstances` is the descriptor's
    // plain number. The two may differ when the application supplies the address.
    params.count = instanceCountOf(stream, d);
    params.mostInstances = d.instanceCount;
    params.descriptorStride = std::uint32_t(d.instanceDescriptorStride);
    params.motionTransformStride = std::uint32_t(d.motionTransformStride);
    params.rowMajorTransforms = d.instanceTransformationMatrixLayout == 1;
    return stream.copyOf(params);
}

/// `moving`: behind each kind without motion comes the same with motion.
BVHLeafKind leafKind(const BVHDescriptor& d) {
    // Indexed by the value of the leaf class, so the order must be that of BVHLeafClass, and a new
    // class needs its entry here or the lookup runs past the end.
    constexpr BVHLeafKind kinds[] = {BVHLeafKind::instances, BVHLeafKind::triangles,
                                     BVHLeafKind::trianglePairs, BVHLeafKind::boxes,
                                     BVHLeafKind::curves};
    return BVHLeafKind(std::uint32_t(kinds[std::size_t(d.leafClass())]) + d.isMotion());
}

/// Of primitives with several keyframes.
template <class Params>
void describeMotion(Params& params, const BVHDescriptor& d) {
    // Instances and builds without geometry count as having one keyframe, whatever the descriptor
    // says. Below two keyframes nothing but `keyframes` is written, and the times and border modes
    // keep their defaults.
    const bool hasGeometry = !d.isInstances() && d.geometryCount != 0;
    params.keyframes = hasGeometry ? d.motionKeyframeCount : 1;
    if (params.keyframes < 2) return;
    params.motionCode = 64;
    params.startTime = d.motionStartTime;
    params.endTime = d.motionEndTime;
    params.startBorderMode = d.motionStartBorderMode;
    params.endBorderMode = d.motionEndBorderMode;
}

// ---- The two ways to a structure

BuilderBuffer hardwareFormatParams(BuilderStream& stream, const BuildInputs& inputs,
                                   const TopDownScratch& scratch, std::uint64_t geometries,
                                   std::uint64_t prepared) {
    const auto& d = inputs.descriptor;
    const bool isIndirect = d.geometryKind == BVHGeometryKind::indirectInstances;
    // Indirect builds have their counters in memory of the application, so their record ends just
    // before `transformCounter`. The others carry the counters in the tail of the record itself.
    constexpr auto withoutCounters = offsetof(HardwareFormatParams, transformCounter);
    // Allocated before the record is filled, because `instanceCounters` may have to hold addresses
    // inside this very buffer.
    const auto buffer = stream.BuilderBufferForPrivateAllocation(
        isIndirect ? withoutCounters : sizeof(HardwareFormatParams), false);
    const bool qtb = d.isQTBEnabled(), isCurves = d.leafClass() == BVHLeafClass::curves;
    // Instances never count as still, even without motion; this keeps `keepsOrder` and
    // `coarseCurves` off for them.
    const bool isStill = !d.isInstances() && d.motionKeyframeCount < 2;
    HardwareFormatParams p;
    p.counters = scratch.address(TopDownArrays::outputCounters);
    p.refitHeader = scratch.address(TopDownArrays::refitHeader);
    p.structureId = inputs.destination.accelerationStructureUniqueIdentifier();
    p.destinationBytes = inputs.destination.size();
    p.transformCount = d.motionTransformCount;
    p.geometries = geometries;
    describeMotion(p, d);
    p.one148 = p.one15C = 1;
    p.leafBytes = leafBytes(d);
    p.leafKind = std::uint32_t(leafKind(d));
    p.isPrimitives = !d.isInstances() && d.geometryCount != 0;
    p.primitiveDataSize = d.primitiveDataSize;
    // A control point takes 16 bytes in each keyframe, and a keyframe count of 0 is taken as 1:
    // 100 points make 1600 bytes when still and 4800 with 3 keyframes. The cast comes first so
    // that the product is formed in 64 bits.
    if (isCurves) {
        p.controlPointBytes =
            std::uint64_t(std::max(d.motionKeyframeCount, 1u)) * d.controlPointCount * 16;
    }
    p.qtbEncoding = 0xFF;
    p.qtbEnabled = qtb;
    // The flag alone is not enough here: without QTB, leaves in the plain encoding get no
    // deduplication. Wide builds pass the flag on unconditionally.
    p.vertexDeduplication = d.isVertDeduplicationOnPositionEnabled() &&
                            (qtb || d.getPrimLeafEncodingMode() != PrimLeafEncodingMode::plain);
    // Set up to generation 4, and there just for builds that are refittable or fast.
    p.nonIndexedFallback = d.riaGen <= 4 && (d.isRefittable() || d.isFastBuild());
    p.refittable = d.isRefittable();
    p.keepsOrder = isStill && (d.isTriangles() || isCurves) && !d.isRefittable();
    p.isMovingForGood = !d.isInstances() && d.isMotion() && !d.isRefittable();
    p.coarseCurves = isStill && isCurves && !d.isRefittable() && !d.isMinimizeMemory() ? 2 : 0;
    p.primLeafEncodingMode = std::uint8_t(d.getPrimLeafEncodingMode());
    p.fastBuild = d.isFastBuild();
    // Needs the `keyframes` that describeMotion has written above. Two keyframes still pass this
    // test, three do not.
    p.qtbWithoutMotion = qtb && p.keyframes < 3;
    p.version = versionWord(d, d.hasTrianglePairs(), d.isMotion());
    // The fields of the other branch keep their defaults, so a kernel must know the kind of build
    // before it reads either group.
    if (!d.isInstances()) {
        p.geometryCount = d.geometryCount;
        p.primitiveCount = d.primitiveCount;
    } else {
        p.childIndices = inputs.instances.indices.gpuAddress;
        p.instanceDescriptors = d.instanceDescriptorAddress;
        p.childAddresses = inputs.instances.addresses.gpuAddress;
        p.motionTransforms = d.motionTransformAddress;
        p.preparedInstances = prepared;
        p.motionTransformType = std::uint32_t(d.motionTransformType);
        p.rowMajorTransforms = p.rowMajorInstances = d.instanceTransformationMatrixLayout == 1;
        p.instanceDescriptorStride = std::uint32_t(d.instanceDescriptorStride);
        p.instanceMaskBits = instanceMaskBits(d);
        p.instanceCount = d.instanceCount;
        p.motionTransformStride = std::uint32_t(d.motionTransformStride);
    }
    // The first counter is for motion transforms, the second for instances. An indirect build
    // without a separate transform count uses the instance count for both.
    if (isIndirect) {
        p.instanceCounters[0] =
            d.motionTransformCountAddress ? d.motionTransformCountAddress : d.instanceCountAddress;
        p.instanceCounters[1] = d.instanceCountAddress;
    } else {
        p.instanceCounters[0] = buffer.gpuAddress + withoutCounters;
        p.instanceCounters[1] = buffer.gpuAddress + offsetof(HardwareFormatParams, instanceCounter);
    }
    // The length is the buffer's, not that of `p`: for indirect builds the copy stops before the
    // counters, where the allocation ends.
    std::memcpy(buffer.cpuAddress, &p, buffer.length);
    return buffer;
}

void describeWideInstances(WideBuildParams& p, BuilderStream& stream, const BuildInputs& inputs) {
    const auto& d = inputs.descriptor;
    p.instanceDescriptors = d.instanceDescriptorAddress;
    p.childIndices = inputs.instances.indices.gpuAddress;
    p.childAddresses = inputs.instances.addresses.gpuAddress;
    p.instanceDescriptorStride = std::uint32_t(d.instanceDescriptorStride);
    p.instanceMaskBits = instanceMaskBits(d);
    // Zero unless the application gave an address, whereas `instanceCount` below is an address in
    // either case, if need be that of a copy in the stream.
    p.instanceCountAddress = d.instanceCountAddress;
    p.instanceCount = instanceCountOf(stream, d);
    // Relies on the order of the enumeration, in which the types with a direct count come before
    // the indirect one. The view holds a single count.
    if (d.instanceDescriptorType < TLQInstanceDescriptorTypeIndirect) {
        p.instanceTotal = {p.instanceCount, 1};
    }
    p.instanceDescriptorLayout = instanceDescriptorLayout(d);
    p.rowMajorTransforms = d.instanceTransformationMatrixLayout == 1;
    p.leafSortingMode = 1;
}

BuilderBuffer wideBuildParams(BuilderStream& stream, const BuildInputs& inputs,
                              const TopDownScratch& scratch, const Counts& counts,
                              std::uint64_t geometries) {
    constexpr std::uint32_t wideBuildMaxDepth = 16, manyNodes = 4096, scoreThreshold = 1024;
    const auto& d = inputs.descriptor;
    // The descriptor's limit of inner nodes, which need not equal `counts.inner`: for wide builds
    // that one follows from the smallest leaves. `maxNodes` takes the latter, the other node
    // fields take this one.
    const auto nodes = std::uint32_t(d.maxInnerNodeCount());
    const auto mode = d.getPrimLeafEncodingMode();
    WideBuildParams p;
    p.destination = {inputs.destination.gpuAddress(), inputs.destination.size()};
    p.tree = scratch.address(TopDownArrays::tree);
    p.nodes = scratch.counted(TopDownArrays::nodes);
    p.order = scratch.counted(TopDownArrays::order, 4);
    p.leafReferences = scratch.counted(TopDownArrays::leafReferences);
    p.maxWork = std::uint32_t(2 * counts.references);
    p.maxNodes = counts.inner;
    p.maxInnerNodes = p.offsetCount = p.innerNodes = nodes;
    // Of this scratch entry just the length is passed on, in bytes, without its address.
    p.leafReferenceBytes = scratch.counted(TopDownArrays::wideReferences).count;
    // Eight entries per node in blocks of 1024, with at least one block even for an empty tree:
    // 1000 leaves and 300 nodes give min 300, so 2400 entries and 3 blocks.
    p.blockCount = std::uint32_t(std::max<std::uint64_t>(
        1, divideUp(8 * std::min<std::uint64_t>(counts.leaves, nodes), 1024)));
    p.geometries = geometries;
    p.levelStarts = scratch.counted(TopDownArrays::levelStarts, 4);
    p.levelEnds = scratch.counted(TopDownArrays::levelEnds, 4);
    p.levelCounts = scratch.counted(TopDownArrays::levelCounts, 4);
    p.launchSizes = scratch.counted(TopDownArrays::launchSizes, sizeof(BVHLaunchSize));
    p.structureId = inputs.destination.accelerationStructureUniqueIdentifier();
    p.primitiveDataSize = d.primitiveDataSize;
    // Unlike the other format, instances never report triangle pairs here.
    p.version = versionWord(d, d.hasTrianglePairs() && !d.isInstances(), d.isMotion());
    describeMotion(p, d);
    p.geometryCount = d.geometryCount;
    p.leafBytes = leafBytes(d);
    p.leafKind = std::uint32_t(leafKind(d));
    p.buildsInManyGroups = nodes >= manyNodes;
    p.allNodes = std::uint32_t(counts.leaves + counts.inner);
    p.leafCost = d.getSAHLeafCost().primitive;
    p.maxDepth = wideBuildMaxDepth;
    p.maxPrimitivesPerLeaf = d.maxPrimitivesPerLeaf;
    // An inner node holds at most what eight full leaves hold, unless the descriptor sets a lower
    // limit: leaves of 4 and a limit of 64 give 32.
    p.maxPrimitivesPerInnerNode =
        std::min<std::uint16_t>(8 * d.maxPrimitivesPerLeaf, d.maxPrimitivesPerInnerNode);
    p.qtbEnabled = p.qtbLeaves = d.isQTBEnabled();
    p.refittable = d.isRefittable();
    p.qtbEncoding = 0xFF;
    p.vertexDeduplication = d.isVertDeduplicationOnPositionEnabled();
    // For instances with motion, and before generation 4 also for those that use the full 32 bits
    // of the mask.
    p.extendedLimitsLayout =
        d.isInstances() && (d.isMotion() || (instanceMaskBits(d) == ~0u && d.riaGen < 4));
    p.spatialSplits = d.useSpatialSplits();
    p.fastBuild = d.isFastBuild();
    p.primLeafEncodingMode = std::uint8_t(mode);
    // Must come after `allNodes` is set. With a threshold of 1024, scoring goes to many groups
    // from 2048 nodes on.
    p.scoresInManyGroups = p.allNodes >= 2 * scoreThreshold;
    p.compactionMetadata = d.requiresCompactionMetadata(mode);
    p.matchLeafHeaders = d.flags.get<BVHFlags::UniformGeometries>();
    p.scoreThreshold = scoreThreshold;
    p.threadgroupMemoryLength = nodeMemoryLength(d);
    // Has to happen before the copy below, which takes the record as it stands.
    if (d.isInstances()) describeWideInstances(p, stream, inputs);
    return stream.copyOf(p, true);
}

// Gives the GPU address and the length in bytes but no CPU pointer, so the driver cannot write
// through such a buffer.
BuilderBuffer viewOf(const TopDownScratch& scratch, std::size_t entry) {
    const auto [address, bytes] = scratch.counted(entry);
    return {address, nullptr, bytes, nullptr};
}

}  // namespace

std::uint64_t temporalReferenceCount(const BVHDescriptor& d) {
    // Despite the name of the shift, it applies to primitives and not to instances: with a shift
    // of 2 and at least two keyframes, 1000 references become 4000.
    return d.referenceCount() << (!d.isInstances() && d.motionKeyframeCount >= 2 ? d.instanceShift
                                                                                 : 0);
}

// Gathers what the kernels of one build will read. The resource buffer comes first, since the
// bindings and both output records contain its address. Wide builds and those in the hardware
// format then part ways, and just one of the two output records is made.
TopDownBuild prepareTopDownBuild(BuilderStream& stream, const BuildInputs& inputs,
                                 const TopDownScratchInfo& layout) {
    const auto& d = inputs.descriptor;
    const TopDownScratch scratch(inputs.scratch, layout);
    const Counts counts(d);
    // Zero tells the later steps that there are no prepared instances.
    const auto prepared = d.instanceCount ? scratch.address(TopDownArrays::instances) : 0;
    const auto pairCounts = inputs.pairCounts.gpuAddress;
    const auto setup = scratch.address(TopDownArrays::setup);
    // Filled by position, with `setup` as the eighth member; a change to the members of
    // TopDownBuild must be followed here.
    TopDownBuild build{d, &inputs.destination, {}, {}, {}, {}, {}, setup, {}, {}, {}, {}, {}};
    build.resources = newResourceBuffer(stream, d, inputs.application, prepared);
    const auto geometries = build.resources.gpuAddress;
    build.bindings = stream.copyOf(bindingsOf(d, scratch, counts, pairCounts, geometries), true);
    build.instanceParams = instanceParams(stream, inputs, prepared);
    build.pairing = scratch.pairing(inputs, TopDownArrays::pairing, TopDownArrays::pairs, setup);
    // There may be no table for this generation. Where there is one, the stream is told that its
    // kernels read it.
    if (auto* const tables = stream.device.nodeTables->buffer(stream.generation)) {
        stream.use(tables, BuilderStream::reads);
    }
    // Wide builds end here: their counters, sums and refit views stay empty, and code that runs
    // the build must not expect them.
    if (d.isWide()) {
        build.output = wideBuildParams(stream, inputs, scratch, counts, geometries);
        return build;
    }
    build.output = hardwareFormatParams(stream, inputs, scratch, geometries, prepared);
    build.counters = viewOf(scratch, TopDownArrays::outputCounters);
    build.sums = {viewOf(scratch, TopDownArrays::firstSums),
                  viewOf(scratch, TopDownArrays::secondSums)};
    build.sumScratch = {viewOf(scratch, TopDownArrays::firstBlockSums),
                        viewOf(scratch, TopDownArrays::secondBlockSums)};
    // The refit header and order are given out just for structures that can be refitted.
    if (d.isRefittable()) {
        build.refitHeader = viewOf(scratch, TopDownArrays::refitHeader);
        build.refitOrder = viewOf(scratch, TopDownArrays::refitOrder);
    }
    return build;
}

}  // namespace Zarn
