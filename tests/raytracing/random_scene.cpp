/*
 * Makes random scenes for ray tracing in two forms at once: descriptors with buffers for an
 * acceleration structure, and plain numbers from which the nearest hit is found by trying every
 * shape. The constructors draw what stays fixed, such as counts, strides, offsets and index order,
 * and end with move(), which draws positions and writes them into the buffers. A later move()
 * rewrites the same memory, so the descriptors keep fitting. An instance scene answers nearest()
 * by carrying the ray into the space of each visible child and asking that child's scene. Memory
 * and expected hits come from the same records, so a change to one side needs the same change on
 * the other.
 */
#include "tests/raytracing/random_scene.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace Zarn {
namespace {

// The distance of a miss. Both nearest() methods compare with it exactly and leave a miss out of
// the best hit.
constexpr auto nothing = std::numeric_limits<double>::infinity();

/// Of elements that follow each other, an application need not name the stride.
std::uint64_t namedStride(std::uint64_t stride, std::uint64_t elementBytes, Random& random) {
    // A result of 0 is only for the descriptor. Whoever writes or reads the memory must keep the
    // real stride, as Geometry does.
    return stride == elementBytes && random.oneOf(2) ? 0 : stride;
}

}  // namespace

// ---- Primitives

PrimitiveScene::PrimitiveScene(SceneBuffers& buffers, Random& random, const Limits& limits)
    : _kind(SceneKind(random.below(3))),
      _magnitude(limits.magnitude),
      _moves(random.oneOf(3)),
      _descriptor(buffers.describe<TLQPrimitiveAccelerationStructureDescriptor>()) {
    // Only version 4 has several keyframes of what rests.
    const bool hasKeyframes = _moves || (buffers.isNext && random.oneOf(4));
    // Gives 2 to 5 keyframes. In a scene at rest this number reaches the descriptor alone, as
    // addGeometry() then still makes a single buffer for each geometry.
    _descriptor->motionKeyframeCount = hasKeyframes ? 2 + random.below(4) : 1;
    constexpr std::uint32_t usages[] = {0, TLQAccelerationStructureUsagePreferFastBuild,
                                        TLQAccelerationStructureUsagePreferFastIntersection,
                                        TLQAccelerationStructureUsageMinimizeMemory,
                                        TLQAccelerationStructureUsageExtendedLimits};
    _descriptor->usage = usages[random.below(std::size(usages))];
    // Added to whichever usage was drawn above, so it can stand beside any of them.
    if (random.oneOf(2)) _descriptor->usage |= TLQAccelerationStructureUsageRefit;
    // Also none, or some of nothing.
    for (auto left = random.oneOf(3) ? random.below(10) : 1u; left > 0; --left) {
        // The bound rises as fewer geometries are left: with a limit of 90 and three geometries it
        // is 30, then 45, then 90.
        const auto count = random.count(limits.primitives / left);
        addGeometry(buffers, random, random.oneOf(20) ? 0 : count);
    }
    // Has to come last: it needs the buffers of all geometries, the final order of their places,
    // and their scale and shift.
    move(random);
}

