/// Samples of running programs for profiling tools. The counter service of the host gathers them
/// while a tool has a buffer mapped; when it unmaps the buffer, they are written there in the
/// tools' format. Sampled encoders take their identifiers here.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/gantrel/resource.h"
#include "platform/runtime/value.h"

// ---- The counter service, as far as it is used here

struct QVDSelection {
    std::string name;
    platform::Dictionary options = {};
};

struct QVDRingBuffer {
    const std::uint8_t* base = nullptr;
    std::uint64_t size = 0, dataOffset = 0, dataSize = 0;
};

class QVDCounterSource : public platform::Object {
public:
    virtual std::string name() const = 0;
    virtual std::uint64_t ringBufferNum() const = 0;
    virtual void setOptions(const platform::Dictionary& options) = 0;
    virtual bool setEnabled(bool enabled) = 0;
    virtual bool requestTriggers(const std::vector<QVDSelection>& triggers) = 0;
    virtual bool requestCounters(const std::vector<QVDSelection>& counters) = 0;
    virtual bool ringBufferInfoAtIndex(std::uint64_t index, QVDRingBuffer& info) = 0;
    virtual void resetRawDataPostProcessor() = 0;
    /// Turns what lies between the two positions of the ring into records, advances `sourceRead`,
    /// and adds the bytes that it wrote to `outputWrite`. False when nothing is left.
    virtual bool postProcessRawData(const QVDRingBuffer& ring, std::uint64_t& sourceRead,
                                    std::uint64_t sourceWrite, std::span<std::uint8_t> output,
                                    std::uint64_t& outputWrite) = 0;
};

class QVDCounterSourceGroup : public platform::Object {
public:
    virtual std::vector<Ref<QVDCounterSource>> sourceList() const = 0;
    virtual platform::Dictionary features() const = 0;
    virtual void setOptions(const platform::Dictionary& options) = 0;
    virtual bool startSampling() = 0;
    virtual void stopSampling() = 0;
    /// Stands before each record.
    virtual std::uint64_t sampleMarker() const = 0;
};

namespace Zarn {

/// The record in the tools' format; answers its length, 0 for a record of no valid length.
/// `output` must be zeroed and have room for `longestSample` bytes.
constexpr std::uint32_t longestSample = 4608;
std::uint32_t generateLegacyFormatSample(std::uint32_t encoderIdentifier,
                                         std::span<const std::uint8_t> record,
                                         std::uint8_t* output);

class ShaderSampling {
public:
    using Groups = std::vector<Ref<QVDCounterSourceGroup>>;

    /// False when the service cannot sample. Without a buffer and a size, sampled encoders only
    /// tell of their programs. A buffer that is still mapped gets its samples first.
    bool map(GantrelTellanBuffer* buffer, std::uint64_t size, const Groups& groups);
    /// Ends the sampling and writes what was sampled. What does not fit starts over at the front.
    void unmap();
    bool isMapped() const { return bool(_group); }
    /// Whether there may be sampled encoders.
    bool isEnabled() const { return isMapped() || _withoutBuffer; }

    /// For a sampled encoder. Any thread.
    std::uint32_t takeEncoderIdentifier();

private:
    void deliver(std::uint64_t marker);

    // Tools map and unmap from one thread.
    WeakRef<GantrelTellanBuffer> _buffer;  ///< an application's, which keeps the device
    std::uint64_t _size = 0;
    Ref<QVDCounterSourceGroup> _group;
    Ref<QVDCounterSource> _source;
    bool _withoutBuffer = false;
    std::atomic<std::uint32_t> _nextEncoder{0};
};

}  // namespace Zarn
