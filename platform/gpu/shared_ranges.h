/// Free ranges that many threads take from and give back to. What a thread gave back it gets again
/// first, without a look at what others do; that is also what lies in its cache.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/gpu/free_ranges.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/thread_share.h"

namespace platform::gpu {

class SharedRanges {
public:
    /// Ranges up to this size wait for somebody who needs just that, or a part of their pages.
    static constexpr std::uint64_t largestSpare = 64 << 20;

    /// Makes a range free that was not. `hasPages`: whoever takes it again need not ask for them.
    /// The answer: how many bytes have joined their neighbours.
    std::uint64_t give(std::uint64_t start, std::uint64_t size, bool hasPages = false);

    /// Like `FreeRanges`, but first of what was given back in one piece, and of that first of what
    /// this thread gave back. There is none only if no thread has one to spare either.
    std::uint64_t take(std::uint64_t size, std::uint64_t alignment = 1);
    /// Only what has its pages: small ranges that this thread gave back, and large ones.
    std::uint64_t takeAgain(std::uint64_t size, std::uint64_t alignment = 1);
    bool takeAt(std::uint64_t start, std::uint64_t size);
    std::uint64_t longest(std::uint64_t alignment);
    std::uint64_t total();  ///< free bytes

    /// No range waits for anybody any more.
    void joinAll();
    /// Calls `visitor` with the start and the size of each range that waits for nobody. Nobody
    /// takes one meanwhile.
    template <class Visitor>
    void visit(const Visitor& visitor) {
        std::lock_guard lock(_shares.common);
        for (const auto& [start, size] : _gaps.all()) visitor(start, size);
    }

private:
    static constexpr std::uint64_t largestOfThread = 256 << 10;
    /// Of all large ranges that wait, together.
    static constexpr std::uint64_t mostLargeBytes = 128 << 20;
    struct Range {
        std::uint64_t start, size;
        bool hasPages = true;

        bool isAligned(std::uint64_t alignment) const {
            return alignment == 0 || start % alignment == 0;
        }
    };
    struct alignas(64) Share {
        Mutex lock;
        std::size_t count = 0;
        std::array<Range, 8> spare;  ///< the latest last
    };

    // With the common lock held.
    std::uint64_t giveLarge(const Range& range);
    std::uint64_t takeLarge(std::uint64_t size, std::uint64_t alignment, bool hasPages);
    std::uint64_t cutLarge(std::vector<Range>::iterator range, std::uint64_t size);
    /// With the share's lock, too; the bytes that went back.
    std::uint64_t returnOldest(Share& share, std::size_t count);
    std::uint64_t returnOldestLarge(std::uint64_t most);
    /// With all locks held: all free ranges, joined with their neighbours.
    FreeRanges& joined();

    ThreadShares<Share> _shares;
    // Behind the common lock.
    FreeRanges _gaps;
    /// The latest last. Neighbours that both have their pages are one.
    std::vector<Range> _large;
    std::uint64_t _largeBytes = 0;
};

}  // namespace platform::gpu
