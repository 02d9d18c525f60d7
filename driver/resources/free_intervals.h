/// Runs of free indices: best fit when taken, merged with their neighbours when given back. Beside
/// them the runs that applications named.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>
#include <set>
#include <utility>
#include <vector>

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

    /// What `pop(1)` would give as the next ones, up to a multiple of `group`: {start, length}, of
    /// length 0 when nothing is free.
    std::pair<std::uint32_t, std::uint32_t> popGroup(std::uint32_t group) {
        if (_byLength.empty()) return {};
        const auto [length, start] = *_byLength.begin();
        const auto count = std::min(length, group - start % group);
        return {pop(count), count};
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

    using Runs = std::set<std::pair<std::uint32_t, std::uint32_t>>;

    /// Takes out whatever is free from `first` to `last`: {start, length}, ascending.
    std::vector<Runs::value_type> take(std::uint32_t first, std::uint32_t last) {
        std::vector<Runs::value_type> taken;
        auto run = _byStart.upper_bound({first, ~0u});
        if (run != _byStart.begin() && endOf(*std::prev(run)) > first) --run;
        while (run != _byStart.end() && run->first <= last) {
            const auto whole = *run++;
            const auto start = std::max(whole.first, first);
            const auto end = std::min(endOf(whole), std::uint64_t{last} + 1);
            erase(whole.first, whole.second);
            if (whole.first < start) insert(whole.first, start - whole.first);
            if (end < endOf(whole)) insert(std::uint32_t(end), std::uint32_t(endOf(whole) - end));
            taken.emplace_back(start, std::uint32_t(end - start));
        }
        return taken;
    }

    void clear() {
        _byStart.clear();
        _byLength.clear();
    }

    /// {start, length}, ascending.
    const Runs& runs() const { return _byStart; }

private:
    static std::uint64_t endOf(const Runs::value_type& run) {
        return std::uint64_t{run.first} + run.second;
    }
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

/// Indices that applications chose. Several objects may have the same ones; what was free before
/// the first of them is free again after the last.
class NamedIntervals {
public:
    void add(std::uint32_t first, std::uint32_t last, FreeIntervalList& free) {
        for (const auto& [start, length] : free.take(first, last)) {
            _runs.emplace(start, Run{start + length - 1, 0, true});
        }
        cutAt(first);
        cutAt(std::uint64_t{last} + 1);
        std::uint64_t next = first;
        for (auto run = _runs.lower_bound(first); next <= last; ++run) {
            // Between the runs lie indices that others have; those are only watched.
            if (run == _runs.end() || run->first > next) {
                const auto end = run == _runs.end() ? last : std::min(last, run->first - 1);
                run = _runs.emplace(std::uint32_t(next), Run{end, 0, false}).first;
            }
            ++run->second.users;
            next = std::uint64_t{run->second.last} + 1;
        }
    }

    void remove(std::uint32_t first, std::uint32_t last, FreeIntervalList& free) {
        for (auto run = _runs.lower_bound(first); run != _runs.end() && run->first <= last;) {
            if (--run->second.users != 0) {
                ++run;
                continue;
            }
            if (run->second.goesBack) free.push(run->first, run->second.last);
            run = _runs.erase(run);
        }
    }

    bool isEmpty() const { return _runs.empty(); }

    /// Indices that were not named are no longer used. Those of them that somebody named in the
    /// meantime wait for him.
    void release(std::uint32_t first, std::uint32_t last, FreeIntervalList& free) {
        if (_runs.empty()) return free.push(first, last);
        cutAt(first);
        cutAt(std::uint64_t{last} + 1);
        std::uint64_t next = first;
        for (auto run = _runs.lower_bound(first); run != _runs.end() && run->first <= last; ++run) {
            if (next < run->first) free.push(std::uint32_t(next), run->first - 1);
            run->second.goesBack = true;
            next = std::uint64_t{run->second.last} + 1;
        }
        if (next <= last) free.push(std::uint32_t(next), last);
    }

private:
    struct Run {
        std::uint32_t last;
        std::uint32_t users;
        bool goesBack;
    };

    /// Lets a run begin at `index` where one goes across it.
    void cutAt(std::uint64_t index) {
        auto run = _runs.lower_bound(std::uint32_t(index));
        if (index > ~0u || run == _runs.begin()) return;
        auto& before = *std::prev(run);
        if (before.second.last < index) return;
        auto rest = before.second;
        before.second.last = std::uint32_t(index - 1);
        _runs.emplace_hint(run, std::uint32_t(index), rest);
    }

    std::map<std::uint32_t, Run> _runs;  ///< by their first index
};

}  // namespace Zarn
