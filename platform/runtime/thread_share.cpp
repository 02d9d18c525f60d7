#include "platform/runtime/thread_share.h"

#include <atomic>

std::size_t platform::threadShare() {
    static std::atomic<std::size_t> threads{0};
    thread_local const std::size_t share = threads++ % threadShareCount;
    return share;
}
