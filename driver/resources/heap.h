/// Driver heaps: small pieces of GPU memory for what the driver keeps for itself, such as compiled
/// code and state-load programs. Any thread may allocate and free; the work of a heap runs on its
/// own serial queue.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "platform/gantrel/resource.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/work_queue.h"

namespace Zarn {

struct HeapConfiguration {
    const char* label;
    std::uint64_t flags;       ///< of its memory
    std::uint32_t guardBytes;  ///< at the end of each chunk, never handed out
    std::uint32_t headerBytes;
};

class Heap {
public:
    struct Chunk;

    /// A piece of a chunk; empty without one.
    struct Allocation {
        std::uint64_t gpuAddress = 0;
        std::uint8_t* cpuAddress = nullptr;
        std::uint64_t size = 0;
        Chunk* chunk = nullptr;
        Heap* heap = nullptr;

        explicit operator bool() const { return chunk != nullptr; }
    };

    /// Its chunks are in the set, if any.
    Heap(GantrelTellanDevice& device, const HeapConfiguration& configuration,
         GantrelTellanResidencySet* resident = nullptr);
    ~Heap();

    /// Never fails: without memory the process ends. `resource` answers the chunk's resource.
    Allocation allocateImpl(std::uint64_t size, GantrelTellanResource** resource = nullptr);
    void deallocateImpl(const Allocation& allocation);
    /// Releases the chunks in which nothing is allocated.
    void shrink();

    std::uint64_t chunkCount() const;

private:
    Chunk& addChunk(std::uint64_t blockBytes);

    GantrelTellanDevice& _device;
    const HeapConfiguration _configuration;
    GantrelTellanResidencySet* const _resident;
    const Ref<platform::WorkQueue> _queue;
    std::uint64_t _chunkBytes = 64 << 10;
    std::unique_ptr<Chunk> _first;
};

/// Memory as the GPU and the CPU see it.
struct BufferView {
    std::uint64_t gpuAddress = 0;
    std::uint8_t* cpuAddress = nullptr;
    std::uint64_t size = 0;
};

/// A piece of a heap that goes back when this object does.
class HeapBuffer {
public:
    HeapBuffer() = default;
    HeapBuffer(Heap& heap, std::uint64_t size) : _memory(heap.allocateImpl(size, &_resource)) {}
    HeapBuffer(HeapBuffer&& other) noexcept { *this = std::move(other); }
    HeapBuffer& operator=(HeapBuffer&& other) noexcept {
        std::swap(_memory, other._memory);
        std::swap(_resource, other._resource);
        return *this;
    }
    ~HeapBuffer() {
        if (_memory) _memory.heap->deallocateImpl(_memory);
    }

    explicit operator bool() const { return bool(_memory); }
    BufferView view() const { return {_memory.gpuAddress, _memory.cpuAddress, _memory.size}; }
    std::uint64_t gpuAddress() const { return _memory.gpuAddress; }
    std::uint8_t* cpuAddress() const { return _memory.cpuAddress; }
    std::uint64_t size() const { return _memory.size; }
    /// Must be resident while the GPU uses the memory.
    GantrelTellanResource* resource() const { return _resource; }

private:
    GantrelTellanResource* _resource = nullptr;  // set while `_memory` is made
    Heap::Allocation _memory;
};

/// The four heaps of a device.
struct HeapSet {
    explicit HeapSet(GantrelTellanDevice& device);

    void shrink();

    /// What the GPU finds by itself, however new it is: every record lists the set, which has the
    /// last two heaps and the index pools.
    const Ref<GantrelTellanResidencySet> resident;

    Heap generic, code, indirectGeneric, indirectCode;
};

}  // namespace Zarn
