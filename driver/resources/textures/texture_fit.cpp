#include "driver/resources/textures/texture_fit.h"

#include "driver/common/bits.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/texture_access/compressed_formats.h"
#include "driver/texture_access/interchange_memory.h"
#include "driver/texture_access/morton.h"
#include "platform/panesh/panesh.h"

namespace Zarn {
namespace {

using Order = ZarnHardwareTextureMemoryOrder;
using Dimension = ZarnHardwareTextureDimension;

// ---- Surfaces

/// A plane of a surface, as its texture wants it.
struct ShownPlane {
    const Panesh* surface;
    std::uint64_t slice, plane;
    std::uint64_t width, height;  ///< of the texture, in this plane
    std::uint64_t elementBytes;   ///< 0: only the surface knows
};

/// The bytes from the plane's start to what follows it.
std::uint64_t roomOf(const ShownPlane& shown) {
    const auto planes = shown.surface->description().planes.size();
    const auto next = shown.plane + 1 < planes ? shown.surface->place(shown.slice, shown.plane + 1)
                                               : shown.surface->place(shown.slice + 1, 0);
    return next.data - shown.surface->place(shown.slice, shown.plane).data;
}

bool fitsRows(const ShownPlane& shown) {
    const auto stride = PaneshGetBytesPerRowOfPlane(shown.surface, shown.plane);
    return stride % Texture::hardwareRowUnit == 0 && shown.width * shown.elementBytes <= stride &&
           shown.height <= PaneshGetHeightOfPlane(shown.surface, shown.plane) &&
           shown.height * stride <= roomOf(shown);
}

/// The GPU takes tiles for as large as those of the texture's format. Single bytes have tiles of
/// either size, and so has the format with a code for each, unless they are compressed.
bool hasTilesOfFormat(const Texture& texture, std::uint32_t plane) {
    constexpr std::uint64_t smallSide = 16, largeSide = 32;
    const auto& params = texture.params;
    if (texture.format.video) return true;  // whose planes only a surface knows
    const auto elementBytes = texture.format.planeBytesPerElement[plane];
    const auto own = InterchangeTile::of(nullptr, 0, plane, params.pixelFormat, elementBytes);
    const auto tile = InterchangeTile::of(params.surface, params.surfacePlane + plane, plane,
                                          params.pixelFormat, elementBytes);
    const bool hasBothSizes = elementBytes == 1 || (params.pixelFormat == TLQPixelFormatR16 &&
                                                    texture.compressedLevelCount() == 0);
    return tile.width == tile.height &&
           (tile.width == own.width ||
            (hasBothSizes && (tile.width == smallSide || tile.width == largeSide)));
}

/// Whether the tiles of the surface hold all that a format keeps with its losses. For several
/// planes, nothing here says how much that is.
bool hasRoomForLosses(const Texture& texture) {
    const auto coding = macroblockCoding(texture.describe());
    if (!coding) return true;
    const auto* codec = HalvaneCompressionGen2::codecFor(
        coding->format, coding->samples, coding->codecSetting, coding->order, coding->footprint);
    const auto subblocks =
        HalvaneCompressionGen2::SubblockOrderInfo::of(coding->order, coding->samples).count;
    return codec &&
           subblocks * codec->budget <= PaneshGetBytesPerTileDataOfPlane(
                                            texture.params.surface, texture.params.surfacePlane);
}

bool fitsInterchangeTiles(const ShownPlane& shown, bool isLossy) {
    const auto tileWidth = PaneshGetCompressedTileWidthOfPlane(shown.surface, shown.plane);
    const auto tileHeight = PaneshGetCompressedTileHeightOfPlane(shown.surface, shown.plane);
    const auto tileBytes = PaneshGetBytesPerTileDataOfPlane(shown.surface, shown.plane);
    const auto across = PaneshGetWidthInCompressedTilesOfPlane(shown.surface, shown.plane);
    const auto down = PaneshGetHeightInCompressedTilesOfPlane(shown.surface, shown.plane);
    const auto texelBytes = tileWidth * tileHeight * shown.elementBytes;
    // With losses, a tile takes what the surface gives it.
    return (isLossy || texelBytes == 0 || texelBytes == tileBytes) &&
           shown.width <= across * tileWidth && shown.height <= down * tileHeight &&
           across * down * tileBytes <= roomOf(shown);
}

/// Headers lie in Morton order, which a texture counts by its own size: in a smaller one it can be
/// another order than that of the plane.
bool findsHeaders(const Texture& texture, const ShownPlane& shown, std::uint32_t plane) {
    const auto& headers = texture.compressionMetadata()->plane(plane).texture.params;
    const auto orderOf = [](std::uint64_t across, std::uint64_t down) {
        return MortonOrder(ceilLog2(across), ceilLog2(down));
    };
    const auto own = orderOf(headers.width, headers.height);
    const auto theirs =
        orderOf(PaneshGetWidthInCompressedTilesOfPlane(shown.surface, shown.plane),
                PaneshGetHeightInCompressedTilesOfPlane(shown.surface, shown.plane));
    return own.firstPart(headers.width - 1) == theirs.firstPart(headers.width - 1) &&
           own.secondPart(headers.height - 1) == theirs.secondPart(headers.height - 1);
}

/// The last header that a macroblock can have. Levels are rounded up, which would count beyond it.
std::uint64_t endOfHeaders(const Texture& headers) {
    const auto last = headers.levelCount - 1;
    const auto size = headers.levelSize(last);
    const auto slice = headers.getPlaneSize(View::gpu, 0, false) / headers.sliceCount();
    return (headers.sliceCount() - 1) * slice + headers.getLevelOffset(View::gpu, last) +
           nextPowerOfTwo(size.width) * nextPowerOfTwo(size.height) * headers.params.sampleCount *
               headers.format.bytesPerElement();
}

/// Textures of other orders keep their own layout, from the plane's start on.
bool fitsInOneRun(const Texture& texture, const ShownPlane& first) {
    const auto* surface = first.surface;
    const auto place = surface->place(first.slice, first.plane);
    // The GPU finds the second plane where the first one ends.
    if (texture.format.planeCount > 1 &&
        surface->place(first.slice, first.plane + 1).data - place.data !=
            texture.secondPlaneOffset(View::backing)) {
        return false;
    }
    std::uint64_t room = 0;
    for (auto shown = first; shown.plane < first.plane + texture.format.planeCount; ++shown.plane) {
        room += roomOf(shown);
    }
    const std::uint64_t slices = texture.sliceCount(), end = first.slice + slices;
    const bool isInOneSlice = slices == 1 || end > PaneshGetSliceCount(surface);
    const auto* metadata = texture.compressionMetadata();
    if (!metadata) {
        const auto size = texture.totalSize(View::backing);
        if (isInOneSlice) return size <= room;
        // Others find each slice where the surface has it.
        const auto distance = surface->place(end - 1, first.plane).data - place.data;
        const auto slice = size / slices;
        return slice <= room && distance == slice * (slices - 1);
    }
    const auto data = texture.getPlaneSize(View::backing, 0, false);
    return texture.format.planeCount == 1 && isInOneSlice && data <= place.headers - place.data &&
           endOfHeaders(metadata->plane(0).texture) <= room - (place.headers - place.data);
}

// ---- Views

/// The GPU takes tiles for as large as those of the view's own format, unless a surface has them.
bool findsItsTiles(const Texture& view) {
    if (view.layout.order != Order::interchange || view.params.surface) return true;
    const auto tileBytes = [&](std::uint64_t pixelFormat, std::size_t footprint) {
        return InterchangeTiledMemory::getPlaneInfo(0, pixelFormat, view.format.bytesPerElement())
            .tileBytes[footprint];
    };
    const std::size_t footprint = view.compressedLevelCount() ? std::size_t(view.footprint()) : 0;
    const auto own = view.params.pixelFormat, stored = view.storedFormat();
    return tileBytes(own, 0) == tileBytes(stored, 0) &&
           tileBytes(own, footprint) == tileBytes(stored, footprint);
}

/// What tells where the levels and slices of a texture lie, apart from its size.
bool haveSameShape(const Texture& view, const Texture& parent, std::uint32_t plane) {
    const auto dimension = [](const Texture& texture) {
        const auto dimension = texture.layout.dimension;
        return dimension == Dimension::cube ? Dimension::d2 : dimension;
    };
    return view.layout.order == parent.layout.order && dimension(view) == dimension(parent) &&
           view.layout.isMultisample() == parent.layout.isMultisample() &&
           view.isTextureBuffer() == parent.isTextureBuffer() &&
           view.isBlockTiled() == parent.isBlockTiled() &&
           // Their twiddled levels are padded in another way.
           (view.layout.order != Order::twiddled ||
            view.format.isASTC() == parent.format.isASTC()) &&
           view.getStride(View::backing, Units::bytes) ==
               parent.getStride(View::backing, Units::bytes, plane) &&
           findsItsTiles(view);
}

}  // namespace

bool fitsMemory(const Texture& texture, std::uint64_t bytes) {
    return texture.totalSize(View::backing) <= bytes;
}

bool fitsSurface(const Texture& texture) {
    const auto& params = texture.params;
    const auto* surface = params.surface;
    const auto planes = texture.format.planeCount;
    if (params.surfacePlane + planes > surface->description().planes.size() ||
        params.surfaceSlice >= PaneshGetSliceCount(surface)) {
        return false;
    }
    ShownPlane shown{surface,      params.surfaceSlice, params.surfacePlane,
                     params.width, params.height,       texture.format.bytesPerElement()};
    const auto order = texture.layout.order;
    if (order != Order::linear && order != Order::interchange) return fitsInOneRun(texture, shown);

    // The surface says where slices and planes lie.
    const bool isCompressed = texture.compressedLevelCount() != 0;
    const bool isLossy = isCompressed && texture.footprint() != ZarnTextureFootprint::lossless;
    if (params.surfaceSlice + texture.sliceCount() > PaneshGetSliceCount(surface) ||
        (order == Order::interchange &&
         texture.sliceCount() > 1)) {  // no word tells where they lie
        return false;
    }
    for (std::uint32_t plane = 0; plane < planes; ++plane, ++shown.plane) {
        const auto chroma = plane ? texture.format.yuvType : eZarnTextureFormatYUVType::none;
        if (chroma >= eZarnTextureFormatYUVType::halvedWidth) shown.width = params.width / 2;
        if (chroma == eZarnTextureFormatYUVType::halvedBothWays) shown.height = params.height / 2;
        shown.elementBytes = texture.format.planeBytesPerElement[plane];
        const bool fits = order == Order::linear
                              ? fitsRows(shown)
                              : fitsInterchangeTiles(shown, isLossy) &&
                                    hasTilesOfFormat(texture, plane) &&
                                    (!isLossy || hasRoomForLosses(texture)) &&
                                    (!isCompressed || findsHeaders(texture, shown, plane));
        if (!fits) return false;
    }
    return true;
}

bool fitsTexture(const Texture& view, const Texture& parent, std::uint32_t plane) {
    const auto &own = view.format, &theirs = parent.format;
    if (plane + own.planeCount > theirs.planeCount || own.blockWidth != theirs.blockWidth ||
        own.blockHeight != theirs.blockHeight ||
        view.params.sampleCount != parent.params.sampleCount ||
        !haveSameShape(view, parent, plane) ||
        (own.planeCount > 1 && own.yuvType != theirs.yuvType)) {
        return false;
    }
    for (std::uint32_t i = 0; i < own.planeCount; ++i) {
        if (own.planeBytesPerElement[i] != theirs.planeBytesPerElement[plane + i]) return false;
    }
    const bool hasSlices = view.sliceCount() > 1 || view.params.depth > 1;
    if (hasSlices &&
        view.getMipmapSize(View::backing) != parent.getMipmapSize(View::backing, plane)) {
        return false;
    }
    // One of them would take macroblocks for pixels.
    return (view.compressedLevelCount() != 0) == (parent.compressedLevelCount() != 0);
}

}  // namespace Zarn
