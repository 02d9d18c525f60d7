/*
 * Tests work queues, groups, timers, pressure sources and the manual clock. Tests with real
 * threads wait through joins, latches, groups or a closing sync before they look at results. The
 * timer fixture uses a manual clock instead: advance() runs what falls due, and the tests read the
 * results straight after it. Closures capture locals by reference, so a test must not return while
 * one of them can still run.
 */
#include "platform/runtime/work_queue.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <chrono>
#include <latch>
#include <thread>
#include <vector>

#include "platform/runtime/clock.h"
#include "tests/support/forked_process.h"
#include "tests/support/fresh_process.h"

namespace platform {
namespace {

constexpr std::uint64_t second = 1'000'000'000;

TEST(WorkQueueThreads, ASerialQueueKeepsTheOrderOfEachThread) {
    const auto queue = WorkQueue::serial("order");
    constexpr int threads = 4, rounds = 500;
    std::vector<std::vector<int>> seen(threads);
    std::vector<std::thread> callers;
    for (int caller = 0; caller < threads; ++caller) {
        callers.emplace_back([&, caller] {
            for (int i = 0; i < rounds; ++i) {
                const auto note = [&seen, caller, i] { seen[caller].push_back(i); };
                // Rounds 0, 3, 6 and so on wait and the others do not, so a sync that overtook
                // earlier asyncs would break the order. The vectors need no lock because the
                // serial queue runs one closure at a time.
                i % 3 == 0 ? queue->sync(note) : queue->async(note);
            }
        });
    }
    for (auto& caller : callers) caller.join();
    // Round 499 is an async one, so joining the callers does not mean that all closures have run;
    // this sync comes after them.
    queue->sync([&] {
        for (const auto& numbers : seen) {
            ASSERT_EQ(numbers.size(), std::size_t(rounds));
            EXPECT_TRUE(std::is_sorted(numbers.begin(), numbers.end()));
        }
    });
}

TEST(WorkQueueThreads, AReleasedQueueFinishesItsWork) {
    std::latch done(100);
    {
        const auto queue = WorkQueue::serial("released");
        for (int i = 0; i < 100; ++i) queue->async([&] { done.count_down(); });
    }
    done.wait();
}

TEST(WorkQueueThreads, ClosuresMayWaitForLaterOnes) {
    constexpr int pairs = 100;
    const auto opened = make<WorkGroup>();
    const auto finished = make<WorkGroup>();
    // All 100 closures may block at once, and what frees them is queued later, so the pool has to
    // add threads while its own are blocked.
    for (int i = 0; i < pairs; ++i) {
        opened->enter();
        finished->enter();
        WorkQueue::global().async([&] {
            opened->wait();
            finished->leave();
        });
    }
    for (int i = 0; i < pairs; ++i) WorkQueue::global().async([&] { opened->leave(); });
    finished->wait();
}

/// While it lives, no thread can be made: there is no room for its stack.
class NoNewThreads {
public:
    NoNewThreads() {
        pthread_getattr_default_np(&_usual);
        pthread_attr_t endless = _usual;
        // 2 to the power of 50 bytes is 1 PiB, more than a process can usually map. The default
        // attributes hold for the whole process, so the destructor has to put the usual ones back.
        pthread_attr_setstacksize(&endless, 1ull << 50);
        pthread_setattr_default_np(&endless);
    }
    ~NoNewThreads() { pthread_setattr_default_np(&_usual); }

private:
    pthread_attr_t _usual;
};

TEST_IN_FRESH_PROCESS(WorkQueue, WaitsWhereTheSystemHasNoMoreThreads) {
    constexpr int closures = 100;
    const auto opened = make<WorkGroup>(), finished = make<WorkGroup>();
    WorkQueue::global().async([] {});  // makes the first thread
    opened->enter();
    {
        const NoNewThreads none;
        for (int i = 0; i < closures; ++i) {
            finished->enter();
            WorkQueue::global().async([&] {
                opened->wait();
                finished->leave();
            });
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // the pool asks for more
    }
    // From here on opened->wait() returns at once, so even a single thread can work through all
    // 100 closures.
    opened->leave();
    finished->wait();
}

// For the innermost call, outer is not the current queue but one level up. Checking just the
// current one would make the thread wait for itself.
TEST(WorkQueue, SyncInsideTheSameQueueRunsAtOnce) {
    const auto outer = WorkQueue::serial("outer");
    const auto inner = WorkQueue::serial("inner");
    int depth = 0;
    outer->sync([&] { inner->sync([&] { outer->sync([&] { depth = 3; }); }); });
    EXPECT_EQ(depth, 3);
}

TEST(WorkQueue, TheLastReferenceMayGoInsideItsOwnWork) {
    auto queue = WorkQueue::serial("last");
    queue->sync([&] { queue = nullptr; });
    EXPECT_FALSE(queue);
}

TEST(WorkQueue, WorksInAForkedProcessToo) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto finishOnAThread = [] {
        const auto group = make<WorkGroup>();
        group->enter();
        WorkQueue::global().async([&] { group->leave(); });
        group->wait();
    };
    // Gives the parent's pool a thread first. A fork copies only the calling thread, so the child
    // cannot count on that one.
    finishOnAThread();
    EXPECT_EXIT(
        {
            finishOnAThread();
            std::_Exit(7);
        },
        testing::ExitedWithCode(7), "");
}

TEST(WorkGroup, TellsOfEachTimeItEmpties) {
    const auto queue = WorkQueue::serial("notified");
    const auto group = make<WorkGroup>();
    int told = 0;
    const auto tell = [&] { ++told; };
    group->wait();
    group->notify(*queue, tell);
    queue->sync([&] { EXPECT_EQ(told, 1); });
    // A notice is good for one emptying: round 0 brings told to 2 and round 1 to 3, where lasting
    // notices would add more.
    for (int round = 0; round < 2; ++round) {
        group->enter();
        group->notify(*queue, tell);
        queue->sync([&] { EXPECT_EQ(told, 1 + round); });
        group->leave();
        queue->sync([&] { EXPECT_EQ(told, 2 + round); });
    }
}

struct TimerTest : testing::Test {
    Ref<Timer> timer(std::vector<std::uint64_t>& fired) {
        return make<Timer>(*queue, [&] { fired.push_back((hostTicks() - start) / second); });
    }

