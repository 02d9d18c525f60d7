/*
 * Encodes a render pass as one or more kernel records, with the commands that have to follow them.
 * beginRenderPass opens a record, draws and barriers collect their needs in `open`, and
 * endRenderPass decides how the record ends, fills it in and closes it. When a table or the
 * resource list is full, or a barrier cannot be met inside a record, restartRenderPass runs this
 * end and this beginning in the middle of the pass. So `open` starts anew with each record, while
 * `_soFar` carries what later records must know, such as whether programs read the depth
 * attachment.
 */
#include "driver/render/render_context.h"

#include <algorithm>

#include "driver/common/trace_event.h"
#include "driver/compiler/compile_program.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/render/geometry_context.h"
#include "driver/render/tile_dispatch.h"
#include "driver/submission/pool_configurations.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {
namespace {

constinit PoolConfigurations poolConfigurations(renderDataBufferConfigs);

// The order of the four indices matters: sampleCounters looks for the start of a half at 2 * half
// and for its end right behind it, and the constructor clears the starts at 0 and 2.
CounterSamplingContextGen1 samplesOf(const TLQRenderPassDescriptor& descriptor) {
    CounterSamplingContextGen1 samples;
    for (const auto& attachment : descriptor.sampleBufferAttachments) {
        samples.addAttachment(
            attachment.sampleBuffer.get(),
            {attachment.startOfVertexSampleIndex, attachment.endOfVertexSampleIndex,
             attachment.startOfFragmentSampleIndex, attachment.endOfFragmentSampleIndex});
    }
    return samples;
}

// Positions count sixteenths of a pixel: 8 becomes 0.5, the middle.
constexpr std::array<float, 2> inPixels(const SamplePosition& position) {
    constexpr float steps = 16;
    return {float(position.x) / steps, float(position.y) / steps};
}

}  // namespace

// Prepares what outlasts a single record. It opens none: that is left to beginRenderPass, which
// also runs after each split.
RenderContext::RenderContext(Device& device, const Configuration& configuration)
    : framebuffer(configuration.framebuffer),
      common(device, configuration.commandBuffer, configuration.storage,
             poolConfigurations.of(device.coreConfiguration), configuration.coreMode),
      vertex(processOptions().bounds, device.deferred->nullTexture),
      fragment(processOptions().bounds, device.deferred->nullTexture),
      tile(processOptions().bounds, device.deferred->nullTexture),
      state(*this, configuration.descriptor),
      loader(common, framebuffer),
      scissors(common.buffers),
      depthBiases(common.buffers),
      patches(loader, common, open, framebuffer.config.rateMap),
      samples(samplesOf(configuration.descriptor)),
      _commandBufferIdentifier(configuration.commandBufferIdentifier),
      _encoderIdentifier(configuration.encoderIdentifier),
      _resumes(configuration.resumes),
      _isShared(configuration.resumes || configuration.suspends),
      _skips(configuration.skip),
      _clearsVisibility(configuration.descriptor.clearVisibilityResults &&
                        framebuffer.config.visibilityResults),
      _backgroundObjects(device.tilePrograms->find(framebuffer.background, framebuffer.resume,
                                                   _encoderIdentifier)),
      _visibilityClear(loader, common, open),
      _behind(configuration.suspends ? DepthStencilPlan::Behind::record
                                     : DepthStencilPlan::Behind::nothing) {
    const auto& positions = framebuffer.geometry.samplePositions;
    std::transform(std::begin(positions), std::end(positions),
                   fragment.driver.samplePositions.begin(), inPixels);
    // Indices 0 and 2 are the starts of the vertex and the fragment half, so this encoder samples
    // the ends alone. Ending a record in the state treats the pass as if one of its records had
    // come before.
    if (_resumes) {  // it began elsewhere, and was cleared there
        samples.indices[0] = samples.indices[2] = samples.unused;
        state.endRecord();
    }
    fragment.driver.spilledTiles = tile.driver.spilledTiles =
        framebuffer.backgroundDriverArguments().spilled;
    // The device replaces it when another pass needs a larger one.
    TLQResourceListAddResource(&common.storage.apiResources, framebuffer.spilledBuffer());
    share(_backgroundObjects);
    // Must come before `sampled` begins the pass below, which dereferences the programs found
    // here.
    findEndsOfTile();
    if (device.options.get<DeviceOptions::DepthStall>()) {
        _stall.emplace(loader, common, open, framebuffer.geometry);
    }
    common.identification.identifier[0] = configuration.subEncoderIndex;
    // The upper half of the encoder's number: 0x0000000500000007 gives 5. Both words are set
    // before nameEncoder gets the identification.
    common.identification.identifier[1] = std::uint32_t(_encoderIdentifier >> 32);
    if (configuration.sampled) {
        configuration.sampled->nameEncoder(common.identification);
        sampled.emplace(*this, configuration.sampled);
        sampled->beginPass(*_backgroundObjects.whole, *_endsOfTile.whole);
    }
    device.runtimeDevice.telemetry().use(TelemetryFeature::Render);
}

