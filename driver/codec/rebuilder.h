/// The decoder's way back from residuals to samples. Streams may combine predictions as our encoder
/// never does; all combinations have a meaning.
#pragma once

#include "driver/codec/predictor.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

template <PixelFormat F>
class Rebuilder {
    using A = ChannelMath<F>;
    using L = Lanes<F>;
    using V = typename L::Values;
    using Lane = typename L::Lane;
    static constexpr const FormatTraits& traits = L::traits;

public:
    /// Which fields follow in a stream that has this mode, these widths and reductions. Fields may
    /// be wider than the channel, so that all that is read stands in the lowest bits of its lane.
    static void expect(Plan<F>& plan) {
        // A sample of three channels has an empty lane.
        const V coded = V((plan.mode & 3) != Lane(flat)) & V(A::kChannelMask != 0);
        plan.width = (plan.widthField + 1) & coded;
        const V whole = A::ones(plan.width);
        plan.offsetMask = V((plan.mode & Lane(hasOffset)) != 0) & whole;
        plan.hasPlanes = A::any(V((plan.mode & 3) == Lane(plane)));
        plan.gradientX = plan.gradientY = plan.impossible = V{};
        for (unsigned r = 0; r < 4; ++r) {
            const V reduction = A::reduction(plan, r);
            plan.impossible |= V(reduction > plan.width);
            plan.regionMask[r] =
                kHasAvx2 ? A::ones(plan.width - reduction) : shortened(whole, reduction);
        }
    }

    /// Turns residual fields, as they were read, into samples.
    static void rebuild(const Plan<F>& plan, V* row) {
        const Crossing cross(plan.mode);
        const bool usual = !plan.hasPlanes && !cross.chained;
        const V isTree = V((plan.mode & 3) == Lane(tree));
        const V offsetSign = A::highestBit(plan.offsetMask);
        const V offset = (plan.offset ^ offsetSign) - offsetSign;
#pragma GCC unroll 4
        for (unsigned r = 0; r < 4; ++r) {
            // A field is sign extended by turning its sign bit and taking the same away again.
            const V sign = A::highestBit(plan.regionMask[r]);
            const V shift = sign + (A::isReduced(plan, r) != 0 ? V{} : offset);
            const V start = (plan.base & ~isTree) - shift * A::kUnit;
            const auto add = [&](unsigned m, V neighbor) {
                const V value = A::inUnits(row[m] ^ sign) + start + (neighbor & isTree);
                row[m] = usual ? cross.addUsual(value) : cross.addTo(value + A::planeAt(plan, m));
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
                add(m, row[kPosition.parent[m]]);
            }
        }
    }

private:
    /// `mask` without as many of its bits as `bits` counts, from bit `Bit` of that number on.
    template <unsigned Bit = 0>
    static V shortened(V mask, V bits) {
        if constexpr (Bit == traits.reductionBits) {
            return mask;
        } else {
            constexpr V length = A::perLane([](unsigned) { return 1ull << Bit; });
            return shortened<Bit + 1>((bits & length) != 0 ? mask >> length : mask, bits);
        }
    }

    /// The reference channels that streams ask for. Ours only ever add the usual one to others.
    class Crossing {
    public:
        bool chained;  ///< the reference channel itself refers to one

        explicit Crossing(V mode) {
            constexpr unsigned usual = traits.reference;
            constexpr V self = A::perLane([](unsigned c) { return c == usual ? ~0ull : 0; });
            constexpr V later = A::perLane([](unsigned c) { return c > usual ? ~0ull : 0; });
            const V crosses = V((mode & Lane(crossChannel)) != 0);
            const V usualCrosses = A::template broadcast<usual>(crosses);
            chained = A::any(usualCrosses);
            if constexpr (F == PixelFormat::RGBA8) {
                // Channel 1 cannot refer to itself: it changes places with channel 2.
                constexpr V outer = A::perLane([](unsigned c) { return c % 3 == 0 ? ~0ull : 0; });
                _swapped = usualCrosses;
                _added = (crosses & (outer | ~_swapped)) |
                         (A::template broadcast<2>(crosses) & self & _swapped);
                _doubled = V{};
            } else {
                // It adds itself, and is not there yet for the channels before it.
                _swapped = V{};
                _added = crosses & (later | ~usualCrosses);
                _doubled = crosses & self;
            }
            _added &= A::kChannelMask;
        }
        V addUsual(V value) const {
            return value + (A::template broadcast<traits.reference>(value) & _added);
        }
        V addTo(V value) const {
            value += value & _doubled;
            const V reference = A::template broadcast<traits.reference>(value);
            if constexpr (F != PixelFormat::RGBA8) return value + (reference & _added);
            return value + ((_swapped != 0 ? A::template broadcast<2>(value) : reference) & _added);
        }

    private:
        V _added, _doubled, _swapped;
    };
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
