#include "platform/runtime/clock.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <optional>

#include "platform/runtime/mutex.h"
#include "platform/runtime/thread_pool.h"
#include "platform/runtime/work_queue.h"

namespace platform {
namespace {

std::uint64_t machineTicks() {
    return std::uint64_t(std::chrono::steady_clock::now().time_since_epoch() /
                         std::chrono::nanoseconds(1));
}

/// Where time stands still, or `never` while it runs.
std::atomic<std::uint64_t> stillTime = never;
/// How far manual clocks have brought the host ahead of the machine, so that time never goes back.
std::atomic<std::uint64_t> lead = 0;

std::uint64_t sum(std::uint64_t a, std::uint64_t b) { return a > never - b ? never : a + b; }

}  // namespace

std::uint64_t hostTicks() {
    const auto still = stillTime.load(std::memory_order_relaxed);
    return still != never ? still : machineTicks() + lead.load(std::memory_order_relaxed);
}

std::uint64_t hostMicroseconds() { return hostTicks() / 1000; }

Timebase timebase() { return {1, 1}; }

/// The armed timers of the process, and the one thread that waits for them all.
class Alarms {
public:
    static Alarms& shared() {
        static auto& alarms = *new Alarms;  // its thread may still run while the process ends
        return alarms;
    }

    void arm(Timer& timer, std::uint64_t start, std::uint64_t interval) {
        std::lock_guard lock(_mutex);
        if (timer._armed == never) return;
        disarm(timer);
        const auto armed = ++timer._armed;
        if (start == never) return;
        add(sum(hostTicks(), start), {timer._queue, WeakRef(&timer), armed, interval});
        if (_threadOf != ForkGate::process() && startThread([this] { ring(); })) {
            _threadOf = ForkGate::process();
        }
    }

    void cancel(Timer& timer) {
        std::lock_guard lock(_mutex);
        disarm(timer);
        timer._armed = never;
    }

    void stopTime() {
        std::lock_guard lock(_mutex);
        stillTime = hostTicks();
    }

    void resumeTime() {
        std::lock_guard lock(_mutex);
        lead = stillTime - machineTicks();
        stillTime = never;
        _changed.notify_one();
    }

    void advance(std::uint64_t nanoseconds) {
        const auto end = sum(stillTime, nanoseconds);
        while (const auto due = takeDue(end)) {
            due->queue->sync([&] { due->fire(); });
        }
        stillTime = end;
    }

private:
    struct Alarm {
        Ref<WorkQueue> queue;
        WeakRef<Timer> timer;
        std::uint64_t armed;
        std::uint64_t interval;

        /// On the queue: a timer that was released meanwhile stays silent.
        void fire() const {
            if (const auto alive = timer.lock()) alive->fire(armed);
        }
    };

    void add(std::uint64_t time, Alarm alarm) {
        const auto place = _alarms.emplace(time, std::move(alarm));
        if (place == _alarms.begin()) _changed.notify_one();
    }

    void disarm(const Timer& timer) {
        std::erase_if(_alarms, [&](auto& entry) { return entry.second.timer.watches(&timer); });
    }

    /// The first alarm; one that repeats stays for its next time.
    Alarm takeFirst() {
        auto [time, alarm] = *_alarms.begin();
        _alarms.erase(_alarms.begin());
        if (alarm.interval != never && alarm.interval != 0) {
            add(std::max(sum(time, alarm.interval), hostTicks()), alarm);
        }
        return alarm;
    }

    /// The first alarm until `end`, with the still clock set to its time.
    std::optional<Alarm> takeDue(std::uint64_t end) {
        std::lock_guard lock(_mutex);
        if (_alarms.empty() || _alarms.begin()->first > end) return std::nullopt;
        stillTime = std::max(stillTime.load(), _alarms.begin()->first);
        return takeFirst();
    }

    void ring() {
        std::unique_lock lock(_mutex);
        for (;;) {
            if (_alarms.empty() || stillTime != never) {
                _changed.wait(lock);
            } else if (const auto time = _alarms.begin()->first, now = hostTicks(); time > now) {
                // In pieces: the machine's clock has no room for the farthest times.
                const auto wait = std::min<std::uint64_t>(time - now, 3'600'000'000'000);
                _changed.wait_for(lock, std::chrono::nanoseconds(wait));
            } else {
                const auto due = takeFirst();
                lock.unlock();
                due.queue->async([due] { due.fire(); });
                lock.lock();
            }
        }
    }

    Mutex _mutex;
    Condition _changed;
    std::multimap<std::uint64_t, Alarm> _alarms;  // by time
    std::uint32_t _threadOf = 0;                  // the process that has started it
};

ManualClock::ManualClock() { Alarms::shared().stopTime(); }
ManualClock::~ManualClock() { Alarms::shared().resumeTime(); }
void ManualClock::advance(std::uint64_t nanoseconds) { Alarms::shared().advance(nanoseconds); }

Timer::Timer(WorkQueue& queue, std::function<void()> handler)
    : _queue(&queue), _handler(std::move(handler)) {}

Timer::~Timer() { cancel(); }

void Timer::arm(std::uint64_t start, std::uint64_t interval, std::uint64_t) {
    Alarms::shared().arm(*this, start, interval);
}

void Timer::cancel() { Alarms::shared().cancel(*this); }

void Timer::fire(std::uint64_t armed) {
    if (armed == _armed) _handler();
}

}  // namespace platform
