/*
 * Checks how command buffers gather encoders into records, run their completion handlers, refuse
 * wrong calls and complete. The fixture gives a test a device whose encoders are fakes, one queue
 * and one command buffer. The fakes write their starts and ends into encoderLog, which takeLog
 * returns and empties, so a comparison covers what came since the previous one. The last test
 * feeds words and markers straight into encoderStatuses and needs no device.
 */
#include "driver/submission/command_buffer.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <sstream>
#include <thread>

#include "driver/submission/command_queue.h"
#include "driver/submission/encoder_status.h"
#include "platform/gpu/walker.h"
#include "platform/runtime/log.h"
#include "tests/submission/fake_encoders.h"
#include "tests/support/forked_process.h"

namespace Zarn {
namespace {

using Reports = std::vector<std::string>;

class ClassicCommandBuffer : public testing::Test {
protected:
    // The members are made before this body runs, so the command buffer exists before the fakes
    // are installed; it looks its encoders up when they are requested. The log outlives a test and
    // may hold entries of an earlier one.
    ClassicCommandBuffer() {
        useFakeEncoders(*device);
        encoderLog.clear();
    }
    CommandBuffer& state() { return static_cast<ZarnFenworFamilyCommandBuffer&>(*buffer).impl(); }
    std::string takeLog() { return std::exchange(encoderLog, {}); }

