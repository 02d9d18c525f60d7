/*
 * Creates textures on a device from public descriptors and checks the record that describeTexture
 * makes for programs. Each case runs from a descriptor to a texture, through a view if it starts
 * above level 0, and then to the texture's image state and pixel back end state. Those two states
 * and the identifier are all the record is made from, so every expected size has to be recoverable
 * from them.
 */
#include "driver/resources/textures/texture_record.h"

#include <gtest/gtest.h>

#include "driver/resources/textures/fenwor_texture.h"
#include "platform/tellan/tlq_descriptors.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

TEST(TextureRecord, TellsProgramsAboutTheTexture) {
    using Size = std::array<std::uint32_t, 6>;  // width, height, depth, layers, levels, samples
    struct Case {
        const char* what;
        std::uint64_t type, format;
        Size size;
        std::uint32_t baseLevel;
        Size expected;
    };
    constexpr std::uint64_t rgba8 = TLQPixelFormatRGBA8, rgba16Float = TLQPixelFormatRGBA16F;
    // The record uses one number for depth and layers: seven layers come back as depth 7, and a
    // volume of depth 8 as 8 layers.
    const Case cases[] = {
        {"plain", TLQTextureType2D, rgba8, {100, 50, 1, 1, 3, 1}, 0, {100, 50, 1, 1, 3, 1}},
        {"seen from level 2",
         TLQTextureType2D,
         rgba8,
         {100, 50, 1, 1, 4, 1},
         2,
         {25, 12, 1, 1, 2, 1}},
        {"layers",
         TLQTextureType2DArray,
         rgba16Float,
         {64, 64, 1, 7, 1, 1},
         0,
         {64, 64, 7, 7, 1, 1}},
        {"depth", TLQTextureType3D, rgba8, {32, 16, 8, 1, 1, 1}, 0, {32, 16, 8, 8, 1, 1}},
        {"samples",
         TLQTextureType2DMultisample,
         rgba8,
         {64, 64, 1, 1, 1, 4},
         0,
         {64, 64, 1, 1, 1, 4}},
    };
    const auto device = newDevice();
    for (const auto& [what, type, format, size, baseLevel, expected] : cases) {
        auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = type;
        descriptor->pixelFormat = format;
        descriptor->width = size[0];
        descriptor->height = size[1];
        descriptor->depth = size[2];
        descriptor->arrayLength = size[3];
        descriptor->mipmapLevelCount = size[4];
        descriptor->sampleCount = size[5];
        descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        Ref<GantrelTellanTexture> texture = device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(texture) << what;
        // For base level 2 of 4 the view takes levels {2, 2}, and the record gives 100 >> 2 = 25
        // by 50 >> 2 = 12.
        if (baseLevel) {
            texture = texture->newTextureViewWithPixelFormat(
                format, type, {baseLevel, size[4] - baseLevel}, {0, 1});
        }
        const auto& impl = *static_cast<ZarnFenworFamilyTexture&>(*texture).impl();
        const auto record = describeTexture(texture->uniqueIdentifier(), impl.imageState(),
                                            impl.pixelBackEndState());
        EXPECT_EQ((Size{record.width, record.height, record.depth, record.layerCount,
                        record.levelCount, record.sampleCount}),
                  expected)
            << what;
        // Holds in both directions: RGBA8 must leave the flag clear.
        EXPECT_EQ(record.flags.get<TextureRecord::Flags::HalfFloat>(), format == rgba16Float);
    }
}

}  // namespace
}  // namespace Zarn
