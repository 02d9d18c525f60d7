#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "driver/codec/codec.h"
#include "tests/codec/trial.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

using Type = eZarnTextureFormatComponentType;

/// The pixels in a corner of a macroblock, as they come back, one row behind the other.
Bytes withLosses(const Codec& codec, const void* pixels, unsigned width, unsigned height,
                 Type type) {
    const std::size_t row = width * codec.samples * codec.bytesPerSample, stride = 16 * 4 * 16;
    Bytes source(row * height), payload(8 * codec.budget), headers(8), decoded(16 * stride);
    std::memcpy(source.data(), pixels, source.size());
    const Macroblock written{source.data(), payload.data(), headers.data()};
    codec.compressMacroblocks({&written, 1}, row, width, height, {~0u, type});
    for (const std::uint8_t header : headers) EXPECT_FALSE(codec.isOverBudget(header));

    const Macroblock read{decoded.data(), payload.data(), headers.data()};
    codec.decompressMacroblocks({&read, 1}, stride);
    for (unsigned y = 0; y < height; ++y) {
        std::copy_n(&decoded[y * stride], row, &source[y * row]);
    }
    return source;
}

TEST(Rounding, KeepsNumbersFinite) {
    // Motion in two directions. One pixel moves the other way.
    std::uint16_t motion[32][2] = {{0x2000, 0xA000}};
    for (unsigned i = 1; i < 32; ++i) {
        const unsigned grain = i * 37 % 32 * 64;
        motion[i][0] = std::uint16_t(0xB000 + grain);
        motion[i][1] = std::uint16_t(0x3400 + grain);
    }
    const Codec* codec = codecFor(PixelFormat::RG16, 1, 0, SubblockOrder::native, 3);
    const Bytes rounded = withLosses(*codec, motion, 8, 4, Type::real);
    std::memcpy(motion, rounded.data(), sizeof motion);
    for (const auto& pixel : motion) {
        for (const unsigned number : pixel) EXPECT_LT(number & 0x7FFF, 0x7C00u);
    }
}

/// Light beside the dark, with a fringe of its own for each colour.
TEST(Rounding, MakesNothingBrighter) {
    float pixels[32][4];
    for (unsigned i = 0; i < 32; ++i) {
        const float x = float(i % 8);
        for (unsigned c = 0; c < 4; ++c) {
            pixels[i][c] = std::max(0.f, x - float(c)) / 7 * (1 + float(i * 37 % 32) / 100);
        }
    }
    const Codec* codec = codecFor(PixelFormat::RGBA32, 1, 0, SubblockOrder::native, 3);
    const Bytes rounded = withLosses(*codec, pixels, 8, 4, Type::real);
    std::memcpy(pixels, rounded.data(), sizeof pixels);
    for (const auto& pixel : pixels) {
        for (const float value : pixel) EXPECT_LE(std::abs(value), 1.31f);
    }
}

/// Where there is no room for black beside white, both become grey, not black.
TEST(Rounding, KeepsHowBrightPixelsLook) {
    for (const PixelFormat format : {PixelFormat::R16, PixelFormat::RG16, PixelFormat::RGBA16}) {
        const Codec& codec = *codecFor(format, 1, 0, SubblockOrder::native, 3);
        std::vector<std::uint16_t> pixels(16 * codec.bytesPerSample), rounded = pixels;
        std::minstd_rand random;
        for (auto& number : pixels) number = random() >> 16 & 1 ? 0x3C00 : 0;
        const Bytes bytes = withLosses(codec, pixels.data(), 8, 4, Type::real);
        std::memcpy(rounded.data(), bytes.data(), bytes.size());
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            if (pixels[i] != 0) {
                EXPECT_GT(rounded[i], 0x3000) << i;  // 1/8
            } else {
                EXPECT_LT(rounded[i], 0x3800) << i;  // 1/2
            }
        }
    }
}

