#include "platform/gpu/render_interpreter.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "driver/hardware/depth_stencil_buffer_words.h"
#include "driver/hardware/indirect_draws.h"
#include "driver/hardware/primitive_state_words.h"
#include "driver/hardware/raster_state_words.h"
#include "driver/hardware/token_words.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/depth_stencil_unit.h"
#include "platform/gpu/fast_draw.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/state_load.h"
#include "platform/gpu/stream.h"
#include "platform/gpu/vertex_launch.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

/// A program that stays bound from draw to draw.
struct Stage {
    ProgramStart program;
    bool isPlain = false;  ///< it was started, and nobody stands in for it

    void bind(const ProgramStart& next) {
        if (next == program) return;
        program = next;
        isPlain = false;
    }
};

/// Calls the unit where the record gives it something to do.
void runDepthStencil(RecordCheck& record, const Zarn3DCommandCommonRec& pass, PassTiles& tiles,
                     DepthStencilUnit::Work DepthStencilUnit::*work) {
    if (pass.depthStencilControl == 0) return;
    const auto unit = depthStencilUnit();
    if (!unit) {
        record.fault("nobody here loads and stores depth and stencil");
        throw LaunchFault();
    }
    (*unit.*work)(Launch(record), pass, tiles);
}

TLQSize pixelsOf(const PassTiles& tiles) { return {tiles.width, tiles.height, tiles.layers}; }

/// False when nobody stands in for the program.
bool runProgram(RecordCheck& record, const ProgramStart& program, TLQSize grid, PassTiles* tiles,
                std::uint64_t indices = 0) {
    if (program.stateLoad == 0) return true;
    VertexLaunch launch(record);
    launch.indices = indices;
    launch.grid = grid;
    launch.threadsPerThreadgroup = {1, 1, 1};
    launch.tiles = tiles;
    const auto standIn = startProgram(record, launch, program);
    if (standIn && launch.threads() != 0) standIn->runs(launch);
    return standIn != nullptr;
}

void runStage(RecordCheck& record, Stage& stage, TLQSize grid, PassTiles* tiles,
              std::uint64_t indices = 0) {
    if (!stage.isPlain) stage.isPlain = !runProgram(record, stage.program, grid, tiles, indices);
}

/// A program that the pass cannot do without.
void runOnTiles(RecordCheck& record, const ProgramStart& program, PassTiles& tiles) {
    if (runProgram(record, program, pixelsOf(tiles), &tiles)) return;
    record.fault(program.stateLoad, unplayed);
    throw LaunchFault();
}
void runOnTiles(RecordCheck& record, const Zarn3DCommandCommonRec& pass,
                const TileProgramWords& words, PassTiles& tiles) {
    ProgramNeeds codes(words.needs);
    codes.constantPhase = words.program.get<TileProgramAddress::ConstantPhaseCode>();
    runOnTiles(record, {words.program.get<TileProgramAddress::Address>(), codes, &pass.spill},
               tiles);
}

// ---- The first half

class VertexInterpreter {
public:
    VertexInterpreter(RecordCheck& record, const ZarnRenderCommandRec& body)
        : _record(record), _body(body) {
        _vertices.program.spill = &body.tiling.spill;
    }

    void play();

    PixelWork pixelWork;

private:
    void item(const StreamItem& item);
    void updateVertices(const StreamItem& item);
    void updatePrimitives(const StreamItem& item);
    void draw(const StreamItem& item);

    RecordCheck& _record;
    const ZarnRenderCommandRec& _body;
    Stage _vertices;
    ProgramStart _fragments;
    bool _discardsOutputs = false, _discardsPrimitives = false;
    /// Said by draws and by their pipelines: the program that is still bound belongs to others.
    bool _drawShadesNothing = false, _pipelineShadesNothing = false;
    RasterControl _drawControl;
    TagFlush _visibility;
};

void VertexInterpreter::play() {
    StreamVisitor visitor;
    visitor.item = [&](const StreamItem& next) { item(next); };
    visitor.fault = [&](std::uint64_t at, const std::string& text) {
        _record.fault(at, text);
        throw LaunchFault();
    };
    visitor.plays = true;
    followStream(StreamKind::render, _body.tiling.controlStream, visitor);
}

