/// Levels of sparse textures. Their memory comes in pages that are reached through a table, an
/// entry for each page; the smallest levels share the pages of the mip tail.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"
#include "driver/texture_access/tile_shape.h"

namespace Zarn {

struct SparsePageEntry : Word<SparsePageEntry> {
    struct Page : Field<0, 26, 14> {};  ///< GPU address
    struct Valid : Flag<30> {};
    struct Mapped : Flag<31> {};
    using Fields = FieldList<Page, Valid, Mapped>;

    static constexpr std::uint64_t pageUnit = 16384;  ///< of page numbers elsewhere
    /// Entries that follow each other in a table, before as many other words. The table of a slice
    /// begins at such a run.
    static constexpr std::uint64_t run = 256;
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

/// From the start of the tail to this level, in bytes.
std::uint64_t get_level_offset_within_tail(const SparseTextureSize& texture, std::uint32_t level);

/// A rectangle of pages of one level, as the programs that map them take it.
struct ZarnSparseTextureConstInputs {
    std::uint32_t firstTileColumn, firstTileRow;
    std::uint32_t pageTableIndexBase;
    std::uint32_t columnBits, rowBits;
    std::uint32_t tileWidthBits, tileHeightBits;
    std::uint32_t tileColumns, tileRows;
    std::uint8_t bytesPerElement;
    bool columnBitFirst;
};

/// `x` to `height` are in pages of the default shape. From `regionLevelLimit` on the region is the
/// whole level.
void zarnCalcSparseInputs(const SparseTextureSize& texture, std::uint32_t regionLevelLimit,
                          std::uint32_t slice, std::uint32_t level, std::uint32_t x,
                          std::uint32_t y, std::uint32_t width, std::uint32_t height,
                          ZarnSparseTextureConstInputs& out);

}  // namespace Zarn
