/// Draws: what their programs use becomes resident, what changed is sent, and a word starts them.
#include <algorithm>
#include <cmath>

#include "driver/common/bits.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/argument_table_next.h"
#include "driver/render/geometry_context.h"
#include "driver/render/render_context.h"
#include "driver/render/tile_dispatch.h"
#include "driver/render/warp_function.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/resource_list.h"

namespace Zarn {
namespace {

constexpr std::uint32_t numbersFromMemory = 65;

}  // namespace

// ---- What a draw uses

ArgumentSources RenderContext::StageTable::sources() {
    return complete.of(table->arguments().sources);
}

void RenderContext::StageTable::noticeChanges(StageBindings& bindings) {
    constexpr SlotMask all{{~std::uint64_t(0), ~std::uint64_t(0)}};
    if (!table || table->generation() == generation) return;
    generation = table->generation();
    table->consumed();
    bindings.changes.buffers = bindings.changes.textures = bindings.changes.samplers = all;
}

const SlotMask& RenderContext::StageTable::compressedTextures(const StageBindings& bindings) const {
    return table ? *table->arguments().compressedTextures : bindings.compressedTextures();
}

void RenderContext::setArgumentTable(ZarnFenworFamilyArgumentTable_tlqnext* table,
                                     std::uint64_t stages) {
    if (stages & TLQRenderStagesVertex) _vertexTable.table = table, _vertexTable.generation = ~0ull;
    if (stages & TLQRenderStagesFragment) {
        _fragmentTable.table = table;
        _fragmentTable.generation = ~0ull;
    }
    if (stages & TLQRenderStagesTile) _tileTable.table = table;
    const auto arguments = table ? table->arguments() : BoundArguments();
    if (stages & TLQRenderStagesObject) geometry().object.setArgumentTable(arguments);
    if (stages & TLQRenderStagesMesh) geometry().mesh.setArgumentTable(arguments);
}

/// A list that is full drops the whole record, so the pass goes on in a new one before.
void RenderContext::makeRoom() {
    if (!_recordHasDrawn) return;
    const auto& pipeline = *state.pipeline();
    makeRoom(pipeline.mostResources + (pipeline.mesh.variant ? 2 : 1) * otherResources);
}

void RenderContext::makeRoom(std::uint64_t resources) {
    const auto* const pipeline = state.pipeline();
    if (pipeline && pipeline->tableCopies) resources += pipeline->tableCopies->count();
    const bool isFull = common.storage.resourceList->room() < resources || scissors.isFull() ||
                        depthBiases.isFull();
    if (isFull) restartRenderPass();
}

void RenderContext::makeProgramsResident() {
    const auto* const pipeline = state.pipeline();
    if (std::exchange(_residentPipeline, pipeline) == pipeline) return;
    constexpr std::uintptr_t bytes = sizeof(RenderPipeline);  // so that neighbours get along
    auto& known = _knownPipelines[reinterpret_cast<std::uintptr_t>(pipeline) / bytes %
                                  _knownPipelines.size()];
    if (std::exchange(known, pipeline) != pipeline) {
        common.useProgram(*pipeline);
        markPrograms(*pipeline, *_body);
        const auto* const pixels = pipeline->pixelProgram();
        _pixelsWriteMemory |= pixels && pixels->writesMemory;
        _vertexSpill.checkSpillParams(pipeline->vertexSpill);
        _fragmentSpill.checkSpillParams(pipeline->fragmentSpill);
    }
    if (const auto& tables = pipeline->tableCopies) {
        const auto address = tables->use(common);
        for (const auto slot :
             {RenderSlot::intersectionFunctionTables, RenderSlot::visibleFunctionTables}) {
            vertex.setAddress(slot, address, nullptr);
            fragment.setAddress(slot, address, nullptr);
            tile.setAddress(slot, address, nullptr);
        }
    }
}

void RenderContext::bindProgramTables(const RenderPipeline& pipeline) {
    const auto bind = [](StageBindings& bindings, const auto& stage) {
        if (!stage.variant) return;
        const auto& linked = stage.linked.state;
        const std::pair<std::uint32_t, const HeapBuffer*> tables[] = {
            {RenderSlot::linkTable, linked.got.get()},
            {RenderSlot::constructorTable, linked.globalConstructors.get()}};
        for (const auto& [slot, table] : tables) {
            if (table) bindings.setAddress(slot, table->gpuAddress(), table->resource());
        }
    };
    bind(vertex, pipeline.vertex);
    bind(fragment, pipeline.fragment);
    bind(tile, pipeline.tile);
}

/// Programs that clamp depth themselves look up the range of their viewport.
void RenderContext::bindDepthRanges() {
    struct Table {
        std::uint32_t count;
        std::array<std::array<float, 2>, ClipRectContextGen3::mostSlots> ranges;
    };
    if (!state.takeDepthRangeChange()) return;
    Table table;
    std::memset(&table, 0xFF, sizeof table);
    table.count = state.clips().slotCount();
    for (std::uint32_t slot = 0; slot < table.ranges.size() && state.clampsDepth(); ++slot) {
        const auto range = state.clips().depthRange(slot);
        table.ranges[slot] = {std::min(range.near, range.far), std::max(range.near, range.far)};
    }
    const auto room = common.buffers.allocate(poolFragmentTables, sizeof table, 4);
    std::memcpy(room.cpu, &table, sizeof table);
    fragment.setAddress(RenderSlot::depthRanges, room.gpu, common.resourceOf(poolFragmentTables));
}

void RenderContext::bindStatelessMetadata(bool offsets, bool constants) {
    if (!offsets && !constants) return;
    const auto metadata = state.statelessMetadata(offsets, constants);
    if (_statelessMetadata == metadata) return;
    _statelessMetadata = metadata;
    const auto room = common.buffers.allocate(poolFragmentTables, sizeof metadata, 16);
    std::memcpy(room.cpu, &metadata, sizeof metadata);
    fragment.setAddress(RenderSlot::statelessMetadata, room.gpu,
                        common.resourceOf(poolFragmentTables));
}

void RenderContext::useBindings() {
    const auto& pipeline = *state.pipeline();
    const auto use = [&](StageTable& table, StageBindings& bindings,
                         const UserProgramVariant* program, const LinkedCode& linked,
                         std::uint8_t& stores, const auto& visit) {
        if (!program) return;
        const auto& arguments = program->arguments;
        bindings.use(common, arguments, !table.table, visit);
        const bool writes = (table.compressedTextures(bindings) & arguments.texturesWritten).any();
        stores |= writes || (linked.state.hasTextureStores && common.writesCompressed);
    };
    use(_vertexTable, vertex, pipeline.vertexProgram(), pipeline.vertex.linked,
        _body->tiling.vertexStores, [](const GantrelTellanResource&, std::uint32_t) {});
    use(_fragmentTable, fragment, pipeline.fragment.variant.get(), pipeline.fragment.linked,
        _body->rendering.common.fragmentStores,
        [this](const GantrelTellanResource& resource, std::uint32_t) {
            const auto* const depth = framebuffer.config.attachments[depthIndex].image.resource;
            _samplesDepth |= depth && depth->resourceID() == resource.resourceID();
        });
    copySampledDepth();
}

/// A pass that reads the depth that it also writes gets a copy to read from, whichever comes first.
/// There is room for one layer, so passes with more of them do without.
void RenderContext::copySampledDepth() {
    if (!_samplesDepth || _depthBuffer || framebuffer.config.layerCount > 1) return;
    if (!state.depthStencilOperations().get<DepthStencilOperations::StoreDepth>()) return;
    _depthBuffer = common.device.deferred->depthBounceBuffer.getBufferInfo(
        framebuffer.getDepthRWBounceBufferSize());
    if (!_depthBuffer) return;
    _depthCopy = {_depthBuffer.get(), DepthReadWriteWAState::storesCopy};
    useDepthBuffer();
}

void RenderContext::useDepthBuffer() {
    if (!_depthBuffer) return;
    common.storage.apiResources.add(_depthBuffer.get());  // the device may replace it
    common.useResourceCommon(*_depthBuffer, resourceUsageRenderTarget, 0);
}

void RenderContext::useDrawResource(GantrelTellanResource* resource, std::uint32_t usage,
                                    const GantrelTellanResource*& last) {
    if (!resource || std::exchange(last, resource) == resource) return;
    common.useResourceCommon(*resource, usage, usage);
}

void RenderContext::useNumbers(const DrawInMemory& numbers) {
    useDrawResource(numbers.resource, numbersFromMemory, _lastNumbers);
}

// ---- Draws

/// The next pipeline may have tables of functions that are only its own.
void RenderContext::beginSampledDraw() {
    if (!_sampled) return;
    _sampled->beginDraw();
    _deviceTables.forget();
}

void RenderContext::endSampledDraw() {
    if (_sampled) _sampled->endDraw();
}

namespace {

/// Why it cannot draw such primitives; none when it can.
const char* obstacle(const RenderPipeline* pipeline, std::uint64_t type) {
    if (!pipeline) return "There is no pipeline";
    if (pipeline->tile.variant) return "The pipeline runs on tiles";
    if (pipeline->runsVerticesAsMeshes) return "The vertex function only runs as a mesh function";
    if (!pipeline->vertex.variant) return "The pipeline has no vertex function";
    return type > TLQPrimitiveTypeTriangleStrip ? "There are no such primitives" : nullptr;
}

}  // namespace

bool RenderContext::beginDraw(std::uint64_t type) {
    if (const auto* const reason = obstacle(state.pipeline(), type)) {
        common.commandBuffer.owner->fail("draw", reason);
        return false;
    }
    beginSampledDraw();
    enterDraw(type);
    return true;
}

void RenderContext::enterDraw(std::uint64_t type) {
    state.choosePrimitives(type);
    makeRoom();
    restoreState(_patches.makeRoom());
}

bool RenderContext::readsDrawParameters() const {
    const auto& program = *state.pipeline()->vertex.variant;
    return program.usesBuffer(RenderSlot::firstVertex) ||
           program.usesBuffer(RenderSlot::baseInstance) ||
           program.usesBuffer(RenderSlot::baseInstanceValue);
}

void RenderContext::bindDrawParameters(std::uint32_t first, std::uint32_t baseInstance) {
    if (!readsDrawParameters()) return;
    const std::uint32_t record[] = {first, baseInstance};
    const auto room = common.buffers.allocate(poolRecords, sizeof record, alignof(std::uint32_t));
    std::memcpy(room.cpu, record, sizeof record);
    auto* const resource = common.resourceOf(poolRecords);
    vertex.setAddress(RenderSlot::firstVertex, room.gpu, resource);
    vertex.setAddress(RenderSlot::baseInstance, room.gpu + sizeof first, resource);
    vertex.setAddress(RenderSlot::baseInstanceValue, baseInstance, nullptr);
}

/// The last two of the numbers: where vertices begin, and where instances do.
void RenderContext::bindDrawParameters(const DrawInMemory& numbers, bool indexed) {
    if (!readsDrawParameters()) return;
    const auto first = numbers.address + (indexed ? 12 : 8);
    vertex.setAddress(RenderSlot::firstVertex, first, numbers.resource);
    vertex.setAddress(RenderSlot::baseInstance, first + 4, numbers.resource);
}

void RenderContext::sendDrawState() {
    _vertexTable.noticeChanges(vertex);
    _fragmentTable.noticeChanges(fragment);
    bindDeviceTables();
    if (const auto* const program = state.pipeline()->fragment.variant.get()) {
        if (program->usesBuffer(RenderSlot::depthRanges)) bindDepthRanges();
        bindStatelessMetadata(program->openRtPartitionOffsets, program->statelessPSO);
    }
    if (_toolsStages != 0) bindToolsBuffers();
    makeProgramsResident();
    useBindings();
    state.emit();
}

void RenderContext::countDraw() {
    common.barriers.workKindA |=
        std::uint32_t(WorkStage::vertex) | std::uint32_t(WorkStage::fragment);
    _hasDrawn = _recordHasDrawn = true;
    ++common.batches;
    endSampledDraw();
}

template <class Draw>
void RenderContext::finishDraw(const Draw& draw) {
    sendDrawState();
    common.buffers.writeStream(poolRenderStream, draw);
    countDraw();
}

void RenderContext::drawPrimitives(std::uint64_t type, std::uint32_t firstVertex,
                                   std::uint32_t vertexCount, std::uint32_t instanceCount,
                                   std::uint32_t baseInstance) {
    if (!beginDraw(type)) return;
    state.setIndexed(false);
    bindDrawParameters(firstVertex, baseInstance);
    finishDraw(PrimitiveDraw{DrawWord::direct(type), vertexCount, instanceCount, firstVertex});
}

void RenderContext::drawPrimitives(std::uint64_t type, const DrawInMemory& numbers) {
    if (!beginDraw(type)) return;
    state.setIndexed(false);
    useNumbers(numbers);
    bindDrawParameters(numbers, false);
    common.device.runtimeDevice.telemetry().use(TelemetryFeature::IndirectDraw);
    finishDraw(PrimitiveDrawFromMemory{DrawWord::fromMemory(type),
                                       AddressHigh{}.set<AddressHighBits>(numbers.address),
                                       std::uint32_t(numbers.address) / 4 * 4});
}

namespace {

/// Counted from the word in which the first index lies.
std::uint32_t lastWordOf(const IndexBuffer& indices) {
    return indices.bytes ? std::uint32_t(divideUp(indices.bytes, 4) - 1) : ~0u;
}

}  // namespace

DrawWord RenderContext::indexedWord(DrawWord word, std::uint64_t type,
                                    const IndexBuffer& indices) const {
    return word.set<DrawWord::Restart>(state.restartsPrimitives(type))
        .set<AddressHighBits>(indices.address);
}

void RenderContext::drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                                          std::uint32_t indexCount, std::uint32_t instanceCount,
                                          std::int32_t baseVertex, std::uint32_t baseInstance) {
    if (!beginDraw(type)) return;
    state.setIndexed(true);
    useDrawResource(indices.resource, vertexStage.readUsage, _lastIndices);
    bindDrawParameters(std::uint32_t(baseVertex), baseInstance);
    struct {
        RestartIndexUpdate restart;
        IndexedDraw draw;
    } const words{{.index = state.restartIndex(indices.type)},
                  {indexedWord(DrawWord::directIndexed(type, indices.type), type, indices),
                   std::uint32_t(indices.address), indexCount, instanceCount, baseVertex,
                   lastWordOf(indices)}};
    finishDraw(words);
}