RenderContext::~RenderContext() = default;

/// The GPU runs them for as long as the command buffer lives.
template <class Programs>
void RenderContext::share(const Programs& programs) {
    // Both variants are held, since setupRenderCommand is given both for a record.
    auto& shared = common.commandBuffer.sharedPrograms;
    shared.insert(shared.end(), {programs.whole, programs.split});
}

// Remembers in `_foundEnds` which state of the changes the programs belong to, so that
// endRenderPass can tell whether they still fit. The software program may be null and is not
// shared here: storeInSoftware does that once it really uses it.
void RenderContext::findEndsOfTile() {
    auto& programs = *common.device.tilePrograms;
    const auto& keys = framebuffer.endOfTile;
    _foundEnds = framebuffer.endOfTileChanges();
    _endsOfTile = programs.find(keys.full, keys.split, _encoderIdentifier);
    _softwareEndOfTile =
        keys.software ? programs.findSoftware(*keys.software, _encoderIdentifier) : nullptr;
    share(_endsOfTile);
}

// ---- The pass

Framebuffer::Piece RenderContext::piece() const {
    // A pass that is split once has a first piece that is not last, then a last one that is not
    // first. A resumed pass has no first piece and a suspended one no last. `_isSplitting` is set
    // just while a record is ended for a split, so until then the open record may count as the
    // last.
    return {.isFirst = !_continues && !_resumes,
            .isLast = !_isSplitting && _behind == DepthStencilPlan::Behind::nothing};
}

bool RenderContext::canSplit() const {
    return !framebuffer.isUnsplittable() && !state.hasVisibilityGroup();
}

namespace {

/// Of traces.
enum PassEvent : std::uint32_t {
    begins = 0,
    ends = 1,
    isSplit = 2,
    loadsContents = 4,
    becomesFastClear = 0x260,
};

}  // namespace

// Runs for the first record and again for each one after a split. Whatever a record needs for
// itself must therefore be set up here and not in the constructor.
void RenderContext::beginRenderPass() {
    trace(begins, framebuffer.isUnsplittable());
    open = OpenRecord();
    open.body = &common.record.newCommand<ZarnRenderCommandRec>(CommandType::render);
    common.storage.segments.back().encoder = _encoderIdentifier;
    common.barriers.workKindA |= vertexStages;
    common.barriers.workKindB |= pixelStages;
    // The new record inherits nothing: bindings have to declare their resources again, and the
    // state is sent in full.
    vertex.forgetResidency();
    fragment.forgetResidency();
    tile.forgetResidency();
    state.sendAll();

    reserveMemory(common, *open.body);
    // Attachments without memory cost the record, as entries without room do in the tables.
    if (framebuffer.lacksMemory()) common.buffers.lose();
    loader.setupRenderCommand({*_backgroundObjects.whole, *_backgroundObjects.split,
                               *_endsOfTile.whole, *_endsOfTile.split},
                              piece().isFirst, open.fragmentSpill);
    framebuffer.updateResourceGroupUsage(*common.commandBuffer.groupUsage);
    const bool usesVisibility = _clearsVisibility || state.testsVisibility();
    framebuffer.addGPUResources(
        *common.storage.resourceList, *common.commandBuffer.groupUsage,
        resourcesOfAttachments | (usesVisibility ? +resourcesOfVisibility : 0));
    useDepthCopy();
    // If the GPU will correct scissors, the table gets its full size now, so that entries stay
    // where they are. The full area is added first and so has index 0 in each record.
    scissors.begin(state.clips().needsPatches());
    scissors.add(state.clips().fullAreaEntry());
    depthBiases.begin();
    beginDriverDraws();
    if (_geometry) _geometry->beginRecord();
}

