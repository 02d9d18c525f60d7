/// Scratch memory, as programs use it that really build trees. Nobody here needs what lies there,
/// so every array that a record names is written over: whoever keeps something else in the same
/// place loses it, and one that reaches over the end of its resource is a fault.
#pragma once

#include <cstdint>

#include "driver/hardware/bvh_builder_records.h"

namespace platform::gpu {

struct Launch;

/// Nothing happens without an address.
void fillScratch(const Launch& launch, std::uint64_t address, std::uint64_t bytes);
void fillScratch(const Launch& launch, const Zarn::BVHSmallBuildParams& params);
void fillScratch(const Launch& launch, const Zarn::GBVHBindings& bindings);
void fillScratch(const Launch& launch, const Zarn::WideBuildParams& params);
/// Of one geometry with so many triangles.
void fillScratch(const Launch& launch, const Zarn::TrianglePairingParams& params,
                 std::uint64_t triangles);

}  // namespace platform::gpu
