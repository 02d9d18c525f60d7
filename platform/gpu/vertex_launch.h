/// The launch of a vertex program, which can look up what it is drawn with.
#pragma once

#include <cstdint>

#include "platform/gpu/stand_in.h"

namespace platform::gpu {

struct DrawPlaces {
    std::uint64_t words = 0;    ///< address of the draw itself
    std::uint64_t indices = 0;  ///< of the first one; 0: the draw has none
};

struct VertexLaunch : Launch {
    using Launch::Launch;
    DrawPlaces draw;
};

}  // namespace platform::gpu
