/// Pipelines with object and mesh functions, or with vertex functions that run like them.
#include <cstring>
#include <future>
#include <set>

#include "driver/compiler/driver_pipelines.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "platform/gantrel/compiler.h"
#include "platform/runtime/log.h"
#include "tests/compiler/damaged_reply.h"
#include "tests/compiler/pipeline_test.h"

using platform::CompileRequest;
using platform::CompilerHook;
using platform::FunctionDescription;
using platform::ReplyImage;

namespace {

// Pipelines are built from descriptions of made-up functions, and the tests then look at the
// programs, limits, errors and compile requests that result. The fixture fills in a mesh
// description and turns it, or one of the older kind, into a pipeline whose implementation can be
// inspected. FunctionDescription sets what a compile yields, while a CompilerHook watches requests
// or answers some of them itself. Most checks compare variants by pointer, because pipelines that
// need the same program are to share it. The fixture's error is cleared before each attempt
// through make, so failure() speaks of the latest one.
class MeshPipelines : public PipelineTest {
protected:
    using Pipeline = Ref<ZarnFenworFamilyRenderPipeline>;

    // Each call puts its object and mesh functions into libraries of their own, so two
    // descriptions never hold the same function objects for these stages. The fragment function is
    // the fixture's and is the same in all descriptions of one test. A test that needs two
    // pipelines of the same functions therefore has to pass one description to make twice.
    Ref<TLQMeshRenderPipelineDescriptor> describe(FunctionDescription object = {.name = "cull"},
                                                  FunctionDescription mesh = {.name = "tile"}) {
        auto descriptor = platform::make<TLQMeshRenderPipelineDescriptor>();
        descriptor->objectFunction = function(std::move(object), TLQFunctionTypeObject);
        descriptor->meshFunction = function(std::move(mesh), TLQFunctionTypeMesh);
        descriptor->fragmentFunction = shade;
        descriptor->colorAttachments[0].pixelFormat = rgba8;
        return descriptor;
    }
    // Returns null if the device refuses the description, with the reason left in error. The cast
    // to the family's own class is what gives the tests access to impl().
    Pipeline make(const Ref<TLQMeshRenderPipelineDescriptor>& descriptor) {
        error = nullptr;
        return platform::cast<ZarnFenworFamilyRenderPipeline>(
            device->newRenderPipelineStateWithMeshDescriptor(descriptor.get(), &error));
    }
    // Takes descriptions of the older kind, which can name a vertex function or a mesh function;
    // null and error work as in the overload above.
    Pipeline make(const Ref<TLQRenderPipelineDescriptor>& descriptor) {
        error = nullptr;
        return platform::cast<ZarnFenworFamilyRenderPipeline>(
            device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error));
    }

    // Its initializer needs the device, which exists by then because the base class is constructed
    // first.
    const Ref<_TLQFunction> shade =
        function({.name = "shade", .writesColor = true}, TLQFunctionTypeFragment);
};

TEST_F(MeshPipelines, HaveEveryCombinationOfStages) {
    for (const bool hasObjects : {false, true}) {
        for (const bool hasFragments : {false, true}) {
            const auto descriptor = describe();
            // The object and fragment stages are optional, so each is taken out by itself and
            // together with the other. The mesh function stays in all four rounds.
            if (!hasObjects) descriptor->objectFunction = nullptr;
            if (!hasFragments) descriptor->fragmentFunction = nullptr;
            const auto pipeline = make(descriptor);
            ASSERT_TRUE(pipeline) << failure();
            const auto& impl = pipeline->impl();
            EXPECT_FALSE(impl.vertex.variant);
            EXPECT_EQ(bool(impl.object.variant && impl.objectKernel), hasObjects);
            EXPECT_EQ(bool(impl.fragment.variant), hasFragments);
            ASSERT_TRUE(impl.mesh.variant && impl.meshKernel);
            // Code that asks the pipeline for its vertex program gets the one that the mesh
            // variant holds, even though the vertex stage itself is empty.
            EXPECT_EQ(impl.vertexProgram(), impl.mesh.variant->vertex.get());
            // Two binaries belong to each stage that is present: 2 for the mesh function alone, 4
            // with one further stage and 6 with both.
            EXPECT_EQ(pipeline->pipelineBinaries().size(), 2u + 2 * hasObjects + 2 * hasFragments);
            // With no object function the limit is 0, not the default of 1024.
            EXPECT_EQ(pipeline->maxTotalThreadsPerObjectThreadgroup(), 1024u * hasObjects);
        }
    }

    // The older description has room for them, too. What it says of vertices is left aside.
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    descriptor->meshFunction = function({.name = "tile"}, TLQFunctionTypeMesh);
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    EXPECT_TRUE(pipeline->impl().mesh.variant && !pipeline->impl().vertex.variant);
}

