/*
 * Base behaviour of a GPU device: it cuts small buffers out of larger primary ones, hands out
 * trace ids, events and fences, and passes most other requests to notSupported. TLQCreateDevice
 * loads a driver bundle and makes the device class named by the caller; initWithAcceleratorPort
 * then gives a device its connection and ids. Small-buffer state is split into shares, one picked
 * by the calling thread, each with its own lock. Allocation normally stays within that share,
 * while the search for a known parent address and _purgeDevice walk through all of them, locking
 * one at a time.
 */
#include "platform/gantrel/device.h"

#include <map>

#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/primary_memory.h"
#include "platform/gpu/arena.h"
#include "platform/runtime/bundle.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/recycled_memory.h"
#include "platform/runtime/thread_share.h"
#include "platform/tellan/tlq_rasterization_rate_map.h"

using platform::make;

// A null reference answers 0, which cannot be mistaken for a port, since initWithAcceleratorPort
// refuses port 0.
std::uint32_t GantrelDeviceGetConnect(const GantrelDeviceRef* deviceRef) {
    return deviceRef ? deviceRef->connection : 0;
}

// The low 32 bits hold the device's registry id, cut to 32 bits, or 0 without a device.
// traceBytes[0] starts at bit 32 and traceBytes[1] at bit 48. Registry id 5 with trace bytes 2 and
// 3 gives 0x0003000200000005.
std::uint64_t GantrelPackedTraceInfo(const GantrelResourceRecord& record) {
    const auto device = record.device ? std::uint32_t(record.device->registryID()) : 0;
    // Each value is widened to 64 bits before its shift, because shifting a 32-bit value by 32 or
    // more is undefined. traceBytes[0] has 16 bits of room before it would run into traceBytes[1].
    return device | std::uint64_t(record.traceBytes[0]) << 32 |
           std::uint64_t(record.traceBytes[1]) << 48;
}

/// Small buffers with the same options lie together, so that each answers the options it was made
/// with.
struct alignas(64) GantrelTellanDevice::ThreadShare {
    // Guards latest, byOptions and the taking of room in the listed buffers. The storages shelf is
    // used without it.
    platform::Mutex lock;
    // A bare pointer into byOptions, whose lists hold the reference. It has to be cleared before
    // buffers are erased from those lists, or it could dangle.
    GantrelTellanBuffer* latest = nullptr;  ///< where there was room the last time
    // The key is the full options value, so two requests that differ in a single bit use different
    // buffers. Each list stays in the order in which its buffers were made.
    std::map<std::uint64_t, std::vector<Ref<GantrelTellanBuffer>>> byOptions;
    // Made together with the share and never replaced, so the pointer that storageShelfOfThread
    // hands out stays good as long as the share does.
    const Ref<GantrelStorageShelf> storages = make<GantrelStorageShelf>();
};

// Without a device there is nothing to ask, and the answer is yes.
bool TLQSupportsSampleCount(const GantrelTellanDevice* device, std::uint64_t count) {
    return !device || device->supportsSampleCount(count);
}

// Two formats depend on the device: Depth24Stencil8 and number 94. Any other number is answered
// with true without asking the device, even one that names no format, so a yes does not prove that
// a format exists.
bool TLQSupportsPixelFormat(const GantrelTellanDevice* device, std::uint64_t pixelFormat) {
    constexpr std::uint64_t bgr10a2 = 94;
    if (!device) return true;
    if (pixelFormat == TLQPixelFormatDepth24Stencil8) {
        return device->isDepth24Stencil8PixelFormatSupported();
    }
    return pixelFormat != bgr10a2 || device->supportsBGR10A2();
}

// Remembers the share of the keeping thread beside the device, because release takes a share.
// letGo can then run on another thread and still name the share that was current here.
void GantrelKeptDevice::keep(GantrelTellanDevice* device) {
    _device = device;
    _share = platform::threadShare();
    device->retain();
}

// Call it once for each keep, and after it: _device is neither tested for null nor cleared here.
void GantrelKeptDevice::letGo() { _device->release(_share); }

