/*
 * Moves a rectangle of elements between a level and client memory, either way, by stepping a
 * pointer through the level instead of working out an offset for every element. copyElements goes
 * through copy, which picks SquareCopy where the layout has 4 x 4 squares and copyPieces
 * otherwise. SquareCopy hands the aligned middle to the table behind usedSquareCopiers and does
 * the borders itself. Steps gives these ways, and copyMortonElements too, the distance to the next
 * unit. Regions have to lie inside the level, since nothing here clips them.
 */
#include "driver/texture_access/element_copy.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "driver/texture_access/square_copiers.h"

namespace Zarn {

// Set once during static initialization, so copies belong after that.
const SquareCopiers* usedSquareCopiers = [] {
#ifdef __x86_64__
    // Code built for AVX2 would stop with an illegal instruction on a processor without it, hence
    // the question at run time.
    if (__builtin_cpu_supports("avx2")) return &kAvx2SquareCopiers;
#endif
    return &kPortableSquareCopiers;
}();

namespace {

/// Columns or rows.
struct Run {
    // Half-open: `end` is the first one not included. size() would wrap if start were larger.
    std::uint32_t start, end;

    std::uint32_t size() const { return end - start; }
    /// The part of it that consists of whole units, which begin at multiples of their size.
    Run whole(std::uint32_t unit) const {
        const auto first = roundUp(start, unit), last = end / unit * unit;
        // 3 to 9 in units of 4 gives 4 to 8. 5 to 7 holds no whole unit: first is 8 and last 4, so
        // the result is the empty run 7 to 7 instead of a negative size.
        return first < last ? Run{first, last} : Run{end, end};
    }
    /// The part that lies in the unit which begins at `unit`, counted from there.
    Run in(std::uint32_t unit, std::uint32_t size) const {
        // The run and the unit must overlap, or the subtraction wraps. 6 to 13 gives 2 to 4 in the
        // unit at 4, and 0 to 1 in the unit at 12.
        return {std::max(start, unit) - unit, std::min(end, unit + size) - unit};
    }
};

/// How far it is from one unit to the next. Offsets are linear in the bits of a coordinate;
/// counting on turns the lowest zero of a unit's number into a one, and the ones below it into
/// zeros.
class Steps {
public:
    // `unit` is a power of two. `ofBit` takes bits of the whole coordinate, so bit 0 of a unit's
    // number is bit 5 of a column when units are 32 wide.
    template <class OfBit>
    Steps(std::uint32_t start, std::uint32_t size, std::uint32_t unit, OfBit ofBit) {
        const auto first = start / unit, last = (start + size - 1) / unit;
        const auto unitBits = unsigned(std::countr_zero(unit));
        std::uint64_t below = 0;
        // Goes up to the highest bit that changes between the first unit and the one after the
        // last, because the loops also step once past their last unit. Higher entries stay unset,
        // so next() may only be asked about units the run touches.
        for (unsigned bit = 0; first >> bit != (last + 1) >> bit; ++bit) {
            const std::uint64_t more = ofBit(unitBits + bit);
            // If the bits add 1, 4 and 16, the steps are 1, 3 and 11: from unit 3 at offset 5 to
            // unit 4 at 16 it is 11. A step is negative where the higher bit adds less than the
            // lower ones together.
            steps[bit] = std::int64_t(more - below);
            below += more;
        }
    }
    // The copiers read the same table with the trailing zeros of the unit they arrive at, which
    // are as many as the trailing ones of the unit they leave.
    std::int64_t next(std::uint32_t unit) const { return steps[std::countr_one(unit)]; }

    std::array<std::int64_t, 32> steps;
};

template <CopyDirection direction>
void move(std::uint8_t* texture, std::uint8_t* client, std::size_t bytes) {
    if constexpr (direction == CopyDirection::read) {
        std::memcpy(client, texture, bytes);
    } else {
        std::memcpy(texture, client, bytes);
    }
}

/// A region of elements that lie in squares. Groups of whole squares go through the copiers of this
/// processor, the borders square by square and element by element.
template <std::size_t bytes, CopyDirection direction>
class SquareCopy {
public:
    SquareCopy(const ElementLayout& layout, std::uint8_t* level, const ElementRegion& region,
               std::uint8_t* client, std::uint64_t pitch)
        : _layout(layout),
          _level(level),
          _region(region),
          _client(client),
          _pitch(pitch),
          _toColumn(region.x, region.width, groupWidth,
                    [&](unsigned bit) { return layout.ofColumnBit(bit); }),
          _toRow(region.y, region.height, 4, [&](unsigned bit) { return layout.ofRowBit(bit); }) {
        _squares[0] = 0;
        // Clearing the lowest set bit of i leaves a smaller number whose offset is already there.
        // Square 6 is square 4 plus what column bit 3 adds.
        for (unsigned i = 1; i < squaresInGroup(bytes); ++i) {
            _squares[i] =
                _squares[i & (i - 1)] + layout.ofColumnBit(2 + unsigned(std::countr_zero(i)));
        }
    }

