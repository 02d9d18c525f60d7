/// Render passes that several encoders share: on many threads, and over several command buffers.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <regex>
#include <thread>

#include "driver/hardware/depth_stencil_buffer_words.h"
#include "driver/render/rasterization_rate_map.h"
#include "driver/render/render_encoder.h"
#include "driver/render/render_encoder_next.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/read.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/small_lists.h"

namespace Zarn {
namespace {

using platform::gpu::Launch;
using Reports = std::vector<std::string>;

// The targets, the loops of the programs and the readback share this size. It gives rows of 4 *
// 100 = 400 bytes for 32-bit texels, and 100 * 60 = 6000 pixels, which is the count the visibility
// tests expect from one draw.
constexpr std::uint32_t width = 100, height = 60;

/// Only the right order of numbers gives the right sum.
std::uint32_t next(std::uint32_t sum, std::uint32_t number) { return 3 * sum + number; }

// Runs as a fragment function. It covers the whole area whatever the scissor says, reads the
// number bound at buffer 0 and folds it into the sum that the tile already holds. A texel so
// records which draws reached it and in what order: 1 then 2 gives 3 * 1 + 2 = 5, while 2 then 1
// gives 7.
void addNumber(Launch& launch) {
    const auto number = launch.buffer<const std::uint32_t>(0)[0];
    for (std::uint32_t y = 0; y < height; ++y) {
        for (std::uint32_t x = 0; x < width; ++x) {
            auto* const texel = launch.tiles->at(x, y);
            std::uint32_t sum;
            // Tile memory is handed out as bytes, so the sum is copied out and back instead of
            // being read through a cast pointer, which would depend on alignment.
            std::memcpy(&sum, texel, sizeof sum);
            sum = next(sum, number);
            std::memcpy(texel, &sum, sizeof sum);
        }
    }
}

// A quarter is exact in binary, so the depth test may compare floats for equality. From a clear
// value of 0.25, one run leaves 0.5, two leave 0.75 and three leave 1.
void raiseDepth(Launch& launch) {
    for (std::uint32_t y = 0; y < height; ++y) {
        for (std::uint32_t x = 0; x < width; ++x) {
            launch.tiles->depthStencilAt(x, y, 0, 0).depth += 0.25f;
        }
    }
}

// Gives its tests one colour target that is cleared and stored, and a program that sums up
// numbers. A test encodes draws with known numbers and then looks at two things: how the draws
// were spread over records, through drawsOf() or labelsOf(), and what the pass left in the target,
// through content().
class JoinedPasses : public PipelineTest {
protected:
    // Members are built before this body runs, so the pass can take the target here. Entry i of
    // the buffer holds i, which lets a draw pick its number by offset alone: the 7 lies at byte
    // 28. There are 1024 entries, so a draw's number must stay below that. The largest one used is
    // 400.
    JoinedPasses() {
        auto& attachment = pass->colorAttachments[0];
        attachment.texture = target;
        attachment.loadAction = TLQLoadActionClear;
        attachment.storeAction = TLQStoreActionStore;
        attachment.clearColor = {0, 0, 0, 0};
        auto* const content = static_cast<std::uint32_t*>(numbers->contents());
        for (std::uint32_t i = 0; i < 1024; ++i) content[i] = i;
    }
    // Without arguments this is a texture like the target: one sample, 32-bit integers, default
    // storage. Tests pass other options for textures that the CPU does not read or that have no
    // memory behind the tiles.
    Ref<GantrelTellanTexture> image(std::uint64_t options = 0,
                                    std::uint64_t format = TLQPixelFormatR32UI,
                                    std::uint64_t samples = 1) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        // More than one sample needs the multisample type as well as the count, and the type must
        // be left alone for a single sample.
        if (samples > 1) descriptor->textureType = TLQTextureType2DMultisample;
        descriptor->sampleCount = samples;
        descriptor->pixelFormat = format;
        descriptor->width = width;
        descriptor->height = height;
        descriptor->usage = TLQTextureUsageRenderTarget;
        descriptor->resourceOptions = options;
        return device->newTextureWithDescriptor(descriptor.get());
    }
    // Joins the given fragment program to one fixed vertex function, for a target of 32-bit
    // integers. If the device refuses, the expectation prints why and the caller gets null, so the
    // test goes on with a pipeline that cannot be used.
    Ref<_TLQRenderPipelineState> makePipeline(platform::FunctionDescription fragment,
                                              std::uint64_t samples = 1) {
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->rasterSampleCount = samples;
        descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
        // Must come before the description is moved into function() on the next line.
        fragment.writesColor = true;
        descriptor->fragmentFunction = function(std::move(fragment), TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatR32UI;
        auto made = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
        EXPECT_TRUE(made) << failure();
        return made;
    }

    // The sample count has to be that of the attachments, so tests that switch to a texture of 4
    // samples also replace `shapes` by makeShapes(4).
    Ref<_TLQRenderPipelineState> makeShapes(std::uint64_t samples) {
        return makePipeline({.name = "add", .buffers = {0}, .runs = addNumber}, samples);
    }

    /// Each draw has a number of its own, also as the count of its vertices.
    void draw(GantrelTellanRenderCommandEncoder& encoder, std::uint32_t number) {
        encoder.setRenderPipelineState(shapes.get());
        // Selects the number by offset, as entry i of the buffer is i. For draw 3 the program
        // finds 3 at byte 12.
        encoder.setFragmentBuffer(numbers.get(), 4 * number, 0);
        // Scissor and bias differ from draw to draw, so encoders that share a record must also
        // bring their table entries together. The program ignores both, so they do not change the
        // sum.
        encoder.setScissorRect({number, 1, 10, 10});
        encoder.setDepthBias(float(number), 1, 0);
        // The count of vertices is what drawsOf() reads back from the encoded draw, so the same
        // number identifies a draw in the stream and in the texels.
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, number);
    }
    /// So that no other encoder finds room for its own.
    void fillResourceList(GantrelTellanRenderCommandEncoder& encoder) {
        constexpr std::uint64_t ownResource = 65536;  // smaller ones share theirs
        // The cast is unchecked: the encoder must really be of this class, as those from a
        // parallel encoder are here.
        auto& context = static_cast<ZarnFenworFamilyRenderContext&>(encoder).impl();
        // Leaves a little room, up to 30 entries, so that the encoder can still add what its own
        // draw needs. Two encoders that were filled like this do not fit into one list of 256.
        while (context.common.storage.resourceList->room() > 30) {
            // The reference is kept by the fixture, so the buffers outlive the command buffers
            // that name them.
            const auto& more = _filling.emplace_back(device->newBufferWithLength(ownResource, 0));
            encoder.useResource(more.get(), TLQResourceUsageRead);
        }
    }
    /// What draws with these numbers leave in each texel.
    static std::uint32_t sumOf(std::uint32_t first, std::uint32_t last) {
        // Starts from 0, the clear value, and takes the draws in rising order: sumOf(1, 3) goes 1,
        // 5, 18. If `first` is greater than `last`, nothing is added and the result is 0.
        std::uint32_t sum = 0;
        for (auto number = first; number <= last; ++number) sum = next(sum, number);
        return sum;
    }
    std::uint32_t content() const {
        // Reads the target back on the CPU, so the work must have completed before. The program
        // gives the whole area the same sum, hence one texel that differs is a failure, and the
        // first one can stand for the rest.
        std::vector<std::uint32_t> texels(width * height);
        target->getBytes(texels.data(), 4 * width, 0, {{}, {width, height, 1}}, 0, 0);
        EXPECT_EQ(texels, std::vector<std::uint32_t>(texels.size(), texels[0]));
        return texels[0];
    }
    /// The counts of vertices by record, as the GPU comes by them.
    static std::string drawsOf(GantrelTellanCommandBufferBase& buffer) {
        // Builds the submission as for the GPU and walks it in software, without running it. This
        // works before the commit as well as after it. Faults found on the way fail the test at
        // once.
        auto submission = buffer.commandBufferStorage()->submission({});
        buffer.commandBufferStorage()->finished();
        // The walker has to know which kind of command buffer the storage belongs to. The cast
        // gives null, and so false, for one of the older kind.
        submission.isVersion4 = dynamic_cast<GantrelTellan4CommandBuffer*>(&buffer);
        const auto result = platform::gpu::walk(submission, true);
        EXPECT_EQ(result.faults, Reports{});
        // A draw of n vertices and one instance gives its count, and the end of a stream matches
        // the second branch. Draws 1 and 2 in one record and 3 in another read "1 2 | 3 | ".
        const std::regex items("DrawWord.*  (\\d+) x 1|  (end)");
        std::string text;
        for (std::sregex_iterator item(result.text.begin(), result.text.end(), items), end;
             item != end; ++item) {
            text += (*item)[1].matched ? (*item)[1].str() + " " : "| ";
        }
        return text;
    }

    // Lists the labels of the records in the order of the segments. A record that holds the work
    // of several encoders appears once, which shows whose label it took.
    static std::string labelsOf(GantrelTellanCommandBufferBase& buffer) {
        const auto& storage = *buffer.commandBufferStorage();
        std::string text;
        for (const auto& segment : storage.segments) {
            const auto* const record = &storage.kernelCommands[segment.start];
            // The record follows the kernel's header and is read from its first byte as text that
            // ends with a zero.
            text += reinterpret_cast<const char*>(record + sizeof(KernelCommandHeader));
            text += ' ';
        }
        return text;
    }

