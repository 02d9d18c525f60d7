/*
 * Entries stay in the order they came, while a hash table beside them maps each identifier to its
 * entry's index. The inline `add` handles known resources itself and comes here for new ones,
 * which may grow the table. Merging uses the same `add`, so usages combine.
 */
#include "platform/gantrel/resource_list.h"

#include <algorithm>
#include <bit>

#include "driver/hardware/resource_usage.h"
#include "platform/runtime/settings.h"

namespace {

constexpr std::size_t fewestSlots = 64;

}  // namespace

GantrelResourceList::GantrelResourceList() : _capacity(platform::settings().resourceListCapacity) {
    makeSlots(fewestSlots);
}

// Empties the table, so callers must enter kept entries again. `count` must be a power of two: 64
// gives a shift of 26, hence hashes from 0 to 63.
void GantrelResourceList::makeSlots(std::size_t count) {
    _slots.assign(count, {});
    _shift = 32 - std::countr_zero(count);
}

std::uint32_t GantrelResourceList::addNew(std::uint32_t resourceID, std::uint32_t usage) {
    if (room() == 0) {
        _refused = true;
        return noIndex;
    }
    _holdsSets |= (usage & Zarn::resourceUsageGroup) != 0;
    const auto index = std::uint32_t(_entries.size());
    _entries.push_back({resourceID, usage});
    if (2 * _entries.size() > _slots.size()) {  // half of the slots stay free
        makeSlots(2 * _slots.size());
        // The 33rd entry doubles 64 slots to 128; the changed shift moves the older entries, and
        // the new one follows below.
        for (std::uint32_t i = 0; i < index; ++i) {
            _slots[slotOf(_entries[i].resource)] = {_entries[i].resource, i};
        }
    }
    _slots[slotOf(resourceID)] = {resourceID, index};
    return index;
}

void GantrelResourceList::clear() {
    if (!_entries.empty()) makeSlots(fewestSlots);
    _entries.clear();
    _refused = _holdsSets = false;
}

bool GantrelResourceListMergeLists(GantrelResourceList* head, const GantrelResourceList* other) {
    const auto& entries = other->entries();
    // Resources that `head` already holds need no room.
    const auto added = std::count_if(entries.begin(), entries.end(), [&](const auto& entry) {
        return !head->holds(entry.resource);
    });
    if (std::uint64_t(added) > head->room()) return false;
    GantrelResourceListMerge(head, other);
    return true;
}

void GantrelResourceListMerge(GantrelResourceList* destination, const GantrelResourceList* source) {
    for (const auto& entry : source->entries()) destination->add(entry.resource, entry.usage);
}