// The caller gets a bare pointer without a reference. The shelf belongs to the thread's share in
// this device, so it must not be used after the device is gone.
GantrelStorageShelf* GantrelTellanDevice::storageShelfOfThread() const {
    return _threadShares[platform::threadShare()].storages.get();
}

// Returns no list, whatever its name suggests. It first collects references to the living
// resources of the device and then lets each emit its event; the references keep the resources
// alive until the loop is done.
void GantrelMemoryInfo::getAnnotationListAndEmitResourceInfo() {
    std::vector<Ref<GantrelTellanResource>> resources;
    GantrelLivingResources::appendAllOf(_device, resources);
    for (const auto& resource : resources) resource->emitResourceInfoTraceEvent();
}

// The pool pointers begin as dataBufferPoolCount empty entries, and setHwResourcePool later
// replaces them with as many as it is given.
GantrelTellanDevice::GantrelTellanDevice()
    : _poolPointers(Zarn::dataBufferPoolCount),
      _threadShares(new ThreadShare[platform::threadShareCount]) {
    countApart();
}

// The thread shares are members and so still exist while this body runs. The call names its class
// because the parts of a derived device are already destroyed by now, and no override could run.
GantrelTellanDevice::~GantrelTellanDevice() {
    GantrelTellanDevice::_purgeDevice();  // nobody else would
}

// Port 0 is refused before anything is set, so a failed call leaves the device as it was. The
// second argument is not used. The two ids come from the same counter and therefore differ: if
// this is the first use in the process, they are 1 and 2.
bool GantrelTellanDevice::initWithAcceleratorPort(std::uint32_t port, std::uint16_t) {
    if (port == 0) return false;
    _deviceRef = make<GantrelDeviceRef>(port);
    _memoryInfo = make<GantrelMemoryInfo>(this);
    _globalTraceObjectID = nextTraceObjectID();
    _registryID = nextTraceObjectID();
    return true;
}

// Ids are unique across threads but do not show the order in time. If one thread takes the run 1
// to 1024, the next to ask gets 1025 to 2048, and its first id may be handed out long before the
// other's 1024. What a thread leaves of its run when it ends is lost, so gaps are normal.
std::uint64_t GantrelTellanDevice::nextTraceObjectID() {
    // A thread takes them in runs, so that threads do not wait for each other at every resource.
    constexpr std::uint64_t run = 1024;
    // Starts at 1, so that 0 is not handed out as an id.
    static std::atomic<std::uint64_t> first{1};
    // Both start at 0 and are therefore equal, which makes the first call of each thread fetch a
    // run.
    thread_local std::uint64_t next = 0, end = 0;
    // fetch_add returns the value before the addition, which is the start of this thread's run.
    // With first at 1025, next becomes 1025, end becomes 2049 and first moves on to 2049. end
    // itself is not part of the run.
    if (next == end) end = (next = first.fetch_add(run)) + run;
    return next++;
}

// Keeps the same pools in the same order in two lists, which must be changed together. Both are
// replaced as a whole, so a second call does not add to the first.
void GantrelTellanDevice::setHwResourcePool(GantrelTellanResourcePool* const* pools,
                                            std::uint64_t count) {
    _pools.assign(pools, pools + count);
    _poolPointers.assign(pools, pools + count);
}

// ---- Small buffers

namespace {

/// Shares no cache line with what other threads allocate beside it.
class alignas(64) PrimaryBuffer final : public GantrelTellanBuffer {};

}  // namespace

