#include <gtest/gtest.h>

#include <memory>
#include <random>

#include "driver/codec/coders.h"
#include "tests/codec/combinations.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

using enum PixelFormat;
using reference::ReferenceCodec;
using reference::Sample;
using Bytes = std::vector<std::uint8_t>;

/// Memory of its own, so that the address sanitizer sees the bytes before and behind it.
class Block {
public:
    explicit Block(std::size_t size, std::uint8_t filling = 0xA5) : Block(Bytes(size, filling)) {}
    explicit Block(const Bytes& bytes) : Block(bytes.data(), bytes.size()) {}
    Block(const std::uint8_t* bytes, std::size_t size)
        : _size(size), _bytes(std::make_unique<std::uint8_t[]>(size)) {
        std::copy_n(bytes, size, _bytes.get());
    }
    operator std::uint8_t*() const { return _bytes.get(); }
    operator Bytes() const { return {_bytes.get(), _bytes.get() + _size}; }
    bool operator==(const Block& other) const { return Bytes(*this) == Bytes(other); }

private:
    std::size_t _size;
    std::unique_ptr<std::uint8_t[]> _bytes;
};

/// One with single samples that compresses.
Combination combinationOf(PixelFormat format, unsigned footprint = 0) {
    for (const Combination& each : allCombinations()) {
        if (each.format == format && each.samples == 1 && each.footprint == footprint) return each;
    }
    ADD_FAILURE() << "no codec for format " << int(format);
    return {};
}

using At = std::int64_t;

struct Subblock {
    PixelFormat format;
    Sample (*sample)(At x, At y);
    std::uint8_t header;
    Bytes payload;
    std::uint8_t width = 8, height = 4;
    unsigned footprint = 0;

    /// Its pixels, with the others 0.
    Bytes pixels() const {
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
        const Block payload(codec.budget);
        std::uint8_t header = 0;
        const std::size_t taken = codec.compressSubblock(payload, header, Block(pixels), stride,
                                                         known.width, known.height);
        EXPECT_EQ(header, known.header);
        EXPECT_EQ(Bytes(+payload, payload + taken), known.payload);

        const Bytes back = decoded(known);
        for (unsigned y = 0; y < known.height; ++y) {
            const auto row = pixels.begin() + y * stride;
            EXPECT_TRUE(std::equal(row, row + known.width * codec.bytesPerSample,
                                   back.begin() + y * stride));
        }
    }
}

TEST(Codec, ForeignSubblocks) {
    for (const Subblock& foreign : kForeign) {
        SCOPED_TRACE(nameOf(foreign));
        EXPECT_EQ(decoded(foreign), foreign.pixels());
    }
}

TEST(Codec, EveryCombinationThatTexturesUse) { EXPECT_EQ(allCombinations().size(), 205u); }

/// Pictures and streams for one format at a time, and both codecs to try them on.
class CodecAgainstReference : public testing::TestWithParam<unsigned> {
protected:
    template <class Body>
    void forEachCombination(Body body) {
        for (const Combination& each : allCombinations()) {
            if (unsigned(each.format) != GetParam()) continue;
            SCOPED_TRACE(each);
            body(each, *each.codec(), each.reference());
            if (HasFailure()) return;
        }
    }

    std::uint64_t upTo(std::uint64_t most) {
        return std::uniform_int_distribution<std::uint64_t>(0, most)(_random);
    }
    void fill(std::uint8_t* bytes, std::size_t size) {
        std::generate_n(bytes, size, [&] { return std::uint8_t(_random()); });
    }

    /// A macroblock of slopes with more or less grain, in which channels may follow each other.
    Bytes picture(const Combination& combination) {
        const ReferenceCodec reference = combination.reference();
        const FormatTraits& traits = combination.traits();
        const std::size_t sampleBytes = traits.bytes, row = reference.rowBytes();
        Bytes bytes(row * reference.macroblock().y);
        const std::uint64_t change = upTo(8);
        std::int64_t slopeX = 0, slopeY = 0, grain = 0, follows = 0;
        for (std::size_t at = 0; at < bytes.size(); at += sampleBytes) {
            // The picture changes its character at some places.
            if (at == 0 || (change == 0 && upTo(31) == 0)) {
                slopeX = std::int64_t(upTo(8)) - 4;
                slopeY = std::int64_t(upTo(8)) - 4;
                grain = upTo(1) ? (std::int64_t(1) << upTo(traits.channel[0].bits)) - 1 : 0;
                follows = std::int64_t(upTo(15));
            }
            const std::int64_t x = at % row / sampleBytes, y = at / row;
            const std::int64_t common = 90 + slopeX * x + slopeY * y + std::int64_t(upTo(grain));
            Sample sample{};
            for (unsigned c = 0; c < traits.channels; ++c) {
                sample[c] =
                    follows >> c & 1 ? common + 7 * c : 40 * c + std::int64_t(upTo(grain / 4));
            }
            reference.store(sample, &bytes[at]);
        }
        return bytes;
    }

