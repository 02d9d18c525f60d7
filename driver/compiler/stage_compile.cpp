/*
 * Gets the program of one function for one stage from the function's cache, an archive or the
 * compiler. `createProgramVariant` starts the work; `compile` sends what `makeRequest` puts
 * together, `takeReply` and `build` turn the answer into a variant, an emulation or an error, and
 * `completeReflection` fetches missing reflection before the caller hears of it. The callbacks
 * hold a shared pointer to the object, so a shared pointer must own it before the start. They also
 * fill `statistics` and the instrumentation, so `reports` and `tellCompileTimes` belong after
 * completion. What differs between stages is chosen by the variant's type.
 */
#include "driver/compiler/stage_compile.h"

#include <optional>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

namespace Zarn {
namespace {

/// In what the functions of the stages differ.
struct StageRules {
    std::uint32_t traceCode;  ///< of compiles
    const char *indirectRefusal, *stackRefusal;
    // Where this is false, `build` refuses a reply with a second metadata section, without a text.
    bool mayHaveSecondProgram;
    TelemetryFeature compile;
    // Empty where the stage counts no such event: a tile program that spills is counted as a
    // compile and nothing more.
    std::optional<TelemetryFeature> spill, imageWrite;
};

// The argument is a null pointer that is never read. Its type alone picks the overload, so `rules`
// can be a constant for each variant type.
constexpr StageRules rulesOf(const ComputeProgramVariant*) {
    return {0x100,
            "Compute function cannot be used with indirect command buffers",
            "Compute function exceeds available stack space",
            false,
            TelemetryFeature::ComputeCompile,
            TelemetryFeature::ComputeSpill,
            std::nullopt};
}
constexpr StageRules rulesOf(const VertexProgramVariant*) {
    return {0x80,
            "Vertex shader cannot be used with indirect command buffers",
            "Vertex function exceeds available stack space",
            false,
            TelemetryFeature::VertexCompile,
            TelemetryFeature::VertexSpill,
            TelemetryFeature::RenderImageWrite};
}
constexpr StageRules rulesOf(const FragmentProgramVariant*) {
    return {0xC0,
            "Fragment shader cannot be used with indirect command buffers",
            "Fragment function exceeds available stack space",
            true,
            TelemetryFeature::FragmentCompile,
            TelemetryFeature::FragmentSpill,
            TelemetryFeature::RenderImageWrite};
}
constexpr StageRules rulesOf(const TileProgramVariant*) {
    return {0x1C0,
            nullptr,  // never asked for
            "Tile function exceeds available stack space",
            true,
            TelemetryFeature::TileCompile,
            std::nullopt,
            std::nullopt};
}
constexpr StageRules rulesOf(const ObjectProgramVariant*) {
    return {0x280,
            "Object shader cannot be used with indirect command buffers",
            "Object function exceeds available stack space",
            false,
            TelemetryFeature::ObjectCompile,
            std::nullopt,
            TelemetryFeature::RenderImageWrite};
}
constexpr StageRules rulesOf(const MeshProgramVariant*) {
    return {0x2C0,
            "Mesh shader cannot be used with indirect command buffers",
            "Mesh function exceeds available stack space",
            false,
            TelemetryFeature::MeshCompile,
            std::nullopt,
            TelemetryFeature::RenderImageWrite};
}
// An analysis of a mesh function gives varyings instead of a program, yet it is traced and checked
// under the mesh rules.
constexpr StageRules rulesOf(const VertexProgramVaryings*) {
    return rulesOf(static_cast<const MeshProgramVariant*>(nullptr));
}
template <class Variant>
constexpr StageRules rules = rulesOf(static_cast<const Variant*>(nullptr));

/// What only one stage has to refuse; none for a good variant.
const char* refusalOfStage(const UserProgramVariant&) { return nullptr; }
const char* refusalOfStage(const VertexProgramVariant& variant) {
    return variant.runsFromIndirectCommandBuffers && variant.postTessellation.mode != 0
               ? "Post-tessellation vertex shader cannot be used with indirect command buffers"
               : nullptr;
}

/// Why a pipeline cannot have the program: null for a good one, no text for a damaged one.
/// `indirectRefusal`: for one that would have to run from indirect command buffers and cannot.
template <class Variant>
const char* refusal(const Variant* variant, const char* indirectRefusal) {
    // Callers test the pointer and not the text, so an empty string is a refusal as well.
    if (!variant) return "";
    if (indirectRefusal && !variant->canRunFromIndirectCommandBuffers) return indirectRefusal;
    if (variant->loadState.needs().spillBytes > variant->stackLimit()) {
        return rules<Variant>.stackRefusal;
    }
    // A program that is to run indirectly but has no load state for it counts as damaged.
    if (variant->runsFromIndirectCommandBuffers && !variant->loadState.executeIndirect) return "";
    return refusalOfStage(*variant);
}
const char* refusal(const VertexProgramVaryings*, const char*) { return nullptr; }

/// What only one stage counts.
void countOfStage(const UserProgramVariant&, ZarnATelemetry&) {}
void countOfStage(const FragmentProgramVariant& variant, ZarnATelemetry& telemetry) {
    if (variant.passRules.replacesDepth()) telemetry.use(TelemetryFeature::ShaderDepthWrite);
}

template <class Variant>
void count(const Variant& variant, ZarnATelemetry& telemetry) {
    constexpr auto& stage = rules<Variant>;
    telemetry.use(stage.compile);
    if (variant.loadState.needs().spillBytes != 0 && stage.spill) telemetry.use(*stage.spill);
    if (variant.arguments.texturesWritten.any() && stage.imageWrite) {
        telemetry.use(*stage.imageWrite);
    }
    countOfStage(variant, telemetry);
}
void count(const VertexProgramVaryings&, ZarnATelemetry&) {}

/// Programs that were compiled with other options are no match.
template <class Key>
Key withOptions(Key key, const ReflectionKey& options) {
    key.compilerOptions = options.hash;
    return key;
}

// What must come from an archive. Nobody but its own request then learns that it is not there.
constexpr std::uint64_t archiveOptions =
    TLQPipelineOptionFailOnBinaryArchiveMiss | TLQPipelineOptionArchiveOnly;

/// Archives know programs by what applications describe. What a vertex function puts out would have
/// the place of its program there, so nobody but the compiler tells.
template <class Variant>
bool usesArchives(const StageRequest& request) {
    // Only an analysis that yields a `VertexProgramVariant` stays out; one that yields
    // `VertexProgramVaryings` does use archives.
    return !request.isAnalysis || !std::is_same_v<Variant, VertexProgramVariant>;
}

}  // namespace

// Members are initialized in the order of their declaration, and `_key` reads `_reflectionKey`,
// which reads `request`, so the class has to declare them in that order. `asked` has been moved
// from by then, which is why the settings come from `request`.
template <class Key, class Variant>
StageCompile<Key, Variant>::StageCompile(StageRequest asked, Program<Key, Variant>& program,
                                         Key key, Build build)
    : request(std::move(asked)),
      _program(program),
      _reflectionKey(
          ReflectionKey::initGPUCompilerSPIOptionsHash(request.settings.gpuCompilerSPIOptions)),
      _key(withOptions(std::move(key), _reflectionKey)),
      _build(std::move(build)) {}

template <class Key, class Variant>
void StageCompile<Key, Variant>::createProgramVariant(typename Variants::Completion done) {
    const auto self = this->shared_from_this();
    auto finish = [self, done = std::move(done)](const Outcome& outcome) {
        // Runs for outcomes from the cache as well, so `reports` can have instrumentation even
        // when this object compiled nothing.
        self->_instrumentation = outcome.instrumentation;
        self->completeReflection(outcome, done);
    };
    if (!compilesAlone()) {
        return _program.variants.request(
            _key, request.pipeline.async, [self](auto filled) { self->compile(std::move(filled)); },
            std::move(finish));
    }
    compile([self, finish = std::move(finish)](Outcome outcome) {
        // Only a success with a cacheable key is offered to the cache, and the outcome that comes
        // back replaces this one. Failures and programs with linked functions go on as they are.
        if (outcome && self->_key.isCacheable()) {
            // The archive knows the next stage by what came of this very compile.
            const auto archiverId = outcome.archiverId;
            outcome = self->_program.variants.consolidate(self->_key, std::move(outcome));
            outcome.archiverId = archiverId;
        }
        finish(outcome);
    });
}

/// What goes into an archive or must come from one is compiled whatever the cache has. Programs
/// with linked functions are never the same.
template <class Key, class Variant>
bool StageCompile<Key, Variant>::compilesAlone() const {
    // An uncacheable key is enough by itself. Archives and archive options count only where
    // `usesArchives` allows them, so a vertex analysis with a cacheable key stays with the cache.
    const auto& client = request.pipeline.client;
    return !_key.isCacheable() ||
           (usesArchives<Variant>(request) && (client.destinationArchive || client.lookupArchive ||
                                               request.pipeline.options & archiveOptions));
}

template <class Key, class Variant>
CompileTrace StageCompile<Key, Variant>::trace() const {
    const auto& pipeline = request.pipeline;
    // `this` ties the end of a compile to its beginning, since the two are traced through separate
    // `CompileTrace` values that have only these three fields in common.
    return {rules<Variant>.traceCode, pipeline.client.traceIdentifier(*pipeline.device), this};
}

template <class Key, class Variant>
void StageCompile<Key, Variant>::compile(std::function<void(Outcome)> done, bool asksArchives) {
    const auto& device = request.pipeline.device;
    // The result decides what reflection the compiler is asked for, so it has to be there before
    // `makeRequest`. An analysis wants none, and neither asks the records here nor signals them
    // later.
    const auto compileOptions =
        request.isAnalysis ? 0
                           : _program.reflections.getOrCreateCompileOptions(
                                 request.pipeline.options | basicReflection, _reflectionKey.hash);
    const auto data = makeRequest(compileOptions, asksArchives);
    trace().begins(request.pipeline.async);
    // The compiler gets only a plain pointer to the request. The copy of `data` in the handler
    // keeps the request alive for as long as the handler itself.
    const auto handler = [=, self = this->shared_from_this()](const auto& reply,
                                                              const auto& metadata) {
        auto outcome = self->takeReply(reply, metadata);
        // An archive may be damaged. What is compiled anew takes the place of what it had.
        if (metadata.image && outcome.isDamaged() && !data->binaryArchives.empty()) {
            // There is at most one more try: with `asksArchives` false, `makeRequest` leaves
            // `binaryArchives` empty, and the condition above cannot hold again.
            return self->compile(done, false);
        }
        if (!self->request.isAnalysis) {
            // Failures are signalled too, with their status, so the records learn how each compile
            // that gets this far has ended.
            self->_program.reflections.signalPending(compileOptions, metadata.reflection,
                                                     self->_reflectionKey.hash, outcome.status);
        }
        done(std::move(outcome));
    };
    const auto& compiler = *device->impl()->compiler;
    const auto& client = request.pipeline.client;
    // The same handler takes either answer. An analysis that does not use archives goes to the
    // compiler even when there is an archive to look in.
    if (client.lookupArchive && usesArchives<Variant>(request)) {
        compiler.lookupFunction(_key, data.get(), *client.lookupArchive, handler);
    } else {
        compiler.compileProgram(_key, data.get(), client.compilerTask.get(), handler);
    }
}

template <class Key, class Variant>
Ref<TLQCompileFunctionRequestData> StageCompile<Key, Variant>::makeRequest(
    std::uint64_t compileOptions, bool asksArchives) const {
    const auto& settings = request.settings;
    auto data = platform::make<TLQCompileFunctionRequestData>();
    data->sync = !request.pipeline.async;
    data->useYIRNTInterfaces =
        !request.needsOlderInterfaces &&
        Compiler::shouldUseYIRNTInterfaces(request.pipeline.client.isVersion4);
    data->function = request.function;
    data->frameworkData = request.descriptorData;
    if (const auto& library = settings.pipelineLibrary) {
        data->pipelineCache = library->pipelineCache;
    }
    data->timeoutInSeconds = settings.compilerTimeoutInSeconds;
    data->gpuCompilerSPIOptions = settings.gpuCompilerSPIOptions;
    // A vertex analysis ends here, without archives, script, pipeline options or linked functions.
    if (!usesArchives<Variant>(request)) return data;
    if (asksArchives) data->binaryArchives = settings.binaryArchives;
    data->destinationBinaryArchive = request.pipeline.client.destinationArchive;
    data->yirScript = settings.newPipelineScript();
    if (request.isAnalysis) {
        data->pipelineOptions = request.pipeline.options & archiveOptions;
        // Pipelines that share the function find there what the first one has learned.
        const auto& archive = data->destinationBinaryArchive;
        if (archive && asksArchives) data->binaryArchives.push_back(archive);
    } else {
        data->pipelineOptions = request.pipeline.options | basicReflection;
        // If `compileOptions` has no reflection bit, as when it is 0, the compiler is told
        // outright to leave reflection out.
        if (!(compileOptions & TLQPipelineOptionReflection)) {
            data->pipelineOptions |= TLQPipelineOptionNoReflection;
        }
        data->archiverId = request.archiverId;
    }
    // What a mesh function hands on can depend on the functions that it calls.
    if (const auto& linked = request.linked.linkedFunctions) {
        data->visibleFunctions = linked->functions;
        data->visibleFunctionGroups = linked->groups;
        data->privateVisibleFunctions = linked->privateFunctions;
    }
    return data;
}

template <class Key, class Variant>
typename StageCompile<Key, Variant>::Outcome StageCompile<Key, Variant>::takeReply(
    const CorvicDeserializedReply& reply, const CompileFunctionReplyMetadata& metadata) {
    // Is filled for failed compiles too, and a second try overwrites what the first one left.
    statistics = fillCompilePerformanceStatisticsDictionary(metadata, request.function->name(),
                                                            request.pipeline.async);
    const auto backendTime = platform::get<std::int64_t>(
        statistics, std::string(TLQCompileTimeStatisticsKeyBackend));  // -1: nobody compiled it
    // A time of -1 becomes the largest 64-bit number here, 0xFFFFFFFFFFFFFFFF, so a trace shows it
    // apart from a compile that took 0.
    trace().ends(std::uint64_t(backendTime), reply.section(SectionGroup::text).size);
    auto outcome = metadata.error == TLQCompilerErrorNoError
                       ? build(reply, metadata.image)
                       : Outcome{.status = metadata.error, .message = metadata.message};
    // `build` can refuse a reply that came without an error, so this tests the outcome and not
    // `metadata.error`.
    if (outcome) {
        outcome.archiverId = metadata.archiverId;
        outcome.instrumentation = metadata.debugInstrumentationData;
        return outcome;
    }
    const auto& library = request.settings.pipelineLibrary;
    // Is true only when the library both has a pipeline cache and disables compiling at run time;
    // with one of the two alone it is false.
    outcome.mayTryAgain = library && library->pipelineCache && library->disableRunTimeCompilation;
    return outcome;
}

template <class Key, class Variant>
typename StageCompile<Key, Variant>::Outcome StageCompile<Key, Variant>::build(
    const CorvicDeserializedReply& reply, const Ref<platform::Data>& image) const {
    constexpr auto& stage = rules<Variant>;
    const auto refuse = [](const char* message = "") {
        return Outcome{.status = TLQCompilerErrorCompilation, .message = message};
    };
    // Applies to compute, vertex, object and mesh functions; fragment and tile programs may bring
    // the second section.
    if (!stage.mayHaveSecondProgram && reply.section(SectionGroup::metadata2)) {
        return refuse();
    }
    // The text doubles as a switch: it is passed on only if the key asks for indirect command
    // buffers, and null turns that test in `refusal` off.
    const auto* const indirectRefusal =
        _key.getSupportIndirectCommandBuffers() ? stage.indirectRefusal : nullptr;
    auto& telemetry = request.pipeline.device->telemetry();
    // The emulation is a mesh program whatever the stage: if it needs too much stack, the text
    // speaks of the mesh function, and telemetry counts a mesh compile. The indirect text is still
    // that of the stage that asked. The outcome then carries no variant.
    if (request.emulate && needsEmulation(reply)) {
        std::shared_ptr<const MeshProgramVariant> emulation = request.emulate(image);
        if (const auto* message = refusal(emulation.get(), indirectRefusal)) return refuse(message);
        count(*emulation, telemetry);
        return {.emulation = std::move(emulation)};
    }
    std::shared_ptr<const Variant> variant = _build(image);
    if (const auto* message = refusal(variant.get(), indirectRefusal)) return refuse(message);
    count(*variant, telemetry);
    return {.variant = std::move(variant)};
}

/// The variant may be older than the wish to know more of it.
template <class Key, class Variant>
void StageCompile<Key, Variant>::completeReflection(const Outcome& outcome,
                                                    const typename Variants::Completion& done) {
    if (!outcome || request.isAnalysis) return done(outcome);
    // The mask drops whatever is no reflection option, so 0 means that there is nothing to fetch.
    const auto options = TLQPipelineOptionReflection &
                         _program.reflections.getOrCreateCompileOptions(
                             request.pipeline.options | basicReflection, _reflectionKey.hash);
    if (options == 0) return done(outcome);
    request.pipeline.device->compiler()->reflectionWithFunction(
        request.function.get(), options, !request.pipeline.async,
        [=, self = this->shared_from_this()](const Ref<platform::Data>& data,
                                             std::uint64_t status) {
            // The records get the data before `done` runs, so a handler that calls
            // `reflectionData` can find it. A failed reflection does not change the outcome: the
            // caller still gets its program.
            self->_program.reflections.signalPending(options, data, self->_reflectionKey.hash,
                                                     status);
            done(outcome);
        });
}

template <class Key, class Variant>
Ref<platform::Data> StageCompile<Key, Variant>::reflectionData() const {
    return _program.reflections.getReflectionData(_reflectionKey.hash);
}

template <class Key, class Variant>
TLQStageReports StageCompile<Key, Variant>::reports(
    std::vector<Ref<_TLQDynamicLibrary>> libraries) const {
    TLQStageReports reports;
    reports.reflectionData = reflectionData();
    // Without the option or the instrumentation, the libraries are dropped and the report holds
    // reflection alone.
    if (request.pipeline.options & TLQPipelineOptionShaderValidation && _instrumentation) {
        reports.debugInstrumentationData = platform::make<TLQDebugInstrumentationData>();
        reports.debugInstrumentationData->data = _instrumentation;
        reports.debugInstrumentationData->linkedDynamicLibraries = std::move(libraries);
    }
    return reports;
}

template <class Key, class Variant>
void StageCompile<Key, Variant>::tellCompileTimes(const CompileStatistics& program,
                                                  bool isPipelineMeasured) {
    // `statistics` is empty when the variant came from the cache without a compile by this object,
    // so pipelines that merely found a program do not tell its times again.
    if (statistics.empty() ||
        !(request.pipeline.options & TLQPipelineOptionCompileTimeStatistics)) {
        return;
    }
    if (isPipelineMeasured) {
        statistics[std::string(TLQCompileTimeStatisticsKeyPipelineTotal)] =
            request.pipeline.elapsed();
    }
    addProgramCounts(statistics, program);
    _TLQAddCompilePipelinePerformanceStatistics(statistics,
                                                TLQCompileTimeStatisticsKeyPipelinesCompute);
}

// The member templates are defined in this file, so each pair of key and variant that other files
// use needs a line here, or linking fails.
template class StageCompile<ComputeProgramKey, ComputeProgramVariant>;
template class StageCompile<VertexProgramKey, VertexProgramVariant>;
template class StageCompile<FragmentProgramKey, FragmentProgramVariant>;
template class StageCompile<TileProgramKey, TileProgramVariant>;
template class StageCompile<ObjectProgramKey, ObjectProgramVariant>;
template class StageCompile<MeshProgramKey, MeshProgramVariant>;
template class StageCompile<MeshProgramKey, VertexProgramVaryings>;

}  // namespace Zarn
