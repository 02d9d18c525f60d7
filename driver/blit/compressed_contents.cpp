// What blit encoders do with textures whose levels are stored compressed: for readers that know the
// compression, for those that do not, and for contents that nobody needs.
#include <vector>

#include "driver/blit/blit_context.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fenwor_texture.h"

namespace Zarn {
namespace {

/// Whether the level can be stored both ways without a loss.
bool isLossless(const Texture& texture, std::uint32_t level) {
    return level < texture.compressedLevelCount() &&
           texture.footprint() == ZarnTextureFootprint::lossless;
}

}  // namespace

void BlitContext::fillMetadata(const BlitTexturePlace& place, std::uint8_t header) {
    const auto& texture = place.impl();
    const auto level = place.layoutLevel();
    const auto& metadata = *texture.compressionMetadata();
    auto view = metadata.getTextureViewForBlit(level, place.plane);
    const auto size = view.levelSize(view.params.baseLevel);
    // Programs copy the bytes as they stand in the view.
    const std::vector<std::uint8_t> headers(view.format.bytesPerElement(), header);
    const auto format = BlitUtil::getTextureViewFormat(
        {view.format.bytesPerElement(), 1, view.params.pixelFormat}, BlitFormatAliasType::layout);
    for (std::uint32_t i = 0; i < texture.levelSize(level).depth; ++i) {
        view.setAddresses(
            metadata.plane(place.plane).texture.getGPUVirtualAddress(place.slice, level, i),
            nullptr);
        _commands.blit({.destination = {&place.texture, &view},
                        .region = {size.width, size.height},
                        .format = format,
                        .texel = headers});
    }
}

/// The data are rewritten in place, and all macroblocks marked as uncompressed.
void BlitContext::optimizeContentsForUncompressedAccess(const BlitTexturePlace& wanted) {
    auto place = wanted;
    const auto& texture = place.impl();
    const auto level = texture.params.baseLevel + place.level;
    if (texture.params.storageMode != TLQStorageModeShared || !isLossless(texture, level)) return;
    const auto size = texture.levelSize(level);
    const auto uncompressed =
        ZarnTextureCompressionSettings{}.set<ZarnTextureCompressionSettings::Off>();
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
        const auto headers =
            texture.compressionMetadata()->getMetadataUncompressedValue(place.plane);
        fillMetadata(place, std::uint8_t(headers));
    }
}

/// What the GPU writes it compresses, also when it reads the same.
void BlitContext::optimizeContentsForCompressedAccess(const BlitTexturePlace& place) {
    const auto& texture = place.impl();
    const auto level = texture.params.baseLevel + place.level;
    const bool others = texture.params.storageMode == TLQStorageModeShared ||
                        (texture.params.usage & TLQTextureUsageShaderWrite);
    if (!others || !isLossless(texture, level)) return;
    const auto size = texture.levelSize(level);
    copyTextureRegion(place, place, {size.width, size.height, size.depth});
}

void BlitContext::invalidateCompressedTexture(const BlitTexturePlace& wanted) {
    auto place = wanted;
    const auto& texture = place.impl();
    if (texture.params.baseLevel + place.level >= texture.compressedLevelCount()) return;
    for (; place.plane < texture.format.planeCount; ++place.plane) fillMetadata(place, 0);
}

void BlitContext::eachLevel(ZarnFenworFamilyTexture& texture,
                            void (BlitContext::*operation)(const BlitTexturePlace&)) {
    for (std::uint32_t slice = 0; slice < texture.impl()->sliceCount(); ++slice) {
        for (std::uint32_t level = 0; level < texture.mipmapLevelCount(); ++level) {
            (this->*operation)({texture, slice, level});
        }
    }
}

}  // namespace Zarn
