/*
 * Checks what draws, patches and mesh draws write into an indirect render command, and what
 * getters read back. Each command has records in several sections: a stream of words for the
 * hardware, the state words and programs that the stream points to, and copies of bases and sizes
 * for shaders. Setting a pipeline and drawing both write into these records, and a later draw has
 * to clear what an earlier one left. The tests use the second of two commands, so a wrong record
 * size shows up as a wrong address.
 */
#include "driver/indirect/render_command.h"

#include <gtest/gtest.h>

#include <cstring>

#include "driver/compiler/render_pipeline.h"
#include "platform/gpu/arena.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using Words = std::vector<std::uint32_t>;

class IndirectRenderCommands : public testing::Test {
protected:
    using Buffer = Ref<ZarnFenworFamilyIndirectCommandBuffer>;
    // Without inheritance a command takes its own pipeline, which changes the layout of its
    // stream. The limit of two vertex buffers is what makes index 2 invalid further down.
    static Ref<TLQIndirectCommandBufferDescriptor> describe(std::uint64_t types, bool inherits) {
        auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
        descriptor->commandTypes = types;
        descriptor->inheritPipelineState = inherits;
        descriptor->maxVertexBufferBindCount = 2;
        return descriptor;
    }
    Buffer make(const Ref<TLQIndirectCommandBufferDescriptor>& descriptor) {
        return platform::cast<ZarnFenworFamilyIndirectCommandBuffer>(
            device->newIndirectCommandBufferWithDescriptor(descriptor.get(), 2, 0));
    }
    /// Words of the second command.
    static Words words(const Buffer& buffer, IndirectSection section, std::size_t count,
                       std::size_t offset = 0) {
        // The offset counts bytes from the start of the record, the count 32-bit words.
        Words result(count);
        std::memcpy(result.data(), buffer->renderCommands()->memory.record(section, 1) + offset,
                    4 * count);
        return result;
    }
    // Streams hold addresses as two words. The high part is small enough to share its word with a
    // command code, which is why the checks below combine the two with an or.
    static std::uint32_t low(std::uint64_t address) { return std::uint32_t(address); }
    static std::uint32_t high(std::uint64_t address) { return std::uint32_t(address >> 32); }

    const Ref<ZarnFenworDevice> device = newDevice();
    // Has to stay behind the device, since members are initialised in the order of their
    // declaration. 250 is no multiple of four, so sizes in units of four bytes are rounded down
    // below.
    const Ref<GantrelTellanBuffer> data = device->newBufferWithLength(250, 0);
};

constexpr std::uint32_t nothing = 0x20000000;