// Draws the memory layout, makes one buffer per keyframe and lets the describe method of the kind
// add its descriptor. The buffers get their positions only later, in move().
void PrimitiveScene::addGeometry(SceneBuffers& buffers, Random& random, std::uint32_t count) {
    // Bytes of a corner, a box and a control point with its radius. The order must be that of the
    // SceneKind values, which serve as index.
    constexpr std::uint64_t elementBytes[] = {12, 24, 16};
    Geometry geometry{count, 4 * random.below(9), elementBytes[std::size_t(_kind)], {}, {}};
    // Up to 12 bytes of padding. Curves get none, since move() copies the four points of a segment
    // as one block of 64 bytes.
    if (_kind != SceneKind::curves) geometry.stride += 4 * random.below(4);
    geometry.places.resize(std::size_t(count) * elementsOfShape());
    // At first each element lies at its own number. Only triangles with an index buffer change
    // this order.
    std::iota(geometry.places.begin(), geometry.places.end(), 0u);
    const auto keyframes = _moves ? _descriptor->motionKeyframeCount : 1;
    // A place of a curve stands for a whole segment, hence four control points for each.
    const auto elements = geometry.places.size() * (_kind == SceneKind::curves ? 4 : 1);
    for (std::uint64_t i = 0; i < keyframes; ++i) {
        // Two triangles with offset 8 and stride 16 take 8 + 6 * 16 + 16 = 120 bytes. The 16 at
        // the end keep the buffer from being empty when the count is 0, and keep the radius offset
        // of 12 inside it.
        geometry.keyframes.push_back(
            {buffers.newBuffer(geometry.offset + elements * geometry.stride + 16),
             std::vector<float>(std::size_t(count) * numbersOfShape())});
    }
    switch (_kind) {
        case SceneKind::triangles:
            describeTriangles(buffers, random, geometry);
            break;
        case SceneKind::boxes:
            describeBoxes(buffers, random, geometry);
            break;
        case SceneKind::curves:
            describeCurves(buffers, random, geometry);
            break;
    }
    // The describe method just called has pushed its descriptor last, so this is the one that
    // belongs to the geometry.
    auto& described = *_descriptor->geometryDescriptors.back();
    described.opaque = random.oneOf(2);
    if (random.oneOf(4)) {
        // From 4 to 80 bytes, followed by 0, 4 or 8 bytes of padding in the stride.
        described.primitiveDataElementSize = 4 * (1 + random.below(20));
        geometry.dataStride = described.primitiveDataElementSize + 4 * random.below(3);
        described.primitiveDataStride =
            namedStride(geometry.dataStride, described.primitiveDataElementSize, random);
        geometry.data = buffers.newBuffer(count * geometry.dataStride);
        described.primitiveDataBuffer = buffers.reference(geometry.data);
        // In version 4 only their address counts.
        if (random.oneOf(2)) described.primitiveDataBuffer.range.length = 0;
    }
    // Pushed in step with the descriptors, so that one index fits both lists. isDataIn() relies on
    // that.
    _geometries.push_back(std::move(geometry));
}

/// In version 4 a list in memory names the keyframes.
TLQKeyframeData PrimitiveScene::keyframesOf(SceneBuffers& buffers, const Geometry& geometry,
                                            std::uint64_t offset) const {
    TLQKeyframeData data;
    for (const auto& keyframe : geometry.keyframes) {
        // The extra offset picks a part within each element, such as the radius behind the three
        // coordinates of a control point.
        data.push_back(buffers.reference(keyframe.buffer, geometry.offset + offset));
    }
    // What rests is named directly even in version 4, by the one reference in the list.
    if (!buffers.isNext || !_moves) return data;
    std::vector<TLQ4BufferRange> list;
    for (const auto& reference : data) list.push_back(reference.range);
    return {buffers.reference(buffers.newBuffer(list))};
}

// Returns the buffer and sets the type that goes with it: 1 for indices of 32 bits, 0 for 16 bits.
// The two must agree, or the indices would be read at the wrong width.
Ref<GantrelTellanBuffer> PrimitiveScene::indicesOf(SceneBuffers& buffers, Random& random,
                                                   const std::vector<std::uint32_t>& indices,
                                                   std::uint64_t& type) const {
    constexpr std::uint32_t mostNarrow = 65535;
    const bool isWide = std::any_of(indices.begin(), indices.end(),
                                    [](std::uint32_t index) { return index > mostNarrow; });
    // One index above 65535 forces the wide type, as it would be cut off in 16 bits. Otherwise
    // chance decides; 65535 itself still fits.
    type = isWide || random.oneOf(2);
    if (type) return buffers.newBuffer(indices);
    return buffers.newBuffer(std::vector<std::uint16_t>(indices.begin(), indices.end()));
}

