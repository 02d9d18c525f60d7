/*
 * Gives buffers, heaps, tensors and command blocks their GPU memory, and keeps the records around
 * it: lists of living resources, labels, residency sets, fence indices and event commands. A
 * resource either owns memory through adoptMemory() or borrows that of another through
 * shareMemory(); both end in fillRecord(), which writes the addresses. A lender has to outlive its
 * borrowers. A heap owns one block and lends runs of it as pieces; in automatic heaps, a piece
 * returns its run when it is destroyed. Residency sets collect changes and pass on the difference
 * at commit.
 */
#include "platform/gantrel/resource.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <limits>
#include <utility>

#include "driver/hardware/kernel_records.h"
#include "driver/hardware/resource_usage.h"
#include "platform/gantrel/device.h"
#include "platform/gantrel/primary_memory.h"
#include "platform/gpu/command_memory.h"
#include "platform/gpu/kernel.h"
#include "platform/runtime/thread_share.h"

using platform::make;

namespace {

/// Whether resources made with these options have a CPU address.
bool isMappedForCPU(std::uint64_t options) {
    // The option against mapping wins over the one for it. With neither, the storage mode decides:
    // modes numbered below private are mapped.
    if (options & TLQResourceOptionsNoCPUMapping) return false;
    if (options & TLQResourceOptionsMapForCPU) return true;
    return TLQResourceOptionsStorageMode(options) < TLQStorageModePrivate;
}

platform::gpu::Zone zoneOf(const GantrelResourceArgs& args) {
    return args.executable ? platform::gpu::Zone::low : platform::gpu::Zone::general;
}

}  // namespace

// ---- Resources

constinit static std::array<GantrelLivingResources, platform::threadShareCount> livingResources;
/// For the labels of all resources and heaps, which tools read at any time.
constinit static platform::ShortLock labelLock;

// Threads are spread over several lists, so that those making resources at the same time rarely
// wait for each other. Threads may still share a list, hence the lock in each.
GantrelLivingResources& GantrelLivingResources::ofThread() {
    return livingResources[platform::threadShare()];
}

void GantrelLivingResources::add(GantrelTellanResource* resource) {
    std::lock_guard lock(_lock);
    // Made on the first add, so a list that was not used yet has no vector; appendAllOf() skips
    // those.
    if (!_resources) _resources = new std::vector<GantrelTellanResource*>;
    // The index is noted before the push, when the size is still the place the resource is about
    // to get. remove() relies on it to find the resource without a search.
    resource->_livingPlace = _resources->size();
    _resources->push_back(resource);
}

// Takes constant time by moving the last resource into the gap, so the order of a list means
// nothing. Removing a from a, b, c leaves c, b, and c now has place 0. The resource has to be in
// this very list.
void GantrelLivingResources::remove(GantrelTellanResource* resource) {
    std::lock_guard lock(_lock);
    auto* const last = _resources->back();
    _resources->pop_back();
    // The last one has no gap to fill; going on would write to the place that was just popped.
    if (last == resource) return;
    (*_resources)[resource->_livingPlace] = last;
    last->_livingPlace = resource->_livingPlace;
}

void GantrelLivingResources::appendAllOf(const GantrelTellanDevice* device,
                                         std::vector<Ref<GantrelTellanResource>>& resources) {
    // One list is locked at a time, so the result is not a picture of a single moment: resources
    // may come and go in lists already visited or still ahead.
    for (auto& list : livingResources) {
        std::lock_guard lock(list._lock);
        if (!list._resources) continue;
        for (auto* const resource : *list._resources) {
            // One whose last release has begun waits for this lock in its destructor.
            if (resource->device() != device || !resource->retainIfAlive()) continue;
            // retainIfAlive() has already taken the reference, so it is adopted rather than
            // counted again.
            resources.push_back(Ref<GantrelTellanResource>::adopt(resource));
        }
    }
}

bool GantrelTellanResource::initWithDevice(GantrelTellanDevice* device, std::uint64_t options,
                                           const GantrelResourceArgs& args) {
    // The request is checked first, so a refused one allocates nothing.
    return GantrelAcceptRequest(args, args.length) &&
           adoptMemory(device, GantrelAllocate(args.length, platform::gpu::Zone::low), options);
}

GantrelTellanResource::~GantrelTellanResource() {
    // Leaves the list first, while the record is still whole: until then, appendAllOf() may read
    // the device of this resource. One that was not announced is in no list.
    if (_living) _living->remove(this);
    // The word is released with free(), so it has to come from malloc() or be null. With the Alias
    // bit set, it is left alone.
    if (!_res.lengthWord.get<GantrelResourceLength::Alias>()) std::free(_res.driverWord);
}

