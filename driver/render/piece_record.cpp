/*
 * Fills the hardware record of one piece of a render pass, its tiling half and its rendering half,
 * from the framebuffer and the facts of the piece. `reserveMemory` gives the record its control
 * stream and scratch block. Draws leave marks in the record itself, and `fillRecord` builds on
 * those marks, so they have to be there before it runs. When two records become one, `takeMarks`
 * carries the marks of one into the other.
 */
#include "driver/render/piece_record.h"

#include <algorithm>

#include "driver/compiler/render_pipeline.h"
#include "driver/device/options.h"

namespace Zarn {
namespace {

void fillTiling(const Framebuffer& framebuffer, const PieceFacts& facts, ZarnTACommandRec& tiling) {
    tiling.constantB8 = 0x003A0012006B0003;
    tiling.constantC0 = 1;
    tiling.spill = facts.vertexSpill;
    tiling.scratchValid = 1;
    tiling.serialisationCount = facts.barriers;
    tiling.kickControl = kickClustered;
    tiling.skip = facts.skips;
    // `fillRendering` works this out the same way, so both halves of a record agree on it.
    tiling.unsplittable = framebuffer.isUnsplittable() || facts.hasVisibilityGroup;
    tiling.exactActions = framebuffer.config.exactActions;
    tiling.boundsBit5 = processOptions().bounds.get<ShaderBufferBounds::Checked5>();
    tiling.fastClear = facts.isFastClear;
    tiling.counterSample = facts.vertexSamples;
}

PixelControl pixelControl(const Framebuffer& framebuffer, const PieceFacts& facts,
                          std::uint64_t marks) {
    // Starts from the marks joined with the default bits, so that what `markUnseenPixels` has set
    // survives. The two fields set afterwards come from the facts and the framebuffer alone.
    return PixelControl::fromRaw(marks | PixelControl().raw())
        .set<PixelControl::HasWholeArea>(facts.hasWholeArea)
        .set<PixelControl::Depth16>(framebuffer.hasDepth16());
}

/// What is drawn into tiles. A fast clear has none of it.
void fillTiles(const Framebuffer& framebuffer, const PieceFacts& facts,
               Zarn3DCommandCommonRec& common) {
    constexpr std::uint64_t groups = 0x1FFFF;
    common.background = facts.tiles.background;
    common.tileMemory = facts.tiles.memory;
    // Built from the initial value each time, not from what the field held before. A visibility
    // group adds the low 17 bits.
    common.visibilityControl = common.visibilityInitial | (facts.hasVisibilityGroup ? groups : 0);
    // Marks of draws say it too.
    common.contentsLoaded |= !facts.piece.isFirst || framebuffer.storeActions.storesLoaded();
}

void fillPixels(const Framebuffer& framebuffer, const PieceFacts& facts,
                Zarn3DCommandCommonRec& common) {
    const auto& geometry = framebuffer.geometry;
    // Pieces in between keep everything that is in the tiles.
    std::ranges::fill(common.endOfTile,
                      facts.piece.isLast ? facts.tiles.endOfTile : facts.tiles.splitEndOfTile);
    common.scissorTable = facts.scissors;
    common.depthBiasTable = facts.depthBiases;
    common.control = pixelControl(framebuffer, facts, common.control).raw();
    // Goes with the `HasWholeArea` bit set just above: without it, the scissor is left as it was.
    if (facts.hasWholeArea) {
        common.fullAreaScissor = WholeArea{}
                                     .set<WholeArea::EndX>(geometry.width)
                                     .set<WholeArea::EndY>(geometry.height)
                                     .raw();
    }
    common.spill = facts.fragmentSpill;
    // A fast clear skips this half only. With `skips` false and `isFastClear` true, `tiling.skip`
    // stays 0 while this becomes 1.
    common.skip = facts.skips || facts.isFastClear;
    common.boundsBit5 = processOptions().bounds.get<ShaderBufferBounds::Checked5>();
    common.counterSample = facts.fragmentSamples;
}

void fillRendering(const Framebuffer& framebuffer, const PieceFacts& facts,
                   Zarn3DCommandRec& rendering) {
    const auto& results = framebuffer.config.visibilityResults;
    // The address is 0 unless there is a results buffer and the piece tests visibility. A buffer
    // alone is not enough.
    rendering.visibilityResults = results && facts.testsVisibility ? results->gpuAddress() : 0;
    if (!facts.isFastClear) rendering.splitBackground = facts.tiles.splitBackground;
    // Filled for the last piece too. In the pieces before it, `endOfTile` holds the same program.
    std::ranges::fill(rendering.splitEndOfTile, facts.tiles.splitEndOfTile);
    rendering.unsplittable = framebuffer.isUnsplittable() || facts.hasVisibilityGroup;
    rendering.kickControl = kickClustered;
    rendering.identification = facts.identification;
    constexpr std::uint8_t linear = 2;
    // Entry 0 is not touched.
    if (facts.onlyLinearTextures) rendering.endControl[1] = rendering.endControl[2] = linear;
    rendering.geometry = framebuffer.geometry;
    // Only a pass in one piece is first and last at once. The first of two pieces is not last, so
    // this is false for both.
    rendering.wholePass = facts.piece.isFirst && facts.piece.isLast;
}

}  // namespace

void reserveMemory(ContextCommon& common, ZarnRenderCommandRec& record) {
    // Even a record without draws needs an end, so room for one is reserved here, and its address
    // is where the stream begins.
    record.tiling.controlStream =
        common.buffers.reserveStream(poolRenderStream, sizeof(RenderEnd)).gpu;
    record.tiling.scratchBlock = common.buffers.allocate(poolArguments, 32, 32).gpu;
    common.contextSwitcher.setupRenderCommand(record, common.buffers);
}

void fillRecord(const Framebuffer& framebuffer, const PieceFacts& facts,
                DataBufferAllocator& buffers, ZarnRenderCommandRec& record) {
    auto& [tiling, rendering] = record;
    fillTiling(framebuffer, facts, tiling);
    fillPixels(framebuffer, facts, rendering.common);
    // A fast clear draws nothing into tiles, so its background, registers and command fields are
    // not assigned here.
    if (!facts.isFastClear) {
        fillTiles(framebuffer, facts, rendering.common);
        framebuffer.assignRenderRegisters(record, facts.piece, facts.depthStencil, buffers);
        framebuffer.assignCommandFields(record, facts.piece, facts.depthStencil, facts.drawn);
    }
    fillRendering(framebuffer, facts, rendering);
}

// ---- Marks of draws

void markPrograms(const RenderPipeline& pipeline, ZarnRenderCommandRec& record) {
    auto& tiling = record.tiling;
    auto& pixels = record.rendering.common;
    // Marks are joined, never cleared: one record serves many draws, and a later pipeline that
    // leaves memory alone must not hide an earlier one that writes it.
    if (const auto* const vertex = pipeline.vertexProgram()) {
        tiling.vertexUsesMemory |= vertex->usesMemory;
        tiling.vertexWritesMemory |= vertex->writesMemory;
    }
    const auto* const fragment = pipeline.pixelProgram();
    // Without a pixel program, the marks of the rendering half stay as earlier draws left them.
    if (!fragment) return;
    constexpr std::uint32_t writesMemory = 1;
    const auto& arguments = fragment->arguments;
    pixels.fragmentUsesMemory |= fragment->usesMemory;
    pixels.contentsLoaded |= arguments.used.buffers.any() || arguments.used.textures.any();
    // Set only while it is 0, so a value that is already there is kept.
    if (pixels.drawState == 0 && fragment->writesMemory) pixels.drawState = writesMemory;
}

void markStores(bool ofVertices, bool ofFragments, ZarnRenderCommandRec& record) {
    record.tiling.vertexStores |= ofVertices;
    record.rendering.common.fragmentStores |= ofFragments;
}

// Makes the mark that `markPrograms` makes for a vertex program that writes memory, but with no
// program to look at.
void markUnknownVertices(ZarnRenderCommandRec& record) { record.tiling.vertexWritesMemory = 1; }

void markUnseenPixels(ZarnRenderCommandRec& record) {
    auto& control = record.rendering.common.control;
    // Goes through the raw word and back, so that all other bits keep their values.
    control = PixelControl::fromRaw(control).set<PixelControl::ShadesUnseen>().raw();
}

// Used when a record takes in the draws of another, whose own record is then not filled. A mark
// that is not copied here would be lost with it, so whoever adds one has to add it here as well.
void takeMarks(const ZarnRenderCommandRec& from, ZarnRenderCommandRec& into) {
    into.tiling.vertexStores |= from.tiling.vertexStores;
    into.tiling.vertexUsesMemory |= from.tiling.vertexUsesMemory;
    into.tiling.vertexWritesMemory |= from.tiling.vertexWritesMemory;
    auto& pixels = into.rendering.common;
    const auto& others = from.rendering.common;
    pixels.control |= others.control;
    pixels.fragmentStores |= others.fragmentStores;
    pixels.fragmentUsesMemory |= others.fragmentUsesMemory;
    pixels.contentsLoaded |= others.contentsLoaded;
    // Keeps the bits of both: 0 here and the 1 of a program that writes memory there give 1.
    pixels.drawState |= others.drawState;
}

}  // namespace Zarn
