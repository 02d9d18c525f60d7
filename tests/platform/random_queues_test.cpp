/// Several threads commit at random to several queues: programs that read and write the same
/// memory, events, and handlers and deallocators that wait for other work. Nothing but the order of
/// the queues guards what programs share, and what handlers share. `SEED` and `ROUNDS` in the
/// environment ask for others.
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <deque>
#include <functional>
#include <random>
#include <thread>
#include <vector>

#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/tlq_descriptors.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"
#include "tests/support/setting.h"

namespace platform::gpu {
namespace {

// There must be at least two memories and two queues, since jobs are drawn with remainders by
// memoryCount - 1 and queueCount - 1.
constexpr std::size_t threadCount = 4, memoryCount = 3, queueCount = 4;
/// Only this queue waits for events.
constexpr std::size_t queueWithEvents = 0;

/// How a program met some memory.
struct Use {
    std::size_t memory;
    bool writes;
    // How many writes the memory had seen when the program ran; filled in by run.
    std::size_t writesBefore = 0;

    // A write that found 3 leaves 4, so whatever follows it must find more than 3. A read leaves
    // the count as it is, so a later write may find the same number.
    bool isBefore(const Use& other) const {
        return writes ? writesBefore < other.writesBefore : writesBefore <= other.writesBefore;
    }
};

/// A command buffer with one program.
struct Job {
    Job(std::size_t thread, std::size_t number, std::size_t queue, std::array<Use, 2> uses)
        : thread(thread), number(number), queue(queue), uses(uses) {}

    const std::size_t thread, number, queue;
    std::array<Use, 2> uses;
    // Atomic because other threads poll them while the job is still under way.
    std::atomic<bool> hasRun = false, isHandled = false;
};

class RandomQueuesThreads : public testing::Test {
protected:
    using Commands = Ref<GantrelTellanCommandBuffer>;

    /// With what its handlers share.
    struct Queue {
        Ref<GantrelTellanCommandQueue> queue;
        std::size_t handled = 0;
        // The number of the last handled job of each thread. Jobs count from 1, so 0 stands before
        // them all.
        std::array<std::size_t, threadCount> lastHandled = {};
    };

    /// One thread of the application.
    struct Thread {
        std::size_t index;
        std::minstd_rand random;
        // A deque keeps its elements in place when it grows at the end; programs, handlers and
        // deallocators hold references to these jobs.
        std::deque<Job> jobs = {};

        std::size_t oneOf(std::size_t count) { return random() % count; }
    };

    // Makes a program that calls run on the host with the job whose address lies in buffer 2.
    // Buffers that are not listed as read-only count as written.
    Ref<_TLQComputePipelineState> program(std::vector<std::uint32_t> readOnlyBuffers) {
        const auto library = TLQLibrary::describe(
            device, {{.name = "use",
                      .buffers = {0, 1, 2},
                      .readOnlyBuffers = std::move(readOnlyBuffers),
                      .runs = [this](Launch& launch) { run(*launch.buffer<Job* const>(2)[0]); }}});
        const auto descriptor = make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction = library->newFunctionWithName("use");
        return device->newComputePipelineStateWithDescriptor(descriptor.get());
    }
    void run(Job& job) {
        // Counts are noted first and written back below as the noted value plus one. If two
        // writers overlapped, both would note the same count, and checkOrder would find neither
        // before the other.
        for (auto& use : job.uses) use.writesBefore = writesTo[use.memory];
        // Every fourth job gives way between reading and writing, which leaves more time for an
        // overlap to show.
        if (job.number % 4 == 0) std::this_thread::yield();
        for (const auto& use : job.uses) {
            if (use.writes) writesTo[use.memory] = use.writesBefore + 1;
        }
        EXPECT_FALSE(job.hasRun.exchange(true));
    }

