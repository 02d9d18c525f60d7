/// Acceleration structures as an application asks the device for them. Programs traverse them in
/// software; the framework knows their sizes and their serialized form, the driver gives them an
/// index. The other form, for the GPU's own traversal, exists only with `buildBVHForRIA`.
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/raytracing/bvh_sizes.h"
#include "driver/raytracing/serialized_structure.h"
#include "driver/resources/acceleration_structure.h"

using platform::make;
using Zarn::SerializedStructure;

using Emulated = ZarnFenworFamilyRayTracingAccelerationStructureSW;
using Hardware = ZarnFenworFamilyRayTracingAccelerationStructure;

namespace {

template <class Structure>
Ref<GantrelTellanAccelerationStructure> newStructure(ZarnFenworFamilyDevice* device,
                                                     std::uint64_t size,
                                                     std::uint64_t resourceIndex,
                                                     std::uint64_t storageMode) {
    const auto structure = make<Structure>();
    return structure->initWithDevice(device, size, resourceIndex, storageMode) ? structure
                                                                               : nullptr;
}

/// The framework's object has no index, and programs could not traverse it.
Ref<GantrelTellanAccelerationStructure> withIndex(
    ZarnFenworFamilyDevice* device, const Ref<GantrelTellanAccelerationStructure>& source) {
    const auto structure = make<Emulated>();
    return structure->initWithDevice(device, source.get()) ? structure : nullptr;
}

}  // namespace

// ---- Sizes

TLQAccelerationStructureSizes ZarnFenworFamilyDevice::accelerationStructureSizesWithDescriptor(
    TLQAccelerationStructureDescriptor* descriptor) {
    if (!buildBVHForRIA() || !descriptor) {
        return GantrelTellanDevice::accelerationStructureSizesWithDescriptor(descriptor);
    }
    return Zarn::accelerationStructureSizes({_impl->host.riaBvhGenOverride, *descriptor, false});
}

TLQSizeAndAlign ZarnFenworFamilyDevice::heapAccelerationStructureSizeAndAlignWithSize(
    std::uint64_t size) {
    return heapBufferSizeAndAlignWithLength(size, 0);
}

TLQSizeAndAlign ZarnFenworFamilyDevice::heapAccelerationStructureSizeAndAlignWithDescriptor(
    TLQAccelerationStructureDescriptor* descriptor) {
    return heapAccelerationStructureSizeAndAlignWithSize(
        accelerationStructureSizesWithDescriptor(descriptor).accelerationStructureSize);
}

// ---- New structures

Ref<GantrelTellanAccelerationStructure> ZarnFenworFamilyDevice::newAccelerationStructureWithSize(
    std::uint64_t size, std::uint64_t resourceIndex) {
    const auto make = buildBVHForRIA() ? newStructure<Hardware> : newStructure<Emulated>;
    return make(this, size, resourceIndex, TLQStorageModePrivate);
}

Ref<GantrelTellanAccelerationStructure>
ZarnFenworFamilyDevice::newAccelerationStructureWithSizeDescriptor(
    std::uint64_t size, TLQAccelerationStructureDescriptor* descriptor) {
    if (!descriptor) return newAccelerationStructureWithSize(size, 0);
    const auto make = buildBVHForRIA() ? newStructure<Hardware> : newStructure<Emulated>;
    return make(this, size, descriptor->forceResourceIndex ? descriptor->resourceIndex : 0,
                descriptor->storageMode);
}

Ref<GantrelTellanAccelerationStructure> ZarnFenworFamilyDevice::newAccelerationStructureWithBuffer(
    GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t resourceIndex) {
    if (buildBVHForRIA()) {
        constexpr auto method = "newAccelerationStructureWithBuffer:offset:resourceIndex:";
        TLQReportFailure(0, method, "%s not supported for RIA BVH", method);
        return nullptr;
    }
    const auto structure = make<Emulated>();
    return structure->initWithBuffer(buffer, offset, this, resourceIndex) ? structure : nullptr;
}

// ---- Serialized structures

Ref<GantrelTellanAccelerationStructure>
ZarnFenworFamilyDevice::deserializePrimitiveAccelerationStructureFromBytes(
    std::span<const std::uint8_t> bytes, TLQAccelerationStructureDescriptor* descriptor) {
    if (buildBVHForRIA()) {
        return SerializedStructure{bytes, _impl->host.riaBvhGenOverride}.newStructure(this);
    }
    return withIndex(this, GantrelTellanDevice::deserializePrimitiveAccelerationStructureFromBytes(
                               bytes, descriptor));
}

Ref<GantrelTellanAccelerationStructure>
ZarnFenworFamilyDevice::deserializeInstanceAccelerationStructureFromBytes(
    std::span<const std::uint8_t> bytes, GantrelInstancedStructures primitiveAccelerationStructures,
    TLQAccelerationStructureDescriptor* descriptor) {
    if (buildBVHForRIA()) {
        return SerializedStructure{bytes, _impl->host.riaBvhGenOverride,
                                   primitiveAccelerationStructures}
            .newStructure(this);
    }
    return withIndex(this, GantrelTellanDevice::deserializeInstanceAccelerationStructureFromBytes(
                               bytes, primitiveAccelerationStructures, descriptor));
}

bool ZarnFenworFamilyDevice::deserializePrimitiveAccelerationStructure(
    GantrelTellanAccelerationStructure* structure, std::span<const std::uint8_t> bytes,
    TLQAccelerationStructureDescriptor* descriptor) {
    if (buildBVHForRIA()) {
        return SerializedStructure{bytes, _impl->host.riaBvhGenOverride}.load(structure);
    }
    return GantrelTellanDevice::deserializePrimitiveAccelerationStructure(structure, bytes,
                                                                          descriptor);
}

bool ZarnFenworFamilyDevice::deserializeInstanceAccelerationStructure(
    GantrelTellanAccelerationStructure* structure, std::span<const std::uint8_t> bytes,
    GantrelInstancedStructures primitiveAccelerationStructures,
    TLQAccelerationStructureDescriptor* descriptor) {
    if (buildBVHForRIA()) {
        return SerializedStructure{bytes, _impl->host.riaBvhGenOverride,
                                   primitiveAccelerationStructures}
            .load(structure);
    }
    return GantrelTellanDevice::deserializeInstanceAccelerationStructure(
        structure, bytes, primitiveAccelerationStructures, descriptor);
}
