/*
 * Hands ended command buffers, event commands and changes of sparse mappings to a kernel queue, in
 * the order in which they have to take effect. In version 4, commit and the commands without a
 * command buffer first submit the pending mapping command buffer, so later work finds its pages.
 * Two locks guard the shared state: _mappingLock the pending mappings, their error and the record
 * of the last commit, _residencyLock the list of residency sets. Submitting mappings takes the
 * second while holding the first, so code that holds _residencyLock must not ask for _mappingLock.
 */
#include "platform/gantrel/command_queue.h"

#include <algorithm>
#include <span>
#include <utility>

#include "platform/gantrel/device.h"
#include "platform/gantrel/resource.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/event.h"
#include "platform/runtime/within.h"

// --- Both versions -----------------------------------------------------------------------------

GantrelTellanCommandQueueBase::GantrelTellanCommandQueueBase() = default;

// _device is set only in an initWithDevice that also counted the queue, so the two counts pair up.
// Members are destroyed after this body, so _keptDevice still stands during the call.
GantrelTellanCommandQueueBase::~GantrelTellanCommandQueueBase() {
    if (_device) _device->_decrementCommandQueueCount();
}

bool GantrelTellanCommandQueueBase::initWithDevice(GantrelTellanDevice* device,
                                                   TLQCommandQueueDescriptor*,
                                                   const Zarn::CommandQueueArgs& args) {
    if (!device) return false;
    _device = device;
    _device->_incrementCommandQueueCount();
    _kernelQueue = platform::make<platform::gpu::KernelQueue>(
        args.flags.get<Zarn::QueueFlags::CrossQueueHazardTracking>() != 0);
    return true;
}

// Needs initWithDevice before it; until then _device is null.
void GantrelTellanCommandQueueBase::keepDevice() { _keptDevice.keep(_device); }

// --- Classic API -------------------------------------------------------------------------------

void GantrelTellanCommandQueue::setLabel(const std::string& label) { _label = label; }

// Priorities are accepted and ignored, here and in the overload with an offset; the caller is told
// that it worked.
bool GantrelTellanCommandQueue::setGPUPriority(std::uint64_t) { return true; }

bool GantrelTellanCommandQueue::setGPUPriority(std::uint64_t, std::uint16_t) { return true; }

// --- Version 4 ---------------------------------------------------------------------------------

GantrelTellan4CommandQueue::GantrelTellan4CommandQueue() = default;

GantrelTellan4CommandQueue::~GantrelTellan4CommandQueue() = default;

void GantrelTellan4CommandQueue::commit(GantrelTellan4CommandBuffer* const* buffers,
                                        std::uint64_t count) {
    commit(buffers, count, nullptr);
}

void GantrelTellan4CommandQueue::commit(GantrelTellan4CommandBuffer* const* buffers,
                                        std::uint64_t count, platform::Object* options) {
    // The feedback holds a reference to the options, and this local one keeps it until _commit has
    // returned.
    const auto feedback = preCommit(buffers, count, options);
    _commit(buffers, count, feedback.get());
}

Ref<platform::Object> GantrelTellan4CommandQueue::preCommit(GantrelTellan4CommandBuffer* const*,
                                                            std::uint64_t,
                                                            platform::Object* options) {
    return platform::make<GantrelTellan4CommitFeedback>(options);
}

bool GantrelTellan4CommandQueue::_commit(GantrelTellan4CommandBuffer* const* buffers,
                                         std::uint64_t count, platform::Object*) {
    // Checked for the whole list before anything is submitted: if the second of three buffers was
    // never begun, the first is not submitted either. An empty list passes, and still sends the
    // pending mappings.
    const bool begun = std::all_of(buffers, buffers + count, [](const auto* buffer) {
        return buffer->commandBufferStorage() != nullptr;
    });
    if (!begun) {
        TLQReportFailure(0, __func__, "A command buffer that was never begun");
        return false;
    }
    submitMappings();
    // An empty commit has no buffer to carry the error, so the error stays for the next one. The
    // exchange hands it to one commit only, but to each buffer of that commit.
    if (count != 0) {
        std::lock_guard guard(_mappingLock);  // others may commit, too
        const auto lost = std::exchange(_lostMappings, nullptr);
        if (lost) std::for_each_n(buffers, count, [&](auto* buffer) { buffer->setError(lost); });
    }
    // Runs without the mapping lock; submit takes the residency lock for each buffer in turn.
    std::for_each_n(buffers, count, [this](auto* buffer) { submit(*buffer); });
    if (count != 0) {
        std::lock_guard guard(_mappingLock);
        _lastCommittedCommandBuffer = buffers[count - 1];
        // Counts commits, not buffers: a list of three raises it by one.
        ++_lastCommittedCommandBufferGeneration;
    }
    return true;
}

