/// What passes say in their records: every field that is not 0.
#include "tests/support/record_text.h"

#include <gtest/gtest.h>

#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/read.h"
#include "platform/runtime/settings.h"
#include "tests/compiler/pipeline_test.h"

namespace Zarn {
namespace {

class Records : public PipelineTest {
protected:
    /// Passes get programs of their own, however long the compiler takes.
    static void SetUpTestSuite() { platform::settings().preferences[exactPrograms] = true; }
    static void TearDownTestSuite() { platform::settings().preferences.erase(exactPrograms); }
    static inline const std::pair<std::string, std::string> exactPrograms{
        "Tellan", "DisableDriverUberVariants"};

    Ref<GantrelTellanTexture> image(std::uint64_t format, std::uint64_t samples = 1) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = samples > 1 ? TLQTextureType2DMultisample : TLQTextureType2D;
        descriptor->pixelFormat = format;
        descriptor->width = 100;
        descriptor->height = 60;
        descriptor->sampleCount = samples;
        descriptor->usage = TLQTextureUsageRenderTarget;
        descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        return device->newTextureWithDescriptor(descriptor.get());
    }
    /// The records of everything that was encoded.
    std::string text() {
        buffer->commitEncoder();
        auto& storage = *buffer->commandBufferStorage();
        std::string text;
        for (const auto& segment : storage.segments) {
            const auto* const start = &storage.kernelCommands[segment.start];
            const auto type = platform::gpu::read<ZarnStreamHardwareCommandRec>(
                                  start + sizeof(KernelCommandHeader))
                                  .type;
            const auto* const body = start + encoderRecordFront;
            using platform::gpu::read;
            text += type == CommandType::render ? RecordText::of(read<ZarnRenderCommandRec>(body))
                    : type == CommandType::fastRender
                        ? RecordText::of(read<ZarnFastRenderCommandRec>(body))
                        : RecordText::of(read<ZarnComputeCommandRec>(body));
        }
        return text;
    }

