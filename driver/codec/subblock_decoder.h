/// From payloads to pixels: reads the streams of a row of subblocks, then rebuilds all of their
/// samples at once.
#pragma once

#include <algorithm>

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
    using Form = PayloadForm;
    static constexpr const FormatTraits& traits = L::traits;

public:
    static const std::uint8_t* decode(const SubblockToDecode* subblocks, unsigned count,
                                      const SampleOrder& order, unsigned footprint,
                                      std::size_t areaSize, bool magenta) {
        const std::uint8_t *payload = nullptr, *end = nullptr;
        while (count) {
            enter(*subblocks, areaSize, payload, end);
            const Payload next = payloadOf(traits, footprint, subblocks->header);
            if (next.form == Form::stored && next.bytes <= std::size_t(end - payload)) {
                if (subblocks->pixels) Samples<F>::copyTo(subblocks->pixels, order, payload);
                payload += next.bytes;
                ++subblocks;
                --count;
                continue;
            }
            SubblockDecoder group;
            group.find(subblocks, std::min(count, L::columns), footprint, areaSize, payload, end);
            if (group._codedCount) group.read();
            group.write(order, magenta ? kMagenta.data() : kZero.data());
            subblocks += group._count;
            count -= group._count;
            payload = group._payload[group._count];
            end = group._end[group._count - 1];
        }
        return payload;
    }

