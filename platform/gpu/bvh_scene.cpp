/*
 * Turns the inputs of a tree build, geometries or descriptors of instances in GPU memory, into
 * leaves and the boxes around them. A scene settles its kind, count and leaf size when
 * constructed; then writeLeaf fills the leaf of a given number and answers its box, and numberOf
 * reads that number back from a leaf written before. Primitives go through a Shape picked by kind,
 * which fetches, stores and bounds them at one keyframe. Instances take the box in the header of
 * their child's tree and carry its corners through their matrices. A box whose lower bound lies
 * above its upper one stands for nothing to hit, and the steps here pass it on.
 */
#include "platform/gpu/bvh_scene.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/tellan/tlq_ray_tracing.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

using Point = std::array<float, 3>;

template <class T>
void write(std::uint8_t* leaf, const T& record) {
    // A copy asks for no alignment, so records may start at any byte of a leaf.
    std::memcpy(leaf, &record, sizeof record);
}

/// Sums may be infinite where no coordinate is.
bool isFinite(const float* point) {
    return std::isfinite(point[0]) && std::isfinite(point[1]) && std::isfinite(point[2]);
}

/// What has no place is never hit.
BVHBox orNothing(const BVHBox& box) {
    return isFinite(box.lower) && isFinite(box.upper) ? box : BVHBox{};
}

/// NaN does not enlarge a box, so it is looked for apart.
BVHBox boxOf(std::span<const Point> points) {
    BVHBox box;
    for (const auto& point : points) {
        // One bad coordinate drops the whole primitive; a box around the remaining points would be
        // wrong.
        if (!isFinite(point.data())) return {};
        box.add({point[0], point[1], point[2]});
    }
    return orNothing(box);
}

// ---- Points

float fromHalf(std::uint16_t half) {
    // One bit of sign, five of exponent, ten of fraction. 0xC000 has exponent 16 and fraction 0,
    // so 1024 is scaled by 2^(16-25) to 2, and the sign makes it -2. Exponent 0 has no implied
    // 1024: 0x0001 is 2^-24.
    const int exponent = half >> 10 & 31, fraction = half & 1023;
    const auto size = exponent == 31  ? (fraction ? NAN : INFINITY)
                      : exponent == 0 ? std::ldexp(float(fraction), -24)
                                      : std::ldexp(float(fraction + 1024), exponent - 25);
    return half >> 15 ? -size : size;
}

/// Coordinates that the format lacks are 0.
Point readPoint(const SceneMemory& memory, std::uint64_t offset, std::uint64_t format) {
    const auto size = TLQAttributeFormatSize(format);
    const auto* bytes = memory.bytes(offset, size);
    // Relies on the formats of halves having consecutive values. Whatever lies outside that range
    // is read as 32-bit floats.
    const bool isHalf = format >= TLQAttributeFormatHalf && format <= TLQAttributeFormatHalf4;
    const std::uint32_t width = isHalf ? 2 : 4;
    Point point{};
    // Components past the third are ignored: 16 bytes of floats hold four, and three are read.
    for (std::uint32_t i = 0; i < std::min(size / width, 3u); ++i) {
        if (isHalf) {
            std::uint16_t half;
            std::memcpy(&half, bytes + i * width, width);
            point[i] = fromHalf(half);
        } else {
            std::memcpy(&point[i], bytes + i * width, width);
        }
    }
    return point;
}

