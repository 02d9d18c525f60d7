#include "driver/texture_access/macroblock_layout.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/texture_access/interchange_memory.h"
#include "platform/panesh/panesh.h"

namespace Zarn {
namespace {

using HalvaneCompressionGen2::SubblockOrder;
using HalvaneCompressionGen2::SubblockOrderInfo;

/// The tiles of a level: their size in pixels and in bytes.
struct Tiles {
    TileShape shape;
    std::uint64_t bytes, rowBytes;

    /// Tiles that cover `width` pixels in each row.
    static Tiles across(std::uint64_t width, TileShape shape, std::uint64_t bytes) {
        return {shape, bytes, divideUp(width, shape.width()) * bytes};
    }
};

/// Tiles of shared surfaces, one macroblock each. All levels keep the stride of the surface.
Tiles interchangeTiles(const TextureDescription& texture, const LevelMemory& level,
                       TileShape macroblock, unsigned footprint, std::uint64_t codecBytes) {
    const std::uint64_t tileBytes =
        texture.surface
            ? PaneshGetBytesPerTileDataOfPlane(texture.surface, texture.surfacePlane)
            : InterchangeTiledMemory::getPlaneInfo(0, texture.pixelFormat, texture.bytesPerElement)
                  .tileBytes[footprint];
    const std::uint64_t slot = tileBytes ? std::min(tileBytes, codecBytes) : codecBytes;
    if (level.stride) return {macroblock, slot, level.stride};
    return Tiles::across(texture.width, macroblock, slot);
}

/// Tiles of twiddled and tiled textures. A level that is not cut into tiles is one, `whole`.
Tiles nativeTiles(const TextureDescription& texture, const LevelMemory& level, std::uint32_t width,
                  std::uint32_t height, TileShape whole, TileShape macroblock, bool reduced) {
    if (level.tiled) {
        const std::uint64_t bits = 8ull * texture.bytesPerElement * texture.sampleCount;
        const auto tile = tileSize(reduced ? bits / 2 : bits);
        if (tile) return Tiles::across(width, *tile, kTileBytes);
    } else if (texture.blockTiled &&
               texture.layout.order == ZarnHardwareTextureMemoryOrder::twiddled) {
        const zarnsTwiddledBlockInfo& info = texture.blockInfo;
        const TileShape tile =
            reshapeTile({info.log2TileWidth, info.log2TileHeight}, width, height);
        const auto fits = [](TileShape inner, TileShape outer) {
            return inner.log2Width <= outer.log2Width && inner.log2Height <= outer.log2Height;
        };
        if (fits(macroblock, tile) && fits(tile, whole)) {
            // As the level is sized: one that is smaller than the alignment is not padded to it.
            const auto alignment = 1u << info.log2Alignment;
            const bool isPadded = width >= alignment && height >= alignment;
            return Tiles::across(isPadded ? roundUp(width, alignment) : width, tile,
                                 std::uint64_t{info.pageBytes} * info.pagesPerTile);
        }
    }
    return {whole, 0, 0};
}

}  // namespace

MacroblockLayout macroblockLayout(const TextureDescription& texture, const LevelMemory& level,
                                  const MacroblockCoding& coding, std::uint64_t codecBytes) {
    const TileShape macroblock = macroblockShape(coding.samples, coding.order);
    const std::uint32_t width = std::max(texture.width >> level.level, 1u);
    const std::uint32_t height = std::max(texture.height >> level.level, 1u);
    const TileShape whole{std::max(ceilLog2(width), macroblock.log2Width),
                          std::max(ceilLog2(height), macroblock.log2Height)};
    const bool native = coding.order == SubblockOrder::native;
    const Tiles tiles =
        native ? nativeTiles(texture, level, width, height, whole, macroblock, coding.footprint)
               : interchangeTiles(texture, level, macroblock, coding.footprint, codecBytes);

    const auto inMacroblocks = [&](TileShape shape) -> TileShape {
        return {shape.log2Width - macroblock.log2Width, shape.log2Height - macroblock.log2Height};
    };
    const TileShape tile = inMacroblocks(tiles.shape), grid = inMacroblocks(whole);
    // Slots follow the Morton order of the pixels. The 7 pixel bits of a two-sample macroblock end
    // with a column bit, so that a row bit comes next.
    const bool rowBitFirst = coding.samples == 2;
    return {
        .tile = tile,
        .tileBytes = tiles.bytes,
        .tileRowBytes = tiles.rowBytes,
        .slotBytes = native ? codecBytes : tiles.bytes,
        .slots = rowBitFirst ? MortonOrder(tile.log2Height, tile.log2Width)
                             : MortonOrder(tile.log2Width, tile.log2Height),
        .rowBitFirst = rowBitFirst,
        .headers = MortonOrder(grid.log2Width, grid.log2Height),
        .headerBytes = SubblockOrderInfo::of(coding.order, coding.samples).count,
    };
}

}  // namespace Zarn
