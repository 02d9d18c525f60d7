/// Everything that belongs to the open record of a render pass. It is replaced whole when a record
/// begins, so that nothing outlives the record that it was said of. What does outlive it goes from
/// record to record.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "driver/hardware/builtin_state.h"
#include "driver/hardware/draw_state_words.h"
#include "driver/hardware/kernel_records.h"
#include "driver/hardware/tessellator_words.h"
#include "driver/render/depth_stencil_buffers.h"
#include "driver/submission/context_common.h"
#include "driver/submission/spill_info.h"

class GantrelTellanResource;

namespace Zarn {

class RenderContext;
class RenderPipeline;
class VertexProgramVariant;

/// What draws ask of their record. Where several contexts share one, it does what all of them ask.
struct RecordNeeds {
    bool hasDrawn = false;
    std::uint32_t barriers = 0;  ///< words in the control stream
    // Of object and mesh functions that are still to come.
    bool functionsWaitForQueue = false, functionsWaitForVertices = false;
    bool clearsVisibility = false;  ///< before the first vertex
    SpillInfoGen2 vertexSpill{}, fragmentSpill{};
    // Of vertex work, then of fragment work: before the first draw, and behind all.
    std::array<TimestampList, 2> startTimes{}, endTimes{};

    void merge(const RecordNeeds& other);
};

struct OpenRecord : RecordNeeds {
    ZarnRenderCommandRec* body = nullptr;  ///< none: no record is open
    /// Who wrote the last part of its control stream; none: the context that it belongs to.
    RenderContext* streamEnd = nullptr;

    // What draws have sent.
    TableIndexWords tableIndices{};  ///< of their scissors and depth biases
    /// All of them, for a pass that several contexts share: its tables may become one.
    std::vector<TableIndexWords*> sentTableIndices{};
    std::optional<StatelessPipelineMetadata> statelessMetadata{};
    /// Where vertices and instances begin, as programs know it; none when only memory says so.
    std::optional<std::array<std::uint32_t, 2>> drawParameters{};
    const VertexProgramVariant* patchProgram = nullptr;  ///< for which the tessellator was set
    TessellatorUpdate tessellator{};

    // What they have made resident.
    bool knowsDeviceTables = false;
    const RenderPipeline* residentPipeline = nullptr;  ///< of the last draw
    /// Some of those whose programs it knows: draws often take turns between a few.
    std::array<const RenderPipeline*, 8> knownPipelines{};
    const GantrelTellanResource *lastIndices = nullptr, *lastNumbers = nullptr,
                                *lastFactors = nullptr;
};

/// What the records of a pass leave to the next one, whoever encodes it.
struct PassSoFar {
    DepthReadWriteWAState depth{};
    bool readsDepth = false;         ///< some program reads the pass's own depth
    bool pixelsWriteMemory = false;  ///< some program does, beside its targets
    bool choosesPrograms = false;    ///< the GPU does, which knows them from indirect commands

    /// Other contexts have encoded the pass before, in this record or in others.
    void goOnBehind(const PassSoFar& earlier);
};

}  // namespace Zarn
