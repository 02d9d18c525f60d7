/// Pipelines that are made of others: with render targets that were open, and with more functions.
#include <atomic>
#include <bit>
#include <cstring>
#include <set>
#include <thread>

#include "driver/compiler/render_pipeline.h"
#include "driver/hardware/driver_slots.h"
#include "driver/hardware/framebuffer_access.h"
#include "driver/render/render_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compiler.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/walker.h"
#include "platform/runtime/bundle.h"
#include "platform/runtime/settings.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/fresh_process.h"

namespace Zarn {
namespace {

using platform::CompileRequest;
using platform::CompilerHook;

// Builds render pipelines, some with parts of their targets left open, derives others from them by
// specialization or by added functions, and checks the results. A test describes and makes a
// parent, derives from it, and then reads either the fields of the new pipeline or what a walked
// command buffer would send to the GPU. The helpers share `error`: `specialize` clears it first,
// while `make` leaves what was there, so a test reads `failure()` right after the call it is
// about. Tests often drop the parent before they use what was derived from it, because a derived
// pipeline must hold all that it needs.
class DerivedPipelines : public PipelineTest {
protected:
    using Pipeline = Ref<ZarnFenworFamilyRenderPipeline>;

    // Without an argument the format of target 0 stays open, and the pipeline has to be
    // specialized to get one. The two functions are the same objects in each call, so pipelines of
    // one test differ just in what the descriptor says.
    Ref<TLQRenderPipelineDescriptor> describe(std::uint64_t format = TLQPixelFormatUnspecialized) {
        auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = place;
        descriptor->fragmentFunction = shade;
        descriptor->colorAttachments[0].pixelFormat = format;
        return descriptor;
    }
    Pipeline make(const Ref<TLQRenderPipelineDescriptor>& descriptor) {
        return platform::cast<ZarnFenworFamilyRenderPipeline>(
            device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error));
    }
    static Ref<TLQ4RenderPipelineDescriptor> targets(std::uint64_t format) {
        auto descriptor = platform::make<TLQ4RenderPipelineDescriptor>();
        descriptor->colorAttachments[0].pixelFormat = format;
        return descriptor;
    }
    // The parent goes in twice, as the receiver and as an argument, and the call refuses a null
    // argument. The descriptor has the base type so that a test can also pass one of the wrong
    // kind.
    Pipeline specialize(const Pipeline& pipeline, const Ref<TLQ4PipelineDescriptor>& descriptor) {
        error = nullptr;
        return platform::cast<ZarnFenworFamilyRenderPipeline>(
            pipeline->newRenderPipelineStateBySpecializationWithDescriptor(descriptor.get(),
                                                                           pipeline.get(), &error));
    }
    // Copies the block out of the memory that the linked fragment program reads, so tests see the
    // addresses that the GPU would get. It needs a pipeline that has a fragment function.
    static DylibBuiltinState::MainBuiltinPsoState builtinState(const Pipeline& pipeline) {
        DylibBuiltinState::MainBuiltinPsoState state;
        std::memcpy(&state, pipeline->impl().fragment.linked.state.got->cpuAddress(), sizeof state);
        return state;
    }
    // Gives attachment `i` a texture of its own with `formats[i]`. `pass({rgba8, rgba8})`
    // therefore has two targets of 64 x 64 pixels, which the tests with a map need to move an
    // output from one to the other.
    Ref<TLQRenderPassDescriptor> pass(std::vector<std::uint64_t> formats) {
        auto descriptor = platform::make<TLQRenderPassDescriptor>();
        for (std::size_t i = 0; i < formats.size(); ++i) {
            const auto image = platform::make<TLQTextureDescriptor>();
            image->pixelFormat = formats[i];
            image->width = image->height = 64;
            image->usage = TLQTextureUsageRenderTarget;
            descriptor->colorAttachments[i].texture = device->newTextureWithDescriptor(image.get());
            descriptor->colorAttachments[i].storeAction = TLQStoreActionStore;
        }
        return descriptor;
    }
    /// What the GPU reads of a pass: words of the control stream, and those of the pipeline.
    struct Drawn {
        std::string text;
        RasterStateWords raster;
    };
    // Walks the commands after the encoder is closed but before the buffer is committed, so the
    // text shows what was encoded. `rasterWords` has to run here too, because the text only names
    // addresses and the words behind them belong to a buffer that ends with this call. The commit
    // that follows proves that the same commands also run without an error. What is returned are
    // copies.
    Drawn walk(TLQRenderPassDescriptor* pass,
               const std::function<void(GantrelTellanRenderCommandEncoder&)>& draw) {
        const auto buffer = device->newCommandQueue()->commandBuffer();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass);
        draw(*encoder);
        encoder->endEncoding();
        buffer->commitEncoder();
        const auto result =
            platform::gpu::walk(buffer->commandBufferStorage()->submission({}), true);
        EXPECT_EQ(result.faults, std::vector<std::string>{});
        const Drawn drawn{result.text, rasterWords(result.text)};
        buffer->commit();
        buffer->waitUntilCompleted();
        EXPECT_FALSE(buffer->error());
        return drawn;
    }
    /// Those of the pipeline that the first draw sends.
    static RasterStateWords rasterWords(const std::string& text) {
        const std::string block = "state of 5 words at ";
        for (auto at = text.find(block); at != text.npos; at = text.find(block, at + 1)) {
            // The address follows the searched words as 16 hexadecimal digits. `block` has 20
            // characters, so for a match at 100 the digits are those from 120 to 135.
            const auto address = std::stoull(text.substr(at + block.size(), 16), nullptr, 16);
            RasterStateWords words;
            std::array<std::uint32_t, sizeof words / 4> raw;
            std::memcpy(raw.data(), platform::gpu::arena().cpu(address, sizeof raw), sizeof raw);
            // Other blocks may have five words as well, so the first word decides: it must equal
            // the one that a freshly made `RasterStateWords` has. The search goes on past blocks
            // that differ, and the first match wins.
            if (raw[0] == words.kinds.raw()) return std::bit_cast<RasterStateWords>(raw);
        }
        // This does not stop the test. The caller goes on with zeroed words, so its own
        // comparisons may fail after this one.
        ADD_FAILURE() << "no words of a pipeline";
        return {};
    }

