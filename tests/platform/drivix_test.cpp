/*
 * Drives the Drivix calls as a client does: struct calls through a small helper, an answer that is
 * replaced for a while, and notifications that reach a port's queue. The first two tests run step
 * by step and lean on state that one call leaves for the next. The last one races a notification
 * against the destruction of its port, and frees the receiver right after to show that no callback
 * is still running.
 */
#include "platform/drivix/drivix.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "driver/hardware/kernel_calls.h"

namespace {

using namespace Zarn;

constexpr std::uint32_t connection = 1;

// The size goes in as the room of the reply and is handed over by address, so it has to be a
// variable; what the call leaves in it is dropped.
template <class Reply>
std::uint32_t ask(std::uint32_t selector, Reply& reply, const void* input = nullptr,
                  std::size_t inputSize = 0) {
    std::size_t size = sizeof reply;
    return std::uint32_t(
        DrivixCallStructMethod(connection, selector, input, inputSize, &reply, &size));
}

TEST(Drivix, AnswersTheCallsOfADevice) {
    ZarnGPUCoreConfig configuration;
    EXPECT_EQ(ask(KernelCallCoreConfiguration, configuration), KernelResultSuccess);
    EXPECT_EQ(std::uint32_t(configuration.coreCount), 8u);
    EXPECT_NE(std::uint32_t(configuration.clusterCount), 0u);

    const KernelPerformanceState level{.operation = KernelPerformanceState::setLevel,
                                       .argument = 2};
    const KernelPerformanceState query{.operation = KernelPerformanceState::query};
    KernelPerformanceState reply;
    EXPECT_EQ(ask(KernelCallPerformanceState, reply, &level, sizeof level), KernelResultSuccess);
    // Only the query shows that the level outlives the call that set it: the expected 2 is the
    // argument of the call before.
    EXPECT_EQ(ask(KernelCallPerformanceState, reply, &query, sizeof query), KernelResultSuccess);
    EXPECT_EQ(reply.level, 2);

    // Three bytes are fewer than the input struct needs, so this is refused although the selector
    // is a known one.
    EXPECT_EQ(ask(KernelCallPerformanceState, reply, &query, 3), KernelResultBadArgument);
    EXPECT_EQ(ask(0x1FF, reply), KernelResultUnsupported);
}

TEST(Drivix, AReplacedAnswerEndsWithItsObject) {
    ZarnGPUCoreConfig configuration;
    {
        // The result must have a name. As a temporary it would end with this statement, and the
        // old answer would be back before the next line asks.
        const auto refused = platform::drivix::replaceAnswer(
            KernelCallCoreConfiguration, [](const auto&) { return KernelResultNotPermitted; });
        EXPECT_EQ(ask(KernelCallCoreConfiguration, configuration), KernelResultNotPermitted);
        KernelDriverInformation information;
        EXPECT_EQ(ask(KernelCallDriverInformation, information), KernelResultSuccess);
    }
    EXPECT_EQ(ask(KernelCallCoreConfiguration, configuration), KernelResultSuccess);
}

struct Listener {
    std::atomic<int> calls{0};
    std::atomic<std::uint64_t> value{0};

    static void notify(void* self, std::int32_t, std::uint32_t, std::uint64_t value) {
        auto* listener = static_cast<Listener*>(self);
        // The value is stored before the count goes up, so whoever sees a count above 0 also sees
        // the value that belongs to it.
        listener->value = value;
        ++listener->calls;
    }
};

TEST(DrivixThreads, NoCallbackRunsAfterAPortIsDestroyed) {
    const auto queue = platform::WorkQueue::concurrent("notifications");
    for (int round = 0; round < 50; ++round) {
        auto listener = std::make_unique<Listener>();
        const auto port = DrivixNotificationPort::make();
        port->setQueue(queue.get());
        // The second word is the function to call and the third comes back as its first argument,
        // so the listener must outlive all calls.
        const std::uint64_t reference[] = {0, std::uint64_t(&Listener::notify),
                                           std::uint64_t(listener.get())};
        ASSERT_EQ(DrivixCallAsyncScalarMethod(connection, KernelCallNotifications, port->wakePort(),
                                              reference, 3, nullptr, 0),
                  0);
        // Waiting for this first notification proves that the port is connected; otherwise the
        // race below could pass without any callback.
        platform::drivix::postNotification(0, 5);
        while (listener->calls == 0) std::this_thread::yield();
        EXPECT_EQ(listener->value, 5u);

        // This one may arrive before, during or after the destruction. Whether it is delivered
        // does not matter, only that nothing runs once destroy() has returned.
        std::thread poster([] { platform::drivix::postNotification(0, 6); });
        port->destroy();
        listener.reset();  // a late callback would write into freed memory
        poster.join();
    }
}

}  // namespace
