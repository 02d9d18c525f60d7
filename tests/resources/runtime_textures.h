/// What tests of textures need that go through the public objects.
#pragma once

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "driver/resources/textures/fenwor_texture.h"
#include "tests/device/new_device.h"

// Names a few pixel formats, builds descriptors and makes repeatable noise for tests of textures.
// The fixture owns the device. It works out the rows an application needs for one level, writes
// noise through them and reads it back.
constexpr std::uint64_t R8 = TLQPixelFormatR8, RGBA8 = TLQPixelFormatRGBA8,
                        ASTC4x4 = TLQPixelFormatASTC4x4RGBA_LP,
                        depthStencil = TLQPixelFormatDepth32Stencil8;

inline Ref<TLQTextureDescriptor> describe(std::uint64_t pixelFormat, std::uint64_t width,
                                          std::uint64_t height, std::uint64_t levels = 1) {
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = pixelFormat;
    descriptor->width = width;
    descriptor->height = height;
    descriptor->mipmapLevelCount = levels;
    return descriptor;
}

// The same size and seed give the same bytes, so a test can write an image twice without changing
// it.
inline std::vector<std::uint8_t> noise(std::size_t size, std::uint32_t seed = 7) {
    std::minstd_rand random(seed);
    std::vector<std::uint8_t> bytes(size);
    for (auto& byte : bytes) byte = std::uint8_t(random() >> 8);
    return bytes;
}

struct RuntimeTextures : testing::Test {
    const Ref<ZarnFenworDevice> device = newDevice();

    // The cast is unchecked: the texture has to be a ZarnFenworFamilyTexture.
    static Zarn::Texture& implOf(GantrelTellanTexture& texture) {
        return *static_cast<ZarnFenworFamilyTexture&>(texture).impl();
    }

    /// One image of a level, in the rows of an application.
    struct Image {
        TLQRegion region;
        std::uint64_t rowBytes, rows;
        std::uint64_t size() const { return rowBytes * rows; }
    };
    // Levels count from the texture's own base level, so views work too. Sizes round up to whole
    // blocks: a level of 25 by 15 pixels in blocks of 4 by 4 gives 4 rows of 7 blocks.
    static Image imageOf(GantrelTellanTexture& texture, std::uint64_t level) {
        const auto& impl = implOf(texture);
        const auto& format = impl.format;
        const auto size = impl.levelSize(impl.params.baseLevel + std::uint32_t(level));
        const auto blocks = [](std::uint64_t pixels, std::uint64_t block) {
            return (pixels + block - 1) / block;
        };
        return {{{0, 0, 0}, {size.width, size.height, 1}},
                blocks(size.width, format.blockWidth) * format.bytesPerElement() *
                    impl.params.sampleCount,
                blocks(size.height, format.blockHeight)};
    }

    /// Writes one level and reads it back; answers what was written.
    static std::vector<std::uint8_t> roundTrip(GantrelTellanTexture& texture,
                                               std::uint64_t level = 0, std::uint64_t slice = 0) {
        const auto image = imageOf(texture, level);
        const auto written = noise(image.size());
        std::vector<std::uint8_t> read(written.size());
        // The noise has the default seed, so repeated calls for one image write equal bytes. A
        // mismatch fails the test but does not stop it.
        texture.replaceRegion(image.region, level, slice, written.data(), image.rowBytes, 0);
        texture.getBytes(read.data(), image.rowBytes, 0, image.region, level, slice);
        EXPECT_TRUE(read == written);
        return written;
    }
};
