#include "driver/texture_access/sparse_layout.h"

#include <algorithm>

#include "driver/texture_access/morton.h"

namespace Zarn {
namespace {

constexpr std::uint64_t tailAlignment = 128;

unsigned pageBits(const SparseTextureSize& texture) {
    return ceilLog2(texture.pageBytes / texture.bytesPerElement);
}

/// The size of level 0 halved over and over, each side for itself.
TileShape halvedSize(const SparseTextureSize& texture, std::uint32_t level) {
    const auto halve = [&](std::uint32_t size, std::uint32_t block) {
        const unsigned bits = ceilLog2(divideUp(size, block));
        return bits > level ? bits - level : 0;
    };
    return {halve(texture.baseWidth, texture.blockWidth),
            halve(texture.baseHeight, texture.blockHeight)};
}

std::uint32_t elementsOfLevel(std::uint32_t size, std::uint32_t block, std::uint32_t level) {
    return divideUp(size >> level, block);
}

TileShape levelSize(const SparseTextureSize& texture, std::uint32_t level) {
    if (texture.powerOfTwoLevels) return halvedSize(texture, level);
    return {ceilLog2(elementsOfLevel(texture.baseWidth, texture.blockWidth, level)),
            ceilLog2(elementsOfLevel(texture.baseHeight, texture.blockHeight, level))};
}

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

}  // namespace

std::uint64_t SparseLevel::entryOf(std::uint32_t column, std::uint32_t row) const {
    return firstEntry + (columnBitFirst ? interleave(column, columnBits, row, rowBits)
                                        : interleave(row, rowBits, column, columnBits));
}

SparseLevel sparseLevel(const SparseTextureSize& texture, std::uint32_t slice,
                        std::uint32_t level) {
    SparseLevel result;
    const auto tail = texture.firstMipInTail, counted = std::min(level, tail);
    const auto pagesOfSlice =
        roundUp(pagesBefore(texture, texture.levelCount < 2 ? 1 : tail + 1), SparsePageEntry::run);
    result.firstEntry = pagesOfSlice * slice + pagesBefore(texture, counted);
    result.level = levelSize(texture, counted);
    result.tile =
        reshapeTile(tileOfElements(pageBits(texture)), result.level.width(), result.level.height());
    if (texture.powerOfTwoLevels) {
        result.width = result.level.width();
        result.height = result.level.height();
    } else {
        result.width =
            std::max(elementsOfLevel(texture.baseWidth, texture.blockWidth, counted), 1u);
        result.height =
            std::max(elementsOfLevel(texture.baseHeight, texture.blockHeight, counted), 1u);
    }
    const auto beyond = [](unsigned size, unsigned tile) { return size > tile ? size - tile : 0; };
    result.multiPageTail = level >= tail && tailHasSeveralPages(texture);
    result.columnBits =
        beyond(result.level.log2Width, result.tile.log2Width) + unsigned(result.multiPageTail);
    result.rowBits = beyond(result.level.log2Height, result.tile.log2Height);
    result.columnBitFirst = result.tile.log2Width == result.tile.log2Height;
    return result;
}

std::uint64_t get_level_offset_within_tail(const SparseTextureSize& texture, std::uint32_t level) {
    std::uint64_t offset = 0;
    for (auto i = texture.firstMipInTail; i < level; ++i) {
        offset += bytesInTail(texture, levelSize(texture, i));
    }
    return offset;
}

void zarnCalcSparseInputs(const SparseTextureSize& texture, std::uint32_t regionLevelLimit,
                          std::uint32_t slice, std::uint32_t level, std::uint32_t x,
                          std::uint32_t y, std::uint32_t width, std::uint32_t height,
                          ZarnSparseTextureConstInputs& out) {
    const auto place = sparseLevel(texture, slice, level);
    const auto tile = place.tile, page = tileOfElements(pageBits(texture));
    const auto columns = divideUp(place.width, tile.width()),
               rows = divideUp(place.height, tile.height());
    out = {0,
           0,
           std::uint32_t(place.firstEntry),
           place.columnBits,
           place.rowBits,
           tile.log2Width,
           tile.log2Height,
           columns,
           rows,
           std::uint8_t(texture.bytesPerElement),
           place.columnBitFirst};
    if (std::min(level, texture.firstMipInTail) < regionLevelLimit) {
        // From pages of the default shape to those of this level.
        const auto rescale = [](std::uint64_t start, std::uint64_t size, unsigned from, unsigned to,
                                std::uint32_t limit, std::uint32_t& first, std::uint32_t& count) {
            const auto end = divideUp((start + size) << from, std::uint64_t(1) << to);
            first = std::uint32_t(std::min<std::uint64_t>((start << from) >> to, limit));
            count = std::uint32_t(std::min<std::uint64_t>(end, limit)) - first;
        };
        rescale(x, width, page.log2Width, tile.log2Width, columns, out.firstTileColumn,
                out.tileColumns);
        rescale(y, height, page.log2Height, tile.log2Height, rows, out.firstTileRow, out.tileRows);
    }
    out.tileColumns += place.multiPageTail;
}

}  // namespace Zarn
