#include "driver/blit/sparse_headers.h"

#include <algorithm>
#include <tuple>

#include "driver/blit/sparse_requests.h"
#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/page_grid.h"
#include "driver/texture_access/sparse_layout.h"

namespace Zarn {
namespace {

/// The same in macroblocks.
struct HeaderRegion {
    explicit HeaderRegion(const SparseTexels& texels) {
        const auto block = texels.texture.getMacroblockDimensions();
        const auto size = texels.texture.levelSize(texels.place.level);
        whole = {divideUp(size.width, block.width), divideUp(size.height, block.height)};
        columns = SparseRange::inside(whole.columns, texels.x / block.width,
                                      divideUp(texels.width, block.width));
        rows = SparseRange::inside(whole.rows, texels.y / block.height,
                                   divideUp(texels.height, block.height));
    }
    HeaderCopyArguments::Pair start() const {
        return {std::uint32_t(columns.begin), std::uint32_t(rows.begin)};
    }

    HeaderCopyArguments::Pair whole;
    SparseRange columns, rows;
};

/// The threads of a launch run in any order. A copy that overlaps itself is cut into strips that do
/// not, and begins at the end that is written to last.
void addStrips(std::vector<SparseHeaderCopy>& copies, const SparseHeaderCopy& copy) {
    const auto& [from, into] = std::tie(copy.arguments.source, copy.arguments.destination);
    const auto distance = [](std::uint32_t a, std::uint32_t b) { return a < b ? b - a : a - b; };
    const auto across = distance(from.columns, into.columns), down = distance(from.rows, into.rows);
    const bool overlaps = copy.source.start == copy.destination.start && across < copy.columns &&
                          down < copy.rows && across + down != 0;
    const auto width = overlaps && down == 0 ? across : copy.columns;
    const auto height = overlaps && down != 0 ? down : copy.rows;
    const auto first = std::ptrdiff_t(copies.size());
    for (std::uint32_t row = 0; row < copy.rows; row += height) {
        for (std::uint32_t column = 0; column < copy.columns; column += width) {
            auto strip = copy;
            for (auto* const start : {&strip.arguments.source, &strip.arguments.destination}) {
                start->columns += column;
                start->rows += row;
            }
            strip.columns = std::min(width, copy.columns - column);
            strip.rows = std::min(height, copy.rows - row);
            copies.push_back(strip);
        }
    }
    if (std::tie(into.rows, into.columns) > std::tie(from.rows, from.columns)) {
        std::reverse(copies.begin() + first, copies.end());
    }
}

}  // namespace

void addHeaderCopies(std::vector<SparseHeaderCopy>& copies, const SparseTexels& source,
                     const SparseTexels& destination) {
    const auto &from = source.texture, &into = destination.texture;
    if (source.place.level >= from.compressedLevelCount() ||
        destination.place.level >= into.compressedLevelCount()) {
        return;
    }
    const HeaderRegion read(source), written(destination);
    addStrips(copies,
              {.source = metadataRange(from, source.place),
               .destination = metadataRange(into, destination.place),
               .arguments = {.sourceLevel = read.whole,
                             .destinationLevel = written.whole,
                             .source = read.start(),
                             .destination = written.start(),
                             .isLargeInterchange = from.isLargeMacroblock()},
               .columns = std::uint32_t(std::min(read.columns.size(), written.columns.size())),
               .rows = std::uint32_t(std::min(read.rows.size(), written.rows.size()))});
}

// ---- Textures whose pages the kernel maps

namespace {

/// One side of pages that are shared, in texels.
class KernelPages {
public:
    KernelPages(const SparsePages& pages, const TLQSize& size)
        : texture(pages.impl()),
          level(texture.params.baseLevel + std::uint32_t(pages.level)),
          _pages(pages),
          _size(size) {}

    bool isTail() const { return level == texture.levelsBeforeTail(); }
    bool isBehindTail() const { return level > texture.levelsBeforeTail(); }
    bool isWholeTail() const {
        const auto page = texture.params.sparsePageBytes;
        return _pages.origin.x == 0 && _size.width >= texture.tailSize(true, false) / page;
    }
    std::uint64_t firstLayer() const { return isTail() ? 0 : _pages.origin.z; }
    std::uint64_t layers(std::uint32_t level) const {
        if (!texture.isVolume()) return 1;
        const auto depth = texture.levelSize(level).depth;
        return isTail() ? depth : SparseRange::inside(depth, _pages.origin.z, _size.depth).size();
    }
    SparseTexels texels(std::uint32_t level, std::uint64_t layer) const {
        const auto z = std::uint32_t(firstLayer() + layer);
        const auto place = texture.isVolume() ? TexturePlace{0, level, z}
                                              : TexturePlace{std::uint32_t(_pages.slice), level};
        if (isTail()) return {texture, place};
        const auto tile = texture.sparseTile();
        const auto grid = pageGrid(texture, level);
        const auto pageWidth = grid.pageWidth * tile.width;
        const auto pageHeight = grid.pageHeight * tile.height;
        const auto side = [](std::uint64_t pages, std::uint64_t texels) {
            return std::min(pages, SparsePages::most) * texels;
        };
        return {texture,
                place,
                side(_pages.origin.x, pageWidth),
                side(_pages.origin.y, pageHeight),
                side(_size.width, pageWidth),
                side(_size.height, pageHeight)};
    }

    const Texture& texture;
    const std::uint32_t level;  ///< of the layout

private:
    const SparsePages& _pages;
    const TLQSize& _size;
};

}  // namespace

std::vector<SparseHeaderCopy> headersOfKernelPages(const SparseTextureCommand& command) {
    const KernelPages from(command.pages, command.size), into(command.destination, command.size);
    std::vector<SparseHeaderCopy> copies;
    if (from.isTail() != into.isTail() || from.isBehindTail() || into.isBehindTail()) return copies;
    // A part of the tail may end anywhere in a level.
    if (from.isTail() && !(from.isWholeTail() && into.isWholeTail())) return copies;
    const auto levels = from.isTail() ? from.texture.levelCount - from.level : 1;
    const bool isBehind = from.firstLayer() < into.firstLayer();
    for (std::uint32_t i = 0; i < levels; ++i) {
        const auto layers = std::min(from.layers(from.level + i), into.layers(into.level + i));
        for (std::uint64_t layer = 0; layer < layers; ++layer) {
            const auto z = isBehind ? layers - 1 - layer : layer;
            addHeaderCopies(copies, from.texels(from.level + i, z), into.texels(into.level + i, z));
        }
    }
    return copies;
}

}  // namespace Zarn
