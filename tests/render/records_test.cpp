/// What passes say in their records: every field that is not 0.
#include "tests/support/record_text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <sstream>

#include "driver/hardware/depth_stencil_buffer_words.h"
#include "driver/hardware/driver_slots.h"
#include "driver/submission/spill_info.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/indirect.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/read.h"
#include "platform/runtime/settings.h"
#include "platform/tellan/tlq_rasterization_rate_map.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/argument_ways.h"
#include "tests/support/commit_and_wait.h"

namespace Zarn {
namespace {

/// What the compiler says of a function that writes to memory.
void writesMemory(platform::ReplyImage& reply) {
    // Passed as `more` in a function description, so that the metadata can be changed beyond what
    // the description's other fields express.
    constexpr unsigned field = 16;
    reply.metadata("__GPU_METADATA").table(0).set(field, true);
}

// A test fills `pass`, encodes it into `buffer`, mostly with `draw`, and compares what `text`
// makes of the records. `pipeline` takes its formats from `pass`, so the attachments must be set
// before drawing. Both members can be replaced, which lets a test with several cases start each
// one with an empty command buffer.
class Records : public PipelineTest {
protected:
    /// Passes get programs of their own, however long the compiler takes.
    static void SetUpTestSuite() { platform::settings().preferences[exactPrograms] = true; }
    // The preference lives in settings that outlast the suite, so it has to go again before other
    // suites run.
    static void TearDownTestSuite() { platform::settings().preferences.erase(exactPrograms); }
    static inline const std::pair<std::string, std::string> exactPrograms{
        "Tellan", "DisableDriverUberVariants"};

    // The size comes back in the records: fullAreaScissor 3c00000064 holds 60 and 100, geometry
    // starts with 64 3c, and depthStencilSize 1d8063 is 59 shifted by 15 bits plus 99, each one
    // less than the extent.
    Ref<GantrelTellanTexture> image(std::uint64_t format, std::uint64_t samples = 1,
                                    std::uint64_t layers = 1) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        // Samples are looked at first, so an image with several samples is never made an array
        // here.
        descriptor->textureType = samples > 1  ? TLQTextureType2DMultisample
                                  : layers > 1 ? TLQTextureType2DArray
                                               : TLQTextureType2D;
        descriptor->arrayLength = layers;
        descriptor->pixelFormat = format;
        descriptor->width = 100;
        descriptor->height = 60;
        descriptor->sampleCount = samples;
        descriptor->usage = TLQTextureUsageRenderTarget;
        descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        return device->newTextureWithDescriptor(descriptor.get());
    }
    /// The records of everything that was encoded.
    std::string text() { return text(*buffer); }
    static std::string text(GantrelTellanCommandBufferBase& buffer) {
        std::string text;
        for (const auto& record : records(buffer)) text += record;
        return text;
    }
    // Answers one text for each segment of the command storage. The type in the hardware command
    // behind the kernel's header tells which layout the body has, and the body begins
    // `encoderRecordFront` from the start of the segment. What is neither kind of render command
    // is read as a compute record, which is how the records of blit encoders are read too.
    static std::vector<std::string> records(GantrelTellanCommandBufferBase& buffer) {
        // Closes the encoder at work first, so that its segment is in the storage when the loop
        // begins.
        buffer.commitEncoder();
        auto& storage = *buffer.commandBufferStorage();
        std::vector<std::string> records;
        for (const auto& segment : storage.segments) {
            const auto* const start = &storage.kernelCommands[segment.start];
            const auto type = platform::gpu::read<ZarnStreamHardwareCommandRec>(
                                  start + sizeof(KernelCommandHeader))
                                  .type;
            const auto* const body = start + encoderRecordFront;
            using platform::gpu::read;
            records.push_back(type == CommandType::render
                                  ? RecordText::of(read<ZarnRenderCommandRec>(body))
                              : type == CommandType::fastRender
                                  ? RecordText::of(read<ZarnFastRenderCommandRec>(body))
                                  : RecordText::of(read<ZarnComputeCommandRec>(body)));
        }
        return records;
    }

