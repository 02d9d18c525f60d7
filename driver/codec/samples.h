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

    // Rows of samples as they are stored. Those that keep several channels in a word are shorter
    // than their lanes, and may fill only half a register.
    static constexpr bool spreads = bytes != L::sampleBytes;
    static constexpr std::size_t rowBytes = std::max<std::size_t>(L::columns * bytes, 16);
    using Stored = Vector<typename Whole<bytes>::Element, rowBytes>;

    /// A run of eight samples may be shorter than a piece, which then has those of two subblocks.
    static constexpr unsigned samplesAtOnce = bytes == 1 ? 8 : 16 / bytes;
    static constexpr unsigned columnsOfPiece = bytes == 1 ? 2 : 1;

public:
    /// The subblocks of a row. More of them than there are columns may be touched.
    static constexpr unsigned most = rowBytes / bytes;

    static void gather(const std::uint8_t* const* pixels, const SampleOrder& order, V* row) {
        eachPart(order, [&](std::size_t offset, const std::uint8_t* position) {
            Stored part[samplesAtOnce];
            rowsOf<samplesAtOnce>(
                [&](unsigned p) {
                    if constexpr (columnsOfPiece == 1) return load<Piece>(pixels[p] + offset);
                    return Piece{load<double>(pixels[2 * p] + offset),
                                 load<double>(pixels[2 * p + 1] + offset)};
                },
                part);
            for (unsigned i = 0; i < samplesAtOnce; ++i) row[position[i]] = spread(part[i]);
        });
    }

    /// Nothing is written where `pixels` are null.
    static void scatter(const V* row, const SampleOrder& order, std::uint8_t* const* pixels) {
        eachPart(order, [&](std::size_t offset, const std::uint8_t* position) {
            Stored part[samplesAtOnce];
            for (unsigned i = 0; i < samplesAtOnce; ++i) part[i] = merge(row[position[i]]);
            piecesOf<samplesAtOnce>(part, [&](unsigned p, Piece piece) {
                if constexpr (columnsOfPiece == 1) {
                    if (pixels[p]) put(pixels[p] + offset, piece);
                } else {
                    if (pixels[2 * p]) put(pixels[2 * p] + offset, piece[0]);
                    if (pixels[2 * p + 1]) put(pixels[2 * p + 1] + offset, piece[1]);
                }
            });
        });
    }

    /// Between a picture and memory in which the samples follow each other by position.
    static void copyFrom(const std::uint8_t* pixels, const SampleOrder& order, std::uint8_t* to) {
        eachPair(order, [&](std::size_t offset, std::size_t place) {
            std::memcpy(to + place, pixels + offset, 2 * bytes);
        });
    }
    static void copyTo(std::uint8_t* pixels, const SampleOrder& order, const std::uint8_t* from) {
        eachPair(order, [&](std::size_t offset, std::size_t place) {
            std::memcpy(pixels + offset, from + place, 2 * bytes);
        });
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

    /// In every sample count, an even position and the next one are neighbours in the picture.
    template <class Copy>
    static void eachPair(const SampleOrder& order, Copy copy) {
        for (unsigned i = 0; i < kPositions; i += 2) {
            copy(order.offset(i, bytes), order.position[i] * bytes);
        }
    }

    using WideWord = typename WholeNumber<spreads ? L::sampleBytes : 1>::Unsigned;
    using Wide = Vector<WideWord, sizeof(V)>;
    using Narrow = Vector<typename WholeNumber<spreads ? bytes : 1>::Unsigned, rowBytes>;

    static V spread(Stored stored) {
        if constexpr (!spreads) {
            return V(stored);
        } else {
            Wide words, lanes{};
            if constexpr (sizeof(Wide) == sizeof(Narrow)) {
                words = Wide(shuffle<kLowHalves>(Narrow(stored), Narrow{}));
            } else {
                words = __builtin_convertvector(Narrow(stored), Wide);
            }
            for (unsigned c = 0; c < traits.channels; ++c) {
                lanes |= words << toLane(c) & inLane(c);
            }
            return V(lanes);
        }
    }
    static Stored merge(V row) {
        if constexpr (!spreads) {
            return Stored(row);
        } else {
            Wide words{};
            for (unsigned c = 0; c < traits.channels; ++c) {
                words |= (Wide(row) & inLane(c)) >> toLane(c);
            }
            if constexpr (sizeof(Wide) == sizeof(Narrow)) {
                return Stored(shuffle<kEvens>(Narrow(words), Narrow{}));
            } else {
                return Stored(__builtin_convertvector(words, Narrow));
            }
        }
    }
    static constexpr unsigned toLane(unsigned c) {
        return (c + 1) * traits.lane - traits.channel[c].bits - traits.channel[c].lo;
    }
    static constexpr WideWord inLane(unsigned c) {
        return WideWord(lowBits(traits.channel[c].bits)
                        << ((c + 1) * traits.lane - traits.channel[c].bits));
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
            rowsOf<positions>([&](unsigned i) { return load<Piece>(cells + 16 * i); }, part);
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
            piecesOf<positions>(part, [&](unsigned i, Piece piece) { put(cells + 16 * i, piece); });
        }
    }
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
