/*
 * Works out where the pages of a sparse texture's levels stand in its page table, and at which
 * byte the levels inside the mip tail begin. Page counts and grid positions come from sizes
 * rounded up to powers of two, so they are sums and differences of bits. sparseLevel places a
 * level within a slice, and zarnCalcSparseInputs turns that into a request narrowed to a region.
 * The offset functions at the end take their pages from that request alone, so it has to be filled
 * in before them.
 */
#include "driver/texture_access/sparse_layout.h"

#include <algorithm>

#include "driver/texture_access/morton.h"
#include "driver/texture_access/texture_description.h"

namespace Zarn {
namespace {

constexpr std::uint64_t tailAlignment = 128;

unsigned pageBits(const SparseTextureSize& texture) {
    return ceilLog2(texture.pageBytes / texture.bytesPerElement);
}

/// The size of level 0 halved over and over, each side for itself.
TileShape halvedSize(const SparseTextureSize& texture, std::uint32_t level) {
    const auto halve = [&](std::uint32_t size, std::uint32_t block) {
        // Rounding up comes before halving: 129 elements make 8 bits and so 128 elements at level
        // 1, though the shifted size is 64. Bits stop at 0, which leaves one element.
        const unsigned bits = ceilLog2(divideUp(size, block));
        return bits > level ? bits - level : 0;
    };
    return {halve(texture.baseWidth, texture.blockWidth),
            halve(texture.baseHeight, texture.blockHeight)};
}

// Pixels are rounded down for the level, then up to blocks. The result is 0 once the shift has
// dropped every bit, as in 5 >> 3.
std::uint32_t elementsOfLevel(std::uint32_t size, std::uint32_t block, std::uint32_t level) {
    return divideUp(size >> level, block);
}

// A 1x1 level of 4 bytes still takes 128, so each level in the tail starts on a multiple of the
// alignment.
std::uint64_t bytesInTail(const SparseTextureSize& texture, TileShape level) {
    return roundUp(std::uint64_t(texture.bytesPerElement) << (level.log2Width + level.log2Height),
                   tailAlignment);
}

/// Pages of the levels before this one.
std::uint64_t pagesBefore(const SparseTextureSize& texture, std::uint32_t level) {
    const unsigned bits = pageBits(texture);
    std::uint64_t pages = 0;
    for (std::uint32_t i = 0; i < level; ++i) {
        const auto size = halvedSize(texture, i);
        const unsigned elements = size.log2Width + size.log2Height;
        // A level smaller than a page counts as one page. With 14 page bits, a 512x512 level 0 has
        // 18 bits and takes 16 pages; the levels after it take 4, 1 and 1.
        pages += std::uint64_t(1) << (elements > bits ? elements - bits : 0);
    }
    return pages;
}

bool tailHasSeveralPages(const SparseTextureSize& texture) {
    std::uint64_t bytes = 0;
    if (texture.levelCount < 2) return false;
    for (auto i = texture.firstMipInTail; i < texture.levelCount; ++i) {
        bytes += bytesInTail(texture, halvedSize(texture, i));
    }
    return bytes > texture.pageBytes;
}

/// Of a page in a level's grid of pages.
template <class Grid>
std::uint64_t indexIn(const Grid& grid, std::uint32_t column, std::uint32_t row) {
    // Serves both SparseLevel and the request, which must number their pages alike.
    return grid.columnBitFirst ? interleave(column, grid.columnBits, row, grid.rowBits)
                               : interleave(row, grid.rowBits, column, grid.columnBits);
}

}  // namespace

SparseTextureSize sparseSizeOf(const TextureDescription& texture) {
    // The samples of an element count as its bytes: 4 bytes with 4 samples make 16, so a page
    // holds a quarter as many elements.
    return {texture.sparsePageBytes, texture.width,
            texture.height,          texture.blockWidth,
            texture.blockHeight,     texture.bytesPerElement * texture.sampleCount,
            texture.levelCount,      texture.firstMipInTail,
            texture.powerOfTwoLevels};
}

TileShape sparseLevelSize(const SparseTextureSize& texture, std::uint32_t level) {
    if (texture.powerOfTwoLevels) return halvedSize(texture, level);
    return {ceilLog2(elementsOfLevel(texture.baseWidth, texture.blockWidth, level)),
            ceilLog2(elementsOfLevel(texture.baseHeight, texture.blockHeight, level))};
}

std::uint64_t SparseLevel::entryOf(std::uint32_t column, std::uint32_t row) const {
    return firstEntry + indexIn(*this, column, row);
}

SparseLevel sparseLevel(const SparseTextureSize& texture, std::uint32_t slice,
                        std::uint32_t level) {
    SparseLevel result;
    const auto tail = texture.firstMipInTail, counted = std::min(level, tail);
    // Every slice takes the pages of the levels before the tail and of the tail's first level,
    // rounded up to whole runs. A texture with a single level counts that one, whatever
    // firstMipInTail says. Halved sizes are used even without powerOfTwoLevels, so that flag does
    // not move any entry.
    const auto pagesOfSlice =
        roundUp(pagesBefore(texture, texture.levelCount < 2 ? 1 : tail + 1), SparsePageEntry::run);
    result.firstEntry = pagesOfSlice * slice + pagesBefore(texture, counted);
    result.level = sparseLevelSize(texture, counted);
    result.tile =
        reshapeTile(tileOfElements(pageBits(texture)), result.level.width(), result.level.height());
    if (texture.powerOfTwoLevels) {
        result.width = result.level.width();
        result.height = result.level.height();
    } else {
        // The shift may have left 0, but a level keeps at least one element.
        result.width =
            std::max(elementsOfLevel(texture.baseWidth, texture.blockWidth, counted), 1u);
        result.height =
            std::max(elementsOfLevel(texture.baseHeight, texture.blockHeight, counted), 1u);
    }
    const auto beyond = [](unsigned size, unsigned tile) { return size > tile ? size - tile : 0; };
    result.multiPageTail = level >= tail && tailHasSeveralPages(texture);
    // The additional bit doubles the columns for a tail of several pages; zarnCalcSparseInputs
    // adds a column to match.
    result.columnBits =
        beyond(result.level.log2Width, result.tile.log2Width) + unsigned(result.multiPageTail);
    result.rowBits = beyond(result.level.log2Height, result.tile.log2Height);
    result.columnBitFirst = result.tile.log2Width == result.tile.log2Height;
    return result;
}

std::uint64_t get_level_offset_within_tail(const SparseTextureSize& texture, std::uint32_t level) {
    std::uint64_t offset = 0;
    // Gives 0 up to the tail's first level. If that is 64x64 with 4 bytes an element, the level
    // two further on starts at 16384 + 4096 = 20480.
    for (auto i = texture.firstMipInTail; i < level; ++i) {
        offset += bytesInTail(texture, halvedSize(texture, i));
    }
    return offset;
}

std::uint64_t pagesCountedInTail(const SparseTextureSize& texture, std::uint32_t level) {
    if (level < texture.firstMipInTail) {
        return divideUp(bytesInTail(texture, halvedSize(texture, level)), texture.pageBytes);
    }
    std::uint64_t bytes = 0;
    for (auto i = texture.firstMipInTail; i < texture.levelCount; ++i) {
        bytes += bytesInTail(texture, halvedSize(texture, i));
    }
    return divideUp(bytes, texture.pageBytes);
}

// ---- Requests

void zarnCalcSparseInputs(const SparseTextureSize& texture, std::uint32_t regionLevelLimit,
                          std::uint32_t slice, std::uint32_t level, const SparseRegion& region,
                          ZarnSparseTextureConstInputs& out) {
    const auto place = sparseLevel(texture, slice, level);
    const auto tile = place.tile, page = tileOfElements(pageBits(texture));
    out.firstEntry = std::uint32_t(place.firstEntry);
    out.columnBits = place.columnBits;
    out.rowBits = place.rowBits;
    out.log2PageWidth = tile.log2Width;
    out.log2PageHeight = tile.log2Height;
    out.firstColumn = out.firstRow = 0;
    out.columns = divideUp(place.width, tile.width());
    out.rows = divideUp(place.height, tile.height());
    out.elementBytes = std::uint8_t(texture.bytesPerElement);
    out.columnBitFirst = place.columnBitFirst;
    // A level in the tail is compared as firstMipInTail, so the whole tail falls on one side of
    // the limit.
    if (std::min(level, texture.firstMipInTail) < regionLevelLimit) {
        // From pages of the default shape to those of this level.
        const auto rescale = [](std::uint64_t start, std::uint64_t size, unsigned from, unsigned to,
                                std::uint32_t& first, std::uint32_t& count) {
            // `count` comes in as the level's whole extent and serves as the limit before it is
            // overwritten. The start rounds down and the end up, so partly covered tiles are
            // included: from 7 bits to 8, pages 3 and 4 are elements 384 to 640, hence tiles 1 and
            // 2. A start past the limit yields a count of 0.
            const std::uint64_t limit = count, end = divideUp((start + size) << from, 1ull << to);
            first = std::uint32_t(std::min((start << from) >> to, limit));
            count = std::uint32_t(std::min(end, limit)) - first;
        };
        rescale(region.x, region.width, page.log2Width, tile.log2Width, out.firstColumn,
                out.columns);
        rescale(region.y, region.height, page.log2Height, tile.log2Height, out.firstRow, out.rows);
    }
    // Added after the region was clamped, since the limit there knows only the columns of the
    // level itself.
    out.columns += place.multiPageTail;
}

namespace {

std::uint64_t entryOf(const ZarnSparseTextureConstInputs& request, std::uint32_t column,
                      std::uint32_t row) {
    column += request.firstColumn;
    row += request.firstRow;
    // Entries follow one another here and the row has no effect. zarnCalcSparseInputs leaves
    // countsThroughTail as it finds it, so the choice is the caller's.
    if (request.countsThroughTail) return request.firstEntry + std::uint64_t(column);
    return request.firstEntry + indexIn(request, column, row);
}

}  // namespace

std::uint64_t get_pte_offset(const ZarnSparseTextureConstInputs& request, std::uint32_t column,
                             std::uint32_t row) {
    return SparsePageEntry::place(entryOf(request, column, row));
}

void get_sstt_gpu_va_region_offset(const ZarnSparseTextureConstInputs& request,
                                   std::uint64_t& start, std::uint64_t& end) {
    constexpr std::uint64_t entryBytes = sizeof(SparsePageEntry);
    start = get_pte_offset(request, 0, 0) * entryBytes;
    // The end is exclusive. The request needs at least one column and one row, as the unsigned
    // subtraction would wrap at 0. Since the grid is interleaved, the span may also hold entries
    // of pages outside the region.
    end = (get_pte_offset(request, request.columns - 1, request.rows - 1) + 1) * entryBytes;
}

}  // namespace Zarn
