/*
 * Checks how the units that a fragment program reads and writes become a mask of rasterizer bits,
 * and when a second pass is needed. The first test calls the packing directly with a bit limit.
 * The fixture reaches it through program metadata, rebuilding a reply image at each query so that
 * a test can edit the tables in between. The last two tests follow the result into the control and
 * flush words and into the bits of programs that begin a tile.
 */
#include "driver/programs/shader_pass_information.h"

#include <gtest/gtest.h>

#include <vector>

#include "driver/compiler/compiler_reply.h"
#include "driver/programs/program_metadata.h"
#include "platform/tellan/reply_image.h"

namespace Zarn {
namespace {

using platform::ReplyImage;

/// Targets of so many units; those of 0 are not there.
_CorvicDrawBufferState targets(const std::vector<std::uint32_t>& units) {
    _CorvicDrawBufferState state;
    // A target of 0 units leaves its bit clear, so {2, 0, 1} enables 0b101 and the gap keeps its
    // index.
    std::uint32_t enabled = 0;
    for (unsigned i = 0; i < units.size(); ++i) {
        state.targets[i].set<CorvicDrawBuffer::Components>(units[i]);
        enabled |= (units[i] != 0) << i;
    }
    state.common.set<DrawBuffersInCommon::Enabled>(enabled);
    return state;
}

TEST(ShaderPassInformation, PutsUnitsTogetherUntilTheyFit) {
    // Units are numbered four to a target, and the last one takes the bits left over. With {2, 0,
    // 1}, 0x132 names unit 1 of the first target and unit 0 of the third; 0x30 falls on the absent
    // second one. Hence bits 1 to 16, 0x1FFFE.
    struct {
        std::vector<std::uint32_t> units;
        std::uint32_t limit;
        std::uint64_t read, written;
        std::uint32_t mask;
        // Set when a written bit is also read, or when it stands for several units of which just
        // some are written. Of five targets of four, writing 0x2 leaves out unit 2, which shares
        // bit 1.
        bool needsSecondPass;
    } const cases[] = {
        {{}, 17, ~0ull, ~0ull, 0, false},
        {{4, 4, 4, 4}, 17, 0, 0xFFFF, 0x1FFFF, false},
        {{4, 4, 4, 4}, 17, 0, 0x7F21, 0x7F21, false},
        {{4, 4, 4, 4}, 17, 0x20, 0x20, 0x20, true},
        {{2, 0, 1}, 17, 0, 0x132, 0x1FFFE, false},  // the targets' bits lie side by side
        // 20 units: the two in the middle share a bit.
        {{4, 4, 4, 4, 4}, 17, 0, 0x66666, 0x2492, false},
        {{4, 4, 4, 4, 4}, 17, 0, 0x00002, 0x2, true},
        {{4, 4, 4, 4, 4}, 17, 0x4, 0x2, 0x2, true},
        // 9 bits: then also those of three, and of two.
        {{4, 3, 3}, 9, 0, 0x076, 0x3A, false},
        {{3, 3, 4, 1}, 9, 0, 0x1601, 0x1A1, false},
        {{4, 4, 3, 2}, 9, 0, 0x377F, 0x1F7, false},
        {{4, 4, 3, 2}, 9, 0, 0x2000, 0x1E0, true},
        {{4, 4, 4, 4, 4}, 9, 0, 0x0F00F, 0x9, false},
        {{4, 4, 4, 4, 4}, 9, 0, 0x80000, 0x1F0, true},
        {{1, 2, 3, 4, 4, 4, 4, 4}, 9, 0, 0xFFFFF731, 0x1FF, false},
    };
    for (const auto& each : cases) {
        const auto info =
            zarnsGetShaderPassInfo(each.limit, targets(each.units), each.read, each.written);
        const auto number = &each - cases;
        EXPECT_EQ(info.mask, each.mask) << number;
        EXPECT_EQ(info.needsSecondPass, each.needsSecondPass) << number;
    }
}

class ProgramPasses : public testing::Test {
protected:
    ProgramPasses() {
        image.symbol("corvic.main", 0);
        image.metadata("__GPU_METADATA").table(0).set(0, 4u);
        image.metadata("__GPU_LD_MD").table(2).set(1, std::uint64_t(1)).set(2, std::uint64_t(0xF0));
    }
    ShaderPassInfo info(const _CorvicDrawBufferState& state, std::uint32_t reservedBits = 0) {
        const auto data = image.build();
        CorvicDeserializedReply reply;
        // EXPECT, since ASSERT returns without a value and would not compile in a function that
        // returns one.
        EXPECT_TRUE(reply.deserialize(data->span()));
        return getShaderPassInfo(ProgramTables(reply), state, reservedBits);
    }
    ReplyImage::Table& fragment() { return image.metadata("__GPU_METADATA").table(2); }

