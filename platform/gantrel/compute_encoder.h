/// Bases of the encoders for compute work and for machine-learning work, in both versions of the
/// API. What the driver does not override reports "not supported".
#pragma once

#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_encoder.h"
#include "platform/gantrel/resource.h"
#include "platform/gantrel/structure_commands.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanAccelerationStructure;
class TLQCounterHeap;
class TLQCounterSampleBuffer;
class _TLQ4ArgumentTable;
class _TLQComputePipelineState;
class _TLQSamplerState;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

class GantrelTellanComputeCommandEncoder : public GantrelTellanCommandEncoder {
public:
    // ---- Dispatches

    virtual std::uint64_t dispatchType() const { return notSupported(__func__); }
    virtual void setComputePipelineState(_TLQComputePipelineState* pipeline) {
        notSupported(__func__);
    }
    virtual void dispatchThreadgroups(TLQSize threadgroups, TLQSize threadsPerThreadgroup) {
        notSupported(__func__);
    }
    virtual void dispatchThreads(TLQSize threads, TLQSize threadsPerThreadgroup) {
        notSupported(__func__);
    }
    // A size in memory is three numbers of 32 bits. Threads are followed by those of a threadgroup.

    virtual void dispatchThreadgroupsWithIndirectBuffer(GantrelTellanBuffer* buffer,
                                                        std::uint64_t offset,
                                                        TLQSize threadsPerThreadgroup) {
        notSupported(__func__);
    }
    virtual void dispatchThreadsWithIndirectBuffer(GantrelTellanBuffer* buffer,
                                                   std::uint64_t offset) {
        notSupported(__func__);
    }
    virtual void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                         TLQRange range) {
        notSupported(__func__);
    }
    virtual void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                         GantrelTellanBuffer* rangeBuffer, std::uint64_t offset) {
        notSupported(__func__);
    }

    /// Of the pipeline that is set, for debuggers.
    virtual Ref<platform::Data> newKernelDebugInfo() { return notSupported(__func__); }

    // ---- Bindings

    virtual void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                           std::uint64_t attributeStride, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                            TLQRange range) {
        notSupported(__func__);
    }
    virtual void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                            const std::uint64_t* attributeStrides, TLQRange range) {
        notSupported(__func__);
    }
    virtual void setBufferOffset(std::uint64_t offset, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setBufferOffset(std::uint64_t offset, std::uint64_t attributeStride,
                                 std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setBytes(const void* bytes, std::uint64_t length, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setBytes(const void* bytes, std::uint64_t length, std::uint64_t attributeStride,
                          std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setVisibleFunctionTable(GantrelTellanVisibleFunctionTable* table,
                                         std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setVisibleFunctionTables(GantrelTellanVisibleFunctionTable* const* tables,
                                          TLQRange range) {
        notSupported(__func__);
    }
    /// Emulated: programs find the visible function table behind it.
    void setIntersectionFunctionTable(GantrelTellanIntersectionFunctionTable* table,
                                      std::uint64_t index) {
        setVisibleFunctionTable(table ? table->visibleFunctionTable() : nullptr, index);
    }
    void setIntersectionFunctionTables(GantrelTellanIntersectionFunctionTable* const* tables,
                                       TLQRange range) {
        setVisibleFunctionTables(GantrelTablesBehind(tables, range.length).data(), range);
    }
    virtual void setAccelerationStructure(GantrelTellanAccelerationStructure* structure,
                                          std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setToolsDispatchBufferSPI(std::uint64_t address, std::int32_t index) {
        notSupported(__func__);
    }
    virtual void setTexture(GantrelTellanTexture* texture, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setTextures(GantrelTellanTexture* const* textures, TLQRange range) {
        notSupported(__func__);
    }
    virtual void setSamplerState(_TLQSamplerState* sampler, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setSamplerState(_TLQSamplerState* sampler, float lodMinClamp, float lodMaxClamp,
                                 std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setSamplerStates(_TLQSamplerState* const* samplers, TLQRange range) {
        notSupported(__func__);
    }
    virtual void setSamplerStates(_TLQSamplerState* const* samplers, const float* lodMinClamps,
                                  const float* lodMaxClamps, TLQRange range) {
        notSupported(__func__);
    }
    virtual void setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setImageblockWidth(std::uint64_t width, std::uint64_t height) {
        notSupported(__func__);
    }
    virtual void setStageInRegion(TLQRegion region) { notSupported(__func__); }
    virtual void setStageInRegionWithIndirectBuffer(GantrelTellanBuffer* buffer,
                                                    std::uint64_t offset) {
        notSupported(__func__);
    }
    virtual void setThreadgroupDistributionMode(std::uint64_t mode) { notSupported(__func__); }
    virtual void setThreadgroupDistributionModeWithClusterGroupIndex(std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setParallelExecution(bool enabled) { notSupported(__func__); }
    virtual bool parallelExecution() const { return notSupported(__func__); }
    virtual void enableNullBufferBinds(bool enabled) { notSupported(__func__); }

    // ---- Residency

    virtual void useResource(GantrelTellanResource* resource, std::uint64_t usage) {
        notSupported(__func__);
    }
    virtual void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                              std::uint64_t usage) {
        notSupported(__func__);
    }
    /// What lies there may be read, not written.
    virtual void useHeap(_TLQHeap* heap) { notSupported(__func__); }
    virtual void useHeaps(_TLQHeap* const* heaps, std::uint64_t count) { notSupported(__func__); }
    virtual void useResidencySet(GantrelTellanResidencySet* set) { notSupported(__func__); }
    virtual void useResidencySets(GantrelTellanResidencySet* const* sets, std::uint64_t count) {
        notSupported(__func__);
    }

    // ---- Order

    virtual void updateFence(GantrelTellanFence* fence) { notSupported(__func__); }
    virtual void waitForFence(GantrelTellanFence* fence) { notSupported(__func__); }
    virtual void memoryBarrierWithScope(std::uint64_t scope) { notSupported(__func__); }
    virtual void memoryBarrierWithResources(GantrelTellanResource* const* resources,
                                            std::uint64_t count) {
        notSupported(__func__);
    }
    virtual void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) {
        notSupported(__func__);
    }
    virtual void dispatchWaitFlush() { notSupported(__func__); }
    virtual void dispatchFlushInvalidate() { notSupported(__func__); }
    virtual void dispatchFlushOnly() { notSupported(__func__); }
    virtual void dispatchInvalidateOnly() { notSupported(__func__); }
    virtual void dispatchFenceOnly() { notSupported(__func__); }
    virtual void insertCompressedTextureReinterpretationFlush() { notSupported(__func__); }
    virtual void insertSplit() { notSupported(__func__); }

    // ---- Counters and tools

    virtual void sampleCountersInBuffer(TLQCounterSampleBuffer* buffer, std::uint64_t sampleIndex,
                                        bool barrier) {
        notSupported(__func__);
    }
    virtual bool setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer* buffer,
                                                       std::uint64_t startIndex,
                                                       std::uint64_t endIndex) {
        return notSupported(__func__);
    }
    virtual void filterCounterRangeWithFirstBatch(std::uint32_t first, std::uint32_t last,
                                                  std::uint32_t filterIndex) {
        notSupported(__func__);
    }
    /// The dispatches since the last call; false without any.
    virtual bool commandBatchIdRangeMin(std::uint32_t* minimum, std::uint32_t* maximum) {
        return notSupported(__func__);
    }
    virtual std::uint32_t commandBatchIdOffset() const { return notSupported(__func__); }
    virtual std::uint64_t getDriverUniqueID() const { return notSupported(__func__); }

    // ---- Substreams: work side by side in one encoder
    //
    // An encoder that was made with a count has four, 0 to 3; whoever waits for progress waits for
    // what stands before its signal. Any encoder can have virtual ones: the first begins with
    // `beginVirtualSubstream` and has number 0, each further one with `nextVirtualSubstream`, which
    // answers its number. Behind `endVirtualSubstream`, all of them are done.

    virtual void setSubstream(std::uint32_t substream) { notSupported(__func__); }
    virtual void signalProgress(std::uint32_t value) { notSupported(__func__); }
    virtual void waitForProgress(std::uint32_t value) { notSupported(__func__); }
    virtual void beginVirtualSubstream() { notSupported(__func__); }
    virtual std::uint32_t nextVirtualSubstream() { return notSupported(__func__); }
    virtual void endVirtualSubstream() { notSupported(__func__); }
    virtual void waitForVirtualSubstream(std::uint32_t substream) { notSupported(__func__); }

    // ---- Control flow on the GPU: the condition is read from a buffer
    //
    // An end answers false when something was wrong: a condition outside of its buffer, an end
    // without its beginning, a place between virtual substreams. Then nothing runs of all that lies
    // in the outermost construct, and only the answer tells.

    virtual void encodeStartIf(GantrelTellanBuffer* buffer, std::uint64_t offset,
                               std::uint64_t comparison, std::uint32_t referenceValue) {
        notSupported(__func__);
    }
    virtual void encodeStartElse() { notSupported(__func__); }
    virtual bool encodeEndIf() { return notSupported(__func__); }
    virtual void encodeStartWhile(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                  std::uint64_t comparison, std::uint32_t referenceValue) {
        notSupported(__func__);
    }
    virtual bool encodeEndWhile() { return notSupported(__func__); }
    virtual void encodeStartDoWhile() { notSupported(__func__); }
    virtual bool encodeEndDoWhile(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                  std::uint64_t comparison, std::uint32_t referenceValue) {
        return notSupported(__func__);
    }

protected:
    // The runtime wants to know of barriers; this host does nothing with it.
    void memoryBarrierNotificationWithScope(std::uint64_t) {}
    void memoryBarrierNotificationWithResources(GantrelTellanResource* const*, std::uint64_t) {}
};

/// Version 4: resources come in a table and are named by address.
class GantrelTellan4ComputeCommandEncoder : public GantrelTellan4CommandEncoder,
                                            public GantrelTellanCopies,
                                            public GantrelTellan4StructureCommands {
public:
    // ---- Dispatches

    virtual void setComputePipelineState(_TLQComputePipelineState* pipeline) {
        notSupported(__func__);
    }
    virtual void setArgumentTable(_TLQ4ArgumentTable* table) { notSupported(__func__); }
    virtual void setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void setImageblockWidth(std::uint64_t width, std::uint64_t height) {
        notSupported(__func__);
    }
    virtual void setToolsDispatchBufferSPI(std::uint64_t address, std::int32_t index) {
        notSupported(__func__);
    }
    virtual void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                              std::uint64_t usage) {
        notSupported(__func__);
    }
    using GantrelTellanCopies::fillTexture;
    /// The colour becomes a texel of `pixelFormat`; 0: of the texture's own.
    virtual void fillTexture(GantrelTellanTexture* texture, std::uint64_t level,
                             std::uint64_t slice, TLQRegion region, const TLQClearColor& color,
                             std::uint64_t pixelFormat = 0) {
        notSupported(__func__);
    }
    virtual void dispatchThreadgroups(TLQSize threadgroups, TLQSize threadsPerThreadgroup) {
        notSupported(__func__);
    }
    virtual void dispatchThreads(TLQSize threads, TLQSize threadsPerThreadgroup) {
        notSupported(__func__);
    }
    virtual void dispatchThreadgroupsWithIndirectBuffer(std::uint64_t address,
                                                        TLQSize threadsPerThreadgroup) {
        notSupported(__func__);
    }
    virtual void dispatchThreadsWithIndirectBuffer(std::uint64_t address) {
        notSupported(__func__);
    }
    virtual void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                         TLQRange range) {
        notSupported(__func__);
    }
    virtual void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                         std::uint64_t rangeAddress) {
        notSupported(__func__);
    }

    // ---- Order. Stages are those of the API; bit 1 of `options` asks for visibility at once.
    // Behind `barrierAfterQueueStages`, later encoders wait, too.

    virtual void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before,
                                         std::uint64_t options) {
        notSupported(__func__);
    }
    virtual void barrierAfterStages(std::uint64_t after, std::uint64_t beforeQueue,
                                    std::uint64_t options) {
        notSupported(__func__);
    }
    virtual void barrierAfterEncoderStages(std::uint64_t after, std::uint64_t before,
                                           std::uint64_t options) {
        notSupported(__func__);
    }
    virtual void updateFence(GantrelTellanFence* fence, std::uint64_t afterStages) {
        notSupported(__func__);
    }
    virtual void waitForFence(GantrelTellanFence* fence, std::uint64_t beforeStages) {
        notSupported(__func__);
    }
    /// What the encoder has done so far.
    virtual std::uint64_t stages() { return notSupported(__func__); }

    // ---- Counters

    /// `granularity` 1: between the dispatches before it and those behind. Else it may be taken
    /// when the encoder ends.
    virtual void writeTimestampWithGranularity(std::uint64_t granularity, TLQCounterHeap* heap,
                                               std::uint64_t index) {
        notSupported(__func__);
    }
    virtual void filterCounterRangeWithFirstBatch(std::uint32_t first, std::uint32_t last,
                                                  std::uint32_t filterIndex) {
        notSupported(__func__);
    }
    virtual bool commandBatchIdRangeMin(std::uint32_t* minimum, std::uint32_t* maximum) {
        return notSupported(__func__);
    }
    virtual std::uint32_t commandBatchIdOffset() const { return notSupported(__func__); }

protected:
    platform::Nothing notSupported(const char* method) const override {
        return GantrelTellanCommandEncoder::notSupported(method);
    }
    GantrelTellan4CommandBuffer* openCommandBuffer(const char* method) const override;
    void launchStructureProgram(_TLQComputePipelineState& program,
                                GantrelTellanBuffer& argument) override {
        notSupported(__func__);
    }
};

/// Runs networks on an engine of the host's own, which this host does not have. The GPU tells it
/// through an event that its turn has come, and goes on when it is done.
class GantrelTellan4MachineLearningCommandEncoder : public GantrelTellan4CommandEncoder {
public:
    /// Without an engine, nobody else would say that the work is done.
    GantrelTellan4MachineLearningCommandEncoder() { _event->signal(endEventValue()); }

    virtual void endEncodingWithSignalEvent(GantrelTellanEvent* signalEvent,
                                            GantrelTellanEvent* waitEvent,
                                            std::uint64_t signalValue, std::uint64_t waitValue) {
        notSupported(__func__);
    }
    virtual void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before,
                                         std::uint64_t options) {
        notSupported(__func__);
    }
    virtual void barrierAfterStages(std::uint64_t after, std::uint64_t beforeQueue,
                                    std::uint64_t options) {
        notSupported(__func__);
    }
    virtual void barrierAfterEncoderStages(std::uint64_t after, std::uint64_t before,
                                           std::uint64_t options) {
        notSupported(__func__);
    }
    virtual void updateFence(GantrelTellanFence* fence, std::uint64_t afterStages) {
        notSupported(__func__);
    }
    virtual void waitForFence(GantrelTellanFence* fence, std::uint64_t beforeStages) {
        notSupported(__func__);
    }

    GantrelTellanEvent* event() const { return _event.get(); }
    std::uint64_t startEventValue() const { return 1; }
    std::uint64_t endEventValue() const { return 2; }

private:
    const Ref<GantrelTellanEvent> _event = platform::make<GantrelTellanEvent>();
};

#pragma GCC diagnostic pop