void RenderContext::drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                                          const DrawInMemory& numbers) {
    if (!beginDraw(type)) return;
    state.setIndexed(true);
    useDrawResource(indices.resource, vertexStage.readUsage, _lastIndices);
    useNumbers(numbers);
    bindDrawParameters(numbers, true);
    common.device.runtimeDevice.telemetry().use(TelemetryFeature::IndirectDraw);
    struct {
        RestartIndexUpdate restart;
        IndexedDrawFromMemory draw;
    } const words{
        {.index = state.restartIndex(indices.type)},
        {indexedWord(DrawWord::indexedFromMemory(type, indices.type), type, indices),
         std::uint32_t(indices.address), AddressHigh{}.set<AddressHighBits>(numbers.address),
         std::uint32_t(numbers.address) / 4 * 4, lastWordOf(indices)}};
    finishDraw(words);
}

// ---- Programs on tiles

namespace {

/// Applications may name more than there is.
TLQRegion clip(const TLQRegion& region, std::uint64_t width, std::uint64_t height) {
    const auto x = std::min(region.origin.x, width), y = std::min(region.origin.y, height);
    return {{x, y, 0},
            {std::min(region.size.width, width - x), std::min(region.size.height, height - y), 1}};
}

}  // namespace

/// Where the region lies in the targets: somewhere else in each layer of a rate map.
std::vector<TLQRegion> RenderContext::physicalRegions(const TLQRegion& asked,
                                                      std::optional<std::uint32_t> layer) const {
    const auto* const map = framebuffer.config.rateMap;
    if (!map || !map->screenWidth()) {
        return {clip(asked, framebuffer.geometry.width, framebuffer.geometry.height)};
    }
    const auto region = clip(asked, map->screenWidth(), map->screenHeight());
    const auto end = [](float edge) {
        const auto whole = std::floor(edge);
        return std::uint64_t(edge - whole == 0.5f ? whole : std::ceil(edge));
    };
    const auto& origin = region.origin;
    const auto& size = region.size;
    const auto regionIn = [&](std::uint64_t mapLayer) {
        const auto first = map->physicalPoint({float(origin.x), float(origin.y)}, mapLayer);
        const auto last = map->physicalPoint(
            {float(origin.x + size.width), float(origin.y + size.height)}, mapLayer);
        const auto x = std::uint64_t(first.x), y = std::uint64_t(first.y);
        return TLQRegion{{x, y, 0}, {end(last.x) - x, end(last.y) - y, 0}};
    };
    if (layer || map->layerCount() < 2) return {regionIn(layer.value_or(0))};
    return {regionIn(0), regionIn(1)};
}

