/*
 * Turns calls of the classic compute API into work of the context in _impl. A method usually tests
 * isOpen() first, then checks that its arguments reach into their buffers, keeps what the GPU
 * reads later, and passes the rest on. Ending takes two steps: endEncoding closes the encoder but
 * may leave its compute pass open, so that reInitWithCommandBuffer can go on in the same pass, and
 * deferredEndEncoding ends the pass and drops _impl. Since _impl can outlive the open state,
 * isOpen() and a test of _impl are different questions. The factories at the end choose between
 * these encoders and sampled ones.
 */
#include "driver/compute/compute_encoder.h"

#include <utility>

#include "driver/compiler/compute_pipeline.h"
#include "driver/compute/compute_encoder_next.h"
#include "driver/compute/machine_learning_encoder.h"
#include "driver/compute/sampled_encoders.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/compute_variant.h"
#include "driver/resources/function_table.h"
#include "driver/resources/sampler_state.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/indirect.h"
#include "platform/runtime/within.h"

using Zarn::sizeOf;
namespace synchronise = Zarn::synchronise;

namespace {

/// Usages of the API: reading, writing, sampling.
std::uint32_t recordUsage(std::uint64_t usage) {
    // Bits outside these three count for nothing, so a usage of 0 or of other bits alone gives 0.
    constexpr std::uint64_t any =
        TLQResourceUsageRead | TLQResourceUsageWrite | TLQResourceUsageSample;
    // Write is tested first and wins: Read | Write and Write alone both become read-write, while
    // Sample alone falls through and becomes a read.
    if (usage & TLQResourceUsageWrite) return Zarn::resourceUsageReadWrite;
    return usage & any ? +Zarn::resourceUsageRead : 0;
}

/// What barriers find in the encoder's record beside dispatches.
std::uint32_t purposeOf(const TLQComputePassDescriptor* pass) {
    // The pass descriptor may be null. The 0 it then gives changes nothing where callers OR it
    // into workKindA.
    return pass && pass->usedForRaytracingEmulation
               ? std::uint32_t(Zarn::WorkStage::accelerationStructure)
               : 0;
}

}  // namespace

// ---- Its life

bool ZarnFenworFamilyComputeContext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer,
    const Zarn::Fenwo::EncoderComputeServiceConfigA& config) {
    // The base class goes first; if it refuses, no context is made and _impl stays empty.
    if (!ComputeEncoder::initWithCommandBuffer(commandBuffer)) return false;
    _owner = commandBuffer;
    auto& device = *commandBuffer->fenworDevice().impl();
    // The context gets the address of samples, not its contents, which are filled in further down.
    // canBeJoined goes with canContinue and reInitWithCommandBuffer, which let a later encoder use
    // the same pass.
    _impl = Zarn::makeRecycled<Zarn::EncoderComputeContext>(
        device.blocks->encoderContexts, device, commandBuffer->impl(),
        Zarn::ComputeContext::Configuration{
            .encoderIdentifier = globalTraceObjectID(),
            .concurrent = config.dispatchType == TLQDispatchTypeConcurrent,
            .canBeJoined = true,
            .substreamCount = config.substreamCount,
            .sampled = _sampled.get(),
            .samples = &samples});
    // Fences of this API name no stages, so the encoder's work is counted as dispatches once,
    // here.
    _impl->common.barriers.countAs(TLQ4StagesDispatch);
    _impl->common.barriers.workKindA |= purposeOf(config.passDescriptor);
    if (config.passDescriptor) {
        // This has to come before beginComputePass, so that the attachments are in place when the
        // pass opens.
        samples = Zarn::samplesOfEncoder(config.passDescriptor->sampleBufferAttachments);
    }
    _impl->beginComputePass();
    return true;
}

