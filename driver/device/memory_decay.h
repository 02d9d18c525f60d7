/// Gives memory back that the device may need again: little by little while it is idle, at once
/// when the host runs short. Knows from the command buffers when the device is busy.
#pragma once

#include <cstdint>
#include <mutex>

#include "driver/programs/uber_variant_uses.h"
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

    /// Trims the recycled blocks by the fraction; from 0.99 on also empty heap chunks and the
    /// internal buffers.
    void purgeDevice(float fraction);

    /// Of the programs that begin and end tiles.
    UberVariantUses backgroundObjects, endOfTiles;

private:
    void decay();
    void relieve(std::uint32_t pressure);

    Device& _device;

    /// The decay holds it while it purges: a command buffer that starts meanwhile waits. Purges on
    /// demand do not take it; what they trim has locks of its own.
    std::mutex _activityLock;
    std::int32_t _active = 0;
    std::uint64_t _idleSince = 0;  ///< microseconds of the host's clock
    bool _purged = false;          ///< everything, in this idle period

    Ref<platform::WorkQueue> _queue;
    Ref<platform::Timer> _timer;
    Ref<platform::PressureSource> _pressure;
};

}  // namespace Zarn
