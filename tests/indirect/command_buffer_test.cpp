/*
 * Checks the memory behind indirect command buffers, word by word. A descriptor decides which
 * sections a buffer has; a header at its start gives their places, and each command owns one
 * record in each section. The tests go from the header to the records of untouched commands, to
 * buffers that are refused, and then to dispatches and pipelines set from the CPU. Commands are
 * views of that memory: what one setter writes is checked through getters, raw words or a second
 * command object.
 */
#include "driver/indirect/command_buffer.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "driver/compiler/compute_pipeline.h"
#include "driver/programs/compute_variant.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using Descriptor = TLQIndirectCommandBufferDescriptor;
constexpr std::uint64_t dispatches =
    TLQIndirectCommandTypeDispatchThreadgroups | TLQIndirectCommandTypeDispatchThreads;

class IndirectCommandBuffers : public testing::Test {
protected:
    using Buffer = Ref<ZarnFenworFamilyIndirectCommandBuffer>;
    // A refused buffer comes back through the cast as null, which the test of refusals relies on.
    Buffer make(const Ref<Descriptor>& descriptor, std::uint64_t count, std::uint64_t options = 0) {
        return platform::cast<ZarnFenworFamilyIndirectCommandBuffer>(
            device->newIndirectCommandBufferWithDescriptor(descriptor.get(), count, options));
    }
    static Ref<Descriptor> describe(std::uint64_t types) {
        auto descriptor = platform::make<Descriptor>();
        descriptor->commandTypes = types;
        return descriptor;
    }
    /// The 32-bit words from an offset on.
    static std::vector<std::uint32_t> words(const Buffer& buffer, std::size_t offset,
                                            std::size_t count) {
        std::vector<std::uint32_t> result(count);
        std::memcpy(result.data(), buffer->virtualAddress() + offset, 4 * count);
        return result;
    }
    static std::uint64_t address(const Buffer& buffer, std::size_t offset) {
        std::uint64_t value;
        std::memcpy(&value, buffer->virtualAddress() + offset, sizeof value);
        return value;
    }

    // Each test gets its own fixture and thereby its own device and its own resource indices.
    const Ref<ZarnFenworDevice> device = newDevice();
};
using Words = std::vector<std::uint32_t>;
// Marks a section that is left out, in place of its offset and its size.
constexpr std::uint32_t absent = 0xFFFFFFFF;

TEST_F(IndirectCommandBuffers, BeginWithTheirSections) {
    auto compute = describe(dispatches);
    compute->maxKernelBufferBindCount = 2;
    // From the seventh word on, the header is pairs of an offset and a size per command. The
    // commands start at 104, right behind these 26 words, with 40 bytes each. The next section has
    // 16 bytes per command, 8 for each of the two buffers. Then 224 + 2 * 280 = 784 leads to the
    // next offset.
    EXPECT_EQ(words(make(compute, 2), 0, 26),
              (Words{1,  2,   2,   96,   66,  36,   104, 40,   192, 16,   224, 280,    784,
                     24, 832, 128, 1088, 152, 1392, 8,   1408, 32,  1472, 1,   absent, absent}));
    compute->supportDynamicAttributeStride = true;
    compute->inheritPipelineState = true;
    // The inherited pipeline leaves the section absent that had 24 bytes per command. The strides
    // fill the pair at the end, which was absent before: 448 is where the 280 bytes from 168 on
    // end.
    EXPECT_EQ(words(make(compute, 1), 0, 26),
              (Words{11,     1,   2,   96,  absent, 36, 104, 40,  152, 16,  168, 280, absent,
                     absent, 512, 128, 640, 152,    0,  0,   792, 32,  824, 1,   448, 8}));
    compute->inheritBuffers = true;
    // Inherited buffers override the count in the descriptor, which is still 2: the header says 0,
    // and the section at 152 has no size.
    EXPECT_EQ(words(make(compute, 1), 0, 12),
              (Words{7, 1, 0, 96, absent, 36, 104, 40, 152, 0, 152, 280}));
    // Both kinds of command: the buffer is for dispatches.
    EXPECT_TRUE(make(describe(dispatches | 1), 0)->computeCommands());

    auto render = describe(TLQIndirectCommandTypeDraw);
    render->maxVertexBufferBindCount = 2;
    render->maxFragmentBufferBindCount = 3;
    const auto draws = make(render, 2);
    // The second word is the number of commands, followed by the two limits for vertex and
    // fragment buffers.
    EXPECT_EQ(words(draws, 0, 8), (Words{0, 2, 2, 3, 104, 104, 62, 62}));
    // Offsets and sizes per command alternate here too. Two records of 128 bytes from 704 on end
    // at 960, where the next pair of them begins. The sizes 16 and 24 give 8 bytes to each of the
    // two vertex and three fragment buffers.
    EXPECT_EQ(words(draws, 0x6C, 16),
              (Words{0, 16, 36, 52, 380, 56, 548, 72, 704, 128, 1248, 24, 960, 128, 1216, 16}));
    EXPECT_EQ(words(draws, 0xCC, 2), (Words{1296, 152}));
    EXPECT_EQ(words(draws, 0xE4, 4), (Words{1680, 152, 1600, 40}));
    EXPECT_EQ(words(draws, 0x104, 4), (Words{1984, 40, 2064, 16}));
    EXPECT_EQ(words(draws, 0x15C, 2), (Words{2096, 16}));

    auto mesh = describe(TLQIndirectCommandTypeDrawMeshThreads);
    mesh->inheritBuffers = true;
    mesh->inheritCullMode = false;
    const auto meshes = make(mesh, 1);
    EXPECT_EQ(words(meshes, 0x70, 5), (Words{16, 17, 18, 380, 22}));
    EXPECT_EQ(words(meshes, 0x94, 4), (Words{0, 0, absent, absent}));
    EXPECT_EQ(words(meshes, 0x13C, 1), Words{1 << 4});
}

