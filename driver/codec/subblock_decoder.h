/// From payloads to pixels: reads the streams of a group of subblocks, then rebuilds all of their
/// samples at once.
#pragma once

#include "driver/codec/subblock_stream.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

template <PixelFormat F>
class SubblockDecoder {
    using L = Lanes<F>;
    using V = typename L::Values;
    using P = Predictor<F>;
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
    enum class Form : std::uint8_t {
        absent,
        constant,
        stored,  // as in memory
        packed,  // without the unused bits of 16-bit containers
        overBudget,
        coded,
        damaged
    };
    static Form formOf(std::uint8_t header, unsigned footprint) {
        if (header == 0) return Form::absent;
        if (footprint && header >= kOverBudget) return Form::overBudget;
        if (header == traits.rawCode()) return traits.wordCode() ? Form::packed : Form::stored;
        if (header == traits.wordCode()) return Form::stored;
        if (header == traits.constantCode()) return Form::constant;
        return payloadBytes(traits, footprint, header) ? Form::coded : Form::damaged;
    }

    /// Where a payload begins is known only when those before it are known to be sound: the group
    /// ends behind the first damaged subblock, which takes no bytes.
    SubblockDecoder(const SubblockToDecode* subblocks, unsigned count, unsigned footprint,
                    const std::uint8_t* payload, std::size_t size)
        : _subblocks(subblocks), _payload(payload) {
        unsigned coded = 0;
        while (_count < count) {
            const unsigned i = _count++;
            const std::size_t bytes = payloadBytes(traits, footprint, subblocks[i].header);
            _start[i] = _taken;
            // Nothing beyond the payload area is read.
            const bool inside = bytes <= size - _taken;
            _form[i] = inside ? formOf(subblocks[i].header, footprint) : Form::absent;
            if (_form[i] == Form::damaged) break;
            if (_form[i] == Form::coded) _coded[coded++] = std::uint8_t(i);
            if (inside) _taken += bytes;
        }
        _start[_count] = _taken;
        if (coded) decode(coded);
    }

    void write(const PairOffsets& offsets, const std::uint8_t* damaged) {
        for (unsigned i = 0; i < _count; ++i) {
            std::uint8_t* pixels = _subblocks[i].pixels;
            const std::uint8_t* payload = _payload + _start[i];
            switch (_form[i]) {
                case Form::coded:
                    _samples.scatter(i, pixels, offsets);
                    break;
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
            Stream::takeCell(stream, _samples.bytes[cell][i], Stream::kCell);
        }
    }

    /// How far fields may reach beyond a payload before it is known to be damaged, in bytes.
    static constexpr std::size_t kBeyond = 128;

    /// Reads the streams of the coded subblocks and rebuilds their samples. What a field says about
    /// those that follow is worked out for all subblocks at once, so each step reads one part of
    /// every stream.
    void decode(unsigned coded) {
        std::uint8_t payload[L::columns * 32 * traits.bytes + kBeyond];
        const std::size_t first = _start[_coded[0]], size = _start[_coded[coded - 1] + 1] - first;
        std::memcpy(payload, _payload + first, size);
        std::memset(payload + size, 0, kBeyond);
        BitReader streams[L::columns];
        Plan<F> plans[L::vectors] = {};
        const auto eachCoded = [&](auto step) {
            for (unsigned k = 0; k < coded; ++k) {
                const unsigned i = _coded[k];
                step(i, streams[i], plans[i / L::columnsPerVector]);
            }
        };

        eachCoded([&](unsigned i, BitReader& stream, Plan<F>& plan) {
            stream = BitReader(payload + _start[i] - first);
            Stream::take(stream, Stream::lanes(plan.mode, i), Stream::kModes);
            if constexpr (traits.headerModeBits != 0) {
                *Stream::lanes(plan.mode, i) |= _subblocks[i].header >> (8 - traits.headerModeBits);
            }
            Stream::take(stream, Stream::lanes(plan.widthField, i), Stream::kWidths);
            stream.skip(traits.pad);
            Stream::take(stream, Stream::lanes(plan.base, i), Stream::kSample);
        });
        for (Plan<F>& plan : plans) P::expectOptions(plan);
        eachCoded([&](unsigned i, BitReader& stream, Plan<F>& plan) {
            Stream::take(stream, Stream::lanes(plan.reductions, i),
                         Stream::fieldsOf(plan.reductionMask, i));
            Stream::take(stream, Stream::lanes(plan.offset, i),
                         Stream::fieldsOf(plan.offsetMask, i));
            readGradients(stream, plan, i);
        });
        for (Plan<F>& plan : plans) P::expectResiduals(plan);
        eachCoded([&](unsigned i, BitReader& stream, Plan<F>& plan) {
            if (i >= _count) return;
            if (isSound(stream, plan, i)) {
                for (unsigned r = 0; r < 4; ++r) {
                    Stream::takeResiduals(stream, _samples, i, plan.regionMask[r], r);
                }
            } else {
                _form[i] = Form::damaged;
                _count = i + 1;
                _taken = _start[i];
            }
        });
        for (unsigned v = 0; v < L::vectors; ++v) {
            V row[kPositions];
            _samples.toRows(v, row);
            P::rebuild(plans[v], row);
            _samples.fromRows(v, row);
        }
    }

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

    /// Whether the stream ends in the last unit of its payload, and no region is narrower than 0.
    bool isSound(const BitReader& stream, const Plan<F>& plan, unsigned i) const {
        unsigned bits = stream.position();
        for (unsigned r = 0; r < 4; ++r) {
            for (const WordFields& fields : Stream::fieldsOf(plan.regionMask[r], i)) {
                bits += fields.bits() * (r ? 8 : 7);
            }
        }
        bool possible = true;
        for (unsigned c = 0; c < traits.channels; ++c) {
            possible &= Stream::lane(plan.impossible, i, c) == 0;
        }
        constexpr unsigned unit = 8 * traits.unit;
        return possible && (bits + unit - 1) / unit * traits.unit == _start[i + 1] - _start[i];
    }

    const SubblockToDecode* _subblocks;
    const std::uint8_t* _payload;
    unsigned _count = 0;
    std::size_t _taken = 0;
    std::size_t _start[L::columns + 1];
    Form _form[L::columns];
    std::uint8_t _coded[L::columns];
    Cells<F> _samples;
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
