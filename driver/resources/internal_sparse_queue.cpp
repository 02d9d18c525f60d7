/*
 * Maps pages of sparse buffers through a command queue of its own and counts the mappings with a
 * shared event. updateMappings() submits one and signals the next value;
 * flushAndSubmitAllMappings() waits for the value issued last. Until a wait shows that the GPU has
 * passed everything, _open holds the mappings, which keeps their buffers and heaps alive and lets
 * them be submitted again.
 */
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
    submit(_open.emplace_back(Mapping{&buffer, &heap, std::move(operations)}));
    signal();
}

void InternalSparseQueue::submit(const Mapping& mapping) {
    const auto& [buffer, heap, operations] = mapping;
    _queue->updateBufferMappings(buffer.get(), heap.get(), operations.data(), operations.size());
}

void InternalSparseQueue::signal() { _queue->signalEvent(_event.get(), ++_issued); }

void InternalSparseQueue::addInternalResidencySet(GantrelTellanResidencySet& set) {
    _queue->addInternalResidencySet(&set);
}

void InternalSparseQueue::flushAndSubmitAllMappings() {
    if (_passed == _issued) return;
    std::unique_lock lock(_lock);
    // What the GPU had still to do when this process was forked off, it does for the parent alone.
    if (_process.takeOver()) {
        for (const auto& mapping : _open) submit(mapping);
        signal();
    }
    // The wait is for this value and without the lock, so other threads can go on mapping
    // meanwhile.
    const std::uint64_t issued = _issued;
    lock.unlock();
    constexpr std::uint32_t longestWait = 5000;  // milliseconds
    if (!_event->waitForGPU(issued, longestWait)) return;
    lock.lock();
    // Another thread may have waited for a later value, and _passed must not go back.
    if (_passed < issued) _passed = issued;
    // If something was issued during the wait, the list stays whole until a later flush.
    if (_passed == _issued) _open.clear();
}

}  // namespace Zarn
