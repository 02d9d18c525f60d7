/*
 * Sets up buffers from many kinds of memory: new memory, pieces of shared buffers or heaps, the
 * caller's bytes, surfaces, sparse pages and given address ranges. An init first sets its marks,
 * if it has some, then has the framework attach the memory, and hands the outcome to `finish`.
 * That fills the words of the record, emits the signpost and announces the buffer, so marks set
 * later would be missing from the "Create" signpost. Plain buffers go through `initBufferMemory`,
 * which decides between a piece and memory of their own. Textures over a buffer are made here too.
 */
#include "driver/resources/buffer.h"

#include <algorithm>
#include <bit>

#include "driver/common/bits.h"
#include "driver/common/signpost.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/device.h"
#include "platform/runtime/settings.h"
#include "platform/runtime/within.h"
#include "platform/tellan/tlq_require.h"

namespace {

// The least for pieces of shared buffers and heaps. `initBufferMemory` does not impose it on a
// buffer with memory of its own.
constexpr std::uint64_t leastAlignment = 256;

// For the framework: how it tracks and lists the memory.
constexpr std::uint64_t trackedInternal = GantrelResourceArgs::internal,
                        untrackedInternal = trackedInternal | GantrelResourceArgs::untracked,
                        passInternal = trackedInternal | 0x18000000, counterSamples = 0x2000000000,
                        placementSparse = 0x2000000000000;

GantrelResourceArgs withFlags(std::uint64_t flags) {
    GantrelResourceArgs args;
    args.flags = flags;
    return args;
}

/// Small private buffers are mapped all the same, since they share memory with each other.
std::uint64_t sharedOptions(std::uint64_t options) {
    const bool isPrivate = TLQResourceOptionsStorageMode(options) == TLQStorageModePrivate;
    return isPrivate ? options | TLQResourceOptionsMapForCPU : options;
}

bool liesInParent(const ZarnPinnedGPULocation& location, std::uint64_t length) {
    // Comes first, since the difference below would wrap for an address before the parent.
    if (location.address < location.parentAddress) return false;
    const auto offset = location.address - location.parentAddress;
    return platform::isWithin(offset, length, location.parentLength);
}

}  // namespace

// Decides between a piece of a shared buffer and memory of its own. A place in a parent always
// asks for a piece, and an address without a parent never does. With no place given, a length
// below a page does, if sharing is allowed and the alignment is no more than a page.
bool Zarn::initBufferMemory(GantrelTellanBuffer& buffer, GantrelTellanDevice* device,
                            std::uint64_t length, std::uint64_t alignment, std::uint64_t pointerTag,
                            std::uint64_t options, bool isSuballocDisabled,
                            const GantrelResourceArgs& resourceInArgs,
                            const ZarnPinnedGPULocation* pinnedGPULocation) {
    const auto rounded = roundUp(length, platform::pageSize);
    // Rounding up a length near the top of 64 bits wraps to a smaller number, which is how
    // overflow shows. An alignment of 0 means that none was asked for; others must be powers of
    // two.
    if (rounded < length || (alignment != 0 && !std::has_single_bit(alignment))) {
        TLQReportFailure(0, "newBuffer", "There is no such length or alignment");
        return false;
    }
    // Zeros stand for no wish: they make `inParent` false, and both the offset and the address
    // below 0.
    const auto location = pinnedGPULocation ? *pinnedGPULocation : ZarnPinnedGPULocation{};
    const bool inParent = location.parentAddress != 0;
    if (inParent && !liesInParent(location, length)) return false;

    const bool mayShare =
        !isSuballocDisabled && length < platform::pageSize && alignment <= platform::pageSize;
    if (inParent || (!pinnedGPULocation && mayShare)) {
        std::uint16_t heapIndex = 0, bufferIndex = 0;
        std::uint64_t offset = location.address - location.parentAddress;
        const auto primary = device->allocBufferSubDataWithLength(
            length, sharedOptions(options), std::max(alignment, leastAlignment), heapIndex,
            bufferIndex, offset, location.parentAddress, location.parentLength);
        // Without a primary the request goes on to memory of its own below, still at the pinned
        // address if there is one.
        if (primary) {
            return buffer.initWithPrimaryBuffer(primary.get(), heapIndex, bufferIndex, offset,
                                                length, resourceInArgs, pointerTag);
        }
    }
    // The options go in as given: only pieces get the CPU mapping that `sharedOptions` adds.
    return buffer.initWithDevice(device, nullptr, length, std::max<std::uint64_t>(alignment, 1),
                                 options, rounded, location.address, pointerTag, resourceInArgs,
                                 {});
}

// Copies what the framework settled into the words of the record, so it has to run after the
// memory is there. In `lengthWord` it sets only length and kind, because `markInternal` puts its
// bit into the same word earlier.
void Zarn::fillBufferWords(GantrelTellanBuffer& buffer, GantrelResourceKind kind) {
    auto& record = buffer._res;
    record.gpuAddress = record.baseAddress;
    record.cpuAddress = reinterpret_cast<std::uintptr_t>(record.virtualAddress);
    record.lengthWord.set<GantrelResourceLength::Length>(buffer.length())
        .set<GantrelResourceLength::Kind>(kind);
}

