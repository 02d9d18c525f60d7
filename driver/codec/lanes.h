/// Arithmetic on many channel values at once, in the compiler's own vectors.
///
/// A subblock coder works on up to `columns` subblocks side by side. Row m holds position m of all
/// of them, one lane for each (subblock, channel), the channels of a sample adjacent:
///
///     row 0:   R G B A | R G B A | R G B A | ...     position 0 of subblocks 0, 1, 2, ...
///     row 1:   R G B A | R G B A | R G B A | ...     position 1
///
/// so that a prediction is a difference of rows, and smallest and largest values are found without
/// looking across a row. Every channel stands in the highest bits of its lane. Lanes then overflow
/// exactly where the channel does, and no format needs arithmetic of its own.
///
/// This header, and those that include it, are compiled once for each instruction set. All of it
/// has internal linkage, for the linker must never merge two versions of a function.
#pragma once

#include <cstring>
#include <utility>

#include "driver/codec/pixel_format.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

// Exactly one register: compilers take wider vectors apart element by element.
#ifdef __AVX2__
constexpr std::size_t kRegisterBytes = 32;
#else
constexpr std::size_t kRegisterBytes = 16;
#endif

/// Whether a register's bytes can be put into any order in one step.
#if defined(__SSSE3__) || defined(__aarch64__)
constexpr bool kShufflesBytes = true;
#else
constexpr bool kShufflesBytes = false;
#endif

template <class Element, std::size_t bytes>
struct VectorOf {
    typedef Element Type __attribute__((vector_size(bytes)));
};
template <class Element, std::size_t bytes>
using Vector = typename VectorOf<Element, bytes>::Type;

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

    // Subblocks are kept in columns of words; a word is what the bit stream takes at a time.
    static constexpr std::size_t cellBytes = sampleBytes < 8 ? 8 : sampleBytes;
    static constexpr unsigned positionsPerCell = cellBytes / sampleBytes;
    static constexpr unsigned cells = kPositions / positionsPerCell;
    static constexpr unsigned columns = sampleBytes == 1 ? 16 : 8;

    static constexpr std::size_t vectorBytes =
        columns * sampleBytes < kRegisterBytes ? columns * sampleBytes : kRegisterBytes;
    static constexpr unsigned columnsPerVector = vectorBytes / sampleBytes;
    static constexpr unsigned vectors = columns / columnsPerVector;

    /// The columns of the subblocks. `separate` takes 16 bytes of each of two cells in turn; this
    /// order leaves the subblocks in the vectors as they are counted.
    static constexpr std::array<std::uint8_t, columns> column = [] {
        std::array<std::uint8_t, columns> column{};
        for (unsigned i = 0; i < columns; ++i) {
            const bool inTurn = vectorBytes == 32 && positionsPerCell == 2;
            column[i] = std::uint8_t(inTurn ? i % 2 + i / 2 % 2 * 4 + i / 4 * 2 : i);
        }
        return column;
    }();

    using Lane = typename WholeNumber<laneBytes>::Unsigned;
    using Values = Vector<Lane, vectorBytes>;
    using Signed = Vector<typename WholeNumber<laneBytes>::Signed, vectorBytes>;
};

template <class V>
constexpr std::size_t elements = sizeof(V) / sizeof(std::declval<V>()[0]);

template <class V>
inline V load(const void* from) {
    V value;
    std::memcpy(&value, from, sizeof value);
    return value;
}
template <class V>
inline void put(void* to, V value) {
    std::memcpy(to, &value, sizeof value);
}

/// A register from 16 bytes at `low` and, when it has more, 16 at `high`.
template <class V>
inline V loadHalves(const void* low, const void* high) {
    if constexpr (sizeof(V) == 16) {
        return load<V>(low);
    } else {
        using Half = Vector<double, 16>;
        return V(__builtin_shufflevector(load<Half>(low), load<Half>(high), 0, 1, 2, 3));
    }
}

#ifdef __AVX2__
constexpr bool kLooksUpBytes = true;

/// `table`[i] for each byte i of `index`, and 0 where that is negative; none is above 15.
template <class V>
inline V lookUp(const std::array<std::uint8_t, 16>& table, V index) {
    if constexpr (sizeof(V) == 16) {
        return V(__builtin_ia32_pshufb128(load<Vector<char, 16>>(&table), Vector<char, 16>(index)));
    } else {
        const auto both = loadHalves<Vector<char, 32>>(&table, &table);
        return V(__builtin_ia32_pshufb256(both, Vector<char, 32>(index)));
    }
}
#else
constexpr bool kLooksUpBytes = false;
template <class V>
V lookUp(const std::array<std::uint8_t, 16>& table, V index);
#endif

/// Shuffles whose pattern repeats every 16 bytes, as registers like it. `order(i, n)` names the
/// source of element i of n: 0 to n - 1 in `a`, from n on in `b`.
template <auto order, class V, std::size_t... i>
inline V shuffle(V a, V b, std::index_sequence<i...>) {
    constexpr std::size_t all = sizeof...(i), n = 16 / (sizeof(V) / all);
    return __builtin_shufflevector(
        a, b, (i / n * n + order(i % n, n) % n + (order(i % n, n) < n ? 0 : all))...);
}
template <auto order, class V>
inline V shuffle(V a, V b) {
    return shuffle<order>(a, b, std::make_index_sequence<elements<V>>{});
}

constexpr auto kEvens = [](std::size_t i, std::size_t) { return 2 * i; };
constexpr auto kOdds = [](std::size_t i, std::size_t) { return 2 * i + 1; };
constexpr auto kLowHalves = [](std::size_t i, std::size_t n) { return i / 2 + i % 2 * n; };
constexpr auto kHighHalves = [](std::size_t i, std::size_t n) { return (i + n) / 2 + i % 2 * n; };

/// Turns `n` vectors of cells into the rows of the cells' positions, and back.
template <unsigned n, class V>
inline void separate(V* parts) {
    if constexpr (n > 1) {
        V evens[n / 2], odds[n / 2];
        for (unsigned i = 0; i < n / 2; ++i) {
            evens[i] = shuffle<kEvens>(parts[2 * i], parts[2 * i + 1]);
            odds[i] = shuffle<kOdds>(parts[2 * i], parts[2 * i + 1]);
        }
        separate<n / 2>(evens);
        separate<n / 2>(odds);
        for (unsigned i = 0; i < n / 2; ++i) {
            parts[2 * i] = evens[i];
            parts[2 * i + 1] = odds[i];
        }
    }
}
template <unsigned n, class V>
inline void join(V* parts) {
    if constexpr (n > 1) {
        V evens[n / 2], odds[n / 2];
        for (unsigned i = 0; i < n / 2; ++i) {
            evens[i] = parts[2 * i];
            odds[i] = parts[2 * i + 1];
        }
        join<n / 2>(evens);
        join<n / 2>(odds);
        for (unsigned i = 0; i < n / 2; ++i) {
            parts[2 * i] = shuffle<kLowHalves>(evens[i], odds[i]);
            parts[2 * i + 1] = shuffle<kHighHalves>(evens[i], odds[i]);
        }
    }
}

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