// Closes the encoder and decides whether its pass ends now or stays open for a following encoder.
// On an encoder that is not open it does nothing.
void ZarnFenworFamilyComputeContext::endEncoding() {
    if (!isOpen()) return;
    // The callback runs while the encoder is still open, because it may encode more. The member is
    // emptied before the call, so the callback cannot run a second time.
    if (const auto finish = std::exchange(beforeEnd, nullptr)) finish();
    // This ends the encoder only; the compute pass around it lasts until endComputePass.
    _impl->endEncoder();
    // A record that uses much already does not take more.
    const auto& resources = *_owner->commandBufferStorage()->resourceList;
    // Used entries are capacity less room, and a sixteenth of the capacity is enough to count as
    // full. With a capacity of 4096 the limit is 256: room for 3840 more means 256 used and full,
    // room for 3841 means 255 used and not full.
    const bool isFull = resources.capacity() - resources.room() >= resources.capacity() / 16;
    if (isFull || _owner->disableDeferredEndEncoding()) {
        deferredEndEncoding();
    } else {
        // _impl stays alive here with its pass open. The command buffer now has the encoder at
        // hand, to continue it or to call deferredEndEncoding.
        _owner->setPreviousComputeCommandEncoder(this);
    }
    ComputeEncoder::endEncoding();
}

// Ends the pass and gives up the context. A second call finds _impl empty and returns, so
// endEncoding, the destructor and the command buffer need not know who came first.
void ZarnFenworFamilyComputeContext::deferredEndEncoding() {
    if (!_impl) return;
    // The label is read only now. As reInitWithCommandBuffer clears it, a pass shared by several
    // encoders ends with the label of the last one.
    _impl->endComputePass(label());
    _impl.reset();
}

// Says whether another encoder may go on in this pass. That is refused once the pass has ended,
// after a fence update, inside an open condition, when substreams are in use, or when the barriers
// do not count all batches. Callers need this answer before reInitWithCommandBuffer, which uses
// _impl without testing it.
bool ZarnFenworFamilyComputeContext::canContinue() const {
    return _impl && !_fenceUpdated && !_impl->controlFlow.isOpen() &&
           _impl->substreams.count() == 0 && _impl->common.countsAllBatches();
}

// Starts a further encoder in the pass that is still open, without making a new context. Whatever
// belonged to the former encoder alone has to be reset here.
void ZarnFenworFamilyComputeContext::reInitWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer,
    const Zarn::Fenwo::EncoderComputeServiceConfigA& config, const Zarn::ProgramSampling*) {
    ComputeEncoder::initWithCommandBuffer(commandBuffer);
    // Label and pipeline belong to the former encoder; left in place, they would show up in the
    // next one, which has not set them.
    setLabel({});
    forgetPipeline();
    // The purpose is added, not replaced, since the pass still holds the former encoder's work as
    // well.
    _impl->common.barriers.workKindA |= purposeOf(config.passDescriptor);
    // The mark closes the former encoder's part, so it must come before beginNextEncoder. It is
    // made only for command buffers that report their encoders.
    if (commandBuffer->reportsEncoders()) _impl->markEndOfEncoder(globalTraceObjectID());
    // The dispatch type is passed again because a serial encoder may follow a concurrent one in
    // the same pass, or the other way round.
    _impl->beginNextEncoder(config.dispatchType == TLQDispatchTypeConcurrent,
                            globalTraceObjectID());
}

// Restarts the pass, except inside an open condition, whose start and end would otherwise lie in
// different passes.
void ZarnFenworFamilyComputeContext::insertSplit() {
    if (isOpen() && !_impl->controlFlow.isOpen()) _impl->restartComputePass();
}

// ---- Dispatches

std::uint64_t ZarnFenworFamilyComputeContext::dispatchType() const {
    // A closed encoder answers serial, whatever it was while open.
    return isOpen() && _impl->isConcurrent() ? TLQDispatchTypeConcurrent : TLQDispatchTypeSerial;
}

