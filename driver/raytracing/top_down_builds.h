/// Trees that grow from the root down: the GPU cuts the primitives again and again, a fixed number
/// of times, and then makes the structure of what it has found, in one of two ways.
#pragma once

#include "driver/raytracing/build_inputs.h"
#include "driver/raytracing/build_records.h"

namespace Zarn {

TopDownBuild prepareTopDownBuild(BuilderStream& stream, const BuildInputs& inputs,
                                 const TopDownScratchInfo& layout);
void encodeTopDownBuild(BuilderStream& stream, const TopDownBuild& build);

/// Rounds of cutting.
std::uint32_t iterationCount(const BVHDescriptor& descriptor);
/// References with motion: for a structure of instances once more for each half of the time.
std::uint64_t temporalReferenceCount(const BVHDescriptor& descriptor);

// Structures of what was found.

void encodeBuildSAHAwareBVH8(BuilderStream& stream, const TopDownBuild& build);
void encodeEncodeRiaBvh(BuilderStream& stream, const TopDownBuild& build);

}  // namespace Zarn
