/*
 * Checks how passes get the small programs that load tiles at their start and store them at their
 * end. A pass asks with two keys, one for the whole pass and one for a split one, and gets a
 * program for each. When an exact program is not ready, a general one can stand in while the
 * compile goes on, and later passes pick up the exact one. The tests control that race with
 * compiler hooks and a manual clock, and compare pointers to see whether programs are shared.
 */
#include "driver/render/tile_programs.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <optional>
#include <thread>
#include <vector>

#include "platform/runtime/clock.h"
#include "platform/runtime/log.h"
#include "platform/tellan/tlq_compiler.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

constexpr std::uint64_t second = 1'000'000'000;  // nanoseconds

/// Of a pass that loads these targets.
BackgroundObjectProgramKey background(std::uint32_t loads) {
    BackgroundObjectProgramKey key;
    key.drawBuffers.common.set<DrawBuffersInCommon::Enabled>(0xF)
        .set<DrawBuffersInCommon::SpillsKnown>();
    key.state.set<BackgroundObjectWord::Loads>(loads);
    return key;
}

// The stored slots stand in two places of the key, and both are set from the same value so that
// they agree.
EndOfTileProgramKey end(std::uint16_t stored) {
    EndOfTileProgramKey key;
    key.slots.stored = stored;
    key.state.now.set<EndOfTileStoredSlots::Now>(stored);
    return key;
}

class TileProgramsTest : public testing::Test {
protected:
    // The programs that the tests ask for belong to the deferred part of the device, so this has
    // to run before programs() is used.
    TileProgramsTest() { device->setupDeferred(); }

    TilePrograms& programs() { return *device->impl()->tilePrograms; }
    /// Asks until the pass gets programs of its own.
    template <class Key>
    auto findExact(const Key& whole, const Key& split) {
        // Every call is a new request, as a general program already handed out does not turn into
        // the exact one. The loop ends when both programs are exact, so it must not be used while
        // a hook holds back or fails their compiles.
        auto found = programs().find(whole, split);
        while (found.whole->isGeneral || found.split->isGeneral) {
            std::this_thread::yield();
            found = programs().find(whole, split);
        }
        return found;
    }

    // Declared before the device, so it is there when the device is created and is destroyed after
    // it.
    platform::ManualClock clock;
    const Ref<ZarnFenworDevice> device = newDevice();
};

TEST_F(TileProgramsTest, PassesWithEqualKeysShareThem) {
    // The two keys differ in their loads, so whole and split must be different programs.
    const auto first = findExact(background(1), background(3));
    const auto second = findExact(background(1), background(3));
    EXPECT_EQ(first.whole, second.whole);
    EXPECT_EQ(first.split, second.split);
    EXPECT_NE(first.whole, first.split);
    // Only the key for the whole pass differs from the first request, which is enough for another
    // program.
    EXPECT_NE(findExact(background(2), background(3)).whole, first.whole);

    const auto same = findExact(end(1), end(1));
    // With equal keys for whole and split, one program serves both.
    EXPECT_EQ(same.whole, same.split);
    // A pass without attachments does not wait either way.
    EXPECT_FALSE(programs().find(EndOfTileProgramKey(), EndOfTileProgramKey()).whole->isGeneral);
}

/// None for other programs.
std::optional<bool> isGeneralEndOfTile(const platform::CompileRequest& request) {
    if (request.kind != _CorvicStreamToken::endOfTile) return std::nullopt;
    // The word with the pass bits is the third from the end of the request.
    const auto state = EndOfTilePass::fromRaw(request.words[request.words.size() - 3]);
    return state.get<EndOfTilePass::General>();
}

/// Counts the general ends of tile, and finishes no other before it is told to.
class SlowCompiler {
public:
    // Lets go of compiles that still spin in the hook. Without this, a test that leaves early
    // would leave them waiting for a flag that nobody sets.
    ~SlowCompiler() { finish(); }
    void finish() { _isFinished = true; }
    std::atomic<int> generalPrograms{0};

private:
    // Declared before the hook, which reads it from compiling threads. The hook is therefore
    // removed before the flag is destroyed.
    std::atomic<bool> _isFinished{false};
    platform::CompilerHook _hook{[this](const platform::CompileRequest& request) {
        const auto isGeneral = isGeneralEndOfTile(request);
        if (isGeneral == true) ++generalPrograms;
        while (isGeneral == false && !_isFinished) std::this_thread::yield();
        // An empty reply leaves the request to the usual compiler, so programs are delayed here
        // but not replaced.
        return std::optional<TLQBinaryRequestReply>();
    }};
};

// Follows one general program through time. It stays while a pass holds it, is still there half a
// second after the last one let go, and has to be compiled again after two seconds.
TEST_F(TileProgramsTest, GeneralOnesStandInAndGoSoonAfterTheirLastUse) {
    SlowCompiler compiler;
    // Four different keys, and none of their exact programs can finish. All four requests are
    // answered by the same general program.
    auto pass = programs().find(end(0x101), end(1)), other = programs().find(end(0x202), end(2));
    EXPECT_TRUE(pass.whole->isGeneral);
    EXPECT_EQ(pass.whole, pass.split);
    EXPECT_EQ(pass.whole, other.whole);

    // Only this pass lets go. The other one still holds the program, so even five seconds must not
    // remove it.
    pass = {};
    clock.advance(5 * second);
    pass = programs().find(end(0x101), end(1));
    EXPECT_EQ(pass.whole, other.whole);
    // Now nobody holds it, and its remaining time starts to run.
    pass = other = {};
    clock.advance(second / 2);
    pass = programs().find(end(0x101), end(1));
    EXPECT_EQ(compiler.generalPrograms, 1);
    pass = {};
    // Two seconds without a user are too long, so the next request makes the compiler build a
    // second general program.
    clock.advance(2 * second);
    pass = programs().find(end(0x101), end(1));
    EXPECT_EQ(compiler.generalPrograms, 2);

    compiler.finish();
    // Once the compiler is released, a new request gets an exact program. The old pointer must
    // stay valid and general, because a pass may have encoded with it.
    EXPECT_NE(findExact(end(0x101), end(1)).whole, pass.whole);
    EXPECT_TRUE(pass.whole->isGeneral);  // the pass goes on with what it has
}

