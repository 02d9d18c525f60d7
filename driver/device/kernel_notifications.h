/// Notifications of the kernel driver to a device: it may override the quality of service of all
/// samplers.
#pragma once

#include "platform/drivix/drivix.h"

namespace Zarn {

class Device;

class KernelNotifications {
public:
    /// Afterwards no notification arrives any more.
    ~KernelNotifications();

    /// Asks for them. Without them no device is made, since it would miss an override.
    bool start(Device& device, std::uint32_t connection);

private:
    Ref<DrivixNotificationPort> _port;
};

}  // namespace Zarn
