#include "driver/render/framebuffer.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "driver/common/bits.h"
#include "driver/common/saturated.h"
#include "driver/device/deferred_setup.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/render/attachment_access.h"
#include "driver/resources/sampler.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/resources/textures/texture.h"
#include "platform/tellan/tlq_error.h"

namespace Zarn {
namespace {

// ---- Sample positions, in 16ths of a pixel

using SamplePositions = std::array<SamplePosition, 8>;

/// By the logarithm of the number of samples.
constexpr SamplePositions standardPositions[] = {
    {{{8, 8}}},
    {{{12, 12}, {4, 4}}},
    {{{6, 2}, {14, 6}, {2, 10}, {10, 14}}},
    {{{9, 5}, {7, 11}, {13, 9}, {5, 3}, {3, 13}, {1, 7}, {11, 15}, {15, 1}}},
};
/// Of passes that are taken literally.
constexpr SamplePositions nativePositions[] = {
    {{{8, 8}}},
    {{{4, 5}, {12, 11}}},
    {{{6, 2}, {10, 14}, {2, 10}, {14, 6}}},
    {{{6, 2}, {14, 6}, {2, 10}, {10, 14}, {12, 1}, {4, 5}, {13, 12}, {5, 13}}},
};

SamplePositions samplePositions(const FramebufferDriverConfig& config) {
    const auto count = std::min<std::size_t>(config.compilerConfig.rasterSampleCount, 8);
    if (config.samplePositions.empty()) {
        return (config.exactActions ? nativePositions : standardPositions)[floorLog2(count)];
    }
    const auto inSixteenths = [](float pixels) {
        return saturated<std::uint32_t>(pixels * 16 + 0.5f);
    };
    SamplePositions positions{};
    for (std::size_t i = 0; i < std::min(count, config.samplePositions.size()); ++i) {
        const auto& point = config.samplePositions[i];
        positions[i] = {inSixteenths(point.x), inSixteenths(point.y)};
    }
    return positions;
}

// ---- Tiles

TileMemoryLayout layoutOf(const FramebufferDriverConfig& config) {
    auto layout = config.compilerConfig.buildDrawBufferState(config.imageblockSampleLength);
    // Of a pass the size is known, even where programs must not rely on it.
    layout.state.common.set<DrawBuffersInCommon::PartitionSize>(layout.bytesPerSample);
    return layout;
}

TileSize tileOf(Device& device, const FramebufferDriverConfig& config,
                const TileMemoryLayout& layout, bool standalone) {
    if (config.tileWidth && config.tileHeight) return {config.tileWidth, config.tileHeight};
    const auto size = chooseTileSize(layout.bytesPerSample, config.compilerConfig.rasterSampleCount,
                                     config.threadgroupMemoryLength);
    const bool isConsistent = device.options.get<DeviceOptions::ConsistentTileSize>();
    if (!isConsistent || standalone) return size;
    // Encoders that share a pass need the same tiles, whatever other passes get in between.
    return device.smallestTile->shrinkTo(config.isShared ? smallestTileSize : size);
}

/// So many samples that even a full tile of theirs has room in the smallest tile: the layout of
/// most passes does not matter.
bool certainlyFits(const TLQRenderPassDescriptor& descriptor) {
    std::uint64_t samples = std::max({descriptor.defaultRasterSampleCount,
                                      descriptor.defaultColorSampleCount, std::uint64_t(1)});
    const auto count = [&](const TLQRenderPassAttachmentDescriptor& attachment) {
        if (attachment.texture) samples = std::max(samples, attachment.texture->sampleCount());
    };
    std::ranges::for_each(descriptor.colorAttachments, count);
    count(descriptor.depthAttachment);
    count(descriptor.stencilAttachment);
    const auto bytes = FramebufferCompilerConfig::mostBytesPerSample(descriptor.lateBound);
    return chooseTileSize(bytes, std::uint32_t(samples),
                          std::uint32_t(descriptor.threadgroupMemoryLength))
               .width != 0;
}

bool choosesTiles(const TLQRenderPassDescriptor& descriptor) {
    return descriptor.tileWidth != 0 && descriptor.tileHeight != 0;
}

bool hasTileSize(const TLQRenderPassDescriptor& descriptor, DeviceOptions options) {
    const bool isChosen = choosesTiles(descriptor);
    if (!isChosen && certainlyFits(descriptor)) return true;
    const FramebufferDriverConfig config(descriptor, options);
    const auto bytes = layoutOf(config).bytesPerSample;
    const auto samples = config.compilerConfig.rasterSampleCount;
    const auto shared = config.threadgroupMemoryLength;
    return isChosen ? fitsTile(descriptor.tileWidth, descriptor.tileHeight, bytes, samples, shared)
                    : chooseTileSize(bytes, samples, shared).width != 0;
}

/// What is wrong with the bytes that a sample gets when the pass names their number. Whoever writes
/// more than these writes to the next sample.
const char* faultOfSampleBytes(const TLQRenderPassDescriptor& descriptor, DeviceOptions options) {
    if (descriptor.imageblockSampleLength == 0) return nullptr;
    FramebufferDriverConfig config(descriptor, options);
    const auto layout = layoutOf(config);
    // Targets for which tiles have no room lie elsewhere, and may be counted, too.
    if (layout.bytesPerSample + layout.spillBytesPerSample < descriptor.imageblockSampleLength) {
        return "The tiles have no room for so much memory";
    }
    config.imageblockSampleLength = 0;
    return layout.bytesPerSample < layoutOf(config).bytesPerSample
               ? "The targets need more of a sample's memory"
               : nullptr;
}

/// Programs write pixels, never blocks of them.
bool hasPixels(const TLQRenderPassAttachmentDescriptor& attachment) {
    if (!attachment.texture) return true;
    const auto& format =
        Fenwo::TextureFormatTable::chooseTextureFormatOBJC(attachment.texture->pixelFormat());
    return format.renderPixelType != RenderPixelType::none;
}

/// The GPU turns pictures while it stores them in rows, and nowhere else.
bool canBeFlipped(const TLQRenderPassAttachmentDescriptor& attachment) {
    if (!attachment.verticalFlip || !attachment.texture) return true;
    // Samples lie upright, and what they are resolved to may be named later.
    const bool isResolved = attachment.texture->sampleCount() > 1;
    const auto& kept = isResolved ? attachment.resolveTexture : attachment.texture;
    if (!kept || kept->isMemoryless()) return true;
    return static_cast<ZarnFenworFamilyTexture*>(kept.get())->impl()->layout.order ==
           ZarnHardwareTextureMemoryOrder::linear;
}

/// The GPU finds depth and stencil in blocks only. In rows, or in the tiles of shared surfaces, it
/// would also write what lies beside them.
bool liesInBlocks(const TLQRenderPassAttachmentDescriptor& attachment) {
    using Order = ZarnHardwareTextureMemoryOrder;
    const auto hasBlocks = [](GantrelTellanTexture* texture) {
        if (!texture) return true;
        const auto order = static_cast<ZarnFenworFamilyTexture*>(texture)->impl()->layout.order;
        return order == Order::tiled || order == Order::twiddled;
    };
    return hasBlocks(attachment.texture.get()) && hasBlocks(attachment.resolveTexture.get());
}

RenderGeometry geometryOf(const FramebufferDriverConfig& config, const TileMemoryLayout& layout,
                          TileSize tile, std::uint32_t width, std::uint32_t height) {
    RenderGeometry geometry{};
    geometry.width = width;
    geometry.height = height;
    geometry.sampleCount = config.compilerConfig.rasterSampleCount;
    std::ranges::copy(samplePositions(config), geometry.samplePositions);
    geometry.imageBlockBytes = layout.bytesPerSample;
    geometry.tileWidth = tile.width;
    geometry.tileHeight = tile.height;
    geometry.layerCount = config.layerCount;
    return geometry;
}

// ---- Attachments

ColorTargets colorTargetsOf(const FramebufferDriverConfig& config) {
    ColorTargets targets{};
    for (std::size_t i = 0; i < targets.size(); ++i) {
        const auto* const texture = config.attachments[i].image.texture;
        if (!texture) continue;
        targets[i] =
            colorTarget(texture->params.pixelFormat, config.compilerConfig.rasterSampleCount);
    }
    return targets;
}

StoreStates storeStatesOf(const FramebufferDriverConfig& config, const TileMemoryLayout& layout) {
    StoreStates states{};
    for (std::size_t i = 0; i < colorAttachmentCount; ++i) {
        const auto& attachment = config.attachments[i];
        if (!attachment.image.texture) continue;
        const auto& buffer = layout.state.targets[i];
        StoreOptions options{.layerCount = config.layerCount,
                             .gammaInTile = buffer.get<CorvicDrawBuffer::GammaCorrection>() != 0,
                             .packed = (layout.packedTargets & attachmentBit(i)) != 0,
                             .accessPattern = config.attachmentFlag};
        states[i] = storeState(attachment.image, options);
        if (!attachment.resolve.texture) continue;
        options.gammaInTile = false;
        states[resolveSlot(i)] = storeState(attachment.resolve, options);
    }
    return states;
}

/// Their pixels share chroma, or bytes, so that what was stored cannot be loaded as it was.
constexpr std::uint16_t unsplittableFormats[] = {
    240, 241, 500, 501, 502, 505, 506, 508, 509, 520, 521, 522, 525, 526, 528,
    529, 540, 541, 543, 544, 546, 547, 562, 564, 565, 570, 571, 573, 574, 588,
    589, 591, 592, 594, 595, 597, 598, 600, 601, 643, 645, 647, 649};

bool cannotBeSplit(const FramebufferDriverConfig& config) {
    const auto sharesPixels = [](const DriverAttachmentConfig& attachment) {
        const auto* texture = attachment.image.texture;
        return texture &&
               std::ranges::binary_search(unsplittableFormats, texture->params.pixelFormat);
    };
    return config.memoryless || config.imageblockSampleLength || config.threadgroupMemoryLength ||
           std::ranges::any_of(config.attachments, sharesPixels);
}

/// Applications for the first mobile systems rely on an index being just that.
bool indicesCutStrips(const Device& device, const FramebufferDriverConfig& config) {
    constexpr std::uint32_t firstSDK = 12 << 16;
    return !config.exactActions &&
           (!device.host.mobileApplication || device.host.programSDKVersion >= firstSDK);
}

/// Those for old mobile systems find stencil cleared even where they did not ask for it.
bool skipsStencilClears(const Device& device) {
    constexpr std::uint32_t firstSDK = 11 << 16;
    return !device.host.mobileApplication || device.host.programSDKVersion >= firstSDK;
}

SamplerStateFields defaultSampler() {
    SamplerDescriptor descriptor;
    descriptor.modes.set<SamplerModeWord::MaxAnisotropy>(1);
    descriptor.lodMaxClamp = std::numeric_limits<float>::max();
    return samplerStateFields(descriptor);
}

void countUse(ZarnATelemetry& telemetry, const FramebufferDriverConfig& config) {
    const std::pair<TelemetryFeature, bool> features[] = {
        {TelemetryFeature::ProgrammableSampleLocations, !config.samplePositions.empty()},
        {TelemetryFeature::ColorMemoryless, (config.memoryless & colorAttachments) != 0},
        {TelemetryFeature::DepthStencilMemoryless, (config.memoryless & ~colorAttachments) != 0},
        {TelemetryFeature::RenderImageBlock, config.imageblockSampleLength != 0}};
    for (const auto& [feature, isUsed] : features) {
        if (isUsed) telemetry.use(feature);
    }
    for (const auto& attachment : config.attachments) {
        if (attachment.clearColorCounter) telemetry.count(*attachment.clearColorCounter);
    }
}

}  // namespace

PassSize checkPass(const TLQRenderPassDescriptor& descriptor, ZarnFenworFamilyDevice& device) {
    std::uint64_t width = 0, height = 0;
    if (!descriptor.validate(&device, &width, &height)) return {};
    if (!std::ranges::all_of(descriptor.colorAttachments, hasPixels)) {
        TLQReportFailure(0, "TLQRenderPassDescriptor", "Compressed blocks cannot be drawn to");
        return {};
    }
    if (!std::ranges::all_of(descriptor.colorAttachments, canBeFlipped)) {
        TLQReportFailure(0, "TLQRenderPassDescriptor", "Only rows can be stored upside down");
        return {};
    }
    if (!liesInBlocks(descriptor.depthAttachment) || !liesInBlocks(descriptor.stencilAttachment)) {
        TLQReportFailure(0, "TLQRenderPassDescriptor",
                         "Depth or stencil in rows or shared tiles cannot be drawn to");
        return {};
    }
    if (const auto* fault = faultOfSampleBytes(descriptor, device.impl()->options)) {
        TLQReportFailure(0, "TLQRenderPassDescriptor", "%s", fault);
        return {};
    }
    if (!hasTileSize(descriptor, device.impl()->options)) {
        TLQReportFailure(0, "TLQRenderPassDescriptor",
                         choosesTiles(descriptor) ? "The GPU has no such tiles"
                                                  : "The tiles have no room for so much memory");
        return {};
    }
    return {std::uint32_t(width), std::uint32_t(height)};
}

Framebuffer::Framebuffer(ZarnFenworFamilyDevice& device, const FramebufferDriverConfig& config,
                         std::uint32_t width, std::uint32_t height, bool standalone)
    : config(config),
      layout(layoutOf(config)),
      geometry(geometryOf(config, layout, tileOf(*device.impl(), config, layout, standalone), width,
                          height)),
      storage(tileStorage({geometry.tileWidth, geometry.tileHeight}, layout.bytesPerSample,
                          config.compilerConfig.colorSampleCount, config.threadgroupMemoryLength)),
      colorTargets(colorTargetsOf(config)),
      storeStates(storeStatesOf(config, layout)),
      background(backgroundObjectKey(config, layout.state,
                                     device.impl()->compilerOverrides.primitiveNumbering)),
      resume(resumeKey(background)),
      endOfTile(endOfTilePrograms(config, layout, storeStates)),
      storeActions(config, endOfTile.lateToSoftware, layout.spillBytesPerSample != 0,
                   device.impl()->options),
      _isUnsplittable(cannotBeSplit(config)),
      _restartsStrips(indicesCutStrips(*device.impl(), config)),
      _skipsStencilClears(skipsStencilClears(*device.impl())),
      _splitState((standalone ? endOfTile.full : endOfTile.split).state) {
    spillTileMemory(*device.impl());
    describeLoads(standalone ? background : resume);
    countUse(device.telemetry(), config);
}

void Framebuffer::addResolveTarget(std::size_t attachment, const AttachmentImage& image) {
    config.addResolve(attachment, image);
    storeStates = storeStatesOf(config, layout);
    endOfTile = endOfTilePrograms(config, layout, storeStates);
    ++_endOfTileChanges;
    storeActions.addResolveTarget(attachment, endOfTile.lateToSoftware);
}

bool Framebuffer::hasDepth16() const {
    const auto* const depth = config.attachments[depthIndex].image.texture;
    return depth && depth->format.depthKind == TextureDepthKind::unorm16;
}

bool Framebuffer::storesInSoftware() const {
    if (!endOfTile.software) return false;
    const auto& [stored, skipped, deferred] = endOfTile.software->slots;
    return (stored & ~deferred) || (deferred & storeActions.lateSoftwareStores());
}

/// Targets for which there is no room in tile memory lie in a buffer that all passes share.
void Framebuffer::spillTileMemory(Device& device) {
    const auto tilePixels = geometry.tileWidth * geometry.tileHeight;
    _spilled.tilesPerBlock = storage.tilesPerBlock;
    _spilled.bytesPerSample = layout.bytesPerSample;
    _spilled.bytesPerTile =
        tilePixels * config.compilerConfig.colorSampleCount * layout.spillBytesPerSample;
    if (_spilled.bytesPerTile == 0) return;
    // Never more than lies in the tiles of a core. All passes ask for as much: encoders that share
    // one have to get the same buffer, which nobody in between may have replaced.
    constexpr std::uint64_t slack = 16;
    _spilledBuffer = device.deferred->framebufferBuffer.getBufferInfo(
        std::uint64_t{tileMemoryOfCore} * device.coreCount + slack);
    if (_spilledBuffer) _spilled.address = _spilledBuffer->gpuAddress();
}

/// What tiles cannot hold lies where programs find it by the number of tiles in a core.
bool Framebuffer::hasTilesFor(const Framebuffer& other) const {
    return std::memcmp(&other.geometry, &geometry, sizeof geometry) == 0 &&
           other.config.rateMap == config.rateMap &&
           other.storage.totalBytes <= storage.totalBytes &&
           (other._spilled.bytesPerTile == 0 || other._spilled == _spilled);
}

void Framebuffer::shareTilesWith(const Framebuffer& other) {
    _isUnsplittable |= other._isUnsplittable;
    config.imageblockSampleLength =
        std::max(config.imageblockSampleLength, other.config.imageblockSampleLength);
}

void Framebuffer::describeLoads(const BackgroundObjectProgramKey& afterSplit) {
    _background.sampler = defaultSampler();
    _backgroundDriver.spilled = _spilled;
    _backgroundDriver.resume = {afterSplit.drawBuffers, afterSplit.state};
    for (std::size_t i = 0; i < colorAttachmentCount; ++i) {
        const auto& attachment = config.attachments[i];
        if (!attachment.image.texture) continue;
        _background.images[i] = loadState(attachment.image);
        _backgroundDriver.clearWords[i] = attachment.clearWords;
        _backgroundDriver.transforms[i] =
            attachmentTransform(*attachment.image.texture, attachment.image.flipped);
        _backgroundDriver.layers[i] = attachmentLayer(attachment.image);
    }
}

EndOfTileDriverArgumentTable Framebuffer::endOfTileArguments() const {
    using Image = EndOfTileDriverArgumentTable::Image;
    EndOfTileDriverArgumentTable table;
    table.spilled = _spilled;
    table.split = _splitState;
    table.lateStores = storeActions.lateStores();
    table.lateSoftwareStores = storeActions.lateSoftwareStores();
    table.stores = storeStates;
    for (std::size_t slot = 0; slot < storeSlotCount; ++slot) {
        const auto index = slot % colorAttachmentCount;
        const auto& attachment = config.attachments[index];
        const auto& image = slot == index ? attachment.image : attachment.resolve;
        if (!image.texture) continue;
        table.sampleOffsets[slot] =
            std::uint32_t(layout.state.targets[index].get<CorvicDrawBuffer::PartitionOffset>() %
                          layout.bytesPerSample);
        if (image.texture->sparseTier != SparseTier::residencyCompanion) continue;
        table.addresses[slot] = image.texture->getGPUVirtualAddress(0, 0, image.depthPlane);
        table.residencyAddresses[slot] = image.texture->residencyCompanion()->gpuAddress();
        table.images[slot].set<Image::Level>(image.level).set<Image::Slice>(image.slice);
    }
    return table;
}

}  // namespace Zarn
