/*
 * Turns the sampled rates of a map into tables that lead between screen and physical positions.
 * Each physical tile has a line, physical = screen * rate + offset; each screen tile tells which
 * line holds at its start and how far on the next one takes over. `initFactors` writes all tables,
 * one set across for each layer and a single one down; points are computed from them afterwards.
 * The heap buffer holds the GPU's tables from its first aligned address and, for a mutable map, a
 * copy of the parameters behind them.
 */
#include "driver/render/warp_function.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "driver/common/bits.h"
#include "driver/common/saturated.h"
#include "driver/render/rate_spans.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {
namespace {

constexpr std::uint64_t tableAlignment = 256;
/// Behind the tables, wherever these begin.
constexpr std::uint64_t parametersOffset = sizeof(RateMapTables) + tableAlignment;
// A rate of 1 in fixed point. The GPU's field holds one less, so 1 is stored as 16777215, and the
// code that reads it back adds the one again.
constexpr double rateUnit = 1 << 24;

/// One axis of a layer in every form.
struct AxisTables {
    RateMapTables::Functions& gpuFunctions;
    RateMapTables::Tiles &gpuTiles16, &gpuTiles32;
    RateMapParameters::Functions& functions;
    RateMapParameters::Tiles& tiles;
};

using ScreenTiles = std::array<GpuTileLutEntry, rateMapMaxTileCount + 1>;

/// `starts` of what the entries count. The scan goes on from where the last entry ended.
void describeScreenTiles(std::span<const float> starts, std::uint32_t screenTileCount,
                         ScreenTiles& entries) {
    std::size_t index = 0;
    for (std::uint32_t tile = 0; tile <= screenTileCount; ++tile) {
        const float position = float(tile) * tilePixels;
        // Starts grow, so `next` ends at the first one beyond the position and `index` at the one
        // that holds there. A start exactly at the position counts as reached.
        auto next = index + 1;
        while (next < starts.size() && !(starts[next] > position)) ++next;
        index = next - 1;
        const auto halfPixelsTo = [&](std::size_t start) {
            // In half pixels, rounded: 10.5 pixels give 21. 0 says that no start lies within this
            // tile, as is the case behind the last one.
            const float distance = start < starts.size() ? starts[start] - position : tilePixels;
            return distance < tilePixels ? saturated<std::int32_t>(2.0 * distance + 0.5) : 0;
        };
        entries[tile] =
            GpuTileLutEntry{}
                .set<GpuTileLutEntry::Index>(index)
                .set<GpuTileLutEntry::ToNext>(std::uint64_t(halfPixelsTo(next)))
                .set<GpuTileLutEntry::ToSecondNext>(std::uint64_t(halfPixelsTo(next + 1)));
    }
}

/// Fills all tables of an axis and answers its lowest rate.
double buildTables(std::span<const float> factors, std::uint32_t screenTileCount,
                   const AxisTables& tables) {
    std::array<float, rateMapMaxTileCount> starts;
    std::array<float, 2 * rateMapMaxTileCount> halfStarts;
    double lowestRate = 1;
    std::int64_t start = 0;
    for (std::size_t tile = 0; tile < factors.size(); ++tile) {
        const double rate = 1 / double(factors[tile]);
        lowestRate = std::min(lowestRate, rate);
        // Makes the line meet the tile's start in both spaces. With factors 2 and 1, the second
        // tile starts on the screen at 2 * tilePixels, and its offset is tilePixels - 2 *
        // tilePixels: offsets can be negative.
        const auto offset = float(double(tile) * tilePixels - double(start) * rate);
        auto& function = tables.gpuFunctions[tile];
        function.rate = saturated<std::uint32_t>(rate * rateUnit + 0.5 - 1.0);
        function.offset = RateMapOffset{}.set<RateMapOffset::Value>(
            std::uint64_t(saturated<std::int32_t>(std::round(double(offset) * 256))));
        // Taken from the rounded rate and offset, not from the factor, so that points found here
        // agree with what the GPU reads.
        tables.functions[tile] = {float(rateUnit / (double(function.rate) + 1)),
                                  function.offset.pixels()};

        const float extent = factors[tile] * tilePixels;
        starts[tile] = halfStarts[2 * tile] = float(start);
        halfStarts[2 * tile + 1] = float(start) + extent * 0.5f;
        start += saturated<std::int32_t>(extent);
    }
    tables.functions[factors.size()] = tables.functions[factors.size() - 1];

    // The GPU has room for one entry less than the largest screen needs.
    const auto gpuCount = std::min(screenTileCount + 1, rateMapMaxTileCount);
    ScreenTiles entries;
    describeScreenTiles({halfStarts.data(), 2 * factors.size()}, screenTileCount, entries);
    std::copy_n(entries.begin(), gpuCount, tables.gpuTiles16.begin());
    // Has to come second: the loop below looks up `gpuFunctions` with what is left in `entries`,
    // and indices into the half starts run up to twice as far.
    describeScreenTiles({starts.data(), factors.size()}, screenTileCount, entries);
    std::copy_n(entries.begin(), gpuCount, tables.gpuTiles32.begin());

    using Place = RateMapScreenTile::Place;
    // Includes the count itself, since `toPhysical` takes the entry after the last tile when a
    // position lies beyond that tile's reach.
    for (std::uint32_t tile = 0; tile <= screenTileCount; ++tile) {
        const auto& function = tables.gpuFunctions[entries[tile].get<GpuTileLutEntry::Index>()];
        // A reach of 0 would hand the tile over to the next entry at once, so `wholeTile` stands
        // for no change within it.
        const auto reach = entries[tile].get<GpuTileLutEntry::ToNext>();
        tables.tiles[tile] = {float((double(function.rate) + 1) / rateUnit),
                              Place{}
                                  .set<Place::Reach>(reach ? reach : Place::wholeTile)
                                  .set<Place::Offset>(function.offset.get<RateMapOffset::Value>())};
    }
    if (screenTileCount + 1 < tables.tiles.size()) {
        tables.tiles[screenTileCount + 1] = tables.tiles[screenTileCount];
    }
    return lowestRate;
}

std::uint32_t screenTileCount(std::uint32_t screenExtent) {
    return divideUp(screenExtent, rateMapTileSize);
}

std::uint8_t boundOfRates(double lowestRate) {
    return saturated<std::uint8_t>(std::ceil(2 / lowestRate));
}

/// The tile of an axis in which a position lies, or the nearest one.
std::uint32_t tileAt(float position, std::uint32_t count) {
    const float tile = position * (1 / tilePixels);
    // Also catches NaN, which must not be converted. `count` must not be 0, or `count - 1` wraps;
    // the callers ask `hasRates` first.
    if (!(tile > 0)) return 0;
    return tile < float(count) ? std::uint32_t(tile) : count - 1;
}

// A screen tile may cross from one line to the next. Up to the reach its own entry holds, and from
// there on that of the next tile, which already begins on the later line.
float toPhysical(const RateMapParameters::Tiles& tiles, std::uint32_t count, float position) {
    using Place = RateMapScreenTile::Place;
    const auto tile = tileAt(position, count);
    const float reach = float(tiles[tile].place.get<Place::Reach>()) / 2;
    const auto& entry = tiles[position - float(tile) * tilePixels >= reach ? tile + 1 : tile];
    const auto offset = RateMapOffset{}.set<RateMapOffset::Value>(entry.place.get<Place::Offset>());
    return position * entry.rate + offset.pixels();
}

// Inverts the line. If a tile with factor 2 starts at tilePixels in both spaces, its offset is
// tilePixels / 2, and (tilePixels - tilePixels / 2) * 2 leads back to tilePixels.
float toScreen(const RateMapParameters::Functions& functions, std::uint32_t count, float position) {
    const auto& function = functions[tileAt(position, count)];
    return (position - function.offset) * function.factor;
}

}  // namespace

