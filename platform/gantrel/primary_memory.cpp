/*
 * Cuts one block of GPU memory into small pieces, with a bitmap that has one bit for each unit of
 * 256 bytes. `take` or `takeAt` marks the units under the lock, `own` wraps them in a piece that
 * keeps the whole block alive, and the destructor of the piece clears the same units through
 * `giveBack`. Units that were taken but never owned therefore stay marked. Callers count in bytes,
 * the bitmap counts in units.
 */
#include "platform/gantrel/primary_memory.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <mutex>

namespace {

constexpr std::uint64_t alignUp(std::uint64_t value, std::uint64_t alignment) {
    return alignment < 2 ? value : (value + alignment - 1) / alignment * alignment;
}

// Even an empty piece gets one unit, so no two pieces share an offset. 256 bytes take one unit,
// 257 take two.
constexpr std::uint64_t unitsOf(std::uint64_t length) {
    constexpr auto unit = GantrelPrimaryMemory::unit;
    return std::max<std::uint64_t>(1, alignUp(length, unit) / unit);
}

}  // namespace

class GantrelPrimaryPiece final : public GantrelMemory {
public:
    GantrelPrimaryPiece(GantrelPrimaryMemory* primary, std::uint64_t offset, std::uint64_t length)
        : _primary(primary) {
        gpuAddress = primary->_gpuAddress + offset;
        cpu = primary->_cpu + offset;
        size = length;
        allocationSize = GantrelPrimaryMemory::size;
        resourceID = primary->_resourceID;
        primaryAddress = primary->_gpuAddress;
    }

private:
    // Length and offset must be those that were taken, so that exactly the same units are cleared.
    ~GantrelPrimaryPiece() override { _primary->giveBack(gpuAddress - primaryAddress, size); }

    const Ref<GantrelPrimaryMemory> _primary;
};

Ref<GantrelPrimaryMemory> GantrelPrimaryMemory::make() {
    auto memory = GantrelAllocate(size, platform::gpu::Zone::general);
    if (!memory) return nullptr;
    return Ref<GantrelPrimaryMemory>::adopt(new GantrelPrimaryMemory(std::move(memory)));
}

std::uint64_t GantrelPrimaryMemory::take(std::uint64_t length, std::uint64_t alignment) {
    const auto units = unitsOf(length);
    const auto step = std::max<std::uint64_t>(1, alignment / unit);
    constexpr auto end = size / unit;
    std::lock_guard lock(_lock);
    // Besides giving up early, this bounds `units`, so that `first + units` below cannot overflow.
    if (units > end - _unitsUsed) return none;
    // The lowest place: what was used last is still in the cache.
    _lowestFree = firstUnit(false, _lowestFree, end);
    for (auto first = alignUp(_lowestFree, step); first + units <= end;) {
        const auto used = firstUnit(true, first, first + units);
        if (used == first + units) {
            mark(first, used, true);
            return first * unit;
        }
        // Skips the whole used run. With units 5 and 6 used and a step of 4, the next free unit is
        // 7 and the search goes on at 8.
        first = alignUp(firstUnit(false, used, end), step);
    }
    return none;
}

bool GantrelPrimaryMemory::takeAt(std::uint64_t offset, std::uint64_t length) {
    // The offset is checked first, so that `size - offset` cannot wrap.
    if (offset % unit || offset >= size || length > size - offset) return false;
    const auto first = offset / unit, end = first + unitsOf(length);
    std::lock_guard lock(_lock);
    if (firstUnit(true, first, end) != end) return false;
    mark(first, end, true);
    return true;
}

Ref<GantrelMemory> GantrelPrimaryMemory::own(std::uint64_t offset, std::uint64_t length) {
    auto piece = platform::make<GantrelPrimaryPiece>(this, offset, length);
    std::memset(piece->cpu, 0, length);
    return piece;
}

bool GantrelPrimaryMemory::isUnused() const {
    std::lock_guard lock(_lock);
    return _unitsUsed == 0;
}

void GantrelPrimaryMemory::giveBack(std::uint64_t offset, std::uint64_t length) {
    const auto first = offset / unit;
    std::lock_guard lock(_lock);
    mark(first, first + unitsOf(length), false);
    // Keeps the rule that no unit below `_lowestFree` is free, where `take` begins.
    _lowestFree = std::min(_lowestFree, first);
}

std::uint64_t GantrelPrimaryMemory::firstUnit(bool used, std::uint64_t first,
                                              std::uint64_t end) const {
    while (first < end) {
        const auto word = _used[first / 64];
        const auto rest = (used ? word : ~word) >> first % 64;
        // A bit beyond the run can be found in its last word, hence the limit.
        if (rest) return std::min(end, first + unsigned(std::countr_zero(rest)));
        first = (first / 64 + 1) * 64;
    }
    return end;
}

void GantrelPrimaryMemory::mark(std::uint64_t first, std::uint64_t end, bool used) {
    // When units are freed, `first - end` wraps around, and adding it subtracts their number.
    _unitsUsed += used ? end - first : first - end;
    while (first < end) {
        const auto count = std::min<std::uint64_t>(end - first, 64 - first % 64);
        // A shift by 64 is undefined, so a full word has its own case. Units 62 to 65 are marked
        // in two rounds of two bits.
        const auto bits = (count == 64 ? ~0ull : (1ull << count) - 1) << first % 64;
        auto& word = _used[first / 64];
        word = used ? word | bits : word & ~bits;
        first += count;
    }
}
