/*
 * Allocates memory for 64-bit GPU timestamps, copies results out of it, and settles which sample
 * slots an encoder writes. Sample buffers and heaps check the requested size first, then let a
 * ZarnBuffer allocate, and later answer resolve calls through one shared range check. On the
 * encoder side, indices pass from setCounterSampleLocation through addAttachment, which drops bad
 * ones and finds the storage behind the API object; a record changes only if a valid index and
 * storage remain. Resolving uses the buffer without a null test, so initialization has to succeed
 * first.
 */
#include "driver/resources/counters.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "driver/common/log.h"
#include "driver/device/fenwor_device.h"
#include "platform/runtime/settings.h"
#include "platform/tellan/tlq_error.h"

namespace {

// At 8 bytes a sample, 32768 bytes make 4096 samples, the most that a heap or a sample buffer may
// hold. The count is derived, so both limits move together.
constexpr std::uint64_t sampleBytes = sizeof(std::uint64_t), maximumBytes = 32768,
                        maximumCount = maximumBytes / sampleBytes;

template <class... Values>
std::string text(const char* format, Values... values) {
    // A longer message is cut at 159 characters, because snprintf bounds the write and ends it
    // with a zero. Returning copies the array into a string, so nothing points into the stack
    // afterwards.
    char line[160];
    std::snprintf(line, sizeof line, format, values...);
    return line;
}

Ref<platform::Data> copySamples(const ZarnBuffer& buffer, std::uint64_t count, TLQRange range) {
    // The last test subtracts because location + length could wrap around and pass. The test
    // before it ensures length <= count, so the subtraction cannot wrap either. With 10 samples,
    // location 8 and length 2 pass (8 > 8 is false), while length 3 fails (8 > 7).
    if (!buffer.virtualAddress() || range.length == 0 || range.length > count ||
        range.location > count - range.length) {
        return nullptr;
    }
    return platform::Data::copy(buffer.virtualAddress() + range.location * sampleBytes,
                                range.length * sampleBytes);
}

}  // namespace

// ---- Sample buffers

bool ZarnTLQCounterSampleBuffer::initWithDevice(GantrelTellanDevice* device,
                                                TLQCounterSampleBufferDescriptor* descriptor,
                                                Ref<TLQError>* error) {
    const auto fail = [&](std::string description) {
        return TLQSetError(error, TLQCounterErrorDomain, 1, std::move(description));
    };
    const auto wrongName = [&](const char* what, std::string_view expected,
                               const std::string& found) {
        return fail("Invalid " + std::string(what) + " name. Expecting: " + std::string(expected) +
                    ". Found: " + found);
    };
    if (error) *error = nullptr;
    const auto* set = descriptor ? descriptor->counterSet.get() : nullptr;
    // Exactly one counter must exist before its name is read through counters[0] below. A null
    // descriptor is refused here too, as a null set.
    if (!set || set->counters.size() != 1) {
        return fail("Invalid counter set size. Expecting 1 counter");
    }
    if (set->name != TLQCommonCounterSetTimestamp) {
        return wrongName("counter set", TLQCommonCounterSetTimestamp, set->name);
    }
    if (set->counters[0]->name != TLQCommonCounterTimestamp) {
        return wrongName("counter", TLQCommonCounterTimestamp, set->counters[0]->name);
    }
    // A count that is far too large must not look small as a length.
    const auto length =
        std::min<std::uint64_t>(descriptor->sampleCount, ~0ull / sampleBytes) * sampleBytes;
    // A count of 2^61 + 1 times 8 would wrap to 8 bytes and be accepted. Held at 2^61 - 1, it
    // gives 2^64 - 8 bytes, which the other initializer refuses as too long. A count of 0 becomes
    // length 0 and is refused there as well.
    return initWithDevice(device, length, descriptor->label,
                          TLQResourceOptionsWithStorageMode(0, descriptor->storageMode), error);
}

