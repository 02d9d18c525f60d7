/*
 * Keeps ranges that were given back apart from the joined gaps, so that they can go out again in
 * one piece. Those up to 256 KiB wait in a share under its own lock, those up to 64 MiB in a
 * common list, and what overflows either moves to the gaps. Taking tries these places in turn;
 * only when they fail does it lock everything, join it and look once more. A start of 0 means that
 * nothing was found.
 */
#include "platform/gpu/shared_ranges.h"

#include <algorithm>

namespace platform::gpu {

// ---- Back

std::uint64_t SharedRanges::give(std::uint64_t start, std::uint64_t size, bool hasPages) {
    if (size > largestOfThread) {
        std::lock_guard lock(_shares.common);
        return giveLarge({start, size, hasPages});
    }
    auto& share = _shares.ofThread();
    std::lock_guard lock(share.lock);
    std::uint64_t returned = 0;
    // A share holds 8 ranges. When it is full, the 4 oldest go to the gaps, so the next few need
    // only the share's lock.
    if (share.count == share.spare.size()) {
        std::lock_guard gapsLock(_shares.common);
        returned = returnOldest(share, share.count / 2);
    }
    share.spare[share.count++] = {start, size};
    return returned;
}

std::uint64_t SharedRanges::giveLarge(const Range& range) {
    if (range.size > largestSpare) {
        _gaps.give(range.start, range.size);
        return range.size;
    }
    // Counted once, before joining: the neighbours' bytes are in the sum already.
    _largeBytes += range.size;
    auto whole = range;
    // One pass is enough: listed ranges with pages never touch each other, so the new one has at
    // most one neighbour on either side.
    std::erase_if(_large, [&](const Range& other) {
        const bool isBefore = other.start + other.size == whole.start;
        const bool isBehind = whole.start + whole.size == other.start;
        if (!whole.hasPages || !other.hasPages || !(isBefore || isBehind)) return false;
        whole = {std::min(whole.start, other.start), whole.size + other.size};
        return true;
    });
    _large.push_back(whole);
    std::uint64_t returned = 0;
    while (_largeBytes > mostLargeBytes) {
        // Only the excess goes. With 120 MiB waiting and 20 MiB given, 12 MiB are cut from the
        // oldest, or from the next ones too if it is smaller.
        returned += returnOldestLarge(_largeBytes - mostLargeBytes);
    }
    return returned;
}

std::uint64_t SharedRanges::returnOldestLarge(std::uint64_t most) {
    const auto size = std::min(_large.front().size, most);
    _gaps.give(cutLarge(_large.begin(), size), size);
    return size;
}

// Cuts from the front, so an alignment checked on the range's start holds for the piece. `range`
// is invalid afterwards if nothing was left of it.
std::uint64_t SharedRanges::cutLarge(std::vector<Range>::iterator range, std::uint64_t size) {
    const auto start = range->start;
    range->start += size;
    range->size -= size;
    if (range->size == 0) _large.erase(range);
    _largeBytes -= size;
    return start;
}

std::uint64_t SharedRanges::returnOldest(Share& share, std::size_t count) {
    std::uint64_t returned = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const auto& range = share.spare[i];
        _gaps.give(range.start, range.size);
        returned += range.size;
    }
    // Moves the rest down, so the latest stays last.
    std::copy(share.spare.begin() + count, share.spare.begin() + share.count, share.spare.begin());
    share.count -= count;
    return returned;
}

FreeRanges& SharedRanges::joined() {
    for (auto& share : _shares) returnOldest(share, share.count);
    while (!_large.empty()) returnOldestLarge(_largeBytes);
    return _gaps;
}

void SharedRanges::joinAll() {
    std::lock_guard everybody(_shares);
    joined();
}

// ---- Out

std::uint64_t SharedRanges::takeAgain(std::uint64_t size, std::uint64_t alignment) {
    if (size > largestOfThread) {
        std::lock_guard lock(_shares.common);
        return takeLarge(size, alignment, true);
    }
    auto& share = _shares.ofThread();
    std::lock_guard lock(share.lock);
    // The latest first, and only an exact size, so no remainder has to be kept.
    for (auto i = share.count; i-- > 0;) {
        const auto range = share.spare[i];
        if (range.size != size || !range.isAligned(alignment)) continue;
        std::copy(share.spare.begin() + i + 1, share.spare.begin() + share.count,
                  share.spare.begin() + i);
        --share.count;
        return range.start;
    }
    return 0;
}

/// Of a range with pages, a part will do: the smallest that has it.
std::uint64_t SharedRanges::takeLarge(std::uint64_t size, std::uint64_t alignment, bool hasPages) {
    auto best = _large.end();
    for (auto range = _large.begin(); range != _large.end(); ++range) {
        const bool fits = hasPages ? range->size >= size : range->size == size;
        if (range->hasPages != hasPages || !fits || !range->isAligned(alignment)) continue;
        // For 2 MiB with pages among 5, 3 and 3 MiB, the later 3 wins and 1 MiB of it stays
        // listed.
        if (best == _large.end() || range->size <= best->size) best = range;
    }
    return best == _large.end() ? 0 : cutLarge(best, size);
}

std::uint64_t SharedRanges::take(std::uint64_t size, std::uint64_t alignment) {
    if (const auto start = takeAgain(size, alignment)) return start;
    {
        std::lock_guard lock(_shares.common);
        if (const auto start = takeLarge(size, alignment, false)) return start;
        if (const auto start = _gaps.take(size, alignment)) return start;
    }
    // The block above has let the common lock go, which this one needs too. Others may have come
    // in between, so the search starts afresh.
    std::lock_guard everybody(_shares);
    return joined().take(size, alignment);
}

bool SharedRanges::takeAt(std::uint64_t start, std::uint64_t size) {
    // The place may span ranges that wait in several shares, so all are joined before it is looked
    // up.
    std::lock_guard everybody(_shares);
    return joined().takeAt(start, size);
}

// Waiting neighbours would hide a longer range, so this empties all shares and the large list
// first.
std::uint64_t SharedRanges::longest(std::uint64_t alignment) {
    std::lock_guard everybody(_shares);
    return joined().longest(alignment);
}

std::uint64_t SharedRanges::total() {
    std::lock_guard everybody(_shares);
    return joined().total();
}

}  // namespace platform::gpu
