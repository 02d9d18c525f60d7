/// What the arena gave away, found by address and by resource identifier. Any thread; those that
/// make small allocations side by side do not wait for each other, nor do those that look for one.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <unordered_map>

#include "platform/gpu/arena.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/thread_share.h"

namespace platform::gpu {

/// Threads take resource identifiers in runs, so that each is nearly always alone with the names of
/// its allocations. Behind the last run comes the first one again.
constexpr std::uint32_t resourceIDRun = 64;
constexpr std::uint64_t resourceIDRuns = (1ull << 32) / resourceIDRun;

enum class Backing : std::uint8_t { memory, reservation, client };

struct AllocationRecord {
    Allocation allocation;
    Backing backing = Backing::memory;
    /// The memory was somebody's who gave it back a moment ago.
    bool isUsedAgain = false;

    bool contains(std::uint64_t address, std::uint64_t size) const {
        const auto offset = address - allocation.gpuAddress;
        return offset <= allocation.size && size <= allocation.size - offset;
    }
};

class AllocationRecords {
public:
    /// Memory at GPU addresses below `end` lies as far behind `base`. `runsTaken`: of resource
    /// identifiers.
    AllocationRecords(std::uint8_t* base, std::uint64_t end, std::uint64_t runsTaken = 0);

    /// An identifier for what will be at the address; it must go back by itself, or with the
    /// record.
    std::uint32_t takeResourceID(std::uint64_t gpuAddress = 0);
    bool giveBackResourceID(std::uint32_t resourceID);

    void add(const AllocationRecord& record);
    /// None when nobody holds it.
    std::optional<AllocationRecord> remove(const Allocation& allocation);

    /// None unless the range lies inside one allocation.
    std::optional<AllocationRecord> find(std::uint64_t address, std::uint64_t size) const;
    std::optional<AllocationRecord> findResource(std::uint32_t resourceID) const;

private:
    std::optional<AllocationRecord> notedAt(std::uint64_t address) const;

    struct alignas(64) Names {
        mutable Mutex lock;
        std::unordered_map<std::uint32_t, std::uint64_t> addresses;
    };
    Names& namesOf(std::uint32_t resourceID) const {
        return _names[resourceID / resourceIDRun % _names.size()];
    }

    struct Free {
        void operator()(void* memory) const { std::free(memory); }
    };
    using Notes = std::atomic<std::uint64_t>;

    std::uint8_t* const _base;
    const std::uint64_t _end;
    /// Of small allocations of memory: all about them, beside each of their pages. 0 for others.
    const std::unique_ptr<Notes[], Free> _notes;

    mutable ForkSafe<std::shared_mutex> _lock;
    std::map<std::uint64_t, AllocationRecord> _records;  ///< the others, by GPU address

    struct alignas(64) NextResourceID {
        std::atomic<std::uint32_t> value{0};
    };
    std::array<NextResourceID, threadShareCount> _nextResourceIDs;
    std::atomic<std::uint64_t> _runsTaken;
    mutable std::array<Names, 32> _names;
};

}  // namespace platform::gpu
