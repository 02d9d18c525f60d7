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

}  // namespace

RangeAllocation::~RangeAllocation() {
    if (_index == 0) return;
    std::lock_guard lock(_pool->_lock);
    _pool->giveBack(_index, _count, _named);
}

Mempool::Mempool(ZarnFenworFamilyDevice& device, const MempoolLayout& layout,
                 std::atomic<std::uint32_t>& descriptorGeneration)
    : _device(device), _layout(layout), _descriptorGeneration(descriptorGeneration) {}

Mempool::~Mempool() = default;

void Mempool::prepare() {
    std::lock_guard lock(_lock);
    growTo(_layout.initialCount, true);
}

RangeAllocation Mempool::allocate(std::uint32_t count, std::uint64_t named) {
    std::lock_guard lock(_lock);
    auto index = named != 0 ? takeNamed(named, count) : _free.pop(count);
    if (index == 0 && named == 0 && growBeyond(std::uint64_t(_capacity) + count, true)) {
        index = _free.pop(count);
    }
    if (index == 0) return {};
    if (_sparse && !_sparse->mapPagesFor(index + count - 1)) {
        giveBack(index, count, named != 0);
        return {};
    }
    _highWaterMark = std::max(_highWaterMark, index + count - 1);
    ++_allocations;
    return {*this, index, count, named != 0};
}

bool Mempool::enterSparseMode() {
    std::lock_guard lock(_lock);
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

void Mempool::giveBack(std::uint32_t index, std::uint32_t count, bool named) {
    const auto last = index + count - 1;
    named ? _named.remove(index, last, _free) : _named.release(index, last, _free);
}

void Mempool::reserve(const std::uint64_t* indices, std::uint64_t count) {
    std::lock_guard lock(_lock);
    if (_allocations != 0 || _highWaterMark != 0) {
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

std::uint64_t Mempool::shadow(std::uint32_t index) const {
    std::lock_guard lock(_lock);
    std::uint64_t value = 0;
    if (index < _capacity && _layout.shadowBytes) {
        std::memcpy(&value, &_shadow[std::size_t(index) * _layout.shadowBytes], sizeof value);
    }
    return value;
}

void Mempool::setShadow(std::uint32_t index, std::uint64_t value) {
    std::lock_guard lock(_lock);
    if (index < _capacity && _layout.shadowBytes) {
        std::memcpy(&_shadow[std::size_t(index) * _layout.shadowBytes], &value, sizeof value);
    }
}

void Mempool::clearShadow(std::uint32_t index, std::uint64_t value) {
    std::lock_guard lock(_lock);
    if (index >= _capacity || !_layout.shadowBytes) return;
    auto* place = &_shadow[std::size_t(index) * _layout.shadowBytes];
    if (std::memcmp(place, &value, sizeof value) == 0) std::memset(place, 0, sizeof value);
}

Ref<platform::Object> Mempool::owner(std::uint32_t index) const {
    std::lock_guard lock(_lock);
    if (index >= _capacity || !_layout.shadowBytes) return nullptr;
    platform::Object* owner;
    std::memcpy(&owner, &_shadow[std::size_t(index) * _layout.shadowBytes], sizeof owner);
    return owner && owner->retainIfAlive() ? Ref<platform::Object>::adopt(owner) : nullptr;
}

bool Mempool::addToResourceList(ChunkInfo* cache, TLQResourceList* resources, bool* sparse,
                                GantrelResourceList* record) {
    constexpr std::uint32_t usageDriver = 128;
    std::lock_guard lock(_lock);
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
    std::lock_guard lock(_lock);
    return _capacity;
}

std::uint32_t Mempool::highWaterMark() const {
    std::lock_guard lock(_lock);
    return _highWaterMark;
}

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
        arrays[i] = platform::make<ZarnBuffer>();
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

void IndexPools::prepare() {
    for (auto* pool : {&imageStates, &samplerStates, &accelerationStructures, &tensorStates,
                       &pipelines, &indirectCommandBuffers, &functionTables}) {
        pool->prepare();
    }
    pipelines.write(0, std::uint64_t(0x1AB0300));
    indirectCommandBuffers.write(0, std::uint64_t(0x1AB0400));
}

}  // namespace Zarn
