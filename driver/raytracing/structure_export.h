/// Writes finished structures out in the layouts that tools read. The GPU does it; what it writes
/// is its kernels' business.
#pragma once

#include "driver/raytracing/builder_stream.h"
#include "platform/gantrel/acceleration_structure.h"

namespace Zarn {

constexpr bool isGenericVersion(std::uint64_t version) {
    return version >= TLQGenericBVHHeaderVersionFirst && version <= TLQGenericBVHHeaderVersionLast;
}

/// `destination`: 64 bits for each part.
void encodeWriteGenericSizes(BuilderStream& stream,
                             const GantrelTellanAccelerationStructure& structure,
                             std::uint64_t version, std::uint64_t destination);
void encodeWriteGenericBVHStructures(BuilderStream& stream,
                                     const GantrelTellanAccelerationStructure& structure,
                                     const TLQGenericBVHBuffers& into);

}  // namespace Zarn
