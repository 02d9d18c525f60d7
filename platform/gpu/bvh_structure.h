/// Whole structures in GPU memory: header, tree, leaves, and room for what is copied into them.
#pragma once

#include <cstdint>

#include "driver/hardware/bvh_builder_records.h"

namespace platform::gpu {

class BVHScene;
struct Launch;

struct BVHStructurePlan {
    Zarn::Counted destination;
    std::uint64_t identifier;
    Zarn::BVHVersion version;
    std::uint32_t leafBytes;

    // Of primitives; the records of their geometries end up in the table.
    std::uint64_t geometries = 0;
    std::uint32_t geometryCount = 0;
    std::uint64_t dataBytes = 0;
    std::uint32_t controlPointCount = 0;  ///< of all keyframes
    std::uint32_t keyframes = 1;
    float startTime = 0, endTime = 1;
    std::uint32_t startBorderMode = 0, endBorderMode = 0;

    std::uint64_t motionTransformBytes = 0;  ///< of instances
    std::uint64_t refitBytes = 0;            ///< behind everything else
};
void buildStructure(const Launch& launch, const BVHScene& scene, const BVHStructurePlan& plan);

/// Takes new places from the scene. The tree stays as it is, but for its boxes.
void refitStructure(const Launch& launch, const BVHScene& scene, std::uint64_t address);

}  // namespace platform::gpu
