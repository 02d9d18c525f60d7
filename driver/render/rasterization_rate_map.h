/// The rasterization rate map that applications get. Render passes go on with its warp function.
#pragma once

#include <memory>

#include "driver/render/warp_function.h"
#include "platform/tellan/tlq_rasterization_rate_map.h"

class ZarnFenworFamilyDevice;

class ZarnFenworFamilyRasterizationRateMap final : public _TLQRasterizationRateMap {
public:
    bool initWithDevice(ZarnFenworFamilyDevice* device,
                        const TLQRasterizationRateMapDescriptor* descriptor);

    /// Reports a descriptor that cannot be computed and leaves the map as it is.
    void resetUsingDescriptor(TLQRasterizationRateMapDescriptor* descriptor) override;
    TLQSize screenSize() const override;
    TLQSize physicalGranularity() const override;
    std::uint64_t layerCount() const override;
    TLQSize physicalSizeForLayer(std::uint64_t layer) const override;
    TLQSizeAndAlign parameterBufferSizeAndAlign() const override;
    void copyParameterDataToBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset) override;
    TLQPoint physicalCoordinate(TLQPoint screenPoint, std::uint64_t layer) const override;
    TLQPoint screenCoordinate(TLQPoint physicalPoint, std::uint64_t layer) const override;

    Zarn::WarpFunction* getImpl() const { return _impl.get(); }

private:
    std::unique_ptr<Zarn::WarpFunction> _impl;
};
