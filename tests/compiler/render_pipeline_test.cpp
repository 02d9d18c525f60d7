/*
 * Builds render pipelines from described functions and checks the state words they hold, which
 * programs get compiled or shared, and the errors for what is refused. A test describes its
 * functions, with `more` editing the compiled image, hands a descriptor to the device and looks
 * into the pipeline's `impl()`. A `CompilerHook` sees the compile requests while it is in scope:
 * returning `std::nullopt` lets the usual answer through, anything else replaces it. The fragment
 * function is compiled before the vertex function, which is built for what the fragments read.
 */
#include "driver/compiler/render_pipeline.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <future>
#include <map>
#include <set>
#include <thread>

#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"
#include "platform/tellan/described_image.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/fresh_process.h"

using platform::CompileRequest;
using platform::CompilerHook;
using platform::FunctionDescription;
using platform::ReplyImage;

namespace {

// Returns a reference, so that what a caller sets lands in the image itself. The table numbers
// belong to this block of metadata and are not those of `__GPU_METADATA`.
ReplyImage::Table& loading(ReplyImage& image, unsigned table) {
    return image.metadata("__GPU_LD_MD").table(table);
}

class RenderPipelines : public PipelineTest {
protected:
    // Sets both functions and a format for attachment 0. Tests alter the descriptor afterwards,
    // before or between calls of `make`.
    Ref<TLQRenderPipelineDescriptor> describe(FunctionDescription vertex,
                                              FunctionDescription fragment) {
        auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = function(std::move(vertex), TLQFunctionTypeVertex);
        descriptor->fragmentFunction = function(std::move(fragment), TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = rgba8;
        return descriptor;
    }
    Ref<ZarnFenworFamilyRenderPipeline> make(const Ref<TLQRenderPipelineDescriptor>& descriptor) {
        // The last failure is cleared first, so that `failure()` after this call does not tell of
        // an earlier one.
        error = nullptr;
        // The cast opens the way to `impl()`. A refused pipeline comes out as null, so a test has
        // to check the result before it looks inside.
        return platform::cast<ZarnFenworFamilyRenderPipeline>(
            device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error));
    }
};

TEST_F(RenderPipelines, FixWhatDrawsCopy) {
    const auto descriptor =
        describe({.name = "place", .registers = 20, .spillBytes = 100},
                 {.name = "shade", .writesColor = true, .more = [](ReplyImage& image) {
                      auto& fragment = image.metadata("__GPU_METADATA").table(2);
                      fragment.set(1, std::uint8_t(2)).append(2).set(0, std::uint8_t(7));
                      loading(image, 2).set(4, std::uint8_t(1));
                  }});
    descriptor->label = "shapes";
    descriptor->rasterSampleCount = 4;
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    EXPECT_EQ(pipeline->label(), "shapes");

    const auto& impl = pipeline->impl();
    // Compared as raw words and not field by field, so that a bit set by mistake in an unrelated
    // field fails too.
    EXPECT_EQ(impl.raster.kinds.raw(), 0x0200004Au);
    EXPECT_EQ(impl.raster.control.raw(), 2u << 29 | 1 << 26 | 0x200);
    EXPECT_EQ(impl.raster.front.raw(), 0x07600000u);
    EXPECT_EQ(impl.raster.back, impl.raster.front);
    EXPECT_EQ(impl.raster.flush, impl.fragment.variant->pass.flush);
    EXPECT_EQ(impl.primitives.kinds.raw(), 0x00410000u);
    EXPECT_EQ(impl.primitives.control.raw(), 0x1080u);
    // The vertex function was described with 100 spill bytes and the fragment function with none,
    // which is what these two checks tell apart.
    EXPECT_TRUE(impl.vertexSpill.spills());
    EXPECT_FALSE(impl.fragmentSpill.spills());
    // The vertex outputs lie where the fragment program expects them, so the pipeline borrows the
    // table of the fragment variant. The end of MatchTheirFunctions shows the other case, a table
    // of the pipeline's own.
    EXPECT_EQ(impl.varyingTable(), impl.fragment.variant->varyingTable.get());
    EXPECT_EQ(
        impl.vertex.variant->token(true, 0).mode.get<Zarn::VertexStageMode::PrimitiveIdentifier>(),
        1u);

    EXPECT_EQ(pipeline->objectThreadExecutionWidth(), 32u);
    // Threadgroup and tile sizes come from tile functions; a pipeline made of a vertex and a
    // fragment function reports 0.
    EXPECT_EQ(pipeline->maxTotalThreadsPerThreadgroup(), 0u);
    EXPECT_EQ(pipeline->maxTileStorageLength(), 0u);
    EXPECT_EQ(pipeline->allocatedSize(),
              impl.vertex.variant->allocatedBytes() + impl.fragment.variant->allocatedBytes());
    const auto binaries = pipeline->pipelineBinaries();
    EXPECT_EQ(binaries.size(), 4u);
    EXPECT_EQ(binaries.at("vertex").size(), 1u);
    // `at` throws for a missing key, so the list of libraries has to be there even when it is
    // empty.
    EXPECT_TRUE(binaries.at("fragment-dynamic-libraries").empty());
}

TEST_F(RenderPipelines, DoWithoutFragments) {
    const auto descriptor = describe({.name = "place"}, {.name = "shade"});
    // Taken out again after `describe` has set it; with rasterization off as well, nothing is left
    // that needs fragments.
    descriptor->fragmentFunction = nullptr;
    descriptor->isRasterizationEnabled = false;
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    const auto& impl = pipeline->impl();
    EXPECT_EQ(impl.raster.control.raw(), 0x00200200u);
    EXPECT_EQ(impl.raster.front.raw(), 0x07E00000u);
    EXPECT_EQ(impl.raster.flush.raw(), 0u);
    EXPECT_EQ(impl.primitives.control.raw(), 0x00020080u);
    // Without a fragment variant there is no table to borrow, so whoever uses the result must be
    // ready for null.
    EXPECT_EQ(impl.varyingTable(), nullptr);
    EXPECT_EQ(pipeline->getFragmentShaderTelemetryID(), 0u);
    EXPECT_EQ(pipeline->imageblockSampleLength(), 0u);
}

TEST_F(RenderPipelines, JoinVisibilityGroups) {
    struct {
        std::uint8_t mode;
        std::uint64_t passType;  ///< would be 1 for the first
    } const cases[] = {{0, 0}, {1, 3}};
    for (const auto& [mode, passType] : cases) {
        const auto descriptor = describe(
            {.name = "place"},
            {.name = "shade", .writesColor = true, .more = [mode = mode](ReplyImage& image) {
                 image.metadata("__GPU_METADATA").table(2).set(1, mode);
                 loading(image, 2).set(1, std::uint64_t(2));
             }});
        descriptor->explicitVisibilityGroupID = 5;
        const auto pipeline = make(descriptor);
        ASSERT_TRUE(pipeline) << failure();
        const auto& raster = pipeline->impl().raster;
        // The group of the descriptor, 5, arrives unchanged in both modes.
        EXPECT_EQ(raster.flush.raw(), 5u);
        // The cast makes the message show a number, because a `std::uint8_t` is printed as a
        // character.
        EXPECT_EQ(raster.control.get<Zarn::RasterControl::PassType>(), passType) << int(mode);
    }
}

TEST_F(RenderPipelines, MatchTheirFunctions) {
    // The vertex function is compiled for what the fragment function reads.
    std::vector<std::string> compiled;
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        // Requests may come without a name; they are left out, so that the list holds the
        // described functions alone.
        if (!request.name.empty()) compiled.push_back(request.name);
        return std::nullopt;
    });
    const auto reads = [](const char* varyings) {
        // Captured by value, because the lambda is called after `reads` has returned.
        return [=](ReplyImage& image) { loading(image, 5).set(0, varyings); };
    };
    const auto descriptor = describe({.name = "place"}, {.name = "shade", .more = reads("color")});
    const auto first = make(descriptor), second = make(descriptor);
    ASSERT_TRUE(first && second) << failure();
    // "shade" comes first, since its inputs must be known before "place" can be compiled for them.
    // The second pipeline adds no entry to the list, and the next two lines show that it uses the
    // very same variants.
    EXPECT_EQ(compiled, (std::vector<std::string>{"shade", "place"}));
    EXPECT_EQ(first->impl().vertex.variant, second->impl().vertex.variant);
    EXPECT_EQ(first->impl().fragment.variant, second->impl().fragment.variant);

    // Another blend changes the fragment program alone; another input the vertex program too.
    descriptor->colorAttachments[0].blendingState = TLQBlendingStateOn;
    const auto blended = make(descriptor);
    EXPECT_NE(blended->impl().fragment.variant, first->impl().fragment.variant);
    EXPECT_EQ(blended->impl().vertex.variant, first->impl().vertex.variant);
    descriptor->fragmentFunction =
        function({.name = "tint", .more = reads("tint")}, TLQFunctionTypeFragment);
    EXPECT_NE(make(descriptor)->impl().vertex.variant, first->impl().vertex.variant);
    // The list runs on from the first pipeline: the blend added "shade", and the new fragment
    // function added "tint" and, because it reads something else, "place" once more.
    EXPECT_EQ(compiled, (std::vector<std::string>{"shade", "place", "shade", "tint", "place"}));

    // Outputs that have moved: the pipeline has inputs of its own for them.
    descriptor->vertexFunction =
        function({.name = "amplify",
                  .more =
                      [](ReplyImage& image) {
                          loading(image, 1).table(7).set(0, 1u);
                          // Seven entries of one name, told apart by field 2, which runs from 0 to
                          // 6.
                          for (std::uint32_t i = 0; i < 7; ++i) {
                              loading(image, 1).append(9).set(2, i).set(4, "v");
                          }
                      }},
                 TLQFunctionTypeVertex);
    const auto moved = make(descriptor);
    ASSERT_TRUE(moved) << failure();
    // A variant can be shared between pipelines, so the moved places go into a table that belongs
    // to this pipeline and not into that of the variant.
    EXPECT_NE(moved->impl().varyingTable(), moved->impl().fragment.variant->varyingTable.get());
}

