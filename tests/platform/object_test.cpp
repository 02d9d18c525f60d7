#include "platform/runtime/object.h"

#include <gtest/gtest.h>

#include <thread>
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
        object = nullptr;
        for (auto& watcher : watchers) watcher.join();
        EXPECT_EQ(alive, 0);
    }
}

}  // namespace
}  // namespace platform
