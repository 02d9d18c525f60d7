/// What the kernels of small and medium builds are told.
#include <algorithm>
#include <cmath>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/raytracing/bottom_up_builds.h"
#include "driver/raytracing/build_resources.h"
#include "driver/raytracing/build_rules.h"
#include "driver/raytracing/node_tables.h"

namespace Zarn {
namespace {

using PLOCScratch = ScratchEntries<PLOCScratchInfo>;

/// Rounds of cutting partitions in two, with some to spare.
std::uint8_t batchIterationCount(const BVHDescriptor& d) {
    // The cap bites only late: at 2^20 partitions there are 21 levels, and 63 halves round up to
    // exactly 32, so only larger counts are cut short.
    constexpr std::uint64_t most = 32;
    const auto partitions = d.partitionCount();
    // Zero partitions have no logarithm, so they leave here with a single round.
    if (partitions == 0) return 1;
    // For 100 partitions the logarithm rounds up to 7, which makes 8 levels and, half as many
    // again, 12 rounds.
    const std::uint64_t levels = 1 + ceilLog2(partitions);
    return std::uint8_t(std::min(divideUp<std::uint64_t>(3 * levels, 2), most));
}

std::uint16_t searchRadius(const BVHDescriptor& d) {
    // Fast intersection is asked first, so it decides when both wishes are set: 16 rather than 4.
    // With neither the radius is 8.
    return d.isFastIntersection() ? 16 : d.isFastBuild() ? 4 : 8;
}

/// Of nodes that also hold triangles.
std::uint32_t qtbNodeBudget(const BVHDescriptor& d) {
    // The blocks stay fractional until the product is rounded up. With 1000 primitives and 100
    // nodes there are 10 per node, (10 + 3) / 4 = 3.25 blocks, and a budget of 325. More than 13
    // primitives per node no longer raise it, since 4 blocks are the most.
    constexpr float perBlock = 4, mostBlocks = 4;
    const auto nodes = float(d.maxInnerNodeCount());
    const auto perNode = std::max(1.0f, float(d.primitiveCount) / nodes);
    const auto blocks = std::min((perNode + perBlock - 1) / perBlock, mostBlocks);
    // The lower bound keeps the budget at one node even when the node count is zero and the
    // product with it.
    return std::uint32_t(std::max(1.0f, std::ceil(blocks * nodes)));
}

// Has to run after the shared fields are set: it replaces the primitive count with the number of
// instances, and it adds to flags that an earlier call would lose to the assignment in
// setBottomUpBVHBuildParams.
void describeInstances(BVHSmallBuildParams& params, const BuildInputs& inputs) {
    constexpr std::uint32_t instances = 8;
    const auto& d = inputs.descriptor;
    params.primitiveKind = instances;
    params.primitiveCount = d.instanceCount;
    params.instanceMaskBits = instanceMaskBits(d);
    params.instanceDescriptorAddress = d.instanceDescriptorAddress;
    params.instanceDescriptorStride = std::uint32_t(d.instanceDescriptorStride);
    params.flags.set<BVHBuildFlags::RowMajorTransforms>(d.instanceTransformationMatrixLayout == 1);
    params.instanceCountAddress = d.instanceCountAddress;
    // Both tables are filled by addBuild just for descriptor types below
    // TLQInstanceDescriptorTypeIndirect. For the other types they are still empty here, and the
    // instance descriptors are described by address, stride and layout alone.
    params.instanceIndicesAddress = inputs.instances.indices.gpuAddress;
    params.instanceStructuresAddress = inputs.instances.addresses.gpuAddress;
    params.instanceDescriptorLayout = instanceDescriptorLayout(d);
    params.leafSortingMode = 1;
}

// The counterpart of describeInstances for geometries, with the same need to run after the flags
// are assigned. Pairs add three ranges of scratch, and QTB adds a node budget and its tables.
void describePrimitives(BVHSmallBuildParams& params, BuilderStream& stream,
                        const BuildInputs& inputs, const PLOCScratch& scratch) {
    constexpr std::uint32_t pairs = 2, boxes = 4;
    const auto& d = inputs.descriptor;
    params.primitiveStructure = 1;
    // Pairs are tested before triangles, so a build of paired triangles is announced as 2 and not
    // as 0. Whatever is neither counts as boxes.
    params.primitiveKind = d.hasTrianglePairs() ? pairs : d.isTriangles() ? 0 : boxes;
    params.geometryCount = d.geometryCount;
    if (d.hasTrianglePairs()) {
        // The length is in bytes, as it is for the two scratch ranges below, whose elements
        // default to one byte. Three geometries give 12, which matches the allocation made in
        // addBuild.
        params.pairCounts = {inputs.pairCounts.gpuAddress, 4ull * d.geometryCount};
        params.pairScratch = scratch.counted(PLOCArrays::pairs);
        params.pairGeometryScratch = scratch.counted(PLOCArrays::pairsOfGeometries);
    }
    if (!d.isQTBEnabled()) return;
    params.flags.set<BVHBuildFlags::QtbEnabled>().set<BVHBuildFlags::QtbLeaves>();
    // partitionOf copies this budget into the record of a small build, so it must be known before
    // that record is made.
    params.qtbNodeBudget = qtbNodeBudget(d);
    params.qtbEncoding = 0xFF;
    // The tables may be absent for this generation, and then the address keeps its initial value.
    // When they exist, the parameters hold just a raw address, so the stream is told separately
    // that the buffer is read.
    if (auto* const tables = stream.device.nodeTables->buffer(stream.generation)) {
        stream.use(tables, BuilderStream::reads);
        params.qtbTablesAddress = tables->gpuAddress();
    }
}

BVHBuildFlags buildFlags(const BVHDescriptor& d) {
    using Flags = BVHBuildFlags;
    const bool isExtended = d.usage & TLQAccelerationStructureUsageExtendedLimits;
    const bool changesOften = d.isRefittable() || d.isFastBuild();
    // The two tests of the generation differ at 4: extended limits alone ask for the extended
    // layout only below it, while the fallback for refittable or fast builds still includes it.
    // Motion asks for the extended layout in every generation.
    return Flags{}
        .set<Flags::BinnedSAH>(d.flags.get<BVHFlags::BinnedSAH>())
        .set<Flags::SortLeaves>(d.flags.get<BVHFlags::Sort>())
        .set<Flags::Refittable>(d.isRefittable())
        .set<Flags::FastBuild>(d.isFastBuild())
        .set<Flags::MediumCompaction>()
        .set<Flags::ExtendedLimitsLayout>(d.isMotion() || (isExtended && d.riaGen < 4))
        .set<Flags::MultipleLeafsPerBox>()
        .set<Flags::NonIndexedFallback>(d.riaGen <= 4 && changesOften)
        .set<Flags::DynamicMaxDepth>();
}

/// What both builders share; answers the records of the geometries.
BuilderBuffer setBottomUpBVHBuildParams(BVHSmallBuildParams& params, BuilderStream& stream,
                                        const BuildInputs& inputs, const PLOCScratchInfo& layout) {
    constexpr std::uint32_t earlyOutStage = 11, fewestForGeometrySort = 64;
    const auto& d = inputs.descriptor;
    const auto resources = newResourceBuffer(stream, d, inputs.application, 0);
    const auto mode = d.getPrimLeafEncodingMode();
    const bool isUniform = d.flags.get<BVHFlags::UniformGeometries>();
    params.structureId = inputs.destination.accelerationStructureUniqueIdentifier();
    params.destination = {inputs.destination.gpuAddress(), inputs.destination.size()};
    params.version = versionWord(d, inputs.pairCounts.gpuAddress != 0, false);
    params.primitiveDataSize = d.primitiveDataSize;
    params.primitiveCount = d.primitiveCount;
    params.maxInnerNodeCount = std::uint32_t(d.maxInnerNodeCount());
    params.leafSize = std::uint16_t(leafBytes(d));
    params.searchRadius = searchRadius(d);
    params.scratchLayoutCode = std::uint8_t(layout.layout);
    params.batchIterationCount = batchIterationCount(d);
    params.builderKind = std::uint8_t(d.builderKind);
    params.earlyOutStage = earlyOutStage;
    params.primLeafEncodingMode = std::uint8_t(mode);
    params.indexWidthClass = d.referenceClass(d.primitiveCount);
    params.indexWidthBytes = std::uint32_t(d.referenceWidth(d.primitiveCount));
    params.resourceBufferAddress = resources.gpuAddress;
    // This assigns the whole set of flags. Anything added by describeInstances, describePrimitives
    // or describePartitions has to come later or it is lost.
    params.flags = buildFlags(d);
    params.vertexDeduplication = d.isVertDeduplicationOnPositionEnabled();
    params.multiThreadgroupCommitSplit = 1;
    params.compactionMetadata = d.requiresCompactionMetadata(mode);
    // Sorting by geometry starts at 64 primitives, so a build of 63 goes without it. Uniform
    // geometries and instances never use it.
    params.geometryIndexInMortonCode =
        !isUniform && d.primitiveCount >= fewestForGeometrySort && !d.isInstances();
    // A geometry index in the code always brings 64-bit keys with it, even for builds that did not
    // ask for fast intersection.
    params.radixSort64Bits = d.isFastIntersection() || params.geometryIndexInMortonCode;
    params.matchLeafHeaders = isUniform;
    const auto& cost = d.getSAHLeafCost();
    // Copies consecutive members starting at `primitive`, so the order of the costs in their
    // struct must match the order in sahLeafCost, and there must be at least as many of them.
    std::copy_n(&cost.primitive, std::size(params.sahLeafCost), params.sahLeafCost);
    params.minPrimitivesPerInnerNode = d.minPrimitivesPerInnerNode;
    params.partitionSize = std::uint16_t(d.partitionSize);
    params.leavesPerPartition = std::uint16_t(d.leavesPerPartition);
    if (d.isInstances()) {
        describeInstances(params, inputs);
    } else {
        // The braces make a temporary ScratchEntries that only refers to the allocator and the
        // layout; it lasts until the call returns, so it must not be kept.
        describePrimitives(params, stream, inputs, {inputs.scratch, layout});
    }
    params.threadgroupMemoryLength = nodeMemoryLength(d);
    return resources;
}

// Describes a small build as one single partition. It reads counts, budget and destination back
// from the parameters, which therefore have to be complete. The primitive count is narrowed to 16
// bits, so it must be below 65536.
BVHPartitionRecord partitionOf(const BVHSmallBuildParams& params, const PLOCScratch& scratch) {
    BVHPartitionRecord record;
    record.primitiveCount = std::uint16_t(params.primitiveCount);
    record.unit = 16;
    record.maxInnerNodeCount = params.maxInnerNodeCount;
    record.qtbNodeBudget = params.qtbNodeBudget;
    record.destination = params.destination;
    // Element counts come from dividing the array's bytes by the element size: 2400 bytes at 24
    // each are 100 candidates.
    record.candidates = scratch.counted(PLOCArrays::candidates, 24);
    record.nodes = scratch.counted(PLOCArrays::nodes, 24);
    record.wideNodes = scratch.counted(PLOCArrays::wideNodes, 16);
    record.references = scratch.counted(PLOCArrays::sortedReferences);
    return record;
}

/// Which arrays there are depends on how the partitions are found.
void describePartitions(BVHSmallBuildParams& params, const BVHDescriptor& d,
                        const PLOCScratch& scratch) {
    const bool sorts = d.flags.get<BVHFlags::Sort>(), bins = d.flags.get<BVHFlags::BinnedSAH>(),
               loads = d.flags.get<BVHFlags::LoadsBVH2>();
    const auto partitions = d.partitionCount();
    // Sorting takes precedence over binning. When a descriptor has both, buildFlags has asked for
    // BinnedSAH, and this passes false for it, in step with the block arrays below, which such a
    // build does not get either.
    params.flags.set<BVHBuildFlags::BinnedSAH>(bins && !sorts).set<BVHBuildFlags::LoadBVH2>(loads);
    params.nodes = scratch.counted(PLOCArrays::allNodes);
    params.counters = scratch.counted(PLOCArrays::counters, 4);
    params.partitionCount = std::uint32_t(partitions);
    params.references = scratch.counted(PLOCArrays::references);
    params.sortedReferences = scratch.counted(PLOCArrays::sortedReferences);
    params.partitionReferences = scratch.counted(PLOCArrays::partitionReferences);
    params.partitions = scratch.counted(PLOCArrays::partitions, sizeof(BVHPartitionRecord));
    params.partitionRoots = scratch.counted(PLOCArrays::partitionRoots, 4);
    params.partitionBoxes = scratch.counted(PLOCArrays::partitionBoxes, sizeof(BVHBox));
    params.partitionSizes = scratch.counted(PLOCArrays::partitionSizes, 4);
    if (bins) {
        // The same memory as `nodes` above, now counted in records of 28 bytes instead of single
        // bytes.
        params.binnedNodes = scratch.counted(PLOCArrays::allNodes, 28);
        params.bins = scratch.counted(PLOCArrays::bins, 2);
        // A binary tree with one leaf for each partition has one inner node fewer than leaves: 8
        // partitions need 15 nodes.
        params.partitionTree = {scratch.address(PLOCArrays::partitionTree), 2 * partitions - 1};
        // Replaces the range set above: builds that load a BVH2 find their roots at the start of
        // the partition tree.
        if (loads) params.partitionRoots = {scratch.address(PLOCArrays::partitionTree), partitions};
    }
    if (bins && !sorts) {
        // Shares its start address with `blocks` below; one is counted in words, the other in
        // records of 96 bytes. The word count is then cut to one for each begun 1024 primitives,
        // so 5000 primitives give at most 5.
        params.blockCounts = scratch.counted(PLOCArrays::blocks, 4);
        params.blockCounts.count =
            std::min(params.blockCounts.count, divideUp<std::uint64_t>(d.primitiveCount, 1024));
        params.blocks = scratch.counted(PLOCArrays::blocks, 96);
        params.blockBins = scratch.counted(PLOCArrays::blockBins, 1440);
        params.partitionOrder = {scratch.address(PLOCArrays::partitionOrder), partitions};
    }
    if (sorts) {
        params.sortKeys = scratch.counted(PLOCArrays::sortKeys, 4);
        params.sortedKeys = scratch.counted(PLOCArrays::sortedKeys, 4);
        params.digitCounts = scratch.counted(PLOCArrays::digitCounts, 4);
        params.digitSums = scratch.counted(PLOCArrays::digitSums, 8);
    }
}

}  // namespace

// The partition record is made after the shared parameters, because it is derived from them. It
// goes into the stream's memory, and the parameters then point to it as a list of one.
SmallBuild prepareSmallBuild(BuilderStream& stream, const BuildInputs& inputs,
                             const PLOCScratchInfo& layout) {
    const PLOCScratch scratch(inputs.scratch, layout);
    BVHSmallBuildParams params;
    const auto resources = setBottomUpBVHBuildParams(params, stream, inputs, layout);
    params.launchSizes = {scratch.address(PLOCArrays::launchSizes), 2};
    params.partitions = {stream.copyOf(partitionOf(params, scratch), true).gpuAddress, 1};
    return {stream.copyOf(params, true),
            scratch.pairing(inputs, PLOCArrays::pairing, PLOCArrays::pairs), inputs.descriptor,
            &inputs.destination, resources};
}

// Unlike a small build, this one brings no partition record of its own: describePartitions points
// to scratch arrays with room for many. It comes after the shared parameters because it changes
// their flags.
MediumBuild prepareMediumBuild(BuilderStream& stream, const BuildInputs& inputs,
                               const PLOCScratchInfo& layout) {
    const PLOCScratch scratch(inputs.scratch, layout);
    BVHSmallBuildParams params;
    const auto resources = setBottomUpBVHBuildParams(params, stream, inputs, layout);
    params.launchSizes = {scratch.address(PLOCArrays::launchSizes), 14};
    describePartitions(params, inputs.descriptor, scratch);
    return {{stream.copyOf(params, true),
             scratch.pairing(inputs, PLOCArrays::pairing, PLOCArrays::pairs), inputs.descriptor,
             &inputs.destination, resources}};
}

}  // namespace Zarn
