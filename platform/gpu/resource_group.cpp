#include "platform/gpu/resource_group.h"

#include "platform/gpu/arena.h"
#include "platform/gpu/command_memory.h"
#include "platform/gpu/registry.h"

namespace platform::gpu {
namespace {

Registry<ResourceGroup>& groups() {
    static auto& groups = *new Registry<ResourceGroup>;
    return groups;
}

}  // namespace

ResourceGroup& commandMemory() {
    static auto& blocks = *new Ref(make<ResourceGroup>());  // the last ones go with the process
    return *blocks;
}

ResourceGroup::ResourceGroup() : _resourceID(arena().takeResourceID()) {
    groups().add(_resourceID, this);
}

ResourceGroup::~ResourceGroup() {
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
    for (const auto resource : removed) {
        const auto member = _members.find(std::uint32_t(resource));
        if (member != _members.end() && --member->second == 0) _members.erase(member);
    }
}

bool ResourceGroup::holds(std::uint32_t resourceID) const {
    std::lock_guard guard(_lock);
    return _members.contains(resourceID);
}

}  // namespace platform::gpu
