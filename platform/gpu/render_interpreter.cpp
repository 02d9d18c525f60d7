#include "platform/gpu/render_interpreter.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <optional>

#include "driver/hardware/depth_stencil_buffer_words.h"
#include "driver/hardware/driver_slots.h"
#include "driver/hardware/indirect_draws.h"
#include "driver/hardware/primitive_state_words.h"
#include "driver/hardware/raster_state_words.h"
#include "driver/hardware/scissor_words.h"
#include "driver/hardware/token_words.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/depth_stencil_unit.h"
#include "platform/gpu/fast_draw.h"
#include "platform/gpu/format.h"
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
    // A pass without depth and stencil work needs no unit, so a missing one is a fault only behind
    // this line.
    if (pass.depthStencilControl == 0) return;
    const auto unit = depthStencilUnit();
    if (!unit) {
        record.fault("nobody here loads and stores depth and stencil");
        throw LaunchFault();
    }
    (*unit.*work)(Launch(record), pass, tiles);
}

TLQSize pixelsOf(const PassTiles& tiles) { return {tiles.width, tiles.height, tiles.layers}; }

/// What a draw says of its vertices, itself or in memory.
struct DrawnVertices {
    // The two counts become the grid of the vertex program, one thread for each vertex of each
    // instance.
    std::uint32_t count = 0, instances = 0;
    DrawPlaces places = {};
    /// Where vertices and instances begin; none where the draw does not say it.
    std::optional<std::uint32_t> first = {}, firstInstance = {};
};

/// Programs are told the same.
void checkStart(const Launch& launch, const DrawnVertices& drawn) {
    const auto check = [&](std::uint32_t bindPoint, const std::optional<std::uint32_t>& number) {
        // There is nothing to compare where the draw gives no number, or where nothing is bound at
        // that point.
        if (!number || !std::ranges::count(launch.bindPoints, bindPoint)) return;
        const auto found = launch.buffer<const std::uint32_t>(bindPoint);
        if (found[0] == *number) return;
        launch.fault(found.address(), formatted("buffer %u has %u, and the draw begins with %u",
                                                bindPoint, found[0], *number));
    };
    check(RenderSlot::firstVertex, drawn.first);
    check(RenderSlot::baseInstance, drawn.firstInstance);
}

/// False when nobody stands in for the program.
bool runProgram(RecordCheck& record, const ProgramStart& program, TLQSize grid, PassTiles* tiles,
                const DrawnVertices& drawn = {}) {
    if (program.stateLoad == 0) return true;
    VertexLaunch launch(record);
    launch.draw = drawn.places;
    launch.grid = grid;
    // With groups of one thread, the grid counts vertices or pixels themselves.
    launch.threadsPerThreadgroup = {1, 1, 1};
    launch.tiles = tiles;
    const auto standIn = startProgram(record, launch, program);
    checkStart(launch, drawn);
    if (standIn && launch.threads() != 0) standIn->runs(launch);
    return standIn != nullptr;
}

void runStage(RecordCheck& record, Stage& stage, TLQSize grid, PassTiles* tiles,
              const DrawnVertices& drawn = {}) {
    // Once a stage is plain, later draws skip runProgram() altogether, and with it the comparison
    // in checkStart(), until bind() brings another program.
    if (!stage.isPlain) stage.isPlain = !runProgram(record, stage.program, grid, tiles, drawn);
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
    // This code stands in the word of the address, not in that of the needs, so the two are put
    // together here. The start also points into the pass for its spill memory, so the pass must
    // outlive the launch.
    codes.constantPhase = words.program.get<TileProgramAddress::ConstantPhaseCode>();
    runOnTiles(record, {words.program.get<TileProgramAddress::Address>(), codes, &pass.spill},
               tiles);
}

// ---- The first half

