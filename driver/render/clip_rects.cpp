/*
 * Intersects viewports with scissors, slot by slot, and keeps the resulting rectangles for the
 * clip regions and scissor entries of draws. Viewports are brought to physical pixels as they are
 * set, while scissors stay in screen coordinates until updateClipRegions, which has to run after
 * either changes and before the rectangles, their alignment or their coverage are read. With a
 * rate map, each viewport takes one slot per layer. If that map is mutable, rectangles stay in
 * screen coordinates and patches carry them to the GPU.
 */
#include "driver/render/clip_rects.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "driver/common/saturated.h"
#include "driver/render/render_state.h"
#include "driver/render/warp_function.h"

namespace Zarn {
namespace {

constexpr DepthRange wholeDepth;

// Sizes may be negative: origin 10 and size −4 span 6 to 10. The end is rounded up so that a
// partly covered last pixel still counts.
ClipSpan boundsOf(double origin, double size) {
    const double end = origin + size;
    return {saturated<std::uint32_t>(std::min(origin, end)),
            saturated<std::uint32_t>(std::ceil(std::max(origin, end)))};
}

ClipRect boundsOf(const TLQViewport& viewport) {
    // The sum is NaN if either part is, so one test covers both. Such a viewport becomes an empty
    // rectangle.
    if (std::isnan(viewport.originX + viewport.width) ||
        std::isnan(viewport.originY + viewport.height)) {
        return {};
    }
    return {boundsOf(viewport.originX, viewport.width),
            boundsOf(viewport.originY, viewport.height)};
}

/// Applications may ask for more than there is, up to the largest numbers.
ClipSpan spanOf(std::uint64_t start, std::uint64_t size) {
    constexpr std::uint64_t most = ClipRegion::largestExtent;
    // The start is capped first, so that `most - start` cannot wrap and the sum never exceeds
    // `most`, even for a size of 2^64 − 1.
    start = std::min(start, most);
    return {std::uint32_t(start), std::uint32_t(start + std::min(size, most - start))};
}

/// Spans that do not meet leave an empty one inside the viewport.
ClipSpan intersect(const ClipSpan& viewport, const ClipSpan& scissor) {
    // For a viewport of 10 to 20, a scissor of 30 to 40 gives 20 to 20, and one of 0 to 5 gives 10
    // to 10.
    const auto start = std::max(viewport.start, std::min(scissor.start, viewport.end));
    return {start, std::max(start, std::min(scissor.end, viewport.end))};
}

bool covers(const ClipSpan& span, const ClipSpan& other) {
    return span.start <= other.start && span.end >= other.end;
}

bool meetsTileEdges(const ClipSpan& span) {
    // A region's start loses its lowest bits, and their number gives the tile size; a span is
    // aligned if neither end has such bits set.
    constexpr std::uint32_t tileSize = 1u << ClipRegion::Columns::First::drop;
    return span.start % tileSize == 0 && span.end % tileSize == 0;
}

ClipRegion regionOf(const ClipRect& clip) {
    ClipRegion region;
    // Regions name their last pixel inclusively, so an end of 0 would wrap around below. Empty
    // rectangles take the default region instead.
    if (clip.isEmpty()) return region;
    region.columns.set<ClipRegion::Columns::First>(clip.x.start)
        .set<ClipRegion::Columns::Last>(clip.x.end - 1);
    region.rows.set<ClipRegion::Rows::First>(clip.y.start)
        .set<ClipRegion::Rows::Last>(clip.y.end - 1);
    return region;
}

IPFEncoderGen4::ScissorBits entryOf(const ClipRect& clip, const DepthRange& depth) {
    using Span = IPFEncoderGen4::ScissorSpan;
    // Here the end is exclusive, unlike in regionOf.
    return {Span{}.set<Span::Start>(clip.x.start).set<Span::End>(clip.x.end),
            Span{}.set<Span::Start>(clip.y.start).set<Span::End>(clip.y.end), depth.near,
            depth.far};
}

/// From halfway between two pixels, down.
std::uint32_t nearestPixel(float position) {
    // Exact halves go down: 2.5 gives 2 and 2.6 gives 3. The subtraction is done in double to keep
    // the precision of large positions.
    return saturated<std::uint32_t>(std::ceil(double(position) - 0.5));
}

}  // namespace

ClipRectContextGen3::ClipRectContextGen3(std::uint32_t width, std::uint32_t height,
                                         const WarpFunction* rateMap)
    : _rateMap(rateMap),
      _layerCount(rateMap ? rateMap->layerCount() : 1),
      _target{{0, width}, {0, height}} {
    // Gives the context one viewport and one scissor over the whole target, so that there is
    // something to clip against before an application sets its own.
    coverTarget();
}

void ClipRectContextGen3::coverTarget() {
    double width = _target.x.end, height = _target.y.end;
    if (needsPatches()) {
        width = _rateMap->screenWidth();
        height = _rateMap->screenHeight();
    } else if (_rateMap) {
        const float right = float(width), bottom = float(height);
        width = std::numeric_limits<float>::max();
        for (std::uint32_t layer = 0; layer < _layerCount; ++layer) {
            const auto size = _rateMap->physicalSize(layer);
            // Viewports are in screen coordinates, so the corner shared by the target and the
            // layer's physical area is carried back through the map.
            const auto corner = _rateMap->screenPoint(
                {std::min(right, float(size.width)), std::min(bottom, float(size.height))}, layer);
            width = std::min(width, double(corner.x));
            height = corner.y;
        }
    }
    const TLQViewport viewport{0, 0, width, height, 0, 1};
    const auto bounds = boundsOf(viewport);
    const TLQScissorRect scissor{0, 0, bounds.x.end, bounds.y.end};
    setViewports({&viewport, 1}, false);
    setScissors({&scissor, 1});
}

// ---- What applications set

void ClipRectContextGen3::setViewports(std::span<const TLQViewport> viewports,
                                       bool fullDepthRange) {
    // Viewports repeat for each layer: 3 viewports and 2 layers take 6 slots, and slot 5 is
    // viewport 2 in layer 1. The product is limited once more, as it may exceed the slots there
    // are.
    _slotCount = std::uint32_t(std::min<std::size_t>(viewports.size(), mostSlots)) * _layerCount;
    _slotCount = std::min(_slotCount, mostSlots);
    Slots<ViewportImpl> transforms;
    for (std::uint32_t slot = 0; slot < _slotCount; ++slot) {
        const auto& viewport = viewports[slot / _layerCount];
        // The full range reaches as far in front of the near plane as the far plane lies behind
        // it: 0 to 1 becomes −1 to 1. The transforms below keep the near plane as given.
        const double near = fullDepthRange ? 2 * viewport.znear - viewport.zfar : viewport.znear;
        _viewports[slot] = physical(boundsOf(viewport), slot);
        _depthRanges[slot] = {float(near), float(viewport.zfar)};
        transforms[slot] = {viewport.originX, viewport.originY, viewport.width,
                            viewport.height,  viewport.znear,   viewport.zfar};
    }
    _token.setViewports(transforms.data(), _slotCount);
}

void ClipRectContextGen3::setScissors(std::span<const TLQScissorRect> scissors) {
    // Kept in screen coordinates, because a scissor may serve several layers, each with its own
    // mapping.
    _scissorCount = std::uint32_t(std::min<std::size_t>(scissors.size(), mostSlots));
    std::transform(
        scissors.begin(), scissors.begin() + _scissorCount, _scissors.begin(),
        [](const TLQScissorRect& scissor) {
            return ClipRect{spanOf(scissor.x, scissor.width), spanOf(scissor.y, scissor.height)};
        });
}

// ---- What draws send

ClipRect ClipRectContextGen3::physical(const ClipRect& screen, std::uint32_t slot) const {
    if (!_rateMap || needsPatches()) return screen;
    const auto layer = slot % _layerCount;
    const auto start =
        _rateMap->physicalPoint({float(screen.x.start), float(screen.y.start)}, layer);
    const auto end = _rateMap->physicalPoint({float(screen.x.end), float(screen.y.end)}, layer);
    return {{nearestPixel(start.x), nearestPixel(end.x)},
            {nearestPixel(start.y), nearestPixel(end.y)}};
}

ClipRect ClipRectContextGen3::scissorOf(std::uint32_t slot) const {
    // A single scissor serves all viewports; otherwise viewport and scissor go by the same index.
    // Viewports without a scissor get an empty rectangle and draw nothing.
    const auto index = _scissorCount == 1 ? 0 : slot / _layerCount;
    return index < _scissorCount ? physical(_scissors[index], slot) : ClipRect{};
}

bool ClipRectContextGen3::updateClipRegions(std::uint64_t& dirtyGroups) {
    _isTileAligned = !needsPatches();  // who knows where the edges will be
    _coversTarget = true;
    // Without viewports nothing is compared, and the two flags keep the values just set.
    if (_slotCount == 0) return false;

    bool changed = _entryCount != _slotCount;
    _entryCount = _slotCount;
    for (std::uint32_t slot = 0; slot < _slotCount; ++slot) {
        const auto scissor = scissorOf(slot);
        const ClipRect clip{intersect(_viewports[slot].x, scissor.x),
                            intersect(_viewports[slot].y, scissor.y)};
        _isTileAligned &= !clip.isEmpty() && meetsTileEdges(clip.x) && meetsTileEdges(clip.y);
        _coversTarget &= covers(clip.x, _target.x) && covers(clip.y, _target.y);

        // Regions are coarser than rectangles, so a clip can move within a tile and leave its
        // region alone. Then the group does not become dirty here, but `changed` still reports the
        // move.
        if (const auto region = regionOf(clip); region != _token.clips[slot]) {
            _token.clips[slot] = region;
            dirtyGroups |= DrawGroup::bit(DrawGroup::viewports);
        }
        const auto& depth = depthRange(slot);
        changed |= clip != _clips[slot] || depth != _usedDepthRanges[slot];
        _clips[slot] = clip;
        _usedDepthRanges[slot] = depth;
    }
    _isTileAligned &= hasUniformDepth();
    // A region that the GPU corrects comes of the whole rectangle.
    if (changed && needsPatches()) dirtyGroups |= DrawGroup::bit(DrawGroup::viewports);
    return changed;
}

const DepthRange& ClipRectContextGen3::depthRange(std::uint32_t slot) const {
    // Without clamping, the ranges that were set are kept but not used, so turning it on later
    // needs no new viewports.
    return _clampsDepth ? _depthRanges[slot] : wholeDepth;
}

/// Then the rasterizer needs no entry to know the depth range.
bool ClipRectContextGen3::hasUniformDepth() const {
    return !_clampsDepth ||
           std::all_of(_depthRanges.begin(), _depthRanges.begin() + _slotCount,
                       [](const DepthRange& range) { return range == wholeDepth; });
}

bool ClipRectContextGen3::canUseScissorConfigReg() const {
    // Relies on the coverage found by the last updateClipRegions; each slot must cover the whole
    // target, since no rectangle of its own would be applied.
    return !needsPatches() && _coversTarget && hasUniformDepth();
}

void ClipRectContextGen3::setScissorBits(std::uint32_t slot,
                                         IPFEncoderGen4::ScissorBits& entry) const {
    entry = entryOf(_clips[slot], depthRange(slot));
}

IPFEncoderGen4::ScissorBits ClipRectContextGen3::fullAreaEntry() const {
    return entryOf(_target, wholeDepth);
}

// ---- Mutable rate maps

bool ClipRectContextGen3::needsPatches() const { return _rateMap && _rateMap->isMutable(); }

RateMapPatch ClipRectContextGen3::patch(RateMapPatch::Kind kind, std::uint32_t slot,
                                        std::uint64_t address) const {
    // With a mutable map this rectangle was never converted, so it is still in screen coordinates;
    // the layer count goes along with the slot to tell which layer it belongs to.
    const auto& clip = _clips[slot];
    return {kind,       _layerCount, address, clip.x.start, clip.y.start, clip.x.end,
            clip.y.end, slot,        {}};
}

}  // namespace Zarn
