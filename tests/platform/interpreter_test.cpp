/*
 * Runs compute programs whose bodies are C++ functions and checks what they leave in memory, or
 * which error text the command buffer reports. Most tests go through the driver: a description
 * becomes a pipeline, a callback encodes its use, and an empty text means success. The tests of
 * order repeat a run under 100 settings and count the different sequences, while those of state
 * loads write the stream and the register-loading program by hand. Results are read straight from
 * shared memory, so the wait for completion has to come before each look at them.
 */
#include "platform/gpu/compute_interpreter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <new>
#include <set>
#include <thread>

#include "driver/compiler/compute_pipeline.h"
#include "driver/compute/compute_encoder.h"
#include "driver/hardware/resource_usage.h"
#include "driver/programs/compute_variant.h"
#include "driver/resources/buffer.h"
#include "driver/submission/command_buffer.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gpu/format.h"
#include "platform/tellan/described_image.h"
#include "platform/tellan/driver_programs.h"
#include "platform/tellan/tlq_compiler.h"
#include "tests/device/new_device.h"
#include "tests/platform/hand_written.h"
#include "tests/support/commit_and_wait.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

/// Launches of whole programs, as the driver encodes them.
class Interpreter : public testing::Test {
protected:
    using Encoder = ZarnFenworFamilyComputeContext;
    using Pipeline = Ref<_TLQComputePipelineState>;

    // Turns the description into an image first, then takes the same way as an image that the
    // compiler delivered, so both kinds end in the same sort of pipeline.
    Pipeline program(FunctionDescription description) {
        return pipeline(describedProgramImage(*make<_TLQFunction>(std::move(description))));
    }
    Pipeline pipeline(const Ref<Data>& image) {
        auto pipeline = make<ZarnFenworFamilyComputePipeline>();
        // The variant is made from the image here, and the pipeline becomes its owner.
        pipeline->initWithDevice({device}, "",
                                 std::make_unique<ComputePipeline>(
                                     ComputeProgramVariant::make(*device->impl(), image, {})));
        return pipeline;
    }
    /// Runs what `encode` says and answers the error, or nothing.
    static std::string run(GantrelTellanCommandQueue& queue, const Pipeline& program,
                           const std::function<void(Encoder&)>& encode) {
        const auto buffer = queue.commandBuffer();
        // Serial dispatch keeps the launches of this encoder in their order. Tests that launch
        // twice in one callback rely on it.
        const auto encoder =
            cast<Encoder>(buffer->computeCommandEncoderWithDispatchType(TLQDispatchTypeSerial));
        // The pipeline is set before the callback runs, so callbacks only bind buffers and
        // dispatch, and may still replace the pipeline.
        encoder->setComputePipelineState(program.get());
        encode(*encoder);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        return buffer->error() ? buffer->error()->description : "";
    }
    // The buffer has one page whatever the content, which must fit into it. Tests count on zeros
    // behind the content: an empty list serves as a cleared result.
    Ref<GantrelTellanBuffer> numbers(std::vector<std::uint32_t> content) {
        const auto buffer = device->newBufferWithLength(pageSize, 0);
        std::copy(content.begin(), content.end(), static_cast<std::uint32_t*>(buffer->contents()));
        return buffer;
    }
    static std::uint32_t* in(const Ref<GantrelTellanBuffer>& buffer) {
        return static_cast<std::uint32_t*>(buffer->contents());
    }

    TLQReportCollector reports;
    const Ref<ZarnFenworDevice> device = newDevice();
    // Made from the device, so it has to be declared after it: members are initialized in the
    // order of their declaration and destroyed in reverse.
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
};
using InterpreterThreads = Interpreter;

// The body is called for the launch as a whole and loops over its threads itself. The slots are
// neither dense nor sorted, so a mix-up of slot number and position in the list would give wrong
// sums.
void add(Launch& launch) {
    const auto a = launch.buffer<const std::uint32_t>(7), b = launch.buffer<const std::uint32_t>(0);
    const auto sum = launch.buffer<std::uint32_t>(3);
    for (std::size_t i = 0; i < launch.threads(); ++i) sum[i] = a[i] + b[i];
}

