/// Makes what applications run: pipelines, the functions and libraries that are linked to them, and
/// archives of compiled programs. A device has one; any thread may ask it.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "driver/compiler/compile_program.h"
#include "driver/compiler/framebuffer_access.h"
#include "driver/compiler/key_factories.h"
#include "driver/compiler/reflection_records.h"
#include "driver/compiler/user_keys.h"
#include "driver/compiler/variant_cache.h"
#include "driver/programs/compute_variant.h"
#include "driver/programs/fragment_variant.h"
#include "driver/programs/geometry_variants.h"
#include "driver/programs/vertex_variant.h"
#include "platform/gantrel/device.h"
#include "platform/runtime/mutex.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

/// What was compiled of a function for one stage.
template <class Key, class Variant>
struct Program {
    VariantCache<Key, Variant> variants;
    ReflectionRecords reflections;
};

}  // namespace Zarn

/// What the driver keeps with a function. Its variants lie in the memory of a device, so it holds
/// that; a second device begins anew.
class ZarnFenworFamilyFunctionProgram : public platform::Object {
public:
    explicit ZarnFenworFamilyFunctionProgram(ZarnFenworFamilyDevice& device);
    const Ref<platform::Object> device;
};

class ZarnFenworFamilyComputeOrFragmentOrTileProgram final
    : public ZarnFenworFamilyFunctionProgram {
public:
    using ZarnFenworFamilyFunctionProgram::ZarnFenworFamilyFunctionProgram;
    Zarn::Program<Zarn::ComputeProgramKey, Zarn::ComputeProgramVariant> compute;
    Zarn::Program<Zarn::FragmentProgramKey, Zarn::FragmentProgramVariant> fragment;
    Zarn::Program<Zarn::TileProgramKey, Zarn::TileProgramVariant> tile;
};

class ZarnFenworFamilyVertexProgram final : public ZarnFenworFamilyFunctionProgram {
public:
    using ZarnFenworFamilyFunctionProgram::ZarnFenworFamilyFunctionProgram;
    Zarn::Program<Zarn::VertexProgramKey, Zarn::VertexProgramVariant> vertex;
};

class ZarnFenworFamilyObjectProgram final : public ZarnFenworFamilyFunctionProgram {
public:
    using ZarnFenworFamilyFunctionProgram::ZarnFenworFamilyFunctionProgram;
    Zarn::Program<Zarn::ObjectProgramKey, Zarn::ObjectProgramVariant> object;
};

class ZarnFenworFamilyMeshProgram final : public ZarnFenworFamilyFunctionProgram {
public:
    using ZarnFenworFamilyFunctionProgram::ZarnFenworFamilyFunctionProgram;
    Zarn::Program<Zarn::MeshProgramKey, Zarn::MeshProgramVariant> mesh;
    Zarn::Program<Zarn::MeshProgramKey, Zarn::VertexProgramVaryings> analysis;
};

namespace Zarn {

struct PipelineRequest;  // stage_compile.h
template <class Descriptor>
struct FunctionRequest;  // function_pipeline.h
template <class Descriptor, class Compile, class Handler>
struct FunctionPipelineKind;  // function_pipeline.h
struct RenderRequest;         // render_compile.h
template <class FunctionProgram>
struct StageOfRequest;  // stage_compile.h

/// Where a request comes from, and who else gets what the compiler makes.
struct CompileClient {
    Ref<_TLQBinaryArchive> destinationArchive = {};
    Ref<platform::Object> compilerTask = {};  ///< of version 4, when nobody waits
    bool isVersion4 = false;
    Ref<_TLQBinaryArchive> lookupArchive = {};  ///< is asked in place of the compiler

    /// Of the factory in kernel traces, where those of version 4 have none.
    std::uint64_t traceIdentifier(const GantrelTellanDevice& device) const {
        return isVersion4 ? 0 : device.globalTraceObjectID();
    }
};

/// The handler of somebody who waits: every answer goes to its place, also when there is none, so
/// that nobody takes what an earlier call left there for the answer to this one. Null: not wanted.
template <class... Answers>
auto keepIn(Ref<Answers>*... places) {
    return
        [=](const Ref<Answers>&... answers) { ((places ? void(*places = answers) : void()), ...); };
}

class UserCommonShaderFactory {
public:
    explicit UserCommonShaderFactory(ZarnFenworFamilyDevice& device) : _device(device) {}

    // ---- Compute pipelines (compute_factory.cpp)

    /// Calls the handler once, with a pipeline or an error: before it returns or, with `async`,
    /// from the global queue. A description that cannot be used is always refused at once.
    void createComputePipeline(TLQComputePipelineDescriptor* descriptor, std::uint64_t options,
                               bool async, TLQReflectedComputePipelineHandler handler,
                               const CompileClient& client = {});
    /// Compiles the pipeline's function into the archive.
    bool addComputePipelineFunctionsToArchive(TLQComputePipelineDescriptor* descriptor,
                                              std::uint64_t options, _TLQBinaryArchive* archive,
                                              Ref<TLQError>* error);

    // ---- Render pipelines (render_factory.cpp): the same for them

