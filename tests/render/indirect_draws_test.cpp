/// Draws of indirect command buffers: random passes run ranges of them among other draws. Programs
/// see the same when the same draws are made directly, and leave the same in the attachment. `SEED`
/// and `ROUNDS` in the environment ask for others.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <future>
#include <random>
#include <regex>

#include "driver/hardware/indirect_draws.h"
#include "driver/indirect/command_buffer.h"
#include "driver/render/render_encoder.h"
#include "driver/render/render_encoder_next.h"
#include "driver/render/render_state.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/indirect.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/indirect_draws.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/read.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"
#include "platform/tellan/driver_programs.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/commit_and_wait.h"
#include "tests/support/full_blocks.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

using platform::gpu::Launch;

// ---- What programs see

using Sight = std::vector<std::uint32_t>;
// The programs that watch append a row here, and tests compare the rows. They do so without a
// lock, so AreSharedByQueues, which draws from two threads, uses countDraw, which leaves this list
// alone.
std::vector<Sight> seen;  // the closures outlive the test

constexpr std::uint32_t firstVertex = 44, baseInstance = 45;  // the driver's buffers
constexpr std::uint32_t buffers = 3;                          // of each stage
// These are the numbers under which a program declares its values. `launch.value` counts places in
// that declaration instead: with `{blendColor, 0, 4}` places 0 to 3 are the four components, so
// `value(3)` is alpha.
constexpr std::uint8_t blendColor = 27, viewCount = 84;

// A row holds what indirect and direct draws could differ in: the pipeline's number, the first
// word behind each buffer, first vertex and base instance, the launch's grid and the view count.
// The numbers buffer holds i at word i, so a buffer bound at byte 4 × n shows n.
void seeVertices(Launch& launch, std::uint32_t program) {
    const auto value = [&](std::uint32_t slot) {
        return launch.buffer<const std::uint32_t>(slot)[0];
    };
    seen.push_back({program, value(0), value(1), value(2), value(firstVertex), value(baseInstance),
                    std::uint32_t(launch.grid.width), std::uint32_t(launch.grid.height),
                    launch.value(0)});
}

/// Only the right order of draws leaves the right number in the attachment.
void seePixels(Launch& launch, std::uint32_t program) {
    const auto value = [&](std::uint32_t slot) {
        return launch.buffer<const std::uint32_t>(slot)[0];
    };
    seen.push_back({program, value(0), value(1), value(2), launch.value(0), launch.value(3)});
    auto* const texel = launch.tiles->at(0, 0);
    std::uint32_t sum;
    std::memcpy(&sum, texel, sizeof sum);
    // The factor 3 makes the order count. Starting from 0, draws with 1 and then 5 leave 1 × 3 + 5
    // = 8, the other way round 5 × 3 + 1 = 16. Long passes may wrap around, which unsigned numbers
    // do alike however the draws were made.
    sum = 3 * sum + value(1);
    std::memcpy(texel, &sum, sizeof sum);
}

void countDraw(Launch& launch) {
    auto* const texel = launch.tiles->at(0, 0);
    const auto count = platform::gpu::read<std::uint32_t>(texel) + 1;
    std::memcpy(texel, &count, sizeof count);
}

// ---- What passes do

struct Bindings {
    // Indices of words in the numbers buffer, not byte offsets: whoever binds them multiplies by
    // 4. `{{}, {0, 5, 0}}` leaves the vertex slots at 0 and gives fragment slot 1, the one that
    // seePixels adds, the number 5.
    std::array<std::uint32_t, buffers> vertex{}, fragment{};
};
struct Draw {
    bool isThere = false, isIndexed = false;
    std::uint32_t pipeline = 0, count = 0, instances = 0, firstVertex = 0, baseInstance = 0;
    Bindings bindings;  ///< numbers that the buffers show
    std::uint64_t type = TLQPrimitiveTypeTriangle;
};
// `draws` mirrors on the CPU what the buffer holds, index by index, so that the same range can be
// drawn directly. It is right as long as commands are written through IndirectDraws::encode; tests
// that write to `buffer` themselves do not use it.
struct Commands {
    Ref<GantrelTellanIndirectCommandBuffer> buffer;
    bool inheritsPipeline, inheritsBuffers;
    std::vector<Draw> draws;
};

/// An encoder of either version of the API.
struct Pass {
    // Calls that both versions share go through `encoder`; the closures cover those whose
    // arguments differ, such as buffers against addresses. They hold references to locals of run
    // or runNext, so a Pass is of use only inside the function given to these.
    GantrelTellanRenderCommands& encoder;
    DataBufferAllocator& memory;
    std::function<void(const Bindings&)> bind;
    std::function<void(const Draw&)> drawIndexed;
    std::function<void(const Commands&, TLQRange, std::uint64_t offset)> executeFromMemory;
    std::function<void(bool split)> wait;
};

