/// The order in which the builders' kernels run, and how many threads each gets.
#include "tests/raytracing/launches.h"

#include "tests/raytracing/built_scene.h"

namespace Zarn {
namespace {

class BuilderLaunches : public BuiltScenes {
protected:
    // Each call records into a command buffer of its own that the test does not commit. What
    // launchesOf() reads from it is the whole result, so structures may be used here that were
    // never built.
    template <class Encode>
    std::string launches(Encode encode) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->accelerationStructureCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        return launchesOf(*buffer);
    }
    Structure newStructure(TLQAccelerationStructureDescriptor& descriptor) {
        return device->newAccelerationStructureWithSize(
            device->accelerationStructureSizesWithDescriptor(&descriptor)
                .accelerationStructureSize);
    }
    // Encodes all the builds into one encoder, without anything between them, which gives the
    // builder the chance to merge their launches. Sizes are asked for each descriptor separately,
    // and no two builds are given the same scratch buffer.
    std::string buildLaunches(const std::vector<TLQAccelerationStructureDescriptor*>& builds) {
        return launches([&](_TLQAccelerationStructureCommandEncoder& encoder) {
            for (auto* const descriptor : builds) {
                const auto sizes = device->accelerationStructureSizesWithDescriptor(descriptor);
                const auto scratch = device->newBufferWithLength(sizes.buildScratchBufferSize, 0);
                encoder.buildAccelerationStructure(newStructure(*descriptor).get(), descriptor,
                                                   scratch.get(), 0);
            }
        });
    }
};
// The expected lists name kernels by number and hold for this one parameter.
INSTANTIATE_TEST_SUITE_P(ForTheLatest, BuilderLaunches, testing::Values(5));

std::string repeated(const std::string& text, int count) {
    std::string all;
    for (int i = 0; i < count; ++i) all += text;
    return all;
}
/// Their sizes are only known on the GPU.
std::string fromMemory(std::initializer_list<int> kernels) {
    // For {76, 76} this gives the line "76 from memory" twice. The order of the list is the order
    // of the launches.
    std::string text;
    for (const auto kernel : kernels) text += std::to_string(kernel) + " from memory\n";
    return text;
}

TEST_P(BuilderLaunches, OfBuildsFromTheLeaves) {
    Shapes few(device, 1), many(device, 2);
    few.addBoxes(100);
    many.addTriangles(20000, false);
    // A single build starts with kernel 69. Two of them start with one launch of kernel 72 over
    // twice the threads, 1024 instead of 512, and then still have a launch of kernel 76 each.
    EXPECT_EQ(buildLaunches({few.descriptor.get()}), "69 512x1x1 by 512x1x1\n" + fromMemory({76}));
    // Builds that count as widely are launched together.
    EXPECT_EQ(buildLaunches({few.descriptor.get(), few.descriptor.get()}),
              "72 1024x1x1 by 512x1x1\n" + fromMemory({76, 76}));
    // The grids are whole threadgroups: 20000 triangles need 79 groups of 256, which is 20224
    // threads, and 20 groups of 1024, which is 20480. The four kernels 86, 88, 90 and 89 run
    // eleven times, first after kernel 92 and then ten times after kernel 87.
    EXPECT_EQ(buildLaunches({many.descriptor.get()}),
              "77 640x1x1 by 32x1x1\n79 20224x1x1 by 256x1x1\n91 20480x1x1 by 1024x1x1\n" +
                  fromMemory({92, 86, 88, 90, 89}) +
                  repeated(fromMemory({87, 86, 88, 90, 89}), 10) +
                  fromMemory({95, 94, 78, 70, 85, 76, 75}));
}

/// Five curves: a tree that is written level by level.
TEST_P(BuilderLaunches, OfBuildsFromTheRoot) {
    // Five segments of four control points each make the 20 points, so no two curves share one.
    const auto curves = platform::make<TLQAccelerationStructureCurveGeometryDescriptor>();
    curves->segmentCount = 5;
    curves->controlPointCount = 20;
    curves->segmentControlPointCount = 4;
    curves->controlPointBuffers.emplace_back().buffer = device->newBufferWithLength(1000, 0);
    curves->radiusBuffers = curves->controlPointBuffers;
    TLQPrimitiveAccelerationStructureDescriptor descriptor;
    descriptor.geometryDescriptors = {curves};
    // Here each launch whose size comes from memory directly follows a launch of kernel 131 with a
    // single thread.
    const auto counted = [](int kernel) { return "131 1x1x1 by 1x1x1\n" + fromMemory({kernel}); };
    const std::string sums = repeated("179 1024x1x1 by 1024x1x1\n", 2);
    EXPECT_EQ(buildLaunches({&descriptor}),
              "129 32x1x1 by 1024x1x1\n152 24x1x1 by 32x1x1\n158 32x1x1 by 32x1x1\n"
              "163 32x1x1 by 32x1x1\n151 64x1x1 by 64x1x1\n" +
                  repeated(fromMemory({140, 168}), 4 * 3) + fromMemory({166}) +
                  "23 1x1x1 by 1x1x1\n" +
                  repeated(counted(24) + sums + counted(26) + "27 1x1x1 by 1x1x1\n", 4) +
                  "127 20x1x1 by 32x1x1\n" + counted(8) + counted(0) +
                  "126 1x1x1 by 32x1x1\n182 1x1x1 by 1x1x1\n");
}

/// Who waits for dispatches need not wait for trees.
TEST_P(BuilderLaunches, AreAStageOfTheirOwn) {
    Shapes shapes(device, 4);
    shapes.addBoxes(100);
    // Neither structure is ever built. The test looks at the record of the encoded copy and does
    // not run it.
    const auto tree = newStructure(*shapes.descriptor), copy = newStructure(*shapes.descriptor);
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->accelerationStructureCommandEncoder();
    encoder->copyAccelerationStructure(tree.get(), copy.get());
    encoder->endEncoding();
    buffer->commitEncoder();
    const auto& storage = *buffer->commandBufferStorage();
    ZarnStreamHardwareCommandRec record;
    // The record lies directly behind the header of the first segment's command. It is copied out
    // because the storage is plain bytes, which need not be aligned for it.
    std::memcpy(
        &record,
        storage.kernelCommands.data() + storage.segments.at(0).start + sizeof(KernelCommandHeader),
        sizeof record);
    EXPECT_EQ(record.workKindA, std::uint32_t(WorkStage::accelerationStructure));
}

TEST_P(BuilderLaunches, OfWhatFollows) {
    Shapes shapes(device, 3);
    shapes.addBoxes(100);
    const auto from = newStructure(*shapes.descriptor), to = newStructure(*shapes.descriptor);
    const auto buffer = device->newBufferWithLength(10000, 0);
    using Encoder = _TLQAccelerationStructureCommandEncoder;
    // Each entry pairs what is encoded with the launches that it must give. launches() opens a new
    // command buffer for each, so no entry depends on those before it.
    const struct {
        std::function<void(Encoder&)> encode;
        const char* launches;
    } cases[] = {
        {[&](Encoder& encoder) { encoder.copyAccelerationStructure(from.get(), to.get()); },
         "131 1x1x1 by 1x1x1\n123 from memory\n"},
        {[&](Encoder& encoder) {
             // Two commands share this encoder, so the expected text lists the launches of both,
             // one after the other.
             encoder.copyAndCompactAccelerationStructure(from.get(), to.get());
             encoder.writeCompactedAccelerationStructureSize(to.get(), buffer.get(), 0);
         },
         "58 256x1x1 by 256x1x1\n57 from memory\n59 1x1x1 by 1x1x1\n"},
        {[&](Encoder& encoder) {
             encoder.serializePrimitiveAccelerationStructure(from.get(), buffer.get(), 0);
         },
         "174 1x1x1 by 1x1x1\n131 1x1x1 by 1x1x1\n123 from memory\n177 1x1x1 by 1x1x1\n"},
        {[&](Encoder& encoder) {
             encoder.deserializePrimitiveAccelerationStructure(from.get(), buffer.get(), 0);
         },
         "131 1x1x1 by 1x1x1\n121 from memory\n"},
        {[&](Encoder& encoder) {
             encoder.refitAccelerationStructure(from.get(), shapes.descriptor.get(), nullptr,
                                                nullptr, 0);
         },
         "96 1x1x1 by 1x1x1\n98 from memory\n"},
    };
    for (const auto& [encode, expected] : cases) EXPECT_EQ(launches(encode), expected);
}

}  // namespace
}  // namespace Zarn
