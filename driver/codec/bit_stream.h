/// Bits in payload order: the first bit is the lowest of the first byte, fields go low bit first.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace Zarn::HalvaneCompressionGen2 {
namespace {  // compiled once for each instruction set, see lanes.h

constexpr std::uint64_t lowBits(unsigned count) {
    return count >= 64 ? ~0ull : (1ull << count) - 1;
}

/// Some bits of a word, given by a mask of at most eight runs: the fields of the lanes in it. They
/// stand next to each other in the stream.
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
        for (unsigned at = 0; mask; ++_runs) {
            at += unsigned(std::countr_zero(mask));
            mask >>= std::countr_zero(mask);
            const unsigned length = unsigned(std::countr_one(mask));
            _run[_runs] = {lowBits(length) << at, at - _bits};
            _bits += length;
            at += length;
            mask = length < 64 ? mask >> length : 0;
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
    unsigned _bits = 0;
#else
    struct Run {
        std::uint64_t mask = 0;
        unsigned shift = 0;
    };
    Run _run[8];
    unsigned _runs = 0, _bits = 0;
#endif
};

/// What fits into a word besides the bits of a byte that was begun.
constexpr unsigned kBitsAtOnce = 56;

/// Writes to a local buffer that has 8 bytes to spare; the bits behind the last one become 0.
class BitWriter {
public:
    explicit BitWriter(std::uint8_t* to) : _to(to) {}

    /// `value` has no more than `count` bits, and these are at most `kBitsAtOnce`.
    void append(std::uint64_t value, unsigned count) {
        _begun |= value << _used;
        std::memcpy(_to, &_begun, sizeof _begun);
        _used += count;
        _to += _used / 8;
        _begun >>= _used / 8 * 8;
        _used %= 8;
    }
    void append(std::uint64_t word, const WordFields& fields) {
        const std::uint64_t bits = fields.extract(word);
        if (fields.bits() <= kBitsAtOnce) {
            append(bits, fields.bits());
        } else {
            append(bits & lowBits(32), 32);
            append(bits >> 32, fields.bits() - 32);
        }
    }

private:
    std::uint8_t* _to;
    std::uint64_t _begun = 0;
    unsigned _used = 0;
};

/// Reads from a local buffer that has 8 bytes to spare behind everything that is asked for.
class BitReader {
public:
    BitReader() = default;
    explicit BitReader(const std::uint8_t* from) : _from(from) {}

    /// At most `kBitsAtOnce`.
    std::uint64_t read(unsigned count) {
        const std::uint64_t bits = ahead() & lowBits(count);
        _position += count;
        return bits;
    }
    std::uint64_t read(const WordFields& fields) {
        std::uint64_t bits = ahead();
        if (fields.bits() > kBitsAtOnce) {
            _position += 32;
            bits = (bits & lowBits(32)) | ahead() << 32;
            _position -= 32;
        }
        _position += fields.bits();
        return fields.deposit(bits);
    }
    unsigned position() const { return _position; }

private:
    std::uint64_t ahead() const {
        std::uint64_t word;
        std::memcpy(&word, _from + _position / 8, sizeof word);
        return word >> _position % 8;
    }

    const std::uint8_t* _from = nullptr;
    unsigned _position = 0;
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
