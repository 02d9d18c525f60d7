/// A lock for a few instructions where others hardly ever come by: half the price of a mutex. Who
/// does meet somebody lets him run.
#pragma once

#include <sched.h>

#include <atomic>

#include "platform/runtime/fork_gate.h"

namespace platform {

class ShortLock {
public:
    void lock() noexcept {
        ForkGate::enter();
        while (_held.exchange(true, std::memory_order_acquire)) sched_yield();
    }
    void unlock() noexcept {
        _held.store(false, std::memory_order_release);
        ForkGate::leave();
    }

private:
    std::atomic<bool> _held{false};
};

}  // namespace platform