    const Ref<_TLQFunction> place = function({.name = "place"}, TLQFunctionTypeVertex);
    const Ref<_TLQFunction> shade =
        function({.name = "shade", .writesColor = true}, TLQFunctionTypeFragment);
};

// ---- Functions for render targets

TEST(FramebufferFunctions, AreNamedAfterWhatTheyDo) {
    using T = CorvicDrawBuffer;
    using A = FramebufferAccessWord;
    FramebufferFunction function;
    // Each field gives one part of the name below: format 3 is `Unorm8`, swizzle 1 is `BGRA`, and
    // width 3 with `IsFloat` is `v4f16`.
    function.target.set<T::SourceFormat>(3).set<T::Components>(4).set<T::Swizzle>(1);
    function.common.set<DrawBuffersInCommon::SpillsKnown>();
    function.access.set<A::WriteMask>(15).set<A::IsFloat>().set<A::Width>(3);
    EXPECT_EQ(function.name(),
              "corvic.write_framebuffer.Unorm8.4.BGRA.vouchedNoLIBSpilling.color_mask(15).v4f16"
              ".rtz(0)");
    // The same record is used again, so fields that are not set here keep their values: four
    // components and the mask 15 return in the second name. Swizzle 7 adds no text, which leaves
    // two dots in a row.
    function.target.set<T::SourceFormat>(10).set<T::GammaCorrection>().set<T::Swizzle>(7);
    function.common.set<DrawBuffersInCommon::SpillsKnown>(0)
        .set<DrawBuffersInCommon::SampleCountLog2>(2)
        .set<DrawBuffersInCommon::ColorSampleCountLog2>(1);
    // `blend(5)` is the whole word as a number: 1 for `Enabled`, and the factor 2 moved up by one
    // bit, which is 4.
    function.blend.set<BlendWord::Enabled>().set<BlendWord::SourceRGB>(2);
    function.access.set<A::Reads>()
        .set<A::IsFloat>(0)
        .set<A::Has32Bits>()
        .set<A::Width>(0)
        .set<A::WritesAgain>()
        .set<A::Absent>()
        .set<A::FixedSampleCount>();
    EXPECT_EQ(function.name(),
              "corvic.read_framebuffer.Sint32.4..gammaCorrection.LIBSpilling.2.blend(5)"
              ".color_mask(15).i32.null.rtz(0).fixed_sample_count(4)");
}

