/*
 * Writes one machine-learning record into a command buffer. Initialisation opens the record and
 * keeps _work, which points into it; barriers and fences are then gathered in _impl, and endMLPass
 * fills the record in, closes it and drops _impl. Calls that find the encoder closed have no
 * effect.
 */
#include "driver/compute/machine_learning_encoder.h"

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

using Zarn::MachineLearningCommandRec;

bool ZarnFenworFamilyMLContext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer) {
    if (!initWithCommandAllocator(commandBuffer->allocator())) return false;
    setCommandBuffer(commandBuffer);
    static constexpr Zarn::DataBufferConfigurations noDataBuffers{};
    auto& device = *static_cast<ZarnFenworFamilyDevice*>(commandBuffer->device())->impl();
    _impl.emplace(device, commandBuffer->impl(), *commandBuffer->commandBufferStorage(),
                  noDataBuffers, 0);
    // Only the place is taken now. The event values are not known until the encoder ends, when
    // endMLPass writes them here.
    _work =
        &_impl->record.newCommand<MachineLearningCommandRec>(Zarn::CommandType::machineLearning);
    _impl->barriers.workKindA |= std::uint32_t(Zarn::WorkStage::machineLearning);
    return true;
}

void ZarnFenworFamilyMLContext::endEncoding() {
    if (!isOpen()) return;
    // Without events from the caller, the encoder's own event serves both directions: the start
    // value is signalled and the end value is waited for.
    endMLPass({startEventValue(), endEventValue(), event()->eventPort(), event()->eventPort()});
}

void ZarnFenworFamilyMLContext::endEncodingWithSignalEvent(GantrelTellanEvent* signalEvent,
                                                           GantrelTellanEvent* waitEvent,
                                                           std::uint64_t signalValue,
                                                           std::uint64_t waitValue) {
    // Both events are needed. If one is missing, the values of the caller are dropped and the
    // encoder's own event is used.
    if (!signalEvent || !waitEvent) return endEncoding();
    if (!isOpen()) return;
    endMLPass({signalValue, waitValue, signalEvent->eventPort(), waitEvent->eventPort()});
}

// The order matters: _work lies in the record that _impl holds, so it is written before the record
// is closed and _impl is reset.
void ZarnFenworFamilyMLContext::endMLPass(const MachineLearningCommandRec& work) {
    *_work = work;
    // No pass follows that could carry what later work must see at once.
    auto& barriers = _impl->barriers;
    barriers.immediateBackFacing.merge(barriers.immediateFrontFacing);
    _impl->record.endCommand({});  // only other records have a label
    _impl.reset();
    GantrelTellan4MachineLearningCommandEncoder::endEncoding();
}

void ZarnFenworFamilyMLContext::barrierAfterQueueStages(std::uint64_t after, std::uint64_t before,
                                                        std::uint64_t options) {
    if (isOpen()) _impl->barriers.addBackFacingBarrier(after, before, options);
}

void ZarnFenworFamilyMLContext::barrierAfterStages(std::uint64_t after, std::uint64_t beforeQueue,
                                                   std::uint64_t options) {
    if (isOpen()) _impl->barriers.addFrontFacingBarrier(after, beforeQueue, options);
}

// The stages are ignored: the fence goes into the first set of updates whatever they are.
void ZarnFenworFamilyMLContext::updateFence(GantrelTellanFence* fence, std::uint64_t) {
    if (isOpen() && fence) _impl->fences.updates[0].insertFence(fence->_fenceIndex);
}

void ZarnFenworFamilyMLContext::waitForFence(GantrelTellanFence* fence, std::uint64_t) {
    if (isOpen() && fence) _impl->fences.waits[0].insertFence(fence->_fenceIndex);
}
