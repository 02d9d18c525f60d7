/*
 * Answers calls to the GPU driver inside the process and delivers notifications to ports. Both
 * kinds of call are packed into a `Call`, which is offered to the installed replacements first and
 * then looked up by selector in a table of default answers. A port is registered under a number,
 * its wake port, from construction until it is destroyed. For a notification to arrive, the port
 * needs a queue and a callback, the latter set by a successful asynchronous call. Work already
 * queued shares ownership of the port's state, so it can run after the port itself is gone.
 */
#include "platform/drivix/drivix.h"

#include <atomic>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "driver/hardware/kernel_calls.h"
#include "platform/runtime/mutex.h"

using platform::drivix::Call;

// ---- Notification ports

struct DrivixNotificationPort::State {
    /// Held while a callback runs, so that `destroy` waits for it; recursive, so that a callback
    /// may destroy its own port.
    platform::ForkSafe<std::recursive_mutex> running;
    // Guarded by `running`. A delivery that was queued before `destroy` and runs after it finds
    // this set and does nothing.
    bool destroyed = false;
    Ref<platform::WorkQueue> queue;
    DrivixAsyncCallback callback = nullptr;
    void* object = nullptr;

    // The conditions are tested here and not when the notification is posted, since the port may
    // be destroyed in between. The callback is null until an asynchronous call has succeeded.
    void deliver(std::uint32_t type, std::uint64_t value) {
        std::lock_guard lock(running);
        if (!destroyed && callback) callback(object, 0, type, value);
    }
};

/// The living ports by their wake port.
struct DrivixPorts {
    using State = DrivixNotificationPort::State;

    platform::Mutex mutex;
    // Raised before use, so the first port gets 1. The number of a removed port is not given out
    // again until the counter wraps.
    std::uint32_t last = 0;
    std::map<std::uint32_t, std::shared_ptr<State>> states;

    static DrivixPorts& all() {
        static auto* ports = new DrivixPorts;  // outlives every static object that has a port
        return *ports;
    }
    std::uint32_t add(std::shared_ptr<State> state) {
        std::lock_guard lock(mutex);
        states.emplace(++last, std::move(state));
        return last;
    }
    void remove(std::uint32_t wakePort) {
        std::lock_guard lock(mutex);
        states.erase(wakePort);
    }
    // Returns a share of the state, which stays valid after the lock is released even if the port
    // is removed meanwhile.
    std::shared_ptr<State> find(std::uint32_t wakePort) {
        std::lock_guard lock(mutex);
        const auto found = states.find(wakePort);
        return found == states.end() ? nullptr : found->second;
    }
    // A copy, so that `postNotification` can lock each port without holding this mutex. Otherwise
    // a callback that destroys its port would wait for the mutex, while the poster waits for that
    // callback to release `running`.
    std::vector<std::shared_ptr<State>> living() {
        std::lock_guard lock(mutex);
        std::vector<std::shared_ptr<State>> list;
        for (const auto& [wakePort, state] : states) list.push_back(state);
        return list;
    }
};

// `_state` is declared before `_wakePort` and thus exists when it is registered; swapping the two
// members would register an empty pointer.
DrivixNotificationPort::DrivixNotificationPort()
    : _state(std::make_shared<State>()), _wakePort(DrivixPorts::all().add(_state)) {}

// Harmless after an explicit `destroy`: erasing a missing number does nothing, and the flag is
// merely set again.
DrivixNotificationPort::~DrivixNotificationPort() { destroy(); }

Ref<DrivixNotificationPort> DrivixNotificationPort::make() {
    return Ref<DrivixNotificationPort>::adopt(new DrivixNotificationPort);
}

void DrivixNotificationPort::setQueue(platform::WorkQueue* queue) {
    std::lock_guard lock(_state->running);
    _state->queue = queue;
}

// Leaving the registry first keeps later notifications and calls from finding the port. Taking the
// lock then waits for a callback running on another thread; on the callback's own thread it
// succeeds at once.
void DrivixNotificationPort::destroy() {
    DrivixPorts::all().remove(_wakePort);
    std::lock_guard lock(_state->running);
    _state->destroyed = true;
}

