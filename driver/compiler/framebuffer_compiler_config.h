/// Render targets as programs know them: their formats, and where each lies in the memory that a
/// tile has for every sample. Pipelines fill it from their descriptor, render passes from their
/// attachments; a program fits a pass when both lead to the same draw-buffer state.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/draw_buffer_state.h"
#include "driver/resources/textures/texture_format.h"

class TLQTileRenderPipelineDescriptor;

namespace Zarn {

struct SpecializableRenderPipelineState;

/// Where the render targets lie.
struct TileMemoryLayout {
    _CorvicDrawBufferState state;
    std::uint32_t bytesPerSample = 0;
    std::uint32_t spillBytesPerSample = 0;  ///< of the targets for which there was no room
    std::uint32_t packedTargets = 0;        ///< a bit for each that is stored as another format
};

/// The colour targets of a pass, or those that a pipeline writes to, as applications describe them.
/// 0: there is none, or it is chosen later.
using ColorTargets = std::array<std::uint16_t, 8>;
constexpr std::uint16_t colorTarget(std::uint64_t pixelFormat, std::uint32_t samples) {
    return std::uint16_t(16 * pixelFormat + samples);
}
/// Whether both have a target, and not the same. Asked for each pipeline that is bound, so it is
/// written for vectors.
inline bool contradict(const ColorTargets& a, const ColorTargets& b) {
    std::uint16_t differences = 0;
    for (std::size_t i = 0; i < a.size(); ++i) {
        const auto one = a[i], other = b[i];
        differences |= std::uint16_t((one != 0) & (other != 0) & (one != other));
    }
    return differences != 0;
}

struct FramebufferCompilerConfig {
    struct Target {
        const TextureFormat* format = nullptr;
        bool isOpen = false;  ///< there is one, but its format is decided later
        bool isPresent() const { return format || isOpen; }
    };
    /// Which output of a program goes where. When targets are bound late, the pass decides it.
    enum class Mapping : std::uint8_t { identity, mapped, boundLate };

    /// As the compiler of a pipeline is to see them; the overrides are the environment's.
    static FramebufferCompilerConfig initialize(const SpecializableRenderPipelineState& pipeline,
                                                std::uint32_t statelessPipeline,
                                                std::uint32_t lateBoundTargets);
    static FramebufferCompilerConfig initialize(const TLQTileRenderPipelineDescriptor& pipeline);
    /// `imageblockSampleLength`: of a layout that programs made themselves, or 0.
    TileMemoryLayout buildDrawBufferState(std::uint32_t imageblockSampleLength = 0) const;

    std::array<Target, 8> targets{};
    std::array<std::uint8_t, 8> attachmentMap{0, 1, 2, 3, 4, 5, 6, 7};
    Mapping mapping = Mapping::identity;
    std::uint32_t rasterSampleCount = 1, colorSampleCount = 1;
    bool isForLateBinding = false;  ///< there is more memory then
    /// That a tile has for a sample, at most.
    static constexpr std::uint32_t mostBytesPerSample(bool isForLateBinding) {
        return isForLateBinding ? 128 : 64;
    }
};

}  // namespace Zarn
