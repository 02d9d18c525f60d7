/// What the driver's blit kernels do, as far as they only move bytes.
#pragma once

#include <cstdint>

namespace platform::gpu {

struct Launch;

/// For the programs of hardware blits: the addresses are values, not buffers. An element of a
/// pattern looks the same wherever it is aligned.
void copyElements(Launch& launch, std::uint32_t elementBytes);
void fillElements(Launch& launch, std::uint32_t elementBytes);

/// A single element, of which one side lies in a page of a sparse texture.
void copyPackedElement(Launch& launch, std::uint32_t elementBytes, bool sourceInPage);

/// Copies a buffer, or repeats a pattern. Textures are left alone.
void blitBufferToBuffer(Launch& launch);
void copyBetweenMipTails(Launch& launch);
void copyTensor(Launch& launch);

}  // namespace platform::gpu
