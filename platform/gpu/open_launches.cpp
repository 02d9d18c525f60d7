/*
 * Holds launches back and plays them in a freely chosen order that still respects the stream's
 * fences and progress counters. Each launch gets a number in its substream and a copy of the
 * counts it must wait for; it may begin once no waiting launch has a number below those counts.
 */
#include "platform/gpu/open_launches.h"

#include <algorithm>

namespace platform::gpu {

using namespace Zarn;

OpenLaunch::OpenLaunch(const StreamItem& item, std::uint64_t passProgram)
    : address(item.address), size(item.size), passProgram(passProgram) {
    // The size must not exceed that of a DirectLaunch, which is all the room there is.
    std::copy_n(item.bytes, size, words.begin());
}

void OpenLaunches::add(const OpenLaunch& launch) {
    auto& stream = _streams[_current];
    _waiting.push_back({launch, _current, stream.launches++, stream.waits});
}

void OpenLaunches::select(SubstreamSelect word) {
    _current = word.get<SubstreamSelect::Substream>() % streamCount;
}

bool OpenLaunches::synchronise(Synchronise word) {
    auto& stream = _streams[_current];
    const auto progress = word.get<Synchronise::Progress>();
    const bool isFence = word.get<Synchronise::Fence>();
    if (word.get<Synchronise::WaitForProgress>()) {
        if (!isFence) return waitForProgress(word.get<Synchronise::Substream>(), progress);
        playAll();
        for (auto& each : _streams) each.progress = {{}};
        return true;
    }
    if (isFence) {
        stream.waits[_current] = stream.launches;
        // When no other substream has launches waiting, they can all be played at once, which
        // keeps the list short.
        const bool isAlone = std::ranges::all_of(
            _waiting, [&](const Waiting& launch) { return launch.stream == _current; });
        if (isAlone) playAll();
    }
    if (progress != 0) {
        auto over = stream.waits;
        over[_current] = stream.launches;
        // Values that were skipped get the same counts: a signal of 3 after 0 also fills 1 and 2.
        // A lower value than before drops those above it.
        stream.progress.resize(progress + 1, over);
        stream.progress.back() = over;
    }
    return true;
}

bool OpenLaunches::waitForProgress(std::size_t stream, std::size_t progress) {
    if (stream >= streamCount || progress >= _streams[stream].progress.size()) return false;
    auto& waits = _streams[_current].waits;
    const auto& over = _streams[stream].progress[progress];
    // Taking the larger count keeps earlier waits in force.
    for (std::size_t i = 0; i < streamCount; ++i) waits[i] = std::max(waits[i], over[i]);
    return true;
}

bool OpenLaunches::areOver(const Counts& launches) const {
    // Quick answer for counts that were already reached when the list was last emptied.
    if (std::ranges::equal(launches, _over, std::less_equal())) return true;
    return std::ranges::none_of(
        _waiting, [&](const Waiting& launch) { return launch.number < launches[launch.stream]; });
}

void OpenLaunches::playUntilOver(const Counts& launches) {
    while (!areOver(launches)) playAny();
}

void OpenLaunches::playAll() {
    while (!_waiting.empty()) playAny();
    for (std::size_t i = 0; i < streamCount; ++i) _over[i] = _streams[i].launches;
}

/// The first of them may always begin.
void OpenLaunches::playAny() {
    // The list must not be empty. The search ends because a launch waits only for those read
    // before it, so the earliest one left is always free to go.
    auto next = _choice.among(_waiting.size());
    while (!areOver(_waiting[next].waits)) next = (next + 1) % _waiting.size();
    const auto launch = _waiting[next].launch;
    std::swap(_waiting[next], _waiting.back());
    _waiting.pop_back();
    _play(launch);
}

}  // namespace platform::gpu
