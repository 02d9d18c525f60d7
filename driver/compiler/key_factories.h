/// Fills the keys of the application's functions from what a pipeline is made of.
#pragma once

#include "driver/compiler/user_keys.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

/// Tells apart what the runtime wants to know about a function under different compiler options.
struct ReflectionKey {
    TLQIdentifier hash{};  ///< zeros: whoever asked has no options

    static ReflectionKey initGPUCompilerSPIOptionsHash(const platform::Dictionary& options);
    friend bool operator==(const ReflectionKey&, const ReflectionKey&) = default;
};

namespace Zarn {

class Device;

// What compilers are told of the values of the API. `isOpen`: whatever the attachment says.
BlendWord blendWord(const TLQRenderPipelineColorAttachment& attachment, bool isOpen = false);
std::uint64_t logicOperationCode(std::uint64_t operation);

/// For the functions of one pipeline.
class UserProgramKeyFactory {
public:
    UserProgramKeyFactory(const Device& device, std::uint64_t pipelineOptions)
        : _device(device), _pipelineOptions(pipelineOptions) {}

    /// What the pipeline has for the stage beside its descriptor.
    struct Stage {
        Ref<platform::Data> descriptorData = {};
        bool hasDynamicLibraries = false;
    };

    ComputeProgramKey CreateComputeProgramKey(const TLQComputePipelineDescriptor& descriptor,
                                              const Stage& stage) const;

    /// `fragmentFlag` and the varyings come from the fragment program, if there is one.
    VertexProgramKey CreateVertexProgramKey(const TLQRenderPipelineDescriptor& descriptor,
                                            const Stage& stage, StageVaryings fragmentVaryings,
                                            bool fragmentFlag) const;
    /// Asks only for what the vertices put out; the fragment program is compiled for that.
    VertexProgramKey CreateVertexAnalysisKey(const TLQRenderPipelineDescriptor& descriptor) const;

    /// Pipelines without a mesh descriptor have no payload.
    MeshProgramKey CreateMeshProgramKey(const TLQRenderPipelineSettings& descriptor,
                                        std::uint64_t payloadBytes, const Stage& stage,
                                        StageVaryings fragmentVaryings, bool fragmentFlag) const;
    MeshProgramKey CreateMeshAnalysisKey(const TLQRenderPipelineSettings& descriptor,
                                         std::uint64_t payloadBytes, const Stage& stage) const;

    /// The flags are facts about the mesh program.
    ObjectProgramKey CreateObjectProgramKey(const TLQRenderPipelineSettings& descriptor,
                                            std::uint64_t payloadBytes, const Stage& stage,
                                            bool firstMeshFlag, bool secondMeshFlag) const;

    /// How the compiler is to treat render targets and primitive identifiers, where the
    /// environment decides about it.
    struct FragmentOverrides {
        std::uint32_t statelessPipeline = 0, lateBoundTargets = 0, primitiveIDStrategy = 0;
    };
    FragmentProgramKey CreateFragmentProgramKey(const TLQRenderPipelineSettings& descriptor,
                                                const _CorvicDrawBufferState& drawBuffers,
                                                const Stage& stage, StageVaryings vertexVaryings,
                                                const FragmentOverrides& overrides) const;

    TileProgramKey CreateTileProgramKey(const TLQTileRenderPipelineDescriptor& descriptor,
                                        const _CorvicDrawBufferState& drawBuffers,
                                        const Stage& stage) const;

    /// `descriptor` may be null. Visible functions take none.
    static DynamicLibraryKey CreateDynamicLibraryKey(
        const Device& device, const TLQComputePipelineDescriptor* descriptor);

private:
    CompileOptions compileOptions(const TLQPipelineSettings& descriptor,
                                  const TLQPipelineStage& stage, bool checksBounds) const;
    void fill(UserProgramKey& key, const TLQPipelineStage& linked, const Stage& stage) const;
    MeshProgramKey meshKey(const TLQRenderPipelineSettings& descriptor, std::uint64_t payloadBytes,
                           const Stage& stage) const;

    const Device& _device;
    const std::uint64_t _pipelineOptions;
};

}  // namespace Zarn
