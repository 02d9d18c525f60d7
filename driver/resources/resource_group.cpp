/*
 * Gives a new group the lowest free number of its device and sets the bit of that number in the
 * membership list of each resource that is large enough. The list hangs on the `driverWord` of the
 * backing resource and is made on first use. One lock covers numbers and marks while a group is
 * set up or destroyed; lookups do without it and read atomics.
 */
#include "driver/resources/resource_group.h"

#include <algorithm>
#include <cstdlib>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "platform/runtime/log.h"
#include "platform/runtime/mutex.h"

namespace {

/// Held while a group gets or gives back its number and marks its resources.
platform::Mutex& groupLock() {
    static platform::Mutex lock;
    return lock;
}

/// Smaller resources are not worth a mark.
constexpr std::uint64_t leastMarkedBytes = 129;

/// Encoders read the word while a group sets it.
std::atomic_ref<void*> membershipWord(const GantrelResourceWords& resource) {
    return std::atomic_ref(const_cast<void*&>(resource.driverWord));
}

}  // namespace

namespace Zarn {

ResourceGroupMembershipList* ResourceGroupMembershipList::of(const GantrelResourceWords& resource) {
    return static_cast<ResourceGroupMembershipList*>(membershipWord(resource).load());
}

ResourceGroupMembershipList* ResourceGroupMembershipList::of(GantrelTellanResource& resource) {
    return of(resource.backingResource()->_res);
}

ResourceGroupMembershipList& ResourceGroupMembershipList::make(GantrelTellanResource& resource) {
    // This check and the store below are separate steps, so callers must hold `groupLock`, or two
    // lists could be made and one lost.
    if (auto* list = of(resource)) return *list;
    // The resource frees its word with `free`.
    auto* block = std::calloc(1, sizeof(ResourceGroupMembershipList));
    if (!block) {
        platform::fatal(
            "Zarn: zarna_resource_group_template:26:"
            "void Zarn::ResourceGroupMembershipList::set(ZarnMDSID): !!! "
            "void Zarn::ResourceGroupMembershipList::set(ZarnMDSID): calloc failed!\n");
    }
    auto* list = new (block) ResourceGroupMembershipList;
    // Stored last, so that a reader who finds the pointer finds a constructed list.
    membershipWord(resource.backingResource()->_res) = list;
    return *list;
}

}  // namespace Zarn

bool ZarnFenworFamilyResourceGroup::initWithDevice(ZarnFenworFamilyDevice* device,
                                                   GantrelTellanResource* const* resources,
                                                   std::uint64_t count) {
    if (count == 0) return false;
    std::lock_guard lock(groupLock());
    auto& used = device->impl()->resourceGroups->used;
    const auto free = std::find(used.begin(), used.end(), false);
    if (free == used.end()) return false;
    *free = true;
    _device = device;
    _resourceGroup = ZarnMDSID(free - used.begin());
    // These references keep the resources alive until the destructor has cleared their marks.
    _resources.assign(resources, resources + count);
    for (const auto& resource : _resources) {
        // The length is that of the backing resource, as the mark goes there: a small resource
        // inside a large one is marked.
        const auto& length = resource->backingResource()->_res.lengthWord;
        if (length.get<GantrelResourceLength::Length>() < leastMarkedBytes) continue;
        // Group 70, for example, is bit 6 of word 1.
        Zarn::ResourceGroupMembershipList::make(*resource).set(_resourceGroup);
    }
    return true;
}

ZarnFenworFamilyResourceGroup::~ZarnFenworFamilyResourceGroup() {
    if (!_device) return;
    std::lock_guard lock(groupLock());
    for (const auto& resource : _resources) {
        auto* memberships = Zarn::ResourceGroupMembershipList::of(*resource);
        if (memberships) memberships->clear(_resourceGroup);
    }
    // Comes after the marks are cleared: a new group with this number would otherwise seem to
    // contain the old resources.
    _device->impl()->resourceGroups->used[_resourceGroup] = false;
}

bool ZarnFenworFamilyResourceGroup::containsResource(platform::Object* resource) {
    // Null and objects of another kind both become null here, and the answer is false.
    auto* asked = dynamic_cast<GantrelTellanResource*>(resource);
    const auto* memberships = asked ? Zarn::ResourceGroupMembershipList::of(*asked) : nullptr;
    return memberships && memberships->has(_resourceGroup);
}
