/*
 * Records draws through a render context and compares the control stream they leave behind, as
 * text, with what should have been sent. A test sets state, draws, and calls stream, which ends
 * the pass, walks the submission and shortens the result. Numbers in front of a draw are the sizes
 * of the states sent for it, so a line with nothing but a draw means that nothing had to be sent
 * again. As stream ends the pass, it comes after the last draw. Tests that count entries call it
 * as well, because it fails on any fault the walk finds.
 */
#include <gtest/gtest.h>

#include "driver/compiler/render_pipeline.h"
#include "driver/programs/argument_table_next.h"
#include "driver/render/render_context.h"
#include "driver/submission/command_buffer.h"
#include "platform/gpu/walker.h"
#include "platform/tellan/tlq_rasterization_rate_map.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/edited.h"
#include "tests/support/render_stream.h"

namespace Zarn {
namespace {

/// A pass with one target, drawn to without an encoder.
class Draws : public PipelineTest {
protected:
    // All members are built by now, so a test can set state and draw at once.
    Draws() { context.beginRenderPass(); }

    // Static, because it initializes a member while the fixture is still being built. The size has
    // to agree with the 100 by 60 given to the framebuffer.
    static TLQRenderPassDescriptor passWithTarget(GantrelTellanDevice& device) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        descriptor->width = 100;
        descriptor->height = 60;
        descriptor->usage = TLQTextureUsageRenderTarget;
        TLQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = device.newTextureWithDescriptor(descriptor.get());
        pass.colorAttachments[0].loadAction = TLQLoadActionClear;
        pass.colorAttachments[0].storeAction = TLQStoreActionStore;
        return pass;
    }
    // Overwrites both names and the fragment function's writesColor, whatever the caller passed.
    // Two calls with the same arguments give two pipelines of equal description, which tests use
    // to switch pipelines without changing anything else.
    Ref<ZarnFenworFamilyRenderPipeline> pipeline(platform::FunctionDescription vertex = {},
                                                 platform::FunctionDescription fragment = {},
                                                 bool isRasterized = true) {
        vertex.name = "place";
        fragment.name = "shade";
        fragment.writesColor = true;
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = function(std::move(vertex), TLQFunctionTypeVertex);
        descriptor->fragmentFunction = function(std::move(fragment), TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        descriptor->isRasterizationEnabled = isRasterized;
        auto made = platform::cast<ZarnFenworFamilyRenderPipeline>(
            device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error));
        // ASSERT would return without a value, which does not compile in a method that has to
        // return one. After a failure the empty reference still goes to the caller.
        EXPECT_TRUE(made) << failure();
        return made;
    }
    /// The control streams without addresses. States of primitives stand as their sizes in words.
    std::string stream() { return stream(context); }
    // Takes the context whose pass is to end, but walks the fixture's command buffer, so another
    // context has to record into that one. Faults fail the test even if the caller ignores the
    // text.
    std::string stream(RenderContext& last) {
        last.endRenderPass();
        const auto result =
            platform::gpu::walk(buffer->commandBufferStorage()->submission({}), true);
        EXPECT_EQ(result.faults, std::vector<std::string>{});
        // Addresses are removed, since the expected texts cannot know them. Only direct draws
        // without indices that show a Primitive field shrink to the form "draw 6:"; indexed and
        // indirect ones stay spelled out.
        return edited(result.text,
                      {
                          {"#[0-9]+ render.*\n", "record"},
                          {" *[0-9a-f]{6,9} +", " "},
                          {"state of ([0-9]+) words at.*\n", "$1"},
                          {"StateUpdate\\{ProgramNeeds.*\n", "program"},
                          {"AddressHighBits [0-9]+, |, Item 3| at [0-9a-f]+", ""},
                          {"DrawWord\\{Primitive ([0-9]+), IndexCode 2, Direct 7\\}", "draw $1:"},
                          {" +", " "},
                          {"(^|\n) | end\n|\n$", "$1"},
                      });
    }

