/// Memory for the entries of an index pool that must not move any more. Its arrays lie at fixed
/// places of one very large sparse buffer; the pages get memory, tile by tile, as the pool reaches
/// them. Only the pool uses this, with its lock held.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "driver/resources/internal_sparse_queue.h"
#include "driver/resources/resource_heap.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

class SparseHeap {
public:
    static constexpr std::uint32_t tileEntries = 32768;

    using EntryBytes = std::array<std::uint32_t, 3>;
    SparseHeap(ZarnFenworFamilyDevice& device, const EntryBytes& entryBytes,
               std::uint32_t maximumEntries);

    /// Reserves the addresses, without memory. Comes first.
    bool setupDeferred();
    /// Memory for all entries up to this one; false when there is none.
    bool mapPagesFor(std::uint32_t lastEntry);

    /// Null for an entry without memory.
    std::uint8_t* entry(std::uint32_t index, unsigned array) const;
    std::uint64_t gpuAddress(unsigned array) const;

    /// Mappings that commits have to wait for.
    InternalSparseQueue& queue() { return _queue; }
    /// What every command buffer needs that may use an entry.
    GantrelTellanResidencySet* residencySet() const { return _residencySet.get(); }

private:
    /// Memory for tiles; those at the end are still free.
    struct Source {
        Ref<ZarnFenworFamilyHeap> heap;
        std::uint32_t tileCount = 0, freeTiles = 0;
    };
    Source newSource(std::uint32_t tileCount);
    void mapTiles(Source& source, std::uint32_t count);

    ZarnFenworFamilyDevice& _device;
    const EntryBytes _entryBytes;
    const std::uint32_t _maximumEntries;
    std::array<std::uint64_t, 3> _arrayOffsets;  ///< in the buffer
    std::uint64_t _bufferBytes = 0, _tileBytes = 0;

    InternalSparseQueue _queue;
    Ref<ZarnBuffer> _buffer;
    Ref<GantrelTellanResidencySet> _residencySet;
    Source _current;
    std::vector<std::array<std::uint8_t*, 3>> _tiles;  ///< with memory: where the CPU finds it
};

}  // namespace Zarn
