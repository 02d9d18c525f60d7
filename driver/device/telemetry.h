/// What the driver counts about its use: features, kinds of resources, pixel formats. Every part of
/// the driver counts into the record of its device; a process that captures telemetry sends what
/// was counted from time to time.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/runtime/thread_share.h"
#include "platform/runtime/value.h"
#include "platform/runtime/work_queue.h"

class GantrelDeviceRef;

namespace Zarn {

enum class TelemetryFeature : std::uint8_t {
#define FEATURE(bit, name) name = bit,
#include "driver/device/telemetry_keys.def"
    // Counted, though reports have no names for them.
    DynamicLibraryCompile = 43,
    ObjectCompile = 44,
    MeshCompile = 45,
};

enum class TelemetryCounter : std::uint8_t {
#define COUNTER(name) name,
#include "driver/device/telemetry_keys.def"
    count
};

enum class TelemetryMaximum : std::uint8_t {
#define MAXIMUM(name) name,
#include "driver/device/telemetry_keys.def"
    count
};

constexpr std::size_t telemetryPixelFormatCount = 88;

}  // namespace Zarn

/// Where a command queue was made.
struct ZarnATelemetryBacktraceInfo {
    std::uint32_t frameCount = 0;
    std::array<void*, 64> frames{};
};

class ZarnATelemetry {
public:
    ~ZarnATelemetry();

    /// Starts the reports, when this process captures telemetry.
    void setup(std::string familyName, Ref<GantrelDeviceRef> deviceRef);
    /// Ends them. What was counted stays.
    void disableTelemetry();
    bool isCapturing() const { return _capturing; }

    void use(Zarn::TelemetryFeature feature) {
        auto& features = _features[std::size_t(feature) / 64];
        const auto bit = 1ull << std::size_t(feature) % 64;
        if (features.load(std::memory_order_relaxed) & bit) return;
        features.fetch_or(bit, std::memory_order_relaxed);
    }
    void count(Zarn::TelemetryCounter counter, std::uint64_t times = 1) {
        _counters[platform::threadShare()].values[std::size_t(counter)].fetch_add(
            times, std::memory_order_relaxed);
    }
    void raise(Zarn::TelemetryMaximum maximum, std::uint64_t value) {
        raise(_maxima[std::size_t(maximum)], value);
    }
    /// By the number that the format table gives each format.
    void countPixelFormat(std::size_t number) {
        _pixelFormats[number].fetch_add(1, std::memory_order_relaxed);
    }

    std::atomic<std::uint16_t> commandQueueCount{0};
    /// Which of the host's own frameworks commit work: bit i stands for label i, or bit 0 for all
    /// others.
    std::atomic<std::uint32_t> clientFlags{0};
    static const std::vector<std::string>& clientLabels();

    /// Tells, in the background, by which libraries a queue was made. At most ten times a process.
    void telemetryEmitBacktraceInfo(const ZarnATelemetryBacktraceInfo& info);

    /// What is new since the last report; the timer sends it.
    void collectAndReset(platform::Dictionary& event);

private:
    using Value = std::atomic<std::uint64_t>;
    static void raise(Value& maximum, std::uint64_t value);
    void report();
    void readKernelFigures();
    void collectFeatures(platform::Dictionary& event);
    void takeCounters(platform::Dictionary& event);
    void sendMemoryManagement();
    platform::Dictionary bundleFacts() const;

    std::array<Value, 2> _features{};
    std::array<std::uint64_t, 2> _reportedFeatures{};
    /// Counted by threads side by side; a report adds them up.
    struct alignas(64) Counters {
        std::array<Value, std::size_t(Zarn::TelemetryCounter::count)> values{};
    };
    std::array<Counters, platform::threadShareCount> _counters;
    std::array<Value, std::size_t(Zarn::TelemetryMaximum::count)> _maxima{};
    std::array<Value, 54> _buckets{};
    std::array<Value, Zarn::telemetryPixelFormatCount> _pixelFormats{};

    std::string _familyName;
    Ref<GantrelDeviceRef> _deviceRef;
    std::atomic<bool> _capturing{false};
    Ref<platform::WorkQueue> _queue, _backtraceQueue;
    Ref<platform::Timer> _timer;
};
