/// What a texture holds and how it lies in memory: the few values that textures, the codec, region
/// copies, blits and the GPU's image words all speak of.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

enum class ZarnHardwareTextureMemoryOrder : std::uint8_t {
    linear,       ///< rows
    twiddled,     ///< Morton order inside each level, levels padded to powers of two
    tiled,        ///< 16 KiB tiles; levels smaller than a tile are twiddled
    interchange,  ///< the tiled layout of shared surfaces
};

enum class ZarnHardwareTextureDimension : std::uint8_t { none, d1, d2, d3, cube };

struct ZarnHardwareTextureLayout {
    ZarnHardwareTextureMemoryOrder order{};
    ZarnHardwareTextureDimension dimension{};
    std::uint8_t kind{};  ///< 0 plain, 1 array, 2 multisample, 3 multisample array, 4 video

    constexpr bool isArray() const { return kind & 1; }
    constexpr bool isMultisample() const { return kind & 2; }
    constexpr bool isVideo() const { return kind & 4; }
    friend constexpr bool operator==(ZarnHardwareTextureLayout,
                                     ZarnHardwareTextureLayout) = default;
};

/// What the channels of a pixel are.
enum class eZarnTextureFormatComponentType : std::uint8_t {
    unorm,
    snorm,
    uint,
    sint,
    real,
    extended,  ///< range
};

enum class eZarnTextureMetadataType : std::uint32_t {
    ordinary,
    compressionMetadata,
    residencyCompanion,
};

/// The size that a compressed texture may take: its raw size at the most, or a fixed share of it.
enum class ZarnTextureFootprint : std::uint8_t { lossless, threeQuarters, fiveEighths, half };

/// The compression settings word that a texture keeps from its creation on.
struct ZarnTextureCompressionSettings : Word<ZarnTextureCompressionSettings, std::uint64_t> {
    struct WheneverPossible : Flag<0> {};
    struct Off : Flag<1> {};  ///< forbids compression unless `OffOverride` is set too
    struct OffOverride : Flag<2> {};
    struct FullCompressor : Flag<3> {};  ///< CPU writes of lossless textures compress
    struct Footprint : Field<8, 8> {};
    struct FootprintPlane1 : Field<16, 8> {};
    struct WriteAccessPattern : Field<32, 32> {};
    using Fields = FieldList<WheneverPossible, Off, OffOverride, FullCompressor, Footprint,
                             FootprintPlane1, WriteAccessPattern>;
};

/// One plane of a texture whose levels are cut into page-sized tiles.
struct zarnsTwiddledBlockInfo {
    std::uint16_t baseWidth, baseHeight;  ///< of level 0, in pixels
    std::uint16_t layers;
    std::uint16_t pageBytes;
    std::uint8_t levelCount;
    std::uint8_t pagesPerTile;
    std::uint8_t log2Width, log2Height;          ///< of level 0, in elements, rounded up
    std::uint8_t log2TileWidth, log2TileHeight;  ///< in elements
    std::uint8_t bytesPerElement;
    std::uint8_t log2Alignment;  ///< levels at least this large are rounded up to it, in elements
    std::uint8_t kind;           ///< 1 ASTC, 2 ASTC cube: levels are sized by powers of two
    std::uint8_t layoutCode;     ///< 3
    std::uint8_t blockWidth, blockHeight;  ///< pixels of an element
    std::uint8_t sparse;
    std::uint8_t cube;
    std::uint8_t volume;
};
static_assert(sizeof(zarnsTwiddledBlockInfo) == 24);

}  // namespace Zarn
