/// Version 4: the memory that an application lends to its command buffers. Pools of GPU memory for
/// what encoders write, and host memory for the encoders themselves.
#pragma once

#include <atomic>
#include <cstdint>
#include <limits>

#include "driver/resources/pooled_allocator.h"
#include "platform/gantrel/command_buffer.h"

class ZarnFenworFamilyDevice;

class ZarnFenworFamilyCommandAllocator_tlqnext final : public GantrelTellan4CommandAllocator {
public:
    ZarnFenworFamilyCommandAllocator_tlqnext();

    bool initWithDevice(ZarnFenworFamilyDevice* device, platform::Object* descriptor = nullptr);
    /// Without pools of its own.
    bool initWithDeviceAndAliasToDevicePools(ZarnFenworFamilyDevice* device);

    /// A command buffer begins here: the device is busy until the next `reset`.
    void alertCommandBufferActivityStart();
    void reset() override;
    std::uint64_t allocatedSize() override;

    /// State of encoders. Each thread has one open at a time, but those whose render pass goes on
    /// in another command buffer wait for the commit. The large context of other render encoders is
    /// the device's, so that it stays in the CPU's caches whatever allocator comes next.
    struct EncoderBlocks {
        static constexpr std::size_t all = std::numeric_limits<std::size_t>::max();

        /// With a framebuffer, it makes the 38056 bytes that applications find in a new allocator.
        Zarn::ObjectBlocks<31912> computeContexts{1};
        Zarn::RecycledBlocks::Framebuffers framebuffers{all};
        Zarn::RecycledBlocks::Contexts suspendedContexts{all};
    };
    EncoderBlocks encoderBlocks;

protected:
    ~ZarnFenworFamilyCommandAllocator_tlqnext() override;

private:
    ZarnFenworFamilyDevice& fenworDevice() const;
    void alertCommandBufferActivityComplete();

    std::atomic<bool> _commandBufferActivity = false;
};
