/*
 * Checks the descriptor classes in two ways. A template walks the members that visit() hands out
 * and finds gaps between them in memory, which reveals a member that was forgotten in the list; it
 * runs for each type in AllDescriptors. Tables of cases then drive the validation of textures and
 * tensors, with a row for each rule or limit, accepted values next to refused ones.
 */
#include "platform/tellan/tlq_descriptors.h"

#include <gtest/gtest.h>

namespace {

/// Two neighbours in the list must be neighbours in memory, else a member is missing between them.
template <class Record>
void expectEveryMemberListed(const Record& record, std::size_t firstOffset) {
    const auto* start = reinterpret_cast<const char*>(&record);
    std::size_t end = firstOffset;
    // The members come as one pack and are passed to next from left to right, so end is the end of
    // the member before. A gap smaller than the alignment is padding: from a 4-byte member ending
    // at 20 to an 8-byte one at 24 it is 4. A forgotten 8-byte member between them would make it
    // at least 8.
    record.visit([&](const auto&... members) {
        const auto next = [&](const auto& member) {
            const auto offset = std::size_t(reinterpret_cast<const char*>(&member) - start);
            EXPECT_GE(offset, end);
            // For a reference type alignof gives the alignment of what it refers to, so
            // decltype(member) needs no stripping.
            EXPECT_LT(offset - end, alignof(decltype(member))) << "a member before this is missing";
            end = offset + sizeof member;
        };
        (next(members), ...);
    });
    // The same rule for the tail, measured against the alignment of the whole object.
    EXPECT_LT(sizeof record - end, alignof(Record)) << "the last members are missing";
}

template <class Descriptor>
class Descriptors : public testing::Test {};
using AllDescriptors =
    testing::Types<TLQTextureDescriptor, TLQTextureViewDescriptor, TLQBufferDescriptor,
                   TLQTensorDescriptor, TLQHeapDescriptor, TLQResidencySetDescriptor,
                   TLQTextureViewPoolDescriptor, TLQSamplerDescriptor, TLQDepthStencilDescriptor,
                   TLQCounterSampleBufferDescriptor, TLQCounterHeapDescriptor,
                   TLQCommandQueueDescriptor, TLQCommandBufferDescriptor, TLQComputePassDescriptor,
                   TLQBlitPassDescriptor, TLQResourceStatePassDescriptor>;
// A descriptor class is covered only if it stands in AllDescriptors, so a new one has to be added
// there.
TYPED_TEST_SUITE(Descriptors, AllDescriptors);

TYPED_TEST(Descriptors, ListEveryMember) {
    const auto descriptor = platform::make<TypeParam>();
    // Starts behind the base class, whose own data is not part of the list.
    expectEveryMemberListed(*descriptor, sizeof(platform::Object));
    EXPECT_TRUE(descriptor->isEqual(descriptor->copy().get()));
}

TEST(Descriptor, ContentAloneDecidesEqualityAndBytes) {
    const auto one = platform::make<TLQSamplerDescriptor>();
    auto other = one->copy();
    EXPECT_EQ(one->hash(), other->hash());

    // The label counts for equality but not for the hash. That keeps the rule that equal
    // descriptors have equal hashes, while unequal ones may share one.
    other->label = "named";
    EXPECT_EQ(one->hash(), other->hash());
    EXPECT_FALSE(one->isEqual(other.get()));

    // A value that moves to its neighbour is another content.
    const auto first = one->copy(), second = one->copy();
    // The same value sits in two different members. A hash that merely summed or xored the values
    // would not tell these descriptors apart.
    first->sAddressMode = second->tAddressMode = TLQSamplerAddressModeRepeat;
    EXPECT_NE(first->hash(), second->hash());

    const auto stencil = platform::make<TLQDepthStencilDescriptor>();
    const auto masked = stencil->copy();
    // Reaches into a nested structure, whose members must enter both the comparison and the hash.
    masked->backFaceStencil.writeMask = 1;
    EXPECT_FALSE(stencil->isEqual(masked.get()));
    EXPECT_NE(stencil->hash(), masked->hash());
}

TEST(Descriptor, TexturesAreCheckedAgainstTheirType) {
    // pixelFormat comes last and has a default, so only the rows about formats need to state it.
    struct Case {
        const char* what;
        bool valid;
        std::uint64_t type, width, height, depth, levels, samples, layers;
        std::uint64_t pixelFormat = TLQPixelFormatRGBA8;
    };
    // A full chain halves the largest side down to 1: 16384 is 2^14, which gives 15 levels, and a
    // depth of 8 gives 4 even if width and height are 1. Texture buffers may be far wider than the
    // 16384 of a 2D texture, but the width must fit into 32 bits.
    constexpr Case cases[] = {
        {"smallest", true, TLQTextureType2D, 1, 1, 1, 1, 1, 1},
        {"largest, full chain", true, TLQTextureType2D, 16384, 1, 1, 15, 1, 1},
        {"a level too many", false, TLQTextureType2D, 16384, 1, 1, 16, 1, 1},
        {"no level", false, TLQTextureType2D, 4, 4, 1, 0, 1, 1},
        {"too wide", false, TLQTextureType2D, 16385, 1, 1, 1, 1, 1},
        {"no height", false, TLQTextureType2D, 1, 0, 1, 1, 1, 1},
        {"1D with rows", false, TLQTextureType1D, 4, 2, 1, 1, 1, 1},
        {"2D with depth", false, TLQTextureType2D, 4, 4, 2, 1, 1, 1},
        {"layers without an array", false, TLQTextureType2D, 4, 4, 1, 1, 1, 2},
        {"array", true, TLQTextureType2DArray, 4, 4, 1, 3, 1, 6},
        {"samples without multisampling", false, TLQTextureType2D, 4, 4, 1, 1, 4, 1},
        {"multisample", true, TLQTextureType2DMultisample, 4, 4, 1, 1, 4, 1},
        {"three samples", false, TLQTextureType2DMultisample, 4, 4, 1, 1, 3, 1},
        {"levels of a multisample texture", false, TLQTextureType2DMultisample, 4, 4, 1, 2, 4, 1},
        {"cube", true, TLQTextureTypeCube, 8, 8, 1, 4, 1, 1},
        {"oblong cube", false, TLQTextureTypeCube, 8, 4, 1, 1, 1, 1},
        {"the depth counts for the chain", true, TLQTextureType3D, 1, 1, 8, 4, 1, 1},
        {"a wide texture buffer", true, TLQTextureTypeTextureBuffer, 1 << 28, 1, 1, 1, 1, 1},
        {"wider than 32 bits", false, TLQTextureTypeTextureBuffer, 1ull << 32, 1, 1, 1, 1, 1},
        {"unknown type", false, 10, 1, 1, 1, 1, 1, 1},
        {"no format", false, TLQTextureType2D, 1, 1, 1, 1, 1, 1, 0},
        {"between the formats", false, TLQTextureType2D, 1, 1, 1, 1, 1, 1, 630},
        {"last format", true, TLQTextureType2D, 1, 1, 1, 1, 1, 1, 652},
    };
    for (const auto& test : cases) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->textureType = test.type;
        descriptor->pixelFormat = test.pixelFormat;
        descriptor->width = test.width;
        descriptor->height = test.height;
        descriptor->depth = test.depth;
        descriptor->mipmapLevelCount = test.levels;
        descriptor->sampleCount = test.samples;
        descriptor->arrayLength = test.layers;
        Ref<TLQError> error;
        EXPECT_EQ(descriptor->validateWithDevice(nullptr, &error), test.valid) << test.what;
        // The error must be set exactly when validation fails; one left behind by a valid
        // descriptor counts as a failure too.
        EXPECT_EQ(bool(error), !test.valid) << test.what;
    }
}

