/// Descriptors of acceleration structures: what an application says of its geometry before it asks
/// for sizes or for a build. Version 4 of the API has the same ones under names of its own; it only
/// names memory by address, and numbers the types anew.
#pragma once

#include <array>
#include <cstdint>
#include <iterator>
#include <vector>

#include "platform/runtime/object.h"
#include "platform/tellan/held.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanAccelerationStructure;
class GantrelTellanBuffer;

/// Where an application's data lies: in a buffer, or, in version 4, at an address.
struct TLQDataReference {
    TLQHeld<GantrelTellanBuffer> buffer;
    std::uint64_t offset = 0;
    TLQ4BufferRange range;

    explicit operator bool() const { return buffer || (range.address != 0 && range.length != 0); }
};

/// Of vertices, control points and radii: one to four numbers of 32 or of 16 bits. None stands for
/// three of 32.
enum TLQAttributeFormat : std::uint64_t {
    TLQAttributeFormatNone,
    TLQAttributeFormatFloat,
    TLQAttributeFormatFloat2,
    TLQAttributeFormatFloat3,
    TLQAttributeFormatFloat4,
    TLQAttributeFormatHalf,
    TLQAttributeFormatHalf2,
    TLQAttributeFormatHalf3,
    TLQAttributeFormatHalf4,
};
constexpr std::uint32_t TLQAttributeFormatSize(std::uint64_t format) {
    if (format == TLQAttributeFormatNone || format > TLQAttributeFormatHalf4) return 12;
    return std::uint32_t(
        format <= TLQAttributeFormatFloat4 ? format * 4 : (format - TLQAttributeFormatFloat4) * 2);
}

enum TLQAccelerationStructureUsage : std::uint32_t {
    TLQAccelerationStructureUsageRefit = 1 << 0,
    TLQAccelerationStructureUsagePreferFastBuild = 1 << 1,
    TLQAccelerationStructureUsageExtendedLimits = 1 << 2,
    TLQAccelerationStructureUsageDeterministic = 1 << 3,
    TLQAccelerationStructureUsagePreferFastIntersection = 1 << 4,
    TLQAccelerationStructureUsageMinimizeMemory = 1 << 5,
};

enum TLQAccelerationStructureRefitOptions : std::uint64_t {
    TLQAccelerationStructureRefitOptionVertexData = 1 << 0,
    TLQAccelerationStructureRefitOptionPerPrimitiveData = 1 << 1,
};

// ---- Geometries

/// Version 4 adds 6.
enum TLQGeometryType : std::uint32_t {
    TLQGeometryTypeTriangles,
    TLQGeometryTypeBoundingBoxes,
    TLQGeometryTypeCurves,
    TLQGeometryTypeMotionTriangles,
    TLQGeometryTypeMotionBoundingBoxes,
    TLQGeometryTypeMotionCurves,
};

class TLQAccelerationStructureGeometryDescriptor : public platform::Object {
public:
    static constexpr std::uint32_t version4Types = 6;

    std::uint32_t type;
    bool opaque = true, allowDuplicateIntersectionFunctionInvocation = true;
    std::uint64_t intersectionFunctionTableOffset = 0;
    TLQDataReference primitiveDataBuffer;
    std::uint64_t primitiveDataStride = 0, primitiveDataElementSize = 0;

    virtual std::uint64_t primitiveCount() const = 0;

protected:
    explicit TLQAccelerationStructureGeometryDescriptor(TLQGeometryType type) : type(type) {}
};

/// One for each keyframe; without motion just one. In version 4, motion has a single one, which
/// leads to a `TLQ4BufferRange` for each keyframe.
using TLQKeyframeData = std::vector<TLQDataReference>;

