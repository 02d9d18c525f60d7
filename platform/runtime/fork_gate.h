/// Lets a process be forked off while its threads are at work. The child has only the thread that
/// forked; what another one had locked would stay locked there for ever, half changed. So a fork
/// waits until nobody holds a lock, and whoever wants one meanwhile waits for the fork. The locks
/// of `mutex.h` see to it by themselves.
#pragma once

#include <atomic>
#include <cstdint>

namespace platform {

class ForkGate {
public:
    /// From here to `leave`, this thread changes what a child could not go on with. Calls nest, and
    /// only the first one may have to wait.
    static void enter() noexcept {
        auto& held = (_thread ? _thread : addThread())->held;
        const auto before = held.load(std::memory_order_relaxed);
        held.store(before + 1, std::memory_order_relaxed);
        std::atomic_signal_fence(std::memory_order_seq_cst);  // who closes the gate does the rest
        if (before == 0 && _gate.isClosed.load(std::memory_order_relaxed)) waitOutside();
    }
    static void leave() noexcept {
        auto& held = _thread->held;
        held.store(held.load(std::memory_order_relaxed) - 1, std::memory_order_release);
    }

    /// For a thread that waits for others. As long as one does that with a lock, the gate lets them
    /// pass.
    class Wait {
    public:
        Wait() noexcept;
        ~Wait();
        Wait(const Wait&) = delete;
        Wait& operator=(const Wait&) = delete;

    private:
        const bool _holds;
    };

    /// Another number in every child. What a thread of an earlier one was to do, nobody does here.
    static std::uint32_t process() noexcept {
        return _gate.process.load(std::memory_order_relaxed);
    }

private:
    /// Written by one thread, read by those that fork. Threads that come later take over what is
    /// left of others.
    struct alignas(64) Thread {
        std::atomic<std::uint32_t> held{0};
        std::atomic<bool> isTaken{true};
        Thread* next = nullptr;
    };
    /// Written only while a process is forked off or a thread comes, so in a cache line of its own.
    struct alignas(64) Gate {
        std::atomic<bool> isClosed{false};
        std::atomic<std::uint32_t> waitingHolders{0};
        std::atomic<std::uint32_t> process{1};
        std::atomic<Thread*> threads{nullptr};
    };
    struct Handlers;

    static Thread* addThread() noexcept;
    static void waitOutside() noexcept;

    static void close() noexcept;
    static bool isEmpty() noexcept;

    // The model saves a call at every lock.
    [[gnu::tls_model("initial-exec")]] static constinit thread_local Thread* _thread;
    static Gate _gate;
    static const Handlers _handlers;
};

/// The process that used something last; at first, the one that made it. What a child finds there
/// of work that was begun goes on in its parent.
class LastProcess {
public:
    bool isThis() const noexcept { return _number == ForkGate::process(); }
    /// From now on it is this one. False when it was before.
    bool takeOver() noexcept {
        if (isThis()) return false;
        _number = ForkGate::process();
        return true;
    }

private:
    std::uint32_t _number = ForkGate::process();
};

}  // namespace platform
