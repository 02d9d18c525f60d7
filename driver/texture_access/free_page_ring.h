/// The free pages of a sparse heap. The heap fills the ring once; whoever maps pages of a sparse
/// texture takes them here, on the GPU as on the CPU.
#pragma once

#include <cstdint>
#include <utility>

namespace Zarn {

struct FreePageRing {
    static constexpr std::uint32_t taken = 0x3FB6EB0;

    std::uint32_t head, tail, capacity;
    std::uint32_t pages[];  ///< GPU addresses in units of `SparsePageEntry`

    std::uint32_t freePages() const { return tail - head + (tail < head ? capacity : 0); }

    /// A free page, or none. A ring that cannot be right has none.
    bool take(std::uint32_t& page) {
        if (head >= capacity || tail >= capacity || head == tail) return false;
        page = std::exchange(pages[head], taken);
        head = (head + 1) % capacity;
        return true;
    }
};

}  // namespace Zarn
