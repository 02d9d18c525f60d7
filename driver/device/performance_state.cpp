/*
 * Passes requests for GPU speeds to the kernel and keeps the device's record of them in
 * PerformanceState. There are two separate paths with a lock each: assertions, which hold a level
 * until they are destroyed, and the consistent state, which is a switch and a level.
 * newPerformanceStateAssertion shares one living assertion among callers who want the same level,
 * and its destructor returns through removePerformanceStateAssertion to release that level. Both
 * paths reach the kernel through callKernel, where 0 means success.
 */
#include "driver/device/performance_state.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "driver/common/log.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/kernel_calls.h"
#include "platform/drivix/drivix.h"

namespace {

using namespace Zarn;

// Valid levels are 0 to 2. 255 is what currentPerformanceState returns when the kernel names a
// level outside that range.
constexpr std::uint64_t levelCount = 3, unknownLevel = 255;

/// Fills `reply` with what fits of the kernel's answer. 0 for success.
template <class Request, class Reply>
std::uint32_t callKernel(const GantrelDeviceRef* device, KernelCall selector,
                         const Request& request, Reply& reply) {
    // Goes in as the room in the reply. The size that comes back is not looked at, so a short
    // answer still counts as success if the result is 0.
    auto size = sizeof reply;
    return std::uint32_t(DrivixCallStructMethod(GantrelDeviceGetConnect(device), selector, &request,
                                                sizeof request, &reply, &size));
}

// ---- Assertions

std::uint32_t callAssertion(const GantrelDeviceRef* device, std::uint64_t level) {
    // The narrowing loses nothing for a requested level, which newPerformanceStateAssertion has
    // already checked to be below 3.
    const KernelPerformanceAssertion request{.level = std::uint8_t(level)};
    KernelPerformanceAssertion reply;
    return callKernel(device, KernelCallPerformanceAssertion, request, reply);
}

// Returns a null pointer constant, so that a factory can set the error and give up in a single
// return statement.
std::nullptr_t refuse(Ref<TLQError>* error, std::int64_t code, std::string description) {
    TLQSetError(error, TLQPerformanceStateAssertionDomain, code, std::move(description));
    return nullptr;
}

// Turns the kernel's result into the error for the application: code 2 for a conflict with the
// present state, code 3 for a missing permission and for everything else. The raw result goes to
// stderr only.
std::nullptr_t refuseAfterKernel(Ref<TLQError>* error, std::uint32_t result) {
    std::fprintf(stderr,
                 "Zarn: PerformanceState: Could not acquire perf state from kernel. Error: 0x%x\n",
                 result);
    switch (result) {
        case KernelResultNotPermitted:
            std::fputs("Zarn: PerformanceState: No entitlement to acquire performance states\n\n",
                       stderr);
            return refuse(
                error, 3,
                "This process does not have permission to request performance state changes");
        case KernelResultIncompatibleState:
            std::fputs("Zarn: PerformanceState: Incompatible performance state requested\n\n",
                       stderr);
            return refuse(error, 2,
                          "This process is attempting to acquire a Performance State Assertion in "
                          "an incompatible state.");
        default:
            std::fprintf(
                stderr,
                "Zarn: PerformanceState: Failed to acquire performance state with code 0x%x\n\n",
                result);
            return refuse(error, 3, "Failed to acquire performance state.");
    }
}

// A failure is just reported. Both callers forget the assertion afterwards either way.
void releaseInKernel(const GantrelDeviceRef* device) {
    const auto result = callAssertion(device, KernelPerformanceAssertion::release);
    if (result == 0) return;
    std::fprintf(stderr, "Zarn: Could not release perf state in kernel. Error: 0x%x\n\n", result);
    logLine({"zarna_fenwor_device", __LINE__, "removePerformanceStateAssertion:"},
            "Error releasing performance state assertion!");
}

// ---- The consistent state

/// The reply overwrites the record.
bool callState(const GantrelDeviceRef* device, KernelPerformanceState& record) {
    // A copy is needed because the record is also the place for the reply; otherwise the request
    // and the reply would share the same memory during the call.
    const auto request = record;
    return callKernel(device, KernelCallPerformanceState, request, record) == 0;
}

bool callState(const GantrelDeviceRef* device, KernelPerformanceState::Operation operation,
               std::uint64_t argument) {
    constexpr std::uint64_t largest = 0xFF;
    // Capped rather than cut off: 300 is sent as 255, while a bare cast would turn it into 44, a
    // different request.
    KernelPerformanceState record{.operation = operation,
                                  .argument = std::uint8_t(std::min(argument, largest))};
    return callState(device, record);
}

}  // namespace

ZarnFenworFamilyPerformanceStateAssertion::ZarnFenworFamilyPerformanceStateAssertion(
    ZarnFenworFamilyDevice& device, std::uint32_t level)
    : _device(&device), _requestedLevel(level) {}

ZarnFenworFamilyPerformanceStateAssertion::~ZarnFenworFamilyPerformanceStateAssertion() {
    std::fputs("Zarn: Attempting to destroy performance state assertion\n\n", stderr);
    // The weak reference in PerformanceState can no longer be locked at this point, but it can
    // still be compared with this address, which is how the device tells whether the level is
    // still this object's to release.
    _device->removePerformanceStateAssertion(this);
}

