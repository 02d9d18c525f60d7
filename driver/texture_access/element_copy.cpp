// In all layouts the sixteen elements of an aligned 4 x 4 square lie side by side, in this order:
//
//      0  1  4  5
//      2  3  6  7
//      8  9 12 13
//     10 11 14 15
//
// So a region is copied square by square, several at once where elements are small, in registers of
// 16 bytes: on the application's side they are pieces of rows, on the texture's pieces of squares.
//
// What columns and rows add to an address is linear in the bits of the coordinate. A region is
// therefore cut into blocks at multiples of their size, which differ only in where they start, and
// one table serves them all. Blocks go row by row, so that both sides advance in pieces of a few
// cache lines. Only the borders of a region go element by element.

#include "driver/texture_access/element_copy.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace Zarn {
namespace {

/// Rows of a block have 256 bytes or more.
template <std::size_t bytes>
constexpr std::uint32_t blockWidth = bytes == 1   ? 256
                                     : bytes == 2 ? 128
                                                  : 64;
constexpr std::uint32_t blockHeight = 32;

using Shorts = std::uint16_t __attribute__((vector_size(16)));
using Quads = std::uint32_t __attribute__((vector_size(16)));
using Pairs = std::uint64_t __attribute__((vector_size(16)));

template <class Register>
Register load(const std::uint8_t* place) {
    Register value;
    std::memcpy(&value, place, sizeof value);
    return value;
}
template <class Register>
void store(std::uint8_t* place, Register value) {
    std::memcpy(place, &value, sizeof value);
}

/// Exchanges the upper half of `a` with the lower half of `b`.
void exchangeHalves(Pairs& a, Pairs& b) {
    const Pairs low = __builtin_shufflevector(a, b, 0, 2);
    b = __builtin_shufflevector(a, b, 1, 3);
    a = low;
}

/// Exchanges the two middle pairs of elements: 0 1 2 3 4 5 6 7 becomes 0 1 4 5 2 3 6 7, and the
/// other way round.
Pairs exchangeMiddle(Pairs pairs) {
    const auto lanes = Quads(pairs);
    return Pairs(__builtin_shufflevector(lanes, lanes, 0, 2, 1, 3));
}

/// Interleaves pairs of one-byte elements: `a` gets those of the lower halves, `b` the others.
void interleave(Pairs& a, Pairs& b) {
    const auto first = Shorts(a), second = Shorts(b);
    a = Pairs(__builtin_shufflevector(first, second, 0, 8, 1, 9, 2, 10, 3, 11));
    b = Pairs(__builtin_shufflevector(first, second, 4, 12, 5, 13, 6, 14, 7, 15));
}

/// Squares side by side that fill registers on the application's side too.
template <std::size_t bytes>
constexpr std::uint32_t squaresAtOnce = bytes == 1   ? 4
                                        : bytes == 2 ? 2
                                                     : 1;

/// Copies a square whose elements fill half a register or more: they only change places. `rows` is
/// where the first of its four rows begins.
template <std::size_t bytes, CopyDirection direction>
void copyLargeSquare(std::uint8_t* square, std::uint8_t* rows, std::uint64_t pitch) {
    constexpr std::size_t run = 2 * bytes;
    for (std::size_t i = 0; i < 8; ++i) {
        auto* piece = square + i * run;
        auto* place = rows + (i / 4 * 2 + i % 2) * pitch + i / 2 % 2 * run;
        for (std::size_t part = 0; part < run; part += 16) {
            if constexpr (direction == CopyDirection::read) {
                store(place + part, load<Pairs>(piece + part));
            } else {
                store(piece + part, load<Pairs>(place + part));
            }
        }
    }
}

/// From four pieces of squares to four pieces of rows, or back.
///
/// Four squares of one-byte elements are 32 pairs of neighbours. The bits of a pair's number say
/// which register it is in and where; interleaving two registers makes the bit that tells them
/// apart the lowest of the place, and the highest of the place tells the registers apart.
template <std::size_t bytes, CopyDirection direction>
void reorder(std::array<Pairs, 4>& registers) {
    constexpr bool reads = direction == CopyDirection::read;
    auto& [a, b, c, d] = registers;
    if constexpr (bytes == 1 && reads) {
        interleave(a, c);
        interleave(b, d);
        for (int round = 0; round < 2; ++round) {
            interleave(a, b);
            interleave(c, d);
        }
    } else if constexpr (bytes == 1) {
        interleave(a, b);
        interleave(c, d);
        exchangeHalves(a, c);
        exchangeHalves(b, d);
        std::swap(b, c);
    } else {
        const auto exchangeMiddles = [&] {
            for (auto& value : registers) value = exchangeMiddle(value);
        };
        if constexpr (bytes == 2 && reads) exchangeMiddles();
        exchangeHalves(a, b);
        exchangeHalves(c, d);
        if constexpr (bytes == 2 && !reads) exchangeMiddles();
    }
}

/// Copies `squaresAtOnce` squares of small elements.
template <std::size_t bytes, CopyDirection direction>
void copySmallSquares(const std::array<std::uint8_t*, squaresAtOnce<bytes>>& squares,
                      std::uint8_t* rows, std::uint64_t pitch) {
    constexpr bool reads = direction == CopyDirection::read;
    std::array<Pairs, 4> registers;
    const auto pieceOf = [&](std::size_t i) {
        return squares[i % squares.size()] + i / squares.size() * 16;
    };
    for (std::size_t i = 0; i < 4; ++i) {
        registers[i] = load<Pairs>(reads ? pieceOf(i) : rows + i * pitch);
    }
    reorder<bytes, direction>(registers);
    for (std::size_t i = 0; i < 4; ++i) {
        store(reads ? rows + i * pitch : pieceOf(i), registers[i]);
    }
}

/// A run of coordinates inside a block.
struct Run {
    std::uint32_t start, end;

