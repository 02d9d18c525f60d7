/// A GPU without memory, for those who have to go on, or to say so.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/gpu/arena.h"
#include "platform/runtime/settings.h"

namespace Zarn {

/// All GPU memory that is left, but for pieces smaller than `least`.
class TakenMemory {
public:
    explicit TakenMemory(std::uint64_t least = platform::pageSize) {
        for (const auto zone : {platform::gpu::Zone::low, platform::gpu::Zone::general}) {
            for (auto size = 1ull << 35; size >= least; size /= 2) {
                while (const auto memory = platform::gpu::arena().allocate(size, zone)) {
                    _memory.push_back(memory);
                }
            }
        }
    }
    ~TakenMemory() {
        for (const auto& memory : _memory) platform::gpu::arena().free(memory);
    }
    TakenMemory(const TakenMemory&) = delete;

private:
    std::vector<platform::gpu::Allocation> _memory;
};

}  // namespace Zarn
