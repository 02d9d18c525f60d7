/// What the runtime asks about an argument buffer: its size, and what was encoded into it.
#pragma once

#include <optional>
#include <span>

#include "driver/programs/indirect_argument_layout.h"
#include "driver/resources/mempool.h"
#include "platform/gantrel/indirect.h"

namespace Zarn {
/// The bytes of the buffer from the offset on; none without a buffer that the CPU can reach.
std::span<std::uint8_t> argumentBytes(const GantrelTellanBuffer* buffer, std::uint64_t offset);
}  // namespace Zarn

class ZarnFenworFamilyIndirectArgumentBufferLayout final : public _TLQIndirectArgumentBufferLayout {
public:
    bool initWithStructType(TLQStructType* type) override;

    const Zarn::Fenwo::IndirectArgumentLayout& impl() const { return *_impl; }

    std::uint64_t encodedLength() const override { return _impl->encodedLength(); }
    std::uint64_t alignment() const override { return _impl->alignment(); }
    std::uint64_t constantOffsetAtIndex(std::uint64_t index) const override {
        const auto offset = _impl->offset(index);
        return offset == _impl->nowhere ? 0 : offset;
    }
    bool bufferLayoutMatchesFrontEndLayout() const override { return true; }

    // This GPU needs no marks by which layouts would be told apart.
    std::uint64_t hashValue() const override { return noHash; }
    std::uint64_t hashOffset() const override { return noHash; }
    std::uint64_t hashMask() const override { return noHash; }
    std::uint64_t hashSignature() const override { return noHash; }

    // 0 where nothing was encoded, and for what does not lie inside the buffer.
#define READER(name)                                                                           \
    std::uint64_t name(std::uint64_t index, GantrelTellanBuffer* buffer, std::uint64_t offset) \
        const override;
    READER(virtualAddressForBufferAtIndex)
    READER(uniqueIdentifierForTextureAtIndex)
    READER(uniqueIdentifierForSamplerAtIndex)
    READER(uniqueIdentifierForRenderPipelineAtIndex)
    READER(uniqueIdentifierForComputePipelineAtIndex)
    READER(uniqueIdentifierForIndirectCommandBufferAtIndex)
    READER(uniqueIdentifierForVisibleFunctionTableAtIndex)
    READER(uniqueIdentifierForIntersectionFunctionTableAtIndex)
    READER(uniqueIdentifierForAccelerationStructureAtIndex)
    READER(uniqueIdentifierForInstanceAccelerationStructureAtIndex)
    READER(uniqueIdentifierForPrimitiveAccelerationStructureAtIndex)
#undef READER

private:
    static constexpr std::uint64_t noHash = 0xFFFFFFFF;

    std::uint64_t word(std::uint64_t index, const GantrelTellanBuffer* buffer,
                       std::uint64_t offset) const;
    /// What an object left in the pool at the index that was encoded for it.
    std::uint64_t identifier(Zarn::Mempool Zarn::IndexPools::*pool, std::uint64_t index,
                             const GantrelTellanBuffer* buffer, std::uint64_t offset) const;

    std::optional<const Zarn::Fenwo::IndirectArgumentLayout> _impl;
};
