/*
 * Builds, refits, copies and serializes acceleration structures and compares the results with a
 * reference on the host. Most tests fill `Shapes`, run commands in an acceleration structure
 * encoder and follow rays through the finished memory with `TreeReader`; the nearest hits must
 * equal those that `Shapes` finds. `BuiltInstances` adds two child structures and notes in
 * `placements` where they were put, so its checks hold for the latest placement. The suites run
 * once for each parameter, which selects the builder. Other tests pass in impossible or damaged
 * input and expect errors, with memory left as it was.
 */
#include "platform/gantrel/blit_encoder.h"
#include "tests/raytracing/built_scene.h"
#include "tests/support/small_lists.h"

namespace Zarn {
namespace {

/// 0: the driver builds none, so the host does.
INSTANTIATE_TEST_SUITE_P(ForGenerations, BuiltScenes, testing::Values(0, 1, 2, 3, 4, 5));

// ---- One road for each builder

TEST_P(BuiltScenes, RaysFindTheNearestTriangle) {
    Shapes shapes(device, 1);
    shapes.addTriangles(700, true);
    shapes.addTriangles(300, false);
    const auto structure = build(*shapes.descriptor);
    expectHits(structure, shapes);

    // The smallest inputs: one triangle, a geometry without triangles, and further below no
    // geometry at all. The empty tree must say that it has no leaves.
    Shapes one(device, 2), none(device, 3);
    one.addTriangles(1, false);
    build(*one.descriptor);
    none.addTriangles(0, false);
    EXPECT_EQ(TreeReader(build(*none.descriptor)->memory()).header().leafCount, 0u);
    none.descriptor->geometryDescriptors.clear();
    build(*none.descriptor);
}

TEST_P(BuiltScenes, RaysFindTheNearestBox) {
    Shapes shapes(device, 4);
    shapes.addBoxes(500);
    shapes.addBoxes(3);
    expectHits(build(*shapes.descriptor), shapes);
}

/// Such a box has no place in a tree.
TEST_P(BuiltScenes, RaysMissBoxesWithoutEnds) {
    constexpr auto far = std::numeric_limits<float>::infinity();
    // The first box has no centre, since adding its two ends is infinity minus infinity, so no
    // position can be computed for sorting it.
    constexpr BVHBox boxes[] = {{{-far, -far, -far}, {far, far, far}}, {{-1, -1, -1}, {1, 1, 1}}};
    const auto geometry = platform::make<TLQAccelerationStructureBoundingBoxGeometryDescriptor>();
    auto& data = geometry->boundingBoxBuffers.emplace_back();
    data.buffer = device->newBufferWithLength(sizeof boxes, 0);
    std::memcpy(data.buffer->contents(), boxes, sizeof boxes);
    TLQPrimitiveAccelerationStructureDescriptor descriptor;
    descriptor.geometryDescriptors = {geometry};
    const Ray ray{{-5, -5, -5}, {1, 1, 1}};
    // The ray starts at -5 on each axis and enters the second box at -1, after a distance of 4.
    // That box is still primitive 1, though the one before it was left out. With a count of 1
    // there is nothing to hit.
    const Hit expected[] = {{}, {4, 0, 0, 1}};
    for (const std::uint64_t count : {1, 2}) {
        geometry->boundingBoxCount = count;
        const auto structure = build(descriptor);
        EXPECT_EQ(TreeReader(structure->memory()).nearest(ray), expected[count - 1]);
    }
}

TEST_P(BuiltScenes, LargeTreesGrowInPartitions) {
    Shapes triangles(device, 5), boxes(device, 6);
    triangles.addTriangles(20000, true);
    expectHits(build(*triangles.descriptor), triangles, 50);
    boxes.addBoxes(17000);
    expectHits(build(*boxes.descriptor), boxes, 50);
}

/// Those that count as widely also share a launch.
TEST_P(BuiltScenes, BuildsOfAllSizesShareAnEncoder) {
    std::vector<Shapes> shapes;
    std::vector<Structure> structures;
    std::vector<Ref<GantrelTellanBuffer>> scratch;
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        for (const std::uint32_t count : {100, 3000, 50, 2500}) {
            // `shapes` may move its elements as it grows, but the descriptor is an object of its
            // own behind a reference, so this one stays valid for the calls below.
            auto& descriptor = *shapes.emplace_back(device, count).descriptor;
            shapes.back().addBoxes(count);
            const auto sizes = device->accelerationStructureSizesWithDescriptor(&descriptor);
            structures.push_back(
                device->newAccelerationStructureWithSize(sizes.accelerationStructureSize));
            // Builds in one encoder may run side by side, so each gets scratch memory of its own.
            // The vector keeps it alive until `run` has finished the commands.
            scratch.push_back(device->newBufferWithLength(sizes.buildScratchBufferSize, 0));
            encoder.buildAccelerationStructure(structures.back().get(), &descriptor,
                                               scratch.back().get(), 0);
        }
    });
    for (std::size_t i = 0; i < shapes.size(); ++i) expectHits(structures[i], shapes[i], 50);
}

