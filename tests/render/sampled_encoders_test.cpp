/// What tools learn of the programs that render encoders run.
#include <algorithm>
#include <cstring>

#include "driver/hardware/function_table_layout.h"
#include "driver/hardware/shader_sample.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/stand_in.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/commit_and_wait.h"

namespace Zarn {
namespace {

using platform::gpu::Launch;

// Pairs the name a function was given with the code address it ran at. The address comes from the
// launch itself, so the tables are checked against what really happened and not against what the
// encoder meant to do.
struct SampledLaunch {
    std::string program;
    std::uint64_t code;
};
std::vector<SampledLaunch> launches;  // the closures outlive the test

class SampledRenderPasses : public PipelineTest {
protected:
    SampledRenderPasses() {
        device->mapShaderSampleBufferWithBuffer(nullptr, 0, 0);
        // The vector is shared by all tests of the process, so launches of an earlier test must go
        // before expectAll counts and indexes them.
        launches.clear();
    }
    // The closure captures the name by value because it runs long after the parameter is gone.
    // Only the exact name "fragment" makes a function write color, so any other name suits a
    // vertex function.
    static platform::FunctionDescription witness(const std::string& name) {
        return {.name = name, .writesColor = name == "fragment", .runs = [name](Launch& launch) {
                    launches.push_back({name, launch.code});
                }};
    }
    // Each call makes a new descriptor, so a test can replace the fragment function without
    // touching the pipelines of its other draws. The pixel format has to match the texture that
    // pass() attaches.
    Ref<TLQRenderPipelineDescriptor> describe() {
        auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
        descriptor->vertexFunction = function(witness("vertex"), TLQFunctionTypeVertex);
        descriptor->fragmentFunction = function(witness("fragment"), TLQFunctionTypeFragment);
        descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        return descriptor;
    }
    // A failure is reported with EXPECT because ASSERT works only in functions that return
    // nothing.
    Ref<_TLQRenderPipelineState> make(const Ref<TLQRenderPipelineDescriptor>& descriptor) {
        auto pipeline = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
        EXPECT_TRUE(pipeline) << failure();
        return pipeline;
    }
    // The clear action matters beyond a clean image: TheListHasFastClears encodes no draws and
    // counts on this clear for its entries.
    Ref<TLQRenderPassDescriptor> pass() {
        const auto image = platform::make<TLQTextureDescriptor>();
        image->pixelFormat = TLQPixelFormatRGBA8;
        image->width = image->height = 64;
        image->usage = TLQTextureUsageRenderTarget;
        auto pass = platform::make<TLQRenderPassDescriptor>();
        pass->colorAttachments[0].texture = device->newTextureWithDescriptor(image.get());
        pass->colorAttachments[0].loadAction = TLQLoadActionClear;
        pass->colorAttachments[0].storeAction = TLQStoreActionStore;
        return pass;
    }
    // With captures false, encoders still write the list they are handed, but the table they
    // return has no mappings per invocation. TheListGoesRound checks that.
    Ref<GantrelTellanCommandBuffer> commandBuffer(bool captures) {
        const auto descriptor = platform::make<TLQCommandBufferDescriptor>();
        descriptor->captureProgramAddressTable = captures;
        return device->newCommandQueue()->commandBufferWithDescriptor(descriptor.get());
    }
    // Waits for completion, so the launches recorded by the witnesses are all there when the
    // caller reads them.
    static void run(GantrelTellanCommandBuffer& commands) {
        commands.commit();
        commands.waitUntilCompleted();
        ASSERT_FALSE(commands.error()) << commands.error()->description;
    }
    /// What the table says of the code there: "KIND of invocation N".
    static std::string find(const _TLQProgramAddressTable& table, std::uint64_t address) {
        for (std::size_t i = 0; i < table.perInvocationMappings.size(); ++i) {
            for (const auto& program : table.perInvocationMappings[i]) {
                // One unsigned comparison checks both ends of the range. With a mapping of 0x100
                // bytes at 0x1000, address 0x10FF gives 0xFF and is inside, 0x1100 gives 0x100 and
                // is outside, and 0xFFF wraps round to a huge number and is outside too.
                if (address - program->mappedAddress < program->mappedSize) {
                    return program->type + " of invocation " + std::to_string(i);
                }
            }
        }
        return "";
    }
    /// Vertices of both draws come first, then their pixels.
    static void expectAll(const _TLQProgramAddressTable& table) {
        // Two draws with a vertex and a fragment program each make four launches. This is an
        // ASSERT because the loop below derives the draw from the position in the list.
        ASSERT_EQ(launches.size(), 4u);
        for (std::size_t i = 0; i < launches.size(); ++i) {
            // Launches 0 and 1 are the vertex programs of draws 0 and 1, launches 2 and 3 their
            // fragment programs, so i % 2 is the draw. Launch 3 must therefore be "fragment of
            // invocation 1".
            EXPECT_EQ(find(table, launches[i].code),
                      launches[i].program + " of invocation " + std::to_string(i % 2));
        }
        // These programs belong to no single draw and are kept by kind, apart from the
        // invocations. Only their presence is checked, not their addresses.
        for (const auto* kind : {"bgo", "eot", "bgo-sl", "eot-sl", "vertex-sl", "fragment-sl"}) {
            EXPECT_TRUE(table.internalMappings.contains(kind)) << kind;
        }
    }
};

TEST_F(SampledRenderPasses, AddressesLeadToTheProgramsThatRan) {
    const auto pipeline = make(describe());
    const auto commands = commandBuffer(true);
    const auto encoder =
        commands->sampledRenderCommandEncoderWithDescriptor(pass().get(), nullptr, 0);
    encoder->setRenderPipelineState(pipeline.get());
    // The same pipeline is drawn twice on purpose. If both draws ran the code at one address, find
    // would name invocation 0 for both, and expectAll would fail on the second.
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // The table is fetched before the commit, but compared only after the run, when the launches
    // are known.
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    run(*commands);
    expectAll(*table);
    // The copies are one program to tools: the application's.
    const auto binary = pipeline->pipelineBinaries().at("fragment").at(0);
    // Entry 0 of an invocation is its fragment program here. The second draw is taken, so the
    // identifier has to survive the copying of the program.
    EXPECT_EQ(table->perInvocationMappings[1][0]->binaryUniqueId, binary->uniqueIdentifier);
}

/// The pass of a parallel encoder ends later than the encoders that give their tables away.
TEST_F(SampledRenderPasses, TheSameInAParallelPass) {
    const auto pipeline = make(describe());
    const auto commands = commandBuffer(true);
    const auto parallel = commands->parallelRenderCommandEncoderWithDescriptor(pass().get());
    const auto encoder = parallel->sampledRenderCommandEncoderWithProgramInfoBuffer(nullptr, 0);
    encoder->setRenderPipelineState(pipeline.get());
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // The table is given away while the parallel pass is still open. expectAll later asks this
    // same table for the programs of the pass as well, not only for those of the two draws.
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    parallel->endEncoding();
    run(*commands);
    expectAll(*table);
}

TEST_F(SampledRenderPasses, TheSameInVersion4) {
    const auto pipeline = make(describe());
    // Nothing asks for the capture of addresses here, unlike in the tests above, and the table
    // must be complete all the same.
    const auto allocator = device->newCommandAllocator();
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(allocator.get());
    const auto pass = this->pass();
    const auto encoder = commands->sampledRenderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(pipeline.get());
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    commands->endCommandBuffer();
    // The command buffer has to be ended before it is committed. A failed commit stops the test,
    // as there would be no launches to compare.
    ASSERT_TRUE(commitAndWait(*device, *device->newTLQ4CommandQueue(), *commands));
    expectAll(*table);
}

/// The list begins with the programs of the whole pass. Each draw adds its vertex and its fragment
/// program; what finds no more room starts over at the front.
TEST_F(SampledRenderPasses, TheListGoesRound) {
    const auto pipeline = make(describe());
    const auto list = device->newBufferWithLength(4096, 0);
    const auto commands = commandBuffer(false);
    const auto encoder =
        commands->sampledRenderCommandEncoderWithDescriptor(pass().get(), list.get(), 7);
    encoder->setRenderPipelineState(pipeline.get());
    for (int i = 0; i < 3; ++i) encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    std::uint32_t first = 0, last = 0;
    EXPECT_FALSE(encoder->commandBatchIdRangeMin(&first, &last));  // tools know these themselves
    EXPECT_TRUE(
        encoder->endEncodingAndRetrieveProgramAddressTable()->perInvocationMappings.empty());
    run(*commands);
    ProgramInfo programs[8];
    std::memcpy(programs, list->contents(), sizeof programs);
    // The list has room for seven entries. Draw 0 writes 1 and 2 at entries 2 and 3, draw 1 writes
    // 0x101 and 0x102 at 4 and 5, and draw 2 writes 0x201 at 6. Its 0x202 finds no room and lands
    // on entry 0. The word is the draw shifted left by 8, plus 1 for vertex or 2 for fragment.
    // Entry 7 lies behind the list and must stay 0.
    const std::uint32_t words[] = {0x202, 0xFFFFFF65, 1, 2, 0x101, 0x102, 0x201, 0};
    for (std::size_t i = 0; i < std::size(words); ++i) EXPECT_EQ(programs[i].word.raw(), words[i]);
    // Entries 2 and 4 are the vertex programs of draws 0 and 1. Each draw has its own copy, so the
    // starts differ, but the code that ran lies equally far behind the start of its copy.
    EXPECT_NE(programs[2].start, programs[4].start);
    EXPECT_EQ(launches.at(0).code - programs[2].start, launches.at(1).code - programs[4].start);
}

/// Samples know each encoder of a parallel one by its number.
TEST_F(SampledRenderPasses, TheListNamesTheEncoder) {
    const auto pipeline = make(describe());
    const auto commands = commandBuffer(false);
    const auto pass = this->pass();
    const auto parallel = commands->parallelRenderCommandEncoderWithDescriptor(pass.get());
    for (std::uint32_t number = 0; number < 3; ++number) {
        const auto list = device->newBufferWithLength(4096, 0);
        const auto encoder =
            parallel->sampledRenderCommandEncoderWithProgramInfoBuffer(list.get(), 7);
        encoder->setRenderPipelineState(pipeline.get());
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        encoder->endEncoding();
        ProgramInfo programs[4];
        // The list is read before anything is committed, so its entries must have been written
        // during encoding. Four entries reach to the end of the first draw, as in
        // TheListGoesRound.
        std::memcpy(programs, list->contents(), sizeof programs);
        for (const auto& program : programs) EXPECT_EQ(program.number, number);
    }
    parallel->endEncoding();
    run(*commands);
}

TEST_F(SampledRenderPasses, TheListHasFastClears) {
    const auto list = device->newBufferWithLength(4096, 0);
    const auto commands = commandBuffer(false);
    // No draw is encoded, so what the list holds comes from the pass alone.
    commands->sampledRenderCommandEncoderWithDescriptor(pass().get(), list.get(), 7)->endEncoding();
    run(*commands);
    ProgramInfo programs[7];
    std::memcpy(programs, list->contents(), sizeof programs);
    EXPECT_EQ(std::ranges::count(programs, 0xFFFFFF66u,
                                 [](const auto& program) { return program.word.raw(); }),
              2);  // headers and texels
}

TEST_F(SampledRenderPasses, FunctionTablesFollowThePrograms) {
    constexpr std::uint32_t functionTables = 57;
    // Both are static so that the closure can use them without a capture. It is written before the
    // pipeline exists, while index is known only once the function table has been made from that
    // pipeline.
    static std::uint64_t index;
    static std::vector<std::uint64_t> called;
    called.clear();
    const auto weigh = binaryFunction({.name = "weigh"});
    const auto descriptor = describe();
    descriptor->fragmentFunction = function(
        {.name = "call",
         .buffers = {functionTables},
         .writesColor = true,
         .runs =
             [](Launch& launch) {
                 // Follows the path a shader takes: the buffer holds addresses of function tables
                 // by resource index, the functions follow the header of the table, and word 1 is
                 // the slot that setFunction fills below.
                 const auto table = launch.buffer<const std::uint64_t>(functionTables)[index];
                 called.push_back(
                     launch.at<const std::uint32_t>(table + sizeof(FunctionTableHeader))[1]);
             }},
        TLQFunctionTypeFragment);
    descriptor->fragment.linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->fragment.linkedFunctions->binaryFunctions = {weigh};
    const auto pipeline = make(descriptor);
    const auto size = platform::make<TLQVisibleFunctionTableDescriptor>();
    size->functionCount = 2;
    const auto functions =
        pipeline->newVisibleFunctionTableWithDescriptor(size.get(), TLQRenderStagesFragment);
    const auto handle = pipeline->functionHandleWithFunction(weigh.get(), TLQRenderStagesFragment);
    functions->setFunction(handle.get(), 1);
    index = functions->resourceIndex();

    const auto commands = commandBuffer(true);
    const auto encoder =
        commands->sampledRenderCommandEncoderWithDescriptor(pass().get(), nullptr, 0);
    encoder->setRenderPipelineState(pipeline.get());
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    // The fragment function of this pipeline is a plain witness that records nothing in called.
    // That is why three draws leave only two entries, from invocations 0 and 2.
    encoder->setRenderPipelineState(make(describe()).get());  // has no such tables
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    encoder->setRenderPipelineState(pipeline.get());
    encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    run(*commands);
    ASSERT_EQ(called.size(), 2u);
    EXPECT_EQ(find(*table, called[0]), "fragment-dylib-resource of invocation 0");
    // find takes the first match, so the answer 2 shows that going back to the first pipeline gave
    // the draw addresses of its own instead of those from invocation 0.
    EXPECT_EQ(find(*table, called[1]), "fragment-dylib-resource of invocation 2");
}

/// Depth is resolved by a command of its own behind the pass.
TEST_F(SampledRenderPasses, ResolvesHaveProgramsToo) {
    const auto image = [&](std::uint64_t samples) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        // Four samples give the multisampled source and one sample the plain target. Size and
        // format are shared, so the one can be resolved into the other.
        descriptor->textureType = samples > 1 ? TLQTextureType2DMultisample : TLQTextureType2D;
        descriptor->pixelFormat = TLQPixelFormatDepth32;
        descriptor->width = descriptor->height = 64;
        descriptor->sampleCount = samples;
        descriptor->usage = TLQTextureUsageRenderTarget;
        descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        return device->newTextureWithDescriptor(descriptor.get());
    };
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    auto& depth = pass->depthAttachment;
    depth.texture = image(4);
    depth.resolveTexture = image(1);
    depth.loadAction = TLQLoadActionLoad;
    depth.storeAction = TLQStoreActionStoreAndResolve;
    const auto commands = commandBuffer(true);
    const auto table = commands->sampledRenderCommandEncoderWithDescriptor(pass.get(), nullptr, 0)
                           ->endEncodingAndRetrieveProgramAddressTable();
    for (const auto* const kind : {"bgo", "eot"}) {
        const auto isOfKind = [&](const auto& program) { return program->type == kind; };
        // One program of each kind belongs to the pass and one to the resolve behind it. Nothing
        // is committed, as the table alone is looked at.
        EXPECT_EQ(std::ranges::count_if(table->encoderMappings, isOfKind), 2) << kind;
    }
}

}  // namespace
}  // namespace Zarn
