/// How the GPU reaches the attachments of a render pass: the states through which it loads and
/// stores colours, and the surfaces of depth and stencil. Nothing here depends on what the pass
/// draws.
#pragma once

#include <cstdint>

#include "driver/hardware/image_state_words.h"
#include "driver/hardware/kernel_records.h"
#include "driver/hardware/pixel_back_end_words.h"
#include "driver/hardware/tile_program_arguments.h"
#include "driver/render/framebuffer_driver_config.h"

namespace Zarn {

/// Programs see one level, and cubes as layers.
ImageState loadState(const AttachmentImage& image);

struct StoreOptions {
    std::uint32_t layerCount = 1;  ///< of the pass
    bool gammaInTile = false;      ///< the program of the tile encodes it already
    bool packed = false;           ///< integers of 10 and 2 bits, stored as they lie in the tile
    bool accessPattern = false;    ///< as the texture asks for it
};
PixelBackEndState storeState(const AttachmentImage& image, const StoreOptions& options);

/// Textures may be stored rotated, and attachments upside down.
AttachmentTransform attachmentTransform(const Texture& texture, bool flipped);
/// The layer or depth plane that is drawn to.
float attachmentLayer(const AttachmentImage& image);

/// In bytes, between the layers that a pass with several of them draws to; 0 without layers.
std::uint64_t layerDistance(const Texture& texture, std::uint32_t plane);

/// One aspect of a depth-stencil texture. `plane` is that of its memory.
DepthStencilSurface depthStencilSurface(const AttachmentImage& image, std::uint32_t plane);

}  // namespace Zarn
