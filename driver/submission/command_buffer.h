/// The command buffer of the classic API. Makes encoders, one open at a time, and remembers those
/// that the application has ended but whose record can still take more work. The framework keeps
/// what is written and submits it.
#pragma once

#include <cstdint>
#include <span>

#include "driver/submission/command_buffer_state.h"
#include "driver/submission/encoder_interface.h"
#include "driver/submission/resource_group_usage.h"
#include "platform/gantrel/command_buffer.h"

class ZarnFenworFamilyCommandQueue;
class ZarnFenworFamilyDevice;

class ZarnFenworFamilyCommandBuffer final : public GantrelTellanCommandBuffer {
public:
    bool initWithQueue(ZarnFenworFamilyCommandQueue* queue, bool retainedReferences);
    void configWithCommandBufferDescriptor(TLQCommandBufferDescriptor* descriptor);
    /// For a part of a parallel render pass: what the application said of `whole` holds here, too.
    void inherit(const ZarnFenworFamilyCommandBuffer& whole);

    ZarnFenworFamilyDevice& fenworDevice() const;
    Zarn::CommandBuffer& impl() { return _impl; }

    void validate() override {}
    void commit() override;
    void commitWithDeadline(std::uint64_t deadline) override;
    void fillCommandBufferArgs(GantrelCommandQueueCommandBufferArgs& args,
                               GantrelTellanCommandQueue* queue) override;
    std::uint64_t getSupportedAndEnabledErrorOptions() override;
    /// Whether the application wants to know how each encoder fared.
    bool reportsEncoders();
    void getDriverEncoderInfoData(
        const std::vector<Ref<TLQCommandBufferEncoderInfo>>& infos) override;

    // ---- Encoders that were ended but have their record open. They put themselves here.

    void setPreviousBlitCommandEncoder(Zarn::BlitEncoder* encoder) { _previousBlit = encoder; }
    void setPreviousComputeCommandEncoder(Zarn::ComputeEncoder* encoder) {
        _previousCompute = encoder;
    }
    void setPreviousRenderCommandEncoder(Zarn::RenderEncoder* encoder) {
        _previousRender = encoder;
    }
    /// Ends them all: no record is open any more.
    void commitEncoder() override;
    /// Encoders end at once.
    bool disableDeferredEndEncoding() const { return _disableDeferredEndEncoding; }
    void setDisableDeferredEndEncoding(bool disable) { _disableDeferredEndEncoding = disable; }

    bool captureProgramAddressTable() const { return _captureProgramAddressTable; }

    // ---- New encoders

    Ref<GantrelTellanBlitCommandEncoder> blitCommandEncoder() override;
    Ref<GantrelTellanBlitCommandEncoder> blitCommandEncoderWithDescriptor(
        TLQBlitPassDescriptor* descriptor) override;
    Ref<GantrelTellanResourceStateCommandEncoder> resourceStateCommandEncoder() override;
    Ref<GantrelTellanResourceStateCommandEncoder> resourceStateCommandEncoderWithDescriptor(
        TLQResourceStatePassDescriptor* descriptor) override;
    Ref<GantrelTellanDebugCommandEncoder> debugCommandEncoder() override;
    Ref<_TLQAccelerationStructureCommandEncoder> accelerationStructureCommandEncoder() override;
    Ref<_TLQAccelerationStructureCommandEncoder> accelerationStructureCommandEncoderWithDescriptor(
        TLQAccelerationStructurePassDescriptor* descriptor) override;

    Ref<GantrelTellanComputeCommandEncoder> computeCommandEncoder() override;
    Ref<GantrelTellanComputeCommandEncoder> computeCommandEncoderWithDescriptor(
        TLQComputePassDescriptor* descriptor) override;
    Ref<GantrelTellanComputeCommandEncoder> computeCommandEncoderWithDispatchType(
        std::uint64_t type) override;
    Ref<GantrelTellanComputeCommandEncoder> computeCommandEncoderWithDispatchType(
        std::uint64_t type, std::uint64_t substreamCount) override;
    Ref<GantrelTellanComputeCommandEncoder> sampledComputeCommandEncoderWithDescriptor(
        TLQComputePassDescriptor* descriptor, GantrelTellanBuffer* programInfoBuffer,
        std::uint64_t capacity) override;
    Ref<GantrelTellanComputeCommandEncoder> sampledComputeCommandEncoderWithDispatchType(
        std::uint64_t type, GantrelTellanBuffer* programInfoBuffer,
        std::uint64_t capacity) override;
    Ref<GantrelTellanComputeCommandEncoder> sampledComputeCommandEncoderWithProgramInfoBuffer(
        GantrelTellanBuffer* programInfoBuffer, std::uint64_t capacity) override;

