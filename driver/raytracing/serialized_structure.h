/// Serialized trees for the GPU's own traversal, loaded on the CPU.
#pragma once

#include "driver/resources/acceleration_structure.h"
#include "platform/gantrel/serialized_structure.h"

namespace Zarn {

struct SerializedStructure : GantrelSerializedStructure {
    /// False, and nothing has changed, also when the CPU cannot reach the structure's memory.
    bool load(GantrelTellanAccelerationStructure* structure) const;
    /// None instead of false.
    Ref<GantrelTellanAccelerationStructure> newStructure(ZarnFenworFamilyDevice* device) const;
};

}  // namespace Zarn
