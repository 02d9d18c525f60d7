/// What an application pays for small resources, from one thread and from eight.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "driver/device/fenwor_device.h"
#include "platform/runtime/bundle.h"

namespace {

GantrelTellanDevice& device() {
    static const auto device = TLQCreateDevice("");
    return *device;
}

void createSmallBuffer(benchmark::State& state) {
    auto& gpu = device();
    for (auto _ : state) benchmark::DoNotOptimize(gpu.newBufferWithLength(100, 0));
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(createSmallBuffer)->Threads(1)->Threads(8)->UseRealTime();

/// An application has many buffers at a time.
void createThousandSmallBuffers(benchmark::State& state) {
    auto& gpu = device();
    std::vector<Ref<GantrelTellanBuffer>> buffers(1000);
    for (auto _ : state) {
        for (auto& buffer : buffers) buffer = gpu.newBufferWithLength(100, 0);
    }
    state.SetItemsProcessed(state.iterations() * std::int64_t(buffers.size()));
}
BENCHMARK(createThousandSmallBuffers)->Threads(1)->Threads(8)->UseRealTime();

void allocateHostMemory(benchmark::State& state) {
    for (auto _ : state) {
        auto* memory = std::calloc(1, 400);  // as large as such a buffer with its object
        benchmark::DoNotOptimize(memory);
        std::free(memory);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(allocateHostMemory)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
