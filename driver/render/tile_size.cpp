#include "driver/render/tile_size.h"

#include <algorithm>

namespace Zarn {

TileSize chooseTileSize(std::uint32_t bytesPerSample, std::uint32_t sampleCount,
                        std::uint32_t threadgroupBytes) {
    constexpr struct {
        TileSize size;
        std::uint32_t mostSamples, memory;
    } sizes[] = {{{32, 32}, 2, 32768}, {{32, 16}, 4, 32768}, {{16, 16}, ~0u, 65536}};

    const auto pixelBytes = std::uint64_t(bytesPerSample & ~3u) * sampleCount;
    for (const auto& [size, mostSamples, memory] : sizes) {
        const auto pixels = size.width * size.height;
        if (sampleCount <= mostSamples && pixels * pixelBytes + threadgroupBytes <= memory) {
            return size;
        }
    }
    return {};
}

TileSize SmallestTile::shrinkTo(TileSize wanted) {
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
    constexpr std::uint32_t blockBytes = 65536;
    TileStorage storage;
    storage.sampleBytes = tile.width * tile.height * sampleCount * bytesPerSample;
    storage.extraBytes = extraBytes(tile, bytesPerSample, sampleCount);
    storage.totalBytes = storage.sampleBytes + threadgroupBytes;
    if (storage.totalBytes != 0) storage.tilesPerBlock = blockBytes / storage.totalBytes;
    return storage;
}

}  // namespace Zarn
