/*
 * Writes the records of encoders into the kernel command buffer, from opening to commit.
 * `newCommand` opens a segment with its headers, `append` lengthens the body, and `endCommand`
 * adds fences, barriers, resource groups and the label before it closes the segment. The open
 * record must be the last thing in the buffer, since it is found by counting back from the write
 * position. At the commit, `completeRecords` walks the closed segments and fills in what could
 * still change during encoding, such as the number of samplers.
 */
#include "driver/submission/kernel_record.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "driver/common/bits.h"
#include "driver/common/log.h"
#include "driver/compiler/compile_program.h"
#include "driver/device/deferred_setup.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/depth_stencil_buffer_words.h"
#include "driver/resources/buffer.h"
#include "driver/resources/heap.h"
#include "driver/resources/mempool.h"
#include "driver/resources/sparse_heap.h"
#include "driver/submission/context_common.h"
#include "driver/submission/indirect_needs.h"
#include "platform/gantrel/command_buffer.h"

namespace Zarn {

// Computed on each call because growth can move the buffer. For the same reason, a reference from
// `header()` must not be kept across `grow`.
std::uint8_t* KernelRecord::start() const { return _context.storage.kernelCommandPosition - _size; }

ZarnStreamHardwareCommandRec& KernelRecord::header() const {
    return *reinterpret_cast<ZarnStreamHardwareCommandRec*>(start() + sizeof(KernelCommandHeader));
}

// ---- The beginning

namespace {

/// Programs may write to whatever textures these hold. In version 4 there is nothing else.
bool usesResidencySets(const ContextCommon& context) {
    // Without a classic command buffer it is version 4, which counts as using sets even when the
    // storage lists none.
    return !context.device.host.skipResidencySetFlushes &&
           (!context.commandBuffer.commandBuffer || !context.storage.residencySets.empty());
}

}  // namespace

std::uint8_t* KernelRecord::newCommand(CommandType type, std::size_t bodySize) {
    auto& storage = _context.storage;
    const auto size = encoderRecordFront + bodySize;
    // Grows first: a position read before this could point into the old buffer.
    GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(&storage, size);
    auto* const place = storage.kernelCommandPosition;
    GantrelTellanCommandBufferStorageBeginSegment(&storage, place);
    const KernelCommandHeader header{KernelCommand::encoder, std::uint32_t(size)};
    std::memcpy(place, &header, sizeof header);
    storage.kernelCommandPosition += size;
    // Must stand before `header()`, which finds the record by this size.
    _size = size;

    auto& record = this->header();
    record.type = type;
    record.bodySize = std::uint32_t(bodySize);
    // The pieces of a parallel render pass are not the first thing that their command buffer does.
    // In version 4, where command buffers can be joined, every record counts as the first.
    auto& commandBuffer = _context.commandBuffer;
    const auto* const classic = commandBuffer.commandBuffer;
    if (!classic || (commandBuffer.firstCommand && !classic->ownedByParallelEncoder())) {
        commandBuffer.firstCommand = false;
        record.flags = ZarnStreamHardwareCommandRec::firstCommand;
    }
    // Assigned, so each record starts from its own answer; residency sets declared later can still
    // raise it.
    _context.writesCompressed = usesResidencySets(_context);
    _context.buffers.beginCommand();

    const auto& device = _context.device;
    // Residency belongs to a record, so each one names the driver's own resources again.
    _context.useDriverMemory(*device.compiler->utilityPrograms.resource);
    _context.useDriverMemory(*device.deferred->defaultResource);
    storage.resourceList->add(device.heaps->resident->residencyInfo().resourceID,
                              resourceUsageDriverPrograms);
    return place + encoderRecordFront;
}

/// Answers where the new bytes begin. The record may have moved.
std::uint8_t* KernelRecord::grow(std::size_t bytes) {
    auto& storage = _context.storage;
    GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(&storage, bytes);
    auto* const place = storage.kernelCommandPosition;
    storage.kernelCommandPosition += bytes;
    // Moves together with the position, so `start()` still finds the front when the size in the
    // header is written below.
    _size += bytes;
    const auto size = std::uint32_t(_size);
    std::memcpy(start() + offsetof(KernelCommandHeader, size), &size, sizeof size);
    return place;
}

std::uint8_t* KernelRecord::append(CommandType type, std::size_t bytes) {
    auto* const place = grow(bytes);
    header().type = type;
    // `grow` alone changes only the size of the whole command. Here the new bytes are part of the
    // body too, which is not so for the resource groups at the end.
    header().bodySize += std::uint32_t(bytes);
    return place;
}

// ---- The end

void KernelRecord::skip() {
    auto& record = header();
    eachHeader(record, [](auto& header) { header.skip = 1; });
    // The kernel passes over this record, so the next one must carry the flag of the first command
    // in its place.
    if (record.flags & record.firstCommand) _context.commandBuffer.firstCommand = true;
}

void KernelRecord::drop(const char* reason) {
    skip();
    logText(std::string("Zarn: Dropped a command: ") + reason + '\n');
    _context.commandBuffer.fail(reason);
}

void KernelRecord::dropIfLost() {
    // Keeps the first reason: a record that was dropped earlier does not report another error.
    if (header().skip) return;
    // The list may have refused memory for the commands: then nothing is short.
    if (_context.storage.resourceList->refused()) {
        drop("The GPU cannot reach all resources");
    } else if (_context.buffers.isLost()) {
        drop("There is no GPU memory for the commands");
    }
}

namespace {

/// All records of an encoder wait for its fences: one may begin before another, or the kernel
/// passes over it. The last one updates them.
void encodeOrder(ContextCommon& context, ZarnStreamHardwareCommandRec& record, bool isLast) {
    auto& fences = context.fences;
    RecordFences later;
    // `encodeFences` empties what it writes, but later records need the same waits. So they are
    // copied and the updates set aside until the swap below. With a wait for 3 and an update of 5,
    // a middle record gets only the wait, and the last one gets both. The copy is made before the
    // halves can be merged, so it keeps them apart.
    if (!isLast) {
        for (int half : {0, 1}) later.waits[half].merge(fences.waits[half]);
        std::swap(later.updates, fences.updates);
    }
    if (encodeFences(context.storage, fences, record)) {
        context.device.runtimeDevice.telemetry().use(TelemetryFeature::Fences);
    }
    if (!isLast) std::swap(later, fences);
    context.barriers.encode(record);
}

}  // namespace

const GantrelTellanResource* memoryForOrder(const ContextCommon& context,
                                            const GantrelTellanResource* shared) {
    // A shared resource serves only when it has an identifier; otherwise the records meet in the
    // memory of their own pool.
    return shared && shared->resourceID() != 0 ? shared : context.resourceOf(poolRecords);
}

/// Whoever waits for a fence of the encoder waits for its last record. So that one comes behind the
/// others: it writes what they only read.
void KernelRecord::followOthers(bool isLast) {
    if (!_shared && isLast) return;  // there are no others
    // Kept, so that the last record comes past the check above and names the same memory as those
    // before it.
    _shared = memoryForOrder(_context, _shared);
    const auto& updates = _context.fences.updates;
    // Without an update of a fence nobody waits for this record, and reading is enough.
    const bool updatesFences = isLast && updates[0].count() + updates[1].count() != 0;
    GantrelResourceListAddResource(
        _context.storage.resourceList, _shared->_res,
        updatesFences ? resourceUsagePassReadWrite : resourceUsagePassRead);
}

void KernelRecord::endCommand(const std::string& label, bool isLast) {
    auto& storage = _context.storage;
    // Stands first for two reasons: it looks at the fence updates, which `encodeOrder` empties,
    // and it adds to the resource list, whose refusal `dropIfLost` looks for.
    followOthers(isLast);
    dropIfLost();
    // Nobody waits through a record that the kernel passes over. The encoder may have another one.
    encodeOrder(_context, header(), isLast && !header().skip);

    auto& groupUsage = *_context.commandBuffer.groupUsage;
    if (const auto groups = groupUsage.getUsedResourceGroupsAndWriteRanges(); groups.any()) {
        // This may move the record, so the lines below ask for `header()` again.
        appendResourceGroups(groups);
    }
    groupUsage.reset();
    // An encoder that goes on in another record says its label at its end.
    const auto* const encoder = _context.commandBuffer.owner->_currentCommandEncoder;
    const auto& name = !isLast && label.empty() && encoder ? encoder->label() : label;
    auto& text = header().label;
    // A longer label is cut. The last byte is left alone.
    std::copy_n(name.c_str(), std::min(name.size(), sizeof text - 1), text);
    _context.buffers.endCommand();
    GantrelTellanCommandBufferStorageEndSegment(&storage);
    // No record is open now, and `start()` would answer the write position itself.
    _size = 0;
}

// Layout behind the body: the tail with both counts, the group identifiers from the highest down,
// the write ranges, then padding to 8 bytes.
void KernelRecord::appendResourceGroups(const ResourceGroupUsage::Summary& groups) {
    std::vector<std::uint16_t> identifiers;
    groups.groups.eachFromHighest([&](std::uint8_t group) { identifiers.push_back(group); });
    const auto groupBytes = identifiers.size() * sizeof identifiers[0];
    const auto rangeBytes = groups.ranges.size() * sizeof(WriteRange);
    const auto appended = roundUp(sizeof(ResourceGroupTail) + groupBytes + rangeBytes, 8);

    auto* const place = grow(appended);
    const ResourceGroupTail tail{std::uint32_t(identifiers.size()),
                                 std::uint32_t(groups.ranges.size()),
                                 groups.passiveWrites,
                                 {}};
    std::memcpy(place, &tail, sizeof tail);
    std::copy_n(reinterpret_cast<const std::uint8_t*>(identifiers.data()), groupBytes,
                place + sizeof tail);
    // Copied as bytes because the ranges follow without a gap: after three groups they begin 6
    // bytes behind the tail, which need not suit their type.
    std::copy_n(reinterpret_cast<const std::uint8_t*>(groups.ranges.data()), rangeBytes,
                place + sizeof tail + groupBytes);
    // Counts the two lists without the tail and the padding.
    header().groupListBytes = std::uint32_t(groupBytes + rangeBytes);
}

// ---- The commit

ZarnStreamHardwareCommandRec& recordAt(GantrelTellanCommandBufferStorage& storage,
                                       std::size_t start) {
    // Segments keep offsets, which stay right when the buffer moves.
    return *reinterpret_cast<ZarnStreamHardwareCommandRec*>(storage.kernelCommands.data() + start +
                                                            sizeof(KernelCommandHeader));
}

GeometryEmulationRec* functionsOf(ZarnStreamHardwareCommandRec& record) {
    if (record.type != CommandType::renderWithGeometryEmulation) return nullptr;
    // The body holds the ordinary render record first and the functions right behind it, so both
    // can be completed separately.
    auto* const body = reinterpret_cast<std::uint8_t*>(&record + 1);
    return reinterpret_cast<GeometryEmulationRec*>(body + sizeof(ZarnRenderCommandRec));
}

namespace {

/// What records say of all that a device has.
struct DeviceFacts {
    SamplerPool samplers;
    const IndirectNeeds& needs;  ///< of programs that indirect commands may name
    std::uint64_t driverPrograms;

