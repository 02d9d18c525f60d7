/*
 * Turns queue descriptors into the flags that the kernel gets, makes classic command buffers, and
 * prepares version 4 work for submission. A version 4 commit ends open encoders, joins shared
 * render passes and completes the kernel records before the framework gets the batch. Sparse
 * texture mappings go into a command buffer that the queue keeps for them, as kernel records or as
 * GPU work. The two public mapping calls take the mapping lock, because the helpers below them
 * share that buffer and lock nothing themselves.
 */
#include "driver/submission/command_queue.h"

#include <execinfo.h>

#include <algorithm>
#include <cstring>

#include "driver/common/signpost.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/submission/command_buffer.h"
#include "driver/submission/command_buffer_next.h"
#include "driver/submission/encoder_interface.h"
#include "driver/submission/kernel_command.h"
#include "driver/submission/kernel_record.h"
#include "driver/submission/sparse_mapping.h"
#include "platform/tellan/tlq_require.h"

// --- What the kernel is told -------------------------------------------------------------------

namespace Zarn {
namespace {

constexpr std::uint32_t everyPartition = 0xFFFFFFFF;

/// Descriptors count the partitions from 1.
std::uint32_t partitionCode(std::uint64_t devicePartition) {
    // The kernel's codes start at 0: partition 1 becomes 0 and 2 becomes 1. Any other number, 0
    // included, leaves the queue free to use every partition.
    return devicePartition == 1 || devicePartition == 2 ? std::uint32_t(devicePartition - 1)
                                                        : everyPartition;
}

CommandQueueArgs queueArgs(QueueFlags flags) {
    CommandQueueArgs args{};
    args.flags = flags;
    return args;
}

}  // namespace

// A null descriptor is read as a default-made one, so both cases take the same path. Hazard
// tracking is the one flag that is turned round: the descriptor says "disable", the kernel is told
// "enabled".
QueueFlags queueFlags(const TLQCommandQueueDescriptor* descriptor) {
    const TLQCommandQueueDescriptor defaults;
    const auto& queue = descriptor ? *descriptor : defaults;
    return QueueFlags{}
        .set<QueueFlags::Partition>(partitionCode(queue.devicePartition))
        .set<QueueFlags::CrossQueueHazardTracking>(!queue.disableCrossQueueHazardTracking)
        .set<QueueFlags::IOFencingOff>(queue.disableIOFencing)
        .set<QueueFlags::LowLatencySignal>(queue.enableLowLatencySignalSharedEvent)
        .set<QueueFlags::LowLatencyWait>(queue.enableLowLatencyWaitSharedEvent)
        .set<QueueFlags::ParameterBufferAtMaximum>(queue.lockParameterBufferSizeToMax);
}

// Version 4 fixes nearly everything: of the descriptor only the parameter buffer lock is read, and
// null counts as unlocked. A partition or a low latency choice set there has no effect, and hazard
// tracking across queues is not requested.
QueueFlags queueFlagsNext(const TLQCommandQueueDescriptor* descriptor) {
    return QueueFlags{}
        .set<QueueFlags::Partition>(everyPartition)
        .set<QueueFlags::IOFencingOff>(true)
        .set<QueueFlags::LowLatencySignal>(true)
        .set<QueueFlags::LowLatencyWait>(true)
        .set<QueueFlags::ParameterBufferAtMaximum>(descriptor &&
                                                   descriptor->lockParameterBufferSizeToMax);
}

void traceQueueLifetime(const ZarnFenworFamilyDevice& device, const char* text) {
    constexpr auto category = SignpostCategory::CommandQueueLifetime;
    // The host's switch is tested first, so without it the signpost category is not even queried.
    if (!device.impl()->host.traceQueueLifetimes || !signpostsEnabled(category)) return;
    emitSignpost(category, "CommandQueueLifetime", text);
}

}  // namespace Zarn

// --- Classic API -------------------------------------------------------------------------------

