#include "platform/gpu/free_ranges.h"

#include <iterator>

namespace platform::gpu {

void FreeRanges::add(std::uint64_t start, std::uint64_t size) {
    if (size == 0) return;
    _byStart.emplace(start, size);
    _bySize.emplace(size, start);
}

FreeRanges::Place FreeRanges::remove(Place range) {
    _bySize.erase({range->second, range->first});
    return _byStart.erase(range);
}

void FreeRanges::give(std::uint64_t start, std::uint64_t size) {
    auto after = _byStart.lower_bound(start);
    if (after != _byStart.begin()) {
        const auto before = std::prev(after);
        if (before->first + before->second == start) {
            start = before->first;
            size += before->second;
            after = remove(before);
        }
    }
    if (after != _byStart.end() && after->first == start + size) {
        size += after->second;
        remove(after);
    }
    add(start, size);
}

std::uint64_t FreeRanges::take(std::uint64_t size) {
    const auto gap = _bySize.lower_bound({size, 0});
    if (gap == _bySize.end()) return 0;
    const auto start = gap->second;
    takeAt(start, size);
    return start;
}

bool FreeRanges::takeAt(std::uint64_t start, std::uint64_t size) {
    const auto after = _byStart.upper_bound(start);
    if (after == _byStart.begin()) return false;
    const auto gap = std::prev(after);
    const auto [gapStart, gapSize] = *gap;
    const auto offset = start - gapStart;
    if (offset > gapSize || size > gapSize - offset) return false;
    remove(gap);
    add(gapStart, offset);
    add(start + size, gapSize - offset - size);
    return true;
}

}  // namespace platform::gpu