private:
    /// The first subblock of a macroblock says where its payload area is.
    static void enter(const SubblockToDecode& subblock, std::size_t areaSize,
                      const std::uint8_t*& payload, const std::uint8_t*& end) {
        if (!subblock.payload) return;
        payload = subblock.payload;
        end = payload + areaSize;
    }

    /// Where a payload begins is known only when those before it are known to be sound: the group
    /// ends behind the first damaged subblock, which takes no bytes.
    void find(const SubblockToDecode* subblocks, unsigned count, unsigned footprint,
              std::size_t areaSize, const std::uint8_t* payload, const std::uint8_t* end) {
        _subblocks = subblocks;
        while (_count < count) {
            const unsigned i = _count++;
            enter(subblocks[i], areaSize, payload, end);
            Payload next = payloadOf(traits, footprint, subblocks[i].header);
            // Nothing beyond the payload area is read.
            if (next.bytes > std::size_t(end - payload)) next = {Form::absent, 0};
            _form[i] = next.form;
            _bytes[i] = unsigned(next.bytes);
            _payload[i] = payload;
            _end[i] = end;
            payload += next.bytes;
            _codedCount += next.form == Form::coded;
            _isWanted |= subblocks[i].pixels != nullptr;
            if (next.form == Form::damaged) break;
        }
        _payload[_count] = payload;
    }

    void write(const SampleOrder& order, const std::uint8_t* damaged) {
        if (!_isWanted) return;
        if (_codedCount) writeCoded(order);
        if (_codedCount == _count) return;
        for (unsigned i = 0; i < _count; ++i) {
            std::uint8_t* const pixels = _subblocks[i].pixels;
            if (!pixels) continue;
            const std::uint8_t* const payload = _payload[i];
            switch (_form[i]) {
                case Form::stored:
                    Samples<F>::copyTo(pixels, order, payload);
                    break;
                case Form::packed:
                    writePacked(payload, pixels, order);
                    break;
                case Form::constant:
                    writeConstant(payload, pixels, order);
                    break;
                case Form::absent:
                    Samples<F>::fill(pixels, order, kZero.data());
                    break;
                case Form::damaged:
                    Samples<F>::fill(pixels, order, damaged);
                    break;
                case Form::coded:
                case Form::overBudget:
                    break;
            }
        }
    }

    void writeCoded(const SampleOrder& order) {
        _samples.toRows();
        Stream::unpack(_plan, _samples.row);
        P::rebuild(_plan, _samples.row);
        std::uint8_t* pixels[L::columns];
        for (unsigned i = 0; i < L::columns; ++i) {
            pixels[i] = i < _count && _form[i] == Form::coded ? _subblocks[i].pixels : nullptr;
        }
        Samples<F>::scatter(_samples.row, order, pixels);
    }

    using Sample = std::array<std::uint8_t, 16>;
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

    static void writeConstant(const std::uint8_t* payload, std::uint8_t* pixels,
                              const SampleOrder& order) {
        std::uint8_t packed[traits.constantBytes() + 8] = {};
        std::memcpy(packed, payload, traits.constantBytes());
        if constexpr (traits.wordCode() != 0) {
            std::uint8_t sample[8];
            BitReader stream(packed);
            Stream::take(stream, sample, Stream::kSample);
            Samples<F>::fill(pixels, order, sample);
        } else {
            Samples<F>::fill(pixels, order, packed);
        }
    }
    static void writePacked(const std::uint8_t* payload, std::uint8_t* pixels,
                            const SampleOrder& order) {
        std::uint8_t packed[traits.rawBytes() + 8] = {}, stored[kPositions * traits.bytes];
        std::memcpy(packed, payload, traits.rawBytes());
        BitReader stream(packed);
        for (std::size_t at = 0; at < sizeof stored; at += Cells<F>::bytes) {
            Stream::takeCell(stream, stored + at, Stream::kCell);
        }
        Samples<F>::copyTo(pixels, order, stored);
    }

    /// How far the fields of a damaged subblock may reach beyond its payload, in bytes. It does not
    /// matter what they find there: the subblock is known to be damaged by where its stream ends.
    static constexpr std::size_t kBeyond = 80 + 32 * L::sampleBytes;

    /// Reads the streams of the coded subblocks. What a field says about those that follow is
    /// worked out for all subblocks at once, so each step reads one part of every stream.
    void read() {
        // Streams are read where they are if the payload area goes on behind them.
        std::uint8_t copies[L::columns][traits.rawBytes() + kBeyond];
        const std::uint8_t* payload[L::columns];
        if (_codedCount < L::columns) _plan.mode = _plan.widthField = _plan.reductions = V{};

        unsigned position[L::columns];
        for (unsigned i = 0; i < _count; ++i) {
            if (_form[i] != Form::coded) continue;
            payload[i] = _payload[i];
            if (std::size_t(_end[i] - _payload[i]) < _bytes[i] + kBeyond) {
                std::memcpy(copies[i], _payload[i], _bytes[i]);
                payload[i] = copies[i];
            }
            BitReader stream(payload[i]);
            Stream::take(stream, Stream::lanes(_plan.mode, i), Stream::kModes,
                         _subblocks[i].header >> (8 - traits.headerModeBits));
            Stream::take(stream, Stream::lanes(_plan.widthField, i), Stream::kWidths);
            stream.skip(traits.pad);
            Stream::take(stream, Stream::lanes(_plan.base, i), Stream::kSample);
            Stream::take(stream, Stream::lanes(_plan.reductions, i),
                         Stream::reductions(_plan.mode, i));
            position[i] = stream.position();
        }
        P::expect(_plan);
        const auto masks = Stream::template masksOf<false>(_plan);
        _isWanted ? readResiduals<true>(payload, position, masks)
                  : readResiduals<false>(payload, position, masks);
    }

    /// A function of its own, for it needs all registers. Even where nobody wants the samples, it
    /// has to find out which streams are damaged.
    template <bool wanted>
    __attribute__((noinline)) void readResiduals(const std::uint8_t* const* payload,
                                                 const unsigned* position,
                                                 const typename Stream::RegionMasks& masks) {
        for (unsigned i = 0; i < _count; ++i) {
            if (_form[i] != Form::coded) continue;
            BitReader stream(payload[i], position[i]);
            Stream::take(stream, Stream::lanes(_plan.offset, i),
                         Stream::fieldsOf(_plan.offsetMask, i));
            if (_plan.hasPlanes) readGradients(stream, i);
            const unsigned bits = wanted ? Stream::takeResiduals(stream, _samples, i, masks)
                                         : Stream::endOfResiduals(stream, i, masks);
            // A sound stream ends in the last unit of its payload.
            if (8 * _bytes[i] - bits >= 8 * traits.unit || !Stream::isZero(_plan.impossible, i)) {
                _form[i] = Form::damaged;
                _count = i + 1;
                _codedCount = unsigned(std::count(_form, _form + i, Form::coded));
                _payload[_count] = _payload[i];
                break;
            }
        }
    }

    void readGradients(BitReader& stream, unsigned i) {
        for (unsigned c = 0; c < traits.channels; ++c) {
            if ((Stream::lane(_plan.mode, i, c) & 3) != plane) continue;
            const unsigned bits = traits.channel[c].bits, half = bits / 2;
            for (V* gradient : {&_plan.gradientX, &_plan.gradientY}) {
                const std::uint64_t sign = half ? 1ull << (half - 1) : 0;
                const std::uint64_t value = ((stream.read(half) & lowBits(half)) ^ sign) - sign;
                const auto lane = typename L::Lane(value << (traits.lane - bits));
                std::memcpy(Stream::lanes(*gradient, i) + c * sizeof lane, &lane, sizeof lane);
            }
        }
    }

    const SubblockToDecode* _subblocks;
    unsigned _count = 0, _codedCount = 0;
    bool _isWanted = false;  // some of its subblocks are
    Form _form[L::columns];
    unsigned _bytes[L::columns];
    const std::uint8_t* _payload[L::columns + 1];  // and where the next one begins
    const std::uint8_t* _end[L::columns];          // of the payload area
    Plan<F> _plan;
    Cells<F> _samples;  // first their residuals
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
