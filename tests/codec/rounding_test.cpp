#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "driver/codec/codec.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

TEST(Rounding, KeepsNumbersFinite) {
    // Motion in two directions. One pixel moves the other way.
    std::uint16_t motion[32][2] = {{0x2000, 0xA000}};
    for (unsigned i = 1; i < 32; ++i) {
        const unsigned grain = i * 37 % 32 * 64;
        motion[i][0] = std::uint16_t(0xB000 + grain);
        motion[i][1] = std::uint16_t(0x3400 + grain);
    }
    const Codec* codec = codecFor(PixelFormat::RG16, 1, 0, SubblockOrder::native, 3);
    codec->round(reinterpret_cast<std::uint8_t*>(motion), 32, 8, 4,
                 eZarnTextureFormatComponentType::real);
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
    codec->round(reinterpret_cast<std::uint8_t*>(pixels), 128, 8, 4,
                 eZarnTextureFormatComponentType::real);
    for (const auto& pixel : pixels) {
        for (const float value : pixel) EXPECT_LE(std::abs(value), 1.31f);
    }
}

TEST(Rounding, AlwaysFindsRoom) {
    std::minstd_rand random;
    const auto below = [&](unsigned limit) { return unsigned(random() >> 8) % limit; };
    for (unsigned format = 0; format < kFormats.size(); ++format) {
        for (unsigned i = 0; i < 3000; ++i) {
            const unsigned samples = 1 << i % 3;
            const Codec* codec =
                codecFor(PixelFormat(format), samples, 0, SubblockOrder::native, 3);
            if (!codec) break;
            const auto size = SubblockSize::of(samples);
            const auto width = std::uint8_t(size.width - below(2) * below(size.width));
            const auto height = std::uint8_t(size.height - below(2) * below(size.height));
            const std::size_t row = width * samples * codec->bytesPerSample;
            std::vector<std::uint8_t> pixels(row * height);
            const bool isBlackAndWhite = below(2);
            for (auto& byte : pixels) {
                byte = std::uint8_t(isBlackAndWhite ? 255 * below(2) : below(256));
            }
            std::uint8_t payload[512], header;
            codec->compressSubblock(payload, header, pixels.data(), row, width, height);
            if (!codec->isOverBudget(header)) continue;
            codec->round(pixels.data(), row, width, height,
                         eZarnTextureFormatComponentType(below(6)));
            codec->compressSubblock(payload, header, pixels.data(), row, width, height);
            ASSERT_FALSE(codec->isOverBudget(header))
                << "format " << format << ", " << samples << " samples, " << int(width) << " x "
                << int(height);
        }
    }
}

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