TEST_F(DerivedPipelines, LinkFunctionsForTheirTargets) {
    std::vector<_CorvicStreamToken> kinds;
    // An empty reply lets the request go its usual way, so this hook only takes notes. It must
    // exist before the first pipeline is made, or the library for the open target would be missing
    // from the count.
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        kinds.push_back(request.kind);
        return std::nullopt;
    });
    auto open = make(describe());
    ASSERT_TRUE(open) << failure();
    EXPECT_TRUE(open->impl().hasAnyUnspecialized());
    // Until somebody says more, there is no target.
    EXPECT_NE(builtinState(open).libraryFunctionAddresses[1], 0u);

    const auto first = specialize(open, targets(rgba8)), second = specialize(open, targets(rgba8)),
               other = specialize(open, targets(rgba16Float));
    ASSERT_TRUE(first && second && other) << failure();
    // The parent goes away before its children are examined. They must not depend on it.
    open = nullptr;
    // Four pipelines need three libraries: one for the open target, one for `rgba8` and one for
    // `rgba16Float`. The second `rgba8` pipeline finds the library of the first.
    EXPECT_EQ(std::ranges::count(kinds, _CorvicStreamToken::statelessLibrary),
              3);  // one for each format, and none
    const auto functions = [](const Pipeline& pipeline) {
        return std::to_array(builtinState(pipeline).libraryFunctionAddresses);
    };
    EXPECT_EQ(functions(first), functions(second));
    EXPECT_NE(functions(first)[1], functions(other)[1]);
    EXPECT_EQ(functions(first)[0], 0u);
    // The program is the same for all, and is there once.
    EXPECT_EQ(first->impl().fragment.variant, other->impl().fragment.variant);

    // The same triangles as of a pipeline that knew its target.
    const auto known = make(describe(rgba8));
    EXPECT_EQ(first->impl().raster.control, known->impl().raster.control);
    EXPECT_EQ(first->impl().raster.flush, known->impl().raster.flush);
    // With nothing left to fill in, the call returns the very same pipeline, and the other format
    // in the descriptor has no effect.
    EXPECT_EQ(specialize(first, targets(rgba16Float)), first);  // nothing is open any more
}