class TLQAccelerationStructureTriangleGeometryDescriptor
    : public TLQAccelerationStructureGeometryDescriptor {
public:
    TLQAccelerationStructureTriangleGeometryDescriptor()
        : TLQAccelerationStructureGeometryDescriptor(TLQGeometryTypeTriangles) {}

    std::uint64_t triangleCount = 0;
    TLQKeyframeData vertexBuffers;
    std::uint64_t vertexFormat = 0, vertexStride = 0;
    TLQDataReference indexBuffer;
    std::uint64_t indexType = 0;  ///< 0: 16 bits, else 32
    TLQDataReference transformationMatrixBuffer;
    std::uint64_t transformationMatrixLayout = 0;

    std::uint64_t primitiveCount() const override { return triangleCount; }
};

class TLQAccelerationStructureBoundingBoxGeometryDescriptor
    : public TLQAccelerationStructureGeometryDescriptor {
public:
    TLQAccelerationStructureBoundingBoxGeometryDescriptor()
        : TLQAccelerationStructureGeometryDescriptor(TLQGeometryTypeBoundingBoxes) {}

    std::uint64_t boundingBoxCount = 0, boundingBoxStride = 0;
    TLQKeyframeData boundingBoxBuffers;

    std::uint64_t primitiveCount() const override { return boundingBoxCount; }
};

/// Of segments with four control points.
enum TLQCurveBasis : std::uint64_t {
    TLQCurveBasisBSpline,
    TLQCurveBasisCatmullRom,
    TLQCurveBasisLinear,
    TLQCurveBasisBezier,
};

class TLQAccelerationStructureCurveGeometryDescriptor
    : public TLQAccelerationStructureGeometryDescriptor {
public:
    TLQAccelerationStructureCurveGeometryDescriptor()
        : TLQAccelerationStructureGeometryDescriptor(TLQGeometryTypeCurves) {}

    std::uint64_t segmentCount = 0, segmentControlPointCount = 0, controlPointCount = 0;
    TLQKeyframeData controlPointBuffers, radiusBuffers;
    std::uint64_t controlPointFormat = 0, controlPointStride = 0;
    std::uint64_t radiusFormat = 0, radiusStride = 0;
    TLQDataReference indexBuffer;
    std::uint64_t indexType = 0;
    std::uint64_t curveBasis = 0, curveType = 0, curveEndCaps = 0;

    std::uint64_t primitiveCount() const override { return segmentCount; }
};

/// The same geometry with a place for each keyframe.
template <class Geometry>
class TLQMotionForm : public Geometry {
public:
    TLQMotionForm() { this->type += TLQGeometryTypeMotionTriangles; }
};
using TLQAccelerationStructureMotionTriangleGeometryDescriptor =
    TLQMotionForm<TLQAccelerationStructureTriangleGeometryDescriptor>;
using TLQAccelerationStructureMotionBoundingBoxGeometryDescriptor =
    TLQMotionForm<TLQAccelerationStructureBoundingBoxGeometryDescriptor>;
using TLQAccelerationStructureMotionCurveGeometryDescriptor =
    TLQMotionForm<TLQAccelerationStructureCurveGeometryDescriptor>;

// ---- Structures

/// Version 4 adds 3.
enum TLQAccelerationStructureType : std::uint32_t {
    TLQAccelerationStructureTypeInstance,
    TLQAccelerationStructureTypeIndirectInstance,
    TLQAccelerationStructureTypePrimitive,
};

class TLQAccelerationStructureDescriptor : public platform::Object {
public:
    static constexpr std::uint32_t version4Types = 3;

    explicit TLQAccelerationStructureDescriptor(std::uint32_t type) : type(type) {}

    std::uint32_t type;
    std::uint32_t usage = 0;

    // Of the structure's memory, when the device makes it.
    std::uint64_t storageMode = TLQStorageModePrivate;
    std::uint64_t resourceIndex = 0;
    bool forceResourceIndex = false;

    /// Triangles, boxes, segments or instances; the most that there can be when the GPU counts.
    virtual std::uint64_t primitiveCount() const { return 0; }
};

