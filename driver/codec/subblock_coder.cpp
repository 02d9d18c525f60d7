/*
 * Turns the samples of one subblock into a payload and its header byte. For each channel, the
 * planner tries the predictions that the format allows, measures the residuals and keeps the plan
 * with the fewest bits. The summed costs then choose between one sample for all, a refusal, raw
 * samples and a coded stream. A cost therefore has to count exactly the bits that the stream
 * writer, which decides nothing itself, appends for that plan.
 */
#include "driver/codec/subblock_coder.h"

#include <algorithm>
#include <bit>

#include "driver/codec/bit_stream.h"

namespace Zarn::HalvaneCompressionGen2 {

namespace {

// A mode is a type of prediction and flags.
constexpr unsigned firstSample = 0, tree = 1, plane = 2, flat = 3, typeMask = 3;
constexpr unsigned hasReductions = 4, hasOffset = 8, crossChannel = 16;

// Bits above the lowest `bits` are shifted out, so the value may be a difference that wrapped: 0xF
// with 4 bits gives -1. Zero bits are a case of their own because a shift by 32 is undefined.
std::int32_t signExtend(std::uint32_t value, unsigned bits) {
    return bits == 0 ? 0 : std::int32_t(value << (32 - bits)) >> (32 - bits);
}

// Bits in two's complement with the sign: 0 takes none, -1 one, 1 two, and 3 and -4 three each.
unsigned signedWidth(std::int64_t value) {
    return value == 0 ? 0 : std::bit_width(std::uint64_t(value < 0 ? ~value : value)) + 1;
}

/// How one channel of a subblock is coded.
struct Plan {
    // The cost leaves out modes, widths and bases, whose sizes do not depend on the plan.
    unsigned mode = flat, width = 0, cost = 0;
    std::uint32_t base = 0, offset = 0;
    std::int32_t gradientX = 0, gradientY = 0;
    std::array<unsigned, 4> reduction{};
    std::array<std::int32_t, kPositions> residual{};
};

class Planner {
public:
    Planner(const FormatTraits& traits, const ChannelPlanes& planes, std::uint32_t valid)
        : _traits(traits), _planes(planes), _valid(valid) {}

    Plan best(unsigned channel) const {
        Plan best = plan(channel, firstSample, false);
        const auto consider = [&](unsigned type, bool cross) {
            if (const Plan other = plan(channel, type, cross); other.cost < best.cost) best = other;
        };
        // The tree takes its base from position 7 and the plane its gradients from 1 and 2, so
        // neither is tried with a gap among the first eight.
        const bool firstRegionComplete = (_valid & 0xFF) == 0xFF;
        if (_traits.tree && firstRegionComplete) consider(tree, false);
        if (_traits.plane && firstRegionComplete) consider(plane, false);
        if (_traits.cross >> channel & 1) consider(firstSample, true);
        return best;
    }

private:
    Plan plan(unsigned channel, unsigned type, bool cross) const {
        const unsigned bits = _traits.channel[channel].bits;
        const unsigned half = bits / 2;
        std::array<std::uint32_t, kPositions> v = _planes[channel];
        if (cross) {
            // Aligns the reference with this channel: 6 bits against 5 are shifted by 1. The
            // difference may wrap below 0, which the mask of the base and the sign extensions
            // absorb.
            const unsigned shift = _traits.channel[_traits.reference].bits - bits;
            for (unsigned m = 0; m < kPositions; ++m)
                v[m] -= _planes[_traits.reference][m] >> shift;
        }
        Plan plan;
        plan.base = v[type == tree ? 7 : 0] & lowBits(bits);
        if (type == plane) {
            // Half the bits may not hold the difference: with 4 of 8, 9 becomes -7. The prediction
            // uses the same value, so the residuals make up for it.
            plan.gradientX = signExtend(v[1] - v[0], half);
            plan.gradientY = signExtend(v[2] - v[0], half);
        }
        std::int64_t low = 0, high = 0;
        std::array<unsigned, 4> need{};
        for (unsigned m = 0; m < kPositions; ++m) {
            // Absent samples keep the residual 0, which always lies between `low` and `high`, and
            // so never widen the channel.
            if (!(_valid >> m & 1)) continue;
            const Position grid = Position::onGrid(m);
            const std::uint32_t prediction =
                type == tree ? v[Position::getNeighbor(m)]
                             : plan.base + plan.gradientX * grid.x + plan.gradientY * grid.y;
            // Residuals are taken modulo 2^`bits`: in 8 bits, 255 predicted as 0 leaves -1.
            const std::int32_t e = signExtend(v[m] - prediction, bits);
            plan.residual[m] = e;
            low = std::min<std::int64_t>(low, e);
            high = std::max<std::int64_t>(high, e);
            need[m / 8] = std::max(need[m / 8], signedWidth(e));
        }
        plan.width = std::max(signedWidth(low), signedWidth(high));
        // Residuals on one side of 0 waste the sign. From 0 to 3 they need 3 bits, but their span
        // needs 2, and the offset -2 moves them to -2 to 1.
        if (const unsigned span = std::bit_width(std::uint64_t(high - low)); plan.width > span) {
            plan.width = span;
            plan.offset = std::uint32_t(-(std::int64_t{1} << (span - 1)) - low);
        }
        // With width 0, `finish` would make the type flat and the gradients would be lost.
        if (type == plane) plan.width = std::max(plan.width, 1u);
        finish(plan, type, cross, need);
        if (type == plane) plan.cost += 2 * half;
        return plan;
    }