TEST_F(Interpreter, PlaysEveryFormOfLaunch) {
    const auto program = this->program({.name = "add", .buffers = {7, 0, 3}, .runs = add});
    // Holds the arguments of two indirect launches. From byte 4 on there are 3 x 1 x 1
    // threadgroups, which with 2 threads each make 6 threads. From byte 16 on there are 5 x 1 x 1
    // threads in threadgroups of 2 x 1 x 1, where the last group is not full.
    const auto sizes = numbers({0, 3, 1, 1, 5, 1, 1, 2, 1, 1});
    const std::function<void(Encoder&)> forms[] = {
        [](Encoder& encoder) {
            encoder.dispatchThreads({4, 1, 1}, {2, 1, 1});
        },
        [&](Encoder& encoder) {
            encoder.dispatchThreadgroupsWithIndirectBuffer(sizes.get(), 4, {2, 1, 1});
        },
        [&](Encoder& encoder) { encoder.dispatchThreadsWithIndirectBuffer(sizes.get(), 16); },
    };
    const std::size_t threads[] = {4, 6, 5};
    for (std::size_t form = 0; form < std::size(forms); ++form) {
        // The second list has a leading 0 that the offset of 4 bytes skips, so the first sum is 1
        // + 10 = 11. Without the offset it would be 1.
        const auto a = numbers({1, 2, 3, 4, 5, 6, 7}), b = numbers({0, 10, 20, 30, 40, 50, 60, 70});
        const auto sum = numbers({});
        EXPECT_EQ(run(*queue, program,
                      [&](Encoder& encoder) {
                          encoder.setBuffer(a.get(), 0, 7);
                          encoder.setBuffer(b.get(), 4, 0);
                          encoder.setBuffer(sum.get(), 0, 3);
                          forms[form](encoder);
                      }),
                  "");
        std::vector<std::uint32_t> expected{11, 22, 33, 44, 55, 66, 77};
        // What lies behind the last thread must be untouched. For the first form, with 4 threads,
        // 11, 22, 33 and 44 remain and three zeros follow.
        std::fill(expected.begin() + std::ptrdiff_t(threads[form]), expected.end(), 0);
        EXPECT_EQ(std::vector(in(sum), in(sum) + 7), expected) << "form " << form;
    }
}

TEST_F(Interpreter, SizesInMemoryMayBeImpossible) {
    const auto program = this->program({.name = "nothing", .runs = [](Launch&) {}});
    const auto error = [&](std::vector<std::uint32_t> sizes, std::uint64_t offset = 0) {
        const auto memory = numbers(std::move(sizes));
        const auto text = run(*queue, program, [&](Encoder& encoder) {
            encoder.dispatchThreadsWithIndirectBuffer(memory.get(), offset);
        });
        // Cuts off the place in front of the message, as its address differs from run to run. If
        // there is no colon, find() gives the largest number, min() makes it the length, and the
        // result is empty, as for a success.
        return text.substr(std::min(text.size(), text.find(": ")));
    };
    // A threadgroup of 32 x 32 x 1 has 1024 threads and is accepted; the one of 32 x 33 x 1 below,
    // with 1056, is refused.
    EXPECT_EQ(error({64, 64, 1, 32, 32, 1}), "");
    // A grid with a side of 0 has no threads, so the launch does nothing, and its threadgroup of 0
    // x 0 x 0 is no error either.
    EXPECT_EQ(error({64, 64, 0, 0, 0, 0}), "");
    EXPECT_EQ(error({64, 64, 1, 32, 0, 1}), ": a threadgroup of 32 x 0 x 1 threads");
    EXPECT_EQ(error({64, 64, 1, 32, 33, 1}), ": a threadgroup of 32 x 33 x 1 threads");
    // The product is 2^31 * 2^31 * 4 = 2^64, which is 0 in 64 bits. A check that only looked at
    // the product could take this for a small group.
    EXPECT_EQ(error({64, 64, 1, 1u << 31, 1u << 31, 4}),
              ": a threadgroup of 2147483648 x 2147483648 x 4 threads");
    // Byte 2 lies in the middle of the first word, so the launch is refused before its sizes can
    // matter.
    EXPECT_EQ(error({1, 1, 1, 1, 1, 1, 1}, 2), ": the arguments of a launch lie between two words");
}

TEST_F(Interpreter, LaterLaunchesSeeWhatEarlierOnesWrote) {
    const auto program = this->program({.name = "append the grid",
                                        .buffers = {0},
                                        .values = {{.kind = 33}, {.kind = 32}},
                                        .runs = [](Launch& launch) {
                                            const auto list = launch.buffer<std::uint32_t>(0);
                                            // The first word counts the entries and each launch
                                            // appends one. The second launch has to read the 1
                                            // that the first one left: otherwise it would write
                                            // over entry 1. The body runs once per launch, or 200
                                            // threads would append 200 entries.
                                            list[++list[0]] = launch.value(1) + launch.value(0);
                                        }});
    const auto list = numbers({0});
    EXPECT_EQ(run(*queue, program,
                  [&](Encoder& encoder) {
                      encoder.setBuffer(list.get(), 0, 0);
                      encoder.dispatchThreads({100, 2, 1}, {1, 1, 1});
                      encoder.dispatchThreads({7, 4, 1}, {1, 1, 1});
                  }),
              "");
    // Two entries, each the sum of both values: 100 + 2 = 102 for the first grid and 7 + 4 = 11
    // for the second.
    EXPECT_EQ(std::vector(in(list), in(list) + 3), (std::vector<std::uint32_t>{2, 102, 11}));
}