/// Nothing of the program has to be sent again for another pipeline that is linked alike.
TEST_F(DerivedPipelines, ShareTheTableOfTheirFunctions) {
    const auto descriptor = describe();
    descriptor->fragmentFunction =
        function({.name = "shade", .buffers = {RenderSlot::linkTable}, .writesColor = true},
                 TLQFunctionTypeFragment);
    // Blending is left open as well as the format, so that `other` can differ from `first` in
    // blending alone.
    descriptor->colorAttachments[0].blendingState = TLQBlendingStateUnspecialized;
    const auto open = make(descriptor);
    ASSERT_TRUE(open) << failure();
    const auto blended = targets(rgba8);
    blended->colorAttachments[0].blendingState = TLQBlendingStateOn;
    const auto first = specialize(open, targets(rgba8)), second = specialize(open, targets(rgba8)),
               other = specialize(open, blended);
    ASSERT_TRUE(first && second && other) << failure();
    // Draws with `first` and then with `next` in one encoder, and counts the blocks of state that
    // the commands refer to. `blocksWith(first)` sets the same pipeline twice and is the measure
    // for the others: an equal count means that the change of pipeline sent nothing more.
    const auto blocksWith = [&](const Pipeline& next) {
        const auto drawn = walk(pass({rgba8}).get(), [&](auto& encoder) {
            for (const auto& pipeline : {first, next}) {
                encoder.setRenderPipelineState(pipeline.get());
                encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            }
        });
        std::size_t blocks = 0;
        const std::string block = "state of ";
        // The counter goes up once for each match, after the body has looked for the next one.
        // With two matches the body runs twice, the second search finds nothing, and the result is
        // 2.
        for (auto at = drawn.text.find(block); at != std::string::npos; ++blocks) {
            at = drawn.text.find(block, at + 1);
        }
        return blocks;
    };
    EXPECT_EQ(blocksWith(second), blocksWith(first));
    EXPECT_GT(blocksWith(other), blocksWith(first));
}

TEST_F(DerivedPipelines, KeepTheirSamples) {
    const auto descriptor = describe();
    descriptor->rasterSampleCount = 4;
    const auto open = make(descriptor);
    ASSERT_TRUE(open) << failure();
    std::vector<std::uint64_t> samples;  // that the functions for the targets are compiled for
    // The hook is set after `open` was made, so it sees just what specialization asks for. It
    // takes each request for one that carries a `FramebufferFunction`, whose words begin at the
    // third word of the request.
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        constexpr std::size_t recordStart = 2;
        std::array<std::uint32_t, sizeof(FramebufferFunction) / 4> words;
        std::copy_n(request.words.begin() + recordStart, words.size(), words.begin());
        samples.push_back(std::bit_cast<FramebufferFunction>(words)
                              .common.get<DrawBuffersInCommon::SampleCountLog2>());
        return std::nullopt;
    });
    const auto shown = platform::cast<TLQ4RenderPipelineDescriptor>(
        open->newRenderPipelineDescriptorForSpecialization());
    shown->colorAttachments[0].pixelFormat = rgba8;
    const auto known = specialize(open, shown);
    ASSERT_TRUE(known) << failure();
    // Four samples are kept as a power of two, hence 2. The list has one entry because
    // specialization compiles a single function here. The sample count is never set on `shown`, so
    // it must come from the parent.
    EXPECT_EQ(samples, std::vector<std::uint64_t>{2});
    EXPECT_EQ(known->impl().targets.rasterSampleCount, 4u);
}

TEST_F(DerivedPipelines, TellWhatIsOpen) {
    const auto descriptor = describe(rgba8);
    auto& attachment = descriptor->colorAttachments[0];
    attachment.blendingState = TLQBlendingStateOn;
    // Only this factor is open. The format of both targets and the use of blending are settled
    // when the pipeline is made.
    attachment.sourceRGBBlendFactor = TLQBlendFactorUnspecialized;
    descriptor->colorAttachments[1].pixelFormat = rgba8;
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    const auto shown = platform::cast<TLQ4RenderPipelineDescriptor>(
        pipeline->newRenderPipelineDescriptorForSpecialization());
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->colorAttachments[0].pixelFormat, rgba8);
    EXPECT_EQ(shown->colorAttachments[0].sourceRGBBlendFactor, TLQBlendFactorUnspecialized);
    EXPECT_EQ(shown->colorAttachments[1].pixelFormat, rgba8);
    EXPECT_EQ(shown->colorAttachments[1].sourceRGBBlendFactor, TLQBlendFactorOne);  // unused
    // One open value and one settled value are changed. Specialization takes the factor 4, but the
    // format stays `rgba8` as the parent had it.
    shown->colorAttachments[0].sourceRGBBlendFactor = 4;
    shown->colorAttachments[0].pixelFormat = rgba16Float;  // is known already
    const auto specialized = specialize(pipeline, shown);
    ASSERT_TRUE(specialized) << failure();
    const auto& result = specialized->impl().targets.colorAttachments[0];
    EXPECT_EQ(result.sourceRGBBlendFactor, 4u);
    EXPECT_EQ(result.pixelFormat, rgba8);

    const auto plain = platform::cast<TLQ4RenderPipelineDescriptor>(
        specialized->newRenderPipelineDescriptorForSpecialization());
    // Once nothing is open, the descriptor does not repeat what the pipeline knows: target 0 shows
    // no format although the pipeline has `rgba8`.
    EXPECT_EQ(plain->colorAttachments[0].pixelFormat, TLQPixelFormatNone);
}

