/*
 * Builds small compiler replies in memory and checks how they are read back: first intact ones,
 * then ones with helper metadata around the program's, then cut and corrupted ones. The intact
 * image from `sample` serves the first test and the last, and `bytesOf` shows it to the reader as
 * a plain range of bytes. The tests share no state, and the damage comes from a fixed seed, so a
 * failing round can be repeated.
 */
#include "driver/compiler/compiler_reply.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/tellan/reply_image.h"

namespace Zarn {
namespace {

using platform::ReplyImage;

Ref<platform::Data> sample() {
    ReplyImage image;
    image.code(std::vector<std::uint8_t>(200, 0x5A));
    image.symbol("corvic.main", ReplyImage::entryOffset);
    image.symbol("corvic.main.aux", 128);
    image.metadata("__GPU_METADATA").table(0).set(0, 9u);
    image.metadata("__GPU_METADATA", "__second").table(0).set(0, 10u);
    image.metadata("__GPU_LD_MD").table(0).set(7, "blur");
    return image.build();
}

// The result only views the data, so the image has to outlive it; the tests keep it in a local
// variable for that reason.
CorvicDeserializedReply::Bytes bytesOf(const Ref<platform::Data>& data) {
    return {static_cast<const std::uint8_t*>(data->bytes()), data->size()};
}

TEST(CompilerReply, FindsSectionsSymbolsAndMetadata) {
    const auto image = sample();
    CorvicDeserializedReply reply;
    ASSERT_TRUE(reply.deserialize(bytesOf(image)));
    EXPECT_EQ(reply.section(SectionGroup::text).bytes.size(), 200u);
    EXPECT_EQ(reply.section(SectionGroup::text).bytes[199], 0x5A);
    EXPECT_EQ(reply.symbol(SectionGroup::text, "corvic.main.aux"), 128u);
    EXPECT_EQ(reply.symbol(SectionGroup::text, "_corvic.main"), std::nullopt);
    EXPECT_EQ(reply.metadata(SectionGroup::metadata).table(0).u32(0), 9u);
    EXPECT_EQ(MetadataTable::root(reply.secondMetadata().bytes).table(0).u32(0), 10u);
    EXPECT_EQ(reply.metadata(SectionGroup::loadMetadata).table(0).string(7), "blur");
    EXPECT_FALSE(reply.section(SectionGroup::data));
    EXPECT_EQ(reply.groupOfSection(reply.section(SectionGroup::loadMetadata).number),
              SectionGroup::loadMetadata);
}

/// Whatever stands before or behind it.
TEST(CompilerReply, MetadataOfHelpersIsNotThatOfTheProgram) {
    for (const bool areHelpersFirst : {false, true}) {
        ReplyImage image;
        image.code(std::vector<std::uint8_t>(200));
        image.symbol("corvic.main", ReplyImage::entryOffset);
        const auto addHelpers = [&] {
            image.metadata("__GPU_METADATA", "__helpers").table(0).set(0, 16u);
        };
        if (areHelpersFirst) addHelpers();
        image.metadata("__GPU_METADATA").table(0).set(0, 77u);
        if (!areHelpersFirst) addHelpers();
        const auto built = image.build();
        CorvicDeserializedReply reply;
        ASSERT_TRUE(reply.deserialize(bytesOf(built)));
        EXPECT_EQ(reply.metadata(SectionGroup::metadata).table(0).u32(0), 77u);
        EXPECT_FALSE(reply.secondMetadata());
    }
}

TEST(CompilerReply, RefusesOrSurvivesDamage) {
    const auto image = sample();
    const auto whole = bytesOf(image);
    std::mt19937 random(1);
    CorvicDeserializedReply reply;
    // Steps grow with the size: each length up to 16 is tried, then 18, 20 and so on. The whole
    // image is left out, as it would be accepted.
    for (std::size_t size = 0; size < whole.size(); size += 1 + size / 16) {
        const std::vector<std::uint8_t> bytes(whole.begin(), whole.begin() + size);
        EXPECT_FALSE(reply.deserialize(bytes)) << size;
    }
    testing::internal::CaptureStderr();  // unknown sections are dumped there
    for (int round = 0; round < 3000; ++round) {
        std::vector<std::uint8_t> bytes(whole.begin(), whole.end());
        // The index is not checked, so the sample must stay at least 700 bytes long.
        for (int i = 0; i < 3; ++i) bytes[random() % 700] = std::uint8_t(random());
        // Refusing is a fine outcome. What is accepted must still bear being read in each group,
        // also in groups that the image lacks.
        if (!reply.deserialize(bytes)) continue;
        for (unsigned group = 0; group < unsigned(SectionGroup::count); ++group) {
            reply.metadata(SectionGroup(group)).table(0).u32(0);
            for (const auto& [name, value] : reply.symbols(SectionGroup(group))) {
                EXPECT_LE(name.size(), bytes.size());
            }
        }
    }
    testing::internal::GetCapturedStderr();
}

}  // namespace
}  // namespace Zarn
