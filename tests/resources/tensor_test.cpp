/*
 * Checks tensors as views of a buffer's memory and as objects with memory of their own. The
 * fixture supplies one zeroed buffer of 256 bytes, and view() lays a tensor over it, counting
 * offset and strides in elements. From there the tests follow the layout into the state that the
 * GPU reads, into the bounds checks and into the copying of slices. Elements of half a byte run
 * through all of it, because sizes and row starts then have to be rounded to whole bytes.
 */
#include "driver/resources/tensor.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "driver/hardware/tensor_state.h"
#include "driver/resources/buffer.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

// The order of the members matters: the buffer is made with the device, and the pointer is taken
// from the buffer.
struct Tensors : testing::Test {
    const Ref<ZarnFenworDevice> device = newDevice();
    const Ref<ZarnFenworFamilyBuffer> buffer = [this] {
        auto result = platform::make<ZarnFenworFamilyBuffer>();
        result->initWithDevice(device.get(), 256, 1, 0, 0, false, {});
        std::memset(result->contents(), 0, 256);
        return result;
    }();
    std::uint8_t* const bytes = static_cast<std::uint8_t*>(buffer->contents());

    /// A view of the buffer; none when it was refused.
    Ref<ZarnFenworFamilyTensor> view(std::uint8_t type, TLQTensorExtents dimensions,
                                     TLQTensorExtents strides, std::uint64_t offset,
                                     std::uint64_t resourceIndex = 0) const {
        auto tensor = platform::make<ZarnFenworFamilyTensor>();
        const bool initialized = tensor->initWithBuffer(
            buffer.get(), device.get(), {dimensions, strides, offset, type}, 0, resourceIndex);
        return initialized ? tensor : nullptr;
    }
};

// The driver's own type codes, which view() takes directly. Descriptors carry TLQDataType values
// instead.
constexpr std::uint8_t f32 = 1, uint4 = 15, u8 = 17;

TEST_F(Tensors, TheStateTellsWhereTheElementsLie) {
    // The offset goes in as 10 elements and comes out of offset() as 40 bytes, while strides()
    // still counts elements.
    const auto tensor = view(f32, {3, 2, 1, 1, 2}, {1, 4, 8, 8, 16}, 10);
    ASSERT_TRUE(tensor);
    EXPECT_EQ(tensor->offset(), 40u);
    EXPECT_EQ(tensor->strides(), (TLQTensorExtents{1, 4, 8, 8, 16}));
    EXPECT_EQ(tensor->dataType(), TLQDataTypeFloat);

    const auto state = device->impl()->pools->tensorStates.read<TensorState>(
        std::uint32_t(tensor->resourceIndex()));
    // Whatever is not put here must be 0, as all 256 bytes are compared.
    std::uint8_t expected[256] = {};
    // Copies the low bytes of the value, which relies on a little-endian host. Some of the
    // positions are not aligned.
    const auto put = [&](std::size_t at, std::uint64_t value, std::size_t size) {
        std::memcpy(expected + at, &value, size);
    };
    put(0, buffer->gpuAddress() + 40, 8);
    put(16, 3, 4);
    put(20, 2, 4);
    put(24, 1, 4);
    put(28, 1, 4);
    // Strides are stored in bytes, from the second dimension on: 4, 8 and 8 elements of 4 bytes
    // each.
    put(32, 16, 4);
    put(36, 32, 4);
    put(40, 32, 4);
    put(45, f32 << 3, 1);
    put(64, 2, 4);    // the fifth extent
    put(112, 64, 4);  // and its stride
    put(202, 4, 8);
    put(210, 5, 1);
    put(219, 4, 1);
    EXPECT_EQ(std::memcmp(&state, expected, sizeof expected), 0);
}

TEST_F(Tensors, AreFoundByTheirIndexWhileTheyLive) {
    auto tensor = view(f32, {4}, {1}, 0, 40);
    EXPECT_EQ(tensor->gpuResourceID(), 40u);
    EXPECT_EQ(device->tlqTensorFromGpuResourceID(40), tensor);
    // The lookup holds no reference of its own, so the entry ends with the tensor.
    tensor = nullptr;
    EXPECT_FALSE(device->tlqTensorFromGpuResourceID(40));

    tensor = view(f32, {4}, {1}, 0, 40);
    // Takes over the index while the first tensor still lives. The end of the first must not
    // remove the entry of its successor.
    const auto successor = view(f32, {4}, {1}, 0, 40);
    tensor = nullptr;
    EXPECT_EQ(device->tlqTensorFromGpuResourceID(40), successor);
    // An index this large must be answered with none.
    EXPECT_FALSE(device->tlqTensorFromGpuResourceID(1 << 28));
}

