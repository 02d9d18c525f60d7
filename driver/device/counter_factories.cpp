/// Counters as an application asks the device for them. There is one set, the timestamp.
#include <cstdio>

#include "driver/device/fenwor_device.h"
#include "driver/hardware/kernel_records.h"
#include "driver/resources/counters.h"
#include "platform/runtime/clock.h"
#include "platform/tellan/tlq_require.h"

using platform::make;

std::vector<Ref<TLQCounterSetInternal>> ZarnFenworFamilyDevice::counterSets() {
    return {make<TLQCounterSetInternal>(
        TLQCommonCounterSetTimestamp, TLQCounterSetDescriptionTimestamp,
        std::vector{
            make<TLQCounterInternal>(TLQCommonCounterTimestamp, TLQCounterDescriptionTimestamp)})};
}

// The point is compared as a single value and not as a set of bits: 0 is accepted, and 1 or 2 is
// refused like any other number.
bool ZarnFenworFamilyDevice::supportsCounterSampling(std::uint64_t point) {
    constexpr std::uint64_t atStageBoundary = 0;
    return point == atStageBoundary;
}

platform::Dictionary ZarnFenworFamilyDevice::counterSampleBufferLimits() {
    return {{"maxBufferSize", 32768}, {"maxDeviceBufferNum", 32}, {"maxGlobalBufferNum", 1024}};
}

// Making the object and initializing it are separate steps. When the second fails, the reference
// held here is the one that goes, and the caller gets null instead of a half-made buffer.
Ref<TLQCounterSampleBuffer> ZarnFenworFamilyDevice::newCounterSampleBufferWithDescriptor(
    TLQCounterSampleBufferDescriptor* descriptor, Ref<TLQError>* error) {
    if (!TLQRequire(descriptor, error)) return nullptr;
    auto buffer = make<ZarnTLQCounterSampleBuffer>();
    if (!buffer->initWithDevice(this, descriptor, error)) return nullptr;
    return buffer;
}

Ref<TLQCounterSampleBuffer> ZarnFenworFamilyDevice::newCounterSampleBufferWithLength(
    std::uint64_t length, const std::string& label, Ref<TLQError>* error) {
    auto buffer = make<ZarnTLQCounterSampleBuffer>();
    if (!buffer->initWithDevice(this, length, label, 0, error)) return nullptr;
    return buffer;
}

namespace {

void reportUnknownHeapType() {
    std::fputs("Zarn: TLQCounterHeap: Only timestamp counter heaps are currently supported.\n",
               stderr);
}

}  // namespace

Ref<TLQCounterHeap> ZarnFenworFamilyDevice::newCounterHeapWithDescriptor(
    TLQCounterHeapDescriptor* descriptor, Ref<TLQError>* error) {
    if (!TLQRequire(descriptor, error)) return nullptr;
    // The type is checked before a heap is made. A wrong one is reported twice, on stderr for
    // whoever reads the log and through `error` for the calling code.
    if (descriptor->type != TLQ4CounterHeapTypeTimestamp) {
        reportUnknownHeapType();
        TLQSetError(error, TLQCounterHeapDomain, 1, "Type must be TLQCounterHeapTypeTimestamp");
        return nullptr;
    }
    auto heap = make<ZarnTimestampCounterHeap>();
    if (!heap->initWithDevice(this, descriptor, error)) return nullptr;
    return heap;
}

// An entry is one 64-bit timestamp, 8 bytes, so 100 entries take 800. An unknown type yields 0 and
// has no error to fill in, so a caller must check for 0 before dividing by the result.
std::uint64_t ZarnFenworFamilyDevice::sizeOfCounterHeapEntry(std::uint64_t type) {
    if (type == TLQ4CounterHeapTypeTimestamp) return sizeof(std::uint64_t);
    reportUnknownHeapType();
    return 0;
}

std::uint64_t ZarnFenworFamilyDevice::queryTimestampFrequency() { return Zarn::timestampFrequency; }

/// Both clocks are the host's, in nanoseconds.
void ZarnFenworFamilyDevice::sampleTimestamps(std::uint64_t* cpuTimestamp,
                                              std::uint64_t* gpuTimestamp) {
    // The ratio is fetched on the first call and kept for the life of the process; the language
    // makes concurrent first calls wait for that initialization.
    static const auto timebase = platform::timebase();
    // Multiplying before dividing keeps the precision: at 125/3, 10 ticks become 1250 / 3 = 416,
    // while dividing first would give 41 * 10 = 410. The clock is read once, so both results are
    // the same number.
    const auto now = platform::hostTicks() * timebase.numerator / timebase.denominator;
    // Either pointer may be null when the caller wants just one of the values.
    if (cpuTimestamp) *cpuTimestamp = now;
    if (gpuTimestamp) *gpuTimestamp = now;
}
