/*
 * Turns the draw calls of a render pass into words in its stream. A draw checks the pipeline,
 * makes room, makes its index and number buffers resident and binds the first vertex and base
 * instance where the vertex program reads them. Then the state is sent and the draw's own words
 * follow, since the state has to stand before them in the stream. Mesh draws go another way: the
 * geometry context runs their functions, and the render stream calls what that leaves behind. The
 * pass remembers the last resources and parameters, so that draws in a row can skip what they
 * share.
 */
#include "driver/render/draws.h"

#include <cstring>

#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/render/geometry_context.h"
#include "driver/render/render_context.h"
#include "platform/gantrel/command_buffer.h"

namespace Zarn {

Draws::Draws(RenderContext& pass) : _pass(pass), _common(pass.common), _state(pass.state) {}

void Draws::useResource(GantrelTellanResource* resource, std::uint32_t usage,
                        const GantrelTellanResource*& last) {
    // The exchange notes the resource even when it differs, so a run of draws from one buffer
    // makes it resident once, while A, B, A does the work three times. Null returns before the
    // exchange and leaves the memory of the last one as it was.
    if (!resource || std::exchange(last, resource) == resource) return;
    _common.useResourceCommon(*resource, usage, usage);
}

void Draws::useNumbers(const DrawInMemory& numbers) {
    useResource(numbers.resource, resourceUsageDrawNumbers, _pass.open.lastNumbers);
}

// ---- What all of them have

/// The next pipeline may have tables of functions that are only its own.
void Draws::beginSampled() {
    if (!_pass.sampled) return;
    _pass.sampled->beginDraw();
    _pass.open.knowsDeviceTables = false;
}

void Draws::endSampled() {
    if (_pass.sampled) _pass.sampled->endDraw();
}

namespace {

/// Why it cannot draw such primitives; none when it can.
const char* obstacle(const RenderPipeline* pipeline, std::uint64_t type) {
    // The null check has to come first, as the other tests read the pipeline. Tile and mesh
    // pipelines are told apart before the missing vertex function, so that the message names the
    // real reason.
    if (!pipeline) return "There is no pipeline";
    if (pipeline->tile.variant) return "The pipeline runs on tiles";
    if (pipeline->runsVerticesAsMeshes) return "The vertex function only runs as a mesh function";
    if (!pipeline->vertex.variant) return "The pipeline has no vertex function";
    return type > TLQPrimitiveTypeTriangleStrip ? "There are no such primitives" : nullptr;
}

}  // namespace

void Draws::beginCommand() {
    if (!_pass.sampled) _common.beginUserCommand();
}

void Draws::endCommand() {
    if (!_pass.sampled) _common.endUserCommand();
}

// Returns false once the command buffer has failed. Callers then return at once; beginSampled()
// has not run yet, so no endSampled() is owed. After true, count() has to close what was opened
// here, which finish() does.
bool Draws::begin(std::uint64_t type) {
    beginCommand();
    if (const auto* const reason = obstacle(_state.pipeline(), type)) {
        _common.commandBuffer.owner->fail("draw", reason);
        return false;
    }
    beginSampled();
    enter(type);
    return true;
}

void Draws::enter(std::uint64_t type) {
    const auto& pipeline = *_state.pipeline();
    // Room comes before everything else that a draw sets up, because making it may split the pass.
    // Pipelines with a mesh function count the driver's own resources twice.
    makeRoom(pipeline.mostResources +
             (pipeline.mesh.variant ? 2 : 1) * RenderContext::otherResources);
    _state.choosePrimitives(type);  // where the pass was split, somebody may have drawn others
}

// Reads the pipeline and its vertex variant without a check, so it may be asked only after begin()
// has accepted the draw.
bool Draws::readsParameters() const {
    const auto& program = *_state.pipeline()->vertex.variant;
    return program.usesBuffer(RenderSlot::firstVertex) ||
           program.usesBuffer(RenderSlot::baseInstance) ||
           program.usesBuffer(RenderSlot::baseInstanceValue);
}

void Draws::bindParameters(std::uint32_t first, std::uint32_t baseInstance) {
    if (!readsParameters()) return;
    const std::array record{first, baseInstance};
    // A draw with the same pair as the last one keeps the record that is already bound. Without
    // this, each draw of a long run would take new memory and change the bindings.
    if (_pass.open.drawParameters == record) return;
    _pass.open.drawParameters = record;
    const auto room = _common.buffers.allocate(poolRecords, sizeof record, alignof(std::uint32_t));
    std::memcpy(room.cpu, record.data(), sizeof record);
    auto* const resource = _common.resourceOf(poolRecords);
    // Two slots point into one record: for first = 6 and baseInstance = 2 the word at room.gpu is
    // 6 and the word 4 bytes behind it is 2. The third slot takes the number itself in place of an
    // address, and so has no resource.
    _pass.vertex.setAddress(RenderSlot::firstVertex, room.gpu, resource);
    _pass.vertex.setAddress(RenderSlot::baseInstance, room.gpu + sizeof first, resource);
    _pass.vertex.setAddress(RenderSlot::baseInstanceValue, baseInstance, nullptr);
}

/// The last two of the numbers: where vertices begin, and where instances do.
void Draws::bindParameters(const DrawInMemory& numbers, bool indexed) {
    if (!readsParameters()) return;
    // The slots are about to point to other memory. If the old pair stayed, a later direct draw
    // with the same numbers would skip its binding and read these instead.
    _pass.open.drawParameters.reset();
    // Indexed draws have one more number in front of these two. For numbers at 0x1000 the pair
    // lies at 0x100C and 0x1010 when indexed, and at 0x1008 and 0x100C when not.
    const auto first = numbers.address + (indexed ? 12 : 8);
    _pass.vertex.setAddress(RenderSlot::firstVertex, first, numbers.resource);
    _pass.vertex.setAddress(RenderSlot::baseInstance, first + 4, numbers.resource);
    // Programs get copies of the numbers, and the GPU may have written others since the last draw.
    _pass.vertex.changes.buffers |=
        SlotMask::of({RenderSlot::firstVertex, RenderSlot::baseInstance});
}

// Changes in the argument tables are noticed and the driver's own buffers are bound first;
// residency follows, and emit() comes last, when the bindings for this draw are complete.
void Draws::sendState() {
    _vertexTable.noticeChanges(_pass.vertex);
    _fragmentTable.noticeChanges(_pass.fragment);
    bindDeviceTables();
    // A pipeline may have no fragment function; then there is nobody to read depth ranges or
    // metadata.
    if (const auto* const program = _state.pipeline()->fragment.variant.get()) {
        if (program->usesBuffer(RenderSlot::depthRanges)) bindDepthRanges();
        bindStatelessMetadata(program->openRtPartitionOffsets, program->statelessPSO);
    }
    if (_toolsStages != 0) bindToolsBuffers();
    makeProgramsResident();
    useBindings();
    _state.emit();
}

// Closes what begin() opened, in the reverse order: first the command, then the sampling.
void Draws::count() {
    _pass.noticeDraw();
    ++_common.batches;
    endCommand();
    endSampled();
}

template <class Draw>
void Draws::finish(const Draw& draw) {
    sendState();
    _common.buffers.writeStream(poolRenderStream, draw);
    count();
}

void Draws::drawPrimitives(std::uint64_t type, std::uint32_t firstVertex, std::uint32_t vertexCount,
                           std::uint32_t instanceCount, std::uint32_t baseInstance) {
    if (!begin(type)) return;
    _state.setIndexed(false);
    bindParameters(firstVertex, baseInstance);
    finish(PrimitiveDraw{DrawWord::direct(type), vertexCount, instanceCount, firstVertex});
}

void Draws::drawPrimitives(std::uint64_t type, const DrawInMemory& numbers) {
    if (!begin(type)) return;
    _state.setIndexed(false);
    useNumbers(numbers);
    bindParameters(numbers, false);
    _common.device.runtimeDevice.telemetry().use(TelemetryFeature::IndirectDraw);
    // The address is split between the two words. Its low part is rounded down to a multiple of 4,
    // so that 0x16 becomes 0x14.
    finish(PrimitiveDrawFromMemory{DrawWord::fromMemory(type),
                                   AddressHigh{}.set<AddressHighBits>(numbers.address),
                                   std::uint32_t(numbers.address) / 4 * 4});
}

// The high bits of the index address travel in the draw word itself; the callers put the low 32
// bits in a word of their own.
DrawWord Draws::indexedWord(DrawWord word, std::uint64_t type, const IndexBuffer& indices) const {
    return word.set<DrawWord::Restart>(_state.restartsPrimitives(type))
        .set<AddressHighBits>(indices.memory.address);
}

void Draws::drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                                  std::uint32_t indexCount, std::uint32_t instanceCount,
                                  std::int32_t baseVertex, std::uint32_t baseInstance) {
    if (!begin(type)) return;
    _state.setIndexed(true);
    useResource(indices.resource, vertexStage.readUsage, _pass.open.lastIndices);
    // The cast keeps the bits of a negative base vertex: -1 becomes 0xFFFFFFFF, which adds up to
    // the same vertex in 32-bit arithmetic.
    bindParameters(std::uint32_t(baseVertex), baseInstance);
    // Both parts are written as one piece, so the restart index that fits the type of the indices
    // stands right before the draw that needs it.
    struct {
        RestartIndexUpdate restart;
        IndexedDraw draw;
    } const words{{.index = _state.restartIndex(indices.type)},
                  {indexedWord(DrawWord::directIndexed(type, indices.type), type, indices),
                   std::uint32_t(indices.memory.address), indexCount, instanceCount, baseVertex,
                   indices.memory.lastWord()}};
    finish(words);
}

