/*
 * Checks the pure conversions behind samplers, with no device involved. A descriptor, taken from
 * the application or from a FlatBuffers table of a compiled program, becomes a SamplerDescriptor,
 * which samplerStateFields packs into one 64-bit word and borderColorWords turns into four border
 * words. The expected values are exact bits, so a change to the layout shows up here first. The
 * last test covers the conversion from float to half, including its ties and limits.
 */
#include <flatbuffers/flatbuffers.h>
#include <gtest/gtest.h>

#include <bit>
#include <limits>

#include "driver/common/half.h"
#include "driver/resources/sampler.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {
namespace {

using Edit = void (*)(TLQSamplerDescriptor&);

// Each edit starts from a fresh descriptor, so a case names only what differs from the defaults.
SamplerDescriptor described(Edit edit) {
    const auto descriptor = platform::make<TLQSamplerDescriptor>();
    edit(*descriptor);
    return SamplerDescriptor(*descriptor);
}

TEST(SamplerWords, HoldWhatTheDescriptorSays) {
    struct Case {
        const char* what;
        std::uint64_t word;
        Edit edit;
    };
    // Has to be constexpr: the lambdas use it without a capture, and a lambda with a capture would
    // not convert to the function pointer Edit.
    constexpr float infinity = std::numeric_limits<float>::infinity();
    // Levels that are no numbers leave the low twenty bits, which hold both limits, at 0.
    for (const auto& [what, word, edit] : {
             Case{"defaults", 0x780000e0000, [](auto&) {}},
             Case{"levels in the wrong order", 0x78000010040,
                  [](auto& d) {
                      // The limits come out equal: 0x10040 is 0x40 at bit 0 and 0x40 again at bit
                      // 10.
                      d.lodMinClamp = 2;
                      d.lodMaxClamp = 1;
                  }},
             Case{"a level below 0, and no limit", 0x780000e0000,
                  [](auto& d) {
                      // Gives the same word as the defaults: a negative level becomes 0, and
                      // infinity ends at the same upper limit, 0xe0000.
                      d.lodMinClamp = -1;
                      d.lodMaxClamp = infinity;
                  }},
             Case{"levels that are no numbers", 0x78000000000,
                  [](auto& d) { d.lodMinClamp = d.lodMaxClamp = std::nanf(""); }},
             Case{"anisotropic, linear, always passing", 0x70012ce0000,
                  [](auto& d) {
                      // Beyond the defaults this sets bits 22, 23, 25 and 28, for the anisotropy,
                      // the two filters and the mipmap filter. The compare function clears bit 39.
                      d.maxAnisotropy = 16;
                      d.minFilter = d.magFilter = TLQSamplerFilterLinear;
                      d.mipFilter = TLQSamplerMipFilterLinear;
                      d.compareFunction = TLQCompareFunctionAlways;
                  }},
             Case{"pixel coordinates neither repeat nor have mipmaps", 0x7d8000e0000,
                  [](auto& d) {
                      // Bit 38 marks pixel coordinates. Bits 22 and 28 of the case above are
                      // missing, so anisotropy and mipmaps are dropped. The two repeating modes
                      // fall back to the default, while clamping to the border is kept, as 3 at
                      // bit 35.
                      d.normalizedCoordinates = false;
                      d.maxAnisotropy = 16;
                      d.mipFilter = TLQSamplerMipFilterLinear;
                      d.sAddressMode = TLQSamplerAddressModeRepeat;
                      d.tAddressMode = TLQSamplerAddressModeMirrorRepeat;
                      d.rAddressMode = TLQSamplerAddressModeClampToBorder;
                  }},
             Case{"the third filter counts for both", 0x3000780050e0000,
                  [](auto& d) {
                      // Only the minifying filter is set, yet 0x5000000 holds a 2 at bit 23 and
                      // another at bit 25.
                      d.minFilter = 2;
                      d.borderColor = TLQSamplerBorderColorOpaqueWhite;
                      d.forceSeamsOnCubemapFiltering = true;
                  }},
         }) {
        EXPECT_EQ(samplerStateFields(described(edit)).raw(), word) << what;
    }
}

// A plain float comparison finds a NaN neither less nor greater than anything, so an ordered
// lookup would take this descriptor for equal to others. Exactly one of the two directions must
// hold, and neither against itself.
TEST(SamplerWords, DescriptorsThatAreNoNumbersHaveAPlaceInTheOrder) {
    const auto plain = described([](auto&) {});
    const auto odd = described([](auto& d) { d.lodBias = std::nanf(""); });
    EXPECT_FALSE(odd < odd);
    EXPECT_NE(odd < plain, plain < odd);
}

TEST(SamplerWords, CustomBorderColorsAreStoredAsTheirFormatStoresThem) {
    using Colour = std::array<std::uint32_t, 4>;
    struct Case {
        std::uint64_t pixelFormat;
        // Both are raw 32-bit patterns: floats for most formats, integers for 73.
        Colour given, stored;
    };
    const auto bits = [](float a, float b, float c, float d) {
        return Colour{std::bit_cast<std::uint32_t>(a), std::bit_cast<std::uint32_t>(b),
                      std::bit_cast<std::uint32_t>(c), std::bit_cast<std::uint32_t>(d)};
    };
    // One value above the range, one below, one between two steps and one at the top. With eight
    // bits 0.5 * 255 = 127.5 is stored as 127.
    const auto colour = bits(1.5f, -0.25f, 0.5f, 1);
    // In the signed format -0.25 * 127 = -31.75 is cut towards zero to -31, which is 0xE1 in a
    // byte. Integers keep their low bits only, so 0x1FF becomes 0xFF. Float formats are not
    // clamped: 1.5 stays, as 0x3E00 in half precision. The last two formats give zeros.
    for (const auto& [pixelFormat, given, stored] : {
             Case{70, colour, {255, 0, 127, 255}},    // clamped and cut off
             Case{80, colour, {127, 0, 255, 255}},    // blue first
             Case{71, colour, {4095, 0, 2047, 255}},  // gamma-encoded: finer, but for alpha
             Case{72, colour, {127, 0xE1, 63, 127}},  // signed
             Case{1, colour, {255, 0, 0, 0}},         // alpha alone
             Case{40, colour, {15, 0, 31, 0}},
             Case{73, {0x1FF, 2, 3, 4}, {0xFF, 2, 3, 4}},
             Case{115, colour, {0x3E00, 0xB400, 0x3800, 0x3C00}},
             Case{125, colour, colour},
             Case{140, colour, {16320, 0, 8160, 16320}},  // six bits of precision more
             Case{552, colour, {}},
             Case{100000, colour, {}},
         }) {
        SamplerDescriptor descriptor;
        descriptor.modes.set<SamplerModeWord::BorderColor>(TLQSamplerBorderColorCustom);
        descriptor.borderPixelFormat = pixelFormat;
        descriptor.customBorderColor = given;
        EXPECT_EQ(borderColorWords(descriptor), stored) << pixelFormat;
    }
}

TEST(SamplerWords, ConstantsOfAProgramAreReadFieldByField) {
    // A vtable starts with two 16-bit sizes, followed by one 16-bit entry per field, so field 3 is
    // found at 10.
    const auto slot = [](unsigned field) { return flatbuffers::voffset_t(4 + 2 * field); };
    flatbuffers::FlatBufferBuilder builder;
    const auto start = builder.StartTable();
    // The builder leaves out a value that equals the default passed to it, here 0, so every value
    // in the list is nonzero. Fields 4, 12 and 14 stay absent.
    for (const auto& [field, value] : std::initializer_list<std::pair<unsigned, std::uint8_t>>{
             {0, 2}, {1, 3}, {2, 4}, {3, 1}, {5, 2}, {6, 1}, {7, 8}, {8, 16}, {11, 2}, {15, 1}}) {
        builder.AddElement<std::uint8_t>(slot(field), value, 0);
    }
    builder.AddElement<float>(slot(9), 1, 0);
    builder.AddElement<float>(slot(10), 4, 0);
    builder.AddElement<float>(slot(13), 0.5f, 0);
    // The buffer may only be asked for after Finish.
    builder.Finish(flatbuffers::Offset<void>(builder.EndTable(start)));

    const SamplerDescriptor descriptor(
        MetadataTable::root({builder.GetBufferPointer(), builder.GetSize()}));
    using Modes = SamplerModeWord;
    EXPECT_EQ(descriptor.filters.raw(), 8 | 1 << 5 | 1 << 6 | 1 << 8);
    EXPECT_EQ(descriptor.modes, Modes{}
                                    .set<Modes::AddressS>(2)
                                    .set<Modes::AddressT>(3)
                                    .set<Modes::AddressR>(4)
                                    .set<Modes::MagFilter>(1)
                                    .set<Modes::NormalizedCoordinates>()
                                    .set<Modes::MaxAnisotropy>(16)
                                    .set<Modes::BorderColor>(2)
                                    .set<Modes::ReductionMode>(1));
    EXPECT_EQ(descriptor.lodMinClamp, 1);
    EXPECT_EQ(descriptor.lodMaxClamp, 4);
    EXPECT_EQ(descriptor.lodBias, 0.5f);
    // An empty table still yields a word: both levels are 0, and bit 38 is set as for pixel
    // coordinates.
    EXPECT_EQ(samplerStateFields(SamplerDescriptor(MetadataTable())).raw(), 0x34000000000u);
}

TEST(Half, RoundsToTheNearestAndThenToEven) {
    // 0x1.002p0 lies halfway between 0x3C00 and 0x3C01 and goes to the even one; the slightest bit
    // more goes up. 65520 is halfway between the largest half, 65504, and 65536, so it becomes
    // infinity. Below the normal range the steps are 2^-24: 0x1.ffcp-15 is 1023.5 of them and
    // rounds to 1024, where the carry turns it into the smallest normal number, 0x400.
    for (const auto& [value, bits] :
         std::initializer_list<std::pair<float, std::uint16_t>>{{1, 0x3C00},
                                                                {-2, 0xC000},
                                                                {0x1.002p0f, 0x3C00},
                                                                {0x1.006p0f, 0x3C02},
                                                                {0x1.002002p0f, 0x3C01},
                                                                {65519.996f, 0x7BFF},
                                                                {65520, 0x7C00},
                                                                {0x1p-24f, 1},
                                                                {0x1p-25f, 0},
                                                                {0x1.8p-24f, 2},
                                                                {0x1.ff8p-15f, 0x3FF},
                                                                {0x1.ffcp-15f, 0x400},
                                                                {-0.0f, 0x8000},
                                                                {-std::nanf(""), 0xFE00}}) {
        EXPECT_EQ(halfBits(value), bits) << value;
    }
}

}  // namespace
}  // namespace Zarn
