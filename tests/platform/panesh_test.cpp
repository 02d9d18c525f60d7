/*
 * Checks how Panesh lays out slices and planes in one memory, what it answers about planes, which
 * descriptions it refuses and how it counts locks. Panesh::make gives a surface or null, so the
 * tests assert the result before they hand the raw pointer to the functions that ask about it.
 */
#include "platform/panesh/panesh.h"

#include <gtest/gtest.h>

namespace {

char* bytes(void* address) { return static_cast<char*>(address); }

TEST(Panesh, PlanesBeginOnPagesAndHeadersFollowTheirTiles) {
    const PaneshPlane luminance{.width = 100,
                                .height = 70,
                                .addressFormat = PaneshAddressFormatInterchange,
                                .compressionType = 3,
                                .compressedTileWidth = 32,
                                .compressedTileHeight = 32,
                                .bytesPerTile = 1024};
    PaneshPlane colour = luminance;
    colour.width = 50;
    colour.height = 35;
    const auto surface = Panesh::make({.sliceCount = 2, .planes = {luminance, colour}});
    ASSERT_TRUE(surface);
    // Tiles that are partly covered count in full: 100 / 32 gives 4 and 70 / 32 gives 3. These 12
    // tiles of 1024 bytes are the 12 * 1024 bytes in front of the headers below.
    EXPECT_EQ(PaneshGetWidthInCompressedTilesOfPlane(surface.get(), 0), 4u);
    EXPECT_EQ(PaneshGetHeightInCompressedTilesOfPlane(surface.get(), 0), 3u);

    auto* first = bytes(PaneshGetBaseAddressOfPlane(surface.get(), 0));
    EXPECT_EQ(bytes(PaneshGetBaseAddressOfCompressedTileHeaderRegionOfPlane(surface.get(), 0)),
              first + 12 * 1024);
    // The lowest address at which the next plane may begin. It moves on through the planes of one
    // slice before the next slice, so regions that overlap or come in another order fail.
    char* end = first;
    for (std::uint64_t slice = 0; slice < 2; ++slice) {
        for (std::uint64_t plane = 0; plane < 2; ++plane) {
            auto* data = bytes(PaneshGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(
                surface.get(), slice, plane));
            auto* headers = bytes(PaneshGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(
                surface.get(), slice, plane));
            EXPECT_GE(data, end);
            EXPECT_EQ((data - first) % 16384, 0);
            EXPECT_GT(headers, data);
            end = headers + 32;
        }
    }
    // The headers of the last plane have to fit into the memory as well.
    EXPECT_LE(end, first + surface->memory().size);
}

TEST(Panesh, APlaneThatIsNotThereHasNoExtent) {
    const auto surface = Panesh::make({.planes = {{.width = 8, .height = 8, .bytesPerRow = 32}}});
    ASSERT_TRUE(surface);
    EXPECT_EQ(PaneshGetHeightOfPlane(surface.get(), 0), 8u);
    EXPECT_EQ(PaneshGetHeightOfPlane(surface.get(), 1), 0u);
    // The largest index must be refused too, and not wrap around to a plane that exists.
    EXPECT_EQ(PaneshGetBytesPerRowOfPlane(surface.get(), ~0ull), 0u);
}

TEST(Panesh, SizesThatNobodyCanAddUpAreRefused) {
    // Two rows of 2^63 bytes are 2^64, which wraps to 0 in 64 bits. Below, the number of slices
    // overflows in the same way, and a surface without planes is refused as well.
    EXPECT_FALSE(Panesh::make({.planes = {{.width = 8, .height = 2, .bytesPerRow = 1ull << 63}}}));
    EXPECT_FALSE(Panesh::make({.sliceCount = ~0ull, .planes = {{.height = 1, .bytesPerRow = 64}}}));
    EXPECT_FALSE(Panesh::make({}));

    // All slices of sixteen such planes are 2^64 bytes: only the small plane would seem to count.
    std::vector<PaneshPlane> planes(16, {.width = 1 << 16,
                                         .height = 1 << 16,
                                         .compressedTileWidth = 1,
                                         .compressedTileHeight = 1,
                                         .bytesPerTile = 1 << 16});
    // Each large plane has 2^32 tiles of 2^16 bytes, so 2^48 bytes. Sixteen of them in 2^12 slices
    // make 2^(48 + 4 + 12) = 2^64, which wraps to 0 and leaves the 256 bytes per slice of this
    // plane.
    planes.push_back({.width = 8, .height = 8, .bytesPerRow = 32});
    EXPECT_FALSE(Panesh::make({.sliceCount = 1 << 12, .planes = planes}));
}

TEST(Panesh, AnUnlockNeedsItsLock) {
    const auto surface = Panesh::make({.planes = {{.width = 8, .height = 8, .bytesPerRow = 32}}});
    ASSERT_TRUE(surface);
    EXPECT_EQ(PaneshLockPlane(surface.get(), 0, PaneshLockReadOnly, nullptr), 0);
    EXPECT_EQ(surface->lockCount(), 1);
    EXPECT_EQ(PaneshUnlockPlane(surface.get(), 0, PaneshLockReadOnly, nullptr), 0);
    // Locks of a plane and of the whole surface share one count. An unlock too many reports an
    // error and leaves the count at 0 instead of -1.
    EXPECT_NE(PaneshUnlock(surface.get(), 0, nullptr), 0);
    EXPECT_EQ(surface->lockCount(), 0);
}

}  // namespace
