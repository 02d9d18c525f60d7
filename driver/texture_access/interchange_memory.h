/// The layout that textures share with other users of a surface: tiles of 16 x 16 or 32 x 32 pixels
/// row by row, in each of them blocks of 8 x 4 pixels row by row. A compressed texture stores one
/// macroblock in the place of a tile and a subblock for each block.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/texture_layout.h"

class Panesh;

namespace Zarn {

struct TextureDescription;

/// One plane of a pixel format in the interchange layout.
struct InterchangeTiledMemory {
    struct MacroblockInfo {
        std::uint8_t tileWidth, tileHeight;  ///< in pixels
        std::uint8_t bitsPerPixel;
    };

    MacroblockInfo macroblock;
    /// By `ZarnTextureFootprint`; 0 where the format has no such footprint.
    std::array<std::uint64_t, 4> subblockBytes, tileBytes;

    /// Any `plane` but 0 is the second one. `bytesPerElement` sizes the formats that have no
    /// layout of their own.
    static InterchangeTiledMemory getPlaneInfo(std::uint32_t plane, std::uint64_t pixelFormat,
                                               std::uint64_t bytesPerElement);
};

/// The sides of a tile, in pixels. Surfaces have tiles of their own; `surface` may be none.
struct InterchangeTile {
    std::uint32_t width, height;

    static InterchangeTile of(const Panesh* surface, std::uint32_t surfacePlane,
                              std::uint32_t plane, std::uint64_t pixelFormat,
                              std::uint64_t bytesPerElement);
    /// Of the first plane.
    static InterchangeTile of(const TextureDescription& texture);
};

}  // namespace Zarn