    // Members are initialized in the order of their declaration, and later ones use earlier ones:
    // the buffer needs the queue, the framebuffer needs the pass, and the context needs all but
    // the queue. Moving one up would use something not yet built.
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<ZarnFenworFamilyCommandBuffer> buffer =
        platform::cast<ZarnFenworFamilyCommandBuffer>(queue->commandBuffer());
    const TLQRenderPassDescriptor pass = passWithTarget(*device);
    Framebuffer framebuffer{*device, {pass, {}}, 100, 60};
    RenderContext context{*device->impl(),
                          {.commandBuffer = buffer->impl(),
                           .storage = *buffer->commandBufferStorage(),
                           .framebuffer = framebuffer,
                           .descriptor = pass}};
};

TEST_F(Draws, SendWhatChanged) {
    const auto shapes = pipeline(), others = pipeline();
    auto& state = context.state;
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);  // nothing to draw it with
    state.setPipeline(shapes->impl());
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // Count and instances travel in the draw itself, so this one goes out without any state.
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 3, 6, 2);
    // Going from triangles to lines sends states of 7 and 5 words again, though no setter was
    // called.
    context.draws.drawPrimitives(TLQPrimitiveTypeLine, 0, 2);
    // The same pipeline again is no change. The 2 in front of the fourth draw comes from the cull
    // mode alone.
    state.setPipeline(shapes->impl());
    state.setCullMode(1);
    context.draws.drawPrimitives(TLQPrimitiveTypeLine, 0, 2);
    state.setBlendColor({1, 0, 0, 1});  // which the program does not read
    state.setLineWidth(1);
    context.draws.drawPrimitives(TLQPrimitiveTypeLine, 0, 2);
    // Changes wait for the next draw, so the bias and the way back to triangles go out together as
    // 7 5 2.
    state.setDepthBias(0, 1, 0);
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // Sends the program and two states of 5 words, but none of the other states, which do not
    // depend on the pipeline here.
    state.setPipeline(others->impl());
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    EXPECT_EQ(stream(), R"(record program 5 5 4 7 5 10 3 2 2 draw 6: 3 x 1
draw 6: 6 x 2
7 5 draw 1: 2 x 1
2 draw 1: 2 x 1
draw 1: 2 x 1
7 5 2 draw 6: 3 x 1
program 5 5 draw 6: 3 x 1
end)");
}

/// Whoever sets the same one again changes nothing, nor does who fills it with the same. Both
/// stages can share it; what one of them does not read is no reason to send its program again.
TEST_F(Draws, SendWhatChangedInATable) {
    const auto descriptor = platform::make<TLQ4ArgumentTableDescriptor>();
    descriptor->maxBufferBindCount = 2;
    const auto table = platform::cast<ZarnFenworFamilyArgumentTable_tlqnext>(
        device->newArgumentTableWithDescriptor(descriptor.get()));
    // The vertex stage reads buffer 0 and the fragment stage both, so a change of buffer 1 alone
    // tells the stages apart.
    const auto shapes = pipeline({.buffers = {0}}, {.buffers = {0, 1}});
    context.state.setPipeline(shapes->impl());
    // Buffers 0 and 1 hold 0 and 0 in draws 0 and 1, then 4096 and 0, then 4096 twice, then 0
    // twice. Draw 1 therefore sends nothing. Draws 2 and 4 change buffer 0 and send for both
    // stages. Draw 3 changes only buffer 1, so the 5 words of the fragment stage go out without
    // the vertex program.
    for (std::uint32_t draw = 0; draw < 5; ++draw) {
        table->setAddress(draw == 2 || draw == 3 ? 4096 : 0, 0);
        // Falls between the two changes on purpose of the check: the new address of buffer 0, set
        // before this call, still has to reach both stages.
        if (draw == 4) table->consumed();  // by another encoder
        table->setAddress(draw == 3 ? 4096 : 0, 1);
        context.draws.setArgumentTable(table.get(),
                                       TLQRenderStagesVertex | TLQRenderStagesFragment);
        context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    }
    EXPECT_EQ(stream(), R"(record program 5 5 4 7 5 10 3 2 2 draw 6: 3 x 1
draw 6: 3 x 1
program 5 draw 6: 3 x 1
5 draw 6: 3 x 1
program 5 draw 6: 3 x 1
end)");
}

