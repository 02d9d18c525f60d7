/// What a pipeline knows of its render targets. A description may leave formats, blending, write
/// masks and the order of targets open; whoever specializes the pipeline fills them in, field by
/// field. What is known once does not change any more.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace Zarn {

struct SpecializableRenderPipelineState {
    /// Everything is open.
    SpecializableRenderPipelineState();
    explicit SpecializableRenderPipelineState(const TLQRenderPipelineSettings& settings);

    /// Fills in what is open. A logic operation that is enabled counts whatever was known; sample
    /// counts are never open.
    void specialize(const TLQRenderPipelineSettings& settings);
    bool hasAnyUnspecialized() const;
    /// What is still open does not exist, or does what it does by default.
    void unspecializedToDefault();
    /// Shows applications what is open.
    void reconstructColorAttachments(TLQRenderPipelineColorAttachments& attachments) const;

    TLQRenderPipelineColorAttachments colorAttachments;  ///< values as in the API
    std::uint64_t mapping = TLQColorAttachmentMappingStateUnspecialized;
    /// With a map of its own, a pipeline does not know what lies where until it is specialized.
    bool areMappedFormatsOpen = true;
    std::uint32_t rasterSampleCount = 0, colorSampleCount = 0;
    std::optional<std::uint64_t> logicOperation;
};

}  // namespace Zarn