    // Name and color output are fixed here, whatever the caller put into the description. The
    // formats and the sample count follow the color attachments of `pass`; its depth attachment is
    // not looked at.
    Ref<_TLQRenderPipelineState> pipeline(platform::FunctionDescription fragment = {},
                                          Ref<TLQLinkedFunctions> linked = nullptr) {
        fragment.name = "shade";
        fragment.writesColor = true;
        const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
        descriptor->fragmentFunction = function(std::move(fragment), TLQFunctionTypeFragment);
        descriptor->fragment.linkedFunctions = std::move(linked);
        for (std::size_t i = 0; i < 8; ++i) {
            const auto* const texture = pass->colorAttachments[i].texture.get();
            // Gaps between the attachments are skipped. The sample count is set anew for each
            // texture, so the textures of one pass are expected to agree on it.
            if (!texture) continue;
            descriptor->colorAttachments[i].pixelFormat = texture->pixelFormat();
            descriptor->rasterSampleCount = texture->sampleCount();
        }
        auto shapes = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
        // An ASSERT cannot stand here, since it returns without a value. After a failure the
        // caller gets the empty result.
        EXPECT_TRUE(shapes) << failure();
        return shapes;
    }
    /// Encodes the pass with a draw that has no work for tiles of its own.
    void draw(platform::FunctionDescription fragment = {}, Ref<TLQLinkedFunctions> linked = nullptr,
              const Ref<_TLQDepthStencilState>& test = nullptr) {
        const auto shapes = pipeline(std::move(fragment), std::move(linked));
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(shapes.get());
        if (test) encoder->setDepthStencilState(test.get());
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder->endEncoding();
    }

