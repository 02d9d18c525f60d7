/// Where encoders get room for everything they write for the GPU: streams, programs, tables,
/// argument blocks. There are 44 pools, each a block of GPU memory that the encoders of a command
/// buffer fill one after the other. When a block is full the pool goes on in a new one.
///
///     auto room = buffers.reserve(poolRecords, 64);   // at least 64 bytes, at the pool's position
///     …write…
///     buffers.advance(poolRecords, used);
///
/// Getting room never fails. When the GPU has no memory for a new block, or could not be given
/// access to it, `isLost` says so, and the record must not run.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "driver/common/bits.h"
#include "driver/hardware/data_buffer_pools.h"

struct GantrelTellanCommandBufferStorage;

namespace Zarn {

/// Whatever one reservation asks for must fit into a block, and no pool that programs and their
/// arguments are written to has a smaller one.
inline constexpr std::uint32_t smallestDataBuffer = 32768;

/// What one kind of encoder wants of a pool.
struct DataBufferConfiguration {
    std::uint32_t minimumFree = 8192;  ///< less, and a command starts in a new block
    std::uint32_t linkReserve = 0;     ///< kept free at the end of blocks: to link a stream on
    std::uint32_t tailReserve = 0;     ///< the same, to end it
    std::uint32_t usage = 0;           ///< of the memory, for the residency list; 0: not used
    bool onDemand = false;             ///< gets its first block when it is first needed
};
/// By pool. What stands for pools 10 and 11 holds in every core mode.
using DataBufferConfigurations = std::array<DataBufferConfiguration, poolArgumentsMode1>;

struct DataBufferSpan {
    std::uint8_t* cpu = nullptr;
    std::uint64_t gpu = 0;
};

class DataBufferAllocator {
public:
    /// `coreMode` is 0 for the whole GPU.
    DataBufferAllocator(const DataBufferConfigurations& configurations,
                        GantrelTellanCommandBufferStorage& storage, std::uint32_t coreMode);
    ~DataBufferAllocator();
    DataBufferAllocator(const DataBufferAllocator&) = delete;
    DataBufferAllocator& operator=(const DataBufferAllocator&) = delete;

    const std::uint32_t coreMode;

    // A command takes over where the one before stopped, and leaves word of its own end.
    void beginCommand();
    void endCommand();

    DataBufferSpan reserve(eZarnDataBufferPools number, std::size_t bytes) {
        auto& pool = poolOf(number);
        if (std::size_t(pool.limit - pool.cursor) < bytes) [[unlikely]]
            grow(number, bytes);
        return {pool.cursor, pool.gpuAddress()};
    }
    void advance(eZarnDataBufferPools number, std::size_t bytes) { poolOf(number).cursor += bytes; }
    /// How much the pool's block has room for.
    std::size_t room(eZarnDataBufferPools number) {
        const auto& pool = poolOf(number);
        return std::size_t(pool.limit - pool.cursor);
    }

    /// Room that is in use at once. `alignment` is a power of two.
    DataBufferSpan allocate(eZarnDataBufferPools number, std::size_t bytes, std::size_t alignment) {
        const auto room = reserve(number, bytes + alignment - 1);
        const auto gap = alignUp(room.gpu, alignment) - room.gpu;
        advance(number, gap + bytes);
        return {room.cpu + gap, room.gpu + gap};
    }

    /// For what only the GPU writes to, when it is interrupted. It lies at the end of the block,
    /// apart from all that has to be cleared for the next command buffer.
    std::uint64_t allocateSaveArea(eZarnDataBufferPools number, std::size_t bytes,
                                   std::size_t alignment);

    /// Where this command's part of the pool begins, for tables that commands address as a whole.
    /// They move when they grow.
    std::uint8_t* getBasePointer(eZarnDataBufferPools number);
    /// Goes on in a new block, to which this command's part of the old one is copied.
    void growTable(eZarnDataBufferPools number, std::size_t bytes);

    // ---- Control streams

    /// What the end of a full block of a compute stream says besides where to go on.
    struct StreamLink {
        static constexpr std::uint32_t noSubstream = ~0u;
        bool withPointer = false;  ///< also for the CPU, which reads the stream later
        std::uint32_t substream = noSubstream;
    };
    DataBufferSpan reserveStream(eZarnDataBufferPools number, std::size_t bytes, StreamLink link) {
        const auto& pool = poolOf(number);
        if (!pool.cursor || std::size_t(pool.limit - pool.cursor) < bytes) [[unlikely]]
            continueStream(number, bytes, link);
        return {pool.cursor, pool.gpuAddress()};
    }
    DataBufferSpan reserveStream(eZarnDataBufferPools number, std::size_t bytes) {
        return reserveStream(number, bytes, {});
    }

    /// Answers the copy, for whoever still has words to fill in: in place that costs less than in
    /// an item that is copied right afterwards.
    template <class Item>
    Item* writeStream(eZarnDataBufferPools number, const Item& item, StreamLink link) {
        auto* const place = reserveStream(number, sizeof item, link).cpu;
        std::memcpy(place, &item, sizeof item);
        advance(number, sizeof item);
        return reinterpret_cast<Item*>(place);
    }
    template <class Item>
    Item* writeStream(eZarnDataBufferPools number, const Item& item) {
        return writeStream(number, item, {});
    }

    bool isLost() const { return _lost; }
    /// For whoever has no room of its own left.
    void lose() { _lost = true; }

private:
    struct Pool {
        /// A pool without a block has neither.
        std::uint8_t *cursor = nullptr, *limit = nullptr;
        std::uint64_t gpuDelta = 0;  ///< from CPU to GPU addresses
        std::uint64_t gpuAddress() const {
            return reinterpret_cast<std::uintptr_t>(cursor) + gpuDelta;
        }
    };

    eZarnDataBufferPools physical(eZarnDataBufferPools number) const {
        const bool moves = number == poolArguments || number == poolFragmentArguments;
        return moves ? _moved[number == poolFragmentArguments] : number;
    }
    Pool& poolOf(eZarnDataBufferPools number) { return _pools[physical(number)]; }

    [[gnu::noinline]] void grow(eZarnDataBufferPools number, std::size_t bytes);
    /// Afterwards there is as much room, behind a link if it lies elsewhere.
    void continueStream(eZarnDataBufferPools number, std::size_t bytes, StreamLink link);
    void initializeDataBuffer(eZarnDataBufferPools number);
    void leaveBlock(eZarnDataBufferPools number);
    void takeBlock(eZarnDataBufferPools number);
    void enterBlock(eZarnDataBufferPools number);
    void growRecordedLaunches(std::size_t bytes);
    void enlargeBlocks(eZarnDataBufferPools number);

    const DataBufferConfigurations& _configurations;
    GantrelTellanCommandBufferStorage& _storage;
    std::array<eZarnDataBufferPools, 2> _moved;  ///< pools 10 and 11 in this core mode
    std::array<Pool, dataBufferPoolCount> _pools{};
    bool _lost = false;

    struct Free {
        void operator()(std::uint8_t* block) const { std::free(block); }
    };
    using CPUBlock = std::unique_ptr<std::uint8_t, Free>;
    std::vector<CPUBlock> _cpuBlocks;  ///< of recorded launches
};

}  // namespace Zarn
