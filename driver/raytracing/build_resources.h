/// What kernels learn of an application's geometry: a record for each, with the addresses of its
/// data. The buffers behind them become resident.
#pragma once

#include "driver/raytracing/builder_stream.h"
#include "driver/raytracing/bvh_descriptor.h"

namespace Zarn {

/// `instanceInputs`: the address of what a top-down build prepares of its instances, or 0.
BuilderBuffer newResourceBuffer(BuilderStream& stream, const BVHDescriptor& descriptor,
                                const TLQAccelerationStructureDescriptor& application,
                                std::uint64_t instanceInputs);

}  // namespace Zarn
