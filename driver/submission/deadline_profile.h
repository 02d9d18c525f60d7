/// A promise to the kernel about how long some of the application's work takes. Command buffers
/// that are committed with a deadline name it.
#pragma once

#include "platform/gantrel/device.h"

class ZarnFenworFamilyDeadlineProfile final : public TLQDeadlineProfile {
public:
    /// False when the kernel refuses.
    bool initWithDevice(GantrelDeviceRef* deviceRef, std::uint64_t executionSize);
    std::uint32_t identifier() const { return _deadlineProfileID; }

protected:
    ~ZarnFenworFamilyDeadlineProfile() override;

private:
    Ref<GantrelDeviceRef> _deviceRef;
    std::uint32_t _deadlineProfileID = 0;
};