    const Ref<GantrelTellanTexture> target = image();
    const Ref<TLQRenderPassDescriptor> pass = platform::make<TLQRenderPassDescriptor>();
    // Holds 1024 numbers of 4 bytes, filled in by the constructor.
    const Ref<GantrelTellanBuffer> numbers = device->newBufferWithLength(4096, 0);
    // Not const, because tests with other sample counts or other programs put their own pipeline
    // here. draw() and encode() use whatever stands here at the time.
    Ref<_TLQRenderPipelineState> shapes = makeShapes(1);
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    // For tests that need a single command buffer. Those that run several cases take a new one
    // from the queue for each case, since a committed one cannot be encoded into again.
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
    // Gathers what the driver reports while the fixture lives. Many tests end by expecting none,
    // so misuse that raises no error is noticed as well.
    const TLQReportCollector reports;

private:
    std::vector<Ref<GantrelTellanBuffer>> _filling;
};

// ---- Attachments

/// Whichever encoder says it, and whoever ends the pass.
TEST_F(JoinedPasses, AreResolvedToLateTargets) {
    // The pass starts with its store action unknown and without a resolve target. The first
    // encoder names the target, and the parallel one says at the very end that it resolves. Both
    // must reach the last record, whichever encoder that belongs to.
    auto& attachment = pass->colorAttachments[0];
    attachment.texture = image(TLQResourceOptionsStorageModePrivate, TLQPixelFormatR32UI, 4);
    attachment.storeAction = TLQStoreActionUnknown;
    shapes = makeShapes(4);
    // Small lists make a record full after few resources, so fillResourceList() needs no more than
    // a couple of hundred buffers per encoder.
    const SmallLists lists(256);
    const struct {
        bool splits, isFull;
        const char* records;
    } cases[] = {{false, false, "first "},
                 {true, false, "first first "},
                 {false, true, "first second second "}};
    // In the first case both encoders share a record, labelled by the first. A split gives the
    // first encoder two records, and the second joins the latter. A full list keeps the second out
    // of the first one's record, and its own work then takes two.
    for (const auto& [splits, isFull, records] : cases) {
        const auto commands = queue->commandBuffer();
        const auto parallel = commands->parallelRenderCommandEncoderWithDescriptor(pass.get());
        const auto first = parallel->renderCommandEncoder(),
                   second = parallel->renderCommandEncoder();
        first->setLabel("first");
        second->setLabel("second");
        first->setColorResolveTexture(target.get(), 0, 0, 0, 0);
        draw(*first, 1);
        if (splits) first->insertSplit();
        if (isFull) fillResourceList(*second);
        draw(*second, 2);
        first->endEncoding();
        second->endEncoding();
        parallel->setColorStoreAction(TLQStoreActionResolve, 0);
        parallel->endEncoding();
        EXPECT_EQ(labelsOf(*commands), records);
        commands->commit();
        commands->waitUntilCompleted();
        // Stops here on an error, as the comparison of texels would say nothing useful after it.
        ASSERT_FALSE(commands->error()) << commands->error()->description;
        // Draw 1 and then draw 2 leave 3 * 1 + 2 = 5, in whatever number of records they ran.
        EXPECT_EQ(content(), sumOf(1, 2));
        // Puts zeros into the target before the next case. Otherwise the 5 of this case would
        // still be there and hide a resolve that did not happen.
        target->replaceRegion({{}, {width, height, 1}}, 0, 0,
                              std::vector<std::uint32_t>(width * height).data(), 4 * width, 0);
    }
}

// ---- Many threads

using JoinedPassesThreads = JoinedPasses;
// Checks that the order of a pass follows the order in which its encoders were made, not the order
// in which threads happen to finish. Thread t draws t * 50 + 1 to t * 50 + 50, so the first has 1
// to 50 and the last has 351 to 400.
TEST_F(JoinedPassesThreads, EightThreadsEncodeOnePass) {
    constexpr std::uint32_t threadCount = 8, drawCount = 50;
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    ASSERT_TRUE(parallel);
    std::vector<std::thread> threads;
    for (std::uint32_t thread = 0; thread < threadCount; ++thread) {
        // The capture makes the encoder here, on the test's own thread and before the new one
        // starts, which fixes its place in the pass. The index is captured by value, because the
        // loop changes it while the thread runs.
        threads.emplace_back([&, encoder = parallel->renderCommandEncoder(), thread] {
            for (std::uint32_t i = 1; i <= drawCount; ++i) draw(*encoder, thread * drawCount + i);
            encoder->endEncoding();
            // Encoders are also made side by side. These have nothing to do.
            parallel->renderCommandEncoder()->endEncoding();
        });
    }
    // The parallel encoder may be ended only after its encoders, so the threads are joined first.
    // An encoder left open would be reported.
    for (auto& thread : threads) thread.join();
    parallel->endEncoding();

    std::string draws;
    for (std::uint32_t i = 1; i <= threadCount * drawCount; ++i) draws += std::to_string(i) + " ";
    // All 400 draws are expected in one record and in rising order. The empty encoders must leave
    // no trace in it.
    EXPECT_EQ(drawsOf(*buffer), draws + "| ");
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error()) << buffer->error()->description;
    EXPECT_EQ(content(), sumOf(1, threadCount * drawCount));
    EXPECT_EQ(reports.reports(), Reports{});
}

// ---- One parallel encoder

/// What the encoders do is one record, unless one of them went on in a record of its own.
TEST_F(JoinedPasses, EncodersThatSplitThePassHaveRecordsOfTheirOwn) {
    // Encoder n makes draws 2n - 1 and 2n, and the third one splits between its draws 5 and 6.
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    for (std::uint32_t number = 1; number <= 5; ++number) {
        const auto encoder = parallel->renderCommandEncoder();
        draw(*encoder, 2 * number - 1);
        if (number == 3) encoder->insertSplit();
        draw(*encoder, 2 * number);
        encoder->endEncoding();
    }
    parallel->endEncoding();
    // Encoders 1 and 2 share the first record. The third went on in another record, so its draw 5
    // stands alone, and encoders 4 and 5 join the record it ended with.
    EXPECT_EQ(drawsOf(*buffer), "1 2 3 4 | 5 | 6 7 8 9 10 | ");
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error()) << buffer->error()->description;
    EXPECT_EQ(content(), sumOf(1, 10));
}

/// Whoever has a record of its own finds the depth of those before, whether it looks at it or not.
TEST_F(JoinedPasses, DepthIsKeptFromRecordToRecord) {
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    // Without depth writes the raised depth would not have to be kept, and the test would prove
    // nothing.
    states->isDepthWriteEnabled = true;
    const auto writes = device->newDepthStencilStateWithDescriptor(states.get());
    // Both programs raise the depth alike. Only the second declares texture 0, and so counts as
    // reading what the pass is writing.
    const auto raises = makePipeline({.name = "raise", .runs = raiseDepth}),
               reads =
                   makePipeline({.name = "look and raise", .textures = {0}, .runs = raiseDepth});
    // Binds the depth texture for both pipelines, also for the one that does not declare it. The
    // texture is fetched from the pass at the call, so the fresh one of the current case is used.
    const auto raise = [&](auto& encoder, const auto& pipeline) {
        encoder.setRenderPipelineState(pipeline.get());
        encoder.setFragmentTexture(pass->depthAttachment.texture.get(), 0);
        encoder.setDepthStencilState(writes.get());
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    };
    // `left` is 0.25 from the clear plus 0.25 for each raise. Two raises give 0.75. The third case
    // has three, one by the first encoder and two by the second, which gives 1.
    const struct {
        const char* what;
        float left;
        std::function<void(GantrelTellanRenderCommandEncoder& first,
                           GantrelTellanRenderCommandEncoder& second)>
            encode;
    } cases[] = {
        {"the second one does not look", 0.5,
         [&](auto& first, auto& second) {
             // Draws 1 and 2 leave the depth alone, so one raise remains: 0.25 + 0.25 = 0.5. The
             // split gives the second encoder a record of its own that must carry this depth on.
             raise(first, raises);
             draw(second, 1);
             second.insertSplit();
             draw(second, 2);
         }},
        {"both read what they write", 0.75,
         [&](auto& first, auto& second) {
             // Full lists keep the two encoders out of one record, so the depth has to travel from
             // the first record to the second through memory.
             for (auto* const encoder : {&first, &second}) fillResourceList(*encoder);
             raise(first, reads);
             raise(second, reads);
         }},
        {"the second one has ended a record before", 1,
         [&](auto& first, auto& second) {
             raise(first, reads);
             raise(second, reads);
             // The second encoder has already raised the depth once when it starts another record,
             // so that raise must be carried over too.
             second.insertSplit();
             raise(second, reads);
         }},
        {"only the first one reads", 0.75,
         [&](auto& first, auto& second) {
             for (auto* const encoder : {&first, &second}) fillResourceList(*encoder);
             raise(first, reads);
             raise(second, raises);
         }},
        {"only the second one reads", 0.75,
         [&](auto& first, auto& second) {
             for (auto* const encoder : {&first, &second}) fillResourceList(*encoder);
             raise(first, raises);
             raise(second, reads);
         }},
    };
    const SmallLists lists(256);
    const auto fence = device->newFence();
    for (const auto& [what, left, encode] : cases) {
        SCOPED_TRACE(what);
        auto& depth = pass->depthAttachment;
        // A new texture for each case, so that no depth of an earlier case can pass for the
        // expected one.
        depth.texture = image(0, TLQPixelFormatDepth32);
        depth.loadAction = TLQLoadActionClear;
        depth.storeAction = TLQStoreActionStore;
        depth.clearDepth = 0.25;
        const auto commands = queue->commandBuffer();
        const auto parallel = commands->parallelRenderCommandEncoderWithDescriptor(pass.get());
        const auto first = parallel->renderCommandEncoder(),
                   second = parallel->renderCommandEncoder();
        first->waitForFence(fence.get(), TLQRenderStagesFragment);
        encode(*first, *second);
        first->endEncoding();
        second->endEncoding();
        parallel->endEncoding();
        // The cases are about depth that crosses from one record to another, so a pass that stayed
        // in a single record would not test it.
        EXPECT_GE(commands->commandBufferStorage()->segments.size(), 2u);
        commands->commit();
        commands->waitUntilCompleted();
        EXPECT_FALSE(commands->error()) << commands->error()->description;
        std::vector<float> texels(width * height);
        depth.texture->getBytes(texels.data(), 4 * width, 0, {{}, {width, height, 1}}, 0, 0);
        EXPECT_EQ(texels, std::vector<float>(texels.size(), left));
    }
}