/// Whether a rasterizer that is set up for such objects gets them from these primitives.
bool isExpected(std::uint64_t primitive, RasterObject object) {
    using enum RasterObject;
    // Strips of lines count as lines, and each number without a case of its own is taken for a
    // kind of triangles. Triangles may also be set up to be drawn as lines or points.
    switch (primitive) {
        case 0:  // points
            return object == points || object == smallPoints;
        case 1:  // lines
        case 3:  // strips of them
            return object == lines;
        case 13:
            return object == rectangles;
        default:
            return object == triangles || object == triangleLines || object == trianglePoints;
    }
}

// State stays from item to item, as in the stream: a draw sees what the latest updates left,
// whichever pipeline they came from. One object plays one pass, and its pixel work is taken out at
// the end.
class VertexInterpreter {
public:
    VertexInterpreter(RecordCheck& record, const ZarnRenderCommandRec& body)
        : _record(record), _body(body) {
        // Later updates start from a copy of this program, so the spill memory set here stays with
        // all of them.
        _vertices.program.spill = &body.tiling.spill;
    }

    void play();

    // One entry for each draw that gets as far as the rasterizer, in the order of the stream.
    PixelWork pixelWork;

private:
    void item(const StreamItem& item);
    void updateVertices(const StreamItem& item);
    void updatePrimitives(const StreamItem& item);
    DrawnVertices verticesOf(const StreamItem& draw) const;
    void draw(const StreamItem& item);
    void checkDepthBias() const;
    /// By the draw, or by its pipeline.
    template <class Flag>
    bool isControlled() const {
        return _drawControl.get<Flag>() || _pipelineControl.get<Flag>();
    }

    RecordCheck& _record;
    const ZarnRenderCommandRec& _body;
    Stage _vertices;
    // Collected from primitive state and not run in this half; each draw takes a copy along for
    // the pixels.
    ProgramStart _fragments;
    /// Of a vertex, as its program leaves them, and as all behind it find them.
    VertexOutputSize _outputs, _inputs;
    // The first comes with the vertex stage, the second with the pipeline's primitive state.
    // Either is enough for a draw to leave no pixels.
    bool _discardsOutputs = false, _discardsPrimitives = false;
    RasterControl _drawControl, _pipelineControl;
    FaceControl _face;
    TableIndices _tableIndices;
    TagFlush _visibility;
    /// How often each vertex is processed, as the stages before and behind it know it.
    VertexStageAmplification _views, _viewsOfOutputs;
    std::uint32_t _barriers = 0;
};

void VertexInterpreter::play() {
    StreamVisitor visitor;
    visitor.item = [&](const StreamItem& next) { item(next); };
    visitor.fault = [&](std::uint64_t at, const std::string& text) {
        _record.fault(at, text);
        // Throwing leaves followStream() at once, so nothing behind a broken item is played.
        throw LaunchFault();
    };
    visitor.plays = true;
    followStream(StreamKind::render, _body.tiling.controlStream, visitor);
    // Those of driver draws that are left out in the end count, too.
    if (_barriers > _body.tiling.serialisationCount) {
        _record.fault(formatted("a pass has %u barriers, and counts %u", _barriers,
                                _body.tiling.serialisationCount));
    }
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
        case RenderItem::barrier:
            // The comparison gives 0 or 1, so barriers without effects do not count.
            _barriers += item.as<RenderBarrier>().get<RenderBarrier::Effects>() != 0;
            return;
        case RenderItem::link:
        case RenderItem::end:
            return;
    }
}

