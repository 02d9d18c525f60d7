/// From payloads to pixels: reads the streams of a group of subblocks, then rebuilds all of their
/// samples at once.
#pragma once

#include "driver/codec/rebuilder.h"
#include "driver/codec/subblock_stream.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

template <PixelFormat F>
class SubblockDecoder {
    using L = Lanes<F>;
    using V = typename L::Values;
    using P = Rebuilder<F>;
    using Stream = SubblockStream<F>;
    static constexpr const FormatTraits& traits = L::traits;

public:
    static std::size_t decode(const SubblockToDecode* subblocks, unsigned count,
                              const PairOffsets& offsets, unsigned footprint,
                              const std::uint8_t* payload, std::size_t size, bool magenta) {
        std::size_t taken = 0;
        while (count) {
            SubblockDecoder group(subblocks, count < L::columns ? count : L::columns, footprint,
                                  payload + taken, size - taken);
            group.write(offsets, magenta ? kMagenta.data() : kZero.data());
            taken += group._taken;
            subblocks += group._count;
            count -= group._count;
        }
        return taken;
    }

private:
    using Form = PayloadForm;

    /// Where a payload begins is known only when those before it are known to be sound: the group
    /// ends behind the first damaged subblock, which takes no bytes.
    SubblockDecoder(const SubblockToDecode* subblocks, unsigned count, unsigned footprint,
                    const std::uint8_t* payload, std::size_t size)
        : _subblocks(subblocks), _payload(payload) {
        while (_count < count) {
            const unsigned i = _count++;
            Payload next = payloadOf(traits, footprint, subblocks[i].header);
            // Nothing beyond the payload area is read.
            if (next.bytes > size - _taken) next = {Form::absent, 0};
            _form[i] = next.form;
            _taken += next.bytes;
            _start[_count] = unsigned(_taken);
            _codedCount += next.form == Form::coded;
            if (next.form == Form::damaged) break;
        }
        if (_codedCount) read(size);
    }

    void write(const PairOffsets& offsets, const std::uint8_t* damaged) {
        for (unsigned v = 0; _codedCount && v < L::vectors; ++v) {
            V row[kPositions];
            _samples.toRows(v, row);
            P::rebuild(_plans[v], row);
            if constexpr (Cells<F>::movesTogether) {
                if (_codedCount == L::columns) {
                    Cells<F>::scatterRows(v, row, _subblocks, offsets);
                    continue;
                }
            }
            _samples.fromRows(v, row);
        }
        if (Cells<F>::movesTogether && _codedCount == L::columns) return;
        for (unsigned i = 0; i < _count; ++i) {
            std::uint8_t* pixels = _subblocks[i].pixels;
            if (_form[i] == Form::coded) {
                _samples.scatter(i, pixels, offsets);
                continue;
            }
            const std::uint8_t* payload = _payload + _start[i];
            switch (_form[i]) {
                case Form::stored:
                    for (unsigned p = 0; p < kPositions / 2; ++p) {
                        std::memcpy(pixels + offsets[p], payload + p * kPairBytes, kPairBytes);
                    }
                    break;
                case Form::packed:
                    readPacked(payload, i, L::cells);
                    _samples.scatter(i, pixels, offsets);
                    break;
                case Form::constant:
                    writeConstant(payload, pixels, offsets);
                    break;
                case Form::absent:
                    fill(pixels, offsets, kZero.data());
                    break;
                case Form::damaged:
                    fill(pixels, offsets, damaged);
                    break;
                case Form::coded:
                case Form::overBudget:
                    break;
            }
        }
    }

    using Sample = std::array<std::uint8_t, 16>;
    static constexpr std::size_t kPairBytes = 2 * traits.bytes;
    static constexpr Sample kZero{};
    static constexpr Sample kMagenta = [] {
        Sample sample{};
        for (unsigned c = 0; c < traits.channels; ++c) {
            const unsigned lo = traits.channel[c].lo;
            for (unsigned bit = lo; c != 1 && bit < lo + traits.channel[c].bits; ++bit) {
                sample[bit / 8] |= std::uint8_t(1 << bit % 8);
            }
        }
        return sample;
    }();

    static void fill(std::uint8_t* pixels, const PairOffsets& offsets, const std::uint8_t* sample) {
        std::uint8_t pair[kPairBytes];
        std::memcpy(pair, sample, traits.bytes);
        std::memcpy(pair + traits.bytes, sample, traits.bytes);
        for (const std::size_t offset : offsets) std::memcpy(pixels + offset, pair, kPairBytes);
    }
    static void writeConstant(const std::uint8_t* payload, std::uint8_t* pixels,
                              const PairOffsets& offsets) {
        std::uint8_t packed[traits.constantBytes() + 8] = {};
        std::memcpy(packed, payload, traits.constantBytes());
        if constexpr (traits.wordCode() != 0) {
            std::uint8_t sample[8];
            BitReader stream(packed);
            Stream::take(stream, sample, Stream::kSample);
            fill(pixels, offsets, sample);
        } else {
            fill(pixels, offsets, packed);
        }
    }
    void readPacked(const std::uint8_t* payload, unsigned i, unsigned cells) {
        std::uint8_t packed[traits.rawBytes() + 8] = {};
        std::memcpy(packed, payload, traits.rawBytes());
        BitReader stream(packed);
        for (unsigned cell = 0; cell < cells; ++cell) {
            Stream::takeCell(stream, _samples.at(cell, i), Stream::kCell);
        }
    }

