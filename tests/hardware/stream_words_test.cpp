/*
 * Pins the exact bit patterns of compute and render stream words, and the length that
 * renderItemBytes() reads from an item's first word. Expected values are written as plain literals
 * rather than built from the driver's own fields, so a moved field or a changed default shows up
 * here.
 */
#include <gtest/gtest.h>

#include "driver/hardware/compute_words.h"
#include "driver/hardware/render_words.h"

namespace Zarn {
namespace {

TEST(ComputeWords, SynchronisationWordsHaveTheirFixedValues) {
    // The values combine by bits: barrier (0x160) is fenceOnly, flushOnly and invalidateOnly
    // together, and both cache flush variants add 0x1400.
    const struct {
        Synchronise word;
        std::uint32_t raw;
    } cases[] = {
        {synchronise::nothing, 0x60000000},
        {synchronise::invalidateOnly, 0x60000020},
        {synchronise::flushOnly, 0x60000040},
        {synchronise::waitFlush, 0x60000080},
        {synchronise::fenceOnly, 0x60000100},
        {synchronise::flushInvalidate, 0x60200060},
        {synchronise::barrier, 0x60000160},
        {synchronise::barrierWithCacheFlush, 0x60001560},
        {synchronise::barrierBeforeIndirect, 0x60000960},
        {synchronise::barrierAllStages, 0x600001FE},
        {synchronise::barrierAllStagesWithCacheFlush, 0x600015FE},
        {synchronise::reinterpretationFlush, 0x6000217C},
        {synchronise::progressReset, 0x60000300},
    };
    for (const auto& [word, raw] : cases) EXPECT_EQ(word.raw(), raw) << std::hex << raw;
}

TEST(ComputeWords, ControlWordsHaveTheirFixedValues) {
    EXPECT_EQ(ComputeEnd{}.raw(), 0x40000000u);
    EXPECT_EQ(ComputeReturn{}.raw(), 0x80000000u);
    EXPECT_EQ(SubstreamSelect{}.set<SubstreamSelect::Substream>(4).raw(), 0xA0000004u);
    // Only the part above 32 bits goes into this word: 0xAB12345678 >> 32 is 0xAB.
    EXPECT_EQ(ComputeLink{}.set<AddressHighBits>(0xAB'1234'5678).raw(), 0x200000ABu);
    EXPECT_EQ(ComputeLink{}.set<ComputeLink::Call>().raw(), 0x30000000u);
}

TEST(RenderWords, TheFirstWordGivesTheLength) {
    // Flags in the first word change the length: 0x20 for the amplification count makes 24 bytes
    // of 20, and indexed draws take 8 more than plain ones.
    const struct {
        std::uint32_t first;
        std::size_t bytes;
    } cases[] = {
        {0x00000711, 8},   // state pointer
        {0x21000960, 4},   // barrier
        {0x28000000, 4},   // return
        {0x40000001, 8},   // restart index
        {0x4000000E, 20},  // vertex program and its outputs
        {0x4000002E, 24},  // the same with the amplification count
        {0x40000040, 8},   // vertex program alone
        {0x40000090, 12},  // tessellator
        {0x61C40600, 16},  // draw
        {0x61F20600, 24},  // indexed draw
        {0x64040000, 12},  // indirect draw
        {0x64320600, 20},  // indexed indirect draw
        {0x80000010, 8},   // link
        {0x90000010, 8},   // call
        {0xB2F00C00, 32},  // patches
        {0xB4300C00, 24},  // indirect patches
        {0xC0000000, 4},   // end
        {0xE0000000, 0},
    };
    for (const auto& [first, bytes] : cases) {
        // The last case gives 0, so a caller stepping by this result has to check for it or it
        // would stay in place.
        EXPECT_EQ(renderItemBytes(first), bytes) << std::hex << first;
    }
}

}  // namespace
}  // namespace Zarn
