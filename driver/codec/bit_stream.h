/// Bits in payload order: the first bit is the lowest of the first byte, fields go low bit first.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

/// For steps whose values stay in registers only when they are part of their caller.
#define INLINE [[gnu::always_inline]] inline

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
    explicit constexpr WordFields(std::uint64_t mask) {
        while (mask) {
            const auto at = unsigned(std::countr_zero(mask));
            const auto length = unsigned(std::countr_one(mask >> at));
            const std::uint64_t run = lowBits(length) << at;
            _run[_runs++] = {run, at - _bits};
            _bits += length;
            mask &= ~run;
        }
    }

    std::uint64_t extract(std::uint64_t word) const {
        std::uint64_t bits = 0;
        for (unsigned i = 0; i < _runs; ++i) bits |= (word & _run[i].mask) >> _run[i].shift;
        return bits;
    }
    std::uint64_t deposit(std::uint64_t bits) const {
        std::uint64_t word = 0;
        for (unsigned i = 0; i < _runs; ++i) word |= bits << _run[i].shift & _run[i].mask;
        return word;
    }
#endif
    unsigned bits() const { return _bits; }

private:
#ifdef __BMI2__
    std::uint64_t _mask = 0;
#else
    struct Run {
        std::uint64_t mask = 0;
        unsigned shift = 0;
    };
    Run _run[8];
    unsigned _runs = 0;
#endif
    unsigned _bits = 0;
};

/// What a word holds besides the bits of a byte that was begun.
constexpr unsigned kBitsAtOnce = 56;

/// Stores 8 bytes at a time, so that up to 8 bytes behind the last bit become 0.
class BitWriter {
public:
    explicit BitWriter(std::uint8_t* to) : _to(to) {}

    /// `value` has no more than `count` bits, which are at most 64.
    INLINE void append(std::uint64_t value, unsigned count) {
        if (count > kBitsAtOnce) {
            appendShort(value & lowBits(32), 32);
            value >>= 32;
            count -= 32;
        }
        appendShort(value, count);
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
    /// The next `count` bits, at most 64, and others above them.
    INLINE std::uint64_t read(unsigned count) {
        std::uint64_t bits = ahead();
        if (count > kBitsAtOnce) {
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
