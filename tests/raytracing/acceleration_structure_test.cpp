/*
 * Checks how acceleration structures get their memory, their resource index and their entry in the
 * device's pool, and how programs find them again. Structures are made from a size, a descriptor,
 * a buffer or a heap. Each holds an index into the pool, where its GPU address is written, until
 * it is released. The later tests cover a device that builds in its own hardware form, follow a
 * bound index from a dispatched program to the tree, and let four threads make and drop structures
 * in one shared pool.
 */
#include "driver/resources/acceleration_structure.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "tests/compute/dispatch.h"
#include "tests/raytracing/built_scene.h"

namespace Zarn {
namespace {

using platform::make;
class AccelerationStructures : public testing::Test {
protected:
    std::uint64_t entry(std::uint64_t index) {
        // The pool holds a 64-bit GPU address for each index; a program takes the same step when
        // it follows the index it was given.
        return device->impl()->pools->accelerationStructures.read<std::uint64_t>(
            std::uint32_t(index));
    }
    Ref<_TLQHeap> newHeap(std::uint64_t type, std::uint64_t storageMode) {
        TLQHeapDescriptor descriptor;
        descriptor.size = 65536;
        descriptor.type = type;
        descriptor.setStorageMode(storageMode);
        return device->newHeapWithDescriptor(&descriptor);
    }

