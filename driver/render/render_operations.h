/// What the render encoders of both versions of the API have in common: the pass with its
/// attachments, its state, and draws whose numbers the application says.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>

#include "driver/render/framebuffer.h"
#include "driver/render/render_context.h"
#include "driver/resources/depth_stencil_state.h"
#include "driver/resources/pooled_allocator.h"
#include "driver/submission/encoder_interface.h"

namespace Zarn {

/// Of the API's numbers. What is too large stays too large.
constexpr std::uint32_t drawCount(std::uint64_t count) {
    return std::uint32_t(std::min<std::uint64_t>(count, ~0u));
}

/// Telemetry counts some of them.
void countStoreAction(Device& device, std::size_t attachment, std::uint64_t action);

template <class Encoder>
class RenderOperations : public Encoder {
public:
    using Encoder::isOpen;

    // ---- Draws

    void drawPrimitives(std::uint64_t type, std::uint64_t vertexStart,
                        std::uint64_t vertexCount) override {
        RenderOperations::drawPrimitives(type, vertexStart, vertexCount, 1, 0);
    }
    void drawPrimitives(std::uint64_t type, std::uint64_t vertexStart, std::uint64_t vertexCount,
                        std::uint64_t instanceCount) override {
        RenderOperations::drawPrimitives(type, vertexStart, vertexCount, instanceCount, 0);
    }
    void drawPrimitives(std::uint64_t type, std::uint64_t vertexStart, std::uint64_t vertexCount,
                        std::uint64_t instanceCount, std::uint64_t baseInstance) override {
        if (!isOpen()) return;
        _impl->draws.drawPrimitives(type, drawCount(vertexStart), drawCount(vertexCount),
                                    drawCount(instanceCount), drawCount(baseInstance));
    }

    void drawMeshThreadgroups(TLQSize threadgroups, TLQSize threadsPerObjectThreadgroup,
                              TLQSize threadsPerMeshThreadgroup) override {
        drawMeshes(threadgroups, false, threadsPerObjectThreadgroup, threadsPerMeshThreadgroup);
    }
    void drawMeshThreads(TLQSize threads, TLQSize threadsPerObjectThreadgroup,
                         TLQSize threadsPerMeshThreadgroup) override {
        drawMeshes(threads, true, threadsPerObjectThreadgroup, threadsPerMeshThreadgroup);
    }

    // ---- Draws of indirect command buffers

    using Encoder::executeCommandsInBuffer;
    /// Behind its last command the buffer has none.
    void executeCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                 TLQRange range) override;

    // ---- Programs on tiles

    void dispatchThreadsPerTile(TLQSize threads) override { dispatchOnTiles(threads, {}, {}); }
    void dispatchThreadsPerTile(TLQSize threads, TLQRegion region) override {
        dispatchOnTiles(threads, region, {});
    }
    void dispatchThreadsPerTile(TLQSize threads, TLQRegion region,
                                std::uint32_t renderTargetArrayIndex) override {
        dispatchOnTiles(threads, region, renderTargetArrayIndex);
    }
    void setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t offset,
                                    std::uint64_t index) override;
    void setObjectThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) override;

    // ---- State

    void setRenderPipelineState(_TLQRenderPipelineState* pipeline) override;
    void setViewport(TLQViewport viewport) override { setViewports(&viewport, 1); }
    void setViewports(const TLQViewport* viewports, std::uint64_t count) override {
        if (isOpen() && hasPlaces(count)) _impl->state.setViewports({viewports, count});
    }
    void setScissorRect(TLQScissorRect rect) override { setScissorRects(&rect, 1); }
    void setScissorRects(const TLQScissorRect* rects, std::uint64_t count) override {
        if (isOpen() && hasPlaces(count)) _impl->state.setScissorRects({rects, count});
    }
    void setCullMode(std::uint64_t mode) override {
        if (isOpen()) _impl->state.setCullMode(mode);
    }
    void setFrontFacingWinding(std::uint64_t winding) override {
        if (isOpen()) _impl->state.setFrontFacingWinding(winding);
    }
    void setDepthClipMode(std::uint64_t mode) override {
        if (isOpen()) _impl->state.setDepthClipMode(mode);
    }
    void setDepthBias(float bias, float slopeScale, float clamp) override {
        if (isOpen()) _impl->state.setDepthBias(bias, slopeScale, clamp);
    }
    /// The GPU has no such test.
    void setDepthTestMinBound(float, float) override {}
    void setTriangleFillMode(std::uint64_t mode) override {
        if (isOpen()) _impl->state.setTriangleFillMode(mode);
    }
    void setLineWidth(float width) override {
        if (isOpen()) _impl->state.setLineWidth(width);
    }
    void setDepthStencilState(_TLQDepthStencilState* state) override {
        if (!isOpen()) return;
        _impl->state.setDepthStencilState(static_cast<ZarnFenworFamilyDepthStencilState*>(state));
    }
    void setStencilReferenceValue(std::uint32_t value) override {
        if (isOpen()) _impl->state.setStencilReferenceValues(value, value);
    }
    void setStencilFrontReferenceValue(std::uint32_t front, std::uint32_t back) override {
        if (isOpen()) _impl->state.setStencilReferenceValues(front, back);
    }
    void setBlendColorRed(float red, float green, float blue, float alpha) override {
        if (isOpen()) _impl->state.setBlendColor({red, green, blue, alpha});
    }
    void setColorAttachmentMap(TLQColorAttachmentMap* map) override {
        if (isOpen()) _impl->state.setColorAttachmentMap(map);
    }
    void setVisibilityResultMode(std::uint64_t mode, std::uint64_t offset) override;
    void setVertexAmplificationMode(std::uint64_t mode, std::uint64_t value) override;
    void setVertexAmplificationCount(
        std::uint64_t count, const TLQVertexAmplificationViewMapping* viewMappings) override;
    void setToolsDispatchBufferSPI(std::uint64_t address, std::uint64_t index,
                                   std::uint64_t stages) override;

    // ---- Attachments

    void setColorStoreAction(std::uint64_t action, std::uint64_t index) override;
    void setDepthStoreAction(std::uint64_t action) override {
        setStoreAction(depthIndex, action, __func__);
    }
    void setStencilStoreAction(std::uint64_t action) override {
        setStoreAction(stencilIndex, action, __func__);
    }
    bool isMemorylessRender() const override {
        return isOpen() && _impl->framebuffer.config.memoryless != 0;
    }
    std::uint64_t tileWidth() const override {
        return isOpen() ? _impl->framebuffer.geometry.tileWidth : 0;
    }
    std::uint64_t tileHeight() const override {
        return isOpen() ? _impl->framebuffer.geometry.tileHeight : 0;
    }

    // ---- Counters

    void filterCounterRangeWithFirstBatch(std::uint32_t first, std::uint32_t last,
                                          std::uint32_t) override {
        if (isOpen()) _impl->common.countBatches(first, last);
    }
    bool commandBatchIdRangeMin(std::uint32_t* minimum, std::uint32_t* maximum) override {
        return isOpen() && _impl->common.userDrawTokenIndex(minimum, maximum);
    }
    std::uint32_t commandBatchIdOffset() const override { return _batchCount; }

    RenderContext& impl() { return *_impl; }
    /// The record is closed: afterwards this encoder has no state any more.
    void releasePass();

