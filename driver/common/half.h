/// Numbers of 16 bits, as textures and border colours hold them.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

namespace Zarn {

/// IEEE half precision, rounded to the nearest, halfway cases to even.
inline std::uint16_t halfBits(float value) {
    constexpr float smallestNormal = 0x1p-14f, subnormalSteps = 0x1p24f, firstInfinite = 65520;
    constexpr std::uint32_t exponentDifference = (127 - 15) << 23;
    const auto bits = std::bit_cast<std::uint32_t>(value);
    const std::uint32_t sign = bits >> 16 & 0x8000, magnitude = bits & 0x7FFFFFFF;
    const float absolute = std::fabs(value);
    if (std::isnan(value)) return std::uint16_t(sign | 0x7E00);
    if (absolute >= firstInfinite) return std::uint16_t(sign | 0x7C00);
    if (absolute < smallestNormal) {
        return std::uint16_t(sign | std::uint32_t(std::nearbyint(absolute * subnormalSteps)));
    }
    const auto rounded = magnitude - exponentDifference + 0xFFF + (magnitude >> 13 & 1);
    return std::uint16_t(sign | rounded >> 13);
}

}  // namespace Zarn