/// The GPU reaches the next encoder's stream also when the block of the one before is full.
TEST_F(JoinedPasses, StreamsMayEndWithTheirBlock) {
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    for (std::uint32_t number = 1; number <= 3; ++number) {
        // The cast gives access to the encoder's memory, which the common interface does not show.
        const auto encoder =
            platform::cast<ZarnFenworFamilyRenderContext>(parallel->renderCommandEncoder());
        draw(*encoder, number);
        auto& memory = encoder->impl().common.buffers;
        // Only the second encoder is padded. Barriers use up its stream without adding draws,
        // until not even a jump fits into what is left of the block. Ending it must still lead on
        // to the third encoder.
        while (number == 2 && memory.room(poolRenderStream) >= sizeof(RenderJump)) {
            encoder->memoryBarrierWithScope(1, TLQRenderStagesVertex, TLQRenderStagesVertex);
        }
        encoder->endEncoding();
    }
    parallel->endEncoding();
    // Had the link been lost, the walk would have stopped before draw 3 or reported a fault.
    EXPECT_EQ(drawsOf(*buffer), "1 2 3 | ");
}

/// What is bound to functions that never run needs no record of its own.
TEST_F(JoinedPasses, UnusedBindingsSplitNothing) {
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    for (std::uint32_t number = 1; number <= 3; ++number) {
        const auto encoder = parallel->renderCommandEncoder();
        // The pipeline has a vertex and a fragment function and nothing that reads object bytes,
        // so these differ between encoders without any effect on the draws.
        encoder->setObjectBytes(&number, sizeof number, 0);
        draw(*encoder, number);
        encoder->endEncoding();
    }
    parallel->endEncoding();
    EXPECT_EQ(drawsOf(*buffer), "1 2 3 | ");
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error()) << buffer->error()->description;
    EXPECT_EQ(content(), sumOf(1, 3));
}

/// The GPU is told when a record reads linear textures only: that holds for all who draw in it.
TEST_F(JoinedPasses, ReadWhatAnyOfTheirEncodersReads) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->pixelFormat = TLQPixelFormatR32UI;
    descriptor->width = descriptor->height = 16;
    descriptor->usage = TLQTextureUsageShaderRead;
    // The linear texture lies in the buffer of numbers, with rows of 16 * 4 = 64 bytes. The other
    // has the same description but is laid out by the device, so the layout is the one difference
    // between them.
    const auto linear = numbers->newTextureWithDescriptor(descriptor.get(), 0, 64),
               twiddled = device->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(linear && twiddled);
    // The first encoder binds the linear texture in both rounds, and the second binds either the
    // same one or the other. The flag may stay set only in the first round.
    for (const auto& second : {linear, twiddled}) {
        const auto commands = queue->commandBuffer();
        const auto parallel = commands->parallelRenderCommandEncoderWithDescriptor(pass.get());
        for (const auto& texture : {linear, second}) {
            const auto encoder = parallel->renderCommandEncoder();
            encoder->setFragmentTexture(texture.get(), 0);
            draw(*encoder, 1);
            encoder->endEncoding();
        }
        parallel->endEncoding();
        ZarnRenderCommandRec record;
        // Copied out instead of cast, since the commands are plain bytes and promise no alignment
        // for the record.
        std::memcpy(&record,
                    commands->commandBufferStorage()->kernelCommands.data() + encoderRecordFront,
                    sizeof record);
        // Expects 2 when both encoders bound linear textures, and 0 as soon as one of them did
        // not.
        EXPECT_EQ(int(record.rendering.endControl[1]), second == linear ? 2 : 0);
    }
}

/// A program that finds textures by itself may write to any that are resident for the whole.
TEST_F(JoinedPasses, TexelsInResidencySetsLeaveTheCaches) {
    constexpr unsigned storesTextures = 17;
    // The program itself does nothing. The hook edits the metadata of its image, so that the
    // driver takes it for one that stores to textures although it binds none.
    const auto store =
        makePipeline({.name = "store", .more = [](platform::ReplyImage& image) {
                          image.metadata("__GPU_METADATA").table(0).set(storesTextures, true);
                      }});
    // Nothing was added to this set. That the command buffer uses a set at all is enough for the
    // expected flag.
    buffer->useResidencySet(device->newResidencySetWithDescriptor(nullptr).get());
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    const auto encoder = parallel->renderCommandEncoder();
    encoder->setRenderPipelineState(store.get());
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->endEncoding();
    parallel->endEncoding();
    const auto record = platform::gpu::read<ZarnRenderCommandRec>(
        buffer->commandBufferStorage()->kernelCommands.data() + encoderRecordFront);
    EXPECT_TRUE(record.rendering.common.fragmentStores);
}

// Asks for more than a tile can hold. A pixel of four 32-bit floats takes 16 bytes, so 4 samples
// take 64 in each colour attachment, and every attachment is filled. With threadgroup memory on
// top, the encoder must be refused by a null result.
TEST_F(JoinedPasses, NeedRoomForATile) {
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureType2DMultisample;
    descriptor->pixelFormat = TLQPixelFormatRGBA32F;
    descriptor->sampleCount = 4;
    descriptor->width = descriptor->height = 64;
    descriptor->usage = TLQTextureUsageRenderTarget;
    for (auto& color : pass->colorAttachments) {
        color.texture = device->newTextureWithDescriptor(descriptor.get());
    }
    pass->threadgroupMemoryLength = 16;
    EXPECT_FALSE(buffer->parallelRenderCommandEncoderWithDescriptor(pass.get()));
}

/// A rate map that may change corrects scissors on the GPU, by their place in the common table.
TEST_F(JoinedPasses, ScissorsAreCorrectedWhereTheyAre) {
    // One layer of the size of the target. The map is marked as mutable, which is what makes the
    // driver leave patches for the scissors.
    TLQRasterizationRateMapDescriptor rates;
    rates.screenSize = {width, height, 1};
    rates.layers.resize(1);
    rates.mutability = 1;
    pass->rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(&rates);
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    // Holds on to the storage of each encoder, whose patches are read after the encoder has ended
    // and its own reference is gone.
    std::vector<Ref<GantrelTellanCommandBufferStorage>> storages;
    for (std::uint32_t number = 1; number <= 3; ++number) {
        const auto encoder =
            platform::cast<ZarnFenworFamilyRenderContext>(parallel->renderCommandEncoder());
        draw(*encoder, 2 * number - 1);
        draw(*encoder, 2 * number);
        storages.emplace_back(&encoder->impl().common.storage);
        encoder->endEncoding();
    }
    parallel->endEncoding();

    std::vector<std::uint64_t> corrected;
    for (const auto& storage : storages) {
        // Walks the patches from the start of the block. An address of 0 ends the list, so the
        // loop relies on zeros behind the last patch.
        const auto* place = storage->blocks[poolRateMapPatches].cpuBase;
        for (RateMapPatch patch;; place += sizeof patch) {
            std::memcpy(&patch, place, sizeof patch);
            if (patch.address == 0) break;
            // Other kinds of patches may stand in the same list and are passed over.
            if (patch.kind == RateMapPatch::scissor) corrected.push_back(patch.address);
        }
    }
    const auto& commands = *buffer->commandBufferStorage();
    ZarnRenderCommandRec record;
    std::memcpy(&record, commands.kernelCommands.data() + encoderRecordFront, sizeof record);
    // Each encoder begins with an entry for the whole area.
    std::vector<std::uint64_t> expected;
    // Each encoder takes three entries of 16 bytes: the whole area, then one per draw. Entries 0,
    // 3 and 6 are the whole areas, so the draws of the three encoders own 1 and 2, 4 and 5, 7 and
    // 8.
    for (const auto index : {1, 2, 4, 5, 7, 8}) {
        expected.push_back(record.rendering.common.scissorTable + 16 * index);
    }
    EXPECT_EQ(corrected, expected);
    // The table ends behind its ninth entry, at 16 * 9 = 144 bytes from its start.
    EXPECT_EQ(commands.segments[0].scissorEnd, expected.back() + 16);
}

/// Its word counts, whenever it comes, and whoever works at the time.
TEST_F(JoinedPasses, TheParallelEncoderDecidesWhatIsStored) {
    // A clear to 7 over a target that was filled with 5 tells the two outcomes apart: 7 if the
    // pass is stored, 5 if it is not.
    auto& attachment = pass->colorAttachments[0];
    attachment.clearColor = {7, 0, 0, 0};
    for (const auto action : {TLQStoreActionStore, TLQStoreActionDontCare}) {
        const std::vector<std::uint32_t> before(width * height, 5);
        target->replaceRegion({{}, {width, height, 1}}, 0, 0, before.data(), 4 * width, 0);
        attachment.storeAction = TLQStoreActionUnknown;
        const auto commands = queue->commandBuffer();
        const auto parallel = commands->parallelRenderCommandEncoderWithDescriptor(pass.get());
        // While the store action is unknown, the pass may still turn out to need memory, so it
        // must not be taken for one that lives in tiles alone.
        EXPECT_FALSE(parallel->isMemorylessRender());
        // The encoder has to work from what the pass said when it was made. If it looked at the
        // descriptor later, this change would make the second round store its 7.
        attachment.storeAction = TLQStoreActionStore;  // for another pass
        parallel->setColorStoreAction(action, 0);
        // With no encoder made, the parallel one must still bring forth the record that clears and
        // stores.
        parallel->endEncoding();  // without any encoder
        commands->commit();
        commands->waitUntilCompleted();
        EXPECT_FALSE(commands->error());
        EXPECT_EQ(content(), action == TLQStoreActionStore ? 7u : 5u);
    }
    EXPECT_EQ(reports.reports(), Reports{});
}

