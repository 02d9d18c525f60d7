/// What a sampler does, as the driver keeps it, and how the GPU is told. Samplers that an
/// application makes and those that programs declare as constants are described alike. Pure: no
/// device is needed here.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "driver/common/metadata_table.h"
#include "driver/hardware/sampler_words.h"

class TLQSamplerDescriptor;

namespace Zarn {

/// Two equal ones share a sampler, so everything that an application can ask for is in here, even
/// what the GPU does not read.
struct SamplerDescriptor {
    SamplerDescriptor() = default;
    explicit SamplerDescriptor(const TLQSamplerDescriptor& descriptor);
    /// From a constant sampler of a compiled program. A table without fields gives all zeros.
    explicit SamplerDescriptor(const MetadataTable& constantSampler);

    SamplerFilterWord filters;
    SamplerModeWord modes;
    float lodMinClamp = 0, lodMaxClamp = 0, lodBias = 0;
    std::array<std::uint32_t, 4> customBorderColor{};  ///< bits of numbers of the format's type
    std::uint64_t borderPixelFormat = 0;               ///< both 0 without a custom border colour
    std::string label;
    std::uint64_t resourceIndex = 0;  ///< that the application wants; 0: any

    friend bool operator<(const SamplerDescriptor& a, const SamplerDescriptor& b);
};

SamplerStateFields samplerStateFields(const SamplerDescriptor& descriptor);

/// The custom border colour, each channel in the number format and in the place that it has in a
/// texture of the border's pixel format. All 0 for any other border.
std::array<std::uint32_t, 4> borderColorWords(const SamplerDescriptor& descriptor);

}  // namespace Zarn
