#include "platform/runtime/mutex.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <ctime>

namespace platform {

void Condition::wait_for(std::unique_lock<Mutex>& lock, std::chrono::nanoseconds time) {
    constexpr std::int64_t second = 1'000'000'000;
    const timespec left{time.count() / second, time.count() % second};
    const bool isForever = time == std::chrono::nanoseconds::max();
    const auto seen = _changes.load();
    ++_waiting;
    lock.unlock();
    {
        const ForkGate::Wait wait;
        syscall(SYS_futex, &_changes, FUTEX_WAIT_PRIVATE, seen, isForever ? nullptr : &left,
                nullptr, 0);
    }
    lock.lock();
    --_waiting;
}

/// Whoever waits has counted himself before the lock was free for the change that he is told of.
void Condition::notify(int threads) {
    if (_waiting == 0) return;
    ++_changes;
    syscall(SYS_futex, &_changes, FUTEX_WAKE_PRIVATE, threads, nullptr, nullptr, 0);
}

}  // namespace platform
