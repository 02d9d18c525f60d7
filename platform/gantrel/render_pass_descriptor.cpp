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
        const Image image{attachment.texture.get(), attachment.level, attachment.slice,
                          attachment.depthPlane};
        if (!image.exists()) return false;
        commonWidth = std::min(commonWidth, image.width());
        commonHeight = std::min(commonHeight, image.height());
        if (!attachment.resolveTexture) return true;
        const Image resolve{attachment.resolveTexture.get(), attachment.resolveLevel,
                            attachment.resolveSlice, attachment.resolveDepthPlane};
        return resolve.exists() && resolve.texture->sampleCount() == 1 &&
               resolve.width() >= image.width() && resolve.height() >= image.height();
    };
    if (!std::all_of(colorAttachments.begin(), colorAttachments.end(), fits) ||
        !fits(depthAttachment) || !fits(stencilAttachment)) {
        return false;
    }
    if (commonWidth != ~0ull) {
        *width = commonWidth;
        *height = commonHeight;
    }
    return true;
}
