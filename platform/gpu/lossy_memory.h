/// Memory of textures that are compressed with losses. Their macroblocks lie closer together, and
/// no state word says so: whoever makes such a texture notes its memory, and those who play the
/// GPU's programs look here where the words leave it open.
#pragma once

#include <cstdint>

namespace platform::gpu {

/// Until the owner forgets it. `footprint`: 1 to 3.
void noteLossyMemory(const void* owner, std::uint64_t start, std::uint64_t size,
                     std::uint32_t footprint);
/// Nothing happens for those who noted nothing.
void forgetLossyMemory(const void* owner);
/// 0: nobody noted anything.
std::uint32_t footprintAt(std::uint64_t address);

}  // namespace platform::gpu