// What begins here ends in endDriverDraws, except for the stall: whether that runs is decided in
// endRenderPass, when it is known if depth was read.
void RenderContext::beginDriverDraws() {
    if (_stall) _stall->begin();
    if (_clearsVisibility) {
        _visibilityClear.begin(framebuffer.config.visibilityResults->gpuAddress());
    }
    patches.begin();
}

// Runs before finishRecord collects its facts, because the table addresses and spill needs that go
// into them are final only when the driver has nothing left to add.
void RenderContext::endDriverDraws() {
    indirect.patchVDMControlStreamAndReset();
    _visibilityClear.end();
    patches.end();
}

// Ends the open record, be it for a split or for the end of the pass. The order is: settle the
// store actions, plan what happens to depth and stencil, fill in the record, close the stream and
// the command, then encode the follow-ups.
void RenderContext::endRenderPass() {
    const bool isLast = piece().isLast;
    if (isLast) framebuffer.storeActions.finalize();
    // Store actions and resolve targets may change until now, and then other programs belong at
    // the end of a tile than those set up in the beginning. They are replaced before finishPass,
    // which still writes their arguments and the spill needs.
    if (isLast && _foundEnds != framebuffer.endOfTileChanges()) {
        findEndsOfTile();
        loader.replaceEndOfTile(*_endsOfTile.whole, open.fragmentSpill);
        if (sampled) sampled->addEndOfTile(*_endsOfTile.whole);
    }
    // Replacing the pass with clears by vertices needs a single record without draws. A pass that
    // was split fails this by piece(), and one that is resumed or suspended by `_isShared`.
    const bool isEmpty = isLast && piece().isFirst && !_hasDrawn && !_skips && !_isShared;
    const auto clears = isEmpty ? clearsWithoutRendering(framebuffer) : std::vector<ClearedImage>();
    // This may split the pass through makeRoom, which ends one record and changes `_soFar.depth`.
    // So depth and stencil are planned after it, for the record that is open then.
    if (isLast && clears.empty()) storeInSoftware();  // perhaps in a new record
    using Behind = DepthStencilPlan::Behind;
    // In a split another record of this pass follows, whatever comes behind the encoder.
    const auto next = _isSplitting ? Behind::record : _behind;
    const DepthStencilPlan depthStencil(framebuffer.config, framebuffer.storeActions, _soFar.depth,
                                        next);
    clears.empty() ? finishPass(depthStencil) : finishFastClear(clears, depthStencil);
    // Before the last piece the store action has no say yet, since the next record goes on with
    // the depth.
    const bool keepsDepth =
        !isLast || framebuffer.storeActions.action(depthIndex) != TLQStoreActionDontCare;
    if (_stall && _soFar.readsDepth && keepsDepth) _stall->run();
    // Closes the stream, so it stands behind everything that may still write to it, the stall
    // included.
    common.buffers.writeStream(poolRenderStream, RenderEnd{});
    if (_geometry) _geometry->endRecord(open.functionsWaitForQueue, _isSplitting);

    const auto& behind = depthStencil.followUps;
    // A fast clear needs none of the planned follow-ups.
    const std::size_t count = clears.empty() ? behind.size() : 0;
    if (count != 0) leadOn();
    // The last command of the encoder updates its fences, unless the kernel passes over it.
    const bool endsEncoder = !_isSplitting;
    FenceList updates;
    // Takes the updates of the rendering half away from this record. With two follow-ups, the
    // first gets none and the second gets them back, so nobody who waits for the fences starts
    // between them. Updates of the vertex half stay with the record.
    if (endsEncoder && count != 0 && !_skips) std::swap(updates, common.fences.updates[1]);
    const auto& resources = *common.storage.resourceList;
    trace(ends, resources.entries().size(), resources.capacity());
    common.record.endCommand(label, endsEncoder);
    open = OpenRecord();
    for (std::size_t i = 0; i < count; ++i) {
        if (endsEncoder && i + 1 == count) std::swap(updates, common.fences.updates[1]);
        encodeFollowUp(behind[i], endsEncoder);
    }
    if (next == Behind::completeRecord) _soFar.depth = {};  // it is in its texture again
    if (sampled) sampled->endPass();
}

