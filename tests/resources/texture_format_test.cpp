/*
 * Checks the table that turns a pixel format's number into a record of how the format is stored,
 * read and rendered. A lookup returns a reference to a shared record, so the tests compare
 * addresses as well as contents, and numbers without a format lead to texFormatUnsupported. A
 * second lookup chooses the form for the interchange layout, which can be the same record, another
 * one or none. The tests share no state and can run in any order.
 */
#include "driver/resources/textures/texture_format.h"

#include <gtest/gtest.h>

#include <set>

namespace Zarn {
namespace {

const TextureFormat& formatOf(std::uint64_t pixelFormat) {
    return Fenwo::TextureFormatTable::chooseTextureFormatOBJC(pixelFormat);
}
const TextureFormat& interchangeFormat(std::uint64_t pixelFormat, bool linear) {
    return Fenwo::TextureFormatTable::chooseInterchangeFormat(pixelFormat, linear);
}

// Walks through the numbers below 700 and counts. The 239 supported numbers have 236 records
// because three of them borrow another's: 261, 262 and 260, as SharedRecords shows. A new format
// means new totals here.
TEST(TextureFormat, TableIsComplete) {
    std::set<const TextureFormat*> records;
    std::set<int> codes;
    unsigned supported = 0, interchange = 0;
    for (std::uint64_t i = 0; i < 700; ++i) {
        const auto& format = formatOf(i);
        if (!format.isSupported()) {
            // The address matters, not just the answer of isSupported().
            EXPECT_EQ(&format, &texFormatUnsupported);
            continue;
        }
        ++supported;
        records.insert(&format);
        codes.insert(format.hardwareCode);
        interchange += interchangeFormat(i, true).isSupported();
    }
    EXPECT_EQ(supported, 239u);
    EXPECT_EQ(records.size(), 236u);
    EXPECT_EQ(codes.size(), 73u);  // two more are used in the interchange layout
    EXPECT_EQ(interchange, 132u);
}

TEST(TextureFormat, SharedRecords) {
    EXPECT_EQ(&formatOf(253), &formatOf(261));
    EXPECT_EQ(&formatOf(253), &formatOf(262));
    EXPECT_EQ(&formatOf(255), &formatOf(260));
    EXPECT_EQ(formatOf(629).name, "pqBGR10_A2");
    // The largest number is here to show that a lookup far beyond the table still ends at the
    // unsupported record.
    for (const std::uint64_t none : {0ull, 2ull, 630ull, ~0ull}) {
        EXPECT_EQ(&formatOf(none), &texFormatUnsupported) << none;
    }
    EXPECT_EQ(texFormatUnsupported.planeCount, 1);
}

/// Rows whose columns are easily mixed up.
TEST(TextureFormat, Records) {
    using enum eZarnTextureFormatComponentType;
    struct {
        int pixelFormat, code;
        eZarnTextureFormatComponentType type;
        RenderPixelType render;
        // Sizes are per block where blocks are larger than a pixel: 16 bytes for 4 × 4 pixels in
        // 150. Two planes can also both have size 0, as in 508.
        int components, planes, bytes, secondBytes, blockWidth, blockHeight, capabilities;
        // Reading and storing need their own columns. For 85 the two maps undo each other, but 164
        // reads as RGBA and stores as GBAR, so neither follows from the other.
        ChannelMap read, store;
        int yuv, gamma, depthKind;
    } const cases[] = {
        {85, 40, unorm, RenderPixelType::unorm8, 4, 1, 4, 0, 1, 1, 3, "GBAR", "ARGB", 0, 4, 0},
        {40, 11, unorm, RenderPixelType::f16UnsignedClamped, 3, 1, 2, 0, 1, 1, 3, "BGR1", "BGRR", 0,
         0, 0},
        {93, 39, real, RenderPixelType::f9e5, 3, 1, 4, 0, 1, 1, 3, "RGB1", "RGBA", 0, 0, 0},
        {255, 33, real, RenderPixelType::f32, 1, 2, 4, 1, 1, 1, 12, "RRR1", "RGBA", 0, 0, 2},
        {150, 121, real, RenderPixelType::none, 3, 1, 16, 0, 4, 4, 3, "RGB1", "RGBR", 0, 0, 0},
        {164, 80, unorm, RenderPixelType::none, 4, 1, 8, 0, 8, 4, 0, "RGBA", "GBAR", 0, 0, 0},
        {195, 104, unorm, RenderPixelType::none, 4, 1, 16, 0, 10, 5, 0, "RGBA", "RGBA", 0, 3, 0},
        {508, 73, unorm, RenderPixelType::f16, 3, 2, 0, 0, 1, 1, 3, "RGB1", "RGBA", 3, 0, 0},
        {592, 71, extended, RenderPixelType::xrf16, 3, 2, 2, 0, 1, 1, 3, "RGB1", "RGBA", 2, 2, 0},
        {551, 76, extended, RenderPixelType::srgbxr10, 4, 2, 4, 1, 1, 1, 3, "BGRA", "BGRA", 0, 3,
         0},
    };
    for (const auto& c : cases) {
        const auto& format = formatOf(std::uint64_t(c.pixelFormat));
        SCOPED_TRACE(format.name);
        EXPECT_EQ(format.hardwareCode, c.code);
        EXPECT_EQ(format.componentType, c.type);
        EXPECT_EQ(format.renderPixelType, c.render);
        EXPECT_EQ(format.componentCount, c.components);
        EXPECT_EQ(format.planeCount, c.planes);
        EXPECT_EQ(format.planeBytesPerElement[0], c.bytes);
        EXPECT_EQ(format.planeBytesPerElement[1], c.secondBytes);
        EXPECT_EQ(format.blockWidth, c.blockWidth);
        EXPECT_EQ(format.blockHeight, c.blockHeight);
        EXPECT_EQ(format.capabilities, c.capabilities);
        EXPECT_EQ(format.swizzle, c.read);
        EXPECT_EQ(format.storeSwizzle, c.store);
        EXPECT_EQ(int(format.yuvType), c.yuv);
        EXPECT_EQ(int(format.gammaEncoding), c.gamma);
        EXPECT_EQ(int(format.depthKind), c.depthKind);
    }
    EXPECT_EQ(formatOf(1).preEmitSwizzle(), 6);
    EXPECT_EQ(formatOf(70).preEmitSwizzle(), 0);
    EXPECT_TRUE(formatOf(10).alphaReadsOne());
    EXPECT_FALSE(formatOf(70).alphaReadsOne());
}

// Asked for the linear form, 10 gets hardware code 1 and 20 gets 17, while 25 keeps its ordinary
// record. Without it, 10 keeps its own as well.
TEST(TextureFormat, InterchangeForms) {
    EXPECT_EQ(interchangeFormat(1, true).hardwareCode, 1);
    EXPECT_EQ(interchangeFormat(10, true).hardwareCode, 1);
    EXPECT_EQ(&interchangeFormat(10, false), &formatOf(10));
    EXPECT_EQ(interchangeFormat(20, true).hardwareCode, 17);
    EXPECT_EQ(interchangeFormat(20, true).capabilities, 3);
    EXPECT_EQ(&interchangeFormat(25, true), &formatOf(25));
    // Being in the table is not enough: 93 and 255 have full records in the test above and are
    // refused here.
    for (const std::uint64_t refused : {44, 55, 92, 93, 130, 240, 252, 255, 501, 562}) {
        EXPECT_FALSE(interchangeFormat(refused, true).isSupported()) << refused;
    }
}

}  // namespace
}  // namespace Zarn
