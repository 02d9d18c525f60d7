/*
 * Keeps one process-wide list of noted textures and answers lookups by comparing addresses and
 * sizes with its entries. Whoever changes the list stores its new length in an atomic count before
 * releasing the lock, so that lookups can return on 0 without locking.
 */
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
    // An owner may have noted several textures; all of its entries go at once.
    std::erase_if(lossyTextures(), [=](const Noted& noted) { return noted.owner == owner; });
    lossyCount = lossyTextures().size();
}

bool isLossy(const SeenTexture& seen) {
    if (lossyCount.load(std::memory_order_relaxed) == 0) return false;
    std::lock_guard guard(lossyLock);
    return std::ranges::any_of(lossyTextures(), [&](const Noted& noted) {
        const auto& texture = noted.texture;
        const auto isSliceOf = [&](std::uint64_t sliceBytes) {
            // With 4 slices of 4096 bytes and 256 bytes of headers for each, slice 2 has its
            // texels at start + 8192 and its headers at start + 16384 + 512, and the whole takes
            // 17408 bytes. A texel address below the start wraps around to a huge slice number,
            // which the bound on slices turns down.
            const auto texels = seen.texels - texture.start, slice = texels / sliceBytes;
            const auto headers = texture.slices * sliceBytes;
            const auto size = headers + texture.slices * seen.headerSliceBytes;
            return slice < texture.slices && texels == slice * sliceBytes &&
                   seen.headers - texture.start == headers + slice * seen.headerSliceBytes &&
                   (texture.size == 0 || texture.size == size);
        };
        return seen.width == texture.width && seen.height == texture.height &&
               (isSliceOf(seen.sliceBytes) || isSliceOf(seen.paddedSliceBytes));
    });
}

std::uint32_t footprintAt(std::uint64_t texels) {
    if (lossyCount.load(std::memory_order_relaxed) == 0) return 0;
    std::lock_guard guard(lossyLock);
    // Only the exact start matches, not a later slice as in isLossy. Of several textures noted
    // there, the first one counts.
    const auto found = std::ranges::find(lossyTextures(), texels,
                                         [](const Noted& noted) { return noted.texture.start; });
    return found == lossyTextures().end() ? 0 : found->texture.footprint;
}

}  // namespace platform::gpu
