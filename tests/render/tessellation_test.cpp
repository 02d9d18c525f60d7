#include "driver/render/tessellation.h"

#include <gtest/gtest.h>

#include <regex>

#include "driver/render/render_encoder.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"
#include "tests/compiler/pipeline_test.h"

namespace Zarn {
namespace {

using platform::gpu::Launch;

// Goes into the metadata of a vertex function, from which the pipeline learns what it tessellates.
// With both fields zero, pipeline({}) gives triangles.
struct PatchFunction {
    std::uint8_t kind = 0;  ///< 0: triangles, 1: quadrangles
    // The first test leaves this at 0 and sets the step through the descriptor instead, which is
    // why its stream shows FactorStep 3 for functions that say 0 here.
    std::uint8_t factorStep = 0;
};

class TessellatedDraws : public PipelineTest {
protected:
    // The pipeline descriptor gets the same pixel format as the texture of the pass, so that
    // pipelines built from it can be bound in encoders of that pass.
    TessellatedDraws() {
        const auto image = platform::make<TLQTextureDescriptor>();
        image->pixelFormat = TLQPixelFormatRGBA8;
        image->width = image->height = 64;
        image->usage = TLQTextureUsageRenderTarget;
        pass->colorAttachments[0].texture = device->newTextureWithDescriptor(image.get());
        descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    }
    // Builds a pipeline from the shared descriptor after replacing its vertex function with one
    // that carries the wanted metadata. Whatever a test has set on the descriptor before the call
    // goes into the result, so the order of calls in a test matters.
    Ref<_TLQRenderPipelineState> pipeline(PatchFunction wanted,
                                          platform::FunctionDescription description = {}) {
        // The metadata is part of the name, so functions that differ in it have different names:
        // kind 1 with step 2 is "bend 12".
        description.name =
            "bend " + std::to_string(wanted.kind) + std::to_string(wanted.factorStep);
        // The callback holds its own copy of wanted and so does not depend on the parameters of
        // this call.
        description.more = [=](platform::ReplyImage& image) {
            constexpr std::uint8_t tessellated = 1;
            image.metadata("__GPU_LD_MD")
                .table(6)
                .set(0, wanted.kind)
                .set(2, wanted.factorStep)
                .set(5, tessellated);
        };
        descriptor->vertexFunction = function(std::move(description), TLQFunctionTypeVertex);
        auto made = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
        EXPECT_TRUE(made) << failure();
        return made;
    }
    /// The control stream behind the last words of state, without addresses.
    static std::string stream(GantrelTellanCommandBuffer& buffer) {
        // The open encoder has to be committed first, so that the submission walked below contains
        // its commands. The buffer itself is not committed here, so no program runs.
        buffer.commitEncoder();
        const auto result =
            platform::gpu::walk(buffer.commandBufferStorage()->submission({}), true);
        EXPECT_EQ(result.faults, std::vector<std::string>{});
        // Each match runs from one of these words to the end of its line, which drops whatever
        // stands in front and lines without such a word.
        const std::regex items("(TessellatorState|patches|draw|DrawWord)[^\n]*");
        std::string text;
        for (std::sregex_iterator item(result.text.begin(), result.text.end(), items), end;
             item != end; ++item) {
            // Addresses differ between runs, so " at " with its hex digits becomes a space, as do
            // double spaces. This is why the expected text has a lone space before the comma in
            // "patches arguments , 768".
            text += std::regex_replace(item->str(), std::regex(" at [0-9a-f]+|  "), " ") + "\n";
        }
        return text;
    }

