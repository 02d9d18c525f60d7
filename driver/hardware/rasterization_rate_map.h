/// A rasterization rate map in memory. The GPU reads the tables, shaders the parameters; both say
/// the same. An axis of the screen is covered by physical tiles of 32 pixels, each with a rate of
/// its own: physical pixels for every pixel of the screen.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

constexpr std::uint32_t rateMapTileSize = 32;
constexpr std::uint32_t rateMapMaxTileCount = 512;
constexpr std::uint32_t rateMapMaxLayerCount = 2;

// ---- What the GPU reads

struct RateMapOffset : Word<RateMapOffset> {
    struct Value : Field<0, 24> {};  ///< in 256ths of a pixel, signed
    using Fields = FieldList<Value>;

    constexpr float pixels() const {
        constexpr std::uint32_t sign = 1u << 23;
        return float(std::int32_t((std::uint32_t(get<Value>()) ^ sign) - sign)) / 256;
    }
};

/// Of a physical tile: physical position = screen position * rate + offset.
struct GpuFunctionLutEntry {
    std::uint32_t rate;  ///< in units of 2^-24, minus one
    RateMapOffset offset;
};

/// Of 32 pixels of the screen: which physical tile they begin in, and in how many half pixels the
/// next ones start. 0: not within these pixels. For hardware tiles of 16 pixels, everything counts
/// halves of physical tiles.
struct GpuTileLutEntry : Word<GpuTileLutEntry> {
    struct Index : Field<0, 10> {};
    struct ToNext : Field<16, 6> {};
    struct ToSecondNext : Field<24, 6> {};
    using Fields = FieldList<Index, ToNext, ToSecondNext>;
};

struct RateMapTables {
    using Functions = std::array<GpuFunctionLutEntry, rateMapMaxTileCount>;
    using Tiles = std::array<GpuTileLutEntry, rateMapMaxTileCount>;
    template <class T>
    using Layers = std::array<T, rateMapMaxLayerCount>;

    Layers<Functions> widthFunctions;
    Functions heightFunctions;
    // By the size of the hardware's tiles.
    Layers<Tiles> widthTiles16;
    Tiles heightTiles16;
    Layers<Tiles> widthTiles32;
    Tiles heightTiles32;
};
static_assert(offsetof(RateMapTables, heightFunctions) == 0x2000);
static_assert(offsetof(RateMapTables, widthTiles16) == 0x3000);
static_assert(offsetof(RateMapTables, widthTiles32) == 0x4800);
static_assert(offsetof(RateMapTables, heightTiles32) == 0x5800);

/// Of a pass that uses a map.
struct RateMapFlags {
    struct First : Word<First> {
        struct HasLayers : Flag<1> {};
        using Fields = FieldList<HasLayers>;
    } first;
    std::uint32_t gap04[63] = {};
};
static_assert(sizeof(RateMapFlags) == 256);

// ---- What shaders read

/// From a physical tile to the screen: (physical position - offset) * factor.
struct RateMapFunction {
    float factor, offset;
};

/// From 32 pixels of the screen to a physical tile.
struct RateMapScreenTile {
    struct Place : Word<Place> {
        struct Reach : Field<0, 8> {};  ///< half pixels until the next entry holds
        struct Offset : Field<8, 24> {};
        using Fields = FieldList<Reach, Offset>;
        static constexpr std::uint32_t wholeTile = 0xFF;
    };
    float rate;
    Place place;
};

struct RateMapParameters {
    // Behind the last entry there is a copy of it.
    using Functions = std::array<RateMapFunction, rateMapMaxTileCount + 1>;
    using Tiles = std::array<RateMapScreenTile, rateMapMaxTileCount + 1>;

    std::array<Functions, rateMapMaxLayerCount> widthFunctions{};
    std::array<Tiles, rateMapMaxLayerCount> widthTiles{};
    Functions heightFunctions{};
    Tiles heightTiles{};
};
static_assert(sizeof(RateMapParameters) == 24624);

}  // namespace Zarn
