/// Where draws find indices and tessellation factors, and how much of that the GPU may read. For
/// the encoders and for indirect command buffers.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "driver/common/bits.h"
#include "platform/gantrel/resource.h"
#include "platform/tellan/tlq_types.h"

namespace Zarn {

/// Nowhere without a buffer.
struct BufferPlace {
    GantrelTellanBuffer* buffer = nullptr;
    std::uint64_t offset = 0;

    std::uint64_t address() const { return (buffer ? buffer->gpuAddress() : 0) + offset; }
    friend bool operator==(const BufferPlace&, const BufferPlace&) = default;
};

/// Memory from an address to the end of its buffer.
struct MemoryToEnd {
    std::uint64_t address = 0, bytes = 0;

    MemoryToEnd(std::uint64_t address, std::uint64_t bytes) : address(address), bytes(bytes) {}
    explicit MemoryToEnd(const BufferPlace& place)
        : MemoryToEnd(place.address(), place.buffer && place.offset < place.buffer->length()
                                           ? place.buffer->length() - place.offset
                                           : 0) {}

    /// The last one that the GPU reads, counted from the word in which the memory begins.
    std::uint32_t lastWord() const {
        constexpr std::uint64_t wordBytes = 4, most = std::numeric_limits<std::uint32_t>::max();
        const auto words = divideUp(address % wordBytes + bytes, wordBytes);
        return std::uint32_t(std::min(std::max<std::uint64_t>(words, 1) - 1, most));
    }
};

/// Why a draw cannot read so many indices of an API's type from there; null where it can.
inline const char* reasonAgainstIndices(const MemoryToEnd& memory, std::uint64_t type,
                                        std::uint64_t count) {
    if (type > TLQIndexTypeUInt32) return "There is no such type of indices";
    return memory.bytes == 0 && count != 0 ? "There are no indices behind the offset" : nullptr;
}

/// What draws of patches read by index.
struct Patches {
    std::uint32_t controlPoints = 0;           ///< of each patch
    BufferPlace indices, controlPointIndices;  ///< of those that are drawn; none: all in a row
};

}  // namespace Zarn
