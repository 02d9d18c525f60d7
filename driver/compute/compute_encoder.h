/// The compute encoder of the classic API. It keeps what the application binds and hands dispatches
/// to its context; ended, it stays open for more work until its command buffer decides otherwise.
#pragma once

#include <cstdint>
#include <functional>
#include <unordered_map>

#include "driver/compute/compute_operations.h"
#include "driver/programs/stage_setters.h"
#include "driver/submission/command_buffer.h"
#include "driver/submission/encoder_interface.h"
#include "platform/gantrel/task_encoder.h"

// An encoder passes through three states: open; ended with its pass still open in _impl; and
// closed with _impl empty. Encoding belongs to the first, canContinue and reInitWithCommandBuffer
// to the second. Methods must therefore ask isOpen() and not just whether _impl is there, or they
// would add work to an encoder that has ended.
class ZarnFenworFamilyComputeContext : public Zarn::ComputeOperations<Zarn::ComputeEncoder>,
                                       public GantrelTaskEncoder {
public:
    /// Applications may forget to end it: its record is closed all the same.
    ~ZarnFenworFamilyComputeContext() override {
        // Without a command buffer there is no record to close, and _impl may be empty.
        if (!_commandBuffer) return;
        // The same order as in endEncoding: first the encoder, then the pass around it. Here the
        // pass is never left open for others, since this object is going away.
        _impl->endEncoder();
        deferredEndEncoding();
    }
    // Must succeed before anything is encoded, because it makes the context that the other methods
    // use.
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                               const Zarn::Fenwo::EncoderComputeServiceConfigA& config);

    // ---- Its life

    void endEncoding() override;
    // Ends the pass that endEncoding may have left open. After it canContinue is false for good,
    // as _impl is gone.
    void deferredEndEncoding() override;
    bool canContinue() const override;
    // _sampled has to be in place before initWithCommandBuffer, which hands it to the context
    // once.
    bool samplesPrograms() const override { return bool(_sampled); }
    // Call it only while canContinue is true. The sampling argument is not used by this class.
    void reInitWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                                 const Zarn::Fenwo::EncoderComputeServiceConfigA& config,
                                 const Zarn::ProgramSampling* sampling) override;
    // Starts the compute pass afresh unless a condition is open.
    void insertSplit() override;
    // The same number that the context receives as its encoder identifier, so the two can be
    // matched.
    std::uint64_t getDriverUniqueID() const override { return globalTraceObjectID(); }

    // ---- Dispatches

    std::uint64_t dispatchType() const override;
    void dispatchThreadgroupsWithIndirectBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                                TLQSize threadsPerThreadgroup) override;
    void dispatchThreadsWithIndirectBuffer(GantrelTellanBuffer* buffer,
                                           std::uint64_t offset) override;
    using ComputeOperations::executeCommandsInBuffer;
    // The using declaration before it keeps the inherited overloads visible; this override alone
    // would hide them.
    void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                 GantrelTellanBuffer* rangeBuffer, std::uint64_t offset) override;

    // May be null, so callers have to test the result.
    Ref<platform::Data> newKernelDebugInfo() override;

    // ---- Bindings

#define SETTER(name, parameters, arguments)          \
    void set##name parameters override {             \
        if (isOpen()) setters().set##name arguments; \
    }
