/// Copies between client rows and a single macroblock, whole or in part. Knows the codec, but no
/// texture: `compressed_walk` says where the macroblock lies.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "driver/codec/codec.h"
#include "driver/texture_access/compressed_formats.h"

namespace Zarn {

struct PixelBox {
    std::uint32_t x, y, width, height;
};

/// A macroblock and the pixels of it that a region covers, counted from its corner.
struct MacroblockPart {
    std::uint8_t* payloads;
    std::uint8_t* headers;
    /// Where writes put both: there as well, or into a copy that takes their place.
    std::uint8_t *newPayloads, *newHeaders;
    std::uint32_t width, height;  ///< as much of the macroblock as lies inside the level
    PixelBox covered;
    bool isWhole;          ///< the region covers all of that
    std::uint8_t* client;  ///< the first covered pixel
    std::size_t clientPitch;
};

class MacroblockCopier {
public:
    /// The most that the payloads of a macroblock, or its pixels, can take.
    static constexpr std::size_t kLargestMacroblock = 4096;

    MacroblockCopier(const MacroblockCoding& coding, const HalvaneCompressionGen2::Codec& codec,
                     eZarnTextureFormatComponentType type);

    std::size_t pixelBytes() const { return _pixelBytes; }
    /// What the codec reserves for the payloads of a macroblock.
    std::size_t slotBytes() const { return _order.count * _codec.budget; }

    /// Full ones are copied many at a time: the codec works on the client's pixels.
    bool isFull(const MacroblockPart& part) const {
        return part.covered.width == _width && part.covered.height == _height;
    }
    void readFull(std::span<const HalvaneCompressionGen2::Macroblock> run,
                  std::size_t pitch) const {
        _codec.decompressMacroblocks(run, pitch);
    }
    void writeFull(std::span<const HalvaneCompressionGen2::Macroblock> run,
                   std::size_t pitch) const {
        _codec.compressMacroblocks(run, pitch, _width, _height, {~0u, _type});
    }

    /// Pixels of subblocks that are not stored, for want of room, stay as they are.
    void read(const MacroblockPart& part) const;
    /// Keeps the pixels that the region does not cover.
    void write(const MacroblockPart& part) const;

private:
    struct Tile;
    struct Stored;

    void merge(const MacroblockPart& part) const;
    void encode(const MacroblockPart& part, std::uint8_t* pixels, std::size_t pitch) const;
    void decode(const MacroblockPart& part, std::uint8_t* pixels, std::size_t pitch,
                std::uint32_t subblocks = ~0u) const;
    std::uint32_t touchedBy(const MacroblockPart& part) const;
    PixelBox boxOf(unsigned subblock) const;
    void keepUntouched(const MacroblockPart& part, const Stored& before) const;

    const HalvaneCompressionGen2::Codec& _codec;
    eZarnTextureFormatComponentType _type;
    HalvaneCompressionGen2::SubblockOrderInfo _order;
    HalvaneCompressionGen2::SubblockSize _subblock;
    std::uint32_t _width, _height;
    std::size_t _pixelBytes;
};

}  // namespace Zarn
