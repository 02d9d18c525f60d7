/// A place in a texture, in the application's terms, and what blits need to know of it: in which
/// format its texels move unchanged, where they lie, and the level as a texture of its own.
#pragma once

#include <cstdint>

#include "driver/blit/blit_commands.h"
#include "driver/blit/blit_format.h"
#include "driver/blit/dependent_blits.h"
#include "driver/resources/textures/texture.h"
#include "platform/tellan/tlq_types.h"

class ZarnFenworFamilyTexture;

namespace Zarn {

struct BlitTexturePlace {
    ZarnFenworFamilyTexture& texture;
    std::uint32_t slice = 0, level = 0;  ///< levels count from the first that the texture shows
    TLQOrigin origin = {};
    std::uint32_t plane = 0;

    const Texture& impl() const;
    /// In the texture's own terms.
    TexturePlace inLayout(std::uint32_t depthSlice) const;
    std::uint32_t layoutLevel() const;
    TLQSize levelSize() const;
    std::uint32_t texelBytes() const;  ///< all samples
    /// `depthSlice` counts from the origin's.
    BlitMemory memory(std::uint64_t depthSlice = 0) const;
    BlitElement element(std::uint64_t depthSlice = 0) const;
    /// The level is.
    bool isCompressed() const;
    /// The GPU finds the level's texels only through formats that have its channels: it is
    /// compressed, or lies like a shared surface, or behind levels whose size depends on what they
    /// may lose.
    bool needsItsChannels() const;
    /// Compressed in a way that does not keep everything.
    bool isLossy() const;
};

/// Without the dimensions that the texture does not have.
TLQSize sizeInside(const Texture& texture, TLQSize size);
/// In elements of the texture's format: texels, or blocks of them.
BlitRegion regionOf(const Texture& texture, const TLQSize& size);
struct BlitElements {
    std::uint32_t x, y;
};
BlitElements elementsAt(const BlitTexturePlace& place);

/// What is compressed with losses must keep its channels, and the kind of its numbers.
BlitFormatAliasType aliasOf(const BlitTexturePlace& place, BlitFormatAliasType uncompressed);
BlitFormat formatOf(const BlitTexturePlace& place, BlitFormatAliasType alias, bool wide = false);

/// The level of the slice in the format of the copy.
Texture viewOf(const BlitTexturePlace& place, const BlitFormat& format);
Texture viewOf(const BlitTexturePlace& place, const BlitFormat& format,
               ZarnTextureCompressionSettings compression);
/// And all slices. Not of volumes.
Texture viewOfAllLevels(ZarnFenworFamilyTexture& texture, const BlitFormat& format);

/// Rows of memory as a texture; not valid when the GPU cannot name them.
Texture linearTexture(std::uint64_t address, std::uint64_t bytesPerRow, std::uint64_t pixelFormat,
                      std::uint32_t width, std::uint32_t height);

}  // namespace Zarn