// Takes ownership of the memory. Null is reported here, so callers can pass on the result of an
// allocation without testing it.
bool GantrelTellanResource::adoptMemory(GantrelTellanDevice* device, Ref<GantrelMemory> memory,
                                        std::uint64_t options) {
    if (!memory) {
        TLQReportFailure(0, "GantrelTellanResource", "There is no room for it in GPU memory");
        return false;
    }
    _ownMemory = std::move(memory);
    // _memory is what the other methods use, whether it is owned or borrowed; _ownMemory is filled
    // only for an owner.
    _memory = _ownMemory.get();
    _options = options;
    fillRecord(device, 0);
    return true;
}

// For a resource without memory: fillRecord() then leaves the addresses alone, and the device and
// the trace number are still set.
void GantrelTellanResource::adoptNothing(GantrelTellanDevice* device, std::uint64_t options) {
    _options = options;
    fillRecord(device, 0);
}

// Borrows the memory of another resource without owning it, so the initializers below also note
// the lender in _keeper or a member of their own. It fails if the lender is null or has no memory.
bool GantrelTellanResource::shareMemory(GantrelTellanResource* resource, std::uint64_t offset,
                                        std::uint64_t length) {
    if (!resource || !resource->_memory) return false;
    // The offset counts from the resource, but the record needs it from the start of the memory.
    // For a resource 0x4000 into its memory, offset 0x100 becomes 0x4100.
    const auto start = resource->_res.baseAddress - resource->_memory->gpuAddress + offset;
    // Subtracting, instead of adding the length to the start, keeps a huge length from wrapping
    // around. In 0x10000 bytes, a start of 0xC000 leaves room for 0x4000. The bound is the end of
    // the whole memory.
    if (start > resource->_memory->size || length > resource->_memory->size - start) return false;
    _memory = resource->_memory;
    _options = resource->_options;
    fillRecord(resource->device(), start);
    return true;
}

// Writes what the record says about the memory. The size and resource ID are those of the whole
// memory, so all pieces of a heap have the same ID. Initializers that want another usage have to
// set it after this.
void GantrelTellanResource::fillRecord(GantrelTellanDevice* device, std::uint64_t offset) {
    _res.device = device;
    if (_memory) {
        _res.baseAddress = _memory->gpuAddress + offset;
        // Null tells that there is no CPU address, even if the memory itself has one.
        _res.virtualAddress = isMappedForCPU(_options) ? _memory->cpu + offset : nullptr;
        _res.info.allocation.set<GantrelAllocationLength::Length>(_memory->allocationSize);
        _res.info.resourceID = _memory->resourceID;
        if (_options & TLQResourceOptionsHazardTrackingModeUntracked) {
            _res.info.usage = Zarn::resourceUsageUntracked;
        }
    }
    // The trace number is the upper half and the resource ID the lower: 5 and 7 give 0x500000007.
    // Resources that share memory still differ in the upper half.
    if (device) _res.globalID = device->nextTraceObjectID() << 32 | _res.info.resourceID;
}

// From here on, other threads can find the resource through appendAllOf(), so it has to be
// finished first. The list is remembered because the last release may happen on another thread,
// whose own list would be the wrong one.
void GantrelTellanResource::announce() {
    _living = &GantrelLivingResources::ofThread();
    _living->add(this);
}

_TLQHeap* GantrelTellanResource::heap() const { return _heap; }

void GantrelTellanResource::setLabel(const std::string& label) {
    std::lock_guard lock(labelLock);
    _res.label = label;
}

// Returns a copy, because a reference would be read after the lock is gone, while setLabel() may
// be changing the string.
std::string GantrelTellanResource::copyOfLabel() const {
    std::lock_guard lock(labelLock);
    return _res.label;
}

void GantrelTellanResource::keepDevice() { _keptDevice.keep(_res.device); }

// Only remembers the state and returns the one before. KeepCurrent changes nothing, which makes it
// a way to ask.
std::uint64_t GantrelTellanResource::setPurgeableState(std::uint64_t state) {
    const auto old = _purgeableState;
    if (state != TLQPurgeableStateKeepCurrent) _purgeableState = state;
    return old;
}

void GantrelHeapBlock::setAttachedResourceInfoTraceEmitter(GantrelTellanHeap* emitter) {
    _emitter = emitter;
}

