/// Object and mesh functions at work: how often they run, in what order, and what is drawn of it.
#include "driver/hardware/mesh_draws.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <regex>
#include <set>
#include <sstream>

#include "driver/render/render_encoder.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gpu/format.h"
#include "platform/gpu/mesh_kernels.h"
#include "platform/gpu/read.h"
#include "platform/gpu/walker.h"
#include "platform/runtime/log.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/commit_and_wait.h"
#include "tests/support/small_lists.h"

namespace Zarn {
namespace {

using platform::gpu::Launch;

// One line for each launch, in the order in which they ran. The fixture's constructor is the one
// place that empties it, so a test that loops sees the lines of its earlier turns as well.
std::string ran;  // closures outlive their test

// Only the width of a threadgroup is written, not its height or depth. Five threadgroups of 32
// threads give "object 160 of 32".
void note(const char* what, const Launch& launch) {
    ran +=
        platform::gpu::formatted("%s %llu of %llu\n", what, platform::gpu::wide(launch.threads()),
                                 platform::gpu::wide(launch.threadsPerThreadgroup.width));
}

using Lines = std::multiset<std::string>;

/// The functions of a stage do not wait for each other.
Lines ranInAnyOrder() {
    // A multiset keeps duplicates, so a function that runs twice where once is expected makes the
    // comparison fail.
    Lines lines;
    std::istringstream text(ran);
    for (std::string line; std::getline(text, line);) lines.insert(line);
    return lines;
}
/// Starts as many threadgroups as its buffer says.
void grow(Launch& launch) {
    note("object", launch);
    // The count comes from object buffer 0, so a test has to fill that index before it draws with
    // this function. The function is called once for a launch and not for each threadgroup, so the
    // count is for the whole draw. A count of 0 starts no mesh function.
    startMeshThreadgroups(launch, {launch.buffer<const std::uint32_t>(0)[0], 1, 1});
}

/// A triangle for each threadgroup.
void tile(Launch& launch) {
    note("mesh", launch);
    const auto width = launch.threadsPerThreadgroup.width;
    // Rounds up, since the last threadgroup may be partly filled: 100 threads of width 32 are (100
    // + 31) / 32 = 4 threadgroups and so 12 vertices. Only the width is divided by, so mesh
    // threadgroups have to stay one thread high and deep.
    const auto threadgroups = (launch.threads() + width - 1) / width;
    addVertices(launch, TLQPrimitiveTypeTriangle, std::uint32_t(3 * threadgroups));
}

// Gives each test an empty log, a pass with one colour attachment and a command buffer. Tests
// compare two views of the same work: the launches in the log, and the draws that the walker finds
// in the submitted stream.
class MeshDraws : public PipelineTest {
protected:
    MeshDraws() {
        ran.clear();
        const auto image = platform::make<TLQTextureDescriptor>();
        image->pixelFormat = TLQPixelFormatRGBA8;
        image->width = image->height = 64;
        image->usage = TLQTextureUsageRenderTarget;
        pass->colorAttachments[0].texture = device->newTextureWithDescriptor(image.get());
        pass->colorAttachments[0].storeAction = TLQStoreActionStore;
    }
    // With an object stage, the count in buffer 0 decides how many mesh threadgroups run. Without
    // one, the size given to the draw does, and buffer 0 is not read.
    Ref<_TLQRenderPipelineState> pipeline(bool hasObjectStage) {
        const platform::FunctionDescription::Value draw{meshDrawValue, 0, 2};
        const auto descriptor = platform::make<TLQMeshRenderPipelineDescriptor>();
        if (hasObjectStage) {
            descriptor->objectFunction =
                function({.name = "grow", .buffers = {0}, .values = {draw}, .runs = grow},
                         TLQFunctionTypeObject);
        }
        descriptor->meshFunction =
            function({.name = "tile", .values = {draw}, .runs = tile}, TLQFunctionTypeMesh);
        descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        auto made = device->newRenderPipelineStateWithMeshDescriptor(descriptor.get(), &error);
        // A failed pipeline is reported here but still returned.
        EXPECT_TRUE(made) << failure();
        return made;
    }
    /// The draws that the GPU comes to, as the walker reads them afterwards.
    std::string drawn(GantrelTellanCommandBuffer& commands) {
        // Commits by itself, so encoding has to be over and each command buffer can be passed only
        // once. The log is complete only after the wait, which is why tests look at it after this
        // call.
        commands.commit();
        commands.waitUntilCompleted();
        EXPECT_FALSE(commands.error()) << commands.error()->description;
        const auto result =
            platform::gpu::walk(commands.commandBufferStorage()->submission({}), true);
        // Comparing with an empty list instead of asking for its size prints the faults when there
        // are some.
        EXPECT_EQ(result.faults, std::vector<std::string>{});
        // The two spaces in front of the group anchor it to the size at the end of the match. A
        // dot does not match a line break, so one match cannot reach into the next item.
        const std::regex items("DrawWord.*  (\\d+ x \\d+)");
        std::string text;
        // The iterator refers to the text and the expression without owning them, so both have to
        // be named objects that outlive the loop.
        for (std::sregex_iterator item(result.text.begin(), result.text.end(), items), end;
             item != end; ++item) {
            text += (*item)[1].str() + "\n";
        }
        return text;
    }
    // Index 0 is the one that grow() reads. A later call is for later draws only: tests set 2,
    // draw, set 0, and still expect the first draw to have two threadgroups.
    void setCount(GantrelTellanRenderCommandEncoder& encoder, std::uint32_t count) {
        encoder.setObjectBytes(&count, sizeof count, 0);
    }

