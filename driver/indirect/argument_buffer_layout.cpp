#include "driver/indirect/argument_buffer_layout.h"

#include <cstring>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

using Layout = ZarnFenworFamilyIndirectArgumentBufferLayout;
using Zarn::IndexPools;

std::span<std::uint8_t> Zarn::argumentBytes(const GantrelTellanBuffer* buffer,
                                            std::uint64_t offset) {
    if (!buffer || !buffer->contents() || offset > buffer->length()) return {};
    return {static_cast<std::uint8_t*>(buffer->contents()) + offset, buffer->length() - offset};
}

bool Layout::initWithStructType(TLQStructType* type) {
    if (type) _impl.emplace(*type);
    return type;
}

// ---- What was encoded

std::uint64_t Layout::word(std::uint64_t index, const GantrelTellanBuffer* buffer,
                           std::uint64_t offset) const {
    const auto bytes = Zarn::argumentBytes(buffer, offset);
    const auto place = _impl->offset(index);
    std::uint64_t word = 0;
    if (place <= bytes.size() && bytes.size() - place >= sizeof word) {
        std::memcpy(&word, bytes.data() + place, sizeof word);
    }
    return word;
}

std::uint64_t Layout::identifier(Zarn::Mempool IndexPools::*pool, std::uint64_t index,
                                 const GantrelTellanBuffer* buffer, std::uint64_t offset) const {
    const auto resourceIndex = std::uint32_t(word(index, buffer, offset));
    if (resourceIndex == 0) return 0;
    const auto& owner = static_cast<const ZarnFenworFamilyDevice&>(*device.get());
    return (owner.impl()->pools.get()->*pool).read<std::uint64_t>(resourceIndex);
}

#define READER(name)                                                             \
    std::uint64_t Layout::name(std::uint64_t index, GantrelTellanBuffer* buffer, \
                               std::uint64_t offset) const
READER(virtualAddressForBufferAtIndex) { return word(index, buffer, offset); }
READER(uniqueIdentifierForTextureAtIndex) { return word(index, buffer, offset); }
READER(uniqueIdentifierForSamplerAtIndex) { return word(index, buffer, offset); }
READER(uniqueIdentifierForRenderPipelineAtIndex) {
    return identifier(&IndexPools::pipelines, index, buffer, offset);
}
READER(uniqueIdentifierForComputePipelineAtIndex) {
    return identifier(&IndexPools::pipelines, index, buffer, offset);
}
READER(uniqueIdentifierForIndirectCommandBufferAtIndex) {
    return identifier(&IndexPools::indirectCommandBuffers, index, buffer, offset);
}
READER(uniqueIdentifierForVisibleFunctionTableAtIndex) {
    return identifier(&IndexPools::functionTables, index, buffer, offset);
}
READER(uniqueIdentifierForIntersectionFunctionTableAtIndex) {
    return identifier(&IndexPools::functionTables, index, buffer, offset);
}
READER(uniqueIdentifierForAccelerationStructureAtIndex) {
    return identifier(&IndexPools::accelerationStructures, index, buffer, offset);
}
READER(uniqueIdentifierForInstanceAccelerationStructureAtIndex) {
    return uniqueIdentifierForAccelerationStructureAtIndex(index, buffer, offset);
}
READER(uniqueIdentifierForPrimitiveAccelerationStructureAtIndex) {
    return uniqueIdentifierForAccelerationStructureAtIndex(index, buffer, offset);
}
#undef READER
