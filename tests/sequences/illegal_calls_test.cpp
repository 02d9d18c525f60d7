/// Calls that make no sense, over all objects and encoders of both versions of the API: after the
/// end, with slots and ranges that do not exist, without objects. Nothing may crash or hang, and
/// nothing may touch what was not named. The sanitizers see more of it.
///
/// `SEED` chooses other calls than the usual ones, `ROUNDS` how many command buffers there are.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <thread>

#include "host/programs/texture_programs.h"
#include "platform/gantrel/command_storage.h"
#include "platform/runtime/settings.h"
#include "tests/sequences/encoder_calls.h"
#include "tests/sequences/object_calls.h"
#include "tests/support/setting.h"
#include "tests/support/taken_memory.h"

/// Several threads have the GPU write to the same textures and samples here, or change tables of
/// functions or arguments that others encode with. That is their own fault.
extern "C" const char* __tsan_default_suppressions() {
    // ThreadSanitizer calls this hook itself. A line silences the race reports that have a
    // function of that name on a stack, so a race without any of these names is still reported.
    return "race:playLaunch\nrace:runProgram\nrace:writeTimestamp\nrace:FunctionTable::clone\n"
           "race:ZarnFenworFamilyArgumentTable_tlqnext::\n";
}

namespace Zarn {
namespace {

class IllegalCalls : public testing::Test {
protected:
    // Runs once for each suite name. `IllegalCallsThreads` is another name for this fixture, so a
    // process that runs both suites comes here twice.
    static void SetUpTestSuite() { host::describeTexturePrograms(); }

