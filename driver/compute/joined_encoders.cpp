// Encoders of a command buffer that go on in one compute pass.
#include "driver/compute/joined_encoders.h"

#include "driver/compiler/driver_pipelines.h"
#include "driver/compute/compute_context.h"
#include "driver/device/device.h"

namespace Zarn {

void ComputeContext::endEncoder() {
    traceEnd();
    // Without its end, a construct has links that lead nowhere.
    if (controlFlow.isOpen()) controlFlow.fail();
    substreams.endRegion();
    _tracker.removeBarrierUnlessNeeded();
}

void ComputeContext::beginNextEncoder(bool concurrent, std::uint64_t encoderIdentifier) {
    if (_dispatched && _concurrent) {  // serial dispatches have their barriers already
        encodeBarrier();
        auto* const end = common.buffers.reserve(stream, 0).cpu;
        auto* const barrier = reinterpret_cast<Synchronise*>(end) - 1;
        const bool mayRunOn = concurrent && !_cacheFlush;
        _tracker.merge(mayRunOn ? barrier : nullptr);
        _cacheFlush = false;
    }
    _concurrent = concurrent;
    threadgroupBatches.beginNext();
    nameEncoder(encoderIdentifier);
    trace(EncoderEvent::begins);
    _pipeline = nullptr;
    _declared = _task = {};
    _programIsResident = false;
    _knowsDeviceTables = false;
    loader.imageWidth = loader.imageHeight = 0;
    bindings.nullBuffer = common.device.deferred->defaultResource->gpuAddress();
    bindings.reset();
}

void ComputeContext::waitForQueue(std::uint64_t afterStages, std::uint64_t beforeStages) {
    constexpr std::uint64_t visibleLater = 1;
    common.barriers.addBackFacingBarrier(afterStages, beforeStages, visibleLater);
    // Later records must not pass by what earlier encoders did in this one.
    if (_dispatched) common.barriers.frontFacing.add(afterStages, beforeStages);
    _tracker.keepBarrier();
}

void ComputeContext::markEndOfEncoder(std::uint64_t nextEncoder) {
    // The record reports under the name of its last encoder.
    for (auto& marker : std::span(common.commandBuffer.progressMarkers).subspan(_firstMarker)) {
        marker.reportingEncoder = nextEncoder;
    }
    markProgress(_encoderIdentifier, nextEncoder);
}

void ComputeContext::markProgress(std::uint64_t earlierEncoder, std::uint64_t reportingEncoder) {
    const auto reached = common.buffers.allocate(poolProgressMarkers, 1, 1);
    *reached.cpu = 0;
    common.commandBuffer.progressMarkers.push_back({reached.cpu, earlierEncoder, reportingEncoder});

    constexpr ComputeSize one{1, 1, 1};
    if (_concurrent) encodeBarrier();
    launch({.kernel = common.device.driverPipelines->progressMarker(),
            .size = LaunchSize::ofThreadgroups(one, one),
            .driverBuffers = {{progressMarkerSlot, reached.gpu}},
            .stage = WorkStage(),  // nobody waits for it
            .barrier = true});
}

}  // namespace Zarn
