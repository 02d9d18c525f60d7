/*
 * Turns a texture descriptor into TextureParams, reconciles its compression wishes with a shared
 * surface, packs a texture's traits into the word that goes with its memory, and counts textures
 * for telemetry. textureParams and matchSurfaceCompression both start from compressionSettings, so
 * the descriptor's wishes are read the same way with and without a surface. The packing and the
 * counting need a finished Texture, because they ask for its layout, format and compression.
 */
#include "driver/resources/textures/texture_creation.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/device/telemetry.h"
#include "driver/resources/textures/compression_metadata.h"
#include "platform/panesh/panesh.h"
#include "platform/runtime/log.h"

namespace Zarn {
namespace {

using Settings = ZarnTextureCompressionSettings;

/// What the framework is told of a texture's memory.
struct NewTextureFlags : Word<NewTextureFlags, std::uint64_t> {
    // Each field names its first bit and then its width, so Log2Samples fills bits 1 to 3 and
    // Log2Alignment starts at 4. A new field must keep clear of the ranges that are taken.
    struct BlockTiled : Flag<0> {};
    struct Log2Samples : Field<1, 3> {};
    struct Log2Alignment : Field<4, 3> {};
    struct StencilPlane : Flag<7> {};
    // Two bits hold 1 to 4 bytes as 0 to 3.
    struct BytesMinusOne : Field<8, 2> {};
    struct SecondBytesMinusOne : Field<10, 2> {};
    struct ASTC : Flag<12> {};
    struct Cube : Flag<13> {};
    struct Volume : Flag<14> {};
    struct BlockWidth : Field<15, 4> {};
    struct BlockHeight : Field<19, 4> {};
    struct Levels : Field<23, 4> {};
    struct Always : Constant<31, 2, 3> {};
    struct Compressed : Flag<34> {};
    struct Log2SparseWidth : Field<40, 4> {};
    struct Log2SparseHeight : Field<44, 4> {};
    struct Array1D : Flag<48> {};
    struct SparseRows : Flag<49> {};
    using Fields =
        FieldList<BlockTiled, Log2Samples, Log2Alignment, StencilPlane, BytesMinusOne,
                  SecondBytesMinusOne, ASTC, Cube, Volume, BlockWidth, BlockHeight, Levels, Always,
                  Compressed, Log2SparseWidth, Log2SparseHeight, Array1D, SparseRows>;
};

// Indexed by the API's matrix, with the conversion as the value: matrix 6 gives 3 and matrix 7
// gives 2. No value occurs twice, so colorSpaceMatrixOf can look up the reverse without ambiguity.
constexpr std::array<std::uint32_t, 11> conversionOfMatrix{0, 28, 29, 30, 31, 1, 3, 2, 4, 5, 6};

bool isFootprint(std::uint64_t footprint) { return footprint >= 1 && footprint <= 3; }

// Off wins over a request for Always when the contents may not be optimized for the GPU. The
// footprint is dropped for Never and for values outside 1 to 3, but it stays beside Off in that
// other case.
Settings compressionSettings(const TLQTextureDescriptor& descriptor) {
    const bool never = descriptor.compressionMode == TLQTextureCompressionModeNever;
    Settings settings;
    if (never || !descriptor.allowGPUOptimizedContents) {
        settings.set<Settings::Off>();
    } else if (descriptor.compressionMode == TLQTextureCompressionModeAlways) {
        settings.set<Settings::WheneverPossible>().set<Settings::FullCompressor>();
    }
    if (!never && isFootprint(descriptor.compressionFootprint)) {
        settings.set<Settings::Footprint>(descriptor.compressionFootprint);
    }
    return settings.set<Settings::WriteAccessPattern>(descriptor.writeAccessPattern);
}

// Returns false so that a caller can log and refuse in one statement.
bool refuseSurface(const char* reason) {
    const auto text = std::string("Zarn: Texture creation failed: ") + reason;
    platform::systemLog(platform::LogLevel::error, text);
    platform::systemLog(platform::LogLevel::info, text);
    return false;
}

/// Which counter a pixel format has. In a row with a step, each format has one of its own.
struct FormatCounter {
    // Both ends belong to the row. A format's counter is that of the first one plus its distance
    // times the step, so with step 0 the whole row shares one.
    std::uint64_t first, last;
    std::uint8_t counter, step = 0;
};

// clang-format off
constexpr FormatCounter formatCounters[] = {
    {  1,   1,  0}, { 10,  11,  0}, { 12,  12,  4}, { 13,  13,  8}, { 14,  14, 12},
    { 20,  20, 20}, { 22,  22, 24}, { 23,  23, 28}, { 24,  24, 32}, { 25,  25, 16},
    { 30,  31,  1}, { 32,  32,  5}, { 33,  33,  9}, { 34,  34, 13}, { 40,  43, 48},
    { 53,  53, 40}, { 54,  54, 44}, { 55,  55, 36},
    { 60,  60, 21}, { 62,  62, 25}, { 63,  63, 29}, { 64,  64, 33}, { 65,  65, 17},
    { 70,  71,  3}, { 72,  72,  7}, { 73,  73, 11}, { 74,  74, 15}, { 80,  81,  3},
    { 90,  91, 49}, { 92,  92, 52}, { 93,  93, 51},
    {103, 103, 41}, {104, 104, 45}, {105, 105, 37},
    {110, 110, 23}, {112, 112, 27}, {113, 113, 31}, {114, 114, 35}, {115, 115, 19},
    {123, 123, 43}, {124, 124, 47}, {125, 125, 39},
    {130, 131, 75}, {132, 133, 76}, {134, 135, 77}, {140, 141, 78}, {142, 143, 79},
    {150, 151, 80}, {152, 153, 81},
    {160, 161, 57}, {162, 163, 58}, {164, 165, 57}, {166, 167, 58},
    {170, 179, 60}, {180, 183, 59},
    {186, 190, 61, 1}, {192, 200, 66, 1}, {204, 208, 61, 1}, {210, 218, 66, 1},
    {240, 241, 82}, {250, 250, 54}, {252, 252, 53}, {253, 253, 56}, {255, 255, 55},
    {260, 260, 55}, {261, 262, 56}, {552, 555, 83},
};
// clang-format on

void countPixelFormat(ZarnATelemetry& telemetry, std::uint64_t pixelFormat) {
    const auto* row = std::find_if(
        std::begin(formatCounters), std::end(formatCounters), [&](const FormatCounter& counter) {
            return pixelFormat >= counter.first && pixelFormat <= counter.last;
        });
    // Formats in the gaps, such as 84 or 191, are not counted.
    if (row == std::end(formatCounters)) return;
    // Format 188 gives 61 + (188 - 186) * 1 = 63, and so does 206 from the row that starts at 204.
    telemetry.countPixelFormat(row->counter + (pixelFormat - row->first) * row->step);
}

// Needs the features to be numbered without gaps from `first` on, in the order of the API's
// values.
TelemetryFeature after(TelemetryFeature first, std::uint64_t number) {
    return TelemetryFeature(std::uint64_t(first) + number);
}

}  // namespace

std::uint32_t colorSpaceConversionOf(std::uint64_t matrix) {
    return matrix < conversionOfMatrix.size() ? conversionOfMatrix[matrix] : 0;
}

// A conversion that is not in the table gives 0, the same as none.
std::uint64_t colorSpaceMatrixOf(std::uint32_t conversion) {
    const auto place = std::find(conversionOfMatrix.begin(), conversionOfMatrix.end(), conversion);
    return place == conversionOfMatrix.end() ? 0 : place - conversionOfMatrix.begin();
}

TextureParams textureParams(Device& device, const TLQTextureDescriptor& descriptor) {
    TextureParams params;
    params.device = &device;
    params.textureType = descriptor.textureType;
    params.pixelFormat = descriptor.pixelFormat;
    params.usage = descriptor.usage;
    params.storageMode = descriptor.storageMode();
    params.cpuCacheMode = descriptor.cpuCacheMode();
    params.compression = compressionSettings(descriptor);
    const auto& format = Fenwo::TextureFormatTable::chooseTextureFormatOBJC(descriptor.pixelFormat);
    // Added to whatever compressionSettings chose, so a depth format can carry Off and
    // WheneverPossible together.
    if (format.isDepthOrStencil()) params.compression.set<Settings::WheneverPossible>();
    params.colorSpaceConversion = colorSpaceConversionOf(descriptor.colorSpaceConversionMatrix);
    // Anything above 4 becomes 0 and is not cut to 32 bits.
    params.rotation = descriptor.rotation <= 4 ? std::uint32_t(descriptor.rotation) : 0;
    params.swizzle = TLQTextureSwizzleKeyToChannels(descriptor.swizzle);
    // These casts drop high bits without notice, so they rely on the validation that came before.
    params.width = std::uint32_t(descriptor.width);
    params.height = std::uint32_t(descriptor.height);
    params.depth = std::uint32_t(descriptor.depth);
    params.mipmapLevelCount = params.viewLevelCount = std::uint32_t(descriptor.mipmapLevelCount);
    params.sampleCount = std::uint32_t(descriptor.sampleCount);
    params.arrayLength = std::uint32_t(descriptor.arrayLength);
    // Depth and stencil targets have no other kind of pages.
    params.tier1Sparse =
        descriptor.sparseTier1 ||
        (format.isDepthOrStencil() && descriptor.placementSparsePageSize != TLQSparsePageSizeNone);
    params.resourceIndex = descriptor.resourceIndex;
    return params;
}

// Writes `settings` before any test, so they are changed even when the answer is false. An
// uncompressed plane is accepted whatever was asked; a compressed one has to pass the tests of
// mode, footprint and usage in turn.
bool matchSurfaceCompression(const Device& device, const TLQTextureDescriptor& descriptor,
                             Panesh* surface, std::uint32_t plane, bool isCompressed,
                             ZarnTextureCompressionSettings& settings) {
    settings = compressionSettings(descriptor);
    // If the descriptor left the choice open, an uncompressed plane turns compression off. A wish
    // for WheneverPossible stays as it is.
    const bool decided =
        settings.get<Settings::WheneverPossible>() || settings.get<Settings::Off>();
    if (!isCompressed) {
        if (!decided) settings.set<Settings::Off>();
        return true;
    }
    settings.set<Settings::OffOverride>();
    // This refusal is not logged, unlike those below.
    if (settings.get<Settings::Off>()) return false;
    settings.set<Settings::WheneverPossible>();

    const auto asked = settings.get<Settings::Footprint>();
    const auto stored = PaneshGetCompressionFootprintOfPlane(surface, plane);
    const auto footprint = isFootprint(stored) ? stored : 0;
    // A request for 3 is content with a stored 1, 2 or 3, but not with 0.
    if (asked == 3 && footprint == 0) {
        return refuseSurface("Requesting lossy compression on lossless compressed Panesh.");
    }
    // Requests for 1 and 2 must match exactly, so 1 against a stored 2 is refused. With nothing
    // asked, any stored footprint passes.
    if ((asked == 1 || asked == 2) && asked != footprint) {
        return refuseSurface("Mismatched Panesh compression footprint.");
    }
    // What is stored replaces what was asked: a request for 3 on a plane with 2 ends as 2.
    settings.set<Settings::Footprint>(footprint);

    // Tested on hosts that validate such writes. There, a shader write needs either the usage bit
    // for compressed writes or the mode Always.
    const bool writes = descriptor.usage & TLQTextureUsageShaderWrite;
    if (device.host.validateCompressedWrites && writes &&
        !(descriptor.usage & TLQTextureUsageCompressedShaderWrite) &&
        descriptor.compressionMode != TLQTextureCompressionModeAlways) {
        return refuseSurface("Compression unsupported with usage flags.");
    }
    return true;
}

GantrelResourceArgs newTextureData(const Texture& texture) {
    const auto& format = texture.format;
    const auto layout = texture.layout;
    using Flags = NewTextureFlags;
    Flags flags;
    // The sample count is stored as an exponent, so 4 samples give 2. A plane of 0 bytes wraps to
    // all ones when 1 is taken off, before the value reaches its field.
    flags.set<Flags::BlockTiled>(texture.isBlockTiled())
        .set<Flags::Log2Samples>(layout.isMultisample() ? floorLog2(texture.params.sampleCount) : 0)
        .set<Flags::Log2Alignment>(format.log2WidthAlignment)
        .set<Flags::StencilPlane>(format.hasStencilPlane())
        .set<Flags::BytesMinusOne>(std::uint64_t(format.planeBytesPerElement[0]) - 1)
        .set<Flags::SecondBytesMinusOne>(std::uint64_t(format.planeBytesPerElement[1]) - 1)
        .set<Flags::ASTC>(format.isASTC())
        .set<Flags::Cube>(layout.dimension == ZarnHardwareTextureDimension::cube)
        .set<Flags::Volume>(layout.dimension == ZarnHardwareTextureDimension::d3)
        .set<Flags::BlockWidth>(format.blockWidth)
        .set<Flags::BlockHeight>(format.blockHeight)
        .set<Flags::Levels>(texture.levelCount)
        .set<Flags::Compressed>(texture.compressionMetadata() != nullptr)
        .set<Flags::Array1D>(layout.dimension == ZarnHardwareTextureDimension::d1 &&
                             layout.isArray());
    // Without a companion these fields are not set. The exponents round up, so a tile width of 100
    // would give 7.
    if (texture.residencyCompanion()) {
        const auto tile = texture.sparseTile();
        flags.set<Flags::Log2SparseWidth>(ceilLog2(tile.width))
            .set<Flags::Log2SparseHeight>(ceilLog2(tile.height))
            .set<Flags::SparseRows>(texture.bytesPerRow != 0);
    }
    GantrelResourceArgs args;
    args.flags = flags.raw();
    // Counts the headers of plane 0, rounded up to the alignment of surface offsets.
    if (const auto* metadata = texture.compressionMetadata()) {
        args.metadataBytes = roundUp(metadata->plane(0).texture.totalSize(View::gpu),
                                     Texture::surfaceOffsetAlignment());
    }
    return args;
}

void countTexture(ZarnATelemetry& telemetry, const TLQTextureDescriptor& descriptor,
                  const Texture& texture) {
    using Counter = TelemetryCounter;
    using Feature = TelemetryFeature;
    if (!telemetry.isCapturing()) return;
    const auto& params = texture.params;
    const bool depthOrStencil = texture.format.isDepthOrStencil();
    if (depthOrStencil) telemetry.use(Feature::TextureDepthStencil);
    if (descriptor.resourceOptions & TLQResourceOptionsHazardTrackingModeUntracked) {
        telemetry.use(Feature::UntrackedResource);
    }
    // Types beyond 3D are left out, since adding their number would run into unrelated features.
    if (params.textureType <= TLQTextureType3D) {
        telemetry.use(after(Feature::Texture1D, params.textureType));
    }
    switch (params.storageMode) {
        case TLQStorageModeShared:
            telemetry.use(Feature::StorageModeShared);
            break;
        case TLQStorageModePrivate:
            telemetry.use(Feature::StorageModePrivate);
            break;
        case TLQStorageModeMemoryless:
            telemetry.use(Feature::StorageModeMemoryless);
            break;
        default:
            break;
    }
    if (params.usage == 0) telemetry.use(Feature::TextureUsageUnknown);
    // Each usage bit has its own feature: a usage of 5 counts the first and the third.
    for (unsigned bit = 0; bit < 6; ++bit) {
        if (params.usage >> bit & 1) telemetry.use(after(Feature::TextureUsageShaderRead, bit));
    }
    if (!descriptor.allowGPUOptimizedContents) telemetry.use(Feature::DisableTextureCompression);
    if (params.pixelFormat == 221 || params.pixelFormat == 227) telemetry.use(Feature::ASTCHDR);
    countPixelFormat(telemetry, params.pixelFormat);

    if (params.compression.get<Settings::Off>()) {
        telemetry.count(Counter::TextureCompressionUncompressedCount);
    } else {
        telemetry.count(texture.footprint() == ZarnTextureFootprint::lossless
                            ? Counter::TextureCompressionLosslessCount
                            : Counter::TextureCompressionLossyCount);
    }
    // Two samples give step 0, four give 1 and eight give 2, so the three counters must follow
    // each other. The range test keeps a single sample from counting one place before the first.
    if (params.textureType == TLQTextureType2DMultisample && params.sampleCount >= 2 &&
        params.sampleCount <= 8) {
        telemetry.count(
            Counter(unsigned(Counter::TextureMSAA2xCount) + floorLog2(params.sampleCount) - 1));
    }
    if (texture.isSparse()) {
        telemetry.count(depthOrStencil ? Counter::SparseTextureDepthStencilCount
                                       : Counter::SparseTextureCount);
    }
}

}  // namespace Zarn
