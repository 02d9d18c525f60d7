/// The encoder that splits a render pass among threads. It hands out encoders of the classic API,
/// each with a command buffer of its own, and joins what they did when it ends. They count in the
/// order in which they were made.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "driver/render/render_encoder.h"
#include "platform/runtime/mutex.h"

namespace Zarn {

/// What the encoders of such a pass share.
class ThreadedRenderPass {
public:
    ThreadedRenderPass(ZarnFenworFamilyDevice& device, const TLQRenderPassDescriptor& descriptor,
                       PassSize size);

    const Ref<TLQRenderPassDescriptor> descriptor;  ///< as it was when the pass began
    Framebuffer framebuffer;  ///< threads read it, so nothing changes before all are done

    /// Changes happen in the context that ends the pass.
    using Change = std::function<void(RenderContext& last)>;
    void changeLater(Change change);
    void applyChanges(RenderContext& last);

    /// All its encoders wait for earlier work, whatever they have encoded already.
    void waitForQueue(std::uint64_t afterStages, std::uint64_t beforeStages);
    BarrierTracker::Barrier barrier();

private:
    platform::Mutex _lock;
    std::vector<Change> _changes;
    BarrierTracker _barriers;
};

}  // namespace Zarn

class ZarnFenworFamilyThreadedRenderPass final : public GantrelTellanParallelRenderCommandEncoder {
public:
    /// Applications may forget to end it.
    ~ZarnFenworFamilyThreadedRenderPass() override {
        if (_commandBuffer) endEncoding();
    }
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                               TLQRenderPassDescriptor* renderPassDescriptor);
    void endEncoding() override;

    Ref<GantrelTellanRenderCommandEncoder> renderCommandEncoder() override;
    Ref<GantrelTellanRenderCommandEncoder> sampledRenderCommandEncoderWithProgramInfoBuffer(
        GantrelTellanBuffer* programInfoBuffer, std::uint64_t capacity) override;

    void setColorStoreAction(std::uint64_t action, std::uint64_t index) override;
    void setDepthStoreAction(std::uint64_t action) override {
        setStoreAction(Zarn::depthIndex, action, __func__);
    }
    void setStencilStoreAction(std::uint64_t action) override {
        setStoreAction(Zarn::stencilIndex, action, __func__);
    }
    bool isMemorylessRender() const override;
    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) override {
        if (isOpen()) _impl->waitForQueue(after, before);
    }

private:
    /// An encoder and the command buffer that it writes into.
    struct Part {
        Ref<ZarnFenworFamilyCommandBuffer> commands;
        Ref<ZarnFenworFamilyRenderContext> encoder;
    };
    Ref<GantrelTellanRenderCommandEncoder> newEncoder(const Zarn::ProgramSampling* sampling);
    std::vector<Part> takeParts();
    void join(const std::vector<Part>& parts);
    /// Of depth and stencil, what some encoder replaces before any has read it.
    static void dropLoaded(const std::vector<Part>& parts, Zarn::StoreActions& actions);
    void setStoreAction(std::size_t attachment, std::uint64_t action, const char* method);

    std::shared_ptr<Zarn::ThreadedRenderPass> _impl;
    platform::Mutex _lock;
    std::vector<Part> _parts;
};
