/*
 * Checks that commands in indirect command buffers run as the same dispatches would if an encoder
 * made them directly. The fixture makes kernels whose bodies are host functions on an array of
 * numbers, and the tests write commands from the CPU, from a kernel or by blits, execute ranges of
 * them and look at the numbers afterwards. Some tests instead compare the listing of a pass or the
 * raw bytes of commands. The random tests keep a model of the numbers and of the commands on the
 * host and change it in step with what they encode. Results are read only after the command buffer
 * has completed.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <random>
#include <span>
#include <sstream>
#include <vector>

#include "driver/indirect/command_buffer.h"
#include "driver/resources/heap.h"
#include "driver/submission/spill_info.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gpu/indirect_kernels.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/compute/dispatch.h"
#include "tests/support/commit_and_wait.h"
#include "tests/support/edited.h"

namespace Zarn {
namespace {

using Range = TLQIndirectCommandBufferExecutionRange;

// What the order of two dispatches changes.
void tripleAndAdd(std::uint32_t* data, std::uint32_t value, std::uint64_t count) {
    // Arithmetic wraps at 32 bits, on the GPU's side and in the model alike, since both call this
    // function.
    for (std::uint64_t i = 0; i < count; ++i) data[i] = data[i] * 3 + value;
}
// The order shows in the result. From 1 with value 5, tripling first gives 8 and then 65522, while
// turning first gives 65529 and then 196592.
void addAndTurn(std::uint32_t* data, std::uint32_t value, std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) data[i] = (data[i] + value) ^ 0xFFFF;
}
using Step = void (*)(std::uint32_t*, std::uint32_t, std::uint64_t);
// The order matches that of pipelines in the fixture, so one index picks a host function and the
// kernel that runs it.
constexpr Step steps[] = {tripleAndAdd, addAndTurn};

// Kernels made here take their numbers in buffer 0 and one value in buffer 1, and change as many
// numbers as the launch has threads. A fresh buffer of numbers starts at 0, so one run of "triple"
// with value 5 leaves 5 and a second one leaves 20.
class IndirectExecution : public Dispatch {
protected:
    using Commands = Ref<GantrelTellanIndirectCommandBuffer>;

    Ref<_TLQComputePipelineState> pipeline(const char* name, Step step,
                                           std::uint32_t spillBytes = 0) {
        // The step is captured by value because the lambda runs at launch, long after pipeline()
        // has returned.
        const auto run = [step](platform::gpu::Launch& launch) {
            const auto data = launch.buffer<std::uint32_t>(0);
            // The last number goes through the index operator once, as step gets only a bare
            // pointer and a count. A launch without threads would wrap to a huge index here.
            data[launch.threads() - 1];
            step(data.data(), launch.buffer<const std::uint32_t>(1)[0], launch.threads());
        };
        const auto library = TLQLibrary::describe(
            device, {{.name = name, .buffers = {0, 1}, .spillBytes = spillBytes, .runs = run}});
        auto descriptor = platform::make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction = library->newFunctionWithName(name);
        // Commands refuse pipelines without this; CommandsWaitForAUsablePipeline shows what
        // becomes of them.
        descriptor->supportIndirectCommandBuffers = true;
        return device->newComputePipelineStateWithDescriptor(descriptor.get());
    }
    // Two bindings are enough for every kernel of pipeline(). What a buffer inherits comes from
    // the encoder at the time of execution instead of from the command.
    Commands commands(std::uint64_t count, bool inheritsPipeline, bool inheritsBuffers,
                      std::uint64_t types = TLQIndirectCommandTypeDispatchThreads,
                      std::uint64_t options = 0) {
        auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
        descriptor->commandTypes = types;
        descriptor->maxKernelBufferBindCount = 2;
        descriptor->inheritPipelineState = inheritsPipeline;
        descriptor->inheritBuffers = inheritsBuffers;
        return device->newIndirectCommandBufferWithDescriptor(descriptor.get(), count, options);
    }
    // Shortens the listing of a command buffer so that tests can compare it as one line. Addresses
    // of ten hex digits vanish, "launch grid 3x1x1 group 3x1x1" becomes "3/3", an empty grid
    // becomes "nothing" and one whose size lies in memory becomes "some". The last rule folds line
    // breaks and runs of spaces into single spaces.
    std::string brief(GantrelTellanCommandBufferBase& commandBuffer) {
        return edited(stream(commandBuffer), {{"\\b[0-9a-f]{10}\\b *", ""},
                                              {"launch grid (\\d+)x1x1 group (\\d+)x1x1", "$1/$2"},
                                              {"launch grid 0x0x0 group 0x0x0", "nothing"},
                                              {"launch grid at", "some"},
                                              {"Synchronise\\{\\}\n", ""},
                                              {"Synchronise\\{Invalidate 1, Flush 1, Fence 1, "
                                               "CacheFlush 2\\}",
                                               "prepared"},
                                              {"Synchronise\\{Invalidate 1, Flush 1, Fence 1, "
                                               "CacheFlush 5\\}",
                                               "barrier"},
                                              {"\\s+", " "}});
    }

    // Both are made while the fixture is constructed, which works because the device belongs to
    // the base class and exists by then.
    const Ref<_TLQComputePipelineState> pipelines[2] = {pipeline("triple", steps[0]),
                                                        pipeline("turn", steps[1])};
};

/// Commands that nobody encoded have no threads.
TEST_F(IndirectExecution, PassesCallCommandsOnceTheyArePrepared) {
    // None of these commands is ever encoded, and the passes are listed without being committed.
    const auto first = commands(100, false, false), second = commands(4, false, false);
    const auto ranges = device->newBufferWithLength(16, 0);
    const auto encode = [&](std::uint64_t type) {
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->computeCommandEncoderWithDispatchType(type);
        // The range runs past the end of 100 commands and is cut to 97, 98 and 99, hence the grid
        // of 3 in the listing. The range {0, 0} further down leaves no trace at all.
        encoder->executeCommandsInBuffer(first.get(), {97, 40});
        // Takes the second range in the buffer, since one range is two 32-bit words, or 8 bytes.
        // How many commands it names is not known while encoding, so the listing shows "some" for
        // its preparation.
        encoder->executeCommandsInBuffer(second.get(), ranges.get(), 8);
        encoder->executeCommandsInBuffer(first.get(), {0, 0});
        encoder->executeCommandsInBuffer(first.get(), {96, 1});
        encoder->endEncoding();
        return brief(*commandBuffer);
    };
    // In a serial pass each execution has its own preparation and its own wait for it, so
    // "prepared" appears three times. The calls list 3 entries from command 97 and 4 from command
    // 96, which in both cases reaches to the end of the buffer.
    EXPECT_EQ(encode(TLQDispatchTypeSerial),
              "link 3/3 prepared link commands behind call nothing nothing nothing return barrier "
              "link 1/1 barrier link some prepared link commands behind call call return barrier "
              "link 1/1 prepared link commands behind call nothing nothing nothing nothing return "
              "barrier end ");
    // In a concurrent pass the preparations of all three executions are gathered in front of the
    // first call and share a single wait.
    EXPECT_EQ(encode(TLQDispatchTypeConcurrent),
              "link 1/1 barrier link 3/3 some 1/1 prepared link "
              "commands behind call nothing nothing nothing return commands behind "
              "call call return commands behind call nothing nothing nothing nothing return end ");
}

/// Nobody but the driver keeps those apart that share commands.
TEST_F(IndirectExecution, RangesMayRunSideBySide) {
    // The numbers add up to 161, so even 100 executions of the whole range stay at 16100, far from
    // overflow.
    constexpr std::uint32_t count = 12,
                            numbers[count] = {1, 2, 3, 5, 7, 11, 13, 17, 19, 23, 29, 31};
    const auto sum = device->newBufferWithLength(4, 0),
               added = device->newBufferWithBytes(numbers, sizeof numbers, 0);
    // Reads and writes the sum without any atomic operation. Two of these commands at the same
    // moment could lose an addition, and the total would come out too small.
    const auto add = pipeline(
        "add", [](std::uint32_t* data, std::uint32_t value, std::uint64_t) { *data += value; });
    const auto commands = this->commands(count, false, false);
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto command = commands->indirectComputeCommandAtIndex(i);
        command->setComputePipelineState(add.get());
        command->setKernelBuffer(sum.get(), 0, 0);
        command->setKernelBuffer(added.get(), 4 * i, 1);
        command->concurrentDispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    const auto commandBuffer = queue->commandBuffer();
    const auto encoder =
        commandBuffer->computeCommandEncoderWithDispatchType(TLQDispatchTypeConcurrent);
    // The buffers are bound only inside the commands, so the encoder has to be told about them
    // separately.
    encoder->useResource(sum.get(), TLQResourceUsageWrite);
    encoder->useResource(added.get(), TLQResourceUsageRead);
    std::mt19937 random;
    std::uint32_t expected = 0;
    for (int executions = 0; executions < 100; ++executions) {
        // The first command is 0 to 11 and the length 1 to 12 minus that, so a range is never
        // empty and never leaves the buffer: from 10, it has one or two commands.
        const std::uint64_t first = random() % count, length = 1 + random() % (count - first);
        // Ranges overlap freely, and no barrier stands between the executions although the encoder
        // is concurrent.
        encoder->executeCommandsInBuffer(commands.get(), {first, length});
        expected = std::accumulate(numbers + first, numbers + first + length, expected);
    }
    encoder->endEncoding();
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    EXPECT_EQ(*static_cast<const std::uint32_t*>(sum->contents()), expected);
}

TEST_F(IndirectExecution, WhatCannotRunIsAnError) {
    // One buffer takes its pipeline from the encoder, the other holds draws, which a compute
    // encoder cannot execute.
    const auto inheriting = commands(2, true, false);
    const auto draws = commands(2, false, false, TLQIndirectCommandTypeDraw);
    // Executes two commands in a command buffer of its own, so that an error of one case does not
    // reach the next, and returns whether it completed without one.
    const auto encode = [&](GantrelTellanIndirectCommandBuffer* buffer, bool setsPipeline) {
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->computeCommandEncoder();
        if (setsPipeline) encoder->setComputePipelineState(kernel({.name = "plain"}).get());
        encoder->executeCommandsInBuffer(buffer, {0, 2});
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        return !commandBuffer->error();
    };
    EXPECT_FALSE(encode(nullptr, true));
    EXPECT_FALSE(encode(draws.get(), true));
    // The buffer inherits its pipeline, but the encoder has none to give.
    EXPECT_FALSE(encode(inheriting.get(), false));
    EXPECT_FALSE(encode(inheriting.get(), true));  // it does not run from such buffers
    const auto data = commands(2, false, false, TLQIndirectCommandTypeDispatchThreads,
                               TLQResourceOptionsNotExecutable);
    // This buffer raises no error although the encoder has no pipeline: it does not inherit one,
    // and nothing was encoded into its commands.
    EXPECT_TRUE(encode(data.get(), false));
}

/// Preparing the commands waits for whoever writes their range, however that is ordered.
TEST_F(IndirectExecution, RangesInMemoryMayComeFromTheSameEncoder) {
    const auto buffer = commands(2, false, false);
    const auto data = device->newBufferWithLength(64, 0),
               value = device->newBufferWithLength(64, 0);
    *static_cast<std::uint32_t*>(value->contents()) = 5;
    // Only command 1 is encoded, so the range must be exactly what the kernel writes for anything
    // to happen.
    const auto command = buffer->indirectComputeCommandAtIndex(1);
    command->setComputePipelineState(pipelines[0].get());
    command->setKernelBuffer(data.get(), 0, 0);
    command->setKernelBuffer(value.get(), 0, 1);
    command->concurrentDispatchThreads({1, 1, 1}, {1, 1, 1});
    // The buffer of ranges starts as {0, 0}. If its range were read before this kernel has run, no
    // command would be executed and data would stay 0.
    const auto choose =
        kernel({.name = "choose", .buffers = {0}, .runs = [](platform::gpu::Launch& launch) {
                    launch.buffer<Range>(0)[0] = {1, 1};
                }});
    const auto ranges = device->newBufferWithLength(64, 0);
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
    encoder->useResource(data.get(), TLQResourceUsageWrite);
    encoder->useResource(value.get(), TLQResourceUsageRead);
    // An execution ahead of the kernel gives the pass an earlier preparation, which the one for
    // the range in memory must not join.
    encoder->executeCommandsInBuffer(commands(1, false, false).get(), {0, 1});
    encoder->setComputePipelineState(choose.get());
    encoder->setBuffer(ranges.get(), 0, 0);
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    // Orders the kernel before the execution by signal and wait instead of by a barrier, in an
    // encoder that otherwise leaves the order open.
    encoder->signalProgress(1);
    encoder->waitForProgress(1);
    encoder->executeCommandsInBuffer(buffer.get(), ranges.get(), 0);
    encoder->endEncoding();
    run();
    EXPECT_EQ(*static_cast<const std::uint32_t*>(data->contents()), 5u);
}

/// What an encoder could not know when it ended: where the programs lie, and how much they spill.
TEST_F(IndirectExecution, CommandsMayGetNewProgramsUntilTheCommit) {
    const auto data = device->newBufferWithLength(64, 0),
               value = device->newBufferWithLength(64, 0);
    *static_cast<std::uint32_t*>(value->contents()) = 5;
    // Takes either kind of encoder. The encoder is ended here, before setProgram gives the command
    // its pipeline, so nothing about the program can be fixed while encoding.
    const auto encode = [&](const auto& encoder, GantrelTellanIndirectCommandBuffer& buffer) {
        encoder->executeCommandsInBuffer(&buffer, {0, 1});
        encoder->endEncoding();
    };
    const auto setProgram = [&](GantrelTellanIndirectCommandBuffer& buffer, const char* name,
                                std::uint32_t spillBytes) {
        // Holds 20 MiB of the heap for indirect code until the lambda returns, so the new program
        // must find its place beside a large allocation and cannot lie where an empty heap would
        // have put it.
        const HeapBuffer others(device->impl()->heaps->indirectCode, 20 << 20);
        const auto command = buffer.indirectComputeCommandAtIndex(0);
        command->setComputePipelineState(pipeline(name, steps[0], spillBytes).get());
        command->setKernelBuffer(data.get(), 0, 0);
        command->setKernelBuffer(value.get(), 0, 1);
        command->concurrentDispatchThreads({1, 1, 1}, {1, 1, 1});
    };
    // Checks the number that the program left and the spill memory noted in the record of the
    // pass. An ASSERT in a lambda leaves only the lambda, so the test goes on after it.
    const auto expectRun = [&](const GantrelTellanCommandBufferBase& commandBuffer,
                               std::uint32_t expected, std::uint32_t spillBytes) {
        ASSERT_FALSE(commandBuffer.error()) << commandBuffer.error()->description;
        EXPECT_EQ(*static_cast<const std::uint32_t*>(data->contents()), expected);
        const auto& storage = *commandBuffer.commandBufferStorage();
        ZarnComputeCommandRec record;
        // Copied out because the record lies at a byte position within the commands, behind the
        // start of the first segment.
        std::memcpy(
            &record,
            storage.kernelCommands.data() + storage.segments.at(0).start + encoderRecordFront,
            sizeof record);
        // The size class is taken from 32 times the bytes of the program: 6400 for 200 bytes and
        // 64000 for 2000.
        EXPECT_NE(record.spill.occupancy[spillSizeClass(32 * spillBytes)], 0u);
    };

    const auto first = commands(1, false, false), second = commands(1, false, false);
    const auto classic = this->encoder();
    for (const auto& buffer : {data, value}) {
        // The classic encoder learns of the two buffers one by one; the newer command buffer below
        // gets them through a residency set.
        classic->useResource(buffer.get(), TLQResourceUsageRead | TLQResourceUsageWrite);
    }
    encode(classic, *first);
    setProgram(*first, "late", 200);
    run();
    // The data goes from 0 to 0 * 3 + 5 = 5. The second program starts from there and leaves 5 * 3
    // + 5 = 20, so the two halves of the test depend on their order.
    expectRun(*buffer, 5, 200);

    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    for (const auto& buffer : {data, value}) resident->addAllocation(buffer.get());
    // The additions take effect with this commit, so it comes before the set is used.
    resident->commit();
    const auto allocator = device->newCommandAllocator();
    const auto next = device->newCommandBuffer();
    next->beginCommandBufferWithAllocator(allocator.get());
    next->useResidencySet(resident.get());
    encode(next->computeCommandEncoder(), *second);
    next->endCommandBuffer();
    setProgram(*second, "later", 2000);
    ASSERT_TRUE(commitAndWait(*device, *device->newTLQ4CommandQueue(), *next));
    expectRun(*next, 20, 2000);
}

/// Whoever dispatches them, and in whichever way.
TEST_F(IndirectExecution, KernelsKnowTheSizesOfTheirGrid) {
    // Gets one entry for each launch, in the order in which they run. The checks below rely on
    // that being the order of encoding: two direct dispatches, then commands 0 and 1.
    std::vector<std::vector<std::uint32_t>> known;
    std::vector<platform::FunctionDescription::Value> values;
    for (const std::uint8_t kind : {32, 33, 34, 35, 36, 37, 38, 39, 40, 45, 46, 47}) {
        values.push_back({.kind = kind});
    }
    // Taken before the next two values are added, so it counts the twelve that have one word.
    // Those two have three words each, which makes 18 words in all.
    const auto sizes = values.size();
    for (const std::uint8_t kind : {72, 73}) values.push_back({.kind = kind, .words = 3});
    const auto library = TLQLibrary::describe(
        device, {{.name = "look", .values = values, .runs = [&](platform::gpu::Launch& launch) {
                      auto& words = known.emplace_back();
                      for (std::size_t i = 0; i < sizes + 6; ++i) {
                          words.push_back(launch.value(i));
                      }
                  }}});
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction = library->newFunctionWithName("look");
    descriptor->supportIndirectCommandBuffers = true;
    const auto look = device->newComputePipelineStateWithDescriptor(descriptor.get());
    const auto buffer = commands(2, false, false);
    constexpr TLQRegion region{{1, 2, 3}, {4, 5, 6}};
    for (std::uint64_t i = 0; i < 2; ++i) {
        const auto command = buffer->indirectComputeCommandAtIndex(i);
        command->setComputePipelineState(look.get());
        // The region is set in the commands as well as in the encoder, since both ways must tell
        // the kernel the same.
        command->setStageInRegion(region);
    }
    // The first dispatch gives its size in threads, the second in threadgroups, and the kernel
    // should know both sizes in either case.
    const TLQSize threads{12, 6, 2}, threadgroup{4, 2, 1}, threadgroups{3, 2, 5};
    buffer->indirectComputeCommandAtIndex(0)->concurrentDispatchThreads(threads, threadgroup);
    buffer->indirectComputeCommandAtIndex(1)->concurrentDispatchThreadgroups(threadgroups,
                                                                             threadgroup);
    const auto commandBuffer = queue->commandBuffer();
    const auto encoder = commandBuffer->computeCommandEncoder();
    encoder->setComputePipelineState(look.get());
    encoder->setStageInRegion(region);
    encoder->dispatchThreads(threads, threadgroup);
    encoder->dispatchThreadgroups(threadgroups, threadgroup);
    encoder->executeCommandsInBuffer(buffer.get(), {0, 1});
    encoder->executeCommandsInBuffer(buffer.get(), {1, 1});
    encoder->endEncoding();
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    ASSERT_FALSE(commandBuffer->error()) << commandBuffer->error()->description;
    ASSERT_EQ(known.size(), 4u);
    // The threads follow from the groups: 3 * 4, 2 * 2 and 5 * 1 make 12, 4 and 5. Behind them
    // come the size of a group and the number of groups.
    EXPECT_EQ(std::vector(known[1].begin(), known[1].begin() + 9),
              (std::vector<std::uint32_t>{12, 4, 5, 4, 2, 1, 3, 2, 5}));
    // The last six words are the origin and the size of the region.
    EXPECT_EQ(std::vector(known[1].end() - 6, known[1].end()),
              (std::vector<std::uint32_t>{1, 2, 3, 4, 5, 6}));
    // All 18 words must agree, including the three in the middle that are not spelled out above.
    EXPECT_EQ(known[2], known[0]);
    EXPECT_EQ(known[3], known[1]);
}

/// Whoever says which program it is: the CPU, the pass, or a kernel.
TEST_F(IndirectExecution, ProgramsOfCommandsGetTheirThreadgroupMemory) {
    // Static, so the kernel's lambda can reach it without a capture. It outlives the test for the
    // same reason and has to be cleared in case the test is repeated.
    static std::vector<std::uint64_t> taken;
    taken.clear();
    constexpr TLQSize threads{512, 1, 1};
    const auto library = TLQLibrary::describe(
        device,
        {{.name = "share",
          .threadgroupBytes = 1000,
          .threadBytes = 64,
          .runs = [](platform::gpu::Launch& launch) { taken.push_back(launch.localMemory); }}});
    auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction = library->newFunctionWithName("share");
    descriptor->supportIndirectCommandBuffers = true;
    const auto share = device->newComputePipelineStateWithDescriptor(descriptor.get());
    // The three ways to a pipeline: the CPU sets it in the command, the encoder passes it on, or a
    // kernel writes it into the command.
    const auto known = commands(1, false, false), inheriting = commands(1, true, false),
               encoded = commands(1, false, false);
    known->indirectComputeCommandAtIndex(0)->setComputePipelineState(share.get());
    for (const auto& buffer : {known, inheriting}) {
        buffer->indirectComputeCommandAtIndex(0)->concurrentDispatchThreads(threads, threads);
    }
    const auto choose =
        kernel({.name = "choose",
                .buffers = {platform::gpu::EncodedDispatch::passSlot},
                .runs = [&](platform::gpu::Launch& launch) {
                    // Encodes command 0 from within a launch. Buffer and pipeline are named by
                    // their resource indices, not by pointers.
                    platform::gpu::EncodedDispatch command(launch, encoded->resourceIndex(), 0);
                    command.setPipeline(share->resourceIndex());
                    command.dispatchThreads(threads, threads);
                }});
    const auto encoder = this->encoder();
    // The kernel writes into the memory of this command buffer, which is no binding of the
    // encoder.
    encoder->useResource(encoded.get(), TLQResourceUsageWrite);
    encoder->setComputePipelineState(choose.get());
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    // This is the pipeline that the second buffer inherits; the other two carry their own.
    encoder->setComputePipelineState(share.get());
    for (const auto& buffer : {known, inheriting, encoded}) {
        encoder->executeCommandsInBuffer(buffer.get(), {0, 1});
    }
    encoder->endEncoding();
    run();
    // One launch for each buffer. The 1000 bytes of the group are rounded up to 1024, and 512
    // threads with 64 bytes each add 32768, which makes 33792.
    EXPECT_EQ(taken, std::vector<std::uint64_t>(3, 1024 + 512 * 64));
}

// ---- Random passes leave what the same dispatches leave when they are made directly

constexpr std::uint64_t numbers = 512, bufferCommands = 12;

// Encodes random work and applies it to the model at the same time. _data is what the GPU changes
// and _expected what the same steps leave on the host; _pipeline, _offset and _value repeat what
// is set in the encoder. Whatever changes one side must change the other, in the same order. The
// parameter is the seed.
class RandomExecutions : public IndirectExecution,
                         public testing::WithParamInterface<std::uint32_t> {
protected:
    // Yields 0 to end - 1, so end must not be 0. All choices come from here, and a seed therefore
    // repeats the same passes.
    std::uint64_t below(std::uint64_t end) { return _random() % end; }

    // The model of one command. Offset and value are indices of numbers rather than bytes, and
    // count is the number of threads.
    struct Command {
        Step step = nullptr;  ///< none: does nothing
        std::uint64_t offset, value, count;
    };
    // What expected says of a command has to follow each change of commands, whether the CPU or
    // the GPU makes it.
    struct Buffer {
        bool inheritsPipeline, inheritsBuffers;
        Commands commands;
        Command expected[bufferCommands];
    };
    void encodeCommand(Buffer& buffer, std::uint64_t index);

    // Bindings and barriers, as each version of the API has them.
    void bind(GantrelTellanComputeCommandEncoder& encoder) {
        // Offsets are kept in numbers and turned into bytes here, 4 for each.
        encoder.setBuffer(_data.get(), 4 * _offset, 0);
        encoder.setBuffer(_values.get(), 4 * _value, 1);
    }
    // The encoder has no part in it: the addresses go into the table that encodePassNext has
    // attached to it.
    void bind(GantrelTellan4ComputeCommandEncoder&) {
        _table->setAddress(_data->gpuAddress() + 4 * _offset, 0);
        _table->setAddress(_values->gpuAddress() + 4 * _value, 1);
    }
    void barrier(GantrelTellanComputeCommandEncoder& encoder) { encoder.memoryBarrierWithScope(1); }
    void barrier(GantrelTellan4ComputeCommandEncoder& encoder) {
        encoder.barrierAfterEncoderStages(TLQ4StagesDispatch, TLQ4StagesDispatch, 0);
    }
    /// Where the encoder leaves the order of dispatches to the GPU.
    bool _isConcurrent = false;
    // A range is counted in entries of _ranges; entry 3 begins at byte 24. The classic encoder
    // takes buffer and offset, the newer one below an address.
    void executeAt(GantrelTellanComputeCommandEncoder& encoder, Commands& commands,
                   std::uint64_t range) {
        encoder.executeCommandsInBuffer(commands.get(), _ranges.get(), sizeof(Range) * range);
    }
    void executeAt(GantrelTellan4ComputeCommandEncoder& encoder, Commands& commands,
                   std::uint64_t range) {
        encoder.executeCommandsInBuffer(commands.get(),
                                        _ranges->gpuAddress() + sizeof(Range) * range);
    }

    // Templates, so that both versions of the encoder go through the same choices. They differ
    // only in the overloads of bind, barrier and executeAt.
    template <class Encoder>
    void encodeStep(Encoder& encoder);
    template <class Encoder>
    void execute(Encoder& encoder);
    /// Copies or resets commands on the GPU.
    template <class Encoder>
    void rearrange(Encoder& encoder);
    void encodePass();
    void encodePassNext();

    std::mt19937 _random{GetParam()};
    // A log of the current round, printed when a check fails.
    std::ostringstream text;
    const Ref<GantrelTellanBuffer> _data = device->newBufferWithLength(4 * numbers, 0);
    const Ref<GantrelTellanBuffer> _values = device->newBufferWithLength(4 * numbers, 0);
    // Room for 512 ranges. A pass needs far fewer: three encoders with eleven steps, each
    // executing twice at most, make 66.
    const Ref<GantrelTellanBuffer> _ranges = device->newBufferWithLength(4096, 0);
    // Starts with zeros, as _data does.
    std::vector<std::uint32_t> _expected = std::vector<std::uint32_t>(numbers);
    std::vector<Buffer> _buffers;
    Ref<_TLQ4ArgumentTable> _table;
    // Each execution from memory takes a new entry. The CPU writes ranges while it encodes, before
    // the GPU reads any of them, so using an entry twice would change the earlier execution too.
    std::uint64_t _nextRange = 0;

    // What is set in the encoder.
    std::uint64_t _pipeline = 0, _offset = 0, _value = 0;
};

// Writes one command and its model. The CPU's writes take effect at once and not in the order of a
// pass, so this runs only between passes, when nothing is executing.
void RandomExecutions::encodeCommand(Buffer& buffer, std::uint64_t index) {
    const auto command = buffer.commands->indirectComputeCommandAtIndex(index);
    auto& expected = buffer.expected[index];
    // One in five is reset. It may then get threads, but only where it cannot inherit a pipeline;
    // otherwise it would run with that of the encoder, and the model says it does nothing.
    if (below(5) == 0) {
        command->reset();
        expected = {};
        // Without a pipeline it stays at that.
        if (!buffer.inheritsPipeline) command->concurrentDispatchThreads({64, 1, 1}, {32, 1, 1});
        return;
    }
    const auto pipeline = below(2);
    // Offsets go up to 255 and counts up to 64, so the last number touched is 318 at most, well
    // within the 512.
    expected = {steps[pipeline], below(numbers / 2), below(numbers), 1 + below(64)};
    // With an inherited pipeline the step in the model only marks the command as present, and
    // execute takes the step from the encoder.
    if (!buffer.inheritsPipeline) command->setComputePipelineState(pipelines[pipeline].get());
    if (!buffer.inheritsBuffers) {
        command->setKernelBuffer(_data.get(), 4 * expected.offset, 0);
        command->setKernelBuffer(_values.get(), 4 * expected.value, 1);
    }
    command->setBarrier();  // they may write to the same numbers
    // The size of a threadgroup is random because it must not matter: the kernel handles all
    // threads of the launch, however they are grouped.
    command->concurrentDispatchThreads({expected.count, 1, 1}, {1 + below(32), 1, 1});
}

// Executes a random range, directly or from memory, and then applies the same commands to the
// model.
template <class Encoder>
void RandomExecutions::execute(Encoder& encoder) {
    auto& buffer = _buffers[below(_buffers.size())];
    // Both go up to 13, so a range may be empty, begin behind the last command or run past it.
    // From 10 with a count of 5, only commands 10 and 11 run; from 13, none does.
    const auto first = below(bufferCommands + 2), count = below(bufferCommands + 2);
    text << "execute " << &buffer - _buffers.data() << ": " << count << " from " << first;
    if (below(2)) {
        text << ", in memory\n";
        const Range range{std::uint32_t(first), std::uint32_t(count)};
        std::memcpy(static_cast<Range*>(_ranges->contents()) + _nextRange, &range, sizeof range);
        executeAt(encoder, buffer.commands, _nextRange++);
    } else {
        text << '\n';
        encoder.executeCommandsInBuffer(buffer.commands.get(), {first, count});
    }
    // The model applies one thing after the other, so in a concurrent encoder whatever comes next
    // has to wait for these commands.
    if (_isConcurrent) barrier(encoder);
    for (auto i = first; i < std::min(first + count, bufferCommands); ++i) {
        const auto& command = buffer.expected[i];
        if (!command.step) continue;
        // Inherited state is what the encoder holds at this execution, so the same command may do
        // something else the next time.
        const auto step = buffer.inheritsPipeline ? steps[_pipeline] : command.step;
        const auto offset = buffer.inheritsBuffers ? _offset : command.offset;
        const auto value = buffer.inheritsBuffers ? _value : command.value;
        // The values can be read while encoding because no kernel ever writes to them.
        step(&_expected[offset], static_cast<std::uint32_t*>(_values->contents())[value],
             command.count);
    }
}

// Changes commands by the GPU and the model right away. Later executions see the change and
// earlier ones do not, as long as the caller keeps them in that order.
template <class Encoder>
void RandomExecutions::rearrange(Encoder& encoder) {
    auto& [inheritsPipeline, inheritsBuffers, commands, expected] = _buffers[below(4)];
    // Leaves room for the copy directly behind its source, without overlap. A count of 4 allows 0
    // to 4 as the first, and from 4 the commands 4 to 7 go to 8 to 11. The count may also be 0.
    const auto count = below(bufferCommands / 2 + 1), first = below(bufferCommands - 2 * count + 1);
    text << "copy or reset " << count << " from " << first << '\n';
    if (below(3) == 0) {
        std::fill_n(expected + first, count, Command{});
        return encoder.resetCommandsInBuffer(commands.get(), {first, count});
    }
    std::copy_n(expected + first, count, expected + first + count);
    encoder.copyIndirectCommandBuffer(commands.get(), {first, count}, commands.get(),
                                      first + count);
}

// One random step in an encoder: a pipeline, bindings, a barrier, a direct dispatch or, in two of
// six cases, an execution. Direct dispatches are mixed in so that the state they need is checked
// after commands have run.
template <class Encoder>
void RandomExecutions::encodeStep(Encoder& encoder) {
    switch (below(6)) {
        case 0:
            _pipeline = below(2);
            return encoder.setComputePipelineState(pipelines[_pipeline].get());
        case 1:
            // Changes the model's bindings before bind reads them. Half of the numbers remain
            // behind the offset, so up to 64 threads fit from anywhere.
            _offset = below(numbers / 2), _value = below(numbers);
            return bind(encoder);
        case 2:
            text << "barrier\n";
            return barrier(encoder);
        case 3: {
            const auto count = 1 + below(64);
            text << "dispatch " << count << '\n';
            encoder.dispatchThreads({count, 1, 1}, {32, 1, 1});
            // Keeps the order of the model, as after an execution.
            if (_isConcurrent) barrier(encoder);
            return steps[_pipeline](&_expected[_offset],
                                    static_cast<std::uint32_t*>(_values->contents())[_value],
                                    count);
        }
        default:
            return execute(encoder);
    }
}

// Encodes one to three classic encoders, a quarter of them after a blit that rearranges commands,
// then waits for the pass to complete.
void RandomExecutions::encodePass() {
    const auto commandBuffer = queue->commandBuffer();
    for (auto encoders = 1 + below(3); encoders > 0; --encoders) {
        if (below(4) == 0) {
            const auto encoder = commandBuffer->blitCommandEncoder();
            rearrange(*encoder);
            encoder->endEncoding();
        }
        const auto type = below(2) ? TLQDispatchTypeConcurrent : TLQDispatchTypeSerial;
        // execute and encodeStep look at this to decide whether they must add barriers; a serial
        // encoder orders its dispatches itself.
        _isConcurrent = type == TLQDispatchTypeConcurrent;
        const auto encoder =
            commandBuffer->computeCommandEncoderWithDispatchType(type, below(4) == 0 ? 4 : 0);
        text << "encoder " << type << '\n';
        encoder->useResource(_data.get(), TLQResourceUsageWrite);
        encoder->useResource(_values.get(), TLQResourceUsageRead);
        // A new encoder has nothing set, while the model's state lives on from the last one, so
        // pipeline and bindings are set again.
        encoder->setComputePipelineState(pipelines[_pipeline].get());
        bind(*encoder);
        for (auto count = below(12); count > 0; --count) {
            const auto kind = below(8);
            if (kind == 0) {
                text << "if\n";
                // The model runs the conditional commands in any case and is put back if the GPU
                // skips them. Restoring the numbers is enough, since execute changes neither
                // pipeline nor bindings.
                const auto kept = _expected;
                const bool runs = below(2), isDecided = below(2);
                // Either the comparison settles the matter by itself, or it depends on the first
                // value in memory. That is compared with its own content, so "equal" holds and
                // "not equal" does not.
                const auto never = isDecided ? TLQCompareFunctionNever : TLQCompareFunctionNotEqual;
                const auto always = isDecided ? TLQCompareFunctionAlways : TLQCompareFunctionEqual;
                std::uint32_t word;
                std::memcpy(&word, _values->contents(), sizeof word);
                encoder->encodeStartIf(_values.get(), 0, runs ? always : never, word);
                execute(*encoder);
                if (!runs) _expected = kept;
                EXPECT_TRUE(encoder->encodeEndIf());
            } else if (kind == 1) {
                text << "substreams\n";
                encoder->beginVirtualSubstream();
                execute(*encoder);
                // The second execution may change the same numbers as the one in the substream, so
                // it has to wait for it.
                encoder->waitForVirtualSubstream(encoder->nextVirtualSubstream() - 1);
                execute(*encoder);
                encoder->endVirtualSubstream();
            } else {
                encodeStep(*encoder);
            }
        }
        encoder->endEncoding();
    }
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    ASSERT_FALSE(commandBuffer->error()) << commandBuffer->error()->description;
}

// The same steps by way of version 4 of the API. Here commands are rearranged within the compute
// encoder instead of in a blit between encoders.
void RandomExecutions::encodePassNext() {
    text << "version 4\n";
    // Dispatches have no order of their own here, so each one needs the barrier that this asks
    // for.
    _isConcurrent = true;
    const auto commandBuffer = device->newCommandBuffer();
    commandBuffer->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    const auto encoder = commandBuffer->computeCommandEncoder();
    encoder->setArgumentTable(_table.get());
    encoder->setComputePipelineState(pipelines[_pipeline].get());
    bind(*encoder);
    for (auto count = below(12); count > 0; --count) {
        encodeStep(*encoder);
        if (below(6) != 0) continue;
        // The barrier in front lets earlier executions finish with the commands before they
        // change, and the one behind makes later executions wait for the change.
        barrier(*encoder);
        rearrange(*encoder);
        barrier(*encoder);
    }
    encoder->endEncoding();
    commandBuffer->endCommandBuffer();
    const auto next = device->newTLQ4CommandQueue();
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    // Resources are not declared to the encoder in this version, so all three buffers join a set
    // that the queue keeps resident.
    for (const auto& buffer : {_data, _values, _ranges}) resident->addAllocation(buffer.get());
    resident->commit();
    next->addResidencySet(resident.get());
    ASSERT_TRUE(commitAndWait(*device, *next, *commandBuffer));
}

// Numbers and commands live on from round to round, so a pass also meets what earlier passes have
// left. After each round the GPU's numbers must equal the model's, and the driver must have had
// nothing to report.
TEST_P(RandomExecutions, LeaveWhatDispatchesLeave) {
    TLQReportCollector reports;
    const auto table = platform::make<TLQ4ArgumentTableDescriptor>();
    table->maxBufferBindCount = 2;
    _table = device->newArgumentTableWithDescriptor(table.get());
    for (std::uint64_t i = 0; i < numbers; ++i) {
        static_cast<std::uint32_t*>(_values->contents())[i] = std::uint32_t(_random());
    }
    for (std::uint32_t kind = 0; kind < 4; ++kind) {
        // Counts through all four combinations: 1 inherits the pipeline, 2 the buffers and 3 both.
        const bool inheritsPipeline = kind & 1, inheritsBuffers = kind & 2;
        _buffers.push_back({inheritsPipeline,
                            inheritsBuffers,
                            commands(bufferCommands, inheritsPipeline, inheritsBuffers),
                            {}});
    }
    for (int round = 0; round < 60; ++round) {
        text.str("");
        // The previous pass has completed, so its ranges may be overwritten.
        _nextRange = 0;
        for (auto& buffer : _buffers) {
            // Up to eleven commands change in each buffer, and an index may come up more than
            // once. In the first round some are never encoded, which the empty model already
            // covers.
            for (auto count = below(bufferCommands); count > 0; --count) {
                encodeCommand(buffer, below(bufferCommands));
            }
        }
        // Two of three passes use the classic API.
        below(3) ? encodePass() : encodePassNext();
        // An ASSERT within the encoding functions returns only from those, so the test has to stop
        // by itself.
        ASSERT_FALSE(HasFatalFailure()) << text.str();
        ASSERT_EQ(std::memcmp(_data->contents(), _expected.data(), 4 * numbers), 0) << text.str();
        ASSERT_EQ(reports.reports(), std::vector<std::string>{}) << text.str();
    }
}
// The end is exclusive, which makes the seeds 1 to 6.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomExecutions, testing::Range(1u, 7u));

/// To the byte as the CPU does it.
TEST_F(IndirectExecution, BlitsCopyAndResetCommands) {
    const auto data = device->newBufferWithLength(4096, 0);
    // Runs one blit pass to its end, so the bytes can be read as soon as it returns.
    const auto blit = [&](const auto& encode) {
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->blitCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        ASSERT_FALSE(commandBuffer->error()) << commandBuffer->error()->description;
    };
    const auto check = [&](const Commands& buffer, const auto& encodeCommand) {
        // A copy of all memory of the command buffer, so bytes that change outside the range in
        // question are noticed too.
        const auto bytes = [&] {
            const auto& known = static_cast<ZarnFenworFamilyIndirectCommandBuffer&>(*buffer);
            const auto* const start = static_cast<const std::uint8_t*>(known.buffer()->contents());
            return std::vector(start, start + known.buffer()->length());
        };
        // Commands 0 and 2 are encoded alike and 1 is left empty. A copy of 0 to 2 must therefore
        // give the same bytes as encoding 2 again.
        encodeCommand(0);
        encodeCommand(2);
        const auto encoded = bytes();
        buffer->resetWithRange({2, 1});
        const auto reset = bytes();
        // Without a difference here, a blit that does nothing would pass the next check.
        EXPECT_NE(encoded, reset);
        encodeCommand(2);
        blit([&](auto& encoder) { encoder.resetCommandsInBuffer(buffer.get(), {2, 1}); });
        // Command 2 was encoded again before the blit, so the bytes match only if the GPU has
        // reset it just as the CPU did.
        EXPECT_EQ(bytes(), reset);
        blit([&](auto& encoder) {
            // Optimizing comes first and must not change a byte, as the result is compared with
            // what the CPU encoded.
            encoder.optimizeIndirectCommandBuffer(buffer.get(), {0, 3});
            encoder.copyIndirectCommandBuffer(buffer.get(), {0, 1}, buffer.get(), 2);
        });
        const auto copied = bytes();
        // Finds the first byte that differs. If there is none, the distance is the whole size, and
        // otherwise a failure names the position.
        const auto difference = std::mismatch(copied.begin(), copied.end(), encoded.begin()).first;
        EXPECT_EQ(difference - copied.begin(), std::ptrdiff_t(copied.size()));
    };
    for (const bool inherits : {false, true}) {
        const auto dispatches = commands(3, inherits, false);
        check(dispatches, [&](std::uint64_t index) {
            const auto command = dispatches->indirectComputeCommandAtIndex(index);
            command->setComputePipelineState(pipelines[0].get());
            command->setKernelBuffer(data.get(), 4, 0);
            command->setThreadgroupMemoryLength(64, 1);
            command->concurrentDispatchThreads({9, 1, 1}, {3, 1, 1});
            command->setBarrier();
        });
        const auto draws = commands(3, inherits, false, TLQIndirectCommandTypeDrawIndexed);
        // Draws go through the same check, with commands that are laid out by the render encoder
        // of the buffer.
        check(draws, [&](std::uint64_t index) {
            const auto command = draws->indirectRenderCommandAtIndex(index);
            command->drawIndexedPrimitives(TLQPrimitiveTypeTriangle, 6, TLQIndexTypeUInt16,
                                           data.get(), 0, 2, 1, 3);
        });
    }
    const auto commandBuffer = queue->commandBuffer();
    const auto encoder = commandBuffer->blitCommandEncoder();
    // The two buffers do not inherit the same state, and copying between them is an error of the
    // command buffer.
    encoder->copyIndirectCommandBuffer(commands(2, false, false).get(), {0, 1},
                                       commands(2, true, false).get(), 0);
    encoder->endEncoding();
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    EXPECT_TRUE(commandBuffer->error());
}

TEST_F(IndirectExecution, CommandsRunFromACopyInAnotherBuffer) {
    const auto data = device->newBufferWithLength(64, 0), five = device->newBufferWithLength(4, 0);
    *static_cast<std::uint32_t*>(five->contents()) = 5;
    // Source and target differ in length, and the command moves from index 1 to index 2, so it
    // must work in another place of another buffer.
    const auto original = commands(2, false, false), copy = commands(3, false, false);
    const auto command = original->indirectComputeCommandAtIndex(1);
    command->setComputePipelineState(pipelines[0].get());
    command->setKernelBuffer(data.get(), 0, 0);
    command->setKernelBuffer(five.get(), 0, 1);
    command->concurrentDispatchThreads({1, 1, 1}, {1, 1, 1});
    const auto blit = buffer->blitCommandEncoder();
    blit->copyIndirectCommandBuffer(original.get(), {1, 1}, copy.get(), 2);
    blit->endEncoding();
    const auto encoder = this->encoder();
    encoder->useResource(data.get(), TLQResourceUsageWrite);
    encoder->useResource(five.get(), TLQResourceUsageRead);
    // Executes the two empty commands along with the copy. A result of 5 means it ran exactly
    // once; a second run would leave 20.
    encoder->executeCommandsInBuffer(copy.get(), {0, 3});
    encoder->endEncoding();
    run();
    EXPECT_EQ(*static_cast<const std::uint32_t*>(data->contents()), 5u);
}

TEST_F(IndirectExecution, CommandsWaitForAUsablePipeline) {
    const auto data = device->newBufferWithLength(256, 0), one = device->newBufferWithLength(4, 0);
    *static_cast<std::uint32_t*>(one->contents()) = 1;
    const auto direct = kernel({.name = "direct", .buffers = {0}});
    const auto buffer = commands(4, false, false);
    const TLQReportCollector reports;
    for (std::uint64_t i = 0; i < 4; ++i) {
        const auto command = buffer->indirectComputeCommandAtIndex(i);
        // Commands 0 and 3 get a usable pipeline, 1 gets one that was not made for indirect
        // command buffers, and 2 gets none.
        if (i != 2) command->setComputePipelineState(i == 1 ? direct.get() : pipelines[0].get());
        command->setKernelBuffer(data.get(), 4 * i, 0);
        command->setKernelBuffer(one.get(), 0, 1);
        command->concurrentDispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    // Only the unusable pipeline is reported. A command without one is no mistake yet, as it may
    // still get it.
    EXPECT_EQ(reports.reports().size(), 1u);
    using Numbers = std::vector<std::uint32_t>;
    const auto found = [&] {
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder =
            commandBuffer->computeCommandEncoderWithDispatchType(TLQDispatchTypeConcurrent);
        encoder->useResource(data.get(), TLQResourceUsageWrite);
        encoder->useResource(one.get(), TLQResourceUsageRead);
        encoder->executeCommandsInBuffer(buffer.get(), {0, 4});
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        EXPECT_FALSE(commandBuffer->error()) << commandBuffer->error()->description;
        const auto* const numbers = static_cast<const std::uint32_t*>(data->contents());
        return Numbers(numbers, numbers + 4);
    };
    // Each command that runs turns its 0 into 0 * 3 + 1 = 1, and the two without a usable pipeline
    // leave theirs alone.
    EXPECT_EQ(found(), (Numbers{1, 0, 0, 1}));
    for (const auto i : {1, 2}) {
        // Setting the pipeline is all that was lacking: buffers and threads from the first time
        // are still in the commands.
        buffer->indirectComputeCommandAtIndex(i)->setComputePipelineState(pipelines[0].get());
    }
    // Otherwise commands 0 and 3 would start from 1 and leave 4.
    std::memset(data->contents(), 0, 16);
    EXPECT_EQ(found(), (Numbers{1, 1, 1, 1}));
}

/// Nobody looks at commands before the GPU comes to them.
TEST_F(IndirectExecution, CommandsAreWrittenUntilTheyRun) {
    const auto data = device->newBufferWithLength(64, 0), five = device->newBufferWithLength(4, 0);
    *static_cast<std::uint32_t*>(five->contents()) = 5;
    const auto executed = commands(1, false, false);
    const auto command = executed->indirectComputeCommandAtIndex(0);
    command->setComputePipelineState(pipelines[0].get());
    command->setKernelBuffer(data.get(), 0, 0);
    command->setKernelBuffer(five.get(), 0, 1);
    command->concurrentDispatchThreads({1, 1, 1}, {1, 1, 1});

    const auto isReached = device->newSharedEvent(), isWritten = device->newSharedEvent();
    // The GPU reports that it has come this far and then waits, so the CPU can change the commands
    // while the pass is already under way.
    buffer->encodeSignalEvent(isReached.get(), 1);
    buffer->encodeWaitForEvent(isWritten.get(), 1);
    const auto encoder = this->encoder();
    encoder->useResource(data.get(), TLQResourceUsageWrite);
    encoder->useResource(five.get(), TLQResourceUsageRead);
    encoder->executeCommandsInBuffer(executed.get(), {0, 1});
    encoder->endEncoding();

    const std::span memory(executed->virtualAddress(), executed->allocatedSize());
    // Keeps the proper bytes, as the memory itself is overwritten next. Whoever reads the commands
    // before the GPU is let go finds only 0xFF.
    const std::vector written(memory.begin(), memory.end());
    std::ranges::fill(memory, std::uint8_t(0xFF));
    buffer->commit();
    EXPECT_TRUE(isReached->waitUntilSignaledValue(1, 60000));
    // The bytes must be back before the signal, since the GPU may read them from then on.
    std::ranges::copy(written, memory.begin());
    isWritten->signal(1);
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error()) << buffer->error()->description;
    EXPECT_EQ(*static_cast<const std::uint32_t*>(data->contents()), 5u);
}

/// The GPU finds out which commands run, in the same pass.
TEST_F(IndirectExecution, RangesCanBeWrittenByThePass) {
    const auto data = device->newBufferWithLength(256, 0),
               ranges = device->newBufferWithLength(8, 0);
    const auto writesRange =
        kernel({.name = "range", .buffers = {0}, .runs = [](platform::gpu::Launch& launch) {
                    // Names commands 1 and 2. The buffer holds a single range of 8 bytes and is
                    // zero until this kernel runs.
                    launch.buffer<Range>(0)[0] = {1, 2};
                }});
    const auto buffer = commands(4, false, false);
    const auto one = device->newBufferWithLength(4, 0);
    *static_cast<std::uint32_t*>(one->contents()) = 1;
    for (std::uint64_t i = 0; i < 4; ++i) {
        const auto command = buffer->indirectComputeCommandAtIndex(i);
        command->setComputePipelineState(pipelines[0].get());
        command->setKernelBuffer(data.get(), 4 * i, 0);
        command->setKernelBuffer(one.get(), 0, 1);
        command->concurrentDispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    const auto encoder = this->encoder(TLQDispatchTypeConcurrent);
    encoder->useResource(data.get(), TLQResourceUsageWrite);
    encoder->useResource(one.get(), TLQResourceUsageRead);
    // Runs command 0 ahead of the kernel, so the pass has commands to prepare before the second
    // range is known.
    encoder->executeCommandsInBuffer(buffer.get(), {0, 1});
    encoder->setComputePipelineState(writesRange.get());
    encoder->setBuffer(ranges.get(), 0, 0);
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    // The encoder is concurrent, so without the barrier the range could be read while it is still
    // empty.
    encoder->memoryBarrierWithScope(1);
    encoder->executeCommandsInBuffer(buffer.get(), ranges.get(), 0);
    encoder->endEncoding();
    run();
    const auto* const found = static_cast<const std::uint32_t*>(data->contents());
    // Command 0 ran by the first execution, 1 and 2 by the range from memory, and 3 is in neither.
    // A command that ran twice would show 4.
    EXPECT_EQ(std::vector(found, found + 4), (std::vector<std::uint32_t>{1, 1, 1, 0}));
}

}  // namespace
}  // namespace Zarn
