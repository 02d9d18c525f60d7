/// The compressed texture format stated literally: position by position, bit by bit, and slow. The
/// tests hold the driver's codec against it. It shares nothing with that codec but the table of
/// formats, and it must stay that way.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <vector>

#include "driver/codec/codec.h"

namespace reference {

using Zarn::HalvaneCompressionGen2::FormatTraits;
using Zarn::HalvaneCompressionGen2::kFormats;
using Zarn::HalvaneCompressionGen2::PixelFormat;
using Zarn::HalvaneCompressionGen2::SubblockOrder;

struct Point {
    unsigned x, y;
};

/// Splits interleaved coordinates, x in the even bits.
constexpr Point deinterleave(unsigned bits) {
    // Takes five bits, three for x and two for y. Position 7 is 00111 in binary and gives x = 3, y
    // = 1; position 31 gives the last place, x = 7, y = 3.
    return {(bits & 1) | (bits >> 1 & 2) | (bits >> 2 & 4), (bits >> 1 & 1) | (bits >> 2 & 2)};
}

// Keeps the value modulo 2 to the power of bits, also for negative values: low(-1, 8) is 255.
constexpr std::int64_t low(std::int64_t value, unsigned bits) {
    return value & ((std::int64_t(1) << bits) - 1);
}
// Reads the low bits as two's complement. For 255 in 8 bits, 255 ^ 128 is 127, and 127 - 128 is
// -1. Zero bits need their own case because the sign would be shifted by -1.
constexpr std::int64_t signedLow(std::int64_t value, unsigned bits) {
    if (bits == 0) return 0;
    const std::int64_t sign = std::int64_t(1) << (bits - 1);
    return (low(value, bits) ^ sign) - sign;
}
// The fewest bits that hold the value in two's complement: 0 for 0, 1 for -1, 2 for 1 or -2, 3 for
// 3.
constexpr unsigned signedWidth(std::int64_t value) {
    return value == 0 ? 0 : std::bit_width(std::uint64_t(value < 0 ? ~value : value)) + 1;
}

// Collects bits from the lowest up. It has the same field(), signedField() and size() as
// BitSource, so that transfer() can write with one and read with the other.
class BitString {
public:
    void put(std::int64_t value, unsigned count) {
        for (unsigned i = 0; i < count; ++i) _bits.push_back(value >> i & 1);
    }
    void field(std::int64_t value, unsigned count) { put(value, count); }
    void signedField(std::int64_t value, unsigned count) { put(value, count); }
    std::size_t size() const { return _bits.size(); }
    /// Writes `bytes` bytes, zeros behind the last bit.
    void copyTo(std::uint8_t* to, std::size_t bytes) const {
        std::fill_n(to, bytes, std::uint8_t(0));
        // There is no check against the size: the caller must give at least as many bytes as the
        // collected bits fill.
        for (std::size_t i = 0; i < _bits.size(); ++i) to[i / 8] |= _bits[i] << i % 8;
    }

private:
    std::vector<bool> _bits;
};

/// Reads zeros behind the end.
class BitSource {
public:
    BitSource(const std::uint8_t* bytes, std::size_t size, std::size_t at = 0)
        : _bytes(bytes), _size(size), _at(at) {}
    // The position moves on even behind the end, so size() tells how many bits the fields asked
    // for, not how many there were. decode() depends on this to notice a stream that is too short.
    std::int64_t take(unsigned count) {
        std::int64_t value = 0;
        for (unsigned i = 0; i < count; ++i, ++_at) {
            if (_at / 8 < _size) value |= std::int64_t(_bytes[_at / 8] >> _at % 8 & 1) << i;
        }
        return value;
    }
    void field(std::int64_t& value, unsigned count) { value = take(count); }
    // The sign has to be restored here, since take() returns plain bits. A count of 0 gives 0.
    void signedField(std::int64_t& value, unsigned count) { value = signedLow(take(count), count); }
    std::size_t size() const { return _at; }

private:
    const std::uint8_t* _bytes;
    std::size_t _size, _at;
};

using Sample = std::array<std::int64_t, 4>;   // its channels
using Samples = std::array<Sample, 32>;       // a subblock, by position
using Values = std::array<std::int64_t, 32>;  // one of its channels

// These are the two low bits of a mode. Since flat has both bits set, or-ing it in turns any other
// prediction into flat.
enum Prediction : unsigned { first, tree, plane, flat };
enum ModeBit : unsigned { reduced = 4, shifted = 8, crossed = 16 };

/// The position that predicts each position of a tree; 7 is the root.
constexpr std::array<unsigned, 32> kParent{1,  4,  3, 6,  7,  7,  7,  7,  9,  12, 11,
                                           12, 7,  7, 12, 13, 7,  16, 7,  18, 17, 20,
                                           19, 22, 7, 24, 24, 24, 25, 28, 27, 30};

/// How one channel of a subblock is coded.
struct ChannelCode {
    unsigned mode = flat, width = 0;
    // The base is the value at basePosition(). The offset is added to residuals when they are
    // stored and taken off again in rebuild().
    std::int64_t base = 0, offset = 0, gx = 0, gy = 0;
    // Bits saved per residual, one number for each run of eight positions.
    std::array<std::int64_t, 4> reduction{};
    Values residual{};  // as stored, the offset included

