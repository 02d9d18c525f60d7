/// Plays render passes in their two halves: first the vertices of all draws, in the order of the
/// control stream; then the pixels, between the programs that begin and end the tiles. In front of
/// one of their draws, most passes are interrupted. Programs with a closure do their work; nothing
/// is rasterized, so a closure stands for all vertices, all pixels or all tiles at once.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/hardware/kernel_records.h"
#include "driver/hardware/raster_state_words.h"
#include "platform/gpu/record_check.h"
#include "platform/gpu/state_load.h"

namespace platform::gpu {

/// What a draw leaves to the second half of its pass. It covers all pixels.
struct DrawnPixels {
    ProgramStart program;
    bool isShaded;
    Zarn::RasterControl control;  ///< whether and how they are counted
    std::uint64_t countIndex;     ///< of their number, among the results of the pass
};
using PixelWork = std::vector<DrawnPixels>;

/// Faults go to `record`, whose resources are all that programs may touch. The first one ends the
/// pass.
PixelWork playVertices(RecordCheck& record, const Zarn::ZarnRenderCommandRec& body);
void playPixels(RecordCheck& record, const Zarn::ZarnRenderCommandRec& body,
                const PixelWork& pixels);
/// Behind a pass: depth and stencil are copied or resolved.
void playFastRender(RecordCheck& record, const Zarn::ZarnFastRenderCommandRec& body);

}  // namespace platform::gpu
