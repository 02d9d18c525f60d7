#include "driver/resources/internal_sparse_queue.h"

#include <utility>

#include "driver/device/fenwor_device.h"
#include "driver/submission/command_queue.h"
#include "platform/runtime/log.h"

namespace Zarn {

InternalSparseQueue::InternalSparseQueue(ZarnFenworFamilyDevice& device)
    : _event(device.newSharedEvent()) {
    const auto queue = platform::make<ZarnFenworFamilyCommandQueue_tlqnext>();
    if (!queue->initWithDevice(&device, nullptr)) {
        platform::fatal("[Zarn] Failed assertion internalSparseQueue\n");
    }
    _queue = queue;
}

void InternalSparseQueue::updateMappings(GantrelTellanBuffer& buffer, GantrelTellanHeap& heap,
                                         std::span<const MapRegionInfo> regions) {
    std::vector<TLQ4BufferMappingOperation> operations;
    for (const auto& region : regions) {
        operations.push_back(
            {TLQSparseMappingModeMap, region.bufferPage, region.pageCount, region.heapOffset});
    }
    std::lock_guard lock(_lock);
    _waiting.push_back({&buffer, &heap, std::move(operations)});
    ++_issued;
}

void InternalSparseQueue::addInternalResidencySet(GantrelTellanResidencySet& set) {
    _queue->addInternalResidencySet(&set);
}

void InternalSparseQueue::flushAndSubmitAllMappings() {
    if (_passed == _issued) return;
    std::lock_guard lock(_flushLock);
    // Mappings may be issued during the wait: those belong to the next flush.
    std::vector<Mapping> mappings;
    std::uint64_t issued;
    {
        std::lock_guard listLock(_lock);
        mappings = std::exchange(_waiting, {});
        issued = _issued;
    }
    if (_passed == issued) return;
    for (const auto& [buffer, heap, operations] : mappings) {
        _queue->updateBufferMappings(buffer.get(), heap.get(), operations.data(),
                                     operations.size());
    }
    constexpr std::uint32_t longestWait = 5000;  // milliseconds
    _queue->signalEvent(_event.get(), ++_eventValue);
    if (_event->waitForGPU(_eventValue, longestWait)) _passed = issued;
}

}  // namespace Zarn
