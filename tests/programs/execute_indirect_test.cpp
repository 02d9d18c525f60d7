/*
 * Tests the load programs that let compute variants run from indirect command buffers, where
 * arguments are reached through tables of addresses. Some tests play a control stream through the
 * platform's interpreter: the kernel's closure, keepRegisters, stores the registers it was
 * launched with in a global, and the test compares them with what it put into memory. Others
 * compare the encoded instructions, check which programs get no such load program, or read the
 * header back from memory. A test that plays a stream must first pass the resources it touches to
 * use.
 */
#include "driver/programs/execute_indirect.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>

#include "driver/compiler/compute_pipeline.h"
#include "driver/indirect/command_buffer.h"
#include "driver/indirect/state_load_program.h"
#include "driver/programs/compute_variant.h"
#include "platform/gpu/compute_interpreter.h"
#include "platform/gpu/record_check.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

using platform::FunctionDescription;
using platform::ReplyImage;
using platform::gpu::Launch;

/// What the last launch found in its registers. The closures of kernels outlive their test.
struct Registers {
    std::array<std::uint32_t, Launch::registers> uniforms;
    std::array<std::array<std::uint64_t, 3>, Launch::registers> images;
};
// Global because keepRegisters is a plain function without a fixture to write to. Each play clears
// it first, so a launch that does not happen leaves zeros and not the values of an earlier one.
Registers registers;
void keepRegisters(Launch& launch) { registers = {launch.uniforms, launch.imageStates}; }

// Asks for count registers from firstRegister on, read from word first of the table. For example,
// {5, 5, 2, 8, 3} fills registers 8 and 9 with words 3 and 4 of buffer 5. Some kinds use only part
// of the fields and leave the others zero.
struct Load {
    std::uint8_t kind;
    std::uint32_t table, count, firstRegister, first;
};
void append(ReplyImage& image, std::initializer_list<Load> loads) {
    for (const auto& load : loads) {
        program(image)
            .append(2)
            .set(0, load.kind)
            .set(1, load.table)
            .set(2, load.count)
            .set(3, load.firstRegister)
            .set(4, load.first);
    }
}

class ExecuteIndirect : public testing::Test {
protected:
    // The result can be a variant whose loadState.executeIndirect is null: the variant exists but
    // cannot run from an indirect command buffer. Tests have to check both pointers.
    std::unique_ptr<ComputeProgramVariant> make(FunctionDescription description,
                                                ArgumentLayouts layouts = {}) {
        description.runs = keepRegisters;
        return ComputeProgramVariant::make(
            *device->impl(), describedImage(std::move(description)),
            {.forIndirectCommandBuffers = true, .layouts = std::move(layouts)});
    }

    /// Plays a stream in which everything is resident that `use` was called with.
    void play(std::uint64_t stream) {
        std::vector<platform::gpu::ResourceUse> uses;
        for (const auto resource : _resources) uses.push_back({resource, 1});
        // The submission, the uses and the result are locals handed to the record or its segment,
        // so they have to live until the stream has been played.
        const platform::gpu::Submission submission{};
        platform::gpu::WalkResult result;
        platform::gpu::RecordCheck record(submission, 0, false, result);
        const platform::gpu::RecordSegment segment{0, 0, 0, uses, 0, 0};
        // The segment brings the list of resident resources, so it is entered before anything is
        // played.
        record.enter(segment);
        registers = {};
        ZarnComputeCommandRec body{};
        body.controlStream = stream;
        platform::gpu::playCompute(record, body);
        // Compared with an empty list instead of asking for emptiness, so that a failure prints
        // the faults.
        EXPECT_EQ(result.faults, std::vector<std::string>{});
    }
    // Keeps the number and not the resource, so the caller must keep the resource alive until
    // play. The list only grows within a test; GoogleTest makes a new fixture, and with it an
    // empty list, for the next one.
    void use(GantrelTellanResource& resource) { _resources.push_back(resource.resourceID()); }

    const Ref<ZarnFenworDevice> device = newDevice();

private:
    std::vector<std::uint32_t> _resources;
};

