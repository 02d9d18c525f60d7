/// Blocks that command buffers are written to, with all that their records keep there.
#pragma once

#include "platform/gpu/resource_group.h"

namespace platform::gpu {

/// Those of the whole process.
ResourceGroup& commandMemory();

}  // namespace platform::gpu