    /// The part in a block of a longer run.
    static Run of(std::uint32_t block, std::uint32_t side, std::uint32_t start,
                  std::uint32_t size) {
        const auto first = std::max(block, start), last = std::min(block + side, start + size);
        return {first - block, last - block};
    }

    /// The part of it that consists of whole units.
    Run whole(std::uint32_t unit) const {
        const auto first = roundUp(start, unit), last = end / unit * unit;
        return first < last ? Run{first, last} : Run{end, end};
    }
};

/// What the lower bits of a coordinate add, the same in every block; as far as a run of coordinates
/// needs it.
template <std::uint32_t size>
class BlockOffsets {
public:
    /// Each bit adds something of its own, which `of` knows.
    template <class Of>
    BlockOffsets(std::uint32_t start, std::uint32_t count, Of of) {
        const std::uint32_t end = std::min(start % size + count, size);
        _offsets[0] = 0;
        for (std::uint32_t bit = 1; bit < end; bit *= 2) {
            const std::uint64_t more = of(bit);
            for (std::uint32_t i = 0; i < bit; ++i) _offsets[bit + i] = _offsets[i] + more;
        }
    }
    std::uint64_t operator[](std::uint32_t i) const { return _offsets[i]; }

private:
    std::array<std::uint64_t, size> _offsets;
};

/// Copies parts of blocks, element by element or in squares of `bytes` each.
template <std::size_t bytes, CopyDirection direction>
class BlockCopy {
public:
    BlockCopy(const ElementLayout& layout, const ElementRegion& region, std::uint64_t pitch)
        : _columns(region.x, region.width, [&](auto column) { return layout.ofColumn(column); }),
          _rows(region.y, region.height, [&](auto row) { return layout.ofRow(row); }),
          _elementBytes(layout.elementBytes),
          _pitch(pitch) {}

    /// `block` is where the block begins in the texture, `client` the part's first element.
    /// The next block is `toNext` bytes further on.
    void copy(std::uint8_t* block, std::uint8_t* client, Run columns, Run rows,
              std::uint64_t toNext) const {
        if constexpr (bytes == 0) {
            copyElements(block, client, columns, rows, columns, rows);
        } else {
            const auto inner = columns.whole(4 * squaresAtOnce<bytes>), middle = rows.whole(4);
            copyElements(block, client, columns, rows, columns, {rows.start, middle.start});
            for (auto row = middle.start; row < middle.end; row += 4) {
                auto* line = client + (row - rows.start) * _pitch;
                copyBand(block + _rows[row], line - columns.start * bytes, inner, toNext);
            }
            copyElements(block, client, columns, rows, {columns.start, inner.start}, middle);
            copyElements(block, client, columns, rows, {inner.end, columns.end}, middle);
            copyElements(block, client, columns, rows, columns, {middle.end, rows.end});
        }
    }

private:
    void copyBand(std::uint8_t* band, std::uint8_t* line, Run columns, std::uint64_t toNext) const {
        constexpr auto count = squaresAtOnce<bytes>;
        for (auto column = columns.start; column < columns.end; column += 4 * count) {
            std::array<std::uint8_t*, count> squares;
            for (std::uint32_t i = 0; i < count; ++i) {
                squares[i] = band + _columns[column + 4 * i];
            }
            auto* rows = line + column * bytes;
            if constexpr (bytes < 8) {
                copySmallSquares<bytes, direction>(squares, rows, _pitch);
            } else {
                copyLargeSquare<bytes, direction>(squares[0], rows, _pitch);
            }
            prefetch(std::uintptr_t(squares[0]) + toNext, std::uintptr_t(line),
                     column / (4 * count));
        }
    }

