/// A render pass of one target with an open record, for tests of what is written into it.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "driver/render/state_loader.h"
#include "driver/submission/command_buffer.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/walker.h"
#include "tests/device/new_device.h"

namespace Zarn {

// The bytes are copied out instead of the pointer being cast, so the address need not be aligned
// for T, but T has to be trivially copyable.
template <class T>
T atAddress(std::uint64_t address) {
    T value;
    std::memcpy(&value, platform::gpu::arena().cpu(address, sizeof value), sizeof value);
    return value;
}

class OpenPass : public testing::Test {
protected:
    // `context` refers to `state`, so the owner and the group usage have to be in place before the
    // first record is opened through it.
    OpenPass() {
        state.owner = state.commandBuffer = buffer.get();
        state.groupUsage = &groups;
        beginRecord();
    }
    void beginRecord() {
        // `body` follows the newest record: each call replaces the pointer.
        body = &context.record.newCommand<ZarnRenderCommandRec>(CommandType::render);
        constexpr auto none = CounterSample::none;
        body->tiling.counterSample = body->rendering.common.counterSample = {none, none, none};
        context.contextSwitcher.setupRenderCommand(*body, context.buffers);
        // The address is taken before a test writes its commands, because the record has to point
        // at the first of them; `endRecord` closes the same stream.
        body->tiling.controlStream = context.buffers.reserveStream(poolRenderStream, 4).gpu;
    }
    /// False when it cannot run.
    bool endRecord() {
        context.buffers.writeStream(poolRenderStream, RenderEnd{});
        context.record.endCommand("");
        return !buffer->error();
    }
    /// What the GPU would find wrong with the records. Ends the open one.
    std::vector<std::string> faults() {
        // A test that wants the faults must not call `endRecord` first, or the end would be
        // written twice.
        EXPECT_TRUE(endRecord());
        return platform::gpu::walk(storage.submission({}), true).faults;
    }

    // Members are initialized in the order of declaration and each group builds on the one above:
    // the buffer needs the queue, `context` needs the state and the storage, `loader` needs the
    // context. Keep the order.
    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
    GantrelTellanCommandBufferStorage& storage = *buffer->commandBufferStorage();
    CommandBuffer state;
    ResourceGroupUsage groups;
    ContextCommon context{*device->impl(), state, storage, pools(*device->impl()), 0};
    const TLQRenderPassDescriptor pass = passWithTarget(*device);
    const Framebuffer framebuffer{*device, {pass, {}}, 64, 64};
    RenderUSCStateLoader loader{context, framebuffer};
    ZarnRenderCommandRec* body;

private:
    static const DataBufferConfigurations& pools(const Device& device) {
        // Built at the first call and kept until the process ends, so the reference outlives each
        // fixture that uses it.
        static const auto result = renderDataBufferConfigs(device.coreConfiguration);
        return result;
    }
    static TLQRenderPassDescriptor passWithTarget(GantrelTellanDevice& device) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        // Has to agree with the 64 by 64 that `framebuffer` is given.
        descriptor->width = descriptor->height = 64;
        descriptor->usage = TLQTextureUsageRenderTarget;
        TLQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = device.newTextureWithDescriptor(descriptor.get());
        return pass;
    }
};

}  // namespace Zarn
