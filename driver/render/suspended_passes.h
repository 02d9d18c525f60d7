/// Version 4: render passes that go on from one encoder to the next, also in another command
/// buffer. Each encoder leaves what it did in its command buffer, and the queue has it joined here
/// when it commits them.
#pragma once

#include <vector>

#include "driver/render/render_context.h"
#include "driver/resources/pooled_allocator.h"
#include "driver/submission/command_buffer_next.h"

namespace Zarn {

/// What one encoder of such a pass writes into, apart from its command buffer.
class SharedPassMemory final : public platform::Object {
public:
    explicit SharedPassMemory(GantrelTellan4CommandBuffer& owner)
        : storage(owner.allocator()->newStorage()) {
        commandBuffer.owner = &owner;
        commandBuffer.groupUsage = &_groupUsage;
    }

    const Ref<GantrelTellanCommandBufferStorage> storage;
    CommandBuffer commandBuffer;

private:
    ResourceGroupUsage _groupUsage;
};

struct SuspendedPass final : MergeableRender {
    Ref<GantrelTellan4CommandAllocator> allocator;
    Ref<SharedPassMemory> memory;
    Recycled<Framebuffer> framebuffer;
    Recycled<RenderContext> context;
    bool resumes;
};

/// See `EncoderFactories::mergeRenderEncoders`.
const char* joinSuspendedPasses(std::vector<GantrelTellan4CommandBuffer*>& buffers);

}  // namespace Zarn