TEST_F(Interpreter, AProgramCannotLeaveItsMemory) {
    const auto program = this->program({.name = "add", .buffers = {7, 0, 3}, .runs = add});
    const auto a = numbers({1}), foreign = numbers({2});
    const auto error = [&](std::uint64_t offset, std::uint64_t threads) {
        return run(*queue, program, [&](Encoder& encoder) {
            // The same memory serves as both inputs and as the output, so one offset decides about
            // all three.
            for (const auto slot : {7, 0, 3}) encoder.setBuffer(a.get(), offset, slot);
            encoder.dispatchThreads({threads, 1, 1}, {1, 1, 1});
        });
    };
    // The limit is that of the allocation around the buffer, which may be larger than the buffer
    // itself, so the expected address comes from the arena and not from the length of the buffer.
    const auto memory = arena().find(a->gpuAddress());
    const auto end = memory->gpuAddress + memory->size;
    EXPECT_EQ(error(0, 1), "");
    // 2^30 threads with 4 bytes each would need 4 GiB. The message names the first address behind
    // the allocation, not the one where the program began.
    EXPECT_EQ(error(0, 1u << 30),
              formatted("#0 at %llx: a program reaches over the end of a resource", wide(end)));
    // The offset of 2 leaves the address even but no multiple of the 4 bytes of a number. One
    // thread would fit, so only the alignment is at fault.
    EXPECT_EQ(error(2, 1), formatted("#0 at %llx: a program uses this as a multiple of 4",
                                     wide(a->gpuAddress() + 2)));

    // Takes an address out of memory and writes there, so the check cannot rest on what is bound:
    // the pointer is known only while the program runs.
    const auto follow =
        this->program({.name = "follow", .buffers = {0}, .runs = [](Launch& launch) {
                           const auto address = launch.buffer<const std::uint64_t>(0)[0];
                           launch.at<std::uint32_t>(address)[0] = 1;
                       }});
    const std::uint64_t address = 0x7000;
    std::memcpy(a->contents(), &address, sizeof address);
    EXPECT_EQ(run(*queue, follow,
                  [&](Encoder& encoder) {
                      encoder.setBuffer(a.get(), 0, 0);
                      encoder.dispatchThreads({1, 1, 1}, {1, 1, 1});
                  }),
              "#0 at 7000: what a program uses is in no allocation");
}

/// As for the tiles of a very large pass.
TEST_F(Interpreter, TheHostMayLackMemoryForAProgram) {
    // Throws as a failed allocation would, but only for a grid wider than 1, so the same program
    // can succeed afterwards.
    const auto program = this->program({.name = "grow", .runs = [](Launch& launch) {
                                            if (launch.grid.width > 1) throw std::bad_alloc();
                                        }});
    const auto error = [&](std::uint64_t threads) {
        return run(*queue, program, [&](Encoder& encoder) {
            encoder.dispatchThreads({threads, 1, 1}, {1, 1, 1});
        });
    };
    EXPECT_EQ(error(2), "#0: this host has too little memory for what the programs do");
    // The failure belongs to its own command buffer: the next one on the same queue runs as usual.
    EXPECT_EQ(error(1), "");
}

TEST_F(Interpreter, ARecordWritesOnlyWhatItLists) {
    // The slot is listed as a buffer and also as read-only, so the record announces a read while
    // the body writes.
    const auto program = this->program(
        {.name = "add one", .buffers = {0}, .readOnlyBuffers = {0}, .runs = [](Launch& launch) {
             ++launch.buffer<std::uint32_t>(0)[0];
         }});
    const auto number = numbers({1});
    const auto error = run(*queue, program, [&](Encoder& encoder) {
        encoder.setBuffer(number.get(), 0, 0);
        encoder.dispatchThreads({1, 1, 1}, {1, 1, 1});
    });
    EXPECT_EQ(error, formatted("#0 at %llx: \"add one\" writes to resource %u, which its record "
                               "only reads",
                               wide(number->gpuAddress()), number->resourceID()));
    // The body has incremented the number, yet memory still holds 1: the forbidden write is
    // reported and also has no effect.
    EXPECT_EQ(in(number)[0], 1u);
}

/// The usual first mistake has a message that names it, in both versions of the API.
TEST_F(Interpreter, WhatIsNotBoundIsSaid) {
    const auto write = program({.name = "write", .buffers = {0}, .runs = [](Launch& launch) {
                                    launch.buffer<std::uint32_t>(0)[0] = 1;
                                }});
    // Reads word 2^20, which is 4 MiB behind the start, so that it needs more than what an empty
    // slot offers to readers.
    const auto read = program({.name = "read", .buffers = {0}, .runs = [](Launch& launch) {
                                   launch.buffer<const std::uint32_t>(0)[1 << 20];
                               }});
    for (const auto& [program, reason] :
         {std::pair(write, "\"write\" writes where nothing is bound"),
          std::pair(read, "\"read\" needs more than there is where nothing is bound")}) {
        // A generic lambda, because the encoders of the two versions are different types with the
        // same call.
        const auto dispatch = [](auto& encoder) { encoder.dispatchThreads({1, 1, 1}, {1, 1, 1}); };
        // Searches for the reason only, since the message has a place in front of it.
        EXPECT_NE(run(*queue, program, dispatch).find(reason), std::string::npos);

        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        const auto encoder = commands->computeCommandEncoder();
        encoder->setComputePipelineState(program.get());
        dispatch(*encoder);
        encoder->endEncoding();
        commands->endCommandBuffer();
        GantrelTellan4CommandBuffer* const buffers[] = {commands.get()};
        const auto queueNext = device->newTLQ4CommandQueue();
        queueNext->commit(buffers, 1);
        const auto done = device->newSharedEvent();
        // The commit does not say when the work is done. The event is signalled on the same queue
        // behind it, so once it has the value 1 the error can be read.
        queueNext->signalEvent(done.get(), 1);
        ASSERT_TRUE(done->waitUntilSignaledValue(1, 60000));
        // Must hold before the next line, which uses the error without a check. ASSERT leaves the
        // test, where EXPECT would go on.
        ASSERT_TRUE(commands->error());
        EXPECT_NE(commands->error()->description.find(reason), std::string::npos)
            << commands->error()->description;
    }
}

