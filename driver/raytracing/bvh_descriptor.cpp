#include "driver/raytracing/bvh_descriptor.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <string>

#include "driver/common/bits.h"
#include "driver/device/options.h"
#include "platform/gantrel/acceleration_structure.h"
#include "platform/gpu/bvh_geometry.h"

namespace Zarn {
namespace {

using platform::gpu::counted;
using platform::gpu::strideOr;
using Kind = BVHGeometryKind;

constexpr std::uint32_t smallBuildLimit = 16384;  ///< primitives, or geometries
constexpr std::uint32_t mediumBuildLimit = 0x8000000;
constexpr std::uint32_t mediumBuildFastTraceDefaultLimit = 524288;
constexpr std::uint32_t compactionFragmentThreshold = 262144;

/// By the logarithm of the primitive count.
constexpr std::uint32_t kBvhPartitionSizes[] = {
    1,   2,   4,   8,   16,   32,   64,   64,   64,   64,   64,   64,   128,  256,
    256, 512, 512, 512, 1024, 1024, 1024, 2048, 2048, 2048, 4096, 4096, 8192, 8192};

void addTo(std::uint32_t& sum, std::uint64_t count) {
    const auto room = std::numeric_limits<std::uint32_t>::max() - sum;
    sum += std::uint32_t(std::min<std::uint64_t>(count, room));
}

/// Corners may be taken for one when only their positions are the same.
bool matchingOnPositionAllowed() {
    static const bool allow = [] {
        bool pairs = false, positions = false;
        findEnvVarNum("ZARN_ALWAYS_ALLOW_PAIR_FALLBACK", pairs, false);
        if (!pairs) findEnvVarNum("ZARN_ALWAYS_ALLOW_VERT_MATCHING_ON_POS", positions, false);
        return pairs || positions;
    }();
    return allow;
}

// ---- Reports

void reportKeyframes(unsigned long keyframes, const std::string& others) {
    TLQReportFailure(
        0, "BVHDescriptor",
        "Motion keyframe count mismatch in TLQPrimitiveAccelerationStructureDescriptor "
        "(TLQPrimitiveAccelerationStructureDescriptor has %lu keyframes and %s).",
        keyframes, others.c_str());
}

/// A geometry has one keyframe, or, with motion, as many as the structure.
void checkKeyframes(const TLQAccelerationStructureGeometryDescriptor& geometry,
                    unsigned long keyframes) {
    static constexpr const char* shapes[] = {"Triangle", "BoundingBox", "Curve"};
    if (geometry.type < std::size(shapes)) {
        if (keyframes == 1) return;
        return reportKeyframes(keyframes,
                               std::string("TLQAccelerationStructure") + shapes[geometry.type] +
                                   "GeometryDescriptor which can have only one keyframe");
    }
    const auto check = [&](const char* which, const TLQKeyframeData& buffers) {
        if (buffers.size() == keyframes) return;
        reportKeyframes(keyframes,
                        which + (" has " + std::to_string(buffers.size())) + " keyframes");
    };
    if (const auto* triangles =
            dynamic_cast<const TLQAccelerationStructureMotionTriangleGeometryDescriptor*>(
                &geometry)) {
        check("one of the TLQAccelerationStructureMotionTriangleGeometryDescriptor",
              triangles->vertexBuffers);
    }
    if (const auto* curves =
            dynamic_cast<const TLQAccelerationStructureMotionCurveGeometryDescriptor*>(&geometry)) {
        check("and one of the TLQAccelerationStructureMotionCurveGeometryDescriptor",
              curves->controlPointBuffers);
    }
}

// ---- Data of geometries

/// Of what the builder makes of a geometry's own indices, or of the lack of them.
std::uint64_t indexBytes(const TLQAccelerationStructureTriangleGeometryDescriptor& triangles) {
    constexpr std::uint64_t indicesOfTriangle = 4;
    const auto count = counted(triangles.triangleCount);
    const auto largest = 3 * std::max<std::uint64_t>(count, 1) - 1;
    const auto width = triangles.indexBuffer ? (triangles.indexType ? 4 : 2) : indexWidth(largest);
    return roundUp(count * width * indicesOfTriangle, 32);
}

}  // namespace

// ---- From the application's descriptor

BVHDescriptor::BVHDescriptor(std::uint32_t generation,
                             const TLQAccelerationStructureDescriptor& descriptor, bool refit)
    : riaGen(generation), usage(descriptor.usage) {
    flags.set<BVHFlags::Indexed>().set<BVHFlags::DuplicateInvocations>();
    if (const auto* instances =
            dynamic_cast<const TLQInstanceAccelerationStructureDescriptor*>(&descriptor)) {
        readInstances(*instances);
    } else if (const auto* primitives =
                   dynamic_cast<const TLQPrimitiveAccelerationStructureDescriptor*>(&descriptor)) {
        readPrimitives(*primitives);
    } else {
        return;
    }
    chooseBuilder();

    constexpr std::uint16_t mostInMotion = 12, mostBefore5 = 16, most = 28;
    const auto mostPerInnerNode = isQTBEnabled() && isMotion() ? mostInMotion
                                  : riaGen < 5                 ? mostBefore5
                                                               : most;
    pairTriangles(refit);
    const bool isCurves = geometryKind == Kind::curves || geometryKind == Kind::motionCurves;
    flags.set<BVHFlags::WideBuild>(!isMotion() && !isCurves);
    splitCapacity = useSpatialSplits() && leafClass() == BVHLeafClass::triangles ? 2 : 1;
    if (builderKind == BVHBuilderKind::topDown && !isWide()) {
        limitTopDownNodes(mostPerInnerNode);
    } else {
        limitGroupedNodes(mostPerInnerNode);
    }
}

void BVHDescriptor::readInstances(const TLQInstanceAccelerationStructureDescriptor& descriptor) {
    constexpr std::uint64_t motionType = 2, indirectMotionType = 4;
    constexpr std::uint64_t matrixBytes = 48, componentBytes = 64;
    const bool isClassic = descriptor.type < descriptor.version4Types;
    const auto* indirect =
        dynamic_cast<const TLQIndirectInstanceAccelerationStructureDescriptor*>(&descriptor);
    geometryKind = indirect ? Kind::indirectInstances : Kind::instances;
    geometryCount = 1;
    instanceCount = maxGeometryPrimitiveCount = primitiveCount = counted(descriptor.instanceCount);
    motionTransformCount = counted(descriptor.motionTransformCount);
    if (indirect) {
        instanceCountAddress = GantrelDataAddress(indirect->instanceCountBuffer);
        motionTransformCountAddress = GantrelDataAddress(indirect->motionTransformCountBuffer);
    }

    instanceDescriptorType = descriptor.instanceDescriptorType;
    instanceDescriptorAddress = GantrelDataAddress(descriptor.instanceDescriptorBuffer);
    instanceDescriptorStride = strideOr(std::uint32_t(descriptor.instanceDescriptorStride),
                                        TLQInstanceDescriptorSize(instanceDescriptorType));
    instanceTransformationMatrixLayout = descriptor.instanceTransformationMatrixLayout;
    motionTransformType = descriptor.motionTransformType;
    motionTransformAddress = GantrelDataAddress(descriptor.motionTransformBuffer);
    motionTransformStride = strideOr(descriptor.motionTransformStride,
                                     motionTransformType ? componentBytes : matrixBytes);
    const bool isMoving = instanceDescriptorType == indirectMotionType ||
                          (isClassic && !indirect && instanceDescriptorType == motionType);
    flags.set<BVHFlags::Indexed>(0).set<BVHFlags::Motion>(isMoving);
}

void BVHDescriptor::readPrimitives(const TLQPrimitiveAccelerationStructureDescriptor& descriptor) {
    const bool isClassic = descriptor.type < descriptor.version4Types;
    const auto keyframes = descriptor.motionKeyframeCount;
    motionKeyframeCount = counted(keyframes);
    motionStartTime = descriptor.motionStartTime;
    motionEndTime = descriptor.motionEndTime;
    motionStartBorderMode = descriptor.motionStartBorderMode;
    motionEndBorderMode = descriptor.motionEndBorderMode;
    instanceShift = 0;
    flags.set<BVHFlags::Primitives>()
        .set<BVHFlags::Motion>(keyframes >= 2)
        .set<BVHFlags::MotionKeyframes>(isClassic && keyframes > 1);

    const auto& geometries = descriptor.geometryDescriptors;
    geometryCount = counted(geometries.size());
    if (geometries.size() > geometryLimit()) {
        TLQReportFailure(0, "BVHDescriptor",
                         "Geometry count (%lu) in TLQPrimitiveAccelerationStructureDescriptor "
                         "larger than limit (%u) (TLQPrimitiveAccelerationStructureDescriptor.",
                         static_cast<unsigned long>(geometries.size()), unsigned(geometryLimit()));
    }
    if (geometries.empty()) return;

    const auto& first = *geometries.front();
    flags.set<BVHFlags::ClassicPrimitives>(isClassic).set<BVHFlags::UniformGeometries>();
    const auto type = first.type - (isClassic ? 0 : first.version4Types);
    if (type > TLQGeometryTypeMotionCurves) return;
    geometryKind = Kind(type);
    const bool isMoving = type >= TLQGeometryTypeMotionTriangles;
    if (!isClassic) flags.set<BVHFlags::MotionKeyframes>(isMoving);
    flags.set<BVHFlags::MotionPrimitives>(keyframes >= 2 && isMoving);
    for (const auto& geometry : geometries) {
        if (isClassic) checkKeyframes(*geometry, keyframes);
        readGeometry(*geometry);
        if (geometry->opaque != first.opaque ||
            geometry->intersectionFunctionTableOffset != first.intersectionFunctionTableOffset) {
            flags.set<BVHFlags::UniformGeometries>(0);
        }
    }
}

void BVHDescriptor::readGeometry(const TLQAccelerationStructureGeometryDescriptor& geometry) {
    const auto count = counted(geometry.primitiveCount());
    addTo(primitiveCount, count);
    maxGeometryPrimitiveCount = std::max(maxGeometryPrimitiveCount, count);
    if (geometry.primitiveDataElementSize != 0) {
        primitiveDataSize += platform::gpu::primitiveDataBytes(geometry);
        maxPrimitiveDataElementSize =
            std::max(maxPrimitiveDataElementSize, geometry.primitiveDataElementSize);
    }
    if (!geometry.allowDuplicateIntersectionFunctionInvocation) {
        flags.set<BVHFlags::DuplicateInvocations>(0);
    }
    bool isIndexed = true;
    if (const auto* triangles =
            dynamic_cast<const TLQAccelerationStructureTriangleGeometryDescriptor*>(&geometry)) {
        indexDataSize += indexBytes(*triangles);
        isIndexed = bool(triangles->indexBuffer);
    } else if (const auto* curves =
                   dynamic_cast<const TLQAccelerationStructureCurveGeometryDescriptor*>(
                       &geometry)) {
        addTo(controlPointCount, curves->controlPointCount);
        isIndexed = bool(curves->indexBuffer);
    }
    if (!isIndexed) flags.set<BVHFlags::Indexed>(0);
}

// ---- Decisions

void BVHDescriptor::chooseBuilder() {
    flags.set<BVHFlags::BinnedSAH>().set<BVHFlags::LoadsBVH2>();
    const auto count = primitiveCount;
    const bool growsFromLeaves = satisfiesPLOCLimits();
    partitionSize = kBvhPartitionSizes[std::min<std::size_t>(ceilLog2(count),
                                                             std::size(kBvhPartitionSizes) - 1)];
    // Without primitives there are no partitions either, and the last factor will do.
    leavesPerPartition = partitionSize * (count - 1 < 64 ? 16 : count - 1 < 131072 ? 4 : 2);

    const bool tracesBetterTopDown = !isInstances() && isFastIntersection() && !isFastBuild() &&
                                     !isRefittable() && count > mediumBuildFastTraceDefaultLimit;
    if (growsFromLeaves && count <= smallBuildLimit) {
        builderKind = BVHBuilderKind::small;
        partitionSize = 1;
        leavesPerPartition = count;
    } else if (growsFromLeaves && !tracesBetterTopDown &&
               std::uint64_t(partitionSize) * leavesPerPartition >= count) {
        builderKind = BVHBuilderKind::medium;
    }
    topDownVariant = useSpatialSplits() ? 3 : 2;
}

void BVHDescriptor::pairTriangles(bool refit) {
    if (geometryKind != Kind::triangles || geometryCount == 0) return;
    const bool changesLater = refit || isRefittable() || isMotion();
    if (!flags.get<BVHFlags::Indexed>() && changesLater && !matchingOnPositionAllowed()) return;
    flags.set<BVHFlags::MatchesPositions>();
    if (isMotion() || riaGen <= 4) triangleLeafMode = 2;
}

void BVHDescriptor::limitTopDownNodes(std::uint16_t mostPerInnerNode) {
    if (isTriangles()) {
        maxPrimitivesPerLeaf = riaGen >= 5 ? 8 : 4;
        minPrimitivesPerLeaf = maxPrimitivesPerLeaf / 2;
        minPrimitivesPerInnerNode = 8;
        maxPrimitivesPerInnerNode = mostPerInnerNode;
    } else if (isInstances() && primitiveCount >= fewestBatched) {
        minPrimitivesPerInnerNode = 1;
        maxPrimitivesPerInnerNode = 8;
    }
    const auto references = referenceCount();
    const auto levels = references == 1 ? 1 : (3 + floorLog2(references - 1)) / 3 + 1;
    maxDepth = std::min((isMotion() ? 3 : 2) * levels, 16u);
}

void BVHDescriptor::limitGroupedNodes(std::uint16_t mostPerInnerNode) {
    if (primitiveCount == 0) maxDepth = 1;
    if (isTriangles()) {
        maxPrimitivesPerLeaf = riaGen >= 5 ? 8 : 4;
        if (builderKind == BVHBuilderKind::topDown) minPrimitivesPerLeaf = maxPrimitivesPerLeaf / 2;
    }
    maxPrimitivesPerInnerNode = mostPerInnerNode;
    constexpr std::uint16_t groups[] = {3, 4, 5, 3, 3};  // by leaf class
    const auto inClass = leafClass();
    const bool packs = isMinimizeMemory() && inClass != BVHLeafClass::curves;
    minPrimitivesPerInnerNode = std::uint16_t(groups[std::size_t(inClass)] + (packs ? 2 : 0));
}

// ---- What follows

BVHLeafClass BVHDescriptor::leafClass() const {
    constexpr BVHLeafClass classes[] = {
        BVHLeafClass::triangles, BVHLeafClass::boundingBoxes, BVHLeafClass::curves,
        BVHLeafClass::triangles, BVHLeafClass::boundingBoxes, BVHLeafClass::curves,
        BVHLeafClass::instances, BVHLeafClass::instances,
    };
    return hasTrianglePairs() ? BVHLeafClass::trianglePairs : classes[std::size_t(geometryKind)];
}

std::uint64_t BVHDescriptor::geometryLimit() const {
    return uses(TLQAccelerationStructureUsageExtendedLimits) ? 0x3FFFFFFF : 0xFFFFFFF;
}

bool BVHDescriptor::satisfiesPLOCLimits() const {
    if (isInstances()) return !isMotion() && (riaGen >= 3 || !isFastIntersection());
    if (geometryCount == 0) return true;
    const auto limit = primitiveCount <= smallBuildLimit ? smallBuildLimit : mediumBuildLimit;
    return primitiveCount <= limit && geometryCount <= limit &&
           (geometryKind == Kind::triangles || geometryKind == Kind::boundingBoxes);
}

bool BVHDescriptor::useSpatialSplits() const {
    return builderKind == BVHBuilderKind::topDown && topDownVariant == 3 &&
           flags.get<BVHFlags::DuplicateInvocations>() && !isMotion() && !isRefittable() &&
           !isFastBuild() && isFastIntersection() && geometryCount != 0 &&
           geometryKind == Kind::triangles;
}

bool BVHDescriptor::isVertDeduplicationOnPositionEnabled() const {
    const bool isMoving =
        geometryKind >= Kind::motionTriangles && geometryKind <= Kind::motionCurves;
    return matchingOnPositionAllowed() && !isRefittable() && !isMoving;
}

PrimLeafEncodingMode BVHDescriptor::getPrimLeafEncodingMode() const {
    return isTriangles() && riaGen >= 5 && !isMotion() ? PrimLeafEncodingMode::triangleBlocks
                                                       : PrimLeafEncodingMode::plain;
}

bool BVHDescriptor::requiresCompactionMetadata(PrimLeafEncodingMode mode) const {
    if (isMotion() || (builderKind == BVHBuilderKind::topDown && !isWide())) return false;
    return (riaGen >= 2 && primitiveCount >= compactionFragmentThreshold) ||
           builderKind == BVHBuilderKind::medium || mode != PrimLeafEncodingMode::plain;
}

const SAHLeafCost& BVHDescriptor::getSAHLeafCost() const {
    static constexpr SAHLeafCost costs[] = {
        {1.0f, 1.0f, 1.0f, 0.1f}, {0.5f, 0.5f, 0.5f, 0.1f}, {16.0f, 16.0f, 16.0f, 0.1f},
        {1.0f, 1.0f, 1.0f, 2.0f}, {1.0f, 1.0f, 1.0f, 2.0f},
    };
    return costs[std::size_t(leafClass())];
}

std::uint32_t BVHDescriptor::referenceClass(std::uint64_t references) const {
    return references <= 2048 && geometryCount <= 16       ? 0
           : references <= 8388608 && geometryCount <= 256 ? 1
                                                           : 2;
}

std::uint64_t BVHDescriptor::referenceCount() const {
    std::uint64_t references = primitiveCount;
    if (useSpatialSplits()) {
        const auto added = std::ceil(std::max(splitCapacity - 1.0, 0.0) * double(primitiveCount));
        references = std::min(geometryLimit(), references + std::uint64_t(added));
    }
    if (!isInstances() && motionKeyframeCount >= 2) references *= motionKeyframeCount - 1;
    return std::max<std::uint64_t>(references, 1);
}

}  // namespace Zarn
