/// Render passes as the far side of the wire plays them: what programs find in their registers, and
/// what is in the attachments' memory in the end.
#include <gtest/gtest.h>

#include <bit>
#include <functional>
#include <future>

#include "driver/render/render_encoder.h"
#include "driver/render/tile_dispatch.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/indirect.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/read.h"
#include "platform/gpu/stand_in.h"
#include "platform/panesh/panesh.h"
#include "platform/tellan/pack_color.h"
#include "platform/tellan/tlq_rasterization_rate_map.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/commit_and_wait.h"

namespace Zarn {
namespace {

using platform::gpu::Launch;

// Four bytes a texel with red in the lowest byte, so tests can read pixels as little-endian 32-bit
// numbers: opaque black is 0xFF000000, and adding 1 to the first byte of a pixel adds 1 to that
// number as long as the byte does not overflow.
constexpr std::uint64_t rgba8 = TLQPixelFormatRGBA8;

// Most tests take the same path: `image` makes a target, `passTo` wraps it in a pass, `pipeline`
// builds programs whose `runs` closures stand for shader code, and `run` plays the pass to its
// end. The closures are called with a Launch while the committed buffer is played, not while it is
// encoded; they leave what they saw in static variables, or change the tiles, and the test
// compares afterwards.
class PlayedPasses : public PipelineTest {
protected:
    // The sample count decides the texture type, so callers pass 4 and need not name the
    // multisample type. Both usages are set because several tests attach a texture and also bind
    // one made here to a program.
    Ref<GantrelTellanTexture> image(std::uint64_t format, std::uint64_t width, std::uint64_t height,
                                    std::uint64_t samples = 1) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = samples > 1 ? TLQTextureType2DMultisample : TLQTextureType2D;
        descriptor->sampleCount = samples;
        descriptor->pixelFormat = format;
        descriptor->width = width;
        descriptor->height = height;
        descriptor->usage = TLQTextureUsageRenderTarget | TLQTextureUsageShaderRead;
        return device->newTextureWithDescriptor(descriptor.get());
    }
    // Clears and stores, so a pass has a defined outcome even if nothing is drawn. The clear
    // colour keeps its default, which tests further down expect to be opaque black. Tests that go
    // on with earlier contents have to change the load action themselves.
    Ref<TLQRenderPassDescriptor> passTo(const Ref<GantrelTellanTexture>& target) {
        auto pass = platform::make<TLQRenderPassDescriptor>();
        pass->colorAttachments[0].texture = target;
        pass->colorAttachments[0].loadAction = TLQLoadActionClear;
        pass->colorAttachments[0].storeAction = TLQStoreActionStore;
        return pass;
    }
    // Takes the descriptions by value because it changes the fragment one and moves both away.
    // Format and sample count have to match colour attachment 0 of the pass, otherwise binding the
    // pipeline can be reported as a mismatch.
    Ref<_TLQRenderPipelineState> pipeline(platform::FunctionDescription vertex,
                                          platform::FunctionDescription fragment,
                                          std::uint64_t format = rgba8, std::uint64_t samples = 1) {
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->rasterSampleCount = samples;
        // Callers describe just what their closure does; this tells the pipeline that the program
        // has a colour output, so attachment 0 counts as written.
        fragment.writesColor = true;
        descriptor->vertexFunction = function(std::move(vertex), TLQFunctionTypeVertex);
        descriptor->fragmentFunction = function(std::move(fragment), TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = format;
        auto made = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
        // Expects instead of asserting, since an assertion that returns cannot stand in a function
        // with a result. A failed build therefore hands a null pipeline to the caller.
        EXPECT_TRUE(made) << failure();
        return made;
    }
    /// Encodes a pass and lets it run.
    template <class Encode>
    void run(const Ref<TLQRenderPassDescriptor>& pass, Encode&& encode) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
        // The assertions here leave `run` alone, not the test that called it: after a failure the
        // caller still goes on to its own checks.
        ASSERT_TRUE(encoder);
        encode(*encoder);
        // The order is fixed: a pass has to end before its buffer is committed, and the closures
        // have run and the attachments are stored only once the wait is over. Tests read static
        // variables and texture contents directly after this.
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        ASSERT_FALSE(buffer->error()) << buffer->error()->description;
    }

    // Made anew for each test along with the fixture. The initializer runs before any SetUp, so
    // `device` has to exist once the base class is constructed.
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
};

/// What a launch found in its registers.
struct Found {
    // `first` comes from buffer 3 and `second` from buffer 0. For vertex programs the next two are
    // the counts of the draw; for fragment programs the same fields hold the width and height of
    // the target, 20 and 10 in the test below.
    std::uint32_t first, second, vertices, instances;
    std::uint64_t texture, sampler;
    friend bool operator==(const Found&, const Found&) = default;
};
// Entries come in the order in which programs are launched, which is not the order of encoding:
// vertex work of a whole pass precedes its pixels.
std::vector<Found> found;  // the closures outlive the test

// Buffers are looked up by the index at which they are bound, images and samplers by their place
// in the description's list: the texture bound at 2 and the sampler bound at 1 are both entry 0.
// The address is unpacked from the second word of the image state, so it can be compared with the
// texture's own gpuAddress().
void look(Launch& launch) {
    const auto& [width, height, depth] = launch.grid;
    found.push_back({launch.buffer<const std::uint32_t>(3)[0],
                     launch.buffer<const std::uint32_t>(0)[0], std::uint32_t(width),
                     std::uint32_t(height),
                     ImageMemory::fromRaw(launch.imageStates[0][1]).get<ImageMemory::Address>(),
                     launch.samplerStates[0][0]});
}

// Two draws with a few bindings changed in between. The second one has to see the changes and keep
// whatever was not set again, and the vertex and fragment stages must not mix up their bindings,
// although they use the same indices.
TEST_F(PlayedPasses, RegistersHoldWhatWasBound) {
    found.clear();
    const auto target = image(rgba8, 20, 10), texture = image(rgba8, 32, 32),
               other = image(rgba8, 32, 32);
    const auto sampler =
        device->newSamplerStateWithDescriptor(platform::make<TLQSamplerDescriptor>().get());
    const auto numbers = device->newBufferWithLength(4096, 0);
    auto* const content = static_cast<std::uint32_t*>(numbers->contents());
    // Each word holds its own index, so a value read at the start of a binding gives away the
    // offset: bound at 4 * 20 bytes, the program reads 20. The 1024 words fill the 4096 bytes.
    for (std::uint32_t i = 0; i < 1024; ++i) content[i] = i;
    const platform::FunctionDescription looks{
        .buffers = {3, 0}, .textures = {2}, .samplers = {1}, .runs = look};
    // Both stages run the same function with the same slots; the copies differ in name alone, so
    // differences in the results come from the bindings.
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
        // Moves buffer 3 by one word without binding it again: the second vertex launch reads 21
        // there and still 10 from buffer 0. The vertex texture stays, while the fragment texture
        // goes from `other` to `texture`.
        encoder.setVertexBufferOffset(4 * 21, 3);
        encoder.setFragmentTexture(texture.get(), 2);
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 6, 2);
    });
    // Has to stop here on a wrong count, because the next line reads the first entry.
    ASSERT_EQ(found.size(), 4u);
    // The test cannot know the value of a sampler state, so it takes the first one, demands that
    // it is not zero, and expects the other three launches to show the same.
    const auto state = found[0].sampler;
    EXPECT_NE(state, 0u);
    // Both vertex launches come first, then both fragment launches. The third row reads 40 and 30
    // from the fragment buffers and then 20 by 10 pixels; the fourth differs from it in the
    // texture only, since a changed vertex offset does not concern fragments.
    EXPECT_EQ(found, (std::vector<Found>{{20, 10, 3, 1, texture->gpuAddress(), state},
                                         {21, 10, 6, 2, texture->gpuAddress(), state},
                                         {40, 30, 20, 10, other->gpuAddress(), state},
                                         {40, 30, 20, 10, texture->gpuAddress(), state}}));
}

/// Unless somebody says so, vertices need not wait for pixels of earlier passes.
TEST_F(PlayedPasses, VerticesMayOvertakePixels) {
    // Static so that the closures need no captures. Each launch appends one letter, which makes
    // the string the order of play.
    static std::string played;
    const auto shapes = pipeline({.name = "note vertices", .runs = [](Launch&) { played += 'v'; }},
                                 {.name = "note pixels", .runs = [](Launch&) { played += 'p'; }});
    const auto pass = passTo(image(rgba8, 4, 4));
    // Plays two equal passes in one buffer and tells whether the vertices of the second ran before
    // the pixels of the first. Two orders are legal: "vpvp" if the second pass waited as a whole,
    // "vvpp" if just its pixels did. Anything else fails the test at once.
    const auto overtakes = [&](std::uint64_t barrierBefore) {
        const auto buffer = queue->commandBuffer();
        for (int i = 0; i < 2; ++i) {
            const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
            // The argument names the stage that has to wait for earlier pixels. With the fragment
            // stage the vertices of the second pass stay free to start; with the vertex stage they
            // are held back as well, which rules out "vvpp".
            encoder->barrierAfterQueueStages(TLQRenderStagesFragment, barrierBefore);
            encoder->setRenderPipelineState(shapes.get());
            encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            encoder->endEncoding();
        }
        // Nothing has run before the commit, so this drops the letters of the previous attempt and
        // nothing of this one.
        played.clear();
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_TRUE(played == "vpvp" || played == "vvpp") << played;
        return played == "vvpp";
    };
    // Overtaking is allowed but not promised, and a single attempt proves little. Out of 20
    // attempts at least one must overtake when nothing forbids it, and none may when the barrier
    // covers vertices.
    int withoutOrder = 0, inOrder = 0;
    for (int i = 0; i < 20; ++i) {
        withoutOrder += overtakes(TLQRenderStagesFragment);
        inOrder += overtakes(TLQRenderStagesVertex);
    }
    EXPECT_GT(withoutOrder, 0);
    EXPECT_EQ(inOrder, 0);
}

