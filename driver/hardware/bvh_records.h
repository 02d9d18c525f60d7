/// A tree for the GPU's own traversal, and its serialized form.
///
/// A structure begins with its header. Behind it lie the nodes, the root first, then the leaves, a
/// record of equal size for each reference to a primitive or an instance, then what the application
/// keeps with them. Boxes of children are fractions of their parent's box, rounded outwards. The
/// end is a table of geometries or instances.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <limits>

#include "driver/hardware/word.h"

namespace Zarn {

struct BVHVersion : Word<BVHVersion> {
    struct Format : Field<0, 29> {};
    struct TrianglePairs : Flag<29> {};
    struct Motion : Flag<30> {};
    struct Instances : Flag<31> {};
    using Fields = FieldList<Format, TrianglePairs, Motion, Instances>;
};

/// By generation of the GPU's traversal.
constexpr std::uint32_t kBvhVersions[] = {0x1000,    0x1001007, 0x2001006,
                                          0x3001002, 0x4001001, 0x5001000};

/// 0 also for a format that no generation has.
constexpr std::uint32_t generationOf(BVHVersion version) {
    std::uint32_t generation = std::size(kBvhVersions) - 1;
    while (generation > 0 &&
           BVHVersion::fromRaw(kBvhVersions[generation]).get<BVHVersion::Format>() !=
               version.get<BVHVersion::Format>())
        --generation;
    return generation;
}
/// Which GPU serialized a structure.
constexpr std::uint32_t kBvhChipCodes[] = {0x100, 0x101, 0x102, 0x103, 0x104, 0x105};

/// Holds nothing at first.
struct BVHBox {
    static constexpr float most = std::numeric_limits<float>::max();
    float lower[3] = {most, most, most}, upper[3] = {-most, -most, -most};

    void add(const float (&point)[3]) {
        for (int axis = 0; axis < 3; ++axis) {
            lower[axis] = std::min(lower[axis], point[axis]);
            upper[axis] = std::max(upper[axis], point[axis]);
        }
    }
    void add(const BVHBox& other) {
        for (int axis = 0; axis < 3; ++axis) {
            lower[axis] = std::min(lower[axis], other.lower[axis]);
            upper[axis] = std::max(upper[axis], other.upper[axis]);
        }
    }
};
static_assert(sizeof(BVHBox) == 24);

/// What the leaves of a structure are. Those in motion reach from one keyframe to the next.
enum class BVHLeafKind : std::uint32_t {
    triangles,
    motionTriangles,
    trianglePairs,
    motionTrianglePairs,
    boxes,
    motionBoxes,
    curves,
    motionCurves,
    instances,
    motionInstances,
};

/// Offsets count from the start of the structure; those of what it does not have are 0.
struct BVHHeader {
    BVHBox box;  ///< of the root
    std::uint32_t nodeCount, leafCount;
    std::uint64_t leaves;
    std::uint32_t leafBytes;
    BVHLeafKind leafKind;
    std::uint32_t depth;  ///< levels of nodes
    std::uint32_t keyframes;
    std::uint32_t toldLeafBytes;  ///< what the driver told its kernels; 0 in trees of the host
    std::uint32_t unused60;
    BVHVersion version;
    std::uint32_t unused68;
    std::uint64_t usedSize;
    float startTime, endTime;  ///< of motion
    std::uint32_t startBorderMode, endBorderMode;
    std::uint32_t unused96[4];
    std::uint64_t contents;                      ///< a `BVHContents`
    std::uint64_t instancesEnd, instancesStart;  ///< of the table of instances
    /// Of the application, for primitives; of instances: how they move, matrices by columns.
    std::uint64_t data;
    std::uint64_t uniqueIdentifier;
    std::uint64_t controlPoints;
};
static_assert(offsetof(BVHHeader, version) == 64);
static_assert(offsetof(BVHHeader, usedSize) == 72);
static_assert(offsetof(BVHHeader, contents) == 112);
static_assert(offsetof(BVHHeader, instancesEnd) == 120);
static_assert(offsetof(BVHHeader, instancesStart) == 128);
static_assert(offsetof(BVHHeader, data) == 136);
static_assert(offsetof(BVHHeader, uniqueIdentifier) == 144);
static_assert(offsetof(BVHHeader, controlPoints) == 152);
static_assert(sizeof(BVHHeader) == 160);

/// The first children are nodes, the others leaves.
struct BVHNode {
    static constexpr std::uint32_t width = 8;

