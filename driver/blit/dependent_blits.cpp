/*
 * Turns places in a texture into GPU address ranges, for its texels and for its compression
 * metadata. From ranges like these the tracker judges whether a blit may run beside the ones
 * before it. It gathers reads, writes and written rectangles until a conflict or a full set calls
 * for a barrier, then starts anew with the blit at hand.
 */
#include "driver/blit/dependent_blits.h"

#include <algorithm>

#include "driver/resources/textures/compression_metadata.h"

namespace Zarn {

GPUVirtualAddressRange levelRange(const Texture& texture, const TexturePlace& place) {
    using Order = ZarnHardwareTextureMemoryOrder;
    const auto& [slice, level, depthSlice, plane] = place;
    const auto start = texture.getGPUVirtualAddress(slice, level, depthSlice, plane);
    if (texture.layout.order == Order::linear || texture.layout.order == Order::interchange) {
        const auto size = texture.sliceCount() > 1
                              ? texture.getGPULayerSize(plane) / texture.faceCount()
                              : texture.getPlaneSize(View::gpu, plane, false);
        return {start, size};
    }
    // Views of textures in blocks are shown levels behind their own last one.
    return {start, texture.getLevelOffset(View::gpu, level + 1, plane) -
                       texture.getLevelOffset(View::gpu, level, plane)};
}

GPUVirtualAddressRange metadataRange(const Texture& texture, const TexturePlace& place) {
    if (place.level >= texture.compressedLevelCount()) return {};
    const auto& headers = texture.compressionMetadata()->plane(place.plane).texture;
    // The plane has already picked the header texture, so within that one it is 0.
    return levelRange(headers, {place.slice, place.level, place.depthSlice, 0});
}

namespace BlitUtil {
namespace {

// More would take longer to compare than to wait for.
constexpr std::size_t mostRanges = 96, mostParts = 64;

}  // namespace

void ResourceOverlappingTracker::clear() {
    _reads.clear();
    _writes.clear();
    _parts.clear();
}

/// Whether the image was written before, but just in other places.
bool ResourceOverlappingTracker::isBesideOthers(const WrittenPart& part) const {
    // A full list may lack parts, so it can no longer prove that nothing meets.
    if (!part.texture || _parts.size() == mostParts) return false;
    bool isKnown = false;
    for (const auto& other : _parts) {
        if (other.image != part.image) continue;
        // Right and bottom are exclusive: columns 0 to 16 and 16 to 32 do not meet, since 16 < 16
        // fails. Rectangles of different texture objects are not compared and count as meeting.
        const bool meets =
            other.texture != part.texture || (part.left < other.right && other.left < part.right &&
                                              part.top < other.bottom && other.top < part.bottom);
        if (meets) return false;
        isKnown = true;
    }
    // With no part known for this image, the overlapping write left no rectangle to compare with,
    // so the blit has to wait.
    return isKnown;
}

/// What a blit reads it may overwrite itself.
bool ResourceOverlappingTracker::checkDependentBlits(std::span<const Access> blit,
                                                     const WrittenPart& part) {
    const auto meetsOthers = [&](const Access& access) {
        return _reads.overlaps(access.write) || _writes.overlaps(access.read) ||
               (_writes.overlaps(access.write) && !isBesideOthers(part));
    };
    const bool waits = _reads.size() >= mostRanges || _writes.size() >= mostRanges ||
                       std::ranges::any_of(blit, meetsOthers);
    if (waits) clear();
    // Added only after the check, so that a blit never conflicts with itself. After a barrier the
    // sets hold this blit alone.
    for (const auto& [read, write] : blit) {
        _reads.add(read);
        _writes.add(write);
    }
    if (part.texture && _parts.size() < mostParts) _parts.push_back(part);
    return waits;
}

}  // namespace BlitUtil
}  // namespace Zarn
