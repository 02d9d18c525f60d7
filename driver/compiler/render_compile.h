/// The functions of one render pipeline on their way through the compiler: one after the other,
/// because each has to fit the one before.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "driver/compiler/mesh_limits.h"
#include "driver/compiler/stage_compile.h"

namespace Zarn {

struct RenderRequest {
    PipelineRequest pipeline;
    Ref<platform::Object> descriptor;  ///< nobody else has it; the next two belong to it
    const TLQRenderPipelineSettings& settings;
    const TLQRenderPipelineDescriptor* vertexSettings;  ///< none when only meshes are described
    std::uint64_t payloadBytes;                         ///< as the compilers are told
    MeshLimits meshLimits;                              ///< that are asked for

    StageOfRequest<ZarnFenworFamilyVertexProgram> vertex = {};  ///< or a mesh function
    StageOfRequest<ZarnFenworFamilyComputeOrFragmentOrTileProgram> fragment = {};
    StageOfRequest<ZarnFenworFamilyObjectProgram> object = {};
    StageOfRequest<ZarnFenworFamilyMeshProgram> mesh = {};
};

class RenderCompile : public std::enable_shared_from_this<RenderCompile> {
public:
    /// Called once. Without an error there is a program for each function.
    using Done = std::function<void(const RenderCompile&, const Ref<TLQError>&)>;

    RenderCompile(RenderRequest asked, Done done);
    /// Each step begins when the one before has its answer.
    void start();

    const RenderRequest request;

    /// What came of a function. Programs of the driver have a variant only.
    template <class Compile>
    struct Stage {
        std::shared_ptr<Compile> compile = {};
        decltype(Compile::Outcome::variant) variant = {};
    };
    /// Without a variant: the function runs as `mesh`, behind the tessellator's `object`.
    Stage<VertexCompile> vertex;
    Stage<FragmentCompile> fragment;
    Stage<ObjectCompile> object;
    Stage<MeshCompile> mesh;

private:
    void analyseVertices();
    void analyseMeshes();
    void compileFragments(StageVaryings geometryVaryings);
    void compileGeometry();
    void compileVertices();
    void tessellate();
    void compileMeshes();
    void compileObjects();

    template <class FunctionProgram>
    StageRequest stageRequest(const StageOfRequest<FunctionProgram>& stage,
                              const TLQPipelineStage& linked, bool isAnalysis = false) const;
    template <class FunctionProgram>
    static UserProgramKeyFactory::Stage keyStage(const StageOfRequest<FunctionProgram>& stage) {
        return {stage.descriptorData, !stage.libraries.empty()};
    }
    template <class FunctionProgram>
    MeshProgramVariant::Request meshRequest(const StageOfRequest<FunctionProgram>& stage) const;
    std::shared_ptr<VertexCompile> newVertexCompile(VertexProgramKey key, bool isAnalysis) const;

    /// Goes on with the program, or ends with an error.
    template <class Compile>
    void run(Compile& compile, std::function<void(const typename Compile::Outcome&)> next);
    void fail(std::uint64_t status, const std::string& message);

    const Done _done;
    Device& _device;
    const UserProgramKeyFactory _keys;
    Ref<platform::Object> _archiverId;  ///< from the function that was compiled last
};

}  // namespace Zarn
