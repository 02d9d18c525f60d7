/// Bits in payload order: the first bit is the lowest of the first byte, fields go low bit first.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

#include "driver/codec/lanes.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {  // compiled once for each instruction set, see vectors.h

constexpr std::uint64_t lowBits(unsigned count) {
    return count >= 64 ? ~0ull : (1ull << count) - 1;
}

/// One field at the lowest bit of each sample in a word. In a stream they stand without gaps.
template <unsigned sampleBits, unsigned samples>
class SampleFields {
public:
    constexpr SampleFields() = default;
    /// Each field has so many bits.
    explicit constexpr SampleFields(unsigned bits) : _bits(bits) {
        for (unsigned i = 0; i < kSteps; ++i, _bits *= 2) {
            const unsigned block = sampleBits << i;
            _even[i] = {~0ull / lowBits(2 * block) * lowBits(_bits), block - _bits};
        }
    }
    constexpr unsigned bits() const { return _bits; }

    /// Samples come together, then pairs of them, and so on.
    std::uint64_t extract(std::uint64_t bits) const {
        for (const Step& even : _even) {
            const std::uint64_t stays = bits & even.mask;
            bits = stays | (bits ^ stays) >> even.shift;
        }
        return bits;
    }
    /// Other bits above those of the fields stay above the last one.
    std::uint64_t deposit(std::uint64_t bits) const {
        for (unsigned i = kSteps; i-- > 0;) {
            const std::uint64_t stays = bits & _even[i].mask;
            bits = stays | (bits ^ stays) << _even[i].shift;
        }
        return bits;
    }

private:
    static constexpr unsigned kSteps = std::countr_zero(samples);

    struct Step {
        std::uint64_t mask;
        unsigned shift;
    };
    std::array<Step, kSteps> _even{};
    unsigned _bits = 0;
};

/// One field in each lane of a word, given by a mask: that of a sample with `channels` lanes, or
/// the same in so many samples. In a stream they stand without gaps.
template <unsigned laneBits, unsigned channels, unsigned samples>
class LaneFields {
public:
    constexpr LaneFields() = default;
    constexpr unsigned bits() const { return _bits; }

#ifdef __BMI2__
    explicit constexpr LaneFields(std::uint64_t mask)
        : _mask(mask), _bits(unsigned(std::popcount(mask))) {}

    std::uint64_t extract(std::uint64_t word) const { return __builtin_ia32_pext_di(word, _mask); }
    std::uint64_t deposit(std::uint64_t bits) const { return __builtin_ia32_pdep_di(bits, _mask); }

private:
    std::uint64_t _mask = 0;
#else
    explicit constexpr LaneFields(std::uint64_t mask) {
        for (unsigned c = 0; c < channels; ++c) {
            const std::uint64_t lane = lowBits(laneBits) << c * laneBits;
            const std::uint64_t field = (mask & lane) >> c * laneBits;
            // Without a branch for empty fields, which nobody can foresee: they begin and end at 0.
            const auto first = unsigned(std::countr_zero(field | 1ull << laneBits)) % laneBits;
            const auto end = unsigned(std::bit_width(2 * field | 1)) - 1;
            _channel[c] = {mask & inEvery(sampleBits) * lane, c * laneBits + first - _bits};
            _bits += end - first;
        }
        _samples = SampleFields<sampleBits, samples>(_bits);
        _bits = _samples.bits();
    }

    /// First the channels of each sample come together, then samples.
    std::uint64_t extract(std::uint64_t word) const {
        std::uint64_t bits = 0;
        for (const Part& channel : _channel) bits |= (word & channel.mask) >> channel.shift;
        return _samples.extract(bits);
    }
    /// There may be other bits above those of the fields.
    std::uint64_t deposit(std::uint64_t bits) const {
        bits = _samples.deposit(bits);
        std::uint64_t word = 0;
        for (const Part& channel : _channel) word |= bits << channel.shift & channel.mask;
        return word;
    }

private:
    static constexpr unsigned sampleBits = laneBits * channels;

    /// The lowest of every `size` bits.
    static constexpr std::uint64_t inEvery(unsigned size) {
        return size < 64 ? ~0ull / lowBits(size) : 1;
    }

    struct Part {
        std::uint64_t mask;
        unsigned shift;
    };
    std::array<Part, channels> _channel{};
    SampleFields<sampleBits, samples> _samples;
#endif
    unsigned _bits = 0;
};

/// What a word holds besides the bits of a byte that was begun.
constexpr unsigned kBitsAtOnce = 56;

/// Stores whole words: up to 8 bytes behind the last bit become 0, 16 if two values are appended at
/// once.
class BitWriter {
public:
    explicit BitWriter(std::uint8_t* to) : _to(to) {}

    /// `value` has no more than `count` bits, which are at most `most`.
    template <unsigned most = 64>
    INLINE void append(std::uint64_t value, unsigned count) {
        if (most > kBitsAtOnce && count > kBitsAtOnce) {
            appendShort(value & lowBits(32), 32);
            value >>= 32;
            count -= 32;
        }
        appendShort(value, count);
    }

    /// `low` and behind it `high`, of no more than `kBitsAtOnce` bits each.
    INLINE void append(std::uint64_t low, unsigned lowCount, std::uint64_t high,
                       unsigned highCount) {
        const unsigned middle = _used + lowCount, end = middle + highCount;
        // `high` begins in the first word, and a shift by 64 has no meaning.
        const std::uint64_t words[] = {_begun | low << _used | high << middle,
                                       high >> 1 >> (63 - middle)};
        std::memcpy(_to, words, sizeof words);
        _to += end / 8;
        _used = end % 8;
        _begun = *_to;
    }

private:
    INLINE void appendShort(std::uint64_t value, unsigned count) {
        _begun |= value << _used;
        std::memcpy(_to, &_begun, sizeof _begun);
        _used += count;
        _to += _used / 8;
        _begun >>= _used / 8 * 8;
        _used %= 8;
    }

    std::uint8_t* _to;
    std::uint64_t _begun = 0;
    unsigned _used = 0;
};

/// Loads 8 bytes at a time, up to 8 behind the last bit that is asked for.
class BitReader {
public:
    explicit BitReader(const std::uint8_t* from, unsigned position = 0)
        : _from(from), _position(position) {}

    const std::uint8_t* from() const { return _from; }
    unsigned position() const { return _position; }
    void skip(unsigned count) { _position += count; }

    /// At least `kBitsAtOnce` of the bits that follow, and others above them.
    INLINE std::uint64_t ahead() const {
        std::uint64_t word;
        std::memcpy(&word, _from + _position / 8, sizeof word);
        return word >> _position % 8;
    }
    /// The next `count` bits, at most `most`, and others above them.
    template <unsigned most = 64>
    INLINE std::uint64_t read(unsigned count) {
        std::uint64_t bits = ahead();
        if (most > kBitsAtOnce && count > kBitsAtOnce) {
            skip(32);
            count -= 32;
            bits = (bits & lowBits(32)) | ahead() << 32;
        }
        skip(count);
        return bits;
    }

private:
    const std::uint8_t* _from;
    unsigned _position;
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