TEST_F(MeshPipelines, MatchTheirFunctions) {
    // The fragment function is compiled for what the mesh function puts out, that for what the
    // fragment function reads, and the object function for both.
    std::vector<std::uint32_t> codes;
    // The sink is set before the first pipeline is made, so the list below covers all that both
    // calls to make report.
    platform::setTraceSink([&](const platform::TraceEvent& event) { codes.push_back(event.code); });
    const auto descriptor = describe();
    const auto first = make(descriptor), second = make(descriptor);
    // The mesh function is compiled twice, which is why one pair of codes comes up twice: first to
    // learn its outputs, then, after the fragment function, for what that one reads. The object
    // function comes last because it depends on both. The second pipeline adds nothing to the
    // list, as it finds all its programs ready.
    EXPECT_EQ(codes,
              (std::vector<std::uint32_t>{0x2C0, 0x2C1, 0xC0, 0xC1, 0x2C0, 0x2C1, 0x280, 0x281}));
    ASSERT_TRUE(first && second) << failure();
    EXPECT_EQ(first->impl().mesh.variant, second->impl().mesh.variant);
    EXPECT_EQ(first->impl().object.variant, second->impl().object.variant);

    // Without an object function it is another program.
    descriptor->objectFunction = nullptr;
    // The description still holds the same mesh function, so the missing object function is the
    // sole reason for another variant.
    EXPECT_NE(make(descriptor)->impl().mesh.variant, first->impl().mesh.variant);
    // The 8 events from before plus one pair. A full round takes four pairs, so the other results
    // were used again.
    EXPECT_EQ(codes.size(), 10u);
    platform::setTraceSink(nullptr);
}

/// The program behind the mesh function has constants of its own, or none.
TEST_F(MeshPipelines, HaveConstantsWithAddresses) {
    using namespace Zarn;
    constexpr std::uint32_t place = 18;  // in the code of each, behind the entry
    // The program behind has either no constants or 4 bytes of them, while the mesh program has 8
    // in both rounds. Different sizes make it show if one program were given the constants of the
    // other.
    for (const std::size_t bytesBehind : {0, 4}) {
        const auto refersToItself = [=](ReplyImage& image) {
            constexpr auto constants = ProgramField::constants;
            const ReplyImage::SectionName data{"__DATA", "__data"};
            image.section(data, std::vector<std::uint8_t>(8));
            // The two programs lie in one code section, with their entries at one and at two times
            // entryOffset. Both get a relocation 18 bytes behind the entry that refers to the data
            // section, and each must end up with an address of its own.
            for (const auto entry : {ReplyImage::entryOffset, 2 * ReplyImage::entryOffset}) {
                image.relocate(
                    {.address = std::uint32_t(entry) + place, .type = 6, .target = data});
            }
            image.metadata("__GPU_METADATA", "__passthrough")
                .table(0)
                .set(constants, std::vector<std::uint8_t>(bytesBehind));
            image.metadata("__GPU_METADATA").table(0).set(constants, std::vector<std::uint8_t>(8));
            // Where the constants lie within the metadata is known only once the image has been
            // laid out. So it is built once without the last relocation, read back to find the
            // position, and then given a relocation at just that place.
            const auto plain = image.build();
            CorvicDeserializedReply reply;
            ASSERT_TRUE(reply.deserialize(plain->span()));
            const auto program = reply.metadata(SectionGroup::metadata).table(0);
            // The 8 bytes of constants are to become the address of the code. This makes the
            // constants depend on where the program is loaded, so they cannot be copied as they
            // stand in the reply.
            image.relocate(
                {.address = std::uint32_t(program.vector<std::uint8_t>(constants).position()),
                 .target = ReplyImage::codeSection,
                 .section = {"__GPU_METADATA", "__metadata"}});
        };
        const auto pipeline =
            make(describe({.name = "cull"}, {.name = "tile", .more = refersToItself}));
        ASSERT_TRUE(pipeline) << failure();
        const auto& mesh = *pipeline->impl().mesh.variant;
        const auto sections = mesh.moduleInfo().sections;
        std::uint64_t address = 0;
        // The constants of the mesh program are expected at the start of the data section, with
        // the relocation already applied: all 64 bits must equal the GPU address of the text.
        std::memcpy(&address, sections[SectionGroup::data].cpuAddress, sizeof address);
        EXPECT_EQ(address, sections[SectionGroup::text].gpuAddress);
        const UserProgramVariant* const programs[] = {&mesh, mesh.vertex.get()};
        for (const auto* program : programs) {
            std::uint32_t found = 0;
            // Copied byte by byte since the place, 18 bytes behind the entry, need not be aligned
            // for a 32-bit read.
            std::memcpy(&found, program->code.text.cpuAddress() + program->entryOffset + place,
                        sizeof found);
            // The instruction holds the lower 32 bits of the address, hence the cast. Each program
            // has to refer to its own uniforms, also when the one behind has no constants.
            EXPECT_EQ(found, std::uint32_t(program->loadState.uniforms.data().gpuAddress));
        }
    }
}