    // Declared ahead of `buffer`, whose initializer needs it: members are initialized in the order
    // of their declaration.
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
    Ref<TLQRenderPassDescriptor> pass = platform::make<TLQRenderPassDescriptor>();
};

/// Most encoders need few of the pools.
TEST_F(Records, ListNoMemoryThatTheirEncodersDoNotWriteTo) {
    const auto data = device->newBufferWithLength(64, 0);
    const auto blit = buffer->blitCommandEncoder();
    blit->fillBuffer(data.get(), {0, 64}, 1);
    blit->endEncoding();
    pass->colorAttachments[0].texture = image(70);
    draw();
    buffer->commitEncoder();
    const auto& storage = *buffer->commandBufferStorage();
    // Without this, an empty list would let the loop below pass without checking anything.
    EXPECT_FALSE(storage.usedBlocks.empty());
    for (const auto& [pool, resource, written, process] : storage.usedBlocks) {
        const auto& block = storage.blocks[pool];
        // What is left of a block reaches from its position to its end. In a block that nobody
        // wrote to, that would be the whole size of the resource, so less means that something was
        // written.
        EXPECT_LT(std::uint64_t(block.cpuEnd - block.position), resource->resourceSize()) << pool;
    }
}

TEST_F(Records, OfAPassWithOneTarget) {
    auto& target = pass->colorAttachments[0];
    target.texture = image(70);
    target.loadAction = TLQLoadActionClear;
    target.storeAction = TLQStoreActionStore;
    draw();
    EXPECT_EQ(text(), R"(-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
scratchBlock @
scratchValid 1
kickControl 1c
counterSample ffffffff ffffffff ffffffff
-- rendering
background 18 @
endOfTile a @ a @
scissorTable @
depthBiasTable @
tileMemory 4
control c000
fullAreaScissor 3c00000064
visibilityControl 100000
contextSwitchArea @
spill.driverPrograms @
spill.spillClass 9
spill.occupancy 0 0 0 61 0 0 0 0 0 61
depthClear 3f800000
stencilClear 300
counterSample ffffffff ffffffff ffffffff
identification.lastBatch ffffffff
splitBackground 18 @
splitEndOfTile a @ a @
clears 1
kickControl 1c
endControl 1
geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 1
wholePass 1
)");
}

/// Nothing is rendered.
TEST_F(Records, OfAPassThatOnlyClears) {
    auto& target = pass->colorAttachments[0];
    target.texture = image(70);
    target.loadAction = TLQLoadActionClear;
    target.storeAction = TLQStoreActionStore;
    // The encoder ends without a pipeline or a draw. Compared with the pass that draws, the tiling
    // half gains fastClear and the rendering half gains skip, while background, tileMemory and
    // clears are gone. The tiling half also names driver programs of its own, with spill class 8.
    buffer->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
    EXPECT_EQ(text(), R"(-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
spill.driverPrograms @
spill.spillClass 8
spill.occupancy 0 0 0 0 0 0 0 0 61
scratchBlock @
scratchValid 1
kickControl 1c
fastClear 1
counterSample ffffffff ffffffff ffffffff
-- rendering
endOfTile a @ a @
scissorTable @
depthBiasTable @
control c000
fullAreaScissor 3c00000064
contextSwitchArea @
spill.driverPrograms @
spill.spillClass 9
spill.occupancy 0 0 0 61 0 0 0 0 0 61
skip 1
counterSample ffffffff ffffffff ffffffff
identification.lastBatch ffffffff
splitEndOfTile a @ a @
kickControl 1c
geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 1
wholePass 1
)");
}

/// Its first half is kept for the second.
TEST_F(Records, OfAPassWithDepthThatIsSplit) {
    auto& depth = pass->depthAttachment;
    depth.texture = image(252);
    depth.loadAction = TLQLoadActionClear;
    depth.storeAction = TLQStoreActionStore;
    depth.clearDepth = 0.5;
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    // One encoder gives two pairs of records, both with partOfPass where an undivided pass says
    // wholePass. Only the first clears, and it names memory to load depth from as well as to store
    // it to. The second says contentsLoaded and only stores. Both repeat the clear value, since
    // 3f000000 is the float 0.5.
    encoder->insertSplit();
    encoder->endEncoding();
    EXPECT_EQ(text(), R"(-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
scratchBlock @
scratchValid 1
kickControl 1c
counterSample ffffffff ffffffff ffffffff
-- rendering
background 18 @
endOfTile a @ a @
scissorTable @
depthBiasTable @
depthStencilControl 80044
depthStencilSize 1d8063
depthLoad @ 0 0 @
depthStore @ 0 0 @
tileMemory 4
control c000
fullAreaScissor 3c00000064
visibilityControl 100000
contextSwitchArea @
spill.driverPrograms @
spill.spillClass 9
spill.occupancy 0 0 0 61 0 0 0 0 0 61
depthClear 3f000000
stencilClear 300
partOfPass 1
drawState 2
counterSample ffffffff ffffffff ffffffff
identification.lastBatch ffffffff
splitBackground 18 @
splitEndOfTile a @ a @
depthStencilAddresses @ @
clears 1
kickControl 1c
endControl 1
geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 1
-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
scratchBlock @
scratchValid 1
kickControl 1c
counterSample ffffffff ffffffff ffffffff
-- rendering
background 18 @
endOfTile a @ a @
scissorTable @
depthBiasTable @
depthStencilControl 45
depthStencilSize 1d8063
depthStore @ 0 0 @
tileMemory 4
control c000
fullAreaScissor 3c00000064
visibilityControl 100000
contextSwitchArea @
spill.driverPrograms @
spill.spillClass 9
spill.occupancy 0 0 0 61 0 0 0 0 0 61
depthClear 3f000000
stencilClear 300
contentsLoaded 1
partOfPass 1
counterSample ffffffff ffffffff ffffffff
identification.lastBatch ffffffff
splitBackground 18 @
splitEndOfTile a @ a @
kickControl 1c
geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 1
)");
}

/// Where a draw replaces what the pass would have loaded, it starts with nothing.
TEST_F(Records, OfAPassWhoseDepthIsReplaced) {
    pass->depthAttachment.texture = image(252);
    pass->depthAttachment.loadAction = TLQLoadActionLoad;
    for (const bool isReplaced : {false, true}) {
        buffer = queue->commandBuffer();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
        if (isReplaced) encoder->setDepthCleared();
        encoder->endEncoding();
        const auto record = text();
        // The line breaks at both ends make the search match a whole line, so that a longer number
        // beginning with the same digits does not count.
        const auto* const clear = isReplaced ? "\nstencilClear 100\n" : "\nstencilClear 300\n";
        EXPECT_NE(record.find(clear), std::string::npos) << record;
    }
}

/// Depth takes a command of its own behind the pass.
TEST_F(Records, OfAPassThatResolves) {
    auto& color = pass->colorAttachments[0];
    color.texture = image(70, 4);
    color.resolveTexture = image(70);
    color.storeAction = TLQStoreActionResolve;
    auto& depth = pass->depthAttachment;
    depth.texture = image(252, 4);
    depth.resolveTexture = image(252);
    depth.storeAction = TLQStoreActionResolve;
    // There is one pair of records, in which resolveWork is set and the third number of geometry
    // is 4, the samples of the images. Depth has a place to be stored although its action only
    // resolves.
    buffer->renderCommandEncoderWithDescriptor(pass.get())->endEncoding();
    EXPECT_EQ(text(), R"(-- tiling
controlStream @
contextSwitchAreas @ @
constantB8 3a0012006b0003
constantC0 1
scratchBlock @
scratchValid 1
kickControl 1c
counterSample ffffffff ffffffff ffffffff
-- rendering
background 18 @
endOfTile a @ a @
scissorTable @
depthBiasTable @
depthStencilControl 400000000080044
depthStencilSize 1d8063
depthLoad @ 0 0 @
depthStore @ 0 0 @
tileMemory 8
control c000
fullAreaScissor 3c00000064
visibilityControl 100000
contextSwitchArea @
spill.driverPrograms @
spill.spillClass 9
spill.occupancy 0 0 0 61 0 0 0 0 0 61
depthClear 3f800000
stencilClear 100
counterSample ffffffff ffffffff ffffffff
identification.lastBatch ffffffff
splitBackground 18 @
splitEndOfTile a @ a @
depthStencilAddresses @ @
resolveWork 1
kickControl 1c
geometry 64 3c 4 6 2 e 6 2 a a e 0 0 0 0 0 0 0 0 8 20 10 1
wholePass 1
)");
}

/// A pass that reads its own depth works on a copy, which goes back like the depth of the pass.
TEST_F(Records, OfThePassAndItsCopyOfDepth) {
    pass->depthAttachment.texture = image(TLQPixelFormatDepth32);
    pass->depthAttachment.storeAction = TLQStoreActionStore;
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    descriptor->fragmentFunction =
        function({.name = "look", .textures = {0}}, TLQFunctionTypeFragment);
    const auto shapes = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(shapes) << failure();
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    states->isDepthWriteEnabled = true;
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(shapes.get());
    encoder->setDepthStencilState(device->newDepthStencilStateWithDescriptor(states.get()).get());
    // The texture that the fragment function reads is the one the pass writes depth to. Together
    // with the depth writes enabled above, this makes the pass both a reader and a writer of the
    // same image.
    encoder->setFragmentTexture(pass->depthAttachment.texture.get(), 0);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->endEncoding();
    std::vector<std::uint64_t> ends;
    std::istringstream lines(text());
    // Takes the first two words of each line and drops the rest, which is enough because the field
    // sought has a single value. Only its lowest bit is kept. In the split pass above, that bit is
    // 0 in the 80044 of the first half and 1 in the 45 of the last; here both values must have it.
    for (std::string name, value; lines >> name >> value;) {
        if (name == "depthStencilControl") ends.push_back(std::stoull(value, nullptr, 16) & 1);
        std::getline(lines, value);
    }
    EXPECT_EQ(ends, (std::vector<std::uint64_t>{1, 1}));
}

/// What other passes say differently than one with a single target.
TEST_F(Records, SayWhatIsDifferent) {
    const auto linesOf = [](const std::string& text) {
        std::vector<std::string> lines;
        std::istringstream stream(text);
        for (std::string line; std::getline(stream, line);) lines.push_back(line);
        return lines;
    };
    // Starts with a new command buffer and a new pass, so that no case inherits from the one
    // before. The change comes ahead of the draw, because the pipeline is made to fit the
    // attachments.
    const auto record = [&](const std::function<void(TLQRenderPassDescriptor&)>& change,
                            const platform::FunctionDescription& fragment = {}) {
        buffer = queue->commandBuffer();
        pass = platform::make<TLQRenderPassDescriptor>();
        auto& target = pass->colorAttachments[0];
        target.texture = image(TLQPixelFormatRGBA8);
        target.loadAction = TLQLoadActionClear;
        target.storeAction = TLQStoreActionStore;
        change(*pass);
        draw(fragment);
        return linesOf(text());
    };
    const auto usual = record([](auto&) {});
    const auto resolve = [&](std::uint64_t format) {
        // Copies the format instead of referring to it: the function is called when `resolve` has
        // long returned.
        return [=, this](TLQRenderPassDescriptor& changed) {
            auto& target = changed.colorAttachments[0];
            target.texture = image(format, 4);
            target.resolveTexture = image(format);
            target.storeAction = TLQStoreActionResolve;
        };
    };
    const struct {
        const char* what;
        std::function<void(TLQRenderPassDescriptor&)> change;
        platform::FunctionDescription fragment;
        std::string expected;
    } cases[] = {
        {"averages",
         resolve(TLQPixelFormatRGBA8),
         {},
         "tileMemory 8\nresolveWork 1\ngeometry 64 3c 4 6 2 e 6 2 a a e 0 0 0 0 0 0 0 0 8 20 10 "
         "1\n"},
        {"averages of floats",
         resolve(TLQPixelFormatRGBA32F),
         {},
         "spill.spillClass 4\nspill.occupancy 0 0 0 0 61\ntileMemory 10\nresolveWork 1\n"
         "geometry 64 3c 4 6 2 e 6 2 a a e 0 0 0 0 0 0 0 0 10 20 10 1\n"},
        {"five wide targets",
         [&](auto& changed) {
             for (int i = 0; i < 5; ++i) {
                 // Takes over the load and store actions of the first target; only the texture is
                 // new for each.
                 changed.colorAttachments[i] = changed.colorAttachments[0];
                 changed.colorAttachments[i].texture = image(TLQPixelFormatRGBA32F);
             }
         },
         {},
         "spill.spillClass 4\nspill.occupancy 0 0 0 0 61\ntileMemory 10\n"
         "geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 40 20 10 1\n"},
        {"depth and stencil",
         [&](auto& changed) {
             // Depth and stencil get an image each, though the format could hold both.
             for (auto* const attachment : {&changed.depthAttachment, &changed.stencilAttachment}) {
                 attachment->texture = image(TLQPixelFormatDepth32Stencil8);
                 attachment->loadAction = TLQLoadActionLoad;
                 attachment->storeAction = TLQStoreActionStore;
             }
         },
         {},
         "depthStencilControl 154\ndepthStencilSize 1d8063\ndepthStore @ 0 0 @\nstencilStore @ 0 0 "
         "@\ncontentsLoaded 1\n"},
        {"layers",
         [&](auto& changed) {
             changed.colorAttachments[0].texture = image(TLQPixelFormatRGBA8, 1, 3);
             changed.renderTargetArrayLength = 3;
         },
         {},
         "geometry 64 3c 1 8 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 20 20 3\n"},
        {"a rate map",
         [&](auto& changed) {
             TLQRasterizationRateMapDescriptor rates;
             // At half the rate, 200 x 120 pixels of screen become the 100 x 60 of the image. The
             // record keeps the size of the screen in rateMapLayout, as c8 78.
             rates.screenSize = {200, 120, 1};
             rates.layers.assign(2, {{1, 1, 1}, {0.5f}, {0.5f}});
             changed.rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(&rates);
         },
         {},
         "rateMapWords @ @\nrateMapTables @ @\nrateMapFlags @\nrateMapByte 4\nrateMapWords @ "
         "@\nrateMapFlags @\nrateMapLayout c8 78\nhasRateMap 1\n"},
        {"a program that writes memory",
         [](auto&) {},
         {.buffers = {0}, .more = writesMemory},
         "contentsLoaded 1\nfragmentUsesMemory 1\ndrawState 1\n"},
    };
    for (const auto& [what, change, fragment, expected] : cases) {
        const auto lines = record(change, fragment);
        // Collects first the lines that the usual record has nowhere, in the order of the new
        // record, then the names that have become rarer. Where a line stands is not compared, nor
        // in which half. A field with a new value is therefore listed once, with that value.
        std::string different;
        for (const auto& line : lines) {
            if (!std::ranges::count(usual, line)) different += line + '\n';
        }
        // What still has a line, however different, is not gone.
        const auto named = [](const std::string& name) {
            return [=](const std::string& line) { return line.starts_with(name); };
        };
        for (auto gone = usual.begin(); gone != usual.end(); ++gone) {
            // Keeps the space behind the name, so that a field is not mistaken for another whose
            // name merely begins alike.
            const auto name = gone->substr(0, gone->find(' ') + 1);
            // Counts the usual lines from here to the end, which names each missing line once. If
            // kickControl stood in two usual lines and in one new line, the first would compare 1
            // with 2 and be listed, the second 1 with 1 and not.
            if (std::ranges::count_if(lines, named(name)) <
                std::count_if(gone, usual.end(), named(name))) {
                different += "no " + name + '\n';
            }
        }
        EXPECT_EQ(different, expected) << what;
    }
}

/// The same two draws, by one encoder and by two that share a pass.
class WaysOfAPass : public Records {
protected:
    using Texts = std::vector<std::string>;

