/// The second half of a rasterization rate map: the tables that lead from the screen to physical
/// tiles, in the form that the GPU reads and in the one for shaders, and the points of one found in
/// the other. Render passes take the addresses; descriptors are checked before they come here.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/rasterization_rate_map.h"
#include "driver/resources/heap.h"
#include "platform/tellan/tlq_types.h"

class TLQRasterizationRateMapDescriptor;

namespace Zarn {

class WarpFunction {
public:
    /// A mutable map has no rates before the first `initFactors`.
    WarpFunction(Heap& heap, const TLQRasterizationRateMapDescriptor& descriptor);

    void initFactors(const TLQRasterizationRateMapDescriptor& descriptor);

    bool isMutable() const { return _isMutable; }
    std::uint32_t layerCount() const { return _layerCount; }
    std::uint32_t screenWidth() const { return _screenWidth; }
    std::uint32_t screenHeight() const { return _screenHeight; }
    /// Zeros for a layer that the map has not.
    TLQSize physicalSize(std::uint64_t layer) const;
    /// 2 / the lowest rate, rounded up.
    std::uint8_t rateBound() const { return _rateBound; }

    const RateMapParameters& parameters() const { return _parameters; }
    // A layer that the map has not is the last one. A map without rates answers the origin.
    TLQPoint physicalPoint(TLQPoint screenPoint, std::uint64_t layer) const;
    TLQPoint screenPoint(TLQPoint physicalPoint, std::uint64_t layer) const;

    // For render passes.

    GantrelTellanResource* backingResource() const { return _memory.resource(); }
    struct TableAddresses {
        std::uint64_t widthFunctions, heightFunctions;
        std::uint64_t widthTiles, heightTiles;  ///< 0: there is none for tiles of that size
    };
    TableAddresses tableAddresses(std::uint32_t tileWidth, std::uint32_t tileHeight) const;
    /// Of a copy of the parameters that the GPU can read; 0 unless the map is mutable.
    std::uint64_t parametersAddress() const;

private:
    struct Axis {
        std::uint32_t tileCount = 0, physicalExtent = 0;
    };

    void setScreen(const TLQRasterizationRateMapDescriptor& descriptor);
    bool hasRates() const;
    std::uint64_t tablesOffset() const;

    std::uint32_t _layerCount = 0, _screenWidth = 0, _screenHeight = 0;
    std::uint8_t _rateBound = 0;
    const bool _isMutable;
    std::array<Axis, rateMapMaxLayerCount> _horizontal;
    Axis _vertical;
    RateMapParameters _parameters;
    HeapBuffer _memory;
};

}  // namespace Zarn