/// Whatever was set in between.
TEST_F(Draws, SendStateAgainWhenItIsNew) {
    const auto shapes = pipeline();
    auto& state = context.state;
    state.setPipeline(shapes->impl());
    // Only the reference differs between rounds. The second draw goes out bare, and the third
    // sends a single state of 7 words.
    for (const std::uint32_t reference : {1, 1, 2}) {
        const TLQViewport viewport{0, 0, 100, 60, 0, 1};
        state.setViewports({&viewport, 1});
        // Each mode leaves its final value and returns to it in every round, so it changes between
        // draws but is the same at each of them. What counts is the value at the draw, not the
        // number of calls in between.
        for (const std::uint64_t mode : {0, 1}) {
            state.setCullMode(mode);
            state.setFrontFacingWinding(mode);
            state.setTriangleFillMode(mode);
            state.setDepthClipMode(1 - mode);
        }
        state.setVertexAmplificationCount(1, nullptr);
        state.setProvokingVertexMode(0);
        state.setDepthStencilState(nullptr);
        state.setStencilReferenceValues(reference, reference);
        context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    }
    EXPECT_EQ(stream(), R"(record program 5 5 4 7 5 10 3 2 2 draw 6: 3 x 1
draw 6: 3 x 1
7 draw 6: 3 x 1
end)");
}

TEST_F(Draws, ClipByTilesOrByScissors) {
    const auto shapes = pipeline();
    auto& state = context.state;
    state.setPipeline(shapes->impl());
    // The first rectangle ends on tile edges, at 64 and 32. The second ends at 50, inside a tile,
    // and needs a scissor entry to cut there.
    const TLQScissorRect tiles[] = {{0, 0, 64, 32}}, pixels[] = {{0, 0, 50, 32}};
    const auto drawWith = [&](std::span<const TLQScissorRect> scissors) {
        state.setScissorRects(scissors);
        context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        return context.scissors.count();
    };
    EXPECT_EQ(drawWith(tiles), 1u);  // the one that clips nothing
    EXPECT_EQ(drawWith(pixels), 2u);
    // The same rectangle again uses the entry it already has.
    EXPECT_EQ(drawWith(pixels), 2u);
    // Going back to whole tiles writes no entry and removes none.
    EXPECT_EQ(drawWith(tiles), 2u);
    stream();
}

TEST_F(Draws, FindTheirNumbers) {
    const auto shapes = pipeline({.buffers = {44, 45}});
    context.state.setPipeline(shapes->impl());
    // Hides the command buffer of the fixture within this test; stream still walks the member.
    const auto buffer = device->newBufferWithLength(64, 0);
    // Starts 8 bytes into the buffer, which leaves 64 - 8 = 56 bytes for indices.
    const IndexBuffer indices{{buffer->gpuAddress() + 8, 56}, TLQIndexTypeUInt16, buffer.get()};
    context.draws.drawIndexedPrimitives(TLQPrimitiveTypeTriangleStrip, indices, 5, 1, -2, 7);
    // All numbers are the same as before, so no program is sent again. The restart index still
    // goes out in front of each indexed draw.
    context.draws.drawIndexedPrimitives(TLQPrimitiveTypeTriangleStrip, indices, 5, 1, -2, 7);
    // These may be others each time.
    context.draws.drawPrimitives(TLQPrimitiveTypePoint, {buffer->gpuAddress(), buffer.get()});
    // Unlike the repeated direct draw above, this one sends the program a second time, although
    // the address of the arguments is the same.
    context.draws.drawPrimitives(TLQPrimitiveTypePoint, {buffer->gpuAddress(), buffer.get()});
    context.draws.drawIndexedPrimitives(TLQPrimitiveTypeTriangle, indices,
                                        {buffer->gpuAddress(), buffer.get()});
    // After the indexed indirect draw, the first vertex points into the arguments themselves, at
    // their fourth 32-bit word, instead of at a copied number.
    EXPECT_EQ(context.vertex.address(RenderSlot::firstVertex), buffer->gpuAddress() + 12);
    EXPECT_EQ(stream(), R"(record program 5 5 4 7 5 10 3 2 2 StateUpdate{RestartIndex 1}
DrawWord{Primitive 9, Restart 1, IndexCode 1, Bounded 1, Indexed 1, Direct 7} 5 x 1
StateUpdate{RestartIndex 1}
DrawWord{Primitive 9, Restart 1, IndexCode 1, Bounded 1, Indexed 1, Direct 7} 5 x 1
program 5 7 5 DrawWord{IndexCode 2, Indirect 1} arguments
program DrawWord{IndexCode 2, Indirect 1} arguments
program 5 7 5 StateUpdate{RestartIndex 1}
DrawWord{Primitive 6, IndexCode 1, Bounded 1, Indexed 1, Indirect 1} arguments
end)");
}