// A test describes its pass once, as a function of Pass, and gives it to run and runNext. Both
// open the same render pass, which clears its attachment to 0, and answer with the corner pixel,
// while the programs note in `seen` what they were given.
class IndirectDraws : public PipelineTest {
protected:
    IndirectDraws() {
        auto* const content = static_cast<std::uint32_t*>(numbers->contents());
        // 1024 words fill the 4096 bytes. As word i holds i, the same buffer serves for the
        // bindings, whose numbers stay below 1000, and as an index buffer in which index i names
        // vertex i.
        for (std::uint32_t i = 0; i < 1024; ++i) content[i] = i;
        auto& attachment = pass->colorAttachments[0];
        const auto image = platform::make<TLQTextureDescriptor>();
        image->pixelFormat = TLQPixelFormatR32UI;
        image->width = image->height = 40;
        image->usage = TLQTextureUsageRenderTarget;
        attachment.texture = target = device->newTextureWithDescriptor(image.get());
        attachment.loadAction = TLQLoadActionClear;
        attachment.storeAction = TLQStoreActionStore;
        attachment.clearColor = {0, 0, 0, 0};
        for (std::uint32_t i = 0; i < 3; ++i) pipelines.push_back(pipeline(i));

        const auto table = platform::make<TLQ4ArgumentTableDescriptor>();
        table->maxBufferBindCount = buffers;
        vertexTable = device->newArgumentTableWithDescriptor(table.get());
        fragmentTable = device->newArgumentTableWithDescriptor(table.get());
        // The newer API is given bare addresses, which do not say what buffers have to be
        // reachable. Both go into a residency set of the queue once, where run calls useResource.
        const auto resident = device->newResidencySetWithDescriptor(nullptr);
        resident->addAllocation(numbers.get());
        resident->addAllocation(ranges.get());
        resident->commit();
        next->addResidencySet(resident.get());
    }
    // Number n gives vertex rows the program number n and pixel rows 10 + n, so a row tells stage
    // and pipeline apart. The closures capture the number by value, since they outlive the call.
    Ref<_TLQRenderPipelineState> pipeline(std::uint32_t number) {
        const auto name = std::to_string(number);
        const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
        shapes->supportIndirectCommandBuffers = true;
        shapes->colorAttachments[0].pixelFormat = TLQPixelFormatR32UI;
        shapes->vertexFunction =
            function({.name = "see vertices " + name,
                      .buffers = {0, 1, 2, firstVertex, baseInstance},
                      .values = {{viewCount}},
                      .runs = [=](Launch& launch) { seeVertices(launch, number); }},
                     TLQFunctionTypeVertex);
        shapes->fragmentFunction =
            function({.name = "see pixels " + name,
                      .buffers = {0, 1, 2},
                      .values = {{blendColor, 0, 4}},
                      .writesColor = true,
                      .runs = [=](Launch& launch) { seePixels(launch, 10 + number); }},
                     TLQFunctionTypeFragment);
        auto made = device->newRenderPipelineStateWithDescriptor(shapes.get(), &error);
        EXPECT_TRUE(made) << failure();
        return made;
    }
    Commands newCommands(bool inheritsPipeline, bool inheritsBuffers, std::uint64_t count) {
        const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
        descriptor->commandTypes = TLQIndirectCommandTypeDraw | TLQIndirectCommandTypeDrawIndexed;
        descriptor->inheritPipelineState = inheritsPipeline;
        descriptor->inheritBuffers = inheritsBuffers;
        descriptor->maxVertexBufferBindCount = descriptor->maxFragmentBufferBindCount = buffers;
        return {device->newIndirectCommandBufferWithDescriptor(descriptor.get(), count, 0),
                inheritsPipeline, inheritsBuffers, std::vector<Draw>(count)};
    }
    void encode(Commands& commands, std::uint64_t index, const Draw& draw);

    bool isShared = false;  ///< the pass, with an idle encoder: the GPU gets one record of both
    /// Both versions of the API; answers what is in the attachment.
    std::uint32_t run(const std::function<void(Pass&)>& encode);
    std::uint32_t runNext(const std::function<void(Pass&)>& encode);
    std::uint32_t content() const {
        std::uint32_t texel;
        target->getBytes(&texel, 4, 0, {{}, {1, 1, 1}}, 0, 0);
        return texel;
    }
    void writeRange(TLQRange range, std::uint64_t offset) {
        const TLQIndirectCommandBufferExecutionRange words{std::uint32_t(range.location),
                                                           std::uint32_t(range.length)};
        std::memcpy(static_cast<std::uint8_t*>(ranges->contents()) + offset, &words, sizeof words);
    }

    const Ref<GantrelTellanBuffer> numbers = device->newBufferWithLength(4096, 0),
                                   ranges = device->newBufferWithLength(4096, 0);
    const Ref<TLQRenderPassDescriptor> pass = platform::make<TLQRenderPassDescriptor>();
    Ref<GantrelTellanTexture> target;
    std::vector<Ref<_TLQRenderPipelineState>> pipelines;
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    Ref<GantrelTellanCommandBuffer> last;  ///< that ran
    const Ref<GantrelTellan4CommandQueue> next = device->newTLQ4CommandQueue();
    Ref<_TLQ4ArgumentTable> vertexTable, fragmentTable;
};

