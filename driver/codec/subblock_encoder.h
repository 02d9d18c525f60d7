/// From pixels to payloads: plans all subblocks of a group at once, then writes each in the
/// shortest of its forms.
#pragma once

#include "driver/codec/planner.h"
#include "driver/codec/subblock_stream.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

template <PixelFormat F>
class SubblockEncoder {
    using L = Lanes<F>;
    using V = typename L::Values;
    using P = Planner<F>;
    using Coverage = typename P::Coverage;
    using Stream = SubblockStream<F>;
    static constexpr const FormatTraits& traits = L::traits;

public:
    static std::size_t encode(const SubblockToEncode* subblocks, unsigned count,
                              const PairOffsets& offsets, unsigned footprint,
                              std::uint8_t* payload) {
        std::size_t taken = 0;
        while (count) {
            const unsigned n = count < L::columns ? count : L::columns;
            taken += SubblockEncoder(subblocks, n, offsets, footprint).write(payload + taken);
            subblocks += n;
            count -= n;
        }
        return taken;
    }

    /// Every subblock in the packed raw form.
    static std::size_t store(const SubblockToEncode* subblocks, unsigned count,
                             const PairOffsets& offsets, std::uint8_t* payload) {
        for (unsigned i = 0; i < count; ++i, payload += traits.rawBytes()) {
            *subblocks[i].header = std::uint8_t(traits.rawCode());
            if constexpr (traits.wordCode() == 0) {
                constexpr std::size_t pair = 2 * traits.bytes;
                for (unsigned p = 0; p < kPositions / 2; ++p) {
                    std::memcpy(payload + p * pair, subblocks[i].pixels + offsets[p], pair);
                }
            } else {
                Cells<F> samples;
                samples.gather(0, subblocks[i].pixels, offsets);
                writeRaw(samples, 0, payload);
            }
        }
        return count * traits.rawBytes();
    }

private:
    SubblockEncoder(const SubblockToEncode* subblocks, unsigned count, const PairOffsets& offsets,
                    unsigned footprint)
        : _subblocks(subblocks), _count(count), _footprint(footprint) {
        gather(offsets);
        for (unsigned v = 0; v * L::columnsPerVector < count; ++v) plan(v);
    }

    void gather(const PairOffsets& offsets) {
        if constexpr (Cells<F>::movesTogether) {
            if (_count == L::columns) return _samples.gatherAll(_subblocks, offsets);
        }
        if (_count < L::columns) _samples = {};
        for (unsigned i = 0; i < _count; ++i) _samples.gather(i, _subblocks[i].pixels, offsets);
    }

    void plan(unsigned v) {
        V row[kPositions], residual[kPositions];
        _samples.toRows(v, row);
        if constexpr (traits.wordCode() != 0) {
            for (V& samples : row) samples &= ChannelMath<F>::kChannelMask;
        }
        Coverage part;
        const Coverage& coverage = isWhole(v) ? P::kWhole : part = partOf(v);
        P::choose(row, coverage, _plans[v]);
        P::residuals(row, coverage, _plans[v], residual);
        _residuals.fromRows(v, residual);
        for (unsigned r = 0; r < 4; ++r) _masks[r].fromRow(v, _plans[v].regionMask[r]);
    }

    template <class Visit>
    void eachColumn(unsigned v, Visit visit) const {
        for (unsigned i = v * L::columnsPerVector; i < _count && i / L::columnsPerVector == v;
             ++i) {
            visit(i);
        }
    }
    bool isWhole(unsigned v) const {
        std::uint32_t valid = ~0u;
        eachColumn(v, [&](unsigned i) { valid &= _subblocks[i].valid; });
        return valid == ~0u;
    }
    Coverage partOf(unsigned v) const {
        Coverage coverage = P::kWhole;
        const auto set = [](V& values, unsigned column, bool covered) {
            std::memset(Stream::lanes(values, column), covered ? 0xFF : 0, L::sampleBytes);
        };
        eachColumn(v, [&](unsigned i) {
            const std::uint32_t valid = _subblocks[i].valid;
            for (unsigned m = 0; m < kPositions; ++m) {
                set(coverage.position[m], i, valid >> m & 1);
            }
            set(coverage.firstRegion, i, (valid & 0xFF) == 0xFF);
            for (unsigned r = 0; r < 4; ++r) set(coverage.outside[r], i, !(valid >> 8 * r & 0xFF));
        });
        return coverage;
    }

    std::size_t write(std::uint8_t* payload) const {
        std::size_t taken = 0;
        for (unsigned i = 0; i < _count; ++i) {
            taken += write(i, payload + taken, *_subblocks[i].header);
        }
        return taken;
    }

