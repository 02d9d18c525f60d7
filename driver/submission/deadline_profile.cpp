/*
 * A successful init stores the identifier that the kernel hands out together with the device, and
 * the destructor releases that identifier over the same device's connection.
 */
#include "driver/submission/deadline_profile.h"

#include "driver/hardware/kernel_calls.h"
#include "platform/drivix/drivix.h"

using namespace Zarn;

bool ZarnFenworFamilyDeadlineProfile::initWithDevice(GantrelDeviceRef* deviceRef,
                                                     std::uint64_t executionSize) {
    KernelDeadlineProfile request;
    request.executionSize = std::uint32_t(executionSize);
    KernelNewDeadlineProfile reply;
    auto size = sizeof reply;
    const auto code =
        DrivixCallStructMethod(GantrelDeviceGetConnect(deviceRef), KernelCallNewDeadlineProfile,
                               &request, sizeof request, &reply, &size);
    // Neither member is set on a refusal. The identifier stays 0, which the destructor takes to
    // mean that there is nothing to release.
    if (code != 0) return false;
    _deviceRef = deviceRef;
    _deadlineProfileID = reply.identifier;
    return true;
}

ZarnFenworFamilyDeadlineProfile::~ZarnFenworFamilyDeadlineProfile() {
    if (_deadlineProfileID == 0) return;
    KernelDeadlineProfile request;
    request.identifier = _deadlineProfileID;
    // The release has no reply, so the output pointer is null and its size 0.
    std::size_t none = 0;
    DrivixCallStructMethod(GantrelDeviceGetConnect(_deviceRef.get()),
                           KernelCallReleaseDeadlineProfile, &request, sizeof request, nullptr,
                           &none);
}