    Ref<GantrelTellanRenderCommandEncoder> renderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* descriptor) override;
    Ref<GantrelTellanParallelRenderCommandEncoder> parallelRenderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* descriptor) override;
    Ref<GantrelTellanRenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(
        TLQRenderPassDescriptor* descriptor, GantrelTellanBuffer* programInfoBuffer,
        std::uint64_t capacity) override;
    /// For a parallel encoder: one of its pieces.
    Ref<GantrelTellanRenderCommandEncoder> subRenderCommandEncoder(
        const Zarn::RenderEncoderRequest& piece, const Zarn::ProgramSampling* sampling = nullptr);

    // ---- Resource groups: hints for the kernel's caches. Nothing happens after the commit.

    void setResourceGroups(TLQResourceGroup* const* groups, std::uint64_t count) override;
    void dropResourceGroups(TLQResourceGroup* const* groups, std::uint64_t count) override;
    void encodeCacheHintTag(std::uint64_t tag, TLQResourceGroup* const* groups,
                            std::uint64_t count) override;
    void encodeCacheHintFinalize(std::uint64_t tag, TLQResourceGroup* const* groups,
                                 std::uint64_t count) override;
    void encodeDashboardTagForResourceGroup(TLQResourceGroup* group) override;
    void encodeDashboardFinalizeForResourceGroup(TLQResourceGroup* group, std::uint64_t dashboard,
                                                 std::uint64_t value, std::uint64_t index) override;
    /// Four values at the most.
    void encodeDashboardFinalizeForResourceGroup(TLQResourceGroup* group, std::uint64_t dashboard,
                                                 const std::uint64_t* values,
                                                 const std::uint64_t* indices,
                                                 std::uint64_t count) override;

protected:
    ~ZarnFenworFamilyCommandBuffer() override;

private:
    ZarnFenworFamilyCommandQueue& fenworQueue() const;
    const Zarn::EncoderFactories& encoders() const;
    void checkPriority() const;
    void prepareDebugBuffer();
    std::span<const std::uint8_t> debugBuffer();

    void endPreviousRender(TLQRenderPassDescriptor* next);
    std::uint64_t allowedDispatchType(std::uint64_t type) const;
    void finalizeGroups(const char* method, std::uint64_t tag, TLQResourceGroup* const* groups,
                        std::uint64_t count);

    Ref<GantrelTellanComputeCommandEncoder> computeCommandEncoderWithConfig(
        const char* method, Zarn::Fenwo::EncoderComputeServiceConfigA config,
        const Zarn::ProgramSampling* sampling = nullptr);
    Ref<GantrelTellanRenderCommandEncoder> renderCommandEncoder(
        const char* method, const Zarn::RenderEncoderRequest& request,
        const Zarn::ProgramSampling* sampling);
    // Whether the remembered encoder can go on with the request; then its samples are those of
    // both.
    bool tryCoalescingPreviousComputeCommandEncoder(
        const Zarn::Fenwo::EncoderComputeServiceConfigA& config, bool samplesPrograms);
    bool tryCoalescingPreviousBlitCommandEncoder(TLQBlitPassDescriptor* descriptor);

    Zarn::CommandBuffer _impl;
    Zarn::ResourceGroupUsage _groupUsage;
    std::uint64_t _deadline = 0;
    std::uint32_t _deadlineNamespaceID = 0;
    bool _disableDeferredEndEncoding = false;
    bool _captureProgramAddressTable = false;
    bool _cloneIntersectionFunctionTablesPerDispatch = false;

    // They use what stands above until they are gone.
    Ref<Zarn::BlitEncoder> _previousBlit;
    Ref<Zarn::ComputeEncoder> _previousCompute;
    Ref<Zarn::RenderEncoder> _previousRender;
};
