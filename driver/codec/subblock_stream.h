/// The coded form of one subblock, field by field: how what stands in its lanes gets into a bit
/// stream and out of it. Which fields there are is a matter of plans.
#pragma once

#include "driver/codec/predictor.h"
#include "driver/codec/samples.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

template <PixelFormat F>
class SubblockStream {
    using L = Lanes<F>;
    using V = typename L::Values;
    using Lane = typename L::Lane;
    static constexpr const FormatTraits& traits = L::traits;

    // The lanes of a sample fill a word at the most, but for the largest samples, which take two.
    static constexpr unsigned words = L::cellBytes / 8;
    static constexpr std::size_t wordBytes = L::sampleBytes / words;

public:
    /// One field for each channel of a sample.
    using Fields = std::array<WordFields, words>;

private:
    /// `bitsOf`(channel) are the bits of its lane that belong to the field.
    template <class Of>
    static constexpr Fields everyChannel(Of bitsOf, unsigned samples = 1) {
        std::array<std::uint64_t, words> mask{};
        for (unsigned s = 0; s < samples; ++s) {
            for (unsigned c = 0; c < traits.channels; ++c) {
                const unsigned at = (s * L::channels + c) * traits.lane;
                mask[at / 64] |= bitsOf(c) << at % 64;
            }
        }
        Fields fields;
        for (unsigned i = 0; i < words; ++i) fields[i] = WordFields(mask[i]);
        return fields;
    }
    static constexpr std::uint64_t modeBits(unsigned c) {
        return lowBits(traits.channel[c].modeBits) & ~lowBits(c ? 0 : traits.headerModeBits);
    }
    static constexpr std::uint64_t widthBits(unsigned c) {
        return lowBits(traits.channel[c].widthBits);
    }
    static constexpr std::uint64_t channelBits(unsigned c) {
        return lowBits(traits.channel[c].bits) << (traits.lane - traits.channel[c].bits);
    }

public:
    static constexpr Fields kModes = everyChannel(modeBits);
    static constexpr Fields kWidths = everyChannel(widthBits);
    static constexpr Fields kSample = everyChannel(channelBits);
    static constexpr Fields kCell = everyChannel(channelBits, L::positionsPerCell);

    /// The lanes of the subblock in `column`.
    static std::uint8_t* lanes(V& values, unsigned column) {
        return reinterpret_cast<std::uint8_t*>(&values) + L::slot(column) * L::sampleBytes;
    }
    static const std::uint8_t* lanes(const V& values, unsigned column) {
        return reinterpret_cast<const std::uint8_t*>(&values) + L::slot(column) * L::sampleBytes;
    }
    static Lane lane(const V& values, unsigned column, unsigned channel) {
        return load<Lane>(lanes(values, column) + channel * sizeof(Lane));
    }
    static Fields fieldsOf(const V& mask, unsigned column) {
        Fields fields;
        for (unsigned i = 0; i < words; ++i) fields[i] = WordFields(word(lanes(mask, column), i));
        return fields;
    }

    INLINE static void put(BitWriter& stream, const std::uint8_t* sample, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            stream.append(fields[i].extract(word(sample, i)), fields[i].bits());
        }
    }
    INLINE static void take(BitReader& stream, std::uint8_t* sample, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            const std::uint64_t word = fields[i].deposit(stream.read(fields[i].bits()));
            std::memcpy(sample + i * wordBytes, &word, wordBytes);
        }
    }
    INLINE static void putCell(BitWriter& stream, const std::uint8_t* cell, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            stream.append(fields[i].extract(load<std::uint64_t>(cell + 8 * i)), fields[i].bits());
        }
    }
    INLINE static void takeCell(BitReader& stream, std::uint8_t* cell, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            HalvaneCompressionGen2::put(cell + 8 * i,
                                        fields[i].deposit(stream.read(fields[i].bits())));
        }
    }

    /// The residuals of a region. Most are so short that two cells can be moved in one step.
    INLINE static void putResiduals(BitWriter& stream, const Cells<F>& residuals, unsigned column,
                                    const V& mask, unsigned region) {
        const Region cells(mask, column, region);
        unsigned cell = cells.first, skipped = cells.skipped;
        if constexpr (words == 1) {
            const auto extract = [&](unsigned cell) {
                return cells.fields[0].extract(load<std::uint64_t>(residuals.bytes[cell][column]));
            };
            const unsigned bits = cells.fields[0].bits();
            for (; 2 * bits <= kBitsAtOnce && cell + 1 < cells.end; cell += 2) {
                const std::uint64_t both = extract(cell) | extract(cell + 1) << bits;
                stream.append(both >> skipped, 2 * bits - skipped);
                skipped = 0;
            }
            for (; cell < cells.end; ++cell) {
                stream.append(extract(cell) >> skipped, bits - skipped);
                skipped = 0;
            }
        } else {
            for (; cell < cells.end; ++cell) {
                putCell(stream, residuals.bytes[cell][column], cells.fields);
            }
        }
    }
    INLINE static void takeResiduals(BitReader& stream, Cells<F>& residuals, unsigned column,
                                     const V& mask, unsigned region) {
        const Region cells(mask, column, region);
        unsigned cell = cells.first, skipped = cells.skipped;
        if constexpr (words == 1) {
            const auto deposit = [&](unsigned cell, std::uint64_t bits) {
                HalvaneCompressionGen2::put(residuals.bytes[cell][column],
                                            cells.fields[0].deposit(bits));
            };
            const unsigned bits = cells.fields[0].bits();
            for (; 2 * bits <= kBitsAtOnce && cell + 1 < cells.end; cell += 2) {
                const std::uint64_t both = stream.ahead() << skipped;
                deposit(cell, both);
                deposit(cell + 1, both >> bits);
                stream.skip(2 * bits - skipped);
                skipped = 0;
            }
            for (; cell < cells.end; ++cell) {
                deposit(cell, stream.read(bits - skipped) << skipped);
                skipped = 0;
            }
        } else {
            for (; cell < cells.end; ++cell) {
                takeCell(stream, residuals.bytes[cell][column], cells.fields);
            }
        }
    }

private:
    static std::uint64_t word(const std::uint8_t* sample, unsigned i) {
        std::uint64_t word = 0;
        std::memcpy(&word, sample + i * wordBytes, wordBytes);
        return word;
    }

    /// The cells of a region and the fields in each of them. Position 0 has no residual: its bits
    /// are skipped, or its cell is when it has one of its own.
    struct Region {
        Fields fields;
        unsigned first, end, skipped = 0;

        Region(const V& mask, unsigned column, unsigned region)
            : first(region * L::cells / 4), end(first + L::cells / 4) {
            for (unsigned i = 0; i < words; ++i) {
                std::uint64_t all = word(lanes(mask, column), i);
                for (std::size_t bytes = L::sampleBytes; bytes < 8; bytes *= 2) {
                    all |= all << 8 * bytes;
                }
                fields[i] = WordFields(all);
            }
            if (region != 0) return;
            if constexpr (L::positionsPerCell == 1) {
                ++first;
            } else {
                skipped = fields[0].bits() / L::positionsPerCell;
            }
        }
    };
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
