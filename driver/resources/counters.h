/// Memory for the GPU's timestamps, the only counter that it offers: sample buffers and counter
/// heaps, which applications make, and the choice of samples that an encoder takes from the
/// description of its pass.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "driver/resources/buffer.h"
#include "platform/tellan/tlq_descriptors.h"
#include "platform/tellan/tlq_states.h"

class ZarnTLQCounterSampleBuffer final : public TLQCounterSampleBuffer {
public:
    bool initWithDevice(GantrelTellanDevice* device, TLQCounterSampleBufferDescriptor* descriptor,
                        Ref<TLQError>* error);
    bool initWithDevice(GantrelTellanDevice* device, std::uint64_t length, std::string label,
                        std::uint64_t options, Ref<TLQError>* error);

    GantrelTellanDevice* device() const override { return _device.get(); }
    std::string label() const override { return _label; }
    std::uint64_t sampleCount() const override { return _sampleCount; }
    std::uint64_t sampleSize() const override { return sizeof(std::uint64_t); }
    ZarnBuffer* buffer() const { return _buffer.get(); }
    /// None when the range is empty or leaves the buffer.
    Ref<platform::Data> resolveCounterRange(TLQRange range) override;

private:
    TLQHeld<GantrelTellanDevice> _device;
    std::string _label;
    std::uint64_t _sampleCount = 0;
    Ref<ZarnBuffer> _buffer;
};

class ZarnTimestampCounterHeap final : public TLQCounterHeap {
public:
    bool initWithDevice(GantrelTellanDevice* device, TLQCounterHeapDescriptor* descriptor,
                        Ref<TLQError>* error);

    std::string label() const override { return _buffer->label(); }
    void setLabel(const std::string& label) override { _buffer->setLabel(label); }
    std::uint64_t count() const override { return _count; }
    std::uint64_t type() const override { return TLQ4CounterHeapTypeTimestamp; }
    ZarnBuffer* buffer() const { return _buffer.get(); }
    /// None when the range is empty or leaves the heap.
    Ref<platform::Data> resolveCounterRange(TLQRange range) override;
    /// Zeroes what of the range lies in the heap.
    void invalidateCounterRange(TLQRange range) override;
    void fillWithByte(std::uint8_t byte);

private:
    TLQHeld<GantrelTellanDevice> _device;
    std::uint64_t _count = 0;
    Ref<ZarnBuffer> _buffer;
};

namespace Zarn {

/// Has an encoder's record sampled at its beginning and end. False without a valid index, and for
/// buffers of other drivers.
bool setCounterSampleLocation(TLQSampleBufferAttachment& samples, TLQCounterSampleBuffer* buffer,
                              std::uint64_t startIndex, std::uint64_t endIndex);
/// What a pass that draws nothing asks for. Of several attachments, the last that names a valid
/// sample counts.
TLQSampleBufferAttachment samplesOfEncoder(const TLQSampleBufferAttachments& attachments);
/// Whether any are still to be taken.
bool isSampled(const TLQSampleBufferAttachment& samples);
/// The GPU takes no samples between the commands of an encoder. Newer programs are told.
void reportSampleInEncoder(const char* encoderClass);

/// Where a render encoder writes its timestamps. Of several attachments of a pass, the last that
/// names a valid sample counts.
struct CounterSamplingContextGen1 {
    /// Start and end of the vertex work, then of the fragment work.
    using Indices = std::array<std::uint32_t, 4>;
    static constexpr std::uint32_t unused = TLQCounterDontSample;

    /// False when it names no valid sample.
    bool addAttachment(TLQCounterSampleBuffer* sampleBuffer, Indices attachmentIndices);
    /// Another encoder goes on with the pass: the samples of the end are those that it names. In
    /// another buffer, they are the only ones.
    void endLike(const CounterSamplingContextGen1& next) {
        for (const auto end : {1, 3}) {
            if (next.indices[end] == unused) continue;
            if (storage != next.storage) *this = {next.storage};
            indices[end] = next.indices[end];
        }
    }

    Ref<ZarnBuffer> storage;
    Indices indices = {unused, unused, unused, unused};
};

}  // namespace Zarn
