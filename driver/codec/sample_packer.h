/// Residuals between their lanes and a bit stream, on processors that cannot gather bits from all
/// over a word.
#pragma once

#include "driver/codec/predictor.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

#ifdef __BMI2__
constexpr bool kGathersBits = true;
#else
constexpr bool kGathersBits = false;
#endif

/// Moves the fields in the four lanes of a sample together, to its lowest bits, and back: those of
/// all samples in a row at once. No two lanes move equally far, and old processors cannot shift
/// each by a count of its own, but they multiply 16-bit numbers by powers of two.
///
/// Fields begin at the lowest bit of their channel, which stands in the highest or in the lowest
/// bits of its lane.
template <PixelFormat F, bool highest>
class SamplePacker {
    using L = Lanes<F>;
    using V = typename L::Values;
    using Pairs = Vector<std::uint16_t, kRegisterBytes>;    // of lanes
    using Samples = Vector<std::uint32_t, kRegisterBytes>;  // pairs of pairs

public:
    /// `mask` has the places of the fields.
    explicit SamplePacker(V mask) : _mask(mask) {
        _firstEnd = first(Pairs(mask)) + 1;
        _pairEnd = (Samples(pairsOf(Pairs(mask))) & 0xFFFF) + 1;
        // A pair may fill its 16 bits. The next one then stays, and its factor is 0.
        _factor = _pairEnd & 0xFFFF;
        _stays = Samples(_factor == 0) << 16 | 0xFFFF;
    }

    V pack(V lanes) const {
        const Samples pairs = Samples(pairsOf(Pairs(lanes & _mask)));
        return V((pairs & _stays) | Samples(Pairs(pairs >> 16) * Pairs(_factor)) |
                 Samples(upperProduct(Pairs(pairs), Pairs(_factor << 16))));
    }

    /// The way back for many rows. There may be other bits above those of the fields.
    void unpack(V* row, unsigned count) const {
        const Samples up = quotient(16, _pairEnd) << 16;  // 0 if the first pair is empty
        const Samples copied = Samples(up == 0) << 16;
        const Pairs second = Pairs(quotient(8, Samples(_firstEnd) & 0xFFFF) |
                                   quotient(8, Samples(_firstEnd) >> 16) << 16);
        const Pairs firstMask = Pairs(_mask) & 0xFF, secondMask = Pairs(_mask) & 0xFF00;
        for (unsigned i = 0; i < count; ++i) {
            const Samples sample = Samples(row[i]), above = sample << 16;
            const Pairs pairs = Pairs(sample) * Pairs(up | 1) |
                                upperProduct(Pairs(above), Pairs(up)) | Pairs(above & copied);
            row[i] = V((pairs & firstMask) | (pairs * second & secondMask));
        }
    }

private:
    /// One lane of each pair, from the highest 8 bits down to where its channel begins at bit 0.
    template <unsigned lane>
    static Pairs down(Pairs lanes) {
        constexpr auto factor = [](unsigned c) {
            return 1u << (highest ? L::traits.channel[c].bits : 8);
        };
        return upperProduct(lanes, Pairs(Samples{} + (factor(lane) | factor(lane + 2) << 16)));
    }
    static Pairs first(Pairs lanes) { return down<0>(lanes << 8); }
    Pairs pairsOf(Pairs lanes) const { return first(lanes) | down<1>(lanes) * _firstEnd; }

    /// 2^`exponent` / `power`, a power of two as well: floats only differ in their exponents.
    static Samples quotient(unsigned exponent, Samples power) {
        using Signed = Vector<std::int32_t, kRegisterBytes>;
        using Floats = Vector<float, kRegisterBytes>;
        const auto bits = Samples(__builtin_convertvector(Signed(power), Floats));
        return Samples(__builtin_convertvector(Floats(((254 + exponent) << 23) - bits), Signed));
    }

    V _mask;
    Pairs _firstEnd;          // 2^n for n bits in the first lane of a pair
    Samples _pairEnd;         // and in the first pair of a sample
    Samples _factor, _stays;  // for the second pair, and what of both is where it belongs
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