    const Ref<TLQRenderPipelineDescriptor> descriptor =
        platform::make<TLQRenderPipelineDescriptor>();
    const Ref<TLQRenderPassDescriptor> pass = platform::make<TLQRenderPassDescriptor>();
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
    // The tests put factors, indices and indirect arguments at different offsets of this one
    // buffer. Its 4096 bytes also set the expected factor count: from offset 1024 there are 3072
    // bytes left, or 768 words of 4 bytes.
    const Ref<GantrelTellanBuffer> data = device->newBufferWithLength(4096, 0);
};

TEST_F(TessellatedDraws, TellTheTessellatorWhatChanged) {
    // Built before the descriptor changes, so it keeps the defaults: largest factor 15, no
    // partition mode and no factor scale.
    const auto triangles = pipeline({});
    descriptor->tessellationPartitionMode = 2;
    descriptor->maxTessellationFactor = 64;
    descriptor->isTessellationFactorScaleEnabled = true;
    const auto scaled = pipeline({});
    descriptor->tessellationFactorStepFunction = 3;
    const auto stepping = pipeline({});
    const auto quadrangles = pipeline({.kind = 1});

    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    // One direct draw of 3 patches in 2 instances, then one that takes its counts from the buffer.
    // Nothing changes between the two, so the stream must hold a single TessellatorState in front
    // of both.
    const auto drawWith = [&](const Ref<_TLQRenderPipelineState>& shapes) {
        encoder->setRenderPipelineState(shapes.get());
        encoder->drawPatches(4, 0, 3, nullptr, 0, 2, 0);
        encoder->drawPatches(4, nullptr, 0, data.get(), 1024);
    };
    encoder->setTessellationFactorBuffer(data.get(), 1024, 0);
    drawWith(scaled);  // which is left as it is
    encoder->setTessellationFactorScale(0.5);
    // This pipeline does not enable the factor scale, so the 0.5 must not show: the state still
    // says 3c00.
    drawWith(triangles);
    // The encoder has to remember the 0.5 across the pipeline that ignored it, as the scale is not
    // set again here.
    drawWith(scaled);
    encoder->setTessellationFactorScale(2);
    // The pipeline is the one already bound, so the new scale alone has to cause a new state.
    drawWith(scaled);
    encoder->setRenderPipelineState(stepping.get());
    encoder->drawPatches(4, nullptr, 0, data.get(), 1024);  // which must know of it too
    drawWith(quadrangles);
    encoder->insertSplit();  // the new record knows nothing
    // Pipeline and scale are those from before the split, yet the state is expected a second time.
    drawWith(quadrangles);
    encoder->endEncoding();
    // Scales are printed as half floats: 3c00 is 1.0, 3800 is 0.5 and 4000 is 2.0. A maximum
    // factor of 64 with partition mode 2 appears as LargestFactor 62.
    EXPECT_EQ(stream(*buffer), R"(TessellatorState{LargestFactor 62, Partition 2} scale 3c00
patches 3 x 2, 768 words of factors
patches arguments , 768 words of factors
TessellatorState{LargestFactor 15} scale 3c00
patches 3 x 2, 768 words of factors
patches arguments , 768 words of factors
TessellatorState{LargestFactor 62, Partition 2} scale 3800
patches 3 x 2, 768 words of factors
patches arguments , 768 words of factors
TessellatorState{LargestFactor 62, Partition 2} scale 4000
patches 3 x 2, 768 words of factors
patches arguments , 768 words of factors
TessellatorState{FactorStep 3, LargestFactor 62, Partition 2} scale 4000
patches arguments , 768 words of factors
TessellatorState{FactorStep 3, Quadrangles 1, LargestFactor 62, Partition 2} scale 4000
patches 3 x 2, 768 words of factors
patches arguments , 768 words of factors
TessellatorState{FactorStep 3, Quadrangles 1, LargestFactor 62, Partition 2} scale 4000
patches 3 x 2, 768 words of factors
patches arguments , 768 words of factors
)");
}

/// What programs found, and where the GPU finds the factors.
struct FoundPatches {
    std::uint64_t factors, patchIndices, controlPointIndices;
    std::uint32_t first, baseInstance, patches, instances;
    std::uint32_t hasPatchIndices, controlPoints, factorsOfInstance;
    friend bool operator==(const FoundPatches&, const FoundPatches&) = default;
};
// The runs callback below captures nothing, so it hands over its findings through this vector. It
// outlives a test and has to be cleared at the start.
std::vector<FoundPatches> foundPatches;

TEST_F(TessellatedDraws, FindTheirFactorsAndIndices) {
    foundPatches.clear();
    const auto bend =
        pipeline({.kind = 1, .factorStep = 2},
                 {.buffers = {35, 39, 41, 44, 45},
                  .values = {{60, 3}, {60, 5}, {108}},
                  .runs = [](Launch& launch) {
                      // An address takes two entries of the uniforms, so slot 2 begins at entry 4.
                      // Copying the bytes avoids reading a 64-bit value through a pointer to
                      // another type.
                      const auto place = [&](std::uint32_t slot) {
                          std::uint64_t address;
                          std::memcpy(&address, &launch.uniforms[2 * slot], sizeof address);
                          return address;
                      };
                      foundPatches.push_back(
                          {place(0), place(1), place(2), launch.buffer<const std::uint32_t>(44)[0],
                           launch.buffer<const std::uint32_t>(45)[0],
                           std::uint32_t(launch.grid.width), std::uint32_t(launch.grid.height),
                           launch.value(0), launch.value(1), launch.value(2)});
                  }});
    // Arguments of the indirect draw, in the order patch count, instance count, first patch, base
    // instance. The second expected record shows them as 5 patches, 6 instances, first 7 and base
    // instance 8.
    const std::uint32_t numbers[] = {5, 6, 7, 8};
    std::memcpy(static_cast<char*>(data->contents()) + 1024, numbers, sizeof numbers);
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(bend.get());
    encoder->setTessellationFactorBuffer(data.get(), 256, 48);
    encoder->drawPatches(4, 1, 3, nullptr, 0, 2, 9);
    encoder->setTessellationFactorBuffer(data.get(), 512, 24);
    encoder->drawIndexedPatches(16, data.get(), 64, data.get(), 128, data.get(), 1024);
    encoder->endEncoding();
    // The programs run only once the buffer is committed, so the findings may be compared only
    // after the wait.
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description;
    const auto start = data->gpuAddress();
    // The last number is the instance stride counted in steps of 12 bytes: 48 gives 4 and 24 gives
    // 2. The two draws use different factor offsets, 256 and 512, so a stale binding from the
    // first would show in the second.
    EXPECT_EQ(foundPatches, (std::vector<FoundPatches>{
                                {start + 256, start, 0, 0, 9, 3, 2, 0, 4, 4},
                                {start + 512, start + 64, start + 128, 7, 8, 5, 6, 1, 16, 2}}));
}

TEST_F(TessellatedDraws, NeedFactorsAndAFunctionForPatches) {
    const auto bend = pipeline({});
    // Replaces the function in the shared descriptor by one without tessellation metadata. The
    // pipeline in bend was built earlier and is unaffected.
    descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    const auto shapes = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    // The first case is the working one, and the others each change one thing about it: a pipeline
    // without a patch function, no factor buffer, and an offset of 4096 in a buffer of 4096 bytes,
    // which leaves no factors to read.
    const struct {
        _TLQRenderPipelineState* bound;
        GantrelTellanBuffer* factors;
        std::uint64_t offset;
        bool works;
    } cases[] = {{bend.get(), data.get(), 0, true},
                 {shapes.get(), data.get(), 0, false},
                 {bend.get(), nullptr, 0, false},
                 {bend.get(), data.get(), data->length(), false}};
    for (const auto& [bound, factors, offset, works] : cases) {
        // An error stays with its command buffer, so each case needs a new one.
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        const TLQReportCollector reports;
        encoder->setRenderPipelineState(bound);
        encoder->setTessellationFactorBuffer(factors, offset, 0);
        encoder->drawPatches(4, 0, 3, nullptr, 0, 1, 0);
        encoder->endEncoding();
        // Nothing was committed, so the error has to be there as soon as the draw is encoded.
        EXPECT_EQ(!commands->error(), works) << offset;
    }
}

}  // namespace
}  // namespace Zarn
