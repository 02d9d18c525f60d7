/// Viewports, scissors and depth ranges of a render pass, and what the GPU is told of them: the
/// tiles that each viewport can touch, and, where tiles are too coarse, entries for the scissor
/// table. Whoever draws places both in memory.
///
/// With a rasterization rate map, applications speak of the screen and the GPU of physical pixels.
/// Each viewport then takes a slot for every layer of the map. Rectangles under a mutable map stay
/// on the screen, and the GPU corrects them.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "driver/hardware/scissor_words.h"
#include "driver/programs/state_tokens.h"
#include "platform/tellan/tlq_types.h"

namespace Zarn {

class WarpFunction;

/// Pixels along one axis; the end is not one of them.
struct ClipSpan {
    std::uint32_t start = 0, end = 0;
    friend constexpr bool operator==(const ClipSpan&, const ClipSpan&) = default;
};
struct ClipRect {
    ClipSpan x, y;
    constexpr bool isEmpty() const { return x.start == x.end || y.start == y.end; }
    friend constexpr bool operator==(const ClipRect&, const ClipRect&) = default;
};

struct DepthRange {
    float near = 0, far = 1;
    friend constexpr bool operator==(const DepthRange&, const DepthRange&) = default;
};

class ClipRectContextGen3 {
public:
    static constexpr std::uint32_t mostSlots = PPPEncoderGen5::RasterToken::mostViewports;

    /// One viewport and one scissor cover the target. `rateMap` may be none.
    ClipRectContextGen3(std::uint32_t width, std::uint32_t height, const WarpFunction* rateMap);

    // ---- What applications set. Viewports and scissors without a slot do not count.

    /// `fullDepthRange`: depth reaches as far in front of the near plane as behind it.
    void setViewports(std::span<const TLQViewport> viewports, bool fullDepthRange);
    /// A single one is for all viewports. Viewports without one show nothing.
    void setScissors(std::span<const TLQScissorRect> scissors);
    /// Depth is clamped to the ranges of the viewports; else these do not matter.
    void setDepthClamp(bool clamps) { _clampsDepth = clamps; }

    // ---- What draws send

    /// Answers whether scissor entries that were written before are out of date, and marks the
    /// viewports among the groups of state when their regions are.
    bool updateClipRegions(std::uint64_t& dirtyGroups);
    /// For a new piece of the pass, which has no entries yet.
    void forgetEntries() { _entryCount = noEntries; }

    // Of the last update.
    bool isTileAligned() const { return _isTileAligned; }  ///< the regions clip exactly
    /// The scissor of the whole pass does; else draws need entries of their own.
    bool canUseScissorConfigReg() const;

    std::uint32_t slotCount() const { return _slotCount; }
    const ClipRect& clipRect(std::uint32_t slot) const { return _clips[slot]; }
    void setScissorBits(std::uint32_t slot, IPFEncoderGen4::ScissorBits& entry) const;
    /// The entry that clips nothing.
    IPFEncoderGen4::ScissorBits fullAreaEntry() const;

    const DepthRange& depthRange(std::uint32_t slot) const;
    const PPPEncoderGen5::RasterToken& rasterToken() const { return _token; }

    /// The GPU must correct every entry and every region that is written.
    bool needsPatches() const;
    /// `address`: of the slot's entry or region.
    RateMapPatch patch(RateMapPatch::Kind kind, std::uint32_t slot, std::uint64_t address) const;

private:
    static constexpr std::uint32_t noEntries = ~0u;
    template <class T>
    using Slots = std::array<T, mostSlots>;

    void coverTarget();
    ClipRect physical(const ClipRect& screen, std::uint32_t slot) const;
    ClipRect scissorOf(std::uint32_t slot) const;
    bool hasUniformDepth() const;

    const WarpFunction* const _rateMap;
    const std::uint32_t _layerCount;  ///< of the map; 1 without one
    const ClipRect _target;
    PPPEncoderGen5::RasterToken _token;

    Slots<ClipRect> _viewports;  ///< physical
    Slots<DepthRange> _depthRanges;
    std::uint32_t _slotCount = 0;
    Slots<ClipRect> _scissors;  ///< by viewport, on the screen
    std::uint32_t _scissorCount = 0;
    bool _clampsDepth = false;

    // As of the last update.
    Slots<ClipRect> _clips;
    Slots<DepthRange> _usedDepthRanges;
    std::uint32_t _entryCount = noEntries;
    bool _isTileAligned = true, _coversTarget = true;
};

}  // namespace Zarn