void GantrelTellan4CommandQueue::submit(GantrelTellan4CommandBuffer& buffer) {
    GantrelCommandQueueCommandBufferArgs args{};
    buffer.fillCommandBufferArgs(args);
    constexpr bool isVersion4 = true;
    // Held through the submission, so that a set added or removed by another thread cannot change
    // the list while it is read.
    std::lock_guard guard(_residencyLock);
    buffer.submit(*_kernelQueue, args, isVersion4, _residencySets);
}

// For callers that do not hold the mapping lock. Those that do call submitMappingCommandBuffer
// directly.
void GantrelTellan4CommandQueue::submitMappings() {
    std::lock_guard guard(_mappingLock);
    submitMappingCommandBuffer();
}

void GantrelTellan4CommandQueue::submitMappingCommandBuffer() {
    if (!_mappingCommandBuffer) return;
    _tier1ResourceMapping = false;
    _mappingCommandBuffer->commitEncoder();
    _mappingCommandBuffer->endCommandBuffer();
    // Read before the command buffer is let go below. Without a new error, an earlier one that no
    // commit has collected yet stays in place. The commands are submitted in either case.
    if (const auto error = _mappingCommandBuffer->error()) _lostMappings = error;
    submit(*_mappingCommandBuffer);
    _mappingCommandBuffer = nullptr;
}

void GantrelTellan4CommandQueue::allocateMappingCommandBuffer() {
    // Replaces whatever is pending without submitting it, so call this only when
    // _mappingCommandBuffer is null, and with the mapping lock held.
    _mappingCommandBuffer = _device->newCommandBuffer();
    const auto allocator = _device->newDevicePoolAliasedCommandAllocator();
    allocator->setShelf(*_mappingMemory);
    _mappingCommandBuffer->beginCommandBufferWithAllocator(allocator.get());
}

void GantrelTellan4CommandQueue::endTier1MappingCommands() {
    // The caller holds the mapping lock. Without a tier-1 run the pending command buffer stays
    // open for more mappings.
    if (_tier1ResourceMapping) submitMappingCommandBuffer();
}

namespace {

template <class Record>
void append(std::vector<std::uint8_t>& bytes, const Record& record) {
    // Copies the record byte for byte, padding included, so it must be a plain structure without
    // pointers to own.
    const auto* const start = reinterpret_cast<const std::uint8_t*>(&record);
    bytes.insert(bytes.end(), start, start + sizeof record);
}

}  // namespace

/// Whoever waits for an event may use what was mapped before it.
void GantrelTellan4CommandQueue::submitEvent(
    GantrelTellanEvent* event, std::uint32_t code,
    const GantrelKernelCommandSignalOrWaitEventArgs& args) {
    std::vector<std::uint8_t> command;
    append(command,
           Zarn::EventCommand{{Zarn::KernelCommand(code), sizeof(Zarn::EventCommand)}, args});
    submitAlone(std::move(command), {Ref<platform::Object>(event)});
}

void GantrelTellan4CommandQueue::submitAlone(std::vector<std::uint8_t> bytes,
                                             std::vector<Ref<platform::Object>> users) {
    submitMappings();
    // The submission only views these bytes. On the heap and shared with the completed callback,
    // they keep their address while the submission is moved, and live as long as that callback
    // does.
    const auto command = std::make_shared<std::vector<std::uint8_t>>(std::move(bytes));
    platform::gpu::Submission submission;
    submission.commands = *command;
    submission.over = [](const auto& faults) {
        for (const auto& fault : faults) {
            TLQReportFailure(0, "GantrelTellan4CommandQueue", "%s", fault.c_str());
        }
    };
    submission.completed = [command, users = std::move(users)] { /* which stay until now */ };
    _kernelQueue->submit(std::move(submission));
}

