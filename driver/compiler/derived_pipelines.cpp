/// Render pipelines that are made of others: with render targets that were open before, or with
/// more functions to call. Programs are linked anew; the pipeline that one comes from stays as it
/// is.
#include <algorithm>

#include "driver/compiler/binary_function.h"
#include "driver/compiler/descriptor_conversion.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

using Zarn::PipelineStage;
using Zarn::Tellan4To3ConversionUtility;

namespace {

// The null result lets a caller report and return in one statement. Each refusal carries the same
// domain and code, so only the text tells them apart.
Ref<_TLQRenderPipelineState> refuse(Ref<TLQError>* error, const std::string& reason) {
    TLQSetError(error, "Quenroth", 1, reason);
    return nullptr;
}

}  // namespace

// ---- Copies

namespace Zarn {

// Copies the stages out of this pipeline, then gives each stage that has a program a copy of its
// own. The first copy that fails ends the work, and the stages copied so far are dropped with the
// local object.
std::unique_ptr<RenderPipeline> RenderPipeline::clone() const {
    // One map for all five stages. Each `copyProgram` is handed it, and the tables are copied with
    // it at the end.
    FunctionTableCopies::HandleMap handles;
    RenderPipelineStages stages = *this;
    // A stage without a program counts as copied. A pipeline with only a vertex and a fragment
    // program thus makes two copies, and the other three stages pass straight through.
    const auto copy = [&](auto& stage) { return !stage.variant || stage.copyProgram(handles); };
    if (!copy(stages.tile) || !copy(stages.vertex) || !copy(stages.fragment) ||
        !copy(stages.object) || !copy(stages.mesh)) {
        return nullptr;
    }
    // `stages` is moved from here and must not be read afterwards. The settings come from this
    // pipeline unchanged.
    auto pipeline = std::make_unique<RenderPipeline>(std::move(stages), *this);
    // Has to follow the copying of every stage, for only then is the map of handles complete. The
    // tables themselves are those of the original.
    pipeline->tableCopies = FunctionTableCopies::make(*functionTables, handles);
    return pipeline;
}

}  // namespace Zarn

// ---- Render targets

Ref<TLQ4PipelineDescriptor>
ZarnFenworFamilyRenderPipeline::newRenderPipelineDescriptorForSpecialization() const {
    // Tile pipelines get a plain descriptor with nothing filled in, and never reach the colour
    // attachments below.
    if (_impl->tile.variant) return platform::make<TLQ4TileRenderPipelineDescriptor>();
    Ref<TLQ4ShadingPipelineDescriptor> descriptor;
    if (_impl->mesh.variant) {
        descriptor = platform::make<TLQ4MeshRenderPipelineDescriptor>();
    } else {
        descriptor = platform::make<TLQ4RenderPipelineDescriptor>();
    }
    // Attachments are filled in only while something is still open. Otherwise the descriptor keeps
    // its defaults.
    if (_impl->hasAnyUnspecialized()) {
        _impl->targets.reconstructColorAttachments(descriptor->colorAttachments);
    }
    return descriptor;
}

// The pipeline to specialize is the argument, not this object, which only lends its device. Just
// the fragment stage is linked anew; the other stages are taken over as they are linked in the
// parent.
Ref<_TLQRenderPipelineState>
ZarnFenworFamilyRenderPipeline::newRenderPipelineStateBySpecializationWithDescriptor(
    TLQ4PipelineDescriptor* descriptor, _TLQPipelineState* pipeline, Ref<TLQError>* error) {
    if (error) *error = nullptr;
    const auto parent =
        platform::cast<ZarnFenworFamilyRenderPipeline>(Ref<_TLQPipelineState>(pipeline));
    if (!parent) return refuse(error, "Provided pipeline was not of the correct type");
    const auto& source = parent->impl();
    // With nothing left open the parent itself is the answer, and no new object is made. This
    // comes before the descriptor is looked at, so its type does not matter then.
    if (!source.hasAnyUnspecialized()) return parent;
    const auto* const known = dynamic_cast<const TLQ4ShadingPipelineDescriptor*>(descriptor);
    // A null descriptor ends here too, since the cast gives null for it.
    if (!known) return refuse(error, "Provided descriptor was of incorrect type");

    Zarn::RenderPipelineSettings settings = source;
    // What the descriptor says goes first, and only what is still open after it falls back to
    // defaults. In the other order the defaults would take the places that the descriptor is meant
    // to fill.
    settings.targets.specialize(Tellan4To3ConversionUtility::convertTargets(*known));
    settings.targets.unspecializedToDefault();
    Zarn::RenderPipelineStages stages = source;
    auto& fragment = stages.fragment;
    auto linkage = fragment.linkage;
    std::string reason;
    // The targets must be chosen before the linkage is moved into `link`. If they cannot be,
    // nothing is linked.
    if (!linkage.chooseTargets(*fragment.variant, settings.targets, reason) ||
        !fragment.link(std::move(linkage), device(), reason)) {
        return refuse(error, "Specialization failed");
    }
    // Read from the source, because linking has just worked on the stage at hand. The second list
    // is empty: specialization adds no functions.
    fragment.functions.keep(source.fragment.functions, {});
    auto specialized = platform::make<ZarnFenworFamilyRenderPipeline>();
    // Takes over the base of the parent, not the parent itself. If E was extended from B, a
    // pipeline specialized from E has B as its base; one specialized from B directly has none.
    specialized->_basePipeline = parent->_basePipeline;
    const bool isReady = specialized->initWithParent(
        *parent, std::make_unique<Zarn::RenderPipeline>(std::move(stages), settings));
    return isReady ? specialized : refuse(error, "Failed to allocate new pipeline object");
}

