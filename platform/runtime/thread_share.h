/// Spreads threads over several copies of what they would otherwise wait for at every step: a lock,
/// a list, a counter. Two threads may use the same copy, so each must still be safe for that; as
/// long as there are enough, no two do.
#pragma once

#include <array>
#include <cstddef>

#include "platform/runtime/mutex.h"

namespace platform {

constexpr std::size_t threadShareCount = 16;

/// Index of the calling thread's copy; always the same.
std::size_t threadShare();

/// What threads use apart from each other, behind the `lock` of each share, and the lock of what
/// they have in common. Locking the whole stops everybody.
template <class Share>
class ThreadShares {
public:
    Share& ofThread() { return _shares[threadShare()]; }
    auto begin() { return _shares.begin(); }
    auto end() { return _shares.end(); }

    void lock() {
        for (auto& share : _shares) share.lock.lock();
        common.lock();
    }
    void unlock() {
        common.unlock();
        for (auto& share : _shares) share.lock.unlock();
    }

    Mutex common;  ///< taken after that of a share

private:
    std::array<Share, threadShareCount> _shares;
};

}  // namespace platform