void VertexInterpreter::item(const StreamItem& item) {
    switch (RenderItemWord::fromRaw(item.word()).item()) {
        case RenderItem::statePointer:
            return updatePrimitives(item);
        case RenderItem::stateUpdate:
            return updateVertices(item);
        case RenderItem::draw:
        case RenderItem::patches:
            return draw(item);
        case RenderItem::link:
        case RenderItem::barrier:
        case RenderItem::end:
            return;
    }
}

/// The values stand in the order of the flags.
void VertexInterpreter::updateVertices(const StreamItem& item) {
    const auto update = item.as<StateUpdate>();
    auto program = _vertices.program;
    std::size_t next = 1 + update.get<StateUpdate::RestartIndex>();
    if (update.get<StateUpdate::ProgramNeeds>()) {
        program.codes = ProgramNeeds(item.as<VertexStageNeeds>(4 * next++));
    }
    if (update.get<StateUpdate::Program>()) {
        const auto word = item.as<VertexStageProgram>(4 * next++);
        program.stateLoad = word.get<VertexStageProgram::Address>();
        if (!word.get<VertexStageProgram::IndirectCommand>()) program.passProgram = 0;
    }
    if (update.get<StateUpdate::Outputs>()) {
        const auto mode = item.as<VertexStageMode>(4 * (next + 1));
        _discardsOutputs = mode.get<VertexStageMode::Discards>() != 0;
    }
    if (update.get<StateUpdate::ProgramOnly>()) {
        const auto last = item.size / 4 - 1 - update.get<StateUpdate::TessellationScale>();
        program.passProgram =
            item.as<VertexStageProgram>(4 * last).get<VertexStageProgram::Address>();
    }
    _vertices.bind(program);
}

/// A word for each flag, in their order. Viewports, which take more, have a block of their own.
void VertexInterpreter::updatePrimitives(const StreamItem& item) {
    using Kinds = PrimitiveStateKinds;
    // As long as any block gets, so that the values of all flags lie inside.
    std::array<std::uint8_t, 4 * 64> block{};
    const auto bytes =
        std::min<std::size_t>(4 * item.as<StatePointer>().get<StatePointer::Words>(), block.size());
    if (bytes == 0) return;
    std::memcpy(block.data(),
                launchMemory(_record, item.target(), bytes, "a block of primitive state"), bytes);
    const auto kinds = read<Kinds>(block.data());
    if (ViewportHeader::isWhole(kinds.raw())) return;
    const auto valueOf = [&]<class Flag>() -> const std::uint8_t* {
        if (!kinds.get<Flag>()) return nullptr;
        return block.data() + 4 + 4 * std::popcount(kinds.raw() & ((1u << Flag::lowest) - 1));
    };
    if (const auto* control = valueOf.operator()<Kinds::PipelinePrimitiveControl>()) {
        _discardsPrimitives =
            read<PrimitiveControl>(control).get<PrimitiveControl::RasterizerDiscard>();
    }
    const auto shadesNothing = [](const std::uint8_t* control) {
        return read<RasterControl>(control).get<RasterControl::TagWriteDisable>() != 0;
    };
    if (const auto* control = valueOf.operator()<Kinds::DrawRasterControl>()) {
        _drawShadesNothing = shadesNothing(control);
        _drawControl = read<RasterControl>(control);
    }
    if (const auto* flush = valueOf.operator()<Kinds::DrawTagFlush>()) {
        _visibility = read<TagFlush>(flush);
    }
    if (const auto* control = valueOf.operator()<Kinds::PipelineRasterControl>()) {
        _pipelineShadesNothing = shadesNothing(control);
    }
    if (const auto* first = valueOf.operator()<CommandFragmentProgram>()) {
        _fragments.passProgram =
            read<FragmentStageProgram>(first).get<FragmentStageProgram::Address>();
    }
    if (const auto* fragment = valueOf.operator()<Kinds::FragmentProgram>()) {
        _fragments.stateLoad =
            read<FragmentStageProgram>(fragment + 4).get<FragmentStageProgram::Address>();
        _fragments.codes = ProgramNeeds(read<FragmentStageNeeds>(fragment));
    }
}