    /// Asks for memory that the next block needs: too little of a row lies in one piece for the
    /// processor to see it coming. `square` is there, `step` counts the calls of a band.
    void prefetch(std::uintptr_t square, std::uintptr_t line, std::uint32_t step) const {
        constexpr std::uint32_t cacheLine = 64;
        constexpr std::uint32_t lines = bytes < 8 ? 1 : bytes / 4;  // that a step takes up
        constexpr bool reads = direction == CopyDirection::read;
        for (std::uint32_t i = 0; i < lines; ++i) {
            const auto part = step * lines + i;
            const auto ahead = part % 4 * _pitch + part / 4 * cacheLine + blockWidth<bytes> * bytes;
            __builtin_prefetch(reinterpret_cast<void*>(line + ahead), reads);
            __builtin_prefetch(reinterpret_cast<void*>(square + i * cacheLine), !reads);
        }
    }

    /// The elements of `part` and `band`, which lie inside `columns` and `rows`.
    void copyElements(std::uint8_t* block, std::uint8_t* client, Run columns, Run rows, Run part,
                      Run band) const {
        const auto size = bytes ? bytes : _elementBytes;
        for (auto row = band.start; row < band.end; ++row) {
            auto* line = client + (row - rows.start) * _pitch;
            for (auto column = part.start; column < part.end; ++column) {
                auto* element = block + _rows[row] + _columns[column];
                auto* place = line + (column - columns.start) * size;
                if constexpr (direction == CopyDirection::read) {
                    std::memcpy(place, element, size);
                } else {
                    std::memcpy(element, place, size);
                }
            }
        }
    }

    const BlockOffsets<blockWidth<bytes>> _columns;
    const BlockOffsets<blockHeight> _rows;
    const std::size_t _elementBytes;
    const std::uint64_t _pitch;
};

template <std::size_t bytes, CopyDirection direction>
void copyBlocks(const ElementLayout& layout, std::uint8_t* level, const ElementRegion& region,
                std::uint8_t* client, std::uint64_t pitch) {
    constexpr auto width = blockWidth<bytes>;
    const BlockCopy<bytes, direction> copy(layout, region, pitch);
    const auto firstX = region.x / width * width;
    const auto firstY = region.y / blockHeight * blockHeight;
    for (auto y = firstY; y < region.y + region.height; y += blockHeight) {
        const auto rows = Run::of(y, blockHeight, region.y, region.height);
        auto* line = client + (y + rows.start - region.y) * pitch;
        auto* block = level + layout.at(firstX, y);
        for (auto x = firstX; x < region.x + region.width; x += width) {
            const auto columns = Run::of(x, width, region.x, region.width);
            const auto toNext = layout.ofColumn(x + width) - layout.ofColumn(x);
            copy.copy(block, line + (x + columns.start - region.x) * layout.elementBytes, columns,
                      rows, toNext);
            block += toNext;
        }
    }
}

template <CopyDirection direction>
void copy(const ElementLayout& layout, std::uint8_t* level, const ElementRegion& region,
          std::uint8_t* client, std::uint64_t pitch) {
    switch (layout.hasSquares() ? layout.elementBytes : 0) {
        case 1:
            return copyBlocks<1, direction>(layout, level, region, client, pitch);
        case 2:
            return copyBlocks<2, direction>(layout, level, region, client, pitch);
        case 4:
            return copyBlocks<4, direction>(layout, level, region, client, pitch);
        case 8:
            return copyBlocks<8, direction>(layout, level, region, client, pitch);
        case 16:
            return copyBlocks<16, direction>(layout, level, region, client, pitch);
        default:
            return copyBlocks<0, direction>(layout, level, region, client, pitch);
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
    const MortonOrder order(ceilLog2(region.height), ceilLog2(region.width));
    const auto bytes = layout.elementBytes;
    for (std::uint32_t row = 0; row < region.height; ++row) {
        for (std::uint32_t column = 0; column < region.width; ++column) {
            auto* element = level + layout.at(region.x + column, region.y + row);
            auto* place = client + order.index(row, column) * bytes;
            if (direction == CopyDirection::read) {
                std::memcpy(place, element, bytes);
            } else {
                std::memcpy(element, place, bytes);
            }
        }
    }
}

}  // namespace Zarn
