/// The attachments of a render pass as plain values: what is drawn to, what it is resolved to, and
/// which contents are loaded, cleared and stored. Encoders fill it from the application's
/// descriptor, blits from their textures; the framebuffer is built from it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "driver/compiler/framebuffer_compiler_config.h"
#include "driver/device/options.h"
#include "driver/device/telemetry.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanBuffer;
class GantrelTellanResource;
class TLQRenderPassDescriptor;

namespace Zarn {

class Texture;
class WarpFunction;

/// Eight colour attachments, then depth and stencil.
constexpr std::size_t colorAttachmentCount = 8, depthIndex = 8, stencilIndex = 9,
                      attachmentCount = 10;

/// By the application's number. `attachmentCount`: there is none.
constexpr std::size_t colorAttachment(std::uint64_t index) {
    return index < colorAttachmentCount ? std::size_t(index) : attachmentCount;
}

/// A bit for each attachment.
using AttachmentMask = std::uint32_t;
constexpr AttachmentMask attachmentBit(std::size_t index) { return 1u << index; }
constexpr AttachmentMask colorAttachments = attachmentBit(colorAttachmentCount) - 1;

struct AttachmentActions {
    AttachmentMask clear = 0, load = 0;
    AttachmentMask store = 0, resolve = 0, dontCare = 0;
    AttachmentMask deferred = 0;  ///< how they are stored is decided later

    friend bool operator==(const AttachmentActions&, const AttachmentActions&) = default;
};

/// What lies in the tiles alone is never stored, only resolved.
constexpr std::uint64_t storeActionWithoutMemory(std::uint64_t action) {
    const bool resolves =
        action == TLQStoreActionResolve || action == TLQStoreActionStoreAndResolve;
    if (action == TLQStoreActionUnknown) return action;
    return resolves ? TLQStoreActionResolve : TLQStoreActionDontCare;
}

/// One image of a texture. `level` counts from the texture's first.
struct AttachmentImage {
    GantrelTellanResource* resource = nullptr;
    const Texture* texture = nullptr;
    std::uint32_t slice = 0, level = 0, depthPlane = 0;
    bool flipped = false;  ///< upside down; only colours can be

    /// Counted from the first that lies in the texture's memory.
    std::uint32_t layoutLevel() const;
};

struct DriverAttachmentConfig {
    AttachmentImage image, resolve;
    /// As programs write them. Depth is a float, stencil an integer, both in the first word.
    std::array<std::uint32_t, 4> clearWords{};
    std::uint64_t storeAction = TLQStoreActionUnknown;
    std::optional<TelemetryCounter> clearColorCounter;
};

struct FramebufferDriverConfig {
    FramebufferDriverConfig(const TLQRenderPassDescriptor& descriptor, DeviceOptions options);

    /// What happens to the colour attachments of a pass of the driver's own.
    struct OwnActions {
        std::optional<std::uint32_t> clear;  ///< to this word in every channel
        bool load = false, store = false;
    };
    FramebufferDriverConfig(std::span<const AttachmentImage> images, const OwnActions& wanted);

    /// What the attachment is resolved to.
    void addResolve(std::size_t index, const AttachmentImage& image);
    /// Other encoders have part in the pass, with configurations of their own. What becomes of the
    /// attachments is settled later, whatever was said of it.
    void share();

    std::array<DriverAttachmentConfig, attachmentCount> attachments;
    AttachmentMask present = 0, resolvePresent = 0, memoryless = 0;
    AttachmentActions actions;
    FramebufferCompilerConfig compilerConfig;
    static constexpr std::uint32_t maxLayerCount = 2048;
    std::uint32_t layerCount = 1;
    // How depth and stencil are resolved, as the GPU knows it.
    std::uint32_t depthFilter = 0, stencilFilter = 0;

    bool isShared = false;
    bool exactActions = false;  ///< the application means them literally
    bool clearsNotResolved = false;
    bool attachmentFlag = false;
    bool untracked = false;                 ///< some texture's hazards are not ours to watch
    std::vector<TLQPoint> samplePositions;  ///< in pixels; empty: the usual ones
    GantrelTellanBuffer* visibilityResults = nullptr;

    std::uint32_t tileWidth = 0, tileHeight = 0;  ///< either 0: the framebuffer chooses
    std::uint32_t imageblockSampleLength = 0, threadgroupMemoryLength = 0;
    const WarpFunction* rateMap = nullptr;

private:
    void addAttachment(std::size_t index, const AttachmentImage& image, std::uint64_t loadAction,
                       std::uint64_t storeAction);
    void watchHazards(const AttachmentImage& image);
    void countSamples(std::uint32_t defaultColorCount, std::uint32_t defaultRasterCount);
    void inferActions(DeviceOptions options);
};

}  // namespace Zarn
