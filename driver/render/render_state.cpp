/*
 * Turns what an encoder sets into packed hardware words and collects in `_groups` one bit for each
 * group of state that a draw still has to send. Many setters compare with the stored value first,
 * so that repeated calls add no work. Binding a pipeline touches the most state: it compares
 * programs with those of the pipeline before, picks the attachment map and only then derives the
 * raster words, which depend on that map. Values that programs read themselves, such as the blend
 * color or the number of views, lie in the stages of the shared context and are flagged there.
 */
#include "driver/render/render_state.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/render/render_context.h"
#include "driver/resources/depth_stencil_state.h"
#include "platform/runtime/log.h"

namespace Zarn {
namespace {

/// Values that the driver tells programs, by the flag under which they ask for them.
struct FragmentValue {
    enum : std::uint32_t {
        blendColor = 0,
        sampleMask = 1,
        alphaReference = 3,
        provokingVertex = 10
    };
};

// Bounds both the number of views that a count can ask for and the table of view mappings, so that
// a copy of `count` mappings fits.
constexpr std::uint32_t mostViews = 8;

/// Widths count sixteenths of a pixel, less one. Nothing has no width.
std::uint64_t widthCode(float pixels, float most) {
    // A width of 2.5 pixels gives 40 sixteenths and so the code 39. The comparison comes before
    // the conversion: anything below a sixteenth, negative or NaN ends as 0 and never reaches the
    // unsigned subtraction.
    constexpr float steps = 16;
    const auto width = std::min(pixels * steps, most);
    return width >= 1 ? std::uint64_t(width) - 1 : 0;
}

/// What is cleared must be stored, also when nothing is drawn.
DepthStencilOperations clears(const FramebufferDriverConfig& config) {
    // These bits start the record's operations; depth stencil states that are bound later only add
    // to them.
    return DepthStencilOperations{}
        .set<DepthStencilOperations::StoreDepth>(
            (config.actions.clear & attachmentBit(depthIndex)) != 0)
        .set<DepthStencilOperations::StoreStencil>(
            (config.actions.clear & attachmentBit(stencilIndex)) != 0);
}

/// Of both stages: the fragment program adds what the rasterizer must hand on.
std::uint32_t selectsOf(const VertexProgramVariant* vertex,
                        const FragmentProgramVariant* fragment) {
    return (vertex ? vertex->outputSelects.ofVertices().raw() : 0) |
           (fragment ? fragment->outputSelects.raw() : 0);
}

/// For kernel traces: what programs use, and how much memory their threads spill to.
struct ProgramEvents {
    std::uint32_t arguments, spill;
};
constexpr ProgramEvents vertexEvents{130, 131}, fragmentEvents{194, 195}, tileEvents{450, 451};
constexpr std::uint32_t fragmentWords = 196;

void traceProgram(const RenderContext& context, const ProgramEvents& events,
                  const UserProgramVariant& program, const SpillParamsCommon& spill) {
    // Only the first word of each set of used slots is traced, so higher slots do not show up.
    const auto& uses = program.arguments;
    context.trace(events.arguments, uses.used.buffers.words[0], uses.used.textures.words[0]);
    context.trace(events.spill, spill.bytes);
}

/// Of a pipeline that takes the place of `last`, which may be none.
void tracePrograms(const RenderContext& context, const RenderPipeline* last,
                   const RenderPipeline& pipeline) {
    // Vertex and fragment programs are traced only when they differ from those of `last`, while a
    // tile program is traced for each new pipeline. Tile programs spill to the same memory as
    // fragment programs, hence `fragmentSpill` for both.
    const auto* const vertex = pipeline.vertexProgram();
    const auto* const fragment = pipeline.fragment.variant.get();
    if (pipeline.tile.variant) {
        traceProgram(context, tileEvents, *pipeline.tile.variant, pipeline.fragmentSpill);
    }
    if (vertex && (!last || last->vertexProgram() != vertex)) {
        traceProgram(context, vertexEvents, *vertex, pipeline.vertexSpill);
    }
    if (fragment && (!last || last->fragment.variant.get() != fragment)) {
        traceProgram(context, fragmentEvents, *fragment, pipeline.fragmentSpill);
        context.trace(fragmentWords, fragment->pass.control.raw(), fragment->pass.flush.raw());
    }
}

/// Of the values that a stage is told. Its program is sent again when one is new.
template <class Value>
void tell(StageBindings& stage, Value& value, const Value& wanted, std::uint32_t flag) {
    // Bytes decide, not values: a NaN that is set again counts as unchanged, while 0.0 and -0.0
    // count as different.
    if (std::memcmp(&value, &wanted, sizeof value) == 0) return;
    value = wanted;
    stage.changes.flags.add(flag);
}

void use(const RenderContext& context, TelemetryFeature feature) {
    context.common.device.runtimeDevice.telemetry().use(feature);
}

}  // namespace

// All fixed-function groups start as changed, so the first draw sends defaults even for state that
// no setter has touched.
RenderState::RenderState(RenderContext& context, const TLQRenderPassDescriptor& descriptor)
    : _context(context),
      _groups(DrawGroup::fixedFunction),
      _clips(context.framebuffer.geometry.width, context.framebuffer.geometry.height,
             context.framebuffer.config.rateMap),
      _pointObjects(descriptor.pointObjectSelector ? RasterObject::smallPoints
                                                   : RasterObject::points),
      _operations(clears(context.framebuffer.config)) {
    // The maps start with zeros, which would lead every output to attachment 0. This gives each
    // output its own attachment where the pass has one. No pipeline is bound yet, so no raster
    // words are derived.
    setColorAttachmentMap(nullptr);
}

void RenderState::sendAll() {
    // Assigned, not added: marks for the arguments of earlier programs are dropped here, and
    // `sendPrograms` puts back those that the bound programs need.
    _groups = DrawGroup::fixedFunction;
    _sent = {};
    _clips.forgetEntries();
    sendPrograms();
}

/// Also when they have not changed.
void RenderState::sendPrograms() {
    // Without a pipeline there is no program to send, and `sendAll` leaves just the fixed-function
    // groups.
    if (!_pipeline) return;
    if (const auto* vertex = _pipeline->vertexProgram()) {
        _groups |= vertex->dirtyGroups | DrawGroup::bit(DrawGroup::vertexProgram);
    }
    if (const auto* fragment = _pipeline->fragment.variant.get()) {
        _groups |= fragment->dirtyGroups | DrawGroup::bit(DrawGroup::fragmentProgram);
    }
}

// Takes the union, since the common record must load and store whatever either side needs.
// `_boundOperations` stays as it is, because it describes only the state bound here.
void RenderState::merge(const RenderState& other) {
    _operations = DepthStencilOperations::fromRaw(_operations.raw() | other._operations.raw());
    _testsVisibility |= other._testsVisibility;
    _hasVisibilityGroup |= other._hasVisibilityGroup;
}

// ---- Pipelines

void RenderState::setPipeline(const RenderPipeline& pipeline) {
    // The new pipeline is in place before anything else runs, because the helpers below read
    // `_pipeline` and not the parameter. Binding the same one again ends at once.
    const auto* const last = std::exchange(_pipeline, &pipeline);
    if (last == &pipeline) return;
    const auto* const vertex = pipeline.vertexProgram();
    const auto* const fragment = pipeline.fragment.variant.get();
    if (*platform::globalGPUCommPage) tracePrograms(_context, last, pipeline);
    // Variants are compared by address, so two pipelines that share a program do not make draws
    // send it again. With no pipeline before, both are bound, also when one is null.
    if (!last || last->vertexProgram() != vertex) bindVertexProgram(vertex);
    if (!last || last->fragment.variant.get() != fragment) bindFragmentProgram(fragment);
    // Pipelines can share programs and still differ in what these are told.
    if (last && last->isRasterizationEnabled != pipeline.isRasterizationEnabled) {
        mark(DrawGroup::vertexProgram);
    }
    if (last && fragment && last->varyingTable() != pipeline.varyingTable()) {
        mark(DrawGroup::fragmentProgram);
    }
    // This needs no mark of its own: the bits can differ only if one of the programs does, and
    // binding either program marks the outputs.
    _outputs.selects = selectsOf(vertex, fragment);

    // A pipeline that is mapped ignores the encoder's map, but `_encoderAttachments` keeps it for
    // the next one that is not. A pipeline without a framebuffer leaves the current map alone.
    if (pipeline.framebuffer()) {  // a map of its own has every output in place
        const bool isMapped = pipeline.targets.mapping == TLQColorAttachmentMappingStateMapped;
        _attachments = isMapped ? attachmentsBy(nullptr) : _encoderAttachments;
    }
    // Has to follow the choice of `_attachments`, by which `pipelineRaster` moves the units of
    // each output.
    setPipelineRaster(pipelineRaster());
    if (!last || last->primitives.control != pipeline.primitives.control) {
        mark(DrawGroup::primitives);
    }
    bindSampleMask();
    // Only ever added to: a later pipeline without a visibility group does not take back what an
    // earlier one asked for.
    _hasVisibilityGroup |= pipeline.hasVisibilityGroup();
    _context.draws.bindProgramTables(pipeline);
}

/// A program that does not know its targets reads and writes what this pass has there.
RasterStateWords RenderState::pipelineRaster() const {
    const auto* const open = _pipeline->framebuffer();
    if (!open || !open->isCompletedByPass()) return _pipeline->raster;
    // Each output owns a run of `mostUnits` bits. These are cut out at the place of the output and
    // put down at the place of its attachment. If a run had 4 bits, 0x20 for output 1 on
    // attachment 3 would become 0x2000.
    constexpr auto bits = CorvicDrawBuffer::mostUnits;
    std::uint64_t read = 0, written = 0;
    for (unsigned output = 0; output < _attachments.size(); ++output) {
        // An output without an attachment drops out of both masks. Its marker, 0xFF, must not be
        // used as a place to shift to.
        if (_attachments[output] == noAttachment) continue;
        const auto move = [&](std::uint64_t units) {
            constexpr std::uint64_t all = (1 << bits) - 1;
            return (units >> bits * output & all) << bits * _attachments[output];
        };
        read |= move(open->targetsRead);
        written |= move(open->targetsWritten);
    }
    const auto& pass = _context.framebuffer;
    // What counts is whether the pass has a depth or stencil attachment, not whether the bound
    // depth stencil state tests anything.
    const bool isTested =
        pass.config.present & (attachmentBit(depthIndex) | attachmentBit(stencilIndex));
    return _pipeline->rasterFor(
        _pipeline->fragment.variant->passRules.derive(pass.layout.state, read, written, isTested));
}

void RenderState::setPipelineRaster(const RasterStateWords& words) {
    // The kind of primitives is the encoder's.
    const auto type = _pipelineRaster.front.get<FaceControl::ObjectType>();
    // The old words are kept for the comparison below. The type of primitive is put back into the
    // new ones before comparing, so that a pipeline's own value there neither marks the group nor
    // changes what `hasTriangles` answers.
    const auto before = _pipelineRaster;
    _pipelineRaster = words;
    _pipelineRaster.front.set<FaceControl::ObjectType>(type);
    _pipelineRaster.back.set<FaceControl::ObjectType>(type);
    if (_pipelineRaster.control != before.control || _pipelineRaster.front != before.front ||
        _pipelineRaster.flush != before.flush) {
        mark(DrawGroup::raster);
    }
}

RenderState::AttachmentMap RenderState::attachmentsBy(const TLQColorAttachmentMap* map) const {
    const auto present = _context.framebuffer.config.present;
    AttachmentMap attachments;
    for (unsigned output = 0; output < attachments.size(); ++output) {
        const auto attachment = map ? map->getPhysicalIndexForLogicalIndex(output) : output;
        // The range is checked first, so that a large index from the map is never used as a shift.
        // Without a map and with `present` at binary 101, outputs 0 and 2 keep their numbers and
        // output 1 gets `noAttachment`.
        const bool isThere = attachment < colorAttachmentCount && present >> attachment & 1;
        attachments[output] = isThere ? std::uint8_t(attachment) : noAttachment;
    }
    return attachments;
}

void RenderState::setColorAttachmentMap(const TLQColorAttachmentMap* map) {
    // The second copy outlives pipelines that replace `_attachments` with a map of their own.
    _attachments = _encoderAttachments = attachmentsBy(map);
    // Raster words may depend on where outputs go, so they are derived again; the group is marked
    // only if they come out different.
    if (_pipeline) setPipelineRaster(pipelineRaster());
}

StatelessPipelineMetadata RenderState::statelessMetadata(bool offsets, bool constants) const {
    using Target = StatelessPipelineMetadata::Target;
    StatelessPipelineMetadata metadata;
    // Entries are ordered by output but filled from the attachment that the output is mapped to,
    // so a program can look them up by its own numbers. Without `offsets` the loop does not run
    // and all entries keep their defaults, as do those of outputs that go nowhere.
    for (unsigned output = 0; offsets && output < 8; ++output) {
        if (_attachments[output] == noAttachment) continue;
        const auto& target = _context.framebuffer.layout.state.targets[_attachments[output]];
        metadata.targets[output]
            .set<Target::PartitionOffset>(target.get<CorvicDrawBuffer::PartitionOffset>())
            .set<Target::Packed>(target.get<CorvicDrawBuffer::Packed>());
    }
    if (constants) {
        const auto& values = _context.fragment.driver;
        metadata.blendColor = values.blendColor;
        // Compiles only if the source has exactly the 24 bytes of three 64-bit words.
        metadata.spilledTiles = std::bit_cast<std::array<std::uint64_t, 3>>(values.spilledTiles);
    }
    return metadata;
}

void RenderState::bindVertexProgram(const VertexProgramVariant* program) {
    constexpr auto own = DrawGroup::bit(DrawGroup::vertexProgram);
    // Marked even when the program is null, since the selects and the raster state depend on which
    // programs are bound.
    mark(DrawGroup::outputs);
    mark(DrawGroup::raster);
    if (!program) {
        // Takes back a mark that may still be pending, so that no draw tries to send a program
        // that is not there.
        _groups &= ~own;
        return;
    }
    _groups |= program->dirtyGroups | own;
    _outputs.size = program->outputSize;
    // Programs that can amplify need a count and a table even if the encoder never set them: one
    // view, with mappings of zeros. Setting the count also sets `_viewsAreChosen`, so this default
    // is applied at most once and never replaces the encoder's choice.
    if (!_viewsAreChosen && _pipeline->maxVertexAmplificationCount >= 2) {
        setVertexAmplificationCount(1, nullptr);
    }
}

void RenderState::bindFragmentProgram(const FragmentProgramVariant* program) {
    constexpr auto own = DrawGroup::bit(DrawGroup::fragmentProgram);
    mark(DrawGroup::outputs);
    mark(DrawGroup::raster);
    // As for vertex programs, a new one brings the groups of its arguments along, and none clears
    // just the program's own bit.
    _groups = program ? _groups | program->dirtyGroups | own : _groups & ~own;
}

void RenderState::bindSampleMask() {
    auto& fragment = _context.fragment;
    constexpr auto flag = FragmentValue::sampleMask;
    // Coverage and mask share a flag, so a change of either has both told again.
    tell(fragment, fragment.driver.sampleCoverage, _pipeline->sampleCoverage, flag);
    tell(fragment, fragment.driver.sampleMask, _pipeline->sampleMask, flag);
}

// ---- Where primitives go

void RenderState::setViewports(std::span<const TLQViewport> viewports) {
    // Most have one, and many set it again for each draw.
    std::optional<TLQViewport> only;
    // Filled only for exactly one viewport. After several or none it is empty, and the next call
    // cannot take the early return.
    if (viewports.size() == 1) only = viewports.front();
    if (only && _viewport && std::memcmp(&*only, &*_viewport, sizeof *only) == 0) return;
    _viewport = only;
    _clips.setViewports(viewports, _context.framebuffer.config.exactActions);
    // Scissors are marked too, because `_clips` holds viewports and scissor rectangles together.
    mark(DrawGroup::scissors);
    mark(DrawGroup::viewports);
    _depthRangesChanged = true;
    if (viewports.size() > 1) use(_context, TelemetryFeature::MultiViewport);
}

void RenderState::setScissorRects(std::span<const TLQScissorRect> rects) {
    _clips.setScissors(rects);
    mark(DrawGroup::scissors);
}

void RenderState::setViewportTransformEnabled(bool enabled) {
    // The hardware bit has the opposite sense: it is set when the transform is disabled.
    _primitives.control.set<PrimitiveControl::Pretransformed>(!enabled);
    mark(DrawGroup::primitives);
}

void RenderState::setViewCount(std::uint32_t count, std::uint32_t mask) {
    _viewsAreChosen = true;
    _outputs.amplification =
        VertexStageAmplification{}.set<VertexStageAmplification::ViewsMinusOne>(count - 1).raw();
    auto& vertex = _context.vertex;
    // Must come before the next line, which overwrites the old count and would make this
    // comparison find no change.
    if (count != vertex.driver.viewCount) mark(DrawGroup::vertexProgram);  // its token counts them
    tell(vertex, vertex.driver.viewCount, count, VertexValue::amplification);
    tell(vertex, vertex.driver.viewMask, mask, VertexValue::amplification);
    mark(DrawGroup::outputs);
    mark(DrawGroup::raster);
    use(_context, TelemetryFeature::VertexAmplification);
}

void RenderState::setVertexAmplificationMode(std::uint64_t mode, std::uint64_t value) {
    constexpr std::uint64_t byMask = 1;
    // Makes sure that programs find a table, without replacing mappings that were set before.
    mapViews();
    if (mode == byMask) {
        // Only the low 16 bits count. A mask of binary 1011 gives 3 views and is passed on with
        // its gap.
        const auto mask = std::uint16_t(value);
        return setViewCount(std::uint32_t(std::popcount(mask)), mask);
    }
    // The mask names the first views: 3 gives binary 111. The remainder keeps the shift within the
    // 32 bits of its operand.
    setViewCount(std::uint32_t(value), (1u << value % 32) - 1);
}

void RenderState::setVertexAmplificationCount(std::uint32_t count,
                                              const TLQVertexAmplificationViewMapping* mappings) {
    // Comes before both uses of the count: the copy then fits the table, and the mask reaches 0xFF
    // at most. Without mappings the span is empty, whatever the count is.
    count = std::min(count, mostViews);
    mapViews({mappings, mappings ? count : 0});
    setViewCount(count, (1u << count) - 1);
}

void RenderState::mapViews() {
    if (_context.vertex.address(RenderSlot::viewMappings) == 0) mapViews({});
}

/// Those that are not mapped stay where they are.
void RenderState::mapViews(std::span<const TLQVertexAmplificationViewMapping> mappings) {
    std::array<TLQVertexAmplificationViewMapping, mostViews> all{};
    std::ranges::copy(mappings, all.begin());
    // `_viewMappings` points to the last table written, so equal contents keep that table and its
    // address.
    if (_viewMappings && std::memcmp(_viewMappings, all.data(), sizeof all) == 0) return;
    // A changed table gets new room instead of being overwritten, so draws recorded earlier keep
    // the mappings they were given.
    const auto room = _context.common.allocateDataBuffer(poolRecords, sizeof all);
    std::memcpy(room.cpu, all.data(), sizeof all);
    _viewMappings = room.cpu;
    _context.vertex.setAddress(RenderSlot::viewMappings, room.gpu,
                               _context.common.resourceOf(poolRecords));
}

// ---- How they are cut

bool RenderState::hasTriangles() const {
    const auto type = RasterObject(_pipelineRaster.front.get<FaceControl::ObjectType>());
    return type == RasterObject::triangles || type == RasterObject::triangleLines ||
           type == RasterObject::trianglePoints;
}

/// Lines and points have no back.
void RenderState::faceTriangles() {
    // The winding is replaced by 0 only in the word that is sent. `_winding` keeps what was set,
    // so it can be used again when triangles return.
    _primitives.control.set<PrimitiveControl::CullMode>(_cullMode).set<PrimitiveControl::FrontFace>(
        hasTriangles() ? _winding : 0);
    mark(DrawGroup::primitives);
}

void RenderState::setCullMode(std::uint64_t mode) {
    _cullMode = mode;
    faceTriangles();
}

void RenderState::setFrontFacingWinding(std::uint64_t winding) {
    _winding = winding;
    faceTriangles();
}

void RenderState::setDepthClipMode(std::uint64_t mode) {
    // Coded as one of two bits: mode 0 becomes 1 and mode 1 becomes 2.
    _primitives.control.set<PrimitiveControl::ClipMode>(1u << mode % 2);
    mark(DrawGroup::primitives);
    const bool clamps = mode == TLQDepthClipModeClamp;
    if (clamps) use(_context, TelemetryFeature::DepthClipClamp);
    // Stores the new mode while comparing with the old. Clips and depth ranges are touched only
    // when clamping goes on or off.
    if (clamps == std::exchange(_clampsDepth, clamps)) return;
    _clips.setDepthClamp(clamps);
    mark(DrawGroup::scissors);
    mark(DrawGroup::clipRegions);
    _depthRangesChanged = true;
}

void RenderState::setTriangleFillMode(std::uint64_t mode) {
    if (mode == TLQTriangleFillModeLines) use(_context, TelemetryFeature::FillModeLines);
    // No mark is needed here, as `chooseWidth` marks the raster group for the fill mode as well.
    if (mode == std::exchange(_fillMode, mode)) return;
    _raster.front.set<FaceControl::FillMode>(mode);
    _raster.back.set<FaceControl::FillMode>(mode);
    chooseWidth();
}

void RenderState::setLineWidth(float width) {
    if (width != std::exchange(_lineWidth, width)) chooseWidth();
}

void RenderState::setPointSize(float size) {
    if (size != std::exchange(_pointSize, size)) chooseWidth();
}

void RenderState::chooseWidth() {
    // Both limits count sixteenths. Lines stop at 16 pixels, which gives code 255; points stop
    // just below 64, and 1023.5 is cut to 1023, which gives code 1022.
    constexpr float widestLine = 256, largestPoint = 1023.5f;
    // Lines and points share one field, so a change of the fill mode must choose again even if
    // neither size changed.
    const auto width = _fillMode == TLQTriangleFillModePoints ? widthCode(_pointSize, largestPoint)
                                                              : widthCode(_lineWidth, widestLine);
    _raster.front.set<FaceControl::LineWidth>(width);
    _raster.back.set<FaceControl::LineWidth>(width);
    mark(DrawGroup::raster);
}

void RenderState::setProvokingVertexMode(std::uint64_t mode) {
    // First, last, middle: the hardware counts in another order.
    constexpr unsigned codes[] = {0, 2, 1};
    // The limit keeps the index inside the table.
    const auto code = codes[std::min<std::uint64_t>(mode, 2)];
    if (code == std::exchange(_provokingVertexMode, code)) return;
    // The member already has the new code here. Counted from one, first gives 1, last gives 3 and
    // middle gives 2.
    _primitives.control.set<PrimitiveControl::FlatShadeVertex>(_provokingVertexMode + 1);
    _context.fragment.driver.provokesMiddleVertex = mode == 2;
    mark(DrawGroup::vertexProgram);
    mark(DrawGroup::primitives);
    if (!_pipeline || !_pipeline->fragment.variant) return;
    mark(DrawGroup::fragmentProgram);
    mark(DrawGroup::viewports);
    // The value was written directly and not through `tell`, so its flag is added by hand. The
    // early return above has already ruled out an unchanged mode.
    _context.fragment.changes.flags.add(FragmentValue::provokingVertex);
}

void RenderState::setPrimitiveRestart(bool enabled, std::uint32_t index) {
    // Nothing is marked: draws ask for both values through `restartsPrimitives` and
    // `restartIndex`.
    _restartsPrimitives = enabled;
    _restartIndex = index;
}

void RenderState::setIndexed(bool indexed) {
    if (indexed != std::exchange(_isIndexed, indexed)) mark(DrawGroup::vertexProgram);
}

bool RenderState::restartsPrimitives(std::uint64_t type) const {
    // If the framebuffer restarts strips, the type of primitive alone decides and what the encoder
    // set is not consulted.
    if (!_context.framebuffer.restartsStrips()) return _restartsPrimitives;
    return type == TLQPrimitiveTypeLineStrip || type == TLQPrimitiveTypeTriangleStrip;
}

std::uint32_t RenderState::restartIndex(std::uint64_t indexType) const {
    constexpr std::uint32_t largest16 = 0xFFFF;
    // The default of 0xFFFFFFFF could never match a 16-bit index, so it is lowered to 0xFFFF.
    return indexType == TLQIndexTypeUInt32 ? _restartIndex : std::min(_restartIndex, largest16);
}

// ---- How pixels are tested and blended

void RenderState::setDepthBias(float bias, float slopeScale, float clamp) {
    const DepthBias wanted{bias, slopeScale, clamp};
    if (wanted == std::exchange(_depthBias, wanted)) return;
    if (bias == 0 && slopeScale == 0) {  // draws read no entry then
        // Withdraws a mark that an earlier bias may have left. Going back to a bias other than
        // zero differs from the stored one and marks the group again.
        _groups &= ~DrawGroup::bit(DrawGroup::depthBias);
        return;
    }
    mark(DrawGroup::depthBias);
    use(_context, TelemetryFeature::DepthBias);
}

void RenderState::setDepthStencilState(const ZarnFenworFamilyDepthStencilState* state) {
    // Default words serve as the state that tests nothing. They fill in for a null state and clear
    // the stencil words of the state before.
    const DrawRasterWords untested;
    DepthWord depth;
    depth.set<DepthWord::WriteDisabled>().set<DepthWord::Compare>(
        untested.front.get<FaceControl::DepthCompare>());
    if (state) depth = state->depthWord();
    _raster.control.set<RasterControl::StencilFaces>(depth.get<DepthWord::StencilFaces>());
    // Only the depth fields are replaced, so the stencil reference, fill mode and width in the
    // same words survive a change of state.
    for (auto* const face : {&_raster.front, &_raster.back}) {
        face->set<FaceControl::DepthWriteDisabled>(depth.get<DepthWord::WriteDisabled>())
            .set<FaceControl::DepthCompare>(depth.get<DepthWord::Compare>());
    }
    _raster.frontStencil = untested.frontStencil;
    _raster.backStencil = untested.backStencil;
    // Emptied first, so that a null state needs nothing. `_operations` is only added to, since
    // earlier draws of the record still need theirs; `endRecord` later falls back to the bound
    // ones.
    _boundOperations = {};
    if (state) {
        // One 64-bit word holds both faces, the front in the lower half and the back in the upper.
        const auto stencil = state->stencilWord().raw();
        _raster.frontStencil = StencilFaceWord::fromRaw(std::uint32_t(stencil));
        _raster.backStencil = StencilFaceWord::fromRaw(std::uint32_t(stencil >> 32));
        using Operations = DepthStencilOperations;
        _boundOperations.set<Operations::LoadDepth>(state->readsDepth() != 0)
            .set<Operations::StoreDepth>(state->writesDepth() != 0)
            .set<Operations::LoadStencil>(state->readsStencil() != 0)
            .set<Operations::StoreStencil>(state->writesStencil() != 0);
        _operations = Operations::fromRaw(_operations.raw() | _boundOperations.raw());
    }
    mark(DrawGroup::raster);
}

void RenderState::setStencilReferenceValues(std::uint32_t front, std::uint32_t back) {
    constexpr std::uint32_t largest = 255;
    // Limited rather than cut to 8 bits: 300 becomes 255, not 44.
    _raster.front.set<FaceControl::StencilReference>(std::min(front, largest));
    _raster.back.set<FaceControl::StencilReference>(std::min(back, largest));
    mark(DrawGroup::raster);
}

void RenderState::setBlendColor(const std::array<float, 4>& color) {
    auto& fragment = _context.fragment;
    tell(fragment, fragment.driver.blendColor, color, FragmentValue::blendColor);
}

void RenderState::setAlphaTestReferenceValue(float reference) {
    auto& fragment = _context.fragment;
    tell(fragment, fragment.driver.alphaReference, reference, FragmentValue::alphaReference);
}

void RenderState::setVisibilityResultMode(std::uint64_t mode, std::uint64_t offset) {
    constexpr std::uint64_t resultBytes = 8;
    // Results are counted in units of 8 bytes, so an offset of 24 selects slot 3.
    const auto slot = offset / resultBytes;
    _raster.control.set<RasterControl::VisibilityTest>(mode != TLQVisibilityResultModeOff)
        .set<RasterControl::VisibilityBoolean>(mode == TLQVisibilityResultModeBoolean);
    _raster.visibility.set<TagFlush::VisibilityIndex>(slot);
    mark(DrawGroup::raster);
    // Turning tests off leaves `_testsVisibility` set, because earlier draws may have counted
    // already.
    if (mode == TLQVisibilityResultModeOff) return;
    use(_context, TelemetryFeature::OcclusionQuery);
    _testsVisibility = true;
    _context.useVisibilityResult(std::uint32_t(slot));
}

}  // namespace Zarn
