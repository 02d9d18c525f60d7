#include "driver/render/render_context.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/compiler_setup.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/render/tile_dispatch.h"
#include "driver/resources/textures/texture.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/command_storage.h"
#include "platform/runtime/log.h"

namespace Zarn {
namespace {

constexpr std::uint32_t kickClustered = 28;

const DataBufferConfigurations& poolConfigurations(const Device& device) {
    static const auto configurations = renderDataBufferConfigs(device.coreConfiguration);
    return configurations;
}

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

constexpr std::array<float, 2> inPixels(const SamplePosition& position) {
    constexpr float steps = 16;
    return {float(position.x) / steps, float(position.y) / steps};
}

}  // namespace

RenderContext::RenderContext(Device& device, const Configuration& configuration)
    : framebuffer(configuration.framebuffer),
      common(device, configuration.commandBuffer, configuration.storage, poolConfigurations(device),
             configuration.coreMode),
      vertex(processOptions().bounds, device.deferred->nullTexture),
      fragment(processOptions().bounds, device.deferred->nullTexture),
      tile(processOptions().bounds, device.deferred->nullTexture),
      state(*this, configuration.descriptor),
      loader(common, framebuffer),
      scissors(common.buffers),
      depthBiases(common.buffers),
      samples(samplesOf(configuration.descriptor)),
      _commandBufferIdentifier(configuration.commandBufferIdentifier),
      _encoderIdentifier(configuration.encoderIdentifier),
      _subEncoderIndex(configuration.subEncoderIndex),
      _resumes(configuration.resumes),
      _suspends(configuration.suspends),
      _isShared(_resumes || _suspends),
      _skips(configuration.skip),
      _clearsVisibility(configuration.descriptor.clearVisibilityResults &&
                        framebuffer.config.visibilityResults),
      _backgroundObjects(device.tilePrograms->find(framebuffer.background, framebuffer.resume,
                                                   _encoderIdentifier)),
      _endsOfTile(device.tilePrograms->find(framebuffer.endOfTile.full, framebuffer.endOfTile.split,
                                            _encoderIdentifier)),
      _softwareEndOfTile(framebuffer.endOfTile.software
                             ? device.tilePrograms->findSoftware(*framebuffer.endOfTile.software)
                             : nullptr),
      _visibilityClear(loader, common),
      _patches(loader, common, framebuffer.config.rateMap) {
    const auto& positions = framebuffer.geometry.samplePositions;
    std::transform(std::begin(positions), std::end(positions),
                   fragment.driver.samplePositions.begin(), inPixels);
    fragment.driver.spilledTiles = tile.driver.spilledTiles =
        framebuffer.backgroundDriverArguments().spilled;
    share(_backgroundObjects);
    share(_endsOfTile);
    if (configuration.sampled) {
        _sampled.emplace(*this, configuration.sampled);
        _sampled->beginPass(*_backgroundObjects.whole, *_endsOfTile.whole);
    }
    device.runtimeDevice.telemetry().use(TelemetryFeature::Render);
}

/// The GPU runs them for as long as the command buffer lives.
template <class Programs>
void RenderContext::share(const Programs& programs) {
    auto& shared = common.commandBuffer.sharedPrograms;
    shared.insert(shared.end(), {programs.whole, programs.split});
}

// ---- The pass

Framebuffer::Piece RenderContext::piece() const {
    return {.isFirst = !_continues && !_resumes, .isLast = !_isSplitting && !_suspends};
}

bool RenderContext::canSplit() const {
    return !framebuffer.isUnsplittable() && !state.hasVisibilityGroup();
}

void RenderContext::beginRenderPass() {
    _body = &common.record.newCommand<ZarnRenderCommandRec>(CommandType::render);
    _vertexSpill = _fragmentSpill = SpillInfoGen2();
    _recordHasDrawn = false;
    _barriers = 0;
    _residentPipeline = nullptr;
    _statelessMetadata.reset();
    _lastIndices = _lastNumbers = nullptr;
    tessellation.forgetRecord();
    _deviceTables.forget();
    vertex.forgetResidency();
    fragment.forgetResidency();
    tile.forgetResidency();
    state.sendAll();

    describePass();
    common.contextSwitcher.setupRenderCommand(*_body, common.buffers);
    loader.setupRenderCommand(*_body,
                              {*_backgroundObjects.whole, *_backgroundObjects.split,
                               *_endsOfTile.whole, *_endsOfTile.split},
                              piece().isFirst, _fragmentSpill);
    framebuffer.updateResourceGroupUsage(*common.commandBuffer.groupUsage);
    const bool usesVisibility = _clearsVisibility || state.testsVisibility();
    framebuffer.addGPUResources(
        *common.storage.resourceList, *common.commandBuffer.groupUsage,
        resourcesOfAttachments | (usesVisibility ? +resourcesOfVisibility : 0));
    useDepthBuffer();
    scissors.begin(state.clips().needsPatches());
    scissors.add(state.clips().fullAreaEntry());
    depthBiases.begin();
    beginDriverDraws();
}

void RenderContext::beginDriverDraws() {
    if (_clearsVisibility) {
        _visibilityClear.begin(framebuffer.config.visibilityResults->gpuAddress());
        ++common.batches;
    }
    if (_patches.isNeeded()) {
        _patches.begin();
        ++common.batches;
        ++_barriers;
    }
}

void RenderContext::endDriverDraws() {
    _visibilityClear.end();
    _patches.end();
}

void RenderContext::describePass() {
    auto& [tiling, rendering] = *_body;
    tiling.controlStream = common.buffers.reserveStream(poolRenderStream, sizeof(RenderEnd)).gpu;
    tiling.scratchBlock = common.buffers.allocate(poolArguments, 32, 32).gpu;
    tiling.scratchValid = 1;
    tiling.kickControl = rendering.kickControl = kickClustered;
    tiling.skip = rendering.common.skip = _skips;
    tiling.exactActions = framebuffer.config.exactActions;
    rendering.geometry = framebuffer.geometry;
    if (const auto* const results = framebuffer.config.visibilityResults) {
        rendering.visibilityResults = results->gpuAddress();
    }
    PixelControl control;
    control.set<PixelControl::Depth16>(framebuffer.hasDepth16());
    if (!state.clips().needsPatches()) {
        control.set<PixelControl::HasWholeArea>();
        rendering.common.fullAreaScissor = WholeArea{}
                                               .set<WholeArea::EndX>(framebuffer.geometry.width)
                                               .set<WholeArea::EndY>(framebuffer.geometry.height)
                                               .raw();
    }
    rendering.common.control = control.raw();
}

void RenderContext::endRenderPass(const std::string& label) {
    const bool isLast = piece().isLast;
    if (isLast) framebuffer.storeActions.finalize();
    const bool isEmpty = isLast && piece().isFirst && !_hasDrawn && !_skips && !_isShared;
    const auto clears = isEmpty ? clearsWithoutRendering(framebuffer) : std::vector<ClearedImage>();
    if (clears.empty()) {
        if (isLast) storeInSoftware();
        finishPass();
    } else {
        finishFastClear(clears);
    }
    finishRecord();
    common.buffers.writeStream(poolRenderStream, RenderEnd{});

    // The last of the commands updates the fences.
    const DepthStencilPlan plan(framebuffer.config, framebuffer.storeActions);
    const bool resolvesLater = isLast && clears.empty() && plan.resolved.raw() != 0;
    const bool copiesDepth = isLast && _depthCopy.mode == DepthReadWriteWAState::usesCopy &&
                             framebuffer.storeActions.action(depthIndex) != TLQStoreActionDontCare;
    FenceList updates;
    if (resolvesLater || copiesDepth) std::swap(updates, common.fences.updates[1]);
    common.record.endCommand(label, isLast);
    _body = nullptr;
    if (copiesDepth) {
        if (!resolvesLater) std::swap(updates, common.fences.updates[0]);
        encodeFollowUp(label, FollowUp::depthCopy);
    }
    if (resolvesLater) {
        std::swap(updates, common.fences.updates[0]);
        encodeFollowUp(label, FollowUp::resolve);
    }
    if (_sampled) _sampled->endPass();
}

/// What the pixel back end cannot store is the work of a last draw over all tiles.
void RenderContext::storeInSoftware() {
    if (_skips || !framebuffer.storesInSoftware()) return;
    const auto& program = *_softwareEndOfTile;
    makeRoom(otherResources);
    common.useProgram(program);
    common.commandBuffer.sharedPrograms.push_back(_softwareEndOfTile);
    const auto& needs = program.loadState.needs();
    _fragmentSpill.checkSpillParams({needs.spillBytes, 0, needs.temporaries});

    const TileSize tile{framebuffer.geometry.tileWidth, framebuffer.geometry.tileHeight};
    const TLQRegion all[] = {{{}, {framebuffer.geometry.width, framebuffer.geometry.height, 1}}};
    drawOnTiles({tile, tile, all}, loader.emitSoftwareEndOfTile(program), framebuffer, common,
                loader, scissors, _vertexSpill);
}

void RenderContext::finishPass() {
    auto& [tiling, rendering] = *_body;
    const auto current = piece();
    framebuffer.traceFramebufferEvents(&common.device.runtimeDevice, _commandBufferIdentifier,
                                       _encoderIdentifier);
    framebuffer.assignRenderRegisters(*_body, current, &_depthCopy, common.buffers);
    framebuffer.assignCommandFields(*_body, current, state.depthStencilOperations(), false);
    state.endRecord();
    rendering.wholePass = current.isFirst && current.isLast;
    rendering.common.contentsLoaded = !current.isFirst || framebuffer.storeActions.storesLoaded();
    if (!state.testsVisibility()) rendering.visibilityResults = 0;

    const bool hasGroup = state.hasVisibilityGroup();
    loader.emitDriverProgramArguments(*_body, hasGroup);
    if (!current.isLast) keepTiles();
    tiling.unsplittable = rendering.unsplittable = !canSplit();
    constexpr std::uint64_t visibility = 0x100000, groups = 0x1FFFF;
    rendering.common.visibilityControl = visibility | (hasGroup ? groups : 0);
    rendering.common.scissorTable = scissors.address();
    rendering.common.depthBiasTable = depthBiases.address();
}

/// Vertices do all of it: the rendering half has nothing to do, nor anybody who waits for it.
void RenderContext::finishFastClear(const std::vector<ClearedImage>& images) {
    constexpr std::uint32_t driverEvents = 0x80, becameFastClear = 0x260;
    auto& runtimeDevice = common.device.runtimeDevice;
    if (*platform::globalGPUCommPage) {
        GantrelDeviceTraceEvent(&runtimeDevice, driverEvents, becameFastClear,
                                _commandBufferIdentifier, _encoderIdentifier);
    }
    runtimeDevice.telemetry().count(TelemetryCounter::FastClearRenderReplacementCount);
    _vertexSpill = SpillInfoGen2();
    drawFastClears(images, common, loader, _vertexSpill);

    auto& [tiling, rendering] = *_body;
    tiling.fastClear = rendering.common.skip = rendering.wholePass = 1;
    rendering.visibilityResults = 0;
    for (auto* const fences : {&common.fences.waits, &common.fences.updates}) {
        (*fences)[0].merge((*fences)[1]);
        (*fences)[1].clear();
    }
}

/// What all records have.
void RenderContext::finishRecord() {
    endDriverDraws();
    auto& [tiling, rendering] = *_body;
    tiling.serialisationCount = _barriers;
    tiling.constantB8 = 0x003A0012006B0003;
    tiling.constantC0 = 1;
    tiling.boundsBit5 = rendering.common.boundsBit5 =
        processOptions().bounds.get<ShaderBufferBounds::Checked5>();
    rendering.identification = identification();
    const auto utility = common.device.compiler->utilityPrograms.utility;
    _vertexSpill.encode(tiling.spill, utility);
    _fragmentSpill.encode(rendering.common.spill, utility);
    sampleCounters();
}

/// The pass goes on in another record: everything in the tiles is stored, nothing is resolved.
void RenderContext::keepTiles() {
    auto& rendering = _body->rendering;
    std::copy(std::begin(rendering.splitEndOfTile), std::end(rendering.splitEndOfTile),
              std::begin(rendering.common.endOfTile));
    std::copy(std::begin(rendering.splitStoreWords), std::end(rendering.splitStoreWords),
              std::begin(rendering.common.storeWords));
    rendering.resolveWork = 0;
}

/// The first record takes the samples of the beginning, every record those of the end.
void RenderContext::sampleCounters() {
    constexpr auto none = CounterSample::none;
    const auto sample = [&](std::size_t half) -> CounterSample {
        auto& start = samples.indices[2 * half];
        const auto end = samples.indices[2 * half + 1];
        if (!samples.storage || (start == none && end == none)) return {none, none, none};
        common.keep(samples.storage.get());
        GantrelResourceListAddResource(common.storage.resourceList, samples.storage->_res,
                                       resourceUsageTimestamps);
        return {samples.storage->resourceID(), std::exchange(start, none), end};
    };
    _body->tiling.counterSample = sample(0);
    _body->rendering.common.counterSample = sample(1);

    const auto isEmpty = [](const TimestampList& list) { return list.empty(); };
    if (std::all_of(_startTimes.begin(), _startTimes.end(), isEmpty) &&
        std::all_of(_endTimes.begin(), _endTimes.end(), isEmpty)) {
        return;
    }
    common.encodeTimestampLists({&_startTimes[0], &_endTimes[0], &_startTimes[1], &_endTimes[1]});
    for (auto* const lists : {&_startTimes, &_endTimes}) {
        for (auto& list : *lists) list.clear();
    }
}

EncoderIdentification RenderContext::identification() const {
    EncoderIdentification record{{_subEncoderIndex, std::uint32_t(_encoderIdentifier >> 32)},
                                 _countedBatches[0],
                                 _countedBatches[1]};
    if (_sampled) _sampled->identify(record);
    return record;
}

bool RenderContext::restartRenderPass(std::uint64_t reasons) {
    if (!canSplit()) return false;
    constexpr std::uint64_t resourcesFull = 1, scissorsFull = 2, depthBiasesFull = 4;
    if (common.storage.resourceList->room() == 0) reasons |= resourcesFull;
    if (scissors.isFull()) reasons |= scissorsFull;
    if (depthBiases.isFull()) reasons |= depthBiasesFull;
    for (const auto& handler : splitHandlers) handler(reasons);

    // The same memory written and then read: the kernel keeps the records in order by that.
    constexpr std::uint32_t written = 15, read = 5;
    auto* const list = common.storage.resourceList;
    const auto& shared = common.resourceOf(poolRecords)->_res;
    GantrelResourceListAddResource(list, shared, written);
    _isSplitting = true;
    endRenderPass({});
    _isSplitting = false;
    _continues = true;
    beginRenderPass();
    GantrelResourceListAddResource(list, shared, read);
    declared.useAgain(common);
    return true;
}

// ---- Commands behind the pass

void RenderContext::encodeFollowUp(const std::string& label, FollowUp work) {
    auto& body = common.record.newCommand<ZarnFastRenderCommandRec>(CommandType::fastRender);
    if (_skips) common.record.skip();
    common.contextSwitcher.setupFastRenderCommand(body, common.buffers);
    const auto backgroundObjects =
        common.device.tilePrograms->find(BackgroundObjectProgramKey(), {}, _encoderIdentifier);
    const auto endsOfTile =
        common.device.tilePrograms->find(EndOfTileProgramKey(), {}, _encoderIdentifier);
    share(backgroundObjects);
    share(endsOfTile);
    loader.setupResolveCommand(body.common, *backgroundObjects.whole, *endsOfTile.whole);
    body.geometry = framebuffer.geometry;
    body.geometry.layerCount = 1;
    body.identification = identification();
    constexpr auto none = CounterSample::none;
    body.common.counterSample = {none, none, none};
    if (work == FollowUp::resolve) {
        framebuffer.assignResolveRenderRegisters(body.common);
    } else {
        framebuffer.assignDepthCopyRenderRegisters(body.common, *_depthBuffer);
        useDepthBuffer();
    }
    framebuffer.addGPUResources(*common.storage.resourceList, *common.commandBuffer.groupUsage,
                                resourcesOfAttachments);
    common.record.endCommand(label);
}

// ---- Memory

void RenderContext::bindDeviceTables() {
    const auto tables = _deviceTables.use(common, _body->rendering.samplerPool);
    if (!tables) return;
    PassConstants constants{.indirectCommandBuffers = tables->indirectCommandBuffers,
                            .pipelines = tables->pipelines,
                            .samplePositions = fragment.driver.samplePositions,
                            .privateData = usePrivateData(common)};
    const auto room = common.buffers.allocate(poolRecords, sizeof constants, 16);
    std::memcpy(room.cpu, &constants, sizeof constants);
    const std::pair<std::uint32_t, std::uint64_t> bound[] = {
        {RenderSlot::imageStates, tables->imageStates},
        {RenderSlot::pixelBackEndStates, tables->pixelBackEndStates},
        {RenderSlot::imageExtras, tables->imageExtras},
        {RenderSlot::samplerStates, tables->samplerStates},
        {RenderSlot::accelerationStructures, tables->accelerationStructures},
        {RenderSlot::intersectionFunctionTables, tables->functionTables},
        {RenderSlot::visibleFunctionTables, tables->functionTables},
        {RenderSlot::tensorStates, tables->tensorStates},
        {RenderSlot::passConstants, room.gpu},
    };
    for (const auto& [slot, address] : bound) {
        vertex.setAddress(slot, address, nullptr);
        fragment.setAddress(slot, address, nullptr);
        tile.setAddress(slot, address, nullptr);
    }
}

void RenderContext::restoreState(std::uint64_t groups) {
    if (groups == 0) return;
    state.sendAgain(groups);
    ++common.batches;
}

void RenderContext::useVisibilityResult(std::uint32_t slot) {
    framebuffer.addGPUResources(*common.storage.resourceList, *common.commandBuffer.groupUsage,
                                resourcesOfVisibility);
    if (_clearsVisibility) restoreState(_visibilityClear.addSlot(slot));
}

// ---- Order

namespace {

constexpr std::uint64_t vertexSide =
    TLQRenderStagesVertex | TLQRenderStagesObject | TLQRenderStagesMesh;
constexpr std::uint64_t fragmentSide = TLQRenderStagesFragment | TLQRenderStagesTile;

/// Calls `visit` with 0 for the tiling half of the pass, with 1 for the rendering half.
template <class Visitor>
void eachHalf(std::uint64_t stages, Visitor&& visit) {
    if (stages & vertexSide) visit(0);
    if (stages & fragmentSide) visit(1);
}

}  // namespace

/// Pixels are only done when the tiles are, so whoever waits for them waits for another record.
void RenderContext::memoryBarrier(std::uint64_t afterStages, std::uint64_t beforeStages) {
    constexpr auto any = vertexSide | fragmentSide;
    if (!(afterStages & any) || !(beforeStages & any)) return;
    if (afterStages & fragmentSide) {
        // Without a draw before it, there is nothing to wait for.
        if (!restartRenderPass(splitByBarrier) && _recordHasDrawn) {
            common.commandBuffer.owner->fail("memoryBarrier", "The render pass cannot be split");
        }
    } else if (afterStages & beforeStages & TLQRenderStagesVertex) {
        synchronise(renderBarriers::betweenVertices);
    }
}

void RenderContext::synchronise(RenderBarrier word) {
    common.buffers.writeStream(poolRenderStream, word);
    ++_barriers;
}

void RenderContext::updateFence(GantrelTellanFence& fence, std::uint64_t afterStages) {
    TLQResourceListAddResource(common.storage.apiResourceLists[0], &fence);
    eachHalf(afterStages,
             [&](int half) { common.fences.updates[half].insertFence(fence._fenceIndex); });
}

void RenderContext::waitForFence(GantrelTellanFence& fence, std::uint64_t beforeStages) {
    TLQResourceListAddResource(common.storage.apiResourceLists[0], &fence);
    eachHalf(beforeStages,
             [&](int half) { common.fences.waits[half].insertFence(fence._fenceIndex); });
}

void RenderContext::addTimestamp(std::uint64_t afterStages, const ZarnTimestampEntry& entry) {
    auto& times = _hasDrawn ? _endTimes : _startTimes;
    eachHalf(afterStages, [&](int half) { times[half].push_back(entry); });
}

}  // namespace Zarn
