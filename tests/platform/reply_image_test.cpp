/*
 * Builds program and library images, then reads their bytes back at fixed offsets to see what lies
 * where. The readers at the top know the layout: a 32-byte header, a 72-byte segment command, 80
 * bytes for each section, then the symbol commands. A test goes from the image to its sections and
 * from there to the metadata tables in them. Sections are picked by index, so the tests depend on
 * their order.
 */
#include "platform/tellan/reply_image.h"

#include <gtest/gtest.h>

#include <cstring>

#include "driver/common/metadata_table.h"
#include "platform/tellan/described_image.h"

namespace {

using platform::Data;
using platform::ReplyImage;
using Zarn::MetadataTable;

template <class Number>
Number at(const Ref<Data>& image, std::size_t offset) {
    Number value{};
    EXPECT_LE(offset + sizeof value, image->size());
    std::memcpy(&value, image->bytes() + offset, sizeof value);
    return value;
}
// Section and segment names have 16 bytes and no terminator when they fill them. __GPU_ARCH_LD_MD
// has exactly 16 characters, so without the limit the text would run on into the section's
// address.
std::string textAt(const Ref<Data>& image, std::size_t offset, std::size_t limit = 16) {
    const auto* text = reinterpret_cast<const char*>(image->bytes()) + offset;
    return {text, strnlen(text, limit)};
}

struct Section {
    std::string name, segment;
    std::uint64_t address, size;
    std::uint32_t fileOffset;
};
// The count stands at 96, which is 64 bytes into the segment command, and the first section header
// at 104.
std::vector<Section> sectionsOf(const Ref<Data>& image) {
    std::vector<Section> sections;
    for (std::uint32_t i = 0; i < at<std::uint32_t>(image, 32 + 64); ++i) {
        const std::size_t header = 32 + 72 + 80 * i;
        sections.push_back({textAt(image, header), textAt(image, header + 16),
                            at<std::uint64_t>(image, header + 32),
                            at<std::uint64_t>(image, header + 40),
                            at<std::uint32_t>(image, header + 48)});
    }
    return sections;
}
// The file offset finds the bytes, not the address: in the fixed image __GPU_METADATA has address
// 128 but starts at byte 704.
MetadataTable root(const Ref<Data>& image, const Section& section) {
    return MetadataTable::root({image->bytes() + section.fileOffset, section.size});
}

TEST(ReplyImage, TheFixedImageHasItsBytesInPlace) {
    const auto image = platform::fixedReplyImage(7);
    ASSERT_EQ(image->size(), 1054u);

    struct Word {
        std::size_t offset;
        std::uint32_t value;
    };
    // The numbers hang together: 392 is 72 + 4 * 80, so the symbol command starts at 32 + 392 =
    // 424. The names start at 1040, one entry of 16 bytes after 1024, and their 14 bytes end the
    // image at 1054. The 7 at 644 is the argument of fixedReplyImage.
    constexpr Word words[] = {
        {0, 0xFEEDFACF},   {16, 3},                                         // header
        {32, 25},          {36, 392},  {96, 4},                             // sections
        {424, 2},          {428, 24},  {432, 1024}, {436, 1}, {440, 1040},  // symbols
        {444, 14},         {448, 11},  {452, 80},   {464, 0}, {468, 1},     // exported ones
        {640, 0x50524F47}, {644, 7},                                        // entry
        {1024, 1},         {1032, 64},
    };
    for (const auto& word : words) {
        EXPECT_EQ(at<std::uint32_t>(image, word.offset), word.value) << "at " << word.offset;
    }
    EXPECT_EQ(at<std::uint16_t>(image, 1028), 0x010F);
    EXPECT_EQ(textAt(image, 1041), "_corvic.main");

    // Sections follow each other without gaps, and each file offset is the address plus 576. The
    // last one ends at 984 + 40 = 1024, where the symbols begin.
    const Section expected[] = {{"__text", "__TEXT", 0, 128, 576},
                                {"__metadata", "__GPU_METADATA", 128, 160, 704},
                                {"__metadata", "__GPU_LD_MD", 288, 120, 864},
                                {"__metadata", "__GPU_ARCH_LD_MD", 408, 40, 984}};
    const auto sections = sectionsOf(image);
    ASSERT_EQ(sections.size(), std::size(expected));
    for (std::size_t i = 0; i < sections.size(); ++i) {
        EXPECT_EQ(sections[i].name, expected[i].name);
        EXPECT_EQ(sections[i].segment, expected[i].segment);
        EXPECT_EQ(sections[i].address, expected[i].address);
        EXPECT_EQ(sections[i].size, expected[i].size);
        EXPECT_EQ(sections[i].fileOffset, expected[i].fileOffset);
    }
    const auto program = root(image, sections[1]).table(0);
    EXPECT_EQ(program.u32(0), 4u);
    EXPECT_EQ(program.u32(9), 8u);
    EXPECT_EQ(program.vector<MetadataTable>(10).size(), 1u);
    EXPECT_EQ(root(image, sections[2]).table(0).u32(6), ReplyImage::entryOffset);
}

TEST(ReplyImage, ReadersFindWhatWasSet) {
    ReplyImage image;
    image.symbol("corvic.main", ReplyImage::entryOffset);
    image.symbol("hidden", 96, false);
    auto& table = image.metadata("__GPU_METADATA").table(0);
    // Field 0 gets a zero and field 6 an empty list, because both must differ from a field that
    // was never set. 1 << 40 would not survive in 32 bits.
    table.set(0, 0u).set(1, std::uint64_t{1} << 40).set(3, true).set(5, "text").list(6);
    table.append(7).set(2, 11u);
    table.append(7).set(2, 12u);
    image.symbolMetadata("corvic.main").table(0).set(0, 9u);
    const auto built = image.build();

    const auto sections = sectionsOf(built);
    const auto program = root(built, sections[1]).table(0);
    EXPECT_TRUE(program.has(0));  // a 0 that was set is there
    EXPECT_FALSE(program.has(2));
    EXPECT_EQ(program.u64(1), std::uint64_t{1} << 40);
    EXPECT_TRUE(program.flag(3));
    EXPECT_EQ(program.string(5), "text");
    EXPECT_TRUE(program.has(6));
    ASSERT_EQ(program.vector<MetadataTable>(7).size(), 2u);
    EXPECT_EQ(program.vector<MetadataTable>(7)[1].u32(2), 12u);

    // What a linker may use comes first; the metadata of a symbol lies where its own symbol says.
    const std::size_t symbolCommand = 32 + 72 + 80 * sections.size();
    const auto symbols = at<std::uint32_t>(built, symbolCommand + 8);
    const auto names = at<std::uint32_t>(built, symbolCommand + 16);
    ASSERT_EQ(at<std::uint32_t>(built, symbolCommand + 12), 3u);
    // The second symbol command starts 24 bytes after the first, and its word at 20 counts the
    // exported symbols. They lead the order below, so _hidden is counted and _corvic.main@md is
    // not.
    EXPECT_EQ(at<std::uint32_t>(built, symbolCommand + 24 + 20), 2u);
    const char* expected[] = {"_corvic.main", "_hidden", "_corvic.main@md"};
    for (std::size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(textAt(built, names + at<std::uint32_t>(built, symbols + 16 * i), 32),
                  expected[i]);
    }
    // A symbol entry has 16 bytes, with its value at 8. The value counts from address 0, where the
    // first section lies, so that section's file offset turns it into a place in the image. It
    // comes without a length, hence the rest of the image is handed over.
    const auto place = sections[0].fileOffset + at<std::uint64_t>(built, symbols + 16 * 2 + 8);
    const auto metadata = MetadataTable::root({built->bytes() + place, built->size() - place});
    EXPECT_EQ(metadata.table(0).u32(0), 9u);
}

TEST(ReplyImage, ADescribedFunctionTellsWhatItBinds) {
    platform::FunctionDescription description{.name = "blur", .buffers = {3, 7}, .textures = {0}};
    description.writtenTextures = {5};
    description.values = {{.kind = 32, .words = 2}, {.kind = 35}};
    description.maxThreads = 256;
    const auto function = platform::make<_TLQFunction>(description);
    const auto image = platform::describedProgramImage(*function);
    const auto sections = sectionsOf(image);
    const auto program = root(image, sections[1]).table(0);
    // An address takes two words, so two buffers make 4; the values add 2 and, for the one without
    // a count, 1.
    EXPECT_EQ(program.u32(1), 7u);  // two addresses and three words

    struct Binding {
        unsigned field;
        std::size_t index;
        std::uint32_t kind, value, place;
    };
    // Driver arguments count their places from their own start, so the second is at 2, behind the
    // two words of the first.
    constexpr Binding bindings[] = {
        {4, 0, 0, 3, 0},   {4, 1, 0, 7, 2},    // buffers
        {6, 0, 5, 0, 0},   {6, 1, 6, 5, 1},    // textures, read and written
        {10, 0, 32, 0, 0}, {10, 1, 35, 0, 2},  // driver arguments
    };
    for (const auto& binding : bindings) {
        const auto element = program.vector<MetadataTable>(binding.field)[binding.index];
        EXPECT_EQ(element.u8(0), binding.kind);
        EXPECT_EQ(element.u32(1), binding.value);
        EXPECT_EQ(element.u32(2), binding.place);
    }
    const auto loads = program.vector<MetadataTable>(2);
    ASSERT_EQ(loads.size(), 3u);  // no samplers, no load of them
    EXPECT_EQ(loads[1].u32(2), 3u);
    EXPECT_EQ(loads[1].u32(3), 4u);  // words follow the addresses

    const auto loading = root(image, sections[2]);
    EXPECT_EQ(loading.table(0).string(7), "blur");
    EXPECT_EQ(loading.table(0).string(38).size(), 64u);
    EXPECT_EQ(loading.table(3).u32(4), 256u);
}

TEST(ReplyImage, ALibraryNamesItsFunctionsAndHasNoArchitecture) {
    const auto library = TLQLibrary::describe(nullptr, {{.name = "first"}, {.name = "second"}});
    const auto image = platform::describedLibraryImage(library->functions());
    const auto sections = sectionsOf(image);
    ASSERT_EQ(sections.size(), 4u);
    for (const auto& section : sections) EXPECT_NE(section.segment, "__GPU_ARCH_LD_MD");
    EXPECT_EQ(sections[3].name, "__helpers");
    // The terminator is part of what is searched for, since _first would otherwise be found inside
    // _first@md.
    const std::string bytes(image->bytes(), image->bytes() + image->size());
    for (const char* name : {"_first", "_second", "_first@md", "_second@md"}) {
        EXPECT_NE(bytes.find(std::string(name) + '\0'), bytes.npos) << name;
    }
}

}  // namespace
