/// Version 4 of the API describes pipelines in its own way. This makes the classic descriptions of
/// them, which are all that the factories know.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/compiler/shader_factory.h"
#include "driver/device/fenwor_device.h"
#include "platform/gantrel/compiler.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace Zarn {

/// For one request: every function that it names is made with the same archives.
class Tellan4To3ConversionUtility {
public:
    using BinaryArchives = std::vector<Ref<_TLQBinaryArchive>>;

    const Ref<ZarnFenworFamilyDevice> device;
    const BinaryArchives binaryArchives = {};
    const Ref<_TLQBinaryArchive> destinationArchive = {};
    const bool failOnMiss = false;                    ///< of the archives
    const Ref<_TLQBinaryArchive> lookupArchive = {};  ///< that has the pipeline, or nobody

    /// Why a function could not be made; of several reasons the first. What was converted is of no
    /// use then.
    Ref<TLQError> error = {};

    /// None without a descriptor.
    Ref<TLQComputePipelineDescriptor> createTLQComputePipelineDescriptor(
        const TLQ4ComputePipelineDescriptor* descriptor,
        const TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor);
    Ref<TLQRenderPipelineDescriptor> createTLQRenderPipelineDescriptor(
        const TLQ4RenderPipelineDescriptor& descriptor,
        const TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor);
    Ref<TLQMeshRenderPipelineDescriptor> createTLQMeshRenderPipelineDescriptor(
        const TLQ4MeshRenderPipelineDescriptor& descriptor,
        const TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor);
    Ref<TLQTileRenderPipelineDescriptor> createTLQTileRenderPipelineDescriptor(
        const TLQ4TileRenderPipelineDescriptor& descriptor,
        const TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor);
    /// What a pipeline is specialized with.
    static TLQRenderPipelineSettings convertTargets(
        const TLQ4ShadingPipelineDescriptor& descriptor);
    /// None, and no error, when a library does not have the function.
    Ref<_TLQFunction> createFunction(const TLQ4FunctionDescriptor* descriptor);

    /// For the compile of a function by itself.
    Ref<TLQFunctionDescriptor> createTLQFunctionDescriptor(
        const TLQ4BinaryFunctionDescriptor& descriptor) const;
    CompileClient client(platform::Object* compilerTask) const {
        return {destinationArchive, compilerTask, true, lookupArchive};
    }

    /// Answers the options of the request. Those for the compiler go into the settings.
    static std::uint64_t convertPipelineOptions(const TLQ4PipelineOptions* options,
                                                TLQPipelineSettings& settings);
    /// The classic archives behind those that an application wants to be asked.
    static BinaryArchives convertBinaryArchives(const TLQ4CompilerTaskOptions* options);
    static std::vector<Ref<_TLQFunction>> getBinaryFunctions(
        const std::vector<Ref<_TLQ4BinaryFunction>>& functions);

private:
    struct NamedFunction {
        Ref<TLQLibrary> library;
        std::string name;
    };
    NamedFunction findFunction(const TLQ4FunctionDescriptor* descriptor);
    Ref<TLQLibrary> createStitchedLibrary(const TLQ4StitchedFunctionDescriptor& descriptor);
    std::vector<Ref<_TLQFunction>> createFunctions(const TLQ4FunctionDescriptors& descriptors);
    Ref<TLQLinkedFunctions> createLinkedFunctions(const TLQ4StaticLinkingDescriptor& descriptor);
    void convertStage(const TLQ4StaticLinkingDescriptor* staticLinking,
                      const TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinking,
                      TLQPipelineStage& stage);
    void convertCommon(const TLQ4PipelineDescriptor& descriptor, TLQPipelineSettings& settings);
    /// What pipelines that shade pixels have in common.
    TLQRenderPipelineSettings convertShading(
        const TLQ4ShadingPipelineDescriptor& descriptor,
        const TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor);
    /// For a function that the pipeline may do without, but not when it is named.
    Ref<_TLQFunction> createOptionalFunction(const TLQ4FunctionDescriptor* descriptor,
                                             const char* member);
    void keepFirst(Ref<TLQError> reason);
};

}  // namespace Zarn