    void complete(ZarnComputeCommandRec& record, bool choosesPrograms) const {
        record.samplerPool = samplers;
        // The GPU picks the programs of such a record, so its needs are raised to those of the
        // whole device.
        if (choosesPrograms) needs.compute.raise(record.spill, driverPrograms);
    }
    void complete(ZarnRenderCommandRec& record, bool choosesPrograms) const {
        auto& pixels = record.rendering.common;
        record.rendering.samplerPool = samplers;
        if (!choosesPrograms) return;
        needs.vertex.raise(record.tiling.spill, driverPrograms);
        needs.fragment.raise(pixels.spill, driverPrograms);
        // One such fragment program on the device is enough, because the pass might start it.
        if (!needs.pixelsWriteMemory) return;
        pixels.depthStencilControl = DepthStencilControl::fromRaw(pixels.depthStencilControl)
                                         .set<DepthStencilControl::HasDepth>(0)
                                         .raw();
    }
    void complete(GeometryEmulationRec& record) const {
        // These commands are stored as bytes and begin with the hardware record, with no kernel
        // header before it. Hence the offset is not that of a segment.
        constexpr auto place =
            sizeof(ZarnStreamHardwareCommandRec) + offsetof(ZarnComputeCommandRec, samplerPool);
        for (auto* const command : record.commands) {
            std::memcpy(command + place, &samplers, sizeof samplers);
        }
    }
};

}  // namespace

void completeRecords(const Device& device, GantrelTellanCommandBufferStorage& storage) {
    // The records were completed at the first commit and must not change while they are in use.
    if (storage.inFlight()) return;  // committed before
    const auto& pools = *device.pools;
    pools.memory->flushMappings();
    // Read at the commit, so samplers made after a record was encoded are counted too. A mark of 0
    // gives a count of 0, as in `DeviceTables::use`.
    const auto lastSampler = pools.samplerStates.highWaterMark();
    const DeviceFacts facts{{pools.samplerStates.gpuAddress(), lastSampler ? lastSampler + 1 : 0,
                             pools.samplerGeneration},
                            *device.indirectNeeds,
                            device.compiler->utilityPrograms.utility};
    for (const auto& segment : storage.segments) {
        auto* const body = storage.kernelCommands.data() + segment.start + encoderRecordFront;
        auto& record = recordAt(storage, segment.start);
        if (record.type == CommandType::compute) {
            facts.complete(*reinterpret_cast<ZarnComputeCommandRec*>(body),
                           segment.choosesPrograms);
        }
        auto* const functions = functionsOf(record);
        // A record with geometry emulation passes here as well, for the render record at the front
        // of its body.
        if (record.type == CommandType::render || functions) {
            facts.complete(*reinterpret_cast<ZarnRenderCommandRec*>(body), segment.choosesPrograms);
        }
        if (functions) facts.complete(*functions);
    }
}

// ---- Failure

void CommandBuffer::fail(const char* reason) const {
    // Sets the error and nothing else: a caller such as `drop` marks the record itself, and
    // encoding goes on.
    owner->setError(platform::make<TLQError>("ZarnSubmission", 1, reason));
}

}  // namespace Zarn
