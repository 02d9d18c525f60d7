/*
 * Each of the three calls tells the open record of a use and then notes it in a list of its own.
 * When the encoder opens another record, `useAgain` plays the lists back into it.
 */
#include "driver/submission/declared_resources.h"

#include "driver/device/device.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {
namespace {

void makeResident(ContextCommon& context, GantrelTellanResidencySet& set, std::uint32_t usage) {
    GantrelResourceListAddResource(context.storage.resourceList, set.residencyInfo(), usage);
    // Or-ed in, so a set can raise the flag and never clears what the record already has.
    context.writesCompressed |= !context.device.host.skipResidencySetFlushes;
}

}  // namespace

void DeclaredResources::use(ContextCommon& context, GantrelTellanResource& resource,
                            std::uint32_t usage, std::uint32_t groupUsage) {
    context.useResourceCommon(resource, usage, groupUsage);
    _resources.push_back({&resource, usage, groupUsage});
}

void DeclaredResources::useHeap(ContextCommon& context, _TLQAllocation& heap, std::uint32_t usage) {
    context.useHeap(heap, usage);
    _heaps.push_back({&heap, usage});
}

void DeclaredResources::useResidencySet(ContextCommon& context, GantrelTellanResidencySet& set,
                                        std::uint32_t usage) {
    context.keep(&set);
    makeResident(context, set, usage);
    _residencySets.push_back({&set, usage});
}

// It calls the context and not `use` and its siblings: those would append to the lists that are
// being walked here. An object declared twice stands in its list twice and is told twice.
void DeclaredResources::useAgain(ContextCommon& context) const {
    for (const auto& [resource, usage, groupUsage] : _resources) {
        context.useResourceCommon(*resource, usage, groupUsage);
    }
    for (const auto& [heap, usage] : _heaps) context.useHeap(*heap, usage);
    for (const auto& [set, usage] : _residencySets) makeResident(context, *set, usage);
}

}  // namespace Zarn
