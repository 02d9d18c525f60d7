/// Spreads threads over several copies of what they would otherwise wait for at every step: a lock,
/// a list, a counter. Two threads may use the same copy, so each must still be safe for that; as
/// long as there are enough, no two do.
#pragma once

#include <cstddef>

namespace platform {

constexpr std::size_t threadShareCount = 16;

/// Index of the calling thread's copy; always the same.
std::size_t threadShare();

}  // namespace platform
