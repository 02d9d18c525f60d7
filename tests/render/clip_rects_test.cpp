/*
 * Checks how viewports, scissors and a rasterization rate map become the clip rectangles, tile
 * regions and scissor entries that the hardware reads. A test sets viewports and scissors on a
 * context, calls update, and then compares the rectangles of the slots, the returned draw group
 * bits or the encoded words. Rectangles are read after an update throughout, while slot counts and
 * entries are also read straight after a setter. A rate map gives each viewport one slot per
 * layer. A fixed map also moves edges from screen to target pixels, while a mutable one leaves
 * them on the screen and asks for patches.
 */
#include "driver/render/clip_rects.h"

#include <gtest/gtest.h>

#include <cstring>
#include <limits>
#include <random>

#include "driver/render/rasterization_rate_map.h"
#include "driver/render/render_state.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using Context = ClipRectContextGen3;
using Words = std::vector<std::uint32_t>;

// A NaN origin has to end in an empty rectangle, as converting NaN to an integer is undefined in
// C++.
constexpr double none = std::numeric_limits<double>::quiet_NaN();

// Returns the draw group bits, and through changed the result of updateClipRegions itself. The two
// can differ: a new depth range gives true without any bit. The bits start at zero on each call,
// so those of earlier updates do not show.
std::uint64_t update(Context& context, bool* changed = nullptr) {
    std::uint64_t groups = 0;
    const bool result = context.updateClipRegions(groups);
    if (changed) *changed = result;
    return groups;
}

template <class Record>
Words words(const Record& record) {
    // The copy takes the whole record, so its size has to be a multiple of four to fit these
    // words.
    Words words(sizeof record / 4);
    std::memcpy(words.data(), &record, sizeof record);
    return words;
}

// Takes start and end along each axis, whereas viewports and scissors hold origin and size: the
// scissor {5, 5, 10, 10} is rect(5, 15, 5, 15).
ClipRect rect(std::uint32_t startX, std::uint32_t endX, std::uint32_t startY, std::uint32_t endY) {
    return {{startX, endX}, {startY, endY}};
}

