/// Where the planes, slices and levels of a texture lie. Slices follow each other in a plane, and
/// levels in a slice.
#include <algorithm>

#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/image_state.h"
#include "driver/resources/textures/page_grid.h"
#include "driver/resources/textures/texture.h"
#include "driver/texture_access/interchange_memory.h"
#include "driver/texture_access/tile_shape.h"
#include "platform/panesh/panesh.h"

namespace Zarn {

using Order = ZarnHardwareTextureMemoryOrder;
using Dimension = ZarnHardwareTextureDimension;

namespace {

constexpr std::uint64_t smallestAlignment = 128;  ///< of levels, and of compression metadata

/// Of a slice in a texture that has several.
std::uint64_t alignSlice(std::uint64_t bytes) {
    // A slice of at least a tile starts on a tile, and a smaller one only on the smallest
    // alignment, so that many small slices do not take a tile each.
    return alignUp(bytes, bytes >= kTileBytes ? kTileBytes : smallestAlignment);
}

// The slice counts only on surfaces that have several; on others it is ignored. Callers use
// nothing but the distance between this pointer and another one on the same surface, so what
// matters is that both come from the same mapping.
const std::uint8_t* startOfPlane(const Panesh* surface, std::uint32_t slice, std::uint32_t plane) {
    return static_cast<const std::uint8_t*>(
        PaneshGetSliceCount(surface) > 1
            ? PaneshGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(surface, slice, plane)
            : PaneshGetBaseAddressOfPlane(surface, plane));
}

// This leans on the order of the enumeration: each value from `halvedWidth` on counts as halved in
// width, so a new type has to be placed accordingly.
bool halvesWidth(const TextureFormat& format) {
    return format.yuvType >= eZarnTextureFormatYUVType::halvedWidth;
}
bool halvesHeight(const TextureFormat& format) {
    return format.yuvType == eZarnTextureFormatYUVType::halvedBothWays;
}

}  // namespace

// Panesh is asked once, and the answer is kept for the whole process. Second planes and the pages
// of block-tiled textures both use this unit.
std::uint64_t Texture::surfaceOffsetAlignment() {
    static const std::uint64_t alignment = PaneshAlignProperty(kPaneshOffset, 1);
    return alignment;
}

// ---- Levels

std::uint64_t Texture::elementBytes(std::uint32_t plane) const {
    // The samples of a pixel count as one larger element: 4 samples of 4 bytes make 16. The result
    // is 0 for a plane whose pixels have no size of their own, which callers that divide by it
    // have to check.
    return std::uint64_t(params.sampleCount) * format.planeBytesPerElement[plane];
}

Texture::Blocks Texture::sizeInBlocks() const {
    const auto width = std::max(params.width, 1u), height = std::max(params.height, 1u);
    // Sides are at least 1, so no level is ever empty. Blocks that are only partly covered count
    // in full: 10 by 10 pixels in blocks of 4 by 4 are 3 by 3 blocks.
    if (!format.isBlockCompressed()) return {width, height};
    return {divideUp(width, format.blockWidth), divideUp(height, format.blockHeight)};
}

/// As tiled textures count them: levels of blocks round up, levels of pixels down.
Texture::Blocks Texture::levelInBlocks(std::uint32_t level) const {
    // Adding 2^level - 1 before the shift rounds up. From 5 blocks, level 1 has (5 + 1) >> 1 = 3
    // and level 2 has (5 + 3) >> 2 = 2; from 5 pixels they have 2 and 1.
    const std::uint64_t extra = format.isBlockCompressed() ? (1ull << level) - 1 : 0;
    const auto size = sizeInBlocks();
    return {std::max<std::uint64_t>((size.width + extra) >> level, 1),
            std::max<std::uint64_t>((size.height + extra) >> level, 1)};
}

/// Pages that a table leads to hold as many texels with losses as without.
bool Texture::isReduced(std::uint32_t level) const {
    return !hasPageTable() && level < compressedLevelCount() &&
           footprint() != ZarnTextureFootprint::lossless;
}

std::optional<TileShape> Texture::tileOfLevel(std::uint32_t level, std::uint32_t plane) const {
    // The size is passed in bits, and a reduced level has half as many for each element: 4 bytes
    // are 32 bits, or 16 when reduced. A level that is smaller than its tile in either direction
    // has none, and is twiddled instead.
    const auto tile = tileSize(elementBytes(plane) * (isReduced(level) ? 4 : 8));
    const auto size = levelInBlocks(level);
    if (!tile || size.width < tile->width() || size.height < tile->height()) return std::nullopt;
    return tile;
}

bool Texture::isLevelTiled(std::uint32_t level) const {
    // Plane 0 decides for the texture. Even in tiled order the small levels at the end of the
    // chain give false, so callers have to ask for each level.
    return layout.order == Order::tiled && tileOfLevel(level, 0);
}

// `size` is that of level `first`, not of level 0, while `first` and `end` are numbers in the
// whole chain, because `isReduced` needs those. Sides are padded to powers of two before they are
// halved: 100 by 60 elements of 4 bytes take 128 * 64 * 4 = 32768 bytes, and the next level 8192.
std::uint64_t Texture::sumLevelSizesTwiddled(Blocks size, std::uint32_t plane, std::uint32_t first,
                                             std::uint32_t end) const {
    std::uint64_t width = nextPowerOfTwo(size.width), height = nextPowerOfTwo(size.height), sum = 0;
    bool sharesPages = sparsePageBytes == 0;
    for (auto level = first; level < end; ++level) {
        auto bytes = width * height * elementBytes(plane);
        if (isReduced(level)) bytes /= 2;
        // Once a level is smaller than a page, it and all that follow are packed closely; the flag
        // is never cleared. Without sparse pages it is set from the start. The test has to follow
        // the halving above, since the reduced size is what fills pages.
        sharesPages |= bytes < sparsePageBytes;
        sum += alignUp(bytes, sharesPages ? smallestAlignment : sparsePageBytes);
        width = std::max<std::uint64_t>(width / 2, 1);
        height = std::max<std::uint64_t>(height / 2, 1);
    }
    return sum;
}

std::uint64_t Texture::sumLevelSizesTiled(std::uint32_t plane, std::uint32_t end) const {
    const auto size = sizeInBlocks();
    std::uint64_t tiles = 0;
    for (std::uint32_t level = 0; level < end; ++level) {
        const auto tile = tileOfLevel(level, plane);
        if (!tile) {
            // From the first level without a tile, the rest of the chain is twiddled. It starts
            // from this level's own size, which is then padded to powers of two by itself, not
            // derived from a padded level 0.
            return tiles * kTileBytes +
                   sumLevelSizesTwiddled(levelInBlocks(level), plane, level, end);
        }
        // The GPU shrinks the area of level 0, and adds what an odd row or column needs. That can
        // be more tiles than the level covers.
        const auto across = alignUp(size.width, tile->width()) >> tile->log2Width;
        const auto down = alignUp(size.height, tile->height()) >> tile->log2Height;
        // These are the bits that the shift by `level` drops. With 5 by 3 tiles, level 1 gets 15
        // >> 2 = 3 for the area, 1 for the odd column, 2 for the odd row and 1 for their corner: 7
        // tiles, though half of each side covers only 3 by 2.
        const auto odd = (std::uint64_t{1} << level) - 1;
        const bool oddColumn = across & odd, oddRow = down & odd;
        tiles += (across * down >> 2 * level) + (oddColumn ? down >> level : 0) +
                 (oddRow ? across >> level : 0) + (oddColumn && oddRow);
    }
    return tiles * kTileBytes;
}

// `level` may equal the level count: the offset is then the end of the chain, which is how
// `getMipmapSize` gets its result. For a block-tiled texture the two views give different offsets
// for the same level, so they must not be mixed.
std::uint64_t Texture::getLevelOffset(View view, std::uint32_t level, std::uint32_t plane) const {
    if (level == 0) return 0;
    if (view == View::backing && _blockTiled) return sumLevelSizesBlockTiled(plane, level);
    if (layout.order == Order::tiled) return sumLevelSizesTiled(plane, level);
    return sumLevelSizesTwiddled(sizeInBlocks(), plane, 0, level);
}

std::uint64_t Texture::getMipmapSize(View view, std::uint32_t plane) const {
    // Linear and interchange textures have no chain of levels. Code that needs their size goes
    // through `layerSize` or `dataSize`, which treat these orders apart.
    if (layout.order == Order::linear || layout.order == Order::interchange) return 0;
    auto size = getLevelOffset(view, levelCount, plane);
    // This is the same unit that `cutIntoTiles` takes as its page. The backing view needs no more
    // than that, while the GPU's view goes on to the rounding of slices below.
    if (_blockTiled) size = roundUp(size, surfaceOffsetAlignment());
    if (_blockTiled && view == View::backing) return size;
    const bool volume = layout.dimension == Dimension::d3 || layout.dimension == Dimension::cube;
    // Where no slice follows, the chain keeps its size without padding.
    if (!layout.isArray() && !(volume && layout.kind == 0)) return size;
    // Every slice has pages of its own.
    if (sparseTier == SparseTier::residencyCompanion) return roundUp(size, sparsePageBytes);
    return params.metadataType == eZarnTextureMetadataType::compressionMetadata
               ? roundUp(size, smallestAlignment)
               : alignSlice(size);
}

// ---- Rows

std::uint64_t Texture::getStride(View view, Units units, std::uint32_t plane) const {
    const auto surfacePlane = params.surfacePlane + plane;
    if (layout.order == Order::interchange) {
        // The stride of this order counts tiles for the hardware and their bytes for everyone
        // else: 10 tiles of 1024 bytes are 10 or 10240.
        const auto tiles = interchangeTiles(plane);
        return units == Units::hardware ? tiles.across : tiles.across * tiles.bytes;
    }
    if (layout.order != Order::linear) return 0;

    // The first case that fits wins. A surface dictates its own stride, whatever the descriptor
    // asked for, and a format with an alpha plane needs one for each plane, as their elements
    // differ in size.
    auto bytes = bytesPerRow;
    if (params.surface) {
        bytes = PaneshGetBytesPerRowOfPlane(params.surface, surfacePlane);
    } else if (format.hasAlphaPlane()) {
        bytes = roundUp(std::uint64_t(params.width) * format.planeBytesPerElement[plane],
                        Texture::hardwareRowUnit);
    } else if (isTextureBuffer() && view == View::gpu) {
        // The GPU sees a long texture buffer as rows of at most `bufferRowTexels`, whereas the
        // backing view keeps the row as it was given.
        bytes = std::min<std::uint64_t>(bytes, format.bytesPerElement() * bufferRowTexels);
    }
    // The division drops a remainder, so strides have to be multiples of the hardware's unit.
    return units == Units::hardware ? bytes / Texture::hardwareRowUnit : bytes;
}

Texture::InterchangeTiles Texture::interchangeTiles(std::uint32_t plane) const {
    if (params.surface) {
        const auto* surface = params.surface;
        const auto surfacePlane = params.surfacePlane + plane;
        return {PaneshGetWidthInCompressedTilesOfPlane(surface, surfacePlane),
                PaneshGetHeightInCompressedTilesOfPlane(surface, surfacePlane),
                PaneshGetBytesPerTileDataOfPlane(surface, surfacePlane)};
    }
    const auto info =
        InterchangeTiledMemory::getPlaneInfo(plane, storedFormat(), format.bytesPerElement());
    // Later planes of halved formats round up, so that an odd last column keeps its colour: a
    // width of 5 gives 3. Rows below do the same.
    const std::uint64_t width =
        plane && halvesWidth(format) ? divideUp(params.width, 2) : params.width;
    const std::uint64_t height =
        plane && halvesHeight(format) ? divideUp(params.height, 2) : params.height;
    // What is not compressed needs room for everything, and so does a format that does not have the
    // footprint.
    const auto footprint = compressedLevelCount() ? unsigned(this->footprint(plane)) : 0;
    const auto bytes = footprint < info.tileBytes.size() ? info.tileBytes[footprint] : 0;
    return {divideUp(width, info.macroblock.tileWidth),
            divideUp(height, info.macroblock.tileHeight), bytes ? bytes : info.tileBytes[0]};
}

// ---- Slices and planes

/// Of a slice whose pages are reached through a table: an entry of 8 bytes for each.
std::uint64_t Texture::pageTableBytes(View view, std::uint32_t plane) const {
    // Entries are counted in runs of 256: 10 pages take 256 entries or 2048 bytes, and 257 pages
    // take 512 entries or 4096 bytes.
    constexpr std::uint64_t entryBytes = 8, entriesOfRun = 256;
    const auto pages = divideUp(getMipmapSize(view, plane), sparsePageBytes);
    return roundUp(pages, entriesOfRun) * entryBytes;
}

std::uint64_t Texture::layerSize(View view, std::uint32_t plane) const {
    // A surface may leave room between its slices.
    if (followsSurface() && sliceCount() > 1) return faceCount() * offsetOf(view, 1, 0, plane);
    auto slice = roundUp(getMipmapSize(view, plane), sparsePageBytes);
    if (layout.order == Order::linear) {
        // A linear layer counts whole rows, also the last, because another layer may follow: 10
        // rows of 48 bytes are 480, rounded to 512.
        slice = roundUp(params.height * getStride(view, Units::bytes, plane), smallestAlignment);
    } else if (layout.order == Order::interchange) {
        slice = interchangeTiles(plane).size();
    }
    return faceCount() * slice;
}

std::uint64_t Texture::getGPULayerSize(std::uint32_t plane) const {
    return layerSize(View::gpu, plane);
}

std::uint64_t Texture::linearPlaneSize(View view, std::uint32_t plane) const {
    const std::uint64_t rows =
        params.surface ? PaneshGetHeightOfPlane(params.surface, params.surfacePlane + plane)
        : plane && halvesHeight(format) ? params.height / 2
                                        : params.height;
    const auto stride = getStride(view, Units::bytes, plane);
    const auto elementBytes = format.planeBytesPerElement[plane];
    // The texture ends with its last pixel, not with its last row. Where pixels have no size of
    // their own, the whole row counts.
    const bool endsWithPixel = plane + 1 == format.planeCount && elementBytes != 0;
    // With 10 rows, a stride of 256 and 50 pixels of 4 bytes, the size is 9 * 256 + 200 = 2504,
    // not 2560. The test for no rows keeps `rows - 1` from wrapping around.
    if (!endsWithPixel || rows == 0) return rows * stride;
    return (rows - 1) * stride + std::uint64_t(params.width) * elementBytes;
}

std::uint64_t Texture::dataSize(View view, std::uint32_t plane) const {
    const bool volume = isVolume();
    const std::uint64_t layers = layout.isArray() ? params.arrayLength : 1;
    if (hasPageTable()) {
        // Only the tables count, not the pages they lead to: one for each depth slice of a volume,
        // and otherwise one for each face of each layer.
        return (volume ? params.depth : layers * faceCount()) * pageTableBytes(View::gpu, 0);
    }
    if (layout.isArray() || layout.dimension == Dimension::cube) {
        return layers * layerSize(view, plane);
    }
    if (layout.order == Order::linear) return linearPlaneSize(view, plane);
    if (layout.order == Order::interchange) {
        return interchangeTiles(plane).size();
    }
    const auto slice = getMipmapSize(view, plane);
    // Each depth slice of a volume is rounded by itself, before the multiplication. A single flat
    // texture keeps its size as it is.
    return volume ? params.depth * roundUp(slice, sparsePageBytes) : slice;
}

// Builds the plane from front to back: data, the tiles beyond the levels, compression metadata,
// then the padding before the next plane. Each part is padded only when something follows it, so
// the last plane ends without padding.
std::uint64_t Texture::getPlaneSize(View view, std::uint32_t plane, bool withMetadata) const {
    auto size = dataSize(view, plane);
    const bool isFollowed = _compressionMetadata || plane + 1 < format.planeCount;
    if (sparseTier == SparseTier::residencyCompanion) {
        // The memory of buffers ends with the texture.
        const bool hasPages = plane == 0 && !params.heapOrBufferBacked;
        const auto beyond = hasPages ? tilesBeyondLevels(*this, 0) : 0;
        // What follows the pages has memory of its own, in whole pages.
        if (isFollowed || beyond != 0) size = roundUp(size, sparsePageBytes);
        size += beyond * sparsePageBytes;
    }
    if (_compressionMetadata) {
        size = roundUp(size, smallestAlignment);
        // Here the size is also where the metadata starts, and `metadataOffset` relies on that. So
        // the rounding has to come first: after 1000 bytes of data the metadata starts at 1024.
        if (!withMetadata) return size;
        size += _compressionMetadata->plane(plane).texture.getPlaneSize(View::gpu, 0, true);
    }
    return plane + 1 < format.planeCount ? roundUp(size, surfaceOffsetAlignment()) : size;
}

// Offsets count from the first plane of this texture, as those of `offsetOf` do, and not from the
// start of the surface. On a surface whose headers lie before the data, the unsigned result wraps
// around.
std::uint64_t Texture::metadataOffset(View view, std::uint32_t plane) const {
    if (params.surface) {
        const auto* headers = static_cast<const std::uint8_t*>(
            PaneshGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(
                params.surface, params.surfaceSlice, params.surfacePlane + plane));
        return std::uint64_t(
            headers - startOfPlane(params.surface, params.surfaceSlice, params.surfacePlane));
    }
    return (plane ? secondPlaneOffset(view) : 0) + getPlaneSize(view, plane, false);
}

std::uint64_t Texture::getBaseAlignment() const {
    if (params.metadataType == eZarnTextureMetadataType::compressionMetadata) {
        return smallestAlignment;
    }
    if (params.metadataType == eZarnTextureMetadataType::ordinary) {
        if (_blockTiled) return surfaceOffsetAlignment();
        if (isSparse()) return sparsePageBytes;
    }
    // Slices that start on tiles do so only if the base does too. Of the rest, rows alone get by
    // with the hardware's row unit; linear 2D arrays need 128 bytes, to which `layerSize` rounds
    // their slices.
    if (hasAlignedSlices(layout, getMipmapSize(View::gpu), 0)) return kTileBytes;
    const bool linear2DArray = layout.dimension == Dimension::d2 && layout.isArray();
    return layout.order != Order::linear || linear2DArray ? smallestAlignment
                                                          : Texture::hardwareRowUnit;
}

// ---- Addresses

/// Whether slices and planes lie where the surface says. Those of other orders lie as in any
/// texture.
bool Texture::followsSurface() const {
    return params.surface && (layout.order == Order::linear || layout.order == Order::interchange);
}

std::uint64_t Texture::offsetOf(View view, std::uint32_t slice, std::uint32_t level,
                                std::uint32_t plane) const {
    // On a surface the level plays no part, and the result is relative to the slice and plane
    // where this texture begins.
    if (followsSurface()) {
        const auto firstSlice = params.surfaceSlice, firstPlane = params.surfacePlane;
        return std::uint64_t(startOfPlane(params.surface, firstSlice + slice, firstPlane + plane) -
                             startOfPlane(params.surface, firstSlice, firstPlane));
    }
    auto offset = (plane ? secondPlaneOffset(view) : 0) + getLevelOffset(view, level, plane);
    if (slice == 0) return offset;
    if (hasPageTable()) return offset + slice * pageTableBytes(view, plane);
    // Slices count through the faces of a layer first: with 6 faces, slice 8 is face 2 of layer 1.
    // Layers and faces have different steps, as only the layer's comes from `layerSize`.
    const auto layer = slice / faceCount(), face = slice % faceCount();
    if (layer) offset += layer * layerSize(view, plane);
    if (face) offset += face * roundUp(getMipmapSize(view, plane), sparsePageBytes);
    return offset;
}

std::uint64_t Texture::getGPUVirtualAddress(std::uint32_t slice, std::uint32_t level,
                                            std::uint32_t depthSlice, std::uint32_t plane) const {
    auto address = _gpuAddress + offsetOf(View::gpu, slice, level, plane);
    // Each depth slice holds a whole chain of levels, so the step is the size of the chain and not
    // of the level. With a page table, the address leads to the table of that slice.
    if (isVolume() && depthSlice != 0 && !followsSurface()) {
        address +=
            depthSlice * (hasPageTable() ? pageTableBytes(View::gpu, plane)
                                         : getMipmapSize(View::gpu, plane) + _extraDepthSliceBytes);
    }
    return address;
}

std::uint8_t* Texture::getCPUPtr(std::uint32_t slice, std::uint32_t level,
                                 std::uint32_t plane) const {
    // Null as long as no CPU memory is bound. The offset is that of the backing view, so for
    // block-tiled textures it can differ from the one in `getGPUVirtualAddress`.
    return _cpuAddress ? _cpuAddress + offsetOf(View::backing, slice, level, plane) : nullptr;
}

}  // namespace Zarn
