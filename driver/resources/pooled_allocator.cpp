#include "driver/resources/pooled_allocator.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace Zarn {

PooledAllocator::Block PooledAllocator::take() {
    Block block;
    {
        std::lock_guard lock(_lock);
        if (!_kept.empty()) {
            block = std::move(_kept.back());
            _kept.pop_back();
        }
    }
    if (!block) {
        ++_allocated;
        block.reset(static_cast<std::byte*>(::operator new[](blockSize, alignment)));
    }
    std::memset(block.get(), 0, blockSize);
    return block;
}

void PooledAllocator::giveBack(Block block) {
    std::lock_guard lock(_lock);
    if (_kept.size() < _mostKept) {
        _kept.push_back(std::move(block));
    } else {
        --_allocated;
    }
}

void PooledAllocator::shrink(float fraction) {
    std::vector<Block> freed;  // outlives the lock
    std::lock_guard lock(_lock);
    const auto count =
        fraction >= 0 ? std::size_t(float(_kept.size()) * std::min(fraction, 1.f)) : _kept.size();
    const auto end = _kept.begin() + std::ptrdiff_t(count);
    freed.assign(std::make_move_iterator(_kept.begin()), std::make_move_iterator(end));
    _kept.erase(_kept.begin(), end);
    _allocated -= count;
}

std::size_t PooledAllocator::keptBlocks() const {
    std::lock_guard lock(_lock);
    return _kept.size();
}

void RecycledBlocks::shrink(float fraction) {
    for (auto* blocks : {&commandBuffers, &encoderContexts, &structureBuilders, &framebuffers,
                         &geometryPipelines, &tessellationContexts}) {
        blocks->shrink(fraction);
    }
}

}  // namespace Zarn