TEST_F(ExecuteIndirect, CommandsLeadToTheirRegisters) {
    const auto library = TLQLibrary::describe(
        device,
        {{.name = "region",
          .buffers = {4, 1},
          .values = {{.kind = 73, .words = 3}, {.kind = 43, .value = 2}, {.kind = 131, .value = 1}},
          .threadgroupBytes = 64,
          .runs = keepRegisters}});
    auto kernel = platform::make<TLQComputePipelineDescriptor>();
    kernel->computeFunction = library->newFunctionWithName("region");
    kernel->supportIndirectCommandBuffers = true;
    const auto pipeline = platform::cast<ZarnFenworFamilyComputePipeline>(
        device->newComputePipelineStateWithDescriptor(kernel.get()));
    ASSERT_TRUE(pipeline);

    auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
    descriptor->commandTypes = TLQIndirectCommandTypeDispatchThreads;
    // Five slots are indices 0 to 4, and 4 is the highest index bound below.
    descriptor->maxKernelBufferBindCount = 5;
    descriptor->supportDynamicAttributeStride = true;
    const auto buffer = platform::cast<ZarnFenworFamilyIndirectCommandBuffer>(
        device->newIndirectCommandBufferWithDescriptor(descriptor.get(), 2, 0));
    // The second of two commands, so that the test also covers finding a slot that is not at the
    // start.
    const auto command = buffer->indirectComputeCommandAtIndex(1);
    const auto data = device->newBufferWithLength(256, 0);
    command->setComputePipelineState(pipeline.get());
    // Offset 16, stride 24, index 1. The next call gives no stride: offset 32, index 4.
    command->setKernelBuffer(data.get(), 16, 24, 1);
    command->setKernelBuffer(data.get(), 32, 4);
    command->setThreadgroupMemoryLength(16, 0);
    command->setStageInRegion({{1, 2, 3}, {4, 5, 6}});
    command->concurrentDispatchThreads({8, 1, 1}, {8, 1, 1});

    // The data buffer is not declared, because the kernel only records its address and reads
    // nothing from it.
    pipeline->enumResources([&](GantrelTellanResource& resource) { use(resource); });
    use(*buffer->buffer());
    // The call jumps to slot 1, one IndirectComputeSlot behind the start of the slots, and
    // ComputeEnd stops the stream once the call returns.
    const struct {
        ComputeJump call;
        ComputeEnd end;
    } stream{
        ComputeJump::call(buffer->gpuAddress() + buffer->computeCommands()->header.slots.offset +
                          sizeof(IndirectComputeSlot)),
        {}};
    const auto memory = device->newBufferWithLength(256, 0);
    std::memcpy(memory->contents(), &stream, sizeof stream);
    play(memory->gpuAddress());

    const auto address = data->gpuAddress();
    const auto low = std::uint32_t(address), high = std::uint32_t(address >> 32);
    // Registers follow the order of the description: buffer 4, buffer 1, the region's size,
    // threadgroup memory and the stride. The memory is 64 bytes of the function plus 16 set by the
    // command, so 80. Adding the offset to the low half alone assumes that it does not carry into
    // the high half.
    const std::uint32_t expected[] = {low + 32, high, low + 16, high, 4, 5, 6, 64 + 16, 24};
    for (std::size_t i = 0; i < std::size(expected); ++i) {
        EXPECT_EQ(registers.uniforms[i], expected[i]) << i;
    }
}

/// What the tables of a launch lead to.
struct TableMemory {
    // The tables whose addresses the launch is given. Their entries are addresses or plain
    // argument words, 64 bits wide.
    std::uint64_t buffers[8], arguments[8], pass[9];
    // The strides are a table of their own; fromBuffer and numbers are targets that table entries
    // point to.
    std::uint32_t strides[3], fromBuffer[2], numbers[128];
    // A name is an index into one of the two arrays of states. Each array has room for four
    // textures of three words.
    std::uint64_t names[2050], states[2][4][3];
};

