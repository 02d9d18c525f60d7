/*
 * Checks, bit by bit, the words that textures hand to the hardware: the image state for sampling,
 * the pixel back end state for storing, the extra metadata word for atomics and residency, and the
 * trace record. Most tests build a texture from parameters, give it a fixed address and compare
 * whole words. The last group gives the textures a device, so that they also take slots in its
 * pool of image states, and reads the states back from there.
 */
#include <gtest/gtest.h>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/pixel_back_end_state.h"
#include "driver/resources/textures/texture.h"
#include "platform/panesh/panesh.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using Order = ZarnHardwareTextureMemoryOrder;
using StateFields = PBEStateEncoderGen7::StateFields;

// A sixteenth of this, 0x123450000, stands low in the second word of the pixel back end states
// below. The image states hold the same value two bits higher, as 0x48D140000.
constexpr std::uint64_t address = 0x1234500000;
constexpr auto read = TLQTextureUsageShaderRead;

TEST(TextureState, Words) {
    struct {
        const char* name;
        TextureParams params;
        ImageState image;
        // The multisample array expects no pixel back end state at all; RenderTargets encodes a
        // texture of the same shape once it is marked as a target.
        PixelBackEndState pixelBackEnd;
    } const cases[] = {
        {"all levels",
         {.pixelFormat = TLQPixelFormatRGBA8,
          .width = 4096,
          .height = 4096,
          .mipmapLevelCount = 13,
          .viewLevelCount = 13},
         {0xC03FFCFFF6880A22, 0x000000448D140000, 0},
         {0x0403FFCFFFE40A22, 0x00000C0123450000, 0}},
        {"some levels, other channels, turned",
         {.pixelFormat = TLQPixelFormatSRGBA8,
          .rotation = 1,
          .swizzle = {5, 4, 3, 2},
          .width = 300,
          .height = 200,
          .mipmapLevelCount = 9,
          .baseLevel = 2,
          .viewLevelCount = 2},
         {0x3204AC0C70530A22, 0x000010448D140000, 0},
         {0x044031C12B1B0A22, 0x2000082123450000, 0}},
        {"texture buffer",
         {.textureType = TLQTextureTypeTextureBuffer, .pixelFormat = 55, .width = 40000},
         {0x00000BFFF9688842, 0x03FFC0048D140000, 0},
         {0x000000BFFF008842, 0x00FFF00123450000, 0}},
        {"linear array",
         {.textureType = TLQTextureType2DArray,
          .pixelFormat = TLQPixelFormatR8,
          .width = 200,
          .height = 64,
          .arrayLength = 3,
          .bytesPerRow = 256},
         {0x0000FC0C79680003, 0x8003C0048D140000, 0x3F802},
         {0x00000FC0C7000003, 0x8000F00123450000, 0x3F802}},
        {"cube array, with the transfer of two channels",
         {.textureType = TLQTextureTypeCubeArray,
          .pixelFormat = TLQPixelFormatSRG8,
          .width = 256,
          .height = 256,
          .arrayLength = 2},
         {0x0003FC0FF94802A7, 0x400070048D140000, 0},
         {0x00003FC0FF0402A7, 0x3000100123450000, 0}},
        {"multisample array",
         {.textureType = TLQTextureType2DMultisampleArray,
          .pixelFormat = TLQPixelFormatRGBA16F,
          .width = 64,
          .height = 64,
          .sampleCount = 4,
          .arrayLength = 2},
         {0x0000FC03F6888CA8, 0x400040048D140001, 0},
         {}},
        {"sparse volume",
         {.memoryOrder = Order::twiddled,
          .textureType = TLQTextureType3D,
          .pixelFormat = TLQPixelFormatRGBA8,
          .width = 256,
          .height = 256,
          .depth = 8,
          .sparsePageBytes = 65536},
         {0x0003FC0FF6880A15, 0x0001CD048D140000, 0},
         {0x50003FC0FFE40A15, 0x0000700123450000, 0}},
        {"compressed",
         {.pixelFormat = TLQPixelFormatRGBA8, .usage = read, .width = 64, .height = 64},
         {0x0000FC03F6880A22, 0x800000848D140000, 0x123450400},
         {0x08000FC03FE40A22, 0x8000000123450000, 0x123450400}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        auto params = c.params;
        // Set for every case, sparse or not, so the words of the ordinary textures have to come
        // out as listed in spite of it.
        params.sparseDefaultValue = 1;
        Texture texture(params);
        ASSERT_TRUE(texture.isValid());
        // Metadata has an address of its own. In the compressed case 64 x 64 pixels of 4 bytes
        // fill 0x4000 bytes, so it lies at 0x1234504000, and a sixteenth of that is the third
        // word, 0x123450400.
        if (auto* metadata = texture.compressionMetadata()) {
            metadata->setAddresses(address + texture.metadataOffset(View::gpu), nullptr);
        }
        texture.setAddresses(address, nullptr);
        EXPECT_EQ(texture.imageState(), c.image);
        EXPECT_EQ(texture.pixelBackEndState(), c.pixelBackEnd);
    }
}

/// The two states agree about video but for chroma that is not subsampled.
TEST(TextureState, Video) {
    // The first plane needs 50 rows of 128 bytes, 6400 in all, yet the second begins only at the
    // next multiple of 16 KiB. Its rows of 112 bytes are 7 units of 16, which the third word
    // stores as 6, just above the address.
    const auto surface =
        Panesh::make({.pixelFormat = 0x34323066,  // "420f"
                      .yCbCrMatrix = 7,
                      .chromaLocation = 3,
                      .planes = {{.width = 100, .height = 50, .bytesPerRow = 128},
                                 {.width = 50, .height = 25, .bytesPerRow = 112}}});
    ASSERT_TRUE(surface);
    const auto thirdWords = [&](std::uint64_t pixelFormat) {
        Texture texture({.pixelFormat = pixelFormat,
                         .usage = read,
                         .width = 100,
                         .height = 50,
                         .surface = surface.get()});
        // ASSERT_TRUE would not compile here, since it returns without a value and this lambda
        // returns a pair.
        EXPECT_TRUE(texture.isValid());
        texture.setAddresses(address, nullptr);
        return std::pair{texture.imageState()[2], texture.pixelBackEndState()[2]};
    };
    // Second plane 16 KiB further on, rows of 7 units, colour space 4, chroma between the columns.
    constexpr std::uint64_t plane = 0x0020006123450400, location = 1ull << 55,
                            noLocation = 4ull << 55;
    EXPECT_EQ(thirdWords(500), (std::pair{plane | location, plane | location}));
    // Format 503 uses the same surface but drops the chroma location from the image state, while
    // the pixel back end state holds 4 in its place.
    EXPECT_EQ(thirdWords(503), (std::pair{plane, plane | noLocation}));
}

TEST(TextureState, RenderTargets) {
    Texture texture({.textureType = TLQTextureType2DMultisampleArray,
                     .pixelFormat = TLQPixelFormatRGBA16F,
                     .width = 64,
                     .height = 64,
                     .sampleCount = 4,
                     .arrayLength = 2});
    texture.setAddresses(address, nullptr);
    // The fields are a copy taken from the texture after it got its address; changing them leaves
    // the texture alone, and encode works from what they hold at that moment.
    auto fields = StateFields::of(texture);
    fields.renderTarget = true;
    // Choosing the second layer does not move the address: the low part of the second word is
    // still 0x123450000.
    fields.firstLayer = 1;
    EXPECT_EQ(fields.encode(), (PixelBackEndState{0x01000FC03FE48CA8, 0x1000000123450000, 0}));

    // A pass of one layer sees a face of a cube as an image of its own.
    Texture cube({.textureType = TLQTextureTypeCube, .pixelFormat = 70, .width = 64, .height = 64});
    auto face = StateFields::of(cube);
    EXPECT_EQ(StoreShape::fromRaw(face.encode()[0]).get<StoreShape::Kind>(), 6u);
    face.renderTarget = true;
    EXPECT_EQ(StoreShape::fromRaw(face.encode()[0]).get<StoreShape::Kind>(), 2u);
    // Six layers turn the kind from 2 into 3, and the extent is stored as one less than the count,
    // 5.
    face.layerCount = 6;
    EXPECT_EQ(StoreShape::fromRaw(face.encode()[0]).get<StoreShape::Kind>(), 3u);
    EXPECT_EQ(StoreMemory::fromRaw(face.encode()[1]).get<StoreMemory::Extent>(), 5u);
}

TEST(TextureState, AtomicsFindTheirLayers) {
    // Format, usage, size and level count are overwritten here, so callers name only the type, the
    // layers and the base level.
    const auto details = [](TextureParams params) {
        params.pixelFormat = TLQPixelFormatR32UI;
        params.usage = read | TLQTextureUsageShaderAtomic;
        params.width = params.height = 256;
        params.mipmapLevelCount = 9;
        return Texture(params).getExtraTextureMetadata();
    };
    EXPECT_EQ(details({}), 0u);
    // Level 0 takes 256 x 256 x 4 bytes, or 16 pages of 16384. For a single layer the word is the
    // offset of the base level in units of 128 bytes, here 2048.
    EXPECT_EQ(details({.baseLevel = 1}), 16 * 16384u / 128);
    // A slice takes 22 pages, 6 more than its level 0.
    const TextureParams array{.textureType = TLQTextureType2DArray, .arrayLength = 3};
    // The 22 pages are 16 + 4 + 1 for the first three levels and one more that the remaining
    // levels share. For arrays the upper half carries the surplus over level 0.
    EXPECT_EQ(details(array), 6u << 16);
    auto view = array;
    view.baseLevel = 2;
    // Level 2 starts 16 + 4 = 20 pages into its slice, 4 past the end of level 0, and that is the
    // lower half. The upper half does not depend on the view.
    EXPECT_EQ(details(view), 6u << 16 | 4u);
}

TEST(TextureState, TraceRecord) {
    Texture texture({.textureType = TLQTextureType2DArray,
                     .pixelFormat = TLQPixelFormatRGBA8,
                     .usage = read | TLQTextureUsageCompressedShaderWrite,
                     .storageMode = TLQStorageModePrivate,
                     .width = 300,
                     .height = 200,
                     .mipmapLevelCount = 9,
                     .arrayLength = 3,
                     .baseLevel = 1,
                     .viewLevelCount = 8,
                     .heapOrBufferBacked = true});
    // The first word repeats the number passed in. The second ends in 0xC7 and 0x12B, which are
    // 199 and 299: height and width less one, of level 0 although the view begins at level 1.
    const std::array<std::uint64_t, 4> expected{7, 0x0002000000C7012B, 0x000040C802013046,
                                                0x0000000020000288};
    EXPECT_EQ(texture.assembleTextureInfoEmission(7, true, false), expected);
}

// ---- Slots

class TextureSlots : public testing::Test {
protected:
    // The textures in the tests are locals of the test body, so they are destroyed, and return
    // their slots, before the fixture lets go of this reference.
    const Ref<ZarnFenworDevice> device = newDevice();

    // Index 0 leaves the choice of slot to the texture; any other value names the slot that it
    // must get.
    TextureParams params(std::uint64_t index = 0) const {
        return {.device = device->impl(),
                .pixelFormat = TLQPixelFormatRGBA8,
                .width = 64,
                .height = 64,
                .resourceIndex = index};
    }
    Mempool& pool() const { return device->impl()->pools->imageStates; }
};

TEST_F(TextureSlots, HoldWhatTheTextureIs) {
    Texture texture(params());
    ASSERT_NE(texture.textureID(), 0u);
    // The states contain the address, so the slot is compared only after this call.
    texture.setAddresses(address, nullptr);
    EXPECT_EQ(pool().read<ImageState>(texture.textureID(), 0), texture.imageState());
    EXPECT_EQ(pool().read<PixelBackEndState>(texture.textureID(), 1), texture.pixelBackEndState());
}

TEST_F(TextureSlots, GoBackWithTheTextureUnlessTheyWereNamed) {
    // The temporary texture dies at the end of this statement. Its slot is free again by the next
    // line, which must get the same one.
    const auto first = Texture(params()).textureID();
    EXPECT_EQ(Texture(params()).textureID(), first);
    const auto named = first + 100;
    EXPECT_EQ(Texture(params(named)).textureID(), named);
    // The named texture is gone by now, but its slot must not be handed to one that named none.
    EXPECT_NE(Texture(params()).textureID(), named);
    // Cut down to 32 bits this index would be a plausible 5, so it has to be refused instead of
    // shortened.
    EXPECT_FALSE(Texture(params(1ull << 32 | 5)).isValid());
}

TEST_F(TextureSlots, OfAResidencyCompanionComeNext) {
    auto sparse = params();
    sparse.usage = TLQTextureUsageShaderWrite;
    sparse.sparsePageBytes = 16384;
    sparse.tier1Sparse = true;
    Texture texture(sparse);
    // The companion gets an address that differs from the texture's, so the state found in its
    // slot cannot be mistaken for that of the texture.
    texture.residencyCompanion()->setAddresses(address + 0x4000, nullptr);
    texture.setAddresses(address, nullptr);
    EXPECT_EQ(texture.residencySlot(), texture.textureID() + 1);
    EXPECT_EQ(pool().read<ImageState>(texture.residencySlot(), 0),
              texture.residencyCompanion()->imageState());
    // The upper half of this word in the texture's own slot names the companion's slot, which is
    // how one leads to the other.
    EXPECT_EQ(pool().read<std::uint64_t>(texture.textureID(), 2) >> 32, texture.residencySlot());
}

}  // namespace
}  // namespace Zarn
