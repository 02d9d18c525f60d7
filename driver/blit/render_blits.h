/// Blits that are drawn. Compute programs cannot write textures with several samples, so each blit
/// of these is a render pass of its own, in a record without vertices: a single rectangle.
#pragma once

#include <cstdint>

#include "platform/gantrel/texture.h"

namespace Zarn {

class ContextCommon;
class Framebuffer;
struct Blit;
struct FastDraw;
struct ZarnFastRenderCommandRec;

namespace BlitUtil {

/// Kernels cannot blit textures with several samples. There may be none.
inline bool takesRenderPass(const GantrelTellanTexture* texture) {
    return texture && texture->sampleCount() > 1;
}

}  // namespace BlitUtil

// Both leave the record open. Whoever calls them identifies the record, and binds the resources of
// both sides.

/// In a buffer, or in a texture with fewer samples, the samples of a texel lie side by side.
ZarnFastRenderCommandRec& renderBlit(ContextCommon& common, const Blit& blit,
                                     std::uint64_t encoderIdentifier);
/// A pass that is just this draw: for such a blit, or for mipmaps.
ZarnFastRenderCommandRec& renderOnce(ContextCommon& common, Framebuffer& framebuffer,
                                     const FastDraw& draw, std::uint64_t encoderIdentifier);

}  // namespace Zarn