TEST_F(Draws, GoOnInAnotherRecord) {
    const auto shapes = pipeline();
    std::vector<std::uint64_t> reasons;
    // The handler refers to a local, while the context lives on in the fixture, so no split may
    // follow once this body has ended.
    context.splitHandlers.push_back([&](std::uint64_t reason) { reasons.push_back(reason); });
    context.state.setPipeline(shapes->impl());
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // One of the four barriers splits the record. The reasons show this as a single entry, and the
    // text as one RenderBarrier at the end of the first record.
    context.memoryBarrier(TLQRenderStagesVertex, TLQRenderStagesFragment);
    context.memoryBarrier(TLQRenderStagesVertex, TLQRenderStagesVertex);
    context.memoryBarrier(TLQRenderStagesFragment, TLQRenderStagesVertex);
    context.memoryBarrier(TLQRenderStagesFragment, TLQRenderStagesFragment);  // has waited already
    // No setter was called since the split, yet all states go out again, because a new record
    // starts without those of the old one.
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    EXPECT_EQ(reasons, std::vector{RenderContext::splitByBarrier});
    EXPECT_EQ(stream(), R"(record program 5 5 4 7 5 10 3 2 2 draw 6: 3 x 1
RenderBarrier{Effects 16779616}
end
record program 5 5 4 7 5 10 3 2 2 draw 6: 3 x 1
end)");
}

/// Pipelines can share a program that each of them tells something else.
TEST_F(Draws, TellSharedProgramsWhatIsNew) {
    // The descriptor is changed step by step between the calls of make below, so the order of
    // those statements decides what each pipeline has.
    const auto describe = [&](const Ref<_TLQFunction>& vertex) {
        auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = vertex;
        descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        return descriptor;
    };
    const auto make = [&](const Ref<TLQRenderPipelineDescriptor>& descriptor) {
        auto made = platform::cast<ZarnFenworFamilyRenderPipeline>(
            device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error));
        EXPECT_TRUE(made) << failure();
        return made;
    };
    const auto place = function({.name = "place"}, TLQFunctionTypeVertex);
    const auto shade = function({.name = "shade",
                                 .writesColor = true,
                                 .more =
                                     [](platform::ReplyImage& image) {
                                         image.metadata("__GPU_LD_MD").table(5).set(0, "tint");
                                     }},
                                TLQFunctionTypeFragment);
    const auto descriptor = describe(place);
    descriptor->isRasterizationEnabled = false;
    const auto discards = make(descriptor);
    descriptor->isRasterizationEnabled = true;
    const auto keeps = make(descriptor);
    // Makes sure that the programs are shared. If they differed, sending one again would be no
    // surprise and the text would prove nothing.
    ASSERT_EQ(keeps->impl().vertex.variant, discards->impl().vertex.variant);

    descriptor->fragmentFunction = shade;
    const auto shapes = make(descriptor);
    // Appends seven entries numbered 0 to 6 to what the vertex function reports. The assertions
    // below require that this changes the varying table and leaves the fragment program shared.
    descriptor->vertexFunction =
        function({.name = "amplify",
                  .more =
                      [](platform::ReplyImage& image) {
                          auto& loading = image.metadata("__GPU_LD_MD");
                          loading.table(1).table(7).set(0, 1u);
                          for (std::uint32_t i = 0; i < 7; ++i) {
                              loading.table(1).append(9).set(2, i).set(4, "v");
                          }
                      }},
                 TLQFunctionTypeVertex);
    const auto moved = make(descriptor);
    ASSERT_EQ(moved->impl().fragment.variant, shapes->impl().fragment.variant);
    ASSERT_NE(moved->impl().varyingTable(), shapes->impl().varyingTable());

    // Each switch has to send something, even where a program stays: going to keeps retains the
    // vertex program, and going to moved retains the fragment program.
    for (const auto& pipeline : {discards, keeps, shapes, moved}) {
        context.state.setPipeline(pipeline->impl());
        context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    }
    EXPECT_EQ(stream(), R"(record program 5 4 7 5 10 3 2 2 draw 6: 3 x 1
program 5 3 draw 6: 3 x 1
program 5 5 5 draw 6: 3 x 1
program 5 5 draw 6: 3 x 1
end)");
}

