/*
 * Backs ranges of one sparse buffer with memory from placement heaps. Arrays first claim addresses
 * through addPages; the first mapPages call then sizes the buffer by their sum, so a later claim
 * would lie beyond its end. Under the lock, mapPages places its runs in the current heap or a new
 * one and hands the mappings to a queue, which flushMappings and waitForMapping submit.
 */
#include "driver/resources/sparse_heap.h"

#include <algorithm>
#include <vector>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/heap.h"

namespace Zarn {
namespace {

constexpr std::uint64_t pageSizeCode = TLQSparsePageSize256;

}  // namespace

std::uint64_t SparseHeap::addPages(std::uint64_t count) {
    return std::exchange(_pageCount, _pageCount + count);
}

// Runs under the lock of mapPages. `_buffer` is set last and marks the work as done, so after a
// failure the next call starts over.
bool SparseHeap::setupDeferred() {
    if (_buffer) return true;
    auto buffer = platform::make<ZarnBuffer>();
    if (!buffer->initSparseInternalBufferWithDevice(&_device, _pageCount * pageBytes, pageSizeCode,
                                                    ZarnBuffer::indexPoolType)) {
        return false;
    }
    auto& resident = *_device.impl()->heaps->resident;
    resident.addAllocation(buffer.get());
    _queue = std::make_unique<InternalSparseQueue>(_device);
    _queue->addInternalResidencySet(resident);
    _buffer = std::move(buffer);
    return true;
}

std::uint8_t* SparseHeap::mapPages(std::span<const PageRun> runs) {
    constexpr std::uint64_t smallestSource = 16, largestSource = 128;
    std::uint64_t count = 0;
    for (const auto& run : runs) count += run.count;
    std::lock_guard lock(_lock);
    if (!setupDeferred()) return nullptr;
    if (count > largestSource) {
        auto whole = newSource(count);
        return mapFrom(whole, runs);
    }
    // The runs of one call must lie together, because the caller gets a single pointer. What is
    // left of a heap that is too small is therefore given up. With small requests, heaps grow from
    // 16 pages to 32, 64 and then 128.
    if (_current.freePages < count) {
        auto next = newSource(
            std::max(count, std::clamp(2 * _current.pageCount, smallestSource, largestSource)));
        if (!next.heap) return nullptr;
        _current = std::move(next);
    }
    return mapFrom(_current, runs);
}

SparseHeap::Source SparseHeap::newSource(std::uint64_t pageCount) {
    TLQHeapDescriptor descriptor;
    descriptor.size = pageCount * pageBytes;
    descriptor.type = TLQHeapTypePlacement;
    descriptor.maxCompatiblePlacementSparsePageSize = pageSizeCode;
    auto heap = platform::make<ZarnFenworFamilyHeap>();
    if (!heap->initWithDevice(&_device, &descriptor)) return {};
    auto& resident = *_device.impl()->heaps->resident;
    resident.addAllocation(heap.get());
    resident.commit();
    return {std::move(heap), pageCount, pageCount};
}

std::uint8_t* SparseHeap::mapFrom(Source& source, std::span<const PageRun> runs) {
    if (!source.heap) return nullptr;
    const auto first = source.pageCount - source.freePages;
    std::vector<InternalSparseQueue::MapRegionInfo> regions;
    for (const auto& run : runs) {
        // Free pages are at the end, so the next one has the number of those in use as its index:
        // with 16 pages and 13 free, it is 3.
        regions.push_back({source.pageCount - source.freePages, run.first, run.count});
        source.freePages -= run.count;
    }
    _queue->updateMappings(*_buffer, *source.heap, regions);
    return source.heap->_resource->virtualAddress() + first * pageBytes;
}

void SparseHeap::flushMappings() {
    // First: whoever maps pages meanwhile either finds it set, or is waited for here.
    if (!_isInUse) _isInUse = true;
    if (_queue) _queue->flushAndSubmitAllMappings();
}

void SparseHeap::waitForMapping(std::uint64_t mapping) {
    if (_isInUse && !hasPassed(mapping)) _queue->flushAndSubmitAllMappings();
}

void SparseHeap::letPagesSettle() {
    constexpr std::uint32_t firstProcess = 1;
    if (_queue && platform::ForkGate::process() != firstProcess) {
        _queue->flushAndSubmitAllMappings();
    }
}

}  // namespace Zarn
