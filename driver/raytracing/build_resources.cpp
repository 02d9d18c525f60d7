#include "driver/raytracing/build_resources.h"

#include <algorithm>

#include "driver/common/bits.h"

namespace Zarn {
namespace {

/// Writes the records of a structure's geometries, and behind them where the data of each keyframe
/// lie. Version 4 has that list in memory of its own.
class GeometryWriter {
public:
    GeometryWriter(BuilderStream& stream, const BVHDescriptor& descriptor, bool isClassic)
        : _stream(stream),
          _keyframes(isEmpty(descriptor) ? 1 : std::max(descriptor.motionKeyframeCount, 1u)),
          _hasSlots(isClassic && _keyframes > 1),
          _isMoving(isClassic ? descriptor.motionKeyframeCount >= 2
                              : bool(descriptor.flags.get<BVHFlags::MotionKeyframes>())) {
        const std::uint64_t lists = descriptor.leafClass() == BVHLeafClass::curves ? 2 : 1;
        const auto slots = _hasSlots ? lists * _keyframes * sizeof(BVHKeyframeSlot) : 0;
        const std::uint64_t count = std::max(descriptor.geometryCount, 1u);
        buffer = stream.BuilderBufferForPrivateAllocation(
            count * (sizeof(BVHGeometryRecord) + slots), false);
        _nextSlot = count * sizeof(BVHGeometryRecord);
    }

    void add(const TLQAccelerationStructureGeometryDescriptor& geometry);

    BuilderBuffer buffer;

private:
    /// Nobody looks for the keyframes of nothing, and there may be billions.
    static bool isEmpty(const BVHDescriptor& descriptor) {
        return descriptor.primitiveCount == 0 && descriptor.controlPointCount == 0;
    }
    std::uint64_t addressOf(const TLQDataReference& data) {
        if (!data) return 0;
        _stream.use(data.buffer.get(), BuilderStream::reads);
        return GantrelDataAddress(data);
    }
    std::uint64_t addressOf(const TLQKeyframeData& data);

    void addTriangles(BVHGeometryRecord& record,
                      const TLQAccelerationStructureTriangleGeometryDescriptor& triangles);
    void addBoxes(BVHGeometryRecord& record,
                  const TLQAccelerationStructureBoundingBoxGeometryDescriptor& boxes);
    void addCurves(BVHGeometryRecord& record,
                   const TLQAccelerationStructureCurveGeometryDescriptor& curves);

