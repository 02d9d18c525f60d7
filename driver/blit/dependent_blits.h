/// Blits that follow each other run side by side unless a barrier stands between them. These sets
/// of GPU addresses tell when one is needed.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "driver/common/address_set.h"

namespace Zarn {

class Texture;

/// One image of a texture. Levels count from level 0 of the layout.
struct TexturePlace {
    std::uint32_t slice = 0, level = 0, depthSlice = 0, plane = 0;
};
/// Of linear and interchange textures, the whole plane of the slice.
GPUVirtualAddressRange levelRange(const Texture& texture, const TexturePlace& place);
/// Of the level's compression metadata; empty without them.
GPUVirtualAddressRange metadataRange(const Texture& texture, const TexturePlace& place);

namespace BlitUtil {

/// The texels of an image that a blit writes: whole macroblocks of them, where it is compressed.
struct WrittenPart {
    const void* texture;  ///< none when it writes something else
    std::uint64_t image;  ///< where it lies
    std::uint32_t left, top, right, bottom;
};

/// What blits have read and written since the last barrier.
class ResourceOverlappingTracker {
public:
    struct Access {
        GPUVirtualAddressRange read, write;
    };

    /// Takes a blit in; true when a barrier must stand before it. Images count as a whole, except
    /// for blits that write parts of the same one.
    bool checkDependentBlits(std::span<const Access> blit, const WrittenPart& part = {});
    bool isEmpty() const { return _reads.size() + _writes.size() == 0; }
    void clear();

private:
    bool isBesideOthers(const WrittenPart& part) const;

    AddressSet _reads, _writes;
    std::vector<WrittenPart> _parts;
};

}  // namespace BlitUtil
}  // namespace Zarn