/// The values stand in the order of the flags.
void VertexInterpreter::updateVertices(const StreamItem& item) {
    const auto update = item.as<StateUpdate>();
    // All changes go into a copy that is bound at the end, so that bind() compares whole programs
    // and not half-changed ones.
    auto program = _vertices.program;
    // Counts words, with the update itself as word 0. The restart index is not needed here but
    // takes its place: with it, the needs are at byte 8 and the program is at byte 12.
    std::size_t next = 1 + update.get<StateUpdate::RestartIndex>();
    if (update.get<StateUpdate::ProgramNeeds>()) {
        program.codes = ProgramNeeds(item.as<VertexStageNeeds>(4 * next++));
    }
    if (update.get<StateUpdate::Program>()) {
        const auto word = item.as<VertexStageProgram>(4 * next++);
        program.stateLoad = word.get<VertexStageProgram::Address>();
        // A program that does not come from an indirect command must not inherit the pass program
        // of the one before.
        if (!word.get<VertexStageProgram::IndirectCommand>()) program.passProgram = 0;
    }
    if (update.get<StateUpdate::Outputs>()) {
        // This flag has two words, the sizes and then the mode, so the index moves on by 2.
        const auto outputs = item.as<VertexStageOutputs>(4 * next);
        _outputs.set<VertexOutputSize::First>(outputs.get<VertexStageOutputs::First>())
            .set<VertexOutputSize::Second>(outputs.get<VertexStageOutputs::Second>());
        const auto mode = item.as<VertexStageMode>(4 * (next + 1));
        _discardsOutputs = mode.get<VertexStageMode::Discards>() != 0;
        next += 2;
    }
    // Not used here, but stepped over so that the word behind it is found.
    next += update.get<StateUpdate::Tessellator>();
    if (update.get<StateUpdate::Amplification>()) {
        _views = item.as<VertexStageAmplification>(4 * next);
    }
    if (update.get<StateUpdate::ProgramOnly>()) {
        // This address is counted from the end of the item, where a tessellation scale may follow
        // it: 24 bytes with a scale give 6 - 1 - 1 = 4, the word at byte 16. It has to come after
        // the program's word, which may have cleared the pass program.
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
    // A larger count is cut to the 256 bytes of the array, so the copy stays inside. Behind a
    // shorter block, the array keeps its zeros.
    const auto bytes =
        std::min<std::size_t>(4 * item.as<StatePointer>().get<StatePointer::Words>(), block.size());
    if (bytes == 0) return;
    std::memcpy(block.data(),
                launchMemory(_record, item.target(), bytes, "a block of primitive state"), bytes);
    const auto kinds = read<Kinds>(block.data());
    if (ViewportHeader::isWhole(kinds.raw())) return;
    // Finds a flag's value behind the word of flags by counting the flags set below it, or gives
    // null if it is not set. With bits 1, 4 and 6 set, bit 6 has two below it, so its value is at
    // 4 + 4 * 2 = byte 12.
    const auto valueOf = [&]<class Flag>() -> const std::uint8_t* {
        if (!kinds.get<Flag>()) return nullptr;
        return block.data() + 4 + 4 * std::popcount(kinds.raw() & ((1u << Flag::lowest) - 1));
    };
    if (const auto* control = valueOf.operator()<Kinds::PipelinePrimitiveControl>()) {
        _discardsPrimitives =
            read<PrimitiveControl>(control).get<PrimitiveControl::RasterizerDiscard>();
    }
    if (const auto* control = valueOf.operator()<Kinds::DrawRasterControl>()) {
        _drawControl = read<RasterControl>(control);
    }
    if (const auto* flush = valueOf.operator()<Kinds::DrawTagFlush>()) {
        _visibility = read<TagFlush>(flush);
    }
    if (const auto* indices = valueOf.operator()<Kinds::TableIndices>()) {
        _tableIndices = read<TableIndices>(indices);
    }
    if (const auto* views = valueOf.operator()<Kinds::Amplification>()) {
        _viewsOfOutputs = read<VertexStageAmplification>(views);
    }
    if (const auto* control = valueOf.operator()<Kinds::PipelineRasterControl>()) {
        _pipelineControl = read<RasterControl>(control);
    }
    if (const auto* face = valueOf.operator()<Kinds::PipelineFrontFace>()) {
        _face = read<FaceControl>(face);
    }
    if (const auto* size = valueOf.operator()<Kinds::OutputSize>()) {
        _inputs = read<VertexOutputSize>(size);
    }
    // Whether this address matters is decided for each draw, by its raster control.
    if (const auto* first = valueOf.operator()<CommandFragmentProgram>()) {
        _fragments.passProgram =
            read<FragmentStageProgram>(first).get<FragmentStageProgram::Address>();
    }
    // Two words are read for this flag, first the needs and then the address.
    if (const auto* fragment = valueOf.operator()<Kinds::FragmentProgram>()) {
        _fragments.stateLoad =
            read<FragmentStageProgram>(fragment + 4).get<FragmentStageProgram::Address>();
        _fragments.codes = ProgramNeeds(read<FragmentStageNeeds>(fragment));
    }
}

// Brings all forms of a draw into one. Count and instances come first in each; where the start
// stands, and whether there is one, depends on the form.
DrawnVertices VertexInterpreter::verticesOf(const StreamItem& item) const {
    const auto draw = item.as<DrawWord>();
    const bool isIndexed = draw.get<DrawWord::Indexed>(),
               isInMemory = draw.get<DrawWord::Indirect>(),
               isOfPatches = draw.get<DrawWord::Item>() == std::uint64_t(RenderItem::patches);
    // In memory, the first index has a place of its own.
    const std::size_t next = isIndexed ? 2 : 1,
                      start = isInMemory && isIndexed && !isOfPatches ? 3 : 2;
    const auto* numbers = item.bytes + 4 * next;
    if (isInMemory) {
        // Up to the first instance, which is the word behind the start: 16 bytes, or 20 where a
        // first index stands between.
        const auto bytes = 4 * (start + 2);
        numbers = launchMemory(_record, item.target(next), bytes, "the arguments of a draw");
    }
    const auto number = [&](std::size_t i) { return read<std::uint32_t>(numbers + 4 * i); };
    DrawnVertices drawn{number(0), number(1), {item.address, isIndexed ? item.target() : 0}};
    // Patches that have their numbers in the item itself leave this empty, so checkStart() does
    // not compare it.
    if (isInMemory || !isOfPatches) drawn.first = number(start);
    // An ordinary draw with its numbers in the item has no word for the first instance; reading
    // one would reach behind its arguments.
    if (isInMemory || isOfPatches) drawn.firstInstance = number(start + 1);
    return drawn;
}

void VertexInterpreter::draw(const StreamItem& item) {
    const auto drawn = verticesOf(item);
    // What the vertex program writes must have the layout that the primitive state expects. A
    // mismatch is noted, and the draw goes on.
    if (_outputs != _inputs) {
        _record.fault(item.address, "primitives are made of the vertices of another program");
    }
    if (_views != _viewsOfOutputs) {
        _record.fault(item.address, "vertices have more views, or fewer, than their outputs");
    }
    // This comes before the question whether anything is seen, so the vertex programs of discarded
    // draws are played, too.
    runStage(_record, _vertices, {drawn.count, drawn.instances, 1}, nullptr, drawn);
    const bool isSeen = !_body.rendering.common.skip && !_discardsOutputs && !_discardsPrimitives;
    // Such draws leave no pixel work, and what follows is not checked for them.
    if (!isSeen || drawn.count == 0 || drawn.instances == 0) return;
    if (!isExpected(item.as<DrawWord>().get<DrawWord::Primitive>(),
                    RasterObject(_face.get<FaceControl::ObjectType>()))) {
        _record.fault(item.address, "the rasterizer expects other primitives");
    }
    checkDepthBias();
    auto program = _fragments;  // which may still be that of another draw
    // This clears the copy alone: a later draw from indirect commands still finds the address in
    // the state.
    if (!isControlled<RasterControl::FromIndirectCommands>()) program.passProgram = 0;
    // Draws that shade nothing are still handed on, since they may count pixels.
    const bool isShaded = !isControlled<RasterControl::TagWriteDisable>();
    pixelWork.push_back(
        {program, isShaded, _drawControl, _visibility.get<TagFlush::VisibilityIndex>()});
}

void VertexInterpreter::checkDepthBias() const {
    if (!_drawControl.get<RasterControl::DepthBias>()) return;
    using Entry = IPFEncoderGen4::DepthBiasBits;
    // The index counts whole entries from the start of the pass's table.
    const auto address = _body.rendering.common.depthBiasTable +
                         sizeof(Entry) * _tableIndices.get<TableIndices::DepthBias>();
    const auto entry =
        read<Entry>(launchMemory(_record, address, sizeof(Entry), "the depth bias of a draw"));
    // One value other than 0 is enough for a bias.
    if (entry.constant == 0 && entry.slopeScale == 0) {
        _record.fault(address, "a draw wants a depth bias, and there is none");
    }
}

// ---- The second half

void countPixels(RecordCheck& record, std::uint64_t results, const DrawnPixels& drawn,
                 const PassTiles& tiles) {
    // Nothing is rasterized here, so each draw counts as covering all pixels of all layers: 32 by
    // 16 pixels in one layer add 512. Samples are not counted. Draws that only ask whether
    // something is visible set the result to 1 instead of adding to it.
    if (!drawn.control.get<RasterControl::VisibilityTest>()) return;
    if (results == 0) return record.fault("a draw counts pixels, and the pass has no results");
    auto& result = Launch(record).at<std::uint64_t>(results)[drawn.countIndex];
    const auto pixels = std::uint64_t(tiles.width) * tiles.height * tiles.layers;
    result = drawn.control.get<RasterControl::VisibilityBoolean>() ? 1 : result + pixels;
}

/// Where depth and stencil stay while a pass is interrupted: all samples, whatever it stores in the
/// end.
Zarn3DCommandCommonRec keptDepthStencil(const Zarn3DCommandRec& pass) {
    using Control = DepthStencilControl;
    // A copy, as the pass itself is still needed for its own load and store.
    auto kept = pass.common;
    // Load and store get the same places, so that what DepthStencilUnit::end writes is what
    // DepthStencilUnit::begin reads back. Address 0 says that there is no memory for this part.
    const auto keep = [&](DepthStencilSurface& load, DepthStencilSurface& store,
                          const std::uint64_t* addresses) {
        load.address = store.address = addresses[0];
        load.metadata = store.metadata = addresses[1];
        return addresses[0] != 0;
    };
    // Depth has the first pair of addresses, stencil the second; each pair is the surface and its
    // metadata.
    const bool depth = keep(kept.depthLoad, kept.depthStore, &pass.depthStencilAddresses[0]),
               stencil = keep(kept.stencilLoad, kept.stencilStore, &pass.depthStencilAddresses[2]);
    // A part is both stored and loaded, or neither. Without memory its contents are lost in
    // tiles.forget(). The filters are set to 0, as no samples are to be merged.
    kept.depthStencilControl = Control::fromRaw(kept.depthStencilControl)
                                   .set<Control::LoadDepth>(depth)
                                   .set<Control::StoreDepth>(depth)
                                   .set<Control::LoadStencil>(stencil)
                                   .set<Control::StoreStencil>(stencil)
                                   .set<Control::DepthFilter>(0)
                                   .set<Control::StencilFilter>(0)
                                   .raw();
    return kept;
}

/// A GPU that has no more room for primitives draws those that it has, and begins the tiles again
/// for the others. Only memory keeps what was drawn.
void interrupt(RecordCheck& record, const Zarn3DCommandRec& pass, PassTiles& tiles) {
    const auto depthStencil = keptDepthStencil(pass);
    // Colours, depth and stencil must be in memory before the tiles forget them, and are loaded
    // again in the order in which a pass begins. The split programs are used here, not those of
    // the pass's own start and end.
    runOnTiles(record, pass.common, pass.splitEndOfTile[0], tiles);
    runDepthStencil(record, depthStencil, tiles, &DepthStencilUnit::end);
    tiles.forget();
    runDepthStencil(record, depthStencil, tiles, &DepthStencilUnit::begin);
    runOnTiles(record, pass.common, pass.splitBackground, tiles);
}

void shadePixels(RecordCheck& record, const Zarn3DCommandRec& pass, const PixelWork& pixels,
                 PassTiles& tiles, bool canBeInterrupted) {
    Stage fragments;
    // The extra choice stands for no interruption. With 3 draws, 0 to 2 interrupt in front of that
    // draw, while 3 is counted down to 0 by the last draw and never found to be 0. Passes that
    // cannot be interrupted start with that last value.
    auto untilInterrupted =
        canBeInterrupted ? record.choice().among(pixels.size() + 1) : pixels.size();
    for (const auto& drawn : pixels) {
        if (untilInterrupted-- == 0) interrupt(record, pass, tiles);
        // Counting comes before the test for shading, because draws that shade nothing count as
        // well.
        countPixels(record, pass.visibilityResults, drawn, tiles);
        if (!drawn.isShaded) continue;
        auto program = drawn.program;
        // The first half leaves this unset, since pixels spill into memory of the rendering part
        // and not into that of the vertices.
        program.spill = &pass.common.spill;
        fragments.bind(program);
        // Each draw runs over the whole picture, whatever its primitives would cover.
        runStage(record, fragments, pixelsOf(tiles), &tiles);
    }
}

}  // namespace

