/// Gives memory back that the device may need again: little by little while it is idle, at once
/// when the host runs short. Knows from the command buffers when the device is busy.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "driver/programs/uber_variant_uses.h"
#include "platform/runtime/thread_share.h"
#include "platform/runtime/work_queue.h"

namespace Zarn {

class Device;

class MemoryDecay {
public:
    explicit MemoryDecay(Device& device);
    ~MemoryDecay();

    /// Starts to watch the clock and the host. Before that, nothing decays by itself.
    void start();
    // A command buffer took, and gave back, its implementation block.
    void activityStarted();
    void activityCompleted();

    /// Trims the recycled blocks by the fraction; from 0.99 on also empty heap chunks, the internal
    /// buffers and what finished command buffers and small buffers left for the next ones.
    void purgeDevice(float fraction);

    /// Of the programs that begin and end tiles.
    UberVariantUses backgroundObjects, endOfTiles;

private:
    void decay();
    void relieve(std::uint32_t pressure);

    /// Command buffers since the device began, counted by threads side by side.
    struct alignas(64) Activity {
        std::atomic<std::uint64_t> started{0}, completed{0};
        std::atomic<std::uint64_t> lastCompletion{0};  ///< microseconds of the host's clock
    };

    Device& _device;
    std::array<Activity, platform::threadShareCount> _activity;
    // Of the decay alone.
    std::uint64_t _startTime = 0;
    std::uint64_t _startedAtPurge = ~0ull;  ///< since then everything is purged

    Ref<platform::WorkQueue> _queue;
    Ref<platform::Timer> _timer;
    Ref<platform::PressureSource> _pressure;
};

}  // namespace Zarn