TEST_F(IndirectCommandBuffers, HoldCommandsThatDoNothing) {
    const auto empty = make(describe(dispatches), 0);
    // Even without commands there is a stream, and it consists of the word that ends it.
    EXPECT_EQ(words(empty, 104, 1), Words{0x80000000});

    auto descriptor = describe(dispatches);
    descriptor->maxKernelBufferBindCount = 1;
    const auto buffer = make(descriptor, 2);
    const auto& header = buffer->computeCommands()->header;
    const auto base = buffer->gpuAddress();
    EXPECT_EQ(base, buffer->buffer()->_res.baseAddress + 0x1100000000);
    EXPECT_EQ(device->impl()->pools->indirectCommandBuffers.read<std::uint64_t>(
                  std::uint32_t(buffer->resourceIndex())),
              base);
    const auto program = std::uint32_t(base) + header.stateLoads.offset + 128;
    // The second command starts at 104 + 40 = 144 and has ten words; the eleventh is the end of
    // the whole stream. Its program address is filled in although the command does nothing yet.
    EXPECT_EQ(words(buffer, 144, 11),
              (Words{0x60000000, 0, program | 4, 0, 0, 0, 0, 0, 0, 0x60000000, 0x80000000}));
    const auto arguments = header.arguments.offset + 280u;
    const auto size = base + header.sizes.offset + 32;
    // The record of arguments refers to the command's own memory: slots 1 and 2 to the two triples
    // of 32-bit sizes, 12 bytes apart, slot 3 to a place inside this record and slot 4 to its
    // start. All are absolute addresses, so they depend on where the buffer lies.
    for (const auto& [slot, expected] : {std::pair{1, size},
                                         {2, size + 12},
                                         {3, base + arguments + 0x30},
                                         {4, base + arguments}}) {
        EXPECT_EQ(address(buffer, arguments + 8 * slot), expected) << slot;
    }

    // The program of the second command: its tables, then a branch that is still missing.
    const auto load = [](std::uint8_t code, std::uint64_t address) {
        const auto half = [&](std::uint8_t target, std::uint64_t value) {
            return 0x62 | std::uint64_t(target) << 8 | (value & 0xFFFFFFFF) << 16;
        };
        return std::array{half(code, address), half(std::uint8_t(code + 4), address >> 32)};
    };
    std::array<std::uint8_t, 128> expected;
    // Fills the record with the two-byte pattern that is expected wherever nothing is put below,
    // which is from byte 66 to the end.
    for (std::size_t i = 0; i < expected.size(); ++i) expected[i] = i % 2 ? 0 : 0x18;
    const auto put = [&](std::size_t at, const auto& bytes) {
        std::memcpy(expected.data() + at, &bytes, sizeof bytes);
    };
    put(0, 0x0000904Du);
    // Two instructions of 8 bytes each end at byte 20, where the next load begins. The added 8,
    // like the 24 for the pipeline words further down, is the size of one record, since this is
    // the second command.
    put(4, load(0x99, base + header.buffers.offset + 8));
    put(20, load(0x89, base + arguments));
    put(36, load(0xA1, base + header.pipelineWords.offset + 24));
    put(52, std::array<std::uint8_t, 14>{0x62, 0x81, 0, 0, 0, 0, 0, 0, 0x72, 0x29, 0x20, 0, 4, 20});
    EXPECT_EQ(std::memcmp(buffer->virtualAddress() + header.stateLoads.offset + 128,
                          expected.data(), expected.size()),
              0);

    auto draws = describe(TLQIndirectCommandTypeDraw);
    draws->inheritPipelineState = draws->inheritBuffers = true;
    const auto render = make(draws, 1);
    const auto& sections = render->renderCommands()->header;
    // A render stream that inherits everything has eleven words per command, and for rendering
    // both the empty word and the end word differ from those of dispatches.
    Words stream(11, 0x20000000);
    stream.push_back(0x28000000);
    EXPECT_EQ(words(render, 380, 12), stream);
    EXPECT_EQ(words(render, sections.vertexStateLoads.offset + 16, 2),
              (Words{0x0A42297E, 0x140400A4}));
    EXPECT_EQ(address(render, sections.vertexArguments.offset + 0x38),
              render->gpuAddress() + sections.vertexArguments.offset);
}

