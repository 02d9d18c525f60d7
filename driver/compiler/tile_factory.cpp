/// Tile pipelines: the program of their function, linked to what the description adds.
#include "driver/compiler/framebuffer_compiler_config.h"
#include "driver/compiler/function_pipeline.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

namespace Zarn {
namespace {

using TileRequest = FunctionRequest<TLQTileRenderPipelineDescriptor>;

// Prepares the compile without running it. The key says which variant of the function fits, and
// `build` makes one from a compiler image; StageCompile holds both until they are needed.
std::shared_ptr<TileCompile> newCompile(const TileRequest& request) {
    const auto& descriptor = *request.descriptor;
    auto& device = *request.pipeline.device;
    // The draw buffers become part of the key, so pipelines that share a function but whose draw
    // buffers do not look alike get variants of their own.
    const auto drawBuffers =
        FramebufferCompilerConfig::initialize(descriptor).buildDrawBufferState().state;
    auto key = UserProgramKeyFactory(*device.impl(), request.pipeline.options)
                   .CreateTileProgramKey(descriptor, drawBuffers,
                                         {nullptr, !request.stage.libraries.empty()});
    const TileProgramVariant::Request variant{
        .program = {.label = request.stage.label,
                    .layouts = argumentLayouts(*request.stage.function)},
        .maxTotalThreadsPerThreadgroup = std::uint32_t(descriptor.maxTotalThreadsPerThreadgroup)};
    // May run after this function has returned, so `variant`, a local, is copied in. `device` can
    // be a reference because the request that the compile keeps holds a Ref to it.
    auto build = [&device, variant](const auto& image) {
        auto result = TileProgramVariant::make(*device.impl(), image, variant);
        // `result` is null when the image breaks its own structure, hence the check before its
        // telemetry is read.
        if (result && result->telemetry) device.telemetry().use(TelemetryFeature::SimdgroupMatrix);
        return result;
    };
    return std::make_shared<TileCompile>(request.stageRequest(), request.stage.program->tile,
                                         std::move(key), std::move(build));
}

/// None without data of the compiler, or when nobody asked for any.
Ref<TLQRenderPipelineReflection> newReflection(const TileRequest& request,
                                               const TileCompile& compile,
                                               ZarnFenworFamilyRenderPipeline& pipeline) {
    const auto options = request.pipeline.options;
    // Leaves before the reports are taken, so without options `tileReports` stays as it was.
    if (options == 0) return nullptr;
    const auto& stage = pipeline.impl().tile;
    const auto used = stage.linked.used.newFilteredLinkedDynamicLibraries(request.stage.libraries);
    // Stored in the pipeline first, because `data` refers into it. The reports also stay there
    // when they hold no data and no reflection is made.
    pipeline.tileReports = compile.reports(used);
    const auto& data = pipeline.tileReports.reflectionData;
    if (!data) return nullptr;
    auto reflection = platform::make<TLQRenderPipelineReflection>();
    reflection->tile = {data, used};
    reflection->device = request.pipeline.device;
    // The two lowest bits are set whatever was asked for: options of 4 are recorded as 7.
    reflection->options = options | basicReflection;
    if (options & TLQPipelineOptionPerformanceStatistics) {
        reflection->performanceStatistics = createPerformanceStatisticsDictionary(
            *stage.variant, "TileBufferPrefetch", compile.statistics);
    }
    if (options & TLQPipelineOptionConstantSamplers) {
        reflection->constantSamplers = stage.variant->constantSamplers();
    }
    return reflection;
}

// Links a compiled variant and wraps it in a pipeline. Either path calls the handler once, with an
// error alone or with the pipeline and its reflection, which may be null without being an error.
void finish(const TileRequest& request, TileCompile& compile,
            const std::shared_ptr<const TileProgramVariant>& variant,
            const TLQReflectedRenderPipelineHandler& handler) {
    std::string error;
    PipelineStage<TileProgramVariant> stage{variant};
    if (!stage.link(request.stage.linkage, request.pipeline.device, error)) {
        // A link can fail without giving a reason; the application still gets a text.
        if (error.empty()) error = "Internal error during tile pipeline creation";
        return handler(nullptr, nullptr, pipelineError(error));
    }
    RenderPipelineSettings settings;
    settings.sampleCount =
        FramebufferCompilerConfig::initialize(*request.descriptor).rasterSampleCount;
    auto pipeline = platform::make<ZarnFenworFamilyRenderPipeline>();
    // `stage` is moved away here. From now on it is reached through the pipeline's impl(), as
    // newReflection does.
    pipeline->initWithDevice(
        request.pipeline.device.get(), request.descriptor->label,
        std::make_unique<RenderPipeline>(RenderPipelineStages{.tile = std::move(stage)}, settings));
    pipeline->functions = {request.stage.function->original(*request.pipeline.device)};
    pipeline->emitLabel(false);
    compile.tellCompileTimes(variant->statistics, !request.pipeline.async);  // somebody waits
    // Has to follow initWithDevice, since newReflection reads the linked stage out of the pipeline
    // and writes the reports back into it.
    pipeline->reflection = newReflection(request, compile, *pipeline);
    handler(pipeline, pipeline->reflection, nullptr);
}

// What sets tile pipelines apart for the shared create and addToArchive: where the descriptor has
// its function, how to set up the compile, and what to do with the variant.
constexpr FunctionPipelineKind<TLQTileRenderPipelineDescriptor, TileCompile,
                               TLQReflectedRenderPipelineHandler>
    tilePipelines{&TLQTileRenderPipelineDescriptor::tileFunction, newCompile, finish};

}  // namespace

void UserCommonShaderFactory::createTileRenderPipeline(TLQTileRenderPipelineDescriptor* descriptor,
                                                       std::uint64_t options, bool async,
                                                       TLQReflectedRenderPipelineHandler handler,
                                                       const CompileClient& client) {
    create(tilePipelines, descriptor, newRequest(options, async, client), std::move(handler));
}

bool UserCommonShaderFactory::addTileRenderPipelineFunctionsToArchive(
    TLQTileRenderPipelineDescriptor* descriptor, std::uint64_t options, _TLQBinaryArchive* archive,
    Ref<TLQError>* error) {
    // Not asynchronous, as the result goes back through the return value and `error` instead of a
    // handler. The archive travels in the request's client.
    return addToArchive(tilePipelines, descriptor,
                        PipelineRequest{&_device, options, false, {.destinationArchive = archive}},
                        error);
}

}  // namespace Zarn