/// What the pixel back end cannot store is the work of a last draw over all tiles.
void RenderContext::storeInSoftware() {
    if (_skips || !framebuffer.storesInSoftware()) return;
    const auto& program = *_softwareEndOfTile;
    const auto& pass = framebuffer.geometry;
    // The program needs a thread for each place in a tile: 32 by 16 makes 512. If it cannot have
    // that many, the record is dropped, since its contents would not be stored.
    if (pass.tileWidth * pass.tileHeight > program.maximumThreads) {
        return common.record.drop("Tiles are too large for the program that stores them");
    }
    // Comes first because it may open a new record. The program, its spill needs and its arguments
    // must all go into the record that the draw ends up in.
    makeRoom(otherResources);
    loader.useProgram(program, open.fragmentSpill);
    common.commandBuffer.sharedPrograms.push_back(_softwareEndOfTile);
    if (sampled) sampled->addEndOfTile(program);

    const TileSize tile{framebuffer.geometry.tileWidth, framebuffer.geometry.tileHeight};
    const TLQRegion all[] = {{{}, {framebuffer.geometry.width, framebuffer.geometry.height, 1}}};
    drawOnTiles({tile, tile, all}, loader.emitSoftwareEndOfTile(program), *this);
}

void RenderContext::finishPass(const DepthStencilPlan& depthStencil) {
    if (piece().isLast) {
        framebuffer.traceFramebufferEvents(_commandBufferIdentifier, _encoderIdentifier);
    }
    // The state ends its record last, as finishRecord still asks it for visibility, clips and
    // depth operations.
    loader.emitDriverProgramArguments();
    finishRecord(depthStencil, false);
    state.endRecord();
}

/// Vertices do all of it: the rendering half has nothing to do, nor anybody who waits for it.
void RenderContext::finishFastClear(const std::vector<ClearedImage>& images,
                                    const DepthStencilPlan& depthStencil) {
    trace(becomesFastClear);
    common.device.runtimeDevice.telemetry().count(
        TelemetryCounter::FastClearRenderReplacementCount);
    // Spill needs start from nothing, so that the record covers just the programs of the clearing
    // draws.
    open.vertexSpill = SpillInfoGen2();
    if (sampled) sampled->beginFastClears();
    drawFastClears(images, common, loader, open.vertexSpill);
    // All fences move to the vertex half. Clears now wait for what pixels would have waited for,
    // and whoever waits for the pixels is released when the vertices are done. The barrier kind
    // below follows for the same reason.
    for (auto* const fences : {&common.fences.waits, &common.fences.updates}) {
        (*fences)[0].merge((*fences)[1]);
        (*fences)[1].clear();
    }
    common.barriers.workKindA |= pixelStages;
    finishRecord(depthStencil, true);
}

// The common end of rendered records and fast clears. It must run before the command is ended,
// while `open` still has the body and the needs of this record.
void RenderContext::finishRecord(const DepthStencilPlan& depthStencil, bool isFastClear) {
    endDriverDraws();
    if (open.clearsVisibility) holdBackClears();
    // A full table takes no more entries, so later draws would name indices behind its end: with
    // 65535 entries the last valid index is 65534. Normally makeRoom splits the pass before that
    // happens.
    if (scissors.hasLostEntries() || depthBiases.hasLostEntries()) {
        common.record.drop(
            "The render pass has too many scissors or depth biases, and cannot be split");
    }
    const auto spill = [&](SpillInfoGen2& needs) {
        ZarnSpillDesc descriptor{};
        needs.encode(descriptor, common.device.compiler->utilityPrograms.utility);
        return descriptor;
    };
    const bool hasGroup = state.hasVisibilityGroup();
    // Built once for each record, because sampleCounters uses up the start index when it is
    // called.
    const PieceFacts facts{.piece = piece(),
                           .depthStencil = depthStencil,
                           .isFastClear = isFastClear,
                           .skips = _skips,
                           .tiles = loader.tileWords(hasGroup),
                           .scissors = scissors.address(),
                           .depthBiases = depthBiases.address(),
                           .drawn = {state.depthStencilOperations(), _soFar.pixelsWriteMemory},
                           .barriers = open.barriers,
                           .hasWholeArea = !state.clips().needsPatches(),
                           .testsVisibility = state.testsVisibility(),
                           .hasVisibilityGroup = hasGroup,
                           .onlyLinearTextures = fragment.hadOnlyLinearTextures(),
                           .identification = common.identification,
                           .vertexSamples = sampleCounters(0),
                           .fragmentSamples = sampleCounters(1),
                           .vertexSpill = spill(open.vertexSpill),
                           .fragmentSpill = spill(open.fragmentSpill)};
    fillRecord(framebuffer, facts, common.buffers, *open.body);
    common.storage.segments.back().choosesPrograms = _soFar.choosesPrograms;
    // This record stores the copy of the depth, so those after it can work with it.
    if (depthStencil.isCopied) _soFar.depth.mode = DepthReadWriteWAState::usesCopy;
    // Can be asked only now that fillRecord has filled in the record.
    if (open.body->rendering.common.contentsLoaded) trace(loadsContents);
    takeTimes();
}

