/*
 * Checks what a fragment or tile program variant derives from a described function. Tests write a
 * description, edit raw metadata tables of the reply image through its callback, build a variant
 * on a new device, and compare packed words, flags and counts with literal numbers. The fixture
 * sets the fragment type for its descriptions, while the tile test builds its image and variant
 * itself. Several tests run a table of cases in which neighbouring rows differ in the inputs that
 * matter, so a changed rule shows up as one failing row.
 */
#include "driver/programs/fragment_variant.h"

#include <gtest/gtest.h>

#include "tests/device/new_device.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

using platform::FunctionDescription;
using platform::ReplyImage;

// GoogleTest constructs the fixture anew for each test, so the device and whatever is allocated on
// it are not shared between tests.
class FragmentVariant : public testing::Test {
protected:
    // Overwrites any type the description carries. A null result means that the variant could not
    // be made, which RefusesInputsThatNoVertexProgramHas relies on.
    std::unique_ptr<FragmentProgramVariant> make(
        FunctionDescription description, const FragmentProgramVariant::Request& request = {}) {
        description.type = TLQFunctionTypeFragment;
        return FragmentProgramVariant::make(*device->impl(), describedImage(std::move(description)),
                                            request);
    }

    const Ref<ZarnFenworDevice> device = newDevice();
};

// These return references into the image, so edits can be chained and land in what is built from
// it later. In the fragment table, append(2) adds one input, whose field 0 is its kind and field 1
// its varying.
ReplyImage::Table& fragment(ReplyImage& image) { return image.metadata("__GPU_METADATA").table(2); }
ReplyImage::Table& second(ReplyImage& image) { return image.metadata("__GPU_METADATA_2").table(0); }
ReplyImage::Table& link(ReplyImage& image) { return image.metadata("__GPU_LD_MD").table(5); }

/// One target of four units, and what the pass has in common.
_CorvicDrawBufferState oneTarget(std::uint32_t samplesLog2 = 0) {
    _CorvicDrawBufferState state;
    state.targets[0].set<CorvicDrawBuffer::Components>(4);
    // The second sample count stays at log2 of 1, whatever the caller asks for. That keeps the two
    // counts apart: oneTarget(2) is expected as {4, 2}, from 1 << 2 and 1 << 1.
    state.common.set<DrawBuffersInCommon::Enabled>(1)
        .set<DrawBuffersInCommon::SampleCountLog2>(samplesLog2)
        .set<DrawBuffersInCommon::ColorSampleCountLog2>(1);
    return state;
}

// Covers a whole variant at once: arguments, state words, header bits and what it contributes to
// the pass. The tests further down vary single inputs, so a failure here together with one of
// those points to the rule that changed.
TEST_F(FragmentVariant, WritesDownWhatDrawsCopy) {
    const auto variant =
        make({.name = "shade",
              .buffers = {0, 31},
              .textures = {3},
              .values = {{.kind = 27, .words = 4},
                         {.kind = 43, .value = 5},
                         {.kind = 54},
                         {.kind = 75, .words = 8}},
              .registers = 20,
              .writesColor = true,
              .more =
                  [](ReplyImage& image) {
                      image.metadata("__GPU_METADATA").table(0).set(32, std::uint8_t(0x17));
                      fragment(image).set(0, 3u).set(9, true);
                      // Two inputs, of kinds 0 and 7. The second one is why
                      // readsPrimitiveIdentifier is expected at the end.
                      fragment(image).append(2).set(0, std::uint8_t(0));
                      fragment(image).append(2).set(0, std::uint8_t(7));
                      // The second part has 30 registers, more than the 20 of the first, and these
                      // are what the two header words at offsets 10 and 12 are checked for.
                      second(image).set(0, 30u).append(2).set(0, std::uint8_t(5));
                  }},
             {.drawBuffers = oneTarget(2)});
    ASSERT_TRUE(variant);
    EXPECT_EQ(print(variant->arguments.words), "textures 50 51 52; buffers 0; driver 6; ");
    // The four values fill 4 + 1 + 1 + 8 = 14 words in the order of their description: 219 to 222
    // for kind 27, 189 for kind 43, 0 for kind 54 and 168 to 175 for kind 75.
    EXPECT_EQ(print(variant->arguments.valueWords),
              "driver 219 220 221 222 189 0 168 169 170 171 172 173 174 175; ");

    const auto& words = variant->stateWords;
    EXPECT_EQ(words.kinds.raw(), 0x800000u);
    EXPECT_EQ(words.needs.raw(), 2u << 24 | 1 << 16 | 0x1012);
    EXPECT_EQ(words.code.raw(), 7u);
    EXPECT_EQ(variant->dirtyGroups, slots({39, 41, 43}));

    // Both flags of fragment programs, and the registers of the second part in two words.
    const auto& encoder = variant->loadState.encoder;
    // The mask keeps the low ten bits. In 0x30D the flags are bits 8 and 9, above a low byte of
    // 0x0D.
    EXPECT_EQ(at<std::uint16_t>(encoder, encoder.headerOffset() + 4) & 0x3FF, 0x30D);
    EXPECT_EQ(at<std::uint16_t>(encoder, encoder.headerOffset() + 10), 0x058D);
    EXPECT_EQ(at<std::uint16_t>(encoder, encoder.headerOffset() + 12), 0x0101);

    EXPECT_EQ(variant->sampleCounts, (std::array<std::uint32_t, 2>{4, 2}));
    EXPECT_EQ(variant->pass.flush.raw(), 0x1FFFFu);
    EXPECT_EQ(variant->pass.control.raw(), 1u << 22);
    // One bit per component: the single target has four of them, which gives bits 0 to 3.
    EXPECT_EQ(variant->targetsWritten, 0xFu);
    EXPECT_TRUE(variant->readsPrimitiveIdentifier);
}