// What a vertex program learns about its draw. For indexed draws `first` is the base vertex, kept
// unsigned: a base of -1 shows up as ~0u.
struct FoundDraw {
    std::uint32_t vertices, instances, first, firstInstance;
    friend bool operator==(const FoundDraw&, const FoundDraw&) = default;
};
std::vector<FoundDraw> foundDraws;

/// However the draw says it, also behind a split.
TEST_F(PlayedPasses, ProgramsFindWhereDrawsBegin) {
    // The program reads buffers 44 and 45, which the test does not bind. The encoder has to supply
    // the start of the draw there, for counts passed as arguments as well as for counts that lie
    // in memory.
    const auto shapes =
        pipeline({.name = "look at the draw",
                  .buffers = {44, 45},
                  .runs =
                      [](Launch& launch) {
                          foundDraws.push_back({std::uint32_t(launch.grid.width),
                                                std::uint32_t(launch.grid.height),
                                                launch.buffer<const std::uint32_t>(44)[0],
                                                launch.buffer<const std::uint32_t>(45)[0]});
                      }},
                 {.name = "shade"});
    const auto memory = device->newBufferWithLength(4096, 0);
    // Arguments of the indirect draws. The first four reach the program as they are: 3 vertices, 2
    // instances, starts 7 and 5. Of the five for indexed draws it sees 6, 4, 8 and 9; the third,
    // 1, is not among what it looks at.
    constexpr std::uint32_t numbers[] = {3, 2, 7, 5}, numbersOfIndices[] = {6, 4, 1, 8, 9};
    auto* const contents = static_cast<std::uint8_t*>(memory->contents());
    std::memcpy(contents, numbers, sizeof numbers);
    // Behind the first set of arguments, which takes 16 bytes from offset 0. The indices are taken
    // from offset 256, so the three ranges of this one buffer do not overlap.
    std::memcpy(contents + 64, numbersOfIndices, sizeof numbersOfIndices);
    constexpr std::uint64_t triangles = TLQPrimitiveTypeTriangle, type = TLQIndexTypeUInt16;
    // One row a draw, in order. The fifth matters most: a plain draw behind indirect ones must
    // find 0 and 0, not starts left over from the draw before. The last row repeats the fourth, to
    // show that indirect starts still arrive behind the split.
    const std::vector<FoundDraw> expected{{3, 2, 11, 12}, {3, 2, 7, 5}, {6, 5, ~0u, 13},
                                          {6, 4, 8, 9},   {3, 1, 0, 0}, {6, 4, 8, 9}};

    foundDraws.clear();
    run(passTo(image(rgba8, 20, 10)), [&](auto& encoder) {
        const auto drawIndicesFromMemory = [&] {
            encoder.drawIndexedPrimitivesIndirectBuffer(triangles, type, memory.get(), 256,
                                                        memory.get(), 64);
        };
        encoder.setRenderPipelineState(shapes.get());
        encoder.drawPrimitives(triangles, 11, 3, 2, 12);
        encoder.drawPrimitivesIndirectBuffer(triangles, memory.get(), 0);
        encoder.drawIndexedPrimitives(triangles, 6, type, memory.get(), 256, 5, -1, 13);
        drawIndicesFromMemory();
        // From here on the pass continues in another record. Registers set for the first one do
        // not carry over by themselves, so the two draws below show whether the starts are set up
        // again.
        encoder.insertSplit();
        encoder.drawPrimitives(triangles, 0, 3);
        drawIndicesFromMemory();
    });
    EXPECT_EQ(foundDraws, expected);

    // The same six draws once more, now through the version 4 queue, where memory is named by GPU
    // address instead of by buffer object. The expected list is shared: both ways must look alike
    // to programs.
    foundDraws.clear();
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    // The draws below carry bare addresses, which keep no buffer resident. The set names the
    // allocation, and the queue has to hold the set before the commands are committed.
    resident->addAllocation(memory.get());
    resident->commit();
    const auto next = device->newTLQ4CommandQueue();
    next->addResidencySet(resident.get());
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    const auto encoder =
        commands->renderCommandEncoderWithDescriptor(passTo(image(rgba8, 20, 10)).get(), 0);
    // `length` is what remains of the buffer behind the indices: 4096 - 256 = 3840 bytes.
    const auto start = memory->gpuAddress(), indices = start + 256, length = 4096 - 256ul;
    const auto drawIndicesFromMemory = [&] {
        encoder->drawIndexedPrimitivesIndirectBuffer(triangles, type, indices, length, start + 64);
    };
    encoder->setRenderPipelineState(shapes.get());
    encoder->drawPrimitives(triangles, 11, 3, 2, 12);
    encoder->drawPrimitivesIndirectBuffer(triangles, start);
    encoder->drawIndexedPrimitives(triangles, 6, type, indices, length, 5, -1, 13);
    drawIndicesFromMemory();
    // Takes the place that insertSplit has in the first half: later vertices wait for earlier
    // pixels inside one pass. The draws behind it must find their starts all the same.
    encoder->barrierAfterEncoderStages(TLQRenderStagesFragment, TLQRenderStagesVertex, 0);
    encoder->drawPrimitives(triangles, 0, 3);
    drawIndicesFromMemory();
    encoder->endEncoding();
    commands->endCommandBuffer();
    ASSERT_TRUE(commitAndWait(*device, *next, *commands));
    EXPECT_EQ(foundDraws, expected);
}

/// Words of which the encoder or the pipeline tells, each before it changes and behind.
TEST_F(PlayedPasses, ProgramsFindWhatTheyAreTold) {
    static std::vector<std::vector<float>> told;  // the closures outlive the test
    told.clear();
    // The five entries stand for nine words: 4 + 2 + 1 + 1 + 1. `launch.value(i)` counts through
    // them as one flat list, so the position in a row of `told` follows from the order of this
    // list, and adding an entry in the middle would shift those behind it.
    const platform::FunctionDescription listens{
        .name = "listen",
        .values = {{27, 0, 4}, {28, 0, 2}, {25}, {112}, {43, 1}},
        .runs = [](Launch& launch) {
            auto& found = told.emplace_back();
            for (std::size_t i = 0; i < 9; ++i) {
                const auto word = launch.value(i);
                // Words 5, 7 and 8 are integers and are converted; the rest hold the bits of
                // floats and are reinterpreted. Mixing the two up would turn a float 1 into
                // 1065353216.
                const bool isNumber = i == 5 || i >= 7;  // others are floats
                found.push_back(isNumber ? float(word) : std::bit_cast<float>(word));
            }
        }};
    const auto shapes = pipeline({.name = "place"}, listens);
    // Five draws with one change before each of the last four. Every draw adds a row, so a row
    // shows that the changed word arrived and that the words told before are still in place.
    run(passTo(image(rgba8, 20, 10)), [&](auto& encoder) {
        const auto draw = [&] { encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3); };
        encoder.setRenderPipelineState(shapes.get());
        encoder.setBlendColorRed(1, 2, 3, 4);
        draw();
        encoder.setAlphaTestReferenceValue(5);
        draw();
        // The program finds 1 for mode 2 and 0 for mode 1. Going back to 1 shows that the word is
        // also reset, not just set once.
        encoder.setProvokingVertexMode(2);
        draw();
        encoder.setProvokingVertexMode(1);
        draw();
        // The second argument, 1024, is what the program finds, with the top bit added: 0x80000000
        // + 1024. Before this call the word is 0.
        encoder.setThreadgroupMemoryLength(16, 1024, 1);
        draw();
    });
    // Both sides go through the same conversion to float, so rounding cannot make them differ. The
    // 1024 survives it: floats near 2^31 lie 256 apart.
    constexpr auto all = float(0xFFFFFFFF), memory = float(0x80000000 + 1024);
    EXPECT_EQ(told, (std::vector<std::vector<float>>{{1, 2, 3, 4, 1, all, 0, 0, 0},
                                                     {1, 2, 3, 4, 1, all, 5, 0, 0},
                                                     {1, 2, 3, 4, 1, all, 5, 1, 0},
                                                     {1, 2, 3, 4, 1, all, 5, 0, 0},
                                                     {1, 2, 3, 4, 1, all, 5, 0, memory}}));
}

/// Without a map of the application each stays where it is.
TEST_F(PlayedPasses, ProgramsFindOutWhereViewsGo) {
    // Buffer index at which the program looks for its table, and the number of entries, one for
    // each amplified view. The test binds nothing there itself.
    constexpr std::uint32_t mappings = 58, views = 8;
    static std::vector<std::uint64_t> offsets;
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->maxVertexAmplificationCount = views;
    // Needed for the third way below, where the pipeline is set by a command in an indirect
    // buffer.
    descriptor->supportIndirectCommandBuffers = true;
    // Without rasterization the pipeline needs no fragment function, and the program's view of the
    // table is all that is tested.
    descriptor->isRasterizationEnabled = false;
    descriptor->vertexFunction =
        function({.name = "look at views",
                  .buffers = {mappings},
                  .runs =
                      [](Launch& launch) {
                          const auto found = launch.buffer<const std::uint64_t>(mappings);
                          // Copies the entries out, because the memory behind the register belongs
                          // to the launch and the check happens after the pass.
                          offsets.assign(found.begin(), found.begin() + views);
                      }},
                 TLQFunctionTypeVertex);
    const auto shapes = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(shapes) << failure();
    const auto size = platform::make<TLQIndirectCommandBufferDescriptor>();
    size->commandTypes = TLQIndirectCommandTypeDraw;
    // The command brings its own pipeline, so the encoder that executes it need not have set one,
    // and the third way sets none.
    size->inheritPipelineState = false;
    const auto commands = device->newIndirectCommandBufferWithDescriptor(size.get(), 1, 0);
    const auto command = commands->indirectRenderCommandAtIndex(0);
    command->setRenderPipelineState(shapes.get());
    command->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1, 0);

    using Encoder = GantrelTellanRenderCommandEncoder;
    // The table has to be in place whether the view count is known before the pipeline, after it,
    // or not told to the encoder at all, as with commands from an indirect buffer.
    const std::function<void(Encoder&)> ways[] = {
        [&](Encoder& encoder) {
            encoder.setVertexAmplificationMode(0, views);
            encoder.setRenderPipelineState(shapes.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        },
        [&](Encoder& encoder) {
            encoder.setRenderPipelineState(shapes.get());
            encoder.setVertexAmplificationMode(0, views);
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        },
        [&](Encoder& encoder) {
            encoder.executeCommandsInBuffer(commands.get(), {0, 1});
        },
    };
    for (const auto& way : ways) {
        // An empty list differs from the eight zeros expected below, so a way in which the program
        // does not run at all fails instead of passing on the result of the way before.
        offsets.clear();
        run(passTo(image(rgba8, 20, 10)), way);
        EXPECT_EQ(offsets, std::vector<std::uint64_t>(views)) << &way - ways;
    }
}

