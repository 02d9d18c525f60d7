#include "driver/compute/compute_encoder.h"

#include <cstring>
#include <utility>

#include "driver/compiler/compute_pipeline.h"
#include "driver/compute/compute_encoder_next.h"
#include "driver/compute/machine_learning_encoder.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/function_table.h"
#include "driver/resources/sampler_state.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/command_storage.h"

using Zarn::sizeOf;
namespace synchronise = Zarn::synchronise;

namespace {

constexpr auto stageInRegionSlot = Zarn::ComputeContext::stageInRegionSlot;

/// Usages of the API: reading, writing, sampling.
std::uint32_t recordUsage(std::uint64_t usage) {
    constexpr std::uint64_t any =
        TLQResourceUsageRead | TLQResourceUsageWrite | TLQResourceUsageSample;
    return (usage & any ? 1u : 0u) | (usage & TLQResourceUsageWrite ? 2u : 0u);
}

}  // namespace

// ---- Its life

bool ZarnFenworFamilyComputeContext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer,
    const Zarn::Fenwo::EncoderComputeServiceConfigA& config) {
    if (!ComputeEncoder::initWithCommandBuffer(commandBuffer)) return false;
    _owner = commandBuffer;
    auto& device = *commandBuffer->fenworDevice().impl();
    _impl = Zarn::makeRecycled<Zarn::EncoderComputeContext>(
        device.blocks->encoderContexts, device, commandBuffer->impl(),
        Zarn::ComputeContext::Configuration{
            .encoderIdentifier = globalTraceObjectID(),
            .concurrent = config.dispatchType == TLQDispatchTypeConcurrent,
            .substreamCount = config.substreamCount});
    if (config.passDescriptor) {
        for (const auto& attachment : config.passDescriptor->sampleBufferAttachments) {
            if (attachment.sampleBuffer) samples = attachment;
        }
    }
    _impl->beginComputePass();
    return true;
}

void ZarnFenworFamilyComputeContext::endEncoding() {
    if (!_commandBuffer) return ComputeEncoder::endEncoding();
    if (const auto finish = std::exchange(beforeEnd, nullptr)) finish();
    _impl->endEncoder();
    // A record that uses much already does not take more.
    const auto& resources = *_owner->commandBufferStorage()->resourceList;
    const bool isFull = resources.capacity() - resources.room() >= resources.capacity() / 16;
    if (isFull || _owner->disableDeferredEndEncoding()) {
        deferredEndEncoding();
    } else {
        _owner->setPreviousComputeCommandEncoder(this);
    }
    ComputeEncoder::endEncoding();
}

void ZarnFenworFamilyComputeContext::deferredEndEncoding() {
    if (!_impl) return;
    _impl->endComputePass(label(), samples);
    _impl.reset();
    _used.clear();
}

bool ZarnFenworFamilyComputeContext::canContinue() const {
    return _impl && !_fenceUpdated && !_impl->controlFlow.isOpen();
}

void ZarnFenworFamilyComputeContext::reInitWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer,
    const Zarn::Fenwo::EncoderComputeServiceConfigA& config, const Zarn::ProgramSampling*) {
    ComputeEncoder::initWithCommandBuffer(commandBuffer);
    setLabel({});
    if (commandBuffer->reportsEncoders()) _impl->markEndOfEncoder(globalTraceObjectID());
    _impl->beginNextEncoder(config.dispatchType == TLQDispatchTypeConcurrent,
                            globalTraceObjectID());
}

void ZarnFenworFamilyComputeContext::insertSplit() {
    if (isOpen() && !_impl->controlFlow.isOpen()) _impl->restartComputePass();
}

// ---- Dispatches

std::uint64_t ZarnFenworFamilyComputeContext::dispatchType() const {
    return isOpen() && _impl->isConcurrent() ? TLQDispatchTypeConcurrent : TLQDispatchTypeSerial;
}