// Writes command and mirror together. What the command buffer inherits is not set on the command,
// because it comes from the encoder at execution.
void IndirectDraws::encode(Commands& commands, std::uint64_t index, const Draw& draw) {
    commands.draws[index] = draw;
    const auto command = commands.buffer->indirectRenderCommandAtIndex(index);
    // An absent command still gets something to skip where that is possible: a draw without a
    // pipeline. If the pipeline is inherited, the same draw would run with that of the encoder, so
    // there the reset has to do.
    if (!draw.isThere) {
        command->reset();
        // Without a pipeline it stays at that.
        if (!commands.inheritsPipeline) {
            command->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1, 0);
        }
        return;
    }
    if (!commands.inheritsPipeline) {
        command->setRenderPipelineState(pipelines[draw.pipeline].get());
    }
    for (std::uint32_t slot = 0; slot < buffers && !commands.inheritsBuffers; ++slot) {
        command->setVertexBuffer(numbers.get(), 4 * draw.bindings.vertex[slot], slot);
        command->setFragmentBuffer(numbers.get(), 4 * draw.bindings.fragment[slot], slot);
    }
    if (draw.isIndexed) {
        command->drawIndexedPrimitives(draw.type, draw.count, TLQIndexTypeUInt32, numbers.get(), 0,
                                       draw.instances, draw.firstVertex, draw.baseInstance);
    } else {
        command->drawPrimitives(draw.type, draw.firstVertex, draw.count, draw.instances,
                                draw.baseInstance);
    }
}

// With isShared the pass is opened through a parallel encoder, and a second encoder that draws
// nothing is ended before the one in use. The result has to be the same, so tests need not know of
// it. `last` keeps the command buffer for a look at what was submitted.
std::uint32_t IndirectDraws::run(const std::function<void(Pass&)>& encode) {
    last = queue->commandBuffer();
    const auto parallel =
        isShared ? last->parallelRenderCommandEncoderWithDescriptor(pass.get()) : nullptr;
    const auto idle = parallel ? parallel->renderCommandEncoder() : nullptr;
    const auto encoder = parallel ? parallel->renderCommandEncoder()
                                  : last->renderCommandEncoderWithDescriptor(pass.get());
    encoder->useResource(numbers.get(), TLQResourceUsageRead);
    Pass open{
        *encoder,
        platform::cast<ZarnFenworFamilyRenderContext>(encoder)->impl().common.buffers,
        [&](const Bindings& bindings) {
            for (std::uint32_t slot = 0; slot < buffers; ++slot) {
                encoder->setVertexBuffer(numbers.get(), 4 * bindings.vertex[slot], slot);
                encoder->setFragmentBuffer(numbers.get(), 4 * bindings.fragment[slot], slot);
            }
        },
        [&](const Draw& draw) {
            encoder->drawIndexedPrimitives(draw.type, draw.count, TLQIndexTypeUInt32, numbers.get(),
                                           0, draw.instances, draw.firstVertex, draw.baseInstance);
        },
        [&](const Commands& commands, TLQRange range, std::uint64_t offset) {
            writeRange(range, offset);
            encoder->executeCommandsInBuffer(commands.buffer.get(), ranges.get(), offset);
        },
        [&](bool split) {
            split
                ? encoder->insertSplit()
                : encoder->memoryBarrierWithScope(1, TLQRenderStagesVertex, TLQRenderStagesVertex);
        }};
    encode(open);
    if (idle) idle->endEncoding();
    encoder->endEncoding();
    if (parallel) parallel->endEncoding();
    last->commit();
    last->waitUntilCompleted();
    EXPECT_FALSE(last->error()) << last->error()->description;
    return content();
}

std::uint32_t IndirectDraws::runNext(const std::function<void(Pass&)>& encode) {
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
    // The tables are set once, before anything is bound. `bind` changes their addresses between
    // draws, so a draw must use what the tables hold when it is encoded, not what they hold at the
    // end.
    encoder->setArgumentTable(vertexTable.get(), TLQRenderStagesVertex);
    encoder->setArgumentTable(fragmentTable.get(), TLQRenderStagesFragment);
    Pass open{
        *encoder,
        platform::cast<ZarnFenworFamilyRenderContext_tlqnext>(encoder)->impl().common.buffers,
        [&](const Bindings& bindings) {
            for (std::uint32_t slot = 0; slot < buffers; ++slot) {
                vertexTable->setAddress(numbers->gpuAddress() + 4 * bindings.vertex[slot], slot);
                fragmentTable->setAddress(numbers->gpuAddress() + 4 * bindings.fragment[slot],
                                          slot);
            }
        },
        [&](const Draw& draw) {
            encoder->drawIndexedPrimitives(draw.type, draw.count, TLQIndexTypeUInt32,
                                           numbers->gpuAddress(), numbers->length(), draw.instances,
                                           draw.firstVertex, draw.baseInstance);
        },
        [&](const Commands& buffer, TLQRange range, std::uint64_t offset) {
            writeRange(range, offset);
            encoder->executeCommandsInBuffer(buffer.buffer.get(), ranges->gpuAddress() + offset);
        },
        [&](bool) {
            encoder->barrierAfterEncoderStages(TLQRenderStagesVertex, TLQRenderStagesVertex, 0);
        }};
    encode(open);
    encoder->endEncoding();
    commands->endCommandBuffer();
    EXPECT_TRUE(commitAndWait(*device, *next, *commands));
    EXPECT_FALSE(commands->error()) << commands->error()->description;
    return content();
}

