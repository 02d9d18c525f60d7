/// Acceleration structures: a tree over primitives or instances in a buffer of its own. Programs
/// know a structure by its index in a pool of the device, whose entry tells where it lies.
/// There are two forms: one that programs traverse in software, which is what applications get, and
/// one for the GPU's own traversal, which only the driver's builder writes.
#pragma once

#include <cstdint>

#include "driver/resources/mempool.h"
#include "platform/gantrel/acceleration_structure.h"

class ZarnFenworFamilyDevice;

/// What the two forms have in common.
class ZarnAccelerationStructure : public GantrelTellanAccelerationStructure {
protected:
    /// `resourceIndex` 0: any that is free.
    bool initInPool(GantrelTellanBuffer* buffer, std::uint64_t offset,
                    ZarnFenworFamilyDevice* device, std::uint64_t resourceIndex);

    Zarn::RangeAllocation _slot;
};

class ZarnFenworFamilyRayTracingAccelerationStructureSW final : public ZarnAccelerationStructure {
public:
    bool initWithBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                        ZarnFenworFamilyDevice* device, std::uint64_t resourceIndex = 0) {
        return initInPool(buffer, offset, device, resourceIndex);
    }
    bool initWithDevice(ZarnFenworFamilyDevice* device, std::uint64_t length,
                        std::uint64_t resourceIndex, std::uint64_t storageMode);
    /// The same memory as a structure of the framework, which has no index.
    bool initWithDevice(ZarnFenworFamilyDevice* device, GantrelTellanAccelerationStructure* src) {
        return src && initInPool(src->buffer(), src->bufferOffset(), device, 0);
    }
};

class ZarnFenworFamilyRayTracingAccelerationStructure final : public ZarnAccelerationStructure {
public:
    bool initWithDevice(ZarnFenworFamilyDevice* device, std::uint64_t length,
                        std::uint64_t resourceIndex = 0,
                        std::uint64_t storageMode = TLQStorageModePrivate);
    /// The buffer is exactly as long as the structure.
    bool initWithBuffer(GantrelTellanBuffer* buffer, ZarnFenworFamilyDevice* device,
                        std::uint64_t resourceIndex) {
        return initInPool(buffer, 0, device, resourceIndex);
    }
};
