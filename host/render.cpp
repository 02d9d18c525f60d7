#include <cstdio>

#include "host/tour.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/walker.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace host {

void showRendering(GantrelTellanDevice& device) {
    const auto library = TLQLibrary::describe(
        &device, {{.name = "place", .type = TLQFunctionTypeVertex, .buffers = {0}},
                  {.name = "shade", .type = TLQFunctionTypeFragment, .writesColor = true}});
    constexpr std::uint64_t rgba8 = 70;
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->vertexFunction = library->newFunctionWithName("place");
    shapes->fragmentFunction = library->newFunctionWithName("shade");
    shapes->colorAttachments[0].pixelFormat = rgba8;
    const auto pipeline = device.newRenderPipelineStateWithDescriptor(shapes.get());
    if (!pipeline) return;

    const auto image = platform::make<TLQTextureDescriptor>();
    image->pixelFormat = rgba8;
    image->width = 640;
    image->height = 480;
    image->usage = TLQTextureUsageRenderTarget;
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    pass->colorAttachments[0].texture = device.newTextureWithDescriptor(image.get());
    pass->colorAttachments[0].loadAction = TLQLoadActionClear;
    pass->colorAttachments[0].storeAction = TLQStoreActionStore;

    const auto corners = device.newBufferWithLength(256, 0);
    const auto queue = device.newCommandQueue();
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    if (!encoder) return;
    encoder->setLabel("shapes");
    encoder->setRenderPipelineState(pipeline.get());
    encoder->setVertexBuffer(corners.get(), 0, 0);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 3, 6);
    encoder->setCullMode(2);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangleStrip, 0, 5);
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();

    std::printf(
        "\nA render pass with three draws; each sends what changed since the one before\n%s",
        platform::gpu::walk(buffer->commandBufferStorage()->submission({}), true).text.c_str());
    if (buffer->error()) std::printf("  fault: %s\n", buffer->error()->description.c_str());
}

}  // namespace host
