/// The coded form of one subblock, field by field: how what stands in its lanes gets into a bit
/// stream and out of it. Which fields there are is a matter of plans.
#pragma once

#include "driver/codec/predictor.h"
#include "driver/codec/sample_packer.h"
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
    static constexpr unsigned words = Cells<F>::bytes / 8;
    static constexpr std::size_t wordBytes = L::sampleBytes / words;

    static constexpr unsigned cellsPerRegion = Cells<F>::count / 4;
    /// Most residuals are so short that a word holds those of half a region.
    static constexpr unsigned cellsPerHalf = Cells<F>::positions > 1 ? cellsPerRegion / 2 : 0;

public:
    /// So many bytes behind a stream may become 0.
    static constexpr std::size_t kWrittenBehind = (cellsPerHalf ? 2 : 1) * sizeof(std::uint64_t);

    /// One field for each channel, of a sample or of all those in a cell.
    template <unsigned samples>
    using FieldsOf = std::array<LaneFields<traits.lane, L::channels / words, samples>, words>;
    using Fields = FieldsOf<1>;
    using CellFields = FieldsOf<Cells<F>::positions>;
    /// Residuals of four short lanes are packed sample by sample before they get into a stream.
    static constexpr bool packs = !kGathersBits && traits.lane == 8 && L::channels == 4;
    using ResidualFields =
        std::conditional_t<packs, std::array<SampleFields<32, Cells<F>::positions>, 1>, CellFields>;
    /// The places of the residuals in every cell of a region.
    using RegionMasks = std::array<typename Cells<F>::Uniform, 4>;

