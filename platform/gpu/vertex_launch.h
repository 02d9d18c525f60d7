/// The launch of a vertex program. That of an indexed draw can look up which vertices are wanted.
#pragma once

#include <cstdint>

#include "platform/gpu/stand_in.h"

namespace platform::gpu {

struct VertexLaunch : Launch {
    using Launch::Launch;
    std::uint64_t indices = 0;  ///< address of the first
};

}  // namespace platform::gpu