bool ZarnFenworFamilyCommandQueue::initWithDevice(ZarnFenworFamilyDevice* device,
                                                  TLQCommandQueueDescriptor* descriptor) {
    const auto args = Zarn::queueArgs(Zarn::queueFlags(descriptor));
    // The base class has to succeed first; on failure the queue gets no priority and no backtrace.
    if (!GantrelTellanCommandQueue::initWithDevice(device, descriptor, args)) return false;
    if (device->impl()->host.internalInstall) setGPUPriority(1);
    // The stack is walked only while telemetry captures. Otherwise the backtrace info keeps its
    // initial state, and that is what the first commit hands over.
    if (device->telemetry().isCapturing()) {
        auto& frames = _commandQueueBTInfo.frames;
        _commandQueueBTInfo.frameCount = std::uint32_t(backtrace(frames.data(), frames.size()));
    }
    return true;
}

ZarnFenworFamilyCommandQueue::~ZarnFenworFamilyCommandQueue() {
    // A queue whose initialisation failed may have no device, and fenworDevice() dereferences the
    // pointer without a test.
    if (device()) Zarn::traceQueueLifetime(fenworDevice(), "CommandQueue is deallocated!");
}

ZarnFenworFamilyDevice& ZarnFenworFamilyCommandQueue::fenworDevice() const {
    return static_cast<ZarnFenworFamilyDevice&>(*device());
}

void ZarnFenworFamilyCommandQueue::countCommit() {
    constexpr std::uint32_t anyOtherClient = 1;
    const std::uint32_t clients = _telemetryInternalClientMask;
    auto& telemetry = fenworDevice().telemetry();
    // All threads commit: they only look at what is said already.
    const auto flags = clients ? clients : anyOtherClient;
    // The flags are written only if one of this queue's bits is still unset, so repeated commits
    // merely read the shared word. A queue without a known label reports bit 0; one with the
    // labels of clients 1 and 3 reports 0b1010, and both bits must be there for the write to be
    // skipped.
    if ((telemetry.clientFlags & flags) != flags) telemetry.clientFlags |= flags;
    // The plain read keeps later commits off the costlier exchange. When several threads get past
    // it together, exchange gives false to just one of them, so the backtrace goes out once for
    // each queue.
    if (!_hasLoggedBacktraceTelemetry && !_hasLoggedBacktraceTelemetry.exchange(true)) {
        telemetry.telemetryEmitBacktraceInfo(_commandQueueBTInfo);
    }
}

Ref<ZarnFenworFamilyCommandBuffer> ZarnFenworFamilyCommandQueue::newCommandBuffer(
    bool retainedReferences) {
    auto buffer = platform::make<ZarnFenworFamilyCommandBuffer>();
    // A buffer that fails to initialise is dropped here, and the caller gets null.
    return buffer->initWithQueue(this, retainedReferences) ? buffer : nullptr;
}

Ref<GantrelTellanCommandBuffer> ZarnFenworFamilyCommandQueue::commandBuffer() {
    return newCommandBuffer(true);
}

Ref<GantrelTellanCommandBuffer>
ZarnFenworFamilyCommandQueue::commandBufferWithUnretainedReferences() {
    return newCommandBuffer(false);
}

Ref<GantrelTellanCommandBuffer> ZarnFenworFamilyCommandQueue::commandBufferWithDescriptor(
    TLQCommandBufferDescriptor* descriptor) {
    // Without a descriptor the buffer retains its references, as with commandBuffer().
    if (!descriptor) return commandBuffer();
    auto buffer = newCommandBuffer(descriptor->retainedReferences);
    if (buffer) buffer->configWithCommandBufferDescriptor(descriptor);
    return buffer;
}

void ZarnFenworFamilyCommandQueue::setLabel(const std::string& label) {
    const auto& clients = ZarnATelemetry::clientLabels();
    const auto client = std::find(clients.begin(), clients.end(), label) - clients.begin();
    // Bits are only added, so a queue that is relabelled still counts for its earlier clients. The
    // remainder keeps the shift within 32 bits: index 35 sets bit 3. For an unknown label find()
    // gives the end, the index equals the size and no bit is set.
    if (std::size_t(client) != clients.size()) _telemetryInternalClientMask |= 1u << client % 32;
    GantrelTellanCommandQueue::setLabel(label);
}

bool ZarnFenworFamilyCommandQueue::setGPUPriority(std::uint64_t priority) {
    // The driver's own copy, cut to 32 bits and atomic, so currentPriority() can be read from
    // other threads. The overload with an offset stores it in the same way, without the offset.
    _currentPriority = std::uint32_t(priority);
    return GantrelTellanCommandQueue::setGPUPriority(priority);
}

