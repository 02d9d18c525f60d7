/// CPU copies of compressed texture regions. One walk over macroblocks serves every pixel format,
/// sample count, footprint and memory order, reading and writing; `region_copy` calls it for the
/// levels that have compression metadata.
#pragma once

#include "driver/texture_access/texture_description.h"

namespace Zarn {

/// Copies `region` of one level between its macroblocks and the rows of `client`, 2D and 3D alike;
/// nothing for a texture whose combination of settings has no codec. The region lies inside the
/// level, and the client's pitches are given, not 0. Do not call it from work that runs on the
/// device's queue for partly covered macroblocks. False when pixels were not copied.
bool copyCompressedRegion(const TextureDescription& texture, const LevelMemory& level,
                          const TextureRegion& region, const ClientImage& client,
                          CopyDirection direction);

}  // namespace Zarn