TEST_F(RenderPipelines, SayWhyThereIsNone) {
    EXPECT_FALSE(make(nullptr));
    EXPECT_EQ(failure(), "2: pipeline descriptor is nil");
    EXPECT_FALSE(make(platform::make<TLQRenderPipelineDescriptor>()));
    EXPECT_EQ(error->code, 2);

    // One byte more than the 65536 that the tile test further down still accepts. The message
    // names the stage, so both are tried.
    EXPECT_FALSE(make(describe({.name = "deep", .spillBytes = 65537}, {.name = "shade"})));
    EXPECT_EQ(failure(), "3: Vertex function exceeds available stack space");
    EXPECT_FALSE(make(describe({.name = "place"}, {.name = "deep", .spillBytes = 65537})));
    EXPECT_EQ(failure(), "3: Fragment function exceeds available stack space");

    // With this field set, the vertex function is refused as a post-tessellation one and gets a
    // message of its own.
    const auto patches = [](ReplyImage& image) { loading(image, 6).set(5, std::uint8_t(1)); };
    struct {
        FunctionDescription vertex, fragment;
        const char* message;
    } const cases[] = {
        {{.name = "place", .textures = {0}},
         {.name = "shade"},
         "3: Vertex shader cannot be used with indirect command buffers"},
        {{.name = "place"},
         {.name = "shade", .textures = {0}},
         "3: Fragment shader cannot be used with indirect command buffers"},
        {{.name = "place", .buffers = {49}},
         {.name = "shade"},
         "3: Vertex shader cannot be used with indirect command buffers"},
        {{.name = "place", .more = patches},
         {.name = "shade"},
         "3: Post-tessellation vertex shader cannot be used with indirect command buffers"},
    };
    // In each case one function has a single trait that rules out indirect command buffers and the
    // other is plain, so the message has to pick the right stage.
    for (const auto& [vertex, fragment, message] : cases) {
        const auto indirect = describe(vertex, fragment);
        indirect->supportIndirectCommandBuffers = true;
        EXPECT_FALSE(make(indirect));
        EXPECT_EQ(failure(), message);
    }

    // Buffers of the driver's have other places than for kernels.
    const auto reachable = describe({.name = "place", .buffers = {45}}, {.name = "shade"});
    // Buffer 45 passes where 49 in the cases above is refused.
    reachable->supportIndirectCommandBuffers = true;
    EXPECT_TRUE(make(reachable)) << failure();

    for (const auto* failing : {"place", "shade"}) {
        // The hook lives for one round of the loop, so one stage fails at a time while the other
        // gets its usual answer.
        const CompilerHook hook([&](const CompileRequest& request) -> Reply {
            if (request.name != failing) return std::nullopt;
            // The compiler's own code, 3, is not passed on: the pipeline reports 4 with the
            // compiler's text, whichever stage fails.
            return platform::compilerFailure(3, "too slow");
        });
        EXPECT_FALSE(make(describe({.name = "place"}, {.name = "shade"})));
        EXPECT_EQ(failure(), "4: too slow") << failing;
    }

    const auto lost =
        describe({.name = "lost",
                  .more =
                      [](ReplyImage& image) {
                          // Nothing defines "gone", so linking fails, and the message has to name
                          // both the symbol and the function that refers to it.
                          image.relocate({.address = 100, .type = 0, .target = "gone"});
                      }},
                 {.name = "shade"});
    EXPECT_FALSE(make(lost));
    EXPECT_EQ(failure(), "2: Undefined symbols:\n  gone, referenced from: lost\n");
}

