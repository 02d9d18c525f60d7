#include "platform/runtime/thread_share.h"

#include <algorithm>
#include <array>
#include <mutex>

namespace {

std::mutex lock;
std::array<std::size_t, platform::threadShareCount> users;

/// A thread that ends makes room for the next one.
class Seat {
public:
    Seat() {
        std::lock_guard guard(lock);
        const auto emptiest = std::min_element(users.begin(), users.end());
        ++*emptiest;
        share = std::size_t(emptiest - users.begin());
    }
    ~Seat() {
        std::lock_guard guard(lock);
        --users[share];
    }

    std::size_t share;
};

std::size_t takeSeat() {
    thread_local const Seat seat;
    return seat.share;
}

}  // namespace

std::size_t platform::threadShare() {
    // Apart from the seat, since a thread may still ask when its objects are gone. The model saves
    // a call, which everybody would pay who counts a reference.
    [[gnu::tls_model("initial-exec")]] thread_local std::size_t share = threadShareCount;
    if (share == threadShareCount) share = takeSeat();
    return share;
}
