/// The render encoder of version 4. Resources come in argument tables and are resident through
/// residency sets, so it binds nothing itself. Its pass is closed when it ends, unless other
/// encoders began it or go on with it.
#pragma once

#include <array>
#include <cstdint>

#include "driver/render/render_operations.h"
#include "driver/render/suspended_passes.h"
#include "driver/submission/command_buffer_next.h"
#include "platform/gantrel/argument_table.h"

// Records draws whose indices and counts the application names by GPU address and length instead
// of by buffer object. A draw asks isOpen first, then takesIndices if it reads indices, and is
// then handed to the draws of the context in _impl. The shorter indexed forms end in the one with
// eight parameters, so the checks and conversions stand there once. The bits in _options tell
// whether the pass is shared with other encoders, and the destructor ends an encoder that still
// has its command buffer.
class ZarnFenworFamilyRenderContext_tlqnext
    : public Zarn::RenderOperations<Zarn::RenderEncoderNext> {
public:
    /// Applications may forget to end it: its record is closed all the same.
    ~ZarnFenworFamilyRenderContext_tlqnext() override {
        // A virtual call from a destructor stops at this class, so an endEncoding overridden
        // further down would not run here.
        if (_commandBuffer) endEncoding();
    }
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer,
                               TLQRenderPassDescriptor* descriptor, std::uint64_t options = 0);
    void endEncoding() override;
    // One of the two bits is enough: an encoder that just resumes a pass counts as well as one
    // that just suspends it.
    bool isMergeable() const override { return _options & mergeable; }

    void setArgumentTable(_TLQ4ArgumentTable* table, std::uint64_t stages) override;

    // ---- Draws with numbers and indices in memory

    using RenderOperations::executeCommandsInBuffer;
    // Declaring this form hides the inherited one with a TLQRange; the using-declaration above
    // brings that back.
    void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                 std::uint64_t indirectBuffer) override;
    void drawPrimitivesIndirectBuffer(std::uint64_t type, std::uint64_t indirectBuffer) override {
        if (isOpen()) _impl->draws.drawPrimitives(type, Zarn::DrawInMemory{indirectBuffer});
    }
    void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                               std::uint64_t indexType, std::uint64_t indexBuffer,
                               std::uint64_t indexBufferLength) override {
        // One instance, with base vertex and base instance 0. The form called here makes the
        // checks.
        drawIndexedPrimitives(type, indexCount, indexType, indexBuffer, indexBufferLength, 1, 0, 0);
    }
    void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                               std::uint64_t indexType, std::uint64_t indexBuffer,
                               std::uint64_t indexBufferLength,
                               std::uint64_t instanceCount) override {
        drawIndexedPrimitives(type, indexCount, indexType, indexBuffer, indexBufferLength,
                              instanceCount, 0, 0);
    }
    void drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                               std::uint64_t indexType, std::uint64_t indexBuffer,
                               std::uint64_t indexBufferLength, std::uint64_t instanceCount,
                               std::int64_t baseVertex, std::uint64_t baseInstance) override {
        const Zarn::IndexBuffer indices{{indexBuffer, indexBufferLength}, indexType};
        // The check sees the full 64-bit indexCount, before drawCount limits it for the draw
        // below.
        if (!isOpen() || !takesIndices(indices, indexCount)) return;
        // drawCount limits a count to 4294967295 instead of letting it wrap to a small one.
        // baseVertex may be negative and must not go through it: -3 read as unsigned would be
        // limited to 4294967295, which is -1 as a 32-bit signed number.
        _impl->draws.drawIndexedPrimitives(type, indices, Zarn::drawCount(indexCount),
                                           Zarn::drawCount(instanceCount), std::int32_t(baseVertex),
                                           Zarn::drawCount(baseInstance));
    }
    void drawIndexedPrimitivesIndirectBuffer(std::uint64_t type, std::uint64_t indexType,
                                             std::uint64_t indexBuffer,
                                             std::uint64_t indexBufferLength,
                                             std::uint64_t indirectBuffer) override {
        const Zarn::IndexBuffer indices{{indexBuffer, indexBufferLength}, indexType};
        // Without a count takesIndices gets its default of ~0, which stands for a number that is
        // still in memory.
        if (!isOpen() || !takesIndices(indices)) return;
        _impl->draws.drawIndexedPrimitives(type, indices, Zarn::DrawInMemory{indirectBuffer});
    }

    void drawMeshThreadgroupsWithIndirectBuffer(std::uint64_t indirectBuffer,
                                                TLQSize threadsPerObjectThreadgroup,
                                                TLQSize threadsPerMeshThreadgroup) override {
        // The form of drawMeshes that reads memory does not ask isOpen itself, yet takesThreads
        // reads _impl at once. Without this line a closed encoder would go through an empty
        // pointer.
        if (!isOpen()) return;
        drawMeshes({indirectBuffer}, threadsPerObjectThreadgroup, threadsPerMeshThreadgroup);
    }

    // ---- Order

    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before,
                                 std::uint64_t options) override;
    void barrierAfterStages(std::uint64_t after, std::uint64_t beforeQueue,
                            std::uint64_t options) override;
    void barrierAfterEncoderStages(std::uint64_t after, std::uint64_t before,
                                   std::uint64_t options) override;
    void updateFence(GantrelTellanFence* fence, std::uint64_t afterStages) override;
    void waitForFence(GantrelTellanFence* fence, std::uint64_t beforeStages) override;

    void writeTimestampWithGranularity(std::uint64_t granularity, std::uint64_t afterStage,
                                       TLQCounterHeap* heap, std::uint64_t index) override;

private:
    static constexpr std::uint64_t mergeable =
        TLQ4RenderEncoderOptionsSuspending | TLQ4RenderEncoderOptionsResuming;

    /// What others need to go on with the pass.
    std::unique_ptr<Zarn::SuspendedPass> suspendPass();

    // Zero has neither bit of mergeable, so without options the encoder shares its pass with
    // nobody.
    std::uint64_t _options = 0;
    Ref<Zarn::SharedPassMemory> _memory;  ///< of a pass that others share
};