bool ZarnFenworFamilyCommandQueue::setGPUPriority(std::uint64_t priority, std::uint16_t offset) {
    _currentPriority = std::uint32_t(priority);
    return GantrelTellanCommandQueue::setGPUPriority(priority, offset);
}

// --- Version 4 ---------------------------------------------------------------------------------

bool ZarnFenworFamilyCommandQueue_tlqnext::initWithDevice(ZarnFenworFamilyDevice* device,
                                                          TLQCommandQueueDescriptor* descriptor) {
    const auto args = Zarn::queueArgs(Zarn::queueFlagsNext(descriptor));
    return GantrelTellan4CommandQueue::initWithDevice(device, descriptor, args);
}

void ZarnFenworFamilyCommandQueue_tlqnext::commit(GantrelTellan4CommandBuffer* const* buffers,
                                                  std::uint64_t count, platform::Object* options) {
    if (!TLQRequireAll(buffers, count)) return;
    const auto* const fenworDevice = static_cast<ZarnFenworFamilyDevice*>(device());
    // A copy, because merging takes the list by reference and may change it. From there on the
    // records and the submission follow this list, while preCommit() still gets the application's
    // own.
    std::vector<GantrelTellan4CommandBuffer*> remaining(buffers, buffers + count);
    // Open encoders must end before the merge, which looks at what the render encoders have left
    // in their command buffers.
    for (auto* buffer : remaining) {
        if (buffer->_currentCommandEncoder) buffer->endCommandBuffer();
    }
    // Stops before preCommit(), so after a failed merge nothing of the batch is submitted.
    if (!mergeRenderPasses(remaining)) return;
    const auto feedback = preCommit(buffers, count, options);
    // Comes after the merge, so that records which the merge produces are completed too. A buffer
    // without storage has not begun and has no records to complete.
    for (const auto* buffer : remaining) {
        auto* const storage = buffer->commandBufferStorage();
        if (storage) Zarn::completeRecords(*fenworDevice->impl(), *storage);
    }
    _commit(remaining.data(), remaining.size(), feedback.get());
}

/// The parts of a render pass that several encoders share are no commands yet: this makes them.
bool ZarnFenworFamilyCommandQueue_tlqnext::mergeRenderPasses(
    std::vector<GantrelTellan4CommandBuffer*>& buffers) {
    const bool anyShared = std::any_of(buffers.begin(), buffers.end(), [](const auto* buffer) {
        return !static_cast<const ZarnFenworFamilyCommandBuffer_tlqnext*>(buffer)
                    ->mergeableRenders()
                    .empty();
    });
    const bool allBegun = std::all_of(buffers.begin(), buffers.end(), [](const auto* buffer) {
        return buffer->commandBufferStorage() != nullptr;
    });
    // One buffer that has not begun is enough to skip the merge for the whole batch.
    if (!anyShared || !allBegun) return true;  // the commit refuses those that have not begun
    const auto& factories = *static_cast<ZarnFenworFamilyDevice*>(device())->impl()->encoders;
    // Null means success; otherwise the text says what is wrong with the passes.
    const char* const fault = factories.mergeRenderEncoders(buffers);
    if (!fault) return true;
    TLQReportFailure(0, "commit", "%s", fault);
    // A pass can span several buffers, so the whole batch fails together and each buffer carries
    // the same error.
    for (auto* buffer : buffers) {
        buffer->setError(platform::make<TLQError>("ZarnSubmission", 1, fault));
    }
    return false;
}

// --- Sparse textures ---------------------------------------------------------------------------

