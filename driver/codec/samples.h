/// How samples get from pictures into rows (see lanes.h) and back, and how they lie in the raw
/// forms.
#pragma once

#include "driver/codec/bit_stream.h"
#include "driver/codec/coders.h"
#include "driver/codec/lanes.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

template <PixelFormat F>
class Samples {
    using L = Lanes<F>;
    using V = typename L::Values;
    static constexpr const FormatTraits& traits = L::traits;
    static constexpr std::size_t bytes = traits.bytes;

    /// Several channels may share a word as they are stored, of half the size of their lanes. Such
    /// words stand in registers with two positions each.
    static constexpr bool spreads = bytes != L::sampleBytes;
    using Words = Vector<typename Whole<bytes>::Element, sizeof(V)>;

    /// A run of eight samples may be shorter than a piece, which then has those of two subblocks.
    static constexpr unsigned samplesAtOnce = bytes == 1 ? 8 : 16 / bytes;
    static constexpr unsigned registersAtOnce = samplesAtOnce / (spreads ? 2 : 1);

public:
    static void gather(const std::uint8_t* const* pixels, const SampleOrder& order, V* row) {
        eachPart(order, [&](std::size_t offset, const std::uint8_t* position) {
            Words part[registersAtOnce];
            rowsOf<registersAtOnce, samplesAtOnce>(
                [&](unsigned i) {
                    if constexpr (bytes > 1) return load<Piece>(pixels[i] + offset);
                    return Piece{load<double>(pixels[2 * i] + offset),
                                 load<double>(pixels[2 * i + 1] + offset)};
                },
                part);
            for (const Words& words : part) {
                if constexpr (spreads) {
                    const Packed low = spread<0>(Packed(words)), high = spread<2>(Packed(words));
                    row[*position++] = V(shuffle<kLowHalves>(low, high));
                    row[*position++] = V(shuffle<kHighHalves>(low, high));
                } else {
                    row[*position++] = V(words);
                }
            }
        });
    }

    /// Nothing is written where `pixels` are null.
    static void scatter(const V* row, const SampleOrder& order, std::uint8_t* const* pixels) {
        eachPart(order, [&](std::size_t offset, const std::uint8_t* position) {
            Words part[registersAtOnce];
            for (Words& words : part) {
                if constexpr (spreads) {
                    const auto first = Packed(row[*position++]), second = Packed(row[*position++]);
                    words =
                        Words(merge(shuffle<kEvens>(first, second), shuffle<kOdds>(first, second)));
                } else {
                    words = Words(row[*position++]);
                }
            }
            piecesOf<registersAtOnce, samplesAtOnce>(part, [&](unsigned i, Piece piece) {
                if constexpr (bytes > 1) {
                    if (pixels[i]) put(pixels[i] + offset, piece);
                } else {
                    if (pixels[2 * i]) put(pixels[2 * i] + offset, piece[0]);
                    if (pixels[2 * i + 1]) put(pixels[2 * i + 1] + offset, piece[1]);
                }
            });
        });
    }

    /// Between a picture and memory in which the samples follow each other by position.
    static void copyFrom(const std::uint8_t* pixels, const SampleOrder& order, std::uint8_t* to) {
        for (const std::size_t offset : order.pair) {
            std::memcpy(to, pixels + offset, 2 * bytes);
            to += 2 * bytes;
        }
    }
    static void copyTo(std::uint8_t* pixels, const SampleOrder& order, const std::uint8_t* from) {
        for (const std::size_t offset : order.pair) {
            std::memcpy(pixels + offset, from, 2 * bytes);
            from += 2 * bytes;
        }
    }
    /// The bytes from 8 * `i` on of what `copyFrom` copies.
    static std::uint64_t word(const std::uint8_t* pixels, const SampleOrder& order, unsigned i) {
        if constexpr (bytes == 2) {
            return load<std::uint32_t>(pixels + order.pair[2 * i]) |
                   std::uint64_t{load<std::uint32_t>(pixels + order.pair[2 * i + 1])} << 32;
        } else {
            return load<std::uint64_t>(pixels + order.pair[4 * i / bytes] + 8 * i % (2 * bytes));
        }
    }
    static void fill(std::uint8_t* pixels, const SampleOrder& order, const std::uint8_t* sample) {
        std::uint8_t run[8 * bytes];
        for (unsigned i = 0; i < 8; ++i) std::memcpy(run + i * bytes, sample, bytes);
        for (const std::size_t offset : order.run) std::memcpy(pixels + offset, run, sizeof run);
    }

private:
    /// `move`(offset in the picture, positions) for the samples that are moved at once.
    template <class Move>
    INLINE static void eachPart(const SampleOrder& order, Move move) {
        for (unsigned r = 0; r < 4; ++r) {
#pragma GCC unroll 8
            for (unsigned i = 0; i < 8; i += samplesAtOnce) {
                move(order.run[r] + i * bytes, order.position + 8 * r + i);
            }
        }
    }

