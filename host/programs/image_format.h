/// Pixel formats by what the GPU's state words say of them.
#pragma once

#include <cstdint>
#include <string_view>

namespace host {

/// What a channel holds, as state words count it.
enum class ComponentType : std::uint8_t { unorm, snorm, uint, sint, real, extended };

struct ImageFormat {
    std::uint16_t pixelFormat;  ///< of the API, stored in just this way
    std::uint8_t code;
    ComponentType type;
    std::uint8_t texelBytes;
    std::string_view channels;  ///< what red, green, blue and alpha read
    std::uint8_t transfer = 0;  ///< code of the curve that its values follow; 0: none
};

/// Its values follow such a curve, if any format's do, and its channels stand in that order, if any
/// stand so: views can have others. Null for formats that nobody here knows.
const ImageFormat* findFormat(std::uint64_t code, ComponentType type, std::uint64_t transfer = 0,
                              std::string_view channels = {});

}  // namespace host