    ReplyImage image;
};

// The metadata's 0xF0 is the second target, giving 0x1FFF0, or bits 12 to 16 once the image
// block's are set aside. An open format empties the mask even on target 7, which is not enabled.
TEST_F(ProgramPasses, OpenFormatsLeaveThemOpen) {
    auto state = targets({4, 4});
    EXPECT_EQ(info(state).mask, 0x1FFF0u);
    EXPECT_EQ(info(state, imageBlockBits).mask, 0x1F000u);
    state.targets[7].set<CorvicDrawBuffer::SourceFormat>(CorvicDrawBuffer::openFormat);
    EXPECT_EQ(info(state).mask, 0u);
}

TEST_F(ProgramPasses, LayoutsOfTheirOwnAddBits) {
    std::vector<std::uint64_t> low(8), high(8);
    // Entry i owns bit i, and the units in its two words are its own. Writing 0x4 covers half of
    // entry 2 (0xC), so bit 2 needs a second pass; reading unit 0 conflicts with writing entry 0
    // but not with entry 2.
    low[0] = 0x3;
    low[2] = 0xC;
    high[7] = 0x1;
    image.metadata("__GPU_ARCH_LD_MD").table(1).table(2).set(0, low).set(1, high);
    struct {
        std::uint64_t read, written, writtenHigh;
        std::uint32_t mask;
        bool needsSecondPass;
    } const cases[] = {
        {0, 0x3, 0, 0x01, false}, {0, 0xF, 1, 0x85, false}, {0, 0x4, 0, 0x04, true},
        {1, 0xF, 0, 0x05, true},  {1, 0xC, 0, 0x04, false},
    };
    for (const auto& [read, written, writtenHigh, mask, needsSecondPass] : cases) {
        fragment().set(5, read).set(6, written).set(8, writtenHigh);
        const auto found = info({}, imageBlockBits);
        EXPECT_EQ(found.mask, mask);
        EXPECT_EQ(found.needsSecondPass, needsSecondPass) << mask;
    }
}

TEST(ShaderPassInformation, RulesGiveTheWordsOfTheRasterizer) {
    constexpr std::uint32_t apart = 1 << 26;
    struct {
        FragmentPassRules rules;
        bool needsSecondPass, multisampled;
        std::uint32_t control;
    } const cases[] = {
        {{}, false, true, 0},
        {{}, true, true, 1u << 29},
        {{.mode = 1}, false, false, 2u << 29 | apart},
        {{.mode = 2}, true, false, 3u << 29},
        {{.mode = 2, .readsTargets = true}, false, true, 3u << 29 | apart},
        {{.mode = 3}, true, true, 0},
        {{.mode = -1, .keepsTrianglesApart = true}, true, true, apart},
        {{.selectsSampleMask = true, .isOpaqueInTwoPasses = true}, false, false, 1 << 25 | 1 << 22},
    };
    for (const auto& [rules, needsSecondPass, multisampled, control] : cases) {
        const auto words = rules.derive({0x10005, needsSecondPass}, multisampled);
        EXPECT_EQ(words.control.raw(), control);
        EXPECT_EQ(words.flush.raw(), 0x10005u);
    }
}

TEST(ShaderPassInformation, ProgramsThatBeginATileFillWholeTargets) {
    struct {
        PassControlMaskType type;
        std::uint32_t mask;
    } const cases[] = {
        {PassControlMaskType::whole, 0x1FF0F},
        {PassControlMaskType::besideImageBlock, 0x1C700},
        {PassControlMaskType::none, 0},
    };
    for (const auto& [type, mask] : cases) {
        EXPECT_EQ(calculateBackgroundObjectBits(type, targets({4, 4, 4}), 0b101), mask);
    }
}

}  // namespace
}  // namespace Zarn