    // Two lanes have the size of a stored word.
    using Word = typename WholeNumber<spreads ? bytes : 1>::Unsigned;
    using Packed = Vector<Word, sizeof(V)>;

    /// The channels `first` and `first` + 1 in their lanes.
    template <unsigned first>
    static Packed spread(Packed words) {
        Packed lanes{};
        for (unsigned c = first; c < first + 2 && c < traits.channels; ++c) {
            lanes |= moved(words, toLane(c)) & inLane(c);
        }
        return lanes;
    }
    /// `low` has the lanes of the first two channels, `high` those of the others.
    static Packed merge(Packed low, Packed high) {
        Packed words{};
        for (unsigned c = 0; c < traits.channels; ++c) {
            words |= moved((c < 2 ? low : high) & inLane(c), -toLane(c));
        }
        return words;
    }
    static Packed moved(Packed words, int up) { return up < 0 ? words >> -up : words << up; }
    static constexpr int toLane(unsigned c) {
        return int((c % 2 + 1) * traits.lane) - traits.channel[c].bits - traits.channel[c].lo;
    }
    static constexpr Word inLane(unsigned c) {
        return Word(lowBits(traits.channel[c].bits)
                    << ((c % 2 + 1) * traits.lane - traits.channel[c].bits));
    }
};

/// Rows that turn into what bit streams take: words of one subblock with as many positions as they
/// hold, here called cells. The largest samples take two words. Cells stand where their rows did.
template <PixelFormat F>
struct Cells {
    using L = Lanes<F>;
    using V = typename L::Values;

    static constexpr std::size_t bytes = std::max<std::size_t>(L::sampleBytes, 8);
    static constexpr unsigned positions = bytes / L::sampleBytes;
    static constexpr unsigned count = kPositions / positions;
    /// From a cell to the next one of the same subblock.
    static constexpr std::size_t stride = L::columns * bytes;

    V row[kPositions];

    std::uint8_t* at(unsigned cell, unsigned column) {
        return reinterpret_cast<std::uint8_t*>(row) + cell * stride + column * bytes;
    }
    const std::uint8_t* at(unsigned cell, unsigned column) const {
        return reinterpret_cast<const std::uint8_t*>(row) + cell * stride + column * bytes;
    }

    void fromRows() {
        for (unsigned m = 0; m < kPositions; m += positions) toCell(row + m);
    }
    void toRows() {
        for (unsigned m = 0; positions > 1 && m < kPositions; m += positions) {
            const auto* const cells = reinterpret_cast<const std::uint8_t*>(row + m);
            Part part[positions];
            rowsOf<positions, positions>([&](unsigned i) { return load<Piece>(cells + 16 * i); },
                                         part);
            for (unsigned i = 0; i < positions; ++i) row[m + i] = V(part[i]);
        }
    }

    /// One cell of every subblock, all of whose positions are alike.
    struct Uniform {
        V row[positions];

        Uniform() = default;
        explicit Uniform(V value) {
            for (V& each : row) each = value;
            toCell(row);
        }
        std::uint64_t word(unsigned column, unsigned i) const {
            return load<std::uint64_t>(reinterpret_cast<const std::uint8_t*>(row) + column * bytes +
                                       8 * i);
        }
    };

private:
    using Part = Vector<typename Whole<L::sampleBytes>::Element, sizeof(V)>;

    static void toCell(V* row) {
        if constexpr (positions > 1) {
            Part part[positions];
            for (unsigned i = 0; i < positions; ++i) part[i] = Part(row[i]);
            auto* const cells = reinterpret_cast<std::uint8_t*>(row);
            piecesOf<positions, positions>(
                part, [&](unsigned i, Piece piece) { put(cells + 16 * i, piece); });
        }
    }
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
