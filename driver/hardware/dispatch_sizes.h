/// What kernels of indirect commands get to know of their grid. Other kernels learn the same from
/// the driver.
#pragma once

#include <bit>
#include <cstdint>
#include <limits>

namespace Zarn {

/// Programs divide by a number that somebody else has found with a multiplication and a shift.
/// `Word`: an unsigned integer as wide as what is divided.
template <class Word>
struct FastDivide {
    Word shift = 0, multiplier = 0;

    static constexpr FastDivide by(std::uint32_t divisor) {
        constexpr auto most = std::numeric_limits<Word>::max();
        if (divisor < 2) return {0, most};
        const auto shift = std::uint32_t(std::bit_width(divisor - 1) - 1);
        const auto dividend = (std::uint64_t(most) + 1) << shift;
        return {Word(shift), Word((dividend + divisor - 1) / divisor - 1)};
    }
};

struct DispatchSizes {
    std::uint32_t threadgroups[3] = {};  ///< all 0 when the grid is given in threads
    std::uint32_t threadsPerThreadgroup[3] = {};
    std::uint16_t threads = 0;     ///< of a threadgroup
    std::uint16_t rowThreads = 0;  ///< of its first two dimensions
    FastDivide<std::uint16_t> byRowThreads, byWidth;
    std::uint32_t grid[3] = {};  ///< in threads
};
static_assert(sizeof(DispatchSizes) == 48);

}  // namespace Zarn
