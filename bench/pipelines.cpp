// Making pipelines of functions that are compiled already: what is left is the driver's own work.
#include <benchmark/benchmark.h>

#include "platform/gantrel/compiler.h"
#include "tests/device/new_device.h"

namespace {

// Times the making of a render pipeline in three ways: from a descriptor that holds its functions,
// through the compiler from one that names them, and by specializing a pipeline whose color format
// was left open. Each benchmark builds its own Shapes, makes the pipeline once before the loop,
// and then repeats the same request.
struct Shapes {
    Ref<ZarnFenworDevice> device = newDevice();
    Ref<TLQLibrary> library = TLQLibrary::describe(
        device, {{.name = "place", .type = TLQFunctionTypeVertex, .buffers = {0, 1}},
                 {.name = "shade", .type = TLQFunctionTypeFragment, .writesColor = true}});
    Ref<_TLQ4Compiler> compiler = device->newCompilerWithDescriptor(nullptr);
    Ref<TLQRenderPipelineDescriptor> classic = platform::make<TLQRenderPipelineDescriptor>();
    Ref<TLQ4RenderPipelineDescriptor> next = platform::make<TLQ4RenderPipelineDescriptor>();

    // Both descriptors get the same two functions and the same color format, so the first two
    // benchmarks ask for equal pipelines.
    explicit Shapes(std::uint64_t format = TLQPixelFormatRGBA8) {
        classic->vertexFunction = library->newFunctionWithName("place");
        classic->fragmentFunction = library->newFunctionWithName("shade");
        classic->colorAttachments[0].pixelFormat = format;
        next->vertexFunctionDescriptor = named("place");
        next->fragmentFunctionDescriptor = named("shade");
        next->colorAttachments[0].pixelFormat = format;
    }
    // The descriptor carries the library and a name; the function is not looked up here.
    Ref<TLQ4FunctionDescriptor> named(const char* name) const {
        auto function = platform::make<TLQ4LibraryFunctionDescriptor>();
        function->library = library;
        function->name = name;
        return function;
    }
};

void classicPipeline(benchmark::State& state) {
    Shapes shapes;
    // Nothing reads this pipeline, but it must stay: it moves the first creation out of the timed
    // loop and is held until the loop ends.
    const auto compiled = shapes.device->newRenderPipelineStateWithDescriptor(shapes.classic.get());
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            shapes.device->newRenderPipelineStateWithDescriptor(shapes.classic.get()));
    }
}
BENCHMARK(classicPipeline);

/// Names its functions instead of holding them.
void version4Pipeline(benchmark::State& state) {
    Shapes shapes;
    const auto compiled =
        shapes.compiler->newRenderPipelineStateWithDescriptor(shapes.next.get(), nullptr);
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            shapes.compiler->newRenderPipelineStateWithDescriptor(shapes.next.get(), nullptr));
    }
}
BENCHMARK(version4Pipeline);

void specialization(benchmark::State& state) {
    Shapes shapes(TLQPixelFormatUnspecialized);
    const auto open = shapes.device->newRenderPipelineStateWithDescriptor(shapes.classic.get());
    // Both descriptors began with the unspecialized format. Only this one changes, after the open
    // pipeline was made, so specialization has a format to fill in.
    shapes.next->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    const auto specialize = [&] {
        return shapes.compiler->newRenderPipelineStateBySpecializationWithDescriptor(
            shapes.next.get(), open.get());
    };
    // This order matters: a null open pipeline never reaches specialize. The trial call also does
    // the first specialization before timing starts.
    if (!open || !specialize()) return state.SkipWithError("there is no pipeline");
    for (auto _ : state) benchmark::DoNotOptimize(specialize());
}
BENCHMARK(specialization);

}  // namespace