/// The same region for each layer of the rate map that it is found in.
std::vector<TLQRegion> RenderContext::logicalRegions(const TLQRegion& asked,
                                                     std::optional<std::uint32_t> layer) const {
    const auto& map = *framebuffer.config.rateMap;
    const auto region = clip(asked, map.screenWidth(), map.screenHeight());
    return std::vector(layer || map.layerCount() < 2 ? 1 : 2, region);
}

void RenderContext::dispatchThreadsPerTile(TileSize threads, const std::optional<TLQRegion>& region,
                                           std::optional<std::uint32_t> layer) {
    const SampledDraw sampled(*this);
    if (threads.width == 0 || threads.height == 0) return;
    const auto& program = *state.pipeline()->tile.variant;
    const auto& geometry = framebuffer.geometry;
    const TileSize tileSize{geometry.tileWidth, geometry.tileHeight};
    const TLQRegion all{{}, {geometry.width, geometry.height, 1}};
    // Where a region lies under a map that may still change, only the GPU can tell.
    const bool isCorrected = region && _patches.isNeeded();
    const auto regions = !region       ? std::vector{all}
                         : isCorrected ? logicalRegions(*region, layer)
                                       : physicalRegions(*region, layer);
    auto& parameters = tile.driver.parameters;
    parameters.tilesAcross = divideUp(geometry.width, tileSize.width);
    parameters.tilesDown = divideUp(geometry.height, tileSize.height);
    parameters.threadsAcross = threads.width;
    parameters.threadsDown = threads.height;
    TileDispatch dispatch(tileSize, threads, regions, layer, isCorrected);
    if (dispatch.rectangles == 0) return;
    const auto& arguments = program.arguments;
    makeRoom(otherResources + arguments.mostResources());
    if (isCorrected) correctRegion(regions[0], layer, dispatch);
    runOnTiles(program, dispatch);
}

