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
    constexpr std::uint64_t most = 32;
    const auto partitions = d.partitionCount();
    if (partitions == 0) return 1;
    const std::uint64_t levels = 1 + ceilLog2(partitions);
    return std::uint8_t(std::min(divideUp<std::uint64_t>(3 * levels, 2), most));
}

std::uint16_t searchRadius(const BVHDescriptor& d) {
    return d.isFastIntersection() ? 16 : d.isFastBuild() ? 4 : 8;
}

/// Of nodes that also hold triangles.
std::uint32_t qtbNodeBudget(const BVHDescriptor& d) {
    constexpr float perBlock = 4, mostBlocks = 4;
    const auto nodes = float(d.maxInnerNodeCount());
    const auto perNode = std::max(1.0f, float(d.primitiveCount) / nodes);
    const auto blocks = std::min((perNode + perBlock - 1) / perBlock, mostBlocks);
    return std::uint32_t(std::max(1.0f, std::ceil(blocks * nodes)));
}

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
    params.instanceIndicesAddress = inputs.instances.indices.gpuAddress;
    params.instanceStructuresAddress = inputs.instances.addresses.gpuAddress;
    params.instanceDescriptorLayout = instanceDescriptorLayout(d);
    params.leafSortingMode = 1;
}

void describePrimitives(BVHSmallBuildParams& params, BuilderStream& stream,
                        const BuildInputs& inputs, const PLOCScratch& scratch) {
    constexpr std::uint32_t pairs = 2, boxes = 4;
    const auto& d = inputs.descriptor;
    params.primitiveStructure = 1;
    params.primitiveKind = d.hasTrianglePairs() ? pairs : d.isTriangles() ? 0 : boxes;
    params.geometryCount = d.geometryCount;
    if (d.hasTrianglePairs()) {
        params.pairCounts = {inputs.pairCounts.gpuAddress, 4ull * d.geometryCount};
        params.pairScratch = scratch.counted(25);
        params.pairGeometryScratch = scratch.counted(26);
    }
    if (!d.isQTBEnabled()) return;
    params.flags.set<BVHBuildFlags::QtbEnabled>().set<BVHBuildFlags::QtbLeaves>();
    params.qtbNodeBudget = qtbNodeBudget(d);
    params.qtbEncoding = 0xFF;
    if (auto* const tables = stream.device.nodeTables->buffer(stream.generation)) {
        stream.use(tables, BuilderStream::reads);
        params.qtbTablesAddress = tables->gpuAddress();
    }
}

BVHBuildFlags buildFlags(const BVHDescriptor& d) {
    using Flags = BVHBuildFlags;
    const bool isExtended = d.usage & TLQAccelerationStructureUsageExtendedLimits;
    const bool changesOften = d.isRefittable() || d.isFastBuild();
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
    params.flags = buildFlags(d);
    params.vertexDeduplication = d.isVertDeduplicationOnPositionEnabled();
    params.multiThreadgroupCommitSplit = 1;
    params.compactionMetadata = d.requiresCompactionMetadata(mode);
    params.geometryIndexInMortonCode =
        !isUniform && d.primitiveCount >= fewestForGeometrySort && !d.isInstances();
    params.radixSort64Bits = d.isFastIntersection() || params.geometryIndexInMortonCode;
    params.matchLeafHeaders = isUniform;
    const auto& cost = d.getSAHLeafCost();
    std::copy_n(&cost.primitive, std::size(params.sahLeafCost), params.sahLeafCost);
    params.minPrimitivesPerInnerNode = d.minPrimitivesPerInnerNode;
    params.partitionSize = std::uint16_t(d.partitionSize);
    params.leavesPerPartition = std::uint16_t(d.leavesPerPartition);
    if (d.isInstances()) {
        describeInstances(params, inputs);
    } else {
        describePrimitives(params, stream, inputs, {inputs.scratch, layout});
    }
    params.threadgroupMemoryLength = nodeMemoryLength(d);
    return resources;
}

TrianglePairingAddresses pairingAddresses(const BuildInputs& inputs, const PLOCScratch& scratch) {
    if (!inputs.pairCounts.gpuAddress) return {};
    return {
        inputs.pairCounts.gpuAddress, scratch.address(22), scratch.address(24), scratch.address(25),
        scratch.address(26),          scratch.address(27), scratch.address(23), 0};
}

