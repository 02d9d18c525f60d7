/// Speeds of the GPU that an application can ask the kernel for: an assertion holds a level as long
/// as it lives, and the consistent state keeps measurements comparable.
#pragma once

#include <cstdint>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"
#include "platform/tellan/tlq_states.h"

class ZarnFenworFamilyDevice;

class ZarnFenworFamilyPerformanceStateAssertion final : public TLQPerformanceStateAssertion {
public:
    ZarnFenworFamilyPerformanceStateAssertion(ZarnFenworFamilyDevice& device, std::uint32_t level);

    std::uint64_t requestedPerformanceState() const override { return _requestedLevel; }
    bool wasPerformanceStateAssertionMaintained() const override;

private:
    ~ZarnFenworFamilyPerformanceStateAssertion() override;

    const Ref<ZarnFenworFamilyDevice> _device;
    const std::uint32_t _requestedLevel;
};

namespace Zarn {

/// What a device remembers of them.
struct PerformanceState {
    platform::Mutex assertionLock;
    /// The kernel holds the level of this assertion, which may be on its way out already.
    WeakRef<ZarnFenworFamilyPerformanceStateAssertion> assertion;

    platform::Mutex consistentLock;
    bool isConsistent = false;
};

}  // namespace Zarn