// A variant made for indirect command buffers carries a second load state and a second set of
// state words, which are checked here in place of the ordinary ones.
TEST_F(FragmentVariant, IndirectCommandBuffersStartAnotherProgram) {
    const auto variant = make(
        {.values = {{.kind = 24}},
         .more =
             [](ReplyImage& image) {
                 image.metadata("__GPU_METADATA").table(0).set(1, 40u).set(32, std::uint8_t(0x17));
                 fragment(image).set(0, 3u).set(9, true);
                 fragment(image).append(2).set(0, std::uint8_t(0));
             }},
        {.program = {.forIndirectCommandBuffers = true}});
    const auto& indirect = variant->loadState.executeIndirect;
    // Ends the test when there is no second load state, because the checks below dereference it.
    ASSERT_TRUE(indirect);
    EXPECT_EQ(variant->executeIndirectWords.needs.raw(), 1u << 16 | 0x3004);
    EXPECT_EQ(variant->executeIndirectWords.code.raw(), 7u);
    // Commands say how much local memory there is.
    EXPECT_EQ(at<std::uint16_t>(indirect->encoder, indirect->encoder.headerOffset()) & 0x3FF,
              0x30D);
}

// The top bits of the control word and header bit 9 go together: in the two rows where control has
// bit 29 set (1u << 29 and 3u << 29) the header flags are 0, in the other three they are 2. Mode 2
// is the one row with depth qualifier 1 instead of 3.
TEST_F(FragmentVariant, PassesDependOnModeAndTargets) {
    struct {
        std::uint8_t mode;
        bool readsTargets;
        std::uint64_t read;
        std::uint32_t control;
        std::uint8_t depthQualifier;
        std::uint16_t headerFlags;  ///< the second one only without a second pass
    } const cases[] = {{0, true, 0, 0, 3, 2},
                       {0, false, 2, 1u << 29, 3, 0},
                       {1, false, 0, 2u << 29 | 1 << 26, 3, 2},
                       {2, true, 0, 3u << 29 | 1 << 26, 1, 0},
                       {3, true, 2, 0, 3, 2}};
    for (const auto& each : cases) {
        // Captures the current row by reference, which holds because the image is built inside the
        // call to make, within the same round of the loop.
        const auto describe = [&](ReplyImage& image) {
            fragment(image).set(1, each.mode).set(9, true);
            link(image).set(11, each.readsTargets);
            image.metadata("__GPU_LD_MD").table(2).set(1, each.read).set(4, std::uint8_t(1));
        };
        const auto variant =
            make({.writesColor = true, .more = describe}, {.drawBuffers = oneTarget(1)});
        // The cast prints the mode as a number; a std::uint8_t would go to the stream as a
        // character.
        EXPECT_EQ(variant->pass.control.raw(), each.control) << int(each.mode);
        EXPECT_EQ(variant->depthQualifier, each.depthQualifier);
        const auto& encoder = variant->loadState.encoder;
        // The shift binds tighter than the mask, so this takes bits 8 and 9 as a number from 0 to
        // 3. A 2 means bit 9 without bit 8.
        EXPECT_EQ(at<std::uint16_t>(encoder, encoder.headerOffset() + 4) >> 8 & 3,
                  each.headerFlags);
    }
}