void platform::drivix::postNotification(std::uint32_t type, std::uint64_t value) {
    for (const auto& state : DrivixPorts::all().living()) {
        std::lock_guard lock(state->running);
        // The capture copies the shared pointer, not the reference to it, so the state lives until
        // the delivery has run.
        if (state->queue) state->queue->async([=] { state->deliver(type, value); });
    }
}

// ---- The answers of this host

namespace {

using namespace Zarn;

std::uint32_t coreConfiguration(const Call& call) {
    ZarnGPUCoreConfig configuration;
    // Eight bits are set, in agreement with `coreCount`; the two have to be changed together.
    configuration.coreMask = {0xFF, 0};
    configuration.gpuRevision = 3;
    configuration.coreCount = 8;
    configuration.tilingSaveBlocks = 16;
    configuration.coresPerClusterWidth = 8;
    configuration.coreMaskValid = 1;
    call.write(configuration);
    return KernelResultSuccess;
}

std::uint32_t driverInformation(const Call& call) {
    call.write(KernelDriverInformation{.features = "release stand-in"});
    return KernelResultSuccess;
}

/// Of one connection.
struct PerformanceState {
    std::uint8_t enabled = 0, level = 0;
};

std::uint32_t performanceState(const Call& call) {
    static platform::Mutex mutex;
    static auto& states = *new std::map<std::uint32_t, PerformanceState>;

    auto record = call.read<KernelPerformanceState>();
    std::lock_guard lock(mutex);
    // The first call on a connection creates its state with both values 0. Connections do not see
    // each other's settings.
    auto& state = states[call.connection];
    switch (record.operation) {
        case KernelPerformanceState::switchConsistent:
            state.enabled = record.argument;
            break;
        case KernelPerformanceState::setLevel:
            state.level = record.argument;
            break;
        case KernelPerformanceState::query:
            record.enabled = state.enabled;
            record.wasConsistent = 1;
            record.level = state.level;
            break;
        case KernelPerformanceState::readTable:
            record.argument = 0;
            record.enabled = 1;
            record.wasConsistent = 2;
            break;
        default:
            // An unknown operation is refused without writing a record. The setting operations
            // above send the record back as it came.
            return KernelResultBadArgument;
    }
    call.write(record);
    return KernelResultSuccess;
}

std::uint32_t newDeadlineProfile(const Call& call) {
    static std::atomic<std::uint32_t> profiles{0};
    // Counts from 1 for the whole process, not for each connection. The atomic increment gives
    // concurrent callers different numbers.
    const auto number = ++profiles;
    call.write(KernelNewDeadlineProfile{.traceObjectID = number, .identifier = number});
    return KernelResultSuccess;
}

std::uint32_t performanceAssertion(const Call& call) {
    call.write(call.read<KernelPerformanceAssertion>());
    return KernelResultSuccess;
}

std::uint32_t accepted(const Call& call) {
    // Has to be set: it starts as the room the caller offered and would be reported as the size of
    // an answer.
    call.outputSize = 0;
    return KernelResultSuccess;
}

template <class Record>
std::uint32_t emptyRecord(const Call& call) {
    call.write(Record{});
    return KernelResultSuccess;
}

struct DefaultAnswer {
    std::uint32_t selector;
    // The exact size of the input. `defaultAnswer` refuses others, so an answer listed here can
    // rely on having its whole record.
    std::size_t inputSize;
    std::uint32_t (*answer)(const Call&);
};

constexpr DefaultAnswer defaultAnswers[] = {
    {KernelCallCoreConfiguration, 0, coreConfiguration},
    {KernelCallDriverInformation, 0, driverInformation},
    {KernelCallNotifications, 0, accepted},
    {KernelCallPerformanceState, sizeof(KernelPerformanceState), performanceState},
    {KernelCallNewDeadlineProfile, sizeof(KernelDeadlineProfile), newDeadlineProfile},
    {KernelCallReleaseDeadlineProfile, sizeof(KernelDeadlineProfile), accepted},
    {KernelCallPerformanceAssertion, sizeof(KernelPerformanceAssertion), performanceAssertion},
    {KernelCallTelemetryPools, 0, emptyRecord<KernelTelemetryPools>},
    {KernelCallTelemetryBuckets, 0, emptyRecord<KernelTelemetryBuckets>},
};

std::uint32_t defaultAnswer(const Call& call) {
    for (const auto& entry : defaultAnswers) {
        if (entry.selector != call.selector) continue;
        // A known selector with the wrong size is a bad argument, an unknown selector is
        // unsupported.
        return entry.inputSize == call.input.size() ? entry.answer(call) : KernelResultBadArgument;
    }
    return KernelResultUnsupported;
}

// A replacement sees the call before its size is checked and can also answer selectors that the
// table lacks. An empty result passes the call on to the table.
std::uint32_t answerCall(const Call& call) {
    const auto replaced = platform::drivix::replacements().ask(call);
    return replaced ? *replaced : defaultAnswer(call);
}

}  // namespace

