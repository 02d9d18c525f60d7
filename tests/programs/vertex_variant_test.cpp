/*
 * Checks what a vertex or mesh program is turned into before drawing: argument words, tokens for
 * each raster mode, output sizes and selections, and the state load program with its twin for
 * indirect command buffers. A test describes a function, often with a callback that writes further
 * metadata into the image, and `make` compiles the variant that the test then reads. Expected
 * numbers are raw hardware words, so a change of encoding shows up bit by bit. Variants can also
 * be changed after they are made, through `runtimeState` and `updateWithRuntimeState`, and a clone
 * must then leave its original alone.
 */
#include "driver/programs/vertex_variant.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>

#include "tests/device/new_device.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

using platform::FunctionDescription;
using platform::ReplyImage;

class VertexVariant : public testing::Test {
protected:
    std::unique_ptr<VertexProgramVariant> make(FunctionDescription description,
                                               const VertexProgramVariant::Request& request = {}) {
        // A kernel cannot be asked for here: that type becomes a vertex function, which lets tests
        // leave the type out. Other types, such as mesh, pass unchanged.
        if (description.type == TLQFunctionTypeKernel) description.type = TLQFunctionTypeVertex;
        return VertexProgramVariant::make(*device->impl(), describedImage(std::move(description)),
                                          request);
    }

    const Ref<ZarnFenworDevice> device = newDevice();
};

ReplyImage::Table& vertexTable(ReplyImage& image) { return image.metadata("__GPU_LD_MD").table(1); }

TEST_F(VertexVariant, WritesDownWhatDrawsCopy) {
    const auto variant = make(
        {.name = "place",
         .buffers = {0, 31},
         .textures = {3},
         .values = {{.kind = 60, .value = 2},
                    {.kind = 60, .value = 17},
                    {.kind = 61},
                    {.kind = 119, .words = 2},
                    {.kind = 74}},
         .registers = 20,
         .more = [](ReplyImage& image) { vertexTable(image).set(3, 12u).set(4, 5u).set(5, 4u); }},
        {.passesPrimitiveIdentifier = true});
    ASSERT_TRUE(variant);
    EXPECT_EQ(print(variant->arguments.words), "textures 50 51 52; buffers 0; driver 5; ");
    // Five values take six words, because the one of kind 119 is two words long.
    EXPECT_EQ(print(variant->arguments.valueWords), "driver 183 0 166 8 9 0; ");

    // Fields 4 and 3 of the vertex table, packed as 5 << 16 | 12.
    EXPECT_EQ(variant->outputSize.raw(), 0x5000Cu);
    for (unsigned mode = 0; mode < 3; ++mode) {
        for (const bool rasterizes : {false, true}) {
            const auto& token = variant->token(rasterizes, mode);
            EXPECT_EQ(token.kind.raw(), 0x4000002Eu);
            EXPECT_EQ(token.needs.raw(), 0x1012u);
            EXPECT_EQ(token.outputs.raw(), 0x5010Cu);
            // The low bits hold the mode, and 48 is added when nothing is rasterized: mode 2
            // without rasterization gives 64 + 48 + 2 = 114.
            EXPECT_EQ(token.mode.raw(), 64 | (rasterizes ? 0 : 48) | mode);
        }
    }
    EXPECT_EQ(variant->dirtyGroups, slots({9, 11, 13, 14, 15}));
    // Group 15 is there even for a program that uses nothing; the other four come from what the
    // program above reads.
    EXPECT_EQ(make({})->dirtyGroups, slots({15}));
}

/// These programs need two granules where others do with one.
TEST_F(VertexVariant, KeepsItsRegistersWhenItIsLinked) {
    const auto variant = make({.registers = 4}, {.program = {.forIndirectCommandBuffers = true}});
    ASSERT_TRUE(variant && variant->loadState.executeIndirect);
    // The state goes back as it came, so the update has no reason to change the granules. Both the
    // ordinary program and the indirect one must still ask for two afterwards.
    variant->updateWithRuntimeState(variant->runtimeState(0));
    const auto& indirect = *variant->loadState.executeIndirect;
    const auto granules = [](const ESLStateLoadEncoderGen1& encoder, const std::uint8_t* program) {
        ESLStateLoadEncoderGen1::Header header;
        std::memcpy(&header, program + encoder.headerOffset(), sizeof header);
        return header.program.temporaries.get<ProgramTemporaries::Granules>();
    };
    const auto& encoder = variant->loadState.encoder;
    EXPECT_EQ(granules(encoder, encoder.program().data()), 2u);
    EXPECT_EQ(granules(indirect.encoder, indirect.memory().cpuAddress()), 2u);
}

