#include "driver/resources/textures/texture.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/resources/mempool.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/texture_access/compressed_formats.h"
#include "driver/texture_access/interchange_memory.h"
#include "driver/texture_access/tile_shape.h"
#include "platform/panesh/panesh.h"

namespace Zarn {

using Order = ZarnHardwareTextureMemoryOrder;
using Dimension = ZarnHardwareTextureDimension;
using Compression = ZarnTextureCompressionSettings;

/// Everything that follows from the parameters alone, in the order in which it is decided.
struct Texture::Choices {
    explicit Choices(const TextureParams& wanted);

    TextureParams params;
    std::uint32_t levelCount;
    ZarnHardwareTextureLayout layout;
    SparseTier sparseTier = SparseTier::none;
    std::uint32_t sparsePageBytes;
    const TextureFormat* format;

private:
    bool isEligibleForInterchange() const;
    Order memoryOrder() const;
    bool hasSmallTiles() const;
    void chooseSparseTier();
    bool validateTextureParams() const;
    bool validateRows() const;
    bool isSingleImage() const;
    bool hasTiles() const;
};

namespace {

struct FormatRange {
    std::uint64_t first, last;
};

template <std::size_t count>
constexpr bool contains(const FormatRange (&ranges)[count], std::uint64_t pixelFormat) {
    return std::any_of(std::begin(ranges), std::end(ranges), [&](const FormatRange& range) {
        return pixelFormat >= range.first && pixelFormat <= range.last;
    });
}

/// Formats of four 10-bit channels in 16 bits each.
constexpr bool isWideXR(std::uint64_t pixelFormat) {
    return pixelFormat == TLQPixelFormatARGBV16_XR10 || pixelFormat == TLQPixelFormatSARGBV16_XR10;
}

/// Why a texture is not compressed. Some reasons have no bit of their own.
struct Uncompressed {
    enum : std::uint32_t {
        anyReason = 0x2,
        blocks = 0x8,  ///< its format is compressed already
        // Both, where nobody says what the texture is for.
        shaderWrites = 0x10,
        viewsInOtherFormats = 0x20,
        oneDimension = 0x40,
        rows = 0x100,
        forbidden = 0x200,
        smallerThanMacroblock = 0x400,
        atomics = 0x800,
    };
};

ZarnTextureFootprint footprintOf(const Compression& settings) {
    return ZarnTextureFootprint(settings.get<Compression::Footprint>());
}

std::uint32_t levelsOf(const TextureParams& params) {
    if (params.mipmapLevelCount < 2) return 1;
    auto largest = std::max(params.width, params.height);
    if (params.metadataType != eZarnTextureMetadataType::compressionMetadata) {
        largest = std::max(largest, params.depth);
    }
    return floorLog2(largest) + 1;
}

ZarnHardwareTextureLayout shapeOf(std::uint64_t textureType, bool video) {
    const std::uint8_t plain = video ? 4 : 0;
    switch (textureType) {
        case TLQTextureType1D:
            return {{}, Dimension::d1, plain};
        case TLQTextureType1DArray:
            return {{}, Dimension::d1, 1};
        case TLQTextureType2DArray:
            return {{}, Dimension::d2, 1};
        case TLQTextureType2DMultisample:
            return {{}, Dimension::d2, 2};
        case TLQTextureType2DMultisampleArray:
            return {{}, Dimension::d2, 3};
        case TLQTextureTypeCube:
            return {{}, Dimension::cube, plain};
        case TLQTextureTypeCubeArray:
            return {{}, Dimension::cube, 1};
        case TLQTextureType3D:
            return {{}, Dimension::d3, plain};
        default:
            return {{}, Dimension::d2, plain};
    }
}

Order orderOfSurface(const Panesh* surface, std::uint32_t plane) {
    switch (PaneshGetAddressFormatOfPlane(surface, plane)) {
        case PaneshAddressFormatTwiddled:
            return Order::twiddled;
        case PaneshAddressFormatTiled:
            return Order::tiled;
        case PaneshAddressFormatInterchange:
            return Order::interchange;
        default:
            return Order::linear;
    }
}

// ---- Colour spaces

/// Surfaces whose luma takes all values; in all others it keeps a distance from both ends.
constexpr std::string_view fullRangeSurfaces[] = {
    "#8f0", "#8f2", "#8f4", "&8f0", "&8f2", "&8f4", "&f4p", "&xf0", "&xf2", "&xf4", "&yuf",
    "-8f0", "-xf0", "/8f0", "/xf0", "420f", "422f", "444f", "===2", "===3", "[8f0", "[8f2",
    "[8f4", "[tf0", "[tf2", "[tf4", "[xf0", "[xf2", "[xf4", "]8f0", "]8f2", "]8f4", "]xf0",
    "]xf2", "]xf4", "pf20", "pf22", "pf44", "tf20", "tf22", "tf44", "xf20", "xf22", "xf44",
    "xf4p", "xw20", "xw22", "xw44", "xw4p", "yuvf", "|8f0", "|xf0"};

bool isVideoRange(std::uint32_t surfaceFormat) {
    const char code[] = {char(surfaceFormat >> 24), char(surfaceFormat >> 16),
                         char(surfaceFormat >> 8), char(surfaceFormat)};
    return std::find(std::begin(fullRangeSurfaces), std::end(fullRangeSurfaces),
                     std::string_view(code, 4)) == std::end(fullRangeSurfaces);
}

/// For video by the surface's matrix and range, 7 for RGB of 10 bits, 0 for all others.
std::uint32_t initColorSpaceConversionType(const TextureParams& params,
                                           const TextureFormat& format) {
    constexpr FormatRange videoOfRGB[] = {{240, 241}, {540, 548}, {588, 589}};
    if (format.hasRGB10Transfer()) return 7;
    if (!params.surface || contains(videoOfRGB, params.pixelFormat)) return 0;
    const bool videoRange = isVideoRange(PaneshGetPixelFormat(params.surface));
    switch (PaneshGetYCbCrMatrix(params.surface)) {
        case 1:
        case 7:
            return videoRange ? 2 : 4;
        case 9:
            return videoRange ? 5 : 6;
        case 11:
        case 12:
            return 0;
        case 250:
            return 7;
        default:
            return videoRange ? 1 : 3;
    }
}

std::uint32_t colorSpaceOf(const TextureParams& params, ZarnHardwareTextureLayout layout,
                           const TextureFormat& format) {
    const bool converts = layout.isVideo() || format.hasRGB10Transfer();
    if (params.colorSpaceConversion != 0 || !converts) return params.colorSpaceConversion;
    return initColorSpaceConversionType(params, format);
}

std::uint32_t chromaLocationOf(const Panesh* surface) {
    PaneshBulkAttachments attachments;
    if (!surface || PaneshGetBulkAttachments(surface, &attachments) != 0) return 0;
    return attachments.chromaLocation <= 6 ? attachments.chromaLocation : 0;
}

// ---- Rows and pages

std::uint64_t rowBytes(const TextureParams& params, Order order, const TextureFormat& format) {
    auto bytes = params.bytesPerRow;
    if (bytes == 0 && order == Order::linear) {
        bytes = roundUp(std::uint64_t(format.bytesPerElement()) * params.width,
                        Texture::hardwareRowUnit);
    }
    return params.textureType == TLQTextureTypeTextureBuffer
               ? roundUp(bytes, Texture::hardwareRowUnit)
               : bytes;
}

}  // namespace

// ---- Choices

Texture::Choices::Choices(const TextureParams& wanted) : params(wanted) {
    params.sampleCount = std::uint32_t(nextPowerOfTwo(params.sampleCount));
    // Devices tell how large the tiles of pages are before there is a texture, and so without
    // losses.
    if (params.sparsePageBytes != 0) params.compression.set<Compression::Footprint>(0);
    const auto stored = params.storedFormat ? params.storedFormat : params.pixelFormat;
    params.compression.set<Compression::Footprint>(
        possibleFootprint(stored, params.compression.get<Compression::Footprint>()));
    format = &Fenwo::TextureFormatTable::chooseTextureFormatOBJC(params.pixelFormat);
    levelCount = levelsOf(params);
    layout = shapeOf(params.textureType, format->video);
    layout.order = memoryOrder();
    sparsePageBytes = params.sparsePageBytes;
    if (sparsePageBytes != 0) chooseSparseTier();
    if (layout.order == Order::interchange) {
        format = &Fenwo::TextureFormatTable::chooseInterchangeFormat(params.pixelFormat,
                                                                     !hasSmallTiles());
    }
    if (!format->isSupported() || !validateTextureParams()) format = &texFormatUnsupported;
}

/// Textures with a footprint take the interchange layout where they can.
bool Texture::Choices::isEligibleForInterchange() const {
    constexpr FormatRange formats[] = {{1, 1},     {10, 14},  {20, 20},   {22, 26},   {30, 34},
                                       {60, 60},   {62, 65},  {70, 74},   {80, 81},   {84, 85},
                                       {90, 91},   {94, 94},  {110, 110}, {112, 115}, {552, 555},
                                       {576, 579}, {603, 605}};
    constexpr FormatRange formatsOfHalf[] = {{576, 579}, {603, 605}};
    switch (footprintOf(params.compression)) {
        case ZarnTextureFootprint::lossless:
            return false;
        case ZarnTextureFootprint::threeQuarters:
            if (isWideXR(params.pixelFormat)) return false;
            break;
        case ZarnTextureFootprint::half:
            if (!contains(formatsOfHalf, params.pixelFormat)) return false;
            break;
        default:
            break;
    }
    return params.textureType == TLQTextureType2D && levelCount == 1 &&
           contains(formats, params.pixelFormat);
}

Order Texture::Choices::memoryOrder() const {
    const auto requested =
        params.textureType == TLQTextureTypeTextureBuffer ? Order::linear : params.memoryOrder;
    const bool isView = params.storedFormat != 0;
    if (params.forceMemoryOrder || isView) return requested;
    if (params.surface) return orderOfSurface(params.surface, params.surfacePlane);
    if (params.bytesPerRow != 0 || format->hasAlphaPlane() || format->video) return Order::linear;
    return isEligibleForInterchange() ? Order::interchange : requested;
}

/// Of the interchange layout. Views have the tiles of their parent.
bool Texture::Choices::hasSmallTiles() const {
    constexpr std::uint32_t small = 16;
    const auto stored = params.storedFormat ? params.storedFormat : params.pixelFormat;
    const auto tile = InterchangeTile::of(params.surface, params.surfacePlane, 0, stored,
                                          format->bytesPerElement());
    return tile.width == small && tile.height == small;
}

/// None where the texture could not do what it is for. Views find pages as their parents do.
void Texture::Choices::chooseSparseTier() {
    constexpr std::uint32_t tier1PageBytes = 16384;
    const bool isView = params.storedFormat != 0;
    const bool written = params.usage & TLQTextureUsageShaderWrite;
    // Whoever does not say what a texture is for may draw to it. A second plane has no page table.
    constexpr auto target = TLQTextureUsageRenderTarget;
    const bool depthTarget =
        format->isDepthOrStencil() &&
        (params.usage == 0 || (params.usage & target) || format->planeCount > 1);
    const bool hasRows =
        layout.order == Order::linear &&
        (params.heapOrBufferBacked || params.textureType == TLQTextureTypeTextureBuffer);
    if (params.tier1Sparse &&
        (isView || depthTarget || hasRows || layout.dimension == Dimension::d1 || written)) {
        if (!isView && written && format->isBlockCompressed()) return;  // nobody writes blocks
        sparseTier = SparseTier::residencyCompanion;
        sparsePageBytes = tier1PageBytes;
        if (!isView && (depthTarget || !hasRows)) layout.order = Order::tiled;
    } else if (layout.order == Order::twiddled && params.textureType >= TLQTextureType2D) {
        // Commands name the address of a depth or stencil image, and cannot say that a page table
        // is there.
        if (isView || !depthTarget) sparseTier = SparseTier::pageTable;
    }
}

bool Texture::Choices::validateTextureParams() const {
    const auto powerOfTwo = [](std::uint32_t size) { return std::has_single_bit(size); };
    if (format->isPVRTC() && !(powerOfTwo(params.width) && powerOfTwo(params.height))) return false;

    // The GPU makes rows of a texture buffer, and counts them in texels.
    if (params.textureType == TLQTextureTypeTextureBuffer &&
        (layout.order != Order::linear || format->isBlockCompressed())) {
        return false;
    }

    constexpr auto writes = TLQTextureUsageShaderWrite | TLQTextureUsageRenderTarget;
    const bool onlyRead = params.usage != 0 && !(params.usage & writes);
    const bool halvedChroma = format->yuvType >= eZarnTextureFormatYUVType::halvedWidth;
    if (halvedChroma && (params.width % 2 || params.height % 2) && !onlyRead) return false;

    // Only a surface knows how large the planes of video are, or rows of packed bits.
    const bool packed = format->bytesPerElement() == 0 && params.bytesPerRow == 0;
    const bool needsSurface = format->video && (format->planeCount > 1 || packed);
    if (needsSurface && !params.surface) return false;

    if (sparsePageBytes != 0 && sparseTier == SparseTier::none) return false;
    if (layout.order == Order::linear) return validateRows();
    return layout.order != Order::interchange || (isSingleImage() && hasTiles());
}

/// A surface may lack some of the format's planes.
bool Texture::Choices::hasTiles() const {
    const auto end = params.surfacePlane + format->planeCount;
    for (auto plane = params.surfacePlane; params.surface && plane < end; ++plane) {
        if (PaneshGetCompressedTileWidthOfPlane(params.surface, plane) == 0 ||
            PaneshGetCompressedTileHeightOfPlane(params.surface, plane) == 0) {
            return false;
        }
    }
    return true;
}

/// Neither rows nor interchange tiles have a place for anything else. The faces of a cube are
/// slices of a surface.
bool Texture::Choices::isSingleImage() const {
    return levelCount == 1 && params.sampleCount == 1 && layout.dimension != Dimension::d3 &&
           (layout.dimension != Dimension::cube || params.surface);
}

bool Texture::Choices::validateRows() const {
    constexpr std::uint64_t largestStride = Texture::hardwareRowUnit << 16;
    if (!isSingleImage() || footprintOf(params.compression) != ZarnTextureFootprint::lossless) {
        return false;
    }
    const auto stride = params.bytesPerRow;
    if (stride == 0 || params.surface) return true;
    const bool holdsRow = stride >= std::uint64_t(format->bytesPerElement()) * params.width;
    // That of a texture buffer is rounded up.
    return holdsRow && (params.textureType == TLQTextureTypeTextureBuffer ||
                        (stride % Texture::hardwareRowUnit == 0 && stride <= largestStride));
}

// ---- Construction

Texture::Texture(const TextureParams& wanted) : Texture(Choices(wanted)) {}

Texture::Texture(const Choices& choices)
    : params(choices.params),
      levelCount(choices.levelCount),
      layout(choices.layout),
      sparseTier(choices.sparseTier),
      sparsePageBytes(choices.sparsePageBytes),
      format(*choices.format),
      colorSpaceConversion(colorSpaceOf(params, layout, format)),
      chromaLocation(layout.isVideo() ? chromaLocationOf(params.surface) : 0),
      bytesPerRow(rowBytes(params, layout.order, format)) {
    if (!format.isSupported()) return;
    if (params.allowBlockTiling && params.sparsePageBytes == 0) _blockTiled = initSparseNPOT();
    if (!takeSlots()) return;
    if (compressionFeedback() == isCompressed) {
        _compressionMetadata = std::make_unique<CompressionMetadataGen2>(*this);
    }
    if (sparseTier == SparseTier::residencyCompanion) createTier1SparseResidencyTexture();
    const auto measure = [this](View view) {
        if (format.planeCount > 1 && params.metadataType == eZarnTextureMetadataType::ordinary) {
            _secondPlane[unsigned(view)] = getPlaneSize(view, 0, true);
        }
        for (std::uint32_t plane = 0; plane < format.planeCount; ++plane) {
            _totalSize[unsigned(view)] += getPlaneSize(view, plane, true);
        }
        if (_compressionMetadata && format.planeCount > 1) {
            _compressionMetadata->planeStep[unsigned(view)] =
                metadataOffset(view, 1) - metadataOffset(view, 0);
        }
    };
    measure(View::gpu);
    if (_blockTiled || isTextureBuffer()) {
        measure(View::backing);
    } else {
        _secondPlane.fill(_secondPlane[0]);
        _totalSize.fill(_totalSize[0]);
        if (_compressionMetadata) {
            _compressionMetadata->planeStep.fill(_compressionMetadata->planeStep[0]);
        }
    }
    _valid = true;
}

Texture::Texture(Texture&&) noexcept = default;
Texture::~Texture() = default;

/// Textures that only describe other textures have no slots.
bool Texture::takeSlots() {
    if (!params.device || params.metadataType != eZarnTextureMetadataType::ordinary) return true;
    if (params.resourceIndex > ~std::uint32_t{0}) return false;
    const std::uint32_t count = sparseTier == SparseTier::residencyCompanion ? 2 : 1;
    _slots = params.device->pools->imageStates.allocate(count, std::uint32_t(params.resourceIndex));
    return bool(_slots);
}

/// Its texels tell which pages of the texture are mapped.
void Texture::createTier1SparseResidencyTexture() {
    const bool hasRows = bytesPerRow != 0;
    const auto size = gpuSize(), tile = sparseTile();
    const auto pages = [](std::uint32_t length, std::uint32_t tile) {
        return tile == 0 ? 1 : divideUp(length, tile);
    };
    TextureParams companion;
    companion.device = params.device;
    companion.metadataType = eZarnTextureMetadataType::residencyCompanion;
    companion.memoryOrder = hasRows ? Order::linear : Order::twiddled;
    companion.textureType = params.textureType;
    // A record for each page, or a byte.
    companion.pixelFormat = hasRows ? TLQPixelFormatRGBA32UI : TLQPixelFormatR8UI;
    companion.usage = TLQTextureUsageShaderRead;
    companion.storageMode = TLQStorageModePrivate;
    companion.cpuCacheMode = params.cpuCacheMode;
    companion.compression.set<Compression::Off>();
    companion.width = pages(size.width, tile.width);
    companion.height = pages(size.height, tile.height);
    companion.depth = size.depth;
    if (levelCount > 1) {
        const auto largest = std::max({companion.width, companion.height, companion.depth});
        companion.mipmapLevelCount = companion.viewLevelCount = floorLog2(largest) + 1;
    }
    companion.arrayLength = params.arrayLength;
    companion.bytesPerRow = hasRows ? 16ull * companion.width : 0;
    companion.heapOrBufferBacked = params.heapOrBufferBacked;
    _residencyCompanion = std::make_unique<Texture>(companion);

    const auto scale = [](std::uint32_t length, std::uint32_t pages, std::uint32_t tile) {
        return tile == 0 ? 1.0f : float(length) / float(std::uint64_t(pages) * tile);
    };
    _residencyCompanion->_residencyScale = {scale(size.width, companion.width, tile.width),
                                            scale(size.height, companion.height, tile.height)};
}

TextureParams Texture::viewParams() const {
    auto view = params;
    view.metadataType = eZarnTextureMetadataType::ordinary;
    view.memoryOrder = layout.order;
    view.colorSpaceConversion = colorSpaceConversion;
    view.bytesPerRow = bytesPerRow;
    view.tier1Sparse = sparseTier == SparseTier::residencyCompanion;
    view.allowBlockTiling = _blockTiled;
    if (view.storedFormat == 0) view.storedFormat = params.pixelFormat;
    view.resourceIndex = 0;
    return view;
}

void Texture::takeTilesOf(const Texture& parent) {
    _blockTiled = parent._blockTiled;
    if (_blockTiled) _blockInfo = parent._blockInfo;
}

// ---- Facts

ZarnTextureFootprint Texture::footprint(std::uint32_t plane) const {
    return ZarnTextureFootprint(plane == 0
                                    ? params.compression.get<Compression::Footprint>()
                                    : params.compression.get<Compression::FootprintPlane1>());
}

Texture::Size Texture::levelSize(std::uint32_t level) const {
    const auto side = [&](std::uint32_t size) {
        return std::max(size >> std::min(level, 31u), 1u);
    };
    return {side(params.width), side(params.height), side(params.depth)};
}

Texture::Size Texture::gpuSize() const {
    if (!isTextureBuffer()) return {params.width, params.height, params.depth};
    return {std::min(params.width, bufferRowTexels), divideUp(params.width, bufferRowTexels), 1};
}

std::uint32_t Texture::compressedLevelCount() const {
    return _compressionMetadata ? _compressionMetadata->levelCount : 0;
}

MacroblockSize Texture::getMacroblockDimensions() const {
    return _compressionMetadata ? _compressionMetadata->plane(0).macroblock : MacroblockSize{};
}

bool Texture::isLargeMacroblock() const { return getMacroblockDimensions().width == 32; }

std::uint32_t Texture::compressionFeedback() const {
    using enum eZarnTextureMetadataType;
    const auto& settings = params.compression;
    std::uint32_t reasons = 0;
    const auto refuse = [&](bool condition, std::uint32_t reason = 0) {
        if (condition) reasons |= Uncompressed::anyReason | reason;
    };
    const auto usage = params.usage;
    refuse(params.storageMode == TLQStorageModeMemoryless ||
           params.metadataType == compressionMetadata);
    refuse(settings.get<Compression::Off>() && !settings.get<Compression::OffOverride>(),
           Uncompressed::forbidden);
    refuse(layout.order == Order::linear, Uncompressed::rows);
    refuse(format.isBlockCompressed(), Uncompressed::blocks);
    refuse(layout.dimension == Dimension::d1, Uncompressed::oneDimension);
    if (reasons == 0 && layout.order != Order::interchange) {
        const auto macroblock = macroblockOfSamples({16, 16}, params.sampleCount);
        refuse(params.width < macroblock.width || params.height < macroblock.height,
               Uncompressed::smallerThanMacroblock);
    }
    if (!settings.get<Compression::WheneverPossible>()) {
        constexpr FormatRange uncompressedWrites[] = {{123, 125}, {323, 325}};
        const bool compressesWrites = (usage & TLQTextureUsageCompressedShaderWrite) &&
                                      !params.heapOrBufferBacked &&
                                      !contains(uncompressedWrites, params.pixelFormat);
        refuse(usage == 0, Uncompressed::shaderWrites | Uncompressed::viewsInOtherFormats);
        refuse((usage & TLQTextureUsageShaderWrite) && !compressesWrites,
               Uncompressed::shaderWrites);
        refuse(usage & TLQTextureUsageShaderAtomic, Uncompressed::atomics);
        refuse(usage & TLQTextureUsagePixelFormatView, Uncompressed::viewsInOtherFormats);
    }
    refuse(reasons == 0 && !canCodeMacroblocks());
    // Of one channel with so many bits, losses would leave little more than the mean. On surfaces
    // and in shared textures, others count on the size that they give.
    constexpr FormatRange wideChannels[] = {{20, 25}, {53, 55}, {576, 577}, {603, 604}};
    refuse(footprint() != ZarnTextureFootprint::lossless && !params.surface && !params.isShared &&
           contains(wideChannels, storedFormat()));
    return reasons == 0 ? isCompressed : reasons;
}

}  // namespace Zarn
