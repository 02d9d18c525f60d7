/// Bits in payload order: the first bit is the lowest of the first byte, fields go low bit first.
#pragma once

#include <cstdint>
#include <cstring>

namespace Zarn::HalvaneCompressionGen2 {

constexpr std::uint64_t lowBits(unsigned count) {
    return count >= 64 ? ~0ull : (1ull << count) - 1;
}

/// Appends to a zeroed local buffer that has 8 bytes to spare.
class BitWriter {
public:
    explicit BitWriter(std::uint8_t* bytes) : _bytes(bytes) {}

    /// The lowest `count` bits of `value`, at most 32.
    void append(std::uint64_t value, unsigned count) {
        std::uint64_t word;
        std::memcpy(&word, _bytes + _position / 8, sizeof word);
        word |= (value & lowBits(count)) << _position % 8;
        std::memcpy(_bytes + _position / 8, &word, sizeof word);
        _position += count;
    }

private:
    std::uint8_t* _bytes;
    unsigned _position = 0;
};

/// Reads from a local buffer that has 8 bytes to spare behind everything that is asked for.
class BitReader {
public:
    explicit BitReader(const std::uint8_t* bytes) : _bytes(bytes) {}

    /// At most 32 bits.
    std::uint32_t read(unsigned count) {
        std::uint64_t word;
        std::memcpy(&word, _bytes + _position / 8, sizeof word);
        const std::uint64_t value = word >> _position % 8 & lowBits(count);
        _position += count;
        return std::uint32_t(value);
    }
    unsigned position() const { return _position; }

private:
    const std::uint8_t* _bytes;
    unsigned _position = 0;
};

}  // namespace Zarn::HalvaneCompressionGen2
