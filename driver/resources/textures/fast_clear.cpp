/*
 * Prepares clears that write whole macroblocks instead of single texels. canClearMacroblocks has
 * to be asked first, since setupFastClearArguments repeats none of its tests. The latter packs the
 * clear value, measures the level in macroblocks and fills the arguments that the programs for
 * data and headers read. Nothing is kept between calls: all of it follows from the texture, the
 * level and the area.
 */
#include "driver/resources/textures/fast_clear.h"

#include <algorithm>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/texture_access/tile_shape.h"

namespace Zarn {
namespace {

using Order = ZarnHardwareTextureMemoryOrder;

constexpr std::uint32_t packedTexelSize = 5;  ///< four channels of 10 bits

bool isPacked(std::uint64_t pixelFormat) {
    return pixelFormat == 552 || pixelFormat == 553 || (630 <= pixelFormat && pixelFormat <= 641);
}

/// Channels of 10 or 12 bits in 16 are stored without the empty ones.
bool hasEmptyBits(const Texture& texture) {
    const auto format = texture.storedFormat();
    return (576 <= format && format <= 579) || (603 <= format && format <= 606);
}

/// Shared surfaces may have macroblocks of 32 pixels, which count as four.
bool isLargeInterchange(const Texture& texture) {
    return texture.layout.order == Order::interchange && texture.isLargeMacroblock();
}

/// How the data of a macroblock are stored, as the programs count it.
std::uint16_t compressionMode(const Texture& texture, std::uint32_t level) {
    constexpr std::uint16_t uncompressed = 8;
    constexpr std::uint64_t tenBit[] = {90, 91, 94, 554, 555, 586, 587, 628, 629};
    if (level >= texture.compressedLevelCount()) return uncompressed;
    // A lossless texture ends in the default case and so gets the same 8 as a level without
    // compression.
    switch (texture.footprint()) {
        case ZarnTextureFootprint::threeQuarters:
            return std::count(std::begin(tenBit), std::end(tenBit), texture.storedFormat()) ? 7 : 6;
        case ZarnTextureFootprint::fiveEighths:
            return 5;
        case ZarnTextureFootprint::half:
            return 4;
        default:
            return uncompressed;
    }
}

void packValue(std::array<std::uint8_t, 16>& packed, std::span<const std::uint8_t> value,
               std::uint32_t texelSize) {
    // Other sizes repeat the value over all 16 bytes and then zero what lies past the used part. A
    // 2-byte texel AB CD gives AB CD AB CD and twelve zeros. The value must not be empty, as its
    // size is the divisor.
    if (texelSize != packedTexelSize) {
        // Short texels fill a word; large ones go in as they are.
        for (std::size_t i = 0; i < packed.size(); ++i) packed[i] = value[i % value.size()];
        const std::size_t used = texelSize < 4 ? roundUp(4, texelSize) : texelSize / 4 * 4;
        std::fill(packed.begin() + std::min(used, packed.size()), packed.end(), 0);
        return;
    }
    std::uint64_t texel = 0;
    for (unsigned channel = 0; channel < 4; ++channel) {
        std::uint16_t component;
        std::memcpy(&component, &value[2 * channel], sizeof component);
        // Each channel arrives as 16 bits with its ten at the top: 0xFFC0 >> 6 is 0x3FF, and
        // channel 1 then moves up by 10. The four make 40 bits, the low five bytes of `texel` in
        // little-endian order.
        texel |= std::uint64_t(component >> 6) << 10 * channel;
    }
    for (const auto place : {0u, packedTexelSize}) std::memcpy(&packed[place], &texel, 5);
}

/// Texels of a row of 16 KiB tiles. They take half of their room with any footprint.
std::uint32_t tiledStride(const Texture& texture, std::uint32_t level, std::uint32_t plane) {
    const auto samples = texture.params.sampleCount;
    const bool isLossy = texture.footprint(plane) != ZarnTextureFootprint::lossless;
    const auto bits = texture.format.planeBytesPerElement[plane] * (isLossy ? 4u : 8u);
    const auto tile = tileSize(bits * samples);
    if (!tile) return 0;
    // With a tile of 64 x 64, one sample and a level 100 texels wide, two tiles make a row: 64 *
    // 64 * 2 = 8192.
    return samples * tile->width() * tile->height() *
           divideUp(texture.levelSize(level).width, tile->width());
}

}  // namespace

bool canClearMacroblocks(const Texture& texture, std::uint32_t level) {
    if (texture.isSparse() || texture.params.surface || hasEmptyBits(texture)) return false;
    return level < texture.compressedLevelCount() &&
           (texture.layout.order != Order::interchange || isLargeInterchange(texture));
}

std::uint32_t getFastClearShaderTexelSize(const Texture& texture, std::uint32_t plane) {
    if (isPacked(texture.storedFormat())) return packedTexelSize;
    return texture.format.planeBytesPerElement[plane] * (isLargeInterchange(texture) ? 4 : 1);
}

FastClear setupFastClearArguments(const Texture& texture, std::uint32_t level, std::uint32_t plane,
                                  const MacroblockArea& area, std::span<const std::uint8_t> value) {
    const auto size = getFastClearShaderTexelSize(texture, plane);
    const std::uint32_t bytes = texture.format.planeBytesPerElement[plane];
    const auto samples = texture.params.sampleCount;
    // A macroblock of 32 pixels has four headers; with many samples, two stand side by side.
    const auto macroblock = texture.getMacroblockDimensions();
    // Four or eight samples halve the width of a macroblock. One of 32 pixels is then 16 wide, and
    // doubling it gives back the 32 that the test for four headers looks for.
    const auto group = macroblock.width * (samples > 2 ? 2 : 1);
    FastClear clear{{}, size, (size + 1) / 2, group == 32 ? 4u : 1u};
    auto& arguments = clear.arguments;
    packValue(arguments.value, value, size);

    // A texel of 4 bytes gets 3 in either case: 4 - 1, or 16 / 4 - 1 where the size was counted
    // fourfold. Single bytes get 96 in place of 0, and texels of 16 bytes get 7 in place of 15.
    const auto code = (isLargeInterchange(texture) ? size / 4 : size) - 1;
    arguments.texelCode.fill(std::uint8_t(code == 0 ? 96 : bytes == 16 ? 7 : code));
    const auto pixels = texture.levelSize(level);
    arguments.levelWidth = std::uint32_t(divideUp(pixels.width, macroblock.width));
    arguments.levelHeight = std::uint32_t(divideUp(pixels.height, macroblock.height));
    arguments.firstColumn = area.firstColumn;
    arguments.firstRow = area.firstRow;
    constexpr std::uint32_t sideways = 4;
    // Size and start have to be swapped together, or the start would be counted along the wrong
    // side of the level.
    if (texture.layout.order == Order::interchange && texture.params.rotation == sideways) {
        std::swap(arguments.levelWidth, arguments.levelHeight);
        std::swap(arguments.firstColumn, arguments.firstRow);
    }
    arguments.isTiled = texture.layout.order == Order::tiled;
    if (arguments.isTiled) arguments.tiledStride = tiledStride(texture, level, plane);
    arguments.sampleCount = samples;
    arguments.compressionMode = compressionMode(texture, level);
    arguments.isLargeInterchange = isLargeInterchange(texture);
    return clear;
}

}  // namespace Zarn
