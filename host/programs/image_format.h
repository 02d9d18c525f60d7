/// Pixel formats by what the GPU's state words say of them.
#pragma once

#include <cstdint>
#include <string_view>

#include "driver/hardware/texture_layout.h"

namespace host {

using ComponentType = Zarn::eZarnTextureFormatComponentType;

struct ImageFormat {
    std::uint16_t pixelFormat;  ///< of the API, stored in just this way
    std::uint8_t code;
    ComponentType type;
    std::uint8_t texelBytes;
    std::string_view channels;  ///< what red, green, blue and alpha read
    std::uint8_t transfer = 0;  ///< code of the curve that its values follow; 0: none
    std::uint8_t blockWidth = 1, blockHeight = 1;  ///< what a texel of it stands for
};

/// Its values follow such a curve, if any format's do, and its channels stand in that order, if any
/// stand so: views can have others. Null for formats that nobody here knows.
const ImageFormat* findFormat(std::uint64_t code, ComponentType type, std::uint64_t transfer = 0,
                              std::string_view channels = {});

}  // namespace host