TEST_F(DerivedPipelines, SayWhyTheyAreNotSpecialized) {
    const auto open = make(describe());
    EXPECT_FALSE(specialize(open, platform::make<TLQ4TileRenderPipelineDescriptor>()));
    EXPECT_EQ(failure(), "1: Provided descriptor was of incorrect type");
    // The next call does not go through `specialize`, so the old error has to be cleared by hand.
    error = nullptr;
    EXPECT_FALSE(open->newRenderPipelineStateBySpecializationWithDescriptor(targets(rgba8).get(),
                                                                            nullptr, &error));
    EXPECT_EQ(failure(), "1: Provided pipeline was not of the correct type");

    // Only libraries for targets fail. `open` was made before and is not affected, so the failures
    // that follow come from specialization and not from its parent.
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        if (request.kind != _CorvicStreamToken::statelessLibrary) return std::nullopt;
        return platform::compilerFailure(TLQCompilerErrorCompilation, "no such target");
    });
    EXPECT_FALSE(specialize(open, targets(rgba8)));
    EXPECT_EQ(failure(), "1: Specialization failed");
    const auto compiler = device->newCompilerWithDescriptor(nullptr);
    Ref<TLQError> reason;
    // The handler writes to `reason` by reference, so the test waits for the task before it looks
    // there.
    compiler
        ->newRenderPipelineStateBySpecializationWithDescriptor(
            targets(rgba8).get(), open.get(),
            [&](const auto& pipeline, const auto& failure) {
                EXPECT_FALSE(pipeline);
                reason = failure;
            })
        ->waitUntilCompleted();
    EXPECT_TRUE(reason);
    const auto unknown = describe();
    // Another sample count asks for a function that `open` did not already need, so the request
    // reaches the hook. Here the compiler's own words come through with code 2, whereas
    // specialization reports a general text with code 1.
    unknown->rasterSampleCount = 4;
    EXPECT_FALSE(make(unknown));
    EXPECT_EQ(failure(), "2: no such target");
}

/// The outputs of such a pipeline lie where the pass has them.
TEST_F(DerivedPipelines, FollowTheMapOfTheirEncoder) {
    const auto descriptor = describe(rgba8);
    descriptor->colorAttachmentMappingState = TLQColorAttachmentMappingStateBoundLate;
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    ASSERT_TRUE(pipeline->impl().framebuffer()->isCompletedByPass());
    const auto map = platform::make<TLQColorAttachmentMap>();
    // Sends output 0 to attachment 1 of the pass.
    map->setPhysicalIndex(1, 0);
    const struct {
        TLQColorAttachmentMap* map;
        std::uint32_t flush, offset;
    } cases[] = {{nullptr, 0x0000F, 0}, {map.get(), 0x1FFF0, 4}};
    for (const auto& test : cases) {
        const auto drawn = walk(pass({rgba8, rgba8}).get(), [&](auto& encoder) {
            encoder.setRenderPipelineState(pipeline.get());
            encoder.setColorAttachmentMap(test.map);
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            // The state belongs to the encoder, so it is read inside the callback, after the draw.
            const auto& state = static_cast<ZarnFenworFamilyRenderContext&>(encoder).impl().state;
            EXPECT_EQ(state.statelessMetadata(true, true).targets[0].raw(), test.offset);
        });
        EXPECT_EQ(drawn.raster.flush.raw(), test.flush);
    }
}

