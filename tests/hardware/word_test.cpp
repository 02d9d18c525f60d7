/*
 * Checks how a type built on Word packs its listed fields into one integer, reads them back,
 * recognises a raw value and prints itself. Sample covers a constant, a scaled field and a flag in
 * 32 bits, Wide covers fields on both sides of bit 32.
 */
#include "driver/hardware/word.h"

#include <gtest/gtest.h>

namespace Zarn {
namespace {

struct Sample : Word<Sample> {
    struct Kind : Constant<29, 3, 5> {};
    struct Count : Field<1, 3> {};
    struct Address : Field<4, 24, 8> {};
    struct Last : Flag<28> {};
    using Fields = FieldList<Kind, Count, Address, Last>;
};

struct Wide : Word<Wide, std::uint64_t> {
    struct Low : Field<0, 1> {};
    struct High : Field<32, 32> {};
    using Fields = FieldList<Low, High>;
};

TEST(Word, FieldsLandOnTheirBitsAndLeaveTheOthersAlone) {
    // The constant gives 5 << 29 = 0xA0000000 and Last adds 1 << 28. Address drops its low 8 bits
    // and puts 0x123456 at bit 4.
    auto word = Sample{}.set<Sample::Address>(0x12345600).set<Sample::Last>();
    EXPECT_EQ(word.raw(), 0xB1234560u);
    EXPECT_EQ(word.get<Sample::Address>(), 0x12345600u);
    word.set<Sample::Count>(0xF);  // one bit more than the field has
    EXPECT_EQ(word.raw(), 0xB123456Eu);
    word.set<Sample::Address>(0);
    EXPECT_EQ(word.raw(), 0xB000000Eu);
    EXPECT_EQ(Wide{}.set<Wide::High>(0xFFFFFFFF).set<Wide::Low>().raw(), 0xFFFFFFFF00000001u);
}

TEST(Word, IsRecognisedByItsConstantBits) {
    EXPECT_TRUE(Sample::matches(0xA0000000u));
    EXPECT_TRUE(Sample::matches(0xBFFFFFFFu));
    EXPECT_FALSE(Sample::matches(0xC0000000u));
}

TEST(Word, PrintsTheFieldsThatAreSet) {
    // Fields that are zero are left out, and so is the constant.
    EXPECT_EQ(print(Sample{}.set<Sample::Count>(3).set<Sample::Last>()), "Sample{Count 3, Last 1}");
    EXPECT_EQ(print(Sample{}), "Sample{}");
}

}  // namespace
}  // namespace Zarn
