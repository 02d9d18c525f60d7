/// Render pipelines: the programs of their stages with everything that they may call, and the state
/// that is fixed with them. Encoders and indirect commands read them without a lock; nothing
/// changes once a pipeline has been made.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/framebuffer_access.h"
#include "driver/compiler/framebuffer_compiler_config.h"
#include "driver/compiler/function_table_copies.h"
#include "driver/compiler/indirect_pipeline.h"
#include "driver/compiler/mesh_limits.h"
#include "driver/compiler/program_linkage.h"
#include "driver/compiler/specializable_state.h"
#include "driver/hardware/raster_state_words.h"
#include "driver/programs/fragment_variant.h"
#include "driver/programs/geometry_variants.h"
#include "driver/programs/vertex_variant.h"
#include "driver/submission/spill_info.h"
#include "platform/gantrel/pipeline_state.h"

namespace Zarn {

/// A stage of a pipeline; without a variant the pipeline has no such stage.
template <class Variant>
struct PipelineStage {
    PipelineStage() = default;
    /// A program that calls nobody. The driver's own stay so.
    PipelineStage(std::shared_ptr<const Variant> program);

    std::shared_ptr<const Variant> variant = {};
    LinkedCode linked = {};
    FunctionHandles functions = {};
    ProgramLinkage linkage = {};  ///< as it was linked
    EarlierFunctions earlier = {};

    /// Links the program, or a copy of it, if it has to be linked. False, and why, when that fails.
    bool link(ProgramLinkage wanted, const TLQHeld<GantrelTellanDevice>& device,
              std::string& error);
    /// Takes a copy of the program, linked as it is. `handles` gets those of its functions, for
    /// tables that hold the old ones. False without memory.
    bool copyProgram(FunctionTableCopies::HandleMap& handles);
    void addMemory(PipelineMemory& memory) const;
};

/// Either vertices or meshes, with or without fragments, or a program for tiles.
struct RenderPipelineStages {
    PipelineStage<VertexProgramVariant> vertex = {};
    PipelineStage<FragmentProgramVariant> fragment = {};
    PipelineStage<TileProgramVariant> tile = {};
    PipelineStage<ObjectProgramVariant> object = {};  ///< mesh functions may do without one
    PipelineStage<MeshProgramVariant> mesh = {};

    /// Calls `visit(name, stage)` for those that there are.
    template <class Visitor>
    void eachStage(Visitor&& visit) const {
        if (fragment.variant) visit("fragment", fragment);
        if (vertex.variant) visit("vertex", vertex);
        if (tile.variant) visit("tile", tile);
        if (object.variant) visit("object", object);
        if (mesh.variant) visit("mesh", mesh);
    }
    /// That hands primitives to the rasterizer: a mesh function brings one along.
    const VertexProgramVariant* vertexProgram() const {
        return mesh.variant ? mesh.variant->vertex.get() : vertex.variant.get();
    }
    const PixelProgramVariant* pixelProgram() const {
        if (fragment.variant) return fragment.variant.get();
        return tile.variant.get();
    }
};

/// What a pipeline keeps of its description. Pipelines that are made of others begin with theirs.
struct RenderPipelineSettings {
    RenderPipelineSettings() = default;
    explicit RenderPipelineSettings(const TLQRenderPipelineSettings& descriptor);
    /// `vertexProgram`: of a function behind the tessellator.
    void tessellate(const TLQRenderPipelineDescriptor& descriptor,
                    const VertexProgramVariant& vertexProgram);

    std::uint32_t maxVertexAmplificationCount = 1;
    std::uint32_t sampleCount = 1, sampleMask = 0xFFFFFFFF;
    float sampleCoverage = 1;
    bool isRasterizationEnabled = true, supportsIndirectCommandBuffers = false;
    /// Pixels of all pipelines of a group are seen together.
    std::uint32_t visibilityGroup = TLQNoVisibilityGroup;

