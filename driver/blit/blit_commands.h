/// The pieces of which every copy and fill is made, each one launch or draw on the GPU. There are
/// two ways to run them: compute kernels inside a compute pass (uber_blit.h), and hardware commands
/// with records of their own (hardware_blits.h). `BlitContext` plans the pieces and does not know
/// the way.
#pragma once

#include <cstdint>
#include <span>

#include "driver/blit/blit_format.h"

class GantrelTellanResource;

namespace Zarn {

class Texture;
struct FastClear;       // fast_clear.h
struct MacroblockArea;  // fast_clear.h

struct BlitMemory {
    GantrelTellanResource* resource = nullptr;  ///< holds the address
    std::uint64_t address = 0;

    BlitMemory operator+(std::uint64_t offset) const { return {resource, address + offset}; }
};

/// The base level of a texture, usually of a view that was made for the copy.
struct BlitImage {
    GantrelTellanResource* resource;  ///< holds the texture's memory
    const Texture& texture;
    std::uint32_t slice = 0;  ///< of a volume
};

/// In texels of the two images.
struct BlitRegion {
    std::uint32_t width, height;
    std::uint32_t destinationX = 0, destinationY = 0, sourceX = 0, sourceY = 0;
};

/// A single element, which is all that the smallest levels of block-compressed textures have.
struct BlitElement {
    BlitMemory memory;
    /// Of a sparse texture: `memory` is the entry of the element's page in the page table.
    bool isInPage = false;
    std::uint32_t offsetInPage = 0;
};

/// Texels in a buffer.
struct BlitRows {
    BlitFormat format;
    std::uint32_t texelBytes;
    std::uint64_t rowBytes;
};

class BlitCommands {
public:
    virtual ~BlitCommands() = default;

    virtual void copyBuffer(const BlitMemory& destination, const BlitMemory& source,
                            std::uint64_t size) = 0;
    /// The pattern has 1, 2, 4, 8 or 16 bytes and begins with the first byte of the destination.
    virtual void fillBuffer(const BlitMemory& destination, std::uint64_t size,
                            std::span<const std::uint8_t> pattern) = 0;

    virtual void copyTexture(const BlitImage& destination, const BlitImage& source,
                             const BlitRegion& region) = 0;
    /// For elements of which at least one is in a page.
    virtual void copyPackedElement(const BlitElement& destination, const BlitElement& source,
                                   std::uint32_t elementBytes) = 0;
    /// Filters the whole source, which is larger, into the destination.
    virtual void scaleTexture(const BlitImage& destination, const BlitImage& source) = 0;
    virtual void copyBufferToTexture(const BlitImage& destination, const BlitMemory& source,
                                     const BlitRows& rows, const BlitRegion& region) = 0;
    virtual void copyTextureToBuffer(const BlitMemory& destination, const BlitImage& source,
                                     const BlitRows& rows, const BlitRegion& region) = 0;
    /// `texel` has the size of the image's.
    virtual void fillTexture(const BlitImage& destination, std::span<const std::uint8_t> texel,
                             const BlitFormat& format, const BlitRegion& region) = 0;

    /// Clears whole macroblocks. `data` and `metadata`: of the level's slice.
    virtual void clearMacroblocks(const FastClear& clear, const MacroblockArea& area,
                                  const BlitMemory& data, const BlitMemory& metadata) = 0;

    /// Between pieces of one copy that read what others of it have written.
    virtual void order() = 0;
    /// Memory for copies that overlap themselves.
    static constexpr std::uint32_t bounceBytes = 32768;
    virtual BlitMemory bounceBuffer() = 0;
};

}  // namespace Zarn
