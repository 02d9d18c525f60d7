#include "platform/tellan/pack_color.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

TEST(PackColor, TexelsOfEveryKindOfNumber) {
    using Bytes = std::vector<std::uint8_t>;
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
        {"blocks", 130, {1, 1, 1, 1}, {}},
    };
    for (const auto& [name, pixelFormat, color, texel] : cases) {
        Bytes found(16);
        found.resize(TLQPackColor(pixelFormat, color, found.data()));
        EXPECT_EQ(found, texel) << name;
    }
}

}  // namespace