void Draws::drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                                  const DrawInMemory& numbers) {
    if (!begin(type)) return;
    _state.setIndexed(true);
    useResource(indices.resource, vertexStage.readUsage, _pass.open.lastIndices);
    useNumbers(numbers);
    bindParameters(numbers, true);
    _common.device.runtimeDevice.telemetry().use(TelemetryFeature::IndirectDraw);
    struct {
        RestartIndexUpdate restart;
        IndexedDrawFromMemory draw;
    } const words{
        {.index = _state.restartIndex(indices.type)},
        {indexedWord(DrawWord::indexedFromMemory(type, indices.type), type, indices),
         std::uint32_t(indices.memory.address), AddressHigh{}.set<AddressHighBits>(numbers.address),
         std::uint32_t(numbers.address) / 4 * 4, indices.memory.lastWord()}};
    finish(words);
}

// ---- Meshes

void Draws::drawMeshes(const MeshDraw& draw, const DrawInMemory* numbers) {
    // Ends the sampling on each way out, also on the early return for an empty draw. This method
    // does not go through begin() and count(), which pair the two calls elsewhere.
    const Sampled sampled(*this);
    const auto isEmpty = [](const ComputeSize& size) { return size.count() == 0; };
    _pass.noticeDraw();
    // The grid matters only without numbers, which take its place and which the CPU does not look
    // at. Threads of object functions matter only when the pipeline has one.
    if ((!numbers && isEmpty(draw.grid)) || isEmpty(draw.meshThreads) ||
        (_state.pipeline()->objectKernel && isEmpty(draw.objectThreads))) {
        return;
    }
    // The topology of the mesh function is the index, so it has to be below 4; its last two values
    // both make triangles.
    constexpr std::uint64_t primitives[] = {TLQPrimitiveTypePoint, TLQPrimitiveTypeLine,
                                            TLQPrimitiveTypeTriangle, TLQPrimitiveTypeTriangle};
    auto& functions = _pass.geometry();
    // The flag is cleared as it is read, so one wait splits the pass once. The split comes before
    // enter(), which sets up the primitives for whatever follows.
    if (std::exchange(_pass.open.functionsWaitForVertices, false)) _pass.splitAtBarrier();
    enter(primitives[_state.pipeline()->mesh.variant->topology]);
    const auto& pipeline = *_state.pipeline();  // tools put others in its place
    _common.device.runtimeDevice.telemetry().use(
        pipeline.objectKernel ? TelemetryFeature::ObjectDispatch : TelemetryFeature::MeshDispatch);
    _state.setIndexed(false);
    for (auto* const stage : {&functions.object, &functions.mesh}) {
        stage->bindings.driver.viewCount = _pass.vertex.driver.viewCount;
    }
    const auto call = functions.run(pipeline, draw, numbers);
    if (functions.object.lacksRoom() || functions.mesh.lacksRoom()) {
        _common.record.drop("There is no room for a mesh draw");
    }

    // run() returns the address of a member of the record, while programs want its start. If the
    // member lay 32 bytes in and the call were 0x2020, they would get 0x2000.
    _pass.vertex.driver.meshDraw = call - offsetof(MeshDrawRecord, call);
    _pass.vertex.changes.flags.add(VertexValue::meshDraw);
    // Compared before the new address is stored below; the other way round, a change would go
    // unnoticed.
    if (_pass.vertex.driver.meshState != functions.stateAddress())
        _pass.vertex.changes.flags.add(VertexValue::meshState);
    _pass.vertex.driver.meshState = functions.stateAddress();

    sendState();
    // A call and not a plain jump: the GPU comes back to the render stream behind these words.
    auto link = RenderJump::to(call);
    link.link.set<RenderLink::Call>();
    _common.buffers.writeStream(poolRenderStream, link);
    _pass.noticeDraw();
}

}  // namespace Zarn
