/// Free ranges that many threads take from and give back to. What a thread gave back it gets again
/// first, without a look at what others do; that is also what lies in its cache.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "platform/gpu/free_ranges.h"
#include "platform/runtime/thread_share.h"

namespace platform::gpu {

class SharedRanges {
public:
    /// Makes a range free that was not. Small ones stay with their thread for a while. The answer:
    /// how many bytes others may have from now on.
    std::uint64_t give(std::uint64_t start, std::uint64_t size);

    /// Like `FreeRanges`, but first of what this thread gave back. There is none only if no thread
    /// has one to spare either.
    std::uint64_t take(std::uint64_t size, std::uint64_t alignment = 1);
    /// Only of what this thread gave back.
    std::uint64_t takeAgain(std::uint64_t size, std::uint64_t alignment = 1);
    bool takeAt(std::uint64_t start, std::uint64_t size);
    std::uint64_t longest(std::uint64_t alignment);
    std::uint64_t total();  ///< free bytes

    /// Calls `visitor` with the start and the size of each range that no thread has for itself.
    /// Nobody takes one meanwhile.
    template <class Visitor>
    void visit(const Visitor& visitor) {
        std::lock_guard lock(_lock);
        for (const auto& [start, size] : _gaps.all()) visitor(start, size);
    }

private:
    static constexpr std::uint64_t largestSpare = 256 << 10;
    struct Range {
        std::uint64_t start, size;
    };
    struct alignas(64) Share {
        std::mutex lock;
        std::size_t count = 0;
        std::array<Range, 8> spare;  ///< the latest last
    };
    class Everything;

    /// With the locks of both held; the bytes that went back.
    std::uint64_t returnOldest(Share& share, std::size_t count);

    std::array<Share, threadShareCount> _shares;
    std::mutex _lock;  ///< taken after that of a share
    FreeRanges _gaps;
};

}  // namespace platform::gpu