// Two kinds of openness are kept apart. An open format or open blending makes the variant
// stateless, and then it contributes nothing to the pass; an open partition offset just sets a
// flag of its own and leaves the rest in place.
TEST_F(FragmentVariant, OpenTargetsAreLeftToPipelines) {
    auto openFormat = oneTarget(), openOffset = oneTarget(), knownOffset = oneTarget();
    openFormat.targets[3].set<CorvicDrawBuffer::SourceFormat>(23);  // though it is not enabled
    // 0xFF marks the offset as open, and 0xFE, one less, is an ordinary offset. Target 7 is not
    // enabled by oneTarget either, so the offsets of all eight places matter.
    openOffset.targets[7].set<CorvicDrawBuffer::PartitionOffset>(0xFF);
    knownOffset.targets[7].set<CorvicDrawBuffer::PartitionOffset>(0xFE);
    struct {
        _CorvicDrawBufferState state;
        bool leavesBlendingOpen, statelessPSO, openRtPartitionOffsets;
    } const cases[] = {{openFormat, false, true, false},
                       {oneTarget(), true, true, false},
                       {openOffset, false, false, true},
                       {knownOffset, false, false, false}};
    for (const auto& each : cases) {
        // Mode 1 gives a control word other than 0 when the targets are known, as the second pass
        // test shows, so zeros here come from the open state and not from a function that needs
        // nothing.
        const auto variant =
            make({.writesColor = true,
                  .more = [](ReplyImage& image) { fragment(image).set(1, std::uint8_t(1)); }},
                 {.drawBuffers = each.state, .leavesBlendingOpen = each.leavesBlendingOpen});
        EXPECT_EQ(variant->statelessPSO, each.statelessPSO);
        EXPECT_EQ(variant->openRtPartitionOffsets, each.openRtPartitionOffsets);
        // One comparison for both directions: all three must be 0 for a stateless variant, and at
        // least one must differ from 0 otherwise.
        EXPECT_EQ(variant->pass.control.raw() == 0 && variant->pass.flush.raw() == 0 &&
                      variant->targetsWritten == 0,
                  each.statelessPSO);
    }
}

// Bit 16 is there in all rows. Kind 6 adds bit 21, kind 8 adds bit 22 plus its varying (varying 1
// gives bit 23), and kind 7 adds no bit but makes the variant read the primitive identifier.
TEST_F(FragmentVariant, SelectsOutputsOfTheVertexProgram) {
    struct {
        std::uint8_t kind;
        std::uint32_t varying, selects;
    } const cases[] = {{0, 0, 0x10000},
                       {6, 0, 0x10000 | 1 << 21},
                       {8, 0, 0x10000 | 1 << 22},
                       {8, 1, 0x10000 | 1 << 23},
                       {7, 0, 0x10000}};
    for (const auto& [kind, varying, selects] : cases) {
        // The init-captures copy the structured bindings, which C++17 does not let a lambda
        // capture by name alone.
        const auto variant = make({.more = [&, kind = kind, varying = varying](ReplyImage& image) {
            fragment(image).append(2).set(0, kind).set(1, varying);
        }});
        EXPECT_EQ(variant->outputSelects.raw(), selects);
        EXPECT_EQ(variant->readsPrimitiveIdentifier, kind == 7);
    }
    // With these fields in the link table, bit 16 goes away and bit 21 stands alone. The joined
    // string "in," also shows that the second name is empty.
    const auto variant = make(
        {.more = [](ReplyImage& image) { link(image).set(0, "in").set(4, true).set(9, true); }});
    EXPECT_EQ(variant->outputSelects.raw(), 1u << 21);
    EXPECT_EQ(variant->varyings.first + "," + variant->varyings.second, "in,");
    EXPECT_TRUE(variant->varyings.flag);
}

// The second part, with 12 registers and output value 4, counts when the function spills. Then the
// smaller register count wins, 12 of 20 and 12 but 8 of 8 and 12, and 3 and 4 combine to 7.
// Without spill bytes the first part's 20 and 3 stay as they are.
TEST_F(FragmentVariant, SecondPartCountsForSpilling) {
    struct {
        std::uint32_t registers, spillBytes, counted, outputValue;
    } const cases[] = {{20, 16, 12, 7}, {8, 16, 8, 7}, {20, 0, 20, 3}};
    for (const auto& [registers, spillBytes, counted, outputValue] : cases) {
        const auto variant =
            make({.registers = registers, .spillBytes = spillBytes, .more = [](ReplyImage& image) {
                      fragment(image).set(0, 3u);
                      second(image).set(0, 12u).set(1, 4u);
                  }});
        EXPECT_EQ(variant->registers, counted);
        EXPECT_EQ(variant->outputValue, outputValue);
    }
}