bool ZarnTLQCounterSampleBuffer::initWithDevice(GantrelTellanDevice* device, std::uint64_t length,
                                                std::string label, std::uint64_t options,
                                                Ref<TLQError>* error) {
    const auto fail = [&](std::int64_t code, std::string description) {
        return TLQSetError(error, TLQCounterErrorDomain, code, std::move(description));
    };
    if (error) *error = nullptr;
    if (length == 0 || length > maximumBytes) {
        return fail(1,
                    text("Invalid sample buffer length: %" PRIu64 " B. Expected range: %zu -> %u",
                         length, std::size_t(sampleBytes), unsigned(maximumBytes)));
    }
    // Matters for callers that pass a length directly: 12 bytes would otherwise count as one
    // sample with 4 bytes left over. Lengths computed from a descriptor are multiples of 8
    // already.
    if (length % sampleBytes != 0) {
        return fail(
            1, text("Invalid sample buffer length: %" PRIu64 " B. Length must be aligned to %zu B",
                    length, std::size_t(sampleBytes)));
    }
    _buffer = platform::make<ZarnBuffer>();
    if (!_buffer->initCounterSampleBufferWithDevice(device, length, options)) {
        // Code 0 marks a failed allocation, code 1 a bad request. Device, label and count are
        // stored only after this point, so a new object keeps a count of 0 when this fails.
        return fail(0, "Cannot allocate sample buffer");
    }
    _device = device;
    _label = std::move(label);
    _sampleCount = length / sampleBytes;
    return true;
}

Ref<platform::Data> ZarnTLQCounterSampleBuffer::resolveCounterRange(TLQRange range) {
    return copySamples(*_buffer, _sampleCount, range);
}

// ---- Counter heaps

bool ZarnTimestampCounterHeap::initWithDevice(GantrelTellanDevice* device,
                                              TLQCounterHeapDescriptor* descriptor,
                                              Ref<TLQError>* error) {
    const auto fail = [&](std::string description) {
        std::fputs("Zarn: TLQCounterHeap: Invalid heap size requested.\n", stderr);
        return TLQSetError(error, TLQTimestampCounterHeapDomain, 1, std::move(description));
    };
    _count = descriptor->entryCount;
    if (_count == 0) return fail("Heap size cannot be 0");
    // This bound also keeps the multiplication by sampleBytes below from wrapping.
    if (_count > maximumCount) {
        return fail(text("Requested Heap size is too large (requested %" PRIu64 " max is %" PRIu64
                         ")",
                         _count, maximumCount));
    }
    _buffer = platform::make<ZarnBuffer>();
    if (!_buffer->initCounterSampleBufferWithDevice(device, _count * sampleBytes, 0)) {
        return fail(
            "Cannot create heap; there are too many heaps already allocated in this process or on "
            "the system.");
    }
    _device = device;
    return true;
}

Ref<platform::Data> ZarnTimestampCounterHeap::resolveCounterRange(TLQRange range) {
    return copySamples(*_buffer, _count, range);
}

void ZarnTimestampCounterHeap::invalidateCounterRange(TLQRange range) {
    if (range.location >= _count) return;
    // Clips the range, where resolving would refuse it. The return above ensures location < count,
    // so the subtraction cannot wrap. In a heap of 10, location 8 with length 5 clears samples 8
    // and 9.
    const auto length = std::min(range.length, _count - range.location);
    std::memset(_buffer->virtualAddress() + range.location * sampleBytes, 0, length * sampleBytes);
}

void ZarnTimestampCounterHeap::fillWithByte(std::uint8_t byte) {
    // The fill goes byte by byte: 0xFF makes each 64-bit sample all ones, not 255.
    std::memset(_buffer->virtualAddress(), byte, _count * sampleBytes);
}

// ---- Samples of a pass