/// A function serves pipelines of both kinds.
TEST_F(MeshPipelines, HaveRoomForTheBorderColorsOfSamplers) {
    const auto descriptor = describe();
    // The same functions are used in all rounds. Going back to false after true shows that the
    // variant with wider samplers does not take the place of the first one.
    for (const bool areCustom : {false, true, false}) {
        descriptor->needsCustomBorderColorSamplers = areCustom;
        const auto pipeline = make(descriptor);
        ASSERT_TRUE(pipeline) << failure();
        pipeline->impl().eachStage([&](const char* name, const auto& stage) {
            // Each stage must follow the setting, since a sampler takes 3 words with a custom
            // border color and 1 without.
            EXPECT_EQ(stage.variant->arguments.samplerWords(), areCustom ? 3u : 1u) << name;
        });
    }
}

TEST_F(MeshPipelines, AgreeOnTheirLimits) {
    using Descriptor = TLQMeshRenderPipelineDescriptor;
    // A row gives what the functions state, what the description asks for on top, and the outcome.
    // Thread counts of 0 mean that a function states none.
    const struct {
        platform::FunctionDescription::Geometry object, mesh;
        std::uint32_t objectThreads, meshThreads;
        // Left empty where the description stays as describe() makes it.
        std::function<void(Descriptor&)> ask;
        // Either the limits as a text or the failure with its code. Both go through the same
        // comparison, so a row that succeeds or fails against expectation shows up as a wrong
        // text.
        const char* result;
    } cases[] = {
        {{}, {}, 0, 0, {}, "1024 1 1, 0 bytes, 1024 and 1024 threads"},
        {{.maxChildren = {4, 4, 1}, .payloadBytes = 4096},
         {},
         64,
         32,
         [](Descriptor& d) {
             // A grid with a 0 in it does not count as given. The function's 4 4 1 therefore
             // holds, and the payload and thread counts are the functions' as well.
             d.maxThreadgroupsPerMeshGrid = {8, 0, 1};
         },
         "4 4 1, 4096 bytes, 64 and 32 threads"},
        {{.maxChildren = {4, 0, 1}, .payloadBytes = 4096},
         {},
         0,
         0,
         [](Descriptor& d) {
             // Here it is the function's grid, 4 0 1, that is incomplete, so the description's 8 8
             // 1 is taken.
             d.maxThreadgroupsPerMeshGrid = {8, 8, 1};
             // The description may ask for more than the function's 4096 bytes, and the larger
             // number holds. 16384 is also the most that is allowed: a later row fails with 16385.
             d.payloadMemoryLength = 16384;
             // The object function states no count, so 96 is taken as it is. For the mesh function
             // neither side gives one, which leaves 1024.
             d.maxTotalThreadsPerObjectThreadgroup = 96;
         },
         "8 8 1, 16384 bytes, 96 and 1024 threads"},
        {{.maxChildren = {4, 4, 1}},
         {},
         0,
         0,
         [](Descriptor& d) {
             // Both grids are complete and they differ, 4 4 1 against 8 8 1. Neither side wins
             // then: the pipeline is refused, with the same text as for thread counts that
             // disagree.
             d.maxThreadgroupsPerMeshGrid = {8, 8, 1};
         },
         "2: maxTotalThreadsPerObjectThreadgroup mismatch between shader and descriptor"},
        {{.payloadBytes = 16385}, {}, 0, 0, {}, "2: Payload size > 16384"},
        {{},
         {},
         0,
         0,
         [](Descriptor& d) { d.payloadMemoryLength = 1ull << 32; },
         "2: Payload size > 16384"},
        {{}, {.maxPrimitives = 513}, 0, 0, {}, "2: max_primitives > 512"},
        {{}, {.maxVertices = 300}, 0, 0, {}, "2: max_vertices > 256"},
        {{}, {.vertexWords = 65536}, 0, 0, {}, "2: Words of a mesh's vertex > 65535"},
        {{}, {.primitiveWords = 128}, 0, 0, {}, "2: Words of a mesh's primitives > 65535"},
        {{},
         {},
         64,
         0,
         [](Descriptor& d) { d.maxTotalThreadsPerObjectThreadgroup = 32; },
         "2: maxTotalThreadsPerObjectThreadgroup mismatch between shader and descriptor"},
        {{}, {}, 2048, 0, {}, "2: maxTotalThreadsPerObjectThreadgroup > 1024"},
        {{},
         {},
         0,
         64,
         [](Descriptor& d) { d.maxTotalThreadsPerMeshThreadgroup = 32; },
         "2: maxTotalThreadsPerMeshThreadgroup mismatch between shader and descriptor"},
        {{},
         {},
         0,
         0,
         [](Descriptor& d) { d.maxTotalThreadsPerMeshThreadgroup = 1025; },
         "2: maxTotalThreadsPerMeshThreadgroup > 1024"},
    };
    for (const auto& [object, mesh, objectThreads, meshThreads, ask, result] : cases) {
        const auto descriptor =
            describe({.name = "cull", .maxThreads = objectThreads, .geometry = object},
                     {.name = "tile", .maxThreads = meshThreads, .geometry = mesh});
        if (ask) ask(*descriptor);
        const auto pipeline = make(descriptor);
        if (!pipeline) {
            EXPECT_EQ(failure(), result);
            continue;
        }
        const auto& limits = pipeline->impl().meshLimits;
        const auto text = [](std::uint64_t number) { return std::to_string(number); };
        EXPECT_EQ(text(limits.grid[0]) + " " + text(limits.grid[1]) + " " + text(limits.grid[2]) +
                      ", " + text(limits.payloadBytes) + " bytes, " + text(limits.objectThreads) +
                      " and " + text(limits.meshThreads) + " threads",
                  result);
        // What the pipeline reports to applications must be the limits that were agreed on, not
        // those of the description or of the functions.
        EXPECT_EQ(pipeline->maxTotalThreadsPerObjectThreadgroup(), limits.objectThreads);
        EXPECT_EQ(pipeline->maxTotalThreadsPerMeshThreadgroup(), limits.meshThreads);
    }

    // Archives get no function that no pipeline could have.
    const auto descriptor = describe();
    // The lower 32 bits of this length are all zero. Cut to 32 bits before the check, it would
    // look like no payload at all and pass.
    descriptor->payloadMemoryLength = 1ull << 32;
    const auto archive = device->newBinaryArchiveWithDescriptor(
        platform::make<TLQBinaryArchiveDescriptor>().get(), &error);
    // Adding to an archive has to apply the same limits as making a pipeline does.
    EXPECT_FALSE(
        archive->addMeshRenderPipelineFunctionsWithDescriptor(descriptor.get(), 0, &error));
}

