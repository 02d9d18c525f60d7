/// Follows rays through the bytes of a structure. It knows the format and nothing of whoever wrote
/// it. What a ray hits in a leaf, others find out by the same functions.
#pragma once

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <functional>
#include <limits>
#include <span>
#include <stdexcept>
#include <tuple>

#include "driver/hardware/bvh_records.h"

namespace Zarn {

using Vector = std::array<double, 3>;

// The direction need not have unit length. Distances in this code are multiples of it, so a hit
// lies at origin + distance * direction.
struct Ray {
    Vector origin, direction;
    double time = 0;  ///< from the first keyframe to the last: 0 to 1
};

// An infinite distance means that nothing was hit; the three numbers then say nothing.
struct Hit {
    double distance = std::numeric_limits<double>::infinity();
    std::uint32_t instance = 0, geometry = 0, primitive = 0;

    // Tuples compare from left to right, so the numbers decide only between equal distances. Of
    // two hits at 2.0 in the same instance and geometry, primitive 3 comes before primitive 7,
    // whichever was found first. The result therefore does not depend on the order in which a tree
    // is walked.
    auto order() const { return std::tuple(distance, instance, geometry, primitive); }
    bool operator==(const Hit& other) const { return order() == other.order(); }
    void improve(const Hit& other) {
        if (other.order() < order()) *this = other;
    }
};

inline double dot(const Vector& a, const Vector& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}
inline Vector cross(const Vector& a, const Vector& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
inline Vector minus(const Vector& a, const Vector& b) {
    return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}

using Corners = std::array<std::array<float, 3>, 3>;
/// How far it is to the shape; infinite when the ray misses.
inline double distanceTo(const Corners& corners, const Ray& ray) {
    constexpr auto missed = std::numeric_limits<double>::infinity();
    const auto point = [&](std::size_t i) {
        return Vector{corners[i][0], corners[i][1], corners[i][2]};
    };
    const auto first = minus(point(1), point(0)), second = minus(point(2), point(0));
    const auto side = cross(ray.direction, second);
    const auto determinant = dot(first, side);
    // Zero when the ray runs parallel to the triangle's plane or the triangle has no area; the
    // divisions below need this ruled out. Either sign goes on, so both faces can be hit.
    if (determinant == 0) return missed;
    const auto from = minus(ray.origin, point(0));
    const auto u = dot(from, side) / determinant;
    const auto across = cross(from, first);
    const auto v = dot(ray.direction, across) / determinant;
    const auto distance = dot(second, across) / determinant;
    // u and v are the weights of the second and third corner. Points on an edge count as hits, a
    // triangle through the origin of the ray does not. If a corner is NaN, these comparisons fail
    // and the ray misses.
    return u >= 0 && v >= 0 && u + v <= 1 && distance > 0 ? distance : missed;
}

/// Where the ray enters a box, which grows by `more`. One without ends is never hit.
inline double distanceTo(const BVHBox& box, const Ray& ray, double more = 0) {
    // Starting from 0 makes a ray that begins inside the box enter at 0, and lets a box behind the
    // ray fail the last test, because it is left at a negative distance.
    double enters = 0, leaves = std::numeric_limits<double>::infinity();
    for (std::size_t axis = 0; axis < 3; ++axis) {
        const auto lower = box.lower[axis] - more, upper = box.upper[axis] + more;
        // An infinite or NaN bound makes the difference non-finite, which is how a box without
        // ends is recognised.
        if (!std::isfinite(upper - lower)) return std::numeric_limits<double>::infinity();
        const auto start = ray.origin[axis], slope = ray.direction[axis];
        // Without slope the ray stays between the two planes of this axis or never gets there.
        // Dividing would give NaN for a start exactly on a plane.
        if (slope == 0) {
            if (start < lower || start > upper) return std::numeric_limits<double>::infinity();
            continue;
        }
        // Sorting handles rays that run backwards: with bounds 1 and 3, start 5 and slope -2, the
        // quotients are 2 and 1, so near is 1 and far is 2. The braces matter: minmax of a list
        // returns values, while minmax of two arguments would return references to temporaries
        // that are already gone.
        const auto [near, far] = std::minmax({(lower - start) / slope, (upper - start) / slope});
        enters = std::max(enters, near);
        leaves = std::min(leaves, far);
    }
    return enters <= leaves ? enters : std::numeric_limits<double>::infinity();
}

using ControlPoints = std::array<BVHControlPoint, 4>;
/// To spheres along a cubic Bézier curve, which it takes every segment for.
inline double distanceTo(const ControlPoints& points, const Ray& ray) {
    constexpr int spheres = 16;
    auto nearest = std::numeric_limits<double>::infinity();
    // Both ends are included, so 17 spheres are tested, at t = 0, 1/16 and so on up to 1.
    for (int i = 0; i <= spheres; ++i) {
        const double t = double(i) / spheres, s = 1 - t;
        // The cubic Bernstein weights, which add up to 1: at t = 0.5 they are 0.125, 0.375, 0.375
        // and 0.125. The radius is blended with the same weights as the position.
        const double weights[] = {s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t};
        Vector center{};
        double radius = 0;
        for (std::size_t p = 0; p < points.size(); ++p) {
            for (std::size_t axis = 0; axis < 3; ++axis) {
                center[axis] += weights[p] * points[p].position[axis];
            }
            radius += weights[p] * points[p].radius;
        }
        const auto from = minus(ray.origin, center);
        const auto a = dot(ray.direction, ray.direction), b = dot(from, ray.direction),
                   c = dot(from, from) - radius * radius;
        // Solves a * d * d + 2 * b * d + c = 0 for the distance d. From 5 in front of a sphere of
        // radius 1, with a unit direction towards its center, a = 1, b = -5 and c = 24; the root
        // is 1 and the distance 5 - 1 = 4.
        const auto root = b * b - a * c;
        if (root < 0) continue;
        // Just the nearer crossing is taken. It is negative for a sphere the ray starts in, which
        // is then passed over.
        const auto distance = (-b - std::sqrt(root)) / a;
        if (distance > 0) nearest = std::min(nearest, distance);
    }
    return nearest;
}

/// What consists of numbers, between two keyframes.
template <class Shape>
Shape between(const Shape& before, const Shape& after, double part) {
    // Every four bytes of the shape are taken for a float, so a type with an integer member must
    // not come here: its bits would be blended as a number.
    constexpr auto count = sizeof(Shape) / sizeof(float);
    auto first = std::bit_cast<std::array<float, count>>(before);
    const auto second = std::bit_cast<std::array<float, count>>(after);
    for (std::size_t i = 0; i < count; ++i) {
        first[i] = float(first[i] * (1 - part) + second[i] * part);
    }
    return std::bit_cast<Shape>(first);
}
/// Which two keyframes a time lies between, and where.
struct Step {
    // With 4 keyframes, time 0.5 gives 1.5, which is step 1 and part 0.5. Time 1 gives 3, which is
    // held at step 2 with part 1, so that a following keyframe exists. The time must not be
    // negative, and there must be at least two keyframes, or the subtraction of 2 wraps around.
    Step(double time, std::uint32_t keyframes)
        : number(std::min(std::uint32_t(time * (keyframes - 1)), keyframes - 2)),
          part(time * (keyframes - 1) - number) {}
    // Must stay declared before `part`: members are initialised in this order, and `part` is
    // computed from it.
    std::uint32_t number;
    double part;
};

// `nearest` starts at the root, `visit` descends and `hitLeaf` chooses the test for the kind of
// leaf. An instance opens a second reader on the bytes of its child, with the ray moved into the
// child's space. The reader owns no bytes, so they must outlive it.
class TreeReader {
public:
    /// The memory of the structure with that index, and its address.
    struct Child {
        std::span<const std::uint8_t> bytes;
        std::uint64_t address;
    };
    using Children = std::function<Child(std::uint32_t index)>;

    // Without `children`, a structure must have no instances that are switched on: calling an
    // empty std::function throws.
    explicit TreeReader(std::span<const std::uint8_t> bytes, Children children = {})
        : _bytes(bytes), _children(std::move(children)) {}

    BVHHeader header() const { return at<BVHHeader>(0); }

    // The box of the root comes from the header and is not tested itself. As each call resets and
    // counts `_visited`, one reader must not serve two threads at once.
    Hit nearest(const Ray& ray) const {
        Hit best;
        _visited = 0;
        if (header().nodeCount != 0) visit(0, header().box, ray, best);
        return best;
    }
    /// Nodes and leaves that the last ray came by.
    std::size_t visited() const { return _visited; }

private:
    template <class T>
    T at(std::uint64_t offset) const {
        T value;
        // The offset is compared first so that the subtraction cannot wrap, and no sum is formed
        // that could overflow. Of 100 bytes, offset 96 leaves 4, so a value of 8 bytes throws.
        if (offset > _bytes.size() || sizeof value > _bytes.size() - offset) {
            throw std::out_of_range("a tree reaches over the end of its structure");
        }
        // Copied because an offset in the bytes need not be aligned for T.
        std::memcpy(&value, _bytes.data() + offset, sizeof value);
        return value;
    }

    // The box of a child is worked out from the box of its parent, so each level has to hand its
    // own box down.
    void visit(std::uint32_t number, const BVHBox& box, const Ray& ray, Hit& best) const {
        constexpr double rounding = 1e-5;
        const auto node = at<BVHNode>(sizeof(BVHHeader) + std::uint64_t(number) * sizeof(BVHNode));
        for (std::uint32_t child = 0; child < node.nodeCount + node.leafCount; ++child) {
            const auto childBox = node.boxOf(child, box);
            const auto distance = distanceTo(childBox, ray, rounding);
            // An equal distance is still followed, since `Hit::order` may prefer what lies there.
            // Missed boxes need the second test, because infinity is not greater than the infinite
            // distance of a search that has found nothing yet.
            if (distance > best.distance || std::isinf(distance)) continue;
            ++_visited;
            // Children are numbered with the nodes first and the leaves after them. With 2 nodes,
            // 3 leaves and a first leaf of 10, child 3 is leaf 10 + 3 - 2 = 11.
            if (child < node.nodeCount) {
                visit(node.firstNode + child, childBox, ray, best);
            } else {
                hitLeaf(node.firstLeaf + child - node.nodeCount, ray, best);
            }
        }
    }

    void hitLeaf(std::uint32_t number, const Ray& ray, Hit& best) const {
        const auto header = this->header();
        // Leaves lie one after the other at a distance given by the header. The number is widened
        // before multiplying so that the product does not wrap at 32 bits.
        const auto leaf = header.leaves + std::uint64_t(number) * header.leafBytes;
        const auto primitive = at<BVHPrimitive>(leaf);
        const auto shape = leaf + sizeof primitive;
        const auto hit = [&](double distance) {
            if (distance == std::numeric_limits<double>::infinity()) return;
            best.improve({distance, 0, primitive.geometryIndex(), primitive.primitive});
        };
        switch (header.leafKind) {
            case BVHLeafKind::triangles:
                return hit(distanceTo(at<Corners>(shape), ray));
            case BVHLeafKind::boxes:
                // Here the box is the shape itself, so it is not grown as in `visit`. A ray that
                // starts inside hits it at distance 0.
                return hit(distanceTo(at<BVHBox>(shape), ray));
            case BVHLeafKind::curves:
                return hit(distanceTo(controlPoints(at<BVHCurve>(shape)), ray));
            case BVHLeafKind::motionTriangles:
                return hit(distanceToMoving<Corners>(shape, ray));
            case BVHLeafKind::motionBoxes:
                return hit(distanceToMoving<BVHBox>(shape, ray));
            case BVHLeafKind::motionCurves:
                return hit(distanceToMoving<BVHCurve>(shape, ray));
            case BVHLeafKind::instances:
                return hitInstance(leaf, ray, best);
            case BVHLeafKind::motionInstances:
                return hitMovingInstance(leaf, ray, best);
            default:
                throw std::domain_error("no ray is known to hit such a leaf");
        }
    }

    ControlPoints controlPoints(const BVHCurve& curve) const {
        return at<ControlPoints>(header().controlPoints +
                                 std::uint64_t(curve.firstControlPoint) * sizeof(BVHControlPoint));
    }
    // Lets `distanceToMoving` treat all shapes alike. Triangles and boxes hold their numbers in
    // the leaf, but a curve holds an index; its control points must be fetched before blending, as
    // an index cannot be blended.
    const Corners& shapeOf(const Corners& corners) const { return corners; }
    const BVHBox& shapeOf(const BVHBox& box) const { return box; }
    ControlPoints shapeOf(const BVHCurve& curve) const { return controlPoints(curve); }

    template <class Shape>
    double distanceToMoving(std::uint64_t shape, const Ray& ray) const {
        const Step step(ray.time, header().keyframes);
        // The leaf holds the shape at both ends of one step, then the number of that step. It
        // counts only for rays in that step. With 3 keyframes, time 0.5 belongs to step 1 with
        // part 0, not to the end of step 0.
        if (at<BVHMotionStep>(shape + 2 * sizeof(Shape)) != step.number) {
            return std::numeric_limits<double>::infinity();
        }
        return distanceTo(between(shapeOf(at<Shape>(shape)),
                                  shapeOf(at<Shape>(shape + sizeof(Shape))), step.part),
                          ray);
    }

    void hitMovingInstance(std::uint64_t leaf, const Ray& ray, Hit& best) const {
        const auto record = at<BVHMotionInstanceLeaf>(leaf);
        if (record.mask == 0) return;
        using Matrix = std::array<float, 12>;
        // The time is first scaled to the instance's own span: from 0.25 to 0.75, time 0.5 becomes
        // 0.5 and time 0.75 becomes 1.
        const Step step((ray.time - record.startTime) / (record.endTime - record.startTime),
                        record.transformCount);
        const auto first =
            header().data + (std::uint64_t(record.firstTransform) + step.number) * sizeof(Matrix);
        const auto matrix =
            between(at<Matrix>(first), at<Matrix>(first + sizeof(Matrix)), step.part);
        const auto column = [&](std::size_t i) {
            return Vector{matrix[3 * i], matrix[3 * i + 1], matrix[3 * i + 2]};
        };
        // Inverts the blended matrix by Cramer's rule. If it doubles all axes, the determinant is
        // 8, and the vector (4, 0, 0) gives 16 / 8 = 2 for its first coordinate.
        const auto determinant = dot(column(0), cross(column(1), column(2)));
        const auto toObject = [&](const Vector& vector) {
            return Vector{dot(vector, cross(column(1), column(2))) / determinant,
                          dot(vector, cross(column(2), column(0))) / determinant,
                          dot(vector, cross(column(0), column(1))) / determinant};
        };
        const TreeReader reader(_children(record.child).bytes, _children);
        // The translation is taken from the origin only. The direction is not normalised, so the
        // child's distances compare directly with those in `best`. The time goes on unscaled, for
        // the child's own keyframes.
        auto hit = reader.nearest(
            {toObject(minus(ray.origin, column(3))), toObject(ray.direction), ray.time});
        hit.instance = record.instance;
        if (hit.distance != std::numeric_limits<double>::infinity()) best.improve(hit);
    }

    void hitInstance(std::uint64_t leaf, const Ray& ray, Hit& best) const {
        const auto record = at<BVHInstanceLeaf>(leaf);
        if (record.mask == 0) return;
        // Where the fields of the record lie depends on the generation, so they are looked up by
        // the version in the header.
        const auto fields = BVHInstanceRecord::of(generationOf(header().version), false);
        const auto child = _children(record.words[fields.index / 4]);
        if (child.address != at<std::uint64_t>(leaf + fields.address)) {
            throw std::domain_error("an instance names one structure by index, another by address");
        }
        const TreeReader reader(child.bytes, _children);
        auto hit = reader.nearest(inChild(record, ray));
        // The first two words hold the child's index and the instance's number, in an order that
        // varies. If the index is at byte 4, it is word 1 and the number is word 0.
        hit.instance = record.words[1 - fields.index / 4];
        if (hit.distance != std::numeric_limits<double>::infinity()) best.improve(hit);
    }

public:
    /// Distances stay the same.
    static Ray inChild(const BVHInstanceLeaf& record, const Ray& ray) {
        Ray inside{{}, {}, ray.time};
        for (std::size_t row = 0; row < 3; ++row) {
            // The fourth column is the translation, which moves the origin but must not turn the
            // direction.
            inside.origin[row] = record.worldToObject[3][row];
            for (std::size_t column = 0; column < 3; ++column) {
                inside.origin[row] += record.worldToObject[column][row] * ray.origin[column];
                inside.direction[row] += record.worldToObject[column][row] * ray.direction[column];
            }
        }
        return inside;
    }

private:
    std::span<const std::uint8_t> _bytes;
    Children _children;
    // Mutable because `nearest` is const. Readers opened for instances count for themselves, so
    // their nodes are not included.
    mutable std::size_t _visited = 0;
};

}  // namespace Zarn
