/// What a launch of a hardware blit gets its arguments from, and what is told of it. Only the two
/// source files of `BlitDispatchContext` need this.
#pragma once

#include <array>
#include <cstdint>

#include "driver/blit/blit_launch.h"
#include "driver/blit/hardware_blits.h"
#include "driver/submission/encoder_trace.h"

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

/// Kernel traces tell where blits begin and end.
class TracedBlit {
public:
    TracedBlit(const ContextCommon& common, std::uint64_t encoder)
        : _common(common), _encoder(encoder) {
        traceEncoder(_common, _encoder, EncoderEvent::blitBegins);
    }
    ~TracedBlit() { traceEncoder(_common, _encoder, EncoderEvent::blitEnds); }
    TracedBlit(const TracedBlit&) = delete;

private:
    const ContextCommon& _common;
    const std::uint64_t _encoder;
};

}  // namespace Zarn::Fenwo
