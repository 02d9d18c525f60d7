#include "platform/gpu/shared_ranges.h"

#include <algorithm>

namespace platform::gpu {

/// All free ranges, joined with their neighbours. While it lives, no thread takes or gives one.
class SharedRanges::Everything {
public:
    explicit Everything(SharedRanges& ranges) : _ranges(ranges) {
        for (auto& share : _ranges._shares) share.lock.lock();
        _ranges._lock.lock();
        for (auto& share : _ranges._shares) _ranges.returnOldest(share, share.count);
    }
    ~Everything() {
        _ranges._lock.unlock();
        for (auto& share : _ranges._shares) share.lock.unlock();
    }
    Everything(const Everything&) = delete;
    Everything& operator=(const Everything&) = delete;

    FreeRanges* operator->() const { return &_ranges._gaps; }

private:
    SharedRanges& _ranges;
};

std::uint64_t SharedRanges::give(std::uint64_t start, std::uint64_t size) {
    if (size > largestSpare) {
        std::lock_guard lock(_lock);
        _gaps.give(start, size);
        return size;
    }
    auto& share = _shares[threadShare()];
    std::lock_guard lock(share.lock);
    std::uint64_t returned = 0;
    if (share.count == share.spare.size()) {
        std::lock_guard gapsLock(_lock);
        returned = returnOldest(share, share.count / 2);
    }
    share.spare[share.count++] = {start, size};
    return returned;
}

std::uint64_t SharedRanges::returnOldest(Share& share, std::size_t count) {
    std::uint64_t returned = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const auto [start, size] = share.spare[i];
        _gaps.give(start, size);
        returned += size;
    }
    std::copy(share.spare.begin() + count, share.spare.begin() + share.count, share.spare.begin());
    share.count -= count;
    return returned;
}

std::uint64_t SharedRanges::takeAgain(std::uint64_t size, std::uint64_t alignment) {
    if (size > largestSpare) return 0;
    auto& share = _shares[threadShare()];
    std::lock_guard lock(share.lock);
    for (auto i = share.count; i-- > 0;) {
        const auto range = share.spare[i];
        const bool isAligned = alignment == 0 || range.start % alignment == 0;
        if (range.size != size || !isAligned) continue;
        std::copy(share.spare.begin() + i + 1, share.spare.begin() + share.count,
                  share.spare.begin() + i);
        --share.count;
        return range.start;
    }
    return 0;
}

std::uint64_t SharedRanges::take(std::uint64_t size, std::uint64_t alignment) {
    if (const auto start = takeAgain(size, alignment)) return start;
    {
        std::lock_guard lock(_lock);
        if (const auto start = _gaps.take(size, alignment)) return start;
    }
    return Everything(*this)->take(size, alignment);
}

bool SharedRanges::takeAt(std::uint64_t start, std::uint64_t size) {
    return Everything(*this)->takeAt(start, size);
}

std::uint64_t SharedRanges::longest(std::uint64_t alignment) {
    return Everything(*this)->longest(alignment);
}

std::uint64_t SharedRanges::total() {
    const Everything everything(*this);
    std::uint64_t total = 0;
    for (const auto& range : everything->all()) total += range.second;
    return total;
}

}  // namespace platform::gpu
