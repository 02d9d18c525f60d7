/*
 * Turns added and removed allocations into two lists of identifiers and hands both over in one
 * call. An allocation can stand for several resources and a resource can belong to several
 * allocations, so `_subResourceRefCounts` counts the uses. A resource is listed only when its
 * count rises from 0 to 1 or falls back to 0.
 */
#include "driver/resources/residency_set.h"

#include <span>

namespace {

// A memoryless texture has nothing to make resident, so it is neither counted nor listed.
bool hasMemory(const GantrelTellanResource& resource) {
    return resource._res.lengthWord.get<GantrelResourceLength::Kind>() !=
               GantrelResourceKindTexture ||
           resource.storageMode() != TLQStorageModeMemoryless;
}

}  // namespace

bool ZarnFenworFamilyResidencySet::_commitAddedAllocations(_TLQAllocation* const* added,
                                                           std::uint64_t addedCount,
                                                           _TLQAllocation* const* removed,
                                                           std::uint64_t removedCount) {
    std::vector<std::uint32_t> addedIDs;
    addedIDs.reserve(addedCount);
    for (auto* allocation : std::span(added, addedCount)) {
        allocation->enumResources([&](GantrelTellanResource& resource) {
            if (hasMemory(resource) && addsFirstUse(resource)) {
                addedIDs.push_back(resource.resourceID());
            }
        });
    }
    // Removals come after additions: a resource with count 1 that is in both goes to 2 and back to
    // 1, and neither list names it.
    std::vector<std::uint64_t> removedIDs;
    removedIDs.reserve(removedCount);
    for (auto* allocation : std::span(removed, removedCount)) {
        allocation->enumResources([&](GantrelTellanResource& resource) {
            if (hasMemory(resource) && removesLastUse(resource)) {
                removedIDs.push_back(resource._res.globalID);
            }
        });
    }
    return GantrelResourceGroupUpdateResources(_groupRef, addedIDs.size(), addedIDs.data(),
                                               removedIDs.size(), removedIDs.data()) == 0;
}

bool ZarnFenworFamilyResidencySet::addsFirstUse(GantrelTellanResource& resource) {
    return ++_subResourceRefCounts[&resource] == 1;
}

bool ZarnFenworFamilyResidencySet::removesLastUse(GantrelTellanResource& resource) {
    const auto count = _subResourceRefCounts.find(&resource);
    if (count == _subResourceRefCounts.end() || --count->second != 0) return false;
    // The key is a bare address, which a later resource may get again; it must then start from 0.
    _subResourceRefCounts.erase(count);
    return true;
}