TEST_F(IndirectRenderCommands, DrawWithThePipelineOfTheirPass) {
    const auto buffer =
        make(describe(TLQIndirectCommandTypeDraw | TLQIndirectCommandTypeDrawIndexed, true));
    const auto encoder = device->newIndirectRenderCommandEncoderWithBuffer(buffer.get());
    const auto command = encoder->objectAtIndexedSubscript(1);
    const auto& commands = *buffer->renderCommands();
    const auto& header = commands.header;
    EXPECT_EQ(command->getCommandType(), 0u);

    const auto state = commands.memory.address(header.states, 1);
    const auto vertex = low(commands.memory.address(header.vertexStateLoads, 1));
    const auto fragment = low(commands.memory.address(header.fragmentStateLoads, 1));
    const auto indices = data->gpuAddress() + 4;
    command->drawIndexedPrimitives(TLQPrimitiveTypeTriangle, 6, TLQIndexTypeUInt16, data.get(), 4,
                                   3, -2, 9);
    // The draw takes words 8 to 13. The last of them, 61, is the room behind the index offset in
    // units of four bytes: 250 - 4 = 246, and 246 / 4 rounds down to 61. The base vertex -2 stands
    // there as 0xFFFFFFFE.
    EXPECT_EQ(words(buffer, header.streams, 15),
              (Words{0x200 | high(state), low(state), 0x300 | high(state), low(state + 8),
                     0x40000040, vertex, 0x40000001, 0xFFFF, 0x61F20600 | high(indices),
                     low(indices), 6, 3, 0xFFFFFFFE, 61, nothing}));
    EXPECT_EQ(words(buffer, header.states, 5), (Words{0x00100000, fragment, 0x48, 0, 0}));
    // Both bases are kept with 64 bits for shaders, so the negative base vertex has to be
    // sign-extended into the second word.
    EXPECT_EQ(words(buffer, header.drawBases, 4), (Words{0xFFFFFFFE, 0xFFFFFFFF, 9, 0}));
    const auto indexed = command->drawIndexedArguments();
    EXPECT_EQ(command->getCommandType(), 2u);
    EXPECT_EQ(indexed.primitiveType, std::uint64_t(TLQPrimitiveTypeTriangle));
    EXPECT_EQ(indexed.indexType, std::uint64_t(TLQIndexTypeUInt16));
    EXPECT_EQ(indexed.indexBufferAddress, indices);
    EXPECT_EQ(indexed.baseVertex, -2);

    command->drawPrimitives(TLQPrimitiveTypeLine, 5, 100, 1, 0);
    // Byte 24 is word 6. This draw needs fewer words than the indexed one before it, so words 6,
    // 7, 12 and 13 have to be emptied again; otherwise the hardware would read remains of the old
    // draw.
    EXPECT_EQ(words(buffer, header.streams, 9, 24),
              (Words{nothing, nothing, 0x61C40100, 100, 1, 5, nothing, nothing, nothing}));
    // Drawing lines sets bit 28 in both words, which were 0 after the triangles.
    EXPECT_EQ(words(buffer, header.states, 2, 12), (Words{0x10000000, 0x10000000}));
    EXPECT_EQ(command->getCommandType(), 1u);
    EXPECT_EQ(command->drawArguments().vertexStart, 5u);
    {
        const TLQReportCollector reports;
        // The buffer was made for neither.
        command->drawPatches(3, 0, 1, nullptr, 0, 1, 0, {});
        command->setVertexBuffer(data.get(), 8, 2);
        // One report for the draw of a type that the descriptor did not name, one for vertex
        // buffer 2 where 0 and 1 exist.
        EXPECT_EQ(reports.reports().size(), 2u);
        // An index buffer that starts at the very end of the 250 bytes leaves no room for an
        // index, and 5 is no index type that is accepted. Both are refused before anything is
        // written.
        for (const auto& [type, offset] :
             {std::pair(TLQIndexTypeUInt16, 250), {TLQIndexType(5), 0}}) {
            command->drawIndexedPrimitives(TLQPrimitiveTypeTriangle, 6, type, data.get(),
                                           std::uint64_t(offset), 1, 0, 0);
        }
        EXPECT_EQ(reports.reports().size(), 4u);
    }
    // The refused calls left the earlier draw in place.
    EXPECT_EQ(command->getCommandType(), 1u);

    command->setVertexBuffer(data.get(), 8, 1);
    EXPECT_EQ(command->getVertexBufferAddressAtIndex(1), data->gpuAddress() + 8);
    // Reading behind the last buffer gives 0 and does not reach into the next record.
    EXPECT_EQ(command->getVertexBufferAddressAtIndex(2), 0u);
    command->reset();
    EXPECT_EQ(command->getCommandType(), 0u);
    EXPECT_EQ(command->getVertexBufferAddressAtIndex(1), 0u);
    // Emptying covers all 15 words, also those that point to states and programs, so a reset
    // command draws nothing.
    EXPECT_EQ(words(buffer, header.streams, 15), Words(15, nothing));
    // This is an exception, unlike the refusals above, which are reported and leave the caller
    // running.
    EXPECT_THROW(command->setCullMode(1), TLQException);
}

