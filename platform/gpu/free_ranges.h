/// The free parts of an address range that does not begin at 0: of the arena, or of a heap. Knows
/// numbers only, no memory.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <utility>

namespace platform::gpu {

class FreeRanges {
public:
    /// Makes a range free that was not; it joins its neighbours.
    void give(std::uint64_t start, std::uint64_t size);
    /// The start of `size` bytes in the smallest gap that has them, of equal ones the lowest, or
    /// after a short search in one that surely has room; 0 when there is none. The start is a
    /// multiple of the alignment.
    std::uint64_t take(std::uint64_t size, std::uint64_t alignment = 1);
    /// False when a part of the range is not free; then nothing is taken.
    bool takeAt(std::uint64_t start, std::uint64_t size);

    /// The most that `take` would still find.
    std::uint64_t longest(std::uint64_t alignment) const;
    std::uint64_t total() const noexcept { return _total; }

    /// start → size
    const std::map<std::uint64_t, std::uint64_t>& all() const noexcept { return _byStart; }

private:
    using Place = std::map<std::uint64_t, std::uint64_t>::iterator;

    void add(std::uint64_t start, std::uint64_t size);
    Place remove(Place range);

    std::map<std::uint64_t, std::uint64_t> _byStart;
    std::set<std::pair<std::uint64_t, std::uint64_t>> _bySize;  // {size, start}
    std::uint64_t _total = 0;
};

}  // namespace platform::gpu