// ---- Ranges

TEST_F(IndirectDraws, RunInOrder) {
    // Command i draws 3 × i vertices and adds i to the sum, so both the vertex counts and the
    // attachment say which commands ran. Command 5 is absent.
    auto commands = newCommands(false, false, 10);
    for (std::uint32_t i = 0; i < 10; ++i) {
        encode(commands, i,
               {.isThere = i != 5,
                .pipeline = i % 3,
                .count = 3 * i,
                .instances = 1,
                .bindings = {{}, {0, i, 0}}});
    }
    const auto encode = [&](Pass& pass) {
        // The first range covers commands 3 to 6, of which 5 is skipped. {8, 100} reaches past the
        // end and is cut to 8 and 9. The last starts past the end, and its start plus length
        // overflows 64 bits; it must run nothing.
        pass.encoder.executeCommandsInBuffer(commands.buffer.get(), {3, 4});
        pass.encoder.executeCommandsInBuffer(commands.buffer.get(), {8, 100});
        pass.encoder.executeCommandsInBuffer(commands.buffer.get(), {~0ull, ~0ull});
    };
    // By steps: 3, then 3 × 3 + 4 = 13, 13 × 3 + 6 = 45, 45 × 3 + 8 = 143 and 143 × 3 + 9 = 438.
    // The factor 9 covers the two draws of the second range at once.
    constexpr std::uint32_t expected = ((3 * 3 + 4) * 3 + 6) * 9 + 8 * 3 + 9;
    EXPECT_EQ(run(encode), expected);

    // What the GPU came by.
    auto submission = last->commandBufferStorage()->submission({});
    const auto text = platform::gpu::walk(submission, true).text;
    const std::regex draws("DrawWord.*  (\\d+) x 1");
    std::string counts;
    for (std::sregex_iterator draw(text.begin(), text.end(), draws), end; draw != end; ++draw) {
        counts += (*draw)[1].str() + " ";
    }
    // 4 and 2 are the lengths of the first two ranges after cutting: one draw for each prepares
    // its commands, with a vertex for each command. They stand before the draws of commands 3, 4,
    // 6, 8 and 9, whose counts are 3 × their index. The third range leaves no draw.
    EXPECT_EQ(counts, "4 2 9 12 18 24 27 ");
    EXPECT_EQ(runNext(encode), expected);
}

/// The record that encoders share knows all memory of the draws that prepare their commands, also
/// when only the end of these needs more.
TEST_F(IndirectDraws, ArePreparedForSharedRecords) {
    auto commands = newCommands(false, false, 1);
    encode(commands, 0, {.isThere = true, .count = 3, .instances = 1, .bindings = {{}, {0, 1, 0}}});
    const auto buffer = queue->commandBuffer();
    const auto parallel = buffer->parallelRenderCommandEncoderWithDescriptor(pass.get());
    for (int i = 0; i < 2; ++i) {
        const auto encoder =
            platform::cast<ZarnFenworFamilyRenderContext>(parallel->renderCommandEncoder());
        encoder->useResource(numbers.get(), TLQResourceUsageRead);
        encoder->executeCommandsInBuffer(commands.buffer.get(), {0, 1});
        auto& memory = encoder->impl().common.buffers;
        // The jumps lead just behind themselves, which changes nothing for the GPU but uses up the
        // block. The loop ends when a barrier and a jump no longer fit together, so that what
        // endEncoding adds to the patch stream meets a block that is all but full.
        while (memory.room(poolRenderPatchStream) >= sizeof(RenderBarrier) + sizeof(RenderJump)) {
            const auto here = memory.reserveStream(poolRenderPatchStream, sizeof(RenderJump)).gpu;
            memory.writeStream(poolRenderPatchStream, RenderJump::to(here + sizeof(RenderJump)));
        }
        encoder->endEncoding();
    }
    parallel->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error()) << buffer->error()->description;
    // One segment shows that both encoders ended up in one record. Each executes the command with
    // number 1: 0 × 3 + 1 = 1, then 1 × 3 + 1 = 4.
    EXPECT_EQ(buffer->commandBufferStorage()->segments.size(), 1u);
    EXPECT_EQ(content(), 4u);
}