/// More geometries than the other builders count.
TEST_P(BuiltScenes, ManyGeometriesAreCutFromTheRoot) {
    constexpr std::uint32_t count = 16400;
    Shapes shapes(device, 7);
    shapes.addTriangles(count, false);
    const auto& all = static_cast<const TLQAccelerationStructureTriangleGeometryDescriptor&>(
        *shapes.descriptor->geometryDescriptors[0]);
    TLQPrimitiveAccelerationStructureDescriptor descriptor;
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto one = platform::make<TLQAccelerationStructureTriangleGeometryDescriptor>();
        one->triangleCount = 1;
        one->vertexStride = all.vertexStride;
        one->vertexBuffers = all.vertexBuffers;
        // Triangles take three vertices each, so geometry i starts 3 * i vertices further on:
        // geometry 2 begins at vertex 6. The vertices themselves are shared.
        one->vertexBuffers[0].offset += 3 * i * all.vertexStride;
        descriptor.geometryDescriptors.push_back(one);
    }
    const auto structure = build(descriptor);
    const TreeReader reader(structure->memory());
    for (const auto& ray : someRays(50)) {
        auto expected = shapes.nearest(ray);
        // In `shapes` triangle 5 is primitive 5 of geometry 0; here it is primitive 0 of geometry
        // 5. Exchanging the two numbers makes the hits comparable.
        std::swap(expected.geometry, expected.primitive);
        EXPECT_EQ(reader.nearest(ray).order(), expected.order());
    }
}

/// In memory that only the application orders: builds are a stage of their own.
TEST_P(BuiltScenes, BarriersOrderTheQueue) {
    constexpr std::uint64_t ownResource = 65536;  // smaller ones share theirs
    const auto untracked = [&] {
        return device->newBufferWithLength(ownResource, TLQResourceOptionsWithHazardTrackingMode(
                                                            0, TLQHazardTrackingModeUntracked));
    };
    Shapes shapes(device, 14);
    shapes.addBoxes(600);
    auto& geometry = static_cast<TLQAccelerationStructureBoundingBoxGeometryDescriptor&>(
        *shapes.descriptor->geometryDescriptors[0]);
    const auto boxes = untracked(), size = untracked(), copy = untracked();
    // Held here before the descriptor is pointed at `boxes` in the next line. From then on, the
    // build reads what the GPU has copied from this buffer.
    const Ref<GantrelTellanBuffer> source = geometry.boundingBoxBuffers[0].buffer.get();
    geometry.boundingBoxBuffers[0].buffer = boxes;
    const auto structure = device->newAccelerationStructureWithSize(ownResource);
    const auto scratch = device->newBufferWithLength(ownResource, 0);
    for (int round = 0; round < 8; ++round) {  // the GPU takes another order in each
        shapes.move();
        // With the old size cleared, a copy that runs before the build has written the new one
        // fetches 0, and the last check of the round fails.
        std::memset(size->contents(), 0, 8);
        // What the driver has in a command buffer is tracked, so there is one for each.
        const Ref<GantrelTellanCommandBuffer> commands[] = {
            queue->commandBuffer(), queue->commandBuffer(), queue->commandBuffer()};
        const auto before = commands[0]->blitCommandEncoder();
        before->copyFromBuffer(source.get(), 0, boxes.get(), 0, source->length());
        before->endEncoding();
        const auto encoder = commands[1]->accelerationStructureCommandEncoder();
        // Nothing but this makes the build wait for the copy of the boxes, as `boxes` is untracked
        // and was written in another command buffer. Without it, the tree could hold the boxes of
        // the round before.
        encoder->barrierAfterQueueStages(TLQ4StagesBlit, TLQ4StagesAccelerationStructure);
        encoder->buildAccelerationStructure(structure.get(), shapes.descriptor.get(), scratch.get(),
                                            0);
        encoder->writeCompactedAccelerationStructureSize(structure.get(), size.get(), 0,
                                                         TLQDataTypeULong);
        encoder->endEncoding();
        const auto behind = commands[2]->blitCommandEncoder();
        // The same in the other direction: the size must have been written before it is copied.
        behind->barrierAfterQueueStages(TLQ4StagesAccelerationStructure, TLQ4StagesBlit);
        behind->copyFromBuffer(size.get(), 0, copy.get(), 0, 8);
        behind->endEncoding();
        for (const auto& buffer : commands) buffer->commit();
        commands[2]->waitUntilCompleted();
        expectHits(structure, shapes, 50);
        EXPECT_NE(*static_cast<const std::uint64_t*>(copy->contents()), 0u);
    }
}

// ---- Instances

/// Turns the axes, doubles or halves, and moves: numbers that are the same backwards and forwards.
struct Placement {
    std::size_t turn;
    float scale;
    std::array<float, 3> offset;

    // Axis `axis` of the child goes to row `(axis + turn) % 3`. With a turn of 1, x becomes y: the
    // scale for it stands at 0 * 3 + 1 = 1 by columns and at 1 * 4 + 0 = 4 by rows. The offsets
    // stand at 9, 10, 11 or at 3, 7, 11.
    TLQPackedMatrix matrix(bool rowMajor) const {
        TLQPackedMatrix matrix{};
        for (std::size_t axis = 0; axis < 3; ++axis) {
            const auto row = (axis + turn) % 3;
            matrix[rowMajor ? row * 4 + axis : axis * 3 + row] = scale;
            matrix[rowMajor ? axis * 4 + 3 : 9 + axis] = offset[axis];
        }
        return matrix;
    }
    // Takes a ray back into the space of the child, undoing turn, offset and scale. The direction
    // is divided by the scale and not normalized, so a distance along the ray means the same
    // inside and outside, and hits in different instances can be compared.
    Ray inside(const Ray& ray) const {
        Ray result;
        for (std::size_t axis = 0; axis < 3; ++axis) {
            const auto row = (axis + turn) % 3;
            result.origin[axis] = (ray.origin[row] - offset[row]) / scale;
            result.direction[axis] = ray.direction[row] / scale;
        }
        return result;
    }
};

