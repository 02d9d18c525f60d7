/*
 * Tests the version 4 compiler interface from descriptors to pipelines that run. The fixture
 * supplies a device, a library of described functions and a compiler; its helpers build
 * descriptors, launch a compute pipeline over four numbers, or walk the commands of a drawn
 * triangle. Hooks count, capture, damage or refuse compiles, which shows where a program came
 * from. The tests cover linking, error texts, archives, conversion to the classic descriptors and
 * options, and tasks that finish on other threads. Errors go through one shared field, which
 * failure() reads and empties.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <future>

#include "driver/compiler/descriptor_conversion.h"
#include "driver/compiler/render_pipeline.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/stand_in.h"
#include "platform/gpu/walker.h"
#include "platform/tellan/tlq_compiler.h"
#include "tests/compiler/damaged_reply.h"
#include "tests/device/new_device.h"
#include "tests/support/commit_and_wait.h"

namespace Zarn {
namespace {

using platform::CompileRequest;
using platform::CompilerHook;
using Reply = std::optional<TLQBinaryRequestReply>;

// Each test gets a new device, library and compiler, so programs compiled by one test are not
// found by the next.
class CompilersNext : public testing::Test {
protected:
    /// Hooks are to see what a test compiles, not the programs of the driver.
    CompilersNext() { device->setupDeferred(); }

    // The name is not looked up here. "gone", which the library lacks, gives a descriptor like the
    // others and is refused only when something is made from it.
    Ref<TLQ4FunctionDescriptor> named(const char* name) {
        auto function = platform::make<TLQ4LibraryFunctionDescriptor>();
        function->library = library;
        function->name = name;
        return function;
    }
    // Accepts null, which the test of refusals uses to leave the function out.
    Ref<TLQ4ComputePipelineDescriptor> describe(Ref<TLQ4FunctionDescriptor> function) {
        auto descriptor = platform::make<TLQ4ComputePipelineDescriptor>();
        descriptor->computeFunctionDescriptor = std::move(function);
        return descriptor;
    }
    Ref<TLQ4BinaryFunctionDescriptor> binary(const char* name) {
        auto descriptor = platform::make<TLQ4BinaryFunctionDescriptor>();
        descriptor->functionDescriptor = named(name);
        return descriptor;
    }
    // Only attachment 0 gets a format; depth, stencil and blending stay at their defaults, which
    // the test of classic descriptors builds on.
    Ref<TLQ4RenderPipelineDescriptor> describeShapes(const char* fragment = "shade") {
        auto descriptor = platform::make<TLQ4RenderPipelineDescriptor>();
        descriptor->vertexFunctionDescriptor = named("place");
        descriptor->fragmentFunctionDescriptor = named(fragment);
        descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        return descriptor;
    }
    /// "CODE: TEXT" of the last failure, which is forgotten.
    std::string failure() {
        // Emptying the field keeps an old error from passing for a new one. Without an error the
        // result is an empty string, so `<< failure()` can follow any assertion.
        const auto last = std::exchange(error, nullptr);
        return last ? std::to_string(last->code) + ": " + last->description : "";
    }

    /// Runs the pipeline over some numbers.
    std::vector<std::uint32_t> run(_TLQComputePipelineState* pipeline) {
        const auto data = device->newBufferWithLength(4 * sizeof(std::uint32_t), 0);
        auto* const numbers = static_cast<std::uint32_t*>(data->contents());
        std::copy_n(std::begin({1u, 2u, 30u, 400u}), 4, numbers);
        // The argument table holds only a GPU address, which does not tell the queue which buffer
        // is used. The set does: the buffer is added, the set is committed, and the queue gets it
        // before the commands are sent.
        const auto resident = device->newResidencySetWithDescriptor(nullptr);
        resident->addAllocation(data.get());
        resident->commit();
        const auto bindings = platform::make<TLQ4ArgumentTableDescriptor>();
        // One slot is enough, as "triple" uses buffer 0 only.
        bindings->maxBufferBindCount = 1;
        const auto table = device->newArgumentTableWithDescriptor(bindings.get());
        table->setAddress(data->gpuAddress(), 0);

        const auto allocator = device->newCommandAllocator();
        const auto commands = device->newCommandBuffer();
        // The command buffer needs its allocator before encoding can begin, and the encoder has to
        // end before the buffer does.
        commands->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = commands->computeCommandEncoder();
        encoder->setComputePipelineState(pipeline);
        encoder->setArgumentTable(table.get());
        // Four threads in one group of four, so each thread has one number.
        encoder->dispatchThreads({4, 1, 1}, {4, 1, 1});
        encoder->endEncoding();
        commands->endCommandBuffer();

        const auto queue = device->newTLQ4CommandQueue();
        queue->addResidencySet(resident.get());
        // The numbers are read through the CPU pointer, so the wait must come before the copy that
        // is returned.
        EXPECT_TRUE(commitAndWait(*device, *queue, *commands));
        return {numbers, numbers + 4};
    }

    /// Draws a triangle. False when the GPU finds something wrong with it.
    bool draws(_TLQRenderPipelineState* pipeline) {
        const auto image = platform::make<TLQTextureDescriptor>();
        image->pixelFormat = TLQPixelFormatRGBA8;
        image->width = image->height = 64;
        image->usage = TLQTextureUsageRenderTarget;
        const auto pass = platform::make<TLQRenderPassDescriptor>();
        // The pass needs a render target in the same format as the pipeline's attachment 0, RGBA8
        // in both.
        pass->colorAttachments[0].texture = device->newTextureWithDescriptor(image.get());
        const auto allocator = device->newCommandAllocator();
        const auto commands = device->newCommandBuffer();
        commands->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(pipeline);
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder->endEncoding();
        commands->endCommandBuffer();
        // Nothing is sent to a queue here. The submission is taken from the command buffer's
        // storage and given straight to the walker, so the mark for version 4 is set by hand.
        auto submission = commands->commandBufferStorage()->submission({});
        submission.isVersion4 = true;
        const auto result = platform::gpu::walk(submission, true);
        // Comparing with an empty list, rather than asking empty(), prints the faults when there
        // are some.
        EXPECT_EQ(result.faults, std::vector<std::string>{});
        // No faults is not enough: the text must also show "3 x 1", so a walk that met no draw
        // does not count.
        return result.faults.empty() && result.text.find("3 x 1") != std::string::npos;
    }

    // What run() returns for "triple": its input 1, 2, 30, 400, each times 3.
    const std::vector<std::uint32_t> tripled = {3, 6, 90, 1200};
    // Members are made in the order they are declared, and both the library and the compiler are
    // made from the device, so it has to stay above them.
    const Ref<ZarnFenworDevice> device = newDevice();
    // The functions are descriptions, not shader code. Only "triple" has a body, so it is the one
    // whose results can be compared; the rest matter for their type, registers, spilled bytes or
    // colour output. "gone" must stay out of this list, since the tests of refusals count on its
    // absence.
    const Ref<TLQLibrary> library = TLQLibrary::describe(
        device, {{.name = "triple",
                  .buffers = {0},
                  .runs =
                      [](platform::gpu::Launch& launch) {
                          // The body runs once per launch and goes over all threads itself.
                          const auto numbers = launch.buffer<std::uint32_t>(0);
                          for (std::size_t i = 0; i < launch.threads(); ++i) numbers[i] *= 3;
                      }},
                 {.name = "weigh", .type = TLQFunctionTypeVisible, .spillBytes = 40},
                 {.name = "sort", .type = TLQFunctionTypeVisible, .registers = 90},
                 {.name = "place", .type = TLQFunctionTypeVertex},
                 {.name = "shade", .type = TLQFunctionTypeFragment, .writesColor = true},
                 {.name = "tint", .type = TLQFunctionTypeFragment, .writesColor = true},
                 {.name = "cull", .type = TLQFunctionTypeObject},
                 {.name = "grow", .type = TLQFunctionTypeMesh},
                 {.name = "blur"},
                 {.name = "idle"}});
    const Ref<_TLQ4Compiler> compiler = device->newCompilerWithDescriptor(nullptr);
    // Passed as the out parameter by the tests and emptied by failure().
    Ref<TLQError> error;
};

TEST_F(CompilersNext, MakePipelinesThatRun) {
    const auto descriptor = describe(named("triple"));
    descriptor->label = "triples";
    descriptor->maxTotalThreadsPerThreadgroup = 64;
    const auto pipeline =
        compiler->newComputePipelineStateWithDescriptor(descriptor.get(), nullptr, &error);
    ASSERT_TRUE(pipeline) << failure();
    EXPECT_EQ(pipeline->label(), "triples");
    EXPECT_TRUE(pipeline->reflection);
    EXPECT_EQ(run(pipeline.get()), tripled);

    const auto specialized = platform::make<TLQ4SpecializedFunctionDescriptor>();
    // Only the name differs and no constants are given, so the specialized function must give the
    // same numbers as the plain one.
    specialized->functionDescriptor = named("triple");
    specialized->specializedName = "triple_fast";
    const auto other = compiler->newComputePipelineStateWithDescriptor(describe(specialized).get(),
                                                                       nullptr, &error);
    ASSERT_TRUE(other) << failure();
    EXPECT_EQ(run(other.get()), tripled);
}

TEST_F(CompilersNext, MakePipelinesThatDraw) {
    const auto shapes = describeShapes();
    shapes->label = "shapes";
    const auto sort = compiler->newBinaryFunctionWithDescriptor(binary("sort").get(), nullptr);
    // Binaries are linked per stage. "sort" goes to the fragment stage alone and must show up
    // under that stage's name in the pipeline's binaries.
    const auto linking = platform::make<TLQ4RenderPipelineDynamicLinkingDescriptor>();
    linking->fragmentLinkingDescriptor =
        platform::make<TLQ4PipelineStageDynamicLinkingDescriptor>();
    linking->fragmentLinkingDescriptor->binaryLinkedFunctions = {sort};
    const auto pipeline = compiler->newRenderPipelineStateWithDescriptor(
        shapes.get(), linking.get(), nullptr, &error);
    ASSERT_TRUE(pipeline) << failure();
    EXPECT_EQ(pipeline->label(), "shapes");
    EXPECT_EQ(pipeline->pipelineBinaries().at("fragment-dynamic-libraries").size(), 1u);
    EXPECT_TRUE(draws(pipeline.get()));

    // Tile pipelines go through the same call as render pipelines; the type of the descriptor
    // decides which is made. This one is not drawn with, only asked for the thread limit it was
    // given.
    const auto tile = platform::make<TLQ4TileRenderPipelineDescriptor>();
    tile->tileFunctionDescriptor = named("blur");
    tile->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    tile->rasterSampleCount = 4;
    tile->maxTotalThreadsPerThreadgroup = 256;
    const auto blur = compiler->newRenderPipelineStateWithDescriptor(tile.get(), nullptr, &error);
    ASSERT_TRUE(blur) << failure();
    EXPECT_EQ(blur->maxTotalThreadsPerThreadgroup(), 256u);
}

// Each round builds new descriptors, but they name the same two functions, "place" and "shade". So
// the count is 2 and not 6: the functions are matched by what they are, not by descriptor object.
TEST_F(CompilersNext, CompileAFunctionOnceWhoeverNamesIt) {
    std::size_t compiled = 0;
    const CompilerHook hook([&](const CompileRequest&) -> Reply {
        ++compiled;
        return std::nullopt;
    });
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(
            compiler->newRenderPipelineStateWithDescriptor(describeShapes().get(), nullptr, &error))
            << failure();
    }
    EXPECT_EQ(compiled, 2u);
}

TEST_F(CompilersNext, DescribeRenderPipelinesInTheClassicWay) {
    const auto shapes = describeShapes();
    // Only state 1 turns into true; state 2 counts as off, although it is not zero.
    shapes->alphaToCoverageState = 1;
    shapes->alphaToOneState = 2;
    // All attachments ask for factor 4, but only attachment 1 has blending on. Attachment 0
    // therefore falls back to TLQBlendFactorOne, while attachment 1 keeps its 4.
    for (auto& attachment : shapes->colorAttachments) attachment.sourceRGBBlendFactor = 4;
    shapes->colorAttachments[1].blendingState = TLQBlendingStateOn;
    shapes->supportFragmentBinaryLinking = true;
    const auto classic =
        Tellan4To3ConversionUtility{device}.createTLQRenderPipelineDescriptor(*shapes, nullptr);
    // The descriptor names no depth or stencil format, and the conversion fills in these two fixed
    // values.
    EXPECT_EQ(classic->depthAttachmentPixelFormat, 651u);
    EXPECT_EQ(classic->stencilAttachmentPixelFormat, 652u);
    EXPECT_TRUE(classic->alphaToCoverageState && !classic->alphaToOneState);
    EXPECT_EQ(classic->colorAttachments[0].sourceRGBBlendFactor, TLQBlendFactorOne);
    EXPECT_EQ(classic->colorAttachments[1].sourceRGBBlendFactor, 4u);
    // The permission to add binaries is kept per stage, so setting it for fragments must not
    // spread to vertices.
    EXPECT_TRUE(classic->fragment.supportAddingBinaryFunctions &&
                !classic->vertex.supportAddingBinaryFunctions);
}

TEST_F(CompilersNext, SayWhyTheyMakeNothing) {
    const auto specialized = platform::make<TLQ4SpecializedFunctionDescriptor>();
    specialized->functionDescriptor = named("gone");
    const auto linked = describe(named("triple"));
    linked->staticLinkingDescriptor = platform::make<TLQ4StaticLinkingDescriptor>();
    // The pipeline's own function exists here and one to link is missing. That failure comes with
    // the general message and does not name the function.
    linked->staticLinkingDescriptor->functionDescriptors = {named("weigh"), named("gone")};
    // No function and an unknown name read alike, as both leave the pipeline without a compute
    // function. Inside a specialized descriptor the unknown name is reported itself, with code 1
    // instead of 2.
    const std::pair<Ref<TLQ4ComputePipelineDescriptor>, const char*> cases[] = {
        {nullptr, "2: pipeline descriptor is nil"},
        {describe(nullptr), "2: computeFunction must not be nil"},
        {describe(named("gone")), "2: computeFunction must not be nil"},
        {describe(specialized), "1: the library has no function \"gone\""},
        {linked, "2: Internal error during function compilation"},
    };
    // Each refusal must both return nothing and fill the error. As failure() empties the field, a
    // call that forgot to set it would show an empty string.
    for (const auto& [descriptor, reason] : cases) {
        EXPECT_FALSE(
            compiler->newComputePipelineStateWithDescriptor(descriptor.get(), nullptr, &error));
        EXPECT_EQ(failure(), reason);
    }
    // A null descriptor and one with an unknown name end in the same message.
    for (const auto& descriptor : {Ref<TLQ4BinaryFunctionDescriptor>(), binary("gone")}) {
        EXPECT_FALSE(compiler->newBinaryFunctionWithDescriptor(descriptor.get(), nullptr, &error));
        EXPECT_EQ(failure(), "1: Internal error creating binary function");
    }
    EXPECT_FALSE(compiler->newDynamicLibrary(nullptr, &error));
    EXPECT_EQ(failure(), "1: library is nil");

    const auto headless = describeShapes();
    headless->vertexFunctionDescriptor = nullptr;
    // The common base type lets a compute descriptor stand in the list, to be refused as the wrong
    // type for a render pipeline.
    const std::pair<Ref<TLQ4PipelineDescriptor>, const char*> renderCases[] = {
        {nullptr, "2: pipeline descriptor is nil"},
        {describe(named("triple")), "2: Provided descriptor was of incorrect type"},
        {headless, "2: vertexFunction must not be nil"},
        {describeShapes("gone"), "2: fragmentFunction must not be nil"},
        {platform::make<TLQ4TileRenderPipelineDescriptor>(), "2: tileFunction must not be nil"},
    };
    for (const auto& [descriptor, reason] : renderCases) {
        EXPECT_FALSE(
            compiler->newRenderPipelineStateWithDescriptor(descriptor.get(), nullptr, &error));
        EXPECT_EQ(failure(), reason);
    }
}

TEST_F(CompilersNext, LinkWhatIsDescribed) {
    const auto stitched = platform::make<TLQ4StitchedFunctionDescriptor>();
    stitched->functionGraph = platform::make<TLQFunctionStitchingGraph>();
    stitched->functionGraph->functionName = "weigh_and_sort";
    stitched->functionDescriptors = {named("weigh"), named("sort")};
    const auto descriptor = describe(named("triple"));
    const auto statically = platform::make<TLQ4StaticLinkingDescriptor>();
    // Two functions are public and one is private. The group names "sort" through a second
    // descriptor, reuses the stitched one, and adds "triple", which is in neither list.
    statically->functionDescriptors = {named("weigh"), stitched};
    statically->privateFunctionDescriptors = {named("sort")};
    statically->groups["all"] = {named("sort"), stitched, named("triple")};
    descriptor->staticLinkingDescriptor = statically;

    // Both binaries are compiled before the hook is set, so the request it captures can only be
    // one that came later.
    const auto sort = compiler->newBinaryFunctionWithDescriptor(binary("sort").get(), nullptr);
    const auto weigh = compiler->newBinaryFunctionWithDescriptor(binary("weigh").get(), nullptr);
    ASSERT_TRUE(sort && weigh);
    EXPECT_TRUE(sort->dynamicLibrary());
    EXPECT_FALSE(sort->intersectionProgram());
    const auto dynamically = platform::make<TLQ4PipelineStageDynamicLinkingDescriptor>();
    // "weigh" has a binary too but is left out here on purpose: the handles below depend on that
    // difference.
    dynamically->binaryLinkedFunctions = {sort};
    dynamically->preloadedLibraries = {compiler->newDynamicLibrary(library.get())};

    Ref<TLQCompileFunctionRequestData> request;
    const CompilerHook hook([&](const CompileRequest& asked) -> Reply {
        // The driver may still compile programs of its own, for the test before.
        if (asked.request) request = Ref(const_cast<TLQCompileFunctionRequestData*>(asked.request));
        return std::nullopt;
    });
    const auto pipeline = compiler->newComputePipelineStateWithDescriptor(
        descriptor.get(), dynamically.get(), nullptr, &error);
    ASSERT_TRUE(pipeline) << failure();
    EXPECT_EQ(run(pipeline.get()), tripled);
    ASSERT_TRUE(request);
    EXPECT_TRUE(request->useYIRNTInterfaces);
    // A group has the functions themselves, not others of the same name.
    ASSERT_EQ(request->visibleFunctions.size(), 2u);
    EXPECT_EQ(request->visibleFunctions[1]->name(), "weigh_and_sort");
    // The group has two entries, not three: "triple" is dropped because it is not among the linked
    // functions. The other two must equal the entries of the private and the visible list.
    EXPECT_EQ(request->visibleFunctionGroups["all"],
              (std::vector{request->privateVisibleFunctions.at(0), request->visibleFunctions[1]}));

    // One is the linked binary "sort", the other the preloaded library.
    EXPECT_EQ(pipeline->pipelineBinaries().at("compute-dynamic-libraries").size(), 2u);
    EXPECT_TRUE(pipeline->functionHandleWithBinaryFunction(sort.get()));
    // "weigh" is linked statically, but that gives its separate binary no handle. Adding the
    // binary makes a further pipeline that has one.
    EXPECT_FALSE(pipeline->functionHandleWithBinaryFunction(weigh.get()));
    const auto more = pipeline->newComputePipelineStateWithBinaryFunctions({weigh}, &error);
    ASSERT_TRUE(more) << failure();
    EXPECT_TRUE(more->functionHandleWithBinaryFunction(weigh.get()));
}

TEST_F(CompilersNext, FindInArchivesWhatOthersCompiled) {
    const auto settings = platform::make<TLQ4CompilerDescriptor>();
    // What this compiler makes is collected in the archive; the fixture's own compiler has no such
    // destination.
    settings->destinationBinaryArchive = device->newBinaryArchiveWithDescriptor(nullptr);
    const auto harvester = device->newCompilerWithDescriptor(settings.get());
    const auto triple = describe(named("triple"));
    ASSERT_TRUE(harvester->newComputePipelineStateWithDescriptor(triple.get(), nullptr));
    ASSERT_TRUE(harvester->newBinaryFunctionWithDescriptor(binary("weigh").get(), nullptr));
    const auto drawn =
        harvester->newRenderPipelineStateWithDescriptor(describeShapes().get(), nullptr);
    ASSERT_TRUE(drawn && draws(drawn.get()));  // with programs of the driver, which stay
    const auto meshes = platform::make<TLQ4MeshRenderPipelineDescriptor>();
    meshes->objectFunctionDescriptor = named("cull");
    meshes->meshFunctionDescriptor = named("grow");
    meshes->fragmentFunctionDescriptor = named("shade");
    const auto tiles = platform::make<TLQ4TileRenderPipelineDescriptor>();
    tiles->tileFunctionDescriptor = named("blur");
    // The two pointers have different types, so a braced list of them needs the casts to their
    // common base.
    for (TLQ4PipelineDescriptor* other :
         {(TLQ4PipelineDescriptor*)meshes.get(), (TLQ4PipelineDescriptor*)tiles.get()}) {
        ASSERT_TRUE(harvester->newRenderPipelineStateWithDescriptor(other, nullptr, &error));
    }
    {
        // The damaged reply makes the compile fail, yet "blur" as a compute function still leaves
        // its mark in the archive, as its lookup further down shows. The tile pipeline above used
        // "blur" with a good reply, and that one must still load.
        const CompilerHook damages([](const CompileRequest&) { return damagedReply(); });
        EXPECT_FALSE(harvester->newComputePipelineStateWithDescriptor(describe(named("blur")).get(),
                                                                      nullptr, &error));
        EXPECT_EQ(failure(), "3: Internal error during function compilation");
    }
    // The process id keeps test processes that run at the same time from writing to one file.
    const auto path = testing::TempDir() + "programs" + std::to_string(getpid());
    ASSERT_TRUE(settings->destinationBinaryArchive->serializeToURL(path));

    EXPECT_FALSE(device->newArchiveWithURL("", &error));
    const auto archive = device->newArchiveWithURL(path, &error);
    // The file is removed as soon as the archive is open, so all lookups below have to work
    // without its name. The path serves again at the end, as one that no longer exists.
    std::remove(path.c_str());
    ASSERT_TRUE(archive && !error) << failure();
    // From here to the end of the test each compile that reaches the hook is refused, so a
    // pipeline that is made can only have come from the archive. Drawing still works because the
    // driver's own programs were compiled by the earlier draw.
    const CompilerHook nobody([](const CompileRequest&) -> Reply {
        return platform::compilerFailure(TLQCompilerErrorCompilation, "not from an archive");
    });
    // Lookups use the descriptor's content: "triple" passes the same object again, while "weigh"
    // and the shapes are described anew and are found all the same.
    const auto pipeline = archive->newComputePipelineStateWithDescriptor(triple.get(), &error);
    ASSERT_TRUE(pipeline) << failure();
    EXPECT_EQ(run(pipeline.get()), tripled);
    const auto weigh = archive->newBinaryFunctionWithDescriptor(binary("weigh").get(), &error);
    ASSERT_TRUE(weigh) << failure();
    EXPECT_TRUE(weigh->dynamicLibrary());
    const auto shapes =
        archive->newRenderPipelineStateWithDescriptor(describeShapes().get(), &error);
    ASSERT_TRUE(shapes) << failure();
    EXPECT_TRUE(draws(shapes.get()));
    EXPECT_TRUE(archive->newRenderPipelineStateWithDescriptor(meshes.get(), &error)) << failure();
    EXPECT_TRUE(archive->newRenderPipelineStateWithDescriptor(tiles.get(), &error)) << failure();

    // Only the fragment function differs from the stored pipeline. Its vertex function is there,
    // but one missing stage is enough to refuse the whole.
    EXPECT_FALSE(
        archive->newRenderPipelineStateWithDescriptor(describeShapes("tint").get(), &error));
    EXPECT_EQ(failure(), "5: the archive does not hold this function");
    EXPECT_FALSE(
        archive->newComputePipelineStateWithDescriptor(describe(named("idle")).get(), &error));
    EXPECT_EQ(failure(), "5: the archive does not hold this function");
    // A third outcome besides found and not held: there is an entry for this function, but it
    // cannot be used, so the message differs from the one for "idle".
    EXPECT_FALSE(
        archive->newComputePipelineStateWithDescriptor(describe(named("blur")).get(), &error));
    EXPECT_EQ(failure(), "5: Internal error during archive lookup");
    // "sort" is in the library but was never harvested, which is code 5. "gone" is not even in the
    // library and fails earlier, with code 1.
    EXPECT_FALSE(archive->newBinaryFunctionWithDescriptor(binary("sort").get(), &error));
    EXPECT_EQ(failure(), "5: no archive holds this program");
    EXPECT_FALSE(archive->newBinaryFunctionWithDescriptor(binary("gone").get(), &error));
    EXPECT_EQ(failure(), "1: Internal error looking up binary function");

    // A compiler may be told to look there, and compiles the rest.
    const auto options = platform::make<TLQ4CompilerTaskOptions>();
    options->lookupArchives = {archive};
    // The archive answers for "triple", so the hook is not asked. "sort" is not there, goes on to
    // the compiler and gets the hook's refusal, code 3.
    EXPECT_TRUE(compiler->newComputePipelineStateWithDescriptor(triple.get(), options.get()));
    EXPECT_FALSE(
        compiler->newBinaryFunctionWithDescriptor(binary("sort").get(), options.get(), &error));
    EXPECT_EQ(failure(), "3: not from an archive");

    // A removed file, an empty name and a directory: none of them opens, and each must leave an
    // error.
    for (const auto& url : {path, std::string(), testing::TempDir()}) {
        EXPECT_FALSE(device->newArchiveWithURL(url, &error)) << url;
        EXPECT_NE(failure(), "") << url;
    }
}

TEST_F(CompilersNext, HandOnEveryOption) {
    using Options = TLQ4PipelineOptions;
    // Each row changes fresh options and lists all that may come of it: the returned mask, the
    // compiler option keys and the register limit, where 0 means that no limit is passed on.
    struct {
        void (*change)(Options&);
        std::uint64_t mask;
        std::vector<std::string> keys;
        std::uint32_t registers;
    } const cases[] = {
        {[](Options&) {}, 0, {}, 0},
        {[](Options& options) {
             options.shaderReflection = 7;
             options.enablePerformanceStatistics = true;
             options.shaderValidation = 1;
         },
         0x1040003,
         {},
         0},
        {[](Options& options) {
             options.shaderValidation = 2;
             // Both dumps are switched on, but only the one for meshes appears as a key.
             options.enablePostVertexDump = options.enablePostMeshDump = true;
             options.enableResourcePatchingInstrumentation = true;
             options.enableResourceUsageInstrumentation = true;
         },
         0x2C0080000,
         {"enable-post-mesh-dump-instrumentation"},
         0},
        {[](Options& options) { options.shaderValidationConfig.emplace(); },
         0,
         {"disable-shader-validation"},
         0},
        {[](Options& options) {
             // A config that is present with all checks off, as in the row above, gives the single
             // key that disables validation. With checks chosen, that key gives way to one per
             // check, and the two are expected by alphabet, not in the order they are set here.
             options.shaderValidationConfig = {.enableTextureChecks = true,
                                               .enableStackOverflow = true};
             options.maxNumRegisters = 96;
         },
         0,
         {"enable-stack-overflow", "enable-texture-checks"},
         96},
    };
    for (const auto& [change, mask, keys, registers] : cases) {
        Options options;
        change(options);
        TLQPipelineSettings settings;
        EXPECT_EQ(Tellan4To3ConversionUtility::convertPipelineOptions(&options, settings), mask);
        std::vector<std::string> found;
        for (const auto& [key, value] : settings.gpuCompilerSPIOptions) found.push_back(key);
        EXPECT_EQ(found, keys);
        // Without a limit the key has to be absent, not present with a zero; the lookup below
        // gives 0 for a missing key and so could not tell the two apart.
        EXPECT_EQ(settings.driverCompilerOptions.contains("maxNumRegisters"), registers != 0);
        EXPECT_EQ(platform::get<std::uint32_t>(settings.driverCompilerOptions, "maxNumRegisters"),
                  registers);
    }
}

// ---- Threads

using CompilersNextThreads = CompilersNext;

TEST_F(CompilersNextThreads, AnswerATaskAtOnce) {
    std::promise<void> asked;
    // Holds back each compile that reaches it until the promise is set, so the first tasks can be
    // seen while they are still unfinished.
    const CompilerHook patient([answered = asked.get_future().share()](const auto&) -> Reply {
        answered.wait();
        return std::nullopt;
    });
    const auto descriptor = describe(named("triple"));
    Ref<_TLQComputePipelineState> pipeline;
    Ref<_TLQ4BinaryFunction> function;
    Ref<_TLQDynamicLibrary> dynamicLibrary;
    Ref<TLQError> refusal, strangers;
    Ref<_TLQRenderPipelineState> shapes;
    Ref<_TLQ4CompilerTask> tasks[6];
    tasks[0] = compiler->newComputePipelineStateWithDescriptor(
        descriptor.get(), nullptr, [&](const auto& made, const auto&) { pipeline = made; });
    // Also prepares the fourth task, which uses the same descriptor and must now be refused for
    // want of a function.
    descriptor->computeFunctionDescriptor = nullptr;  // the request has been read
    tasks[1] = compiler->newBinaryFunctionWithDescriptor(
        binary("sort").get(), nullptr, [&](const auto& made, const auto&) { function = made; });
    tasks[2] = compiler->newDynamicLibrary(
        library.get(), [&](const auto& made, const auto&) { dynamicLibrary = made; });
    // Certain only while the hook still waits, so this check has to stand before set_value.
    // Waiting for the first task before that point would never end.
    EXPECT_TRUE(tasks[0]->completionHandlersPending());
    asked.set_value();
    tasks[3] = compiler->newComputePipelineStateWithDescriptor(
        descriptor.get(), nullptr, [&](const auto&, const auto& reason) { refusal = reason; });
    tasks[4] = compiler->newRenderPipelineStateWithDescriptor(
        describeShapes().get(), nullptr, [&](const auto& made, const auto&) { shapes = made; });
    // A compute descriptor handed to the render call, so the handler must receive an error for the
    // wrong type.
    tasks[5] = compiler->newRenderPipelineStateWithDescriptor(
        descriptor.get(), nullptr, [&](const auto&, const auto& reason) { strangers = reason; });
    // The handlers write to locals by reference, so all six tasks must be done before the results
    // are read or the test returns. A refused task ends as complete too; the refusal reaches only
    // its handler.
    for (const auto& task : tasks) {
        task->waitUntilCompleted();
        EXPECT_EQ(task->status(), TLQ4CompilerTaskStatusComplete);
    }
    EXPECT_TRUE(function);
    EXPECT_TRUE(dynamicLibrary);
    EXPECT_TRUE(refusal && strangers);
    EXPECT_TRUE(shapes && draws(shapes.get()));
    ASSERT_TRUE(pipeline);
    // The pipeline still triples although its descriptor lost the function while the task was
    // pending.
    EXPECT_EQ(run(pipeline.get()), tripled);
}

}  // namespace
}  // namespace Zarn