/// Vertices clear what pixels will count. So they wait for everybody for whom pixels wait, and
/// whoever holds back pixels holds them back, too.
void RenderContext::holdBackClears() {
    // The waits are copied and not moved as in finishFastClear, because here the rendering half
    // still has work of its own.
    common.fences.waits[0].merge(common.fences.waits[1]);
    common.barriers.workKindA |= pixelStages;
}

/// Of vertex work, or of fragment work. The first record takes the sample of the beginning, every
/// record that of the end.
CounterSample RenderContext::sampleCounters(std::size_t half) {
    constexpr auto none = CounterSample::none;
    auto& start = samples.indices[2 * half];
    const auto end = samples.indices[2 * half + 1];
    if (!samples.storage || (start == none && end == none)) return {none, none, none};
    // A full record would be lost for it.
    auto& list = *common.storage.resourceList;
    // Leaves before the start index is taken, so it remains for a later call.
    if (list.room() == 0 && !list.holds(samples.storage->resourceID())) return {none, none, none};
    common.keep(samples.storage.get());
    GantrelResourceListAddResource(&list, samples.storage->_res, resourceUsageTimestamps);
    // With start 4 and end 5, the first record gets 4 and 5 and the next gets none and 5. Each
    // record thus samples the end again, and the value that remains comes from the last one.
    // Follow-ups call this for the rendering half, so their work is measured too.
    return {samples.storage->resourceID(), std::exchange(start, none), end};
}

void RenderContext::takeTimes() {
    const auto &starts = open.startTimes, &ends = open.endTimes;
    const auto isEmpty = [](const TimestampList& list) { return list.empty(); };
    if (std::ranges::all_of(starts, isEmpty) && std::ranges::all_of(ends, isEmpty)) return;
    // The order is start and end of the vertex half, then start and end of the fragment half.
    common.encodeTimestampLists({&starts[0], &ends[0], &starts[1], &ends[1]});
}

void RenderContext::trace(std::uint32_t code, std::uint64_t first, std::uint64_t second) const {
    traceDriverEvent(code, _commandBufferIdentifier, _encoderIdentifier, first, second);
}

// Ends the open record and goes on in a new one. False means that the pass cannot be split and
// nothing has changed, so callers must cope with the record they have. On success, what was
// recorded in `open` is gone.
bool RenderContext::restartRenderPass(std::uint64_t reasons) {
    if (!canSplit()) return false;
    // Adds whatever else is full to the caller's reasons, so that the handlers and the trace learn
    // of all of them.
    if (common.storage.resourceList->room() == 0) reasons |= splitByResources;
    if (scissors.isFull()) reasons |= splitByScissors;
    if (depthBiases.isFull()) reasons |= splitByDepthBiases;
    // They may draw, and need another record for that: nobody is asked again. Whoever had to split
    // the pass goes on with the pipeline that he knows.
    const auto* const pipeline = state.pipeline();
    const auto handlers = std::exchange(splitHandlers, {});
    for (const auto& handler : handlers) handler(reasons);
    if (pipeline) state.setPipeline(*pipeline);
    // Appended and not assigned, so that handlers which were added while these ran are kept.
    splitHandlers.insert(splitHandlers.end(), handlers.begin(), handlers.end());

    leadOn();
    // The flag makes piece() deny that the ending record is the last, and `_continues` is set
    // afterwards, so that this record can still be the first. Setting it earlier would turn the
    // first piece into a later one. The old record writes the shared memory and the new one reads
    // it, which gives the kernel their order.
    _isSplitting = true;
    endRenderPass();
    _isSplitting = false;
    _continues = true;
    trace(isSplit, reasons);
    beginRenderPass();
    GantrelResourceListAddResource(common.storage.resourceList, _shared->_res,
                                   resourceUsagePassRead);
    // What was declared for the encoder holds for its later draws too, so it has to be in the list
    // of the new record.
    declared.useAgain(common);
    return true;
}

