#include "driver/submission/command_queue.h"

#include <execinfo.h>

#include <algorithm>

#include "driver/common/signpost.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/mempool.h"
#include "driver/submission/command_buffer.h"
#include "driver/submission/command_buffer_next.h"
#include "driver/submission/encoder_interface.h"

// --- What the kernel is told -------------------------------------------------------------------

namespace Zarn {
namespace {

constexpr std::uint32_t everyPartition = 0xFFFFFFFF;

/// Descriptors count the partitions from 1.
std::uint32_t partitionCode(std::uint64_t devicePartition) {
    return devicePartition == 1 || devicePartition == 2 ? std::uint32_t(devicePartition - 1)
                                                        : everyPartition;
}

CommandQueueArgs queueArgs(QueueFlags flags) {
    CommandQueueArgs args{};
    args.flags = flags;
    return args;
}

}  // namespace

QueueFlags queueFlags(const TLQCommandQueueDescriptor* descriptor) {
    const auto defaults = platform::make<TLQCommandQueueDescriptor>();
    const auto& queue = descriptor ? *descriptor : *defaults;
    return QueueFlags{}
        .set<QueueFlags::Partition>(partitionCode(queue.devicePartition))
        .set<QueueFlags::CrossQueueHazardTracking>(!queue.disableCrossQueueHazardTracking)
        .set<QueueFlags::IOFencingOff>(queue.disableIOFencing)
        .set<QueueFlags::LowLatencySignal>(queue.enableLowLatencySignalSharedEvent)
        .set<QueueFlags::LowLatencyWait>(queue.enableLowLatencyWaitSharedEvent)
        .set<QueueFlags::ParameterBufferAtMaximum>(queue.lockParameterBufferSizeToMax);
}

QueueFlags queueFlagsNext(const TLQCommandQueueDescriptor* descriptor) {
    return QueueFlags{}
        .set<QueueFlags::Partition>(everyPartition)
        .set<QueueFlags::IOFencingOff>(true)
        .set<QueueFlags::LowLatencySignal>(true)
        .set<QueueFlags::LowLatencyWait>(true)
        .set<QueueFlags::ParameterBufferAtMaximum>(descriptor &&
                                                   descriptor->lockParameterBufferSizeToMax);
}

void traceQueueLifetime(const ZarnFenworFamilyDevice& device, const char* text) {
    constexpr auto category = SignpostCategory::CommandQueueLifetime;
    if (!device.impl()->host.traceQueueLifetimes || !signpostsEnabled(category)) return;
    emitSignpost(category, "CommandQueueLifetime", text);
}

}  // namespace Zarn

// --- Classic API -------------------------------------------------------------------------------

bool ZarnFenworFamilyCommandQueue::initWithDevice(ZarnFenworFamilyDevice* device,
                                                  TLQCommandQueueDescriptor* descriptor) {
    const auto args = Zarn::queueArgs(Zarn::queueFlags(descriptor));
    if (!GantrelTellanCommandQueue::initWithDevice(device, descriptor, args)) return false;
    if (device->impl()->host.internalInstall) setGPUPriority(1);
    if (device->telemetry().isCapturing()) {
        auto& frames = _commandQueueBTInfo.frames;
        _commandQueueBTInfo.frameCount = std::uint32_t(backtrace(frames.data(), frames.size()));
    }
    return true;
}

ZarnFenworFamilyCommandQueue::~ZarnFenworFamilyCommandQueue() {
    if (device()) Zarn::traceQueueLifetime(fenworDevice(), "CommandQueue is deallocated!");
}

ZarnFenworFamilyDevice& ZarnFenworFamilyCommandQueue::fenworDevice() const {
    return static_cast<ZarnFenworFamilyDevice&>(*device());
}

void ZarnFenworFamilyCommandQueue::countCommit() {
    constexpr std::uint32_t anyOtherClient = 1;
    const std::uint32_t clients = _telemetryInternalClientMask;
    auto& telemetry = fenworDevice().telemetry();
    telemetry.clientFlags |= clients ? clients : anyOtherClient;
    if (!_hasLoggedBacktraceTelemetry.exchange(true)) {
        telemetry.telemetryEmitBacktraceInfo(_commandQueueBTInfo);
    }
}

