/// Where the memory of a resource comes from, and where it goes back to: the arena, a piece of a
/// shared primary buffer, an application's memory, a surface, a heap. Only the classes of
/// resources use this.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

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
};

using GantrelDeallocator = std::function<void(void* pointer, std::uint64_t length)>;

/// Zeroed memory of its own, or none. `address` 0: anywhere in the zone.
Ref<GantrelMemory> GantrelAllocate(std::uint64_t size, platform::gpu::Zone zone,
                                   std::uint64_t address = 0);
/// Addresses whose pages are mapped later.
Ref<GantrelMemory> GantrelReserve(std::uint64_t size);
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

/// A megabyte from which small buffers are cut, in units that every buffer's alignment fits. A
/// piece is taken first and owned later, by the resource that is made of it.
class GantrelPrimaryMemory final : public platform::Object {
public:
    static constexpr std::uint64_t size = 1 << 20, unit = 256;
    static constexpr std::uint64_t none = ~0ull;

    static Ref<GantrelPrimaryMemory> make();

    /// Offset of a free piece, taken; or `none`.
    std::uint64_t take(std::uint64_t length, std::uint64_t alignment);
    /// Takes the piece at `offset`, if it is free.
    bool takeAt(std::uint64_t offset, std::uint64_t length);
    /// The zeroed memory of a piece that was taken; gives it back in the end.
    Ref<GantrelMemory> own(std::uint64_t offset, std::uint64_t length);
    bool isUnused() const;

    const Ref<GantrelMemory> memory;

private:
    friend class GantrelPrimaryPiece;

    explicit GantrelPrimaryMemory(Ref<GantrelMemory> memory) : memory(std::move(memory)) {}
    void giveBack(std::uint64_t offset, std::uint64_t length);
    /// The first unit of the run that is used, or that is free; its end when there is none.
    std::uint64_t firstUnit(bool used, std::uint64_t first, std::uint64_t end) const;
    void mark(std::uint64_t first, std::uint64_t end, bool used);

    mutable std::mutex _lock;
    std::array<std::uint64_t, size / unit / 64> _used{};
    std::uint64_t _lowestFree = 0;  ///< no unit below it is free
    std::uint64_t _unitsUsed = 0;
};