TEST(Descriptor, TensorsMustFitIntoTheirBuffer) {
    struct Case {
        const char* what;
        bool fits;
        TLQTensorExtents dimensions, strides;
        std::uint64_t dataType, length, offset;
    };
    // Without strides the elements are packed: 4 * 3 floats take 48 bytes, and 12 halves behind an
    // offset of 6 end at 30. With strides {1, 16} the last element lies at 3 * 1 + 2 * 16 = 35, so
    // 36 bytes are enough. Three half bytes round up to 2, five to 3. In the overflow row 2^33 *
    // 2^33 is 2^66, which is 0 in 64 bits and would seem to fit anywhere.
    const Case cases[] = {
        {"exactly", true, {4, 3}, {}, TLQDataTypeFloat, 48, 0},
        {"a byte short", false, {4, 3}, {}, TLQDataTypeFloat, 47, 0},
        {"behind an offset", true, {4, 3}, {}, TLQDataTypeHalf, 30, 6},
        {"offset between elements", false, {4, 3}, {}, TLQDataTypeHalf, 64, 5},
        {"offset behind the end", false, {1}, {}, TLQDataTypeUChar, 8, 9},
        {"the last row needs no padding", true, {4, 3}, {1, 16}, TLQDataTypeUChar, 36, 0},
        {"half bytes", true, {3}, {}, TLQDataTypeInt4, 2, 0},
        {"half a byte short", false, {5}, {}, TLQDataTypeInt4, 2, 0},
        {"sizes that overflow", false, {1ull << 33, 1ull << 33}, {}, TLQDataTypeUChar, ~0ull, 0},
        {"an empty dimension", false, {4, 0}, {}, TLQDataTypeUChar, 64, 0},
        {"a dimension too many",
         false,
         {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1},
         {},
         TLQDataTypeUChar,
         64,
         0},
        {"a stride missing", false, {4, 4}, {1}, TLQDataTypeUChar, 64, 0},
        {"no number", false, {4}, {}, TLQDataTypeTexture, 64, 0},
    };
    for (const auto& test : cases) {
        const auto descriptor = platform::make<TLQTensorDescriptor>();
        descriptor->dimensions = test.dimensions;
        descriptor->strides = test.strides;
        descriptor->dataType = test.dataType;
        // Length and offset belong to the buffer and not to the descriptor, so they are passed in.
        // The offset row with 9 of 8 bytes needs care, since 8 - 9 wraps to a huge number in
        // unsigned arithmetic.
        EXPECT_EQ(descriptor->validateWithLength(test.length, test.offset, nullptr), test.fits)
            << test.what;
    }
}

}  // namespace
