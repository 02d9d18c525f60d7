/// From pixels to payloads: plans all subblocks of a row at once, then writes each in the shortest
/// of its forms.
#pragma once

#include "driver/codec/rounder.h"
#include "driver/codec/subblock_stream.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

// Turns subblocks of pixels into payload bytes and a header byte for each. encode takes them in
// groups of up to L::columns, and one object serves one group: its constructor gathers the samples
// and plans all columns together, round may replace that plan where a budget applies, and write
// then emits column by column. Plan, residuals and region masks belong together, so toStream has
// to follow the last plan before anything is written. store does no planning and shares only
// writeRaw with that path.
template <PixelFormat F>
class SubblockEncoder {
    using L = Lanes<F>;
    using V = typename L::Values;
    using P = Planner<F>;
    using Stream = SubblockStream<F>;
    static constexpr const FormatTraits& traits = L::traits;

public:
    // A footprint of 0 means no budget; otherwise it is the index into traits.budget. Returns the
    // end of the last payload, or null if count is 0.
    static std::uint8_t* encode(const SubblockToEncode* subblocks, unsigned count,
                                const SampleOrder& order, unsigned footprint,
                                eZarnTextureFormatComponentType type) {
        std::uint8_t* payload = nullptr;
        while (count) {
            const unsigned n = std::min(count, L::columns);
            SubblockEncoder group(subblocks, n, order, footprint);
            if constexpr (traits.budget[3] != 0) {
                if (footprint) group.round(n, type);
            }
            for (unsigned i = 0; i < n; ++i) {
                // A subblock without a payload of its own continues where the one before it ended,
                // so the first has to bring a pointer.
                if (subblocks[i].payload) payload = subblocks[i].payload;
                payload += group.write(i, payload);
            }
            subblocks += n;
            count -= n;
        }
        return payload;
    }

    /// Every subblock in the packed raw form.
    static std::uint8_t* store(const SubblockToEncode* subblocks, unsigned count,
                               const SampleOrder& order) {
        std::uint8_t* payload = nullptr;
        for (unsigned i = 0; i < count; ++i) {
            if (subblocks[i].payload) payload = subblocks[i].payload;
            payload += writeRaw(subblocks[i], order, payload);
        }
        return payload;
    }

private:
    SubblockEncoder(const SubblockToEncode* subblocks, unsigned count, const SampleOrder& order,
                    unsigned footprint)
        : _subblocks(subblocks), _order(order), _footprint(footprint) {
        V row[kPositions];
        if (gather(count, row) == ~0u) {
            P::plan(row, typename P::Everything{}, _plan, _residuals.row);
        } else {
            P::plan(row, partOf(count), _plan, _residuals.row);
        }
        toStream();
    }

    /// Returns the positions that exist in all subblocks.
    std::uint32_t gather(unsigned count, V* row) const {
        const std::uint8_t* pixels[L::columns];
        std::uint32_t valid = ~0u;
        for (unsigned i = 0; i < L::columns; ++i) {
            // Columns beyond count repeat subblock 0: there must be pixels for every column, and
            // repeating its mask leaves valid unchanged.
            const SubblockToEncode& subblock = _subblocks[i < count ? i : 0];
            pixels[i] = subblock.pixels;
            valid &= subblock.valid;
        }
        Samples<F>::gather(pixels, _order, row);
        if constexpr (traits.wordCode() != 0) {
            for (unsigned m = 0; m < kPositions; ++m) row[m] &= ChannelMath<F>::kChannelMask;
        }
        return valid;
    }
    // Has to run once after each final plan: pack works on the rows that the planner left, and
    // fromRows then arranges them as the cells that putResiduals reads.
    void toStream() {
        Stream::pack(_plan, _residuals.row);
        _residuals.fromRows();
        _masks = Stream::template masksOf<true>(_plan);
    }