    unsigned prediction() const { return mode & 3; }
    unsigned basePosition() const { return prediction() == tree ? 7 : 0; }
    // The reduction must not exceed the width, or the result wraps to a huge count. transfer()
    // checks this before it asks for the first residual.
    unsigned bitsAt(unsigned m) const { return width - reduction[m / 8]; }
    /// The position whose residual stands in slot `m` of the stream.
    unsigned inSlot(unsigned m) const { return m == basePosition() ? 0 : m; }
    // Counts 31 slots, as the base position needs no residual. A tree has its base at position 7,
    // so slot 7 carries the residual of position 0; both lie in the first run of eight and have
    // the same width.
    unsigned residualBits() const {
        unsigned sum = 0;
        for (unsigned m = 1; m < 32; ++m) sum += bitsAt(m);
        return sum;
    }
    // A tree needs the parent's value in v already, which is why rebuild() visits positions in a
    // special order. Without a plane, gx and gy are 0 and the prediction is the base.
    std::int64_t predict(const Values& v, unsigned m) const {
        if (prediction() == tree) return v[kParent[m]];
        return base + gx * deinterleave(m).x + gy * deinterleave(m).y;
    }
};

using Codes = std::array<ChannelCode, 4>;

// The model of one codec. Encoding loads 32 samples by position, lets plan() find the cheapest
// code for each channel, and writes the codes with transfer(). Decoding reads them back through
// the same transfer(), and rebuild() undoes the predictions before the samples are stored. Headers
// carry the form and length of each payload, and nothing else marks where one ends.
class ReferenceCodec {
public:
    ReferenceCodec(PixelFormat format, unsigned samples, unsigned setting, SubblockOrder order,
                   unsigned footprint)
        : _format(format),
          _t(kFormats[unsigned(format)]),
          _samples(samples),
          _setting(setting),
          _order(order),
          _footprint(footprint) {}

    // Geometry, in pixels and bytes.
    Point subblock() const { return {_samples == 1 ? 8u : 4u, _samples == 4 ? 2u : 4u}; }
    Point macroblock() const {
        if (_order == SubblockOrder::interchangeTiles) return {32, 32};
        return {_samples == 4 ? 8u : 16u, _samples == 1 ? 16u : 8u};
    }
    unsigned subblocks() const { return _order == SubblockOrder::interchangeTiles ? 32 : 8; }
    std::size_t budget() const { return _footprint ? _t.budget[_footprint] : 32 * _t.bytes; }
    std::size_t pixelBytes() const { return _samples * _t.bytes; }
    std::size_t rowBytes() const { return macroblock().x * pixelBytes(); }
    // Subblocks do not follow each other row by row in each order. With one sample in the native
    // order, k = 5 is column 0, row 3 and so pixel (0, 12); with two samples it is column 3, row 0
    // and so pixel (12, 0).
    Point subblockPixel(unsigned k) const {
        constexpr std::array<Point, 8> native{
            {{0, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}}};
        const Point at = _order == SubblockOrder::interchangeTiles ? Point{k % 4, k / 4}
                         : _order == SubblockOrder::interchange    ? Point{k % 2, k / 2}
                         : _samples == 2 ? Point{k / 4 * 2 + k % 2, k / 2 % 2}
                                         : native[k];
        return {at.x * subblock().x, at.y * subblock().y};
    }

