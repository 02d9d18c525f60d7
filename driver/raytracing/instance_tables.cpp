/*
 * Collects the structures that an instance descriptor names and writes two parallel tables for
 * them, one of GPU addresses and one of resource indices. A structure has the same position in the
 * descriptor and in both tables.
 */
#include "driver/raytracing/instance_tables.h"

#include <algorithm>

namespace Zarn {

// Other kinds of descriptor give an empty list. The pointers are not owned, and null entries are
// kept so that positions do not shift.
std::vector<GantrelTellanAccelerationStructure*> instancedStructures(
    const TLQAccelerationStructureDescriptor& descriptor) {
    std::vector<GantrelTellanAccelerationStructure*> structures;
    if (const auto* instances =
            dynamic_cast<const TLQInstanceAccelerationStructureDescriptor*>(&descriptor)) {
        for (const auto& structure : instances->instancedAccelerationStructures) {
            structures.push_back(structure.get());
        }
    }
    return structures;
}

InstanceTables newInstanceTables(BuilderStream& stream,
                                 std::span<GantrelTellanAccelerationStructure* const> structures) {
    // At least one entry, so that no allocation of zero bytes is requested. Three structures take
    // 24 bytes of addresses and 12 of indices.
    const auto count = std::max<std::size_t>(structures.size(), 1);
    const InstanceTables tables{
        stream.BuilderBufferForPrivateAllocation(count * sizeof(std::uint64_t), false),
        stream.BuilderBufferForPrivateAllocation(count * sizeof(std::uint32_t), false)};
    for (std::size_t i = 0; i < structures.size(); ++i) {
        // The slot of a missing structure is not written, and those after it keep their positions.
        if (!structures[i]) continue;
        const std::uint64_t address = structures[i]->gpuAddress();
        const std::uint32_t index = structures[i]->resourceIndex();
        std::memcpy(tables.addresses.cpuAddress + i * sizeof address, &address, sizeof address);
        std::memcpy(tables.indices.cpuAddress + i * sizeof index, &index, sizeof index);
    }
    return tables;
}

}  // namespace Zarn