    const Ref<ZarnFenworDevice> device = newDevice();
};

TEST_F(AccelerationStructures, HaveAnIndexForAsLongAsTheyLive) {
    auto first = device->newAccelerationStructureWithSize(1000);
    const auto second = device->newAccelerationStructureWithSize(1000);
    const auto index = first->resourceIndex();
    EXPECT_NE(index, 0u);
    EXPECT_NE(index, second->resourceIndex());
    EXPECT_EQ(first->size(), 1000u);
    EXPECT_EQ(first->buffer()->storageMode(), TLQStorageModePrivate);
    // Dropping the last reference frees the index, and the next structure takes it again.
    first = nullptr;
    EXPECT_EQ(device->newAccelerationStructureWithSize(1000)->resourceIndex(), index);

    // A named index belongs to its structure.
    const auto named = device->newAccelerationStructureWithSize(1000, 40);
    EXPECT_EQ(named->resourceIndex(), 40u);
    std::vector<Structure> others;
    // Enough allocations to run past index 40 while that one is held, so the pool has to step over
    // it.
    for (int i = 0; i < 50; ++i) {
        others.push_back(device->newAccelerationStructureWithSize(64));
        EXPECT_NE(others.back()->resourceIndex(), 40u);
    }
    // An index of 1 << 32 would become 0 if it were cut to 32 bits, so it must be refused and not
    // shortened.
    EXPECT_FALSE(device->newAccelerationStructureWithSize(1000, 1ull << 32));
    EXPECT_FALSE(device->newAccelerationStructureWithSize(~0ull));

    EXPECT_EQ(device->newAccelerationStructureWithSizeDescriptor(100, nullptr)->size(), 100u);

    TLQAccelerationStructureDescriptor descriptor(TLQAccelerationStructureTypePrimitive);
    // A wish for an index counts only together with `forceResourceIndex`; the storage mode is
    // followed either way.
    descriptor.resourceIndex = 77;
    descriptor.storageMode = TLQStorageModeShared;
    const auto unnamed = device->newAccelerationStructureWithSizeDescriptor(100, &descriptor);
    EXPECT_NE(unnamed->resourceIndex(), 77u);
    EXPECT_EQ(unnamed->buffer()->storageMode(), TLQStorageModeShared);
    descriptor.forceResourceIndex = true;
    EXPECT_EQ(device->newAccelerationStructureWithSizeDescriptor(100, &descriptor)->resourceIndex(),
              77u);
}

TEST_F(AccelerationStructures, AreNamedAfterTheirPlace) {
    const auto buffer = device->newBufferWithLength(1000, 0);
    const auto structure = device->newAccelerationStructureWithBuffer(buffer.get(), 64);
    EXPECT_EQ(structure->accelerationStructureUniqueIdentifier(), buffer->gpuAddress() + 64);
    EXPECT_EQ(structure->gpuAddress(), buffer->gpuAddress() + 64);
    EXPECT_EQ(entry(structure->resourceIndex()), structure->gpuAddress());
    // A structure takes the rest of its buffer: 1000 - 64 = 936 bytes.
    EXPECT_EQ(structure->size(), 936u);
    EXPECT_FALSE(device->newAccelerationStructureWithBuffer(buffer.get(), 1001));
    // 68 lies well inside the buffer but is not aligned, while 64 was accepted above.
    EXPECT_FALSE(device->newAccelerationStructureWithBuffer(buffer.get(), 68));
    EXPECT_FALSE(device->newAccelerationStructureWithBuffer(nullptr, 0));
}

TEST_F(AccelerationStructures, LieInPrivateHeaps) {
    EXPECT_EQ(device->heapAccelerationStructureSizeAndAlignWithSize(1000),
              (TLQSizeAndAlign{1000, 256}));
    const auto heap = newHeap(TLQHeapTypeAutomatic, TLQStorageModePrivate);
    // Nobody keeps this buffer, so its memory returns to the heap at the end of the statement, and
    // `usedSize` below counts the 1000 bytes of the structure alone.
    heap->newBufferWithLength(100, heap->resourceOptions());
    const auto structure = heap->newAccelerationStructureWithSize(1000, 5);
    ASSERT_TRUE(structure);
    EXPECT_EQ(structure->resourceIndex(), 5u);
    EXPECT_EQ(structure->gpuAddress() % 256, 0u);
    EXPECT_EQ(heap->usedSize(), 1000u);
    EXPECT_FALSE(heap->newAccelerationStructureWithSize(70000));
    // An automatic heap picks places itself, so an offset is refused here and accepted in the
    // placement heap below.
    EXPECT_FALSE(heap->newAccelerationStructureWithSizeOffset(1000, 256));

    const auto placed = newHeap(TLQHeapTypePlacement, TLQStorageModePrivate);
    const auto there = placed->newAccelerationStructureWithSizeOffset(1000, 512);
    ASSERT_TRUE(there);
    EXPECT_EQ(entry(there->resourceIndex()),
              static_cast<GantrelTellanHeap&>(*placed)._resource->gpuAddress() + 512);
    TLQInstanceAccelerationStructureDescriptor descriptor;
    descriptor.instanceCount = 10;
    const auto sizes = device->accelerationStructureSizesWithDescriptor(&descriptor);
    EXPECT_EQ(placed->newAccelerationStructureWithDescriptor(&descriptor, 4096)->size(),
              sizes.accelerationStructureSize);

    const auto shared = newHeap(TLQHeapTypeAutomatic, TLQStorageModeShared);
    EXPECT_FALSE(shared->newAccelerationStructureWithSize(1000));
}

TEST_F(AccelerationStructures, GrowWithWhatTheyHold) {
    TLQPrimitiveAccelerationStructureDescriptor descriptor;
    const auto triangles = make<TLQAccelerationStructureTriangleGeometryDescriptor>();
    const auto boxes = make<TLQAccelerationStructureMotionBoundingBoxGeometryDescriptor>();
    descriptor.geometryDescriptors = {triangles, boxes};
    const auto sizes = [&] {
        return device->accelerationStructureSizesWithDescriptor(&descriptor);
    };
    auto before = sizes();
    EXPECT_NE(before.buildScratchBufferSize, 0u);  // applications make a buffer of it
    // The counts are raised one after the other, so both kinds of geometry have to add to the size
    // on their own.
    for (auto* count : {&triangles->triangleCount, &boxes->boundingBoxCount}) {
        *count = 1000;
        const auto after = sizes();
        EXPECT_GT(after.accelerationStructureSize, before.accelerationStructureSize);
        before = after;
    }
    // More than fits anywhere gets no size, least of all a small one.
    TLQReportCollector reports;
    triangles->triangleCount = ~0ull;
    EXPECT_EQ(sizes().accelerationStructureSize, 0u);
    EXPECT_EQ(reports.reports().size(), 1u);
}

// ---- The GPU's own form

TEST(HardwareAccelerationStructures, AreMadeOnlyWhereTheDeviceBuildsThem) {
    const auto device = deviceThatBuildsFor(5);
    const auto structure = platform::cast<ZarnFenworFamilyRayTracingAccelerationStructure>(
        device->newAccelerationStructureWithSize(1000));
    ASSERT_TRUE(structure);
    EXPECT_EQ(structure->buffer()->length(), 1000u);
    EXPECT_EQ(structure->buffer()->storageMode(), TLQStorageModePrivate);
    EXPECT_EQ(structure->gpuAddress() % 256, 0u);
    EXPECT_EQ(structure->accelerationStructureUniqueIdentifier(), structure->gpuAddress());
    TLQInstanceAccelerationStructureDescriptor instances;
    instances.instanceCount = 10;
    const auto sizes = device->accelerationStructureSizesWithDescriptor(&instances);
    EXPECT_EQ(sizes.accelerationStructureSize, 2816u);
    EXPECT_EQ(device->heapAccelerationStructureSizeAndAlignWithDescriptor(&instances),
              (TLQSizeAndAlign{2816, 256}));
    const auto buffer = device->newBufferWithLength(1000, 0);
    TLQReportCollector reports;
    // In this form a structure cannot be laid into an application's buffer; the attempt gives null
    // and one report.
    EXPECT_FALSE(device->newAccelerationStructureWithBuffer(buffer.get(), 0));
    EXPECT_EQ(reports.reports().size(), 1u);
}

// ---- What programs see

/// The host has built the tree, somewhere in a buffer, and a program follows rays through it.
TEST_F(Dispatch, ProgramsFindAccelerationStructuresByIndex) {
    // Binding slots: one for the structure, one for null, and the one through which a program sees
    // the pool of addresses.
    constexpr std::uint32_t bound = 3, empty = 4, structures = 59;
    constexpr std::uint64_t offset = 256;
    Shapes shapes(device, 1);
    shapes.addTriangles(300, true);
    const auto sizes = device->accelerationStructureSizesWithDescriptor(shapes.descriptor.get());
    const auto memory = device->newBufferWithLength(offset + sizes.accelerationStructureSize, 0),
               scratch = device->newBufferWithLength(sizes.buildScratchBufferSize, 0);
    const auto structure = device->newAccelerationStructureWithBuffer(memory.get(), offset);
    const auto builder = buffer->accelerationStructureCommandEncoder();
    builder->buildAccelerationStructure(structure.get(), shapes.descriptor.get(), scratch.get(), 0);
    builder->endEncoding();

    const auto rays = someRays(500);
    std::vector<Hit> hits;
    std::vector<std::uint32_t> indices;
    const auto trace = kernel({.name = "trace",
                               .buffers = {bound, empty, structures},
                               .runs = [&](platform::gpu::Launch& launch) {
                                   // Bindings take two uniform words each, so slots 3 and 4 are
                                   // found at words 0 and 2. The callback captures locals by
                                   // reference and runs within `run()`, so `rays`, `hits` and
                                   // `indices` have to live until then.
                                   indices = {launch.uniforms[0], launch.uniforms[2]};
                                   const auto address =
                                       launch.buffer<const std::uint64_t>(structures)[indices[0]];
                                   const TreeReader reader(launch.at<const std::uint8_t>(address));
                                   for (const auto& ray : rays) hits.push_back(reader.nearest(ray));
                               }});
    const auto encoder = this->encoder();
    // Must come before the null structure is bound below. The program then reads index 0 for it, a
    // number that no structure is given.
    encoder->enableNullBufferBinds(true);
    encoder->setComputePipelineState(trace.get());
    encoder->setAccelerationStructure(structure.get(), bound);
    encoder->setAccelerationStructure(nullptr, empty);
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    run();
    EXPECT_EQ(indices, (std::vector<std::uint32_t>{structure->resourceIndex(), 0}));
    ASSERT_EQ(hits.size(), rays.size());
    for (std::size_t i = 0; i < rays.size(); ++i) {
        EXPECT_EQ(hits[i].order(), shapes.nearest(rays[i]).order());
    }
}

// ---- Threads

TEST(AccelerationStructuresThreads, ComeAndGoWithTheirIndices) {
    const auto device = newDevice();
    std::vector<std::thread> threads;
    for (unsigned seed = 0; seed < 4; ++seed) {
        threads.emplace_back([&device, seed] {
            std::mt19937 random(seed);
            // Each thread holds at most 50 structures. In an assignment the new one is made before
            // the old one is released, so there can be 51 for a moment, or 204 in all four
            // threads, which stays under the mark of 256 checked below.
            std::vector<Structure> structures(50);
            for (int i = 0; i < 2000; ++i) {
                auto& structure = structures[random() % structures.size()];
                structure = device->newAccelerationStructureWithSize(64);
                ASSERT_EQ(structure->accelerationStructureUniqueIdentifier(),
                          structure->buffer()->gpuAddress());
            }
        });
    }
    for (auto& thread : threads) thread.join();
    // Nothing was lost, and the pool grew only for structures that lived side by side.
    auto& pool = device->impl()->pools->accelerationStructures;
    // Four threads with 2000 structures each.
    EXPECT_EQ(pool.allocationCount(), 8000u);
    EXPECT_LE(pool.highWaterMark(), 256u);
    // The threads' structures ended with them. One allocation of everything but index 0 can start
    // at 1 only if all indices have come back and lie together again.
    EXPECT_EQ(pool.allocate(pool.capacity() - 1).index(), 1u);
}

}  // namespace
}  // namespace Zarn