    const Ref<TLQRenderPassDescriptor> pass = platform::make<TLQRenderPassDescriptor>();
    // Members are initialised in the order of their declaration, and the command buffer comes from
    // this queue, so the queue has to stay in front of it.
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellanCommandBuffer> buffer = queue->commandBuffer();
};

/// Each is one command, also when it draws nothing.
TEST_F(MeshDraws, TellToolsWhatTheyRun) {
    device->mapShaderSampleBufferWithBuffer(nullptr, 0, 0);
    const auto watched = platform::make<TLQCommandBufferDescriptor>();
    watched->captureProgramAddressTable = true;
    const auto commands = queue->commandBufferWithDescriptor(watched.get());
    const auto encoder =
        commands->sampledRenderCommandEncoderWithDescriptor(pass.get(), nullptr, 0);
    const auto both = pipeline(true), alone = pipeline(false);
    encoder->setRenderPipelineState(both.get());
    setCount(*encoder, 2);
    encoder->drawMeshThreadgroups({1, 1, 1}, {32, 1, 1}, {16, 1, 1});
    // No object threadgroups, so nothing is drawn and the expected text has no item for it. It
    // still gets its own line, "object mesh", in the table.
    encoder->drawMeshThreadgroups({0, 1, 1}, {32, 1, 1}, {16, 1, 1});
    encoder->setRenderPipelineState(alone.get());
    encoder->drawMeshThreadgroups({1, 1, 1}, {}, {16, 1, 1});
    // Ends the encoding too, so there is no endEncoding() here, and it has to come before drawn()
    // commits.
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    EXPECT_EQ(drawn(*commands), "6 x 1\n3 x 1\n");
    std::string types;
    // One line for each command, so the comparison covers how many commands there are as well as
    // the order of programs in each.
    for (const auto& command : table->perInvocationMappings) {
        for (const auto& program : command) types += program->type + " ";
        types += "\n";
    }
    // In front of the first mesh functions runs a program of the driver.
    EXPECT_EQ(types,
              "object mesh compute-sl compute-sl compute-sl vertex-sl \n"
              "object mesh \n"
              "mesh compute-sl vertex-sl \n");
}

TEST_F(MeshDraws, AreWhatTheirFunctionsStart) {
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    const auto both = pipeline(true), alone = pipeline(false);
    encoder->setRenderPipelineState(both.get());
    setCount(*encoder, 2);
    // 5 threadgroups of 32 are 160 object threads. They start 2 mesh threadgroups of 16, which are
    // 32 threads and 6 vertices.
    encoder->drawMeshThreadgroups({5, 1, 1}, {32, 1, 1}, {16, 1, 1});
    setCount(*encoder, 0);  // all of it is culled
    encoder->drawMeshThreads({100, 1, 1}, {32, 1, 1}, {16, 1, 1});
    encoder->setRenderPipelineState(alone.get());
    // 100 threads do not fill 4 threadgroups of 32. The log shows the 100 threads, while the draw
    // has the 12 vertices of 4 threadgroups.
    encoder->drawMeshThreads({100, 1, 1}, {32, 1, 1}, {32, 1, 1});
    // One dimension of zero makes the whole draw empty, whatever the others are. It adds neither a
    // log line nor an item.
    encoder->drawMeshThreadgroups({0, 5, 1}, {32, 1, 1}, {32, 1, 1});
    encoder->endEncoding();
    EXPECT_EQ(drawn(*buffer), "6 x 1\n12 x 1\n");
    EXPECT_EQ(ranInAnyOrder(),
              (Lines{"object 160 of 32", "object 100 of 32", "mesh 32 of 16", "mesh 100 of 32"}));
}

// Has to be the first base of the fixture: bases are constructed from left to right, so the
// variable is set before MeshDraws uses the device in its own initialisers.
struct SplitOption {
    SplitOption() { setenv("ZARN_COMPUTE_SPLIT_DISPATCH", "1", 1); }
};
/// A process reads its options once, so this one only works in a process of its own.
class SlicedMeshDraws : SplitOption, public MeshDraws {};

TEST_F(SlicedMeshDraws, StayWhole) {
    // Skips where the option did not take effect, for instance because an earlier test of the same
    // process had the options read already.
    if (!device->impl()->options.get<DeviceOptions::SplitDispatches>()) GTEST_SKIP();
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    const auto both = pipeline(true);
    encoder->setRenderPipelineState(both.get());
    setCount(*encoder, 1);
    // 130 object threadgroups of one thread. Cut into slices, they would leave several object
    // lines, and each slice would start a mesh threadgroup of its own, so there would be more than
    // 3 vertices.
    encoder->drawMeshThreadgroups({1, 130, 1}, {1, 1, 1}, {16, 1, 1});
    encoder->endEncoding();
    EXPECT_EQ(drawn(*buffer), "3 x 1\n");
    EXPECT_EQ(ranInAnyOrder(), (Lines{"object 130 of 1", "mesh 16 of 16"}));
}

/// Where the records of a split pass are all found, each draw takes place once.
TEST_F(MeshDraws, TakeMoreThanAGroupOfRecords) {
    const auto& cores = device->impl()->coreConfiguration;
    // More than two full groups, so that a third one is begun and stays partly filled.
    const auto draws = 2 * meshDrawsOfGroup(cores.tilingSaveBlocks) + 5;
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    const auto both = pipeline(true), alone = pipeline(false);
    std::string expected;
    for (std::uint32_t i = 0; i < draws; ++i) {
        // Runs through 1 to 7, so neighbouring draws differ and a lost, doubled or swapped one
        // changes the text. Draw 8 has 1 + 8 % 7 = 2 threadgroups and gives "6 x 1".
        const auto count = 1 + i % 7;
        encoder->setRenderPipelineState((i % 3 ? both : alone).get());
        setCount(*encoder, count);
        // Both pipelines come to the same number of vertices by different ways. Every third draw
        // has no object stage and takes the count as its size; the others have one object
        // threadgroup that reads it from buffer 0.
        encoder->drawMeshThreadgroups({i % 3 ? 1 : count, 1, 1}, {1, 1, 1}, {1, 1, 1});
        // Comes after this draw is encoded, so 39 draws are left for the second segment. The
        // number of draws must not fall below 40, or the split is never reached.
        if (i == draws - 40) encoder->insertSplit();
        expected += std::to_string(3 * count) + " x 1\n";
    }
    encoder->endEncoding();
    EXPECT_EQ(drawn(*buffer), expected);
    // The letter occurs once in a "mesh" line and not in an "object" line, so this counts mesh
    // launches. No count is zero, so there is one for each draw.
    EXPECT_EQ(std::count(ran.begin(), ran.end(), 'm'), std::ptrdiff_t(draws));
    EXPECT_EQ(buffer->commandBufferStorage()->segments.size(), 2u);
}

/// A record that is full ends before the draw that does not fit: its functions run once.
TEST_F(MeshDraws, GoOnInAnotherRecord) {
    const SmallLists lists(256);
    const auto commands = queue->commandBuffer();
    const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(pipeline(true).get());
    constexpr int draws = 200;
    for (int i = 0; i < draws; ++i) {
        // Each draw has a buffer of its own so that the record has to name another resource every
        // time. With a shared buffer its list would not fill up.
        const auto numbers = device->newBufferWithLength(65536, 0);
        *static_cast<std::uint32_t*>(numbers->contents()) = 1;
        encoder->setObjectBuffer(numbers.get(), 0, 0);
        encoder->drawMeshThreads({4, 1, 1}, {4, 1, 1}, {1, 1, 1});
    }
    encoder->endEncoding();
    const auto text = drawn(*commands);
    // Each item is "3 x 1" and has the digit once. The next two lines count in the same way: 'j'
    // occurs only in "object" and 'm' only in "mesh".
    EXPECT_EQ(std::count(text.begin(), text.end(), '3'), draws);
    EXPECT_EQ(std::count(ran.begin(), ran.end(), 'j'), draws);
    EXPECT_EQ(std::count(ran.begin(), ran.end(), 'm'), draws);
    EXPECT_GT(commands->commandBufferStorage()->segments.size(), 1u);
}

/// Nothing runs for a record that needs more than the GPU can reach.
TEST_F(MeshDraws, AreLostWithTheirRecord) {
    const SmallLists lists(256);
    // Has to be set before the encoder is made from the pass.
    pass->threadgroupMemoryLength = 1024;  // nothing can keep it for another record
    const auto commands = queue->commandBuffer();
    const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(pipeline(false).get());
    encoder->drawMeshThreadgroups({1, 1, 1}, {}, {16, 1, 1});
    for (int i = 0; i < 256; ++i) {
        encoder->useResource(device->newBufferWithLength(65536, 0).get(), TLQResourceUsageRead);
    }
    encoder->endEncoding();
    // Does not go through drawn(), which expects a command buffer without an error.
    commands->commit();
    commands->waitUntilCompleted();
    EXPECT_TRUE(commands->error());
    // Even with the record lost, what was submitted has to be a stream that the walker can read to
    // its end.
    const auto result =
        platform::gpu::walk(commands->commandBufferStorage()->submission({}), false);
    EXPECT_EQ(result.faults, std::vector<std::string>{});
}

/// Nor for a pass that does not render, whatever its command buffer says when it ends.
TEST_F(MeshDraws, AreLeftOutWithTheirPass) {
    // The skipped turn has to be the first. The log is not emptied between turns, so after a turn
    // that renders it could not be empty any more.
    for (const bool skips : {true, false}) {
        const auto commands = queue->commandBuffer();
        commands->setSkipRender(skips);
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(pipeline(true).get());
        setCount(*encoder, 1);
        encoder->drawMeshThreadgroups({1, 1, 1}, {32, 1, 1}, {16, 1, 1});
        encoder->endEncoding();
        // Turned round after the encoding and before the commit. The expectations follow the first
        // value, so the pass keeps what was set when it was encoded.
        commands->setSkipRender(!skips);
        EXPECT_EQ(drawn(*commands), skips ? "" : "3 x 1\n");
        EXPECT_EQ(ran.empty(), skips);
    }
}

TEST_F(MeshDraws, FindTheirNumbersInMemory) {
    const auto numbers = device->newBufferWithLength(64, 0);
    // Read at byte 8 this is {2, 1, 1}, and at byte 0 it is {0, 0, 2}, which is an empty draw. The
    // object function bound at byte 8 reads the same 2 as its count.
    const std::uint32_t counts[] = {0, 0, 2, 1, 1};
    std::memcpy(numbers->contents(), counts, sizeof counts);
    const auto both = pipeline(true), alone = pipeline(false);
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(alone.get());
    encoder->drawMeshThreadgroupsWithIndirectBuffer(numbers.get(), 8, {}, {4, 1, 1});
    encoder->drawMeshThreadgroupsWithIndirectBuffer(numbers.get(), 0, {}, {4, 1, 1});
    encoder->setRenderPipelineState(both.get());
    encoder->setObjectBuffer(numbers.get(), 8, 0);
    encoder->drawMeshThreadgroupsWithIndirectBuffer(numbers.get(), 8, {8, 1, 1}, {4, 1, 1});
    encoder->endEncoding();
    EXPECT_EQ(drawn(*buffer), "6 x 1\n6 x 1\n");
    // Order matters here, unlike in most comparisons of the log: the object function runs before
    // both mesh functions, although the first mesh draw was encoded ahead of it. 2 threadgroups of
    // 8 are its 16 threads, and 2 of 4 are the 8 of each mesh launch.
    EXPECT_EQ(ran, "object 16 of 8\nmesh 8 of 4\nmesh 8 of 4\n");
}

TEST_F(MeshDraws, TakeTheirArgumentsFromTables) {
    const auto numbers = device->newBufferWithLength(64, 0);
    const std::uint32_t counts[] = {3, 1, 1};
    std::memcpy(numbers->contents(), counts, sizeof counts);
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    // The table below holds a bare address, which does not name the buffer it belongs to. The set
    // does, and it is committed here and added to the queue before the work is.
    resident->addAllocation(numbers.get());
    resident->commit();
    const auto descriptor = platform::make<TLQ4ArgumentTableDescriptor>();
    descriptor->maxBufferBindCount = 1;
    const auto table = device->newArgumentTableWithDescriptor(descriptor.get());
    table->setAddress(numbers->gpuAddress(), 0);

    const auto allocator = device->newCommandAllocator();
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(allocator.get());
    const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
    const auto both = pipeline(true);
    encoder->setRenderPipelineState(both.get());
    encoder->setArgumentTable(table.get(), TLQRenderStagesObject | TLQRenderStagesMesh);
    encoder->drawMeshThreadgroups({1, 1, 1}, {8, 1, 1}, {4, 1, 1});
    // The same three numbers serve twice: as the size, 3 threadgroups of 8 or 24 threads, and
    // through the table as the count, 3 mesh threadgroups of 4 or 12 threads. The direct draw
    // above differs only in its 8 object threads.
    encoder->drawMeshThreadgroupsWithIndirectBuffer(numbers->gpuAddress(), {8, 1, 1}, {4, 1, 1});
    encoder->endEncoding();
    commands->endCommandBuffer();
    const auto queueNext = device->newTLQ4CommandQueue();
    queueNext->addResidencySet(resident.get());
    ASSERT_TRUE(commitAndWait(*device, *queueNext, *commands));
    EXPECT_EQ(ranInAnyOrder(),
              (Lines{"object 8 of 8", "object 24 of 8", "mesh 12 of 4", "mesh 12 of 4"}));
}

TEST_F(MeshDraws, KnowHowManyViewsThereAre) {
    // Static because the function may be kept longer than this test's locals live; it also lets
    // the closure go without a capture.
    static std::uint32_t views;
    constexpr std::uint8_t viewCount = 84;
    const auto descriptor = platform::make<TLQMeshRenderPipelineDescriptor>();
    descriptor->meshFunction = function({.name = "look",
                                         .values = {{viewCount}},
                                         .runs = [](Launch& launch) { views = launch.value(0); }},
                                        TLQFunctionTypeMesh);
    // Has to allow the 2 views that the encoder asks for below.
    descriptor->maxVertexAmplificationCount = 2;
    descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    const auto look = device->newRenderPipelineStateWithMeshDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(look) << failure();
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(look.get());
    encoder->setVertexAmplificationCount(2, nullptr);
    encoder->drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
    encoder->endEncoding();
    // The mesh function ran but added no vertices, which leaves an item with 0. A draw without
    // threadgroups leaves none at all.
    EXPECT_EQ(drawn(*buffer), "0 x 1\n");
    EXPECT_EQ(views, 2u);
}

/// They are ordinary work, whatever the rest of their queue is.
TEST_F(MeshDraws, TakeAsMuchMemoryAtAnyPriority) {
    static std::set<std::uint64_t> taken;
    // The set outlives the test, so values from an earlier repetition have to go.
    taken.clear();
    const auto descriptor = platform::make<TLQMeshRenderPipelineDescriptor>();
    descriptor->meshFunction =
        function({.name = "look",
                  .geometry = {.maxVertices = 3, .maxPrimitives = 1},
                  .runs = [](Launch& launch) { taken.insert(launch.localMemory); }},
                 TLQFunctionTypeMesh);
    descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    const auto look = device->newRenderPipelineStateWithMeshDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(look) << failure();
    for (const std::uint64_t priority : {0, 1, 2}) {
        // Set before the command buffer of this turn is made, so that its work is encoded under
        // the new priority.
        queue->setGPUPriority(priority);
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(look.get());
        encoder->drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
        encoder->endEncoding();
        EXPECT_EQ(drawn(*commands), "0 x 1\n");
    }
    // Exactly one value: more would mean that the memory depends on the priority, and none that
    // the function never ran.
    EXPECT_EQ(taken.size(), 1u);
}

/// Functions of all draws run in front of the pass, so some barriers need another one.
TEST_F(MeshDraws, KeepTheOrderOfStages) {
    constexpr auto vertex = TLQRenderStagesVertex, object = TLQRenderStagesObject,
                   mesh = TLQRenderStagesMesh;
    // Within a record the order is objects, meshes, then vertices. A barrier that follows this
    // order, or stays within one stage, needs no second record. One that makes an earlier stage
    // wait for a later one does, such as objects that wait for the meshes of the draw before.
    const struct {
        std::uint64_t after, before;
        std::size_t records;
    } cases[] = {{vertex, object, 2}, {vertex, mesh, 2},   {mesh, object, 2}, {mesh, mesh, 1},
                 {object, mesh, 1},   {object, object, 1}, {mesh, vertex, 1}, {vertex, vertex, 1}};
    const auto both = pipeline(true);
    for (const auto& [after, before, records] : cases) {
        constexpr std::uint32_t computeEnds = 65;
        std::size_t ends = 0;
        // The sink refers to a local of this turn, so it has to be taken away before the turn
        // ends. That happens ahead of drawn(), so streams that end during the commit are not
        // counted.
        platform::setTraceSink(
            [&](const platform::TraceEvent& event) { ends += event.code == computeEnds; });
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(both.get());
        for (int i = 0; i < 2; ++i) {
            if (i == 1) encoder->memoryBarrierWithScope(1, after, before);
            setCount(*encoder, 1);
            encoder->drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {1, 1, 1});
        }
        encoder->endEncoding();
        platform::setTraceSink(nullptr);
        // No end is expected with one record, and three with two.
        EXPECT_EQ(ends, 3 * (records - 1));  // of the streams in front of a record that goes on
        EXPECT_EQ(drawn(*commands), "3 x 1\n3 x 1\n");
        EXPECT_EQ(commands->commandBufferStorage()->segments.size(), records)
            << after << ' ' << before;
    }
}

/// Functions that come later also wait for vertices that were there before any of them.
TEST_F(MeshDraws, WaitForEarlierVertices) {
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->vertexFunction = function({.name = "place"}, TLQFunctionTypeVertex);
    descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    const auto plain = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(plain) << failure();
    const auto functions = pipeline(false);
    // The number of records also picks the barrier. With 2 the mesh stage has to wait for the
    // vertices before it; with 1 only the vertex stage does, which one record can keep.
    for (const std::size_t records : {1, 2}) {
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        encoder->setRenderPipelineState(plain.get());
        encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 6);
        encoder->memoryBarrierWithScope(1, TLQRenderStagesVertex,
                                        records == 2 ? TLQRenderStagesMesh : TLQRenderStagesVertex);
        encoder->setRenderPipelineState(functions.get());
        encoder->drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
        encoder->endEncoding();
        EXPECT_EQ(drawn(*commands), "6 x 1\n3 x 1\n");
        EXPECT_EQ(commands->commandBufferStorage()->segments.size(), records);
    }
}

