/*
 * Samples the GPU's counters while shaders run and turns the raw records into legacy samples in a
 * buffer supplied by a tool. `map` starts a counter source and remembers it together with its
 * group and the buffer. The samples stay in the source's ring until `unmap` stops the group and
 * `deliver` reads the ring, cuts it into records at a marker and passes them to `SampleWriter`.
 * The tool's buffer is thus filled only on unmapping, or when another buffer is mapped. The
 * device's methods at the end fetch the counter groups and release them once nothing is mapped.
 */
#include "driver/device/shader_sampling.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "driver/common/bits.h"
#include "driver/common/log.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/shader_sample.h"
#include "platform/drivix/raw_counters.h"
#include "platform/runtime/settings.h"

namespace Zarn {

// Swaps the header of a counter record for a legacy one and copies the payload behind it
// unchanged. The result is the number of bytes written to `output`, or 0 when the record is
// shorter than its header or longer than `longestSample`.
std::uint32_t generateLegacyFormatSample(std::uint32_t encoderIdentifier,
                                         std::span<const std::uint8_t> record,
                                         std::uint8_t* output) {
    CounterServiceRecord from;
    if (record.size() < sizeof from || record.size() > longestSample) {
        logLine({"zarna_device_template", 3501, "generateLegacyFormatSample"},
                "Error, insufficient sample buffer space!");
        return 0;
    }
    std::memcpy(&from, record.data(), sizeof from);
    const auto payload = record.subspan(sizeof from);
    LegacySample sample;
    // The payload is counted in words of 8 bytes: 40 bytes are stored as 5, and the returned size
    // is then the legacy header plus 40.
    sample.word.set<LegacySampleWord::PayloadWords>(payload.size() / 8);
    sample.timestamp = from.timestamp;
    sample.gpuCycles = from.gpuCycles;
    sample.encoderIdentifier = encoderIdentifier;
    std::memcpy(output, &sample, sizeof sample);
    std::copy(payload.begin(), payload.end(), output + sizeof sample);
    return std::uint32_t(sizeof sample + 8 * sample.word.get<LegacySampleWord::PayloadWords>());
}

// ---- Start

namespace {

/// The source that samples now; none when the group has none that can.
Ref<QVDCounterSource> startSampling(QVDCounterSourceGroup& group, std::uint64_t bufferBytes) {
    const auto sources = group.sourceList();
    if (sources.empty()) return nullptr;
    // A lone source must be the firmware's. With several, the second one is used and its name must
    // start with "RDE". Exactly one ring is required because `deliver` reads only ring 0.
    const bool single = sources.size() == 1;
    const auto& source = sources[single ? 0 : 1];
    if (!source || !source->name().starts_with(single ? "Firmware" : "RDE") ||
        source->ringBufferNum() != 1) {
        return nullptr;
    }
    group.setOptions(
        {{"DisableOverlap", true},
         {"DisableMCH", platform::get<bool>(group.features(), "SupportOption_DisableMCH")}});
    if (!source->requestTriggers({{"KickBoundary"}, {"TimerFixed", {{"Period", 100}}}}) ||
        !source->requestCounters(
            {{"QVD_TIMESTAMP"}, {"QVD_GPU_CYCLES"}, {"QVD_SAMPLE_TYPE"}, {"QVD_ENCODER_ID"}})) {
        return nullptr;
    }
    // Raw samples of several sources take more room than what is made of them.
    const auto rawBytes = bufferBytes * (single ? 4 : 6) / 4;
    // The size is rounded up to whole pages and one page is added. With several sources and pages
    // of 4096 bytes, a buffer of 1048576 bytes needs 1572864 raw bytes, which makes 1540 KB.
    source->setOptions(
        {{"ShaderProfiler", true},
         {"BufferSizeInKB", (roundUp(rawBytes, platform::pageSize) + platform::pageSize) / 1024}});
    return source->setEnabled(true) && group.startSampling() ? source : nullptr;
}

}  // namespace

bool ShaderSampling::map(GantrelTellanBuffer* buffer, std::uint64_t size, const Groups& groups) {
    // No buffer and a size of 0 is a valid request that starts no sampling; the matching `unmap`
    // only clears this flag.
    _withoutBuffer = !buffer && size == 0;
    if (_withoutBuffer) return true;
    if (!buffer || !buffer->contents() || size > buffer->length()) return false;
    if (groups.empty() || !groups[0]) return false;
    unmap();  // the service samples for one buffer at a time
    // The earlier buffer has already been delivered and let go, so a failure from here on leaves
    // nothing mapped. The refusals above come before that point.
    auto source = startSampling(*groups[0], size);
    if (!source) return false;
    _source = std::move(source);
    _group = groups[0];
    _buffer = buffer;
    _size = size;
    _nextEncoder = 0;
    return true;
}

std::uint32_t ShaderSampling::takeEncoderIdentifier() {
    auto identifier = _nextEncoder.load(std::memory_order_relaxed);
    // The identifier returned is the one before the step, and the counter goes back to 0 instead
    // of reaching `unknownEncoder`. When another thread gets in between, the exchange reloads
    // `identifier` and the next value is worked out anew.
    while (!_nextEncoder.compare_exchange_weak(
        identifier, identifier + 1 == LegacySample::unknownEncoder ? 0 : identifier + 1)) {
    }
    return identifier;
}

// ---- End

namespace {

/// The tool's buffer, and what is known while it is filled.
class SampleWriter {
public:
    SampleWriter(std::span<std::uint8_t> buffer, std::uint32_t identifierLimit)
        : _buffer(buffer), _identifierLimit(identifierLimit) {}