/// Two structures of primitives, placed again and again.
class BuiltInstances : public BuiltScenes {
protected:
    // The children exist before any test places them; `triangles` and `boxes` remain as the
    // reference for them.
    void SetUp() override {
        triangles.addTriangles(60, true);
        boxes.addBoxes(40);
        children = {build(*triangles.descriptor), build(*boxes.descriptor)};
    }

    // Writes `count` instance descriptors and notes their placements for the checks. The seed is
    // fixed, so a second call with the same count gives the same placements, whatever the
    // descriptor type or matrix layout.
    template <class Descriptor>
    Ref<GantrelTellanBuffer> place(std::uint32_t count, bool rowMajor) {
        std::mt19937 random(11);
        // Room for one more descriptor than asked, so the length is not zero even for a count of
        // 0.
        auto buffer = device->newBufferWithLength((count + 1) * sizeof(Descriptor), 0);
        placements.clear();
        for (std::uint32_t i = 0; i < count; ++i) {
            const auto offset = [&] { return float(int(random() % 60) - 30); };
            // Braces are evaluated from left to right, so the random numbers are drawn in the same
            // order everywhere. Scales of 2 and 0.5 and whole offsets from -30 to 29 can be
            // written exactly as floats.
            placements.push_back(
                {random() % 3, random() % 2 ? 2.0f : 0.5f, {offset(), offset(), offset()}});
            Descriptor descriptor{};
            descriptor.transformationMatrix = placements[i].matrix(rowMajor);
            // Instances 0, 7, 14 and so on get a mask of 0; `expectInstanceHits` leaves out the
            // same ones.
            descriptor.mask = i % 7 != 0;  // some are hidden
            // Descriptors with an ID field name the child by its resource index. The others give
            // its place in `instancedAccelerationStructures`. Either way, even instances show the
            // triangles and odd ones the boxes.
            if constexpr (requires { descriptor.accelerationStructureID; }) {
                descriptor.accelerationStructureID = children[i % 2]->resourceIndex();
            } else {
                descriptor.accelerationStructureIndex = i % 2;
            }
            std::memcpy(static_cast<std::uint8_t*>(buffer->contents()) + i * sizeof descriptor,
                        &descriptor, sizeof descriptor);
        }
        return buffer;
    }

    Ref<TLQInstanceAccelerationStructureDescriptor> describe(std::uint32_t count) {
        auto descriptor = platform::make<TLQInstanceAccelerationStructureDescriptor>();
        descriptor->instanceCount = count;
        descriptor->instanceDescriptorBuffer.buffer = place<TLQInstanceDescriptor>(count, false);
        descriptor->instanceDescriptorStride = sizeof(TLQInstanceDescriptor);
        descriptor->instancedAccelerationStructures = {children[0], children[1]};
        return descriptor;
    }

    void expectInstanceHits(const Structure& structure, std::size_t count = 200) {
        // Trees name their children by resource index, so this looks among the present `children`.
        // An index of anything else throws, which is how a tree that still points to replaced
        // children is found out.
        const TreeReader reader(structure->memory(), [&](std::uint32_t index) {
            for (const auto& child : children) {
                if (child->resourceIndex() == index) {
                    return TreeReader::Child{child->memory(), child->gpuAddress()};
                }
            }
            throw std::domain_error("an instance of nothing");
        });
        std::size_t hits = 0;
        for (const auto& ray : someRays(count)) {
            Hit expected;
            for (std::uint32_t i = 0; i < placements.size(); ++i) {
                if (i % 7 == 0) continue;
                // The reference takes each ray into every visible instance and keeps the nearest
                // hit, which the tree must find as well.
                auto hit = (i % 2 ? boxes : triangles).nearest(placements[i].inside(ray));
                hit.instance = i;
                if (hit.distance != std::numeric_limits<double>::infinity()) expected.improve(hit);
            }
            hits += expected.distance != std::numeric_limits<double>::infinity();
            ASSERT_EQ(reader.nearest(ray).order(), expected.order());
        }
        // Guards against rays that all miss: two empty answers would agree without proving
        // anything.
        EXPECT_GT(hits, 0u);
    }

    Shapes triangles{device, 12}, boxes{device, 13};
    std::vector<Structure> children;
    // Belongs to the latest call of `place`. Build and check one description before making the
    // next, or the expected hits are those of other instances.
    std::vector<Placement> placements;
};
INSTANTIATE_TEST_SUITE_P(ForGenerations, BuiltInstances, testing::Values(0, 1, 2, 4, 5));

TEST_P(BuiltInstances, RaysFindWhatWasPlaced) {
    expectInstanceHits(build(*describe(300)));
    // In some generations, those for fast traversal are cut from the root.
    const auto fast = describe(50);
    fast->usage = TLQAccelerationStructureUsagePreferFastIntersection;
    expectInstanceHits(build(*fast));
    // So many that their bins need more room than there is to share.
    const auto manyInLittle = describe(2500);
    manyInLittle->usage = TLQAccelerationStructureUsagePreferFastIntersection |
                          TLQAccelerationStructureUsageMinimizeMemory;
    expectInstanceHits(build(*manyInLittle), 5);

    const auto rows = describe(20);
    rows->instanceDescriptorType = TLQInstanceDescriptorTypeUserID;
    rows->instanceDescriptorStride = sizeof(TLQUserIDInstanceDescriptor);
    // `describe` has written the matrices by columns, so the buffer is replaced by one with rows.
    // The layout set in the next line has to match it.
    rows->instanceDescriptorBuffer.buffer = place<TLQUserIDInstanceDescriptor>(20, true);
    rows->instanceTransformationMatrixLayout = 1;
    expectInstanceHits(build(*rows));
}

