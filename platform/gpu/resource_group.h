/// Sets of resources that become resident together. A group has a resource identifier of its own; a
/// residency list that holds it holds all its members.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"

namespace platform::gpu {

class ResourceGroup : public Object {
public:
    ResourceGroup();

    std::uint32_t resourceID() const noexcept { return _resourceID; }
    void update(std::span<const std::uint32_t> added, std::span<const std::uint64_t> removed);
    bool holds(std::uint32_t resourceID) const;

    /// The living group of that identifier, or none: then it is an ordinary resource.
    static Ref<ResourceGroup> find(std::uint32_t resourceID);

private:
    ~ResourceGroup() override;

    const std::uint32_t _resourceID;
    mutable Mutex _lock;
    /// How often each identifier was added: resources inside one allocation share theirs.
    std::unordered_map<std::uint32_t, std::uint32_t> _members;
};

}  // namespace platform::gpu
