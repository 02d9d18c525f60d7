/// The application's part of the arguments of a stage, as encoders of the classic API keep it.
/// Programs get copies of single words; which ones says their gather plan, by position.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "driver/resources/textures/texture_record.h"

namespace Zarn {

struct SamplerRecord {
    std::uint64_t identifier;
    std::uint64_t state;
    std::array<std::uint32_t, 4> borderColor;
};
static_assert(sizeof(SamplerRecord) == 32);

struct BufferBounds {
    std::uint32_t length, addressHigh;  ///< the address without its lowest 8 bits
};

namespace Fenwo {

struct FixedLayoutUserArgumentTable {
    static constexpr std::uint32_t bufferCount = 31, textureCount = 128, samplerCount = 16;

    std::array<std::uint64_t, bufferCount> buffers, secondAddresses;
    std::array<TextureRecord, textureCount> textures;
    std::array<SamplerRecord, samplerCount> samplers;
    std::array<std::uint32_t, bufferCount> attributeStrides, lengths;
    std::array<BufferBounds, bufferCount> bounds;
};
static_assert(offsetof(FixedLayoutUserArgumentTable, textures) == 496);
static_assert(offsetof(FixedLayoutUserArgumentTable, samplers) == 14832);
static_assert(offsetof(FixedLayoutUserArgumentTable, attributeStrides) == 15344);
static_assert(offsetof(FixedLayoutUserArgumentTable, bounds) == 15592);

}  // namespace Fenwo

}  // namespace Zarn
