/// Recycled implementation blocks. Command buffers and encoders need large ones, for as long as
/// they live, and come and go with every pass; a few blocks of each kind wait for the next taker.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace Zarn {

class PooledAllocator {
public:
    using Block = std::unique_ptr<std::byte[]>;

    PooledAllocator(std::size_t blockSize, std::size_t mostKept)
        : blockSize(blockSize), _mostKept(mostKept) {}

    /// A zeroed block.
    Block take();
    void giveBack(Block block);
    /// Frees that part of the kept blocks, the oldest first; all for a fraction below 0.
    void shrink(float fraction);
    std::size_t keptBlocks() const;

    const std::size_t blockSize;

private:
    const std::size_t _mostKept;
    mutable std::mutex _lock;
    std::vector<Block> _kept;
};

/// The recycled blocks of a device, by what they are for.
struct RecycledBlocks {
    PooledAllocator commandBuffers{576, 8};
    PooledAllocator encoderContexts{76080, 8};
    PooledAllocator structureBuilders{15904, 16};
    PooledAllocator renderSubcontexts{6144, 8};
    PooledAllocator resourceGroupUsages{488, 8};
    PooledAllocator geometryPipelines{76840, 8};
    PooledAllocator tessellationContexts{120, 8};
    PooledAllocator sparseMappingStates{1552, 8};

    /// All but the last kind, which is small and never trimmed.
    void shrink(float fraction);
};

}  // namespace Zarn