TEST_F(Interpreter, WhatWasResidentAtTheCommitStaysSo) {
    const auto number = numbers({1});
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    const auto descriptor = make<TLQ4ArgumentTableDescriptor>();
    descriptor->maxBufferBindCount = 1;
    const auto table = device->newArgumentTableWithDescriptor(descriptor.get());
    // The table gets a bare address, not the buffer object, so the residency set below is what
    // makes the memory resident.
    table->setAddress(number->gpuAddress(), 0);
    const auto encoder = commands->computeCommandEncoder();
    encoder->setComputePipelineState(
        program({.name = "clear",
                 .buffers = {0},
                 .runs = [](Launch& launch) { launch.buffer<std::uint32_t>(0)[0] = 0; }})
            .get());
    encoder->setArgumentTable(table.get());
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    commands->endCommandBuffer();
    const auto queueNext = device->newTLQ4CommandQueue();
    {
        const auto set = device->newResidencySetWithDescriptor(nullptr);
        set->addAllocation(number.get());
        set->commit();
        // The set is complete and belongs to the queue before the commit, as it is the state at
        // that moment that counts.
        queueNext->addResidencySet(set.get());
        GantrelTellan4CommandBuffer* const buffers[] = {commands.get()};
        queueNext->commit(buffers, 1);
        // Everything is taken back right after the commit, perhaps before the work begins. The
        // buffer itself lives on in this function, so only its residency is in question.
        queueNext->removeResidencySet(set.get());
        set->removeAllocation(number.get());
        set->commit();
    }
    const auto done = device->newSharedEvent();
    queueNext->signalEvent(done.get(), 1);
    ASSERT_TRUE(done->waitUntilSignaledValue(1, 60000));
    EXPECT_FALSE(commands->error()) << commands->error()->description;
    // The program has cleared the number, so the 1 is gone. This shows that the write took place
    // and not merely that no error came.
    EXPECT_EQ(in(number)[0], 0u);
}

TEST_F(Interpreter, WhatEncodersMadeResidentStaysSo) {
    const auto number = numbers({1});
    const auto address = number->gpuAddress();
    const auto set = device->newResidencySetWithDescriptor(nullptr);
    set->addAllocation(number.get());
    set->commit();
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->computeCommandEncoder();
    // The set is given to the encoder and not to the queue, and was committed before, so it is
    // this use that must survive the removal below.
    encoder->useResidencySet(set.get());
    encoder->setComputePipelineState(
        program({.name = "clear there",
                 .buffers = {0},
                 .runs =
                     [](Launch& launch) {
                         // Slot 0 holds the address of the number and not the number itself, so
                         // the target appears nowhere among the bindings.
                         launch.at<std::uint32_t>(launch.buffer<const std::uint64_t>(0)[0])[0] = 0;
                     }})
            .get());
    encoder->setBytes(&address, sizeof address, 0);
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    buffer->commit();
    // Comes between the commit and the wait, so the launch may still be ahead when the buffer
    // leaves the set.
    set->removeAllocation(number.get());
    set->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error()) << buffer->error()->description;
    EXPECT_EQ(in(number)[0], 0u);
}

