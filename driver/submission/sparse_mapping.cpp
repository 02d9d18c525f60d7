/*
 * Turns requests to map, unmap or copy pages of sparse textures into runs of tiles. `tileGrid`
 * checks level and slice and works out where the tiles of the level lie; `eachTile` walks the
 * region, `TileGrid::tile` numbers each tile within the texture, and `add` joins neighbours into
 * runs. The source side of a run is in the heap for an update, and in the source texture for a
 * copy. Regions and heap offsets count pages, while entries count tiles.
 */
#include "driver/submission/sparse_mapping.h"

#include <algorithm>
#include <optional>

#include "driver/common/bits.h"
#include "driver/resources/textures/page_grid.h"
#include "driver/texture_access/morton.h"
#include "driver/texture_access/sparse_layout.h"
#include "platform/runtime/within.h"

namespace Zarn {
namespace {

using Dimension = ZarnHardwareTextureDimension;

/// From one slice to the next.
std::uint64_t sliceTiles(const Texture& texture) {
    const auto& layout = texture.layout;
    const bool hasRows = layout.isArray() && layout.order == ZarnHardwareTextureMemoryOrder::linear;
    // A tile that is only partly filled at the end counts as a whole one, so that the next slice
    // begins on a tile.
    return divideUp(hasRows ? texture.getGPULayerSize() : texture.getMipmapSize(View::gpu),
                    texture.sparsePageBytes);
}

/// What an operation names of a level.
struct TileGrid : PageGrid {
    bool isTail = false;
    SparseRange named = {};  ///< slices
    std::uint64_t firstTile = 0, sliceTiles = 0;
    std::uint64_t rowTiles = 0;  ///< of a row that follow each other; then the next slice has some
    std::uint64_t firstTileBeyond = 0;  ///< where pages go on that the level ends in

