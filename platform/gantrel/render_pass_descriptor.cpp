/// The checks of a render pass. They are here because textures are: the descriptor only names them.
#include <algorithm>

#include "platform/gantrel/device.h"
#include "platform/gantrel/texture.h"

namespace {

struct Image {
    const GantrelTellanTexture* texture;
    std::uint64_t level, slice, depthPlane;

    std::uint64_t width() const { return std::max<std::uint64_t>(texture->width() >> level, 1); }
    std::uint64_t height() const { return std::max<std::uint64_t>(texture->height() >> level, 1); }

    bool exists() const {
        const auto type = texture->textureType();
        const bool isCube = type == TLQTextureTypeCube || type == TLQTextureTypeCubeArray;
        const auto slices = texture->arrayLength() * (isCube ? 6 : 1);
        return level < texture->mipmapLevelCount() && slice < slices &&
               depthPlane < std::max<std::uint64_t>(texture->depth() >> level, 1);
    }
};

Image imageOf(const TLQRenderPassAttachmentDescriptor& attachment) {
    return {attachment.texture.get(), attachment.level, attachment.slice, attachment.depthPlane};
}
Image resolveOf(const TLQRenderPassAttachmentDescriptor& attachment) {
    return {attachment.resolveTexture.get(), attachment.resolveLevel, attachment.resolveSlice,
            attachment.resolveDepthPlane};
}

/// The GPU is told one size for depth and stencil, and for what they are resolved to.
bool haveOneSize(const TLQRenderPassAttachmentDescriptor& depth,
                 const TLQRenderPassAttachmentDescriptor& stencil) {
    const auto first = imageOf(depth.texture ? depth : stencil);
    const Image images[] = {imageOf(stencil), resolveOf(depth), resolveOf(stencil)};
    return std::ranges::all_of(images, [&](const Image& image) {
        return !image.texture ||
               (image.width() == first.width() && image.height() == first.height());
    });
}

/// The GPU finds depth and stencil by their address alone. What lies there must be the image.
bool hasPageTable(const TLQRenderPassAttachmentDescriptor& attachment) {
    constexpr std::uint64_t pageTable = 2;
    const auto has = [](const GantrelTellanTexture* texture) {
        return texture && texture->isSparse() && texture->sparseTextureTier() == pageTable;
    };
    return has(attachment.texture.get()) || has(attachment.resolveTexture.get());
}

}  // namespace

bool TLQRenderPassDescriptor::validate(GantrelTellanDevice* device, std::uint64_t* width,
                                       std::uint64_t* height) const {
    constexpr std::uint64_t maxTileSize = 32, maxSampleLength = 128;
    const auto isSupported = [&](std::uint64_t sampleCount) {
        return sampleCount == 0 || TLQSupportsSampleCount(device, sampleCount);
    };
    if (tileWidth > maxTileSize || tileHeight > maxTileSize ||
        imageblockSampleLength > maxSampleLength || !isSupported(defaultRasterSampleCount) ||
        !isSupported(defaultColorSampleCount) ||
        threadgroupMemoryLength > device->maxThreadgroupMemoryLength()) {
        return false;
    }
    std::uint64_t commonWidth = ~0ull, commonHeight = ~0ull;
    const auto fits = [&](const TLQRenderPassAttachmentDescriptor& attachment) {
        if (!attachment.texture) return !attachment.resolveTexture;
        const auto image = imageOf(attachment);
        if (!image.exists()) return false;
        commonWidth = std::min(commonWidth, image.width());
        commonHeight = std::min(commonHeight, image.height());
        if (!attachment.resolveTexture) return true;
        const auto resolve = resolveOf(attachment);
        return resolve.exists() && resolve.texture->sampleCount() == 1 &&
               resolve.width() >= image.width() && resolve.height() >= image.height();
    };
    if (!std::all_of(colorAttachments.begin(), colorAttachments.end(), fits) ||
        !fits(depthAttachment) || !fits(stencilAttachment) ||
        !haveOneSize(depthAttachment, stencilAttachment) || hasPageTable(depthAttachment) ||
        hasPageTable(stencilAttachment)) {
        return false;
    }
    if (commonWidth != ~0ull) {
        *width = commonWidth;
        *height = commonHeight;
    }
    return true;
}
