/*
 * Readies the compute commands of indirect command buffers for execution and lets kernels encode
 * them. `readIndirectRange` clips a range from memory, leaves its first and last command in the
 * shared record and points the trampoline at the first slot. `prepareIndirectDispatches` then
 * walks that range, links the slots and fills in sizes and local memory. `EncodedDispatch` writes
 * single commands from within a kernel and takes over a pipeline through the same `adopt` that
 * preparation uses for an inherited one.
 */
#include "platform/gpu/indirect_kernels.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>
#include <iterator>

#include "driver/hardware/indirect_execution.h"
#include "driver/hardware/pass_constants.h"
#include "driver/hardware/state_load_words.h"
#include "platform/gantrel/indirect.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

std::uint64_t imageBytes(std::uint64_t sampleWords, std::uint64_t width, std::uint64_t height) {
    constexpr std::uint64_t fewestSamples = 16;
    // Without an image block there is no image, and the minimum of 16 samples must not apply.
    if (width == 0 || height == 0) return 0;
    // Both sides grow to powers of two and an odd word count to the next even one. A 5 by 3 block
    // with 3 words takes 8 * 4 samples of 4 words, 512 bytes.
    return std::max(std::bit_ceil(width) * std::bit_ceil(height), fewestSamples) *
           (sampleWords + sampleWords % 2) * 4;
}

/// What a command takes over of the pipeline that it runs.
void adopt(const IndirectCommands& commands, const IndirectComputeHeader& header,
           std::uint64_t command, const IndirectPipelineRecord& pipeline) {
    auto& launch = commands.at<IndirectComputeSlot>(header.slots, command).launch;
    // The header and program come from the pipeline; the grid and the threadgroup size in the
    // launch belong to the command and stay.
    launch.header = pipeline.launch.header;
    launch.program = pipeline.launch.program;
    // Must follow the assignment of the program, which brings the pipeline's address along.
    launch.program.set<LaunchProgram::Address>(commands.addressOf(header.stateLoads, command));

    auto& memory = commands.at<IndirectThreadgroupMemory>(header.threadgroupMemory, command);
    auto& arguments = commands.at<IndirectDispatchArguments>(header.arguments, command);
    memory.programBytes = pipeline.threadgroupBytes;
    memory.sampleWords = pipeline.sampleWords;
    // Threadgroup memory begins behind what the program needs for itself. With 64 program bytes
    // and lengths 32 and 16, the first offsets are 64 and 96. They follow the lengths as they
    // stand at this moment.
    auto total = memory.programBytes;
    for (std::size_t i = 0; i < std::size(memory.lengths); ++i) {
        arguments.threadgroupOffsets[i] = total;
        total += memory.lengths[i];
    }
}

/// There is no program that the command's own could go on in. In place of what a pipeline says of
/// the launch stands a link to its end.
void leaveOut(const IndirectCommands& commands, const IndirectComputeHeader& header,
              std::uint64_t command) {
    // The jump stays within the slot: its end word, written just before in
    // `prepareIndirectDispatches`, synchronises or returns as for any other command.
    const auto end = commands.addressOf(header.slots, command) + offsetof(IndirectComputeSlot, end);
    const auto around = ComputeJump::to(end);
    auto& launch = commands.at<IndirectComputeSlot>(header.slots, command).launch;
    std::memcpy(static_cast<void*>(&launch), &around, sizeof around);
}

/// The command's program learns them here, whoever encoded it.
void tellSizes(const IndirectCommands& commands, const IndirectComputeHeader& header,
               std::uint64_t command) {
    const auto& launch = commands.at<IndirectComputeSlot>(header.slots, command).launch;
    const auto kind = commands.at<IndirectDispatchKind>(header.kinds, command);
    DispatchSizes sizes;
    std::uint32_t threads[3];
    for (int axis = 0; axis < 3; ++axis) {
        threads[axis] =
            std::uint32_t(launch.threadsPerThreadgroup[axis].get<ThreadsPerThreadgroup::Threads>());
        sizes.grid[axis] = launch.grid[axis];
        sizes.threadsPerThreadgroup[axis] = threads[axis];
        // Unless the command counts in threads, the number of groups is found by division: a grid
        // of 64 with 8 threads per group makes 8. An axis without threads is passed over, since it
        // would divide by 0.
        if (!kind.get<IndirectDispatchKind::Threads>() && threads[axis] != 0) {
            sizes.threadgroups[axis] = launch.grid[axis] / threads[axis];
        }
    }
    // The products are kept in 16 bits, so a threadgroup must have fewer than 65536 threads.
    sizes.rowThreads = std::uint16_t(threads[0] * threads[1]);
    sizes.threads = std::uint16_t(sizes.rowThreads * threads[2]);
    sizes.byRowThreads = FastDivide<std::uint16_t>::by(sizes.rowThreads);
    sizes.byWidth = FastDivide<std::uint16_t>::by(threads[0]);
    commands.at<IndirectDispatchArguments>(header.arguments, command).sizes = sizes;
}