TEST(ClipRects, EveryViewportIsCutByItsScissor) {
    // Added to any start above zero this overflows; 10 + most wraps to 9. Such a scissor is
    // expected to reach the end of the viewport at 100, not to come out empty.
    constexpr auto most = std::numeric_limits<std::uint64_t>::max();
    const TLQViewport whole{0, 0, 100, 100};
    const TLQScissorRect all{0, 0, 100, 100};
    const struct {
        const char* name;
        std::vector<TLQViewport> viewports;
        std::vector<TLQScissorRect> scissors;
        // Edges between pixels widen the rectangle, so 40.5 to 60.5 becomes 40 to 61. The target
        // does not limit it: the largest case ends at 16384 in a target of 100.
        std::vector<ClipRect> clips;
        // These are independent: 64 by 32 lies on tile edges without covering the target, while
        // 100 by 100 covers it although 100 is no multiple of 32.
        bool isTileAligned, coversTarget;
    } cases[] = {
        {"target", {whole}, {all}, {rect(0, 100, 0, 100)}, false, true},
        {"aligned", {whole}, {{0, 0, 64, 32}}, {rect(0, 64, 0, 32)}, true, false},
        {"not aligned", {whole}, {{0, 0, 50, 32}}, {rect(0, 50, 0, 32)}, false, false},
        {"one scissor for all",
         {whole, {10, 10, 20, 20}, whole},
         {{5, 5, 10, 10}},
         {rect(5, 15, 5, 15), rect(10, 15, 10, 15), rect(5, 15, 5, 15)},
         false,
         false},
        {"a viewport without scissor",
         {whole, whole, {40, 40, 20, 20}},
         {all, all},
         {rect(0, 100, 0, 100), rect(0, 100, 0, 100), rect(40, 40, 40, 40)},
         false,
         false},
        {"no scissor", {whole}, {}, {rect(0, 0, 0, 0)}, false, false},
        {"mirrored", {{60.5, 0, -20, 100}}, {all}, {rect(40, 61, 0, 100)}, false, false},
        {"between pixels", {{0.5, 0.5, 10, 10}}, {all}, {rect(0, 11, 0, 11)}, false, false},
        {"outside", {{-30, -30, 20, 20}}, {all}, {rect(0, 0, 0, 0)}, false, false},
        {"no number", {{none, 0, 20, 20}}, {all}, {rect(0, 0, 0, 0)}, false, false},
        {"larger than all",
         {{-1e300, 0, 2e300, 1e10}},
         {{0, 0, most, most}},
         {rect(0, 16384, 0, 16384)},
         true,
         true},
        {"to the end", {whole}, {{10, most, most, 10}}, {rect(10, 100, 100, 100)}, false, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        Context context(100, 100, nullptr);
        context.setViewports(test.viewports, false);
        context.setScissors(test.scissors);
        update(context);
        // Stops here if the counts differ, as the loop would otherwise ask for slots that are not
        // there.
        ASSERT_EQ(context.slotCount(), test.clips.size());
        for (std::uint32_t i = 0; i < test.clips.size(); ++i) {
            EXPECT_EQ(context.clipRect(i), test.clips[i]) << i;
        }
        EXPECT_EQ(context.isTileAligned(), test.isTileAligned);
        EXPECT_EQ(context.canUseScissorConfigReg(), test.coversTarget);
    }
}

TEST(ClipRects, HardwareReadsRegionsAndEntries) {
    Context context(1000, 1000, nullptr);
    const TLQViewport viewports[] = {{40, 70, 60, 31, 0.25, 0.75}, {0, 0, 0, 0, 0, 1}};
    context.setViewports(viewports, false);
    EXPECT_EQ(update(context), DrawGroup::bit(DrawGroup::viewports));
    // Nothing was set in between, so there is nothing to send again.
    EXPECT_EQ(update(context), 0u);
    std::uint8_t bytes[72];
    // The token has to fill the buffer to its last byte, but only the first 24 bytes are compared
    // below.
    ASSERT_EQ(context.rasterToken().emit(bytes), std::end(bytes));
    std::uint32_t token[6];
    std::memcpy(token, bytes, sizeof token);
    // Each region is two words, x and then y, with the first tile in the upper half and the last
    // one, inclusive, in the lower. With tiles of 32 pixels, x from 40 to 100 touches tiles 1 to 3
    // (40 / 32 and 99 / 32), and y from 70 to 101 touches 2 to 3. The top bit of the x word is set
    // for the empty viewport too.
    EXPECT_EQ((Words{std::begin(token), std::end(token)}),
              (Words{0x1C00, 0x80010003, 0x00020003, 0x80000000, 0, 0}));

    IPFEncoderGen4::ScissorBits entry;
    context.setScissorBits(0, entry);
    // Entries hold pixels with an exclusive end: 0x28 and 0x64 are 40 and 100, 0x46 and 0x65 are
    // 70 and 101. Without depth clamping the range is 0 to 1, whatever the viewport says.
    EXPECT_EQ(words(entry), (Words{0x00280064, 0x00460065, 0, 0x3F800000}));
    context.setDepthClamp(true);
    context.setScissorBits(0, entry);
    EXPECT_EQ(words(entry), (Words{0x00280064, 0x00460065, 0x3E800000, 0x3F400000}));
    // With true, the near end moves to 2 * near - far, here 0.5 - 0.75 = -0.25, and the far end
    // stays.
    context.setViewports(viewports, true);
    context.setScissorBits(0, entry);
    EXPECT_EQ(words(entry), (Words{0x00280064, 0x00460065, 0xBE800000, 0x3F400000}));
    // Spans the whole target at depth 0 to 1, although clamping is on and the viewport is smaller.
    EXPECT_EQ(words(context.fullAreaEntry()), (Words{1000, 1000, 0, 0x3F800000}));
}

TEST(ClipRects, DepthRangesThatDifferNeedEntries) {
    Context context(64, 64, nullptr);
    const TLQViewport viewports[] = {{0, 0, 64, 64, 0, 1}, {0, 0, 64, 64, 0, 0.5}};
    context.setViewports(viewports, false);
    update(context);
    EXPECT_TRUE(context.isTileAligned() && context.canUseScissorConfigReg());
    context.setDepthClamp(true);
    bool changed;
    // The tile regions are the same as before, so no group is sent; only the result tells that the
    // entries differ.
    EXPECT_EQ(update(context, &changed), 0u);
    EXPECT_TRUE(changed);
    EXPECT_FALSE(context.isTileAligned() || context.canUseScissorConfigReg());
}

TEST(ClipRects, EntriesHoldUntilSomethingChanges) {
    Context context(100, 100, nullptr);
    const std::vector<TLQViewport> viewports(3, {0, 0, 50, 50});
    // Runs one action and one update. Each answer compares with the state that the expectation
    // before it left behind, so their order matters.
    const auto isChangedBy = [&](auto&& action) {
        action();
        bool changed;
        update(context, &changed);
        return changed;
    };
    const auto show = [&](std::size_t count) {
        // The count is captured by value, since the parameter is gone by the time the returned
        // lambda runs.
        return [&, count] { context.setViewports({viewports.data(), count}, false); };
    };
    EXPECT_TRUE(isChangedBy(show(3)));
    EXPECT_FALSE(isChangedBy(show(3)));
    EXPECT_TRUE(isChangedBy(show(1)));
    // The entries of the other two have gone.
    EXPECT_TRUE(isChangedBy(show(3)));
    EXPECT_TRUE(isChangedBy([&] { context.forgetEntries(); }));
    // An empty list leaves the three viewports in place, which is why showing three again is no
    // change either.
    EXPECT_FALSE(isChangedBy(show(0)));
    EXPECT_FALSE(isChangedBy(show(3)));
    const TLQScissorRect scissor{0, 0, 50, 40};
    EXPECT_TRUE(isChangedBy([&] { context.setScissors({&scissor, 1}); }));
}

TEST(ClipRects, MoreViewportsThanThereAreDoNotCount) {
    Context context(100, 100, nullptr);
    context.setViewports(std::vector<TLQViewport>(1000, {0, 0, 10, 10}), false);
    context.setScissors(std::vector<TLQScissorRect>(1000, {0, 0, 5, 5}));
    update(context);
    EXPECT_EQ(context.slotCount(), 16u);
    EXPECT_EQ(context.clipRect(15), rect(0, 5, 0, 5));
}

TEST(ClipRects, RandomRectanglesMeetPixelByPixel) {
    constexpr std::uint32_t extent = 90;
    std::mt19937 random(5);
    const auto any = [&](int from, int to) {
        return std::uniform_int_distribution(from, to)(random);
    };
    for (int round = 0; round < 2000; ++round) {
        // Braces evaluate from left to right, so the fixed seed draws the numbers in a defined
        // order. Negative sizes give mirrored viewports.
        const TLQViewport viewport{double(any(-20, 100)), double(any(-20, 100)),
                                   double(any(-50, 100)), double(any(-50, 100))};
        const TLQScissorRect scissor{std::uint64_t(any(0, 90)), std::uint64_t(any(0, 90)),
                                     std::uint64_t(any(0, 50)), std::uint64_t(any(0, 50))};
        Context context(extent, extent, nullptr);
        context.setViewports({&viewport, 1}, false);
        context.setScissors({&scissor, 1});
        update(context);
        // Compares which pixels are inside instead of the edges, so an empty span passes wherever
        // it lies. A failed assertion leaves only this lambda, not the test.
        const auto expect = [&](const ClipSpan& span, double origin, double size,
                                std::uint64_t start, std::uint64_t length) {
            const double low = std::min(origin, origin + size), high = low + std::abs(size);
            // Looks beyond the target, whose edge does not cut the rectangles: a scissor can reach
            // 90 + 50 = 140.
            for (std::uint32_t pixel = 0; pixel < 2 * extent; ++pixel) {
                const bool isInside =
                    pixel >= low && pixel < high && pixel >= start && pixel < start + length;
                ASSERT_EQ(pixel >= span.start && pixel < span.end, isInside) << round;
            }
        };
        const auto& clip = context.clipRect(0);
        expect(clip.x, viewport.originX, viewport.width, scissor.x, scissor.width);
        expect(clip.y, viewport.originY, viewport.height, scissor.y, scissor.height);
    }
}

struct WarpedClipRects : testing::Test {
    using Samples = std::vector<float>;

    /// Rates across and down, spread over the screen.
    static TLQRasterizationRateMapDescriptor describe(
        TLQSize screen, const std::vector<std::pair<Samples, Samples>>& layers) {
        TLQRasterizationRateMapDescriptor descriptor;
        descriptor.screenSize = screen;
        for (const auto& [across, down] : layers) {
            // The sample counts come from the lists, so they agree with them; empty lists give a
            // layer without samples.
            descriptor.layers.push_back({{across.size(), down.size(), 1}, across, down});
        }
        return descriptor;
    }
    Ref<ZarnFenworFamilyRasterizationRateMap> newMap(TLQRasterizationRateMapDescriptor descriptor) {
        return platform::cast<ZarnFenworFamilyRasterizationRateMap>(
            device->newRasterizationRateMapWithDescriptor(&descriptor));
    }
    const Ref<ZarnFenworDevice> device = newDevice();
};

TEST_F(WarpedClipRects, EveryLayerHasRectanglesOfItsOwn) {
    // One tile covers 40 pixels of the screen: the second one, and in the other layer the first.
    auto descriptor = describe({72, 64, 1}, {{{1, 1}, {1, 1}}, {{0.8f, 1}, {1, 1}}});
    descriptor.skipSampleValidationAndApplySampleAtTileGranularity = true;
    const auto map = newMap(descriptor);
    Context context(64, 64, map->getImpl());
    const TLQViewport viewports[] = {{0, 0, 72, 64, 0, 1}, {20, 0, 40, 64, 0.5, 1}};
    const TLQScissorRect scissor{0, 10, 60, 20};
    context.setViewports(viewports, true);
    context.setScissors({&scissor, 1});
    update(context);
    ASSERT_EQ(context.slotCount(), 4u);
    // Slots go by viewport first, then by layer. The scissor ends at 60 on the screen, which is 32
    // + 20 * 1 = 52 in the second layer and 32 + 28 * 32 / 40 = 54.4, so 54, in the first. The
    // second viewport starts at 20, which the second layer moves to 20 * 0.8 = 16.
    const ClipRect expected[] = {rect(0, 54, 10, 30), rect(0, 52, 10, 30), rect(20, 54, 10, 30),
                                 rect(16, 52, 10, 30)};
    for (std::uint32_t i = 0; i < 4; ++i) EXPECT_EQ(context.clipRect(i), expected[i]) << i;
    context.setDepthClamp(true);
    // Slot 1 is the first viewport in the second layer, slot 3 the second viewport there. Their
    // near ends are 2 * 0 - 1 = -1 and 2 * 0.5 - 1 = 0.
    EXPECT_EQ(context.depthRange(1), (DepthRange{-1, 1}));
    EXPECT_EQ(context.depthRange(3), (DepthRange{0, 1}));

    // Nine viewports in two layers would take 18 slots.
    context.setViewports(std::vector<TLQViewport>(9, viewports[0]), false);
    EXPECT_EQ(context.slotCount(), 16u);
}

TEST_F(WarpedClipRects, WithoutScissorsTheWholeTargetIsDrawn) {
    std::mt19937 random(5);
    std::uniform_real_distribution<float> rate(0.25f, 1);
    for (int round = 0; round < 100; ++round) {
        Samples across(8), down(8);
        for (auto* const samples : {&across, &down}) {
            std::generate(samples->begin(), samples->end(), [&] { return rate(random); });
        }
        const auto map =
            newMap(describe({200 + random() % 800, 200 + random() % 800, 1}, {{across, down}}));
        const auto size = map->physicalSizeForLayer(0);
        Context context(std::uint32_t(size.width), std::uint32_t(size.height), map->getImpl());
        // Nothing was set, so the clip comes from the map alone. It has to reach the last pixel of
        // the physical size for any rates, without losing one to rounding.
        update(context);
        EXPECT_TRUE(context.canUseScissorConfigReg()) << round;
        // A larger target shows the same picture.
        Context larger(std::uint32_t(size.width) + 50, std::uint32_t(size.height) + 50,
                       map->getImpl());
        update(larger);
        EXPECT_EQ(larger.clipRect(0), context.clipRect(0)) << round;
    }
}

TEST_F(WarpedClipRects, TheGPUCorrectsWhatAMutableMapWillMove) {
    auto descriptor = describe({320, 192, 1}, {{{}, {}}, {{}, {}}});
    descriptor.mutability = 1;
    const auto map = newMap(descriptor);
    Context context(100, 100, map->getImpl());
    update(context);
    EXPECT_FALSE(context.isTileAligned() || context.canUseScissorConfigReg());
    EXPECT_TRUE(context.needsPatches());
    // The rectangle is still in screen pixels, 320 by 192, and not in those of the target.
    EXPECT_EQ(context.clipRect(1), rect(0, 320, 0, 192));
    const TLQScissorRect scissor{10, 20, 30, 40};
    context.setScissors({&scissor, 1});
    update(context);
    const auto patch = context.patch(RateMapPatch::clipRegion, 1, 0x1122334455);
    // The address is split with its low half first. Behind it come both starts and then both ends:
    // 10, 20, 10 + 30 and 20 + 40.
    EXPECT_EQ(words(patch), (Words{1, 2, 0x22334455, 0x11, 10, 20, 40, 60, 1, 0, 0, 0, 0, 0}));

    // On the screen it touches the same tiles, in the target perhaps others.
    const TLQScissorRect wider{10, 20, 50, 40};
    context.setScissors({&wider, 1});
    // The ends at 40 and 60 both lie in the second tile of 32 pixels, yet the group has to be sent
    // again.
    EXPECT_EQ(update(context), DrawGroup::bit(DrawGroup::viewports));
}

}  // namespace
}  // namespace Zarn
