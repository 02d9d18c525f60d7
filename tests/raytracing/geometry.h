/// What applications build trees of, in short.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/gantrel/acceleration_structure.h"

namespace Zarn {

/// A geometry, or the instances that a whole structure consists of.
struct Geometry {
    // Left null for instances. describe() looks at this pointer in the first entry to choose
    // between the two kinds of structure.
    Ref<TLQAccelerationStructureGeometryDescriptor> geometry;
    std::uint64_t instances = 0, motionTransforms = 0;
};

inline Geometry triangles(std::uint64_t count) {
    const auto geometry = platform::make<TLQAccelerationStructureTriangleGeometryDescriptor>();
    geometry->triangleCount = count;
    return {geometry};
}

inline Geometry movingTriangles(std::uint64_t count, std::size_t keyframes) {
    const auto geometry =
        platform::make<TLQAccelerationStructureMotionTriangleGeometryDescriptor>();
    geometry->triangleCount = count;
    // The number of buffers stands for the number of keyframes. The entries stay as they are made,
    // without vertices, so such a geometry serves for counting and sizing, not for a build.
    geometry->vertexBuffers.resize(keyframes);
    return {geometry};
}

inline Geometry boxes(std::uint64_t count) {
    const auto geometry = platform::make<TLQAccelerationStructureBoundingBoxGeometryDescriptor>();
    geometry->boundingBoxCount = count;
    return {geometry};
}

inline Geometry curves(std::uint64_t count, std::uint64_t controlPoints) {
    const auto geometry = platform::make<TLQAccelerationStructureCurveGeometryDescriptor>();
    geometry->segmentCount = count;
    geometry->controlPointCount = controlPoints;
    return {geometry};
}

inline Geometry movingCurves(std::uint64_t count, std::uint64_t controlPoints,
                             std::size_t keyframes) {
    const auto geometry = platform::make<TLQAccelerationStructureMotionCurveGeometryDescriptor>();
    geometry->segmentCount = count;
    geometry->controlPointCount = controlPoints;
    geometry->controlPointBuffers.resize(keyframes);
    return {geometry};
}

// The null geometry marks these as instances, and zero transforms make describe() choose
// descriptor type 0.
inline Geometry instances(std::uint64_t count) { return {nullptr, count, 0}; }
inline Geometry movingInstances(std::uint64_t count, std::uint64_t transforms) {
    return {nullptr, count, transforms};
}

// For instances the first entry alone counts: later entries and `keyframes` are ignored.
inline Ref<TLQAccelerationStructureDescriptor> describe(const std::vector<Geometry>& geometries,
                                                        std::uint32_t usage = 0,
                                                        std::uint64_t keyframes = 1) {
    // An empty list does not count as instances. It gives a primitive descriptor without
    // geometries.
    if (!geometries.empty() && !geometries[0].geometry) {
        const auto descriptor = platform::make<TLQInstanceAccelerationStructureDescriptor>();
        descriptor->usage = usage;
        descriptor->instanceCount = geometries[0].instances;
        descriptor->motionTransformCount = geometries[0].motionTransforms;
        constexpr std::uint64_t motion = 2, components = 1;
        // The type follows from the transforms: instances(7) gives type 0, while
        // movingInstances(7, 14) gives type 2 with a transform count of 14.
        descriptor->instanceDescriptorType = geometries[0].motionTransforms ? motion : 0;
        descriptor->motionTransformType = components;
        return descriptor;
    }
    const auto descriptor = platform::make<TLQPrimitiveAccelerationStructureDescriptor>();
    descriptor->usage = usage;
    descriptor->motionKeyframeCount = keyframes;
    // Once the first entry is a geometry, the others have to be geometries too, since their
    // pointers are passed on as they are, null or not.
    for (const auto& geometry : geometries) {
        descriptor->geometryDescriptors.push_back(geometry.geometry);
    }
    return descriptor;
}

}  // namespace Zarn
