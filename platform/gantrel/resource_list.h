/// The residency list of one kernel command record: every resource that the GPU may touch while it
/// works on the record, each once, with all the usages it was added for. Encoders add to it at
/// every binding, so adding is a hash look-up and never a search.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/gantrel/resource_record.h"
#include "platform/gpu/kernel.h"

class GantrelResourceList {
public:
    static constexpr std::uint32_t noIndex = 0xFFFFFFFF;

    /// With the capacity of the settings.
    GantrelResourceList();

    /// Index of the resource's entry; `noIndex` when there is no room for a new one. The identifier
    /// 0 stands for an unbound resource: index 0, and nothing is added.
    std::uint32_t add(std::uint32_t resourceID, std::uint32_t usage) {
        if (resourceID == 0) return 0;
        const auto& slot = _slots[slotOf(resourceID)];
        if (slot.resource == 0) return addNew(resourceID, usage);
        _entries[slot.index].usage |= usage;
        return slot.index;
    }
    bool holds(std::uint32_t resourceID) const {
        return _slots[slotOf(resourceID)].resource == resourceID;
    }
    /// Also forgets that something was refused.
    void clear();

    /// Entries that still fit. With 0 the open command takes no more work.
    std::uint64_t room() const { return _capacity - _entries.size(); }
    std::uint64_t capacity() const { return _capacity; }
    /// Whether an add failed since the list was emptied.
    bool refused() const { return _refused; }
    /// Whether residency sets are among the entries.
    bool holdsSets() const { return _holdsSets; }

    const std::vector<platform::gpu::ResourceUse>& entries() const { return _entries; }

private:
    /// Open addressing; identifier 0 marks a free slot.
    struct Slot {
        std::uint32_t resource = 0, index = 0;
    };

    /// Where the identifier is, or would go. Identifiers are handed out in ascending order; the
    /// highest bits of the product are those that keep neighbours apart.
    std::size_t slotOf(std::uint32_t resourceID) const {
        const auto mask = _slots.size() - 1;
        std::size_t slot = resourceID * 0x9E3779B1u >> _shift;
        while (_slots[slot].resource != 0 && _slots[slot].resource != resourceID) {
            slot = (slot + 1) & mask;
        }
        return slot;
    }
    std::uint32_t addNew(std::uint32_t resourceID, std::uint32_t usage);
    void makeSlots(std::size_t count);

    std::vector<platform::gpu::ResourceUse> _entries;
    std::vector<Slot> _slots;
    int _shift = 0;  ///< leaves as many bits as the number of a slot has
    std::uint64_t _capacity;
    bool _refused = false, _holdsSets = false;
};

inline std::uint32_t GantrelResourceListAddResource(GantrelResourceList* list,
                                                    const GantrelResourceInfo& info,
                                                    std::uint32_t usage) {
    return list->add(info.resourceID, usage | info.usage);
}
inline std::uint32_t GantrelResourceListAddResource(GantrelResourceList* list,
                                                    const GantrelResourceRecord& record,
                                                    std::uint32_t usage) {
    return GantrelResourceListAddResource(list, record.info, usage);
}
/// Adds all of `other` to `head` when the union fits; else leaves both alone and answers false.
bool GantrelResourceListMergeLists(GantrelResourceList* head, const GantrelResourceList* other);
/// Adds of `source` what fits.
void GantrelResourceListMerge(GantrelResourceList* destination, const GantrelResourceList* source);
