/// Asking for states that exist already, as applications do for every material: all threads for the
/// same one, or each for one of its own. And what a small texture costs.
#include <benchmark/benchmark.h>

#include "platform/tellan/tlq_descriptors.h"
#include "tests/device/new_device.h"

namespace {

ZarnFenworDevice& device() {
    static const auto device = newDevice();
    return *device;
}

void existingSampler(benchmark::State& state) {
    const auto descriptor = platform::make<TLQSamplerDescriptor>();
    descriptor->maxAnisotropy = state.range(0) ? std::uint64_t(state.thread_index()) + 1 : 1;
    const auto sampler = device().newSamplerStateWithDescriptor(descriptor.get());
    for (auto _ : state) {
        benchmark::DoNotOptimize(device().newSamplerStateWithDescriptor(descriptor.get()));
    }
}

void existingDepthState(benchmark::State& state) {
    const auto descriptor = platform::make<TLQDepthStencilDescriptor>();
    descriptor->label = std::to_string(state.range(0) ? state.thread_index() : 0);
    const auto depthState = device().newDepthStencilStateWithDescriptor(descriptor.get());
    for (auto _ : state) {
        benchmark::DoNotOptimize(device().newDepthStencilStateWithDescriptor(descriptor.get()));
    }
}

#define SHARED_OR_OWN ->ArgName("own")->Arg(0)->Arg(1)->Threads(1)->Threads(8)->UseRealTime()
BENCHMARK(existingSampler) SHARED_OR_OWN;
BENCHMARK(existingDepthState) SHARED_OR_OWN;

void smallTexture(benchmark::State& state) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = 70;
    descriptor->width = descriptor->height = 16;
    for (auto _ : state) {
        benchmark::DoNotOptimize(device().newTextureWithDescriptor(descriptor.get()));
    }
}
BENCHMARK(smallTexture)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
