/// The only draw of a fast-render record: triangles whose corners stand in the stream itself.
#pragma once

#include <optional>

#include "driver/hardware/kernel_records.h"
#include "platform/gpu/record_check.h"
#include "platform/gpu/state_load.h"

namespace platform::gpu {

/// The program that shades the tiles; none after a fault. What a pass holds in its tiles is stored
/// when it ends, so it is a fault when the triangles do not cover just that.
std::optional<ProgramStart> readFastDraw(RecordCheck& check,
                                         const Zarn::ZarnFastRenderCommandRec& body);

}  // namespace platform::gpu
