/*
 * Returns cached memory to the host. A timer calls decay every three seconds and the host's
 * pressure events call relieve, both on one serial queue, and both free memory through purgeDevice
 * or by shrinking the blocks. Command buffers report their start and completion from their own
 * threads by touching just the counters in _activity, which decay adds up to see whether the
 * device is idle and since when. The destructor stops these sources first and then waits for the
 * queue.
 */
#include "driver/device/memory_decay.h"

#include <algorithm>

#include "driver/device/deferred_setup.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/render/tile_programs.h"
#include "driver/resources/heap.h"
#include "driver/resources/pooled_allocator.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/log.h"

namespace Zarn {

MemoryDecay::MemoryDecay(Device& device) : _device(device) {}

MemoryDecay::~MemoryDecay() {
    // start sets the queue, so without it the timer and the pressure source are null too and there
    // is nothing to stop.
    if (!_queue) return;
    _timer->cancel();
    _pressure->cancel();
    backgroundObjects.stop();
    endOfTiles.stop();
    // The queue is serial, so this empty job returns after the jobs queued before it, which may
    // still use this object.
    _queue->sync([] {});
}

void MemoryDecay::start() {
    constexpr std::uint64_t interval = 3'000'000'000;  // nanoseconds
    _queue = platform::WorkQueue::serial("memory decay", platform::Quality::utility);
    _startTime = platform::hostMicroseconds();
    _timer = platform::make<platform::Timer>(*_queue, [this] { decay(); });
    _timer->arm(0, interval, platform::never);
    _pressure = platform::make<platform::PressureSource>(
        *_queue, platform::pressure::warning | platform::pressure::critical,
        [this](std::uint32_t level) { relieve(level); });
    backgroundObjects.prune = [this] { _device.tilePrograms->pruneBackgroundObjects(); };
    endOfTiles.prune = [this] { _device.tilePrograms->pruneEndsOfTile(); };
    backgroundObjects.start(*_queue);
    endOfTiles.start(*_queue);
}

void MemoryDecay::activityStarted() { _activity[platform::threadShare()].started.fetch_add(1); }

void MemoryDecay::activityCompleted() {
    auto& activity = _activity[platform::threadShare()];
    // The time is stored before the count goes up, so a decay that counts this completion also
    // sees its time.
    activity.lastCompletion.store(platform::hostMicroseconds(), std::memory_order_relaxed);
    activity.completed.fetch_add(1);
}

void MemoryDecay::purgeDevice(float fraction) {
    constexpr float nearlyAll = 0.99f;
    _device.blocks->shrink(fraction);
    if (fraction < nearlyAll) return;
    _device.heaps->shrink();
    _device.deferred->dropInternalBuffers();
    // The qualified name picks the base class. The device's own _purgeDevice leads back to
    // purgeDevice and would recurse without end.
    _device.runtimeDevice.GantrelTellanDevice::_purgeDevice();
}

/// From 3 idle seconds on a growing part goes, after 13 everything, once.
void MemoryDecay::decay() {
    std::uint64_t started = 0, completed = 0, idleSince = _startTime;
    for (const auto& activity : _activity) completed += activity.completed;
    for (const auto& activity : _activity) {
        started += activity.started;
        idleSince = std::max<std::uint64_t>(idleSince, activity.lastCompletion);
    }
    // Starts were counted last, so they cannot be fewer.
    if (completed > started) platform::fatal("[Zarn] Failed assertion previousValue >= 0\n");
    // Unequal counts mean that work is still running. If nothing has started since the full purge,
    // there is nothing new to free.
    if (started != completed || started == _startedAtPurge) return;
    const auto idle = platform::hostMicroseconds() - idleSince;
    // With 8 idle seconds this gives 5, and the fraction below becomes 1 / (10 - 5) = 0.2.
    const float seconds = (float(idle) - 3'000'000) / 1'000'000;
    if (seconds <= 0) return;
    const bool purged = seconds >= 10;
    if (purged) _startedAtPurge = started;
    purgeDevice(purged ? 1 : 1 / std::max(10 - seconds, 1.f));
}

void MemoryDecay::relieve(std::uint32_t pressure) {
    if (pressure == platform::pressure::warning) _device.blocks->shrink(0.1f);
    if (pressure == platform::pressure::critical) purgeDevice(1);
}

}  // namespace Zarn

void ZarnFenworFamilyDevice::alertCommandBufferActivityStart() { _impl->decay->activityStarted(); }
void ZarnFenworFamilyDevice::alertCommandBufferActivityComplete() {
    _impl->decay->activityCompleted();
}
void ZarnFenworFamilyDevice::_purgeDevice() {
    // Without _impl there is no MemoryDecay yet, and the base class purges alone.
    _impl ? _impl->decay->purgeDevice(1) : GantrelTellanDevice::_purgeDevice();
}
void ZarnFenworFamilyDevice::shrinkHeaps() {
    if (_impl) _impl->heaps->shrink();
}
