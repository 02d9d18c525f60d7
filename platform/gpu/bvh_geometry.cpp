/*
 * Flattens the descriptor of a primitive structure into one block of memory for kernels: records
 * of one size, one for each geometry, and behind them lists of keyframe addresses.
 * geometryRecordBytes says how large the block must be and writeGeometryRecords fills it through a
 * GeometryWriter. Both get the length of lists from slotsOf, and they have to agree, or the writer
 * would run past the block. The writer also keeps running sums, by which each geometry learns
 * where its primitives, control points and data begin.
 */
#include "platform/gpu/bvh_geometry.h"

#include <bit>
#include <cstring>

#include "driver/hardware/bvh_builder_records.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

using GeometryDescriptor = TLQAccelerationStructureGeometryDescriptor;
using TriangleDescriptor = TLQAccelerationStructureTriangleGeometryDescriptor;
using BoxDescriptor = TLQAccelerationStructureBoundingBoxGeometryDescriptor;
using CurveDescriptor = TLQAccelerationStructureCurveGeometryDescriptor;
using StructureDescriptor = TLQPrimitiveAccelerationStructureDescriptor;

constexpr std::uint64_t dataUnit = 32;  ///< that data of a geometry take whole

bool isClassic(const StructureDescriptor& descriptor) {
    return descriptor.type < descriptor.version4Types;
}

// A count of 0 becomes 1, because numbers of control points are multiplied by it.
std::uint32_t keyframesOf(const StructureDescriptor& descriptor) {
    return std::max(counted(descriptor.motionKeyframeCount), 1u);
}

/// How long the lists are that tell where the geometry's keyframes lie; 0 without lists, which
/// version 4 has in memory of its own. Nobody looks for the keyframes of nothing, and there may be
/// billions.
std::uint32_t slotsOf(const StructureDescriptor& descriptor, const GeometryDescriptor& geometry) {
    // Curves without segments can still have control points, which addCurves counts, so they are
    // empty only when both numbers are 0.
    const auto* const curves = dynamic_cast<const CurveDescriptor*>(&geometry);
    const bool isEmpty =
        geometry.primitiveCount() == 0 && (!curves || curves->controlPointCount == 0);
    const auto keyframes = keyframesOf(descriptor);
    // A classic structure with 3 keyframes and 10 triangles gets lists of 3. With one keyframe it
    // gets none, and its record names the data directly.
    return isClassic(descriptor) && keyframes > 1 && !isEmpty ? keyframes : 0;
}

// Serves one descriptor, whose geometries must be added in their order, as each record takes its
// starts from the sums of those before. It keeps references to the descriptor and to `use`, which
// must outlive it.
class GeometryWriter {
public:
    GeometryWriter(const StructureDescriptor& descriptor, std::uint8_t* to,
                   std::uint64_t gpuAddress, const UseData& use)
        : _to(to),
          _gpuAddress(gpuAddress),
          _use(use),
          _descriptor(descriptor),
          _keyframes(keyframesOf(descriptor)),
          _isMoving(hasMovingGeometries(descriptor)),
          _nextSlot(descriptor.geometryDescriptors.size() * sizeof(BVHGeometryRecord)) {}

    void add(const GeometryDescriptor& geometry);

private:
    // A reference to nothing becomes address 0 and is not reported as used.
    std::uint64_t addressOf(const TLQDataReference& data) { return data ? _use(data) : 0; }
    std::uint64_t addressOf(const TLQKeyframeData& data);

    void addTriangles(BVHGeometryRecord& record, const TriangleDescriptor& triangles);
    void addBoxes(BVHGeometryRecord& record, const BoxDescriptor& boxes);
    void addCurves(BVHGeometryRecord& record, const CurveDescriptor& curves);

    // The same memory twice: the host writes through `_to`, and addresses that go into records
    // count from `_gpuAddress`.
    std::uint8_t* const _to;
    const std::uint64_t _gpuAddress;
    const UseData& _use;
    const StructureDescriptor& _descriptor;
    const std::uint32_t _keyframes;
    const bool _isMoving;
    // An offset in bytes that holds for both views of the block. It starts behind the last record
    // and grows with each list.
    std::uint64_t _nextSlot;
    std::uint32_t _slots = 0;  ///< in each list of this geometry
    // Of all geometries so far.
    std::uint32_t _geometries = 0, _primitives = 0, _controlPoints = 0;
    std::uint64_t _dataBytes = 0;
};

/// Keyframes that the application forgot look like its last one.
std::uint64_t GeometryWriter::addressOf(const TLQKeyframeData& data) {
    if (data.empty()) return 0;
    // Here the record gets the address of the first buffer itself; below it gets the address of a
    // list.
    if (_slots == 0) return addressOf(data.front());
    const auto list = _nextSlot;
    for (std::uint32_t i = 0; i < _slots; ++i) {
        // The index stops at the last buffer: 4 slots for 2 buffers name buffers 0, 1, 1 and 1.
        const BVHKeyframeSlot slot{addressOf(data[std::min<std::size_t>(i, data.size() - 1)])};
        std::memcpy(_to + _nextSlot, &slot, sizeof slot);
        _nextSlot += sizeof slot;
    }
    return _gpuAddress + list;
}