void GantrelHeapBlock::emitResourceInfoTraceEvent() {
    // The heap keeps its block, so the block refers back weakly; two strong references would keep
    // both alive for good. Once the heap is gone, nothing is emitted.
    if (const auto emitter = _emitter.lock()) emitter->emitResourceInfoTraceEvent();
}

// ---- Buffers

GantrelTellanBuffer::~GantrelTellanBuffer() = default;

// The last step of most initializers. The length is the one asked for, and the memory behind it
// may be larger.
bool GantrelTellanBuffer::finish(GantrelTellanDevice* device, Ref<GantrelMemory> memory,
                                 std::uint64_t length, std::uint64_t options) {
    if (!adoptMemory(device, std::move(memory), options)) return false;
    _length = length;
    return true;
}

// Makes the large buffer that small ones are cut from. Its length is the fixed size of primary
// memory, whatever the caller wants to put there.
bool GantrelTellanBuffer::initAsPrimary(GantrelTellanDevice* device, std::uint64_t options) {
    _primary = GantrelPrimaryMemory::make();
    if (!_primary || !adoptMemory(device, _primary->memory, options)) return false;
    _length = GantrelPrimaryMemory::size;
    return true;
}

// Works only on a buffer made by initAsPrimary(), since the others have no _primary.
Ref<GantrelMemory> GantrelTellanBuffer::ownPiece(std::uint64_t offset, std::uint64_t length) {
    return _primary->own(offset, length);
}

// The small buffer owns its piece and not the whole primary memory. It takes the options of the
// primary buffer, because both lie in the same memory and are mapped alike.
bool GantrelTellanBuffer::initWithPrimaryBuffer(GantrelTellanBuffer* primary, std::uint16_t,
                                                std::uint16_t, std::uint64_t bufferOffset,
                                                std::uint64_t length,
                                                const GantrelResourceArgs& args, std::uint64_t) {
    return GantrelAcceptMarks(args) &&
           finish(primary->device(), primary->ownPiece(bufferOffset, length), length,
                  primary->resourceOptions());
}

bool GantrelTellanBuffer::initWithDevice(GantrelTellanDevice* device, void* pointer,
                                         std::uint64_t length, std::uint64_t alignment,
                                         std::uint64_t options, std::uint64_t sysMemSize,
                                         std::uint64_t gpuAddress, std::uint64_t,
                                         const GantrelResourceArgs& args,
                                         GantrelDeallocator deallocator) {
    if (pointer && gpuAddress) return false;  // client memory goes where the arena has room
    // Only arguments that state a length can be compared with the requested one; for the others,
    // just the marks are checked.
    const bool isAccepted =
        args.length ? GantrelAcceptRequest(args, length) : GantrelAcceptMarks(args);
    if (!isAccepted) return false;
    // Client memory is taken as it is, with the deallocator that ends it. Otherwise the larger
    // size is allocated: a length of 100 with a system size of 16384 takes 16384 bytes, and the
    // buffer still says 100.
    auto memory = pointer ? GantrelAdopt(pointer, length, std::move(deallocator))
                          : GantrelAllocate(std::max(sysMemSize, length), zoneOf(args), gpuAddress,
                                            alignment);
    if (!finish(device, std::move(memory), length, options)) return false;
    // True only if the internal bit is set and the untracked bit is not. This has to follow
    // finish(), where fillRecord() may write the usage.
    if ((args.flags & (args.internal | args.untracked)) == args.internal) {
        _res.info.usage = Zarn::resourceUsageInternal;
    }
    return true;
}

bool GantrelTellanBuffer::initWithDevice(GantrelTellanDevice* device, void* pointer,
                                         std::uint64_t length, std::uint64_t options,
                                         std::uint64_t sysMemSize, std::uint64_t,
                                         const GantrelResourceArgs& args,
                                         GantrelDeallocator deallocator) {
    // An address of 0 asks for no particular place, so a client pointer is not refused by the
    // check at the top of the other initializer.
    return initWithDevice(device, pointer, length, 1, options, sysMemSize, 0, 0, args,
                          std::move(deallocator));
}

