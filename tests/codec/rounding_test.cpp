#include <gtest/gtest.h>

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
    codec->round(reinterpret_cast<std::uint8_t*>(motion), 32, 8, 4, Numbers::floatingPoint);
    for (const auto& pixel : motion) {
        for (const unsigned number : pixel) EXPECT_LT(number & 0x7FFF, 0x7C00u);
    }
}

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