// Tries the buffer that last had room, then the others with the same options, and makes a new one
// last. The caller gets the shared primary buffer and finds its own part at bufferOffset; both
// indices are 0. Null means that the length exceeds a whole primary buffer or that a new one could
// not be set up.
Ref<GantrelTellanBuffer> GantrelTellanDevice::allocBufferSubDataWithLength(
    std::uint64_t length, std::uint64_t options, std::uint64_t alignment, std::uint16_t& heapIndex,
    std::uint16_t& bufferIndex, std::uint64_t& bufferOffset) {
    heapIndex = bufferIndex = 0;
    // No primary buffer could hold this, so the search and a useless new buffer are avoided.
    // bufferOffset keeps the caller's value here.
    if (length > GantrelPrimaryMemory::size) return nullptr;
    auto& share = _threadShares[platform::threadShare()];
    // Needed although the share is picked by thread, since a purge or a search by parent address
    // can reach this share from any other thread.
    std::lock_guard lock(share.lock);
    // Needs the share's lock. A failed try leaves none in bufferOffset, which the next try
    // overwrites; a successful one also makes the buffer the first choice for the next request.
    const auto takeFrom = [&](GantrelTellanBuffer* buffer) {
        bufferOffset = buffer->_primary->take(length, alignment);
        if (bufferOffset == GantrelPrimaryMemory::none) return false;
        share.latest = buffer;
        return true;
    };
    // There is one latest for all options, so the options have to be compared. If the last request
    // used options 0 and this one uses 32, latest is passed over and the list for 32 is searched.
    if (share.latest && share.latest->resourceOptions() == options && takeFrom(share.latest)) {
        return share.latest;
    }
    // Options seen for the first time get an empty list here, and the loop below then has nothing
    // to try.
    auto& buffers = share.byOptions[options];
    // Goes from the oldest buffer to the newest, so room that has come free in older buffers is
    // used before a new one is made.
    for (const auto& buffer : buffers) {
        if (takeFrom(buffer.get())) return buffer;
    }
    const auto buffer = make<PrimaryBuffer>();
    // Tested before the buffer is listed, so a buffer that failed to set up is never found by
    // later requests.
    if (!buffer->initAsPrimary(this, options)) return nullptr;
    // The list takes its reference before takeFrom stores the bare pointer in latest.
    buffers.push_back(buffer);
    takeFrom(buffer.get());
    return buffer;
}

// With a parent address, bufferOffset is an input: the caller asks for that exact place in a
// buffer that already exists. The alignment and the last argument then play no part, and no new
// buffer is made. Null means that no buffer with these options starts at the address, or that the
// place could not be taken.
Ref<GantrelTellanBuffer> GantrelTellanDevice::allocBufferSubDataWithLength(
    std::uint64_t length, std::uint64_t options, std::uint64_t alignment, std::uint16_t& heapIndex,
    std::uint16_t& bufferIndex, std::uint64_t& bufferOffset, std::uint64_t parentAddress,
    std::uint64_t) {
    if (parentAddress == 0) {
        return allocBufferSubDataWithLength(length, options, alignment, heapIndex, bufferIndex,
                                            bufferOffset);
    }
    heapIndex = bufferIndex = 0;
    // The parent may have been made by another thread, so every share is searched. Each lock is
    // released before the next is taken, so two searches cannot block each other.
    for (std::size_t i = 0; i < platform::threadShareCount; ++i) {
        auto& share = _threadShares[i];
        std::lock_guard lock(share.lock);
        // The lookup adds an empty list to a share that has not met these options, so even this
        // search changes the map and needs the lock.
        for (const auto& buffer : share.byOptions[options]) {
            // The address must be the start of the buffer. For a buffer at 0x10000, a parent
            // address of 0x10100 does not match, even if it lies inside.
            if (buffer->gpuAddress() != parentAddress) continue;
            // The first match decides. If its place is taken, the search does not go on to other
            // shares. latest is left alone.
            return buffer->_primary->takeAt(bufferOffset, length) ? buffer : nullptr;
        }
    }
    return nullptr;
}

// Drops kept storages and primary buffers of which nothing is in use. Buffers still partly in use
// stay listed, with their offsets unchanged.
void GantrelTellanDevice::_purgeDevice() {
    for (std::size_t i = 0; i < platform::threadShareCount; ++i) {
        auto& share = _threadShares[i];
        // Done before the share's lock is taken, as that lock does not cover the shelf.
        share.storages->clear();
        std::lock_guard lock(share.lock);
        // It may point to a buffer erased just below. The next request simply searches the list
        // again.
        share.latest = nullptr;
        for (auto& [options, buffers] : share.byOptions) {
            // Removes the list's references; a caller that holds its own keeps the buffer alive.
            // Emptied lists remain in the map under their options.
            std::erase_if(buffers, [](const auto& buffer) { return buffer->_primary->isUnused(); });
        }
    }
    // Comes after the loop, so that memory let go there can be given back in the same purge.
    platform::gpu::arena().giveBackFreeMemory();
    platform::returnFreeMemory();
}

