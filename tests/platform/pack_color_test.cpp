/*
 * Checks that TLQPackColor turns a color into the bytes of a texel and returns their number, and
 * that TLQUnpackColor reverses it. The first test compares chosen colors with known bytes, the
 * second unpacks fixed bytes in many formats and expects the same bytes after packing.
 */
#include "platform/tellan/pack_color.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

namespace {

TEST(PackColor, TexelsOfEveryKindOfNumber) {
    using Bytes = std::vector<std::uint8_t>;
    // Bytes stand lowest first. With 5, 6 and 5 bits a first component of 1 is 31 << 11 = 0xF800,
    // hence 0x00, 0xF8. In format 554, 0 is stored as 384 and 1 as 894, so -0.2 becomes 384 - 102
    // = 282, while 2 would be 1404 and is held at 1023. An empty texel means that nothing is
    // packed and the size is 0.
    struct {
        const char* name;
        std::uint64_t pixelFormat;
        TLQClearColor color;
        Bytes texel;
    } const cases[] = {
        {"RGBA8", 70, {1, 0.5, 0, 2}, {255, 128, 0, 255}},
        {"sRGB", 71, {0.5, 0, 1, 0.5}, {188, 0, 255, 128}},
        {"BGRA8", 80, {1, 0.5, 0, 1}, {0, 128, 255, 255}},
        {"signed", 72, {-1, 1, -2, 0}, {0x81, 0x7F, 0x81, 0}},
        {"16-bit integer", 24, {-2}, {0xFE, 0xFF}},
        {"too large", 13, {1000}, {255}},
        {"half", 25, {1}, {0x00, 0x3C}},
        {"half, rounded up to the next power", 25, {1.99999}, {0x00, 0x40}},
        {"smallest half", 25, {std::ldexp(1, -24)}, {0x01, 0x00}},
        {"half, too large", 25, {-1e9}, {0x00, 0xFC}},
        {"11 and 10 bits", 92, {1, -1, 1}, {0xC0, 0x03, 0x00, 0x78}},
        {"10 and 2 bits", 90, {1, 0, 0, 1}, {0xFF, 0x03, 0x00, 0xC0}},
        {"5, 6 and 5 bits", 40, {1, 0, 0}, {0x00, 0xF8}},
        {"32-bit float", 105, {1, -2}, {0, 0, 0x80, 0x3F, 0, 0, 0, 0xC0}},
        {"10 bits in 16", 578, {1, 0.5}, {0xC0, 0xFF, 0x00, 0x80}},
        {"sRGB in 10 bits", 586, {0.5, 0, 1, 1}, {0xF0, 0x02, 0xF0, 0xFF}},
        {"sRGB in 10 bits, blue first", 628, {0.5, 0, 1, 1}, {0xFF, 0x03, 0x00, 0xEF}},
        {"steps that look alike", 587, {0.01, 0, 1, 1}, {0x08, 0x02, 0xF0, 0xFF}},
        {"steps that look alike, in 16 bits", 606, {0.01}, {0x00, 0x82}},
        {"video", 500, {1, 1, 1, 1}, {}},
        {"9 bits and a shared exponent", 93, {1, 0.5, 0}, {0x00, 0x01, 0x01, 0x80}},
        {"largest shared exponent", 93, {1, 1e9, -1}, {0x00, 0xFE, 0x03, 0xF8}},
        {"shared exponent, rounded up to the next", 93, {0.9999}, {0x00, 0x01, 0x00, 0x80}},
        {"beyond 0 and 1", 554, {1, -0.2, 2}, {0xFF, 0x6B, 0xE4, 0x37}},
        {"beyond 0 and 1 in 16 bits",
         552,
         {0, 0, 1, 1},
         {0x80, 0xDF, 0, 0x60, 0, 0x60, 0x80, 0xDF}},
        {"blocks", 130, {1, 1, 1, 1}, {}},
    };
    for (const auto& [name, pixelFormat, color, texel] : cases) {
        // Room for 16 bytes, cut afterwards to the size that was returned.
        Bytes found(16);
        found.resize(TLQPackColor(pixelFormat, color, found.data()));
        EXPECT_EQ(found, texel) << name;
    }
}

/// Texels of all formats that leave no bits empty.
TEST(PackColor, ColorsComeBack) {
    const std::uint8_t texels[][16] = {
        {0, 1, 0x5F, 0x82, 0x81, 0xEF, 0x3C, 0x40, 0x12, 0x34, 0x56, 0x58, 0x9A, 0x3B, 0x01, 0x02},
        {0xFF, 0x7B, 0x3D, 0x03, 0x01, 0, 0, 0, 0xC0, 0x3F, 0xC0, 0x3F, 0x55, 0x2A, 0xAA, 0x15},
    };
    for (std::uint64_t pixelFormat = 1; pixelFormat <= 629; ++pixelFormat) {
        // Packing leaves zeros in unused bits, but the samples have ones there. In format 578 a
        // word keeps its upper ten bits, so 0x825F would come back as 0x8240.
        const bool hasEmptyBits = (552 <= pixelFormat && pixelFormat <= 579) ||
                                  (603 <= pixelFormat && pixelFormat <= 606);
        if (hasEmptyBits) continue;
        for (const auto& texel : texels) {
            TLQClearColor color;
            std::uint8_t packed[16] = {};
            // Numbers that cannot be unpacked are passed over.
            if (!TLQUnpackColor(pixelFormat, texel, color)) continue;
            const auto size = TLQPackColor(pixelFormat, color, packed);
            // Compares just the bytes of one texel, as the samples are longer than most need.
            EXPECT_EQ(std::memcmp(packed, texel, size), 0) << pixelFormat;
        }
    }
}

}  // namespace