    void run() {
        const Run columns{_region.x, _region.x + _region.width};
        const Run rows{_region.y, _region.y + _region.height};
        const Run groups = columns.whole(halfGroup), bands = rows.whole(4);
        if (bands.size() == 0 || groups.size() == 0) return copyParts(columns, rows);

        constexpr auto copier = std::size_t(std::countr_zero(bytes));
        const auto copySquares = (*usedSquareCopiers)[std::size_t(direction)][copier];
        // Counted in halves of groups. Where a group is a single square both numbers come out
        // even, so the copiers never meet half of one.
        const GroupRow row{2 * groups.start / groupWidth, 2 * groups.end / groupWidth,
                           _toColumn.steps.data(), _squares, _pitch};
        // The strips above and below span all columns, the sides only the rows of the bands, so no
        // element is copied twice.
        copyParts(columns, {rows.start, bands.start});
        // The level's pointer starts at a whole group, the client's at the first half that is
        // copied. With groups of 32 columns and a start at 48, the level begins at column 32, the
        // client at 48, and the first half is number 3.
        auto* band = _level + _layout.at(groups.start / groupWidth * groupWidth, bands.start);
        // Bands from 4 to 20 go as 4 alone, 8 and 12 together, then 16 alone, as no band follows
        // it.
        for (auto y = bands.start; y < bands.end;) {
            // Whole cache lines come and go at once.
            const bool two = y % 8 == 0 && y + 4 < bands.end;
            auto* const next = band + _toRow.next(y / 4);
            copySquares(row, band, two ? next : nullptr, clientAt(groups.start, y));
            const Run done{y, y + (two ? 8 : 4)};
            copyParts({columns.start, groups.start}, done);
            copyParts({groups.end, columns.end}, done);
            band = two ? next + _toRow.next(y / 4 + 1) : next;
            y = done.end;
        }
        copyParts(columns, {bands.end, rows.end});
    }

private:
    static constexpr std::uint32_t groupWidth = 4 * squaresInGroup(bytes);
    // The copiers take a lone half at either end, which keeps the borders narrower than half a
    // group. The lower limit of 4 keeps squares whole where a group is just one.
    static constexpr std::uint32_t halfGroup = std::max(groupWidth / 2, 4u);  // if it can be halved

    void copyParts(Run columns, Run rows) const {
        if (columns.size() == 0 || rows.size() == 0) return;
        // Both starts are rounded down, since offsets are known for whole groups and squares;
        // columns.in and rows.in then leave out what lies before the run.
        auto* group =
            _level + _layout.at(columns.start / groupWidth * groupWidth, rows.start / 4 * 4);
        for (auto x = columns.start / 4 * 4; x < columns.end;) {
            auto* square = group + _squares[x / 4 % squaresInGroup(bytes)];
            const Run across = columns.in(x, 4);
            for (auto y = rows.start / 4 * 4; y < rows.end; y += 4) {
                const Run down = rows.in(y, 4);
                auto* const client = clientAt(x + across.start, y + down.start);
                if (across.size() == 4 && down.size() == 4) {
                    copySquare(square, client);
                } else {
                    copyPart(square, client, across, down);
                }
                square += _toRow.next(y / 4);
            }
            x += 4;
            // x has already moved on, so the group just left is one less. Inside a group, _squares
            // gives the way instead.
            if (x % groupWidth == 0) group += _toColumn.next(x / groupWidth - 1);
        }
    }
    void copySquare(std::uint8_t* square, std::uint8_t* client) const {
        // Pair i is elements 2i and 2i + 1 of the square. Pair 3 holds elements 6 and 7, so
        // pairInRows has to put it in row 1 at column 2, in agreement with the table in copyPart.
        for (std::uint32_t i = 0; i < 8; ++i) {
            move<direction>(square + i * 2 * bytes, client + pairInRows(i, _pitch, bytes),
                            2 * bytes);
        }
    }
    void copyPart(std::uint8_t* square, std::uint8_t* client, Run columns, Run rows) const {
        // Column and row bits alternate, the column's first: row 2, column 1 is 8 + 1 = 9.
        constexpr std::uint8_t place[4][4] = {
            {0, 1, 4, 5}, {2, 3, 6, 7}, {8, 9, 12, 13}, {10, 11, 14, 15}};
        for (auto row = rows.start; row < rows.end; ++row, client += _pitch) {
            for (auto column = columns.start; column < columns.end; ++column) {
                // `client` is at the first element copied, not at the square's corner, so only the
                // client's side subtracts columns.start.
                move<direction>(square + place[row][column] * bytes,
                                client + (column - columns.start) * bytes, bytes);
            }
        }
    }

