/// What pipelines of a single function have in common: compute pipelines and tile pipelines. Their
/// factories say how a variant is made and what becomes of it.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "driver/compiler/stage_compile.h"

namespace Zarn {

// Everything one creation needs, filled by prepare and then handed to newCompile and finish. It is
// copied into the callback of the compiler, so it must not refer to anything that lives only as
// long as the call that made it.
template <class Descriptor>
struct FunctionRequest {
    PipelineRequest pipeline;
    Ref<Descriptor> descriptor;  ///< nobody else has it
    StageOfRequest<ZarnFenworFamilyComputeOrFragmentOrTileProgram> stage = {};

    /// For the compiler.
    StageRequest stageRequest() const {
        // One descriptor plays three parts here: it is passed on itself, and it also supplies the
        // settings and the linked functions.
        return {.pipeline = pipeline,
                .function = stage.function,
                .program = stage.program,
                .descriptor = descriptor,
                .settings = *descriptor,
                .linked = *descriptor,
                .descriptorData = stage.descriptorData};
    }
};

// What the runtime tells the compiler, and what the application binds to symbols of the program.
inline Ref<platform::Data> serializedData(const TLQComputePipelineDescriptor& descriptor) {
    return descriptor.newSerializedComputeData();
}
inline Ref<platform::Data> serializedData(const TLQTileRenderPipelineDescriptor& descriptor) {
    return descriptor.newSerializedTileData();
}
inline const TLQRelocations& relocationsOf(const TLQComputePipelineDescriptor& descriptor) {
    return descriptor.relocations;
}
inline const TLQRelocations& relocationsOf(const TLQTileRenderPipelineDescriptor& descriptor) {
    // Tile pipelines have their relocations at the function, compute pipelines at the descriptor.
    // The descriptor must have a tileFunction by now.
    return descriptor.tileFunction->relocations;
}

/// In what the kinds differ.
template <class Descriptor, class Compile, class Handler>
struct FunctionPipelineKind {
    using Request = FunctionRequest<Descriptor>;
    using Variant = decltype(Compile::Outcome::variant);

    // Names the member of the descriptor that holds the function, so that prepare can serve both
    // kinds.
    Ref<_TLQFunction> Descriptor::*function;
    std::shared_ptr<Compile> (*newCompile)(const Request&);
    /// Makes the pipeline and hands it over.
    void (*finish)(const Request&, Compile&, const Variant&, const Handler&);
};

// Checks the descriptor and fills the stage. On failure the answer is empty and the reason is left
// in error. After the check everything is read from kept, not from the descriptor of the caller.
template <class Descriptor>
std::optional<FunctionRequest<Descriptor>> UserCommonShaderFactory::prepare(
    Descriptor* descriptor, Ref<_TLQFunction> Descriptor::*member, const PipelineRequest& pipeline,
    Ref<TLQError>& error) {
    const auto kept = checked(descriptor, pipeline, error);
    if (!kept) return std::nullopt;
    FunctionRequest<Descriptor> request{pipeline, kept};
    request.stage.descriptorData = serializedData(*kept);
    const auto& function = (*kept).*member;
    if (!prepareStage(request.stage, function, *kept, relocationsOf(*kept), error)) {
        return std::nullopt;
    }
    return request;
}

// Failures of preparation reach the handler at once, those of the compiler through the callback.
// Only when there is a variant does finish take over, and then it is the one that has to call the
// handler.
template <class Descriptor, class Compile, class Handler>
void UserCommonShaderFactory::create(const FunctionPipelineKind<Descriptor, Compile, Handler>& kind,
                                     Descriptor* descriptor, const PipelineRequest& pipeline,
                                     Handler handler) {
    Ref<TLQError> error;
    const auto request = prepare(descriptor, kind.function, pipeline, error);
    if (!request) return handler(nullptr, nullptr, error);
    const auto compile = kind.newCompile(*request);
    // The callback owns all it uses: a copy of the request, a share of the compile object, the
    // handler and the plain function pointer. None of it depends on kind or on the locals here, so
    // the outcome may arrive after create has returned.
    compile->createProgramVariant([request = *request, compile, handler = std::move(handler),
                                   finish = kind.finish](const auto& outcome) {
        if (outcome.variant) return finish(request, *compile, outcome.variant, handler);
        handler(nullptr, nullptr, compileError(outcome.status, outcome.message));
    });
}

// Prepares and compiles as create does, but does not call finish, so no pipeline is made. The
// caller learns only whether it worked.
template <class Descriptor, class Compile, class Handler>
bool UserCommonShaderFactory::addToArchive(
    const FunctionPipelineKind<Descriptor, Compile, Handler>& kind, Descriptor* descriptor,
    const PipelineRequest& pipeline, Ref<TLQError>* error) {
    Ref<TLQError> failure;
    if (const auto request = prepare(descriptor, kind.function, pipeline, failure)) {
        kind.newCompile(*request)->createProgramVariant([&](const auto& outcome) {
            if (!outcome.variant) failure = compileError(outcome.status, outcome.message);
        });
    }
    // Runs after success too, with an empty failure.
    keepIn(error)(failure);
    return !failure;
}

}  // namespace Zarn
