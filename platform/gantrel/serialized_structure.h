/// The serialized form of acceleration structures, read on the CPU. It comes from a file and nobody
/// knows who wrote that, so every place in it is checked before anything is changed.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "platform/gantrel/acceleration_structure.h"

struct GantrelSerializedStructure {
    std::span<const std::uint8_t> bytes;
    std::uint32_t generation;  ///< of the GPU that shall traverse it; 0 for what programs traverse
    /// Of a structure of instances: those that it refers to.
    std::optional<GantrelInstancedStructures> children = {};

    /// Of the structure; 0 when the bytes are damaged, or not what the caller takes them for.
    std::uint64_t structureSize() const;
    /// False, and nothing has changed, where it does not fit. `identifier`: of the new structure.
    bool copyTo(std::span<std::uint8_t> structure, std::uint64_t identifier) const;
};
