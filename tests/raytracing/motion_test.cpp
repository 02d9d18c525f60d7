/// What only the builder from the root down can do: curves, and everything that moves.
#include "driver/raytracing/refits.h"
#include "platform/gpu/bvh_geometry.h"
#include "tests/raytracing/built_scene.h"

namespace Zarn {
namespace {

// The tests share one path: someShapes() makes the primitives, buffersOf() puts them where the GPU
// can read them, describe() wraps their geometry, and expectHits() compares the finished tree with
// a plain search through the same shapes on the CPU.
class Motion : public BuiltScenes {
protected:
    // expectHits() and curvesOf() go through this many primitives whatever they are given, so each
    // keyframe has to hold at least that many.
    static constexpr std::uint32_t count = 400;

    /// Shapes of `count` primitives at each keyframe, in buffers of their own.
    template <class Shape>
    std::vector<std::vector<Shape>> someShapes(std::uint32_t keyframes) {
        // The fixed seed gives the same shapes on each call. Since keyframes are filled in order,
        // the first keyframe of someShapes<Corners>(3) is also the only one of
        // someShapes<Corners>(1).
        std::mt19937 random(21);
        std::uniform_real_distribution place(-10.0f, 10.0f), away(-1.5f, 1.5f), size(0.1f, 0.4f);
        std::vector<std::vector<Shape>> shapes(keyframes, std::vector<Shape>(count));
        for (auto& keyframe : shapes) {
            for (auto& shape : keyframe) {
                // A new middle is drawn for each primitive at each keyframe, so primitives cross
                // large parts of the scene between two keyframes instead of trembling in place.
                // Braces evaluate from left to right, which keeps the order of draws fixed.
                const float middle[] = {place(random), place(random), place(random)};
                if constexpr (std::is_same_v<Shape, ControlPoints>) {
                    for (auto& point : shape) {
                        for (int i = 0; i < 3; ++i) point.position[i] = middle[i] + away(random);
                        point.radius = size(random);
                    }
                } else if constexpr (std::is_same_v<Shape, BVHBox>) {
                    for (int i = 0; i < 3; ++i) {
                        shape.lower[i] = middle[i];
                        // The size is at least 0.1, so a box is at least about 0.4 wide along each
                        // axis and its upper corner stays above the lower one.
                        shape.upper[i] = middle[i] + 4 * size(random);
                    }
                } else {
                    for (auto& corner : shape) {
                        for (std::size_t i = 0; i < 3; ++i) corner[i] = middle[i] + away(random);
                    }
                }
            }
        }
        return shapes;
    }

    template <class Shape>
    TLQKeyframeData buffersOf(const std::vector<std::vector<Shape>>& shapes) {
        TLQKeyframeData data;
        for (const auto& keyframe : shapes) {
            const auto size = keyframe.size() * sizeof(Shape);
            auto& place = data.emplace_back();
            // The sixteen extra bytes are not part of what is copied below. They also keep the
            // length above zero for a keyframe without shapes.
            place.buffer = device->newBufferWithLength(size + 16, 0);
            std::memcpy(place.buffer->contents(), keyframe.data(), size);
        }
        return data;
    }

    // The descriptor refers to the geometry instead of copying it. A test that keeps its own
    // reference can therefore replace the buffers later and use the same descriptor again for a
    // refit.
    static Ref<TLQPrimitiveAccelerationStructureDescriptor> describe(
        Ref<TLQAccelerationStructureGeometryDescriptor> geometry, std::uint64_t keyframes) {
        auto descriptor = platform::make<TLQPrimitiveAccelerationStructureDescriptor>();
        descriptor->geometryDescriptors = {std::move(geometry)};
        descriptor->motionKeyframeCount = keyframes;
        return descriptor;
    }

