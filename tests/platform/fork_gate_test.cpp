#include "platform/runtime/fork_gate.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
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
            const auto group = make<WorkGroup>();
            group->enter();
            queue->async([&] { group->leave(); });
            group->wait();
            _exit(isWhole ? 0 : 1);
        }
        EXPECT_EQ(statusOf(child), 0);
    }
    done = true;
    for (auto& thread : threads) thread.join();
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
            WorkQueue::global().async([&, group] {
                std::this_thread::sleep_for(std::chrono::microseconds(100));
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

TEST(ForkGate, ChildrenDoNotWaitForWorkOfTheirParents) {
    const auto group = make<WorkGroup>();
    group->enter();
    const auto child = fork();
    if (child == 0) {
        alarm(20);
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
