/*
 * Checks how typed lookups read a dictionary of mixed values, that a value's hash follows its
 * content, and that a SHA-256 object takes its message in pieces. The tests share no state.
 */
#include "platform/runtime/value.h"

#include <gtest/gtest.h>

#include "platform/runtime/sha256.h"

namespace platform {
namespace {

TEST(Value, AnotherKindGivesTheFallback) {
    const Dictionary entries = {
        {"flag", true}, {"none", 0}, {"three", 3}, {"minus", -1}, {"text", "words"}};
    EXPECT_TRUE(get<bool>(entries, "flag"));
    // The fallback is true here, so false can only come from the 0 itself: integers convert to
    // bool, while a bool does not convert to int below.
    EXPECT_FALSE(get<bool>(entries, "none", true));
    EXPECT_TRUE(get<bool>(entries, "three"));
    EXPECT_FALSE(get<bool>(entries, "text"));
    EXPECT_EQ(get<std::uint32_t>(entries, "three"), 3u);
    EXPECT_EQ(get<std::uint32_t>(entries, "minus", 8), 8u);
    EXPECT_EQ(get<int>(entries, "flag", 8), 8);
    EXPECT_EQ(get<std::string>(entries, "text"), "words");
    EXPECT_EQ(get<std::string>(entries, "absent", "none"), "none");
}

TEST(Value, HashFollowsTheContentAlone) {
    const auto describe = [](std::vector<Value> list, const char* bytes) {
        return Value(Dictionary{{"list", std::move(list)}, {"data", Data::copy(bytes, 4)}});
    };
    const auto hash = valueHash(describe({1, "a", "b"}, "1234"));
    EXPECT_EQ(hash, valueHash(describe({1, "a", "b"}, "1234")));
    EXPECT_NE(hash, valueHash(describe({1, "a", "b"}, "1235")));
    // The characters join to the same run as before, so the hash has to take in where each string
    // ends.
    EXPECT_NE(hash, valueHash(describe({1, "ab", ""}, "1234")));
    EXPECT_NE(hash, valueHash(describe({1u, "a", "b"}, "1234")));
    EXPECT_EQ(hash, 0xD1B9'8124'652B'B37Du) << "stored keys contain it: it may never change";
}

TEST(Sha256, TakesItsInputInPieces) {
    Sha256 hash;
    // The second round shows that finish() leaves the object ready for a new message.
    for (int round = 0; round < 2; ++round) {
        hash.update("a", 1);
        hash.update("bc", 2);
        const auto digest = hash.finish();
        const std::uint8_t start[] = {0xBA, 0x78, 0x16, 0xBF, 0x8F, 0x01, 0xCF, 0xEA};
        EXPECT_TRUE(std::equal(std::begin(start), std::end(start), digest.begin()));
    }
}

}  // namespace
}  // namespace platform