// Lists a piece of memory as written by the open command, for no other use than order: a command
// that names the same memory later has to wait. Follow-ups call this too, so they run behind the
// record and one after the other.
void RenderContext::leadOn() {
    _shared = memoryForOrder(common, _shared);
    GantrelResourceListAddResource(common.storage.resourceList, _shared->_res,
                                   resourceUsagePassReadWrite);
}

// ---- What is said of attachments late

bool RenderContext::addResolveTarget(std::size_t attachment, const AttachmentImage& image) {
    constexpr std::uint64_t needed = 4;  // the image, and what belongs to it
    auto& list = *common.storage.resourceList;
    // Asks for ample room first and splits the pass to get it. If that is impossible, the bare
    // minimum will do: room for 4 goes on, room for 3 answers false with the framebuffer
    // unchanged.
    if (list.room() < otherResources && !restartRenderPass(splitByResources) &&
        list.room() < needed) {
        return false;
    }
    framebuffer.addResolveTarget(attachment, image);
    common.keep(image.resource);
    auto& groups = *common.commandBuffer.groupUsage;
    groups.setAndBindRenderTarget(*image.texture, image.resource->_res, image.slice, image.level,
                                  image.depthPlane);
    // The list was filled when the record began, before this target was known.
    framebuffer.addGPUResources(*common.storage.resourceList, groups, resourcesOfAttachments);
    return true;
}

bool RenderContext::hasReadContents(std::size_t attachment) const {
    using Operations = DepthStencilOperations;
    // Any index but that of depth is answered for stencil, so it makes sense for these two alone.
    const auto used = state.depthStencilOperations();
    return attachment == depthIndex ? used.get<Operations::LoadDepth>()
                                    : used.get<Operations::LoadStencil>();
}

// ---- Commands behind the pass

void RenderContext::encodeFollowUp(const DepthStencilPlan::FollowUp& work, bool endsEncoder) {
    // Encodes one command that has no draws of the application, with the tile programs of default
    // keys. Its registers come from the plan, and it either resolves or deals with the copy of the
    // depth.
    auto& body = common.record.newCommand<ZarnFastRenderCommandRec>(CommandType::fastRender);
    common.storage.segments.back().encoder = _encoderIdentifier;
    if (_skips) common.record.skip();
    common.contextSwitcher.setupFastRenderCommand(body, common.buffers);
    const auto backgroundObjects =
        common.device.tilePrograms->find(BackgroundObjectProgramKey(), {}, _encoderIdentifier);
    const auto endsOfTile =
        common.device.tilePrograms->find(EndOfTileProgramKey(), {}, _encoderIdentifier);
    share(backgroundObjects);
    share(endsOfTile);
    if (sampled) sampled->beginPass(*backgroundObjects.whole, *endsOfTile.whole);
    loader.setupResolveCommand(body.common, *backgroundObjects.whole, *endsOfTile.whole);
    body.geometry = framebuffer.geometry;
    body.geometry.layerCount = 1;
    body.identification = common.identification;
    body.common.counterSample = sampleCounters(1);
    auto buffers = work.buffers;
    if (!work.resolves) {
        // Known only after the draws, so the plan cannot contain it. piece() still describes the
        // record just closed, because `_isSplitting` and `_continues` change after endRenderPass
        // has returned.
        buffers.control.set<DepthStencilControl::HasDepth>(
            framebuffer.endsWithDepthAlone(piece(), _soFar.pixelsWriteMemory));
        useDepthCopy();
    }
    framebuffer.assignFollowUpRegisters(body.common, buffers);
    leadOn();
    framebuffer.addGPUResources(*common.storage.resourceList, *common.commandBuffer.groupUsage,
                                resourcesOfAttachments);
    common.record.endCommand(label, endsEncoder);
}

// ---- Memory

void RenderContext::sendTableIndices(const TableIndexWords& indices) {
    auto* const sent = sendState(indices, poolScissorIndices);
    // In a shared pass the place of the words is remembered, since joining tables shifts indices:
    // behind a table of 10 entries, index 0 becomes 10.
    if (_isShared) open.sentTableIndices.push_back(sent);
}

/// What comes before the first draw, no new record can take.
void RenderContext::makeRoom(std::uint64_t resources) {
    const bool lacksRoom = common.storage.resourceList->room() < resources;
    if ((lacksRoom || scissors.isFull() || depthBiases.isFull()) && open.hasDrawn) {
        // Full tables need no reason here, since restartRenderPass finds them itself.
        restartRenderPass(lacksRoom ? splitByResources : 0);
    }
    // Comes after a possible split, so that the patches get their room in the record that is now
    // open. State that they disturb is sent again before the draw.
    state.sendAgain(patches.makeRoom());
}

