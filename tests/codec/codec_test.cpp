/*
 * Holds the driver's codec to fixed tables of pixels, headers and payload bytes, and then to
 * seeded trials. Each table entry gives its pixels as a formula, which the model's store() turns
 * into words, so a table test relies on the model's layout of a word as well. Streams in kKnown
 * are checked in both directions, those in kForeign by decoding alone. The trials belong to Trial,
 * whose attempts return an empty string when nothing is wrong. They walk allCombinations(), so a
 * codec missing from that list is not tried.
 */
#include <gtest/gtest.h>

#include "tests/codec/trial.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

using enum PixelFormat;
using reference::Sample;

/// One with single samples that compresses.
Combination combinationOf(PixelFormat format, unsigned footprint = 0) {
    // The first match wins. Setting 0 stands before setting 1 in the list and lower orders before
    // higher ones, so a test gets the lowest setting and order that exist for the format and
    // footprint.
    for (const Combination& each : allCombinations()) {
        if (each.format == format && each.samples == 1 && each.footprint == footprint) return each;
    }
    ADD_FAILURE() << "no codec for format " << int(format);
    return {};
}

using At = std::int64_t;

// One stream beside the pixels it stands for. In the second entry of kKnown, R8 pixels of 10 + 3 *
// x have header 0xC3, whose low bits hold the length less one: 3 + 1 = 4 payload bytes.
struct Subblock {
    PixelFormat format;
    // Channels that the formula leaves out are 0, so a P1010102 entry that returns a single 100
    // has 0 in its other three channels.
    Sample (*sample)(At x, At y);
    std::uint8_t header;
    Bytes payload;
    // The part of the subblock that exists, counted from its first pixel. The encoder is told this
    // size, and pixels outside it are not compared.
    std::uint8_t width = 8, height = 4;
    unsigned footprint = 0;

    /// Its pixels, with the others 0.
    Bytes pixels() const {
        // The footprint can be left out here because store() depends on the format alone.
        const Combination combination = combinationOf(format);
        const std::size_t size = combination.traits().bytes;
        Bytes bytes(32 * size);
        for (unsigned y = 0; y < height; ++y) {
            for (unsigned x = 0; x < width; ++x) {
                combination.reference().store(sample(x, y), &bytes[(8 * y + x) * size]);
            }
        }
        return bytes;
    }
};

