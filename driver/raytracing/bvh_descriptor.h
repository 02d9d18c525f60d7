/// What the driver knows of a tree before it builds one for the GPU's own traversal: counts,
/// addresses and limits, taken from the application's descriptor, and which of the builders will do
/// the work. Sizes and scratch memory follow from it, so a size query and the build after it agree.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"
#include "platform/tellan/tlq_ray_tracing.h"

namespace Zarn {

/// Bytes of each number of an array up to `largest`: 1 to 4, or 8.
constexpr std::uint64_t indexWidth(std::uint64_t largest) {
    return largest < 0x100         ? 1
           : largest < 0x10000     ? 2
           : largest < 0x1000000   ? 3
           : largest < 0x100000000 ? 4
                                   : 8;
}

enum class BVHGeometryKind : std::uint8_t {
    triangles,
    boundingBoxes,
    curves,
    motionTriangles,
    motionBoundingBoxes,
    motionCurves,
    instances,
    indirectInstances,
};

/// Small and medium trees grow from the leaves up, in one partition or in many.
enum class BVHBuilderKind : std::uint32_t { topDown, small, medium };

enum class BVHLeafClass { instances, triangles, trianglePairs, boundingBoxes, curves };

enum class PrimLeafEncodingMode : std::uint32_t { plain = 0, triangleBlocks = 2 };

struct BVHFlags : Word<BVHFlags, std::uint16_t> {
    struct Motion : Flag<0> {};
    struct Primitives : Flag<1> {};
    struct Always : Constant<2, 1, 1> {};
    struct Indexed : Flag<3> {};  ///< every geometry that could be
    struct DuplicateInvocations : Flag<4> {};
    struct MotionPrimitives : Flag<5> {};
    struct MatchesPositions : Flag<6> {};  ///< triangles may be paired by where their corners lie
    struct BinnedSAH : Flag<7> {};
    struct Sort : Flag<8> {};
    struct LoadsBVH2 : Flag<9> {};
    struct WideBuild : Flag<10> {};
    struct ClassicPrimitives : Flag<11> {};
    struct UniformGeometries : Flag<12> {};
    struct MotionKeyframes : Flag<13> {};
    using Fields = FieldList<Motion, Primitives, Always, Indexed, DuplicateInvocations,
                             MotionPrimitives, MatchesPositions, BinnedSAH, Sort, LoadsBVH2,
                             WideBuild, ClassicPrimitives, UniformGeometries, MotionKeyframes>;
};

struct SAHLeafCost {
    float primitive, upperSubtreePrimitive, binningPrimitive, traversal;
};

struct BVHDescriptor {
    /// `refit`: the tree exists already. What is wrong with the application's descriptor is
    /// reported, and then taken as it is.
    BVHDescriptor(std::uint32_t generation, const TLQAccelerationStructureDescriptor& descriptor,
                  bool refit);

    static constexpr std::uint32_t treeWidth = 8;

    std::uint32_t maxDepth = 16;
    BVHBuilderKind builderKind = BVHBuilderKind::topDown;
    std::uint32_t riaGen;
    std::uint8_t topDownVariant = 3;  ///< 2, or 3 with spatial splits
    std::uint8_t instanceShift = 1;
    BVHFlags flags;
    std::uint8_t triangleLeafMode = 0;  ///< 2 for pairs
    BVHGeometryKind geometryKind = BVHGeometryKind::triangles;
    std::uint16_t minPrimitivesPerLeaf = 1, maxPrimitivesPerLeaf = 1;
    /// Under a node just above the leaves; but the minimum counts what is grouped under one leaf
    /// when the tree is wide or grows from the leaves.
    std::uint16_t minPrimitivesPerInnerNode = 0, maxPrimitivesPerInnerNode = 0;
    std::uint32_t usage;

    // Counts stop at the largest number.
    std::uint32_t primitiveCount = 0, controlPointCount = 0;
    std::uint32_t geometryCount = 0;
    std::uint32_t maxGeometryPrimitiveCount = 0;
    std::uint32_t instanceCount = 0, motionTransformCount = 0;

