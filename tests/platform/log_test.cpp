/*
 * Checks the listeners that can be set for signposts, analytics and trace events, and after them
 * notifications and the lookup of the image that holds an address. Each listener is a lambda that
 * refers to locals of its test, so the test sets it back to null before those locals go. That also
 * lets the next test begin with nobody listening.
 */
#include "platform/runtime/log.h"

#include <gtest/gtest.h>

#include "platform/runtime/settings.h"
#include "platform/runtime/work_queue.h"

namespace platform {
namespace {

TEST(Log, SignpostsAreOffWithoutAListener) {
    const auto log = SignpostLog::make("driver", "ShaderTimeline");
    std::string heard;
    EXPECT_FALSE(log->enabled());
    setSignpostSink([&](const Signpost& signpost) {
        heard = std::string(signpost.category) + ' ' + std::string(signpost.text);
    });
    EXPECT_TRUE(log->enabled());
    log->event(1, "Label", "ID=4");
    setSignpostSink(nullptr);
    log->event(1, "Label", "ID=5");
    EXPECT_EQ(heard, "ShaderTimeline ID=4");
}

TEST(Log, AnalyticsAskForContentOnlyWhenSomebodyListens) {
    int asked = 0;
    const auto content = [&] {
        ++asked;
        return Dictionary{{"Render", 1}};
    };
    AnalyticsSendEventLazy("usage", content);
    EXPECT_EQ(asked, 0);
    Dictionary sent;
    setAnalyticsSink([&](const std::string&, const Dictionary& dictionary) { sent = dictionary; });
    AnalyticsSendEventLazy("usage", content);
    setAnalyticsSink(nullptr);
    // The call to content here counts too, so `asked` is compared earlier, while it still tells
    // what the send did.
    EXPECT_EQ(sent, content());
}

TEST(Log, TracingIsOnWhileSomebodyListens) {
    EXPECT_EQ(*globalGPUCommPage, 0u);
    std::uint64_t last = 0;
    setTraceSink([&](const TraceEvent& event) { last = event.code + event.words[3]; });
    EXPECT_NE(*globalGPUCommPage, 0u);
    GantrelDeviceTraceEvent(0, 0x80, 0xC1, 1, 2, 3, 4);
    setTraceSink(nullptr);
    EXPECT_EQ(*globalGPUCommPage, 0u);
    // 0xC1 + 4: the third argument arrives as the code and the last one as words[3].
    EXPECT_EQ(last, 0xC5u);
}

TEST(Notify, HandlersHearTheNewState) {
    const auto queue = WorkQueue::serial("enablement");
    std::vector<std::uint64_t> heard;
    // The handler gets its token as an argument because `token` has no value until registerHandler
    // returns.
    const auto token = notify::registerHandler(
        "signposts", *queue, [&](notify::Token own) { heard.push_back(notify::state(own).value); });
    EXPECT_TRUE(notify::state(token).ok);
    EXPECT_FALSE(notify::state(token + 1).ok);
    notify::post("signposts", 1);
    notify::post("others", 2);
    notify::post("signposts", 0);
    // Read without any wait, so both calls must be over when post returns.
    EXPECT_EQ(heard, (std::vector<std::uint64_t>{1, 0}));
}

TEST(HostFacts, AddressesNameTheirImage) {
    static const int here = 0;
    EXPECT_EQ(imageContaining(&here), processName());
    EXPECT_EQ(imageContaining(nullptr), "");
}

}  // namespace
}  // namespace platform
