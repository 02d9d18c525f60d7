/// How large the tiles of a render pass are, and what each of them needs: the more a pass keeps for
/// a pixel, the fewer pixels fit. Plain arithmetic, used by the framebuffer.
#pragma once

#include <cstdint>

#include "platform/runtime/mutex.h"

namespace Zarn {

struct TileSize {
    std::uint32_t width = 0, height = 0;
    friend constexpr bool operator==(TileSize, TileSize) = default;
};

inline constexpr TileSize smallestTileSize{16, 16};
/// In bytes, of the tiles that a core works on at once.
inline constexpr std::uint32_t tileMemoryOfCore = 65536;

/// 0 x 0 when not even the smallest tile fits. `bytesPerSample` of its tile memory;
/// `threadgroupBytes` are shared by the programs of the tile.
TileSize chooseTileSize(std::uint32_t bytesPerSample, std::uint32_t sampleCount,
                        std::uint32_t threadgroupBytes);
/// Whether such tiles exist, and have room for so much.
bool fitsTile(std::uint64_t width, std::uint64_t height, std::uint32_t bytesPerSample,
              std::uint32_t sampleCount, std::uint32_t threadgroupBytes);

/// For devices on which all passes are to have tiles of the same size: it never grows again.
class SmallestTile {
public:
    /// `wanted`, or less.
    TileSize shrinkTo(TileSize wanted);

private:
    platform::Mutex _lock;
    TileSize _size{32, 32};
};

struct TileStorage {
    std::uint32_t sampleBytes = 0;
    std::uint32_t extraBytes = 0;     ///< for the resolve of several samples
    std::uint32_t totalBytes = 0;     ///< samples and threadgroup memory
    std::uint32_t tilesPerBlock = 0;  ///< that are worked on at once
    friend constexpr bool operator==(const TileStorage&, const TileStorage&) = default;
};
TileStorage tileStorage(TileSize tile, std::uint32_t bytesPerSample, std::uint32_t sampleCount,
                        std::uint32_t threadgroupBytes);

}  // namespace Zarn
