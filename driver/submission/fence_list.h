/// The fences that an encoder waits for and updates, until they are written beside its record.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "driver/hardware/kernel_records.h"

struct GantrelTellanCommandBufferStorage;

namespace Zarn {

/// A set of fence indices. They are handed out from the lowest on, so nearly every set is one
/// group.
class FenceList {
public:
    void insertFence(std::uint16_t index);
    void merge(const FenceList& other);
    /// Writes the indices in ascending order; answers the end.
    std::uint16_t* copyFences(std::uint16_t* destination) const;
    void clear();
    std::uint32_t count() const { return _count; }

private:
    static constexpr std::size_t groupSize = 1024;
    using Group = std::array<std::uint64_t, groupSize / 64>;
    Group& groupAt(std::size_t number);

    std::vector<std::unique_ptr<Group>> _groups;  ///< up to the last that was needed
    std::uint32_t _count = 0;
};

/// Of a record. Side 0 is the tiling half of a render pass, and all of anything else while encoders
/// gather them; see `FenceBlock`.
struct RecordFences {
    FenceList waits[2], updates[2];

    void merge(const RecordFences& other) {
        for (int half : {0, 1}) {
            waits[half].merge(other.waits[half]);
            updates[half].merge(other.updates[half]);
        }
    }
};

/// Room in the sideband buffer, where the kernel finds what records point to.
struct SidebandSpan {
    std::uint8_t* cpu;
    std::uint32_t offset;
};
SidebandSpan allocateSideband(GantrelTellanCommandBufferStorage& storage, std::uint32_t size,
                              std::uint32_t alignment = 1);

/// Writes the fences of a record and empties the lists. False when there are none.
bool encodeFences(GantrelTellanCommandBufferStorage& storage, RecordFences& fences,
                  ZarnStreamHardwareCommandRec& record);

}  // namespace Zarn
