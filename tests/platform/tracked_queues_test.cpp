/// Work of several queues that uses the same resources.
#include <gtest/gtest.h>
#include <malloc.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "driver/hardware/resource_usage.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/open_records.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/tracked_queues.h"
#include "platform/tellan/tlq_descriptors.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"
#include "tests/support/forked_process.h"

namespace platform::gpu {
namespace {

// Three queues on one device run programs that are plain functions on two buffers. What the
// numbers in the buffers are afterwards tells in which order the programs ran.
class TrackedQueuesThreads : public testing::Test {
protected:
    using Buffer = Ref<GantrelTellanBuffer>;
    using Queue = Ref<GantrelTellanCommandQueue>;
    using Commands = Ref<GantrelTellanCommandBuffer>;

    Buffer number(std::uint64_t options = 0) {
        return device->newBufferWithLength(pageSize, options);
    }
    // Programs use the same memory, so wait for the last of them before using this.
    static std::uint32_t& in(const Buffer& buffer) {
        return *static_cast<std::uint32_t*>(buffer->contents());
    }
    // readOnlyBuffers has to name the slots that runs leaves unwritten; copy names slot 0, so that
    // two copies may read side by side. What runs captures by reference must live until its last
    // launch is over.
    Ref<_TLQComputePipelineState> program(const std::string& name,
                                          std::function<void(Launch&)> runs,
                                          std::vector<std::uint32_t> readOnlyBuffers = {}) {
        const auto library = TLQLibrary::describe(device, {{.name = name,
                                                            .buffers = {0, 1},
                                                            .readOnlyBuffers = readOnlyBuffers,
                                                            .runs = std::move(runs)}});
        const auto descriptor = make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction = library->newFunctionWithName(name);
        return device->newComputePipelineStateWithDescriptor(descriptor.get());
    }
    /// In a command buffer of its own, between the two events.
    Commands run(const Queue& queue, const Ref<_TLQComputePipelineState>& program, const Buffer& a,
                 const Buffer& b, std::uint64_t threads = 1, GantrelTellanEvent* behind = nullptr,
                 GantrelTellanEvent* signals = nullptr) {
        const auto commands = queue->commandBuffer();
        // Waits and signals all use the value 1, so an event serves once: when it has reached 1, a
        // later wait would not hold.
        if (behind) commands->encodeWaitForEvent(behind, 1);
        const auto encoder = commands->computeCommandEncoder();
        encoder->setComputePipelineState(program.get());
        encoder->setBuffer(a.get(), 0, 0);
        encoder->setBuffer(b.get(), 0, 1);
        encoder->dispatchThreads({threads, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
        if (signals) commands->encodeSignalEvent(signals, 1);
        commands->commit();
        return commands;
    }

    // The device stands before the queues and programs because their initializers use it, and
    // members are made in the order of declaration.
    const Ref<ZarnFenworDevice> device = newDevice();
    const Queue queues[3] = {device->newCommandQueue(), device->newCommandQueue(),
                             device->newCommandQueue()};
    /// Appends a digit to the first number.
    const Ref<_TLQComputePipelineState> append = program("append", [](Launch& launch) {
        // This runs once for a launch and not for each thread, so the number of threads can serve
        // as the digit: 12 and 3 threads give 123.
        auto& number = launch.buffer<std::uint32_t>(0)[0];
        number = number * 10 + std::uint32_t(launch.threads());
    });
    const Ref<_TLQComputePipelineState> copy =
        program("copy",
                [](Launch& launch) {
                    launch.buffer<std::uint32_t>(1)[0] = launch.buffer<const std::uint32_t>(0)[0];
                },
                {0});
};

TEST_F(TrackedQueuesThreads, KeepTheOrderOfWhatTheyShare) {
    const auto shared = number(), other = number();
    const Buffer copies[] = {number(), number()};
    for (std::uint32_t round = 1; round < 100; ++round) {
        in(shared) = 0;
        // The queue changes with i and round: round 1 takes 1, 2, 0, 1, 2 and round 2 takes 2, 1,
        // 0, 2, 1, while in every third round all are on queue 0. The number is 123456 only if the
        // programs ran in the order of the commits.
        for (std::uint64_t i = 1; i < 6; ++i) run(queues[i * round % 3], append, shared, other, i);
        run(queues[0], append, shared, other, 6)->waitUntilCompleted();
        ASSERT_EQ(in(shared), 123456u) << round;

        // Neither of the readers waits for the other, and the last writer for both.
        run(queues[0], append, shared, other, 1 + round % 9);
        run(queues[1], copy, shared, copies[0]);
        run(queues[2], copy, shared, copies[1]);
        // This writes what both copies read, so when it is over they are too, and their results
        // can be looked at.
        run(queues[0], append, shared, other, 1)->waitUntilCompleted();
        for (const auto& each : copies) ASSERT_EQ(in(each), 1234561 + round % 9) << round;
    }
}

TEST_F(TrackedQueuesThreads, LoseNothingThatIsCommittedAtOnce) {
    constexpr std::uint32_t rounds = 100;
    const auto count = program("count", [](Launch& launch) {
        // The increments are not atomic, so two launches at once on the same buffer could lose
        // some.
        for (std::uint32_t slot : {0, 1}) ++launch.buffer<std::uint32_t>(slot)[0];
    });
    const Buffer shared[] = {number(), number(), number()};
    std::vector<std::thread> threads;
    for (std::uint32_t i = 0; i < 3; ++i) {
        threads.emplace_back([&, i] {
            for (std::uint32_t round = 1; round <= rounds; ++round) {
                // The queues form a ring, 0 with 1, 1 with 2 and 2 with 0, so each number is
                // counted up by two of them, 2 * 100 times in all.
                const auto commands = run(queues[i], count, shared[i], shared[(i + 1) % 3]);
                // As 100 is a multiple of 10, the last round waits too, and the numbers are final
                // once the threads are joined. Keep that when changing rounds.
                if (round % 10 == 0) commands->waitUntilCompleted();
            }
        });
    }
    for (auto& thread : threads) thread.join();
    for (const auto& each : shared) EXPECT_EQ(in(each), 2 * rounds);
}

TEST_F(TrackedQueuesThreads, ReadNothingHalfWritten) {
    constexpr std::uint32_t writers = 2, rounds = 100;
    const auto first = number(), second = number();
    std::atomic<std::uint32_t> halves = 0;
    const auto write = program("write", [](Launch& launch) {
        ++launch.buffer<std::uint32_t>(0)[0];
        // Others get a chance to run here, while the two numbers differ.
        std::this_thread::yield();
        ++launch.buffer<std::uint32_t>(1)[0];
    });
    const auto compare = program("compare",
                                 [&](Launch& launch) {
                                     halves += launch.buffer<const std::uint32_t>(0)[0] !=
                                               launch.buffer<const std::uint32_t>(1)[0];
                                 },
                                 {0, 1});
    std::vector<std::thread> threads;
    for (std::uint32_t i = 0; i < 2 * writers; ++i) {
        threads.emplace_back([&, does = i < writers ? write : compare] {
            auto queue = device->newCommandQueue();
            for (std::uint32_t round = 1; round <= rounds; ++round) {
                const auto commands = run(queue, does, first, second);
                if (round % 7 == 0) commands->waitUntilCompleted();
                // The queue that is dropped may still have work under way, and the others must go
                // on waiting for that.
                if (round % 10 == 0) queue = device->newCommandQueue();
            }
            run(queue, compare, first, second)->waitUntilCompleted();
        });
    }
    for (auto& thread : threads) thread.join();
    // A write waits for earlier readers on whatever queue they are. This matters because compare
    // adds to halves, which ends with this test. The write itself is the + 1 below.
    run(queues[0], write, first, second)->waitUntilCompleted();  // also for all who still read
    EXPECT_EQ(halves, 0u);
    EXPECT_EQ(in(first), writers * rounds + 1);
    EXPECT_EQ(in(second), writers * rounds + 1);
}

TEST_F(TrackedQueuesThreads, WaitAlsoForWorkThatIsOlderThanTheQueue) {
    const auto shared = number();
    const Buffer copies[] = {number(), number()};
    const auto writeLate = program("writeLate", [](Launch& launch) {
        // This leaves the last reader time to overtake if its queue knew nothing of the write. The
        // reader on queue 1 in between must not hide the writer from it either.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        launch.buffer<std::uint32_t>(0)[0] = 1;
    });
    run(queues[0], writeLate, shared, shared);
    run(queues[1], copy, shared, copies[0]);
    run(device->newCommandQueue(), copy, shared, copies[1])->waitUntilCompleted();
    EXPECT_EQ(in(copies[1]), 1u);
}

TEST_F(TrackedQueuesThreads, GoPastThoseThatWaitForAnEvent) {
    const auto shared = number(), other = number();
    for (int round = 0; round < 100; ++round) {
        in(shared) = 0;
        const auto first = device->newSharedEvent(), second = device->newSharedEvent();
        // The three are committed as 3, 2, 1, but the events let them go as 1, 2, 3. If the later
        // ones waited for this one because of shared, nobody would be left to signal and all would
        // stand still.
        const auto last = run(queues[0], append, shared, other, 3, second.get());
        run(queues[1], append, shared, other, 2, first.get(), second.get());
        run(queues[2], append, shared, other, 1, nullptr, first.get());
        last->waitUntilCompleted();
        ASSERT_EQ(in(shared), 123u) << round;
    }
}

TEST_F(TrackedQueuesThreads, KeepTheirOrderInAForkedProcess) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    const auto shared = number(), other = number();
    const auto event = device->newSharedEvent();
    // This cannot finish before the child has ended, since its event is signalled after that. A
    // child that waited for this inherited work would run into its alarm.
    const auto held = run(queues[0], append, shared, other, 1, event.get());
    run(queues[1], append, shared, other, 2);
    const auto child = fork();
    if (child == 0) {
        alarm(20);
        for (std::uint32_t round = 0; round < 100; ++round) {
            in(shared) = 0;
            for (std::uint64_t i = 1; i < 6; ++i) run(queues[i % 3], append, shared, other, i);
            run(queues[round % 3], append, shared, other, 6)->waitUntilCompleted();
            // The exit status carries the result, as a failed expectation in the child would not
            // reach the parent's test.
            if (in(shared) != 123456) std::_Exit(1);
        }
        std::_Exit(0);
    }
    EXPECT_EQ(statusOf(child), 0);
    run(queues[2], append, shared, other, 3, nullptr, event.get());
    held->waitUntilCompleted();
}

TEST_F(TrackedQueuesThreads, WaitForNoHandlerOfTheOthers) {
    const auto shared = number(), other = number();
    std::atomic<bool> isOver = false, wasOver = false;
    const auto first = queues[0]->commandBuffer();
    first->addCompletedHandler([&](GantrelTellanCommandBuffer*) {
        // The handler gives up after some 10 seconds, so that a wait for it shows as a failure and
        // not as a standstill.
        constexpr int patience = 10000;  // milliseconds
        for (int i = 0; i < patience && !isOver; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        wasOver = isOver.load();
    });
    first->commit();
    run(queues[0], append, shared, other, 1);
    run(queues[1], append, shared, other, 2)->waitUntilCompleted();
    // Queue 1 is through by now, with the handler still waiting. If that work had waited for the
    // handler, patience would have run out first and wasOver would be false.
    isOver = true;
    first->waitUntilCompleted();
    EXPECT_TRUE(wasOver);
    EXPECT_EQ(in(shared), 12u);
}

TEST_F(TrackedQueuesThreads, DoNotWaitForTheOthersOtherwise) {
    const auto apart = make<TLQCommandQueueDescriptor>();
    apart->disableCrossQueueHazardTracking = true;
    const auto shared = number(), other = number(),
               untracked = number(TLQResourceOptionsHazardTrackingModeUntracked);
    const struct {
        const char* name;
        Queue queue;
        Buffer first, second;
    } cases[] = {
        {"other memory", queues[1], shared, other},
        {"untracked memory", queues[1], untracked, untracked},
        {"a queue apart", device->newCommandQueueWithDescriptor(apart.get()), shared, shared}};
    std::atomic<bool> isOver;
    // This needs no atomic: it is read after other is joined, and other has waited for the program
    // that writes it.
    bool wasOver = false;
    const auto wait = program("wait", [&](Launch&) {
        constexpr int patience = 10000;  // milliseconds
        for (int i = 0; i < patience && !isOver; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        wasOver = isOver;
    });
    const auto nothing = program("nothing", [](Launch&) {});
    for (const auto& [name, queue, first, second] : cases) {
        isOver = false;
        const auto slow = run(queues[0], wait, first, first);
        std::thread other([&] { slow->waitUntilCompleted(); });
        // This gives the queue under test an earlier user of second that has nothing to do with
        // slow. It is left out where both are the same, as queue 2 would itself have to wait for
        // slow when that is shared.
        if (second != first) run(queues[2], nothing, second, second);
        run(queue, nothing, second, second)->waitUntilCompleted();
        isOver = true;
        other.join();
        EXPECT_TRUE(wasOver) << name;
    }
}

/// An application that makes a resource for each frame, and always has one frame in flight. Others
/// still wait for what it keeps.
TEST(TrackedQueue, ForgetsOnlyResourcesThatAreGone) {
    constexpr std::uint32_t frames = 200000;
    // That is two and a half bytes for each frame, so not even a pointer may stay behind for each.
    constexpr std::size_t mostBytes = 500000;
    const auto kernelQueue = make<KernelQueue>(false);
    TrackedQueue queue(*kernelQueue), other(*kernelQueue);
    // Submits a single use and tells whether earlier work stands in its way. The submission points
    // at use, so it is good for this call only.
    const auto mustWait = [](TrackedQueue& user, const ResourceUse& use) {
        OpenSubmission submission;
        submission.submission.segments.emplace_back().resources = {&use, 1};
        user.submit(submission, [] {});
        return !submission.earlier.isEmpty();
    };
    const auto kept = arena().allocate(1, Zone::general);
    EXPECT_FALSE(mustWait(queue, {kept.resourceID, Zarn::resourceUsageRead}));
    // The first submission is already made, so what it set up is not counted as growth.
    const auto before = mallinfo2().uordblks;
    for (std::uint32_t frame = 1; frame <= frames; ++frame) {
        mustWait(queue, {kept.resourceID + frame, Zarn::resourceUsageRead});
        // One submission went before the loop, so this stays one behind and the newest frame is
        // still in flight.
        queue.reach(frame);
    }
    EXPECT_LT(mallinfo2().uordblks, before + mostBytes);
    // kept is still allocated, so its read from before the 200000 frames has to be remembered, and
    // a write by another queue finds it. Freeing kept has to come after this.
    EXPECT_TRUE(mustWait(other, {kept.resourceID, Zarn::resourceUsageWrite}));
    arena().free(kept);
}

}  // namespace
}  // namespace platform::gpu
