/*
 * Packs a texture's layout, format and addresses into the words that shaders read, and keeps its
 * entries in the index pool current. setAddresses() stores the addresses and calls
 * texBaseAddressesUpdated(), which encodes the image state, and the pixel back end state unless
 * the texture is multisampled. It brings the residency companion up to date as well, then writes
 * both to their slots if there are any. Small helpers turn layouts, formats and sizes into
 * hardware codes. Format, layout and addresses must be settled before encoding, since later
 * changes are not noticed. Words for traces are packed separately at the end.
 */
#include "driver/resources/textures/image_state.h"

#include <bit>
#include <utility>

#include "driver/common/bits.h"
#include "driver/device/deferred_setup.h"
#include "driver/device/device.h"
#include "driver/hardware/texture_trace_words.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/texture.h"

namespace Zarn {

using Order = ZarnHardwareTextureMemoryOrder;
using Dimension = ZarnHardwareTextureDimension;
using Gamma = eZarnTextureFormatGammaEncoding;
using Chroma = eZarnTextureFormatYUVType;

// ---- Shared with the pixel back end

bool hasAlignedSlices(ZarnHardwareTextureLayout layout, std::uint64_t mipmapSize,
                      std::uint32_t sparsePageBytes) {
    constexpr std::uint64_t large = 16384;
    // A texture without several slices has nothing to align, and linear memory never counts as
    // aligned.
    const bool hasSlices = layout.isArray() || layout.dimension == Dimension::d3 ||
                           layout.dimension == Dimension::cube;
    if (!hasSlices || layout.order == Order::linear) return false;
    // With sparse pages the size of the slice plays no part. Without them a slice must reach 16384
    // bytes: one of 8192 is not aligned.
    if (sparsePageBytes != 0) return layout.order != Order::twiddled;
    return layout.order != Order::interchange && mipmapSize >= large;
}

LinearLayers linearLayers(std::uint32_t arrayLength, std::uint64_t layerBytes) {
    constexpr std::uint64_t unit = 128;
    // Both fields hold one step less than the real value. For 6 layers of 1000 bytes the last
    // layer is 5, and the distance is 1024 - 128 = 896. Neither argument may be 0, or the
    // subtraction wraps.
    return LinearLayers{}
        .set<LinearLayers::LastLayer>(arrayLength - 1)
        .set<LinearLayers::Distance>(roundUp(layerBytes, unit) - unit);
}

namespace {

std::uint64_t colorSpaceCode(std::uint32_t conversion) {
    constexpr std::uint8_t codes[] = {0, 4, 5, 1, 2, 6, 3, 7};
    // The conversion is an index into the table, so 3 gives code 1. Numbers past the end, 8 and
    // up, fall back to 0.
    return conversion < std::size(codes) ? codes[conversion] : 0;
}

/// Where chroma samples lie between those of luma.
std::uint64_t chromaLocationCode(std::uint32_t location, Chroma chroma) {
    struct Codes {
        std::uint8_t halvedBothWays, halvedWidth;
    };
    constexpr Codes codes[] = {{4, 2}, {3, 1}, {4, 2}, {1, 1}, {2, 2}, {5, 1}, {6, 2}};
    // An unknown location is treated as location 0. The caller deals with full chroma itself; here
    // everything but halved width takes the column for halving both ways.
    const auto& code = codes[location < std::size(codes) ? location : 0];
    return chroma == Chroma::halvedWidth ? code.halvedWidth : code.halvedBothWays;
}

}  // namespace

// Fills the word and tells whether it holds anything. The caller must pass the answer on as
// HasThirdWord.
bool encodeThirdWord(const ThirdWordFields& fields, SecondPlane& word) {
    const auto& format = fields.format;
    const bool video = fields.layout.dimension == Dimension::d2 && fields.layout.isVideo();
    // Formats with an RGB10 transfer need the colour space even when they are not video, but no
    // chroma location.
    const bool hasColorSpace = video || format.hasRGB10Transfer();
    if (hasColorSpace) {
        word.set<SecondPlane::ColorSpace>(colorSpaceCode(fields.colorSpaceConversion));
    }
    if (video) {
        word.set<SecondPlane::ChromaLocation>(
            format.yuvType == Chroma::full
                ? fields.fullChromaCode
                : chromaLocationCode(fields.chromaLocation, format.yuvType));
    }
    const bool hasPlane = fields.secondPlaneAddress != 0;
    // One address field serves two purposes. A second plane takes precedence, and the address of
    // the compression metadata is used only without one.
    word.set<SecondPlane::Address>(hasPlane ? fields.secondPlaneAddress : fields.metadataAddress);
    // The stride is stored less one, so 64 becomes 63. A stride of 0 is left out, as it would
    // wrap.
    if (hasPlane && fields.secondPlaneStride != 0) {
        word.set<SecondPlane::Stride>(fields.secondPlaneStride - 1);
    }
    return hasColorSpace || hasPlane || fields.metadataAddress != 0;
}

// ---- Image state

namespace {

ImageKind kindOf(ZarnHardwareTextureLayout layout) {
    const bool linear = layout.order == Order::linear;
    if (layout.dimension == Dimension::d2) {
        if (!layout.isMultisample()) return layout.isArray() ? ImageKind::d2Array : ImageKind::d2;
        if (layout.isArray()) return linear ? ImageKind::d2Array : ImageKind::d2MultisampleArray;
        return linear ? ImageKind::d1 : ImageKind::d2Multisample;
    }
    // From here on linear memory decides before the dimension does.
    if (linear) return ImageKind::d1;
    switch (layout.dimension) {
        case Dimension::d3:
            return ImageKind::d3;
        case Dimension::cube:
            return layout.isArray() ? ImageKind::cubeArray : ImageKind::cube;
        default:
            return layout.isArray() ? ImageKind::d1Array : ImageKind::d1;
    }
}

/// What a shader reads in a channel: the texture's swizzle names a channel of its format, and the
/// format the one of its storage.
std::uint64_t channelCode(const TextureFormat& format, std::uint8_t swizzle) {
    auto source = ChannelSource(swizzle);
    // Sources other than the four channels do not depend on the format and skip this step. For a
    // channel, a format whose first entry is blue turns a swizzle of red into the code for blue.
    if (source >= ChannelSource::red && source <= ChannelSource::alpha) {
        source = format.swizzle[swizzle - std::uint8_t(ChannelSource::red)];
    }
    constexpr std::uint8_t codes[] = {5, 4, 0, 1, 2, 3};
    // A source beyond the table gets code 0, the same as the third entry.
    return std::size_t(source) < std::size(codes) ? codes[std::size_t(source)] : 0;
}

std::uint64_t sparsePageCode(const Texture& texture) {
    // Code 0 is kept for textures without a page table. With one, a page size not listed here
    // gives 1, so the two cases stay distinct.
    if (!texture.hasPageTable()) return 0;
    switch (texture.sparsePageBytes) {
        case 262144:
            return 7;
        case 65536:
            return 5;
        case 16384:
            return 3;
        default:
            return 1;
    }
}

std::uint64_t transferCode(const TextureFormat& format, bool video) {
    constexpr std::uint64_t plain = 1, reordered = 3;
    // The order of the tests matters: no gamma ends it, then PQ formats are judged only by whether
    // format and layout agree on being video, and the rest by their hardware code.
    if (format.gammaEncoding == Gamma::none) return 0;
    if (format.pq) return format.video == video ? reordered : plain;
    const bool bytes = format.hardwareCode == 10 || format.hardwareCode == 40;
    return !video && bytes && format.gammaEncoding != Gamma::rgba ? reordered : plain;
}

// One field with three meanings, chosen by layout: stride, last layer or last depth slice. A
// stride of 64 gives 63, an array of 6 gives 5, and a plain 2D texture of depth 1 gives 0.
std::uint64_t extentOf(const Texture& texture) {
    if (texture.layout.order == Order::linear || texture.layout.order == Order::interchange) {
        const auto stride = texture.getStride(View::gpu, Units::hardware);
        // The stride may be 0, and less one it would wrap to a huge number.
        return stride == 0 ? 0 : stride - 1;
    }
    if (texture.params.arrayLength > 1) return texture.params.arrayLength - 1;
    return texture.gpuSize().depth - 1;
}

}  // namespace

std::uint64_t Texture::secondPlaneAddress() const {
    // A stencil plane is a second plane too, but not one that is read along with the first, so it
    // gives no address here.
    const bool hasPlane = format.planeCount > 1 && !format.hasStencilPlane();
    return hasPlane ? getGPUVirtualAddress(0, 0, 0, 1) : 0;
}

std::uint64_t Texture::metadataAddress() const {
    // The count is tested first because the metadata is only looked into when some level is
    // compressed.
    return compressedLevelCount() == 0 ? 0 : _compressionMetadata->plane(0).texture.gpuAddress();
}

ImageState Texture::encodeImageReadState() const {
    auto size = gpuSize();
    // Rotations 1 and from 3 up exchange width and height; 0 and 2 leave them. This comes before
    // the shape is built, which takes its last column and row from `size`.
    if (params.rotation == 1 || params.rotation >= 3) std::swap(size.width, size.height);
    const auto kind = kindOf(layout);
    const auto shape =
        ImageShape{}
            .set<ImageShape::Kind>(std::uint64_t(kind))
            .set<ImageShape::MemoryOrder>(std::uint64_t(layout.order))
            .set<ImageShape::Format>(format.hardwareCode)
            .set<ImageShape::ComponentType>(std::uint64_t(format.componentType))
            .set<ImageShape::Red>(channelCode(format, params.swizzle.red))
            .set<ImageShape::Green>(channelCode(format, params.swizzle.green))
            .set<ImageShape::Blue>(channelCode(format, params.swizzle.blue))
            .set<ImageShape::Alpha>(channelCode(format, params.swizzle.alpha))
            .set<ImageShape::LastColumn>(size.width - 1)
            .set<ImageShape::LastRow>(size.height - 1)
            .set<ImageShape::FirstLevel>(params.baseLevel)
            .set<ImageShape::LastLevel>(params.baseLevel + params.viewLevelCount - 1);

    // The address goes in as it stands now, so this word is out of date as soon as the texture
    // moves.
    auto memory = ImageMemory{}
                      .set<ImageMemory::Samples>(params.sampleCount)
                      .set<ImageMemory::Address>(_gpuAddress)
                      .set<ImageMemory::Mipmapped>(params.mipmapLevelCount > 1)
                      .set<ImageMemory::Compressed>(compressedLevelCount() > 0)
                      .set<ImageMemory::SparsePages>(sparsePageCode(*this))
                      .set<ImageMemory::Transfer>(transferCode(format, layout.isVideo()))
                      .set<ImageMemory::Extent>(extentOf(*this))
                      .set<ImageMemory::AlignedLayers>(
                          hasAlignedSlices(layout, getMipmapSize(View::gpu), sparsePageBytes));
    // What unmapped pages read as matters only where there is a page table.
    if (hasPageTable()) {
        memory.set<ImageMemory::UnmappedReadsOne>(params.sparseDefaultValue);
    }

    // Linear arrays use the third word for the distance between layers, which leaves no room in it
    // for a second plane or metadata. Hence the early return.
    if (layout.order == Order::linear && kind == ImageKind::d2Array) {
        memory.set<ImageMemory::HasThirdWord>();
        return {shape.raw(), memory.raw(),
                linearLayers(params.arrayLength, getGPULayerSize()).raw()};
    }
    SecondPlane second;
    // The call fills `second` as a side effect, so it must come before the return that reads it. A
    // stencil format may pass a stride here, but with no plane address encodeThirdWord() ignores
    // it.
    memory.set<ImageMemory::HasThirdWord>(encodeThirdWord(
        {.layout = layout,
         .format = format,
         .colorSpaceConversion = colorSpaceConversion,
         .chromaLocation = chromaLocation,
         .secondPlaneAddress = secondPlaneAddress(),
         .metadataAddress = metadataAddress(),
         .secondPlaneStride = format.planeCount > 1 ? getStride(View::gpu, Units::hardware, 1) : 0},
        second));
    return {shape.raw(), memory.raw(), second.raw()};
}

// ---- The entry of the index pool

/// Atomics compute addresses themselves; they need the way from the texture's start to the level,
/// and from one layer to the next.
std::uint32_t Texture::atomicLayers() const {
    constexpr std::uint64_t page = 16384, unit = 128;
    const bool flat = layout.dimension == Dimension::d1 || layout.dimension == Dimension::d2;
    const auto level = getLevelOffset(View::gpu, params.baseLevel);
    // A single 2D or 1D texture needs only the way to its level, in units of 128 bytes: an offset
    // of 4096 gives 32.
    if (flat && layout.kind == 0) return std::uint32_t(level / unit);
    // Past this point come only flat arrays and plain 3D textures; all others get 0.
    if (!(flat && layout.isArray()) && !(layout.dimension == Dimension::d3 && layout.kind == 0)) {
        return 0;
    }
    const auto slice = getMipmapSize(View::gpu);
    const std::uint64_t texel = format.bytesPerElement() == 8 ? 8 : 4;
    // The first level is rounded up to whole pages: 128 by 128 texels of 4 bytes take 65536 bytes,
    // exactly 4 pages.
    const auto firstLevel = roundUp(texel * params.width * params.height, page);
    const bool paged = getBaseAlignment() > unit;
    constexpr std::uint64_t unpagedLevels = 0xAE99;
    AtomicLayers layers;
    if (!paged || level % page != 0) {
        // Taken when the texture is not aligned to more than 128 bytes, or when the level does not
        // start on a page. The way is then measured back from the end of the slice.
        layers.set<AtomicLayers::Level>((slice - level) / unit + unpagedLevels);
    } else if (level != 0) {
        // Counted in pages after the first level: an offset of 81920 behind a first level of 65536
        // gives 1. Level offset 0 is left out, as the subtraction would wrap.
        layers.set<AtomicLayers::Level>((level - firstLevel) / page);
    }
    // For a paged slice of 98304 bytes with a first level of 65536 this is 2 pages. Without pages
    // a slice of 8192 bytes gives 64 units.
    layers.set<AtomicLayers::Layer>(paged ? (slice - firstLevel) / page : slice / unit);
    return layers.raw();
}

std::uint64_t Texture::getExtraTextureMetadata() const {
    if (params.metadataType == eZarnTextureMetadataType::residencyCompanion) {
        // The companion's entry carries two scale factors as raw float bits in place of the usual
        // details.
        return ResidencyScale{}
            .set<ResidencyScale::U>(std::bit_cast<std::uint32_t>(_residencyScale[0]))
            .set<ResidencyScale::V>(std::bit_cast<std::uint32_t>(_residencyScale[1]))
            .raw();
    }
    const bool atomics =
        (params.usage & TLQTextureUsageShaderAtomic) && layout.order != Order::linear;
    // Details has one meaning per kind of texture: the width for texture buffers, the layers for
    // atomics, otherwise 0. Linear textures get no layers even when their usage includes atomics.
    return ExtraTextureMetadata{}
        .set<ExtraTextureMetadata::ResidencySlot>(residencySlot())
        .set<ExtraTextureMetadata::Details>(isTextureBuffer() ? params.width
                                            : atomics         ? atomicLayers()
                                                              : 0)
        .raw();
}

void Texture::texBaseAddressesUpdated() {
    // Compression metadata is itself a texture, but it has no state to encode or write here.
    if (params.metadataType == eZarnTextureMetadataType::compressionMetadata) return;
    _imageState = encodeImageReadState();
    if (!layout.isMultisample()) _pixelBackEndState = encodePixelBackEndState();
    // The companion must encode its own state first, because that state is written to the pool
    // below.
    if (_residencyCompanion) _residencyCompanion->texBaseAddressesUpdated();
    // A texture without slots keeps its encoded state but has no entry to write.
    if (!_slots) return;
    auto& pool = *_slots.pool();
    const auto write = [&](std::uint32_t slot, const Texture& texture, const auto& backEnd) {
        pool.writeAll(slot, texture._imageState, backEnd, texture.getExtraTextureMetadata());
    };
    write(textureID(), *this, _pixelBackEndState);
    if (_residencyCompanion) {
        // The companion's slot gets the back end state of the null texture instead of one of its
        // own.
        write(residencySlot(), *_residencyCompanion,
              params.device->deferred->nullTexture.pixelBackEnd);
    }
}

// Both addresses are stored before the update, since the encoding reads them. Each call encodes
// everything again and rewrites the slots.
void Texture::setAddresses(std::uint64_t gpuAddress, std::uint8_t* cpuAddress) {
    _gpuAddress = gpuAddress;
    _cpuAddress = cpuAddress;
    texBaseAddressesUpdated();
}

// ---- Traces

std::array<std::uint64_t, 4> Texture::assembleTextureInfoEmission(std::uint64_t globalIdentifier,
                                                                  bool isView,
                                                                  bool platformFlag) const {
    using Settings = ZarnTextureCompressionSettings;
    using Size = TracedTextureSize;
    using Kind = TracedTextureKind;
    using Memory = TracedTextureMemory;
    // Sizes are stored less one, so a width of 1920 becomes 1919. Every dimension must be at least
    // 1.
    const auto size = Size{}
                          .set<Size::LastColumn>(params.width - 1)
                          .set<Size::LastRow>(params.height - 1)
                          .set<Size::LastDepthSlice>(params.depth - 1)
                          .set<Size::LastLayer>(params.arrayLength - 1);
    // For texture buffers the width is laid over the same word as a count of texels; the return
    // picks which of the two is sent.
    const auto bufferSize =
        TracedBufferSize::fromRaw(size.raw()).set<TracedBufferSize::Texels>(params.width);
    const auto& settings = params.compression;
    // Level numbers are passed whole to both the low and the high field, so the split lies in the
    // definitions of the fields.
    const auto kind =
        Kind{}
            .set<Kind::PixelFormat>(params.pixelFormat)
            .set<Kind::TextureType>(params.textureType)
            .set<Kind::Usage>(params.usage)
            .set<Kind::StorageMode>(params.storageMode)
            .set<Kind::CPUCacheMode>(params.cpuCacheMode)
            .set<Kind::CompressWheneverPossible>(settings.get<Settings::WheneverPossible>())
            .set<Kind::CompressionOff>(settings.get<Settings::Off>())
            .set<Kind::CompressionOffOverride>(settings.get<Settings::OffOverride>())
            .set<Kind::FullCompressor>(settings.get<Settings::FullCompressor>())
            .set<Kind::Levels>(params.mipmapLevelCount)
            .set<Kind::LevelsHigh>(params.mipmapLevelCount)
            .set<Kind::BaseLevel>(params.baseLevel)
            .set<Kind::BaseLevelHigh>(params.baseLevel)
            .set<Kind::ViewLevels>(params.viewLevelCount)
            .set<Kind::ViewLevelsHigh>(params.viewLevelCount)
            .set<Kind::LastSample>(params.sampleCount - 1)
            .set<Kind::Rotation>(params.rotation)
            .set<Kind::SurfacePlane>(params.surfacePlane);
    // The footprint is asked for only when a level is really compressed, whatever the settings
    // requested; otherwise the trace shows 0.
    const bool compressed = compressedLevelCount() > 0;
    const auto memory =
        Memory{}
            .set<Memory::PlatformFlag>(platformFlag)
            .set<Memory::OnSurface>(params.surface != nullptr)
            .set<Memory::BufferOnSurface>(params.secondSurface != nullptr)
            .set<Memory::IsView>(isView)
            .set<Memory::ForcedMemoryOrder>(params.forceMemoryOrder)
            .set<Memory::HasRows>(bytesPerRow != 0)
            .set<Memory::BlockTiled>(_blockTiled)
            .set<Memory::Compressed>(compressed)
            .set<Memory::HasFurtherUsage>(params.usage > Kind::Usage::limit)
            .set<Memory::FurtherUsage>(params.usage)
            .set<Memory::HeapOrBufferBacked>(!platformFlag && params.heapOrBufferBacked)
            .set<Memory::Footprint>(compressed ? std::uint64_t(footprint()) : 0);
    return {globalIdentifier, isTextureBuffer() ? bufferSize.raw() : size.raw(), kind.raw(),
            memory.raw()};
}

}  // namespace Zarn