/// Columns: three of a rotation and the translation.
struct Transform {
    // The identity by default, so that a geometry without a matrix goes through the same call
    // unchanged.
    float columns[4][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}};

    static Transform from(const TLQPackedMatrix& matrix, bool rowMajor) {
        Transform transform;
        for (std::size_t column = 0; column < 4; ++column) {
            for (std::size_t row = 0; row < 3; ++row) {
                // The twelve floats come in either order. The x of the translation, column 3 and
                // row 0, is element 3 by rows and element 9 by columns.
                transform.columns[column][row] = matrix[rowMajor ? row * 4 + column  //
                                                                 : column * 3 + row];
            }
        }
        return transform;
    }
    Point operator()(const Point& p) const {
        Point result;
        for (std::size_t row = 0; row < 3; ++row) {
            result[row] = columns[0][row] * p[0] + columns[1][row] * p[1] + columns[2][row] * p[2] +
                          columns[3][row];
        }
        return result;
    }
    /// All 0 for one that flattens.
    Transform inverse() const {
        // Indices wrap around at 3, which gives the cofactors their signs without a separate
        // factor: for row 0 and column 1 the product comes out as a12*a20 - a10*a22, already
        // negated. It also keeps the translation, column 3, out of the determinant. Doubles lessen
        // the loss when products nearly cancel.
        const auto at = [&](int row, int column) { return double(columns[column % 3][row % 3]); };
        double cofactors[3][3], determinant = 0;
        for (int row = 0; row < 3; ++row) {
            for (int column = 0; column < 3; ++column) {
                cofactors[row][column] = at(row + 1, column + 1) * at(row + 2, column + 2) -
                                         at(row + 1, column + 2) * at(row + 2, column + 1);
            }
            determinant += at(row, 0) * cofactors[row][0];
        }
        Transform result{};
        // An empty initializer still applies the identity from the member's default, so the zeros
        // must be filled in.
        for (auto& column : result.columns) std::fill_n(column, 3, 0.0f);
        if (determinant == 0 || !std::isfinite(determinant)) return result;
        for (int row = 0; row < 3; ++row) {
            double moved = 0;
            for (int column = 0; column < 3; ++column) {
                // Row and column are swapped here: the inverse is the transposed cofactors over
                // the determinant.
                const auto value = cofactors[column][row] / determinant;
                result.columns[column][row] = float(value);
                moved += value * columns[3][column];
            }
            // The inverse must undo the translation after undoing the rotation. Scaling by 2 with
            // a shift of 6 along x has determinant 8 and cofactors 4, so the factor is 0.5 and the
            // shift -3; the point 1 goes to 8 and back to 1.
            result.columns[3][row] = float(-moved);
        }
        return result;
    }
};

// ---- Primitives

/// The application's data of one geometry, one memory for each keyframe.
struct Geometry {
    BVHGeometryRecord record;
    // Radii are filled for curves only. Both stay empty for a geometry without primitives.
    std::vector<SceneMemory> positions, radii;
    SceneMemory indices;
    Transform transform;
    std::uint32_t first;  ///< of its primitives, among those of all geometries

    std::uint64_t index(std::uint64_t place) const {
        // The upper four bits hold the width of an index in bytes, 0 where there are none. 0x20
        // gives 2, hence 16-bit indices; any other width but 0 is read as 32 bits. Without indices
        // a place stands for itself.
        const auto width = record.indexWidths >> 4;
        if (width == 0 || !indices) return place;
        return width == 2 ? indices.read<std::uint16_t>(place * 2)
                          : indices.read<std::uint32_t>(place * 4);
    }
};

