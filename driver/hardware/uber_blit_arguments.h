/// What the driver's blit kernels get to know of their launches. They copy and fill buffers and
/// textures inside an ordinary compute pass; whoever stands in for them reads these records too.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Zarn {

/// The kernels, by the state word of their keys.
enum class UberBlit : std::uint32_t {
    toBuffer,  ///< from a buffer, from a pattern or from a texture
    convertingBufferToTexture,
    bufferToTexture,
    textureToTexture,
    scaledTextureToTexture,
    sparseMipTail,
    indirectCommands,
};

/// Their argument slots. Textures have the slot behind when they are volumes.
struct UberBlitSlots {
    static constexpr std::uint32_t sourceBuffer = 0, destinationBuffer = 1, bufferRecord = 2;
    static constexpr std::uint32_t textureRecord = 1;
    static constexpr std::uint32_t destinationTexture = 0, sourceTexture = 2;
    static constexpr std::uint32_t buffers = 3, textures = 4, samplers = 1;

    /// Where the kernel that copies to buffers looks for a texture, by the format that it is told.
    static constexpr std::uint32_t sourceOfFormat(std::uint32_t format) {
        constexpr std::uint32_t formats = 25;
        constexpr std::uint32_t inSecond =
            1u << 7 | 1u << 8 | 1u << 15 | 1u << 16 | 1u << 21 | 1u << 22;
        const bool isKnown = format >= 1 && format <= formats;
        return isKnown && !(inSecond >> format & 1) ? destinationTexture : sourceTexture;
    }
};

/// A thread moves one element. Offsets count from the addresses that are bound.
struct BufferBlitArguments {
    std::uint32_t sourceOffset = 0, destinationOffset = 0;
    std::uint32_t gap08 = 0;
    std::uint32_t elementBytes = 0;
    std::uint32_t patternBytes = 0;  ///< of what the source buffer repeats; 0: a copy
    std::uint32_t gap14 = 0;
    std::uint8_t sourceIsBuffer = 1;
    std::uint8_t gap19[3] = {};
};
static_assert(sizeof(BufferBlitArguments) == 28);

/// For the same kernel, when it reads a texture. A thread moves one texel.
struct TextureToBufferArguments {
    std::uint32_t x = 0, y = 0, slice = 0;
    std::uint32_t texelBytes = 0, rowBytes = 0;
    std::uint32_t format = 0;  ///< see `BlitFormat`
    std::uint8_t sourceIsBuffer = 0;
    std::uint8_t sourceIsVolume = 0;
    std::uint8_t gap1A[2] = {};
};
static_assert(sizeof(TextureToBufferArguments) == 28);

/// A thread writes one texel. The grid covers whole macroblocks of a compressed texture, also where
/// the region does not.
struct TextureBlitArguments {
    std::uint32_t sourceX = 0, sourceY = 0;
    std::uint32_t x = 0, y = 0;                     ///< of the destination
    std::uint32_t blockX = 0, blockY = 0;           ///< the same inside its macroblock
    std::uint32_t width = 0, height = 0;            ///< of the region
    std::uint32_t groupWidth = 0, groupHeight = 0;  ///< threadgroups in whole macroblocks
    std::uint32_t sourceSlice = 0, slice = 0;
    float scaleX = 0, scaleY = 0, scaleDepth = 0;  ///< from the destination to a larger source
    // Of a source buffer. Without sizes, all threads read the same texel.
    std::uint32_t texelBytes = 0, rowBytes = 0;
    std::uint32_t format = 0;  ///< see `BlitFormat`
    std::uint8_t sourceIsBuffer = 0, sourceIsVolume = 0, destinationIsVolume = 0, isScaled = 0;
    std::uint32_t gap4C = 0;
};
static_assert(offsetof(TextureBlitArguments, texelBytes) == 60);
static_assert(sizeof(TextureBlitArguments) == 80);

/// A single thread copies an element to or from a packed mip tail.
struct MipTailBlitArguments {
    std::uint32_t sourceOffset, destinationOffset;
    std::uint32_t elementBytes;
    /// Bound is the page's entry in the page table, not the element itself.
    std::uint16_t sourceInPage, destinationInPage;
};

}  // namespace Zarn
