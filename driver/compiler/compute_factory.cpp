/// Compute pipelines: the program of their function, linked to what the description adds.
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/function_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/word.h"

namespace Zarn {
namespace {

using ComputeRequest = FunctionRequest<TLQComputePipelineDescriptor>;

// Prepares a compile without starting it: the key under which the variant is known, and a closure
// that builds the variant from an image.
std::shared_ptr<ComputeCompile> newCompile(const ComputeRequest& request) {
    const auto& descriptor = *request.descriptor;
    auto& device = *request.pipeline.device;
    const auto& stage = request.stage;
    auto key =
        UserProgramKeyFactory(*device.impl(), request.pipeline.options)
            .CreateComputeProgramKey(descriptor, {stage.descriptorData, !stage.libraries.empty()});
    // The closure holds the device by reference, so the device must outlive it. The description of
    // the program is worked out now and held by value. The result is null if no variant can be
    // made.
    auto build = [&device, program = programRequest(stage, descriptor)](const auto& image) {
        auto variant = ComputeProgramVariant::make(*device.impl(), image, program);
        // Counted within the closure, thus once for a variant that is built and not for each
        // pipeline that uses it.
        if (variant && variant->reflection.telemetry) {
            device.telemetry().use(TelemetryFeature::SimdgroupMatrix);
        }
        return variant;
    };
    return std::make_shared<ComputeCompile>(request.stageRequest(), stage.program->compute,
                                            std::move(key), std::move(build));
}

// ---- Linking

/// None, if the description asks for no more threads than its libraries allow.
std::string threadLimitError(const TLQComputePipelineDescriptor& descriptor,
                             const ComputePipeline& pipeline) {
    // The variant's own maximum is compared, not that of the pipeline: the constructor of a linked
    // ComputePipeline has already lowered the latter to what the libraries allow, so it could
    // never exceed them.
    const auto wanted = pipeline.variant->maximumThreads,
               allowed = pipeline.linked.state.maxTPTGFromDylibs;
    // A descriptor value of 0 makes no demand, and the lower limit then applies without a message.
    // Otherwise 1024 wanted with 512 allowed is an error, while 512 with 512 is not.
    if (descriptor.maxTotalThreadsPerThreadgroup == 0 || wanted <= allowed) return {};
    return "maxTotalThreadsPerThreadgroup specified in the pipeline descriptor[" +
           std::to_string(wanted) +
           "] is larger than the values specified by the linked dynamic libraries[" +
           std::to_string(allowed) + "]";
}

/// None when linking fails; `error` may say why.
Ref<ZarnFenworFamilyComputePipeline> newPipeline(
    const ComputeRequest& request, const std::shared_ptr<const ComputeProgramVariant>& variant,
    std::string& error) {
    const auto& descriptor = *request.descriptor;
    const auto& linkage = request.stage.linkage;
    std::unique_ptr<ComputePipeline> implementation;
    if (linkage.isNeededBy(*variant)) {
        implementation = ComputePipeline::link(variant, linkage, error);
        // The libraries' limit is known only once linking is done, so a pipeline that linked well
        // may still be dropped here. On success the assignment also clears whatever text was in
        // `error`.
        if (implementation) error = threadLimitError(descriptor, *implementation);
        if (!implementation || !error.empty()) return nullptr;
    } else {
        // The variant runs as it is. ComputePipeline::link would store the linkage by itself; on
        // this way it has to be done by hand.
        implementation = std::make_unique<ComputePipeline>(variant);
        implementation->linkage = linkage;  // for functions that are added later
    }
    auto pipeline = platform::make<ZarnFenworFamilyComputePipeline>();
    // The pipeline object takes over the implementation. If this fails, no reason is written to
    // `error`, and finish puts in its general message.
    const bool isReady =
        pipeline->initWithDevice(request.pipeline.device.get(), descriptor.label,
                                 std::move(implementation), descriptor.resourceIndex);
    return isReady ? pipeline : nullptr;
}

// ---- What is told about a pipeline

/// What applications learn of the program, beside its arguments.
struct ComputeReflectionFlags : Word<ComputeReflectionFlags, std::uint64_t> {
    struct Spills : Flag<0> {};
    struct First : Flag<1> {};  ///< this one and the next two are the compiler's
    struct Second : Flag<2> {};
    struct Third : Flag<3> {};
    struct HasCommonData : Flag<4> {};
    using Fields = FieldList<Spills, First, Second, Third, HasCommonData>;
};

/// None without data of the compiler.
Ref<TLQComputePipelineReflection> newReflection(const ComputeRequest& request,
                                                const ComputeCompile& compile,
                                                ZarnFenworFamilyComputePipeline& pipeline) {
    // The reports are stored before the check, so the pipeline keeps them even if no reflection
    // comes of it. It reads them again when asked for the reflection of a single function.
    pipeline.reports = compile.reports(request.stage.libraries);
    const auto& data = pipeline.reports.reflectionData;
    if (!data) return nullptr;
    const auto& implementation = pipeline.impl();
    const auto& variant = *implementation.variant;
    auto reflection = platform::make<TLQComputePipelineReflection>();
    reflection->data = data;
    reflection->dynamicLibraries = request.stage.libraries;
    reflection->serializedStageInputDescriptor = compile.request.descriptorData;
    reflection->device = request.pipeline.device;
    reflection->options = request.pipeline.options | basicReflection;
    // Spills comes from the pipeline and the other flags from the variant. The pipeline's
    // stackBytes is the larger of the program's spill and the stack of the linked code, so a
    // program that spills nothing itself has the flag set when its linked code needs stack.
    reflection->flags =
        ComputeReflectionFlags{}
            .set<ComputeReflectionFlags::Spills>(implementation.stackBytes != 0)
            .set<ComputeReflectionFlags::First>(variant.reflection.first)
            .set<ComputeReflectionFlags::Second>(variant.reflection.second)
            .set<ComputeReflectionFlags::Third>(variant.reflection.third)
            .set<ComputeReflectionFlags::HasCommonData>(bool(variant.code.dataCommon))
            .raw();
    if (request.pipeline.options & TLQPipelineOptionPerformanceStatistics) {
        reflection->performanceStatistics = createPerformanceStatisticsDictionary(
            variant, "ComputeBufferPrefetch", compile.statistics);
    }
    if (request.pipeline.options & TLQPipelineOptionConstantSamplers) {
        reflection->constantSamplers = variant.constantSamplers();
    }
    return reflection;
}

// Last step of a request that has got its variant. The handler is called once, either with a
// pipeline or with an error.
void finish(const ComputeRequest& request, ComputeCompile& compile,
            const std::shared_ptr<const ComputeProgramVariant>& variant,
            const TLQReflectedComputePipelineHandler& handler) {
    std::string error;
    const auto pipeline = newPipeline(request, variant, error);
    if (!pipeline) {
        if (error.empty()) error = "Internal error during compute pipeline creation";
        return handler(nullptr, nullptr, pipelineError(error));
    }
    pipeline->functions = {request.stage.function->original(*request.pipeline.device)};
    pipeline->emitLabel(false);
    const bool isFromArchive = platform::get<bool>(
        compile.statistics, std::string(TLQCompileTimeStatisticsKeyCachedFunction));
    compile.tellCompileTimes(variant->statistics, !isFromArchive);
    // This also fills the reports of the pipeline. A null result is no failure: the handler then
    // gets the pipeline with neither reflection nor error.
    pipeline->reflection = newReflection(request, compile, *pipeline);
    handler(pipeline, pipeline->reflection, nullptr);
}

// What sets compute pipelines apart for the shared create and addToArchive: where the descriptor
// holds the function, how a compile is prepared, and what is done with its variant.
constexpr FunctionPipelineKind<TLQComputePipelineDescriptor, ComputeCompile,
                               TLQReflectedComputePipelineHandler>
    computePipelines{&TLQComputePipelineDescriptor::computeFunction, newCompile, finish};

}  // namespace

void UserCommonShaderFactory::createComputePipeline(TLQComputePipelineDescriptor* descriptor,
                                                    std::uint64_t options, bool async,
                                                    TLQReflectedComputePipelineHandler handler,
                                                    const CompileClient& client) {
    create(computePipelines, descriptor, newRequest(options, async, client), std::move(handler));
}

// The request is made with `async` false, because the result goes back as the return value and
// through `error`, with no handler to call later.
bool UserCommonShaderFactory::addComputePipelineFunctionsToArchive(
    TLQComputePipelineDescriptor* descriptor, std::uint64_t options, _TLQBinaryArchive* archive,
    Ref<TLQError>* error) {
    return addToArchive(computePipelines, descriptor,
                        PipelineRequest{&_device, options, false, {.destinationArchive = archive}},
                        error);
}

}  // namespace Zarn
