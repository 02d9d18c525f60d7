/// Compute passes of one command buffer, to be looked at or to be run.
#pragma once

#include <gtest/gtest.h>

#include "driver/compiler/compute_pipeline.h"
#include "driver/compute/compute_encoder.h"
#include "driver/programs/compute_variant.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"
#include "platform/tellan/described_image.h"
#include "platform/tellan/reply_image.h"
#include "tests/device/new_device.h"
#include "tests/support/edited.h"

namespace Zarn {

/// What the compiler says of a program that does not ask for the shape of its threadgroups.
inline void takesAnyShape(platform::ReplyImage& image) {
    image.metadata("__GPU_ARCH_LD_MD").table(0).set(1, true);
}

class Dispatch : public testing::Test {
protected:
    Ref<_TLQComputePipelineState> kernel(platform::FunctionDescription description) {
        const auto function = platform::make<_TLQFunction>(std::move(description));
        return pipeline(ComputeProgramVariant::make(*device->impl(),
                                                    platform::describedProgramImage(*function),
                                                    {.layouts = argumentLayouts(*function)}));
    }
    Ref<_TLQComputePipelineState> pipeline(std::shared_ptr<const ComputeProgramVariant> variant) {
        auto pipeline = platform::make<ZarnFenworFamilyComputePipeline>();
        const auto name = variant->about.name;
        pipeline->initWithDevice({device}, name,
                                 std::make_unique<ComputePipeline>(std::move(variant)));
        return pipeline;
    }
    Ref<ZarnFenworFamilyComputeContext> encoder(std::uint64_t type = TLQDispatchTypeSerial) {
        return platform::cast<ZarnFenworFamilyComputeContext>(
            buffer->computeCommandEncoderWithDispatchType(type));
    }
    void run() {
        buffer->commit();
        buffer->waitUntilCompleted();
        ASSERT_FALSE(buffer->error()) << buffer->error()->description;
    }
    /// The items of the control streams without addresses, once the encoders are done.
    std::string stream() { return stream(*buffer); }
    static std::string stream(GantrelTellanCommandBufferBase& buffer) {
        buffer.commitEncoder();
        const auto result =
            platform::gpu::walk(buffer.commandBufferStorage()->submission({}), true);
        EXPECT_EQ(result.faults, std::vector<std::string>{});
        return edited(result.text,
                      {
                          {"#.*\n|LaunchHeader.*|\\b[0-9a-f]{8,9}\\b", ""},
                          {"Synchronise\\{Invalidate 1, Flush 1, Fence 1\\}", "barrier"},
                          // Room in front of dispatches whose size lies in memory.
                          {"( *Synchronise\\{\\}\n){9}", ""},
                          {" +", " "},
                          {"(^|\n) | (?=\n)", "$1"},
                      });
    }

    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
};

}  // namespace Zarn
