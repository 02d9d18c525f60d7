/// How the channels of subblocks are predicted: what the planner of the encoder and the rebuilder
/// of the decoder share. All of it works on rows (see lanes.h), for all lanes at once, and knows
/// neither the bits of a stream nor where samples come from.
#pragma once

#include "driver/codec/lanes.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

// A channel's mode is its type of prediction and flags.
enum Prediction : unsigned { firstSample, tree, plane, flat };
enum ModeFlag : unsigned { hasReductions = 4, hasOffset = 8, crossChannel = 16 };

struct PositionTable {
    std::uint8_t parent[kPositions], x[kPositions], y[kPositions];
};
constexpr PositionTable kPosition = [] {
    PositionTable table{};
    for (unsigned m = 0; m < kPositions; ++m) {
        table.parent[m] = std::uint8_t(Position::getNeighbor(m));
        table.x[m] = Position::onGrid(m).x;
        table.y[m] = Position::onGrid(m).y;
    }
    return table;
}();
constexpr unsigned kRoot = 7;  // of the tree

/// Parents stand before their children.
constexpr std::uint8_t kTreeOrder[kPositions] = {7,  6,  5,  4,  3,  2,  1,  0,  12, 13, 14,
                                                 15, 11, 10, 9,  8,  16, 17, 18, 19, 20, 21,
                                                 22, 23, 24, 25, 26, 27, 28, 29, 30, 31};

/// How each channel of the subblocks is coded. Values that are measured like a channel stand in the
/// highest bits of their lane, as channels do; masks are the places of fields in a lane.
template <PixelFormat F>
struct Plan {
    using V = typename Lanes<F>::Values;
    V mode, base;
    V width, widthField;
    V reductions;  // of the four regions, region 0 lowest
    V offset, offsetMask;
    V gradientX, gradientY;  // of planes, else 0
    V regionMask[4];         // of the residuals
    V cost;                  // for the encoder: bits of all but mode, width and base
    V impossible;            // for the decoder: not 0 where a region would be narrower than 0
    bool hasPlanes;
};

/// Arithmetic on lanes that hold channels of a format.
template <PixelFormat F>
struct ChannelMath {
    using L = Lanes<F>;
    using V = typename L::Values;
    using S = typename L::Signed;
    using Lane = typename L::Lane;
    static constexpr const FormatTraits& traits = L::traits;
    static constexpr unsigned laneBits = traits.lane;

    template <class Of, std::size_t... i>
    static constexpr V perLane(Of of, std::index_sequence<i...>) {
        return V{Lane(of(i % L::channels))...};
    }
    /// `of`(channel) in every lane.
    template <class Of>
    static constexpr V perLane(Of of) {
        return perLane(of, std::make_index_sequence<kRegisterBytes / L::laneBytes>{});
    }

    static constexpr V kSpareBits =
        perLane([](unsigned c) { return laneBits - traits.channel[c].bits; });
    static constexpr V kChannelMask =
        perLane([](unsigned c) { return ~0ull << (laneBits - traits.channel[c].bits); });
    /// 1 as a value of the channel.
    static constexpr V kUnit =
        perLane([](unsigned c) { return 1ull << (laneBits - traits.channel[c].bits); });
    static constexpr V kAll = perLane([](unsigned) { return ~0ull; });

    static constexpr Lane kReductionMask = (1 << traits.reductionBits) - 1;

    /// 2^n - 1; `n` is at most the width of a lane.
    static V ones(V n) {
        if constexpr (kHasAvx2 && laneBits == 32) {
            return shiftLeft(V{} + 1, n) - 1;
        } else if constexpr (kHasAvx2) {
            // Each byte has what is left for it above those below, less 1.
            constexpr Lane first = laneBits == 8 ? 1 : 0x0901;
            if constexpr (laneBits == 16) n |= n << 8;
            return lookUp({1, 3, 7, 15, 31, 63, 127, 255, 255, 255, 255, 255, 255, 255, 255, 255},
                          n - first);
        } else {
            V power = V{} + 1;
            for (unsigned step = 1; step < laneBits; step *= 2) {
                power = (n & Lane(step)) != 0 ? power << step : power;
            }
            power = n == Lane(laneBits) ? V{} : power;
            return power - 1;
        }
    }