    // Takes coordinates of the level, not of the region; they must not lie before the region's
    // corner.
    std::uint8_t* clientAt(std::uint32_t x, std::uint32_t y) const {
        return _client + (y - _region.y) * _pitch + (x - _region.x) * bytes;
    }

    const ElementLayout& _layout;
    std::uint8_t* const _level;
    const ElementRegion& _region;
    std::uint8_t* const _client;
    const std::uint64_t _pitch;
    const Steps _toColumn, _toRow;  ///< of groups, and of squares
    std::array<std::uint64_t, 8> _squares;
};

/// Levels that are narrower or lower than squares, and elements that are larger than registers.
/// There as well, pairs of neighbours in a row stay together; in a level of one row, all of them
/// do.
template <CopyDirection direction>
void copyPieces(const ElementLayout& layout, std::uint8_t* level, const ElementRegion& region,
                std::uint8_t* client, std::uint64_t pitch) {
    // Without row bits the elements of a block follow one another, so a whole block's width can
    // move at once.
    const auto piece = layout.order.secondBits() ? 2 : layout.block.width();
    const Steps steps(region.x, region.width, piece,
                      [&](unsigned bit) { return layout.ofColumnBit(bit); });
    const Run columns{region.x, region.x + region.width};
    const auto first = region.x / piece * piece;
    const auto bytes = layout.elementBytes;
    for (std::uint32_t row = 0; row < region.height; ++row) {
        auto* elements = level + layout.at(first, region.y + row);
        auto* place = client + row * pitch;
        for (auto x = first; x < columns.end; x += piece) {
            // Only the first and last piece can be partial. Columns 3 to 7 in pairs give 1, 2, 2
            // and 1 elements in a row's four... 1, 2 and 1 elements, starting from column 2.
            const Run part = columns.in(x, piece);
            move<direction>(elements + part.start * bytes, place, part.size() * bytes);
            elements += steps.next(x / piece);
            place += part.size() * bytes;
        }
    }
}

template <CopyDirection direction>
void copy(const ElementLayout& layout, std::uint8_t* level, const ElementRegion& region,
          std::uint8_t* client, std::uint64_t pitch) {
    const auto inSquares = [&]<std::size_t bytes>() {
        SquareCopy<bytes, direction>(layout, level, region, client, pitch).run();
    };
    // 0 stands for a layout without squares and ends in the default, as do element sizes that have
    // no case.
    switch (layout.hasSquares() ? layout.elementBytes : 0) {
        case 1:
            return inSquares.template operator()<1>();
        case 2:
            return inSquares.template operator()<2>();
        case 4:
            return inSquares.template operator()<4>();
        case 8:
            return inSquares.template operator()<8>();
        case 16:
            return inSquares.template operator()<16>();
        default:
            return copyPieces<direction>(layout, level, region, client, pitch);
    }
}

}  // namespace

void copyElements(const ElementLayout& layout, std::uint8_t* level, const ElementRegion& region,
                  std::uint8_t* client, std::uint64_t pitch, CopyDirection direction) {
    if (direction == CopyDirection::read) {
        copy<CopyDirection::read>(layout, level, region, client, pitch);
    } else {
        copy<CopyDirection::write>(layout, level, region, client, pitch);
    }
}

void copyMortonElements(const ElementLayout& layout, std::uint8_t* level,
                        const ElementRegion& region, std::uint8_t* client,
                        CopyDirection direction) {
    // Both sides move 8 bytes at a time, so layout.elementBytes has to be 8 as well.
    constexpr std::size_t bytes = 8;  // of a block, in all formats that have such clients
    // The row is passed as the first coordinate, so its bits come lowest. In a region of at least
    // 2 x 2 blocks, the block below the first is 8 bytes on and the one to its right 16.
    const MortonOrder order(ceilLog2(region.height), ceilLog2(region.width));
    const Steps inLevel(region.x, region.width, 1,
                        [&](unsigned bit) { return layout.ofColumnBit(bit); });
    const Steps inClient(0, region.width, 1,
                         [&](unsigned bit) { return order.ofSecondBit(bit) * bytes; });
    for (std::uint32_t row = 0; row < region.height; ++row) {
        auto* element = level + layout.at(region.x, region.y + row);
        auto* place = client + order.firstPart(row) * bytes;
        for (std::uint32_t column = 0; column < region.width; ++column) {
            if (direction == CopyDirection::read) {
                std::memcpy(place, element, bytes);
            } else {
                std::memcpy(element, place, bytes);
            }
            // The level counts columns from its own edge, the client from the region's, so each
            // needs its own number here.
            element += inLevel.next(region.x + column);
            place += inClient.next(column);
        }
    }
}

}  // namespace Zarn
