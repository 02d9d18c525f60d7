#include "driver/resources/internal_sparse_queue.h"

#include <vector>

#include "platform/gantrel/device.h"
#include "platform/runtime/log.h"

namespace Zarn {
namespace {

Ref<GantrelTellan4CommandQueue> newQueue(GantrelTellanDevice& device) {
    constexpr std::uint64_t everyPartition = 0xFFFFFFFF;
    CommandQueueArgs args{};
    args.flags.set<QueueFlags::Partition>(everyPartition)
        .set<QueueFlags::IOFencingOff>(true)
        .set<QueueFlags::LowLatencySignal>(true)
        .set<QueueFlags::LowLatencyWait>(true);
    auto queue = platform::make<GantrelTellan4CommandQueue>();
    if (!queue->initWithDevice(&device, nullptr, args)) {
        platform::fatal("[Zarn] Failed assertion internalSparseQueue\n");
    }
    return queue;
}

}  // namespace

InternalSparseQueue::InternalSparseQueue(GantrelTellanDevice& device)
    : _queue(newQueue(device)), _event(device.newSharedEvent()) {}

void InternalSparseQueue::updateMappings(GantrelTellanBuffer& buffer, GantrelTellanHeap& heap,
                                         std::span<const MapRegionInfo> regions) {
    std::vector<TLQ4BufferMappingOperation> operations;
    for (const auto& region : regions) {
        operations.push_back(
            {TLQSparseMappingModeMap, region.bufferPage, region.pageCount, region.heapOffset});
    }
    _queue->updateBufferMappings(&buffer, &heap, operations.data(), operations.size());
    ++_issued;
}

void InternalSparseQueue::addInternalResidencySet(GantrelTellanResidencySet& set) {
    _queue->addInternalResidencySet(&set);
}

void InternalSparseQueue::flushAndSubmitAllMappings() {
    if (_passed == _issued) return;
    std::lock_guard lock(_flushLock);
    // Mappings may be issued during the wait: those belong to the next flush.
    const std::uint64_t issued = _issued;
    if (_passed == issued) return;
    constexpr std::uint64_t longestWait = 5000;  // milliseconds
    _queue->signalEvent(_event.get(), ++_eventValue);
    if (_event->waitUntilSignaledValue(_eventValue, longestWait)) _passed = issued;
}

}  // namespace Zarn