/// Pipelines with a map of their own follow it until their encoder gets another one.
TEST_F(DerivedPipelines, BringTheirOwnMap) {
    const auto map = platform::make<TLQColorAttachmentMap>();
    map->setPhysicalIndex(1, 0);
    const auto descriptor = describe(rgba8);
    descriptor->colorAttachmentMappingState = TLQColorAttachmentMappingStateBoundLate;
    const auto follows = make(descriptor);
    // The same descriptor is changed and used again. `follows` keeps the earlier setting, because
    // a pipeline does not look back at its descriptor.
    descriptor->colorAttachmentMappingState = TLQColorAttachmentMappingStateMapped;
    const auto mapped = make(descriptor);
    ASSERT_TRUE(follows && mapped) << failure();
    walk(pass({rgba8, rgba8}).get(), [&](auto& encoder) {
        const auto& state = static_cast<ZarnFenworFamilyRenderContext&>(encoder).impl().state;
        const auto attachment = [&] { return state.attachments()[0]; };
        // The encoder's map is set first, so `follows` puts output 0 at attachment 1. `mapped`
        // brings its own order, where 0 stays 0, although the encoder has a map. Back at `follows`
        // the encoder's map counts again, so `mapped` has not erased it.
        encoder.setColorAttachmentMap(map.get());
        encoder.setRenderPipelineState(follows.get());
        EXPECT_EQ(attachment(), 1);
        encoder.setRenderPipelineState(mapped.get());
        EXPECT_EQ(attachment(), 0);
        encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder.setRenderPipelineState(follows.get());
        EXPECT_EQ(attachment(), 1);
        encoder.setRenderPipelineState(mapped.get());
        // The order matters: a map that is set after `mapped` replaces the one that the pipeline
        // brought, and the result is 1 instead of 0.
        encoder.setColorAttachmentMap(map.get());
        EXPECT_EQ(attachment(), 1);
    });
}

/// Where depth is tested, triangles that are blended in a second pass stay apart.
TEST_F(DerivedPipelines, LearnOfThePassHowTrianglesMeet) {
    const auto descriptor = describe(rgba8);
    descriptor->colorAttachmentMappingState = TLQColorAttachmentMappingStateBoundLate;
    descriptor->fragmentFunction =
        function({.name = "blend",
                  .writesColor = true,
                  .more =
                      [](platform::ReplyImage& image) {
                          constexpr std::uint8_t mayDiscard = 1;
                          image.metadata("__GPU_METADATA").table(2).set(1, mayDiscard);
                          image.metadata("__GPU_LD_MD").table(5).set(11, std::uint8_t(1));
                      }},
                 TLQFunctionTypeFragment);
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    // One pipeline serves both passes, so a difference in the words can only come from the depth
    // attachment. Merging is disabled just in the pass that has one, while the pass type is 3 in
    // both.
    for (const bool hasDepth : {false, true}) {
        const auto targets = pass({rgba8});
        if (hasDepth) {
            const auto image = platform::make<TLQTextureDescriptor>();
            image->pixelFormat = TLQPixelFormatDepth32;
            image->width = image->height = 64;
            image->usage = TLQTextureUsageRenderTarget;
            targets->depthAttachment.texture = device->newTextureWithDescriptor(image.get());
        }
        const auto drawn = walk(targets.get(), [&](auto& encoder) {
            encoder.setRenderPipelineState(pipeline.get());
            encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        });
        EXPECT_EQ(drawn.raster.control.get<RasterControl::PassType>(), 3u);
        EXPECT_EQ(drawn.raster.control.get<RasterControl::TriangleMergeDisable>(), hasDepth);
    }
}

