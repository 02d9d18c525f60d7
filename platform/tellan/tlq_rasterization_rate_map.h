/// A render pass may draw parts of the screen with fewer pixels than others. This map says where,
/// and leads from points of the screen to points of the smaller picture and back.
#pragma once

#include "platform/tellan/tlq_descriptors.h"

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

class _TLQRasterizationRateMap : public TLQState {
public:
    /// Refuses what the driver could not compute. Without a descriptor the map is of no screen.
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device,
                        const TLQRasterizationRateMapDescriptor* descriptor);

    /// Of a map that may change, which is empty before. Passes that are on their way see the
    /// change.
    virtual void resetUsingDescriptor(TLQRasterizationRateMapDescriptor* descriptor) {
        notSupported(__func__);
    }
    virtual TLQSize screenSize() const { return notSupported(__func__); }
    virtual TLQSize physicalGranularity() const { return notSupported(__func__); }
    virtual std::uint64_t layerCount() const { return notSupported(__func__); }
    virtual TLQSize physicalSizeForLayer(std::uint64_t layer) const {
        return notSupported(__func__);
    }
    /// Of what shaders need to find their way in the map.
    virtual TLQSizeAndAlign parameterBufferSizeAndAlign() const { return notSupported(__func__); }
    virtual void copyParameterDataToBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset) {
        notSupported(__func__);
    }
    virtual TLQPoint physicalCoordinate(TLQPoint screenPoint, std::uint64_t layer) const {
        return notSupported(__func__);
    }
    virtual TLQPoint screenCoordinate(TLQPoint physicalPoint, std::uint64_t layer) const {
        return notSupported(__func__);
    }
};

#pragma GCC diagnostic pop
