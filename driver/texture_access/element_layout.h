/// Where the elements of an uncompressed level lie. An element is one pixel with all its samples,
/// or one compressed block. In every layout the offset of an element is the sum of what its column
/// and what its row add, so one copy serves them all.
#pragma once

#include <cstdint>

#include "driver/texture_access/morton.h"
#include "driver/texture_access/tile_shape.h"

namespace Zarn {

/// Tiles row by row; in each tile blocks row by row; in each block elements in Morton order. A
/// twiddled level is one tile of one block.
struct ElementLayout {
    TileShape tile, block;  ///< in elements
    std::uint64_t tileBytes = 0, tileRowBytes = 0;
    std::uint64_t blockBytes = 0, blockRowBytes = 0;
    MortonOrder order;
    std::uint64_t elementBytes;

    /// A level, or a tile of one, in Morton order. Sizes are powers of two.
    static ElementLayout twiddled(TileShape level, std::uint64_t elementBytes) {
        return tiled(level, level, 0, 0, elementBytes);
    }
    /// Tiles of Morton order. A level smaller than its tile fills only the start of it.
    static ElementLayout tiled(TileShape tile, TileShape level, std::uint64_t tileBytes,
                               std::uint64_t tilesPerRow, std::uint64_t elementBytes) {
        return {tile,
                tile,
                tileBytes,
                tilesPerRow * tileBytes,
                0,
                0,
                MortonOrder(std::min(tile.log2Width, level.log2Width),
                            std::min(tile.log2Height, level.log2Height)),
                elementBytes};
    }
    /// Tiles of 8 x 4 blocks.
    static ElementLayout interchange(TileShape tile, std::uint64_t tilesPerRow,
                                     std::uint64_t elementBytes) {
        constexpr TileShape block{3, 2};
        const std::uint64_t blockBytes = elementBytes * block.width() * block.height();
        const std::uint64_t blockRowBytes = tile.width() / block.width() * blockBytes;
        const std::uint64_t tileBytes = elementBytes * tile.width() * tile.height();
        return {tile,
                block,
                tileBytes,
                tilesPerRow * tileBytes,
                blockBytes,
                blockRowBytes,
                MortonOrder(block.log2Width, block.log2Height),
                elementBytes};
    }

    std::uint64_t ofColumn(std::uint32_t column) const {
        const auto inTile = column & (tile.width() - 1);
        return (column >> tile.log2Width) * tileBytes + (inTile >> block.log2Width) * blockBytes +
               order.firstPart(inTile & (block.width() - 1)) * elementBytes;
    }
    std::uint64_t ofRow(std::uint32_t row) const {
        const auto inTile = row & (tile.height() - 1);
        return (row >> tile.log2Height) * tileRowBytes +
               (inTile >> block.log2Height) * blockRowBytes +
               order.secondPart(inTile & (block.height() - 1)) * elementBytes;
    }
    std::uint64_t at(std::uint32_t column, std::uint32_t row) const {
        return ofColumn(column) + ofRow(row);
    }

    /// The same for a coordinate of which only this bit is set.
    std::uint64_t ofColumnBit(unsigned bit) const {
        if (bit >= tile.log2Width) return tileBytes << (bit - tile.log2Width);
        if (bit >= block.log2Width) return blockBytes << (bit - block.log2Width);
        return order.ofFirstBit(bit) * elementBytes;
    }
    std::uint64_t ofRowBit(unsigned bit) const {
        if (bit >= tile.log2Height) return tileRowBytes << (bit - tile.log2Height);
        if (bit >= block.log2Height) return blockRowBytes << (bit - block.log2Height);
        return order.ofSecondBit(bit) * elementBytes;
    }

    /// Whether aligned squares of 4 x 4 elements lie in one piece, and two of them side by side.
    bool hasSquares() const { return order.firstBits() >= 3 && order.secondBits() >= 2; }
};

/// A rectangle of elements.
struct ElementRegion {
    std::uint32_t x, y, width, height;
};

}  // namespace Zarn
