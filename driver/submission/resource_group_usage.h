/// What a record writes, and which of the application's resource groups it touches: hints for the
/// kernel's caches. Without groups only the largest writes are kept; as soon as the command buffer
/// was told of a group, everything in such groups is followed by the slot it is bound to.
#pragma once

#include <array>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "driver/common/group_mask.h"
#include "driver/common/slot_mask.h"
#include "driver/hardware/kernel_records.h"
#include "driver/hardware/resource_usage.h"

struct GantrelResourceWords;

namespace Zarn {

class Texture;

/// Tables of an encoder whose slots are followed. Compute encoders number theirs apart.
enum class ResourceGroupBindingType : std::uint8_t {
    vertexBuffers = 0,
    fragmentBuffers = 1,
    tileBuffers = 2,
    vertexTextures = 3,
    fragmentTextures = 4,
    tileTextures = 5,
    computeBuffers = 2,
    computeTextures = 3,
    count = 10
};

class ResourceGroupUsage {
public:
    // ---- What the command buffer was told

    /// `inGroup`: writes count as the group's; else the group is only followed.
    void setResourceGroup(std::uint8_t group, bool inGroup);
    void dropResourceGroup(std::uint8_t group);
    /// Whether the command buffer uses the group. What it was told of it stays.
    void useResourceGroup(std::uint8_t group, bool used) {
        used ? _groups.add(group) : _groups.remove(group);
    }
    bool hasGroups() const { return _groups.any(); }

    // ---- What encoders bind

    void setResource(const GantrelResourceWords* resource, ResourceGroupBindingType type,
                     std::uint32_t slot);
    void bindResource(const GantrelResourceWords& resource, ResourceGroupBindingType type,
                      std::uint32_t slot, std::uint32_t usage);
    /// For resources that have no slot.
    void setAndBindResource(const GantrelResourceWords& resource, std::uint32_t usage);
    void setAndBindRenderTarget(const Texture& texture, const GantrelResourceWords& resource,
                                std::uint32_t slice, std::uint32_t level, std::uint32_t depthPlane);

    /// For work that becomes part of the same record.
    void merge(const ResourceGroupUsage& other);

    // ---- What the record says in the end

    static constexpr std::size_t mostRanges = 16;
    struct Summary {
        GroupMask groups;
        std::vector<WriteRange> ranges;
        bool passiveWrites = false;  ///< outside all groups
        bool any() const { return groups.any() || !ranges.empty(); }
    };
    Summary getUsedResourceGroupsAndWriteRanges() const;
    /// Forgets the record, not the groups.
    void reset();

private:
    struct Membership {
        bool inGroup = false, followed = false;
    };
    struct Binding {
        const GantrelResourceWords* resource;  ///< the one with the memory
        std::uint64_t start;
        std::uint32_t length;  ///< in units of 128 bytes
        std::uint32_t usage;
        bool inGroup;
    };
    Membership membershipOf(const GantrelResourceWords& resource) const;
    void bind(const GantrelResourceWords& resource, Membership membership, std::uint64_t start,
              std::uint32_t length, std::uint32_t usage);
    void bindPassiveResource(const Binding& binding);

    GroupMask _groups, _inGroups, _followedGroups;
    std::array<SlotMask, std::size_t(ResourceGroupBindingType::count)> _inGroup{}, _followed{};
    std::unordered_map<std::uint32_t, Binding> _active;  ///< by resource identifier
    std::array<Binding, mostRanges> _passive{};
    std::size_t _passiveCount = 0;
};

}  // namespace Zarn
