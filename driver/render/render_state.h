/// The state of a render encoder that is not a resource: its pipeline and how primitives are cut,
/// tested and blended. Setters only write down what they are told and mark what changed; the next
/// draw sends exactly that.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <tuple>
#include <utility>

#include "driver/hardware/builtin_state.h"
#include "driver/hardware/draw_state_words.h"
#include "driver/programs/argument_layouts.h"
#include "driver/render/clip_rects.h"
#include "driver/render/depth_stencil_buffers.h"
#include "platform/tellan/tlq_types.h"

class TLQColorAttachmentMap;
class TLQRenderPassDescriptor;
class ZarnFenworFamilyDepthStencilState;

namespace Zarn {

class FragmentProgramVariant;
class RenderContext;
class RenderPipeline;
class VertexProgramVariant;

/// Groups of state that draws send again when they changed. The groups between these are those of
/// the programs' arguments, see dirty_arguments.h.
struct DrawGroup {
    enum : unsigned {
        vertexProgram = 0,
        fragmentProgram = 1,
        outputs = 2,
        raster = 44,
        scissors = 45,
        depthBias = 46,
        viewports = 48,
        primitives = 49,
        tableIndices = 50,
        clipRegions = 54,
    };
    static constexpr std::uint64_t bit(unsigned group) { return std::uint64_t(1) << group; }

    /// All but the programs: what a new record lacks, and what draws of the driver's own put in
    /// place of the application's.
    static constexpr std::uint64_t fixedFunction = slots(
        {outputs, raster, scissors, depthBias, viewports, primitives, tableIndices, clipRegions});
};

class RenderState {
public:
    RenderState(RenderContext& context, const TLQRenderPassDescriptor& descriptor);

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
    /// None: every output goes to the attachment of its own number.
    void setColorAttachmentMap(const TLQColorAttachmentMap* map);
    void setViewportTransformEnabled(bool enabled);
    void setProvokingVertexMode(std::uint64_t mode);
    void setPrimitiveRestart(bool enabled, std::uint32_t index = 0xFFFFFFFF);
    void setVisibilityResultMode(std::uint64_t mode, std::uint64_t offset);
    /// Mode 1: `value` is a mask of views; else their number.
    void setVertexAmplificationMode(std::uint64_t mode, std::uint64_t value);
    /// `mappings`: one for each view; none: the first views as they are.
    void setVertexAmplificationCount(std::uint32_t count,
                                     const TLQVertexAmplificationViewMapping* mappings);
    /// So that programs find out where views go, if nobody has said it.
    void mapViews();

    // ---- For draws

    const RenderPipeline* pipeline() const { return _pipeline; }
    /// For programs that do not know their render targets.
    StatelessPipelineMetadata statelessMetadata(bool offsets, bool constants) const;
    /// Comes first: some state depends on the kind of primitives.
    void choosePrimitives(std::uint64_t type);
    /// Writes everything that changed into the control stream.
    void emit();
    /// For commands that bring their programs along, or get those of the pass in another way. They
    /// find all state, also when draws just had it, and put other state in its place. There may be
    /// no pipeline.
    void emitForCommands();
    /// Indexed draws and others do not share the state of the vertex program.
    void setIndexed(bool indexed);
    /// The first word of an indexed draw. `indexType`: the API's.
    bool restartsPrimitives(std::uint64_t type) const;
    std::uint32_t restartIndex(std::uint64_t indexType) const;

    // ---- For passes

    /// After others have put state of their own in its place.
    void sendAgain(std::uint64_t groups) {
        if (groups == 0) return;
        _groups |= groups;
        _sent = {};
    }
    /// For a new record, which has no state yet.
    void sendAll();
    DepthStencilOperations depthStencilOperations() const { return _operations; }
    /// For draws that become part of the same record.
    void merge(const RenderState& other);
    /// The record is over. The next one finds in memory what this one stored.
    void endRecord() { _operations = _boundOperations; }
    bool testsVisibility() const { return _testsVisibility; }
    /// Some pipeline of the pass wants its draws to be seen together.
    bool hasVisibilityGroup() const { return _hasVisibilityGroup; }
    bool clampsDepth() const { return _clampsDepth; }
    /// Since the last call.
    bool takeDepthRangeChange() { return std::exchange(_depthRangesChanged, false); }
    const ClipRectContextGen3& clips() const { return _clips; }