/// Whatever the pass's first half waits for, its functions wait for already.
TEST_F(MeshDraws, WaitForFencesInFrontOfThePass) {
    const auto fence = device->newFence();
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(pipeline(false).get());
    encoder->waitForFence(fence.get(), TLQRenderStagesMesh);
    encoder->drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
    encoder->endEncoding();
    // Writes out the records without committing them, so they can be read and changed here while
    // nothing runs.
    buffer->commitEncoder();
    const auto& commands = buffer->commandBufferStorage()->kernelCommands;
    const auto* const record = commands.data() + sizeof(KernelCommandHeader);
    // Copies the header out, since a place in a byte stream need not be aligned for the type.
    const auto headerAt = [](const std::uint8_t* place) {
        ZarnStreamHardwareCommandRec header;
        std::memcpy(&header, place, sizeof header);
        return header;
    };
    EXPECT_EQ(headerAt(record).type, CommandType::renderWithGeometryEmulation);
    // Pins the size of the whole body. A change to one of the structures in it has to change this
    // number too.
    EXPECT_EQ(headerAt(record).bodySize, 4936u);
    EXPECT_EQ(headerAt(record).fenceBlockSize, 0u);
    // Steps over the record's own header and the render body to reach the commands for the
    // functions. The wait belongs to the first of these, and neither the outer record nor the
    // second command repeats it.
    const auto* const geometry = record + sizeof(ZarnStreamHardwareCommandRec) +
                                 sizeof(ZarnRenderCommandRec) +
                                 offsetof(GeometryEmulationRec, commands);
    EXPECT_NE(headerAt(geometry).fenceBlockSize, 0u);
    EXPECT_EQ(headerAt(geometry + GeometryEmulationRec::commandSize).fenceBlockSize, 0u);

    // A damaged one must not mislead the GPU.
    auto& storage = *buffer->commandBufferStorage();
    const auto functions = functionsOf(recordAt(storage, 0));
    // An offset of a gigabyte lies far outside this small stream, so the walker has to report it
    // instead of following it.
    reinterpret_cast<ZarnStreamHardwareCommandRec*>(functions->commands[0])->fenceBlockOffset =
        1 << 30;
    const auto faults = platform::gpu::walk(storage.submission({}), false).faults;
    ASSERT_FALSE(faults.empty());
    // Compares only the beginning, which names the record and the part at fault; the rest of the
    // message is free to change.
    EXPECT_EQ(faults.front().substr(0, 17), "#0: a fence block");
}

