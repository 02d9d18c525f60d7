/*
 * Gathers what is bound for a record and turns it into a mask of resource groups and at most 16
 * write ranges. Group calls fill the masks first; `setResource` then notes for a slot whether its
 * resource is in a group, and `bindResource` goes by that note. All bindings meet in `bind`, which
 * keeps the larger writes in the passive list while there are no groups, and members in a map by
 * resource identifier once there are. Bindings hold pointers, so the resources must live until the
 * summary is made or `reset` is called.
 */
#include "driver/submission/resource_group_usage.h"

#include <algorithm>
#include <cmath>

#include "driver/common/bits.h"
#include "driver/resources/resource_group.h"
#include "driver/resources/textures/texture.h"
#include "platform/gantrel/resource_record.h"

namespace Zarn {
namespace {

constexpr std::uint64_t unit = 128;

/// An alias stands for the resource whose memory it shows.
const GantrelResourceWords& realResource(const GantrelResourceWords& resource) {
    // Goes one step only: the target is not asked whether it is an alias itself. Going by the
    // target makes several aliases of one memory a single entry in `_active`.
    return resource.lengthWord.get<GantrelResourceLength::Alias>()
               ? *static_cast<const GantrelResourceWords*>(resource.driverWord)
               : resource;
}

/// The highest of the command buffer's groups that the resource is in.
std::optional<std::uint8_t> groupOf(const GantrelResourceWords& resource, const GroupMask& groups) {
    const auto* list = ResourceGroupMembershipList::of(resource);
    return list ? list->groups().highestShared(groups) : std::nullopt;
}

std::uint64_t startOf(const GantrelResourceWords& resource) {
    return roundUp(resource.gpuAddress, unit);
}

std::uint32_t lengthOf(const GantrelResourceWords& resource) {
    // Cut down to whole units: 300 bytes count as 2, and fewer than 128 as 0, which `bind` leaves
    // out.
    return std::uint32_t(resource.lengthWord.get<GantrelResourceLength::Length>() / unit);
}

/// Whether the range overlaps or touches one that is there.
bool touches(const std::vector<WriteRange>& ranges, std::uint64_t start, std::uint32_t length) {
    return std::any_of(ranges.begin(), ranges.end(), [&](const WriteRange& range) {
        // Both ends count, so neighbours touch: 2 units from address 0 end at 256, and a range
        // that starts at 256 is found too.
        return start <= range.start + unit * range.length && range.start <= start + unit * length;
    });
}

void setShares(std::vector<WriteRange>& ranges) {
    double total = 0;
    for (const auto& range : ranges) total += range.length;
    for (auto& range : ranges) {
        // The total is not 0 here, as `bind` takes no empty ranges. Each share is rounded by
        // itself: lengths 1 and 2 give 33 and 67, but three equal ones give 33 each, 99 in all.
        range.percent = std::uint16_t(std::lround(range.length * 100.0 / total));
    }
}

}  // namespace

// ---- Groups

void ResourceGroupUsage::setResourceGroup(std::uint8_t group, bool inGroup) {
    // Adds to one of the two kinds and leaves the other, so a group that was told both ways is in
    // both.
    _groups.add(group);
    (inGroup ? _inGroups : _followedGroups).add(group);
}

void ResourceGroupUsage::dropResourceGroup(std::uint8_t group) {
    // A group that is only taken out of use keeps its kind for the next use. A dropped one loses
    // that too, and must be set again before its resources are followed.
    for (auto* mask : {&_groups, &_inGroups, &_followedGroups}) mask->remove(group);
}

ResourceGroupUsage::Membership ResourceGroupUsage::membershipOf(
    const GantrelResourceWords& resource) const {
    // The highest shared group alone decides: a resource in groups 2 and 5, both in use, gets the
    // flags of 5.
    const auto group = groupOf(realResource(resource), _groups);
    if (!group) return {};
    return {_inGroups.has(*group), _followedGroups.has(*group)};
}

// ---- Bindings

void ResourceGroupUsage::setResource(const GantrelResourceWords* resource,
                                     ResourceGroupBindingType type, std::uint32_t slot) {
    if (!hasGroups()) return;
    const auto membership = resource ? membershipOf(*resource) : Membership{};
    // The old bit goes first, so that null or a resource outside the groups leaves nothing of what
    // the slot held before.
    const auto set = [&](SlotMask& mask, bool value) {
        SlotMask one;
        one.add(slot);
        for (std::size_t i = 0; i < mask.words.size(); ++i) mask.words[i] &= ~one.words[i];
        if (value) mask |= one;
    };
    set(_inGroup[std::size_t(type)], membership.inGroup);
    set(_followed[std::size_t(type)], membership.followed);
}

void ResourceGroupUsage::bindResource(const GantrelResourceWords& resource,
                                      ResourceGroupBindingType type, std::uint32_t slot,
                                      std::uint32_t usage) {
    // The resource's own groups are not looked up here, so type and slot must be those that
    // `setResource` was called with.
    const Membership membership{_inGroup[std::size_t(type)].has(slot),
                                _followed[std::size_t(type)].has(slot)};
    bind(resource, membership, startOf(resource), lengthOf(resource), usage);
}

void ResourceGroupUsage::setAndBindResource(const GantrelResourceWords& resource,
                                            std::uint32_t usage) {
    if (resource.lengthWord.get<GantrelResourceLength::Kind>() == 0) return;
    bind(resource, hasGroups() ? membershipOf(resource) : Membership{}, startOf(resource),
         lengthOf(resource), usage);
}

void ResourceGroupUsage::setAndBindRenderTarget(const Texture& texture,
                                                const GantrelResourceWords& resource,
                                                std::uint32_t slice, std::uint32_t level,
                                                std::uint32_t depthPlane) {
    using Order = ZarnHardwareTextureMemoryOrder;
    if (texture.isSparse() || texture.gpuAddress() == 0) return;
    // Levels of a view count from its base level: level 1 of a view that begins at 2 is level 3 of
    // the layout, and its size is the distance from offset 3 to offset 4. The two orders named
    // below take the size of the whole plane instead.
    const auto absolute = level + texture.params.baseLevel;
    const auto order = texture.layout.order;
    const auto bytes = order == Order::linear || order == Order::interchange
                           ? texture.getPlaneSize(View::gpu, 0, false)
                           : texture.getLevelOffset(View::gpu, absolute + 1) -
                                 texture.getLevelOffset(View::gpu, absolute);
    const auto start = texture.getGPUVirtualAddress(slice, absolute, depthPlane);
    bind(resource, hasGroups() ? membershipOf(resource) : Membership{}, roundUp(start, unit),
         std::uint32_t(bytes / unit), resourceUsageRenderTarget);
}

void ResourceGroupUsage::bind(const GantrelResourceWords& resource, Membership membership,
                              std::uint64_t start, std::uint32_t length, std::uint32_t usage) {
    if (length == 0) return;
    if (!hasGroups()) {
        if (usage & resourceUsageWrites) {
            bindPassiveResource({&resource, start, length, usage, false});
        }
        return;
    }
    // Once there are groups, a resource outside them is not kept, even if it is written.
    if (!membership.inGroup && !membership.followed) return;
    const auto& real = realResource(resource);
    // The first binding of a memory fixes the range and the kind. Later ones find that entry and
    // add only their usage.
    auto& binding =
        _active
            .try_emplace(real.info.resourceID, Binding{&real, start, length, 0, membership.inGroup})
            .first->second;
    binding.usage |= usage;
}

void ResourceGroupUsage::bindPassiveResource(const Binding& binding) {
    const auto end = _passive.begin() + std::ptrdiff_t(_passiveCount);
    const auto known = std::find_if(_passive.begin(), end, [&](const Binding& other) {
        return other.resource == binding.resource;
    });
    if (known != end) {
        known->usage |= binding.usage;
        return;
    }
    if (_passiveCount < _passive.size()) {
        _passive[_passiveCount++] = binding;
        return;
    }
    const auto smallest =
        std::min_element(_passive.begin(), end,
                         [](const Binding& a, const Binding& b) { return a.length < b.length; });
    // The list is full, so the smallest gives way unless the new one is smaller still. If the
    // smallest has 4 units, a new one of 4 replaces it and one of 3 is lost.
    if (smallest->length <= binding.length) *smallest = binding;
}

void ResourceGroupUsage::merge(const ResourceGroupUsage& other) {
    for (const auto& [identifier, binding] : other._active) {
        const auto [known, isNew] = _active.try_emplace(identifier, binding);
        known->second.usage |= binding.usage;
    }
    // Takes the same way as a single binding, so that the limit holds for both lists together.
    for (std::size_t i = 0; i < other._passiveCount; ++i) bindPassiveResource(other._passive[i]);
}

// ---- The record

ResourceGroupUsage::Summary ResourceGroupUsage::getUsedResourceGroupsAndWriteRanges() const {
    Summary summary;
    summary.ranges.reserve(std::min(_passiveCount + _active.size(), mostRanges));
    const auto add = [&](const Binding& binding, std::uint16_t group) {
        // A range that meets an earlier one is dropped, not joined to it, so what comes first
        // decides.
        if (touches(summary.ranges, binding.start, binding.length)) return;
        summary.ranges.push_back({binding.start, binding.resource->info.resourceID, binding.length,
                                  binding.usage, 0, group});
        summary.passiveWrites |= group == WriteRange::noGroup;
    };
    if (!hasGroups()) {
        summary.passiveWrites = true;
        for (std::size_t i = 0; i < _passiveCount; ++i) add(_passive[i], WriteRange::noGroup);
    }
    for (const auto& [identifier, binding] : _active) {
        const bool writes = binding.usage & resourceUsageGroupWrites;
        // The limit holds back writers only. A binding without group writes needs no range and can
        // still name its group.
        if (writes && summary.ranges.size() == mostRanges) continue;
        const auto group = groupOf(*binding.resource, _groups);
        if (!group) continue;  // it has left the group meanwhile
        if (binding.inGroup) summary.groups.add(*group);
        if (writes) add(binding, binding.inGroup ? *group : WriteRange::noGroup);
    }
    setShares(summary.ranges);
    return summary;
}

void ResourceGroupUsage::reset() {
    // The slot flags go as well, so `setResource` must be called again before `bindResource` can
    // find a member in a slot. Old entries of `_passive` stay, but the count hides them.
    _active.clear();
    _passiveCount = 0;
    _inGroup = {};
    _followed = {};
}

}  // namespace Zarn
