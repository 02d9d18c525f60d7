/// What a texture tells CPU copies of its regions.
#include <atomic>

#include "driver/device/device.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/texture.h"
#include "driver/texture_access/compressed_formats.h"
#include "driver/texture_access/region_copy.h"
#include "platform/runtime/log.h"

namespace Zarn {

// A copy of the state at this moment, for the free functions that validate and copy without
// knowing `Texture`. Addresses change when the texture is bound, so it is built anew for each use
// and should not be kept.
TextureDescription Texture::describe() const {
    TextureDescription description;
    description.width = params.width;
    description.height = params.height;
    description.depth = params.depth;
    description.baseLevel = params.baseLevel;
    description.levelCount = levelCount;
    description.requestedLevelCount = params.viewLevelCount;
    description.arrayLength = params.arrayLength;
    description.sampleCount = params.sampleCount;
    // The format of the stored data, which is what copies have to encode, and not necessarily the
    // one in the parameters.
    description.pixelFormat = storedFormat();
    description.componentType = format.componentType;
    description.metadataType = params.metadataType;
    description.layout = layout;
    description.compression = params.compression;

    description.planeCount = format.planeCount;
    description.bytesPerElement = format.bytesPerElement();
    description.blockWidth = format.blockWidth;
    description.blockHeight = format.blockHeight;
    description.blockCompressed = format.isBlockCompressed();
    description.powerOfTwoLevels = format.isASTC();
    description.pvrtc = format.isPVRTC();

    description.blockTiled = _blockTiled;
    // Only the tiles of plane 0 are described, and likewise `levelMemory` gives the memory of
    // plane 0 alone.
    description.blockInfo = _blockInfo[0];

    if (hasPageTable()) {
        description.hasPageTable = true;
        description.sparsePageBytes = sparsePageBytes;
        description.firstMipInTail = firstMipInTail(false);
        description.firstMipInTailAlt = firstMipInTail(true);
        description.tailSize = tailSize(false, false);
        description.freePageRing = sparsePageQueueAddress;
    }
    description.gpuAddress = _gpuAddress;
    description.cpuAddress = _cpuAddress;
    description.compressedLevelCount = compressedLevelCount();

    description.surface = params.surface;
    description.surfacePlane = params.surfacePlane;
    description.secondSurface = params.secondSurface;
    // A texture that only serves a layout object has no device, and then the description names no
    // queues.
    if (params.device) {
        description.partialMacroblockQueue = params.device->partialMacroblockQueue.get();
        description.macroblockQueue = params.device->macroblockQueue.get();
    }
    return description;
}

LevelMemory Texture::levelMemory(std::uint32_t slice, std::uint32_t level) const {
    LevelMemory memory;
    // `level` counts from the view's first level, whereas offsets, tiling and compression go by
    // the level in the whole chain: level 1 of a view that starts at 2 is level 3. All that
    // follows therefore uses `memory.level`.
    memory.level = params.baseLevel + level;
    memory.slice = slice;
    memory.data = getCPUPtr(slice, memory.level);
    memory.stride = getStride(View::backing, Units::bytes);
    memory.sliceBytes = getMipmapSize(View::backing);
    memory.tiled = isLevelTiled(memory.level);
    // Levels from `compressedLevelCount` on have no metadata, and their fields stay as they were
    // constructed. Below it `_compressionMetadata` must exist, as it is used without a check.
    if (memory.level < compressedLevelCount()) {
        const auto& headers = _compressionMetadata->plane(0).texture;
        memory.metadata = headers.getCPUPtr(slice, memory.level);
        memory.metadataSliceBytes = headers.getMipmapSize(View::backing);
    }
    return memory;
}

bool Texture::validateRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                             const ClientImage& client) const {
    // Takes the level as the view counts it, since the description carries the base level along.
    return Zarn::validateRegion(describe(), region, slice, level, client);
}

void Texture::copyRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                         const ClientImage& client, CopyDirection direction) const {
    const auto description = describe();
    // The order of these tests matters. An invalid region returns without a message, and a
    // complete copy returns before the flag is touched. Only a copy that lost pixels reaches the
    // exchange, which yields the previous value, so just the first of several threads goes on to
    // log.
    if (!Zarn::validateRegion(description, region, slice, level, client) ||
        Zarn::copyRegion(description, levelMemory(slice, level), region, client, direction) ||
        std::atomic_ref(_lossIsLogged).exchange(true)) {
        return;
    }
    platform::systemLog(platform::LogLevel::error,
                        "Zarn: not all pixels of texture " + std::to_string(textureID()) +
                            " (pixel format " + std::to_string(params.pixelFormat) +
                            ") could be copied; this is reported once");
}

/// A texture whose compressed form blits or the CPU cannot read is not compressed, and refused on a
/// surface that is. Video is taken there all the same: its planes can have textures of their own.
bool Texture::canCodeMacroblocks() const {
    if (params.surface && (format.video || format.planeCount > 1)) return true;
    const bool isInterchange = layout.order == ZarnHardwareTextureMemoryOrder::interchange;
    const bool isLossless = footprint() == ZarnTextureFootprint::lossless;
    // With losses, the stored format also needs a native footprint; lossless macroblocks need only
    // the pixel format to have them.
    const bool hasMacroblocks = hasNativeMacroblocks(params.pixelFormat) &&
                                (isLossless || nativeFootprint(storedFormat()) != 0);
    if (!isInterchange && !hasMacroblocks) return false;
    // Each of those who share a texture has a storage mode of its own.
    const bool isHidden =
        params.storageMode >= TLQStorageModePrivate && !params.isShared && !params.surface;
    return isHidden || macroblockCodingForCPU(describe()).has_value();
}

void Texture::readRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                         const ClientImage& client) const {
    copyRegion(region, slice, level, client, CopyDirection::read);
}

// Shares its path with `readRegion`, so a region that fails validation leaves the memory as it
// was.
void Texture::writeRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                          const ClientImage& client) {
    copyRegion(region, slice, level, client, CopyDirection::write);
}

std::uint32_t Texture::getAddressingBaseLevelWidthInBlocks(std::uint32_t level) const {
    // The width that addresses are computed with, which can include padding and so exceed what the
    // level shows.
    return addressingSize(describe(), level, isLevelTiled(level)).widthInBlocks;
}

Texture::Size Texture::sizeInElements(std::uint32_t level) const {
    // Tiled levels have the size that `levelInBlocks` counts. The others take the one used for
    // addressing, padding included. Depth comes from `levelSize` either way.
    if (isLevelTiled(level)) {
        const auto size = levelInBlocks(level);
        return {std::uint32_t(size.width), std::uint32_t(size.height), levelSize(level).depth};
    }
    const auto size = addressingSize(describe(), level, false);
    return {size.widthInBlocks, size.heightInBlocks, levelSize(level).depth};
}

std::uint32_t Texture::getAddressingBaseLevelHeightInBlocks(std::uint32_t level) const {
    return addressingSize(describe(), level, isLevelTiled(level)).heightInBlocks;
}

}  // namespace Zarn
