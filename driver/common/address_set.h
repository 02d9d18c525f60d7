/// Which GPU memory something has to do with, for whoever asks what may run side by side.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <vector>

namespace Zarn {

/// Empty ranges are ignored everywhere.
struct GPUVirtualAddressRange {
    std::uint64_t start = 0, length = 0;
    std::uint64_t end() const { return start + length; }
};

/// Memory, as disjoint ranges in ascending order.
class AddressSet {
    /// Encoders write into their sets, and other threads would wait for what lies on the same line.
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

}  // namespace Zarn
