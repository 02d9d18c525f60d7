/// Whole structures in GPU memory: header, tree, leaves, and room for what is copied into them.
#pragma once

#include <cstdint>

#include "driver/hardware/bvh_builder_records.h"

namespace platform::gpu {

class BVHScene;
struct InstanceInputs;
struct Launch;
struct PrimitiveInputs;

struct BVHStructurePlan {
    Zarn::Counted destination;
    std::uint64_t identifier;
    Zarn::BVHVersion version;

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
    std::uint32_t toldLeafBytes = 0;         ///< see `BVHHeader`
};
/// At most, with so many leaves.
std::uint64_t structureBytes(const BVHStructurePlan& plan, Zarn::BVHLeafKind kind,
                             std::uint32_t leaves);
void buildStructure(const Launch& launch, const BVHScene& scene, const BVHStructurePlan& plan);

// Refits take new places from the scene. The tree stays as it is, but for its boxes. What there is
// and how it lies the structure knows itself, also how its instances move.

void refitPrimitives(const Launch& launch, PrimitiveInputs inputs, std::uint64_t address);
void refitInstances(const Launch& launch, InstanceInputs inputs, std::uint64_t address);

}  // namespace platform::gpu
