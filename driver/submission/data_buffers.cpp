/*
 * Hands out room in the pools' blocks and moves a pool to a new block when the present one is
 * full. beginCommand picks up the positions that the storage remembers, reservations move the
 * cursors of this allocator, and endCommand writes them back for the next command. What happens at
 * the end of a block depends on the use: grow simply goes on elsewhere, growTable takes the
 * command's data along, and continueStream leaves a jump behind. Recorded launches are the
 * exception, as they lie in CPU memory that the allocator owns.
 */
#include "driver/submission/data_buffers.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/hardware/compute_words.h"
#include "driver/hardware/render_words.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/resource.h"
#include "platform/runtime/log.h"
#include "platform/runtime/mutex.h"

namespace Zarn {
namespace {

using Number = eZarnDataBufferPools;

/// These always get their first block when they are first needed.
bool isOnDemand(Number number) {
    switch (number) {
        case poolRenderPatchStream:
        case poolRenderRangeStream:
        case poolDepthBias:
        case poolArguments:
        case poolVisibilityClears:
        case poolRangeRecords:
        case poolBounceBuffer:
        case poolProxyResource:
        case poolProgressMarkers:
        case poolRateMapPatches:
        case poolObjectStream:
        case poolMeshStream:
        case poolSetupStream:
        case poolComputePatchStream:
        case poolComputeRangeStream:
        case poolMeshDraws:
        case poolGeometryState:
            return true;
        default:
            return number >= poolSparseBindings;
    }
}

// The first entry stands in for poolArguments, the second for poolFragmentArguments; physical
// relies on this order.
std::array<Number, 2> movedPools(std::uint32_t coreMode) {
    switch (coreMode) {
        case 1:
            return {poolArgumentsMode1, poolFragmentArgumentsMode1};
        case 3:
            return {poolArgumentsMode3, poolFragmentArgumentsMode3};
        case 7:
            return {poolArgumentsMode7, poolFragmentArgumentsMode7};
        default:
            return {poolArguments, poolFragmentArguments};
    }
}

// Copies bytewise, so the place needs no alignment for the word, and answers the place behind it
// so that calls can be chained.
template <class Word>
std::uint8_t* put(std::uint8_t* place, Word word) {
    std::memcpy(place, &word, sizeof word);
    return place + sizeof word;
}

bool isRenderStream(Number number) {
    return number == poolRenderStream || number == poolRenderPatchStream ||
           number == poolRenderRangeStream;
}

std::uint8_t* putLink(std::uint8_t* place, std::uint64_t address) {
    return put(place, ComputeJump::to(address));
}

std::uint8_t* putSubstream(std::uint8_t* place, std::uint32_t number) {
    return put(place, SubstreamSelect{}.set<SubstreamSelect::Substream>(number));
}

}  // namespace

// The configurations are held by reference and must outlive the allocator. No pool has a block
// yet.
DataBufferAllocator::DataBufferAllocator(const DataBufferConfigurations& configurations,
                                         GantrelTellanCommandBufferStorage& storage,
                                         std::uint32_t coreMode)
    : coreMode(coreMode),
      _configurations(configurations),
      _storage(storage),
      _moved(movedPools(coreMode)) {}

DataBufferAllocator::~DataBufferAllocator() = default;

// ---- Commands

void DataBufferAllocator::beginCommand() {
    // Has to come first, because entering blocks below can only add a loss.
    _lost = false;
    for (std::uint32_t i = 0; i < _configurations.size(); ++i) {
        const auto number = Number(i);
        const auto& wanted = _configurations[i];
        if (wanted.usage == 0) continue;
        const bool waits = wanted.onDemand || isOnDemand(physical(number));
        // A pool on demand that was used before is entered again: other encoders may have moved
        // the storage's position since, and the old cursor would write over their data.
        if (!waits || poolOf(number).cursor) initializeDataBuffer(number);
    }
}

void DataBufferAllocator::endCommand() {
    for (std::uint32_t i = 0; i < _configurations.size(); ++i) {
        const auto number = Number(i);
        if (number == poolRecordedLaunches || !poolOf(number).cursor) continue;
        // Without this the next command would start at the same position and overwrite this one.
        // The position stays at the command's start until now, which getBasePointer depends on.
        _storage.blocks[physical(number)].position = poolOf(number).cursor;
    }
}

// ---- Blocks

void DataBufferAllocator::initializeDataBuffer(Number number) {
    if (number == poolRecordedLaunches) {
        if (_cpuBlocks.empty()) return growRecordedLaunches(0);
        // Starts over in the newest block. Its limit and address delta still hold, as they depend
        // on the block and not on the cursor.
        _pools[number].cursor = _cpuBlocks.back().get();
        return;
    }
    const auto& wanted = _configurations[number];
    const auto& block = _storage.blocks[physical(number)];
    // The reserves count too: with 8192 free wanted and reserves of 64 and 32, a block with 8280
    // bytes left is given up, since 8288 are needed.
    const std::size_t needed = wanted.minimumFree + wanted.linkReserve + wanted.tailReserve;
    if (!block.resource || std::size_t(block.cpuEnd - block.position) < needed) {
        takeBlock(number);
    } else {
        enterBlock(number);
    }
}

/// A link to the next block may still follow.
void DataBufferAllocator::leaveBlock(Number number) {
    const auto& wanted = _configurations[number];
    // Counts the reserves as used, since continueStream writes its jump there after the new block
    // was taken. This must happen before takeBlock, which replaces the storage's entry.
    _storage.blocks[physical(number)].position =
        poolOf(number).cursor + wanted.linkReserve + wanted.tailReserve;
}

void DataBufferAllocator::takeBlock(Number number) {
    GantrelTellanCommandBufferStorageAllocResourceAtIndex(&_storage, physical(number));
    enterBlock(number);
}

void DataBufferAllocator::enterBlock(Number number) {
    const auto& wanted = _configurations[number];
    const auto& block = _storage.blocks[physical(number)];
    // The limit stops short of the reserves, so ordinary reservations cannot use them up. The
    // delta is the distance from CPU to GPU base: with bases 0x7000 and 0x10000, a cursor of
    // 0x7040 means 0x10040.
    poolOf(number) = {block.position, block.cpuEnd - wanted.linkReserve - wanted.tailReserve,
                      block.gpuBase - reinterpret_cast<std::uintptr_t>(block.cpuBase)};
    const auto index =
        GantrelResourceListAddResource(_storage.resourceList, block.resource->_res, wanted.usage);
    // A loss sticks until the next beginCommand, even if later blocks are fine. Writing goes on
    // meanwhile, so callers need not check each reservation.
    _lost |= index == GantrelResourceList::noIndex || block.resource->resourceID() == 0;
}

void DataBufferAllocator::grow(Number number, std::size_t bytes) {
    if (number == poolRecordedLaunches) return growRecordedLaunches(bytes);
    auto& pool = poolOf(number);
    if (!pool.cursor) initializeDataBuffer(number);
    // A pool that just got its first block usually has enough room by now; one that was full goes
    // on below.
    if (std::size_t(pool.limit - pool.cursor) >= bytes) return;
    leaveBlock(number);
    takeBlock(number);
    if (std::size_t(pool.limit - pool.cursor) < bytes) {
        platform::fatal("[Zarn] Failed assertion: a data buffer is smaller than a reservation\n");
    }
}

/// The GPU names this memory by the low half of its address, so no block may cross a multiple of
/// 4 GiB. A power of two aligned to itself never does.
void DataBufferAllocator::growRecordedLaunches(std::size_t bytes) {
    const auto& wanted = _configurations[poolRecordedLaunches];
    auto& pool = _pools[poolRecordedLaunches];
    const auto* old = _cpuBlocks.empty() ? nullptr : _cpuBlocks.back().get();
    const std::size_t used = old ? std::size_t(pool.cursor - old) : 0;
    const std::size_t reserves = wanted.linkReserve + wanted.tailReserve;
    const std::size_t first =
        old ? _storage.pools[poolRecordedLaunches]->resourceArgs().length : wanted.minimumFree;
    // Doubling what is used keeps copies rare. With a first size of 32768, 20000 bytes used, 1000
    // asked for and reserves of 16, 41016 are needed and 65536 are taken.
    const auto size = nextPowerOfTwo(std::max(first, 2 * used + bytes) + reserves);

    // Older blocks stay in the list until the allocator goes, so the pointer to the old one
    // remains good for the copy even when the vector moves its entries.
    _cpuBlocks.emplace_back(static_cast<std::uint8_t*>(std::aligned_alloc(size, size)));
    auto* block = _cpuBlocks.back().get();
    if (!block) platform::fatal("[Zarn] No memory for recorded launches\n");
    if (used) std::memcpy(block, old, used);
    std::memset(block + used, 0, size - used);
    constexpr std::uint64_t lowHalf = ~0u;
    // Subtracting the high half leaves the low half as the address: a cursor at 0x7f1234000040
    // gives 0x34000040.
    pool = {block + used, block + size - reserves,
            0 - (reinterpret_cast<std::uintptr_t>(block) & ~lowHalf)};
}

// ---- Room

std::uint8_t* DataBufferAllocator::getBasePointer(Number number) {
    if (!poolOf(number).cursor) initializeDataBuffer(number);
    return _storage.blocks[physical(number)].position;
}

void DataBufferAllocator::growTable(Number number, std::size_t bytes) {
    auto& pool = poolOf(number);
    if (std::size_t(pool.limit - pool.cursor) >= bytes) return;
    // Start and length must be read before the new block is taken, as that replaces both position
    // and cursor.
    const auto* start = getBasePointer(number);
    const std::size_t used = std::size_t(pool.cursor - start);
    leaveBlock(number);
    takeBlock(number);
    if (std::size_t(pool.limit - pool.cursor) < used + bytes) {
        platform::fatal("[Zarn] Failed assertion: a table is larger than its data buffer\n");
    }
    std::memcpy(pool.cursor, start, used);
    // The new room follows the copied part and the caller still has to advance over it. Addresses
    // into the old block no longer belong to the table, so the base must be asked for again.
    pool.cursor += used;
}

std::uint64_t DataBufferAllocator::allocateSaveArea(Number number, std::size_t bytes,
                                                    std::size_t alignment) {
    // The extra alignment - 1 bytes cover what rounding down can cost.
    reserve(number, bytes + alignment - 1);
    auto& block = _storage.blocks[physical(number)];
    const auto end = block.gpuBase + std::uint64_t(block.cpuEnd - block.cpuBase);
    const auto area = roundDown(end - bytes, alignment);
    // With the end at 65520, 1000 bytes aligned to 128 start at 64512, so limit and end both fall
    // by 1008. The reserves thus move in front of the area, and later commands in this block see
    // the lower end.
    poolOf(number).limit -= end - area;
    block.cpuEnd -= end - area;
    return area;
}

// ---- Control streams

/// The blocks of this pool grow with the streams, for all command buffers of the device.
void DataBufferAllocator::enlargeBlocks(Number number) {
    static platform::Mutex lock;
    const auto length =
        2 * std::uint64_t(_storage.blocks[number].cpuEnd - _storage.blocks[number].cpuBase);
    auto& resources = *_storage.pools[number];
    // The lock covers reading and setting. Two encoders that both fill blocks of 65536 ask for
    // 131072 each; the second finds it done and changes nothing.
    std::lock_guard guard(lock);
    auto args = resources.resourceArgs();
    if (length <= args.length) return;
    resources.setResourceArgs(args.setBlockLength(length));
}

void DataBufferAllocator::continueStream(Number number, std::size_t bytes, StreamLink link) {
    auto& pool = poolOf(number);
    if (!pool.cursor) initializeDataBuffer(number);
    if (std::size_t(pool.limit - pool.cursor) >= bytes) return;
    auto* end = pool.cursor;  // the reserves leave room behind it
    // Comes before grow so that the block taken there can already have the new length.
    if (number == poolSubstreamStream) enlargeBlocks(number);
    const bool inSubstream = link.substream != StreamLink::noSubstream;
    // A substream needs room for the word that selects it again, in front of the bytes asked for.
    grow(number, bytes + (inSubstream ? sizeof(SubstreamSelect) : 0));
    if (isRenderStream(number)) {
        put(end, RenderJump::to(pool.gpuAddress()));
    } else if (link.withPointer) {
        // The CPU address stands right behind the jump, so the link reserve must have room for
        // both.
        put(putLink(end, pool.gpuAddress()), reinterpret_cast<std::uintptr_t>(pool.cursor));
    } else if (inSubstream) {
        // The link belongs to the common stream.
        putLink(putSubstream(end, 0), pool.gpuAddress());
        // Substreams are numbered from 1 here because 0 is the common stream: for substream 3 the
        // new block begins by selecting 4. The jump was written before the cursor moves, so it
        // leads to this word and not past it.
        pool.cursor = putSubstream(pool.cursor, link.substream + 1);
    } else {
        putLink(end, pool.gpuAddress());
    }
}

}  // namespace Zarn
