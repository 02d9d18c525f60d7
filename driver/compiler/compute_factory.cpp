/// Compute pipelines: the program of their function, linked to what the description adds.
#include <algorithm>
#include <optional>

#include "driver/compiler/compute_compile.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

namespace Zarn {
namespace {

Ref<TLQError> pipelineError(const std::string& message) {
    return compileError(TLQCompilerErrorFatal, message);
}

/// None, if the descriptor can be used.
Ref<TLQError> validate(const TLQComputePipelineDescriptor* descriptor,
                       GantrelTellanDevice* device) {
    if (!descriptor) return pipelineError("pipeline descriptor is nil");
    Ref<TLQError> error;
    if (descriptor->validateWithDevice(device, &error)) return nullptr;
    return pipelineError(error ? error->description : "");
}

// ---- Linking

/// What the description adds to the program. None when something of it was not compiled for that.
std::optional<ComputeLinkage> linkageOf(const ComputeRequest& request) {
    const auto& descriptor = *request.descriptor;
    ComputeLinkage linkage{.relocations = descriptor.relocations,
                           .maxCallStackDepth = std::uint32_t(
                               std::min<std::uint64_t>(descriptor.maxCallStackDepth, ~0u))};
    for (const auto& library : request.libraries) {
        auto ours = platform::cast<ZarnFenworFamilyDynamicLibrary>(library);
        if (!ours) return std::nullopt;
        linkage.libraries.push_back({std::move(ours), library->relocations});
    }
    if (const auto& linked = descriptor.linkedFunctions) {
        linkage.functions = linked->functions;
        if (!linkage.addBinaryFunctions(linked->binaryFunctions)) return std::nullopt;
    }
    return linkage;
}

bool needsLinking(const ComputeProgramVariant& variant, const ComputeLinkage& linkage,
                  const TLQLinkedFunctions* linked) {
    return linkage.any() || (linked && !linked->privateFunctions.empty()) ||
           !variant.linkInfo().externalReferences.empty();
}

/// None, if the description asks for no more threads than its libraries allow.
std::string threadLimitError(const TLQComputePipelineDescriptor& descriptor,
                             const ComputePipeline& pipeline) {
    const auto wanted = pipeline.variant->maximumThreads, allowed = pipeline.linkedThreadLimit;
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
    auto linkage = linkageOf(request);
    if (!linkage) return nullptr;
    std::unique_ptr<ComputePipeline> implementation;
    if (needsLinking(*variant, *linkage, descriptor.linkedFunctions.get())) {
        implementation = ComputePipeline::link(*variant, *linkage, error);
        if (implementation) error = threadLimitError(descriptor, *implementation);
        if (!implementation || !error.empty()) return nullptr;
    } else {
        implementation = std::make_unique<ComputePipeline>(variant);
    }
    auto pipeline = platform::make<ZarnFenworFamilyComputePipeline>();
    const bool isReady =
        pipeline->initWithDevice(request.device.get(), descriptor.label, std::move(implementation),
                                 *std::move(linkage), descriptor.resourceIndex);
    return isReady ? pipeline : nullptr;
}

// ---- What is told about a pipeline

/// None without data of the compiler.
Ref<TLQComputePipelineReflection> newReflection(const ComputeCompile& compile,
                                                const ComputePipeline& pipeline) {
    const auto& request = compile.request;
    auto data = request.program->compute.reflections.getReflectionData(compile.reflectionKey.hash);
    if (!data) return nullptr;
    const auto& variant = *pipeline.variant;
    auto reflection = platform::make<TLQComputePipelineReflection>();
    reflection->data = std::move(data);
    reflection->dynamicLibraries = request.libraries;
    reflection->serializedStageInputDescriptor = request.descriptor->newSerializedComputeData();
    reflection->device = request.device;
    reflection->options = request.options | ComputeCompile::basicReflection;
    reflection->flags = (pipeline.stackBytes != 0) | variant.reflection.first << 1 |
                        variant.reflection.second << 2 | variant.reflection.third << 3 |
                        bool(variant.code.dataCommon) << 4;
    if (request.options & TLQPipelineOptionPerformanceStatistics) {
        auto statistics = createPerformanceStatisticsDictionary(variant.statistics);
        statistics[std::string(TLQPipelinePerformanceKeyCompileTimeStatistics)] =
            compile.statistics;
        reflection->performanceStatistics = std::move(statistics);
    }
    return reflection;
}

void tellCompileTimes(const ComputeCompile& compile, const ComputeProgramVariant& variant) {
    auto statistics = compile.statistics;
    if (statistics.empty() || !(compile.request.options & TLQPipelineOptionCompileTimeStatistics)) {
        return;
    }
    const auto key = [](std::string_view text) { return std::string(text); };
    if (!platform::get<bool>(statistics, key(TLQCompileTimeStatisticsKeyCachedFunction))) {
        statistics[key(TLQCompileTimeStatisticsKeyPipelineTotal)] =
            platform::hostTicks() - compile.request.start;
    }
    statistics[key(TLQPipelinePerformanceKeyInstructionCount)] = variant.statistics.instructions;
    statistics[key(TLQPipelinePerformanceKeyTemporaryRegisterCount)] =
        variant.statistics.temporaryRegisters;
    _TLQAddCompilePipelinePerformanceStatistics(statistics,
                                                TLQCompileTimeStatisticsKeyPipelinesCompute);
}

void finish(const ComputeCompile& compile, const ComputeCompile::Outcome& outcome,
            const TLQReflectedComputePipelineHandler& handler) {
    if (!outcome.variant) {
        return handler(nullptr, nullptr, compileError(outcome.status, outcome.message));
    }
    std::string error;
    const auto pipeline = newPipeline(compile.request, outcome.variant, error);
    if (!pipeline) {
        if (error.empty()) error = "Internal error during compute pipeline creation";
        return handler(nullptr, nullptr, pipelineError(error));
    }
    pipeline->emitLabel();
    tellCompileTimes(compile, *outcome.variant);
    pipeline->reflection = newReflection(compile, pipeline->impl());
    handler(pipeline, pipeline->reflection, nullptr);
}

}  // namespace

std::optional<ComputeRequest> UserCommonShaderFactory::prepare(
    TLQComputePipelineDescriptor* descriptor, std::uint64_t options, Ref<TLQError>& error) {
    error = validate(descriptor, &_device);
    if (error) return std::nullopt;
    ComputeRequest request{.device = &_device, .descriptor = descriptor, .options = options};
    if (_TLQCompilePerformanceStatisticsEnabled()) {
        request.options |= TLQPipelineOptionCompileTimeStatistics;
    }
    request.libraries = loadDynamicLibrariesForFunctions(descriptor->computeFunction.get(),
                                                         descriptor->linkedFunctions.get(),
                                                         descriptor->preloadedLibraries, &error);
    if (error) return std::nullopt;
    request.program = programOf(*descriptor->computeFunction);
    return request;
}

void UserCommonShaderFactory::createComputePipeline(TLQComputePipelineDescriptor* descriptor,
                                                    std::uint64_t options, bool async,
                                                    TLQReflectedComputePipelineHandler handler) {
    Ref<TLQError> error;
    auto request = prepare(descriptor, options, error);
    if (!request) return handler(nullptr, nullptr, error);
    request->async = async;
    if (async) request->descriptor = descriptor->copy();  // the application may change its own
    const auto compile = std::make_shared<ComputeCompile>(*std::move(request));
    compile->createComputeProgramVariant(
        [compile, handler = std::move(handler)](const auto& outcome) {
            finish(*compile, outcome, handler);
        });
}

bool UserCommonShaderFactory::addComputePipelineFunctionsToArchive(
    TLQComputePipelineDescriptor* descriptor, std::uint64_t options, _TLQBinaryArchive* archive,
    Ref<TLQError>* error) {
    Ref<TLQError> failure;
    if (auto request = prepare(descriptor, options, failure)) {
        request->destinationArchive = archive;
        std::make_shared<ComputeCompile>(*std::move(request))
            ->createComputeProgramVariant([&](const auto& outcome) {
                if (!outcome.variant) failure = compileError(outcome.status, outcome.message);
            });
    }
    if (error) *error = failure;
    return !failure;
}

}  // namespace Zarn