// Misuse is collected in order, and the first error becomes that of the command buffer, while
// valid draws remain. One encoder draws without a pipeline, another is never ended, and both are
// used or asked for again after the end.
TEST_F(JoinedPasses, WhatGoesWrongIsAnErrorOfTheWhole) {
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    const auto forgotten = parallel->renderCommandEncoder(),
               wrong = parallel->renderCommandEncoder();
    draw(*forgotten, 1);
    wrong->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    wrong->endEncoding();
    // The parallel encoder still holds the command buffer here, so another encoder is refused.
    EXPECT_FALSE(buffer->blitCommandEncoder());
    parallel->endEncoding();
    // draw() makes five calls on the ended encoder, but only the first of them is reported.
    draw(*forgotten, 2);
    EXPECT_FALSE(parallel->renderCommandEncoder());
    // Comes after the end as well and adds no report to the list below.
    parallel->setDepthStoreAction(TLQStoreActionStore);
    EXPECT_EQ(reports.reports(),
              (Reports{"draw: There is no pipeline",
                       "blitCommandEncoderWithDescriptor: A command encoder is already encoding to "
                       "this command buffer",
                       "endEncoding: An encoder of this parallel one was not ended",
                       "setRenderPipelineState: This encoder has ended",
                       "renderCommandEncoder: This encoder has ended"}));
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_TRUE(buffer->error());
    EXPECT_EQ(buffer->error()->description, "draw: There is no pipeline");
    // Draw 1 was made before its encoder was shut by the parallel one, so it still counts. Draw 2
    // came too late and would have made it 5.
    EXPECT_EQ(content(), 1u);
}

/// Two encoders fill the list of a record, and its end takes a sample. A pass that cannot go on in
/// another record goes without it.
TEST_F(JoinedPasses, LeaveRoomForTheirEnd) {
    constexpr std::uint32_t capacity = 256;
    const SmallLists lists(capacity);
    auto& samples = pass->sampleBufferAttachments[0];
    // Room for one sample of 8 bytes, taken when the fragment work ends. Its buffer needs an entry
    // in the record's list, which is what the test leaves no room for.
    samples.sampleBuffer = device->newCounterSampleBufferWithLength(8, "");
    samples.endOfFragmentSampleIndex = 0;
    for (const bool splits : {true, false}) {
        if (!splits) {
            // The second round adds an attachment without memory. It cannot be carried to another
            // record, so the pass has to stay whole.
            pass->colorAttachments[1].texture = image(TLQResourceOptionsStorageModeMemoryless);
        }
        const auto commands = queue->commandBuffer();
        const auto parallel = commands->parallelRenderCommandEncoderWithDescriptor(pass.get());
        const auto first = parallel->renderCommandEncoder(),
                   second = parallel->renderCommandEncoder();
        draw(*first, 1);
        draw(*second, 2);
        // Returns a reference, so that the entries added below go into the encoder's own list and
        // not into a copy.
        const auto listOf = [](const auto& encoder) -> auto& {
            auto& context = static_cast<ZarnFenworFamilyRenderContext&>(*encoder).impl();
            return *context.common.storage.resourceList;
        };
        // Counts the entries of both lists together, taking a resource that is in both just once,
        // as it would be in a shared record.
        auto used = listOf(first).entries().size();
        for (const auto& use : listOf(second).entries()) used += !listOf(first).holds(use.resource);
        // Made-up resources fill the joint list up to exactly 256 entries. Both encoders then
        // still fit into one record, but nothing that comes at its end does.
        for (std::uint32_t other = 1 << 20; used < capacity; ++used) listOf(second).add(++other, 1);
        first->endEncoding();
        second->endEncoding();
        parallel->endEncoding();
        commands->commit();
        commands->waitUntilCompleted();
        EXPECT_FALSE(commands->error());
        EXPECT_EQ(content(), sumOf(1, 2));
        // Where the pass can be split, the second encoder gets another record and the sample has
        // room. Where it cannot, both draws stay together and the sample is given up.
        EXPECT_EQ(drawsOf(*commands), splits ? "1 | 2 | " : "1 2 | ");
    }
}

/// What there is no room for is lost, and only that.
TEST_F(JoinedPasses, StayOneRecordWhenNothingCanStoreThem) {
    // The attachment without memory forbids a second record from the start.
    pass->colorAttachments[1].texture = image(TLQResourceOptionsStorageModeMemoryless);
    const SmallLists lists(256);
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    for (const std::uint32_t number : {1, 2, 3}) {
        const auto encoder = parallel->renderCommandEncoder();
        // The lists of encoders 1 and 2 are full, so the second cannot join the first. The third
        // needs little and fits into the room that was left.
        if (number < 3) fillResourceList(*encoder);
        draw(*encoder, number);
        encoder->endEncoding();
    }
    parallel->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    ASSERT_TRUE(buffer->error());
    EXPECT_EQ(buffer->error()->description, "The render pass cannot be split");
    EXPECT_EQ(drawsOf(*buffer), "1 3 | ");
    // Only the second encoder is missing: 3 * 1 + 3 = 6.
    EXPECT_EQ(content(), next(1, 3));
}

/// Nobody ends the pass, and nobody commits the rest.
TEST_F(JoinedPasses, NeedNotEnd) {
    // Both encoders are temporaries that go away without being ended. The command buffer must be
    // free again for the next pass, and nothing of this one may show.
    buffer->parallelRenderCommandEncoderWithDescriptor(pass.get())->renderCommandEncoder();
    const auto left = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    draw(*left->renderCommandEncoder(), 3);
    // The commit comes while the parallel encoder is still open. Its draw must run all the same: 3
    // * 0 + 3 = 3.
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error());
    EXPECT_EQ(content(), 3u);
    const auto open =
        queue->commandBuffer()->parallelRenderCommandEncoderWithDescriptor(pass.get());
    // The command buffer was a temporary and is never committed, so the open pass is simply
    // dropped at the end of the test.
    draw(*open->renderCommandEncoder(), 3);
}

// ---- Several command buffers

class SuspendedPasses : public JoinedPasses {
protected:
    // Named from the view of one part of a pass. The part that begins it suspends at its end, the
    // part that ends it resumes at its start, and one in the middle does both. An option of 0 is a
    // whole pass.
    static constexpr std::uint64_t begins = TLQ4RenderEncoderOptionsSuspending,
                                   ends = TLQ4RenderEncoderOptionsResuming, goesOn = begins | ends;

    // The encoders of this queue get the numbers by address alone, so the buffer has to be made
    // resident through a set. The set is committed after the buffer is added and before the queue
    // takes it.
    SuspendedPasses() {
        const auto resident = device->newResidencySetWithDescriptor(nullptr);
        resident->addAllocation(numbers.get());
        resident->commit();
        next->addResidencySet(resident.get());
    }
    // Gives each command buffer an allocator of its own. Tests that need it later ask the command
    // buffer for it.
    Ref<GantrelTellan4CommandBuffer> begun() {
        auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        return commands;
    }
    /// `isLost`: with more resources than a record has room for.
    void encode(GantrelTellan4CommandBuffer& commands, std::uint64_t options, std::uint32_t number,
                bool isLost = false) {
        const auto encoder = commands.renderCommandEncoderWithDescriptor(pass.get(), options);
        // Leaves only this helper on a failure. The test itself goes on without the draw.
        ASSERT_TRUE(encoder);
        EXPECT_EQ(encoder->isMergeable(), options != 0);
        // A pass that starts here waits for the work before it, by the fence if there is one and
        // otherwise by a barrier over all stages. A resumed part does not wait, because its order
        // comes from the pass itself.
        if (!(options & ends)) {
            fence ? encoder->waitForFence(fence.get(), TLQRenderStagesFragment)
                  : encoder->barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesAll, 0);
        }
        // The last part replaces the fence by a new one and updates that, for the next pass to
        // wait for. It must come after the wait above: a whole pass waits for the old fence and
        // updates the new one. As this writes a member, parts must not be encoded on several
        // threads while a fence is set.
        if (fence && !(options & begins)) {
            fence = device->newFence();
            encoder->updateFence(fence.get(), TLQRenderStagesFragment);
        }
        const auto descriptor = platform::make<TLQ4ArgumentTableDescriptor>();
        descriptor->maxBufferBindCount = 1;
        const auto table = device->newArgumentTableWithDescriptor(descriptor.get());
        // Passes the address of entry `number`, so the program finds the same number as with
        // draw().
        table->setAddress(numbers->gpuAddress() + 4 * number, 0);
        encoder->setRenderPipelineState(shapes.get());
        encoder->setArgumentTable(table.get(), TLQRenderStagesFragment);
        encoder->setScissorRect({number, 1, 10, 10});
        // Counting is switched on only for passes with a buffer for it. The counts go to offset 0.
        if (pass->visibilityResultBuffer) {
            encoder->setVisibilityResultMode(TLQVisibilityResultModeCounting, 0);
        }
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, number);
        if (splits && !isLost) {
            encoder->barrierAfterEncoderStages(TLQRenderStagesFragment, TLQRenderStagesFragment, 0);
        }
        auto& context = static_cast<ZarnFenworFamilyRenderContext_tlqnext&>(*encoder).impl();
        auto& list = *context.common.storage.resourceList;
        // Adds made-up resources until the list refuses one. The loop does not run at all unless
        // the part is to be lost.
        for (std::uint32_t other = 1 << 20; isLost && !list.refused(); ++other) list.add(other, 1);
        encoder->endEncoding();
    }
    // Hands over all command buffers in one call, since the parts of a pass must come in the same
    // commit. Then it waits for the GPU, up to 60000 milliseconds, so that callers may read
    // results at once.
    void commit(const std::vector<Ref<GantrelTellan4CommandBuffer>>& buffers) {
        std::vector<GantrelTellan4CommandBuffer*> pointers;
        for (const auto& commands : buffers) {
            commands->endCommandBuffer();
            pointers.push_back(commands.get());
        }
        next->commit(pointers.data(), pointers.size());
        // The value grows with each commit, so the wait cannot be satisfied by the signal of an
        // earlier one. The signal also comes when the commit was refused.
        next->signalEvent(done.get(), ++commits);
        EXPECT_TRUE(done->waitUntilSignaledValue(commits, 60000));
    }

    Ref<GantrelTellanFence> fence;  ///< if any: each pass waits for the one before alone
    bool splits = false;            ///< each encoder ends a record behind its draw
    // Hides the function of the same name inside this fixture, which is why its tests write
    // Zarn::next for the sum.
    const Ref<GantrelTellan4CommandQueue> next = device->newTLQ4CommandQueue();
    const Ref<GantrelTellanEvent> done = device->newSharedEvent();
    std::uint64_t commits = 0;
};