TEST_F(MeshPipelines, SayWhyThereIsNone) {
    // The mesh function is the one stage that this kind of description cannot do without.
    EXPECT_FALSE(make(platform::make<TLQMeshRenderPipelineDescriptor>()));
    EXPECT_EQ(failure(), "2: meshFunction must not be nil");

    const struct {
        FunctionDescription object, mesh;
        const char* message;
    } cases[] = {
        {{.name = "deep", .spillBytes = 65537},
         {.name = "tile"},
         "3: Object function exceeds available stack space"},
        {{.name = "cull"},
         {.name = "deep", .spillBytes = 65537},
         "3: Mesh function exceeds available stack space"},
        {{.name = "cull", .textures = {0}},
         {.name = "tile"},
         "3: Object shader cannot be used with indirect command buffers"},
        {{.name = "cull"},
         {.name = "tile", .textures = {0}},
         "3: Mesh shader cannot be used with indirect command buffers"},
    };
    for (const auto& [object, mesh, message] : cases) {
        const auto descriptor = describe(object, mesh);
        // Turned on just for the rows whose functions use textures. The rows about stack space
        // thus fail for that reason alone.
        descriptor->supportIndirectCommandBuffers =
            !object.textures.empty() || !mesh.textures.empty();
        EXPECT_FALSE(make(descriptor));
        EXPECT_EQ(failure(), message);
    }

    // Whichever compile fails, in whichever order.
    using enum Zarn::_CorvicStreamToken;
    // One kind of program fails per round while the others compile as usual. The message must
    // reach the caller whichever stage it belongs to.
    for (const auto failing : {fragmentProgram, objectProgram, meshProgram}) {
        const CompilerHook hook([&](const CompileRequest& request) -> Reply {
            // An empty reply leaves the request to the ordinary compiler.
            if (request.kind != failing) return std::nullopt;
            return platform::compilerFailure(3, "too slow");
        });
        const auto descriptor = describe();
        // Stands in for shade, which earlier pipelines of this test may have had compiled already.
        // A function made anew in each round is sure to need a compile, so the hook gets to see
        // it.
        descriptor->fragmentFunction = function({.name = "tint"}, TLQFunctionTypeFragment);
        EXPECT_FALSE(make(descriptor));
        // The compiler's code arrives one higher: it fails with 3, and the error says 4.
        EXPECT_EQ(failure(), "4: too slow") << int(failing);
    }
}

