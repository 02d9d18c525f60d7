/// What the driver's programs do that look after draws of indirect command buffers.
#pragma once

namespace platform::gpu {

struct Launch;

/// Of each range that lies in memory: how many draws there are to prepare, and which one is called.
void readDrawRanges(Launch& launch);

/// Makes the draws of a range follow each other, and return behind the last one.
void prepareIndirectDraws(Launch& launch);

}  // namespace platform::gpu
