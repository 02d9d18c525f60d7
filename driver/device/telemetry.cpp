/*
 * Sends what a device has counted to the host's analytics, at intervals that double up to a limit.
 * Where the process qualifies, setup makes two serial queues and a timer; each firing runs the
 * report on the first queue, which reads the kernel's figures, empties the atomics that other
 * threads count into, and arms the timer again. Backtraces go their own way: the calling thread
 * takes one of a fixed number of slots, and the background queue finds the library names. The
 * interval, the last queue count and those slots are shared by all devices of the process.
 */
#include "driver/device/telemetry.h"

#include <algorithm>

#include "driver/hardware/kernel_calls.h"
#include "platform/drivix/drivix.h"
#include "platform/gantrel/device.h"
#include "platform/runtime/bundle.h"
#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"

namespace {

using platform::Dictionary;

// The features' keys by bit; bits without a name report under an empty key.
constexpr auto featureKeys = [] {
    std::array<const char*, 128> keys{};
    // A used bit that the list lacks still needs a real string here, since a null pointer could
    // not become a dictionary key.
    for (auto& key : keys) key = "";
#define FEATURE(bit, name) keys[bit] = #name;
#include "driver/device/telemetry_keys.def"
    return keys;
}();

// The same list makes the enumerators of TelemetryCounter, so key i belongs to counter i even when
// entries are added or moved.
constexpr const char* counterKeys[] = {
#define COUNTER(name) #name,
#include "driver/device/telemetry_keys.def"
};
constexpr const char* maximumKeys[] = {
#define MAXIMUM(name) #name,
#include "driver/device/telemetry_keys.def"
};
constexpr const char* pixelFormatKeys[] = {
#define PIXEL_FORMAT(name) name,
#include "driver/device/telemetry_keys.def"
};
// take() uses a counter's index for the keys as well, without a check of its own; a shorter list
// would be read past its end.
static_assert(std::size(pixelFormatKeys) == Zarn::telemetryPixelFormatCount);

// Bucket i belongs to group i / 9, so these names must stand in the order of the groups in the
// kernel's record. Index 20 is bucket 2 of group 2 and is reported as "SWWATLBIAllBucket2".
constexpr const char* bucketGroups[] = {"Retypes",           "SWWATLBIASID",   "SWWATLBIAll",
                                        "UATUnmapProcessed", "UATUnmapMarked", "UATUnmapUnmarked"};
constexpr std::size_t bucketsOfGroup = 9;

// In nanoseconds; the leeway is a tenth of a second.
constexpr std::uint64_t second = 1'000'000'000, leeway = 100'000'000;

/// Reports of all devices of the process get rarer together.
std::atomic<std::uint64_t> intervalSeconds{60};

// The path is searched once per process, and the answer holds for every device made later.
bool shouldCaptureTelemetryData() {
    static const bool capture =
        platform::mainBundle().path.find("Application") != std::string::npos;
    return capture;
}

void sendEvent(const char* name, const Dictionary& event) {
    platform::AnalyticsSendEventLazy(name, [&] { return event; });
}

// Reading and clearing are one atomic step, so a count added meanwhile lands either in this report
// or in the next, never in both. Zeros get no key, which lets a quiet period leave the event
// empty.
template <class Counters, class Keys>
void take(Counters& counters, const Keys& keys, Dictionary& event) {
    for (std::size_t i = 0; i < counters.size(); ++i) {
        if (const auto value = counters[i].exchange(0)) event[keys[i]] = value;
    }
}

/// A name, or the beginning of one with a "*" behind it.
bool matches(std::string_view name, std::string_view pattern) {
    // Without a star the whole name must agree; "libc.so*" also takes "libc.so.6".
    if (!pattern.ends_with('*')) return name == pattern;
    return name.starts_with(pattern.substr(0, pattern.size() - 1));
}

/// Says nothing about who uses the GPU: the driver itself, the host's runtime, system libraries.
bool isIgnoredFramework(std::string_view name) {
    static constexpr std::string_view ignored[] = {
        "Quenroth*",       "libplatform.so*",  "libtellan.so*",     "libtellan-tools.so*",
        "libtellan-cap*",  "libgantrel.so*",   "libdrivix.so*",     "libpanesh.so*",
        "libhost-ui.so*",  "libhost-base.so*", "libhost-media.so*", "libhost-text.so*",
        "libhost-ipc.so*", "libc.so*",         "libm.so*",          "libpthread.so*",
        "libdl.so*",       "ld-linux*",        "libstdc++.so*",     "libgcc_s.so*",
        "libasan.so*",     "libtsan.so*"};
    return std::any_of(std::begin(ignored), std::end(ignored),
                       [&](auto pattern) { return matches(name, pattern); });
}

/// The host's older graphics API runs on this one; its users are not ours.
bool isGLESOnTellanFramework(std::string_view name) {
    static constexpr std::string_view frameworks[] = {"libhost-gles.so", "libhost-gles-core.so",
                                                      "libhost-gles-ui.so"};
    return std::find(std::begin(frameworks), std::end(frameworks), name) != std::end(frameworks);
}

/// The libraries behind the frames, each once, joined; empty when there is nothing to tell.
std::string frameworksOf(const ZarnATelemetryBacktraceInfo& info) {
    std::vector<std::string> names;
    // The count comes from the caller and may exceed the array, so the smaller of the two limits
    // the loop.
    for (std::uint32_t i = 0; i < std::min<std::size_t>(info.frameCount, info.frames.size()); ++i) {
        auto name = platform::imageContaining(info.frames[i]);
        if (name.empty()) name = "<Unknown>";
        if (name == platform::processName()) name = "Direct";
        // One such frame silences the whole backtrace, whatever was collected before it.
        if (isGLESOnTellanFramework(name)) return {};
        if (isIgnoredFramework(name)) continue;
        // Names keep the order of their first frames: a.so, libc.so.6, the program itself and a.so
        // again give "a.so,Direct".
        if (std::find(names.begin(), names.end(), name) == names.end()) names.push_back(name);
    }
    std::string joined;
    for (const auto& name : names) joined += joined.empty() ? name : "," + name;
    return joined;
}

}  // namespace