TEST_F(Draws, WriteADepthBiasWhenThereIsOne) {
    const auto shapes = pipeline();
    auto& state = context.state;
    state.setPipeline(shapes->impl());
    // Gives the number of entries after a draw with this bias, so a bias that is only set does not
    // show until something is drawn.
    const auto drawWith = [&](float bias) {
        state.setDepthBias(bias, 0, 0);
        context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        return context.depthBiases.count();
    };
    EXPECT_EQ(drawWith(1), 1u);
    EXPECT_EQ(drawWith(0), 1u);
    state.setDepthBias(2, 0, 0);  // for no draw
    // Entries are written by the draw and not by the setter, so the 2 that was replaced in time
    // leaves none. Zero does not need one either.
    EXPECT_EQ(drawWith(0), 1u);
    EXPECT_EQ(drawWith(2), 2u);
    stream();
}

/// Lines and points are as their pipeline has them.
TEST_F(Draws, FillTriangles) {
    const auto shapes = pipeline(), others = pipeline();
    auto& state = context.state;
    // Set once, before there is a pipeline, and it has to last through all three switches.
    state.setTriangleFillMode(TLQTriangleFillModeLines);
    // Triangles and lines take turns, so each draw sends its raster state again and adds exactly
    // one value to the modes below.
    for (const auto& [pipeline, primitives] : {std::pair(shapes, TLQPrimitiveTypeTriangle),
                                               {others, TLQPrimitiveTypeLine},
                                               {shapes, TLQPrimitiveTypeTriangleStrip}}) {
        state.setPipeline(pipeline->impl());
        context.draws.drawPrimitives(primitives, 0, 3);
    }
    // Has to be read before stream, which ends the pass that this open record belongs to.
    const auto start = context.open.body->tiling.controlStream;
    stream();
    std::vector<std::uint64_t> modes;
    for (const auto& words : RenderStream::at(start).states) {
        // The first word tells the kind of a state; those of other kinds have no fill mode in
        // their third word.
        if (words[0] != RasterStateWords().kinds.raw()) continue;
        modes.push_back(FaceControl::fromRaw(words[2]).get<FaceControl::FillMode>());
    }
    // The middle draw is one of lines and keeps 0, although the fill mode was never set back.
    EXPECT_EQ(modes, (std::vector<std::uint64_t>{1, 0, 1}));
}

