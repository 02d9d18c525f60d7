/// Textures as applications make them, through the device: whatever they lie in, what is written
/// comes back, and the GPU finds the same bytes.
#include "tests/resources/runtime_textures.h"

#include <atomic>
#include <cstring>
#include <thread>

#include "driver/resources/resource_heap.h"
#include "driver/resources/textures/texture_binding.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gpu/arena.h"

namespace {

using platform::make;

// Drives textures through the device, heaps, buffers, surfaces, views and view pools, and compares
// what comes back with what was written. Most checks go through the CPU calls of the fixture.
// Where the GPU's side matters, a test reads the entries of the image-state pool, looks at the
// memory behind an address, or lets a blit copy texels into a buffer. Such a buffer may be read
// only after the command buffer has completed.
struct TexturesAtWork : RuntimeTextures {
    /// The first bytes behind the address in the texture's entry of the image-state pool.
    std::vector<std::uint8_t> throughGPU(const GantrelTellanTexture& texture, std::size_t count) {
        // The low 32 bits of the identifier are the index into the pool, and the second word of
        // the state holds the address. An address the arena cannot map gives an empty vector,
        // which then fails the comparison in the caller.
        const auto state = device->impl()->pools->imageStates.read<Zarn::ImageState>(
            std::uint32_t(texture.uniqueIdentifier()));
        const auto address = Zarn::ImageMemory::fromRaw(state[1]).get<Zarn::ImageMemory::Address>();
        const auto* bytes = platform::gpu::arena().cpu(address, count);
        if (!bytes) return {};
        return {bytes, bytes + count};
    }
};

TEST_F(TexturesAtWork, WhatIsWrittenComesBackFromEveryLayout) {
    // The defaults describe a plain 2D texture in shared storage that must not be compressed, so a
    // case names only what differs from that.
    struct Case {
        const char* name;
        std::uint64_t pixelFormat, width, height, levels;
        std::uint64_t type = TLQTextureType2D;
        std::uint64_t compressionMode = TLQTextureCompressionModeNever, footprint = 0;
        std::uint64_t storage = TLQResourceOptionsStorageModeShared;
    };
    constexpr auto compressed = TLQTextureCompressionModeAlways;
    const Case cases[] = {
        {"small", RGBA8, 20, 10, 1},
        {"tiled", RGBA8, 200, 150, 8},
        {"compressed", RGBA8, 200, 150, 8, TLQTextureType2D, compressed},
        {"compressed and private", RGBA8, 200, 150, 1, TLQTextureType2D, compressed, 0,
         TLQResourceOptionsStorageModePrivate | TLQResourceOptionsMapForCPU},
        {"array", TLQPixelFormatRGBA16F, 70, 70, 2, TLQTextureType2DArray},
        {"cube", R8, 64, 64, 7, TLQTextureTypeCube},
        {"blocks", ASTC4x4, 100, 60, 7},
        {"texture buffer", RGBA8, 5000, 1, 1, TLQTextureTypeTextureBuffer},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        auto descriptor = describe(test.pixelFormat, test.width, test.height, test.levels);
        descriptor->textureType = test.type;
        descriptor->compressionMode = test.compressionMode;
        descriptor->compressionFootprint = test.footprint;
        descriptor->resourceOptions = test.storage;
        if (test.type == TLQTextureType2DArray) descriptor->arrayLength = 3;
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(texture);
        // Faces count as slices of their own, so the last slice of a cube is its last face. For
        // the array, whose length is 3, the layers count as well.
        const auto slices = implOf(*texture).faceCount() * descriptor->arrayLength;
        // The far corner of the layout goes first and the first image second, because the GPU's
        // view below is compared with level 0 of slice 0. With one level and one slice both calls
        // hit the same image, which does no harm as their noise is equal.
        roundTrip(*texture, test.levels - 1, slices - 1);
        const auto written = roundTrip(*texture);
        // Compressed memory need not hold the texels as they were written. In the other layouts
        // the first element lies right at the address of the texture, so that one element can be
        // compared whatever the order of the rest.
        if (test.compressionMode != compressed) {
            const auto element = implOf(*texture).format.bytesPerElement();
            EXPECT_EQ(throughGPU(*texture, element),
                      std::vector(written.begin(), written.begin() + element));
        }
    }
}

TEST_F(TexturesAtWork, MemoryFromElsewhere) {
    auto descriptor = describe(RGBA8, 50, 40);
    descriptor->compressionMode = TLQTextureCompressionModeNever;

    // 40 rows of 256 bytes, behind 256 bytes that the texture leaves out: 10496 bytes in all.
    const auto buffer = device->newBufferWithLength(40 * 256 + 256, 0);
    ASSERT_TRUE(buffer);
    const auto rows = make<ZarnFenworFamilyTexture>();
    ASSERT_TRUE(rows->initWithBuffer(buffer.get(), descriptor.get(), 256, 256));
    const auto written = roundTrip(*rows);
    const auto* contents = static_cast<std::uint8_t*>(buffer->contents());
    // An application's row has 50 * 4 = 200 bytes, but the buffer's rows are 256 apart. The second
    // row is thus at 200 in the noise and at 256 + 256 = 512 in the buffer.
    EXPECT_TRUE(std::equal(written.begin() + 200, written.begin() + 400, contents + 512));
    // A texture over a buffer refers to the buffer's resource instead of having memory of its own.
    EXPECT_EQ(rows->_res.driverWord, &buffer->_res);
    // These rows would end beyond the buffer: 40 rows of 256 bytes take 10240 of its 10496 bytes,
    // which leaves no room for 8192 more.
    EXPECT_FALSE(
        make<ZarnFenworFamilyTexture>()->initWithBuffer(buffer.get(), descriptor.get(), 8192, 256));

    auto heapDescriptor = make<TLQHeapDescriptor>();
    heapDescriptor->size = 1 << 20;
    const auto heap = device->newHeapWithDescriptor(heapDescriptor.get());
    ASSERT_TRUE(heap);
    const auto first = heap->newTextureWithDescriptor(descriptor.get());
    const auto second = heap->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(first && second);
    // Both textures are alive at once, so the heap may not hand out the same place twice.
    EXPECT_NE(first->gpuAddress(), second->gpuAddress());
    roundTrip(*first);
    roundTrip(*second);
    const auto need = device->heapTextureSizeAndAlignWithDescriptor(descriptor.get());
    // The 50 by 40 texels of 4 bytes take 8000 bytes; alignment and padding may only add to that.
    EXPECT_GE(need.size, 50u * 40 * 4);
    EXPECT_EQ(first->gpuAddress() % need.align, 0u);

    // The same descriptor now asks for a texture without memory, so the textures of the heap that
    // need memory had to be made before.
    descriptor->resourceOptions = TLQResourceOptionsStorageModeMemoryless;
    descriptor->usage = TLQTextureUsageRenderTarget;
    const auto none = device->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(none);
    EXPECT_TRUE(none->isMemoryless());
    EXPECT_EQ(implOf(*none).gpuAddress(), 0xEEEE0000u);
    std::uint32_t pixel = 5;
    none->getBytes(&pixel, 4, 0, {{0, 0, 0}, {1, 1, 1}}, 0, 0);
    // Reading leaves the destination as it was, so the 5 from above survives.
    EXPECT_EQ(pixel, 5u);
    EXPECT_FALSE(none->newTextureViewWithPixelFormat(RGBA8));
    const auto used = heap->usedSize();
    const auto noneOfHeap = heap->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(noneOfHeap);
    EXPECT_EQ(noneOfHeap->heap(), heap.get());
    // A memoryless texture names the heap it came from but takes no room in it.
    EXPECT_EQ(heap->usedSize(), used);
}

/// Where the heap has just the room that the device asks for.
TEST_F(TexturesAtWork, FitWhereTheirSizeSays) {
    for (const std::uint64_t format : {70, 250, 252, 253, 260}) {
        const auto descriptor = describe(format, 40000, 1);
        descriptor->textureType = TLQTextureTypeTextureBuffer;
        // The size asked for here becomes the whole size of the heap. If the answer were smaller
        // than what creation really needs, the texture would not fit at offset 0.
        const auto need = device->heapTextureSizeAndAlignWithDescriptor(descriptor.get());
        const auto heapDescriptor = make<TLQHeapDescriptor>();
        heapDescriptor->type = TLQHeapTypePlacement;
        heapDescriptor->size = need.size;
        const auto heap = device->newHeapWithDescriptor(heapDescriptor.get());
        ASSERT_TRUE(heap) << format;
        EXPECT_TRUE(heap->newTextureWithDescriptor(descriptor.get(), 0)) << format;
    }
}

/// Those that have memory of their own do: their compression headers start out there.
TEST_F(TexturesAtWork, OfPrivateHeapsAreOutOfReach) {
    const auto descriptor = describe(RGBA8, 8, 8);
    descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    const auto heapDescriptor = make<TLQHeapDescriptor>();
    // The heap has to have the same storage mode as the texture that is taken from it.
    heapDescriptor->resourceOptions = descriptor->resourceOptions;
    heapDescriptor->size = 1 << 16;
    const auto heap = device->newHeapWithDescriptor(heapDescriptor.get());
    const auto texture = heap->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(texture);
    // The collector starts after the texture exists, so the list below covers just the two calls.
    // Each must report once, in this order, and go no further.
    const TLQReportCollector reports;
    std::uint32_t texel = 0;
    texture->replaceRegion({{}, {1, 1, 1}}, 0, 0, &texel, 4, 0);
    texture->getBytes(&texel, 4, 0, {{}, {1, 1, 1}}, 0, 0);
    EXPECT_EQ(reports.reports(),
              (std::vector<std::string>{"replaceRegion: the CPU cannot reach the texture",
                                        "getBytes: the CPU cannot reach the texture"}));
}

TEST_F(TexturesAtWork, HaveNoMoreSamplesThanTheDeviceSupports) {
    auto descriptor = describe(RGBA8, 64, 64);
    descriptor->textureType = TLQTextureType2DMultisample;
    for (const std::uint64_t samples : {2, 4, 8}) {
        descriptor->sampleCount = samples;
        // Creation and the device's own answer must agree, so the test holds whether or not a
        // device supports 8 samples.
        EXPECT_EQ(bool(device->newTextureWithDescriptor(descriptor.get())),
                  device->supportsSampleCount(samples));
    }
}

TEST_F(TexturesAtWork, SurfacesKeepTheirLayout) {
    auto descriptor = describe(RGBA8, 64, 64);
    // 64 pixels of 4 bytes fill the 256 bytes of a row. With no padding between rows, the whole
    // plane can be compared with the noise in one piece.
    const auto plain = Panesh::make({.planes = {{.width = 64, .height = 64, .bytesPerRow = 256}}});
    const auto rows = device->newTextureWithDescriptor(descriptor.get(), plain.get(), 0);
    ASSERT_TRUE(rows);
    const auto written = roundTrip(*rows);
    EXPECT_EQ(
        std::memcmp(PaneshGetBaseAddressOfPlane(plain.get(), 0), written.data(), written.size()),
        0);
    // The surface has one plane, so plane 1 does not exist.
    EXPECT_FALSE(device->newTextureWithDescriptor(descriptor.get(), plain.get(), 1));

    // A tile of 16 by 16 pixels with 4 bytes each has 1024 bytes, so bytesPerTile leaves room for
    // a tile at its full size.
    const PaneshPlane lossless{.width = 64,
                               .height = 64,
                               .addressFormat = PaneshAddressFormatInterchange,
                               .compressionType = 2,
                               .compressedTileWidth = 16,
                               .compressedTileHeight = 16,
                               .bytesPerTile = 1024};
    const auto compressed = Panesh::make({.planes = {lossless}});
    const auto tiles = device->newTextureWithDescriptor(descriptor.get(), compressed.get(), 0);
    ASSERT_TRUE(tiles);
    roundTrip(*tiles);
    // The surface has fixed its layout already; a descriptor that asks for this footprint
    // contradicts it and gets no texture.
    descriptor->compressionFootprint = 3;
    EXPECT_FALSE(device->newTextureWithDescriptor(descriptor.get(), compressed.get(), 0));
}

TEST_F(TexturesAtWork, StencilsOfSurfacesHaveRowsOfTheirOwn) {
    // Three times the 64 bytes that a row of stencils needs, and different from the 256 of the
    // depth plane. Using either of those as the stride would put the second row in the wrong
    // place.
    constexpr std::uint64_t stencilRow = 192;
    const auto surface =
        Panesh::make({.planes = {{.width = 64, .height = 64, .bytesPerRow = 256},
                                 {.width = 64, .height = 64, .bytesPerRow = stencilRow}}});
    const auto descriptor = describe(depthStencil, 64, 64);
    const auto texture = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
    ASSERT_TRUE(texture);
    const auto stencil = texture->newTextureViewWithPixelFormat(TLQPixelFormatDepth32Stencil8View);
    ASSERT_TRUE(stencil);
    const auto written = roundTrip(*stencil);
    const auto* const plane =
        static_cast<const std::uint8_t*>(PaneshGetBaseAddressOfPlane(surface.get(), 1));
    // Row by row, because the noise is packed at 64 bytes a row while the plane steps by 192: row
    // 2 is at 128 in one and at 384 in the other.
    for (std::size_t y = 0; y < 64; ++y) {
        EXPECT_EQ(std::memcmp(plane + y * stencilRow, &written[64 * y], 64), 0) << y;
    }
}

/// Whoever asks for none gets that of the surface.
TEST_F(TexturesAtWork, TellHowTheirColoursAreConverted) {
    const auto surface = Panesh::make({.pixelFormat = 0x34323066,  // "420f"
                                       .yCbCrMatrix = 7,
                                       .planes = {{.width = 64, .height = 64, .bytesPerRow = 64},
                                                  {.width = 32, .height = 32, .bytesPerRow = 64}}});
    const auto descriptor = describe(TLQPixelFormatYCBCR8_420_2PLANE, 64, 64);
    // A descriptor's 0 is the case of asking for none and yields 8. That is not the 7 which the
    // surface carries, so its number is not passed on unchanged. A 7 in the descriptor itself
    // comes back as 7.
    for (const auto& [wanted, found] : {std::pair{0u, 8u}, std::pair{7u, 7u}}) {
        descriptor->colorSpaceConversionMatrix = wanted;
        const auto texture = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
        ASSERT_TRUE(texture);
        EXPECT_EQ(texture->colorSpaceConversionMatrix(), found);
    }
}

/// As in an atlas of glyphs, to which the CPU adds one while the GPU draws others.
TEST_F(TexturesAtWork, TheGPUSeesWhatLiesBesideAWrite) {
    const auto atlas = device->newTextureWithDescriptor(describe(RGBA8, 64, 64).get());
    // Without a compressed level the test would prove nothing: what matters is that neighbouring
    // texels may share compressed data.
    ASSERT_NE(implOf(*atlas).compressedLevelCount(), 0u);
    const auto glyphs = roundTrip(*atlas);
    // Columns 0 to 4 stay as they are and columns 5 to 13 are rewritten. The regions touch but do
    // not overlap, so the noise in glyphs remains the right answer for the old part.
    constexpr TLQRegion old{{0, 0, 0}, {5, 64, 1}}, added{{5, 0, 0}, {9, 64, 1}};
    std::atomic<bool> isDone = false;
    std::thread writer([&] {
        // A new seed each time changes the texels, so the compressed data beside the old glyphs
        // keeps changing as well.
        for (std::uint32_t i = 0; !isDone; ++i) {
            atlas->replaceRegion(added, 0, 0, noise(9 * 64 * 4, i).data(), 9 * 4, 0);
        }
    });
    const auto queue = device->newCommandQueue();
    const auto seen = device->newBufferWithLength(5 * 64 * 4, 0);
    const auto* const texels = static_cast<const std::uint8_t*>(seen->contents());
    unsigned disturbed = 0;
    for (int i = 0; i < 300; ++i) {
        const auto commands = queue->commandBuffer();
        const auto blits = commands->blitCommandEncoder();
        blits->copyFromTexture(atlas.get(), 0, 0, old.origin, old.size, seen.get(), 0, 5 * 4, 0, 0);
        blits->endEncoding();
        commands->commit();
        // The buffer is reused by the next copy and holds the result of this one only once the
        // commands are done.
        commands->waitUntilCompleted();
        for (std::size_t row = 0; row < 64; ++row) {
            // A copied row has 5 * 4 = 20 bytes, a row of the atlas 64 * 4 = 256. Differences are
            // counted, not asserted, since leaving the test here would destroy a thread that is
            // still joinable and end the process.
            disturbed += !std::equal(texels + row * 20, texels + row * 20 + 20, &glyphs[row * 256]);
        }
    }
    // The writer loops until it sees this, so the flag has to be set before the join.
    isDone = true;
    writer.join();
    EXPECT_EQ(disturbed, 0u);
}

TEST_F(TexturesAtWork, SparseTexturesTakePagesFromTheirHeap) {
    auto heapDescriptor = make<TLQHeapDescriptor>();
    heapDescriptor->size = 1 << 20;
    heapDescriptor->type = TLQHeapTypeSparse;
    heapDescriptor->sparsePageSize = TLQSparsePageSize16;
    auto heap = device->newHeapWithDescriptor(heapDescriptor.get());
    ASSERT_TRUE(heap);
    auto descriptor = describe(RGBA8, 256, 256, 9);
    const auto texture = heap->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(texture);
    EXPECT_EQ(texture->sparseTextureTier(), 2u);
    EXPECT_EQ(texture->heap(), heap.get());
    // Creating the texture takes no pages; they come with the first write to a region.
    EXPECT_EQ(heap->usedSize(), 0u);
    roundTrip(*texture);
    roundTrip(*texture, 8);
    // Level 0 has 256 * 256 * 4 = 262144 bytes, which is 16 pages of 16384. Level 8, a single
    // texel, adds one more.
    EXPECT_EQ(heap->usedSize(), 17u * 16384);
    const auto view = texture->newTextureViewWithPixelFormat(RGBA8);
    ASSERT_TRUE(view);
    // Gives up the test's own reference to the heap. The pages must stay usable through the view,
    // which is written and read next.
    heap = nullptr;
    roundTrip(*view);
}

TEST_F(TexturesAtWork, ViewsShowPartsOfTheirParent) {
    auto descriptor = describe(RGBA8, 128, 128, 8);
    descriptor->textureType = TLQTextureType2DArray;
    descriptor->arrayLength = 12;
    descriptor->compressionMode = TLQTextureCompressionModeAlways;
    const auto parent = device->newTextureWithDescriptor(descriptor.get());
    ASSERT_TRUE(parent);
    // Written before the view exists, so the view has to find these bytes in the parent's memory.
    const auto written = roundTrip(*parent, 1, 7);
    // The ranges are a start and a count: levels 1 and 2 of slice 7. Level 0 and slice 0 of the
    // view are therefore level 1 and slice 7 of the parent, an image of 64 by 64.
    const auto view =
        parent->newTextureViewWithPixelFormat(RGBA8, TLQTextureType2D, {1, 2}, {7, 1});
    ASSERT_TRUE(view);
    std::vector<std::uint8_t> read(written.size());
    view->getBytes(read.data(), 256, 0, {{0, 0, 0}, {64, 64, 1}}, 0, 0);
    EXPECT_EQ(read, written);
    // A view has an entry of its own in the pool, though it shares the memory and refers to the
    // parent's resource.
    EXPECT_NE(view->uniqueIdentifier(), parent->uniqueIdentifier());
    EXPECT_EQ(view->_res.driverWord, &parent->_res);

    const auto cubes =
        parent->newTextureViewWithPixelFormat(RGBA8, TLQTextureTypeCubeArray, {0, 8}, {0, 12});
    ASSERT_TRUE(cubes);
    // Twelve slices make two cubes of six faces.
    EXPECT_EQ(cubes->arrayLength(), 2u);
    // Both ranges run over the end: levels 1 to 8 where the last is 7, and slice 12 where the last
    // is 11.
    EXPECT_FALSE(parent->newTextureViewWithPixelFormat(RGBA8, TLQTextureType2D, {1, 8}, {0, 1}));
    EXPECT_FALSE(parent->newTextureViewWithPixelFormat(RGBA8, TLQTextureType2D, {0, 1}, {12, 1}));

    auto depth = describe(depthStencil, 64, 64);
    depth->textureType = TLQTextureType2DArray;
    depth->arrayLength = 3;
    depth->usage = TLQTextureUsageRenderTarget;
    const auto both = device->newTextureWithDescriptor(depth.get());
    ASSERT_TRUE(both);
    const auto layer =
        both->newTextureViewWithPixelFormat(depthStencil, TLQTextureType2D, {0, 1}, {1, 1});
    ASSERT_TRUE(layer);
    // The stencil is reached through one view and through a view of that view. Both must add up to
    // slice 1 of the parent: an offset lost or applied twice on the way would give another
    // address.
    for (const auto& shown : {layer, layer->newTextureViewWithPixelFormat(depthStencil)}) {
        const auto stencil =
            shown->newTextureViewWithPixelFormat(TLQPixelFormatDepth32Stencil8View);
        ASSERT_TRUE(stencil);
        EXPECT_EQ(implOf(*stencil).gpuAddress(), implOf(*both).getGPUVirtualAddress(1, 0, 0, 1));
    }
}

TEST_F(TexturesAtWork, ViewPoolsHoldTheWordsOfTexturesThatNeedNotLive) {
    const auto texture = device->newTextureWithDescriptor(describe(RGBA8, 64, 64, 7).get());
    auto& entries = device->impl()->pools->imageStates;
    const auto imageOf = [&](std::uint64_t identifier) {
        return entries.read<Zarn::ImageState>(std::uint32_t(identifier));
    };
    // Kept from before the large pool is made, to show that the entry of a living texture keeps
    // its words when the pool's storage changes.
    const auto before = imageOf(texture->uniqueIdentifier());

    auto descriptor = make<TLQTextureViewPoolDescriptor>();
    Ref<TLQError> error;
    // A descriptor as it is made, with no count of views set, is refused, and the error says so.
    EXPECT_FALSE(device->newTextureViewPoolWithDescriptor(descriptor.get(), &error));
    ASSERT_TRUE(error);
    EXPECT_EQ(error->description, "Could not create texture view pool");
    descriptor->resourceViewCount = 40000;
    const auto pool = device->newTextureViewPoolWithDescriptor(descriptor.get());
    ASSERT_TRUE(pool);
    EXPECT_EQ(imageOf(texture->uniqueIdentifier()), before);  // at its new place

    // The last entry has not been set, so it shows what an empty one looks like.
    const auto null = imageOf(pool->baseResourceID() + 39999);
    EXPECT_EQ(imageOf(pool->setTextureView(texture.get(), 5)), before);
    // Indices end at 39999. One past that sets nothing and answers 0 instead of an identifier.
    EXPECT_EQ(pool->setTextureView(texture.get(), 40000), 0u);
    auto lastLevel = make<TLQTextureViewDescriptor>();
    lastLevel->pixelFormat = RGBA8;
    // A texture of 64 by 64 with 7 levels ends at level 6, the single texel.
    lastLevel->levels = {6, 1};
    lastLevel->slices = {0, 1};
    const auto view = imageOf(pool->setTextureView(texture.get(), lastLevel.get(), 6));
    EXPECT_EQ(Zarn::ImageShape::fromRaw(view[0]).get<Zarn::ImageShape::FirstLevel>(), 6u);
    // Level 7 does not exist. The entry then holds the null words, not a view of something else.
    lastLevel->levels = {7, 1};
    EXPECT_EQ(imageOf(pool->setTextureView(texture.get(), lastLevel.get(), 7)), null);

    // Entries 5, 6 and 7 go to 6, 7 and 8. Copied upwards one by one, entry 5 would overwrite 6
    // before that was read and end up in all three places; the checks below want before, view and
    // null.
    pool->copyResourceViewsFromPool(pool.get(), {5, 3}, 6);  // onto itself
    EXPECT_EQ(imageOf(pool->baseResourceID() + 6), before);
    EXPECT_EQ(imageOf(pool->baseResourceID() + 7), view);
    EXPECT_EQ(imageOf(pool->baseResourceID() + 8), null);
    // Entries 39999 and 40000 are asked for, but the second is past the end, so the copy is
    // refused and answers 0.
    EXPECT_EQ(pool->copyResourceViewsFromPool(pool.get(), {39999, 2}, 0), 0u);
}

TEST_F(TexturesAtWork, ViewPoolsCopyRangesThatOverlap) {
    constexpr std::uint64_t count = 40000;  // more than lie side by side
    const auto descriptor = make<TLQTextureViewPoolDescriptor>();
    descriptor->resourceViewCount = count;
    const auto pool = device->newTextureViewPoolWithDescriptor(descriptor.get());
    ASSERT_TRUE(pool);
    auto& entries = device->impl()->pools->imageStates;
    const auto base = std::uint32_t(pool->baseResourceID());
    std::vector<std::uint64_t> expected(count);
    // The index goes into all three parts of an entry, so a copy that moves one part but forgets
    // or misplaces another shows up below.
    for (std::uint32_t i = 0; i < count; ++i) {
        expected[i] = i;
        entries.writeAll(base + i, Zarn::ImageState{i}, Zarn::PixelBackEndState{0, i},
                         std::uint64_t(i));
    }
    // The default seed makes the same twenty copies in each run.
    std::minstd_rand random;
    for (int i = 0; i < 20; ++i) {
        // The length is below count, so neither remainder is by zero, and both ranges end inside
        // the pool. Lengths of this order often make source and target overlap, in either
        // direction.
        const auto length = random() % count, from = random() % (count - length),
                   to = random() % (count - length);
        pool->copyResourceViewsFromPool(pool.get(), {from, length}, to);
        // The vector is the model: memmove gives the result of copying by way of a separate
        // buffer, which the pool has to match.
        std::memmove(&expected[to], &expected[from], length * sizeof expected[0]);
    }
    for (std::uint32_t i = 0; i < count; ++i) {
        ASSERT_EQ(entries.read<Zarn::ImageState>(base + i)[0], expected[i]) << i;
        ASSERT_EQ(entries.read<Zarn::PixelBackEndState>(base + i, 1)[1], expected[i]) << i;
        ASSERT_EQ(entries.read<std::uint64_t>(base + i, 2), expected[i]) << i;
    }
}

TEST_F(TexturesAtWork, BlocksOfALevelAsPixels) {
    const auto parent = device->newTextureWithDescriptor(describe(ASTC4x4, 100, 60, 7).get());
    ASSERT_TRUE(parent);
    // Level 2 has 25 by 15 pixels, which round up to 7 by 4 blocks of 16 bytes.
    const auto written = roundTrip(*parent, 2);
    const auto view = parent->newCompressedTextureViewWithPixelFormat(TLQPixelFormatRGBA32UI,
                                                                      TLQTextureType2D, 2, 0);
    ASSERT_TRUE(view);
    // Each block becomes one pixel. The count must come from the level's size in pixels: halving
    // the 25 by 15 blocks of level 0 twice would give 6 by 3 and lose the blocks at the edges.
    EXPECT_EQ(view->width(), 7u);
    EXPECT_EQ(view->height(), 4u);
    const auto shape = Zarn::ImageShape::fromRaw(implOf(*view).imageState()[0]);
    EXPECT_EQ(shape.get<Zarn::ImageShape::LastColumn>(), 6u);
    std::vector<std::uint8_t> read(written.size());
    view->getBytes(read.data(), 7 * 16, 0, {{0, 0, 0}, {7, 4, 1}}, 0, 0);
    EXPECT_EQ(read, written);
    // A pixel has to be as large as a block. RGBA8 has 4 bytes and a block 16, so there is no such
    // view.
    EXPECT_FALSE(parent->newCompressedTextureViewWithPixelFormat(RGBA8, TLQTextureType2D, 2, 0));
}

TEST_F(TexturesAtWork, MipmapsAreMeansOfFourPixels) {
    for (const bool compressed : {false, true}) {
        auto descriptor = describe(R8, 150, 70, 8);
        descriptor->compressionMode =
            compressed ? TLQTextureCompressionModeAlways : TLQTextureCompressionModeNever;
        // The same image is tried in both forms, since the averages must not depend on how the
        // texels are stored.
        const auto texture = device->newTextureWithDescriptor(descriptor.get());
        ASSERT_TRUE(texture);
        const auto source = roundTrip(*texture);
        texture->generateMipmapLevel(1, 0);
        std::vector<std::uint8_t> mipmap(75 * 35);
        texture->getBytes(mipmap.data(), 75, 0, {{0, 0, 0}, {75, 35, 1}}, 1, 0);
        for (std::size_t y = 0; y < 35; ++y) {
            for (std::size_t x = 0; x < 75; ++x) {
                // The upper left of the four pixels. With one byte per pixel and 150 to a row, 150
                // and 151 are the two below. Both sides of level 0 are even, so the last group, at
                // 148 and 68, still lies inside.
                const auto* pixel = &source[2 * y * 150 + 2 * x];
                // The sum is divided once and rounds down; rounding in two steps could differ by
                // one.
                ASSERT_EQ(mipmap[y * 75 + x], (pixel[0] + pixel[1] + pixel[150] + pixel[151]) / 4);
            }
        }
    }
    // One pixel wide, so there is no second column to average and a mean covers two rows: 1 and 2
    // give 1, 5 and 8 give 6, 255 and 254 give 254. Looking for a right neighbour would leave the
    // image.
    const auto column = device->newTextureWithDescriptor(describe(R8, 1, 8, 4).get());
    const std::uint8_t source[] = {1, 2, 5, 8, 255, 254, 0, 0};
    column->replaceRegion({{0, 0, 0}, {1, 8, 1}}, 0, 0, source, 1, 0);
    column->generateMipmapLevel(1, 0);
    std::uint8_t half[4];
    column->getBytes(half, 1, 0, {{0, 0, 0}, {1, 4, 1}}, 1, 0);
    EXPECT_EQ(std::vector(half, half + 4), (std::vector<std::uint8_t>{1, 6, 254, 0}));
}

TEST_F(TexturesAtWork, LayoutsPrepareMemoryThatBecomesATexture) {
    auto descriptor = describe(ASTC4x4, 64, 64);
    const auto layout = device->newTextureLayoutWithDescriptor(descriptor.get(), true);
    ASSERT_TRUE(layout);
    EXPECT_EQ(layout->copyGranularity().width, 4u);
    // The buffer is exactly as large as the layout says, so nothing of the texture may lie beyond
    // that.
    const auto buffer = device->newBufferWithLength(layout->size(), 0);
    auto* memory = buffer->contents();
    // 64 by 64 pixels are 16 by 16 blocks of 16 bytes, hence rows of 256 bytes.
    const auto blocks = noise(16 * 16 * 16);
    const TLQRegion whole{{0, 0, 0}, {64, 64, 1}};
    // The order counts: the memory is initialized, then filled, and marked by
    // finalizeTextureMemory at the end. Until it is marked, no texture can be made of it with a
    // row length of 0.
    layout->initializeTextureMemory(memory);
    layout->copyFromLinearBytes(blocks.data(), 0, 256, 0, memory, 0, 0, whole);

    const auto texture = make<ZarnFenworFamilyTexture>();
    EXPECT_FALSE(make<ZarnFenworFamilyTexture>()->initWithBuffer(buffer.get(), descriptor.get(), 0,
                                                                 0));  // unmarked
    layout->finalizeTextureMemory(memory);
    ASSERT_TRUE(texture->initWithBuffer(buffer.get(), descriptor.get(), 0, 0));
    std::vector<std::uint8_t> read(blocks.size());
    texture->getBytes(read.data(), 256, 0, whole, 0, 0);
    EXPECT_EQ(read, blocks);

    // A surface can carry such a texture to another process.
    descriptor = describe(RGBA8, 100, 100);
    const auto properties = device->copyPaneshSharedTextureProperties(descriptor.get());
    // The surface is made with the properties and with the size they name, so that the device can
    // recognise the layout when it opens the plane.
    const auto surface = Panesh::make(
        {.creationProperties = properties,
         .planes = {{.width = 100,
                     .height = 100,
                     .dataBytes = properties.at(kPaneshAllocSize).as<std::uint64_t>()}}});
    ASSERT_TRUE(surface);
    const auto shared = device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
    ASSERT_TRUE(shared);
    roundTrip(*shared);
}

TEST_F(TexturesAtWork, LieAlikeForAllWhoShareThem) {
    const auto sizeOf = [&](std::uint64_t footprint, std::uint64_t storageMode) {
        const auto descriptor = describe(RGBA8, 128, 128, 4);
        descriptor->compressionFootprint = footprint;
        descriptor->resourceOptions = storageMode;
        const auto properties = device->copyPaneshSharedTextureProperties(descriptor.get());
        return properties.at(kPaneshAllocSize).as<std::uint64_t>();
    };
    for (const std::uint64_t footprint : {0, 1, 2, 3}) {
        // One side may open the memory as shared and the other as private. If the storage mode
        // changed the size, they would disagree about the layout of the same bytes.
        EXPECT_EQ(sizeOf(footprint, TLQResourceOptionsStorageModeShared),
                  sizeOf(footprint, TLQResourceOptionsStorageModePrivate))
            << footprint;
    }
}

TEST_F(TexturesAtWork, ShowTheSameToAllWhoShareThem) {
    constexpr std::uint64_t usages[] = {0, TLQTextureUsageShaderRead, TLQTextureUsageShaderWrite,
                                        TLQTextureUsageRenderTarget};
    for (const auto makers : usages) {
        // Made anew for each maker, because the inner loop changes its fields.
        const auto descriptor = describe(RGBA8, 128, 128);
        descriptor->usage = makers;
        const auto properties = device->copyPaneshSharedTextureProperties(descriptor.get());
        const auto size = properties.at(kPaneshAllocSize).as<std::uint64_t>();
        const auto surface =
            Panesh::make({.creationProperties = properties,
                          .planes = {{.width = 128, .height = 128, .dataBytes = size}}});
        // The texture that writes lives only to the end of this statement, so the bytes have to
        // remain in the surface for the readers.
        const auto written =
            roundTrip(*device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0));
        for (const auto readers : usages) {
            // The reader's descriptor differs from the maker's in usage, optimization and
            // footprint. The layout has to come from the surface, or the bytes would be read in
            // the wrong order. The value of readers serves as a footprint merely to vary it.
            descriptor->usage = readers;
            descriptor->allowGPUOptimizedContents = readers != 0;
            descriptor->compressionFootprint = readers;
            const auto texture =
                device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0);
            ASSERT_TRUE(texture);
            // Opening the surface must not write what it found into the caller's descriptor.
            EXPECT_EQ(descriptor->compressionMode, TLQTextureCompressionModeDefault);
            std::vector<std::uint8_t> read(written.size());
            texture->getBytes(read.data(), 512, 0, {{}, {128, 128, 1}}, 0, 0);
            EXPECT_TRUE(read == written) << makers << ' ' << readers;
        }
    }
}