    /// Where the sample at position `m` lies in its subblock.
    std::size_t offsetOf(unsigned m, std::size_t stride) const {
        // The samples of a pixel lie side by side. With two samples, position 5 is sample 1 of
        // pixel 2, which is at (0, 1), so it lies one stride and one sample from the start.
        const Point pixel = deinterleave(m / _samples);
        return pixel.y * stride + (pixel.x * _samples + m % _samples) * _t.bytes;
    }
    std::size_t offsetOfSubblock(unsigned k, std::size_t stride) const {
        return subblockPixel(k).y * stride + subblockPixel(k).x * pixelBytes();
    }

    /// The stored word of a sample.
    void store(const Sample& sample, std::uint8_t* word) const {
        // Fills the gap below each channel with zeros, so channels must be listed from the lowest
        // bit up and must not overlap. Higher bits of a sample are dropped, which makes -1 a
        // channel of ones.
        BitString bits;
        for (unsigned c = 0; c < _t.channels; ++c) {
            bits.put(0, _t.channel[c].lo - bits.size());
            bits.put(sample[c], _t.channel[c].bits);
        }
        bits.copyTo(word, _t.bytes);
    }

    std::size_t compressSubblock(std::uint8_t* payload, std::uint8_t& header,
                                 const std::uint8_t* source, std::size_t stride, unsigned width,
                                 unsigned height) const {
        Samples q{};
        std::uint32_t valid = 0;
        for (unsigned m = 0; m < 32; ++m) {
            const Point pixel = deinterleave(m / _samples);
            // Pixels outside the size are not read from the source. They stay 0 in q and unmarked
            // in valid, and plan() gives them a residual of 0.
            if (pixel.x >= width || pixel.y >= height) continue;
            valid |= 1u << m;
            q[m] = load(source + offsetOf(m, stride));
        }
        return encode(q, valid, payload, header);
    }

    std::size_t decompressSubblock(std::uint8_t* to, std::size_t stride,
                                   const std::uint8_t* payload, std::uint8_t header) const {
        // Nothing is written for such a header, so the pixels at the target stay as they were, yet
        // the whole budget counts as taken.
        if (_footprint && header >= 0xF0) return budget();
        Samples q{};
        std::size_t taken = payloadBytes(header);
        BitSource source(payload, taken);
        // Words are copied whole, with the bits that belong to no channel, while the other forms
        // store those bits as 0. Header 0 is kept out because it means a subblock of zeros without
        // payload.
        if (header != 0 && header == _t.wordCode()) {
            for (unsigned m = 0; m < 32; ++m) {
                std::memcpy(to + offsetOf(m, stride), payload + m * _t.bytes, _t.bytes);
            }
            return taken;
        }
        if (header == _t.rawCode()) {
            for (Sample& sample : q) sample = takePacked(source);
        } else if (header == _t.constantCode()) {
            q.fill(takePacked(source));
        } else if (header != 0 && !decode(payload, header, q)) {
            // A damaged stream fills the whole subblock and takes nothing, so the next subblock of
            // a macroblock is read from the same place.
            q.fill(errorSample());
            taken = 0;
        }
        for (unsigned m = 0; m < 32; ++m) store(q[m], to + offsetOf(m, stride));
        return taken;
    }