    void add(std::span<const std::uint8_t> bytes) {
        CounterServiceRecord record;
        if (bytes.size() < sizeof record) return;
        std::memcpy(&record, bytes.data(), sizeof record);
        // An encoder is believed only for types 0 to 5 and below the limit. After three
        // identifiers were taken the limit is 3, so 0, 1 and 2 pass.
        const bool known = record.sampleType <= 5 && record.encoderIdentifier < _identifierLimit;
        const bool odd = record.sampleType % 2 != 0;
        // This comes before the sample is written, so an even record names its own sample and
        // those that follow. Identifiers from odd records are only remembered for
        // `nameLastSamples`.
        if (known) (odd ? _oddIdentifier : _evenIdentifier) = record.encoderIdentifier;
        // A record that is just a header still updates the identifiers above but puts nothing in
        // the buffer.
        if (bytes.size() > sizeof record) {
            alignas(8) std::uint8_t sample[longestSample] = {};
            write({sample, generateLegacyFormatSample(_evenIdentifier, bytes, sample)});
        }
        if (known && odd) _lastOddEnd = _written;
    }

    /// When only odd samples told their encoder, it is the one of those before them too.
    void nameLastSamples() {
        // Needed only if no even record ever named an encoder, as every sample then carries
        // `unknown`. It must run after the last `add`, when both identifiers are final.
        if (_evenIdentifier != unknown || _oddIdentifier == unknown) return;
        // Walks back word by word from the end of the last odd sample: an end at byte 80 starts
        // with word 10 and goes down to word 0. Only words with the mark are taken as headers.
        for (auto word = _lastOddEnd / 8 + 1; word-- > 0;) {
            const auto start = word * 8;
            LegacySample sample;
            // The first test keeps the subtraction from wrapping below zero; the second skips
            // places where a whole header no longer fits.
            if (start > _buffer.size() || _buffer.size() - start < sizeof sample) continue;
            std::memcpy(&sample, &_buffer[start], sizeof sample);
            if (!sample.word.hasMark()) continue;
            if (sample.encoderIdentifier != unknown) return;
            sample.encoderIdentifier = _oddIdentifier;
            std::memcpy(&_buffer[start], &sample, sizeof sample);
        }
    }

private:
    static constexpr auto unknown = LegacySample::unknownEncoder;

    void write(std::span<const std::uint8_t> sample) {
        // A sample that does not fit is split at a word boundary and continues at the start, over
        // the oldest samples. In a buffer of 64 bytes with 40 written, a sample of 40 bytes puts
        // 24 at the end and 16 at the start, and `_written` becomes 16.
        const auto room = _buffer.size() - _written;
        const auto atEnd = sample.size() <= room ? sample.size() : room / 8 * 8;
        std::memcpy(_buffer.data() + _written, sample.data(), atEnd);
        _written += atEnd;
        if (atEnd == sample.size()) return;
        _written = std::min(sample.size() - atEnd, _buffer.size());
        std::memcpy(_buffer.data(), sample.data() + atEnd, _written);
    }

