/// Where the macroblocks of a compressed level lie: their payloads in the texture's memory, their
/// headers in its compression metadata. Pure address arithmetic in every memory order.
#pragma once

#include <cstdint>

#include "driver/texture_access/compressed_formats.h"
#include "driver/texture_access/morton.h"
#include "driver/texture_access/texture_description.h"
#include "driver/texture_access/tile_shape.h"

namespace Zarn {

/// The size of a macroblock in pixels: 256 samples, or a whole 32 x 32 interchange tile.
constexpr TileShape macroblockShape(unsigned samples, HalvaneCompressionGen2::SubblockOrder order) {
    if (order == HalvaneCompressionGen2::SubblockOrder::interchangeTiles) return {5, 5};
    return {samples == 4 ? 3u : 4u, samples == 1 ? 4u : 3u};
}

/// Places in one level of one slice. Headers lie in Morton order over the whole level. Payloads lie
/// in slots of a fixed size: in Morton order inside tiles, and the tiles row by row. A level that
/// is not cut into tiles is a single one; an interchange tile holds one macroblock.
struct MacroblockLayout {
    TileShape tile;  ///< in macroblocks
    std::uint64_t tileBytes, tileRowBytes;
    /// The room of one macroblock. Interchange tiles of 10 and 12 bit samples have less of it than
    /// their codec reserves, but no less than it needs.
    std::uint64_t slotBytes;
    MortonOrder slots;
    bool rowBitFirst;  ///< in `slots`
    MortonOrder headers;
    std::uint32_t headerBytes;

    /// Offsets into the level's data and metadata.
    struct Place {
        std::uint64_t data, headers;

        friend constexpr Place operator+(Place a, Place b) {
            return {a.data + b.data, a.headers + b.headers};
        }
    };
    /// What the column of a macroblock adds to its place, and what the row.
    Place ofColumn(std::uint32_t column) const {
        const auto slot = rowBitFirst ? slots.secondPart(column) : slots.firstPart(column);
        return {(column >> tile.log2Width) * tileBytes + slot * slotBytes,
                headers.firstPart(column) * headerBytes};
    }
    Place ofRow(std::uint32_t row) const {
        const auto slot = rowBitFirst ? slots.firstPart(row) : slots.secondPart(row);
        return {(row >> tile.log2Height) * tileRowBytes + slot * slotBytes,
                headers.secondPart(row) * headerBytes};
    }
    Place at(std::uint32_t column, std::uint32_t row) const {
        return ofColumn(column) + ofRow(row);
    }
};

/// `codecBytes` is what the codec reserves for the payloads of a macroblock.
MacroblockLayout macroblockLayout(const TextureDescription& texture, const LevelMemory& level,
                                  const MacroblockCoding& coding, std::uint64_t codecBytes);

}  // namespace Zarn
