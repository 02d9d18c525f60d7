/// A lock for a few instructions where others hardly ever come by: half the price of a mutex. Who
/// does meet somebody lets him run, and sleeps if that does not help: nothing else makes room for a
/// thread of lower priority.
#pragma once

#include <sched.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "platform/runtime/fork_gate.h"

namespace platform {

class ShortLock {
public:
    void lock() noexcept {
        ForkGate::enter();
        constexpr int patience = 50;
        for (int tries = 0; _held.exchange(true, std::memory_order_acquire); ++tries) {
            if (tries < patience) {
                sched_yield();
            } else {
                std::this_thread::sleep_for(std::chrono::microseconds(20));
            }
        }
    }
    void unlock() noexcept {
        _held.store(false, std::memory_order_release);
        ForkGate::leave();
    }

private:
    std::atomic<bool> _held{false};
};

}  // namespace platform
