/// What it costs to make a small buffer and let it go again, by one thread and by several that
/// share a device; next to an allocation of the C library.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "platform/gantrel/device.h"
#include "tests/platform/hand_written.h"

namespace {

GantrelTellanDevice& device() {
    static const auto device = platform::plainDevice();
    return *device;
}

void makeSmallBuffer(benchmark::State& state) {
    const auto length = std::uint64_t(state.range(0));
    for (auto _ : state) {
        std::uint16_t heap, index;
        std::uint64_t offset;
        const auto primary =
            device().allocBufferSubDataWithLength(length, 0, 256, heap, index, offset);
        const auto buffer = platform::make<GantrelTellanBuffer>();
        buffer->initWithPrimaryBuffer(primary.get(), heap, index, offset, length, {}, 0);
        benchmark::DoNotOptimize(buffer->contents());
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(makeSmallBuffer)->Arg(256)->Arg(4096)->ThreadRange(1, 8)->UseRealTime();

void allocateZeroedMemory(benchmark::State& state) {
    const auto length = std::size_t(state.range(0));
    for (auto _ : state) {
        void* memory = std::calloc(1, length);
        benchmark::DoNotOptimize(memory);
        std::free(memory);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(allocateZeroedMemory)->Arg(256)->Arg(4096)->ThreadRange(1, 8)->UseRealTime();

}  // namespace
