/// Runs of free indices: best fit when taken, merged with their neighbours when given back.
#pragma once

#include <cstdint>
#include <iterator>
#include <set>
#include <utility>

namespace Zarn {

class FreeIntervalList {
public:
    /// The first index of `count` free ones, taken from the shortest run that has them; 0 when none
    /// has. Index 0 itself is never free.
    std::uint32_t pop(std::uint32_t count) {
        const auto found = _byLength.lower_bound({count, 0});
        if (found == _byLength.end()) return 0;
        const auto [length, start] = *found;
        erase(start, length);
        if (length > count) insert(start + count, length - count);
        return start;
    }

    void push(std::uint32_t first, std::uint32_t last) {
        std::uint32_t length = last - first + 1;
        const auto next = _byStart.lower_bound({last + 1, 0});
        if (next != _byStart.end() && next->first == last + 1) {
            length += next->second;
            erase(next->first, next->second);
        }
        const auto after = _byStart.lower_bound({first, 0});
        if (after != _byStart.begin()) {
            const auto [start, size] = *std::prev(after);
            if (start + size == first) {
                erase(start, size);
                first = start;
                length += size;
            }
        }
        insert(first, length);
    }

    void clear() {
        _byStart.clear();
        _byLength.clear();
    }

    using Runs = std::set<std::pair<std::uint32_t, std::uint32_t>>;
    /// {start, length}, ascending.
    const Runs& runs() const { return _byStart; }

private:
    void insert(std::uint32_t start, std::uint32_t length) {
        _byStart.emplace(start, length);
        _byLength.emplace(length, start);
    }
    void erase(std::uint32_t start, std::uint32_t length) {
        _byStart.erase({start, length});
        _byLength.erase({length, start});
    }

    Runs _byStart, _byLength;
};

}  // namespace Zarn