    template <class Encoder>
    void draw(Encoder& encoder) {
        // Hides the `draw` of the base class, which makes an encoder itself. This one works on an
        // encoder of any kind and needs `shapes`, which `compare` sets. Results are only counted
        // if the pass has a buffer for them.
        encoder.setRenderPipelineState(shapes.get());
        encoder.setDepthStencilState(writes.get());
        if (pass->visibilityResultBuffer) {
            encoder.setVisibilityResultMode(TLQVisibilityResultModeCounting, 0);
        }
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    }
    Texts classic(bool isSplit) {
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        draw(*encoder);
        // Here the split falls between the two draws, so that each half has one.
        if (isSplit) encoder->insertSplit();
        draw(*encoder);
        encoder->endEncoding();
        return records(*commands);
    }
    /// An encoder that has split the pass goes on in a record of its own.
    Texts parallel(bool isSplit) {
        const auto commands = queue->commandBuffer();
        const auto whole = commands->parallelRenderCommandEncoderWithDescriptor(pass.get());
        // Both encoders exist before either draws, and the pass ends only after both have ended.
        // The split comes behind the draw of the second encoder, so what follows it is empty.
        const auto first = whole->renderCommandEncoder(), second = whole->renderCommandEncoder();
        for (const auto& encoder : {first, second}) {
            draw(*encoder);
            if (isSplit && encoder == second) encoder->insertSplit();
            encoder->endEncoding();
        }
        whole->endEncoding();
        return records(*commands);
    }
    /// With other work in between, if it is to be split.
    Texts suspended(bool isSplit) {
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        const auto drawAs = [&](std::uint64_t options) {
            const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get(), options);
            draw(*encoder);
            encoder->endEncoding();
        };
        drawAs(TLQ4RenderEncoderOptionsSuspending);
        if (isSplit) {
            // A compute encoder between the two parts keeps them from being joined into one pass.
            // Its own record lies between theirs, which is why only the first and the last record
            // are compared when the pass is split.
            const auto between = commands->computeCommandEncoder();
            between->barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesAll, 0);
            between->endEncoding();
        }
        drawAs(TLQ4RenderEncoderOptionsResuming);
        commands->endCommandBuffer();
        // Committing also shows that the GPU gets through what was encoded. The records are read
        // afterwards, from storage that the command buffer still holds.
        EXPECT_TRUE(commitAndWait(*device, *next, *commands));
        return records(*commands);
    }
    void compare() {
        // Made anew for each pass, since formats and sample count differ between the cases.
        shapes = pipeline();
        for (const bool isSplit : {false, true}) {
            const auto expected = classic(isSplit);
            for (const auto& found : {parallel(isSplit), suspended(isSplit)}) {
                // Unless it is split, each way must come to as many records as a single encoder
                // does. With a split the number may differ, but how the pass begins and how it
                // ends must read the same.
                EXPECT_TRUE(isSplit || found.size() == expected.size());
                EXPECT_EQ(found.front(), expected.front());
                EXPECT_EQ(found.back(), expected.back());
            }
        }
    }

    Ref<_TLQRenderPipelineState> shapes;
    // Depth writes are on, so that in passes with depth the draws have an effect on it.
    const Ref<_TLQDepthStencilState> writes = [this] {
        const auto descriptor = platform::make<TLQDepthStencilDescriptor>();
        descriptor->isDepthWriteEnabled = true;
        return device->newDepthStencilStateWithDescriptor(descriptor.get());
    }();
    const Ref<GantrelTellan4CommandQueue> next = device->newTLQ4CommandQueue();
};

