/*
 * Checks what render encoders record, report and keep alive, by encoding small passes and looking
 * at the outcome. Some tests commit the work and compare errors, buffer contents or what callbacks
 * in the test programs noted; others read the control streams, records and fences straight from
 * the command buffer's storage, or the encoder's inner state through impl(). A shared fixture
 * supplies the pass description, queue and command buffer. Much turns on a pass being cut into
 * several records: a barrier, a full list or a lack of memory forces such a split, and the tests
 * check that order, bindings and errors survive it. In the classic API a pass stays open after
 * endEncoding, so commitEncoder has to come before its storage is read.
 */
#include "driver/render/render_encoder.h"

#include <gtest/gtest.h>

#include <array>
#include <map>
#include <regex>
#include <thread>

#include "driver/compiler/render_pipeline.h"
#include "driver/render/render_encoder_next.h"
#include "platform/gpu/read.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"
#include "platform/runtime/log.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/commit_and_wait.h"
#include "tests/support/small_lists.h"
#include "tests/support/taken_memory.h"

namespace Zarn {
namespace {

// GoogleTest builds a new fixture object for each test, so a test may change `pass` without
// touching the others. Such a change has to come before encoder() or
// renderCommandEncoderWithDescriptor(), which take the description as it is then.
class RenderEncoders : public PipelineTest {
protected:
    // The target is cleared and stored, so even a pass without a draw has work to do. Its size
    // returns in other tests: a draw that covers it counts 100 x 60 = 6000 pixels.
    RenderEncoders() {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        descriptor->width = 100;
        descriptor->height = 60;
        descriptor->usage = TLQTextureUsageRenderTarget;
        auto& target = pass->colorAttachments[0];
        target.texture = device->newTextureWithDescriptor(descriptor.get());
        target.loadAction = TLQLoadActionClear;
        target.storeAction = TLQStoreActionStore;
    }
    // The vertex program uses buffer 0 and the fragment program buffer 1, so these are the slots
    // that tests bind. The color format repeats that of the fixture's target, as pipeline and pass
    // have to agree on it.
    Ref<_TLQRenderPipelineState> pipeline() {
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction =
            function({.name = "place", .buffers = {0}}, TLQFunctionTypeVertex);
        descriptor->fragmentFunction = function(
            {.name = "shade", .buffers = {1}, .writesColor = true}, TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        auto made = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
        EXPECT_TRUE(made) << failure();
        return made;
    }
    /// Samples have no room for the last targets in their tile.
    Ref<TLQRenderPassDescriptor> spillingPass(int targets) {
        // A pixel of this format takes 4 x 4 = 16 bytes, so 5 targets need 80 bytes per sample and
        // 8 targets need 128. Loading and storing make the contents matter at both ends of the
        // pass.
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA32F;
        descriptor->width = descriptor->height = 32;
        descriptor->usage = TLQTextureUsageRenderTarget;
        auto made = platform::make<TLQRenderPassDescriptor>();
        for (int i = 0; i < targets; ++i) {
            auto& target = made->colorAttachments[i];
            target.texture = device->newTextureWithDescriptor(descriptor.get());
            target.loadAction = TLQLoadActionLoad;
            target.storeAction = TLQStoreActionStore;
        }
        return made;
    }
    // The cast to the concrete class gives tests access to impl() and with it to the encoder's
    // allocators, fences and tables. Each call begins another encoder on the same command buffer.
    Ref<ZarnFenworFamilyRenderContext> encoder() {
        return platform::cast<ZarnFenworFamilyRenderContext>(
            buffer->renderCommandEncoderWithDescriptor(pass.get()));
    }
    /// The draws and barriers of the control streams, once the encoders are done.
    static std::string work(GantrelTellanCommandBufferBase& buffer) {
        // Closes a pass that is still open after endEncoding. Without it the last pass would be
        // missing from the storage that is walked below.
        buffer.commitEncoder();
        auto submission = buffer.commandBufferStorage()->submission({});
        // The pointer turns into true if the cast succeeds, so one helper serves command buffers
        // of both APIs.
        submission.isVersion4 = dynamic_cast<GantrelTellan4CommandBuffer*>(&buffer);
        const auto result = platform::gpu::walk(submission, true);
        // Each test that compares the text also checks in passing that the walker found no fault
        // in the streams.
        EXPECT_EQ(result.faults, std::vector<std::string>{});
        // Group 1 takes what follows a draw, group 2 the word Barrier. Only one of them matches at
        // a time and the other gives an empty string, so joining both yields one line per item: a
        // draw of 3 vertices in 5 instances becomes "3 x 5". The dot does not match a line break,
        // which keeps a draw and its counts on one line of the walker's text.
        const std::regex items("DrawWord.*  (arguments|\\d+ x \\d+)|Render(Barrier)");
        std::string text;
        for (std::sregex_iterator item(result.text.begin(), result.text.end(), items), end;
             item != end; ++item) {
            text += (*item)[1].str() + (*item)[2].str() + "\n";
        }
        return text;
    }
    /// Soon the encoder needs another block for its records.
    static void fillBlock(DataBufferAllocator& buffers) {
        // Uses up the block except for 1024 bytes, so a request for 2048 no longer fits and has to
        // find a new block. The block needs at least 1024 bytes of room when this is called, as
        // the subtraction is unsigned.
        constexpr std::size_t left = 1024;
        buffers.advance(poolRecords, buffers.room(poolRecords) - left);
    }
    // Counts one segment per record, over all passes of the fixture's command buffer. It is
    // meaningful once the passes are closed, so tests call work() first.
    std::size_t recordCount() const { return buffer->commandBufferStorage()->segments.size(); }

    const Ref<TLQRenderPassDescriptor> pass = platform::make<TLQRenderPassDescriptor>();
    // Members are initialized in the order of their declaration: the command buffer below needs
    // this queue, and the queue needs the device of the base class.
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
    const Ref<GantrelTellanBuffer> data = device->newBufferWithLength(4096, 0);
};

// Goes once through the calls of the classic API and compares the streams with them in order. The
// barrier from vertices to vertices stays inside the record and shows up as an item of its own
// between the draws.
TEST_F(RenderEncoders, DrawInTheClassicAPI) {
    const auto encoder = this->encoder();
    const auto shapes = pipeline();
    encoder->setRenderPipelineState(shapes.get());
    encoder->setViewport({0, 0, 100, 60, 0, 1});
    encoder->setScissorRect({10, 10, 20, 20});
    encoder->setVertexBuffer(data.get(), 256, 0);
    const float color[] = {1, 0, 0, 1};
    encoder->setFragmentBytes(color, sizeof color, 1);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // Six indices in 5 instances, read from byte 2 of the buffer, give the "6 x 5" in the expected
    // text.
    encoder->drawIndexedPrimitives(TLQPrimitiveTypeTriangle, 6, TLQIndexTypeUInt16, data.get(), 2,
                                   5);
    encoder->memoryBarrierWithScope(1, TLQRenderStagesVertex, TLQRenderStagesVertex);
    // The counts lie in the buffer at byte 1024 and are not known while encoding, so the walker
    // can only say "arguments".
    encoder->drawPrimitivesIndirectBuffer(TLQPrimitiveTypeTriangle, data.get(), 1024);
    // The 9 is a value that no draw here has, so a call that returned true without writing the
    // range would be noticed.
    std::uint32_t first = 9, last = 9;
    EXPECT_TRUE(encoder->commandBatchIdRangeMin(&first, &last));
    EXPECT_EQ(std::pair(first, last), std::pair(2u, 2u));  // of the last command
    // Asking takes the range away: a second call without a command in between has nothing to tell.
    EXPECT_FALSE(encoder->commandBatchIdRangeMin(&first, &last));
    encoder->endEncoding();
    EXPECT_EQ(work(*buffer), "3 x 1\n6 x 5\nBarrier\narguments\n");
    // The three draws have the numbers 0, 1 and 2, so the next free one is 3.
    EXPECT_EQ(encoder->commandBatchIdOffset(), 3);
}

/// What each program uses of the application's buffers and textures, and what it spills.
TEST_F(RenderEncoders, TellTracesOfTheirPrograms) {
    const auto encoder = this->encoder();
    const auto shapes = pipeline();
    const auto descriptor = platform::make<TLQTileRenderPipelineDescriptor>();
    descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    // As masks with one bit per slot, buffers 2 and 4 become 0b10100 and texture 3 becomes 0b1000.
    // These and the 64 spilled bytes return in the expected events 450 and 451 below.
    descriptor->tileFunction =
        function({.name = "blur", .buffers = {2, 4}, .textures = {3}, .spillBytes = 64},
                 TLQFunctionTypeKernel);
    const auto tiles = device->newRenderPipelineStateWithTileDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(tiles) << failure();
    std::vector<std::array<std::uint64_t, 3>> events;
    // The sink is global, so events of other threads can arrive here too. Dropping them keeps the
    // expected list exact and lets the vector do without a lock.
    platform::setTraceSink([&, here = std::this_thread::get_id()](const auto& event) {
        if (std::this_thread::get_id() != here) return;
        const bool isMask = event.code == 130 || event.code == 194 || event.code == 450;
        // For masks only bits 0 to 30 are compared. The words of other events are numbers and stay
        // whole.
        const auto own = isMask ? 0x7FFFFFFF : ~0ull;  // the other buffers are the driver's
        events.push_back({event.code, event.words[2] & own, event.words[3]});
    });
    // Two of these repeat the pipeline before them. The expected events hold shapes, tiles and
    // shapes once each, so setting the same pipeline again must trace nothing.
    for (const auto& pipeline : {shapes, shapes, tiles, tiles, shapes}) {
        encoder->setRenderPipelineState(pipeline.get());
    }
    // The sink holds a reference to the local vector and has to go before the test returns.
    // Removing it ahead of endEncoding also keeps the end of the pass out of the list.
    platform::setTraceSink(nullptr);
    encoder->endEncoding();
    const decltype(events) ofShapes{{130, 1, 0}, {131, 0, 0}, {194, 2, 0}, {195, 0, 0}};
    // Twelve are 4 for shapes, 1 for the pass, 2 for tiles, 4 for shapes and 1 for the pass. The
    // assertion also guards the erasures by index that follow.
    ASSERT_EQ(events.size(), 12u);
    // The later element goes first, as erasing index 4 would move the one at 11 to 10.
    events.erase(events.begin() + 11), events.erase(events.begin() + 4);  // the words of a pass
    auto expected = ofShapes;
    expected.insert(expected.end(), {{450, 0b10100, 0b1000}, {451, 64, 0}});
    expected.insert(expected.end(), ofShapes.begin(), ofShapes.end());
    EXPECT_EQ(events, expected);
}

/// Others go on in a new record, with empty tables.
TEST_F(RenderEncoders, SayWhenTheTablesOfAnUnsplittablePassAreFull) {
    // Memory for threadgroups lives as long as the pass, so this pass cannot be cut in two when a
    // table fills up.
    pass->threadgroupMemoryLength = 16;
    const auto shapes = pipeline();
    const TLQReportCollector reports;
    // Scissors and depth biases are tried in separate command buffers, so that each has to reach
    // its limit alone and yield its own error.
    for (const bool hasBiases : {false, true}) {
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(shapes.get());
        // The value alternates between 1 and 2, so each draw differs from the one before and
        // cannot go on with its entry. The 65536 draws are more than either table has room for.
        for (std::uint32_t i = 0; i < 1 << 16; ++i) {
            hasBiases ? encoder->setDepthBias(float(1 + i % 2), 0, 0)
                      : encoder->setScissorRect({1 + i % 2, 0, 1, 1});
            encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        }
        encoder->endEncoding();
        commands->commit();
        commands->waitUntilCompleted();
        // An assertion, because the next line reads through the error.
        ASSERT_TRUE(commands->error());
        EXPECT_EQ(commands->error()->description,
                  "The render pass has too many scissors or depth biases, and cannot be split");
    }
}

TEST_F(RenderEncoders, DrawInVersion4) {
    // Version 4 commands name memory by address alone, so nothing in them tells the driver that
    // `data` is in use. The residency set does.
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    resident->addAllocation(data.get());
    resident->commit();
    const auto allocator = device->newCommandAllocator();
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(allocator.get());
    commands->useResidencySet(resident.get());
    const auto descriptor = platform::make<TLQ4ArgumentTableDescriptor>();
    // Two slots are enough, as the pipeline uses index 0 for vertices and index 1 for fragments.
    descriptor->maxBufferBindCount = 2;
    const auto table = device->newArgumentTableWithDescriptor(descriptor.get());
    table->setAddress(data->gpuAddress(), 0);
    table->setAddress(data->gpuAddress(), 1);
    const auto shapes = pipeline();

    // One after the other in the same memory.
    for (int i = 0; i < 2; ++i) {
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        ASSERT_TRUE(encoder);
        encoder->setRenderPipelineState(shapes.get());
        encoder->setArgumentTable(table.get(), TLQRenderStagesVertex | TLQRenderStagesFragment);
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder->barrierAfterEncoderStages(TLQRenderStagesVertex, TLQRenderStagesVertex, 0);
        // The last argument is the length of the indices in bytes: 6 indices of 2 bytes are 12.
        encoder->drawIndexedPrimitives(TLQPrimitiveTypeTriangle, 6, TLQIndexTypeUInt16,
                                       data->gpuAddress(), 12);
        encoder->endEncoding();
    }
    const std::string once = "3 x 1\nBarrier\n6 x 1\n";
    // Both encoders give the same text, so the second neither loses nor repeats anything of the
    // first.
    EXPECT_EQ(work(*commands), once + once);
    commands->endCommandBuffer();

    // The GPU may still need its programs, but the next work does not.
    const auto& shared =
        platform::cast<ZarnFenworFamilyCommandBuffer_tlqnext>(commands)->impl().sharedPrograms;
    // The weak pointer watches the program without keeping it alive. `shared` is a reference, so
    // after the next begin it shows the list as the command buffer then has it.
    const std::weak_ptr<const void> program = shared.at(0);
    commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    EXPECT_TRUE(shared.empty());
    EXPECT_FALSE(program.expired());
}

/// Applications order others by the last use of a resource, also if nothing of it was to be seen.
TEST_F(RenderEncoders, CountForBarriersWithoutADraw) {
    // Reads the first record, which lies right behind the kernel's header at the start of the
    // commands. Both kinds of command buffer keep it in the same place, so the check is the same
    // for both.
    const auto stagesOf = [](GantrelTellanCommandBufferStorage& storage) {
        const auto record = platform::gpu::read<ZarnStreamHardwareCommandRec>(
            storage.kernelCommands.data() + sizeof(KernelCommandHeader));
        return std::pair(record.workKindA, record.workKindB);
    };
    for (const bool onlyClears : {true, false}) {
        // With a clear, the first half is expected to name vertex and pixel stages; with a load,
        // vertex stages alone. The second half names the pixel stages both times.
        pass->colorAttachments[0].loadAction = onlyClears ? TLQLoadActionClear : TLQLoadActionLoad;
        // Vertices do all of a pass that only clears.
        const std::pair all(vertexStages | (onlyClears ? pixelStages : 0), pixelStages);
        const auto classic = queue->commandBuffer();
        classic->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
        classic->commitEncoder();
        EXPECT_EQ(stagesOf(*classic->commandBufferStorage()), all);

        const auto commands = device->newCommandBuffer();
        // No commitEncoder follows here: in version 4 the record can be read as soon as the
        // encoder has ended.
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        commands->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
        EXPECT_EQ(stagesOf(*commands->commandBufferStorage()), all);
    }
}

/// Passes share the memory for what has no room in tiles. It goes when all memory is short, but not
/// from those who still need it.
TEST_F(RenderEncoders, KeepMemoryThatTheySpillTo) {
    // This command buffer does not retain what the application binds. The memory to spill to is
    // the driver's own, and somebody has to hold it even so.
    const auto commands = queue->commandBufferWithUnretainedReferences();
    platform::WeakRef<ZarnBuffer> first;
    for (const int targets : {5, 8}) {
        const auto encoder = platform::cast<ZarnFenworFamilyRenderContext>(
            commands->renderCommandEncoderWithDescriptor(spillingPass(targets).get()));
        auto* const spilled = encoder->impl().framebuffer.spilledBuffer();
        // Only the first pass sets the reference. The second, with 8 targets instead of 5, has to
        // be given the very same buffer.
        if (targets == 5) first = spilled;
        EXPECT_TRUE(first.watches(spilled));
        encoder->endEncoding();
        commands->commitEncoder();
        // The pass is encoded but not committed, so the GPU has yet to use the buffer. Dropping it
        // now would give the second pass another one, and the check above would fail.
        platform::postMemoryPressure(platform::pressure::critical);
    }
    EXPECT_FALSE(first.expired());
}

TEST_F(RenderEncoders, FailWithoutMemoryToSpillTo) {
    encoder()->endEncoding();  // has all other memory that a pass needs
    // Made beforehand, because its five textures need memory as well.
    const auto spilling = spillingPass(5);
    {
        // Holds memory only until the end of this block. The commit below has it back, so the
        // error must stem from encoding the pass.
        const TakenMemory most(1 << 19);
        buffer->renderCommandEncoderWithDescriptor(spilling.get())->endEncoding();
    }
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_TRUE(buffer->error());
}

/// The next record has memory again, but not for what was set before.
TEST_F(RenderEncoders, DrawNothingWithBytesThatFoundNoMemory) {
    // Static, so that the callback can name it without a capture. It is set to 0 again for the
    // case that the test runs more than once in a process.
    static int drawn;
    drawn = 0;
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->vertexFunction =
        function({.name = "count", .buffers = {0}, .runs = [](platform::gpu::Launch&) { ++drawn; }},
                 TLQFunctionTypeVertex);
    const auto shapes = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    const auto encoder = this->encoder();
    encoder->setRenderPipelineState(shapes.get());
    auto& buffers = encoder->impl().common.buffers;
    // Leaves 1024 bytes. The 2048 bytes set below do not fit into them and need a new block, which
    // cannot be had while the memory is taken.
    fillBlock(buffers);
    {
        const TakenMemory all;
        const std::array<std::uint8_t, 2048> bytes{};
        encoder->setVertexBytes(bytes.data(), bytes.size(), 0);
        // Fills up whatever block is current after the failed request, so the records behind it
        // soon need another one.
        fillBlock(buffers);
    }
    // Begins a record at a time when memory can be had again. The binding of buffer 0 is still the
    // one whose bytes were lost, so the draw that follows must not run its program.
    encoder->insertSplit();
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->insertSplit();
    // A real buffer replaces the lost bytes, and from here on draws work again.
    encoder->setVertexBuffer(data.get(), 0, 0);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    // The later success does not hide the failure: the command buffer still reports the error,
    // while the count below shows that only the last draw ran.
    EXPECT_TRUE(buffer->error());
    EXPECT_EQ(drawn, 1);
}

/// The GPU could begin with any of those behind it, also before the encoder whose pass goes on.
TEST_F(RenderEncoders, KeepTheirOrderBehindALostRecord) {
    static std::string drawn;
    std::vector<Ref<_TLQRenderPipelineState>> shapes;
    // Each fragment program appends its own digit, so the string tells which draws ran and in
    // which order. The names are literals and outlive the callbacks that capture the pointer.
    for (const char* name : {"1", "2", "3", "4"}) {
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
        descriptor->fragmentFunction =
            function({.name = name, .runs = [name](platform::gpu::Launch&) { drawn += name; }},
                     TLQFunctionTypeFragment);
        shapes.push_back(device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error));
    }
    const auto queue = device->newTLQ4CommandQueue();
    // One run could have the right order by chance, so it is tried ten times.
    for (int round = 0; round < 10; ++round) {
        drawn = "";
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        const auto drawWith = [&](auto& encoder, const Ref<_TLQRenderPipelineState>& pipeline) {
            encoder.setRenderPipelineState(pipeline.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        };
        // Suspended here and resumed by the next encoder, so that both make up one pass. Draw 1
        // belongs to the part before the lost record.
        const auto first = commands->renderCommandEncoderWithDescriptor(
            pass.get(), TLQ4RenderEncoderOptionsSuspending);
        drawWith(*first, shapes[0]);
        first->endEncoding();
        const auto encoder = platform::cast<ZarnFenworFamilyRenderContext_tlqnext>(
            commands->renderCommandEncoderWithDescriptor(pass.get(),
                                                         TLQ4RenderEncoderOptionsResuming));
        // Pixels that wait for earlier pixels of the same pass need a new record, so this barrier
        // splits it.
        const auto split = [&] {
            constexpr auto pixels = TLQRenderStagesFragment;
            encoder->barrierAfterEncoderStages(pixels, pixels, 0);
        };
        auto& buffers = encoder->impl().common.buffers;
        fillBlock(buffers);
        {
            const TakenMemory all;
            // Recorded while the block is nearly full and no other can be had. This is the draw
            // that gets lost.
            drawWith(*encoder, shapes[1]);
            // Asks for 2048 bytes where 1024 are left, which makes the encoder look for a new
            // block while there is none.
            buffers.reserve(poolRecords, 2048);
            fillBlock(buffers);
        }
        split();
        drawWith(*encoder, shapes[2]);
        split();
        drawWith(*encoder, shapes[3]);
        encoder->endEncoding();
        commands->endCommandBuffer();
        ASSERT_TRUE(commitAndWait(*device, *queue, *commands));
        // Completion and success are different things: the wait above succeeds although the
        // command buffer has an error.
        EXPECT_TRUE(commands->error());
        // Draw 2 is gone, and 1, 3 and 4 keep their order. A string such as "314" would mean that
        // a later record had overtaken the first encoder.
        ASSERT_EQ(drawn, "134");
    }
}

/// A later draw reads it, so no other buffer may come to its address before.
TEST_F(RenderEncoders, KeepWhatIsBoundWhereCommandBuffersDoNot) {
    // With a command buffer that retains its resources the test would prove nothing, as the buffer
    // would live on in any case.
    auto commands = queue->commandBufferWithUnretainedReferences();
    auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
    auto bound = device->newBufferWithLength(4096, 0);
    const WeakRef<GantrelTellanBuffer> watched(bound);
    encoder->setVertexBuffer(bound.get(), 0, 0);
    // Drops the only reference of the test. What is left must be held by the encoder through its
    // binding.
    bound = nullptr;
    EXPECT_FALSE(watched.expired());
    encoder->endEncoding();
    // Encoder and command buffer both have to go before the buffer may be expected to, as either
    // could hold it.
    encoder = nullptr;
    commands = nullptr;
    EXPECT_TRUE(watched.expired());
}

/// Programs are sent anew for what has changed.
TEST_F(RenderEncoders, ChangeNothingByBindingTheSame) {
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    // A vertex program without buffers, so that only the fragment stage has bindings to look at.
    descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    descriptor->fragmentFunction =
        function({.name = "look", .buffers = {0}, .textures = {0}, .samplers = {0}},
                 TLQFunctionTypeFragment);
    const auto image = platform::make<TLQTextureDescriptor>();
    image->pixelFormat = TLQPixelFormatRGBA8;
    image->width = image->height = 16;
    const auto texture = device->newTextureWithDescriptor(image.get());
    const auto sampler =
        device->newSamplerStateWithDescriptor(platform::make<TLQSamplerDescriptor>().get());
    const auto encoder = this->encoder();
    // Binds all three kinds of resource and tells whether the fragment stage now has something to
    // send. A single resource that wrongly counts as changed is enough to make it true.
    const auto bind = [&](std::uint64_t offset) {
        encoder->setFragmentBuffer(data.get(), offset, 0);
        encoder->setFragmentTexture(texture.get(), 0);
        encoder->setFragmentSamplerState(sampler.get(), 0);
        return encoder->impl().fragment.changes.any();
    };
    const auto shapes = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    encoder->setRenderPipelineState(shapes.get());
    EXPECT_TRUE(bind(0));
    // The draw sends the changes and clears them. Without it the next check would still see those
    // of the first call.
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    EXPECT_FALSE(bind(0));
    // Another offset in the same buffer is another address and therefore a change, even though
    // texture and sampler stay the same.
    EXPECT_TRUE(bind(256));
    encoder->endEncoding();
}

/// Whoever shares caches with the pass hears of its targets from each of its records.
TEST_F(RenderEncoders, EveryRecordNamesTheTargetsAsWritten) {
    const auto encoder = this->encoder();
    encoder->setRenderPipelineState(pipeline().get());
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // Vertices of a record run before its pixels, so vertices that wait for pixels need a record
    // of their own. The barrier turns into a split and leaves no item in the streams.
    encoder->memoryBarrierWithScope(1, TLQRenderStagesFragment, TLQRenderStagesVertex);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->endEncoding();
    EXPECT_EQ(work(*buffer), "3 x 1\n3 x 1\n");
    ASSERT_EQ(recordCount(), 2u);
    const auto& storage = *buffer->commandBufferStorage();
    for (const auto& segment : storage.segments) {
        ZarnStreamHardwareCommandRec record;
        // The commands are plain bytes, so the record is copied out of them and not accessed in
        // place. Each segment starts with a kernel header that has to be skipped.
        std::memcpy(&record,
                    storage.kernelCommands.data() + segment.start + sizeof(KernelCommandHeader),
                    sizeof record);
        // The length of exactly one range: the pass has a single color target, and the second
        // record has to name it as the first one does.
        EXPECT_EQ(record.groupListBytes, sizeof(WriteRange));
    }
}

/// What lies in the tiles alone would be lost.
TEST_F(RenderEncoders, KeepPassesWholeThatNothingCanStore) {
    // A memoryless texture has no memory outside the tiles. A second record could not load what
    // the first had drawn, so the pass has to stay in one piece.
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatRGBA8;
    descriptor->width = 100;
    descriptor->height = 60;
    descriptor->usage = TLQTextureUsageRenderTarget;
    descriptor->resourceOptions = TLQResourceOptionsStorageModeMemoryless;
    pass->colorAttachments[1].texture = device->newTextureWithDescriptor(descriptor.get());
    const auto shapes = pipeline();
    // A split can be asked for directly or follow from a barrier. Both have to be refused.
    for (const bool byBarrier : {false, true}) {
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(shapes.get());
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        if (byBarrier) {
            encoder->memoryBarrierWithScope(1, TLQRenderStagesFragment, TLQRenderStagesVertex);
        } else {
            encoder->insertSplit();
        }
        encoder->endEncoding();
        commands->commitEncoder();
        // There is still only one record, and the request that could not be met becomes an error
        // of the command buffer.
        EXPECT_EQ(commands->commandBufferStorage()->segments.size(), 1u);
        EXPECT_TRUE(commands->error());
    }
}

/// Nothing behind the buffer is read, and an empty draw reads nothing.
TEST_F(RenderEncoders, FindIndicesInsideTheirBuffer) {
    const auto indices = device->newBufferWithLength(4096, 0);
    const auto shapes = pipeline();
    constexpr std::uint64_t noSuchType = 5;
    const struct {
        std::uint64_t count, type, offset;
        // In the first case 6 indices of 2 bytes from 4000 end at 4012, inside the 4096 bytes. The
        // second begins right at the end and has nothing to read, which the third is allowed to do
        // as it has no indices. The fourth begins far behind the buffer, and the last has no known
        // index size.
        bool works;
    } cases[] = {{6, TLQIndexTypeUInt16, 4000, true},
                 {6, TLQIndexTypeUInt16, 4096, false},
                 {0, TLQIndexTypeUInt16, 4096, true},
                 {6, TLQIndexTypeUInt32, 1ull << 40, false},
                 {6, noSuchType, 0, false}};
    for (const auto& [count, type, offset, works] : cases) {
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        const TLQReportCollector reports;
        encoder->setRenderPipelineState(shapes.get());
        encoder->drawIndexedPrimitives(TLQPrimitiveTypeTriangle, count, type, indices.get(), offset,
                                       1, 0, 0);
        encoder->endEncoding();
        // Nothing has been committed, so the error has to be there as soon as the draw is encoded.
        EXPECT_EQ(!commands->error(), works) << offset;
    }
    // Byte 4001 lies in the word that begins at 4000. From there to 4096 are 96 bytes or 24 words,
    // so the last one has index 23. Counted from 4001 itself, only 23 whole words would be left.
    const MemoryToEnd memory(BufferPlace{indices.get(), 4001});
    EXPECT_EQ(memory.lastWord(), 23u);  // from the word in which they begin
}

/// Until something else begins, it is not known what the pass has to store.
TEST_F(RenderEncoders, KeepTheirPassOpenForTheNextOne) {
    const auto shapes = pipeline();
    // Returns the encoder without ending it, so the caller decides when that happens and can look
    // at its count before and after.
    const auto drawOnce = [&] {
        const auto encoder = this->encoder();
        encoder->setRenderPipelineState(shapes.get());
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        return encoder;
    };
    const auto first = drawOnce();
    first->endEncoding();
    EXPECT_EQ(first->commandBatchIdOffset(), 0);  // it is counted when the pass is closed
    // Beginning the next encoder closes the first pass, and only now is its draw counted.
    const auto second = drawOnce();
    EXPECT_EQ(first->commandBatchIdOffset(), 1);
    // From now on endEncoding closes the pass at once, without waiting for a successor. The count
    // is 1 again and not 2, as each encoder has its own.
    static_cast<ZarnFenworFamilyCommandBuffer&>(*buffer).setDisableDeferredEndEncoding(true);
    second->endEncoding();
    EXPECT_EQ(second->commandBatchIdOffset(), 1);
    EXPECT_EQ(work(*buffer), "3 x 1\n3 x 1\n");
}

TEST_F(RenderEncoders, EndOnce) {
    const auto encoder = this->encoder();
    encoder->endEncoding();
    // Set up after the first end, so that it holds nothing but the report of the second.
    const TLQReportCollector collector;
    encoder->endEncoding();
    EXPECT_EQ(collector.reports(),
              std::vector<std::string>{"endEncoding: endEncoding has already been called"});
    // The pass has no draw of the application, but its target is to be cleared. The two draws are
    // the driver's, and the second endEncoding must not add them again.
    EXPECT_EQ(work(*buffer), "8 x 1\n16 x 1\n");  // clear headers and texels
    EXPECT_EQ(recordCount(), 1);
}

TEST_F(RenderEncoders, NeedNotEnd) {
    const auto encoder = this->encoder();
    const auto shapes = pipeline();
    encoder->setRenderPipelineState(shapes.get());
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // The encoder is still open here, and commit has to end it by itself.
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error());
    // Nobody commits this one.
    const auto forgotten = queue->commandBuffer()->renderCommandEncoderWithDescriptor(pass.get());
    ASSERT_TRUE(forgotten);
    // Nobody ends this encoder, and its command buffer has no other reference in the test. Drawing
    // without a pipeline and then letting go of it must do no harm.
    forgotten->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
}

TEST_F(RenderEncoders, NeedAttachments) {
    // Without any target there is nothing to render to, so the call gives null. The command buffer
    // has to stay usable, which the compute encoder shows.
    pass->colorAttachments[0].texture = nullptr;
    EXPECT_FALSE(buffer->renderCommandEncoderWithDescriptor(pass.get()));
    EXPECT_TRUE(buffer->computeCommandEncoder());
}

/// The GPU has numbers for so many results, and would count into another one.
TEST_F(RenderEncoders, CountWhereTheGPUCan) {
    // Results take 8 bytes each, so 32768 of them fit, the last at byte 262136. The buffer is
    // twice as long: the second offset still lies inside it, and only the limit of the GPU can be
    // the reason for the error.
    constexpr std::uint64_t reachedBytes = 1 << 18;
    pass->visibilityResultBuffer = device->newBufferWithLength(2 * reachedBytes, 0);
    for (const auto offset : {reachedBytes - 8, reachedBytes}) {
        const TLQReportCollector reports;
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setVisibilityResultMode(TLQVisibilityResultModeCounting, offset);
        encoder->endEncoding();
        EXPECT_EQ(bool(commands->error()), offset == reachedBytes);
    }
}

TEST_F(RenderEncoders, SayWhereDeclaredResourcesAreUsed) {
    constexpr auto vertex = TLQRenderStagesVertex, fragment = TLQRenderStagesFragment;
    const struct {
        std::uint64_t usage, stages;
        // The expected bits add up from the cases: 1 and 2 for reading and writing in the vertex
        // half, 4 and 8 for the same in the fragment half. A write counts as a read too, so 12 is
        // 4 + 8. With both halves named it is marked as written in the fragment half alone: 13 is
        // 1 + 4 + 8.
        std::uint32_t declared;
    } cases[] = {
        {TLQResourceUsageRead, vertex, 1},
        {TLQResourceUsageSample, vertex | fragment, 5},
        {TLQResourceUsageRead | TLQResourceUsageWrite, fragment, 12},
        {TLQResourceUsageWrite, TLQRenderStagesMesh, 3},
        {TLQResourceUsageWrite, vertex | fragment, 13},
    };
    const auto encoder = this->encoder();
    // A reference, so back() shows the latest declaration after each call. The same buffer is
    // declared each time and must not gather bits: after 5 comes 12, not 13.
    const auto& declared = encoder->impl().declared.resources();
    for (const auto& test : cases) {
        encoder->useResource(data.get(), test.usage, test.stages);
        EXPECT_EQ(declared.back().usage, test.declared) << test.usage << " in " << test.stages;
        EXPECT_EQ(declared.back().groupUsage, test.declared);
    }
    // Without stages the result is that of naming both vertex and fragment.
    encoder->useResource(data.get(), TLQResourceUsageWrite);
    EXPECT_EQ(declared.back().usage, 13);
    EXPECT_EQ(declared.back().groupUsage, 13);
}

TEST_F(RenderEncoders, OrderTheHalvesOfAPass) {
    const auto encoder = this->encoder();
    const Ref<GantrelTellanFence> fences[] = {device->newFence(), device->newFence()};
    // Fragment and tile stages belong to the same half, so the fence is waited for once and not
    // twice.
    encoder->waitForFence(fences[0].get(), TLQRenderStagesFragment | TLQRenderStagesTile);
    encoder->updateFence(fences[0].get(), TLQRenderStagesVertex);
    encoder->updateFence(fences[1].get(), TLQRenderStagesVertex | TLQRenderStagesFragment);
    const auto& ordered = encoder->impl().common.fences;
    // Index 0 is the vertex half and 1 the fragment half. Both fences are updated by vertices,
    // which makes 2, and only the second one also by fragments.
    EXPECT_EQ(ordered.waits[0].count(), 0);
    EXPECT_EQ(ordered.waits[1].count(), 1);
    EXPECT_EQ(ordered.updates[0].count(), 2);
    EXPECT_EQ(ordered.updates[1].count(), 1);

    std::vector<std::uint64_t> reasons;
    std::string handlers;
    // Two handlers, to see in which order they are called: the one added last comes first, hence
    // "ba" for each split.
    for (const char name : {'a', 'b'}) {
        encoder->addSplitHandler([&, name](auto& split, std::uint64_t why) {
            EXPECT_EQ(&split, encoder.get());
            handlers += name;
            reasons.push_back(why);
        });
    }
    encoder->textureBarrier();  // only another record can see the pixels
    encoder->insertSplit();
    // Pixels come after the vertices of their record anyway. This barrier needs no split, calls no
    // handler and leaves nothing in the streams.
    encoder->memoryBarrierWithScope(1, TLQRenderStagesVertex, TLQRenderStagesFragment);
    EXPECT_EQ(handlers, "baba");
    // The texture barrier gives the reason 16 and insertSplit gives 8, each told to both handlers.
    // Two splits make the three records expected below.
    EXPECT_EQ(reasons, (std::vector<std::uint64_t>{16, 16, 8, 8}));
    encoder->endEncoding();
    EXPECT_EQ(work(*buffer), "");
    EXPECT_EQ(recordCount(), 3);
}

/// What the driver draws between two commands belongs to neither.
TEST_F(RenderEncoders, TellTheDrawsOfTheLastCommand) {
    // The driver clears the results with a draw of its own, which takes a number as well. That is
    // why the application's first draw has the number 1 and not 0.
    pass->visibilityResultBuffer = data;
    pass->clearVisibilityResults = true;
    const auto encoder = this->encoder();
    std::uint32_t first = 9, last = 9;
    EXPECT_FALSE(encoder->commandBatchIdRangeMin(&first, &last));  // results were cleared
    encoder->setRenderPipelineState(pipeline().get());
    encoder->setVertexBuffer(data.get(), 0, 0);
    encoder->setFragmentBuffer(data.get(), 0, 1);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->insertSplit();  // they are cleared again
    // The range is still that of the application's draw, although the split has drawn once more
    // since. Asking takes it away, and another split must not bring a new one.
    EXPECT_TRUE(encoder->commandBatchIdRangeMin(&first, &last));
    EXPECT_EQ(std::pair(first, last), std::pair(1u, 1u));
    encoder->insertSplit();
    EXPECT_FALSE(encoder->commandBatchIdRangeMin(&first, &last));
    encoder->endEncoding();
}

TEST_F(RenderEncoders, SayThatARecordWasFull) {
    // Comes before the encoder, whose lists then fill up within the 300 resources that are tried
    // below.
    const SmallLists lists(256);
    const auto commands = queue->commandBuffer();
    const auto encoder = platform::cast<ZarnFenworFamilyRenderContext>(
        commands->renderCommandEncoderWithDescriptor(pass.get()));
    const auto draw = [&](GantrelTellanBuffer* next, std::uint64_t type) {
        encoder->setVertexBuffer(next, 0, 0);
        encoder->drawPrimitives(type, 0, 3);
    };
    std::vector<std::uint64_t> reasons;
    // The handler uses a new buffer while the split is going on. The new record has to have room
    // for it without calling the handler again.
    encoder->addSplitHandler([&](auto&, std::uint64_t why) {
        reasons.push_back(why);
        // Nobody asks whether there is room.
        draw(device->newBufferWithLength(65536, 0).get(), TLQPrimitiveTypePoint);
    });
    encoder->setRenderPipelineState(pipeline().get());
    encoder->setFragmentBuffer(data.get(), 0, 1);
    // Uses another new buffer each time until a split is reported, and gives up after 300. Exactly
    // one reason is expected, so neither the command that caused the split nor the draw of the
    // handler may cause a second one.
    const auto fill = [&](const auto& use) {
        reasons.clear();
        for (int i = 0; i < 300 && reasons.empty(); ++i) {
            const auto next = device->newBufferWithLength(65536, 0);
            use(next.get());
        }
        EXPECT_EQ(reasons, std::vector{RenderContext::splitByResources});
    };
    // The list can overflow by binding and drawing or by merely declaring a resource. Both ways
    // have to split the record.
    fill([&](GantrelTellanBuffer* next) { draw(next, TLQPrimitiveTypeTriangle); });
    fill([&](GantrelTellanBuffer* next) { encoder->useResource(next, TLQResourceUsageRead); });
    encoder->endEncoding();
    commands->commit();
    commands->waitUntilCompleted();
    // The description is read only if the check fails, so a missing error is not followed through
    // a null pointer.
    EXPECT_FALSE(commands->error()) << commands->error()->description;
}

/// They notice nothing of a handler that runs something else and leaves another pipeline behind.
TEST_F(RenderEncoders, GoOnBehindASplit) {
    static std::map<std::uint32_t, int> runs;  // by the width of their threadgroups
    runs.clear();
    constexpr std::uint8_t threadsAcross = 54;
    const auto descriptor = platform::make<TLQTileRenderPipelineDescriptor>();
    // Each run is counted under the width that it was started with: the handler dispatches with 4,
    // the loop with 8. This tells afterwards whose work ran.
    descriptor->tileFunction = function(
        {.name = "count", .buffers = {0}, .values = {{threadsAcross}}, .runs = [](auto& launch) {
             ++runs[launch.value(0)];
         }});
    descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    const auto tiles = device->newRenderPipelineStateWithTileDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(tiles) << failure();
    const auto shapes = pipeline();

    const SmallLists lists(256);
    const auto commands = queue->commandBuffer();
    const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
    int splits = 0;
    // The pipeline that the handler leaves behind. It is captured by reference, so the assignment
    // between the loops changes it for later splits.
    Ref<_TLQRenderPipelineState> left = tiles;
    encoder->addSplitHandler([&](auto& split, std::uint64_t) {
        ++splits;
        split.setRenderPipelineState(tiles.get());
        split.dispatchThreadsPerTile({4, 2, 1});
        split.setRenderPipelineState(left.get());
    });
    encoder->setFragmentBuffer(data.get(), 0, 1);
    constexpr int moreThanFit = 300;
    for (int i = 0; i < moreThanFit; ++i) {
        // A split may come after this call and before the draw is written. The handler then leaves
        // the tile pipeline behind, and the encoder has to return to this one by itself.
        encoder->setRenderPipelineState(shapes.get());
        encoder->setVertexBuffer(device->newBufferWithLength(65536, 0).get(), 0, 0);
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    }
    // Now the other way around: the loop dispatches tiles while the handler leaves the render
    // pipeline behind.
    left = shapes;
    for (int i = 0; i < moreThanFit; ++i) {
        encoder->setRenderPipelineState(tiles.get());
        encoder->setTileBuffer(device->newBufferWithLength(65536, 0).get(), 0, 0);
        encoder->dispatchThreadsPerTile({8, 8, 1});
    }
    encoder->endEncoding();
    commands->commit();
    commands->waitUntilCompleted();
    EXPECT_FALSE(commands->error()) << commands->error()->description;
    // No dispatch of the loop is lost or repeated by a split, and each split runs that of the
    // handler once. Without any split the key 4 would be missing from the map, so the comparison
    // would fail as well.
    EXPECT_EQ(runs, (decltype(runs){{4, splits}, {8, moreThanFit}}));
}

/// Vertices clear them, long before the first pixel: somebody may still read what was there.
TEST_F(RenderEncoders, ClearVisibilityResultsWhenPixelsMayCount) {
    pass->visibilityResultBuffer = data;
    pass->clearVisibilityResults = true;
    const auto fence = device->newFence();
    for (const auto& [counts, isParallel] :
         {std::pair(false, false), std::pair(true, false), std::pair(true, true)}) {
        const auto commands = queue->commandBuffer();
        const auto parallel =
            isParallel ? commands->parallelRenderCommandEncoderWithDescriptor(pass.get()) : nullptr;
        const auto encoder = parallel ? parallel->renderCommandEncoder()
                                      : commands->renderCommandEncoderWithDescriptor(pass.get());
        // The application lets only fragments wait. If the pass counts, its vertices clear the
        // results and have to wait too.
        encoder->waitForFence(fence.get(), TLQRenderStagesFragment);
        // Takes either type of encoder, as the barrier is meant for the whole pass and a parallel
        // one declares it on the parent.
        const auto wait = [](auto& some) {
            some.barrierAfterQueueStages(TLQ4StagesBlit, TLQRenderStagesFragment);
        };
        parallel ? wait(*parallel) : wait(*encoder);
        encoder->setRenderPipelineState(pipeline().get());
        if (counts) encoder->setVisibilityResultMode(TLQVisibilityResultModeCounting, 0);
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder->endEncoding();
        // The parent can end only after its child has.
        if (parallel) parallel->endEncoding();
        commands->commitEncoder();
        const auto& storage = *commands->commandBufferStorage();
        const auto header = platform::gpu::read<ZarnStreamHardwareCommandRec>(
            storage.kernelCommands.data() + sizeof(KernelCommandHeader));
        const auto fences =
            platform::gpu::read<FenceBlock>(storage.sideband.base + header.fenceBlockOffset);
        // Index 0 is the vertex half. It takes over the wait just if results are cleared there;
        // the fragment half has it in all three cases.
        EXPECT_EQ(fences.waits[0], counts ? 1u : 0u);
        EXPECT_EQ(fences.waits[1], 1u);
        EXPECT_EQ(header.workKindA & pixelStages, counts ? pixelStages : 0u);
        // The barrier itself keeps the stage that the application named, whether or not the pass
        // counts.
        EXPECT_EQ(header.backFacingBeforeStages, std::uint32_t(WorkStage::fragment));
    }
}

/// The encoder that reads them speaks for all later pixels.
TEST_F(RenderEncoders, ClearNoVisibilityResultsThatAreStillRead) {
    const auto results = device->newBufferWithLength(64, 0),
               copy = device->newBufferWithLength(64, 0);
    // The copy and the counting reach these buffers in version 4, so the queue has to know both as
    // resident.
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    for (const auto& used : {results, copy}) resident->addAllocation(used.get());
    resident->commit();
    pass->visibilityResultBuffer = results;
    pass->clearVisibilityResults = true;
    const auto next = device->newTLQ4CommandQueue();
    next->addResidencySet(resident.get());
    const auto shapes = pipeline();
    auto* const result = static_cast<std::uint64_t*>(results->contents());
    for (std::uint64_t i = 1; i <= 20; ++i) {  // the GPU takes another order each time
        *result = i;
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        const auto reader = commands->computeCommandEncoder();
        reader->copyFromBuffer(results.get(), 0, copy.get(), 0, 64);
        // Names only fragments as the ones that wait, but the results are cleared by vertices. If
        // those did not wait as well, the copy could find 0 in place of i.
        reader->barrierAfterStages(TLQ4StagesBlit, TLQRenderStagesFragment, 0);
        reader->endEncoding();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(shapes.get());
        encoder->setVisibilityResultMode(TLQVisibilityResultModeCounting, 0);
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder->endEncoding();
        commands->endCommandBuffer();
        // The wait has to be over before the next round writes to the results from the CPU.
        ASSERT_TRUE(commitAndWait(*device, *next, *commands));
        ASSERT_FALSE(commands->error()) << commands->error()->description;
        ASSERT_EQ(*static_cast<std::uint64_t*>(copy->contents()), i);
        // The triangle covers the whole target, so the result is 6000. If the old value had not
        // been cleared, it would be 6000 + i.
        ASSERT_EQ(*result, 100u * 60u);
    }
}

TEST_F(RenderEncoders, SampleBothHalves) {
    // Room for four samples of 8 bytes, with the indices 0 to 3.
    const auto samples = device->newCounterSampleBufferWithLength(4 * 8, "samples", &error);
    ASSERT_TRUE(samples) << failure();
    const auto encoder = this->encoder();
    constexpr std::uint64_t none = TLQCounterDontSample;
    // Refused without a buffer, and below for the index 4, which lies just behind the last sample.
    EXPECT_FALSE(encoder->setTLQCounterSampleLocationWithBuffer(nullptr, 0, 1, 2, 3));
    EXPECT_FALSE(
        encoder->setTLQCounterSampleLocationWithBuffer(samples.get(), none, 4, none, none));
    // The third place is left out, so sample 2 must stay 0 while the other three get a time.
    EXPECT_TRUE(encoder->setTLQCounterSampleLocationWithBuffer(samples.get(), 0, 1, none, 3));
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    const auto data = samples->resolveCounterRange({0, 4});
    // The resolved bytes are copied into an array of 4 x 8 = 32 bytes, the same size as the range
    // that was asked for.
    std::array<std::uint64_t, 4> times;
    std::memcpy(times.data(), data->bytes(), sizeof times);
    EXPECT_TRUE(times[0] != 0 && times[1] != 0 && times[2] == 0 && times[3] != 0);
}

}  // namespace
}  // namespace Zarn