TEST_F(RenderPipelines, TraceTheCompilesOfTheirStages) {
    std::vector<platform::TraceEvent> events;
    platform::setTraceSink([&](const auto& event) { events.push_back(event); });
    const auto pipeline = make(describe({.name = "place"}, {.name = "shade"}));
    // Taken down before the first ASSERT, which may leave the test early: the sink refers to the
    // local `events` and must not outlive it.
    platform::setTraceSink(nullptr);
    ASSERT_TRUE(pipeline) << failure();
    ASSERT_EQ(events.size(), 4u);
    for (const std::uint32_t stage : {0, 1}) {
        // The events come in pairs of begin and end: entries 0 and 1 with codes 0xC0 and 0xC1,
        // then entries 2 and 3 with 0x80 and 0x81.
        const auto &begins = events[2 * stage], &ends = events[2 * stage + 1];
        const auto code = stage == 0 ? 0xC0u : 0x80u;
        EXPECT_EQ(begins.code, code);
        EXPECT_EQ(ends.code, code + 1);
        // Both are read from the events themselves, so the comparisons below fix the subject as
        // the same at begin and end but say nothing about the values. The last check of the loop
        // makes sure that neither is zero.
        const auto subject = begins.words[1], codeBytes = ends.words[3];
        using Words = std::array<std::uint64_t, 4>;
        EXPECT_EQ(begins.words, (Words{device->globalTraceObjectID(), subject, 0, 0}));
        EXPECT_EQ(ends.words, (Words{begins.words[0], subject, ~0ull, codeBytes}));
        EXPECT_TRUE(subject && codeBytes);
    }
}

