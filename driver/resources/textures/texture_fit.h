/// Does a texture fit into the memory that it is made over? Whoever places one asks here, so that
/// no copy of a valid region, by the CPU or by the GPU, ever leaves what belongs to the texture.
#pragma once

#include <cstdint>

#include "driver/resources/textures/texture.h"

namespace Zarn {

/// Into `bytes` of memory that the texture has for itself.
bool fitsMemory(const Texture& texture, std::uint64_t bytes);
/// Into the planes and slices of its shared surface.
bool fitsSurface(const Texture& texture);
/// Whether `view` finds its pixels where `parent` has them, the first plane of the one in `plane`
/// of the other. The ranges of levels and slices have been checked.
bool fitsTexture(const Texture& view, const Texture& parent, std::uint32_t plane);

}  // namespace Zarn