    std::size_t write(unsigned i, std::uint8_t* payload, std::uint8_t& header) const {
        const Plan<F>& plan = _plans[i / L::columnsPerVector];
        unsigned bits = traits.fixedBits();
        bool constant = true;
        for (unsigned c = 0; c < traits.channels; ++c) {
            bits += Stream::lane(plan.cost, i, c);
            constant &= Stream::lane(plan.mode, i, c) == flat;
        }
        if (constant) {
            header = std::uint8_t(traits.constantCode());
            return writeConstant(i, payload);
        }
        if (_footprint && bits > 8u * traits.budget[_footprint]) {
            header = kOverBudget;
            return traits.budget[_footprint];
        }
        if (!_footprint && bits > 8 * (traits.rawBytes() - traits.unit)) {
            header = std::uint8_t(traits.rawCode());
            return writeRaw(_samples, i, payload);
        }
        const unsigned units = (bits + 8 * traits.unit - 1) / (8 * traits.unit);
        const unsigned mode = Stream::lane(plan.mode, i, 0);
        header = std::uint8_t(mode << (8 - traits.headerModeBits) | (units - 1));
        writeCoded(i, bits, payload);
        return units * std::size_t{traits.unit};
    }

    // A writer stores whole words, which must not reach beyond the payload.
    std::size_t writeConstant(unsigned i, std::uint8_t* payload) const {
        std::uint8_t buffer[traits.constantBytes() + kWrittenBehind];
        BitWriter stream(buffer);
        Stream::put(stream, _samples.at(0, i), Stream::kSample);
        std::memcpy(payload, buffer, traits.constantBytes());
        return traits.constantBytes();
    }
    static std::size_t writeRaw(const Cells<F>& samples, unsigned i, std::uint8_t* payload) {
        std::uint8_t buffer[traits.rawBytes() + kWrittenBehind];
        BitWriter stream(buffer);
        for (unsigned cell = 0; cell < L::cells; ++cell) {
            Stream::putCell(stream, samples.at(cell, i), Stream::kCell);
        }
        std::memcpy(payload, buffer, traits.rawBytes());
        return traits.rawBytes();
    }

    /// The stream, and zeros up to the subblock's capacity.
    void writeCoded(unsigned i, unsigned bits, std::uint8_t* payload) const {
        const std::size_t capacity = traits.capacity(_footprint);
        std::uint8_t buffer[traits.rawBytes() + kWrittenBehind];
        const bool fits = bits / 8 + kWrittenBehind <= capacity;
        std::uint8_t* to = fits ? payload : buffer;
        // The usual capacity is cleared in a few steps, for its size is fixed.
        if (_footprint) {
            std::memset(to, 0, capacity);
        } else {
            clearWhole(to);
        }
        writeStream(i, to);
        if (!fits) std::memcpy(payload, buffer, capacity);
    }
    static void clearWhole(std::uint8_t* to) {
        constexpr std::size_t step = traits.rawBytes() % kRegisterBytes ? 8 : kRegisterBytes;
        for (std::size_t at = 0; at < traits.rawBytes(); at += step) {
            put(to + at, Vector<std::uint64_t, step>{});
        }
    }

    __attribute__((noinline)) void writeStream(unsigned i, std::uint8_t* to) const {
        BitWriter stream(to);
        const Plan<F>& plan = _plans[i / L::columnsPerVector];
        Stream::put(stream, Stream::lanes(plan.mode, i), Stream::kModes);
        Stream::put(stream, Stream::lanes(plan.widthField, i), Stream::kWidths);
        stream.append(0, traits.pad);
        Stream::put(stream, Stream::lanes(plan.base, i), Stream::kSample);
        Stream::put(stream, Stream::lanes(plan.reductions, i), Stream::reductions(plan.mode, i));
        Stream::put(stream, Stream::lanes(plan.offset, i), Stream::fieldsOf(plan.offsetMask, i));
        if constexpr (traits.plane) {
            if ((Stream::lane(plan.mode, i, 0) & 3) == plane) {
                constexpr unsigned half = traits.lane / 2;
                stream.append(Stream::lane(plan.gradientX, i, 0) & lowBits(half), half);
                stream.append(Stream::lane(plan.gradientY, i, 0) & lowBits(half), half);
            }
        }
        Stream::putResiduals(stream, _residuals, i, _masks);
    }

    const SubblockToEncode* _subblocks;
    unsigned _count, _footprint;
    Cells<F> _samples, _residuals;
    Plan<F> _plans[L::vectors];
    typename Stream::RegionMasks _masks;
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