    // Finds the nearest hit of each ray by trying each primitive at the ray's time, and demands
    // the same from the tree. The shapes must be those that the tree was last built from or
    // refitted to, in the same order of keyframes.
    template <class Shape>
    void expectHits(const Structure& structure, const std::vector<std::vector<Shape>>& shapes) {
        const TreeReader reader(structure->memory());
        std::size_t hits = 0;
        std::mt19937 random(5);
        for (auto ray : someRays(300)) {
            // Gives eight times from 0 to 1 in steps of a seventh. Both ends are among them, where
            // a ray meets exactly the first or the last keyframe.
            ray.time = random() % 8 / 7.0;
            Hit expected;
            for (std::uint32_t i = 0; i < count; ++i) {
                // With a single keyframe this copy is used as it is, whatever the ray's time.
                // Otherwise it is replaced by the blend below.
                auto shape = shapes[0][i];
                if (shapes.size() > 1) {
                    // The number picks a keyframe and the part says how far the ray is towards the
                    // next one. As number + 1 is an index as well, the number must stop at size -
                    // 2 even at time 1, which is 2 for four keyframes.
                    const Step step(ray.time, std::uint32_t(shapes.size()));
                    shape = between(shapes[step.number][i], shapes[step.number + 1][i], step.part);
                }
                const auto distance = distanceTo(shape, ray);
                if (distance == std::numeric_limits<double>::infinity()) continue;
                // Apart from the distance only the index of the primitive varies here. The zeros
                // suit structures in which rays meet the first geometry alone.
                expected.improve({distance, 0, 0, i});
            }
            hits += expected.distance != std::numeric_limits<double>::infinity();
            // A failure leaves this helper at the first ray that differs, but the test that called
            // it goes on.
            ASSERT_EQ(reader.nearest(ray).order(), expected.order());
        }
        // If each ray missed, an empty tree would pass the comparison as well, so at least one hit
        // is demanded.
        EXPECT_GT(hits, 0u);
    }