    TLQReportCollector reports;
    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
};
using ClassicCommandBufferThreads = ClassicCommandBuffer;

// A plus marks the start of a record and a minus its end. Two compute encoders give one pair,
// because the record stays open after endEncoding; the blit encoder closes it, and the event
// closes the record that both blits share.
TEST_F(ClassicCommandBuffer, EncodersOfAKindShareARecordUntilSomethingElseComes) {
    const auto first = buffer->computeCommandEncoder();
    first->endEncoding();
    const auto second = buffer->computeCommandEncoder();
    EXPECT_EQ(first, second);
    second->endEncoding();
    buffer->blitCommandEncoder()->endEncoding();
    buffer->blitCommandEncoder()->endEncoding();
    buffer->encodeSignalEvent(device->newSharedEvent().get(), 1);
    EXPECT_EQ(takeLog(), "compute+ compute- blit+ blit- ");

    // The first set ends a record; each encoder may name it again.
    const auto set = device->newResidencySetWithDescriptor(nullptr);
    // Round 0 opens a record and the set, new to the buffer, closes it. Round 1 opens a second
    // record, and naming the set again leaves it open, so round 2 goes on in it. Its end shows up
    // only with the render encoder below.
    for (int i = 0; i < 3; ++i) {
        buffer->computeCommandEncoder()->endEncoding();
        buffer->useResidencySet(set.get());
    }
    EXPECT_EQ(takeLog(), "compute+ compute- compute+ ");

    buffer->renderCommandEncoderWithDescriptor(nullptr)->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_EQ(takeLog(), "compute- render+ render- ");
    EXPECT_EQ(buffer->status(), TLQCommandBufferStatusCompleted);
    EXPECT_EQ(reports.reports(), Reports{});
}

/// Deallocators too, of memory that goes with the command buffer.
TEST_F(ClassicCommandBuffer, HandlersMayWaitForWhatIsDone) {
    // One entry comes from the handler, the other from the deallocator when the handler's captures
    // are destroyed. The waits inside must not wait for the handler that calls them, and the outer
    // wait must cover both, as the vector is read right after it without a lock.
    std::vector<TLQCommandBufferStatus> seen;
    const auto look = [&] {
        buffer->waitUntilCompleted();
        seen.push_back(buffer->status());
    };
    void* const pages = std::aligned_alloc(platform::pageSize, platform::pageSize);
    // Not const, so that the handler can take over this reference. A copy left here would keep the
    // memory alive, and the deallocator's entry would be missing.
    auto memory = device->newBufferWithBytesNoCopy(pages, platform::pageSize, 0,
                                                   [&](void* pointer, std::uint64_t) {
                                                       look();
                                                       std::free(pointer);
                                                   });
    buffer->addCompletedHandler([&, memory = std::move(memory)](auto*) { look(); });
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_EQ(seen, std::vector(2, TLQCommandBufferStatusCompleted));
}

/// Only one that really waits lets those behind it go first; not one that makes so much that the
/// driver waits for the GPU.
TEST_F(ClassicCommandBuffer, HandlersRunInTheOrderOfTheirQueue) {
    // The first handler makes calls that could block but have nothing to wait for: a finished
    // command buffer, a value the event already has, and a value not reached with a timeout of 0.
    // None of them may let the second handler start.
    const auto event = device->newSharedEvent();
    const auto done = queue->commandBuffer(), behind = queue->commandBuffer();
    done->commit();
    done->waitUntilCompleted();
    const auto manyViews = platform::make<TLQTextureViewPoolDescriptor>();
    manyViews->resourceViewCount = 40000;
    std::atomic<int> handlersDone{0};
    buffer->addCompletedHandler([&](auto*) {
        done->waitUntilCompleted();
        EXPECT_TRUE(event->waitUntilSignaledValue(0, 20000));
        EXPECT_FALSE(event->waitUntilSignaledValue(1, 0));
        EXPECT_TRUE(device->newTextureViewPoolWithDescriptor(manyViews.get()));
        // Gives the second handler time to overtake if it can. The first must read 0 from the
        // counter and the second 1.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_EQ(handlersDone++, 0);
    });
    behind->addCompletedHandler([&](auto*) { EXPECT_EQ(handlersDone++, 1); });
    buffer->commit();
    behind->commit();
    buffer->waitUntilCompleted();
    behind->waitUntilCompleted();
}

// The handler's captures are meant to be the last references, so the device and the queue go where
// the handler is let go, not in the test's own code. Destruction that waited for the handler's own
// thread would hang there.
TEST(LastReferences, MayGoInAHandler) {
    for (int round = 0; round < 20; ++round) {
        auto device = newDevice();
        const WeakRef<ZarnFenworDevice> watched = device;
        auto queue = device->newCommandQueue();
        auto commands = queue->commandBuffer();
        commands->addCompletedHandler([device, queue](auto*) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));  // until nobody else has one
        });
        commands->commit();
        commands = nullptr;
        queue = nullptr;
        device = nullptr;
        constexpr int patience = 20000;  // milliseconds
        for (int i = 0; i < patience && !watched.expired(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        ASSERT_TRUE(watched.expired());
    }
}

/// What handlers share needs no lock.
TEST_F(ClassicCommandBufferThreads, RunHandlersOneAfterAnother) {
    constexpr int commits = 300;
    int handlers = 0, last[3] = {};
    std::vector<std::thread> threads;
    for (int& lastOfThread : last) {
        threads.emplace_back([&] {
            for (int commit = 1; commit <= commits; ++commit) {
                const auto commands = queue->commandBuffer();
                if (commit % 3 != 0) {
                    commands->addCompletedHandler([&, commit](auto*) {
                        ++handlers;
                        // Handlers of one thread come in the order of its commits. The exchange
                        // returns the previous number, such as 2 when commit 4 follows, since
                        // commit 3 has no handler.
                        EXPECT_LT(std::exchange(lastOfThread, commit), commit);
                        if (commit % 7 == 0) std::this_thread::yield();
                    });
                }
                commands->commit();
                if (commit % 10 == 0) commands->waitUntilCompleted();
            }
        });
    }
    for (auto& thread : threads) thread.join();
    // Committed last on the same queue, so its completion means that the handlers before it have
    // run and the plain counters can be read. Each thread skips the 100 commits divisible by 3,
    // which leaves 200 handlers a thread and 600 in all.
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_EQ(handlers, 3 * commits * 2 / 3);
}

/// The GPU holds records back until somebody waits, or for a second.
TEST_F(ClassicCommandBufferThreads, WaitForWhatAnotherOneCommits) {
    using Clock = std::chrono::steady_clock;
    Clock::duration longest{};
    for (int round = 0; round < 300; ++round) {
        const auto commands = queue->commandBuffer();
        commands->computeCommandEncoder()->endEncoding();
        // Holds the commit back until the waiter runs, so that its wait can begin right after the
        // status has changed, even in the middle of the commit.
        std::atomic<bool> looksOut{false};
        std::thread waiter([&] {
            looksOut = true;
            while (commands->status() == TLQCommandBufferStatusEncoding) std::this_thread::yield();
            const auto start = Clock::now();
            commands->waitUntilCompleted();
            longest = std::max(longest, Clock::now() - start);
        });
        while (!looksOut) std::this_thread::yield();
        commands->commit();
        waiter.join();
    }
    // The limit lies below the second for which records may be held back, so one wait that failed
    // to hurry them would exceed it.
    EXPECT_LT(longest, std::chrono::milliseconds(900));
}

// The first handler is still running when it commits and waits for two further buffers, so their
// handlers have to run in the meantime; otherwise it would wait forever. The string needs no lock,
// since the first handler writes to it only after its waits.
TEST_F(ClassicCommandBuffer, HandlersMayWaitForWhatComesBehind) {
    const auto event = device->newSharedEvent();
    const auto behind = queue->commandBuffer();
    behind->encodeSignalEvent(event.get(), 1);
    std::string order;
    behind->addCompletedHandler([&](auto*) { order += "behind "; });
    buffer->addCompletedHandler([&](auto*) {
        behind->commit();
        EXPECT_TRUE(event->waitUntilSignaledValue(1, 20000));
        behind->waitUntilCompleted();
        const auto last = queue->commandBuffer();
        last->addCompletedHandler([&](auto*) { order += "last "; });
        last->commit();
        last->waitUntilCompleted();
        order += "first";
    });
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_EQ(order, "behind last first");
}

/// The child does nothing that its parent has to do, and keeps the order of its own handlers,
/// whichever queue it uses.
TEST_F(ClassicCommandBuffer, HandlersMayForkOffProcessesThatCommit) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    for (const auto& ofChild : {queue, device->newCommandQueue()}) {
        const auto first = queue->commandBuffer(), behind = queue->commandBuffer();
        std::atomic<int> handled = 0;
        bool isChild = false;
        // Still pending when the process is forked, so both processes have it. In the parent it
        // adds 0; if the child ran its copy, the 1000 would break the count that its own handlers
        // check.
        behind->addCompletedHandler([&](auto*) { handled += isChild ? 1000 : 0; });
        first->addCompletedHandler([&](auto*) {
            behind->commit();
            // Of the threads, fork copies only the one that runs this handler, so the child has to
            // run handlers without the others. What it counts reaches the parent only through the
            // exit code.
            const auto child = fork();
            if (child == 0) {
                isChild = true;
                alarm(20);
                constexpr int commits = 100;
                for (int i = 0; i < commits; ++i) {
                    const auto commands = ofChild->commandBuffer();
                    commands->addCompletedHandler([&, i](auto*) {
                        // Handler i must find the count at i. The yield between reading and
                        // writing widens the gap in which an overlapping handler would show. One
                        // mismatch sets -1000, which no later i equals, so the count cannot
                        // recover.
                        const int before = handled;
                        std::this_thread::yield();
                        handled = before == i ? before + 1 : -1000;
                    });
                    commands->commit();
                    // The last of these waits comes at i = 99, so all 100 handlers have run before
                    // the count is checked.
                    if (i % 10 == 9) commands->waitUntilCompleted();
                }
                // _Exit skips destructors and exit handlers, which would tear down in the child
                // what the parent set up. The code is 0 if the count is exactly 100.
                std::_Exit(handled != commits);
            }
            EXPECT_EQ(statusOf(child), 0);
        });
        first->commit();
        first->waitUntilCompleted();
        behind->waitUntilCompleted();
    }
}