WarpFunction::WarpFunction(Heap& heap, const TLQRasterizationRateMapDescriptor& descriptor)
    : _isMutable(descriptor.mutability == 1),
      _memory(heap, parametersOffset + (_isMutable ? sizeof(RateMapParameters) : 0)) {
    std::memset(_memory.cpuAddress(), 0, _memory.size());
    if (_isMutable) {
        // Without a lowest rate in the descriptor the bound becomes 2 / 0.01 = 200, which still
        // fits its byte.
        constexpr double lowestOfAll = 0.01;
        setScreen(descriptor);
        _rateBound = boundOfRates(descriptor.minFactor != 0 ? descriptor.minFactor : lowestOfAll);
    } else {
        initFactors(descriptor);
    }
}

void WarpFunction::setScreen(const TLQRasterizationRateMapDescriptor& descriptor) {
    _layerCount = std::uint32_t(descriptor.layers.size());
    _screenWidth = std::uint32_t(descriptor.screenSize.width);
    _screenHeight = std::uint32_t(descriptor.screenSize.height);
}

void WarpFunction::initFactors(const TLQRasterizationRateMapDescriptor& descriptor) {
    const auto sampling =
        descriptor.skipSampleValidationAndApplySampleAtTileGranularity ? RateSampling::perTile
        : descriptor.skipSampleValidationAndInterpolation              ? RateSampling::perPixel
                                                                       : RateSampling::interpolated;
    // Comes before any `build`, which needs the screen's extents and, for the vertical axis, the
    // layer count.
    setScreen(descriptor);
    double lowestRate = 1;
    const auto build = [&](std::uint32_t screenExtent, auto layers, const AxisTables& tables) {
        const auto spans = rateSpans(sampling, screenExtent, layers);
        lowestRate =
            std::min(lowestRate, buildTables(spans.all(), screenTileCount(screenExtent), tables));
        return Axis{spans.count, spans.physicalExtent};
    };

    auto& gpu = *reinterpret_cast<RateMapTables*>(_memory.cpuAddress() + tablesOffset());
    std::array<std::span<const float>, rateMapMaxLayerCount> down;
    for (std::uint32_t i = 0; i < _layerCount; ++i) {
        const auto& layer = descriptor.layers[i];
        const std::span<const float> across{layer.horizontalSampleStorage.data(),
                                            layer.sampleCount.width};
        down[i] = {layer.verticalSampleStorage.data(), layer.sampleCount.height};
        _horizontal[i] = build(_screenWidth, std::span(&across, 1),
                               {gpu.widthFunctions[i], gpu.widthTiles16[i], gpu.widthTiles32[i],
                                _parameters.widthFunctions[i], _parameters.widthTiles[i]});
    }
    // All layers share the vertical tables, so their vertical samples go in together, once the
    // loop has gathered them.
    _vertical = build(_screenHeight, std::span(down).first(_layerCount),
                      {gpu.heightFunctions, gpu.heightTiles16, gpu.heightTiles32,
                       _parameters.heightFunctions, _parameters.heightTiles});
    _rateBound = boundOfRates(lowestRate);
    if (_isMutable) {
        // Comes last, when `_parameters` is complete: this copy is what `parametersAddress` points
        // to.
        std::memcpy(_memory.cpuAddress() + parametersOffset, &_parameters, sizeof _parameters);
    }
}