TEST_F(IndirectRenderCommands, TakeOverPipelines) {
    const auto library =
        TLQLibrary::describe(device, {{.name = "place", .type = TLQFunctionTypeVertex},
                                      {.name = "shade", .type = TLQFunctionTypeFragment}});
    auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->vertexFunction = library->newFunctionWithName("place");
    shapes->fragmentFunction = library->newFunctionWithName("shade");
    shapes->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    // Made before the flag is set on the shared descriptor, so this pipeline does not support
    // indirect commands.
    const auto direct = device->newRenderPipelineStateWithDescriptor(shapes.get(), nullptr);
    shapes->supportIndirectCommandBuffers = true;
    const auto pipeline = platform::cast<ZarnFenworFamilyRenderPipeline>(
        device->newRenderPipelineStateWithDescriptor(shapes.get(), nullptr));
    ASSERT_TRUE(direct && pipeline);

    const auto buffer = make(describe(TLQIndirectCommandTypeDraw, false));
    const auto& commands = *buffer->renderCommands();
    const auto& header = commands.header;
    const auto command = buffer->indirectRenderCommandAtIndex(1);
    {
        const TLQReportCollector reports;
        command->setRenderPipelineState(pipeline.get());
        command->setRenderPipelineState(direct.get());
        EXPECT_EQ(reports.reports().size(), 1u);
        // The refused pipeline also removes the one set just before it, so that the command does
        // not keep drawing with a pipeline the caller meant to replace.
        EXPECT_EQ(command->getPipelineStateUniqueIdentifier(), 0u);
    }
    command->setRenderPipelineState(pipeline.get());
    EXPECT_EQ(command->getPipelineStateUniqueIdentifier(), pipeline->uniqueIdentifier());
    // The stream is checked after a draw, because words of the pipeline and of the draw meet in it
    // and in the states.
    command->drawPrimitives(TLQPrimitiveTypeLine, 0, 2, 1, 0);

    const auto state = commands.memory.address(header.states, 1);
    const auto vertex = low(commands.memory.address(header.vertexStateLoads, 1));
    const auto fragment = low(commands.memory.address(header.fragmentStateLoads, 1));
    const auto& impl = pipeline->impl();
    const auto& token = impl.vertex.variant->executeIndirectToken(true, 0);
    // With its own pipeline the command points to a second group of states at byte 0x14 of the
    // record. The words after that are the pipeline's, with the address of this command's own
    // vertex program merged into the program word.
    EXPECT_EQ(words(buffer, header.streams, 9),
              (Words{0x500 | high(state), low(state), 0xD00 | high(state), low(state + 0x14),
                     0x4000000E, token.needs.raw(), vertex | 4 | token.program.raw(),
                     token.outputs.raw(), token.mode.raw()}));
    const auto& shading = impl.fragment.variant->executeIndirectWords;
    EXPECT_EQ(words(buffer, header.states, 3),
              (Words{0x800000, shading.needs.raw(), fragment | shading.program.raw()}));
    // The pipeline's raster words come with bits added on top. Bit 28 in the front and back words
    // is the one that drawing lines sets, as in the test above.
    EXPECT_EQ(words(buffer, header.states, 4, 0x14),
              (Words{0x1A4F004A, impl.raster.control.raw() | 1 << 28 | 1 << 26,
                     impl.raster.front.raw() | 1 << 28, impl.raster.back.raw() | 1 << 28}));
    EXPECT_EQ(words(buffer, header.states, 1, 0x34), Words{impl.primitives.control.raw()});

    // Behind the branch to the pipeline's program nothing is left of the old one.
    const auto program = impl.vertex.variant->loadState.executeIndirect->memory().gpuAddress();
    const auto* const branch = commands.memory.record(header.vertexStateLoads, 1);
    // The branch spells the low 32 bits of the program's address as two halfwords, lower one
    // first.
    const std::uint16_t expected[] = {0xC080, std::uint16_t(program), std::uint16_t(program >> 16),
                                      0x0088};
    EXPECT_EQ(std::memcmp(branch + header.vertexBranchOffset, expected, sizeof expected), 0);
}

