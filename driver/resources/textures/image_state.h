/// What the image state and the pixel back-end state of a texture have in common.
#pragma once

#include <cstdint>

#include "driver/hardware/image_state_words.h"
#include "driver/hardware/texture_layout.h"
#include "driver/resources/textures/texture_format.h"

namespace Zarn {

/// Whether slices begin at 16 KiB or at a page. `mipmapSize`: bytes of a slice.
bool hasAlignedSlices(ZarnHardwareTextureLayout layout, std::uint64_t mipmapSize,
                      std::uint32_t sparsePageBytes);

/// Third word of a linear 2D array.
LinearLayers linearLayers(std::uint32_t arrayLength, std::uint64_t layerBytes);

/// What the third word of every other texture is made from. What does not apply is 0.
struct ThirdWordFields {
    ZarnHardwareTextureLayout layout;
    const TextureFormat& format;
    std::uint32_t colorSpaceConversion = 0, chromaLocation = 0;
    std::uint32_t fullChromaCode = 0;  ///< for chroma that needs no location
    std::uint64_t secondPlaneAddress = 0, metadataAddress = 0;
    std::uint64_t secondPlaneStride = 0;  ///< in hardware units
};
/// False: the texture needs no third word.
bool encodeThirdWord(const ThirdWordFields& fields, SecondPlane& word);

}  // namespace Zarn
