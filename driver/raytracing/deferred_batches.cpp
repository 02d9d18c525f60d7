/*
 * Sorts commands into batches by the memory they touch. A command joins the earliest batch that
 * comes after every batch it conflicts with, and its ranges are then recorded there for the
 * commands that follow.
 */
#include "driver/raytracing/deferred_batches.h"

#include <algorithm>

namespace Zarn {

// Offsets are compared within one buffer address only. Against a known range from 100 to 200, a
// new one from 50 to 100 counts as overlapping, while one from 200 to 300 does not.
bool AccessedRanges::overlaps(const BufferRange& range) const {
    const auto known = _intervals.find(range.buffer);
    if (known == _intervals.end()) return false;
    const auto start = range.buffer + range.offset, end = start + range.size;
    return std::any_of(known->second.begin(), known->second.end(), [&](const Interval& interval) {
        return start < interval.end && end >= interval.start;
    });
}

void AccessedRanges::insert(const BufferRange& range) {
    const auto start = range.buffer + range.offset;
    _intervals[range.buffer].push_back({start, start + range.size});
}

DeferredBatch& DeferredBatches::getBatchForCommand(const DeferredCommand& command) {
    // A closed batch at the end stops every later command, so nothing can join it or move ahead of
    // it.
    if (command.isolated) {
        _batches.emplace_back().closed = true;
        return _batches.back();
    }
    std::vector<BufferRange> read, written;
    if (command.source) read.push_back(BufferRange::of(*command.source));
    if (command.destination) written.push_back(BufferRange::of(*command.destination));
    if (command.range.size) written.push_back(command.range);

    // Reading what a batch only reads is no conflict, but writing is one with both its reads and
    // its writes.
    const auto stops = [&](const DeferredBatch& batch) {
        const auto isWritten = [&](const BufferRange& range) {
            return batch.writes.overlaps(range);
        };
        const auto isUsed = [&](const BufferRange& range) {
            return isWritten(range) || batch.reads.overlaps(range);
        };
        return batch.closed || std::any_of(read.begin(), read.end(), isWritten) ||
               std::any_of(written.begin(), written.end(), isUsed);
    };
    // Behind the newest one that it must not run beside or overtake.
    const auto behind = std::find_if(_batches.rbegin(), _batches.rend(), stops).base();
    // base() of the reverse search is the position just after the batch found. With three batches
    // and a conflict in the second, the command joins the third; with one in the third, it needs a
    // new batch; with none, it joins the first.
    auto& batch = behind == _batches.end() ? _batches.emplace_back() : *behind;
    for (const auto& range : read) batch.reads.insert(range);
    for (const auto& range : written) batch.writes.insert(range);
    return batch;
}

}  // namespace Zarn