    /// Plans again what has to lose something.
    __attribute__((noinline)) void round(unsigned count, eZarnTextureFormatComponentType type) {
        V excessive = findExcessive(count);
        if (!ChannelMath<F>::any(excessive)) return;
        V row[kPositions], rounded[kPositions];
        gather(count, row);
        const auto part = partOf(count);
        const Rounder<F> rounder(row, part, type);
        typename Rounder<F>::Columns limit;
        limit.fill(8 * traits.budget[_footprint] - traits.fixedBits());
        // The limit falls each time, and what has next to no bits always fits.
        while (ChannelMath<F>::any(excessive)) {
            rounder.round(limit, rounded);
            for (unsigned m = 0; m < kPositions; ++m) {
                // Columns that fit by now keep the samples with which they did; the others take
                // the newly rounded ones.
                row[m] = excessive != 0 ? rounded[m] : row[m];
            }
            P::plan(row, part, _plan, _residuals.row);
            // With a budget of 64 bytes, a subblock planned at 530 bits is 18 over 512, so its
            // limit drops by 18. The minimum stops the limit at 0 instead of letting it wrap.
            for (unsigned i = 0; i < count; ++i) limit[i] -= std::min(limit[i], excessOf(i));
            excessive = findExcessive(count);
        }
        toStream();
    }
    V findExcessive(unsigned count) const {
        V excessive{};
        for (unsigned i = 0; i < L::columns; ++i) {
            // The count is tested first, as _subblocks[i] beyond it is not part of this group.
            if (i >= count || excessOf(i) == 0) continue;
            std::memset(Stream::lanes(excessive, i), 0xFF, L::sampleBytes);
        }
        return excessive;
    }
    /// The bits by which a subblock that may lose something is over budget.
    unsigned excessOf(unsigned i) const {
        const unsigned bits = bitsOf(i), budget = 8 * traits.budget[_footprint];
        // A subblock that may not lose anything yields 0 however large it is, so round leaves it
        // alone and write decides what becomes of it.
        return _subblocks[i].mayLose && bits > budget ? bits - budget : 0;
    }
    // write sizes the payload by this sum, so it has to cover every bit that writeStream puts out.
    unsigned bitsOf(unsigned i) const {
        unsigned bits = traits.fixedBits();
        for (unsigned c = 0; c < traits.channels; ++c) bits += Stream::lane(_plan.cost, i, c);
        return bits;
    }

    // Widens the bit masks to lane masks. A valid of 0x0000FFFF covers positions 0 to 15, sets
    // firstRegion, and sets outside for regions 2 and 3. Columns beyond count stay 0 throughout.
    typename P::Part partOf(unsigned count) const {
        typename P::Part part{};
        const auto set = [](V& values, unsigned column, bool covered) {
            std::memset(Stream::lanes(values, column), covered ? 0xFF : 0, L::sampleBytes);
        };
        for (unsigned i = 0; i < count; ++i) {
            const std::uint32_t valid = _subblocks[i].valid;
            for (unsigned m = 0; m < kPositions; ++m) set(part.position[m], i, valid >> m & 1);
            set(part.firstRegion, i, (valid & 0xFF) == 0xFF);
            for (unsigned r = 0; r < 4; ++r) set(part.outside[r], i, !(valid >> 8 * r & 0xFF));
        }
        return part;
    }

    /// Returns the bytes that the payload takes.
    std::size_t write(unsigned i, std::uint8_t* payload) const {
        std::uint8_t& header = *_subblocks[i].header;
        const unsigned bits = bitsOf(i);
        bool constant = true;
        for (unsigned c = 0; c < traits.channels; ++c) {
            constant &= Stream::lane(_plan.mode, i, c) == flat;
        }
        if (constant) {
            header = std::uint8_t(traits.constantCode());
            return writeConstant(i, payload);
        }
        // Nothing is stored in the payload, but the whole budget is returned, so a subblock that
        // follows still gets its place.
        if (_footprint && bits > 8u * traits.budget[_footprint]) {
            header = kOverBudget;
            return traits.budget[_footprint];
        }
        // Coding would not save a single unit: with 128 raw bytes and units of 16, 897 bits
        // already take 8 units, as much as raw.
        if (!_footprint && bits > 8 * (traits.rawBytes() - traits.unit)) {
            return writeRaw(_subblocks[i], _order, payload);
        }
        // Rounds up: 300 bits in units of 16 bytes give (300 + 127) / 128 = 3 units, which the
        // header holds as 2.
        const unsigned units = (bits + 8 * traits.unit - 1) / (8 * traits.unit);
        const unsigned mode = Stream::lane(_plan.mode, i, 0);
        // The cast drops the mode bits above headerModeBits; kModes puts those into the stream.
        header = std::uint8_t(mode << (8 - traits.headerModeBits) | (units - 1));
        writeCoded(i, bits, payload);
        return units * std::size_t{traits.unit};
    }

