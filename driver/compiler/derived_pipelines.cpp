/// Render pipelines that are made of others: with render targets that were open before, or with
/// more functions to call. Programs are linked anew; the pipeline that one comes from stays as it
/// is.
#include <algorithm>

#include "driver/compiler/binary_function.h"
#include "driver/compiler/descriptor_conversion.h"
#include "driver/compiler/render_pipeline.h"

using Zarn::PipelineStage;
using Zarn::Tellan4To3ConversionUtility;

namespace {

Ref<_TLQRenderPipelineState> refuse(Ref<TLQError>* error, const std::string& reason) {
    TLQSetError(error, "Quenroth", 1, reason);
    return nullptr;
}

}  // namespace

// ---- Copies

namespace Zarn {

std::unique_ptr<RenderPipeline> RenderPipeline::clone() const {
    FunctionTableCopies::HandleMap handles;
    auto tileStage = tile;
    auto vertexStage = vertex;
    auto fragmentStage = fragment;
    const auto copy = [&](auto& stage) { return !stage.variant || stage.copyProgram(handles); };
    if (!copy(tileStage) || !copy(vertexStage) || !copy(fragmentStage)) return nullptr;
    auto pipeline = tile.variant ? std::make_unique<RenderPipeline>(std::move(tileStage))
                                 : std::make_unique<RenderPipeline>(
                                       std::move(vertexStage), std::move(fragmentStage), *this);
    pipeline->tableCopies = FunctionTableCopies::make(*functionTables, handles);
    return pipeline;
}

}  // namespace Zarn

// ---- Render targets

Ref<TLQ4PipelineDescriptor>
ZarnFenworFamilyRenderPipeline::newRenderPipelineDescriptorForSpecialization() const {
    if (_impl->tile.variant) return platform::make<TLQ4TileRenderPipelineDescriptor>();
    auto descriptor = platform::make<TLQ4RenderPipelineDescriptor>();
    if (_impl->hasAnyUnspecialized()) {
        _impl->targets.reconstructColorAttachments(descriptor->colorAttachments);
    }
    return descriptor;
}

Ref<_TLQRenderPipelineState>
ZarnFenworFamilyRenderPipeline::newRenderPipelineStateBySpecializationWithDescriptor(
    TLQ4PipelineDescriptor* descriptor, _TLQPipelineState* pipeline, Ref<TLQError>* error) {
    const auto parent =
        platform::cast<ZarnFenworFamilyRenderPipeline>(Ref<_TLQPipelineState>(pipeline));
    if (!parent) return refuse(error, "Provided pipeline was not of the correct type");
    const auto& source = parent->impl();
    if (!source.hasAnyUnspecialized()) return parent;
    const auto* const known = dynamic_cast<const TLQ4RenderPipelineDescriptor*>(descriptor);
    if (!known) return refuse(error, "Provided descriptor was of incorrect type");

    Zarn::RenderPipelineSettings settings = source;
    settings.targets.specialize(Tellan4To3ConversionUtility::convertTargets(*known));
    settings.targets.unspecializedToDefault();
    auto fragment = source.fragment;
    auto linkage = fragment.linkage;
    std::string reason;
    if (!linkage.chooseTargets(*fragment.variant, settings.targets, reason) ||
        !fragment.link(std::move(linkage), device(), reason)) {
        return refuse(error, "Specialization failed");
    }
    auto specialized = platform::make<ZarnFenworFamilyRenderPipeline>();
    specialized->_basePipeline = parent->_basePipeline;
    const bool isReady = specialized->initWithParent(
        *parent,
        std::make_unique<Zarn::RenderPipeline>(source.vertex, std::move(fragment), settings));
    return isReady ? specialized : refuse(error, "Failed to allocate new pipeline object");
}

// ---- Functions

namespace {

/// Links the stage with more functions, if there are any.
template <class Variant>
bool addFunctions(PipelineStage<Variant>& stage, const std::vector<Ref<_TLQFunction>>& functions,
                  const TLQHeld<GantrelTellanDevice>& device, std::string& error) {
    if (functions.empty()) return true;
    auto linkage = stage.linkage;
    return stage.variant && linkage.addBinaryFunctions(functions) &&
           stage.link(std::move(linkage), device, error) &&
           std::ranges::all_of(functions, [&](const auto& function) {
               return bool(stage.functions.find(function.get()));
           });
}

}  // namespace

Ref<_TLQRenderPipelineState>
ZarnFenworFamilyRenderPipeline::newRenderPipelineStateWithAdditionalBinaryFunctions(
    TLQRenderPipelineFunctionsDescriptor* functions, Ref<TLQError>* error) {
    std::string reason = "Failed to allocate a new pipeline";
    if (!functions) return refuse(error, reason);
    std::unique_ptr<Zarn::RenderPipeline> extended;
    if (auto tile = _impl->tile; tile.variant) {
        if (addFunctions(tile, functions->tileAdditionalBinaryFunctions, device(), reason)) {
            extended = std::make_unique<Zarn::RenderPipeline>(std::move(tile));
            extended->functionTables = _impl->functionTables;
        }
    } else {
        auto vertex = _impl->vertex;
        auto fragment = _impl->fragment;
        if (addFunctions(vertex, functions->vertexAdditionalBinaryFunctions, device(), reason) &&
            (!fragment.variant ||
             addFunctions(fragment, functions->fragmentAdditionalBinaryFunctions, device(),
                          reason))) {
            extended = std::make_unique<Zarn::RenderPipeline>(std::move(vertex),
                                                              std::move(fragment), *_impl);
        }
    }
    if (!extended) return refuse(error, reason);
    auto pipeline = platform::make<ZarnFenworFamilyRenderPipeline>();
    pipeline->_basePipeline = _basePipeline ? _basePipeline : this;
    return pipeline->initWithParent(*this, std::move(extended)) ? pipeline : refuse(error, reason);
}

Ref<_TLQRenderPipelineState>
ZarnFenworFamilyRenderPipeline::newRenderPipelineStateWithBinaryFunctions(
    TLQ4RenderPipelineBinaryFunctionsDescriptor* functions, Ref<TLQError>* error) {
    const auto classic = platform::make<TLQRenderPipelineFunctionsDescriptor>();
    if (functions) {
        const auto convert = Tellan4To3ConversionUtility::getBinaryFunctions;
        classic->vertexAdditionalBinaryFunctions =
            convert(functions->vertexAdditionalBinaryFunctions);
        classic->fragmentAdditionalBinaryFunctions =
            convert(functions->fragmentAdditionalBinaryFunctions);
        classic->tileAdditionalBinaryFunctions = convert(functions->tileAdditionalBinaryFunctions);
    }
    return newRenderPipelineStateWithAdditionalBinaryFunctions(classic.get(), error);
}

Ref<_TLQFunctionHandle> ZarnFenworFamilyRenderPipeline::functionHandleWithBinaryFunction(
    _TLQ4BinaryFunction* function, std::uint64_t stage) const {
    const auto* const ours = dynamic_cast<const ZarnFenworFamilyBinaryFunction*>(function);
    return ours ? functionHandleWithFunction(ours->function().get(), stage) : nullptr;
}
