/*
 * Turns the recorded copies of state-load programs into entries that tools can read. Recorded
 * copies wait in one list, from which the variants of a kind can be asked for without changing it.
 * The handover empties that list and makes two objects of each copy: a table entry with its GPU
 * address and size, and a binary with its bytes. Ask for the variants first, as nothing is left to
 * find afterwards.
 */
#include "driver/programs/state_loader_programs_tracker.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "driver/device/device.h"
#include "driver/programs/program_variant.h"

namespace Zarn {
namespace {

// The kind's numeric value is the index, so the names must stay in the order of the enumeration. A
// kind past the end gets an empty name.
std::string defaultName(ProgramVariantType kind) {
    constexpr const char* names[] = {"vertex-sl",
                                     "fragment-sl",
                                     "tile-vertex-sl",
                                     "tile-sl",
                                     "object-sl",
                                     "object-sw-sl",
                                     "mesh-sl",
                                     "mesh-sw-sl",
                                     "compute-sl",
                                     "bgo-sl",
                                     "eot-sl",
                                     "eot-sw-sl",
                                     "intersection-sl",
                                     "blit-vertex-sl",
                                     "blit-fragment-sl",
                                     "blit-compute-sl",
                                     "blit-vertex-fast-clear-sl",
                                     "clear-visibility-sl",
                                     "passthrough-vertex-sl",
                                     "dummy-feedback-fragment-sl",
                                     "das-sl"};
    const auto index = std::size_t(kind);
    return index < std::size(names) ? names[index] : "";
}

}  // namespace

std::vector<const ProgramVariant*> StateLoaderProgramsTracker::programs(
    ProgramVariantType kind) const {
    // A variant written several times is listed once, at the place of its first copy.
    std::vector<const ProgramVariant*> found;
    for (const auto& [variant, copy] : _programs) {
        const bool isNew = std::ranges::find(found, variant) == found.end();
        if (isNew && variant->loadState.encoder.variant() == kind) found.push_back(variant);
    }
    return found;
}

void StateLoaderProgramsTracker::appendProgramAddressTables(Device& device,
                                                            TLQProgramAddressTables& tables,
                                                            TLQPipelineBinaries& binaries,
                                                            const std::string& name) {
    // Swapping in an empty list keeps a later call from handing over the same copies again.
    // Variants are read here, so they must outlive their recording until this call.
    for (const auto& [variant, copy] : std::exchange(_programs, {})) {
        const auto kind = variant->loadState.encoder.variant();
        const auto& table =
            tables.emplace_back(platform::make<_TLQProgramAddressTableMappedBinary>());
        table->mappedAddress = copy.gpu;
        table->mappedSize = copy.size;
        // The binary below takes the same number, which ties it to this address range.
        table->binaryUniqueId = device.nextProgramIdentifier++;
        table->type = name.empty() ? defaultName(kind) : name;

        const auto& binary =
            binaries[table->type].emplace_back(platform::make<_TLQPipelineStateBinary>());
        binary->binary = platform::Data::copy(copy.cpu, copy.size);
        binary->uniqueIdentifier = table->binaryUniqueId;
        binary->debugIdentifier = variant->about.identifier;
    }
}

}  // namespace Zarn