/// Some applications have programs that check what they read. What such a program is told of its
/// targets must begin where these checks can say it.
struct CheckedPipelines : DerivedPipelines {
    // The body is called directly and not by the test runner, so `SetUp` and `TearDown` do not
    // run. What it uses must be ready once the object is constructed.
    void TestBody() override {
        const auto descriptor = describe(rgba8);
        descriptor->colorAttachmentMappingState = TLQColorAttachmentMappingStateBoundLate;
        const auto pipeline = make(descriptor);
        ASSERT_TRUE(pipeline) << failure();
        const auto map = platform::make<TLQColorAttachmentMap>();
        map->setPhysicalIndex(1, 0);
        walk(pass({rgba8, rgba8}).get(), [&](auto& encoder) {
            auto& bound = static_cast<ZarnFenworFamilyRenderContext&>(encoder).impl().fragment;
            std::set<std::uint64_t> places;
            encoder.setRenderPipelineState(pipeline.get());
            // The second value takes the map away again, and the cast gives both entries of the
            // list one type. Each round draws, so that the metadata is really placed for each map.
            for (auto* const wanted : {map.get(), static_cast<TLQColorAttachmentMap*>(nullptr)}) {
                encoder.setColorAttachmentMap(wanted);
                encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
                const auto place = bound.address(RenderSlot::statelessMetadata);
                EXPECT_EQ(place % 256, 0u);
                places.insert(place);
            }
            // The first draw has not run on the GPU when the map changes. Its metadata must stay
            // as it is, so the second draw needs a place of its own, again at a multiple of 256.
            EXPECT_EQ(places.size(), 2u);
        });
    }
};
TEST_IN_FRESH_PROCESS(DerivedPipelinesOfListedApplications, TellProgramsWhatTheyCanCheck) {
    // These settings hold for the whole process, which is why the test has a fresh one. They come
    // before the object is constructed, because its members already make functions.
    platform::settings().minimumTargetAtLeast = false;
    platform::mainBundle().identifier = "com.example.game.33";
    CheckedPipelines().TestBody();
}

// ---- More functions

TEST_F(DerivedPipelines, CallMoreFunctions) {
    const auto weigh = binaryFunction({.name = "weigh", .registers = 90, .spillBytes = 40});
    const auto sort = binaryFunction({.name = "sort"});
    auto base = make(describe());
    const auto functions = platform::make<TLQRenderPipelineFunctionsDescriptor>();
    functions->fragmentAdditionalBinaryFunctions = {weigh};
    // Reads `functions` anew at each call, so the test changes that one descriptor between calls
    // to choose what is added.
    const auto extend = [&](_TLQRenderPipelineState& pipeline) {
        error = nullptr;
        return platform::cast<ZarnFenworFamilyRenderPipeline>(
            pipeline.newRenderPipelineStateWithAdditionalBinaryFunctions(functions.get(), &error));
    };
    const auto first = extend(*base);
    ASSERT_TRUE(first) << failure();
    const auto withoutFragments = describe(rgba8);
    withoutFragments->fragmentFunction = nullptr;
    EXPECT_TRUE(extend(*make(withoutFragments))) << failure();  // has no use for `weigh`
    // `weigh` is taken out before the second step. If `second` still knows it, it has it from
    // `first`.
    functions->fragmentAdditionalBinaryFunctions = {};
    functions->vertexAdditionalBinaryFunctions = {sort};
    const auto second = extend(*first);
    ASSERT_TRUE(second) << failure();
    // Adding functions makes a new pipeline and leaves the old one as it was: `base` does not know
    // `weigh`, and `first` does not know `sort`.
    EXPECT_FALSE(base->functionHandleWithFunction(weigh.get(), TLQRenderStagesFragment));
    EXPECT_FALSE(first->functionHandleWithFunction(sort.get(), TLQRenderStagesVertex));
    EXPECT_TRUE(second->functionHandleWithFunction(sort.get(), TLQRenderStagesVertex));
    const auto weighs = first->functionHandleWithFunction(weigh.get(), TLQRenderStagesFragment);
    ASSERT_TRUE(weighs);
    // The handle is the same one and not merely an equal function, so a handle taken from the
    // parent also serves the pipelines derived from it.
    EXPECT_EQ(second->functionHandleWithFunction(weigh.get(), TLQRenderStagesFragment), weighs);
    // The 90 registers of `weigh` set the need of the whole program, and adding a vertex function
    // later must not lower it.
    EXPECT_EQ(second->impl().fragment.variant->loadState.needs().temporaries, 90u);
    base = nullptr;
    const auto specialized = specialize(second, targets(rgba8));
    ASSERT_TRUE(specialized) << failure();
    EXPECT_EQ(specialized->functionHandleWithFunction(weigh.get(), TLQRenderStagesFragment),
              weighs);
    // The draw of 3 vertices and 1 instance must appear in the walked commands, so the pipeline is
    // usable after two extensions and a specialization.
    EXPECT_NE(walk(pass({rgba8}).get(),
                   [&](auto& encoder) {
                       encoder.setRenderPipelineState(specialized.get());
                       encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
                   })
                  .text.find("3 x 1"),
              std::string::npos);

    functions->vertexAdditionalBinaryFunctions = {place};  // is no function by itself
    EXPECT_FALSE(extend(*second));
    EXPECT_EQ(failure(), "1: Failed to allocate a new pipeline");
}