    const std::span<std::uint8_t> _buffer;
    const std::uint32_t _identifierLimit;
    std::uint32_t _evenIdentifier = unknown, _oddIdentifier = unknown;
    std::uint64_t _written = 0, _lastOddEnd = 0;
};

/// Calls `visit` with the bytes between each marker and the next.
template <class Visit>
void eachRecord(std::span<const std::uint64_t> words, std::uint64_t marker, Visit visit) {
    // Words before the first marker are skipped, and the last record runs to the end of the words.
    // With M as the marker, the words M, a, b, M, c give records of 16 and 8 bytes.
    auto start = std::find(words.begin(), words.end(), marker);
    while (start != words.end()) {
        const auto next = std::find(++start, words.end(), marker);
        visit(std::span(reinterpret_cast<const std::uint8_t*>(std::to_address(start)),
                        std::size_t(next - start) * 8));
        start = next;
    }
}

}  // namespace

void ShaderSampling::unmap() {
    if (std::exchange(_withoutBuffer, false) || !_group) return;
    const auto marker = _group->sampleMarker();
    _group->stopSampling();
    // Delivery needs the source, the group's marker and the buffer, so the members are cleared
    // only after it.
    if (_source->ringBufferNum() == 1) {
        deliver(marker);
    } else {
        logLine({"zarna_device_template", 3765, "unmapShaderSampleBuffer"},
                "Should not be here as SPI is not supported in current chip!");
    }
    _buffer = {};
    _group = nullptr;
    _source = nullptr;
}

void ShaderSampling::deliver(std::uint64_t marker) {
    constexpr std::uint64_t outputWords = 262144 / 8;
    // The buffer is not kept alive while it is mapped. If it is gone by now, the samples are
    // dropped.
    const auto buffer = _buffer.lock();
    QVDRingBuffer ring;
    if (!buffer || !_source->ringBufferInfoAtIndex(0, ring) || ring.size == 0) return;

    _source->resetRawDataPostProcessor();
    std::vector<std::uint64_t> output(outputWords);
    SampleWriter writer({static_cast<std::uint8_t*>(buffer->contents()), _size},
                        takeEncoderIdentifier());
    // Reading starts one word past the end of the data and wraps with the ring: with a size of
    // 4096, an end at 4088 starts at 0.
    auto read = (ring.dataSize + 8) % ring.size;
    for (bool more = true; more;) {
        std::uint64_t written = 0;
        more = _source->postProcessRawData(
            ring, read, ring.dataSize,
            {reinterpret_cast<std::uint8_t*>(output.data()), outputWords * 8}, written);
        // A round without output ends the loop even if the source says there is more.
        if (written == 0) break;
        // A partial word counts as a whole one, so 20 bytes become 3 words, and the result never
        // exceeds the output.
        const auto words = std::min(divideUp(written, 8), outputWords);
        eachRecord(std::span(output).first(words), marker,
                   [&](std::span<const std::uint8_t> record) { writer.add(record); });
    }
    writer.nameLastSamples();
}

}  // namespace Zarn

// ---- The runtime's side

bool ZarnFenworFamilyDevice::mapShaderSampleBufferWithBuffer(GantrelTellanBuffer* buffer,
                                                             std::uint64_t /*capacity*/,
                                                             std::uint64_t size) {
    Zarn::ShaderSampling::Groups groups;
    for (const auto& group : QVDCopyAllCounterSourceGroup()) {
        groups.push_back(platform::cast<QVDCounterSourceGroup>(group));
    }
    const bool done = _impl->shaderSampling->map(buffer, size, groups);
    // A refused buffer leaves the one before it mapped, and its group sampling.
    if (!isShaderSampleBufferMapped()) QVDReleaseAllCounterSourceGroup();
    return done;
}

void ZarnFenworFamilyDevice::unmapShaderSampleBuffer() {
    const bool wasMapped = isShaderSampleBufferMapped();
    _impl->shaderSampling->unmap();
    // The groups are released only after `unmap`, which still reads from the source of one of
    // them, and only when this call ended a mapping.
    if (wasMapped && !isShaderSampleBufferMapped()) QVDReleaseAllCounterSourceGroup();
}

bool ZarnFenworFamilyDevice::isShaderSampleBufferMapped() {
    return _impl->shaderSampling->isMapped();
}