/// Dark glyphs on bright paper, with a grain of its own in each colour: only that is lost.
TEST(Rounding, KeepsTextSharp) {
    std::uint16_t pixels[32][4], rounded[32][4];
    for (unsigned i = 0; i < 32; ++i) {
        for (unsigned c = 0; c < 4; ++c) {
            const unsigned grain = (i * 4 + c) * 677 % 1024;
            pixels[i][c] = std::uint16_t((i % 8 / 2 == 1 ? 0x0800 : 0xE000) + grain);
        }
    }
    const Codec* codec = codecFor(PixelFormat::RGBA16, 1, 0, SubblockOrder::native, 3);
    const Bytes bytes = withLosses(*codec, pixels, 8, 4, Type::unorm);
    std::memcpy(rounded, bytes.data(), sizeof rounded);
    for (unsigned i = 0; i < 32; ++i) {
        for (unsigned c = 0; c < 4; ++c) EXPECT_NEAR(rounded[i][c], pixels[i][c], 1024) << i;
    }
}

/// Single black or white pixels on a tinted ground. All of them stay about what they are.
TEST(Rounding, KeepsTheTintBesideHighlightsAndInk) {
    const Codec* codec = codecFor(PixelFormat::RGBA8, 1, 0, SubblockOrder::native, 3);
    for (const unsigned single : {0, 255}) {
        std::uint8_t pixels[32][4];
        for (unsigned i = 0; i < 32; ++i) {
            for (unsigned c = 0; c < 4; ++c) {
                const unsigned ground = (single ? 50 : 150) + 8 * (c ^ 1);
                pixels[i][c] = std::uint8_t(i % 16 == 9 ? single : ground);
            }
        }
        const Bytes rounded = withLosses(*codec, pixels, 8, 4, Type::unorm);
        for (unsigned i = 0; i < 128; ++i) EXPECT_NEAR(rounded[i], pixels[i / 4][i % 4], 10) << i;
    }
}

/// Black and white glyphs in two channels, only one of which has a grain. None becomes grey.
TEST(Rounding, KeepsGlyphsBesideThoseWithGrain) {
    const Codec* codec = codecFor(PixelFormat::RG8, 1, 0, SubblockOrder::native, 3);
    std::uint8_t pixels[32][2];
    for (unsigned i = 0; i < 32; ++i) {
        const unsigned grain[] = {i * 13 % 32, 2};
        for (unsigned c = 0; c < 2; ++c) {
            const bool isInk = i * (5 + 2 * c) % 11 < 4;
            pixels[i][c] = std::uint8_t(isInk ? grain[c] : 255 - grain[c]);
        }
    }
    const Bytes rounded = withLosses(*codec, pixels, 8, 4, Type::unorm);
    for (unsigned i = 0; i < 64; ++i) EXPECT_NEAR(rounded[i], pixels[i / 2][i % 2], 32) << i;
}

/// Parts of glyphs, which have grey pixels at their rims. Only those may change much.
TEST(Rounding, KeepsGlyphsWithSoftRims) {
    constexpr std::uint8_t glyphs[][32] = {{245, 245, 245, 14,  10, 10, 32, 245,  //
                                            245, 245, 245, 27,  10, 10, 23, 245,  //
                                            245, 245, 245, 60,  10, 10, 10, 227,  //
                                            245, 245, 245, 122, 10, 10, 10, 165},
                                           {255, 255, 237, 181, 37,  0,  0, 0,   //
                                            0,   0,   23,  153, 213, 4,  0, 12,  //
                                            0,   0,   0,   7,   252, 46, 0, 34,  //
                                            178, 234, 254, 255, 255, 76, 0, 1}};
    const Codec* codec = codecFor(PixelFormat::R8, 1, 0, SubblockOrder::native, 3);
    for (const auto& glyph : glyphs) {
        const Bytes rounded = withLosses(*codec, glyph, 8, 4, Type::unorm);
        for (unsigned i = 0; i < 32; ++i) {
            if (glyph[i] < 64) {
                EXPECT_LT(rounded[i], 64) << i;
            } else if (glyph[i] > 192) {
                EXPECT_GT(rounded[i], 192) << i;
            }
        }
    }
}