namespace Zarn {

void reportSampleInEncoder(const char* encoderClass) {
    constexpr std::uint32_t firstSDKThatIsTold = 0xA1000;
    // Programs with an older SDK version get no report; for them the request is dropped silently.
    if (platform::programSDKVersion() < firstSDKThatIsTold) return;
    TLQReportFailure(
        0, "sampleCountersInBuffer",
        "%s:sampleCountersInBuffer:atSampleIndex:withBarrier not supported on this device",
        encoderClass);
}
namespace {

// Changes the index in place: one past the end is logged and becomes unused, so later code has a
// single value to test for. An index that is already unused is no mistake and returns before the
// log line.
bool validateSampleIndex(const TLQCounterSampleBuffer& buffer, std::uint32_t& index) {
    if (index == CounterSamplingContextGen1::unused) return false;
    if (index < buffer.sampleCount()) return true;
    logLine({"zarna_tlq_counters", __LINE__, "validateSampleIndex"},
            "Invalid sample index: %u > %u", index, unsigned(buffer.sampleCount()));
    index = CounterSamplingContextGen1::unused;
    return false;
}

/// The memory behind a sample buffer that this driver made.
Ref<ZarnBuffer> sampleStorage(TLQCounterSampleBuffer* buffer) {
    constexpr auto place = [](int line) {
        return LogPlace{"zarna_tlq_counters", line, "setCounterSampleBuffer"};
    };
    auto* ours = dynamic_cast<ZarnTLQCounterSampleBuffer*>(buffer);
    if (!ours) {
        logLine(place(__LINE__),
                "Error, counter sample buffer is not of type ZarnTLQCounterSampleBuffer");
        return nullptr;
    }
    // Missing storage is logged but still returned as null, which addAttachment takes as a
    // refusal.
    if (!ours->buffer()) logLine(place(__LINE__), "Error, invalid counter sample storage");
    return ours->buffer();
}

}  // namespace

bool CounterSamplingContextGen1::addAttachment(TLQCounterSampleBuffer* sampleBuffer,
                                               Indices attachmentIndices) {
    if (!sampleBuffer) return false;
    bool samples = false;
    // The |= does not short-circuit, so every bad index gets replaced, even after a valid one was
    // found. With 4 samples, {0, 9, unused, unused} becomes {0, unused, unused, unused} and is
    // accepted. The array is the function's own copy, so a refusal leaves the members as they
    // were.
    for (auto& index : attachmentIndices) samples |= validateSampleIndex(*sampleBuffer, index);
    if (!samples) return false;
    auto buffer = sampleStorage(sampleBuffer);
    if (!buffer) return false;
    storage = std::move(buffer);
    indices = attachmentIndices;
    return true;
}

bool setCounterSampleLocation(TLQSampleBufferAttachment& samples, TLQCounterSampleBuffer* buffer,
                              std::uint64_t startIndex, std::uint64_t endIndex) {
    constexpr auto unused = CounterSamplingContextGen1::unused;
    // A plain cast would turn 4294967301 into 5, which could pass as valid. Clamping makes it
    // unused instead, and so it is skipped without a log line.
    const auto narrow = [](std::uint64_t index) {
        return std::uint32_t(std::min<std::uint64_t>(index, unused));
    };
    // Checking happens in a temporary context, so the caller's record keeps its earlier contents
    // when nothing valid is named.
    CounterSamplingContextGen1 valid;
    if (!valid.addAttachment(buffer, {narrow(startIndex), narrow(endIndex), unused, unused})) {
        return false;
    }
    samples = {Ref(buffer), valid.indices[0], valid.indices[1]};
    return true;
}

TLQSampleBufferAttachment samplesOfEncoder(const TLQSampleBufferAttachments& attachments) {
    TLQSampleBufferAttachment samples;
    for (const auto& attachment : attachments) {
        // The result can be ignored: a refused attachment leaves the samples of an earlier one in
        // place, and an accepted one replaces them whole.
        setCounterSampleLocation(samples, attachment.sampleBuffer.get(),
                                 attachment.startOfEncoderSampleIndex,
                                 attachment.endOfEncoderSampleIndex);
    }
    return samples;
}

bool isSampled(const TLQSampleBufferAttachment& samples) {
    constexpr auto none = TLQCounterDontSample;
    return samples.sampleBuffer &&
           (samples.startOfEncoderSampleIndex != none || samples.endOfEncoderSampleIndex != none);
}

}  // namespace Zarn