    Job& newJob(Thread& thread, std::size_t queue) {
        const auto first = thread.oneOf(memoryCount);
        // Adds 1 or 2 to the first index, so the two memories always differ: first 2 and a draw of
        // 1 give (2 + 1 + 1) % 3 = 1.
        const auto second = (first + 1 + thread.oneOf(memoryCount - 1)) % memoryCount;
        return thread.jobs.emplace_back(
            thread.index, thread.jobs.size() + 1, queue,
            std::array{Use{first, thread.oneOf(2) == 0}, Use{second, thread.oneOf(2) == 0}});
    }
    /// `atEnd` runs when the memory that tells the program its job goes.
    void encode(GantrelTellanCommandBuffer& commands, Job& job, std::function<void()> atEnd) {
        auto* const memory = static_cast<Job**>(std::aligned_alloc(pageSize, pageSize));
        *memory = &job;
        // Counted before the buffer exists and counted down at the end of its deallocator, so zero
        // means that no deallocator still has work to do.
        ++openMemories;
        const auto self = device->newBufferWithBytesNoCopy(
            memory, pageSize, 0, [this, atEnd = std::move(atEnd)](void* pointer, std::uint64_t) {
                if (atEnd) atEnd();
                std::free(pointer);
                --openMemories;
            });
        const auto encoder = commands.computeCommandEncoder();
        // Bit 0 tells whether the first memory is written and bit 1 whether the second is, in the
        // order of `programs`. Writing just the second gives index 2, the program with {0, 2}
        // read-only.
        encoder->setComputePipelineState(
            programs[job.uses[0].writes + 2 * job.uses[1].writes].get());
        for (std::size_t i = 0; i < job.uses.size(); ++i) {
            encoder->setBuffer(memories[job.uses[i].memory].get(), 0, i);
        }
        encoder->setBuffer(self.get(), 0, job.uses.size());
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
    }

