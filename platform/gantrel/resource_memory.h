/// Where the memory of a resource comes from, and where it goes back to: the arena, an
/// application's memory, a surface, a heap; `primary_memory.h` has pieces of a shared primary
/// buffer. Only the classes of resources use this.
#pragma once

#include <cstdint>
#include <functional>

#include "platform/gantrel/resource_record.h"
#include "platform/gpu/arena.h"
#include "platform/panesh/panesh.h"
#include "platform/runtime/object.h"
#include "platform/runtime/settings.h"
#include "platform/tellan/tlq_types.h"

/// A run of bytes that the GPU sees. Whoever holds it keeps it; the last one gives it back.
class GantrelMemory : public platform::Object {
public:
    std::uint64_t gpuAddress = 0;
    std::uint8_t* cpu = nullptr;
    std::uint64_t size = 0;            ///< of this run
    std::uint64_t allocationSize = 0;  ///< of the allocation that it lies in
    std::uint32_t resourceID = 0;      ///< of that allocation
    std::uint64_t primaryAddress = 0;  ///< of the primary buffer that it is cut from, or 0
};

using GantrelDeallocator = std::function<void(void* pointer, std::uint64_t length)>;

/// Whether the kernel makes `length` bytes of memory for such a request. It reports what it
/// refuses. Only pools have another `word8`.
bool GantrelAcceptRequest(const GantrelResourceArgs& args, std::uint64_t length,
                          std::uint16_t word8 = 1);
/// The same for memory whose length it learns elsewhere.
bool GantrelAcceptMarks(const GantrelResourceArgs& args);

/// Zeroed memory of its own, or none. `address` 0: anywhere in the zone.
Ref<GantrelMemory> GantrelAllocate(std::uint64_t size, platform::gpu::Zone zone,
                                   std::uint64_t address = 0, std::uint64_t alignment = 1);
/// For commands that are lost, since the GPU has no memory left: zeroed memory that only the CPU
/// knows. It has no resource identifier; its GPU address is good for nothing but to be written
/// down.
Ref<GantrelMemory> GantrelScratchMemory(std::uint64_t size);
/// Addresses whose pages are mapped later. Behind them, `ownBytes` have memory from the start.
Ref<GantrelMemory> GantrelReserve(std::uint64_t size, std::uint64_t ownBytes = 0);
/// The same for pages that the GPU only reads.
Ref<GantrelMemory> GantrelReserveReadOnly(std::uint64_t size);
/// Whole pages of other allocations, one range after the other, seen at addresses of their own.
/// None unless they are `size` bytes.
Ref<GantrelMemory> GantrelAliasRanges(const TLQ4BufferRange* ranges, std::uint64_t count,
                                      std::uint64_t size);
/// Memory of the application; `deallocator` runs when the last resource over it is gone.
Ref<GantrelMemory> GantrelAdopt(void* pointer, std::uint64_t length,
                                GantrelDeallocator deallocator);

/// A shared surface, or `size` bytes of it from `offset` on.
Ref<GantrelMemory> GantrelSurfaceMemory(Panesh* surface, std::uint64_t offset = 0,
                                        std::uint64_t size = ~0ull);