/// Where they inherit a pipeline, programs of their own run before it. Draws know nothing of that.
TEST_F(IndirectDraws, TakeTurnsWithDraws) {
    // The commands inherit the pipeline and bring buffers of their own, with 1 and 2 in the slot
    // that is added; the direct draws use 5.
    std::array all{newCommands(true, false, 1), newCommands(true, false, 1)};
    for (std::uint32_t i = 0; i < all.size(); ++i) {
        encode(all[i], 0,
               {.isThere = true, .count = 3, .instances = 1, .bindings = {{}, {0, 1 + i, 0}}});
    }
    const auto take = [&](Pass& pass) {
        pass.encoder.setRenderPipelineState(pipelines[0].get());
        pass.bind({{}, {0, 5, 0}});
        for (const auto& commands : all) {
            pass.encoder.executeCommandsInBuffer(commands.buffer.get(), {0, 1});
            pass.encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1, 0);
        }
    };
    // 1, then 1 × 3 + 5 = 8, 8 × 3 + 2 = 26 and 26 × 3 + 5 = 83. The 5 after either execution
    // shows that pipeline and bindings of the encoder are in force again without being set anew.
    constexpr std::uint32_t expected = ((1 * 3 + 5) * 3 + 2) * 3 + 5;
    EXPECT_EQ(run(take), expected);
    EXPECT_EQ(runNext(take), expected);
}

/// Only their programs say so, which nobody knows beforehand.
TEST_F(IndirectDraws, WriteToBuffersOfTheirEncoder) {
    // The program writes 7 to one word of buffer 0, and nothing in its description says that it
    // writes.
    const auto leave = [](std::uint32_t place) {
        return platform::FunctionDescription{
            .name = "leave " + std::to_string(place), .buffers = {0}, .runs = [=](Launch& launch) {
                launch.buffer<std::uint32_t>(0)[place] = 7;
            }};
    };
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->supportIndirectCommandBuffers = true;
    shapes->colorAttachments[0].pixelFormat = TLQPixelFormatR32UI;
    shapes->vertexFunction = function(leave(0), TLQFunctionTypeVertex);
    shapes->fragmentFunction = function(leave(1), TLQFunctionTypeFragment);
    // Replaces the fixture's pipelines, so that index 0, the default of Draw, means this one when
    // encode sets it.
    pipelines = {device->newRenderPipelineStateWithDescriptor(shapes.get(), &error)};
    ASSERT_TRUE(pipelines[0]) << failure();
    auto commands = newCommands(false, true, 1);
    encode(commands, 0, {.isThere = true, .count = 3, .instances = 1, .bindings = {}});

    constexpr std::uint64_t ownMemory = 1 << 16;  // smaller buffers share theirs
    const auto left = device->newBufferWithLength(ownMemory, 0);
    const auto buffer = queue->commandBuffer();
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setVertexBuffer(left.get(), 0, 0);
    encoder->setFragmentBuffer(left.get(), 0, 0);
    encoder->executeCommandsInBuffer(commands.buffer.get(), {0, 1});
    encoder->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error()) << buffer->error()->description;
    const auto* const numbers = static_cast<const std::uint32_t*>(left->contents());
    EXPECT_EQ(numbers[0], 7u);
    EXPECT_EQ(numbers[1], 7u);
}

/// The GPU writes into commands to prepare a range of them. Nobody else knows of that, not even who
/// says that he orders them himself.
TEST_F(IndirectDraws, AreSharedByQueues) {
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->supportIndirectCommandBuffers = true;
    shapes->colorAttachments[0].pixelFormat = TLQPixelFormatR32UI;
    shapes->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    shapes->fragmentFunction = function({.name = "count", .writesColor = true, .runs = countDraw},
                                        TLQFunctionTypeFragment);
    const auto counts = device->newRenderPipelineStateWithDescriptor(shapes.get(), &error);
    ASSERT_TRUE(counts) << failure();
    const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
    descriptor->commandTypes = TLQIndirectCommandTypeDraw;
    constexpr std::uint32_t passes = 300;
    for (const std::uint64_t options : {0ul, TLQResourceOptionsHazardTrackingModeUntracked + 0ul}) {
        // The ranges {0, 60} and {20, 70} overlap in commands 20 to 59, which both queues
        // therefore prepare, possibly at the same moment.
        const auto commands =
            device->newIndirectCommandBufferWithDescriptor(descriptor.get(), 100, options);
        for (std::uint64_t i = 0; i < commands->size(); ++i) {
            const auto command = commands->indirectRenderCommandAtIndex(i);
            command->setRenderPipelineState(counts.get());
            command->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1, 0);
        }
        // Queue, texture and pass belong to the call, because two calls run at once on different
        // threads. What they share is the indirect command buffer and its pipeline, which is what
        // the test is about.
        const auto draw = [&](TLQRange range) {
            const auto own = device->newCommandQueue();
            const auto image = platform::make<TLQTextureDescriptor>();
            image->pixelFormat = TLQPixelFormatR32UI;
            image->width = image->height = 64;
            image->usage = TLQTextureUsageRenderTarget;
            const auto ownPass = pass->copy();
            auto& attachment = ownPass->colorAttachments[0];
            attachment.texture = device->newTextureWithDescriptor(image.get());
            Ref<GantrelTellanCommandBuffer> buffer;
            for (std::uint32_t i = 0; i < passes; ++i) {
                buffer = own->commandBuffer();
                const auto encoder = buffer->renderCommandEncoderWithDescriptor(ownPass.get());
                encoder->executeCommandsInBuffer(commands.get(), range);
                encoder->endEncoding();
                buffer->commit();
                // The first pass clears the attachment, the later ones add to it: 300 passes of 70
                // commands leave 21000.
                attachment.loadAction = TLQLoadActionLoad;
            }
            // Only the last buffer is waited for, as a queue runs its buffers in the order of
            // their commits.
            buffer->waitUntilCompleted();
            std::uint32_t drawn;
            attachment.texture->getBytes(&drawn, 4, 0, {{}, {1, 1, 1}}, 0, 0);
            return drawn;
        };
        auto other = std::async(std::launch::async, draw, TLQRange{0, 60});
        EXPECT_EQ(draw({20, 70}), 70 * passes) << options;
        EXPECT_EQ(other.get(), 60 * passes) << options;
    }
}