bool GantrelTellanBuffer::initWithDevice(GantrelTellanDevice* device, void*, std::uint64_t length,
                                         std::uint64_t, std::uint64_t options, std::uint64_t,
                                         std::uint64_t gpuAddress, std::uint64_t,
                                         std::uint64_t placementSparsePageSize, std::uint64_t,
                                         const GantrelResourceArgs& args, GantrelDeallocator) {
    if (gpuAddress || !GantrelAcceptMarks(args)) return false;  // so do reservations
    _sparsePageSize = placementSparsePageSize;
    // Pages are mapped whole, the last one too.
    const auto page = device->sparseTileSizeInBytesForSparsePageSize(placementSparsePageSize);
    // Rounds up without adding to the length, which could overflow. With pages of 65536 bytes, a
    // length of 100000 gives 1 + 1 pages and one of 131072 gives 2 + 0.
    const auto pages = length / page + (length % page != 0);
    // The driver writes what it keeps there itself.
    const bool isInternal = _res.lengthWord.get<GantrelResourceLength::Internal>();
    return finish(device,
                  isInternal ? GantrelReserveReadOnly(pages * page) : GantrelReserve(pages * page),
                  length, options);
}

bool GantrelTellanBuffer::initWithDevice(GantrelTellanDevice* device, Panesh* panesh, std::uint64_t,
                                         const GantrelResourceArgs& args) {
    // The buffer covers the whole surface, so its length comes from the surface memory and not
    // from the caller.
    if (!panesh || !GantrelAcceptMarks(args)) return false;
    _keeper = panesh;
    _panesh = panesh;
    _res.info.surface = panesh;
    const auto memory = GantrelSurfaceMemory(panesh);
    // The memory is copied and not moved, because its size is read in the same call and arguments
    // are evaluated in no fixed order. Null gives length 0 and fails in adoptMemory().
    return finish(device, memory, memory ? memory->size : 0, TLQResourceOptionsStorageModeShared);
}

bool GantrelTellanBuffer::initWithDevice(GantrelTellanDevice* device,
                                         const TLQ4BufferRange* addressRanges,
                                         std::uint64_t addressRangeCount, std::uint64_t length,
                                         std::uint64_t options, std::uint64_t gpuAddress,
                                         const GantrelResourceArgs& args) {
    if (gpuAddress || !GantrelAcceptMarks(args)) return false;
    auto memory = GantrelAliasRanges(addressRanges, addressRangeCount, length);
    // Caught before finish(), whose message about missing room would mislead: here, the ranges are
    // at fault.
    if (!memory) {
        TLQReportFailure(0, "newBuffer",
                         "The address ranges have to be whole pages of GPU memory, and together as "
                         "long as the buffer");
        return false;
    }
    return finish(device, std::move(memory), length, options);
}

bool GantrelTellanBuffer::initWithHeap(GantrelTellanHeap* heap, GantrelTellanResource* resource,
                                       std::uint64_t offset, std::uint64_t length, std::uint64_t) {
    // The resource already starts at the right place in the heap, so nothing is added; the offset
    // is only noted below.
    if (!shareMemory(resource, 0, length)) return false;
    _heap = heap;
    // Holding the piece holds its run of the heap: the run becomes free again when the piece is
    // destroyed.
    _keeper = resource;
    // Stored one higher, so that offset 0 differs from a zero in the record: 0x4000 is kept as
    // 0x4001. Readers have to subtract one.
    _res.heapPlacement = offset + 1;
    _length = length;
    return true;
}

