/// What the stand-in GPU makes of samplers: a wrong word of one must show in the picture.
#include "host/programs/image_sampler.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/programs/gpu_image.h"
#include "tests/blit/blit_encoders.h"
#include "tests/compute/dispatch.h"

namespace Zarn {
namespace {

/// A row of four texels, and a level of two.
TEST_F(Dispatch, SamplersChooseAndMixTexels) {
    const auto shown = platform::make<TLQTextureDescriptor>();
    shown->pixelFormat = TLQPixelFormatR32F;
    shown->width = 4;
    shown->height = 1;
    shown->mipmapLevelCount = 2;
    const auto texture = device->newTextureWithDescriptor(shown.get());
    // Each value occurs once in the two levels together, so a result tells which texel and which
    // level it came from.
    const float row[] = {10, 20, 30, 40}, smaller[] = {100, 200};
    texture->replaceRegion({{}, {4, 1, 1}}, 0, 0, row, sizeof row, 0);
    texture->replaceRegion({{}, {2, 1, 1}}, 1, 0, smaller, sizeof smaller, 0);

    constexpr auto nearest = TLQSamplerFilterNearest, linear = TLQSamplerFilterLinear;
    // A linear filter looks half a texel back: 0.25 of four texels is 1.0, less 0.5 is 0.5,
    // halfway between 10 and 20, which gives 15. For 0.3125 it is 0.75 of the way, which gives
    // 17.5. A nearest filter takes the texel in which the place lies: 0.3 is 1.2, hence the second
    // texel, 20.
    struct {
        const char* name;
        std::uint64_t edge, filter;
        // `place` runs from 0 to 1 over the width, and beyond it to reach the address modes.
        // Mirrored, 1.3 is 5.2 in texels, so texel 5, which comes back to index 2: 30. With a
        // repeated edge, 0 lies half a texel before the first centre, so that 40 and 10 are mixed
        // to 25.
        float place, expected;
        // At 0.9, level 0 shows 40 and level 1 shows 200. A linear mip filter at level 0.25 gives
        // 40 + 0.25 * 160 = 80.
        float level = 0;
        std::uint64_t mipFilter = TLQSamplerMipFilterNone;
        // The clamps work on the level before the filter does: a level of 1 with at most 0.25
        // gives the same 80 as asking for 0.25, and a level of 0 with at least 1 gives 200.
        float leastLevel = 0, mostLevel = 9;
        // Then a place of 2 is two texels from the left, between the centres of 20 and 30, which
        // gives 25.
        bool inTexels = false;
    } const cases[] = {
        {"inside", TLQSamplerAddressModeClampToEdge, nearest, 0.3f, 20},
        {"before the edge", TLQSamplerAddressModeClampToEdge, nearest, -0.6f, 10},
        {"behind the edge", TLQSamplerAddressModeClampToEdge, nearest, 1.3f, 40},
        {"repeated", TLQSamplerAddressModeRepeat, nearest, 1.3f, 20},
        {"repeated before", TLQSamplerAddressModeRepeat, nearest, -0.1f, 40},
        {"mirrored", TLQSamplerAddressModeMirrorRepeat, nearest, 1.3f, 30},
        {"mirrored before", TLQSamplerAddressModeMirrorRepeat, nearest, -0.3f, 20},
        {"mirrored twice", TLQSamplerAddressModeMirrorRepeat, nearest, 2.3f, 20},
        {"mirrored once", TLQSamplerAddressModeMirrorClamp, nearest, -0.3f, 20},
        {"mirrored no more", TLQSamplerAddressModeMirrorClamp, nearest, -2.3f, 40},
        {"zero", TLQSamplerAddressModeClampToZero, nearest, 1.3f, 0},
        {"the border", TLQSamplerAddressModeClampToBorder, nearest, 1.3f, 1},
        {"between two", TLQSamplerAddressModeClampToEdge, linear, 0.25f, 15},
        {"nearer to one", TLQSamplerAddressModeClampToEdge, linear, 0.3125f, 17.5},
        {"the first alone", TLQSamplerAddressModeClampToEdge, linear, 0, 10},
        {"the first and the last", TLQSamplerAddressModeRepeat, linear, 0, 25},
        {"half of the border", TLQSamplerAddressModeClampToBorder, linear, 1, 20.5},
        {"in texels", TLQSamplerAddressModeClampToEdge, linear, 2, 25, 0, 0, 0, 9, true},
        {"no other level", TLQSamplerAddressModeClampToEdge, nearest, 0.9f, 40, 1},
        {"the other level", TLQSamplerAddressModeClampToEdge, nearest, 0.9f, 200, 0.6f,
         TLQSamplerMipFilterNearest},
        {"both levels", TLQSamplerAddressModeClampToEdge, nearest, 0.9f, 80, 0.25f,
         TLQSamplerMipFilterLinear},
        {"a level at least", TLQSamplerAddressModeClampToEdge, nearest, 0.9f, 200, 0,
         TLQSamplerMipFilterNearest, 1},
        {"a level at most", TLQSamplerAddressModeClampToEdge, nearest, 0.9f, 80, 1,
         TLQSamplerMipFilterLinear, 0, 0.25f},
    };
    for (const auto& c : cases) {
        // The launch below writes here by reference, so it has to live until the commands are
        // completed.
        float found = 0;
        const auto look = kernel(
            {.name = c.name,
             .textures = {0},
             .samplers = {0},
             .runs = [&](platform::gpu::Launch& launch) {
                 // The y of 0.5 is the middle of the single row both in normalized and in texel
                 // coordinates, so that a linear filter brings no other row into the result.
                 host::ImageSampler(launch).read(
                     launch.imageStates[0],
                     {.width = 1, .height = 1, .x = {c.place, 0}, .y = {0.5f, 0}, .level = c.level},
                     reinterpret_cast<std::uint8_t*>(&found), sizeof found);
             }});
        TLQSamplerDescriptor descriptor;
        descriptor.sAddressMode = c.edge;
        // Both filters are the same, so the result does not depend on whether the image counts as
        // enlarged or as made smaller.
        descriptor.minFilter = descriptor.magFilter = c.filter;
        descriptor.mipFilter = c.mipFilter;
        descriptor.lodMinClamp = c.leastLevel;
        descriptor.lodMaxClamp = c.mostLevel;
        // Opaque white makes the border read as 1, which can be told from the 0 of the mode that
        // clamps to zero. Mixed half and half with the last texel it gives (40 + 1) / 2 = 20.5.
        if (c.edge == TLQSamplerAddressModeClampToBorder) {
            descriptor.borderColor = TLQSamplerBorderColorOpaqueWhite;
        }
        descriptor.normalizedCoordinates = !c.inTexels;
        const auto sampler = device->newSamplerStateWithDescriptor(&descriptor);
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->computeCommandEncoderWithDispatchType(TLQDispatchTypeSerial);
        encoder->setComputePipelineState(look.get());
        encoder->setTexture(texture.get(), 0);
        encoder->setSamplerState(sampler.get(), 0);
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
        commands->commit();
        // The result, the pipeline and the sampler belong to this turn of the loop, so its
        // commands may not run on when the turn ends.
        commands->waitUntilCompleted();
        // The message is evaluated after a failure alone, hence the description is not asked of an
        // error that is null.
        EXPECT_FALSE(commands->error()) << c.name << ": " << commands->error()->description;
        // Exact comparison works because the linear cases mix with binary fractions such as 0.5,
        // 0.75 and 0.25, and a float holds the mixed values without rounding.
        EXPECT_EQ(found, c.expected) << c.name;
    }
}

/// Black and white, along the curve of their values: also where alpha does not count.
TEST_F(Dispatch, ViewsMixTexelsLikeTheirTexture) {
    TLQTextureDescriptor shown;
    shown.pixelFormat = TLQPixelFormatSRGBA8;
    shown.width = 2;
    shown.height = 1;
    const auto texture = device->newTextureWithDescriptor(&shown);
    // Alpha is full in both texels, so the mixed alpha is 0xFF with and without the swizzle. The
    // colours are the two ends of the curve.
    const std::uint32_t texels[] = {0xFF000000, 0xFFFFFFFF};
    texture->replaceRegion({{}, {2, 1, 1}}, 0, 0, texels, sizeof texels, 0);
    // A view of the same level and slice whose alpha is replaced by one. It still has to decode
    // the curve before it mixes.
    const auto opaque = texture->newTextureViewWithPixelFormat(
        TLQPixelFormatSRGBA8, TLQTextureType2D, {0, 1}, {0, 1},
        TLQTextureSwizzleChannels{.alpha = TLQTextureSwizzleOne});
    TLQSamplerDescriptor linear;
    linear.minFilter = linear.magFilter = TLQSamplerFilterLinear;
    const auto sampler = device->newSamplerStateWithDescriptor(&linear);
    std::vector<std::uint32_t> found;
    const auto look = kernel(
        {.name = "look between",
         .textures = {0},
         .samplers = {0},
         .runs = [&](platform::gpu::Launch& launch) {
             // At 0.5 of two texels the place is 1.0, less half a texel 0.5, so black and white
             // count the same. The reference from emplace_back is used up in this call, before
             // another launch can move the storage of the vector.
             host::ImageSampler(launch).read(
                 launch.imageStates[0], {.width = 1, .height = 1, .x = {0.5, 0}, .y = {0.5, 0}},
                 reinterpret_cast<std::uint8_t*>(&found.emplace_back()), sizeof(std::uint32_t));
         }});
    const auto compute = encoder();
    compute->setComputePipelineState(look.get());
    compute->setSamplerState(sampler.get(), 0);
    // The pipeline and the sampler stay set across both dispatches; the texture alone changes.
    for (const auto& image : {texture, opaque}) {
        compute->setTexture(image.get(), 0);
        compute->dispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    compute->endEncoding();
    run();
    // Half of the light is about 0.7354 on the sRGB curve, and 0.7354 * 255 rounds to 188, which
    // is 0xBC. Mixing the stored bytes instead would give about 0x80.
    EXPECT_EQ(found, (std::vector<std::uint32_t>{0xFFBCBCBC, 0xFFBCBCBC}));
}

/// Such a view has one layer, and no room behind it.
TEST_F(Dispatch, FlatTexturesCanBeSeenAsArrays) {
    constexpr std::uint64_t side = 64;
    TLQTextureDescriptor shown;
    shown.pixelFormat = TLQPixelFormatR32UI;
    shown.width = shown.height = side;
    shown.mipmapLevelCount = 2;
    const auto texture = device->newTextureWithDescriptor(&shown);
    std::vector<std::uint32_t> texels(side * side), found(texels.size());
    // Each texel holds its own index, so a swapped row or a wrong offset shows as a wrong number.
    std::iota(texels.begin(), texels.end(), 0);
    texture->replaceRegion({{}, {side, side, 1}}, 0, 0, texels.data(), 4 * side, 0);
    // The view spans both levels but a single slice, as the texture behind it has no more layers
    // to offer.
    const auto view = texture->newTextureViewWithPixelFormat(TLQPixelFormatR32UI,
                                                             TLQTextureType2DArray, {0, 2}, {0, 1});
    const auto look =
        kernel({.name = "look", .textures = {0}, .runs = [&](platform::gpu::Launch& launch) {
                    // Takes the whole square in rows of 4 * side bytes, the layout in which the
                    // texels were uploaded, so both vectors can be compared as they are.
                    host::GpuImage::read(launch, launch.imageStates[0])
                        .copy(CopyDirection::read, {0, 0, side, side}, 0,
                              reinterpret_cast<std::uint8_t*>(found.data()), 4 * side);
                }});
    const auto compute = encoder();
    compute->setComputePipelineState(look.get());
    compute->setTexture(view.get(), 0);
    compute->dispatchThreads({1, 1, 1}, {1, 1, 1});
    compute->endEncoding();
    run();
    EXPECT_EQ(found, texels);
}

/// Whatever a program had where it puts the texels.
TEST_F(Dispatch, ImagesReadZeroWithoutPages) {
    TLQHeapDescriptor pages;
    pages.type = TLQHeapTypeSparse;
    pages.size = 1 << 20;
    const auto heap = device->newHeapWithDescriptor(&pages);
    TLQTextureDescriptor shown;
    shown.pixelFormat = TLQPixelFormatR32UI;
    shown.width = shown.height = 64;
    // The texture comes from a sparse heap, and the test maps none of its pages before it reads.
    const auto texture = heap->newTextureWithDescriptor(&shown);
    // Some value other than zero: the read has to write a zero here, and not just leave the place
    // alone.
    std::uint32_t found = 7;
    const auto look =
        kernel({.name = "look", .textures = {0}, .runs = [&](platform::gpu::Launch& launch) {
                    host::GpuImage::read(launch, launch.imageStates[0])
                        .copy(CopyDirection::read, {0, 0, 1, 1}, 0,
                              reinterpret_cast<std::uint8_t*>(&found), sizeof found);
                }});
    const auto compute = encoder();
    compute->setComputePipelineState(look.get());
    compute->setTexture(texture.get(), 0);
    compute->dispatchThreads({1, 1, 1}, {1, 1, 1});
    compute->endEncoding();
    run();
    EXPECT_EQ(found, 0u);
}

/// Each texel of a level is what the larger one has in its place.
TEST_P(Blits, MipmapsAreFiltered) {
    constexpr std::uint64_t levels = 4;
    // Odd lengths make smaller levels whose texels do not lie midway between two larger ones: 45
    // becomes 22, 11 and 5. The depth of the volume goes 5, 2, 1 and 1, so its last step has
    // nothing to mix between slices.
    struct {
        const char* name;
        std::uint64_t type;
        TLQSize size;
    } const cases[] = {
        {"halved", TLQTextureType2D, {64, 32, 1}},
        {"odd sides", TLQTextureType2D, {45, 70, 1}},
        {"a volume", TLQTextureType3D, {24, 9, 5}},
    };
    struct Level {
        TLQSize size;
        std::vector<float> texels;
        std::uint64_t rowBytes() const { return sizeof(float) * size.width; }
    };
    /// The two texels next to a place, and how much of the second.
    struct Between {
        // Centres are laid over each other: texel 0 of 22 over 45 is at 0.5 * 45 / 22 - 0.5 =
        // 0.52, so texels 0 and 1 are mixed with 0.52 of the second. As `larger` is at least
        // `side`, the place is not negative and the cast rounds down. With one texel on both sides
        // the place is 0 and `second` stays at 0.
        Between(std::uint64_t index, std::uint64_t side, std::uint64_t larger) {
            const double place = (double(index) + 0.5) * double(larger) / double(side) - 0.5;
            first = std::uint64_t(place);
            second = std::min(first + 1, larger - 1);
            share = place - double(first);
        }
        std::uint64_t first, second;
        double share;
    };
    for (const auto& [name, type, size] : cases) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = type;
        descriptor->pixelFormat = TLQPixelFormatR32F;
        descriptor->width = size.width;
        descriptor->height = size.height;
        descriptor->depth = size.depth;
        descriptor->mipmapLevelCount = levels;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        Level larger{size, std::vector<float>(size.width * size.height * size.depth)};
        for (std::size_t i = 0; i < larger.texels.size(); ++i) {
            // A pattern that jumps from texel to texel: 0, 37, 74, 10 and so on, each divided by
            // 101. The values stay below 1, so the precision below is a share of the full range.
            larger.texels[i] = float(i * 37 % 101) / 101;
        }
        texture->replaceRegion({{}, size}, 0, 0, larger.texels.data(), larger.rowBytes(),
                               larger.rowBytes() * size.height);
        run([&](auto& encoder) { encoder.generateMipmapsForTexture(texture.get()); });
        for (std::uint64_t i = 1; i < levels; ++i) {
            const auto side = [&](std::uint64_t length) {
                return std::max(length >> i, std::uint64_t{1});
            };
            Level level{{side(size.width), side(size.height), side(size.depth)}, {}};
            const auto& [width, height, depth] = level.size;
            level.texels.resize(width * height * depth);
            texture->getBytes(level.texels.data(), level.rowBytes(), level.rowBytes() * height,
                              {{}, level.size}, i, 0);
            const auto& from = larger.size;
            for (std::uint64_t next = 0; next < level.texels.size(); ++next) {
                // x runs fastest, then y, then z, as the level was read back without gaps.
                const auto x = next % width, y = next / width % height, z = next / width / height;
                const Between column(x, width, from.width), row(y, height, from.height),
                    slice(z, depth, from.depth);
                // Mixes along x in one row; inSlice does the same along y with two such rows, and
                // the check along z with two slices. That makes eight texels for a volume; for a
                // flat texture both slices are the same one.
                const auto inRow = [&](std::uint64_t py, std::uint64_t pz) {
                    const auto* const texels = &larger.texels[(pz * from.height + py) * from.width];
                    return std::lerp(double(texels[column.first]), double(texels[column.second]),
                                     column.share);
                };
                const auto inSlice = [&](std::uint64_t pz) {
                    return std::lerp(inRow(row.first, pz), inRow(row.second, pz), row.share);
                };
                constexpr double precision = 0.01;  // samplers count in 256 steps
                ASSERT_NEAR(level.texels[next],
                            std::lerp(inSlice(slice.first), inSlice(slice.second), slice.share),
                            precision)
                    << name << ", level " << i << ": " << x << ' ' << y << ' ' << z;
            }
            // The next level is checked against what the GPU wrote here, not against computed
            // values, so that small errors do not add up from level to level.
            larger = std::move(level);
        }
    }
}

}  // namespace
}  // namespace Zarn