bool ZarnBuffer::initWithDevice(GantrelTellanDevice* device, std::uint64_t length,
                                std::uint64_t alignment, std::uint64_t pointerTag,
                                std::uint64_t options, bool isSuballocDisabled,
                                const GantrelResourceArgs& resourceInArgs,
                                const ZarnPinnedGPULocation* pinnedGPULocation) {
    return finish(Zarn::initBufferMemory(*this, device, length, alignment, pointerTag, options,
                                         isSuballocDisabled, resourceInArgs, pinnedGPULocation));
}

bool ZarnBuffer::initInternal(GantrelTellanDevice* device, std::uint64_t length,
                              std::uint64_t options, std::uint32_t type, std::uint64_t flags,
                              bool isSuballocDisabled) {
    // Comes before the memory, because `finish` emits the signpost, and that tells internal
    // buffers by this mark.
    markInternal(type);
    return initWithDevice(device, length, 1, 0, options, isSuballocDisabled, withFlags(flags));
}

// Leaves the mark twice: with the type in the info that is traced, and as a bit in the record,
// which picks the name of the signpost.
void ZarnBuffer::markInternal(std::uint32_t type) {
    using Info = ZarnBufferResourceInfo;
    bufferResourceInfo.set<Info::Internal>().set<Info::InternalType>(type);
    _res.lengthWord.set<GantrelResourceLength::Internal>();
}

bool ZarnBuffer::initInternalBufferWithDevice(GantrelTellanDevice* device, std::uint64_t length,
                                              std::uint64_t options, std::uint32_t type) {
    // `true` keeps even a small one out of shared buffers; the untracked kind may be a piece of
    // one.
    return initInternal(device, length, options, type, trackedInternal, true);
}

bool ZarnBuffer::initUntrackedInternalBufferWithDevice(GantrelTellanDevice* device,
                                                       std::uint64_t length, std::uint64_t options,
                                                       std::uint32_t type) {
    return initInternal(device, length, options, type, untrackedInternal, false);
}

bool ZarnBuffer::initCounterSampleBufferWithDevice(GantrelTellanDevice* device,
                                                   std::uint64_t length, std::uint64_t options) {
    // Kept out of shared buffers like tracked internal ones, but without the internal mark, so
    // signposts name it as an ordinary buffer.
    return initWithDevice(device, length, 1, 0, options, true, withFlags(counterSamples));
}

bool ZarnBuffer::initPassBufferWithDevice(GantrelTellanDevice* device, std::uint64_t length) {
    markInternal(0);
    return finish(GantrelTellanBuffer::initWithDevice(
        device, nullptr, length, 0, length, 0, GantrelResourceArgs::request(length, passInternal),
        {}));
}

bool ZarnBuffer::initWithBytes(GantrelTellanDevice* device, void* bytes, std::uint64_t length,
                               std::uint64_t alignment, std::uint64_t pointerTag,
                               std::uint64_t options, GantrelDeallocator deallocator,
                               std::uint64_t pinnedGPUAddress) {
    bufferResourceInfo.set<ZarnBufferResourceInfo::ClientMemory>();
    // The length also stands where `initBufferMemory` gives the rounded one: the caller's bytes
    // end there. The deallocator is handed on to the framework and not kept here.
    return finish(GantrelTellanBuffer::initWithDevice(device, bytes, length, alignment, options,
                                                      length, pinnedGPUAddress, pointerTag, {},
                                                      std::move(deallocator)));
}

bool ZarnBuffer::initWithPanesh(GantrelTellanDevice* device, Panesh* panesh,
                                std::uint64_t pinnedGPUAddress) {
    bufferResourceInfo.set<ZarnBufferResourceInfo::Surface>();
    // No length is given: `finish` asks the buffer for it once the surface is attached.
    return finish(GantrelTellanBuffer::initWithDevice(device, panesh, pinnedGPUAddress, {}));
}

bool ZarnBuffer::initWithPlacementSparsePageSize(GantrelTellanDevice* device, std::uint64_t length,
                                                 std::uint64_t alignment, std::uint64_t options,
                                                 std::uint64_t pointerTag,
                                                 std::uint64_t pinnedGPUAddress,
                                                 std::uint64_t placementSparsePageSize) {
    // A page that is only begun needs its residency bytes too: a length of 2.5 pages counts as 3.
    const auto page = device->sparseTileSizeInBytesForSparsePageSize(placementSparsePageSize);
    return finish(GantrelTellanBuffer::initWithDevice(
        device, nullptr, length, alignment, options, length, pinnedGPUAddress, pointerTag,
        placementSparsePageSize, Zarn::residencyBytesOfPage * Zarn::divideUp(length, page),
        withFlags(placementSparse), {}));
}

