/*
 * Writes the control words that order work across hardware streams, and spreads recorded virtual
 * substreams over them. Outside a region, signals and waits become words at once, based on one
 * counter per stream and an epoch that rises with each reset. Inside a region, launches, waits and
 * barriers are only collected; `endRegion` then writes them level by level into a stream of their
 * own, which the main stream jumps to and which jumps back. `_selected` must match what the GPU
 * has selected at that point, so selections go through `writeSelection`.
 */
#include "driver/compute/substreams.h"

#include <algorithm>

namespace Zarn {
namespace {

constexpr std::uint32_t mostSignals = 255;  // that a counter of the hardware holds

}  // namespace

// A new epoch makes signals of earlier passes count as past, so that waits for them write nothing.
void ComputeSubstreams::beginPass() {
    if (!_signalled.empty()) ++_epoch;
    _signals = {};
    if (_count != 0) writeSelection(_selected == common ? 0 : _selected);
}

// Leaves the common stream selected. Whoever goes on in a certain stream has to select it again,
// as `whileJoined` does.
void ComputeSubstreams::join(Synchronise barrier) {
    if (_count == 0) return write(barrier);
    for (std::uint32_t substream = 0; substream < hardwareStreams; ++substream) {
        writeSelection(substream);
        write(barrier);
    }
    resetProgress();
}

// ---- Streams of the hardware

void ComputeSubstreams::writeSelection(std::uint32_t substream) {
    // Streams 0 to 3 are written as 1 to 4, the same numbering that `writeWait` uses. `_selected`
    // changes before the word is written, so `link()` already names the new stream.
    constexpr std::uint32_t numbers = 8;
    _selected = substream;
    write(SubstreamSelect{}.set<SubstreamSelect::Substream>((substream + 1) % numbers));
}

void ComputeSubstreams::select(std::uint32_t substream) {
    if (substream >= hardwareStreams || _count == 0) return;
    // While recording, the choice is only noted for the last virtual substream; `writeLaunches`
    // selects it later.
    if (isRecording()) {
        _virtual.back().hardware = substream;
    } else {
        writeSelection(substream);
    }
}

// All counters start again together, hence the single epoch for all streams. The common stream
// stays selected.
void ComputeSubstreams::resetProgress() {
    writeSelection(common);
    write(synchronise::progressReset);
    _signals = {};
    ++_epoch;
}

void ComputeSubstreams::signalProgress(std::uint32_t value) {
    const auto substream = _selected == common ? 0 : _selected;
    // The end of a region is a signal for all that is in it.
    if (isRecording()) {
        // The progress of 1 is never waited for: with hardware streams, `endRegion` resets and so
        // makes this epoch an old one.
        _signalled[value] = {substream, 1, _epoch};
        return;
    }
    // A full counter cannot go on. The 256th signal of stream 2 resets all of them, selects 2
    // again and is written as progress 1.
    if (_signals[substream] == mostSignals) {
        const auto selected = _selected;
        resetProgress();
        if (selected != common) writeSelection(selected);
    }
    const auto progress = ++_signals[substream];
    _signalled[value] = {substream, progress, _epoch};
    write(Synchronise{synchronise::flushInvalidate}.set<Synchronise::Progress>(progress));
}

void ComputeSubstreams::waitForProgress(std::uint32_t value) {
    const auto found = _signalled.find(value);
    const bool isKnown = found != _signalled.end();
    // A signal from before the last reset has happened, and in a region the order comes from
    // `waitFor` instead.
    if (isRecording() || (isKnown && found->second.epoch < _epoch)) return;
    // Nobody would ever answer a wait for what was not signalled.
    if (!isKnown || found->second.substream == (_selected == common ? 0 : _selected)) {
        write(synchronise::fenceOnly);
    } else {
        writeWait(found->second);
    }
}

void ComputeSubstreams::synchronise(Synchronise word) {
    // The counter's present value replaces the one asked for: a word with progress 1 goes out with
    // 7 if the stream stands at 7.
    if (_selected != common && word.get<Synchronise::Progress>() != 0) {
        word.set<Synchronise::Progress>(_signals[_selected]);
    }
    write(word);
}

void ComputeSubstreams::writeWait(const Signal& signal) {
    write(Synchronise{}
              .set<Synchronise::WaitForProgress>()
              .set<Synchronise::Substream>(signal.substream + 1)
              .set<Synchronise::Progress>(signal.progress));
}

// ---- Virtual ones

void ComputeSubstreams::beginRegion(Synchronise barrier, bool concurrent) {
    endRegion();
    // Has to be saved before `join`, which selects the common stream.
    _selectedBeforeRegion = _selected;
    if (_count != 0 || concurrent) join(barrier);
    _firstNumber = 0;
    _virtual.emplace_back();
}

// `beginRegion` has already made number 0, so the first call in a fresh region answers 1.
std::uint32_t ComputeSubstreams::next() {
    if (!isRecording()) return 0;
    _virtual.emplace_back();
    return continuation().number;
}

// Waits point only to earlier substreams. One for itself or a later one could keep `writeLevels`
// from ever ending, so it is dropped.
void ComputeSubstreams::waitFor(std::uint32_t earlier) {
    // What is in a former record is over.
    if (!isRecording() || earlier < _firstNumber || earlier >= continuation().number) return;
    _virtual.back().waits.push_back(earlier - _firstNumber);
}

// Valid only while recording, as it reads the last virtual substream.
ComputeSubstreams::Continuation ComputeSubstreams::continuation() const {
    return {_firstNumber + std::uint32_t(_virtual.size()) - 1, _virtual.back().hardware};
}

// Call it right after `beginRegion`. With a `last.number` of 5, the first substream here is 5 and
// the next one 6.
void ComputeSubstreams::continueRegion(const Continuation& last) {
    _firstNumber = last.number;
    _virtual.back().hardware = last.hardware;
}

// Only the span is kept, so the words must stay where they are until `endRegion` has copied them.
void ComputeSubstreams::addLaunch(std::span<const std::uint8_t> words, bool cacheFlush) {
    _virtual.back().launches.push_back({words, cacheFlush, false});
}

void ComputeSubstreams::addBarrier() {
    auto& launches = _virtual.back().launches;
    if (!launches.empty()) launches.back().barrier = true;
}

void ComputeSubstreams::endRegion() {
    if (!isRecording()) return;
    write(ComputeJump::to(_buffers.reserveStream(poolSubstreamStream, 0).gpu));
    // Taken behind the jump just written. Nothing else may go into the main stream until the jump
    // back exists, or it would be skipped.
    const auto next = _buffers.reserveStream(_mainStream, 0).gpu;

    _stream = poolSubstreamStream;
    writeLevels();
    if (_count != 0) resetProgress();
    write(ComputeJump::to(next));
    _stream = _mainStream;

    _virtual.clear();
    if (_count != 0) writeSelection(_selectedBeforeRegion);
}

// Each round writes a stretch of launches per substream and ends with barriers. If 0 has launch A,
// a barrier and launch B, and 1 waits for 0, then A is in level 0, B in level 1 and the launches
// of 1 start in level 2.
void ComputeSubstreams::writeLevels() {
    EachStream flushes{};
    bool goesOn = true;
    for (std::uint32_t level = 0; goesOn; ++level) {
        EachStream signals{};
        goesOn = false;
        for (auto& substream : _virtual) {
            if (substream.finished) continue;
            if (mayGoOn(substream, level)) writeLaunches(substream, flushes);
            if (!substream.waits.empty() || substream.written != substream.launches.size()) {
                goesOn = true;
                continue;
            }
            substream.finished = true;
            substream.level = level;
            // One more than the counter now holds, because `endLevel` raises it once per stream.
            // Substreams that finish together on a stream share that signal.
            substream.signal = {substream.hardware, _signals[substream.hardware] + 1, _epoch};
            signals[substream.hardware] = true;
        }
        endLevel(flushes, signals);
    }
}

/// Strikes out what the substream does not wait for any longer.
bool ComputeSubstreams::mayGoOn(VirtualSubstream& substream, std::uint32_t level) {
    for (auto& waits = substream.waits; !waits.empty(); waits.pop_back()) {
        const auto& earlier = _virtual[waits.back()];
        // What finished in this very level has no barrier behind it yet.
        if (!earlier.finished || earlier.level == level) return false;
        const bool isElsewhere = _count != 0 && earlier.hardware != substream.hardware;
        // On the same stream, the barrier of the level is enough. After a reset the signal is past
        // and needs no wait.
        if (isElsewhere && earlier.signal.epoch == _epoch) {
            if (_selected != substream.hardware) writeSelection(substream.hardware);
            writeWait(earlier.signal);
        }
    }
    return true;
}

/// Up to the next barrier.
void ComputeSubstreams::writeLaunches(VirtualSubstream& substream, EachStream& flushes) {
    bool barrier = false;
    while (!barrier && substream.written != substream.launches.size()) {
        if (_count != 0 && _selected != substream.hardware) writeSelection(substream.hardware);
        const auto& launch = substream.launches[substream.written++];
        const auto room = _buffers.reserveStream(_stream, launch.words.size(), link());
        std::copy(launch.words.begin(), launch.words.end(), room.cpu);
        _buffers.advance(_stream, launch.words.size());
        flushes[substream.hardware] |= launch.cacheFlush;
        barrier = launch.barrier;
    }
}

void ComputeSubstreams::endLevel(EachStream& flushes, const EachStream& signals) {
    const auto barrier = [&](std::uint32_t substream) {
        return Synchronise{flushes[substream] ? synchronise::barrierWithCacheFlush
                                              : synchronise::barrier};
    };
    if (_count == 0) {
        write(barrier(0));
        flushes[0] = false;
        return;
    }
    for (std::uint32_t substream = 0; substream < hardwareStreams; ++substream) {
        auto word = barrier(substream);
        if (signals[substream]) word.set<Synchronise::Progress>(++_signals[substream]);
        writeSelection(substream);
        write(word);
    }
    // A level adds at most 1 to each counter, so checking once behind it keeps them all within the
    // limit.
    if (*std::max_element(_signals.begin(), _signals.end()) == mostSignals) resetProgress();
}

}  // namespace Zarn