/// The GPU may count more than the application has announced.
TEST_P(BuiltInstances, TheGPUCountsThem) {
    TLQIndirectInstanceAccelerationStructureDescriptor descriptor;
    // The announced count is a limit. Here the GPU counts 40 of at most 100, and 40 are built;
    // later it counts 400 of at most 40, and 40 are built again. The leaves include the hidden
    // instances.
    descriptor.instanceCount = 100;
    descriptor.instanceDescriptorType = TLQInstanceDescriptorTypeIndirect;
    descriptor.instanceDescriptorStride = sizeof(TLQIndirectInstanceDescriptor);
    descriptor.instanceDescriptorBuffer.buffer = place<TLQIndirectInstanceDescriptor>(40, false);
    descriptor.instancedAccelerationStructures = {children[0], children[1]};
    const auto count = device->newBufferWithLength(64, 0);
    *static_cast<std::uint32_t*>(count->contents()) = 40;
    descriptor.instanceCountBuffer.buffer = count;
    const auto structure = build(descriptor);
    EXPECT_EQ(TreeReader(structure->memory()).header().leafCount, 40u);
    expectInstanceHits(structure);
    *static_cast<std::uint32_t*>(count->contents()) = 400;
    descriptor.instanceCount = 40;
    for (const auto usage : {0, int(TLQAccelerationStructureUsagePreferFastIntersection)}) {
        descriptor.usage = std::uint32_t(usage);
        EXPECT_EQ(TreeReader(build(descriptor)->memory()).header().leafCount, 40u);
    }

    // A type that the build refuses: the encoder can still be ended and committed, and the failure
    // shows as an error of the command buffer and as one report.
    descriptor.instanceDescriptorType = TLQInstanceDescriptorTypeMotion;
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->accelerationStructureCommandEncoder();
    TLQReportCollector reports;
    encoder->buildAccelerationStructure(structure.get(), &descriptor, count.get(), 0);
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_TRUE(buffer->error());
    ASSERT_EQ(reports.reports().size(), 1u);
    EXPECT_NE(reports.reports()[0].find("instances of such a type"), std::string::npos);
}

TEST_P(BuiltInstances, RefitsFollowTheirChildren) {
    const auto descriptor = describe(60);
    descriptor->usage = triangles.descriptor->usage = TLQAccelerationStructureUsageRefit;
    // The child from `SetUp` was built before refits were asked for, so it is built again with the
    // new usage. The descriptor still names the old one and has to be given the new list too.
    children[0] = build(*triangles.descriptor);
    descriptor->instancedAccelerationStructures = {children[0], children[1]};
    const auto structure = build(*descriptor);
    triangles.move();
    // In one encoder: the parent waits for its child.
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        // Without a destination, a refit changes the structure in place. The parent needs the new
        // bounds of its child, so this order matters.
        encoder.refitAccelerationStructure(children[0].get(), triangles.descriptor.get(), nullptr,
                                           nullptr, 0);
        encoder.refitAccelerationStructure(structure.get(), descriptor.get(), nullptr, nullptr, 0);
    });
    expectInstanceHits(structure);
}

TEST_P(BuiltInstances, SerializedOnesGetNewChildren) {
    const auto structure = build(*describe(50));
    const auto size = TreeReader(structure->memory()).header().usedSize;
    const auto file = device->newBufferWithLength(size + 1000, 0);
    const std::vector<GantrelTellanAccelerationStructure*> before{children[0].get(),
                                                                  children[1].get()};
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        encoder.serializeInstanceAccelerationStructure(structure.get(), before, file.get(), 0);
    });
    // Keeps the old children alive while the new ones are made. If they were released first, the
    // new ones could get the same indices, and a loaded tree that was never changed would pass.
    const std::vector<Structure> old = std::move(children);
    children = {build(*triangles.descriptor), build(*boxes.descriptor)};
    // In the same order as `before`: a child is replaced by the one at its place in the list.
    const std::vector<GantrelTellanAccelerationStructure*> after{children[0].get(),
                                                                 children[1].get()};
    const auto loaded = device->newAccelerationStructureWithSize(size);
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        encoder.deserializeInstanceAccelerationStructure(loaded.get(), after, file.get(), 0);
    });
    expectInstanceHits(loaded);

    // With too few children there is an error, and with damaged bytes too.
    for (const bool isDamaged : {false, true}) {
        if (isDamaged) static_cast<std::uint8_t*>(file->contents())[24 + 72 + 7] = 1;
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->accelerationStructureCommandEncoder();
        TLQReportCollector reports;
        encoder->deserializeInstanceAccelerationStructure(
            loaded.get(), std::span(after).first(isDamaged ? 2 : 1), file.get(), 0);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_TRUE(buffer->error());
    }
}

