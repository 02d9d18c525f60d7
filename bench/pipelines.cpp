// Pipelines: what it costs to make one of functions that were never compiled before.
#include <benchmark/benchmark.h>

#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"

namespace {

const platform::FunctionDescription function{.name = "blur",
                                             .buffers = {0, 1, 2, 3},
                                             .textures = {0, 1},
                                             .writtenTextures = {2},
                                             .samplers = {0},
                                             .values = {{.kind = 111}}};

Ref<_TLQFunction> newFunction(const Ref<ZarnFenworDevice>& device, std::uint64_t type) {
    auto description = function;
    description.type = type;
    return TLQLibrary::describe(device, {description})->newFunctionWithName(description.name);
}

void makeComputePipeline(benchmark::State& state) {
    const auto device = newDevice();
    for (auto _ : state) {
        const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction = newFunction(device, TLQFunctionTypeKernel);
        benchmark::DoNotOptimize(device->newComputePipelineStateWithDescriptor(descriptor.get()));
    }
}
BENCHMARK(makeComputePipeline);

void makeRenderPipeline(benchmark::State& state) {
    const auto device = newDevice();
    for (auto _ : state) {
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = newFunction(device, TLQFunctionTypeVertex);
        descriptor->fragmentFunction = newFunction(device, TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = 70;  // four bytes
        benchmark::DoNotOptimize(device->newRenderPipelineStateWithDescriptor(descriptor.get()));
    }
}
BENCHMARK(makeRenderPipeline);

}  // namespace
