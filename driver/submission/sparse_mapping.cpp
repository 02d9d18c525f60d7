#include "driver/submission/sparse_mapping.h"

#include <algorithm>
#include <optional>

#include "driver/common/bits.h"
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
    return divideUp(hasRows ? texture.getGPULayerSize() : texture.getMipmapSize(View::gpu),
                    texture.sparsePageBytes);
}

/// A level as a grid of tiles, and of pages on top of it. The tail is a single row.
struct TileGrid {
    bool isTail;
    std::uint64_t pageWidth, pageHeight;  ///< of a page, in tiles
    std::uint64_t width, height;          ///< in tiles
    std::uint64_t firstTile, sliceTiles;
    std::uint64_t rowTiles;  ///< of a row that follow each other; then the next slice has some
    SparseRange slices;      ///< that the operation names

    std::uint64_t pagesAcross() const { return divideUp(width, pageWidth); }
    std::uint64_t pagesDown() const { return divideUp(height, pageHeight); }
    std::uint64_t pageTiles() const { return pageWidth * pageHeight; }
    bool has(std::uint64_t column, std::uint64_t row) const {
        return column < width && row < height;
    }
    std::uint64_t tile(std::uint64_t slice, std::uint64_t column, std::uint64_t row) const {
        return firstTile + (slice + column / rowTiles) * sliceTiles + row * width +
               column % rowTiles;
    }
};

struct GridOrFault {
    const char* fault = nullptr;
    std::optional<TileGrid> grid = {};  ///< none behind the first level of the tail, which maps all
};

/// In a volume, `depth` slices are meant from `z` on; its tail has those of all slices.
GridOrFault tileGrid(const Texture& texture, std::uint64_t level, std::uint64_t slice,
                     std::uint64_t z, std::uint64_t depth) {
    if (level >= texture.levelCount - texture.params.baseLevel ||
        (!texture.isVolume() && slice >= texture.sliceCount())) {
        return {"The texture has no such level or slice"};
    }
    const auto layoutLevel = texture.params.baseLevel + std::uint32_t(level);
    const auto firstInTail = texture.levelsBeforeTail();
    if (layoutLevel > firstInTail) return {};

    TileGrid grid{};
    grid.isTail = layoutLevel == firstInTail;
    grid.sliceTiles = sliceTiles(texture);
    grid.slices = {slice, slice + 1};
    const auto pageTiles = texture.params.sparsePageBytes / texture.sparsePageBytes;
    if (grid.isTail) {
        const auto tail = texture.mipTail();
        if (texture.isVolume()) grid.slices = {0, 1};
        grid.pageWidth = pageTiles;
        grid.pageHeight = grid.height = 1;
        grid.width = tail.pages * tail.slices;
        grid.firstTile = tail.firstPage;
        grid.rowTiles = tail.pages;
    } else {
        const auto size = texture.levelSize(layoutLevel), tile = texture.sparseTile();
        if (texture.isVolume()) grid.slices = SparseRange::inside(size.depth, z, depth);
        grid.pageHeight = std::uint64_t{1} << floorLog2(pageTiles) / 2;
        grid.pageWidth = pageTiles / grid.pageHeight;
        grid.width = grid.rowTiles = divideUp(size.width, tile.width);
        grid.height = divideUp(size.height, tile.height);
        grid.firstTile = texture.getLevelOffset(View::gpu, layoutLevel) / texture.sparsePageBytes;
    }
    return {nullptr, grid};
}

/// Tiles that follow each other on both sides become one run.
void add(std::vector<SparseMappingEntry>& entries, bool map, std::uint64_t source,
         std::uint64_t tile) {
    if (!entries.empty()) {
        auto& last = entries.back();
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
    const auto pages = grid.slices.size() * rows.size() * columns.size();
    const bool map = operation.mode == TLQSparseMappingModeMap;
    if (map && !platform::isWithin(operation.heapOffset, pages,
                                   heapBytes / texture.params.sparsePageBytes)) {
        return {"The heap has no such pages"};
    }

    SparseMapping mapping{.room = pages * grid.pageTiles()};
    auto page = operation.heapOffset;
    for (auto slice = grid.slices.begin; slice < grid.slices.end; ++slice) {
        eachTile(grid, columns.size(), rows.size(), [&](auto column, auto row, auto inPage) {
            const auto x = columns.begin * grid.pageWidth + column;
            const auto y = rows.begin * grid.pageHeight + row;
            if (!grid.has(x, y)) return;
            const auto inRegion = row / grid.pageHeight * columns.size() + column / grid.pageWidth;
            const auto tile = grid.tile(slice, x, y);
            add(mapping.entries, map, map ? (page + inRegion) * grid.pageTiles() + inPage : tile,
                tile);
        });
        page += rows.size() * columns.size();
    }
    return mapping;
}

SparseMappingCopy copySparseMapping(const Texture& source, const Texture& destination,
                                    const TLQ4TextureMappingCopy& operation) {
    const auto& [origin, size] = operation.source;
    const auto& to = operation.destinationOrigin;
    const auto [faultFrom, from] =
        tileGrid(source, operation.sourceLevel, operation.sourceSlice, origin.z, size.depth);
    const auto [faultInto, into] = tileGrid(destination, operation.destinationLevel,
                                            operation.destinationSlice, to.z, size.depth);
    if (!from || !into) return {{faultFrom ? faultFrom : faultInto}, {}};
    if (from->isTail != into->isTail) return {{"Only one of the levels shares its pages"}, {}};
    const auto count = [&](std::uint64_t pages, std::uint64_t start, std::uint64_t pagesInto,
                           std::uint64_t startInto, std::uint64_t wanted) {
        return std::min(SparseRange::inside(pages, start, wanted).size(),
                        SparseRange::inside(pagesInto, startInto, wanted).size());
    };
    const auto columns =
        count(from->pagesAcross(), origin.x, into->pagesAcross(), to.x, size.width);
    const auto rows = count(from->pagesDown(), origin.y, into->pagesDown(), to.y, size.height);
    const auto slices = std::min(from->slices.size(), into->slices.size());

    SparseMappingCopy copy;
    for (std::uint64_t slice = 0; slice < slices; ++slice) {
        eachTile(*from, columns, rows, [&](auto column, auto row, auto) {
            const auto x = origin.x * from->pageWidth + column,
                       y = origin.y * from->pageHeight + row;
            const auto xInto = to.x * into->pageWidth + column,
                       yInto = to.y * into->pageHeight + row;
            if (!into->has(xInto, yInto)) return;
            const auto tile = into->tile(into->slices.begin + slice, xInto, yInto);
            if (from->has(x, y)) {
                add(copy.copied.entries, false, from->tile(from->slices.begin + slice, x, y), tile);
            } else {
                add(copy.unmapped.entries, false, tile, tile);
            }
        });
    }
    // Inside a texture, no tile is replaced before it was copied.
    auto& copied = copy.copied.entries;
    if (source.gpuAddress() == destination.gpuAddress() && !copied.empty() &&
        copied.front().sourceTile < copied.front().textureTile) {
        std::reverse(copied.begin(), copied.end());
    }
    copy.copied.room = std::max(slices * rows * from->pageHeight, copied.size());
    copy.unmapped.room = copy.unmapped.entries.size();
    return copy;
}

}  // namespace Zarn