/// Whatever a program can load, once with registers to spare and once with none.
TEST_F(ExecuteIndirect, TablesLeadToEverything) {
    const auto buffer = device->newBufferWithLength(sizeof(TableMemory), 0);
    auto& memory = *static_cast<TableMemory*>(buffer->contents());
    // Works only for members of memory: it adds the member's distance from the start of the
    // contents to the buffer's GPU address.
    const auto addressOf = [&](const auto& member) {
        return buffer->gpuAddress() + std::uint64_t(reinterpret_cast<const std::uint8_t*>(&member) -
                                                    static_cast<std::uint8_t*>(buffer->contents()));
    };
    memory.buffers[0] = addressOf(memory.names);
    memory.buffers[5] = addressOf(memory.numbers);
    memory.buffers[6] = 0x123456789A;
    memory.arguments[2] = addressOf(memory.fromBuffer);  // of the driver's buffer 36
    // Three words for registers 4 to 6: the low half 0xA and the high half 0xB of the first entry,
    // then 0xC.
    memory.arguments[6] = 0xB0000000A, memory.arguments[7] = 0xC;
    memory.pass[7] = addressOf(memory.states[0]), memory.pass[8] = addressOf(memory.states[1]);
    memory.strides[2] = 48;
    memory.fromBuffer[0] = 36, memory.fromBuffer[1] = 37;
    for (std::uint32_t i = 0; i < 128; ++i) memory.numbers[i] = 1000 + i;
    // The first texture is found in steps: the layout puts argument 5 at byte 8 * 2049 of buffer
    // 0, names[2049] is 3, pass[7] leads to states[0], and states[0][3] starts with 11. The second
    // goes through names[1] = 2 and pass[8] to states[1][2].
    memory.names[2049] = 3, memory.names[1] = 2;
    memory.states[0][3][0] = 11, memory.states[1][2][2] = 22;

    const auto stream = device->newBufferWithLength(256, 0);
    // Holds the program that the launch starts with. It is written anew in each round, because it
    // branches to the load program of that round's variant.
    HeapBuffer start(device->impl()->heaps->indirectCode, IndirectStateLoad::size);
    use(*buffer), use(*start.resource());

    const TLQStructType type({{.indirectArgumentIndex = 5, .offset = 8 * 2049},
                              {.indirectArgumentIndex = 6, .offset = 8}});
    const auto layout = std::make_shared<Fenwo::IndirectArgumentLayout>(type);
    for (const bool isCrowded : {false, true}) {
        const auto describe = [&](ReplyImage& image) {
            const std::vector<std::uint8_t> constants{0, 0, 0, 0, 7, 0, 0, 0,
                                                      8, 0, 0, 0, 9, 0, 0, 0};
            // 110 registers, since the highest one loaded is 70 + 39 = 109. The 48 bytes in field
            // 5 are for two textures, where a single one takes 24. The constants are the words 0,
            // 7, 8 and 9.
            auto& info = program(image).set(1, 110u).set(5, 48u).set(13, constants);
            // Bit 31 marks the lower bits as an index into the argument layout, here 5 and then 6.
            // Field 2 numbers the textures in the order of their loads.
            info.append(6).set(0, std::uint8_t(5)).set(1, 0x80000005u).set(2, 0u);
            info.append(6).set(0, std::uint8_t(6)).set(1, 0x80000006u).set(2, 1u);
            append(image, {{1, 0, 2, 3, 0},
                           {5, 5, 2, 8, 3},
                           {5, 5, 3, 10, 4},
                           {5, 5, 40, 70, 75},
                           {5, 36, 2, 18, 0},
                           {6, 0, 3, 20, 1},
                           {9, 0, 0, 24, 0},
                           {10, 0, 0, 26, 0}});
            // This load covers image registers 0 to 63, among them 3 and 4, which must still end
            // up with the two textures.
            if (isCrowded) append(image, {{11, 0, 64, 0, 0}});
        };
        const auto variant = make({.buffers = {5, 6},
                                   .values = {{.kind = 72, .words = 3}, {.kind = 131, .value = 2}},
                                   .more = describe},
                                  {layout});
        const auto& indirect = variant->loadState.executeIndirect;
        ASSERT_TRUE(indirect) << isCrowded;
        variant->enumResources([&](GantrelTellanResource& resource) { use(resource); });

        // Writes the first stage: it takes the addresses of the four tables and then branches to
        // the variant's own load program, which expects them.
        IndirectExecutionCommonGen4::emitABIStateLoadProgram(
            {.tables = {.buffers = addressOf(memory.buffers),
                        .arguments = addressOf(memory.arguments),
                        .pass = addressOf(memory.pass),
                        .attributeStrides = addressOf(memory.strides)},
             .branch = BranchInstruction(indirect->memory().gpuAddress())},
            start.cpuAddress());
        struct {
            DirectLaunch launch;
            ComputeEnd end;
        } items;
        // The header comes from the variant, but the program address is that of the first stage.
        // Pointing it at the variant's program directly would skip the loading of the table
        // addresses.
        items.launch.header = variant->executeIndirectLaunch.header;
        items.launch.program.set<LaunchProgram::Address>(start.gpuAddress());
        // One thread in one threadgroup, so there is exactly one launch to record.
        for (int side = 0; side < 3; ++side) {
            items.launch.grid[side] = 1;
            items.launch.threadsPerThreadgroup[side].set<ThreadsPerThreadgroup::Threads>(1);
        }
        std::memcpy(stream->contents(), &items, sizeof items);
        play(stream->gpuAddress());

        const auto numbers = addressOf(memory.numbers);
        const auto constants = variant->loadState.uniforms.address();
        // Lists the ends of longer runs and not each register: 70 and 109 stand for the forty
        // words from number 75 to 114, which hold 1075 to 1114. Addresses appear as a low and a
        // high half.
        const std::map<std::uint32_t, std::uint64_t> expected{
            {0, std::uint32_t(numbers)},
            {1, numbers >> 32},
            {2, 0x3456789A},
            {3, 0x12},
            {4, 0xA},
            {5, 0xB},
            {6, 0xC},
            {7, 48},
            {8, 1003},
            {9, 1004},
            {10, 1004},
            {12, 1006},
            {18, 36},
            {19, 37},
            {20, 7},
            {21, 8},
            {22, 9},
            {24, std::uint32_t(constants)},
            {25, constants >> 32},
            {26, 0},
            {70, 1075},
            {109, 1114},
        };
        for (const auto& [number, value] : expected) {
            EXPECT_EQ(registers.uniforms[number], value) << number << ' ' << isCrowded;
        }
        // Image registers 3 and 4, because the texture load starts at 3. Different words of the
        // state are checked, so a state that is copied only in part is noticed.
        EXPECT_EQ(registers.images[3][0], 11u) << isCrowded;
        EXPECT_EQ(registers.images[4][2], 22u) << isCrowded;
    }
}

