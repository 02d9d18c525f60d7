/*
 * Places acceleration structures in buffers and fills them from serialized bytes. A new structure
 * gets a buffer of the size that the serialized form asks for, is bound to it by `initWithBuffer`,
 * and only then receives the copy; loading into an existing structure goes straight to the copy.
 * Sizes for a descriptor come from the structure builder. Creation by size or from a heap is
 * answered as not supported.
 */
#include "platform/gantrel/acceleration_structure.h"

#include "platform/gantrel/device.h"
#include "platform/gantrel/serialized_structure.h"
#include "platform/gantrel/structure_builder.h"

using Structure = GantrelTellanAccelerationStructure;

// A buffer takes precedence, and the offset applies only to it; without one, the address of the
// range is used as it is.
std::uint64_t GantrelDataAddress(const TLQDataReference& data) {
    return data.buffer ? data.buffer->gpuAddress() + data.offset : data.range.address;
}

// ---- Structures

bool Structure::initWithBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                               std::uint32_t resourceIndex) {
    constexpr std::uint64_t alignment = alignof(std::uint64_t);  // of its records
    // Fails without a report. `newStructure` relies on this when it has no buffer to pass.
    if (!buffer) return false;
    // With an alignment of 8, offset 12 is refused and 16 passes if the buffer reaches that far.
    // The test against the length also keeps the subtraction below from wrapping.
    if (offset > buffer->length() || offset % alignment != 0) {
        TLQReportFailure(0, "newAccelerationStructure",
                         "The offset is no multiple of %lu inside the buffer", alignment);
        return false;
    }
    // Comes before the members are set, so a failure here leaves them as they were.
    if (!shareMemory(buffer, offset, buffer->length() - offset)) return false;
    _buffer = buffer;
    _bufferOffset = offset;
    _resourceIndex = resourceIndex;
    return true;
}

std::span<std::uint8_t> Structure::memory() const {
    // Finds the CPU address by the distance between GPU addresses: if the memory starts at 0x1000
    // and the structure at 0x1100, it lies 0x100 behind `cpu`. The span reaches to the end of the
    // buffer, not of the structure. It needs a successful `initWithBuffer`, as it follows both
    // pointers.
    return {_memory->cpu + (_res.baseAddress - _memory->gpuAddress),
            _buffer->length() - _bufferOffset};
}

// ---- Of the framework's own builder

TLQAccelerationStructureSizes GantrelTellanDevice::accelerationStructureSizesWithDescriptor(
    TLQAccelerationStructureDescriptor* descriptor) {
    // Zero stands for a missing descriptor as well as for one that the builder has no size for;
    // both are answered alike.
    const auto size = descriptor ? GantrelStructureBuilder::structureSize(*descriptor) : 0;
    if (size == 0) return notSupported(__func__);
    return {size, GantrelStructureBuilder::scratchBytes, 0};
}

// ---- Serialized structures

namespace {

Ref<Structure> newStructure(GantrelTellanDevice& device,
                            const GantrelSerializedStructure& serialized) {
    const auto size = serialized.structureSize();
    // A size of 0 skips the allocation and leads to a null result through `initWithBuffer`.
    const auto buffer = size ? device.newBufferWithLength(size, 0) : nullptr;
    auto structure = platform::make<Structure>();
    // The order counts: `memory` may be asked for only once the buffer is bound, which the &&
    // ensures. If either step fails, the structure is dropped and null returned.
    return structure->initWithBuffer(buffer.get(), 0, 0) &&
                   serialized.copyTo(structure->memory(),
                                     structure->accelerationStructureUniqueIdentifier())
               ? structure
               : nullptr;
}

// Writes into the memory that the structure already has and allocates nothing. The copy is given
// the identifier of the receiving structure; a null structure gives false.
bool load(Structure* structure, const GantrelSerializedStructure& serialized) {
    return structure && serialized.copyTo(structure->memory(),
                                          structure->accelerationStructureUniqueIdentifier());
}

}  // namespace