// Marks and spill needs belong to the open record, so a pipeline has to pass through here again in
// each record that draws with it.
void RenderContext::usePrograms(const RenderPipeline& pipeline) {
    common.useProgram(pipeline);
    markPrograms(pipeline, *open.body);
    const auto* const pixels = pipeline.pixelProgram();
    if (pixels && pixels->writesMemory) noticePixelWrites();
    // Without rasterization there are no pixels, so the fragment variant does not concern the
    // loader.
    if (pipeline.fragment.variant && pipeline.isRasterizationEnabled) {
        loader.noticePixels(*pipeline.fragment.variant);
    }
    open.vertexSpill.checkSpillParams(pipeline.vertexSpill);
    open.fragmentSpill.checkSpillParams(pipeline.fragmentSpill);
}

void RenderContext::useDepthCopy() {
    const auto& copy = _soFar.depth.buffer;
    // There is no copy until copySampledDepth has made one. From then on each new record and
    // follow-up has to list it for itself.
    if (!copy) return;
    common.storage.apiResources.add(copy.get());  // the device may replace it
    common.useResourceCommon(*copy, resourceUsageRenderTarget, 0);
}

namespace {

/// Everything in a heap has the heap's number, so only the addresses tell.
bool overlap(const GantrelResourceWords& a, const GantrelResourceWords& b) {
    const auto end = [](const GantrelResourceWords& resource) {
        return resource.gpuAddress + resource.lengthWord.get<GantrelResourceLength::Length>();
    };
    // Ranges exclude their end: 0x1000 with length 0x100 does not overlap a range that starts at
    // 0x1100.
    return a.info.resourceID == b.info.resourceID && a.gpuAddress < end(b) && b.gpuAddress < end(a);
}

}  // namespace

// Once set, the mark stays for the rest of the pass. It lets copySampledDepth make a copy and
// endRenderPass run the stall.
void RenderContext::noticeRead(const GantrelTellanResource& resource) {
    const auto* const depth = framebuffer.config.attachments[depthIndex].image.resource;
    _soFar.readsDepth |= depth && overlap(depth->_res, resource._res);
}

void RenderContext::copySampledDepth() {
    // A copy is needed only if programs read the depth that the pass also writes, and one is
    // enough until endRenderPass forgets it.
    if (!_soFar.readsDepth || _soFar.depth.buffer) return;
    if (!state.depthStencilOperations().get<DepthStencilOperations::StoreDepth>()) return;
    // Only in the classic API do programs get textures that the pass knows.
    const auto copy = common.device.deferred->depthBounceBuffers.getBufferInfo(
        *common.commandBuffer.commandBuffer->commandQueue(), depthCopyBytes(framebuffer.config));
    if (!copy) return common.buffers.lose();
    // The open record is to store the copy. When its plan says so, finishRecord moves the mode on
    // to usesCopy, and a completed record clears both.
    _soFar.depth = {copy, DepthReadWriteWAState::storesCopy};
    useDepthCopy();
}

void RenderContext::useVisibilityResult(std::uint32_t slot) {
    // beginRenderPass lists the visibility buffer only if its use was known by then, so it is
    // added here again.
    framebuffer.addGPUResources(*common.storage.resourceList, *common.commandBuffer.groupUsage,
                                resourcesOfVisibility);
    state.sendAgain(_visibilityClear.addSlot(slot));
    // Set for records that use a slot, so that finishRecord does not hold back the vertices of the
    // others.
    open.clearsVisibility = _clearsVisibility;
}

// ---- Order

namespace {

constexpr std::uint64_t vertexSide =
    TLQRenderStagesVertex | TLQRenderStagesObject | TLQRenderStagesMesh;
constexpr std::uint64_t fragmentSide = TLQRenderStagesFragment | TLQRenderStagesTile;

/// Calls `visit` with 0 for the tiling half of the pass, with 1 for the rendering half.
template <class Visitor>
void eachHalf(std::uint64_t stages, Visitor&& visit) {
    // Stages from both sides lead to two calls, first with 0, then with 1.
    if (stages & vertexSide) visit(0);
    if (stages & fragmentSide) visit(1);
}

}  // namespace

