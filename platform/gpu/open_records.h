/// Encoder records that have arrived at the GPU and have not begun. Residency lists, fences and
/// stage barriers order them, within a submission and across those of a queue; whatever these leave
/// open may happen in any order.
///
/// A render pass works on its vertices, then on its pixels. Each half waits for what its own words
/// name, and is waited for by itself: vertices may begin while pixels of earlier passes are to
/// come.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/gpu/free_choice.h"
#include "platform/gpu/kernel.h"
#include "platform/gpu/render_interpreter.h"
#include "platform/gpu/tracked_queues.h"
#include "platform/gpu/walker.h"
#include "platform/runtime/settings.h"

namespace platform::gpu {

struct OpenSubmission;

struct OpenRecord {
    OpenSubmission* owner;
    std::size_t number;  ///< of its command
    const RecordSegment* segment;
    std::span<const std::uint8_t> bytes;
    RecordPart part = RecordPart::whole;
    std::shared_ptr<PixelWork> pixelWork = {};  ///< what the vertices of a pass leave to its pixels
};

/// One that has arrived and is not complete.
struct OpenSubmission {
    Submission submission;
    EarlierWork earlier;
    WalkResult result;
    std::size_t bytesRead = 0, commandsRead = 0, recordsRead = 0;
    bool isChecked = false;              ///< if that is wanted
    bool isRead = false;                 ///< to its last command
    std::size_t openRecords = 0;         ///< halves count
    std::vector<OpenRecord> unfinished;  ///< of a submission with a fault
};

class OpenRecords {
public:
    /// They arrive in the order of their commands.
    void add(OpenRecord record);
    bool isEmpty() const { return _waiting.empty(); }
    /// The GPU takes no more before it has begun one. Where nothing is checked, it begins at once.
    bool isFull() const { return _waiting.size() >= (settings().checkSubmissions ? room : 1); }
    /// One that may begin; what waits for it may follow.
    OpenRecord take();

private:
    static constexpr std::size_t room = 16;  ///< halves count

    struct Waiting {
        OpenRecord record;
        std::uint64_t arrival;
        std::vector<ResourceUse> resources = {};  ///< by their identifiers
        std::vector<std::uint16_t> updates = {};  ///< fences
        std::uint32_t stages = 0;                 ///< of its work
        bool isTimestamp = false;                 ///< of all the work before it
        bool isSkipped = false;
        std::uint32_t blockedStages = 0;        ///< of later records: barriers let them wait for it
        std::vector<std::uint64_t> waits = {};  ///< for these arrivals
    };
    struct Order;

    void addPart(const OpenRecord& part, const Order& order);
    void push(Waiting part);

    FreeChoice _choice{0};
    std::uint64_t _arrivals = 0;
    std::vector<Waiting> _waiting;
};

}  // namespace platform::gpu
