/// Object and mesh functions of a render pass. The GPU has no stages for them, so they run as
/// kernels in front of the pass, out of three streams that belong to its record:
///
///     set-up    a program of the driver
///     object    the object functions of all draws, then a program of the driver
///     mesh      a program of the driver, then the mesh functions of all draws
///
/// What they write is drawn by the pass. `driver/hardware/mesh_draws.h` says how they find each
/// other.
#pragma once

#include <array>
#include <cstdint>

#include "driver/compute/compute_context.h"
#include "driver/hardware/mesh_draws.h"

namespace Zarn {

class RenderPipeline;
struct DrawInMemory;

struct MeshDraw {
    bool countsThreads = false;              ///< in `grid`, instead of threadgroups
    ComputeSize grid;                        ///< of the first stage that the pipeline has
    ComputeSize objectThreads, meshThreads;  ///< of a threadgroup
};

class GeometryContext {
    std::array<ZarnComputeCommandRec, 3> _bodies{};  ///< of the streams, in the order above

public:
    /// `skips`: their pass does not render, so they do not run.
    GeometryContext(ContextCommon& common, std::uint64_t encoderIdentifier, bool skips);

    // ---- Of each record of the pass

    void beginRecord();
    /// `waitsForQueue`: earlier work of the queue comes before all of this. `isSplit`: the pass
    /// goes on in another record.
    void endRecord(bool waitsForQueue, bool isSplit);

    // ---- Draws

    /// Whether the open record has any.
    bool hasDraws() const { return _drawCount != 0; }
    /// Runs the functions. Answers where the render stream finds what they leave to draw.
    /// `numbers`: in place of the grid.
    std::uint64_t run(const RenderPipeline& pipeline, const MeshDraw& draw,
                      const DrawInMemory* numbers);
    /// Of the record: programs that draw what was written ask for it.
    std::uint64_t stateAddress() const { return _state.gpu; }

    // ---- What is bound to the two stages

    ComputeContext object, mesh;

private:
    /// A place in a stream whose words are decided later.
    using Place = std::uint8_t*;
    Place reservePlace();
    void launch(ComputeContext& stage, const ComputePipeline& program);
    void beginObjectWork();
    void endObjectWork();
    void enterCommands();
    DataBufferSpan addRecord(const MeshDrawRecord& record);
    void dispatch(ComputeContext& stage, const MeshDraw& draw, const ComputeSize& threads,
                  const DrawInMemory* numbers);

    ContextCommon& _common;
    const std::uint32_t _groupSize, _streamReserve;
    const bool _skips;
    ComputeContext _setUp;

    // Of the open record.
    DataBufferSpan _table, _state;
    std::uint32_t _drawCount = 0;
    std::uint8_t* _nextGroup = nullptr;  ///< where the address of the next draw's record belongs
    std::uint64_t _behindObjects = 0;    ///< address of what runs behind the object functions
    Place _start = nullptr, _end = nullptr, _lastObject = nullptr;
};

}  // namespace Zarn
