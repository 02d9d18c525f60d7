/// Decides what a GPU leaves open: which of the things begins that may all begin now. Each number
/// in `settings().gpuOrder` gives other decisions, the same number always the same ones. And what
/// stands where nobody has written.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/runtime/settings.h"

namespace platform::gpu {

/// Each byte of registers, and of memory on the chip, that nobody has filled.
inline constexpr std::uint8_t leftOver = 0xA5;

class FreeChoice {
public:
    /// `occasion`: so that not all take the same way.
    explicit FreeChoice(std::uint64_t occasion)
        : _state(occasion << 32 ^ settings().gpuOrder * spread) {}

    /// One of so many.
    std::size_t among(std::size_t count) {
        _state += spread;
        auto mixed = (_state ^ _state >> 30) * 0xBF58476D1CE4E5B9;
        mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
        return (mixed ^ mixed >> 31) % count;
    }

private:
    static constexpr std::uint64_t spread = 0x9E3779B97F4A7C15;
    std::uint64_t _state;
};

}  // namespace platform::gpu