/// Programs on the GPU know pipelines by an index that lies in an argument buffer.
TEST_F(IndirectRenderCommands, FindPipelinesByTheirIndex) {
    const auto library =
        TLQLibrary::describe(device, {{.name = "place", .type = TLQFunctionTypeVertex},
                                      {.name = "shade", .type = TLQFunctionTypeFragment}});
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->vertexFunction = library->newFunctionWithName("place");
    // Every call uses the one descriptor as it is at that moment, so the order of the changes to
    // it below decides what each pipeline has.
    const auto make = [&](std::uint64_t index) {
        shapes->resourceIndex = index;
        return device->newRenderPipelineStateWithDescriptor(shapes.get(), nullptr);
    };
    // Without support for indirect commands the requested index is ignored, and the pipeline has
    // none.
    EXPECT_EQ(make(7)->resourceIndex(), 0u);
    shapes->supportIndirectCommandBuffers = true;
    // Index 0 asks for any free one: both pipelines get an index that is not 0, and not the same.
    const auto withoutPixels = make(0), other = make(0);
    // From here on pipelines have a fragment function; the two made above stay without one.
    shapes->fragmentFunction = library->newFunctionWithName("shade");
    const auto named = make(300);
    // An index far beyond the table fails the whole pipeline and is not cut down to 32 bits, where
    // 2^40 would become 0 and mean a free choice.
    EXPECT_FALSE(make(1ull << 40));
    ASSERT_TRUE(withoutPixels && other && named);
    EXPECT_EQ(named->resourceIndex(), 300u);
    EXPECT_NE(withoutPixels->resourceIndex(), 0u);
    EXPECT_NE(withoutPixels->resourceIndex(), other->resourceIndex());

    // One default member is enough: a single word, number 0 at offset 0.
    const auto argument = platform::make<TLQStructType>(std::vector<TLQStructMember>(1));
    const auto layout = device->newIndirectArgumentBufferLayoutWithStructType(argument.get());
    const auto encoder = device->newArgumentEncoderWithLayout(layout.get());
    encoder->setArgumentBuffer(data.get(), 8);
    for (const auto& [pipeline, flags] : {std::pair(withoutPixels, 1), std::pair(named, 5)}) {
        encoder->setRenderPipelineState(pipeline.get(), 0);
        const auto address = layout->uniqueIdentifierForRenderPipelineAtIndex(0, data.get(), 8);
        EXPECT_EQ(address, pipeline->uniqueIdentifier());
        // The identifier is a GPU address. The arena turns it into a CPU pointer for a record of
        // 344 bytes, and gives null if it does not know that range.
        const auto* const record = platform::gpu::arena().cpu(address, 344);
        ASSERT_TRUE(record);
        // Byte 1 is the upper half of the first halfword, 0xC080, stored low byte first.
        EXPECT_EQ(record[1], 0xC0);  // a branch to the vertex program
        // The fragment program has its branch at 0x12, and without a fragment function nothing
        // stands there. The flags in byte 0xB0 tell the two apart as well: 1 without, 5 with.
        EXPECT_EQ(record[0x13], flags == 5 ? 0xC0 : 0);
        EXPECT_EQ(record[0xB0], flags);
    }
    encoder->setRenderPipelineState(nullptr, 0);
    // The encoder starts at byte 8, so the cleared word is the second one of the buffer.
    EXPECT_EQ(static_cast<const std::uint64_t*>(data->contents())[1], 0u);
}

