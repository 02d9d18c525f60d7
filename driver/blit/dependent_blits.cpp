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
    return levelRange(headers, {place.slice, place.level, place.depthSlice, 0});
}

namespace BlitUtil {

void ResourceOverlappingTracker::clear() {
    _reads.clear();
    _writes.clear();
    _partCount = 0;
}

/// Whether the image was written before, but just in other places.
bool ResourceOverlappingTracker::isBesideOthers(const WrittenPart& part) const {
    if (!part.texture || _partCount == _parts.size()) return false;
    bool isKnown = false;
    for (const auto& other : std::span(_parts).first(_partCount)) {
        if (other.image != part.image) continue;
        const bool meets =
            other.texture != part.texture || (part.left < other.right && other.left < part.right &&
                                              part.top < other.bottom && other.top < part.bottom);
        if (meets) return false;
        isKnown = true;
    }
    return isKnown;
}

/// False when the blit cannot run beside those before it. What it reads it may overwrite itself.
bool ResourceOverlappingTracker::add(const Access& access, bool isBeside) {
    constexpr std::size_t most = 96;  // of ranges that are worth comparing
    if ((!isBeside && _writes.overlaps(access.write)) || _reads.overlaps(access.write) ||
        _writes.overlaps(access.read)) {
        return false;
    }
    _writes.add(access.write);
    _reads.add(access.read);
    return _writes.size() <= most && _reads.size() <= most;
}

bool ResourceOverlappingTracker::checkDependentBlits(std::span<const Access> blit,
                                                     const WrittenPart& part) {
    const bool isBeside = isBesideOthers(part);
    const bool waits =
        !std::ranges::all_of(blit, [&](const Access& access) { return add(access, isBeside); });
    if (waits) {
        clear();
        for (const auto& access : blit) {
            _reads.add(access.read);
            _writes.add(access.write);
        }
    }
    if (part.texture && _partCount != _parts.size()) _parts[_partCount++] = part;
    return waits;
}

}  // namespace BlitUtil
}  // namespace Zarn
