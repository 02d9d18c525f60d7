/// Render pipelines: their functions are compiled one after the other, because each has to fit the
/// one before, and then linked to what the description adds.
#include <algorithm>
#include <atomic>
#include <functional>
#include <optional>

#include "driver/compiler/framebuffer_compiler_config.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/compiler/stage_compile.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

namespace Zarn {

struct RenderRequest {
    PipelineRequest pipeline;
    Ref<TLQRenderPipelineDescriptor> descriptor;
    struct Stage {
        Ref<_TLQFunction> function;  ///< a pipeline may do without one for fragments
        std::vector<Ref<_TLQDynamicLibrary>> libraries = {};
    };
    Stage vertex, fragment;
    Ref<ZarnFenworFamilyVertexProgram> vertexProgram = {};
    Ref<ZarnFenworFamilyComputeOrFragmentOrTileProgram> fragmentProgram = {};
};

namespace {

// ---- What the environment changes

/// The requests that an override is for, by their number.
struct RequestWindow {
    RequestWindow(const char* minimum, const char* maximum) {
        std::uint64_t value;
        if (findEnvVarNum(minimum, value)) first = value;
        if (findEnvVarNum(maximum, value)) end = value;
    }
    std::uint32_t limit(std::uint32_t setting, std::uint64_t request) const {
        return request >= first && request < end ? setting : 0;
    }
    std::uint64_t first = 0, end = ~0ull;
};

UserProgramKeyFactory::FragmentOverrides nextOverrides(const Device::CompilerOverrides& device) {
    static const RequestWindow stateless("CORVIC_MIN_STATELESS_PSO_OVERRIDE",
                                         "CORVIC_MAX_STATELESS_PSO_OVERRIDE");
    static const RequestWindow lateBound("CORVIC_MIN_LBRT_OVERRIDE", "CORVIC_MAX_LBRT_OVERRIDE");
    static const RequestWindow strategy("CORVIC_MIN_PRID_STRATEGY_OVERRIDE",
                                        "CORVIC_MAX_PRID_STRATEGY_OVERRIDE");
    static std::atomic<std::uint64_t> requests{0};
    const auto request = requests++;
    return {stateless.limit(device.statelessPipelines, request),
            lateBound.limit(device.renderTargetSwitch, request),
            strategy.limit(device.renderTargetMode, request)};
}

// ---- Compiling

StageVaryings varyingsOf(const VertexProgramVariant& variant) {
    return {variant.varyings.first, variant.varyings.second};
}
StageVaryings varyingsOf(const FragmentProgramVariant& variant) {
    return {variant.varyings.first, variant.varyings.second, variant.varyings.flag};
}

/// The compiles of one pipeline. Each step begins when the one before has its answer.
class RenderCompile : public std::enable_shared_from_this<RenderCompile> {
public:
    /// Called once. Without an error there is a variant for each function.
    using Done = std::function<void(const RenderCompile&, const Ref<TLQError>&)>;

    RenderCompile(RenderRequest asked, Done done)
        : request(std::move(asked)),
          _done(std::move(done)),
          _device(*request.pipeline.device->impl()),
          _keys(_device, request.pipeline.options) {}

    void start() {
        if (!request.fragment.function) return compileVertices();
        if (_device.options.get<DeviceOptions::FlatVaryingAnalysis>()) return analyseVertices();
        compileFragments({});
    }

    const RenderRequest request;
    std::shared_ptr<VertexCompile> vertexCompile;
    std::shared_ptr<FragmentCompile> fragmentCompile;  ///< none without a function
    std::shared_ptr<const VertexProgramVariant> vertex;
    std::shared_ptr<const FragmentProgramVariant> fragment;

private:
    const TLQRenderPipelineDescriptor& descriptor() const { return *request.descriptor; }
    void analyseVertices();
    void compileFragments(StageVaryings vertexVaryings);
    void compileVertices();

    std::shared_ptr<VertexCompile> newVertexCompile(VertexProgramKey key, bool isAnalysis) const;

    /// Goes on with the variant, or ends with an error.
    template <class Compile>
    void run(Compile& compile, std::function<void(const typename Compile::Outcome&)> next) {
        compile.createProgramVariant(
            [self = shared_from_this(), next = std::move(next)](const auto& outcome) {
                if (outcome.variant) return next(outcome);
                self->_done(*self, compileError(outcome.status, outcome.message));
            });
    }

