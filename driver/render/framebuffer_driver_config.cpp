/*
 * Turns a render pass, given as an application's descriptor or as a plain list of images, into
 * masks with one bit per attachment, plus clear words and sample counts. Both constructors send
 * each image through `addAttachment`, which fills the masks that later steps refine. Resolve
 * targets and clear values need the attachment to be there already, sample counts need all
 * textures, and inferred actions need the finished masks. Textures, rate map and visibility buffer
 * are held by bare pointers, so somebody else must keep them alive.
 */
#include "driver/render/framebuffer_driver_config.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "driver/common/saturated.h"
#include "driver/render/rasterization_rate_map.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {
namespace {

/// Integer formats take whole numbers, all others floats.
std::uint32_t clearWord(RenderPixelType type, double value) {
    switch (type) {
        case RenderPixelType::uint8:
        case RenderPixelType::uint16:
        case RenderPixelType::uint32:
        case RenderPixelType::uint1010102:
            return saturated<std::uint32_t>(value);
        case RenderPixelType::sint8:
        case RenderPixelType::sint16:
        case RenderPixelType::sint32:
            // Saturates as a signed number first, so that negative values keep their bit pattern:
            // -1 becomes 0xFFFFFFFF, where the unsigned branch is for formats without negative
            // values.
            return std::uint32_t(saturated<std::int32_t>(value));
        default:
            // Narrows to float before taking the bits, so 1.0 gives 0x3F800000.
            return std::bit_cast<std::uint32_t>(float(value));
    }
}

/// Channels that the format does not store match everything.
TelemetryCounter clearColorCounter(const TextureFormat& format, const TLQClearColor& color) {
    using Counter = TelemetryCounter;
    constexpr struct {
        Counter counter;
        double color, alpha;
    } kinds[] = {{Counter::ClearColorAllZerosTranslucentCount, 0, 0},
                 {Counter::ClearColorAllOnesTranslucentCount, 1, 0},
                 {Counter::ClearColorAllZerosOpaqueCount, 0, 1},
                 {Counter::ClearColorAllOnesOpaqueCount, 1, 1}};
    // The first match wins, so the order of `kinds` matters where a format stores no alpha: opaque
    // black (0, 0, 0, 1) then matches the first entry already and counts as translucent zeros.
    for (const auto& kind : kinds) {
        bool matches = true;
        for (std::size_t channel = 0; channel < color.size(); ++channel) {
            constexpr double tolerance = 0.000001;
            const double wanted = channel == 3 ? kind.alpha : kind.color;
            matches &= format.swizzle[channel] <= ChannelSource::one ||
                       std::abs(color[channel] - wanted) < tolerance;
        }
        if (matches) return kind.counter;
    }
    return Counter::ClearColorOtherCount;
}

// The texture must not be null and must be of this driver's family, as the cast is unchecked.
// `flipped` stays false here; the constructor sets it later.
AttachmentImage imageOf(GantrelTellanTexture* texture, std::uint64_t slice, std::uint64_t level,
                        std::uint64_t depthPlane) {
    return {texture, static_cast<ZarnFenworFamilyTexture*>(texture)->impl(), std::uint32_t(slice),
            std::uint32_t(level), std::uint32_t(depthPlane)};
}

// Needs `attachment.image` to be set, since the texture's format decides how colours are encoded.
// Depth and stencil get their word whatever the load action is; colours only when they are
// cleared, and otherwise `clearColorCounter` stays empty.
void setClearValue(std::size_t index, const TLQRenderPassAttachmentDescriptor& wanted,
                   DriverAttachmentConfig& attachment) {
    auto& words = attachment.clearWords;
    if (index == depthIndex) {
        // Clamped, so a clear depth of 1.5 is written as 1.0.
        words[0] = std::bit_cast<std::uint32_t>(float(std::clamp(wanted.clearDepth, 0.0, 1.0)));
    } else if (index == stencilIndex) {
        words[0] = wanted.clearStencil;
    } else if (wanted.loadAction == TLQLoadActionClear) {
        const auto& format = attachment.image.texture->format;
        std::transform(wanted.clearColor.begin(), wanted.clearColor.end(), words.begin(),
                       [&](double value) { return clearWord(format.renderPixelType, value); });
        attachment.clearColorCounter = clearColorCounter(format, wanted.clearColor);
    }
}

}  // namespace

// For a texture whose `baseLevel` is 2, level 1 is level 3 of the layout. `texture` must be set.
std::uint32_t AttachmentImage::layoutLevel() const { return texture->params.baseLevel + level; }

