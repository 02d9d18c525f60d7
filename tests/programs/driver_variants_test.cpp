/*
 * Compares the state that the driver's vertex programs and its dummy fragment program carry with
 * expected raw words, and checks that an unusable image gives no variant. The fixture turns a
 * description into an image and the image into a deserialized reply, and each test makes its
 * variants from that reply. Tests plant recognisable numbers in the image's tables and look for
 * them in tokens, register words, GPU memory and the load program, so a change in any of these
 * encodings shows up here.
 */
#include "driver/programs/driver_variants.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "platform/gpu/arena.h"
#include "tests/device/new_device.h"
#include "tests/programs/described_program.h"

namespace Zarn {
namespace {

using platform::FunctionDescription;
using platform::ReplyImage;

class DriverVariants : public testing::Test {
protected:
    // Returns a reference to the fixture's only reply, so another call changes what earlier
    // references show. Make the variant before compiling again. A failed deserialize is reported
    // but does not stop the test.
    const CorvicDeserializedReply& compile(FunctionDescription description) {
        _image = describedImage(std::move(description));
        EXPECT_TRUE(_reply.deserialize(_image->span()));
        return _reply;
    }

    const Ref<ZarnFenworDevice> device = newDevice();

private:
    // Kept because the reply was read from a span over these bytes. Being declared before the
    // reply, it is destroyed after it.
    Ref<platform::Data> _image;
    CorvicDeserializedReply _reply;
};

/// Of a program that hands numbers on, also for several views.
void describeOutputs(ReplyImage& image) {
    // The 12 and the 5 come back in outputSize as 0x5000C, which is 5 << 16 | 12. The entries
    // below tell their origin: 0x102 is entry 2 of table 6 and 0x12 is entry 2 of table 7.
    auto& vertex = image.metadata("__GPU_LD_MD").table(1);
    vertex.set(2, true).set(3, 12u).set(4, 5u).set(5, 4u);
    for (std::uint32_t i = 0; i < 6; ++i) {
        vertex.table(6).set(i, 0x100 + i);
        vertex.table(7).set(i, 0x10 + i);
    }
}

TEST_F(DriverVariants, VertexProgramsWriteDownWhatDrawsCopy) {
    // The two arguments take two words each, so values lists four offsets: passthrough has 0 1 in
    // the first pair, clearVisibility in the second. Only three varyings are written out in a
    // case, which leaves the last two zero.
    struct Case {
        const DriverVertexProgramVariant::Kind& kind;
        const char* values;
        std::uint32_t mode;
        std::array<std::uint32_t, 5> varyings;
    };
    // The first program takes its first argument, whatever it is, for the address.
    const Case cases[] = {
        {DriverVertexProgramVariant::passthrough,
         "driver 0 1 0 0; ",
         0,
         {0x100C0000, 0x50403, 0x20100}},
        {DriverVertexProgramVariant::clearVisibility, "driver 0 0 0 1; ", 48, {0x100C0000}}};
    for (const auto& [kind, values, mode, varyings] : cases) {
        const auto variant = DriverVertexProgramVariant::make(
            *device->impl(),
            compile({.values = {{.kind = 33, .words = 2}, {.kind = 22, .words = 2}},
                     .more = describeOutputs}),
            kind);
        ASSERT_TRUE(variant);
        EXPECT_EQ(print(variant->arguments.valueWords), values);

        // Compared as raw words. The fifth, mode, is the one in which the two programs differ.
        std::array<std::uint32_t, 6> token;
        std::memcpy(token.data(), &variant->token, sizeof token);
        EXPECT_EQ(token, (std::array<std::uint32_t, 6>{0x4000002E, 0x1002, 0, 0x5010C, mode, 0}));
        EXPECT_EQ(variant->outputSelects.raw(), 0x4000Fu);
        EXPECT_EQ(variant->outputSize.raw(), 0x5000Cu);

        const auto& pointer = variant->outputLayout;
        EXPECT_EQ(pointer.pointer.get<StatePointer::Words>(), 5u);
        // The address is split between the pointer word, which also holds the word count, and
        // addressLow. It has to be joined before the arena can find the memory.
        const auto address = streamAddress(pointer.pointer.raw(), pointer.addressLow);
        std::array<std::uint32_t, 5> written;
        std::memcpy(written.data(), platform::gpu::arena().cpu(address, sizeof written),
                    sizeof written);
        EXPECT_EQ(written, varyings);
    }
}

TEST_F(DriverVariants, TheDummyFragmentProgramHasTheWordsOfOthers) {
    for (const bool hasOutput : {false, true}) {
        const auto variant = DummyFeedbackFragmentProgramVariant::make(
            *device->impl(), compile({.buffers = {0}, .more = [&](ReplyImage& image) {
                                          auto& root = image.metadata("__GPU_METADATA");
                                          root.table(0).set(32, std::uint8_t(0x17));
                                          root.table(2).set(0, std::uint32_t(hasOutput));
                                          root.table(2).set(9, true);
                                      }}));
        ASSERT_TRUE(variant);
        // These words are expected to be equal with and without an output; the difference is
        // looked for in the load header below.
        std::array<std::uint32_t, 5> words;
        std::memcpy(words.data(), &variant->stateWords, sizeof words);
        EXPECT_EQ(words, (std::array<std::uint32_t, 5>{0x800000, 0x1002, 0, 0, 7}));
        EXPECT_EQ(variant->pass.control.raw(), 0x60000000u);
        EXPECT_EQ(variant->pass.flush.raw(), 0u);
        EXPECT_EQ(variant->outputSelects.raw(), 0x10000u);

        const auto& encoder = variant->loadState.encoder;
        const auto header = encoder.headerOffset();
        EXPECT_EQ(at<std::uint16_t>(encoder, header), 0x904D);
        // Bits 8 and 9 hold 0 without an output and 1 with one.
        EXPECT_EQ(at<std::uint16_t>(encoder, header + 4) >> 8 & 3, hasOutput);
        // The mask covers bits 13 to 17, where 0x2000 is the value 1. The offset need not be a
        // multiple of four, because at copies the bytes out.
        EXPECT_EQ(at<std::uint32_t>(encoder, header + 10) & 0x3E000, 0x2000u);
    }
}

TEST_F(DriverVariants, DamagedImagesAreRefused) {
    // Clearing field 3 of the program's table is enough: both kinds of variant must refuse the
    // same reply.
    const auto& reply = compile({.buffers = {0}, .more = [](ReplyImage& image) {
                                     image.metadata("__GPU_METADATA").table(0).set(3, 0u);
                                 }});
    auto& impl = *device->impl();
    EXPECT_FALSE(DummyFeedbackFragmentProgramVariant::make(impl, reply));
    EXPECT_FALSE(
        DriverVertexProgramVariant::make(impl, reply, DriverVertexProgramVariant::clearVisibility));
}

}  // namespace
}  // namespace Zarn
