/// What every program of a pass can look up.
#pragma once

#include <array>
#include <cstdint>

namespace Zarn {

struct PassConstants {
    /// Arrays of addresses, by what argument buffers hold for the objects.
    std::uint64_t indirectCommandBuffers = 0, pipelines = 0;
    std::array<std::array<float, 2>, 8> samplePositions{};  ///< in pixels
    std::uint64_t privateData = 0;  ///< address of what the runtime tells programs
};
static_assert(sizeof(PassConstants) == 88);

}  // namespace Zarn
