#include "driver/resources/mempool.h"

#include <algorithm>

#include "driver/common/log.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/buffer.h"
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
    if (_index != 0 && !_fixed) _pool->release(_index, _count);
}

Mempool::Mempool(ZarnFenworFamilyDevice& device, const MempoolLayout& layout,
                 std::atomic<std::uint32_t>& descriptorGeneration)
    : _device(device), _layout(layout), _descriptorGeneration(descriptorGeneration) {}

Mempool::~Mempool() = default;

void Mempool::prepare() {
    std::lock_guard lock(_lock);
    growTo(_layout.initialCount, true);
}

RangeAllocation Mempool::allocate(std::uint32_t count, std::uint32_t named) {
    std::lock_guard lock(_lock);
    auto index = named;
    if (named != 0) {
        if (!growBeyond(std::uint64_t(named) + count - 1, true)) return {};
    } else {
        index = _free.pop(count);
        if (index == 0 && growBeyond(std::uint64_t(_capacity) + count - 1, true)) {
            index = _free.pop(count);
        }
        if (index == 0) return {};
    }
    _highWaterMark = std::max(_highWaterMark, index + count - 1);
    ++_allocations;
    return {*this, index, count, named != 0};
}

void Mempool::release(std::uint32_t index, std::uint32_t count) {
    std::lock_guard lock(_lock);
    _free.push(index, index + count - 1);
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
        if (index > previous + 1) _free.push(std::uint32_t(previous + 1), std::uint32_t(index - 1));
        previous = index;
    }
    if (previous + 1 < _capacity) _free.push(std::uint32_t(previous + 1), _capacity - 1);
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

bool Mempool::addToResourceList(ChunkInfo* cache, TLQResourceList* resources, bool* sparse) {
    std::lock_guard lock(_lock);
    if (sparse) *sparse = false;
    bool moved = false;
    for (unsigned i = 0; i < _arrays.size() && _arrays[i]; ++i) {
        const auto& record = _arrays[i]->_res;
        const ChunkInfo current{record.gpuAddress,
                                record.info.allocation.get<GantrelAllocationLength::Length>()};
        if (cache[i] == current) continue;
        cache[i] = current;
        TLQResourceListAddResource(resources, _arrays[i].get());
        moved = true;
    }
    return moved;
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
    return _arrays[array]->virtualAddress() + std::size_t(index) * _layout.entryBytes[array];
}

bool Mempool::growBeyond(std::uint64_t index, bool pushFree) {
    if (index >= tooManyEntries) return false;
    std::uint64_t capacity = std::max(_capacity, _layout.initialCount);
    while (capacity <= index) capacity *= 2;
    return growTo(capacity, pushFree);
}

bool Mempool::growTo(std::uint64_t capacity, bool pushFree) {
    if (capacity <= _capacity) return true;
    if (capacity >= tooManyEntries || (!_layout.growable && capacity > _layout.initialCount)) {
        return false;
    }
    const auto old = _capacity;
    if (!makeArrays(std::uint32_t(capacity))) return false;
    if (pushFree) _free.push(std::max(old, 1u), _capacity - 1);
    bumpDescriptorGeneration();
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