TEST_F(ClassicCommandBuffer, SomeRequestsNeedAnEncoderOfTheirOwn) {
    // before alters the first encoder while it is open, and request alters the descriptor of the
    // second; an empty function is not called. continues tells whether the second request must
    // return the first encoder again.
    struct Case {
        const char* name;
        std::function<void(FakeComputeEncoder&)> before;
        std::function<void(TLQComputePassDescriptor&)> request;
        bool continues;
    };
    const auto samples = device->newCounterSampleBufferWithLength(40, "samples");
    const Case cases[] = {
        {"nothing special", {}, {}, true},
        {"a fence was updated", [](auto& first) { first.fenceUpdated = true; }, {}, false},
        {"there are substreams", [](auto& first) { first.config.substreamCount = 2; }, {}, false},
        {"substreams are wanted", {}, [](auto& pass) { pass.substreamCount = 2; }, false},
        {"forbidden", {}, [](auto& pass) { pass.allowCommandEncoderCoalescing = false; }, false},
        {"sampled at its start",
         {},
         [&](auto& pass) {
             pass.sampleBufferAttachments[0] = {samples, 3, TLQCounterDontSample};
         },
         false},
        {"sampled at its end",
         {},
         [&](auto& pass) {
             // The open record has started but not ended, so it can still take over a sample at
             // its end, while one at its start needs a new record.
             pass.sampleBufferAttachments[0] = {samples, TLQCounterDontSample, 4};
         },
         true},
        {"behind a sample of the end",
         [](auto& first) { first.samples.endOfEncoderSampleIndex = 1; },
         {},
         false},
        {"sampled into another buffer",
         [](auto& first) { first.samples.sampleBuffer = platform::make<TLQCounterSampleBuffer>(); },
         [&](auto& pass) {
             pass.sampleBufferAttachments[0] = {samples, TLQCounterDontSample, 4};
         },
         false},
    };
    for (const auto& [name, before, request, continues] : cases) {
        SCOPED_TRACE(name);
        const auto first = buffer->computeCommandEncoder();
        if (before) before(static_cast<FakeComputeEncoder&>(*first));
        first->endEncoding();
        const auto descriptor = platform::make<TLQComputePassDescriptor>();
        if (request) request(*descriptor);
        const auto second = buffer->computeCommandEncoderWithDescriptor(descriptor.get());
        EXPECT_EQ(first == second, continues);
        if (continues) {
            EXPECT_EQ(static_cast<FakeComputeEncoder&>(*second).samples.endOfEncoderSampleIndex,
                      descriptor->sampleBufferAttachments[0].endOfEncoderSampleIndex);
        }
        second->endEncoding();
        // Closes the record, so that the next case starts with a fresh encoder and not with the
        // changes made to this one.
        buffer->commitEncoder();
    }
    EXPECT_EQ(reports.reports(), Reports{});
}

