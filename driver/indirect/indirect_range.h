/// Which commands of an indirect command buffer a pass runs.
#pragma once

#include <cstdint>

class GantrelTellanResource;

namespace Zarn {

/// As the CPU knows it, or as memory says when the GPU gets there.
struct IndirectRange {
    std::uint32_t first = 0, count = 0;  ///< `count` is not 0, and the buffer has them
    std::uint64_t address = 0;
    GantrelTellanResource* resource = nullptr;  ///< holds it; none when it is resident anyway
};

}  // namespace Zarn
