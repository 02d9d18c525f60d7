/// Draws of patches, which the GPU cuts into triangles. A buffer of factors says how finely, the
/// pipeline everything else.
#pragma once

#include <cstdint>

#include "driver/resources/buffer_place.h"

namespace Zarn {

/// What the application has set.
struct Tessellation {
    BufferPlace factors;
    std::uint32_t instanceStride = 0;  ///< of the factors, in bytes
    float factorScale = 1;
};

}  // namespace Zarn
