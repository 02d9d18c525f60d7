/*
 * Builds the compute work that runs object and mesh functions ahead of a render pass and leaves
 * records from which the pass draws. beginRecord allocates a table and a state and opens three
 * streams; each run adds a draw record and dispatches its functions; endRecord closes the streams
 * and enters them as one command. The table holds the address of the first draw record and, from
 * endRecord on, their count. The object stream has jumps whose targets are filled in late, so CPU
 * pointers to them are kept while the record is open. A record without draws is dropped.
 */
#include "driver/render/geometry_context.h"

#include <iterator>
#include <utility>

#include "driver/common/bits.h"
#include "driver/common/unaligned.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/render/render_context.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/resource.h"

namespace Zarn {
namespace {

// The context keeps a pointer to the body and fills it in, so the body must outlive the context
// and stay where it is.
ComputeContext::Configuration stageOf(eZarnDataBufferPools stream, ZarnComputeCommandRec& body,
                                      std::uint64_t encoderIdentifier) {
    return {.encoderIdentifier = encoderIdentifier,
            .concurrent = true,
            .guestBody = &body,
            .stream = stream,
            .stage = WorkStage::mesh};
}

/// Does nothing, where a link may be.
constexpr Synchronise emptyPlace[2]{synchronise::nothing, synchronise::nothing};
// A place is filled with either of the two, so both must have the same size.
static_assert(sizeof emptyPlace == sizeof(ComputeJump));

}  // namespace

// _bodies is the first member, so it is initialised before the contexts that point into it.
// Declared behind them, its zeroes would be written over what they had put there.
GeometryContext::GeometryContext(ContextCommon& common, std::uint64_t encoderIdentifier, bool skips)
    : object(common, stageOf(poolObjectStream, _bodies[1], encoderIdentifier)),
      mesh(common, stageOf(poolMeshStream, _bodies[2], encoderIdentifier)),
      _common(common),
      _groupSize(meshDrawsOfGroup(common.device.coreConfiguration.tilingSaveBlocks)),
      _streamReserve(streamReserve(common.device.coreConfiguration.tilingSaveBlocks)),
      _skips(skips),
      _setUp(common, stageOf(poolSetupStream, _bodies[0], encoderIdentifier)) {}

// ---- Records

void GeometryContext::beginRecord() {
    auto& buffers = _common.buffers;
    _drawCount = 0;
    _nextGroup = _lastObject = nullptr;
    _state = buffers.allocate(poolGeometryState, sizeof(MeshPassState), 64);
    _table = buffers.allocate(poolRecords, sizeof(MeshDrawTable), alignof(MeshDrawTable));
    // Reserving only looks at where the next record will go; addRecord allocates it later. The
    // table can thus name the first draw before there is one, provided that nothing else takes
    // from this pool in between.
    const auto first = buffers.reserve(poolMeshDraws, sizeof(MeshDrawRecord)).gpu;
    // The count stays zero until endRecord knows it.
    store(_table.cpu, MeshDrawTable{first, 0, _groupSize});
    for (auto* const stage : {&object, &mesh}) stage->bindings.driver.meshState = _state.gpu;

    object.beginComputePass();
    beginObjectWork();
    mesh.beginComputePass();
    _setUp.beginComputePass();
    // Launched before any draw is known. That works because the program runs after submission,
    // when endRecord has written the count.
    launch(_setUp, _common.device.driverPipelines->meshSetUp());
}

/// The program behind the object functions stands in front of them, where there is always room for
/// it. Until somebody links to it, the stream goes around it.
void GeometryContext::beginObjectWork() {
    // The stream is laid out as start, barrier, driver program, end, object functions. With object
    // functions, control goes from start to the functions, from the last of them back to the
    // barrier, and from end past everything.
    auto& buffers = _common.buffers;
    const auto position = [&] { return buffers.reserveStream(object.stream, 0).gpu; };
    _start = reservePlace();
    _behindObjects = position();
    object.memoryBarrier();
    launch(object, _common.device.driverPipelines->postObject());
    _end = reservePlace();
    // The target lies behind the end place, so it can be read only after that place has been
    // reserved.
    store(_start, ComputeJump::to(position()));
    object.threadgroupBatches.beginNext();  // sizes are looked at before the functions run
}

// Must run before the object stream is ended, since its current position becomes the target of the
// last jump. If no draw had object functions, both jumps are emptied and the stream runs straight
// through, the driver's program included.
void GeometryContext::endObjectWork() {
    if (_lastObject) {
        store(_lastObject, ComputeJump::to(_behindObjects));
        store(_end, ComputeJump::to(_common.buffers.reserveStream(object.stream, 0).gpu));
    } else {
        store(_start, emptyPlace);
        store(_end, emptyPlace);
    }
}

// The CPU address is taken before writing, because the write moves the stream on. Until it is
// overwritten, the place has no effect.
GeometryContext::Place GeometryContext::reservePlace() {
    const auto place = _common.buffers.reserveStream(object.stream, sizeof emptyPlace).cpu;
    _common.buffers.writeStream(object.stream, emptyPlace);
    return place;
}

/// One threadgroup, which looks at all draws.
void GeometryContext::launch(ComputeContext& stage, const ComputePipeline& program) {
    // Programs are given these addresses indirectly: the address is stored in a small buffer, and
    // the slot receives the address of that buffer.
    const auto tell = [&](const DataBufferSpan& place) {
        const auto room = stage.allocateDataBuffer(sizeof place.gpu);
        store(room.cpu, place.gpu);
        return room.gpu;
    };
    using Slots = MeshProgramSlots;
    stage.launch({.kernel = program,
                  .size = LaunchSize::ofThreadgroups({1, 1, 1}, {32, 1, 1}),
                  .driverBuffers = {{Slots::table, tell(_table)}, {Slots::state, tell(_state)}},
                  .stage = WorkStage::mesh});
}

void GeometryContext::endRecord(bool waitsForQueue, bool isSplit) {
    if (_drawCount != 0) {
        endObjectWork();
        store(_table.cpu + offsetof(MeshDrawTable, count), _drawCount);
    }
    if (waitsForQueue) _setUp.synchronise(synchronise::barrierAllStages);
    // All three were opened by beginRecord, so they are closed even when there were no draws.
    for (auto* const stage : {&_setUp, &object, &mesh}) stage->endComputePass({}, !isSplit);
    if (_drawCount == 0) return;
    _common.record.dropIfLost();  // and keep its fences for the next one
    enterCommands();
}

void GeometryContext::enterCommands() {
    const auto* const state = _common.resourceOf(poolGeometryState);
    // Either the pass as a whole or just this record can be skipped, and the compute commands
    // follow both.
    const bool skips = _skips || _common.record.header().skip;
    GeometryEmulationRec record{};
    record.stateResource = state->resourceID();
    // The state is named by its resource and a distance from its start. A state at 0x10240 in a
    // resource at 0x10000 gives 0x240.
    record.stateOffset = _state.gpu - state->gpuAddress();
    for (std::size_t i = 0; i < _bodies.size(); ++i) {
        ZarnStreamHardwareCommandRec header{};
        header.type = CommandType::compute;
        header.bodySize = sizeof _bodies[i];
        header.skip = skips;
        BarrierTracker(_common.barriers).encode(header);
        if (i == 0 && !skips) {  // what the vertices wait for, the functions wait for already
            RecordFences fences;
            // The swap moves the waits to the set-up command and leaves none behind. Skipped
            // commands leave them in place, since a command that does not run would lose them.
            std::swap(fences.waits[0], _common.fences.waits[0]);
            encodeFences(_common.storage, fences, header);
        }
        store(record.commands[i], header);
        store(record.commands[i] + sizeof header, _bodies[i]);
    }
    store(_common.record.append(CommandType::renderWithGeometryEmulation, sizeof record), record);
}

// ---- Draws

namespace {

MeshDrawRecord recordOf(const RenderPipeline& pipeline) {
    const auto& mesh = *pipeline.mesh.variant;
    constexpr std::uint32_t triangles = 3;
    // Topologies 0 and 1 have one and two corners, hence the addition; triangles are number 3 and
    // would come out as four.
    const auto corners = mesh.topology == triangles ? 3 : mesh.topology + 1;
    const auto views = pipeline.maxVertexAmplificationCount;
    MeshDrawRecord record{};
    record.hasObjectStage = pipeline.objectKernel != nullptr;
    record.constants038[0] = 4;
    record.constants038[1] = 12;
    record.constant03A = 16;
    record.payloadBytes = std::uint16_t(pipeline.meshLimits.payloadBytes);
    // The room is rounded up to a multiple of four: 85 triangles need 255 indices and get 256. The
    // counts here are stored in 16 bits, so the pipeline's limits must fit.
    record.indices = std::uint16_t(alignUp(corners * mesh.maximumPrimitives, 4));
    record.vertexWords = std::uint16_t(mesh.vertexOutputs.all(views));
    // This is the total for all primitives of a threadgroup, whereas vertexWords above is for one
    // vertex.
    record.primitiveWords =
        std::uint16_t(mesh.maximumPrimitives * mesh.primitiveOutputs.all(views));
    // The render stream calls into the record at this point, and callEnd leads it back. run
    // answers the address of this call.
    record.call.link.set<RenderLink::Call>();
    record.callEnd.set<RenderBarrier::Return>();
    return record;
}

/// Those that cover the grid.
ComputeSize threadgroupsOf(const MeshDraw& draw, const ComputeSize& threads) {
    // Rounds up in each direction, so that 100 threads in groups of 32 make 4 threadgroups.
    if (!draw.countsThreads) return draw.grid;
    return {divideUp(draw.grid.x, threads.x), divideUp(draw.grid.y, threads.y),
            divideUp(draw.grid.z, threads.z)};
}

}  // namespace

// Records are chained in groups. When one fills its group, the place right behind it is
// remembered, and the next record's address is stored there. With groups of 4, that is behind the
// fourth record, filled in when the fifth is added.
DataBufferSpan GeometryContext::addRecord(const MeshDrawRecord& record) {
    const auto room =
        _common.buffers.allocate(poolMeshDraws, sizeof record, alignof(MeshDrawRecord));
    store(room.cpu, record);
    if (_nextGroup) store(_nextGroup, room.gpu);
    _nextGroup = ++_drawCount % _groupSize == 0 ? room.cpu + sizeof record : nullptr;
    return room;
}

void GeometryContext::dispatch(ComputeContext& stage, const MeshDraw& draw,
                               const ComputeSize& threads, const DrawInMemory* numbers) {
    // Numbers in memory win over the grid, which is then not looked at.
    if (numbers) {
        stage.dispatchThreadgroupsFromMemory(numbers->address, numbers->resource, threads);
    } else if (draw.countsThreads) {
        stage.dispatchThreads(draw.grid, threads);
    } else {
        stage.dispatchThreadgroups(draw.grid, threads);
    }
}

std::uint64_t GeometryContext::run(const RenderPipeline& pipeline, const MeshDraw& draw,
                                   const DrawInMemory* numbers) {
    const auto* const objects = pipeline.objectKernel.get();
    auto record = recordOf(pipeline);
    record.streamReserve = std::uint16_t(_streamReserve | 4);
    record.fromMemory = numbers != nullptr;
    if (numbers) {
        record.threadgroupsAddress = numbers->address;
    } else {
        record.threadgroups = std::uint32_t(
            threadgroupsOf(draw, objects ? draw.objectThreads : draw.meshThreads).count());
    }
    // Has to be read before addRecord, which raises the count.
    const bool isFirst = _drawCount == 0;
    const auto place = addRecord(record).gpu;
    // Set before either stage is dispatched, so that the functions find the record of their own
    // draw and not that of the one before.
    for (auto* const stage : {&object, &mesh}) stage->bindings.driver.meshDraw = place;

    if (objects) {
        object.setPipeline(*objects);
        dispatch(object, draw, draw.objectThreads, numbers);
        // Each draw leaves a place behind its object functions, but only the last becomes a jump.
        // The earlier ones stay empty, and the stream runs on into the next draw.
        _lastObject = reservePlace();
    }
    // Once for each record, ahead of its first mesh function. The barrier makes the functions wait
    // for what the program writes.
    if (isFirst) {
        launch(mesh, _common.device.driverPipelines->preMesh());
        mesh.memoryBarrier();
    }
    mesh.setPipeline(*pipeline.meshKernel);
    if (objects) {
        // How many mesh threadgroups there are is known only once the object functions have run,
        // so the size is read from the draw's record, where recordOf left zeroes.
        mesh.dispatchThreadgroupsFromMemory(place + offsetof(MeshDrawRecord, meshThreadgroups),
                                            nullptr, draw.meshThreads);
    } else {
        dispatch(mesh, draw, draw.meshThreads, numbers);
    }
    return place + offsetof(MeshDrawRecord, call);
}

// ---- In the render pass

GeometryContext& RenderContext::geometry() {
    // Made at the first need, so a pass without meshes has no such streams. The render record is
    // already open by then, which is why beginRecord is called here.
    if (_geometry) return *_geometry;
    makeRoom(otherResources);
    _geometry = makeRecycled<GeometryContext>(common.device.blocks->geometryPipelines, common,
                                              _encoderIdentifier, _skips);
    _geometry->beginRecord();
    if (sampled) sampled->watch(*_geometry);
    return *_geometry;
}

}  // namespace Zarn
