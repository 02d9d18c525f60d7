/// How the samples of subblocks get from pictures into columns of cells (see lanes.h) and back.
#pragma once

#include "driver/codec/bit_stream.h"
#include "driver/codec/coders.h"
#include "driver/codec/lanes.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

/// The channels of up to `columns` subblocks, each in a column of its own, in position order.
template <PixelFormat F>
struct alignas(64) Cells {
    using L = Lanes<F>;
    using Part = Vector<typename Whole<L::sampleBytes>::Element, L::vectorBytes>;

    /// From a cell to the next one of the same subblock.
    static constexpr std::size_t stride = L::columns * L::cellBytes;
    std::uint8_t bytes[L::cells * stride];

    std::uint8_t* at(unsigned cell, unsigned subblock) {
        return bytes + cell * stride + L::column[subblock] * L::cellBytes;
    }
    const std::uint8_t* at(unsigned cell, unsigned subblock) const {
        return bytes + cell * stride + L::column[subblock] * L::cellBytes;
    }
    std::uint8_t* sample(unsigned position, unsigned column) {
        return at(position / L::positionsPerCell, column) +
               position % L::positionsPerCell * L::sampleBytes;
    }

    /// Formats with several channels in a word have them spread over lanes.
    static constexpr bool spreads = L::traits.bytes != L::sampleBytes;
    static constexpr WordFields kSpread{[] {
        std::uint64_t mask = 0;
        for (unsigned c = 0; spreads && c < L::traits.channels; ++c) {
            mask |= lowBits(L::traits.channel[c].bits)
                    << ((c + 1) * L::traits.lane - L::traits.channel[c].bits);
        }
        return mask;
    }()};

    void gather(unsigned column, const std::uint8_t* pixels, const PairOffsets& offsets) {
        constexpr std::size_t pair = 2 * L::traits.bytes;
        for (unsigned i = 0; i < kPositions / 2; ++i) {
            const std::uint8_t* from = pixels + offsets[i];
            if constexpr (spreads) {
                for (unsigned s = 0; s < 2; ++s) {
                    std::uint64_t word = 0;
                    std::memcpy(&word, from + s * (pair / 2), pair / 2);
                    word = kSpread.deposit(word);
                    std::memcpy(sample(2 * i + s, column), &word, L::sampleBytes);
                }
            } else if constexpr (pair <= L::cellBytes) {
                std::memcpy(sample(2 * i, column), from, pair);
            } else {
                std::memcpy(sample(2 * i, column), from, pair / 2);
                std::memcpy(sample(2 * i + 1, column), from + pair / 2, pair / 2);
            }
        }
    }

    void scatter(unsigned column, std::uint8_t* pixels, const PairOffsets& offsets) {
        constexpr std::size_t pair = 2 * L::traits.bytes;
        for (unsigned i = 0; i < kPositions / 2; ++i) {
            std::uint8_t* to = pixels + offsets[i];
            if constexpr (spreads) {
                for (unsigned s = 0; s < 2; ++s) {
                    std::uint64_t word = 0;
                    std::memcpy(&word, sample(2 * i + s, column), L::sampleBytes);
                    word = kSpread.extract(word);
                    std::memcpy(to + s * (pair / 2), &word, pair / 2);
                }
            } else if constexpr (pair <= L::cellBytes) {
                std::memcpy(to, sample(2 * i, column), pair);
            } else {
                std::memcpy(to, sample(2 * i, column), pair / 2);
                std::memcpy(to + pair / 2, sample(2 * i + 1, column), pair / 2);
            }
        }
    }

    /// The same for all columns at once, 16 bytes in a step: two cells whose pixels are neighbours.
    static constexpr bool movesTogether = !spreads && L::cellBytes == 8 && L::traits.bytes >= 4;