void RenderContext::correctRegion(const TLQRegion& region, std::optional<std::uint32_t> layer,
                                  TileDispatch& dispatch) {
    restoreState(_patches.makeRoom());
    const auto& parameters = tile.driver.parameters;
    const auto& geometry = framebuffer.geometry;
    const auto& [origin, size] = region;
    _patches.add(TileRegionPatch{
        .layerCount = layer ? 1 : std::uint32_t(framebuffer.config.rateMap->layerCount()),
        .address = dispatch.moveRegions(common.buffers),
        .threadsAcross = parameters.threadsAcross,
        .threadsDown = parameters.threadsDown,
        .tileWidth = geometry.tileWidth,
        .tileHeight = geometry.tileHeight,
        .x = std::uint32_t(origin.x),
        .y = std::uint32_t(origin.y),
        .width = std::uint32_t(size.width),
        .height = std::uint32_t(size.height),
        .layer = layer.value_or(TileRegionPatch::allLayers)});
}

void RenderContext::runOnTiles(const TileProgramVariant& program, const TileDispatch& dispatch) {
    const auto& arguments = program.arguments;
    bindDeviceTables();
    makeProgramsResident();
    if (program.usesBuffer(RenderSlot::toolsIndirection)) {
        const auto& parameters = tile.driver.parameters;
        const auto room = common.buffers.allocate(poolFragmentTables, sizeof parameters, 4);
        std::memcpy(room.cpu, &parameters, sizeof parameters);
        tile.setAddress(RenderSlot::toolsIndirection, room.gpu,
                        common.resourceOf(poolFragmentTables));
    }
    tile.use(common, arguments, !_tileTable.table);
    const auto& compressed = _tileTable.compressedTextures(tile);
    const auto& linked = state.pipeline()->tile.linked.state;
    _body->rendering.common.fragmentStores |= (compressed & arguments.texturesWritten).any() ||
                                              (linked.hasTextureStores && common.writesCompressed);

    drawOnTiles(dispatch, loader.emitTileProgram(program, _tileTable.tables(tile)), framebuffer,
                common, loader, scissors, _vertexSpill);
    state.sendAgain(DrawGroup::fixedFunction);
    common.barriers.workKindA |= std::uint32_t(WorkStage::tile);
    common.barriers.workKindB |= std::uint32_t(WorkStage::tile);
    _hasDrawn = _recordHasDrawn = true;
}

