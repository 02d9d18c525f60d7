/// Render passes that several encoders share: on many threads, and over several command buffers.
#include <gtest/gtest.h>

#include <cstring>
#include <regex>
#include <thread>

#include "driver/submission/command_buffer.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"
#include "tests/compiler/pipeline_test.h"

namespace Zarn {
namespace {

using platform::gpu::Launch;
using Reports = std::vector<std::string>;

constexpr std::uint32_t width = 100, height = 60;

/// Only the right order of numbers gives the right sum.
std::uint32_t next(std::uint32_t sum, std::uint32_t number) { return 3 * sum + number; }

void addNumber(Launch& launch) {
    const auto number = launch.buffer<std::uint32_t>(0)[0];
    for (std::uint32_t y = 0; y < height; ++y) {
        for (std::uint32_t x = 0; x < width; ++x) {
            auto* const texel = launch.tiles->at(x, y);
            std::uint32_t sum;
            std::memcpy(&sum, texel, sizeof sum);
            sum = next(sum, number);
            std::memcpy(texel, &sum, sizeof sum);
        }
    }
}

class JoinedPasses : public PipelineTest {
protected:
    JoinedPasses() {
        auto& attachment = pass->colorAttachments[0];
        attachment.texture = target;
        attachment.loadAction = TLQLoadActionClear;
        attachment.storeAction = TLQStoreActionStore;
        attachment.clearColor = {0, 0, 0, 0};
        auto* const content = static_cast<std::uint32_t*>(numbers->contents());
        for (std::uint32_t i = 0; i < 1024; ++i) content[i] = i;
    }
    Ref<GantrelTellanTexture> image(std::uint64_t options = 0) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = 53;  // one unsigned integer of 32 bits
        descriptor->width = width;
        descriptor->height = height;
        descriptor->usage = TLQTextureUsageRenderTarget;
        descriptor->resourceOptions = options;
        return device->newTextureWithDescriptor(descriptor.get());
    }
    Ref<_TLQRenderPipelineState> makePipeline() {
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
        descriptor->fragmentFunction = function(
            {.name = "add", .buffers = {0}, .writesColor = true, .runs = addNumber},
            TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = 53;
        auto made = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
        EXPECT_TRUE(made) << failure();
        return made;
    }

    /// Each draw has a number of its own, also as the count of its vertices.
    void draw(GantrelTellanRenderCommandEncoder& encoder, std::uint32_t number) {
        encoder.setRenderPipelineState(shapes.get());
        encoder.setFragmentBuffer(numbers.get(), 4 * number, 0);
        encoder.setScissorRect({number, 1, 10, 10});
        encoder.setDepthBias(float(number), 1, 0);
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, number);
    }
    /// What draws with these numbers leave in each texel.
    static std::uint32_t sumOf(std::uint32_t first, std::uint32_t last) {
        std::uint32_t sum = 0;
        for (auto number = first; number <= last; ++number) sum = next(sum, number);
        return sum;
    }
    std::uint32_t content() const {
        std::vector<std::uint32_t> texels(width * height);
        target->getBytes(texels.data(), 4 * width, 0, {{}, {width, height, 1}}, 0, 0);
        EXPECT_EQ(texels, std::vector<std::uint32_t>(texels.size(), texels[0]));
        return texels[0];
    }
    /// The counts of vertices by record, as the GPU comes by them.
    static std::string drawsOf(GantrelTellanCommandBufferBase& buffer) {
        auto submission = buffer.commandBufferStorage()->submission({});
        buffer.commandBufferStorage()->finished();
        submission.everyRecordIsFirst = dynamic_cast<GantrelTellan4CommandBuffer*>(&buffer);
        const auto result = platform::gpu::walk(submission, true);
        EXPECT_EQ(result.faults, Reports{});
        const std::regex items("DrawWord.*  (\\d+) x 1|  (end)");
        std::string text;
        for (std::sregex_iterator item(result.text.begin(), result.text.end(), items), end;
             item != end; ++item) {
            text += (*item)[1].matched ? (*item)[1].str() + " " : "| ";
        }
        return text;
    }

    const Ref<GantrelTellanTexture> target = image();
    const Ref<TLQRenderPassDescriptor> pass = platform::make<TLQRenderPassDescriptor>();
    const Ref<GantrelTellanBuffer> numbers = device->newBufferWithLength(4096, 0);
    const Ref<_TLQRenderPipelineState> shapes = makePipeline();
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
    const TLQReportCollector reports;
};

// ---- Many threads

using JoinedPassesThreads = JoinedPasses;
TEST_F(JoinedPassesThreads, EightThreadsEncodeOnePass) {
    constexpr std::uint32_t threadCount = 8, drawCount = 50;
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    ASSERT_TRUE(parallel);
    std::vector<std::thread> threads;
    for (std::uint32_t thread = 0; thread < threadCount; ++thread) {
        threads.emplace_back([&, encoder = parallel->renderCommandEncoder(), thread] {
            for (std::uint32_t i = 1; i <= drawCount; ++i) draw(*encoder, thread * drawCount + i);
            encoder->endEncoding();
            // Encoders are also made side by side. These have nothing to do.
            parallel->renderCommandEncoder()->endEncoding();
        });
    }
    for (auto& thread : threads) thread.join();
    parallel->endEncoding();

    std::string draws;
    for (std::uint32_t i = 1; i <= threadCount * drawCount; ++i) draws += std::to_string(i) + " ";
    EXPECT_EQ(drawsOf(*buffer), draws + "| ");
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error()) << buffer->error()->description;
    EXPECT_EQ(content(), sumOf(1, threadCount * drawCount));
    EXPECT_EQ(reports.reports(), Reports{});
}

}  // namespace
}  // namespace Zarn
