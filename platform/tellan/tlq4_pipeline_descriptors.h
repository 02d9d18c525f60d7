/// How version 4 of the API describes pipelines. Functions are described where the classic API
/// takes them ready-made, and what is linked at run time is described apart, so that the same
/// pipeline can be made with other libraries.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/tellan/descriptor.h"
#include "platform/tellan/tlq_function.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "platform/tellan/tlq_types.h"

// ---- Functions

/// Equal descriptors stand for the same function.
class TLQ4FunctionDescriptor : public platform::Object {
public:
    virtual bool isEqual(const TLQ4FunctionDescriptor& other) const = 0;
};
using TLQ4FunctionDescriptors = std::vector<Ref<TLQ4FunctionDescriptor>>;

class TLQ4LibraryFunctionDescriptor final : public TLQ4FunctionDescriptor {
public:
    Ref<TLQLibrary> library;
    std::string name;

    bool isEqual(const TLQ4FunctionDescriptor& other) const override;
};

/// A function whose constants are known.
class TLQ4SpecializedFunctionDescriptor final : public TLQ4FunctionDescriptor {
public:
    Ref<TLQ4FunctionDescriptor> functionDescriptor;
    platform::Dictionary constantValues;
    std::string specializedName;

    bool isEqual(const TLQ4FunctionDescriptor& other) const override;
};

/// A function that calls others, as the graph says.
class TLQ4StitchedFunctionDescriptor final : public TLQ4FunctionDescriptor {
public:
    TLQ4FunctionDescriptors functionDescriptors;
    Ref<TLQFunctionStitchingGraph> functionGraph;

    bool isEqual(const TLQ4FunctionDescriptor& other) const override;
};

// ---- What is linked

class TLQ4StaticLinkingDescriptor final : public platform::Object {
public:
    TLQ4FunctionDescriptors functionDescriptors, privateFunctionDescriptors;
    std::map<std::string, TLQ4FunctionDescriptors> groups;
};

/// A function that was compiled by itself, for pipelines to link.
class _TLQ4BinaryFunction : public platform::Object {
public:
    /// For pipelines that are made from now on.
    virtual void setRelocations(TLQRelocations relocations) = 0;
    /// None for functions of another type.
    virtual Ref<_TLQDynamicLibrary> dynamicLibrary() const = 0;
    virtual Ref<platform::Object> intersectionProgram() const = 0;
    virtual Ref<platform::Object> debugInstrumentationData() const = 0;
};

class TLQ4PipelineStageDynamicLinkingDescriptor final : public platform::Object {
public:
    std::uint64_t maxCallStackDepth = 1;
    std::vector<Ref<_TLQDynamicLibrary>> preloadedLibraries;
    std::vector<Ref<_TLQ4BinaryFunction>> binaryLinkedFunctions;
};

class TLQ4RenderPipelineDynamicLinkingDescriptor final : public platform::Object {
public:
    Ref<TLQ4PipelineStageDynamicLinkingDescriptor> vertexLinkingDescriptor,
        fragmentLinkingDescriptor, tileLinkingDescriptor, objectLinkingDescriptor,
        meshLinkingDescriptor;
};

/// For a pipeline that exists.
class TLQ4RenderPipelineBinaryFunctionsDescriptor final : public platform::Object {
public:
    std::vector<Ref<_TLQ4BinaryFunction>> vertexAdditionalBinaryFunctions,
        fragmentAdditionalBinaryFunctions, tileAdditionalBinaryFunctions,
        objectAdditionalBinaryFunctions, meshAdditionalBinaryFunctions;
};

// ---- Pipelines

struct TLQ4ShaderValidationConfig {
    bool enableBoundsChecking = false;
    bool enableThreadgroupMemoryChecks = false;
    bool enableTextureChecks = false;
    bool enableResourceUsageValidation = false;
    bool enableStackOverflow = false;
};

class TLQ4PipelineOptions final : public platform::Object {
public:
    std::uint64_t shaderReflection = 0;  ///< bits 0 and 1
    std::uint64_t shaderValidation = 0;  ///< 1: enabled
    std::optional<TLQ4ShaderValidationConfig> shaderValidationConfig;
    bool enablePerformanceStatistics = false;
    bool enablePostVertexDump = false, enablePostMeshDump = false;
    bool enableResourcePatchingInstrumentation = false;
    bool enableResourceUsageInstrumentation = false;
    bool enableAccelerationStructureViewerInstrumentation = false;
    std::uint32_t maxNumRegisters = 0;  ///< 0: the compiler decides
};

