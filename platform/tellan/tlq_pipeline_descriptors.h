/// Descriptors of pipelines: the functions of each stage, what they are linked with, and the state
/// that compilers build into the code. What pipelines of several kinds have in common stands in
/// records of its own, so that a driver reads it in one way.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "platform/tellan/descriptor.h"
#include "platform/tellan/tlq_compiler.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_function.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanDevice;

class TLQPipelineLibrary final : public platform::Object {
public:
    Ref<_TLQPipelineCache> pipelineCache;
    bool disableRunTimeCompilation = false;

    Ref<TLQPipelineLibrary> copy() const;

    template <class V>
    void visit(V&& v) const {
        v(disableRunTimeCompilation);
    }
};

struct TLQPipelineBufferDescriptor {
    std::uint64_t mutability = 0;  ///< see `TLQMutability`

    template <class V>
    void visit(V&& v) const {
        v(mutability);
    }
};

/// What every pipeline can be told. Its name and its archives make no difference to its programs.
struct TLQPipelineSettings {
    TLQLabel label;
    std::vector<Ref<_TLQBinaryArchive>> binaryArchives;
    platform::Dictionary gpuCompilerSPIOptions, driverCompilerOptions;
    TLQPart<TLQPipelineLibrary> pipelineLibrary;
    std::uint64_t compilerTimeoutInSeconds = 0;
    std::uint64_t resourceIndex = 0;
    bool forceResourceIndex = false;

    /// Without a script, archives do not know the functions of the pipeline.
    virtual Ref<platform::Data> newPipelineScript() const { return nullptr; }

    template <class V>
    void visit(V&& v) const {
        v(platform::valueHash(gpuCompilerSPIOptions), platform::valueHash(driverCompilerOptions),
          pipelineLibrary, compilerTimeoutInSeconds, resourceIndex, forceResourceIndex);
    }
};

inline std::vector<TLQIdentifier> TLQIdentifiers(const std::vector<Ref<_TLQFunction>>& functions) {
    std::vector<TLQIdentifier> identifiers;
    for (const auto& function : functions) {
        identifiers.push_back(function ? function->bitCodeHash() : TLQIdentifier{});
    }
    return identifiers;
}

/// What the function of a stage is linked with, and what it may rely on. Functions count by their
/// identity, libraries by their code.
struct TLQPipelineStage {
    TLQPart<TLQLinkedFunctions> linkedFunctions;
    std::vector<Ref<_TLQDynamicLibrary>> preloadedLibraries;
    std::array<TLQPipelineBufferDescriptor, 31> buffers;
    bool supportAddingBinaryFunctions = false;
    std::uint64_t maxCallStackDepth = 1;

    template <class V>
    void visit(V&& v) const {
        std::vector<std::uint64_t> libraries;
        for (const auto& library : preloadedLibraries) {
            libraries.push_back(platform::valueHash(library->binaryData()));
        }
        const auto none = platform::make<TLQLinkedFunctions>();
        const auto& linked = linkedFunctions ? *linkedFunctions : *none;
        std::vector<std::string> groups;
        std::vector<std::vector<TLQIdentifier>> members;
        for (const auto& [name, functions] : linked.groups) {
            groups.push_back(name);
            members.push_back(TLQIdentifiers(functions));
        }
        v(TLQIdentifiers(linked.functions), TLQIdentifiers(linked.binaryFunctions),
          TLQIdentifiers(linked.privateFunctions), groups, members, libraries, buffers,
          supportAddingBinaryFunctions, maxCallStackDepth);
    }
};

class TLQComputePipelineDescriptor final : public TLQDescriptor<TLQComputePipelineDescriptor>,
                                           public TLQPipelineSettings,
                                           public TLQPipelineStage {
public:
    Ref<_TLQFunction> computeFunction;
    std::uint64_t maxTotalThreadsPerThreadgroup = 0;  ///< 0: not set
    TLQSize requiredThreadsPerThreadgroup;            ///< zeros: not set
    bool threadGroupSizeIsMultipleOfThreadExecutionWidth = false;
    /// For functions that find textures and samplers in argument buffers, if they use any.
    bool supportIndirectCommandBuffers = false;
    bool needsCustomBorderColorSamplers = false;
    std::uint64_t textureWriteRoundingMode = 0;
    std::uint64_t maxAccelerationStructureTraversalDepth = 0;
    TLQRelocations relocations;  ///< resolved when the program is linked; no part of its code

    Ref<platform::Data> newPipelineScript() const override;
    /// What the compiler is told of the pipeline.
    Ref<platform::Data> newSerializedComputeData() const;
    bool validateWithDevice(GantrelTellanDevice* device, Ref<TLQError>* error = nullptr) const;

    template <class V>
    void visit(V&& v) const {
        v(static_cast<const TLQPipelineSettings&>(*this),
          static_cast<const TLQPipelineStage&>(*this), TLQIdentifiers({computeFunction}),
          maxTotalThreadsPerThreadgroup, supportIndirectCommandBuffers,
          needsCustomBorderColorSamplers, textureWriteRoundingMode,
          maxAccelerationStructureTraversalDepth, requiredThreadsPerThreadgroup,
          threadGroupSizeIsMultipleOfThreadExecutionWidth);
    }
};

