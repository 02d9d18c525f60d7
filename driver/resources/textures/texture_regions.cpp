/// What a texture tells CPU copies of its regions.
#include "driver/device/device.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/texture.h"
#include "driver/texture_access/region_copy.h"

namespace Zarn {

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
    description.pixelFormat = params.pixelFormat;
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
    description.blockInfo = _blockInfo[0];

    if (sparseTier == SparseTier::pageTable) {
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
    if (params.device) {
        description.partialMacroblockQueue = params.device->partialMacroblockQueue.get();
        description.macroblockQueue = params.device->macroblockQueue.get();
    }
    return description;
}

LevelMemory Texture::levelMemory(std::uint32_t slice, std::uint32_t level) const {
    LevelMemory memory;
    memory.level = params.baseLevel + level;
    memory.slice = slice;
    memory.data = getCPUPtr(slice, memory.level);
    memory.stride = getStride(View::backing, Units::bytes);
    memory.sliceBytes = getMipmapSize(View::backing);
    memory.tiled = isLevelTiled(memory.level);
    if (memory.level < compressedLevelCount()) {
        const auto& headers = _compressionMetadata->plane(0).texture;
        memory.metadata = headers.getCPUPtr(slice, memory.level);
        memory.metadataSliceBytes = headers.getMipmapSize(View::backing);
    }
    return memory;
}

bool Texture::validateRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                             const ClientImage& client) const {
    return Zarn::validateRegion(describe(), region, slice, level, client);
}

void Texture::copyRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                         const ClientImage& client, CopyDirection direction) const {
    const auto description = describe();
    if (!Zarn::validateRegion(description, region, slice, level, client)) return;
    Zarn::copyRegion(description, levelMemory(slice, level), region, client, direction);
}

void Texture::readRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                         const ClientImage& client) const {
    copyRegion(region, slice, level, client, CopyDirection::read);
}

void Texture::writeRegion(const TextureRegion& region, std::uint32_t slice, std::uint32_t level,
                          const ClientImage& client) {
    copyRegion(region, slice, level, client, CopyDirection::write);
}

std::uint32_t Texture::getAddressingBaseLevelWidthInBlocks(std::uint32_t level) const {
    return addressingSize(describe(), level, isLevelTiled(level)).widthInBlocks;
}

std::uint32_t Texture::getAddressingBaseLevelHeightInBlocks(std::uint32_t level) const {
    return addressingSize(describe(), level, isLevelTiled(level)).heightInBlocks;
}

}  // namespace Zarn
