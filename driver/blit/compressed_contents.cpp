// What blit encoders do with textures whose levels are stored compressed: for readers that know the
// compression, for those that do not, and for contents that nobody needs.
#include <algorithm>
#include <iterator>
#include <vector>

#include "driver/blit/blit_context.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fenwor_texture.h"

namespace Zarn {
namespace {

/// Whether the level can be stored both ways without a loss.
bool isLossless(const BlitTexturePlace& place) {
    return place.isCompressed() && place.impl().footprint() == ZarnTextureFootprint::lossless;
}

}  // namespace

/// The headers of all levels and slices lie together, so that most textures take a single fill.
void BlitContext::fillHeaders(std::span<const BlitTexturePlace> levels, std::uint32_t plane,
                              std::uint8_t header) {
    std::vector<GPUVirtualAddressRange> ranges;
    for (auto place : levels) {
        place.plane = plane;
        for (std::uint32_t i = 0; i < place.levelSize().depth; ++i) {
            ranges.push_back(metadataRange(place.impl(), place.inLayout(i)));
        }
    }
    std::ranges::sort(ranges, {}, &GPUVirtualAddressRange::start);
    for (auto next = ranges.begin(); next != ranges.end();) {
        auto range = *next;
        while (++next != ranges.end() && next->start == range.end()) range.length += next->length;
        _commands.fillBuffer({&levels.front().texture, range.start}, range.length, {&header, 1});
    }
}

/// The data are rewritten in place, and all macroblocks marked as uncompressed.
void BlitContext::optimizeContentsForUncompressedAccess(std::span<const BlitTexturePlace> levels) {
    const auto uncompressed =
        ZarnTextureCompressionSettings{}.set<ZarnTextureCompressionSettings::Off>();
    std::vector<BlitTexturePlace> rewritten;
    for (auto place : levels) {
        const auto& texture = place.impl();
        if (texture.params.storageMode != TLQStorageModeShared || !isLossless(place)) continue;
        rewritten.push_back(place);
        const auto size = texture.levelSize(place.layoutLevel());
        for (; place.plane < texture.format.planeCount; ++place.plane) {
            const auto format = formatOf(place, aliasOf(place, BlitFormatAliasType::layout));
            const auto from = viewOf(place, format), to = viewOf(place, format, uncompressed);
            for (std::uint32_t i = 0; i < size.depth; ++i) {
                _commands.blit({.destination = {&place.texture, &to, i},
                                .source = {&place.texture, &from, i},
                                .region = {size.width, size.height},
                                .format = format,
                                .samples = format.samples});
            }
        }
    }
    if (rewritten.empty()) return;
    const auto& headers = *rewritten.front().impl().compressionMetadata();
    for (std::uint32_t plane = 0; plane < headers.planeCount(); ++plane) {
        fillHeaders(rewritten, plane, std::uint8_t(headers.getMetadataUncompressedValue(plane)));
    }
}

/// What the GPU writes it compresses, also when it reads the same.
void BlitContext::optimizeContentsForCompressedAccess(std::span<const BlitTexturePlace> levels) {
    for (const auto& place : levels) {
        const auto& params = place.impl().params;
        const bool others = params.storageMode == TLQStorageModeShared ||
                            (params.usage & TLQTextureUsageShaderWrite);
        if (others && isLossless(place)) copyTextureRegion(place, place, place.levelSize());
    }
}

void BlitContext::invalidateCompressedTexture(std::span<const BlitTexturePlace> levels) {
    std::vector<BlitTexturePlace> compressed;
    std::ranges::copy_if(levels, std::back_inserter(compressed), &BlitTexturePlace::isCompressed);
    if (compressed.empty()) return;
    const auto planes = compressed.front().impl().compressionMetadata()->planeCount();
    for (std::uint32_t plane = 0; plane < planes; ++plane) fillHeaders(compressed, plane, 0);
}

}  // namespace Zarn