bool ZarnFenworFamilyPerformanceStateAssertion::wasPerformanceStateAssertionMaintained() const {
    // Passes false for the reset, so that asking does not request one from the kernel.
    return platform::get<std::uint64_t>(_device->getConsistentPerfStateInfoAndReset(false),
                                        "was_consistent") != 0;
}

Ref<TLQPerformanceStateAssertion> ZarnFenworFamilyDevice::newPerformanceStateAssertion(
    std::uint64_t level, Ref<TLQError>* error) {
    if (error) *error = nullptr;
    if (level >= levelCount) {
        std::fprintf(stderr,
                     "Zarn: PerformanceState: Provided performance state %" PRIu64
                     " is unknown or invalid\n\n",
                     level);
        return refuse(error, 2, "The provided performanceState is invalid");
    }
    auto& state = *_impl->performance;
    // Declared before the lock guard and therefore destroyed after it. If this is the last
    // reference, the destructor calls removePerformanceStateAssertion, which takes the same lock.
    Ref<ZarnFenworFamilyPerformanceStateAssertion> current;  // released when the lock is free
    std::lock_guard lock(state.assertionLock);
    current = state.assertion.lock();
    if (current) {
        // Callers who ask for the same level share one object, and the level is held until the
        // last of them lets go.
        if (current->requestedPerformanceState() == level) return current;
        std::fputs(
            "Zarn: PerformanceState: Incompatible PerformanceStateAssertion already exists\n\n",
            stderr);
        return refuse(error, 2,
                      "Requested TLQDevicePerformanceState (" + std::to_string(level) +
                          ") is incompatible with the performance state currently set on the "
                          "system.");
    }
    // One that is just being destroyed finds its level released already.
    if (!state.assertion.watches(nullptr)) releaseInKernel(deviceRef());
    // Cleared before the kernel is asked, so that a refusal leaves no old assertion on record.
    state.assertion = {};

    // The kernel is asked before the object exists. An assertion that had to be dropped here would
    // run its destructor, which needs the lock that is held now.
    if (const auto result = callAssertion(deviceRef(), level)) {
        return refuseAfterKernel(error, result);
    }
    auto assertion =
        platform::make<ZarnFenworFamilyPerformanceStateAssertion>(*this, std::uint32_t(level));
    state.assertion = assertion;
    return assertion;
}

void ZarnFenworFamilyDevice::removePerformanceStateAssertion(
    const ZarnFenworFamilyPerformanceStateAssertion* assertion) {
    auto& state = *_impl->performance;
    std::lock_guard lock(state.assertionLock);
    // By now newPerformanceStateAssertion may have released this level itself and recorded a newer
    // assertion. Releasing again would take the level away from that one.
    if (!state.assertion.watches(assertion)) return;
    releaseInKernel(deviceRef());
    state.assertion = {};
}

std::uint64_t ZarnFenworFamilyDevice::currentPerformanceState() {
    KernelPerformanceState record{.operation = KernelPerformanceState::query};
    // A failed query gives 0, the same value as the lowest level.
    if (!callState(deviceRef(), record)) return 0;
    return record.level < levelCount ? record.level : unknownLevel;
}

bool ZarnFenworFamilyDevice::enableConsistentPerfState(std::uint64_t level) {
    auto& state = *_impl->performance;
    {
        std::lock_guard lock(state.consistentLock);
        // The switch is sent to the kernel just once; further calls while the state is on only set
        // the level.
        if (!state.isConsistent &&
            !callState(deviceRef(), KernelPerformanceState::switchConsistent, true)) {
            return false;
        }
        state.isConsistent = true;
    }
    // Done after the block above has given the lock back, because disableConsistentPerfState takes
    // it again if the level is refused.
    if (callState(deviceRef(), KernelPerformanceState::setLevel, level)) return true;
    disableConsistentPerfState();
    return false;
}

bool ZarnFenworFamilyDevice::disableConsistentPerfState() {
    auto& state = *_impl->performance;
    std::lock_guard lock(state.consistentLock);
    if (state.isConsistent) {
        // The kernel's answer is not used: the state counts as off from here on, and the next
        // enable sends the switch again.
        callState(deviceRef(), KernelPerformanceState::switchConsistent, false);
    }
    state.isConsistent = false;
    return true;
}

platform::Dictionary ZarnFenworFamilyDevice::getConsistentPerfStateInfoAndReset(bool reset) {
    KernelPerformanceState record{.operation = KernelPerformanceState::query, .argument = reset};
    // An empty dictionary tells the caller that the kernel did not answer.
    if (!callState(deviceRef(), record)) return {};
    return {{"is_enabled", record.enabled},
            {"was_consistent", record.wasConsistent},
            {"level", record.level}};
}

platform::Dictionary ZarnFenworFamilyDevice::getConsistentPerfStateMappingTable() {
    KernelPerformanceState record{.operation = KernelPerformanceState::readTable};
    if (!callState(deviceRef(), record)) return {};
    // The reply lists the three levels from its second byte on.
    return {{"min_pstate", record.argument},
            {"mid_pstate", record.enabled},
            {"max_pstate", record.wasConsistent}};
}