    // The descriptors for resting and for moving curves have the same fields, so one template
    // fills both. The number of keyframes comes from the outer size of the shapes.
    template <class Geometry>
    Ref<Geometry> curvesOf(const std::vector<std::vector<ControlPoints>>& shapes) {
        const auto curves = platform::make<Geometry>();
        curves->segmentCount = count;
        curves->controlPointCount = 4 * count;
        curves->segmentControlPointCount = 4;
        curves->curveBasis = TLQCurveBasisBezier;
        curves->controlPointBuffers = buffersOf(shapes);
        // The stride covers a whole control point, with position and radius, so positions are read
        // from records that lie directly behind each other in the buffer.
        curves->controlPointStride = sizeof(BVHControlPoint);
        // One behind the other, of which the descriptor needs to say nothing.
        std::vector<std::vector<float>> radii(shapes.size());
        // The radii are copied out of the control points into arrays of their own, one for each
        // keyframe, with four floats for each curve: 1600 for 400 curves.
        for (std::size_t keyframe = 0; keyframe < shapes.size(); ++keyframe) {
            for (const auto& curve : shapes[keyframe]) {
                for (const auto& point : curve) radii[keyframe].push_back(point.radius);
            }
        }
        curves->radiusBuffers = buffersOf(radii);
        std::vector<std::vector<std::uint32_t>> first(1);
        // An index names the first control point of a curve, and the other three follow it: curve
        // 3 starts at 12 and uses points 12 to 15.
        for (std::uint32_t i = 0; i < count; ++i) first[0].push_back(4 * i);
        curves->indexBuffer = buffersOf(first)[0];
        // Has to agree with the 32-bit elements of the array above.
        curves->indexType = 1;
        return curves;
    }
};
INSTANTIATE_TEST_SUITE_P(ForGenerations, Motion, testing::Values(0, 1, 3, 5));

TEST_P(Motion, RaysFindCurves) {
    const auto resting = someShapes<ControlPoints>(1), moving = someShapes<ControlPoints>(3);
    using Resting = TLQAccelerationStructureCurveGeometryDescriptor;
    using Moving = TLQAccelerationStructureMotionCurveGeometryDescriptor;
    // The second argument of describe() equals the number of keyframes in the shapes: one here and
    // three in the next line.
    expectHits(build(*describe(curvesOf<Resting>(resting), 1)), resting);
    expectHits(build(*describe(curvesOf<Moving>(moving), 3)), moving);
}

/// They have control points for each keyframe of the structure all the same.
TEST_P(Motion, CurvesThatRestShareAMovingStructure) {
    using Resting = TLQAccelerationStructureCurveGeometryDescriptor;
    const auto resting = someShapes<ControlPoints>(1);
    // The thin curves follow the same paths as the others, so a builder that mixed up the two
    // geometries or their radii would change the hits.
    auto thin = resting;  // too thin for any ray
    for (auto& curve : thin[0]) {
        for (auto& point : curve) point.radius = 0;
    }
    // The structure has two keyframes, but these curves bring the buffers of one. They must be
    // found unmoved at each time, which is why the expected shapes have a single keyframe.
    const auto descriptor = describe(curvesOf<Resting>(resting), 2);
    descriptor->geometryDescriptors.push_back(curvesOf<Resting>(thin));
    TLQReportCollector reports;  // the application should have called them moving
    expectHits(build(*descriptor), resting);
}

/// Whatever number of keyframes an application names, there is only memory for those of something.
TEST_P(Motion, NothingHasNoKeyframes) {
    // This is 4294967295, the largest number of 32 bits.
    constexpr std::uint64_t billions = ~0u;
    const auto triangles =
        platform::make<TLQAccelerationStructureMotionTriangleGeometryDescriptor>();
    // There is one vertex buffer and triangleCount is not set yet, so the first build has nothing
    // to place in its tree.
    triangles->vertexBuffers = buffersOf(someShapes<Corners>(1));
    TLQReportCollector reports;
    const auto empty = build(*describe(triangles, billions));
    EXPECT_EQ(TreeReader(empty->memory()).header().leafCount, 0u);

    const auto moving = platform::make<TLQAccelerationStructureMotionTriangleGeometryDescriptor>();
    moving->triangleCount = count;
    const auto mostlyEmpty = describe(moving, 1000);
    // Fills up with 999 references to the one empty geometry, behind the geometry that has
    // triangles.
    mostlyEmpty->geometryDescriptors.resize(1000, triangles);
    // A thousand geometries at a thousand keyframes are a million pairs, and the limit is 1048576
    // bytes. Even two bytes for each pair would exceed it, so the empty geometries must not be
    // charged for the keyframes.
    EXPECT_LT(platform::gpu::geometryRecordBytes(*mostlyEmpty), 1u << 20);

    // Now the same geometry does have primitives, and the number of keyframes can no longer be
    // passed over.
    triangles->triangleCount = count;
    const auto commands = queue->commandBuffer();
    const auto encoder = commands->accelerationStructureCommandEncoder();
    encoder->refitAccelerationStructure(empty.get(), describe(triangles, billions).get(), nullptr,
                                        nullptr, 0);
    encoder->endEncoding();
    // The command buffer has not been committed, so the error has to be there from encoding alone.
    EXPECT_TRUE(commands->error());
}

TEST_P(Motion, RaysFindMovingTrianglesAndBoxesAlsoAfterARefit) {
    auto corners = someShapes<Corners>(4);
    const auto triangles =
        platform::make<TLQAccelerationStructureMotionTriangleGeometryDescriptor>();
    triangles->triangleCount = count;
    triangles->vertexBuffers = buffersOf(corners);
    const auto descriptor = describe(triangles, 4);
    // Has to be set before the build, since the structure is refitted further down.
    descriptor->usage = TLQAccelerationStructureUsageRefit;
    const auto structure = build(*descriptor);
    expectHits(structure, corners);

    // Moves the first keyframe to the end: 0, 1, 2, 3 become 1, 2, 3, 0. Each primitive then is
    // elsewhere at nearly each time, so boxes left over from the build would lose hits.
    std::rotate(corners.begin(), corners.begin() + 1, corners.end());
    // The descriptor still refers to this geometry, so the refit below sees the new buffers
    // without a new descriptor.
    triangles->vertexBuffers = buffersOf(corners);
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        // No destination is given, and the check afterwards reads the same structure: the refit
        // happens in place.
        encoder.refitAccelerationStructure(structure.get(), descriptor.get(), nullptr, nullptr, 0);
    });
    expectHits(structure, corners);