TEST_F(RenderPipelines, ReflectTheirFunctionsWhenAsked) {
    const auto descriptor =
        describe({.name = "place", .spillBytes = 8}, {.name = "shade", .writesColor = true});
    Ref<TLQRenderPipelineReflection> reflection;
    // Options of 0 succeed but leave the reference empty; the reflection is filled once an option
    // asks for it.
    ASSERT_TRUE(device->newRenderPipelineStateWithDescriptor(descriptor.get(), 0, &reflection));
    EXPECT_FALSE(reflection);
    ASSERT_TRUE(device->newRenderPipelineStateWithDescriptor(
        descriptor.get(), TLQPipelineOptionPerformanceStatistics, &reflection));
    ASSERT_TRUE(reflection);
    // Compared byte by byte, since the reflection has to carry the same serialized function that
    // the descriptor was given.
    EXPECT_TRUE(std::ranges::equal(reflection->vertex.data->span(),
                                   descriptor->vertexFunction->serialized()->span()));
    EXPECT_TRUE(std::ranges::equal(reflection->fragment.data->span(),
                                   descriptor->fragmentFunction->serialized()->span()));
    EXPECT_EQ(reflection->flags, 1u << 3);
    EXPECT_EQ(reflection->performanceStatistics.size(), 2u);

    // Whoever measures compiles learns of the whole pipeline, too.
    const auto measured = describe({.name = "place"}, {.name = "shade"});
    ASSERT_TRUE(device->newRenderPipelineStateWithDescriptor(
        measured.get(),
        TLQPipelineOptionPerformanceStatistics | TLQPipelineOptionCompileTimeStatistics,
        &reflection));
    EXPECT_TRUE(reflection->performanceStatistics.contains(
        std::string(TLQCompileTimeStatisticsKeyPipelineTotal)));
}

