/*
 * Refits a structure: prepareRefit turns a request into flags, resources and a parameter record,
 * and encodeRefit launches the kernels from them. If the target is not the source, the tree is
 * copied first, and what follows works on the target. Data of the primitives or instances is then
 * copied in, the boxes are made anew, and data for each primitive comes last. Trees built top down
 * are refitted level by level with sizes measured on the GPU; the others take a few launches over
 * their nodes.
 */
#include "driver/raytracing/refits.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/raytracing/build_preparation.h"
#include "driver/raytracing/build_resources.h"
#include "driver/raytracing/build_rules.h"
#include "driver/raytracing/bvh_sizes.h"
#include "driver/raytracing/instance_tables.h"
#include "driver/raytracing/node_tables.h"
#include "driver/raytracing/structure_copies.h"
#include "platform/runtime/settings.h"

namespace Zarn {
namespace {

/// Blocks of triangles are refitted by four threads each.
constexpr std::uint8_t refitsInQuarters = 3;

// Tells kernels how to refit leaves. Motion is asked before pairs, so moving triangles get 2 even
// with pairs. Still ones get 1 without pairs; with them they get 3 if the tree was built top down,
// otherwise 4.
std::uint8_t leafMode(const BVHDescriptor& d) {
    if (!d.isTriangles()) return 0;
    if (d.isMotion()) return 2;
    if (!d.hasTrianglePairs()) return 1;
    return d.builderKind == BVHBuilderKind::topDown ? refitsInQuarters : 4;
}

// The kind of leaf as kernels number it. For boxes and curves motion adds one: 4 becomes 5, and 6
// becomes 7. They are asked before the general test for motion, or moving boxes would get the 3 of
// moving triangles.
std::uint16_t leafCode(const BVHDescriptor& d) {
    constexpr std::uint16_t boxes = 4, curves = 6, blocks = 2, motionTriangles = 3;
    if (d.isInstances()) {
        // Types from 4 on share entry 4, which bounds the index. The lowest bit marks motion whose
        // transform type is 1.
        const auto type = std::min<std::uint64_t>(d.instanceDescriptorType, 4);
        return bvhInstanceLeafCodes[type] | (d.isMotion() && d.motionTransformType == 1);
    }
    if (d.leafClass() == BVHLeafClass::boundingBoxes) return boxes + d.isMotion();
    if (d.leafClass() == BVHLeafClass::curves) return curves + d.isMotion();
    if (d.isMotion()) return motionTriangles;
    return d.getPrimLeafEncodingMode() == PrimLeafEncodingMode::triangleBlocks ? blocks : 0;
}

/// Applications built for older systems expect a refit to take over how opaque geometries are.
bool updatesOpacity(std::uint32_t generation) {
    constexpr platform::PlatformVersion newSystem{~0u, 0x07E80000};
    return generation <= 4 && !platform::programSDKAtLeast(newSystem);
}

RefitParams paramsOf(BuilderStream& stream, const BVHDescriptor& d, const Refit& refit) {
    const bool hasGeometries = !d.isInstances() && d.geometryCount != 0;
    const auto& target = *refit.target;
    RefitParams params;
    params.target = {target.gpuAddress(), target.buffer()->length()};
    params.geometries = refit.resources.gpuAddress;
    // There may be no tables, for the first generation or when memory runs out; then qtbTables
    // keeps its default. Kernels get the tables by address, so the stream has to be told of the
    // read.
    if (auto* const tables = stream.device.nodeTables->buffer(stream.generation)) {
        stream.use(tables, BuilderStream::reads);
        params.qtbTables = tables->gpuAddress();
    }
    // Instances count as one keyframe here whatever their motion, so the motion fields below are
    // filled only for primitives with two or more.
    params.keyframes = d.isInstances() ? 1 : hasGeometries ? d.motionKeyframeCount : 0;
    if (params.keyframes >= 2) {
        params.motionCode = 64;
        params.startTime = d.motionStartTime;
        params.endTime = d.motionEndTime;
        params.startBorderMode = d.motionStartBorderMode;
        params.endBorderMode = d.motionEndBorderMode;
    }
    params.hasGeometries = params.isPrimitives = hasGeometries;
    params.leafBytes = params.secondLeafBytes = leafBytes(d);
    // Triangles may be stored singly or in pairs, and each kind has its own size; other leaves
    // pass the same size twice.
    if (d.isTriangles()) {
        params.leafBytes = leafBytes(d, BVHLeafClass::triangles);
        params.secondLeafBytes = leafBytes(d, BVHLeafClass::trianglePairs);
    }
    params.qtbEnabled = d.isQTBEnabled();
    params.refitsVertexData = refit.refitsVertexData;
    params.refitsPrimitiveData = refit.refitsPrimitiveData;
    params.fastBuild = d.isFastBuild();
    params.qtbWithoutMotion = d.isQTBEnabled() && params.keyframes < 3;
    params.nonIndexedFallback = d.riaGen <= 4 && (d.isRefittable() || d.isFastBuild());
    params.updatesOpacity = updatesOpacity(d.riaGen);
    params.maxDepth = std::uint8_t(d.maxDepth);
    // maxDepth must be at least 1: a depth of 5 makes 4 the last level, but a depth of 0 would
    // wrap around to 255.
    params.lastLevel = std::uint8_t(d.maxDepth - 1);
    params.leafCode = leafCode(d);
    params.leafMode = leafMode(d);
    params.motionSegments = 1;
    if (d.isInstances()) {
        params.instanceDescriptors = d.instanceDescriptorAddress;
        params.instanceDescriptorStride = std::uint32_t(d.instanceDescriptorStride);
        params.instanceMaskBits = instanceMaskBits(d);
        params.rowMajorTransforms = d.instanceTransformationMatrixLayout == 1;
    }
    return params;
}

}  // namespace

Refit prepareRefit(BuilderStream& stream, const RefitRequest& request) {
    const BVHDescriptor d(stream.generation, *request.descriptor, true);
    Refit refit{d, request.source, request.destination, {}, {}, false, false, false, false};
    refit.copies = refit.target->gpuAddress() != refit.source->gpuAddress();
    refit.refitsVertexData = request.options & TLQAccelerationStructureRefitOptionVertexData;
    refit.refitsPrimitiveData =
        request.options & TLQAccelerationStructureRefitOptionPerPrimitiveData;
    refit.refitsBlocks = refit.refitsVertexData && d.isQTBEnabled();
    // The address of params stays 0 on this way out, by which encodeRefit knows that nothing
    // follows the copy. Instances go on whatever the options say.
    if (!d.isInstances() && !refit.refitsVertexData && !refit.refitsPrimitiveData) return refit;
    // paramsOf reads the address of these resources and the flags above, so all of them must be
    // set before it is called.
    refit.resources = newResourceBuffer(stream, d, *request.descriptor, 0);
    auto params = paramsOf(stream, d, refit);
    if (d.instanceDescriptorType >= TLQInstanceDescriptorTypeIndirect) {
        const auto children = newInstanceTables(stream, instancedStructures(*request.descriptor));
        params.childIndices = children.indices.gpuAddress;
        params.childAddresses = children.addresses.gpuAddress;
    }
    refit.params = stream.copyOf(params);
    stream.trace(BuilderStream::Event::refit, d.primitiveCount);
    return refit;
}

// ---- Launches

namespace {

/// Level by level, the deepest first; the GPU knows how many nodes each has.
void encodeTopDownRefit(BuilderStream& stream, const Refit& refit) {
    constexpr std::uint32_t levelSlot = 10, refitNarrow = 118, refitBlocks = 120;
    constexpr std::uint64_t levelTable = 120, firstLevel = 128;
    const bool forInstances = refit.descriptor.isInstances();
    const auto wide = firstWideRefitLevel(stream);
    const auto lastLevel = refit.descriptor.maxDepth - 1;
    // One launch for each level below the root, and one more for blocks. With a maxDepth of 5,
    // records 0 to 3 serve levels 1 to 4, and record 4 serves the blocks.
    const auto count = lastLevel + refit.refitsBlocks;
    setRefitMemory(stream);

    // With a depth of 1 and no blocks the count is 0; the buffers still get room for one record,
    // and the measuring launch is skipped.
    const auto sizes = stream.BuilderBufferForPrivateAllocation(
                   std::max(count, 1u) * sizeof(BVHLaunchSize), true),
               setups = stream.BuilderBufferForPrivateAllocation(
                   std::max(count, 1u) * sizeof(RefitLevelSetup), false);
    const auto sizeOf = [&](std::uint32_t record) {
        return sizes.gpuAddress + record * sizeof(BVHLaunchSize);
    };
    const auto describe = [&](std::uint32_t record, std::uint64_t level, std::uint32_t threads) {
        // The first number starts at 0; setup.size tells measureLevels where the launch size lies
        // that it has to fill. Both tables use the same record number.
        const BVHLaunchSize size{{0, 1, 1}, {32, 1, 1}};
        RefitLevelSetup setup;
        setup.target = refit.target->gpuAddress();
        setup.size = sizeOf(record);
        setup.levels = levelTable;
        setup.level = level;
        setup.threadsPerNode = threads;
        std::memcpy(sizes.cpuAddress + record * sizeof size, &size, sizeof size);
        std::memcpy(setups.cpuAddress + record * sizeof setup, &setup, sizeof setup);
    };
    // Level 4 gets 128 + 4 * 4 = 144. The thread count must agree with the kernel chosen in the
    // second loop, so both test level < wide.
    for (auto level = lastLevel; level > 0; --level) {
        describe(level - 1, firstLevel + 4 * level, level < wide ? 8 : 1);
    }
    if (refit.refitsBlocks) {
        const bool inQuarters = leafMode(refit.descriptor) == refitsInQuarters;
        describe(lastLevel, 4ull * lastLevel, inQuarters ? 4 : 1);
    }
    if (count > 0) {
        stream.bindValue(1, count);
        stream.bind(2, setups);
        stream.runThreadgroups(BuilderKernels::measureLevels, 1, count);
    }
    // A node's box encloses those of its children, so a level may run only after the one beneath
    // it. Hence the loop counts down.
    for (auto level = lastLevel; level > 0; --level) {
        stream.bindValue(levelSlot, level);
        stream.runFromMemory(
            {level < wide ? BuilderKernels::refitWideLevel : refitNarrow, forInstances},
            sizeOf(level - 1));
    }
    // The root is a single node and needs no measuring: one group of 8 threads, the number that
    // each node of a wide level gets.
    stream.bindValue(levelSlot, std::uint32_t(0));
    stream.runThreadgroups({BuilderKernels::refitWideLevel, forInstances}, 1, 8);
    if (refit.refitsBlocks) {
        stream.runFromMemory({refitBlocks, forInstances}, sizeOf(lastLevel));
    }
}

/// Trees that grew from their leaves know in which order to go.
void encodePLOCRefit(BuilderStream& stream, const Refit& refit) {
    constexpr std::uint32_t refitNodes = 98, refitBlocks = 100;
    constexpr std::uint32_t mostThreads = 1024, partSlot = 11;
    const auto& d = refit.descriptor;
    const bool forInstances = d.isInstances(), isMedium = d.builderKind == BVHBuilderKind::medium;
    // Rounds up to whole SIMD groups, then caps, which also keeps the result within 16 bits. 20000
    // primitives ask for 1250 threads and get 1024; 500 would ask for 31, which the caller raises
    // to 64 first.
    const auto threads = [&](std::uint64_t count) {
        return std::uint16_t(std::min<std::uint64_t>(roundUp(count, simdGroup), mostThreads));
    };
    // A medium tree is refitted in partitions, so the leaves of one partition set the thread
    // count, not the whole tree.
    const auto primitives = isMedium ? d.leavesPerPartition : d.primitiveCount;
    PLOCRefitSizes record;
    record.threads = threads(std::max(primitives / 16, 64u));
    if (refit.refitsBlocks) {
        record.qtbThreadsPerNode = 1;
        record.qtbThreads = threads(isMedium ? 640 : d.maxInnerNodeCount());
    }
    // Three sizes: for nodes, for blocks, and for a second round over nodes that only medium trees
    // run.
    const auto sizes = stream.allocateInline(3 * sizeof(BVHLaunchSize), true).gpuAddress;
    const auto sizeOf = [&](std::uint32_t part) { return sizes + part * sizeof(BVHLaunchSize); };
    stream.bindValue(8, record);
    stream.bindAddress(9, sizes);
    stream.runThreadgroups({BuilderKernels::measureRefit, forInstances}, refit.refitsBlocks ? 2 : 1,
                           1);
    // 0 for a whole tree, 1 for the parts of a medium one. The launch for blocks runs with the
    // same value bound.
    stream.bindValue(partSlot, std::uint32_t(isMedium));
    stream.runFromMemory({refitNodes, forInstances}, sizeOf(0));
    if (refit.refitsBlocks) stream.runFromMemory({refitBlocks, forInstances}, sizeOf(1));
    if (!isMedium) return;
    // The second round covers what lies above the parts and builds on their boxes, so it has to
    // follow the first.
    constexpr std::uint32_t aboveParts = 2;
    stream.bindValue(partSlot, aboveParts);
    stream.runFromMemory({refitNodes, forInstances}, sizeOf(2));
}

}  // namespace

// The border moves with the number of cores: with up to 30 cores levels 0 to 5 are wide, from 31
// on level 6 is too.
std::uint32_t firstWideRefitLevel(const BuilderStream& stream) {
    constexpr std::uint32_t manyCores = 31;
    return stream.device.coreCount < manyCores ? 6 : 7;
}

void setRefitMemory(BuilderStream& stream) {
    stream.setThreadgroupMemoryLength(stream.generation < 5 ? 1536 : 2688, 0);
}

void encodeRefitData(BuilderStream& stream, const Refit& refit) {
    const auto& d = refit.descriptor;
    const auto target = builderBufferOf(*refit.target);
    encodeCopyMotionTransforms(stream, d, target);
    if (refit.refitsVertexData && d.leafClass() == BVHLeafClass::curves) {
        encodeCopyControlPoints(stream, d, refit.resources, target);
    }
}

/// Whatever the application says, the structure may have no room for them. Only the kernel for
/// refittable ones looks.
void encodeRefitPrimitiveData(BuilderStream& stream, const Refit& refit) {
    if (refit.descriptor.isInstances()) return;
    // A copy, so that the added flag stays out of the refit's own descriptor; it serves just to
    // choose the kernel.
    auto refittable = refit.descriptor;
    refittable.usage |= TLQAccelerationStructureUsageRefit;
    encodeCopyPPD(stream, refittable, refit.resources, builderBufferOf(*refit.target));
}

void encodeRefitBoxes(BuilderStream& stream, const Refit& refit) {
    // Both ways expect the parameters in this slot and do not bind them themselves.
    stream.bind(paramsSlot, refit.params);
    if (refit.descriptor.builderKind == BVHBuilderKind::topDown) {
        encodeTopDownRefit(stream, refit);
    } else {
        encodePLOCRefit(stream, refit);
    }
}

void encodeRefit(BuilderStream& stream, const Refit& refit) {
    const auto& d = refit.descriptor;
    // The copy has to come first, or it would overwrite what the refit writes into the target.
    if (refit.copies) {
        const DeferredBatch::Copy copy{refit.source, refit.target};
        encodeCopies(stream, {&copy, 1});
    }
    // No parameters mean that prepareRefit found nothing to refit. A structure without instances
    // has no boxes to make anew, but it has still been copied.
    if (refit.params.gpuAddress == 0 || (d.isInstances() && d.instanceCount == 0)) return;
    encodeRefitData(stream, refit);
    encodeRefitBoxes(stream, refit);
    encodeRefitPrimitiveData(stream, refit);
}

}  // namespace Zarn