/// The first program that shades pixels decides how all of the pass count what they write to its
/// tiles. One whose primitives are discarded shades none.
TEST_F(Draws, CountTileMemoryLikeTheFirstPixels) {
    auto& programs = *device->impl()->tilePrograms;
    const auto key = framebuffer.background.general();  // which follows them
    const auto background = programs.find(key, key);
    const auto end = programs.find(framebuffer.endOfTile.full, framebuffer.endOfTile.split);
    SpillInfoGen2 spill;
    // Gives the loader its background and end programs before the first draw. Reading the
    // background's mask behind each draw then shows which draw changes it.
    context.loader.setupRenderCommand(
        {*background.whole, *background.split, *end.whole, *end.split}, true, spill);
    const auto maskBehind = [&](const Ref<ZarnFenworFamilyRenderPipeline>& shapes) {
        context.state.setPipeline(shapes->impl());
        context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        return context.loader.tileWords(false).background.needs.get<TileProgramNeeds::PassMask>();
    };
    const auto paints = pipeline(), discards = pipeline({}, {}, false);
    const auto ownsTile = pipeline({}, {.more = [](platform::ReplyImage& image) {
                                       image.metadata("__GPU_ARCH_LD_MD").table(1).table(2);
                                   }});
    // The first value has its 17 lowest bits set, the second lacks the lowest 8 of them.
    constexpr std::uint64_t all = 0x1FFFF, besideItsOwn = 0x1FF00;
    // The order is the point: discards comes first and decides nothing, ownsTile then decides, and
    // paints finds the mask already settled. With paints in front, ownsTile would come too late to
    // decide.
    EXPECT_EQ(maskBehind(discards), all);
    EXPECT_EQ(maskBehind(ownsTile), besideItsOwn);
    EXPECT_EQ(maskBehind(paints), besideItsOwn);
    stream();
}

/// In a new record, entry 1 of the old one is gone, also when nobody wants it any more.
TEST_F(Draws, TurnDepthBiasOffInAnotherRecord) {
    const auto shapes = pipeline();
    context.state.setPipeline(shapes->impl());
    context.state.setDepthBias(1, 0, 0);
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    ASSERT_TRUE(context.restartRenderPass());
    // Zero writes no entry into the new record, so an index left over from the old one would point
    // at nothing. The draw has to send that the bias is off.
    context.state.setDepthBias(0, 0, 0);
    context.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    stream();  // where the walker looks at all entries
}

/// Visibility results are cleared and scissors corrected before the application draws.
TEST_F(Draws, ComeBehindThoseOfTheDriver) {
    // The fixture has begun a pass of its own, which has to end before another context records
    // into the same command buffer.
    context.endRenderPass();
    TLQRasterizationRateMapDescriptor rates;
    rates.screenSize = {200, 100, 1};
    rates.layers.resize(1);
    // A mutable map is what makes the driver correct the scissors on the GPU.
    rates.mutability = 1;
    // A copy, as the fixture's pass is const and its own framebuffer was made from it.
    auto counting = pass;
    counting.rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(&rates);
    counting.visibilityResultBuffer = device->newBufferWithLength(64, 0);
    counting.clearVisibilityResults = true;
    Framebuffer warped{*device, {counting, {}}, 100, 60};
    RenderContext other{*device->impl(),
                        {.commandBuffer = buffer->impl(),
                         .storage = *buffer->commandBufferStorage(),
                         .framebuffer = warped,
                         .descriptor = counting}};
    const auto program = pipeline();
    other.beginRenderPass();
    other.state.setPipeline(program->impl());
    other.state.setVisibilityResultMode(TLQVisibilityResultModeCounting, 8);
    other.draws.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // The application has drawn once, so two of these batches are the driver's.
    EXPECT_EQ(other.common.batches, 3u);
    // The application's draw, 3 x 1, is the last in the text. The RenderBarrier in front of it
    // separates it from the draws of the driver, whose results it depends on.
    EXPECT_EQ(stream(other),
              R"(record 5 7 4 3 2 program DrawWord{IndexCode 2, Direct 7} 8 x 1
program DrawWord{IndexCode 2, Direct 7} 16 x 1
end
record program 5 7 4 3 2 StateUpdate{RestartIndex 1}
DrawWord{Primitive 3, Restart 1, IndexCode 1, Bounded 1, Indexed 1, Direct 7} 2 x 1
program 5 5 7 4 3 2 StateUpdate{RestartIndex 1}
DrawWord{IndexCode 2, Direct 7} 2 x 1
RenderBarrier{Effects 352}
program 5 5 4 7 5 10 3 2 2 draw 6: 3 x 1
end)");
}

}  // namespace
}  // namespace Zarn
