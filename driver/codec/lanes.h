/// How the channels of many samples stand in registers, so that arithmetic works on all at once.
///
/// A subblock coder works on as many subblocks side by side as a register holds samples. Row m
/// holds position m of all of them, one lane for each (subblock, channel), the channels of a sample
/// adjacent:
///
///     row 0:   R G B A | R G B A | R G B A | ...     position 0 of subblocks 0, 1, 2, ...
///     row 1:   R G B A | R G B A | R G B A | ...     position 1
///
/// so that a prediction is a difference of rows, and smallest and largest values are found without
/// looking across a row. Every channel stands in the highest bits of its lane. Lanes then overflow
/// exactly where the channel does, and no format needs arithmetic of its own.
///
/// Pictures and bit streams have it the other way round: samples of one subblock follow each other.
/// Both are read and written in pieces of 16 bytes, which `rowsOf` turns into rows and `piecesOf`
/// back.
#pragma once

#include <algorithm>
#include <bit>

#include "driver/codec/pixel_format.h"
#include "driver/common/vectors.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {  // compiled once for each instruction set, see vectors.h

/// Whether a register's bytes can be put into any order in one step.
#if defined(__SSSE3__) || defined(__aarch64__)
constexpr bool kShufflesBytes = true;
#else
constexpr bool kShufflesBytes = false;
#endif

template <std::size_t bytes>
struct WholeNumber;
template <>
struct WholeNumber<1> {
    using Unsigned = std::uint8_t;
    using Signed = std::int8_t;
};
template <>
struct WholeNumber<2> {
    using Unsigned = std::uint16_t;
    using Signed = std::int16_t;
};
template <>
struct WholeNumber<4> {
    using Unsigned = std::uint32_t;
    using Signed = std::int32_t;
};
template <>
struct WholeNumber<8> {
    using Unsigned = std::uint64_t;
    using Signed = std::int64_t;
};

/// An element as large as a sample, for shuffles. Registers shuffle floats best.
template <std::size_t bytes>
struct Whole {
    using Element = typename WholeNumber<bytes>::Unsigned;
};
template <>
struct Whole<4> {
    using Element = float;
};
template <>
struct Whole<8> {
    using Element = double;
};
template <>
struct Whole<16> {
    using Element = double;
};

/// How the channels of a format stand in lanes.
template <PixelFormat F>
struct Lanes {
    static constexpr const FormatTraits& traits = Traits<F>;
    static constexpr std::size_t laneBytes = traits.lane / 8;
    static constexpr unsigned channels = traits.channels == 3 ? 4 : traits.channels;
    static constexpr std::size_t sampleBytes = channels * laneBytes;
    static constexpr unsigned columns = kRegisterBytes / sampleBytes;  ///< subblocks in a row

    using Lane = typename WholeNumber<laneBytes>::Unsigned;
    using Values = Vector<Lane, kRegisterBytes>;
    using Signed = Vector<typename WholeNumber<laneBytes>::Signed, kRegisterBytes>;
};

#ifdef __AVX2__
constexpr bool kHasAvx2 = true;

/// `table`[i] for each byte i of `index`, and 0 where that is negative; none is above 15.
template <class V>
inline V lookUp(const std::array<std::uint8_t, 16>& table, V index) {
    const auto once = load<Vector<double, 16>>(&table);
    const auto both = __builtin_shufflevector(once, once, 0, 1, 0, 1);
    return V(__builtin_ia32_pshufb256(Vector<char, 32>(both), Vector<char, 32>(index)));
}
/// Each lane of 32 bits is shifted by a count of its own; by 32, it becomes 0.
template <class V>
inline V shiftLeft(V value, V count) {
    return V(__builtin_ia32_psllv8si(Vector<int, 32>(value), Vector<int, 32>(count)));
}
#else
constexpr bool kHasAvx2 = false;
template <class V>
V lookUp(const std::array<std::uint8_t, 16>& table, V index);
template <class V>
V shiftLeft(V value, V count);
#endif

/// Number the elements of `n` vectors, in each 16 bytes of them, by vector and then by place. A
/// turn makes the highest bit of every number the lowest: after enough of them, what told vectors
/// apart tells places apart.
template <unsigned turns, unsigned n, class V>
INLINE void turn(V* part) {
    if constexpr (turns > 0 && n > 1) {
        V turned[n];
        for (unsigned i = 0; i < n / 2; ++i) {
            turned[2 * i] = shuffle<kLowHalves>(part[i], part[i + n / 2]);
            turned[2 * i + 1] = shuffle<kHighHalves>(part[i], part[i + n / 2]);
        }
        turn<turns - 1, n>(turned);
        for (unsigned i = 0; i < n; ++i) part[i] = turned[i];
    }
}

using Piece = Vector<double, 16>;

/// `n` vectors with some positions of every subblock. `piece(i)` has these samples of one subblock,
/// or, where they are short, of the next ones too.
template <unsigned n, unsigned positions, class V, class PieceAt>
INLINE void rowsOf(PieceAt piece, V* row) {
    for (unsigned i = 0; i < n; ++i) {
        if constexpr (sizeof(V) == 16) {
            row[i] = V(piece(i));
        } else {
            row[i] = V(__builtin_shufflevector(piece(i), piece(n + i), 0, 1, 2, 3));
        }
    }
    turn<std::countr_zero(n * 16 / sizeof(row[0][0]) / positions), n>(row);
}
/// The way back. Rows are lost.
template <unsigned n, unsigned positions, class V, class PutPiece>
INLINE void piecesOf(V* row, PutPiece put) {
    turn<std::countr_zero(positions), n>(row);
    for (unsigned i = 0; i < n; ++i) {
        if constexpr (sizeof(V) == 16) {
            put(i, Piece(row[i]));
        } else {
            const auto both = Vector<double, 32>(row[i]);
            put(i, __builtin_shufflevector(both, both, 0, 1));
            put(n + i, __builtin_shufflevector(both, both, 2, 3));
        }
    }
}

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