// Plays the first half. The result must reach playPixels() for the same record, which knows the
// draws from nowhere else; a pass that skips its tiling has none.
PixelWork playVertices(RecordCheck& record, const ZarnRenderCommandRec& body) {
    if (body.tiling.skip) return {};
    VertexInterpreter vertices(record, body);
    playPrograms(record, [&] { vertices.play(); });
    // Stray writes are dropped once the programs are done, before later work can read them.
    record.dropStrayWrites();
    // A member of a local object is not moved by itself on return; without this the list would be
    // copied.
    return std::move(vertices.pixelWork);
}

// Plays the second half on tiles that live as long as this call. Depth and stencil are loaded
// first and stored last, with the background, the draws and the end of tile between them.
void playPixels(RecordCheck& record, const ZarnRenderCommandRec& body, const PixelWork& pixels) {
    const auto& pass = body.rendering.common;
    if (body.tiling.skip || pass.skip) return;
    PassTiles tiles(body.rendering.geometry, pass);
    // Both parts must forbid splitting to rule an interruption out; one alone does not.
    const bool canBeInterrupted = !body.tiling.unsplittable || !body.rendering.unsplittable;
    playPrograms(record, [&] {
        runDepthStencil(record, pass, tiles, &DepthStencilUnit::begin);
        runOnTiles(record, pass, pass.background, tiles);
        shadePixels(record, body.rendering, pixels, tiles, canBeInterrupted);
        runOnTiles(record, pass, pass.endOfTile[0], tiles);
        runDepthStencil(record, pass, tiles, &DepthStencilUnit::end);
    });
    record.dropStrayWrites();
}

// There are no vertices and no list of draws: the one program is read from the stream and runs
// once over tiles that may lie anywhere in the attachments, as the origin says.
void playFastRender(RecordCheck& record, const ZarnFastRenderCommandRec& body) {
    PassTiles tiles(body.geometry, body.common, body.origin[0], body.origin[1]);
    playPrograms(record, [&] {
        runDepthStencil(record, body.common, tiles, &DepthStencilUnit::begin);
        // Without a stream, depth and stencil are still loaded and stored, but neither background
        // nor end of tile runs.
        if (body.controlStream != 0) {
            // Read before the background runs, so that a stream that gives no program ends the
            // pass before any colours are loaded or stored.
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
