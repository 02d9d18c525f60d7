/*
 * Keeps a map from page ranges to the ranges they show, as runs that do not overlap. A change
 * first clears its range, which may cut runs in two, and then joins the new run with neighbours
 * that continue it on both sides. Changes to the map go through add() and remove(), since these
 * two also keep the count of runs and gaps. Lookups cut runs to the range asked for.
 */
#include "platform/gpu/page_runs.h"

#include <algorithm>
#include <iterator>

namespace platform::gpu {

void PageRuns::set(const PageRun& run) {
    // What lies in the range goes first: add() does not replace a run that begins at the same
    // address.
    erase(run.address, run.size);
    auto whole = run;
    auto next = _runs.lower_bound(run.address);
    if (next != _runs.begin()) {
        const auto before = std::prev(next);
        const auto [start, size] = before->second;
        // Both sides must continue: with 100 to 149 showing 1000, a run at 150 joins it if its
        // source is 1050.
        if (before->first + size == run.address && start + size == run.source) {
            whole = {before->first, start, size + whole.size};
            next = remove(before);
        }
    }
    if (next != _runs.end() && next->first == whole.address + whole.size &&
        next->second.start == whole.source + whole.size) {
        // The size is read before remove(), which destroys the entry.
        whole.size += next->second.size;
        remove(next);
    }
    add(whole);
}

void PageRuns::erase(std::uint64_t address, std::uint64_t size) {
    const auto end = address + size;
    auto run = _runs.lower_bound(address);
    // The run in front may reach into the range.
    if (run != _runs.begin()) --run;
    while (run != _runs.end() && run->first < end) {
        const auto [start, source] = *run;
        const auto runEnd = start + source.size;
        if (runEnd <= address) {
            ++run;
            continue;
        }
        run = remove(run);
        // Erasing 40 to 59 of a run at 0 with 100 pages of source 1000 leaves 0 to 39 at 1000, and
        // 60 to 99 at 1060.
        if (start < address) add({start, source.start, address - start});
        if (runEnd > end) add({end, source.start + (end - start), runEnd - end});
    }
}

std::vector<PageRun> PageRuns::in(std::uint64_t address, std::uint64_t size) const {
    std::vector<PageRun> runs;
    const auto end = address + size;
    auto run = _runs.upper_bound(address);
    if (run != _runs.begin() && std::prev(run)->first + std::prev(run)->second.size > address) {
        --run;
    }
    while (address < end) {
        const auto next = run == _runs.end() ? end : std::min(run->first, end);
        if (address < next) {
            runs.push_back({address, 0, next - address});
            address = next;
            continue;
        }
        const auto [start, length] = run->second;
        const auto offset = address - run->first;
        const auto count = std::min(length - offset, end - address);
        runs.push_back({address, start + offset, count});
        address += count;
        ++run;
    }
    return runs;
}

std::vector<PageRun> PageRuns::showing(std::uint64_t source, std::uint64_t size) const {
    std::vector<PageRun> runs;
    // The map is sorted by address, not by source, so each run is looked at; several may show the
    // same pages.
    for (const auto& [address, shown] : _runs) {
        const auto start = std::max(source, shown.start);
        const auto end = std::min(source + size, shown.start + shown.size);
        if (start < end) runs.push_back({address + (start - shown.start), start, end - start});
    }
    return runs;
}

// ---- Single runs

bool PageRuns::hasGapBehind(Runs::const_iterator run) const {
    const auto next = std::next(run);
    return next == _runs.end() || next->first != run->first + run->second.size;
}

// The range must be free. A run that closes a gap adds itself and takes the gap away, so the sum
// stays.
void PageRuns::add(const PageRun& run) {
    const auto added = _runs.emplace(run.address, Source{run.source, run.size}).first;
    _pieces += 1 + hasGapBehind(added);
    if (added != _runs.begin()) _pieces -= !hasGapBehind(std::prev(added));  // but there was one
}

PageRuns::Runs::iterator PageRuns::remove(Runs::iterator run) {
    // Neighbours are compared while the run is still in the map.
    _pieces -= 1 + hasGapBehind(run);
    if (run != _runs.begin()) _pieces += !hasGapBehind(std::prev(run));
    return _runs.erase(run);
}

}  // namespace platform::gpu
