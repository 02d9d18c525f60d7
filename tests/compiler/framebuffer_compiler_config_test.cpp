/*
 * Checks how the formats of a pipeline's color attachments become a layout of tile memory: where
 * each target starts, how many bytes a sample takes and what spills. The tests go through
 * layout(), which fills a new descriptor, has FramebufferCompilerConfig read it and returns the
 * finished state. Some then use offsets() to reduce that state to the starts of the enabled
 * targets.
 */
#include "driver/compiler/framebuffer_compiler_config.h"

#include <gtest/gtest.h>

#include "driver/compiler/specializable_state.h"

namespace Zarn {
namespace {

using Buffer = CorvicDrawBuffer;
using Common = DrawBuffersInCommon;

TileMemoryLayout layout(const std::vector<std::uint64_t>& formats, std::uint32_t stateless = 0,
                        std::uint32_t lateBound = 0) {
    const auto pipeline = platform::make<TLQRenderPipelineDescriptor>();
    for (std::size_t i = 0; i < formats.size(); ++i) {
        pipeline->colorAttachments[i].pixelFormat = formats[i];
    }
    return FramebufferCompilerConfig::initialize(SpecializableRenderPipelineState(*pipeline),
                                                 stateless, lateBound)
        .buildDrawBufferState();
}

std::vector<std::uint64_t> offsets(const TileMemoryLayout& layout) {
    std::vector<std::uint64_t> result;
    for (unsigned i = 0; i < 8; ++i) {
        // Disabled slots are dropped, so a place in the result is not a slot number: with slot 1
        // empty, the third entry belongs to slot 3.
        if (!layout.state.isEnabled(i)) continue;
        result.push_back(layout.state.targets[i].get<Buffer::PartitionOffset>());
    }
    return result;
}
using Offsets = std::vector<std::uint64_t>;

// 4 bytes; 16 bytes; 10 bits a component, as integers; 1 byte.
constexpr std::uint64_t rgba8 = TLQPixelFormatRGBA8, rgba32 = TLQPixelFormatRGBA32F,
                        rgb10Integers = TLQPixelFormatRGB10_A2UI, r8 = TLQPixelFormatR8;

TEST(FramebufferCompilerConfig, PutsTargetsOneBehindTheOther) {
    const auto one = layout({rgba8});
    EXPECT_EQ(one.state.targets[0].raw(), 0x100083u);
    EXPECT_EQ(one.state.common.raw(), 0x408001u);
    EXPECT_EQ(one.bytesPerSample, 8u);

    // One byte at 0, four at 1 without alignment, one at 5; the 16-byte target moves from 6 up to
    // 8 and ends at 24. Slots 0, 2, 3 and 4 give the mask 0x1D.
    const auto several = layout({r8, TLQPixelFormatNone, rgba8, r8, rgba32});
    EXPECT_EQ(offsets(several), (Offsets{0, 1, 5, 8}));
    EXPECT_EQ(several.state.common.get<Common::Enabled>(), 0x1Du);
    EXPECT_EQ(several.bytesPerSample, 24u);
    EXPECT_EQ(layout({}).state.common.raw(), 0x408000u);
}

TEST(FramebufferCompilerConfig, SpillsWhatDoesNotFit) {
    const std::vector<std::uint64_t> large(8, rgba32);
    // Eight targets of 16 bytes need 128 a sample. The first four fill the 64 that stay in the
    // tile; the fifth starts at 64, and offsets keep counting across that border.
    const auto spilled = layout(large);
    EXPECT_EQ(offsets(spilled), (Offsets{0, 16, 32, 48, 64, 80, 96, 112}));
    EXPECT_EQ(spilled.bytesPerSample, 64u);
    EXPECT_EQ(spilled.spillBytesPerSample, 64u);
    EXPECT_EQ(spilled.state.common.raw(), 0x1FF0FFu);
    EXPECT_TRUE(spilled.state.targets[3].get<Buffer::KnownInTile>());
    EXPECT_FALSE(spilled.state.targets[4].get<Buffer::KnownInTile>());
    EXPECT_EQ(layout(large, 0, 1).bytesPerSample, 128u);
}

TEST(FramebufferCompilerConfig, UnpacksIntegersWhereThereIsRoom) {
    const auto alone = layout({rgb10Integers});
    EXPECT_EQ(alone.packedTargets, 1u);
    EXPECT_EQ(alone.state.targets[0].get<Buffer::SourceFormat>(), 9u);
    EXPECT_EQ(alone.bytesPerSample, 8u);
    // Four 16-byte targets already take all 64 bytes, so the fifth keeps its packed format.
    const auto crowded = layout({rgba32, rgba32, rgba32, rgba32, rgb10Integers});
    EXPECT_EQ(crowded.packedTargets, 0u);
    EXPECT_EQ(crowded.state.targets[4].get<Buffer::SourceFormat>(), 18u);
}

TEST(FramebufferCompilerConfig, LeavesOpenWhatIsDecidedLater) {
    for (const auto& open : {layout({rgba8}, 1), layout({rgba8}, 2)}) {
        EXPECT_EQ(offsets(open), (Offsets{0, 255, 255, 255, 255, 255, 255, 255}));
        EXPECT_TRUE(open.state.isRtFormatUnknown(0));
        EXPECT_EQ(open.state.common.get<Common::PartitionSize>(), 511u);
    }
    // 255 marks an offset as open. It begins at the unspecialized target and holds for those
    // behind it, whose start depends on its size.
    EXPECT_EQ(offsets(layout({rgba8, TLQPixelFormatUnspecialized, rgba8})), (Offsets{0, 255, 255}));
    EXPECT_EQ(offsets(layout({rgba8, rgba8}, 0, 1)), (Offsets{255, 255}));
}

}  // namespace
}  // namespace Zarn