// The GPU reads the number of threadgroups from the buffer when it runs the dispatch; only the
// threads per threadgroup are known now and can be checked.
void ZarnFenworFamilyComputeContext::dispatchThreadgroupsWithIndirectBuffer(
    GantrelTellanBuffer* buffer, std::uint64_t offset, TLQSize threadsPerThreadgroup) {
    if (!isOpen() || !takesThreads(threadsPerThreadgroup)) return;
    // One whole size must lie at the offset. This check stands before the first use of the
    // buffer's address.
    if (!reaches(buffer, offset, sizeof(Zarn::ComputeSize))) return;
    // The command holds a bare address, so the buffer has to be kept for the time the GPU reads
    // it.
    keep(buffer);
    _impl->dispatchThreadgroupsFromMemory(buffer->gpuAddress() + offset, buffer,
                                          sizeOf(threadsPerThreadgroup));
}

void ZarnFenworFamilyComputeContext::dispatchThreadsWithIndirectBuffer(GantrelTellanBuffer* buffer,
                                                                       std::uint64_t offset) {
    // The threads per threadgroup are in GPU memory too, so the check is made with the smallest
    // size, one thread.
    if (!isOpen() || !takesThreads({1, 1, 1})) return;
    // Two sizes are read here, where the threadgroup form reads one and takes the other as a
    // parameter.
    if (!reaches(buffer, offset, 2 * sizeof(Zarn::ComputeSize))) return;
    keep(buffer);
    _impl->dispatchThreadsFromMemory(buffer->gpuAddress() + offset, buffer);
}

void ZarnFenworFamilyComputeContext::executeCommandsInBuffer(
    GantrelTellanIndirectCommandBuffer* commands, GantrelTellanBuffer* rangeBuffer,
    std::uint64_t offset) {
    if (!isOpen() ||
        !reaches(rangeBuffer, offset, sizeof(TLQIndirectCommandBufferExecutionRange))) {
        return;
    }
    keep(rangeBuffer);
    // The range goes along as an address together with the buffer it lies in; its contents are not
    // read here.
    execute(commands, {.address = rangeBuffer->gpuAddress() + offset, .resource = rangeBuffer});
}

// Gives null for a closed encoder and for one without a pipeline.
Ref<platform::Data> ZarnFenworFamilyComputeContext::newKernelDebugInfo() {
    return isOpen() && pipeline() ? pipeline()->variant->debugInfo() : nullptr;
}

// ---- Bindings

void ZarnFenworFamilyComputeContext::setToolsDispatchBufferSPI(std::uint64_t address,
                                                               std::int32_t index) {
    if (!isOpen()) return;
    const auto slot = Zarn::toolsSlot(index);
    // An index without a slot is reported here, before the slot is used below.
    if (!slot) return fail(__func__, "There is no such slot");
    // Only an address arrives, so there is no object to keep; its memory is the caller's concern.
    _impl->bindings.replaceAddress(*slot, address);
}

// ---- Sizes

void ZarnFenworFamilyComputeContext::setStageInRegion(TLQRegion region) {
    if (!isOpen()) return;
    const auto& [origin, size] = region;
    // A reference, so the words land in the driver's own record, which is then bound from there.
    auto& words = _impl->bindings.driver.stageInRegion;
    // Six words, origin before size: a region at (2, 0, 0) of 64 by 64 by 1 becomes 2, 0, 0, 64,
    // 64, 1.
    words = {std::uint32_t(origin.x),   std::uint32_t(origin.y),    std::uint32_t(origin.z),
             std::uint32_t(size.width), std::uint32_t(size.height), std::uint32_t(size.depth)};
    _impl->bindRecord(Zarn::ComputeSlot::stageInRegion, words);
}