    void compressMacroblock(const std::uint8_t* source, std::size_t stride, std::uint8_t* payload,
                            std::uint8_t* headers, unsigned width, unsigned height) const {
        for (unsigned k = 0; k < subblocks(); ++k) {
            const Point at = subblockPixel(k);
            headers[k] = 0;
            if (at.x >= width || at.y >= height) continue;
            // Payloads follow each other without gaps, each starting where the size returned for
            // the one before ends. The size passed on may exceed a subblock, which does no harm as
            // it only serves as a limit.
            payload += compressSubblock(payload, headers[k], source + offsetOfSubblock(k, stride),
                                        stride, width - at.x, height - at.y);
        }
    }

    void decompressMacroblock(std::uint8_t* to, const std::uint8_t* payload,
                              const std::uint8_t* headers) const {
        // Bytes that the macroblock still has. A header that asks for more is treated as 0, which
        // gives zeros and takes nothing, so this count cannot wrap below 0.
        std::size_t left = subblocks() * budget();
        for (unsigned k = 0; k < subblocks(); ++k) {
            const bool inside = payloadBytes(headers[k]) <= left;
            const std::size_t taken = decompressSubblock(
                to + offsetOfSubblock(k, rowBytes()), rowBytes(), payload, inside ? headers[k] : 0);
            payload += taken;
            left -= taken;
        }
    }

    /// What the decoder may read for a header.
    std::size_t payloadBytes(std::uint8_t header) const {
        // The special headers must be tested before the length is worked out, because their low
        // bits are no length. With two mode bits in the header and a unit of 1, 0xC3 means (0xC3 &
        // 0x3F) + 1 = 4 bytes. Lengths above the capacity give 0, which decode() rejects.
        if (header == 0) return 0;
        if (_footprint && header >= 0xF0) return budget();
        if (header == _t.rawCode()) return _t.rawBytes();
        if (header == _t.wordCode()) return 32 * _t.bytes;
        if (header == _t.constantCode()) return _t.constantBytes();
        const std::size_t bytes = ((header & (0xFF >> _t.headerModeBits)) + 1) * _t.unit;
        return bytes > _t.capacity(_footprint) ? 0 : bytes;
    }

    /// The header under which the stream at `payload` is sound, with `mode` in its top bits; 0 when
    /// there is none.
    std::uint8_t soundHeader(const std::uint8_t* payload, std::size_t size, unsigned mode) const {
        Codes codes;
        // The length in this header is a placeholder: read() uses its mode bits alone and finds
        // the real length from the fields, which then goes into the header returned.
        const std::size_t bytes = read(payload, size, codedHeader(mode, _t.unit), codes);
        if (bytes == 0 || bytes > _t.capacity(_footprint)) return 0;
        const std::uint8_t header = codedHeader(mode, bytes);
        // A mode and length can add up to the number of a special header, and the decoder would
        // then take the stream for that other form.
        const bool otherForm = (_footprint && header >= 0xF0) || header == _t.rawCode() ||
                               header == _t.wordCode() || header == _t.constantCode();
        return otherForm ? 0 : header;
    }

private:
    std::uint8_t codedHeader(unsigned mode, std::size_t bytes) const {
        const unsigned inHeader = _t.headerModeBits;
        // With three mode bits and a unit of 1, mode 6 and 4 bytes give 6 << 5 | 3 = 0xC3. The
        // length must be a whole number of units and at least one.
        return (low(mode, inHeader) << (8 - inHeader)) | (bytes / _t.unit - 1);
    }
    Sample load(const std::uint8_t* word) const {
        Sample sample{};
        for (unsigned c = 0; c < _t.channels; ++c) {
            sample[c] = BitSource(word, _t.bytes, _t.channel[c].lo).take(_t.channel[c].bits);
        }
        return sample;
    }
    void putPacked(const Sample& sample, BitString& to) const {
        for (unsigned c = 0; c < _t.channels; ++c) to.put(sample[c], _t.channel[c].bits);
    }
    Sample takePacked(BitSource& from) const {
        Sample sample{};
        for (unsigned c = 0; c < _t.channels; ++c) sample[c] = from.take(_t.channel[c].bits);
        return sample;
    }
    /// A loud colour in the formats that have one, else zeros.
    Sample errorSample() const {
        using enum PixelFormat;
        const std::array loud{R16,  RG16,   F11F11F10,  P1010102, R32,
                              RG32, RGBA16, RGBA10in16, RGBA32};
        if (!std::ranges::count(loud, _format)) return {};
        if (_format == P1010102 && _order == SubblockOrder::interchange) return {};
        return {-1, 0, -1, -1};
    }
    // Drops the low bits that the narrower channel lacks: a 6-bit reference of 21 counts as 10 for
    // a 5-bit channel. The reference must be at least as wide as the channel.
    std::int64_t refer(const Sample& sample, unsigned reference, unsigned c) const {
        return sample[reference] >> (_t.channel[_t.reference].bits - _t.channel[c].bits);
    }

