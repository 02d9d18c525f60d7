#include "driver/submission/sparse_mapping.h"

#include <algorithm>
#include <optional>

#include "driver/common/bits.h"
#include "driver/texture_access/morton.h"

namespace Zarn {
namespace {

using Dimension = ZarnHardwareTextureDimension;

struct Range {
    std::uint64_t begin, end;
    std::uint64_t size() const { return end - begin; }
};

Range clamped(std::uint64_t begin, std::uint64_t size, std::uint64_t limit) {
    begin = std::min(begin, limit);
    return {begin, begin + std::min(size, limit - begin)};
}

/// From one slice to the next.
std::uint64_t sliceTiles(const Texture& texture) {
    const auto& layout = texture.layout;
    const bool hasSlices = layout.isArray() || layout.dimension == Dimension::cube ||
                           layout.dimension == Dimension::d3;
    if (!hasSlices) return 0;
    const bool hasRows = layout.isArray() && layout.order == ZarnHardwareTextureMemoryOrder::linear;
    return divideUp(hasRows ? texture.getGPULayerSize() : texture.getMipmapSize(View::gpu),
                    texture.sparsePageBytes);
}

std::uint64_t sliceCount(const Texture& texture) {
    return (texture.layout.isArray() ? texture.params.arrayLength : 1) * texture.faceCount();
}

/// A level as a grid of tiles, and of pages on top of it.
struct TileGrid {
    bool isTail;
    std::uint64_t pageWidth, pageHeight;  ///< of a page, in tiles
    std::uint64_t width, height;          ///< in tiles
    std::uint64_t pagesAcross, pagesDown;
    std::uint64_t firstTile, sliceTiles;
    Range slices;  ///< that the operation names