private:
    /// `bitsOf`(channel) are the bits of its lane that belong to the field.
    template <unsigned samples = 1, class Of>
    static constexpr FieldsOf<samples> everyChannel(Of bitsOf) {
        std::array<std::uint64_t, words> mask{};
        for (unsigned s = 0; s < samples; ++s) {
            for (unsigned c = 0; c < traits.channels; ++c) {
                const unsigned at = (s * L::channels + c) * traits.lane;
                mask[at / 64] |= bitsOf(c) << at % 64;
            }
        }
        return fieldsIn<samples>([&](unsigned i) { return mask[i]; });
    }
    template <unsigned samples, class Of>
    static constexpr FieldsOf<samples> fieldsIn(Of mask) {
        FieldsOf<samples> fields;
        for (unsigned i = 0; i < words; ++i)
            fields[i] = typename FieldsOf<samples>::value_type(mask(i));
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
    static constexpr CellFields kCell = everyChannel<Cells<F>::positions>(channelBits);

    /// The encoder's masks are those of channels in the highest bits of their lanes.
    template <bool highest>
    static RegionMasks masksOf(const Plan<F>& plan) {
        using Mask = typename Cells<F>::Uniform;
        const auto packed = [](const V& mask) {
            if constexpr (packs) return SamplePacker<F, highest>(mask).pack(mask);
            return mask;
        };
        return {Mask(packed(plan.regionMask[0])), Mask(packed(plan.regionMask[1])),
                Mask(packed(plan.regionMask[2])), Mask(packed(plan.regionMask[3]))};
    }
    /// Residuals as they stand in lanes become what streams take, and back.
    static void pack(const Plan<F>& plan, V* residual) {
        if constexpr (packs) {
            for (unsigned r = 0; r < 4; ++r) {
                const SamplePacker<F, true> packer(plan.regionMask[r]);
                for (unsigned m = 8 * r; m < 8 * r + 8; ++m) residual[m] = packer.pack(residual[m]);
            }
        }
    }
    static void unpack(const Plan<F>& plan, V* residual) {
        if constexpr (packs) {
            for (unsigned r = 0; r < 4; ++r) {
                SamplePacker<F, false>(plan.regionMask[r]).unpack(residual + 8 * r, 8);
            }
        }
    }

    /// The lanes of the subblock in `column`.
    static std::uint8_t* lanes(V& values, unsigned column) {
        return reinterpret_cast<std::uint8_t*>(&values) + column * L::sampleBytes;
    }
    static const std::uint8_t* lanes(const V& values, unsigned column) {
        return reinterpret_cast<const std::uint8_t*>(&values) + column * L::sampleBytes;
    }
    static Lane lane(const V& values, unsigned column, unsigned channel) {
        return load<Lane>(lanes(values, column) + channel * sizeof(Lane));
    }
    static bool isZero(const V& values, unsigned column) {
        std::uint64_t all = 0;
        for (unsigned i = 0; i < words; ++i) all |= word(lanes(values, column), i);
        return all == 0;
    }
    /// Four for each channel whose mode says so.
    static Fields reductions(const V& mode, unsigned column) {
        constexpr std::uint64_t each = traits.lane == 8    ? 0x0101010101010101
                                       : traits.lane == 16 ? 0x0001000100010001
                                                           : 0x0000000100000001;
        return fieldsIn<1>([&](unsigned i) {
            const std::uint64_t present = word(lanes(mode, column), i) / hasReductions & each;
            return present * lowBits(4 * traits.reductionBits);
        });
    }
    static Fields fieldsOf(const V& mask, unsigned column) {
        return fieldsIn<1>([&](unsigned i) { return word(lanes(mask, column), i); });
    }
    static ResidualFields fieldsOf(const typename Cells<F>::Uniform& masks, unsigned column) {
        if constexpr (packs) {
            const std::uint64_t sample = masks.word(column, 0) & lowBits(32);
            return {typename ResidualFields::value_type(unsigned(std::countr_one(sample)))};
        } else {
            return fieldsIn<Cells<F>::positions>([&](unsigned i) { return masks.word(column, i); });
        }
    }

    INLINE static void put(BitWriter& stream, const std::uint8_t* sample, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            stream.template append<8 * wordBytes>(fields[i].extract(word(sample, i)),
                                                  fields[i].bits());
        }
    }
    /// `known` are bits of the first word that do not come from the stream.
    INLINE static void take(BitReader& stream, std::uint8_t* sample, const Fields& fields,
                            std::uint64_t known = 0) {
        for (unsigned i = 0; i < words; ++i) {
            const std::uint64_t word =
                fields[i].deposit(stream.template read<8 * wordBytes>(fields[i].bits())) |
                (i ? 0 : known);
            std::memcpy(sample + i * wordBytes, &word, wordBytes);
        }
    }
    INLINE static void putCell(BitWriter& stream, const std::uint8_t* cell,
                               const CellFields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            stream.append(fields[i].extract(load<std::uint64_t>(cell + 8 * i)), fields[i].bits());
        }
    }
    template <class Fields>
    INLINE static void takeCell(BitReader& stream, std::uint8_t* cell, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            Zarn::put(cell + 8 * i, fields[i].deposit(stream.read(fields[i].bits())));
        }
    }

    /// The residuals of all positions but the first, which has none.
    INLINE static void putResiduals(BitWriter& stream, const Cells<F>& residuals, unsigned column,
                                    const RegionMasks& masks) {
        putRegion<true>(stream, residuals, column, 0, fieldsOf(masks[0], column));
        for (unsigned r = 1; r < 4; ++r) {
            putRegion<false>(stream, residuals, column, r, fieldsOf(masks[r], column));
        }
    }
    /// Returns where the stream ends, in bits.
    INLINE static unsigned takeResiduals(const BitReader& stream, Cells<F>& residuals,
                                         unsigned column, const RegionMasks& masks) {
        // Eight positions of n bits take n bytes: every region begins at the same bit of a byte.
        // Position 0 has no residual; what its place takes are bits before the first one.
        ResidualFields fields = fieldsOf(masks[0], column);
        const unsigned begin = stream.position() - bitsOfPosition(fields);
        const std::uint8_t* from = stream.from() + begin / 8;
        std::uint8_t* cell = residuals.at(0, column);
#pragma GCC unroll 4
        for (unsigned r = 0; r < 4; ++r) {
            if (r) fields = fieldsOf(masks[r], column);
            takeRegion(from, begin % 8, fields, cell);
            from += bitsOfPosition(fields);
            cell += cellsPerRegion * Cells<F>::stride;
        }
        return 8 * unsigned(from - stream.from()) + begin % 8;
    }
    /// The same without taking them.
    static unsigned endOfResiduals(const BitReader& stream, unsigned column,
                                   const RegionMasks& masks) {
        unsigned end = stream.position() - bitsOfPosition(fieldsOf(masks[0], column));
        for (const auto& mask : masks) end += 8 * bitsOfPosition(fieldsOf(mask, column));
        return end;
    }