TEST_F(MeshPipelines, RunVertexFunctionsThatCannotRunOtherwise) {
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->vertexFunction =
        function({.name = "bend",
                  .geometry = {.runsAsMesh = true},
                  .more =
                      [](ReplyImage& image) {
                          // This byte decides which of the device's tessellation object programs
                          // the function needs. The one named "fold" below goes without it and
                          // needs the other.
                          image.metadata("__GPU_LD_MD").table(6).set(0, std::uint8_t(1));
                      }},
                 TLQFunctionTypeVertex);
    descriptor->fragmentFunction = shade;
    // Compiled before the hook is in place, so that its request does not turn up in kinds.
    const auto weigh = binaryFunction({.name = "weigh", .registers = 90});
    std::vector<Zarn::_CorvicStreamToken> kinds;
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        kinds.push_back(request.kind);
        return std::nullopt;
    });
    const auto first = make(descriptor), second = make(descriptor);
    ASSERT_TRUE(first && second) << failure();
    using enum Zarn::_CorvicStreamToken;
    // Three requests serve two pipelines. The vertex function is still compiled as a vertex
    // program, although it ends up in the mesh stage, and there is no request for a mesh program.
    EXPECT_EQ(kinds, (std::vector{fragmentProgram, vertexProgram, tessellationObject}));
    const auto& impl = first->impl();
    EXPECT_FALSE(impl.vertex.variant);
    EXPECT_TRUE(impl.runsVerticesAsMeshes);
    EXPECT_EQ(impl.mesh.variant, second->impl().mesh.variant);
    // The object stage comes from no function of the application. It is a program of the driver
    // that the device keeps, and pipelines get that very variant.
    EXPECT_EQ(impl.object.variant,
              device->impl()->driverPipelines->tessellationObject(true).variant);
    EXPECT_GT(impl.objectKernel->memoryOfThreads(1), 0u);

    // What is linked to the vertex function is there.
    descriptor->vertex.linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->vertex.linkedFunctions->binaryFunctions = {weigh};
    // The function was linked through the vertex part of the description, and its handle is asked
    // for under the vertex stage, even though the code runs in the mesh stage.
    const auto linked = make(descriptor);
    ASSERT_TRUE(linked) << failure();
    EXPECT_TRUE(linked->functionHandleWithFunction(weigh.get(), TLQRenderStagesVertex));

    const CompilerHook failing([&](const CompileRequest& request) -> Reply {
        if (request.kind != tessellationObject) return std::nullopt;
        return platform::compilerFailure(2, "too many corners");
    });
    // Its object program is not the one that "bend" has already had compiled, so a request for it
    // goes out and meets the hook.
    descriptor->vertexFunction = function({.name = "fold", .geometry = {.runsAsMesh = true}},
                                          TLQFunctionTypeVertex);  // of triangles
    EXPECT_FALSE(make(descriptor));
    // The vertex function itself compiles, but a failure of the driver's object program is still
    // passed on as the reason, its code raised from 2 to 3.
    EXPECT_EQ(failure(), "3: too many corners");
}