    /// Codes channel `c` with one prediction; returns its cost, all ones when that is not possible.
    unsigned plan(const Samples& q, std::uint32_t valid, unsigned c, unsigned mode,
                  ChannelCode& code) const {
        // Tree starts from position 7 and plane takes its slopes from positions 1 and 2, so both
        // are refused unless the first eight positions are valid. A crossed mode has first as its
        // prediction and passes.
        if (mode % 4 != first && (valid & 0xFF) != 0xFF) return ~0u;
        const unsigned b = _t.channel[c].bits;
        Values v, e{};
        for (unsigned m = 0; m < 32; ++m) {
            v[m] = q[m][c] - (mode & crossed ? refer(q[m], _t.reference, c) : 0);
        }
        code = {.mode = mode};
        code.base = v[code.basePosition()];
        if (mode == plane) {
            // The slopes get half the bits of the channel and wrap if they are steeper; the
            // residuals make up the difference. For 10 + 3 * x, positions 0 and 1 hold 10 and 13,
            // so gx is 3.
            code.gx = signedLow(v[1] - v[0], b / 2);
            code.gy = signedLow(v[2] - v[0], b / 2);
        }
        for (unsigned m = 0; m < 32; ++m) {
            if (m == code.basePosition() || !(valid >> m & 1)) continue;
            // Differences wrap at the channel's width, so a step from 0 to 4095 in 12 bits costs
            // no more than -1. The decoder wraps in the same way.
            e[m] = signedLow(v[m] - code.predict(v, m), b);
        }
        const auto [lowest, highest] = std::ranges::minmax(e);
        const unsigned range = std::bit_width(std::uint64_t(highest - lowest));
        code.width = std::max(signedWidth(lowest), signedWidth(highest));
        // An offset moves lopsided residuals into a narrower signed range. Residuals 0 and 1 need
        // 2 bits, but their range fits in 1: the offset becomes -1 - 0 = -1, and they are stored
        // as -1 and 0. A range of 0 does not get here, as the width is then 0 too.
        if (code.width > range) {
            code.width = range;
            code.offset = -(std::int64_t(1) << (range - 1)) - lowest;
        }
        // A width of 0 would turn the mode into flat below, and the slopes would be lost.
        if (mode == plane) code.width = std::max(code.width, 1u);
        for (unsigned r = 0; r < 4; ++r) {
            // A run of eight without a valid position starts at the full width and so gets no
            // reduction. The need is measured without the offset, because a reduced run is stored
            // without it.
            unsigned need = valid >> 8 * r & 0xFF ? 0 : code.width;
            for (unsigned m = 8 * r; m < 8 * r + 8; ++m) need = std::max(need, signedWidth(e[m]));
            if (need >= code.width) continue;
            code.reduction[r] = std::min(code.width - need, (1u << _t.reductionBits) - 1);
        }
        if (code.width == 0) code.mode |= flat;
        if (code.reduction != std::array<std::int64_t, 4>{}) code.mode |= reduced;
        if (code.offset) code.mode |= shifted;
        for (unsigned m = 0; m < 32; ++m) {
            code.residual[m] = e[m] + (code.reduction[m / 8] ? 0 : code.offset);
        }
        // This has to equal the bits that transfer() writes beyond the fixed ones, since encode()
        // derives the length in the header from it.
        return code.residualBits() + (code.mode & shifted ? code.width : 0) +
               (code.mode & reduced ? 4 * _t.reductionBits : 0) + (mode == plane ? b / 2 * 2 : 0);
    }