    const auto places = someShapes<BVHBox>(2);
    const auto boxes =
        platform::make<TLQAccelerationStructureMotionBoundingBoxGeometryDescriptor>();
    boxes->boundingBoxCount = count;
    boxes->boundingBoxStride = sizeof(BVHBox);
    boxes->boundingBoxBuffers = buffersOf(places);
    expectHits(build(*describe(boxes, 2)), places);
}

// Builds three trees with different numbers of keyframes, then refits them into copies by calling
// the driver's own functions, so that one call of encodeRefits() handles all three.
TEST_P(Motion, RefitsCanGoThroughTheirTreesTogether) {
    std::vector<std::vector<std::vector<Corners>>> corners;
    std::vector<Ref<TLQPrimitiveAccelerationStructureDescriptor>> descriptors;
    std::vector<Structure> structures;
    for (const std::uint32_t keyframes : {2, 3, 4}) {
        corners.push_back(someShapes<Corners>(keyframes));
        const auto triangles =
            platform::make<TLQAccelerationStructureMotionTriangleGeometryDescriptor>();
        triangles->triangleCount = count;
        triangles->vertexBuffers = buffersOf(corners.back());
        descriptors.push_back(describe(triangles, keyframes));
        descriptors.back()->usage = TLQAccelerationStructureUsageRefit;
        structures.push_back(build(*descriptors.back()));
        // Done after the build, so the tree has seen one order and the refit must bring in the
        // other. With two keyframes, what was at time t is now at 1 - t.
        std::reverse(corners.back().begin(), corners.back().end());
        triangles->vertexBuffers = buffersOf(corners.back());
    }

    const auto buffer = queue->commandBuffer();
    const auto pass = platform::make<TLQComputePassDescriptor>();
    pass->substreamCount = 4;
    const auto encoder = platform::cast<ZarnFenworFamilyComputeContext>(
        buffer->computeCommandEncoderWithDescriptor(pass.get()));
    BuilderStream stream(*encoder);
    std::vector<Refit> refits;
    std::vector<Structure> copies;
    for (std::size_t i = 0; i < structures.size(); ++i) {
        copies.push_back(device->newAccelerationStructureWithSize(structures[i]->size()));
        // The refits are given plain pointers. The three vectors own what these point to and have
        // to outlive the encoding. All bits are set in the options, so nothing is left out of the
        // refit.
        refits.push_back(prepareRefit(
            stream, {structures[i].get(), descriptors[i].get(), copies[i].get(), ~0ull}));
    }
    // The preparations of all refits have been encoded before this point, and what encodeRefits()
    // adds shares one virtual substream.
    encoder->beginVirtualSubstream();
    encodeRefits(stream, refits);
    encoder->endVirtualSubstream();
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description;
    // The copies are what was refitted, so they must match the reversed keyframes. The sources are
    // not looked at again.
    for (std::size_t i = 0; i < copies.size(); ++i) expectHits(copies[i], corners[i]);
}