/// The halves of instructions, up to the one that starts the code.
std::vector<std::uint16_t> halves(const ComputeProgramVariant& variant) {
    const auto& encoder = variant.loadState.executeIndirect->encoder;
    // The header offset counts bytes and a half has two, hence the division. The header itself is
    // left out.
    std::vector<std::uint16_t> halves(encoder.headerOffset() / 2);
    std::memcpy(halves.data(), encoder.program().data(), encoder.headerOffset());
    return halves;
}
using Halves = std::vector<std::uint16_t>;

TEST_F(ExecuteIndirect, PairsThatAreFreeHoldTheTables) {
    // The two values fill registers 0 to 3, so the four tables move to the pairs at 4, 6, 8 and
    // 10. That makes 12 uniform registers in all.
    const auto values = make({.values = {{.kind = 118, .words = 2}, {.kind = 119, .words = 2}}});
    EXPECT_EQ(halves(*values), (Halves{0x10C5, 0x7980, 0x8000, 0x00F0,  // 2 to 4
                                       0x40C5, 0x79C0, 0x8000, 0x00F0,  // 8 to 6
                                       0x70C5, 0x7940, 0x8001, 0x00F0,  // 14 to 10
                                       0x20C5, 0x7900, 0x8001, 0x00F0,  // 4 to 8
                                       0x0138,                          //
                                       0x002D, 0xE080, 0x0005, 0x2400}));
    EXPECT_EQ(values->loadState.executeIndirect->uniformRegisters, 12u);
    EXPECT_EQ(values->loadState.executeIndirect->encoder.invariantSpillRegisters, 18u);

    // A table behind a table; the offset decides how its address is found.
    const auto loads = make({.more = [](ReplyImage& image) {
        // Words 3, 4 and 75 of the inner table lie at bytes 12, 16 and 300. The expected code is
        // shortest for 16, with 8 halves; 12 takes 11 and 300 takes 15.
        append(image, {{5, 36, 2, 0, 3}, {5, 36, 1, 0, 4}, {5, 36, 1, 0, 75}});
    }});
    EXPECT_EQ(halves(*loads), (Halves{0x10C5, 0x7980, 0x8000, 0x00F0,  //
                                      0x40C5, 0x79C0, 0x8000, 0x00F0,  //
                                      0x20C5, 0x7900, 0x8001, 0x00F0,  //
                                      0x0138,                          //
                                      0x042D, 0x4041, 0x0000, 0x1400,  //
                                      0x0138,                          //
                                      0x057E, 0x7184, 0x0080,          // 12
                                      0x010E, 0x200C, 0x0024, 0x0000,  //
                                      0x002D, 0x0040, 0x0000, 0x0800,  //
                                      0x01AE, 0x4010, 0x00D0, 0x0000,  // 16
                                      0x002D, 0x0020, 0x0000, 0x0800,  //
                                      0x057E, 0x7184, 0x0080,          // 300
                                      0x8162, 0x012C, 0x0000, 0x0000,  //
                                      0x010E, 0x2280, 0x0024, 0x0000,  //
                                      0x002D, 0x0020, 0x0000, 0x0800}));

    // The address of the application's buffers is itself an argument.
    const auto buffers = make({.buffers = {63}});
    EXPECT_EQ(halves(*buffers), (Halves{0x30C5, 0x7940, 0x8000, 0x00F0, 0x0138,  //
                                        0x30C5, 0x7900, 0x8000, 0x00F0}));
}