TEST_F(VertexVariant, SelectsOutputs) {
    // A width of n selects the n lowest bits, except bits 18 to 20 and 24 to 27, which belong to
    // flags. Width 20 thus gives 0x3FFFF and not 0xFFFFF, and 24 adds bits 21 to 23 to make
    // 0xE3FFFF. At 32 nothing is selected.
    struct {
        std::uint32_t width;
        std::uint8_t flags;  ///< the last one stands with the outputs
        std::uint32_t selects;
    } const cases[] = {{4, 0x81, 0xC000F},  {20, 0, 0x3FFFF},    {24, 0, 0xE3FFFF},
                       {31, 0, 0x70E3FFFF}, {32, 0, 0},          {0, 0x3F, 0xF180000},
                       {0, 0x02, 0x180000}, {0, 0x14, 0x5000000}};
    for (const auto& [width, flags, selects] : cases) {
        const auto variant = make({.more = [&, width = width, flags = flags](ReplyImage& image) {
            auto& outputs = vertexTable(image);  // as compilers write it, without what is 0
            if (width) outputs.set(5, width);
            if (flags & 0x80) outputs.set(2, true);
            auto& architecture = image.metadata("__GPU_ARCH_LD_MD").table(0);
            // Flags 2 to 5 end up in bits 24 to 27 of the selection: 0x14 sets flags 2 and 4,
            // which gives 0x5000000.
            for (unsigned i = 0; i < 6; ++i) architecture.set(i, bool(flags >> i & 1));
        }});
        EXPECT_EQ(variant->outputSelects.raw(), selects) << width << ' ' << int(flags);
    }
}

TEST_F(VertexVariant, TellsHowManyNumbersItsOutputsHave) {
    const auto variant = make({.more = [](ReplyImage& image) {
        for (std::uint32_t i = 0; i < 6; ++i) {
            // Numbers from 0x100 on do not fit into a byte, so the words compared below show that
            // the low byte alone is kept.
            vertexTable(image).table(6).set(i, 0x100 + i);
            vertexTable(image).table(7).set(i, 0x10 + i);
        }
    }});
    GantrelTellanResource* resource = nullptr;
    std::set<GantrelTellanResource*> resident;
    variant->enumResources([&](GantrelTellanResource& each) { resident.insert(&each); });
    // The words lie in the generic heap, whose first chunk has them.
    const HeapBuffer neighbour(device->impl()->heaps->generic, 20);
    // A second allocation from the same heap gives access to the chunk. Its CPU address, moved by
    // the distance between the two GPU addresses, leads to the words of the variant.
    resource = neighbour.resource();
    EXPECT_TRUE(resident.contains(resource));

    const auto& pointer = variant->outputLayout;
    const auto address = streamAddress(pointer.pointer.raw(), pointer.addressLow);
    EXPECT_EQ(pointer.pointer.get<StatePointer::Words>(), 5u);
    std::uint32_t words[5];
    std::memcpy(words, neighbour.cpuAddress() + (address - neighbour.gpuAddress()), sizeof words);
    // Behind the first word, each word packs three numbers as bytes, the later ones first: fields
    // 5, 4 and 3 of table 6 make 0x50403, fields 2, 1 and 0 make 0x20100. Table 7 follows in the
    // same way.
    EXPECT_EQ((std::vector<std::uint32_t>(words, words + 5)),
              (std::vector<std::uint32_t>{0x100C0000, 0x50403, 0x20100, 0x151413, 0x121110}));
    constexpr auto example = PrimitiveStateAddress::of(0x1234567890, 20);
    // 20 bytes are 5 words and the address has 0x12 above its low 32 bits, so the pointer is 5 <<
    // 8 | 0x12.
    EXPECT_EQ(example.pointer.raw(), 0x512u);
    EXPECT_EQ(example.addressLow, 0x34567890u);
}

TEST_F(VertexVariant, NamesOutputsThatMoved) {
    const auto locations = [&](unsigned count, std::uint32_t value) {
        return make({.more =
                         [&](ReplyImage& image) {
                             // Locations are told if field 7 of this table is not 0. A 0 there, or
                             // a value in field 2 instead, leaves the result empty.
                             vertexTable(image).table(7).set(count, value);
                             const char* const names[] = {"0", "1", "2",     "3",    "4",
                                                          "5", "",  "color", "tint", "color"};
                             for (std::uint32_t i = 0; i < std::size(names); ++i) {
                                 vertexTable(image).append(9).set(2, 2 * i).set(4, names[i]);
                             }
                         }})
            ->outputLocations;
    };
    // The first six outputs are left out though they have names. "color" occurs at places 7 and 9,
    // and the later one wins with location 2 * 9 = 18.
    EXPECT_EQ(locations(7, 1), (VertexOutputLocations{{"color", 18}, {"tint", 16}}));
    EXPECT_TRUE(locations(7, 0).empty());
    EXPECT_TRUE(locations(2, 1).empty());
}

