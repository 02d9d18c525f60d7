/// Programs that run on whole tiles while a render pass is drawn, and at its end: tile functions of
/// applications, and ends of tile for what the pixel back end cannot store. The GPU has no launch
/// for them: a draw of rectangles covers the tiles, with the program in the place of a fragment
/// program.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "driver/hardware/primitive_state_words.h"
#include "driver/hardware/program_key_words.h"
#include "driver/programs/driver_variants.h"
#include "driver/render/tile_size.h"
#include "platform/tellan/tlq_types.h"

namespace Zarn {

class DataBufferAllocator;
class RenderContext;

struct TileDispatch {
    /// `threads`: of each tile. A rectangle covers whole regions when they fill the tiles, else
    /// each tile has one of its own. `layer`: of the targets; none: all of them. `isCorrected`: the
    /// GPU will find out where the regions lie, so there may be more rectangles.
    TileDispatch(TileSize tile, TileSize threads, std::span<const TLQRegion> regions,
                 std::optional<std::uint32_t> layer = {}, bool isCorrected = false);
    /// Lets the program read where the regions lie. Answers the address of the table.
    std::uint64_t moveRegions(DataBufferAllocator& buffers);

    TileDispatchVertexArgumentTable arguments;
    TileDispatchWord program;
    std::uint32_t rectangles = 0;
};

/// Draws them. `program`: what runs on the tiles. All state of primitives is replaced.
void drawOnTiles(const TileDispatch& dispatch, const FragmentStateWords& program,
                 RenderContext& pass);

}  // namespace Zarn