TEST_F(IndirectRenderCommands, DrawPatches) {
    const auto buffer = make(describe(
        TLQIndirectCommandTypeDrawPatches | TLQIndirectCommandTypeDrawIndexedPatches, false));
    const auto command = buffer->indirectRenderCommandAtIndex(1);
    const auto& header = buffer->renderCommands()->header;
    const auto factors = data->gpuAddress() + 16;
    command->drawPatches(4, 7, 20, nullptr, 0, 2, 1,
                         {.buffer = data.get(), .offset = 16, .instanceStride = 8});
    // The words after the address are 20 patches, 2 instances, first patch 7 and base instance 1.
    // Then come the stride of 8 bytes in units of four, which is 2, and the room behind the
    // factors: 250 - 16 = 234, and 234 / 4 rounds down to 58. 0x3C00 is 1.0 as a half float, the
    // scale that is read back below.
    EXPECT_EQ(words(buffer, header.streams, 11, 48),
              (Words{0x40000080, 0x3C00, 0xB2F00C00 | high(factors), low(factors), 20, 2, 7, 1, 2,
                     58, nothing}));
    EXPECT_EQ(words(buffer, header.states, 4, 0x14),
              (Words{0, 0xFF7FFFFF, 0x07200000, 0x07200000}));
    EXPECT_EQ(command->getCommandType(), 4u);
    // Without a buffer of patch indices the getter gives this fixed address, not 0, so it cannot
    // serve as a test for null.
    EXPECT_EQ(command->drawPatchesArguments().patchIndexBufferAddress, 0x1EEEE1111u);
    EXPECT_EQ(command->drawPatchesArguments().numberOfPatchControlPoints, 4u);
    EXPECT_EQ(command->getTessellationFactorArguments().bufferAddress, factors);
    EXPECT_EQ(command->getTessellationFactorArguments().instanceStride, 8u);
    EXPECT_EQ(command->getTessellationFactorArguments().scale, 1.0f);
    command->drawIndexedPatches(4, 7, 20, data.get(), 4, data.get(), 8, 2, 1, {.scale = 0.25f});
    EXPECT_EQ(command->getCommandType(), 8u);
    // Two index buffers are passed; this is the one for control points, at offset 8, not the one
    // for patches at offset 4.
    EXPECT_EQ(command->drawIndexedPatchesArguments().controlPointIndexBufferAddress,
              data->gpuAddress() + 8);
    EXPECT_EQ(command->getTessellationFactorArguments().scale, 0.25f);
}

TEST_F(IndirectRenderCommands, DrawMeshes) {
    const auto buffer =
        make(describe(TLQIndirectCommandTypeDraw | TLQIndirectCommandTypeDrawMeshThreads, true));
    const auto command = buffer->indirectRenderCommandAtIndex(1);
    const auto& commands = *buffer->renderCommands();
    command->drawPrimitives(TLQPrimitiveTypePoint, 0, 3, 1, 0);
    // Follows a plain draw on purpose of the check below: the mesh draw has to empty the seven
    // words of the stream from byte 16 on.
    command->drawMeshThreads({64, 8, 1}, {7, 7, 7}, {32, 4, 0});
    // The sizes are threads, object threadgroup, mesh threadgroup and number of groups. The groups
    // are 64 / 32 = 2 and 8 / 4 = 2; the last dimension of 0 gives 0 groups instead of a division
    // by zero. The 7s do not appear: their three words hold 1.
    EXPECT_EQ(words(buffer, commands.header.meshSizes, 13),
              (Words{64, 8, 1, 1, 1, 1, 32, 4, 0, 2, 2, 0, 0x01000000}));
    EXPECT_EQ(words(buffer, commands.header.streams, 7, 16), Words(7, nothing));
    const auto size = commands.memory.address(commands.header.meshSizes, 1);
    // The arguments refer to the sizes by address, first to the threads and then, 12 bytes on, to
    // the triple behind them.
    EXPECT_EQ(words(buffer, commands.header.objectArguments, 3, 0x48),
              (Words{low(size), high(size), low(size + 12)}));

    command->setObjectThreadgroupMemoryLength(16, 0);
    command->setObjectThreadgroupMemoryLength(32, 2);
    // The words are running sums of the lengths 16, 0 and 32. Buffer n starts at word n and ends
    // at word n + 1, so the length of buffer 2 is 48 - 16 = 32, and setting one length moves all
    // later words.
    EXPECT_EQ(words(buffer, commands.header.objectThreadgroupOffsets, 5),
              (Words{0, 16, 16, 48, 48}));
    EXPECT_EQ(command->getObjectThreadgroupMemoryLengthAtIndex(2), 32u);
}

}  // namespace
}  // namespace Zarn
