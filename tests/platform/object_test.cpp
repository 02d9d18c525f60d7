/*
 * Checks that an object ends with its last Ref and that a WeakRef gives it out just until then,
 * with and without countApart, in one thread and in several. Counted keeps a counter of the test
 * raised while it lives, which is how the tests see its end. That counter is a plain int: other
 * threads read it while they hold a reference, and the test reads it after joining them.
 */
#include "platform/runtime/object.h"

#include <gtest/gtest.h>

#include <array>
#include <barrier>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace platform {
namespace {

struct Counted : Object {
    explicit Counted(int& alive) : _alive(alive) { ++_alive; }
    ~Counted() override {
        EXPECT_FALSE(WeakRef<Counted>(this).lock());  // nobody revives a dying object
        --_alive;
    }
    int& _alive;
};

TEST(Object, LivesAsLongAsItsLastReference) {
    int alive = 0;
    auto first = make<Counted>(alive);
    WeakRef<Counted> watch(first);
    Ref<Object> second = first;
    first = nullptr;
    EXPECT_EQ(alive, 1);
    EXPECT_EQ(watch.lock(), second);
    second = nullptr;
    EXPECT_EQ(alive, 0);
    EXPECT_FALSE(watch.lock());
}

struct CountedApart : Counted {
    explicit CountedApart(int& alive) : Counted(alive) { mayCountApart(); }
    using Object::countApart;
};

TEST(Object, CountedApartItEndsWithItsLastReferenceToo) {
    int alive = 0;
    auto first = make<CountedApart>(alive);
    first->countApart();
    const WeakRef<CountedApart> watch(first);
    std::vector<Ref<CountedApart>> more;
    // References are taken in one thread and let go in another: 1000 are counted here, and the
    // main thread then drops 999 of them.
    std::thread([&] { more.assign(1000, first); }).join();
    first = nullptr;
    more.resize(1);  // counted there, gone here
    EXPECT_EQ(alive, 1);
    more.resize(200, more[0]);
    std::thread([&] { more.resize(1); }).join();
    EXPECT_EQ(watch.lock(), more[0]);
    more.clear();
    EXPECT_EQ(alive, 0);
    EXPECT_FALSE(watch.lock());
}

/// Every other thread takes references and the rest let them go, so that counts move all the time,
/// also when they begin to be apart.
TEST(ObjectThreads, CountedApartItLivesWhileAnyThreadHoldsIt) {
    constexpr unsigned threadCount = 6, steps = 1000;
    struct Place {
        std::mutex lock;
        Ref<CountedApart> object;
    };
    for (int round = 0; round < 50; ++round) {
        int alive = 0;
        auto object = make<CountedApart>(alive);
        const WeakRef<CountedApart> watch(object);
        std::array<Place, 8> places;
        std::barrier begin(threadCount);
        std::vector<std::thread> threads;
        for (unsigned i = 0; i < threadCount; ++i) {
            // Each thread owns a reference of its own before the barrier lets all six begin, so
            // the object outlives the main thread's reference.
            threads.emplace_back([&, i, held = object]() mutable {
                begin.arrive_and_wait();
                for (unsigned step = 0; step < steps; ++step) {
                    Ref<CountedApart> another;
                    // Odd threads put a reference into a place, even threads put null there and so
                    // take one out.
                    if (i % 2) another = step % 3 ? held : watch.lock();
                    EXPECT_EQ(held->_alive, 1);
                    // Thread 0 does this at step 0 and thread 5 at step 500, so later calls meet
                    // an object that is already counted apart.
                    if (step == 100 * i) held->countApart();
                    // Threads 2 and 3 both use place (1 + step) % 8, so each pair meets at the
                    // same places. The old reference leaves in `another`, which is declared before
                    // the lock and therefore let go after the unlock.
                    auto& place = places[(i / 2 + step) % places.size()];
                    std::lock_guard lock(place.lock);
                    std::swap(place.object, another);
                }
                held = nullptr;
                const auto last = watch.lock();
                EXPECT_TRUE(!last || last->_alive == 1);
            });
        }
        object = nullptr;
        for (auto& thread : threads) thread.join();
        // The places may still hold references after the threads have ended.
        for (auto& place : places) place.object = nullptr;
        EXPECT_EQ(alive, 0);
        EXPECT_FALSE(watch.lock());
    }
}

TEST(ObjectThreads, AWatcherGetsAWholeObjectOrNone) {
    for (int round = 0; round < 200; ++round) {
        int alive = 0;
        auto object = make<Counted>(alive);
        std::vector<std::thread> watchers;
        for (int i = 0; i < 3; ++i) {
            watchers.emplace_back([watch = WeakRef<Counted>(object)] {
                while (auto held = watch.lock()) EXPECT_EQ(held->_alive, 1);
            });
        }
        // The watchers loop until lock gives null, so this has to come before the joins. A watcher
        // may hold the last reference and then ends the object itself.
        object = nullptr;
        for (auto& watcher : watchers) watcher.join();
        EXPECT_EQ(alive, 0);
    }
}

}  // namespace
}  // namespace platform
