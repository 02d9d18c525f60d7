/*
 * Counts commands' uses down and, one second after the count reaches zero, prunes on the timer's
 * queue.
 */
#include "driver/programs/uber_variant_uses.h"

namespace Zarn {

void UberVariantUses::start(platform::WorkQueue& queue) {
    _timer = platform::make<platform::Timer>(queue, [this] { pruneUnused(); });
}

void UberVariantUses::stop() { _timer->cancel(); }

void UberVariantUses::remove(std::uint64_t uses) {
    constexpr std::uint64_t second = 1'000'000'000;  // nanoseconds
    // The old count equals `uses` only for whoever takes it to zero.
    if (uses != 0 && _live.fetch_sub(uses) == uses) _timer->arm(second, platform::never, second);
}

void UberVariantUses::pruneUnused() {
    std::lock_guard guard(lock);
    // Checked again, since new uses may have come meanwhile.
    if (_live == 0 && prune) prune();
}

}  // namespace Zarn