    struct Tessellation {
        std::uint32_t winding = 0, partitionMode = 0, hardwarePartitionCode = 0;
        std::uint32_t factorStepFunction = 0, factorFormat = 0, maxFactor = 0;
        bool isFactorScaleEnabled = false;
    };
    Tessellation tessellation = {};

    MeshLimits meshLimits = {};  ///< only with a mesh program
    /// The mesh program is that of a vertex function, behind the driver's own object program.
    bool runsVerticesAsMeshes = false;
    SpecializableRenderPipelineState targets;  ///< only open when the fragment program is, too
    /// That applications made for the pipeline, or for one that it comes from.
    std::shared_ptr<FunctionTableSet> functionTables = std::make_shared<FunctionTableSet>();
};

class RenderPipeline : public RenderPipelineSettings, public RenderPipelineStages {
public:
    RenderPipeline(RenderPipelineStages stages, const RenderPipelineSettings& settings);
    /// The same with code of its own. It needs nothing of the original. None without memory.
    std::unique_ptr<RenderPipeline> clone() const;

    /// Object and mesh functions as compute contexts run them; none for a stage that it lacks.
    const std::unique_ptr<const ComputePipeline> objectKernel, meshKernel;

    const SpillParamsCommon vertexSpill;
    const SpillParamsCommon fragmentSpill;  ///< or of the tile program

    /// What draws copy; they add what is theirs.
    RasterStateWords raster;
    PrimitiveControlWords primitives;
    /// Nothing is known of those that follow a map.
    const ColorTargets colorTargets{};
    /// Where the fragment program finds its inputs; none without one.
    const ProgramVaryingTable* varyingTable() const;

    bool hasVisibilityGroup() const { return visibilityGroup != TLQNoVisibilityGroup; }
    /// For a program that was compiled without knowing its render targets; else none.
    const FramebufferLinkage* framebuffer() const { return fragment.linkage.framebuffer.get(); }
    /// Something about the targets can still be filled in.
    bool hasAnyUnspecialized() const { return framebuffer() && targets.hasAnyUnspecialized(); }
    /// The raster words when a render pass decides what the program does to its targets.
    RasterStateWords rasterFor(const FragmentPassRules::Words& pass) const;
    /// Of a copy, when the original has such tables.
    std::shared_ptr<FunctionTableCopies> tableCopies;

    /// Everything that must be resident while it runs.
    template <class Visitor>
    void enumResources(Visitor&& visit) const {
        _memory.each(visit);
    }
    /// The same for what a draw binds, at most.
    std::uint32_t mostResources = 0;

private:
    void countResources();
    void shadeWith(const FragmentProgramVariant& program);
    void qualifyDepth(std::uint64_t qualifier);

    /// For a vertex program whose outputs lie elsewhere than the fragment program expects them.
    const std::unique_ptr<const ProgramVaryingTable> _movedVaryings;
    PipelineMemory _memory;
};

namespace Fenwo {
using RenderPipeline = Zarn::RenderPipeline;
}

}  // namespace Zarn

