#include "driver/programs/state_loader_programs_tracker.h"

#include <iterator>
#include <utility>

#include "driver/device/device.h"
#include "driver/programs/program_variant.h"

namespace Zarn {
namespace {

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

void StateLoaderProgramsTracker::add(const ProgramVariant& variant, const WrittenProgram& program) {
    _programs.push_back({variant.loadState.encoder.variant(), variant.about.identifier, program});
}

void StateLoaderProgramsTracker::appendProgramAddressTables(Device& device,
                                                            TLQProgramAddressTables& tables,
                                                            TLQPipelineBinaries& binaries,
                                                            const std::string& name) {
    for (const auto& [kind, debugIdentifier, copy] : std::exchange(_programs, {})) {
        const auto& table =
            tables.emplace_back(platform::make<_TLQProgramAddressTableMappedBinary>());
        table->mappedAddress = copy.gpu;
        table->mappedSize = copy.size;
        table->binaryUniqueId = device.nextProgramIdentifier++;
        table->type = name.empty() ? defaultName(kind) : name;

        const auto& binary =
            binaries[table->type].emplace_back(platform::make<_TLQPipelineStateBinary>());
        binary->binary = platform::Data::copy(copy.cpu, copy.size);
        binary->uniqueIdentifier = table->binaryUniqueId;
        binary->debugIdentifier = debugIdentifier;
    }
}

}  // namespace Zarn
