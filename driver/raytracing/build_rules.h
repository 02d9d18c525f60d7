/// What all builders tell their kernels in the same way.
#pragma once

#include "driver/hardware/bvh_records.h"
#include "driver/raytracing/bvh_descriptor.h"

namespace Zarn {

/// Says what a structure is.
inline BVHVersion versionWord(const BVHDescriptor& descriptor, bool pairs, bool motion) {
    return BVHVersion::fromRaw(kBvhVersions[descriptor.riaGen])
        .set<BVHVersion::TrianglePairs>(pairs)
        .set<BVHVersion::Motion>(motion)
        .set<BVHVersion::Instances>(descriptor.isInstances());
}

/// Of an instance's mask, which counts.
inline std::uint32_t instanceMaskBits(const BVHDescriptor& descriptor) {
    return descriptor.usage & TLQAccelerationStructureUsageExtendedLimits ? ~0u : 0xFF;
}

/// By which kernels read the descriptors of instances that rest.
inline std::uint32_t instanceDescriptorLayout(const BVHDescriptor& descriptor) {
    return descriptor.instanceDescriptorType == TLQInstanceDescriptorTypeUserID     ? 2
           : descriptor.instanceDescriptorType == TLQInstanceDescriptorTypeIndirect ? 1
                                                                                    : 0;
}

/// Bytes that a threadgroup needs to write a node and its leaves.
std::uint16_t nodeMemoryLength(const BVHDescriptor& descriptor);

}  // namespace Zarn
