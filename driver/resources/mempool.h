/// Index pools. Shaders and command streams name samplers, textures, tensors and some whole objects
/// by small indices; the GPU finds their state words at that index of an array. A pool owns such an
/// array and hands out its indices. An entry never moves, and whatever is new is there for all work
/// that comes to it later: applications fill their tables of textures while they encode.
///
/// Threads that make and release objects side by side do not wait for each other: each group of
/// them has a lock and a few spare indices of its own. Only what concerns all entries waits for
/// everybody.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <memory>
#include <tuple>
#include <vector>

#include "driver/resources/free_intervals.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"
#include "platform/runtime/thread_share.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

class Mempool;
class SparseHeap;

/// Indices in use. They go back with this object. Index 0 means that there are none.
class RangeAllocation {
public:
    RangeAllocation() = default;
    RangeAllocation(RangeAllocation&& other) noexcept { swap(other); }
    RangeAllocation& operator=(RangeAllocation other) noexcept {
        swap(other);
        return *this;
    }
    ~RangeAllocation();

    std::uint32_t index() const { return _index; }
    std::uint32_t count() const { return _count; }
    Mempool* pool() const { return _pool; }
    explicit operator bool() const { return _index != 0; }

private:
    friend class Mempool;
    RangeAllocation(Mempool& pool, std::uint32_t index, std::uint32_t count, bool named)
        : _pool(&pool), _index(index), _count(count), _named(named) {}
    void swap(RangeAllocation& other) noexcept {
        std::swap(_pool, other._pool);
        std::swap(_index, other._index);
        std::swap(_count, other._count);
        std::swap(_named, other._named);
    }

    Mempool* _pool = nullptr;
    std::uint32_t _index = 0, _count = 0;
    bool _named = false;  ///< by the application
};

/// In what the pools differ.
struct MempoolLayout {
    std::uint32_t maximumEntries;
    std::array<std::uint32_t, 3> entryBytes;  ///< of each array; 0: there is no such array
    std::uint32_t shadowBytes = 0;            ///< beside each entry, for the CPU alone
};

class Mempool {
public:
    Mempool(SparseHeap& memory, const MempoolLayout& layout);

    /// Makes the first entries; false without memory.
    bool prepare();
    /// `count` consecutive indices, or those from `named` on, which an application may choose;
    /// nobody else gets them then, unless he names them too. Index 0 when the pool does not have
    /// them.
    RangeAllocation allocate(std::uint32_t count = 1, std::uint64_t named = 0);
    /// Takes the indices out of circulation; before any allocation only.
    void reserve(const std::uint64_t* indices, std::uint64_t count);

    /// Writes one entry of an array. Nothing happens for an index without an entry.
    template <class Entry>
    void write(std::uint32_t index, const Entry& entry, unsigned array = 0) {
        letPagesSettle();
        std::lock_guard lock(_shares.ofThread().lock);
        writeWords(index, entry, array);
    }
    /// Writes an entry of each array, from the first on.
    template <class... Entries>
    void writeAll(std::uint32_t index, const Entries&... entries) {
        letPagesSettle();
        std::lock_guard lock(_shares.ofThread().lock);
        unsigned array = 0;
        (writeWords(index, entries, array++), ...);
    }
    template <class Entry>
    Entry read(std::uint32_t index, unsigned array = 0) const {
        std::lock_guard lock(_shares.ofThread().lock);
        return readWords<Entry>(index, array);
    }
    /// An entry of each array, from the first on.
    template <class... Entries>
    std::tuple<Entries...> readAll(std::uint32_t index) const {
        std::lock_guard lock(_shares.ofThread().lock);
        std::tuple<Entries...> all;
        unsigned array = 0;
        std::apply(
            [&](Entries&... entries) { ((entries = readWords<Entries>(index, array++)), ...); },
            all);
        return all;
    }
    /// Copies entries of all arrays; both runs may share some.
    void copy(std::uint32_t from, std::uint32_t to, std::uint32_t count);
    std::uint64_t shadow(std::uint32_t index) const;
    void setShadow(std::uint32_t index, std::uint64_t value);
    /// Unless there is another value by now: whoever named the index again has set its own.
    void clearShadow(std::uint32_t index, std::uint64_t value);
    /// Of a pool whose shadows are the addresses of the entries' owners: the owner, unless it is
    /// going away. The destructor of an owner clears its shadow.
    Ref<platform::Object> owner(std::uint32_t index) const;

    /// Of an array, for as long as the device lives.
    std::uint64_t gpuAddress(unsigned array = 0) const;
    std::uint32_t capacity() const;
    /// The largest index that was ever in use.
    std::uint32_t highWaterMark() const { return _highWaterMark; }
    std::uint32_t allocationCount() const;
    std::uint32_t getMaxSparseElementCount() const { return _layout.maximumEntries; }

private:
    friend class RangeAllocation;