/// Those of a record that is lost leave it to the next ones.
TEST_F(MeshDraws, WaitForFencesBehindALostRecord) {
    const auto fence = device->newFence();
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(pipeline(false).get());
    encoder->waitForFence(fence.get(), TLQRenderStagesMesh);
    encoder->drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
    auto& storage = *buffer->commandBufferStorage();
    auto& list = *storage.resourceList;
    // Each number is new, so each call adds an entry until the list refuses. This has to happen
    // before the split, so that it is the first record that is lost.
    for (std::uint32_t other = 1 << 20; !list.refused(); ++other) list.add(other, 1);
    encoder->insertSplit();
    // The wait was encoded once, before the first draw. The second record can only have it if it
    // is handed on.
    encoder->drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
    encoder->endEncoding();
    buffer->commitEncoder();
    ASSERT_EQ(storage.segments.size(), 2u);
    EXPECT_EQ(recordAt(storage, 0).skip, 1u);
    ZarnStreamHardwareCommandRec functions;
    std::memcpy(&functions, functionsOf(recordAt(storage, storage.segments[1].start))->commands[0],
                sizeof functions);
    EXPECT_EQ(functions.skip, 0u);
    EXPECT_NE(functions.fenceBlockSize, 0u);
}

/// Their records have to tell of all samplers that there are by the commit, too.
TEST_F(MeshDraws, FindSamplersByIndex) {
    const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.get());
    encoder->setRenderPipelineState(pipeline(false).get());
    encoder->drawMeshThreadgroups({1, 1, 1}, {}, {1, 1, 1});
    encoder->endEncoding();
    // Made after the encoding ended but before drawn() commits, so the records cannot have counted
    // it while they were encoded.
    const auto descriptor = platform::make<TLQSamplerDescriptor>();
    descriptor->supportArgumentBuffers = true;
    const auto sampler = device->newSamplerStateWithDescriptor(descriptor.get());
    EXPECT_EQ(drawn(*buffer), "3 x 1\n");
    const auto* const body = &buffer->commandBufferStorage()->kernelCommands[encoderRecordFront];
    const auto geometry =
        platform::gpu::read<GeometryEmulationRec>(body + sizeof(ZarnRenderCommandRec));
    for (const auto& command : geometry.commands) {
        const auto functions = platform::gpu::read<ZarnComputeCommandRec>(
            command + sizeof(ZarnStreamHardwareCommandRec));
        // Indices start at 0, so a sampler with index 5 needs a count of at least 6. Both commands
        // are checked, although this pipeline has no object function.
        EXPECT_GT(functions.samplerPool.count, sampler->resourceIndex());
    }
}