/// Loading a structure leaves most of what it says of itself to those who need it.
TEST_P(BuiltInstances, RefitsStayInsideDamagedStructures) {
    const auto data = device->newBufferWithLength(4096, 0),
               other = device->newBufferWithLength(4096, 0);
    // Ones in the application's data and zeros in `other` make it visible if a refit writes where
    // the damaged header sends it.
    std::memset(data->contents(), 1, 4096);
    auto& geometry = *triangles.descriptor->geometryDescriptors[0];
    geometry.primitiveDataElementSize = geometry.primitiveDataStride = 16;
    geometry.primitiveDataBuffer.buffer = data;
    const auto instances = describe(30);
    instances->usage = triangles.descriptor->usage = TLQAccelerationStructureUsageRefit;

    // Builds a fresh structure for each kind of damage, changes its header directly in memory and
    // expects the refit to be refused.
    const auto expectNoRefitAfter = [&](auto damage, TLQAccelerationStructureDescriptor& descriptor,
                                        std::uint64_t options) {
        const auto structure = build(descriptor);
        damage(*reinterpret_cast<BVHHeader*>(structure->memory().data()));
        expectNoRefit(structure, descriptor, options);
    };
    expectNoRefitAfter(
        [&](BVHHeader& header) {
            header.contents = ~0ull;
            // Offsets count from the structure's start, so this one leads out of it and to the
            // other buffer. The difference may be negative and wraps around, as does the sum that
            // would undo it.
            header.data = other->gpuAddress() - header.uniqueIdentifier;
        },
        *triangles.descriptor, TLQAccelerationStructureRefitOptionPerPrimitiveData);
    const auto* const bytes = static_cast<const std::uint8_t*>(other->contents());
    // Not one byte of the data has arrived in the other buffer.
    EXPECT_EQ(std::count(bytes, bytes + 4096, 0), 4096);
    expectNoRefitAfter(
        [](BVHHeader& header) {
            // Makes the end of the leaves wrap around to 0. With 60 leaves of, say, 64 bytes, the
            // start is -3840 and the end -3840 + 3840 = 0, so comparing the end alone with the
            // size would find nothing wrong.
            header.leaves = 0 - std::uint64_t(header.leafCount) * header.leafBytes;
        },
        *triangles.descriptor, TLQAccelerationStructureRefitOptionVertexData);
    // An empty range of instances at the very end of the structure, though the descriptor has 30
    // of them.
    expectNoRefitAfter(
        [](BVHHeader& header) { header.instancesStart = header.instancesEnd = header.usedSize; },
        *instances, TLQAccelerationStructureRefitOptionVertexData);
}

// ---- What becomes of structures

TEST_P(BuiltScenes, CopiesAndCompactedOnesAreHitTheSame) {
    Shapes shapes(device, 8);
    shapes.addTriangles(1000, true);
    const auto structure = build(*shapes.descriptor);
    const auto sizes = device->newBufferWithLength(64, 0);
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        // The first size is written as 32 bits at byte 0, the second as 64 bits at byte 8, and the
        // depth at byte 16. Read as 32-bit words they are words 0, 2 and 4, where word 2 is the
        // lower half of the long one.
        encoder.writeCompactedAccelerationStructureSize(structure.get(), sizes.get(), 0);
        encoder.writeCompactedAccelerationStructureSize(structure.get(), sizes.get(), 8,
                                                        TLQDataTypeULong);
        encoder.writeAccelerationStructureTraversalDepth(structure.get(), sizes.get(), 16);
    });
    const auto* const words = static_cast<const std::uint32_t*>(sizes->contents());
    const auto header = TreeReader(structure->memory()).header();
    EXPECT_EQ(words[0], header.usedSize);
    EXPECT_EQ(words[2], header.usedSize);
    EXPECT_EQ(words[4], header.depth);

    // One copy is launched in another way than many.
    for (const std::size_t count : {1, 3}) {
        std::vector<Structure> copies;
        // Exactly as large as the GPU said the compacted structure would be, so a size that is too
        // small shows up here.
        const auto compact = device->newAccelerationStructureWithSize(words[0]);
        run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
            for (std::size_t i = 0; i < count; ++i) {
                copies.push_back(device->newAccelerationStructureWithSize(structure->size()));
                encoder.copyAccelerationStructure(structure.get(), copies.back().get());
            }
            // Reads a copy that was made in the same encoder, so the encoder has to put the two
            // commands in order.
            encoder.copyAndCompactAccelerationStructure(copies[0].get(), compact.get());
        });
        copies.push_back(compact);
        for (const auto& copy : copies) {
            expectHits(copy, shapes, 30);
            // Contents are copied, but the identifier is not: a copy must carry its own, or its
            // users would be led to the original.
            EXPECT_EQ(TreeReader(copy->memory()).header().uniqueIdentifier,
                      copy->accelerationStructureUniqueIdentifier());
        }
    }
}