void ZarnFenworFamilyComputeContext::setComputePipelineState(_TLQComputePipelineState* pipeline) {
    if (!isOpen() || !pipeline) return;
    TLQResourceListAddResource(keptResources(), pipeline);
    _impl->setPipeline(static_cast<ZarnFenworFamilyComputePipeline*>(pipeline)->impl());
}

void ZarnFenworFamilyComputeContext::dispatchThreadgroups(TLQSize threadgroups,
                                                          TLQSize threadsPerThreadgroup) {
    if (isOpen()) _impl->dispatchThreadgroups(sizeOf(threadgroups), sizeOf(threadsPerThreadgroup));
}

void ZarnFenworFamilyComputeContext::dispatchThreads(TLQSize threads,
                                                     TLQSize threadsPerThreadgroup) {
    if (isOpen()) _impl->dispatchThreads(sizeOf(threads), sizeOf(threadsPerThreadgroup));
}

void ZarnFenworFamilyComputeContext::dispatchThreadgroupsWithIndirectBuffer(
    GantrelTellanBuffer* buffer, std::uint64_t offset, TLQSize threadsPerThreadgroup) {
    if (!isOpen() || !buffer) return;
    keep(buffer);
    _impl->dispatchThreadgroupsFromMemory(buffer->gpuAddress() + offset, buffer,
                                          sizeOf(threadsPerThreadgroup));
}

void ZarnFenworFamilyComputeContext::dispatchThreadsWithIndirectBuffer(GantrelTellanBuffer* buffer,
                                                                       std::uint64_t offset) {
    if (!isOpen() || !buffer) return;
    keep(buffer);
    _impl->dispatchThreadsFromMemory(buffer->gpuAddress() + offset, buffer);
}

// ---- Bindings

void ZarnFenworFamilyComputeContext::setToolsDispatchBufferSPI(std::uint64_t address,
                                                               std::int32_t index) {
    if (!isOpen()) return;
    constexpr std::int32_t lastSlot = 68;  // tools count from the last one
    _impl->bindings.setAddress(std::uint32_t(index + lastSlot), address, nullptr);
}

// ---- Sizes

void ZarnFenworFamilyComputeContext::setThreadgroupMemoryLength(std::uint64_t length,
                                                                std::uint64_t index) {
    if (isOpen()) _impl->bindings.driver.threadgroupLengths[index] = std::uint32_t(length);
}

void ZarnFenworFamilyComputeContext::setImageblockWidth(std::uint64_t width, std::uint64_t height) {
    if (!isOpen()) return;
    _impl->loader.imageWidth = std::uint32_t(width);
    _impl->loader.imageHeight = std::uint32_t(height);
}

void ZarnFenworFamilyComputeContext::setStageInRegion(TLQRegion region) {
    if (!isOpen()) return;
    const auto& [origin, size] = region;
    const std::uint32_t record[] = {std::uint32_t(origin.x),    std::uint32_t(origin.y),
                                    std::uint32_t(origin.z),    std::uint32_t(size.width),
                                    std::uint32_t(size.height), std::uint32_t(size.depth)};
    _impl->bindRecord(stageInRegionSlot, record);
}

void ZarnFenworFamilyComputeContext::setStageInRegionWithIndirectBuffer(GantrelTellanBuffer* buffer,
                                                                        std::uint64_t offset) {
    if (!isOpen() || !buffer) return;
    keep(buffer);
    _impl->declareResource(*buffer, recordUsage(TLQResourceUsageRead));
    _impl->bindings.setBuffer(stageInRegionSlot, buffer, offset);
}

// ---- Residency

void ZarnFenworFamilyComputeContext::useResource(GantrelTellanResource* resource,
                                                 std::uint64_t usage) {
    if (isOpen() && resource) _impl->declareResource(*resource, recordUsage(usage));
}

void ZarnFenworFamilyComputeContext::useResources(GantrelTellanResource* const* resources,
                                                  std::uint64_t count, std::uint64_t usage) {
    for (std::uint64_t i = 0; i < count; ++i) useResource(resources[i], usage);
}

void ZarnFenworFamilyComputeContext::useHeap(GantrelTellanHeap* heap) {
    if (isOpen() && heap) _impl->declareHeap(*heap);
}

