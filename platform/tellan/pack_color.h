/// Colours as texels.
#pragma once

#include <cstdint>

#include "platform/tellan/tlq_types.h"

/// Writes the colour as a texel of the format and answers how many bytes it has; 0: that format has
/// no texels of its own. `bytes` has room for 16.
std::uint64_t TLQPackColor(std::uint64_t pixelFormat, const TLQClearColor& color, void* bytes);

/// The way back. False for formats that colours cannot be packed into. Red, green and blue are 0
/// and alpha is 1 where the format has none.
bool TLQUnpackColor(std::uint64_t pixelFormat, const void* bytes, TLQClearColor& color);