TEST_F(Tensors, LieInsideTheirBuffer) {
    // Exactly full: 64 elements of 4 bytes are 256 bytes. One element further on, the same view is
    // refused.
    EXPECT_TRUE(view(f32, {32, 2}, {1, 32}, 0));
    EXPECT_FALSE(view(f32, {32, 2}, {1, 32}, 1));
    // 2^62 elements of 4 bytes are 2^64 bytes, which wraps to 0 in 64 bits; the bounds check has
    // to notice that.
    EXPECT_FALSE(view(f32, {2, 2}, {1, 1ull << 62}, 0));
    EXPECT_FALSE(view(f32, {0}, {1}, 0));
    EXPECT_FALSE(view(31, {1}, {1}, 0));
    // Without dimensions there is still one element, here in the last four bytes of the buffer.
    EXPECT_TRUE(view(f32, {}, {}, 63));
    const TLQTensorExtents sixteen{1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
    // A single element would fit; sixteen dimensions are too many all the same.
    EXPECT_FALSE(view(f32, sixteen, sixteen, 0));
}

TEST_F(Tensors, ABufferMakesThemWhereTheyFit) {
    const auto descriptor = platform::make<TLQTensorDescriptor>();
    descriptor->dataType = TLQDataTypeInt4;
    descriptor->dimensions = {4, 2};
    // This offset is in bytes, unlike the one of view(). With no strides given, rows are padded to
    // 16 bytes, which is 32 elements of half a byte.
    const auto tensor = buffer->newTensorWithDescriptor(descriptor.get(), 6);
    ASSERT_TRUE(tensor);
    EXPECT_EQ(tensor->offset(), 6u);
    EXPECT_EQ(tensor->strides(), (TLQTensorExtents{1, 32}));
    EXPECT_EQ(tensor->buffer(), buffer.get());

    Ref<TLQError> error;
    EXPECT_FALSE(buffer->newTensorWithDescriptor(descriptor.get(), 256, &error));
    EXPECT_TRUE(error);
    descriptor->strides = {1, 32};
    // The last element is number 3 + 32 = 35, so 18 bytes are needed and only 6 are left.
    EXPECT_FALSE(buffer->newTensorWithDescriptor(descriptor.get(), 250, &error));

    // Cleared so that the check below sees a new error and not the one from above.
    error = nullptr;
    descriptor->strides = {};
    EXPECT_FALSE(device->newTensorWithBuffer(buffer.get(), descriptor.get(), 250, {1, 32}, &error));
    EXPECT_TRUE(error);
}

TEST_F(Tensors, OfWhichThereIsNoneComeWithAnError) {
    const auto descriptor = platform::make<TLQTensorDescriptor>();
    descriptor->dataType = TLQDataTypeFloat;
    descriptor->dimensions = {1ull << 37};  // more than the GPU has
    Ref<TLQError> error;
    EXPECT_FALSE(device->newTensorWithDescriptor(descriptor.get(), &error));
    ASSERT_TRUE(error);
    EXPECT_EQ(error->description, "There is no room for the tensor");
}

// Each case writes a slice, checks the whole buffer and reads the slice back. In "rows" the first
// element lies at 2 + 1 + 1 * 5 = 8, and the next row starts 5 bytes later, at 13.
TEST_F(Tensors, SlicesHoldTheirElementsAndNoOthers) {
    struct Case {
        const char* what;
        std::uint8_t type;
        TLQTensorExtents dimensions, strides;
        std::uint64_t offset;
        TLQTensorSlice slice;
        TLQTensorExtents clientStrides;
        std::vector<std::uint8_t> client;
        std::map<int, std::uint8_t> written;  // bytes of the buffer that are not 0
    };
    // Of two halves in a byte, the first is the low one. In "halves of bytes" the slice starts at
    // half 2 + 1 = 3, the high part of byte 1, so the first value gives 0x10 there. In the last
    // case a row of 5 halves takes 2.5 bytes, which is rounded up: the second row starts at byte
    // 3.
    for (const auto& [what, type, dimensions, strides, offset, slice, clientStrides, client,
                      written] : {
             Case{"rows",
                  u8,
                  {4, 3},
                  {1, 5},
                  2,
                  {{1, 1}, {2, 2}},
                  {1, 2},
                  {1, 2, 3, 4},
                  {{8, 1}, {9, 2}, {13, 3}, {14, 4}}},
             Case{"every second element",
                  u8,
                  {4},
                  {2},
                  0,
                  {{1}, {2}},
                  {1},
                  {1, 2},
                  {{2, 1}, {4, 2}}},
             Case{"the only element", u8, {}, {}, 3, {}, {}, {7}, {{3, 7}}},
             Case{"halves of bytes",
                  uint4,
                  {8, 2},
                  {1, 8},
                  2,
                  {{1, 0}, {3, 2}},
                  {1, 4},
                  {0x21, 0x03, 0x54, 0x06},
                  {{1, 0x10}, {2, 0x32}, {5, 0x40}, {6, 0x65}}},
             Case{"rows that end inside a byte",
                  uint4,
                  {5, 2},
                  {1, 5},
                  0,
                  {{0, 0}, {2, 2}},
                  {1, 2},
                  {0x21, 0x43},
                  {{0, 0x21}, {3, 0x43}}},
         }) {
        // The cases share one buffer, so the bytes of the case before have to go.
        std::memset(bytes, 0, 256);
        const auto tensor = view(type, dimensions, strides, offset);
        ASSERT_TRUE(tensor) << what;
        tensor->replaceSlice(slice, client.data(), clientStrides);
        // Looks at every byte, so a write beside the slice, or over the other half of a shared
        // byte, is noticed.
        for (int i = 0; i < 256; ++i) {
            const auto found = written.find(i);
            EXPECT_EQ(bytes[i], found == written.end() ? 0 : found->second) << what << ' ' << i;
        }
        // Starts as zeros, and so do the unused halves in the client's data, so the two compare
        // equal only if padding is left alone.
        std::vector<std::uint8_t> back(client.size());
        tensor->getBytes(back.data(), clientStrides, slice);
        EXPECT_EQ(back, client) << what;
    }
}

TEST_F(Tensors, SlicesOutsideAreReported) {
    const auto tensor = view(u8, {4, 3}, {1, 4}, 0);
    const std::uint8_t client[64] = {1, 1, 1, 1, 1};
    const TLQReportCollector collector;
    // The first slice ends at 1 + 4 = 5 of 4 columns. In the second, origin plus extent wraps to
    // 0. The third has one dimension more than the tensor.
    for (const TLQTensorSlice& slice :
         {TLQTensorSlice{{1, 0}, {4, 1}}, TLQTensorSlice{{0, ~0ull}, {1, 1}},
          TLQTensorSlice{{0, 0, 1}, {1, 1, 1}}}) {
        tensor->replaceSlice(slice, client, {1, 4, 4});
    }
    EXPECT_EQ(collector.reports().size(), 3u);
    // The client's data begins with ones, so a partial copy would show in the sum.
    EXPECT_EQ(std::accumulate(bytes, bytes + 256, 0), 0);
}

TEST_F(Tensors, TheDriverChoosesTheStridesOfItsOwn) {
    struct Case {
        std::uint64_t dataType, usage;
        TLQTensorExtents dimensions, strides;
        std::uint64_t length;
    };
    // Rows are padded to 16 bytes, or to 64 with usage 4. So 33 halves of 2 bytes, 66 in all, take
    // 128 bytes or 64 elements, and 2 * 2 such rows make 512. A single row without that usage is
    // not padded: 5 elements of half a byte take 3 bytes.
    for (const auto& [dataType, usage, dimensions, strides, length] : {
             Case{TLQDataTypeUInt4, 0, {5, 3}, {1, 32}, 48},
             Case{TLQDataTypeUInt4, 0, {5}, {1}, 3},
             Case{TLQDataTypeFloat, 4, {3}, {1}, 64},
             Case{TLQDataTypeFloat, 0, {3}, {1}, 12},
             Case{TLQDataTypeHalf, 4, {33, 2, 2}, {1, 64, 128}, 512},
         }) {
        const auto descriptor = platform::make<TLQTensorDescriptor>();
        descriptor->dataType = dataType;
        descriptor->usage = usage;
        descriptor->dimensions = dimensions;
        const auto tensor = platform::cast<ZarnFenworFamilyTensor>(
            device->newTensorWithDescriptor(descriptor.get()));
        ASSERT_TRUE(tensor);
        EXPECT_EQ(tensor->impl().layout().strides, strides);
        EXPECT_EQ(tensor->internalTLQBuffer()->length(), length);
        // The strides that the driver chose stay internal; the public ones are empty.
        EXPECT_EQ(tensor->strides(), TLQTensorExtents{});
        EXPECT_EQ(tensor->offset(), 0u);
    }
    const auto descriptor = platform::make<TLQTensorDescriptor>();
    descriptor->dataType = TLQDataTypeInt4;
    // No dimensions means one element, and its half byte counts as a whole one.
    EXPECT_EQ(device->tensorSizeAndAlignWithDescriptor(descriptor.get()), (TLQSizeAndAlign{1, 16}));
}

}  // namespace
}  // namespace Zarn
