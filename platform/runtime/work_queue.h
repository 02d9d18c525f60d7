/// Work that runs later or in turn: queues of closures, groups that wait for them, timers and the
/// source of memory-pressure events. Closures of all queues share one pool of threads, which grows
/// while closures block; a queue without work costs nothing but its memory.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/runtime/object.h"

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

    /// Runs the closure soon, never on the caller's stack.
    void async(std::function<void()> work);
    /// Runs the closure on the calling thread when it is its turn and returns after it. Inside work
    /// of the same queue it is its turn at once.
    void sync(const std::function<void()>& work);

    const std::string& label() const noexcept;
    Quality quality() const noexcept;

private:
    struct State;
    explicit WorkQueue(std::shared_ptr<State> state);
    ~WorkQueue() override;

    std::shared_ptr<State> _state;
};

/// Counts work in flight. Can be used again after it emptied.
class WorkGroup : public Object {
public:
    WorkGroup();

    void enter();
    void leave();
    /// Returns when as many have left as entered; at once for an empty group.
    void wait();
    /// Runs the closure on the queue once the group is empty; soon, when it is empty already.
    void notify(WorkQueue& queue, std::function<void()> work);

private:
    ~WorkGroup() override;

    struct State;
    std::unique_ptr<State> _state;
};

/// As a start: not at all. As an interval: no repetition.
constexpr std::uint64_t never = ~std::uint64_t{0};

/// Runs a handler on a queue at set times. An empty `sync` on that queue after `cancel` guarantees
/// that the handler does not run any more.
class Timer : public Object {
public:
    Timer(WorkQueue& queue, std::function<void()> handler);

    /// Fires `start` nanoseconds from now and then every `interval`; replaces what was armed.
    void arm(std::uint64_t start, std::uint64_t interval, std::uint64_t leeway);
    /// For good: a cancelled timer cannot be armed again.
    void cancel();

private:
    ~Timer() override;

    struct State;
    std::shared_ptr<State> _state;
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

    void cancel();

private:
    ~PressureSource() override;

    struct State;
    std::shared_ptr<State> _state;
};

/// Tells every source whose mask has the level. Nothing but a host or a test calls it.
void postMemoryPressure(std::uint32_t level);

}  // namespace platform