// ---- What is stored

TEST_F(PlayedPasses, ClearedTargetsAreStored) {
    // The four channels differ, so exchanged or missing channels change the bytes.
    const TLQClearColor color{1, 0.5, 0, 0.25};
    for (const std::uint64_t format :
         {1, 10, 13, 25, 31, 40, 42, 70, 71, 80, 81, 90, 92, 115, 125}) {
        SCOPED_TRACE(format);
        // Sixteen bytes hold the largest texel of the formats listed. TLQPackColor fills in the
        // texel and returns its size, from which the row length and the size of the content
        // follow.
        std::uint8_t texel[16];
        const auto bytes = TLQPackColor(format, color, texel);
        const auto target = image(format, 100, 60);
        const auto pass = passTo(target);
        pass->colorAttachments[0].clearColor = color;
        // Nothing is encoded: the clear has to reach memory although the pass contains no draw.
        run(pass, [](auto&) {});
        // 6000 is 100 * 60 pixels. The expected picture repeats the packed texel byte by byte, so
        // the last column and row, where tiles are cut off by the edge, are compared too.
        std::vector<std::uint8_t> content(6000 * bytes), expected(content.size());
        for (std::size_t i = 0; i < expected.size(); ++i) expected[i] = texel[i % bytes];
        target->getBytes(content.data(), 100 * bytes, 0, {{}, {100, 60, 1}}, 0, 0);
        EXPECT_EQ(content, expected);
    }
}

/// Tiles have no room for it.
TEST_F(PlayedPasses, PaddingOfTexelsStaysOutOfOtherPixels) {
    // Three attachments are written together, two of them with formats whose texels may carry
    // unused bytes. Only attachment 0 is checked: with two pixels side by side, bytes spilled by a
    // neighbour would damage one of its two numbers.
    const auto pass = passTo(image(TLQPixelFormatR32I, 2, 1));
    auto& targets = pass->colorAttachments;
    targets[0].clearColor = {1, 1, 1, 1};
    // Copies the clear colour and the actions along with the texture; the next two lines then
    // exchange the texture alone.
    targets[1] = targets[2] = targets[0];
    targets[1].texture = image(TLQPixelFormatR8, 2, 1);
    targets[2].texture = image(TLQPixelFormatRGB8_SNORM, 2, 1);
    run(pass, [](auto&) {});
    std::array<std::uint32_t, 2> texels{};
    targets[0].texture->getBytes(texels.data(), sizeof texels, 0, {{}, {2, 1, 1}}, 0, 0);
    EXPECT_EQ(texels, (std::array<std::uint32_t, 2>{1, 1}));
}

/// Bytes and numbers of 16 bits have tiles of either size there. A surface may be larger than its
/// texture.
TEST_F(PlayedPasses, ClearedSurfacesAreStored) {
    // 80 pixels are five tiles of 16 but two and a half of 32, so the second and fourth case end
    // in tiles that are only partly covered.
    constexpr std::uint64_t side = 80;
    constexpr struct {
        std::uint64_t pixelFormat, bytes, tile;
    } cases[] = {{TLQPixelFormatR16, 2, 16},
                 {TLQPixelFormatR16, 2, 32},
                 {TLQPixelFormatR8UI, 1, 16},
                 {TLQPixelFormatR8UI, 1, 32}};
    for (const auto& [pixelFormat, bytes, tile] : cases) {
        // The surface is 120 pixels wide, the texture on it 80. Rows of tiles have to be spaced by
        // the surface's width; if the texture's width were used, tiles of the second row would
        // land in the first. A tile takes bytes * tile * tile: for two bytes and 16 pixels that is
        // 512.
        const auto surface =
            Panesh::make({.planes = {{.width = side + 40,
                                      .height = side,
                                      .addressFormat = PaneshAddressFormatInterchange,
                                      .compressedTileWidth = tile,
                                      .compressedTileHeight = tile,
                                      .bytesPerTile = bytes * tile * tile}}});
        TLQTextureDescriptor descriptor;
        descriptor.pixelFormat = pixelFormat;
        descriptor.width = descriptor.height = side;
        descriptor.usage = TLQTextureUsageRenderTarget;
        const auto target = device->newTextureWithDescriptor(&descriptor, surface.get(), 0);
        ASSERT_TRUE(target);
        const auto pass = passTo(target);
        // Fills either format with bytes of 0xFF: R8UI takes 255 as an integer, while in R16 it
        // lies beyond 1 and saturates to 0xFFFF. One count of 0xFF bytes therefore serves the four
        // cases.
        pass->colorAttachments[0].clearColor = {255, 0, 0, 0};
        run(pass, [](auto&) {});
        std::vector<std::uint8_t> content(side * side * bytes);
        target->getBytes(content.data(), side * bytes, 0, {{}, {side, side, 1}}, 0, 0);
        EXPECT_EQ(std::size_t(std::ranges::count(content, 0xFF)), content.size())
            << pixelFormat << ", " << tile;
    }
}

/// Adds 1 to every pixel.
void brighten(Launch& launch) {
    // Goes through the tiles of the whole target, whatever the launch covers, and needs a launch
    // that has tiles, as fragment and tile programs do.
    auto& tiles = *launch.tiles;
    for (std::uint32_t layer = 0; layer < tiles.layers; ++layer) {
        for (std::uint32_t y = 0; y < tiles.height; ++y) {
            for (std::uint32_t x = 0; x < tiles.width; ++x) {
                for (std::uint32_t sample = 0; sample < tiles.samples; ++sample) {
                    // `at` points to the first byte of the sample, so only that byte grows. There
                    // is no carry into the next one: 0xFF would wrap to 0, which is why tests that
                    // count this way start from small values.
                    ++*tiles.at(x, y, layer, sample);
                }
            }
        }
    }
}

/// Also where the pass goes on in another record, and only the slice and the level that it names.
TEST_F(PlayedPasses, TargetsKeepWhatWasDrawn) {
    // The program has to build on what was in the texture, so each draw adds exactly 1 and the
    // total tells how often the work was kept.
    const auto shapes = pipeline({.name = "place"}, {.name = "brighten", .runs = brighten});
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DArray;
    descriptor->pixelFormat = rgba8;
    descriptor->width = 150;
    descriptor->height = 90;
    descriptor->arrayLength = 3;
    // The levels are 150x90, 75x45 and 37x22: halves are rounded down, which `contentOf` and the
    // upload below repeat with a shift.
    descriptor->mipmapLevelCount = 3;
    descriptor->usage = TLQTextureUsageRenderTarget;
    const auto target = device->newTextureWithDescriptor(descriptor.get());
    const auto contentOf = [&](std::uint64_t level, std::uint64_t slice) {
        const auto width = target->width() >> level, height = target->height() >> level;
        std::vector<std::uint32_t> texels(width * height);
        target->getBytes(texels.data(), 4 * width, 0, {{}, {width, height, 1}}, level, slice);
        return texels;
    };
    for (std::uint64_t slice = 0; slice < 3; ++slice) {
        for (std::uint64_t level = 0; level < 3; ++level) {
            const auto width = target->width() >> level, height = target->height() >> level;
            std::vector<std::uint32_t> texels(width * height);
            // The pattern repeats after 251 texels, which fits no row length here, so rows that
            // are shifted or exchanged do not go unnoticed. It ends at 250, leaving room to add 2
            // without overflowing the first byte.
            for (std::uint32_t i = 0; i < texels.size(); ++i) texels[i] = i % 251;
            target->replaceRegion({{}, {width, height, 1}}, level, slice, texels.data(), 4 * width,
                                  0);
        }
    }
    const auto pass = passTo(target);
    auto& attachment = pass->colorAttachments[0];
    // Without this the pass would clear the pattern. Level and slice are chosen so that neither is
    // the first, nor is the level the last: an offset that ignores one of them hits another image.
    attachment.loadAction = TLQLoadActionLoad;
    attachment.level = 1;
    attachment.slice = 2;
    run(pass, [&](auto& encoder) {
        encoder.setRenderPipelineState(shapes.get());
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        // What the first draw left in the tiles has to be stored here and loaded again for the
        // second. If either step were skipped, one of the two increments would be lost.
        encoder.insertSplit();
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    });
    for (std::uint64_t slice = 0; slice < 3; ++slice) {
        for (std::uint64_t level = 0; level < 3; ++level) {
            // Nine images are compared in full. The one that was attached gained 1 from each of
            // two draws; the other eight must be exactly as uploaded.
            const auto added = slice == 2 && level == 1 ? 2u : 0u;
            const auto texels = contentOf(level, slice);
            for (std::uint32_t i = 0; i < texels.size(); ++i) {
                ASSERT_EQ(texels[i], i % 251 + added) << slice << ' ' << level << ' ' << i;
            }
        }
    }
}