void PrimitiveScene::describeTriangles(SceneBuffers& buffers, Random& random, Geometry& geometry) {
    using Resting = TLQAccelerationStructureTriangleGeometryDescriptor;
    using Moving = TLQAccelerationStructureMotionTriangleGeometryDescriptor;
    // The moving descriptor is held as a resting one, so the code below fills both alike.
    const auto triangles =
        _moves ? Ref<Resting>(buffers.describe<Moving>()) : buffers.describe<Resting>();
    triangles->triangleCount = geometry.count;
    triangles->vertexBuffers = keyframesOf(buffers, geometry);
    triangles->vertexStride = namedStride(geometry.stride, sizeof(float[3]), random);
    // Shuffles where the corners lie and hands the same order out as indices. Corner i is then
    // read from place places[i], which is just where move() writes it. Without an index buffer the
    // order must stay as it is.
    if (random.oneOf(2)) {
        for (auto i = std::uint32_t(geometry.places.size()); i > 1; --i) {
            std::swap(geometry.places[i - 1], geometry.places[random.below(i)]);
        }
        // The indices copy the places, so this must follow the shuffle.
        triangles->indexBuffer =
            buffers.reference(indicesOf(buffers, random, geometry.places, triangles->indexType));
    }
    if (_magnitude == 1 && random.oneOf(4)) {
        // Scales of 2 and 0.5 are powers of two, which floating point multiplies without rounding
        // at these sizes. Memory keeps the corners before the transformation, while move() applies
        // scale and shift to the expected numbers.
        geometry.scale = random.oneOf(2) ? 2 : 0.5f;
        for (auto& shift : geometry.shift) shift = float(random.below(8));
        const bool rowMajor = random.oneOf(2);
        TLQPackedMatrix matrix{};
        for (std::size_t axis = 0; axis < 3; ++axis) {
            // By rows, 3 rows of 4, the diagonal is at 0, 5, 10 and the shift at 3, 7, 11. By
            // columns, 4 columns of 3, they are at 0, 4, 8 and 9, 10, 11.
            matrix[rowMajor ? axis * 5 : axis * 4] = geometry.scale;
            matrix[rowMajor ? axis * 4 + 3 : 9 + axis] = geometry.shift[axis];
        }
        triangles->transformationMatrixBuffer =
            buffers.reference(buffers.newBuffer(std::vector{matrix}));
        triangles->transformationMatrixLayout = rowMajor;
    }
    _descriptor->geometryDescriptors.push_back(triangles);
}

// Boxes have no index buffer, so their places stay in order and box i lies at i times the stride.
void PrimitiveScene::describeBoxes(SceneBuffers& buffers, Random& random, Geometry& geometry) {
    using Resting = TLQAccelerationStructureBoundingBoxGeometryDescriptor;
    using Moving = TLQAccelerationStructureMotionBoundingBoxGeometryDescriptor;
    const auto boxes =
        _moves ? Ref<Resting>(buffers.describe<Moving>()) : buffers.describe<Resting>();
    boxes->boundingBoxCount = geometry.count;
    boxes->boundingBoxStride = namedStride(geometry.stride, sizeof(BVHBox), random);
    boxes->boundingBoxBuffers = keyframesOf(buffers, geometry);
    _descriptor->geometryDescriptors.push_back(boxes);
}

