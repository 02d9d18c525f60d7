/// How the channels of subblocks are predicted: the choice of the cheapest way and its residuals
/// for the encoder, and the way back for the decoder. Works on rows (see lanes.h), for all lanes at
/// once; it knows neither the bits of a stream nor where samples come from.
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

template <PixelFormat F>
class Predictor {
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
        return perLane(of, std::make_index_sequence<L::vectorBytes / L::laneBytes>{});
    }

public:
    static constexpr V kSpareBits =
        perLane([](unsigned c) { return laneBits - traits.channel[c].bits; });
    static constexpr V kChannelMask =
        perLane([](unsigned c) { return ~0ull << (laneBits - traits.channel[c].bits); });
    /// 1 as a value of the channel.
    static constexpr V kUnit =
        perLane([](unsigned c) { return 1ull << (laneBits - traits.channel[c].bits); });
    static constexpr V kAll = perLane([](unsigned) { return ~0ull; });

    /// Which positions of the subblocks exist: all bits of a lane, or none.
    struct Coverage {
        V position[kPositions];
        V firstRegion;  // it exists as a whole
        V outside[4];   // regions of which nothing exists
    };
    static constexpr Coverage kWhole = [] {
        Coverage whole{};
        for (V& position : whole.position) position = kAll;
        whole.firstRegion = kAll;
        return whole;
    }();

    /// 2^n - 1; `n` is at most the width of a lane.
    static V ones(V n) {
        V power = V{} + 1;
        for (unsigned step = 1; step < laneBits; step *= 2) {
            power = (n & Lane(step)) != 0 ? power << step : power;
        }
        power = n == Lane(laneBits) ? V{} : power;
        return power - 1;
    }
    static V bitLength(V value) {
        V length{};
        for (unsigned step = laneBits / 2; step; step /= 2) {
            const V high = value >> step;
            length += high != 0 ? V{} + Lane(step) : V{};
            value = high != 0 ? high : value;
        }
        return length + value;
    }

    static void choose(const V* row, const Coverage& coverage, Plan<F>& plan) {
        Candidate best = weigh(coverage, [&](unsigned m) { return row[m] - row[0]; });
        V type{}, cross{};
        if constexpr (traits.tree) {
            const Candidate other =
                weigh(coverage, [&](unsigned m) { return row[m] - row[kPosition.parent[m]]; });
            const V better = V(other.cost < best.cost) & coverage.firstRegion;
            best.replace(better, other);
            type = better & Lane(tree);
        }
        V gradientX{}, gradientY{};
        if constexpr (traits.plane) {
            gradientX = halfSigned(row[1] - row[0]);
            gradientY = halfSigned(row[2] - row[0]);
            Candidate other = weigh(
                coverage,
                [&](unsigned m) {
                    return row[m] - row[0] - gradientX * kPosition.x[m] -
                           gradientY * kPosition.y[m];
                },
                1);
            // Costs of 8-bit lanes only just fit.
            constexpr Lane gradients = laneBits, limit = Lane(~gradients);
            other.cost = other.cost > limit ? kAll : other.cost + gradients;
            const V better = V(other.cost < best.cost) & coverage.firstRegion;
            best.replace(better, other);
            type = better != 0 ? V{} + Lane(plane) : type;
            gradientX &= better;
            gradientY &= better;
        }
        if constexpr (traits.cross != 0) {
            const V first = row[0] - reference(row[0]);
            const Candidate other =
                weigh(coverage, [&](unsigned m) { return row[m] - reference(row[m]) - first; });
            cross = V(other.cost < best.cost);
            best.replace(cross, other);
            type &= ~cross;
        }

        const V isTree = V(type == Lane(tree));
        plan.width = best.width;
        plan.widthField = best.width - (V(best.width != 0) & 1);
        plan.cost = best.cost;
        plan.base = (isTree != 0 ? row[kRoot] : row[0]) - (reference(row[0]) & cross);
        plan.gradientX = gradientX;
        plan.gradientY = gradientY;
        plan.reductions = V{};
        for (unsigned r = 0; r < 4; ++r) {
            plan.reductions |= (best.width - best.regionWidth[r]) << r * traits.reductionBits;
            plan.regionMask[r] = fieldMask(best.regionWidth[r]);
        }
        plan.offsetMask = fieldMask(best.width) & best.shifted;
        const V half = highestBit(plan.offsetMask);
        plan.offset = (V{} - half - best.lowest) & best.shifted;
        plan.mode = (best.width != 0 ? type : V{} + Lane(flat)) |
                    (V(plan.reductions != 0) & Lane(hasReductions)) |
                    (best.shifted & Lane(hasOffset)) | (cross & Lane(crossChannel));
    }

    /// The residuals as they are stored, in the order of the stream: one for each position but the
    /// first, whose place holds nothing of meaning.
    static void residuals(const V* row, const Coverage& coverage, const Plan<F>& plan,
                          V* residual) {
        const V isTree = V((plan.mode & 3) == Lane(tree));
        const V cross = V((plan.mode & Lane(crossChannel)) != 0);
        for (unsigned r = 0; r < 4; ++r) {
            const V offset = isReduced(plan, r) != 0 ? V{} : plan.offset;
            for (unsigned m = 8 * r; m < 8 * r + 8; ++m) {
                V value = row[m] - (isTree != 0 ? row[kPosition.parent[m]] : plan.base);
                if constexpr (traits.cross != 0) value -= reference(row[m]) & cross;
                if constexpr (traits.plane) {
                    value -= plan.gradientX * kPosition.x[m] + plan.gradientY * kPosition.y[m];
                }
                residual[m] = (value & coverage.position[m]) + offset;
            }
        }
        residual[kRoot] = isTree != 0 ? residual[0] : residual[kRoot];
    }

    /// Which fields follow in a stream that has this mode, these widths and reductions. Fields may
    /// be wider than the channel, so that all that is read stands in the lowest bits of its lane.
    static void expect(Plan<F>& plan) {
        // A sample of three channels has an empty lane.
        const V coded = V((plan.mode & 3) != Lane(flat)) & V(kChannelMask != 0);
        plan.width = (plan.widthField + 1) & coded;
        const V whole = ones(plan.width);
        plan.offsetMask = V((plan.mode & Lane(hasOffset)) != 0) & whole;
        plan.hasPlanes = any(V((plan.mode & 3) == Lane(plane)));
        plan.gradientX = plan.gradientY = plan.impossible = V{};
        for (unsigned r = 0; r < 4; ++r) {
            plan.impossible |= V(reduction(plan, r) > plan.width);
            plan.regionMask[r] = whole;
            for (unsigned bit = 0; bit < traits.reductionBits; ++bit) {
                const V longer = plan.reductions & Lane(1u << (r * traits.reductionBits + bit));
                const V shorter = plan.regionMask[r] >> (1 << bit);
                plan.regionMask[r] = longer != 0 ? shorter : plan.regionMask[r];
            }
        }
    }

    /// Turns residual fields, as they were read, into samples.
    static void rebuild(const Plan<F>& plan, V* row) {
        const Crossing cross(plan.mode);
        const bool usual = !plan.hasPlanes && !cross.chained;
        const V isTree = V((plan.mode & 3) == Lane(tree));
        const V offsetSign = highestBit(plan.offsetMask);
        const V offset = (plan.offset ^ offsetSign) - offsetSign;
#pragma GCC unroll 4
        for (unsigned r = 0; r < 4; ++r) {
            const V sign = highestBit(plan.regionMask[r]);
            const V shift = sign + (isReduced(plan, r) != 0 ? V{} : offset);
            const auto add = [&](unsigned m, V start) {
                start += ((row[m] ^ sign) - shift) * kUnit;
                row[m] = usual ? cross.addUsual(start) : cross.addTo(start + planeAt(plan, m));
            };
            unsigned i = 8 * r;
            if (r == 0) {
                // The root's place holds what belongs to position 0; the bases have no residual.
                const V none = shift ^ sign;
                row[0] = isTree != 0 ? row[kRoot] : none;
                row[kRoot] = isTree != 0 ? none : row[kRoot];
                add(kTreeOrder[i++], plan.base);
            }

#pragma GCC unroll 8
            for (; i < 8 * r + 8; ++i) {
                const unsigned m = kTreeOrder[i];
                add(m, isTree != 0 ? row[kPosition.parent[m]] : plan.base);
            }
        }
    }

    static bool any(V value) {
        std::uint64_t word[sizeof(V) / 8], bits = 0;
        std::memcpy(word, &value, sizeof value);
        for (const std::uint64_t each : word) bits |= each;
        return bits != 0;
    }