/// No pass asks a compiler again that is not there.
TEST_F(TileProgramsTest, GeneralOnesStayWhereTheCompilerFails) {
    std::atomic<int> asked = 0;
    const platform::CompilerHook fails(
        [&](const platform::CompileRequest& request) -> std::optional<TLQBinaryRequestReply> {
            // Lets general programs and other kinds compile as usual, so that something can stand
            // in for the one that fails.
            if (isGeneralEndOfTile(request) != false) return std::nullopt;
            ++asked;
            return platform::compilerFailure(TLQCompilerErrorTimeout, "too slow");
        });
    for (int pass = 0; pass < 100; ++pass) {
        // Whole and split have the same key, so a single exact compile is due and asked can be
        // compared with 1 below.
        EXPECT_TRUE(programs().find(end(1), end(1)).whole->isGeneral);
        while (asked == 0) std::this_thread::yield();
        // Gives the failure time to arrive between passes, at least 10 ms over the 100 rounds. A
        // repeated request would then be counted.
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    EXPECT_EQ(asked, 1);
}

// Spills, a render target mode, an empty background key and the software end of tile must each
// give an exact program at the first request, without the polling of findExact.
TEST_F(TileProgramsTest, SomePassesWaitForTheirOwn) {
    auto spilled = background(1), translated = background(1);
    spilled.drawBuffers.common.set<DrawBuffersInCommon::Spills>();
    translated.state.set<BackgroundObjectWord::RenderTargetMode>(4);
    for (const auto& key : {spilled, translated, BackgroundObjectProgramKey()}) {
        EXPECT_FALSE(programs().find(key, key).whole->isGeneral);
    }
    auto software = end(1);
    software.state.pass.set<EndOfTilePass::Software>();
    EXPECT_FALSE(programs().find(software, software).whole->isGeneral);
    EXPECT_EQ(programs().findSoftware(software), programs().findSoftware(software));
}

TEST_F(TileProgramsTest, TracesTellWhoWaitsForWhichCompile) {
    std::vector<platform::TraceEvent> events;
    platform::setTraceSink([&](const auto& event) { events.push_back(event); });
    const EndOfTileProgramKey plain;
    // The last argument identifies who asks. It returns as the first word of the events around the
    // compile, 7 for this call and 8 for the next.
    programs().find(plain, plain, 7);
    programs().findSoftware(plain, 8);
    // The sink refers to the local vector, so it has to be removed before the vector goes away.
    platform::setTraceSink(nullptr);

    // Two requests with four events each. Stopping here on another count keeps the indexing below
    // in range.
    ASSERT_EQ(events.size(), 8u);
    for (const bool isSoftware : {false, true}) {
        // The software request comes second, so its events start at index 4.
        const auto* const event = &events[4 * isSoftware];
        EXPECT_EQ((std::vector{event[0].code, event[1].code, event[2].code, event[3].code}),
                  (std::vector<std::uint32_t>{550, 546, 547, 551}));
        EXPECT_EQ(event[0].words[0], 7u + isSoftware);
        EXPECT_EQ(event[3].words[0], 7u + isSoftware);
        const auto &begins = event[1].words, &ends = event[2].words;
        using Words = std::array<std::uint64_t, 4>;
        // The second word is compared with itself, so any value passes here. The end of the
        // compile must then repeat it, which ties the two events together.
        EXPECT_EQ(begins, (Words{device->globalTraceObjectID(), begins[1], 0, isSoftware}));
        EXPECT_EQ(ends, (Words{begins[0], begins[1], 0, ends[3]}));
        EXPECT_NE(ends[3], 0u);  // bytes of code
    }
}

// ---- Side by side

TEST(TileProgramsThreads, FindOneProgramAndKeepItWhileItIsPruned) {
    const auto device = newDevice();
    device->setupDeferred();
    auto& programs = *device->impl()->tilePrograms;
    auto exact = end(1);
    exact.state.pass.set<EndOfTilePass::Software>();
    // Asks for the general program by its own key, so every thread works on the same entry while
    // the others prune.
    const auto general = end(0).general();

    constexpr int threadCount = 4;
    std::array<std::shared_ptr<const EndOfTileProgramVariant>, threadCount> found;
    std::vector<std::thread> threads;
    for (auto& mine : found) {
        threads.emplace_back([&] {
            // The software bit makes this request wait for the exact program, so threads that
            // arrive together must still end up with one program. Each thread writes only its own
            // element of the array.
            mine = programs.find(exact, exact).whole;
            for (int i = 0; i < 50; ++i) {
                const auto program = programs.find(general, general).whole;
                // The shared pointer held here has to keep the program alive through the pruning
                // of all four threads, and its words are read afterwards to prove it.
                programs.pruneEndsOfTile();
                EXPECT_EQ(program->words(0x1000).program.raw(), 0x1000u);
            }
        });
    }
    // The array may be read only after every thread has finished writing to it.
    for (auto& thread : threads) thread.join();
    for (const auto& program : found) EXPECT_EQ(program, found.front());
}

}  // namespace
}  // namespace Zarn