/// Three launches, each of which notes its number: in how many orders they can run.
class OrderOfLaunches : public Interpreter {
protected:
    using Encode = std::function<void(GantrelTellanCommandBuffer&)>;
    // Repeats the run with 100 settings of the order and counts the different sequences. Three
    // launches have at most 3 * 2 * 1 = 6 of them. The run has to wait for its launches, because
    // the list is read without a lock as soon as it returns.
    std::size_t ordersOf(const std::function<void()>& run) {
        std::set<std::vector<std::uint64_t>> all;
        for (std::uint32_t order = 0; order < 100; ++order) {
            settings().gpuOrder = order;
            _seen.clear();
            run();
            all.insert(_seen);
        }
        return all.size();
    }
    /// A command buffer for each.
    std::size_t orders(const std::vector<Encode>& encode) {
        return ordersOf([&] {
            std::vector<Ref<GantrelTellanCommandBuffer>> buffers;
            for (const auto& each : encode) {
                // The reference is used within this round only, as the next emplace_back() may
                // move the elements.
                const auto& buffer = buffers.emplace_back(queue->commandBuffer());
                cast<ZarnFenworFamilyCommandBuffer>(buffer)->setDisableDeferredEndEncoding(true);
                each(*buffer);
                buffer->commit();
            }
            // Waits for the last committed buffer alone, although its launch need not run last.
            // The loop below then checks that the earlier buffers are completed as well.
            buffers.back()->waitUntilCompleted();
            for (const auto& buffer : buffers) {
                EXPECT_EQ(buffer->status(), TLQCommandBufferStatusCompleted);
            }
        });
    }
    template <class AnyEncoder>
    void note(AnyEncoder& encoder, std::uint64_t number) {
        // The number travels as the width of the grid, which the program can see: a launch with 2
        // threads notes a 2. Nothing needs to be bound for it.
        encoder.setComputePipelineState(_note.get());
        encoder.dispatchThreads({number, 1, 1}, {1, 1, 1});
    }

private:
    std::vector<std::uint64_t> _seen;
    // Slot 0 is declared but never touched by the body. What a test binds there counts as written
    // by the record, and this is how tests create or avoid conflicts.
    const Pipeline _note = program({.name = "note", .buffers = {0}, .runs = [this](Launch& launch) {
                                        _seen.push_back(launch.grid.width);
                                    }});
};

TEST_F(OrderOfLaunches, IsKeptByBarriersAlone) {
    // Three launches in one encoder: free ones have 6 orders. A barrier behind the second holds
    // back the third, which leaves 1 2 3 and 2 1 3. Serial dispatch leaves one.
    const auto launch = [&](std::uint64_t type, bool hasBarrier) {
        return orders({[&](GantrelTellanCommandBuffer& buffer) {
            const auto encoder = cast<Encoder>(buffer.computeCommandEncoderWithDispatchType(type));
            note(*encoder, 1);
            note(*encoder, 2);
            if (hasBarrier) encoder->memoryBarrierWithScope(1);
            note(*encoder, 3);
            encoder->endEncoding();
        }});
    };
    EXPECT_EQ(launch(TLQDispatchTypeConcurrent, false), 6u);
    EXPECT_EQ(launch(TLQDispatchTypeConcurrent, true), 2u);
    EXPECT_EQ(launch(TLQDispatchTypeSerial, false), 1u);
}

/// By what they write, by fences and by stage barriers: in one command buffer, and in one for each.
TEST_F(OrderOfLaunches, IsThatOfRecordsWhereSomethingOrdersThem) {
    const auto shared = numbers({}), own = numbers({}), other = numbers({});
    const auto untracked =
        device->newBufferWithLength(4096, TLQResourceOptionsHazardTrackingModeUntracked);
    const auto fence = device->newFence();
    // Runs the same three records twice, first in one command buffer and then in one for each. The
    // expected count is the same, so the borders between buffers must neither add an order nor
    // lose one.
    const auto expect = [&](std::size_t count,
                            const std::function<void(Encoder&, std::uint64_t)>& order) {
        const auto record = [&](std::uint64_t i) {
            // The number is captured by value, since the returned function is called after this
            // one has ended. The rest lives until the check is over.
            return [&, i](GantrelTellanCommandBuffer& buffer) {
                const auto encoder = cast<Encoder>(buffer.computeCommandEncoder());
                order(*encoder, i);
                note(*encoder, i);
                encoder->endEncoding();
            };
        };
        const auto together = [&](GantrelTellanCommandBuffer& buffer) {
            for (std::uint64_t i = 1; i <= 3; ++i) record(i)(buffer);
        };
        EXPECT_EQ(orders({together}), count);
        EXPECT_EQ(orders({record(1), record(2), record(3)}), count);
    };
    // Each record writes to a buffer of its own, so nothing orders them and all 6 sequences occur.
    expect(6, [&](Encoder& encoder, std::uint64_t i) {
        encoder.setBuffer((i == 1 ? shared : i == 2 ? own : other).get(), 0, 0);
    });
    // The first and the third share a buffer, so 1 stays before 3 while 2 may go anywhere: 1 2 3,
    // 1 3 2 and 2 1 3.
    expect(3, [&](Encoder& encoder, std::uint64_t i) {
        encoder.setBuffer((i == 2 ? own : shared).get(), 0, 0);
    });
    // All three share this buffer, but it is made without hazard tracking, so the conflict orders
    // nothing.
    expect(6, [&](Encoder& encoder, std::uint64_t) { encoder.setBuffer(untracked.get(), 0, 0); });
    // The fence ties 1 to 3 just as the shared buffer did, and again leaves 3 sequences. No buffer
    // is bound, so the fence alone does it.
    expect(3, [&](Encoder& encoder, std::uint64_t i) {
        if (i == 1) encoder.updateFence(fence.get());
        if (i == 3) encoder.waitForFence(fence.get());
    });
    // The barrier in the third record waits for all earlier ones, not just for one of them, so
    // only 1 and 2 can change places.
    expect(2, [&](Encoder& encoder, std::uint64_t i) {
        if (i == 3) encoder.barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesDispatch);
    });
}

