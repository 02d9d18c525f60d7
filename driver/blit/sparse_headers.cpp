#include "driver/blit/sparse_headers.h"

#include <algorithm>
#include <tuple>

#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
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

}  // namespace Zarn