    /// Descriptors are `TLQRenderPipelineDescriptor` and `TLQMeshRenderPipelineDescriptor`.
    template <class Descriptor>
    void createRenderPipeline(Descriptor* descriptor, std::uint64_t options, bool async,
                              TLQReflectedRenderPipelineHandler handler,
                              const CompileClient& client = {});
    template <class Descriptor>
    bool addRenderPipelineFunctionsToArchive(Descriptor* descriptor, std::uint64_t options,
                                             _TLQBinaryArchive* archive, Ref<TLQError>* error);

    // ---- Tile pipelines (tile_factory.cpp): the same for them

    void createTileRenderPipeline(TLQTileRenderPipelineDescriptor* descriptor,
                                  std::uint64_t options, bool async,
                                  TLQReflectedRenderPipelineHandler handler,
                                  const CompileClient& client = {});
    bool addTileRenderPipelineFunctionsToArchive(TLQTileRenderPipelineDescriptor* descriptor,
                                                 std::uint64_t options, _TLQBinaryArchive* archive,
                                                 Ref<TLQError>* error);

    // ---- What is linked to them (library_factory.cpp)

    using DynamicLibraryHandler =
        std::function<void(const Ref<_TLQDynamicLibrary>&, const Ref<TLQError>&)>;
    /// Calls the handler like `createComputePipeline`.
    void createDynamicLibrary(TLQLibrary* library, TLQComputePipelineDescriptor* computeDescriptor,
                              std::uint64_t options, bool async, DynamicLibraryHandler handler,
                              const CompileClient& client = {});
    /// Compiles a function by itself. The result becomes a library that the function keeps; the
    /// handler, if any, gets the error, if any.
    void createDynamicLibraryForFunction(TLQFunctionDescriptor* descriptor, _TLQFunction* function,
                                         bool async, std::function<void(Ref<TLQError>)> handler,
                                         const CompileClient& client = {});
    void addVisibleFunctionToArchive(TLQFunctionDescriptor* descriptor, _TLQFunction* function,
                                     _TLQBinaryArchive* archive, Ref<TLQError>* error);

    /// For render pipelines that learn late what they draw to.
    StatelessPSODynamicLibraries framebufferFunctions;

private:
    PipelineRequest newRequest(std::uint64_t options, bool async, const CompileClient& client = {});
    template <class Descriptor>
    std::optional<RenderRequest> prepareRender(Descriptor* descriptor,
                                               const PipelineRequest& pipeline,
                                               Ref<TLQError>& error);
    /// Reads all that the application can change about the function. False, and an error, when a
    /// library of the stage cannot be loaded.
    template <class FunctionProgram>
    bool prepareStage(StageOfRequest<FunctionProgram>& stage, const Ref<_TLQFunction>& function,
                      const TLQPipelineStage& settings, const TLQRelocations& relocations,
                      Ref<TLQError>& error);

    // For pipelines of a single function (function_pipeline.h).
    template <class Descriptor>
    std::optional<FunctionRequest<Descriptor>> prepare(Descriptor* descriptor,
                                                       Ref<_TLQFunction> Descriptor::*function,
                                                       const PipelineRequest& pipeline,
                                                       Ref<TLQError>& error);
    template <class Descriptor, class Compile, class Handler>
    void create(const FunctionPipelineKind<Descriptor, Compile, Handler>& kind,
                Descriptor* descriptor, const PipelineRequest& pipeline, Handler handler);
    template <class Descriptor, class Compile, class Handler>
    bool addToArchive(const FunctionPipelineKind<Descriptor, Compile, Handler>& kind,
                      Descriptor* descriptor, const PipelineRequest& pipeline,
                      Ref<TLQError>* error);

    /// What the driver keeps with the function, or with its original, for this device.
    template <class FunctionProgram>
    Ref<FunctionProgram> programOf(_TLQFunction& asked);
    /// For a function and those that its stage links. Libraries that were loaded before come first,
    /// and none comes twice.
    std::vector<Ref<_TLQDynamicLibrary>> loadDynamicLibraries(_TLQFunction* function,
                                                              const TLQPipelineStage& stage,
                                                              Ref<TLQError>& error);
    void compileVisibleFunction(
        TLQFunctionDescriptor* descriptor, _TLQFunction* function, const CompileClient& client,
        bool async, std::function<void(const TLQBinaryRequestReply&, const Ref<TLQError>&)> done);

    ZarnFenworFamilyDevice& _device;
    platform::Mutex _programLock;  ///< while a function gets its program
};

// ---- For all stages

/// For a compile that gave nothing; `status` is the compiler's.
Ref<TLQError> compileError(std::uint64_t status, const std::string& reason = {});
/// For a pipeline whose programs do not fit together, or that nobody can make.
Ref<TLQError> pipelineError(const std::string& message);

/// How long a function took to compile, for the host.
platform::Dictionary fillCompilePerformanceStatisticsDictionary(
    const CompileFunctionReplyMetadata& reply, const std::string& functionName, bool async);
/// The four times of a compile, in the order of the compiler's record.
void addCompileTimes(platform::Dictionary& dictionary, const std::array<std::uint64_t, 4>& times);

/// The two that compile times are compared with.
void addProgramCounts(platform::Dictionary& dictionary, const CompileStatistics& statistics);

/// What the compiler counted in a program, for developers, how long the compile took, and under
/// `prefetchKey` how the program reads its buffers.
platform::Dictionary createPerformanceStatisticsDictionary(const UserProgramVariant& program,
                                                           std::string prefetchKey,
                                                           platform::Dictionary compileTimes);

}  // namespace Zarn