// ---- Render pipelines

struct TLQRenderPipelineColorAttachment {
    std::uint64_t pixelFormat = TLQPixelFormatNone;
    std::uint64_t writeMask = TLQColorWriteMaskAll;
    std::uint64_t blendingState = TLQBlendingStateOff;
    std::uint64_t rgbBlendOperation = TLQBlendOperationAdd;
    std::uint64_t alphaBlendOperation = TLQBlendOperationAdd;
    std::uint64_t sourceRGBBlendFactor = TLQBlendFactorOne;
    std::uint64_t sourceAlphaBlendFactor = TLQBlendFactorOne;
    std::uint64_t destinationRGBBlendFactor = TLQBlendFactorZero;
    std::uint64_t destinationAlphaBlendFactor = TLQBlendFactorZero;

    template <class V>
    void visit(V&& v) const {
        v(pixelFormat, writeMask, blendingState, rgbBlendOperation, alphaBlendOperation,
          sourceRGBBlendFactor, sourceAlphaBlendFactor, destinationRGBBlendFactor,
          destinationAlphaBlendFactor);
    }
};
using TLQRenderPipelineColorAttachments = std::array<TLQRenderPipelineColorAttachment, 8>;

inline constexpr std::uint32_t TLQNoVisibilityGroup = 0xFFFFFFFF;

// Version 4 has no formats for them: the render pass decides.
inline constexpr std::uint64_t TLQPixelFormatUnspecializedDepth = 651,
                               TLQPixelFormatUnspecializedStencil = 652;

/// What pipelines that shade pixels have in common, whether vertices or meshes feed them.
struct TLQRenderPipelineSettings : TLQPipelineSettings {
    Ref<_TLQFunction> fragmentFunction, objectFunction, meshFunction;
    TLQPipelineStage fragment, object, mesh;
    TLQRenderPipelineColorAttachments colorAttachments;
    std::uint64_t depthAttachmentPixelFormat = TLQPixelFormatNone,
                  stencilAttachmentPixelFormat = TLQPixelFormatNone;
    std::uint64_t rasterSampleCount = 1;
    std::uint64_t colorSampleCount = 0;  ///< 0: as many as `rasterSampleCount`
    std::uint32_t sampleMask = 0xFFFFFFFF;
    float sampleCoverage = 1;
    bool sampleCoverageInvert = false;
    bool openGLModeEnabled = false;
    bool isRasterizationEnabled = true;
    bool isLogicOperationEnabled = false;
    std::uint64_t logicOperation = 0;
    bool isAlphaTestEnabled = false;
    std::uint64_t alphaTestFunction = 0;
    bool isPointSmoothEnabled = false;
    std::uint64_t alphaToCoverageState = 0, alphaToOneState = 0;
    std::uint64_t textureWriteRoundingMode = 0;
    bool needsCustomBorderColorSamplers = false;
    /// For functions that find textures and samplers in argument buffers, if they use any.
    bool supportIndirectCommandBuffers = false;
    std::uint64_t maxVertexAmplificationCount = 1;
    std::uint64_t colorAttachmentMappingState = TLQColorAttachmentMappingStateIdentity;
    std::uint32_t privateWord = 0;
    /// Pipelines of one group are shaded together. No part of their programs.
    std::uint32_t explicitVisibilityGroupID = TLQNoVisibilityGroup;
    // Zeros: the functions say it.
    std::uint64_t maxTotalThreadsPerObjectThreadgroup = 0, maxTotalThreadsPerMeshThreadgroup = 0;
    TLQSize requiredThreadsPerObjectThreadgroup, requiredThreadsPerMeshThreadgroup;
    bool objectThreadgroupSizeIsMultipleOfThreadExecutionWidth = false,
         meshThreadgroupSizeIsMultipleOfThreadExecutionWidth = false;

    /// What the compilers of the stages are told of the pipeline.
    Ref<platform::Data> newSerializedFragmentData() const;
    Ref<platform::Data> newSerializedMeshData() const;
    Ref<platform::Data> newSerializedObjectData() const;
    Ref<platform::Data> newPipelineScript() const override;

    template <class V>
    void visit(V&& v) const {
        v(static_cast<const TLQPipelineSettings&>(*this), fragment, object, mesh, colorAttachments,
          depthAttachmentPixelFormat, stencilAttachmentPixelFormat, rasterSampleCount,
          colorSampleCount, sampleMask, sampleCoverage, sampleCoverageInvert, openGLModeEnabled,
          isRasterizationEnabled, isLogicOperationEnabled, logicOperation, isAlphaTestEnabled,
          alphaTestFunction, isPointSmoothEnabled, alphaToCoverageState, alphaToOneState,
          textureWriteRoundingMode, needsCustomBorderColorSamplers, supportIndirectCommandBuffers,
          maxVertexAmplificationCount, colorAttachmentMappingState, privateWord,
          explicitVisibilityGroupID, maxTotalThreadsPerObjectThreadgroup,
          maxTotalThreadsPerMeshThreadgroup, requiredThreadsPerObjectThreadgroup,
          requiredThreadsPerMeshThreadgroup, objectThreadgroupSizeIsMultipleOfThreadExecutionWidth,
          meshThreadgroupSizeIsMultipleOfThreadExecutionWidth,
          TLQIdentifiers({fragmentFunction, objectFunction, meshFunction}));
    }
};