// An input of kind 1 makes the whole variant fail with null, instead of being left out.
TEST_F(FragmentVariant, RefusesInputsThatNoVertexProgramHas) {
    const auto describe = [](ReplyImage& image) {
        fragment(image).append(2).set(0, std::uint8_t(1));
    };
    EXPECT_FALSE(make({.more = describe}));
}

// A clone needs a varying table and code at addresses of its own, since the original may be
// destroyed first.
TEST_F(FragmentVariant, CloneHasATableOfItsOwn) {
    auto variant = make({.more =
                             [](ReplyImage& image) {
                                 fragment(image).append(2).set(0, std::uint8_t(5)).set(3, 9u);
                             }},
                        {.program = {.forIndirectCommandBuffers = true}});
    const auto clone = variant->clone();
    EXPECT_NE(clone->varyingTable->address(0), variant->varyingTable->address(0));
    EXPECT_NE(clone->code.text.gpuAddress(), variant->code.text.gpuAddress());
    // Destroying the original before the clone is read would expose a table that the two share.
    variant.reset();
    EXPECT_EQ(clone->varyingTable->counts[0], 1u);
    bool isResident = false;
    clone->enumResources([&](GantrelTellanResource& resource) {
        // The callback runs once per resource, so the result is gathered with an or; a later
        // resource must not clear an earlier match.
        isResident |= &resource == clone->varyingTable->memory().resource();
    });
    EXPECT_TRUE(isResident);
}

// ---- Tile functions

TEST(TileVariant, ThreadsFillARectangleWithEvenSides) {
    const auto device = newDevice();
    // The declared count comes from the function when it has the table, else from the pipeline.
    // The result is near a square: 1000 gives 32 × 30 = 960 although 26 × 38 = 988 would hold
    // more, 500 gives 22 × 22 = 484, and 3 gives 0 because no side of 2 fits twice. With a
    // declared 0 the registers decide: 1024 threads at 52, but 896 at 53.
    struct {
        std::uint32_t registers, fromPipeline;
        std::int32_t fromFunction;  ///< -1: it says nothing
        std::uint32_t declared, most;
    } const cases[] = {
        {8, 100, -1, 100, 100},   {8, 1024, -1, 1024, 1024}, {8, 2048, -1, 2048, 1024},
        {8, 1000, -1, 1000, 960}, {8, 500, -1, 500, 484},    {8, 3, -1, 3, 0},
        {8, 4, -1, 4, 4},         {8, 64, 256, 256, 256},    {52, 64, 0, 0, 1024},
        {53, 64, 0, 0, 896},      {60, 0, -1, 0, 832},       {128, 0, -1, 0, 384},
    };
    for (const auto& each : cases) {
        const auto image =
            describedImage({.values = {{.kind = 43, .value = 2}, {.kind = 54}, {.kind = 24}},
                            .registers = each.registers,
                            .more = [&](ReplyImage& content) {
                                // Leaving here keeps the table out of the image. That differs from
                                // a function that has the table but names no count, the rows with
                                // 0: there the pipeline's 64 is ignored and the declared count is
                                // 0.
                                if (each.fromFunction < 0) return;
                                auto& tile = content.metadata("__GPU_ARCH_LD_MD").table(2);
                                tile.set(4, true).set(2, 8u);
                                if (each.fromFunction > 0)
                                    tile.set(3, std::uint32_t(each.fromFunction));
                            }});
        const auto variant = TileProgramVariant::make(
            *device->impl(), image, {.maxTotalThreadsPerThreadgroup = each.fromPipeline});
        ASSERT_TRUE(variant);
        EXPECT_EQ(variant->declaredThreads, each.declared);
        EXPECT_EQ(variant->maximumThreads, each.most);
        EXPECT_EQ(variant->telemetry, each.fromFunction >= 0);
        EXPECT_EQ(variant->imageBlockSampleLength, each.fromFunction >= 0 ? 8u : 0u);
        // The arguments do not depend on the row, so neither register count nor thread count may
        // move them.
        EXPECT_EQ(print(variant->arguments.valueWords), "driver 170 464 0; ");
    }
}

}  // namespace
}  // namespace Zarn
