/*
 * Cuts small allocations out of large GPU resources. An allocation runs on the heap's serial
 * queue, takes a block from the first chunk that has one large enough, and adds a chunk only when
 * none has. The block's offset in the CPU mapping gives its GPU address. Freed blocks return to
 * the lists of their own chunk, and memory leaves the heap only when shrink() or the destructor
 * releases whole chunks.
 */
#include "driver/resources/heap.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "driver/common/bits.h"
#include "driver/common/signpost.h"
#include "platform/gantrel/device.h"
#include "platform/runtime/log.h"

namespace Zarn {
namespace {

// Sizes from 64 to 2048 bytes have a class each, in steps of one unit. More than 32 classes would
// not fit the bits of Chunk::filledClasses.
constexpr std::uint64_t unit = 64, classCount = 32, largestClass = unit * classCount;

/// At the start of a free block; an allocated one keeps the size.
struct Block {
    // Counts the header too. deallocateImpl() finds it just below the payload, so nobody may write
    // below an allocation's cpuAddress.
    std::uint64_t size;
    Block* next;
};

// What the kernel is told about their memory.
constexpr std::uint64_t genericFlags = 0x1808000000, codeFlags = 0x1838000000;

// HeapSet picks these by position, so the order must match its constructor. Blocks start at
// multiples of 64 from the start of a chunk: a header of 64 keeps code at such a multiple, one of
// 32 puts data halfway between two.
constexpr HeapConfiguration configurations[] = {
    {"generic heap", genericFlags, 0, 32},
    {"code heap", codeFlags, 64, 64},
    {"generic heap of indirect command buffers", genericFlags, 0, 32},
    {"code heap of indirect command buffers", codeFlags, 64, 64},
};

void emitZarnHeapResourceInfoSignpost(const char* action, GantrelTellanResource& resource) {
    constexpr auto category = SignpostCategory::TellanResourceInfo;
    if (!signpostsEnabled(category)) return;
    SignpostEvent(category, "Zarn Heap Resource", 7)
        .field("GlobalID", resource._res.globalID)
        .field("Label", resource.label())
        .field("Size", resource.resourceSize())
        .field("ZarnHeapInfoPacked1", GantrelPackedTraceInfo(resource._res))
        .field("ZarnHeapInfoPacked2", 0)
        .field("ObjectPtr", reinterpret_cast<std::uintptr_t>(&resource))
        .tight()
        .field("GPUVA", resource.gpuAddress())
        .tight()
        .field("Action", action)
        .emit();
}

}  // namespace

/// A large resource, cut into blocks of whole units. Blocks never merge; a chunk that is empty
/// again is released whole.
struct Heap::Chunk {
    std::unique_ptr<Chunk> next;
    Ref<GantrelTellanResource> resource;
    // The guard is in neither. When both are equal nothing is allocated, which is what shrink()
    // looks for.
    std::uint64_t wholeBytes = 0, freeBytes = 0;
    std::uint32_t filledClasses = 0;           ///< bit k: there is a free block of class k
    std::array<Block*, classCount> classes{};  ///< class k: blocks of k + 1 units
    Block* large = nullptr;

    void push(Block* block) {
        // A block of 192 bytes goes to class 192 / 64 - 1 = 2. For a large block the index is past
        // the array and stays unused.
        const auto index = block->size / unit - 1;
        auto*& list = block->size > largestClass ? large : classes[index];
        if (block->size <= largestClass) filledClasses |= 1u << index;
        block->next = list;
        list = block;
    }

    /// A free block of at least that many bytes, out of its list: the smallest class that has one,
    /// else the first large one that fits.
    Block* pop(std::uint64_t bytes) {
        if (bytes <= largestClass) {
            // The shift comes before the AND and drops the classes that are too small: 192 bytes
            // clear bits 0 and 1. The header makes `bytes` at least one unit, so the shift count
            // cannot wrap.
            const auto fitting = filledClasses & ~0u << (bytes / unit - 1);
            if (fitting) {
                const auto index = std::countr_zero(fitting);
                auto* block = classes[index];
                classes[index] = block->next;
                // The bit must go with the last block, or a later pop() would take a null one.
                if (!block->next) filledClasses &= ~(1u << index);
                return block;
            }
        }
        for (auto** link = &large; *link; link = &(*link)->next) {
            if ((*link)->size < bytes) continue;
            auto* block = *link;
            *link = block->next;
            return block;
        }
        return nullptr;
    }

