/*
 * Keeps records of allocations in two forms: small blocks of backed memory as one packed atomic
 * word per page, everything else in an ordered map under a shared lock. A lookup by address tries
 * the words first and falls back to the map. Identifiers live in separately locked tables that
 * lead to an address, from which a lookup by identifier goes on. An identifier is taken before the
 * record that carries it is added, and removal gives it back first.
 */
#include "platform/gpu/allocation_records.h"

#include <iterator>

#include "driver/hardware/word.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/settings.h"

namespace platform::gpu {
namespace {

// A stored note has a Count of at least 1, so the raw value 0 is left to mean that there is none.
struct PageNote : Zarn::Word<PageNote, std::uint64_t> {
    struct ResourceID : Zarn::Field<0, 32> {};
    struct Index : Zarn::Field<32, 8> {};  ///< of the page in its allocation
    struct Count : Zarn::Field<40, 8> {};  ///< pages of the allocation
    struct IsUsedAgain : Zarn::Flag<48> {};
    using Fields = Zarn::FieldList<ResourceID, Index, Count, IsUsedAgain>;
};
constexpr std::uint64_t largestNoted = 16 * pageSize;

bool isNoted(const AllocationRecord& record) {
    return record.backing == Backing::memory && record.allocation.size <= largestNoted;
}

/// Neighbouring pages often belong to different threads, so their notes lie in different cache
/// lines.
constexpr std::uint64_t placeOfNote(std::uint64_t page) {
    constexpr std::uint64_t lines = 64, notesOfLine = 8, block = lines * notesOfLine;
    // Reorders within a block of 512 pages: page 0 goes to place 0, page 1 to 8, page 64 to 1. The
    // table must therefore cover whole blocks.
    return page / block * block + page % lines * notesOfLine + page / lines % notesOfLine;
}

}  // namespace

AllocationRecords::AllocationRecords(std::uint8_t* base, std::uint64_t end, std::uint64_t runsTaken)
    : _base(base),
      _end(end),
      _notes(static_cast<Notes*>(std::calloc(end / pageSize, sizeof(Notes)))),
      _runsTaken(runsTaken) {}

/// The first and the last run stay out of it: 0 and all ones name nothing.
std::uint32_t AllocationRecords::takeResourceID(std::uint64_t gpuAddress) {
    auto& next = _nextResourceIDs[threadShare()].value;
    while (true) {
        auto resourceID = next.fetch_add(1, std::memory_order_relaxed);
        // At a multiple of 64 the counter has used up its run or never had one. With no runs taken
        // before, run is 1: this call tries 64 and the counter goes on at 65.
        if (resourceID % resourceIDRun == 0) {
            const auto run = 1 + _runsTaken++ % (resourceIDRuns - 2);
            resourceID = std::uint32_t(run * resourceIDRun);
            next.store(resourceID + 1, std::memory_order_relaxed);
        }
        auto& names = namesOf(resourceID);
        std::lock_guard lock(names.lock);
        // The table decides, not the counter: emplace fails for an identifier that is still held,
        // and the loop tries another.
        if (names.addresses.emplace(resourceID, gpuAddress).second) return resourceID;
    }
}

bool AllocationRecords::giveBackResourceID(std::uint32_t resourceID) {
    auto& names = namesOf(resourceID);
    std::lock_guard lock(names.lock);
    return names.addresses.erase(resourceID) != 0;
}

void AllocationRecords::add(const AllocationRecord& record) {
    const auto& allocation = record.allocation;
    if (isNoted(record)) {
        const auto first = allocation.gpuAddress / pageSize, count = allocation.size / pageSize;
        auto note = PageNote{}
                        .set<PageNote::ResourceID>(allocation.resourceID)
                        .set<PageNote::Count>(count)
                        .set<PageNote::IsUsedAgain>(record.isUsedAgain);
        // Each page gets the whole description, so a single atomic load at any of them rebuilds
        // the record without a lock.
        for (std::uint64_t i = 0; i < count; ++i) {
            _notes[placeOfNote(first + i)].store(note.set<PageNote::Index>(i).raw(),
                                                 std::memory_order_release);
        }
    } else {
        std::lock_guard lock(_lock);
        _records.emplace(allocation.gpuAddress, record);
    }
}

std::optional<AllocationRecord> AllocationRecords::remove(const Allocation& allocation) {
    // Of two callers with the same identifier only one erases it; the other stops here, before it
    // touches notes or map.
    if (!giveBackResourceID(allocation.resourceID)) return std::nullopt;
    if (const auto record = notedAt(allocation.gpuAddress)) {
        const auto first = allocation.gpuAddress / pageSize;
        for (std::uint64_t i = 0; i < record->allocation.size / pageSize; ++i) {
            _notes[placeOfNote(first + i)].store(0, std::memory_order_release);
        }
        return record;
    }
    std::lock_guard lock(_lock);
    return _records.extract(allocation.gpuAddress).mapped();
}

std::optional<AllocationRecord> AllocationRecords::notedAt(std::uint64_t address) const {
    if (address >= _end) return std::nullopt;
    const auto page = address / pageSize;
    const auto note = PageNote::fromRaw(_notes[placeOfNote(page)].load(std::memory_order_acquire));
    if (note.raw() == 0) return std::nullopt;
    // Page 105 with Index 5 leads back to page 100.
    const auto start = (page - note.get<PageNote::Index>()) * pageSize;
    return AllocationRecord{
        .allocation = {start, _base + start, note.get<PageNote::Count>() * pageSize,
                       std::uint32_t(note.get<PageNote::ResourceID>())},
        .isUsedAgain = note.get<PageNote::IsUsedAgain>() != 0};
}

std::optional<AllocationRecord> AllocationRecords::find(std::uint64_t address,
                                                        std::uint64_t size) const {
    auto record = notedAt(address);
    if (!record) {
        std::shared_lock lock(_lock);
        // The first record that starts behind the address; only the one before it can hold the
        // address, and contains() checks that it does.
        const auto after = _records.upper_bound(address);
        if (after != _records.begin()) record = std::prev(after)->second;
    }
    return record && record->contains(address, size) ? record : std::nullopt;
}

std::optional<AllocationRecord> AllocationRecords::findResource(std::uint32_t resourceID) const {
    std::uint64_t address = 0;
    {
        const auto& names = namesOf(resourceID);
        std::lock_guard lock(names.lock);
        const auto entry = names.addresses.find(resourceID);
        if (entry == names.addresses.end()) return std::nullopt;
        // Copied out so that the names are unlocked while find runs. The record may not have been
        // added yet.
        address = entry->second;
    }
    // Freed meanwhile, its address may be another's.
    const auto record = find(address, 1);
    return record && record->allocation.resourceID == resourceID ? record : std::nullopt;
}

}  // namespace platform::gpu
