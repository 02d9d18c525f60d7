/*
 * Checks the control stream that a compute encoder writes when its work is spread over substreams,
 * chosen by the caller or virtual. The fixture hands out encoders with a pipeline already set, and
 * the width of a launch serves as its name in the output. Tests encode, end the encoder and then
 * compare the stream, mostly shortened to a few words. Explicit substreams are ordered by signals
 * and waits on counters, while launches of virtual ones may come out in another order than they
 * were encoded.
 */
#include <set>

#include "tests/compute/dispatch.h"

namespace Zarn {
namespace {

class Substreams : public Dispatch {
protected:
    Ref<ZarnFenworFamilyComputeContext> encoder(std::uint64_t type, std::uint64_t count) {
        const auto encoder = platform::cast<ZarnFenworFamilyComputeContext>(
            buffer->computeCommandEncoderWithDispatchType(type, count));
        encoder->setComputePipelineState(blur.get());
        return encoder;
    }
    /// Grids tell launches apart.
    static void dispatch(ZarnFenworFamilyComputeContext& encoder, std::uint64_t width) {
        // The short form of the stream recognises launches by this group size and by a height and
        // depth of 1, so both places must change together.
        encoder.dispatchThreads({width, 1, 1}, {32, 1, 1});
    }

    /// The stream in few words.
    std::string brief() {
        // Later patterns build on earlier ones: the last looks for words such as on1 and reset,
        // and for spaces that were line breaks. A new pattern belongs behind those whose results
        // it needs.
        return edited(stream(),
                      {
                          {"launch grid (\\d+)x1x1 group 32x1x1", "$1"},
                          {"SubstreamSelect\\{\\}", "common"},
                          {"SubstreamSelect\\{Substream (\\d)\\}", "on$1"},
                          {"Synchronise\\{Fence 1, WaitForProgress 1\\}", "reset"},
                          {"Synchronise\\{WaitForProgress 1, Substream (\\d), Progress (\\d+)\\}",
                           "wait$1:$2"},
                          {"Synchronise\\{Invalidate 1, Flush 1, Progress (\\d+)\\}", "signal$1"},
                          {"Synchronise\\{Invalidate 1, Flush 1, Fence 1, Progress (\\d+)\\}",
                           "barrier+signal$1"},
                          {"\n", " "},
                          {"on1 barrier on2 barrier on3 barrier on4 barrier common reset", "join"},
                      });
    }

    const Ref<_TLQComputePipelineState> blur = kernel({.name = "blur"});
};

TEST_F(Substreams, WaitForSignalsOfOthers) {
    // The variable hides the method of the same name even in its own initialiser, hence the
    // explicit this.
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent, 4);
    encoder->setSubstream(1);
    // The caller's values become counts: 70, 80 and 90 are progress 1, 2 and 3. Substream 1 is on2
    // in the stream, so waiting for 80 from substream 0 reads wait2:2. In the substream that
    // signalled it, no such wait appears.
    for (const auto value : {70, 80, 90}) encoder->signalProgress(value);
    encoder->dispatchFlushInvalidate();  // signals nothing
    encoder->waitForProgress(80);
    encoder->setSubstream(0);
    encoder->waitForProgress(80);
    encoder->waitForProgress(60);  // nobody has signalled that
    // The choice has no effect, so the launch stays on on1.
    encoder->setSubstream(4);      // there is none
    dispatch(*encoder, 1);
    encoder->endEncoding();
    EXPECT_EQ(brief(),
              "on1 on2 signal1 signal2 signal3 signal3 Synchronise{Fence 1} on1 wait2:2 "
              "Synchronise{Fence 1} 1 "
              "common end ");
}

TEST_F(Substreams, CountersStartAgainWhenTheyAreFull) {
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent, 4);
    encoder->setSubstream(1);
    // Value 254 is the 255th signal and gets progress 255. The next one finds the counter full, so
    // the stream joins and resets, and value 255 gets progress 1. Waiting for 254 then needs
    // nothing, as the reset lies behind it, and waiting for 255 becomes wait2:1.
    for (std::uint32_t value = 0; value < 256; ++value) encoder->signalProgress(value);
    encoder->setSubstream(2);
    encoder->waitForProgress(254);
    encoder->waitForProgress(255);
    dispatch(*encoder, 1);
    encoder->endEncoding();
    const auto text = brief();
    EXPECT_EQ(text.substr(text.find("signal255")),
              "signal255 common reset on2 signal1 on3 wait2:1 1 common end ");
}

