#include "tests/raytracing/built_scene.h"

namespace Zarn {
namespace {

INSTANTIATE_TEST_SUITE_P(ForGenerations, BuiltScenes, testing::Values(1, 2, 3, 4, 5));

// ---- One road for each builder

TEST_P(BuiltScenes, RaysFindTheNearestTriangle) {
    Shapes shapes(device, 1);
    shapes.addTriangles(700, true);
    shapes.addTriangles(300, false);
    const auto structure = build(*shapes.descriptor);
    expectHits(structure, shapes);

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

TEST_P(BuiltScenes, LargeTreesGrowInPartitions) {
    Shapes triangles(device, 5), boxes(device, 6);
    triangles.addTriangles(20000, true);
    expectHits(build(*triangles.descriptor), triangles, 50);
    boxes.addBoxes(17000);
    expectHits(build(*boxes.descriptor), boxes, 50);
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
        one->vertexBuffers[0].offset += 3 * i * all.vertexStride;
        descriptor.geometryDescriptors.push_back(one);
    }
    const auto structure = build(descriptor);
    const TreeReader reader(structure->memory());
    for (const auto& ray : someRays(50)) {
        auto expected = shapes.nearest(ray);
        std::swap(expected.geometry, expected.primitive);
        EXPECT_EQ(reader.nearest(ray).order(), expected.order());
    }
}

// ---- What becomes of structures

TEST_P(BuiltScenes, CopiesAndCompactedOnesAreHitTheSame) {
    Shapes shapes(device, 8);
    shapes.addTriangles(1000, true);
    const auto structure = build(*shapes.descriptor);
    const auto sizes = device->newBufferWithLength(64, 0);
    run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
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
        const auto compact = device->newAccelerationStructureWithSize(words[0]);
        run([&](_TLQAccelerationStructureCommandEncoder& encoder) {
            for (std::size_t i = 0; i < count; ++i) {
                copies.push_back(device->newAccelerationStructureWithSize(structure->size()));
                encoder.copyAccelerationStructure(structure.get(), copies.back().get());
            }
            encoder.copyAndCompactAccelerationStructure(copies[0].get(), compact.get());
        });
        copies.push_back(compact);
        for (const auto& copy : copies) {
            expectHits(copy, shapes, 30);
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
        encoder.writeSerializedAccelerationStructureSize(structure.get(), sizes.get(), 0);
        encoder.serializePrimitiveAccelerationStructure(structure.get(), file.get(), 64);
        encoder.writeDeserializedAccelerationStructureSize(file.get(), 64, sizes.get(), 8);
        encoder.deserializePrimitiveAccelerationStructure(loaded.get(), file.get(), 64);
    });
    const auto* const numbers = static_cast<const std::uint64_t*>(sizes->contents());
    EXPECT_EQ(numbers[0], size + sizeof(SerializedHeader));
    EXPECT_EQ(numbers[1], size);
    expectHits(loaded, shapes);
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
}

}  // namespace
}  // namespace Zarn
