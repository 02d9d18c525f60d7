// Fills of textures, whole macroblocks at once where they are compressed, and mipmaps.
#include <algorithm>
#include <array>
#include <vector>

#include "driver/blit/blit_context.h"
#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fast_clear.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/submission/encoder_trace.h"
#include "platform/tellan/tlq_error.h"

namespace Zarn {

namespace {

/// A macroblock at the edge of the level is whole when the region reaches the edge too.
MacroblockArea macroblocksInside(const BlitTexturePlace& place, const TLQSize& size) {
    // An empty area sends the whole region to the texel fills.
    const auto& texture = place.impl();
    if (!canClearMacroblocks(texture, place.layoutLevel())) return {};
    const auto block = texture.getMacroblockDimensions();
    const auto level = place.levelSize();
    const auto inside = [](std::uint64_t start, std::uint64_t length, std::uint64_t end,
                           std::uint32_t unit, std::uint32_t& first, std::uint32_t& count) {
        // With blocks of 16 and a level 100 wide, a region from 20 to 100 reaches the edge: it
        // stops at block 7, starts at block 2 and has 5. Ending at 90 it stops at block 5 and has
        // 3. A region inside a single block gives a stop before the first, hence zero.
        const auto stop = start + length == end ? divideUp(end, unit) : (start + length) / unit;
        first = std::uint32_t(divideUp(start, unit));
        count = stop > first ? std::uint32_t(stop - first) : 0;
    };
    MacroblockArea area;
    inside(place.origin.x, size.width, level.width, block.width, area.firstColumn, area.columns);
    inside(place.origin.y, size.height, level.height, block.height, area.firstRow, area.rows);
    return area;
}

/// Whole macroblocks are cleared, and what they leave of the region is filled texel by texel.
struct TextureFill {
    TextureFill(const BlitTexturePlace& place, const TLQSize& size);

