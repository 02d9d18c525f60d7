/// Trees that grow from the leaves up: what their kernels are told, and in which order they run.
/// The GPU does all of it; the CPU never waits for a size.
#pragma once

#include <span>

#include "driver/raytracing/build_inputs.h"
#include "driver/raytracing/build_records.h"
#include "driver/raytracing/bvh_sizes.h"

namespace Zarn {

SmallBuild prepareSmallBuild(BuilderStream& stream, const BuildInputs& inputs,
                             const PLOCScratchInfo& layout);
MediumBuild prepareMediumBuild(BuilderStream& stream, const BuildInputs& inputs,
                               const PLOCScratchInfo& layout);

/// `group`: how widely all builds count, see `referenceClass`; 4 for builds that run one by one
/// anyway.
void encodeBuildSmallBVHs(BuilderStream& stream, std::span<const SmallBuild> builds,
                          std::uint32_t group);
void encodeBuildMediumBVH(BuilderStream& stream, const MediumBuild& build);

}  // namespace Zarn
