/// What kernels learn of an application's geometry: a record for each, with the addresses of its
/// data, and behind them where the data of each keyframe lie.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>

#include "platform/tellan/tlq_ray_tracing.h"

namespace platform::gpu {

/// Why there is no tree over such things, or null.
const char* whyNoTree(const TLQAccelerationStructureDescriptor& descriptor);

/// Whether a structure of so many bytes can have something for each keyframe.
bool hasRoomForKeyframes(std::uint64_t structureBytes,
                         const TLQAccelerationStructureDescriptor& descriptor);

/// Kernels count with 32 bits. What an application counts stops at the largest number.
constexpr std::uint32_t counted(std::uint64_t count) {
    return std::uint32_t(std::min<std::uint64_t>(count, ~0u));
}

/// Elements without a stride follow each other.
constexpr std::uint64_t strideOr(std::uint64_t stride, std::uint64_t elementBytes) {
    return stride ? stride : elementBytes;
}

/// Bytes of the tree's copy of the application's data: for one primitive, and for all of a
/// geometry.
std::uint64_t primitiveDataStride(const TLQAccelerationStructureGeometryDescriptor& geometry);
std::uint64_t primitiveDataBytes(const TLQAccelerationStructureGeometryDescriptor& geometry);

/// Whether leaves reach from one keyframe to the next. The classic interface says it for the whole
/// structure.
bool hasMovingGeometries(const TLQPrimitiveAccelerationStructureDescriptor& descriptor);

std::uint64_t geometryRecordBytes(const TLQPrimitiveAccelerationStructureDescriptor& descriptor);
/// Answers where data lie. They are used from now on.
using UseData = std::function<std::uint64_t(const TLQDataReference& data)>;
/// `gpuAddress`: of the memory behind `to`.
void writeGeometryRecords(const TLQPrimitiveAccelerationStructureDescriptor& descriptor,
                          std::uint8_t* to, std::uint64_t gpuAddress, const UseData& use);

}  // namespace platform::gpu
