/// Uber variants stand in for whole classes of programs until the exact one is compiled. This knows
/// how many commands in flight use those of one kind; soon after the last of them has gone, the
/// variants go too.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

#include "platform/runtime/mutex.h"
#include "platform/runtime/work_queue.h"

namespace Zarn {

class UberVariantUses {
public:
    /// Held by whoever takes such a variant, until it has counted the use.
    platform::Mutex lock;
    /// Drops the variants of the kind. Set by who keeps them, before there are any; called with the
    /// lock held.
    std::function<void()> prune;

    void add() { ++_live; }
    /// Of a command that is gone.
    void remove(std::uint64_t uses);

    /// Needed before the first use. The queue is where variants are dropped.
    void start(platform::WorkQueue& queue);
    /// What is on the queue already may still run.
    void stop();

private:
    void pruneUnused();

    std::atomic<std::uint64_t> _live{0};
    Ref<platform::Timer> _timer;
};

}  // namespace Zarn