// ---- Functions

namespace {

/// Links the stage with more functions, if there are any. Those for a stage that the pipeline lacks
/// are meant for others.
template <class Variant>
bool addFunctions(PipelineStage<Variant>& stage, const std::vector<Ref<_TLQFunction>>& functions,
                  const TLQHeld<GantrelTellanDevice>& device, std::string& error) {
    if (functions.empty() || !stage.variant) return true;
    auto linkage = stage.linkage;
    // Copied before linking, which works on the stage itself, so that the earlier functions are
    // still at hand for `keep`.
    const auto before = stage.functions;
    // The order matters: functions join the linkage before it is moved away, and `haveAll` can
    // only look at the result of linking. After a failure the stage may be changed halfway, so
    // callers must pass a copy that they can throw away.
    const bool isLinked =
        linkage.addBinaryFunctions(stage.variant->device.runtimeDevice, functions) &&
        stage.link(std::move(linkage), device, error) && stage.functions.haveAll(functions);
    if (isLinked) stage.functions.keep(before, functions);
    return isLinked;
}

/// None when a function was not compiled by itself; `error` may say more.
std::unique_ptr<Zarn::RenderPipeline> extend(const Zarn::RenderPipeline& source,
                                             const TLQRenderPipelineFunctionsDescriptor& functions,
                                             const TLQHeld<GantrelTellanDevice>& device,
                                             std::string& error) {
    // All changes go to this copy. It is discarded when any stage fails, and the source stays
    // usable.
    Zarn::RenderPipelineStages stages = source;
    const auto add = [&](auto& stage, const std::vector<Ref<_TLQFunction>>& added) {
        return addFunctions(stage, added, device, error);
    };
    const auto& ofVertices = functions.vertexAdditionalBinaryFunctions;
    // Where vertices run as meshes, functions for the vertex stage go to the mesh stage, and the
    // lists for mesh and object are not read. Otherwise each list goes to its own stage. The chain
    // stops at the first stage that fails, so `error` speaks of that one.
    const bool isExtended =
        (source.runsVerticesAsMeshes
             ? add(stages.mesh, ofVertices)
             : add(stages.vertex, ofVertices) &&
                   add(stages.mesh, functions.meshAdditionalBinaryFunctions) &&
                   add(stages.object, functions.objectAdditionalBinaryFunctions)) &&
        add(stages.fragment, functions.fragmentAdditionalBinaryFunctions) &&
        add(stages.tile, functions.tileAdditionalBinaryFunctions);
    return isExtended ? std::make_unique<Zarn::RenderPipeline>(std::move(stages), source) : nullptr;
}

}  // namespace

Ref<_TLQRenderPipelineState>
ZarnFenworFamilyRenderPipeline::newRenderPipelineStateWithAdditionalBinaryFunctions(
    TLQRenderPipelineFunctionsDescriptor* functions, Ref<TLQError>* error) {
    if (error) *error = nullptr;
    // The text to fall back on. `extend` receives it as its error and may replace it with
    // something more exact.
    std::string reason = _impl->mesh.variant ? "Failed to allocate a new mesh pipeline"
                                             : "Failed to allocate a new pipeline";
    if (!functions) return refuse(error, reason);
    auto extended = extend(*_impl, *functions, device(), reason);
    if (!extended) return refuse(error, reason);
    auto pipeline = platform::make<ZarnFenworFamilyRenderPipeline>();
    // The base is the first pipeline of a chain. If B is extended to E1 and E1 to E2, both have B
    // as their base, so the reference is never more than one step deep.
    pipeline->_basePipeline = _basePipeline ? _basePipeline : this;
    return pipeline->initWithParent(*this, std::move(extended)) ? pipeline : refuse(error, reason);
}

// Shares the path of the classic call after converting the lists. Null `functions` give an empty
// descriptor here, hence a pipeline with nothing added, whereas the classic call refuses null.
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
        classic->objectAdditionalBinaryFunctions =
            convert(functions->objectAdditionalBinaryFunctions);
        classic->meshAdditionalBinaryFunctions = convert(functions->meshAdditionalBinaryFunctions);
    }
    return newRenderPipelineStateWithAdditionalBinaryFunctions(classic.get(), error);
}

// Null, or a function of another class, gives no handle. Otherwise the function within is looked
// up as a classic one would be.
Ref<_TLQFunctionHandle> ZarnFenworFamilyRenderPipeline::functionHandleWithBinaryFunction(
    _TLQ4BinaryFunction* function, std::uint64_t stage) const {
    const auto* const ours = dynamic_cast<const ZarnFenworFamilyBinaryFunction*>(function);
    return ours ? functionHandleWithFunction(ours->function().get(), stage) : nullptr;
}
