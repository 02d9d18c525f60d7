/*
 * Turns a slice, level, plane and origin of a texture into what blits work with: addresses, sizes
 * in elements, and views in a format that keeps the texels intact. For a view, aliasOf decides how
 * texels may be reinterpreted, formatOf makes a format of that, and viewOf builds the texture from
 * it by way of describeView. Places count levels from the first one that the texture shows, while
 * addresses and sizes need them counted in the layout, so these go through layoutLevel. No state
 * is kept between calls.
 */
#include "driver/blit/texture_place.h"

#include "driver/blit/blit_launch.h"
#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/texture_access/interchange_memory.h"
#include "driver/texture_access/sparse_layout.h"

namespace Zarn {

const Texture& BlitTexturePlace::impl() const { return *texture.impl(); }

// Level 1 of a texture that shows its layout from level 2 on is the layout's level 3.
std::uint32_t BlitTexturePlace::layoutLevel() const { return impl().params.baseLevel + level; }

TexturePlace BlitTexturePlace::inLayout(std::uint32_t depthSlice) const {
    return {slice, layoutLevel(), depthSlice, plane};
}

TLQSize BlitTexturePlace::levelSize() const {
    const auto size = impl().levelSize(layoutLevel());
    return {size.width, size.height, size.depth};
}

std::uint32_t BlitTexturePlace::texelBytes() const {
    return impl().format.planeBytesPerElement[plane] * impl().params.sampleCount;
}

// Only z of the origin enters the address. Columns and rows are left to the caller, as fillTexture
// does when it adds origin.x itself.
BlitMemory BlitTexturePlace::memory(std::uint64_t depthSlice) const {
    return {&texture, impl().getGPUVirtualAddress(slice, layoutLevel(),
                                                  std::uint32_t(origin.z + depthSlice), plane)};
}

// With a page table the result names the table's entry instead of the texels, together with the
// byte offset inside the page.
BlitElement BlitTexturePlace::element(std::uint64_t depthSlice) const {
    if (!impl().hasPageTable()) return {memory(depthSlice)};
    const auto size = sparseSizeOf(impl().describe());
    const auto inTail = get_level_offset_within_tail(size, layoutLevel());
    // Volumes are looked up by depth slice, all others by array slice.
    const auto tableSlice = impl().isVolume() ? origin.z + depthSlice : slice;
    // Small levels share the pages of the tail, so their offset is split into whole pages and a
    // rest. With pages of 16384 bytes, an offset of 20000 moves one entry on and leaves 3616
    // bytes.
    const auto entry = sparseLevel(size, std::uint32_t(tableSlice), layoutLevel()).firstEntry +
                       inTail / size.pageBytes;
    return {
        {&texture, impl().gpuAddress() + SparsePageEntry::place(entry) * sizeof(SparsePageEntry)},
        true,
        std::uint32_t(inTail % size.pageBytes)};
}

bool BlitTexturePlace::isCompressed() const {
    // Compressed levels come first in the layout: a count of 3 means levels 0, 1 and 2.
    return layoutLevel() < impl().compressedLevelCount();
}

bool BlitTexturePlace::needsItsChannels() const {
    const auto& texture = impl();
    // Holds for uncompressed levels too, once the texture has compressed ones that are not
    // lossless.
    const bool liesBehindLossyLevels = texture.compressedLevelCount() != 0 &&
                                       texture.footprint(plane) != ZarnTextureFootprint::lossless;
    return isCompressed() || liesBehindLossyLevels ||
           texture.layout.order == ZarnHardwareTextureMemoryOrder::interchange;
}

bool BlitTexturePlace::isLossy() const {
    return isCompressed() && impl().footprint(plane) != ZarnTextureFootprint::lossless;
}

// ---- Sizes

TLQSize sizeInside(const Texture& texture, TLQSize size) {
    // Array slices are chosen by the place, not by the depth, so loops over the depth run once for
    // anything but a volume.
    if (!texture.isVolume()) size.depth = 1;
    if (texture.layout.dimension == ZarnHardwareTextureDimension::d1) size.height = 1;
    return size;
}

BlitRegion regionOf(const Texture& texture, const TLQSize& size) {
    const auto& format = texture.format;
    // A block that is only partly covered counts: 10 texels in blocks of 4 make 3 elements.
    return {std::uint32_t(divideUp(size.width, format.blockWidth)),
            std::uint32_t(divideUp(size.height, format.blockHeight))};
}

BlitElements elementsAt(const BlitTexturePlace& place) {
    const auto& format = place.impl().format;
    // Rounds down, so an origin inside a block names that block: 9 in blocks of 4 gives 2.
    return {std::uint32_t(place.origin.x / format.blockWidth),
            std::uint32_t(place.origin.y / format.blockHeight)};
}

// ---- Formats and views

BlitFormatAliasType aliasOf(const BlitTexturePlace& place, BlitFormatAliasType uncompressed) {
    using enum BlitFormatAliasType;
    const auto& texture = place.impl();
    // The order of the cases matters. Losses decide first, even for interchange tiles. Then come
    // the tiles, then textures with any compressed level, also when this level is not one of them.
    // The caller's choice counts only for the rest.
    if (place.isLossy()) return values;
    if (texture.layout.order == ZarnHardwareTextureMemoryOrder::interchange) return inTiles;
    return texture.compressedLevelCount() != 0 ? layout : uncompressed;
}

BlitFormat formatOf(const BlitTexturePlace& place, BlitFormatAliasType alias, bool wide) {
    const auto& texture = place.impl();
    // Views may have other channels than what lies there.
    auto pixelFormat =
        place.needsItsChannels() ? texture.storedFormat() : texture.params.pixelFormat;
    // Numbers of 16 bits are looked for in large tiles, two bytes in small ones.
    constexpr std::uint32_t smallSide = 16;
    // A tile 16 wide is a small one, where the number is moved as RG8UI: the same two bytes, as
    // two channels.
    const bool isNumber = pixelFormat == TLQPixelFormatR16 || pixelFormat == TLQPixelFormatDepth16;
    if (isNumber && texture.layout.order == ZarnHardwareTextureMemoryOrder::interchange &&
        InterchangeTile::of(texture.describe()).width == smallSide) {
        pixelFormat = TLQPixelFormatRG8UI;
    }
    return BlitUtil::getTextureViewFormat({texture.format.planeBytesPerElement[place.plane],
                                           texture.params.sampleCount, pixelFormat, place.plane},
                                          alias, wide);
}

Texture viewOf(const BlitTexturePlace& place, const BlitFormat& format) {
    return viewOf(place, format, place.impl().params.compression);
}

namespace {

// Collects what both kinds of view have in common. Callers may change the result before the
// texture is created from it.
BlitView describeView(const BlitTexturePlace& place, const BlitFormat& format,
                      ZarnTextureCompressionSettings compression) {
    const auto& texture = place.impl();
    BlitView view;
    // The samples are those of the format, not of the texture: if the format folds them into one
    // texel, the view is an ordinary 2D texture.
    view.textureType = texture.isVolume()   ? TLQTextureType3D
                       : format.samples > 1 ? TLQTextureType2DMultisample
                                            : TLQTextureType2D;
    view.pixelFormat = format.pixelFormat;
    view.usage = texture.params.usage;
    view.compression = compression;
    view.colorSpaceConversion = texture.colorSpaceConversion;
    view.slice = place.slice;
    view.level = place.level;
    view.plane = place.plane;
    view.sampleCount = format.samples;
    // The row length in the texture is not enough once there are several planes, so it is asked
    // for by plane, also for plane 0 beside an alpha plane.
    const bool hasOwnRows = place.plane || texture.format.hasAlphaPlane();
    view.bytesPerRow =
        hasOwnRows ? texture.getStride(View::gpu, Units::bytes, place.plane) : texture.bytesPerRow;
    view.cpuCacheMode = texture.params.cpuCacheMode;
    view.surface = texture.params.surface;
    // Planes count from the one that the texture itself shows of the surface.
    view.surfacePlane = texture.params.surfacePlane + place.plane;
    view.surfaceSlice = texture.params.surfaceSlice;
    view.secondSurface = texture.params.secondSurface;
    return view;
}

}  // namespace

Texture viewOf(const BlitTexturePlace& place, const BlitFormat& format,
               ZarnTextureCompressionSettings compression) {
    return createTextureViewForBlit(place.impl(), describeView(place, format, compression));
}

Texture viewOfAllLevels(ZarnFenworFamilyTexture& texture, const BlitFormat& format) {
    const auto& impl = *texture.impl();
    // Described from the first slice and level, then widened: an array type if there are several
    // slices, and wholeResource for the levels.
    auto view = describeView({texture}, format, impl.params.compression);
    if (impl.sliceCount() > 1) view.textureType = TLQTextureType2DArray;
    view.wholeResource = true;
    return createTextureViewForBlit(impl, view);
}

// The order is forced and compression is off, because plain rows have neither tiles nor metadata.
Texture linearTexture(std::uint64_t address, std::uint64_t bytesPerRow, std::uint64_t pixelFormat,
                      std::uint32_t width, std::uint32_t height) {
    TextureParams params;
    params.memoryOrder = ZarnHardwareTextureMemoryOrder::linear;
    params.forceMemoryOrder = true;
    params.pixelFormat = pixelFormat;
    params.compression.set<ZarnTextureCompressionSettings::Off>();
    params.width = width;
    params.height = height;
    params.bytesPerRow = bytesPerRow;
    params.heapOrBufferBacked = true;
    Texture texture(params);
    // Addresses are set only on a valid texture, so callers have to ask isValid() before using the
    // result.
    if (texture.isValid()) texture.setAddresses(address, nullptr);
    return texture;
}

}  // namespace Zarn
