/*
 * Follows textures from their parameters to the bytes they store. The first tests check what a
 * request turns into: whether it is accepted, which memory order, sparse tier and level count it
 * gets, and why it is not compressed. The next ones check offsets and sizes, both as the GPU sees
 * the texture and as its backing memory is laid out, together with surfaces and compression
 * metadata. The last ones give textures real memory, write random bytes through writeRegion and
 * expect readRegion to return them, also through blit views and sparse page tables.
 */
#include "driver/resources/textures/texture.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "driver/resources/textures/compression_metadata.h"
#include "platform/panesh/panesh.h"

namespace Zarn {
namespace {

using Order = ZarnHardwareTextureMemoryOrder;
using Compression = ZarnTextureCompressionSettings;

constexpr std::uint64_t RGBA8 = TLQPixelFormatRGBA8, RGBA16F = TLQPixelFormatRGBA16F,
                        R8 = TLQPixelFormatR8, BC1 = TLQPixelFormatBC1_RGBA_UNORM,
                        ASTC5x5 = TLQPixelFormatASTC5x5sRGBA_UNORM;

// With value 1 a block of 32 x 32 pixels of 8 bits takes 768 bytes instead of 1024, as Sizes
// shows. Choices has 2 end in the interchange order and 3 in the tiled one.
Compression footprint(unsigned value) { return Compression{}.set<Compression::Footprint>(value); }
// Tests of plain layouts use this so that no metadata is added to the sizes they count.
Compression never() { return Compression{}.set<Compression::Off>(); }

// ---- What becomes of a request

struct Choice {
    const char* name;
    TextureParams params;
    bool valid;
    // Order, tier and levels are compared for accepted textures alone, so the refused cases leave
    // them at their defaults.
    Order order{};
    SparseTier tier{};
    std::uint32_t levels = 1;
};

TEST(Texture, Choices) {
    // The surface is tiled, and one case asks for a twiddled texture on it: the surface wins.
    const auto surface = Panesh::make({.planes = {{.width = 64,
                                                   .height = 64,
                                                   .addressFormat = PaneshAddressFormatTiled,
                                                   .dataBytes = 16384}}});
    ASSERT_TRUE(surface);
    constexpr auto read = TLQTextureUsageShaderRead, target = TLQTextureUsageRenderTarget;
    // A request for more than one level gets the full chain: 3 levels asked of 256 x 256 become 9,
    // down to 1 x 1, and 2 asked of 64 x 64 become 7. Several pairs differ in one point only. For
    // instance, 48 x 64 is refused for format 162 where 64 x 32 passes, and an odd width is
    // refused for 4:2:2 as a target but not for reading.
    const Choice cases[] = {
        {"all levels as soon as there are two",
         {.pixelFormat = RGBA8, .width = 256, .height = 256, .mipmapLevelCount = 3},
         true,
         Order::tiled,
         {},
         9},
        {"lossy",
         {.pixelFormat = RGBA8, .compression = footprint(2), .width = 64, .height = 64},
         true,
         Order::interchange},
        {"lossy with levels",
         {.pixelFormat = RGBA8,
          .compression = footprint(2),
          .width = 64,
          .height = 64,
          .mipmapLevelCount = 2},
         true,
         Order::tiled,
         {},
         7},
        {"half, without an interchange form",
         {.pixelFormat = RGBA8, .compression = footprint(3), .width = 64, .height = 64},
         true,
         Order::tiled},
        {"lossy rows",
         {.pixelFormat = RGBA8, .compression = footprint(2), .bytesPerRow = 256},
         false},
        {"as the surface says",
         {.memoryOrder = Order::twiddled, .pixelFormat = RGBA8, .surface = surface.get()},
         true,
         Order::tiled},
        {"texture buffer",
         {.textureType = TLQTextureTypeTextureBuffer, .pixelFormat = RGBA8, .width = 5},
         true,
         Order::linear},
        {"sparse depth target",
         {.pixelFormat = TLQPixelFormatDepth32,
          .usage = target,
          .width = 512,
          .height = 512,
          .sparsePageBytes = 65536,
          .tier1Sparse = true},
         true,
         Order::tiled,
         SparseTier::residencyCompanion},
        {"depth target with a page table",
         {.memoryOrder = Order::twiddled,
          .pixelFormat = TLQPixelFormatDepth32,
          .usage = target,
          .width = 512,
          .height = 512,
          .sparsePageBytes = 16384},
         false},
        {"stencil plane with a page table",
         {.memoryOrder = Order::twiddled,
          .pixelFormat = TLQPixelFormatDepth32Stencil8,
          .usage = read,
          .width = 512,
          .height = 512,
          .sparsePageBytes = 16384},
         false},
        {"texture buffer of blocks",
         {.textureType = TLQTextureTypeTextureBuffer, .pixelFormat = BC1, .width = 64},
         false},
        {"sparse blocks that programs write",
         {.memoryOrder = Order::twiddled,
          .pixelFormat = BC1,
          .usage = TLQTextureUsageShaderWrite,
          .width = 512,
          .height = 512,
          .sparsePageBytes = 16384,
          .tier1Sparse = true},
         false},
        {"sparse",
         {.memoryOrder = Order::twiddled,
          .pixelFormat = RGBA8,
          .usage = read,
          .width = 512,
          .height = 512,
          .sparsePageBytes = 65536},
         true,
         Order::twiddled,
         SparseTier::pageTable},
        {"sparse 1D",
         {.memoryOrder = Order::twiddled,
          .textureType = TLQTextureType1D,
          .pixelFormat = RGBA8,
          .sparsePageBytes = 16384},
         false},
        {"PVRTC", {.pixelFormat = 162, .width = 64, .height = 32}, true, Order::tiled},
        {"PVRTC, not a power of two", {.pixelFormat = 162, .width = 48, .height = 64}, false},
        {"PVRTC without size", {.pixelFormat = 162, .width = 0, .height = 64}, false},
        {"odd 4:2:2", {.pixelFormat = 501, .usage = target, .width = 7, .height = 2}, false},
        {"odd 4:2:2, only read",
         {.pixelFormat = TLQPixelFormatYCBCR8_422_1PLANE, .usage = read, .width = 7, .height = 2},
         true,
         Order::linear},
        {"planes without a surface", {.pixelFormat = 500, .width = 8, .height = 8}, false},
        {"alpha plane", {.pixelFormat = 550, .width = 8, .height = 8}, true, Order::linear},
        {"packed bits without rows", {.pixelFormat = 588, .width = 8, .height = 8}, false},
        {"no such format", {.pixelFormat = 2}, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Texture texture(c.params);
        // A mismatch here ends the whole test, so later cases are not run.
        ASSERT_EQ(texture.isValid(), c.valid);
        if (!c.valid) continue;
        EXPECT_EQ(texture.layout.order, c.order);
        EXPECT_EQ(texture.sparseTier, c.tier);
        EXPECT_EQ(texture.levelCount, c.levels);
    }
}

TEST(Texture, WhyItIsNotCompressed) {
    const TextureParams small{.memoryOrder = Order::twiddled,
                              .pixelFormat = RGBA8,
                              .usage = TLQTextureUsageShaderRead,
                              .width = 12,
                              .height = 12};
    // Each change starts from a fresh copy of the small texture enlarged to 64 x 64, and may also
    // put the small one back by assigning it whole. The result is 1 for a compressed texture;
    // otherwise bit 1 is set and the bits above it tell the reason.
    const auto feedback = [&](auto change) {
        auto params = small;
        params.width = params.height = 64;
        change(params);
        const Texture texture(params);
        // Ties the answer to the facts: 1 is reported exactly when the texture has metadata.
        EXPECT_EQ(texture.compressionFeedback() == 1, texture.compressionMetadata() != nullptr);
        return texture.compressionFeedback();
    };
    EXPECT_EQ(feedback([](auto&) {}), 1u);
    EXPECT_EQ(feedback([&](auto& p) { p = small; }), 0x402u);
    // The same 12 x 12 pixels are compressed once they have four samples each, so the limit is not
    // one of pixels alone.
    EXPECT_EQ(feedback([&](auto& p) {
                  p = small;
                  p.sampleCount = 4;
                  p.textureType = TLQTextureType2DMultisample;
              }),
              1u);
    EXPECT_EQ(feedback([](auto& p) { p.usage |= TLQTextureUsagePixelFormatView; }), 0x22u);
    EXPECT_EQ(feedback([](auto& p) { p.usage = 0; }), 0x32u);
    // No stated usage normally prevents compression, as the check before shows, but this setting
    // overrides that. The word template is needed because the type of p depends on the lambda's
    // auto parameter.
    EXPECT_EQ(feedback([](auto& p) {
                  p.usage = 0;
                  p.compression.template set<Compression::WheneverPossible>();
              }),
              1u);
    EXPECT_EQ(feedback([](auto& p) { p.usage = TLQTextureUsageShaderWrite; }), 0x12u);
    EXPECT_EQ(feedback([](auto& p) { p.usage = 0x4002; }), 1u);
    // Usage 0x4002 is enough for RGBA8 but not for format 125, which gets the same answer as
    // ordinary shader writes.
    EXPECT_EQ(feedback([](auto& p) { p.usage = 0x4002, p.pixelFormat = 125; }), 0x12u);
    EXPECT_EQ(feedback([](auto& p) { p.compression = never(), p.bytesPerRow = 256; }), 0x302u);
    EXPECT_EQ(feedback([](auto& p) { p.storageMode = TLQStorageModeMemoryless; }), 2u);
    EXPECT_EQ(feedback([](auto& p) { p.pixelFormat = BC1; }), 0xAu);
}

// ---- Sizes

TEST(Texture, LevelOffsets) {
    // In the first case 100 x 60 is padded to 128 x 64, 32768 bytes; then come 64 x 32 with 8192
    // and 32 x 16 with 2048, which gives 32768, 40960 and 43008. In the third case a tile is 64 x
    // 64 pixels of 4 bytes, so the levels take 16, 4 and 1 tiles before 32 x 32 pixels go on with
    // 4096 bytes.
    struct {
        const char* name;
        std::uint64_t format;
        std::uint32_t width, height;
        Order order;
        // 192 x 192 makes 3 x 3 tiles. Level 1 covers 2 x 2 tiles but takes 14 - 9 = 5, so the
        // space of a level is not always the tiles that it covers. BC1 at 516 x 260 has 129 x 65
        // blocks, with 64 x 32 to a tile, and so the same grid.
        std::vector<std::uint64_t> offsets;  ///< of level 1, 2, …
    } const cases[] = {
        {"padded to powers of two", RGBA8, 100, 60, Order::twiddled, {32768, 40960, 43008}},
        {"at least 128 bytes", R8, 2, 1, Order::twiddled, {128, 256}},
        {"tiled as long as a tile fits",
         RGBA8,
         256,
         256,
         Order::tiled,
         {16 * 16384, 20 * 16384, 21 * 16384, 21 * 16384 + 4096}},
        {"tiles of an odd grid", RGBA8, 192, 192, Order::tiled, {9 * 16384, 14 * 16384}},
        {"lower than a tile", RGBA8, 64, 63, Order::tiled, {16384, 16384 + 4096}},
        {"blocks round up", BC1, 516, 260, Order::tiled, {9 * 16384, 14 * 16384}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Texture texture({.memoryOrder = c.order,
                               .pixelFormat = c.format,
                               .compression = never(),
                               .width = c.width,
                               .height = c.height,
                               .mipmapLevelCount = 16});
        // The last offset may be that of a level which does not exist: 2 x 1 pixels end with level
        // 1, and 256 is where the chain stops.
        for (std::uint32_t i = 0; i < c.offsets.size(); ++i) {
            EXPECT_EQ(texture.getLevelOffset(View::gpu, i + 1), c.offsets[i]) << i + 1;
        }
    }
    const TextureParams square{.pixelFormat = RGBA8, .width = 64, .height = 64};
    auto lower = square;
    lower.height = 63;
    EXPECT_TRUE(Texture(square).isLevelTiled(0));
    // One row less than a tile of 64 x 64 is enough for the level not to be tiled.
    EXPECT_FALSE(Texture(lower).isLevelTiled(0));
}

TEST(Texture, Sizes) {
    // A chain of 16384 + 4096 + 1024 + 256 + … bytes.
    TextureParams array{.memoryOrder = Order::twiddled,
                        .textureType = TLQTextureType2DArray,
                        .pixelFormat = RGBA8,
                        .compression = never(),
                        .width = 64,
                        .height = 64,
                        .mipmapLevelCount = 7,
                        .arrayLength = 3};
    const Texture layers(array);
    // The chain adds up to a little over 21 KiB and is rounded up to two pages of 16384, so that
    // each layer starts on a page.
    EXPECT_EQ(layers.getMipmapSize(View::gpu), 32768u);
    EXPECT_EQ(layers.totalSize(View::gpu), 3 * 32768u);
    EXPECT_EQ(layers.getBaseAlignment(), 16384u);

    // Sparse textures hold 8 bytes for each page, 256 pages at a time.
    array.sparsePageBytes = 16384;
    array.width = array.height = 256;
    const Texture sparse(array);
    // A layer of 256 x 256 needs 16 + 4 + 1 pages and a tail, far fewer than 256, so it gets the
    // smallest table, 256 x 8 = 2048 bytes.
    EXPECT_EQ(sparse.totalSize(View::gpu), 3 * 2048u);
    EXPECT_EQ(sparse.sparseTile(), (Texture::Size{64, 64, 1}));

    const Texture buffer(
        {.textureType = TLQTextureTypeTextureBuffer, .pixelFormat = RGBA8, .width = 40001});
    // The GPU sees the buffer as rows of 16384 elements, 65536 bytes each; the hardware counts
    // them in units of 16 bytes, which makes 4096.
    EXPECT_EQ(buffer.getStride(View::gpu, Units::bytes), 16384u * 4);
    EXPECT_EQ(buffer.getStride(View::gpu, Units::hardware), 16384u / 4);
    // In memory it is a single row. 40001 x 4 = 160004 bytes is the size, and the stride rounds
    // that up to a multiple of 16.
    EXPECT_EQ(buffer.getStride(View::backing, Units::bytes), 160016u);
    EXPECT_EQ(buffer.totalSize(View::backing), 160004u);

    // 32 x 32 pixels of 8 bits in three quarters of their size.
    const Texture lossy({.pixelFormat = R8,
                         .usage = TLQTextureUsageShaderRead,
                         .compression = footprint(1),
                         .width = 65,
                         .height = 33});
    EXPECT_EQ(lossy.layout.order, Order::interchange);
    // A width of 65 takes three blocks of 32, and the hardware stride counts blocks. In bytes each
    // is 1024 x 3/4 = 768.
    EXPECT_EQ(lossy.getStride(View::gpu, Units::hardware), 3u);
    EXPECT_EQ(lossy.getStride(View::gpu, Units::bytes), 3 * 768u);
}

TEST(Texture, SparseTiles) {
    const auto tile = [](std::uint64_t format, std::uint32_t page, bool tier1) {
        return Texture({.memoryOrder = Order::twiddled,
                        .pixelFormat = format,
                        .usage = tier1 ? TLQTextureUsageShaderWrite : TLQTextureUsageShaderRead,
                        .width = 1024,
                        .height = 1024,
                        .sparsePageBytes = page,
                        .tier1Sparse = tier1})
            .sparseTile();
    };
    // A tile holds exactly one page: 64 x 64 x 4 bytes here, 64 x 32 x 8 for RGBA16F. BC1 has 8
    // bytes for 4 x 4 pixels, so its 64 x 32 blocks cover 256 x 128 pixels.
    EXPECT_EQ(tile(RGBA8, 16384, false), (Texture::Size{64, 64, 1}));
    EXPECT_EQ(tile(RGBA16F, 16384, false), (Texture::Size{64, 32, 1}));
    EXPECT_EQ(tile(RGBA16F, 262144, false), (Texture::Size{256, 128, 1}));
    // With tier 1 the tile stays at 16384 bytes even though the page is sixteen times as large.
    EXPECT_EQ(tile(RGBA16F, 262144, true), (Texture::Size{64, 32, 1}));
    EXPECT_EQ(tile(BC1, 16384, false), (Texture::Size{256, 128, 1}));
}

TEST(Texture, MipTails) {
    TextureParams params{.memoryOrder = Order::twiddled,
                         .pixelFormat = RGBA8,
                         .compression = never(),
                         .width = 512,
                         .height = 128,
                         .mipmapLevelCount = 10,
                         .sparsePageBytes = 16384};
    const Texture texture(params);
    // 512 x 128, 256 x 64: whole pages; 128 x 32 takes one page, but is lower than a tile.
    EXPECT_EQ(texture.firstMipInTail(false), 3u);
    // The argument decides whether a level must also be as large as a tile in both directions. If
    // so, 128 x 32 goes into the tail too, and the tail begins one level earlier.
    EXPECT_EQ(texture.firstMipInTail(true), 2u);
    // From level 3 on, 64 x 16 pixels and less, everything fits into one page. With level 2, which
    // fills a page by itself, the tail takes two.
    EXPECT_EQ(texture.tailSize(false, false), 16384u);
    EXPECT_EQ(texture.tailSize(true, false), 2 * 16384u);

    params.mipmapLevelCount = 1;
    // One level of whole pages leaves nothing for the tail, and the answer is the level count, one
    // past the last level.
    EXPECT_EQ(Texture(params).firstMipInTail(false), 1u);
    EXPECT_EQ(Texture(params).firstMipInTail(true), 1u);
}

TEST(Texture, ResidencyCompanion) {
    const Texture texture({.pixelFormat = RGBA8,
                           .usage = TLQTextureUsageShaderWrite,
                           .width = 300,
                           .height = 64,
                           .mipmapLevelCount = 9,
                           .sparsePageBytes = 16384,
                           .tier1Sparse = true});
    const auto* companion = texture.residencyCompanion();
    ASSERT_TRUE(companion && companion->isValid());
    // The companion has one pixel for each tile of 64 x 64, rounded up: 300 / 64 gives 5, and 64 /
    // 64 gives 1.
    EXPECT_EQ(companion->params.width, 5u);
    EXPECT_EQ(companion->params.height, 1u);
    // The count follows from the companion's own size, 5, 2, 1, and not from the 9 levels of the
    // texture.
    EXPECT_EQ(companion->levelCount, 3u);
    EXPECT_EQ(companion->params.pixelFormat, 13u);
    // The five tiles span 320 pixels, of which the texture uses 300. The factor takes a coordinate
    // in the texture to one in the companion.
    const float scales[] = {300.0f / 320, 1};
    const auto word = companion->getExtraTextureMetadata();
    // The two floats are packed into one word, width first, so the bytes are compared and not the
    // number.
    EXPECT_EQ(std::memcmp(&word, scales, sizeof word), 0);
}

// ---- Surfaces

TEST(Texture, BlockTiled) {
    const auto texture = [](std::uint64_t format, std::uint32_t width, std::uint32_t height) {
        return Texture({.memoryOrder = Order::twiddled,
                        .pixelFormat = format,
                        .compression = never(),
                        .width = width,
                        .height = height,
                        .mipmapLevelCount = 4,
                        .allowBlockTiling = true});
    };
    // allowBlockTiling is a permission and not an order. 256 x 256 fills its powers of two already
    // and remains twiddled.
    EXPECT_FALSE(texture(RGBA8, 256, 256).isBlockTiled());
    EXPECT_FALSE(texture(RGBA8, 300, 60).isBlockTiled());  // lower than a tile
    EXPECT_TRUE(texture(ASTC5x5, 300, 300).isBlockTiled());

    const auto tiled = texture(RGBA8, 300, 257);
    ASSERT_TRUE(tiled.isBlockTiled());
    // 5 x 5 tiles; 3 x 2; 2 x 1 tiles are no smaller than 128 x 64 pixels.
    EXPECT_EQ(tiled.getLevelOffset(View::backing, 1), 25 * 16384u);
    EXPECT_EQ(tiled.getLevelOffset(View::backing, 2), 31 * 16384u);
    // The GPU still sees the twiddled layout, padded to 512 x 512 or 8 x 8 tiles, while the memory
    // holds just the 25 tiles that the level covers. An offset from one view must therefore not be
    // used in the other.
    EXPECT_EQ(tiled.getLevelOffset(View::gpu, 1), 64 * 16384u);
    EXPECT_EQ(tiled.totalSize(View::backing) % 16384, 0u);
    EXPECT_LT(tiled.totalSize(View::backing), tiled.totalSize(View::gpu));
}

TEST(Texture, PlanesOfSurfaces) {
    const auto surface =
        Panesh::make({.pixelFormat = 0x34323066,  // "420f"
                      .sliceCount = 2,
                      .yCbCrMatrix = 7,
                      .chromaLocation = 3,
                      .planes = {{.width = 100, .height = 50, .bytesPerRow = 128},
                                 {.width = 50, .height = 25, .bytesPerRow = 112}}});
    ASSERT_TRUE(surface);
    const Texture texture({.pixelFormat = TLQPixelFormatYCBCR8_420_2PLANE,
                           .usage = TLQTextureUsageShaderRead,
                           .width = 100,
                           .height = 50,
                           .surface = surface.get(),
                           .surfaceSlice = 1});
    ASSERT_TRUE(texture.isValid());
    // The matrix is translated, 7 into 4, whereas the chroma location is taken over as the surface
    // gives it.
    EXPECT_EQ(texture.colorSpaceConversion, 4u);
    EXPECT_EQ(texture.chromaLocation, 3u);
    // With its padding the first plane reaches to the start of the second: 50 x 128 = 6400 bytes
    // become 16384. The last plane has none behind it and keeps its 2800.
    EXPECT_EQ(texture.getPlaneSize(View::backing, 0, true), 16384u);
    EXPECT_EQ(texture.getPlaneSize(View::backing, 1, true), 25 * 112u);
    // The address is that of the slice already.
    const auto first = surface->place(1, 0).data, second = surface->place(1, 1).data;
    // No address has been set, so the results are plain offsets. They count from slice 1, which
    // the texture was made for, and not from the start of the surface.
    EXPECT_EQ(texture.getGPUVirtualAddress(0, 0, 0, 1), second - first);
    EXPECT_EQ(texture.getGPUVirtualAddress(0, 0, 0, 0), 0u);
}

// ---- Compression metadata

TEST(CompressionMetadata, GridAndLevels) {
    TextureParams params{
        .pixelFormat = RGBA8, .usage = TLQTextureUsageShaderRead, .width = 100, .height = 40};
    const Texture single(params);
    ASSERT_TRUE(single.compressionMetadata());
    EXPECT_EQ(single.compressedLevelCount(), 1u);
    const auto& grid = single.compressionMetadata()->plane(0).texture;
    // One entry of 8 bytes stands for 16 x 16 pixels, so 100 x 40 needs 7 x 3 entries. Twiddled
    // they are padded to 8 x 4, which makes the 256 bytes below.
    EXPECT_EQ(grid.params.width, 7u);
    EXPECT_EQ(grid.params.height, 3u);
    EXPECT_EQ(grid.totalSize(View::gpu), 8 * 4 * 8u);
    EXPECT_EQ(single.totalSize(View::gpu), single.metadataOffset(View::gpu) + 256);

    params.mipmapLevelCount = 7;
    const Texture chain(params);
    // Levels of 100 x 40 and 50 x 20 are compressed; 25 x 10 is lower than a macroblock of 16 and
    // is not. The grid still has its own full chain of 7, 3 and 1 columns.
    EXPECT_EQ(chain.compressedLevelCount(), 2u);
    EXPECT_EQ(chain.compressionMetadata()->plane(0).texture.levelCount, 3u);
    const auto view = chain.compressionMetadata()->getTextureViewForBlit(1, 0);
    // Level 1 is 50 x 20 pixels and needs 4 x 2 entries, more than the 3 x 1 that halving the grid
    // would give. The view takes its size from the level of the texture.
    EXPECT_EQ(view.gpuSize(), (Texture::Size{4, 2, 1}));

    params = {.textureType = TLQTextureType2DMultisample,
              .pixelFormat = RGBA8,
              .usage = TLQTextureUsageRenderTarget,
              .width = 100,
              .height = 40,
              .sampleCount = 4};
    // With four samples a macroblock covers 8 x 8 pixels, half as many each way as without.
    EXPECT_EQ(Texture(params).getMacroblockDimensions(), (MacroblockSize{8, 8}));
    params.compression = never();
    EXPECT_EQ(Texture(params).getMacroblockDimensions(), MacroblockSize{});
}

TEST(CompressionMetadata, OfVideo) {
    const PaneshPlane luma{.width = 34,
                           .height = 32,
                           .addressFormat = PaneshAddressFormatInterchange,
                           .compressionType = 2,
                           .compressedTileWidth = 16,
                           .compressedTileHeight = 16,
                           .bytesPerTile = 256};
    auto chroma = luma;
    chroma.width = 17;
    chroma.height = 16;
    const auto surface = Panesh::make({.planes = {luma, chroma}});
    ASSERT_TRUE(surface);
    const Texture texture({.pixelFormat = TLQPixelFormatYCBCR8_420_2PLANE,
                           .usage = TLQTextureUsageShaderRead,
                           .width = 34,
                           .height = 32,
                           .surface = surface.get()});
    const auto* metadata = texture.compressionMetadata();
    ASSERT_TRUE(metadata);
    // Each plane has a grid of its own, rounded up by itself: 34 / 16 gives 3 columns and 17 / 16
    // gives 2.
    EXPECT_EQ(metadata->plane(0).texture.params.width, 3u);
    EXPECT_EQ(metadata->plane(1).texture.params.width, 2u);
    // The value that marks a block as uncompressed differs between the planes, so metadata has to
    // be filled plane by plane.
    EXPECT_EQ(metadata->getMetadataUncompressedValue(0), 0x1F1F);
    EXPECT_EQ(metadata->getMetadataUncompressedValue(1), 0x3F3F);
    EXPECT_EQ(metadata->planeStep[0],
              texture.metadataOffset(View::gpu, 1) - texture.metadataOffset(View::gpu, 0));
}

/// What is written through the view stands in the texture.
TEST(BlitViews, LieOnTheLevelOfTheirTexture) {
    constexpr auto read = TLQTextureUsageShaderRead;
    // In the views of block formats one element stands for one whole block, so bytesPerElement is
    // the size of a block there and that of a pixel elsewhere.
    struct {
        const char* name;
        TextureParams parent;
        std::uint64_t viewFormat;
        std::uint32_t level, bytesPerElement;
    } const cases[] = {
        {"blocks",
         {.pixelFormat = BC1, .width = 1000, .height = 600, .mipmapLevelCount = 10},
         105,
         1,
         8},
        {"blocks, tiled in the view alone",
         {.pixelFormat = BC1, .width = 1000, .height = 600, .mipmapLevelCount = 10},
         105,
         2,
         8},
        {"blocks of any size",
         {.pixelFormat = ASTC5x5, .width = 1000, .height = 600, .mipmapLevelCount = 10},
         123,
         5,
         16},
        {"compressed",
         {.pixelFormat = RGBA8, .usage = read, .width = 300, .height = 200, .mipmapLevelCount = 9},
         73,
         1,
         4},
        {"array",
         {.textureType = TLQTextureType2DArray,
          .pixelFormat = RGBA8,
          .width = 300,
          .height = 200,
          .mipmapLevelCount = 9,
          .arrayLength = 4},
         53,
         3,
         4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        auto params = c.parent;
        // The parent is read at the level under test, so its view must take in the whole chain.
        params.viewLevelCount = params.mipmapLevelCount;
        Texture parent(params);
        ASSERT_TRUE(parent.isValid());
        constexpr std::uint64_t gpuBase = 0x100000000;
        const auto size = parent.totalSize(View::gpu);
        std::vector<std::uint8_t> memory(2 * size);  // a view may begin before its level
        // The parent begins in the middle of the memory, and a view that starts below gpuBase
        // falls into the first half. One distance serves for both addresses, as none of these
        // cases allows block tiling, where the two layouts differ.
        const auto place = [&](std::uint64_t gpuAddress) {
            return memory.data() + size + (gpuAddress - gpuBase);
        };
        parent.setAddresses(gpuBase, place(gpuBase));
        const auto headers = gpuBase + parent.metadataOffset(View::gpu);
        if (auto* metadata = parent.compressionMetadata())
            metadata->setAddresses(headers, place(headers));

        // The last slice, 3 for the array of 4, so that a view which ignored the slice would write
        // to the wrong place.
        const std::uint32_t slice = params.arrayLength - 1;
        ASSERT_TRUE(blitTextureViewAllowed(parent, c.level));
        auto view = createTextureViewForBlit(
            parent, {.pixelFormat = c.viewFormat, .usage = read, .slice = slice, .level = c.level});
        ASSERT_TRUE(view.isValid());
        // View and parent must share their metadata, or the parent would read the written pixels
        // by an outdated description.
        EXPECT_EQ(view.metadataAddress(), parent.metadataAddress());
        // The view keeps the GPU address that it was created with and gains the pointer through
        // which its bytes are written.
        view.setAddresses(view.gpuAddress(), place(view.gpuAddress()));
        if (auto* metadata = view.compressionMetadata())
            metadata->setAddresses(headers, place(headers));

        const auto level = parent.levelSize(c.level);
        // Sizes are counted in blocks, rounded up. Level 1 of the BC1 texture is 500 x 300 pixels,
        // so 125 x 75 blocks of 8 bytes make 75000 bytes.
        const auto columns =
            (level.width + parent.format.blockWidth - 1) / parent.format.blockWidth;
        const auto rows =
            (level.height + parent.format.blockHeight - 1) / parent.format.blockHeight;
        std::vector<std::uint8_t> written(std::size_t{columns} * rows * c.bytesPerElement);
        // The fixed seed gives the same bytes in each run.
        std::mt19937 random(1);
        for (auto& byte : written) byte = std::uint8_t(random());
        auto found = written;
        // Cleared so that a read which delivers nothing cannot pass.
        std::fill(found.begin(), found.end(), 0);
        // The view has the level as its level 0 and the slice as its slice 0, measured in
        // elements. The parent is read with its own slice, level and pixels.
        view.writeRegion({0, 0, 0, columns, rows}, 0, 0, {written.data()});
        parent.readRegion({0, 0, 0, level.width, level.height}, slice, c.level, {found.data()});
        EXPECT_TRUE(found == written);
    }
}

// ---- Contents

struct Contents {
    const char* name;
    TextureParams params;
    std::uint32_t bytesPerElement;

    // GoogleTest finds this function by the type of its argument and prints the name of the case
    // instead of the raw bytes of the struct.
    friend void PrintTo(const Contents& c, std::ostream* out) { *out << c.name; }
};

// No width or height here is a power of two, so rounding and padding take part in each case, and
// the smaller levels seldom divide evenly.
const Contents contents[] = {
    {"linear", {.pixelFormat = RGBA8, .width = 37, .height = 21, .bytesPerRow = 160}, 4},
    {"twiddled",
     {.memoryOrder = Order::twiddled,
      .pixelFormat = RGBA8,
      .width = 100,
      .height = 60,
      .mipmapLevelCount = 7},
     4},
    {"tiled", {.pixelFormat = RGBA8, .width = 300, .height = 200, .mipmapLevelCount = 9}, 4},
    {"tiled blocks", {.pixelFormat = BC1, .width = 516, .height = 300, .mipmapLevelCount = 10}, 8},
    {"ASTC", {.pixelFormat = ASTC5x5, .width = 500, .height = 333, .mipmapLevelCount = 9}, 16},
    {"compressed",
     {.pixelFormat = RGBA8,
      .usage = TLQTextureUsageShaderRead,
      .width = 300,
      .height = 200,
      .mipmapLevelCount = 9},
     4},
    {"compressed cube array",
     {.textureType = TLQTextureTypeCubeArray,
      .pixelFormat = RGBA16F,
      .usage = TLQTextureUsageShaderRead,
      .width = 40,
      .height = 40,
      .mipmapLevelCount = 6,
      .arrayLength = 2},
     8},
    {"array",
     {.textureType = TLQTextureType2DArray,
      .pixelFormat = R8,
      .width = 130,
      .height = 129,
      .mipmapLevelCount = 8,
      .arrayLength = 3},
     1},
    {"volume",
     {.textureType = TLQTextureType3D,
      .pixelFormat = RGBA8,
      .width = 70,
      .height = 66,
      .depth = 5,
      .mipmapLevelCount = 7},
     4},
    {"block tiled",
     {.memoryOrder = Order::twiddled,
      .pixelFormat = RGBA8,
      .width = 300,
      .height = 257,
      .mipmapLevelCount = 9,
      .allowBlockTiling = true},
     4},
    {"block-tiled ASTC",
     {.memoryOrder = Order::twiddled,
      .pixelFormat = ASTC5x5,
      .width = 777,
      .height = 500,
      .mipmapLevelCount = 9,
      .allowBlockTiling = true},
     16},
    {"block tiled, long",
     {.memoryOrder = Order::twiddled,
      .pixelFormat = RGBA16F,
      .width = 1500,
      .height = 70,
      .mipmapLevelCount = 9,
      .allowBlockTiling = true},
     8},
    {"block-tiled depth and stencil, compressed",
     {.memoryOrder = Order::twiddled,
      .pixelFormat = TLQPixelFormatDepth32Stencil8,
      .usage = TLQTextureUsageShaderRead,
      .width = 300,
      .height = 257,
      .mipmapLevelCount = 9,
      .allowBlockTiling = true},
     4},
};

/// Every level of every slice keeps what was written to it.
void expectLevelsApart(Texture& texture, std::uint32_t bytesPerElement) {
    const auto description = texture.describe();
    // Visits the levels slice by slice, each time with a zeroed buffer of the right size. The
    // region is in pixels but the buffer in blocks, with depth for volumes: 70 x 66 x 5 pixels of
    // 4 bytes need 92400. Both passes rely on the same order of visits.
    const auto eachLevel = [&](auto&& visit) {
        for (std::uint32_t slice = 0; slice < description.sliceCount(); ++slice) {
            for (std::uint32_t level = 0; level < texture.levelCount; ++level) {
                const auto size = texture.levelSize(level);
                const auto& format = texture.format;
                const auto columns = (size.width + format.blockWidth - 1) / format.blockWidth;
                const auto rows = (size.height + format.blockHeight - 1) / format.blockHeight;
                std::vector<std::uint8_t> bytes(std::size_t{columns} * rows * size.depth *
                                                bytesPerElement);
                visit(TextureRegion{0, 0, 0, size.width, size.height, size.depth}, slice, level,
                      bytes);
            }
        }
    };
    std::vector<std::vector<std::uint8_t>> written;
    std::mt19937 random(1);
    // All levels are written before the first is read. If two of them overlapped, the later write
    // would spoil the earlier one, which reading straight back would not show.
    eachLevel([&](const auto& region, auto slice, auto level, auto& bytes) {
        for (auto& byte : bytes) byte = std::uint8_t(random());
        texture.writeRegion(region, slice, level, {bytes.data()});
        written.push_back(bytes);
    });
    std::size_t next = 0;
    eachLevel([&](const auto& region, auto slice, auto level, auto& bytes) {
        texture.readRegion(region, slice, level, {bytes.data()});
        // The counter runs along with the visits and picks the bytes that the first pass stored
        // for the same slice and level.
        EXPECT_TRUE(bytes == written[next++]) << "slice " << slice << ", level " << level;
    });
}

class TextureContents : public testing::TestWithParam<Contents> {};

/// All levels fit into the texture's size.
TEST_P(TextureContents, EveryLevelHasAPlaceOfItsOwn) {
    auto params = GetParam().params;
    // More levels than any case has, since even 1500 pixels give only 11; the loops go by the
    // texture's own levelCount.
    params.viewLevelCount = 16;
    Texture texture(params);
    ASSERT_TRUE(texture.isValid());
    // Exactly as large as the texture claims to be, without reserve for a level that goes past the
    // end.
    std::vector<std::uint8_t> memory(texture.totalSize(View::backing));
    texture.setAddresses(0x10000, memory.data());
    if (auto* metadata = texture.compressionMetadata()) {
        // The metadata's offset is asked for separately on each side, because block tiling
        // shortens the memory but not what the GPU sees. The pointer must be set before
        // initializeMemory, which fills what it points to.
        metadata->setAddresses(0x10000 + texture.metadataOffset(View::gpu),
                               memory.data() + texture.metadataOffset(View::backing));
        metadata->initializeMemory();
    }
    expectLevelsApart(texture, GetParam().bytesPerElement);
}
INSTANTIATE_TEST_SUITE_P(AllOrders, TextureContents, testing::ValuesIn(contents),
                         [](const auto& info) {
                             // GoogleTest does not take spaces, commas or hyphens in these names,
                             // so they are removed: "block tiled, long" becomes blocktiledlong.
                             // What remains must still differ from case to case.
                             std::string name = info.param.name;
                             std::erase_if(name, [](char c) { return !std::isalnum(c); });
                             return name;
                         });

/// The table lies at the texture's address, behind it a ring of free pages, then the pages.
TEST(SparseTexture, WritesMapThePagesThatTheyNeed) {
    constexpr std::uint64_t page = 16384, gpuBase = 0x100000000;
    // Enough for the largest format: at 64 x 32 pixels a page, RGBA16F takes 10 x 8 pages for
    // level 0 and 5 x 4 for level 1, which is 200 for both layers, and the smaller levels add few.
    constexpr std::uint32_t pageCount = 300;
    for (const std::uint64_t pixelFormat : {RGBA8, RGBA16F, ASTC5x5}) {
        SCOPED_TRACE(pixelFormat);
        Texture texture({.memoryOrder = Order::twiddled,
                         .textureType = TLQTextureType2DArray,
                         .pixelFormat = pixelFormat,
                         .compression = never(),
                         .width = 600,
                         .height = 250,
                         .mipmapLevelCount = 10,
                         .arrayLength = 2,
                         .viewLevelCount = 10,
                         .sparsePageBytes = page});
        ASSERT_EQ(texture.sparseTier, SparseTier::pageTable);
        // The table is rounded up to whole pages, and the ring has the page after it. A table of
        // 4096 bytes, for example, puts the ring into page 1, the free pages into 2 to 301, and
        // makes the memory 302 pages long.
        const auto ring = (texture.totalSize(View::backing) + page - 1) / page;
        std::vector<std::uint8_t> memory((ring + 1 + pageCount) * page);
        // Three words, 0, 300 and 301, come before the 300 page numbers. Together they take 1212
        // bytes and stay within the one page kept for the ring.
        std::vector<std::uint32_t> free{0, pageCount, pageCount + 1};
        for (std::uint32_t i = 0; i < pageCount; ++i) {
            // Free pages are listed by GPU address divided by the page size. The base alone gives
            // 262144, so with the ring in page 1 the first entry is 262146.
            free.push_back(std::uint32_t(gpuBase / page + ring + 1 + i));
        }
        std::memcpy(&memory[ring * page], free.data(), 4 * free.size());
        // The texture has to know its ring before the first write, because the table is still all
        // zeros then and the pages come from here.
        texture.sparsePageQueueAddress = gpuBase + ring * page;
        texture.setAddresses(gpuBase, memory.data());
        expectLevelsApart(texture, texture.format.bytesPerElement());
    }
}

}  // namespace
}  // namespace Zarn
