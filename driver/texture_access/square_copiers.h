/// The border between region copies, which know where elements lie, and the copiers of whole
/// squares, which are compiled for several instruction sets.
///
/// In all layouts the sixteen elements of an aligned 4 x 4 square lie side by side, in this order:
///
///      0  1  4  5
///      2  3  6  7
///      8  9 12 13
///     10 11 14 15
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "driver/texture_access/texture_description.h"

namespace Zarn {

/// Where the application has a pair of neighbours of a square, from its first row on.
static constexpr std::uint64_t pairInRows(unsigned pair, std::uint64_t pitch, std::size_t bytes) {
    return (pair / 4 * 2 + pair % 2) * pitch + pair / 2 % 2 * 2 * bytes;
}

/// Squares are copied in groups whose rows take 32 bytes of the application's memory, or one by one
/// if they are larger.
constexpr std::uint32_t squaresInGroup(std::size_t elementBytes) {
    return elementBytes < 8 ? std::uint32_t(8 / elementBytes) : 1;
}

/// Groups side by side. What columns and rows add to an address is linear in the bits of the
/// coordinate, so squares have the same places in every group.
struct GroupRow {
    std::uint32_t firstHalf, lastHalf;  ///< of groups, counted from the level's border
    const std::int64_t* steps;          ///< to a group, by how many zeros its number ends in
    std::array<std::uint64_t, 8> squares;
    std::uint64_t pitch;  ///< of the application's rows
};

/// Copies two rows of squares, or one where the second is null: whole cache lines then come and go
/// at once. `rows` is the application's first element.
using SquareCopier = void (*)(const GroupRow&, std::uint8_t* first, std::uint8_t* second,
                              std::uint8_t* rows);

/// By direction, and by elements of 1, 2, 4, 8 and 16 bytes.
using SquareCopiers = std::array<std::array<SquareCopier, 5>, 2>;

extern const SquareCopiers kPortableSquareCopiers;
#ifdef __x86_64__
extern const SquareCopiers kAvx2SquareCopiers;
#endif

/// Those that suit this processor best, until a test wants others.
extern const SquareCopiers* usedSquareCopiers;

}  // namespace Zarn
