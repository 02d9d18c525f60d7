/// What pipelines of a single function have in common: compute pipelines and tile pipelines. Their
/// factories say how a variant is made and what becomes of it.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "driver/compiler/stage_compile.h"

namespace Zarn {

template <class Descriptor>
struct FunctionRequest {
    PipelineRequest pipeline;
    Ref<Descriptor> descriptor;
    Ref<_TLQFunction> function;
    std::vector<Ref<_TLQDynamicLibrary>> libraries;
    Ref<ZarnFenworFamilyComputeOrFragmentOrTileProgram> program;  ///< of the function

    /// For the compiler. `descriptorData`: the descriptor, as the runtime has it.
    StageRequest stage(Ref<platform::Data> descriptorData) const {
        return {.pipeline = pipeline,
                .function = function,
                .program = program,
                .descriptor = descriptor,
                .settings = *descriptor,
                .linked = *descriptor,
                .descriptorData = std::move(descriptorData),
                .pipelineScript = descriptor->newPipelineScript()};
    }
};

/// In what the kinds differ.
template <class Descriptor, class Compile, class Handler>
struct FunctionPipelineKind {
    using Request = FunctionRequest<Descriptor>;
    using Variant = decltype(Compile::Outcome::variant);

    Ref<_TLQFunction> Descriptor::*function;
    std::shared_ptr<Compile> (*newCompile)(const Request&);
    /// Makes the pipeline and hands it over.
    void (*finish)(const Request&, const Compile&, const Variant&, const Handler&);
};

template <class Descriptor>
std::optional<FunctionRequest<Descriptor>> UserCommonShaderFactory::prepare(
    Descriptor* descriptor, Ref<_TLQFunction> Descriptor::*member, const PipelineRequest& pipeline,
    Ref<TLQError>& error) {
    const auto kept = checked(descriptor, pipeline, error);
    if (!kept) return std::nullopt;
    const auto& function = (*kept).*member;
    auto libraries = loadDynamicLibraries(function.get(), *kept, error);
    if (error) return std::nullopt;
    return FunctionRequest<Descriptor>{
        pipeline, kept, function, std::move(libraries),
        programOf<ZarnFenworFamilyComputeOrFragmentOrTileProgram>(*function)};
}

template <class Descriptor, class Compile, class Handler>
void UserCommonShaderFactory::create(const FunctionPipelineKind<Descriptor, Compile, Handler>& kind,
                                     Descriptor* descriptor, const PipelineRequest& pipeline,
                                     Handler handler) {
    Ref<TLQError> error;
    const auto request = prepare(descriptor, kind.function, pipeline, error);
    if (!request) return handler(nullptr, nullptr, error);
    const auto compile = kind.newCompile(*request);
    compile->createProgramVariant([request = *request, compile, handler = std::move(handler),
                                   finish = kind.finish](const auto& outcome) {
        if (outcome.variant) return finish(request, *compile, outcome.variant, handler);
        handler(nullptr, nullptr, compileError(outcome.status, outcome.message));
    });
}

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
    if (error) *error = failure;
    return !failure;
}

}  // namespace Zarn