TEST_F(ClassicCommandBuffer, BlitEncodersThatReportTheirStatusDoSoAlone) {
    const auto descriptor = platform::make<TLQCommandBufferDescriptor>();
    descriptor->errorOptions = descriptor->encoderExecutionStatus;
    const auto reporting = queue->commandBufferWithDescriptor(descriptor.get());
    reporting->blitCommandEncoder()->endEncoding();
    reporting->blitCommandEncoder()->endEncoding();
    reporting->commit();
    reporting->waitUntilCompleted();
    EXPECT_EQ(takeLog(), "blit+ blit- blit+ blit- ");
    ASSERT_EQ(reporting->encoderInfos().size(), 2u);
    EXPECT_EQ(reporting->encoderInfos()[1]->errorState(), 1u);  // the kernel said nothing
}

TEST_F(ClassicCommandBuffer, AnOpenEncoderIsAloneUntilTheCommit) {
    const auto event = device->newSharedEvent();
    // While this encoder is open, requests for others return null and the event is refused. The
    // commit then closes the record in place of the missing endEncoding, as the log shows.
    const auto encoder = buffer->computeCommandEncoder();
    EXPECT_FALSE(buffer->computeCommandEncoder());
    EXPECT_FALSE(buffer->debugCommandEncoder());
    EXPECT_FALSE(buffer->accelerationStructureCommandEncoder());
    buffer->encodeSignalEvent(event.get(), 1);
    EXPECT_TRUE(encoder->isOpen());
    EXPECT_EQ(takeLog(), "compute+ ");
    buffer->commit();
    EXPECT_EQ(takeLog(), "compute- ");
    EXPECT_FALSE(encoder->isOpen("draw"));
    EXPECT_FALSE(encoder->isOpen("draw"));
    EXPECT_FALSE(buffer->blitCommandEncoder());
    buffer->commit();
    buffer->waitUntilCompleted();
    // The commit does not make up for the refused signal, so the event keeps 0. The buffer still
    // completes, and its error names what was left out.
    EXPECT_EQ(event->signaledValue(), 0u);
    ASSERT_TRUE(buffer->error());
    EXPECT_EQ(buffer->error()->description, "encodeSignalEvent: This event is left out");
    const std::string busy = ": A command encoder is already encoding to this command buffer";
    EXPECT_EQ(reports.reports(),
              (Reports{"computeCommandEncoder" + busy, "debugCommandEncoder" + busy,
                       "accelerationStructureCommandEncoderWithDescriptor" + busy,
                       "encodeSignalEvent" + busy, "encodeSignalEvent: This event is left out",
                       "validate: An encoder of this command buffer was not ended",
                       "draw: This encoder has ended",
                       "blitCommandEncoderWithDescriptor: This command buffer was committed before",
                       "commit: This command buffer was committed before"}));
}

