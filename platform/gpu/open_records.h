/// Encoder records that have arrived at the GPU and have not begun. Residency lists, fences and
/// stage barriers order them; whatever these leave open may happen in any order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/gpu/free_choice.h"
#include "platform/gpu/kernel.h"

namespace platform::gpu {

struct OpenRecord {
    std::size_t number;  ///< of its command
    const RecordSegment* segment;
    std::span<const std::uint8_t> bytes;
};

class OpenRecords {
public:
    OpenRecords(const Submission& submission, FreeChoice choice)
        : _submission(submission), _choice(choice) {}

    /// They arrive in the order of their commands.
    void add(const OpenRecord& record);
    bool isEmpty() const { return _waiting.empty(); }
    /// The GPU takes no more before it has begun one.
    bool isFull() const { return _waiting.size() == room; }
    /// One that may begin; what waits for it may follow.
    OpenRecord take();

private:
    static constexpr std::size_t room = 8;

    struct Waiting {
        OpenRecord record;
        std::vector<ResourceUse> resources;   ///< by their identifiers
        std::vector<std::uint16_t> updates;   ///< fences
        std::uint32_t stages;                 ///< of its work
        std::uint32_t blockedStages = 0;      ///< of later records: barriers let them wait for it
        std::vector<std::size_t> waits = {};  ///< numbers of records
    };

    const Submission& _submission;
    FreeChoice _choice;
    std::vector<Waiting> _waiting;
};

}  // namespace platform::gpu