void ZarnFenworFamilyComputeContext::useHeaps(GantrelTellanHeap* const* heaps,
                                              std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) useHeap(heaps[i]);
}

void ZarnFenworFamilyComputeContext::useResidencySet(GantrelTellanResidencySet* set) {
    if (!isOpen() || !set) return;
    keep(set);
    _impl->declareResidencySet(*set);
}

void ZarnFenworFamilyComputeContext::useResidencySets(GantrelTellanResidencySet* const* sets,
                                                      std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) useResidencySet(sets[i]);
}

// ---- Order

void ZarnFenworFamilyComputeContext::updateFence(GantrelTellanFence* fence) {
    if (!isOpen() || !fence) return;
    _impl->updateFence(*fence);
    _fenceUpdated = true;
}

void ZarnFenworFamilyComputeContext::waitForFence(GantrelTellanFence* fence) {
    if (isOpen() && fence) _impl->waitForFence(*fence);
}

/// Serial dispatches have a barrier each.
void ZarnFenworFamilyComputeContext::memoryBarrier() {
    if (_impl->isConcurrent()) _impl->memoryBarrier();
}

void ZarnFenworFamilyComputeContext::memoryBarrierWithScope(std::uint64_t scope) {
    if (!isOpen()) return;
    memoryBarrier();
    memoryBarrierNotificationWithScope(scope);
}

void ZarnFenworFamilyComputeContext::memoryBarrierWithResources(
    GantrelTellanResource* const* resources, std::uint64_t count) {
    if (!isOpen()) return;
    memoryBarrier();
    memoryBarrierNotificationWithResources(resources, count);
}

void ZarnFenworFamilyComputeContext::barrierAfterQueueStages(std::uint64_t after,
                                                             std::uint64_t before) {
    if (isOpen()) _impl->common.barriers.addBackFacingBarrier(after, before, 1);
}

void ZarnFenworFamilyComputeContext::dispatchWaitFlush() {
    if (isOpen()) _impl->synchronise(synchronise::waitFlush);
}
void ZarnFenworFamilyComputeContext::dispatchFlushInvalidate() {
    if (isOpen()) _impl->synchronise(synchronise::flushInvalidate);
}
void ZarnFenworFamilyComputeContext::dispatchFlushOnly() {
    if (isOpen()) _impl->synchronise(synchronise::flushOnly);
}
void ZarnFenworFamilyComputeContext::dispatchInvalidateOnly() {
    if (isOpen()) _impl->synchronise(synchronise::invalidateOnly);
}
void ZarnFenworFamilyComputeContext::dispatchFenceOnly() {
    if (isOpen()) _impl->synchronise(synchronise::fenceOnly);
}
void ZarnFenworFamilyComputeContext::insertCompressedTextureReinterpretationFlush() {
    if (isOpen()) _impl->synchronise(synchronise::reinterpretationFlush);
}

// ---- Work side by side

void ZarnFenworFamilyComputeContext::setSubstream(std::uint32_t substream) {
    if (isOpen()) _impl->substreams.select(substream);
}
void ZarnFenworFamilyComputeContext::signalProgress(std::uint32_t value) {
    if (isOpen()) _impl->substreams.signalProgress(value);
}
void ZarnFenworFamilyComputeContext::waitForProgress(std::uint32_t value) {
    if (isOpen()) _impl->substreams.waitForProgress(value);
}
void ZarnFenworFamilyComputeContext::beginVirtualSubstream() {
    if (isOpen()) _impl->beginVirtualSubstreams();
}
std::uint32_t ZarnFenworFamilyComputeContext::nextVirtualSubstream() {
    return isOpen() ? _impl->substreams.next() : 0;
}
void ZarnFenworFamilyComputeContext::endVirtualSubstream() {
    if (isOpen()) _impl->endVirtualSubstreams();
}
void ZarnFenworFamilyComputeContext::waitForVirtualSubstream(std::uint32_t substream) {
    if (isOpen()) _impl->substreams.waitFor(substream);
}

