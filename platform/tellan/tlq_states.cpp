/*
 * Initializes the driver-independent part of three kinds of state: each hands device and label to
 * `TLQState`, whose answer is false only without a device.
 */
#include "platform/tellan/tlq_states.h"

#include "platform/tellan/tlq_descriptors.h"

bool _TLQSamplerState::initWithDevice(TLQHeld<GantrelTellanDevice> device,
                                      const TLQSamplerDescriptor* descriptor) {
    // A null descriptor is no failure: the label is just empty.
    return TLQState::initWithDevice(std::move(device), descriptor ? descriptor->label : "");
}

bool _TLQDepthStencilState::initWithDevice(TLQHeld<GantrelTellanDevice> device,
                                           const TLQDepthStencilDescriptor* descriptor) {
    return TLQState::initWithDevice(std::move(device), descriptor ? descriptor->label : "");
}

bool _TLQTextureViewPool::initWithDevice(TLQHeld<GantrelTellanDevice> device,
                                         const TLQTextureViewPoolDescriptor*) {
    // Nothing is read from the descriptor, so `label()` stays empty.
    return TLQState::initWithDevice(std::move(device), "");
}