// Turns the code into bytes: 262144 for 256, 65536 for 64, and 16384 for everything else. An
// unknown code is thus not an error but gets the smallest size.
std::uint64_t GantrelTellanDevice::sparseTileSizeInBytesForSparsePageSize(
    std::uint64_t code) const {
    switch (code) {
        case TLQSparsePageSize256:
            return 256 << 10;
        case TLQSparsePageSize64:
            return 64 << 10;
        default:
            return 16 << 10;
    }
}

// ---- Events, fences, residency

Ref<GantrelTellanEvent> GantrelTellanDevice::newEvent() { return make<GantrelTellanEvent>(); }
// The same class, built the same way as in newEvent.
Ref<GantrelTellanEvent> GantrelTellanDevice::newSharedEvent() { return make<GantrelTellanEvent>(); }
// Each fence needs an index from a limited supply. It is given the supply along with its index.
// When none is left, the failure is reported and the caller gets null.
Ref<GantrelTellanFence> GantrelTellanDevice::newFence() {
    if (const auto index = _fenceIndices->take()) {
        return make<GantrelTellanFence>(_fenceIndices.get(), *index);
    }
    TLQReportFailure(0, __func__, "There is no index for the fence");
    return nullptr;
}

// A set that cannot be allocated and one that fails to initialise end in the same error and null.
// error may be null if the caller does not want it; on success it is cleared, so an old error does
// not linger.
Ref<GantrelTellanResidencySet> GantrelTellanDevice::newResidencySetWithDescriptor(
    TLQResidencySetDescriptor* descriptor, Ref<TLQError>* error) {
    // This class's own allocResidencySet goes to notSupported, so a usable set depends on a device
    // class that supplies its own.
    auto set = allocResidencySet();
    if (set && set->initWithDevice(this, descriptor, {})) {
        // Reached after a successful init, so a set that failed does not keep the device.
        set->keepDevice();
        if (error) *error = nullptr;
        return set;
    }
    TLQSetError(error, "Quenroth", 1, "no residency set");
    return nullptr;
}

// ---- What only the driver can make

using Error = Ref<TLQError>*;

