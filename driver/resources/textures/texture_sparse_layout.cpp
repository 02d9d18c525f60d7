/// Textures that are laid out by pages: block-tiled ones, whose levels are cut into tiles of pages,
/// and the mip tails of sparse ones, where small levels share pages.
#include <algorithm>

#include "driver/common/bits.h"
#include "driver/resources/textures/texture.h"
#include "driver/texture_access/sparse_layout.h"
#include "platform/runtime/settings.h"

namespace Zarn {

using Dimension = ZarnHardwareTextureDimension;

namespace {

constexpr std::uint64_t smallLevelAlignment = 128;

/// Sides of `bits`, halved `level` times.
TileShape halved(TileShape bits, std::uint32_t level) {
    // Sides are logarithms, so halving is a subtraction that stops at 0, a side of one element: 5
    // bits at level 3 leave 2, and at level 7 they leave 0.
    const auto side = [&](unsigned bits) { return bits > level ? bits - level : 0; };
    return {side(bits.log2Width), side(bits.log2Height)};
}

std::uint64_t bytesOf(TileShape size, std::uint64_t elementBytes) {
    // For 4 bytes and sides of 64 by 32, this is 4 << (6 + 5) = 8192.
    return elementBytes << (size.log2Width + size.log2Height);
}

}  // namespace

// ---- Block tiling

/// Only sizes that are no powers of two, and planes of at least a tile, gain by it.
bool Texture::initSparseNPOT() {
    const bool flat = layout.dimension == Dimension::none || layout.dimension == Dimension::d1;
    if (layout.order != ZarnHardwareTextureMemoryOrder::twiddled || flat) return false;
    const auto size = sizeInBlocks();
    if (std::has_single_bit(size.width) && std::has_single_bit(size.height)) return false;
    if (format.hasStencilPlane() && std::min(params.width, params.height) < 64) return false;
    // All planes must qualify, or none is block-tiled. By then `_blockInfo` may already be filled
    // for some of them, so only the result tells whether it applies.
    for (std::uint32_t plane = 0; plane < format.planeCount; ++plane) {
        if (!cutIntoTiles(plane)) return false;
    }
    return true;
}

bool Texture::cutIntoTiles(std::uint32_t plane) {
    constexpr unsigned smallestASTCTile = 5;
    const auto size = sizeInBlocks();
    const auto element = elementBytes(plane);
    const auto page = surfaceOffsetAlignment();
    // An element of 0 bytes has to be turned away here, before the division below. A plane that
    // does not fill a page of the platform is not worth cutting.
    if (element == 0 || page > platform::pageSize ||
        platform::pageSize > size.width * size.height * element) {
        return false;
    }
    // A tile holds one page, and an odd bit goes to the height: pages of 4096 bytes hold 1024
    // elements of 4 bytes, 32 by 32, or 512 elements of 8 bytes, 16 by 32.
    const unsigned bits = ceilLog2(page / element);
    TileShape tile{bits / 2, bits - bits / 2};
    // ASTC tiles are at least 32 blocks on each side, even if that takes several pages. With
    // blocks of 16 bytes, a page of 4096 would give 16 by 16; the tile becomes 32 by 32, which is
    // 16384 bytes or 4 pages.
    if (format.isASTC()) {
        tile = {std::max(tile.log2Width, smallestASTCTile),
                std::max(tile.log2Height, smallestASTCTile)};
    }
    const bool volume = layout.dimension == Dimension::d3,
               cube = layout.dimension == Dimension::cube;
    const auto slices =
        volume ? params.depth : (layout.isArray() ? params.arrayLength : 1) * faceCount();
    auto& info = _blockInfo[plane];
    info.baseWidth = std::uint16_t(params.width);
    info.baseHeight = std::uint16_t(params.height);
    info.layers = std::uint16_t(slices);
    info.pageBytes = std::uint16_t(page);
    info.levelCount = std::uint8_t(levelCount);
    info.pagesPerTile = std::uint8_t(bytesOf(tile, element) / page);
    info.log2Width = std::uint8_t(ceilLog2(size.width));
    info.log2Height = std::uint8_t(ceilLog2(size.height));
    info.log2TileWidth = std::uint8_t(tile.log2Width);
    info.log2TileHeight = std::uint8_t(tile.log2Height);
    info.bytesPerElement = std::uint8_t(element);
    info.log2Alignment = format.log2WidthAlignment;
    info.kind = format.isASTC() ? (cube ? 2 : 1) : 0;
    info.layoutCode = 3;
    info.blockWidth = format.blockWidth;
    info.blockHeight = format.blockHeight;
    info.cube = cube;
    info.volume = volume;
    // The info is complete even when this is false, so the return value has to be respected.
    return size.width >= tile.width() && size.height >= tile.height();
}

/// From the first level on that tiles would not make a quarter smaller, levels are padded to powers
/// of two like everywhere else.
std::uint64_t Texture::sumLevelSizesBlockTiled(std::uint32_t plane, std::uint32_t end) const {
    const auto& info = _blockInfo[plane];
    const TileShape tile{info.log2TileWidth, info.log2TileHeight};
    const std::uint64_t tileBytes = std::uint64_t{info.pageBytes} * info.pagesPerTile;
    std::uint64_t sum = 0;
    bool tiled = true;
    for (std::uint32_t level = 0; level < end; ++level) {
        const auto padded = halved({info.log2Width, info.log2Height}, level);
        const auto paddedBytes =
            roundUp(bytesOf(padded, info.bytesPerElement), smallLevelAlignment);
        if (tiled) {
            const auto size = blockTiledLevel(info, level);
            // Kinds other than 0 are ASTC, as `cutIntoTiles` sets them. Their tiles are shaped
            // after the padded level, the rest after the actual one. The tiles are counted over
            // the actual size in both cases.
            const auto shape = info.kind != 0 ? reshapeTile(tile, padded.width(), padded.height())
                                              : reshapeTile(tile, size.width, size.height);
            const auto bytes = divideUp(size.width, shape.width()) *
                               divideUp(size.height, shape.height()) * tileBytes;
            // Tiles stay as long as they take less than four thirds of the padded level. For 16384
            // padded bytes the limit is 21845: one tile of 16384 is kept, two are not. The level
            // that fails is added in its padded form just below, and since this test is then
            // skipped, no later level returns to tiles.
            tiled = 4 * paddedBytes / 3 > bytes;
            if (tiled) sum += bytes;
        }
        if (!tiled) sum += paddedBytes;
    }
    return sum;
}

Texture::Blocks Texture::blockTiledLevel(const zarnsTwiddledBlockInfo& info, std::uint32_t level) {
    const auto side = [&](std::uint32_t size, std::uint32_t block) {
        // The level is taken in pixels and only then divided into blocks: 100 pixels at level 1
        // are 50, or 7 blocks of 8. A level shifted down to nothing still has one block.
        return std::max<std::uint64_t>(divideUp(size >> level, block), 1);
    };
    Blocks size{side(info.baseWidth, info.blockWidth), side(info.baseHeight, info.blockHeight)};
    const std::uint64_t alignment = 1ull << info.log2Alignment;
    // A level that is smaller than the alignment in one direction is not aligned in the other
    // either.
    if (info.kind == 0 && size.width >= alignment && size.height >= alignment) {
        size = {roundUp(size.width, alignment), roundUp(size.height, alignment)};
    }
    return size;
}

// ---- Mip tails

TileShape Texture::paddedLevel(std::uint32_t level) const {
    const auto size = sizeInBlocks();
    return halved({ceilLog2(size.width), ceilLog2(size.height)}, level);
}

std::uint32_t Texture::firstLevelBelowPage() const {
    // Pages of 16384 bytes and 256 by 256 elements of 4 bytes give levels of 262144, 65536, 16384
    // and 4096 bytes, so the result is 3: a level that just fills a page is not below it. If no
    // level is, or there is only one, the result is 1, which need not be an existing level.
    for (std::uint32_t level = 0; level < levelCount && levelCount > 1; ++level) {
        if (bytesOf(paddedLevel(level), elementBytes(0)) < sparsePageBytes) return level;
    }
    return 1;
}

SparseTextureSize Texture::sparseSize() const {
    return {sparsePageBytes,   params.width,          params.height,
            format.blockWidth, format.blockHeight,    std::uint32_t(elementBytes(0)),
            levelCount,        firstLevelBelowPage(), format.isASTC()};
}

Texture::Size Texture::sparseTile() const {
    const auto element = elementBytes(0);
    if (!isSparse() || element == 0) return {};
    // With a page table, the shape follows from how many elements fit a page; otherwise it is the
    // hardware's tile, which holds more when level 0 is reduced. Both count blocks, so the result
    // is multiplied into pixels.
    const auto tile = hasPageTable() ? tileOfElements(ceilLog2(sparsePageBytes / element))
                                     : tileSize(element * (isReduced(0) ? 4 : 8));
    if (!tile) return {};
    return {format.blockWidth * tile->width(), format.blockHeight * tile->height(), 1};
}

/// A level that is smaller than a page in one direction would share it, or have pages of a shape
/// that applications do not know.
std::uint32_t Texture::levelsBeforeTail() const {
    // The result is also the number of the first level in the tail. When it equals `levelCount`,
    // as for textures that are not sparse, there is no tail.
    if (!isSparse()) return levelCount;
    const auto consistsOfPages = [&](std::uint32_t level) {
        if (!hasPageTable()) return isLevelTiled(level);
        const auto page = tileOfElements(ceilLog2(sparsePageBytes / elementBytes(0)));
        const auto size = sparseLevelSize(sparseSize(), level);
        return size.log2Width >= page.log2Width && size.log2Height >= page.log2Height;
    };
    std::uint32_t level = 0;
    while (level < levelCount && consistsOfPages(level)) ++level;
    return level;
}

// The two answers can differ. Without `pageTiles`, the bytes of a level decide; with it, a level
// must span a page in both directions, so a long narrow one can enter the tail earlier.
std::uint32_t Texture::firstMipInTail(bool pageTiles) const {
    if (!pageTiles) return firstLevelBelowPage();
    const auto level = levelsBeforeTail();
    return level < levelCount ? level : 1;
}

Texture::MipTail Texture::mipTail() const {
    const auto first = levelsBeforeTail();
    const bool hasRows = layout.order == ZarnHardwareTextureMemoryOrder::linear;
    const auto start = getLevelOffset(View::gpu, first) / sparsePageBytes;
    // Linear textures get 0 from `getMipmapSize`, so their end comes from the size of the data.
    const auto end =
        divideUp(hasRows ? dataSize(View::gpu, 0) : getMipmapSize(View::gpu), sparsePageBytes);
    // Counted in pages of one slice. Each depth slice of a volume has a tail of its own, so the
    // total is `pages` times `slices`.
    return {start, first < levelCount ? end - start : 0, isVolume() ? levelSize(first).depth : 1u};
}

std::uint64_t Texture::tailSize(bool pageTiles, bool effectivePage) const {
    if (!isSparse()) return 0;
    if (!hasPageTable()) {
        const auto tail = mipTail();
        return roundUp(tail.pages * tail.slices * sparsePageBytes,
                       effectivePage || !pageTiles ? sparsePageBytes : params.sparsePageBytes);
    }
    const auto size = sparseSize();
    std::uint64_t pages = 0;
    // Without `pageTiles` the start and `size.firstMipInTail` are the same level, so at most that
    // one is counted. With a single level both are 1, beyond the last level 0, and the size is 0.
    // With `pageTiles`, the levels from the start up to that one are added, each for its whole
    // depth.
    for (auto level = firstMipInTail(pageTiles);
         level <= std::min(size.firstMipInTail, levelCount - 1); ++level) {
        pages += pagesCountedInTail(size, level) * levelSize(level).depth;
    }
    return pages * sparsePageBytes;
}

}  // namespace Zarn
