/// Bits in payload order: the first bit is the lowest of the first byte, fields go low bit first.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

#include "driver/codec/lanes.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {  // compiled once for each instruction set, see lanes.h

constexpr std::uint64_t lowBits(unsigned count) {
    return count >= 64 ? ~0ull : (1ull << count) - 1;
}

/// Some bits of a word, given by a mask of at most eight runs: the fields of the lanes in it. In a
/// stream they stand without gaps.
class WordFields {
public:
    constexpr WordFields() = default;
#ifdef __BMI2__
    explicit constexpr WordFields(std::uint64_t mask)
        : _mask(mask), _bits(unsigned(std::popcount(mask))) {}

    std::uint64_t extract(std::uint64_t word) const { return __builtin_ia32_pext_di(word, _mask); }
    std::uint64_t deposit(std::uint64_t bits) const { return __builtin_ia32_pdep_di(bits, _mask); }
#else
    /// Every bit moves down by the number of gaps below it: first all for which that number is odd,
    /// by one, then those that have 2 left, by two, and so on.
    explicit constexpr WordFields(std::uint64_t mask)
        : _mask(mask), _bits(unsigned(std::popcount(mask))) {
        std::uint64_t gaps = ~mask << 1;
        for (unsigned i = 0; i < kSteps; ++i) {
            std::uint64_t odd = gaps;  // has an odd number of gaps below
            for (unsigned shift = 1; shift < 64; shift *= 2) odd ^= odd << shift;
            _moved[i] = odd & mask;
            mask = (mask ^ _moved[i]) | _moved[i] >> (1 << i);
            gaps &= ~odd;
        }
    }

    std::uint64_t extract(std::uint64_t word) const {
        word &= _mask;
        for (unsigned i = 0; i < kSteps; ++i) {
            const std::uint64_t moved = word & _moved[i];
            word = (word ^ moved) | moved >> (1 << i);
        }
        return word;
    }
    std::uint64_t deposit(std::uint64_t bits) const {
        for (unsigned i = kSteps; i-- > 0;) {
            bits ^= (bits ^ bits << (1 << i)) & _moved[i];
        }
        return bits & _mask;
    }
#endif
    unsigned bits() const { return _bits; }

private:
    std::uint64_t _mask = 0;
#ifndef __BMI2__
    static constexpr unsigned kSteps = 6;
    std::uint64_t _moved[kSteps] = {};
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
