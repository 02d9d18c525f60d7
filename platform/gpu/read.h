/// Copies words and records out of memory, where only multiples of 4 are certain for their
/// addresses.
#pragma once

#include <cstdint>
#include <cstring>

namespace platform::gpu {

template <class T>
T read(const std::uint8_t* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

}  // namespace platform::gpu
