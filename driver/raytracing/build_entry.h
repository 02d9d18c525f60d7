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
/// Answers why there is no build, or null.
const char* addBuild(BuilderStream& stream, DeferredBatches& batches, const BuildRequest& request);

}  // namespace Zarn
