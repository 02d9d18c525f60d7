/// The encoder's choice: for each channel the prediction that costs the fewest bits, and what is
/// left of the samples after it.
#pragma once

#include <type_traits>

#include "driver/codec/predictor.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

template <PixelFormat F>
class Planner {
    using A = ChannelMath<F>;
    using L = Lanes<F>;
    using V = typename L::Values;
    using S = typename L::Signed;
    using Lane = typename L::Lane;
    static constexpr const FormatTraits& traits = L::traits;
    static constexpr unsigned laneBits = traits.lane;

public:
    /// Which positions of the subblocks exist: all bits of a lane, or none.
    struct Part {
        V position[kPositions];
        V firstRegion;  // it exists as a whole
        V outside[4];   // regions of which nothing exists

        V only(unsigned m, V value) const { return value & position[m]; }
        V withFirstRegion(V better) const { return better & firstRegion; }
        V unless(unsigned region, V need) const { return need | (outside[region] & 64); }
    };
    /// The same for whole subblocks, which are the rule.
    struct Everything {
        static V only(unsigned, V value) { return value; }
        static V withFirstRegion(V better) { return better; }
        static V unless(unsigned, V need) { return need; }
    };

    template <class Coverage>
    static void plan(const V* row, const Coverage& coverage, Plan<F>& plan, V* residual) {
        choose(row, coverage, plan);
        residuals(row, coverage, plan, residual);
    }

private:
    /// Tries the predictions in their fixed order; a later one must be cheaper to replace the best.
    template <class Coverage>
    static void choose(const V* row, const Coverage& coverage, Plan<F>& plan) {
        Candidate best = weigh(coverage, [&](unsigned m) { return row[m] - row[0]; });
        V type{}, cross{};
        if constexpr (traits.tree) {
            const Candidate other =
                weigh(coverage, [&](unsigned m) { return row[m] - row[kPosition.parent[m]]; });
            const V better = coverage.withFirstRegion(V(other.cost < best.cost));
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
            other.cost = other.cost > limit ? A::kAll : other.cost + gradients;
            const V better = coverage.withFirstRegion(V(other.cost < best.cost));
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
        const V half = A::highestBit(plan.offsetMask);
        plan.offset = (V{} - half - best.lowest) & best.shifted;
        plan.mode = (best.width != 0 ? type : V{} + Lane(flat)) |
                    (V(plan.reductions != 0) & Lane(hasReductions)) |
                    (best.shifted & Lane(hasOffset)) | (cross & Lane(crossChannel));
    }

    /// The residuals as they are stored, in the order of the stream: one for each position but the
    /// first, whose place holds nothing of meaning.
    template <class Coverage>
    static void residuals(const V* row, const Coverage& coverage, const Plan<F>& plan,
                          V* residual) {
        const V isTree = V((plan.mode & 3) == Lane(tree));
        const V cross = V((plan.mode & Lane(crossChannel)) != 0);
        for (unsigned r = 0; r < 4; ++r) {
            const V offset = A::isReduced(plan, r) != 0 ? V{} : plan.offset;
            for (unsigned m = 8 * r; m < 8 * r + 8; ++m) {
                V value = row[m] - (isTree != 0 ? row[kPosition.parent[m]] : plan.base);
                if constexpr (traits.cross != 0) value -= reference(row[m]) & cross;
                if constexpr (traits.plane) {
                    value -= plan.gradientX * kPosition.x[m] + plan.gradientY * kPosition.y[m];
                }
                residual[m] = coverage.only(m, value) + offset;
            }
        }
        residual[kRoot] = isTree != 0 ? residual[0] : residual[kRoot];
    }

    static constexpr V kReferenceMask = A::perLane([](unsigned c) {
        return traits.cross >> c & 1 ? ~0ull << (laneBits - traits.channel[c].bits) : 0;
    });

    /// What one way of predicting comes to.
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

    template <class T>
    static T smaller(T a, T b) {
        return a < b ? a : b;
    }
    template <class T>
    static T larger(T a, T b) {
        return a > b ? a : b;
    }

    // Old processors find the smaller of two bytes only if they have no sign. With their highest
    // bit turned, numbers keep their order without it.
    static constexpr bool kTurns = laneBits == 8 && !kHasAvx2;
    using Ordered = std::conditional_t<kTurns, V, S>;
    static Ordered ordered(V number) { return Ordered(kTurns ? number ^ Lane(0x80) : number); }
    static V number(Ordered ordered) { return kTurns ? V(ordered) ^ Lane(0x80) : V(ordered); }

    template <class Coverage, class Residual>
    static Candidate weigh(const Coverage& coverage, Residual residual, Lane leastWidth = 0) {
        const Ordered zero = ordered(V{});
        Ordered lowest = zero, highest = zero;
        V spread[4];  // its length in bits is the width that the region needs
        for (unsigned r = 0; r < 4; ++r) {
            Ordered low = zero, high = zero;  // one of them is the widest residual
            for (unsigned m = 8 * r; m < 8 * r + 8; ++m) {
                const Ordered next = ordered(coverage.only(m, residual(m)));
                low = smaller(next, low);
                high = larger(next, high);
            }
            const V below = number(low), above = number(high);
            spread[r] = (above + above) | ((below + below) ^ V(S(below) < 0));
            lowest = smaller(low, lowest);
            highest = larger(high, highest);
        }
        const V all = spread[0] | spread[1] | spread[2] | spread[3];
        const V range = V(highest) - V(lowest);
        V need[4];
        for (unsigned r = 0; r < 4; ++r) need[r] = A::bitsBeyond(spread[r], A::kSpareBits);
        Candidate candidate;
        // The range is shorter than the widest residual: compare their highest bits.
        candidate.shifted = V((range ^ all) > (range & all));
        candidate.lowest = number(lowest);
        candidate.width = larger(larger(need[0], need[1]), larger(need[2], need[3]));
        candidate.width += candidate.shifted;
        if (leastWidth) candidate.width += V(candidate.width == 0) & leastWidth;
        candidate.cost = V{};
        V reduced{};
        for (unsigned r = 0; r < 4; ++r) {
            S reduction = S(candidate.width - coverage.unless(r, need[r]));
            reduction = reduction < 0 ? S{} : reduction;
            reduction = reduction > S{} + A::kReductionMask ? S{} + A::kReductionMask : reduction;
            candidate.regionWidth[r] = candidate.width - V(reduction);
            candidate.cost += candidate.regionWidth[r];
            reduced |= V(reduction);
        }
        candidate.cost = (candidate.cost << 3) - candidate.regionWidth[0];
        candidate.cost += candidate.width & candidate.shifted;
        candidate.cost += reduced != 0 ? V{} + Lane(4 * traits.reductionBits) : V{};
        return candidate;
    }

    /// The place of a field of `width` bits in a lane.
    static V fieldMask(V width) { return A::ones(width + A::kSpareBits) & A::kChannelMask; }

    /// The low half of a lane, sign extended.
    static V halfSigned(V value) { return V(S(value << laneBits / 2) >> laneBits / 2); }

    /// The reference channel of each sample in the lanes that may refer to it.
    static V reference(V row) {
        return A::template broadcast<traits.reference>(row) & kReferenceMask;
    }
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
