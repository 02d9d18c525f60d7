/// Draws of patches, which the GPU cuts into triangles. A buffer of factors says how finely, the
/// pipeline everything else.
#pragma once

#include <cstdint>

#include "driver/hardware/tessellator_words.h"

class GantrelTellanBuffer;
class GantrelTellanResource;

namespace Zarn {

class VertexProgramVariant;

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

/// Of a render encoder.
struct Tessellation {
    // What the application has set.
    BufferPlace factors;
    std::uint32_t instanceStride = 0;  ///< of the factors, in bytes
    float factorScale = 0;

    // What the open record knows of it.
    const VertexProgramVariant* program = nullptr;  ///< for which the tessellator was set
    TessellatorUpdate sent;
    const GantrelTellanResource* residentFactors = nullptr;
    void forgetRecord() { program = nullptr, residentFactors = nullptr; }
};

}  // namespace Zarn
