/// What a sampler makes of an image: its words say which texels of which levels a program gets, and
/// how they are mixed.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "driver/hardware/image_state_words.h"
#include "driver/hardware/sampler_words.h"
#include "platform/gpu/stand_in.h"

namespace host {

struct WeightedTexel {
    const std::uint8_t* bytes;
    std::uint64_t weight;
};
/// Where a format has no colours that could be mixed, the first texel of most weight counts.
void mixTexels(std::uint64_t pixelFormat, std::size_t texelBytes,
               std::span<const WeightedTexel> texels, std::uint8_t* mixed);

/// The part that a column, a row, a slice or a level has in a sample.
struct SampleShare {
    std::uint32_t index = 0, weight = 0;
};
using SampleShares = std::array<SampleShare, 2>;

/// The first sampler of a launch. Only programs that ask for it compare, and no blit does.
class ImageSampler {
public:
    explicit ImageSampler(const platform::gpu::Launch& launch);

    /// Coordinates count texels, and what a program gets is the one that they lie in.
    bool readsSingleTexels() const;
    /// Coordinates as programs hand them over: of the first place, and from each to the next.
    struct Places {
        double first, step;
    };
    struct Grid {
        std::uint32_t width, height;
        Places x, y;
        double z = 0;             ///< of volumes
        std::uint32_t layer = 0;  ///< of all others
        float level = 0;          ///< counted from the first that the image shows
    };
    /// Texels side by side.
    void read(const Zarn::ImageState& image, const Grid& grid, std::uint8_t* texels,
              std::uint64_t pitch) const;

private:
    struct Level;
    SampleShares levelsAt(const Zarn::ImageShape& image, float level) const;
    Level open(const Zarn::ImageState& image, const Grid& grid, SampleShare share,
               bool isLinear) const;

    const platform::gpu::Launch& _launch;
    const Zarn::SamplerStateFields _words;
};

}  // namespace host