using SuspendedPassesThreads = SuspendedPasses;
// Three threads encode the parts in no set order, each into its own command buffer. The order of
// the commit alone decides, so the result is that of 1, 2, 3. No fence is set, so encode() changes
// no member that the threads share.
TEST_F(SuspendedPassesThreads, AreOneOverThreeCommandBuffers) {
    const auto first = begun(), second = begun(), third = begun();
    std::thread threads[] = {std::thread([&] { encode(*first, begins, 1); }),
                             std::thread([&] { encode(*second, goesOn, 2); }),
                             std::thread([&] { encode(*third, ends, 3); })};
    for (auto& thread : threads) thread.join();
    commit({first, second, third});
    EXPECT_EQ(drawsOf(*first), "1 2 3 | ");
    EXPECT_EQ(first->status(), TLQCommandBufferStatusCompleted);
    for (const auto& empty : {second, third}) {
        // The work of these two went into the record of the first command buffer. They have
        // nothing of their own to run, and that is no error.
        EXPECT_FALSE(empty->commandBufferStorage());
        EXPECT_FALSE(empty->error());
    }
    EXPECT_EQ(content(), sumOf(1, 3));
    EXPECT_EQ(reports.reports(), Reports{});
}

/// Work between the parts of a pass sees what was drawn before it, as its barriers say.
TEST_F(SuspendedPasses, LeaveOtherWorkInItsPlace) {
    const auto copy = device->newBufferWithLength(4 * width * height, 0);
    const auto first = begun(), second = begun(), third = begun();
    encode(*first, 0, 1);
    // From here on, a pass that starts must keep what the ones before it have drawn, so that a
    // single sum covers the whole test.
    pass->colorAttachments[0].loadAction = TLQLoadActionLoad;
    encode(*first, begins, 2);
    encode(*second, ends, 3);
    encode(*second, begins, 4);
    encode(*second, goesOn, 5);
    const auto copies = second->computeCommandEncoder();
    // The copy waits for the drawing before it, and the next barrier makes later work wait for the
    // copy. Without both, the copy could hold another sum than that of draws 1 to 5.
    copies->barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesBlit, 0);
    copies->barrierAfterStages(TLQ4StagesBlit, TLQ4StagesAll, 0);
    copies->copyFromTexture(target.get(), 0, 0, {}, {width, height, 1}, copy.get(), 0, 4 * width,
                            0);
    copies->endEncoding();
    encode(*third, ends, 6);
    encode(*third, 0, 7);
    // The copy names its buffer and the target outside of any pass, so both have to be resident.
    // The set is added before the commit that uses them.
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    resident->addAllocation(copy.get());
    resident->addAllocation(target.get());
    resident->commit();
    next->addResidencySet(resident.get());
    commit({first, second, third});
    // Part 3 was joined to part 2 across two command buffers. Part 6 cannot join 4 and 5 in the
    // same way, because the copy stands between them.
    EXPECT_EQ(drawsOf(*first), "1 | 2 3 | ");
    // Compares only the first six characters, as the copy behind the pass adds its own output to
    // the walk.
    EXPECT_EQ(drawsOf(*second).substr(0, 6), "4 5 | ");
    EXPECT_EQ(drawsOf(*third), "6 | 7 | ");
    EXPECT_EQ(content(), sumOf(1, 7));
    // Any texel would do, since the area has one sum. Draws 1 to 5 give 1, 5, 18, 58, 179, and 179
    // must be in the copy although draws 6 and 7 follow in the same commit.
    EXPECT_EQ(static_cast<const std::uint32_t*>(copy->contents())[17], sumOf(1, 5));
    EXPECT_EQ(reports.reports(), Reports{});
}

/// A barrier that later work must see at once stands behind the record. Fences are updated there,
/// for work in between, and again when the whole pass is done.
TEST_F(SuspendedPasses, AreInOrderWithLaterWork) {
    // Hides the fixture's fence, which stays null, so encode() neither waits for a fence nor
    // updates one. The fence work found below stems from the encoder of this test alone.
    const auto fence = device->newFence();
    const auto first = begun(), second = begun();
    const auto encoder = first->renderCommandEncoderWithDescriptor(pass.get(), begins);
    encoder->barrierAfterStages(TLQRenderStagesVertex, TLQ4StagesDispatch,
                                TLQ4BarrierOptionsImmediateVisibility);
    encoder->updateFence(fence.get(), TLQRenderStagesFragment);
    encoder->endEncoding();
    first->computeCommandEncoder()->endEncoding();  // in between
    encode(*second, ends, 1);
    const Ref allocator(first->allocator());
    // Taken after encoding and compared after the commit: joining the passes must not take memory
    // from the allocator.
    const auto sizeBefore = allocator->allocatedSize();
    commit({first, second});
    EXPECT_EQ(allocator->allocatedSize(), sizeBefore);  // others may encode with it
    // Names the kind of each record and whether it carries fence work. Anything that is not a
    // render record is called compute.
    const auto typesOf = [](const GantrelTellan4CommandBuffer& commands) {
        const auto& storage = *commands.commandBufferStorage();
        std::string types;
        for (const auto& segment : storage.segments) {
            ZarnStreamHardwareCommandRec record;
            std::memcpy(&record,
                        storage.kernelCommands.data() + segment.start + sizeof(KernelCommandHeader),
                        sizeof record);
            types += record.type == CommandType::render ? "render " : "compute ";
            if (record.fenceBlockSize != 0) types += "with a fence ";
        }
        return types;
    };
    // The suspended part updates its fence, the immediate barrier follows as a record of its own,
    // and the empty encoder in between is the third.
    EXPECT_EQ(typesOf(*first), "render with a fence compute compute ");
    // The second command buffer was not told of the fence. Its record carries the update because
    // it completes the pass that the first one began.
    EXPECT_EQ(typesOf(*second), "render with a fence ");
    EXPECT_EQ(reports.reports(), Reports{});
}

// The second command buffer ends a pass whose work may stand in the first one's record, and asks
// for the time behind it. The time must still be written and resolved, so the test expects any
// value but 0 in the 8 bytes.
TEST_F(SuspendedPasses, AreTimedWhereTheyEnd) {
    TLQCounterHeapDescriptor descriptor;
    descriptor.entryCount = 1;
    const auto heap = device->newCounterHeapWithDescriptor(&descriptor);
    const auto time = device->newBufferWithLength(8, 0);
    const auto first = begun(), second = begun();
    encode(*first, begins, 1);
    encode(*second, ends, 2);
    second->writeTimestampIntoHeap(heap.get(), 0);
    second->resolveCounterHeap(heap.get(), {0, 1}, time.get(), 0, nullptr, nullptr);
    commit({first, second});
    EXPECT_NE(*static_cast<const std::uint64_t*>(time->contents()), 0u);
    EXPECT_EQ(reports.reports(), Reports{});
}

