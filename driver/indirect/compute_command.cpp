/*
 * Writes one compute dispatch of an indirect command buffer straight into that buffer's records
 * and reads it back from there; the object itself holds nothing that was encoded. The pipeline
 * supplies the launch header, a branch and the memory its program needs, the dispatch supplies the
 * grid and the threadgroup size. They write different fields, so either may come first.
 * Threadgroup lengths, the image block and the program's own bytes share one layout, which the
 * setters work out again. With an inherited pipeline the pipeline's records are left alone.
 */
#include "driver/indirect/compute_command.h"

#include <algorithm>
#include <cstring>

#include "driver/compiler/compute_pipeline.h"
#include "driver/indirect/command_values.h"
#include "driver/programs/state_load_encoder.h"
#include "driver/resources/buffer_place.h"

using ComputeCommand = ZarnFenworFamilyIndirectComputeCommand;
using namespace Zarn;

namespace {

constexpr auto barrier = synchronise::barrierWithCacheFlush;

TLQSize threadsPerThreadgroup(const DirectLaunch& launch) {
    const auto side = [&](int axis) {
        return launch.threadsPerThreadgroup[axis].get<ThreadsPerThreadgroup::Threads>();
    };
    return {side(0), side(1), side(2)};
}

TLQSize product(TLQSize a, TLQSize b) {
    return {a.width * b.width, a.height * b.height, a.depth * b.depth};
}

}  // namespace

// ---- Bindings

std::uint32_t* ComputeCommand::attributeStride(std::uint64_t index) const {
    // None both for an index out of range and for a buffer without strides, so callers need just
    // this one test.
    const bool has = header().flags.get<IndirectBufferFlags::AttributeStrides>();
    return has && index < header().bufferCount
               ? &at<std::uint32_t>(header().attributeStrides) + index
               : nullptr;
}

void ComputeCommand::setKernelBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                     std::uint64_t index) {
    setKernelBuffer(buffer, offset, noAttributeStride, index);
}

void ComputeCommand::setKernelBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                     std::uint64_t stride, std::uint64_t index) {
    // A wrong index is reported and leaves both tables alone. The stride is dropped without a
    // report when the buffer has no room for strides.
    if (!isMadeFor(index < header().bufferCount)) return;
    (&at<std::uint64_t>(header().buffers))[index] = BufferPlace{buffer, offset}.address();
    if (auto* const place = attributeStride(index)) *place = std::uint32_t(stride);
}

std::uint64_t ComputeCommand::getKernelBufferAddressAtIndex(std::uint64_t index) const {
    return index < header().bufferCount ? (&at<std::uint64_t>(header().buffers))[index] : 0;
}

std::int64_t ComputeCommand::getKernelAttributeStrideAtIndex(std::uint64_t index) const {
    const auto* const stride = attributeStride(index);
    return stride && *stride != noAttributeStride ? std::int64_t(*stride) : -1;
}

void ComputeCommand::setStageInRegion(TLQRegion region) {
    const auto& [origin, size] = region;
    // Flattened to x, y, z, width, height, depth: an origin of (1, 2, 3) and a size of (4, 5, 6)
    // become 1 to 6 in that order, which `getStageInRegion` relies on.
    const std::uint64_t values[] = {origin.x,   origin.y,    origin.z,
                                    size.width, size.height, size.depth};
    auto& place = at<IndirectDispatchArguments>(header().arguments).stageInRegion;
    std::transform(std::begin(values), std::end(values), place,
                   [](std::uint64_t value) { return std::uint32_t(value); });
}

TLQRegion ComputeCommand::getStageInRegion() const {
    const auto& values = at<IndirectDispatchArguments>(header().arguments).stageInRegion;
    return {{values[0], values[1], values[2]}, {values[3], values[4], values[5]}};
}

void ComputeCommand::setToolsDispatchBufferSPI(std::uint64_t address, std::uint64_t index) {
    // The index counts 8-byte words of the arguments record, not its fields, so the address
    // overwrites whatever argument lies there. An index behind the record is ignored.
    constexpr auto slots = sizeof(IndirectDispatchArguments) / sizeof address;
    if (index >= slots) return;
    std::memcpy(_commands.memory.record(header().arguments, _index) + index * sizeof address,
                &address, sizeof address);
}

// ---- Threadgroup memory