const std::vector<std::string>& ZarnATelemetry::clientLabels() {
    // Allocated and never freed, so the labels stay valid for threads that still run while the
    // process exits.
    static const auto& labels = *new std::vector<std::string>([] {
        std::vector<std::string> labels;
        for (const char* part : {"ui", "text", "image", "video", "camera", "map", "scene", "game",
                                 "web", "vision", "learning", "print", "sound", "window"}) {
            labels.push_back(std::string("com.host.") + part);
        }
        return labels;
    }());
    return labels;
}

// Timer and queued backtraces hold a bare `this`. The first call ends the reports; the empty task
// then returns only after the backtraces queued before it on the serial queue have run.
ZarnATelemetry::~ZarnATelemetry() {
    disableTelemetry();
    if (_backtraceQueue) _backtraceQueue->sync([] {});
}

// In a process that does not capture, the queues and the timer stay null; counting still works,
// but nothing sends the counts.
void ZarnATelemetry::setup(std::string familyName, Ref<GantrelDeviceRef> deviceRef) {
    _familyName = std::move(familyName);
    _deviceRef = std::move(deviceRef);
    if (!shouldCaptureTelemetryData()) return;
    _capturing = true;
    _queue = platform::WorkQueue::serial("telemetry");
    _backtraceQueue =
        platform::WorkQueue::serial("telemetry backtraces", platform::Quality::background);
    _timer = platform::make<platform::Timer>(*_queue, [this] { report(); });
    _timer->arm(60 * second, 60 * second, leeway);
}

// Cancelling on the timer's own serial queue waits for a running report, which would otherwise arm
// the timer again afterwards. A null queue means that setup started nothing.
void ZarnATelemetry::disableTelemetry() {
    if (!_queue) return;
    _queue->sync([this] {
        _timer->cancel();
        _capturing = false;
    });
}

// A failed exchange loads the present value into `old`, so the loop ends as soon as this thread or
// another has stored something at least as large.
void ZarnATelemetry::raise(Value& maximum, std::uint64_t value) {
    auto old = maximum.load();
    while (old < value && !maximum.compare_exchange_weak(old, value)) {
    }
}

// ---- The report

void ZarnATelemetry::report() {
    Dictionary event;
    collectAndReset(event);
    // The bundle's facts are added only now, because they would make every event look non-empty.
    if (!event.empty()) {
        event.merge(bundleFacts());
        sendEvent("zarn.usage", event);
    }
    sendMemoryManagement();
    constexpr std::uint64_t longestDoubled = 3840;
    auto interval = intervalSeconds.load();
    // Runs 60, 120, 240 and so on; 3840 is still doubled, so 7680 seconds is the last step. With
    // two devices each report moves the shared value, so the first may arm with 120 and the second
    // with 240.
    if (interval <= longestDoubled) intervalSeconds = interval *= 2;
    _timer->arm(interval * second, interval * second, leeway);
}

void ZarnATelemetry::collectAndReset(Dictionary& event) {
    static std::atomic<std::uint16_t> lastCommandQsInFlight{0};
    const std::uint16_t queues = commandQueueCount;
    // Told only when it differs from the last report of any device. The stored value starts at 0,
    // so a process without queues says nothing.
    if (lastCommandQsInFlight.exchange(queues) != queues) {
        event["CommandQueuesInFlight"] = std::uint64_t(queues);
    }
    // Must come before the maxima are taken, or the pool figures would wait for the next report.
    readKernelFigures();
    // While bit 0 is clear, features, formats and maxima are not lost but stay in place until a
    // report finds it set. The counters below go out regardless.
    if (clientFlags & 1) {
        collectFeatures(event);
        take(_pixelFormats, pixelFormatKeys, event);
        take(_maxima, maximumKeys, event);
    }
    takeCounters(event);
}

