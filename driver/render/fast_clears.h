/// A pass that only clears its attachments needs no tiles. For each image, points are drawn whose
/// vertex programs write what stands for its compressed macroblocks: headers that say "all texels
/// are the same", and then that texel.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "driver/render/framebuffer_driver_config.h"

namespace Zarn {

class ContextCommon;
class Framebuffer;
class RenderUSCStateLoader;
class SpillInfoGen2;

struct ClearedImage {
    std::size_t attachment;
    AttachmentImage image;    ///< its own, or what it is resolved to
    std::uint32_t plane = 0;  ///< of the texture
    std::array<std::uint8_t, 16> texel{};
    std::uint32_t texelBytes = 0;
};

/// What is in memory when nothing was drawn: cleared attachments that are kept, and their resolve
/// targets. None when the pass must be rendered for it. Store actions must be final.
std::vector<ClearedImage> clearsWithoutRendering(const Framebuffer& framebuffer);

/// Fills the control stream of a record that has nothing else to do. `spill`: of its tiling half.
void drawFastClears(const std::vector<ClearedImage>& images, ContextCommon& common,
                    RenderUSCStateLoader& loader, SpillInfoGen2& spill);

}  // namespace Zarn
