/// What the driver's blit kernels do, as far as they only move bytes.
#pragma once

namespace platform::gpu {

struct Launch;

/// Copies a buffer, or repeats a pattern. Textures are left alone.
void blitBufferToBuffer(Launch& launch);
void copyTensor(Launch& launch);

}  // namespace platform::gpu
