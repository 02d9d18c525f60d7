/// Sparse textures without a page table: their levels are grids of the GPU's 16 KiB tiles, and of
/// an application's pages on top of them, which are 1, 4 or 16 tiles. A page is a square of tiles,
/// or a row in the levels that share their pages, the tail.
///
/// Levels can end inside a page. The rest of it stands behind all levels: whoever shows a page
/// shows all of it, and can share it with a texture that goes on there.
#pragma once

#include <cstdint>

#include "driver/common/bits.h"

namespace Zarn {

class Texture;

struct PageGrid {
    std::uint64_t pageWidth, pageHeight;  ///< of a page, in tiles
    std::uint64_t width, height;          ///< of the level, in tiles
    std::uint64_t slices;                 ///< with a grid each; a volume's tail is one for all

    std::uint64_t pagesAcross() const { return divideUp(width, pageWidth); }
    std::uint64_t pagesDown() const { return divideUp(height, pageHeight); }
    std::uint64_t pageTiles() const { return pageWidth * pageHeight; }
    /// Of its pages, in a slice.
    std::uint64_t tilesBeyondLevel() const {
        return pagesAcross() * pagesDown() * pageTiles() - width * height;
    }
};

/// Of a level up to the first one in the tail.
PageGrid pageGrid(const Texture& texture, std::uint32_t level);
/// Of this level and those behind it.
std::uint64_t tilesBeyondLevels(const Texture& texture, std::uint32_t firstLevel);

}  // namespace Zarn
