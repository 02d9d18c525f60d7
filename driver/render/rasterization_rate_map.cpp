/*
 * Puts the platform's rasterization rate map interface in front of a warp function, which answers
 * the queries about sizes, layers and points and holds the parameter block. The device's factory
 * method creates a map and initializes it, and that step builds the warp function, so no other
 * method may be called before it has succeeded. A reset computes new factors inside the same warp
 * function, so a pointer from getImpl() outlives it.
 */
#include "driver/render/rasterization_rate_map.h"

#include <cstring>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"

using Zarn::RateMapParameters;
using Zarn::rateMapTileSize;

bool ZarnFenworFamilyRasterizationRateMap::initWithDevice(
    ZarnFenworFamilyDevice* device, const TLQRasterizationRateMapDescriptor* descriptor) {
    if (!_TLQRasterizationRateMap::initWithDevice(device, descriptor)) return false;
    // Stands in for a null descriptor, so that the warp function has something to start from.
    const TLQRasterizationRateMapDescriptor ofNoScreen;
    _impl = std::make_unique<Zarn::WarpFunction>(device->impl()->heaps->generic,
                                                 descriptor ? *descriptor : ofNoScreen);
    return true;
}

void ZarnFenworFamilyRasterizationRateMap::resetUsingDescriptor(
    TLQRasterizationRateMapDescriptor* descriptor) {
    Ref<TLQError> error;
    // A null descriptor leaves `error` empty, hence the fallback text. Returning here, before the
    // warp function is touched, is what keeps the old factors.
    if (!descriptor || !descriptor->validateSamples(&error)) {
        return TLQReportFailure(0, __func__, "%s",
                                error ? error->description.c_str() : "there is no descriptor");
    }
    _impl->initFactors(*descriptor);
}

TLQSize ZarnFenworFamilyRasterizationRateMap::screenSize() const {
    return {_impl->screenWidth(), _impl->screenHeight(), 1};
}
TLQSize ZarnFenworFamilyRasterizationRateMap::physicalGranularity() const {
    return {rateMapTileSize, rateMapTileSize, 1};
}
std::uint64_t ZarnFenworFamilyRasterizationRateMap::layerCount() const {
    return _impl->layerCount();
}
TLQSize ZarnFenworFamilyRasterizationRateMap::physicalSizeForLayer(std::uint64_t layer) const {
    return _impl->physicalSize(layer);
}

TLQSizeAndAlign ZarnFenworFamilyRasterizationRateMap::parameterBufferSizeAndAlign() const {
    return {sizeof(RateMapParameters), alignof(RateMapParameters)};
}

void ZarnFenworFamilyRasterizationRateMap::copyParameterDataToBuffer(GantrelTellanBuffer* buffer,
                                                                     std::uint64_t offset) {
    // A missing buffer, or one that the CPU cannot see, counts as empty and fails the same test as
    // a short one.
    const auto length = buffer && buffer->contents() ? buffer->length() : 0;
    // The length is tested first because the subtraction would wrap around for a shorter buffer.
    // Adding to the offset instead could overflow. With 16 bytes more than the parameters need,
    // offset 16 still passes and 17 does not.
    if (length < sizeof(RateMapParameters) || offset > length - sizeof(RateMapParameters)) {
        return TLQReportFailure(0, __func__, "the parameters do not fit into the buffer");
    }
    std::memcpy(static_cast<std::uint8_t*>(buffer->contents()) + offset, &_impl->parameters(),
                sizeof(RateMapParameters));
}

TLQPoint ZarnFenworFamilyRasterizationRateMap::physicalCoordinate(TLQPoint screenPoint,
                                                                  std::uint64_t layer) const {
    return _impl->physicalPoint(screenPoint, layer);
}
TLQPoint ZarnFenworFamilyRasterizationRateMap::screenCoordinate(TLQPoint physicalPoint,
                                                                std::uint64_t layer) const {
    return _impl->screenPoint(physicalPoint, layer);
}

Ref<_TLQRasterizationRateMap> ZarnFenworFamilyDevice::newRasterizationRateMapWithDescriptor(
    TLQRasterizationRateMapDescriptor* descriptor) {
    auto map = platform::make<ZarnFenworFamilyRasterizationRateMap>();
    return map->initWithDevice(this, descriptor) ? map : nullptr;
}
