/// Records of any kind at any address of GPU memory, for the programs that build trees.
#pragma once

#include <cstring>

#include "platform/gpu/stand_in.h"

namespace platform::gpu {

template <class T>
T valueAt(const Launch& launch, std::uint64_t address) {
    T value;
    std::memcpy(&value, launch.bytes<const std::uint8_t>(address, sizeof value), sizeof value);
    return value;
}

template <class T>
void writeAt(const Launch& launch, std::uint64_t address, const T& value) {
    std::memcpy(launch.bytes(address, sizeof value), &value, sizeof value);
}

}  // namespace platform::gpu