TEST_P(BuiltScenes, SerializedOnesAreLoadedByTheGPUAndTheCPU) {
    Shapes shapes(device, 9);
    shapes.addTriangles(200, false);
    const auto structure = build(*shapes.descriptor);
    const auto size = TreeReader(structure->memory()).header().usedSize;
    const auto file = device->newBufferWithLength(size + 1000, 0),
               sizes = device->newBufferWithLength(64, 0);
    const auto loaded = device->newAccelerationStructureWithSize(size);
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        // Four commands that build on one another in one encoder: the file is written at byte 64,
        // then its header is asked for the size, then it is loaded. Sizes are 64 bits long here
        // and lie at bytes 0 and 8.
        encoder.writeSerializedAccelerationStructureSize(structure.get(), sizes.get(), 0);
        encoder.serializePrimitiveAccelerationStructure(structure.get(), file.get(), 64);
        encoder.writeDeserializedAccelerationStructureSize(file.get(), 64, sizes.get(), 8);
        encoder.deserializePrimitiveAccelerationStructure(loaded.get(), file.get(), 64);
    });
    const auto* const numbers = static_cast<const std::uint64_t*>(sizes->contents());
    EXPECT_EQ(numbers[0], size + sizeof(SerializedHeader));
    EXPECT_EQ(numbers[1], size);
    expectHits(loaded, shapes);
    // Starts at the same offset of 64 at which the GPU wrote the file, and has the length it
    // announced.
    const std::span bytes(static_cast<const std::uint8_t*>(file->contents()) + 64, numbers[0]);
    const auto byCPU = device->deserializePrimitiveAccelerationStructureFromBytes(bytes, nullptr);
    ASSERT_TRUE(byCPU);
    expectHits(byCPU, shapes, 30);
}

TEST_P(BuiltScenes, RefittedTreesFollowTheirPrimitives) {
    const std::uint32_t few = 300, many = 17000;
    for (const auto count : {few, many}) {
        Shapes shapes(device, 10);
        shapes.addTriangles(count, true);
        shapes.descriptor->usage = TLQAccelerationStructureUsageRefit;
        const auto structure = build(*shapes.descriptor);
        const auto copy = device->newAccelerationStructureWithSize(structure->size());
        shapes.move();
        run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
            // With a destination, the refitted tree goes to `copy`. The refit further below has
            // none and changes the source itself, after the primitives have moved once more.
            encoder.refitAccelerationStructure(structure.get(), shapes.descriptor.get(), copy.get(),
                                               nullptr, 0);
        });
        expectHits(copy, shapes, 50);
        shapes.move();
        run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
            encoder.refitAccelerationStructure(structure.get(), shapes.descriptor.get(), nullptr,
                                               nullptr, 0);
        });
        expectHits(structure, shapes, 50);
    }
    // A tree without geometry has nothing to refit, and the command must still complete.
    TLQPrimitiveAccelerationStructureDescriptor nothing;
    const auto empty = build(nothing);
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        encoder.refitAccelerationStructure(empty.get(), &nothing, nullptr, nullptr, 0);
    });
}

// ---- What cannot be

TEST_P(BuiltScenes, ImpossibleBuildsAreErrors) {
    Shapes shapes(device, 14), mixed(device, 15);
    shapes.addTriangles(100, false);
    mixed.addTriangles(10, false);
    mixed.addBoxes(10);
    const auto sizes = device->accelerationStructureSizesWithDescriptor(shapes.descriptor.get());
    const auto structure =
                   device->newAccelerationStructureWithSize(sizes.accelerationStructureSize),
               small =
                   device->newAccelerationStructureWithSize(sizes.accelerationStructureSize - 1);
    // Has exactly the size needed, so an offset of 1 is already too much for it. An offset of ~0
    // would wrap around to one byte less than the size if it were added without a check.
    const auto scratch = device->newBufferWithLength(sizes.buildScratchBufferSize, 0);
    // Each case spoils one thing: no structure, no descriptor, no scratch memory, a structure one
    // byte too small, two bad offsets, and triangles mixed with boxes in one tree. Each must fail
    // its command buffer and give one report.
    const struct {
        GantrelTellanAccelerationStructure* structure;
        TLQAccelerationStructureDescriptor* descriptor;
        GantrelTellanBuffer* scratch;
        std::uint64_t offset;
    } cases[] = {
        {nullptr, shapes.descriptor.get(), scratch.get(), 0},
        {structure.get(), nullptr, scratch.get(), 0},
        {structure.get(), shapes.descriptor.get(), nullptr, 0},
        {small.get(), shapes.descriptor.get(), scratch.get(), 0},
        {structure.get(), shapes.descriptor.get(), scratch.get(), 1},
        {structure.get(), shapes.descriptor.get(), scratch.get(), ~0ull},
        {structure.get(), mixed.descriptor.get(), scratch.get(), 0},
    };
    for (const auto& c : cases) {
        TLQReportCollector reports;
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->accelerationStructureCommandEncoder();
        encoder->buildAccelerationStructure(c.structure, c.descriptor, c.scratch, c.offset);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_TRUE(buffer->error()) << &c - cases;
        EXPECT_EQ(reports.reports().size(), 1u) << &c - cases;
    }
}