class TLQPrimitiveAccelerationStructureDescriptor : public TLQAccelerationStructureDescriptor {
public:
    TLQPrimitiveAccelerationStructureDescriptor()
        : TLQAccelerationStructureDescriptor(TLQAccelerationStructureTypePrimitive) {}

    std::vector<Ref<TLQAccelerationStructureGeometryDescriptor>> geometryDescriptors;
    std::uint64_t motionKeyframeCount = 1;
    float motionStartTime = 0, motionEndTime = 1;
    std::uint32_t motionStartBorderMode = 0, motionEndBorderMode = 0;

    std::uint64_t primitiveCount() const override {
        std::uint64_t count = 0;
        for (const auto& geometry : geometryDescriptors) {
            if (__builtin_add_overflow(count, geometry->primitiveCount(), &count)) return ~0ull;
        }
        return count;
    }
};

class TLQInstanceAccelerationStructureDescriptor : public TLQAccelerationStructureDescriptor {
public:
    TLQInstanceAccelerationStructureDescriptor()
        : TLQInstanceAccelerationStructureDescriptor(TLQAccelerationStructureTypeInstance) {}

    std::uint64_t instanceCount = 0;
    TLQDataReference instanceDescriptorBuffer;
    std::uint64_t instanceDescriptorStride = 0;
    /// See `TLQInstanceDescriptorType`. Version 4 has motion with indirect ones only.
    std::uint64_t instanceDescriptorType = 0;
    std::uint64_t instanceTransformationMatrixLayout = 0;
    std::vector<TLQHeld<GantrelTellanAccelerationStructure>> instancedAccelerationStructures;
    TLQDataReference motionTransformBuffer;
    std::uint64_t motionTransformCount = 0, motionTransformStride = 0;
    std::uint64_t motionTransformType = 0;  ///< 0: matrices

    std::uint64_t primitiveCount() const override { return instanceCount; }

protected:
    explicit TLQInstanceAccelerationStructureDescriptor(TLQAccelerationStructureType type)
        : TLQAccelerationStructureDescriptor(type) {}
};

/// Of instances that the GPU counts: the counts of the base are the most that there can be.
class TLQIndirectInstanceAccelerationStructureDescriptor
    : public TLQInstanceAccelerationStructureDescriptor {
public:
    TLQIndirectInstanceAccelerationStructureDescriptor()
        : TLQInstanceAccelerationStructureDescriptor(TLQAccelerationStructureTypeIndirectInstance) {
    }

    TLQDataReference instanceCountBuffer, motionTransformCountBuffer;
};

// ---- Version 4

template <class Descriptor>
class TLQ4Form final : public Descriptor {
public:
    TLQ4Form() { this->type += Descriptor::version4Types; }
};
using TLQ4AccelerationStructureTriangleGeometryDescriptor =
    TLQ4Form<TLQAccelerationStructureTriangleGeometryDescriptor>;
using TLQ4AccelerationStructureBoundingBoxGeometryDescriptor =
    TLQ4Form<TLQAccelerationStructureBoundingBoxGeometryDescriptor>;
using TLQ4AccelerationStructureCurveGeometryDescriptor =
    TLQ4Form<TLQAccelerationStructureCurveGeometryDescriptor>;
using TLQ4AccelerationStructureMotionTriangleGeometryDescriptor =
    TLQ4Form<TLQAccelerationStructureMotionTriangleGeometryDescriptor>;
using TLQ4AccelerationStructureMotionBoundingBoxGeometryDescriptor =
    TLQ4Form<TLQAccelerationStructureMotionBoundingBoxGeometryDescriptor>;
using TLQ4AccelerationStructureMotionCurveGeometryDescriptor =
    TLQ4Form<TLQAccelerationStructureMotionCurveGeometryDescriptor>;
using TLQ4PrimitiveAccelerationStructureDescriptor =
    TLQ4Form<TLQPrimitiveAccelerationStructureDescriptor>;
using TLQ4InstanceAccelerationStructureDescriptor =
    TLQ4Form<TLQInstanceAccelerationStructureDescriptor>;