// ---- Tools

void RenderContext::setToolsBuffer(std::uint32_t index, std::uint64_t address,
                                   std::uint64_t stages) {
    const auto slot = RenderSlot::toolsDispatch + index;
    if (stages & TLQRenderStagesVertex) vertex.setAddress(slot, address, nullptr);
    if (stages & TLQRenderStagesFragment) fragment.setAddress(slot, address, nullptr);
    if (stages & TLQRenderStagesTile) {
        tile.setAddress(slot, address, nullptr);
        if (index == 0) tile.driver.parameters.tools = address;
    }
    _toolsStages |= stages & (TLQRenderStagesVertex | TLQRenderStagesFragment);
}

/// Some programs find the address of the first one in memory.
void RenderContext::bindToolsBuffers() {
    const auto bind = [&](std::uint64_t stage, StageBindings& bindings, const auto* program,
                          eZarnDataBufferPools pool) {
        if (!(_toolsStages & stage) || !program) return;
        if (!program->usesBuffer(RenderSlot::toolsIndirection)) return;
        _toolsStages &= ~stage;
        const auto address = bindings.address(RenderSlot::toolsDispatch);
        const auto room = common.allocateDataBuffer(pool, sizeof address);
        std::memcpy(room.cpu, &address, sizeof address);
        bindings.setAddress(RenderSlot::toolsIndirection, room.gpu, common.resourceOf(pool));
    };
    const auto& pipeline = *state.pipeline();
    bind(TLQRenderStagesVertex, vertex, pipeline.vertexProgram(), poolRecords);
    bind(TLQRenderStagesFragment, fragment, pipeline.fragment.variant.get(), poolFragmentTables);
}

void RenderContext::countBatches(std::uint32_t first, std::uint32_t last) {
    _countedBatches = {first, last};
}

}  // namespace Zarn
