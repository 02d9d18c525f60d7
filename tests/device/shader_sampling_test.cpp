/*
 * Drives ShaderSampling with a scripted counter source instead of real hardware and checks the
 * samples it writes into a 128-byte buffer. A test scripts outputs made by record(), maps the
 * buffer, takes encoder identifiers and unmaps; by then the samples are in the buffer and
 * sampleAt() reads them back. In the buffer a sample takes 32 bytes plus its payload, without the
 * marker, which is where the offsets in the tests come from.
 */
#include "driver/device/shader_sampling.h"

#include <gtest/gtest.h>

#include <cstring>

#include "driver/hardware/shader_sample.h"
#include "driver/resources/buffer.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

// Starts each scripted record; the group reports the same value through sampleMarker().
constexpr std::uint64_t marker = 0xABCDABCDABCDABCD;

/// Delivers the same output in every run.
class ScriptedSource final : public QVDCounterSource {
public:
    // One entry for each call of postProcessRawData(), in 64-bit words.
    std::vector<std::vector<std::uint64_t>> outputs;
    platform::Dictionary options;

    std::string name() const override { return "Firmware 0"; }
    std::uint64_t ringBufferNum() const override { return 1; }
    void setOptions(const platform::Dictionary& given) override { options = given; }
    bool setEnabled(bool) override { return true; }
    bool requestTriggers(const std::vector<QVDSelection>&) override { return true; }
    bool requestCounters(const std::vector<QVDSelection>&) override { return true; }
    bool ringBufferInfoAtIndex(std::uint64_t, QVDRingBuffer& info) override {
        // The address of this object merely serves as a pointer to give; the data behind it is not
        // read by postProcessRawData() below.
        info = {reinterpret_cast<const std::uint8_t*>(this), 64, 0, 8};
        return true;
    }
    void resetRawDataPostProcessor() override { _next = 0; }
    bool postProcessRawData(const QVDRingBuffer&, std::uint64_t&, std::uint64_t,
                            std::span<std::uint8_t> output, std::uint64_t& outputWrite) override {
        // False tells the caller that the script is used up.
        if (_next == outputs.size()) return false;
        const auto& words = outputs[_next++];
        // The assignment inside the call both reports the byte count to the caller and gives
        // memcpy its length. An entry has to fit in `output`.
        std::memcpy(output.data(), words.data(), outputWrite = words.size() * 8);
        return true;
    }

private:
    std::size_t _next = 0;
};

// Group with a single source. `starts` decides whether startSampling() succeeds, and `sampling`
// shows whether the group is running at the moment.
class ScriptedGroup final : public QVDCounterSourceGroup {
public:
    const Ref<ScriptedSource> source = platform::make<ScriptedSource>();
    bool starts = true, sampling = false;

    std::vector<Ref<QVDCounterSource>> sourceList() const override { return {source}; }
    platform::Dictionary features() const override { return {}; }
    void setOptions(const platform::Dictionary&) override {}
    bool startSampling() override { return sampling = starts; }
    void stopSampling() override { sampling = false; }
    std::uint64_t sampleMarker() const override { return marker; }
};

/// Marker and record, with a payload of `words`.
std::vector<std::uint64_t> record(std::uint64_t type, std::uint32_t encoder, std::uint64_t time,
                                  std::size_t words) {
    // Five words, then the payload, which repeats the time so that a stray word can be traced to
    // its record: record(6, 0, 12, 2) is marker, 12, 77, 6, 0, 12, 12.
    std::vector<std::uint64_t> result{marker, time, 77, type, encoder};
    result.insert(result.end(), words, time);
    return result;
}

struct ShaderSamples : testing::Test {
    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<ScriptedGroup> group = platform::make<ScriptedGroup>();
    const Ref<ZarnFenworFamilyBuffer> buffer = platform::make<ZarnFenworFamilyBuffer>();
    ShaderSampling sampling;

    ShaderSamples() {
        buffer->initWithDevice(device.get(), 128, 1, 0, 0, false, {});
        // Zeroed, so that nothing left in the memory can pass for a sample.
        std::memset(buffer->contents(), 0, 128);
    }
    LegacySample sampleAt(std::size_t offset) const {
        LegacySample sample;
        std::memcpy(&sample, buffer->virtualAddress() + offset, sizeof sample);
        return sample;
    }
    void deliver(std::vector<std::vector<std::uint64_t>> outputs, std::uint64_t encoders) {
        group->source->outputs = std::move(outputs);
        // A failed ASSERT leaves only this helper, not the test that called it.
        ASSERT_TRUE(sampling.map(buffer.get(), 128, {group}));
        // Identifiers count up from 0 with each mapping.
        for (std::uint64_t i = 0; i < encoders; ++i) EXPECT_EQ(sampling.takeEncoderIdentifier(), i);
        sampling.unmap();
        EXPECT_FALSE(group->sampling || sampling.isMapped());
    }
};