using TLQ4IndirectInstanceAccelerationStructureDescriptor =
    TLQ4Form<TLQIndirectInstanceAccelerationStructureDescriptor>;

// ---- Trees that tools can read, in one of several layouts

/// The parts of an exported tree, each in a buffer of its own.
enum TLQGenericBVHPart : std::size_t {
    TLQGenericBVHPartHeader,
    TLQGenericBVHPartInnerNodes,
    TLQGenericBVHPartLeafNodes,
    TLQGenericBVHPartPrimitives,
    TLQGenericBVHPartGeometries,
    TLQGenericBVHPartInstanceTransforms,
    TLQGenericBVHPartPerPrimitiveData,
    TLQGenericBVHPartControlPoints,
    TLQGenericBVHPartCount,
};

/// 256 to 261.
enum TLQGenericBVHHeaderVersionSPI : std::uint64_t {
    TLQGenericBVHHeaderVersionFirst = 256,
    TLQGenericBVHHeaderVersionLast = 261,
};

class TLQGenericBVHSizes final : public platform::Object {
public:
    std::uint64_t version = TLQGenericBVHHeaderVersionLast;
    std::array<std::uint64_t, TLQGenericBVHPartCount> sizes{};  ///< filled when the GPU is done
};

class TLQGenericBVHBuffers final : public platform::Object {
public:
    std::uint64_t version = TLQGenericBVHHeaderVersionLast;
    std::array<TLQDataReference, TLQGenericBVHPartCount> buffers;
};

// ---- Instances, as they lie in a buffer of the application

enum TLQInstanceDescriptorType : std::uint64_t {
    TLQInstanceDescriptorTypeDefault,
    TLQInstanceDescriptorTypeUserID,
    TLQInstanceDescriptorTypeMotion,
    TLQInstanceDescriptorTypeIndirect,
    TLQInstanceDescriptorTypeIndirectMotion,
};

/// Four columns of three, or three rows of four.
using TLQPackedMatrix = std::array<float, 12>;

/// Instances without a mask are never hit.
struct TLQInstanceDescriptor {
    TLQPackedMatrix transformationMatrix;
    std::uint32_t options, mask, intersectionFunctionTableOffset;
    std::uint32_t accelerationStructureIndex;  ///< among the instanced ones
};
struct TLQUserIDInstanceDescriptor : TLQInstanceDescriptor {
    std::uint32_t userID;
};
struct TLQMotionInstanceDescriptor {
    std::uint32_t options, mask, intersectionFunctionTableOffset, accelerationStructureIndex;
    std::uint32_t userID;
    std::uint32_t motionTransformsStartIndex, motionTransformsCount;
    std::uint32_t motionStartBorderMode, motionEndBorderMode;
    float motionStartTime, motionEndTime;
};
/// Written by the GPU, which knows structures by their resource index.
struct TLQIndirectInstanceDescriptor {
    TLQPackedMatrix transformationMatrix;
    std::uint32_t options, mask, intersectionFunctionTableOffset, userID;
    std::uint64_t accelerationStructureID;
};
struct TLQIndirectMotionInstanceDescriptor {
    std::uint32_t options, mask, intersectionFunctionTableOffset, userID;
    std::uint64_t accelerationStructureID;
    std::uint32_t motionTransformsStartIndex, motionTransformsCount;
    std::uint32_t motionStartBorderMode, motionEndBorderMode;
    float motionStartTime, motionEndTime;
};

constexpr std::uint64_t TLQInstanceDescriptorSize(std::uint64_t type) {
    constexpr std::uint64_t sizes[] = {
        sizeof(TLQInstanceDescriptor), sizeof(TLQUserIDInstanceDescriptor),
        sizeof(TLQMotionInstanceDescriptor), sizeof(TLQIndirectInstanceDescriptor),
        sizeof(TLQIndirectMotionInstanceDescriptor)};
    return type < std::size(sizes) ? sizes[type] : 0;
}
