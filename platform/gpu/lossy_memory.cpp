#include "platform/gpu/lossy_memory.h"

#include <atomic>
#include <mutex>
#include <vector>

#include "platform/runtime/short_lock.h"

namespace platform::gpu {
namespace {

struct LossyRange {
    const void* owner;
    std::uint64_t start, size;
    std::uint32_t footprint;
};

constinit ShortLock lossyLock;
/// Nearly always 0, and then nobody needs the lock.
constinit std::atomic<std::size_t> lossyCount{0};

/// Outlives all textures.
std::vector<LossyRange>& lossyRanges() {
    static auto& ranges = *new std::vector<LossyRange>;
    return ranges;
}

}  // namespace

void noteLossyMemory(const void* owner, std::uint64_t start, std::uint64_t size,
                     std::uint32_t footprint) {
    std::lock_guard guard(lossyLock);
    lossyRanges().push_back({owner, start, size, footprint});
    lossyCount = lossyRanges().size();
}

void forgetLossyMemory(const void* owner) {
    if (lossyCount.load(std::memory_order_relaxed) == 0) return;
    std::lock_guard guard(lossyLock);
    std::erase_if(lossyRanges(), [=](const LossyRange& range) { return range.owner == owner; });
    lossyCount = lossyRanges().size();
}

std::uint32_t footprintAt(std::uint64_t address) {
    if (lossyCount.load(std::memory_order_relaxed) == 0) return 0;
    std::lock_guard guard(lossyLock);
    for (const auto& [owner, start, size, footprint] : lossyRanges()) {
        if (address - start < size) return footprint;
    }
    return 0;
}

}  // namespace platform::gpu