/// Of any kind.
class TLQ4PipelineDescriptor : public platform::Object {
public:
    TLQLabel label;
    Ref<TLQ4PipelineOptions> options;
    std::uint64_t resourceIndex = 0;
    bool forceResourceIndex = false;
};

class TLQ4ComputePipelineDescriptor final : public TLQ4PipelineDescriptor {
public:
    Ref<TLQ4FunctionDescriptor> computeFunctionDescriptor;
    Ref<TLQ4StaticLinkingDescriptor> staticLinkingDescriptor;
    bool supportBinaryLinking = false;
    bool supportIndirectCommandBuffers = false;       ///< see `TLQComputePipelineDescriptor`
    std::uint64_t maxTotalThreadsPerThreadgroup = 0;  ///< 0: not set
    TLQSize requiredThreadsPerThreadgroup;            ///< zeros: not set
    bool threadGroupSizeIsMultipleOfThreadExecutionWidth = false;
};

/// What pipelines that shade pixels have in common, whether vertices or meshes feed them.
class TLQ4ShadingPipelineDescriptor : public TLQ4PipelineDescriptor {
public:
    Ref<TLQ4FunctionDescriptor> fragmentFunctionDescriptor;
    Ref<TLQ4StaticLinkingDescriptor> fragmentStaticLinkingDescriptor;
    bool supportFragmentBinaryLinking = false;
    bool supportIndirectCommandBuffers = false;  ///< see `TLQComputePipelineDescriptor`
    /// Formats, blending and write masks may be left for when the pipeline is specialized.
    TLQRenderPipelineColorAttachments colorAttachments;
    std::uint64_t colorAttachmentMappingState = TLQColorAttachmentMappingStateIdentity;
    std::uint64_t rasterSampleCount = 1;
    std::uint64_t colorSampleCount = 0;  ///< 0: as many as `rasterSampleCount`
    std::uint64_t alphaToCoverageState = 0, alphaToOneState = 0;  ///< 1: enabled
    bool isRasterizationEnabled = true;
    std::uint64_t maxVertexAmplificationCount = 1;
};

class TLQ4RenderPipelineDescriptor final : public TLQ4ShadingPipelineDescriptor {
public:
    Ref<TLQ4FunctionDescriptor> vertexFunctionDescriptor;
    Ref<TLQ4StaticLinkingDescriptor> vertexStaticLinkingDescriptor;
    bool supportVertexBinaryLinking = false;
    std::uint64_t inputPrimitiveTopology = 0;  ///< 1: points
};

class TLQ4MeshRenderPipelineDescriptor final : public TLQ4ShadingPipelineDescriptor {
public:
    Ref<TLQ4FunctionDescriptor> objectFunctionDescriptor, meshFunctionDescriptor;
    Ref<TLQ4StaticLinkingDescriptor> objectStaticLinkingDescriptor, meshStaticLinkingDescriptor;
    bool supportObjectBinaryLinking = false, supportMeshBinaryLinking = false;
    // Zeros: the functions say it.
    std::uint64_t payloadMemoryLength = 0;
    std::uint64_t maxTotalThreadgroupsPerMeshGrid = 0;
    std::uint64_t maxTotalThreadsPerObjectThreadgroup = 0, maxTotalThreadsPerMeshThreadgroup = 0;
    TLQSize requiredThreadsPerObjectThreadgroup, requiredThreadsPerMeshThreadgroup;
    bool objectThreadgroupSizeIsMultipleOfThreadExecutionWidth = false,
         meshThreadgroupSizeIsMultipleOfThreadExecutionWidth = false;
};

class TLQ4TileRenderPipelineDescriptor final : public TLQ4PipelineDescriptor {
public:
    Ref<TLQ4FunctionDescriptor> tileFunctionDescriptor;
    Ref<TLQ4StaticLinkingDescriptor> staticLinkingDescriptor;
    bool supportBinaryLinking = false;
    TLQRenderPipelineColorAttachments colorAttachments;  ///< only the formats count
    std::uint64_t rasterSampleCount = 1;
    std::uint64_t maxTotalThreadsPerThreadgroup = 0;  ///< 0: not set
    bool threadgroupSizeMatchesTileSize = false;
};

class TLQ4BinaryFunctionDescriptor final : public platform::Object {
public:
    Ref<TLQ4FunctionDescriptor> functionDescriptor;
    std::uint64_t options = 0;
    Ref<TLQ4PipelineOptions> pipelineOptions;
};