/// Of a geometry in motion, the record names a slot for each keyframe.
Geometry readGeometry(const Launch& launch, const BVHGeometryRecord& record, BVHLeafKind kind,
                      std::uint32_t keyframeCount, std::uint32_t first) {
    const auto keyframes = [&](std::uint64_t address) {
        constexpr std::uint32_t isMoving = 2;
        std::vector<SceneMemory> memory;
        if (!(record.flags & isMoving)) {
            // A geometry at rest repeats its one memory for each keyframe, so that later reads can
            // use the keyframe as an index without asking whether it moves.
            memory.assign(std::max(keyframeCount, 1u), SceneMemory(launch, address));
            return memory;
        }
        const auto slots = launch.at<const BVHKeyframeSlot>(address);
        for (std::uint32_t i = 0; i < std::max(keyframeCount, 1u); ++i) {
            memory.emplace_back(launch, slots[i].address);
        }
        return memory;
    };
    Geometry geometry{record, {}, {}, {launch, 0}, {}, first};
    // Returns before any address is used, as an empty geometry need not have valid ones.
    if (record.primitiveCount == 0) return geometry;
    // Expects the kind without motion: the comparisons here know only those, and a moving kind
    // would be taken for triangles.
    geometry.positions = keyframes(kind == BVHLeafKind::boxes    ? record.boxes
                                   : kind == BVHLeafKind::curves ? record.controlPoints
                                                                 : record.vertices);
    if (kind == BVHLeafKind::curves) geometry.radii = keyframes(record.radii);
    if (kind == BVHLeafKind::boxes) return geometry;
    geometry.indices = {launch, record.indices};
    // Only triangles have a matrix of their own; curves and boxes are used where they lie.
    if (kind == BVHLeafKind::triangles && record.transform != 0) {
        geometry.transform = Transform::from(launch.at<const TLQPackedMatrix>(record.transform)[0],
                                             record.rowMajorTransform);
    }
    return geometry;
}

/// What a leaf keeps of its primitive at one keyframe; answers the box.
struct Shape {
    // Size of what one call writes. A leaf in motion holds it twice, for the keyframes at both
    // ends of its step.
    std::size_t bytes;
    BVHBox (*write)(const Geometry& geometry, std::uint32_t primitive, std::uint32_t keyframe,
                    std::uint8_t* to);
};

BVHBox writeTriangle(const Geometry& geometry, std::uint32_t primitive, std::uint32_t keyframe,
                     std::uint8_t* to) {
    const auto& record = geometry.record;
    std::array<Point, 3> corners;
    for (std::uint32_t i = 0; i < 3; ++i) {
        // The multiplication is done in 64 bits, since three times a primitive's number can exceed
        // 32. Indices lead to vertices, and the stride then to bytes.
        const auto vertex = geometry.index(3ull * primitive + i);
        corners[i] = geometry.transform(readPoint(
            geometry.positions[keyframe], vertex * record.vertexStride, record.vertexFormat));
    }
    // The corners are stored after the transform, so leaf and box agree on the same space.
    write(to, corners);
    return boxOf(corners);
}

BVHBox writeBox(const Geometry& geometry, std::uint32_t primitive, std::uint32_t keyframe,
                std::uint8_t* to) {
    const auto box = geometry.positions[keyframe].read<BVHBox>(std::uint64_t(primitive) *
                                                               geometry.record.boxStride);
    // The leaf keeps the box as the application gave it, even if it is not finite; only the answer
    // becomes nothing.
    write(to, box);
    return orNothing(box);
}

/// Control points whose hull holds the segment.
void toHull(std::array<Point, 4>& points, std::uint8_t basis) {
    // A Catmull-Rom curve may swing outside the hull of its own control points, so it is rewritten
    // as the equal Bezier curve, which cannot. Other bases keep their points.
    if (basis != TLQCurveBasisCatmullRom) return;
    // Copied before the loop, which overwrites the points it still needs. Along one axis 0, 6, 12,
    // 24 become 6, 6 + 12/6 = 8, 12 - 18/6 = 9 and 12.
    const auto [before, start, end, after] = points;
    for (std::size_t i = 0; i < 3; ++i) {
        points[0][i] = start[i];
        points[1][i] = start[i] + (end[i] - before[i]) / 6;
        points[2][i] = end[i] - (after[i] - start[i]) / 6;
        points[3][i] = end[i];
    }
}

Point positionOf(const Geometry& geometry, std::uint32_t keyframe, std::uint64_t controlPoint) {
    const auto& record = geometry.record;
    return readPoint(geometry.positions[keyframe], controlPoint * record.controlPointStride,
                     record.controlPointFormat);
}

