/// The memory of small buffers: many of them share a page, and a primary buffer around it.
#pragma once

#include <array>
#include <cstdint>

#include "platform/gantrel/resource_memory.h"
#include "platform/runtime/short_lock.h"

/// A megabyte from which small buffers are cut, in units that every buffer's alignment fits. A
/// piece is taken first and owned later, by the resource that is made of it. Threads that take from
/// different ones share no cache line.
class alignas(64) GantrelPrimaryMemory final : public platform::Object {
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

    explicit GantrelPrimaryMemory(Ref<GantrelMemory> whole)
        : memory(std::move(whole)),
          _gpuAddress(memory->gpuAddress),
          _cpu(memory->cpu),
          _resourceID(memory->resourceID) {}
    void giveBack(std::uint64_t offset, std::uint64_t length);
    /// The first unit of the run that is used, or that is free; its end when there is none.
    std::uint64_t firstUnit(bool used, std::uint64_t first, std::uint64_t end) const;
    void mark(std::uint64_t first, std::uint64_t end, bool used);

    // What every piece asks for, here rather than beside objects of other threads.
    const std::uint64_t _gpuAddress;
    std::uint8_t* const _cpu;
    const std::uint32_t _resourceID;

    mutable platform::ShortLock _lock;
    std::array<std::uint64_t, size / unit / 64> _used{};
    std::uint64_t _lowestFree = 0;  ///< no unit below it is free
    std::uint64_t _unitsUsed = 0;
};