TEST_F(WaysOfAPass, SayTheSame) {
    const auto depth = [this](std::uint64_t samples, std::uint64_t load, std::uint64_t store) {
        // The arguments are copied into the function, which runs only in the loop below. The color
        // target gets the same number of samples as depth and stencil, as a pass needs.
        return [=, this](TLQRenderPassDescriptor& changed) {
            changed.colorAttachments[0].texture = image(TLQPixelFormatRGBA8, samples);
            for (auto* const attachment : {&changed.depthAttachment, &changed.stencilAttachment}) {
                attachment->texture = image(TLQPixelFormatDepth32Stencil8, samples);
                attachment->loadAction = load;
                attachment->storeAction = store;
                // With one sample there is nothing to resolve, and the attachment stays without a
                // second texture.
                if (samples == 1) continue;
                attachment->resolveTexture = image(TLQPixelFormatDepth32Stencil8);
            }
        };
    };
    const std::pair<const char*, std::function<void(TLQRenderPassDescriptor&)>> cases[] = {
        {"one target", [](auto&) {}},
        {"contents that nobody keeps",
         [](auto& changed) {
             changed.colorAttachments[0].loadAction = TLQLoadActionLoad;
             changed.colorAttachments[0].storeAction = TLQStoreActionDontCare;
         }},
        {"averages",
         [&](auto& changed) {
             changed.colorAttachments[0].texture = image(TLQPixelFormatRGBA8, 4);
             changed.colorAttachments[0].resolveTexture = image(TLQPixelFormatRGBA8);
             changed.colorAttachments[0].storeAction = TLQStoreActionResolve;
         }},
        {"depth", depth(1, TLQLoadActionClear, TLQStoreActionStore)},
        {"depth that is resolved", depth(4, TLQLoadActionLoad, TLQStoreActionResolve)},
        {"depth that is also kept", depth(4, TLQLoadActionClear, TLQStoreActionStoreAndResolve)},
        {"layers",
         [&](auto& changed) {
             changed.colorAttachments[0].texture = image(TLQPixelFormatRGBA8, 1, 3);
             changed.renderTargetArrayLength = 3;
         }},
        {"visibility results",
         [&](auto& changed) {
             changed.visibilityResultBuffer = device->newBufferWithLength(64, 0);
             changed.clearVisibilityResults = true;
         }},
        {"actions that are taken literally",
         [](auto& changed) { changed.noActionInference = true; }},
    };
    for (const auto& [what, change] : cases) {
        SCOPED_TRACE(what);
        pass = platform::make<TLQRenderPassDescriptor>();
        auto& target = pass->colorAttachments[0];
        target.texture = image(TLQPixelFormatRGBA8);
        target.loadAction = TLQLoadActionClear;
        target.storeAction = TLQStoreActionStore;
        // Works on a target that is already cleared and stored, so that each case states only what
        // it changes. It has to come before `compare`, which builds its pipeline from the finished
        // pass.
        change(*pass);
        compare();
    }
}