private:
    static std::uint64_t word(const std::uint8_t* sample, unsigned i) {
        std::uint64_t word = 0;
        std::memcpy(&word, sample + i * wordBytes, wordBytes);
        return word;
    }

    /// Position 0 takes no bits: those of its cell are skipped, or the cell is if it has no other.
    template <bool hasPosition0>
    static constexpr unsigned firstCell = hasPosition0&& Cells<F>::positions == 1 ? 1 : 0;

    static bool fitsHalves(unsigned bits) {
        return cellsPerHalf && cellsPerHalf * bits <= kBitsAtOnce;
    }

    template <bool hasPosition0>
    INLINE static void putRegion(BitWriter& stream, const Cells<F>& residuals, unsigned column,
                                 unsigned region, const ResidualFields& fields) {
        auto* const first = residuals.at(region * cellsPerRegion, column);
        const unsigned bits = fields[0].bits();
        unsigned skipped = hasPosition0 ? bits / Cells<F>::positions : 0;
        const auto extract = [&](unsigned cell) {
            return fields[0].extract(load<std::uint64_t>(first + cell * Cells<F>::stride));
        };
        if (fitsHalves(bits)) [[likely]] {
            std::uint64_t low = 0, high = 0;
            for (unsigned i = 0; i < cellsPerHalf; ++i) {
                low |= extract(i) << i * bits;
                high |= extract(cellsPerHalf + i) << i * bits;
            }
            stream.append(low >> skipped, cellsPerHalf * bits - skipped, high, cellsPerHalf * bits);
            return;
        }
        for (unsigned cell = firstCell<hasPosition0>; cell < cellsPerRegion; ++cell) {
            if constexpr (Cells<F>::positions > 1) {
                stream.append(extract(cell) >> skipped, bits - skipped);
                skipped = 0;
            } else {
                putCell(stream, first + cell * Cells<F>::stride, fields);
            }
        }
    }
    static unsigned bitsOfPosition(const ResidualFields& cell) {
        unsigned bits = 0;
        for (const auto& word : cell) bits += word.bits();
        return bits / Cells<F>::positions;
    }
    INLINE static void takeRegion(const std::uint8_t* from, unsigned firstBit,
                                  const ResidualFields& fields, std::uint8_t* cell) {
        constexpr std::size_t stride = Cells<F>::stride;
        const unsigned bits = fields[0].bits();
        if (fitsHalves(bits)) [[likely]] {
            const std::uint64_t low = BitReader(from, firstBit).ahead();
            const std::uint64_t high = BitReader(from, firstBit + cellsPerHalf * bits).ahead();
            for (unsigned i = 0; i < cellsPerHalf; ++i) {
                Zarn::put(cell + i * stride, fields[0].deposit(low >> i * bits));
                Zarn::put(cell + (cellsPerHalf + i) * stride, fields[0].deposit(high >> i * bits));
            }
            return;
        }
        BitReader stream(from, firstBit);
        for (unsigned i = 0; i < cellsPerRegion; ++i, cell += Cells<F>::stride) {
            takeCell(stream, cell, fields);
        }
    }
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
