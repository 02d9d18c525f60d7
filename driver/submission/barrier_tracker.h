/// Barriers that an application asks for on an encoder, until the record ends that carries them.
/// Back-facing ones look at earlier work: the record, and what follows it, waits for that.
/// Front-facing ones let later work wait for the record and what came before it.
#pragma once

#include <cstdint>

#include "driver/hardware/kernel_records.h"

namespace Zarn {

/// From the API's stages; those that it does not name are ignored.
std::uint32_t internalStages(std::uint64_t stages);

struct BarrierTracker {
    struct Barrier {
        std::uint32_t after = 0, before = 0;
        void add(std::uint64_t afterStages, std::uint64_t beforeStages) {
            after |= internalStages(afterStages);
            before |= internalStages(beforeStages);
        }
        bool any() const { return (after | before) != 0; }
        void merge(const Barrier& other) {
            after |= other.after;
            before |= other.before;
        }
    };

    /// Applications order work by the last use of a resource, even if that had nothing to do. So an
    /// encoder counts as work of all stages that it is there for, beside those of what it does. Its
    /// barriers and fences may name more of them.
    void countAs(std::uint64_t ownStages) { countedAs |= internalStages(ownStages); }

    /// True for the first barrier that must be visible at once: it also goes into the stream.
    bool addBackFacingBarrier(std::uint64_t afterStages, std::uint64_t beforeStages,
                              std::uint64_t options);
    void addFrontFacingBarrier(std::uint64_t afterStages, std::uint64_t beforeStages,
                               std::uint64_t options);
    /// For a record that renders, but is no pass of the application: both halves do this work, and
    /// stand for what the encoder did before.
    void workInBothHalves(WorkStage stage) { workKindB = workKindA |= std::uint32_t(stage); }
    /// For work that becomes the next part of the same record.
    void merge(const BarrierTracker& next);

    /// Front-facing barriers and the kinds of work also count for the encoder's next record; behind
    /// one that the kernel passes over, all barriers do.
    void encode(ZarnStreamHardwareCommandRec& record);

    Barrier backFacing, frontFacing;
    Barrier immediateBackFacing, immediateFrontFacing;
    std::uint32_t workKindA = 0;  ///< `WorkStage` bits of what the record does
    std::uint32_t workKindB = 0;  ///< those of its rendering half
    std::uint32_t countedAs = 0;  ///< and what it counts as beside that
    bool immediateUsed = false;   ///< since the last record
};

}  // namespace Zarn
