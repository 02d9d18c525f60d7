/// Asking for states that exist already, as applications do for every material: all threads for the
/// same one, or each for one of its own. And what small textures cost: with memory of their own, as
/// views and in a heap.
#include <benchmark/benchmark.h>

#include "platform/tellan/tlq_descriptors.h"
#include "tests/device/new_device.h"

namespace {

// Times requests for sampler and depth states while an equal state is held, and the creation of
// small textures on their own, as views and in a heap. All benchmarks and their threads go through
// the one device made here at the first call. Objects made inside the loops are dropped at once,
// so their release is part of each time.
ZarnFenworDevice& device() {
    static const auto device = newDevice();
    return *device;
}

void existingSampler(benchmark::State& state) {
    const auto descriptor = platform::make<TLQSamplerDescriptor>();
    // With own set, eight threads ask for the values 1 to 8; otherwise all ask for 1.
    descriptor->maxAnisotropy = state.range(0) ? std::uint64_t(state.thread_index()) + 1 : 1;
    // Held through the loop so that the state stays alive between requests, each of which drops
    // its own reference at once.
    const auto sampler = device().newSamplerStateWithDescriptor(descriptor.get());
    for (auto _ : state) {
        benchmark::DoNotOptimize(device().newSamplerStateWithDescriptor(descriptor.get()));
    }
}

void existingDepthState(benchmark::State& state) {
    const auto descriptor = platform::make<TLQDepthStencilDescriptor>();
    // The label is all that tells the threads' descriptors apart, "0" to "7" with eight threads.
    descriptor->label = std::to_string(state.range(0) ? state.thread_index() : 0);
    const auto depthState = device().newDepthStencilStateWithDescriptor(descriptor.get());
    for (auto _ : state) {
        benchmark::DoNotOptimize(device().newDepthStencilStateWithDescriptor(descriptor.get()));
    }
}

// Gives four rows for each benchmark. With one thread both settings of own describe the same
// state, since the thread index is 0.
#define SHARED_OR_OWN ->ArgName("own")->Arg(0)->Arg(1)->Threads(1)->Threads(8)->UseRealTime()
BENCHMARK(existingSampler) SHARED_OR_OWN;
BENCHMARK(existingDepthState) SHARED_OR_OWN;

Ref<TLQTextureDescriptor> describeTexture(std::uint64_t side, std::uint64_t storageMode) {
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = descriptor->height = side;
    descriptor->resourceOptions = TLQResourceOptionsWithStorageMode(0, storageMode);
    return descriptor;
}

void smallTexture(benchmark::State& state) {
    const auto descriptor =
        describeTexture(std::uint64_t(state.range(0)), std::uint64_t(state.range(1)));
    for (auto _ : state) {
        benchmark::DoNotOptimize(device().newTextureWithDescriptor(descriptor.get()));
    }
}

/// All threads look at the same texture.
void textureView(benchmark::State& state) {
    // The first thread to arrive makes the texture and the others wait for it. The temporary
    // descriptor lives until the end of this statement, long enough for the call.
    static const auto texture =
        device().newTextureWithDescriptor(describeTexture(64, TLQStorageModeShared).get());
    for (auto _ : state)
        benchmark::DoNotOptimize(texture->newTextureViewWithPixelFormat(TLQPixelFormatRGBA8));
}

/// All threads fill the same heap.
void textureInHeap(benchmark::State& state) {
    static const auto heap = [] {
        const auto descriptor = platform::make<TLQHeapDescriptor>();
        // 16 MiB is ample: a texture of 64 by 64 with 4 bytes per pixel has 16 KiB of pixels, and
        // each thread holds one at a time.
        descriptor->size = 16 << 20;
        return device().newHeapWithDescriptor(descriptor.get());
    }();
    // The mode is taken from the heap, so that the textures agree with the memory they are placed
    // in.
    const auto descriptor = describeTexture(64, heap->storageMode());
    for (auto _ : state) {
        benchmark::DoNotOptimize(heap->newTextureWithDescriptor(descriptor.get()));
    }
}

#define ONE_AND_EIGHT ->Threads(1)->Threads(8)->UseRealTime()
BENCHMARK(smallTexture)
    ->ArgNames({"side", "storage"})
    ->ArgsProduct({{16, 64}, {TLQStorageModeShared, TLQStorageModePrivate}}) ONE_AND_EIGHT;
BENCHMARK(textureView) ONE_AND_EIGHT;
BENCHMARK(textureInHeap) ONE_AND_EIGHT;

}  // namespace