    void gatherAll(const SubblockToEncode* subblocks, const PairOffsets& offsets) {
        constexpr std::size_t cellsPerPair = L::traits.bytes / 4;
        // With one sample of 4 bytes, the pixels to the right are in the cell after the next.
        const unsigned apart = cellsPerPair == 2 || offsets[1] == 8 ? 1 : 2;
        for (unsigned i = 0; i < L::cells / 2; ++i) {
            const unsigned cell = apart == 1 ? 2 * i : i / 2 * 4 + i % 2;
            const std::size_t offset = offsets[cell / cellsPerPair];
            std::uint8_t *one = bytes + cell * stride, *other = one + apart * stride;
            for (unsigned column = 0; column < L::columns; column += kWords) {
                const auto from = [&](unsigned word) {
                    return subblocks[L::column[column + word]].pixels + offset;
                };
                const Words even = loadHalves<Words>(from(0), from(kWords - 2));
                const Words odd = loadHalves<Words>(from(1), from(kWords - 1));
                put(one + 8 * column, shuffle<kLowHalves>(even, odd));
                put(other + 8 * column, shuffle<kHighHalves>(even, odd));
            }
        }
    }

    /// From the rows of vector `v`. A square of them, as many as 16 bytes hold samples, turns into
    /// 16 bytes of picture for every subblock.
    template <class V>
    static void scatterRows(unsigned v, const V* row, const SubblockToDecode* subblocks,
                            const PairOffsets& offsets) {
        constexpr unsigned side = 16 / L::sampleBytes;
        subblocks += v * L::columnsPerVector;
        const auto write = [&](auto apart) {
#pragma GCC unroll 16
            for (unsigned i = 0; i < kPositions / side; ++i) {
                const unsigned pair = apart == 1 ? i * side / 2 : i / 2 * 4 + i % 2;
                const std::size_t offset = offsets[pair];
                Part part[side];
                for (unsigned s = 0; s < side; ++s) {
                    part[s] = Part(row[2 * (pair + s / 2 * apart) + s % 2]);
                }
                join<side>(part);
                for (unsigned s = 0; s < side; ++s) {
                    const auto pixels = Vector<double, sizeof(Part)>(part[s]);
                    std::memcpy(subblocks[s].pixels + offset, &pixels, 16);
                    if constexpr (sizeof(Part) == 32) {
                        put(subblocks[side + s].pixels + offset,
                            __builtin_shufflevector(pixels, pixels, 2, 3));
                    }
                }
            }
        };
        // With one sample of 4 bytes, the pixels to the right are in the pair after the next.
        if (side == 2 || offsets[1] == 8) {
            write(std::integral_constant<unsigned, 1>{});
        } else {
            write(std::integral_constant<unsigned, 2>{});
        }
    }

    /// The rows of the columns that share vector `v`; columns stand in them as `Lanes` says.
    template <class V>
    void toRows(unsigned v, V* row) const {
        for (unsigned cell = 0; cell < L::cells; ++cell) {
            const std::uint8_t* from =
                bytes + cell * stride + v * sizeof(Part) * L::positionsPerCell;
            Part part[L::positionsPerCell];
            for (Part& each : part) {
                each = load<Part>(from);
                from += sizeof each;
            }
            separate<L::positionsPerCell>(part);
            for (const Part& each : part) *row++ = V(each);
        }
    }
    template <class V>
    void fromRows(unsigned v, const V* row) {
        for (unsigned cell = 0; cell < L::cells; ++cell) {
            Part part[L::positionsPerCell];
            for (Part& each : part) each = Part(*row++);
            putCells(bytes + cell * stride, v, part);
        }
    }

    /// One cell of every subblock, all of whose positions are alike.
    struct Uniform {
        std::uint8_t bytes[stride];

        template <class V>
        void fromRow(unsigned v, V row) {
            Part part[L::positionsPerCell];
            for (Part& each : part) each = Part(row);
            putCells(bytes, v, part);
        }
        std::uint64_t word(unsigned subblock, unsigned i) const {
            return load<std::uint64_t>(bytes + L::column[subblock] * L::cellBytes + 8 * i);
        }
    };

private:
    static constexpr unsigned kWords = kRegisterBytes / 8;
    using Words = Vector<double, kRegisterBytes>;

    static void putCells(std::uint8_t* cells, unsigned v, Part* part) {
        join<L::positionsPerCell>(part);
        for (unsigned i = 0; i < L::positionsPerCell; ++i) {
            put(cells + (v * L::positionsPerCell + i) * sizeof(Part), part[i]);
        }
    }
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
