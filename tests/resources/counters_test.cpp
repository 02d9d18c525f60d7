/*
 * Checks the limits of counter sample buffers and heaps, and how an encoder settles on the places
 * where its timestamps go. A sample takes 8 bytes, and most cases sit right at an edge: one entry
 * too many, an index one past the end, or a number that would wrap around and look valid. Creation
 * is expected to fail with an exact message, while bad sample indices are dropped without spoiling
 * the good ones beside them.
 */
#include "driver/resources/counters.h"

#include <gtest/gtest.h>

#include <cstring>

#include "tests/device/new_device.h"

namespace Zarn {
namespace {

TEST(Counters, SampleBuffersHaveALengthThatTheGPUCanWrite) {
    const auto device = newDevice();
    struct Case {
        std::uint64_t length;
        const char* error;
    };
    // Each bad length breaks one rule: 32776 is a multiple of 8 but 8 bytes too long, and 12 is in
    // range but not aligned. Both ends of the range, 8 and 32768, must work.
    for (const auto& [length, message] :
         {Case{8, nullptr}, Case{32768, nullptr},
          Case{0, "Invalid sample buffer length: 0 B. Expected range: 8 -> 32768"},
          Case{32776, "Invalid sample buffer length: 32776 B. Expected range: 8 -> 32768"},
          Case{12, "Invalid sample buffer length: 12 B. Length must be aligned to 8 B"}}) {
        Ref<TLQError> error;
        const auto buffer = device->newCounterSampleBufferWithLength(length, "samples", &error);
        EXPECT_EQ(bool(buffer), !message);
        EXPECT_EQ(error ? error->description : "", message ? message : "");
    }
}

TEST(Counters, SampleBuffersCountTimestampsOnly) {
    const auto device = newDevice();
    // Builds counter sets that the device does not offer, to get past one check and fail at the
    // next.
    const auto set = [](const char* name, std::vector<const char*> counters) {
        std::vector<Ref<TLQCounterInternal>> list;
        for (const auto* counter : counters) {
            list.push_back(platform::make<TLQCounterInternal>(counter, ""));
        }
        return platform::make<TLQCounterSetInternal>(name, "", std::move(list));
    };
    struct Case {
        Ref<TLQCounterSetInternal> set;
        std::uint64_t sampleCount;
        const char* error;
    };
    constexpr const char* sizeMessage = "Invalid counter set size. Expecting 1 counter";
    // The cases also fix the order of the checks. Two counters named "a" and "b" give the message
    // about the size, not the name, and the set "other" is refused for its own name before its
    // counter is looked at. A missing set counts as one of the wrong size.
    for (const auto& [counterSet, sampleCount, message] :
         {Case{device->counterSets()[0], 4, ""}, Case{nullptr, 4, sizeMessage},
          Case{set("TLQCommonCounterSetTimestamp", {"a", "b"}), 4, sizeMessage},
          Case{set("other", {"a"}), 4,
               "Invalid counter set name. Expecting: TLQCommonCounterSetTimestamp. Found: other"},
          Case{set("TLQCommonCounterSetTimestamp", {"a"}), 4,
               "Invalid counter name. Expecting: TLQCommonCounterTimestamp. Found: a"},
          // The length would be 8 bytes in 64 bits.
          Case{device->counterSets()[0], (1ull << 61) + 1,
               "Invalid sample buffer length: 18446744073709551608 B. Expected range: 8 -> "
               "32768"}}) {
        const auto descriptor = platform::make<TLQCounterSampleBufferDescriptor>();
        descriptor->counterSet = counterSet;
        descriptor->sampleCount = sampleCount;
        Ref<TLQError> error;
        const auto buffer = device->newCounterSampleBufferWithDescriptor(descriptor.get(), &error);
        EXPECT_EQ(error ? error->description : "", message);
        // Success is an empty message in this table, so its first character decides whether a
        // buffer is expected.
        EXPECT_EQ(bool(buffer), !*message);
    }
}

TEST(Counters, HeapsGiveTheRangesThatTheyHave) {
    const auto device = newDevice();
    const auto descriptor = platform::make<TLQCounterHeapDescriptor>();
    Ref<TLQError> error;
    descriptor->entryCount = 4097;
    EXPECT_FALSE(device->newCounterHeapWithDescriptor(descriptor.get(), &error));
    EXPECT_EQ(error->description, "Requested Heap size is too large (requested 4097 max is 4096)");

    descriptor->entryCount = 4;
    const auto heap = platform::cast<ZarnTimestampCounterHeap>(
        device->newCounterHeapWithDescriptor(descriptor.get()));
    // Every sample becomes 0x0101010101010101, so entries that are cleared later can be told from
    // those left alone.
    heap->fillWithByte(1);
    // Start and length add up to 1 in 64 bits. The range must be cut at the end of the heap
    // instead, which clears entries 2 and 3 and leaves entry 1.
    heap->invalidateCounterRange({2, ~0ull});
    const auto all = heap->resolveCounterRange({0, 4});
    std::uint64_t samples[4];
    // The copy below reads 32 bytes, so the test stops if the data has another size.
    ASSERT_EQ(all->size(), sizeof samples);
    std::memcpy(samples, all->bytes(), sizeof samples);
    EXPECT_EQ(samples[1], 0x0101010101010101u);
    EXPECT_EQ(samples[2] | samples[3], 0u);
    // None of these can be resolved: an empty range, one that ends at 5 of 4 entries, one whose
    // end wraps to 1, and one whose size in bytes, 2^61 times 8, wraps to 0.
    for (const TLQRange& range :
         {TLQRange{0, 0}, TLQRange{1, 4}, TLQRange{~0ull, 2}, TLQRange{0, 1ull << 61}}) {
        EXPECT_FALSE(heap->resolveCounterRange(range));
    }
}

TEST(Counters, APassSamplesWhereItsLastValidAttachmentSays) {
    const auto device = newDevice();
    const auto first = device->newCounterSampleBufferWithLength(32, "first");
    const auto second = device->newCounterSampleBufferWithLength(32, "second");
    constexpr auto unused = TLQCounterDontSample;
    TLQSampleBufferAttachments attachments;
    // Works out the samples again at each call, so it sees the changes made to the attachments in
    // between.
    const auto expect = [&](const Ref<TLQCounterSampleBuffer>& buffer, std::uint32_t start,
                            std::uint32_t end) {
        const auto samples = samplesOfEncoder(attachments);
        EXPECT_EQ(samples.sampleBuffer, buffer);
        EXPECT_EQ(samples.startOfEncoderSampleIndex, start);
        EXPECT_EQ(samples.endOfEncoderSampleIndex, end);
    };
    attachments[0] = {first, 0, 4};  // there are four samples, 0 to 3
    // An attachment that samples at neither end does not count, so the first one still decides.
    // Its end index 4 is out of range and is dropped, while its start index 0 stays.
    attachments[1] = {second, unused, unused};
    expect(first, 0, unused);
    // One valid index is enough for this later attachment to win. Its unused start is not filled
    // in from the first one.
    attachments[1].endOfEncoderSampleIndex = 3;
    expect(second, unused, 3);

    attachments[2] = {platform::make<TLQCounterSampleBuffer>(), 0, 0};  // not from this driver
    const TLQReportCollector ignored;
    // The foreign buffer comes last and has indices that look valid, yet it must be passed over in
    // favour of the attachment before it.
    expect(second, unused, 3);
}

/// The kernel writes where the record says.
TEST(Counters, NoEncoderSamplesBehindItsBuffer) {
    const auto device = newDevice();
    const auto samples = device->newCounterSampleBufferWithLength(32, "samples");
    TLQSampleBufferAttachment location;
    // Both indices are out of range, so the call fails and leaves the location without a buffer.
    // The second would become 0 if it were cut to 32 bits, so it has to be compared in full.
    EXPECT_FALSE(setCounterSampleLocation(location, samples.get(), 4, 1ull << 32));
    EXPECT_FALSE(location.sampleBuffer);
    // One good index is enough to succeed. The start at 4, one past the last sample, is recorded
    // as not sampled.
    EXPECT_TRUE(setCounterSampleLocation(location, samples.get(), 4, 3));
    EXPECT_EQ(location.startOfEncoderSampleIndex, TLQCounterDontSample);
    EXPECT_EQ(location.endOfEncoderSampleIndex, 3u);
}

}  // namespace
}  // namespace Zarn