namespace {

constexpr const char* outsideView = "The view has no such level or slice";

/// Views show the pages of another texture, whose tiles the kernel counts. False outside a view.
bool findPages(GantrelTellanTexture*& texture, std::uint64_t& level, std::uint64_t& slice) {
    // Climbs from view to view and rewrites all three arguments on the way. Level 1 of a view that
    // starts at level 2 of its parent becomes level 3 there, and the next round checks that
    // against the parent if it is a view itself. Slices of 3D views are not checked here. After
    // false the arguments may already be partly translated, so callers must drop them.
    while (auto* const parent = texture->parentTexture()) {
        const bool isVolume = texture->textureType() == TLQTextureType3D;
        const auto slices = static_cast<ZarnFenworFamilyTexture*>(texture)->impl()->sliceCount();
        if (level >= texture->mipmapLevelCount() || (!isVolume && slice >= slices)) return false;
        level += texture->parentRelativeLevel();
        slice += texture->parentRelativeSlice();
        texture = parent;
    }
    return true;
}

// The operation comes by value since findPages() rewrites its level and slice; the application's
// array stays as it was. Without a heap the size passed on is 0.
Zarn::SparseMapping updateOf(GantrelTellanTexture* texture, const GantrelTellanHeap* heap,
                             TLQ4TextureMappingOperation operation) {
    if (!findPages(texture, operation.level, operation.slice)) return {outsideView};
    return Zarn::updateSparseMapping(*static_cast<ZarnFenworFamilyTexture*>(texture)->impl(),
                                     operation, heap ? heap->size() : 0);
}

Zarn::SparseMapping copyOf(GantrelTellanTexture* source, GantrelTellanTexture* destination,
                           TLQ4TextureMappingCopy operation) {
    // Source and destination are translated separately, as each may be a view with its own depth
    // and offsets.
    if (!findPages(source, operation.sourceLevel, operation.sourceSlice) ||
        !findPages(destination, operation.destinationLevel, operation.destinationSlice)) {
        return {outsideView};
    }
    return Zarn::copySparseMapping(*static_cast<ZarnFenworFamilyTexture*>(source)->impl(),
                                   *static_cast<ZarnFenworFamilyTexture*>(destination)->impl(),
                                   operation);
}

constexpr const char* pagesOfBuffer = "The texture shows pages of a buffer, which are mapped there";

// Only the texture at the root of the chain is asked for a buffer, so a view of a buffer's texture
// is recognised as well.
bool liesInBuffer(GantrelTellanTexture* texture) {
    while (auto* const parent = texture->parentTexture()) texture = parent;
    return texture->buffer() != nullptr;
}

}  // namespace

void ZarnFenworFamilyCommandQueue_tlqnext::updateTextureMappings(
    GantrelTellanTexture* texture, _TLQHeap* from, const TLQ4TextureMappingOperation* operations,
    std::uint64_t count) {
    if (!texture) return TLQReportFailure(0, __func__, "There is no texture");
    // Null both when no heap was given and when the object is of another class; both are then
    // treated as having no heap.
    auto* const heap = dynamic_cast<GantrelTellanHeap*>(from);
    const auto& impl = *static_cast<ZarnFenworFamilyTexture*>(texture)->impl();
    if (liesInBuffer(texture)) return TLQReportFailure(0, __func__, pagesOfBuffer);
    // Held to the end of the call, so the records of one call are not mixed with those of another
    // thread.
    std::lock_guard guard(_mappingLock);
    _lastCommittedCommandBuffer = nullptr;
    _lastCommittedCommandBufferGeneration = 0;
    // Tested before the page table, so an empty update of a sparse texture is a kernel record
    // without entries, whichever way its pages are otherwise mapped.
    if (count == 0 && impl.isSparse()) {
        // Whoever waits for this also waits for what was committed before.
        writeMapping(Zarn::KernelCommand::updateSparseMapping, 0, texture->_res.info.resourceID, {},
                     __func__);
    } else if (impl.hasPageTable()) {
        // Null where the device does not support such an encoder; the update then encodes nothing.
        if (auto* const encoder = mappingEncoder()) {
            encoder->updateTextureMappings(texture, heap, operations, count);
        }
    } else if (impl.isSparse()) {
        const auto source = heap ? heap->_resource->_res.info.resourceID : 0;
        // Each operation gets a record of its own. One with a fault is reported and left out, and
        // the loop goes on with the next.
        for (std::uint64_t i = 0; i < count; ++i) {
            writeMapping(Zarn::KernelCommand::updateSparseMapping, source,
                         texture->_res.info.resourceID, updateOf(texture, heap, operations[i]),
                         __func__);
        }
    } else {
        TLQReportFailure(0, __func__, "The texture is not sparse");
    }
}

