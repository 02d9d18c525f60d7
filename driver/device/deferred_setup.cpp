/*
 * Builds on first demand what a device needs before it can run work, and keeps the driver's
 * growing scratch buffers. DeferredState::setup does this once under a lock: the steps that can
 * run out of memory come first, then the resource pools are sized for the GPU's cores and handed
 * to the device, the null texture is written into the image states, and memory decay starts.
 * DeviceInternalBuffer keeps its buffer through a strong and a weak reference, so a drop frees
 * nothing that is still in use. QueueInternalBuffers holds such a buffer for each live queue that
 * has asked.
 */
#include "driver/device/deferred_setup.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <utility>

#include "driver/common/log.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/device/memory_decay.h"
#include "driver/hardware/image_state_words.h"
#include "driver/hardware/pixel_back_end_words.h"
#include "driver/programs/device_usc_state_loader.h"
#include "driver/resources/mempool.h"
#include "driver/submission/context_common.h"
#include "driver/submission/data_buffers.h"
#include "platform/gantrel/command_queue.h"
#include "platform/runtime/settings.h"

namespace Zarn {
namespace {

// ---- Resource pools

/// What the kernel is told about the memory of each pool.
constexpr std::uint64_t poolFlags(std::uint32_t pool) {
    // A pool without a case gets the default word, so a newly added pool must be considered here
    // by hand.
    switch (pool) {
        case poolPrograms:
        case poolFragmentPrograms:
            return 0x48000000;
        case poolFastRenderStream:
            return 0x28000000;
        case poolRecords:
        case poolProxyResource:
            return 0x4808000000;
        case poolComputeStream:
            return 0x4008000000;
        case poolScissors:
        case poolArguments:
        case poolFragmentArguments:
        case poolRangeRecords:
        case poolBounceBuffer:
        case poolProgressMarkers:
        case poolMeshDraws:
        case poolArgumentsMode1:
        case poolFragmentArgumentsMode1:
        case poolArgumentsMode3:
        case poolFragmentArgumentsMode3:
        case poolArgumentsMode7:
        case poolFragmentArgumentsMode7:
            return 0x18000000;
        default:
            return 0x8000000;
    }
}

// From poolArgumentsMode1 on, the pools come in threes, one group for each mode: offset 4 gives 4
// / 3 = 1 and so mode 3. Nine pools fit this scheme; a tenth would index past the array.
constexpr std::uint64_t coreMode(std::uint32_t pool) {
    constexpr std::uint64_t modes[] = {1, 3, 7};
    return pool < poolArgumentsMode1 ? 0 : modes[(pool - poolArgumentsMode1) / 3];
}

/// Bit i: pool i may be cached by the CPU.
std::uint64_t cacheablePools() {
    constexpr const char* text =
        "Zarn: %s forcing the following data buffer classes to use cacheable memory: 0x%016" PRIX64
        "\n";
    std::uint64_t mask;
    // The environment variable wins over the preference, and with neither, all bits are set and no
    // pool loses caching.
    if (findEnvVarNum("ZARN_DATA_BUFFER_CACHING_OVERRIDE", mask)) {
        std::fprintf(stderr, text, "environment variable", mask);
        return mask;
    }
    const auto preference = platform::preference("Tellan", "dataBufferCachingOverride");
    if (preference.empty()) return ~0ull;
    // The preference is cut to 32 bits: -1 becomes 0xffffffff, which leaves the bits of pools 32
    // and up clear.
    mask = std::uint32_t(preference.as<std::int64_t>());
    std::fprintf(stderr, text, "preference", mask);
    return mask;
}

// The block length equals the requested size. Recorded launches get cache mode 0 whatever the
// override mask says.
GantrelResourceArgs poolArgs(std::uint32_t pool, std::uint64_t bytes, bool cacheable) {
    auto args = GantrelResourceArgs::request(bytes, poolFlags(pool)).setBlockLength(bytes);
    args.cacheMode = cacheable || pool == poolRecordedLaunches ? 0 : args.uncached;
    args.coreMode = coreMode(pool);
    return args;
}

// ---- The texture that is not there

/// A texture without extent, whose channels all read 0.
NullTextureWords nullTextureAt(std::uint64_t address) {
    constexpr std::uint64_t twiddled = 1, zero = 5, multisample = 4;
    return {
        {ImageShape{}
             .set<ImageShape::Kind>(std::uint64_t(ImageKind::d2))
             .set<ImageShape::MemoryOrder>(twiddled)
             .set<ImageShape::Red>(zero)
             .set<ImageShape::Green>(zero)
             .set<ImageShape::Blue>(zero)
             .set<ImageShape::Alpha>(zero)
             .raw(),
         ImageMemory{}.set<ImageMemory::SparsePages>(2).set<ImageMemory::Address>(address).raw(),
         0},
        {StoreShape{}
             .set<StoreShape::Kind>(multisample)
             .set<StoreShape::MemoryOrder>(twiddled)
             .set<StoreShape::SparsePages>(1)
             .raw(),
         StoreMemory{}.set<StoreMemory::Address>(address).raw(), 0}};
}

}  // namespace

std::array<std::uint64_t, dataBufferPoolCount> dataBufferSizes(const ZarnGPUCoreConfig& cores) {
    constexpr std::uint64_t ordinary = smallestDataBuffer;
    std::array<std::uint64_t, dataBufferPoolCount> sizes;
    // Every entry gets the ordinary size first, since the array starts uninitialized; the
    // assignments below replace the exceptions.
    sizes.fill(ordinary);
    sizes[poolDepthBias] = 786432;
    sizes[poolScissors] = 1048576;
    sizes[poolProxyResource] = 1024;
    sizes[poolProgressMarkers] = 64;
    sizes[poolRecordedLaunches] = 15360;

    // Beside the arguments lies what a context switch saves of every core.
    const ContextSwitcherGen3 saved(cores);
    sizes[poolArguments] = ordinary + saved.compute;
    sizes[pool31] = ordinary + saved.tiling;
    // The pools of a core mode copy the sizes of their plain counterparts, so this must come after
    // those are final. With `mode` 1 it fills the second group, three places after the first.
    for (std::uint32_t mode = 0; mode < 3; ++mode) {
        sizes[poolArgumentsMode1 + 3 * mode] = sizes[poolArguments];
        sizes[poolFragmentArgumentsMode1 + 3 * mode] = sizes[poolFragmentArguments];
        sizes[pool31Mode1 + 3 * mode] = sizes[pool31];
    }
    return sizes;
}

HardwareResourcePools setupHWResourcePools(ZarnFenworFamilyDevice& device) {
    const auto sizes = dataBufferSizes(device.impl()->coreConfiguration);
    const auto cacheable = cacheablePools();
    HardwareResourcePools pools(dataBufferPoolCount);
    for (std::uint32_t i = 0; i < dataBufferPoolCount; ++i) {
        pools[i] = platform::make<GantrelTellanResourcePool>();
        // The shift binds tighter than the `&`: for pool 5 this tests bit 5 of the mask.
        pools[i]->initWithDevice(&device, poolArgs(i, sizes[i], cacheable >> i & 1), 0);
    }
    return pools;
}

Ref<ZarnBuffer> DeviceInternalBuffer::getBufferInfo(std::uint64_t size) {
    std::lock_guard lock(_lock);
    // After a drop, a buffer that some user still holds is taken up again instead of allocating a
    // second one.
    if (!_buffer) _buffer = _last.lock();
    // A larger buffer serves a smaller request: one of 4096 bytes answers 1024, while 8192
    // replaces it. Earlier users keep the old one through their own references. If the allocation
    // fails, the members are untouched and the old buffer stays.
    if (!_buffer || _buffer->length() < size) {
        auto buffer = platform::make<ZarnBuffer>();
        if (!buffer->initPassBufferWithDevice(&_device, size)) return nullptr;
        _last = _buffer = std::move(buffer);
    }
    return _buffer;
}

void DeviceInternalBuffer::drop() {
    Ref<ZarnBuffer> dropped;  // released after the lock
    std::lock_guard lock(_lock);
    std::swap(dropped, _buffer);
}

/// That of a queue that is gone, with all its work, serves the next one.
Ref<ZarnBuffer> QueueInternalBuffers::getBufferInfo(GantrelTellanCommandQueue& queue,
                                                    std::uint64_t size) {
    std::lock_guard lock(_lock);
    // The expiry test keeps a dead queue's entry from passing for this queue's own, should a new
    // queue sit at the same address.
    auto own = std::ranges::find_if(_buffers, [&](const Entry& entry) {
        return entry.queue.watches(&queue) && !entry.queue.expired();
    });
    if (own == _buffers.end()) {
        own = std::ranges::find_if(_buffers,
                                   [](const Entry& entry) { return entry.queue.expired(); });
        if (own == _buffers.end()) own = _buffers.emplace(own, _device);
        // This binds a fresh entry as well as one inherited from an expired queue, whose buffer
        // comes along and may already be large enough.
        own->queue = &queue;
    }
    // The buffer's lock is taken while the set's lock is held, here and in drop; taking them the
    // other way round elsewhere could deadlock.
    return own->buffer.getBufferInfo(size);
}

void QueueInternalBuffers::drop() {
    std::lock_guard lock(_lock);
    for (auto& entry : _buffers) entry.buffer.drop();
}

DeferredState::DeferredState(ZarnFenworFamilyDevice& device)
    : framebufferBuffer(device), depthBounceBuffers(device), _device(device) {}

bool DeferredState::setup() {
    // Once setup is done, callers leave here without the lock. The test is repeated under the lock
    // for those who waited while another thread did the work.
    if (_isDone) return true;
    std::lock_guard lock(_lock);
    if (_isDone) return true;
    auto& device = *_device.impl();
    // The default resource is tried only after the index pools are ready. A failure leaves
    // `_isDone` false, so both steps must bear being run again.
    if (!device.pools->prepare() || !makeDefaultResource()) {
        logText("Zarn: There is no GPU memory for another device\n");
        return false;
    }

    const auto pools = setupHWResourcePools(_device);
    std::vector<GantrelTellanResourcePool*> pointers;
    // The position in this list is the pool's class, so the order must be kept. `pools` holds the
    // references until setup returns, which keeps the raw pointers valid during the call.
    for (const auto& pool : pools) pointers.push_back(pool.get());
    _device.setHwResourcePool(pointers.data(), pointers.size());
    device.uscStateLoader->setup();
    // Entry 0 is the null texture: part 0 takes the words for reading, part 1 those of the pixel
    // back end. Both need the index pools and the default resource from above.
    device.pools->imageStates.write(0, nullTexture.image, 0);
    device.pools->imageStates.write(0, nullTexture.pixelBackEnd, 1);
    device.decay->start();
    // Set last, because from here on other threads skip the lock and rely on everything above.
    _isDone = true;
    return true;
}

bool DeferredState::makeDefaultResource() {
    defaultResource = platform::make<ZarnBuffer>();
    if (!defaultResource->initUntrackedInternalBufferWithDevice(
            &_device, 128, TLQResourceOptionsStorageModePrivate, 1)) {
        return false;
    }
    // The words contain the resource's GPU address, so they must be computed anew whenever the
    // resource is replaced, as on a second attempt.
    nullTexture = nullTextureAt(defaultResource->gpuAddress());
    return true;
}

void DeferredState::dropInternalBuffers() {
    framebufferBuffer.drop();
    depthBounceBuffers.drop();
}

}  // namespace Zarn

bool ZarnFenworFamilyDevice::setupDeferred() { return _impl->deferred->setup(); }
