/*
 * Merges what is known of a pipeline's render targets into a state whose fields are either settled
 * or open. An open field holds the API's own unspecialized value. The constructors begin with
 * everything open, `specialize` may run several times and fills what is still open, and
 * `unspecializedToDefault` settles the rest. The helpers for one attachment share a table of blend
 * fields, so that filling, closing and testing treat them alike.
 */
#include "driver/compiler/specializable_state.h"

#include <algorithm>

namespace Zarn {
namespace {

using Attachment = TLQRenderPipelineColorAttachment;

// One blend setting that can be open. `open` is a threshold as well as a value: whatever is equal
// to it or above counts as open.
struct BlendField {
    std::uint64_t Attachment::*value;
    std::uint64_t open, byDefault;
};
// With these defaults a blend gives source times one plus destination times zero, which is the
// source unchanged.
constexpr BlendField blendFields[] = {
    {&Attachment::sourceRGBBlendFactor, TLQBlendFactorUnspecialized, TLQBlendFactorOne},
    {&Attachment::sourceAlphaBlendFactor, TLQBlendFactorUnspecialized, TLQBlendFactorOne},
    {&Attachment::destinationRGBBlendFactor, TLQBlendFactorUnspecialized, TLQBlendFactorZero},
    {&Attachment::destinationAlphaBlendFactor, TLQBlendFactorUnspecialized, TLQBlendFactorZero},
    {&Attachment::rgbBlendOperation, TLQBlendOperationUnspecialized, TLQBlendOperationAdd},
    {&Attachment::alphaBlendOperation, TLQBlendOperationUnspecialized, TLQBlendOperationAdd},
};

bool isWriteMaskOpen(const Attachment& attachment) {
    return attachment.writeMask & TLQColorWriteMaskUnspecialized;
}

void specialize(Attachment& attachment, const Attachment& known) {
    if (attachment.pixelFormat == TLQPixelFormatUnspecialized) {
        attachment.pixelFormat = known.pixelFormat;
    }
    if (attachment.blendingState == TLQBlendingStateUnspecialized) {
        attachment.blendingState = known.blendingState <= TLQBlendingStateUnspecialized
                                       ? known.blendingState
                                       : std::uint64_t{TLQBlendingStateOff};
    }
    // Tests the state as the step above left it, so one call can turn blending on and fill its
    // factors. While blending is off or open, the factors in `known` are not taken.
    if (attachment.blendingState == TLQBlendingStateOn) {
        for (const auto& [value, open, byDefault] : blendFields) {
            // A value beyond the enumeration is never stored: whatever lies above `open` becomes
            // `open`, and a later call can still fill the field.
            if (attachment.*value >= open) attachment.*value = std::min(known.*value, open);
        }
    }
    if (isWriteMaskOpen(attachment)) {
        attachment.writeMask =
            isWriteMaskOpen(known) ? known.writeMask : known.writeMask & TLQColorWriteMaskAll;
    }
}

void closeByDefault(Attachment& attachment) {
    // Has to come first: a format that turns into none makes the target absent, and blending and
    // the write mask below depend on that.
    if (attachment.pixelFormat == TLQPixelFormatUnspecialized) {
        attachment.pixelFormat = TLQPixelFormatNone;
    }
    const bool isPresent = attachment.pixelFormat != TLQPixelFormatNone;
    if (!isPresent || attachment.blendingState == TLQBlendingStateUnspecialized) {
        attachment.blendingState = TLQBlendingStateOff;
    }
    for (const auto& [value, open, byDefault] : blendFields) {
        if (attachment.*value >= open) attachment.*value = byDefault;
    }
    if (isWriteMaskOpen(attachment)) {
        attachment.writeMask = isPresent ? TLQColorWriteMaskAll : TLQColorWriteMaskNone;
    }
}

bool isOpen(const Attachment& attachment) {
    // The mask is tested before the format, so an open mask makes even a target without a format
    // count as open.
    if (isWriteMaskOpen(attachment)) return true;
    if (attachment.pixelFormat == TLQPixelFormatNone) return false;
    // Blend fields count only with blending on, because `specialize` leaves them open otherwise
    // and the state would never count as complete.
    return attachment.pixelFormat == TLQPixelFormatUnspecialized ||
           attachment.blendingState == TLQBlendingStateUnspecialized ||
           (attachment.blendingState == TLQBlendingStateOn &&
            std::ranges::any_of(blendFields, [&](const auto& field) {
                return attachment.*field.value >= field.open;
            }));
}

}  // namespace

SpecializableRenderPipelineState::SpecializableRenderPipelineState() {
    for (auto& attachment : colorAttachments) {
        attachment.pixelFormat = TLQPixelFormatUnspecialized;
        attachment.blendingState = TLQBlendingStateUnspecialized;
        attachment.writeMask = TLQColorWriteMaskUnspecialized;
        for (const auto& field : blendFields) attachment.*field.value = field.open;
    }
}

SpecializableRenderPipelineState::SpecializableRenderPipelineState(
    const TLQRenderPipelineSettings& settings)
    : SpecializableRenderPipelineState() {
    specialize(settings);
    rasterSampleCount = std::uint8_t(settings.rasterSampleCount);
    // Zero color samples stand for as many as there are raster samples: 4 and 0 give 4 and 4.
    colorSampleCount = std::uint8_t(settings.colorSampleCount ? settings.colorSampleCount
                                                              : settings.rasterSampleCount);
}

void SpecializableRenderPipelineState::specialize(const TLQRenderPipelineSettings& settings) {
    for (std::size_t i = 0; i < colorAttachments.size(); ++i) {
        Zarn::specialize(colorAttachments[i], settings.colorAttachments[i]);
    }
    if (mapping == TLQColorAttachmentMappingStateUnspecialized) {
        const auto known = settings.colorAttachmentMappingState;
        mapping = known <= TLQColorAttachmentMappingStateUnspecialized
                      ? known
                      : std::uint64_t{TLQColorAttachmentMappingStateBoundLate};
    }
    // A disabled operation in later settings does not clear one that was enabled earlier.
    if (settings.isLogicOperationEnabled) logicOperation = settings.logicOperation;
}

bool SpecializableRenderPipelineState::hasAnyUnspecialized() const {
    // `specialize` does not touch `areMappedFormatsOpen`, so a mapped pipeline stays open after it
    // until that field is cleared, as `unspecializedToDefault` does.
    return mapping == TLQColorAttachmentMappingStateUnspecialized ||
           (mapping == TLQColorAttachmentMappingStateMapped && areMappedFormatsOpen) ||
           std::ranges::any_of(colorAttachments, isOpen);
}

void SpecializableRenderPipelineState::unspecializedToDefault() {
    for (auto& attachment : colorAttachments) closeByDefault(attachment);
    if (mapping == TLQColorAttachmentMappingStateUnspecialized) {
        mapping = TLQColorAttachmentMappingStateBoundLate;
    }
    areMappedFormatsOpen = false;
}

void SpecializableRenderPipelineState::reconstructColorAttachments(
    TLQRenderPipelineColorAttachments& attachments) const {
    for (std::size_t i = 0; i < attachments.size(); ++i) {
        const auto& known = colorAttachments[i];
        auto& attachment = attachments[i];
        attachment.pixelFormat = known.pixelFormat;
        // An absent target gets its format only, and the caller's other fields stay as they were.
        // With blending off, the same holds for factors and operations.
        if (known.pixelFormat == TLQPixelFormatNone) continue;
        attachment.blendingState = known.blendingState;
        attachment.writeMask = known.writeMask;
        if (known.blendingState == TLQBlendingStateOff) continue;
        for (const auto& field : blendFields) attachment.*field.value = known.*field.value;
    }
}

}  // namespace Zarn