/// Without one, the GPU would draw with the programs of the command before.
TEST_F(IndirectDraws, WaitForTheirPipeline) {
    const auto plain = platform::make<TLQRenderPipelineDescriptor>();
    plain->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    const auto unsupported = device->newRenderPipelineStateWithDescriptor(plain.get(), &error);
    const auto commands = newCommands(false, false, 3).buffer;
    const auto second = commands->indirectRenderCommandAtIndex(1);
    for (std::uint32_t i = 0; i < 3; ++i) {
        const auto command = commands->indirectRenderCommandAtIndex(i);
        // Command 1 gets its buffers and its draw but no pipeline, which comes later.
        if (i != 1) command->setRenderPipelineState(pipelines[i].get());
        for (std::uint32_t slot = 0; slot < buffers; ++slot) {
            command->setVertexBuffer(numbers.get(), 0, slot);
            command->setFragmentBuffer(numbers.get(), 0, slot);
        }
        command->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1, 0);
    }
    const auto programs = [&](bool isNext) {
        seen.clear();
        const auto execute = [&](Pass& pass) {
            pass.encoder.executeCommandsInBuffer(commands.get(), {0, 3});
        };
        isNext ? runNext(execute) : run(execute);
        Sight programs;
        for (const auto& sight : seen) programs.push_back(sight[0]);
        return programs;
    };
    const TLQReportCollector reports;
    const Sight others{0, 2, 10, 12}, all{0, 1, 2, 10, 11, 12};  // vertices, then pixels
    for (const bool isNext : {false, true}) {
        EXPECT_EQ(programs(isNext), others);
        second->setRenderPipelineState(pipelines[1].get());
        EXPECT_EQ(programs(isNext), all);
        // An unsupported pipeline has to take the former one away: the next round and the check
        // after the loop expect command 1 to be skipped again. Each of the two rounds does this
        // once, which makes the two reports expected at the end.
        second->setRenderPipelineState(unsupported.get());
    }
    EXPECT_EQ(programs(false), others);
    EXPECT_EQ(reports.reports().size(), 2u);
}

// ---- What the program that prepares them is told

RenderState::AttachmentMap toldAttachments;

/// Devices compile the program when they are made.
struct WatchedPreparation {
    // Describes the preparing program anew: it notes the attachment map that it is told and then
    // calls prepareIndirectDraws, without which the commands would be left unprepared.
    WatchedPreparation() {
        platform::describeDriverProgram(
            _CorvicStreamToken::renderPatch, std::nullopt,
            {.name = "prepare draws",
             .type = TLQFunctionTypeVertex,
             .buffers = {0, 1},
             .runs = [](Launch& launch) {
                 toldAttachments = launch.buffer<const IndirectDrawExecution>(1)[0].attachments;
                 platform::gpu::prepareIndirectDraws(launch);
             }});
    }
};
// The order of the bases matters: they are constructed from left to right, so the description is
// in place before the fixture makes its device.
struct WatchedIndirectDraws : WatchedPreparation, IndirectDraws {};

/// A map that the pass's pipeline brings along is only for those that inherit it.
TEST_F(WatchedIndirectDraws, FollowTheMapOfTheirEncoder) {
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->supportIndirectCommandBuffers = true;
    shapes->colorAttachments[0].pixelFormat = TLQPixelFormatR32UI;
    shapes->colorAttachmentMappingState = TLQColorAttachmentMappingStateMapped;
    shapes->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    shapes->fragmentFunction =
        function({.name = "shade", .writesColor = true}, TLQFunctionTypeFragment);
    const auto mapped = device->newRenderPipelineStateWithDescriptor(shapes.get(), &error);
    ASSERT_TRUE(mapped) << failure();
    const auto map = platform::make<TLQColorAttachmentMap>();
    map->setPhysicalIndex(1, 0);  // which the pass does not have
    for (const bool inherits : {false, true}) {
        const auto commands = newCommands(inherits, false, 1).buffer;
        const auto execute = [&](Pass& pass) {
            pass.encoder.setColorAttachmentMap(map.get());
            pass.encoder.setRenderPipelineState(mapped.get());
            pass.encoder.executeCommandsInBuffer(commands.get(), {0, 1});
        };
        for (const bool isNext : {false, true}) {
            // 7 is neither of the two expected values, so a run in which the program is not called
            // at all fails too.
            toldAttachments.fill(7);
            isNext ? runNext(execute) : run(execute);
            EXPECT_EQ(toldAttachments[0], inherits ? 0 : 0xFF);
        }
    }
}