void ComputeCommand::setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) {
    if (index >= IndirectDispatchArguments::threadgroupBuffers) return;
    at<IndirectThreadgroupMemory>(header().threadgroupMemory).lengths[index] =
        std::uint32_t(length);
    recalculateThreadgroupOffsets();
}

std::uint64_t ComputeCommand::getThreadgroupMemoryLengthAtIndex(std::uint64_t index) const {
    if (index >= IndirectDispatchArguments::threadgroupBuffers) return 0;
    return at<IndirectThreadgroupMemory>(header().threadgroupMemory).lengths[index];
}

void ComputeCommand::setImageblockWidth(std::uint64_t width, std::uint64_t height) {
    auto& block = at<IndirectDispatchSize>(header().sizes).imageBlock;
    block[0] = std::uint32_t(width);
    block[1] = std::uint32_t(height);
    // With an inherited pipeline `setComputePipelineState` stores no program size and no sample
    // words, so the sides are only kept and no layout is derived from them.
    if (!inheritsPipeline()) recalculateThreadgroupOffsets();
}

_TLQImageBlockArguments ComputeCommand::getImageBlockSize() const {
    const auto& block = at<IndirectDispatchSize>(header().sizes).imageBlock;
    return {block[0], block[1]};
}

/// The buffers lie behind the program's own memory, and the image behind them.
void ComputeCommand::recalculateThreadgroupOffsets() {
    const auto& memory = at<IndirectThreadgroupMemory>(header().threadgroupMemory);
    auto& arguments = at<IndirectDispatchArguments>(header().arguments);
    // With 64 bytes of the program and lengths of 32 and 16, the rest 0, the offsets are 64, 96
    // and then 112, and the image block starts at 112 as well.
    auto total = memory.programBytes;
    for (std::size_t i = 0; i < std::size(memory.lengths); ++i) {
        arguments.threadgroupOffsets[i] = total;
        total += memory.lengths[i];
    }
    const auto& [width, height] = at<IndirectDispatchSize>(header().sizes).imageBlock;
    ESLInstructionEncoderGen2_3::SpecLM localMemory;
    localMemory.setComputeImageBlockData(
        {.sampleWords = memory.sampleWords, .width = width, .height = height}, total);
    // These words open the command's own state-load program; the pipeline's branch goes into the
    // same record at `branchOffset`.
    at<LocalMemoryWords>(header().stateLoads) = localMemory;
}

// ---- The pipeline

void ComputeCommand::setComputePipelineState(_TLQComputePipelineState* pipeline) {
    if (inheritsPipeline()) return;
    auto* const ours = dynamic_cast<ZarnFenworFamilyComputePipeline*>(pipeline);
    const auto* const indirect = ours ? ours->indirect() : nullptr;
    // Null, a pipeline of another class and one without an indirect record all end here. The
    // marker replaces the identifier of an earlier pipeline, so that one is not taken for the
    // current one.
    if (!indirect) {
        at<std::uint64_t>(header().pipelines) = noPipeline;
        return TLQReportFailure(0, __func__, "Indirect commands cannot run the pipeline");
    }
    const auto& record = indirect->record<IndirectPipelineRecord>();
    auto& launch = slot().launch;
    // Only these two fields are taken over, because the grid and the threadgroup size in the same
    // launch belong to `dispatch` and may be there already.
    launch.header = record.launch.header;
    launch.program = record.launch.program;
    // The launch starts the command's own state-load program instead of the pipeline's; the branch
    // copied below leads from there into the pipeline.
    launch.program.set<LaunchProgram::Address>(
        _commands.memory.address(header().stateLoads, _index));
    std::memcpy(_commands.memory.record(header().stateLoads, _index) + header().branchOffset,
                &record.branch, sizeof record.branch);
    auto& memory = at<IndirectThreadgroupMemory>(header().threadgroupMemory);
    // Both must be stored before the layout is worked out, which reads them back from memory.
    memory.programBytes = record.threadgroupBytes;
    memory.sampleWords = record.sampleWords;
    recalculateThreadgroupOffsets();
    at<std::uint64_t>(header().pipelines) = ours->uniqueIdentifier();
    at<IndirectPipelineWords>(header().pipelineWords) = record.words;
}

std::uint64_t ComputeCommand::getPipelineStateUniqueIdentifier() const {
    return inheritsPipeline() ? 0 : at<std::uint64_t>(header().pipelines);
}

// ---- The dispatch

