#include "driver/raytracing/build_entry.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/raytracing/bottom_up_builds.h"
#include "driver/raytracing/top_down_builds.h"

namespace Zarn {

bool isUniform(const TLQAccelerationStructureDescriptor& descriptor) {
    const auto* const primitives =
        dynamic_cast<const TLQPrimitiveAccelerationStructureDescriptor*>(&descriptor);
    if (!primitives) return true;
    const auto& geometries = primitives->geometryDescriptors;
    return std::all_of(geometries.begin(), geometries.end(), [&](const auto& geometry) {
        return geometry->type == geometries.front()->type;
    });
}

bool hasRoomForKeyframes(const GantrelTellanAccelerationStructure& structure,
                         const TLQAccelerationStructureDescriptor& descriptor) {
    const auto* const primitives =
        dynamic_cast<const TLQPrimitiveAccelerationStructureDescriptor*>(&descriptor);
    return !primitives ||
           primitives->motionKeyframeCount <= structure.size() / sizeof(BVHKeyframeSlot);
}

namespace {

/// Only the classic interface can list moving instances whose children it names itself.
bool knowsItsInstances(const TLQAccelerationStructureDescriptor& descriptor) {
    const auto* const instances =
        dynamic_cast<const TLQInstanceAccelerationStructureDescriptor*>(&descriptor);
    if (!instances) return true;
    const bool isClassic = instances->type < instances->version4Types;
    const bool isIndirect =
        dynamic_cast<const TLQIndirectInstanceAccelerationStructureDescriptor*>(instances);
    return instances->instanceDescriptorType <= TLQInstanceDescriptorTypeIndirectMotion &&
           (instances->instanceDescriptorType != TLQInstanceDescriptorTypeMotion ||
            (isClassic && !isIndirect));
}

}  // namespace

const char* addBuild(BuilderStream& stream, DeferredBatches& batches, const BuildRequest& request) {
    const auto& [destination, descriptor, scratch, scratchOffset] = request;
    if (!destination || !descriptor || !scratch) return "Something that is needed is missing";
    if (!isUniform(*descriptor)) return mixedGeometries;
    if (!knowsItsInstances(*descriptor)) {
        return "This acceleration structure cannot have instances of such a type";
    }
    const BVHDescriptor d(stream.generation, *descriptor, false);
    const auto size = calcRiaBvhSize(d);
    if (destination->size() < size.structure) return "The acceleration structure is too small";
    ScratchAllocator allocator(size.structure);
    const bool isTopDown = d.builderKind == BVHBuilderKind::topDown;
    const auto bottomUp = isTopDown ? PLOCScratchInfo() : allocatePLOCScratch(d, allocator);
    const auto topDown =
        isTopDown ? allocateTopDownScratch(d, allocator, size.body) : TopDownScratchInfo();
    if (scratchOffset > scratch->length() ||
        allocator.scratchSize() > scratch->length() - scratchOffset) {
        return "The scratch buffer is too small";
    }
    stream.use(destination->buffer(), BuilderStream::writes);
    stream.use(scratch, BuilderStream::writes);
    allocator.bind(destination->gpuAddress(), scratch->gpuAddress() + roundUp(scratchOffset, 64));

    BuildInputs inputs{d, *descriptor, *destination, allocator, {}, {}};
    if (d.isInstances() && d.instanceDescriptorType < TLQInstanceDescriptorTypeIndirect) {
        inputs.instances = newInstanceTables(stream, instancedStructures(*descriptor));
    }
    if (d.hasTrianglePairs() && d.geometryKind == BVHGeometryKind::triangles) {
        inputs.pairCounts =
            stream.BuilderBufferForPrivateAllocation(d.geometryCount * sizeof(std::uint32_t), true);
    }
    const bool isExtended = d.usage & TLQAccelerationStructureUsageExtendedLimits;
    stream.trace(BuilderStream::Event::build, std::uint64_t(d.builderKind), d.primitiveCount,
                 !d.isInstances(), d.isRefittable() | d.isFastBuild() << 1 | isExtended << 2);
    auto& batch =
        batches.getBatchForCommand({nullptr,
                                    destination,
                                    {scratch->gpuAddress(), scratchOffset, allocator.scratchSize()},
                                    d.isInstances()});
    switch (d.builderKind) {
        case BVHBuilderKind::small:
            batch.smallBuilds[d.referenceClass(d.primitiveCount)].push_back(
                prepareSmallBuild(stream, inputs, bottomUp));
            break;
        case BVHBuilderKind::medium:
            batch.mediumBuilds.push_back(prepareMediumBuild(stream, inputs, bottomUp));
            break;
        case BVHBuilderKind::topDown:
            batch.topDownBuilds.push_back(prepareTopDownBuild(stream, inputs, topDown));
            break;
    }
    return nullptr;
}

}  // namespace Zarn