TEST_F(ShaderSamples, CarryTheEncoderThatRan) {
    // The first two records only tell the encoder, and the second names one that there was not.
    auto first = record(0, 1, 10, 0);
    // Appended to the first record, so that one output carries three records in a row.
    for (const auto& more : {record(2, 9, 11, 0), record(6, 0, 12, 2)}) {
        first.insert(first.end(), more.begin(), more.end());
    }
    deliver({first, record(7, 0, 13, 1)}, 2);
    EXPECT_EQ(sampleAt(0).word.raw(), 0xFEEDFFFFFFFFC083u);
    EXPECT_EQ(sampleAt(0).timestamp, 12u);
    EXPECT_EQ(sampleAt(0).gpuCycles, 77u);
    // The sample's own encoder word is 0; the 1 comes from the first record, and the unknown 9 in
    // between does not replace it.
    EXPECT_EQ(sampleAt(0).encoderIdentifier, 1u);
    // The two leading records take no room, and the sample at 0 fills 32 + 2 * 8 = 48 bytes.
    EXPECT_EQ(sampleAt(48).timestamp, 13u);
}

TEST_F(ShaderSamples, LearnTheirEncoderFromTheEnd) {
    deliver({record(6, 0, 10, 1), record(1, 0, 11, 0), record(6, 0, 12, 1)}, 1);
    // This sample was taken before the record that tells its encoder, and is still given it.
    EXPECT_EQ(sampleAt(0).encoderIdentifier, 0u);
    EXPECT_EQ(sampleAt(40).encoderIdentifier, 0u);
}

TEST_F(ShaderSamples, StartOverAtTheFrontAndStayInTheBuffer) {
    deliver({record(6, 0, 10, 6), record(6, 0, 11, 6)}, 1);  // 80 bytes each
    // The second sample begins at 80, where 48 of its 80 bytes fit before the end at 128. The
    // other 32, all payload, go to the front.
    EXPECT_EQ(sampleAt(80).timestamp, 11u);
    EXPECT_EQ(sampleAt(0).word.raw(), 11u);  // the rest of the second
    // The first 32 bytes were overwritten, so what remains of the first sample starts with its
    // payload.
    EXPECT_EQ(sampleAt(32).word.raw(), 10u);
    // 32 + 100 * 8 = 832 bytes, far more than the buffer holds; the delivery must still finish
    // normally.
    deliver({record(6, 0, 12, 100)}, 1);
}

TEST_F(ShaderSamples, NeedABufferAndASourceThatStarts) {
    // No buffer with length 0 counts as success but maps nothing.
    EXPECT_TRUE(sampling.map(nullptr, 0, {}));
    EXPECT_FALSE(sampling.isMapped());
    EXPECT_FALSE(sampling.map(nullptr, 8, {group}));
    // One byte more than the buffer has.
    EXPECT_FALSE(sampling.map(buffer.get(), 129, {group}));
    group->starts = false;
    EXPECT_FALSE(sampling.map(buffer.get(), 128, {group}));
    // This host has no such service.
    EXPECT_FALSE(device->mapShaderSampleBufferWithBuffer(buffer.get(), 0, 128));
    device->unmapShaderSampleBuffer();
}

TEST_F(ShaderSamples, AreDeliveredWhenAnotherMappingFollows) {
    for (const bool starts : {true, false}) {
        std::memset(buffer->contents(), 0, 128);
        group->source->outputs = {record(6, 0, 10, 1)};
        ASSERT_TRUE(sampling.map(buffer.get(), 128, {group}));
        const auto next = platform::make<ScriptedGroup>();
        next->starts = starts;
        // No unmap() before this: the new mapping itself ends the old one and delivers its
        // samples, even when the new group then fails to start.
        EXPECT_EQ(sampling.map(buffer.get(), 128, {next}), starts);
        EXPECT_FALSE(group->sampling);
        EXPECT_EQ(sampleAt(0).timestamp, 10u);
        EXPECT_EQ(next->sampling, starts);
        sampling.unmap();
        EXPECT_FALSE(next->sampling || sampling.isMapped());
    }
}

TEST_F(ShaderSamples, LongOnesCountTheirWordsInEightBits) {
    // One byte over the limit, so the same zeroed bytes serve for the longest sample, one too long
    // and one too short. A result of 0 means that no sample was made.
    std::vector<std::uint8_t> bytes(longestSample + 1), output(longestSample);
    const std::span<const std::uint8_t> all(bytes);
    EXPECT_EQ(generateLegacyFormatSample(0, all.first(longestSample), output.data()), 512u);
    EXPECT_EQ(generateLegacyFormatSample(0, all, output.data()), 0u);
    EXPECT_EQ(generateLegacyFormatSample(0, all.first(31), output.data()), 0u);
}

}  // namespace
}  // namespace Zarn
