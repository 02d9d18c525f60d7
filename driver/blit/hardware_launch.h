/// What a launch of a hardware blit gets its arguments from. Only the two source files of
/// `BlitDispatchContext` need this.
#pragma once

#include <array>
#include <cstdint>

#include "driver/blit/blit_launch.h"
#include "driver/blit/hardware_blits.h"

namespace Zarn::Fenwo {

struct BlitDispatchContext::Tables {
    void setThreads(const ComputeSize& grid, const ComputeSize& threadgroup) {
        driver.grid = grid;
        driver.threadsPerThreadgroup = threadgroup;
    }
    void setTexture(std::uint32_t slot, const BlitImage& image) {
        textures[slot] = describeImage(image);
    }

    BlitComputeDriverTable driver{};
    BlitComputeArgumentTable arguments{};
    std::array<TextureRecord, 2> textures{};  ///< see `BlitTextureSlots`
    std::array<SamplerRecord, 1> samplers{};
};

}  // namespace Zarn::Fenwo