float radiusOf(const Geometry& geometry, std::uint32_t keyframe, std::uint64_t controlPoint) {
    const auto& record = geometry.record;
    // A radius has one component, which readPoint leaves in the first place.
    return readPoint(geometry.radii[keyframe], controlPoint * record.radiusStride,
                     record.radiusFormat)[0];
}

BVHBox writeCurve(const Geometry& geometry, std::uint32_t segment, std::uint32_t keyframe,
                  std::uint8_t* to) {
    const auto& record = geometry.record;
    // For curves the index of a segment names its first control point; the others follow it
    // directly.
    const auto first = geometry.index(segment);
    std::array<Point, 4> points{}, radii{};
    const auto count = std::min<std::size_t>(record.segmentControlPointCount, points.size());
    for (std::size_t i = 0; i < count; ++i) {
        points[i] = positionOf(geometry, keyframe, first + i);
        // Radii are dressed as points so that toHull can convert them with the same code as the
        // positions.
        radii[i] = {radiusOf(geometry, keyframe, first + i), 0, 0};
    }
    // The conversion needs all four points; shorter segments are bounded by the points they have.
    if (count == points.size()) {
        toHull(points, record.curveBasis);
        toHull(radii, record.curveBasis);
    }
    // The leaf refers to its control points by place instead of copying them. The place is the one
    // that eachControlPoint reports: with firstControlPoint 100, 20 points per keyframe, keyframe
    // 1 and first 3 it is 123.
    write(to,
          BVHCurve{
              std::uint32_t(record.firstControlPoint + keyframe * record.controlPointCount + first),
              record.curveBasis, record.curveType, record.curveEndCaps, std::uint8_t(count)});
    auto box = boxOf(std::span(points).first(count));
    float radius = 0;
    // The largest radius on the hull bounds the whole segment. Converted radii may be negative,
    // hence the absolute value.
    for (std::size_t i = 0; i < count; ++i) radius = std::max(radius, std::fabs(radii[i][0]));
    // Tested before widening, which might otherwise push the bounds of an empty box past each
    // other.
    if (box.lower[0] > box.upper[0] || !std::isfinite(radius)) return {};
    for (int axis = 0; axis < 3; ++axis) {
        box.lower[axis] -= radius;
        box.upper[axis] += radius;
    }
    return orNothing(box);
}

/// Without or with motion.
Shape shapeOf(BVHLeafKind kind) {
    if (kind == BVHLeafKind::boxes || kind == BVHLeafKind::motionBoxes) {
        return {sizeof(BVHBox), writeBox};
    }
    if (kind == BVHLeafKind::curves || kind == BVHLeafKind::motionCurves) {
        return {sizeof(BVHCurve), writeCurve};
    }
    return {sizeof(std::array<Point, 3>), writeTriangle};
}

// Makes one leaf for each primitive and each step between two keyframes. All steps of a primitive
// are numbered in a row, and the primitives follow the order of the geometries.
class PrimitiveScene final : public BVHScene {
public:
    // Without motion there is one step, so the same numbering serves both cases; four keyframes
    // make three steps.
    PrimitiveScene(const Launch& launch, const PrimitiveInputs& inputs)
        : _steps(std::max(inputs.keyframes, 2u) - 1),
          _isMoving(inputs.keyframes >= 2),
          _keepsHits(inputs.keepsHits),
          _shape(shapeOf(inputs.kind)) {
        // Each kind with motion directly follows its kind at rest, so adding the flag selects it.
        _kind = BVHLeafKind(std::uint32_t(inputs.kind) + _isMoving);
        _leafBytes = leafBytesOf(_kind, 0);
        std::uint64_t count = 0;
        for (std::uint32_t i = 0; i < inputs.geometryCount; ++i) {
            auto record = launch.at<const BVHGeometryRecord>(inputs.geometries)[i];
            if (inputs.paired) {
                record.indices = record.savedIndices;
                // The width for savedIndices is in the lower four bits and moves up to where
                // Geometry::index looks: 0x42 becomes 0x20, the cast dropping what was above.
                record.indexWidths = std::uint8_t(record.indexWidths << 4);
            }
            // Geometries must be added in order, with first never falling, for the search in
            // writeLeaf. The clamp keeps a sum beyond 32 bits from wrapping before the check after
            // the loop.
            _geometries.push_back(readGeometry(launch, record, inputs.kind, inputs.keyframes,
                                               std::uint32_t(std::min<std::uint64_t>(count, ~0u))));
            count += record.primitiveCount;
        }
        // Checked in 64 bits before narrowing, since leaves are numbered in 32; motion multiplies
        // the count by its steps.
        if (count * _steps > ~0u) launch.fault(inputs.geometries, "too many primitives for a tree");
        _count = std::uint32_t(count * _steps);
    }

