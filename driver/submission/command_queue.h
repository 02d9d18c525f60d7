/// The command queues that applications get, one class for each version of the API. The framework
/// submits; these say what the kernel has to know of a queue, make command buffers, and see to it
/// that what is committed belongs together.
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "driver/device/telemetry.h"
#include "driver/hardware/kernel_records.h"
#include "platform/gantrel/command_queue.h"

class ZarnFenworFamilyCommandBuffer;
class ZarnFenworFamilyCommandBuffer_tlqnext;
class ZarnFenworFamilyDevice;

namespace Zarn {

class SparseMappingEncoder;
struct SparseMapping;

/// What the kernel is told of a new queue. The descriptor may be null.
QueueFlags queueFlags(const TLQCommandQueueDescriptor* descriptor);
QueueFlags queueFlagsNext(const TLQCommandQueueDescriptor* descriptor);

/// For tools that follow the queues of a process; nothing unless the host asks for it.
void traceQueueLifetime(const ZarnFenworFamilyDevice& device, const char* text);

}  // namespace Zarn

class ZarnFenworFamilyCommandQueue final : public GantrelTellanCommandQueue {
public:
    bool initWithDevice(ZarnFenworFamilyDevice* device, TLQCommandQueueDescriptor* descriptor);

    ZarnFenworFamilyDevice& fenworDevice() const;
    std::uint32_t currentPriority() const { return _currentPriority; }
    /// Told by every command buffer that commits.
    void countCommit();

    Ref<GantrelTellanCommandBuffer> commandBuffer() override;
    Ref<GantrelTellanCommandBuffer> commandBufferWithUnretainedReferences() override;
    Ref<GantrelTellanCommandBuffer> commandBufferWithDescriptor(
        TLQCommandBufferDescriptor* descriptor) override;

    void setLabel(const std::string& label) override;
    bool setGPUPriority(std::uint64_t priority) override;
    bool setGPUPriority(std::uint64_t priority, std::uint16_t offset) override;

    // A queue has no counters of its own.
    platform::Object* availableCounters() override { return nullptr; }
    platform::Object* getRequestedCounters() override { return nullptr; }
    platform::Object* counterInfo() override { return nullptr; }
    platform::Object* subdivideCounterList(platform::Object*) override { return nullptr; }
    int requestCounters(platform::Object*) override { return -1; }
    void setStatEnabled(bool) override {}

protected:
    ~ZarnFenworFamilyCommandQueue() override;

private:
    Ref<ZarnFenworFamilyCommandBuffer> newCommandBuffer(bool retainedReferences);

    std::atomic<std::uint32_t> _currentPriority{0};
    /// Bit i: the queue had the label of the telemetry's client i.
    std::atomic<std::uint32_t> _telemetryInternalClientMask{0};
    ZarnATelemetryBacktraceInfo _commandQueueBTInfo;  ///< who made the queue
    std::atomic<bool> _hasLoggedBacktraceTelemetry{false};
};

class ZarnFenworFamilyCommandQueue_tlqnext final : public GantrelTellan4CommandQueue {
public:
    bool initWithDevice(ZarnFenworFamilyDevice* device, TLQCommandQueueDescriptor* descriptor);

    using GantrelTellan4CommandQueue::commit;
    void commit(GantrelTellan4CommandBuffer* const* buffers, std::uint64_t count,
                platform::Object* options) override;

    // A texture has the kernel or the GPU map its pages, by its tier.
    void updateTextureMappings(GantrelTellanTexture* texture, _TLQHeap* heap,
                               const TLQ4TextureMappingOperation* operations,
                               std::uint64_t count) override;
    void copyTextureMappingsFromTexture(GantrelTellanTexture* source,
                                        GantrelTellanTexture* destination,
                                        const TLQ4TextureMappingCopy* operations,
                                        std::uint64_t count) override;

private:
    // With the mapping lock held.
    ZarnFenworFamilyCommandBuffer_tlqnext& mappingCommandBuffer();
    Zarn::SparseMappingEncoder* mappingEncoder();
    void writeMapping(Zarn::KernelCommand command, std::uint32_t source, std::uint32_t texture,
                      const Zarn::SparseMapping& mapping, const char* method);

    /// False, and an error for all of them, when a pass has no end.
    bool mergeRenderPasses(std::vector<GantrelTellan4CommandBuffer*>& buffers);
};
