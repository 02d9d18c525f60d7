/*
 * Splits the making of mipmaps into render passes and encodes such a pass as a single draw.
 * `mipmapPasses` plans from level sizes and macroblocks; each later pass reads the last level that
 * the one before it made, so they have to run in the order of the list. `renderMRCDownsample`
 * takes one entry, sizes a framebuffer after the first level to be made and covers it with one
 * triangle.
 */
#include "driver/blit/downsample.h"

#include <algorithm>
#include <array>
#include <bit>
#include <span>

#include "driver/blit/blit_launch.h"
#include "driver/blit/fast_draw.h"
#include "driver/blit/render_blits.h"
#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/hardware/fast_render_words.h"
#include "driver/render/framebuffer.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/submission/context_common.h"

namespace Zarn {

using Program = BlitFragmentWord;

/// A program goes on as long as its tile has all texels that the next level needs, and makes whole
/// macroblocks of it.
std::vector<MipmapPass> mipmapPasses(const Texture& texture, std::uint32_t levelCount) {
    constexpr std::uint32_t log2TileSide = 5;
    const auto block = texture.getMacroblockDimensions();
    // With macroblocks of 16 by 16 this is 5 - 4 = 1: a side of 32 texels still holds a whole
    // macroblock after one halving, but not after two.
    const auto most = log2TileSide - ceilLog2(std::max({block.width, block.height, 1u}));

    std::vector<MipmapPass> passes;
    // A texture of 256 by 256 with 9 levels and macroblocks of 16 by 16 takes two passes: the
    // first reads level 0 and makes 1 and 2, the second reads level 2 and makes 3 to 8. One level
    // or none gives no pass.
    for (std::uint32_t source = 0; source + 1 < levelCount;) {
        const auto level = source + 1, behind = levelCount - level - 1;
        const auto [width, height, depth] = texture.levelSize(texture.params.baseLevel + level);
        const bool isHalved = std::has_single_bit(width) && std::has_single_bit(height);
        // From here on the level fits into 32 by 32 texels, so one pass makes all that remain.
        if (std::max(width, height) <= 1u << log2TileSide) {
            passes.push_back({!isHalved         ? Program::mipmaps
                              : width == height ? Program::mipmapsInTwoParts
                                                : Program::halvedMipmaps,
                              source, levelCount - level});
            break;
        }
        // A side that is no power of two goes on only while it halves evenly: 100 allows two
        // halvings, down to 25, and 75 allows none.
        const auto halvings = [&](std::uint32_t side) {
            return std::has_single_bit(side) ? most : std::uint32_t(std::countr_zero(side));
        };
        const auto more = std::min({most, behind, halvings(width), halvings(height)});
        // Only a power of two can be shifted down to nothing: a height of 2 with `most` at 2 gives
        // 2 >> 2 = 0.
        const bool isNarrow = height >> halvings(height) == 0 || width >> more == 0;
        passes.push_back(
            {isNarrow ? Program::halvedMipmaps : Program::mipmapsInTwoParts, source, 1 + more});
        source = level + more;
    }
    return passes;
}

ZarnFastRenderCommandRec& renderMRCDownsample(ContextCommon& common, GantrelTellanResource& texture,
                                              const Texture& view, const MipmapPass& pass,
                                              std::uint64_t encoderIdentifier) {
    const auto level = pass.sourceLevel + 1, baseLevel = view.params.baseLevel;
    const auto [width, height, depth] = view.levelSize(baseLevel + level);
    // Targets only give the tiles their memory: the pass neither loads nor stores them.
    const AttachmentImage target{&texture, &view};
    const AttachmentImage targets[] = {target, target};
    const auto targetCount = pass.program == Program::mipmapsInTwoParts ? 2u : 1u;
    const FramebufferDriverConfig config({targets, targetCount}, {});
    Framebuffer framebuffer(common.device.runtimeDevice, config, width, height, true);

    const auto& tile = framebuffer.geometry;
    constexpr auto start = RectangleCorner::place(0);
    // Legs of twice the sides put the long edge on or beyond the level's far corner, so one
    // triangle covers the whole rectangle. Rounding up only enlarges it: with tiles 32 wide, a
    // width of 100 gives 200, then 224.
    const CoveringTriangle triangle{
        {{{start, start, {}},
          {RectangleCorner::place(roundUp(2 * width, tile.tileWidth)), start, {}},
          {start, RectangleCorner::place(roundUp(2 * height, tile.tileHeight)), {}}}}};
    std::array<std::uint32_t, 4> ones;  // the last one lies behind those of the corners
    // The rotation moves the sign into the lowest bit: 1.0f is 0x3F800000 and becomes 0x7F000000.
    ones.fill(std::rotl(std::bit_cast<std::uint32_t>(1.0f), 1));
    // `level` counts from `baseLevel`, which goes along separately. The table must stay as large
    // as `BlitFragmentDriverTable`, or the `bit_cast` below does not compile.
    const MipmapDriverTable driver{.baseLevel = baseLevel,
                                   .level = level,
                                   .width = width,
                                   .height = height,
                                   .levelCount = pass.levelCount,
                                   .sliceCount = view.sliceCount()};
    // The draw holds spans into `ones` and `triangle`, which end with this function, so nothing
    // may keep them beyond it.
    const FastDraw draw{.program = Program{}
                                       .set<Program::Operation>(pass.program)
                                       .set<Program::Samples>(1)
                                       .set<Program::IsArray>(view.layout.isArray()),
                        .driver = std::bit_cast<BlitFragmentDriverTable>(driver),
                        .texture = describeTexture(0, view.imageState(), view.pixelBackEndState()),
                        .sampler = mipmapSampler(),
                        .triangles = {.count = 1,
                                      .corners = 3,
                                      .inputBytes = sizeof(ones[0]),
                                      .inputs = std::as_bytes(std::span(ones)),
                                      .order = std::as_bytes(std::span(coveringTriangles)),
                                      .places = std::as_bytes(std::span(&triangle, 1)),
                                      .coverPass = true}};
    return renderOnce(common, framebuffer, draw, encoderIdentifier);
}

}  // namespace Zarn
