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
    _large.push_back(range);
    _largeBytes += range.size;
    std::uint64_t returned = 0;
    while (_largeBytes > mostLargeBytes) returned += returnOldestLarge();
    return returned;
}

std::uint64_t SharedRanges::returnOldestLarge() {
    const auto oldest = _large.front();
    _large.erase(_large.begin());
    _largeBytes -= oldest.size;
    _gaps.give(oldest.start, oldest.size);
    return oldest.size;
}

std::uint64_t SharedRanges::returnOldest(Share& share, std::size_t count) {
    std::uint64_t returned = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const auto& range = share.spare[i];
        _gaps.give(range.start, range.size);
        returned += range.size;
    }
    std::copy(share.spare.begin() + count, share.spare.begin() + share.count, share.spare.begin());
    share.count -= count;
    return returned;
}

FreeRanges& SharedRanges::joined() {
    for (auto& share : _shares) returnOldest(share, share.count);
    while (!_large.empty()) returnOldestLarge();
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
    for (auto i = share.count; i-- > 0;) {
        const auto range = share.spare[i];
        if (!range.suits(size, alignment)) continue;
        std::copy(share.spare.begin() + i + 1, share.spare.begin() + share.count,
                  share.spare.begin() + i);
        --share.count;
        return range.start;
    }
    return 0;
}

std::uint64_t SharedRanges::takeLarge(std::uint64_t size, std::uint64_t alignment,
                                      bool needsPages) {
    const auto range = std::find_if(_large.rbegin(), _large.rend(), [&](const Range& waiting) {
        return waiting.suits(size, alignment) && (waiting.hasPages || !needsPages);
    });
    if (range == _large.rend()) return 0;
    const auto start = range->start;
    _large.erase(std::next(range).base());
    _largeBytes -= size;
    return start;
}

std::uint64_t SharedRanges::take(std::uint64_t size, std::uint64_t alignment) {
    if (const auto start = takeAgain(size, alignment)) return start;
    {
        std::lock_guard lock(_shares.common);
        if (const auto start = takeLarge(size, alignment, false)) return start;
        if (const auto start = _gaps.take(size, alignment)) return start;
    }
    std::lock_guard everybody(_shares);
    return joined().take(size, alignment);
}

bool SharedRanges::takeAt(std::uint64_t start, std::uint64_t size) {
    std::lock_guard everybody(_shares);
    return joined().takeAt(start, size);
}

std::uint64_t SharedRanges::longest(std::uint64_t alignment) {
    std::lock_guard everybody(_shares);
    return joined().longest(alignment);
}

std::uint64_t SharedRanges::total() {
    std::lock_guard everybody(_shares);
    std::uint64_t total = 0;
    for (const auto& range : joined().all()) total += range.second;
    return total;
}

}  // namespace platform::gpu
