/// Sets of resources that become resident together. A group has a resource identifier of its own; a
/// residency list that holds it holds all its members.
#pragma once

#include <cstdint>
#include <list>
#include <span>
#include <unordered_map>
#include <vector>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"

namespace platform::gpu {

class ResourceGroup : public Object {
public:
    ResourceGroup();

    std::uint32_t resourceID() const noexcept { return _resourceID; }
    void update(std::span<const std::uint32_t> added, std::span<const std::uint64_t> removed);
    /// For what is submitted: the group keeps the members that it has now until this is let go.
    Ref<Object> keepMembers();
    bool holds(std::uint32_t resourceID) const;

    /// The living group of that identifier, or none: then it is an ordinary resource.
    static Ref<ResourceGroup> find(std::uint32_t resourceID);

private:
    ~ResourceGroup() override;

    class Keeper;
    /// Keepers that know the same members, and what left since: it stays as long as they do.
    struct Period {
        std::uint64_t keepers = 0;
        std::vector<std::uint64_t> removed;
    };
    /// With the lock held. Keepers from before `next`, if there are any, still know these.
    void remove(std::span<const std::uint64_t> removed, std::list<Period>::iterator next);

    const std::uint32_t _resourceID;
    mutable Mutex _lock;
    std::list<Period> _periods;  ///< the oldest first
    /// How often each identifier was added: resources inside one allocation share theirs.
    std::unordered_map<std::uint32_t, std::uint32_t> _members;
};

}  // namespace platform::gpu