    /// How far the fields of a damaged subblock may reach beyond its payload, in bytes. It does not
    /// matter what they find there: the subblock is known to be damaged by where its stream ends.
    static constexpr std::size_t kBeyond = 80 + 32 * L::sampleBytes;

    /// Reads the streams of the coded subblocks. What a field says about those that follow is
    /// worked out for all subblocks at once, so each step reads one part of every stream.
    void read(std::size_t size) {
        // Streams are read where they are if the payload area goes on behind them.
        std::uint8_t copy[L::columns * 32 * traits.bytes + kBeyond];
        const std::uint8_t* payload = _payload;
        if (_taken + kBeyond > size) {
            std::memcpy(copy, payload, _taken);
            payload = copy;
        }
        if (_codedCount < L::columns) {
            for (Plan<F>& plan : _plans) plan.mode = plan.widthField = plan.reductions = V{};
        }

        unsigned position[L::columns];
        for (unsigned i = 0; i < _count; ++i) {
            if (_form[i] != Form::coded) continue;
            BitReader stream(payload + _start[i]);
            Plan<F>& plan = planOf(i);
            Stream::take(stream, Stream::lanes(plan.mode, i), Stream::kModes);
            if constexpr (traits.headerModeBits != 0) {
                *Stream::lanes(plan.mode, i) |= _subblocks[i].header >> (8 - traits.headerModeBits);
            }
            Stream::take(stream, Stream::lanes(plan.widthField, i), Stream::kWidths);
            stream.skip(traits.pad);
            Stream::take(stream, Stream::lanes(plan.base, i), Stream::kSample);
            Stream::take(stream, Stream::lanes(plan.reductions, i),
                         Stream::reductions(plan.mode, i));
            position[i] = stream.position();
        }
        typename Stream::RegionMasks masks;
        for (unsigned v = 0; v < L::vectors; ++v) {
            P::expect(_plans[v]);
            for (unsigned r = 0; r < 4; ++r) masks[r].fromRow(v, _plans[v].regionMask[r]);
        }
        readResiduals(payload, position, masks);
    }

    /// A function of its own, for it needs all registers.
    __attribute__((noinline)) void readResiduals(const std::uint8_t* payload,
                                                 const unsigned* position,
                                                 const typename Stream::RegionMasks& masks) {
        for (unsigned i = 0; i < _count; ++i) {
            if (_form[i] != Form::coded) continue;
            BitReader stream(payload + _start[i], position[i]);
            Plan<F>& plan = planOf(i);
            Stream::take(stream, Stream::lanes(plan.offset, i),
                         Stream::fieldsOf(plan.offsetMask, i));
            if (plan.hasPlanes) readGradients(stream, plan, i);
            const unsigned end = Stream::takeResiduals(stream, _samples, i, masks);
            // A sound stream ends in the last unit of its payload.
            const unsigned bytes = _start[i + 1] - _start[i];
            if (8 * bytes - end >= 8 * traits.unit || !Stream::isZero(plan.impossible, i)) {
                _form[i] = Form::damaged;
                _count = i + 1;
                _taken = _start[i];
                --_codedCount;
                break;
            }
        }
    }

    Plan<F>& planOf(unsigned i) { return _plans[L::vectors == 1 ? 0 : i / L::columnsPerVector]; }

    static void readGradients(BitReader& stream, Plan<F>& plan, unsigned i) {
        for (unsigned c = 0; c < traits.channels; ++c) {
            if ((Stream::lane(plan.mode, i, c) & 3) != plane) continue;
            const unsigned bits = traits.channel[c].bits, half = bits / 2;
            for (V* gradient : {&plan.gradientX, &plan.gradientY}) {
                const std::uint64_t sign = half ? 1ull << (half - 1) : 0;
                const std::uint64_t value = ((stream.read(half) & lowBits(half)) ^ sign) - sign;
                const auto lane = typename L::Lane(value << (traits.lane - bits));
                std::memcpy(Stream::lanes(*gradient, i) + c * sizeof lane, &lane, sizeof lane);
            }
        }
    }

    const SubblockToDecode* _subblocks;
    const std::uint8_t* _payload;
    unsigned _count = 0, _codedCount = 0;
    std::size_t _taken = 0;
    unsigned _start[L::columns + 1] = {0};  // and where the last payload ends
    Form _form[L::columns];
    Plan<F> _plans[L::vectors];
    Cells<F> _samples;  // first their residuals
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
