#include "driver/resources/textures/page_grid.h"

#include <algorithm>

#include "driver/resources/textures/texture.h"

namespace Zarn {

PageGrid pageGrid(const Texture& texture, std::uint32_t level) {
    const auto pageTiles = texture.params.sparsePageBytes / texture.sparsePageBytes;
    if (level == texture.levelsBeforeTail()) {
        const auto tail = texture.mipTail();
        return {pageTiles, 1, tail.pages * tail.slices, 1,
                texture.isVolume() ? 1 : texture.sliceCount()};
    }
    const auto size = texture.levelSize(level), tile = texture.sparseTile();
    const auto pageHeight = std::uint64_t{1} << floorLog2(pageTiles) / 2;
    return {pageTiles / pageHeight, pageHeight, divideUp(size.width, tile.width),
            divideUp(size.height, tile.height),
            texture.isVolume() ? size.depth : texture.sliceCount()};
}

std::uint64_t tilesBeyondLevels(const Texture& texture, std::uint32_t firstLevel) {
    const auto end = std::min(texture.levelsBeforeTail() + 1, texture.levelCount);
    std::uint64_t tiles = 0;
    for (auto level = firstLevel; level < end; ++level) {
        const auto grid = pageGrid(texture, level);
        tiles += grid.tilesBeyondLevel() * grid.slices;
    }
    return tiles;
}

}  // namespace Zarn
