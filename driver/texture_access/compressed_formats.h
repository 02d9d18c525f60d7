/// How the macroblocks of a texture are coded: from its pixel format, memory order and compression
/// settings to one of the codec's combinations.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/codec/codec.h"
#include "driver/texture_access/texture_description.h"

namespace Zarn {

/// What CPU writes do with a texture's macroblocks.
enum class CompressionCodecConfig : std::uint8_t {
    compress,
    threeQuarters,  ///< footprints: subblocks that exceed their share are rounded
    fiveEighths,
    half,
    storeRaw,
};

CompressionCodecConfig getCompressionCodecConfig(ZarnTextureCompressionSettings settings);

/// The arguments of `codecFor`.
struct MacroblockCoding {
    HalvaneCompressionGen2::PixelFormat format;
    std::uint8_t samples;
    std::uint8_t codecSetting;
    HalvaneCompressionGen2::SubblockOrder order;
    std::uint8_t footprint;

    friend constexpr bool operator==(const MacroblockCoding&, const MacroblockCoding&) = default;
};

/// Whether textures of the format are compressed outside of the interchange layout. Blits could not
/// view macroblocks of the others in any format that keeps their bits.
bool hasNativeMacroblocks(std::uint64_t pixelFormat);
/// The only one that the format has there; 0: none.
std::uint8_t nativeFootprint(std::uint64_t pixelFormat);
/// What becomes of a footprint: some formats cannot be made as small as half.
std::uint64_t possibleFootprint(std::uint64_t pixelFormat, std::uint64_t footprint);

/// Nothing for a texture that the CPU cannot access: its format, sample count or footprint has no
/// codec in its memory order.
std::optional<MacroblockCoding> macroblockCoding(const TextureDescription& texture);
/// None also where the CPU does not find the macroblocks: those in pages are left to the GPU.
std::optional<MacroblockCoding> macroblockCodingForCPU(const TextureDescription& texture);

}  // namespace Zarn