TEST_F(MeshPipelines, LinkTheFunctionsOfEachStage) {
    const auto weigh = binaryFunction({.name = "weigh", .registers = 90});
    const auto descriptor = describe();
    descriptor->object.linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->object.linkedFunctions->binaryFunctions = {weigh};
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    // A linked function counts towards the registers of the kernel that may call it, so the 90 of
    // "weigh" set the number here.
    EXPECT_EQ(pipeline->impl().objectKernel->registers, 90u);
    EXPECT_TRUE(pipeline->functionHandleWithFunction(weigh.get(), TLQRenderStagesObject));
    // Handles belong to a stage. The same function linked to the object stage gives none for the
    // mesh stage.
    EXPECT_FALSE(pipeline->functionHandleWithFunction(weigh.get(), TLQRenderStagesMesh));

    // More of them can be added later. Those for stages of other pipelines do not matter.
    const auto more = platform::make<TLQRenderPipelineFunctionsDescriptor>();
    more->meshAdditionalBinaryFunctions = {weigh};
    // The fragment function would be refused as an addition, as the end of this test shows for the
    // mesh stage. Here it does no harm, since this pipeline has no vertex stage to add it to.
    more->vertexAdditionalBinaryFunctions = {shade};
    const auto extended = platform::cast<ZarnFenworFamilyRenderPipeline>(
        pipeline->newRenderPipelineStateWithAdditionalBinaryFunctions(more.get(), &error));
    ASSERT_TRUE(extended) << failure();
    // The new pipeline's mesh kernel takes the added function into account, as the object kernel
    // did when the first pipeline was made.
    EXPECT_EQ(extended->impl().meshKernel->registers, 90u);
    // Functions linked from the start are carried over into the extended pipeline.
    EXPECT_TRUE(extended->functionHandleWithFunction(weigh.get(), TLQRenderStagesObject));
    more->meshAdditionalBinaryFunctions = {shade};  // is no function by itself
    EXPECT_FALSE(pipeline->newRenderPipelineStateWithAdditionalBinaryFunctions(more.get(), &error));
    EXPECT_EQ(failure(), "1: Failed to allocate a new mesh pipeline");
}

/// What a mesh function puts out can come of the functions that it calls, so pipelines with others
/// do not share what was found out about it.
TEST_F(MeshPipelines, AnalyseTheirFunctionsWithThoseThatTheyCall) {
    std::vector<_TLQFunction*> called;  // for each compile of the mesh function
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        if (request.name == "tile") {
            called.push_back(request.request->privateVisibleFunctions.at(0).get());
        }
        return std::nullopt;
    });
    // Both rounds take "tile" from this one library, so the pipelines differ in nothing but the
    // private function linked to the mesh stage.
    const auto library =
        TLQLibrary::describe(device, {{.name = "tile", .type = TLQFunctionTypeMesh}});
    for (const char* name : {"bend", "twist"}) {
        const auto own = function({.name = name}, TLQFunctionTypeVisible);
        const auto descriptor = describe();
        descriptor->meshFunction = library->newFunctionWithName("tile");
        descriptor->mesh.linkedFunctions = platform::make<TLQLinkedFunctions>();
        descriptor->mesh.linkedFunctions->privateFunctions = {own};
        // Each round is counted by itself. Anything the second one took over from the first would
        // leave its list too short.
        called.clear();
        ASSERT_TRUE(make(descriptor)) << failure();
        // Two compiles, one to find out the outputs and one for the final program. Both must be
        // given the linked function, as outputs found without it might be wrong.
        EXPECT_EQ(called, (std::vector{own.get(), own.get()})) << name;
    }
}

