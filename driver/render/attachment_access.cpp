/*
 * Turns an attachment image, that is a texture with a level, slice and depth plane, into what the
 * hardware and the tile programs take. Colours get a state for loading and one for storing, both
 * derived from the texture's own state and narrowed to the attachment. Transform and layer tell
 * where drawing lands. Depth and stencil are described plane by plane, with compression headers
 * where the level has them. The functions keep no state and can be called in any order.
 */
#include "driver/render/attachment_access.h"

#include "driver/hardware/depth_stencil_buffer_words.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/pixel_back_end_state.h"

namespace Zarn {
namespace {

bool isCube(const Texture& texture) {
    return texture.layout.dimension == ZarnHardwareTextureDimension::cube;
}

/// The compression headers of a plane; none where the level has none.
const Texture* metadataOf(const AttachmentImage& image, std::uint32_t plane) {
    const auto& texture = *image.texture;
    // Levels are compressed from the first one on: with 3 compressed levels, level 2 has headers
    // and level 3 has none. The test comes before the metadata is touched.
    if (image.layoutLevel() >= texture.compressedLevelCount()) return nullptr;
    return &texture.compressionMetadata()->plane(plane).texture;
}

}  // namespace

ImageState loadState(const AttachmentImage& image) {
    const auto& texture = *image.texture;
    auto [shapeWord, memoryWord, third] = texture.imageState();
    auto shape = ImageShape::fromRaw(shapeWord);
    auto memory = ImageMemory::fromRaw(memoryWord);
    // First and last level are the same, which leaves a single level visible.
    shape.set<ImageShape::FirstLevel>(image.layoutLevel())
        .set<ImageShape::LastLevel>(image.layoutLevel());
    if (isCube(texture)) {
        shape.set<ImageShape::Kind>(std::uint64_t(ImageKind::d2Array));
        // The field takes the last index, not the count: a single cube with 6 slices gets 5.
        memory.set<ImageMemory::Extent>(texture.sliceCount() - 1);
    }
    return {shape.raw(), memory.raw(), third};
}

PixelBackEndState storeState(const AttachmentImage& image, const StoreOptions& options) {
    const auto& texture = *image.texture;
    auto fields = PBEStateEncoderGen7::StateFields::of(texture);
    fields.renderTarget = true;
    fields.layerCount = options.layerCount;
    // The address is that of level 0, because the level is given separately in `fields.level`.
    // Depth and stencil surfaces instead have the level in their address.
    fields.levelAddress = texture.getGPUVirtualAddress(image.slice, 0, image.depthPlane);
    // The headers must move to the same slice and depth plane as the pixels. Textures without
    // metadata keep their zero.
    if (fields.metadataAddress) {
        fields.metadataAddress =
            texture.compressionMetadata()->plane(0).texture.getGPUVirtualAddress(image.slice, 0,
                                                                                 image.depthPlane);
    }
    fields.level = image.layoutLevel();
    fields.firstLayer = image.slice;
    fields.firstDepthSlice = image.depthPlane;
    fields.hasAccessPattern = fields.hasAccessPattern && options.accessPattern;
    fields.linearOption = image.flipped;  // the last row first
    // Otherwise the curve would be applied a second time to what the tile program has encoded.
    if (options.gammaInTile) fields.encodesGamma = false;
    if (options.packed) {
        constexpr std::uint32_t twoWordsOf16Bits = 35;
        fields.formatCode = twoWordsOf16Bits;
        fields.componentType = eZarnTextureFormatComponentType::sint;
        fields.swizzle = "RGBA";
    } else {
        const bool isAlpha = texture.format.swizzle == ChannelMap("000R");
        fields.swizzle = isAlpha ? ChannelMap("RRRR") : texture.format.storeSwizzle;
    }
    return fields.encode();
}

AttachmentTransform attachmentTransform(const Texture& texture, bool flipped) {
    const auto size = texture.gpuSize();
    const float width = float(size.width), height = float(size.height);
    // Indexed by the texture's rotation. A point goes to (a·x + c·y + offsetX, b·x + d·y +
    // offsetY), so entry 2 takes (0, 0) to (width, height).
    const AttachmentTransform byRotation[] = {{1, 0, 0, 1, 0, 0},
                                              {0, 1, -1, 0, height, 0},
                                              {-1, 0, 0, -1, width, height},
                                              {0, -1, 1, 0, 0, width},
                                              {0, 1, 1, 0, 0, 0}};
    auto transform = byRotation[texture.params.rotation];
    // Puts height − y in place of y. Without rotation, d = 1 becomes −1 and offsetY becomes the
    // height, so row 0 lands at the bottom.
    if (flipped) {
        transform.offsetX += transform.c * height;
        transform.offsetY += transform.d * height;
        transform.c = -transform.c;
        transform.d = -transform.d;
    }
    return transform;
}

float attachmentLayer(const AttachmentImage& image) {
    const auto& texture = *image.texture;
    if (texture.layout.dimension == ZarnHardwareTextureDimension::d3)
        return float(image.depthPlane);
    return texture.layout.isArray() || isCube(texture) ? float(image.slice) : 0;
}

// ---- Depth and stencil

std::uint64_t layerDistance(const Texture& texture, std::uint32_t plane) {
    if (!texture.layout.isArray() && !isCube(texture)) return 0;
    // Passes draw to the faces of a cube as separate layers, so the size of a whole cube is
    // divided among its faces.
    return texture.getGPULayerSize(plane) / texture.faceCount();
}

namespace {

std::uint64_t addressWord(std::uint64_t address) {
    return DepthStencilAddress{}.set<DepthStencilAddress::Address>(address).raw();
}

}  // namespace

DepthStencilSurface depthStencilSurface(const AttachmentImage& image, std::uint32_t plane) {
    const auto& texture = *image.texture;
    const auto level = image.layoutLevel();
    // Starts at zero, so the metadata words stay zero for levels without headers.
    DepthStencilSurface surface{};
    surface.address = addressWord(texture.getGPUVirtualAddress(image.slice, level, 0, plane));
    surface.stride = DepthStencilStride::of(layerDistance(texture, plane)).raw();
    if (const auto* metadata = metadataOf(image, plane)) {
        surface.metadata = addressWord(metadata->getGPUVirtualAddress(image.slice, level, 0));
        // `metadata` is already the texture of the chosen plane, hence plane 0 here.
        surface.metadataStride = DepthStencilMetadataStride::of(layerDistance(*metadata, 0)).raw();
    }
    return surface;
}

}  // namespace Zarn
