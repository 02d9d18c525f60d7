/// What the driver's blit kernels do, as far as they only move bytes.
#pragma once

#include <cstdint>

namespace platform::gpu {

struct Launch;

/// For the programs of hardware blits: the addresses are values, not buffers. An element of a
/// pattern looks the same wherever it is aligned.
void copyElements(Launch& launch, std::uint32_t elementBytes);
void fillElements(Launch& launch, std::uint32_t elementBytes);

/// Copies a buffer, or repeats a pattern. Textures are left alone.
void blitBufferToBuffer(Launch& launch);
void copyTensor(Launch& launch);

}  // namespace platform::gpu