/// What cannot run is an error, unless there is nothing to run.
TEST_F(IndirectDraws, RefuseWhatTheyCannotInherit) {
    const auto plain = platform::make<TLQRenderPipelineDescriptor>();
    plain->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    const auto unsupported = device->newRenderPipelineStateWithDescriptor(plain.get(), &error);
    const auto make = [&](std::uint64_t types, bool inherits, std::uint64_t options = 0) {
        const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
        descriptor->commandTypes = types;
        descriptor->inheritPipelineState = inherits;
        return device->newIndirectCommandBufferWithDescriptor(descriptor.get(), 4, options);
    };
    // Of its four commands, the range {4, 1} starts just past the last, so nothing would run and
    // the missing pipeline is no error. {0, 1} reaches a command that has to inherit one, and
    // fails without it.
    const auto draws = make(TLQIndirectCommandTypeDraw, true);
    const struct {
        const char* what;
        Ref<GantrelTellanIndirectCommandBuffer> commands;
        Ref<_TLQRenderPipelineState> pipeline;
        TLQRange range;
        bool fails;
    } cases[] = {
        {"no buffer", nullptr, pipelines[0], {0, 1}, true},
        {"dispatches", make(TLQIndirectCommandTypeDispatchThreads, false), nullptr, {0, 1}, true},
        {"meshes", make(TLQIndirectCommandTypeDrawMeshThreads, false), nullptr, {0, 1}, true},
        {"no pipeline", draws, nullptr, {0, 1}, true},
        {"a pipeline without support", draws, unsupported, {0, 1}, true},
        {"an empty range", draws, nullptr, {4, 1}, false},
        {"commands that only lie there",
         make(TLQIndirectCommandTypeDraw, false, TLQResourceOptionsNotExecutable),
         nullptr,
         {0, 1},
         false},
        {"empty commands", make(TLQIndirectCommandTypeDraw, false), nullptr, {0, 4}, false},
    };
    for (const auto& [what, commands, pipeline, range, fails] : cases) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(pipeline.get());
        encoder->executeCommandsInBuffer(commands.get(), range);
        encoder->endEncoding();
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_EQ(bool(buffer->error()), fails) << what;
    }
}

// ---- Random passes

struct Step {
    // `end` is the number of kinds, not a kind to play: anySteps draws below it. A new kind goes
    // before it and needs a case in play.
    enum Kind {
        bindPipeline,
        bindBuffers,
        color,
        views,
        draw,
        execute,
        executeFromMemory,
        wait,
        split,
        end
    };
    Kind kind;
    // Other kinds borrow its numbers: `color` takes count and instances as red and alpha, `views`
    // takes instances as the amplification count.
    Draw what;  ///< to draw, or to bind
    std::size_t commands = 0;
    TLQRange range = {};
};

class RandomIndirectDraws : public IndirectDraws {
protected:
    // Takes the remainder instead of a standard distribution, whose results may differ between
    // libraries; mt19937 itself is fixed by the standard, so a seed gives the same numbers with
    // each of them. `end` must not be 0.
    std::uint32_t below(std::uint32_t end) { return std::uint32_t(random() % end); }
    Bindings anyBindings() {
        Bindings bindings;
        for (auto* const stage : {&bindings.vertex, &bindings.fragment}) {
            for (auto& number : *stage) number = below(1000);
        }
        return bindings;
    }
    Draw anyDraw() {
        // Braces evaluate their elements from left to right, so the numbers go to the same fields
        // each time; the arguments of a function call have no such order. About one draw in eight
        // is absent; counts run from 1 to 9 and instances from 1 to 3.
        return {below(8) != 0, below(2) == 0, below(3),      1 + below(9), 1 + below(3),
                below(5),      below(5),      anyBindings(), below(5)};
    }
    std::vector<Step> anySteps() {
        // A pass without a pipeline runs only commands that bring one along.
        std::vector<Step> steps{{Step::bindPipeline, anyDraw()}, {Step::bindBuffers, anyDraw()}};
        for (auto count = 1 + below(15); count != 0; --count) {
            // Ranges start at 0 to 11 and are 0 to 11 long, while the buffers have 10 commands:
            // empty ranges, ranges past the end and ones that have to be cut can all occur.
            steps.push_back({Step::Kind(below(Step::end)),
                             anyDraw(),
                             below(std::uint32_t(all.size())),
                             {below(12), below(12)}});
        }
        return steps;
    }
    void play(Pass& pass, const std::vector<Step>& steps, bool directly);
    void drawDirectly(Pass& pass, const Draw& draw);