/// Each instance drifts from one place to another.
TEST_P(Motion, RaysFindMovingInstances) {
    constexpr std::uint32_t instances = 50;
    Shapes shapes(device, 22);
    shapes.addTriangles(50, true);
    // The same shapes later answer for the child on the CPU, so they must not change after this
    // build.
    const auto child = build(*shapes.descriptor);
    std::mt19937 random(23);
    std::uniform_real_distribution place(-25.0f, 25.0f);
    std::vector<std::vector<TLQPackedMatrix>> transforms(1);
    std::vector<std::vector<TLQMotionInstanceDescriptor>> descriptors(1);
    for (std::uint32_t i = 0; i < instances; ++i) {
        TLQMotionInstanceDescriptor instance{};
        instance.mask = 1;
        // Each instance has two transforms of its own, in the order in which the loop below adds
        // them: instance 3 uses numbers 6 and 7.
        instance.motionTransformsStartIndex = 2 * i;
        instance.motionTransformsCount = 2;
        // The start time remains zero from the braces above, so the motion covers the same span
        // from 0 to 1 as the rays' times.
        instance.motionEndTime = 1;
        descriptors[0].push_back(instance);
        for (int keyframe = 0; keyframe < 2; ++keyframe) {
            // The first nine numbers are the identity and the last three are the place. A blend of
            // two such matrices is again a pure shift.
            transforms[0].push_back(
                {1, 0, 0, 0, 1, 0, 0, 0, 1, place(random), place(random), place(random)});
        }
    }
    // The same, but their structure is named by its index.
    std::vector<std::vector<TLQIndirectMotionInstanceDescriptor>> byIndex(1);
    for (const auto& instance : descriptors[0]) {
        TLQIndirectMotionInstanceDescriptor other{};
        other.mask = 1;
        // This kind names the child itself, whereas the other kind leaves its index at zero, the
        // one entry of the list of instanced structures.
        other.accelerationStructureID = child->resourceIndex();
        other.motionTransformsStartIndex = instance.motionTransformsStartIndex;
        other.motionTransformsCount = 2;
        other.motionEndTime = 1;
        byIndex[0].push_back(other);
    }
    TLQInstanceAccelerationStructureDescriptor descriptor;
    descriptor.instanceCount = instances;
    descriptor.instanceDescriptorType = TLQInstanceDescriptorTypeIndirectMotion;
    descriptor.instanceDescriptorStride = sizeof(TLQIndirectMotionInstanceDescriptor);
    descriptor.instanceDescriptorBuffer = buffersOf(byIndex)[0];
    descriptor.motionTransformBuffer = buffersOf(transforms)[0];
    descriptor.motionTransformCount = 2 * instances;
    EXPECT_EQ(TreeReader(build(descriptor)->memory()).header().leafCount, instances);

    // Type, stride and buffer describe the same records and have to change together. The
    // transforms stay, as both kinds of instances use them alike.
    descriptor.instanceDescriptorType = TLQInstanceDescriptorTypeMotion;
    descriptor.instanceDescriptorStride = sizeof(TLQMotionInstanceDescriptor);
    descriptor.instanceDescriptorBuffer = buffersOf(descriptors)[0];
    descriptor.instancedAccelerationStructures = {child};
    const auto structure = build(descriptor);

    // The reader asks for the structure behind the index that a leaf holds. With a single child
    // that index has to be the child's own.
    const TreeReader reader(structure->memory(), [&](std::uint32_t index) {
        EXPECT_EQ(index, child->resourceIndex());
        return TreeReader::Child{child->memory(), child->gpuAddress()};
    });
    std::size_t hits = 0;
    for (auto ray : someRays(200)) {
        ray.time = random() % 8 / 7.0;
        Hit expected;
        for (std::uint32_t i = 0; i < instances; ++i) {
            const auto matrix = between(transforms[0][2 * i], transforms[0][2 * i + 1], ray.time);
            auto inside = ray;
            // As the instance is only shifted, the ray is shifted the opposite way instead: with
            // the instance at (5, 0, 0), an origin of (7, 0, 0) becomes (2, 0, 0). The direction
            // is untouched, so distances can be compared between instances.
            inside.origin = minus(ray.origin, {matrix[9], matrix[10], matrix[11]});
            auto hit = shapes.nearest(inside);
            hit.instance = i;
            if (hit.distance != std::numeric_limits<double>::infinity()) expected.improve(hit);
        }
        hits += expected.distance != std::numeric_limits<double>::infinity();
        ASSERT_EQ(reader.nearest(ray).order(), expected.order());
    }
    EXPECT_GT(hits, 0u);
}

}  // namespace
}  // namespace Zarn
