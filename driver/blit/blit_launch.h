/// What both ways of running blits work out for a launch: the memory that it touches, how it is cut
/// into threads, and how the GPU sees the images.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "driver/blit/blit_commands.h"
#include "driver/blit/dependent_blits.h"
#include "driver/common/bits.h"
#include "driver/compute/argument_tables.h"
#include "driver/resources/textures/texture.h"

namespace Zarn {

// ---- Buffers

constexpr std::uint32_t mostElementBytes = 16;
/// A launch counts threads, and programs offsets, with 32 bits.
constexpr std::uint64_t mostBytesOfLaunch = std::uint64_t(1) << 31;

/// The largest element to which both sides are aligned at once.
constexpr std::uint32_t elementOfCopy(std::uint64_t destination, std::uint64_t source) {
    return 1u << std::countr_zero((destination - source) | mostElementBytes);
}

/// Elements as far as the destination is aligned to them, and single bytes in front and behind:
/// `run(offset, bytes, bytes of an element)`.
template <class Run>
void eachPiece(std::uint64_t destination, std::uint64_t size, std::uint32_t elementBytes,
               Run&& run) {
    const auto cut = [&](std::uint64_t start, std::uint64_t end, std::uint32_t element) {
        for (; start < end; start += mostBytesOfLaunch) {
            run(start, std::min(end - start, mostBytesOfLaunch), element);
        }
    };
    const auto head = std::min(size, alignUp(destination, elementBytes) - destination);
    const auto tail = (size - head) % elementBytes;
    cut(0, head, 1);
    cut(head, size - tail, elementBytes);
    cut(size - tail, size, 1);
}

// ---- Textures

inline bool isVolume(const Texture& texture) {
    return texture.layout.dimension == ZarnHardwareTextureDimension::d3;
}

/// What a blit reads and writes. Nobody knows which pages of sparse textures are the same, so these
/// wait for all blits, and all later ones for them.
struct BlitAccess {
    /// `memory`: of the side that has no image.
    BlitAccess(const BlitImage* destination, const BlitImage* source,
               const GPUVirtualAddressRange& memory);
    /// Takes the blit in; true when a barrier must stand before it.
    bool waits(BlitUtil::ResourceOverlappingTracker& tracker) const;

    const bool isSparse;
    BlitUtil::ResourceOverlappingTracker::Access data, metadata;
};
GPUVirtualAddressRange rangeOfRows(const BlitMemory& memory, const BlitRows& rows,
                                   const BlitRegion& region);

constexpr std::uint32_t groupSide = 32;  ///< most threads of a threadgroup in each direction

/// Compressed and sparse textures are written in whole blocks.
struct DispatchSide {
    DispatchSide(std::uint32_t start, std::uint32_t size, std::uint32_t block);
    std::uint32_t grid, group, blocksOfGroup, offsetInBlock;
};
struct DispatchSides {
    DispatchSides(const Texture& destination, const BlitRegion& region);
    DispatchSide x, y;
};

/// One level of one slice, as programs read and write it.
TextureRecord describeImage(const BlitImage& image);
/// Clamped to the edge.
SamplerRecord blitSampler(bool isLinear);

}  // namespace Zarn