/// The compiler may treat the application's code in another way.
TEST_F(RenderPipelines, ShareProgramsOnlyOfTheSameOptions) {
    int compiles = 0;
    const CompilerHook hook([&](const CompileRequest&) -> Reply {
        // The count is not reset between the rounds, so the numbers below are running totals.
        ++compiles;
        return std::nullopt;
    });
    const auto descriptor = describe({.name = "place"}, {.name = "shade"});
    // The first round compiles both stages, which makes 2; the second finds them and stays at 2;
    // the third has another option and compiles both again, 2 + 2 = 4.
    for (const int expected : {2, 2, 4}) {
        // `operator[]` inserts the key with an empty value; its presence alone is enough to keep
        // the programs apart.
        if (expected == 4) descriptor->gpuCompilerSPIOptions["enable-bounds-checking"];
        ASSERT_TRUE(make(descriptor)) << failure();
        EXPECT_EQ(compiles, expected);
    }
}

TEST_IN_FRESH_PROCESS(RenderPipelinesWithNewerInterfaces, AskForOpenGLInTheOlderWay) {
    // Set before the device is made, and in a process of its own, because the settings are shared
    // by the whole process and would carry over into other tests.
    platform::settings().featureFlags["enable_yirnt_interfaces_for_tellan3"] = true;
    const auto device = newDevice();
    const auto library =
        TLQLibrary::describe(device, {{.name = "place", .type = TLQFunctionTypeVertex},
                                      {.name = "shade", .type = TLQFunctionTypeFragment}});
    std::map<std::string, bool> asked;
    const CompilerHook hook([&](const CompileRequest& request) {
        if (request.request) asked[request.name] = request.request->useYIRNTInterfaces;
        return std::nullopt;
    });
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    for (const bool isOpenGL : {false, true}) {
        descriptor->vertexFunction = library->newFunctionWithName("place");
        descriptor->fragmentFunction = library->newFunctionWithName("shade");
        descriptor->openGLModeEnabled = isOpenGL;
        ASSERT_TRUE(device->newRenderPipelineStateWithDescriptor(descriptor.get()));
        // `asked` is not cleared between the rounds, so the entry of "place" may still be that of
        // the first. "shade" must have been compiled again, as its value goes from true to false.
        EXPECT_EQ(asked, (std::map<std::string, bool>{{"place", true}, {"shade", !isOpenGL}}));
    }
}

TEST_F(RenderPipelines, ReportsTellWhatFragmentFunctionsWrite) {
    const auto replacesDepth = [](ReplyImage& image) {
        // Field 1 set to 2 is what makes the function count as one that writes depth.
        image.metadata("__GPU_METADATA").table(2).set(1, std::uint8_t(2));
    };
    const auto reportOf = [&](FunctionDescription fragment) {
        EXPECT_TRUE(make(describe({.name = "place"}, std::move(fragment)))) << failure();
        platform::Dictionary report;
        device->telemetry().clientFlags |= 1;
        // Collecting also resets, so a report tells of one pipeline: "paint" shows no depth write
        // although "move" just before it did.
        device->telemetry().collectAndReset(report);
        return std::pair(report.contains("ShaderDepthWrite"), report.contains("RenderImageWrite"));
    };
    EXPECT_EQ(reportOf({.name = "shade"}), std::pair(false, false));
    EXPECT_EQ(reportOf({.name = "move", .more = replacesDepth}), std::pair(true, false));
    EXPECT_EQ(reportOf({.name = "paint", .writtenTextures = {4}}), std::pair(false, true));
}

