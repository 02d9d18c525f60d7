/// Resource groups: a small number for a set of resources. Each resource knows the groups that it
/// is in; encoders ask it, when it is bound, to learn which groups a command uses.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

#include "driver/common/group_mask.h"
#include "platform/gantrel/resource.h"
#include "platform/tellan/tlq_states.h"

class ZarnFenworFamilyDevice;

using ZarnMDSID = std::uint16_t;

namespace Zarn {

constexpr std::size_t resourceGroupLimit = 256;  ///< of a device

/// The groups that a resource is in. Groups change it one at a time; encoders read it meanwhile.
class ResourceGroupMembershipList {
public:
    /// None for a resource that was never in a group.
    static ResourceGroupMembershipList* of(const GantrelResourceWords& resource);
    /// Of the resource or the one that backs it.
    static ResourceGroupMembershipList* of(GantrelTellanResource& resource);
    /// The same, made when there is none.
    static ResourceGroupMembershipList& make(GantrelTellanResource& resource);

    bool has(ZarnMDSID group) const { return _words[group / 64] >> group % 64 & 1; }
    void set(ZarnMDSID group) { _words[group / 64] |= bit(group); }
    void clear(ZarnMDSID group) { _words[group / 64] &= ~bit(group); }
    GroupMask groups() const {
        GroupMask mask;
        for (std::size_t i = 0; i < _words.size(); ++i) mask.words[i] = _words[i];
        return mask;
    }

private:
    static constexpr std::uint64_t bit(ZarnMDSID group) { return 1ull << group % 64; }

    std::array<std::atomic<std::uint64_t>, resourceGroupLimit / 64> _words;
};
static_assert(sizeof(ResourceGroupMembershipList) == 32);

/// The numbers that the groups of a device use.
struct ResourceGroupIdentifiers {
    std::array<bool, resourceGroupLimit> used{};
};

}  // namespace Zarn

class ZarnFenworFamilyResourceGroup : public TLQResourceGroup {
public:
    /// Not without resources, nor when the device has as many groups as it can tell apart.
    bool initWithDevice(ZarnFenworFamilyDevice* device, GantrelTellanResource* const* resources,
                        std::uint64_t count);

    ZarnMDSID identifier() const { return _resourceGroup; }
    bool containsResource(platform::Object* resource) override;

protected:
    ~ZarnFenworFamilyResourceGroup() override;

private:
    TLQHeld<ZarnFenworFamilyDevice> _device;  ///< none until the group has its number
    ZarnMDSID _resourceGroup = 0;
    std::vector<Ref<GantrelTellanResource>> _resources;
};
