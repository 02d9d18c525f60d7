/*
 * Keeps the same free ranges in two orders, by start to find neighbours and by size to find the
 * tightest fit, with a running sum beside them. Both orders and the sum are changed in `add` and
 * `remove` alone, so they stay in step. `give` merges a range with the gaps it touches; `take`
 * chooses a gap and leaves the cutting to `takeAt`, which puts back what remains on either side.
 */
#include "platform/gpu/free_ranges.h"

#include <algorithm>
#include <iterator>

namespace platform::gpu {

void FreeRanges::add(std::uint64_t start, std::uint64_t size) {
    // `takeAt` passes leftovers of length 0 when it cuts at the edge of a gap; they must not
    // become entries.
    if (size == 0) return;
    _byStart.emplace(start, size);
    _bySize.emplace(size, start);
    _total += size;
}

FreeRanges::Place FreeRanges::remove(Place range) {
    _bySize.erase({range->second, range->first});
    _total -= range->second;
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

namespace {

/// What lies between the start and the next multiple of the alignment.
std::uint64_t skipped(std::uint64_t start, std::uint64_t alignment) {
    // Alignment 0 counts as none. Start 100 with alignment 64 is 36 over, so 28 bytes are skipped.
    const auto over = alignment == 0 ? 0 : start % alignment;
    return over == 0 ? 0 : alignment - over;
}

}  // namespace

std::uint64_t FreeRanges::take(std::uint64_t size, std::uint64_t alignment) {
    // Between aligned ranges lie many gaps in which nothing aligned can begin. After some of them,
    // one will do that has room wherever it begins.
    constexpr int shortSearch = 64;
    int seen = 0;
    for (auto gap = _bySize.lower_bound({size, 0}); gap != _bySize.end(); ++gap) {
        if (seen++ == shortSearch) {
            // Skipping costs at most alignment - 1 bytes, so a gap this long fits wherever it
            // starts. `max` keeps the bound from falling below the size when the alignment is 0 or
            // the sum wraps.
            const auto sure = _bySize.lower_bound({std::max(size, size + alignment - 1), 0});
            if (sure != _bySize.end()) gap = sure;
        }
        const auto [gapSize, gapStart] = *gap;
        const auto offset = skipped(gapStart, alignment);
        if (offset > gapSize - size) continue;
        takeAt(gapStart + offset, size);
        return gapStart + offset;
    }
    return 0;
}

std::uint64_t FreeRanges::longest(std::uint64_t alignment) const {
    std::uint64_t longest = 0;
    // Sizes descend, so once a gap is no longer than the best result, no later one can improve it.
    for (auto gap = _bySize.rbegin(); gap != _bySize.rend() && gap->first > longest; ++gap) {
        const auto [size, start] = *gap;
        const auto offset = skipped(start, alignment);
        if (offset < size) longest = std::max(longest, size - offset);
    }
    return longest;
}

bool FreeRanges::takeAt(std::uint64_t start, std::uint64_t size) {
    const auto after = _byStart.upper_bound(start);
    if (after == _byStart.begin()) return false;
    const auto gap = std::prev(after);
    const auto [gapStart, gapSize] = *gap;
    const auto offset = start - gapStart;
    // Compared by subtraction, since start + size could overflow.
    if (offset > gapSize || size > gapSize - offset) return false;
    remove(gap);
    add(gapStart, offset);
    add(start + size, gapSize - offset - size);
    return true;
}

}  // namespace platform::gpu
