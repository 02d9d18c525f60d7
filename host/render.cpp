/*
 * Renders three overlapping discs into a small texture, then prints both the commands that were
 * submitted and the picture that came out. The fragment function is an ordinary host function,
 * shadeDisc, which gets its disc through buffer 0 and writes into the tiles of the pass. The pass
 * stores those tiles into the target, from which printPicture reads them back. Both printouts need
 * the encoder ended and the command buffer committed and completed first.
 */
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "host/tour.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace host {
namespace {

constexpr std::uint32_t imageWidth = 64, imageHeight = 16;

// Sent as raw bytes by setFragmentBytes and read back as the same struct by shadeDisc, so both
// sides depend on this layout. The color is a plain number from 1 to 3 that printPicture turns
// into a character.
struct Disc {
    float x, y, radius;
    std::uint32_t color;
};

/// Nothing is rasterized here: the function looks at all pixels.
void shadeDisc(platform::gpu::Launch& launch) {
    const auto disc = launch.buffer<const Disc>(0)[0];
    for (std::uint32_t y = 0; y < imageHeight; ++y) {
        for (std::uint32_t x = 0; x < imageWidth; ++x) {
            // Halving the horizontal distance makes up for narrow characters: radius 7 around x =
            // 20 covers columns 6 to 34, but only rows 1 to 15.
            const auto right = (float(x) - disc.x) / 2, down = float(y) - disc.y;
            // Pixels outside the disc keep what earlier draws left there.
            if (right * right + down * down > disc.radius * disc.radius) continue;
            std::memcpy(launch.tiles->at(x, y), &disc.color, sizeof disc.color);
        }
    }
}

void printPicture(GantrelTellanTexture& texture) {
    // One 32-bit value per pixel matches the four bytes of RGBA8 that shadeDisc wrote, so a color
    // comes back as the same number.
    std::vector<std::uint32_t> pixels(imageWidth * imageHeight);
    texture.getBytes(pixels.data(), 4 * imageWidth, 0, {{}, {imageWidth, imageHeight, 1}}, 0, 0);
    for (std::uint32_t y = 0; y < imageHeight; ++y) {
        std::string row;
        // The remainder picks the character: 0 is blank, 1 a dot, 2 an o and 3 a hash.
        for (std::uint32_t x = 0; x < imageWidth; ++x)
            row += " .o#"[pixels[y * imageWidth + x] % 4];
        std::printf("   %s\n", row.c_str());
    }
}

}  // namespace

void showRendering(GantrelTellanDevice& device) {
    // The vertex function has no host code to run; the fragment function declares buffer 0, where
    // the draws below put their disc.
    const auto library =
        TLQLibrary::describe(&device, {{.name = "place", .type = TLQFunctionTypeVertex},
                                       {.name = "disc",
                                        .type = TLQFunctionTypeFragment,
                                        .buffers = {0},
                                        .writesColor = true,
                                        .runs = shadeDisc}});
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->vertexFunction = library->newFunctionWithName("place");
    shapes->fragmentFunction = library->newFunctionWithName("disc");
    shapes->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    const auto pipeline = device.newRenderPipelineStateWithDescriptor(shapes.get());
    if (!pipeline) return;

    const auto image = platform::make<TLQTextureDescriptor>();
    image->pixelFormat = TLQPixelFormatRGBA8;
    image->width = imageWidth;
    image->height = imageHeight;
    image->usage = TLQTextureUsageRenderTarget;
    const auto target = device.newTextureWithDescriptor(image.get());
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    pass->colorAttachments[0].texture = target;
    pass->colorAttachments[0].loadAction = TLQLoadActionClear;
    pass->colorAttachments[0].storeAction = TLQStoreActionStore;

    const auto queue = device.newCommandQueue();
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    if (!encoder) return;
    encoder->setLabel("shapes");
    encoder->setRenderPipelineState(pipeline.get());
    // Later draws win where discs overlap. Pixel (32, 8) lies in all three, so it goes from 1 to 2
    // to 3 and prints as a hash. Only the bytes change between draws; the pipeline is set once.
    for (const Disc& disc : {Disc{20, 8, 7, 1}, Disc{44, 8, 7, 2}, Disc{32, 8, 3, 3}}) {
        encoder->setFragmentBytes(&disc, sizeof disc, 0);
        encoder->drawPrimitives(TLQPrimitiveTypeTriangleStrip, 0, 4);
    }
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();

    // The walked text belongs to a temporary that lives until the end of this statement, so its
    // characters must be used within the call.
    std::printf(
        "\nA render pass with three draws; each sends what changed since the one before\n%s",
        platform::gpu::walk(buffer->commandBufferStorage()->submission({}), true).text.c_str());
    if (buffer->error()) std::printf("  fault: %s\n", buffer->error()->description.c_str());
    std::printf("and what it left in its target\n");
    printPicture(*target);
}

}  // namespace host
