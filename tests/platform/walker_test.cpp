/*
 * Lays out command records by hand in a command buffer storage, runs the walker over them and
 * compares its faults and printed text with what was written. A compute pass supplies a valid
 * record; a test changes it, closes it with end() and only then walks the storage's submission.
 * Two tests skip the records and hand followStream a stream in arena memory, which they free
 * themselves.
 */
#include "platform/gpu/walker.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "platform/gpu/event.h"
#include "platform/gpu/format.h"
#include "platform/gpu/stream.h"
#include "platform/runtime/settings.h"
#include "tests/platform/hand_written.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

using RenderRecord = HandWrittenRecord<ZarnRenderCommandRec>;

class Walker : public testing::Test {
protected:
    // The submission is taken from the present storage at each call, so a test may put a new
    // storage in place and walk that one.
    WalkResult walk(bool print = false) { return gpu::walk(storage->submission({}), print); }

    Ref<GantrelTellanDevice> device = plainDevice();
    Ref<GantrelTellanCommandBufferStorage> storage =
        make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false);
};

// One compute record whose stream holds a launch, a barrier and an end word. The stream writes
// must stay in this order and next to each other: the launch takes 32 bytes, so the barrier lies
// at stream + 32.
struct ComputePass {
    explicit ComputePass(GantrelTellanCommandBufferStorage* storage)
        : record(storage, CommandType::compute, "blur") {
        DirectLaunch launch;
        launch.header.set<LaunchHeader::UniformRegisterCode>(1);
        program = record.write(poolPrograms, std::uint64_t{0});
        launch.program.set<LaunchProgram::Address>(program);
        launch.grid[0] = 640, launch.grid[1] = 480, launch.grid[2] = 1;
        for (const int i : {0, 1, 2}) {
            launch.threadsPerThreadgroup[i].set<ThreadsPerThreadgroup::Threads>(i == 2 ? 1 : 8);
        }
        stream = record.write(poolComputeStream, launch);
        record.write(poolComputeStream, synchronise::barrier);
        end = record.write(poolComputeStream, ComputeEnd{});
        record.body().controlStream = stream;
        record.body().streamEnd = end;
        // The walker checks that a counter sample buffer is resident, as the case with resource
        // 7777 shows, so unused ones have to say none.
        record.body().counterSample = {CounterSample::none, CounterSample::none,
                                       CounterSample::none};
    }

    /// Puts other words where the stream ends.
    template <class T>
    void replaceEnd(const T& words) {
        // T may be longer than the end word; a Link also covers the four bytes behind it.
        std::memcpy(arena().cpu(end, sizeof words), &words, sizeof words);
    }

    HandWrittenComputeRecord record;
    std::uint64_t program, stream, end;
};

TEST_F(Walker, PrintsACleanSubmission) {
    ComputePass pass(storage.get());
    struct {
        // Two waits and one update: 3 and 7 are waited for, 8 is updated, and the fourth number
        // stays zero.
        FenceBlock counts = {{2, 0}, {1, 0}};
        std::uint16_t fences[4] = {3, 7, 8};
    } fences;
    GantrelTellanCommandBufferStorageAllocSidebandBuffer(storage.get(), sizeof fences, 1,
                                                         &storage->sideband);
    std::memcpy(storage->sideband.position, &fences, sizeof fences);
    pass.record.record().fenceBlockSize = sizeof fences;
    pass.record.end();

    const auto event = make<Event>();
    const EventCommand signal{{KernelCommand::signalEvent, sizeof signal}, {event->name(), 0, 12}};
    auto* command = storage->kernelCommandPosition;
    GantrelTellanCommandBufferStorageBeginKernelCommands(storage.get(), command);
    std::memcpy(command, &signal, sizeof signal);
    GantrelTellanCommandBufferStorageEndKernelCommands(storage.get(), command + sizeof signal);

    const auto result = walk(true);
    EXPECT_EQ(result.faults, std::vector<std::string>{});
    EXPECT_EQ(result.text,
              "#0 compute \"blur\"  824 bytes  first  resources 2/65536  waits 3 7  updates 8\n" +
                  formatted("   %llx  launch %llx  grid 640x480x1  group 8x8x1  "
                            "LaunchHeader{UniformRegisterCode 1}\n"
                            "   %llx  Synchronise{Invalidate 1, Flush 1, Fence 1}\n"
                            "   %llx  end\n"
                            "#1 signal event %u = 12\n",
                            wide(pass.stream), wide(pass.program), wide(pass.stream + 32),
                            wide(pass.end), event->name()));
}