// A template and not a lambda with a capture, so that texture<1> is a plain function that fits the
// pointer in Case.
template <std::uint32_t argument>
void texture(ReplyImage& image) {
    const std::uint8_t isRead = 5;
    // Describes one texture of 24 bytes, found through the argument layout under the given index;
    // bit 31 says that the index means an argument.
    program(image).set(5, 24u).append(6).set(0, isRead).set(1, 0x80000000u | argument);
    append(image, {{1, 0, 1, 0, 0}});
}

TEST_F(ExecuteIndirect, ProgramsOutOfReachHaveNone) {
    struct Case {
        const char* what;
        void (*change)(ReplyImage&);
        bool isPossible = false;
    };
    // Argument 1 is the last that can be reached, at byte 262136. Argument 2 lies eight bytes
    // further, at 262144, and is out of reach.
    const TLQStructType type({{.indirectArgumentIndex = 1, .offset = 8 * 32767},
                              {.indirectArgumentIndex = 2, .offset = 8 * 32768}});
    const auto layout = std::make_shared<Fenwo::IndirectArgumentLayout>(type);
    // Several cases stand as pairs on both sides of a limit: 256 and 257 registers, 118 and 119
    // constants, and the two texture offsets. A change in the register allocation may move the
    // 118.
    const Case cases[] = {
        {"every register", [](ReplyImage& image) { program(image).set(1, 256u); }, true},
        {"a register more", [](ReplyImage& image) { program(image).set(1, 257u); }},
        {"an unknown load",
         [](ReplyImage& image) {
             append(image, {{4, 0, 1, 0, 0}});
         }},
        {"what no table holds",
         [](ReplyImage& image) {
             append(image, {{5, 63, 1, 0, 0}});
         }},
        {"a buffer in a buffer",
         [](ReplyImage& image) {
             // Bit 31 works for a texture but not here: a buffer whose address lies in an argument
             // buffer cannot be loaded from.
             append(image, {{5, 0x80000001, 1, 0, 0}});
         }},
        {"no pair to spare",
         [](ReplyImage& image) {
             append(image, {{5, 1, 1, 0, 0}, {11, 0, 64, 0, 0}});
         }},
        {"as many registers as can move",
         [](ReplyImage& image) {
             // The load at register 200 needs the table of buffers, so the table's address has to
             // be kept while the 118 constants are loaded.
             append(image, {{6, 0, 118, 0, 0}, {5, 1, 1, 200, 0}});
         },
         true},
        {"one more",
         [](ReplyImage& image) {
             append(image, {{6, 0, 119, 0, 0}, {5, 1, 1, 200, 0}});
         }},
        {"the last texture that one address reaches", texture<1>, true},
        {"one behind it", texture<2>},
    };
    for (const auto& [what, change, isPossible] : cases) {
        // The init capture gives the lambda its own copy of the pointer; before C++20 a structured
        // binding could not be captured by name.
        const auto describe = [change = change](ReplyImage& image) {
            // Enough constants for the largest load, 119 words, so that a missing load program is
            // not caused by missing data. It is set before the change, which may replace it.
            program(image).set(13, std::vector<std::uint8_t>(4 * 119));
            change(image);
        };
        const auto variant = make({.more = describe}, {layout});
        // The variant must exist in each case. Only its load program for indirect command buffers
        // may be missing.
        ASSERT_TRUE(variant) << what;
        EXPECT_EQ(variant->loadState.executeIndirect != nullptr, isPossible) << what;
    }
    EXPECT_FALSE(make({.values = {{.kind = 64, .words = 2}}})->loadState.executeIndirect);
}