TEST_F(MeshPipelines, ReflectTheirFunctionsWhenAsked) {
    const auto descriptor = describe({.name = "cull"}, {.name = "tile", .spillBytes = 8});
    Ref<TLQRenderPipelineReflection> reflection;
    const auto pipeline = device->newRenderPipelineStateWithMeshDescriptor(
        descriptor.get(), TLQPipelineOptionPerformanceStatistics, &reflection, &error);
    ASSERT_TRUE(pipeline && reflection) << failure();
    EXPECT_TRUE(reflection->object.data && reflection->mesh.data && reflection->fragment.data);
    EXPECT_FALSE(reflection->vertex.data);
    EXPECT_EQ(reflection->flags, 1u << 3);
    EXPECT_EQ(reflection->performanceStatistics.size(), 2u);
    // Names no function, so the stage passed with it has to be enough to find the right one.
    const auto wanted = platform::make<TLQFunctionDescriptor>();
    for (const std::uint64_t stage : {TLQRenderStagesObject, TLQRenderStagesMesh}) {
        EXPECT_TRUE(pipeline->functionReflectionWithFunctionDescriptor(wanted.get(), stage));
    }
    EXPECT_TRUE(pipeline->newObjectShaderDebugInfo() && pipeline->newMeshShaderDebugInfo());
}

TEST_F(MeshPipelines, ComeOutOfArchives) {
    int compiles = 0;
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        // Counted by name, since describe() makes a new function object for each addition.
        compiles += request.name == "tile";
        return std::nullopt;
    });
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    // What the mesh function puts out is found out once.
    for (const int expected : {2, 3}) {
        EXPECT_TRUE(
            archive->addMeshRenderPipelineFunctionsWithDescriptor(describe().get(), 0, &error));
        EXPECT_FALSE(error) << failure();
        // The first addition compiles the mesh function twice, for its outputs and for the
        // program. The second one compiles it once more, which makes 3, because the outputs are
        // known by then.
        EXPECT_EQ(compiles, expected);
    }
    const auto fromArchive = [&](const char* object) {
        const auto descriptor = describe({.name = object});
        // Together with the option below, a program missing from the archive is an error and is
        // not compiled in its place.
        descriptor->binaryArchives = {archive};
        return device->newRenderPipelineStateWithMeshDescriptor(
            descriptor.get(), TLQPipelineOptionFailOnBinaryArchiveMiss, nullptr, &error);
    };
    // The functions are new objects here as well, so the archive must recognise programs by what
    // they are made from and not by the object that was added.
    EXPECT_TRUE(fromArchive("cull")) << failure();
    // No function of this name was added. A miss in the object stage is enough to fail the
    // pipeline, though the archive has the mesh and fragment programs.
    EXPECT_FALSE(fromArchive("grow"));
    EXPECT_EQ(failure(), "5: no archive holds this program");
}

TEST_F(MeshPipelines, MendDamagedArchives) {
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    const auto add = [&] {
        return archive->addMeshRenderPipelineFunctionsWithDescriptor(describe().get(), 0, &error);
    };
    {
        // The hook lasts until the end of this block, so the next addition gets replies from the
        // ordinary compiler.
        const CompilerHook damages([](const CompileRequest&) { return damagedReply(); });
        EXPECT_FALSE(add());
    }
    // Same archive, same description: nothing of the damaged reply may have stayed behind where
    // this addition would find it.
    EXPECT_TRUE(add()) << failure();
}