    BlitFormat format;  ///< of the texels
    MacroblockArea cleared;
    // The strips around the cleared area, in elements. Those that are not needed stay empty and
    // are skipped.
    std::array<BlitRegion, 4> filled{};
};

// Splits the region without recording anything, so canFillWithKernels can ask for the same split
// that fillTexture will use.
TextureFill::TextureFill(const BlitTexturePlace& place, const TLQSize& size)
    : cleared(macroblocksInside(place, size)) {
    const auto& texture = place.impl();
    // Two samples of 16 bytes make 32 bytes for one texel, which formatOf has to be told.
    const bool wide = texture.params.sampleCount == 2 && texture.format.bytesPerElement() == 16;
    format = formatOf(place, aliasOf(place, BlitFormatAliasType::size), wide);
    const auto region = regionOf(texture, size);
    const auto [x, y] = elementsAt(place);
    if (!cleared.any()) {
        filled[0] = {region.width, region.height, x, y};
        return;
    }
    const auto block = texture.getMacroblockDimensions();
    const auto left = cleared.firstColumn * block.width, top = cleared.firstRow * block.height;
    // The last macroblock may stick out of the level. Seven blocks of 16 end at 112 and are cut
    // back to the region's end at 100; otherwise the strip's width below would wrap around.
    const auto right = std::min(left + cleared.columns * block.width, x + region.width);
    const auto bottom = std::min(top + cleared.rows * block.height, y + region.height);
    // The upper and lower strips take the full width, the side strips only the rows between them,
    // so no texel is filled twice. A region from 20 to 100 both ways, with clearing from 32 on,
    // leaves 80 by 12 above and 12 by 68 at the left; the other two are empty.
    filled = {{{region.width, top - y, x, y},
               {region.width, y + region.height - bottom, x, bottom},
               {left - x, bottom - top, x, top},
               {x + region.width - right, bottom - top, right, top}}};
}

bool isEmpty(const BlitRegion& region) { return region.width == 0 || region.height == 0; }

}  // namespace

bool canFillWithKernels(const BlitTexturePlace& destination, const TLQSize& size) {
    const auto& texture = destination.impl();
    if (texture.params.sampleCount == 1) return true;
    // With several samples, kernels will do if the format treats a texel as a single sample, or if
    // whole macroblocks cover the region and no strip is left. The size is trimmed as in
    // fillTexture, so that both come to the same split.
    const TextureFill fill(destination, sizeInside(texture, size));
    return fill.format.samples == 1 || std::ranges::all_of(fill.filled, isEmpty);
}

// The texel must have at least one byte, because its length is used as a divisor when it is
// repeated. Strips are filled first, then the macroblocks are cleared, each one depth slice at a
// time.
void BlitContext::fillTexture(const BlitTexturePlace& destination, TLQSize size,
                              std::span<const std::uint8_t> texel) {
    const auto& texture = destination.impl();
    size = sizeInside(texture, size);
    const std::uint64_t elementBytes = destination.texelBytes();
    // The application's may be shorter, or longer than anything that there is.
    const auto repeated = [&](std::size_t bytes) {
        std::vector<std::uint8_t> whole(bytes);
        // Three bytes a, b, c stretched to eight become a b c a b c a b. Of a longer texel only
        // the beginning is used.
        for (std::size_t i = 0; i < bytes; ++i) whole[i] = texel[i % texel.size()];
        return whole;
    };
    // Such a texture is a single run of texels, so the fill becomes one of plain memory, starting
    // origin.x texels in.
    if (texture.isTextureBuffer()) {
        return _commands.fillBuffer(destination.memory() + destination.origin.x * elementBytes,
                                    size.width * elementBytes, repeated(elementBytes));
    }
    const TextureFill fill(destination, size);
    const auto view = viewOf(destination, fill.format);
    // Measured by the view's format, which may pack the texel differently from the texture's own.
    const auto whole = repeated(view.format.bytesPerElement());
    for (const auto& region : fill.filled) {
        if (isEmpty(region)) continue;
        for (std::uint64_t i = 0; i < size.depth; ++i) {
            _commands.blit({.destination = {&destination.texture, &view,
                                            std::uint32_t(destination.origin.z + i)},
                            .region = region,
                            .format = fill.format,
                            .texel = whole,
                            .samples = fill.format.samples});
        }
    }
    if (!fill.cleared.any()) return;
    const auto level = destination.layoutLevel();
    // The same for all depth slices; only the ranges in the loop below change.
    const auto clear = setupFastClearArguments(texture, level, 0, fill.cleared, whole);
    const auto& [column, row, columns, rows] = fill.cleared;
    const auto [width, height] = texture.getMacroblockDimensions();
    for (std::uint64_t i = 0; i < size.depth; ++i) {
        const auto image = destination.inLayout(std::uint32_t(destination.origin.z + i));
        const auto data = levelRange(texture, image);
        // Besides the ranges of data and metadata, the rectangle is passed in texels: 5 columns
        // from column 2 on, 16 wide, span 32 to 112. Unlike the strips it is not cut at the
        // level's edge.
        _commands.clearMacroblocks(clear, fill.cleared, destination.texture,
                                   {data,
                                    metadataRange(texture, image),
                                    {&destination.texture, data.start, column * width, row * height,
                                     (column + columns) * width, (row + rows) * height}});
    }
}

void BlitContext::generateMipmaps(ZarnFenworFamilyTexture& texture) {
    // Pixel formats by number that are refused even when canMakeMipmaps() accepts them.
    constexpr std::uint64_t excluded[] = {550, 551, 624, 625, 626, 627, 650};
    const auto& impl = *texture.impl();
    const auto levelCount = std::uint32_t(texture.mipmapLevelCount());
    if (impl.params.surface || !impl.format.canMakeMipmaps() || impl.format.isBlockCompressed() ||
        std::count(std::begin(excluded), std::end(excluded), impl.params.pixelFormat) != 0) {
        // With a single level there was nothing to make, so the refusal stays silent.
        if (levelCount > 1) {
            TLQReportFailure(0, "generateMipmapsForTexture", "The GPU cannot make such mipmaps");
        }
        return;
    }
    // What is filtered must keep its meaning.
    auto format = BlitUtil::getTextureViewFormat(
        {0, impl.params.sampleCount, impl.params.pixelFormat}, BlitFormatAliasType::values);
    // The lookup may choose another pixel format. The texture's own is put back, and the other
    // fields of the result are kept.
    format.pixelFormat = impl.params.pixelFormat;
    const bool isVolume = impl.layout.dimension == ZarnHardwareTextureDimension::d3;
    if (levelCount > 1 && !isVolume && !impl.isSparse()) {
        // A copy, so that the blits below still see A8 if drawing is declined.
        auto drawn = format;
        if (drawn.pixelFormat == TLQPixelFormatA8) drawn.pixelFormat = TLQPixelFormatR8;
        if (_commands.drawMipmaps(texture, viewOfAllLevels(texture, drawn), levelCount)) return;
    }
    _commands.trace(EncoderEvent::makesMipmaps);
    // Levels must be made in ascending order, as each is filtered from the one before it.
    for (std::uint32_t level = 1; level < levelCount; ++level) {
        for (std::uint32_t slice = 0; slice < impl.sliceCount(); ++slice) {
            const BlitTexturePlace to{texture, slice, level}, from{texture, slice, level - 1};
            const auto toView = viewOf(to, format), fromView = viewOf(from, format);
            const auto size = to.levelSize();
            // One scaled blit for each depth slice of the smaller level. The source names no slice
            // of its own.
            for (std::uint32_t i = 0; i < size.depth; ++i) {
                _commands.blit({.destination = {&texture, &toView, i},
                                .source = {&texture, &fromView},
                                .region = {std::uint32_t(size.width), std::uint32_t(size.height)},
                                .format = format,
                                .isScaled = true});
            }
        }
    }
}

}  // namespace Zarn
