/// Encoders that go on in one pass have a barrier between them. When what they use turns out to be
/// apart, it is taken back. Only for dispatches that may run side by side.
#pragma once

#include <array>
#include <cstdint>
#include <unordered_map>

#include "driver/hardware/compute_words.h"

namespace Zarn {

class ComputeCoalescingResourceTracker {
public:
    static constexpr std::uint32_t writes = 2;

    void addResource(std::uint32_t identifier, std::uint32_t usage) {
        const Use use{identifier, usage};
        auto& last = _last[identifier % _last.size()];
        if (last == use) return;
        last = use;
        _current[identifier] |= usage;
    }
    /// The encoder before has ended; `barrier` stands between it and the next. None: it must stay.
    void merge(Synchronise* barrier) {
        if (_earlier.empty()) _earlier.swap(_current);
        for (const auto& [resource, usage] : _current) _earlier[resource] |= usage;
        _current.clear();
        _last = {};
        _barrier = barrier;
        if (!barrier) keepBarrier();
    }
    /// Whatever the two use. What was done in front of it is done for all later encoders.
    void keepBarrier() {
        _barrier = nullptr;
        _earlier.clear();
    }
    /// The encoder has ended.
    void removeBarrierUnlessNeeded() {
        if (!_barrier) return;
        bool needed = false;
        for (const auto& [resource, usage] : _current) {
            const auto earlier = _earlier.find(resource);
            needed |= earlier != _earlier.end() && (earlier->second | usage) & writes;
        }
        if (needed) return keepBarrier();
        *_barrier = synchronise::nothing;
        _barrier = nullptr;
    }
    void clear() { *this = {}; }

private:
    /// Usages: of the open encoder, and of those before it since the last barrier that stays.
    std::unordered_map<std::uint32_t, std::uint32_t> _current, _earlier;
    /// Dispatches use the same again and again.
    struct Use {
        std::uint32_t identifier = 0, usage = 0;
        friend bool operator==(const Use&, const Use&) = default;
    };
    std::array<Use, 8> _last{};       ///< that were added to `_current`
    Synchronise* _barrier = nullptr;  ///< in the control stream
};

}  // namespace Zarn