bool ZarnBuffer::initSparseInternalBufferWithDevice(GantrelTellanDevice* device,
                                                    std::uint64_t length,
                                                    std::uint64_t placementSparsePageSize,
                                                    std::uint32_t type) {
    constexpr std::uint64_t options =
        TLQResourceOptionsStorageModePrivate | TLQResourceOptionsHazardTrackingModeUntracked;
    markInternal(type);
    // The size of a sparse page is also the alignment, so that the buffer starts where a page can.
    return initWithPlacementSparsePageSize(
        device, length, device->sparseTileSizeInBytesForSparsePageSize(placementSparsePageSize),
        options, 0, 0, placementSparsePageSize);
}

bool ZarnBuffer::initWithAddressRanges(GantrelTellanDevice* device,
                                       const TLQ4BufferRange* addressRanges,
                                       std::uint64_t addressRangeCount, std::uint64_t length,
                                       std::uint64_t options, std::uint64_t pinnedGPUAddress) {
    return finish(GantrelTellanBuffer::initWithDevice(device, addressRanges, addressRangeCount,
                                                      length, options, pinnedGPUAddress, {}));
}

bool ZarnBuffer::initWithHeap(GantrelTellanHeap* heap, std::uint64_t length,
                              std::uint64_t alignment, std::uint64_t pointerTag,
                              std::uint64_t options) {
    // In such a heap the place is not the caller's to choose: the heap answers it in `offset`,
    // which starts as 0.
    if (!heap->requireType(TLQHeapTypeAutomatic)) return false;
    std::uint64_t offset = 0;
    const auto piece = heap->newSubResourceWithLength(length, std::max(alignment, leastAlignment),
                                                      options, offset);
    return place(heap, piece, offset, length, pointerTag);
}

bool ZarnBuffer::initWithHeapAtOffset(GantrelTellanHeap* heap, std::uint64_t length,
                                      std::uint64_t alignment, std::uint64_t pointerTag,
                                      std::uint64_t options, std::uint64_t offset) {
    // The counterpart for heaps in which the caller chooses: the same `offset` goes to the heap
    // and to the buffer.
    if (!heap->requireType(TLQHeapTypePlacement)) return false;
    const auto piece =
        heap->newSubResourceAtOffset(offset, length, std::max(alignment, leastAlignment), options);
    return place(heap, piece, offset, length, pointerTag);
}

bool ZarnBuffer::place(GantrelTellanHeap* heap, const Ref<GantrelTellanResource>& piece,
                       std::uint64_t offset, std::uint64_t length, std::uint64_t pointerTag) {
    bufferResourceInfo.set<ZarnBufferResourceInfo::Heap>();
    // When the heap gives no piece, the test ends here, so neither the framework nor `finish` is
    // called.
    return piece &&
           finish(GantrelTellanBuffer::initWithHeap(heap, piece.get(), offset, length, pointerTag));
}

// Each init that succeeds ends here. After a failure nothing is filled, traced or announced.
// Otherwise the words come first, since the signpost packs the record that they complete.
bool ZarnBuffer::finish(bool initialized) {
    if (!initialized) return false;
    Zarn::fillBufferWords(*this, GantrelResourceKindBuffer);
    emitBufferResourceInfoSignpost("Create");
    announce();
    return true;
}

ZarnBuffer::~ZarnBuffer() {
    // Without an address the buffer never got its memory and sent no "Create", so it sends no
    // "Destroy" either.
    if (_res.baseAddress != 0) emitBufferResourceInfoSignpost("Destroy");
}

void ZarnBuffer::emitResourceInfoTraceEvent() {
    emitBufferResourceInfoSignpost("Echo");
    GantrelTellanBuffer::emitResourceInfoTraceEvent();
}

void ZarnBuffer::emitBufferResourceInfoSignpost(const char* action) {
    constexpr auto category = Zarn::SignpostCategory::TellanResourceInfo;
    // Leaves before the label is copied, so that buffers cost little while nobody traces.
    if (!Zarn::signpostsEnabled(category)) return;
    const bool internal = _res.lengthWord.get<GantrelResourceLength::Internal>();
    Zarn::SignpostEvent(category,
                        internal ? "Zarn Internal Buffer Resource" : "Tellan Buffer Resource", 8)
        .field("GlobalID", _res.globalID)
        .field("Label", copyOfLabel())
        .field("Size", length())
        .field("BufInfoPacked1", GantrelPackedTraceInfo(_res))
        .field("BufInfoPacked2", bufferResourceInfo.raw())
        .field("ObjectPtr", reinterpret_cast<std::uintptr_t>(this))
        .field("Action", action)
        .field("GPUVA", _res.baseAddress)
        .emit();
}

Ref<GantrelTellanTexture> ZarnFenworFamilyBuffer::newTextureWithDescriptor(
    TLQTextureDescriptor* descriptor, std::uint64_t offset, std::uint64_t bytesPerRow) {
    if (!TLQRequire(descriptor)) return nullptr;
    auto texture = platform::make<ZarnFenworFamilyTexture>();
    if (!texture->initWithBuffer(this, descriptor, offset, bytesPerRow)) return nullptr;
    // Counted only once the texture exists, so failed attempts do not show. The cast relies on
    // buffers of this class belonging to a device of the same family.
    static_cast<ZarnFenworFamilyDevice*>(device())->telemetry().use(
        Zarn::TelemetryFeature::BufferTexture);
    return texture;
}
