/// Draws of patches, which the GPU cuts into triangles. A buffer of factors says how finely, the
/// pipeline everything else.
#pragma once

#include <cstdint>

class GantrelTellanBuffer;

namespace Zarn {

/// Nowhere without a buffer.
struct BufferPlace {
    GantrelTellanBuffer* buffer = nullptr;
    std::uint64_t offset = 0;
    friend bool operator==(const BufferPlace&, const BufferPlace&) = default;
};

struct Patches {
    std::uint32_t controlPoints = 0;
    BufferPlace indices, controlPointIndices;  ///< of those that are drawn; none: all in a row
};

/// What the application has set.
struct Tessellation {
    BufferPlace factors;
    std::uint32_t instanceStride = 0;  ///< of the factors, in bytes
    float factorScale = 0;
};

}  // namespace Zarn