TEST_F(RenderPipelines, TellToolsWhatTheCompilerSaid) {
    const auto instrumentation = platform::make<TLQFunctionDescriptor>();
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        if (request.name != "shade") return std::nullopt;
        TLQBinaryRequestReply reply;
        // A returned reply replaces the usual one, so the hook has to supply the image and the
        // reflection too; the instrumentation data is what the test is after.
        reply.image = platform::describedProgramImage(*request.request->function);
        reply.reflectionBlock = request.request->function->serialized();
        reply.debugInstrumentationData = instrumentation;
        return reply;
    });
    const auto sampler = [](std::uint64_t identifier) {
        return [=](ReplyImage& image) { loading(image, 0).set(4, std::vector{identifier}); };
    };
    const auto descriptor =
        describe({.name = "place", .more = sampler(7)}, {.name = "shade", .more = sampler(3)});
    descriptor->fragment.preloadedLibraries = {device->newDynamicLibrary(
        TLQLibrary::describe(device, {{.name = "weigh", .type = TLQFunctionTypeVisible}}).get())};
    Ref<TLQRenderPipelineReflection> reflection;
    const auto pipeline = device->newRenderPipelineStateWithDescriptor(
        descriptor.get(), TLQPipelineOptionShaderValidation | TLQPipelineOptionConstantSamplers,
        &reflection, &error);
    ASSERT_TRUE(pipeline && reflection) << failure();
    // The samplers of both stages are joined in one list, with 3 from the fragment function ahead
    // of 7 from the vertex function.
    EXPECT_EQ(reflection->constantSamplers, (std::vector<std::uint64_t>{3, 7}));
    EXPECT_TRUE(reflection->fragment.dynamicLibraries.empty());  // nobody calls it
    ASSERT_TRUE(pipeline->fragmentReports.debugInstrumentationData);
    EXPECT_EQ(pipeline->fragmentReports.debugInstrumentationData->data, instrumentation);
    // "place" got the usual answer, so nothing is attached to the vertex stage.
    EXPECT_FALSE(pipeline->vertexReports.debugInstrumentationData);

    const auto wanted = platform::make<TLQFunctionDescriptor>();
    wanted->name = "weigh";
    // The stage has to be exactly vertex or exactly fragment. The vertex stage answers for "weigh"
    // too, although the library was preloaded for the fragment stage alone.
    for (const std::uint64_t stage : {0, 1, 2, 4, 32}) {
        const bool isThere = stage == TLQRenderStagesVertex || stage == TLQRenderStagesFragment;
        EXPECT_EQ(bool(pipeline->functionReflectionWithFunctionDescriptor(wanted.get(), stage)),
                  isThere);
    }
    EXPECT_TRUE(pipeline->newVertexShaderDebugInfo() && pipeline->newFragmentShaderDebugInfo());
    EXPECT_FALSE(pipeline->newTileShaderDebugInfo());
}

TEST_F(RenderPipelines, LinkTheFunctionsOfEachStage) {
    const auto descriptor = describe({.name = "place"}, {.name = "shade"});
    const auto weigh = binaryFunction({.name = "weigh", .registers = 90, .spillBytes = 40});
    descriptor->fragment.linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->fragment.linkedFunctions->binaryFunctions = {weigh};
    const auto bend = binaryFunction({.name = "bend", .registers = 90, .spillBytes = 40});
    descriptor->vertex.linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->vertex.linkedFunctions->binaryFunctions = {bend};
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    EXPECT_EQ(pipeline->impl().fragment.linked.libraries.size(), 1u);
    // The 90 registers are those of "weigh": linking carries its need over to the variant that may
    // call it.
    EXPECT_EQ(pipeline->impl().fragment.variant->loadState.needs().temporaries, 90u);
    // There is room for all threads that the program's own registers allow.
    for (const auto& spill : {pipeline->impl().vertexSpill, pipeline->impl().fragmentSpill}) {
        // Neither "place" nor "shade" was described with spill bytes; the 40 of the linked
        // functions are enough to make both stages spill.
        EXPECT_TRUE(spill.spills());
        EXPECT_GT(spill.occupancy, Zarn::spillOccupancy(90));
    }

    EXPECT_TRUE(pipeline->functionHandleWithFunction(weigh.get(), TLQRenderStagesFragment));
    // A handle belongs to the stage that linked the function. No stage, another stage, and 3,
    // which joins two bits, are all refused.
    for (const std::uint64_t stage : {0, 1, 3, 4, 32}) {
        EXPECT_FALSE(pipeline->functionHandleWithFunction(weigh.get(), stage)) << stage;
    }
    const auto table = platform::make<TLQVisibleFunctionTableDescriptor>();
    const auto isThere = [&](std::uint64_t stage) {
        return bool(pipeline->newVisibleFunctionTableWithDescriptor(table.get(), stage));
    };
    EXPECT_TRUE(isThere(TLQRenderStagesVertex) && isThere(TLQRenderStagesFragment));
    // As with the handles, a table is for one stage: neither none nor a combination will do.
    EXPECT_FALSE(isThere(0) || isThere(3));
}

