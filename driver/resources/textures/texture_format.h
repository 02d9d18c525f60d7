/// What the driver knows of each pixel format. Whoever makes, copies, samples or renders to a
/// texture asks here; a record lives as long as the process, so keep a reference to it.
///
/// A new format also needs a row in `blit_format.cpp`, or blits refuse it where it is compressed or
/// lies in interchange tiles. `compressed_formats.cpp` and `interchange_memory.cpp` say how it
/// does. `texture.cpp`, `fast_clear.cpp` and `fenwor_texture_contents.cpp` name the formats that
/// shrink less than others, have empty bits or have channels of a byte. On this host,
/// `pack_color.cpp` makes texels of colours, and `image_format.cpp` shows them to programs. With
/// `ROUNDS=2000`, the test `StoredFormats` tries all colours in every way.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "driver/hardware/texture_layout.h"

namespace Zarn {

/// What a render target holds while its tile is worked on.
enum class RenderPixelType : std::uint8_t {
    none,
    srgbUnorm8,
    snorm8,
    unorm8,
    sint8,
    uint8,
    snorm16,
    unorm16,
    sint16,
    uint16,
    sint32,
    uint32,
    f16,
    f16SignedClamped,
    f16UnsignedClamped,
    xr10,
    xrf16,
    f32,
    uint1010102,
    unorm1010102,
    f9e5,
    f111110,
    srgbxr10,
};

enum class eZarnTextureFormatYUVType : std::uint8_t {
    none,
    full,            ///< a chroma sample for each pixel
    halvedWidth,     ///< one for two pixels side by side
    halvedBothWays,  ///< one for 2 x 2 pixels
};

/// The sRGB-type transfers, by the channels that take part; the one of red to alpha comes in two
/// orders.
enum class eZarnTextureFormatGammaEncoding : std::uint8_t { none, r, rg, rgba, argb };

enum class TextureDepthKind : std::uint8_t { none, unorm16, f32 };

/// A constant, or a channel: of the API (red to alpha) or of storage (first to fourth).
enum class ChannelSource : std::uint8_t { zero, one, red, green, blue, alpha };

/// Where red, green, blue and alpha come from. Written as "BGR1".
struct ChannelMap : std::array<ChannelSource, 4> {
    constexpr ChannelMap() : array{} {}
    constexpr ChannelMap(const char (&sources)[5]) : array{} {
        for (unsigned i = 0; i < 4; ++i) {
            (*this)[i] = ChannelSource(std::string_view("01RGBA").find(sources[i]));
        }
    }
};

struct TextureFormat {
    std::string_view name;
    std::uint8_t hardwareCode = 0;
    eZarnTextureFormatComponentType componentType{};
    RenderPixelType renderPixelType{};
    std::uint8_t componentCount = 0;
    std::uint8_t planeCount = 1;
    /// An element is a pixel, or a block of them. 0: bits are packed, and the size follows from the
    /// plane's layout.
    std::array<std::uint8_t, 2> planeBytesPerElement{};
    std::uint8_t blockWidth = 1, blockHeight = 1;  ///< pixels of an element
    ChannelMap swizzle{}, storeSwizzle{};          ///< for reads, and for render targets
    eZarnTextureFormatGammaEncoding gammaEncoding{};
    bool pq = false;     ///< the transfer is the perceptual quantizer
    bool video = false;  ///< luma and chroma, or packed like them
    eZarnTextureFormatYUVType yuvType{};
    TextureDepthKind depthKind{};
    std::uint8_t log2WidthAlignment = 0;  ///< levels at least this large are rounded up to it

    static constexpr std::uint8_t makesMipmaps = 3, depth = 4, stencil = 8;
    std::uint8_t capabilities = 0;

    constexpr std::uint8_t bytesPerElement() const { return planeBytesPerElement[0]; }
    constexpr bool isSupported() const { return componentCount != 0; }
    constexpr bool isBlockCompressed() const { return blockWidth > 1; }
    constexpr bool isASTC() const { return hardwareCode >= 96 && hardwareCode <= 111; }
    constexpr bool isPVRTC() const { return hardwareCode == 80 || hardwareCode == 81; }
    constexpr bool isDepthOrStencil() const { return capabilities & (depth | stencil); }
    constexpr bool canMakeMipmaps() const { return capabilities & makesMipmaps; }
    constexpr bool alphaReadsOne() const { return swizzle[3] == ChannelSource::one; }
    /// Packed pixels of 10 bits with a transfer of their own, which the colour space tells.
    constexpr bool hasRGB10Transfer() const {
        return renderPixelType == RenderPixelType::unorm1010102 &&
               gammaEncoding != eZarnTextureFormatGammaEncoding::none;
    }
    constexpr bool hasStencilPlane() const {
        return planeCount > 1 && depthKind != TextureDepthKind::none;
    }
    constexpr bool hasAlphaPlane() const {
        return planeCount > 1 && depthKind == TextureDepthKind::none && !video;
    }
    /// How programs reorder the channels of a render target before they store it.
    constexpr std::uint8_t preEmitSwizzle() const { return swizzle == ChannelMap("000R") ? 6 : 0; }
};

/// The record of every pixel format that there is none for.
extern const TextureFormat texFormatUnsupported;

namespace Fenwo {

struct TextureFormatTable {
    static const TextureFormat& chooseTextureFormatOBJC(std::uint64_t pixelFormat);
    /// The record for a texture in the interchange layout; the unsupported one for formats that
    /// cannot be stored so. `linear`: its tiles are not those of a surface with 16 x 16 pixels.
    static const TextureFormat& chooseInterchangeFormat(std::uint64_t pixelFormat, bool linear);
};

}  // namespace Fenwo
}  // namespace Zarn
