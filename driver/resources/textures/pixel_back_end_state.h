/// Encodes how the GPU stores to a texture. Textures describe themselves so for shader writes;
/// render passes do it once for each attachment.
#pragma once

#include <cstdint>

#include "driver/hardware/pixel_back_end_words.h"
#include "driver/resources/textures/texture.h"

namespace Zarn {

struct PBEStateEncoderGen7 {
    /// Everything that the state depends on. A render pass starts from `of` its texture, then says
    /// which level and layers it stores to.
    struct StateFields {
        static StateFields of(const Texture& texture);
        PixelBackEndState encode() const;

        bool renderTarget = false;     ///< of a render pass
        std::uint32_t layerCount = 1;  ///< of the render pass

        const TextureFormat& format;
        std::uint32_t formatCode;  ///< and the type: others than the format's for packed integers
        eZarnTextureFormatComponentType componentType;
        ChannelMap swizzle;  ///< what the channels of the storage hold
        bool encodesGamma;
        ZarnHardwareTextureLayout layout;
        std::uint32_t rotation, colorSpaceConversion, chromaLocation;

        std::uint64_t levelAddress, secondPlaneAddress, metadataAddress;
        std::uint64_t stride, secondPlaneStride;  ///< in hardware units
        std::uint64_t linearLayerBytes;
        std::uint32_t width, height, depth;  ///< of level 0
        std::uint32_t sampleCount, arrayLength;
        std::uint32_t firstDepthSlice = 0, firstLayer = 0;
        std::uint32_t level;  ///< of the layout
        std::uint32_t levelCount;
        std::uint64_t mipmapSize;
        std::uint32_t sparsePageBytes;
        bool hasAccessPattern;
        bool linearOption = false;
    };
};

}  // namespace Zarn
