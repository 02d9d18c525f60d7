/// The shapes of page-sized tiles. Textures size their levels by them, region copies and compressed
/// levels find their way through them.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/common/bits.h"

namespace Zarn {

/// A tile's size in elements, as powers of two.
struct TileShape {
    unsigned log2Width = 0, log2Height = 0;

    constexpr std::uint32_t width() const { return std::uint32_t{1} << log2Width; }
    constexpr std::uint32_t height() const { return std::uint32_t{1} << log2Height; }
    friend constexpr bool operator==(TileShape, TileShape) = default;
};

/// Bytes of a tile of the tiled memory order, whatever its elements.
inline constexpr std::uint32_t kTileBytes = 16384;

/// The tile that holds 2^`log2Elements` elements: square, or twice as wide as high.
constexpr TileShape tileOfElements(unsigned log2Elements) {
    return {(log2Elements + 1) / 2, log2Elements / 2};
}

/// The 16 KiB tile of elements of `bitsPerElement`, all samples included. Only powers of two from
/// 4 to 1024 have one; a level of other elements is never tiled.
constexpr std::optional<TileShape> tileSize(std::uint64_t bitsPerElement) {
    if (bitsPerElement < 4 || bitsPerElement > 1024 || !std::has_single_bit(bitsPerElement)) {
        return std::nullopt;
    }
    return tileOfElements(floorLog2(kTileBytes * 8 / bitsPerElement));
}

/// A tile for a level that is narrower or lower than `tile` but extends beyond it the other way:
/// as narrow or low as the level, and of the same area. `width` and `height` are the level's.
constexpr TileShape reshapeTile(TileShape tile, std::uint64_t width, std::uint64_t height) {
    const unsigned area = tile.log2Width + tile.log2Height;
    if (width < tile.width() && height > tile.height()) {
        return {ceilLog2(width), area - ceilLog2(width)};
    }
    if (height < tile.height() && width > tile.width()) {
        return {area - ceilLog2(height), ceilLog2(height)};
    }
    return tile;
}

}  // namespace Zarn