// The same call serves all return types in this section, because its result converts to
// references, structures, numbers and flags alike. __func__ passes the bare method name, so
// overloads such as those of newBufferWithLength cannot be told apart by it.
Ref<_GantrelTellanTLQLateEvalEvent> GantrelTellanDevice::newLateEvalEvent() {
    return notSupported(__func__);
}
Ref<GantrelTellanResidencySet> GantrelTellanDevice::allocResidencySet() {
    return notSupported(__func__);
}
Ref<GantrelTellanBuffer> GantrelTellanDevice::newBufferWithLength(std::uint64_t, std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanBuffer> GantrelTellanDevice::newBufferWithLength(std::uint64_t, std::uint64_t,
                                                                  std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanBuffer> GantrelTellanDevice::newBufferWithBytes(const void*, std::uint64_t,
                                                                 std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanBuffer> GantrelTellanDevice::newBufferWithBytesNoCopy(void*, std::uint64_t,
                                                                       std::uint64_t,
                                                                       GantrelDeallocator) {
    return notSupported(__func__);
}
Ref<GantrelTellanBuffer> GantrelTellanDevice::newBufferWithPanesh(Panesh*) {
    return notSupported(__func__);
}
Ref<GantrelTellanBuffer> GantrelTellanDevice::newBufferWithDescriptor(TLQBufferDescriptor*) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanDevice::newTextureWithDescriptor(TLQTextureDescriptor*) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanDevice::newTextureWithDescriptor(TLQTextureDescriptor*,
                                                                        Panesh*, std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanDevice::newTextureWithDescriptor(TLQTextureDescriptor*,
                                                                        Panesh*, std::uint64_t,
                                                                        std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanDevice::newTextureWithBytesNoCopy(void*, std::uint64_t,
                                                                         TLQTextureDescriptor*,
                                                                         GantrelDeallocator) {
    return notSupported(__func__);
}
Ref<GantrelTellanTextureLayout> GantrelTellanDevice::newTextureLayoutWithDescriptor(
    TLQTextureDescriptor*, bool) {
    return notSupported(__func__);
}
platform::Dictionary GantrelTellanDevice::copyPaneshSharedTextureProperties(TLQTextureDescriptor*) {
    return notSupported(__func__);
}
Ref<_TLQHeap> GantrelTellanDevice::newHeapWithDescriptor(TLQHeapDescriptor*) {
    return notSupported(__func__);
}
TLQSizeAndAlign GantrelTellanDevice::heapBufferSizeAndAlignWithLength(std::uint64_t,
                                                                      std::uint64_t) {
    return notSupported(__func__);
}
TLQSizeAndAlign GantrelTellanDevice::heapTextureSizeAndAlignWithDescriptor(TLQTextureDescriptor*) {
    return notSupported(__func__);
}
TLQSize GantrelTellanDevice::tileSizeWithSparsePageSize(std::uint64_t, std::uint64_t, std::uint64_t,
                                                        std::uint64_t) {
    return notSupported(__func__);
}
TLQSize GantrelTellanDevice::sparseTileSizeWithTextureType(std::uint64_t, std::uint64_t,
                                                           std::uint64_t) {
    return notSupported(__func__);
}
TLQSize GantrelTellanDevice::sparseTileSizeWithTextureType(std::uint64_t, std::uint64_t,
                                                           std::uint64_t, std::uint64_t) {
    return notSupported(__func__);
}
std::uint64_t GantrelTellanDevice::minimumTextureBufferAlignmentForPixelFormat(std::uint64_t) {
    return notSupported(__func__);
}
Ref<_TLQSamplerState> GantrelTellanDevice::newSamplerStateWithDescriptor(TLQSamplerDescriptor*) {
    return notSupported(__func__);
}
Ref<_TLQDepthStencilState> GantrelTellanDevice::newDepthStencilStateWithDescriptor(
    TLQDepthStencilDescriptor*) {
    return notSupported(__func__);
}
Ref<_TLQTextureViewPool> GantrelTellanDevice::newTextureViewPoolWithDescriptor(
    TLQTextureViewPoolDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<_TLQRasterizationRateMap> GantrelTellanDevice::newRasterizationRateMapWithDescriptor(
    TLQRasterizationRateMapDescriptor*) {
    return notSupported(__func__);
}
Ref<GantrelTellanTensor> GantrelTellanDevice::newTensorWithDescriptor(TLQTensorDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<GantrelTellanTensor> GantrelTellanDevice::newTensorWithBuffer(GantrelTellanBuffer*,
                                                                  TLQTensorDescriptor*,
                                                                  std::uint64_t,
                                                                  const TLQTensorExtents&, Error) {
    return notSupported(__func__);
}
TLQSizeAndAlign GantrelTellanDevice::tensorSizeAndAlignWithDescriptor(TLQTensorDescriptor*) {
    return notSupported(__func__);
}
Ref<GantrelTellanTensor> GantrelTellanDevice::tlqTensorFromGpuResourceID(std::uint64_t) {
    return notSupported(__func__);
}
// Answers null without going through notSupported, unlike functionHandleWithFunction, so nothing
// here marks the call as unsupported.
Ref<_TLQFunctionHandle> GantrelTellanDevice::functionHandleWithBinaryFunction(
    _TLQ4BinaryFunction*) {
    return nullptr;
}
Ref<GantrelTellanVisibleFunctionTable> GantrelTellanDevice::newVisibleFunctionTableWithDescriptor(
    TLQVisibleFunctionTableDescriptor*) {
    return nullptr;
}
Ref<_TLQFunctionHandle> GantrelTellanDevice::functionHandleWithFunction(_TLQFunction*,
                                                                        std::uint64_t) {
    return notSupported(__func__);
}
std::uint64_t GantrelTellanDevice::resourcePatchingTypeForResourceType(std::uint64_t) {
    return notSupported(__func__);
}
// The array of indices is not read, and nothing is reserved here.
void GantrelTellanDevice::reserveResourceIndicesForResourceType(std::uint64_t, const std::uint64_t*,
                                                                std::uint64_t) {
    notSupported(__func__);
}
Ref<GantrelTellanCommandQueue> GantrelTellanDevice::newCommandQueue() {
    return notSupported(__func__);
}
Ref<GantrelTellanCommandQueue> GantrelTellanDevice::newCommandQueueWithDescriptor(
    TLQCommandQueueDescriptor*) {
    return notSupported(__func__);
}
// The missing ability is told through error as well as by the null result, so a caller can show
// the reason.
Ref<platform::Object> GantrelTellanDevice::newIOCommandQueueWithDescriptor(platform::Object*,
                                                                           Error error) {
    TLQSetError(error, "GantrelDevice", 1, "This host loads no files for the GPU");
    return nullptr;
}
Ref<GantrelTellan4CommandQueue> GantrelTellanDevice::newTLQ4CommandQueue() {
    return notSupported(__func__);
}
Ref<GantrelTellan4CommandQueue> GantrelTellanDevice::newTLQ4CommandQueueWithDescriptor(
    TLQCommandQueueDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<GantrelTellan4CommandBuffer> GantrelTellanDevice::newCommandBuffer() {
    return notSupported(__func__);
}
Ref<_TLQ4ArgumentTable> GantrelTellanDevice::newArgumentTableWithDescriptor(
    TLQ4ArgumentTableDescriptor*, Ref<TLQError>*) {
    return notSupported(__func__);
}
Ref<GantrelTellan4CommandAllocator> GantrelTellanDevice::newCommandAllocator() {
    return notSupported(__func__);
}
Ref<GantrelTellan4CommandAllocator> GantrelTellanDevice::newCommandAllocatorWithDescriptor(
    TLQ4CommandAllocatorDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<GantrelTellan4CommandAllocator> GantrelTellanDevice::newDevicePoolAliasedCommandAllocator() {
    return notSupported(__func__);
}
Ref<GantrelTellanIndirectCommandBuffer> GantrelTellanDevice::newIndirectCommandBufferWithDescriptor(
    TLQIndirectCommandBufferDescriptor*, std::uint64_t, std::uint64_t) {
    return notSupported(__func__);
}
// Null without a call to notSupported, while the variant without a maximum count does make that
// call.
Ref<GantrelTellanIndirectCommandBuffer>
GantrelTellanDevice::newIndirectCommandBufferWithDescriptorMaxCount(
    TLQIndirectCommandBufferDescriptor*, std::uint64_t, std::uint64_t) {
    return nullptr;
}
Ref<platform::Object> GantrelTellanDevice::newIndirectComputeCommandEncoderWithBuffer(
    GantrelTellanIndirectCommandBuffer*) {
    return nullptr;
}
Ref<_TLQIndirectRenderCommandEncoder>
GantrelTellanDevice::newIndirectRenderCommandEncoderWithBuffer(
    GantrelTellanIndirectCommandBuffer*) {
    return notSupported(__func__);
}
Ref<_TLQIndirectArgumentBufferLayout>
GantrelTellanDevice::newIndirectArgumentBufferLayoutWithStructType(TLQStructType*) {
    return notSupported(__func__);
}
Ref<GantrelTellanIndirectArgumentEncoder> GantrelTellanDevice::newArgumentEncoderWithLayout(
    _TLQIndirectArgumentBufferLayout*) {
    return notSupported(__func__);
}
std::vector<Ref<TLQCounterSetInternal>> GantrelTellanDevice::counterSets() {
    return notSupported(__func__);
}
bool GantrelTellanDevice::supportsCounterSampling(std::uint64_t) { return notSupported(__func__); }
platform::Dictionary GantrelTellanDevice::counterSampleBufferLimits() {
    return notSupported(__func__);
}
Ref<TLQCounterSampleBuffer> GantrelTellanDevice::newCounterSampleBufferWithDescriptor(
    TLQCounterSampleBufferDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<TLQCounterSampleBuffer> GantrelTellanDevice::newCounterSampleBufferWithLength(
    std::uint64_t, const std::string&, Error) {
    return notSupported(__func__);
}
Ref<TLQCounterHeap> GantrelTellanDevice::newCounterHeapWithDescriptor(TLQCounterHeapDescriptor*,
                                                                      Error) {
    return notSupported(__func__);
}
std::uint64_t GantrelTellanDevice::sizeOfCounterHeapEntry(std::uint64_t) {
    return notSupported(__func__);
}
std::uint64_t GantrelTellanDevice::queryTimestampFrequency() { return notSupported(__func__); }
// Neither pointer is passed on or written, so the caller's two values stay as they were.
void GantrelTellanDevice::sampleTimestamps(std::uint64_t*, std::uint64_t*) {
    notSupported(__func__);
}
bool GantrelTellanDevice::mapShaderSampleBufferWithBuffer(GantrelTellanBuffer*, std::uint64_t,
                                                          std::uint64_t) {
    return notSupported(__func__);
}
void GantrelTellanDevice::unmapShaderSampleBuffer() { notSupported(__func__); }
bool GantrelTellanDevice::isShaderSampleBufferMapped() { return notSupported(__func__); }
Ref<TLQResourceGroup> GantrelTellanDevice::newResourceGroupFromResources(
    GantrelTellanResource* const*, std::uint64_t) {
    return notSupported(__func__);
}
Ref<TLQDeadlineProfile> GantrelTellanDevice::newProfileWithExecutionSize(std::uint64_t) {
    return notSupported(__func__);
}
Ref<TLQPerformanceStateAssertion> GantrelTellanDevice::newPerformanceStateAssertion(std::uint64_t,
                                                                                    Error) {
    return notSupported(__func__);
}
std::uint64_t GantrelTellanDevice::currentPerformanceState() { return notSupported(__func__); }
bool GantrelTellanDevice::enableConsistentPerfState(std::uint64_t) {
    return notSupported(__func__);
}
bool GantrelTellanDevice::disableConsistentPerfState() { return notSupported(__func__); }
platform::Dictionary GantrelTellanDevice::getConsistentPerfStateInfoAndReset(bool) {
    return notSupported(__func__);
}
platform::Dictionary GantrelTellanDevice::getConsistentPerfStateMappingTable() {
    return notSupported(__func__);
}
TLQCompiler* GantrelTellanDevice::compiler() { return notSupported(__func__); }
/// Tools need nothing to read the argument buffers of this host.
platform::Data* GantrelTellanDevice::indirectArgumentBufferDecodingData() {
    // Hands out a bare pointer to the empty data; the caller gets no reference of its own with it.
    return platform::Data::none().get();
}
const TLQTargetDeviceInfo* GantrelTellanDevice::targetDeviceInfo() {
    return notSupported(__func__);
}
Ref<TLQTargetDeviceArchitecture> GantrelTellanDevice::targetDeviceArchitecture() {
    return notSupported(__func__);
}
Ref<TLQArchitecture> GantrelTellanDevice::architecture() { return notSupported(__func__); }
Ref<TLQArchitecture> GantrelTellanDevice::getMostCompatibleArchitecture(
    const std::vector<Ref<TLQArchitecture>>&) {
    return notSupported(__func__);
}
bool GantrelTellanDevice::isVendorSliceCompatibleWithDeploymentTarget(std::uint32_t, std::uint32_t,
                                                                      std::uint32_t,
                                                                      std::uint32_t) {
    return notSupported(__func__);
}

// ---- The way in

Ref<GantrelTellanDevice> TLQCreateDevice(const std::string& bundlePath,
                                         const std::string& className) {
    // Tested first, so that no driver is loaded into a process that could not hold GPU memory
    // anyway.
    if (!platform::gpu::Arena::isAllowed()) {
        TLQReportFailure(0, __func__, "ulimit -v or -f leaves no room for GPU memory");
        return nullptr;
    }
    // Must come before the class is looked up by name, since the bundle is what can bring that
    // class into the process.
    if (!platform::loadBundle(bundlePath)) {
        TLQReportFailure(0, __func__, "The driver \"%s\" cannot be loaded", bundlePath.c_str());
        return nullptr;
    }
    // The cast checks the made object against the device type, because className may name any
    // registered class. No failure is reported at this step, unlike the two above. The function
    // does not itself call initWithAcceleratorPort.
    return platform::cast<GantrelTellanDevice>(platform::makeRegistered(className, 1));
}