TEST_F(ClassicCommandBuffer, GroupsAreDroppedBetweenRecords) {
    const auto member = device->newBufferWithLength(4096, 0);
    GantrelTellanResource* const members[] = {member.get()};
    const auto first = device->newResourceGroupFromResources(members, 1);
    const auto second = device->newResourceGroupFromResources(members, 1);
    // The null in the middle is skipped: three pointers lead to two drop commands in the list
    // below.
    TLQResourceGroup* const groups[] = {first.get(), nullptr, second.get()};
    constexpr std::uint64_t values[] = {1, 2, 3, 4, 5}, indices[] = {6, 7, 8, 9, 10};

    buffer->setResourceGroups(groups, 3);
    EXPECT_TRUE(state().groupUsage->hasGroups());
    buffer->computeCommandEncoder()->endEncoding();
    buffer->dropResourceGroups(groups, 3);
    EXPECT_FALSE(state().groupUsage->hasGroups());
    buffer->computeCommandEncoder()->endEncoding();
    buffer->encodeDashboardTagForResourceGroup(first.get());
    // Five pairs are passed but a command has room for four, so value 5 and index 10 do not appear
    // in it.
    buffer->encodeDashboardFinalizeForResourceGroup(first.get(), 0, values, indices, 5);
    buffer->encodeDashboardFinalizeForResourceGroup(first.get(), 0, 11, 12);
    buffer->encodeCacheHintFinalize(0, groups, 3);  // writes no command

    auto* const storage = buffer->commandBufferStorage();
    std::istringstream walked(platform::gpu::walk(storage->submission({}), true).text);
    std::string commands;
    for (std::string line; std::getline(walked, line);) {
        if (line[0] == '#') commands += line.substr(0, line.find("  ")) + "\n";
    }
    EXPECT_EQ(commands,
              "#0 compute \"compute\"\n#1 drop group 0\n#2 drop group 1\n#3 compute \"compute\"\n"
              "#4 finalize dashboard\n#5 finalize dashboard\n");
    DashboardFinalizeCommand dashboards[2];
    // Takes the last two commands from just before the write position. That is right only while
    // the two finalize commands were written last, so the cache hint must add nothing behind them.
    std::memcpy(dashboards, storage->kernelCommandPosition - sizeof dashboards, sizeof dashboards);
    constexpr std::array<std::uint64_t, 4> firstValues{1, 2, 3, 4};
    constexpr std::array<std::uint16_t, 4> firstIndices{6, 7, 8, 9};
    // The second call passed the single value 11 with index 12; the unused slots hold 0xFFFF.
    constexpr std::array<std::uint16_t, 4> secondIndices{12, 0xFFFF, 0xFFFF, 0xFFFF};
    EXPECT_EQ(std::to_array(dashboards[0].values), firstValues);
    EXPECT_EQ(std::to_array(dashboards[0].indices), firstIndices);
    EXPECT_EQ(std::to_array(dashboards[1].indices), secondIndices);
    buffer->commit();
    buffer->dropResourceGroups(groups, 3);
    buffer->waitUntilCompleted();
    EXPECT_EQ(reports.reports(),
              Reports{"dropResourceGroups: This command buffer was committed before"});
}

TEST_F(ClassicCommandBuffer, MayGoWithoutACommit) {
    const auto abandoned = queue->commandBuffer();
    abandoned->computeCommandEncoder()->endEncoding();
    abandoned->blitCommandEncoder()->endEncoding();
    const auto another = queue->commandBuffer();
    another->renderCommandEncoderWithDescriptor(nullptr)->endEncoding();
    // The blit and render records have no minus, as nothing ended them. Both buffers go at the end
    // of the test with such a record open.
    EXPECT_EQ(takeLog(), "compute+ compute- blit+ render+ ");
    EXPECT_EQ(reports.reports(), Reports{});
}

TEST_F(ClassicCommandBuffer, WithoutAnEncoderTheRequestIsNotSupported) {
    *device->impl()->encoders = {};
    EXPECT_FALSE(buffer->blitCommandEncoder());
    EXPECT_FALSE(buffer->computeCommandEncoder());
    EXPECT_FALSE(buffer->renderCommandEncoderWithDescriptor(nullptr));
    EXPECT_EQ(reports.reports().size(), 3u);
}