TEST_F(IndirectCommandBuffers, RefuseWhatDoesNotFit) {
    EXPECT_FALSE(make(nullptr, 1));
    // The count does not fit into 32 bits, and cut off it would be 0 and look like an empty
    // buffer.
    EXPECT_FALSE(make(describe(dispatches), 1ull << 32));
    // The arguments alone take 280 * 2^24 = 4697620480 bytes, while 4 GiB are 4294967296.
    EXPECT_FALSE(make(describe(dispatches), 1 << 24));  // more than 4 GiB
    auto descriptor = describe(dispatches);
    // At 8 bytes per buffer this count wraps around, so it has to be refused before a size is
    // computed from it.
    descriptor->maxKernelBufferBindCount = ~0ull;
    EXPECT_FALSE(make(descriptor, 1));
    descriptor->maxKernelBufferBindCount = 0;
    descriptor->resourceIndex = 7;
    const auto first = make(descriptor, 1, TLQResourceOptionsNotExecutable);
    EXPECT_EQ(first->resourceIndex(), 7u);
    // A buffer that is not executable is addressed by its plain base; the executable one above
    // lies 0x1100000000 higher.
    EXPECT_EQ(first->gpuAddress(), first->buffer()->_res.baseAddress);
    EXPECT_FALSE(first->isExecutable());
    // The buffer has one command, so index 1 is already behind the end and gives null.
    EXPECT_FALSE(first->indirectComputeCommandAtIndex(1));
}

TEST_F(IndirectCommandBuffers, TakeDispatchesFromTheCPU) {
    auto descriptor = describe(dispatches);
    descriptor->maxKernelBufferBindCount = 3;
    descriptor->supportDynamicAttributeStride = true;
    const auto buffer = make(descriptor, 3);
    const auto command = buffer->indirectComputeCommandAtIndex(1);
    EXPECT_EQ(command->getCommandType(), 0u);
    EXPECT_EQ(command->dispatchThreadgroupsArguments().threadgroupsPerGrid, TLQSize{});

    const auto data = device->newBufferWithLength(256, 0);
    command->setKernelBuffer(data.get(), 16, 1);
    command->setKernelBuffer(data.get(), 32, 12, 2);
    {
        const TLQReportCollector reports;
        command->setKernelBuffer(data.get(), 32, 3);  // would belong to the next command
        EXPECT_EQ(reports.reports().size(), 1u);
    }
    EXPECT_EQ(command->getKernelBufferAddressAtIndex(1), data->gpuAddress() + 16);
    // A buffer set without a stride reads back as -1, which keeps it apart from a stride of 0.
    EXPECT_EQ(command->getKernelAttributeStrideAtIndex(1), -1);
    EXPECT_EQ(command->getKernelAttributeStrideAtIndex(2), 12);
    // Shows that the refused index 3 did not spill over: with three buffers per command it would
    // have been slot 0 of command 2.
    EXPECT_EQ(buffer->indirectComputeCommandAtIndex(2)->getKernelBufferAddressAtIndex(0), 0u);

    command->concurrentDispatchThreadgroups({3, 2, 1}, {2049, 1, 1});
    command->setBarrier();
    const std::size_t slot = 104 + 40;
    EXPECT_EQ(words(buffer, slot, 1), Words{0x60001560});
    // The grid is kept in threads, not in groups: 3 groups of 2049 make 6147, and 2 groups of 1
    // make 2.
    EXPECT_EQ(words(buffer, slot + 12, 6), (Words{6147, 2, 1, 1, 1, 1}));
    EXPECT_EQ(command->getCommandType(), 32u);
    EXPECT_TRUE(command->hasBarrier());
    // A second dispatch replaces the first one, so the type changes from 32 to 64 instead of
    // holding both.
    command->concurrentDispatchThreads({100, 1, 1}, {32, 1, 1});
    EXPECT_EQ(command->getCommandType(), 64u);
    EXPECT_EQ(command->dispatchThreadsArguments().threadsPerGrid, (TLQSize{100, 1, 1}));

    command->setStageInRegion({{1, 2, 3}, {4, 5, 6}});
    EXPECT_EQ(command->getStageInRegion(), (TLQRegion{{1, 2, 3}, {4, 5, 6}}));
    command->reset();
    EXPECT_EQ(command->getCommandType(), 0u);
    EXPECT_FALSE(command->hasBarrier());
    EXPECT_EQ(command->getKernelBufferAddressAtIndex(1), 0u);
    // Byte 36 is the last of the ten words of this command.
    EXPECT_EQ(words(buffer, slot + 36, 1), Words{0x60000000});

    command->setBarrier();
    // Location plus length wraps to 0 here, so the range has to be cut to the commands that exist:
    // 1 and 2.
    buffer->resetWithRange({1, ~0ull});
    EXPECT_FALSE(command->hasBarrier());
}

