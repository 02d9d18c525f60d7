/// Copies do not convert: textures are shown to the GPU in a format that moves their bits
/// unchanged.
#pragma once

#include <cstdint>

namespace Zarn {

/// Each keeps more of a format than the one before.
enum class BlitFormatAliasType : std::uint8_t {
    size,    ///< integers of the same size
    layout,  ///< integers with the same channels
    /// As `layout`, for interchange tiles. Those of bytes have two sizes, and the GPU is told which
    /// unless the bytes are integers.
    inTiles,
    values,  ///< as `layout`, but signed and real numbers stay what they are
};

struct BlitFormat {
    std::uint64_t pixelFormat = 13;  ///< of the views through which texels are copied
    // What the programs that copy call it; 0 where they cannot.
    std::uint8_t kernelCode = 0;   ///< compute kernels
    std::uint8_t commandCode = 0;  ///< programs of hardware blit commands
    std::uint32_t samples = 1;     ///< texels of that format that make up one of the texture
};

namespace BlitUtil {

struct BlitTexel {
    std::uint32_t bytes;  ///< of one sample
    std::uint32_t samples;
    std::uint64_t pixelFormat;
    std::uint32_t plane = 0;
};

/// `wide`: 32 bytes are copied as two texels instead of four. Only by size.
BlitFormat getTextureViewFormat(const BlitTexel& texel, BlitFormatAliasType alias,
                                bool wide = false);

}  // namespace BlitUtil
}  // namespace Zarn
