/// Render pipelines: their functions, once they are compiled, are linked to what the description
/// adds.
#include <algorithm>

#include "driver/compiler/render_compile.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/word.h"

namespace Zarn {
namespace {

// ---- Linking

template <class Variant, class FunctionProgram>
bool link(PipelineStage<Variant>& stage, const StageOfRequest<FunctionProgram>& request,
          const TLQHeld<GantrelTellanDevice>& device, std::string& error) {
    // Such a stage keeps what its constructor worked out with a default linkage. That counts as
    // success, because false would end the whole pipeline.
    if (!request.function) return true;  // the driver's own programs call nobody
    return stage.link(request.linkage, device, error);
}

/// A program that was compiled without knowing its render targets is linked to functions for them.
bool linkFragments(PipelineStage<FragmentProgramVariant>& stage, const RenderRequest& request,
                   const SpecializableRenderPipelineState& targets, std::string& error) {
    // Pipelines without a fragment program are legal, so there is nothing to link and nothing has
    // failed. The linkage is then copied because the request is const and chooseTargets() adds to
    // it.
    if (!stage.variant) return true;
    auto linkage = request.fragment.linkage;
    // The order matters: chooseTargets() has to complete the linkage before link() takes it over
    // by value. If no functions fit the targets, the stage is left as it was and `error` goes back
    // to makePipeline().
    return linkage.chooseTargets(*stage.variant, targets, error) &&
           stage.link(std::move(linkage), request.pipeline.device, error);
}

// Sorts out which request belongs to which stage. A vertex function that runs behind the
// tessellator has its program in `stages.mesh`, but its linkage is still in `request.vertex`, so
// the last case pairs the two. The object program beside it has no function and is not linked.
// Fragments are left to linkFragments(), which also needs the targets.
bool link(RenderPipelineStages& stages, const RenderRequest& request, std::string& error) {
    const auto& device = request.pipeline.device;
    if (request.mesh.function) {
        return link(stages.object, request.object, device, error) &&
               link(stages.mesh, request.mesh, device, error);
    }
    return stages.vertex.variant ? link(stages.vertex, request.vertex, device, error)
                                 : link(stages.mesh, request.vertex, device, error);
}

/// None when functions and description do not fit together; `error` may say why.
std::unique_ptr<RenderPipeline> makePipeline(const RenderCompile& compile, std::string& error) {
    const auto& request = compile.request;
    const auto& device = *request.pipeline.device;
    RenderPipelineSettings settings(request.settings);
    // Has to precede linkFragments(), which picks functions by these targets. The pipeline sees
    // the change too: with a mapping other than identity it records no colour targets to compare
    // with a pass.
    if (device.impl()->compilerOverrides.lateBoundTargets == 1) {
        settings.targets.mapping = TLQColorAttachmentMappingStateBoundLate;
    }
    RenderPipelineStages stages{.vertex = {compile.vertex.variant},
                                .fragment = {compile.fragment.variant},
                                .object = {compile.object.variant},
                                .mesh = {compile.mesh.variant}};
    // `vertexSettings` is dereferenced here, so a request without a mesh function must come from a
    // vertex descriptor. The settings are completed at this point, rather than in their
    // constructor, because the patch kind is known from the compiled program alone.
    if (!request.mesh.function) {
        settings.tessellate(*request.vertexSettings, *stages.vertexProgram());
    }
    // True for a real mesh function and for a vertex function that runs as one;
    // `runsVerticesAsMeshes` tells them apart later, for instance when function handles are looked
    // up. The limits are validated on the copy in `settings`, which is the one that the pipeline
    // keeps.
    if (const auto& mesh = stages.mesh.variant) {
        settings.runsVerticesAsMeshes = !request.mesh.function;
        settings.meshLimits = request.meshLimits;
        const auto mostThreads = device.maxTotalComputeThreadsPerThreadgroup();
        if (!settings.meshLimits.validateMeshState(stages.object.variant.get(), *mesh,
                                                   settings.maxVertexAmplificationCount,
                                                   mostThreads, error)) {
            return nullptr;
        }
    }
    // Meshes or vertices go first and the first failure stops the rest, so `error` holds the
    // reason of one stage. link() may replace a stage's variant, which is why the stages are moved
    // into the pipeline after this.
    if (!link(stages, request, error) ||
        !linkFragments(stages.fragment, request, settings.targets, error)) {
        return nullptr;
    }
    return std::make_unique<RenderPipeline>(std::move(stages), settings);
}

// ---- What is told about a pipeline

/// A program and what its compile measured, under the names that tools have for its stage.
struct ToldProgram {
    // The views and references borrow from the RenderCompile and from constants. A list of these
    // must not outlive the compile that it was made from.
    std::string_view stage, prefetchKey;
    const UserProgramVariant& program;
    const platform::Dictionary& compileTimes;
};

/// Meshes count as vertices. Nobody asks about what starts them.
std::vector<ToldProgram> toldPrograms(const RenderCompile& compile) {
    const auto& [vertex, mesh, fragment] = std::tie(compile.vertex, compile.mesh, compile.fragment);
    std::vector<ToldProgram> programs;
    // One of the two compiles has to exist. Without a mesh compile the times are those of the
    // vertex compile, even if the program told below is the mesh variant.
    const auto& times = mesh.compile ? mesh.compile->statistics : vertex.compile->statistics;
    const auto tellVertices = [&](const UserProgramVariant& program) {
        programs.push_back(
            {TLQPipelinePerformanceKeyVertexShader, "VertexBufferPrefetch", program, times});
    };
    // Exactly one entry stands for the geometry: the vertex variant if there is one, otherwise the
    // mesh variant, which must then exist. Both go under the vertex key, so readers of the
    // statistics need not know how the function runs.
    vertex.variant ? tellVertices(*vertex.variant) : tellVertices(*mesh.variant);
    if (fragment.variant) {
        programs.push_back({TLQPipelinePerformanceKeyFragmentShader, "FragmentBufferPrefetch",
                            *fragment.variant, fragment.compile->statistics});
    }
    return programs;
}

/// What applications learn of the programs, beside their arguments.
struct RenderReflectionFlags : Word<RenderReflectionFlags, std::uint64_t> {
    // The raw word is handed to the reflection, so the positions are visible outside and must not
    // be renumbered. Number 8 is left out between VertexHasSeparateOutputs and
    // VertexHasCommonData.
    struct FragmentValue5 : Flag<0> {};
    struct FragmentValue6 : Flag<1> {};
    struct FragmentReplacesDepth : Flag<2> {};
    struct VertexSpills : Flag<3> {};
    struct FragmentSpills : Flag<4> {};
    struct FragmentHasOutputValue : Flag<5> {};
    struct FragmentIsNotOpaque : Flag<6> {};
    struct VertexHasSeparateOutputs : Flag<7> {};
    struct VertexHasCommonData : Flag<9> {};
    struct FragmentHasCommonData : Flag<10> {};
    using Fields = FieldList<FragmentValue5, FragmentValue6, FragmentReplacesDepth, VertexSpills,
                             FragmentSpills, FragmentHasOutputValue, FragmentIsNotOpaque,
                             VertexHasSeparateOutputs, VertexHasCommonData, FragmentHasCommonData>;
};

RenderReflectionFlags reflectionFlags(const RenderPipeline& pipeline) {
    using Flags = RenderReflectionFlags;
    const auto spills = [](const UserProgramVariant& program) {
        return program.loadState.needs().spillBytes != 0;
    };
    const UserProgramVariant* vertex = pipeline.vertex.variant.get();
    // With a mesh program the vertex flags describe that one, whether it was written as a mesh
    // function or is a vertex function behind the tessellator.
    if (const auto& mesh = pipeline.mesh.variant) vertex = mesh.get();
    const auto& outputs = pipeline.vertexProgram()->outputSelects;
    auto flags =
        Flags{}
            .set<Flags::VertexSpills>(spills(*vertex))
            .set<Flags::VertexHasSeparateOutputs>(outputs.get<VertexOutputSelects::Separate>())
            .set<Flags::VertexHasCommonData>(bool(vertex->code.dataCommon));
    if (const auto& fragment = pipeline.fragment.variant) {
        // These names are bound by position, and the order differs from that of the flags:
        // `isNotOpaque` comes second here but is flag 6. Reordering the members of `reflection`
        // would swap flags without an error from the compiler.
        const auto& [value5, isNotOpaque, value6, replacesDepth] = fragment->reflection;
        // Flags of the fragment stage stay clear without a fragment program. A program whose
        // targets are still open counts as having an output value even if its own `outputValue` is
        // 0, since the functions linked for the targets are not known to it.
        flags.set<Flags::FragmentValue5>(value5)
            .set<Flags::FragmentValue6>(value6)
            .set<Flags::FragmentReplacesDepth>(replacesDepth)
            .set<Flags::FragmentSpills>(spills(*fragment))
            .set<Flags::FragmentHasOutputValue>(fragment->hasOpenTargets() ||
                                                fragment->outputValue != 0)
            .set<Flags::FragmentIsNotOpaque>(isNotOpaque)
            .set<Flags::FragmentHasCommonData>(bool(fragment->code.dataCommon));
    }
    return flags;
}

/// Nanoseconds from the request to the pipeline, when the host measures and somebody has waited.
std::optional<std::uint64_t> totalTime(const RenderCompile& compile) {
    const auto& pipeline = compile.request.pipeline;
    // The option alone is not enough: at least one program must have brought times along. If none
    // did, there is no total either, and the statistics stay empty instead of holding a lone
    // total.
    const bool isMeasured = pipeline.options & TLQPipelineOptionCompileTimeStatistics &&
                            std::ranges::any_of(toldPrograms(compile), [](const auto& program) {
                                return !program.compileTimes.empty();
                            });
    // The clock is read at the moment of this call, so a second call would give a larger number.
    // finish() therefore calls once and passes the result on.
    return isMeasured && !pipeline.async ? std::optional(pipeline.elapsed()) : std::nullopt;
}
void addTotal(platform::Dictionary& statistics, std::optional<std::uint64_t> total) {
    // An absent total leaves the key out, so that readers can tell "not measured" from a time of
    // zero.
    if (total) statistics[std::string(TLQCompileTimeStatisticsKeyPipelineTotal)] = *total;
}

/// What compilers counted and measured.
platform::Dictionary performanceStatistics(const RenderCompile& compile,
                                           std::optional<std::uint64_t> total) {
    platform::Dictionary statistics;
    addTotal(statistics, total);
    // Each stage gets a dictionary of its own under its key; the total lies beside them on the top
    // level.
    for (const auto& [stage, prefetchKey, program, compileTimes] : toldPrograms(compile)) {
        statistics[std::string(stage)] =
            createPerformanceStatisticsDictionary(program, std::string(prefetchKey), compileTimes);
    }
    return statistics;
}

/// Of all programs, each once.
std::vector<std::uint64_t> constantSamplers(const RenderCompile& compile) {
    std::vector<std::uint64_t> samplers;
    for (const auto& told : toldPrograms(compile)) {
        for (const auto sampler : told.program.constantSamplers()) samplers.push_back(sampler);
    }
    // unique() drops equal neighbours only, so the list has to be sorted first: 7, 3, 7 becomes 3,
    // 7, 7 and then 3, 7.
    std::ranges::sort(samplers);
    samplers.erase(std::unique(samplers.begin(), samplers.end()), samplers.end());
    return samplers;
}

/// None without data of the compiler, or when nobody asked for any. The pipeline keeps the data of
/// each stage.
Ref<TLQRenderPipelineReflection> newReflection(const RenderCompile& compile,
                                               ZarnFenworFamilyRenderPipeline& pipeline,
                                               std::optional<std::uint64_t> total) {
    const auto& request = compile.request;
    // Needs a pipeline whose initWithDevice() has succeeded, because the linked code of the stages
    // is read from its implementation.
    const auto& impl = pipeline.impl();
    const auto options = request.pipeline.options;
    if (options == 0) return nullptr;
    auto reflection = platform::make<TLQRenderPipelineReflection>();
    bool hasData = false;
    const auto report = [&](const auto& stageCompile, const auto& stage, const LinkedCode& linked,
                            TLQStageReports& reports, TLQRenderPipelineReflection::Stage& shown) {
        // Stages without a compile keep empty reports. For the others the libraries of the request
        // are reduced to those that the linked code uses, and both the reports and the reflection
        // get that reduced list.
        if (!stageCompile) return;
        const auto used = linked.used.newFilteredLinkedDynamicLibraries(stage.libraries);
        reports = stageCompile->reports(used);
        shown = {reports.reflectionData, used};
        hasData |= bool(reports.reflectionData);
    };
    // The compile and the request are those of the vertex function in either case, but the linked
    // code lies in the mesh stage when the function runs there.
    report(compile.vertex.compile, request.vertex,
           impl.vertex.variant ? impl.vertex.linked : impl.mesh.linked, pipeline.vertexReports,
           reflection->vertex);
    report(compile.fragment.compile, request.fragment, impl.fragment.linked,
           pipeline.fragmentReports, reflection->fragment);
    report(compile.object.compile, request.object, impl.object.linked, pipeline.objectReports,
           reflection->object);
    report(compile.mesh.compile, request.mesh, impl.mesh.linked, pipeline.meshReports,
           reflection->mesh);
    // By now the reports are already stored in the pipeline, so they can be asked for later even
    // though no reflection is returned.
    if (!hasData) return nullptr;
    if (compile.vertex.compile) {
        reflection->serializedVertexDescriptor = compile.vertex.compile->request.descriptorData;
    }
    reflection->device = request.pipeline.device;
    // The basic option is added here, after the early return for 0, so a reflection names it even
    // if the caller asked for something else.
    reflection->options = options | basicReflection;
    reflection->flags = reflectionFlags(impl).raw();
    if (options & TLQPipelineOptionConstantSamplers) {
        reflection->constantSamplers = constantSamplers(compile);
    }
    if (options & TLQPipelineOptionPerformanceStatistics) {
        reflection->performanceStatistics = performanceStatistics(compile, total);
    }
    return reflection;
}

void tellCompileTimes(const RenderCompile& compile, std::optional<std::uint64_t> total) {
    const auto& pipeline = compile.request.pipeline;
    if (!(pipeline.options & TLQPipelineOptionCompileTimeStatistics)) return;
    platform::Dictionary statistics;
    for (const auto& [stage, prefetchKey, program, compileTimes] : toldPrograms(compile)) {
        // A program without times is left out altogether; with its counts alone it would look like
        // one that was measured.
        if (compileTimes.empty()) continue;
        // The counts go into a copy, because the times belong to the compile and are read again
        // for the reflection, where they should appear as they were measured.
        auto times = compileTimes;
        addProgramCounts(times, program.statistics);
        statistics[std::string(stage)] = std::move(times);
    }
    if (statistics.empty()) return;
    addTotal(statistics, total);
    _TLQAddCompilePipelinePerformanceStatistics(statistics,
                                                TLQCompileTimeStatisticsKeyPipelinesRender);
}

// Ends every successful compile. Each path calls the handler once: with a pipeline and perhaps a
// reflection, or with an error alone.
void finish(const RenderCompile& compile, const TLQReflectedRenderPipelineHandler& handler) {
    std::string error;
    const auto& request = compile.request;
    auto implementation = makePipeline(compile, error);
    auto pipeline = platform::make<ZarnFenworFamilyRenderPipeline>();
    // The first test guards the second: initWithDevice() reads the implementation that it is
    // given, so it must not be called without one.
    if (!implementation ||
        !pipeline->initWithDevice(request.pipeline.device.get(), request.settings.label,
                                  std::move(implementation), request.settings.resourceIndex)) {
        // Not every failure explains itself; a pipeline that cannot be initialised, for example,
        // leaves `error` empty. The caller still gets a message.
        if (error.empty()) error = "Internal error during render pipeline creation";
        return handler(nullptr, nullptr, pipelineError(error));
    }
    // Absent functions are skipped, so the list is dense and a position in it does not tell the
    // stage. A pipeline with a vertex and a mesh slot empty would start with its fragment
    // function.
    for (const auto& function : {request.vertex.function, request.fragment.function,
                                 request.object.function, request.mesh.function}) {
        if (function) {
            pipeline->functions.push_back(function->original(*request.pipeline.device));
        }
    }
    pipeline->emitLabel(false);
    // Taken before anything is reported, so that the work of reporting is not counted, and once,
    // so that the host and the reflection are told the same number.
    const auto total = totalTime(compile);
    tellCompileTimes(compile, total);
    pipeline->reflection = newReflection(compile, *pipeline, total);
    handler(pipeline, pipeline->reflection, nullptr);
}

}  // namespace

// ---- What is asked for

namespace {

// `settings` and `vertexSettings` point into the descriptor that the request itself holds by
// reference count. They stay valid when the request is moved, as long as the descriptor goes with
// it.
RenderRequest requestOf(const PipelineRequest& pipeline, TLQRenderPipelineDescriptor& descriptor) {
    return {pipeline, &descriptor, descriptor, &descriptor, 0, MeshLimits(descriptor)};
}
RenderRequest requestOf(const PipelineRequest& pipeline,
                        TLQMeshRenderPipelineDescriptor& descriptor) {
    return {pipeline,
            &descriptor,
            descriptor,
            nullptr,
            descriptor.payloadMemoryLength,
            MeshLimits(descriptor)};
}

}  // namespace

template <class Descriptor>
std::optional<RenderRequest> UserCommonShaderFactory::prepareRender(Descriptor* descriptor,
                                                                    const PipelineRequest& pipeline,
                                                                    Ref<TLQError>& error) {
    // From here on the checked descriptor is used and not the caller's, which may change while the
    // compilers are at work.
    const auto kept = checked(descriptor, pipeline, error);
    if (!kept) return std::nullopt;
    auto request = requestOf(pipeline, *kept);
    const auto& settings = request.settings;
    std::string reason;
    if (settings.meshFunction &&
        !request.meshLimits.validateDescription(
            pipeline.device->maxTotalComputeThreadsPerThreadgroup(), reason)) {
        error = pipelineError(reason);
        return std::nullopt;
    }
    const auto prepare = [&](auto& stage, const Ref<_TLQFunction>& function,
                             const TLQPipelineStage& linked, Ref<platform::Data> data) {
        // The serialized description is stored even for a stage without a function. Such a stage
        // counts as prepared, and the test for it must come first because `relocations` is read
        // from the function.
        stage.descriptorData = std::move(data);
        return !function || prepareStage(stage, function, linked, function->relocations, error);
    };
    // Fragments are prepared before the geometry, so if both are wrong the caller hears about the
    // fragments.
    if (!prepare(request.fragment, settings.fragmentFunction, settings.fragment,
                 settings.newSerializedFragmentData())) {
        return std::nullopt;
    }
    const auto* const vertices = request.vertexSettings;
    // The two kinds exclude each other: with a mesh function the vertex request stays empty, and
    // `vertices`, which is null for mesh descriptors, is not touched. An object function is
    // optional, since prepare() accepts its absence.
    const bool isReady = settings.meshFunction
                             ? prepare(request.mesh, settings.meshFunction, settings.mesh,
                                       settings.newSerializedMeshData()) &&
                                   prepare(request.object, settings.objectFunction, settings.object,
                                           settings.newSerializedObjectData())
                             : prepare(request.vertex, vertices->vertexFunction, vertices->vertex,
                                       vertices->newSerializedVertexData());
    return isReady ? std::optional(std::move(request)) : std::nullopt;
}

template <class Descriptor>
void UserCommonShaderFactory::createRenderPipeline(Descriptor* descriptor, std::uint64_t options,
                                                   bool async,
                                                   TLQReflectedRenderPipelineHandler handler,
                                                   const CompileClient& client) {
    Ref<TLQError> error;
    auto request = prepareRender(descriptor, newRequest(options, async, client), error);
    if (!request) return handler(nullptr, nullptr, error);
    // No pointer to the compile is kept here. Steps that outlast this statement have to hold it
    // themselves, which is why it must be created as a shared object. The handler is moved into
    // the callback and must not be used below.
    std::make_shared<RenderCompile>(*std::move(request), [handler = std::move(handler)](
                                                             const auto& compile,
                                                             const auto& failure) {
        failure ? handler(nullptr, nullptr, failure) : finish(compile, handler);
    })->start();
}

template <class Descriptor>
bool UserCommonShaderFactory::addRenderPipelineFunctionsToArchive(Descriptor* descriptor,
                                                                  std::uint64_t options,
                                                                  _TLQBinaryArchive* archive,
                                                                  Ref<TLQError>* error) {
    Ref<TLQError> failure;
    if (auto request = prepareRender(
            descriptor, PipelineRequest{&_device, options, false, {.destinationArchive = archive}},
            failure)) {
        // The callback writes to a local variable through a reference, so it has to run before
        // start() returns; the request accordingly has `async` set to false. No pipeline is built:
        // the functions are compiled with the archive as their destination, and that is all.
        std::make_shared<RenderCompile>(*std::move(request), [&](const auto&,
                                                                 const auto& compileFailure) {
            failure = compileFailure;
        })->start();
    }
    keepIn(error)(failure);
    // Covers both ways to fail, since prepareRender() and the callback write to the same variable.
    return !failure;
}

// The templates are defined in a source file, so other files can link to them only for the
// descriptors instantiated here. A new kind of descriptor needs a line below and an overload of
// requestOf().
#define INSTANTIATE(Descriptor)                                                                    \
    template void UserCommonShaderFactory::createRenderPipeline(Descriptor*, std::uint64_t, bool,  \
                                                                TLQReflectedRenderPipelineHandler, \
                                                                const CompileClient&);             \
    template bool UserCommonShaderFactory::addRenderPipelineFunctionsToArchive(                    \
        Descriptor*, std::uint64_t, _TLQBinaryArchive*, Ref<TLQError>*);
INSTANTIATE(TLQRenderPipelineDescriptor)
INSTANTIATE(TLQMeshRenderPipelineDescriptor)
#undef INSTANTIATE

}  // namespace Zarn
