/*
 * Maps a texture's pixel format, memory order, sample count and compression settings to the
 * arguments that select a codec, or to nothing if the combination has none. macroblockCoding first
 * reduces the settings to a CompressionCodecConfig, then picks one of three format tables by
 * memory order and tile width, and checks samples and footprint only on the native path. The
 * smaller functions answer single questions from the native table, and macroblockCodingForCPU adds
 * the condition that there is no page table.
 */
#include "driver/texture_access/compressed_formats.h"

#include <span>

#include "driver/texture_access/interchange_memory.h"

namespace Zarn {
namespace {

using HalvaneCompressionGen2::PixelFormat;
using HalvaneCompressionGen2::SubblockOrder;
using enum HalvaneCompressionGen2::PixelFormat;

/// API pixel formats that share a stored form. The tables of them are in ascending order.
struct StoredFormats {
    // Both ends belong to the range.
    std::uint16_t first, last;
    PixelFormat stored;
    std::uint8_t footprint = 0;  ///< the only one that the format has outside interchange memory
};

// Where the footprint is left out it is 0, and macroblockCoding then refuses these formats with
// any footprint outside interchange memory.
constexpr StoredFormats kNativeFormats[] = {
    {1, 1, R8, 3},
    {10, 14, R8, 3},
    {20, 20, R16, 3},
    {22, 25, R16, 3},
    {26, 26, R16},
    {30, 34, RG8, 3},
    {40, 40, P565},
    {41, 41, P1555},
    {42, 42, P4444},
    {43, 43, P5551},
    {44, 44, P4444},
    {53, 55, R32, 3},
    {60, 60, RG16, 3},
    {62, 65, RG16, 3},
    {66, 66, RG16},
    {70, 74, RGBA8, 3},
    {80, 81, RGBA8, 3},
    {84, 85, RGBA8, 3},
    {90, 91, P1010102, 3},
    {92, 92, F11F11F10},
    {93, 93, E9995},
    {94, 94, P1010102, 3},
    {103, 105, RG32, 3},
    {110, 110, RGBA16, 3},
    {112, 115, RGBA16, 3},
    {116, 116, RGBA16},
    {123, 125, RGBA32, 3},
    {250, 250, R16},
    {252, 252, R32},
    {253, 253, R8},
    {255, 255, R32},
    {260, 260, R32},
    {261, 262, R8},
    {300, 304, RGBA8, 3},
    {313, 315, RGBA16, 3},
    {323, 325, RGBA32, 3},
    {552, 553, RGBA10in16, 1},
    {554, 555, P1010102, 3},
    {556, 556, RGBA16},
    {586, 587, P1010102},
    {628, 629, P1010102},
    {637, 641, RGBA10in16, 1},
};

// No footprints here: the interchange path passes on the texture's own without comparing it.
constexpr StoredFormats kInterchangeFormats[] = {
    {1, 1, R8},           {10, 14, R8},           {20, 20, R16},
    {22, 25, R16},        {30, 34, RG8},          {60, 60, RG16},
    {62, 65, RG16},       {70, 74, RGBA8},        {80, 81, RGBA8},
    {84, 85, RGBA8},      {90, 91, P1010102},     {94, 94, P1010102},
    {110, 110, RGBA16},   {112, 115, RGBA16},     {300, 304, RGBA8},
    {313, 315, RGBA16},   {552, 553, RGBA10in16}, {554, 555, P1010102},
    {578, 579, RG10in16}, {586, 587, P1010102},   {605, 605, RG12in16},
    {628, 629, P1010102}, {637, 641, RGBA10in16}, {644, 644, RG10in16},
    {648, 648, RG12in16},
};

// For tiles 32 macroblocks wide. Some formats are in both interchange tables, so the tile width
// has to be settled before the lookup.
constexpr StoredFormats kInterchangeTileFormats[] = {
    {1, 1, R8},          {10, 14, R8},        {20, 20, R16},
    {22, 25, R16},       {576, 577, R10in16}, {603, 604, R12in16},
    {606, 606, R10in16}, {642, 643, R10in16}, {646, 647, R12in16},
};

const StoredFormats* find(std::span<const StoredFormats> formats, std::uint64_t pixelFormat) {
    for (const StoredFormats& range : formats) {
        // The first range that does not end before the format decides, which is why the tables
        // must ascend: 27 passes {26, 26}, stops at {30, 34} and is not found. A range out of
        // order would hide others.
        if (pixelFormat <= range.last) return pixelFormat >= range.first ? &range : nullptr;
    }
    return nullptr;
}

}  // namespace

CompressionCodecConfig getCompressionCodecConfig(ZarnTextureCompressionSettings settings) {
    using Settings = ZarnTextureCompressionSettings;
    const auto footprint = settings.get<Settings::Footprint>();
    // Footprints 1 to 3 equal the enumerators' values, so the order of the enum matters. A
    // footprint takes precedence over FullCompressor; values above 3 end up as storeRaw.
    if (footprint >= 1 && footprint <= 3) return CompressionCodecConfig(footprint);
    if (footprint == 0 && settings.get<Settings::FullCompressor>()) {
        return CompressionCodecConfig::compress;
    }
    return CompressionCodecConfig::storeRaw;
}

bool hasNativeMacroblocks(std::uint64_t pixelFormat) {
    return find(kNativeFormats, pixelFormat) != nullptr;
}

std::uint8_t nativeFootprint(std::uint64_t pixelFormat) {
    const auto* range = find(kNativeFormats, pixelFormat);
    // 0 can also mean that the format is not in the table at all; hasNativeMacroblocks tells the
    // two apart.
    return range ? range->footprint : 0;
}

std::uint64_t possibleFootprint(std::uint64_t pixelFormat, std::uint64_t footprint) {
    constexpr std::uint64_t threeQuarters = 1, fiveEighths = 2, half = 3;
    // Only half is ever replaced. For 552 it becomes 1, which is also what kNativeFormats lists
    // for that format.
    if (footprint != half) return footprint;
    if (pixelFormat == 552 || pixelFormat == 553) return threeQuarters;
    return pixelFormat == 578 || pixelFormat == 579 ? fiveEighths : half;
}

std::optional<MacroblockCoding> macroblockCoding(const TextureDescription& texture) {
    const auto config = getCompressionCodecConfig(texture.compression);
    const bool raw = config == CompressionCodecConfig::storeRaw;
    // storeRaw is 4 in the enum and no footprint, so it must not be cast; compress is 0 and casts
    // to none.
    const std::uint8_t footprint = raw ? 0 : std::uint8_t(config);
    const bool volume = texture.layout.dimension == ZarnHardwareTextureDimension::d3;

    // Volumes take the native path below even in interchange order.
    if (texture.layout.order == ZarnHardwareTextureMemoryOrder::interchange && !volume) {
        const bool largeTiles = InterchangeTile::of(texture).width == 32;
        const auto* range = largeTiles ? find(kInterchangeTileFormats, texture.pixelFormat)
                                       : find(kInterchangeFormats, texture.pixelFormat);
        if (!range) return std::nullopt;
        const auto order =
            largeTiles ? SubblockOrder::interchangeTiles : SubblockOrder::interchange;
        return MacroblockCoding{range->stored, 1, raw, order, footprint};
    }

    // A volume counts as having one sample, whatever its description says.
    const std::uint32_t samples = volume ? 1 : texture.sampleCount;
    if (samples != 1 && samples != 2 && samples != 4) return std::nullopt;
    const auto* range = find(kNativeFormats, texture.pixelFormat);
    if (!range) return std::nullopt;
    const bool twiddled = texture.layout.order == ZarnHardwareTextureMemoryOrder::twiddled;
    // Format 552 passes with footprint 1 but not with 3, and in twiddled order with neither. Raw
    // and fully compressed textures have 0 here and skip the check.
    if (footprint != 0 && (twiddled || footprint != range->footprint)) return std::nullopt;
    return MacroblockCoding{range->stored, std::uint8_t(samples), raw, SubblockOrder::native,
                            footprint};
}

std::optional<MacroblockCoding> macroblockCodingForCPU(const TextureDescription& texture) {
    return texture.hasPageTable ? std::nullopt : macroblockCoding(texture);
}

}  // namespace Zarn
