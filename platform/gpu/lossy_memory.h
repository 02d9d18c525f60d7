/// Memory of textures that are compressed with losses. Their macroblocks lie closer together, and
/// no state word says so: whoever makes such a texture notes its memory, and those who play the
/// GPU's programs look here where the words leave it open.
#pragma once

#include <cstdint>

namespace platform::gpu {

struct LossyTexture {
    std::uint64_t start;  ///< of the texels of all slices, which their headers follow
    std::uint64_t size;   ///< of both; 0 on surfaces and in buffers, which may be larger
    std::uint64_t width, height, slices;
    std::uint32_t footprint;  ///< 1 to 3
};
/// Until the owner forgets it.
void noteLossyMemory(const void* owner, const LossyTexture& texture);
/// Nothing happens for those who noted nothing.
void forgetLossyMemory(const void* owner);

/// What the words of a texture say, and how large a slice of it would be with losses: its texels,
/// also with the padding that layers can have, and its headers.
struct SeenTexture {
    std::uint64_t texels, headers, width, height, sliceBytes, paddedSliceBytes, headerSliceBytes;
};
/// Whether it is such a texture, or a part of one. Others may share the memory.
bool isLossy(const SeenTexture& texture);
/// Of the noted texture that begins there; 0 for none.
std::uint32_t footprintAt(std::uint64_t texels);

}  // namespace platform::gpu