/// Pixels are only done when the tiles are, so whoever waits for them waits for another record.
/// Object and mesh functions of all draws run in front of them, so they cannot wait for vertices
/// either: the next draw that has such functions begins another record.
void RenderContext::memoryBarrier(std::uint64_t afterStages, std::uint64_t beforeStages,
                                  bool visibleAtOnce) {
    constexpr auto any = vertexSide | fragmentSide;
    if (!(afterStages & any) || !(beforeStages & any)) return;
    const bool afterPixels = afterStages & fragmentSide;
    const bool splits = afterPixels || (_geometry && afterStages & TLQRenderStagesMesh &&
                                        beforeStages & TLQRenderStagesObject);
    // From vertices to fragments nothing is split, and orderStage sends no word unless the writes
    // must be visible at once, as pixels follow the tiles anyway. After fragments no word would
    // help, so the pass is split. From mesh to object functions it is split as well, with an order
    // sent before that just for visibility at once.
    if (!afterPixels && (visibleAtOnce || !splits)) {
        orderStage(afterStages, beforeStages, visibleAtOnce);
    }
    if (splits) return splitAtBarrier();
    open.functionsWaitForVertices |= open.hasDrawn && afterStages & TLQRenderStagesVertex &&
                                     beforeStages & (TLQRenderStagesObject | TLQRenderStagesMesh);
}

void RenderContext::splitAtBarrier() {
    // A record that goes on waits for those before it. The first one may have cleared something.
    if (_continues && !open.hasDrawn) return;
    // Without a draw before it, there is nothing to wait for.
    if (restartRenderPass(splitByBarrier) || !open.hasDrawn) return;
    // Reached when earlier draws must be waited for and the pass cannot be split: the command
    // buffer fails instead of running in the wrong order.
    common.commandBuffer.owner->fail("memoryBarrier", "The render pass cannot be split");
}

/// Between draws of a record.
void RenderContext::orderStage(std::uint64_t afterStages, std::uint64_t beforeStages,
                               bool visibleAtOnce) {
    using namespace renderBarriers;
    // Visibility at once concerns whoever comes later, so the stages that wait are then not looked
    // at.
    const auto orders = [&](std::uint64_t stage) {
        return afterStages & stage && (visibleAtOnce || beforeStages & stage);
    };
    if (afterStages & TLQRenderStagesVertex) {
        if (orders(TLQRenderStagesVertex)) {
            synchronise(visibleAtOnce ? visibleVertices : betweenVertices);
        }
    } else if (_geometry && orders(TLQRenderStagesMesh)) {
        _geometry->mesh.memoryBarrier(visibleAtOnce);
    } else if (_geometry && orders(TLQRenderStagesObject)) {
        _geometry->object.memoryBarrier(visibleAtOnce);
    }
}

// The word holds back the vertex stream, but object and mesh functions run in front of it. For
// them the flag goes to the geometry context when the record ends.
void RenderContext::waitForQueue(std::uint64_t beforeStages) {
    synchronise(renderBarriers::visibleEncoders);
    open.functionsWaitForQueue |=
        (beforeStages & (TLQRenderStagesObject | TLQRenderStagesMesh)) != 0;
}

void RenderContext::synchronise(RenderBarrier word) {
    // Indirect draws that are still pending must enter the stream first, or they would land behind
    // the barrier that is meant to follow them.
    indirect.patchVDMControlStreamAndReset();
    common.buffers.writeStream(poolRenderStream, word);
    ++open.barriers;
}

// Fences are just collected here. The end of the record may still move them to the other half or
// on to a follow-up.
void RenderContext::updateFence(GantrelTellanFence& fence, std::uint64_t afterStages) {
    common.keep(&fence);
    eachHalf(afterStages,
             [&](int half) { common.fences.updates[half].insertFence(fence._fenceIndex); });
}

void RenderContext::waitForFence(GantrelTellanFence& fence, std::uint64_t beforeStages) {
    common.keep(&fence);
    eachHalf(beforeStages,
             [&](int half) { common.fences.waits[half].insertFence(fence._fenceIndex); });
}

void RenderContext::addTimestamp(std::uint64_t afterStages, const ZarnTimestampEntry& entry) {
    common.keep(entry.sampleBuffer);
    // Until the pass has drawn, an entry belongs to the beginning, and later to the end. Stages of
    // both sides put it into both halves.
    auto& times = _hasDrawn ? open.endTimes : open.startTimes;
    eachHalf(afterStages, [&](int half) { times[half].push_back(entry); });
}

}  // namespace Zarn