    std::uint32_t firstNode, firstLeaf;  ///< numbers; the others follow
    std::uint8_t nodeCount, leafCount;
    std::uint8_t unused[6];
    std::uint8_t lower[width][3], upper[width][3];

    /// Where a fraction of a side lies. The ends are exact.
    static float place(float lower, float upper, std::uint8_t fraction) {
        if (fraction == 255) return upper;
        return float(lower + (double(upper) - lower) * fraction / 255);
    }
    BVHBox boxOf(std::uint32_t child, const BVHBox& own) const {
        BVHBox box;
        for (int axis = 0; axis < 3; ++axis) {
            box.lower[axis] = place(own.lower[axis], own.upper[axis], lower[child][axis]);
            box.upper[axis] = place(own.lower[axis], own.upper[axis], upper[child][axis]);
        }
        return box;
    }
};
static_assert(sizeof(BVHNode) == 64);

// ---- Leaves

/// Begins the leaf of a primitive. Its shape follows: for a triangle its corners, for a box the
/// `BVHBox`, for a segment of a curve the `BVHCurve`. In motion that is there for two keyframes,
/// and behind them a `BVHMotionStep`.
struct BVHPrimitive {
    std::uint32_t primitive;
    std::uint32_t geometry;
    std::uint32_t intersectionFunctionTableOffset;  ///< of the geometry

    static constexpr std::uint32_t isOpaque = 1u << 31;  ///< beside the geometry's number
    std::uint32_t geometryIndex() const { return geometry & ~isOpaque; }
};
/// The first of the two keyframes.
using BVHMotionStep = std::uint32_t;

/// A segment. Its control points lie in the structure; those of each keyframe follow each other.
struct BVHCurve {
    std::uint32_t firstControlPoint;
    std::uint8_t basis, type, endCaps, controlPointCount;
};
struct BVHControlPoint {
    float position[3], radius;
};

/// The leaf of an instance; only part of its fields have the same place everywhere, see
/// `BVHInstanceRecord`.
struct BVHInstanceLeaf {
    std::uint32_t words[2];     ///< the number of the instance, and the index of its child
    float worldToObject[4][3];  ///< columns
    std::uint32_t userID, mask, options, intersectionFunctionTableOffset;
};
static_assert(sizeof(BVHInstanceLeaf) == 72);

struct BVHMotionInstanceLeaf {
    std::uint32_t child, instance;
    std::uint32_t userID, mask, options, intersectionFunctionTableOffset;
    std::uint32_t firstTransform, transformCount;
    float startTime, endTime;
    std::uint16_t startBorderMode, endBorderMode;
};
static_assert(sizeof(BVHMotionInstanceLeaf) == 44);

/// Where the record of an instance names the structure that it places. Moving instances have no
/// address.
struct BVHInstanceRecord {
    std::uint32_t index, address;

    static constexpr BVHInstanceRecord of(std::uint32_t generation, bool motion) {
        return generation >= 5 ? BVHInstanceRecord{motion ? 0u : 4u, 88} : BVHInstanceRecord{0, 84};
    }
};

// ---- The end of a structure

struct BVHContents {
    std::uint64_t unused00;
    std::uint32_t controlPointCount;
    std::uint8_t unused0C[28];
    std::uint64_t dataWords;  ///< of 32 bits
    std::uint8_t unused30[32];
};
static_assert(offsetof(BVHContents, controlPointCount) == 8);
static_assert(offsetof(BVHContents, dataWords) == 40);
static_assert(sizeof(BVHContents) == 80);

/// Follows the contents, for each geometry. Its first primitive's data begin where those of the
/// geometry before end, at a multiple of 32.
struct BVHGeometry {
    std::uint32_t dataStride, firstPrimitive;
};

/// The same for each instance.
struct BVHInstance {
    std::uint64_t record;  ///< where the instance's leaf lies in the structure
    std::uint32_t child;   ///< its index; in a serialized structure its place among the children
    std::uint32_t unused12;
};
static_assert(sizeof(BVHInstance) == 16);

// ---- Serialized

/// In front of the used bytes of a serialized structure.
struct SerializedHeader {
    std::uint32_t chip = 0;
    BVHVersion version;
    std::uint64_t serializedSize = 0;  ///< this header included
    std::uint64_t structureSize = 0;
};
static_assert(sizeof(SerializedHeader) == 24);

}  // namespace Zarn