/// An encoder may leave it to a later one what is stored, and where to. Nothing changes when other
/// work stands between the two.
TEST_F(SuspendedPasses, StoreWhatTheLastWordSays) {
    // What one encoder says about storing: its action, and whether it names the resolve target.
    struct End {
        std::uint64_t action;
        bool resolves = false;
    };
    // In every case the target must end up with both draws. A word that stores or resolves holds
    // against an unknown or careless one, whether that comes before or after it.
    const struct {
        End first, last;
    } cases[] = {{{TLQStoreActionUnknown}, {TLQStoreActionStore}},
                 {{TLQStoreActionDontCare}, {TLQStoreActionStore}},
                 {{TLQStoreActionStore}, {TLQStoreActionUnknown}},
                 {{TLQStoreActionStore}, {TLQStoreActionDontCare}},
                 {{TLQStoreActionDontCare}, {TLQStoreActionResolve, true}},
                 {{TLQStoreActionStore}, {TLQStoreActionStoreAndResolve, true}},
                 {{TLQStoreActionResolve, true}, {TLQStoreActionUnknown}}};
    const auto samples = image(TLQResourceOptionsStorageModePrivate, TLQPixelFormatR32UI, 4);
    const auto ofSamples = makeShapes(4), ofPixels = shapes;
    // Grows through all cases, so neighbouring results differ. The first pair gives 3 * 1 + 2 = 5
    // and the next 3 * 3 + 4 = 13, and a picture left over from the case before cannot pass.
    std::uint32_t number = 0;
    for (const auto& [first, last] : cases) {
        for (const bool interrupted : {false, true}) {
            SCOPED_TRACE(std::to_string(first.action) + ", then " + std::to_string(last.action) +
                         (interrupted ? ", interrupted" : ""));
            const bool hasSamples = first.resolves || last.resolves;
            shapes = hasSamples ? ofSamples : ofPixels;
            // Rewrites the shared pass before each part, so the two encoders get different words
            // about the same attachment. The drawn texture stays the same for both, as a resumed
            // pass requires.
            const auto describe = [&](End end) {
                auto& attachment = pass->colorAttachments[0];
                attachment.texture = hasSamples ? samples : target;
                attachment.resolveTexture = end.resolves ? target : nullptr;
                attachment.storeAction = end.action;
            };
            const auto commands = begun(), others = begun();
            describe(first);
            encode(*commands, begins, ++number);
            // An empty compute encoder is enough to keep the two parts out of one record.
            if (interrupted) commands->computeCommandEncoder()->endEncoding();
            describe(last);
            encode(*others, ends, ++number);
            commit({commands, others});
            EXPECT_FALSE(commands->error() || others->error());
            // The load action is still to clear for both parts. That the first draw is in the sum
            // also shows that a resumed part does not clear.
            EXPECT_EQ(content(), sumOf(number - 1, number));
        }
    }
    EXPECT_EQ(reports.reports(), Reports{});
}

/// Which way up a picture is stored belongs to its target: a later encoder may name another one,
/// but cannot turn what is drawn to itself.
TEST_F(SuspendedPasses, AreStoredUpsideDownWhenTheLastWordSaysSo) {
    const auto rows = device->newBufferWithLength(4 * width * height, 0);
    TLQTextureDescriptor descriptor;
    descriptor.pixelFormat = TLQPixelFormatR32UI;
    descriptor.width = width;
    descriptor.height = height;
    descriptor.usage = TLQTextureUsageRenderTarget;
    // The picture lies in a plain buffer with rows of 400 bytes, so the CPU can look at single
    // rows directly.
    const auto picture = rows->newTextureWithDescriptor(&descriptor, 0, 4 * width);
    auto& color = pass->colorAttachments[0];
    for (const std::uint64_t samples : {4, 1}) {
        // Raises all samples of the first pixel alone, so that after the resolve its row tells
        // which way up the picture was stored.
        const auto raise = [samples](Launch& launch) {
            for (std::uint32_t i = 0; i < samples; ++i) ++*launch.tiles->at(0, 0, 0, i);
        };
        shapes = makePipeline({.name = "first pixel", .buffers = {0}, .runs = raise}, samples);
        color.texture = samples > 1 ? image(0, TLQPixelFormatR32UI, samples) : picture;
        color.resolveTexture = samples > 1 ? picture : nullptr;
        color.storeAction = samples > 1 ? TLQStoreActionResolve : TLQStoreActionStore;
        for (const bool flipped : {false, true}) {
            const auto commands = begun();
            // The first part always says the opposite of the last one, so the result shows whose
            // word was taken.
            color.verticalFlip = !flipped;
            encode(*commands, begins, 1);
            color.verticalFlip = flipped;
            encode(*commands, ends, 1);
            commit({commands});
            // With 4 samples the picture is the resolve target and may be flipped late. With one
            // sample it is drawn to directly, and parts that disagree must be refused.
            EXPECT_EQ(bool(commands->error()), samples == 1);
            const auto* const texels = static_cast<const std::uint32_t*>(rows->contents());
            if (samples > 1) {
                // Both parts raised the pixel, hence 2. Upright it is at index 0, and flipped it
                // is at the start of the last row, 100 * 59 = 5900.
                EXPECT_EQ(texels[flipped ? width * (height - 1) : 0], 2u);
            }
        }
    }
}

/// Stencil may be that of the sample whose depth is chosen, also when depth itself is not resolved.
TEST_F(SuspendedPasses, ResolveStencilLikeTheDepthThatSomebodyChose) {
    constexpr std::uint64_t nearest = 1, farthest = 2, likeDepth = 1;
    constexpr std::uint64_t format = TLQPixelFormatDepth32Stencil8;
    const auto samples = image(TLQResourceOptionsStorageModePrivate, format, 4),
               single = image(TLQResourceOptionsStorageModePrivate, format);
    auto &depth = pass->depthAttachment, &stencil = pass->stencilAttachment;
    // The pass has depth and stencil only, and its parts draw nothing. The test looks at the
    // record and not at texels.
    pass->colorAttachments[0].texture = nullptr;
    depth.texture = stencil.texture = samples;
    for (const bool resolvesDepth : {false, true}) {
        const auto commands = begun();
        stencil.resolveTexture = nullptr;
        depth.resolveTexture = resolvesDepth ? single : nullptr;
        depth.storeAction = resolvesDepth ? TLQStoreActionResolve : TLQStoreActionDontCare;
        depth.resolveFilter = farthest;
        commands->renderCommandEncoderWithDescriptor(pass.get(), begins)->endEncoding();
        // The last part does not resolve depth and names another filter. If the first part
        // resolved depth, its own filter must remain.
        depth.resolveTexture = nullptr;
        depth.storeAction = TLQStoreActionDontCare;
        depth.resolveFilter = nearest;
        stencil.resolveTexture = single;
        stencil.storeAction = TLQStoreActionResolve;
        stencil.resolveFilter = likeDepth;
        commands->renderCommandEncoderWithDescriptor(pass.get(), ends)->endEncoding();
        commit({commands});
        const auto record = platform::gpu::read<ZarnRenderCommandRec>(
            &commands->commandBufferStorage()->kernelCommands[encoderRecordFront]);
        const auto control =
            DepthStencilControl::fromRaw(record.rendering.common.depthStencilControl);
        // The record keeps a filter as its value plus 1. That gives 1 + 2 = 3 when the first part
        // resolved depth by the farthest sample, and 1 + 1 = 2 when nobody resolved depth and the
        // last filter holds.
        EXPECT_EQ(control.get<DepthStencilControl::DepthFilter>(),
                  1 + (resolvesDepth ? farthest : nearest));
        EXPECT_EQ(control.get<DepthStencilControl::StencilFilter>(), 1 + likeDepth);
    }
}

/// Each encoder may count in another buffer, or name none. What the pass has counted there before
/// stays, in one record or in several; what was there before the pass, if the first to count there
/// clears nothing.
TEST_F(SuspendedPasses, CountWhereEachEncoderSays) {
    constexpr std::uint64_t pixels = width * height, untouched = 7;
    // The null at index 0 stands for a part that names no buffer.
    const Ref<GantrelTellanBuffer> buffers[] = {nullptr, device->newBufferWithLength(8, 0),
                                                device->newBufferWithLength(8, 0)};
    // Bit i says whether part i asks to clear, so 6 means the second and the third part.
    constexpr unsigned all = 7, onlyFirst = 1, onlyLater = 6;
    for (const unsigned clearing : {all, onlyFirst, onlyLater}) {
        // Covers the 3 * 3 * 3 choices of buffers, with and without interruption. Order 23 is odd,
        // so interrupted, and gives 23 / 18 = 1, 23 / 6 % 3 = 0 and 23 / 2 % 3 = 2.
        for (int order = 0; order < 2 * 27; ++order) {
            const bool interrupted = order % 2;
            const int named[] = {order / 18, order / 6 % 3, order / 2 % 3};
            SCOPED_TRACE(testing::PrintToString(named) + (interrupted ? ", interrupted" : "") +
                         ", clearing " + std::to_string(clearing));
            std::uint64_t expected[] = {0, untouched, untouched};
            for (int i : {1, 2}) *static_cast<std::uint64_t*>(buffers[i]->contents()) = untouched;
            const auto commands = begun();
            for (int i = 0; i < 3; ++i) {
                auto& count = expected[named[i]];
                pass->visibilityResultBuffer = buffers[named[i]];
                pass->clearVisibilityResults = clearing >> i & 1;
                // A clear takes effect only where the pass has not counted yet. If parts 0 and 2
                // name the same buffer and only the later ones clear, it goes from 7 to 6007 and
                // then to 12007, since the clear of part 2 comes too late.
                if (pass->clearVisibilityResults && count == untouched) count = 0;
                count += pixels;
                encode(*commands, i == 0 ? begins : i == 1 ? goesOn : ends, 1);
                if (interrupted) commands->computeCommandEncoder()->endEncoding();
            }
            commit({commands});
            // Index 0 is left out, as there is no buffer to compare with.
            for (int i : {1, 2}) {
                EXPECT_EQ(*static_cast<std::uint64_t*>(buffers[i]->contents()), expected[i]);
            }
        }
    }
}