TEST_F(MeshDraws, NeedFunctionsThatTakeThem) {
    const auto fails = [&](auto&& draw) {
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->renderCommandEncoderWithDescriptor(pass.get());
        // Begins after the encoder is made, so that only what the draw and the end of the encoding
        // report is collected. The first report is the one compared.
        const TLQReportCollector reports;
        draw(*encoder);
        encoder->endEncoding();
        EXPECT_TRUE(commands->error());
        return reports.reports().empty() ? "" : reports.reports().front();
    };
    EXPECT_EQ(fails([](auto& encoder) {
                  encoder.drawMeshThreads({1, 1, 1}, {}, {1, 1, 1});
              }),
              "drawMeshThreads: There is no pipeline with a mesh function");
    EXPECT_EQ(fails([&](auto& encoder) {
                  encoder.setRenderPipelineState(pipeline(false).get());
                  encoder.drawMeshThreadgroups({1, 1, 1}, {}, {2048, 1, 1});
              }),
              "drawMeshThreadgroups: The pipeline takes fewer threads in a threadgroup");
    EXPECT_EQ(fails([&](auto& encoder) {
                  encoder.setRenderPipelineState(pipeline(false).get());
                  // 2^31 threadgroups of 4 are 2^33 threads, more than 32 bits can hold. The
                  // suffix is needed because the shift would overflow an int.
                  encoder.drawMeshThreadgroups({1ull << 31, 1, 1}, {}, {4, 1, 1});
              }),
              "drawMeshThreadgroups: More threads than the GPU can count");
    EXPECT_EQ(fails([&](auto& encoder) {
                  encoder.setRenderPipelineState(pipeline(false).get());
                  // Each dimension fits into 32 bits here, but their product is 2^33, so the check
                  // has to look at the total.
                  encoder.drawMeshThreads({1 << 16, 1 << 17, 1}, {}, {2, 1, 1});
              }),
              "drawMeshThreads: More threads than the GPU can count");
    EXPECT_EQ(fails([&](auto& encoder) {
                  encoder.setRenderPipelineState(pipeline(false).get());
                  encoder.drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
              }),
              "draw: The pipeline has no vertex function");
}

}  // namespace
}  // namespace Zarn
