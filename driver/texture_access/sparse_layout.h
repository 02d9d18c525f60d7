/// Levels of sparse textures. Their memory comes in pages that are reached through a table, an
/// entry for each page; the smallest levels share the pages of the mip tail.
#pragma once

#include <algorithm>
#include <cstdint>

#include "driver/hardware/sparse_pages.h"
#include "driver/texture_access/tile_shape.h"

namespace Zarn {

struct TextureDescription;

/// Of pages, rows, columns or slices.
struct SparseRange {
    std::uint64_t begin, end;
    std::uint64_t size() const { return end - begin; }

    /// What there is of a range that an application names.
    static constexpr SparseRange inside(std::uint64_t limit, std::uint64_t begin,
                                        std::uint64_t size) {
        begin = std::min(begin, limit);
        return {begin, begin + std::min(size, limit - begin)};
    }
};

/// The texture as its page table sees it.
struct SparseTextureSize {
    std::uint32_t pageBytes;
    std::uint32_t baseWidth, baseHeight;    ///< of level 0, in pixels
    std::uint32_t blockWidth, blockHeight;  ///< pixels of an element
    std::uint32_t bytesPerElement;
    std::uint32_t levelCount, firstMipInTail;
    bool powerOfTwoLevels;  ///< a level has half the rounded size of the one before
};
SparseTextureSize sparseSizeOf(const TextureDescription& texture);
/// In elements, rounded up to powers of two.
TileShape sparseLevelSize(const SparseTextureSize& texture, std::uint32_t level);

/// Where a level's pages stand in the table of a slice. In the tail, that of the first level there.
struct SparseLevel {
    std::uint64_t firstEntry;
    TileShape level;               ///< rounded up to powers of two
    std::uint32_t width, height;   ///< in elements, as its tiles cover it
    TileShape tile;                ///< the elements of a page
    unsigned columnBits, rowBits;  ///< of the grid of pages
    bool columnBitFirst;
    bool multiPageTail;  ///< the level lies in a tail that has more than one page

    std::uint64_t entryOf(std::uint32_t column, std::uint32_t row) const;
};

SparseLevel sparseLevel(const SparseTextureSize& texture, std::uint32_t slice, std::uint32_t level);

/// From the start of the tail to this level, in bytes. The levels before it take their size rounded
/// up, as they do in a texture that is not sparse.
std::uint64_t get_level_offset_within_tail(const SparseTextureSize& texture, std::uint32_t level);

/// Pages that the levels sharing pages are counted by, from the first of them on. The last level
/// counted, `firstMipInTail`, stands for all behind it. A level may have fewer: the count is that
/// of its size rounded up.
std::uint64_t pagesCountedInTail(const SparseTextureSize& texture, std::uint32_t level);

/// In pages of the default shape.
struct SparseRegion {
    std::uint32_t x, y, width, height;
};
/// Fills in which pages are meant. From `regionLevelLimit` on the region is the whole level.
void zarnCalcSparseInputs(const SparseTextureSize& texture, std::uint32_t regionLevelLimit,
                          std::uint32_t slice, std::uint32_t level, const SparseRegion& region,
                          ZarnSparseTextureConstInputs& out);

/// In the page table, from the first page of the request: where it has an entry, in words, and the
/// bytes from the first entry to the last.
std::uint64_t get_pte_offset(const ZarnSparseTextureConstInputs& request, std::uint32_t column,
                             std::uint32_t row);
void get_sstt_gpu_va_region_offset(const ZarnSparseTextureConstInputs& request,
                                   std::uint64_t& start, std::uint64_t& end);

}  // namespace Zarn