/// With a border colour of its own, a constant sampler takes three times the room.
TEST_F(ExecuteIndirect, LoadsAsManySamplersAsThereAre) {
    // One image serves both rounds, so the number of samplers depends on the option alone.
    const auto image = describedImage({.more = [](ReplyImage& content) {
        program(content).set(11, 48u);
        append(content, {{7, 0, 12, 0, 0}});
    }});
    for (const bool haveBorderColors : {false, true}) {
        const auto variant = ComputeProgramVariant::make(
            *device->impl(), image,
            {.customBorderColors = haveBorderColors, .forIndirectCommandBuffers = true});
        ASSERT_TRUE(variant && variant->loadState.executeIndirect);
        // The 48 bytes hold six samplers of 8 bytes, or two of 24. The ordinary and the indirect
        // load program must agree on the count.
        const auto samplers = haveBorderColors ? 2u : 6u;
        EXPECT_EQ(variant->loadState.encoder.samplerRegisterEnd, samplers);
        EXPECT_EQ(variant->loadState.executeIndirect->encoder.samplerRegisterEnd, samplers);
    }
}

TEST_F(ExecuteIndirect, GrowsWithLinkedFunctions) {
    const auto variant = make({.registers = 8});
    const auto& indirect = *variant->loadState.executeIndirect;
    // Reads the header from the program's memory on each call and not from the encoder, so the
    // second call sees what the update wrote there.
    const auto granules = [&] {
        LoadShaderHeader header;
        std::memcpy(&header, indirect.memory().cpuAddress() + indirect.encoder.headerOffset(),
                    sizeof header);
        return header.temporaries.get<ProgramTemporaries::Granules>();
    };
    // A granule is four registers: 8 give 2 granules here, and 64 give 16 after the update.
    EXPECT_EQ(granules(), 2u);
    // Starts from the variant's own state and raises only the register maximum, as a linked
    // function with greater needs would.
    auto linked = variant->runtimeState(0);
    linked.maxTemporaryRegisterCount = 64;
    variant->updateWithRuntimeState(linked);
    EXPECT_EQ(granules(), 16u);
}

}  // namespace
}  // namespace Zarn