    std::mt19937 random;
    std::vector<Commands> all;
};

void RandomIndirectDraws::drawDirectly(Pass& pass, const Draw& draw) {
    if (!draw.isThere) return;
    if (draw.isIndexed) return pass.drawIndexed(draw);
    pass.encoder.drawPrimitives(draw.type, draw.firstVertex, draw.count, draw.instances,
                                draw.baseInstance);
}

// Plays the same steps in two ways. With `directly`, an execution is spelled out as single draws
// from the mirror; otherwise the command buffer does it. `pipeline` and `bindings` remember what
// the pass has set, which the single draws overwrite.
void RandomIndirectDraws::play(Pass& pass, const std::vector<Step>& steps, bool directly) {
    std::uint32_t pipeline = 0;
    Bindings bindings;
    std::uint64_t offset = 0;
    for (const auto& [kind, what, number, range] : steps) {
        const auto& commands = all[number];
        // This is given the same generator as the choice of steps. The steps must therefore be
        // chosen before playing, and play itself must take no decision from `random`, or the two
        // ways would not get the same draws.
        fillBlocks(pass.memory, random);
        switch (kind) {
            case Step::bindPipeline:
                pipeline = what.pipeline;
                pass.encoder.setRenderPipelineState(pipelines[pipeline].get());
                break;
            case Step::bindBuffers:
                bindings = what.bindings;
                pass.bind(bindings);
                break;
            case Step::color:
                pass.encoder.setBlendColorRed(float(what.count), 0, 0, float(what.instances));
                break;
            case Step::views:
                pass.encoder.setVertexAmplificationCount(what.instances, nullptr);
                break;
            case Step::draw:
                drawDirectly(pass, what);
                break;
            case Step::wait:
            case Step::split:
                pass.wait(kind == Step::split);
                break;
            case Step::execute:
            case Step::executeFromMemory:
                if (!directly) {
                    // The GPU reads the ranges after the whole pass has been encoded, so each
                    // execution from memory gets 8 bytes of its own; at one shared offset, all
                    // would see the range written last. The first lies at offset 8.
                    kind == Step::execute
                        ? pass.encoder.executeCommandsInBuffer(commands.buffer.get(), range)
                        : pass.executeFromMemory(commands, range, offset += 8);
                    break;
                }
                // A start past the end runs nothing. The length is compared with the distance from
                // the start, so location + length is not computed and cannot overflow. With {7, 5}
                // commands 7, 8 and 9 are drawn.
                for (auto i = range.location; i < commands.draws.size(); ++i) {
                    if (i - range.location >= range.length) break;
                    const auto& draw = commands.draws[i];
                    if (!commands.inheritsPipeline) {
                        pass.encoder.setRenderPipelineState(pipelines[draw.pipeline].get());
                    }
                    if (!commands.inheritsBuffers) pass.bind(draw.bindings);
                    drawDirectly(pass, draw);
                }
                // Indirect commands leave the encoder's state as it was, so what the single draws
                // have changed is put back for the steps that follow.
                pass.encoder.setRenderPipelineState(pipelines[pipeline].get());
                pass.bind(bindings);
                break;
            case Step::end:
                break;
        }
    }
}

TEST_F(RandomIndirectDraws, AreLikeOthers) {
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 150);
    random.seed(seed);
    // Bit 0 stands for an inherited pipeline, bit 1 for inherited buffers. Bit 2 changes neither,
    // so there are two buffers of each of the four combinations.
    for (int kind = 0; kind < 8; ++kind) all.push_back(newCommands(kind & 1, kind & 2, 10));
    for (std::uint64_t round = 0; round < rounds && !HasFailure(); ++round) {
        SCOPED_TRACE("round " + std::to_string(round) + " of seed " + std::to_string(seed));
        for (auto& commands : all) {
            for (std::uint64_t i = 0; i < commands.draws.size(); ++i) {
                // The first round fills all commands; later ones encode about a third anew, so
                // that commands written over and commands kept from earlier rounds both take part.
                if (round == 0 || below(3) == 0) encode(commands, i, anyDraw());
            }
        }
        const auto steps = anySteps();
        isShared = below(2);
        const auto played = [&](bool isNext, bool directly) {
            seen.clear();
            const auto encode = [&](Pass& pass) { play(pass, steps, directly); };
            const auto content = isNext ? runNext(encode) : run(encode);
            return std::pair(seen, content);
        };
        for (const bool isNext : {false, true}) {
            // The two ways are compared within one version of the API, not across the two. The
            // rows must agree in content and order, and so must the final pixel.
            const auto expected = played(isNext, true);
            EXPECT_EQ(played(isNext, false), expected) << isNext;
        }
    }
}

}  // namespace
}  // namespace Zarn
