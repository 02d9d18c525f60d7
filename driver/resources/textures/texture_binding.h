/// Tells a texture, and the textures that go with it, where their memory is, once it is sure that
/// they fit. Compression headers follow the data they belong to, the residency companion follows
/// both.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "driver/resources/textures/texture.h"

namespace Zarn {

struct TextureMemory {
    std::uint8_t* cpu = nullptr;  ///< none: the CPU cannot reach it
    std::uint64_t gpu = 0;
    std::uint64_t size = 0;  ///< what is there for the texture; its surface knows better
    std::uint8_t* cpuMetadata = nullptr;  ///< none: behind the data
    std::uint64_t gpuResidency = 0;       ///< 0: behind the rest
};

/// False when the texture does not fit, or when the GPU could not name the place.
[[nodiscard]] bool bindTexture(Texture& texture, const TextureMemory& memory);

/// What is too large stays too large.
constexpr std::uint32_t narrow(std::uint64_t value) {
    return std::uint32_t(std::min<std::uint64_t>(value, ~0u));
}
inline TextureRegion regionOf(const TLQRegion& region) {
    return {narrow(region.origin.x),   narrow(region.origin.y),    narrow(region.origin.z),
            narrow(region.size.width), narrow(region.size.height), narrow(region.size.depth)};
}

/// Copies only write to the image when they read the texture.
inline ClientImage clientImage(const void* bytes, std::uint64_t bytesPerRow,
                               std::uint64_t bytesPerImage) {
    return {static_cast<std::uint8_t*>(const_cast<void*>(bytes)), bytesPerRow, bytesPerImage};
}

/// Follows the data of a texture that was laid out without being one yet.
inline constexpr std::array<std::uint8_t, 16> twiddle_hash{
    0x5A, 0x61, 0x72, 0x6E, 0x4C, 0x61, 0x79, 0x6F, 0x75, 0x74, 0x9D, 0x3B, 0xC4, 0x17, 0xE6, 0x01};

}  // namespace Zarn