    const Done _done;
    Device& _device;
    const UserProgramKeyFactory _keys;
    Ref<platform::Object> _archiverId;
};

std::shared_ptr<VertexCompile> RenderCompile::newVertexCompile(VertexProgramKey key,
                                                               bool isAnalysis) const {
    const auto& function = request.vertex.function;
    VertexProgramVariant::Request variant{
        .program = programRequest(*function, descriptor()),
        .passesPrimitiveIdentifier = fragment && fragment->readsPrimitiveIdentifier};
    auto pipeline = request.pipeline;
    if (isAnalysis) {
        pipeline.options = 0;
        pipeline.client.destinationArchive = nullptr;
    }
    return std::make_shared<VertexCompile>(
        StageRequest{.pipeline = std::move(pipeline),
                     .function = function,
                     .program = request.vertexProgram,
                     .descriptor = request.descriptor,
                     .settings = descriptor(),
                     .linked = descriptor().vertex,
                     .descriptorData = descriptor().newSerializedVertexData(),
                     .pipelineScript = descriptor().newPipelineScript(),
                     .archiverId = _archiverId,
                     .isAnalysis = isAnalysis},
        request.vertexProgram->vertex, std::move(key),
        [&device = _device, variant = std::move(variant)](const auto& image) {
            return VertexProgramVariant::make(device, image, variant);
        });
}

/// Learns what the vertex function puts out, for the compiler of the fragment function.
void RenderCompile::analyseVertices() {
    run(*newVertexCompile(_keys.CreateVertexAnalysisKey(descriptor()), true),
        [self = shared_from_this()](const auto& outcome) {
            self->compileFragments(varyingsOf(*outcome.variant));
        });
}

void RenderCompile::compileFragments(StageVaryings vertexVaryings) {
    const auto overrides = nextOverrides(_device.compilerOverrides);
    const auto targets = FramebufferCompilerConfig::initialize(
        SpecializableRenderPipelineState(descriptor()), overrides.statelessPipeline,
        overrides.lateBoundTargets);
    const auto drawBuffers = targets.buildDrawBufferState().state;
    const auto data = descriptor().newSerializedFragmentData();
    auto key = _keys.CreateFragmentProgramKey(descriptor(), drawBuffers,
                                              {data, !request.fragment.libraries.empty()},
                                              std::move(vertexVaryings), overrides);
    const auto& function = request.fragment.function;
    FragmentProgramVariant::Request variant{.program = programRequest(*function, descriptor()),
                                            .drawBuffers = drawBuffers,
                                            .leavesBlendingOpen = key.leavesBlendingOpen()};
    fragmentCompile = std::make_shared<FragmentCompile>(
        StageRequest{.pipeline = request.pipeline,
                     .function = function,
                     .program = request.fragmentProgram,
                     .descriptor = request.descriptor,
                     .settings = descriptor(),
                     .linked = descriptor().fragment,
                     .descriptorData = data,
                     .pipelineScript = descriptor().newPipelineScript()},
        request.fragmentProgram->fragment, std::move(key),
        [&device = _device, variant = std::move(variant)](const auto& image) {
            return FragmentProgramVariant::make(device, image, variant);
        });
    run(*fragmentCompile, [self = shared_from_this()](const auto& outcome) {
        self->fragment = outcome.variant;
        self->_archiverId = outcome.archiverId;
        self->compileVertices();
    });
}

void RenderCompile::compileVertices() {
    auto key = _keys.CreateVertexProgramKey(
        descriptor(), {descriptor().newSerializedVertexData(), !request.vertex.libraries.empty()},
        fragment ? varyingsOf(*fragment) : StageVaryings{},
        fragment && fragment->readsPrimitiveIdentifier);
    vertexCompile = newVertexCompile(std::move(key), false);
    run(*vertexCompile, [self = shared_from_this()](const auto& outcome) {
        self->vertex = outcome.variant;
        self->_done(*self, nullptr);
    });
}

// ---- Linking

/// None when linking fails; `error` may say why.
std::unique_ptr<RenderPipeline> link(const RenderCompile& compile, std::string& error) {
    const auto& request = compile.request;
    const auto& descriptor = *request.descriptor;
    const auto& device = request.pipeline.device;
    RenderPipelineSettings settings(descriptor, *compile.vertex);
    if (device->impl()->compilerOverrides.renderTargetSwitch == 1) {
        settings.targets.mapping = TLQColorAttachmentMappingStateBoundLate;
    }

    PipelineStage<VertexProgramVariant> vertex{compile.vertex};
    auto linkage = ProgramLinkage::make(request.vertex.libraries, descriptor.vertex,
                                        request.vertex.function->relocations);
    if (!linkage || !vertex.link(*std::move(linkage), device, error)) return nullptr;

    PipelineStage<FragmentProgramVariant> fragment{compile.fragment};
    if (fragment.variant) {
        linkage = ProgramLinkage::make(request.fragment.libraries, descriptor.fragment,
                                       request.fragment.function->relocations);
        if (!linkage || !linkage->chooseTargets(*fragment.variant, settings.targets, error) ||
            !fragment.link(*std::move(linkage), device, error)) {
            return nullptr;
        }
    }
    return std::make_unique<RenderPipeline>(std::move(vertex), std::move(fragment), settings);
}

// ---- What is told about a pipeline

std::uint64_t reflectionFlags(const RenderPipeline& pipeline) {
    const auto& vertex = *pipeline.vertex.variant;
    std::uint64_t flags = std::uint64_t(vertex.loadState.needs().spillBytes != 0) << 3 |
                          vertex.outputSelects.get<VertexOutputSelects::Separate>() << 7 |
                          std::uint64_t(bool(vertex.code.dataCommon)) << 9;
    if (const auto& fragment = pipeline.fragment.variant) {
        const auto& facts = fragment->reflection;
        flags |= facts[0] | facts[2] << 1 | facts[3] << 2 | facts[1] << 6 |
                 (fragment->loadState.needs().spillBytes != 0) << 4 |
                 (fragment->hasOpenTargets() || fragment->outputValue != 0) << 5 |
                 bool(fragment->code.dataCommon) << 10;
    }
    return flags;
}

/// What compilers counted and measured, under the key of each stage.
platform::Dictionary performanceStatistics(const RenderCompile& compile) {
    platform::Dictionary statistics;
    const auto add = [&](std::string_view stage, const auto& variant, const auto& stageCompile) {
        if (!variant) return;
        statistics[std::string(stage)] =
            createPerformanceStatisticsDictionary(variant->statistics, stageCompile->statistics);
    };
    add(TLQPipelinePerformanceKeyVertexShader, compile.vertex, compile.vertexCompile);
    add(TLQPipelinePerformanceKeyFragmentShader, compile.fragment, compile.fragmentCompile);
    return statistics;
}

/// Of both programs, each once.
std::vector<std::uint64_t> constantSamplers(const RenderCompile& compile) {
    auto samplers = compile.vertex->constantSamplers();
    if (compile.fragment) {
        for (const auto sampler : compile.fragment->constantSamplers()) samplers.push_back(sampler);
    }
    std::ranges::sort(samplers);
    samplers.erase(std::unique(samplers.begin(), samplers.end()), samplers.end());
    return samplers;
}

/// None without data of the compiler, or when nobody asked for any. The pipeline keeps the data of
/// each stage.
Ref<TLQRenderPipelineReflection> newReflection(const RenderCompile& compile,
                                               ZarnFenworFamilyRenderPipeline& pipeline) {
    const auto& request = compile.request;
    const auto options = request.pipeline.options;
    if (options == 0) return nullptr;
    auto reflection = platform::make<TLQRenderPipelineReflection>();
    const auto report = [](const auto& stageCompile, const auto& libraries, const auto& stage,
                           TLQStageReports& reports, TLQRenderPipelineReflection::Stage& shown) {
        if (!stageCompile) return;
        const auto used = stage.linked.used.newFilteredLinkedDynamicLibraries(libraries);
        reports = stageCompile->reports(used);
        shown = {reports.reflectionData, used};
    };
    report(compile.vertexCompile, request.vertex.libraries, pipeline.impl().vertex,
           pipeline.vertexReports, reflection->vertex);
    report(compile.fragmentCompile, request.fragment.libraries, pipeline.impl().fragment,
           pipeline.fragmentReports, reflection->fragment);
    if (!reflection->vertex.data && !reflection->fragment.data) return nullptr;
    reflection->serializedVertexDescriptor = compile.vertexCompile->request.descriptorData;
    reflection->device = request.pipeline.device;
    reflection->options = options | basicReflection;
    reflection->flags = reflectionFlags(pipeline.impl());
    if (options & TLQPipelineOptionConstantSamplers) {
        reflection->constantSamplers = constantSamplers(compile);
    }
    if (options & TLQPipelineOptionPerformanceStatistics) {
        reflection->performanceStatistics = performanceStatistics(compile);
    }
    return reflection;
}

void tellCompileTimes(const RenderCompile& compile) {
    const auto& pipeline = compile.request.pipeline;
    if (!(pipeline.options & TLQPipelineOptionCompileTimeStatistics)) return;
    platform::Dictionary statistics;
    const auto add = [&](std::string_view stage, const auto& variant, const auto& stageCompile) {
        if (!variant || stageCompile->statistics.empty()) return;
        auto times = stageCompile->statistics;
        addProgramCounts(times, variant->statistics);
        statistics[std::string(stage)] = std::move(times);
    };
    add(TLQPipelinePerformanceKeyVertexShader, compile.vertex, compile.vertexCompile);
    add(TLQPipelinePerformanceKeyFragmentShader, compile.fragment, compile.fragmentCompile);
    if (statistics.empty()) return;
    if (!pipeline.async) {
        statistics[std::string(TLQCompileTimeStatisticsKeyPipelineTotal)] =
            platform::hostTicks() - pipeline.start;
    }
    _TLQAddCompilePipelinePerformanceStatistics(statistics,
                                                TLQCompileTimeStatisticsKeyPipelinesRender);
}

void finish(const RenderCompile& compile, const TLQReflectedRenderPipelineHandler& handler) {
    std::string error;
    const auto& descriptor = *compile.request.descriptor;
    auto implementation = link(compile, error);
    auto pipeline = platform::make<ZarnFenworFamilyRenderPipeline>();
    if (!implementation ||
        !pipeline->initWithDevice(compile.request.pipeline.device.get(), descriptor.label,
                                  std::move(implementation), descriptor.resourceIndex)) {
        if (error.empty()) error = "Internal error during render pipeline creation";
        return handler(nullptr, nullptr, pipelineError(error));
    }
    pipeline->emitLabel();
    tellCompileTimes(compile);
    pipeline->reflection = newReflection(compile, *pipeline);
    handler(pipeline, pipeline->reflection, nullptr);
}

}  // namespace

std::optional<RenderRequest> UserCommonShaderFactory::prepare(
    TLQRenderPipelineDescriptor* descriptor, const PipelineRequest& pipeline,
    Ref<TLQError>& error) {
    const auto kept = checked(descriptor, pipeline, error);
    if (!kept) return std::nullopt;
    if (kept->meshFunction || kept->objectFunction) {
        error = pipelineError("Mesh and object functions are not supported");
        return std::nullopt;
    }
    RenderRequest request{pipeline, kept, {kept->vertexFunction}, {kept->fragmentFunction}};
    request.vertex.libraries =
        loadDynamicLibraries(request.vertex.function.get(), kept->vertex, error);
    if (error) return std::nullopt;
    request.vertexProgram = programOf<ZarnFenworFamilyVertexProgram>(*request.vertex.function);
    if (const auto& function = request.fragment.function) {
        request.fragment.libraries = loadDynamicLibraries(function.get(), kept->fragment, error);
        if (error) return std::nullopt;
        request.fragmentProgram =
            programOf<ZarnFenworFamilyComputeOrFragmentOrTileProgram>(*function);
    }
    return request;
}

void UserCommonShaderFactory::createRenderPipeline(TLQRenderPipelineDescriptor* descriptor,
                                                   std::uint64_t options, bool async,
                                                   TLQReflectedRenderPipelineHandler handler,
                                                   const CompileClient& client) {
    Ref<TLQError> error;
    auto request = prepare(descriptor, newRequest(options, async, client), error);
    if (!request) return handler(nullptr, nullptr, error);
    std::make_shared<RenderCompile>(*std::move(request), [handler = std::move(handler)](
                                                             const auto& compile,
                                                             const auto& failure) {
        failure ? handler(nullptr, nullptr, failure) : finish(compile, handler);
    })->start();
}

bool UserCommonShaderFactory::addRenderPipelineFunctionsToArchive(
    TLQRenderPipelineDescriptor* descriptor, std::uint64_t options, _TLQBinaryArchive* archive,
    Ref<TLQError>* error) {
    Ref<TLQError> failure;
    if (auto request = prepare(
            descriptor, newRequest(options, false, {.destinationArchive = archive}), failure)) {
        std::make_shared<RenderCompile>(*std::move(request), [&](const auto&,
                                                                 const auto& compileFailure) {
            failure = compileFailure;
        })->start();
    }
    if (error) *error = failure;
    return !failure;
}

}  // namespace Zarn