// A stream word with a second one behind it. For an address, T takes the high bits and low the
// bottom 32; elsewhere low is the raw word of whatever follows.
template <class T>
struct Link {
    T link;
    std::uint32_t low;
};
template <class T>
Link(T, std::uint32_t) -> Link<T>;

/// Where the damage shows, as an offset from the end word; `nowhere` for faults of the record.
constexpr int nowhere = -1;

TEST_F(Walker, NamesWhatIsWrongInAComputeRecord) {
    struct Case {
        std::string fault;
        int offset;
        std::function<void(ComputePass&)> damage;
    };
    // Each case damages one thing in a record that is otherwise valid. For example, a header that
    // claims 4000 bytes finds just 824 left.
    const Case cases[] = {
        {"a compute record of 824 bytes with a body of 600", nowhere,
         [](auto& pass) { pass.record.record().bodySize = 600; }},
        {"no command, with 824 bytes left", nowhere,
         [](auto& pass) { pass.record.header().size = 4000; }},
        {"the label has no end", nowhere,
         [](auto& pass) { std::memset(pass.record.record().label, 'x', 128); }},
        {"the first record is not marked", nowhere,
         [](auto& pass) { pass.record.record().flags = 0; }},
        {"a fence block of 24 bytes at 0 in a sideband buffer of 0", nowhere,
         [](auto& pass) { pass.record.record().fenceBlockSize = 24; }},
        {"a counter sample buffer is resource 7777, which is not resident for this record", nowhere,
         [](auto& pass) { pass.record.body().counterSample.resource = 7777; }},
        {"unknown stream word 00000000", 0, [](auto& pass) { pass.replaceEnd(std::uint32_t{0}); }},
        {"the links never end", 0,
         [](auto& pass) {
             // The link leads to its own address, so following it never gets further.
             pass.replaceEnd(
                 Link{ComputeLink{}.set<AddressHighBits>(pass.end), std::uint32_t(pass.end)});
         }},
        {"return without a call", 0, [](auto& pass) { pass.replaceEnd(ComputeReturn{}); }},
        {"substream 6", 0,
         [](auto& pass) {
             // A field of 7 is reported as substream 6. The end word moves four bytes on, behind
             // the select word, and streamEnd has to move with it.
             pass.replaceEnd(
                 Link{SubstreamSelect{}.set<SubstreamSelect::Substream>(7), ComputeEnd{}.raw()});
             pass.record.body().streamEnd += 4;
         }},
    };
    for (const auto& [fault, offset, damage] : cases) {
        // A fresh storage makes each damaged record number 0 and the first of its submission.
        storage = make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false);
        ComputePass pass(storage.get());
        damage(pass);
        pass.record.end();
        const auto place =
            offset == nowhere ? "#0: " : formatted("#0 at %llx: ", wide(pass.end + offset));
        const auto faults = walk().faults;
        ASSERT_FALSE(faults.empty()) << fault;
        // One damage may cause further faults, so the first alone is compared.
        EXPECT_EQ(faults.front(), place + fault);
    }
}

// Every call returns, yet playing run 0 to its end would visit run 14 about 29 quadrillion times,
// 15 to the power of 14. A check for loops would find none here, so the walker has to limit the
// work as a whole.
TEST_F(Walker, GivesUpOnCallsThatMultiply) {
    // Each run of words calls the next one 15 times.
    const auto memory = arena().allocate(pageSize, Zone::general);
    // 15 calls of 8 bytes and a return of 4 make 124 bytes, which fit in one run.
    constexpr std::uint64_t runBytes = 128;
    const ComputeReturn back;
    for (std::uint64_t run = 0; run < 14; ++run) {
        const auto next = memory.gpuAddress + (run + 1) * runBytes;
        const Link call{ComputeLink{}.set<ComputeLink::Call>().set<AddressHighBits>(next),
                        std::uint32_t(next)};
        auto* place = memory.cpu + run * runBytes;
        for (int i = 0; i < 15; ++i) std::memcpy(place + i * sizeof call, &call, sizeof call);
        std::memcpy(place + 15 * sizeof call, &back, sizeof back);
    }
    // Run 14 calls nothing, which gives the nest its bottom.
    std::memcpy(memory.cpu + 14 * runBytes, &back, sizeof back);
    std::string fault;
    followStream(
        StreamKind::compute, memory.gpuAddress,
        {[](const StreamItem&) {}, [&](std::uint64_t, const std::string& text) { fault = text; }});
    EXPECT_EQ(fault, "the stream never ends");
    arena().free(memory);
}

