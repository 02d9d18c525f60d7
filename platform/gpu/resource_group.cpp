/*
 * Counts the members of a group and puts off their removal while something submitted still relies
 * on them. Additions count at once, but removals wait in a list of periods, each shared by keepers
 * between which nothing was removed. When the last keeper of a period goes, its removals pass to
 * the next older period, or take effect if there is none.
 */
#include "platform/gpu/resource_group.h"

#include <iterator>
#include <utility>

#include "platform/gpu/arena.h"
#include "platform/gpu/command_memory.h"
#include "platform/gpu/registry.h"

namespace platform::gpu {
namespace {

Registry<ResourceGroup>& groups() {
    // Never deleted, so a group that goes late at exit can still sign off here.
    static auto& groups = *new Registry<ResourceGroup>;
    return groups;
}

}  // namespace

ResourceGroup& commandMemory() {
    static auto& blocks = *new Ref(make<ResourceGroup>());  // the last ones go with the process
    return *blocks;
}

class ResourceGroup::Keeper final : public Object {
public:
    explicit Keeper(ResourceGroup* group) : _group(group) {
        std::lock_guard guard(_group->_lock);
        auto& periods = _group->_periods;
        if (periods.empty() || !periods.back().removed.empty()) periods.emplace_back();
        _period = std::prev(periods.end());
        ++_period->keepers;
    }

private:
    ~Keeper() override {
        std::lock_guard guard(_group->_lock);
        if (--_period->keepers != 0) return;
        // Moved out first, since erasing the period destroys its list.
        const auto removed = std::move(_period->removed);
        _group->remove(removed, _group->_periods.erase(_period));
    }

    const Ref<ResourceGroup> _group;
    std::list<Period>::iterator _period;
};

ResourceGroup::ResourceGroup() : _resourceID(arena().takeResourceID()) {
    groups().add(_resourceID, this);
}

ResourceGroup::~ResourceGroup() {
    // Signs off before the identifier is free; otherwise a new group could get it while this entry
    // still stands.
    groups().remove(_resourceID);
    arena().giveBackResourceID(_resourceID);
}

Ref<ResourceGroup> ResourceGroup::find(std::uint32_t resourceID) {
    return groups().find(resourceID);
}

void ResourceGroup::update(std::span<const std::uint32_t> added,
                           std::span<const std::uint64_t> removed) {
    std::lock_guard guard(_lock);
    for (const auto resource : added) ++_members[resource];
    remove(removed, _periods.end());
}

Ref<Object> ResourceGroup::keepMembers() { return make<Keeper>(this); }

void ResourceGroup::remove(std::span<const std::uint64_t> removed,
                           std::list<Period>::iterator next) {
    // With 7 removed in period 1 and 8 in period 2, the end of period 2 hands 8 to period 1, and
    // both leave when that ends.
    if (next != _periods.begin()) {
        auto& kept = std::prev(next)->removed;
        kept.insert(kept.end(), removed.begin(), removed.end());
        return;
    }
    for (const auto resource : removed) {
        const auto member = _members.find(std::uint32_t(resource));
        // An unknown identifier is passed over, and one added twice stays until its second
        // removal.
        if (member != _members.end() && --member->second == 0) _members.erase(member);
    }
}

bool ResourceGroup::holds(std::uint32_t resourceID) const {
    std::lock_guard guard(_lock);
    return _members.contains(resourceID);
}

}  // namespace platform::gpu