// clang-format off
const Subblock kKnown[]{
    {R8, [](At, At) -> Sample { return {0x42}; }, 0x60, {0x42}},
    {R8, [](At x, At) -> Sample { return {10 + 3 * x}; }, 0xC3, {0xA0, 0x50, 0x35, 0x00}},
    {R8, [](At x, At y) -> Sample { return {3 * x + 2 * y}; }, 0xC3, {0x00, 0x50, 0x35, 0x02}},
    {R8, [](At x, At) -> Sample { return {5 + 4 * x}; }, 0x0D,
     {0x55, 0x40, 0x90, 0x24, 0x49, 0x92, 0x24, 0x49, 0x92, 0x24, 0x49, 0x92, 0x24, 0x09}, 2, 1, 3},
    {R10in16, [](At x, At y) -> Sample { return {x == 7 && y == 3 ? 99 : 100}; }, 0x03,
     {0x01, 0x19, 0x15, 0x80}},
    {R10in16, [](At x, At) -> Sample { return {100 + 2 * x}; }, 0x4C,
     {0x89, 0x1A, 0x05, 0xAA, 0xA8, 0xAA, 0x80, 0x24, 0x49, 0x92, 0x04, 0x49, 0x12}},
    {R12in16, [](At x, At y) -> Sample { return {x == 7 && y == 3 ? 101 : 100}; }, 0x04,
     {0x03, 0x19, 0x54, 0xFC, 0x03}},
    {R16, [](At x, At y) -> Sample { return {100 + 3 * x + 2 * y}; }, 0x85,
     {0x01, 0x19, 0x40, 0xD5, 0x80, 0x00}},
    {R16, [](At x, At y) -> Sample { return {x == 1 && y == 0}; }, 0x06,
     {0x03, 0x00, 0x00, 0x41, 0xFF, 0xFF, 0x3F}, 3, 4},
    {RG8, [](At x, At) -> Sample { return {27 + x, 10 + x}; }, 0xCA,
     {0x2C, 0x48, 0x44, 0x43, 0xC1, 0xFB, 0xA3, 0xAA, 0xAA, 0xA8, 0x0A}},
    {RG10in16, [](At x, At y) -> Sample { return {x == 7 && y == 3 ? 101 : 100, 0}; }, 0x06,
     {0x6C, 0x00, 0x90, 0x01, 0x40, 0xC5, 0x3F}},
    {RG12in16, [](At x, At y) -> Sample { return {x == 0 && y == 0 ? 0 : 4095, 0}; }, 0x07,
     {0x6D, 0x00, 0xFC, 0x3F, 0x00, 0x50, 0xFD, 0x01}},
    {P565, [](At x, At) -> Sample { return {(20 + x) / 2 + 3, 20 + x, 9}; }, 0x0B,
     {0xB3, 0x0C, 0x04, 0xE3, 0x4A, 0x05, 0xEF, 0x8F, 0xAA, 0xAA, 0xA2, 0x2A}},
    {P4444, [](At x, At) -> Sample { return {8 + x, 7, 3 + x, 2}; }, 0x0C,
     {0x73, 0x94, 0x01, 0x04, 0x75, 0x26, 0x05, 0xEF, 0x8F, 0xAA, 0xAA, 0xA2, 0x2A}},
    {P5551, [](At x, At) -> Sample { return {5 + x, 4 + x, 3, x == 7}; }, 0x0F,
     {0xB3, 0x0C, 0x82, 0x00, 0xE1, 0x0C, 0x05, 0x05, 0xEF, 0x8F, 0x24, 0x49, 0xD3, 0x04, 0x49, 0x53}},
    {P1555, [](At x, At) -> Sample { return {x == 7, 5 + x, 4 + x, 3}; }, 0x0F,
     {0x64, 0x96, 0x01, 0x04, 0xC2, 0x19, 0x05, 0x05, 0xEF, 0x0F, 0x49, 0xD2, 0x34, 0x09, 0xD2, 0x34}},
    {RG16, [](At x, At) -> Sample { return {1005 + x, 1000 + x}; }, 0x0D,
     {0xB3, 0x40, 0x14, 0x00, 0xAC, 0x0F, 0x14, 0xBC, 0x3F, 0xAA, 0xAA, 0x8A, 0xAA, 0x00}},
    {F11F11F10, [](At x, At) -> Sample { return {607 + x, 600 + x, (600 + x) / 2 + 2}; }, 0x0E,
     {0xB3, 0x4C, 0x08, 0x00, 0x07, 0xD8, 0x92, 0x00, 0x05, 0xEF, 0x8F, 0xAA, 0xAA, 0xA2, 0x2A}},
    {P1010102, [](At x, At y) -> Sample { return {x == 7 && y == 3 ? 101 : 100}; }, 0x0A,
     {0x6C, 0x8C, 0x01, 0x00, 0x64, 0x00, 0x00, 0x00, 0x15, 0xFF, 0x00}},
    {E9995, [](At x, At) -> Sample { return {10 + x, 100, 200, 15}; }, 0x0F,
     {0x65, 0x8C, 0x11, 0x00, 0xD0, 0x80, 0x0C, 0xB2, 0x57, 0xF0, 0xFE, 0xA8, 0xAA, 0x2A, 0xAA, 0x02}},
    {RGBA8, [](At x, At) -> Sample { return {55 + x, 50 + x, 47 + x, 255}; }, 0x0E,
     {0xB3, 0xCC, 0x81, 0x00, 0x05, 0x35, 0xFD, 0xFF, 0x05, 0xEF, 0x8F, 0xAA, 0xAA, 0xA2, 0x2A}},
    {R32, [](At x, At y) -> Sample { return {x + 8 * y}; }, 0x0B,
     {0x06, 0x00, 0x00, 0x00, 0x00, 0x44, 0x44, 0x04, 0x00, 0x20, 0x00, 0x00}},
    {RG32, [](At x, At) -> Sample { return {70005 + x, 70000 + x}; }, 0x12,
     {0xB3, 0x80, 0x50, 0x00, 0x00, 0x00, 0x30, 0x17, 0x11, 0x00, 0x10, 0x01, 0xF0, 0xFE, 0xA8, 0xAA,
      0x2A, 0xAA, 0x02}},
    {RGBA16, [](At x, At y) -> Sample { return {x == 1 && y == 0}; }, 0x0E,
     {0x6C, 0x8C, 0x01, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x40, 0xD5, 0x0F}},
    {RGBA10in16, [](At x, At y) -> Sample { return {x == 7 && y == 3}; }, 0x0B,
     {0x6C, 0x8C, 0x01, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x50, 0xF1, 0x0F}},
    {RGBA32, [](At x, At) -> Sample { return {70005 + x, 70000 + x, 1, 2}; }, 0x10,
     {0x13, 0x8D, 0x01, 0x04, 0x00, 0x05, 0x00, 0x00, 0x00, 0x70, 0x11, 0x01, 0x00, 0x01, 0x00, 0x00,
      0x00, 0x02, 0x00, 0x00, 0x00, 0x2C, 0xEB, 0xFB, 0x2C, 0xEB, 0xFB, 0x08, 0xA2, 0x69, 0x08, 0xA2,
      0x69, 0x00}},
};

