/*
 * Checks how variable rasterization rates shrink a screen to fewer physical pixels, first in the
 * plain arithmetic that divides one axis into tiles of 32 pixels, then through maps made by a
 * device. The fixture turns lists of samples into descriptors and maps, and reads back the tables
 * that the GPU gets. The tests compare points on both sides of the mapping, the words of those
 * tables, what a later reset changes, and which descriptors yield no map.
 */
#include "driver/render/rasterization_rate_map.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "driver/render/rate_spans.h"
#include "platform/gpu/arena.h"
#include "tests/device/new_device.h"

namespace {

using Zarn::RateSampling;

constexpr auto interpolated = RateSampling::interpolated, perPixel = RateSampling::perPixel,
               perTile = RateSampling::perTile;
// What a NaN sample comes to depends on the sampling: the interpolated and per-tile cases below
// treat it as full rate, while 6400 samples of it per pixel leave two tiles with a factor of 100.
constexpr float none = std::numeric_limits<float>::quiet_NaN();

using Samples = std::vector<float>;

TEST(RateSpans, TilesCoverMoreOfTheScreenWhereRatesAreLow) {
    const struct {
        RateSampling sampling;
        std::uint32_t screenExtent;
        std::vector<Samples> layers;
        // Screen pixels per physical pixel, one factor for each tile. At 126 pixels and rate 0.5,
        // 63 physical pixels are wanted and two tiles hold 64, so each tile covers 63 screen
        // pixels and its factor is 63 / 32.
        std::vector<float> factors;
        std::uint32_t physicalExtent;
    } cases[] = {
        {interpolated, 100, {{1, 1}}, {1, 1, 1, 1}, 100},
        {interpolated, 126, {{0.5f}}, {63 / 32.f, 63 / 32.f}, 64},
        // 20 pixels are left, and 16 is the largest size that divides them exactly.
        {interpolated, 83, {{0.5f}}, {63 / 32.f, 1.25f}, 48},
        {interpolated, 64, {{none}}, {1, 1}, 64},
        // The layer that wants more pixels decides.
        {interpolated, 64, {{0.25f}, {1}}, {1, 1}, 64},
        {perPixel, 100, {Samples(100, 0.5f)}, {2, 36 / 18.f}, 50},
        {perPixel, 6400, {Samples(6400, none)}, {100, 100}, 64},
        {perPixel, 64, {Samples(64, 50.f)}, {1, 1}, 64},
        {perTile, 100, {{1, 0.5f}}, {1, 68 / 32.f}, 64},
        {perTile, 97, {{0.005f, 1, none, 2}}, {1 / 32.f, 1, 1, 1}, 128},
        {perTile, 96, {{0.5f, 0.5f}, {1, 0.25f}}, {1, 2}, 64},
    };
    for (const auto& test : cases) {
        std::vector<std::span<const float>> layers(test.layers.begin(), test.layers.end());
        const auto spans = Zarn::rateSpans(test.sampling, test.screenExtent, layers);
        SCOPED_TRACE(testing::PrintToString(test.factors));
        // Floats can be compared exactly here because each expected factor is a multiple of 1 /
        // 32.
        EXPECT_EQ(std::vector<float>(spans.all().begin(), spans.all().end()), test.factors);
        EXPECT_EQ(spans.physicalExtent, test.physicalExtent);
    }
    const std::span<const float> nothing;
    const auto ofNoScreen = Zarn::rateSpans(perPixel, 0, std::span(&nothing, 1));
    EXPECT_EQ(ofNoScreen.count, 1u);
    EXPECT_TRUE(std::isnan(ofNoScreen.factors[0]));
    EXPECT_EQ(ofNoScreen.physicalExtent, 0u);
}

struct RateMap : testing::Test {
    /// With a sample for every physical tile.
    static TLQRasterizationRateMapDescriptor describe(
        TLQSize screen, const std::vector<std::pair<Samples, Samples>>& layers) {
        TLQRasterizationRateMapDescriptor descriptor;
        descriptor.screenSize = screen;
        descriptor.skipSampleValidationAndApplySampleAtTileGranularity = true;
        for (const auto& [across, down] : layers) {
            // The counts are taken from the lists, so they agree with the storage unless a test
            // changes one of them afterwards.
            descriptor.layers.push_back({{across.size(), down.size(), 1}, across, down});
        }
        return descriptor;
    }
    Ref<ZarnFenworFamilyRasterizationRateMap> newMap(TLQRasterizationRateMapDescriptor descriptor) {
        return platform::cast<ZarnFenworFamilyRasterizationRateMap>(
            device->newRasterizationRateMapWithDescriptor(&descriptor));
    }
    static std::vector<std::uint32_t> words(std::uint64_t address, std::size_t count) {
        std::vector<std::uint32_t> words(count);
        std::memcpy(words.data(), platform::gpu::arena().cpu(address, 4 * count), 4 * count);
        return words;
    }