// ---- Points

TLQSize WarpFunction::physicalSize(std::uint64_t layer) const {
    if (layer >= _layerCount) return {};
    return {_horizontal[layer].physicalExtent, _vertical.physicalExtent, 1};
}

bool WarpFunction::hasRates() const {
    // A mutable map has its layers and screen from the constructor on. That it has rates shows
    // only in the vertical tile count, which `initFactors` sets after all the horizontal ones.
    return _layerCount && _screenWidth && _screenHeight && _vertical.tileCount;
}

TLQPoint WarpFunction::physicalPoint(TLQPoint screenPoint, std::uint64_t layer) const {
    if (!hasRates()) return {};
    const auto& across = _parameters.widthTiles[std::min<std::uint64_t>(layer, _layerCount - 1)];
    return {toPhysical(across, screenTileCount(_screenWidth), screenPoint.x),
            toPhysical(_parameters.heightTiles, screenTileCount(_screenHeight), screenPoint.y)};
}

TLQPoint WarpFunction::screenPoint(TLQPoint physicalPoint, std::uint64_t layer) const {
    if (!hasRates()) return {};
    const auto index = std::min<std::uint64_t>(layer, _layerCount - 1);
    return {
        toScreen(_parameters.widthFunctions[index], _horizontal[index].tileCount, physicalPoint.x),
        toScreen(_parameters.heightFunctions, _vertical.tileCount, physicalPoint.y)};
}

// ---- For render passes

std::uint64_t WarpFunction::tablesOffset() const {
    const auto address = _memory.gpuAddress();
    // An address that ends in 0x40 gives 0xC0. The result is below 256, the slack that
    // `parametersOffset` leaves, so the tables do not reach into the parameters.
    return alignUp(address, tableAlignment) - address;
}

WarpFunction::TableAddresses WarpFunction::tableAddresses(std::uint32_t tileWidth,
                                                          std::uint32_t tileHeight) const {
    const auto base = _memory.gpuAddress() + tablesOffset();
    const auto tiles = [&](std::uint32_t size, std::size_t of16, std::size_t of32) {
        // Each axis chooses alone: a 32 x 16 tile takes `widthTiles32` and `heightTiles16`.
        return size == 16 ? base + of16 : size == 32 ? base + of32 : 0;
    };
    return {base + offsetof(RateMapTables, widthFunctions),
            base + offsetof(RateMapTables, heightFunctions),
            tiles(tileWidth, offsetof(RateMapTables, widthTiles16),
                  offsetof(RateMapTables, widthTiles32)),
            tiles(tileHeight, offsetof(RateMapTables, heightTiles16),
                  offsetof(RateMapTables, heightTiles32))};
}

std::uint64_t WarpFunction::parametersAddress() const {
    // Counted from the start of the buffer, not from the aligned tables, just as `initFactors`
    // does when it copies.
    return _isMutable ? _memory.gpuAddress() + parametersOffset : 0;
}

}  // namespace Zarn