/// There, applications order what they know of.
TEST_F(OrderOfLaunches, IsThatOfRecordsWithMemoryOfTheDriverInVersion4) {
    const auto queueNext = device->newTLQ4CommandQueue();
    const auto internal = make<ZarnBuffer>();
    ASSERT_TRUE(internal->initInternalBufferWithDevice(device.get(), pageSize, 0, 0));
    // The runs differ in nothing but the buffer, so the different counts below come from its kind.
    const auto ordersWith = [&](const GantrelTellanBuffer& shared) {
        return ordersOf([&] {
            const auto commands = device->newCommandBuffer();
            commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
            for (std::uint64_t i = 1; i <= 3; ++i) {
                const auto encoder = commands->computeCommandEncoder();
                note(*encoder, i);
                // Puts the buffer on the list of the command buffer directly, as written by
                // shaders, and does so before the encoder ends, so that it belongs to this
                // encoder's record.
                GantrelResourceListAddResource(commands->commandBufferStorage()->resourceList,
                                               shared._res, resourceUsageShaderWrites);
                encoder->endEncoding();
            }
            commands->endCommandBuffer();
            EXPECT_TRUE(commitAndWait(*device, *queueNext, *commands));
        });
    };
    // The same written buffer would order records in the older API. Here, memory of the
    // application leaves all 6 sequences, and only the driver's internal buffer forces one.
    EXPECT_EQ(ordersWith(*numbers({})), 6u);
    EXPECT_EQ(ordersWith(*internal), 1u);
}

TEST_F(Interpreter, ProgramsOfTheDriverAreFoundByTheirKey) {
    static std::atomic<std::uint64_t> played;  // the closures outlive the test
    played = 0;
    using enum Zarn::_CorvicStreamToken;
    // Without a state this description serves every blit for which there is no closer one; the
    // next call adds one for state 5 alone.
    describeDriverProgram(blitCompute, std::nullopt,
                          {.name = "any blit", .runs = [](Launch&) { played += 1; }});
    describeDriverProgram(blitCompute, 5, {.name = "blit 5", .runs = [](Launch& launch) {
                                               played += 100 * launch.threads();
                                           }});
    const auto launch = [&](Zarn::_CorvicStreamToken kind, std::uint32_t state) {
        // The first word carries the kind and the third the state, and these two are what the
        // calls below vary.
        const std::uint32_t key[] = {0x100 | std::uint32_t(kind), 3 << 8 | 66, state, 96};
        Pipeline program;
        // The callback fills in the program, which is used right after this call, so the reply has
        // to arrive before the call returns.
        make<TLQCompiler>()->compileRequest(
            Data::copy(key, sizeof key), nullptr, true,
            [&](const TLQBinaryRequestReply& reply) { program = pipeline(reply.image); });
        return run(*queue, program, [](Encoder& encoder) {
            encoder.dispatchThreads({3, 1, 1}, {1, 1, 1});
        });
    };
    EXPECT_EQ(launch(blitCompute, 4), "");
    EXPECT_EQ(played, 1u);
    EXPECT_EQ(launch(blitCompute, 5), "");
    // The general program added 1. The one for state 5 adds 100 for each of the 3 threads, so the
    // sum is 301; had both run, it would be 302.
    EXPECT_EQ(played, 301u);
    // A kind without any description still gets a pipeline. The error comes only when it is
    // launched.
    EXPECT_NE(launch(blitSparse, 5).find("nobody here does the work of this program"),
              std::string::npos);
}

TEST_F(InterpreterThreads, QueuesRunSideBySide) {
    constexpr std::uint32_t rounds = 20;
    const auto program = this->program({.name = "add", .buffers = {7, 0, 3}, .runs = add});
    std::vector<std::thread> threads;
    for (std::uint32_t step : {1, 1000}) {
        // The step is captured by value, as the loop changes it while the thread runs. Queue and
        // buffers are made inside, so the threads share only the device and the program.
        threads.emplace_back([&, step] {
            const auto own = device->newCommandQueue();
            const auto total = numbers({0, 5}), steps = numbers({step, step});
            for (std::uint32_t i = 0; i < rounds; ++i) {
                EXPECT_EQ(run(*own, program,
                              [&](Encoder& encoder) {
                                  // The total is input and output at once, so each round adds the
                                  // step to what the round before left. This works because run()
                                  // waits for each round.
                                  encoder.setBuffer(total.get(), 0, 7);
                                  encoder.setBuffer(steps.get(), 0, 0);
                                  encoder.setBuffer(total.get(), 0, 3);
                                  encoder.dispatchThreads({2, 1, 1}, {1, 1, 1});
                              }),
                          "");
            }
            // After 20 rounds the thread with step 1 has 20 and 25, and the one with step 1000 has
            // 20000 and 20005. Other values would mean that a round was lost or that the queues
            // mixed their bindings.
            EXPECT_EQ(in(total)[0], rounds * step);
            EXPECT_EQ(in(total)[1], rounds * step + 5);
        });
    }
    for (auto& thread : threads) thread.join();
}

