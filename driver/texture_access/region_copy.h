/// CPU copies of texture regions: the one way in for everybody who reads or replaces a box of a
/// texture. Finds the elements in whatever layout the level has.
#pragma once

#include <cstdint>

#include "driver/texture_access/texture_description.h"

namespace Zarn {

/// A level's size in elements as twiddled levels address it; the GPU rounds it up to powers of two.
struct AddressingSize {
    std::uint32_t widthInBlocks, heightInBlocks;
};
AddressingSize addressingSize(const TextureDescription& texture, std::uint32_t level,
                              bool isLevelTiled);

/// Whether the request may proceed; else the first thing that is wrong with it is logged. `level`
/// counts from the view's first.
bool validateRegion(const TextureDescription& texture, const TextureRegion& region,
                    std::uint32_t slice, std::uint32_t level, const ClientImage& client);

/// Copies a region that was found valid. Pages that a sparse texture has not mapped yet are mapped
/// by writes, as far as there are free ones; else their elements are left out. False when the CPU
/// cannot copy such a texture, or when somebody else stored a part of it without its pixels.
bool copyRegion(const TextureDescription& texture, const LevelMemory& level,
                const TextureRegion& region, const ClientImage& client, CopyDirection direction);

}  // namespace Zarn
