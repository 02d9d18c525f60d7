/// The first half of a rasterization rate map: from the rates that an application asks for to the
/// pixels of the screen that each physical tile covers. Every axis of every layer goes this way.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "driver/hardware/rasterization_rate_map.h"

namespace Zarn {

/// The side of a tile in the arithmetic of rates, which works in fractions.
constexpr float tilePixels = rateMapTileSize;

/// What the samples of a map stand for.
enum class RateSampling : std::uint8_t {
    interpolated,  ///< points that lie evenly across the screen, with lines between them
    perPixel,      ///< pixels of the screen
    perTile,       ///< physical tiles
};

struct RateSpans {
    /// Of each physical tile: pixels of the screen for a physical one.
    std::array<float, rateMapMaxTileCount> factors;
    std::uint32_t count = 0;
    std::uint32_t physicalExtent = 0;  ///< in pixels

    std::span<const float> all() const { return {factors.data(), count}; }
};

/// Layers that share an axis get the highest rate that any of them asks for.
RateSpans rateSpans(RateSampling sampling, std::uint32_t screenExtent,
                    std::span<const std::span<const float>> layers);

}  // namespace Zarn