    std::uint64_t tile(std::uint64_t slice, std::uint64_t row, std::uint64_t column) const {
        return firstTile + slice * sliceTiles + row * width + column;
    }
    /// The tile rows of a row of pages.
    Range rowsOf(std::uint64_t pageRow) const {
        return {std::min(pageRow * pageHeight, height),
                std::min((pageRow + 1) * pageHeight, height)};
    }
    /// The tile columns of columns of pages.
    Range columnsOf(Range pages) const {
        return {std::min(pages.begin * pageWidth, width), std::min(pages.end * pageWidth, width)};
    }
};

/// None when the texture has no such level or slice. In a volume, `depth` slices are meant from `z`
/// on; the tail of a volume has all of them.
std::optional<TileGrid> tileGrid(const Texture& texture, std::uint64_t level, std::uint64_t slice,
                                 std::uint64_t z, std::uint64_t depth) {
    const auto tail = texture.levelsBeforeTail();
    if (texture.sparsePageBytes == 0 || level >= texture.levelCount || level > tail) return {};
    const auto layoutLevel = texture.params.baseLevel + std::uint32_t(level);
    const auto size =
        texture.isTextureBuffer() ? texture.gpuSize() : texture.levelSize(layoutLevel);
    const std::uint64_t pageBytes = texture.params.sparsePageBytes;
    const auto pageTiles = pageBytes / texture.sparsePageBytes;

    TileGrid grid{};
    grid.isTail = level == tail;
    if (texture.layout.dimension == Dimension::d3) {
        if (grid.isTail) z = 0, depth = size.depth;
        grid.slices = clamped(z, depth, texture.params.depth);
    } else {
        if (slice >= sliceCount(texture)) return {};
        grid.slices = {slice, slice + 1};
    }
    const bool pagesAreRows = grid.isTail || texture.layout.dimension == Dimension::d1;
    grid.pageHeight = pagesAreRows ? 1 : std::uint64_t{1} << floorLog2(pageTiles) / 2;
    grid.pageWidth = pageTiles / grid.pageHeight;
    if (grid.isTail) {
        grid.width = texture.tailSize(true, true) / texture.sparsePageBytes;
        grid.height = 1;
        grid.pagesAcross = divideUp(texture.tailSize(true, false), pageBytes);
    } else {
        grid.width = divideUp(size.width, texture.sparseTile.width);
        grid.height = divideUp(size.height, texture.sparseTile.height);
        grid.pagesAcross = divideUp(grid.width, grid.pageWidth);
    }
    grid.pagesDown = divideUp(grid.height, grid.pageHeight);
    grid.firstTile =
        divideUp(texture.getLevelOffset(View::gpu, layoutLevel), texture.sparsePageBytes);
    grid.sliceTiles = sliceTiles(texture);
    return grid;
}

SparseMappingEntry run(bool map, std::uint64_t source, std::uint64_t count, std::uint64_t tile) {
    return {map, {}, std::uint32_t(source), std::uint32_t(count), std::uint32_t(tile)};
}

/// One row of pages. In the heap the pages follow each other, each with its tiles in Morton order,
/// so that at most two tiles of a row are neighbours there.
void mapPageRow(std::vector<SparseMappingEntry>& entries, const TileGrid& grid, bool map,
                std::uint64_t firstPage, std::uint64_t slice, std::uint64_t pageRow,
                Range columns) {
    const auto pageTiles = grid.pageWidth * grid.pageHeight;
    const auto firstHeapTile = firstPage * pageTiles;
    const auto rows = grid.rowsOf(pageRow);
    if (grid.pageHeight == 1) {
        if (rows.size() == 0) return;
        entries.push_back(
            run(map, firstHeapTile, columns.size(), grid.tile(slice, rows.begin, columns.begin)));
        return;
    }
    const MortonOrder order(ceilLog2(grid.pageWidth), ceilLog2(grid.pageHeight));
    for (auto row = rows.begin; row < rows.end; ++row) {
        for (auto column = columns.begin; column < columns.end; column += 2) {
            const auto distance = column - columns.begin;
            const auto heapTile = firstHeapTile + distance / grid.pageWidth * pageTiles +
                                  order.index(std::uint32_t(distance % grid.pageWidth),
                                              std::uint32_t(row - rows.begin));
            entries.push_back(run(map, heapTile, std::min<std::uint64_t>(columns.end - column, 2),
                                  grid.tile(slice, row, column)));
        }
    }
}

}  // namespace

SparseMapping updateSparseMapping(const Texture& texture,
                                  const TLQ4TextureMappingOperation& operation) {
    const auto& [origin, size] = operation.region;
    if (operation.mode > TLQSparseMappingModeUnmap) return {};
    const auto grid = tileGrid(texture, operation.level, operation.slice, origin.z, size.depth);
    if (!grid) return {};
    const auto rows = clamped(origin.y, size.height, grid->pagesDown);
    const auto columns = clamped(origin.x, size.width, grid->pagesAcross);

    SparseMapping mapping;
    mapping.room =
        grid->slices.size() * grid->pageWidth * grid->pageHeight * rows.size() * columns.size();
    if (mapping.room == 0) return mapping;
    const bool map = operation.mode == TLQSparseMappingModeMap;
    std::uint64_t page = std::uint32_t(operation.heapOffset);
    for (auto slice = grid->slices.begin; slice < grid->slices.end; ++slice) {
        for (auto row = rows.begin; row < rows.end; ++row) {
            mapPageRow(mapping.entries, *grid, map, page, slice, row, grid->columnsOf(columns));
            page += columns.size();
        }
    }
    return mapping;
}

SparseMapping copySparseMapping(const Texture& source, const Texture& destination,
                                const TLQ4TextureMappingCopy& operation) {
    const auto& [origin, size] = operation.source;
    const auto& to = operation.destinationOrigin;
    const auto from =
        tileGrid(source, operation.sourceLevel, operation.sourceSlice, origin.z, size.depth);
    const auto into = tileGrid(destination, operation.destinationLevel, operation.destinationSlice,
                               to.z, size.depth);
    if (!from || !into || from->isTail != into->isTail) return {};
    const auto rows = clamped(origin.y, size.height, from->pagesDown);
    const auto rowsInto = clamped(to.y, size.height, into->pagesDown);
    const auto pages = clamped(origin.x, size.width, from->pagesAcross);
    if (pages.size() == 0) return {};
    const auto columns = from->columnsOf(pages);
    const auto columnsInto = into->columnsOf(clamped(to.x, size.width, into->pagesAcross));
    const auto length = std::min(columns.size(), columnsInto.size());

    SparseMapping mapping;
    mapping.room = from->slices.size() * from->pageHeight * rows.size();
    const auto sliceCount = std::min(from->slices.size(), into->slices.size());
    const auto rowCount = std::min(rows.size(), rowsInto.size());
    for (std::uint64_t slice = 0; slice < sliceCount; ++slice) {
        for (std::uint64_t row = 0; row < rowCount; ++row) {
            const auto tiles = from->rowsOf(rows.begin + row);
            const auto tilesInto = into->rowsOf(rowsInto.begin + row);
            for (std::uint64_t i = 0; i < std::min(tiles.size(), tilesInto.size()); ++i) {
                mapping.entries.push_back(run(
                    false, from->tile(from->slices.begin + slice, tiles.begin + i, columns.begin),
                    length,
                    into->tile(into->slices.begin + slice, tilesInto.begin + i,
                               columnsInto.begin)));
            }
        }
    }
    return mapping;
}

}  // namespace Zarn
