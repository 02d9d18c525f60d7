/// The serialized form of trees for the GPU's own traversal, read on the CPU. It comes from a file
/// and nobody knows who wrote that, so every place in it is checked before anything is changed.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "driver/resources/acceleration_structure.h"

namespace Zarn {

struct SerializedStructure {
    std::span<const std::uint8_t> bytes;
    std::uint32_t generation;  ///< of the GPU that shall traverse it
    /// Of a structure of instances: those that it refers to.
    std::optional<GantrelInstancedStructures> children = {};

    /// Of the structure; 0 when the bytes are damaged, or not what the caller takes them for.
    std::uint64_t structureSize() const;
    /// False, and nothing has changed, also when the CPU cannot reach the structure's memory.
    bool load(GantrelTellanAccelerationStructure* structure) const;
    /// None instead of false.
    Ref<GantrelTellanAccelerationStructure> newStructure(ZarnFenworFamilyDevice* device) const;
};

}  // namespace Zarn
