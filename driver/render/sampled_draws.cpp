/*
 * Tells a shared `SampledPrograms` which programs a pass and its draws run, and gives draws a
 * cloned pipeline of their own where cloning succeeds. Programs are listed in any case, but their
 * contents and the loads of state are added only while it captures. `beginDraw` and `endDraw`
 * enclose a draw; both collect loads, which separates those of the draw from what ran in between.
 */
#include "driver/render/sampled_draws.h"

#include <utility>

#include "driver/compiler/render_pipeline.h"
#include "driver/render/geometry_context.h"
#include "driver/render/render_context.h"

namespace Zarn {

SampledDraws::SampledDraws(RenderContext& context, std::shared_ptr<SampledPrograms> programs)
    : _context(context), _programs(std::move(programs)) {
    context.loader.tracker.isEnabled = _programs->captures();
}

void SampledDraws::beginPass(const ProgramVariant& backgroundObject,
                             const ProgramVariant& endOfTile) {
    _programs->listOfPass(ProgramInfoKind::backgroundObject, backgroundObject.code.text);
    if (_programs->captures()) _programs->addProgram(backgroundObject, "bgo");
    addEndOfTile(endOfTile);
}

void SampledDraws::addEndOfTile(const ProgramVariant& program) {
    _programs->listOfPass(ProgramInfoKind::endOfTile, program.code.text);
    if (_programs->captures()) _programs->addProgram(program, "eot");
}

void SampledDraws::watch(GeometryContext& geometry) {
    _geometry = &geometry;
    for (auto* const stage : {&geometry.object, &geometry.mesh}) {
        stage->loader.tracker.isEnabled = _programs->captures();
    }
}

void SampledDraws::addStateLoads() {
    if (!_programs->captures()) return;
    if (_geometry) {
        _programs->addStateLoads(_geometry->object.loader.tracker);
        _programs->addStateLoads(_geometry->mesh.loader.tracker);
    }
    _programs->addStateLoads(_context.loader.tracker);
}

void SampledDraws::beginDraw() {
    _isDrawing = true;
    addStateLoads();  // what the driver has run since the last draw is not part of this one
    auto& state = _context.state;
    // If the copy of the last draw is still bound, `_original` stays, so that clones are made from
    // the application's pipeline and not from another clone.
    if (state.pipeline() != _copy) _original = state.pipeline();
    if (!_original) return;
    std::shared_ptr<const RenderPipeline> copy = _original->clone();
    if (copy) {
        _copy = copy.get();
        state.setPipeline(*copy);
        // `setPipeline` keeps only a plain pointer, so the command buffer takes ownership of the
        // copy. If cloning gives null, the draw goes on with the bound pipeline.
        _context.common.commandBuffer.sharedPrograms.push_back(std::move(copy));
    }
    const auto& pipeline = *state.pipeline();
    const auto list = [&](ProgramInfoKind kind, const auto& stage) {
        if (stage.variant) _programs->list(kind, stage.variant->code.text);
    };
    list(ProgramInfoKind::kernel, pipeline.tile);
    list(ProgramInfoKind::vertex, pipeline.vertex);
    list(ProgramInfoKind::fragment, pipeline.fragment);
    _programs->nextInvocation();
}

void SampledDraws::endDraw() {
    // The flag is cleared even when nothing is captured, and a call without a draw begun does
    // nothing.
    if (!std::exchange(_isDrawing, false) || !_programs->captures()) return;
    const SampledCommand draw(*_programs);
    if (const auto* const pipeline = _context.state.pipeline()) {
        pipeline->eachStage([&](const char* name, const auto& stage) {
            stage.linked.appendProgramAddressTables(*stage.variant, name, _programs->mappings());
        });
    }
    addStateLoads();
}

// Switched on even when nothing is captured, because `endPass` asks this tracker for the clear
// programs to list.
void SampledDraws::beginFastClears() { _context.loader.tracker.isEnabled = true; }

void SampledDraws::endPass() {
    auto& tracker = _context.loader.tracker;
    for (const auto* program : tracker.programs(ProgramVariantType::blitFastClearVertex)) {
        _programs->listOfPass(ProgramInfoKind::fastClear, program->code.text);
        if (_programs->captures()) _programs->addProgram(*program, "blit-vertex-fast-clear");
    }
    addStateLoads();
}

}  // namespace Zarn
