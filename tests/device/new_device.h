/// A device as the host makes one, for tests of what belongs to it.
#pragma once

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "platform/runtime/bundle.h"

inline Ref<ZarnFenworDevice> newDevice() {
    return platform::cast<ZarnFenworDevice>(TLQCreateDevice(""));
}
