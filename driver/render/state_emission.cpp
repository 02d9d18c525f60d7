/// The part of a draw that says how it is drawn: what changed since the last one, in the order in
/// which the control stream has it.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "driver/compiler/render_pipeline.h"
#include "driver/programs/dirty_arguments.h"
#include "driver/render/render_context.h"
#include "driver/render/render_state.h"
#include "driver/resources/textures/texture.h"

namespace Zarn {
namespace {

// The shift binds tighter than the `&`, so this tests bit number `group`, which must be below 64.
constexpr bool has(std::uint64_t groups, unsigned group) { return groups >> group & 1; }

/// The program runs again with other arguments, or another one does.
constexpr auto vertexPrograms = DrawGroup::bit(DrawGroup::vertexProgram) | vertexDirtyBits.all();
constexpr auto fragmentPrograms =
    DrawGroup::bit(DrawGroup::fragmentProgram) | fragmentDirtyBits.all();

}  // namespace

// Runs before the raster state is sent, since the kind of primitive decides bits in it. Marks the
// raster group only if something really changes, so draws of one kind in a row send nothing again.
void RenderState::choosePrimitives(std::uint64_t type) {
    RasterObject object = _pointObjects;
    if (type == TLQPrimitiveTypeTriangle || type == TLQPrimitiveTypeTriangleStrip) {
        object = _fillMode == TLQTriangleFillModeLines    ? RasterObject::triangleLines
                 : _fillMode == TLQTriangleFillModePoints ? RasterObject::trianglePoints
                                                          : RasterObject::triangles;
        // No mark is needed here: another fill mode also gives another object, and the comparison
        // below notices that.
        for (auto* const face : {&_pipelineRaster.front, &_pipelineRaster.back}) {
            face->set<FaceControl::FillMode>(_fillMode);
        }
    } else if (type != TLQPrimitiveTypePoint || drawsPointsAsLines()) {
        object = RasterObject::lines;
    }
    const auto code = std::uint64_t(object);
    // Both faces get the same object type, so comparing the front one is enough.
    if (code != _pipelineRaster.front.get<FaceControl::ObjectType>()) {
        _pipelineRaster.front.set<FaceControl::ObjectType>(code);
        _pipelineRaster.back.set<FaceControl::ObjectType>(code);
        _mergesNoTriangles =
            object != RasterObject::triangles && object != RasterObject::trianglePoints;
        mark(DrawGroup::raster);
        faceTriangles();
    }
    // A constant or a slope turns the bias on; a clamp alone does not.
    const bool isBiased =
        hasTriangles() && (_depthBias.constant != 0 || _depthBias.slopeScale != 0);
    if (isBiased != _raster.control.get<RasterControl::DepthBias>()) {
        _raster.control.set<RasterControl::DepthBias>(isBiased);
        mark(DrawGroup::raster);
    }
}

/// Without rasterization nobody asks for the size of a point.
bool RenderState::drawsPointsAsLines() const {
    return !_pipeline->isRasterizationEnabled &&
           !_pipeline->vertexProgram()->outputSelects.get<VertexOutputSelects::Separate>();
}

// Sends what was marked since the last draw. Tables come first because filling them can add
// groups: new scissor entries, for example, call for new table indices, which `emitFixedFunction`
// sends last.
void RenderState::emit() {
    auto& context = _context;
    const auto* const vertex = _pipeline->vertexProgram();
    const auto* const fragment = _pipeline->fragment.variant.get();
    auto groups = std::exchange(_groups, 0) |
                  context.loader.extractProgramVariantArgumentDirtyBits(
                      vertex, context.vertex.changes, fragment, context.fragment.changes);
    // The changes are now bits in `groups`. Left in place, they would make the next draw send the
    // same arguments again.
    context.vertex.changes = context.fragment.changes = {};

    fillTables(groups);
    emitPrograms(groups);
    emitFixedFunction(groups, false);
}

// Sends the whole fixed-function state ahead of executed commands. `groups` is a copy, so
// `_groups` stays marked and the next ordinary draw sends that state again. Clearing `_sent` on
// both sides keeps `send` from skipping a block because it equals one from before the commands.
void RenderState::emitForCommands() {
    _sent = {};
    auto groups = _groups = DrawGroup::fixedFunction;
    sendPrograms();
    fillTables(groups);
    emitFixedFunction(groups, true);
    _sent = {};
}

void RenderState::fillTables(std::uint64_t& groups) {
    if (has(groups, DrawGroup::scissors)) chooseScissors(groups);
    if (has(groups, DrawGroup::depthBias)) addDepthBias(groups);
}

template <class Block>
void RenderState::send(const Block& block) {
    // `_sent` has one pointer for each type of block, null until one is sent. It points at the
    // copy that went out, so a marked group whose bytes are the same as last time costs a
    // comparison and no stream space.
    auto*& last = std::get<const Block*>(_sent);
    if (!last || std::memcmp(last, &block, sizeof block) != 0) last = _context.sendState(block);
}

void RenderState::emitFixedFunction(std::uint64_t groups, bool forCommands) {
    auto& context = _context;
    if (has(groups, DrawGroup::outputs)) send(_outputs);
    if (has(groups, DrawGroup::raster)) emitRaster(forCommands);
    if (has(groups, DrawGroup::viewports)) emitViewports();
    if (has(groups, DrawGroup::primitives)) {
        // Without a bound pipeline, default words stand in for the pipeline's.
        send(_pipeline ? _pipeline->primitives : PrimitiveControlWords{});
        send(_primitives);
    }
    if (has(groups, DrawGroup::tableIndices)) {
        context.sendTableIndices(context.open.tableIndices);
    }
}

// ---- Tables of the record

void RenderState::setScissorTest(bool enabled, std::uint64_t& groups) {
    // The raster group is added to the caller's `groups`, not to `_groups`, so the change still
    // goes out with this draw.
    if (enabled == _raster.control.get<RasterControl::ScissorTest>()) return;
    _raster.control.set<RasterControl::ScissorTest>(enabled);
    groups |= DrawGroup::bit(DrawGroup::raster);
}

/// Tiles that a viewport cannot touch cost nothing. What is left over at the edges needs entries.
void RenderState::chooseScissors(std::uint64_t& groups) {
    // Aligned clips switch the test off and add no entries. Otherwise entries are added when the
    // regions changed, or when they were marked again and need no patches. If neither holds, the
    // test goes by the choice remembered in `_usesScissorEntries`.
    const bool changed = _clips.updateClipRegions(groups);
    if (_clips.isTileAligned()) return setScissorTest(false, groups);
    if (changed || (has(groups, DrawGroup::clipRegions) && !_clips.needsPatches())) {
        _usesScissorEntries = !_clips.canUseScissorConfigReg();
        if (_usesScissorEntries) {
            _context.open.tableIndices.indices.set<TableIndices::Scissor>(addScissors());
            groups |= DrawGroup::bit(DrawGroup::tableIndices);
        }
    }
    setScissorTest(_usesScissorEntries, groups);
}

// Adds one entry for each slot, in a row, and answers the index of the first. With 5 entries in
// the table and 2 slots, the new ones are 5 and 6 and the answer is 5.
std::uint32_t RenderState::addScissors() {
    const auto first = _context.scissors.count();
    for (std::uint32_t slot = 0; slot < _clips.slotCount(); ++slot) {
        IPFEncoderGen4::ScissorBits entry;
        _clips.setScissorBits(slot, entry);
        const auto address = _context.scissors.add(entry);
        if (_clips.needsPatches()) {
            _context.patches.addScissor(_clips.patch(RateMapPatch::scissor, slot, address));
        }
    }
    return first;
}

void RenderState::addDepthBias(std::uint64_t& groups) {
    IPFEncoderGen4::DepthBiasBits entry{_depthBias.constant, _depthBias.slopeScale,
                                        _depthBias.clamp};
    if (_context.framebuffer.hasDepth16()) {
        // The constant is scaled to steps of a 16-bit depth and moved one step further from zero:
        // 2 becomes 3 / 65535, and -2 becomes -3 / 65535. Even a constant of 0 becomes one step,
        // because `copysign` takes its sign.
        constexpr float step = 1.5259022e-5f;  // 1 / 65535
        entry.constant = entry.constant * step + std::copysign(step, entry.constant);
    }
    // The count before the entry is added is the index that the entry gets.
    _context.open.tableIndices.indices.set<TableIndices::DepthBias>(_context.depthBiases.count());
    _context.depthBiases.add(entry);
    groups |= DrawGroup::bit(DrawGroup::tableIndices);
}

// ---- The stream

void RenderState::emitPrograms(std::uint64_t groups) {
    auto& context = _context;
    const auto& vertex = *_pipeline->vertexProgram();
    // Changed arguments alone are enough to send the program again, as its argument block is
    // written anew. The output layout below depends on the program only.
    if (groups & vertexPrograms) {
        context.loader.emitVertexProgram(vertex, context.draws.vertexTables(),
                                         context.vertex.driver.viewCount,
                                         _pipeline->isRasterizationEnabled, _provokingVertexMode);
    }
    if (has(groups, DrawGroup::vertexProgram)) {
        context.common.buffers.writeStream(poolRenderStream, vertex.outputLayout);
    }
    const auto* const fragment = _pipeline->fragment.variant.get();
    // A pipeline may have no fragment program, and then nothing is sent for it.
    if (groups & fragmentPrograms && fragment) {
        context.loader.emitFragmentProgram(*fragment, *_pipeline->varyingTable(),
                                           context.draws.fragmentTables(), _provokingVertexMode);
    }
}

void RenderState::emitRaster(bool forCommands) {
    // Works on copies, so that bits set for this draw or for commands don't stay in the members.
    auto draw = _raster;
    auto pipeline = _pipelineRaster;
    if (forCommands) draw.control.set<RasterControl::FromIndirectCommands>();
    if (_mergesNoTriangles) {
        draw.control.set<RasterControl::TriangleMergeDisable>();
        pipeline.control.set<RasterControl::TriangleMergeDisable>();
    }
    send(draw);
    send(pipeline);
    // If the front depth test never passes, a fragment program that writes memory would go
    // unnoticed, so the stream's body is marked. For commands the mark is set without looking at a
    // program.
    const bool neverPasses =
        _raster.front.get<FaceControl::DepthCompare>() == TLQCompareFunctionNever;
    if (!neverPasses) return;
    // Which programs commands bring along, only the GPU knows.
    const auto* const fragment = forCommands ? nullptr : _pipeline->fragment.variant.get();
    if (forCommands || (fragment && fragment->writesMemory)) markUnseenPixels(*_context.open.body);
}

void RenderState::emitViewports() {
    constexpr std::size_t front = 8, regionBytes = 8, transformBytes = 24;
    // No slots still get room for one viewport. One slot takes 8 + 32 = 40 bytes, and two take 72.
    const auto slots = std::max(_clips.slotCount(), 1u);
    const auto size = front + slots * (regionBytes + transformBytes);
    auto& buffers = _context.common.buffers;
    const auto room =
        buffers.allocate(buffers.coreMode == 0 ? poolArguments : poolRecords, size, 4);
    _clips.rasterToken().emit(room.cpu);
    buffers.writeStream(poolRenderStream, PrimitiveStateAddress::of(room.gpu, size));
    if (!_clips.needsPatches()) return;
    for (std::uint32_t slot = 0; slot < _clips.slotCount(); ++slot) {
        // The regions lie next to each other behind the header, 8 bytes apart, so slot 2 is 16
        // bytes after slot 0. The patch gets the GPU address of the region in this draw's own
        // copy.
        const auto region = room.gpu + sizeof(ViewportHeader) + slot * regionBytes;
        _context.patches.add(_clips.patch(RateMapPatch::clipRegion, slot, region));
    }
}

}  // namespace Zarn
