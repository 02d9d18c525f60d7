/// What tools learn of the programs that compute encoders run.
#include <cstring>

#include "driver/hardware/function_table_layout.h"
#include "driver/hardware/shader_sample.h"
#include "tests/compute/dispatch.h"

namespace Zarn {
namespace {

// The tests hold what an encoder reports about its programs against the addresses that the kernels
// themselves note while running. Those addresses exist after a commit and a wait; the tests that
// look at the report alone never commit.
class SampledDispatch : public Dispatch {
protected:
    // The base class has made the device by now, so this call comes before the first encoder of
    // each test.
    SampledDispatch() { device->mapShaderSampleBufferWithBuffer(nullptr, 0, 0); }

    /// Writes down where it runs.
    Ref<_TLQComputePipelineState> witness() {
        // The kernel notes one address per launch, in the order of running, and reaches the vector
        // through the fixture. What it holds is complete once the command buffer has completed.
        return kernel({.name = "witness", .runs = [this](platform::gpu::Launch& launch) {
                           ran.push_back(launch.code);
                       }});
    }
    Ref<GantrelTellanCommandBuffer> capturingBuffer() {
        const auto descriptor = platform::make<TLQCommandBufferDescriptor>();
        descriptor->captureProgramAddressTable = true;
        return queue->commandBufferWithDescriptor(descriptor.get());
    }
    static bool holds(const _TLQProgramAddressTableMappedBinary& program, std::uint64_t address) {
        // The subtraction is unsigned, so one comparison checks both ends. With a mapping of 0x100
        // bytes at 0x1000, address 0x10FF gives 0xFF and is inside, 0x1100 gives 0x100 and is
        // outside, and 0xFFF wraps round to a huge value and is outside too.
        return address - program.mappedAddress < program.mappedSize;
    }