class TLQRenderPipelineDescriptor final : public TLQDescriptor<TLQRenderPipelineDescriptor>,
                                          public TLQRenderPipelineSettings {
public:
    Ref<_TLQFunction> vertexFunction;
    TLQPipelineStage vertex;
    std::uint64_t inputPrimitiveTopology = 0;  ///< 1: points
    std::uint32_t clipDistanceEnableMask = 0, vertexDepthCompareClampMask = 0;
    std::uint64_t vertexAmplificationMode = 0;
    std::uint64_t tessellationPartitionMode = 0, tessellationFactorStepFunction = 0;
    std::uint64_t tessellationFactorFormat = 0, tessellationOutputWindingOrder = 0;
    std::uint64_t maxTessellationFactor = 16;
    bool isTessellationFactorScaleEnabled = false;
    // With a mesh function in place of the vertex function. Zeros: the functions say it.
    std::uint64_t pipelineMemoryLength = 0;
    TLQSize maxPipelineChildren;

    Ref<platform::Data> newSerializedVertexData() const;
    bool validateWithDevice(GantrelTellanDevice* device, Ref<TLQError>* error = nullptr) const;

    template <class V>
    void visit(V&& v) const {
        v(static_cast<const TLQRenderPipelineSettings&>(*this), vertex, inputPrimitiveTopology,
          clipDistanceEnableMask, vertexDepthCompareClampMask, vertexAmplificationMode,
          tessellationPartitionMode, tessellationFactorStepFunction, tessellationFactorFormat,
          tessellationOutputWindingOrder, maxTessellationFactor, isTessellationFactorScaleEnabled,
          pipelineMemoryLength, maxPipelineChildren, TLQIdentifiers({vertexFunction}));
    }
};

class TLQMeshRenderPipelineDescriptor final : public TLQDescriptor<TLQMeshRenderPipelineDescriptor>,
                                              public TLQRenderPipelineSettings {
public:
    // Zeros: the functions say it.
    std::uint64_t payloadMemoryLength = 0;              ///< that an object threadgroup hands on
    TLQSize maxThreadgroupsPerMeshGrid;                 ///< that it starts
    std::uint64_t maxTotalThreadgroupsPerMeshGrid = 0;  ///< 0: 1024

    bool validateWithDevice(GantrelTellanDevice* device, Ref<TLQError>* error = nullptr) const;

    template <class V>
    void visit(V&& v) const {
        v(static_cast<const TLQRenderPipelineSettings&>(*this), payloadMemoryLength,
          maxThreadgroupsPerMeshGrid, maxTotalThreadgroupsPerMeshGrid);
    }
};

class TLQTileRenderPipelineDescriptor final : public TLQDescriptor<TLQTileRenderPipelineDescriptor>,
                                              public TLQPipelineSettings,
                                              public TLQPipelineStage {
public:
    Ref<_TLQFunction> tileFunction;
    TLQRenderPipelineColorAttachments colorAttachments;  ///< only the formats count
    std::uint64_t sampleCount = 1;
    std::uint64_t rasterSampleCount = 0, colorSampleCount = 0;  ///< 0: `sampleCount`
    std::uint64_t textureWriteRoundingMode = 0;
    std::uint64_t maxTotalThreadsPerThreadgroup = 0;
    bool threadgroupSizeMatchesTileSize = false;

    Ref<platform::Data> newPipelineScript() const override;
    Ref<platform::Data> newSerializedTileData() const;
    bool validateWithDevice(GantrelTellanDevice* device, Ref<TLQError>* error = nullptr) const;

    template <class V>
    void visit(V&& v) const {
        v(static_cast<const TLQPipelineSettings&>(*this),
          static_cast<const TLQPipelineStage&>(*this), colorAttachments, sampleCount,
          rasterSampleCount, colorSampleCount, textureWriteRoundingMode,
          maxTotalThreadsPerThreadgroup, threadgroupSizeMatchesTileSize,
          TLQIdentifiers({tileFunction}));
    }
};

/// Functions that were compiled by themselves, for a pipeline that exists.
class TLQRenderPipelineFunctionsDescriptor final : public platform::Object {
public:
    std::vector<Ref<_TLQFunction>> vertexAdditionalBinaryFunctions,
        fragmentAdditionalBinaryFunctions, tileAdditionalBinaryFunctions,
        objectAdditionalBinaryFunctions, meshAdditionalBinaryFunctions;
};