private:
    static constexpr Lane kReductionMask = (1 << traits.reductionBits) - 1;
    static constexpr V kReferenceMask = perLane([](unsigned c) {
        return traits.cross >> c & 1 ? ~0ull << (laneBits - traits.channel[c].bits) : 0;
    });

    static V isReduced(const Plan<F>& plan, unsigned region) {
        return plan.reductions & Lane(kReductionMask << region * traits.reductionBits);
    }
    static V reduction(const Plan<F>& plan, unsigned region) {
        return plan.reductions >> region * traits.reductionBits & kReductionMask;
    }

    static V planeAt(const Plan<F>& plan, unsigned m) {
        return plan.gradientX * kPosition.x[m] + plan.gradientY * kPosition.y[m];
    }

    /// The reference channels that streams ask for. Ours only ever add the usual one to others.
    class Crossing {
    public:
        bool chained;  ///< the reference channel itself refers to one

        explicit Crossing(V mode) {
            constexpr unsigned usual = traits.reference;
            constexpr V self = perLane([](unsigned c) { return c == usual ? ~0ull : 0; });
            constexpr V later = perLane([](unsigned c) { return c > usual ? ~0ull : 0; });
            const V crosses = V((mode & Lane(crossChannel)) != 0);
            const V usualCrosses = broadcast<usual>(crosses);
            chained = any(usualCrosses);
            if constexpr (F == PixelFormat::RGBA8) {
                // Channel 1 cannot refer to itself: it changes places with channel 2.
                constexpr V outer = perLane([](unsigned c) { return c % 3 == 0 ? ~0ull : 0; });
                _swapped = usualCrosses;
                _added =
                    (crosses & (outer | ~_swapped)) | (broadcast<2>(crosses) & self & _swapped);
                _doubled = V{};
            } else {
                // It adds itself, and is not there yet for the channels before it.
                _swapped = V{};
                _added = crosses & (later | ~usualCrosses);
                _doubled = crosses & self;
            }
            _added &= kChannelMask;
        }
        V addUsual(V value) const { return value + (broadcast<traits.reference>(value) & _added); }
        V addTo(V value) const {
            value += value & _doubled;
            const V reference = broadcast<traits.reference>(value);
            if constexpr (F != PixelFormat::RGBA8) return value + (reference & _added);
            return value + ((_swapped != 0 ? broadcast<2>(value) : reference) & _added);
        }

    private:
        V _added, _doubled, _swapped;
    };

    struct Candidate {
        V cost;  // in bits
        V width, regionWidth[4];
        V shifted;  // an offset saves a bit
        V lowest;   // residual

        void replace(V better, const Candidate& other) {
            cost = better != 0 ? other.cost : cost;
            width = better != 0 ? other.width : width;
            for (unsigned r = 0; r < 4; ++r) {
                regionWidth[r] = better != 0 ? other.regionWidth[r] : regionWidth[r];
            }
            shifted = better != 0 ? other.shifted : shifted;
            lowest = better != 0 ? other.lowest : lowest;
        }
    };

    template <class Residual>
    static Candidate weigh(const Coverage& coverage, Residual residual, Lane leastWidth = 0) {
        S lowest{}, highest{};
        V spread[4];  // its length in bits is the width that the region needs
        for (unsigned r = 0; r < 4; ++r) {
            spread[r] = V{};
            for (unsigned m = 8 * r; m < 8 * r + 8; ++m) {
                const V value = residual(m) & coverage.position[m];
                const S number = S(value);
                lowest = number < lowest ? number : lowest;
                highest = number > highest ? number : highest;
                spread[r] |= (value + value) ^ V(number < 0);
            }
        }
        const V all = spread[0] | spread[1] | spread[2] | spread[3];
        const V range = V(highest) - V(lowest);
        Candidate candidate;
        // The range is shorter than the widest residual: compare their highest bits.
        candidate.shifted = V((range ^ all) > (range & all));
        candidate.lowest = V(lowest);
        candidate.width = neededWidth(all) + candidate.shifted;
        if (leastWidth) candidate.width += V(candidate.width == 0) & leastWidth;
        candidate.cost = V{};
        V reduced{};
        for (unsigned r = 0; r < 4; ++r) {
            const V need = neededWidth(spread[r]) | (coverage.outside[r] & 64);
            S reduction = S(candidate.width - need);
            reduction = reduction < 0 ? S{} : reduction;
            reduction = reduction > S{} + kReductionMask ? S{} + kReductionMask : reduction;
            candidate.regionWidth[r] = candidate.width - V(reduction);
            candidate.cost += candidate.regionWidth[r];
            reduced |= V(reduction);
        }
        candidate.cost = (candidate.cost << 3) - candidate.regionWidth[0];
        candidate.cost += candidate.width & candidate.shifted;
        candidate.cost += reduced != 0 ? V{} + Lane(4 * traits.reductionBits) : V{};
        return candidate;
    }

    static V neededWidth(V spread) { return spread != 0 ? bitLength(spread) - kSpareBits : V{}; }
    /// The place of a field of `width` bits in a lane.
    static V fieldMask(V width) { return ones(width + kSpareBits) & kChannelMask; }
    static V highestBit(V fieldMask) { return fieldMask & ~(fieldMask >> 1); }

    /// The low half of a lane, sign extended.
    static V halfSigned(V value) { return V(S(value << laneBits / 2) >> laneBits / 2); }

    /// The reference channel of each sample in the lanes that may refer to it.
    static V reference(V row) { return broadcast<traits.reference>(row) & kReferenceMask; }

    /// Channel `c` of each sample in all lanes of the sample.
    template <unsigned c>
    static V broadcast(V row) {
        if constexpr (L::channels == 1) {
            return row;
        } else if constexpr (laneBits == 8 && !kShufflesBytes) {
            using Samples = Vector<typename WholeNumber<L::sampleBytes>::Unsigned, L::vectorBytes>;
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