TEST_F(VertexVariant, PassesOnWhatMeshesMake) {
    const VertexProgramVariant::Request behindMesh{.isBehindMesh = true};
    const auto variant = make({.type = TLQFunctionTypeMesh,
                               .more =
                                   [](ReplyImage& image) {
                                       auto& mesh = image.metadata("__GPU_LD_MD").table(9);
                                       // Fields 4 and 5 give the size, 2 << 16 | 7. Field 15 is
                                       // the width for the selection, where 3 selects the low bits
                                       // 0x7.
                                       mesh.set(4, 7u).set(5, 2u).set(15, 3u).set(14, true);
                                       mesh.set(17, true).set(21, true);
                                       mesh.table(10).set(0, 4u);
                                   }},
                              behindMesh);
    ASSERT_TRUE(variant);
    EXPECT_EQ(variant->outputSize.raw(), 0x20007u);
    EXPECT_EQ(variant->outputSelects.raw(), 0x081C0007u);
    EXPECT_FALSE(make({.name = "alone"}, behindMesh)) << "an image with one program only";
}

TEST_F(VertexVariant, IndirectCommandBuffersStartAnotherProgram) {
    // One of the constants lies with the command, the other with the pass.
    const auto variant = make({.values = {{.kind = 60, .value = 3}, {.kind = 60, .value = 1}}},
                              {.program = {.forIndirectCommandBuffers = true}});
    const auto& indirect = variant->loadState.executeIndirect;
    ASSERT_TRUE(indirect);
    constexpr std::size_t behindTables = 34;
    EXPECT_EQ(at<std::uint64_t>(indirect->encoder, behindTables), 0x0C000001E020002Du);
    EXPECT_EQ(at<std::uint64_t>(indirect->encoder, behindTables + 8), 0x1C00000EF020022Du);
    EXPECT_EQ(at<std::uint8_t>(indirect->encoder, indirect->encoder.headerOffset()), 0x4D);
    for (unsigned mode = 0; mode < 3; ++mode) {
        for (const bool rasterizes : {false, true}) {
            const auto& token = variant->executeIndirectToken(rasterizes, mode);
            EXPECT_EQ(token.needs.raw(), 0x3002u);
            EXPECT_EQ(token.mode.raw(), (rasterizes ? 0 : 48) | mode);
        }
    }
}

TEST_F(VertexVariant, LinkedCodeRaisesItsNeeds) {
    // The code grows with the number of samplers. Without custom border colours, 5 linked ones
    // raise it from 1 to 2, and 21 raise it to 5. With them it starts at 6, stays there for six
    // linked samplers and reaches 7 with the seventh.
    struct {
        bool customBorderColors;
        std::uint64_t linkedSamplers;
        std::uint64_t code;
    } const cases[] = {{false, 0, 1}, {false, 0x1F, 2}, {false, 0x1FFFFF, 5},
                       {true, 0, 6},  {true, 0x3F, 6},  {true, 0x7F, 7}};
    for (const auto& [customBorderColors, linkedSamplers, code] : cases) {
        const auto original = make({.samplers = {1, 2}, .registers = 20},
                                   {.program = {.customBorderColors = customBorderColors,
                                                .forIndirectCommandBuffers = true}});
        // The update goes to a clone, so that the last check can show the original still needing
        // 20 registers.
        const auto variant = original->clone();
        auto state = variant->runtimeState(1);
        EXPECT_EQ(state.maxTemporaryRegisterCount, 20u);
        // As if linked code needed more than the 20 registers of the program itself. The larger
        // number has to reach the load state, and the samplers have to reach the tokens of all
        // three modes.
        state.maxTemporaryRegisterCount = 40;
        state.totalSpillBufferBytes = 100;
        state.globalBindingTableLayout.bindings.samplers = linkedSamplers;
        variant->updateWithRuntimeState(state);
        EXPECT_EQ(variant->loadState.needs().temporaries, 40u);
        EXPECT_EQ(variant->loadState.needs().spillBytes, 100u);
        for (unsigned mode = 0; mode < 3; ++mode) {
            EXPECT_EQ(variant->token(true, mode).needs.get<VertexStageNeeds::SamplerCode>(), code)
                << linkedSamplers;
        }
        EXPECT_EQ(original->loadState.needs().temporaries, 20u);
    }
}

TEST_F(VertexVariant, SaysWhatItHandsOn) {
    const auto varyings = [](auto&& describe) {
        const auto image = describedImage({.more = [&](ReplyImage& content) {
            describe(content.metadata("__GPU_LD_MD").table(4));
        }});
        CorvicDeserializedReply reply;
        EXPECT_TRUE(reply.deserialize(image->span()));
        return VertexProgramVaryings(reply);
    };
    const auto first = varyings([](auto& table) { table.set(3, "position"); });
    EXPECT_EQ(first.first + "," + first.second, "position,");
    const auto both = varyings([](auto& table) { table.set(3, "a").set(4, "b"); });
    EXPECT_EQ(both.first + "," + both.second, "a,b");
    // A second name does not count without a first one: both stay empty.
    const auto second = varyings([](auto& table) { table.set(4, "b"); });
    EXPECT_EQ(second.first + "," + second.second, ",");
}

}  // namespace
}  // namespace Zarn
