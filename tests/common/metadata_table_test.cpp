/*
 * Checks how MetadataTable reads FlatBuffers data by field number alone, without a schema.
 * sample() builds one buffer by hand, and both tests enter it through MetadataTable::root. The
 * first test compares values, defaults and absent fields on the whole buffer. The second cuts and
 * overwrites the bytes and lets readEverything walk whatever is left; it compares nothing, so only
 * a crash or the address sanitizer can make it fail.
 */
#include "driver/common/metadata_table.h"

#include <flatbuffers/flatbuffers.h>
#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace Zarn {
namespace {

// A FlatBuffers vtable opens with two 16-bit sizes, so field 0 has its entry at byte 4 and each
// later field two bytes further: field 3 gives 4 + 2 * 3 = 10.
constexpr unsigned slot(unsigned field) { return 4 + 2 * field; }

/// {0: 7, 2: "name", 3: [1, 2, 3], 5: [{1: 10}, {1: 11}], 6: {0: 99}, 7: {}}
std::vector<std::uint8_t> sample() {
    flatbuffers::FlatBufferBuilder builder;
    const auto name = builder.CreateString("name");
    const auto numbers = builder.CreateVector(std::vector<std::uint32_t>{1, 2, 3});
    // FlatBuffers allows no nesting while a table is open, so strings, vectors and inner tables
    // are all finished before the outer table starts.
    std::vector<flatbuffers::Offset<void>> tables;
    for (std::uint32_t value : {10u, 11u, 99u}) {
        const auto start = builder.StartTable();
        // The tables for 10 and 11 use field 1, the one for 99 uses field 0. The last argument is
        // the default, and a value equal to it would not be stored.
        builder.AddElement<std::uint32_t>(slot(value == 99 ? 0 : 1), value, 0);
        tables.push_back(builder.EndTable(start));
    }
    const flatbuffers::Offset<void> empty(builder.EndTable(builder.StartTable()));
    // Takes only the first two tables; the third becomes field 6 by itself.
    const auto list = builder.CreateVector(tables.data(), 2);
    const auto start = builder.StartTable();
    builder.AddElement<std::uint32_t>(slot(0), 7, 0);
    builder.AddOffset(slot(2), name);
    builder.AddOffset(slot(3), numbers);
    builder.AddOffset(slot(5), list);
    builder.AddOffset(slot(6), tables[2]);
    builder.AddOffset(slot(7), empty);
    builder.Finish(flatbuffers::Offset<void>(builder.EndTable(start)));
    return {builder.GetBufferPointer(), builder.GetBufferPointer() + builder.GetSize()};
}

/// Reads every field in every way; returns something that depends on all of it.
std::uint64_t readEverything(const MetadataTable& table, int depth = 0) {
    std::uint64_t sum = 0;
    for (unsigned field = 0; field < 10; ++field) {
        sum += table.u64(field) + table.string(field).size();
        for (auto number : table.vector<std::uint32_t>(field)) sum += number;
        // Stops at the third level, because each table can lead to 10 * (1 + 8) = 90 more.
        if (depth == 2) continue;
        sum += readEverything(table.table(field), depth + 1);
        unsigned budget = 8;  // damaged counts may still be large
        for (auto element : table.vector<MetadataTable>(field)) {
            if (budget-- == 0) break;
            sum += readEverything(element, depth + 1);
        }
    }
    return sum;
}

TEST(MetadataTable, AnswersWhatIsThereAndDefaultsForTheRest) {
    const auto bytes = sample();
    const auto table = MetadataTable::root(bytes);
    EXPECT_EQ(table.u32(0), 7u);
    EXPECT_EQ(table.string(2), "name");
    ASSERT_EQ(table.vector<std::uint32_t>(3).size(), 3u);
    EXPECT_EQ(table.vector<std::uint32_t>(3)[2], 3u);
    std::vector<std::uint32_t> values;
    for (auto element : table.vector<MetadataTable>(5)) values.push_back(element.u32(1));
    EXPECT_EQ(values, (std::vector<std::uint32_t>{10, 11}));
    EXPECT_EQ(table.table(6).u32(0), 99u);

    EXPECT_FALSE(table.has(1));
    EXPECT_EQ(table.get<std::uint32_t>(1, 5), 5u);
    // The entry for field 1000 would be at byte 2004, far past the end of this vtable.
    EXPECT_EQ(table.u32(1000), 0u);
    // A missing table is false, while field 7, which is there but has no fields, is true.
    EXPECT_FALSE(table.table(4));
    EXPECT_TRUE(table.table(7));
    EXPECT_TRUE(table.vector<std::uint32_t>(4).empty());
}

TEST(MetadataTable, DamagedSectionsAreNeverReadOutside) {
    const auto whole = sample();
    // The fixed seed repeats the same damage in each run.
    std::mt19937 random(1);
    for (std::size_t size = 0; size <= whole.size(); ++size) {
        for (int round = 0; round < 20; ++round) {
            std::vector<std::uint8_t> bytes(whole.begin(), whole.begin() + size);
            // Round 0 only cuts the buffer; round 19 also overwrites up to 19 bytes. The test of
            // size keeps the remainder from dividing by zero.
            for (int i = 0; size && i < round; ++i) bytes[random() % size] = std::uint8_t(random());
            bytes.shrink_to_fit();  // the address sanitizer watches its end
            readEverything(MetadataTable::root(bytes));
        }
    }
}

}  // namespace
}  // namespace Zarn