TEST_F(Walker, PlaysNoCallThatNobodyHasDecided) {
    const auto memory = arena().allocate(pageSize, Zone::general);
    const struct {
        ComputeJump call = ComputeJump::call(undecidedTarget);
        ComputeEnd end;
    } stream;
    std::memcpy(memory.cpu, &stream, sizeof stream);
    // An undecided call is no fault while the stream is only looked at, and a non-zero end comes
    // back. Once the stream is to be played, the result is 0 with a fault.
    for (const bool plays : {false, true}) {
        std::string fault;
        const auto end =
            followStream(StreamKind::compute, memory.gpuAddress,
                         {.item = [](const StreamItem&) {},
                          .fault = [&](auto, const std::string& text) { fault = text; },
                          .plays = plays});
        EXPECT_EQ(end == 0, plays);
        EXPECT_EQ(fault, plays ? "nobody has decided where the link leads" : "");
    }
    arena().free(memory);
}

TEST_F(Walker, KnowsWhatEachRecordMayTouch) {
    ComputePass first(storage.get());
    first.record.end();
    ComputePass second(storage.get());
    const auto foreign = arena().allocate(pageSize, Zone::general);
    // The area is allocated apart from the storage, so neither record brings its resource along.
    // The fault names the second record, #1, and leaves the first alone.
    second.record.body().contextSwitchArea = foreign.gpuAddress;
    second.record.end();
    EXPECT_EQ(walk().faults,
              std::vector{formatted("#1 at %llx: the context-switch area lies in resource %u, "
                                    "which is not resident for this record",
                                    wide(foreign.gpuAddress), foreign.resourceID)});

    // A group of resources stands for all of its members.
    const auto group = make<ResourceGroup>();
    group->update(std::array{foreign.resourceID}, {});
    auto submission = storage->submission({});
    submission.residencySets = {group->resourceID()};
    EXPECT_EQ(gpu::walk(submission, false).faults, std::vector<std::string>{});
    arena().free(foreign);
}

// The submission still holds the record while its list of segments is empty; the walker must
// report that instead of reading a segment.
TEST_F(Walker, SurvivesARenderRecordWithoutASegment) {
    RenderRecord record(storage.get(), CommandType::render, "scene");
    record.end();
    auto submission = storage->submission({});
    submission.segments.clear();
    EXPECT_EQ(gpu::walk(submission, false).faults,
              std::vector<std::string>{"#0: an encoder record that is no segment"});
}

TEST_F(Walker, ComparesTableIndicesWithTheEntriesWritten) {
    struct Scissor {
        std::uint32_t words[4];
    };
    for (const unsigned index : {1, 2}) {
        storage = make<GantrelTellanCommandBufferStorage>(device->hwResourcePools(), false);
        RenderRecord record(storage.get(), CommandType::render, "scene");
        record.body().tiling.counterSample = record.body().rendering.common.counterSample = {
            CounterSample::none, CounterSample::none, CounterSample::none};
        // The two writes must land next to each other to form one table. With two entries, index 1
        // is the last valid one and index 2 the first fault.
        record.body().rendering.common.scissorTable = record.write(poolScissors, Scissor{});
        record.write(poolScissors, Scissor{});

        // Two words: the first says that table indices follow, the second holds them. The state
        // pointer below therefore announces 2 words.
        const auto state = record.write(
            poolPrimitiveState, Link{PrimitiveStateKinds{}.set<PrimitiveStateKinds::TableIndices>(),
                                     TableIndices{}.set<TableIndices::Scissor>(index).raw()});
        record.body().tiling.controlStream = record.write(
            poolRenderStream,
            Link{StatePointer{}.set<StatePointer::Words>(2).set<AddressHighBits>(state),
                 std::uint32_t(state)});
        record.write(poolRenderStream, RenderEnd{});
        record.end();

        std::vector<std::string> expected;
        if (index == 2) expected = {formatted("#0 at %llx: scissor 2 of 2", wide(state))};
        EXPECT_EQ(walk().faults, expected);
    }
}

}  // namespace
}  // namespace platform::gpu
