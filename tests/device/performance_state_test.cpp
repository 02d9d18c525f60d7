/*
 * Checks how requests for a fixed performance level reach the kernel and what the device answers.
 * Replaced kernel calls record or refuse the requests, so the tests can compare what the caller
 * gets with what the kernel was asked. An assertion is held through its reference: dropping the
 * last one sends level 4, the release. The last test does this from several threads at once.
 */
#include "driver/device/performance_state.h"

#include <gtest/gtest.h>

#include <thread>

#include "driver/hardware/kernel_calls.h"
#include "platform/drivix/drivix.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

/// Keeps the levels that the kernel was asked for; 4 releases.
struct AssertedLevels {
    std::vector<int> levels;
    std::uint32_t result = KernelResultSuccess;
    // The callback holds a pointer to this object, which must therefore stay where it is. As the
    // last member, the replacement is removed before the fields that it uses are destroyed.
    const platform::drivix::Replacements::Installed answer = platform::drivix::replaceAnswer(
        KernelCallPerformanceAssertion, [this](const platform::drivix::Call& call) {
            levels.push_back(call.read<KernelPerformanceAssertion>().level);
            return result;
        });
};

TEST(PerformanceState, OneAssertionHoldsALevelAsLongAsItLives) {
    const auto device = newDevice();
    AssertedLevels asked;
    Ref<TLQError> error;
    auto assertion = device->newPerformanceStateAssertion(1);
    EXPECT_EQ(assertion->requestedPerformanceState(), 1u);
    EXPECT_TRUE(assertion->wasPerformanceStateAssertionMaintained());
    // The same level again gives the same object, without a second call to the kernel.
    EXPECT_EQ(device->newPerformanceStateAssertion(1), assertion);
    // Another level is refused while the first is held, with the code that a conflict in the
    // kernel gives as well.
    EXPECT_FALSE(device->newPerformanceStateAssertion(2, &error));
    EXPECT_EQ(error->code, 2);
    EXPECT_FALSE(device->newPerformanceStateAssertion(3, &error));
    EXPECT_EQ(error->description, "The provided performanceState is invalid");
    assertion = nullptr;
    // The temporary dies within the statement, so level 2 is followed at once by its release.
    EXPECT_TRUE(device->newPerformanceStateAssertion(2));
    // The repeated request and the two refused ones left no trace here, so they were settled
    // before the kernel.
    EXPECT_EQ(asked.levels, (std::vector{1, 4, 2, 4}));
}

TEST(PerformanceState, TheKernelMayRefuseAnAssertion) {
    const auto device = newDevice();
    AssertedLevels asked;
    for (const auto& [result, code] : {std::pair{KernelResultNotPermitted, 3},
                                       {KernelResultIncompatibleState, 2},
                                       {KernelResultUnsupported, 3}}) {
        asked.result = result;
        Ref<TLQError> error;
        EXPECT_FALSE(device->newPerformanceStateAssertion(0, &error));
        EXPECT_EQ(error->code, code);
    }
    asked.result = KernelResultSuccess;
    // The refusals left nothing behind that would block a later request on the same device.
    EXPECT_TRUE(device->newPerformanceStateAssertion(0));
}

TEST(PerformanceState, ALevelThatTheKernelRejectsLeavesTheConsistentStateOff) {
    const auto device = newDevice();
    EXPECT_TRUE(device->enableConsistentPerfState(2));
    EXPECT_EQ(device->currentPerformanceState(), 2u);
    const auto enabled = [&] {
        return platform::get<int>(device->getConsistentPerfStateInfoAndReset(false), "is_enabled");
    };
    EXPECT_EQ(enabled(), 1);
    EXPECT_TRUE(device->enableConsistentPerfState(7));
    // The call for 7 succeeded, but no such level is in force: the device reports 255.
    EXPECT_EQ(device->currentPerformanceState(), 255u);
    {
        int switchedOff = 0;
        const auto refusal = platform::drivix::replaceAnswer(
            KernelCallPerformanceState, [&](const platform::drivix::Call& call) {
                const auto record = call.read<KernelPerformanceState>();
                if (record.operation == KernelPerformanceState::setLevel) {
                    return KernelResultBadArgument;
                }
                // Counts the calls with argument 0 that come after the refused level; exactly one
                // is expected, to switch the state off again.
                switchedOff += record.argument == 0;
                return KernelResultSuccess;
            });
        EXPECT_FALSE(device->enableConsistentPerfState(1));
        EXPECT_EQ(switchedOff, 1);
    }
    EXPECT_EQ(platform::get<int>(device->getConsistentPerfStateMappingTable(), "max_pstate"), 2);
}

/// Requests meet assertions that are just being destroyed: each ends with its level released.
TEST(PerformanceStateThreads, AssertionsComeAndGo) {
    const auto device = newDevice();
    std::atomic<int> held{0};
    const auto answer = platform::drivix::replaceAnswer(
        KernelCallPerformanceAssertion, [&](const platform::drivix::Call& call) {
            const bool release = call.read<KernelPerformanceAssertion>().level == 4;
            // fetch_add returns the count from before: a request must find 0 and a release 1. Two
            // requests in a row, or a release that overtakes its request, would fail here.
            EXPECT_EQ(held.fetch_add(release ? -1 : 1), release ? 1 : 0);
            return KernelResultSuccess;
        });
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int j = 0; j < 100; ++j) EXPECT_TRUE(device->newPerformanceStateAssertion(1));
        });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(held, 0);
}

}  // namespace
}  // namespace Zarn
