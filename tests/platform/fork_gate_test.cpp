/*
 * Forks while other threads hold locks, use queues, make static objects or come to their end, and
 * checks that the child can go on with the same objects. The child reports through its exit
 * status, which the parent compares with 0. In most tests an alarm ends a child that hangs, so a
 * deadlock shows as a failed status instead of a test that never returns. The parent sets its
 * flags and leaves its groups before it joins, since its threads run until then.
 */
#include "platform/runtime/fork_gate.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "platform/runtime/mutex.h"
#include "platform/runtime/work_queue.h"
#include "tests/support/forked_process.h"

namespace platform {
namespace {

/// Two numbers that are equal whenever nobody changes them.
struct Guarded {
    Mutex lock;
    std::uint64_t first = 0, second = 0;

    // Tells whether the numbers were equal on entry. The yield between the two steps makes it
    // likely that a fork falls there: a child that began with 6 and 5 would answer false.
    bool change() {
        std::lock_guard guard(lock);
        const bool wasWhole = first == second;
        ++first;
        std::this_thread::yield();
        ++second;
        return wasWhole;
    }
};

TEST(ForkGate, ChildrenFindNothingLockedOrHalfChanged) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    std::atomic<bool> done = false;
    Guarded outer, inner;
    const auto queue = WorkQueue::serial("busy");
    Guarded ofQueue;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            while (!done) {
                // The inner lock is taken while the outer one is held, so a fork has to cope with
                // a thread that has one lock and still needs another.
                std::lock_guard guard(outer.lock);
                EXPECT_TRUE(inner.change());
            }
        });
        threads.emplace_back([&] {
            while (!done) queue->sync([&] { EXPECT_TRUE(ofQueue.change()); });
        });
    }
    for (int i = 0; i < 50; ++i) {
        const auto child = fork();
        if (child == 0) {
            alarm(20);
            bool isWhole = outer.change() && inner.change();
            queue->sync([&] { isWhole &= ofQueue.change(); });
            // fork() copies only the calling thread. The wait ends only if the child's queue finds
            // a new thread for the work.
            const auto group = make<WorkGroup>();
            group->enter();
            queue->async([&] { group->leave(); });
            group->wait();
            // _exit() runs no destructors. Those of the joinable threads copied from the parent
            // would end the child with an error.
            _exit(isWhole ? 0 : 1);
        }
        EXPECT_EQ(statusOf(child), 0);
    }
    done = true;
    for (auto& thread : threads) thread.join();
}

/// Another thread is about to make what the child wants, too.
TEST(ForkGate, ChildrenFindNoStaticObjectHalfMade) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    static constinit std::atomic<bool> isBegun = false;
    const auto object = [] {
        // While one thread runs this initializer, others wait for it. A child forked in the middle
        // would wait for a maker that it does not have; the sleep of 5 ms keeps that moment open.
        static const int made = [] {
            isBegun = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            return 7;
        }();
        return made;
    };
    std::thread maker(object);
    while (!isBegun) std::this_thread::yield();
    const auto child = fork();
    if (child == 0) {
        alarm(20);
        _exit(object() == 7 ? 0 : 1);
    }
    EXPECT_EQ(statusOf(child), 0);
    maker.join();
}

/// Whoever has a lock waits for a thread that needs another one, which stands at the gate.
TEST(ForkGate, OpensForThoseWhoOthersWaitFor) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    std::atomic<bool> done = false;
    Guarded held, needed;
    std::thread waiter([&] {
        while (!done) {
            std::lock_guard guard(held.lock);
            const auto group = make<WorkGroup>();
            group->enter();
            // The group is captured by value because wait() may return, and the round end, while
            // leave() is still at work in the other thread.
            WorkQueue::global().async([&, group] {
                std::this_thread::sleep_for(std::chrono::microseconds(100));
                // This thread may be stopped by a fork just here, while the waiter keeps its lock
                // until leave() is called. If the gate insisted on both, nobody would move.
                needed.change();
                group->leave();
            });
            group->wait();
        }
    });
    for (int i = 0; i < 20; ++i) {
        const auto child = fork();
        if (child == 0) {
            alarm(20);
            _exit(held.change() && needed.change() ? 0 : 1);
        }
        EXPECT_EQ(statusOf(child), 0);
    }
    done = true;
    waiter.join();
}

/// Somebody has a lock for so long that the child must do without it. All others are free there.
TEST(ForkGate, ChildrenLoseNoLocksButThoseThatAreHeldForSeconds) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    std::atomic<bool> done = false, isHeld = false;
    Guarded lost, busy;
    const auto awaited = make<WorkGroup>();
    awaited->enter();
    std::thread holder([&] {
        std::lock_guard guard(lost.lock);
        isHeld = true;
        awaited->wait();  // so the gate lets others pass
    });
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            while (!done) EXPECT_TRUE(busy.change());
        });
    }
    while (!isHeld) std::this_thread::yield();
    const auto child = fork();
    if (child == 0) {
        alarm(5);
        // The other lock is not touched: its holder does not exist in the child, so nobody could
        // release it there.
        _exit(busy.change() ? 0 : 1);
    }
    EXPECT_EQ(statusOf(child), 0);
    done = true;
    // The holder keeps its lock until this call, so joining it earlier would never return.
    awaited->leave();
    for (auto& thread : threads) thread.join();
    holder.join();
}

/// What an application keeps for each thread may be released when hardly anything is left of the
/// thread, while others begin.
TEST(ForkGate, SeesThreadsUntilTheirVeryEnd) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    // Runs as the destructor of the key, when the thread's own function has already returned, and
    // takes the lock so often that later threads begin meanwhile.
    static const auto useLocks = [](void* locks) {
        for (int i = 0; i < 100000; ++i) std::lock_guard guard(*static_cast<Mutex*>(locks));
    };
    Mutex locks[8];
    useLocks(locks);  // so this key comes after that of the gate
    pthread_key_t key;
    ASSERT_EQ(pthread_key_create(&key, useLocks), 0);
    std::vector<std::thread> threads;
    for (auto& lock : locks) {
        threads.emplace_back([&] {
            // A destructor is called only for a value that is not null, hence the address of the
            // lock.
            pthread_setspecific(key, &lock);
            const std::lock_guard guard(lock);
        });
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
    for (auto& thread : threads) thread.join();
    pthread_key_delete(key);
    // All threads are joined by now. A fork that still waited for one of them would show in the
    // time, which is why it is measured.
    const auto start = std::chrono::steady_clock::now();
    const auto child = fork();
    if (child == 0) _exit(0);
    EXPECT_EQ(statusOf(child), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
}

TEST(ForkGate, ChildrenDoNotWaitForWorkOfTheirParents) {
    const auto group = make<WorkGroup>();
    group->enter();
    const auto child = fork();
    if (child == 0) {
        alarm(20);
        // The parent has entered once and never leaves for the child, so a plain wait would last
        // until the alarm. The group has to know that its count stems from the parent.
        if (!group->isOfParent()) _exit(1);
        group->wait();
        _exit(0);
    }
    EXPECT_EQ(statusOf(child), 0);
    EXPECT_FALSE(group->isOfParent());
    group->leave();
}

}  // namespace
}  // namespace platform
