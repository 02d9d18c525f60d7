/// Tile functions of applications: where their threads run, and what they are told.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/render/draws.h"
#include "driver/render/render_context.h"
#include "driver/render/tile_dispatch.h"
#include "driver/render/warp_function.h"

namespace Zarn {

namespace {

/// Applications may name more than there is.
TLQRegion clip(const TLQRegion& region, std::uint64_t width, std::uint64_t height) {
    // The origin is clipped first, so the subtractions below cannot wrap around. In a width of
    // 1920, a region from 1900 with a width of 100 keeps 20, and one from 2000 becomes an empty
    // one at 1920.
    const auto x = std::min(region.origin.x, width), y = std::min(region.origin.y, height);
    return {{x, y, 0},
            {std::min(region.size.width, width - x), std::min(region.size.height, height - y), 1}};
}

}  // namespace

/// Where the region lies in the targets: somewhere else in each layer of a rate map.
std::vector<TLQRegion> Draws::physicalRegions(const TLQRegion& asked,
                                              std::optional<std::uint32_t> layer) const {
    // Without a usable map, the screen and the targets share their coordinates, and clipping is
    // all there is to do.
    const auto* const map = _pass.framebuffer.config.rateMap;
    if (!map || !map->screenWidth()) {
        return {clip(asked, _pass.framebuffer.geometry.width, _pass.framebuffer.geometry.height)};
    }
    const auto region = clip(asked, map->screenWidth(), map->screenHeight());
    // Rounds the far edge up so that pixels covered in part belong to the region, except for an
    // exact half, which goes down: 10.2 and 10.7 become 11, but 10.5 becomes 10.
    const auto end = [](float edge) {
        const auto whole = std::floor(edge);
        return std::uint64_t(edge - whole == 0.5f ? whole : std::ceil(edge));
    };
    const auto& origin = region.origin;
    const auto& size = region.size;
    // Both corners go through the map and the size is taken from the results, since a map may
    // stretch parts of the region differently. The near corner is cut to a whole pixel, the far
    // one goes through end().
    const auto regionIn = [&](std::uint64_t mapLayer) {
        const auto first = map->physicalPoint({float(origin.x), float(origin.y)}, mapLayer);
        const auto last = map->physicalPoint(
            {float(origin.x + size.width), float(origin.y + size.height)}, mapLayer);
        const auto x = std::uint64_t(first.x), y = std::uint64_t(first.y);
        return TLQRegion{{x, y, 0}, {end(last.x) - x, end(last.y) - y, 0}};
    };
    // A named layer gets one region, and so does a map with a single layer. Otherwise there are
    // two, for layers 0 and 1, in this order.
    if (layer || map->layerCount() < 2) return {regionIn(layer.value_or(0))};
    return {regionIn(0), regionIn(1)};
}

/// The same region for each layer of the rate map that it is found in.
std::vector<TLQRegion> Draws::logicalRegions(const TLQRegion& asked,
                                             std::optional<std::uint32_t> layer) const {
    // There has to be a rate map here; it is not checked.
    const auto& map = *_pass.framebuffer.config.rateMap;
    const auto region = clip(asked, map.screenWidth(), map.screenHeight());
    // As many entries as physicalRegions() would return, so the dispatch has a rectangle ready for
    // each that the GPU corrects later.
    return std::vector(layer || map.layerCount() < 2 ? 1 : 2, region);
}

void Draws::dispatchThreadsPerTile(TileSize threads, const std::optional<TLQRegion>& region,
                                   std::optional<std::uint32_t> layer) {
    beginCommand();
    const Sampled sampled(*this);
    if (threads.width == 0 || threads.height == 0) return;
    const auto& program = *_state.pipeline()->tile.variant;
    const auto& geometry = _pass.framebuffer.geometry;
    const TileSize tileSize{geometry.tileWidth, geometry.tileHeight};
    const TLQRegion all{{}, {geometry.width, geometry.height, 1}};
    // Where a region lies under a map that may still change, only the GPU can tell.
    const bool isCorrected = region && _pass.patches.isNeeded();
    // Corrected regions are still in coordinates of the screen at this point; the others already
    // lie in the targets.
    const auto regions = !region       ? std::vector{all}
                         : isCorrected ? logicalRegions(*region, layer)
                                       : physicalRegions(*region, layer);
    TileDispatch dispatch(tileSize, threads, regions, layer, isCorrected);
    // Asked before makeRoom(), so that a region outside the targets cannot split the pass for
    // nothing.
    if (dispatch.rectangles == 0) return;
    const auto& arguments = program.arguments;
    makeRoom(RenderContext::otherResources + arguments.mostResources());
    // Where the pass was split, somebody may have run others.
    auto& parameters = _pass.tile.driver.parameters;
    // Tiles cut off by the edge count as whole ones: a height of 1000 with tiles of 32 gives 32
    // rows, not 31.
    parameters.tilesAcross = divideUp(geometry.width, tileSize.width);
    parameters.tilesDown = divideUp(geometry.height, tileSize.height);
    parameters.threadsAcross = threads.width;
    parameters.threadsDown = threads.height;
    // Has to follow the parameters, from which it takes the threads, and come before the dispatch
    // is drawn, as it moves the regions. The first region is enough because logicalRegions()
    // returns equal ones.
    if (isCorrected) correctRegion(regions[0], layer, dispatch);
    runOnTiles(program, dispatch);
    endCommand();
}

void Draws::correctRegion(const TLQRegion& region, std::optional<std::uint32_t> layer,
                          TileDispatch& dispatch) {
    const auto& parameters = _pass.tile.driver.parameters;
    const auto& geometry = _pass.framebuffer.geometry;
    const auto& [origin, size] = region;
    // The patch takes the address to which the dispatch has moved its regions, with the region as
    // asked and the tile and thread sizes. A named layer counts as one, even if the map has more.
    _pass.patches.add(TileRegionPatch{
        .layerCount = layer ? 1 : std::uint32_t(_pass.framebuffer.config.rateMap->layerCount()),
        .address = dispatch.moveRegions(_common.buffers),
        .threadsAcross = parameters.threadsAcross,
        .threadsDown = parameters.threadsDown,
        .tileWidth = geometry.tileWidth,
        .tileHeight = geometry.tileHeight,
        .x = std::uint32_t(origin.x),
        .y = std::uint32_t(origin.y),
        .width = std::uint32_t(size.width),
        .height = std::uint32_t(size.height),
        .layer = layer.value_or(TileRegionPatch::allLayers)});
}

void Draws::runOnTiles(const TileProgramVariant& program, const TileDispatch& dispatch) {
    const auto& arguments = program.arguments;
    bindDeviceTables();
    makeProgramsResident();
    // The program gets a copy of the parameters as they are now, so they have to be final before
    // this call; later changes do not reach it.
    if (program.usesBuffer(RenderSlot::toolsIndirection)) {
        const auto& parameters = _pass.tile.driver.parameters;
        const auto room = _common.buffers.allocate(poolFragmentTables, sizeof parameters, 4);
        std::memcpy(room.cpu, &parameters, sizeof parameters);
        _pass.tile.setAddress(RenderSlot::toolsIndirection, room.gpu,
                              _common.resourceOf(poolFragmentTables));
    }
    _pass.tile.use(_common, arguments, !_tileTable.table);
    const auto& compressed = _tileTable.compressedTextures(_pass.tile);
    const auto& linked = _state.pipeline()->tile.linked.state;
    // Textures that the program itself writes are known one by one and can be compared with the
    // compressed ones. For linked functions it is only known that they store to textures, so it is
    // enough that the pass may write compressed ones at all.
    markStores(false,
               (compressed & arguments.texturesWritten).any() ||
                   (linked.hasTextureStores && _common.writesCompressed),
               *_pass.open.body);

    drawOnTiles(dispatch, _pass.loader.emitTileProgram(program, _tileTable.tables(_pass.tile)),
                _pass);
    // The tile draw has put its own fixed-function state into the stream, so the next draw of the
    // application needs its own again.
    _state.sendAgain(DrawGroup::fixedFunction);
    _pass.noticeDraw();
}

}  // namespace Zarn
