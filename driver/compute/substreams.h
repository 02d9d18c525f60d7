/// The parts of a compute pass that the GPU works on side by side. Up to four of them are streams
/// of the hardware, which wait for each other by counting signals. Any number of virtual ones can
/// be recorded between `beginRegion` and `endRegion`; in the end their launches are spread over the
/// hardware's, level by level, so that each comes behind what it waits for.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "driver/hardware/compute_words.h"
#include "driver/submission/data_buffers.h"

namespace Zarn {

class ComputeSubstreams {
public:
    static constexpr std::uint32_t hardwareStreams = 4;

    /// `stream`: the control stream of the pass. `count` is 0 when the hardware has only that one.
    ComputeSubstreams(DataBufferAllocator& buffers, eZarnDataBufferPools stream,
                      std::uint32_t count)
        : _buffers(buffers), _mainStream(stream), _count(count) {}

    std::uint32_t count() const { return _count; }
    void beginPass();
    /// What comes next waits for all streams.
    void join(Synchronise barrier);

    // ---- The control stream

    template <class Item>
    void write(const Item& item) {
        _buffers.writeStream(_stream, item, link());
    }
    DataBufferAllocator::StreamLink link() const { return {false, _selected}; }
    /// Does `work` while all streams have waited for each other. Links lead to and from such places
    /// only: whichever way the GPU takes, it finds the same counters, and the same stream selected.
    template <class Work>
    void whileJoined(Work&& work) {
        if (_count == 0) return work();
        const auto selected = _selected;
        join(synchronise::barrier);
        work();
        writeSelection(selected);
    }

    // ---- Streams of the hardware. Signals have any numbers that the application likes.

    std::uint32_t selected() const { return _selected; }
    void select(std::uint32_t substream);
    void signalProgress(std::uint32_t value);
    void waitForProgress(std::uint32_t value);
    /// One word of order, which leaves the counter of the stream as it is.
    void synchronise(Synchronise word);

    // ---- Virtual ones. Their numbers begin with 0 in each region; outside there are none.

    bool isRecording() const { return !_virtual.empty(); }
    /// `barrier`: behind what came before; a serial pass without hardware streams needs none.
    void beginRegion(Synchronise barrier, bool concurrent);
    std::uint32_t next();
    /// Launches of the last one follow those of an earlier one.
    void waitFor(std::uint32_t earlier);
    void endRegion();

    void addLaunch(std::span<const std::uint8_t> words, bool cacheFlush);
    /// Behind the launches so far of the last one.
    void addBarrier();

    /// A region that a new record cuts in two: what belongs to the second half.
    struct Continuation {
        std::uint32_t number, hardware;
    };
    Continuation continuation() const;
    void continueRegion(const Continuation& last);

private:
    static constexpr auto common = DataBufferAllocator::StreamLink::noSubstream;

    struct Signal {
        std::uint32_t substream = 0;
        std::uint32_t progress = 1;
        std::uint32_t epoch = 0;
    };
    struct Launch {
        std::span<const std::uint8_t> words;
        bool cacheFlush, barrier;
    };
    struct VirtualSubstream {
        std::uint32_t hardware = 0;
        std::vector<Launch> launches = {};
        std::vector<std::uint32_t> waits = {};  ///< places in `_virtual`
        std::size_t written = 0;                ///< launches
        bool finished = false;
        std::uint32_t level = 0;  ///< in which it finished
        Signal signal = {};       ///< at the end of that level
    };
    using EachStream = std::array<bool, hardwareStreams>;

    void writeSelection(std::uint32_t substream);
    void resetProgress();
    void writeWait(const Signal& signal);
    bool mayGoOn(VirtualSubstream& substream, std::uint32_t level);
    void writeLaunches(VirtualSubstream& substream, EachStream& flushes);
    void endLevel(EachStream& flushes, const EachStream& signals);
    void writeLevels();

    DataBufferAllocator& _buffers;
    const eZarnDataBufferPools _mainStream;
    const std::uint32_t _count;
    eZarnDataBufferPools _stream = _mainStream;
    std::uint32_t _selected = common;
    std::array<std::uint32_t, hardwareStreams> _signals{};  ///< since the last reset
    std::uint32_t _epoch = 0;  ///< counts resets; what was signalled before one has happened
    std::unordered_map<std::uint32_t, Signal> _signalled;

    std::vector<VirtualSubstream> _virtual;
    std::uint32_t _firstNumber = 0;  ///< of the first in `_virtual`
    std::uint32_t _selectedBeforeRegion = 0;
};

}  // namespace Zarn