/// Yellow glyphs on blue paper, with a grain.
TEST(Rounding, KeepsColoursThatHaveNothingInCommon) {
    const Codec* codec = codecFor(PixelFormat::RGBA8, 1, 0, SubblockOrder::native, 3);
    std::uint8_t pixels[32][4];
    for (unsigned i = 0; i < 32; ++i) {
        const bool isInk = i * 5 % 11 < 4;
        for (unsigned c = 0; c < 4; ++c) {
            const unsigned grain = c < 3 ? (i * 4 + c) * 677 % 1024 / 64 : 0;
            pixels[i][c] = std::uint8_t(c == 3 || (c < 2) == isInk ? 255 - grain : grain);
        }
    }
    const Bytes rounded = withLosses(*codec, pixels, 8, 4, Type::unorm);
    for (unsigned i = 0; i < 128; ++i) EXPECT_NEAR(rounded[i], pixels[i / 4][i % 4], 16) << i;
}

/// The edge of a blue button on grey. Only the thin line between them may get a tint.
TEST(Rounding, KeepsColoursAtEdges) {
    constexpr std::uint8_t ground[] = {232, 235, 239, 255}, line[] = {160, 160, 165, 255},
                           button[] = {0, 122, 255, 255};
    std::uint8_t pixels[32][4];
    for (unsigned i = 0; i < 32; ++i) {
        std::copy_n(i % 8 < 4 ? ground : i % 8 == 4 ? line : button, 4, pixels[i]);
    }
    const Codec* codec = codecFor(PixelFormat::RGBA8, 1, 0, SubblockOrder::native, 3);
    const Bytes rounded = withLosses(*codec, pixels, 8, 4, Type::unorm);
    for (unsigned i = 0; i < 128; ++i) {
        EXPECT_NEAR(rounded[i], pixels[i / 4][i % 4], i / 4 % 8 == 4 ? 80 : 25) << i;
    }
}

/// A white stem on black, with a floating point. Only the black may change.
TEST(Rounding, KeepsBrightPixelsBesideTheDark) {
    std::uint16_t pixels[32], rounded[32];
    for (unsigned i = 0; i < 32; ++i) pixels[i] = i % 8 < 4 ? 0x3C00 : i % 8 == 4 ? 0x3800 : 0;
    const Codec* codec = codecFor(PixelFormat::R16, 1, 0, SubblockOrder::interchange, 1);
    const Bytes bytes = withLosses(*codec, pixels, 8, 4, Type::real);
    std::memcpy(rounded, bytes.data(), sizeof rounded);
    for (unsigned i = 0; i < 32; ++i) {
        if (i % 8 < 5) {
            EXPECT_NEAR(rounded[i], pixels[i], 0x100) << i;
        }
    }
}

/// The corner of a green glyph, and its shadow, with a floating point.
TEST(Rounding, KeepsShadowsBesideColours) {
    constexpr std::uint16_t glyph[] = {0x2819, 0x374C, 0x29C3, 0x3C00};
    constexpr std::uint16_t shadow[] = {0, 0, 0x359A, 0x34CD, 0x3400, 0x3266, 0x2FAE, 0x2A66};
    std::uint16_t pixels[32][4] = {}, rounded[32][4];
    for (unsigned i = 0; i < 32; ++i) {
        if (i % 8 < (i < 16 ? 5 : 2)) {
            std::copy_n(glyph, 4, pixels[i]);
        } else {
            pixels[i][3] = shadow[i % 8];
        }
    }
    for (const unsigned footprint : {1, 2, 3}) {
        const Codec* codec =
            codecFor(PixelFormat::RGBA16, 1, 0, SubblockOrder::interchange, footprint);
        const Bytes bytes = withLosses(*codec, pixels, 8, 4, Type::real);
        std::memcpy(rounded, bytes.data(), sizeof rounded);
        for (unsigned i = 0; i < 32; ++i) EXPECT_NEAR(rounded[i][3], pixels[i][3], 0x400) << i;
    }
}

