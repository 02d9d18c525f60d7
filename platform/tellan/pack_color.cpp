/*
 * Converts a colour into the bytes of one texel and back. A table gives the channels of each pixel
 * format, their widths and how their numbers are encoded. Packing walks the channels from the
 * lowest bit, encodes each and gathers them in two 64-bit words; unpacking takes the same walk and
 * decodes. Format 93 bypasses the table, because its three channels share an exponent and must be
 * encoded together.
 */
#include "platform/tellan/pack_color.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <string_view>

namespace {

// How the bits of a channel stand for a number. The curves of `srgb`, `quantized` and
// `extendedSRGB` apply to red, green and blue, while alpha stays linear.
enum class Numbers { unorm, srgb, quantized, snorm, uint, sint, real, extended, extendedSRGB };

/// Channels from the lowest bit on.
struct Packing {
    std::uint64_t pixelFormat;
    Numbers numbers;
    // Its length says how many entries of `bits` count; the rest are not read.
    std::string_view channels;
    std::array<std::uint8_t, 4> bits;
    // With 10 bits and 6 unused, a lone channel fills bits 6 to 15 of a texel of two bytes.
    std::uint8_t unused = 0;  ///< bits below each channel
};

using enum Numbers;
// Must stay sorted by format, because `packingOf` does a binary search. Format 40 reads: blue in
// bits 0 to 4, green in 5 to 10, red in 11 to 15.
constexpr Packing packings[] = {
    {1, unorm, "A", {8}},
    {10, unorm, "R", {8}},
    {11, srgb, "R", {8}},
    {12, snorm, "R", {8}},
    {13, uint, "R", {8}},
    {14, sint, "R", {8}},
    {20, unorm, "R", {16}},
    {22, snorm, "R", {16}},
    {23, uint, "R", {16}},
    {24, sint, "R", {16}},
    {25, real, "R", {16}},
    {30, unorm, "RG", {8, 8}},
    {31, srgb, "RG", {8, 8}},
    {32, snorm, "RG", {8, 8}},
    {33, uint, "RG", {8, 8}},
    {34, sint, "RG", {8, 8}},
    {40, unorm, "BGR", {5, 6, 5}},
    {41, unorm, "ABGR", {1, 5, 5, 5}},
    {42, unorm, "ABGR", {4, 4, 4, 4}},
    {43, unorm, "BGRA", {5, 5, 5, 1}},
    {44, unorm, "ARGB", {4, 4, 4, 4}},
    {53, uint, "R", {32}},
    {54, sint, "R", {32}},
    {55, real, "R", {32}},
    {60, unorm, "RG", {16, 16}},
    {62, snorm, "RG", {16, 16}},
    {63, uint, "RG", {16, 16}},
    {64, sint, "RG", {16, 16}},
    {65, real, "RG", {16, 16}},
    {70, unorm, "RGBA", {8, 8, 8, 8}},
    {71, srgb, "RGBA", {8, 8, 8, 8}},
    {72, snorm, "RGBA", {8, 8, 8, 8}},
    {73, uint, "RGBA", {8, 8, 8, 8}},
    {74, sint, "RGBA", {8, 8, 8, 8}},
    {80, unorm, "BGRA", {8, 8, 8, 8}},
    {81, srgb, "BGRA", {8, 8, 8, 8}},
    {84, unorm, "ARGB", {8, 8, 8, 8}},
    {85, srgb, "ARGB", {8, 8, 8, 8}},
    {90, unorm, "RGBA", {10, 10, 10, 2}},
    {91, uint, "RGBA", {10, 10, 10, 2}},
    {92, real, "RGB", {11, 11, 10}},
    {94, unorm, "BGRA", {10, 10, 10, 2}},
    {103, uint, "RG", {32, 32}},
    {104, sint, "RG", {32, 32}},
    {105, real, "RG", {32, 32}},
    {110, unorm, "RGBA", {16, 16, 16, 16}},
    {112, snorm, "RGBA", {16, 16, 16, 16}},
    {113, uint, "RGBA", {16, 16, 16, 16}},
    {114, sint, "RGBA", {16, 16, 16, 16}},
    {115, real, "RGBA", {16, 16, 16, 16}},
    {123, uint, "RGBA", {32, 32, 32, 32}},
    {124, sint, "RGBA", {32, 32, 32, 32}},
    {125, real, "RGBA", {32, 32, 32, 32}},
    {552, extended, "BGRA", {10, 10, 10, 10}, 6},
    {553, extendedSRGB, "BGRA", {10, 10, 10, 10}, 6},
    {554, extended, "BGR", {10, 10, 10}},
    {555, extendedSRGB, "BGR", {10, 10, 10}},
    {576, unorm, "R", {10}, 6},
    {577, srgb, "R", {10}, 6},
    {578, unorm, "RG", {10, 10}, 6},
    {579, srgb, "RG", {10, 10}, 6},
    {586, srgb, "RGBA", {10, 10, 10, 2}},
    {587, quantized, "RGBA", {10, 10, 10, 2}},
    {603, unorm, "R", {12}, 4},
    {604, quantized, "R", {12}, 4},
    {605, unorm, "RG", {12, 12}, 4},
    {606, quantized, "R", {10}, 6},
    {628, srgb, "BGRA", {10, 10, 10, 2}},
    {629, quantized, "BGRA", {10, 10, 10, 2}},
};

constexpr std::uint64_t sharedExponent = 93;  ///< 9 bits for each channel, and 5 for all

// Colours beyond 0 and 1 go on in the same curve, and mirrored.
double toSRGB(double value) {
    // `pow` gives NaN for a negative base with such an exponent, so it gets the size alone and the
    // sign returns afterwards: -0.5 becomes about -0.735.
    const double size = std::abs(value);
    return std::copysign(size <= 0.0031308 ? 12.92 * size : 1.055 * std::pow(size, 1 / 2.4) - 0.055,
                         value);
}
double fromSRGB(double value) {
    // Undoes `toSRGB` piece by piece; 0.04045 is about 12.92 * 0.0031308, where the straight part
    // ends.
    const double size = std::abs(value);
    return std::copysign(size <= 0.04045 ? size / 12.92 : std::pow((size + 0.055) / 1.055, 2.4),
                         value);
}

// The perceptual quantizer: steps that look alike, from black to the brightest light.
constexpr double lightPower = 1305.0 / 8192, stepPower = 2523.0 / 32;
// Negative light would give NaN, so `packed` clamps first. Light 1 gives 2520 / 2520 and so step
// 1.
double toQuantized(double light) {
    const double power = std::pow(light, lightPower);
    return std::pow((107 + 2413 * power) / (128 + 2392 * power), stepPower);
}
// For the lowest steps `128 * power` is less than 107, and `max` makes them black instead of NaN.
// Step 1 gives 21 / 21 and so light 1.
double fromQuantized(double step) {
    const double power = std::pow(step, 1 / stepPower);
    return std::pow(std::max(128 * power - 107, 0.0) / (2413 - 2392 * power), 1 / lightPower);
}

/// Where 0 lies in the range of 10 bits, and how far from it 1.
constexpr double extendedZero = 384, extendedOne = 510;

/// Five bits of exponent; 16 bits have a sign, 11 and 10 have none.
std::uint64_t smallFloat(double value, unsigned bits) {
    const bool isSigned = bits == 16;
    const unsigned mantissaBits = isSigned ? 10 : bits - 5;
    constexpr int bias = 15, largest = 30;
    const std::uint64_t sign = isSigned && std::signbit(value) ? 1u << 15 : 0;
    const std::uint64_t infinity = std::uint64_t(31) << mantissaBits;
    // A mantissa other than 0 tells NaN from infinity.
    if (std::isnan(value)) return sign | infinity | 1;
    // Without a sign bit the nearest number is 0, for negative infinity too.
    if (!isSigned && value < 0) return 0;
    int exponent;
    const double mantissa = std::frexp(std::abs(value), &exponent);  // 0.5 to 1
    if (mantissa == 0) return sign;
    // `frexp` has mantissas from 0.5, the format from 1, hence the 1 taken off: 1.0 comes with
    // exponent 1 and gets 1 - 1 + 15 = 15. A result of 0 marks numbers too small for the hidden
    // bit.
    const int biased = std::clamp(exponent - 1 + bias, 0, largest + 1);
    // Infinity needs a test of its own, as `frexp` leaves its exponent unspecified.
    if (biased > largest || std::isinf(value)) return sign | infinity;
    // Below the smallest exponent, numbers have fewer digits. Rounding may reach the next one.
    const int scale = biased == 0 ? bias - 1 + int(mantissaBits) : int(mantissaBits) + 1 - exponent;
    const auto digits = std::uint64_t(std::nearbyint(std::ldexp(std::abs(value), scale)));
    const auto hidden = biased == 0 ? 0 : std::uint64_t(1) << mantissaBits;
    // Added, not combined by "or", so that rounding up carries into the exponent. In 16 bits, 1.0
    // gives (15 << 10) + 1024 - 1024 = 0x3C00. 65520 has 2047.5 digits, rounded to 2048, and (30
    // << 10) + 2048 - 1024 = 0x7C00 is infinity.
    return sign | ((std::uint64_t(biased) << mantissaBits) + digits - hidden);
}

double fromSmallFloat(std::uint64_t word, unsigned bits) {
    const unsigned mantissaBits = bits == 16 ? 10 : bits - 5;
    constexpr int bias = 15, infinity = 31;
    const auto hidden = std::uint64_t(1) << mantissaBits, mantissa = word & (hidden - 1);
    const int exponent = int(word >> mantissaBits & 31);
    const double sign = bits == 16 && word >> 15 ? -1 : 1;
    if (exponent == infinity) return sign * (mantissa ? NAN : INFINITY);
    // Exponent 0 lacks the hidden bit but has the scale of exponent 1, hence `max`. In 16 bits,
    // word 1 is 2^(1 - 15 - 10) = 2^-24, and 0x3C00 is 1024 * 2^-10 = 1.
    return sign * std::ldexp(double(exponent ? hidden + mantissa : mantissa),
                             std::max(exponent, 1) - bias - int(mantissaBits));
}

/// Of so many bits without a sign.
constexpr double largest(unsigned bits) { return double((std::uint64_t(1) << bits) - 1); }

std::uint64_t packed(double value, Numbers numbers, unsigned bits, bool isAlpha) {
    // 255 and 128 for 8 bits.
    const double most = largest(bits), half = largest(bits - 1) + 1;
    // `clamp` lets NaN through, and converting NaN to an integer is undefined. Only floats can
    // hold it.
    if (std::isnan(value) && numbers != real) value = 0;
    const auto whole = [=](double number) {
        // Goes through a signed integer, because converting a negative double to an unsigned one
        // is undefined. The mask then leaves two's complement: -1 in 8 bits is 255.
        return std::uint64_t(std::int64_t(std::nearbyint(number))) & std::uint64_t(most);
    };
    switch (numbers) {
        case srgb:
            if (!isAlpha) value = toSRGB(std::clamp(value, 0.0, 1.0));
            [[fallthrough]];
        case unorm:
            // In the default rounding mode halves go to the even neighbour: 0.5 in 8 bits is 127.5
            // and becomes 128.
            return whole(std::clamp(value, 0.0, 1.0) * most);
        case quantized:
            value = std::clamp(value, 0.0, 1.0);
            return whole((isAlpha ? value : toQuantized(value)) * most);
        case snorm:
            // Symmetric: 8 bits get -127 to 127, and -128 is not written.
            return whole(std::clamp(value, -1.0, 1.0) * (half - 1));
        case uint:
            return whole(std::clamp(value, 0.0, most));
        case sint:
            return whole(std::clamp(value, -half, half - 1));
        case extendedSRGB:
            if (!isAlpha) value = toSRGB(value);
            [[fallthrough]];
        case extended:
            // 0 becomes 384 and 1 becomes 894. The ends of the range, 0 and 1023, stand for about
            // -0.753 and 1.253; colours beyond them are cut off.
            return whole(std::clamp(value * extendedOne + extendedZero, 0.0, most));
        case real:
            break;
    }
    if (bits != 32) return smallFloat(value, bits);
    const auto number = float(value);
    std::uint32_t word;
    std::memcpy(&word, &number, sizeof word);
    return word;
}

double unpacked(std::uint64_t word, Numbers numbers, unsigned bits, bool isAlpha) {
    const double most = largest(bits), half = largest(bits - 1) + 1;
    // Words from `half` on are negative: in 8 bits, 255 gives 255 - 255 - 1 = -1.
    const double withSign = double(word) < half ? double(word) : double(word) - most - 1;
    switch (numbers) {
        case srgb: {
            const double value = double(word) / most;
            return isAlpha ? value : fromSRGB(value);
        }
        case quantized:
            if (!isAlpha) return fromQuantized(double(word) / most);
            [[fallthrough]];
        case unorm:
            return double(word) / most;
        case snorm:
            // The lowest word would fall just below -1: in 8 bits, -128 / 127. So both -128 and
            // -127 read as -1.
            return std::max(withSign / (half - 1), -1.0);
        case uint:
            return double(word);
        case sint:
            return withSign;
        case extended:
        case extendedSRGB: {
            const double value = (double(word) - extendedZero) / extendedOne;
            return numbers == extended || isAlpha ? value : fromSRGB(value);
        }
        case real:
            break;
    }
    if (bits != 32) return fromSmallFloat(word, bits);
    return std::bit_cast<float>(std::uint32_t(word));
}

constexpr unsigned sharedBits = 9;
constexpr int sharedBias = 15;

std::uint32_t withSharedExponent(const TLQClearColor& color) {
    // The largest number that fits: 511 * 2^7 = 65408. Clamping to it keeps the exponent within
    // its 5 bits.
    const double most = std::ldexp((1 << sharedBits) - 1, 31 - sharedBias - int(sharedBits));
    std::array<double, 3> channels;
    for (std::size_t i = 0; i < channels.size(); ++i) {
        // NaN fails the comparison and becomes 0, like negative numbers.
        channels[i] = color[i] > 0 ? std::min(color[i], most) : 0;
    }
    const double largest = *std::max_element(channels.begin(), channels.end());
    int exponent = -sharedBias;
    if (largest > 0) std::frexp(largest, &exponent);
    // The field cannot go below 0, so smaller colours keep this exponent and lose digits instead.
    exponent = std::max(exponent, -sharedBias);
    // Reads `exponent` by reference, so it follows the correction below. 0.9999 first gives 512,
    // one bit too many; with the exponent raised from 0 to 1 it gives 256.
    const auto digits = [&](double value) {
        return std::uint32_t(std::nearbyint(std::ldexp(value, int(sharedBits) - exponent)));
    };
    // Rounding may reach the next power of two.
    for (const auto value : channels) exponent += digits(value) >> sharedBits;
    // White has exponent 1 and 256 in each channel: 16 << 27, with 256 at bits 0, 9 and 18, makes
    // 0x84020100.
    std::uint32_t word = std::uint32_t(exponent + sharedBias) << 3 * sharedBits;
    for (unsigned i = 0; i < channels.size(); ++i) word |= digits(channels[i]) << i * sharedBits;
    return word;
}

TLQClearColor fromSharedExponent(std::uint32_t word) {
    // Taking off the 9 bits as well lets the digits count as whole numbers: for white, 16 - 15 - 9
    // = -8, and 256 * 2^-8 = 1.
    const int exponent = int(word >> 3 * sharedBits) - sharedBias - int(sharedBits);
    TLQClearColor color{0, 0, 0, 1};
    for (unsigned i = 0; i < 3; ++i) {
        color[i] = std::ldexp(word >> i * sharedBits & ((1 << sharedBits) - 1), exponent);
    }
    return color;
}

/// Null for a format that has none.
const Packing* packingOf(std::uint64_t pixelFormat) {
    static_assert(std::ranges::is_sorted(packings, {}, &Packing::pixelFormat));
    const auto* const packing =
        std::ranges::lower_bound(packings, pixelFormat, {}, &Packing::pixelFormat);
    // The search stops at the first format that is not smaller, so 50 lands on 53 and must be
    // turned down. The end is tested first, as nothing may be read there.
    const bool isThere = packing != std::end(packings) && packing->pixelFormat == pixelFormat;
    return isThere ? packing : nullptr;
}

constexpr std::size_t indexOf(char channel) {
    return channel == 'R' ? 0 : channel == 'G' ? 1 : channel == 'B' ? 2 : 3;
}

/// Calls `visit` with each channel's place in the texel, its width and its index in colours.
template <class Visit>
unsigned eachChannel(const Packing& packing, Visit&& visit) {
    // Counted in bits. Two channels of 10 bits with 6 unused lie at 6 and 22 and fill 4 bytes.
    // Three of 10 without unused bits make 30, which the division at the end rounds up to 4 bytes.
    unsigned place = 0;
    for (std::size_t i = 0; i < packing.channels.size(); ++i) {
        place += packing.unused;
        visit(place, packing.bits[i], indexOf(packing.channels[i]));
        place += packing.bits[i];
    }
    return (place + 7) / 8;
}

}  // namespace