void PrimitiveScene::describeCurves(SceneBuffers& buffers, Random& random, Geometry& geometry) {
    using Resting = TLQAccelerationStructureCurveGeometryDescriptor;
    using Moving = TLQAccelerationStructureMotionCurveGeometryDescriptor;
    // Each control point is three floats and then its radius, which therefore starts 12 bytes in.
    constexpr std::uint32_t points = 4, radiusOffset = 12;
    const auto curves =
        _moves ? Ref<Resting>(buffers.describe<Moving>()) : buffers.describe<Resting>();
    curves->segmentCount = geometry.count;
    curves->segmentControlPointCount = points;
    curves->controlPointCount = std::uint64_t(points) * geometry.count;
    curves->curveBasis = TLQCurveBasisBezier;
    // Points and radii share the same buffers and differ only in where they start, so one stride
    // of 16 bytes serves both.
    curves->controlPointBuffers = keyframesOf(buffers, geometry);
    curves->radiusBuffers = keyframesOf(buffers, geometry, radiusOffset);
    curves->controlPointStride = curves->radiusStride = geometry.stride;
    curves->radiusFormat = TLQAttributeFormatFloat;
    std::vector<std::uint32_t> first;
    // A segment is named by its first control point: segment 5 starts at point 20.
    for (const auto place : geometry.places) first.push_back(points * place);
    curves->indexBuffer = buffers.reference(indicesOf(buffers, random, first, curves->indexType));
    _descriptor->geometryDescriptors.push_back(curves);
}

// ---- Where they are

/// Small ones, in the middle of the scene or not.
std::vector<float> PrimitiveScene::someShape(Random& random) const {
    constexpr int size = 1;
    std::array<float, 3> middle;
    for (auto& coordinate : middle) coordinate = random.fraction(14);
    std::vector<float> numbers(numbersOfShape());
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        const bool isRadius = _kind == SceneKind::curves && i % 4 == 3;
        // For curves the axis can be 3, but only for a radius, and that branch never reads the
        // middle.
        const auto axis = _kind == SceneKind::curves ? i % 4 : i % 3;
        const auto away = random.fraction(size);
        // The first three numbers of a box lie below the middle and the last three above it, so
        // the lower corner never passes the upper one. A radius is never negative.
        numbers[i] = isRadius                    ? std::fabs(away) / 2
                     : _kind == SceneKind::boxes ? middle[axis] + (i < 3 ? -1 : 1) * std::fabs(away)
                                                 : middle[axis] + away;
        numbers[i] *= _magnitude;
    }
    return numbers;
}

// Draws new shapes into the existing buffers, for every keyframe on its own, and notes the same
// shapes as the numbers distance() works with. Counts, strides and indices stay.
void PrimitiveScene::move(Random& random) {
    const auto shapeFloats = numbersOfShape(), elements = elementsOfShape();
    const auto elementFloats = shapeFloats / elements;
    for (auto& geometry : _geometries) {
        if (geometry.data) {
            auto* const bytes = static_cast<std::uint8_t*>(geometry.data->contents());
            // Fills the padding between the elements too, so data read with a wrong stride is
            // unlikely to match.
            std::generate_n(bytes, geometry.data->length(),
                            [&] { return std::uint8_t(random.below(256)); });
        }
        for (auto& [buffer, numbers] : geometry.keyframes) {
            auto* const memory = static_cast<std::uint8_t*>(buffer->contents()) + geometry.offset;
            for (std::uint32_t i = 0; i < geometry.count; ++i) {
                const auto shape = someShape(random);
                for (std::uint32_t element = 0; element < elements; ++element) {
                    // Corner 1 of triangle 2 is element 7. If its place is 4 and the stride 16, it
                    // goes 64 bytes behind the offset.
                    const auto place = geometry.places[i * elements + element];
                    const auto bytes = elementFloats * sizeof(float);
                    const auto stride = _kind == SceneKind::curves ? bytes : geometry.stride;
                    std::memcpy(memory + place * stride, &shape[element * elementFloats], bytes);
                }
                // These numbers are kept in the order of the shapes, not of their places, and
                // triangles are kept as transformed: a coordinate of 3 with scale 0.5 and shift 2
                // is written to memory as 3 and noted as 3.5.
                for (std::uint32_t n = 0; n < shapeFloats; ++n) {
                    numbers[std::size_t(i) * shapeFloats + n] =
                        _kind == SceneKind::triangles
                            ? shape[n] * geometry.scale + geometry.shift[n % 3]
                            : shape[n];
                }
            }
        }
    }
}

