/// What only a device that really works needs: the resource pools from which command buffers take
/// their data buffers, the first arrays of the index pools with their null entries, the programs
/// that the driver draws with, and the default resource. Made when the first factory asks for it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <list>
#include <vector>

#include "driver/hardware/data_buffer_pools.h"
#include "driver/hardware/kernel_calls.h"
#include "driver/resources/buffer.h"
#include "platform/runtime/mutex.h"

class GantrelTellanCommandQueue;
class ZarnFenworFamilyDevice;

namespace Zarn {

class Device;

/// Bytes of a block of each pool, for a GPU with these cores.
std::array<std::uint64_t, dataBufferPoolCount> dataBufferSizes(const ZarnGPUCoreConfig& cores);

using HardwareResourcePools = std::vector<Ref<GantrelTellanResourcePool>>;
/// A pool for each data-buffer class: of the device, or of a command allocator.
HardwareResourcePools setupHWResourcePools(ZarnFenworFamilyDevice& device);

/// A buffer of the driver's own that grows to whatever was asked of it, and that a purge drops.
class DeviceInternalBuffer {
public:
    explicit DeviceInternalBuffer(ZarnFenworFamilyDevice& device) : _device(device) {}

    /// The buffer, with at least `size` bytes; none without memory. Whoever uses it keeps it: the
    /// next one may get another.
    Ref<ZarnBuffer> getBufferInfo(std::uint64_t size);
    /// As long as somebody keeps the buffer, the next one gets it again.
    void drop();

private:
    ZarnFenworFamilyDevice& _device;
    platform::Mutex _lock;
    Ref<ZarnBuffer> _buffer;
    WeakRef<ZarnBuffer> _last;  ///< the same, also when it was dropped
};

/// One for each queue. The work of a queue stays in order where it shares such a buffer; that of
/// several queues need not.
class QueueInternalBuffers {
public:
    explicit QueueInternalBuffers(ZarnFenworFamilyDevice& device) : _device(device) {}

    Ref<ZarnBuffer> getBufferInfo(GantrelTellanCommandQueue& queue, std::uint64_t size);
    void drop();

private:
    struct Entry {
        explicit Entry(ZarnFenworFamilyDevice& device) : buffer(device) {}

        WeakRef<GantrelTellanCommandQueue> queue;
        DeviceInternalBuffer buffer;
    };

    ZarnFenworFamilyDevice& _device;
    platform::Mutex _lock;
    std::list<Entry> _buffers;
};

/// The state words of a texture that is not there.
struct NullTextureWords {
    std::array<std::uint64_t, 3> image{}, pixelBackEnd{};
};

struct DeferredState {
    explicit DeferredState(ZarnFenworFamilyDevice& device);

    /// Does its work once; whoever comes meanwhile waits. False without memory: the next one tries
    /// again.
    bool setup();
    void dropInternalBuffers();

    Ref<ZarnBuffer> defaultResource;  ///< stands in for whatever is not bound
    NullTextureWords nullTexture;
    DeviceInternalBuffer framebufferBuffer;
    QueueInternalBuffers depthBounceBuffers;

private:
    bool makeDefaultResource();

    ZarnFenworFamilyDevice& _device;
    platform::Mutex _lock;
    std::atomic<bool> _isDone{false};
};

}  // namespace Zarn
