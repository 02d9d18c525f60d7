/// What draws use: programs, tables and everything bound become resident, and programs learn where
/// they find it.
#include <algorithm>
#include <cstring>

#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/hardware/pass_constants.h"
#include "driver/programs/argument_table_next.h"
#include "driver/render/draws.h"
#include "driver/render/geometry_context.h"
#include "driver/render/render_context.h"

namespace Zarn {

// ---- Argument tables

ArgumentSources Draws::StageTable::sources() { return complete.of(table->arguments().sources); }

// Changes are added to those the bindings already hold. The table must be asked while `generation`
// is still the old one, so it is updated afterwards. A second call without new changes does
// nothing.
void Draws::StageTable::noticeChanges(StageBindings& bindings) {
    if (!table || table->generation() == generation) return;
    bindings.changes |= table->changesSince(generation);
    generation = table->generation();
    table->consumed();
}

const SlotMask& Draws::StageTable::compressedTextures(const StageBindings& bindings) const {
    return table ? *table->arguments().compressedTextures : bindings.compressedTextures();
}

void Draws::setArgumentTable(ZarnFenworFamilyArgumentTable_tlqnext* table, std::uint64_t stages) {
    const auto bind = [&](StageTable& stage) {
        // Binding the same table again keeps its generation, so no work is repeated. A different
        // one starts from the highest value, which makes the next noticeChanges see a difference.
        if (std::exchange(stage.table, table) != table) stage.generation = ~0ull;
    };
    if (stages & TLQRenderStagesVertex) bind(_vertexTable);
    if (stages & TLQRenderStagesFragment) bind(_fragmentTable);
    if (stages & TLQRenderStagesTile) _tileTable.table = table;
    // Object and mesh stages take the arguments now instead of a pointer to the table; without a
    // table they get empty ones.
    const auto arguments = table ? table->arguments() : BoundArguments();
    if (stages & TLQRenderStagesObject) _pass.geometry().object.setArgumentTable(arguments);
    if (stages & TLQRenderStagesMesh) _pass.geometry().mesh.setArgumentTable(arguments);
}

const StageTables& Draws::vertexTables() { return _vertexTable.tables(_pass.vertex); }
const StageTables& Draws::fragmentTables() { return _fragmentTable.tables(_pass.fragment); }

// ---- Residency

void Draws::makeRoom(std::uint64_t resources) {
    // Counts what makeProgramsResident will add for the tables of the pipeline: with 10 resources
    // and 4 copies, room for 14 is asked.
    const auto* const pipeline = _state.pipeline();
    if (pipeline && pipeline->tableCopies) resources += pipeline->tableCopies->count();
    _pass.makeRoom(resources);
}

void Draws::makeProgramsResident() {
    const auto* const pipeline = _state.pipeline();
    auto& record = _pass.open;
    if (std::exchange(record.residentPipeline, pipeline) == pipeline) return;
    constexpr std::uintptr_t bytes = sizeof(RenderPipeline);  // so that neighbours get along
    // Two pipelines may share an entry and displace each other, which only costs another
    // usePrograms. Dividing by the size keeps objects that lie side by side apart: were they 512
    // bytes large, addresses 0x10000 and 0x10200 would give 128 and 129, thus neighbouring
    // entries.
    auto& known = record.knownPipelines[reinterpret_cast<std::uintptr_t>(pipeline) / bytes %
                                        record.knownPipelines.size()];
    if (std::exchange(known, pipeline) != pipeline) _pass.usePrograms(*pipeline);
    // Runs for a known pipeline as well, because the slots may still hold the tables of the
    // pipeline before it. It must come after bindDeviceTables, whose addresses it replaces.
    if (const auto& tables = pipeline->tableCopies) {
        const auto address = tables->use(_common);
        for (const auto slot :
             {RenderSlot::intersectionFunctionTables, RenderSlot::visibleFunctionTables}) {
            _pass.vertex.setAddress(slot, address, nullptr);
            _pass.fragment.setAddress(slot, address, nullptr);
            _pass.tile.setAddress(slot, address, nullptr);
        }
    }
}

void Draws::bindProgramTables(const RenderPipeline& pipeline) {
    const auto bind = [](StageBindings& bindings, const auto& stage) {
        if (!stage.variant) return;
        const auto& linked = stage.linked.state;
        const std::pair<std::uint32_t, const HeapBuffer*> tables[] = {
            {RenderSlot::linkTable, linked.got.get()},
            {RenderSlot::constructorTable, linked.globalConstructors.get()}};
        // A table that the linked code lacks leaves its slot as it was.
        for (const auto& [slot, table] : tables) {
            if (table) bindings.setAddress(slot, table->gpuAddress(), table->resource());
        }
    };
    bind(_pass.vertex, pipeline.vertex);
    bind(_pass.fragment, pipeline.fragment);
    bind(_pass.tile, pipeline.tile);
}

/// Programs that clamp depth themselves look up the range of their viewport.
void Draws::bindDepthRanges() {
    struct Table {
        std::uint32_t count;
        std::array<std::array<float, 2>, ClipRectContextGen3::mostSlots> ranges;
    };
    if (!_state.takeDepthRangeChange()) return;
    Table table;
    // With all bits set, each float is a NaN. The ranges stay so if depth is not clamped, as the
    // loop then ends before its first step. The count must be written after this.
    std::memset(&table, 0xFF, sizeof table);
    table.count = _state.clips().slotCount();
    for (std::uint32_t slot = 0; slot < table.ranges.size() && _state.clampsDepth(); ++slot) {
        const auto range = _state.clips().depthRange(slot);
        // A viewport may run backwards: near 1 and far 0 become 0 and 1, so that the lower bound
        // comes first.
        table.ranges[slot] = {std::min(range.near, range.far), std::max(range.near, range.far)};
    }
    const auto room = _common.buffers.allocate(poolFragmentTables, sizeof table, 4);
    std::memcpy(room.cpu, &table, sizeof table);
    _pass.fragment.setAddress(RenderSlot::depthRanges, room.gpu,
                              _common.resourceOf(poolFragmentTables));
}

void Draws::bindStatelessMetadata(bool offsets, bool constants) {
    if (!offsets && !constants) return;
    const auto metadata = _state.statelessMetadata(offsets, constants);
    // The open record remembers what it was last given, so equal metadata costs no new buffer.
    if (_pass.open.statelessMetadata == metadata) return;
    _pass.open.statelessMetadata = metadata;
    const auto room = _common.allocateDataBuffer(poolFragmentTables, sizeof metadata);
    std::memcpy(room.cpu, &metadata, sizeof metadata);
    _pass.fragment.setAddress(RenderSlot::statelessMetadata, room.gpu,
                              _common.resourceOf(poolFragmentTables));
}

void Draws::useBindings() {
    const auto& pipeline = *_state.pipeline();
    // Answers whether the stage may write to a compressed texture. For its own arguments, slots
    // are compared: writes to 1 and 3 with compression in 3 and 5 meet in 3. For linked code with
    // texture stores, writesCompressed decides instead. A stage without a program uses nothing.
    const auto use = [&](StageTable& table, StageBindings& bindings,
                         const UserProgramVariant* program, const LinkedCode& linked,
                         const auto& visit) {
        if (!program) return false;
        const auto& arguments = program->arguments;
        bindings.use(_common, arguments, !table.table, visit);
        return (table.compressedTextures(bindings) & arguments.texturesWritten).any() ||
               (linked.state.hasTextureStores && _common.writesCompressed);
    };
    const bool ofVertices =
        use(_vertexTable, _pass.vertex, pipeline.vertexProgram(), pipeline.vertex.linked,
            [](const GantrelTellanResource&, std::uint32_t) {});
    const bool ofFragments =
        use(_fragmentTable, _pass.fragment, pipeline.fragment.variant.get(),
            pipeline.fragment.linked, [this](const GantrelTellanResource& resource, std::uint32_t) {
                _pass.noticeRead(resource);
            });
    // Needs the answers of both stages. The copy of sampled depth comes last, when noticeRead has
    // been told what the fragment stage reads.
    markStores(ofVertices, ofFragments, *_pass.open.body);
    _pass.copySampledDepth();
}

void Draws::bindDeviceTables() {
    // Done once for an open record, unless useBindingsForCommands clears the flag. The constants
    // below are therefore those of the first call.
    if (std::exchange(_pass.open.knowsDeviceTables, true)) return;
    const auto tables = _common.device.pools->tables();
    PassConstants constants{.indirectCommandBuffers = tables.indirectCommandBuffers,
                            .pipelines = tables.pipelines,
                            .samplePositions = _pass.fragment.driver.samplePositions,
                            .privateData = _common.usePrivateData()};
    const auto room = _common.buffers.allocate(poolRecords, sizeof constants, 16);
    std::memcpy(room.cpu, &constants, sizeof constants);
    // Both kinds of function tables share one address. A pipeline with copies of its own replaces
    // it in makeProgramsResident.
    const std::pair<std::uint32_t, std::uint64_t> bound[] = {
        {RenderSlot::imageStates, tables.imageStates},
        {RenderSlot::pixelBackEndStates, tables.pixelBackEndStates},
        {RenderSlot::imageExtras, tables.imageExtras},
        {RenderSlot::samplerStates, tables.samplerStates},
        {RenderSlot::accelerationStructures, tables.accelerationStructures},
        {RenderSlot::intersectionFunctionTables, tables.functionTables},
        {RenderSlot::visibleFunctionTables, tables.functionTables},
        {RenderSlot::tensorStates, tables.tensorStates},
        {RenderSlot::passConstants, room.gpu},
    };
    for (const auto& [slot, address] : bound) {
        _pass.vertex.setAddress(slot, address, nullptr);
        _pass.fragment.setAddress(slot, address, nullptr);
        _pass.tile.setAddress(slot, address, nullptr);
    }
}

// ---- Commands of indirect command buffers

namespace {

/// Commands may read whatever is bound. Those that choose their programs themselves may also write
/// to the buffers of the application.
constexpr ArgumentUses usesOfCommands(bool choosePrograms) {
    ArgumentUses uses;
    for (std::uint32_t slot = 0; slot < StageBindings::bufferSlots; ++slot) {
        uses.used.buffers.add(slot);
        // Slots from firstDriverSlot on are marked as read, but not as written.
        if (choosePrograms && slot < firstDriverSlot) uses.buffersWritten.add(slot);
    }
    return uses;
}
constexpr ArgumentUses usesOfKnownPrograms = usesOfCommands(false),
                       usesOfAnyPrograms = usesOfCommands(true);

}  // namespace

void Draws::useBindingsForCommands(bool inheritsBuffers, bool inheritsPipeline) {
    if (_pass.sampled) {  // the draw before may have had tables of functions of its own
        // Clearing both lets bindDeviceTables bind its tables again and makeProgramsResident put
        // the copies of the pipeline over them, even if the pipeline is the same.
        _pass.open.knowsDeviceTables = false;
        _pass.open.residentPipeline = nullptr;
    }
    bindDeviceTables();
    bindDepthRanges();
    bindStatelessMetadata(true, true);
    if (!inheritsPipeline) _state.mapViews();
    // With an inherited pipeline the programs are known, and useBindings below adds what they
    // write. Otherwise the buffer slots of the application all count as written.
    const auto& uses = inheritsPipeline ? usesOfKnownPrograms : usesOfAnyPrograms;
    // The buffers of the pass matter only if commands inherit them and no argument table takes
    // their place.
    _pass.vertex.use(_common, uses, inheritsBuffers && !_vertexTable.table);
    _pass.fragment.use(_common, uses, inheritsBuffers && !_fragmentTable.table);
    // What follows reads the current pipeline, which commands that choose their own do not use.
    if (!inheritsPipeline) return;
    makeProgramsResident();
    useBindings();
}

// ---- Tools

void Draws::setToolsBuffer(std::uint32_t index, std::uint64_t address, std::uint64_t stages) {
    const auto slot = RenderSlot::toolsDispatch + index;
    if (stages & TLQRenderStagesVertex) _pass.vertex.setAddress(slot, address, nullptr);
    if (stages & TLQRenderStagesFragment) _pass.fragment.setAddress(slot, address, nullptr);
    if (stages & TLQRenderStagesTile) {
        _pass.tile.setAddress(slot, address, nullptr);
        // Tile programs also get the first address directly. bindToolsBuffers does not serve them,
        // so their stage is not marked below.
        if (index == 0) _pass.tile.driver.parameters.tools = address;
    }
    _toolsStages |= stages & (TLQRenderStagesVertex | TLQRenderStagesFragment);
}

/// Some programs find the address of the first one in memory.
void Draws::bindToolsBuffers() {
    const auto bind = [&](std::uint64_t stage, StageBindings& bindings, const auto* program,
                          eZarnDataBufferPools pool) {
        if (!(_toolsStages & stage) || !program) return;
        if (!program->usesBuffer(RenderSlot::toolsIndirection)) return;
        // Cleared only once a program that wants the address is found. If both stages are marked
        // and only the vertex program uses the slot, the fragment stage stays marked for a later
        // draw.
        _toolsStages &= ~stage;
        // The slot gets the address of a place in memory that holds the address of the buffer.
        // That place must be written anew when the buffer changes, which is why setToolsBuffer
        // marks the stage again.
        const auto address = bindings.address(RenderSlot::toolsDispatch);
        const auto room = _common.allocateDataBuffer(pool, sizeof address);
        std::memcpy(room.cpu, &address, sizeof address);
        bindings.setAddress(RenderSlot::toolsIndirection, room.gpu, _common.resourceOf(pool));
    };
    const auto& pipeline = *_state.pipeline();
    bind(TLQRenderStagesVertex, _pass.vertex, pipeline.vertexProgram(), poolRecords);
    bind(TLQRenderStagesFragment, _pass.fragment, pipeline.fragment.variant.get(),
         poolFragmentTables);
}

}  // namespace Zarn