    struct Macroblock {
        Block headers, payload;
    };
    /// Streams with any mix of modes, most of which the encoder never writes.
    Macroblock foreignMacroblock(const ReferenceCodec& reference) {
        Macroblock all{Block(reference.subblocks()),
                       Block(reference.subblocks() * reference.budget())};
        std::size_t taken = 0;
        for (unsigned k = 0; k < reference.subblocks(); ++k) {
            std::uint8_t header = 0;
            Bytes stream(600);
            while (header == 0) {
                fill(stream.data(), stream.size());
                header = reference.soundHeader(stream.data(), stream.size(), upTo(7));
            }
            all.headers[k] = header;
            std::copy_n(stream.begin(), reference.payloadBytes(header), all.payload + taken);
            taken += reference.payloadBytes(header);
        }
        return all;
    }

private:
    std::mt19937 _random{GetParam()};
};

INSTANTIATE_TEST_SUITE_P(Formats, CodecAgainstReference,
                         testing::Range(0u, unsigned(kFormats.size())));

TEST_P(CodecAgainstReference, Macroblocks) {
    forEachCombination([&](const Combination& combination, const Codec& codec,
                           const ReferenceCodec& reference) {
        const auto [fullWidth, fullHeight] = reference.macroblock();
        const std::size_t area = reference.subblocks() * reference.budget();
        for (unsigned round = 0; round < 20 && !HasFailure(); ++round) {
            const Bytes clean = picture(combination);
            Bytes pixels = clean;
            // What stands in a container beside its channel is lost.
            for (std::size_t i = 0; combination.traits().wordCode() && i < pixels.size(); i += 2) {
                pixels[i] |= upTo((1u << combination.traits().channel[0].lo) - 1);
            }
            const unsigned width = round % 3 ? fullWidth : 1 + upTo(fullWidth - 1);
            const unsigned height = round % 3 ? fullHeight : 1 + upTo(fullHeight - 1);
            SCOPED_TRACE(testing::Message() << width << " x " << height << " pixels");
            // The last row ends where the pixels do.
            const std::size_t row = reference.rowBytes();
            const Block source(pixels.data(), (height - 1) * row + width * row / fullWidth);

            const Block payload(area), headers(reference.subblocks());
            const Block expectedPayload(area), expectedHeaders(reference.subblocks());
            codec.compressMacroblock(source, row, payload, headers, width, height);
            reference.compressMacroblock(source, row, expectedPayload, expectedHeaders, width,
                                         height);
            ASSERT_EQ(Bytes(headers), Bytes(expectedHeaders));
            ASSERT_EQ(Bytes(payload), Bytes(expectedPayload));

            const Block back(clean.size()), expected(clean.size());
            codec.decompressMacroblock(back, row, payload, headers);
            reference.decompressMacroblock(expected, payload, headers);
            ASSERT_EQ(Bytes(back), Bytes(expected));
            const Bytes written = headers;
            if (std::ranges::any_of(written, [&](auto h) { return codec.isOverBudget(h); }))
                continue;
            for (unsigned y = 0; y < height; ++y) {
                ASSERT_TRUE(std::equal(+back + y * row, back + y * row + width * row / fullWidth,
                                       clean.begin() + y * row));
            }
        }
    });
}

TEST_P(CodecAgainstReference, ForeignStreams) {
    forEachCombination(
        [&](const Combination&, const Codec& codec, const ReferenceCodec& reference) {
            const std::size_t row = reference.rowBytes(), size = row * reference.macroblock().y;
            for (unsigned round = 0; round < 24; ++round) {
                const Macroblock foreign = foreignMacroblock(reference);
                const Block pixels(size), expected(size);
                codec.decompressMacroblock(pixels, row, foreign.payload, foreign.headers);
                reference.decompressMacroblock(expected, foreign.payload, foreign.headers);
                ASSERT_EQ(Bytes(pixels), Bytes(expected));

                const std::uint8_t header = foreign.headers[0];
                const Block first(foreign.payload, reference.payloadBytes(header));
                ASSERT_EQ(codec.decompressSubblock(pixels, row, first, header),
                          reference.decompressSubblock(expected, row, first, header));
                ASSERT_EQ(Bytes(pixels), Bytes(expected));
            }
        });
}

