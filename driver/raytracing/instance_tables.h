/// The structures that instances place, for kernels: by their place in the application's list.
#pragma once

#include <span>
#include <vector>

#include "driver/raytracing/builder_stream.h"
#include "platform/gantrel/acceleration_structure.h"

namespace Zarn {

/// None for a structure of primitives.
std::vector<GantrelTellanAccelerationStructure*> instancedStructures(
    const TLQAccelerationStructureDescriptor& descriptor);

/// Empty unless descriptors name their structures by that place.
struct InstanceTables {
    BuilderBuffer addresses;  ///< 64 bits each
    BuilderBuffer indices;    ///< 32
};
InstanceTables newInstanceTables(BuilderStream& stream,
                                 std::span<GantrelTellanAccelerationStructure* const> structures);

}  // namespace Zarn
