/*
 * Checks which words of the driver's tables the programs at the two ends of a tile ask for, and
 * the launch words made from them. A described function is turned into a reply image, deserialized
 * and handed to a variant's make, which yields null if it refuses. The variant's arguments are
 * then printed as a plan of word indices and compared as text. Launch words come from the finished
 * variant together with a program address and, for background objects, the pass.
 */
#include "driver/programs/tile_variants.h"

#include <gtest/gtest.h>

#include "driver/programs/fragment_variant.h"
#include "tests/device/new_device.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

using platform::FunctionDescription;
using FunctionValue = FunctionDescription::Value;
using platform::ReplyImage;

template <class Variant, class Key>
std::unique_ptr<Variant> newVariant(ZarnFenworDevice& device, const Key& key,
                                    FunctionDescription description) {
    // Stays in scope until make has returned, so the bytes behind the reply's span are still there
    // while the variant is built.
    const auto image = describedImage(std::move(description));
    CorvicDeserializedReply reply;
    EXPECT_TRUE(reply.deserialize(image->span()));
    return Variant::make(*device.impl(), reply, key);
}

/// Two targets of four units each.
BackgroundObjectProgramKey twoTargets() {
    BackgroundObjectProgramKey key;
    for (const auto target : {0, 1}) {
        key.drawBuffers.targets[target].set<CorvicDrawBuffer::Components>(4);
    }
    key.drawBuffers.common.set<DrawBuffersInCommon::Enabled>(0b11);
    return key;
}

TEST(BackgroundObjectVariant, GathersFromTheTablesOfThePass) {
    const auto device = newDevice();
    const auto variant = newVariant<BackgroundObjectProgramVariant>(
        *device, twoTargets(),
        {.textures = {2},
         .samplers = {0},
         .values = {{.kind = 0, .value = 3, .words = 4},
                    {.kind = 1},
                    {.kind = 2, .value = 1, .words = 6},
                    {.kind = 64, .words = 2},
                    {.kind = 11},  // nothing that a background object could ask for
                    {.kind = 124, .words = 10}}});
    ASSERT_TRUE(variant);
    // A texture takes three words, so texture 2 starts at word 6.
    EXPECT_EQ(print(variant->arguments.words), "textures 6 7 8; samplers 0; ");
    EXPECT_EQ(print(variant->arguments.valueWords),
              "driver 14 15 16 17 102 40 41 42 43 44 45 82 83 0 90 91 92 93 94 95 96 97 98 99; ");
}

TEST(BackgroundObjectVariant, WordsSayWhatItWrites) {
    const auto device = newDevice();
    auto general = BackgroundObjectProgramKey();
    general.state.set<BackgroundObjectWord::General>();
    general.drawBuffers.common.set<DrawBuffersInCommon::SpillsKnown>();
    // Clears the first target, and loads the second one.
    auto pass = twoTargets();
    // Both fields are masks of targets: 1 is the first and 2 the second.
    pass.state.set<BackgroundObjectWord::Clears>(1).set<BackgroundObjectWord::Loads>(2);

    struct {
        BackgroundObjectProgramKey key;
        PassControlMaskType type;
        std::uint64_t needs;
    } const cases[] = {
        {twoTargets(), PassControlMaskType::whole, 0xFull << 15 | 0x12},
        {twoTargets(), PassControlMaskType::besideImageBlock, 0xFull << 23 | 0x12},
        {twoTargets(), PassControlMaskType::none, 0x12},
        {general, PassControlMaskType::whole, 0x1FFFFull << 15 | 0x12},
        {general, PassControlMaskType::besideImageBlock, 0x1FFull << 23 | 0x12},
    };
    for (const auto& [key, type, needs] : cases) {
        const auto variant = newVariant<BackgroundObjectProgramVariant>(
            *device, key,
            {.textures = {0}, .values = {{.kind = 121, .words = 32}}, .writesColor = true});
        ASSERT_TRUE(variant);
        const auto words = variant->words(0x12345678, type, pass);
        EXPECT_EQ(words.needs.raw(), needs);
        // The address is cut to a multiple of 64 and 4 goes into the freed bits: 0x12345678
        // becomes 0x12345640, then 0x12345644.
        EXPECT_EQ(words.program.raw(), 0x12345644u);
    }
}

TEST(EndOfTileVariant, GathersFromTheTableOfThePass) {
    const auto device = newDevice();
    struct {
        FunctionValue value;
        const char* plan;
    } const cases[] = {
        {{.kind = 2, .value = 1, .words = 6}, "driver 480 481 482 483 484 485; "},
        {{.kind = 3, .value = 15, .words = 6}, "driver 468 469 470 471 472 473; "},
        {{.kind = 63}, "driver 278; "},
        {{.kind = 99, .words = 2}, "driver 38 39; "},
        {{.kind = 100, .value = 2, .words = 2}, "driver 74 75; "},
        {{.kind = 127, .words = 16}, "driver 70 72 74 76 78 80 82 84 86 88 90 92 94 96 98 100; "},
        {{.kind = 139}, "driver 0; "},
    };
    for (const auto& [value, plan] : cases) {
        const auto variant = newVariant<EndOfTileProgramVariant>(*device, EndOfTileProgramKey(),
                                                                 {.values = {value}});
        ASSERT_TRUE(variant);
        EXPECT_EQ(print(variant->arguments.valueWords), plan);
        // What the program reads does not matter here: 2 is expected for each of these values.
        EXPECT_EQ(variant->words(0x1000).needs.raw(), 2u);
        EXPECT_EQ(variant->words(0x1000).program.raw(), 0x1004u);
    }
}

TEST(EndOfTileVariant, InSoftwareHasLateStoresOfItsOwn) {
    const auto device = newDevice();
    const auto variant = TileProgramVariant::make(
        *device->impl(), describedImage({.values = {{.kind = 63}, {.kind = 5, .value = 15}}}),
        {.isEndOfTile = true});
    ASSERT_TRUE(variant);
    // Kind 63 becomes word 279, where the hardware variant above has 278.
    EXPECT_EQ(print(variant->arguments.valueWords), "driver 279 129; ");
}

TEST(EndOfTileVariant, RefusesWhatNoTableHas) {
    const auto device = newDevice();
    const auto refuses = [&](FunctionDescription description) {
        // The null pointer that make returns is the refusal; newVariant itself still expects the
        // reply to deserialize.
        return !newVariant<EndOfTileProgramVariant>(*device, EndOfTileProgramKey(),
                                                    std::move(description));
    };
    // Kind 3 is accepted with value 15 above, so it is the index 65536 that is refused here.
    // Textures and buffers are refused even at index 0, though a background object may have a
    // texture.
    EXPECT_TRUE(refuses({.values = {{.kind = 3, .value = 1 << 16, .words = 6}}}));
    EXPECT_TRUE(refuses({.textures = {0}}));
    EXPECT_TRUE(refuses({.buffers = {0}}));
}

}  // namespace
}  // namespace Zarn
