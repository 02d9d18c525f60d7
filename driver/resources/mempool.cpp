#include "driver/resources/mempool.h"

#include <algorithm>

#include "driver/common/log.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/buffer.h"
#include "driver/resources/sparse_heap.h"
#include "platform/tellan/tlq_resource_list.h"

namespace Zarn {
namespace {

constexpr std::uint64_t tooManyEntries = 1ull << 32;

// clang-format off
constexpr MempoolLayout imageStateLayout  {16,   true,  {24, 24, 8}, 0, 134217728};
constexpr MempoolLayout samplerStateLayout{1024, false, {8}};
constexpr MempoolLayout structureLayout   {16,   true,  {8}};
constexpr MempoolLayout tensorStateLayout {16,   true,  {256}, 8};
constexpr MempoolLayout objectLayout      {32,   true,  {8}};
// clang-format on

/// Every command buffer keeps it.
class IndexArray final : public ZarnBuffer {
public:
    IndexArray() { countApart(); }
};

}  // namespace

RangeAllocation::~RangeAllocation() {
    if (_index != 0) _pool->giveBack(_index, _count, _named);
}

Mempool::Mempool(ZarnFenworFamilyDevice& device, const MempoolLayout& layout,
                 std::atomic<std::uint32_t>& descriptorGeneration)
    : _device(device), _layout(layout), _descriptorGeneration(descriptorGeneration) {}

Mempool::~Mempool() = default;

bool Mempool::prepare() {
    std::lock_guard standstill(_shares);
    return growTo(_layout.initialCount, true);
}

// ---- Indices

RangeAllocation Mempool::allocate(std::uint32_t count, std::uint64_t named) {
    const auto index = count == 1 && named == 0 ? allocateOne() : allocateRun(count, named);
    if (index == 0) return {};
    noteUse(index + count - 1);
    return {*this, index, count, named != 0};
}

std::uint32_t Mempool::allocateOne() {
    auto& share = _shares.ofThread();
    const auto takeSpare = [&] {
        ++share.allocations;
        return share.spare[--share.spareCount];
    };
    {
        std::lock_guard lock(share.lock);
        if (share.spareCount != 0) return takeSpare();
        std::lock_guard poolLock(_shares.common);
        if (refill(share, false)) return takeSpare();
    }
    std::lock_guard standstill(_shares);
    // Another thread of the share may have given indices back before everybody stood still.
    if (share.spareCount != 0 || refill(share, true)) return takeSpare();
    // A larger pool costs less than threads that write next to each other. Only where it cannot
    // grow do they get what others have to spare.
    if (growBeyond(std::uint64_t(_capacity) + 1, true) && refill(share, true)) return takeSpare();
    gatherSpares();
    return refill(share, true) ? takeSpare() : 0;
}

std::uint32_t Mempool::allocateRun(std::uint32_t count, std::uint64_t named) {
    std::lock_guard standstill(_shares);
    gatherSpares();
    auto index = named != 0 ? takeNamed(named, count) : _free.pop(count);
    if (index == 0 && named == 0 && growBeyond(std::uint64_t(_capacity) + count, true)) {
        index = _free.pop(count);
    }
    if (index == 0) return 0;
    if (_sparse && !_sparse->mapPagesFor(index + count - 1)) {
        const auto last = index + count - 1;
        named != 0 ? removeName(index, last) : _named.release(index, last, _free);
        return 0;
    }
    ++_shares.ofThread().allocations;
    return index;
}

/// Takes indices whose entries fill whole cache lines, so that threads do not wait for each other's
/// writes. In sparse mode these have pages, or none are taken.
bool Mempool::refill(Share& share, bool mayMapPages) {
    constexpr std::uint32_t group = 8;
    const auto [first, count] = _free.popGroup(group);
    if (count == 0) return false;
    const auto last = first + count - 1;
    if (_sparse &&
        !(mayMapPages ? _sparse->mapPagesFor(last) : _sparse->entry(last, 0) != nullptr)) {
        _free.push(first, last);
        return false;
    }
    for (auto index = last; index >= first; --index) share.spare[share.spareCount++] = index;
    return true;
}

void Mempool::noteUse(std::uint32_t lastIndex) {
    auto highest = _highWaterMark.load(std::memory_order_relaxed);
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
    if (count == 1 && !_hasNames) {
        if (share.spareCount == share.spare.size()) {
            std::lock_guard poolLock(_shares.common);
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

// ---- Entries that never move

bool Mempool::enterSparseMode() {
    std::lock_guard standstill(_shares);
    if (_sparse) return true;
    auto heap =
        std::make_unique<SparseHeap>(_device, _layout.entryBytes, _layout.maximumSparseEntries);
    if (!heap->setupDeferred() || !heap->mapPagesFor(std::max(_capacity, 1u) - 1)) return false;
    copyEntriesTo(*heap);
    _arrays = {};
    _mappings = heap.get();
    _sparse = std::move(heap);
    bumpDescriptorGeneration();
    return true;
}

void Mempool::copyEntriesTo(SparseHeap& heap) const {
    for (std::uint32_t first = 0; first < _capacity; first += SparseHeap::tileEntries) {
        const auto count = std::min(_capacity - first, SparseHeap::tileEntries);
        for (unsigned i = 0; i < _arrays.size(); ++i) {
            std::memcpy(heap.entry(first, i), entry(first, i),
                        std::size_t(count) * _layout.entryBytes[i]);
        }
    }
}

void Mempool::flushMappings() {
    if (auto* heap = _mappings.load()) heap->queue().flushAndSubmitAllMappings();
}

GantrelTellanResidencySet* Mempool::residencySet() const {
    const auto* heap = _mappings.load();
    return heap ? heap->residencySet() : nullptr;
}

void Mempool::reserve(const std::uint64_t* indices, std::uint64_t count) {
    std::lock_guard standstill(_shares);
    if (_highWaterMark != 0) {
        logLine({"zarna_mempool_template", 792, "reserve"},
                "reserve() must be called before any allocation takes place");
        return;
    }
    if (count == 0) return;
    std::vector<std::uint64_t> sorted(indices, indices + count);
    std::sort(sorted.begin(), sorted.end());
    if (!growBeyond(sorted.back(), false)) return;
    // Nothing is in use, so what is free are exactly the gaps between the reserved indices.
    _free.clear();
    std::uint64_t previous = 0;
    for (const auto index : sorted) {
        pushGap(previous + 1, index);
        previous = index;
    }
    pushGap(previous + 1, _capacity);
    _highWaterMark = std::uint32_t(sorted.back());
}

// ---- What the CPU keeps beside entries

std::uint64_t Mempool::shadow(std::uint32_t index) const {
    std::lock_guard lock(_shares.common);
    std::uint64_t value = 0;
    if (index < _capacity && _layout.shadowBytes) {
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
    return owner && owner->retainIfAlive() ? Ref<platform::Object>::adopt(owner) : nullptr;
}

// ---- What others know of the pool

bool Mempool::addToResourceList(ChunkInfo* cache, TLQResourceList* resources, bool* sparse,
                                GantrelResourceList* record) {
    constexpr std::uint32_t usageDriver = 128;
    std::lock_guard lock(_shares.ofThread().lock);
    if (sparse) *sparse = _sparse != nullptr;
    bool moved = false;
    for (unsigned i = 0; i < _arrays.size() && _layout.entryBytes[i]; ++i) {
        const auto current = chunkOf(i);
        if (record && _arrays[i]) {
            GantrelResourceListAddResource(record, _arrays[i]->_res, usageDriver);
        }
        if (cache[i] == current) continue;
        cache[i] = current;
        if (_arrays[i]) TLQResourceListAddResource(resources, _arrays[i].get());
        moved = true;
    }
    return moved;
}

Mempool::ChunkInfo Mempool::chunkOf(unsigned array) const {
    if (_sparse) return {_sparse->gpuAddress(array), 0};
    if (!_arrays[array]) return {};
    const auto& record = _arrays[array]->_res;
    return {record.gpuAddress, record.info.allocation.get<GantrelAllocationLength::Length>()};
}

std::uint32_t Mempool::capacity() const {
    std::lock_guard lock(_shares.common);
    return _capacity;
}

std::uint32_t Mempool::allocationCount() const {
    std::lock_guard standstill(_shares);
    std::uint32_t count = 0;
    for (const auto& share : _shares) count += share.allocations;
    return count;
}

// ---- Growth

std::uint8_t* Mempool::entry(std::uint32_t index, unsigned array) const {
    if (index >= _capacity) return nullptr;
    if (_sparse) return _sparse->entry(index, array);
    return _arrays[array]->virtualAddress() + std::size_t(index) * _layout.entryBytes[array];
}

bool Mempool::growBeyond(std::uint64_t index, bool pushFree) {
    if (index >= tooManyEntries) return false;
    std::uint64_t capacity = std::max(_capacity, _layout.initialCount);
    while (capacity <= index) capacity *= 2;
    if (_sparse) capacity = std::min<std::uint64_t>(capacity, _layout.maximumSparseEntries);
    return growTo(capacity, pushFree);
}

/// `first`, or 0 where the pool cannot grow so far.
std::uint32_t Mempool::takeNamed(std::uint64_t first, std::uint32_t count) {
    const auto last = first + count - 1;
    if (first >= tooManyEntries || !growBeyond(last, true) || last >= _capacity) return 0;
    _named.add(std::uint32_t(first), std::uint32_t(last), _free);
    _hasNames = true;
    return std::uint32_t(first);
}

void Mempool::pushGap(std::uint64_t first, std::uint64_t end) {
    if (first < end) _free.push(std::uint32_t(first), std::uint32_t(end - 1));
}

bool Mempool::growTo(std::uint64_t capacity, bool pushFree) {
    if (capacity <= _capacity) return true;
    if (capacity >= tooManyEntries || (!_layout.growable && capacity > _layout.initialCount)) {
        return false;
    }
    const auto old = _capacity;
    if (_sparse) {
        _capacity = std::uint32_t(capacity);
    } else {
        if (!makeArrays(std::uint32_t(capacity))) return false;
        bumpDescriptorGeneration();
    }
    if (pushFree) _free.push(std::max(old, 1u), _capacity - 1);
    return true;
}

/// All or nothing: without memory the pool keeps what it has.
bool Mempool::makeArrays(std::uint32_t capacity) {
    constexpr std::uint32_t indexPoolBuffer = 3;
    std::array<Ref<ZarnBuffer>, 3> arrays;
    for (unsigned i = 0; i < arrays.size() && _layout.entryBytes[i]; ++i) {
        arrays[i] = platform::make<IndexArray>();
        const auto bytes = std::uint64_t(capacity) * _layout.entryBytes[i];
        if (!arrays[i]->initUntrackedInternalBufferWithDevice(&_device, bytes, 0,
                                                              indexPoolBuffer)) {
            return false;
        }
        if (_capacity == 0) continue;
        std::memcpy(arrays[i]->virtualAddress(), _arrays[i]->virtualAddress(),
                    std::size_t(_capacity) * _layout.entryBytes[i]);
    }
    _arrays.swap(arrays);
    _shadow.resize(std::size_t(capacity) * _layout.shadowBytes);
    _capacity = capacity;
    return true;
}

/// 0 means "never seen", so the counter skips it.
void Mempool::bumpDescriptorGeneration() {
    if (++_descriptorGeneration == 0) ++_descriptorGeneration;
}

IndexPools::IndexPools(ZarnFenworFamilyDevice& device)
    : imageStates(device, imageStateLayout, descriptorGeneration),
      samplerStates(device, samplerStateLayout, descriptorGeneration),
      accelerationStructures(device, structureLayout, descriptorGeneration),
      tensorStates(device, tensorStateLayout, descriptorGeneration),
      pipelines(device, objectLayout, descriptorGeneration),
      indirectCommandBuffers(device, objectLayout, descriptorGeneration),
      functionTables(device, objectLayout, descriptorGeneration) {}

bool IndexPools::prepare() {
    for (auto* pool : {&imageStates, &samplerStates, &accelerationStructures, &tensorStates,
                       &pipelines, &indirectCommandBuffers, &functionTables}) {
        if (!pool->prepare()) return false;
    }
    pipelines.write(0, std::uint64_t(0x1AB0300));
    indirectCommandBuffers.write(0, std::uint64_t(0x1AB0400));
    return true;
}

}  // namespace Zarn
