/// Blits that are drawn. Compute programs cannot write textures with several samples, so each blit
/// of these is a render pass of its own, in a record without vertices: a single rectangle.
#pragma once

#include <cstdint>

#include "platform/gantrel/texture.h"

namespace Zarn {

class ContextCommon;
struct Blit;
struct ZarnFastRenderCommandRec;

namespace BlitUtil {

/// Kernels cannot blit textures with several samples. There may be none.
inline bool takesRenderPass(const GantrelTellanTexture* texture) {
    return texture && texture->sampleCount() > 1;
}

}  // namespace BlitUtil

/// Leaves the record open. In a buffer, or in a texture with fewer samples, the samples of a texel
/// lie side by side. Whoever calls it binds the resources of both sides.
ZarnFastRenderCommandRec& renderBlit(ContextCommon& common, const Blit& blit,
                                     std::uint64_t encoderIdentifier);

}  // namespace Zarn
