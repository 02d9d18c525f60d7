/*
 * Loads serialized trees by CPU writes, into a structure that exists or into a new one made to
 * fit.
 */
#include "driver/raytracing/serialized_structure.h"

namespace Zarn {

bool SerializedStructure::load(GantrelTellanAccelerationStructure* structure) const {
    return structure && structure->buffer()->contents() &&
           copyTo(structure->memory(), structure->accelerationStructureUniqueIdentifier());
}

Ref<GantrelTellanAccelerationStructure> SerializedStructure::newStructure(
    ZarnFenworFamilyDevice* device) const {
    const auto size = structureSize();
    const auto structure = platform::make<ZarnFenworFamilyRayTracingAccelerationStructure>();
    // A size of 0 gives none. Shared storage lets the CPU reach the memory, which load() needs.
    return size && structure->initWithDevice(device, size, 0, TLQStorageModeShared) &&
                   load(structure.get())
               ? structure
               : nullptr;
}

}  // namespace Zarn
