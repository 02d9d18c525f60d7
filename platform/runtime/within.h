/// Whether a range lies in a larger one. Applications name both ends with 64 bits, so no sum of
/// theirs is formed.
#pragma once

#include <cstdint>

namespace platform {

constexpr bool isWithin(std::uint64_t first, std::uint64_t count, std::uint64_t size) {
    return first <= size && count <= size - first;
}

}  // namespace platform
