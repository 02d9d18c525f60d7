/// The compute encoder of version 4. Resources come in an argument table and are resident through
/// residency sets, so it binds nothing itself. Each encoder is a pass of its own.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/blit/hardware_blits.h"
#include "driver/blit/uber_blit.h"
#include "driver/compute/compute_operations.h"
#include "driver/programs/argument_table_next.h"
#include "driver/submission/command_buffer_next.h"
#include "driver/submission/encoder_interface.h"

// Checks of what applications say come from ComputeOperations, copies from BlitOperations beneath
// it. This class overrides what depends on version 4, and all of it works on the one context that
// ComputeOperations holds in `_impl`.
class ZarnFenworFamilyComputeContext_tlqnext
    : public Zarn::ComputeOperations<Zarn::BlitOperations<Zarn::ComputeEncoderNext>> {
public:
    /// Applications may forget to end it: its record is closed all the same.
    ~ZarnFenworFamilyComputeContext_tlqnext() override {
        // Without a command buffer there is no pass to close. Called from a destructor,
        // endEncoding() is this class's own version, even if a derived class overrides it.
        if (_commandBuffer) endEncoding();
    }
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer);
    // It also runs from the destructor, so no exception may leave it: that would terminate the
    // process.
    void endEncoding() override;

    // ---- Dispatches

    void setArgumentTable(_TLQ4ArgumentTable* table) override;
    // The index is signed because toolsSlot() counts backwards: 0 is the last slot, -1 the one
    // before it, and positive numbers name none.
    void setToolsDispatchBufferSPI(std::uint64_t address, std::int32_t index) override;
    /// Residency sets have it all.
    void useResources(GantrelTellanResource* const*, std::uint64_t, std::uint64_t) override {}
    // The number of threadgroups lies in GPU memory, so it cannot be checked while encoding as
    // dispatchThreadgroups() does. Only the size of a threadgroup is known here.
    void dispatchThreadgroupsWithIndirectBuffer(std::uint64_t address,
                                                TLQSize threadsPerThreadgroup) override;
    // Neither size is an argument, so the CPU knows neither of them while encoding.
    void dispatchThreadsWithIndirectBuffer(std::uint64_t address) override;
    using ComputeOperations::executeCommandsInBuffer;
    // The range is read from memory and cannot be clamped here to the size of the buffer, as the
    // overload with a TLQRange does. Without the using declaration above, this override would hide
    // that overload.
    void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                 std::uint64_t rangeAddress) override;

    // ---- Copies, beside those that blit encoders have too

    using ComputeOperations::fillTexture;
    void fillTexture(GantrelTellanTexture* texture, std::uint64_t level, std::uint64_t slice,
                     TLQRegion region, const TLQClearColor& color,
                     std::uint64_t pixelFormat) override;

    // ---- Order

    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before,
                                 std::uint64_t options) override;
    void barrierAfterStages(std::uint64_t after, std::uint64_t beforeQueue,
                            std::uint64_t options) override;
    void barrierAfterEncoderStages(std::uint64_t after, std::uint64_t before,
                                   std::uint64_t options) override;
    std::uint64_t stages() override;
    void waitForFence(GantrelTellanFence* fence, std::uint64_t beforeStages) override;
    void updateFence(GantrelTellanFence* fence, std::uint64_t afterStages) override;
    void encodeSyncCompute(std::uint32_t backFacingAfter, std::uint32_t backFacingBefore,
                           std::uint32_t frontFacingAfter,
                           std::uint32_t frontFacingBefore) override;

    // ---- Counters

    void writeTimestampWithGranularity(std::uint64_t granularity, TLQCounterHeap* heap,
                                       std::uint64_t index) override;
    void writeCommandBufferTimestamp(TLQCounterHeap* heap, std::uint32_t index) override;
    void internalResolveCounterHeap(TLQCounterHeap* heap, std::uint64_t offset, std::uint64_t size,
                                    std::uint64_t address, GantrelTellanBuffer* buffer) override;

private:
    // This and the other private overrides are hooks: the base classes reach them through virtual
    // calls, users of this class cannot.
    void launchStructureProgram(_TLQComputePipelineState& program,
                                GantrelTellanBuffer& argument) override;
    // The index has 64 bits, so those of both public timestamp methods fit without being cut off.
    void addTimestamp(Zarn::ComputeContext::TimestampPlace place, TLQCounterHeap* heap,
                      std::uint64_t index);
    void noticeBlit() override;
    Zarn::BlitWay commandsFor(const GantrelTellanTexture* texture,
                              const GantrelTellanTexture* other) override;
    Zarn::QSLBlitDispatchContext& kernels() override;

    // Both helpers for copies are optional, so an encoder that never copies need not construct
    // them. Their storage is part of the encoder, and pointers to them must not outlive it.
    std::optional<Zarn::QSLBlitDispatchContext> _blits;  ///< since the first one
    std::optional<Zarn::Fenwo::BlitDispatchContext> _hardwareBlits;
    TLQSampleBufferAttachment _noSamples;
    // Null until there is a table. It is a plain pointer, so destroying this member does not
    // release the table.
    ZarnFenworFamilyArgumentTable_tlqnext* _table = nullptr;
    std::uint64_t _stages = 0;
    bool _hasBlits = false;
};
