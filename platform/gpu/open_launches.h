/// The launches of a compute stream that were read and have not begun. They run side by side, in
/// one substream or in several, until a word of the stream orders them: which of them begins first
/// is nobody's promise.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "driver/hardware/compute_words.h"
#include "platform/gpu/free_choice.h"
#include "platform/gpu/stream.h"

namespace platform::gpu {

/// The words are copied: what is written to the stream later comes too late.
struct OpenLaunch {
    OpenLaunch(const StreamItem& item, std::uint64_t passProgram);
    StreamItem item() const { return {address, size, words.data()}; }

    std::uint64_t address;
    std::size_t size;
    std::array<std::uint8_t, sizeof(Zarn::DirectLaunch)> words;
    std::uint64_t passProgram;  ///< of indirect commands
};

class OpenLaunches {
public:
    using Play = std::function<void(const OpenLaunch&)>;
    OpenLaunches(FreeChoice choice, Play play) : _choice(choice), _play(std::move(play)) {}

    void add(const OpenLaunch& launch);
    void select(Zarn::SubstreamSelect word);
    /// False when it waits for what nobody has signalled.
    bool synchronise(Zarn::Synchronise word);
    /// The stream goes on elsewhere. What stands there may be the work of launches that were
    /// ordered before this.
    void follow() { playUntilOver(_streams[_current].waits); }
    void playAll();

private:
    /// The common stream, then the substreams.
    static constexpr std::size_t streamCount = 5;
    /// So many launches of each stream, from its first on.
    using Counts = std::array<std::size_t, streamCount>;

    struct Stream {
        std::size_t launches = 0;
        Counts waits{};                    ///< for these, before its next launch may begin
        std::vector<Counts> progress{{}};  ///< what is over with each value of its counter
    };
    struct Waiting {
        OpenLaunch launch;
        std::size_t stream, number;
        Counts waits;
    };

    bool waitForProgress(std::size_t stream, std::size_t progress);
    bool areOver(const Counts& launches) const;
    void playUntilOver(const Counts& launches);
    void playAny();

    FreeChoice _choice;
    const Play _play;
    std::array<Stream, streamCount> _streams;
    std::size_t _current = 0;
    std::vector<Waiting> _waiting;
    Counts _over{};  ///< when nothing waited for the last time
};

}  // namespace platform::gpu
