/*
 * Carves buffers, textures and acceleration structures out of ordinary heaps, and textures out of
 * sparse ones. A creator makes an empty object, lets it place itself in the heap and returns null
 * if that fails. A sparse heap owns two buffers, one with the pages and one with a ring of those
 * that are free. `initWithDevice` fills the ring, `takeBack` returns the pages that a table still
 * maps, and `usedSize` follows from what is left in the ring.
 */
#include "driver/resources/resource_heap.h"

#include <bit>

#include "driver/common/bits.h"
#include "driver/common/signpost.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/sparse_pages.h"
#include "driver/resources/acceleration_structure.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/runtime/settings.h"
#include "platform/tellan/tlq_require.h"

using platform::make;

// ---- Ordinary heaps

namespace {

/// What everything that is placed in the heap takes over of its descriptor.
std::uint64_t heapOptions(const TLQHeapDescriptor& descriptor, std::uint64_t storageMode,
                          std::uint64_t hazardTrackingMode) {
    // Built up from 0, so a caller that wants other bits of the descriptor's options must add
    // them. Any cache mode but 0 sets the same option.
    auto options = TLQResourceOptionsWithStorageMode(0, storageMode);
    options = TLQResourceOptionsWithCPUCacheMode(options, descriptor.cpuCacheMode() != 0);
    return TLQResourceOptionsWithHazardTrackingMode(options, hazardTrackingMode);
}

}  // namespace

bool ZarnFenworFamilyHeap::initWithDevice(ZarnFenworFamilyDevice* device,
                                          TLQHeapDescriptor* descriptor) {
    if (!descriptor->validateWithDevice(device)) return false;
    // A heap without a sparse page size goes by the platform's page; otherwise the device
    // translates the descriptor's choice into bytes.
    const auto pageSize =
        descriptor->sparsePageSize == TLQSparsePageSizeNone
            ? platform::pageSize
            : device->sparseTileSizeInBytesForSparsePageSize(descriptor->sparsePageSize);
    auto args = GantrelResourceArgs::forHeap(descriptor->size, std::uint32_t(pageSize));
    args.cacheMode = descriptor->cpuCacheMode() != 0 ? args.uncached : 0;
    args.pinnedAddress = descriptor->pinnedGPUAddress;

    constexpr std::uint64_t keptOption = 1 << 24;
    const bool isPrivate = descriptor->storageMode() == TLQStorageModePrivate;
    const bool alwaysTracked = device->impl()->options.get<Zarn::DeviceOptions::TrackedHeaps>();
    // Any storage mode but private becomes shared, and the device's option overrules the tracking
    // mode of the descriptor. Bit 24 is copied separately, as `heapOptions` does not look at
    // `resourceOptions`.
    const auto options =
        heapOptions(*descriptor, isPrivate ? TLQStorageModePrivate : TLQStorageModeShared,
                    alwaysTracked ? std::uint64_t(TLQHazardTrackingModeTracked)
                                  : descriptor->hazardTrackingMode()) |
        (descriptor->resourceOptions & keptOption);
    if (!GantrelTellanHeap::initWithDevice(device, args.length, options, args, descriptor)) {
        return false;
    }
    // Has to wait until the base class has succeeded, because the signpost reads `_resource`.
    emitHeapResourceInfoSignpost("Create");
    return true;
}

ZarnFenworFamilyHeap::~ZarnFenworFamilyHeap() {
    // A heap that never got a `_resource` announces nothing; the signpost would read through a
    // null pointer.
    if (_resource) emitHeapResourceInfoSignpost("Destroy");
}

Ref<GantrelTellanBuffer> ZarnFenworFamilyHeap::newBufferWithLength(std::uint64_t length,
                                                                   std::uint64_t options) {
    auto buffer = make<ZarnFenworFamilyBuffer>();
    // Without a descriptor the alignment is 1 and the pointer tag 0. If the buffer finds no place,
    // the object goes with the local reference and the caller gets null.
    return buffer->initWithHeap(this, length, 1, 0, options) ? buffer : nullptr;
}

Ref<GantrelTellanBuffer> ZarnFenworFamilyHeap::newBufferWithLength(std::uint64_t length,
                                                                   std::uint64_t options,
                                                                   std::uint64_t offset) {
    auto buffer = make<ZarnFenworFamilyBuffer>();
    return buffer->initWithHeapAtOffset(this, length, 1, 0, options, offset) ? buffer : nullptr;
}

