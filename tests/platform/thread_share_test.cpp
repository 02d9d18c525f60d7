/*
 * Checks that threads alive at the same time get different shares, that each keeps its own, and
 * that shares of ended threads serve again, as five rounds need more than there are.
 */
#include "platform/runtime/thread_share.h"

#include <gtest/gtest.h>

#include <barrier>
#include <set>
#include <thread>
#include <vector>

namespace platform {
namespace {

TEST(ThreadShareThreads, ThreadsSideBySideHaveSharesOfTheirOwn) {
    constexpr std::size_t count = threadShareCount / 2;
    for (int round = 0; round < 5; ++round) {  // those of earlier rounds have left theirs
        std::vector<std::size_t> shares(count);
        std::barrier allHere(count);
        std::vector<std::thread> threads;
        for (auto& share : shares) {
            threads.emplace_back([&] {
                share = threadShare();
                // Nobody ends before the last has its share; a thread that did could pass its
                // share on.
                allHere.arrive_and_wait();
                EXPECT_EQ(share, threadShare());
            });
        }
        for (auto& thread : threads) thread.join();
        EXPECT_EQ(std::set(shares.begin(), shares.end()).size(), count);
    }
}

}  // namespace
}  // namespace platform
