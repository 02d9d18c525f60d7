/// Clearing macroblocks of a compressed texture without going through its texels.
#pragma once

#include <cstdint>
#include <span>

#include "driver/hardware/fast_clear_arguments.h"
#include "driver/resources/textures/texture.h"

namespace Zarn {

/// Whole macroblocks of a level.
struct MacroblockArea {
    std::uint32_t firstColumn = 0, firstRow = 0, columns = 0, rows = 0;
    bool any() const { return columns != 0 && rows != 0; }
};

struct FastClear {
    FastClearArguments arguments;
    std::uint32_t texelSize;  ///< chooses the program for the data
    // Threads for each macroblock, side by side, of that program and of the one for the headers.
    std::uint32_t threadsPerBlock, headersPerBlock;
};

/// There are programs for these.
inline constexpr std::uint32_t fastClearTexelSizes[] = {1, 2, 4, 5, 8, 16};

/// Whether the programs find the macroblocks of the level, counted from level 0 of the layout. They
/// are not told where pages lie, nor how long the rows of a shared surface are, nor of rows at all
/// unless the macroblocks are 32 pixels wide, nor which bits of a texel are stored.
bool canClearMacroblocks(const Texture& texture, std::uint32_t level);

/// `level` counts from level 0 of the layout, `value` is a whole texel.
FastClear setupFastClearArguments(const Texture& texture, std::uint32_t level, std::uint32_t plane,
                                  const MacroblockArea& area, std::span<const std::uint8_t> value);
std::uint32_t getFastClearShaderTexelSize(const Texture& texture, std::uint32_t plane);

}  // namespace Zarn
