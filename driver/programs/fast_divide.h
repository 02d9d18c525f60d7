/// Programs divide by a number that they learn from the driver with a multiplication and a shift.
/// The driver gives them both: for the sizes of a dispatch beside these, for small numbers in a
/// table.
#pragma once

#include <bit>
#include <cstdint>
#include <limits>

#include "driver/resources/heap.h"

namespace Zarn {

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

/// Of the numbers from 1 on: a multiplier and a shift each.
HeapBuffer makeDivisionTable(Heap& heap);

}  // namespace Zarn