/// Its size says what encoders keep there until the commit. The next ones use it again.
TEST_F(SuspendedPasses, WaitInTheMemoryOfTheirAllocator) {
    const auto commands = begun();
    const Ref allocator(commands->allocator());
    // The qualified call asks the base class for its share, so the difference is what the encoders
    // keep.
    const auto ofEncoders = [&] {
        return allocator->allocatedSize() -
               allocator->GantrelTellan4CommandAllocator::allocatedSize();
    };
    const auto atFirst = ofEncoders();
    encode(*commands, 0, 1);
    commands->computeCommandEncoder()->endEncoding();
    // A whole pass leaves nothing behind in the allocator. Only suspended and resumed parts have
    // to wait for the commit.
    EXPECT_EQ(ofEncoders(), atFirst);
    std::uint64_t withTwo = 0;
    for (int round = 0; round < 2; ++round) {
        encode(*commands, begins, 1);
        encode(*commands, ends, 2);
        // Measured once, with two parts waiting. After the commit and through the second round the
        // size must stay the same, which shows that the memory is kept and used again.
        if (round == 0) withTwo = ofEncoders();
        commit({commands});
        EXPECT_EQ(ofEncoders(), withTwo);
        commands->beginCommandBufferWithAllocator(allocator.get());
    }
    // At least the contexts of both encoders must be part of the reported size.
    EXPECT_GE(withTwo, atFirst + 2 * sizeof(RenderContext));
}

TEST_F(SuspendedPasses, NeedAllTheirPartsInOrder) {
    constexpr auto notResumed =
        "commit: A render pass is suspended and not resumed in the same commit";
    constexpr auto notSuspended =
        "commit: A render pass is resumed that was not suspended just before in the same commit";
    // Each entry of `options` becomes one command buffer, all in the same commit. A whole pass
    // between the parts breaks the pass as well, and if both ends are wrong, the one that comes
    // first is reported.
    const struct {
        std::vector<std::uint64_t> options;
        std::string report;
    } cases[] = {
        {{begins}, notResumed},
        {{begins, goesOn}, notResumed},
        {{begins, 0}, notResumed},
        {{begins, begins, ends}, notResumed},
        {{ends}, notSuspended},
        {{ends, begins}, notSuspended},
        {{begins, ends, goesOn}, notSuspended},
    };
    for (const auto& [options, report] : cases) {
        // A new collector for each case, so that exactly one report is expected.
        const TLQReportCollector found;
        std::vector<Ref<GantrelTellan4CommandBuffer>> buffers;
        for (const auto option : options) encode(*buffers.emplace_back(begun()), option, 1);
        commit(buffers);
        EXPECT_EQ(found.reports(), Reports{report});
        for (const auto& commands : buffers) {
            EXPECT_TRUE(commands->error());
            // A refused commit runs nothing and leaves the command buffers open. The wait in
            // commit() still returns, as the signal does not depend on it.
            EXPECT_EQ(commands->status(), TLQCommandBufferStatusEncoding);
        }
    }
    const auto first = begun(), second = begun();
    encode(*first, begins, 1);
    // The new texture is like the old one in size and format, but it is another texture, which is
    // enough to refuse the commit.
    pass->colorAttachments[0].texture = image();
    encode(*second, ends, 2);
    commit({first, second});
    EXPECT_EQ(reports.reports().back(), "commit: A render pass is resumed with other attachments");
    EXPECT_TRUE(first->error() && second->error());
}

/// Each command buffer says for itself whether it renders. Who does not clears no results either.
TEST_F(SuspendedPasses, LeaveOutOnlyWhatIsSkipped) {
    pass->visibilityResultBuffer = device->newBufferWithLength(8, 0);
    pass->clearVisibilityResults = true;
    auto& count = *static_cast<std::uint64_t*>(pass->visibilityResultBuffer->contents());
    for (const int skipped : {0, 1}) {
        // The old count of 7 must be gone in both rounds, as one of the two parts still runs and
        // clears it.
        count = 7;
        const std::vector commands{begun(), begun()};
        commands[skipped]->setSkipRender(true);
        encode(*commands[0], begins, 1);
        encode(*commands[1], ends, 2);
        commit(commands);
        // The sum holds only the draw of the part that ran, from a cleared target: 2 if the first
        // was skipped, 1 if the second was. So the clear happens even when the part that began the
        // pass is left out.
        EXPECT_EQ(content(), skipped == 0 ? 2u : 1u);
        EXPECT_EQ(count, width * height);
    }
}

/// What comes behind does not run, so the pass ends in front of it.
TEST_F(SuspendedPasses, AreResolvedWhenTheirLastPartsAreSkipped) {
    constexpr std::uint64_t samples = 4;
    // The pass draws to 4 samples and the target only gets the resolved result, so the target
    // stays as it was if the resolve is lost with the last parts.
    shapes = makeShapes(samples);
    auto& attachment = pass->colorAttachments[0];
    attachment.texture = image(0, TLQPixelFormatR32UI, samples);
    attachment.resolveTexture = target;
    attachment.storeAction = TLQStoreActionResolve;
    for (const std::uint32_t number : {1, 2}) {
        const std::vector commands{begun(), begun(), begun()};
        for (const int skipped : {1, 2}) commands[skipped]->setSkipRender(true);
        encode(*commands[0], begins, number);
        encode(*commands[1], goesOn, 3);
        encode(*commands[2], ends, 4);
        commit(commands);
        // One draw on a cleared target leaves its own number. It differs between the rounds, so
        // the second cannot pass with the result of the first.
        EXPECT_EQ(content(), number);
        // The second time, it could not be split.
        pass->colorAttachments[1].texture =
            image(TLQResourceOptionsStorageModeMemoryless, TLQPixelFormatR32UI, samples);
    }
    EXPECT_EQ(reports.reports(), Reports{});
}

/// A record has room for those that do nothing.
TEST_F(SuspendedPasses, StayWholeAroundWhatIsSkipped) {
    // This pass cannot be split, so parts 1 and 3 have to share a record although a skipped one
    // lies between them.
    pass->colorAttachments[1].texture = image(TLQResourceOptionsStorageModeMemoryless);
    const std::vector commands{begun(), begun(), begun()};
    commands[1]->setSkipRender(true);
    encode(*commands[0], begins, 1);
    encode(*commands[1], goesOn, 2);
    encode(*commands[2], ends, 3);
    commit(commands);
    EXPECT_FALSE(commands[0]->error());
    // The skipped part adds nothing: 3 * 1 + 3 = 6.
    EXPECT_EQ(content(), Zarn::next(1, 3));
}

/// Whoever waits for what is skipped waits for all that comes before it, also when something would
/// have been resolved behind it.
TEST_F(SuspendedPasses, StayInOrderAroundWhatIsSkipped) {
    constexpr std::uint64_t depthFormat = TLQPixelFormatDepth32Stencil8, samples = 4;
    shapes = makeShapes(samples);
    // With a fence, each pass waits only for the one before it. The skipped ones take part in this
    // chain, so the order would break if their waits and updates were left out.
    fence = device->newFence();
    auto &color = pass->colorAttachments[0], &depth = pass->depthAttachment;
    color.texture = image(TLQResourceOptionsStorageModePrivate, TLQPixelFormatR32UI, samples);
    color.resolveTexture = target;
    depth.texture = image(TLQResourceOptionsStorageModePrivate, depthFormat, samples);
    depth.resolveTexture = image(TLQResourceOptionsStorageModePrivate, depthFormat);
    color.storeAction = depth.storeAction = TLQStoreActionStoreAndResolve;

    // The second one of two is skipped: a pass, or the end of one.
    for (const bool shared : {false, true}) {
        for (const bool interrupted : {false, true}) {
            std::vector<Ref<GantrelTellan4CommandBuffer>> commands;
            std::uint32_t expected = 0;
            color.loadAction = TLQLoadActionClear;
            // Sixteen command buffers go into one commit, and the even ones are skipped. With
            // `shared`, an odd one begins a pass that the next one would have ended. Otherwise
            // each is a whole pass.
            for (std::uint32_t number = 1; number < 17; ++number) {
                const bool skips = number % 2 == 0;
                commands.push_back(begun());
                if (interrupted) commands.back()->computeCommandEncoder()->endEncoding();
                commands.back()->setSkipRender(skips);
                encode(*commands.back(), !shared ? 0 : skips ? ends : begins, number);
                // Only the first pass clears. Later ones load, so a pass that ran too early shows
                // in the final sum.
                color.loadAction = TLQLoadActionLoad;
                if (!skips) expected = Zarn::next(expected, number);
            }
            commit(commands);
            EXPECT_EQ(content(), expected) << shared << interrupted;
        }
    }
    EXPECT_EQ(reports.reports(), Reports{});
}

/// The rest of the pass waits for whatever they would have waited for.
TEST_F(SuspendedPasses, StayInOrderAroundWhatIsLost) {
    pass->colorAttachments[0].loadAction = TLQLoadActionLoad;
    std::uint32_t expected = 0;
    // The bits choose the case: the lowest says whether the first or the middle part is lost, the
    // next splits the encoders behind their draws, and the third uses fences. Way 5 loses the
    // middle part and uses fences.
    for (const unsigned way : {0, 1, 2, 3, 4, 5, 6, 7}) {
        const int lost = way % 2;
        splits = way & 2;
        fence = way & 4 ? device->newFence() : nullptr;
        std::vector<Ref<GantrelTellan4CommandBuffer>> commands;
        for (std::uint32_t number = 1; number < 9; ++number) {
            for (const int part : {0, 1, 2}) {
                commands.push_back(begun());
                commands.back()->computeCommandEncoder()->endEncoding();  // in a record of its own
                encode(*commands.back(),
                       part == 0   ? begins
                       : part == 1 ? goesOn
                                   : ends,
                       number, part == lost);
                // The sum runs on through all ways and overflows. Both sides wrap alike, and as 3
                // is odd, different sums stay different after each step, so an early mistake still
                // shows at the end.
                if (part != lost) expected = Zarn::next(expected, number);
            }
        }
        commit(commands);
        EXPECT_EQ(content(), expected) << way;
    }
}