/// Otherwise what a called function would write for them is lost.
TEST_F(Records, PixelsThatNobodySeesAreShadedWhenACalledFunctionWrites) {
    pass->colorAttachments[0].texture = image(70);
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    states->depthCompareFunction = TLQCompareFunctionNever;
    const auto never = device->newDepthStencilStateWithDescriptor(states.get());
    // The depth test lets no pixel through in either case, and the calling function is described
    // alike. Only how the called function gets at the data differs, and with it one bit: 1c000 is
    // c000 with 10000 added.
    for (const auto& [data, control] :
         {std::pair(Way::bound, "\ncontrol c000\n"), {Way::byFunction, "\ncontrol 1c000\n"}}) {
        const WayProgram caller{data, Way::byFunction, 0, RenderSlot::globals};
        buffer = queue->commandBuffer();
        draw({.buffers = {RenderSlot::globals}},
             caller.linkedFunctions(*device, "light " + std::to_string(int(data))), never);
        const auto record = text();
        EXPECT_NE(record.find(control), std::string::npos) << record;
    }
}

/// Which programs commands bring along, only the GPU knows: it may be any that the device has for
/// them.
TEST_F(Records, PixelsThatNobodySeesAreShadedWhenCommandsMayWrite) {
    pass->colorAttachments[0].texture = image(70);
    const auto states = platform::make<TLQDepthStencilDescriptor>();
    states->depthCompareFunction = TLQCompareFunctionNever;
    const auto never = device->newDepthStencilStateWithDescriptor(states.get());
    const auto draws = platform::make<TLQIndirectCommandBufferDescriptor>();
    draws->commandTypes = TLQIndirectCommandTypeDraw;
    const auto commands = device->newIndirectCommandBufferWithDescriptor(draws.get(), 1, 0);
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setDepthStencilState(never.get());
    // The encoder has no pipeline of its own, and the commands are still empty. The bit 10000 must
    // be in the control word all the same, as in the test above.
    encoder->executeCommandsInBuffer(commands.get(), {0, 1});
    encoder->endEncoding();
    // They may have such programs by the commit.
    const auto record = text();
    EXPECT_NE(record.find("\ncontrol 1c000\n"), std::string::npos) << record;
}