/// Behind the buffers lies what threads and SIMD groups keep, and then the image. Whoever chose the
/// pipeline did not know how many threads there would be.
void askForMemory(const IndirectCommands& commands, const IndirectComputeHeader& header,
                  std::uint64_t command, const IndirectPipelineRecord& pipeline,
                  std::uint64_t atLeast) {
    const auto& memory = commands.at<IndirectThreadgroupMemory>(header.threadgroupMemory, command);
    const auto& arguments = commands.at<IndirectDispatchArguments>(header.arguments, command);
    const auto& [width, height] =
        commands.at<IndirectDispatchSize>(header.sizes, command).imageBlock;
    // The last offset plus the last length is the end of the buffers, because `adopt` lays them
    // out one behind another. An end at 112, no SIMD group bytes, 64 threads with 8 bytes each and
    // no image make 624.
    const auto taken = *std::rbegin(arguments.threadgroupOffsets) + *std::rbegin(memory.lengths) +
                       pipeline.simdGroupBytes + arguments.sizes.threads * pipeline.threadBytes +
                       imageBytes(memory.sampleWords, width, height);
    // The execution may ask for more than the command itself needs; the larger amount counts.
    const auto total = std::max(taken, atLeast);
    auto& wanted = commands.at<LocalMemoryWords>(header.stateLoads, command);
    wanted.shape.set<LocalMemoryShape::Used>(total != 0);
    wanted.size.set<LocalMemorySize::Granules>(total + 255);
}

}  // namespace

// ---- Executions

TLQIndirectCommandBufferExecutionRange readRange(const Launch& launch, std::uint64_t address,
                                                 std::uint32_t commandCount) {
    const auto wanted = launch.at<const TLQIndirectCommandBufferExecutionRange>(address)[0];
    // Clipped so that the subtraction below cannot wrap. Of 100 commands, a wish for 20 from 90
    // gives 10, and a wish for 5 from 120 gives none, starting at 100.
    const auto first = std::min(wanted.location, commandCount);
    return {first, std::min(wanted.length, commandCount - first)};
}

void readIndirectRange(Launch& launch) {
    using Slots = IndirectExecutionSlots;
    auto& record = launch.buffer<IndirectExecutionRecord>(Slots::record)[0];
    const IndirectCommands commands(launch,
                                    launch.buffer<const std::uint8_t>(Slots::commands).address());
    const auto& header = commands.header<IndirectComputeHeader>();
    const auto [first, count] = readRange(launch, record.range, header.commandCount);
    auto& trampoline = launch.at<IndirectTrampoline>(record.trampoline)[0];
    // A return in place of the link makes the trampoline call nothing. Leaving here also keeps
    // first + count - 1 from being formed with a count of 0.
    if (count == 0) {
        trampoline.call.link = ComputeLink::fromRaw(ComputeReturn().raw());
        return;
    }
    // `prepareIndirectDispatches` reads both from this record, the last one inclusive.
    record.first = first;
    record.last = first + count - 1;
    trampoline.call = ComputeJump::call(commands.addressOf(header.slots, first));
    launch.at<IndirectPreparationSize>(record.size)[0] =
        IndirectPreparationSize::of(count, record.maximumThreads);
}

