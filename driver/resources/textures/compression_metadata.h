/// Compressed textures keep a few header bytes for each macroblock beside their data. The headers
/// of a plane are described as a texture of their own, a texel for each macroblock, so that they
/// have levels, slices and addresses like any texture, and blits can read, clear and fill them.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "driver/resources/textures/texture.h"

namespace Zarn {

/// In pixels.
struct MacroblockSize {
    std::uint32_t width = 0, height = 0;
    friend constexpr bool operator==(MacroblockSize, MacroblockSize) = default;
};

/// The size that `single`, of one sample, has with more of them.
constexpr MacroblockSize macroblockOfSamples(MacroblockSize single, std::uint32_t sampleCount) {
    switch (sampleCount) {
        case 2:
            return {single.width, single.height / 2};
        case 4:
            return {single.width / 2, single.height / 2};
        case 8:
            return {single.width / 2, single.height / 4};
        default:
            return single;
    }
}

class CompressionMetadataGen2 {
public:
    explicit CompressionMetadataGen2(const Texture& parent);

    struct Plane {
        Texture texture;
        MacroblockSize macroblock;
    };
    Plane& plane(std::uint32_t plane) { return _planes[plane]; }
    const Plane& plane(std::uint32_t plane) const { return _planes[plane]; }
    std::uint32_t planeCount() const { return std::uint32_t(_planes.size()); }

    std::uint32_t levelCount = 1;  ///< levels of the texture below it are compressed
    /// From the headers of the first plane to those of the second, by `View`.
    std::array<std::uint64_t, 2> planeStep{};

    /// Those of the first plane's headers; the second's follow from them.
    void setAddresses(std::uint64_t gpuAddress, std::uint8_t* cpuAddress);
    /// Makes fresh memory readable: every macroblock of a lossless texture counts as uncompressed.
    void initializeMemory();
    /// The headers of an uncompressed macroblock, two of them.
    std::uint16_t getMetadataUncompressedValue(std::uint32_t plane) const;

    /// One level of a plane's headers as a texture, for programs that fill it. Whoever uses it sets
    /// its addresses. Blits fill headers as plain memory, so only tests have such a texture.
    Texture getTextureViewForBlit(std::uint32_t level, std::uint32_t plane) const;

    /// Also for a texture that does not exist yet. `surface` may be none.
    static MacroblockSize getMacroBlockDimensions(const Panesh* surface, std::uint32_t surfacePlane,
                                                  std::uint32_t plane, std::uint64_t pixelFormat,
                                                  const TextureFormat& format,
                                                  ZarnHardwareTextureLayout layout,
                                                  std::uint32_t sampleCount);

private:
    const TextureFormat& _format;
    const std::uint32_t _width, _height;  ///< of the parent's level 0
    const bool _lossless;
    std::vector<Plane> _planes;
};

/// In what the view of a blit differs from its texture.
struct BlitView {
    std::uint64_t textureType = TLQTextureType2D;
    std::uint64_t pixelFormat = 0;
    std::uint64_t usage = 0;
    ZarnTextureCompressionSettings compression{};
    std::uint32_t colorSpaceConversion = 0;
    std::uint32_t slice = 0, level = 0, plane = 0;  ///< `level` counts from the texture's first
    std::uint32_t sampleCount = 1;
    bool samplesAsPixels = false;  ///< shows four samples as 2 x 2 pixels
    bool wholeResource = false;    ///< all slices and levels from this one on
    std::uint64_t bytesPerRow = 0;
    std::uint64_t cpuCacheMode = 0;
    Panesh* surface = nullptr;
    std::uint32_t surfacePlane = 0, surfaceSlice = 0;
    Panesh* secondSurface = nullptr;
};

/// A texture over one level of `parent`, a pixel for each of its blocks. The level lies exactly on
/// the parent's.
Texture createTextureViewForBlit(const Texture& parent, const BlitView& wanted);
/// `level` counts from the texture's first.
bool blitTextureViewAllowed(const Texture& texture, std::uint32_t level);

}  // namespace Zarn