platform::drivix::Replacements& platform::drivix::replacements() {
    static auto& all = *new Replacements;  // asked until the very end of the process
    return all;
}

// ---- Calls

std::int32_t DrivixCallStructMethod(std::uint32_t connection, std::uint32_t selector,
                                    const void* input, std::size_t inputSize, void* output,
                                    std::size_t* outputSize) {
    if (connection == 0) return std::int32_t(KernelResultBadArgument);
    // The call refers to this variable, so an answer changes it in place. With room for 16 bytes
    // and a record of 24, 16 are copied and 16 is reported. If the output or its size is null
    // there is no room, but the call is still answered.
    std::size_t written = output && outputSize ? *outputSize : 0;
    const Call call{connection,
                    selector,
                    {static_cast<const std::uint8_t*>(input), input ? inputSize : 0},
                    {static_cast<std::uint8_t*>(output), written},
                    written};
    const auto result = answerCall(call);
    if (outputSize) *outputSize = written;
    return std::int32_t(result);
}

std::int32_t DrivixCallAsyncScalarMethod(std::uint32_t connection, std::uint32_t selector,
                                         std::uint32_t wakePort, const std::uint64_t* reference,
                                         std::uint32_t referenceCount, const std::uint64_t* scalars,
                                         std::uint32_t scalarCount) {
    const auto port = DrivixPorts::all().find(wakePort);
    if (connection == 0 || !port || referenceCount != 3) {
        return std::int32_t(KernelResultBadArgument);
    }
    std::size_t written = 0;
    const std::span<const std::uint64_t> words(scalars, scalars ? scalarCount : 0);
    // The scalars are passed on as plain bytes: two of them make an input of 16 bytes, which must
    // match the size in the table.
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(words.data());
    const auto result =
        answerCall({connection, selector, {bytes, words.size_bytes()}, {}, written});
    // Only a successful call changes the callback, so a refused one leaves an earlier registration
    // in force. The lock keeps callback and object from being exchanged while a delivery on
    // another thread uses them.
    if (result == KernelResultSuccess) {
        std::lock_guard lock(port->running);
        port->callback = reinterpret_cast<DrivixAsyncCallback>(reference[1]);
        port->object = reinterpret_cast<void*>(reference[2]);
    }
    return std::int32_t(result);
}

std::string DrivixErrorText(std::int32_t code) {
    // The calls return their codes cast to signed; casting back makes them comparable with the
    // constants.
    switch (std::uint32_t(code)) {
        case KernelResultSuccess:
            return "success";
        case KernelResultNotPermitted:
            return "not permitted";
        case KernelResultBadArgument:
            return "invalid argument";
        case KernelResultIncompatibleState:
            return "incompatible state";
        case KernelResultUnsupported:
            return "unsupported";
        default:
            return "unknown error";
    }
}