class ZarnFenworFamilyRenderPipeline final : public _TLQRenderPipelineState {
public:
    /// False when the application wants an index that is not free.
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, std::string label,
                        std::unique_ptr<const Zarn::RenderPipeline> implementation,
                        std::uint64_t resourceIndex = 0);
    /// Made of another one.
    bool initWithParent(const ZarnFenworFamilyRenderPipeline& parent,
                        std::unique_ptr<const Zarn::RenderPipeline> implementation);

    const Zarn::RenderPipeline& impl() const { return *_impl; }
    /// None unless the application asked for it.
    const Zarn::IndirectPipeline* indirect() const { return _indirect.get(); }
    /// For a pass that is to draw with it. Targets of another kind get wrong pixels: says so, once.
    void checkTargets(const Zarn::ColorTargets& pass) const {
        if (Zarn::contradict(_impl->colorTargets, pass)) reportTargets(pass);
    }

    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) override;
    void emitLabel(bool isAgain) const override;

    std::uint64_t getVertexShaderTelemetryID() const override;
    std::uint64_t getFragmentShaderTelemetryID() const override;
    /// Only tile functions have threadgroups.
    std::uint64_t maxTotalThreadsPerThreadgroup() const override;
    std::uint64_t maxTotalThreadsPerObjectThreadgroup() const override;
    std::uint64_t maxTotalThreadsPerMeshThreadgroup() const override;
    std::uint64_t maxTotalThreadgroupsPerMeshGrid() const override;
    std::uint64_t objectThreadExecutionWidth() const override { return 32; }
    std::uint64_t meshThreadExecutionWidth() const override { return 32; }
    std::uint64_t staticThreadgroupMemoryLength() const override { return 0; }
    std::uint64_t maxTileStorageLength() const override { return 0; }
    std::uint64_t imageblockSampleLength() const override;
    std::uint64_t imageblockMemoryLengthForDimensions(TLQSize dimensions) const override;
    /// What indirect commands hold for the pipeline.
    std::uint64_t uniqueIdentifier() const override;
    /// What argument buffers hold for it; 0 without support for indirect command buffers.
    std::uint64_t resourceIndex() const override {
        return _indirect ? _indirect->resourceIndex() : 0;
    }
    std::uint64_t allocatedSize() const override;
    TLQPipelineBinaries pipelineBinaries() const override;
    Ref<TLQFunctionReflection> functionReflectionWithFunctionDescriptor(
        TLQFunctionDescriptor* descriptor, std::uint64_t stage) const override;
    Ref<platform::Data> newVertexShaderDebugInfo() const override;
    Ref<platform::Data> newFragmentShaderDebugInfo() const override;
    Ref<platform::Data> newTileShaderDebugInfo() const override;
    Ref<platform::Data> newObjectShaderDebugInfo() const override;
    Ref<platform::Data> newMeshShaderDebugInfo() const override;

    Ref<_TLQFunctionHandle> functionHandleWithFunction(_TLQFunction* function,
                                                       std::uint64_t stage) const override;
    Ref<_TLQFunctionHandle> functionHandleWithName(const std::string& name,
                                                   std::uint64_t stage) const override;
    Ref<GantrelTellanVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        TLQVisibleFunctionTableDescriptor* descriptor, std::uint64_t stage) override;
    Ref<GantrelTellanIntersectionFunctionTable> newIntersectionFunctionTableWithDescriptor(
        TLQIntersectionFunctionTableDescriptor* descriptor, std::uint64_t stage) override;

    Ref<TLQ4PipelineDescriptor> newRenderPipelineDescriptorForSpecialization() const override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateBySpecializationWithDescriptor(
        TLQ4PipelineDescriptor* descriptor, _TLQPipelineState* pipeline,
        Ref<TLQError>* error) override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithAdditionalBinaryFunctions(
        TLQRenderPipelineFunctionsDescriptor* functions, Ref<TLQError>* error) override;
    Ref<_TLQFunctionHandle> functionHandleWithBinaryFunction(_TLQ4BinaryFunction* function,
                                                             std::uint64_t stage) const override;
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithBinaryFunctions(
        TLQ4RenderPipelineBinaryFunctionsDescriptor* functions, Ref<TLQError>* error) override;

private:
    /// None for a stage that the pipeline cannot have.
    const Zarn::FunctionHandles* functionsOf(std::uint64_t stage) const;
    void reportTargets(const Zarn::ColorTargets& pass) const;

    std::unique_ptr<const Zarn::RenderPipeline> _impl;
    std::unique_ptr<const Zarn::IndirectPipeline> _indirect;
    /// Functions of its tables may be called through this pipeline too.
    Ref<const ZarnFenworFamilyRenderPipeline> _basePipeline;
    mutable std::atomic<bool> _hasReported = false;  ///< that a pass has other targets
};