void ZarnATelemetry::takeCounters(Dictionary& event) {
    for (std::size_t i = 0; i < std::size(counterKeys); ++i) {
        std::uint64_t sum = 0;
        // Each thread share is emptied on its own, so the sum is no snapshot of one moment, but
        // every count is told exactly once.
        for (auto& share : _counters) sum += share.values[i].exchange(0);
        if (sum != 0) event[counterKeys[i]] = sum;
    }
}

/// A feature is told once, in the first report after its use.
void ZarnATelemetry::collectFeatures(Dictionary& event) {
    for (std::size_t half = 0; half < _features.size(); ++half) {
        // use() only ever sets bits, so the difference is what is new: used 1110 against reported
        // 0110 leaves 1000, which is bit 3.
        const std::uint64_t used = _features[half], fresh = used ^ _reportedFeatures[half];
        // Bit 0 of the first half is never told, though it is marked as reported with the others.
        for (std::size_t bit = half == 0 ? 1 : 0; bit < 64; ++bit) {
            if (fresh >> bit & 1) event[featureKeys[64 * half + bit]] = std::int64_t(1);
        }
        _reportedFeatures[half] = used;
    }
}

void ZarnATelemetry::readKernelFigures() {
    using Zarn::TelemetryMaximum;
    const auto connection = GantrelDeviceGetConnect(_deviceRef.get());
    const auto read = [&](std::uint32_t selector, auto& record) {
        auto size = sizeof record;
        return DrivixCallStructMethod(connection, selector, nullptr, 0, &record, &size) == 0;
    };
    Zarn::KernelTelemetryPools pools;
    // A failed call ends the reading and leaves the maxima and buckets as they were; the report
    // goes on without fresh figures.
    if (!read(Zarn::KernelCallTelemetryPools, pools)) return;
    raise(TelemetryMaximum::MaxRenderUMAPoolSize, pools.renderSize);
    raise(TelemetryMaximum::MaxRenderUMAPoolRequest, pools.renderRequest);
    raise(TelemetryMaximum::MaxComputeUMAPoolSize, pools.computeSize);
    raise(TelemetryMaximum::MaxComputeUMAPoolRequest, pools.computeRequest);
    Zarn::KernelTelemetryBuckets buckets;
    if (!read(Zarn::KernelCallTelemetryBuckets, buckets)) return;
    for (std::size_t i = 0; i < _buckets.size(); ++i) {
        raise(_buckets[i], buckets.groups[i / bucketsOfGroup][i % bucketsOfGroup]);
    }
}

// Clears the buckets, so each event holds the highest values since the one before. It does not
// depend on the client flags and carries no bundle facts.
void ZarnATelemetry::sendMemoryManagement() {
    Dictionary event;
    for (std::size_t i = 0; i < _buckets.size(); ++i) {
        if (const auto value = _buckets[i].exchange(0)) {
            event[std::string(bucketGroups[i / bucketsOfGroup]) + "Bucket" +
                  std::to_string(i % bucketsOfGroup)] = value;
        }
    }
    if (!event.empty()) sendEvent("zarn.memory_management", event);
}

Dictionary ZarnATelemetry::bundleFacts() const {
    const auto& bundle = platform::mainBundle();
    Dictionary facts;
    const auto version = platform::get<std::string>(bundle.information, "BundleVersion");
    if (!version.empty()) facts["BundleVersion"] = version;
    // Programs without a bundle identifier go by their process name.
    facts["BundleIdentifier"] =
        bundle.identifier.empty() ? platform::processName() : bundle.identifier;
    facts["SDK"] = std::to_string(platform::programSDKVersion());
    facts["SOC"] = _familyName;
    return facts;
}

void ZarnATelemetry::telemetryEmitBacktraceInfo(const ZarnATelemetryBacktraceInfo& info) {
    static std::atomic<std::uint32_t> backtracesCaptured{0};
    constexpr std::uint32_t mostBacktraces = 10;
    if (!_capturing || backtracesCaptured >= mostBacktraces) return;
    // Counted here: the queue may run much later. Several threads can have passed the first test.
    if (backtracesCaptured++ >= mostBacktraces) return;
    // The info is copied into the task, since the caller's may be gone when it runs.
    _backtraceQueue->async([this, info] {
        auto event = bundleFacts();
        // Asks the bundle itself, because the facts would already hold the process name instead.
        // The slot stays spent even when nothing is sent.
        if (platform::mainBundle().identifier.empty()) return;
        event.erase("SDK");
        event.erase("SOC");
        const auto frameworks = frameworksOf(info);
        if (frameworks.empty()) return;
        event["Frameworks"] = frameworks;
        sendEvent("zarn.queue_backtrace", event);
    });
}