void prepareIndirectDispatches(Launch& launch) {
    using Slots = IndirectExecutionSlots;
    const auto record = launch.buffer<const IndirectExecutionRecord>(Slots::record)[0];
    const IndirectCommands commands(launch,
                                    launch.buffer<const std::uint8_t>(Slots::commands).address());
    const auto& header = commands.header<IndirectComputeHeader>();
    // The counter has 64 bits, so it can pass a `last` of any 32-bit value and the loop ends.
    for (std::uint64_t command = record.first; command <= record.last; ++command) {
        auto& slot = commands.at<IndirectComputeSlot>(header.slots, command);
        // Set before a command can be left out, for the jump of `leaveOut` leads here. It also
        // replaces a return that an earlier execution with another range has left.
        slot.end =
            command == record.last ? Synchronise::fromRaw(ComputeReturn().raw()) : Synchronise();
        const auto address = record.inheritsPipeline
                                 ? record.pipeline
                                 : commands.at<std::uint64_t>(header.pipelines, command);
        if (address == noPipeline) {
            leaveOut(commands, header, command);
            continue;
        }
        const auto& pipeline = launch.at<const IndirectPipelineRecord>(address)[0];
        // A command with a pipeline of its own has adopted it when it was encoded; an inherited
        // one is known only now.
        if (record.inheritsPipeline) adopt(commands, header, command, pipeline);
        // Has to come before `askForMemory`, which takes the number of threads from the sizes
        // stored here.
        tellSizes(commands, header, command);
        askForMemory(commands, header, command, pipeline, record.localMemory);
    }
}

// ---- Commands of kernels

namespace {

std::uint64_t addressOf(const Launch& launch, std::uint64_t PassConstants::*objects,
                        std::uint64_t index) {
    // Kernels name an object by its index. The pass constants hold the address of a table, chosen
    // by the member pointer, and the entry in it is the object's address.
    const auto& pass = launch.buffer<const PassConstants>(EncodedDispatch::passSlot)[0];
    return launch.at<const std::uint64_t>(pass.*objects)[index];
}

}  // namespace

// The header is read through `_commands`, so that member has to be initialised before `_header`.
EncodedDispatch::EncodedDispatch(const Launch& launch, std::uint64_t buffer, std::uint32_t command)
    : _launch(launch),
      _commands(launch, addressOf(launch, &PassConstants::indirectCommandBuffers, buffer)),
      _header(_commands.header<IndirectComputeHeader>()),
      _command(command) {}

void EncodedDispatch::setPipeline(std::uint64_t pipeline) {
    const auto address = addressOf(_launch, &PassConstants::pipelines, pipeline);
    const auto& record = _launch.at<const IndirectPipelineRecord>(address)[0];
    adopt(_commands, _header, _command, record);
    // The branch lies at the same offset in each command's state loads, so a section shifted by
    // that offset and with the same stride finds it by the command's number.
    const IndirectSection branches{_header.stateLoads.offset + _header.branchOffset,
                                   _header.stateLoads.stride};
    _commands.at<BranchInstruction>(branches, _command) = record.branch;
    _commands.at<IndirectPipelineWords>(_header.pipelineWords, _command) = record.words;
    // Preparation looks here for the pipeline; a command that still has `noPipeline` is jumped
    // over.
    _commands.at<std::uint64_t>(_header.pipelines, _command) = address;
}

void EncodedDispatch::setBuffer(std::uint64_t address, std::uint32_t index) {
    // An index beyond the buffers that the commands were made for is ignored, or it would write
    // into a neighbouring record.
    if (index >= _header.bufferCount) return;
    // Addresses take 8 bytes each: index 3 lies 24 bytes into the record.
    const IndirectSection buffers{_header.buffers.offset + 8 * index, _header.buffers.stride};
    _commands.at<std::uint64_t>(buffers, _command) = address;
}

void EncodedDispatch::dispatchThreads(const TLQSize& grid, const TLQSize& threadsPerThreadgroup) {
    const std::uint64_t threads[] = {grid.width, grid.height, grid.depth};
    const std::uint64_t inGroup[] = {threadsPerThreadgroup.width, threadsPerThreadgroup.height,
                                     threadsPerThreadgroup.depth};
    auto& launch = _commands.at<IndirectComputeSlot>(_header.slots, _command).launch;
    auto& size = _commands.at<IndirectDispatchSize>(_header.sizes, _command);
    for (int axis = 0; axis < 3; ++axis) {
        launch.grid[axis] = size.grid[axis] = std::uint32_t(threads[axis]);
        launch.threadsPerThreadgroup[axis] =
            ThreadsPerThreadgroup{}.set<ThreadsPerThreadgroup::Threads>(inGroup[axis]);
        // The grid here already counts threads, so the size record has 1 on each axis. The real
        // threadgroup size stands in the launch, from where `tellSizes` takes it.
        size.threadsPerThreadgroup[axis] = 1;
    }
    // Without this mark `tellSizes` would also divide the grid into threadgroups.
    _commands.at<IndirectDispatchKind>(_header.kinds, _command)
        .set<IndirectDispatchKind::Threads>();
}

}  // namespace platform::gpu
