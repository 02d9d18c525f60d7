/// Values in streams, records and programs of the GPU, which lie at any address.
#pragma once

#include <cstdint>
#include <cstring>

namespace Zarn {

template <class T>
T load(const std::uint8_t* place) {
    T value;
    std::memcpy(&value, place, sizeof value);
    return value;
}
template <class T>
void store(std::uint8_t* place, const T& value) {
    std::memcpy(place, &value, sizeof value);
}

}  // namespace Zarn
