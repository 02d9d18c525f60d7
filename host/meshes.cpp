/*
 * Draws patches of grass with an object function that decides how many mesh threadgroups to start,
 * and a mesh function that makes one blade in each. For every draw the CPU passes a patch to the
 * object function, which drops it if it is too far away. After the command buffer has completed,
 * its record is walked as text and cut down to the lines that tell of streams and draws.
 */
#include <algorithm>
#include <cstdio>
#include <iterator>
#include <sstream>

#include "host/tour.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/mesh_kernels.h"
#include "platform/gpu/walker.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace host {
namespace {

/// Where a patch of grass lies, and how much grows there.
struct Patch {
    // Compared with a limit of 100 in growGrass; a patch at exactly 100 is dropped.
    float distance;
    std::uint32_t blades;
};

/// What is far away is not drawn at all.
void growGrass(platform::gpu::Launch& launch) {
    const auto patch = launch.buffer<const Patch>(0)[0];
    // One mesh threadgroup for each blade. Without this call the draw has no mesh work.
    if (patch.distance < 100) startMeshThreadgroups(launch, {patch.blades, 1, 1});
}

/// A threadgroup makes a blade out of two triangles.
void makeBlades(platform::gpu::Launch& launch) {
    constexpr std::uint32_t corners = 6;
    // Threads divided by a group's width give the number of groups, which holds only while groups
    // are one thread high and deep. For 40 blades in groups of 8 threads, 320 / 8 = 40, and 40 * 6
    // = 240 vertices are added.
    const auto blades = launch.threads() / launch.threadsPerThreadgroup.width;
    addVertices(launch, TLQPrimitiveTypeTriangle, std::uint32_t(corners * blades));
}

/// Of a record: where its stream goes, and what it draws.
void printDraws(const std::string& text) {
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        // A line is kept if it contains one of these anywhere, so changes to the walker's wording
        // can silently empty the output.
        const char* const wanted[] = {"#", "DrawWord", "call"};
        if (std::any_of(std::begin(wanted), std::end(wanted),
                        [&](const char* part) { return line.find(part) != line.npos; })) {
            std::printf("%s\n", line.c_str());
        }
    }
}

}  // namespace

void showMeshes(GantrelTellanDevice& device) {
    // Both stages declare this same value, so it is written once and shared by their descriptions.
    const platform::FunctionDescription::Value draw{Zarn::meshDrawValue, 0, 2};
    const auto library = TLQLibrary::describe(
        &device,
        {{.name = "grass",
          .type = TLQFunctionTypeObject,
          .buffers = {0},
          .values = {draw},
          .runs = growGrass},
         {.name = "blades", .type = TLQFunctionTypeMesh, .values = {draw}, .runs = makeBlades}});
    const auto meadow = platform::make<TLQMeshRenderPipelineDescriptor>();
    meadow->objectFunction = library->newFunctionWithName("grass");
    meadow->meshFunction = library->newFunctionWithName("blades");
    // Has to match the format of the pass's color texture below.
    meadow->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    const auto pipeline = device.newRenderPipelineStateWithMeshDescriptor(meadow.get());
    if (!pipeline) return;

    const auto image = platform::make<TLQTextureDescriptor>();
    image->pixelFormat = TLQPixelFormatRGBA8;
    image->width = image->height = 64;
    image->usage = TLQTextureUsageRenderTarget;
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    pass->colorAttachments[0].texture = device.newTextureWithDescriptor(image.get());

    const auto buffer = device.newCommandQueue()->commandBuffer();
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    if (!encoder) return;
    encoder->setLabel("meadow");
    encoder->setRenderPipelineState(pipeline.get());
    // The distances are 10, 300 and 70, so the second patch is dropped. The others yield 240 and
    // 30 vertices.
    for (const Patch& patch : {Patch{10, 40}, Patch{300, 25}, Patch{70, 5}}) {
        // Set anew before each draw, in slot 0, where growGrass looks for its patch.
        encoder->setObjectBytes(&patch, sizeof patch, 0);
        encoder->drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {8, 1, 1});
    }
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    std::printf("\nThree mesh draws; the object function lets go of the one that is far away\n");
    printDraws(platform::gpu::walk(buffer->commandBufferStorage()->submission({}), true).text);
    if (buffer->error()) std::printf("  fault: %s\n", buffer->error()->description.c_str());
}

}  // namespace host