Ref<GantrelTellanBuffer> ZarnFenworFamilyHeap::newBufferWithDescriptor(
    TLQBufferDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return nullptr;
    auto buffer = make<ZarnFenworFamilyBuffer>();
    // Length, alignment and tag are the caller's, but the options are those of the heap.
    return buffer->initWithHeap(this, descriptor->length, descriptor->alignment,
                                descriptor->pointerTag, resourceOptions())
               ? buffer
               : nullptr;
}

Ref<GantrelTellanBuffer> ZarnFenworFamilyHeap::newBufferWithDescriptor(
    TLQBufferDescriptor* descriptor, std::uint64_t offset) {
    if (!TLQRequire(descriptor)) return nullptr;
    auto buffer = make<ZarnFenworFamilyBuffer>();
    return buffer->initWithHeapAtOffset(this, descriptor->length, descriptor->alignment,
                                        descriptor->pointerTag, resourceOptions(), offset)
               ? buffer
               : nullptr;
}

Ref<GantrelTellanTexture> ZarnFenworFamilyHeap::newTextureWithDescriptor(
    TLQTextureDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return nullptr;
    auto texture = make<ZarnFenworFamilyTexture>();
    return texture->initWithHeap(this, descriptor) ? texture : nullptr;
}

Ref<GantrelTellanTexture> ZarnFenworFamilyHeap::newTextureWithDescriptor(
    TLQTextureDescriptor* descriptor, std::uint64_t offset) {
    if (!TLQRequire(descriptor)) return nullptr;
    auto texture = make<ZarnFenworFamilyTexture>();
    return texture->initWithHeapAtOffset(this, descriptor, offset) ? texture : nullptr;
}

// The public forms below all end here. A buffer is cut from the heap first and the structure is
// set up on it, as one of two classes that the device chooses between. Without an offset the heap
// finds the place itself.
Ref<GantrelTellanAccelerationStructure> ZarnFenworFamilyHeap::newAccelerationStructure(
    std::uint64_t size, std::optional<std::uint64_t> offset, std::uint64_t resourceIndex) {
    if (storageMode() != TLQStorageModePrivate) {
        TLQReportFailure(0, "newAccelerationStructure", "The heap is not private");
        return nullptr;
    }
    // Holds because `initWithDevice` accepts no other kind of device.
    auto* const owner = static_cast<ZarnFenworFamilyDevice*>(device());
    TLQBufferDescriptor place;
    place.length = size;
    // The alignment depends on the size, so the device is asked for each structure.
    place.alignment = owner->heapAccelerationStructureSizeAndAlignWithSize(size).align;
    // Asks whether an offset was given, not whether it is 0: offset 0 still means the very start
    // of the heap.
    const auto buffer =
        offset ? newBufferWithDescriptor(&place, *offset) : newBufferWithDescriptor(&place);
    if (owner->buildBVHForRIA()) {
        auto structure = make<ZarnFenworFamilyRayTracingAccelerationStructure>();
        return structure->initWithBuffer(buffer.get(), owner, resourceIndex) ? structure : nullptr;
    }
    auto structure = make<ZarnFenworFamilyRayTracingAccelerationStructureSW>();
    return structure->initWithBuffer(buffer.get(), 0, owner, resourceIndex) ? structure : nullptr;
}

Ref<GantrelTellanAccelerationStructure> ZarnFenworFamilyHeap::newAccelerationStructureWithSize(
    std::uint64_t size, std::uint64_t resourceIndex) {
    return newAccelerationStructure(size, std::nullopt, resourceIndex);
}

Ref<GantrelTellanAccelerationStructure>
ZarnFenworFamilyHeap::newAccelerationStructureWithSizeOffset(std::uint64_t size,
                                                             std::uint64_t offset,
                                                             std::uint64_t resourceIndex) {
    return newAccelerationStructure(size, offset, resourceIndex);
}