/// State-load programs written by hand.
class StateLoadPrograms : public testing::Test {
protected:
    // Written to the program pool as one piece, so the GPU address of each part is the address of
    // the whole plus its offsetof. The program has 192 bytes; a longer one would run into the mark
    // behind it.
    struct Memory {
        std::array<std::uint8_t, 192> program;
        StandInMark code;
        std::uint32_t gap[13];
        std::uint32_t words[8];
        std::uint64_t states[6];
    };

    /// Lets `write` fill in a program and launches it; answers the error, or nothing.
    std::string run(const std::function<void(ESLStateLoadEncoderGen1&, std::uint64_t)>& write,
                    std::uint32_t standIn = 0) {
        const auto queue = make<GantrelTellanCommandQueue>();
        queue->initWithDevice(device.get(), nullptr, CommandQueueArgs{});
        const auto buffer = make<GantrelTellanCommandBuffer>();
        buffer->initWithQueue(queue.get(), true);
        // The record is written straight into the storage, so the words reach the interpreter
        // without the checks and the choices of an encoder.
        HandWrittenComputeRecord record(buffer->commandBufferStorage(), CommandType::compute, "");
        writeEmptyPass(record);

        Memory content{
            {}, {.number = standIn}, {}, {10, 11, 12, 13, 1, 0, 0, 0}, {1, 2, 3, 4, 5, 6}};
        // The program holds addresses within this very block, so the block is written first with
        // an empty program. Only then is the address known, and the finished program is copied
        // over the empty one.
        address = record.write(poolPrograms, content);
        ESLStateLoadEncoderGen1 encoder(ProgramVariantType::userCompute);
        // Names the code to start before the callback runs, so most callbacks need not care. One
        // that wants a different start calls this again, which replaces it.
        encoder.patchLdshdr(4, address + offsetof(Memory, code), 64, 0, false);
        write(encoder, address);
        const auto program = encoder.program();
        std::copy(program.begin(), program.end(), arena().cpu(address, 1));

        DirectLaunch launch;
        // The codes stand for the sizes that the messages below name: 5 for 160 uniform registers,
        // 2 for 16 images and 1 for 4 samplers. Changing one changes which loads are out of range.
        launch.header.set<LaunchHeader::UniformRegisterCode>(5)
            .set<LaunchHeader::ImageCode>(2)
            .set<LaunchHeader::SamplerCode>(1)
            .set<LaunchHeader::ConstantPhaseCode>(1);
        launch.program.set<LaunchProgram::Address>(address);
        for (int side = 0; side < 3; ++side) {
            launch.grid[side] = 1;
            launch.threadsPerThreadgroup[side].set<ThreadsPerThreadgroup::Threads>(1);
        }
        // Replaces the addresses of the empty pass. Both writes go to the same block without a
        // gap, so the end follows directly on the launch.
        record.body().controlStream = record.write(poolComputeStream, launch);
        record.body().streamEnd = record.write(poolComputeStream, ComputeEnd{});
        record.end();
        buffer->commit();
        buffer->waitUntilCompleted();
        return buffer->error() ? buffer->error()->description : "";
    }

    TLQReportCollector reports;
    const Ref<GantrelTellanDevice> device = plainDevice();
    // Set by run() and kept after it, because the expected messages are built from it when the
    // launch is over.
    std::uint64_t address = 0;
};