    void finish(Plan& plan, unsigned type, bool cross, const std::array<unsigned, 4>& need) const {
        plan.mode =
            (plan.width ? type : flat) | (plan.offset ? hasOffset : 0) | (cross ? crossChannel : 0);
        for (unsigned region = 0; region < 4; ++region) {
            const bool covered = _valid >> 8 * region & 0xFF;
            if (covered && plan.width > need[region]) {
                // `need` is measured without the offset, so reduced regions are written without
                // it. The field limits the reduction: if it has 2 bits, width 6 and need 2 give a
                // reduction of 3, not 4.
                plan.reduction[region] =
                    std::min(plan.width - need[region], unsigned(lowBits(_traits.reductionBits)));
                plan.mode |= hasReductions;
            }
            // The first region has seven residuals, since one sample is the base.
            plan.cost += (region ? 8 : 7) * (plan.width - plan.reduction[region]);
        }
        if (plan.mode & hasOffset) plan.cost += plan.width;
        if (plan.mode & hasReductions) plan.cost += 4 * _traits.reductionBits;
    }

    const FormatTraits& _traits;
    const ChannelPlanes& _planes;
    std::uint32_t _valid;
};

void writeStream(const FormatTraits& traits, const std::array<Plan, 4>& plans, BitWriter stream) {
    const unsigned channels = traits.channels;
    for (unsigned c = 0; c < channels; ++c) {
        const unsigned inHeader = c == 0 ? traits.headerModeBits : 0;
        stream.append(plans[c].mode >> inHeader, traits.channel[c].modeBits - inHeader);
    }
    for (unsigned c = 0; c < channels; ++c) {
        // Widths 0 and 1 are both written as 0; the flat type tells them apart.
        stream.append(plans[c].width ? plans[c].width - 1 : 0, traits.channel[c].widthBits);
    }
    stream.append(0, traits.pad);
    for (unsigned c = 0; c < channels; ++c) stream.append(plans[c].base, traits.channel[c].bits);
    for (unsigned c = 0; c < channels; ++c) {
        if (!(plans[c].mode & hasReductions)) continue;
        for (const unsigned reduction : plans[c].reduction) {
            stream.append(reduction, traits.reductionBits);
        }
    }
    for (unsigned c = 0; c < channels; ++c) {
        if (plans[c].mode & hasOffset) stream.append(plans[c].offset, plans[c].width);
    }
    for (unsigned c = 0; c < channels; ++c) {
        if ((plans[c].mode & typeMask) != plane) continue;
        stream.append(plans[c].gradientX, traits.channel[c].bits / 2);
        stream.append(plans[c].gradientY, traits.channel[c].bits / 2);
    }
    for (unsigned m = 1; m < kPositions; ++m) {
        for (unsigned c = 0; c < channels; ++c) {
            const Plan& plan = plans[c];
            // The base of a tree is sample 7, whose place in the stream is thus free for the
            // residual of position 0.
            const bool fromStart = m == 7 && (plan.mode & typeMask) == tree;
            const unsigned reduction = plan.reduction[m / 8];
            const std::uint32_t offset = reduction ? 0 : plan.offset;
            stream.append(plan.residual[fromStart ? 0 : m] + offset, plan.width - reduction);
        }
    }
}

}  // namespace

std::size_t encodeSubblock(const FormatTraits& traits, const ChannelPlanes& planes,
                           std::uint32_t valid, unsigned footprint, std::uint8_t* payload,
                           std::uint8_t& header) {
    const Planner planner(traits, planes, valid);
    std::array<Plan, 4> plans;
    unsigned bits = traits.fixedBits();
    bool constant = true;
    for (unsigned c = 0; c < traits.channels; ++c) {
        plans[c] = planner.best(c);
        bits += plans[c].cost;
        constant &= (plans[c].mode & (typeMask | hasOffset | crossChannel)) == flat;
    }
    // The longest stream is that of RGBA32.
    std::array<std::uint8_t, 640> buffer{};
    BitWriter stream(buffer.data());
    const auto store = [&](std::size_t bytes) {
        std::memcpy(payload, buffer.data(), bytes);
        return bytes;
    };
    const auto writeSample = [&](unsigned m) {
        for (unsigned c = 0; c < traits.channels; ++c) {
            stream.append(planes[c][m], traits.channel[c].bits);
        }
    };
    if (constant) {
        writeSample(0);
        header = std::uint8_t(traits.constantCode());
        return store(traits.constantBytes());
    }
    // Nothing is written to the payload, yet the whole budget counts as taken.
    if (footprint != 0 && bits > 8u * traits.budget[footprint]) {
        header = 0xF0;
        return traits.budget[footprint];
    }
    if (footprint == 0 && bits > 8 * (traits.rawBytes() - traits.unit)) {
        for (unsigned m = 0; m < kPositions; ++m) writeSample(m);
        header = std::uint8_t(traits.rawCode());
        return store(traits.rawBytes());
    }
    writeStream(traits, plans, stream);
    // Copies the full capacity whatever the length of the stream, so the payload needs that much
    // room even when fewer bytes are returned.
    store(traits.capacity(footprint));
    const unsigned units = (bits + 8 * traits.unit - 1) / (8 * traits.unit);
    header = std::uint8_t((plans[0].mode & lowBits(traits.headerModeBits))
                              << (8 - traits.headerModeBits) |
                          (units - 1));
    return units * std::size_t{traits.unit};
}

}  // namespace Zarn::HalvaneCompressionGen2
