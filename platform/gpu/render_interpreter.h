/// Plays render records: the programs that begin and end the tiles, and those of all draws in
/// between, in the order of the control stream. Programs with a closure do their work; nothing is
/// rasterized, so a closure stands for all vertices, all pixels or all tiles at once.
#pragma once

#include "driver/hardware/kernel_records.h"
#include "platform/gpu/record_check.h"

namespace platform::gpu {

/// Faults go to `record`, whose resources are all that programs may touch. The first one ends the
/// pass.
void playRender(RecordCheck& record, const Zarn::ZarnRenderCommandRec& body);
/// Behind a pass: depth and stencil are copied or resolved.
void playFastRender(RecordCheck& record, const Zarn::ZarnFastRenderCommandRec& body);

}  // namespace platform::gpu