Ref<GantrelTellanTexture> GantrelTellanBuffer::newTextureWithDescriptor(TLQTextureDescriptor*,
                                                                        std::uint64_t,
                                                                        std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanTensor> GantrelTellanBuffer::newTensorWithDescriptor(TLQTensorDescriptor*,
                                                                      std::uint64_t,
                                                                      Ref<TLQError>*) {
    return notSupported(__func__);
}

// ---- Heaps

bool _TLQHeap::initWithType(std::uint64_t type, std::uint64_t options) {
    _type = type;
    _options = options;
    return true;
}

void _TLQHeap::setLabel(const std::string& label) {
    std::lock_guard lock(labelLock);
    _label = label;
}

std::string _TLQHeap::label() const {
    std::lock_guard lock(labelLock);
    return _label;
}

std::uint64_t _TLQHeap::maxAvailableSizeWithAlignment(std::uint64_t) const {
    return notSupported(__func__);
}
std::uint64_t _TLQHeap::setPurgeableState(std::uint64_t) { return notSupported(__func__); }
Ref<GantrelTellanBuffer> _TLQHeap::newBufferWithLength(std::uint64_t, std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanBuffer> _TLQHeap::newBufferWithLength(std::uint64_t, std::uint64_t,
                                                       std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanBuffer> _TLQHeap::newBufferWithDescriptor(TLQBufferDescriptor*) {
    return notSupported(__func__);
}
Ref<GantrelTellanBuffer> _TLQHeap::newBufferWithDescriptor(TLQBufferDescriptor*, std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> _TLQHeap::newTextureWithDescriptor(TLQTextureDescriptor*) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> _TLQHeap::newTextureWithDescriptor(TLQTextureDescriptor*, std::uint64_t) {
    return notSupported(__func__);
}

bool GantrelTellanHeap::initWithDevice(GantrelTellanDevice* device, std::uint64_t size,
                                       std::uint64_t options, const GantrelResourceArgs& args,
                                       TLQHeapDescriptor* descriptor) {
    countApart();  // every resource in it keeps it
    // The size has to be the smallest number of whole pages that holds the unrounded size. With
    // pages of 16384, 20000 bytes need exactly 32768; 49152 is refused, because 29152 bytes would
    // be left over. The subtraction comes after the comparison, so it cannot wrap.
    const bool isWhole = GantrelAcceptRequest(args, size) && args.unroundedSize <= size &&
                         size - args.unroundedSize < args.pageSize && size % args.pageSize == 0;
    if (!isWhole) return false;
    if (!initWithType(descriptor ? descriptor->type : TLQHeapTypeAutomatic, options)) return false;
    _size = size;
    _resource = make<GantrelHeapBlock>();
    _resource->setAttachedResourceInfoTraceEmitter(this);
    if (!_resource->initWithMemory(
            device, GantrelAllocate(size, platform::gpu::Zone::general, args.pinnedAddress),
            options)) {
        // Without memory the block is of no use, so the failed heap does not keep it.
        _resource = nullptr;
        return false;
    }
    // The free list holds GPU addresses and not offsets. So 0 can mean "no room" in take(),
    // although offset 0 is a valid place in the heap.
    _free.give(_resource->gpuAddress(), size);
    // Only the block is announced here, and only now that it has its memory.
    _resource->announce();
    return true;
}

// The argument is the type that the call needs, and the message is chosen by it, not by the type
// of the heap.
bool GantrelTellanHeap::requireType(std::uint64_t type) const {
    if (_type == type) return true;
    TLQReportFailure(0, "GantrelTellanHeap",
                     type == TLQHeapTypePlacement
                         ? "Only in placement heaps, applications choose the offset of a resource"
                         : "In a placement heap, a resource needs an offset");
    return false;
}

/// A run of a heap that goes back to it; in a placement heap it belongs to nobody.
class GantrelHeapPiece final : public GantrelTellanResource {
public:
    // The offset counts from the start of the heap. The reference to the heap keeps the block and
    // its free list alive until the piece is gone.
    GantrelHeapPiece(GantrelTellanHeap* heap, std::uint64_t offset, std::uint64_t length)
        : _owner(heap), _offset(offset), _length(length) {}
    bool init() { return shareMemory(_owner->_resource.get(), _offset, _length); }

private:
    // In an automatic heap, the run goes back to the free list, even if init() failed, so a run
    // once taken is not lost. In a placement heap, runs may overlap and were not taken from the
    // list; returning them would make the same bytes free twice.
    ~GantrelHeapPiece() override {
        if (_owner->type() == TLQHeapTypePlacement) return;
        _owner->_free.give(_owner->_resource->gpuAddress() + _offset, _length);
    }

    const Ref<GantrelTellanHeap> _owner;
    const std::uint64_t _offset, _length;
};

Ref<GantrelTellanResource> GantrelTellanHeap::newSubResourceWithLength(std::uint64_t length,
                                                                       std::uint64_t alignment,
                                                                       std::uint64_t,
                                                                       std::uint64_t& offset) {
    // The address is aligned, not the offset. On failure, the caller's offset is left untouched.
    const auto address = _free.take(length, alignment);
    if (address == 0) {
        // Reports once in the life of the heap, together with newSubResourceAtOffset(), since an
        // application may go on asking a full heap.
        if (!_hasReported.test_and_set()) {
            TLQReportFailure(0, "GantrelTellanHeap",
                             "There is no room for %lu bytes: the longest free piece has %lu",
                             length, _free.longest(alignment));
        }
        return nullptr;
    }
    offset = address - _resource->gpuAddress();
    auto piece = make<GantrelHeapPiece>(this, offset, length);
    // If this fails, the piece is destroyed on return and gives back the run taken above.
    return piece->init() ? piece : nullptr;
}

Ref<GantrelTellanResource> GantrelTellanHeap::newSubResourceAtOffset(std::uint64_t offset,
                                                                     std::uint64_t length,
                                                                     std::uint64_t alignment,
                                                                     std::uint64_t) {
    // The first test keeps the subtraction from wrapping. In a heap of 65536 bytes, offset 49152
    // leaves room for 16384. An alignment of 0 asks for none and must not reach the remainder.
    if (offset > _size || length > _size - offset || (alignment && offset % alignment)) {
        if (!_hasReported.test_and_set()) {
            TLQReportFailure(0, "GantrelTellanHeap",
                             "%lu bytes with an alignment of %lu cannot lie at %lu: the heap has "
                             "%lu bytes",
                             length, alignment, offset, _size);
        }
        return nullptr;
    }
    auto piece = make<GantrelHeapPiece>(this, offset, length);
    return piece->init() ? piece : nullptr;
}

std::uint64_t GantrelTellanHeap::usedSize() const {
    // A placement heap does not follow which runs are in use, so all of it counts as used. In an
    // automatic heap, it is what the free list lacks.
    return _type == TLQHeapTypePlacement ? _size : _size - _free.total();
}

std::uint64_t GantrelTellanHeap::maxAvailableSizeWithAlignment(std::uint64_t alignment) const {
    return _free.longest(alignment);
}

std::uint64_t GantrelTellanHeap::setPurgeableState(std::uint64_t state) {
    return _resource->setPurgeableState(state);
}

// ---- Residency sets

bool GantrelTellanResidencySet::initWithDevice(GantrelTellanDevice* device,
                                               TLQResidencySetDescriptor* descriptor,
                                               const GantrelResourceArgs&) {
    _device = device;
    if (descriptor) _label = descriptor->label;
    return device != nullptr;
}

void GantrelTellanResidencySet::keepDevice() { _keptDevice.keep(_device); }

// Takes effect at the next commit(). An allocation that is already a member is not noted again.
void GantrelTellanResidencySet::addAllocation(_TLQAllocation* allocation) {
    if (!allocation) return;
    std::lock_guard lock(_lock);
    if (_members.insert(allocation).second) _changed.push_back(allocation);
}

void GantrelTellanResidencySet::removeAllocation(_TLQAllocation* allocation) {
    // Declared before the lock, so it is released after the lock, and a destructor that runs then
    // does not hold up the set.
    const Ref kept(allocation);  // the set may have the last reference
    std::lock_guard lock(_lock);
    // Something that was no member leaves no trace. The reference in _changed keeps the allocation
    // until commit() has dealt with it.
    if (_members.erase(kept)) _changed.push_back(kept);
}

void GantrelTellanResidencySet::commit() {
    Allocations changed, added, removed;  // released after the locks: deallocators may run
    // Lets one commit finish before the next begins, so the group sees them in order. _lock is
    // held only while the lists are compared; other threads can add and remove during the update
    // itself.
    std::lock_guard commit(_commitLock);
    {
        std::lock_guard lock(_lock);
        changed.swap(_changed);
        // What counts is whether the allocation is a member now, not how often it changed. Added
        // and removed again since the last commit, it is in neither set and drops out; noted
        // twice, it is inserted only once.
        for (auto& allocation : changed) {
            if (_members.contains(allocation)) {
                if (_committed.insert(allocation).second) added.push_back(std::move(allocation));
            } else if (_committed.erase(allocation)) {
                removed.push_back(std::move(allocation));
            }
        }
    }
    if (added.empty() && removed.empty()) return;
    // The plain pointers stay valid through the call because `added` and `removed` hold the
    // references. That matters for the removed ones, which may have no other.
    const auto plain = [](const Allocations& allocations) {
        std::vector<_TLQAllocation*> pointers;
        for (const auto& allocation : allocations) pointers.push_back(allocation.get());
        return pointers;
    };
    const auto more = plain(added), fewer = plain(removed);
    if (!_commitAddedAllocations(more.data(), more.size(), fewer.data(), fewer.size())) {
        TLQReportFailure(0, "-[_TLQResidencySet commit]", "the group was not updated");
    }
}

bool GantrelTellanResidencySet::_commitAddedAllocations(_TLQAllocation* const*, std::uint64_t,
                                                        _TLQAllocation* const*, std::uint64_t) {
    return notSupported(__func__);
}

// The set is described by the ID of its group, so one entry stands for all members. The group has
// to exist by now.
GantrelResourceInfo GantrelTellanResidencySet::residencyInfo() const {
    GantrelResourceInfo info;
    info.resourceID = _groupRef.group->resourceID();
    info.usage = Zarn::resourceUsageGroup;
    return info;
}

// Turns counts and pointers into spans for the group. The result is 0 in each case.
std::int32_t GantrelResourceGroupUpdateResources(const GantrelResourceGroup& group,
                                                 std::uint64_t addedCount,
                                                 const std::uint32_t* added,
                                                 std::uint64_t removedCount,
                                                 const std::uint64_t* removed) {
    group.group->update({added, addedCount}, {removed, removedCount});
    return 0;
}

// ---- Pools of blocks

bool GantrelTellanResourcePool::initWithDevice(GantrelTellanDevice* device,
                                               const GantrelResourceArgs& args,
                                               std::uint64_t options) {
    _device = device;
    _options = options;
    setResourceArgs(args);
    return device != nullptr;
}

// Returns a copy made under the lock, so the caller gets one consistent set of arguments while
// another thread replaces them.
GantrelResourceArgs GantrelTellanResourcePool::resourceArgs() const {
    std::lock_guard lock(_lock);
    return _args;
}

void GantrelTellanResourcePool::setResourceArgs(const GantrelResourceArgs& args) {
    std::lock_guard lock(_lock);
    _args = args;
    // Changed under the same lock as the arguments, so the two agree.
    _blockBytes = args.length;
}

namespace {

// Memory for commands. It is listed in the command memory for as long as the block lives, from
// initWithMemory() to the destructor.
class GantrelCommandBlock final : public GantrelTellanResource {
public:
    void initWithMemory(GantrelTellanDevice* device, Ref<GantrelMemory> memory,
                        std::uint64_t options) {
        adoptMemory(device, std::move(memory), options);
        // Adds to the usage instead of replacing it, so the untracked mark that fillRecord() may
        // have set survives.
        _res.info.usage |= Zarn::resourceUsageInternal;
        const std::uint32_t added[] = {resourceID()};
        platform::gpu::commandMemory().update(added, {});
    }

private:
    // Runs before the base class lets go of the memory, so the ID is taken off the list while it
    // still belongs to this block.
    ~GantrelCommandBlock() override {
        const std::uint64_t removed[] = {resourceID()};
        platform::gpu::commandMemory().update({}, removed);
    }
};

}  // namespace

Ref<GantrelTellanResource> GantrelTellanResourcePool::newBlock() {
    // A copy, so the lock is not held during the allocation, and the size and zone belong to the
    // same arguments.
    const auto args = resourceArgs();
    auto memory = GantrelAcceptRequest(args, args.length, std::uint16_t(args.length))
                      ? GantrelAllocate(args.length, zoneOf(args))
                      : nullptr;
    // A refused request and a failed allocation end here alike: the block is then made from
    // scratch memory, so the caller need not handle a missing block.
    if (!memory) memory = GantrelScratchMemory(args.length);
    auto block = make<GantrelCommandBlock>();
    // Asks for a CPU address even if the storage mode of the pool is private. An option against
    // mapping in the pool would still win.
    block->initWithMemory(_device, std::move(memory), _options | TLQResourceOptionsMapForCPU);
    return block;
}

// ---- Tensors and function tables

bool GantrelTellanTensor::initWithBuffer(GantrelTellanBuffer* buffer) {
    // The tensor borrows all of the buffer's memory, so it notes the buffer as the one to keep.
    // Null is refused in the next line.
    _keeper = buffer;
    return buffer && shareMemory(buffer, 0, buffer->length());
}

void GantrelTellanTensor::replaceSliceOrigin(const TLQTensorExtents&, const TLQTensorExtents&,
                                             const void*, const TLQTensorExtents&) {
    notSupported(__func__);
}
void GantrelTellanTensor::replaceSlice(const TLQTensorSlice&, const void*,
                                       const TLQTensorExtents&) {
    notSupported(__func__);
}
void GantrelTellanTensor::getBytes(void*, const TLQTensorExtents&, const TLQTensorExtents&,
                                   const TLQTensorExtents&) {
    notSupported(__func__);
}
void GantrelTellanTensor::getBytes(void*, const TLQTensorExtents&, const TLQTensorSlice&) {
    notSupported(__func__);
}

void GantrelTellanVisibleFunctionTable::setFunction(_TLQFunctionHandle*, std::uint64_t) {
    notSupported(__func__);
}
void GantrelTellanVisibleFunctionTable::setFunctions(_TLQFunctionHandle* const*, TLQRange) {
    notSupported(__func__);
}
void GantrelTellanVisibleFunctionTable::setBuffer(GantrelTellanBuffer*, std::uint64_t,
                                                  std::uint64_t) {
    notSupported(__func__);
}
void GantrelTellanVisibleFunctionTable::setBuffers(GantrelTellanBuffer* const*,
                                                   const std::uint64_t*, TLQRange) {
    notSupported(__func__);
}
void GantrelTellanVisibleFunctionTable::setVisibleFunctionTable(GantrelTellanVisibleFunctionTable*,
                                                                std::uint64_t) {
    notSupported(__func__);
}
void GantrelTellanVisibleFunctionTable::setVisibleFunctionTables(
    GantrelTellanVisibleFunctionTable* const*, TLQRange) {
    notSupported(__func__);
}
void GantrelTellanVisibleFunctionTable::setValue(std::uint32_t, std::uint64_t) {
    notSupported(__func__);
}
void GantrelTellanVisibleFunctionTable::setValue(std::uint32_t, TLQRange) {
    notSupported(__func__);
}
std::uint64_t GantrelTellanVisibleFunctionTable::bufferAddressAtIndex(std::uint64_t) const {
    return notSupported(__func__);
}

bool GantrelTellanIntersectionFunctionTable::initWithVisibleFunctionTable(
    GantrelTellanVisibleFunctionTable* table) {
    // Borrows the memory of the visible function table over its whole length, so both tables are
    // the same bytes. Null fails.
    _table = table;
    return table && shareMemory(table, 0, table->length());
}

// ---- Fences and events

std::optional<std::uint16_t> GantrelFenceIndices::take() {
    // No index below _lowestFree is free, so the search starts there and not at 0. It ends at a
    // free index or just past the last one.
    std::lock_guard lock(_lock);
    while (_lowestFree < _used.size() && _used[_lowestFree]) ++_lowestFree;
    // Indices have 16 bits: 65535 is the last, and with all 65536 in use there is none to give.
    // This is checked before the list grows.
    if (_lowestFree > std::numeric_limits<std::uint16_t>::max()) return std::nullopt;
    if (_lowestFree == _used.size()) _used.push_back(true);
    _used[_lowestFree] = true;
    // The step forward keeps the rule that nothing below is free. If 0, 1 and 2 are in use and 1
    // comes back, the next calls give 1 and then 3.
    return std::uint16_t(_lowestFree++);
}

void GantrelFenceIndices::giveBack(std::uint16_t index) {
    std::lock_guard lock(_lock);
    _used[index] = false;
    // An index below the mark pulls it down; a higher one is found later by the search.
    _lowestFree = std::min<std::size_t>(_lowestFree, index);
}

// From here on, another fence may get the same index.
GantrelTellanFence::~GantrelTellanFence() { _indices->giveBack(_fenceIndex); }

bool GantrelTellanEvent::waitUntilSignaledValue(std::uint64_t value, std::uint64_t timeoutMS) {
    constexpr std::uint64_t longest = platform::gpu::Event::noTimeout;
    // A value that has been reached or passed returns at once, even with a timeout of 0, which
    // otherwise only asks and does not wait.
    if (_event->value() >= value) return true;
    if (timeoutMS == 0) return false;
    platform::gpu::KernelQueue::leaveToOthers();
    // The timeout is limited before it is cut to 32 bits. Without that, 4294967296 milliseconds
    // would become 0, and the longest wait would be none.
    return _event->wait(value, std::uint32_t(std::min(timeoutMS, longest)));
}

// Fills the record and returns the kind of command, which the caller needs to know what the record
// means.
std::uint32_t GantrelTellanEvent::_encodeGantrelKernelWaitEventCommandArgs(
    GantrelKernelCommandSignalOrWaitEventArgs* record, std::uint64_t value, std::uint32_t timeout) {
    *record = {_event->name(), timeout, value};
    return std::uint32_t(Zarn::KernelCommand::waitEvent);
}

// Uses the same record as a wait, with a timeout of 0; only the returned command tells them apart.
std::uint32_t GantrelTellanEvent::_encodeGantrelKernelSignalEventCommandArgs(
    GantrelKernelCommandSignalOrWaitEventArgs* record, std::uint64_t value) {
    *record = {_event->name(), 0, value};
    return std::uint32_t(Zarn::KernelCommand::signalEvent);
}

// Differs from the plain signal in the returned command alone. The last argument has no place in
// the record.
std::uint32_t GantrelTellanEvent::_encodeGantrelKernelSignalEventAgentCommandArgs(
    GantrelKernelCommandSignalOrWaitEventArgs* record, std::uint64_t value, std::uint64_t) {
    *record = {_event->name(), 0, value};
    return std::uint32_t(Zarn::KernelCommand::signalEventAgents);
}

bool _GantrelTellanTLQLateEvalEvent::initWithDevice(GantrelTellanDevice* device) {
    _eventName = eventPort();
    return device != nullptr;
}
