/// Copies whole squares between a texture and the rows of an application, in registers.
///
/// Neighbours in a row, the even column first, stay together everywhere, so all of this is about
/// pairs. On the texture's side 16 bytes are a piece of a square, on the application's a piece of a
/// row. Four pieces make half a group. The bits of a pair's column and row say where it is: some
/// are its place in a piece, the others tell the pieces apart. Interleaving two pieces makes the
/// bit that told them apart the lowest of the place, and the highest of the place tells them apart
/// from then on.
///
/// Registers of 32 bytes hold a piece of the left half and one of the right half, which undergo the
/// same.
#pragma once

#include <algorithm>
#include <bit>

#include "driver/common/vectors.h"
#include "driver/texture_access/square_copiers.h"

namespace Zarn {
namespace {  // compiled once for each instruction set, see vectors.h

template <std::size_t bytes>
struct PairOf {
    using Type = double;
};
template <>
struct PairOf<1> {
    using Type = std::uint16_t;
};
template <>
struct PairOf<2> {
    using Type = float;
};

template <class Element, class V>
INLINE void interleave(V& a, V& b) {
    using Elements = Vector<Element, sizeof(V)>;
    const auto first = Elements(a), second = Elements(b);
    a = V(shuffle<kLowHalves>(first, second));
    b = V(shuffle<kHighHalves>(first, second));
}

/// From four pieces of squares to four pieces of rows, or back.
template <std::size_t bytes, CopyDirection direction, class V>
INLINE void reorder(V& a, V& b, V& c, V& d) {
    using Pair = typename PairOf<bytes>::Type;
    constexpr bool reads = direction == CopyDirection::read;
    if constexpr (bytes == 8) return;  // a pair fills a piece
    if constexpr (bytes == 1 && reads) {
        interleave<Pair>(a, c);
        interleave<Pair>(b, d);
    }
    for (int round = 0; round < (reads && bytes < 4 ? 2 : 1); ++round) {
        interleave<Pair>(a, b);
        interleave<Pair>(c, d);
    }
    if constexpr (bytes == 1 && !reads) {
        interleave<double>(a, c);
        interleave<double>(b, d);
        std::swap(b, c);
    }
}

/// Where a piece of half a group begins, from the group on.
template <std::size_t bytes>
INLINE std::uint64_t pieceAt(const GroupRow& row, unsigned half, unsigned piece) {
    if constexpr (bytes == 8) return half * 32 + piece / 2 * 64 + piece % 2 * 16;
    constexpr unsigned squares = 4 / std::min<std::size_t>(bytes, 4);
    return row.squares[half * squares + piece % squares] + piece / squares * 16;
}

/// The piece that follows in memory, from every other one on.
template <std::size_t bytes>
constexpr unsigned toNext = bytes == 2 ? 2 : 1;

/// A register of 32 bytes takes two pieces that follow each other. What belongs to the other half
/// of the group then changes places with its neighbour.
template <std::size_t bytes, class V>
INLINE void exchangeHalves(V& a, V& b, V& c, V& d) {
    if constexpr (sizeof(V) == 32) {
        const auto exchange = [](V& one, V& other) {
            const V left = __builtin_shufflevector(one, other, 0, 1, 4, 5);
            other = __builtin_shufflevector(one, other, 2, 3, 6, 7);
            one = left;
        };
        exchange(a, toNext<bytes> == 1 ? b : c);
        exchange(toNext<bytes> == 1 ? c : b, d);
    }
}

/// Copies half a group, or with registers of 32 bytes all of it.
template <class V, std::size_t bytes, CopyDirection direction>
INLINE void copyPieces(const GroupRow& row, std::uint8_t* group, std::uint8_t* rows,
                       unsigned half) {
    constexpr bool reads = direction == CopyDirection::read;
    const auto inTexture = [&](unsigned i) {
        if constexpr (sizeof(V) == 16) return group + pieceAt<bytes>(row, half, i);
        const unsigned right = i / toNext<bytes> % 2;
        return group + pieceAt<bytes>(row, right, i - right * toNext<bytes>);
    };
    const auto inRows = [&](unsigned i) { return rows + i * row.pitch; };
    const auto from = [&](unsigned i) { return load<V>(reads ? inTexture(i) : inRows(i)); };
    const auto to = [&](unsigned i) { return reads ? inRows(i) : inTexture(i); };

    V a = from(0), b = from(1), c = from(2), d = from(3);
    if (reads) exchangeHalves<bytes>(a, b, c, d);
    reorder<bytes, direction>(a, b, c, d);
    if (!reads) exchangeHalves<bytes>(a, b, c, d);
    put(to(0), a);
    put(to(1), b);
    put(to(2), c);
    put(to(3), d);
}

/// The largest elements only change places.
template <class V, CopyDirection direction>
INLINE void copyPairs(std::uint8_t* square, std::uint8_t* rows, std::uint64_t pitch) {
    for (unsigned i = 0; i < 8; ++i) {
        auto* const pair = square + i * 32;
        auto* const place = rows + pairInRows(i, pitch, 16);
        for (std::size_t at = 0; at < 32; at += sizeof(V)) {
            if constexpr (direction == CopyDirection::read) {
                put(place + at, load<V>(pair + at));
            } else {
                put(pair + at, load<V>(place + at));
            }
        }
    }
}

template <std::size_t bytes, CopyDirection direction>
INLINE void copyGroup(const GroupRow& row, std::uint8_t* group, std::uint8_t* rows) {
    using Register = Vector<double, kRegisterBytes>;
    if constexpr (bytes == 16) {
        copyPairs<Register, direction>(group, rows, row.pitch);
    } else {
        copyPieces<Register, bytes, direction>(row, group, rows, 0);
        if (kRegisterBytes == 16) {
            copyPieces<Register, bytes, direction>(row, group, rows + 16, 1);
        }
    }
}

template <std::size_t bytes, CopyDirection direction>
void copySquares(const GroupRow& groups, std::uint8_t* first, std::uint8_t* second,
                 std::uint8_t* rows) {
    constexpr std::size_t halfBytes = 2 * bytes * squaresInGroup(bytes);
    const GroupRow row = groups;  // nobody else can write to it
    for (std::uint32_t i = row.firstHalf; i < row.lastHalf;) {
        std::uint32_t done = 2;
        if (i % 2 == 0 && i + 1 < row.lastHalf) [[likely]] {
            copyGroup<bytes, direction>(row, first, rows);
            if (second) copyGroup<bytes, direction>(row, second, rows + 4 * row.pitch);
        } else if constexpr (bytes < 8) {
            using Half = Vector<double, 16>;
            copyPieces<Half, bytes, direction>(row, first, rows, i % 2);
            if (second) {
                copyPieces<Half, bytes, direction>(row, second, rows + 4 * row.pitch, i % 2);
            }
            done = 1;
        }
        i += done;
        rows += done * halfBytes;
        if (i % 2) break;
        const std::int64_t step = row.steps[std::countr_zero(i / 2)];
        first += step;
        second += second ? step : 0;
    }
}

template <CopyDirection direction>
constexpr std::array<SquareCopier, 5> kOneWay{copySquares<1, direction>, copySquares<2, direction>,
                                              copySquares<4, direction>, copySquares<8, direction>,
                                              copySquares<16, direction>};
constexpr SquareCopiers kSquareCopiers{kOneWay<CopyDirection::read>, kOneWay<CopyDirection::write>};

}  // namespace
}  // namespace Zarn