    // A writer stores whole words, which must not reach beyond the payload.
    std::size_t writeConstant(unsigned i, std::uint8_t* payload) const {
        std::uint8_t buffer[traits.constantBytes() + Stream::kWrittenBehind];
        BitWriter stream(buffer);
        Stream::put(stream, Stream::lanes(_plan.base, i), Stream::kSample);
        std::memcpy(payload, buffer, traits.constantBytes());
        return traits.constantBytes();
    }
    static std::size_t writeRaw(const SubblockToEncode& subblock, const SampleOrder& order,
                                std::uint8_t* payload) {
        *subblock.header = std::uint8_t(traits.rawCode());
        if constexpr (traits.wordCode() == 0) {
            Samples<F>::copyFrom(subblock.pixels, order, payload);
        } else {
            std::uint8_t buffer[traits.rawBytes() + Stream::kWrittenBehind];
            BitWriter stream(buffer);
            for (unsigned i = 0; i < kPositions * traits.bytes / 8; ++i) {
                const std::uint64_t word = Samples<F>::word(subblock.pixels, order, i);
                // Keeps only the bits that channels use: four lanes of 16 bits with 10 in use
                // shrink a word from 64 bits to 40.
                stream.append(Stream::kCell[0].extract(word), Stream::kCell[0].bits());
            }
            std::memcpy(payload, buffer, traits.rawBytes());
        }
        return traits.rawBytes();
    }

    /// The stream, and zeros up to the subblock's capacity.
    void writeCoded(unsigned i, unsigned bits, std::uint8_t* payload) const {
        const std::size_t capacity = traits.capacity(_footprint);
        std::uint8_t buffer[traits.rawBytes() + Stream::kWrittenBehind];
        // Writes in place only if the whole words behind the stream stay within capacity. With 16
        // such bytes and a capacity of 64, 384 bits fit (48 + 16), but 392 need the buffer.
        const bool fits = bits / 8 + Stream::kWrittenBehind <= capacity;
        std::uint8_t* to = fits ? payload : buffer;
        // The usual capacity is cleared in a few steps, for its size is fixed.
        if (_footprint) {
            std::memset(to, 0, capacity);
        } else {
            // This clears all raw bytes, even beyond the units that write returns. A payload that
            // follows directly overwrites those zeros, so subblocks have to be written in
            // ascending order.
            clearWhole(to);
        }
        writeStream(i, to);
        if (!fits) std::memcpy(payload, buffer, capacity);
    }
    static void clearWhole(std::uint8_t* to) {
        // Steps of 8 avoid running past the end: 96 raw bytes with registers of 64 would otherwise
        // be cleared up to 128.
        constexpr std::size_t step = traits.rawBytes() % kRegisterBytes ? 8 : kRegisterBytes;
        for (std::size_t at = 0; at < traits.rawBytes(); at += step) {
            put(to + at, Vector<std::uint64_t, step>{});
        }
    }

    // The order of these fields is the format itself, so whatever reads the stream has to take
    // them in the same order.
    __attribute__((noinline)) void writeStream(unsigned i, std::uint8_t* to) const {
        BitWriter stream(to);
        Stream::put(stream, Stream::lanes(_plan.mode, i), Stream::kModes);
        Stream::put(stream, Stream::lanes(_plan.widthField, i), Stream::kWidths);
        stream.append(0, traits.pad);
        Stream::put(stream, Stream::lanes(_plan.base, i), Stream::kSample);
        Stream::put(stream, Stream::lanes(_plan.reductions, i), Stream::reductions(_plan.mode, i));
        Stream::put(stream, Stream::lanes(_plan.offset, i), Stream::fieldsOf(_plan.offsetMask, i));
        if constexpr (traits.plane) {
            if ((Stream::lane(_plan.mode, i, 0) & 3) == plane) {
                constexpr unsigned half = traits.lane / 2;
                // Only the lower half of the lane goes out: 0xFD in a lane of 8 bits becomes 0xD
                // in four.
                stream.append(Stream::lane(_plan.gradientX, i, 0) & lowBits(half), half);
                stream.append(Stream::lane(_plan.gradientY, i, 0) & lowBits(half), half);
            }
        }
        Stream::putResiduals(stream, _residuals, i, _masks);
    }

    const SubblockToEncode* _subblocks;
    // Held by reference, so the order has to outlive the group.
    const SampleOrder& _order;
    unsigned _footprint;
    Plan<F> _plan;
    Cells<F> _residuals;
    typename Stream::RegionMasks _masks;
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
