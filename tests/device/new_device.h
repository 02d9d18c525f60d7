/// A device as the host makes one, for tests of what belongs to it.
#pragma once

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "platform/runtime/bundle.h"
#include "platform/runtime/settings.h"

inline Ref<ZarnFenworDevice> newDevice() {
    return platform::cast<ZarnFenworDevice>(TLQCreateDevice(""));
}

/// Its driver builds acceleration structures itself, for a generation of the GPU's traversal.
inline Ref<ZarnFenworDevice> deviceThatBuildsFor(std::int64_t generation) {
    auto& preference = platform::settings().preferences[{"Tellan", "riaBvhGenOverride"}];
    preference = platform::Value(generation);
    auto device = newDevice();
    preference = {};
    return device;
}
