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

class RenderInterpreter {
public:
    RenderInterpreter(RecordCheck& record, const ZarnRenderCommandRec& body)
        : _record(record), _body(body), _tiles(body.rendering.geometry, body.rendering.common) {
        _vertices.program.spill = &body.tiling.spill;
        _fragments.program.spill = &body.rendering.common.spill;
    }

    void play();

private:
    void item(const StreamItem& item);
    void updateVertices(const StreamItem& item);
    void updatePrimitives(const StreamItem& item);
    void draw(const StreamItem& item);
    void run(Stage& stage, TLQSize grid, PassTiles* tiles, std::uint64_t indices = 0);
    void countPixels() const;

    RecordCheck& _record;
    const ZarnRenderCommandRec& _body;
    PassTiles _tiles;
    Stage _vertices, _fragments;
    bool _discardsOutputs = false, _discardsPrimitives = false;
    /// Said by draws and by their pipelines: the program that is still bound belongs to others.
    bool _drawShadesNothing = false, _pipelineShadesNothing = false;
    RasterControl _drawControl;
    TagFlush _visibility;
};

void RenderInterpreter::play() {
    const auto& pass = _body.rendering.common;
    if (_body.tiling.skip) return;
    playPrograms(_record, [&] {
        if (!pass.skip) {
            runDepthStencil(_record, pass, _tiles, &DepthStencilUnit::begin);
            runOnTiles(_record, pass, pass.background, _tiles);
        }
        StreamVisitor visitor;
        visitor.item = [&](const StreamItem& next) { item(next); };
        visitor.fault = [&](std::uint64_t at, const std::string& text) {
            _record.fault(at, text);
            throw LaunchFault();
        };
        visitor.plays = true;
        followStream(StreamKind::render, _body.tiling.controlStream, visitor);
        if (!pass.skip) {
            runOnTiles(_record, pass, pass.endOfTile[0], _tiles);
            runDepthStencil(_record, pass, _tiles, &DepthStencilUnit::end);
        }
    });
    _record.dropStrayWrites();
}

void RenderInterpreter::run(Stage& stage, TLQSize grid, PassTiles* tiles, std::uint64_t indices) {
    if (!stage.isPlain) stage.isPlain = !runProgram(_record, stage.program, grid, tiles, indices);
}

// ---- The control stream

void RenderInterpreter::item(const StreamItem& item) {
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
void RenderInterpreter::updateVertices(const StreamItem& item) {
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
void RenderInterpreter::updatePrimitives(const StreamItem& item) {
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
    auto program = _fragments.program;
    if (const auto* first = valueOf.operator()<CommandFragmentProgram>()) {
        program.passProgram =
            read<FragmentStageProgram>(first).get<FragmentStageProgram::Address>();
    }
    if (const auto* fragment = valueOf.operator()<Kinds::FragmentProgram>()) {
        program.stateLoad =
            read<FragmentStageProgram>(fragment + 4).get<FragmentStageProgram::Address>();
        program.codes = ProgramNeeds(read<FragmentStageNeeds>(fragment));
    }
    _fragments.bind(program);
}

void RenderInterpreter::draw(const StreamItem& item) {
    const auto draw = item.as<DrawWord>();
    const std::size_t next = draw.get<DrawWord::Indexed>() ? 2 : 1;
    const auto* numbers = item.bytes + 4 * next;
    if (draw.get<DrawWord::Indirect>()) {
        numbers = launchMemory(_record, item.target(next), 16, "the arguments of a draw");
    }
    const auto vertices = read<std::uint32_t>(numbers),
               instances = read<std::uint32_t>(numbers + 4);
    run(_vertices, {vertices, instances, 1}, nullptr,
        draw.get<DrawWord::Indexed>() ? item.target() : 0);
    const bool isSeen = !_body.rendering.common.skip && !_discardsOutputs && !_discardsPrimitives;
    if (!isSeen || vertices == 0 || instances == 0) return;
    countPixels();
    if (!_drawShadesNothing && !_pipelineShadesNothing) {
        run(_fragments, pixelsOf(_tiles), &_tiles);
    }
}

/// Each draw covers the whole pass.
void RenderInterpreter::countPixels() const {
    if (!_drawControl.get<RasterControl::VisibilityTest>()) return;
    const auto results = _body.rendering.visibilityResults;
    if (results == 0) return _record.fault("a draw counts pixels, and the pass has no results");
    const auto slot = _visibility.get<TagFlush::VisibilityIndex>();
    auto& result = Launch(_record).at<std::uint64_t>(results)[slot];
    const auto pixels = std::uint64_t(_tiles.width) * _tiles.height * _tiles.layers;
    result = _drawControl.get<RasterControl::VisibilityBoolean>() ? 1 : result + pixels;
}

}  // namespace

void playRender(RecordCheck& record, const ZarnRenderCommandRec& body) {
    RenderInterpreter(record, body).play();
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
