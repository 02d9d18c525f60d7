/// Draws of a render encoder for tools that sample running programs. Samples only say at which
/// address they were taken, so each draw and each work on tiles runs a copy of its pipeline.
#pragma once

#include <memory>

#include "driver/programs/sampled_programs.h"

namespace Zarn {

class GeometryContext;
class RenderContext;
class RenderPipeline;

class SampledDraws {
public:
    SampledDraws(RenderContext& context, std::shared_ptr<SampledPrograms> programs);

    /// The programs that begin and end the pass's tiles.
    void beginPass(const ProgramVariant& backgroundObject, const ProgramVariant& endOfTile);
    /// Another one ends them after all, or beside the first.
    void addEndOfTile(const ProgramVariant& program);
    /// The pass has object or mesh functions.
    void watch(GeometryContext& geometry);
    /// Before anything looks at the bound pipeline.
    void beginDraw();
    /// Nothing happens without a draw that has begun: executed commands are none.
    void endDraw();
    /// All that is left of the pass are fast clears. The list has their programs, too.
    void beginFastClears();
    void endPass();

private:
    void addStateLoads();

    RenderContext& _context;
    GeometryContext* _geometry = nullptr;
    const std::shared_ptr<SampledPrograms> _programs;
    const RenderPipeline* _original = nullptr;  ///< that the application has bound
    const RenderPipeline* _copy = nullptr;
    bool _isDrawing = false;
};

}  // namespace Zarn