/// Indirect commands may choose programs and samplers that are made after their pass.
TEST_F(Records, SayWhatThereIsByTheCommit) {
    pass->depthAttachment.texture = image(TLQPixelFormatDepth32);
    const auto draws = platform::make<TLQIndirectCommandBufferDescriptor>();
    draws->commandTypes = TLQIndirectCommandTypeDraw;
    const auto commands = device->newIndirectCommandBufferWithDescriptor(draws.get(), 1, 0);
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->executeCommandsInBuffer(commands.get(), {0, 1});
    encoder->endEncoding();
    // Ends the encoding but does not commit yet, so that the record can be read once before and
    // once after the things below are made.
    buffer->commitEncoder();
    // Reads the memory again at each call and answers a copy, because the commit changes the
    // record in place. A copy taken earlier would still show the old values.
    const auto record = [&] {
        return platform::gpu::read<ZarnRenderCommandRec>(
            &buffer->commandBufferStorage()->kernelCommands[encoderRecordFront]);
    };
    const auto hasDepth = [&] {
        return DepthStencilControl::fromRaw(record().rendering.common.depthStencilControl)
            .get<DepthStencilControl::HasDepth>();
    };
    EXPECT_TRUE(hasDepth());

    const auto samples = platform::make<TLQSamplerDescriptor>();
    samples->supportArgumentBuffers = true;
    const auto sampler = device->newSamplerStateWithDescriptor(samples.get());
    // Times 32, these are 6400 and 64000 bytes, the sizes by which the classes are looked up
    // below.
    constexpr std::uint32_t vertexSpill = 200, pixelSpill = 2000;
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->supportIndirectCommandBuffers = true;
    shapes->vertexFunction =
        function({.name = "place", .spillBytes = vertexSpill}, TLQFunctionTypeVertex);
    shapes->fragmentFunction = function(
        {.name = "count", .spillBytes = pixelSpill, .more = writesMemory}, TLQFunctionTypeFragment);
    ASSERT_TRUE(device->newRenderPipelineStateWithDescriptor(shapes.get(), &error)) << failure();

    // Nothing was encoded since the first look at the record, so whatever differs from here on was
    // filled in by the commit.
    buffer->commit();
    const auto& [tiling, rendering] = record();
    // Indices start at 0, so a pool that reaches the sampler must count at least one more than its
    // index.
    EXPECT_GT(rendering.samplerPool.count, sampler->resourceIndex());
    EXPECT_NE(tiling.spill.occupancy[spillSizeClass(32 * vertexSpill)], 0u);
    EXPECT_NE(rendering.common.spill.occupancy[spillSizeClass(32 * pixelSpill)], 0u);
    // The same field was set before the commit. What has come since is a fragment function that
    // writes to memory, which the commands might choose.
    EXPECT_FALSE(hasDepth());
    buffer->waitUntilCompleted();
    EXPECT_FALSE(buffer->error());
}