protected:
    /// `framebuffers`: memory for one.
    void makeFramebuffer(const FramebufferDriverConfig& config, PassSize size,
                         RecycledBlocks::Framebuffers& framebuffers);
    /// What this encoder does of a pass that it shares with others.
    struct Share {
        std::uint64_t number = 0;  ///< in the pass, where encoders are numbered
        bool resumes = false, suspends = false;
    };
    /// `contexts`: memory for one. `storage`: where the encoder writes its commands.
    void beginPass(RecycledBlocks::Contexts& contexts, CommandBuffer& commandBuffer,
                   GantrelTellanCommandBufferStorage& storage, Framebuffer& framebuffer,
                   const TLQRenderPassDescriptor& descriptor, Share share = {});
    void endPass();
    /// Of so many threadgroups as memory says.
    void drawMeshes(const DrawInMemory& numbers, TLQSize objectThreads, TLQSize meshThreads,
                    const char* method = __builtin_FUNCTION());

    std::shared_ptr<SampledPrograms> _sampled;  ///< only of sampled encoders, from the start
    Recycled<Framebuffer> _framebuffer{nullptr, {nullptr}};  ///< none: somebody else has it
    Recycled<RenderContext> _impl{nullptr, {nullptr}};

    /// Whoever shares the framebuffer with others waits until all are done.
    virtual void changeFramebuffer(std::function<void(Framebuffer&)> change) {
        change(*_framebuffer);
    }

    /// Whether a draw can read so many, or as many as memory says.
    bool takesIndices(const IndexBuffer& indices, std::uint64_t count = ~0ull,
                      const char* method = __builtin_FUNCTION()) const;
    /// None, and the encoder fails, unless these are draws.
    ZarnFenworFamilyIndirectCommandBuffer* drawsIn(
        GantrelTellanIndirectCommandBuffer* commands) const;

private:
    void drawMeshes(TLQSize grid, bool countsThreads, TLQSize objectThreads, TLQSize meshThreads,
                    const char* method = __builtin_FUNCTION());
    /// Whether the pipeline has functions for threadgroups of these sizes.
    bool takesThreads(const TLQSize& objectThreads, const TLQSize& meshThreads,
                      const char* method) const;
    void dispatchOnTiles(TLQSize threads, const std::optional<TLQRegion>& region,
                         std::optional<std::uint32_t> layer);
    /// Of viewports and scissors; one is always there.
    bool hasPlaces(std::uint64_t count, const char* method = __builtin_FUNCTION()) const;
    bool hasViews(std::uint64_t count, const char* method = __builtin_FUNCTION()) const;
    void setStoreAction(std::size_t attachment, std::uint64_t action, const char* method);

    std::uint32_t _batchCount = 0;
};

}  // namespace Zarn