    const TLQReportCollector reports;
};

/// Every call of its kind, on thirty encoders of any kind.
template <class CommandBuffer>
void callAllAfterTheEnd(CommandBuffer& commands, AnyArguments& a) {
    for (int i = 0; i < 30; ++i) {
        withAnyEncoder(commands, a, [&](const auto& encoder) {
            // There may be no encoder to call. Such a turn still counts as one of the thirty.
            if (!encoder) return;
            encoder->endEncoding();
            // Read after the end, so what `endEncoding` writes itself is not counted. If the
            // position is the same after the late calls, they have added no commands.
            const auto position = commands.commandBufferStorage()->kernelCommandPosition;
            const TLQReportCollector late;
            for (const auto call : callsOf(*encoder)) attempt(call, *encoder, a);
            EXPECT_EQ(commands.commandBufferStorage()->kernelCommandPosition, position);
            const Ref<GantrelTellanCommandEncoder> any = encoder;
            // `encoder` has another static type in each instantiation, so the question goes
            // through the common base. Late calls must be reported for ordinary encoders, and must
            // leave no report for those of this type.
            const bool isForTools = dynamic_cast<GantrelTellanDebugCommandEncoder*>(any.get());
            EXPECT_EQ(late.reports().empty(), isForTools);  // there are none
        });
    }
}

TEST_F(IllegalCalls, AfterTheEndDoNothing) {
    Objects objects;
    AnyArguments a(objects, 2);
    const auto commands = objects.queue->commandBuffer();
    callAllAfterTheEnd(*commands, a);
    // The late calls must not spoil the command buffer either: it still has to run without an
    // error. The one of version 4 below is only asked for its error and is not committed.
    commands->commit();
    commands->waitUntilCompleted();
    EXPECT_FALSE(commands->error()) << commands->error()->description;

    const auto next = objects.device->newCommandBuffer();
    next->beginCommandBufferWithAllocator(objects.device->newCommandAllocator().get());
    callAllAfterTheEnd(*next, a);
    EXPECT_FALSE(next->error()) << next->error()->description;
}

TEST_F(IllegalCalls, MayForgetToEnd) {
    Objects objects;
    AnyArguments a(objects, 1);
    const auto commands = objects.queue->commandBuffer();
    const auto next = objects.device->newCommandBuffer();
    next->beginCommandBufferWithAllocator(objects.device->newCommandAllocator().get());
    const auto forget = [](const auto&) {};
    for (int i = 0; i < 30; ++i) {
        withAnyEncoder(*commands, a, forget);
        withAnyEncoder(*next, a, forget);
        // Here the callback is over and nobody has called `endEncoding`. The segment has to be
        // closed all the same, or the next encoder would begin inside an open one.
        EXPECT_FALSE(commands->commandBufferStorage()->segmentOpen);
        EXPECT_FALSE(next->commandBufferStorage()->segmentOpen);
    }
    commands->commit();
    commands->waitUntilCompleted();
    EXPECT_FALSE(commands->error()) << commands->error()->description;
}

TEST_F(IllegalCalls, MayComeWhenTheCommandBufferIsGone) {
    Objects objects;
    AnyArguments a(objects, 3);
    std::vector<std::function<void()>> later;
    const auto endAndKeep = [&](const auto& encoder) {
        if (!encoder) return;
        encoder->endEncoding();
        // The encoder is captured by value, so this reference keeps it when its command buffer has
        // been released. `a` is captured by reference and has to outlive `later`.
        later.push_back([&a, encoder] {
            encoder->endEncoding();
            for (const auto call : callsOf(*encoder)) attempt(call, *encoder, a);
        });
    };
    for (int i = 0; i < 20; ++i) {
        // This command buffer is a temporary and is released at the end of the statement. `next`
        // goes at the end of the turn. Neither is committed.
        withAnyEncoder(*objects.queue->commandBuffer(), a, endAndKeep);
        const auto next = objects.device->newCommandBuffer();
        next->beginCommandBufferWithAllocator(objects.device->newCommandAllocator().get());
        withAnyEncoder(*next, a, endAndKeep);
    }
    // By now the test holds none of the command buffers. The first thing that happens to each
    // encoder is a second `endEncoding`.
    for (const auto& call : later) call();
}

// ---- All together

template <class T>
void callSome(T& object, AnyArguments& a) {
    const auto& calls = callsOf(object);
    for (auto count = a.below(40); count > 0; --count) {
        a.beginCall();
        attempt(calls[a.below(calls.size())], object, a);
        if (a.once(100)) callAnyObject(a);
    }
}

/// Encoders are sometimes used after their end, sometimes forgotten, and objects released that they
/// still use.
template <class CommandBuffer>
void encodeAnything(CommandBuffer& commands, AnyArguments& a) {
    for (auto encoders = 1 + a.below(4); encoders > 0; --encoders) {
        a.beginNext();
        if (a.once(4)) callSome(commands, a);
        withAnyEncoder(commands, a, [&](const auto& encoder) {
            if (!encoder) return;
            callSome(*encoder, a);
            // Leaves the encoder without its end, as `MayForgetToEnd` does, but with calls already
            // in it.
            if (a.once(8)) return;
            encoder->endEncoding();
            if (a.once(8)) callSome(*encoder, a);
        });
    }
}

/// Some command buffers of version 4, which may begin again when they are done.
void playNext(GantrelTellan4CommandQueue& queue, AnyArguments& a) {
    auto& device = *a.objects.device;
    // One allocator serves the command buffers of this call in all rounds. It is reset only after
    // the wait below, when the GPU is done with what was encoded from it.
    const auto allocator = device.newCommandAllocator();
    const auto done = device.newSharedEvent();
    std::vector<Ref<GantrelTellan4CommandBuffer>> kept;
    std::vector<GantrelTellan4CommandBuffer*> buffers;
    for (auto count = 1 + a.below(3); count > 0; --count) {
        // `kept` owns the command buffers, and `buffers` is the plain array that `commit` takes.
        // The pointers stay valid when `kept` grows, since they lead to the objects and not to its
        // elements.
        buffers.push_back(kept.emplace_back(device.newCommandBuffer()).get());
    }
    // The round is also the value of the event. It rises from 1 to 3, so a wait cannot be
    // satisfied by the signal of the round before.
    for (std::uint64_t round = 1; round < 4; ++round) {
        const auto releases = a.releases;
        for (auto* const commands : buffers) {
            commands->beginCommandBufferWithAllocator(a.once(16) ? nullptr : allocator.get());
            encodeAnything(*commands, a);
            if (!a.once(16)) commands->endCommandBuffer();
        }
        // Compared with the count from before encoding: if anything was released meanwhile, the
        // command buffers of this round are dropped.
        if (a.releases != releases) return;
        queue.commit(buffers.data(), buffers.size());
        queue.signalEvent(done.get(), round);
        ASSERT_TRUE(done->waitUntilSignaledValue(round, 60000));
        if (a.once(2)) return;
        if (a.once(2)) allocator->reset();
    }
}

/// What names released programs is not committed: nobody says what the GPU would find there.
void playRound(std::uint32_t round, AnyArguments& a) {
    constexpr std::uint32_t places = 1 << 16;
    // A round has 65536 places, the first half for loose calls and the second for encoding. Round
    // 2 begins at 131072 and encodes from 163840, wherever its loose calls have stopped.
    a.begin(round * places);
    for (auto count = a.below(40); count > 0; --count) callAnyObject(a);
    a.begin(round * places + places / 2);
    const auto releases = a.releases;
    // Copies of the references, so the queues stay while later calls release things. The two may
    // come from different sets of objects, and either may be missing.
    const auto queue = a.someObjects().queue;
    const auto queueNext = a.someObjects().queueNext;
    if (!queue || !queueNext) return;
    if (a.once(2)) {
        const bool keeps = a.once(2);
        const auto commands =
            keeps ? queue->commandBuffer() : queue->commandBufferWithUnretainedReferences();
        encodeAnything(*commands, a);
        // A command buffer that retains what it uses may be committed after releases. One with
        // unretained references may not, because what it names could be gone.
        if (!keeps && a.releases != releases) return;
        if (a.once(16)) return;
        commands->commit();
        if (a.once(8)) commands->commit();
        commands->waitUntilCompleted();
    } else {
        playNext(*queueNext, a);
    }
}

TEST_F(IllegalCalls, WithoutMemoryLoseOnlyTheirCommandBuffer) {
    Objects objects;
    const auto encode = [&] {
        auto commands = objects.queue->commandBuffer();
        const auto encoder = commands->blitCommandEncoder();
        encoder->fillBuffer(objects.buffers[2].get(), {0, 70000}, 1);
        encoder->endEncoding();
        return commands;
    };
    const auto run = [](GantrelTellanCommandBuffer& commands) {
        commands.commit();
        commands.waitUntilCompleted();
        return commands.error() == nullptr;
    };
    const auto copy = [&] { return run(*encode()); };
    const auto play = [&](bool hasMemory) {
        AnyArguments a(objects, setting("SEED", 1));
        a.hasMemory = hasMemory;
        for (auto round = setting("ROUNDS", 60); round > 0; --round) playRound(round, a);
    };
    // Made while there is still memory, but its first queue is asked for only when there is none.
    // That request has to fail and leave the device usable.
    const auto late = newDevice();
    EXPECT_TRUE(copy());
    {
        const TakenMemory all;
        auto first = encode(), second = encode();
        EXPECT_TRUE(run(*first));  // in the memory of the one before
        EXPECT_FALSE(run(*second));
        // Releasing both gives back the memory that `first` ran in, so the next copy finds some
        // although `all` still holds the rest.
        first = nullptr;
        second = nullptr;
        EXPECT_TRUE(copy());
    }
    play(true);  // so that all programs are there
    // Without this the device could go on in memory it has kept, as above, and the copy that has
    // to fail would succeed.
    objects.device->_purgeDevice();
    {
        const TakenMemory all;
        EXPECT_FALSE(copy());
        EXPECT_FALSE(late->newCommandQueue());
        play(false);
    }
    // A failure must not last: once `all` is gone, the same device and the same `late` have to
    // work again.
    EXPECT_TRUE(copy());
    EXPECT_TRUE(late->newCommandQueue());
}

using IllegalCallsThreads = IllegalCalls;

TEST_F(IllegalCallsThreads, HarmNobody) {
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 60);
    Objects devices[] = {Objects(), Objects(deviceThatBuildsFor(5))};
    devices[0].device->mapShaderSampleBufferWithBuffer(nullptr, 0, 0);  // its encoders are sampled
    std::vector<std::thread> threads;
    for (std::uint32_t number = 0; number < 8; ++number) {
        threads.emplace_back([&, number] {
            // Even numbers use one device and odd ones the other, four threads each. With seed 1
            // the threads get 1000 to 1007, so neighbouring seeds share no sequence.
            AnyArguments a(devices[number % 2], seed * 1000ull + number);
            a.ownsSome = true;
            for (std::uint32_t round = 0; round < rounds; ++round) playRound(round, a);
        });
    }
    for (auto& thread : threads) thread.join();
    for (const auto& objects : devices) {
        // Read after the threads are joined. Not one byte of this buffer may differ from zero,
        // whatever the calls have named.
        const auto* const bytes = static_cast<const std::uint8_t*>(objects.untouched->contents());
        EXPECT_EQ(std::count(bytes, bytes + objects.untouched->length(), 0),
                  std::ptrdiff_t(objects.untouched->length()));
    }
}

}  // namespace
}  // namespace Zarn