TEST_F(StateLoadPrograms, FillTheRegisters) {
    constexpr std::uint32_t number = 77;
    // The closure can use a static variable without capturing it. The flag shows that the body
    // ran: if it did not, none of the checks inside would fail.
    static bool played;
    played = false;
    addStandIn(number,
               {"look", {}, [](Launch& launch) {
                    played = true;
                    EXPECT_EQ(launch.uniforms[130], 11u);
                    EXPECT_EQ(launch.uniforms[131], 12u);
                    EXPECT_EQ(launch.uniforms[132], 0xFFFFFFFFu);
                    EXPECT_EQ(launch.samplerStates[3][0], 2u);
                    EXPECT_EQ(launch.imageStates[9], (std::array<std::uint64_t, 3>{1, 2, 3}));
                    EXPECT_EQ(launch.imageStates[8], (std::array<std::uint64_t, 3>{4, 5, 6}));
                }});
    const auto error = run(
        [](ESLStateLoadEncoderGen1& encoder, std::uint64_t address) {
            const auto words = address + offsetof(Memory, words);
            const auto states = address + offsetof(Memory, states);
            // The source is at byte 4, which is word 1, so registers 130 and 131 receive 11 and
            // 12. The constant then fills register 132, right behind them.
            encoder.addUniformDMA(130, 2, words + 4);
            encoder.addUniformConstant(132, 0xFFFFFFFF);
            // Eight bytes into the states is the second one, hence the 2 in sampler 3. The image
            // load below takes three states from the start: 1, 2 and 3.
            encoder.addSamplerStateDMA(3, 1, states + 8);
            encoder.addImageStateDMA(9, 1, states);
            // The texture that the third slot of an argument buffer names, out of a table.
            encoder.addUniformConstant(0, std::uint32_t(states));
            // The address of the table takes two registers, the low half in 0 and the high half
            // here. Both must be loaded before the part that uses the table.
            encoder.addUniformConstant(1, std::uint32_t(states >> 32));
            encoder.add(stateLoadContinue);
            for (const auto half : {0, 1}) {
                // Temporaries 0 and 1 get the low and the high half of the address of the words,
                // since a register holds 32 bits.
                encoder.add(TemporaryConstant{}
                                .set<TemporaryConstant::Register>(half)
                                .set<TemporaryConstant::Value>(words >> 32 * half));
            }
            // Slots have 64 bits, so the third one begins at word 4, which holds 1. Entries of the
            // table have three states each, so entry 1 is 4, 5 and 6, which image 8 must hold in
            // the end.
            encoder.add(TemporaryLoad::of(2, 0, 2));
            encoder.add(indirectUniformEnd);
            encoder.add(TextureIndexFirst::of(2));
            encoder.add(TextureIndexSecond::of(2));
            encoder.add(ImageTableLoad{}
                            .set<ImageTableLoad::FirstRegister>(8)
                            .set<ImageTableLoad::Count>(1)
                            .set<ImageTableLoad::Index>(4));
            encoder.finish();
        },
        number);
    EXPECT_EQ(error, "");
    EXPECT_TRUE(played);
}

TEST_F(StateLoadPrograms, DamagedOnesAreFaults) {
    using Encoder = ESLStateLoadEncoderGen1;
    // Each case has the message, the distance of the faulty word from the start of the program,
    // and what to write. The loads that are out of range miss by one register: 129 + 32 = 161 of
    // 160, 160 + 1 = 161 of 160, 8 + 9 = 17 of 16 and 4 + 1 = 5 of 4.
    struct {
        const char* fault;
        std::uint64_t offset;
        std::function<void(Encoder&, std::uint64_t)> write;
    } const cases[] = {
        {"unknown state-load word 0000000000000000", 0, [](auto&, auto) {}},
        {"unknown state-load word 00000000000101dd", 8,
         [](Encoder& encoder, auto) {
             // A valid word of 8 bytes comes first, so the fault has to be reported at offset 8
             // and not at the start.
             encoder.addUniformConstant(0, 0);
             encoder.add(std::uint64_t{0x1DD} | 1ull << 16);
         }},
        {"the state-load program starts no program", 0,
         [](Encoder& encoder, auto) { encoder.add(stateLoadEnd); }},
        {"a load of 32 registers from 129 on, in a program with 160", 0,
         [](Encoder& encoder, std::uint64_t address) { encoder.addUniformDMA(129, 32, address); }},
        {"a load of 1 registers from 160 on, in a program with 160", 0,
         [](Encoder& encoder, auto) { encoder.addUniformConstant(160, 0); }},
        {"a load of 9 registers from 8 on, in a program with 16", 0,
         [](Encoder& encoder, std::uint64_t address) { encoder.addImageStateDMA(8, 9, address); }},
        {"a load of 1 registers from 4 on, in a program with 4", 0,
         [](Encoder& encoder, std::uint64_t address) {
             encoder.addSamplerStateDMA(4, 1, address);
         }},
    };
    for (const auto& [fault, offset, write] : cases) {
        // Must run before the expected text is built, since it sets the address used there.
        const auto error = run(write);
        EXPECT_EQ(error, formatted("#0 at %llx: %s", wide(address + offset), fault));
    }
    // When the program is sound but leads to a wrong place, the message names that place, here
    // 0x40, and not the word that led there.
    EXPECT_EQ(run([](Encoder& encoder, auto) {
                  encoder.addImageStateDMA(0, 1, 0x40);
                  encoder.finish();
              }),
              "#0 at 40: what registers are to hold is in no allocation");
    EXPECT_EQ(run([](Encoder& encoder, auto) {
                  // Replaces the start that run() has set, so the loads are fine and only the code
                  // cannot be found.
                  encoder.patchLdshdr(4, 0x40, 64, 0, false);
                  encoder.finish();
              }),
              "#0 at 40: the code of a program is in no allocation");
    EXPECT_EQ(
        run([](Encoder& encoder, std::uint64_t code) {
            // The address lies in an allocation this time, so finding the code is no problem. The
            // fourth argument is 32 where run() gives 0, and the record, made by hand, has set up
            // no room for spilling.
            encoder.patchLdshdr(4, code, 64, 32, false);
            encoder.finish();
        }),
        formatted("#0 at %llx: threads spill more than their record has room for", wide(address)));
}

}  // namespace
}  // namespace platform::gpu
