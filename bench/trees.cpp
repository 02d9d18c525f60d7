/// Trees for the GPU's own traversal: what a build costs on this host, where a closure does the
/// work of the kernels, and what encoding one costs, which is the driver's part.
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>

#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/command_queue.h"
#include "platform/runtime/settings.h"
#include "tests/device/new_device.h"

namespace {

// Goes into the preference that a scene sets around the making of its device.
constexpr std::int64_t latestGeneration = 5;

// What a build needs is made once, outside the measured loops, so that an iteration pays for
// encoding and, in `buildTree`, for running.
struct Scene {
    explicit Scene(std::uint32_t triangles) {
        auto& preference = platform::settings().preferences[{"Tellan", "riaBvhGenOverride"}];
        preference = platform::Value(latestGeneration);
        device = newDevice();
        // The entry lives in the settings, not in the scene, so it is emptied once the device
        // exists.
        preference = {};

        std::vector<float> points(9ull * triangles);
        std::mt19937 random(1);
        std::uniform_real_distribution place(-100.0f, 100.0f), size(0.0f, 1.0f);
        for (std::size_t i = 0; i < points.size(); i += 9) {
            const float middle[] = {place(random), place(random), place(random)};
            // Nine floats are three corners, and j % 3 is the axis. A corner lies at most 1 from
            // `middle` on each axis, which keeps the triangles small in a space 200 wide.
            for (std::size_t j = 0; j < 9; ++j) points[i + j] = middle[j % 3] + size(random);
        }
        const auto vertices = device->newBufferWithLength(points.size() * sizeof(float), 0);
        std::memcpy(vertices->contents(), points.data(), points.size() * sizeof(float));
        const auto geometry = platform::make<TLQAccelerationStructureTriangleGeometryDescriptor>();
        geometry->triangleCount = triangles;
        geometry->vertexBuffers.emplace_back().buffer = vertices;
        descriptor.geometryDescriptors = {geometry};
        const auto sizes = device->accelerationStructureSizesWithDescriptor(&descriptor);
        structure = device->newAccelerationStructureWithSize(sizes.accelerationStructureSize);
        scratch = device->newBufferWithLength(sizes.buildScratchBufferSize, 0);
        queue = device->newCommandQueue();
    }

    Ref<GantrelTellanCommandBuffer> encode() const {
        auto buffer = queue->commandBuffer();
        const auto encoder = buffer->accelerationStructureCommandEncoder();
        // Each call builds into the same structure with the same scratch memory. `buildTree` waits
        // for one build before it encodes the next.
        encoder->buildAccelerationStructure(structure.get(), &descriptor, scratch.get(), 0);
        encoder->endEncoding();
        return buffer;
    }

    Ref<ZarnFenworDevice> device;
    // Lets the const `encode()` pass a pointer to it that is not const.
    mutable TLQPrimitiveAccelerationStructureDescriptor descriptor;
    Ref<GantrelTellanAccelerationStructure> structure;
    Ref<GantrelTellanBuffer> scratch;
    Ref<GantrelTellanCommandQueue> queue;
};

void buildTree(benchmark::State& state) {
    const Scene scene(std::uint32_t(state.range(0)));
    for (auto _ : state) {
        const auto buffer = scene.encode();
        buffer->commit();
        buffer->waitUntilCompleted();
        if (buffer->error()) state.SkipWithError("no tree");
    }
    // Items are triangles here, but builds in `encodeBuild`.
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
// Wall-clock time counts, since the CPU time of this thread would leave out what it spends waiting
// for completion.
BENCHMARK(buildTree)->Arg(1000)->Arg(100000)->UseRealTime();

/// A small tree takes a few launches, one that grows in partitions more than a hundred.
void encodeBuild(benchmark::State& state) {
    const Scene scene(std::uint32_t(state.range(0)));
    // Nothing is committed, so no build runs.
    for (auto _ : state) benchmark::DoNotOptimize(scene.encode());
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(encodeBuild)->Arg(1000)->Arg(100000);

}  // namespace
