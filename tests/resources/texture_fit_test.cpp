/// What fits: textures that would reach beyond their memory are refused, however they are made, and
/// nothing that an application writes is lost without a word.
#include <cmath>

#include "driver/resources/resource_heap.h"
#include "driver/resources/textures/compression_metadata.h"
#include "platform/runtime/log.h"
#include "tests/resources/runtime_textures.h"

namespace {

using platform::make;

// These numbers go into descriptors as they stand, and the tables below add further formats as
// bare numbers. Changing one here changes what several cases test, and video420 + 3 is asked for
// as a view's format too.
constexpr std::uint64_t R16 = 20, RG8 = 30, RG8Uint = 33, RG32 = 103, RGBA32 = 123, BC7 = 152,
                        stencil = 261, video420 = 500;

struct WhatFits : RuntimeTextures {
    // One MiB in pages of 16 KiB makes 64 pages. ViewsOfSparseTextures counts on that being too
    // few for a texture of 4 MiB, so a larger heap would take away the shortage it waits for.
    Ref<_TLQHeap> heapOfPages() {
        TLQHeapDescriptor descriptor;
        descriptor.type = TLQHeapTypeSparse;
        descriptor.size = 1 << 20;
        descriptor.sparsePageSize = TLQSparsePageSize16;
        return device->newHeapWithDescriptor(&descriptor);
    }
};

// The defaults describe the plainest texture: 64 × 64 pixels of four bytes, so 256 bytes in a row
// and 16384 in total. A case names just what differs from that, and its fields must follow the
// order of declaration, as designated initializers require.
struct Kind {
    std::uint64_t type = TLQTextureType2D, pixelFormat = RGBA8, width = 64, height = 64, depth = 1,
                  levels = 1, samples = 1, arrayLength = 1, footprint = 0;
};

// Fills in what the global function of the same name does not take as an argument. The name here
// hides that one, which is why the call needs its leading colons.
Ref<TLQTextureDescriptor> describe(const Kind& kind) {
    auto descriptor = ::describe(kind.pixelFormat, kind.width, kind.height, kind.levels);
    descriptor->textureType = kind.type;
    descriptor->depth = kind.depth;
    descriptor->sampleCount = kind.samples;
    descriptor->arrayLength = kind.arrayLength;
    descriptor->compressionFootprint = kind.footprint;
    return descriptor;
}

// Each case builds a surface from planes, asks for a texture on its first plane and compares the
// outcome with the table. A refusal must also leave a report, and a texture that is made must
// carry data in each of its slices.
TEST_F(WhatFits, Surfaces) {
    const PaneshPlane rows{.width = 64, .height = 64, .bytesPerRow = 256};
    const PaneshPlane tiles{
        .width = 64, .height = 64, .addressFormat = PaneshAddressFormatTiled, .dataBytes = 16384};
    // Twice the bytes in the first plane push the second one back from 16384 to at least 32768.
    // That is for the last case, where luma has room enough but chroma isn't where the texture
    // would look for it.
    auto roomyTiles = tiles;
    roomyTiles.dataBytes *= 2;
    // A tile of 16 × 16 pixels at four bytes each is 1024 bytes, so this plane matches the default
    // texture exactly. Formats with other pixel sizes are expected to be refused, whether their
    // pixels are larger or smaller.
    const PaneshPlane interchange{.width = 64,
                                  .height = 64,
                                  .addressFormat = PaneshAddressFormatInterchange,
                                  .compressedTileWidth = 16,
                                  .compressedTileHeight = 16,
                                  .bytesPerTile = 1024};
    auto compressed = interchange;
    compressed.compressionType = 2;
    auto smallTiles = compressed;  // as for most formats with this footprint
    smallTiles.compressionFootprint = 1;
    // Three quarters of the 1024 bytes that a full tile takes.
    smallTiles.bytesPerTile = 768;
    auto compressedTiles = tiles;
    compressedTiles.compressionType = 2;
    compressedTiles.compressedTileWidth = compressedTiles.compressedTileHeight = 16;
    compressedTiles.dataBytes *= 4;
    auto lossyTiles = compressedTiles;  // in a form that only other memory has
    lossyTiles.compressionFootprint = 2;
    // Tiles with a chosen side and pixel size, otherwise like the interchange plane. The results
    // are 32 × 32 × 4 = 4096 bytes, 32 × 32 = 1024 and 16 × 16 = 256. Both sides are accepted for
    // pixels of one byte, but 32 is refused for pixels of four.
    const auto tilesOf = [&](std::uint64_t side, std::uint64_t bytes) {
        auto plane = interchange;
        plane.compressedTileWidth = plane.compressedTileHeight = side;
        plane.bytesPerTile = side * side * bytes;
        return plane;
    };
    const auto largeTiles = tilesOf(32, 4), tilesOfBytes = tilesOf(32, 1),
               smallTilesOfBytes = tilesOf(16, 1);
    // A row needs 256 bytes and gets 264, so there is room enough. The refusal has to come from
    // the stride itself.
    auto oddRows = rows;
    oddRows.bytesPerRow = 264;
    // Both textures tried on this plane are smaller than it on each side and need far less than
    // its 1 MiB. The one with 161 × 91 pixels is thus refused for its sides and not for lack of
    // room.
    const PaneshPlane twiddled{.width = 192,
                               .height = 128,
                               .addressFormat = PaneshAddressFormatTwiddled,
                               .dataBytes = 1 << 20};
    // Chroma has half the width and height but two bytes per pixel, so its rows are 64 bytes long
    // like those of luma.
    const PaneshPlane luma{.width = 64, .height = 64, .bytesPerRow = 64},
        chroma{.width = 32, .height = 32, .bytesPerRow = 64};
    constexpr auto array = TLQTextureType2DArray, cube = TLQTextureTypeCube;
    // With rows of 256 bytes, a width of 128 needs 512 and a 65th row would begin at byte 16384,
    // just behind the plane. Too much room can be wrong as well: slices of 16 × 64 pixels take
    // 4096 bytes, but those of the surface are at least 16384 apart, so the second would be sought
    // in the wrong place. Slices of 128 × 64 pixels take 32768 bytes, as much as two planes
    // together, and are refused because a texture may not run from one plane into the next.
    const struct {
        const char* name;
        PaneshPlane plane;
        Kind kind;
        bool fits;
        // Slices of the surface, not of the texture. A cube needs six although its arrayLength
        // stays 1.
        std::uint64_t slices = 1;
        // Planes behind the first one, in order. The texture is still made on plane 0 and has to
        // find its chroma from there.
        std::vector<PaneshPlane> others = {};
    } cases[] = {
        {"rows", rows, {}, true},
        {"rows, wider", rows, {.width = 128}, false},
        {"rows, higher", rows, {.height = 65}, false},
        {"rows, larger pixels", rows, {.pixelFormat = RG32}, false},
        {"rows, slices", rows, {.type = array, .arrayLength = 3}, true, 3},
        {"rows, more slices", rows, {.type = array, .arrayLength = 4}, false, 3},
        {"rows, faces", rows, {.type = cube}, true, 6},
        {"rows, too few faces", rows, {.type = cube}, false, 5},
        {"rows, levels", rows, {.levels = 2}, false},
        {"rows, samples", rows, {.type = TLQTextureType2DMultisample, .samples = 4}, false},
        {"rows, volume", rows, {.type = TLQTextureType3D, .depth = 2}, false},
        {"rows that the GPU cannot count", oddRows, {}, false},
        {"Morton order", twiddled, {.width = 128, .height = 128}, true},
        {"Morton order, other sides", twiddled, {.width = 161, .height = 91}, false},
        {"tiles", tiles, {}, true},
        {"tiles, larger", tiles, {.width = 65}, false},
        {"tiles, levels", tiles, {.levels = 2}, false},
        {"tiles, slices", tiles, {.type = array, .arrayLength = 3}, true, 3},
        {"tiles, small slices", tiles, {.type = array, .width = 16, .arrayLength = 3}, false, 3},
        {"tiles, more slices", tiles, {.type = array, .arrayLength = 4}, false, 3},
        {"tiles, slices as large as two planes",
         tiles,
         {.type = array, .width = 128, .arrayLength = 3},
         false,
         3,
         {tiles}},
        {"interchange", interchange, {}, true},
        {"interchange, larger", interchange, {.width = 65}, false},
        {"interchange, larger pixels", interchange, {.pixelFormat = RG32}, false},
        {"interchange, smaller pixels", interchange, {.pixelFormat = TLQPixelFormatRGB565}, false},
        {"interchange, larger tiles", largeTiles, {}, false},
        {"interchange, larger tiles of bytes", tilesOfBytes, {.pixelFormat = 10}, true},
        {"interchange, smaller tiles of bytes", smallTilesOfBytes, {.pixelFormat = 10}, true},
        {"interchange, larger pixels with losses",
         interchange,
         {.pixelFormat = RG32, .footprint = 1},
         false},
        {"interchange, levels", interchange, {.levels = 2}, false},
        {"compressed", compressed, {}, true},
        {"compressed, larger", compressed, {.height = 128}, false},
        {"compressed, smaller", compressed, {.height = 48}, true},
        {"compressed, headers in another order", compressed, {.width = 32}, false},
        {"compressed, too little room for 10 bits",
         smallTiles,
         {.pixelFormat = TLQPixelFormatRGB10_A2},
         false},
        {"compressed as nobody knows it", lossyTiles, {}, false},
        {"compressed in tiles", compressedTiles, {}, true},
        {"compressed in tiles, slices",
         compressedTiles,
         {.type = array, .arrayLength = 2},
         false,
         2},
        {"interchange, slices", interchange, {.type = array, .arrayLength = 2}, false, 2},
        {"compressed slices", compressed, {.type = array, .arrayLength = 2}, false, 2},
        {"video", luma, {.pixelFormat = video420}, true, 1, {chroma}},
        {"video without chroma", luma, {.pixelFormat = video420}, false},
        {"video in tiles", tiles, {.pixelFormat = video420}, true, 1, {tiles}},
        {"video in tiles, chroma further behind",
         roomyTiles,
         {.pixelFormat = video420},
         false,
         1,
         {tiles}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector planes{c.plane};
        planes.insert(planes.end(), c.others.begin(), c.others.end());
        const auto surface = Panesh::make({.sliceCount = c.slices, .planes = planes});
        ASSERT_TRUE(surface);
        auto descriptor = describe(c.kind);
        // Made before the texture and anew for each case, so that it hears this refusal and none
        // from an earlier case.
        const TLQReportCollector refusals;
        const auto texture = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
        // A mismatch ends the whole test, so the cases after it don't run.
        ASSERT_EQ(texture != nullptr, c.fits);
        if (!texture) {
            EXPECT_FALSE(refusals.reports().empty());
            continue;
        }
        if (c.kind.pixelFormat == video420) {  // as 4:4:4, it would have more chroma
            EXPECT_FALSE(texture->newTextureViewWithPixelFormat(video420 + 3));
        }
        // What is behind the surface's last byte belongs to somebody else; the last slice ends
        // there.
        const auto slices = implOf(*texture).sliceCount();
        for (std::uint64_t slice = 0; slice < slices; ++slice) roundTrip(*texture, 0, slice);
    }
}

/// The CPU and blits find all slices of a cube, so it is made all the same. Views of it say no
/// more.
TEST_F(WhatFits, ProgramsMissSlicesInRows) {
    const auto surface = Panesh::make(
        {.sliceCount = 6, .planes = {{.width = 64, .height = 64, .bytesPerRow = 256}}});
    constexpr auto cube = TLQTextureTypeCube, array = TLQTextureType2DArray;
    const struct {
        Kind kind;
        std::uint64_t usage;
        std::size_t reports;
    } cases[] = {{{.type = cube}, TLQTextureUsageShaderRead, 1},
                 {{.type = TLQTextureType1DArray, .height = 1, .arrayLength = 6}, 0, 1},
                 {{.type = cube}, TLQTextureUsageRenderTarget, 0},
                 {{.type = array, .arrayLength = 6}, TLQTextureUsageShaderRead, 0}};
    for (const auto& [kind, usage, reports] : cases) {
        const TLQReportCollector collector;
        auto descriptor = describe(kind);
        descriptor->usage = usage;
        const auto texture = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
        ASSERT_TRUE(texture);
        // The view comes before the count on purpose: if it reported anything itself, the number
        // below would be one too high.
        EXPECT_TRUE(texture->newTextureViewWithPixelFormat(texture->pixelFormat()));
        EXPECT_EQ(collector.reports().size(), reports) << kind.type << ", " << usage;
    }
}

// The same question for a buffer of 65536 bytes. A default texture takes 16384 of them, so it may
// begin at 49152 but not 16 bytes later, and four layers fill the buffer where five would need
// 81920.
TEST_F(WhatFits, RowsOfBuffers) {
    const auto buffer = device->newBufferWithLength(1 << 16, 0);
    constexpr auto array = TLQTextureType2DArray, texels = TLQTextureTypeTextureBuffer;
    // Some cases are refused although the bytes would suffice. A width of 62 needs 248 bytes of a
    // 250 byte stride, and two samples need 512 × 64 = 32768 bytes. Texel buffers follow other
    // rules: 100 texels accept a stride of 402, which is no multiple of their size, while 16385
    // texels need 65540 bytes, four more than there are.
    const struct {
        const char* name;
        Kind kind;
        std::uint64_t offset, stride;
        bool fits;
    } cases[] = {
        {"rows", {}, 0, 256, true},
        {"to the end", {}, (1 << 16) - 64 * 256, 256, true},
        {"beyond the end", {}, (1 << 16) - 64 * 256 + 16, 256, false},
        {"layers", {.type = array, .arrayLength = 4}, 0, 256, true},
        {"more layers", {.type = array, .arrayLength = 5}, 0, 256, false},
        {"levels", {.levels = 3}, 0, 256, false},
        {"samples", {.type = TLQTextureType2DMultisample, .samples = 2}, 0, 512, false},
        {"volume", {.type = TLQTextureType3D, .depth = 8}, 0, 256, false},
        {"cube", {.type = TLQTextureTypeCube}, 0, 256, false},
        {"cubes", {.type = TLQTextureTypeCubeArray, .arrayLength = 2}, 0, 256, false},
        {"a stride that the GPU cannot count", {.width = 62}, 0, 250, false},
        {"a stride shorter than a row", {}, 0, 240, false},
        {"an offset that the GPU cannot count", {}, 3, 256, false},
        {"texels", {.type = texels, .width = 100, .height = 1}, 16, 402, true},
        {"texels, the row too short", {.type = texels, .width = 100, .height = 1}, 0, 16, false},
        {"texels beyond the end", {.type = texels, .width = 16385, .height = 1}, 0, 0, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto texture =
            buffer->newTextureWithDescriptor(describe(c.kind).get(), c.offset, c.stride);
        ASSERT_EQ(texture != nullptr, c.fits);
        // The last layer is the one that ends furthest back, so writing it shows that the end is
        // where the check assumed it. Without layers this is slice 0.
        if (texture) roundTrip(*texture, 0, c.kind.arrayLength - 1);
    }
}

/// A view shows pixels where its parent has them, or it isn't made.
TEST_F(WhatFits, Views) {
    constexpr auto flat = TLQTextureType2D, array = TLQTextureType2DArray,
                   cube = TLQTextureTypeCube, volume = TLQTextureType3D,
                   samples = TLQTextureType2DMultisample;
    // Pixels of equal size are needed but not enough. RG8 and R16 both have two bytes, yet with a
    // footprint of 2 the view as R16 is refused and the one as RG8Uint is made.
    const struct {
        const char* name;
        Kind parent;
        std::uint64_t pixelFormat, type;
        bool fits;
    } cases[] = {
        {"the same size", {}, 54, flat, true},
        {"larger pixels", {.pixelFormat = R8}, RGBA32, flat, false},
        {"smaller pixels", {}, R8, flat, false},
        {"blocks as pixels", {.pixelFormat = BC7}, RGBA32, flat, false},
        {"other blocks", {.pixelFormat = ASTC4x4}, BC7, flat, true},
        {"smaller blocks", {.pixelFormat = 200}, ASTC4x4, flat, false},
        {"faces", {.type = cube}, RGBA8, array, true},
        {"layers as a volume", {.type = array, .arrayLength = 2}, RGBA8, volume, false},
        {"a slice of a volume", {.type = volume, .depth = 4}, RGBA8, flat, false},
        {"pixels for samples", {.type = samples, .samples = 4}, RGBA8, flat, false},
        {"stencil", {.pixelFormat = depthStencil}, stencil, flat, true},
        {"colours of a stencil", {.pixelFormat = depthStencil}, R8, flat, false},
        {"alpha as a stencil", {.pixelFormat = 550}, stencil, flat, false},
        {"the same tiles", {.pixelFormat = RG8, .footprint = 2}, RG8Uint, flat, true},
        {"larger tiles", {.pixelFormat = RG8, .footprint = 2}, R16, flat, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        auto descriptor = describe(c.parent);
        // Added to the usage that the descriptor already has, so that a refusal below is not for
        // want of this permission.
        descriptor->usage |= TLQTextureUsagePixelFormatView;
        const auto parent = device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(parent);
        // Flat, volume and multisample views are asked for with one slice, the others with as many
        // as the parent has. A cube seen as an array thus gets six, and the round trip below tries
        // the sixth.
        const auto slices = c.type == flat || c.type == volume || c.type == samples
                                ? 1
                                : implOf(*parent).sliceCount();
        const auto view =
            parent->newTextureViewWithPixelFormat(c.pixelFormat, c.type, {0, 1}, {0, slices});
        ASSERT_EQ(view != nullptr, c.fits);
        if (view) roundTrip(*view, 0, slices - 1);
    }

    // Compressed levels keep the form that they are stored in.
    const auto parent = device->newTextureWithDescriptor(describe({}).get());
    // Without compressed levels the rest would prove nothing, hence the fatal check.
    ASSERT_NE(implOf(*parent).compressedLevelCount(), 0u);
    const auto view = parent->newTextureViewWithPixelFormat(TLQPixelFormatR32I);
    ASSERT_TRUE(view);
    // Written through the view and read through the parent with 64 × 4 = 256 bytes per row. If the
    // two disagreed about how the level is stored, the bytes would come back changed.
    const auto written = roundTrip(*view);
    std::vector<std::uint8_t> read(written.size());
    parent->getBytes(read.data(), 256, 0, {{0, 0, 0}, {64, 64, 1}}, 0, 0);
    EXPECT_TRUE(read == written);
}

// Nine levels take 256 pixels down to one, so the smallest levels are part of the request.
// Memoryless storage has nothing that pages could back and is refused, while private storage
// without a CPU mapping is accepted.
TEST_F(WhatFits, SparseTexturesThatTheCPUDoesNotSee) {
    const auto sparse = [&](std::uint64_t options) {
        auto descriptor = describe({.width = 256, .height = 256, .levels = 9});
        descriptor->resourceOptions = options;
        descriptor->placementSparsePageSize = TLQSparsePageSize16;
        return device->newTextureWithDescriptor(descriptor.get());
    };
    EXPECT_FALSE(sparse(TLQResourceOptionsStorageModeMemoryless));
    const auto unseen =
        sparse(TLQResourceOptionsStorageModePrivate | TLQResourceOptionsNoCPUMapping);
    ASSERT_TRUE(unseen);
    EXPECT_EQ(unseen->sparseTextureTier(), 2u);
}

/// An entry for each page, and pages as large as the device says, whether the texture is compressed
/// or should even have losses. It begins as if it were not compressed.
TEST_F(WhatFits, PageTables) {
    const auto heap = heapOfPages();
    for (const std::uint64_t footprint : {0, 1, 3}) {
        const auto descriptor = describe(
            {.pixelFormat = RGBA32, .width = 1024, .height = 1024, .footprint = footprint});
        descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        const auto texture = heap->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(texture);
        const auto& impl = implOf(*texture);
        ASSERT_NE(impl.compressedLevelCount(), 0u);
        constexpr std::uint64_t pages = 1024, entryBytes = 8;
        EXPECT_EQ(impl.getPlaneSize(Zarn::View::gpu, 0, false), pages * entryBytes);
        // The application plans its mappings with the device's answer, so the texture has to cut
        // its pages in the same way.
        const auto tile =
            device->sparseTileSizeWithTextureType(TLQTextureType2D, RGBA32, 1, TLQSparsePageSize16);
        EXPECT_EQ(impl.sparseTile().width, tile.width);
        EXPECT_EQ(impl.sparseTile().height, tile.height);
        EXPECT_EQ(*impl.compressionMetadata()->plane(0).texture.cpuAddress(), 0xFF);
    }
}

/// Depth and stencil targets have pages of the application's, like other textures.
TEST_F(WhatFits, PagesOfDepthTargets) {
    for (const std::uint64_t format : {250, 252, 253, 260}) {
        const auto descriptor = describe({.pixelFormat = format, .width = 256, .height = 256});
        descriptor->usage = TLQTextureUsageRenderTarget;
        descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
        descriptor->placementSparsePageSize = TLQSparsePageSize16;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(texture) << format;
        EXPECT_EQ(texture->sparseTextureTier(), 1u);
    }
}

/// Views find the pages of their texture, or there are none.
TEST_F(WhatFits, ViewsOfSparseTextures) {
    const auto heap = heapOfPages();
    const auto blocks = heap->newTextureWithDescriptor(
        describe({.pixelFormat = ASTC4x4, .width = 256, .height = 256, .levels = 3}).get());
    ASSERT_TRUE(blocks);
    for (const std::uint64_t level : {0, 1}) {
        // A block of ASTC4x4 and a pixel of RGBA32 both have 16 bytes, so the format is no
        // obstacle. In a sparse texture level 0 alone can be seen this way, whereas
        // BlitViewsOfBlocksHaveAllTilesOfTheirLevel gets such a view of level 1 from an ordinary
        // one.
        EXPECT_EQ(blocks->newCompressedTextureViewWithPixelFormat(RGBA32, TLQTextureType2D, level,
                                                                  0) != nullptr,
                  level == 0);
    }
    const auto ordinary = describe({.width = 256, .height = 256});
    ordinary->sparseSurfaceDefaultValue = 1;
    const auto pixels = heap->newTextureWithDescriptor(ordinary.get());
    const auto view = pixels->newTextureViewWithPixelFormat(
        RGBA8, TLQTextureType2D, {0, 1}, {0, 1},
        TLQTextureSwizzleChannels{.red = TLQTextureSwizzleBlue, .blue = TLQTextureSwizzleRed});
    ASSERT_TRUE(view);
    EXPECT_EQ(view->sparseSurfaceDefaultValue(), 1u);
    // Red and blue are exchanged in the view, but copies by the CPU move bytes as they are. The
    // parent must therefore return exactly what was written, without the exchange.
    const auto written = roundTrip(*view);
    std::vector<std::uint8_t> read(written.size());
    pixels->getBytes(read.data(), 1024, 0, {{0, 0, 0}, {256, 256, 1}}, 0, 0);
    EXPECT_TRUE(read == written);
    // The view with a swizzle names no heap, while a plain view in the parent's format names the
    // parent's.
    EXPECT_FALSE(view->heap());
    EXPECT_EQ(pixels->newTextureViewWithPixelFormat(RGBA8)->heap(), heap.get());

    // The heap has a quarter of these pages.
    ordinary->width = ordinary->height = 1024;
    // The descriptor is used again with larger sides. At 4 MiB the texture needs 256 pages, and
    // making it succeeds; the shortage shows when it is written.
    const auto large = heap->newTextureWithDescriptor(ordinary.get());
    std::string log;
    // The sink refers to a local string, so it has to be removed before the test returns. A fatal
    // check between here and its removal would leave it behind.
    platform::setLogSink([&](platform::LogLevel, std::string_view text) { log += text; });
    const std::vector<std::uint8_t> content(4 << 20, 9);
    large->replaceRegion({{0, 0, 0}, {1024, 1024, 1}}, 0, 0, content.data(), 4096, 0);
    platform::setLogSink(nullptr);
    // The search is for part of the message, so rewording that part in the driver means changing
    // it here.
    EXPECT_NE(log.find("not all pixels"), std::string::npos) << log;
}

// Level 1 of 257 × 512 pixels is 128 × 256, or 32 × 64 blocks. Halving the 65 blocks of level 0
// and rounding up gives 33 instead, and the view has to use that number to agree with the tiles in
// memory.
TEST_F(WhatFits, BlitViewsOfBlocksHaveAllTilesOfTheirLevel) {
    for (const auto pixelFormat : {BC7, ASTC4x4}) {
        const auto texture =
            device->newTextureWithDescriptor(::describe(pixelFormat, 257, 512, 10).get());
        const auto written = roundTrip(*texture, 1);
        auto& impl = implOf(*texture);
        ASSERT_TRUE(impl.isLevelTiled(1));
        const auto view = Zarn::createTextureViewForBlit(impl, {.pixelFormat = RGBA32, .level = 1});
        // 65 blocks leave 33 in level 1, which takes two tiles in a row.
        EXPECT_EQ(view.levelSize(1).width, 33u);
        if (pixelFormat != ASTC4x4) continue;
        const auto blocks =
            texture->newCompressedTextureViewWithPixelFormat(RGBA32, TLQTextureType2D, 1, 0);
        ASSERT_TRUE(blocks);
        std::vector<std::uint8_t> read(written.size());
        // The 32 blocks of a row at 16 bytes each make 512 bytes. The view shows level 1 of the
        // texture as its own level 0.
        blocks->getBytes(read.data(), 512, 0, {{0, 0, 0}, {32, 64, 1}}, 0, 0);
        EXPECT_TRUE(read == written);
    }
}

/// Textures that the CPU writes are only compressed in ways that it can write.
TEST_F(WhatFits, WritesArriveWhateverTheFormat) {
    const struct {
        Kind kind;
        std::uint64_t footprint;
    } cases[] = {
        {{.pixelFormat = TLQPixelFormatR10X6F}, 0},
        {{.pixelFormat = TLQPixelFormatSRG10X12F}, 0},
        {{.pixelFormat = TLQPixelFormatR12X4U}, 0},
        {{.pixelFormat = TLQPixelFormatPQR10X6U}, 0},
        {{.type = TLQTextureType2DMultisample, .samples = 4}, 0},
        {{.levels = 7}, 2},                        // not in the form that levels have
        {{.pixelFormat = TLQPixelFormatR16F}, 3},  // losses would leave nearly nothing
        {{.pixelFormat = TLQPixelFormatR32F, .levels = 7}, 3},
        {{.pixelFormat = R16}, 1},
        {{.pixelFormat = TLQPixelFormatR12X4U}, 3},
    };
    for (const auto& c : cases) {
        // Two pairs of cases share a format and look alike in this trace; the footprint and the
        // kind tell them apart.
        SCOPED_TRACE(c.kind.pixelFormat);
        auto descriptor = describe(c.kind);
        descriptor->compressionMode = TLQTextureCompressionModeAlways;
        descriptor->compressionFootprint = c.footprint;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(texture);
        roundTrip(*texture);
        // Applications reserve room in a heap by the device's answer, so the texture may take less
        // than that but not more.
        EXPECT_LE(implOf(*texture).totalSize(Zarn::View::backing),
                  device->heapTextureSizeAndAlignWithDescriptor(descriptor.get()).size);
        const auto layout = device->newTextureLayoutWithDescriptor(descriptor.get(), false);
        const auto image = imageOf(*texture, 0);
        std::vector<std::uint8_t> memory(layout->size()), read(image.size());
        const auto written = noise(image.size());
        // Comes before the first copy, because the copies work on memory that is already laid out
        // as a texture.
        layout->initializeTextureMemory(memory.data());
        layout->copyFromLinearBytes(written.data(), 0, image.rowBytes, 0, memory.data(), 0, 0,
                                    image.region);
        layout->copyFromTextureMemory(memory.data(), 0, 0, image.region, read.data(), 0,
                                      image.rowBytes, 0);
        EXPECT_TRUE(read == written);
    }
}

// The counterpart to the test above: here losses are wanted, and the test limits them from both
// sides.
TEST_F(WhatFits, PhotographsLoseLittle) {
    auto descriptor = describe({});
    descriptor->compressionMode = TLQTextureCompressionModeAlways;
    descriptor->compressionFootprint = 3;
    const auto texture = device->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(texture);
    // Light that falls from one side, and grain.
    auto photograph = noise(64 * 256);
    for (std::size_t i = 0; i < photograph.size(); ++i) {
        // Grain gives 0 to 15 and the column adds 3 × 0 to 3 × 63 = 189. The largest value is 204,
        // so nothing wraps around in a byte, which would put hard edges into the picture.
        photograph[i] = std::uint8_t(photograph[i] % 16 + 3 * (i / 4 % 64));
    }
    const TLQRegion whole{{0, 0, 0}, {64, 64, 1}};
    texture->replaceRegion(whole, 0, 0, photograph.data(), 256, 0);
    std::vector<std::uint8_t> seen(photograph.size());
    texture->getBytes(seen.data(), 256, 0, whole, 0, 0);
    double loss = 0;
    for (std::size_t i = 0; i < seen.size(); ++i) {
        // The bytes are widened to int before they are subtracted, so a negative difference is
        // squared correctly. Dividing each term by the count makes the sum a mean.
        loss += std::pow(photograph[i] - seen[i], 2) / double(seen.size());
    }
    // A loss of exactly 0 would mean that the footprint was ignored.
    EXPECT_GT(loss, 0);  // half the memory
    EXPECT_LT(loss, 7);  // of 255 squared, or 39.7 dB
}

TEST_F(WhatFits, ToolsLearnOfNewTextures) {
    std::vector<platform::TraceEvent> events;
    platform::setTraceSink([&](const auto& event) { events.push_back(event); });
    const auto texture = device->newTextureWithDescriptor(describe({.width = 100}).get());
    // Removed before the checks, since a fatal one would return while the sink still refers to the
    // local vector. The texture outlives the sink, so its end can't add an event.
    platform::setTraceSink(nullptr);
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].eventClass, 0x80u);
    EXPECT_EQ(events[0].code, 0x60u);
    EXPECT_EQ(events[0].words[0], texture->_res.globalID);
    // The low 14 bits hold the width less one, so 100 is stored as 99.
    EXPECT_EQ(events[0].words[1] & 0x3FFF, 99u);
}

}  // namespace