    const Ref<ZarnFenworDevice> device = newDevice();
};

TEST_F(RateMap, FullRateLeavesEveryPointWhereItIs) {
    auto descriptor = describe({100, 40, 1}, {{{1}, {1}}});
    descriptor.skipSampleValidationAndApplySampleAtTileGranularity = false;
    const auto map = newMap(descriptor);
    EXPECT_EQ(map->screenSize(), (TLQSize{100, 40, 1}));
    EXPECT_EQ(map->physicalSizeForLayer(0), (TLQSize{100, 40, 1}));
    EXPECT_EQ(map->getImpl()->rateBound(), 2);
    // The last point lies outside the screen on both axes and must come back unchanged as well.
    for (const TLQPoint point : {TLQPoint{0, 0}, {31.5f, 32}, {99, 39.75f}, {-3, 500}}) {
        EXPECT_EQ(map->physicalCoordinate(point, 0), point);
        EXPECT_EQ(map->screenCoordinate(point, 0), point);
    }
}

TEST_F(RateMap, TheGPUFindsItsWayFromTheScreenToTheTiles) {
    using Words = std::vector<std::uint32_t>;
    const auto map = newMap(describe({100, 40, 1}, {{{1, 0.5f}, {1, 1}}}));
    const auto& warp = *map->getImpl();
    const auto small = warp.tableAddresses(16, 16), large = warp.tableAddresses(32, 32);
    EXPECT_EQ(small.widthFunctions % 256, 0u);
    // Each tile takes two words. Screen pixels 32 to 99 share the 32 physical pixels of the second
    // tile: the slope 32 / 68 times 2^24 is about 7895160, and the offset 32 - 32 * 32 / 68 =
    // 16.94, counted in 256ths, gives 4337.
    EXPECT_EQ(words(small.widthFunctions, 4), (Words{0xFFFFFF, 0, 7895159, 4337}));
    EXPECT_EQ(words(small.widthTiles, 5), (Words{0x200000, 2, 0x40002, 3, 3}));
    EXPECT_EQ(words(large.widthTiles, 5), (Words{0, 1, 1, 1, 1}));
    // The second tile down has only 8 pixels, so that it takes them fourfold.
    EXPECT_EQ(words(large.heightFunctions, 4), (Words{0xFFFFFF, 0, 0x3FFFFFF, 0xFFA000}));
    EXPECT_EQ(warp.tableAddresses(16, 8).heightTiles, 0u);
}

TEST_F(RateMap, PointsFollowTheTileInWhichTheyLie) {
    const auto map = newMap(describe({72, 64, 1}, {{{1, 1}, {1, 1}}, {{0.8f, 1}, {1, 1}}}));
    EXPECT_EQ(map->layerCount(), 2u);
    // The first tile of layer 1 covers 32 / 0.8 = 40 screen pixels, the second the other 32. So 40
    // lands on 32, and 60 on 32 + 20 = 52. A layer past the end, such as 5, uses the last one.
    EXPECT_EQ(map->physicalCoordinate({40, 10}, 1), (TLQPoint{32, 10}));
    EXPECT_NEAR(map->physicalCoordinate({39, 10}, 1).x, 31.2, 0.001);
    EXPECT_EQ(map->physicalCoordinate({60, 10}, 5), (TLQPoint{52, 10}));
    EXPECT_EQ(map->screenCoordinate({52, 10}, 5), (TLQPoint{60, 10}));
    EXPECT_NEAR(map->screenCoordinate({16, 10}, 1).x, 20, 0.001);
}

TEST_F(RateMap, MutableMapsGetTheirRatesLater) {
    auto descriptor = describe({100, 64, 1}, {{{}, {}}});
    descriptor.mutability = 1;
    descriptor.minFactor = 0.25f;
    const auto map = newMap(descriptor);
    ASSERT_TRUE(map);
    EXPECT_EQ(map->getImpl()->rateBound(), 8);
    EXPECT_EQ(map->physicalSizeForLayer(0), (TLQSize{0, 0, 1}));
    EXPECT_EQ(map->screenCoordinate({5, 5}, 0), TLQPoint{});

    auto rates = describe({100, 64, 1}, {{{1, 0.5f}, {1, 1}}});
    map->resetUsingDescriptor(&rates);
    EXPECT_EQ(map->physicalSizeForLayer(0), (TLQSize{64, 64, 1}));
    {
        TLQReportCollector collector;
        // A descriptor without samples is reported once, and the rates set before stay in force,
        // as the size below shows.
        map->resetUsingDescriptor(&descriptor);
        EXPECT_EQ(collector.reports().size(), 1u);
    }
    EXPECT_EQ(map->physicalSizeForLayer(0), (TLQSize{64, 64, 1}));

    const auto [size, alignment] = map->parameterBufferSizeAndAlign();
    // The extra room lets the data start one alignment into the buffer.
    const auto buffer = device->newBufferWithLength(size + alignment, 0);
    map->copyParameterDataToBuffer(buffer.get(), alignment);
    EXPECT_EQ(
        std::memcmp(static_cast<char*>(buffer->contents()) + alignment,
                    platform::gpu::arena().cpu(map->getImpl()->parametersAddress(), size), size),
        0);
    TLQReportCollector collector;
    map->copyParameterDataToBuffer(buffer.get(), alignment + 1);
    EXPECT_EQ(collector.reports().size(), 1u);
}

TEST_F(RateMap, TheLargestScreenStaysInsideItsTables) {
    auto descriptor = describe({16384, 16384, 1}, {{{1}, {1}}, {{0.5f}, {1}}});
    descriptor.skipSampleValidationAndApplySampleAtTileGranularity = false;
    const auto map = newMap(descriptor);
    EXPECT_EQ(map->physicalCoordinate({16000, 16383}, 0), (TLQPoint{16000, 16383}));
    const auto tables = map->getImpl()->tableAddresses(32, 32);
    // The first entry of the second layer follows the last one of the first.
    EXPECT_EQ(words(tables.widthTiles + 4 * 511, 2), (std::vector<std::uint32_t>{511, 0}));
}

TEST_F(RateMap, WhatCannotBeComputedIsRefused) {
    // 513 samples are one more than the 16384 / 32 = 512 tiles along the widest screen that the
    // test above uses.
    const std::pair<Samples, Samples> one{{1}, {1}}, many{Samples(513, 1.f), {1}};
    const TLQSize screen{64, 64, 1};
    EXPECT_TRUE(newMap(describe(screen, {one})));
    EXPECT_FALSE(newMap(describe(screen, {one, one, one})));
    EXPECT_FALSE(newMap(describe(screen, {})));
    EXPECT_FALSE(newMap(describe(screen, {{{1}, {}}})));
    EXPECT_FALSE(newMap(describe(screen, {many})));
    EXPECT_FALSE(newMap(describe({16385, 1, 1}, {one})));
    auto withoutSamples = describe(screen, {one});
    // The count still says 1 while the storage is empty.
    withoutSamples.layers[0].horizontalSampleStorage.clear();
    EXPECT_FALSE(newMap(withoutSamples));
    auto forEveryPixel = describe(screen, {one});
    forEveryPixel.skipSampleValidationAndApplySampleAtTileGranularity = false;
    forEveryPixel.skipSampleValidationAndInterpolation = true;
    EXPECT_FALSE(newMap(forEveryPixel));
    // Nothing to draw on is no mistake.
    EXPECT_EQ(device->newRasterizationRateMapWithDescriptor(nullptr)->layerCount(), 0u);
}

}  // namespace