    BVHBox writeLeaf(std::uint32_t number, std::uint8_t* leaf) const override {
        // With three steps, leaf 7 is step 1 of primitive 2, counted over all geometries.
        const auto all = number / _steps, step = number % _steps;
        // Finds the first geometry that starts beyond the primitive; the one before it holds it.
        // Empty geometries share their start with the next and are passed over: with counts 5, 0
        // and 3 the starts are 0, 5, 5, and primitive 5 falls to the third.
        const auto next = std::upper_bound(
            _geometries.begin(), _geometries.end(), all,
            [](std::uint32_t wanted, const Geometry& geometry) { return wanted < geometry.first; });
        const auto& geometry = next[-1];
        const auto primitive = all - geometry.first;
        BVHPrimitive record;
        // Read before anything is written: with _keepsHits, the opaque bit and the function table
        // offset already in the leaf survive, so the leaf must then hold an earlier record.
        std::memcpy(&record, leaf, sizeof record);
        auto opaque = record.geometry & BVHPrimitive::isOpaque;
        if (!_keepsHits) {
            opaque = geometry.record.flags & 1 ? BVHPrimitive::isOpaque : 0;
            record.intersectionFunctionTableOffset =
                geometry.record.intersectionFunctionTableOffset;
        }
        record.primitive = primitive;
        // The index of the geometry shares its word with the opaque bit.
        record.geometry = std::uint32_t(&geometry - _geometries.data()) | opaque;
        write(leaf, record);
        auto* const shape = leaf + sizeof(BVHPrimitive);
        auto box = _shape.write(geometry, primitive, step, shape);
        if (!_isMoving) return box;
        // The shape at the end of the step follows the one at its start, and the step's number
        // comes after both, where numberOf looks for it. As there is one step fewer than
        // keyframes, step + 1 is still a keyframe.
        const auto after = _shape.write(geometry, primitive, step + 1, shape + _shape.bytes);
        write(shape + 2 * _shape.bytes, BVHMotionStep(step));
        // A primitive missing at either end has no place during the step; joining the boxes first
        // would hide that.
        if (box.lower[0] > box.upper[0] || after.lower[0] > after.upper[0]) return {};
        box.add(after);
        return box;
    }

    // Undoes the numbering of writeLeaf. A leaf whose geometry, primitive or step is out of range
    // gets _count, one past the last valid number, so callers must compare before using it as an
    // index.
    std::uint32_t numberOf(const std::uint8_t* leaf) const override {
        BVHPrimitive primitive;
        std::memcpy(&primitive, leaf, sizeof primitive);
        BVHMotionStep step = 0;
        if (_isMoving) std::memcpy(&step, leaf + sizeof primitive + 2 * _shape.bytes, sizeof step);
        const auto index = primitive.geometryIndex();
        if (index >= _geometries.size() || step >= _steps ||
            primitive.primitive >= _geometries[index].record.primitiveCount) {
            return _count;
        }
        return (_geometries[index].first + primitive.primitive) * _steps + step;
    }

private:
    const std::uint32_t _steps;
    const bool _isMoving, _keepsHits;
    const Shape _shape;
    std::vector<Geometry> _geometries;
};

}  // namespace