void ComputeCommand::dispatch(TLQSize grid, TLQSize gridInThreads, TLQSize threadsPerThreadgroup,
                              bool threads) {
    auto& launch = slot().launch;
    // The launch counts threads, the sizes keep the caller's unit. For 4 threadgroups of 32 the
    // launch holds 128 and the sizes hold 4 and 32; for 100 threads they hold 100 and 1, so that
    // grid times threadgroup gives the threads either way.
    storeSize(launch.grid, gridInThreads);
    const std::uint64_t sides[] = {threadsPerThreadgroup.width, threadsPerThreadgroup.height,
                                   threadsPerThreadgroup.depth};
    for (int axis = 0; axis < 3; ++axis) {
        launch.threadsPerThreadgroup[axis] = {};
        launch.threadsPerThreadgroup[axis].set<ThreadsPerThreadgroup::Threads>(sides[axis]);
    }
    auto& size = at<IndirectDispatchSize>(header().sizes);
    storeSize(size.grid, grid);
    storeSize(size.threadsPerThreadgroup, threads ? TLQSize{1, 1, 1} : threadsPerThreadgroup);
    at<IndirectDispatchKind>(header().kinds).set<IndirectDispatchKind::Threads>(threads);
}

void ComputeCommand::concurrentDispatchThreadgroups(TLQSize threadgroups,
                                                    TLQSize threadsPerThreadgroup) {
    dispatch(threadgroups, product(threadgroups, threadsPerThreadgroup), threadsPerThreadgroup,
             false);
}

void ComputeCommand::concurrentDispatchThreads(TLQSize threads, TLQSize threadsPerThreadgroup) {
    dispatch(threads, threads, threadsPerThreadgroup, true);
}

std::uint64_t ComputeCommand::getCommandType() const {
    const auto& launch = slot().launch;
    // Tested before the kind, which `reset` leaves as it was. Both must be zero: an empty grid
    // with a threadgroup size still counts as a dispatch.
    if (loadSize(launch.grid) == TLQSize{} && threadsPerThreadgroup(launch) == TLQSize{}) return 0;
    const auto kind = at<IndirectDispatchKind>(header().kinds);
    return kind.get<IndirectDispatchKind::Threads>() ? TLQIndirectCommandTypeDispatchThreads
                                                     : TLQIndirectCommandTypeDispatchThreadgroups;
}

_TLQIndirectDispatchThreadgroupsArguments ComputeCommand::dispatchThreadgroupsArguments() const {
    const auto& launch = slot().launch;
    const auto group = threadsPerThreadgroup(launch);
    // The launch only knows threads, so groups come from dividing: 128 threads in groups of 32 are
    // 4. A side of 0 in the group gives 0 rather than a division by zero.
    return {threadgroupsOf(loadSize(launch.grid), group), group};
}

_TLQIndirectDispatchThreadsArguments ComputeCommand::dispatchThreadsArguments() const {
    const auto& launch = slot().launch;
    return {loadSize(launch.grid), threadsPerThreadgroup(launch)};
}

// ---- Barriers

void ComputeCommand::setBarrier() { slot().barrier = barrier; }
void ComputeCommand::clearBarrier() { slot().barrier = {}; }
bool ComputeCommand::hasBarrier() const {
    // Read from memory, so a barrier written there by a kernel counts as well; either of the two
    // fields is enough.
    return slot().barrier.get<Synchronise::Fence>() ||
           slot().barrier.get<Synchronise::WaitForProgress>();
}

void ComputeCommand::reset() {
    std::memset(_commands.memory.record(header().buffers, _index), 0, header().buffers.stride);
    if (header().flags.get<IndirectBufferFlags::AttributeStrides>()) {
        std::memset(_commands.memory.record(header().attributeStrides, _index), 0,
                    header().attributeStrides.stride);
    }
    setStageInRegion({});
    at<IndirectThreadgroupMemory>(header().threadgroupMemory) = {};
    clearBarrier();
    auto& launch = slot().launch;
    // Zeros in the grid and the threadgroup size are what makes `getCommandType` answer 0.
    storeSize(launch.grid, {});
    for (auto& side : launch.threadsPerThreadgroup) side = {};
    if (!inheritsPipeline()) {
        at<std::uint64_t>(header().pipelines) = 0;
        at<IndirectPipelineWords>(header().pipelineWords) = {};
    }
}
