/// The way of one request to a compiled variant: out of the cache of its function, or from the
/// compiler, with the reflection that goes with it. The same for the functions of all stages; they
/// differ in their keys and in how a variant is made.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "driver/compiler/compile_trace.h"
#include "driver/compiler/program_linkage.h"
#include "driver/compiler/shader_factory.h"
#include "driver/device/fenwor_device.h"
#include "platform/runtime/clock.h"

namespace Zarn {

/// What an application has asked for.
struct PipelineRequest {
    Ref<ZarnFenworFamilyDevice> device;
    std::uint64_t options = 0;
    bool async = false;
    CompileClient client = {};
    std::uint64_t start = platform::hostTicks();

    /// Since then, in nanoseconds.
    std::uint64_t elapsed() const { return platform::nanoseconds(platform::hostTicks() - start); }
};

/// A copy of the description, which nobody changes any more, if it can be used; else `error` says
/// why not.
template <class Descriptor>
Ref<Descriptor> checked(Descriptor* descriptor, const PipelineRequest& pipeline,
                        Ref<TLQError>& error) {
    Ref<TLQError> reason;
    if (!descriptor) {
        error = pipelineError("pipeline descriptor is nil");
    } else if (!descriptor->validateWithDevice(pipeline.device.get(), &reason)) {
        error = pipelineError(reason ? reason->description : "");
    } else {
        return descriptor->copy();
    }
    return nullptr;
}

/// A function of the pipeline with all that is compiled and linked with it, as it was when the
/// application asked. There may be none.
template <class FunctionProgram>
struct StageOfRequest {
    Ref<_TLQFunction> function = {};
    std::string label = {};
    std::vector<Ref<_TLQDynamicLibrary>> libraries = {};
    ProgramLinkage linkage = {};
    Ref<FunctionProgram> program = {};
    Ref<platform::Data> descriptorData = {};  ///< what the runtime tells the compiler
};

/// What a variant of the function has to know of its pipeline.
template <class FunctionProgram, class Descriptor>
ProgramRequest programRequest(const StageOfRequest<FunctionProgram>& stage,
                              const Descriptor& descriptor) {
    return {.label = stage.label,
            .customBorderColors = descriptor.needsCustomBorderColorSamplers,
            .forIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers,
            .layouts = argumentLayouts(*stage.function)};
}

/// One function of its pipeline, held until the last closure has run.
struct StageRequest {
    PipelineRequest pipeline;
    Ref<_TLQFunction> function;
    Ref<platform::Object> program;     ///< of the function
    Ref<platform::Object> descriptor;  ///< that the next two belong to
    const TLQPipelineSettings& settings;
    const TLQPipelineStage& linked;
    Ref<platform::Data> descriptorData = {};
    Ref<platform::Object> archiverId = {};  ///< from the compile of the stage before
    bool isAnalysis = false;  ///< the program only tells about itself; applications never see it
    bool needsOlderInterfaces = false;  ///< of the compiler's service
    /// For vertex functions: makes the program of one that has to run as a mesh function.
    std::function<std::unique_ptr<MeshProgramVariant>(const Ref<platform::Data>& image)> emulate =
        {};
};

template <class Key, class Variant>
class StageCompile : public std::enable_shared_from_this<StageCompile<Key, Variant>> {
public:
    using Variants = VariantCache<Key, Variant>;
    using Outcome = typename Variants::Outcome;
    /// Makes a variant of the compiler's image; none when that breaks its own structure.
    using Build = std::function<std::unique_ptr<Variant>(const Ref<platform::Data>& image)>;

    /// `program`: kept by the request.
    StageCompile(StageRequest request, Program<Key, Variant>& program, Key key, Build build);

    /// Calls `done` when there is a program and its reflection is known, or when there is none.
    void createProgramVariant(typename Variants::Completion done);

    /// None without data of the compiler.
    Ref<platform::Data> reflectionData() const;
    /// What the pipeline keeps of it. `libraries`: that the program uses.
    TLQStageReports reports(std::vector<Ref<_TLQDynamicLibrary>> libraries) const;
    /// Tells the host how long the function took, if it wants to know, and the whole pipeline if
    /// that was measured. For pipelines of a single function; all count as compute pipelines.
    void tellCompileTimes(const CompileStatistics& program, bool isPipelineMeasured);

    const StageRequest request;
    platform::Dictionary statistics;  ///< empty when somebody else compiled the variant

private:
    Ref<platform::Object> _instrumentation;
    bool compilesAlone() const;
    CompileTrace trace() const;
    void compile(std::function<void(Outcome)> done, bool asksArchives = true);
    Ref<TLQCompileFunctionRequestData> makeRequest(std::uint64_t compileOptions,
                                                   bool asksArchives) const;
    Outcome takeReply(const CorvicDeserializedReply& reply,
                      const CompileFunctionReplyMetadata& metadata);
    Outcome build(const CorvicDeserializedReply& reply, const Ref<platform::Data>& image) const;
    void completeReflection(const Outcome& outcome, const typename Variants::Completion& done);

    Program<Key, Variant>& _program;
    const ReflectionKey _reflectionKey;
    const Key _key;
    const Build _build;
};

using ComputeCompile = StageCompile<ComputeProgramKey, ComputeProgramVariant>;
using VertexCompile = StageCompile<VertexProgramKey, VertexProgramVariant>;
using FragmentCompile = StageCompile<FragmentProgramKey, FragmentProgramVariant>;
using TileCompile = StageCompile<TileProgramKey, TileProgramVariant>;
using ObjectCompile = StageCompile<ObjectProgramKey, ObjectProgramVariant>;
using MeshCompile = StageCompile<MeshProgramKey, MeshProgramVariant>;
/// Asks a mesh function for nothing but what it puts out.
using MeshAnalysis = StageCompile<MeshProgramKey, VertexProgramVaryings>;

/// Bits of the options that are asked for whenever a function is compiled.
inline constexpr std::uint64_t basicReflection = 3;

}  // namespace Zarn
