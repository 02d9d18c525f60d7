/// The state of a render encoder that is not a resource: its pipeline and how primitives are cut,
/// tested and blended. Setters only write down what they are told and mark what changed; the next
/// draw sends exactly that.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "platform/tellan/tlq_types.h"

class ZarnFenworFamilyDepthStencilState;

namespace Zarn {

class FragmentProgramVariant;
class RenderContext;
class RenderPipeline;
class VertexProgramVariant;

/// Groups of state that draws send again when they changed; see dirty_arguments.h for the
/// programs'.
struct DrawGroup {
    enum : unsigned {
        vertexProgram = 0,
        fragmentProgram = 1,
        outputs = 2,
        vertexArguments = 6,
        fragmentArguments = 36,
        raster = 44,
        scissors = 45,
        depthBias = 46,
        viewports = 48,
        primitives = 49,
        tableIndices = 50,
        clipRegions = 54,
        depthRanges = 55,
    };
    static constexpr std::uint64_t bit(unsigned group) { return std::uint64_t(1) << group; }
    /// Everything that draws of the driver's own put in place of the application's.
    static constexpr std::uint64_t fixedFunction = 0x005F700000000004;
};

class RenderState {
public:
    explicit RenderState(RenderContext& context);

    // ---- What encoders set. Numbers are the API's.

    /// It must live until the command buffer is done.
    void setPipeline(const RenderPipeline& pipeline);
    void setViewports(std::span<const TLQViewport> viewports);
    void setScissorRects(std::span<const TLQScissorRect> rects);
    void setCullMode(std::uint64_t mode);
    void setFrontFacingWinding(std::uint64_t winding);
    void setDepthClipMode(std::uint64_t mode);
    void setDepthBias(float bias, float slopeScale, float clamp);
    void setTriangleFillMode(std::uint64_t mode);
    void setLineWidth(float width);
    void setPointSize(float size);
    /// None: neither tests nor writes anything.
    void setDepthStencilState(const ZarnFenworFamilyDepthStencilState* state);
    void setStencilReferenceValues(std::uint32_t front, std::uint32_t back);
    void setBlendColor(const std::array<float, 4>& color);
    void setAlphaTestReferenceValue(float reference);
    void setViewportTransformEnabled(bool enabled);
    void setProvokingVertexMode(std::uint64_t mode);
    void setPrimitiveRestart(bool enabled, std::uint32_t index = 0xFFFFFFFF);
    void setVisibilityResultMode(std::uint64_t mode, std::uint64_t offset);
    /// Mode 1: `value` is a mask of views; else their number.
    void setVertexAmplificationMode(std::uint64_t mode, std::uint64_t value);
    /// `mappings`: one for each view; none: the first views as they are.
    void setVertexAmplificationCount(std::uint32_t count,
                                     const TLQVertexAmplificationViewMapping* mappings);
    /// By logical attachment, the physical one.
    void setColorAttachmentMap(const std::array<std::uint8_t, 8>& map);

private:
    RenderContext& _context;
};

}  // namespace Zarn