// The layer count is clamped while it still has 64 bits, so that a huge length cannot wrap when
// narrowed: 0 becomes 1, and 5000 becomes 2048.
FramebufferDriverConfig::FramebufferDriverConfig(const TLQRenderPassDescriptor& descriptor,
                                                 DeviceOptions options)
    : layerCount(std::uint32_t(
          std::clamp<std::uint64_t>(descriptor.renderTargetArrayLength, 1, maxLayerCount))),
      exactActions(descriptor.noActionInference),
      clearsNotResolved(descriptor.clearsNotResolved),
      attachmentFlag(descriptor.attachmentFlag),
      visibilityResults(descriptor.visibilityResultBuffer.get()),
      tileWidth(std::uint32_t(descriptor.tileWidth)),
      tileHeight(std::uint32_t(descriptor.tileHeight)),
      imageblockSampleLength(std::uint32_t(descriptor.imageblockSampleLength)),
      threadgroupMemoryLength(std::uint32_t(descriptor.threadgroupMemoryLength)) {
    // With this option, an attachment that is only resolved keeps its samples in memory too,
    // unless it has no memory or the application wants its actions taken literally.
    const bool storesResolved = options.get<DeviceOptions::StoreAction>() && !exactActions;
    for (std::size_t i = 0; i < attachmentCount; ++i) {
        const auto& wanted = i == depthIndex     ? descriptor.depthAttachment
                             : i == stencilIndex ? descriptor.stencilAttachment
                                                 : descriptor.colorAttachments[i];
        // The slot keeps its defaults and its bit in `present` stays clear; a resolve texture
        // given without an attachment is ignored.
        if (!wanted.texture) continue;
        const bool alsoStores = storesResolved && wanted.storeAction == TLQStoreActionResolve &&
                                !wanted.texture->isMemoryless();
        // Has to come before `addResolve`, which reads the store action recorded here.
        addAttachment(
            i, imageOf(wanted.texture.get(), wanted.slice, wanted.level, wanted.depthPlane),
            wanted.loadAction, alsoStores ? TLQStoreActionStoreAndResolve : wanted.storeAction);
        if (wanted.resolveTexture) {
            addResolve(i, imageOf(wanted.resolveTexture.get(), wanted.resolveSlice,
                                  wanted.resolveLevel, wanted.resolveDepthPlane));
        }
        // The flips follow after this because `addAttachment` and `addResolve` overwrite the whole
        // image, `flipped` included.
        setClearValue(i, wanted, attachments[i]);
        // Samples that are resolved upside down lie upright themselves.
        attachments[i].resolve.flipped = wanted.verticalFlip && i < colorAttachmentCount;
        attachments[i].image.flipped =
            attachments[i].resolve.flipped && wanted.texture->sampleCount() == 1;
    }
    const auto& depth = descriptor.depthAttachment;
    // Zero means that there is no depth attachment, so real filters move up by one. The stencil
    // filter counts only beside depth; without depth it is 1, the same as for filter 0.
    depthFilter = depth.texture ? std::uint32_t(depth.resolveFilter) + 1 : 0;
    stencilFilter =
        depth.texture ? std::uint32_t(descriptor.stencilAttachment.resolveFilter) + 1 : 1;

    countSamples(std::uint32_t(descriptor.defaultColorSampleCount),
                 std::uint32_t(descriptor.defaultRasterSampleCount));
    samplePositions = descriptor.samplePositions;
    compilerConfig.isForLateBinding = descriptor.lateBound;
    if (descriptor.rasterizationRateMap) {
        rateMap = static_cast<ZarnFenworFamilyRasterizationRateMap*>(
                      descriptor.rasterizationRateMap.get())
                      ->getImpl();
    }
    if (!exactActions) inferActions(options);
}

// Positions in `images` become attachment indices, so there may be at most eight: a ninth would
// land on depth. Clearing wins over loading, and a clear to 0 still counts, because the optional
// is tested and not its word.
FramebufferDriverConfig::FramebufferDriverConfig(std::span<const AttachmentImage> images,
                                                 const OwnActions& wanted) {
    const auto load = wanted.clear  ? TLQLoadActionClear
                      : wanted.load ? TLQLoadActionLoad
                                    : TLQLoadActionDontCare;
    for (std::size_t i = 0; i < images.size(); ++i) {
        addAttachment(i, images[i], load,
                      wanted.store ? TLQStoreActionStore : TLQStoreActionDontCare);
        attachments[i].clearWords.fill(wanted.clear.value_or(0));
    }
    // With no defaults and no depth, the raster count follows the colours: images of 4 samples
    // give 4 and 4.
    countSamples(0, 0);
}