    std::uint64_t instanceCountAddress = 0;
    std::uint64_t instanceDescriptorAddress = 0, instanceDescriptorStride = 0;
    std::uint64_t motionTransformAddress = 0, motionTransformCountAddress = 0;
    std::uint64_t motionTransformStride = 0;
    std::uint64_t instanceDescriptorType = 0, instanceTransformationMatrixLayout = 0;
    std::uint64_t motionTransformType = 0;

    std::uint64_t primitiveDataSize = 0, maxPrimitiveDataElementSize = 0;
    std::uint64_t indexDataSize = 0;

    std::uint32_t motionKeyframeCount = 1;
    std::uint32_t partitionSize = 8192;        ///< primitives, as far as possible
    std::uint32_t leavesPerPartition = 16384;  ///< at most
    std::uint32_t motionStartBorderMode = 0, motionEndBorderMode = 0;
    float motionStartTime = 0, motionEndTime = 1;
    float splitCapacity = 0;  ///< references for each primitive, with spatial splits

    // ---- What follows from these

    bool isFastBuild() const { return uses(TLQAccelerationStructureUsagePreferFastBuild); }
    bool isRefittable() const { return uses(TLQAccelerationStructureUsageRefit); }
    bool isFastIntersection() const {
        return uses(TLQAccelerationStructureUsagePreferFastIntersection);
    }
    bool isMinimizeMemory() const { return uses(TLQAccelerationStructureUsageMinimizeMemory); }

    bool isInstances() const { return geometryKind >= BVHGeometryKind::instances; }
    bool isTriangles() const {
        return geometryKind == BVHGeometryKind::triangles ||
               geometryKind == BVHGeometryKind::motionTriangles;
    }
    bool isMotion() const { return flags.get<BVHFlags::Motion>(); }
    /// A top-down build that groups leaves as the others do.
    bool isWide() const { return flags.get<BVHFlags::WideBuild>(); }
    bool hasTrianglePairs() const { return triangleLeafMode == 2; }
    BVHLeafClass leafClass() const;
    std::uint64_t geometryLimit() const;

    bool satisfiesPLOCLimits() const;
    bool useSpatialSplits() const;
    bool isQTBEnabled() const { return riaGen >= 2 && isTriangles(); }
    bool isVertDeduplicationOnPositionEnabled() const;
    PrimLeafEncodingMode getPrimLeafEncodingMode() const;
    bool requiresCompactionMetadata(PrimLeafEncodingMode mode) const;
    const SAHLeafCost& getSAHLeafCost() const;

    /// Primitives that the tree refers to, once for each part of a split one and for each step of a
    /// moving one; at least 1.
    std::uint64_t referenceCount() const;
    /// How widely kernels count that many references, each to a primitive of a geometry: in 2, 4 or
    /// 8 bytes.
    std::uint32_t referenceClass(std::uint64_t references) const;
    std::uint64_t referenceWidth(std::uint64_t references) const {
        return 2ull << referenceClass(references);
    }
    std::uint64_t partitionCount() const;
    /// Top-down builds cut many references in batches.
    static constexpr std::uint32_t fewestBatched = 2048;
    std::uint32_t batchSize() const { return isInstances() ? 256 : 512; }
    std::uint64_t topDownLeafNodeCapacity() const;
    std::uint64_t maxInnerNodeCount() const;

private:
    bool uses(TLQAccelerationStructureUsage bit) const { return usage & bit; }

    void readInstances(const TLQInstanceAccelerationStructureDescriptor& descriptor);
    void readPrimitives(const TLQPrimitiveAccelerationStructureDescriptor& descriptor);
    void readGeometry(const TLQAccelerationStructureGeometryDescriptor& geometry);
    void chooseBuilder();
    void pairTriangles(bool refit);
    void limitTopDownNodes(std::uint16_t mostPerInnerNode);
    void limitGroupedNodes(std::uint16_t mostPerInnerNode);
};

}  // namespace Zarn