// The bytes of an index stand in the upper four bits: type 0 has 2 bytes and gives 32, other types
// have 4 and give 64.
constexpr std::uint8_t widthOfIndices(std::uint64_t indexType) {
    return std::uint8_t((indexType ? 4 : 2) << 4);
}

std::uint32_t attributeStride(std::uint64_t stride, std::uint64_t format) {
    return std::uint32_t(strideOr(stride, TLQAttributeFormatSize(format)));
}

void GeometryWriter::addTriangles(BVHGeometryRecord& record, const TriangleDescriptor& triangles) {
    record.vertices = addressOf(triangles.vertexBuffers);
    record.indices = addressOf(triangles.indexBuffer);
    record.transform = addressOf(triangles.transformationMatrixBuffer);
    record.vertexStride = attributeStride(triangles.vertexStride, triangles.vertexFormat);
    record.vertexFormat = std::uint16_t(triangles.vertexFormat);
    record.rowMajorTransform = triangles.transformationMatrixLayout == 1;
    // Triangles without an index buffer have width 0, which sets them apart from both types of
    // indices.
    record.indexWidths = triangles.indexBuffer ? widthOfIndices(triangles.indexType) : 0;
}

void GeometryWriter::addBoxes(BVHGeometryRecord& record, const BoxDescriptor& boxes) {
    record.boxes = addressOf(boxes.boundingBoxBuffers);
    record.boxStride = std::uint32_t(strideOr(boxes.boundingBoxStride, sizeof(BVHBox)));
}

void GeometryWriter::addCurves(BVHGeometryRecord& record, const CurveDescriptor& curves) {
    record.controlPoints = addressOf(curves.controlPointBuffers);
    record.radii = addressOf(curves.radiusBuffers);
    record.indices = addressOf(curves.indexBuffer);
    record.indexWidths = widthOfIndices(curves.indexType);
    // A format of 0 is taken as a single float, and the stride below is derived from that choice.
    const auto radiusFormat = curves.radiusFormat ? curves.radiusFormat : +TLQAttributeFormatFloat;
    record.controlPointStride =
        attributeStride(curves.controlPointStride, curves.controlPointFormat);
    record.radiusStride = attributeStride(curves.radiusStride, radiusFormat);
    record.controlPointFormat = std::uint32_t(curves.controlPointFormat);
    record.radiusFormat = std::uint8_t(radiusFormat);
    record.curveBasis = std::uint8_t(curves.curveBasis);
    record.curveType = std::uint8_t(curves.curveType);
    record.curveEndCaps = std::uint8_t(curves.curveEndCaps);
    // Taken before the sum grows. With 3 keyframes and 100 points in the first geometry, the
    // second one starts at 300.
    record.firstControlPoint = _controlPoints;
    record.segmentControlPointCount = std::uint32_t(curves.segmentControlPointCount);
    record.controlPointCount = std::uint32_t(curves.controlPointCount);
    // In a moving structure, those of curves that rest are there for each keyframe too.
    _controlPoints += record.controlPointCount * _keyframes;
}

// Fields that depend on the kind of geometry come from one of the three helpers, the rest is
// filled here. `_slots` must be set before them, since addressOf goes by it.
void GeometryWriter::add(const GeometryDescriptor& geometry) {
    constexpr std::uint32_t isOpaque = 1, isMoving = 2;
    BVHGeometryRecord record;
    _slots = slotsOf(_descriptor, geometry);
    if (const auto* triangles = dynamic_cast<const TriangleDescriptor*>(&geometry)) {
        addTriangles(record, *triangles);
    } else if (const auto* boxes = dynamic_cast<const BoxDescriptor*>(&geometry)) {
        addBoxes(record, *boxes);
    } else if (const auto* curves = dynamic_cast<const CurveDescriptor*>(&geometry)) {
        addCurves(record, *curves);
    }
    record.primitiveCount = counted(geometry.primitiveCount());
    record.intersectionFunctionTableOffset =
        std::uint32_t(geometry.intersectionFunctionTableOffset);
    // Motion is a property of the structure, so all its geometries carry the same flag, even one
    // whose data rest.
    record.flags = (geometry.opaque ? isOpaque : 0) | (_isMoving ? isMoving : 0);
    // This start and the next are read before the sums at the end grow by this geometry.
    record.firstPrimitive = _primitives;
    record.dataOffset = _dataBytes;
    if (geometry.primitiveDataElementSize != 0) {
        // Goes to `_use` directly and not through addressOf, which would leave out a reference
        // that tests as false.
        record.data = _use(geometry.primitiveDataBuffer);  // whatever its length
        record.dataElementSize = counted(geometry.primitiveDataElementSize);
        record.sourceDataStride =
            std::uint32_t(strideOr(geometry.primitiveDataStride, record.dataElementSize));
        // The tree's copy is packed by its own rule, so its stride can differ from that of the
        // source.
        record.dataStride = counted(primitiveDataStride(geometry));
    }
    std::memcpy(_to + _geometries++ * sizeof record, &record, sizeof record);
    _primitives += record.primitiveCount;
    _dataBytes += primitiveDataBytes(geometry);
}

}  // namespace

