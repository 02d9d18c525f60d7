#include "platform/gpu/lossy_memory.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include "platform/runtime/short_lock.h"

namespace platform::gpu {
namespace {

struct Noted {
    const void* owner;
    LossyTexture texture;
};

constinit ShortLock lossyLock;
/// Nearly always 0, and then nobody needs the lock.
constinit std::atomic<std::size_t> lossyCount{0};

/// Outlives all textures.
std::vector<Noted>& lossyTextures() {
    static auto& textures = *new std::vector<Noted>;
    return textures;
}

}  // namespace

void noteLossyMemory(const void* owner, const LossyTexture& texture) {
    std::lock_guard guard(lossyLock);
    lossyTextures().push_back({owner, texture});
    lossyCount = lossyTextures().size();
}

void forgetLossyMemory(const void* owner) {
    if (lossyCount.load(std::memory_order_relaxed) == 0) return;
    std::lock_guard guard(lossyLock);
    std::erase_if(lossyTextures(), [=](const Noted& noted) { return noted.owner == owner; });
    lossyCount = lossyTextures().size();
}

bool isLossy(const SeenTexture& seen) {
    if (lossyCount.load(std::memory_order_relaxed) == 0) return false;
    std::lock_guard guard(lossyLock);
    return std::ranges::any_of(lossyTextures(), [&](const Noted& noted) {
        const auto& texture = noted.texture;
        const auto headers = seen.headers - texture.start;
        return seen.texels - texture.start < texture.size && headers < texture.size &&
               headers >= texture.slices * seen.sliceBytes &&
               headers < texture.slices * (seen.paddedSliceBytes + seen.headerSliceBytes) &&
               seen.width == texture.width && seen.height == texture.height;
    });
}

std::uint32_t footprintAt(std::uint64_t texels) {
    std::lock_guard guard(lossyLock);
    const auto found = std::ranges::find(lossyTextures(), texels,
                                         [](const Noted& noted) { return noted.texture.start; });
    return found == lossyTextures().end() ? 0 : found->texture.footprint;
}

}  // namespace platform::gpu