// ---- Threads

using DerivedPipelinesThreads = DerivedPipelines;

TEST_F(DerivedPipelinesThreads, AreMadeSideBySide) {
    const auto weigh = binaryFunction({.name = "weigh"});
    auto open = make(describe());
    ASSERT_TRUE(open) << failure();
    const std::uint64_t formats[] = {rgba8, rgba16Float, 10, 125};
    std::atomic<int> draws = 0;
    std::vector<std::thread> threads;
    for (std::size_t i = 0; i < 8; ++i) {
        // Eight threads share four formats, so two threads at a time ask for the same one. Each
        // holds its own reference to the parent, and `mutable` lets it drop that reference. The
        // threads pass null for the error, since `error` of the fixture is shared.
        threads.emplace_back([&, format = formats[i % 4], parent = open]() mutable {
            for (int round = 0; round < 10; ++round) {
                const auto functions = platform::make<TLQRenderPipelineFunctionsDescriptor>();
                functions->fragmentAdditionalBinaryFunctions = {weigh};
                auto pipeline = parent->newRenderPipelineStateWithAdditionalBinaryFunctions(
                    functions.get(), nullptr);
                // The argument is read before the assignment, so the extended pipeline lives
                // through the call. Afterwards the result replaces it and must do without it.
                pipeline = pipeline->newRenderPipelineStateBySpecializationWithDescriptor(
                    targets(format).get(), pipeline.get(), nullptr);
                // A copy does without the one that it comes from.
                const auto copy = platform::make<ZarnFenworFamilyRenderPipeline>();
                // The new object gets a clone of the inner state. The assignment that follows lets
                // go of the specialized pipeline, so the draw relies on the clone alone.
                copy->initWithDevice(
                    {device}, "",
                    platform::cast<ZarnFenworFamilyRenderPipeline>(pipeline)->impl().clone());
                pipeline = copy;
                // In the last round the thread gives up the parent before it draws. Together with
                // the release in the main thread, the parent can vanish while other threads still
                // work with their copies.
                if (round == 9) parent = nullptr;
                walk(pass({format}).get(), [&](auto& encoder) {
                    encoder.setRenderPipelineState(pipeline.get());
                    encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
                    ++draws;
                });
            }
        });
    }
    open = nullptr;
    for (auto& thread : threads) thread.join();
    // 8 threads with 10 rounds each make 80 draws. The counter is atomic because the callbacks run
    // in different threads.
    EXPECT_EQ(draws, 80);
}

}  // namespace
}  // namespace Zarn