namespace {

// Reads a shape from consecutive floats, so Shape must consist of floats alone, in the order
// someShape() makes them. The same pointer twice means there is one keyframe and nothing to blend.
template <class Shape>
double distanceAt(const float* before, const float* after, double part, const Ray& ray) {
    const auto shape = [](const float* numbers) {
        std::array<float, sizeof(Shape) / sizeof(float)> all;
        std::copy_n(numbers, all.size(), all.begin());
        return std::bit_cast<Shape>(all);
    };
    return distanceTo(before == after ? shape(before) : between(shape(before), shape(after), part),
                      ray);
}

}  // namespace

double PrimitiveScene::distance(const Geometry& geometry, std::uint32_t primitive,
                                const Ray& ray) const {
    const auto keyframes = std::uint32_t(geometry.keyframes.size());
    const auto numbers = [&](std::uint32_t keyframe) {
        return &geometry.keyframes[keyframe].numbers[std::size_t(primitive) * numbersOfShape()];
    };
    // With one keyframe the step is made for two, but its result has no effect: both pointers
    // below are then the same.
    const Step step(ray.time, std::max(keyframes, 2u));
    const auto* const before = numbers(keyframes > 1 ? step.number : 0);
    // Reads the keyframe after the step, so the step's number may be at most the count minus 2,
    // also at the end of the time.
    const auto* const after = numbers(keyframes > 1 ? step.number + 1 : 0);
    return _kind == SceneKind::triangles ? distanceAt<Corners>(before, after, step.part, ray)
           : _kind == SceneKind::boxes   ? distanceAt<BVHBox>(before, after, step.part, ray)
                                         : distanceAt<ControlPoints>(before, after, step.part, ray);
}

// Tries each primitive of each geometry, without any tree. Without a hit the result is a Hit as it
// was made.
Hit PrimitiveScene::nearest(const Ray& ray) const {
    Hit best;
    for (std::uint32_t g = 0; g < _geometries.size(); ++g) {
        for (std::uint32_t i = 0; i < _geometries[g].count; ++i) {
            const auto hit = distance(_geometries[g], i, ray);
            // The instance is 0 here; an instance scene puts its own number in its place.
            if (hit != nothing) best.improve({hit, 0, g, i});
        }
    }
    return best;
}

/// One geometry behind the other, from a multiple of 32 bytes on.
bool PrimitiveScene::isDataIn(std::span<const std::uint8_t> tree) const {
    // Compares with what the data buffers hold now. As move() draws new bytes, the tree must stem
    // from after the last one.
    constexpr std::uint64_t unit = 32;
    auto place = TreeReader(tree).header().data;
    for (std::size_t g = 0; g < _geometries.size(); ++g) {
        const auto& [data, count] = std::tie(_geometries[g].data, _geometries[g].count);
        // A geometry without data takes no room in the tree, so the place does not advance.
        if (!data) continue;
        const auto& described = *_descriptor->geometryDescriptors[g];
        const auto size = described.primitiveDataElementSize;
        // Elements are aligned to the next power of two, at most 32: 12 bytes get a stride of 16,
        // 20 bytes get 32, and 68 bytes get 96.
        const auto alignment = std::min(std::bit_ceil(size), unit);
        const auto stride = (size + alignment - 1) / alignment * alignment;
        const auto* const from = static_cast<const std::uint8_t*>(data->contents());
        for (std::uint32_t i = 0; i < count; ++i) {
            // The source is walked with the real stride, since the descriptor may name 0. Only the
            // element's own bytes count, not the padding.
            if (std::memcmp(&tree[place + i * stride], from + i * _geometries[g].dataStride,
                            size) != 0) {
                return false;
            }
        }
        // Three elements with a stride of 16 end at 48, so the next geometry starts at 64.
        place += (count * stride + unit - 1) / unit * unit;
    }
    return true;
}

// ---- Instances