    std::size_t encode(const Samples& q, std::uint32_t valid, std::uint8_t* payload,
                       std::uint8_t& header) const {
        Codes codes;
        unsigned total = _t.fixedBits();
        bool constant = true;
        for (unsigned c = 0; c < _t.channels; ++c) {
            // This prediction has no precondition, so there is a usable code before the others are
            // tried. They replace it only when strictly cheaper; on a tie the earlier one stays,
            // and that choice shows in the bytes.
            unsigned best = plan(q, valid, c, first, codes[c]);
            const auto attempt = [&](unsigned mode) {
                ChannelCode code;
                const unsigned cost = plan(q, valid, c, mode, code);
                if (cost < best) best = cost, codes[c] = code;
            };
            if (_t.tree) attempt(tree);
            if (_t.plane) attempt(plane);
            if (_t.cross >> c & 1) attempt(crossed);
            total += best;
            // The mask leaves out the reduced bit. What remains must be flat without offset or
            // reference, so that one sample can stand for the subblock.
            constant &= (codes[c].mode & 0x1B) == flat;
        }
        BitString packed;
        if (_setting == 0 && constant) {
            putPacked(q[0], packed);
            packed.copyTo(payload, _t.constantBytes());
            header = _t.constantCode();
            return _t.constantBytes();
        }
        // A stream over the budget is given up: the header says so, the payload is not touched,
        // and the full budget is reported as taken.
        if (_setting == 0 && _footprint && total > 8 * budget()) {
            header = 0xF0;
            return budget();
        }
        // Setting 1 stores raw samples whatever they are. Without a footprint, a coded stream has
        // to save at least one unit against the raw form.
        if (_setting == 1 || (!_footprint && total > 8 * (_t.rawBytes() - _t.unit))) {
            for (const Sample& sample : q) putPacked(sample, packed);
            packed.copyTo(payload, _t.rawBytes());
            header = _t.rawCode();
            return _t.rawBytes();
        }
        BitString stream;
        transfer(stream, codes);
        // Zeros the whole capacity, which can be more than the size returned, so the payload needs
        // room for that.
        stream.copyTo(payload, _t.capacity(_footprint));
        header = codedHeader(codes[0].mode, bytesFor(total));
        return bytesFor(total);
    }

    /// Writes or reads the fields of a stream, in their order. False for reductions that no encoder
    /// could have written.
    template <class Bits>
    bool transfer(Bits& bits, Codes& codes) const {
        // Applies a step to the channels in turn, so fields are grouped by kind and not by
        // channel. A step works in both directions: a BitString leaves the variable alone, a
        // BitSource assigns it, and the lines after field() put it back into the code.
        const auto each = [&](auto&& step) {
            for (unsigned c = 0; c < _t.channels; ++c) step(codes[c], _t.channel[c]);
        };
        unsigned inHeader = _t.headerModeBits;  // of the first mode
        each([&](auto& code, auto& t) {
            // The low bits of the first channel's mode travel in the header, so just the rest is
            // in the stream. Later channels have their whole mode here.
            std::int64_t rest = code.mode >> inHeader;
            bits.field(rest, t.modeBits - inHeader);
            code.mode = low(code.mode, inHeader) | rest << inHeader;
            inHeader = 0;
        });
        each([&](auto& code, auto& t) {
            // Widths are stored less one. A flat channel still takes up the field, but its width
            // is 0 whatever was read.
            std::int64_t field = code.width ? code.width - 1 : 0;
            bits.field(field, t.widthBits);
            code.width = code.prediction() == flat ? 0 : field + 1;
        });
        std::int64_t nothing = 0;
        bits.field(nothing, _t.pad);
        each([&](auto& code, auto& t) { bits.field(code.base, t.bits); });
        bool sound = true;
        each([&](auto& code, auto&) {
            for (std::int64_t& reduction : code.reduction) {
                if (code.mode & reduced) bits.field(reduction, _t.reductionBits);
                sound &= reduction <= code.width;
            }
        });
        each([&](auto& code, auto&) {
            if (code.mode & shifted) bits.signedField(code.offset, code.width);
        });
        each([&](auto& code, auto& t) {
            if (code.prediction() != plane) return;
            bits.signedField(code.gx, t.bits / 2);
            bits.signedField(code.gy, t.bits / 2);
        });
        // The loop must not start for an unsound stream, whose bitsAt() would wrap. Residuals are
        // interleaved: slot 1 of each channel comes first, then slot 2.
        for (unsigned m = 1; sound && m < 32; ++m) {
            each([&](auto& code, auto&) {
                bits.signedField(code.residual[code.inSlot(m)], code.bitsAt(m));
            });
        }
        return sound;
    }