Ref<ZarnFenworFamilyCommandBuffer> ZarnFenworFamilyCommandQueue::newCommandBuffer(
    bool retainedReferences) {
    auto buffer = platform::make<ZarnFenworFamilyCommandBuffer>();
    return buffer->initWithQueue(this, retainedReferences) ? buffer : nullptr;
}

Ref<GantrelTellanCommandBuffer> ZarnFenworFamilyCommandQueue::commandBuffer() {
    return newCommandBuffer(true);
}

Ref<GantrelTellanCommandBuffer>
ZarnFenworFamilyCommandQueue::commandBufferWithUnretainedReferences() {
    return newCommandBuffer(false);
}

Ref<GantrelTellanCommandBuffer> ZarnFenworFamilyCommandQueue::commandBufferWithDescriptor(
    TLQCommandBufferDescriptor* descriptor) {
    if (!descriptor) return commandBuffer();
    auto buffer = newCommandBuffer(descriptor->retainedReferences);
    if (buffer) buffer->configWithCommandBufferDescriptor(descriptor);
    return buffer;
}

void ZarnFenworFamilyCommandQueue::setLabel(const std::string& label) {
    const auto& clients = ZarnATelemetry::clientLabels();
    const auto client = std::find(clients.begin(), clients.end(), label) - clients.begin();
    if (std::size_t(client) != clients.size()) _telemetryInternalClientMask |= 1u << client % 32;
    GantrelTellanCommandQueue::setLabel(label);
}

bool ZarnFenworFamilyCommandQueue::setGPUPriority(std::uint64_t priority) {
    _currentPriority = std::uint32_t(priority);
    return GantrelTellanCommandQueue::setGPUPriority(priority);
}

bool ZarnFenworFamilyCommandQueue::setGPUPriority(std::uint64_t priority, std::uint16_t offset) {
    _currentPriority = std::uint32_t(priority);
    return GantrelTellanCommandQueue::setGPUPriority(priority, offset);
}

// --- Version 4 ---------------------------------------------------------------------------------

bool ZarnFenworFamilyCommandQueue_tlqnext::initWithDevice(ZarnFenworFamilyDevice* device,
                                                          TLQCommandQueueDescriptor* descriptor,
                                                          bool isDriverInternal) {
    _isDriverInternal = isDriverInternal;
    const auto args = Zarn::queueArgs(Zarn::queueFlagsNext(descriptor));
    return GantrelTellan4CommandQueue::initWithDevice(device, descriptor, args);
}

void ZarnFenworFamilyCommandQueue_tlqnext::commit(GantrelTellan4CommandBuffer* const* buffers,
                                                  std::uint64_t count, platform::Object* options) {
    const auto feedback = preCommit(buffers, count, options);
    std::vector<GantrelTellan4CommandBuffer*> remaining(buffers, buffers + count);
    if (!mergeRenderPasses(remaining)) return;
    if (!_isDriverInternal) {
        static_cast<ZarnFenworFamilyDevice*>(device())->impl()->pools->imageStates.flushMappings();
    }
    _commit(remaining.data(), remaining.size(), feedback.get());
}

/// A render pass that goes on in the next command buffer is still open: this closes it, also when
/// it is the only one.
bool ZarnFenworFamilyCommandQueue_tlqnext::mergeRenderPasses(
    std::vector<GantrelTellan4CommandBuffer*>& buffers) {
    const bool anyOpen = std::any_of(buffers.begin(), buffers.end(), [](const auto* buffer) {
        return static_cast<const ZarnFenworFamilyCommandBuffer_tlqnext*>(buffer)->mergeableRender();
    });
    if (!anyOpen) return true;
    const auto committed = buffers;
    const auto& factories = *static_cast<ZarnFenworFamilyDevice*>(device())->impl()->encoders;
    if (factories.mergeRenderEncoders && factories.mergeRenderEncoders(buffers)) return true;

    constexpr const char* text = "A render pass is suspended and not resumed in the same commit";
    TLQReportFailure(0, "commit", "%s", text);
    for (auto* buffer : committed) {
        buffer->setError(platform::make<TLQError>("ZarnSubmission", 1, text));
    }
    return false;
}
