#include "driver/resources/textures/pixel_back_end_state.h"

#include "driver/resources/textures/image_state.h"

namespace Zarn {
namespace {

using Order = ZarnHardwareTextureMemoryOrder;
using Dimension = ZarnHardwareTextureDimension;
using StateFields = PBEStateEncoderGen7::StateFields;

/// The kinds are those of the image state; a render pass of one layer sees a single image.
ImageKind kindOf(const StateFields& fields) {
    const auto layout = fields.layout;
    const auto ofPass = fields.layerCount < 2 ? ImageKind::d2 : ImageKind::d2Array;
    if (layout.dimension == Dimension::cube) {
        if (fields.renderTarget) return ofPass;
        return layout.isArray() ? ImageKind::cubeArray : ImageKind::cube;
    }
    if (layout.isArray()) {
        if (layout.isMultisample()) return ImageKind::d2MultisampleArray;
        return fields.renderTarget ? ofPass : ImageKind::d2Array;
    }
    switch (layout.dimension) {
        case Dimension::d1:
            return ImageKind::d2;
        case Dimension::d2:
            return layout.isMultisample() ? ImageKind::d2Multisample : ImageKind::d2;
        case Dimension::d3:
            return ImageKind::d3;
        default:
            return ImageKind(StoreShape::Kind::limit);
    }
}

std::uint64_t channelCode(ChannelSource source) {
    return source >= ChannelSource::red && source <= ChannelSource::alpha
               ? std::uint64_t(source) - std::uint64_t(ChannelSource::red)
               : 3;
}

std::uint64_t rotationCode(std::uint32_t rotation) {
    constexpr std::uint8_t codes[] = {0, 1, 2, 3, 1};
    return rotation < std::size(codes) ? codes[rotation] : 0;
}

std::uint64_t sparsePageCode(std::uint32_t pageBytes) {
    switch (pageBytes) {
        case 262144:
            return 3;
        case 65536:
            return 2;
        case 16384:
            return 1;
        default:
            return 0;
    }
}

std::uint64_t transferCode(const StateFields& fields) {
    constexpr std::uint64_t plain = 1, quantizer = 3;
    if (!fields.encodesGamma) return 0;
    const bool video = fields.layout.dimension == Dimension::d2 && fields.layout.isVideo();
    return fields.format.pq && fields.format.video == video ? quantizer : plain;
}

std::uint64_t layersToStore(const StateFields& fields) {
    if (!fields.renderTarget) return fields.arrayLength;
    const auto layers = fields.layout.isArray() ? fields.arrayLength : 1;
    switch (fields.layout.dimension) {
        case Dimension::cube:
            return 6 * layers - fields.firstLayer;
        case Dimension::d3:
            return fields.depth;
        default:
            return fields.arrayLength - fields.firstLayer;
    }
}

std::uint64_t extentOf(const StateFields& fields, ImageKind kind) {
    if (fields.layout.order == Order::linear || fields.layout.order == Order::interchange) {
        return fields.stride == 0 ? 0 : fields.stride - 1;
    }
    switch (kind) {
        case ImageKind::d1Array:
        case ImageKind::d2Array:
        case ImageKind::cubeArray:
        case ImageKind::d2MultisampleArray:
            return layersToStore(fields) - 1;
        default:
            return fields.depth - fields.firstDepthSlice - 1;
    }
}

/// A view with a swizzle stores each channel where it would read it.
ChannelMap storeSwizzle(ChannelMap channels, TLQTextureSwizzleChannels swizzle) {
    for (auto& channel : channels) {
        const auto code = std::uint8_t(channel);
        if (swizzle.red == code) {
            channel = ChannelSource::red;
        } else if (swizzle.green == code) {
            channel = ChannelSource::green;
        } else if (swizzle.blue == code) {
            channel = ChannelSource::blue;
        } else if (swizzle.alpha == code) {
            channel = ChannelSource::alpha;
        }
    }
    return channels;
}

}  // namespace

PixelBackEndState StateFields::encode() const {
    const auto kind = kindOf(*this);
    const bool pageTable = sparsePageBytes != 0 && layout.order == Order::twiddled;
    const auto shape =
        StoreShape{}
            .set<StoreShape::Kind>(std::uint64_t(kind))
            .set<StoreShape::MemoryOrder>(std::uint64_t(layout.order))
            .set<StoreShape::Format>(formatCode)
            .set<StoreShape::ComponentType>(std::uint64_t(componentType))
            .set<StoreShape::First>(channelCode(swizzle[0]))
            .set<StoreShape::Second>(channelCode(swizzle[1]))
            .set<StoreShape::Third>(channelCode(swizzle[2]))
            .set<StoreShape::Fourth>(channelCode(swizzle[3]))
            .set<StoreShape::LastColumn>(width - 1)
            .set<StoreShape::LastRow>(height - 1)
            .set<StoreShape::AccessPattern>(hasAccessPattern)
            .set<StoreShape::LinearOption>(linearOption && layout.order == Order::linear)
            .set<StoreShape::Rotation>(rotationCode(rotation))
            .set<StoreShape::Samples>(sampleCount)
            .set<StoreShape::Mipmapped>(levelCount > 1)
            .set<StoreShape::Compressed>(metadataAddress != 0)
            .set<StoreShape::Sparse>(pageTable)
            .set<StoreShape::SparsePages>(pageTable ? sparsePageCode(sparsePageBytes) : 0);
    auto memory =
        StoreMemory{}
            .set<StoreMemory::Address>(levelAddress)
            .set<StoreMemory::Level>(level)
            .set<StoreMemory::LastLevel>(levelCount - 1)
            .set<StoreMemory::Extent>(extentOf(*this, kind))
            .set<StoreMemory::AlignedLayers>(hasAlignedSlices(layout, mipmapSize, sparsePageBytes))
            .set<StoreMemory::Transfer>(transferCode(*this));

    if (kind == ImageKind::d2Array && layout.order == Order::linear) {
        memory.set<StoreMemory::HasThirdWord>();
        return {shape.raw(), memory.raw(), linearLayers(arrayLength, linearLayerBytes).raw()};
    }
    constexpr std::uint32_t fullChromaCode = 4;
    SecondPlane second;
    memory.set<StoreMemory::HasThirdWord>(
        encodeThirdWord({layout, format, colorSpaceConversion, chromaLocation, fullChromaCode,
                         secondPlaneAddress, metadataAddress, secondPlaneStride},
                        second));
    return {shape.raw(), memory.raw(), second.raw()};
}

StateFields StateFields::of(const Texture& texture) {
    const auto& params = texture.params;
    const auto& format = texture.format;
    const auto size = texture.gpuSize();
    const auto secondPlane = texture.secondPlaneAddress();
    return {
        .format = format,
        .formatCode = format.hardwareCode,
        .componentType = format.componentType,
        .swizzle = storeSwizzle(format.storeSwizzle, params.swizzle),
        .encodesGamma = format.gammaEncoding != eZarnTextureFormatGammaEncoding::none,
        .layout = texture.layout,
        .rotation = params.rotation,
        .colorSpaceConversion = texture.colorSpaceConversion,
        .chromaLocation = texture.chromaLocation,
        .levelAddress = texture.gpuAddress(),
        .secondPlaneAddress = secondPlane,
        .metadataAddress = texture.metadataAddress(),
        .stride = texture.getStride(View::gpu, Units::hardware),
        .secondPlaneStride = secondPlane ? texture.getStride(View::gpu, Units::hardware, 1) : 0,
        .linearLayerBytes = texture.layout.order == Order::linear ? texture.getGPULayerSize() : 0,
        .width = size.width,
        .height = size.height,
        .depth = size.depth,
        .sampleCount = params.sampleCount,
        .arrayLength = params.arrayLength,
        .level = params.baseLevel,
        .levelCount = params.mipmapLevelCount,
        .mipmapSize = texture.getMipmapSize(View::gpu),
        .sparsePageBytes = texture.sparsePageBytes,
        .hasAccessPattern =
            params.compression.get<ZarnTextureCompressionSettings::WriteAccessPattern>() != 0,
    };
}

PixelBackEndState Texture::encodePixelBackEndState() const {
    return StateFields::of(*this).encode();
}

}  // namespace Zarn
