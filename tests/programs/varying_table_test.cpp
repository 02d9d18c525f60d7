/*
 * Checks the table that tells a fragment program where its inputs come from. The fixture fills a
 * reply image with named outputs and a list that leads from varyings to outputs. Tests append
 * inputs to it, and `make` builds the image, deserializes it, reads the program and makes the
 * table from that. `block` then copies the words of one mode out of GPU memory so that they can be
 * compared bit by bit. Inputs must be in the image before `make` is called, since a finished table
 * does not follow later changes to it.
 */
#include "driver/programs/varying_table.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "driver/programs/compiled_program.h"
#include "platform/tellan/reply_image.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using platform::ReplyImage;
using Words = std::vector<std::uint32_t>;

class VaryingTable : public testing::Test {
protected:
    VaryingTable() {
        image.symbol("corvic.main", 0);
        image.metadata("__GPU_METADATA").table(0).set(0, 4u);
        image.metadata("__GPU_LD_MD").table(0).set(6, 0u);
        auto& link = image.metadata("__GPU_LD_MD").table(5);
        // Varying v takes the output whose number is in place v, counted from behind the six
        // entries appended below. Varying 0 is therefore "edge", varying 1 is "color" and varying
        // 3 is "tint".
        link.set(2, Words{3, 0, 1, 2});
        for (int i = 0; i < 6; ++i) link.append(3).set(2, 99u);  // no varying names these
        output(4, 0, "color");
        output(8, 0, "");
        output(12, 1, "tint");
        output(40, 2, "edge").set(0, true);
    }

    ReplyImage::Table& output(std::uint32_t location, std::uint8_t interpolation,
                              const char* name) {
        auto& table = image.metadata("__GPU_LD_MD").table(5).append(3);
        return table.set(2, location).set(3, interpolation).set(4, name);
    }
    /// `inMain`: of the program itself, else of its second part.
    void input(std::uint8_t kind, std::uint32_t varying, std::uint32_t components,
               std::uint32_t destination, bool inMain = true, std::uint32_t slotOffset = 0) {
        auto& fragment = inMain ? image.metadata("__GPU_METADATA").table(2)
                                : image.metadata("__GPU_METADATA_2").table(0);
        fragment.append(2)
            .set(0, kind)
            .set(1, varying)
            .set(2, components)
            .set(3, destination)
            .set(4, slotOffset);
    }
    std::unique_ptr<ProgramVaryingTable> make(
        ProgramVaryingTable::Outputs outputs = ProgramVaryingTable::Outputs::ofFunction) {
        // The bytes, the reply and the program end with this call while the table lives on, so the
        // table must not lean on them afterwards.
        const auto data = image.build();
        CorvicDeserializedReply reply;
        EXPECT_TRUE(reply.deserialize(data->span()));
        const ProgramStage stage{
            ProgramType::fragment, ArgumentTables::userFragmentLayout, fragmentArguments, {}};
        const auto program = CompiledProgram::read(reply, stage, {});
        return program ? ProgramVaryingTable::make(device->impl()->heaps->code, *program, outputs)
                       : nullptr;
    }
    static Words block(const ProgramVaryingTable& table, unsigned mode) {
        const auto& memory = table.memory();
        // There is one header word, and a second one if the second count is not zero: counts of 1
        // and 10 make 1 + 10 + 2 = 13 words.
        Words words(table.counts[0] + table.counts[1] + (table.counts[1] ? 2 : 1));
        std::memcpy(words.data(), memory.cpuAddress() + (table.address(mode) - memory.gpuAddress()),
                    4 * words.size());
        return words;
    }

    ReplyImage image;
    const Ref<ZarnFenworDevice> device = newDevice();
};

TEST_F(VaryingTable, SaysWhereEveryInputComesFrom) {
    input(0, 0, 0, 1);
    input(5, 0, 0, 2);
    input(6, 0, 0, 3);
    input(7, 0, 0, 4);
    input(8, 1, 0, 6);
    input(8, 0, 0, 5);
    input(2, 0, 0, 99);  // takes nothing
    input(1, 1, 4, 7);
    input(9, 2, 2, 8);
    input(10, 3, 3, 9, true, 1);
    input(1, 0, 1, 10);
    input(1, 1, 2, 11, false);
    const auto table = make();
    ASSERT_TRUE(table);
    EXPECT_EQ(table->counts, (std::array<std::uint32_t, 2>{1, 10}));
    // What each mode adds to the words for destinations 4 and 9. The other words are the same in
    // all three modes.
    constexpr std::uint32_t flat[] = {0x00, 0x18, 0x08};
    for (unsigned mode = 0; mode < 3; ++mode) {
        EXPECT_EQ(block(*table, mode), (Words{2 << 8 | 5, 0xB031D, 19 << 8 | 16, 0x1000C, 0x2004D,
                                              0x3012C, 0x40060 + flat[mode], 0x604AD, 0x502BD,
                                              0x7081F, 0x80A15, 0x90D02 + flat[mode], 0xA1A0C}));
    }

    const auto copy = table->clone();
    EXPECT_NE(copy->address(0), table->address(0));
    copy->patch({{"color", 30}, {"tint", 3}, {"", 50}});
    for (unsigned mode = 0; mode < 3; ++mode) {
        const auto before = block(*table, mode), after = block(*copy, mode);
        auto expected = before;
        // Bits 8 to 15 follow half the location. "color" moves from 4 to 30, so they rise by 13:
        // from 0x03 to 0x10 here, from 0x08 to 0x15 in the next. "tint" moves from 12 to 3, where
        // 6 becomes 1, so 0x0D falls to 0x08.
        expected[1] = 0xB101D;
        expected[9] = 0x7151F;
        expected[11] = 0x90802 + flat[mode];
        EXPECT_EQ(after, expected);
    }
}

TEST_F(VaryingTable, FixedSlotsNeedNoOutputs) {
    input(1, 9, 4, 3);
    input(8, 0, 2, 4);
    const auto table = make(ProgramVaryingTable::Outputs::inFixedSlots);
    // Varying 9 lies beyond the list of four and still gets its word. Two words in all mean counts
    // of 1 and 0, so the input of kind 8 has no entry here.
    EXPECT_EQ(block(*table, 2), (Words{4 << 8 | 14, 0x30A1F}));
}

TEST_F(VaryingTable, NoInputsTakeNoMemory) {
    input(3, 0, 1, 1);
    const auto table = make()->clone();
    EXPECT_EQ(table->address(2), 0u);
    EXPECT_FALSE(table->memory());
}

TEST_F(VaryingTable, RefusesInputsWithoutOutputs) {
    const auto good = image;
    for (const std::uint32_t varying : {4u, ~0u}) {
        image = good;
        input(1, varying, 1, 1);
        EXPECT_FALSE(make()) << varying;
    }
    image = good;
    // Varying 0 now leads one past the four outputs. Varying 1 leads to 0xFFFFFFFF, which would
    // wrap around to 5 in 32 bits once the six entries in front are added, and entry 5 exists.
    image.metadata("__GPU_LD_MD").table(5).set(2, Words{4, 0xFFFFFFFF});
    for (const std::uint32_t varying : {0u, 1u}) {
        input(1, varying, 1, 1);
        EXPECT_FALSE(make()) << varying;
    }
    image = good;
    // A table takes 127 such inputs; one more and there is none.
    for (int i = 0; i < 127; ++i) input(0, 0, 1, 1);
    EXPECT_TRUE(make());
    input(0, 0, 1, 1);
    EXPECT_FALSE(make());
}

}  // namespace
}  // namespace Zarn