void ZarnFenworFamilyComputeContext::setStageInRegionWithIndirectBuffer(GantrelTellanBuffer* buffer,
                                                                        std::uint64_t offset) {
    // Origin and size take two sizes' worth of memory, the same six values that setStageInRegion
    // writes itself.
    if (!isOpen() || !reaches(buffer, offset, 2 * sizeof(Zarn::ComputeSize))) return;
    keep(buffer);
    _impl->declareResource(*buffer, Zarn::resourceUsageRead);
    _impl->bindings.setBuffer(Zarn::ComputeSlot::stageInRegion, buffer, offset);
    // The region is known only to the GPU now, so the words of an earlier setStageInRegion are
    // cleared.
    _impl->bindings.driver.stageInRegion = {};
}

// ---- Residency

void ZarnFenworFamilyComputeContext::useResource(GantrelTellanResource* resource,
                                                 std::uint64_t usage) {
    // Null resources are passed over, which lets useResources take arrays with gaps.
    if (isOpen() && resource) _impl->declareResource(*resource, recordUsage(usage));
}

void ZarnFenworFamilyComputeContext::useResources(GantrelTellanResource* const* resources,
                                                  std::uint64_t count, std::uint64_t usage) {
    for (std::uint64_t i = 0; i < count; ++i) useResource(resources[i], usage);
}

void ZarnFenworFamilyComputeContext::useHeap(_TLQHeap* heap) {
    if (isOpen() && heap) _impl->declareHeap(*heap);
}

void ZarnFenworFamilyComputeContext::useHeaps(_TLQHeap* const* heaps, std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) useHeap(heaps[i]);
}

void ZarnFenworFamilyComputeContext::useResidencySet(GantrelTellanResidencySet* set) {
    if (!isOpen() || !set) return;
    // The set is kept as well as declared, while single resources and heaps are only declared.
    keep(set);
    _impl->declareResidencySet(*set);
}

void ZarnFenworFamilyComputeContext::useResidencySets(GantrelTellanResidencySet* const* sets,
                                                      std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) useResidencySet(sets[i]);
}

void ZarnFenworFamilyComputeContext::beginTask(std::span<const Use> uses) {
    if (!isOpen()) return;
    // The task begins before its uses are recorded, and it begins even if there are none. Entries
    // must not be null, as they are dereferenced untested.
    _impl->beginTask();
    for (const auto& [resource, usage] : uses) _impl->useForTask(*resource, recordUsage(usage));
}

// ---- Order

void ZarnFenworFamilyComputeContext::updateFence(GantrelTellanFence* fence) {
    if (!isOpen() || !fence) return;
    _impl->updateFence(*fence);
    // From now on canContinue answers no, so no further encoder joins this pass.
    _fenceUpdated = true;
}

void ZarnFenworFamilyComputeContext::waitForFence(GantrelTellanFence* fence) {
    if (isOpen() && fence) _impl->waitForFence(*fence);
}

/// Serial dispatches have a barrier each.
void ZarnFenworFamilyComputeContext::memoryBarrier() {
    // _impl is used untested: both callers have asked isOpen() before.
    if (_impl->isConcurrent()) _impl->memoryBarrier();
}

// The scope does not narrow the barrier; it only goes to the notification. The form with resources
// works the same way.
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
    if (isOpen()) _impl->waitForQueue(after, before);
}

// This and the following synchronisations are encoded in serial encoders too, unlike
// memoryBarrier.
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
    if (isOpen()) _impl->waitForProgress(value);
}
void ZarnFenworFamilyComputeContext::beginVirtualSubstream() {
    if (isOpen()) _impl->beginVirtualSubstreams();
}
// A closed encoder answers 0.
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

/// Without a buffer the construct fails, which its end answers.
Zarn::ComputeControlFlow::Condition ZarnFenworFamilyComputeContext::condition(
    GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t comparison,
    std::uint32_t referenceValue) const {
    // Never and Always are decided without memory, so they may come without a buffer.
    const bool isRead =
        comparison != TLQCompareFunctionNever && comparison != TLQCompareFunctionAlways;
    // The whole 32-bit value must fit: in a buffer of 16 bytes offset 12 is there, offset 13 is
    // not.
    const bool isThere =
        buffer && platform::isWithin(offset, sizeof referenceValue, buffer->length());
    // A value that would be read but is not there turns the buffer into null.
    return {isRead && !isThere ? nullptr : buffer, offset, comparison, referenceValue};
}