// Must match what the scenes write. The generation matters only for instances at rest, where the
// size is the offset of the child's address plus its eight bytes.
std::uint32_t leafBytesOf(BVHLeafKind kind, std::uint32_t generation) {
    if (kind == BVHLeafKind::motionInstances) return sizeof(BVHMotionInstanceLeaf);
    if (kind == BVHLeafKind::instances) {
        return std::uint32_t(BVHInstanceRecord::of(generation, false).address +
                             sizeof(std::uint64_t));
    }
    const auto shape = shapeOf(kind).bytes;
    // Kinds with motion are the odd ones, which the constructor of PrimitiveScene relies on as
    // well.
    const bool isMoving = std::uint32_t(kind) & 1;
    return std::uint32_t(sizeof(BVHPrimitive) + shape +
                         (isMoving ? shape + sizeof(BVHMotionStep) : 0));
}

std::unique_ptr<BVHScene> primitiveScene(const Launch& launch, const PrimitiveInputs& inputs) {
    return std::make_unique<PrimitiveScene>(launch, inputs);
}

void eachControlPoint(
    const Launch& launch, const BVHGeometryRecord& record, std::uint32_t keyframes,
    const std::function<void(std::uint64_t place, const BVHControlPoint& point)>& visit) {
    const auto geometry = readGeometry(launch, record, BVHLeafKind::curves, keyframes, 0);
    // As many rounds as readGeometry made memories: at least one, or none if the geometry has no
    // primitives. Without motion each round visits the same points under new places.
    for (std::uint32_t keyframe = 0; keyframe < geometry.positions.size(); ++keyframe) {
        for (std::uint32_t i = 0; i < record.controlPointCount; ++i) {
            const auto [x, y, z] = positionOf(geometry, keyframe, i);
            visit(record.firstControlPoint + std::uint64_t(keyframe) * record.controlPointCount + i,
                  {{x, y, z}, radiusOf(geometry, keyframe, i)});
        }
    }
}

// ---- Instances

namespace {

/// What all descriptors of instances have, wherever it lies.
struct Instance {
    // Defaults stand in for fields that some descriptors lack. Options, mask, table offset and
    // child have none because fromDescriptor sets them for each type.
    TLQPackedMatrix matrix{};
    std::uint32_t options, mask, intersectionFunctionTableOffset, userID = 0;
    std::uint64_t child;
    std::uint32_t firstTransform = 0, transformCount = 0;
    std::uint32_t startBorderMode = 0, endBorderMode = 0;
    float startTime = 0, endTime = 1;
};

template <class Descriptor>
Instance fromDescriptor(const std::uint8_t* bytes) {
    Descriptor from;
    std::memcpy(&from, bytes, sizeof from);
    Instance to;
    to.options = from.options;
    to.mask = from.mask;
    to.intersectionFunctionTableOffset = from.intersectionFunctionTableOffset;
    // Each test asks whether this descriptor has the field; where it does not, the branch is
    // discarded at compile time and the default stays.
    if constexpr (requires { from.transformationMatrix; }) to.matrix = from.transformationMatrix;
    if constexpr (requires { from.userID; }) to.userID = from.userID;
    if constexpr (requires { from.accelerationStructureID; }) {
        to.child = from.accelerationStructureID;
    } else {
        to.child = from.accelerationStructureIndex;
    }
    if constexpr (requires { from.motionTransformsCount; }) {
        to.firstTransform = from.motionTransformsStartIndex;
        to.transformCount = from.motionTransformsCount;
        to.startBorderMode = from.motionStartBorderMode;
        to.endBorderMode = from.motionEndBorderMode;
        to.startTime = from.motionStartTime;
        to.endTime = from.motionEndTime;
    }
    return to;
}

Instance readInstance(const std::uint8_t* bytes, std::uint64_t type) {
    // Indexed by the descriptor type, so the order must follow its values. The constructor of
    // InstanceScene reports types past the last one.
    constexpr decltype(&fromDescriptor<TLQInstanceDescriptor>) readers[] = {
        fromDescriptor<TLQInstanceDescriptor>, fromDescriptor<TLQUserIDInstanceDescriptor>,
        fromDescriptor<TLQMotionInstanceDescriptor>, fromDescriptor<TLQIndirectInstanceDescriptor>,
        fromDescriptor<TLQIndirectMotionInstanceDescriptor>};
    return readers[type](bytes);
}

std::array<Point, 8> cornersOf(const BVHBox& box) {
    std::array<Point, 8> corners;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        for (std::size_t axis = 0; axis < 3; ++axis) {
            // Each bit of the number picks a side along one axis: corner 5, binary 101, has the
            // upper x, the lower y and the upper z.
            corners[i][axis] = i >> axis & 1 ? box.upper[axis] : box.lower[axis];
        }
    }
    return corners;
}

