#include "platform/gantrel/resource_list.h"

#include <algorithm>

#include "platform/gantrel/resource_record.h"
#include "platform/runtime/settings.h"

namespace {

constexpr std::size_t fewestSlots = 64;

/// Identifiers are handed out in ascending order; this spreads neighbours over the table.
std::size_t hash(std::uint32_t resourceID) { return resourceID * 0x9E3779B1u >> 7; }

}  // namespace

GantrelResourceList::GantrelResourceList() : _capacity(platform::settings().resourceListCapacity) {}

std::size_t GantrelResourceList::slotOf(std::uint32_t resourceID) const {
    const auto mask = _slots.size() - 1;
    auto slot = hash(resourceID) & mask;
    while (_slots[slot] != 0 && _entries[_slots[slot] - 1].resource != resourceID) {
        slot = (slot + 1) & mask;
    }
    return slot;
}

bool GantrelResourceList::holds(std::uint32_t resourceID) const {
    return !_entries.empty() && _slots[slotOf(resourceID)] != 0;
}

/// Keeps at least half of the slots free.
void GantrelResourceList::growSlots() {
    _slots.assign(std::max(fewestSlots, 2 * _slots.size()), 0);
    for (std::uint32_t i = 0; i < _entries.size(); ++i)
        _slots[slotOf(_entries[i].resource)] = i + 1;
}

std::uint32_t GantrelResourceList::add(std::uint32_t resourceID, std::uint32_t usage) {
    if (resourceID == 0) return 0;
    if (2 * _entries.size() >= _slots.size()) growSlots();
    auto& slot = _slots[slotOf(resourceID)];
    if (slot == 0) {
        if (room() == 0) {
            _refused = true;
            return noIndex;
        }
        _entries.push_back({resourceID, 0});
        slot = std::uint32_t(_entries.size());
    }
    _entries[slot - 1].usage |= usage;
    return slot - 1;
}

void GantrelResourceList::clear() {
    if (!_entries.empty()) _slots.assign(fewestSlots, 0);
    _entries.clear();
    _refused = false;
}

std::uint32_t GantrelResourceListAddResource(GantrelResourceList* list,
                                             const GantrelResourceInfo& info, std::uint32_t usage) {
    return list->add(info.resourceID, usage);
}

std::uint32_t GantrelResourceListAddResource(GantrelResourceList* list,
                                             const GantrelResourceRecord& record,
                                             std::uint32_t usage) {
    return list->add(record.info.resourceID, usage);
}

bool GantrelResourceListMergeLists(GantrelResourceList* head, const GantrelResourceList* other) {
    const auto& entries = other->entries();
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