    template <class T>
    static bool waitFor(const std::atomic<T>& value, T expected) {
        // Counts sleeps of at least a millisecond, so a wait that never succeeds fails after 20
        // seconds or more instead of hanging.
        constexpr int patience = 20000;  // milliseconds
        for (int i = 0; i < patience && value != expected; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return value == expected;
    }

    /// What a handler or a deallocator does before it returns. `next` is committed right behind it.
    std::function<void()> wait(Thread& thread, const Job& next) {
        // The lambdas hold their own reference to the queue, because the test lets go of its
        // queues while handlers may still be waiting. Half of the draws, 4 to 7, give an empty
        // function, which callers check for.
        const auto queue = queues[thread.oneOf(queueCount)].queue;
        switch (thread.oneOf(8)) {
            case 0:
                // Passes if the next job can run although this handler or deallocator has not
                // returned.
                return [&next] { EXPECT_TRUE(waitFor(next.hasRun, true)); };
            case 1:
                return [queue] {
                    const auto commands = queue->commandBuffer();
                    commands->addCompletedHandler([](auto*) {});
                    commands->commit();
                    // The queue may be the one whose handler is running now, so it has to complete
                    // new work in the meantime.
                    commands->waitUntilCompleted();
                };
            case 2:
                return [this, queue] {
                    const auto event = device->newSharedEvent();
                    const auto commands = queue->commandBuffer();
                    commands->encodeSignalEvent(event.get(), 1);
                    commands->commit();
                    EXPECT_TRUE(event->waitUntilSignaledValue(1, 20000));
                };
            case 3:
                return [queue] {
                    const auto commands = queue->commandBuffer();
                    commands->addCompletedHandler([](auto*) {});
                    commands->commit();
                    while (commands->status() == TLQCommandBufferStatusCommitted) {
                        std::this_thread::yield();
                    }
                };
            default:
                return {};
        }
    }

    /// Or none.
    void addHandler(Thread& thread, GantrelTellanCommandBuffer& commands, Job& job,
                    std::function<void()> wait) {
        // One job in three gets no handler. It counts as handled from the start, or the wait at
        // the end of the round would fail.
        job.isHandled = thread.oneOf(3) == 0;
        if (job.isHandled) return;
        commands.addCompletedHandler([&, wait = std::move(wait)](auto*) {
            auto& queue = queues[job.queue];
            EXPECT_TRUE(job.hasRun);
            // Handlers in one queue must follow the order in which a thread committed: after job 3
            // may come 5, but not 2. The exchange returns the number before.
            EXPECT_LT(std::exchange(queue.lastHandled[job.thread], job.number), job.number);
            ++queue.handled;
            if (wait) wait();
            // Set last, after the wait, because the test goes on to read and destroy the jobs once
            // this is true. A handler that ran twice would find it set.
            EXPECT_FALSE(job.isHandled.exchange(true));
        });
    }

    /// Two command buffers; the first may wait for an event that the second signals.
    void commitTwo(Thread& thread) {
        auto& first = newJob(thread, thread.oneOf(queueCount));
        // Never the queue with events. There the second would stand behind the first, which waits
        // for it, and neither could go on.
        auto& second = newJob(thread, 1 + thread.oneOf(queueCount - 1));
        const auto firstCommands = queues[first.queue].queue->commandBuffer();
        const auto secondCommands = queues[second.queue].queue->commandBuffer();
        // New events for each pair, so that value 1 can come from this pair alone.
        const auto event = device->newSharedEvent(), relayed = device->newSharedEvent();
        const bool isRelayed = thread.oneOf(2) == 0;
        if (first.queue == queueWithEvents) {
            // Encoded before the program, so the program of the first job runs after the second
            // has signaled.
            firstCommands->encodeWaitForEvent((isRelayed ? relayed : event).get(), 1);
        }
        encode(*firstCommands, first, wait(thread, second));
        encode(*secondCommands, second, {});
        secondCommands->encodeSignalEvent(event.get(), 1);
        addHandler(thread, *firstCommands, first, wait(thread, second));
        addHandler(thread, *secondCommands, second, {});
        firstCommands->commit();
        secondCommands->commit();
        if (isRelayed) {
            // The second signals `event`, this queue passes it on as `relayed`, and the first
            // wakes up from that.
            queueNext->waitForEvent(event.get(), 1);
            queueNext->signalEvent(relayed.get(), 1);
        }
        // Has to follow both commits and the relay, as the first may depend on all of them.
        if (thread.oneOf(8) == 0) firstCommands->waitUntilCompleted();
    }

    /// Of what one thread has committed.
    static void checkOrder(const Job& earlier, const Job& later) {
        // The earlier job may wait for the later one here, so its program can rightly run second.
        // All other pairs keep the order of their commits, also across queues.
        if (earlier.queue == queueWithEvents && later.queue != queueWithEvents) return;
        for (const auto& use : earlier.uses) {
            for (const auto& other : later.uses) {
                // Two reads of the same memory may happen in either order.
                if (use.memory != other.memory || !(use.writes || other.writes)) continue;
                EXPECT_TRUE(use.isBefore(other)) << earlier.number << " in " << earlier.queue
                                                 << ", " << later.number << " in " << later.queue;
            }
        }
    }

    const Ref<ZarnFenworDevice> device = newDevice();
    const std::array<Ref<GantrelTellanBuffer>, memoryCount> memories = {
        device->newBufferWithLength(pageSize, 0), device->newBufferWithLength(pageSize, 0),
        device->newBufferWithLength(pageSize, 0)};
    // Plain numbers, as programs that write a memory must not overlap with others that use it.
    // They go on from round to round, since checks just compare counts with each other.
    std::array<std::size_t, memoryCount> writesTo = {};
    // Declared after `device`, which program needs while these members are initialized.
    const std::array<Ref<_TLQComputePipelineState>, 4> programs = {
        program({0, 1, 2}), program({1, 2}), program({0, 2}), program({2})};
    std::atomic<int> openMemories = 0;
    std::array<Queue, queueCount> queues;
    const Ref<GantrelTellan4CommandQueue> queueNext = device->newTLQ4CommandQueue();
};

TEST_F(RandomQueuesThreads, KeepEveryOrder) {
    const auto seed = Zarn::setting("SEED", 1), rounds = Zarn::setting("ROUNDS", 10);
    for (auto round = seed; round < seed + rounds; ++round) {
        // New queues also clear lastHandled, because job numbers begin at 1 again in each round.
        // The previous round must be over by now, as its handlers write here.
        for (auto& queue : queues) queue = {device->newCommandQueue()};
        std::deque<Thread> threads;
        std::vector<std::thread> running;
        for (std::size_t i = 0; i < threadCount; ++i) {
            // Gives every thread of every round its own seed: round 1 uses 5 to 8, round 2 uses 9
            // to 12.
            auto& thread = threads.emplace_back(
                Thread{i, std::minstd_rand(std::uint32_t(round * threadCount + i + 1))});
            running.emplace_back([&] {
                for (int i = 0; i < 25; ++i) commitTwo(thread);
            });
        }
        for (auto& thread : running) thread.join();
        for (auto& queue : queues) queue.queue = nullptr;  // whatever still runs in it
        // Must come before `threads` goes, since deallocators may still refer to jobs in it. The
        // loop below waits for the handlers in the same way.
        ASSERT_TRUE(waitFor(openMemories, 0));
        for (const auto& thread : threads) {
            for (const auto& job : thread.jobs) {
                ASSERT_TRUE(waitFor(job.hasRun, true) && waitFor(job.isHandled, true));
            }
            for (const auto& later : thread.jobs) {
                for (const auto& earlier : thread.jobs) {
                    // Jobs lie in the order of their commits, so stopping at the job itself leaves
                    // those before it.
                    if (&earlier == &later) break;
                    checkOrder(earlier, later);
                }
            }
        }
        // The round is its own seed: SEED set to this number and ROUNDS to 1 repeat the same
        // draws, though threads may interleave differently.
        ASSERT_FALSE(HasFailure()) << "SEED=" << round;
    }
}

}  // namespace
}  // namespace platform::gpu