TLQPackedMatrix InstanceScene::Instance::matrix(std::size_t keyframe, bool rowMajor) const {
    TLQPackedMatrix matrix{};
    for (std::size_t axis = 0; axis < 3; ++axis) {
        // The rotation only swaps axes in a circle: with a turn of 1, x goes to y, y to z and z to
        // x. inside() must use the same rule to undo it.
        const auto row = (axis + turn) % 3;
        matrix[rowMajor ? row * 4 + axis : axis * 3 + row] = scale;
        matrix[rowMajor ? axis * 4 + 3 : 9 + axis] = places[keyframe][axis];
    }
    return matrix;
}

Ray InstanceScene::Instance::inside(const Ray& ray) const {
    auto place = places[0];
    if (places.size() > 1) {
        const Step step(ray.time, std::uint32_t(places.size()));
        // Scale and turn are the same in all keyframes, so blending the places alone equals
        // blending the whole matrices.
        place = between(places[step.number], places[step.number + 1], step.part);
    }
    Ray result{{}, {}, ray.time};
    for (std::size_t axis = 0; axis < 3; ++axis) {
        const auto row = (axis + turn) % 3;
        // Undoes matrix(): with turn 1, scale 2 and a place of 4 on y, a ray starting at y = 10
        // starts at x = 3 inside.
        result.origin[axis] = (ray.origin[row] - place[row]) / scale;
        // The direction is scaled but not made unit length again. A distance along the ray thus
        // means the same inside and outside, and hits of different instances can be compared.
        result.direction[axis] = ray.direction[row] / scale;
    }
    return result;
}

InstanceScene::InstanceScene(SceneBuffers& buffers, Random& random,
                             std::vector<SceneChild> children, std::uint32_t most)
    : _children(std::move(children)), _rowMajor(random.oneOf(2)) {
    // Version 4 knows no moving instances whose children the application lists.
    constexpr std::uint64_t classicTypes[] = {0, 1, 2, 3, 4}, nextTypes[] = {0, 1, 3, 4};
    _type = buffers.isNext ? nextTypes[random.below(4)] : classicTypes[random.below(5)];
    const auto count = random.oneOf(20) ? 0 : random.count(most);
    std::uint32_t transforms = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        // The children may not be empty if there are instances, as one is drawn from them here.
        Instance instance{random.below(std::uint32_t(_children.size())),
                          random.oneOf(7),
                          random.below(3),
                          random.oneOf(2) ? 2.0f : 0.5f,
                          {},
                          transforms};
        instance.places.resize(moves() ? 2 + random.below(3) : 1);
        // A running sum gives each instance its own stretch of transforms: with 3 and then 2
        // places they start at 0 and 3, and the total is 5.
        transforms += std::uint32_t(instance.places.size());
        _instances.push_back(std::move(instance));
    }
    using Counted = TLQIndirectInstanceAccelerationStructureDescriptor;
    // The counts may then also come from buffers. They hold the same numbers as the descriptor's
    // own fields set below.
    if (_type >= TLQInstanceDescriptorTypeIndirect && random.oneOf(2)) {
        const auto counted = buffers.describe<Counted>();
        counted->instanceCountBuffer = buffers.reference(buffers.newBuffer(std::vector{count}));
        if (moves()) {
            counted->motionTransformCountBuffer =
                buffers.reference(buffers.newBuffer(std::vector{transforms}));
        }
        _descriptor = counted;
    } else {
        _descriptor = buffers.describe<TLQInstanceAccelerationStructureDescriptor>();
    }
    const auto stride = TLQInstanceDescriptorSize(_type);
    _data = buffers.newBuffer(count * stride);
    if (random.oneOf(2)) _descriptor->usage |= TLQAccelerationStructureUsageRefit;
    if (random.oneOf(4)) _descriptor->usage |= TLQAccelerationStructureUsagePreferFastIntersection;
    _descriptor->instanceCount = count;
    _descriptor->instanceDescriptorType = _type;
    _descriptor->instanceDescriptorStride = namedStride(stride, stride, random);
    _descriptor->instanceDescriptorBuffer = buffers.reference(_data);
    _descriptor->instanceTransformationMatrixLayout = _rowMajor;
    for (const auto& child : _children) {
        // Kept in the order of the children, because instances that name a child by index count in
        // this list.
        _descriptor->instancedAccelerationStructures.push_back(child.structure);
    }
    if (moves()) {
        _transforms = buffers.newBuffer(transforms * sizeof(TLQPackedMatrix));
        _descriptor->motionTransformBuffer = buffers.reference(_transforms);
        _descriptor->motionTransformCount = transforms;
    }
    // Must wait until the buffers for instances and transforms exist, as it writes into both.
    move(random);
}

