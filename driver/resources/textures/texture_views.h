/// Views: a second description of memory that a texture has, in another format or of fewer levels
/// and slices. Applications make lasting ones, view pools only need them for a moment.
#pragma once

#include <cstdint>
#include <memory>

#include "driver/resources/textures/texture.h"

namespace Zarn {

/// What a view shows of its parent, in the parent's terms. The faces of cubes are slices.
struct TextureViewRange {
    std::uint64_t pixelFormat = 0, textureType = 0;
    TLQRange levels, slices;
};

/// The range lies inside the parent. Whoever makes the view may change what it does not say.
TextureParams viewParams(const Texture& parent, const TextureViewRange& range);

/// Gives the view the addresses of its slices in the parent's memory, and tells the GPU. False when
/// it would look for its pixels elsewhere than the parent has them.
[[nodiscard]] bool placeView(Texture& view, const Texture& parent, std::uint32_t firstSlice);

}  // namespace Zarn
