/*
 * Checks how a texture's description leads to the coding of its macroblocks, and from there to a
 * codec. The first test takes the step from raw compression settings to a configuration alone; the
 * next two compare whole results of macroblockCoding, where an empty one means that the
 * combination has no coding. The last walks through many descriptions and asks codecFor for a
 * codec wherever a coding was found, so the two lookups have to agree.
 */
#include "driver/texture_access/compressed_formats.h"

#include <gtest/gtest.h>

#include <set>
#include <tuple>

#include "platform/panesh/panesh.h"

namespace Zarn {
namespace {

using HalvaneCompressionGen2::codecFor;
using HalvaneCompressionGen2::SubblockOrder;
using enum HalvaneCompressionGen2::PixelFormat;
using enum ZarnHardwareTextureMemoryOrder;

// The dimension, the surface and the size stay as a new description has them; tests that depend on
// those set them afterwards.
TextureDescription describe(std::uint64_t pixelFormat, ZarnHardwareTextureMemoryOrder order,
                            std::uint32_t samples, std::uint64_t settings) {
    TextureDescription texture;
    texture.pixelFormat = pixelFormat;
    texture.layout.order = order;
    texture.sampleCount = samples;
    texture.compression = ZarnTextureCompressionSettings::fromRaw(settings);
    return texture;
}

TEST(CompressedFormats, SettingsChooseTheCodecConfiguration) {
    // Bits 8 to 15 decide unless they are zero: 1, 2 and 3 stand for themselves, larger values
    // give 4. When they are zero, bit 3 decides, so 0 gives 4 and 8 gives 0, while 0x308 is still
    // 3. The last two cases set the remaining bits, which must change nothing.
    constexpr std::pair<std::uint64_t, int> cases[] = {
        {0, 4},     {8, 0},     {0x100, 1},  {0x200, 2},      {0x300, 3},      {0x308, 3},
        {0x400, 4}, {0x408, 4}, {0xFF00, 4}, {~0xFF08ull, 4}, {~0xFF00ull, 0},
    };
    for (const auto& [settings, config] : cases) {
        EXPECT_EQ(int(getCompressionCodecConfig(ZarnTextureCompressionSettings::fromRaw(settings))),
                  config)
            << std::hex << settings;
    }
}

TEST(CompressedFormats, TexturesChooseTheirCoding) {
    constexpr auto native = SubblockOrder::native, tiles16 = SubblockOrder::interchange,
                   tiles32 = SubblockOrder::interchangeTiles;
    struct Case {
        std::uint64_t pixelFormat;
        ZarnHardwareTextureMemoryOrder order;
        std::uint32_t samples;
        std::uint64_t settings;
        std::optional<MacroblockCoding> coding;
    };
    // A coding lists format, samples, codec setting, subblock order and footprint. Settings 0 and
    // 0x500 both mean configuration 4, seen here as codec setting 1 without a footprint; 0x300
    // means codec setting 0 with footprint 3. In native order a footprint depends on format and
    // memory order: 641 takes 0x100 when tiled, but not when twiddled.
    const Case cases[] = {
        {70, twiddled, 1, 0, {{RGBA8, 1, 1, native, 0}}},
        {70, tiled, 4, 8, {{RGBA8, 4, 0, native, 0}}},
        {70, tiled, 2, 0x500, {{RGBA8, 2, 1, native, 0}}},
        {70, tiled, 8, 0, {}},
        {70, tiled, 1, 0x300, {{RGBA8, 1, 0, native, 3}}},
        {70, twiddled, 1, 0x300, {}},
        {70, tiled, 1, 0x200, {}},
        {70, tiled, 1, 0x100, {}},
        {641, tiled, 2, 0x100, {{RGBA10in16, 2, 0, native, 1}}},
        {641, twiddled, 2, 0x100, {}},
        {641, tiled, 2, 0x300, {}},
        {26, tiled, 1, 0x300, {}},
        {586, tiled, 1, 0x300, {}},
        {255, twiddled, 1, 0, {{R32, 1, 1, native, 0}}},
        {260, tiled, 1, 8, {{R32, 1, 0, native, 0}}},
        {576, tiled, 1, 0, {}},
        {71, tiled, 1, 0, {{RGBA8, 1, 1, native, 0}}},
        {75, tiled, 1, 0, {}},
        {5000, tiled, 1, 0, {}},
        // Interchange memory has one sample, whatever the texture says, and every footprint.
        {12, interchange, 1, 8, {{R8, 1, 0, tiles32, 0}}},
        {1, interchange, 4, 0x300, {{R8, 1, 0, tiles16, 3}}},
        {576, interchange, 1, 0x200, {{R10in16, 1, 0, tiles32, 2}}},
        {578, interchange, 1, 0, {{RG10in16, 1, 1, tiles16, 0}}},
        {252, interchange, 1, 0, {}},
        {40, interchange, 1, 0, {}},
    };
    for (const Case& c : cases) {
        const auto coding =
            macroblockCoding(describe(c.pixelFormat, c.order, c.samples, c.settings));
        EXPECT_EQ(coding, c.coding)
            << "format " << c.pixelFormat << ", order " << int(c.order) << ", " << c.samples
            << " samples, settings " << std::hex << c.settings;
    }
}

TEST(CompressedFormats, VolumesAreNativeAndHaveOneSample) {
    // Asks for interchange memory and four samples; the dimension set below outweighs both.
    TextureDescription texture = describe(70, interchange, 4, 8);
    texture.layout.dimension = ZarnHardwareTextureDimension::d3;
    EXPECT_EQ(macroblockCoding(texture), (MacroblockCoding{RGBA8, 1, 0, SubblockOrder::native, 0}));
}

TEST(CompressedFormats, EveryCodingHasACodec) {
    // Some formats have small tiles only on surfaces whose maker chose them.
    PaneshPlane plane{.width = 64, .height = 64, .bytesPerTile = 1024};
    plane.addressFormat = PaneshAddressFormatInterchange;
    plane.compressedTileWidth = plane.compressedTileHeight = 16;
    const auto smallTiles = Panesh::make({.planes = {plane}});
    ASSERT_TRUE(smallTiles);

    std::set<std::tuple<int, int, int, int, int, int>> codings;
    for (const auto order : {twiddled, tiled, interchange}) {
        for (const std::uint32_t samples : {1, 2, 4}) {
            for (const std::uint64_t settings : {0, 8, 0x100, 0x200, 0x300}) {
                for (std::uint64_t format = 0; format < 700; ++format) {
                    TextureDescription texture = describe(format, order, samples, settings);
                    for (Panesh* surface : {static_cast<Panesh*>(nullptr), smallTiles.get()}) {
                        texture.surface = surface;
                        const auto c = macroblockCoding(texture);
                        if (!c) continue;
                        // The texture's own order is part of the key, so a coding counts again for
                        // another memory order. Formats that share a coding, such as 70 and 71
                        // when tiled, count once.
                        codings.emplace(int(order), int(c->format), c->samples, c->codecSetting,
                                        int(c->order), c->footprint);
                        ASSERT_TRUE(codecFor(c->format, c->samples, c->codecSetting, c->order,
                                             c->footprint));
                    }
                }
            }
        }
    }
    // A combination that lost its coding is skipped above without a failure, and this number is
    // what notices it. It changes when codings are added.
    EXPECT_EQ(codings.size(), 307u);
}

}  // namespace
}  // namespace Zarn