void VertexInterpreter::draw(const StreamItem& item) {
    const auto draw = item.as<DrawWord>();
    const std::size_t next = draw.get<DrawWord::Indexed>() ? 2 : 1;
    const auto* numbers = item.bytes + 4 * next;
    if (draw.get<DrawWord::Indirect>()) {
        numbers = launchMemory(_record, item.target(next), 16, "the arguments of a draw");
    }
    const auto vertices = read<std::uint32_t>(numbers),
               instances = read<std::uint32_t>(numbers + 4);
    runStage(_record, _vertices, {vertices, instances, 1}, nullptr,
             draw.get<DrawWord::Indexed>() ? item.target() : 0);
    const bool isSeen = !_body.rendering.common.skip && !_discardsOutputs && !_discardsPrimitives;
    if (!isSeen || vertices == 0 || instances == 0) return;
    const bool isShaded = !_drawShadesNothing && !_pipelineShadesNothing;
    pixelWork.push_back(
        {_fragments, isShaded, _drawControl, _visibility.get<TagFlush::VisibilityIndex>()});
}

// ---- The second half

void countPixels(RecordCheck& record, std::uint64_t results, const DrawnPixels& drawn,
                 const PassTiles& tiles) {
    if (!drawn.control.get<RasterControl::VisibilityTest>()) return;
    if (results == 0) return record.fault("a draw counts pixels, and the pass has no results");
    auto& result = Launch(record).at<std::uint64_t>(results)[drawn.countIndex];
    const auto pixels = std::uint64_t(tiles.width) * tiles.height * tiles.layers;
    result = drawn.control.get<RasterControl::VisibilityBoolean>() ? 1 : result + pixels;
}

void shadePixels(RecordCheck& record, const Zarn3DCommandRec& pass, const PixelWork& pixels,
                 PassTiles& tiles) {
    Stage fragments;
    for (const auto& drawn : pixels) {
        countPixels(record, pass.visibilityResults, drawn, tiles);
        if (!drawn.isShaded) continue;
        auto program = drawn.program;
        program.spill = &pass.common.spill;
        fragments.bind(program);
        runStage(record, fragments, pixelsOf(tiles), &tiles);
    }
}

}  // namespace

PixelWork playVertices(RecordCheck& record, const ZarnRenderCommandRec& body) {
    if (body.tiling.skip) return {};
    VertexInterpreter vertices(record, body);
    playPrograms(record, [&] { vertices.play(); });
    record.dropStrayWrites();
    return std::move(vertices.pixelWork);
}

void playPixels(RecordCheck& record, const ZarnRenderCommandRec& body, const PixelWork& pixels) {
    const auto& pass = body.rendering.common;
    if (body.tiling.skip || pass.skip) return;
    PassTiles tiles(body.rendering.geometry, pass);
    playPrograms(record, [&] {
        runDepthStencil(record, pass, tiles, &DepthStencilUnit::begin);
        runOnTiles(record, pass, pass.background, tiles);
        shadePixels(record, body.rendering, pixels, tiles);
        runOnTiles(record, pass, pass.endOfTile[0], tiles);
        runDepthStencil(record, pass, tiles, &DepthStencilUnit::end);
    });
    record.dropStrayWrites();
}

void playFastRender(RecordCheck& record, const ZarnFastRenderCommandRec& body) {
    PassTiles tiles(body.geometry, body.common, body.origin[0], body.origin[1]);
    playPrograms(record, [&] {
        runDepthStencil(record, body.common, tiles, &DepthStencilUnit::begin);
        if (body.controlStream != 0) {
            const auto program = readFastDraw(record, body);
            if (!program) throw LaunchFault();
            runOnTiles(record, body.common, body.common.background, tiles);
            runOnTiles(record, *program, tiles);
            runOnTiles(record, body.common, body.common.endOfTile[0], tiles);
        }
        runDepthStencil(record, body.common, tiles, &DepthStencilUnit::end);
    });
    record.dropStrayWrites();
}

}  // namespace platform::gpu
