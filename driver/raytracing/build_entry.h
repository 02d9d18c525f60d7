/// Where a build begins: it is described, measured and prepared, and then waits in a batch.
#pragma once

#include <cstdint>

#include "driver/raytracing/builder_stream.h"
#include "driver/raytracing/deferred_batches.h"

namespace Zarn {

struct BuildRequest {
    GantrelTellanAccelerationStructure* destination;
    const TLQAccelerationStructureDescriptor* descriptor;
    GantrelTellanBuffer* scratch;
    std::uint64_t scratchOffset;
};
/// One structure holds one kind of geometry.
bool isUniform(const TLQAccelerationStructureDescriptor& descriptor);
inline constexpr char mixedGeometries[] = "All geometries of a structure must be of one kind";

/// Whether a structure of that size can have something for so many keyframes.
bool hasRoomForKeyframes(const GantrelTellanAccelerationStructure& structure,
                         const TLQAccelerationStructureDescriptor& descriptor);

/// Answers why there is no build, or null.
const char* addBuild(BuilderStream& stream, DeferredBatches& batches, const BuildRequest& request);

}  // namespace Zarn