void ZarnFenworFamilyComputeContext::encodeStartIf(GantrelTellanBuffer* buffer,
                                                   std::uint64_t offset, std::uint64_t comparison,
                                                   std::uint32_t referenceValue) {
    if (isOpen()) _impl->controlFlow.startIf(condition(buffer, offset, comparison, referenceValue));
}
void ZarnFenworFamilyComputeContext::encodeStartElse() {
    if (isOpen()) _impl->controlFlow.startElse();
}
// Also false on a closed encoder. The start calls return nothing, so this is where a caller learns
// that the construct failed.
bool ZarnFenworFamilyComputeContext::encodeEndIf() {
    return isOpen() && _impl->controlFlow.endIf();
}

void ZarnFenworFamilyComputeContext::encodeStartWhile(GantrelTellanBuffer* buffer,
                                                      std::uint64_t offset,
                                                      std::uint64_t comparison,
                                                      std::uint32_t referenceValue) {
    if (isOpen())
        _impl->controlFlow.startWhile(condition(buffer, offset, comparison, referenceValue));
}
bool ZarnFenworFamilyComputeContext::encodeEndWhile() {
    return isOpen() && _impl->controlFlow.endWhile();
}

// The body runs before the first test, so the condition comes with encodeEndDoWhile.
void ZarnFenworFamilyComputeContext::encodeStartDoWhile() {
    if (isOpen()) _impl->controlFlow.startDoWhile();
}
bool ZarnFenworFamilyComputeContext::encodeEndDoWhile(GantrelTellanBuffer* buffer,
                                                      std::uint64_t offset,
                                                      std::uint64_t comparison,
                                                      std::uint32_t referenceValue) {
    return isOpen() &&
           _impl->controlFlow.endDoWhile(condition(buffer, offset, comparison, referenceValue));
}

// ---- Counters

void ZarnFenworFamilyComputeContext::sampleCountersInBuffer(TLQCounterSampleBuffer*, std::uint64_t,
                                                            bool) {
    // The request is only reported; no sample is taken and the arguments are not looked at.
    Zarn::reportSampleInEncoder("TLQComputeCommandEncoder");
}

bool ZarnFenworFamilyComputeContext::setTLQCounterSampleLocationWithBuffer(
    TLQCounterSampleBuffer* buffer, std::uint64_t startIndex, std::uint64_t endIndex) {
    // Changes the same samples whose address the context received in initWithCommandBuffer.
    return isOpen() && Zarn::setCounterSampleLocation(samples, buffer, startIndex, endIndex);
}

// ---- Who makes them

namespace Zarn {

// Fills in the factories for the classic encoder, the next one and the machine learning one. Each
// gives null if its encoder cannot be initialised.
void addComputeEncoders(EncoderFactories& factories) {
    factories.compute = [](ZarnFenworFamilyCommandBuffer& commandBuffer,
                           const Fenwo::EncoderComputeServiceConfigA& config,
                           const ProgramSampling* sampling) -> Ref<ComputeEncoder> {
        // With sampling asked for, the encoder is made elsewhere and the plain class is not used.
        if (sampling) return newSampledComputeEncoder(commandBuffer, config, *sampling);
        auto encoder = platform::make<ZarnFenworFamilyComputeContext>();
        if (!encoder->initWithCommandBuffer(&commandBuffer, config)) return nullptr;
        return encoder;
    };
    factories.computeNext = [](ZarnFenworFamilyCommandBuffer_tlqnext& commandBuffer,
                               bool samplesPrograms) -> Ref<ComputeEncoderNext> {
        if (samplesPrograms) return newSampledComputeEncoder(commandBuffer);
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