    // Declared first, so that start already reads the manual time and the queue is destroyed
    // before the clock.
    ManualClock clock;
    const std::uint64_t start = hostTicks();
    const Ref<WorkQueue> queue = WorkQueue::serial("timers");
};

TEST_F(TimerTest, FiresAtItsTimesAndFollowsTheLastArming) {
    std::vector<std::uint64_t> once, often, both;
    const auto single = timer(once);
    const auto repeated = timer(often);
    single->arm(5 * second, never, 0);
    single->arm(4 * second, never, 0);
    repeated->arm(3 * second, 2 * second, 0);
    clock.advance(2 * second);
    EXPECT_TRUE(once.empty() && often.empty());
    // One step of 6 seconds passes three firings, and each sees its own time: 3, 5 and 7. The next
    // would come at 9, past the 8 reached.
    clock.advance(6 * second);
    EXPECT_EQ(once, (std::vector<std::uint64_t>{4}));
    EXPECT_EQ(often, (std::vector<std::uint64_t>{3, 5, 7}));
    repeated->arm(never, never, 0);
    clock.advance(10 * second);
    EXPECT_EQ(often.size(), 3u);
}

TEST_F(TimerTest, MayArmItselfAnew) {
    std::vector<std::uint64_t> fired;
    Timer* self = nullptr;
    const auto backingOff = make<Timer>(*queue, [&] {
        fired.push_back((hostTicks() - start) / second);
        // The delay counts from now: fired at 1, it waits 2 and fires at 3, then waits 6 and fires
        // at 9; the next 18 lead to 27, past the 20.
        self->arm(2 * fired.back() * second, never, 0);
    });
    self = backingOff.get();
    backingOff->arm(second, never, 0);
    clock.advance(20 * second);
    EXPECT_EQ(fired, (std::vector<std::uint64_t>{1, 3, 9}));
}

TEST_F(TimerTest, IsSilentOnceCancelledOrReleased) {
    std::vector<std::uint64_t> fired;
    timer(fired)->arm(second, second, 0);
    const auto cancelled = timer(fired);
    cancelled->arm(second, second, 0);
    cancelled->cancel();
    cancelled->arm(second, second, 0);
    clock.advance(5 * second);
    EXPECT_TRUE(fired.empty());
}

TEST(TimerThreads, NothingRunsAfterCancelAndAnEmptySync) {
    const auto queue = WorkQueue::serial("cancelled");
    for (int round = 0; round < 50; ++round) {
        auto alive = std::make_unique<std::atomic<int>>(0);
        const auto timer = make<Timer>(*queue, [&] { ++*alive; });
        timer->arm(0, 1000, 0);
        while (*alive < 3) std::this_thread::yield();
        timer->cancel();
        // Waits for a closure that is already running or queued. Only then may the counter go, as
        // a late run would touch freed memory.
        queue->sync([] {});
        alive = nullptr;
    }
}

TEST(PressureSource, HearsTheLevelsOfItsMask) {
    const auto queue = WorkQueue::serial("pressure");
    std::vector<std::uint32_t> heard;
    const auto source = make<PressureSource>(*queue, pressure::critical,
                                             [&](std::uint32_t level) { heard.push_back(level); });
    postMemoryPressure(pressure::warning);
    postMemoryPressure(pressure::critical);
    source->cancel();
    postMemoryPressure(pressure::critical);
    EXPECT_EQ(heard, (std::vector<std::uint32_t>{pressure::critical}));
}

TEST(ManualClock, NeverTurnsTimeBack) {
    std::uint64_t later;
    {
        ManualClock clock;
        const auto before = hostTicks();
        clock.advance(3600 * second);
        later = hostTicks();
        EXPECT_EQ(later - before, 3600 * second);
    }
    // The hour added by hand stays after the manual clock is gone: time goes on from there.
    EXPECT_GE(hostTicks(), later);
}

}  // namespace
}  // namespace platform
