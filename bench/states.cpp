/// Asking for a sampler that exists already, as applications do for every material: all threads for
/// the same one, or each for one of its own.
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
BENCHMARK(existingSampler)->ArgName("own")->Arg(0)->Arg(1)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
