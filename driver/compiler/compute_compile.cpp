/*
 * Takes one compute request from its descriptor to a checked variant with the reflection that was
 * asked for. A request either goes through the variant cache of its program, which calls compile
 * when it wants an entry filled, or compiles alone and offers the result to the cache afterwards.
 * The compiler's reply passes through takeReply and build into an Outcome, and completeReflection
 * comes last on both ways, before the caller's completion. The closures hold the object through
 * shared_from_this, so a shared_ptr must own it before createComputeProgramVariant is called.
 */
#include "driver/compiler/compute_compile.h"

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "platform/runtime/log.h"

namespace Zarn {

namespace {

// A reply whose binding list cannot be read counts as unable to run from indirect command buffers.
bool canRunFromIndirectCommandBuffers(const CorvicDeserializedReply& reply) {
    const ProgramTables tables(reply);
    const auto bindings = ProgramBindingsAndDMAList::read(tables.program);
    return bindings &&
           ProgramBindingRemap::isShaderExecuteIndirectCompatible(tables, *bindings, true);
}

/// For kernel traces.
constexpr std::uint32_t driverEvents = 0x80, compileBegins = 0x100, compileEnds = 0x101;

}  // namespace

// The class declares `request` before the two keys, and that order is needed: both initializers
// read it through descriptor(). The program key is told only whether there are libraries, beside
// the descriptor and its serialized data.
ComputeCompile::ComputeCompile(ComputeRequest asked)
    : request(std::move(asked)),
      reflectionKey(
          ReflectionKey::initGPUCompilerSPIOptionsHash(descriptor().gpuCompilerSPIOptions)),
      _key(UserProgramKeyFactory(*request.device->impl(), request.options)
               .CreateComputeProgramKey(descriptor(), {descriptor().newSerializedComputeData(),
                                                       !request.libraries.empty()})) {}

void ComputeCompile::createComputeProgramVariant(Variants::Completion done) {
    const auto self = shared_from_this();
    auto& variants = request.program->compute.variants;
    auto finish = [self, done = std::move(done)](const Outcome& outcome) {
        self->completeReflection(outcome, done);
    };
    // The cache gets a way to fill the entry, not a finished variant. If it never calls the
    // closure, compile does not run here and the outcome comes from elsewhere.
    if (!compilesAlone()) {
        return variants.request(
            _key, request.async, [self](auto filled) { self->compile(std::move(filled)); },
            std::move(finish));
    }
    compile([self, finish = std::move(finish)](Outcome outcome) {
        // A variant compiled alone is still offered to the cache if its key allows. The outcome
        // must take what consolidate returns, as that is the variant to go on with. Failures pass
        // unchanged.
        if (outcome.variant && self->_key.isCacheable()) {
            outcome.variant = self->request.program->compute.variants.consolidate(
                self->_key, std::move(outcome.variant));
        }
        finish(outcome);
    });
}

/// What goes into an archive or must come from one is compiled whatever the cache has. Programs
/// with linked functions are never the same.
bool ComputeCompile::compilesAlone() const {
    constexpr auto archiveOptions =
        TLQPipelineOptionFailOnBinaryArchiveMiss | TLQPipelineOptionArchiveOnly;
    // `&` binds tighter than `||`, so either of the two archive bits is enough.
    return request.destinationArchive || request.options & archiveOptions || !_key.isCacheable();
}

// Asks the reflection records what to compile, sends the request and, on the reply, builds the
// outcome, signals the records and only then calls `done`.
void ComputeCompile::compile(std::function<void(Outcome)> done) {
    // basicReflection sets the two lowest bits whatever was requested: options of 0 become 3, and
    // 4 becomes 7. The handler must give the value returned here back to signalPending.
    const auto compileOptions = reflections().getOrCreateCompileOptions(
        request.options | basicReflection, reflectionKey.hash);
    const auto data = makeRequest(compileOptions);
    GantrelDeviceTraceEvent(request.device.get(), driverEvents, compileBegins,
                            request.device->globalTraceObjectID(), request.async);
    const auto handler = [=, self = shared_from_this()](const auto& reply, const auto& metadata) {
        auto outcome = self->takeReply(reply, metadata);
        // Failures are signalled too, with their status. This has to come before the outcome is
        // moved into `done`.
        self->reflections().signalPending(compileOptions, metadata.reflection,
                                          self->reflectionKey.hash, outcome.status);
        done(std::move(outcome));
    };
    request.device->impl()->compiler->compileProgram(_key, data.get(), nullptr, handler);
}

Ref<TLQCompileFunctionRequestData> ComputeCompile::makeRequest(std::uint64_t compileOptions) const {
    auto data = platform::make<TLQCompileFunctionRequestData>();
    data->sync = !request.async;
    data->useYIRNTInterfaces = Compiler::shouldUseYIRNTInterfaces(false);
    data->function = descriptor().computeFunction;
    data->frameworkData = descriptor().newSerializedComputeData();
    data->pipelineOptions = request.options | basicReflection;
    // The records decide about reflection, not the request alone: if their answer lacks the
    // reflection bit, the compiler is told to leave it out.
    if (!(compileOptions & TLQPipelineOptionReflection)) {
        data->pipelineOptions |= TLQPipelineOptionNoReflection;
    }
    if (const auto& library = descriptor().pipelineLibrary) {
        data->pipelineCache = library->pipelineCache;
    }
    data->binaryArchives = descriptor().binaryArchives;
    data->destinationBinaryArchive = request.destinationArchive;
    data->yirScript = descriptor().newPipelineScript();
    data->timeoutInSeconds = descriptor().compilerTimeoutInSeconds;
    data->gpuCompilerSPIOptions = descriptor().gpuCompilerSPIOptions;
    if (const auto& linked = descriptor().linkedFunctions) {
        data->visibleFunctions = linked->functions;
        data->visibleFunctionGroups = linked->groups;
        data->privateVisibleFunctions = linked->privateFunctions;
    }
    return data;
}

// Statistics are stored before the error is looked at, so a failed compile leaves them as well.
// Only a reply without error goes on to build.
ComputeCompile::Outcome ComputeCompile::takeReply(const CorvicDeserializedReply& reply,
                                                  const CompileFunctionReplyMetadata& metadata) {
    statistics = fillCompilePerformanceStatisticsDictionary(
        metadata, descriptor().computeFunction->name(), request.async);
    GantrelDeviceTraceEvent(request.device.get(), driverEvents, compileEnds,
                            metadata.compileTimes ? metadata.compileTimes->back() : 0);
    if (metadata.error == TLQCompilerErrorNoError) return build(reply, metadata.image);

    const auto& library = descriptor().pipelineLibrary;
    return {.status = metadata.error,
            .message = metadata.message,
            .mayTryAgain = library && library->pipelineCache && library->disableRunTimeCompilation};
}

// The reply is checked before a variant is made, the stack only afterwards, because the spill size
// comes from the variant's load state. Features are counted only for variants that pass.
ComputeCompile::Outcome ComputeCompile::build(const CorvicDeserializedReply& reply,
                                              const Ref<platform::Data>& image) const {
    const auto refuse = [](const char* message) {
        return Outcome{.status = TLQCompilerErrorCompilation, .message = message};
    };
    // A section converts to true only if it has bytes, so an empty or absent one passes.
    if (reply.section(SectionGroup::metadata2)) return refuse(internalCompileError);
    const bool forIndirectCommandBuffers = _key.getSupportIndirectCommandBuffers();
    if (forIndirectCommandBuffers && !canRunFromIndirectCommandBuffers(reply)) {
        return refuse("Compute function cannot be used with indirect command buffers");
    }
    const std::shared_ptr<const ComputeProgramVariant> variant = ComputeProgramVariant::make(
        *request.device->impl(), image,
        {.label = descriptor().computeFunction->label,
         .customBorderColors = descriptor().needsCustomBorderColorSamplers,
         .forIndirectCommandBuffers = forIndirectCommandBuffers,
         .layouts = argumentLayouts(*descriptor().computeFunction)});
    if (!variant) return refuse(internalCompileError);
    const auto spillBytes = variant->loadState.needs().spillBytes;
    // A spill that just fits is accepted: with a limit of 4096 bytes, 4096 passes and 4097 is
    // refused.
    if (spillBytes > variant->stackLimit()) {
        return refuse("Compute function exceeds available stack space");
    }

    auto& telemetry = request.device->telemetry();
    telemetry.use(TelemetryFeature::ComputeCompile);
    if (variant->reflection.telemetry) telemetry.use(TelemetryFeature::SimdgroupMatrix);
    if (spillBytes != 0) telemetry.use(TelemetryFeature::ComputeSpill);
    return {.variant = variant};
}

/// The variant may be older than the wish to know more of it.
void ComputeCompile::completeReflection(const Outcome& outcome, const Variants::Completion& done) {
    if (!outcome.variant) return done(outcome);
    // Only the reflection bits of the records' answer count here. With none left, there is nothing
    // to fetch and `done` is called at once.
    const auto options =
        TLQPipelineOptionReflection & reflections().getOrCreateCompileOptions(
                                          request.options | basicReflection, reflectionKey.hash);
    if (options == 0) return done(outcome);
    // The closure copies `outcome`, since the reference may be gone when the answer comes. A
    // failure to reflect reaches the records through `status`, but `done` still gets the variant.
    request.device->compiler()->reflectionWithFunction(
        descriptor().computeFunction.get(), options, !request.async,
        [=, self = shared_from_this()](const Ref<platform::Data>& data, std::uint64_t status) {
            self->reflections().signalPending(options, data, self->reflectionKey.hash, status);
            done(outcome);
        });
}

}  // namespace Zarn
