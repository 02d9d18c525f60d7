/// Blits that follow each other run side by side unless a barrier stands between them. These sets
/// of GPU addresses tell when one is needed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <span>
#include <vector>

namespace Zarn {

class Texture;

/// Empty ranges are ignored everywhere.
struct GPUVirtualAddressRange {
    std::uint64_t start = 0, length = 0;
    std::uint64_t end() const { return start + length; }
};

/// One image of a texture. Levels count from level 0 of the layout.
struct TexturePlace {
    std::uint32_t slice = 0, level = 0, depthSlice = 0, plane = 0;
};
/// Of linear and interchange textures, the whole plane of the slice.
GPUVirtualAddressRange levelRange(const Texture& texture, const TexturePlace& place);
/// Of the level's compression metadata; empty without them.
GPUVirtualAddressRange metadataRange(const Texture& texture, const TexturePlace& place);

/// Memory, as disjoint ranges in ascending order.
class AddressSet {
    /// Each blit writes into the set, and other threads would wait for what lies on the same line.
    template <class T>
    struct OwnCacheLines {
        static constexpr std::size_t line = 64;
        using value_type = T;
        T* allocate(std::size_t count) {
            const auto bytes = (count * sizeof(T) + line - 1) / line * line;
            return static_cast<T*>(::operator new(bytes, std::align_val_t(line)));
        }
        void deallocate(T* place, std::size_t) { ::operator delete(place, std::align_val_t(line)); }
        friend bool operator==(const OwnCacheLines&, const OwnCacheLines&) = default;
    };

public:
    void add(const GPUVirtualAddressRange& range);
    bool overlaps(const GPUVirtualAddressRange& range) const;
    std::size_t size() const { return _ranges.size(); }
    void clear() { _ranges.clear(); }

private:
    std::vector<GPUVirtualAddressRange, OwnCacheLines<GPUVirtualAddressRange>> _ranges;
};

namespace BlitUtil {

/// What blits have read and written since the last barrier.
class ResourceOverlappingTracker {
public:
    struct Access {
        GPUVirtualAddressRange read, write;
    };

    /// Takes a blit in; true when a barrier must stand before it.
    bool checkDependentBlits(std::span<const Access> blit);
    bool isEmpty() const { return _reads.size() + _writes.size() == 0; }
    void clear();

private:
    bool add(const Access& access);

    AddressSet _reads, _writes;
};

}  // namespace BlitUtil
}  // namespace Zarn
