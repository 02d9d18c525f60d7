/// What a tree keeps for its application beside boxes and leaves: data of the primitives, points of
/// curves, and how instances move. It lies in front of the tree's contents.
///
/// The descriptor of a refit may tell of more than the structure was built with, and what a loaded
/// structure says of itself may be wrong: what has no room is a fault.
#pragma once

#include <cstdint>

#include "driver/hardware/bvh_builder_records.h"

namespace platform::gpu {

struct Launch;

/// Of so many geometries.
void copyPrimitiveData(const Launch& launch, std::uint64_t tree, std::uint64_t geometries,
                       std::uint64_t count);
/// Positions and radii of all curves, one keyframe after the other. `offset`: in the tree.
void copyControlPoints(const Launch& launch, std::uint64_t tree, std::uint64_t offset,
                       const Zarn::ControlPointParams& params);
/// At most so many.
void copyMotionTransforms(const Launch& launch, std::uint64_t tree, std::uint64_t offset,
                          const Zarn::MotionTransformParams& params, std::uint64_t most);

}  // namespace platform::gpu
