/// What programs need that indirect command buffers can start. Such a buffer chooses them on the
/// GPU, so passes that run one count with every program of the device.
#pragma once

#include <atomic>

#include "driver/submission/spill_info.h"

namespace Zarn {

struct IndirectNeeds {
    SharedSpillNeeds compute, vertex, fragment;
    std::atomic<bool> pixelsWriteMemory{false};  ///< some fragment program does, beside its targets
};

}  // namespace Zarn