Ref<GantrelTellanAccelerationStructure>
ZarnFenworFamilyHeap::newAccelerationStructureWithDescriptor(
    TLQAccelerationStructureDescriptor* descriptor) {
    // Only the size that the device works out goes on from here, with resource index 0; the rest
    // of the descriptor has no part in the placement.
    const auto sizes = device()->accelerationStructureSizesWithDescriptor(descriptor);
    return newAccelerationStructure(sizes.accelerationStructureSize, std::nullopt, 0);
}

Ref<GantrelTellanAccelerationStructure>
ZarnFenworFamilyHeap::newAccelerationStructureWithDescriptor(
    TLQAccelerationStructureDescriptor* descriptor, std::uint64_t offset) {
    const auto sizes = device()->accelerationStructureSizesWithDescriptor(descriptor);
    return newAccelerationStructure(sizes.accelerationStructureSize, offset, 0);
}

void ZarnFenworFamilyHeap::emitHeapResourceInfoSignpost(const char* action) const {
    constexpr auto category = Zarn::SignpostCategory::TellanResourceInfo;
    // Leaves before any field is gathered, so a heap costs little while the category is off.
    if (!Zarn::signpostsEnabled(category)) return;
    Zarn::SignpostEvent(category, "Tellan Heap Resource", 7)
        .field("GlobalID", _resource->_res.globalID)
        .field("Label", label())
        .field("Size", _size)
        .field("HeapInfoPacked1", GantrelPackedTraceInfo(_resource->_res))
        .field("HeapInfoPacked2", 0)
        .field("ObjectPtr", reinterpret_cast<std::uintptr_t>(_resource.get()))
        .field("Action", action)
        .field("GPUVA", _resource->gpuAddress())
        .emit();
}

// ---- Heaps of sparse textures

bool ZarnFenworFamilySparseHeap::initWithDevice(ZarnFenworFamilyDevice* device,
                                                TLQHeapDescriptor* descriptor) {
    if (!descriptor->validateWithDevice(device)) return false;
    _device = device;
    _sparsePageSize =
        std::uint32_t(device->sparseTileSizeInBytesForSparsePageSize(descriptor->sparsePageSize));
    // Sparse pages must start at a multiple of their own size, but the buffer is only counted on
    // to start at a platform page. With sparse pages of 64 KB and platform pages of 16 KB,
    // rounding the start up can skip 48 KB, which one extra sparse page covers.
    _alignmentPadding = _sparsePageSize > platform::pageSize ? _sparsePageSize : 0;
    // Whole pages only: 100 KB with pages of 64 KB become 128 KB, or two pages.
    _size = Zarn::roundUp(descriptor->size, _sparsePageSize);

    // Keeps the shift in `makeQueue` valid: below this limit the bit width is at most 31, while
    // 1ull << 31 pages would shift a 32-bit one by 32.
    constexpr std::uint64_t tooManyPages = 1ull << 31;
    if (_size / _sparsePageSize >= tooManyPages) return false;
    const auto options =
        heapOptions(*descriptor, TLQStorageModePrivate, descriptor->hazardTrackingMode());
    // The order matters: `makeQueue` fills the ring with addresses from the buffer that
    // `makePages` creates. The first failure stops the rest.
    return initWithType(descriptor->type, options) && makePages(options) && makeQueue(options);
}

bool ZarnFenworFamilySparseHeap::makePages(std::uint64_t options) {
    _sparse_pages_buffer = make<ZarnFenworFamilyBuffer>();
    return _sparse_pages_buffer->initWithDevice(_device.get(), _alignmentPadding + _size, 1, 0,
                                                options, false, {});
}