#include "platform/gantrel/stage_setters.def"
#undef SETTER
    // This setter and the next three take an attribute stride and are written out by hand, beside
    // those that the list of setters generates. They follow the same rule: on a closed encoder
    // nothing is bound.
    void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t attributeStride,
                   std::uint64_t index) override {
        if (isOpen()) setters().setBuffer(buffer, offset, attributeStride, index);
    }
    void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                    const std::uint64_t* attributeStrides, TLQRange range) override {
        if (isOpen()) setters().setBuffers(buffers, offsets, attributeStrides, range);
    }
    void setBufferOffset(std::uint64_t offset, std::uint64_t attributeStride,
                         std::uint64_t index) override {
        if (isOpen()) setters().setBufferOffset(offset, attributeStride, index);
    }
    void setBytes(const void* bytes, std::uint64_t length, std::uint64_t attributeStride,
                  std::uint64_t index) override {
        if (isOpen()) setters().setBytes(bytes, length, attributeStride, index);
    }
    void setToolsDispatchBufferSPI(std::uint64_t address, std::int32_t index) override;
    void setStageInRegion(TLQRegion region) override;
    // Replaces what setStageInRegion bound, since both use the same slot; the later call wins.
    void setStageInRegionWithIndirectBuffer(GantrelTellanBuffer* buffer,
                                            std::uint64_t offset) override;
    /// Hints that change nothing here.
    void setThreadgroupDistributionMode(std::uint64_t) override {}
    void setThreadgroupDistributionModeWithClusterGroupIndex(std::uint64_t) override {}
    void setParallelExecution(bool) override {}
    // Stays false even after setParallelExecution(true), which is ignored.
    bool parallelExecution() const override { return false; }
    void enableNullBufferBinds(bool) override {
        if (isOpen()) _impl->bindings.nullBuffer = 0;
    }

    // ---- Residency

    void useResource(GantrelTellanResource* resource, std::uint64_t usage) override;
    // A shorthand for one useResource call per entry, all with the same usage; null entries are
    // skipped.
    void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                      std::uint64_t usage) override;
    void useHeap(_TLQHeap* heap) override;
    void useHeaps(_TLQHeap* const* heaps, std::uint64_t count) override;
    void useResidencySet(GantrelTellanResidencySet* set) override;
    void useResidencySets(GantrelTellanResidencySet* const* sets, std::uint64_t count) override;
    // The resources of the uses must not be null.
    void beginTask(std::span<const Use> uses) override;

    // ---- Order

    void updateFence(GantrelTellanFence* fence) override;
    void waitForFence(GantrelTellanFence* fence) override;
    void memoryBarrierWithScope(std::uint64_t scope) override;
    // The resources are passed on for notification only; the barrier itself is as wide as the one
    // with a scope.
    void memoryBarrierWithResources(GantrelTellanResource* const* resources,
                                    std::uint64_t count) override;
    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) override;
    void dispatchWaitFlush() override;
    void dispatchFlushInvalidate() override;
    void dispatchFlushOnly() override;
    void dispatchInvalidateOnly() override;
    void dispatchFenceOnly() override;
    void insertCompressedTextureReinterpretationFlush() override;

    // ---- Work side by side

    void setSubstream(std::uint32_t substream) override;
    void signalProgress(std::uint32_t value) override;
    void waitForProgress(std::uint32_t value) override;
    void beginVirtualSubstream() override;
    std::uint32_t nextVirtualSubstream() override;
    void endVirtualSubstream() override;
    void waitForVirtualSubstream(std::uint32_t substream) override;

    // ---- Conditions on the GPU

    void encodeStartIf(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t comparison,
                       std::uint32_t referenceValue) override;
    void encodeStartElse() override;
    // False means that the construct failed or that the encoder is closed.
    bool encodeEndIf() override;
    void encodeStartWhile(GantrelTellanBuffer* buffer, std::uint64_t offset,
                          std::uint64_t comparison, std::uint32_t referenceValue) override;
    bool encodeEndWhile() override;
    void encodeStartDoWhile() override;
    // The condition stands at the end, so a missing buffer shows in the result of this very call.
    bool encodeEndDoWhile(GantrelTellanBuffer* buffer, std::uint64_t offset,
                          std::uint64_t comparison, std::uint32_t referenceValue) override;

    // ---- Counters

    void sampleCountersInBuffer(TLQCounterSampleBuffer* buffer, std::uint64_t sampleIndex,
                                bool barrier) override;
    bool setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer* buffer,
                                               std::uint64_t startIndex,
                                               std::uint64_t endIndex) override;

    /// For an encoder that works through this one: what it still has to encode before the end.
    std::function<void()> beforeEnd;

private:
    // Needs _impl, so it is called only after isOpen() has been tested.
    void keep(platform::Object* object) { _impl->common.keep(object); }
    // Made anew for each call around the context's common state and bindings. It has no place to
    // be stored: what is bound lives in the context, and the setters are used up in the same
    // statement.
    Zarn::StageSetters setters() { return {_impl->common, _impl->bindings, Zarn::poolRecords}; }
    // Does nothing in a serial encoder. The caller tests isOpen() first.
    void memoryBarrier();
    // Checks the place of the value and gives a null buffer if a needed one is not there.
    Zarn::ComputeControlFlow::Condition condition(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                                  std::uint64_t comparison,
                                                  std::uint32_t referenceValue) const;

    /// Holds this encoder until its record is closed.
    ZarnFenworFamilyCommandBuffer* _owner = nullptr;
    // Set by updateFence and never cleared: with it set canContinue refuses, so no following
    // encoder finds it here.
    bool _fenceUpdated = false;
};

namespace Zarn {

/// Enters who makes compute encoders.
void addComputeEncoders(EncoderFactories& factories);

}  // namespace Zarn