TEST_F(ClassicCommandBuffer, TellsTheKernelTheDeadlineAndItsProfile) {
    const auto descriptor = platform::make<TLQCommandBufferDescriptor>();
    descriptor->deadlineProfile = device->newProfileWithExecutionSize(1000);
    ASSERT_TRUE(descriptor->deadlineProfile);
    const auto urgent = queue->commandBufferWithDescriptor(descriptor.get());
    urgent->commitWithDeadline(77);
    GantrelCommandQueueCommandBufferArgs args{};
    urgent->fillCommandBufferArgs(args, queue.get());
    EXPECT_EQ(args.deadline, 77u);
    EXPECT_NE(args.deadlineNamespaceID, 0u);
    urgent->waitUntilCompleted();
}

// Only work encoded under the old priority matters. The idle buffer is committed after the change
// without a message, as it has no encoder; the other encoded compute at priority 0 and is
// committed at 3, which gives exactly one.
TEST_F(ClassicCommandBuffer, WarnsWhenThePriorityChangedUnderComputeWork) {
    std::vector<std::string> log;
    platform::setLogSink([&](platform::LogLevel level, std::string_view text) {
        if (level == platform::LogLevel::error) log.emplace_back(text);
    });
    const auto idle = queue->commandBuffer();
    buffer->computeCommandEncoder()->endEncoding();
    queue->setGPUPriority(3);
    idle->commit();
    EXPECT_EQ(log, std::vector<std::string>{});
    buffer->commit();
    ASSERT_EQ(log.size(), 1u);
    EXPECT_NE(log[0].find("encoded with priority 0, but TLQCommandQueue is currently set to "
                          "priority 3, could"),
              std::string::npos);
    platform::setLogSink(nullptr);
    buffer->waitUntilCompleted();
}

TEST_F(ClassicCommandBufferThreads, EachThreadEncodesAndCommitsItsOwn) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([this] {
            for (int round = 0; round < 20; ++round) {
                const auto own = queue->commandBuffer();
                own->computeCommandEncoder()->endEncoding();
                own->blitCommandEncoder()->endEncoding();
                own->commit();
                if (round % 5 == 0) own->waitUntilCompleted();
            }
        });
    }
    for (auto& thread : threads) thread.join();
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_EQ(reports.reports(), Reports{});
}

// The first word of a buffer is the number of status words that follow. A marker holds a progress
// byte, the identifier of an encoder and that of the shared record, under which the GPU's status
// is filed.
TEST(EncoderStatuses, BelongToTheEncoderThatTheGPUReached) {
    using Statuses = std::unordered_map<std::uint64_t, std::uint8_t>;
    constexpr std::uint8_t reached = 1, notReached = 0;
    const auto word = [](std::uint64_t encoder, std::uint64_t status) {
        return EncoderStatus{}
            .set<EncoderStatus::Identifier>(encoder)
            .set<EncoderStatus::Status>(status)
            .raw();
    };
    struct Case {
        const char* name;
        std::vector<std::uint64_t> buffer;
        std::vector<ProgressMarker> markers;
        Statuses expected;
    };
    // In record 9, shared by 7 and 8, the first marker whose byte is 0 tells where the GPU
    // stopped: that encoder gets status 2, and those behind it, 9 included, get 0. If 7 was
    // reached, the status goes to 8 and 7 has no entry. A count of 3 with only two words gives no
    // statuses, and a marker whose record has no status changes nothing.
    const Case cases[] = {
        {"no buffer", {}, {}, {}},
        {"the larger status counts", {3, word(7, 1), word(7, 3), word(8, 0)}, {}, {{7, 3}, {8, 0}}},
        {"more than there is room for", {3, word(7, 1), word(8, 1)}, {}, {}},
        {"a shared record that was finished", {1, word(9, 2)}, {{&reached, 7, 9}}, {{9, 2}}},
        {"one that stopped at its first encoder",
         {1, word(9, 2)},
         {{&notReached, 7, 9}, {&notReached, 8, 9}},
         {{7, 2}, {8, 0}, {9, 0}}},
        {"one that stopped at its second",
         {1, word(9, 2)},
         {{&reached, 7, 9}, {&notReached, 8, 9}},
         {{8, 2}, {9, 0}}},
        {"a record without a status", {1, word(5, 1)}, {{&notReached, 7, 9}}, {{5, 1}}},
    };
    for (const auto& [name, buffer, markers, expected] : cases) {
        SCOPED_TRACE(name);
        const auto* const bytes = reinterpret_cast<const std::uint8_t*>(buffer.data());
        EXPECT_EQ(encoderStatuses({bytes, buffer.size() * sizeof buffer[0]}, markers), expected);
    }
}

}  // namespace
}  // namespace Zarn
