/*
 * Builds a render pipeline whose first color format is left open, specializes it for two formats
 * and prints the words of GPU state in which the results differ. For each specialized pipeline,
 * stateOf records a small draw, walks the recorded commands as text and copies the state blocks
 * that the text mentions out of GPU memory. The two lists of blocks are then compared by position,
 * which works because both draws are recorded in the same way.
 */
#include <cstdio>
#include <cstring>
#include <regex>
#include <string>
#include <vector>

#include "host/tour.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compiler.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/walker.h"

namespace host {
namespace {

// A format to specialize for, with the name that heads its column.
struct Target {
    const char* name;
    std::uint64_t format;
};
// The first entry also serves as the format of the second attachment, in the pipelines and in the
// passes alike.
constexpr Target targets[] = {{"RGBA8", TLQPixelFormatRGBA8}, {"R32", TLQPixelFormatR32F}};

// Describes a function by library and name, the form in which the compiler's pipeline descriptors
// take it.
Ref<TLQ4LibraryFunctionDescriptor> named(const Ref<TLQLibrary>& library, const char* name) {
    auto function = platform::make<TLQ4LibraryFunctionDescriptor>();
    function->library = library;
    function->name = name;
    return function;
}

/// The words of state that a draw leads the GPU to, block by block.
std::vector<std::vector<std::uint32_t>> stateOf(GantrelTellanDevice& device,
                                                _TLQRenderPipelineState& pipeline,
                                                std::uint64_t format) {
    const auto image = platform::make<TLQTextureDescriptor>();
    image->width = image->height = 64;
    image->usage = TLQTextureUsageRenderTarget;
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    for (std::size_t i = 0; i < 2; ++i) {
        // Only attachment 0 varies. Attachment 1 keeps the format that the pipeline was built
        // with, so it adds no difference of its own. The one descriptor is reused, so the format
        // must be set before each texture is made.
        image->pixelFormat = i == 0 ? format : targets[0].format;
        pass->colorAttachments[i].texture = device.newTextureWithDescriptor(image.get());
        pass->colorAttachments[i].storeAction = TLQStoreActionStore;
    }
    const auto buffer = device.newCommandQueue()->commandBuffer();
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(&pipeline);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->endEncoding();

    // Ends the recording without submitting it, so that the walk below sees the complete commands
    // before they are run.
    buffer->commitEncoder();
    const auto text =
        platform::gpu::walk(buffer->commandBufferStorage()->submission({}), true).text;
    // The walker gives the count in decimal and the address in hexadecimal. From "state of 4 words
    // at 1f00" come a block of 4 words and a copy of 16 bytes from GPU address 0x1f00.
    const std::regex block("state of (\\d+) words at ([0-9a-f]+)");
    std::vector<std::vector<std::uint32_t>> blocks;
    for (std::sregex_iterator found(text.begin(), text.end(), block), end; found != end; ++found) {
        auto& words = blocks.emplace_back(std::stoul((*found)[1]));
        const auto bytes = words.size() * sizeof words[0];
        // The words are copied, so the result does not depend on the GPU's memory once the command
        // buffer is gone.
        std::memcpy(words.data(),
                    platform::gpu::arena().cpu(std::stoull((*found)[2], nullptr, 16), bytes),
                    bytes);
    }
    buffer->commit();
    buffer->waitUntilCompleted();
    if (buffer->error()) std::printf("  fault: %s\n", buffer->error()->description.c_str());
    return blocks;
}

}  // namespace

void showSpecialization(GantrelTellanDevice& device) {
    const auto library = TLQLibrary::describe(
        &device, {{.name = "place", .type = TLQFunctionTypeVertex},
                  {.name = "shade", .type = TLQFunctionTypeFragment, .writesColor = true}});
    const auto compiler = device.newCompilerWithDescriptor(nullptr);
    const auto shapes = platform::make<TLQ4RenderPipelineDescriptor>();
    shapes->vertexFunctionDescriptor = named(library, "place");
    shapes->fragmentFunctionDescriptor = named(library, "shade");
    // Leaves this format to be filled in later; the pipeline made from it serves as the base for
    // both specializations.
    shapes->colorAttachments[0].pixelFormat = TLQPixelFormatUnspecialized;
    shapes->colorAttachments[1].pixelFormat = targets[0].format;  // nobody writes it
    const auto open = compiler->newRenderPipelineStateWithDescriptor(shapes.get(), nullptr);
    if (!open) return;

    Ref<_TLQRenderPipelineState> pipelines[2];
    std::vector<std::vector<std::uint32_t>> states[2];
    for (std::size_t i = 0; i < std::size(targets); ++i) {
        // The same descriptor is changed and used again. Everything else in it stays as it was for
        // the open pipeline, so that only this format can account for differences.
        shapes->colorAttachments[0].pixelFormat = targets[i].format;
        pipelines[i] = compiler->newRenderPipelineStateBySpecializationWithDescriptor(shapes.get(),
                                                                                      open.get());
        if (!pipelines[i]) return;
        states[i] = stateOf(device, *pipelines[i], targets[i].format);
    }
    std::printf("\nOne pipeline, specialized for two targets: the words of state that differ\n");
    std::printf("  block word  %8s %8s\n", targets[0].name, targets[1].name);
    // Compares only as far as both lists reach; blocks or words that just one of them has are not
    // printed.
    for (std::size_t block = 0; block < std::min(states[0].size(), states[1].size()); ++block) {
        const auto &first = states[0][block], &second = states[1][block];
        for (std::size_t word = 0; word < std::min(first.size(), second.size()); ++word) {
            if (first[word] == second[word]) continue;
            std::printf("  %5zu %4zu  %08x %08x\n", block, word, first[word], second[word]);
        }
    }
}

}  // namespace host
