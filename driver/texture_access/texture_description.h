/// What a region copy needs to know of a texture: plain values, filled by the texture object and
/// by tests. Nothing in this folder sees the texture class.
#pragma once

#include <cstdint>

#include "driver/hardware/texture_layout.h"

class Panesh;
namespace platform {
class WorkQueue;
}

namespace Zarn {

/// Facts of the whole texture. Sizes are those of level 0, in pixels, also for views.
struct TextureDescription {
    std::uint32_t width = 1, height = 1, depth = 1;
    std::uint32_t baseLevel = 0;            ///< requested levels count from here
    std::uint32_t levelCount = 1;           ///< levels of the layout
    std::uint32_t requestedLevelCount = 1;  ///< levels that the application asked for
    std::uint32_t arrayLength = 1;
    std::uint32_t sampleCount = 1;
    std::uint64_t pixelFormat = 0;
    eZarnTextureFormatComponentType componentType{};
    eZarnTextureMetadataType metadataType{};
    ZarnHardwareTextureLayout layout;
    ZarnTextureCompressionSettings compression;

    std::uint32_t planeCount = 1;
    std::uint32_t bytesPerElement = 1;              ///< of plane 0, one sample
    std::uint32_t blockWidth = 1, blockHeight = 1;  ///< pixels of an element
    bool blockCompressed = false;
    bool powerOfTwoLevels = false;  ///< small levels are addressed by halving a power of two
    bool pvrtc = false;

    bool blockTiled = false;
    zarnsTwiddledBlockInfo blockInfo{};  ///< of plane 0

    bool hasPageTable = false;  ///< the texture's memory begins with its own page table
    std::uint32_t sparsePageBytes = 0;
    std::uint32_t firstMipInTail = 0, firstMipInTailAlt = 0;
    std::uint64_t tailSize = 0;
    std::uint64_t gpuAddress = 0;
    std::uint8_t* cpuAddress = nullptr;
    std::uint64_t freePageRing = 0;  ///< GPU address

    std::uint32_t compressedLevelCount = 0;  ///< levels below it have compression metadata

    Panesh* surface = nullptr;  ///< shared surface that backs the texture
    std::uint32_t surfacePlane = 0;
    Panesh* secondSurface = nullptr;  ///< surface of a backing buffer

    platform::WorkQueue* partialMacroblockQueue = nullptr;  ///< serial
    platform::WorkQueue* macroblockQueue = nullptr;         ///< concurrent

    std::uint32_t sliceCount() const {
        const std::uint32_t layers = layout.isArray() ? arrayLength : 1;
        return layout.dimension == ZarnHardwareTextureDimension::cube ? 6 * layers : layers;
    }
};

/// Where one level of one slice lies, in the backing layout. `level` is absolute. The texture is
/// asked for it after the request was checked.
struct LevelMemory {
    std::uint32_t level = 0, slice = 0;
    std::uint8_t* data = nullptr;      ///< of the slice; of the whole level for 3D textures
    std::uint8_t* metadata = nullptr;  ///< compression headers of the level
    std::uint64_t stride = 0;          ///< bytes of a row, or of a row of interchange tiles
    std::uint64_t sliceBytes = 0;      ///< from one depth slice to the next
    std::uint64_t metadataSliceBytes = 0;
    bool tiled = false;  ///< stored in 16 KiB tiles
};

/// A box of one level, in pixels.
struct TextureRegion {
    std::uint32_t x = 0, y = 0, z = 0;
    std::uint32_t width = 0, height = 0, depth = 1;
};

/// The application's side of a copy: rows of elements.
struct ClientImage {
    std::uint8_t* bytes = nullptr;
    std::uint64_t bytesPerRow = 0, bytesPerImage = 0;  ///< 0: no gaps
};

enum class CopyDirection : std::uint8_t { read, write };

}  // namespace Zarn