TEST_F(MeshPipelines, AreMadeByCompilersOfVersion4) {
    const auto library = TLQLibrary::describe(
        device, {{.name = "cull", .type = TLQFunctionTypeObject},
                 {.name = "tile", .type = TLQFunctionTypeMesh},
                 {.name = "shade", .type = TLQFunctionTypeFragment, .writesColor = true}});
    // These descriptions name a function in a library without looking it up. A wrong name comes to
    // light when the pipeline is made, as at the end of this test.
    const auto named = [&](const char* name) {
        auto function = platform::make<TLQ4LibraryFunctionDescriptor>();
        function->library = library;
        function->name = name;
        return function;
    };
    const auto descriptor = platform::make<TLQ4MeshRenderPipelineDescriptor>();
    descriptor->objectFunctionDescriptor = named("cull");
    descriptor->meshFunctionDescriptor = named("tile");
    descriptor->fragmentFunctionDescriptor = named("shade");
    descriptor->payloadMemoryLength = 64;
    descriptor->maxTotalThreadgroupsPerMeshGrid = 12;
    // Leaves the format open, so that the first pipeline has something to be specialized for
    // later.
    descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatUnspecialized;
    const auto compiler = device->newCompilerWithDescriptor(nullptr);
    const auto open = platform::cast<ZarnFenworFamilyRenderPipeline>(
        compiler->newRenderPipelineStateWithDescriptor(descriptor.get(), nullptr, &error));
    ASSERT_TRUE(open) << failure();
    EXPECT_EQ(open->impl().meshLimits.payloadBytes, 64u);
    EXPECT_EQ(open->maxTotalThreadgroupsPerMeshGrid(), 12u);

    // Starting from the open pipeline's own description means that just the missing format has to
    // be filled in.
    const auto targets = platform::cast<TLQ4MeshRenderPipelineDescriptor>(
        open->newRenderPipelineDescriptorForSpecialization());
    ASSERT_TRUE(targets);
    targets->colorAttachments[0].pixelFormat = rgba8;
    const auto known = platform::cast<ZarnFenworFamilyRenderPipeline>(
        compiler->newRenderPipelineStateBySpecializationWithDescriptor(targets.get(), open.get(),
                                                                       &error));
    ASSERT_TRUE(known) << failure();
    EXPECT_FALSE(known->impl().hasAnyUnspecialized());
    // The color format does not concern the mesh function, so specialization keeps its program.
    EXPECT_EQ(known->impl().mesh.variant, open->impl().mesh.variant);

    // The object stage is optional, but one that was asked for and cannot be found is an error.
    // The pipeline is not quietly made without it.
    descriptor->objectFunctionDescriptor = named("nobody");
    EXPECT_FALSE(compiler->newRenderPipelineStateWithDescriptor(descriptor.get(), nullptr, &error));
    EXPECT_EQ(failure(), "2: objectFunction must not be nil");
}

using MeshPipelinesThreads = MeshPipelines;

TEST_F(MeshPipelinesThreads, CompileInTheBackground) {
    const auto meshes = describe();
    const auto vertices = platform::make<TLQRenderPipelineDescriptor>();
    vertices->vertexFunction =
        function({.name = "bend", .geometry = {.runsAsMesh = true}}, TLQFunctionTypeVertex);
    vertices->fragmentFunction = shade;
    // Sized once and never grown after that, because each handler keeps a reference to its
    // element.
    std::vector<std::promise<Ref<_TLQRenderPipelineState>>> answers(16);
    for (std::size_t i = 0; i < answers.size(); ++i) {
        const TLQRenderPipelineHandler handler = [&answer = answers[i]](const auto& pipeline,
                                                                        const auto& failure) {
            EXPECT_FALSE(failure);
            answer.set_value(pipeline);
        };
        // Eight requests of each kind go out in turn, without waiting for an answer, so that
        // compiles of the same functions can overlap.
        i % 2 == 0 ? device->newRenderPipelineStateWithMeshDescriptor(meshes.get(), handler)
                   : device->newRenderPipelineStateWithDescriptor(vertices.get(), handler);
    }
    std::set<const Zarn::MeshProgramVariant*> programs;
    for (auto& answer : answers) {
        // Waits for the handler of this request. The answers are read in the order of the
        // requests, whatever order they come in.
        const auto pipeline =
            platform::cast<ZarnFenworFamilyRenderPipeline>(answer.get_future().get());
        ASSERT_TRUE(pipeline);
        programs.insert(pipeline->impl().mesh.variant.get());
    }
    // One mesh program for each kind of description. Requests that run at the same time must agree
    // on one variant and not each make their own.
    EXPECT_EQ(programs.size(), 2u);
}

}  // namespace
