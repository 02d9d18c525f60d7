/// What the driver's program gets to know that decides how a compute pass goes on: two words to
/// compare, where to go in either case, and the link of the control stream that it writes.
#pragma once

#include <array>
#include <cstdint>

namespace Zarn {

/// Of the left word with the right one; the state word of the program's key.
enum class PredicateComparison : std::uint32_t {
    greaterOrEqual,
    less,
    equal,
    lessOrEqual,
    greater,
    notEqual,
};
constexpr PredicateComparison opposite(PredicateComparison comparison) {
    using enum PredicateComparison;
    constexpr std::array opposites{less, greaterOrEqual, notEqual, greater, lessOrEqual, equal};
    return opposites[std::size_t(comparison)];
}

/// Its argument slots, each an address.
struct PredicateSlots {
    static constexpr std::uint32_t left = 35, right = 36;
    static constexpr std::uint32_t whenTrue = 37, whenFalse = 38;  ///< hold the targets
    static constexpr std::uint32_t link = 39;
};

/// Of the program that sets a byte once the GPU has come to it.
inline constexpr std::uint32_t progressMarkerSlot = 57;

}  // namespace Zarn