    /// What a group of threads has for itself. Its lock is also theirs to read where the entries
    /// are, and to write them.
    struct alignas(64) Share {
        mutable platform::Mutex lock;
        std::uint32_t allocations = 0;
        std::uint32_t spareCount = 0;
        /// Free, the next one last. Never more, so that few indices lie idle.
        std::array<std::uint32_t, 16> spare;
    };

    std::uint32_t allocateOne();
    std::uint32_t allocateRun(std::uint32_t count, std::uint64_t named);
    void noteUse(std::uint32_t lastIndex);
    void giveBack(std::uint32_t index, std::uint32_t count, bool named);

    // With the common lock held, and the share's.
    bool refill(Share& share);
    void returnOldest(Share& share, std::uint32_t count);

    // With any lock held.
    std::uint8_t* entry(std::uint32_t index, unsigned array) const;
    /// Words are read and written one by one: an application may name an index that another thread
    /// gives to something new.
    std::uint64_t* words(std::uint32_t index, unsigned array) const {
        return reinterpret_cast<std::uint64_t*>(entry(index, array));
    }
    template <class Entry>
    void writeWords(std::uint32_t index, const Entry& entry, unsigned array) {
        static_assert(sizeof entry % sizeof(std::uint64_t) == 0);
        auto* const place = words(index, array);
        for (std::size_t i = 0; place && i < sizeof entry / sizeof *place; ++i) {
            std::uint64_t word;
            std::memcpy(&word, reinterpret_cast<const std::uint8_t*>(&entry) + i * sizeof word,
                        sizeof word);
            std::atomic_ref(place[i]).store(word, std::memory_order_relaxed);
        }
    }

    template <class Entry>
    Entry readWords(std::uint32_t index, unsigned array) const {
        Entry entry{};
        auto* const place = words(index, array);
        for (std::size_t i = 0; place && i < sizeof entry / sizeof *place; ++i) {
            const auto word = std::atomic_ref(place[i]).load(std::memory_order_relaxed);
            std::memcpy(reinterpret_cast<std::uint8_t*>(&entry) + i * sizeof word, &word,
                        sizeof word);
        }
        return entry;
    }

    void growAhead(std::uint32_t lastIndex);
    void letPagesSettle();
    void copyPiece(std::uint32_t from, std::uint32_t to, std::uint32_t count, bool isBackwards);

    // With all locks held: these concern all free indices.
    void gatherSpares();
    void removeName(std::uint32_t first, std::uint32_t last);
    std::uint64_t endOfUse() const;
    bool growTo(std::uint64_t end, bool pushFree = true);
    std::uint32_t takeNamed(std::uint64_t first, std::uint32_t count);
    void pushGap(std::uint64_t first, std::uint64_t end);

    SparseHeap& _memory;
    const MempoolLayout _layout;
    const std::uint32_t _tileEntries;  ///< fill whole pages of each array
    std::array<std::uint64_t, 3> _firstPages{};

    mutable platform::ThreadShares<Share> _shares;

    // Written with all locks, read with any.
    std::vector<std::array<std::uint8_t*, 3>> _tiles;  ///< where the CPU finds their arrays
    std::uint32_t _capacity = 0;                       ///< entries with memory
    bool _hasNames = false;

    std::atomic<std::uint32_t> _highWaterMark{0};
    /// Half a tile before the last entry; behind all of them when there are not so many. When one
    /// from there on is used, the pool grows: by the time that somebody needs the next tile, the
    /// GPU has long known of it.
    std::atomic<std::uint32_t> _growsAt{0};
    /// What the GPU may not know yet: entries from the first on, until it has passed the mapping.
    std::atomic<std::uint32_t> _firstNew{0};
    std::atomic<std::uint64_t> _lastMapping{0};

    // Behind the common lock.
    std::vector<std::uint8_t> _shadow;
    FreeIntervalList _free;
    NamedIntervals _named;
};

/// Where programs find the arrays of all pools.
struct DeviceTables {
    std::uint64_t imageStates, pixelBackEndStates, imageExtras, samplerStates;
    std::uint64_t pipelines, functionTables, accelerationStructures, tensorStates;
    std::uint64_t indirectCommandBuffers;
};

/// The pools of a device.
struct IndexPools {
    explicit IndexPools(ZarnFenworFamilyDevice& device);
    ~IndexPools();

    /// Makes the first entries, and the null entries of the pools of whole objects; false without
    /// memory.
    bool prepare();
    /// Once they are prepared.
    DeviceTables tables() const;

    /// Moves with every new sampler state. The GPU keeps those that it has read until it is told of
    /// another number.
    std::atomic<std::uint32_t> samplerGeneration{0};

    const std::unique_ptr<SparseHeap> memory;  ///< of all pools

    Mempool imageStates;  ///< arrays: image state, pixel back-end state, extra word
    Mempool samplerStates;
    Mempool accelerationStructures;
    Mempool tensorStates;
    Mempool pipelines;
    Mempool indirectCommandBuffers;
    Mempool functionTables;
};

}  // namespace Zarn
