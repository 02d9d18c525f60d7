/// Encoders that only map sparse textures: that of the classic API, and the one with which queues
/// of version 4 map what an application asks them for.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/blit/sparse_operations.h"
#include "driver/compute/compute_context.h"
#include "driver/resources/pooled_allocator.h"
#include "driver/submission/command_buffer.h"
#include "driver/submission/command_buffer_next.h"
#include "driver/submission/encoder_interface.h"

namespace Zarn {

/// Hardware blits with a context of their own.
struct MappingContext {
    MappingContext(Device& device, CommandBuffer& commandBuffer, std::uint64_t encoderIdentifier,
                   WorkStage stage);

    Recycled<EncoderComputeContext> context;
    TLQSampleBufferAttachment samples;
    Fenwo::BlitDispatchContext blits;
};

/// Enters who makes them.
void addSparseEncoders(EncoderFactories& factories);

}  // namespace Zarn

class ZarnFenworFamilyResourceStateContext final
    : public Zarn::SparseOperations<GantrelTellanResourceStateCommandEncoder> {
public:
    /// Applications may forget to end it: its record is closed all the same.
    ~ZarnFenworFamilyResourceStateContext() override {
        if (_commandBuffer) endEncoding();
    }
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                               TLQResourceStatePassDescriptor* descriptor = nullptr);
    void endEncoding() override;

    using SparseOperations::updateTextureMapping;
    void updateTextureMapping(GantrelTellanTexture* texture, std::uint64_t mode,
                              const TLQRegion& region, std::uint64_t level, std::uint64_t slice,
                              _TLQHeap* heap, std::uint64_t rangeOffset) override;

    void updateFence(GantrelTellanFence* fence) override;
    void waitForFence(GantrelTellanFence* fence) override;
    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) override;

private:
    Zarn::Fenwo::BlitDispatchContext& mappings() override { return _impl->blits; }

    std::optional<Zarn::MappingContext> _impl;
};

class ZarnFenworFamilySparseMappingContext_tlqnext final : public Zarn::SparseMappingEncoder {
public:
    bool initWithCommandBufferForQueueSparseOperation(
        ZarnFenworFamilyCommandBuffer_tlqnext& commandBuffer);

    void updateTextureMappings(GantrelTellanTexture* texture, GantrelTellanHeap* heap,
                               const TLQ4TextureMappingOperation* operations,
                               std::uint64_t count) override;
    void copyTextureMappingsFromTexture(GantrelTellanTexture* source,
                                        GantrelTellanTexture* destination,
                                        const TLQ4TextureMappingCopy* operations,
                                        std::uint64_t count) override;
    void commitRecord() override;
    void destroyImpl() override;

private:
    void map(const Zarn::SparseTextureCommand& command, const char* method = __builtin_FUNCTION());

    std::optional<Zarn::MappingContext> _impl;
};