std::uint64_t TLQPackColor(std::uint64_t pixelFormat, const TLQClearColor& color, void* bytes) {
    if (pixelFormat == sharedExponent) {
        const auto word = withSharedExponent(color);
        std::memcpy(bytes, &word, sizeof word);
        return sizeof word;
    }
    // For an unknown format `bytes` stays untouched.
    const auto* const packing = packingOf(pixelFormat);
    if (!packing) return 0;
    // No channel lies in two words.
    std::uint64_t words[2] = {};
    const auto size = eachChannel(*packing, [&](unsigned place, unsigned bits, std::size_t index) {
        // Formats with four channels of 32 bits put the third and fourth, at 64 and 96, into the
        // second word. Index 3 is alpha.
        words[place / 64] |= packed(color[index], packing->numbers, bits, index == 3) << place % 64;
    });
    std::memcpy(bytes, words, size);
    return size;
}

bool TLQUnpackColor(std::uint64_t pixelFormat, const void* bytes, TLQClearColor& color) {
    if (pixelFormat == sharedExponent) {
        std::uint32_t word;
        std::memcpy(&word, bytes, sizeof word);
        color = fromSharedExponent(word);
        return true;
    }
    const auto* const packing = packingOf(pixelFormat);
    if (!packing) return false;
    std::uint64_t words[2] = {};
    // This walk visits nothing and is there for its size, so that no byte behind the texel is
    // read.
    std::memcpy(words, bytes, eachChannel(*packing, [](auto...) {}));
    // Set before the walk, which overwrites only the channels the format has.
    color = {0, 0, 0, 1};
    eachChannel(*packing, [&](unsigned place, unsigned bits, std::size_t index) {
        // The mask keeps neighbouring channels out: for 10 bits it is 1023. Widths are at least 1,
        // so the shift stays below 64.
        const auto word = words[place / 64] >> place % 64 & (~std::uint64_t(0) >> (64 - bits));
        color[index] = unpacked(word, packing->numbers, bits, index == 3);
    });
    return true;
}
