/*
 * Lets a compute pass call commands that lie in an indirect command buffer, and launches kernels
 * of the driver that prepare them first. encode gathers what the commands inherit, opens a link in
 * the pass's stream if none is open, writes the preparing launches into side streams, and then
 * writes the start and the call into the pass's own stream. The link stays empty until close fills
 * it in and chains the side streams back to the place behind it. So a set _link means that
 * preparations are pending, and the pass must not end before close has run.
 */
#include "driver/compute/indirect_execution.h"

#include <cstring>
#include <optional>

#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compute/compute_context.h"
#include "driver/device/device.h"
#include "driver/indirect/command_buffer.h"
#include "driver/indirect/pass_program.h"
#include "driver/programs/binding_remap.h"
#include "driver/programs/compute_variant.h"

namespace Zarn {
namespace {

// Kernels that prepare commands are launched in commandsStream. When a range has to be read from
// memory, that happens in rangeStream, which close puts in front of the other.
constexpr auto commandsStream = poolComputePatchStream, rangeStream = poolComputeRangeStream;

}  // namespace

// ---- An execution

void ComputeIndirectExecutionContextGen4::execute(ZarnFenworFamilyIndirectCommandBuffer& commands,
                                                  std::uint64_t pipeline,
                                                  const IndirectRange& range) {
    constexpr std::uint64_t resources = 128;
    // Without this room the execution is left out as a whole, before a region is ended or a stream
    // is written.
    if (!_context.makeRoom(resources)) return;
    // What is recorded for later cannot be left for preparations, and streams of the hardware do
    // not wait for them: an execution stands for itself there.
    auto& substreams = _context.substreams;
    std::optional<ComputeSubstreams::Continuation> region;
    // The region is noted before it ends, so that it can be reopened and continued once the
    // execution is in the stream.
    if (substreams.isRecording()) {
        region = substreams.continuation();
        _context.endVirtualSubstreams();
    }
    const auto selected = substreams.selected();
    if (substreams.count() != 0) substreams.join(synchronise::barrierWithCacheFlush);
    encode(commands, pipeline, range);
    // Nothing may stay pending here. finish asks for a barrier if a link is open, before the
    // substreams are joined again and the one that was selected is given back.
    if (substreams.count() != 0) {
        finish();
        substreams.join(synchronise::barrier);
        substreams.select(selected);
    }
    if (!region) return;
    _context.beginVirtualSubstreams();
    substreams.continueRegion(*region);
}

void ComputeIndirectExecutionContextGen4::encode(ZarnFenworFamilyIndirectCommandBuffer& commands,
                                                 std::uint64_t pipeline,
                                                 const IndirectRange& range) {
    const auto& header = commands.computeCommands()->header;
    const auto address = commands.gpuAddress();
    // Preparing commands again would change what the pass has yet to read.
    const auto slots = range.partOf(header.slots, header.commandCount, address);
    // Asked before open, because close runs in front of a barrier and clears _link and _prepared:
    // this execution then starts a detour of its own. Executing commands 0 to 7 and then 4 to 5 of
    // the same buffer is such a case.
    if (_prepared.overlaps(slots)) _context.memoryBarrier();
    const bool inheritsPipeline = header.flags.get<IndirectBufferFlags::InheritsPipeline>();
    IndirectExecutionRecord record;
    record.inheritsPipeline = inheritsPipeline;
    if (inheritsPipeline) record.pipeline = pipeline;
    // Has to come before passProgram, which copies the driver's bindings as they stand: the device
    // tables and the slice record are bound in here.
    const auto inherited = inherit(header.flags);
    record.localMemory = inherited.localMemory;
    _context.useResource(commands, resourceUsageReadWrite);
    if (range.resource) _context.useResource(*range.resource, resourceUsageRead);

    if (!_link) open();
    _prepared.add(slots);
    IndirectExecutionStart start;
    start.passProgram.set<LaunchProgram::Address>(passProgram(header.flags, inherited));
    // With a range in memory, the CPU cannot tell which slot comes first, so the pass calls the
    // trampoline. Otherwise it calls the first slot directly.
    const auto trampoline = prepare(address, record, range);
    auto& buffers = _context.common.buffers;
    buffers.writeStream(_context.stream, start, {.withPointer = true});
    buffers.writeStream(_context.stream,
                        ComputeJump::call(range.address ? trampoline.gpu : slots.start),
                        {.withPointer = true});
    _context.finishWork(WorkStage::dispatch);
}

/// Programs that the commands choose themselves may be any of the device's, and do anything to the
/// buffers that they get from here.
InheritedState ComputeIndirectExecutionContextGen4::inherit(IndirectBufferFlags commands) {
    // Each slot is a bit in two words of 64. If firstDriverBindPoint were 4, this mask would be
    // 0b1111 for slots 0 to 3, and passBuffers would take the other 60 bits. Its second word goes
    // up to ComputeSlot::tools and includes it: for slot 66 it would be (1 << 3) - 1 = 7, slots 64
    // to 66.
    constexpr SlotMask applicationBuffers{{(std::uint64_t(1) << firstDriverBindPoint) - 1, 0}};
    constexpr SlotMask passBuffers{
        {~applicationBuffers.words[0], (1 << (ComputeSlot::tools + 1 - 64)) - 1}};
    constexpr std::uint32_t localMemory = 32768;
    // Null when the commands choose their own programs. What follows then assumes the most: the
    // division table is bound, inherited buffers count as written, and caches are flushed.
    const auto* const pipeline =
        commands.get<IndirectBufferFlags::InheritsPipeline>() ? _context._pipeline : nullptr;
    const auto& table = _context._table;
    // A table that is set takes the place of the single bindings, and this pointer tells whether
    // there is one.
    const bool hasTable = table.compressedTextures != nullptr;
    if (!pipeline || pipeline->variant->usesFastIntegerDivide()) _context.bindDivisionTable();
    _context.bindDeviceTables();
    // Commands are not sliced, whatever was dispatched before.
    if (_context.common.device.options.get<DeviceOptions::SplitDispatches>()) {
        _context.bindRecord(ComputeSlot::slice, DispatchSlice{});
    }

    ArgumentUses uses;
    uses.used.buffers = passBuffers;
    if (commands.get<IndirectBufferFlags::InheritsBuffers>()) {
        uses.used.buffers |= applicationBuffers;
        uses.buffersWritten =
            pipeline ? pipeline->variant->arguments.buffersWritten : applicationBuffers;
    }
    _context.useBindings(uses);

    InheritedState state{.application = hasTable ? table.sources : _context.bindings.sources()};
    if (pipeline) {
        _context.common.useProgram(*pipeline);
        state.program = pipeline->variant->loadState.executeIndirect->memory().gpuAddress();
        _context.provideForSpills(*pipeline, 0);
    } else {
        _context.common.storage.segments.back().choosesPrograms = true;
    }
    // Thread counts are not known here and go in as 0. The answer travels through encode into the
    // record that the preparing kernel reads.
    state.localMemory = _context.savePreempted({.registers = pipeline ? pipeline->registers : 0,
                                                .localMemory = localMemory,
                                                .threads = 0,
                                                .totalThreads = 0,
                                                .areCommands = true});
    if (!pipeline || pipeline->linked.state.hasTextureStores) _context.flushCaches();
    return state;
}

// ---- What runs before

void ComputeIndirectExecutionContextGen4::open() {
    auto& buffers = _context.common.buffers;
    const auto stream = _context.stream;
    // The address is kept before the empty link is written, so that close can overwrite it in
    // place. The detour returns to _behindLink, directly after it.
    _link = buffers.reserveStream(stream, sizeof(PreparationLink), {.withPointer = true}).cpu;
    buffers.writeStream(stream, PreparationLink{}, {.withPointer = true});
    _behindLink = buffers.reserveStream(stream, 0, {.withPointer = true});
    _commandsStream = buffers.reserveStream(commandsStream, 0);
}

/// Answers what the pass calls when the range lies in memory.
DataBufferSpan ComputeIndirectExecutionContextGen4::prepare(std::uint64_t commands,
                                                            IndirectExecutionRecord record,
                                                            const IndirectRange& range) {
    auto& buffers = _context.common.buffers;
    auto& pipelines = *_context.common.device.driverPipelines;
    const auto store = [&](eZarnDataBufferPools pool, const auto& value) {
        const auto room = buffers.allocate(pool, sizeof value, 8);
        std::memcpy(room.cpu, &value, sizeof value);
        return room;
    };
    // Launches go to the given side stream, not to the pass's own. Both kernels get the same two
    // buffers, the record and the commands.
    const auto launch = [&](const ComputePipeline& kernel, const LaunchSize& size,
                            std::uint64_t recordAddress, eZarnDataBufferPools stream) {
        using Slots = IndirectExecutionSlots;
        _context.writeDriverLaunch(
            {.kernel = kernel,
             .size = size,
             .driverBuffers = {{Slots::record, recordAddress}, {Slots::commands, commands}}},
            stream);
    };

    const auto& kernel = pipelines.indirectCommands();
    record.maximumThreads = std::uint16_t(kernel.maximumThreads);
    // An address of 0 means that the CPU knows the range. The grid then has one thread for each
    // command.
    if (range.address == 0) {
        record.first = range.first;
        // The last command is included: first 4 and count 3 give 6.
        record.last = range.first + range.count - 1;
        const auto size = IndirectPreparationSize::of(range.count, kernel.maximumThreads);
        launch(kernel,
               LaunchSize::ofThreads({range.count, 1, 1}, {size.threadsPerThreadgroup[0], 1, 1}),
               store(poolRecords, record).gpu, commandsStream);
        return {};
    }
    // Trampoline and size are stored empty. The kernel of the range stream gets their addresses in
    // the record and has to fill them in before the second launch takes its size from there; the
    // barrier at the end of that stream keeps this order.
    const auto trampoline = store(poolArguments, IndirectTrampoline{});
    record.range = range.address;
    record.trampoline = trampoline.gpu;
    record.size = store(poolArguments, IndirectPreparationSize{}).gpu;
    const auto place = store(poolRecords, record).gpu;
    // Reserved by the first such range of a detour and shared by later ones. close takes the
    // detour through this stream only if it is set.
    if (!_rangeStream.cpu) _rangeStream = buffers.reserveStream(rangeStream, 0);
    constexpr ComputeSize one{1, 1, 1};
    launch(pipelines.indirectRange(), LaunchSize::ofThreads(one, one), place, rangeStream);
    launch(kernel, LaunchSize::at(record.size, nullptr), place, commandsStream);
    return trampoline;
}

/// A small state-load program that hands over the pass's tables as they are now.
std::uint64_t ComputeIndirectExecutionContextGen4::passProgram(IndirectBufferFlags flags,
                                                               const InheritedState& state) {
    const auto& driver = _context.bindings.driver;
    PassProgram program(_context.common.buffers, poolRecords);
    program.addStage(driver);
    if (flags.get<IndirectBufferFlags::InheritsBuffers>()) {
        program.addBuffers(state.application, driver);
        program.addAttributeStrides(state.application);
    }
    if (flags.get<IndirectBufferFlags::InheritsPipeline>()) {
        // The order of the slots is the order of the words handed to the inherited program.
        constexpr std::uint32_t slots[] = {ComputeSlot::linkTable, ComputeSlot::constructorTable,
                                           ComputeSlot::thirdLinkTable};
        IndirectPipelineWords words;
        std::transform(std::begin(slots), std::end(slots), words.words,
                       [&](std::uint32_t slot) { return _context.bindings.address(slot); });
        program.goOnAt(state.program, words, PassProgram::ABI::inheritedProgram);
    }
    return program.write(poolPrograms);
}

// ---- The detour

void ComputeIndirectExecutionContextGen4::endStream(eZarnDataBufferPools stream,
                                                    Synchronise barrier,
                                                    const DataBufferSpan& next) {
    auto& buffers = _context.common.buffers;
    buffers.writeStream(stream, barrier);
    buffers.writeStream(stream, PreparationLink::to(next.gpu, next.cpu));
}

// Does nothing without an open link, so it may be called at each barrier. The path becomes link,
// range stream if there is one, commands stream, and back behind the link.
void ComputeIndirectExecutionContextGen4::close() {
    if (!_link) return;
    const auto& first = _rangeStream.cpu ? _rangeStream : _commandsStream;
    const auto link = PreparationLink::to(first.gpu, first.cpu);
    std::memcpy(_link, &link, sizeof link);
    if (_rangeStream.cpu) endStream(rangeStream, synchronise::barrier, _commandsStream);
    endStream(commandsStream, synchronise::barrierBeforeIndirect, _behindLink);
    _link = nullptr;
    // Must be emptied, or the next detour would take this old stream for its own. _commandsStream
    // needs no reset, as open sets it anew.
    _rangeStream = {};
    _prepared.clear();
}

void ComputeIndirectExecutionContextGen4::finish() {
    if (_link) _context.encodeBarrier();
}

}  // namespace Zarn
