/// What an application pays for small buffers, from one thread and from several that share a
/// device; next to an allocation of the C library.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

#include "driver/device/fenwor_device.h"
#include "platform/runtime/bundle.h"

namespace {

GantrelTellanDevice& device() {
    static const auto device = TLQCreateDevice("");
    return *device;
}

void makeBuffer(benchmark::State& state) {
    auto& gpu = device();
    const auto length = std::uint64_t(state.range(0));
    for (auto _ : state) benchmark::DoNotOptimize(gpu.newBufferWithLength(length, 0));
    state.SetItemsProcessed(state.iterations());
}

/// An application has many buffers at a time.
void makeThousandBuffers(benchmark::State& state) {
    auto& gpu = device();
    const auto length = std::uint64_t(state.range(0));
    std::vector<Ref<GantrelTellanBuffer>> buffers(1000);
    for (auto _ : state) {
        for (auto& buffer : buffers) buffer = gpu.newBufferWithLength(length, 0);
    }
    state.SetItemsProcessed(state.iterations() * std::int64_t(buffers.size()));
}

void allocateZeroedMemory(benchmark::State& state) {
    const auto length = std::size_t(state.range(0));
    for (auto _ : state) {
        void* memory = std::calloc(1, length);
        benchmark::DoNotOptimize(memory);
        std::free(memory);
    }
    state.SetItemsProcessed(state.iterations());
}

#define SIZES_AND_THREADS ->Arg(100)->Arg(4096)->Threads(1)->Threads(8)->UseRealTime()
BENCHMARK(makeBuffer) SIZES_AND_THREADS;
BENCHMARK(makeThousandBuffers) SIZES_AND_THREADS;
BENCHMARK(allocateZeroedMemory) SIZES_AND_THREADS;

}  // namespace
