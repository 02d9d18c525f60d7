/*
 * Checks a rate map's descriptor, by device or by samples depending on mutability, before the base
 * state is set up.
 */
#include "platform/tellan/tlq_rasterization_rate_map.h"

bool _TLQRasterizationRateMap::initWithDevice(TLQHeld<GantrelTellanDevice> device,
                                              const TLQRasterizationRateMapDescriptor* descriptor) {
    constexpr std::uint64_t isMutable = 1;
    const bool valid = !descriptor || (descriptor->mutability == isMutable
                                           ? descriptor->validateWithDevice(device.get())
                                           : descriptor->validateSamples());
    // A refused descriptor stops here, before the base takes `device`; the check above must come
    // first, since it still reads the handle.
    return valid && TLQState::initWithDevice(std::move(device), "");
}
