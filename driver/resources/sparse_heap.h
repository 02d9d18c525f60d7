/// Memory for the arrays of a device's index pools, which never move: programs and records keep
/// their addresses. One very large sparse buffer has addresses for all entries that there may ever
/// be, and its pages get memory when a pool comes to need them. The GPU only reads it.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "driver/resources/internal_sparse_queue.h"
#include "driver/resources/resource_heap.h"
#include "platform/runtime/mutex.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

class SparseHeap {
public:
    static constexpr std::uint64_t pageBytes = 256 << 10;

    explicit SparseHeap(ZarnFenworFamilyDevice& device) : _device(device) {}

    /// Addresses for an array: its first page. Before any page gets memory.
    std::uint64_t addPages(std::uint64_t count);

    struct PageRun {
        std::uint64_t first, count;
    };
    /// Where the CPU finds the memory of the runs, one behind the other; null when there is none,
    /// and nothing has changed.
    std::uint8_t* mapPages(std::span<const PageRun> runs);
    /// For every commit: returns when the GPU can reach all pages that have memory.
    void flushMappings();

    /// Stands for all pages that have memory now.
    std::uint64_t lastMapping() const { return _queue->issued(); }
    bool hasPassed(std::uint64_t mapping) const { return _queue->hasPassed(mapping); }
    /// For new entries there: work that was committed before may wait until they are written.
    /// Returns at once when there was no commit yet.
    void waitForMapping(std::uint64_t mapping);
    /// Before anything is written there. In a forked process, pages get other memory when the GPU
    /// maps them, and what is written meanwhile would be lost.
    void letPagesSettle();

    // Once there is memory.

    std::uint64_t gpuAddress(std::uint64_t page) const {
        return _buffer->gpuAddress() + page * pageBytes;
    }

private:
    /// Pages with memory; those at the end are still free.
    struct Source {
        Ref<ZarnFenworFamilyHeap> heap;
        std::uint64_t pageCount = 0, freePages = 0;
    };
    bool setupDeferred();
    Source newSource(std::uint64_t pageCount);
    std::uint8_t* mapFrom(Source& source, std::span<const PageRun> runs);

    ZarnFenworFamilyDevice& _device;
    std::uint64_t _pageCount = 0;

    platform::Mutex _lock;  ///< of pools that grow side by side
    std::unique_ptr<InternalSparseQueue> _queue;
    Ref<ZarnBuffer> _buffer;
    Source _current;
    std::atomic<bool> _isInUse{false};  ///< something was committed
};

}  // namespace Zarn
