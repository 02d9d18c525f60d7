/// Recycled implementation blocks. Encoders need large ones, for as long as they live, and come and
/// go with every pass; a few blocks of each kind wait for the next taker.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "platform/runtime/mutex.h"
#include "platform/runtime/thread_share.h"

namespace Zarn {

class PooledAllocator {
public:
    /// Begins with a cache line: a draw would take a third longer where masks lie across two.
    static constexpr std::align_val_t alignment{64};
    struct Free {
        void operator()(std::byte* block) const { ::operator delete[](block, alignment); }
    };
    using Block = std::unique_ptr<std::byte[], Free>;

    PooledAllocator(std::size_t blockSize, std::size_t mostKept)
        : blockSize(blockSize),
          _mostKept(mostKept),
          _placeCount(std::min(mostKept, platform::threadShareCount)) {}
    ~PooledAllocator() { shrink(1); }

    /// A zeroed block.
    Block take();
    /// For objects, whose constructors fill it.
    Block takeUncleared();
    void giveBack(Block block);
    /// Frees that part of the kept blocks; all for a fraction below 0.
    void shrink(float fraction);
    std::size_t keptBlocks() const;
    /// Of all blocks, also of those in use.
    std::size_t allocatedBytes() const { return _allocated * blockSize; }

    const std::size_t blockSize;

private:
    /// One block for each group of threads, as far as so many are kept: nobody waits for another's.
    struct alignas(64) Place {
        std::atomic<std::byte*> block{nullptr};
    };
    /// Calls `use` with each place, the calling thread's own first, until it answers true.
    template <class Use>
    bool anyPlace(Use&& use);

    const std::size_t _mostKept, _placeCount;
    std::array<Place, platform::threadShareCount> _places;
    mutable platform::Mutex _lock;
    std::vector<Block> _others;  ///< of a pool that keeps more
    std::atomic<std::size_t> _allocated{0};
};

/// Blocks of a size that is known when they are compiled, so that objects are sure to fit.
template <std::size_t bytes>
struct ObjectBlocks : PooledAllocator {
    explicit ObjectBlocks(std::size_t mostKept) : PooledAllocator(bytes, mostKept) {}
};

/// Holds an object that lives in a recycled block. The allocator must outlive it.
template <class T>
struct GiveBack {
    PooledAllocator* blocks;
    void operator()(T* object) const {
        object->~T();
        blocks->giveBack(PooledAllocator::Block(reinterpret_cast<std::byte*>(object)));
    }
};
template <class T>
using Recycled = std::unique_ptr<T, GiveBack<T>>;

template <class T, std::size_t bytes, class... Arguments>
Recycled<T> makeRecycled(ObjectBlocks<bytes>& blocks, Arguments&&... arguments) {
    static_assert(sizeof(T) <= bytes && alignof(T) <= std::size_t(PooledAllocator::alignment));
    auto* const place = blocks.takeUncleared().release();
    return {new (place) T{std::forward<Arguments>(arguments)...}, GiveBack<T>{&blocks}};
}

/// The recycled blocks of a device, by what they are for.
struct RecycledBlocks {
    using Contexts = ObjectBlocks<76080>;
    using Framebuffers = ObjectBlocks<6144>;

    Contexts encoderContexts{8};
    ObjectBlocks<15904> structureBuilders{16};
    Framebuffers framebuffers{8};
    ObjectBlocks<76840> geometryPipelines{8};
    ObjectBlocks<120> tessellationContexts{8};

    void shrink(float fraction);
};

}  // namespace Zarn