    /// Takes `bytes` and leaves the rest of the block free.
    Block* take(std::uint64_t bytes) {
        // Enough free bytes do not promise a fit, since they may be spread over small blocks; too
        // few rule it out without a search.
        if (freeBytes < bytes) return nullptr;
        auto* block = pop(bytes);
        if (!block) return nullptr;
        // Taking 256 bytes of a block of 1024 leaves 768, which go to class 11. The smaller size
        // must be stored, or freeing would give back the rest a second time.
        if (block->size > bytes) {
            auto* rest = reinterpret_cast<Block*>(reinterpret_cast<std::uint8_t*>(block) + bytes);
            rest->size = block->size - bytes;
            push(rest);
            block->size = bytes;
        }
        freeBytes -= bytes;
        return block;
    }
};

// ---- The heap

Heap::Heap(GantrelTellanDevice& device, const HeapConfiguration& configuration,
           GantrelTellanResidencySet* resident)
    : _device(device),
      _configuration(configuration),
      _resident(resident),
      _queue(platform::WorkQueue::serial(configuration.label)) {}

Heap::~Heap() {
    // Released from the front one by one; otherwise each chunk would destroy its successor, in a
    // recursion as deep as the list.
    _queue->sync([&] {
        while (_first) _first = std::move(_first->next);
    });
}

Heap::Allocation Heap::allocateImpl(std::uint64_t size, GantrelTellanResource** resource) {
    Allocation allocation;
    // In a generic heap 100 bytes become 132 with the header and take 192.
    const auto bytes = roundUp(size + _configuration.headerBytes, unit);
    _queue->sync([&] {
        auto* chunk = _first.get();
        auto* block = chunk ? chunk->take(bytes) : nullptr;
        while (chunk && !block) {
            chunk = chunk->next.get();
            block = chunk ? chunk->take(bytes) : nullptr;
        }
        if (!block) {
            // Cannot come back empty: the new chunk is one free block, sized for at least `bytes`.
            chunk = &addChunk(bytes);
            block = chunk->take(bytes);
        }
        auto& memory = *chunk->resource;
        const auto cpu = reinterpret_cast<std::uint8_t*>(block) + _configuration.headerBytes;
        allocation = {memory.gpuAddress() + std::uint64_t(cpu - memory.virtualAddress()), cpu, size,
                      chunk, this};
        if (resource) *resource = &memory;
    });
    return allocation;
}

// Takes an allocation of this heap, once: a second call would count its bytes twice and link the
// block into a list twice.
void Heap::deallocateImpl(const Allocation& allocation) {
    _queue->sync([&] {
        auto* block = reinterpret_cast<Block*>(allocation.cpuAddress - _configuration.headerBytes);
        allocation.chunk->freeBytes += block->size;
        allocation.chunk->push(block);
    });
}

void Heap::shrink() {
    _queue->sync([&] {
        // `link` is the pointer that owns the chunk. After a removal it already holds the
        // successor, so it moves on only past chunks that stay.
        for (auto* link = &_first; *link;) {
            auto& chunk = **link;
            if (chunk.freeBytes != chunk.wholeBytes) {
                link = &chunk.next;
                continue;
            }
            emitZarnHeapResourceInfoSignpost("Destroy", *chunk.resource);
            if (_resident) {
                _resident->removeAllocation(chunk.resource.get());
                _resident->commit();
            }
            *link = std::move(chunk.next);
        }
    });
}

std::uint64_t Heap::chunkCount() const {
    std::uint64_t count = 0;
    _queue->sync([&] {
        for (auto* chunk = _first.get(); chunk; chunk = chunk->next.get()) ++count;
    });
    return count;
}

Heap::Chunk& Heap::addChunk(std::uint64_t blockBytes) {
    constexpr std::uint64_t smallChunk = 4 << 20, largestChunk = 16 << 20, largeUnit = 16384;
    const auto guard = _configuration.guardBytes;
    // Measured against the size before it grows. A first block of 102400 bytes in a generic heap
    // gets a chunk of its own, rounded up to 114688, and _chunkBytes stays as it is.
    const bool large = guard + blockBytes > _chunkBytes;
    if (!large && _first) {
        // Gives 64 KiB, 256 KiB, 1 MiB, 4 MiB, 8 MiB and then 16 MiB. A heap without chunks does
        // not take a step.
        _chunkBytes = std::min(_chunkBytes * (_chunkBytes < smallChunk ? 4 : 2), largestChunk);
    }
    const auto args = GantrelResourceArgs::request(
        large ? roundUp(guard + blockBytes, largeUnit) : _chunkBytes, _configuration.flags);

    auto chunk = std::make_unique<Chunk>();
    chunk->resource = platform::make<GantrelTellanResource>();
    if (!chunk->resource->initWithDevice(&_device, 0, args)) {
        platform::fatal("Failed to allocate heap of size " + std::to_string(blockBytes) +
                        ", reason: failed to create GantrelResourceRef\n");
    }
    chunk->resource->setLabel(
        std::string(guard ? "ZarnHeap with guard" : "ZarnHeap without guard") +
        (large ? " (large)" : ""));
    emitZarnHeapResourceInfoSignpost("Create", *chunk->resource);
    if (_resident) {
        _resident->addAllocation(chunk->resource.get());
        _resident->commit();
    }

    chunk->wholeBytes = chunk->freeBytes = chunk->resource->resourceSize() - guard;
    auto* whole = reinterpret_cast<Block*>(chunk->resource->virtualAddress());
    whole->size = chunk->wholeBytes;
    chunk->push(whole);

    // Appended, so that searches try older chunks first. The chunk itself does not move with its
    // pointer, and the reference stays good.
    auto* last = &_first;
    while (*last) last = &(*last)->next;
    *last = std::move(chunk);
    return **last;
}

namespace {

/// Not one for applications, which would keep the device that has it.
Ref<GantrelTellanResidencySet> newResidencySet(GantrelTellanDevice& device) {
    auto set = device.allocResidencySet();
    set->initWithDevice(&device, nullptr, {});
    return set;
}

}  // namespace

// The set is declared before the heaps, so it exists when the last two take its pointer and is
// destroyed after them. The first two have no set; their users must make the resources resident.
HeapSet::HeapSet(GantrelTellanDevice& device)
    : resident(newResidencySet(device)),
      generic(device, configurations[0]),
      code(device, configurations[1]),
      indirectGeneric(device, configurations[2], resident.get()),
      indirectCode(device, configurations[3], resident.get()) {}

void HeapSet::shrink() {
    for (auto* heap : {&generic, &code, &indirectGeneric, &indirectCode}) heap->shrink();
}

}  // namespace Zarn