const char* whyNoTree(const TLQAccelerationStructureDescriptor& descriptor) {
    if (const auto* primitives = dynamic_cast<const StructureDescriptor*>(&descriptor)) {
        const auto& geometries = primitives->geometryDescriptors;
        // Without geometries the predicate never runs, so front() is not called on an empty list,
        // and the structure passes.
        const bool isUniform = std::all_of(
            geometries.begin(), geometries.end(),
            [&](const auto& geometry) { return geometry->type == geometries.front()->type; });
        return isUniform ? nullptr : "All geometries of a structure must be of one kind";
    }
    const auto* const instances =
        dynamic_cast<const TLQInstanceAccelerationStructureDescriptor*>(&descriptor);
    // Other kinds of descriptors are not judged here and pass.
    if (!instances) return nullptr;
    // Only the classic interface can list moving instances whose children it names itself.
    const bool isClassicList = instances->type == TLQAccelerationStructureTypeInstance;
    const auto type = instances->instanceDescriptorType;
    return type <= TLQInstanceDescriptorTypeIndirectMotion &&
                   (type != TLQInstanceDescriptorTypeMotion || isClassicList)
               ? nullptr
               : "This acceleration structure cannot have instances of such a type";
}

bool hasRoomForKeyframes(std::uint64_t structureBytes,
                         const TLQAccelerationStructureDescriptor& descriptor) {
    const auto* const primitives = dynamic_cast<const StructureDescriptor*>(&descriptor);
    // Divides instead of multiplying, as a huge number of keyframes could overflow a product and
    // seem to fit.
    return !primitives ||
           primitives->motionKeyframeCount <= structureBytes / sizeof(BVHKeyframeSlot);
}

// Rounds an element up to the next power of two, but to no more than 32: 12 bytes take 16, and 40
// bytes take 64. An element of 0 bytes stays 0; the max only gives bit_ceil a value to work with.
std::uint64_t primitiveDataStride(const GeometryDescriptor& geometry) {
    const std::uint64_t element = counted(geometry.primitiveDataElementSize);
    const auto alignment = std::min(std::bit_ceil(std::max<std::uint64_t>(element, 1)), dataUnit);
    return (element + alignment - 1) / alignment * alignment;
}

// The end is rounded too, so that the next geometry begins at a multiple of 32: three elements of
// 12 bytes take 48, and the geometry takes 64.
std::uint64_t primitiveDataBytes(const GeometryDescriptor& geometry) {
    const auto bytes = primitiveDataStride(geometry) * counted(geometry.primitiveCount());
    return (bytes + dataUnit - 1) / dataUnit * dataUnit;
}

bool hasMovingGeometries(const StructureDescriptor& descriptor) {
    if (isClassic(descriptor)) return descriptor.motionKeyframeCount >= 2;
    // Here the kind of the first geometry speaks for all, which holds for descriptors that
    // whyNoTree has let pass.
    const auto& geometries = descriptor.geometryDescriptors;
    return !geometries.empty() && geometries.front()->type >= GeometryDescriptor::version4Types +
                                                                  TLQGeometryTypeMotionTriangles;
}

std::uint64_t geometryRecordBytes(const StructureDescriptor& descriptor) {
    std::uint64_t bytes = 0;
    for (const auto& geometry : descriptor.geometryDescriptors) {
        // Curves have one list for control points and one for radii, so 3 keyframes take 6 slots.
        // Indices and transforms have no lists.
        const std::uint64_t lists = dynamic_cast<const CurveDescriptor*>(geometry.get()) ? 2 : 1;
        bytes += sizeof(BVHGeometryRecord) +
                 lists * slotsOf(descriptor, *geometry) * sizeof(BVHKeyframeSlot);
    }
    // A structure without geometries still gets the room of one record, so nobody has to ask for 0
    // bytes.
    return std::max<std::uint64_t>(bytes, sizeof(BVHGeometryRecord));
}

// `to` must have room for geometryRecordBytes of the same descriptor; nothing here tests it.
void writeGeometryRecords(const StructureDescriptor& descriptor, std::uint8_t* to,
                          std::uint64_t gpuAddress, const UseData& use) {
    GeometryWriter writer(descriptor, to, gpuAddress, use);
    for (const auto& geometry : descriptor.geometryDescriptors) writer.add(*geometry);
}

}  // namespace platform::gpu
