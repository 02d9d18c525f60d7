/// Render passes as the far side of the wire plays them: what programs find in their registers, and
/// what is in the attachments' memory in the end.
#include <gtest/gtest.h>

#include "driver/render/render_encoder.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/stand_in.h"
#include "tests/compiler/pipeline_test.h"

namespace Zarn {
namespace {

using platform::gpu::Launch;

constexpr std::uint64_t rgba8 = 70;

class PlayedPasses : public PipelineTest {
protected:
    Ref<GantrelTellanTexture> image(std::uint64_t format, std::uint64_t width,
                                    std::uint64_t height) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = format;
        descriptor->width = width;
        descriptor->height = height;
        descriptor->usage = TLQTextureUsageRenderTarget | TLQTextureUsageShaderRead;
        return device->newTextureWithDescriptor(descriptor.get());
    }
    Ref<TLQRenderPassDescriptor> passTo(const Ref<GantrelTellanTexture>& target) {
        auto pass = platform::make<TLQRenderPassDescriptor>();
        pass->colorAttachments[0].texture = target;
        pass->colorAttachments[0].loadAction = TLQLoadActionClear;
        pass->colorAttachments[0].storeAction = TLQStoreActionStore;
        return pass;
    }
    Ref<_TLQRenderPipelineState> pipeline(platform::FunctionDescription vertex,
                                          platform::FunctionDescription fragment,
                                          std::uint64_t format = rgba8) {
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        fragment.writesColor = true;
        descriptor->vertexFunction = function(std::move(vertex), TLQFunctionTypeVertex);
        descriptor->fragmentFunction = function(std::move(fragment), TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = format;
        auto made = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
        EXPECT_TRUE(made) << failure();
        return made;
    }
    /// Encodes a pass and lets it run.
    template <class Encode>
    void run(const Ref<TLQRenderPassDescriptor>& pass, Encode&& encode) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
        ASSERT_TRUE(encoder);
        encode(*encoder);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        ASSERT_FALSE(buffer->error()) << buffer->error()->description;
    }

    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
};

/// What a launch found in its registers.
struct Found {
    std::uint32_t first, second, vertices, instances;
    std::uint64_t texture, sampler;
    friend bool operator==(const Found&, const Found&) = default;
};
std::vector<Found> found;  // the closures outlive the test

void look(Launch& launch) {
    const auto& [width, height, depth] = launch.grid;
    found.push_back({launch.buffer<std::uint32_t>(3)[0], launch.buffer<std::uint32_t>(0)[0],
                     std::uint32_t(width), std::uint32_t(height),
                     ImageMemory::fromRaw(launch.imageStates[0][1]).get<ImageMemory::Address>(),
                     launch.samplerStates[0][0]});
}

TEST_F(PlayedPasses, RegistersHoldWhatWasBound) {
    found.clear();
    const auto target = image(rgba8, 20, 10), texture = image(rgba8, 32, 32),
               other = image(rgba8, 32, 32);
    const auto sampler = device->newSamplerStateWithDescriptor(
        platform::make<TLQSamplerDescriptor>().get());
    const auto numbers = device->newBufferWithLength(4096, 0);
    auto* const content = static_cast<std::uint32_t*>(numbers->contents());
    for (std::uint32_t i = 0; i < 1024; ++i) content[i] = i;
    const platform::FunctionDescription looks{
        .buffers = {3, 0}, .textures = {2}, .samplers = {1}, .runs = look};
    auto vertex = looks, fragment = looks;
    vertex.name = "look at vertices";
    fragment.name = "look at pixels";
    const auto shapes = pipeline(vertex, fragment);
    run(passTo(target), [&](auto& encoder) {
        encoder.setRenderPipelineState(shapes.get());
        encoder.setVertexBuffer(numbers.get(), 4 * 10, 0);
        encoder.setVertexBuffer(numbers.get(), 4 * 20, 3);
        encoder.setVertexTexture(texture.get(), 2);
        encoder.setVertexSamplerState(sampler.get(), 1);
        encoder.setFragmentBuffer(numbers.get(), 4 * 30, 0);
        encoder.setFragmentBuffer(numbers.get(), 4 * 40, 3);
        encoder.setFragmentTexture(other.get(), 2);
        encoder.setFragmentSamplerState(sampler.get(), 1);
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder.setVertexBufferOffset(4 * 21, 3);
        encoder.setFragmentTexture(texture.get(), 2);
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 6, 2);
    });
    ASSERT_EQ(found.size(), 4u);
    const auto state = found[0].sampler;
    EXPECT_NE(state, 0u);
    EXPECT_EQ(found, (std::vector<Found>{{20, 10, 3, 1, texture->gpuAddress(), state},
                                         {40, 30, 20, 10, other->gpuAddress(), state},
                                         {21, 10, 6, 2, texture->gpuAddress(), state},
                                         {40, 30, 20, 10, texture->gpuAddress(), state}}));
}

}  // namespace
}  // namespace Zarn