// Makes one leaf for each descriptor, numbered by its place. Whether the descriptors carry a
// matrix or a range of motion transforms decides between two layouts of leaf.
class InstanceScene final : public BVHScene {
public:
    InstanceScene(const Launch& launch, const InstanceInputs& inputs)
        : _launch(launch), _inputs(inputs), _descriptors(launch, inputs.descriptors) {
        if (inputs.type > TLQInstanceDescriptorTypeIndirectMotion) {
            launch.fault(inputs.descriptors, "unknown descriptors of instances");
        }
        _count = inputs.count;
        _kind = isMoving() ? BVHLeafKind::motionInstances : BVHLeafKind::instances;
        _leafBytes = leafBytesOf(_kind, inputs.generation);
    }

    BVHBox writeLeaf(std::uint32_t number, std::uint8_t* leaf) const override {
        const auto* const bytes = _descriptors.bytes(std::uint64_t(number) * _inputs.stride,
                                                     TLQInstanceDescriptorSize(_inputs.type));
        auto instance = readInstance(bytes, _inputs.type);
        instance.mask &= _inputs.maskBits;
        // When children are kept, the name comes from the index in the existing leaf, so it must
        // be read before the leaf is overwritten below.
        const auto [index, address] =
            childOf(_inputs.keepsChildren ? leafWord(leaf, indexOffset() / 4) : instance.child);
        // An instance without a child or with no mask bits left gets an empty box, and the header
        // at address 0 is not read.
        const auto box =
            address && instance.mask ? _launch.at<const BVHHeader>(address)[0].box : BVHBox{};
        return isMoving() ? writeMoving(instance, number, index, box, leaf)
                          : writeResting(instance, number, index, address, box, leaf);
    }

    std::uint32_t numberOf(const std::uint8_t* leaf) const override {
        // Index and number share the first two words, in an order that varies with the generation:
        // an index at byte 4 is word 1, which leaves word 0 for the number.
        return leafWord(leaf, 1 - indexOffset() / 4);
    }

private:
    struct Child {
        std::uint32_t index;
        std::uint64_t address;
    };

    std::uint32_t indexOffset() const {
        return BVHInstanceRecord::of(_inputs.generation, isMoving()).index;
    }
    static std::uint32_t leafWord(const std::uint8_t* leaf, std::uint32_t number) {
        std::uint32_t word;
        std::memcpy(&word, leaf + number * sizeof word, sizeof word);
        return word;
    }
    bool isMoving() const {
        return _inputs.type == TLQInstanceDescriptorTypeMotion ||
               _inputs.type == TLQInstanceDescriptorTypeIndirectMotion;
    }
    /// Descriptors name a child by its place in the list, or, written by the GPU, by its index.
    Child childOf(std::uint64_t name) const {
        const auto address = _launch.at<const std::uint64_t>(_inputs.childAddresses)[name];
        if (_inputs.childIndices == 0) return {std::uint32_t(name), address};
        return {_launch.at<const std::uint32_t>(_inputs.childIndices)[name], address};
    }

