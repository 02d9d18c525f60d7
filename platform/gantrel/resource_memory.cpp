/*
 * Wraps each source of memory in a reference-counted object whose destruction gives the memory
 * back. Arena allocations, reservations and adopted memory all pass through `memoryOf`, which
 * turns a failed allocation into null. Surfaces and scratch memory have classes of their own,
 * since neither is freed through the arena here. The two accept functions only check a request's
 * words and allocate nothing.
 */
#include "platform/gantrel/resource_memory.h"

#include <algorithm>
#include <memory>

#include "platform/gpu/kernel.h"
#include "platform/tellan/tlq_error.h"

using platform::make;
using platform::gpu::arena;

namespace {

/// Memory that the arena knows under a resource identifier of its own.
class ArenaMemory final : public GantrelMemory {
public:
    ArenaMemory(const platform::gpu::Allocation& allocation, GantrelDeallocator deallocator)
        : _allocation(allocation), _deallocator(std::move(deallocator)) {
        gpuAddress = allocation.gpuAddress;
        cpu = allocation.cpu;
        size = allocationSize = allocation.size;
        resourceID = allocation.resourceID;
    }

private:
    // The arena lets go of the range before the deallocator may reuse or release the bytes.
    // Whatever the deallocator has captured lives until the members are destroyed, after this
    // body.
    ~ArenaMemory() override {
        arena().free(_allocation);
        if (!_deallocator) return;
        platform::gpu::KernelQueue::letOthersPlay();
        _deallocator(_allocation.cpu, _allocation.size);
    }

    const platform::gpu::Allocation _allocation;
    const GantrelDeallocator _deallocator;
};

// When the allocation failed, the deallocator is dropped without being called, so a failed
// adoption leaves the memory with the caller.
Ref<GantrelMemory> memoryOf(const platform::gpu::Allocation& allocation,
                            GantrelDeallocator deallocator = {}) {
    if (!allocation) return nullptr;
    return make<ArenaMemory>(allocation, std::move(deallocator));
}

bool accept(bool isWellFormed) {
    if (!isWellFormed) {
        TLQReportFailure(0, "GantrelResource", "The kernel makes no memory for such a request");
    }
    return isWellFormed;
}

}  // namespace

bool GantrelAcceptRequest(const GantrelResourceArgs& args, std::uint64_t length,
                          std::uint16_t word8) {
    return accept(args.word8 == word8 && args.word10 == 1 && args.word12 == 1 && args.word14 == 0 &&
                  args.word16 == 0x1000101 && args.length == length && length != 0);
}

bool GantrelAcceptMarks(const GantrelResourceArgs& args) {
    // Compares with arguments that have nothing but these two members set, so any other nonzero
    // word is refused.
    return accept(args ==
                  GantrelResourceArgs{.flags = args.flags, .metadataBytes = args.metadataBytes});
}

Ref<GantrelMemory> GantrelAllocate(std::uint64_t size, platform::gpu::Zone zone,
                                   std::uint64_t address, std::uint64_t alignment) {
    return memoryOf(arena().allocate(size, zone, address, alignment));
}

namespace {

class ScratchMemory final : public GantrelMemory {
public:
    explicit ScratchMemory(std::uint64_t length) : _bytes(new std::uint8_t[length]()) {
        // The same nonzero address for every such object. `resourceID` stays 0, which residency
        // lists take as unbound and do not add.
        gpuAddress = platform::pageSize;
        cpu = _bytes.get();
        size = allocationSize = length;
    }

private:
    const std::unique_ptr<std::uint8_t[]> _bytes;
};

}  // namespace

Ref<GantrelMemory> GantrelScratchMemory(std::uint64_t size) { return make<ScratchMemory>(size); }

Ref<GantrelMemory> GantrelReserve(std::uint64_t size, std::uint64_t ownBytes) {
    if (ownBytes == 0) return memoryOf(arena().reserve(size));
    const auto own = GantrelAllocate(ownBytes, platform::gpu::Zone::general);
    if (!own) return nullptr;
    // The capture keeps `own` alive until the reserved range has been freed. With a `size` of
    // 0x10000, `own` appears at offset 0x10000, right behind the pages that are mapped later.
    auto memory = memoryOf(arena().reserve(size + own->size),
                           [own](void*, std::uint64_t) { /* which the addresses show */ });
    const bool isDone =
        memory && arena().map(memory->gpuAddress + size, own->gpuAddress, own->size);
    return isDone ? memory : nullptr;
}

Ref<GantrelMemory> GantrelReserveReadOnly(std::uint64_t size) {
    return memoryOf(arena().reserveReadOnly(size));
}

Ref<GantrelMemory> GantrelAliasRanges(const TLQ4BufferRange* ranges, std::uint64_t count,
                                      std::uint64_t size) {
    auto memory = GantrelReserve(size);
    std::uint64_t mapped = 0;
    for (std::uint64_t i = 0; memory && i < count; ++i) {
        const auto [address, length] = ranges[i];
        // `mapped` never exceeds `size`, so the subtraction cannot wrap, as adding a huge `length`
        // could. For a `size` of 0x8000, two ranges of 0x4000 land at offsets 0 and 0x4000; a
        // third nonempty one fails, and returning null drops the whole reservation.
        if (length > size - mapped || !arena().map(memory->gpuAddress + mapped, address, length)) {
            return nullptr;
        }
        mapped += length;
    }
    return mapped == size ? memory : nullptr;
}

Ref<GantrelMemory> GantrelAdopt(void* pointer, std::uint64_t length,
                                GantrelDeallocator deallocator) {
    return memoryOf(arena().adoptClient(pointer, length), std::move(deallocator));
}

namespace {

class SurfaceMemory final : public GantrelMemory {
public:
    SurfaceMemory(Panesh* surface, std::uint64_t offset, std::uint64_t length) : _surface(surface) {
        const auto& memory = surface->memory();
        gpuAddress = memory.gpuAddress + offset;
        cpu = memory.cpu + offset;
        size = length;
        allocationSize = memory.size;
        resourceID = memory.resourceID;
    }

private:
    // Keeps the surface, and so the addresses copied from it, alive as long as this run.
    const Ref<Panesh> _surface;
};

}  // namespace

Ref<GantrelMemory> GantrelSurfaceMemory(Panesh* surface, std::uint64_t offset, std::uint64_t size) {
    const auto whole = surface->memory().size;
    // Checked first, so that `whole - offset` cannot wrap. With 0xC000 of 0x10000 bytes skipped,
    // the default size is cut to 0x4000; an offset equal to `whole` gives an empty run.
    if (offset > whole) return nullptr;
    return make<SurfaceMemory>(surface, offset, std::min(size, whole - offset));
}
