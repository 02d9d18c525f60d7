/*
 * Keeps returned blocks of one size for the next taker. A taker tries the places first, then the
 * locked list `_others`, and allocates only when both have nothing for it. A returned block looks
 * for room in the same order and is freed if there is none. `shrink` empties the list first and
 * the places last.
 */
#include "driver/resources/pooled_allocator.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace Zarn {

template <class Use>
bool PooledAllocator::anyPlace(Use&& use) {
    // The modulo wraps round: with 4 places and a share of 2 the order is 2, 3, 0, 1.
    const auto own = platform::threadShare();
    for (std::size_t i = 0; i < _placeCount; ++i) {
        if (use(_places[(own + i) % _placeCount].block)) return true;
    }
    return false;
}

PooledAllocator::Block PooledAllocator::take() {
    auto block = takeUncleared();
    std::memset(block.get(), 0, blockSize);
    return block;
}

PooledAllocator::Block PooledAllocator::takeUncleared() {
    Block block;
    const bool found = anyPlace([&](auto& kept) {
        // The load passes over empty places without writing to them. The exchange then decides,
        // since another thread may have emptied the place in between.
        if (kept.load(std::memory_order_relaxed)) block.reset(kept.exchange(nullptr));
        return block != nullptr;
    });
    if (!found && _mostKept > _placeCount) {
        std::lock_guard lock(_lock);
        if (!_others.empty()) {
            block = std::move(_others.back());
            _others.pop_back();
        }
    }
    if (!block) {
        ++_allocated;
        block.reset(static_cast<std::byte*>(::operator new[](blockSize, alignment)));
    }
#ifndef NDEBUG
    std::memset(block.get(), 0xA5, blockSize);  // shows who forgot to fill something
#endif
    return block;
}

void PooledAllocator::giveBack(Block block) {
    const bool kept = anyPlace([&](auto& place) {
        std::byte* none = nullptr;
        return !place.load(std::memory_order_relaxed) &&
               place.compare_exchange_strong(none, block.get());
    });
    if (kept) {
        (void)block.release();
        return;
    }
    std::lock_guard lock(_lock);
    // `_placeCount` is at most `_mostKept`, so this cannot wrap; with 16 kept at most and 4 places
    // the list holds up to 12.
    if (_others.size() < _mostKept - _placeCount) {
        _others.push_back(std::move(block));
    } else {
        --_allocated;
    }
}

void PooledAllocator::shrink(float fraction) {
    // Comes before the lock below, as `keptBlocks` takes the same one.
    const auto kept = keptBlocks();
    // Rounds down: a quarter of 10 kept blocks frees 2.
    auto count = fraction >= 0 ? std::size_t(float(kept) * std::min(fraction, 1.f)) : kept;
    std::vector<Block> freed;  // outlives the lock
    std::lock_guard lock(_lock);
    for (; count > 0 && !_others.empty(); --count, --_allocated) {
        freed.push_back(std::move(_others.back()));
        _others.pop_back();
    }
    anyPlace([&](auto& place) {
        if (count == 0) return true;
        if (Block block{place.exchange(nullptr)}) --count, --_allocated;
        return false;
    });
}

std::size_t PooledAllocator::keptBlocks() const {
    std::lock_guard lock(_lock);
    return _others.size() +
           std::size_t(std::count_if(_places.begin(), _places.end(),
                                     [](auto& place) { return place.block != nullptr; }));
}

void RecycledBlocks::shrink(float fraction) {
    encoderContexts.shrink(fraction);
    structureBuilders.shrink(fraction);
    framebuffers.shrink(fraction);
    geometryPipelines.shrink(fraction);
    tessellationContexts.shrink(fraction);
}

}  // namespace Zarn