// Streams that the encoder does not write, or that nobody should.
const Subblock kForeign[]{
    {P1010102, [](At x, At y) -> Sample { return {100 + 3 * x - 2 * y}; }, 0x0D,
     {0x62, 0x8C, 0x01, 0x00, 0x64, 0x00, 0x00, 0x00, 0xC3, 0x03, 0x00, 0x00, 0x00, 0x00}},
    {R10in16, [](At x, At y) -> Sample { return {x == 0 && y == 0 ? 99 : 100}; }, 0x45,
     {0x00, 0x19, 0x40, 0x00, 0x00, 0x00}},
    {R10in16, [](At x, At y) -> Sample { return {x == 3 && y == 1 ? 99 : 100}; }, 0x05,
     {0x00, 0x19, 0x40, 0x00, 0x00, 0x00}},
    {E9995, [](At, At) -> Sample { return {107, 100, 5, 2}; }, 0x08,
     {0x73, 0x8C, 0x01, 0x00, 0x70, 0x80, 0x4C, 0x01, 0x01}},
};
// clang-format on

std::string nameOf(const Subblock& subblock) {
    return "format " + std::to_string(int(subblock.format)) + ", header " +
           std::to_string(subblock.header);
}

// Decodes the payload of the table and not one that the encoder has just written, so an error in
// one direction cannot hide an error in the other. The size returned must be the whole payload,
// since that is how a decoder finds the next subblock.
Bytes decoded(const Subblock& subblock) {
    const Codec& codec = *combinationOf(subblock.format, subblock.footprint).codec();
    const Block payload(subblock.payload), pixels(32 * codec.bytesPerSample);
    EXPECT_EQ(codec.decompressSubblock(pixels, 8 * codec.bytesPerSample, payload, subblock.header),
              subblock.payload.size());
    return pixels;
}

TEST(Codec, KnownSubblocks) {
    for (const Subblock& known : kKnown) {
        SCOPED_TRACE(nameOf(known));
        const Codec& codec = *combinationOf(known.format, known.footprint).codec();
        const std::size_t stride = 8 * codec.bytesPerSample;
        const Bytes pixels = known.pixels();
        // Sized by the codec's budget and not by the expected payload, so that a stream that comes
        // out too long shows up as a difference in the comparison below.
        const Block payload(codec.budget);
        std::uint8_t header = 0;
        const std::size_t taken = codec.compressSubblock(payload, header, Block(pixels), stride,
                                                         known.width, known.height);
        EXPECT_EQ(header, known.header);
        EXPECT_EQ(Bytes(+payload, payload + taken), known.payload);

        const Bytes back = decoded(known);
        // Decoding yields 32 pixels whatever size was encoded, and those outside the size carry no
        // meaning. For the R16 entry of 3 by 4, this compares the first 6 bytes of each 16-byte
        // row.
        for (unsigned y = 0; y < known.height; ++y) {
            const auto row = pixels.begin() + y * stride;
            EXPECT_TRUE(std::equal(row, row + known.width * codec.bytesPerSample,
                                   back.begin() + y * stride));
        }
    }
}

// There is no encoding here, because the encoder would choose other bytes for these pixels. The
// entries keep the full size of 8 by 4, so all 32 pixels have to match.
TEST(Codec, ForeignSubblocks) {
    for (const Subblock& foreign : kForeign) {
        SCOPED_TRACE(nameOf(foreign));
        EXPECT_EQ(decoded(foreign), foreign.pixels());
    }
}

// The trials loop over this list and would still pass if it shrank. The number has to change
// together with the set of codecs that codecFor() offers.
TEST(Codec, EveryCombinationThatTexturesUse) { EXPECT_EQ(allCombinations().size(), 205u); }

/// One format at a time.
class CodecAgainstModel : public testing::TestWithParam<unsigned> {
protected:
    // Builds a new Trial for each seed, so the combination and seed in the message are enough to
    // repeat a failure. ASSERT_EQ returns from this function, so the first failure ends the rounds
    // for the format.
    void tryAll(std::string (Trial::*attempt)(), unsigned rounds) {
        for (const Combination& each : allCombinations()) {
            if (unsigned(each.format) != GetParam()) continue;
            for (unsigned seed = 0; seed < rounds; ++seed) {
                ASSERT_EQ((Trial(each, seed).*attempt)(), "") << each << ", seed " << seed;
            }
        }
    }
};

// The parameter is an index into kFormats with the end excluded, which tryAll() compares with the
// number of the format. A format without combinations would pass with nothing tried.
INSTANTIATE_TEST_SUITE_P(Formats, CodecAgainstModel, testing::Range(0u, unsigned(kFormats.size())));

TEST_P(CodecAgainstModel, Pictures) { tryAll(&Trial::storePictures, 12); }
TEST_P(CodecAgainstModel, ForeignStreams) { tryAll(&Trial::readForeignStreams, 12); }
TEST_P(CodecAgainstModel, DamagedMacroblocks) { tryAll(&Trial::readDamaged, 12); }

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