    BuilderStream& _stream;
    const std::uint32_t _keyframes;
    const bool _hasSlots, _isMoving;
    std::uint64_t _nextSlot;
    // Of all geometries so far.
    std::uint32_t _geometries = 0, _primitives = 0, _controlPoints = 0;
    std::uint64_t _dataBytes = 0;
};

/// Keyframes that the application forgot look like its last one.
std::uint64_t GeometryWriter::addressOf(const TLQKeyframeData& data) {
    if (data.empty()) return 0;
    if (!_hasSlots) return addressOf(data.front());
    const auto list = _nextSlot;
    for (std::uint32_t i = 0; i < _keyframes; ++i) {
        const BVHKeyframeSlot slot{addressOf(data[std::min<std::size_t>(i, data.size() - 1)])};
        std::memcpy(buffer.cpuAddress + _nextSlot, &slot, sizeof slot);
        _nextSlot += sizeof slot;
    }
    return buffer.gpuAddress + list;
}

constexpr std::uint8_t widthOfIndices(std::uint64_t indexType) {
    return std::uint8_t((indexType ? 4 : 2) << 4);
}

/// Without a stride, elements follow each other.
std::uint32_t strideOr(std::uint64_t stride, std::uint64_t format) {
    return stride ? std::uint32_t(stride) : TLQAttributeFormatSize(format);
}

void GeometryWriter::addTriangles(
    BVHGeometryRecord& record,
    const TLQAccelerationStructureTriangleGeometryDescriptor& triangles) {
    record.vertices = addressOf(triangles.vertexBuffers);
    record.indices = addressOf(triangles.indexBuffer);
    record.transform = addressOf(triangles.transformationMatrixBuffer);
    record.vertexStride = strideOr(triangles.vertexStride, triangles.vertexFormat);
    record.vertexFormat = std::uint16_t(triangles.vertexFormat);
    record.rowMajorTransform = triangles.transformationMatrixLayout == 1;
    record.indexWidths = triangles.indexBuffer ? widthOfIndices(triangles.indexType) : 0;
}

void GeometryWriter::addBoxes(BVHGeometryRecord& record,
                              const TLQAccelerationStructureBoundingBoxGeometryDescriptor& boxes) {
    record.boxes = addressOf(boxes.boundingBoxBuffers);
    record.boxStride = std::uint32_t(boxes.boundingBoxStride);
}

void GeometryWriter::addCurves(BVHGeometryRecord& record,
                               const TLQAccelerationStructureCurveGeometryDescriptor& curves) {
    record.controlPoints = addressOf(curves.controlPointBuffers);
    record.radii = addressOf(curves.radiusBuffers);
    record.indices = addressOf(curves.indexBuffer);
    record.indexWidths = widthOfIndices(curves.indexType);
    record.controlPointStride = strideOr(curves.controlPointStride, curves.controlPointFormat);
    record.radiusStride = strideOr(curves.radiusStride, curves.radiusFormat);
    record.controlPointFormat = std::uint32_t(curves.controlPointFormat);
    record.radiusFormat = std::uint8_t(curves.radiusFormat);
    record.curveBasis = std::uint8_t(curves.curveBasis);
    record.curveType = std::uint8_t(curves.curveType);
    record.curveEndCaps = std::uint8_t(curves.curveEndCaps);
    record.firstControlPoint = _controlPoints;
    record.segmentControlPointCount = std::uint32_t(curves.segmentControlPointCount);
    record.controlPointCount = std::uint32_t(curves.controlPointCount);
    // In a moving structure, those of curves that rest are there for each keyframe too.
    _controlPoints += record.controlPointCount * _keyframes;
}

void GeometryWriter::add(const TLQAccelerationStructureGeometryDescriptor& geometry) {
    constexpr std::uint32_t isOpaque = 1, isMoving = 2;
    constexpr std::uint64_t largestAlignment = 32;
    BVHGeometryRecord record;
    if (const auto* triangles =
            dynamic_cast<const TLQAccelerationStructureTriangleGeometryDescriptor*>(&geometry)) {
        addTriangles(record, *triangles);
    } else if (const auto* boxes =
                   dynamic_cast<const TLQAccelerationStructureBoundingBoxGeometryDescriptor*>(
                       &geometry)) {
        addBoxes(record, *boxes);
    } else if (const auto* curves =
                   dynamic_cast<const TLQAccelerationStructureCurveGeometryDescriptor*>(
                       &geometry)) {
        addCurves(record, *curves);
    }
    record.primitiveCount = std::uint32_t(geometry.primitiveCount());
    record.intersectionFunctionTableOffset =
        std::uint32_t(geometry.intersectionFunctionTableOffset);
    record.flags = (geometry.opaque ? isOpaque : 0) | (_isMoving ? isMoving : 0);
    record.firstPrimitive = _primitives;
    record.dataOffset = _dataBytes;
    if (const auto element = geometry.primitiveDataElementSize) {
        record.data = addressOf(geometry.primitiveDataBuffer);
        record.sourceDataStride = std::uint32_t(geometry.primitiveDataStride);
        record.dataElementSize = std::uint32_t(element);
        record.dataStride =
            std::uint32_t(roundUp(element, std::min(nextPowerOfTwo(element), largestAlignment)));
    }
    std::memcpy(buffer.cpuAddress + _geometries++ * sizeof record, &record, sizeof record);
    _primitives += record.primitiveCount;
    _dataBytes += roundUp(std::uint64_t(record.primitiveCount) * record.dataStride, 32);
}

void useInstances(BuilderStream& stream,
                  const TLQInstanceAccelerationStructureDescriptor& instances) {
    const auto use = [&](const TLQDataReference& data) {
        stream.use(data.buffer.get(), BuilderStream::reads);
    };
    use(instances.instanceDescriptorBuffer);
    use(instances.motionTransformBuffer);
    if (const auto* indirect =
            dynamic_cast<const TLQIndirectInstanceAccelerationStructureDescriptor*>(&instances)) {
        use(indirect->instanceCountBuffer);
        use(indirect->motionTransformCountBuffer);
    }
    for (const auto& child : instances.instancedAccelerationStructures) {
        if (!child) continue;
        stream.use(child->buffer(), BuilderStream::reads);
        // Refits look it up by its index, which must not become another structure's before.
        stream.encoder.impl().common.keep(child.get());
    }
}

}  // namespace

BuilderBuffer newResourceBuffer(BuilderStream& stream, const BVHDescriptor& descriptor,
                                const TLQAccelerationStructureDescriptor& application,
                                std::uint64_t instanceInputs) {
    if (const auto* instances =
            dynamic_cast<const TLQInstanceAccelerationStructureDescriptor*>(&application)) {
        constexpr std::uint32_t inputBytes = 24, movingInputBytes = 56;
        useInstances(stream, *instances);
        BVHGeometryRecord record;
        record.boxes = instanceInputs;
        record.boxStride = descriptor.isMotion() ? movingInputBytes : inputBytes;
        record.primitiveCount = descriptor.instanceCount;
        return stream.copyOf(record);
    }
    GeometryWriter writer(stream, descriptor, application.type < application.version4Types);
    if (const auto* primitives =
            dynamic_cast<const TLQPrimitiveAccelerationStructureDescriptor*>(&application)) {
        for (const auto& geometry : primitives->geometryDescriptors) writer.add(*geometry);
    }
    return writer.buffer;
}

}  // namespace Zarn
