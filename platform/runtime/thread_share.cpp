#include "platform/runtime/thread_share.h"

#include <array>
#include <atomic>
#include <cstdint>

namespace {

std::array<std::atomic<std::uint32_t>, platform::threadShareCount> users;

/// A thread that ends makes room for the next one.
class Seat {
public:
    ~Seat() { --users[share]; }

    const std::size_t share = takeEmptiest();

private:
    /// Without a lock, which a forked process could find taken for ever.
    static std::size_t takeEmptiest() {
        while (true) {
            std::size_t emptiest = 0;
            std::uint32_t fewest = users[0];
            for (std::size_t i = 1; i < users.size(); ++i) {
                const std::uint32_t count = users[i];
                if (count < fewest) emptiest = i, fewest = count;
            }
            if (users[emptiest].compare_exchange_strong(fewest, fewest + 1)) return emptiest;
        }
    }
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