BVHPartitionRecord partitionOf(const BVHSmallBuildParams& params, const PLOCScratch& scratch) {
    BVHPartitionRecord record;
    record.primitiveCount = std::uint16_t(params.primitiveCount);
    record.unit = 16;
    record.maxInnerNodeCount = params.maxInnerNodeCount;
    record.qtbNodeBudget = params.qtbNodeBudget;
    record.destination = params.destination;
    record.candidates = scratch.counted(0, 24);
    record.nodes = scratch.counted(1, 24);
    record.wideNodes = scratch.counted(2, 16);
    record.references = scratch.counted(4);
    return record;
}

/// Which arrays there are depends on how the partitions are found.
void describePartitions(BVHSmallBuildParams& params, const BVHDescriptor& d,
                        const PLOCScratch& scratch) {
    const bool sorts = d.flags.get<BVHFlags::Sort>(), bins = d.flags.get<BVHFlags::BinnedSAH>(),
               loads = d.flags.get<BVHFlags::LoadsBVH2>();
    const auto partitions = d.partitionCount();
    params.flags.set<BVHBuildFlags::BinnedSAH>(bins && !sorts).set<BVHBuildFlags::LoadBVH2>(loads);
    params.nodes = scratch.counted(11);
    params.counters = scratch.counted(12, 4);
    params.partitionCount = std::uint32_t(partitions);
    params.references = scratch.counted(3);
    params.sortedReferences = scratch.counted(4);
    params.partitionReferences = scratch.counted(5);
    params.partitions = scratch.counted(10, sizeof(BVHPartitionRecord));
    params.partitionRoots = scratch.counted(15, 4);
    params.partitionBoxes = scratch.counted(14, sizeof(BVHBox));
    params.partitionSizes = scratch.counted(13, 4);
    if (bins) {
        params.binnedNodes = scratch.counted(11, 28);
        params.bins = scratch.counted(16, 2);
        params.partitionTree = {scratch.address(17), 2 * partitions - 1};
        if (loads) params.partitionRoots = {scratch.address(17), partitions};
    }
    if (bins && !sorts) {
        params.blockCounts = scratch.counted(18, 4);
        params.blockCounts.count =
            std::min(params.blockCounts.count, divideUp<std::uint64_t>(d.primitiveCount, 1024));
        params.blocks = scratch.counted(18, 96);
        params.blockBins = scratch.counted(19, 1440);
        params.partitionOrder = {scratch.address(20), partitions};
    }
    if (sorts) {
        params.sortKeys = scratch.counted(6, 4);
        params.sortedKeys = scratch.counted(7, 4);
        params.digitCounts = scratch.counted(8, 4);
        params.digitSums = scratch.counted(9, 8);
    }
}

}  // namespace

SmallBuild prepareSmallBuild(BuilderStream& stream, const BuildInputs& inputs,
                             const PLOCScratchInfo& layout) {
    const PLOCScratch scratch(inputs.scratch, layout);
    BVHSmallBuildParams params;
    const auto resources = setBottomUpBVHBuildParams(params, stream, inputs, layout);
    params.launchSizes = {scratch.address(21), 2};
    params.partitions = {stream.copyOf(partitionOf(params, scratch), true).gpuAddress, 1};
    return {stream.copyOf(params, true), pairingAddresses(inputs, scratch), inputs.descriptor,
            &inputs.destination, resources};
}

MediumBuild prepareMediumBuild(BuilderStream& stream, const BuildInputs& inputs,
                               const PLOCScratchInfo& layout) {
    const PLOCScratch scratch(inputs.scratch, layout);
    BVHSmallBuildParams params;
    const auto resources = setBottomUpBVHBuildParams(params, stream, inputs, layout);
    params.launchSizes = {scratch.address(21), 14};
    describePartitions(params, inputs.descriptor, scratch);
    return {{stream.copyOf(params, true), pairingAddresses(inputs, scratch), inputs.descriptor,
             &inputs.destination, resources}};
}

}  // namespace Zarn
