#include "platform/gantrel/acceleration_structure.h"

#include <cstring>

#include "platform/gantrel/device.h"

using Structure = GantrelTellanAccelerationStructure;

std::uint64_t GantrelDataAddress(const TLQDataReference& data) {
    return data.buffer ? data.buffer->gpuAddress() + data.offset : data.range.address;
}

// ---- Structures

bool Structure::initWithBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                               std::uint32_t resourceIndex) {
    if (!buffer || offset > buffer->length() ||
        !shareMemory(buffer, offset, buffer->length() - offset)) {
        return false;
    }
    _buffer = buffer;
    _bufferOffset = offset;
    _resourceIndex = resourceIndex;
    return true;
}

std::span<std::uint8_t> Structure::memory() const {
    return {_memory->cpu + (_res.baseAddress - _memory->gpuAddress),
            _buffer->length() - _bufferOffset};
}

// ---- Sizes

TLQAccelerationStructureSizes GantrelTellanDevice::accelerationStructureSizesWithDescriptor(
    TLQAccelerationStructureDescriptor* descriptor) {
    // A binary tree over the primitives, and one number for each while it is sorted.
    constexpr std::uint64_t headerBytes = 256, nodeBytes = 32, keyBytes = 16;
    constexpr std::uint64_t mostPrimitives = 1 << 30;
    const auto count = descriptor ? descriptor->primitiveCount() : 0;
    if (!descriptor || count > mostPrimitives) return notSupported(__func__);
    const bool refits = descriptor->usage & TLQAccelerationStructureUsageRefit;
    return {headerBytes + 2 * nodeBytes * count, headerBytes + keyBytes * count,
            refits ? headerBytes + sizeof(std::uint32_t) * count : 0};
}

// ---- Serialized structures

namespace {

/// The bytes of a serialized structure, and what it refers to.
struct Serialized {
    std::span<const std::uint8_t> bytes;
    bool isInstance;
    GantrelInstancedStructures instanced = {};

    /// Of the structure; 0 when the bytes are damaged, or not what the caller takes them for.
    std::uint64_t size(GantrelTellanDevice& device) const {
        GantrelSerializedStructure header;
        if (bytes.size() < sizeof header) return 0;
        std::memcpy(&header, bytes.data(), sizeof header);
        const bool usable = device.isCompatibleWithAccelerationStructure(header.format) &&
                            header.size == bytes.size() - sizeof header &&
                            header.isInstance == isInstance &&
                            header.instancedCount == instanced.size() &&
                            header.size / sizeof(std::uint64_t) >= instanced.size();
        return usable ? header.size : 0;
    }

    void copyTo(std::span<std::uint8_t> memory) const {
        const auto body = bytes.subspan(sizeof(GantrelSerializedStructure));
        std::memcpy(memory.data(), body.data(), body.size());
        for (std::size_t i = 0; i < instanced.size(); ++i) {
            const auto identifier =
                instanced[i] ? instanced[i]->accelerationStructureUniqueIdentifier() : 0;
            std::memcpy(&memory[i * sizeof identifier], &identifier, sizeof identifier);
        }
    }

    Ref<Structure> makeStructure(GantrelTellanDevice& device) const {
        const auto length = size(device);
        const auto buffer = length ? device.newBufferWithLength(length, 0) : nullptr;
        auto structure = platform::make<Structure>();
        if (!structure->initWithBuffer(buffer.get(), 0, 0)) return nullptr;
        copyTo(structure->memory());
        return structure;
    }

    bool load(GantrelTellanDevice& device, Structure* structure) const {
        const auto length = size(device);
        if (!structure || length == 0 || length > structure->memory().size()) return false;
        copyTo(structure->memory());
        return true;
    }
};

}  // namespace

bool GantrelTellanDevice::isCompatibleWithAccelerationStructure(std::uint64_t identifier) {
    return identifier == GantrelSerializedStructure::currentFormat;
}

Ref<Structure> GantrelTellanDevice::deserializePrimitiveAccelerationStructureFromBytes(
    std::span<const std::uint8_t> bytes, TLQAccelerationStructureDescriptor*) {
    return Serialized{bytes, false}.makeStructure(*this);
}

Ref<Structure> GantrelTellanDevice::deserializeInstanceAccelerationStructureFromBytes(
    std::span<const std::uint8_t> bytes, GantrelInstancedStructures primitives,
    TLQAccelerationStructureDescriptor*) {
    return Serialized{bytes, true, primitives}.makeStructure(*this);
}

bool GantrelTellanDevice::deserializePrimitiveAccelerationStructure(
    Structure* structure, std::span<const std::uint8_t> bytes,
    TLQAccelerationStructureDescriptor*) {
    return Serialized{bytes, false}.load(*this, structure);
}

bool GantrelTellanDevice::deserializeInstanceAccelerationStructure(
    Structure* structure, std::span<const std::uint8_t> bytes,
    GantrelInstancedStructures primitives, TLQAccelerationStructureDescriptor*) {
    return Serialized{bytes, true, primitives}.load(*this, structure);
}

// ---- What the driver makes

TLQSizeAndAlign GantrelTellanDevice::heapAccelerationStructureSizeAndAlignWithSize(std::uint64_t) {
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
    return notSupported(__func__);
}
