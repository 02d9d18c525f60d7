/// Morton order: an index that alternates the bits of two coordinates. Twiddled levels, tiles, page
/// tables and macroblock grids are all addressed through it.
#pragma once

#include <algorithm>
#include <cstdint>

namespace Zarn {

/// The order of a grid whose first coordinate has `firstBits` bits and whose second has
/// `secondBits`. From bit 0 upwards the bits alternate, the first coordinate's before the second's;
/// when one has run out, the other's remaining bits follow without gaps. Coordinate bits beyond
/// the grid are ignored.
class MortonOrder {
public:
    constexpr MortonOrder(unsigned firstBits, unsigned secondBits)
        : _firstBits(firstBits),
          _secondBits(secondBits),
          _paired(std::min(firstBits, secondBits)),
          _firstMask((kEvenBits & lowBits(2 * _paired)) |
                     (lowBits(firstBits - _paired) << _paired << _paired)),
          _secondMask(lowBits(firstBits + secondBits) & ~_firstMask) {}

    constexpr unsigned firstBits() const { return _firstBits; }
    constexpr unsigned secondBits() const { return _secondBits; }

    constexpr std::uint64_t index(std::uint32_t first, std::uint32_t second) const {
        return firstPart(first) + secondPart(second);
    }

    /// What one coordinate adds to the index.
    constexpr std::uint64_t firstPart(std::uint32_t first) const {
        return (spread(first) | unpaired(first)) & _firstMask;
    }
    constexpr std::uint64_t secondPart(std::uint32_t second) const {
        return (spread(second) << 1 | unpaired(second)) & _secondMask;
    }

    /// The same for a coordinate of which only this bit is set.
    constexpr std::uint64_t ofFirstBit(unsigned bit) const {
        return bit < _firstBits ? std::uint64_t{1} << (bit + std::min(bit, _paired)) : 0;
    }
    constexpr std::uint64_t ofSecondBit(unsigned bit) const {
        return bit < _secondBits ? std::uint64_t{1} << (bit + std::min(bit + 1, _paired)) : 0;
    }

private:
    static constexpr std::uint64_t kEvenBits = 0x5555'5555'5555'5555;

    static constexpr std::uint64_t lowBits(unsigned count) {
        return count < 64 ? (std::uint64_t{1} << count) - 1 : ~std::uint64_t{0};
    }

    /// The lowest `_paired` bits, each moved to twice its place.
    constexpr std::uint64_t spread(std::uint64_t value) const {
        value &= lowBits(_paired);
        value = (value | value << 16) & 0x0000'FFFF'0000'FFFF;
        value = (value | value << 8) & 0x00FF'00FF'00FF'00FF;
        value = (value | value << 4) & 0x0F0F'0F0F'0F0F'0F0F;
        value = (value | value << 2) & 0x3333'3333'3333'3333;
        return (value | value << 1) & kEvenBits;
    }

    /// The bits that the other coordinate has no partner for, above all pairs.
    constexpr std::uint64_t unpaired(std::uint64_t value) const {
        return value >> _paired << _paired << _paired;
    }

    unsigned _firstBits, _secondBits, _paired;
    std::uint64_t _firstMask, _secondMask;
};

constexpr std::uint64_t interleave(std::uint32_t first, unsigned firstBits, std::uint32_t second,
                                   unsigned secondBits) {
    return MortonOrder(firstBits, secondBits).index(first, second);
}

}  // namespace Zarn
