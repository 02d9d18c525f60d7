#include "platform/gantrel/command_queue.h"

#include <algorithm>
#include <span>

#include "platform/gantrel/device.h"
#include "platform/gantrel/resource.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/event.h"
#include "platform/runtime/within.h"

// --- Both versions -----------------------------------------------------------------------------

GantrelTellanCommandQueueBase::GantrelTellanCommandQueueBase() = default;

GantrelTellanCommandQueueBase::~GantrelTellanCommandQueueBase() {
    if (_device) _device->_decrementCommandQueueCount();
}

bool GantrelTellanCommandQueueBase::initWithDevice(GantrelTellanDevice* device,
                                                   TLQCommandQueueDescriptor*,
                                                   const Zarn::CommandQueueArgs&) {
    if (!device) return false;
    _device = device;
    _device->_incrementCommandQueueCount();
    _kernelQueue = platform::make<platform::gpu::KernelQueue>();
    return true;
}

void GantrelTellanCommandQueueBase::keepDevice() { _keptDevice.keep(_device); }

// --- Classic API -------------------------------------------------------------------------------

void GantrelTellanCommandQueue::setLabel(const std::string& label) { _label = label; }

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
    const bool begun = std::all_of(buffers, buffers + count, [](const auto* buffer) {
        return buffer->commandBufferStorage() != nullptr;
    });
    if (!begun) {
        TLQReportFailure(0, __func__, "A command buffer that was never begun");
        return false;
    }
    submitMappings();
    std::for_each_n(buffers, count, [this](auto* buffer) { submit(*buffer); });
    if (count != 0) {
        _lastCommittedCommandBuffer = buffers[count - 1];
        ++_lastCommittedCommandBufferGeneration;
    }
    return true;
}

void GantrelTellan4CommandQueue::submit(GantrelTellan4CommandBuffer& buffer) {
    GantrelCommandQueueCommandBufferArgs args{};
    buffer.fillCommandBufferArgs(args);
    constexpr bool everyRecordIsFirst = true;
    std::lock_guard guard(_residencyLock);
    buffer.submit(*_kernelQueue, args, everyRecordIsFirst, _residencySets);
}

void GantrelTellan4CommandQueue::submitMappings() {
    std::lock_guard guard(_mappingLock);
    if (!_mappingCommandBuffer) return;
    endTier1MappingCommands();
    _mappingCommandBuffer->commitEncoder();
    _mappingCommandBuffer->endCommandBuffer();
    submit(*_mappingCommandBuffer);
    _mappingCommandBuffer = nullptr;
}

void GantrelTellan4CommandQueue::allocateMappingCommandBuffer() {
    _mappingCommandBuffer = _device->newCommandBuffer();
    _mappingCommandBuffer->beginCommandBufferWithAllocator(_device->newCommandAllocator().get());
}

void GantrelTellan4CommandQueue::endTier1MappingCommands() { _tier1ResourceMapping = false; }

/// An event command needs no command buffer: it travels alone. Whoever waits for it may use what
/// was mapped before.
void GantrelTellan4CommandQueue::submitEvent(
    GantrelTellanEvent* event, std::uint32_t code,
    const GantrelKernelCommandSignalOrWaitEventArgs& args) {
    submitMappings();
    const auto command = std::make_shared<Zarn::EventCommand>(
        Zarn::EventCommand{{Zarn::KernelCommand(code), sizeof(Zarn::EventCommand)}, args});
    platform::gpu::Submission submission;
    submission.commands = {reinterpret_cast<const std::uint8_t*>(command.get()), sizeof *command};
    submission.completed = [command, event = Ref(event)](const auto& faults) {
        for (const auto& fault : faults) {
            TLQReportFailure(0, "GantrelTellan4CommandQueue", "%s", fault.c_str());
        }
    };
    _kernelQueue->submit(std::move(submission));
}

void GantrelTellan4CommandQueue::signalEvent(GantrelTellanEvent* event, std::uint64_t value) {
    if (!event) return TLQReportFailure(0, __func__, "There is no event");
    GantrelKernelCommandSignalOrWaitEventArgs args{};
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
    std::lock_guard guard(_residencyLock);
    std::erase(_residencySets, residencySet);
}

void GantrelTellan4CommandQueue::addInternalResidencySet(GantrelTellanResidencySet* residencySet) {
    addResidencySet(residencySet);
}

namespace {

/// Where a run of sparse pages begins; 0, which nothing can be mapped to, unless it lies in the
/// resource.
std::uint64_t addressOfPages(const GantrelTellanResource& resource, std::uint64_t pageSize,
                             std::uint64_t first, std::uint64_t count) {
    const auto pages = resource.allocatedSize() / pageSize;
    return platform::isWithin(first, count, pages) ? resource._res.baseAddress + first * pageSize
                                                   : 0;
}

}  // namespace

void GantrelTellan4CommandQueue::updateBufferMappings(GantrelTellanBuffer* buffer,
                                                      GantrelTellanHeap* heap,
                                                      const TLQ4BufferMappingOperation* operations,
                                                      std::uint64_t count) {
    if (!buffer) return TLQReportFailure(0, __func__, "There is no buffer");
    const auto page =
        _device->sparseTileSizeInBytesForSparsePageSize(buffer->placementSparsePageSize());
    auto& arena = platform::gpu::arena();
    for (const auto& [mode, first, length, heapFirst] : std::span(operations, count)) {
        if (length == 0) continue;
        const auto place = addressOfPages(*buffer, page, first, length);
        const bool done =
            mode == TLQSparseMappingModeUnmap
                ? arena.unmap(place, length * page)
                : heap &&
                      arena.map(place, addressOfPages(*heap->_resource, page, heapFirst, length),
                                length * page);
        if (!done) TLQReportFailure(0, __func__, "Pages outside the buffer or the heap");
    }
}
