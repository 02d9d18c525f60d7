/*
 * Forks with a promise of 7 that nobody has fulfilled: the child finds 7 reached without waiting,
 * while the parent's own count stays at 0.
 */
#include "platform/gpu/event.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "tests/support/forked_process.h"

namespace platform::gpu {
namespace {

TEST(Event, CountsOnlyInAChildWhatItsParentPromised) {
    const auto event = make<Event>();
    event->promise(7);
    const auto child = fork();
    if (child == 0) {
        const bool isReached = event->wait(7, 0);
        // A promise made in the child itself does not count there, so the value stays 7 and does
        // not become 9.
        event->promise(9);
        _exit(isReached && event->value() == 7 ? 0 : 1);
    }
    EXPECT_EQ(statusOf(child), 0);
    EXPECT_EQ(event->value(), 0u);
}

}  // namespace
}  // namespace platform::gpu
