/*
 * Shows how a sampled program address is traced back to the draw and the program it belongs to.
 * Both shader functions run takeSample, which records the address of the code being launched. The
 * encoder hands out a table of address ranges when encoding ends, and find looks up each recorded
 * address in it. Samples exist only once the command buffer has completed, so the lookup comes
 * last.
 */
#include <cinttypes>
#include <cstdio>
#include <vector>

#include "host/tour.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/device.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace host {
namespace {

/// Where programs ran, as a sampling GPU would tell.
std::vector<std::uint64_t>& samples() {
    // The vector is never deleted, so the reference stays valid until the process ends, even
    // during the destruction of other statics.
    static auto& addresses = *new std::vector<std::uint64_t>;
    return addresses;
}
void takeSample(platform::gpu::Launch& launch) { samples().push_back(launch.code); }

// Does not stop at the first match: an address that lies in programs of both draws is printed for
// each. One that lies in none prints nothing.
void find(const _TLQProgramAddressTable& table, std::uint64_t address) {
    for (std::size_t draw = 0; draw < table.perInvocationMappings.size(); ++draw) {
        for (const auto& program : table.perInvocationMappings[draw]) {
            // One unsigned comparison checks both ends. With a program at 0x1000 of size 0x100,
            // 0x10ff gives 0xff and matches, 0x1100 gives 0x100 and does not, and 0xfff wraps to a
            // huge value and fails too.
            if (address - program->mappedAddress >= program->mappedSize) continue;
            std::printf("  %" PRIx64 "  %s program of draw %zu\n", address, program->type.c_str(),
                        draw);
        }
    }
}

}  // namespace

void showSampling(GantrelTellanDevice& device) {
    const auto library = TLQLibrary::describe(
        &device, {{.name = "place", .type = TLQFunctionTypeVertex, .runs = takeSample},
                  {.name = "shade",
                   .type = TLQFunctionTypeFragment,
                   .writesColor = true,
                   .runs = takeSample}});
    const auto image = platform::make<TLQTextureDescriptor>();
    image->pixelFormat = TLQPixelFormatRGBA8;
    image->width = image->height = 64;
    image->usage = TLQTextureUsageRenderTarget;
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    pass->colorAttachments[0].texture = device.newTextureWithDescriptor(image.get());
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->vertexFunction = library->newFunctionWithName("place");
    shapes->fragmentFunction = library->newFunctionWithName("shade");
    // Taken from the image so that pipeline and target agree on the format.
    shapes->colorAttachments[0].pixelFormat = image->pixelFormat;
    const auto pipeline = device.newRenderPipelineStateWithDescriptor(shapes.get());
    if (!pipeline) return;

    // No buffer is given, since the samples here come from takeSample. The mapping spans encoding
    // and execution and is undone after completion.
    device.mapShaderSampleBufferWithBuffer(nullptr, 0, 0);
    const auto watched = platform::make<TLQCommandBufferDescriptor>();
    watched->captureProgramAddressTable = true;
    const auto buffer = device.newCommandQueue()->commandBufferWithDescriptor(watched.get());
    const auto encoder = buffer->sampledRenderCommandEncoderWithDescriptor(pass.get(), nullptr, 0);
    encoder->setRenderPipelineState(pipeline.get());
    for (int draw = 0; draw < 2; ++draw) {
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    }
    // The table is fetched as encoding ends, before the commit, and its entries are indexed by
    // draw.
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    buffer->commit();
    buffer->waitUntilCompleted();
    device.unmapShaderSampleBuffer();

    std::printf("\nA profiling tool samples addresses. Whose code is it?\n");
    for (const auto address : samples()) find(*table, address);
}

}  // namespace host