/// What little room makes the CPU round, the GPU finds as it is.
TEST_F(TexturesAtWork, CarriedLayersAreRounded) {
    const auto descriptor = describe(RGBA8, 40, 40);
    descriptor->textureType = TLQTextureType2DArray;
    descriptor->arrayLength = 2;
    descriptor->compressionMode = TLQTextureCompressionModeAlways;
    descriptor->compressionFootprint = 3;
    const auto properties = device->copyPaneshSharedTextureProperties(descriptor.get());
    const auto size = properties.at(kPaneshAllocSize).as<std::uint64_t>();
    std::vector<Ref<GantrelTellanTexture>> textures;
    // What planes say of themselves does not matter.
    for (const auto order : {PaneshAddressFormatLinear, PaneshAddressFormatTiled}) {
        const auto surface = Panesh::make({.creationProperties = properties,
                                           .planes = {{.width = 40,
                                                       .height = 40,
                                                       .addressFormat = order,
                                                       .compressionType = 2,
                                                       .compressedTileWidth = 16,
                                                       .compressedTileHeight = 16,
                                                       .dataBytes = size}}});
        // The local reference to the surface ends with this pass, so the texture has to keep the
        // memory alive.
        textures.push_back(device->newTextureWithDescriptor(descriptor.get(), surface.get(), 0));
    }
    const auto buffer = device->newBufferWithLength(size, 0);
    // The third texture has the same layout in a plain buffer, with a row length of 0 as for
    // prepared memory.
    textures.push_back(buffer->newTextureWithDescriptor(descriptor.get(), 0, 0));

    const auto queue = device->newCommandQueue();
    for (const auto& texture : textures) {
        ASSERT_TRUE(texture);
        constexpr TLQRegion whole{{}, {40, 40, 1}};
        auto texels = noise(40 * 160, 1);
        texture->replaceRegion(whole, 0, 0, texels.data(), 160, 0);
        // Reads over the noise on purpose. The footprint may not hold the noise exactly, so the
        // rounded texels that the CPU gets back are what the GPU must see; roundTrip would fail
        // here as it expects the input itself.
        texture->getBytes(texels.data(), 160, 0, whole, 0, 0);

        const auto seen = device->newBufferWithLength(texels.size(), 0);
        const auto commands = queue->commandBuffer();
        const auto blits = commands->blitCommandEncoder();
        blits->copyFromTexture(texture.get(), 0, 0, {}, whole.size, seen.get(), 0, 160, 0, 0);
        blits->endEncoding();
        commands->commit();
        commands->waitUntilCompleted();
        // Rows are 40 * 4 = 160 bytes on both sides without padding, so one comparison covers the
        // image.
        EXPECT_EQ(std::memcmp(seen->contents(), texels.data(), texels.size()), 0);
    }
}

}  // namespace
