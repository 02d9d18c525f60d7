#include "driver/resources/sparse_heap.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/device/fenwor_device.h"

namespace Zarn {
namespace {

constexpr std::uint64_t pageBytes = 256 << 10;
constexpr std::uint64_t pageSizeCode = TLQSparsePageSize256;

}  // namespace

SparseHeap::SparseHeap(ZarnFenworFamilyDevice& device, const EntryBytes& entryBytes,
                       std::uint32_t maximumEntries)
    : _device(device), _entryBytes(entryBytes), _maximumEntries(maximumEntries), _queue(device) {
    const std::uint64_t entries = roundUp(maximumEntries, tileEntries);
    for (unsigned array = 0; array < _entryBytes.size(); ++array) {
        _arrayOffsets[array] = _bufferBytes;
        _bufferBytes += entries * _entryBytes[array];
        _tileBytes += std::uint64_t(tileEntries) * _entryBytes[array];
    }
}

bool SparseHeap::setupDeferred() {
    _buffer = platform::make<ZarnBuffer>();
    if (!_buffer->initWithPlacementSparsePageSize(
            &_device, _bufferBytes, pageBytes,
            TLQResourceOptionsStorageModePrivate | TLQResourceOptionsHazardTrackingModeUntracked, 0,
            0, pageSizeCode)) {
        return false;
    }
    // Not through the factory for applications: this set must not keep the device that owns it.
    _residencySet = _device.allocResidencySet();
    if (!_residencySet->initWithDevice(&_device, nullptr, {})) return false;
    _residencySet->addAllocation(_buffer.get());
    _queue.addInternalResidencySet(*_residencySet);
    return true;
}

bool SparseHeap::mapPagesFor(std::uint32_t lastEntry) {
    constexpr std::uint32_t largestSource = 16;
    if (lastEntry >= _maximumEntries) return false;
    const auto wanted = lastEntry / tileEntries + 1;
    while (_tiles.size() < wanted) {
        const auto needed = wanted - std::uint32_t(_tiles.size());
        if (_current.freeTiles == 0 && needed > largestSource) {
            auto whole = newSource(needed);
            if (!whole.heap) return false;
            mapTiles(whole, needed);
            continue;
        }
        if (_current.freeTiles == 0) {
            auto next = newSource(std::clamp(2 * _current.tileCount, 1u, largestSource));
            if (!next.heap) return false;
            _current = std::move(next);
        }
        mapTiles(_current, std::min(_current.freeTiles, needed));
    }
    return true;
}

SparseHeap::Source SparseHeap::newSource(std::uint32_t tileCount) {
    TLQHeapDescriptor descriptor;
    descriptor.size = tileCount * _tileBytes;
    descriptor.type = TLQHeapTypePlacement;
    descriptor.maxCompatiblePlacementSparsePageSize = pageSizeCode;
    auto heap = platform::make<ZarnFenworFamilyHeap>();
    if (!heap->initWithDevice(&_device, &descriptor)) return {};
    _residencySet->addAllocation(heap.get());
    _residencySet->commit();
    return {std::move(heap), tileCount, tileCount};
}

/// The tiles' runs of the first array lie together in the heap, then those of the second, and so
/// on.
void SparseHeap::mapTiles(Source& source, std::uint32_t count) {
    const auto firstTile = _tiles.size();
    _tiles.resize(firstTile + count);
    std::array<InternalSparseQueue::MapRegionInfo, 3> regions;
    std::uint64_t offset = (source.tileCount - source.freeTiles) * _tileBytes;
    for (unsigned array = 0; array < regions.size(); ++array) {
        const std::uint64_t runBytes = std::uint64_t(tileEntries) * _entryBytes[array];
        regions[array] = {offset / pageBytes,
                          (_arrayOffsets[array] + firstTile * runBytes) / pageBytes,
                          count * runBytes / pageBytes};
        for (std::uint32_t i = 0; i < count; ++i, offset += runBytes) {
            _tiles[firstTile + i][array] = source.heap->_resource->virtualAddress() + offset;
        }
    }
    source.freeTiles -= count;
    _queue.updateMappings(*_buffer, *source.heap, regions);
}

std::uint8_t* SparseHeap::entry(std::uint32_t index, unsigned array) const {
    const auto tile = index / tileEntries;
    if (tile >= _tiles.size()) return nullptr;
    return _tiles[tile][array] + std::uint64_t(index % tileEntries) * _entryBytes[array];
}

std::uint64_t SparseHeap::gpuAddress(unsigned array) const {
    return _buffer->gpuAddress() + _arrayOffsets[array];
}

}  // namespace Zarn
