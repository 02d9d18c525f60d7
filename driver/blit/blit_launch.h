/// What both ways of running blits work out for a launch: the memory that it touches, how it is cut
/// into threads, and how the GPU sees the images.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "driver/blit/blit_commands.h"
#include "driver/blit/dependent_blits.h"
#include "driver/compute/argument_tables.h"
#include "driver/resources/textures/texture.h"
#include "driver/submission/encoder_trace.h"

namespace Zarn {

/// Kernel traces tell where blits begin and end.
class TracedBlit {
public:
    explicit TracedBlit(const BlitCommands& commands) : _commands(commands) {
        _commands.trace(EncoderEvent::blitBegins);
    }
    ~TracedBlit() { _commands.trace(EncoderEvent::blitEnds); }
    TracedBlit(const TracedBlit&) = delete;

private:
    const BlitCommands& _commands;
};

// ---- Buffers

constexpr std::uint32_t mostElementBytes = 16;
/// A launch counts threads, and programs offsets, with 32 bits.
constexpr std::uint64_t mostBytesOfLaunch = std::uint64_t(1) << 31;

/// In the open record. Pools only have small ones; there may be no memory for others.
BlitMemory makeBounceBuffer(ContextCommon& common, std::uint64_t bytes);
/// Lets the open record read counter samples.
void useSampleBuffer(ContextCommon& common, GantrelTellanResource& samples);

// ---- Textures

/// What a blit reads and writes. Its textures are not sparse.
class BlitAccesses {
public:
    using Access = BlitUtil::ResourceOverlappingTracker::Access;
    explicit BlitAccesses(const Blit& blit);
    std::span<const Access> all() const { return {_accesses.data(), _count}; }
    const BlitUtil::WrittenPart& part() const { return _part; }

private:
    void add(const Access& access) { _accesses[_count++] = access; }

    std::array<Access, 6> _accesses{};
    std::size_t _count = 0;
    BlitUtil::WrittenPart _part{};
};

/// From the destination to its source, by side.
struct BlitScale {
    explicit BlitScale(const Blit& blit);
    float x, y, depth;
};

constexpr std::uint32_t groupSide = 32;  ///< most threads of a threadgroup in each direction

/// A thread for each texel. Compressed and sparse textures are written in whole blocks.
struct TexelThreads {
    TexelThreads(std::uint32_t width, std::uint32_t height) : grid{width, height, 1} {}
    TexelThreads(const Texture& destination, const BlitRegion& region);

    /// For a program that may have so many threads in a threadgroup. `images`: that it reads or
    /// writes in whole blocks.
    ComputeSize groupOf(std::uint32_t mostThreads,
                        std::initializer_list<BlitImage> images = {}) const;

    ComputeSize grid;
    ComputeSize block{1, 1, 1};
    std::uint32_t xInBlock = 0, yInBlock = 0;  ///< where the region begins
};

/// One level of one slice, as programs read and write it.
TextureRecord describeImage(const BlitImage& image);
/// Clamped to the edge.
/// `isNormalized`: coordinates run from 0 to 1; else they count texels.
SamplerRecord blitSampler(bool isLinear, bool isNormalized = false);
/// Reads any level, where the others know the first one only.
SamplerRecord mipmapSampler();

}  // namespace Zarn