bool ZarnFenworFamilySparseHeap::makeQueue(std::uint64_t options) {
    using Zarn::FreePageRing;
    const auto pages = std::uint32_t(_size / _sparsePageSize);
    // The next power of two above the number of pages, even if that is one itself: 3 pages give 4
    // places, 4 pages give 8.
    const auto capacity = 1u << std::bit_width(pages);  // one place always stays empty
    _sparse_queue_buffer = make<ZarnFenworFamilyBuffer>();
    // Mapped for the CPU, unlike the pages, because the ring is filled and read through
    // `contents()`.
    if (!_sparse_queue_buffer->initWithDevice(
            _device.get(), Zarn::roundUp(FreePageRing::bytes(capacity), platform::pageSize), 1, 0,
            options | TLQResourceOptionsMapForCPU, false, {})) {
        return false;
    }
    auto& ring = *static_cast<FreePageRing*>(_sparse_queue_buffer->contents());
    // Uses up the room that `_alignmentPadding` left, so the last page still ends inside the
    // buffer.
    const auto start = Zarn::roundUp(_sparse_pages_buffer->gpuAddress(), _sparsePageSize);
    for (std::uint64_t i = 0; i < pages; ++i) {
        // The ring holds addresses in units of `pageUnit`. `takeBack` divides in the same way, so
        // the two must change together.
        ring.pages[i] =
            std::uint32_t((start + i * _sparsePageSize) / Zarn::SparsePageEntry::pageUnit);
    }
    // Places behind the last page must not pass for free pages. With 5 pages and a capacity of 8
    // these are places 5, 6 and 7, and the tail becomes 5.
    std::fill(ring.pages + pages, ring.pages + capacity, FreePageRing::taken);
    ring.capacity = capacity;
    ring.tail = pages;
    return true;
}

Ref<GantrelTellanTexture> ZarnFenworFamilySparseHeap::newTextureWithDescriptor(
    TLQTextureDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return nullptr;
    auto texture = make<ZarnFenworFamilyTexture>();
    return texture->initWithSparseHeap(this, descriptor) ? texture : nullptr;
}

/// Other memory that an application gave to pages is not the heap's.
void ZarnFenworFamilySparseHeap::takeBack(std::span<const std::uint32_t> pageTable) {
    using Zarn::SparsePageEntry;
    auto& ring = *static_cast<Zarn::FreePageRing*>(_sparse_queue_buffer->contents());
    // Not rounded up as in `makeQueue`: the range tested below is the whole buffer with its
    // padding, which includes every page that was put into the ring.
    const auto start = _sparse_pages_buffer->gpuAddress();
    // `place` turns the running number into a position in the table, and the loop ends at the
    // first position outside. The table is only read, so a second call with the same one would
    // return its pages twice.
    for (std::uint64_t i = 0; SparsePageEntry::place(i) < pageTable.size(); ++i) {
        const auto entry = SparsePageEntry::fromRaw(pageTable[SparsePageEntry::place(i)]);
        const auto page = entry.get<SparsePageEntry::Page>();
        // One comparison checks both ends: for a page below `start` the unsigned difference wraps
        // to a huge number and fails as well.
        if (entry.get<SparsePageEntry::Mapped>() && page - start < _alignmentPadding + _size) {
            ring.giveBack(std::uint32_t(page / SparsePageEntry::pageUnit));
        }
    }
}

void ZarnFenworFamilySparseHeap::reportMissingPages() {
    auto& ring = *static_cast<Zarn::FreePageRing*>(_sparse_queue_buffer->contents());
    // Reads and clears in one step, so that pages counted meanwhile are kept for the next report
    // and none is reported twice.
    const auto pages = ring.missing().exchange(0);
    if (pages == 0) return;
    TLQReportFailure(0, "updateTextureMapping",
                     "The sparse heap was empty, and %u pages were not mapped", pages);
}

std::uint64_t ZarnFenworFamilySparseHeap::usedSize() const {
    const auto& ring = *static_cast<const Zarn::FreePageRing*>(_sparse_queue_buffer->contents());
    // Pages that are not in the ring count as used: a heap of 128 KB with one free page of 64 KB
    // uses 64 KB. The product needs 64 bits, as 100000 such pages exceed 4 GB.
    return _size - std::uint64_t(ring.freePages()) * _sparsePageSize;
}

std::uint64_t ZarnFenworFamilySparseHeap::currentAllocatedSize() const {
    // The padding is an internal need and is left out, as is the buffer of the ring.
    return _sparse_pages_buffer->allocatedSize() - _alignmentPadding;
}

std::uint64_t ZarnFenworFamilySparseHeap::setPurgeableState(std::uint64_t state) {
    // Applies to the pages alone. The ring keeps its state, since it still has to tell which pages
    // are free.
    return _sparse_pages_buffer->setPurgeableState(state);
}

void ZarnFenworFamilySparseHeap::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) {
    // Names both buffers, so a residency set that holds this heap counts the ring along with the
    // pages. Both must exist, so the heap has to be initialised before.
    visit(*_sparse_pages_buffer);
    visit(*_sparse_queue_buffer);
}
