/*
 * Registers a callback with the kernel driver and turns its notifications into a
 * quality-of-service override for the device's samplers. start makes a port that delivers on the
 * global work queue, then hands the kernel the addresses of the callback and of the device. The
 * callback gets that device address back as its first argument. The destructor destroys the port,
 * which ends the delivery.
 */
#include "driver/device/kernel_notifications.h"

#include <iterator>

#include "driver/common/log.h"
#include "driver/device/device.h"
#include "driver/hardware/kernel_calls.h"
#include "driver/resources/sampler_state.h"

namespace Zarn {
namespace {

/// The device may be gone when this returns.
void deviceNotificationCallback(void* device, std::int32_t result, std::uint32_t type,
                                std::uint64_t value) {
    constexpr std::uint32_t qualityOfServiceOverride = 0, nothingToDo = 1;
    // Failed results and the type for nothing to do are dropped silently; a type that is neither
    // of the two known ones is logged below.
    if (result != 0 || type == nothingToDo) return;
    if (type != qualityOfServiceOverride) {
        logLine({"zarna_device_template", __LINE__, "deviceNotificationCallback"},
                "Invalid Zarn device notification");
        return;
    }
    static_cast<Device*>(device)->samplers->overrideQualityOfService(std::uint32_t(value));
}

}  // namespace

bool KernelNotifications::start(Device& device, std::uint32_t connection) {
    _port = DrivixNotificationPort::make();
    if (!_port) return false;
    _port->setQueue(&platform::WorkQueue::global());
    // The addresses travel as plain integers and hold no reference, so the device must stay alive
    // and in place while the port can still deliver.
    const std::uint64_t reference[] = {
        0, reinterpret_cast<std::uintptr_t>(&deviceNotificationCallback),
        reinterpret_cast<std::uintptr_t>(&device)};
    const auto selector = std::uint32_t(KernelCallNotifications);
    const auto code = DrivixCallAsyncScalarMethod(connection, selector, _port->wakePort(),
                                                  reference, std::size(reference), nullptr, 0);
    if (code == 0) return true;
    logLine({"zarna_device_template", __LINE__, "setupImmediate"},
            "Drivix CallAsyncScalarMethod call with selector %u failed. %u: %s", selector,
            unsigned(code), DrivixErrorText(code).c_str());
    return false;
}

KernelNotifications::~KernelNotifications() {
    // There is no port if start was not called or could not make one.
    if (_port) _port->destroy();
}

}  // namespace Zarn