    std::vector<std::uint64_t> ran;
};

TEST_F(SampledDispatch, AddressesLeadToTheProgramsThatRan) {
    const auto pipeline = witness();
    const auto commands = capturingBuffer();
    const auto encoder = commands->sampledComputeCommandEncoderWithProgramInfoBuffer(nullptr, 0);
    encoder->setComputePipelineState(pipeline.get());
    for (int i = 0; i < 3; ++i) encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
    // The table is taken before the commit: its addresses are settled while encoding, and the
    // launches must later land within them.
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    commands->commit();
    commands->waitUntilCompleted();
    ASSERT_FALSE(commands->error()) << commands->error()->description;

    ASSERT_EQ(ran.size(), 3u);
    ASSERT_EQ(table->perInvocationMappings.size(), 3u);
    const auto binary = pipeline->pipelineBinaries().at("compute").at(0);
    for (std::size_t i = 0; i < ran.size(); ++i) {
        const auto& programs = table->perInvocationMappings[i];
        ASSERT_EQ(programs.size(), 2u);
        EXPECT_TRUE(holds(*programs[0], ran[i])) << i;
        // Launches of the same pipeline run at different addresses. The remainder lets the last
        // one compare with the first: for i = 2 it is ran[0].
        EXPECT_FALSE(holds(*programs[0], ran[(i + 1) % 3]));
        EXPECT_EQ(programs[0]->type, "compute");
        EXPECT_EQ(programs[0]->binaryUniqueId, binary->uniqueIdentifier);
        EXPECT_EQ(programs[1]->type, "compute-sl");
    }
    EXPECT_EQ(table->internalMappings.at("compute").size(), 1u);
    EXPECT_EQ(table->internalMappings.at("compute-sl").size(), 3u);
}

/// Each copy of the program calls its own copies of what was linked to it.
TEST_F(SampledDispatch, FunctionTablesFollowTheProgram) {
    constexpr std::uint32_t functionTables = 51;
    // Declared ahead of the kernel, which refers to it. It is still empty when the pipeline is
    // made and gets its value before the commit lets the kernel run.
    Ref<GantrelTellanVisibleFunctionTable> table;
    std::vector<std::uint64_t> called;
    const auto call = [&](platform::gpu::Launch& launch) {
        // The slot leads to an array of addresses, indexed by resource index. At the address found
        // there a header comes first, then 32-bit entries; entry 1 is the one that setFunction()
        // fills below.
        const auto place =
            launch.buffer<const std::uint64_t>(functionTables)[table->resourceIndex()];
        called.push_back(launch.at<const std::uint32_t>(place + sizeof(FunctionTableHeader))[1]);
    };
    const auto function = [&](platform::FunctionDescription description) {
        // Copied first, because the description is moved away before the name is needed to find
        // the function.
        const auto name = description.name;
        return TLQLibrary::describe(device, {std::move(description)})->newFunctionWithName(name);
    };
    const auto weigh = function({.name = "weigh", .type = TLQFunctionTypeVisible});
    device->compileVisibleFunction(weigh.get(), nullptr, nullptr);
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction =
        function({.name = "call", .buffers = {functionTables}, .runs = call});
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->linkedFunctions->binaryFunctions = {weigh};
    const auto pipeline = device->newComputePipelineStateWithDescriptor(descriptor.get());
    ASSERT_TRUE(pipeline);
    const auto size = platform::make<TLQVisibleFunctionTableDescriptor>();
    // With a count of 2, index 1 is the last one there is. Index 0 gets no function.
    size->functionCount = 2;
    table = pipeline->newVisibleFunctionTableWithDescriptor(size.get());
    table->setFunction(pipeline->functionHandleWithFunction(weigh.get()).get(), 1);

    const auto commands = capturingBuffer();
    const auto encoder = commands->sampledComputeCommandEncoderWithProgramInfoBuffer(nullptr, 0);
    encoder->setComputePipelineState(pipeline.get());
    for (int i = 0; i < 2; ++i) encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
    const auto programs = encoder->endEncodingAndRetrieveProgramAddressTable();
    commands->commit();
    commands->waitUntilCompleted();
    ASSERT_FALSE(commands->error()) << commands->error()->description;
    ASSERT_EQ(called.size(), 2u);
    for (std::size_t i = 0; i < called.size(); ++i) {
        const auto& library = *programs->perInvocationMappings.at(i).at(1);
        EXPECT_EQ(library.type, "compute-dylib-resource");
        EXPECT_TRUE(holds(library, called[i])) << i;
        // 1 - i is the other launch, so two launches that called the same copy would fail here.
        EXPECT_FALSE(holds(library, called[1 - i]));
    }
}

TEST_F(SampledDispatch, TheListGoesRoundAndOnInTheNextEncoder) {
    const auto pipeline = witness();
    // There is room for four entries, which limits the list even where a larger capacity is
    // passed.
    const auto list = device->newBufferWithLength(4 * sizeof(ProgramInfo), 0);
    const auto dispatch = [&](std::uint64_t capacity, int count) {
        const auto encoder = buffer->sampledComputeCommandEncoderWithDispatchType(
            TLQDispatchTypeSerial, list.get(), capacity);
        encoder->setComputePipelineState(pipeline.get());
        for (int i = 0; i < count; ++i) encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
        // It takes no number either: the five launches of the first encoder have 0 to 4, and the
        // next encoder goes on with 5.
        encoder->dispatchThreads({64, 1, 1}, {2000, 1, 1});  // does not run
        encoder->endEncoding();
        return encoder;
    };
    const auto entry = [&](int place) {
        ProgramInfo info;
        // Entries are read right after encoding, as nothing in this test is committed. The copy
        // also checks the kind, so each look at a number or an identifier checks it again.
        std::memcpy(&info, static_cast<ProgramInfo*>(list->contents()) + place, sizeof info);
        EXPECT_EQ(info.word.get<ProgramInfoWord::Kind>(), 3u);
        return info;
    };
    const auto number = [&](int place) { return entry(place).word.get<ProgramInfoWord::Number>(); };
    const auto first = dispatch(100, 5);  // there is only room for 4
    const auto identifier = std::uint32_t(first->globalTraceObjectID());
    // Launches 0 to 3 fill the four places and launch 4 goes round to place 0, so place 3 still
    // has number 3.
    EXPECT_EQ(number(0), 4u);
    EXPECT_EQ(number(3), 3u);
    EXPECT_EQ(entry(0).number, identifier);
    // The first reference is still held, so equality means the same encoder and not a new one at
    // an old address.
    EXPECT_EQ(dispatch(2, 1), first);
    EXPECT_EQ(number(0), 5u);
    // The second list begins at place 0 again while the numbers go on. Place 1 keeps what the
    // first encoder wrote, including the identifier read at that time.
    EXPECT_EQ(number(1), 1u);
    EXPECT_EQ(entry(0).number, std::uint32_t(first->globalTraceObjectID()));
    EXPECT_EQ(entry(1).number, identifier);
    // Without capacity nothing is written, so place 0 keeps its 5.
    EXPECT_EQ(dispatch(0, 1), first);
    EXPECT_EQ(number(0), 5u);
    // Others do not share the record.
    const auto plain = buffer->computeCommandEncoder();
    EXPECT_NE(plain, first);
    plain->endEncoding();
}

TEST_F(SampledDispatch, OfVersion4NameWhatTheDriverRuns) {
    const auto pipeline = witness();
    const auto data = device->newBufferWithLength(4096, 0);
    const auto allocator = device->newCommandAllocator();
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(allocator.get());
    const auto encoder = commands->sampledComputeCommandEncoder();
    encoder->setComputePipelineState(pipeline.get());
    encoder->dispatchThreads({64, 1, 1}, {32, 1, 1});
    encoder->fillBuffer(data.get(), {0, 4096}, 7);
    encoder->optimizeIndirectCommandBuffer(nullptr, {});  // runs nothing, but is a command
    encoder->setComputePipelineState(kernel({.name = "any", .more = takesAnyShape}).get());
    // The arguments are named by address alone. Their content does not matter, since the commands
    // are never committed.
    encoder->dispatchThreadsWithIndirectBuffer(data->gpuAddress());
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    commands->endCommandBuffer();

    EXPECT_EQ(table->perInvocationMappings.size(), 4u);
    std::vector<std::string> types;
    // Joining the lists drops the borders between commands. What is compared is the order of the
    // commands and of the programs within each; a command that runs nothing counts among the four
    // but adds no name.
    for (const auto& command : table->perInvocationMappings) {
        for (const auto& program : command) types.push_back(program->type);
    }
    EXPECT_EQ(types, (std::vector<std::string>{"compute", "compute-sl", "driver-fill-buffer",
                                               "driver-fill-buffer-sl", "driver-tg-opt",
                                               "driver-tg-opt-sl", "compute", "compute-sl"}));
    EXPECT_EQ(table->internalMappings.at("driver-fill-buffer").size(), 1u);
}

}  // namespace
}  // namespace Zarn
