/*
 * Builds the textures that hold compression headers for the macroblocks of a parent, and the views
 * through which blits reach its levels and slices. The constructor sizes a header texture for each
 * plane; setAddresses must come before initializeMemory, which fills only headers with a CPU
 * address. createTextureViewForBlit makes a view whose chosen level has the size and address that
 * it has in the parent, and points the view's headers and residency companion into the parent's.
 * blitTextureViewAllowed tells whether a level can be reached in this way.
 */
#include "driver/resources/textures/compression_metadata.h"

#include <algorithm>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/texture_access/interchange_memory.h"

namespace Zarn {
namespace {

using Order = ZarnHardwareTextureMemoryOrder;
using Dimension = ZarnHardwareTextureDimension;

/// 8 header bytes in a texel.
constexpr std::uint64_t headerFormat = TLQPixelFormatRGBA16UI;
constexpr std::uint32_t largeMacroblock = 32;  ///< has 32 header bytes, in four samples

// A header texel has 8 bytes, so the 32 bytes of a large macroblock take four samples. Otherwise
// the parent's samples are already part of the macroblock's size, and the headers need only one.
std::uint64_t headerTextureType(const Texture& parent, MacroblockSize macroblock) {
    if (macroblock.width == largeMacroblock) return TLQTextureType2DMultisample;
    switch (parent.params.textureType) {
        case TLQTextureType2DMultisample:
            return TLQTextureType2D;
        case TLQTextureType2DMultisampleArray:
            return TLQTextureType2DArray;
        default:
            return parent.params.textureType;
    }
}

Texture headerTexture(const Texture& parent, std::uint32_t plane, MacroblockSize macroblock) {
    // The first plane has full size in any format. With 16 x 16 macroblocks, 1920 x 1080 gives 120
    // x 68 headers; if the format is halved both ways, its second plane of 960 x 540 gives 60 x
    // 34.
    const auto chroma = plane ? parent.format.yuvType : eZarnTextureFormatYUVType::none;
    // Relies on the order of the enumeration: the kinds from halvedWidth on have half the width.
    const auto width = chroma >= eZarnTextureFormatYUVType::halvedWidth
                           ? divideUp(parent.params.width, 2)
                           : parent.params.width;
    const auto height = chroma == eZarnTextureFormatYUVType::halvedBothWays
                            ? divideUp(parent.params.height, 2)
                            : parent.params.height;
    TextureParams params;
    params.device = parent.params.device;
    params.metadataType = eZarnTextureMetadataType::compressionMetadata;
    params.memoryOrder = Order::twiddled;
    params.textureType = headerTextureType(parent, macroblock);
    params.pixelFormat = headerFormat;
    params.storageMode = parent.params.storageMode;
    params.cpuCacheMode = parent.params.cpuCacheMode;
    params.compression.set<ZarnTextureCompressionSettings::Off>();
    params.colorSpaceConversion = parent.colorSpaceConversion;
    params.rotation = parent.params.rotation;
    params.width = std::max(divideUp(width, macroblock.width), 1u);
    params.height = std::max(divideUp(height, macroblock.height), 1u);
    params.depth = parent.params.depth;
    if (parent.params.mipmapLevelCount > 1) {
        // The chain follows from the size in headers, not in texels: 120 x 68 headers have 7
        // levels.
        params.mipmapLevelCount = floorLog2(std::max(params.width, params.height)) + 1;
    }
    params.sampleCount = macroblock.width == largeMacroblock ? 4 : 1;
    params.arrayLength = parent.params.arrayLength;
    params.baseLevel = parent.params.baseLevel;
    params.viewLevelCount = parent.params.viewLevelCount;
    params.heapOrBufferBacked = parent.params.heapOrBufferBacked;
    return Texture(params);
}

// Header bytes for a range of format codes, with both ends included.
struct UncompressedHeader {
    std::uint8_t firstCode, lastCode;  ///< hardware codes of formats
    std::uint8_t header[2];            ///< of each plane
};
// The ranges do not overlap, so a new row must not cover codes of another: the first match wins.
// Codes in the gaps, such as 36, end up with 0.
constexpr UncompressedHeader uncompressedHeaders[] = {
    {0, 1, {0x1F, 0x1F}},   {8, 15, {0x3F, 0x3F}},  {16, 16, {0x2F, 0x2F}}, {17, 17, {0x3F, 0x3F}},
    {32, 32, {0x27, 0x27}}, {33, 35, {0x7F, 0x7F}}, {37, 41, {0x7F, 0x7F}}, {42, 42, {0x5F, 0x5F}},
    {48, 48, {0x4F, 0x4F}}, {49, 50, {0xFF, 0xFF}}, {56, 56, {0xFF, 0xFF}}, {58, 60, {0x2F, 0x5F}},
    {61, 63, {0x3F, 0x7F}}, {64, 65, {0x7F, 0x7F}}, {66, 68, {0x1F, 0x3F}}, {69, 69, {0x7F, 0x7F}},
    {70, 72, {0x3F, 0x7F}}, {73, 75, {0x27, 0x4F}}, {76, 76, {0x7F, 0x1F}}, {77, 77, {0x7F, 0x7F}},
};

}  // namespace

CompressionMetadataGen2::CompressionMetadataGen2(const Texture& parent)
    : _format(parent.format),
      _width(parent.params.width),
      _height(parent.params.height),
      _lossless(parent.footprint() == ZarnTextureFootprint::lossless) {
    const auto& params = parent.params;
    _planes.reserve(_format.planeCount);
    for (std::uint32_t plane = 0; plane < _format.planeCount; ++plane) {
        const auto macroblock = getMacroBlockDimensions(params.surface, params.surfacePlane + plane,
                                                        plane, parent.storedFormat(), _format,
                                                        parent.layout, params.sampleCount);
        _planes.push_back({headerTexture(parent, plane, macroblock), macroblock});
        const auto levels = _planes.back().texture.levelCount;
        // Counts the levels that are at least one macroblock wide and high. For 256 x 64 with 16 x
        // 16 macroblocks these are 256 x 64, 128 x 32 and 64 x 16, so three; 32 x 8 is too low.
        levelCount = 0;
        while (levelCount < levels && _width >> levelCount >= macroblock.width &&
               _height >> levelCount >= macroblock.height) {
            ++levelCount;
        }
        // Without mipmaps, level 0 counts even if the texture is smaller than a macroblock.
        if (params.mipmapLevelCount < 2) levelCount = 1;
    }
}

MacroblockSize CompressionMetadataGen2::getMacroBlockDimensions(
    const Panesh* surface, std::uint32_t surfacePlane, std::uint32_t plane,
    std::uint64_t pixelFormat, const TextureFormat& format, ZarnHardwareTextureLayout layout,
    std::uint32_t sampleCount) {
    // The size for one sample, outside interchange memory, where the tile decides. The sample
    // count is brought in at the end for both cases.
    MacroblockSize single{16, 16};
    if (layout.order == Order::interchange) {
        const auto tile = InterchangeTile::of(surface, surfacePlane, plane, pixelFormat,
                                              format.bytesPerElement());
        single = {tile.width, tile.height};
    }
    return macroblockOfSamples(single, sampleCount);
}

void CompressionMetadataGen2::setAddresses(std::uint64_t gpuAddress, std::uint8_t* cpuAddress) {
    for (auto& plane : _planes) {
        plane.texture.setAddresses(gpuAddress, cpuAddress);
        gpuAddress += planeStep[unsigned(View::gpu)];
        // Null must stay null. With a step added it would look like a mapping, and
        // initializeMemory would write there.
        if (cpuAddress) cpuAddress += planeStep[unsigned(View::backing)];
    }
}

void CompressionMetadataGen2::initializeMemory() {
    for (std::uint32_t i = 0; i < planeCount(); ++i) {
        const auto& texture = _planes[i].texture;
        if (!texture.cpuAddress()) continue;
        // memset repeats a single byte. The low one is enough, because both bytes of the
        // uncompressed value are the same.
        const int header = _lossless ? getMetadataUncompressedValue(i) & 0xFF : 0;
        std::memset(texture.cpuAddress(), header, texture.getPlaneSize(View::backing, 0, true));
    }
}

std::uint16_t CompressionMetadataGen2::getMetadataUncompressedValue(std::uint32_t plane) const {
    // Puts the byte into both halves: 0x3F becomes 0x3F3F.
    const auto twice = [](std::uint8_t header) { return std::uint16_t(header * 0x101); };
    // Decided by the plane alone, before the table is asked for the format's code.
    if (_format.hasStencilPlane()) return twice(plane ? 0x1F : 0x7F);
    for (const auto& row : uncompressedHeaders) {
        if (_format.hardwareCode >= row.firstCode && _format.hardwareCode <= row.lastCode) {
            // A row has two entries, so the plane must be 0 or 1 here.
            return twice(row.header[plane]);
        }
    }
    return 0;
}

Texture CompressionMetadataGen2::getTextureViewForBlit(std::uint32_t level,
                                                       std::uint32_t plane) const {
    const auto& [headers, macroblock] = _planes[plane];
    // Starts from the parent's texels and not from the headers of level 0. With width 260 and
    // macroblocks of 16, level 1 has 130 texels and needs 9 headers, whereas halving the 17
    // headers of level 0 would give 8.
    const auto macroblocks = [&](std::uint32_t size, std::uint32_t macroblock) {
        return std::max(divideUp(size >> level, macroblock), 1u);
    };
    auto params = headers.params;
    params.metadataType = eZarnTextureMetadataType::ordinary;
    if (params.textureType == TLQTextureType1DArray) {
        params.textureType = TLQTextureType1D;
    } else if (params.textureType == TLQTextureType2DArray ||
               params.textureType == TLQTextureTypeCube ||
               params.textureType == TLQTextureTypeCubeArray) {
        params.textureType = TLQTextureType2D;
    }
    params.width = macroblocks(_width, macroblock.width);
    params.height = macroblocks(_height, macroblock.height);
    params.depth = headers.levelSize(level + params.baseLevel).depth;
    // Programs cannot write four samples, but 2 x 2 texels that lie like them.
    if (params.sampleCount == 4) {
        params.textureType = TLQTextureType2D;
        params.sampleCount = 1;
        params.width *= 2;
        params.height *= 2;
    }
    params.mipmapLevelCount = params.viewLevelCount = params.arrayLength = 1;
    // Width, height and depth are already those of the wanted level, which becomes level 0 of the
    // view.
    params.baseLevel = 0;
    return Texture(params);
}

// ---- Views of blits

namespace {

/// The size of level 0 that gives `level` the addressing size that it has in the parent.
Texture::Size baseSizeInBlocks(const Texture& parent, std::uint32_t level) {
    // Halving block counts loses blocks that halving texels keeps. A width of 20 texels in blocks
    // of 4 is 5 blocks, and level 1 with 10 texels needs 3, but 5 halved is 2. So the base becomes
    // 3 << 1 = 6.
    const auto side = [&](std::uint32_t size, std::uint32_t block, std::uint32_t atLevel) {
        const auto blocks = divideUp(std::max(size, 1u), block);
        // A level of one block needs no larger base, since sizes do not fall below 1. Shifting
        // would turn 5 blocks into 16 at level 4.
        return atLevel == 1 ? blocks : std::max(atLevel << level, blocks);
    };
    const auto atLevel = parent.sizeInElements(level);
    return {side(parent.params.width, parent.format.blockWidth, atLevel.width),
            side(parent.params.height, parent.format.blockHeight, atLevel.height),
            parent.params.depth};
}

// As a difference of two addresses, this does not depend on where the texture starts, so it also
// works for a view without an address.
std::uint64_t depthSliceDistance(const Texture& texture, std::uint32_t plane = 0) {
    return texture.getGPUVirtualAddress(0, 0, 1, plane) -
           texture.getGPUVirtualAddress(0, 0, 0, plane);
}

}  // namespace

Texture createTextureViewForBlit(const Texture& parent, const BlitView& wanted) {
    // The wanted level counts from the parent's first one. From here on, levels count from the
    // start of the resource.
    const auto level = parent.params.baseLevel + wanted.level;
    auto size = baseSizeInBlocks(parent, level);
    auto params = parent.viewParams();
    params.textureType = wanted.textureType;
    params.sampleCount = wanted.sampleCount;
    if (wanted.samplesAsPixels) {
        // Four samples are seen as 2 x 2 pixels, so 100 x 50 becomes 200 x 100.
        if (wanted.sampleCount == 4) size = {2 * size.width, 2 * size.height, size.depth};
        if (params.textureType == TLQTextureType2DMultisample)
            params.textureType = TLQTextureType2D;
        params.sampleCount = 1;
    }
    params.width = size.width;
    params.height = size.height;
    params.pixelFormat = wanted.pixelFormat;
    params.usage = wanted.usage;
    // The wanted compression counts only if the parent has compressed levels. The step for
    // metadata below uses the parent's headers without asking whether there are any.
    params.compression =
        parent.compressedLevelCount() > 0
            ? wanted.compression
            : ZarnTextureCompressionSettings{}.set<ZarnTextureCompressionSettings::Off>();
    params.colorSpaceConversion = wanted.colorSpaceConversion;
    params.rotation = 0;
    params.swizzle = {};
    // Faces of cubes count as slices: two cubes of six faces give 12.
    params.arrayLength = wanted.wholeResource && (parent.layout.isArray() || parent.faceCount() > 1)
                             ? parent.params.arrayLength * parent.faceCount()
                             : 1;
    params.baseLevel = level;
    // With 10 levels, a view from level 3 on gets 7. The maximum keeps the unsigned difference
    // from falling below 1.
    params.viewLevelCount =
        wanted.wholeResource ? std::max(parent.params.mipmapLevelCount, level + 1) - level : 1;
    params.bytesPerRow = wanted.bytesPerRow;
    params.cpuCacheMode = wanted.cpuCacheMode;
    params.surface = wanted.surface;
    params.surfacePlane = wanted.surfacePlane;
    params.surfaceSlice = wanted.surfaceSlice;
    params.secondSurface = wanted.secondSurface;

    Texture view(params);
    // An invalid view goes back without addresses, so callers have to ask isValid().
    if (!view.isValid()) return view;
    if (auto* metadata = view.compressionMetadata(); metadata && metadata->levelCount > 0) {
        const auto& headers = parent.compressionMetadata()->plane(wanted.plane).texture;
        metadata->setAddresses(headers.getGPUVirtualAddress(wanted.slice, 0, 0), nullptr);
    }
    if (auto* companion = parent.residencyCompanion(); companion && view.residencyCompanion()) {
        view.residencyCompanion()->setAddresses(
            companion->getGPUVirtualAddress(wanted.slice, 0, 0, wanted.plane), nullptr);
    }
    if (parent.layout.dimension == Dimension::d3 && view.layout.dimension == Dimension::d3) {
        // The view may pack its depth slices more closely than the parent does. If they are 0x5000
        // bytes apart in the parent and 0x4000 in the view, each needs 0x1000 more.
        view.setExtraDepthSliceBytes(depthSliceDistance(parent, wanted.plane) -
                                     depthSliceDistance(view));
    }
    // A page table is found from the texture's start, whatever the level.
    const auto start = parent.hasPageTable() ? 0 : level;
    // The view adds its own offset for the level again, so that is taken off first. If the level
    // is at 0x9000 in the parent and 0x2000 into the view, the view starts at 0x7000.
    view.setAddresses(parent.getGPUVirtualAddress(wanted.slice, start, 0, wanted.plane) -
                          view.getLevelOffset(View::gpu, start),
                      nullptr);
    return view;
}

// The view's base is measured in blocks, which run out of levels before texels do. 64 x 64 texels
// in 4 x 4 blocks have 7 levels, but 16 x 16 blocks only 5, so level 4 is allowed and level 5 is
// not.
bool blitTextureViewAllowed(const Texture& texture, std::uint32_t level) {
    if (!texture.format.isBlockCompressed() || texture.levelCount < 2) return true;
    const auto absolute = texture.params.baseLevel + level;
    const auto size = baseSizeInBlocks(texture, absolute);
    auto largest = std::max(size.width, size.height);
    if (texture.params.metadataType != eZarnTextureMetadataType::compressionMetadata) {
        largest = std::max(largest, size.depth);
    }
    const auto levels = floorLog2(largest) + 1;
    // A base of a single block has one level and is refused even for level 0.
    return levels >= 2 && levels > absolute;
}

}  // namespace Zarn
