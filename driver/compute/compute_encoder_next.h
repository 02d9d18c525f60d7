/// The compute encoder of version 4. Resources come in an argument table and are resident through
/// residency sets, so it binds nothing itself. Each encoder is a pass of its own.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/blit/blit_operations.h"
#include "driver/blit/uber_blit.h"
#include "driver/compute/compute_context.h"
#include "driver/resources/pooled_allocator.h"
#include "driver/submission/command_buffer_next.h"
#include "driver/submission/encoder_interface.h"
#include "platform/gantrel/argument_table.h"

class ZarnFenworFamilyComputeContext_tlqnext final
    : public Zarn::BlitOperations<Zarn::ComputeEncoderNext> {
public:
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer);
    void endEncoding() override;

    // ---- Dispatches

    void setArgumentTable(_TLQ4ArgumentTable* table) override;
    void setComputePipelineState(_TLQComputePipelineState* pipeline) override;
    void setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) override;
    void setImageblockWidth(std::uint64_t width, std::uint64_t height) override;
    void setToolsDispatchBufferSPI(std::uint64_t address, std::int32_t index) override;
    void dispatchThreadgroups(TLQSize threadgroups, TLQSize threadsPerThreadgroup) override;
    void dispatchThreads(TLQSize threads, TLQSize threadsPerThreadgroup) override;
    void dispatchThreadgroupsWithIndirectBuffer(std::uint64_t address,
                                                TLQSize threadsPerThreadgroup) override;
    void dispatchThreadsWithIndirectBuffer(std::uint64_t address) override;

    // ---- Copies, beside those that blit encoders have too

    using BlitOperations::fillTexture;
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
    void filterCounterRangeWithFirstBatch(std::uint32_t first, std::uint32_t last,
                                          std::uint32_t filterIndex) override;
    bool commandBatchIdRangeMin(std::uint32_t* minimum, std::uint32_t* maximum) override {
        return isOpen() && _impl->common.userDrawTokenIndex(minimum, maximum);
    }
    std::uint32_t commandBatchIdOffset() const override { return 0; }

    Zarn::ComputeContext& impl() { return *_impl; }

private:
    void addTimestamp(Zarn::ComputeContext::TimestampPlace place, TLQCounterHeap* heap,
                      std::uint64_t index);
    Zarn::BlitCommands& commandsFor(const GantrelTellanTexture*,
                                    const GantrelTellanTexture*) override {
        return kernels();
    }
    Zarn::QSLBlitDispatchContext& kernels() override;

    Zarn::Recycled<Zarn::EncoderComputeContext> _impl{nullptr, {nullptr}};
    std::optional<Zarn::QSLBlitDispatchContext> _blits;  ///< since the first one
    Ref<_TLQ4ArgumentTable> _table;
    std::uint64_t _stages = 0;
};