    /// By how many bits `value` is longer than `most`.
    static V bitsBeyond(V value, V most) {
        if constexpr (laneBits == 8) {
            const V length = shortLength(value);
            return (length > most ? length : most) - most;
        } else {
            // The exponent of a number is its length, and `bias` more.
            constexpr Lane bias = 126;
            V exponent;
            if constexpr (laneBits == 16) {
                const auto pairs = Vector<std::uint32_t, sizeof(V)>(value);
                exponent = V(exponentOf(pairs & 0xFFFF) | exponentOf(pairs >> 16) << 16);
            } else {
                // Without the bit behind the highest, no number is rounded up to a longer one. The
                // longest are negative.
                exponent = exponentOf(value & ~(value >> 1));
                exponent = exponent > 32 + bias ? V{} + (32 + bias) : exponent;
            }
            most += bias;
            return V(S(exponent) > S(most) ? exponent : most) - most;
        }
    }

    /// `value` times `kUnit`.
    static V inUnits(V value) {
        if constexpr (kHasAvx2 || laneBits > 8) {
            return value * kUnit;
        } else if constexpr (traits.packedBits() == L::channels * traits.channel[0].bits) {
            return value << (laneBits - traits.channel[0].bits);
        } else {
            // Old processors only multiply 16-bit numbers.
            using Pairs = Vector<std::uint16_t, sizeof(V)>;
            constexpr V evenLanes = perLane([](unsigned c) { return c % 2 ? 0 : ~0ull; });
            const Pairs even = Pairs(kUnit & evenLanes), odd = Pairs(kUnit & ~evenLanes) >> 8;
            return V((Pairs(value) * even & 0xFF) | (Pairs(value) & 0xFF00) * odd);
        }
    }

    static bool any(V value) {
        std::uint64_t word[sizeof(V) / 8], bits = 0;
        std::memcpy(word, &value, sizeof value);
        for (const std::uint64_t each : word) bits |= each;
        return bits != 0;
    }

    static V highestBit(V fieldMask) { return fieldMask & ~(fieldMask >> 1); }

    static V isReduced(const Plan<F>& plan, unsigned region) {
        const auto mask = Lane(kReductionMask << region * traits.reductionBits);
        return plan.reductions & mask;
    }
    static V reduction(const Plan<F>& plan, unsigned region) {
        return plan.reductions >> region * traits.reductionBits & kReductionMask;
    }

    static V planeAt(const Plan<F>& plan, unsigned m) {
        return plan.gradientX * kPosition.x[m] + plan.gradientY * kPosition.y[m];
    }

private:
    static V shortLength(V value) {
        if constexpr (kHasAvx2) {
            const V low = lookUp({0, 1, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 4, 4, 4, 4}, value & 15);
            const V high = lookUp({0, 5, 6, 6, 7, 7, 7, 7, 8, 8, 8, 8, 8, 8, 8, 8}, value >> 4);
            return high > low ? high : low;
        } else {
            V length{};
            for (unsigned step = laneBits / 2; step; step /= 2) {
                const V high = value >> step;
                length += high != 0 ? V{} + Lane(step) : V{};
                value = high != 0 ? high : value;
            }
            return length + value;
        }
    }
    template <class Numbers>
    static Numbers exponentOf(Numbers numbers) {
        using Signed = Vector<std::int32_t, sizeof(V)>;
        using Floats = Vector<float, sizeof(V)>;
        return Numbers(__builtin_convertvector(Signed(numbers), Floats)) >> 23;
    }

public:
    /// Channel `c` of each sample in all lanes of the sample.
    template <unsigned c>
    static V broadcast(V row) {
        if constexpr (L::channels == 1) {
            return row;
        } else if constexpr (laneBits == 8 && !kShufflesBytes) {
            using Samples = Vector<typename WholeNumber<L::sampleBytes>::Unsigned, kRegisterBytes>;
            Samples sample = Samples(row) >> 8 * c & 0xFF;
            for (unsigned shift = 8; shift < 8 * L::sampleBytes; shift *= 2) {
                sample |= sample << shift;
            }
            return V(sample);
        } else {
            constexpr auto order = [](std::size_t i, std::size_t) {
                return i / L::channels * L::channels + c;
            };
            return shuffle<order>(row, row);
        }
    }
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
