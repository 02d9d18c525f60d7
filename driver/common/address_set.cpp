/*
 * Keeps a set of address ranges sorted and disjoint, with a gap between neighbours, which is what
 * lets both methods search by bisection.
 */
#include "driver/common/address_set.h"

#include <algorithm>

namespace Zarn {

void AddressSet::add(const GPUVirtualAddressRange& range) {
    if (range.length == 0) return;
    // Everything that the range touches becomes one with it.
    const auto first = std::partition_point(_ranges.begin(), _ranges.end(), [&](const auto& other) {
        // Strictly less, so a range that merely touches is merged too: adding 20 to 30 to a set of
        // 10 to 20 leaves 10 to 30.
        return other.end() < range.start;
    });
    auto start = range.start, end = range.end();
    auto last = first;
    for (; last != _ranges.end() && last->start <= end; ++last) {
        start = std::min(start, last->start);
        end = std::max(end, last->end());
    }
    if (first == last) {
        _ranges.insert(first, range);
        return;
    }
    *first = {start, end - start};
    _ranges.erase(first + 1, last);
}

bool AddressSet::overlaps(const GPUVirtualAddressRange& range) const {
    if (range.length == 0) return false;
    const auto next = std::partition_point(_ranges.begin(), _ranges.end(), [&](const auto& other) {
        // Ends are exclusive, so ranges that only touch do not overlap.
        return other.end() <= range.start;
    });
    return next != _ranges.end() && next->start < range.end();
}

}  // namespace Zarn