    // For commands of indirect command buffers.

    using AttachmentMap = std::array<std::uint8_t, 8>;  ///< by output
    AttachmentMap attachments() const { return _attachments; }
    /// For commands with pipelines of their own: that of the pass may have brought a map along.
    AttachmentMap encoderAttachments() const { return _encoderAttachments; }
    const RasterStateWords& pipelineWords() const { return _pipelineRaster; }
    unsigned provokingVertexMode() const { return _provokingVertexMode; }

private:
    struct DepthBias {
        float constant = 0, slopeScale = 0, clamp = 0;
        friend bool operator==(const DepthBias&, const DepthBias&) = default;
    };

    void mark(unsigned group) { _groups |= DrawGroup::bit(group); }
    bool hasTriangles() const;
    bool drawsPointsAsLines() const;
    void bindVertexProgram(const VertexProgramVariant* program);
    void bindFragmentProgram(const FragmentProgramVariant* program);
    void bindSampleMask();
    void faceTriangles();
    /// Of lines, or of points in their place.
    void chooseWidth();
    AttachmentMap attachmentsBy(const TLQColorAttachmentMap* map) const;
    RasterStateWords pipelineRaster() const;
    void setPipelineRaster(const RasterStateWords& words);
    void setViewCount(std::uint32_t count, std::uint32_t mask);
    void mapViews(std::span<const TLQVertexAmplificationViewMapping> mappings);

    void chooseScissors(std::uint64_t& groups);
    std::uint32_t addScissors();
    void addDepthBias(std::uint64_t& groups);
    void setScissorTest(bool enabled, std::uint64_t& groups);
    void sendPrograms();
    void fillTables(std::uint64_t& groups);
    void emitPrograms(std::uint64_t groups);
    void emitFixedFunction(std::uint64_t groups, bool forCommands);
    void emitRaster(bool forCommands);
    void emitViewports();
    /// Unless the GPU has the same words already: many applications set everything for each draw.
    template <class Block>
    void send(const Block& block);

    RenderContext& _context;
    const RenderPipeline* _pipeline = nullptr;
    std::uint64_t _groups;  ///< of `DrawGroup`, that changed

    // What draws send.
    DrawRasterWords _raster;
    RasterStateWords _pipelineRaster;
    DrawPrimitiveWords _primitives;
    OutputWords _outputs;
    ClipRectContextGen3 _clips;

    /// The last of each that the GPU was led to; none when it has other state.
    std::tuple<const OutputWords*, const DrawRasterWords*, const RasterStateWords*,
               const PrimitiveControlWords*, const DrawPrimitiveWords*>
        _sent{};

    // What it is made of.
    static constexpr std::uint8_t noAttachment = 0xFF;
    AttachmentMap _attachments{}, _encoderAttachments{};  ///< of the next draw; as it was set
    std::uint64_t _cullMode = 0, _winding = 0, _fillMode = 0;
    bool _clampsDepth = false;
    DepthBias _depthBias;
    float _lineWidth = 1, _pointSize = 1;
    unsigned _provokingVertexMode = 0;
    const RasterObject _pointObjects;
    bool _mergesNoTriangles = false;
    bool _usesScissorEntries = false;
    bool _isIndexed = false;
    bool _restartsPrimitives = true;
    std::uint32_t _restartIndex = 0xFFFFFFFF;
    bool _viewsAreChosen = false;
    std::optional<TLQViewport> _viewport;         ///< the only one that was set
    const std::uint8_t* _viewMappings = nullptr;  ///< that programs find; none yet

    DepthStencilOperations _operations;       ///< that clears or some draw of the record may need
    DepthStencilOperations _boundOperations;  ///< of the bound state alone
    bool _testsVisibility = false, _hasVisibilityGroup = false;
    bool _depthRangesChanged = true;
};

}  // namespace Zarn