// ---- Conditions on the GPU

void ZarnFenworFamilyComputeContext::encodeStartIf(GantrelTellanBuffer* buffer,
                                                   std::uint64_t offset, std::uint64_t comparison,
                                                   std::uint32_t referenceValue) {
    if (isOpen()) _impl->controlFlow.startIf({buffer, offset, comparison, referenceValue});
}
void ZarnFenworFamilyComputeContext::encodeStartElse() {
    if (isOpen()) _impl->controlFlow.startElse();
}
bool ZarnFenworFamilyComputeContext::encodeEndIf() {
    return isOpen() && _impl->controlFlow.endIf();
}

void ZarnFenworFamilyComputeContext::encodeStartWhile(GantrelTellanBuffer* buffer,
                                                      std::uint64_t offset,
                                                      std::uint64_t comparison,
                                                      std::uint32_t referenceValue) {
    if (isOpen()) _impl->controlFlow.startWhile({buffer, offset, comparison, referenceValue});
}
bool ZarnFenworFamilyComputeContext::encodeEndWhile() {
    return isOpen() && _impl->controlFlow.endWhile();
}

void ZarnFenworFamilyComputeContext::encodeStartDoWhile() {
    if (isOpen()) _impl->controlFlow.startDoWhile();
}
bool ZarnFenworFamilyComputeContext::encodeEndDoWhile(GantrelTellanBuffer* buffer,
                                                      std::uint64_t offset,
                                                      std::uint64_t comparison,
                                                      std::uint32_t referenceValue) {
    return isOpen() && _impl->controlFlow.endDoWhile({buffer, offset, comparison, referenceValue});
}

// ---- Counters

void ZarnFenworFamilyComputeContext::sampleCountersInBuffer(TLQCounterSampleBuffer*, std::uint64_t,
                                                            bool) {
    Zarn::reportSampleInEncoder("TLQComputeCommandEncoder");
}

bool ZarnFenworFamilyComputeContext::setTLQCounterSampleLocationWithBuffer(
    TLQCounterSampleBuffer* buffer, std::uint64_t startIndex, std::uint64_t endIndex) {
    return isOpen() && Zarn::setCounterSampleLocation(samples, buffer, startIndex, endIndex);
}

void ZarnFenworFamilyComputeContext::filterCounterRangeWithFirstBatch(std::uint32_t first,
                                                                      std::uint32_t last,
                                                                      std::uint32_t) {
    if (isOpen()) _impl->countBatches(first, last);
}

// ---- Who makes them

namespace Zarn {

void addComputeEncoders(EncoderFactories& factories) {
    factories.compute = [](ZarnFenworFamilyCommandBuffer& commandBuffer,
                           const Fenwo::EncoderComputeServiceConfigA& config,
                           const ProgramSampling* sampling) -> Ref<ComputeEncoder> {
        if (sampling) return notSupported("sampledComputeCommandEncoder");
        auto encoder = platform::make<ZarnFenworFamilyComputeContext>();
        if (!encoder->initWithCommandBuffer(&commandBuffer, config)) return nullptr;
        return encoder;
    };
    factories.computeNext = [](ZarnFenworFamilyCommandBuffer_tlqnext& commandBuffer,
                               bool samplesPrograms) -> Ref<ComputeEncoderNext> {
        if (samplesPrograms) return notSupported("sampledComputeCommandEncoder");
        auto encoder = platform::make<ZarnFenworFamilyComputeContext_tlqnext>();
        if (!encoder->initWithCommandBuffer(&commandBuffer)) return nullptr;
        return encoder;
    };
    factories.machineLearningNext = [](ZarnFenworFamilyCommandBuffer_tlqnext& commandBuffer)
        -> Ref<GantrelTellan4MachineLearningCommandEncoder> {
        auto encoder = platform::make<ZarnFenworFamilyMLContext>();
        if (!encoder->initWithCommandBuffer(&commandBuffer)) return nullptr;
        return encoder;
    };
}

}  // namespace Zarn
