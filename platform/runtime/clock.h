/// The host's clock: monotonic nanoseconds. Timers follow it, and a test can hold it still.
#pragma once

#include <cstdint>

namespace platform {

/// Ticks of the clock; `timebase` converts them to nanoseconds.
std::uint64_t hostTicks();
/// The same clock in microseconds.
std::uint64_t hostMicroseconds();

/// Nanoseconds = ticks × numerator ÷ denominator.
struct Timebase {
    std::uint32_t numerator;
    std::uint32_t denominator;
};
Timebase timebase();
inline std::uint64_t nanoseconds(std::uint64_t ticks) {
    const auto base = timebase();
    return ticks * base.numerator / base.denominator;
}

/// While one lives, time stands still and only `advance` moves it. Timers that fall due fire inside
/// `advance`, in order of their times, and their handlers have returned when it does. One at a
/// time.
class ManualClock {
public:
    ManualClock();
    ~ManualClock();
    ManualClock(const ManualClock&) = delete;
    ManualClock& operator=(const ManualClock&) = delete;

    void advance(std::uint64_t nanoseconds);
};

}  // namespace platform