/// A record has the tiles and the rates of its first encoder.
TEST_F(SuspendedPasses, GoOnInAnotherRecordWithOtherTiles) {
    TLQRasterizationRateMapDescriptor rates;
    rates.screenSize = {width, height, 1};
    rates.layers.resize(1);
    rates.mutability = 1;
    // Each change alters the tiles or the rates between the two parts of one pass.
    const std::function<void()> changes[] = {
        [&] { pass->threadgroupMemoryLength = 4096; },
        [&] { pass->imageblockSampleLength = 16; },
        [&] { pass->rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(&rates); },
    };
    for (const auto& change : changes) {
        const auto first = begun(), second = begun();
        encode(*first, begins, 1);
        change();
        encode(*second, ends, 2);
        commit({first, second});
        // Part 2 is missing here because it went into a record of the second command buffer. The
        // sum must nevertheless hold both draws.
        EXPECT_EQ(drawsOf(*first), "1 | ");
        EXPECT_EQ(content(), sumOf(1, 2));
        // Puts the sizes back for the next change. The rate map may stay, as it comes last.
        pass->threadgroupMemoryLength = pass->imageblockSampleLength = 0;
    }
}

/// Targets for which tiles have no room lie in memory of the device. For one pass that stays the
/// same, whatever others need, and also when all memory is short.
TEST_F(SuspendedPasses, SpillIntoTheSameMemory) {
    // Targets of 16 bytes per pixel: five need 80 bytes per pixel and eight need 128.
    const auto passOf = [&](int targets) {
        auto made = platform::make<TLQRenderPassDescriptor>();
        for (int i = 0; i < targets; ++i) {
            made->colorAttachments[i].texture = image(0, TLQPixelFormatRGBA32F);
            made->colorAttachments[i].storeAction = TLQStoreActionStore;
        }
        return made;
    };
    // The larger pass needs more memory for what does not fit, and so would invite the driver to
    // move it.
    const auto shared = passOf(5), larger = passOf(8);
    const auto commands = begun();
    // Encodes one empty part of the shared pass and returns where its tiles spill to. The address
    // is read before the encoder ends.
    const auto spilled = [&](std::uint64_t options) {
        const auto encoder = platform::cast<ZarnFenworFamilyRenderContext_tlqnext>(
            commands->renderCommandEncoderWithDescriptor(shared.get(), options));
        const auto address = encoder->impl().fragment.driver.spilledTiles.address;
        encoder->endEncoding();
        return address;
    };
    const auto address = spilled(begins);
    EXPECT_NE(address, 0u);
    // Asks for more spill memory in another command buffer, between two parts of the first pass.
    // The address for the next part must not follow it.
    begun()->renderCommandEncoderWithDescriptor(larger.get(), 0)->endEncoding();
    EXPECT_EQ(spilled(goesOn), address);
    platform::postMemoryPressure(platform::pressure::critical);
    EXPECT_EQ(spilled(ends), address);
}

/// A core has more tiles when they are smaller, and finds what they cannot hold in other places.
TEST_F(SuspendedPasses, CannotSpillFromOtherTiles) {
    for (int i = 0; i < 5; ++i) {
        pass->colorAttachments[i].texture = image(0, TLQPixelFormatRGBA32F);
        pass->colorAttachments[i].storeAction = TLQStoreActionStore;
    }
    constexpr std::uint64_t large = 8192, small = 1024;
    // The first part always has large tiles' worth of threadgroup memory. The second asks for the
    // same or for less, and the commit must fail only when the two differ.
    for (const auto bytes : {large, small}) {
        const auto first = begun(), second = begun();
        pass->threadgroupMemoryLength = large;
        first->renderCommandEncoderWithDescriptor(pass.get(), begins)->endEncoding();
        pass->threadgroupMemoryLength = bytes;
        second->renderCommandEncoderWithDescriptor(pass.get(), ends)->endEncoding();
        commit({first, second});
        EXPECT_EQ(bool(first->error()), bytes != large);
    }
}

// A base class of its own, listed before the fixture, because bases are built in that order. The
// variable is so set before the fixture makes anything that could read it.
struct SameTilesOption {
    SameTilesOption() { setenv("ZARN_FORCE_CONSISTENT_TILE_SIZE", "1", 1); }
};
/// A process reads its options once, so this one only works in a process of its own.
class SuspendedPassesWithSameTiles : SameTilesOption, public SuspendedPasses {};

/// What lies in the tiles alone cannot go on in others, which all passes get after a large one.
TEST_F(SuspendedPassesWithSameTiles, KeepTheirTiles) {
    // If another test made the process read its options earlier, the variable came too late, and
    // the test is skipped instead of failing.
    if (!device->impl()->options.get<DeviceOptions::ConsistentTileSize>()) GTEST_SKIP();
    pass->colorAttachments[1].texture = image(TLQResourceOptionsStorageModeMemoryless);
    const auto large = platform::make<TLQRenderPassDescriptor>();
    large->colorAttachments[0].texture = image(0, TLQPixelFormatRGBA32F, 4);
    const auto first = begun(), second = begun();
    encode(*first, begins, 1);
    // This pass needs 4 * 16 = 64 bytes per pixel and is encoded between the two parts, so it
    // would change the tiles for passes made after it. It is never committed.
    begun()->renderCommandEncoderWithDescriptor(large.get(), 0)->endEncoding();
    encode(*second, ends, 2);
    commit({first, second});
    // The second part keeps the tiles of the first and shares its record, as the attachment
    // without memory demands.
    EXPECT_EQ(drawsOf(*first), "1 2 | ");
    EXPECT_EQ(content(), sumOf(1, 2));
}

/// Nobody stores what programs keep beside the targets, whichever encoder asks for room for it.
TEST_F(SuspendedPasses, AreNotInterruptedWhenOneCannotBe) {
    // Uses the 4 bytes behind the target's texel as a place to keep a value. Draw 2 writes its
    // number there, and draw 3 copies it into the target. Draw 1 does neither.
    const auto keep = [](Launch& launch) {
        const auto number = launch.buffer<const std::uint32_t>(0)[0];
        for (std::uint32_t i = 0; i < width * height; ++i) {
            auto* const texel = launch.tiles->at(i % width, i / width);
            auto* const kept = texel + sizeof number;
            if (number == 2) std::memcpy(kept, &number, sizeof number);
            if (number == 3) std::memcpy(texel, kept, sizeof number);
        }
    };
    shapes = makePipeline({.name = "keep", .buffers = {0}, .runs = keep});
    for (int i = 0; i < 20; ++i) {
        const auto commands = begun();
        pass->imageblockSampleLength = 0;
        encode(*commands, begins, 1);
        // Room for the 4 bytes of the target and the 4 kept beside it. The first part did not ask
        // for it, so the length changes within the pass.
        pass->imageblockSampleLength = 8;
        encode(*commands, goesOn, 2);
        encode(*commands, ends, 3);
        commit({commands});
        // The 2 can only come from what draw 2 kept, so draws 2 and 3 must have shared their
        // tiles.
        ASSERT_EQ(content(), 2u);
    }
}

/// A record takes its samples into one buffer. Rather than a draw, the pass loses a sample.
TEST_F(SuspendedPasses, AreSampledWhereTheLastOneSaysWhenTheyStayWhole) {
    // The attachment without memory keeps the pass in one record, though its parts name different
    // sample buffers.
    pass->colorAttachments[1].texture = image(TLQResourceOptionsStorageModeMemoryless);
    // Each buffer holds two samples of 8 bytes, index 0 for the start of the fragment work and 1
    // for its end.
    const auto first = device->newCounterSampleBufferWithLength(16, "first"),
               last = device->newCounterSampleBufferWithLength(16, "last");
    auto& samples = pass->sampleBufferAttachments[0];
    samples.startOfFragmentSampleIndex = 0;
    samples.endOfFragmentSampleIndex = 1;
    const auto commands = begun();
    samples.sampleBuffer = first;
    encode(*commands, begins, 1);
    samples.sampleBuffer = last;
    encode(*commands, ends, 2);
    commit({commands});
    EXPECT_FALSE(commands->error());
    EXPECT_EQ(content(), sumOf(1, 2));
    std::uint64_t taken[2];
    std::memcpy(taken, last->resolveCounterRange({0, 2})->bytes(), sizeof taken);
    EXPECT_EQ(taken[0], 0u);  // the pass began with the other encoder
    // The end belongs to the last encoder, so its sample must have been taken into its own buffer.
    EXPECT_NE(taken[1], 0u);
}

/// What lies in the tiles alone cannot wait for other work.
TEST_F(SuspendedPasses, CannotBeInterruptedWhenNothingCanStoreThem) {
    pass->colorAttachments[1].texture = image(TLQResourceOptionsStorageModeMemoryless);
    for (const bool interrupted : {false, true}) {
        const auto first = begun(), second = begun();
        const auto encoder = first->renderCommandEncoderWithDescriptor(pass.get(), begins);
        // Asks to store the attachment that has no memory. This is accepted as long as the pass
        // stays whole, and the uninterrupted round expects no report from the commit.
        encoder->setColorStoreAction(TLQStoreActionStore, 1);
        encoder->endEncoding();
        if (interrupted) first->computeCommandEncoder()->endEncoding();
        encode(*second, ends, 2);
        // Made just before the commit, so that only reports of the commit are counted.
        const TLQReportCollector found;
        commit({first, second});
        EXPECT_EQ(found.reports().size(), interrupted ? 1u : 0u);
        // When interrupted, the whole commit is refused: both command buffers carry an error, and
        // neither the first part nor the second runs.
        EXPECT_EQ(first->error() && second->error(), interrupted);
        EXPECT_EQ(first->status() == TLQCommandBufferStatusEncoding, interrupted);
    }
}

}  // namespace
}  // namespace Zarn