/// Small buffers lie side by side, and what is written behind one would end up in the next.
TEST_P(BuiltScenes, AnswersAndFilesEndWithTheirBuffers) {
    using Encoder = _TLQAccelerationStructureCommandEncoder;
    constexpr std::uint64_t length = 256;
    Shapes shapes(device, 22);
    shapes.addTriangles(20, false);
    const auto tree = build(*shapes.descriptor);
    const auto file = device->newBufferWithLength(tree->size() + sizeof(SerializedHeader), 0);
    run([&](Encoder& encoder) {
        encoder.serializePrimitiveAccelerationStructure(tree.get(), file.get(), 0);
    });
    std::array<Ref<GantrelTellanBuffer>, 9> buffers;
    for (auto& buffer : buffers) buffer = device->newBufferWithLength(length, 0);
    // The one in the middle, with buffers made before and after it, so that a write outside it in
    // either direction has a chance to be seen.
    auto* const into = buffers[4].get();

    // Answers of 8 bytes at length - 4 start at 252 and would end at 260, four bytes too far.
    // Those at `length` start right behind the buffer, and the serialized tree is longer than 256
    // bytes as a whole.
    const std::function<void(Encoder&)> commands[] = {
        [&](Encoder& e) { e.writeCompactedAccelerationStructureSize(tree.get(), into, length); },
        [&](Encoder& e) {
            e.writeCompactedAccelerationStructureSize(tree.get(), into, length - 4,
                                                      TLQDataTypeULong);
        },
        [&](Encoder& e) {
            e.writeSerializedAccelerationStructureSize(tree.get(), into, length - 4);
        },
        [&](Encoder& e) {
            e.writeDeserializedAccelerationStructureSize(file.get(), 0, into, length);
        },
        [&](Encoder& e) {
            e.writeAccelerationStructureSerializationData(tree.get(), into, length - 4);
        },
        [&](Encoder& e) { e.writeAccelerationStructureTraversalDepth(tree.get(), into, length); },
        [&](Encoder& e) { e.serializePrimitiveAccelerationStructure(tree.get(), into, 0); },
        [&](Encoder& e) { e.serializePrimitiveAccelerationStructure(tree.get(), into, length); },
    };
    for (const auto& command : commands) {
        TLQReportCollector reports;
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
        command(*encoder);
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        EXPECT_TRUE(commandBuffer->error()) << &command - commands;
        // All nine are compared, since a partial write into the target is as wrong as one into a
        // neighbour.
        for (const auto& buffer : buffers) {
            const auto* const bytes = static_cast<const std::uint8_t*>(buffer->contents());
            EXPECT_EQ(std::count(bytes, bytes + length, 0), std::ptrdiff_t(length))
                << &command - commands;
        }
    }
}

TEST_P(BuiltScenes, LeavesKnowWhichFunctionTestsThem) {
    Shapes shapes(device, 21);
    shapes.addBoxes(1);
    auto& geometry = *shapes.descriptor->geometryDescriptors[0];
    geometry.intersectionFunctionTableOffset = 5;
    shapes.descriptor->usage = TLQAccelerationStructureUsageRefit;
    const auto structure = build(*shapes.descriptor);
    // Reads the first leaf again from the structure's memory at each call, at the place given by
    // the header, so the same question can be asked before and after the refit.
    const auto offset = [&] {
        BVHPrimitive leaf;
        const auto place = TreeReader(structure->memory()).header().leaves;
        std::memcpy(&leaf, structure->memory().data() + place, sizeof leaf);
        return leaf.intersectionFunctionTableOffset;
    };
    EXPECT_EQ(offset(), 5u);
    if (GetParam() < 5) return;  // there it depends on what the application was built for
    geometry.intersectionFunctionTableOffset = 7;
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        encoder.refitAccelerationStructure(structure.get(), shapes.descriptor.get(), nullptr,
                                           nullptr, 0);
    });
    // A refit takes new bounds but not the new function offset: it is still 5 although the
    // geometry now says 7.
    EXPECT_EQ(offset(), 5u);
}

TEST_P(BuiltScenes, RefitsCannotHaveMoreThanTheirStructure) {
    Shapes shapes(device, 19), mixed(device, 20);
    shapes.addTriangles(100, false);
    shapes.descriptor->usage = TLQAccelerationStructureUsageRefit;
    const auto structure = build(*shapes.descriptor);
    mixed.addTriangles(10, false);
    mixed.addBoxes(10);
    auto& geometry = *shapes.descriptor->geometryDescriptors[0];
    // The structure was built without such data and has no room for it, so a refit that brings 12
    // bytes for each primitive must be refused.
    geometry.primitiveDataElementSize = geometry.primitiveDataStride = 12;
    geometry.primitiveDataBuffer.buffer = device->newBufferWithLength(32768, 0);
    expectNoRefit(structure, *shapes.descriptor);
    expectNoRefit(structure, *mixed.descriptor);
    // Builds copy large elements in a way of their own.
    geometry.primitiveDataElementSize = geometry.primitiveDataStride = 300;
    shapes.descriptor->usage = 0;
    expectNoRefit(structure, *shapes.descriptor);
    // The refused refits must not have touched the tree, which still gives the right hits.
    expectHits(structure, shapes);
}

/// Together they use far more memory than the GPU knows at a time.
TEST_P(BuiltScenes, OneEncoderTakesAnyNumberOfCommands) {
    // With a built tree, a copy and scratch memory for each of 300 rounds, this comes to 900
    // allocations of 64 KiB, or more than 56 MiB.
    constexpr std::uint64_t ownMemory = 65536;  // smaller buffers share theirs
    constexpr std::uint32_t count = 300;
    struct Tree {
        Shapes shapes;
        Structure built, copy;
        Ref<GantrelTellanBuffer> scratch;
    };
    std::vector<Tree> trees;
    const auto sizes = device->newBufferWithLength(count * sizeof(std::uint32_t), 0);
    const SmallLists lists(256);
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
        for (std::uint32_t i = 0; i < count; ++i) {
            // These names refer into `trees` and are good for this round only, since the next
            // `emplace_back` may move its elements. The structures and buffers behind them stay
            // where they are until the commands have run.
            auto& [shapes, built, copy, scratch] =
                trees.emplace_back(Tree{{device, i}, {}, {}, {}});
            shapes.addTriangles(8, false);
            built = device->newAccelerationStructureWithSize(ownMemory);
            copy = device->newAccelerationStructureWithSize(ownMemory);
            scratch = device->newBufferWithLength(ownMemory, 0);
            encoder.buildAccelerationStructure(built.get(), shapes.descriptor.get(), scratch.get(),
                                               0);
            encoder.copyAccelerationStructure(built.get(), copy.get());
            encoder.writeCompactedAccelerationStructureSize(copy.get(), sizes.get(),
                                                            i * sizeof(std::uint32_t));
        }
    });
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto size = static_cast<const std::uint32_t*>(sizes->contents())[i];
        // The size was taken from the copy but is compared with the built tree, so build, copy and
        // query must have run in this order.
        ASSERT_EQ(size, TreeReader(trees[i].built->memory()).header().usedSize);
        for (const auto& ray : someRays(10)) {
            ASSERT_EQ(TreeReader(trees[i].copy->memory()).nearest(ray).order(),
                      trees[i].shapes.nearest(ray).order());
        }
    }
}