void FramebufferDriverConfig::addAttachment(std::size_t index, const AttachmentImage& image,
                                            std::uint64_t loadAction, std::uint64_t storeAction) {
    const auto bit = attachmentBit(index);
    const auto& texture = *image.texture;
    const bool hasMemory = texture.params.storageMode != TLQStorageModeMemoryless;
    // Done before the action is recorded, so that `storeAction` and the masks agree: without
    // memory, store-and-resolve becomes resolve, and store becomes don't care.
    if (!hasMemory) storeAction = storeActionWithoutMemory(storeAction);
    attachments[index].image = image;
    attachments[index].storeAction = storeAction;
    present |= bit;
    if (!hasMemory) memoryless |= bit;
    // Points into the texture, which must therefore outlive this configuration.
    if (index < colorAttachmentCount) compilerConfig.targets[index].format = &texture.format;
    watchHazards(image);

    if (loadAction == TLQLoadActionClear) actions.clear |= bit;
    // Without memory there is nothing to load, so no bit is set.
    if (loadAction == TLQLoadActionLoad && hasMemory) actions.load |= bit;
    // Sets at most one of `store`, `dontCare` and `deferred`. A plain resolve sets none of them;
    // its bit comes from `addResolve`, once there is a target.
    switch (storeAction) {
        case TLQStoreActionDontCare:
            actions.dontCare |= bit;
            break;
        case TLQStoreActionCustomSampleDepthStore:
            if (index == depthIndex) actions.store |= bit;
            break;
        case TLQStoreActionStore:
        case TLQStoreActionStoreAndResolve:
            actions.store |= bit;
            break;
        case TLQStoreActionUnknown:
            actions.deferred |= bit;
            break;
        default:
            break;
    }
}

// The target is recorded even if the store action does not resolve, but `actions.resolve` is set
// only if it does.
void FramebufferDriverConfig::addResolve(std::size_t index, const AttachmentImage& image) {
    auto& attachment = attachments[index];
    attachment.resolve = image;
    resolvePresent |= attachmentBit(index);
    if (attachment.storeAction == TLQStoreActionResolve ||
        attachment.storeAction == TLQStoreActionStoreAndResolve) {
        actions.resolve |= attachmentBit(index);
    }
    watchHazards(image);
}

// Clears and loads stay as they were, and so do the resolve targets. Call it after the attachments
// are added, as `deferred` is copied from `present`.
void FramebufferDriverConfig::share() {
    isShared = true;
    actions.deferred = present;
    actions.store = actions.resolve = actions.dontCare = 0;
}

// One untracked texture, attachment or resolve target, marks the whole pass, and nothing resets
// it.
void FramebufferDriverConfig::watchHazards(const AttachmentImage& image) {
    untracked = untracked ||
                (image.resource->resourceOptions() & TLQResourceOptionsHazardTrackingModeUntracked);
}

/// Depth and stencil say how often the pass rasterizes, colours how many samples they keep.
void FramebufferDriverConfig::countSamples(std::uint32_t defaultColorCount,
                                           std::uint32_t defaultRasterCount) {
    std::uint32_t color = defaultColorCount ? defaultColorCount : defaultRasterCount;
    for (std::size_t i = 0; i < colorAttachmentCount; ++i) {
        // The last colour attachment with a texture decides.
        if (const auto* texture = attachments[i].image.texture) color = texture->params.sampleCount;
    }
    std::uint32_t raster = defaultRasterCount;
    // Depth comes last so that it overrides stencil.
    for (const auto i : {stencilIndex, depthIndex}) {
        if (const auto* texture = attachments[i].image.texture)
            raster = texture->params.sampleCount;
    }
    // A count that nobody gave takes the other's value, and with neither known both become 1. Two
    // known counts may differ: colour 2 with raster 4 stays so.
    if (color == 0 || raster == 0) color = raster = std::max({color, raster, 1u});
    compilerConfig.colorSampleCount = color;
    compilerConfig.rasterSampleCount = raster;
}

/// Nothing is lost that an application might still want, when the device's options ask for it.
void FramebufferDriverConfig::inferActions(DeviceOptions options) {
    if (!options.get<DeviceOptions::FramebufferActions>()) return;
    // With `dontCare` 0b11 and `memoryless` 0b10, bit 0 moves to `deferred` and bit 1 stays. Only
    // the masks change; each `storeAction` keeps its value.
    const auto undecided = actions.dontCare & ~memoryless;
    actions.deferred |= undecided;
    actions.dontCare &= ~undecided;
    if (options.get<DeviceOptions::LoadAction>()) {
        // Whatever is not cleared and has memory is loaded, even where the descriptor said don't
        // care.
        actions.load |= present & ~memoryless & ~actions.clear;
    }
}

}  // namespace Zarn
