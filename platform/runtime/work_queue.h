/// Work that runs later or in turn: queues of closures, groups that wait for them, timers and the
/// source of memory-pressure events. Closures of all queues share one pool of threads, which grows
/// while closures block; a queue without work costs nothing but its memory.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"
#include "platform/runtime/recycled_memory.h"

namespace platform {

/// Kept with a queue for whoever prints it; it does not change the order of work.
enum class Quality : std::uint8_t { normal, initiated, utility, background };

/// Runs closures: a serial queue one at a time in the order of their arrival, a concurrent one side
/// by side. Releasing a queue lets the work that it holds finish.
class WorkQueue : public Object {
public:
    static Ref<WorkQueue> serial(std::string label, Quality quality = Quality::normal);
    static Ref<WorkQueue> concurrent(std::string label, Quality quality = Quality::normal);
    /// The concurrent queue of the process.
    static WorkQueue& global();

    WorkQueue(std::string label, Quality quality) : _label(std::move(label)), _quality(quality) {}

    /// Runs the closure soon, never on the caller's stack.
    virtual void async(std::function<void()> work) = 0;
    /// Runs the closure on the calling thread when it is its turn and returns after it. Inside work
    /// of the same queue it is its turn at once.
    virtual void sync(const std::function<void()>& work) = 0;

    const std::string& label() const noexcept { return _label; }
    Quality quality() const noexcept { return _quality; }

private:
    const std::string _label;
    const Quality _quality;
};

/// Counts work in flight. Can be used again after it emptied.
class WorkGroup : public Object, public RecycledMemory {
public:
    void enter();
    void leave();
    bool isEmpty();
    /// Returns when as many have left as entered; at once for an empty group.
    void wait();
    /// Runs the closure on the queue once the group is empty; soon, when it is empty already.
    void notify(WorkQueue& queue, std::function<void()> work);

    /// The work was in flight when this process was forked off. It goes on in the parent; here the
    /// group is empty from its next use on.
    bool isOfParent() const;

private:
    struct Notification {
        Ref<WorkQueue> queue;
        std::function<void()> work;
    };

    /// With the lock held, before anything else.
    void forgetParent();

    mutable Mutex _mutex;
    Condition _emptied;
    LastProcess _process;
    std::uint64_t _inside = 0;
    std::vector<Notification> _notifications;
};

/// As a start: not at all. As an interval, like 0: no repetition.
constexpr std::uint64_t never = ~std::uint64_t{0};

/// Runs a handler on a queue at set times. An empty `sync` on that queue after `cancel` guarantees
/// that the handler does not run any more.
class Timer : public Object {
public:
    Timer(WorkQueue& queue, std::function<void()> handler);

    /// Fires `start` nanoseconds from now and then every `interval`; replaces what was armed. It
    /// may be late by `leeway`, a permission that this host has no use for.
    void arm(std::uint64_t start, std::uint64_t interval, std::uint64_t leeway);
    /// For good: a cancelled timer cannot be armed again.
    void cancel();

private:
    friend class Alarms;

    ~Timer() override;

    /// On the queue. What an earlier `arm` left there finds a newer count and does nothing.
    void fire(std::uint64_t armed);

    const Ref<WorkQueue> _queue;
    const std::function<void()> _handler;
    std::atomic<std::uint64_t> _armed = 0;  // counts the calls of `arm`; `never` once cancelled
};

/// Levels of memory pressure, and the bits of the mask that asks for them.
namespace pressure {
constexpr std::uint32_t warning = 2;
constexpr std::uint32_t critical = 4;
}  // namespace pressure

/// Runs a handler on a queue when the host runs short of memory. Ends like a timer.
class PressureSource : public Object {
public:
    PressureSource(WorkQueue& queue, std::uint32_t mask,
                   std::function<void(std::uint32_t level)> handler);

    void cancel() { _cancelled = true; }

private:
    friend void postMemoryPressure(std::uint32_t level);

    const Ref<WorkQueue> _queue;
    const std::uint32_t _mask;
    const std::function<void(std::uint32_t)> _handler;
    std::atomic<bool> _cancelled = false;
};

/// Tells every source whose mask has the level; their handlers have returned when it does. Nothing
/// but a host or a test calls it.
void postMemoryPressure(std::uint32_t level);

}  // namespace platform