    /// Encodes the pass with a draw that has no work for tiles of its own.
    void draw() {
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
        descriptor->fragmentFunction =
            function({.name = "shade", .writesColor = true}, TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = 70;
        const auto shapes = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
        ASSERT_TRUE(shapes) << failure();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(shapes.get());
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder->endEncoding();
    }

    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
    const Ref<TLQRenderPassDescriptor> pass = platform::make<TLQRenderPassDescriptor>();
};

TEST_F(Records, OfAPassWithOneTarget) {
    auto& target = pass->colorAttachments[0];
    target.texture = image(70);
    target.loadAction = TLQLoadActionClear;
    target.storeAction = TLQStoreActionStore;
    draw();
    EXPECT_EQ(text(), R"(-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
scratchBlock @
scratchValid 1
kickControl 1c
counterSample ffffffff ffffffff ffffffff
-- rendering
background 18 @
endOfTile a @ a @
scissorTable @
depthBiasTable @
tileMemory 4
control c000
fullAreaScissor 3c00000064
visibilityControl 100000
contextSwitchArea @
depthClear 3f800000
stencilClear 300
counterSample ffffffff ffffffff ffffffff
splitBackground 18 @
splitEndOfTile a @ a @
clears 1
kickControl 1c
endControl 1
samplerPool.address @
geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 1
wholePass 1
)");
}

/// Nothing is rendered.
TEST_F(Records, OfAPassThatOnlyClears) {
    auto& target = pass->colorAttachments[0];
    target.texture = image(70);
    target.loadAction = TLQLoadActionClear;
    target.storeAction = TLQStoreActionStore;
    buffer->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
    EXPECT_EQ(text(), R"(-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
scratchBlock @
scratchValid 1
kickControl 1c
fastClear 1
counterSample ffffffff ffffffff ffffffff
-- rendering
endOfTile a @ a @
control c000
fullAreaScissor 3c00000064
contextSwitchArea @
skip 1
counterSample ffffffff ffffffff ffffffff
splitEndOfTile a @ a @
kickControl 1c
geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 1
wholePass 1
)");
}

/// Its first half is kept for the second.
TEST_F(Records, OfAPassWithDepthThatIsSplit) {
    auto& depth = pass->depthAttachment;
    depth.texture = image(252);
    depth.loadAction = TLQLoadActionClear;
    depth.storeAction = TLQStoreActionStore;
    depth.clearDepth = 0.5;
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->insertSplit();
    encoder->endEncoding();
    EXPECT_EQ(text(), R"(-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
scratchBlock @
scratchValid 1
kickControl 1c
counterSample ffffffff ffffffff ffffffff
-- rendering
background 18 @
endOfTile a @ a @
scissorTable @
depthBiasTable @
depthStencilControl 80044
depthStencilSize 1d8063
depthLoad @ 0 0 @
depthStore @ 0 0 @
tileMemory 4
control c000
fullAreaScissor 3c00000064
visibilityControl 100000
contextSwitchArea @
depthClear 3f000000
stencilClear 300
partOfPass 1
drawState 2
counterSample ffffffff ffffffff ffffffff
splitBackground 18 @
splitEndOfTile a @ a @
depthStencilAddresses @ @
clears 1
kickControl 1c
endControl 1
geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 1
-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
scratchBlock @
scratchValid 1
kickControl 1c
counterSample ffffffff ffffffff ffffffff
-- rendering
background 18 @
endOfTile a @ a @
scissorTable @
depthBiasTable @
depthStencilControl 45
depthStencilSize 1d8063
depthStore @ 0 0 @
tileMemory 4
control c000
fullAreaScissor 3c00000064
visibilityControl 100000
contextSwitchArea @
depthClear 3f000000
stencilClear 300
contentsLoaded 1
partOfPass 1
counterSample ffffffff ffffffff ffffffff
splitBackground 18 @
splitEndOfTile a @ a @
kickControl 1c
geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 1
)");
}

/// Depth takes a command of its own behind the pass.
TEST_F(Records, OfAPassThatResolves) {
    auto& color = pass->colorAttachments[0];
    color.texture = image(70, 4);
    color.resolveTexture = image(70);
    color.storeAction = TLQStoreActionResolve;
    auto& depth = pass->depthAttachment;
    depth.texture = image(252, 4);
    depth.resolveTexture = image(252);
    depth.storeAction = TLQStoreActionResolve;
    buffer->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
    EXPECT_EQ(text(), R"(-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
scratchBlock @
scratchValid 1
kickControl 1c
counterSample ffffffff ffffffff ffffffff
-- rendering
background 18 @
endOfTile a @ a @
scissorTable @
depthBiasTable @
depthStencilControl 400000000080044
depthStencilSize 1d8063
depthLoad @ 0 0 @
depthStore @ 0 0 @
tileMemory 8
control c000
fullAreaScissor 3c00000064
visibilityControl 100000
contextSwitchArea @
depthClear 3f800000
stencilClear 100
counterSample ffffffff ffffffff ffffffff
splitBackground 18 @
splitEndOfTile a @ a @
depthStencilAddresses @ @
resolveWork 1
kickControl 1c
geometry 64 3c 4 6 2 e 6 2 a a e 0 0 0 0 0 0 0 0 8 20 10 1
wholePass 1
)");
}

TEST_F(Records, OfCopies) {
    const auto memory = device->newBufferWithLength(4096, 0);
    const auto encoder = buffer->blitCommandEncoder();
    encoder->copyFromBuffer(memory.get(), 0, memory.get(), 2048, 100);
    encoder->endEncoding();
    EXPECT_EQ(text(), R"(controlStream @
contextSwitchArea @
streamEnd @
isBlit 1
counterSample ffffffff ffffffff ffffffff
)");
}

}  // namespace
}  // namespace Zarn