void GantrelTellan4CommandQueue::signalEvent(GantrelTellanEvent* event, std::uint64_t value) {
    if (!event) return TLQReportFailure(0, __func__, "There is no event");
    GantrelKernelCommandSignalOrWaitEventArgs args{};
    // submitEvent takes args by reference, so it sees what the encoding call filled in, whichever
    // argument is evaluated first.
    submitEvent(event, event->_encodeGantrelKernelSignalEventCommandArgs(&args, value), args);
}

void GantrelTellan4CommandQueue::waitForEvent(GantrelTellanEvent* event, std::uint64_t value) {
    if (!event) return TLQReportFailure(0, __func__, "There is no event");
    GantrelKernelCommandSignalOrWaitEventArgs args{};
    submitEvent(event,
                event->_encodeGantrelKernelWaitEventCommandArgs(&args, value,
                                                                platform::gpu::Event::noTimeout),
                args);
}

void GantrelTellan4CommandQueue::addResidencySet(GantrelTellanResidencySet* residencySet) {
    if (!residencySet) return;
    std::lock_guard guard(_residencyLock);
    const auto known = std::find(_residencySets.begin(), _residencySets.end(), residencySet);
    if (known == _residencySets.end()) _residencySets.emplace_back(residencySet);
}

void GantrelTellan4CommandQueue::removeResidencySet(GantrelTellanResidencySet* residencySet) {
    const Ref kept(residencySet);  // the queue may have the last reference
    // Taken after kept and therefore released before it: if that was the last reference, the set
    // is destroyed outside the lock.
    std::lock_guard guard(_residencyLock);
    std::erase(_residencySets, residencySet);
}

void GantrelTellan4CommandQueue::addInternalResidencySet(GantrelTellanResidencySet* residencySet) {
    addResidencySet(residencySet);
}

namespace {

bool hasPages(const GantrelTellanResource& resource, std::uint64_t pageSize, std::uint64_t first,
              std::uint64_t count) {
    // Only whole pages count: 100 KiB with pages of 64 KiB make one page.
    return platform::isWithin(first, count, resource.allocatedSize() / pageSize);
}

}  // namespace

void GantrelTellan4CommandQueue::updateBufferMappings(GantrelTellanBuffer* buffer, _TLQHeap* from,
                                                      const TLQ4BufferMappingOperation* operations,
                                                      std::uint64_t count) {
    if (!buffer) return TLQReportFailure(0, __func__, "There is no buffer");
    // Stays null without a heap or with one of another class. Unmapping works all the same; only
    // operations that map need it.
    const auto* const heap = dynamic_cast<GantrelTellanHeap*>(from);
    const auto page =
        _device->sparseTileSizeInBytesForSparsePageSize(buffer->placementSparsePageSize());
    std::vector<Zarn::SparseMappingEntry> entries;
    for (const auto& [mode, first, length, heapFirst] : std::span(operations, count)) {
        const bool maps = mode == TLQSparseMappingModeMap;
        // An operation that does not fit is reported and left out, while the others still go into
        // the command. One of length zero is dropped silently.
        if (!hasPages(*buffer, page, first, length) ||
            (maps && !(heap && hasPages(*heap->_resource, page, heapFirst, length)))) {
            TLQReportFailure(0, __func__, "Pages outside the buffer or the heap");
        } else if (length != 0) {
            // Operations count in sparse pages, the kernel's entries in platform pages. If a
            // sparse page has 64 KiB and a platform page 16 KiB, three pages become 12 tiles.
            const auto tiles = [&](std::uint64_t pages) {
                return std::uint32_t(pages * (page / platform::pageSize));
            };
            entries.push_back({maps, {}, tiles(maps ? heapFirst : 0), tiles(length), tiles(first)});
        }
    }
    // Without any, too: whoever waits for this also waits for what was committed before.
    using Command = Zarn::SparseMappingCommand;
    std::vector<std::uint8_t> command;
    // The size in the header covers the entries too, which have to follow the command without a
    // gap.
    append(command, Command{{Zarn::KernelCommand::updateSparseMapping,
                             std::uint32_t(sizeof(Command) + entries.size() * sizeof entries[0])},
                            heap ? heap->_resource->_res.info.resourceID : 0,
                            buffer->_res.info.resourceID,
                            std::uint32_t(entries.size())});
    for (const auto& entry : entries) append(command, entry);
    // Both memories are kept until the command is done, even if the application drops the buffer
    // or the heap right after this call.
    submitAlone(std::move(command), {buffer->memory(), heap ? heap->_resource->memory() : nullptr});
}