    BVHBox writeResting(const Instance& instance, std::uint32_t number, std::uint32_t index,
                        std::uint64_t address, const BVHBox& box, std::uint8_t* leaf) const {
        const auto transform = Transform::from(instance.matrix, _inputs.rowMajor);
        const auto inverse = transform.inverse();
        BVHInstanceLeaf record{{},
                               {},
                               instance.userID,
                               instance.mask,
                               instance.options,
                               instance.intersectionFunctionTableOffset};
        const auto fields = BVHInstanceRecord::of(_inputs.generation, false);
        record.words[fields.index / 4] = index;
        record.words[1 - fields.index / 4] = number;
        // The inverse is what takes a ray from the world into the child's space.
        std::memcpy(record.worldToObject, inverse.columns, sizeof inverse.columns);
        write(leaf, record);
        // Written after the record, so that the record cannot cover it wherever the generation
        // places it.
        write(leaf + fields.address, address);
        // By now the leaf is complete, so numberOf works for instances that cannot be hit too.
        if (box.lower[0] > box.upper[0]) return {};
        // All eight corners are needed, since a rotation can make any of them the outermost. The
        // result may be larger than the child but does not cut it off.
        auto corners = cornersOf(box);
        for (auto& corner : corners) corner = transform(corner);
        return boxOf(corners);
    }

    BVHBox writeMoving(const Instance& instance, std::uint32_t number, std::uint32_t index,
                       const BVHBox& box, std::uint8_t* leaf) const;

    // Held by reference, so the launch must outlive the scene; the inputs are copied.
    const Launch& _launch;
    const InstanceInputs _inputs;
    const SceneMemory _descriptors;
};

/// Between two keyframes, the parts of a transform change evenly.
BVHBox InstanceScene::writeMoving(const Instance& instance, std::uint32_t number,
                                  std::uint32_t index, const BVHBox& box,
                                  std::uint8_t* leaf) const {
    write(leaf,
          BVHMotionInstanceLeaf{index, number, instance.userID, instance.mask, instance.options,
                                instance.intersectionFunctionTableOffset, instance.firstTransform,
                                instance.transformCount, instance.startTime, instance.endTime,
                                std::uint16_t(instance.startBorderMode),
                                std::uint16_t(instance.endBorderMode)});
    if (_inputs.motionTransformType != 0) {
        _launch.fault(_inputs.motionTransforms, "this host moves instances by matrices only");
    }
    // Without transforms the instance has no place at any time.
    if (box.lower[0] > box.upper[0] || instance.transformCount == 0) return {};
    const SceneMemory transforms(_launch, _inputs.motionTransforms);
    BVHBox all;
    // Joining the boxes at the keyframes covers the times between them: when a matrix changes
    // evenly, each corner moves along a straight line, which stays inside a box that holds both
    // ends.
    for (std::uint32_t i = 0; i < instance.transformCount; ++i) {
        // Widened before adding, so that neither the sum nor the product with the stride wraps at
        // 32 bits.
        const auto offset =
            (std::uint64_t(instance.firstTransform) + i) * _inputs.motionTransformStride;
        const auto transform =
            Transform::from(transforms.read<TLQPackedMatrix>(offset), _inputs.rowMajor);
        auto corners = cornersOf(box);
        for (auto& corner : corners) corner = transform(corner);
        const auto there = boxOf(corners);
        // One keyframe without finite corners takes away the whole instance, as the motion next to
        // it cannot be bounded.
        if (there.lower[0] > there.upper[0]) return {};
        all.add(there);
    }
    return all;
}

}  // namespace

std::unique_ptr<BVHScene> instanceScene(const Launch& launch, const InstanceInputs& inputs) {
    return std::make_unique<InstanceScene>(launch, inputs);
}

}  // namespace platform::gpu
