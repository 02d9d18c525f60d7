/*
 * Gives an acceleration structure its memory and an index, and writes its GPU address into the
 * device's pool under that index. Both forms end in the same step; an init that is given only a
 * length makes a buffer first.
 */
#include "driver/resources/acceleration_structure.h"

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

bool ZarnAccelerationStructure::initInPool(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                           ZarnFenworFamilyDevice* device,
                                           std::uint64_t resourceIndex) {
    // The inits with a length pass on what the device gave them unchecked, so a failed allocation
    // ends here.
    if (!buffer) return false;
    auto& pool = device->impl()->pools->accelerationStructures;
    _slot = pool.allocate(1, resourceIndex);
    if (!_slot) return false;
    // Includes the offset, as a structure need not begin where its buffer does.
    pool.write(_slot.index(), buffer->gpuAddress() + offset);
    return GantrelTellanAccelerationStructure::initWithBuffer(buffer, offset, _slot.index());
}

bool ZarnFenworFamilyRayTracingAccelerationStructureSW::initWithDevice(
    ZarnFenworFamilyDevice* device, std::uint64_t length, std::uint64_t resourceIndex,
    std::uint64_t storageMode) {
    const auto buffer =
        device->newBufferWithLength(length, TLQResourceOptionsWithStorageMode(0, storageMode));
    return initInPool(buffer.get(), 0, device, resourceIndex);
}

bool ZarnFenworFamilyRayTracingAccelerationStructure::initWithDevice(ZarnFenworFamilyDevice* device,
                                                                     std::uint64_t length,
                                                                     std::uint64_t resourceIndex,
                                                                     std::uint64_t storageMode) {
    TLQBufferDescriptor descriptor;
    descriptor.length = length;
    // A descriptor is used instead of a plain length so that an alignment can be asked for.
    descriptor.alignment = 256;
    descriptor.resourceOptions = TLQResourceOptionsWithStorageMode(0, storageMode);
    const auto buffer = device->newBufferWithDescriptor(&descriptor);
    return initWithBuffer(buffer.get(), device, resourceIndex);
}
