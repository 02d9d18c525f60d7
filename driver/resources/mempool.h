/// Index pools. Shaders and command streams name samplers, textures, tensors and some whole objects
/// by small indices; the GPU finds their state words at that index of an array that all encoders
/// share. A pool owns such an array: it hands out indices, grows the array by copying it into a
/// larger one, and tells encoders when it has moved.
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
#include <vector>

#include "driver/resources/free_intervals.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"
#include "platform/runtime/thread_share.h"

class GantrelResourceList;
class GantrelTellanResidencySet;
class TLQResourceList;
class ZarnBuffer;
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
    std::uint32_t initialCount;
    bool growable;
    std::array<std::uint32_t, 3> entryBytes;  ///< of each array; 0: there is no such array
    std::uint32_t shadowBytes = 0;            ///< beside each entry, for the CPU alone
    std::uint32_t maximumSparseEntries = 0;   ///< of the pool that can stop moving its entries
};

class Mempool {
public:
    /// `descriptorGeneration` moves with every array of every pool of the device.
    Mempool(ZarnFenworFamilyDevice& device, const MempoolLayout& layout,
            std::atomic<std::uint32_t>& descriptorGeneration);
    ~Mempool();

    /// Makes the first array; false without memory.
    bool prepare();
    /// `count` consecutive indices, or those from `named` on, which an application may choose;
    /// nobody else gets them then, unless he names them too. Index 0 when the pool does not have
    /// them.
    RangeAllocation allocate(std::uint32_t count = 1, std::uint64_t named = 0);
    /// From now on entries stay where they are, for those who keep GPU addresses of them. Only for
    /// a pool that has a sparse limit; false when there is no memory, and nothing has changed.
    bool enterSparseMode();
    /// For every commit: returns when the GPU can reach all entries that were allocated.
    void flushMappings();
    /// What the GPU needs for the entries of a pool in sparse mode; none for others.
    GantrelTellanResidencySet* residencySet() const;

    /// Takes the indices out of circulation; before any allocation only.
    void reserve(const std::uint64_t* indices, std::uint64_t count);

    /// Writes one entry of an array. Nothing happens for an index without an entry.
    template <class Entry>
    void write(std::uint32_t index, const Entry& entry, unsigned array = 0) {
        std::lock_guard lock(_shares.ofThread().lock);
        writeWords(index, entry, array);
    }
    /// Writes an entry of each array, from the first on.
    template <class... Entries>
    void writeAll(std::uint32_t index, const Entries&... entries) {
        std::lock_guard lock(_shares.ofThread().lock);
        unsigned array = 0;
        (writeWords(index, entries, array++), ...);
    }
    template <class Entry>
    Entry read(std::uint32_t index, unsigned array = 0) const {
        std::lock_guard lock(_shares.ofThread().lock);
        Entry entry{};
        auto* const place = words(index, array);
        for (std::size_t i = 0; place && i < sizeof entry / sizeof *place; ++i) {
            const auto word = std::atomic_ref(place[i]).load(std::memory_order_relaxed);
            std::memcpy(reinterpret_cast<std::uint8_t*>(&entry) + i * sizeof word, &word,
                        sizeof word);
        }
        return entry;
    }
    std::uint64_t shadow(std::uint32_t index) const;
    void setShadow(std::uint32_t index, std::uint64_t value);
    /// Unless there is another value by now: whoever named the index again has set its own.
    void clearShadow(std::uint32_t index, std::uint64_t value);
    /// Of a pool whose shadows are the addresses of the entries' owners: the owner, unless it is
    /// going away. The destructor of an owner clears its shadow.
    Ref<platform::Object> owner(std::uint32_t index) const;

    /// What an encoder has bound of one array.
    struct ChunkInfo {
        std::uint64_t gpuAddress = 0, allocationLength = 0;
        friend bool operator==(const ChunkInfo&, const ChunkInfo&) = default;
    };
    /// Brings the cache, one element for each array, up to date and keeps the arrays that moved;
    /// true when any did. `record`, if any, gets all of them: a record has to know them once.
    bool addToResourceList(ChunkInfo* cache, TLQResourceList* resources, bool* sparse = nullptr,
                           GantrelResourceList* record = nullptr);

    std::uint32_t capacity() const;
    /// The largest index that was ever in use.
    std::uint32_t highWaterMark() const { return _highWaterMark; }
    std::uint32_t allocationCount() const;
    std::uint32_t getMaxSparseElementCount() const { return _layout.maximumSparseEntries; }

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
    bool refill(Share& share, bool mayMapPages);
    void returnOldest(Share& share, std::uint32_t count);

    // With any lock held.
    ChunkInfo chunkOf(unsigned array) const;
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

    // With all locks held: these may move entries, and concern all free indices.
    void gatherSpares();
    void removeName(std::uint32_t first, std::uint32_t last);
    bool growTo(std::uint64_t capacity, bool pushFree);
    bool growBeyond(std::uint64_t index, bool pushFree);
    std::uint32_t takeNamed(std::uint64_t first, std::uint32_t count);
    void pushGap(std::uint64_t first, std::uint64_t end);
    bool makeArrays(std::uint32_t capacity);
    void copyEntriesTo(SparseHeap& heap) const;
    void bumpDescriptorGeneration();

    ZarnFenworFamilyDevice& _device;
    const MempoolLayout _layout;
    std::atomic<std::uint32_t>& _descriptorGeneration;

    mutable platform::ThreadShares<Share> _shares;

    // Written with all locks, read with any.
    std::array<Ref<ZarnBuffer>, 3> _arrays;
    std::unique_ptr<SparseHeap> _sparse;  ///< in sparse mode; then there are no arrays
    std::uint32_t _capacity = 0;
    bool _hasNames = false;

    std::atomic<SparseHeap*> _mappings{nullptr};  ///< `_sparse` for commits, which take no lock
    std::atomic<std::uint32_t> _highWaterMark{0};

    // Behind the common lock.
    std::vector<std::uint8_t> _shadow;
    FreeIntervalList _free;
    NamedIntervals _named;
};

/// The pools of a device.
struct IndexPools {
    explicit IndexPools(ZarnFenworFamilyDevice& device);

    /// Makes the first arrays, and the null entries of the pools of whole objects; false without
    /// memory.
    bool prepare();

    /// Encoders look at the pools only when this has moved.
    std::atomic<std::uint32_t> descriptorGeneration{0};
    /// Moves with every new sampler state: their array stays where it is, but the GPU has to know
    /// how far it is filled.
    std::atomic<std::uint32_t> samplerGeneration{0};

    Mempool imageStates;  ///< arrays: image state, pixel back-end state, extra word
    Mempool samplerStates;
    Mempool accelerationStructures;
    Mempool tensorStates;
    Mempool pipelines;
    Mempool indirectCommandBuffers;
    Mempool functionTables;
};

}  // namespace Zarn