/// A command buffer ends what the application forgot to end.
TEST_P(BuiltScenes, ForgottenEncodersBuildTheirTrees) {
    Shapes shapes(device, 18);
    shapes.addTriangles(100, false);
    const auto sizes = device->accelerationStructureSizesWithDescriptor(shapes.descriptor.get());
    const auto structure =
        device->newAccelerationStructureWithSize(sizes.accelerationStructureSize);
    const auto scratch = device->newBufferWithLength(sizes.buildScratchBufferSize, 0);
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->accelerationStructureCommandEncoder();
    TLQReportCollector reports;
    encoder->buildAccelerationStructure(structure.get(), shapes.descriptor.get(), scratch.get(), 0);
    // The encoder is still open. The commit has to end it, and the build must run as if the
    // application had done so.
    buffer->commit();
    buffer->waitUntilCompleted();
    expectHits(structure, shapes);
    const auto before = reports.reports().size();
    // Three late commands and a late end give two reports: after the first command, the others
    // stay silent. Nothing more may be encoded into a buffer that has run.
    encoder->copyAccelerationStructure(structure.get(), structure.get());
    encoder->writeSerializedAccelerationStructureSize(structure.get(), scratch.get(), 0);
    encoder->useResource(scratch.get(), 1);
    encoder->endEncoding();
    EXPECT_EQ(reports.reports().size(), before + 2);  // the first late call, and the late end
}

TEST_P(BuiltScenes, NobodyKnowsTheLayoutsOfExportedTrees) {
    Shapes shapes(device, 17);
    shapes.addTriangles(10, false);
    const auto structure = build(*shapes.descriptor);
    const auto sizes = platform::make<TLQGenericBVHSizes>();
    const auto buffers = platform::make<TLQGenericBVHBuffers>();
    TLQReportCollector reports;
    for (const bool exports : {false, true}) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->accelerationStructureCommandEncoder();
        const auto encode = [&](std::uint64_t version) {
            // Both objects get the version, since the same steps are run for the sizes and for the
            // export itself.
            sizes->version = buffers->version = version;
            return exports ? encoder->writeGenericBVHStructureOfAccelerationStructure(
                                 structure.get(), buffers.get())
                           : encoder->writeGenericBVHStructureSizesOfAccelerationStructure(
                                 structure.get(), sizes.get());
        };
        EXPECT_FALSE(encode(255));
        EXPECT_FALSE(encode(262));
        // Version 256 is taken by the call unless the host is the builder, but the command buffer
        // fails in either case, as the check below shows.
        EXPECT_EQ(encode(256), GetParam() != 0);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_TRUE(buffer->error());
    }
}

/// The application's data stay with its primitives.
TEST_P(BuiltScenes, TreesKeepDataOfTheApplication) {
    constexpr std::uint32_t count = 9, elementBytes = 12, stride = 20;
    Shapes shapes(device, 16);
    shapes.addBoxes(count);
    shapes.addBoxes(count);
    for (const auto& geometry : shapes.descriptor->geometryDescriptors) {
        geometry->primitiveDataElementSize = elementBytes;
        geometry->primitiveDataStride = stride;
        auto& data = geometry->primitiveDataBuffer;
        data.buffer = device->newBufferWithLength(count * stride, 0);
        auto* const bytes = static_cast<std::uint8_t*>(data.buffer->contents());
        // Steps of 7 do not repeat a byte value within 256 bytes, and a buffer has 9 * 20 = 180,
        // so data taken from a wrong place do not match.
        for (std::uint32_t i = 0; i < count * stride; ++i) bytes[i] = std::uint8_t(i * 7 + 1);
    }
    const auto structure = build(*shapes.descriptor);
    expectHits(structure, shapes);
    const auto bytes = structure->memory();
    const auto header = TreeReader(bytes).header();
    auto data = header.data;
    for (const auto& geometry : shapes.descriptor->geometryDescriptors) {
        const auto* const from =
            static_cast<const std::uint8_t*>(geometry->primitiveDataBuffer.buffer->contents());
        // Elements of 12 bytes are kept in steps of 16 in the tree, whatever their stride in the
        // application's buffer.
        constexpr std::uint32_t elementRoom = 16;
        for (std::uint32_t i = 0; i < count; ++i) {
            EXPECT_EQ(std::memcmp(&bytes[data + i * elementRoom], from + i * stride, elementBytes),
                      0);
        }
        // The data of each geometry start at a multiple of 32 bytes from the first: 9 * 16 = 144
        // is rounded up to 160, where the second geometry begins.
        data += (count * elementRoom + 31) / 32 * 32;
    }
}

}  // namespace
}  // namespace Zarn