/// Few pixels of a subblock may lie inside a picture. A dark one in the corner is not all of them.
TEST(Rounding, WeighsPixelsAlikeAtTheEdge) {
    const Codec* codec = codecFor(PixelFormat::R16, 1, 0, SubblockOrder::native, 3);
    for (const unsigned width : {1, 2, 3}) {
        std::vector<std::uint16_t> pixels(4 * width, 0x6000), rounded = pixels;
        pixels[0] = 0x2000;
        pixels[1] += 31;
        const Bytes bytes = withLosses(*codec, pixels.data(), width, 4, Type::unorm);
        std::memcpy(rounded.data(), bytes.data(), bytes.size());
        for (std::size_t i = 1; i < pixels.size(); ++i) EXPECT_GT(rounded[i], 0x4800) << i;
    }
}

/// Two channels slope in different directions. Bits go where they save most.
TEST(Rounding, SharesBitsByWhatTheyAreWorth) {
    std::uint16_t pixels[32][2], rounded[32][2];
    for (unsigned i = 0; i < 32; ++i) {
        pixels[i][0] = std::uint16_t(0x4000 + i % 8 * 128 + i * 677 % 32);
        pixels[i][1] = std::uint16_t(0x4000 + i / 8 * 128 + i * 389 % 32);
    }
    const Codec* codec = codecFor(PixelFormat::RG16, 1, 0, SubblockOrder::native, 3);
    const Bytes bytes = withLosses(*codec, pixels, 8, 4, Type::unorm);
    std::memcpy(rounded, bytes.data(), sizeof rounded);
    double squares = 0;
    for (unsigned i = 0; i < 32; ++i) {
        for (unsigned c = 0; c < 2; ++c) squares += std::pow(rounded[i][c] - pixels[i][c], 2);
    }
    EXPECT_LT(std::sqrt(squares / 64), 50);
}

/// Noise, black and white, or slopes with grain, in any part of a macroblock. All processors round
/// alike, and what was rounded fits as it is.
TEST(Rounding, AlwaysFindsRoom) {
    std::minstd_rand random;
    const auto below = [&](unsigned limit) { return unsigned(random() >> 8) % limit; };
    for (const Combination& each : allCombinations()) {
        if (each.footprint == 0 || each.order == SubblockOrder::interchangeTiles) continue;
        const Codec& codec = *each.codec();
        const auto size = each.reference().macroblock();
        for (unsigned i = 0; i < 300; ++i) {
            const unsigned width = size.x - below(2) * below(size.x);
            const unsigned height = size.y - below(2) * below(size.y);
            const auto type = Type(below(6));
            const unsigned kind = below(3), slope = below(8), grain = 1 << below(7);
            Bytes pixels(width * height * codec.samples * codec.bytesPerSample);
            for (std::size_t at = 0; at < pixels.size(); ++at) {
                const auto sloping = unsigned(at / codec.bytesPerSample * slope) + below(grain);
                const unsigned kinds[] = {below(256), 255 * below(2), sloping};
                pixels[at] = std::uint8_t(kinds[kind]);
            }
            const Bytes rounded = withLosses(codec, pixels.data(), width, height, type);
            ASSERT_EQ(withLosses(codec, rounded.data(), width, height, type), rounded) << each;
            const SubblockCoders* const best = usedCoders;
            usedCoders = &kPortableCoders;
            const Bytes portable = withLosses(codec, pixels.data(), width, height, type);
            usedCoders = best;
            ASSERT_EQ(portable, rounded) << each;
        }
    }
}

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
