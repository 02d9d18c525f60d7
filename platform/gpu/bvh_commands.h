/// Trees that the host builds itself, for devices whose driver doesn't. Each command of an encoder
/// is one launch of one program, which finds a record and does everything that it says.
#pragma once

#include <cstdint>

#include "platform/gpu/bvh_copies.h"
#include "platform/gpu/bvh_scene.h"
#include "platform/gpu/bvh_structure.h"

namespace platform::gpu {

struct BVHCommand {
    enum class Kind : std::uint32_t {
        build,
        refit,
        copy,
        serialize,
        deserialize,
        // Numbers, as wide as the destination
        writeUsedSize,
        writeSerializedSize,
        writeDeserializedSize,
        writeSerializationData,
        writeDepth,
    };
    Kind kind{};
    Zarn::CopyParams bytes;  ///< what it reads and writes; refits can do that in one place

    // Of builds and refits
    bool hasInstances = false;  ///< else primitives
    std::uint32_t refitOptions = ~0u;
    BVHStructurePlan plan;
    PrimitiveInputs primitives;
    InstanceInputs instances;
    std::uint64_t instanceCounter = 0;  ///< where the GPU has counted them, if it did
    Zarn::MotionTransformParams transforms;
    std::uint32_t transformCount = 0;

    bool hasChildren = false;  ///< of files
    BVHChildren children;
};

constexpr std::uint32_t bvhCommandSlot = 0;
void runBVHCommand(Launch& launch);

}  // namespace platform::gpu