    std::uint64_t tile(std::uint64_t slice, std::uint64_t column, std::uint64_t row) const {
        if (column < width && row < height) {
            // In a tail, a row can be wider than what one slice holds, and goes on in the next
            // slice. With `firstTile` 10, `rowTiles` 4 and `sliceTiles` 100, column 5 of slice 0
            // and row 0 is tile 10 + 100 + 1 = 111. In other levels `rowTiles` is the width, so
            // the slice stays.
            return firstTile + (slice + column / rowTiles) * sliceTiles + row * width +
                   column % rowTiles;
        }
        const auto first = firstTileBeyond + slice * tilesBeyondLevel();
        const auto across = pagesAcross() * pageWidth - width;
        // Tiles right of the level come first, for all rows of the pages, then those below it.
        // Take a level of 5 by 3 tiles in two pages of 4 by 4 side by side: `across` is 3, column
        // 6 of row 1 is 3 + 1 = 4 behind `first`, and column 2 of row 3 is 4 * 3 + 0 + 2 = 14
        // behind it.
        if (column >= width) return first + row * across + column - width;
        return first + pagesDown() * pageHeight * across + (row - height) * width + column;
    }
};

// With neither fault nor grid the request is valid, but there is nothing to do.
struct GridOrFault {
    const char* fault = nullptr;
    std::optional<TileGrid> grid = {};  ///< none behind the first level of the tail, which maps all
};

/// In a volume, `depth` slices are meant from `z` on; its tail has those of all slices.
GridOrFault tileGrid(const Texture& texture, std::uint64_t level, std::uint64_t slice,
                     std::uint64_t z, std::uint64_t depth) {
    // The slice is not checked for a volume, whose slices come from `z` and `depth`.
    if (level >= texture.levelCount - texture.params.baseLevel ||
        (!texture.isVolume() && slice >= texture.sliceCount())) {
        return {"The texture has no such level or slice"};
    }
    const auto layoutLevel = texture.params.baseLevel + std::uint32_t(level);
    const auto firstInTail = texture.levelsBeforeTail();
    if (layoutLevel > firstInTail) return {};

    TileGrid grid{pageGrid(texture, layoutLevel)};
    grid.isTail = layoutLevel == firstInTail;
    grid.sliceTiles = sliceTiles(texture);
    // These tiles lie in front of the metadata, so their start is counted back from there.
    grid.firstTileBeyond = texture.metadataOffset(View::gpu) / texture.sparsePageBytes -
                           tilesBeyondLevels(texture, layoutLevel);
    if (!texture.isVolume()) {
        grid.named = {slice, slice + 1};
    } else if (grid.isTail) {
        // One pass is enough for the tail of a volume, since `tile` leads its columns on into the
        // further slices.
        grid.named = {0, 1};
    } else {
        grid.named = SparseRange::inside(grid.slices, z, depth);
    }
    if (grid.isTail) {
        const auto tail = texture.mipTail();
        grid.firstTile = tail.firstPage;
        grid.rowTiles = tail.pages;
    } else {
        grid.firstTile = texture.getLevelOffset(View::gpu, layoutLevel) / texture.sparsePageBytes;
        grid.rowTiles = grid.width;
    }
    return {nullptr, grid};
}

/// Tiles that follow each other on both sides become one run.
void add(std::vector<SparseMappingEntry>& entries, bool map, std::uint64_t source,
         std::uint64_t tile) {
    if (!entries.empty()) {
        auto& last = entries.back();
        // Both sides must go on. After a run of 3 from source 8 to tile 20, source 11 with tile 23
        // makes it 4 long, while source 11 with tile 30 begins a new one. `map` is not compared,
        // because one list holds entries of one kind.
        const bool follows =
            last.textureTile + last.tileCount == tile && last.sourceTile + last.tileCount == source;
        if (follows) {
            ++last.tileCount;
            return;
        }
    }
    entries.push_back({map, {}, std::uint32_t(source), 1, std::uint32_t(tile)});
}

/// Calls `visit` with the tiles of a region of pages, row after row: with the place of each in the
/// region, and with its place in its page.
template <class Visitor>
void eachTile(const TileGrid& grid, std::uint64_t columns, std::uint64_t rows,
              const Visitor& visit) {
    // In the heap a page has its tiles in Morton order.
    const MortonOrder order(ceilLog2(grid.pageWidth), ceilLog2(grid.pageHeight));
    // A row runs across all pages of the region before the next begins: 2 by 1 pages of 4 by 4
    // tiles are 4 rows of 8 columns. So tiles come in the order of the texture's rows, which `add`
    // needs to find neighbours.
    for (std::uint64_t row = 0; row < rows * grid.pageHeight; ++row) {
        for (std::uint64_t column = 0; column < columns * grid.pageWidth; ++column) {
            const auto inPage = order.index(std::uint32_t(column % grid.pageWidth),
                                            std::uint32_t(row % grid.pageHeight));
            visit(column, row, inPage);
        }
    }
}

}  // namespace

SparseMapping updateSparseMapping(const Texture& texture,
                                  const TLQ4TextureMappingOperation& operation,
                                  std::uint64_t heapBytes) {
    const auto& [origin, size] = operation.region;
    if (operation.mode > TLQSparseMappingModeUnmap) return {"There is no such mode"};
    const auto [fault, found] =
        tileGrid(texture, operation.level, operation.slice, origin.z, size.depth);
    if (!found) return {fault};
    const auto& grid = *found;
    const auto rows = SparseRange::inside(grid.pagesDown(), origin.y, size.height);
    const auto columns = SparseRange::inside(grid.pagesAcross(), origin.x, size.width);
    const auto pages = grid.named.size() * rows.size() * columns.size();
    const bool map = operation.mode == TLQSparseMappingModeMap;
    // Compared in whole pages, as the heap offset counts pages. Unmapping needs no memory, so its
    // offset is not checked.
    if (map && !platform::isWithin(operation.heapOffset, pages,
                                   heapBytes / texture.params.sparsePageBytes)) {
        return {"The heap has no such pages"};
    }

    // Enough for the worst case, in which no two tiles join and each has an entry of its own.
    SparseMapping mapping{.room = pages * grid.pageTiles()};
    auto page = operation.heapOffset;
    for (auto slice = grid.named.begin; slice < grid.named.end; ++slice) {
        eachTile(grid, columns.size(), rows.size(), [&](auto column, auto row, auto inPage) {
            const auto x = columns.begin * grid.pageWidth + column;
            const auto y = rows.begin * grid.pageHeight + row;
            // The page's number in the region, row after row. With pages of 4 by 4 tiles and 3
            // columns of pages, column 9 of row 5 is in page 1 * 3 + 2 = 5.
            const auto inRegion = row / grid.pageHeight * columns.size() + column / grid.pageWidth;
            const auto tile = grid.tile(slice, x, y);
            // With `page` 10, page 5 of the region, 16 tiles a page and place 6 in it, the heap
            // tile is 15 * 16 + 6 = 246.
            add(mapping.entries, map, (page + inRegion) * grid.pageTiles() + inPage, tile);
        });
        // The next slice takes the heap pages that follow those of this one.
        page += rows.size() * columns.size();
    }
    return mapping;
}

SparseMapping copySparseMapping(const Texture& source, const Texture& destination,
                                const TLQ4TextureMappingCopy& operation) {
    const auto& [origin, size] = operation.source;
    const auto& to = operation.destinationOrigin;
    const auto [faultFrom, from] =
        tileGrid(source, operation.sourceLevel, operation.sourceSlice, origin.z, size.depth);
    const auto [faultInto, into] = tileGrid(destination, operation.destinationLevel,
                                            operation.destinationSlice, to.z, size.depth);
    if (!from || !into) return {faultFrom ? faultFrom : faultInto};
    // Tiles of a tail belong to several levels at once, so a tail can only be copied to a tail.
    if (from->isTail != into->isTail) return {"Only one of the levels shares its pages"};
    const auto count = [&](std::uint64_t pages, std::uint64_t start, std::uint64_t pagesInto,
                           std::uint64_t startInto, std::uint64_t wanted) {
        // The smaller side decides, so the copy stays within both levels.
        return std::min(SparseRange::inside(pages, start, wanted).size(),
                        SparseRange::inside(pagesInto, startInto, wanted).size());
    };
    const auto columns =
        count(from->pagesAcross(), origin.x, into->pagesAcross(), to.x, size.width);
    const auto rows = count(from->pagesDown(), origin.y, into->pagesDown(), to.y, size.height);
    const auto slices = std::min(from->named.size(), into->named.size());

    SparseMapping copy;
    auto& entries = copy.entries;
    for (std::uint64_t slice = 0; slice < slices; ++slice) {
        eachTile(*from, columns, rows,
                 [&, &origin = origin, &from = from, &into = into](auto column, auto row, auto) {
                     // Both sides move by the same number of tiles, counted in pages of the
                     // source. Whole pages land on whole pages only if both textures have pages of
                     // the same shape.
                     add(entries, false,
                         from->tile(from->named.begin + slice, origin.x * from->pageWidth + column,
                                    origin.y * from->pageHeight + row),
                         into->tile(into->named.begin + slice, to.x * into->pageWidth + column,
                                    to.y * into->pageHeight + row));
                 });
    }
    // Inside a texture, no tile is replaced before it was copied.
    if (source.gpuAddress() == destination.gpuAddress() && !entries.empty() &&
        entries.front().sourceTile < entries.front().textureTile) {
        // Moving to higher tiles has to begin at the far end. With runs of 4 from 0 to 10 and from
        // 10 to 20, the first would replace tile 10 before the second has read it.
        std::reverse(entries.begin(), entries.end());
    }
    // Room for one run in each row of tiles: 2 slices with 3 rows of pages, each 4 tiles high,
    // give 24. Rows can break into several runs, for example at the edge of the level, and then
    // the number of entries counts if it is larger.
    copy.room = std::max(slices * rows * from->pageHeight, entries.size());
    return copy;
}

}  // namespace Zarn
