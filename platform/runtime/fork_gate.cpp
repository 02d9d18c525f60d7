#include "platform/runtime/fork_gate.h"

#include <linux/membarrier.h>
#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/runtime/child_process.h"

namespace platform {

using namespace std::chrono_literals;

/// Counts how often somebody tried to pass the closed gate.
static constinit std::atomic<std::uint32_t> attempts{0};

/// Then the gate stays closed, whoever waits behind it.
static constinit std::atomic<bool> isLastTry{false};

/// Not in a child where nobody has taken a lock yet: there, the gate is still closed.
static constinit std::atomic<bool> isBegun{true};

using Work = void (*)();
static constinit Work firstWork = [] {};

void beforeFirstLock(Work work) { isBegun ? work() : void(firstWork = work); }

constinit thread_local ForkGate::Thread* ForkGate::_thread = nullptr;
constinit ForkGate::Gate ForkGate::_gate;

struct ForkGate::Handlers {
    Handlers() {
        // This destructor runs behind those of thread-local objects. Where a later one still takes
        // a lock, the thread comes anew, and this one runs again.
        pthread_key_create(&endOfThread, [](void* thread) {
            _thread = nullptr;
            static_cast<Thread*>(thread)->isTaken.store(false, std::memory_order_release);
        });
        pthread_atfork(prepare, goOn, leaveParent);
    }

    /// Somebody with a lock may wait for somebody who stands at the gate, in a way that nobody
    /// knows of, say for the first use of a static object. So it opens again after a while, and the
    /// next try is more patient. Who holds a lock for seconds loses it to the child; by then, all
    /// others stand outside.
    static void prepare() {
        forking.lock();
        if (!isBegun) return passClosed();
        enter();  // the handlers of others may take locks
        for (auto patience = 8ms;; patience *= 2) {
            isLastTry = patience > 1s;
            close();
            const auto end = std::chrono::steady_clock::now() + patience;
            while (std::chrono::steady_clock::now() < end) {
                if (isEmpty()) return;
                std::this_thread::yield();
            }
            if (isLastTry) return;
            _gate.isClosed = false;
            std::this_thread::sleep_for(patience);
        }
    }
    static void passClosed() { ++(_thread ? _thread : addThread())->held; }
    static void goOn() {
        if (isBegun) _gate.isClosed = false;
        leave();
        forking.unlock();
    }
    static void leaveParent() {
        for (auto* thread = _gate.threads.load(); thread; thread = thread->next) {
            if (thread == _thread) continue;
            thread->held = 0;
            thread->isTaken = false;
        }
        _gate.waitingHolders = 0;
        ++_gate.process;
        isBegun = false;
        goOn();
        // Forked by somebody with a lock, who may go on with what that one guards.
        if (_thread->held != 0) begin();
    }
    /// All others stand outside, or come here as well.
    static void begin() {
        std::lock_guard alone(forking);
        if (isBegun) return;
        passClosed();
        std::exchange(firstWork, [] {})();
        leave();
        isBegun = true;
        _gate.isClosed = false;
    }

    static inline constinit std::mutex forking;
    static inline pthread_key_t endOfThread;
};

/// Before all other static objects: some of them have handlers, too, and these come first.
[[gnu::init_priority(101)]] const ForkGate::Handlers ForkGate::_handlers;

ForkGate::Thread* ForkGate::addThread() noexcept {
    auto* thread = _gate.threads.load(std::memory_order_acquire);
    while (thread && thread->isTaken.exchange(true, std::memory_order_acquire)) {
        thread = thread->next;
    }
    if (!thread) {
        thread = new Thread;
        thread->next = _gate.threads.load(std::memory_order_relaxed);
        while (
            !_gate.threads.compare_exchange_weak(thread->next, thread, std::memory_order_release)) {
        }
    }
    pthread_setspecific(Handlers::endOfThread, thread);
    return _thread = thread;
}

/// In pieces that are short beside a fork.
void ForkGate::waitOutside() noexcept {
    auto& held = _thread->held;
    while (true) {
        held = 1;
        ++attempts;
        if (!_gate.isClosed || (_gate.waitingHolders != 0 && !isLastTry)) return;
        held = 0;
        isBegun ? std::this_thread::sleep_for(20us) : Handlers::begin();
    }
}

ForkGate::Wait::Wait() noexcept : _holds(_thread && _thread->held != 0) {
    if (_holds) ++_gate.waitingHolders;
}

ForkGate::Wait::~Wait() {
    if (_holds) --_gate.waitingHolders;
}

/// Afterwards each thread has either seen that the gate is closed, or is seen behind it. The
/// barrier that `enter` would need for that runs here, on all processors.
void ForkGate::close() noexcept {
    _gate.isClosed = true;
    syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0);
    if (syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0) != 0) {
        std::this_thread::sleep_for(100us);  // no processor holds a write back for so long
    }
}

/// Of the closed gate. Somebody seen outside may have passed before the last holder, for whom he
/// was let in, is seen to have left; then there was an attempt.
bool ForkGate::isEmpty() noexcept {
    const std::uint32_t before = attempts;
    for (auto* thread = _gate.threads.load(); thread; thread = thread->next) {
        if (thread != _thread && thread->held != 0) return false;
    }
    return attempts == before;
}

}  // namespace platform

// What a thread makes on first use, say a static object in a function, would stay half made in a
// child that another thread forks off meanwhile, and whoever needs it there waits for ever. So that
// counts as a lock, too: in what is linked with `fork_safe`, the compiler's calls end up here.
extern "C" {
int __real___cxa_guard_acquire(std::uint64_t* object);
void __real___cxa_guard_release(std::uint64_t* object);
void __real___cxa_guard_abort(std::uint64_t* object);

int __wrap___cxa_guard_acquire(std::uint64_t* object) {
    platform::ForkGate::enter();
    const int makesIt = __real___cxa_guard_acquire(object);
    if (!makesIt) platform::ForkGate::leave();
    return makesIt;
}
void __wrap___cxa_guard_release(std::uint64_t* object) {
    __real___cxa_guard_release(object);
    platform::ForkGate::leave();
}
void __wrap___cxa_guard_abort(std::uint64_t* object) {
    __real___cxa_guard_abort(object);
    platform::ForkGate::leave();
}
}