/// The slices of a surface have gaps between them.
TEST_F(PlayedPasses, LayersOfSurfacesKeepWhatWasDrawn) {
    constexpr std::uint64_t width = 64, height = 40, layers = 3;
    // Three slices of 64x40 with 256 bytes a row. Where a slice begins is decided by the surface,
    // so the texture and the pass have to take the distance from it rather than compute width
    // times height.
    const auto surface =
        Panesh::make({.sliceCount = layers,
                      .planes = {{.width = width, .height = height, .bytesPerRow = 4 * width}}});
    TLQTextureDescriptor descriptor;
    descriptor.textureType = TLQTextureType2DArray;
    descriptor.pixelFormat = rgba8;
    descriptor.width = width;
    descriptor.height = height;
    descriptor.arrayLength = layers;
    descriptor.usage = TLQTextureUsageRenderTarget;
    const auto target = device->newTextureWithDescriptor(&descriptor, surface.get(), 0);
    ASSERT_TRUE(target);
    const TLQRegion whole{{}, {width, height, 1}};
    std::vector<std::uint32_t> texels(width * height);
    for (std::uint32_t slice = 0; slice < layers; ++slice) {
        // The slices start as 0, 10 and 20 and should end as 1, 11 and 21. Because the values
        // differ, a layer that was loaded from or stored to the wrong slice is recognized.
        std::ranges::fill(texels, 10 * slice);
        target->replaceRegion(whole, 0, slice, texels.data(), 4 * width, 0);
    }
    const auto shapes = pipeline({.name = "place"}, {.name = "brighten", .runs = brighten});
    const auto pass = passTo(target);
    pass->colorAttachments[0].loadAction = TLQLoadActionLoad;
    // Makes the pass cover the three layers at once. `brighten` loops over the layers of the
    // tiles, so a single draw reaches all of them.
    pass->renderTargetArrayLength = layers;
    run(pass, [&](auto& encoder) {
        encoder.setRenderPipelineState(shapes.get());
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    });
    for (std::uint32_t slice = 0; slice < layers; ++slice) {
        target->getBytes(texels.data(), 4 * width, 0, whole, 0, slice);
        // Demands the new value in each of the 2560 pixels of a slice, so gaps that were misjudged
        // even by one row make the count too small.
        EXPECT_EQ(std::ranges::count(texels, 10 * slice + 1), width * height) << slice;
    }
}

