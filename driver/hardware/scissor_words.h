/// What the rasterizer reads beside the primitive state of a draw: entries of the scissor table and
/// of the depth-bias table of a command, which draws name by their index.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

namespace IPFEncoderGen4 {

/// Pixels along one axis; the end is not one of them.
struct ScissorSpan : Word<ScissorSpan> {
    struct End : Field<0, 16> {};
    struct Start : Field<16, 16> {};
    using Fields = FieldList<End, Start>;
};

/// A draw has one for each viewport, one behind the other.
struct ScissorBits {
    ScissorSpan x, y;
    float nearDepth = 0, farDepth = 1;
};
static_assert(sizeof(ScissorBits) == 16);

struct DepthBiasBits {
    float constant = 0, slopeScale = 0, clamp = 0;
};
static_assert(sizeof(DepthBiasBits) == 12);

}  // namespace IPFEncoderGen4

/// Asks the GPU to put a rectangle of the screen in place as the rate map has it by then. A draw
/// of the driver's own works through a list of these.
struct RateMapPatch {
    enum Kind : std::uint32_t { scissor = 0, clipRegion = 1 };

    Kind kind;
    std::uint32_t layerCount;
    std::uint64_t address;  ///< of what is corrected
    std::uint32_t startX, startY, endX, endY;
    std::uint32_t slot;
    std::uint32_t unused[5];
};
static_assert(sizeof(RateMapPatch) == 56);

/// In the same list: which tiles a region covers.
struct TileRegionPatch {
    static constexpr std::uint32_t allLayers = ~0u;

    std::uint32_t kind = 2;
    std::uint32_t layerCount;                  ///< of the rate map
    std::uint64_t address;                     ///< of the table that is corrected
    std::uint32_t threadsAcross, threadsDown;  ///< of a tile
    std::uint32_t tileWidth, tileHeight;
    std::uint32_t x, y, width, height;
    std::uint32_t layer;  ///< of the targets, or `allLayers`
    std::uint32_t unused = 0;
};
static_assert(sizeof(TileRegionPatch) == sizeof(RateMapPatch));

}  // namespace Zarn