TEST_F(RenderPipelines, TellLinkedFunctionsOfTheProgram) {
    const auto place = [](ReplyImage& image) {
        image.symbolMetadata("resolve").table(4).set(18, true);
        // "last" is declared by the linked function but referred to by the program, so its place
        // can be worked out only when the two are linked.
        image.metadata("__GPU_LD_MD").table(0).set(20, 8u).set(21, 4u).append(22).set(0, "last");
    };
    const auto resolve = binaryFunction({.name = "resolve", .more = place});
    const auto descriptor = describe(
        {.name = "place"}, {.name = "shade", .more = [](auto& image) {
                                image.metadata("__GPU_METADATA").table(0).set(41, 100u);
                                image.relocate({.address = 66, .type = 6, .target = "resolve"});
                                image.relocate({.address = 74, .type = 6, .target = "last"});
                            }});
    descriptor->rasterSampleCount = 4;
    descriptor->fragment.linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->fragment.linkedFunctions->binaryFunctions = {resolve};
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    const auto& fragment = pipeline->impl().fragment;
    // Checked before the copy below, which reads through it.
    ASSERT_TRUE(fragment.linked.state.got);
    std::uint32_t samples;
    std::memcpy(&samples, fragment.linked.state.got->cpuAddress(), sizeof samples);
    // The table of the linked functions begins with the sample count, 4, which the descriptor gave
    // to this pipeline.
    EXPECT_EQ(samples, 4u);
    // Counted from the end of a thread's memory, where the program's own data lie.
    std::int32_t last;
    // Address 74 is no multiple of 4, so the word is copied out instead of being read through a
    // pointer.
    std::memcpy(&last, fragment.variant->code.text.cpuAddress() + 74, sizeof last);
    // The 100 set in field 41 of the program's metadata shifts the result: -16 - 100 = -116.
    // Offsets like this are negative, hence the signed type.
    EXPECT_EQ(last, -16 - 100);
}

TEST_F(RenderPipelines, ComeOutOfArchives) {
    const auto descriptor = describe({.name = "place"}, {.name = "shade"});
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    EXPECT_FALSE(archive->addRenderPipelineFunctionsWithDescriptor(nullptr, &error));
    EXPECT_EQ(failure(), "2: pipeline descriptor is nil");
    EXPECT_TRUE(archive->addRenderPipelineFunctionsWithDescriptor(descriptor.get(), &error));
    // `error` still held the refusal of the nil descriptor, so success has to clear it.
    EXPECT_FALSE(error);

    // Installed once the archive has been filled, which needs the compiler. From here on a compile
    // fails, so a pipeline that does come about cannot owe its programs to one.
    const CompilerHook nobody([](const CompileRequest&) -> Reply {
        return platform::compilerFailure(2, "not from an archive");
    });
    const auto fromArchive = [&](const char* fragment) {
        // New function objects with the same names, so the archive has to recognize the programs
        // by what they are and not by the object they were added from.
        const auto fresh = describe({.name = "place"}, {.name = fragment});
        fresh->binaryArchives = {archive};
        return device->newRenderPipelineStateWithDescriptor(
            fresh.get(), TLQPipelineOptionFailOnBinaryArchiveMiss, nullptr, &error);
    };
    EXPECT_TRUE(fromArchive("shade")) << failure();
    EXPECT_FALSE(fromArchive("tint"));
    // The text is not the one from the hook: with this option a miss ends the attempt, and the
    // compiler's refusal does not show.
    EXPECT_EQ(failure(), "5: no archive holds this program");
}

// ---- Tiles