void ZarnFenworFamilyCommandQueue_tlqnext::copyTextureMappingsFromTexture(
    GantrelTellanTexture* source, GantrelTellanTexture* destination,
    const TLQ4TextureMappingCopy* operations, std::uint64_t count) {
    if (!source || !destination) return TLQReportFailure(0, __func__, "There is no texture");
    const auto& from = *static_cast<ZarnFenworFamilyTexture*>(source)->impl();
    const auto& into = *static_cast<ZarnFenworFamilyTexture*>(destination)->impl();
    // The tiers must agree because the tier decides who maps the pages, and below only the source
    // is asked. With equal page sizes a page of one texture also fits the other.
    if (!from.isSparse() || from.sparseTier != into.sparseTier ||
        from.params.sparsePageBytes != into.params.sparsePageBytes) {
        return TLQReportFailure(0, __func__, "The pages of the textures differ");
    }
    if (liesInBuffer(source) || liesInBuffer(destination)) {
        return TLQReportFailure(0, __func__, pagesOfBuffer);
    }
    std::lock_guard guard(_mappingLock);
    _lastCommittedCommandBuffer = nullptr;
    _lastCommittedCommandBufferGeneration = 0;
    if (count == 0) {  // for the order, as above
        writeMapping(Zarn::KernelCommand::copySparseMapping, source->_res.info.resourceID,
                     destination->_res.info.resourceID, {}, __func__);
    } else if (from.hasPageTable()) {
        if (auto* const encoder = mappingEncoder()) {
            encoder->copyTextureMappingsFromTexture(source, destination, operations, count);
        }
    } else {
        for (std::uint64_t i = 0; i < count; ++i) {
            writeMapping(Zarn::KernelCommand::copySparseMapping, source->_res.info.resourceID,
                         destination->_res.info.resourceID,
                         copyOf(source, destination, operations[i]), __func__);
        }
        // The GPU takes the headers of compressed macroblocks along, which are not in the pages.
        const bool isCompressed = from.compressedLevelCount() && into.compressedLevelCount();
        // Needed only when both textures have compressed levels. The kernel records are written
        // first, and mappingEncoder() ends them before the GPU copy is encoded behind them.
        if (auto* const encoder = isCompressed ? mappingEncoder() : nullptr) {
            encoder->copyTextureMappingsFromTexture(source, destination, operations, count);
        }
    }
}

ZarnFenworFamilyCommandBuffer_tlqnext&
ZarnFenworFamilyCommandQueue_tlqnext::mappingCommandBuffer() {
    if (!_mappingCommandBuffer) allocateMappingCommandBuffer();
    return static_cast<ZarnFenworFamilyCommandBuffer_tlqnext&>(*_mappingCommandBuffer);
}

Zarn::SparseMappingEncoder* ZarnFenworFamilyCommandQueue_tlqnext::mappingEncoder() {
    // Kernel records and encoder work share one command buffer. Ending the records here, and the
    // encoder in writeMapping(), keeps both kinds in the order of the calls.
    endTier1MappingCommands();
    return mappingCommandBuffer().internalSparseMappingEncoder();
}

void ZarnFenworFamilyCommandQueue_tlqnext::writeMapping(Zarn::KernelCommand command,
                                                        std::uint32_t source, std::uint32_t texture,
                                                        const Zarn::SparseMapping& mapping,
                                                        const char* method) {
    // Reported under the name of the public method that the application called, before any space
    // is reserved.
    if (mapping.fault) return TLQReportFailure(0, method, "%s", mapping.fault);
    const auto& entries = mapping.entries;
    // Sized by the room that the mapping asks for, while the front counts the entries really
    // present. With room for 4 and 3 entries, the record spans 4, says 3, and the last place is
    // not written here.
    const auto size =
        sizeof(Zarn::SparseMappingCommand) + mapping.room * sizeof(Zarn::SparseMappingEntry);
    const Zarn::SparseMappingCommand front{
        {command, std::uint32_t(size)}, source, texture, std::uint32_t(entries.size())};
    auto& buffer = mappingCommandBuffer();
    // An encoder left open by an earlier GPU mapping has to be closed before a record can follow
    // it in the buffer.
    buffer.commitEncoder();
    auto* const place = Zarn::reserveKernelCommandBufferSpace(buffer, size);
    std::memcpy(place, &front, sizeof front);
    // An empty vector may give a null data(), which memcpy must not get even for zero bytes.
    if (!entries.empty()) {
        std::memcpy(place + sizeof front, entries.data(), entries.size() * sizeof entries[0]);
    }
    // Set for records without entries too, since they count for the order just the same.
    _tier1ResourceMapping = true;
}