/// Not every GPU names itself in what it serializes.
bool GantrelTellanDevice::isCompatibleWithAccelerationStructure(std::uint64_t identifier) {
    // The low half names the chip, the high half holds the raw version: 0x0000000500000000 is chip
    // 0 with raw version 5.
    const auto chip = std::uint32_t(identifier);
    const auto version = Zarn::BVHVersion::fromRaw(std::uint32_t(identifier >> 32));
    // Of the version only the format has to agree, so a difference in its other parts does not
    // matter.
    return (chip == 0 || chip == Zarn::kBvhChipCodes[0]) &&
           version.get<Zarn::BVHVersion::Format>() == Zarn::kBvhVersions[0];
}

Ref<Structure> GantrelTellanDevice::deserializePrimitiveAccelerationStructureFromBytes(
    std::span<const std::uint8_t> bytes, TLQAccelerationStructureDescriptor*) {
    // The descriptor is ignored; size and contents come from the bytes alone.
    return newStructure(*this, {bytes, 0});
}

Ref<Structure> GantrelTellanDevice::deserializeInstanceAccelerationStructureFromBytes(
    std::span<const std::uint8_t> bytes, GantrelInstancedStructures primitives,
    TLQAccelerationStructureDescriptor*) {
    // Differs from the primitive form only in handing on the structures that were passed in with
    // the bytes.
    return newStructure(*this, {bytes, 0, primitives});
}

bool GantrelTellanDevice::deserializePrimitiveAccelerationStructure(
    Structure* structure, std::span<const std::uint8_t> bytes,
    TLQAccelerationStructureDescriptor*) {
    return load(structure, {bytes, 0});
}

bool GantrelTellanDevice::deserializeInstanceAccelerationStructure(
    Structure* structure, std::span<const std::uint8_t> bytes,
    GantrelInstancedStructures primitives, TLQAccelerationStructureDescriptor*) {
    return load(structure, {bytes, 0, primitives});
}

// ---- What the driver makes

TLQSizeAndAlign GantrelTellanDevice::heapAccelerationStructureSizeAndAlignWithSize(std::uint64_t) {
    // From here on the arguments are not looked at, so even invalid ones get the same answer. What
    // `notSupported` returns converts to sizes as well as to references.
    return notSupported(__func__);
}
TLQSizeAndAlign GantrelTellanDevice::heapAccelerationStructureSizeAndAlignWithDescriptor(
    TLQAccelerationStructureDescriptor*) {
    return notSupported(__func__);
}
Ref<Structure> GantrelTellanDevice::newAccelerationStructureWithSize(std::uint64_t, std::uint64_t) {
    return notSupported(__func__);
}
Ref<Structure> GantrelTellanDevice::newAccelerationStructureWithSizeDescriptor(
    std::uint64_t, TLQAccelerationStructureDescriptor*) {
    return notSupported(__func__);
}
Ref<Structure> GantrelTellanDevice::newAccelerationStructureWithBuffer(GantrelTellanBuffer*,
                                                                       std::uint64_t,
                                                                       std::uint64_t) {
    return notSupported(__func__);
}
Ref<Structure> _TLQHeap::newAccelerationStructureWithSize(std::uint64_t, std::uint64_t) {
    return notSupported(__func__);
}
Ref<Structure> _TLQHeap::newAccelerationStructureWithSizeOffset(std::uint64_t, std::uint64_t,
                                                                std::uint64_t) {
    return notSupported(__func__);
}
Ref<Structure> _TLQHeap::newAccelerationStructureWithDescriptor(
    TLQAccelerationStructureDescriptor*) {
    return notSupported(__func__);
}
Ref<Structure> _TLQHeap::newAccelerationStructureWithDescriptor(TLQAccelerationStructureDescriptor*,
                                                                std::uint64_t) {
    // `__func__` holds the bare name, so this overload reports itself just like the one without an
    // offset.
    return notSupported(__func__);
}
