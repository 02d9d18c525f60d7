/// Mipmaps of flat textures. A render pass makes as many levels at once as fit into its tiles, for
/// all slices.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/hardware/blit_program_words.h"

class GantrelTellanResource;

namespace Zarn {

class ContextCommon;
class Texture;
struct ZarnFastRenderCommandRec;

/// What one pass makes. Levels count from the texture's first.
struct MipmapPass {
    BlitFragmentWord::Source program;
    std::uint32_t sourceLevel, levelCount;
};
/// For all levels of a texture that shows so many.
std::vector<MipmapPass> mipmapPasses(const Texture& texture, std::uint32_t levelCount);

/// `view` shows all levels and slices. Leaves the record open; whoever calls it binds the resource.
ZarnFastRenderCommandRec& renderMRCDownsample(ContextCommon& common, GantrelTellanResource& texture,
                                              const Texture& view, const MipmapPass& pass,
                                              std::uint64_t encoderIdentifier);

}  // namespace Zarn