/// Whatever the order of their channels is.
TEST_F(PlayedPasses, CompressedSurfacesKeepWhatWasDrawn) {
    constexpr std::uint64_t side = 64;
    // A tile of 16x16 pixels with four bytes each takes 1024 bytes. The texture is then made as
    // ARGB8, so its channels do not lie in the order in which the test reads them in the end.
    const auto surface = Panesh::make({.planes = {{.width = side,
                                                   .height = side,
                                                   .addressFormat = PaneshAddressFormatInterchange,
                                                   .compressionType = 2,
                                                   .compressedTileWidth = 16,
                                                   .compressedTileHeight = 16,
                                                   .bytesPerTile = 1024}}});
    TLQTextureDescriptor descriptor;
    descriptor.pixelFormat = TLQPixelFormatARGB8;
    descriptor.width = descriptor.height = side;
    descriptor.usage = TLQTextureUsageRenderTarget;
    const auto target = device->newTextureWithDescriptor(&descriptor, surface.get(), 0);
    ASSERT_TRUE(target);
    const auto shapes =
        pipeline({.name = "place"},
                 {.name = "one pixel", .runs = [](Launch& launch) { ++*launch.tiles->at(5, 3); }},
                 TLQPixelFormatARGB8);
    const auto pass = passTo(target);
    // Zero in alpha as well, unlike the colour that passes come with. The pixel read in the end
    // can thus be compared as a whole number.
    pass->colorAttachments[0].clearColor = {};
    // The first pass clears and stores, the second loads what the first has stored. The pixel
    // reaches 2 only if both directions agree about the layout; a second pass that misread the
    // surface would not find the 1.
    for (int i = 0; i < 2; ++i) {
        run(pass, [&](auto& encoder) {
            encoder.setRenderPipelineState(shapes.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        });
        pass->colorAttachments[0].loadAction = TLQLoadActionLoad;
    }
    // A second texture on the same memory, so no copy or conversion lies between the passes and
    // the check.
    descriptor.pixelFormat = rgba8;  // which the CPU can read there
    const auto shown = device->newTextureWithDescriptor(&descriptor, surface.get(), 0);
    std::uint32_t texel = 0;
    shown->getBytes(&texel, sizeof texel, 0, {{5, 3, 0}, {1, 1, 1}}, 0, 0);
    EXPECT_EQ(texel, 2u);
}

/// Also where samples are resolved to them, which stay as they are themselves: passes go on there.
TEST_F(PlayedPasses, RowsAreDrawnUpsideDown) {
    constexpr std::uint64_t width = 40, height = 30;
    for (const std::uint32_t samples : {1, 2}) {
        // The picture is a view of a buffer with 160 bytes a row, so the test can inspect the rows
        // in memory without a texture read that might turn them around again.
        const auto rows = device->newBufferWithLength(4 * width * height, 0);
        TLQTextureDescriptor descriptor;
        descriptor.pixelFormat = rgba8;
        descriptor.width = width;
        descriptor.height = height;
        descriptor.usage = TLQTextureUsageRenderTarget;
        const auto picture = rows->newTextureWithDescriptor(&descriptor, 0, 4 * width);
        const auto pass = passTo(picture);
        auto& color = pass->colorAttachments[0];
        // Now the pass draws into samples and the picture becomes the target of the resolve. The
        // samples are stored too, because the second pass loads them.
        if (samples > 1) {
            color.texture = image(rgba8, width, height, samples);
            color.resolveTexture = picture;
            color.storeAction = TLQStoreActionStoreAndResolve;
        }
        color.clearColor = {};
        // Pixel (0, 0) of the tiles should land at the start of the last row: index 40 * 29 =
        // 1160.
        color.verticalFlip = true;
        const auto first = pipeline({.name = "place"},
                                    {.name = "first pixel",
                                     .runs =
                                         [](Launch& launch) {
                                             // Raises every sample equally, so their average is
                                             // the same number and both sample counts can share
                                             // one expected picture.
                                             for (std::uint32_t sample = 0;
                                                  sample < launch.tiles->samples; ++sample) {
                                                 ++*launch.tiles->at(0, 0, 0, sample);
                                             }
                                         }},
                                    rgba8, samples);
        // Two passes, to see whether loading turns the rows just as storing does. If it did not,
        // the second pass would add its 1 elsewhere and no pixel would reach 2. With two samples
        // it is the samples that are loaded, and those are not turned.
        for (int i = 0; i < 2; ++i) {
            run(pass, [&](auto& encoder) {
                // True in the second pass with two samples. The store action was left open in the
                // descriptor, so the encoder has to be told the action and the resolve target
                // before encoding ends.
                if (color.storeAction == TLQStoreActionUnknown) {
                    encoder.setColorResolveTexture(picture.get(), 0, 0, 0, 0);
                    encoder.setColorStoreAction(TLQStoreActionStoreAndResolve, 0);
                }
                encoder.setRenderPipelineState(first.get());
                encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            });
            color.loadAction = TLQLoadActionLoad;
            // With one sample the picture is the attachment itself, and nothing about resolving
            // needs to change.
            if (samples == 1) continue;
            color.resolveTexture = nullptr;  // the second pass names it late
            color.storeAction = TLQStoreActionUnknown;
        }
        std::vector<std::uint32_t> expected(width * height);
        expected[width * (height - 1)] = 2;
        // Compares all 4800 bytes: the one pixel must be 2 and the others must still be 0.
        EXPECT_EQ(std::memcmp(rows->contents(), expected.data(), rows->length()), 0) << samples;
    }
}

/// Two of four samples are white: the pixel is half as bright, whatever curve its values follow.
TEST_F(PlayedPasses, SamplesAreResolved) {
    // The packed texel and its size differ by format, and the closure takes no captures, so they
    // are handed over here before the pass is run.
    static std::array<std::uint8_t, 16> white;  // the closures outlive the test
    static std::size_t bytes;
    for (const std::uint64_t format :
         {10, 11, 20, 25, 31, 40, 70, 71, 81, 85, 90, 92, 93, 110, 115, 125, 552, 587, 604}) {
        SCOPED_TRACE(format);
        bytes = TLQPackColor(format, {1, 1, 1, 1}, white.data());
        const auto shapes = pipeline({.name = "place"},
                                     {.name = "brighten some",
                                      .runs =
                                          [](Launch& launch) {
                                              // Samples 1 and 3 keep the black of the clear, so
                                              // the average is 0.5 in each colour channel and 1 in
                                              // alpha.
                                              for (const std::uint32_t sample : {0, 2}) {
                                                  std::copy_n(white.data(), bytes,
                                                              launch.tiles->at(5, 3, 0, sample));
                                              }
                                          }},
                                     format, 4);
        const auto resolved = image(format, 40, 40);
        // The samples themselves are not kept: the action set below resolves them without storing
        // them.
        const auto pass = passTo(image(format, 40, 40, 4));
        pass->colorAttachments[0].resolveTexture = resolved;
        pass->colorAttachments[0].storeAction = TLQStoreActionResolve;
        run(pass, [&](auto& encoder) {
            encoder.setRenderPipelineState(shapes.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        });
        std::vector<std::uint8_t> texels(1600 * bytes), expected;
        resolved->getBytes(texels.data(), 40 * bytes, 0, {{}, {40, 40, 1}}, 0, 0);
        std::uint8_t black[16], grey[16];
        // The expected texels are packed from linear values. For a format with a curve, averaging
        // the stored bytes instead would give a different grey.
        TLQPackColor(format, {0, 0, 0, 1}, black);
        TLQPackColor(format, {0.5, 0.5, 0.5, 1}, grey);
        for (std::size_t i = 0; i < 1600; ++i) {
            // Only the pixel at (5, 3), index 3 * 40 + 5 = 125, was touched. The others average
            // four black samples and must come out as exactly black.
            const auto* const texel = i == 3 * 40 + 5 ? grey : black;
            expected.insert(expected.end(), texel, texel + bytes);
        }
        EXPECT_EQ(texels, expected);
    }
}

/// Where nothing but it differs, samples are equal: no average makes 0 of -0.
TEST_F(PlayedPasses, PaddingIsNoPartOfSamples) {
    static std::size_t padding;  // the closures outlive the test
    for (const std::uint64_t format : {TLQPixelFormatRGBX16F, TLQPixelFormatRGBX32F}) {
        SCOPED_TRACE(format);
        // Offset of the unused fourth channel: behind three channels of two bytes it is 6, behind
        // three of four bytes 12.
        padding = format == TLQPixelFormatRGBX16F ? 6 : 12;
        // The closure changes one unused byte in sample 1 alone. The four samples then differ in
        // memory but not in any channel that the format has.
        const auto shapes =
            pipeline({.name = "place"},
                     {.name = "alpha of a sample",
                      .runs = [](Launch& launch) { launch.tiles->at(0, 0, 0, 1)[padding] = 1; }},
                     format, 4);
        const auto pass = passTo(image(format, 1, 1, 4));
        auto& color = pass->colorAttachments[0];
        // Negative zero tells copying from averaging: a sum that starts at 0 gives +0 and loses
        // the sign. The sign survives only if the samples are recognized as equal and one of them
        // is taken.
        color.clearColor = {-0.0, -0.0, -0.0, 0};
        color.resolveTexture = image(format, 1, 1);
        color.storeAction = TLQStoreActionResolve;
        run(pass, [&](auto& encoder) {
            encoder.setRenderPipelineState(shapes.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        });
        std::array<std::uint8_t, 16> texel{}, expected{};
        // Puts the sign bit into the highest byte of each channel: bytes 1, 3 and 5 for channels
        // of 16 bits, and 3, 7 and 11 for 32 bits. The rest stays 0, the padding included, so the
        // 1 written to sample 1 must not appear in the result.
        for (const auto end : {1, 2, 3}) expected[end * padding / 3 - 1] = 0x80;
        color.resolveTexture->getBytes(texel.data(), texel.size(), 0, {{}, {1, 1, 1}}, 0, 0);
        EXPECT_EQ(texel, expected);
    }
}

/// Their pixels would be wrong without a word. What does no harm is not reported.
TEST_F(PlayedPasses, NameThePipelinesThatWereMadeForOthers) {
    constexpr std::uint64_t bgra8 = TLQPixelFormatBGRA8, none = TLQPixelFormatNone;
    struct Target {
        std::uint64_t format, samples;
    };
    // A case pairs what the pass has with what the pipeline was made for. The first two differ and
    // are reported. The others are silent: both agree, one side has no such attachment, the format
    // is left open, nothing is written, or nothing is rasterized.
    const struct {
        Target pass, pipeline;
        const char* found = nullptr;  ///< what the report says of the pass
        std::uint64_t writeMask = TLQColorWriteMaskAll;
        bool isRasterized = true;
    } cases[] = {{{bgra8, 1}, {rgba8, 1}, "BGRA8, sample count 1"},
                 {{rgba8, 4}, {rgba8, 1}, "RGBA8, sample count 4"},
                 {{rgba8, 4}, {rgba8, 4}},
                 {{none, 1}, {rgba8, 1}},
                 {{rgba8, 4}, {none, 1}},
                 {{bgra8, 1}, {TLQPixelFormatUnspecialized, 1}},
                 {{bgra8, 1}, {rgba8, 1}, nullptr, TLQColorWriteMaskNone},
                 {{bgra8, 1}, {rgba8, 1}, nullptr, TLQColorWriteMaskAll, false}};
    for (const auto& [target, made, found, writeMask, isRasterized] : cases) {
        TLQRenderPipelineDescriptor settings;
        settings.vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
        settings.fragmentFunction =
            function({.name = "paint", .writesColor = true}, TLQFunctionTypeFragment);
        // Uses attachment 1, so the report has to name the right index. Attachment 0 is in the
        // pass as well, but the pipeline gives it no format, which is one of the silent cases.
        settings.colorAttachments[1].pixelFormat = made.format;
        settings.colorAttachments[1].writeMask = writeMask;
        settings.rasterSampleCount = made.samples;
        settings.isRasterizationEnabled = isRasterized;
        const auto shapes = device->newRenderPipelineStateWithDescriptor(&settings, &error);
        ASSERT_TRUE(shapes) << failure();
        const auto pass = passTo(image(rgba8, 8, 8, target.samples));
        // Without a texture here the pass lacks the attachment that the pipeline writes to.
        if (target.format != none) {
            pass->colorAttachments[1].texture = image(target.format, 8, 8, target.samples);
        }
        // Made inside the loop, so each case starts without reports of the one before.
        const TLQReportCollector collector;
        // Two passes but at most one expected report: the same mismatch is told once. Binding the
        // pipeline is enough for it, no draw is needed.
        for (int i = 0; i < 2; ++i) {
            run(pass, [&](auto& encoder) { encoder.setRenderPipelineState(shapes.get()); });
        }
        std::vector<std::string> expected;
        if (found) {
            // The second half of the text is fixed because both reported cases use a pipeline for
            // RGBA8 with one sample.
            expected.push_back("setRenderPipelineState: Colour attachment 1 is " +
                               std::string(found) +
                               ", but the pipeline was made for RGBA8, sample count 1");
        }
        EXPECT_EQ(collector.reports(), expected) << target.format << ", " << made.format;
    }
}

/// Edges can be as smooth as the stencil's samples tell, in a picture that has fewer.
TEST_F(PlayedPasses, ColorsHaveSamplesOfTheirOwn) {
    // Number of colour samples for the closure, which must not write more than the attachment has,
    // even though rasterization works with four.
    static std::uint32_t kept;  // the closures outlive the test
    for (const std::uint32_t samples : {1, 2}) {
        kept = samples;
        TLQRenderPipelineDescriptor shapes;
        // Rasterization and stencil use four samples while the colour keeps one or two. The
        // pipeline has to be told both numbers, as neither follows from the other.
        shapes.rasterSampleCount = 4;
        shapes.colorSampleCount = samples;
        shapes.colorAttachments[0].pixelFormat = rgba8;
        shapes.stencilAttachmentPixelFormat = TLQPixelFormatStencil8;
        shapes.vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
        shapes.fragmentFunction =
            function({.name = "paint",
                      .writesColor = true,
                      .runs =
                          [](Launch& launch) {
                              for (std::uint32_t sample = 0; sample < kept; ++sample) {
                                  *launch.tiles->at(5, 3, 0, sample) = 200;
                              }
                          }},
                     TLQFunctionTypeFragment);
        const auto pipeline = device->newRenderPipelineStateWithDescriptor(&shapes, &error);
        ASSERT_TRUE(pipeline) << failure();
        const auto picture = image(rgba8, 40, 40);
        // With one colour sample the pass draws straight into the picture; with two it needs a
        // texture for the samples and a resolve. Either way the result is read from `picture`.
        const auto pass = passTo(samples > 1 ? image(rgba8, 40, 40, samples) : picture);
        if (samples > 1) {
            pass->colorAttachments[0].resolveTexture = picture;
            pass->colorAttachments[0].storeAction = TLQStoreActionResolve;
        }
        // Has the four samples of rasterization, so the pass mixes attachments of different sample
        // counts.
        pass->stencilAttachment.texture = image(TLQPixelFormatStencil8, 40, 40, 4);
        run(pass, [&](auto& encoder) {
            encoder.setRenderPipelineState(pipeline.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        });
        std::uint8_t texel[4];
        picture->getBytes(texel, sizeof texel, 0, {{5, 3, 0}, {1, 1, 1}}, 0, 0);
        // The written samples hold 200 each, so the average is 200 too and one expectation fits
        // both cases.
        EXPECT_EQ(texel[0], 200) << samples;
    }
}

/// A pass writes depth, a second one loads it and goes on, a third one resolves its samples.
TEST_F(PlayedPasses, DepthIsKeptAndResolved) {
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    states->depthCompareFunction = TLQCompareFunctionAlways;
    states->isDepthWriteEnabled = true;
    const auto writes = device->newDepthStencilStateWithDescriptor(states.get());
    // `step` is the tolerance: the distance between two values that the 16-bit format can hold,
    // and 0 for floats, where 0.125 and the sums built from it are exact.
    struct {
        std::uint64_t format, samples;
        float step;
    } const cases[] = {{252, 1, 0}, {250, 1, 1.0f / 65535}, {252, 4, 0}};
    for (const auto& [format, samples, step] : cases) {
        SCOPED_TRACE(std::to_string(format) + " with " + std::to_string(samples));
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = format;
        descriptor->width = 70;
        descriptor->height = 40;
        descriptor->usage = TLQTextureUsageRenderTarget;
        // Keeps the texture out of reach of the CPU, which is why the result is fetched with a
        // blit further down.
        descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        // Made before the descriptor is switched to several samples, so it can serve as the
        // resolve target. With one sample it is itself the attachment, and the check reads the
        // same texture in both cases.
        const auto single = device->newTextureWithDescriptor(descriptor.get());
        descriptor->textureType = samples > 1 ? TLQTextureType2DMultisample : TLQTextureType2D;
        descriptor->sampleCount = samples;
        const auto target =
            samples > 1 ? device->newTextureWithDescriptor(descriptor.get()) : single;

        const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
        shapes->rasterSampleCount = samples;
        shapes->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
        shapes->fragmentFunction = function(
            {.name = "sink",
             .runs =
                 [](Launch& launch) {
                     auto& tiles = *launch.tiles;
                     for (std::uint32_t sample = 0; sample < tiles.samples; ++sample) {
                         // Raises sample 0 by 0.25, sample 1 by 0.125, and so on down to 0.0625
                         // for sample 3. The samples drift apart, so the result shows which of
                         // them was picked.
                         tiles.depthStencilAt(66, 33, 0, sample).depth += 0.25f / float(1 + sample);
                     }
                 }},
            TLQFunctionTypeFragment);
        const auto pipeline = device->newRenderPipelineStateWithDescriptor(shapes.get(), &error);
        ASSERT_TRUE(pipeline) << failure();
        const auto pass = platform::make<TLQRenderPassDescriptor>();
        auto& depth = pass->depthAttachment;
        depth.texture = target;
        depth.clearDepth = 0.125;
        depth.storeAction = TLQStoreActionStore;
        const auto draw = [&](auto& encoder) {
            encoder.setRenderPipelineState(pipeline.get());
            encoder.setDepthStencilState(writes.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            // The last record does not look at depth itself.
            encoder.setDepthStencilState(nullptr);
            // The draw is followed by a record without draws or depth state, and that is the one
            // in which the pass ends. Depth must be stored and resolved there nevertheless, so the
            // decision has to come from the pass as a whole.
            encoder.insertSplit();
        };
        depth.loadAction = TLQLoadActionClear;
        run(pass, draw);
        // The second pass continues from what the first stored: the depth is raised twice only if
        // all samples were kept and loaded. With four samples it then resolves them into `single`
        // without storing them again.
        depth.loadAction = TLQLoadActionLoad;
        if (samples > 1) {
            depth.resolveTexture = single;
            depth.storeAction = TLQStoreActionResolve;
            depth.resolveFilter = 1;  // the nearest sample
        }
        run(pass, draw);

        // The 16-bit format is copied with two bytes a texel, the float one with four; `depthAt`
        // decodes them accordingly.
        const auto texelBytes = format == 250 ? 2u : 4u;
        const auto found = device->newBufferWithLength(70 * 40 * texelBytes, 0);
        const auto commands = queue->commandBuffer();
        const auto copies = commands->blitCommandEncoder();
        copies->copyFromTexture(single.get(), 0, 0, {}, {70, 40, 1}, found.get(), 0,
                                70 * texelBytes, 0);
        copies->endEncoding();
        commands->commit();
        commands->waitUntilCompleted();
        ASSERT_FALSE(commands->error()) << commands->error()->description;
        const auto depthAt = [&, format = format](std::size_t texel) {
            const auto* const texels = static_cast<const std::uint8_t*>(found->contents());
            return format == 250
                       ? float(platform::gpu::read<std::uint16_t>(texels + 2 * texel)) / 65535
                       : platform::gpu::read<float>(texels + 4 * texel);
        };
        // The first and the last pixel were not touched by the closure, so they must still hold
        // the clear value after being stored and loaded.
        EXPECT_NEAR(depthAt(0), 0.125, step);
        // With one sample 0.125 + 2 * 0.25 = 0.625. With four the nearest is sample 3, which got
        // 0.0625 twice: 0.25. The tolerance doubles because the value is rounded once in each
        // pass.
        EXPECT_NEAR(depthAt(33 * 70 + 66), 0.125 + 2 * 0.25 / float(samples), 2 * step);
        EXPECT_NEAR(depthAt(70 * 40 - 1), 0.125, step);
    }
}

/// The stencil of the nearest sample, whatever is kept of the samples.
TEST_F(PlayedPasses, StencilIsResolvedLikeDepth) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatDepth32Stencil8;
    descriptor->width = descriptor->height = 32;
    descriptor->usage = TLQTextureUsageRenderTarget;
    descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    const auto single = device->newTextureWithDescriptor(descriptor.get());
    descriptor->textureType = TLQTextureType2DMultisample;
    descriptor->sampleCount = 4;
    const auto target = device->newTextureWithDescriptor(descriptor.get());
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->rasterSampleCount = 4;
    shapes->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    shapes->fragmentFunction =
        function({.name = "sink one sample",
                  .runs =
                      [](Launch& launch) {
                          // Moves sample 2 in front of the others, from 0.5 to 0.25, and marks it
                          // with 77. The other three keep the cleared stencil, so 77 can only come
                          // out if depth decides which sample is taken.
                          launch.tiles->depthStencilAt(5, 6, 0, 2) = {0.25f, 77};
                      }},
                 TLQFunctionTypeFragment);
    const auto pipeline = device->newRenderPipelineStateWithDescriptor(shapes.get(), &error);
    ASSERT_TRUE(pipeline) << failure();
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    // The state changes depth and stencil, as the closure does with the tile.
    states->isDepthWriteEnabled = true;
    states->frontFaceStencil.depthStencilPassOperation = TLQStencilOperationLast;
    const auto writes = device->newDepthStencilStateWithDescriptor(states.get());
    // What happens to depth and to stencil after the pass, in that order. Depth itself is not
    // resolved in any pair and is even dropped in two of them, yet its samples are needed to
    // choose the stencil.
    const std::pair<std::uint64_t, std::uint64_t> actions[] = {
        {TLQStoreActionDontCare, TLQStoreActionResolve},
        {TLQStoreActionStore, TLQStoreActionResolve},
        {TLQStoreActionStore, TLQStoreActionStoreAndResolve},
        {TLQStoreActionDontCare, TLQStoreActionStoreAndResolve}};
    for (const auto& [ofDepth, ofStencil] : actions) {
        const auto pass = platform::make<TLQRenderPassDescriptor>();
        for (auto* const attachment : {&pass->depthAttachment, &pass->stencilAttachment}) {
            attachment->texture = target;
            attachment->loadAction = TLQLoadActionClear;
            attachment->resolveFilter = 1;  // the nearest sample, and the same one
        }
        pass->depthAttachment.clearDepth = 0.5;
        pass->depthAttachment.storeAction = ofDepth;
        pass->stencilAttachment.storeAction = ofStencil;
        // Only the stencil gets a resolve target; depth takes part through its values and its
        // filter.
        pass->stencilAttachment.resolveTexture = single;
        run(pass, [&](auto& encoder) {
            encoder.setRenderPipelineState(pipeline.get());
            encoder.setDepthStencilState(writes.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        });
        const auto found = device->newBufferWithLength(32 * 32, 0);
        const auto commands = queue->commandBuffer();
        const auto copies = commands->blitCommandEncoder();
        // Copies the stencil part alone, one byte a pixel and 32 bytes a row, which makes the 1024
        // bytes of `found`.
        copies->copyFromTexture(single.get(), 0, 0, {}, {32, 32, 1}, found.get(), 0, 32, 0,
                                TLQBlitOptionsStencil);
        copies->endEncoding();
        commands->commit();
        commands->waitUntilCompleted();
        const auto* const stencil = static_cast<const std::uint8_t*>(found->contents());
        // Pixel (5, 6) is byte 6 * 32 + 5 = 197. Pixel 0 was not drawn to and must show the
        // cleared stencil, so a resolve that writes 77 elsewhere is caught as well.
        EXPECT_EQ(int(stencil[6 * 32 + 5]), 77) << ofDepth << " and " << ofStencil;
        EXPECT_EQ(int(stencil[0]), 0);
    }
}

/// The pixel back end stores 64 bytes a pixel at most, and averages no floats of 32 bits: the rest
/// is done by a program.
TEST_F(PlayedPasses, WhatTheBackEndCannotStoreIsStored) {
    const auto contentOf = [](GantrelTellanTexture& texture) {
        std::vector<std::array<float, 4>> texels(texture.width() * texture.height());
        texture.getBytes(texels.data(), 16 * texture.width(), 0,
                         {{}, {texture.width(), texture.height(), 1}}, 0, 0);
        return texels;
    };
    const auto isFilledWith = [&](GantrelTellanTexture& texture, std::array<float, 4> color) {
        const auto texels = contentOf(texture);
        // Exact comparison is in order here: the colours are small multiples of 0.25, which floats
        // hold and average without rounding.
        return std::ranges::all_of(texels, [&](const auto& texel) { return texel == color; });
    };
    {
        const auto pass = platform::make<TLQRenderPassDescriptor>();
        // Five attachments of 16 bytes make 80 bytes a pixel, more than the 64 that can be stored
        // directly. The red channel carries the index, so attachments that are exchanged with one
        // another are noticed.
        for (int i = 0; i < 5; ++i) {
            auto& target = pass->colorAttachments[i];
            target.texture = image(TLQPixelFormatRGBA32F, 100, 50);
            target.loadAction = TLQLoadActionClear;
            target.storeAction = TLQStoreActionStore;
            target.clearColor = {double(i), 1, 2, 3};
        }
        // No draw, but a split: the contents have to be stored at its end and loaded again behind
        // it, so both directions are tried with more than the back end takes.
        run(pass, [](auto& encoder) { encoder.insertSplit(); });
        for (int i = 0; i < 5; ++i) {
            SCOPED_TRACE(i);
            EXPECT_TRUE(
                isFilledWith(*pass->colorAttachments[i].texture.get(), {float(i), 1, 2, 3}));
        }
    }
    // The second limit: a single attachment, but with four samples of 32-bit floats that need
    // averaging. The samples are equal, so the average must reproduce the clear colour exactly.
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DMultisample;
    descriptor->pixelFormat = TLQPixelFormatRGBA32F;
    descriptor->width = 100;
    descriptor->height = 50;
    descriptor->sampleCount = 4;
    descriptor->usage = TLQTextureUsageRenderTarget;
    descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    const auto pass = passTo(device->newTextureWithDescriptor(descriptor.get()));
    auto& target = pass->colorAttachments[0];
    target.clearColor = {0.25, 1, 2, 3};
    target.resolveTexture = image(TLQPixelFormatRGBA32F, 100, 50);
    target.storeAction = TLQStoreActionResolve;
    run(pass, [](auto& encoder) { encoder.insertSplit(); });
    EXPECT_TRUE(isFilledWith(*target.resolveTexture.get(), {0.25, 1, 2, 3}));
}

/// A tile function sees what draws have left in the tile, and its work is stored.
TEST_F(PlayedPasses, TileFunctionsWorkOnTheTile) {
    static std::vector<std::uint32_t> seen;
    seen.clear();
    const auto descriptor = platform::make<TLQTileRenderPipelineDescriptor>();
    descriptor->colorAttachments[0].pixelFormat = rgba8;
    descriptor->tileFunction =
        function({.name = "work on tiles",
                  .buffers = {2},
                  .registers = 16,
                  .runs =
                      [](Launch& launch) {
                          // Notes which buffer word each launch finds, so the test can count
                          // launches and tell them apart, then works on the tiles like the draws
                          // do.
                          seen.push_back(launch.buffer<const std::uint32_t>(2)[0]);
                          brighten(launch);
                      }},
                 TLQFunctionTypeKernel);
    const auto onTiles = device->newRenderPipelineStateWithTileDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(onTiles) << failure();
    const auto shapes = pipeline({.name = "place"}, {.name = "brighten", .runs = brighten});
    const auto numbers = device->newBufferWithLength(4096, 0);
    // Words hold their own index, so a binding at 4 * 7 bytes is read as 7.
    for (std::uint32_t i = 0; i < 10; ++i) static_cast<std::uint32_t*>(numbers->contents())[i] = i;

    const auto target = image(rgba8, 100, 50);
    run(passTo(target), [&](auto& encoder) {
        encoder.setRenderPipelineState(shapes.get());
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder.setRenderPipelineState(onTiles.get());
        encoder.setTileBuffer(numbers.get(), 4 * 7, 2);
        // One thread for each pixel of a tile, over the whole target. The size has to be asked of
        // the encoder, as it depends on the pass.
        encoder.dispatchThreadsPerTile({encoder.tileWidth(), encoder.tileHeight(), 1});
        // No threads, so nothing may be launched; the next dispatch is empty for another reason,
        // since its region begins at the target's right edge. Neither shows up in `seen`.
        encoder.dispatchThreadsPerTile({0, 8, 1});
        encoder.dispatchThreadsPerTile({8, 8, 1}, {{100, 0, 0}, {20, 20, 1}});  // behind the target
        encoder.setTileBufferOffset(4 * 9, 2);
        // The region is cut to the target. Its width is the largest number there is, so adding it
        // to 40 before cutting would wrap around to 39 and lose the launch.
        encoder.dispatchThreadsPerTile({8, 8, 1}, {{40, 0, 0}, {~0ull, 20, 1}});
        encoder.setRenderPipelineState(shapes.get());
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    });
    // Two of the four dispatches were launched, each with the offset that was current when it was
    // encoded.
    EXPECT_EQ(seen, (std::vector<std::uint32_t>{7, 9}));
    constexpr std::uint32_t black = 0xFF000000;
    std::vector<std::uint32_t> texels(5000);
    target->getBytes(texels.data(), 400, 0, {{}, {100, 50, 1}}, 0, 0);
    // Draw, dispatch, dispatch, draw: four increments on every pixel. The second dispatch names a
    // small region, but its closure goes through the whole target, so no pixel differs.
    EXPECT_EQ(texels, std::vector<std::uint32_t>(5000, black + 4));
}

TEST_F(PlayedPasses, TilesNeedAFunctionThatTakesTheThreads) {
    const auto descriptor = platform::make<TLQTileRenderPipelineDescriptor>();
    descriptor->colorAttachments[0].pixelFormat = rgba8;
    descriptor->tileFunction = function({.name = "work on tiles"}, TLQFunctionTypeKernel);
    const auto onTiles = device->newRenderPipelineStateWithTileDescriptor(descriptor.get(), &error);
    const auto shapes = pipeline({.name = "place"}, {.name = "shade"});
    const auto target = image(rgba8, 64, 64);
    // The reasons are told apart by the thread sizes: 64 by 64 makes 4096 threads, too many for
    // this pipeline, while 64 by 8 makes only 512 and fails because it is wider than a tile.
    const struct {
        _TLQRenderPipelineState* bound;
        TLQSize threads;
        std::string reason;
    } cases[] = {
        {shapes.get(), {8, 8, 1}, "There is no pipeline with a tile function"},
        {onTiles.get(), {64, 64, 1}, "The pipeline takes fewer threads in a threadgroup"},
        {onTiles.get(), {64, 8, 1}, "The threads reach into the next tile"},
    };
    for (const auto& [bound, threads, reason] : cases) {
        const auto commands = device->newCommandQueue()->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(passTo(target).get());
        // Has to exist before the dispatch, since that is the call that reports.
        const TLQReportCollector reports;
        encoder->setRenderPipelineState(bound);
        encoder->dispatchThreadsPerTile(threads);
        encoder->endEncoding();
        // The buffer is not committed: the error is there as soon as encoding has ended.
        EXPECT_TRUE(commands->error());
        EXPECT_EQ(reports.reports().at(0), "dispatchThreadsPerTile: " + reason);
    }
}

TEST_F(PlayedPasses, TileFunctionsWorkInVersion4) {
    const auto descriptor = platform::make<TLQTileRenderPipelineDescriptor>();
    descriptor->colorAttachments[0].pixelFormat = rgba8;
    descriptor->tileFunction = function({.name = "paint tiles",
                                         .buffers = {1},
                                         .runs =
                                             [](Launch& launch) {
                                                 // Writes the number from the buffer into the first
                                                 // byte of pixel (9, 8) and leaves the other pixels
                                                 // cleared.
                                                 const auto value =
                                                     launch.buffer<const std::uint32_t>(1)[0];
                                                 *launch.tiles->at(9, 8) = std::uint8_t(value);
                                             }},
                                        TLQFunctionTypeKernel);
    const auto onTiles = device->newRenderPipelineStateWithTileDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(onTiles) << failure();
    const auto numbers = device->newBufferWithLength(64, 0);
    static_cast<std::uint32_t*>(numbers->contents())[3] = 77;
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    // The argument table holds an address and no reference to the buffer, so residency has to be
    // arranged through the queue.
    resident->addAllocation(numbers.get());
    resident->commit();
    const auto next = device->newTLQ4CommandQueue();
    next->addResidencySet(resident.get());
    const auto arguments = platform::make<TLQ4ArgumentTableDescriptor>();
    // Room for the indices 0 and 1, of which the program uses 1.
    arguments->maxBufferBindCount = 2;
    const auto table = device->newArgumentTableWithDescriptor(arguments.get());
    // Twelve bytes in lies word 3, the one that holds 77. The other words are not 77, so a lost
    // offset shows.
    table->setAddress(numbers->gpuAddress() + 12, 1);

    const auto target = image(rgba8, 40, 30);
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    const auto encoder = commands->renderCommandEncoderWithDescriptor(passTo(target).get(), 0);
    encoder->setRenderPipelineState(onTiles.get());
    // Tables are set by stage; tile functions have one of their own, apart from vertices and
    // fragments.
    encoder->setArgumentTable(table.get(), TLQRenderStagesTile);
    encoder->dispatchThreadsPerTile({8, 8, 1});
    encoder->endEncoding();
    commands->endCommandBuffer();
    ASSERT_TRUE(commitAndWait(*device, *next, *commands));
    std::vector<std::uint32_t> texels(1200);
    target->getBytes(texels.data(), 160, 0, {{}, {40, 30, 1}}, 0, 0);
    // 77 is 0x4D in the lowest byte, and the alpha of 0xFF comes from the clear. Pixel 0 shows
    // that nothing else was written.
    EXPECT_EQ(texels[8 * 40 + 9], 0xFF00004Du);
    EXPECT_EQ(texels[0], 0xFF000000u);
}

/// Only the GPU can tell where a region lies under a rate map that may still change.
TEST_F(PlayedPasses, RegionsOfTilesAreCorrected) {
    static std::uint32_t runs;
    runs = 0;
    const auto descriptor = platform::make<TLQTileRenderPipelineDescriptor>();
    descriptor->colorAttachments[0].pixelFormat = rgba8;
    descriptor->tileFunction =
        function({.name = "count tiles", .runs = [](Launch&) { ++runs; }}, TLQFunctionTypeKernel);
    const auto onTiles = device->newRenderPipelineStateWithTileDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(onTiles) << failure();
    TLQRasterizationRateMapDescriptor rates;
    // The screen is 200 pixels wide, the image behind it 100, so a region in the one does not lie
    // at the same place in the other.
    rates.screenSize = {200, 100, 1};
    rates.layers.resize(1);
    rates.mutability = 1;
    const auto pass = passTo(image(rgba8, 100, 60));
    pass->rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(&rates);
    run(pass, [&](auto& encoder) {
        encoder.setRenderPipelineState(onTiles.get());
        // The region ends at 140, inside the screen but beyond the image. The encoder may neither
        // drop the dispatch nor play it more than once.
        encoder.dispatchThreadsPerTile({8, 8, 1}, {{40, 0, 0}, {100, 20, 1}});
    });
    EXPECT_EQ(runs, 1u);
}

/// What only lives in the tiles is cleared like all else.
TEST_F(PlayedPasses, DepthNeedsNoMemoryToBeCleared) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatDepth32Stencil8;
    descriptor->width = descriptor->height = 20;
    descriptor->usage = TLQTextureUsageRenderTarget;
    descriptor->resourceOptions = TLQResourceOptionsStorageModeMemoryless;
    const auto pass = passTo(image(rgba8, 20, 20));
    // Depth and stencil get a texture each, neither with memory behind it. There is nothing to
    // read back after the pass, so the fragment program has to catch the values while they are in
    // the tile.
    for (auto* const attachment : {&pass->depthAttachment, &pass->stencilAttachment}) {
        attachment->texture = device->newTextureWithDescriptor(descriptor.get());
        attachment->loadAction = TLQLoadActionClear;
    }
    pass->depthAttachment.clearDepth = 0.75;
    pass->stencilAttachment.clearStencil = 7;
    static platform::gpu::PassTiles::DepthStencil seen;  // the closures outlive the test
    const auto looks = pipeline({.name = "place"}, {.name = "look", .runs = [](Launch& launch) {
                                                        // Any pixel would do, as the clear covers them all;
                                                        // the value is copied because the tiles are gone
                                                        // after the pass.
                                                        seen = launch.tiles->depthStencilAt(9, 9);
                                                    }});
    run(pass, [&](auto& encoder) {
        encoder.setRenderPipelineState(looks.get());
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    });
    EXPECT_EQ(seen.depth, 0.75f);
    EXPECT_EQ(int(seen.stencil), 7);
}

/// A draw clears what the pass would have loaded.
TEST_F(PlayedPasses, ClearedDepthIsNotLoaded) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatDepth32;
    descriptor->width = descriptor->height = 20;
    descriptor->usage = TLQTextureUsageRenderTarget;
    const auto target = device->newTextureWithDescriptor(descriptor.get());
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    shapes->fragmentFunction = function({.name = "shade"}, TLQFunctionTypeFragment);
    const auto pipeline = device->newRenderPipelineStateWithDescriptor(shapes.get(), &error);
    ASSERT_TRUE(pipeline) << failure();
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    auto& depth = pass->depthAttachment;
    depth.texture = target;
    depth.storeAction = TLQStoreActionStore;
    depth.loadAction = TLQLoadActionClear;
    depth.clearDepth = 0.5;
    // An empty pass fills the texture with 0.5, the value that a later load brings back.
    run(pass, [](auto&) {});
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    states->isDepthWriteEnabled = true;
    const auto writes = device->newDepthStencilStateWithDescriptor(states.get());
    depth.loadAction = TLQLoadActionLoad;
    // Has no effect as long as the load action is to load. It is the value that setDepthCleared
    // puts in place, distinct from the 0.5 in memory, so the result tells which of the two
    // happened.
    depth.clearDepth = 0.25;
    // The loading turn has to come first: it leaves the 0.5 as it was, whereas the clearing turn
    // overwrites it with 0.25.
    for (const bool isCleared : {false, true}) {
        run(pass, [&](auto& encoder) {
            // Stands before the draw, while no work in the pass has looked at depth yet.
            if (isCleared) encoder.setDepthCleared();
            encoder.setRenderPipelineState(pipeline.get());
            encoder.setDepthStencilState(writes.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        });
        std::vector<float> texels(400);
        target->getBytes(texels.data(), 80, 0, {{}, {20, 20, 1}}, 0, 0);
        EXPECT_EQ(texels, std::vector<float>(400, isCleared ? 0.25f : 0.5f));
    }

    // Encoders that share a pass do not know whether one before them has read.
    for (const bool isRead : {false, true}) {
        // Both turns start from 0.5 again, because the one before may have left 0.25.
        depth.loadAction = TLQLoadActionClear;
        depth.clearDepth = 0.5;
        run(pass, [](auto&) {});
        depth.loadAction = TLQLoadActionLoad;
        depth.clearDepth = 0.25;
        const auto buffer = queue->commandBuffer();
        const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
        for (const bool isLast : {false, true}) {
            const auto encoder = parallel->renderCommandEncoder();
            if (isLast) encoder->setDepthCleared();
            encoder->setRenderPipelineState(pipeline.get());
            // In the first of the two encoders this decides whether depth is used before the
            // second asks for the clear. The second uses it in both turns.
            if (isLast || isRead) encoder->setDepthStencilState(writes.get());
            encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            encoder->endEncoding();
        }
        parallel->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        float texel = 0;
        target->getBytes(&texel, 80, 0, {{}, {1, 1, 1}}, 0, 0);
        // If the first encoder has used depth, the pass had to load it and 0.5 remains. If not,
        // the clear asked for by the second encoder replaces the load and 0.25 is stored.
        EXPECT_EQ(texel, isRead ? 0.5f : 0.25f);
    }
}

/// A pass whose programs read the depth that it writes works on a copy of the driver's. No
/// application can order what it does not see.
TEST_F(PlayedPasses, QueuesDoNotMeetInTheirCopiesOfDepth) {
    constexpr std::uint64_t side = 64;
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    // The program reads texture 0, to which the loop binds the very texture that is attached as
    // depth and written in the same pass.
    shapes->fragmentFunction =
        function({.name = "look at depth", .textures = {0}}, TLQFunctionTypeFragment);
    const auto pipeline = device->newRenderPipelineStateWithDescriptor(shapes.get(), &error);
    ASSERT_TRUE(pipeline) << failure();
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    states->isDepthWriteEnabled = true;
    const auto writes = device->newDepthStencilStateWithDescriptor(states.get());

    TLQCommandQueueDescriptor apart;
    // Without tracking across queues nothing orders the two queues, so any memory of the driver
    // that both used would be written by both at once.
    apart.disableCrossQueueHazardTracking = true;
    // Runs on two threads at a time. Target, queue and pass are local to each call; the pipeline,
    // the depth state and the queue descriptor are shared and merely read.
    const auto draw = [&](float cleared) {
        const auto target = image(TLQPixelFormatDepth32, side, side);
        const auto own = device->newCommandQueueWithDescriptor(&apart);
        const auto pass = platform::make<TLQRenderPassDescriptor>();
        pass->depthAttachment.texture = target;
        pass->depthAttachment.loadAction = TLQLoadActionClear;
        pass->depthAttachment.storeAction = TLQStoreActionStore;
        pass->depthAttachment.clearDepth = cleared;
        int wrong = 0;
        for (int i = 0; i < 200; ++i) {
            const auto buffer = own->commandBuffer();
            const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
            encoder->setRenderPipelineState(pipeline.get());
            encoder->setDepthStencilState(writes.get());
            encoder->setFragmentTexture(target.get(), 0);
            encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            encoder->endEncoding();
            buffer->commit();
            buffer->waitUntilCompleted();
            std::vector<float> texels(side * side);
            target->getBytes(texels.data(), 4 * side, 0, {{}, {side, side, 1}}, 0, 0);
            // Counts failures instead of checking them on the other thread. The threads clear to
            // 0.25 and 0.75, so even one texel taken from the other queue's copy makes the round
            // wrong.
            wrong += texels != std::vector<float>(side * side, cleared);
        }
        return wrong;
    };
    // The launch policy forces a real second thread; without it the work might be put off until
    // get(), and the queues would not overlap. The 200 rounds give the two many chances to meet.
    auto other = std::async(std::launch::async, draw, 0.25f);
    EXPECT_EQ(draw(0.75f), 0);
    EXPECT_EQ(other.get(), 0);
}

TEST(TileDispatches, CoverWholeTiles) {
    const TileSize tile{32, 32};
    // The first region covers 100 by 50 pixels, which touches 4 by 2 tiles of 32. The second spans
    // x from 40 to 70 and y from 0 to 10, which touches tiles 1 and 2 of the first row.
    const TLQRegion region[] = {{{}, {100, 50, 1}}}, inside[] = {{{40, 0, 0}, {30, 10, 1}}};
    const TileDispatch filled(tile, tile, region), small(tile, {8, 8}, region),
        one(tile, {8, 8}, inside, 3);
    EXPECT_EQ(filled.rectangles, 1u);
    // Threadgroups as large as a tile allow one rectangle for the whole region. It is rounded up
    // to full tiles, 128 by 64, and ends 1/256 short of the edge, so it does not touch the next
    // tile.
    EXPECT_EQ(filled.arguments.extentX[0], 127.99609375f);
    EXPECT_EQ(filled.arguments.extentY[0], 63.99609375f);
    // Threadgroups smaller than a tile need a rectangle of their own in each of the 4 * 2 tiles, 8
    // pixels wide less 1/256.
    EXPECT_EQ(small.rectangles, 8u);
    EXPECT_EQ(small.arguments.extentX[0], 7.99609375f);
    // Counted in tiles, not in pixels: 40 / 32 rounds down to 1. Two rectangles follow for the two
    // tiles touched.
    EXPECT_EQ(one.arguments.firstTileX[0], 1u);
    EXPECT_EQ(one.rectangles, 2u);
    EXPECT_EQ(one.program.raw(), 4u);
}

/// Fragment functions can do their work in buffers alone.
TEST_F(PlayedPasses, NeedNoAttachments) {
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    descriptor->fragmentFunction = function(
        {.name = "count pixels",
         .buffers = {0},
         .runs = [](Launch& launch) { launch.buffer<std::uint64_t>(0)[0] += launch.threads(); }},
        TLQFunctionTypeFragment);
    const auto pipeline = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(pipeline) << failure();
    // Room for one 64-bit number. The sum starts from what a new buffer contains, so the expected
    // total relies on that being 0.
    const auto count = device->newBufferWithLength(8, 0);
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    // There is no texture from which the pass could take its size, so it has to be named.
    pass->renderTargetWidth = 50;
    pass->renderTargetHeight = 30;
    run(pass, [&](GantrelTellanRenderCommandEncoder& encoder) {
        encoder.setRenderPipelineState(pipeline.get());
        encoder.setFragmentBuffer(count.get(), 0, 0);
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    });
    // One draw over 50 by 30 pixels gives 1500 threads. Less would mean that the pass was shrunk
    // or skipped for lack of attachments.
    EXPECT_EQ(*static_cast<std::uint64_t*>(count->contents()), 50u * 30);
}

}  // namespace
}  // namespace Zarn