TEST_F(Substreams, VirtualOnesRunLevelByLevel) {
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent, 0);
    encoder->beginVirtualSubstream();
    dispatch(*encoder, 1);
    dispatch(*encoder, 2);
    // The barrier raises the level of its own virtual substream alone. Launches 1, 2 and 11 share
    // the first level; 3 comes after the barrier and 21 after the wait for substream 1, so both
    // are in the second.
    encoder->memoryBarrierWithScope(1);
    dispatch(*encoder, 3);
    EXPECT_EQ(encoder->nextVirtualSubstream(), 1);
    dispatch(*encoder, 11);
    EXPECT_EQ(encoder->nextVirtualSubstream(), 2);
    encoder->waitForVirtualSubstream(1);
    encoder->waitForVirtualSubstream(2);  // itself
    dispatch(*encoder, 21);
    encoder->endVirtualSubstream();
    dispatch(*encoder, 9);
    encoder->endEncoding();
    EXPECT_EQ(brief(), "barrier link 1 2 11 barrier 3 21 barrier link 9 end ");
}

TEST_F(Substreams, VirtualOnesAreSpreadOverTheHardware) {
    const auto encoder = this->encoder(TLQDispatchTypeSerial, 4);
    encoder->beginVirtualSubstream();
    dispatch(*encoder, 1);
    encoder->nextVirtualSubstream();
    encoder->setSubstream(1);
    encoder->waitForVirtualSubstream(0);
    dispatch(*encoder, 11);
    encoder->insertSplit();
    dispatch(*encoder, 12);
    EXPECT_EQ(encoder->nextVirtualSubstream(), 2);
    // No wait comes out for it, since the first record ended with a join. Numbering goes on across
    // the split, and ending the encoder also ends the region.
    encoder->waitForVirtualSubstream(0);  // in the record before
    encoder->endEncoding();
    EXPECT_EQ(
        brief(),
        "on1 join link on1 1 "
        "on1 barrier+signal1 on2 barrier on3 barrier on4 barrier on2 wait1:1 11 "
        "on1 barrier on2 barrier+signal1 on3 barrier on4 barrier common reset link on1 "
        "common end "
        "on1 join link on2 12 "
        "on1 barrier+signal1 on2 barrier+signal1 on3 barrier on4 barrier common reset link on1 "
        "common end ");
}

/// Enough for several blocks of memory, of what is recorded and of what comes out.
TEST_F(Substreams, ARegionCanBeLong) {
    constexpr std::uint64_t launches = 5000;
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent, 4);
    encoder->beginVirtualSubstream();
    for (std::uint64_t i = 1; i <= launches; ++i) {
        dispatch(*encoder, i);
        if (i % 100 != 0) continue;
        const auto last = encoder->nextVirtualSubstream();
        // A new virtual substream begins after every 100 launches, up to number 50, which stays
        // empty. From 8 on each waits for the one eight before it, which has the same remainder by
        // 4.
        encoder->setSubstream(last % 4);
        if (last >= 8) encoder->waitForVirtualSubstream(last - 8);
    }
    encoder->endVirtualSubstream();
    encoder->endEncoding();
    const auto text = stream();
    std::set<std::string> seen;
    const std::string launch = "launch grid ";
    for (auto at = text.find(launch); at != text.npos; at = text.find(launch, at)) {
        at += launch.size();
        // A width seen twice fails here, and a launch that got lost shows in the final count.
        EXPECT_TRUE(seen.insert(text.substr(at, text.find('x', at) - at)).second);
    }
    EXPECT_EQ(seen.size(), launches);
}

}  // namespace
}  // namespace Zarn