TEST_F(Records, OfADispatch) {
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction = function({.name = "blur"}, TLQFunctionTypeKernel);
    const auto blur = device->newComputePipelineStateWithDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(blur) << failure();
    const auto encoder = buffer->computeCommandEncoder();
    encoder->setComputePipelineState(blur.get());
    // All 32 threads form a single threadgroup. The record has no halves for tiling and rendering,
    // unlike that of a pass.
    encoder->dispatchThreads({32, 1, 1}, {32, 1, 1});
    encoder->endEncoding();
    EXPECT_EQ(text(), R"(controlStream @
contextSwitchArea @
streamEnd @
slots @ @ @ @
slotsValid 1
kickControl 1c
spill.driverPrograms @
spill.preemptionSaveClass 2
spill.preemptionThreadgroups 1
preemptionAllowed 1
counterSample ffffffff ffffffff ffffffff
identification.lastBatch ffffffff
)");
}

/// What the kernel must know of some kinds of compute work, and of no others.
TEST_F(Records, NameSpecialDispatches) {
    TLQCounterHeapDescriptor one;
    one.entryCount = 1;
    const auto times = device->newCounterHeapWithDescriptor(&one);
    const auto memory = device->newBufferWithLength(1 << 16, 0);
    // Acceleration structures need a device that can build them, so the tree, its scratch memory
    // and the command buffer of that case all come from this one instead of the fixture's.
    const auto treeBuilder = deviceThatBuildsFor(5);
    TLQPrimitiveAccelerationStructureDescriptor nothing;
    const auto room = treeBuilder->newBufferWithLength(1 << 16, 0);
    const auto tree = treeBuilder->newAccelerationStructureWithSize(
        treeBuilder->accelerationStructureSizesWithDescriptor(&nothing).accelerationStructureSize);
    // One command buffer serves all cases. Each turn of the loop begins it again with the same
    // allocator and ends it after its records have been read.
    const auto commands = device->newCommandBuffer();
    const auto allocator = device->newCommandAllocator();
    const struct {
        // In the order in which the loop below looks for them, since the two lists are compared
        // element by element.
        std::vector<std::string> fields;
        std::function<void()> encode;
    } cases[] = {
        {{"hardwareSubstreams"},
         [&] {
             const auto encoder =
                 buffer->computeCommandEncoderWithDispatchType(TLQDispatchTypeConcurrent, 4);
             encoder->memoryBarrierWithScope(1);
             encoder->endEncoding();
         }},
        {{"hardwareSubstreams", "sparseKernels"},
         [&] {
             buffer = treeBuilder->newCommandQueue()->commandBuffer();
             const auto encoder = buffer->accelerationStructureCommandEncoder();
             encoder->buildAccelerationStructure(tree.get(), &nothing, room.get(), 0);
             encoder->endEncoding();
         }},
        {{"commandBufferTimestamp"}, [&] { commands->writeTimestampIntoHeap(times.get(), 0); }},
        {{"counterHeapResolve"},
         [&] {
             commands->resolveCounterHeap(times.get(), {0, 1}, memory.get(), 0, nullptr, nullptr);
         }},
    };
    for (const auto& [fields, encode] : cases) {
        buffer = queue->commandBuffer();
        commands->beginCommandBufferWithAllocator(allocator.get());
        encode();
        // A case encodes into one of the two command buffers, and the other adds nothing. Joining
        // both texts spares the cases from saying which they used.
        const auto all = text() + text(*commands);
        std::vector<std::string> found;
        for (const auto* const field : {"hardwareSubstreams", "sparseKernels",
                                        "commandBufferTimestamp", "counterHeapResolve"}) {
            if (all.find(field) != std::string::npos) found.push_back(field);
        }
        EXPECT_EQ(found, fields);
        commands->endCommandBuffer();
    }
}

TEST_F(Records, OfCopies) {
    const auto memory = device->newBufferWithLength(4096, 0);
    const auto encoder = buffer->blitCommandEncoder();
    // Source and destination are the same buffer, but bytes 0 to 99 and 2048 to 2147 do not
    // overlap. The copy is done by a program of the driver, so the record looks like that of a
    // dispatch, with isBlit to tell them apart and without the slots that a dispatch has.
    encoder->copyFromBuffer(memory.get(), 0, memory.get(), 2048, 100);
    encoder->endEncoding();
    EXPECT_EQ(text(), R"(controlStream @
contextSwitchArea @
streamEnd @
spill.driverPrograms @
spill.spillClass 6
spill.occupancy 0 0 0 0 0 0 61
isBlit 1
counterSample ffffffff ffffffff ffffffff
identification.lastBatch ffffffff
)");
}

}  // namespace
}  // namespace Zarn