// Fills whichever descriptor type is given by asking which members it has: a child goes in by
// resource ID or by index, a position as a matrix or as a range of the transform buffer.
template <class Descriptor>
void InstanceScene::write(const Instance& instance, std::uint8_t* to) const {
    Descriptor descriptor{};
    // A hidden instance gets mask 0, which has no bit in common with any ray's mask. nearest()
    // skips it to match.
    descriptor.mask = !instance.isHidden;
    if constexpr (requires { descriptor.accelerationStructureID; }) {
        descriptor.accelerationStructureID = _children[instance.child].structure->resourceIndex();
    } else {
        descriptor.accelerationStructureIndex = instance.child;
    }
    if constexpr (requires { descriptor.transformationMatrix; }) {
        descriptor.transformationMatrix = instance.matrix(0, _rowMajor);
    } else {
        descriptor.motionTransformsStartIndex = instance.firstTransform;
        descriptor.motionTransformsCount = std::uint32_t(instance.places.size());
        descriptor.motionEndTime = 1;
    }
    std::memcpy(to, &descriptor, sizeof descriptor);
}

void InstanceScene::writeAll() {
    auto* to = static_cast<std::uint8_t*>(_data->contents());
    for (const auto& instance : _instances) {
        switch (_type) {
            case TLQInstanceDescriptorTypeDefault:
                write<TLQInstanceDescriptor>(instance, to);
                break;
            case TLQInstanceDescriptorTypeUserID:
                write<TLQUserIDInstanceDescriptor>(instance, to);
                break;
            case TLQInstanceDescriptorTypeMotion:
                write<TLQMotionInstanceDescriptor>(instance, to);
                break;
            case TLQInstanceDescriptorTypeIndirect:
                write<TLQIndirectInstanceDescriptor>(instance, to);
                break;
            default:
                write<TLQIndirectMotionInstanceDescriptor>(instance, to);
        }
        // The same size the buffer was made with, so the instances lie without gaps.
        to += TLQInstanceDescriptorSize(_type);
        if (!moves()) continue;
        auto* const matrices =
            static_cast<TLQPackedMatrix*>(_transforms->contents()) + instance.firstTransform;
        // One matrix per keyframe, from the instance's first transform on, in the layout the
        // descriptor names.
        for (std::size_t i = 0; i < instance.places.size(); ++i) {
            matrices[i] = instance.matrix(i, _rowMajor);
        }
    }
}

// Draws only the places, whole numbers from -30 to 29. Child, turn, scale and visibility stay, and
// so does the number of keyframes.
void InstanceScene::move(Random& random) {
    for (auto& instance : _instances) {
        for (auto& place : instance.places) {
            // Turned into int before the subtraction, so that values below 30 become negative and
            // do not wrap around.
            for (auto& coordinate : place) coordinate = float(int(random.below(60)) - 30);
        }
    }
    writeAll();
}

Hit InstanceScene::nearest(const Ray& ray) const {
    Hit best;
    for (std::uint32_t i = 0; i < _instances.size(); ++i) {
        if (_instances[i].isHidden) continue;
        auto hit = _children[_instances[i].child].scene->nearest(_instances[i].inside(ray));
        // Replaces the instance the child's scene reported, so the result names the instance of
        // this scene, with geometry and primitive still those of the child.
        hit.instance = i;
        if (hit.distance != nothing) best.improve(hit);
    }
    return best;
}

}  // namespace Zarn
