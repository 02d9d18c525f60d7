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

inline float halfValue(std::uint16_t bits) {
    const int exponent = bits >> 10 & 31, fraction = bits & 1023;
    float magnitude =
        std::ldexp(float(exponent ? 1024 + fraction : fraction), exponent ? exponent - 25 : -24);
    if (exponent == 31) magnitude = fraction ? NAN : INFINITY;
    return std::copysign(magnitude, bits >> 15 ? -1.0f : 1.0f);
}

}  // namespace Zarn
