/// The resource groups of a command buffer: hints which of them its records use, and commands that
/// tell the kernel when a group may leave the caches.
#include <cstring>
#include <span>

#include "driver/resources/resource_group.h"
#include "driver/submission/command_buffer.h"
#include "driver/submission/kernel_command.h"

namespace {

constexpr std::uint64_t keepingTag = 1;  ///< writes to such groups count as theirs

// Keeps the low eight bits, so identifiers have to lie between 0 and 255 to stay distinct. The
// cast relies on the group having been made by this driver.
std::uint8_t numberOf(const TLQResourceGroup& group) {
    return std::uint8_t(static_cast<const ZarnFenworFamilyResourceGroup&>(group).identifier());
}

}  // namespace

void ZarnFenworFamilyCommandBuffer::setResourceGroups(TLQResourceGroup* const* groups,
                                                      std::uint64_t count) {
    encodeCacheHintTag(keepingTag, groups, count);
}

void ZarnFenworFamilyCommandBuffer::encodeCacheHintTag(std::uint64_t tag,
                                                       TLQResourceGroup* const* groups,
                                                       std::uint64_t count) {
    // Without a place to note the usage, the hint is dropped silently. Null entries in the list
    // are skipped, too.
    if (!_impl.groupUsage) return;
    for (const auto* group : std::span(groups, count)) {
        // Only tag 1 passes true here; a group tagged 2, for example, is noted with false.
        if (group) _impl.groupUsage->setResourceGroup(numberOf(*group), tag == keepingTag);
    }
}

void ZarnFenworFamilyCommandBuffer::dropResourceGroups(TLQResourceGroup* const* groups,
                                                       std::uint64_t count) {
    finalizeGroups(__func__, keepingTag, groups, count);
}

void ZarnFenworFamilyCommandBuffer::encodeCacheHintFinalize(std::uint64_t tag,
                                                            TLQResourceGroup* const* groups,
                                                            std::uint64_t count) {
    finalizeGroups(__func__, tag, groups, count);
}

void ZarnFenworFamilyCommandBuffer::finalizeGroups(const char* method, std::uint64_t tag,
                                                   TLQResourceGroup* const* groups,
                                                   std::uint64_t count) {
    if (!takesCommands(method)) return;
    // Open records end first, so that the kernel command written below stands behind the work
    // encoded so far and not in front of it.
    commitEncoder();
    for (const auto* group : std::span(groups, count)) {
        if (!group) continue;
        // The usage forgets the group for every tag, but only `keepingTag` goes on to write a
        // command. Other tags cause no kernel command here.
        _impl.groupUsage->dropResourceGroup(numberOf(*group));
        if (tag != keepingTag) continue;
        const Zarn::DropGroupCommand command{
            {Zarn::KernelCommand::dropGroup, sizeof command}, numberOf(*group), {}};
        // The command is built on the stack and copied as bytes into space reserved for exactly
        // its size. The size in its header has to match what is reserved.
        std::memcpy(Zarn::reserveKernelCommandBufferSpace(*this, sizeof command), &command,
                    sizeof command);
    }
}

void ZarnFenworFamilyCommandBuffer::encodeDashboardTagForResourceGroup(TLQResourceGroup* group) {
    if (group && _impl.groupUsage) _impl.groupUsage->useResourceGroup(numberOf(*group), true);
}

void ZarnFenworFamilyCommandBuffer::encodeDashboardFinalizeForResourceGroup(TLQResourceGroup* group,
                                                                            std::uint64_t dashboard,
                                                                            std::uint64_t value,
                                                                            std::uint64_t index) {
    // Passes the addresses of its own parameters as lists of one. They are valid only during the
    // call, which is enough because the values are copied into the command.
    encodeDashboardFinalizeForResourceGroup(group, dashboard, &value, &index, 1);
}

void ZarnFenworFamilyCommandBuffer::encodeDashboardFinalizeForResourceGroup(
    TLQResourceGroup* group, std::uint64_t /*dashboard*/, const std::uint64_t* values,
    const std::uint64_t* indices, std::uint64_t count) {
    if (!takesCommands(__func__)) return;
    // Happens even if the group is null, so such a call still closes the open records.
    commitEncoder();
    if (!group) return;
    _impl.groupUsage->useResourceGroup(numberOf(*group), false);
    Zarn::DashboardFinalizeCommand command{
        {Zarn::KernelCommand::dashboardFinalize, sizeof command}, {}, {}};
    // Fills each slot, so that no unused one is left undefined. With a count of 1, slot 0 takes
    // the value and its index, and the rest get 0 and `noIndex`. Entries beyond the slots are
    // ignored, and indices are cut to 16 bits.
    for (std::size_t i = 0; i < std::size(command.values); ++i) {
        command.values[i] = i < count ? values[i] : 0;
        command.indices[i] = i < count ? std::uint16_t(indices[i]) : command.noIndex;
    }
    std::memcpy(Zarn::reserveKernelCommandBufferSpace(*this, sizeof command), &command,
                sizeof command);
}
