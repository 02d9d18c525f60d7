/*
 * Turns regions of a render pass into one draw of rectangles that runs a program on the tiles they
 * touch. A TileDispatch is worked out first: the table for the vertex program, the word that
 * selects that program, and the number of rectangles. Its regions may then move to GPU memory,
 * which changes table and word and so has to happen before drawOnTiles reads them.
 */
#include "driver/render/tile_dispatch.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/hardware/draw_state_words.h"
#include "driver/render/render_context.h"
#include "driver/render/tile_programs.h"

namespace Zarn {

// ---- Where the rectangles lie

namespace {

struct TileSpan {
    std::uint32_t first, count;
};
// With tiles of 32, origin 40 and size 50 begin in tile 1 and end at pixel 90, so divideUp gives 3
// and the count is 2. Size 0 is answered apart, as the same sum would count a tile whenever the
// origin lies inside one.
TileSpan tilesOf(std::uint64_t origin, std::uint64_t size, std::uint32_t tile) {
    const auto first = std::uint32_t(origin / tile);
    if (size == 0) return {first, 0};
    return {first, std::uint32_t(divideUp(origin + size, tile)) - first};
}

/// So much short of the last pixel's edge that the next tile is not touched.
constexpr double edgeMargin = 1.0 / 256;

}  // namespace

TileDispatch::TileDispatch(TileSize tile, TileSize threads, std::span<const TLQRegion> regions,
                           std::optional<std::uint32_t> layer, bool isCorrected) {
    const bool fillsTiles = threads == tile;
    const double margin = isCorrected ? 0 : edgeMargin;
    // A region of 64 pixels touches 2 tiles of 32 from origin 0, but 3 from origin 16. One more
    // each way covers an origin that is not known yet.
    const std::uint32_t more = isCorrected ? 1 : 0;
    arguments.tileWidth = float(tile.width);
    arguments.tileHeight = float(tile.height);
    arguments.layer = layer.value_or(0);
    for (std::size_t i = 0; i < std::min(regions.size(), arguments.extentX.size()); ++i) {
        const auto& [origin, size] = regions[i];
        const auto x = tilesOf(origin.x, size.width, tile.width);
        const auto y = tilesOf(origin.y, size.height, tile.height);
        arguments.firstTileX[i] = x.first;
        arguments.firstTileY[i] = y.first;
        arguments.tilesAcross[i] = x.count;
        arguments.tilesDown[i] = y.count;
        arguments.extentX[i] =
            float((fillsTiles ? double(x.count) * tile.width : threads.width) - margin);
        arguments.extentY[i] =
            float((fillsTiles ? double(y.count) * tile.height : threads.height) - margin);
        // An empty region must not raise the count, which would become at least 1 if it fills
        // tiles or is corrected.
        if (x.count == 0 || y.count == 0) continue;
        rectangles = std::max(rectangles, fillsTiles ? 1 : (x.count + more) * (y.count + more));
    }
    program.set<TileDispatchWord::TwoRegions>(regions.size() > 1)
        .set<TileDispatchWord::OneLayer>(layer.has_value());
}

// Copies the fields from extentX up to layer, so their order in the table matters. The copy comes
// first because the address then overwrites the 8 bytes of extentX; a second call would copy that
// address as extents.
std::uint64_t TileDispatch::moveRegions(DataBufferAllocator& buffers) {
    constexpr auto start = offsetof(TileDispatchVertexArgumentTable, extentX),
                   end = offsetof(TileDispatchVertexArgumentTable, layer);
    const auto room = buffers.allocate(poolArguments, end - start, 8);
    std::memcpy(room.cpu, reinterpret_cast<const std::uint8_t*>(&arguments) + start, end - start);
    arguments.extentX = std::bit_cast<std::array<float, 2>>(room.gpu);
    program.set<TileDispatchWord::FromMemory>().set<TileDispatchWord::TwoRegions>(0);
    return room.gpu;
}

// ---- The draw

namespace {

// What the GPU wants of a draw that runs a program on tiles: no tests, no culling, the order of the
// pass. The words of encoders and pipelines together.
constexpr std::array<std::uint32_t, 9> rasterState = {0x000000FF, 0x24950000, 0x24950000,
                                                      0x77200F00, 0x77200F00, 0x0E000000,
                                                      0x77200F00, 0x77200F00, 0x0E000000};
constexpr std::array<std::uint32_t, 4> primitiveState = {0x00610000, 0x000000C0, 0x000000C0, 0};

/// Up to the edge of the last tile.
IPFEncoderGen4::ScissorBits allTiles(const RenderGeometry& pass) {
    using Span = IPFEncoderGen4::ScissorSpan;
    // A pass 100 pixels wide with tiles of 32 gets 128, so the last tile is covered beyond the
    // pass's edge.
    const auto upTo = [](std::uint32_t size, std::uint32_t tile) {
        return Span{}.set<Span::End>(roundUp(size, tile));
    };
    return {upTo(pass.width, pass.tileWidth), upTo(pass.height, pass.tileHeight)};
}

}  // namespace

void drawOnTiles(const TileDispatch& dispatch, const FragmentStateWords& program,
                 RenderContext& pass) {
    const auto& geometry = pass.framebuffer.geometry;
    auto& common = pass.common;
    const auto& vertices = common.device.tilePrograms->findDispatch(dispatch.program);
    pass.loader.useProgram(vertices, pass.open.vertexSpill);

    common.buffers.writeStream(poolRenderStream, vertices.outputLayout);
    auto arguments = dispatch.arguments;
    pass.loader.emitDriverVertexProgram(vertices, vertices.token, arguments);
    pass.sendState(program);
    pass.sendState(OutputWords{.selects = vertices.outputSelects.ofVertices().raw(),
                               .size = vertices.outputSize});
    pass.sendState(rasterState);
    pass.sendState(WholeViewport(geometry));
    pass.sendState(primitiveState);

    TableIndexWords indices;
    // The count before the new scissor is added is the index that it gets, so these two steps
    // cannot change places.
    indices.indices.set<TableIndices::Scissor>(pass.scissors.count());
    pass.scissors.add(allTiles(geometry));
    pass.sendTableIndices(indices);

    // Three corners give a rectangle, so 12 rectangles take 36 vertices. Without a chosen layer,
    // each layer of the pass gets an instance.
    constexpr std::uint32_t corners = 3;
    const bool oneLayer = dispatch.program.get<TileDispatchWord::OneLayer>();
    common.buffers.writeStream(poolRenderStream,
                               PrimitiveDraw{.word = DrawWord::rectangles(),
                                             .vertexCount = corners * dispatch.rectangles,
                                             .instanceCount = oneLayer ? 1 : geometry.layerCount});
    ++common.batches;
}

}  // namespace Zarn