    /// The length in bytes of the stream at `payload`, 0 if it is damaged.
    std::size_t read(const std::uint8_t* payload, std::size_t size, std::uint8_t header,
                     Codes& codes) const {
        BitSource bits(payload, size);
        codes[0].mode = header >> (8 - _t.headerModeBits);
        return transfer(bits, codes) ? bytesFor(bits.size()) : 0;
    }
    /// In whole units.
    std::size_t bytesFor(std::size_t bits) const {
        // Rounds up: 33 bits are 5 bytes with a unit of 1 and 8 bytes with a unit of 4.
        return (bits + 8 * _t.unit - 1) / (8 * _t.unit) * _t.unit;
    }

    bool decode(const std::uint8_t* payload, std::uint8_t header, Samples& q) const {
        const std::size_t bytes = payloadBytes(header);
        Codes codes;
        // The fields must use exactly the length that the header states, after rounding to units.
        // Both a stream that is too short and one with a spare unit are rejected.
        if (bytes == 0 || read(payload, bytes, header, codes) != bytes) return false;
        unsigned reference = _t.reference;
        // In RGBA8 the crossed bit of channel 1 has another meaning: it makes channel 2 the
        // reference. Whether channel 1 is crossed is then told by the bit of channel 2, which
        // itself is coded without a reference.
        if (_format == PixelFormat::RGBA8 && codes[1].mode & crossed) {
            reference = 2;
            codes[1].mode = (codes[1].mode & ~crossed) | (codes[2].mode & crossed);
            codes[2].mode &= ~crossed;
        }
        // Channels without a reference come first, because the crossed ones read the finished
        // reference samples from q.
        for (const unsigned cross : {0u, +crossed}) {
            for (unsigned c = 0; c < _t.channels; ++c) {
                if ((codes[c].mode & crossed) == cross) rebuild(q, c, codes[c], reference);
            }
        }
        return true;
    }

    void rebuild(Samples& q, unsigned c, const ChannelCode& code, unsigned reference) const {
        const unsigned bits = _t.channel[c].bits;
        Values v{};
        // Column by column, so that every parent comes before its children.
        for (unsigned x : {3, 4, 5, 6, 7, 2, 1, 0}) {
            for (unsigned y : {1, 2, 3, 0}) {
                // The inverse of deinterleave(): x = 5, y = 2 gives 1 | 8 | 16 = 25.
                const unsigned m =
                    (x & 1) | (y & 1) << 1 | (x & 2) << 1 | (y & 2) << 2 | (x & 4) << 2;
                v[m] = code.base;
                if (m != code.basePosition()) {
                    // A reduced run was stored without the offset, so nothing is taken off there,
                    // as in plan().
                    v[m] = code.predict(v, m) + code.residual[m] -
                           (code.reduction[m / 8] ? 0 : code.offset);
                }
                q[m][c] = low(v[m], bits);
                if (code.mode & crossed) q[m][c] = low(v[m] + refer(q[m], reference, c), bits);
                // Later positions of a tree are predicted from the finished sample, wrapped to the
                // channel's width and with the reference already added.
                v[m] = q[m][c];
            }
        }
    }

    PixelFormat _format;
    const FormatTraits& _t;
    unsigned _samples, _setting;
    SubblockOrder _order;
    unsigned _footprint;
};

}  // namespace reference
