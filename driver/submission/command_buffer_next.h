/// The command buffer of version 4: made by the device, begun on a command allocator, committed by
/// a queue together with others. Each request gets a new encoder. The parts of a render pass that
/// goes on in other encoders wait here until the queue joins them.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "driver/submission/command_buffer_state.h"
#include "driver/submission/encoder_interface.h"
#include "driver/submission/resource_group_usage.h"
#include "platform/gantrel/command_buffer.h"

class ZarnFenworFamilyDevice;

class ZarnFenworFamilyCommandBuffer_tlqnext final : public GantrelTellan4CommandBuffer {
public:
    bool initWithDevice(ZarnFenworFamilyDevice* device);

    Zarn::CommandBuffer& impl() { return _impl; }

    using GantrelTellan4CommandBuffer::beginCommandBufferWithAllocator;
    void beginCommandBufferWithAllocator(GantrelTellan4CommandAllocator* allocator,
                                         platform::Object* options) override;
    void endCommandBuffer() override;

    // ---- Encoders

    Ref<GantrelTellan4RenderCommandEncoder> renderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* descriptor) override;
    /// `options`: whether the pass goes on from the command buffer before, or in the next one.
    Ref<GantrelTellan4RenderCommandEncoder> renderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* descriptor, std::uint64_t options) override;
    Ref<GantrelTellan4ComputeCommandEncoder> computeCommandEncoder() override;
    Ref<GantrelTellan4MachineLearningCommandEncoder> machineLearningCommandEncoder() override;

    // Program sampling of version 4 has no buffer.
    Ref<GantrelTellan4RenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* descriptor) override;
    Ref<GantrelTellan4RenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* descriptor, GantrelTellanBuffer* programInfoBuffer,
        std::uint64_t capacity) override;
    Ref<GantrelTellan4ComputeCommandEncoder> sampledComputeCommandEncoder() override;
    Ref<GantrelTellan4ComputeCommandEncoder> sampledComputeCommandEncoder(
        GantrelTellanBuffer* programInfoBuffer, std::uint64_t capacity) override;

    // ---- Small passes of its own

    void resolveCounterHeap(TLQCounterHeap* heap, TLQRange range, GantrelTellanBuffer* buffer,
                            std::uint64_t offset, GantrelTellanFence* waitFence,
                            GantrelTellanFence* updateFence) override;
    void resolveCounterHeap(TLQCounterHeap* heap, TLQRange range, TLQ4BufferRange bufferRange,
                            GantrelTellanFence* waitFence,
                            GantrelTellanFence* updateFence) override;
    void writeTimestampIntoHeap(TLQCounterHeap* heap, std::uint64_t index) override;
    /// An empty pass that carries barriers.
    void encodeSyncCompute(std::uint32_t backFacingAfter, std::uint32_t backFacingBefore,
                           std::uint32_t frontFacingAfter, std::uint32_t frontFacingBefore);

    // ---- For the queue

    /// What render encoders left of passes that they share with others, in their order.
    const std::vector<std::unique_ptr<Zarn::MergeableRender>>& mergeableRenders() const {
        return _mergeableRenders;
    }
    void keepMergeableRender(std::unique_ptr<Zarn::MergeableRender> render);
    void releaseMergeableRenders() { _mergeableRenders.clear(); }
    /// Before it is reset: what it has encoded keeps the programs that it uses.
    void leavePrograms();

    /// Maps sparse textures for the queue; made when first asked for. None: "not supported".
    Zarn::SparseMappingEncoder* internalSparseMappingEncoder();
    void commitEncoder() override;

protected:
    ~ZarnFenworFamilyCommandBuffer_tlqnext() override;

private:
    const Zarn::EncoderFactories& encoders() const;
    Ref<Zarn::ComputeEncoderNext> newComputeEncoder(const char* method,
                                                    bool samplesPrograms = false);
    Ref<GantrelTellan4RenderCommandEncoder> newRenderEncoder(const char* method,
                                                             TLQRenderPassDescriptor* descriptor,
                                                             std::uint64_t options,
                                                             bool samplesPrograms = false);
    void resolveCounterHeap(TLQCounterHeap* heap, TLQRange range, std::uint64_t address,
                            GantrelTellanBuffer* buffer, GantrelTellanFence* waitFence,
                            GantrelTellanFence* updateFence);
    /// Nothing can be encoded behind a render pass that is still open; says so.
    bool refusesBehindOpenRender(const char* method) const;

    Zarn::CommandBuffer _impl;
    Zarn::ResourceGroupUsage _groupUsage;
    std::vector<std::unique_ptr<Zarn::MergeableRender>> _mergeableRenders;
    Ref<Zarn::SparseMappingEncoder> _internalSparseMappingEncoder;
};
