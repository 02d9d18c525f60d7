/// A bound texture, as argument tables hold it: its states for the GPU, and what programs may ask
/// about it.
#pragma once

#include <cstdint>

#include "driver/hardware/image_state_words.h"
#include "driver/hardware/pixel_back_end_words.h"

namespace Zarn {

struct TextureRecord {
    struct Flags : Word<Flags> {
        struct HalfFloat : Flag<30> {};
        struct Opaque : Flag<31> {};  ///< alpha reads as one
        using Fields = FieldList<HalfFloat, Opaque>;
    };

    std::uint32_t gap00[3];
    std::uint32_t lastLayer, width, height, depth, layerCount;
    Flags flags;
    std::uint32_t levelCount, sampleCount, baseLevel;
    std::uint32_t slot;  ///< in the pool of image states
    std::uint32_t gap34;
    std::uint64_t identifier;  ///< what argument buffers hold
    ImageState image;
    PixelBackEndState pixelBackEnd;
};
static_assert(sizeof(TextureRecord) == 112);

/// Everything is read out of the states.
TextureRecord describeTexture(std::uint64_t identifier, const ImageState& image,
                              const PixelBackEndState& pixelBackEnd);

}  // namespace Zarn