TEST_F(RenderPipelines, RunOneFunctionForTiles) {
    const auto descriptor = platform::make<TLQTileRenderPipelineDescriptor>();
    // Hides the fixture's `make` and sets the tile function anew on one shared descriptor. The
    // other settings stay from step to step, so the order of the steps below matters.
    const auto make = [&](FunctionDescription tile, std::uint64_t options = 0,
                          Ref<TLQRenderPipelineReflection>* reflection = nullptr) {
        error = nullptr;
        descriptor->tileFunction = function(std::move(tile), TLQFunctionTypeKernel);
        return platform::cast<ZarnFenworFamilyRenderPipeline>(
            device->newRenderPipelineStateWithTileDescriptor(descriptor.get(), options, reflection,
                                                             &error));
    };
    descriptor->colorAttachments[0].pixelFormat = rgba8;
    descriptor->maxTotalThreadsPerThreadgroup = 64;
    const auto measure = [](ReplyImage& image) {
        image.metadata("__GPU_ARCH_LD_MD").table(2).set(2, 8u).set(3, 64u);
    };
    Ref<TLQRenderPipelineReflection> reflection;
    // 65536 spill bytes are still accepted; 65537 further down is refused.
    const auto pipeline = make({.name = "sort", .spillBytes = 65536, .more = measure},
                               TLQPipelineOptionPerformanceStatistics, &reflection);
    ASSERT_TRUE(pipeline && reflection) << failure();
    EXPECT_EQ(pipeline->maxTotalThreadsPerThreadgroup(), 64u);
    // The third dimension is not multiplied in, as 64 is no multiple of 7. Four samples, further
    // down, make it 4 * 64 = 256.
    EXPECT_EQ(pipeline->imageblockMemoryLengthForDimensions({4, 2, 7}), 64u);
    // The tile program takes the place of the fragment program in `impl()`, so its spill is found
    // there.
    EXPECT_TRUE(pipeline->impl().fragmentSpill.spills());
    EXPECT_EQ(pipeline->getVertexShaderTelemetryID(), 0u);
    EXPECT_EQ(pipeline->pipelineBinaries().at("tile").size(), 1u);
    EXPECT_TRUE(reflection->tile.data && !reflection->vertex.data);
    EXPECT_FALSE(reflection->performanceStatistics.empty());

    descriptor->sampleCount = 4;
    const auto ofSamples = make({.name = "sort", .more = measure});
    ASSERT_TRUE(ofSamples) << failure();
    // Extending makes another pipeline, which has to keep the sample count of the one it came
    // from.
    const auto extended = ofSamples->newRenderPipelineStateWithAdditionalBinaryFunctions(
        platform::make<TLQRenderPipelineFunctionsDescriptor>().get(), &error);
    ASSERT_TRUE(extended) << failure();
    EXPECT_EQ(extended->imageblockMemoryLengthForDimensions({4, 2, 7}), 4 * 64u);

    EXPECT_FALSE(make({.name = "deep", .spillBytes = 65537}));
    EXPECT_EQ(failure(), "3: Tile function exceeds available stack space");
    descriptor->rasterSampleCount = 8;
    EXPECT_FALSE(make({.name = "sort"}));
    EXPECT_EQ(failure(), "2: the device does not support so many samples");
    descriptor->tileFunction = nullptr;
    // Goes to the device directly, because the local `make` would set a tile function again.
    EXPECT_FALSE(device->newRenderPipelineStateWithTileDescriptor(descriptor.get(), &error));
    EXPECT_EQ(failure(), "2: tileFunction must not be nil");
}

// ---- Threads

using RenderPipelinesThreads = RenderPipelines;

TEST_F(RenderPipelinesThreads, CompileInTheBackground) {
    // Atomic, since the hook may run on several threads at once.
    std::atomic<int> compiles = 0;
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        compiles += !request.name.empty();
        // The pause makes it likely that further requests arrive while the first compile is still
        // running, when they have to wait for its result instead of starting their own.
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return std::nullopt;
    });
    const auto descriptor = describe({.name = "place"}, {.name = "shade"});
    // The size is fixed before the handlers take references to the elements; a vector that grew
    // would move them.
    std::vector<std::promise<Ref<_TLQRenderPipelineState>>> answers(16);
    for (auto& answer : answers) {
        device->newRenderPipelineStateWithDescriptor(
            descriptor.get(), 1 << 16,
            [&](const auto& pipeline, const auto& reflection, const auto& failure) {
                EXPECT_TRUE(reflection && !failure);
                answer.set_value(pipeline);
            });
    }
    std::set<const void*> variants;
    for (auto& answer : answers) {
        const auto pipeline =
            platform::cast<ZarnFenworFamilyRenderPipeline>(answer.get_future().get());
        ASSERT_TRUE(pipeline);
        variants.insert(pipeline->impl().vertex.variant.get());
        variants.insert(pipeline->impl().fragment.variant.get());
    }
    // Sixteen pipelines insert 32 pointers, of which two differ: one vertex variant and one
    // fragment variant.
    EXPECT_EQ(variants.size(), 2u);
    // Read after the answers are in, when the compiles they waited for are over.
    EXPECT_EQ(compiles, 2);

    std::promise<std::string> refusal;
    // A nil descriptor is refused through the handler as well, with a null pipeline's error in
    // hand; its description lacks the code that `failure()` puts in front.
    device->newRenderPipelineStateWithDescriptor(nullptr, [&](const auto&, const auto& failure) {
        refusal.set_value(failure->description);
    });
    // Waiting here also keeps `refusal` alive until the handler has set it.
    EXPECT_EQ(refusal.get_future().get(), "pipeline descriptor is nil");
}

}  // namespace
