#include "driver/raytracing/build_resources.h"

#include "platform/gantrel/acceleration_structure.h"
#include "platform/gpu/bvh_geometry.h"

namespace Zarn {
namespace {

void useInstances(BuilderStream& stream,
                  const TLQInstanceAccelerationStructureDescriptor& instances) {
    const auto use = [&](const TLQDataReference& data) {
        stream.use(data.buffer.get(), BuilderStream::reads);
    };
    use(instances.instanceDescriptorBuffer);
    use(instances.motionTransformBuffer);
    if (const auto* indirect =
            dynamic_cast<const TLQIndirectInstanceAccelerationStructureDescriptor*>(&instances)) {
        use(indirect->instanceCountBuffer);
        use(indirect->motionTransformCountBuffer);
    }
    for (const auto& child : instances.instancedAccelerationStructures) {
        if (!child) continue;
        stream.use(child->buffer(), BuilderStream::reads);
        // Refits look it up by its index, which must not become another structure's before.
        stream.encoder.impl().common.keep(child.get());
    }
}

}  // namespace

BuilderBuffer newResourceBuffer(BuilderStream& stream, const BVHDescriptor& descriptor,
                                const TLQAccelerationStructureDescriptor& application,
                                std::uint64_t instanceInputs) {
    if (const auto* instances =
            dynamic_cast<const TLQInstanceAccelerationStructureDescriptor*>(&application)) {
        constexpr std::uint32_t inputBytes = 24, movingInputBytes = 56;
        useInstances(stream, *instances);
        BVHGeometryRecord record;
        record.boxes = instanceInputs;
        record.boxStride = descriptor.isMotion() ? movingInputBytes : inputBytes;
        record.primitiveCount = descriptor.instanceCount;
        return stream.copyOf(record);
    }
    const auto* const primitives =
        dynamic_cast<const TLQPrimitiveAccelerationStructureDescriptor*>(&application);
    if (!primitives) return stream.copyOf(BVHGeometryRecord());
    const auto buffer = stream.BuilderBufferForPrivateAllocation(
        platform::gpu::geometryRecordBytes(*primitives), false);
    platform::gpu::writeGeometryRecords(*primitives, buffer.cpuAddress, buffer.gpuAddress,
                                        [&](const TLQDataReference& data) {
                                            stream.use(data.buffer.get(), BuilderStream::reads);
                                            return GantrelDataAddress(data);
                                        });
    return buffer;
}

}  // namespace Zarn