TEST_P(CodecAgainstReference, DamagedMacroblocks) {
    forEachCombination(
        [&](const Combination& combination, const Codec& codec, const ReferenceCodec& reference) {
            const std::size_t row = reference.rowBytes(), size = row * reference.macroblock().y;
            for (unsigned round = 0; round < 24; ++round) {
                const Block payload(reference.subblocks() * reference.budget());
                const Block headers(reference.subblocks());
                if (round % 2) {
                    fill(payload, reference.subblocks() * reference.budget());
                    fill(headers, reference.subblocks());
                } else {
                    codec.compressMacroblock(picture(combination).data(), row, payload, headers, 32,
                                             32);
                    headers[upTo(reference.subblocks() - 1)] ^= 1 << upTo(7);
                    payload[upTo(reference.budget())] ^= 1 << upTo(7);
                }
                const Block pixels(size), expected(size);
                codec.decompressMacroblock(pixels, row, payload, headers);
                reference.decompressMacroblock(expected, payload, headers);
                ASSERT_EQ(Bytes(pixels), Bytes(expected));
            }
        });
}

#ifdef __x86_64__
/// The tests above run on the best instruction set that the processor has.
TEST_P(CodecAgainstReference, PortableCoders) {
    if (!__builtin_cpu_supports("avx2") || !__builtin_cpu_supports("bmi2")) {
        GTEST_SKIP() << "they are the ones that were tested";
    }
    const SubblockCoder& portable = kPortableCoders[GetParam()];
    const SubblockCoder& avx2 = kAvx2Coders[GetParam()];
    forEachCombination([&](const Combination& combination, const Codec&,
                           const ReferenceCodec& reference) {
        const std::size_t row = reference.rowBytes(), size = row * reference.macroblock().y;
        const std::size_t area = reference.subblocks() * reference.budget();
        PairOffsets pairs;
        for (unsigned i = 0; i < pairs.size(); ++i) pairs[i] = reference.offsetOf(2 * i, row);

        const auto expectSame = [&](const Macroblock& from) {
            const Block pixels(size), expected(size);
            const auto decode = [&](const SubblockCoder& coder, std::uint8_t* to) {
                std::vector<SubblockToDecode> subblocks;
                for (unsigned k = 0; k < reference.subblocks(); ++k) {
                    subblocks.push_back({to + reference.offsetOfSubblock(k, row), from.headers[k]});
                }
                return coder.decode(subblocks.data(), reference.subblocks(), pairs,
                                    combination.footprint, from.payload, area, true);
            };
            ASSERT_EQ(decode(portable, pixels), decode(avx2, expected));
            ASSERT_EQ(Bytes(pixels), Bytes(expected));
        };
        for (unsigned round = 0; round < 12 && !HasFailure(); ++round) {
            const Bytes source = picture(combination);
            const std::uint32_t valid = round % 3 ? ~0u : std::uint32_t(upTo(~0u)) | 1;
            const auto encode = [&](const SubblockCoder& coder, const Macroblock& to) {
                std::vector<SubblockToEncode> subblocks;
                for (unsigned k = 0; k < reference.subblocks(); ++k) {
                    subblocks.push_back({source.data() + reference.offsetOfSubblock(k, row), valid,
                                         &to.headers[k]});
                }
                return combination.setting
                           ? coder.store(subblocks.data(), reference.subblocks(), pairs, to.payload)
                           : coder.encode(subblocks.data(), reference.subblocks(), pairs,
                                          combination.footprint, to.payload);
            };
            const Macroblock coded{Block(reference.subblocks()), Block(area)};
            const Macroblock expected{Block(reference.subblocks()), Block(area)};
            ASSERT_EQ(encode(portable, coded), encode(avx2, expected));
            ASSERT_EQ(Bytes(coded.headers), Bytes(expected.headers));
            ASSERT_EQ(Bytes(coded.payload), Bytes(expected.payload));
            expectSame(coded);
            expectSame(foreignMacroblock(reference));
        }
    });
}
#endif

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
