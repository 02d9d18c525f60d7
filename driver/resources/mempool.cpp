/*
 * Hands out indices into sparse GPU arrays and gives the arrays memory as they fill. The
 * constructor takes addresses for the largest size, so growTo() only maps further tiles and
 * entries stay in place. Single unnamed indices come from the spares of the thread's share,
 * refilled from _free; runs, named ranges and growth hold all locks. Where both are taken one by
 * one, a share's lock comes before the common one. IndexPools sets up the pools over one
 * SparseHeap.
 */
#include "driver/resources/mempool.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/common/log.h"
#include "driver/resources/sparse_heap.h"

namespace Zarn {
namespace {

constexpr std::uint32_t mostObjects = 1 << 24, mostTensors = 1 << 22;

constexpr MempoolLayout imageStateLayout{134217728, {24, 24, 8}};
constexpr MempoolLayout samplerStateLayout{1024, {8}};
// The eight shadow bytes hold one pointer, as owner() reads it.
constexpr MempoolLayout tensorStateLayout{mostTensors, {256}, 8};
constexpr MempoolLayout objectLayout{mostObjects, {8}};

/// The fewest with which no array ends inside a page.
std::uint32_t entriesOfTile(const MempoolLayout& layout) {
    // For entries of 24, 24 and 8 bytes the smallest is 8. A tile then fills one page of the third
    // array and three of each of the others. This needs entry sizes that are multiples of the
    // smallest one.
    std::uint32_t smallest = SparseHeap::pageBytes;
    for (const auto bytes : layout.entryBytes) {
        if (bytes != 0) smallest = std::min(smallest, bytes);
    }
    return SparseHeap::pageBytes / smallest;
}

}  // namespace

RangeAllocation::~RangeAllocation() {
    if (_index != 0) _pool->giveBack(_index, _count, _named);
}

Mempool::Mempool(SparseHeap& memory, const MempoolLayout& layout)
    : _memory(memory), _layout(layout), _tileEntries(entriesOfTile(layout)) {
    // Rounded up because growTo() maps whole tiles, even where the maximum ends inside the last
    // one. An array with entries of 0 bytes gets no pages.
    const std::uint64_t entries = roundUp(layout.maximumEntries, _tileEntries);
    for (unsigned array = 0; array < _firstPages.size(); ++array) {
        _firstPages[array] =
            memory.addPages(entries * layout.entryBytes[array] / SparseHeap::pageBytes);
    }
}

bool Mempool::prepare() {
    std::lock_guard standstill(_shares);
    // Maps the first tile. Its index 0 is never put among the free ones, so it can mean failure
    // and hold a null entry.
    return growTo(1);
}

// ---- Indices

RangeAllocation Mempool::allocate(std::uint32_t count, std::uint64_t named) {
    const auto index = count == 1 && named == 0 ? allocateOne() : allocateRun(count, named);
    if (index == 0) return {};
    const auto last = index + count - 1;
    noteUse(last);
    // Growing comes before the wait. If the GPU knows all earlier mappings, _firstNew moves behind
    // `last` and this caller does not wait for the new tile.
    if (last >= _growsAt) growAhead(last);
    if (last >= _firstNew) _memory.waitForMapping(_lastMapping);
    return {*this, index, count, named != 0};
}

void Mempool::growAhead(std::uint32_t lastIndex) {
    std::lock_guard standstill(_shares);
    // Tested again because another thread may have grown the pool before everybody stood still.
    // After a failure the mark moves out of reach, so that not every later allocation stops all
    // threads to try again.
    if (lastIndex >= _growsAt && !growTo(std::uint64_t(_capacity) + 1)) _growsAt = ~0u;
}

std::uint32_t Mempool::allocateOne() {
    auto& share = _shares.ofThread();
    const auto takeSpare = [&] {
        ++share.allocations;
        return share.spare[--share.spareCount];
    };
    {
        // These locks must be free again before the standstill below, which takes the share's lock
        // too.
        std::lock_guard lock(share.lock);
        if (share.spareCount != 0) return takeSpare();
        std::lock_guard poolLock(_shares.common);
        if (refill(share)) return takeSpare();
    }
    std::lock_guard standstill(_shares);
    // Another thread of the share may have given indices back before everybody stood still.
    if (share.spareCount != 0 || refill(share)) return takeSpare();
    // A larger pool costs less than threads that write next to each other. Only where it cannot
    // grow do they get what others have to spare.
    if (growTo(std::uint64_t(_capacity) + 1) && refill(share)) return takeSpare();
    gatherSpares();
    return refill(share) ? takeSpare() : 0;
}

std::uint32_t Mempool::allocateRun(std::uint32_t count, std::uint64_t named) {
    std::lock_guard standstill(_shares);
    // Indices that lie in spares are missing from _free and would break up runs that are really
    // free.
    gatherSpares();
    auto index = named != 0 ? takeNamed(named, count) : _free.pop(count);
    // Only what the free tail lacks is added. With 2048 entries, of which those from 2000 on are
    // free, a run of 100 grows the pool to at least 2100 and can start at 2000.
    if (index == 0 && named == 0 && growTo(endOfUse() + count)) index = _free.pop(count);
    if (index == 0) return 0;
    ++_shares.ofThread().allocations;
    return index;
}

/// Takes indices whose entries fill whole cache lines, so that threads do not wait for each other's
/// writes.
bool Mempool::refill(Share& share) {
    constexpr std::uint32_t group = 8;
    const auto [first, count] = _free.popGroup(group);
    if (count == 0) return false;
    const auto last = first + count - 1;
    // Runs only on an empty share, so the group fits. The highest goes in first, and takeSpare()
    // then hands out the lowest. The loop ends because `first` is at least 1; with 0 the unsigned
    // index would wrap.
    for (auto index = last; index >= first; --index) share.spare[share.spareCount++] = index;
    return true;
}

void Mempool::noteUse(std::uint32_t lastIndex) {
    auto highest = _highWaterMark.load(std::memory_order_relaxed);
    // A failed exchange loads the current value into `highest`, so the loop ends as soon as
    // another thread has set a larger one. The mark never falls.
    while (highest < lastIndex && !_highWaterMark.compare_exchange_weak(highest, lastIndex)) {
    }
}

void Mempool::giveBack(std::uint32_t index, std::uint32_t count, bool named) {
    const auto last = index + count - 1;
    if (named) {
        std::lock_guard standstill(_shares);
        gatherSpares();
        return removeName(index, last);
    }
    auto& share = _shares.ofThread();
    std::lock_guard lock(share.lock);
    // While names exist, an index may also be held by name, so _named.release() has to decide what
    // becomes free. _hasNames changes only under all locks; the share's lock is enough to read it.
    if (count == 1 && !_hasNames) {
        if (share.spareCount == share.spare.size()) {
            std::lock_guard poolLock(_shares.common);
            // Of 16 spares the older 8 go back, which leaves room for the next releases without
            // the common lock.
            returnOldest(share, share.spareCount / 2);
        }
        share.spare[share.spareCount++] = index;
        return;
    }
    std::lock_guard poolLock(_shares.common);
    _named.release(index, last, _free);
}

void Mempool::removeName(std::uint32_t first, std::uint32_t last) {
    _named.remove(first, last, _free);
    // Once the last name is gone, single indices go through the spares again.
    _hasNames = !_named.isEmpty();
}

void Mempool::returnOldest(Share& share, std::uint32_t count) {
    const auto begin = share.spare.begin(), end = begin + share.spareCount;
    std::for_each(begin, begin + count, [&](std::uint32_t index) { _free.push(index, index); });
    std::copy(begin + count, end, begin);
    share.spareCount -= count;
}

void Mempool::gatherSpares() {
    for (auto& share : _shares) returnOldest(share, share.spareCount);
}

void Mempool::reserve(const std::uint64_t* indices, std::uint64_t count) {
    std::lock_guard standstill(_shares);
    if (_highWaterMark != 0) {
        logLine({"zarna_mempool_template", 792, "reserve"},
                "reserve() must be called before any allocation takes place");
        return;
    }
    // Nobody can have those that the pool never will.
    std::vector<std::uint64_t> sorted(indices, indices + count);
    std::erase_if(sorted, [this](auto index) { return index >= _layout.maximumEntries; });
    std::sort(sorted.begin(), sorted.end());
    // Free indices are not pushed here, since the list is rebuilt below. Growth comes first: if it
    // fails, the pool is as it was.
    if (sorted.empty() || !growTo(sorted.back() + 1, false)) return;
    // Nothing is in use, so what is free are exactly the gaps between the reserved indices.
    _free.clear();
    std::uint64_t previous = 0;
    for (const auto index : sorted) {
        // Reserving 3 and 5 leaves 1 to 2, 4, and 6 up to the capacity. Duplicates and index 0
        // give an empty gap, which pushGap() ignores.
        pushGap(previous + 1, index);
        previous = index;
    }
    pushGap(previous + 1, _capacity);
    // Reserved indices count as used, so a later allocate() or reserve() sees them in the mark.
    _highWaterMark = std::uint32_t(sorted.back());
}

void Mempool::letPagesSettle() { _memory.letPagesSettle(); }

void Mempool::copy(std::uint32_t from, std::uint32_t to, std::uint32_t count) {
    letPagesSettle();
    constexpr std::uint32_t most = 1024;  // nobody waits long for the lock
    // Where the target lies higher, the last entries go first; otherwise an overlap would be
    // overwritten before it is read.
    const bool isBackwards = from < to;
    while (count != 0) {
        // A piece that lies in one tile on both sides.
        const auto room = [&](std::uint32_t first) {
            // With tiles of 2048, a run of 100 from 2000 has room for 48 forwards. Backwards it
            // ends at 2099 and has room for 52.
            return isBackwards ? (first + count - 1) % _tileEntries + 1
                               : _tileEntries - first % _tileEntries;
        };
        const auto piece = std::min({most, count, room(from), room(to)});
        count -= piece;
        // `count` is already what remains, so backwards the piece is the end of the run and the
        // start stays put.
        const auto skipped = isBackwards ? count : 0;
        copyPiece(from + skipped, to + skipped, piece, isBackwards);
        if (!isBackwards) from += piece, to += piece;
    }
}

void Mempool::copyPiece(std::uint32_t from, std::uint32_t to, std::uint32_t count,
                        bool isBackwards) {
    std::lock_guard lock(_shares.ofThread().lock);
    for (unsigned array = 0; array < _layout.entryBytes.size(); ++array) {
        auto *const source = words(from, array), *const target = words(to, array);
        // Comes to 0 for an array that the layout does not have.
        const std::size_t size = std::size_t(count) * _layout.entryBytes[array] / sizeof *target;
        for (std::size_t i = 0; i < size; ++i) {
            const auto next = isBackwards ? size - 1 - i : i;
            std::atomic_ref(target[next])
                .store(std::atomic_ref(source[next]).load(std::memory_order_relaxed),
                       std::memory_order_relaxed);
        }
    }
}

// ---- What the CPU keeps beside entries

std::uint64_t Mempool::shadow(std::uint32_t index) const {
    std::lock_guard lock(_shares.common);
    std::uint64_t value = 0;
    if (index < _capacity && _layout.shadowBytes) {
        // Copies eight bytes, so a layout has either no shadow or one of at least eight.
        std::memcpy(&value, &_shadow[std::size_t(index) * _layout.shadowBytes], sizeof value);
    }
    return value;
}

void Mempool::setShadow(std::uint32_t index, std::uint64_t value) {
    std::lock_guard lock(_shares.common);
    if (index < _capacity && _layout.shadowBytes) {
        std::memcpy(&_shadow[std::size_t(index) * _layout.shadowBytes], &value, sizeof value);
    }
}

void Mempool::clearShadow(std::uint32_t index, std::uint64_t value) {
    std::lock_guard lock(_shares.common);
    if (index >= _capacity || !_layout.shadowBytes) return;
    auto* place = &_shadow[std::size_t(index) * _layout.shadowBytes];
    if (std::memcmp(place, &value, sizeof value) == 0) std::memset(place, 0, sizeof value);
}

Ref<platform::Object> Mempool::owner(std::uint32_t index) const {
    std::lock_guard lock(_shares.common);
    if (index >= _capacity || !_layout.shadowBytes) return nullptr;
    platform::Object* owner;
    std::memcpy(&owner, &_shadow[std::size_t(index) * _layout.shadowBytes], sizeof owner);
    // An owner's destructor needs the same lock to clear its shadow, so the object cannot vanish
    // between the read and the retain. adopt() takes over the count just gained.
    return owner && owner->retainIfAlive() ? Ref<platform::Object>::adopt(owner) : nullptr;
}

// ---- What others know of the pool

std::uint64_t Mempool::gpuAddress(unsigned array) const {
    return _memory.gpuAddress(_firstPages[array]);
}

std::uint32_t Mempool::capacity() const {
    std::lock_guard lock(_shares.common);
    return _capacity;
}

std::uint32_t Mempool::allocationCount() const {
    std::lock_guard standstill(_shares);
    std::uint32_t count = 0;
    // Adds up what was ever allocated, a run as one; giving back does not lower it.
    for (const auto& share : _shares) count += share.allocations;
    return count;
}

// ---- Growth

std::uint8_t* Mempool::entry(std::uint32_t index, unsigned array) const {
    if (index >= _capacity) return nullptr;
    // With tiles of 2048, index 5000 is entry 904 of tile 2. The caller's lock keeps growTo() from
    // moving _tiles meanwhile.
    return _tiles[index / _tileEntries][array] +
           std::size_t(index % _tileEntries) * _layout.entryBytes[array];
}

/// `first`, or 0 where the pool cannot grow so far.
std::uint32_t Mempool::takeNamed(std::uint64_t first, std::uint32_t count) {
    // The first test keeps the 64-bit sum from overflowing; growTo() then refuses a range that
    // passes the maximum.
    if (first >= _layout.maximumEntries || !growTo(first + count)) return 0;
    _named.add(std::uint32_t(first), std::uint32_t(first + count - 1), _free);
    _hasNames = true;
    return std::uint32_t(first);
}

void Mempool::pushGap(std::uint64_t first, std::uint64_t end) {
    if (first < end) _free.push(std::uint32_t(first), std::uint32_t(end - 1));
}

/// From there on all indices are free.
std::uint64_t Mempool::endOfUse() const {
    // With no free run, use ends at the capacity; in an empty pool it ends at 1, behind the null
    // entry.
    if (_free.runs().empty()) return std::max(_capacity, 1u);
    const auto [start, length] = *_free.runs().rbegin();
    return start + length == _capacity ? start : _capacity;
}

/// Memory for all entries before `end`, whole tiles of them. All or nothing.
bool Mempool::growTo(std::uint64_t end, bool pushFree) {
    if (end <= _capacity) return true;
    if (end > _layout.maximumEntries) return false;
    const auto firstTile = _tiles.size(), count = divideUp(end, _tileEntries) - firstTile;
    std::array<SparseHeap::PageRun, 3> runs{};
    for (unsigned array = 0; array < runs.size(); ++array) {
        const auto pages =
            std::uint64_t(_tileEntries) * _layout.entryBytes[array] / SparseHeap::pageBytes;
        runs[array] = {_firstPages[array] + firstTile * pages, count * pages};
    }
    auto* memory = _memory.mapPages(runs);
    // Nothing of the pool has changed so far, which makes it all or nothing.
    if (!memory) return false;
    // Must precede the new _lastMapping. If the GPU has not passed the old mapping, _firstNew
    // stays lower, so that those entries are still waited for.
    if (_memory.hasPassed(_lastMapping)) _firstNew = _capacity;
    _lastMapping = _memory.lastMapping();
    _tiles.resize(firstTile + count);
    for (unsigned array = 0; array < runs.size(); ++array) {
        for (std::size_t tile = firstTile; tile < _tiles.size(); ++tile) {
            // The CPU memory holds the arrays one after another: all new tiles of the first, then
            // those of the second and third.
            _tiles[tile][array] = memory;
            memory += std::size_t(_tileEntries) * _layout.entryBytes[array];
        }
    }
    const auto old = std::exchange(
        _capacity, std::min(std::uint32_t(_tiles.size()) * _tileEntries, _layout.maximumEntries));
    // With 4096 entries in tiles of 2048 the mark is 3072. With less than half a tile the unsigned
    // difference wraps, and no index reaches it.
    _growsAt = _capacity - _tileEntries / 2;
    // New shadows are zero, which owner() takes as nobody.
    _shadow.resize(std::size_t(_capacity) * _layout.shadowBytes);
    if (pushFree) _free.push(std::max(old, 1u), _capacity - 1);
    return true;
}

IndexPools::IndexPools(ZarnFenworFamilyDevice& device)
    : memory(std::make_unique<SparseHeap>(device)),
      imageStates(*memory, imageStateLayout),
      samplerStates(*memory, samplerStateLayout),
      accelerationStructures(*memory, objectLayout),
      tensorStates(*memory, tensorStateLayout),
      pipelines(*memory, objectLayout),
      indirectCommandBuffers(*memory, objectLayout),
      functionTables(*memory, objectLayout) {}

// Defined here because the header only declares SparseHeap, and the unique_ptr needs the whole
// type to delete it.
IndexPools::~IndexPools() = default;

bool IndexPools::prepare() {
    for (auto* pool : {&imageStates, &samplerStates, &accelerationStructures, &tensorStates,
                       &pipelines, &indirectCommandBuffers, &functionTables}) {
        if (!pool->prepare()) return false;
    }
    constexpr std::uint64_t nullPipeline = 0x1AB0300, nullCommands = 0x1AB0400;
    // Only after prepare(), since write() ignores an index without memory. Index 0 is never handed
    // out, so no object overwrites these.
    pipelines.write(0, nullPipeline);
    indirectCommandBuffers.write(0, nullCommands);
    return true;
}

DeviceTables IndexPools::tables() const {
    // These addresses hold while the pools grow, because they were fixed when the pools were made.
    return {.imageStates = imageStates.gpuAddress(0),
            .pixelBackEndStates = imageStates.gpuAddress(1),
            .imageExtras = imageStates.gpuAddress(2),
            .samplerStates = samplerStates.gpuAddress(),
            .pipelines = pipelines.gpuAddress(),
            .functionTables = functionTables.gpuAddress(),
            .accelerationStructures = accelerationStructures.gpuAddress(),
            .tensorStates = tensorStates.gpuAddress(),
            .indirectCommandBuffers = indirectCommandBuffers.gpuAddress()};
}

}  // namespace Zarn
