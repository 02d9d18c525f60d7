/*
 * Picks the size of a pass's tiles from a short table, by what a pixel keeps and what threadgroup
 * memory takes, and works out the memory that such a tile then needs. Choosing and checking put
 * the same test to the same table, so a chosen size passes the check with the same numbers. The
 * only state is the size that a device's passes share, and it has a lock.
 */
#include "driver/render/tile_size.h"

#include <algorithm>

namespace Zarn {
namespace {

/// The tiles that the GPU has, the best first.
struct Tile {
    TileSize size;
    std::uint32_t mostSamples, memory;

    bool fits(std::uint32_t bytesPerSample, std::uint32_t sampleCount,
              std::uint32_t threadgroupBytes) const {
        const auto pixelBytes = std::uint64_t(bytesPerSample & ~3u) * sampleCount;
        return sampleCount <= mostSamples &&
               size.width * size.height * pixelBytes + threadgroupBytes <= memory;
    }
};
constexpr Tile tiles[] = {
    {{32, 32}, 2, 32768}, {{32, 16}, 4, 32768}, {smallestTileSize, ~0u, tileMemoryOfCore}};

}  // namespace

TileSize chooseTileSize(std::uint32_t bytesPerSample, std::uint32_t sampleCount,
                        std::uint32_t threadgroupBytes) {
    // With 16 bytes a sample and 2 samples, 32 x 32 needs 1024 * 32 = 32768 bytes and just fits;
    // one threadgroup byte more, and 32 x 16 is taken.
    for (const auto& tile : tiles) {
        if (tile.fits(bytesPerSample, sampleCount, threadgroupBytes)) return tile.size;
    }
    return {};
}

bool fitsTile(std::uint64_t width, std::uint64_t height, std::uint32_t bytesPerSample,
              std::uint32_t sampleCount, std::uint32_t threadgroupBytes) {
    return std::ranges::any_of(tiles, [&](const Tile& tile) {
        return tile.size.width == width && tile.size.height == height &&
               tile.fits(bytesPerSample, sampleCount, threadgroupBytes);
    });
}

TileSize SmallestTile::shrinkTo(TileSize wanted) {
    // Zeros mean that no tile fits. Taken into the minimum, they would stay there for all later
    // passes.
    if (wanted == TileSize{}) return wanted;
    std::lock_guard lock(_lock);
    return _size = {std::min(_size.width, wanted.width), std::min(_size.height, wanted.height)};
}

namespace {

std::uint32_t extraBytes(TileSize tile, std::uint32_t bytesPerSample, std::uint32_t sampleCount) {
    const auto bytes = tile.width * tile.height * bytesPerSample;
    switch (sampleCount) {
        case 8:
            return bytes * 4;
        case 4:
            return bytes;
        // 16 x 16 with 4 bytes gives 16 * 4 * 8 = 512, the same as 2048 / 4 for 32 x 16.
        case 2:
            // Narrow tiles take as much as wide ones.
            return tile.width == 16 ? tile.height * bytesPerSample * 8 : bytes / 4;
        default:
            return 0;
    }
}

}  // namespace

TileStorage tileStorage(TileSize tile, std::uint32_t bytesPerSample, std::uint32_t sampleCount,
                        std::uint32_t threadgroupBytes) {
    TileStorage storage;
    storage.sampleBytes = tile.width * tile.height * sampleCount * bytesPerSample;
    storage.extraBytes = extraBytes(tile, bytesPerSample, sampleCount);
    storage.totalBytes = storage.sampleBytes + threadgroupBytes;
    // A tile that keeps nothing leaves 0 here instead of dividing by it; 4096 bytes give 16 tiles.
    if (storage.totalBytes != 0) storage.tilesPerBlock = tileMemoryOfCore / storage.totalBytes;
    return storage;
}

}  // namespace Zarn
