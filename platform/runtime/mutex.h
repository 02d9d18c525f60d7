/// The locks of the host and the driver: those of the library, but a process is never forked off
/// while somebody holds one; and how to wait behind one.
#pragma once

#include <sched.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>

#include "platform/runtime/fork_gate.h"

namespace platform {

/// Lets the processor do something else for a moment.
inline void relax() noexcept {
#ifdef __x86_64__
    __builtin_ia32_pause();
#else
    sched_yield();
#endif
}

template <class Lock>
class ForkSafe {
public:
    /// Most locks are free again long before a thread could sleep and be woken.
    void lock() {
        ForkGate::enter();
        constexpr int patience = 50;
        for (int tries = 0; tries < patience; ++tries) {
            if (_lock.try_lock()) return;
            relax();
        }
        _lock.lock();
    }
    bool try_lock() {
        ForkGate::enter();
        if (_lock.try_lock()) return true;
        ForkGate::leave();
        return false;
    }
    void unlock() {
        _lock.unlock();
        ForkGate::leave();
    }
    void lock_shared() {
        ForkGate::enter();
        _lock.lock_shared();
    }
    void unlock_shared() {
        _lock.unlock_shared();
        ForkGate::leave();
    }

private:
    Lock _lock;
};

using Mutex = ForkSafe<std::mutex>;

/// A condition variable that a child can use although threads of its parent were waiting.
class Condition {
public:
    template <class Predicate>
    void wait(std::unique_lock<Mutex>& lock, const Predicate& isMet) {
        while (!isMet()) wait(lock);
    }
    /// Whether the condition was met in time.
    template <class Predicate>
    bool wait_for(std::unique_lock<Mutex>& lock, std::chrono::nanoseconds time,
                  const Predicate& isMet) {
        const auto end = std::chrono::steady_clock::now() + time;
        while (!isMet()) {
            const auto left = end - std::chrono::steady_clock::now();
            if (left <= left.zero()) return false;
            wait_for(lock, left);
        }
        return true;
    }
    void wait(std::unique_lock<Mutex>& lock) { wait_for(lock, std::chrono::nanoseconds::max()); }
    /// May also return for no reason.
    void wait_for(std::unique_lock<Mutex>& lock, std::chrono::nanoseconds time);

    void notify_one() { notify(1); }
    void notify_all() { notify(everybody); }

private:
    static constexpr int everybody = 0x7FFFFFFF;

    void notify(int threads);

    std::atomic<std::uint32_t> _changes{0}, _waiting{0};
};

}  // namespace platform