/// What a command takes of its pipeline, and where its buffers of threadgroup memory lie.
TEST_F(IndirectCommandBuffers, TakeOverPipelines) {
    const auto library =
        TLQLibrary::describe(device, {{.name = "blur", .buffers = {0}, .threadgroupBytes = 100}});
    auto kernel = platform::make<TLQComputePipelineDescriptor>();
    kernel->computeFunction = library->newFunctionWithName("blur");
    kernel->supportIndirectCommandBuffers = true;
    const auto pipeline = platform::cast<ZarnFenworFamilyComputePipeline>(
        device->newComputePipelineStateWithDescriptor(kernel.get()));
    ASSERT_TRUE(pipeline);
    EXPECT_EQ(device->impl()->pools->pipelines.read<std::uint64_t>(
                  std::uint32_t(pipeline->resourceIndex())),
              pipeline->uniqueIdentifier());

    const auto buffer = make(describe(dispatches), 1);
    const TLQStructType type({{}, {.indirectArgumentIndex = 1, .offset = 8}});
    const auto layout = device->newIndirectArgumentBufferLayoutWithStructType(type.copy().get());
    const auto encoder = device->newArgumentEncoderWithLayout(layout.get());
    const auto arguments = device->newBufferWithLength(16, 0);
    encoder->setArgumentBuffer(arguments.get(), 0);
    encoder->setComputePipelineState(pipeline.get(), 0);
    encoder->setIndirectCommandBuffer(buffer.get(), 1);
    EXPECT_EQ(layout->uniqueIdentifierForComputePipelineAtIndex(0, arguments.get(), 0),
              pipeline->uniqueIdentifier());
    EXPECT_EQ(layout->uniqueIdentifierForIndirectCommandBufferAtIndex(1, arguments.get(), 0),
              buffer->uniqueIdentifier());

    const auto command = buffer->indirectComputeCommandAtIndex(0);
    const auto& header = buffer->computeCommands()->header;
    {
        // The descriptor is reused. The pipeline made from it earlier keeps its support for
        // indirect commands, this one is made without.
        kernel->supportIndirectCommandBuffers = false;
        const auto direct = device->newComputePipelineStateWithDescriptor(kernel.get());
        const TLQReportCollector reports;
        command->setComputePipelineState(pipeline.get());
        command->setComputePipelineState(direct.get());
        // A pipeline that does not support indirect commands is reported, and it also removes the
        // pipeline that was set before it.
        EXPECT_EQ(command->getPipelineStateUniqueIdentifier(), 0u);
        EXPECT_EQ(reports.reports().size(), 1u);
    }
    command->setComputePipelineState(pipeline.get());
    EXPECT_EQ(command->getPipelineStateUniqueIdentifier(), pipeline->uniqueIdentifier());
    EXPECT_EQ(words(buffer, 104 + 4, 1),
              Words{pipeline->impl().variant->executeIndirectLaunch.header.raw()});
    // The branch that is missing in an untouched command is there once a pipeline is set.
    EXPECT_EQ(words(buffer, header.stateLoads.offset + header.branchOffset, 1)[0] & 0xFFFF,
              0xC080u);

    command->setThreadgroupMemoryLength(64, 0);
    command->setThreadgroupMemoryLength(16, 2);
    const auto own = pipeline->impl().variant->threadgroupMemory;
    EXPECT_NE(own, 0u);
    // The buffers lie one behind the other after the kernel's own threadgroup memory. Buffer 1 has
    // no length, so buffer 2 starts where it does, at own + 64, and the last word is the end, own
    // + 64 + 16.
    EXPECT_EQ(words(buffer, header.arguments.offset + 0x88, 4),
              (Words{own, own + 64, own + 64, own + 80}));
    LocalMemoryWords localMemory;
    // Reads the first 4 bytes of the command's state loads, where the setup of local memory stands
    // in front of the table loads.
    std::memcpy(&localMemory, buffer->virtualAddress() + header.stateLoads.offset, 4);
    EXPECT_EQ(localMemory.size.get<LocalMemorySize::Granules>(), 256u);
    EXPECT_TRUE(localMemory.shape.get<LocalMemoryShape::Used>());
}

}  // namespace
}  // namespace Zarn
