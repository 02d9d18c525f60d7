/*
 * Encodes one draw of an indirect command buffer into its records and decodes it again for the
 * getters. A draw of vertices or patches first has `beginStream` fit the state to the primitive,
 * then fills the arguments of the stages, and last has `finishStream` place the draw words at a
 * fixed offset with idle words around them. Setting a pipeline writes the front of the same stream
 * and the same state record, so it has to keep the shape that a draw chose. With an inherited
 * pipeline the draw writes those front words itself. Mesh draws leave no draw words in the stream,
 * only sizes that the stage arguments point to.
 */
#include "driver/indirect/render_command.h"

#include <cstring>

#include "driver/common/half.h"
#include "driver/common/unaligned.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/indirect/command_values.h"

using RenderCommand = ZarnFenworFamilyIndirectRenderCommand;
using namespace Zarn;

namespace {

/// Of a stream, behind what starts the vertex program of a pipeline.
constexpr std::uint32_t tessellatorBytes = 12;

template <class Draw>
std::uint64_t addressIn(const Draw& draw) {
    // The high field keeps its bits in their place within the address, so no shift is needed:
    // 0x1200000000 and 0x3456789A make 0x123456789A.
    return draw.word.template get<AddressHighBits>() | draw.addressLow;
}

}  // namespace

// ---- Buffers

std::uint64_t* RenderCommand::buffer(Section table, std::uint32_t count,
                                     std::uint64_t index) const {
    // Null for an index out of range and for a buffer whose commands have no such table; the
    // setters report it and the getters answer 0.
    return index < count && has(table) ? &at<std::uint64_t>(table) + index : nullptr;
}

// Makes the setter and the getter for a stage whose buffers carry no stride. As the name in a
// report is a default argument of `isMadeFor`, it is that of the setter generated here.
#define BUFFER(Stage, table, count)                                                            \
    void RenderCommand::set##Stage##Buffer(GantrelTellanBuffer* source, std::uint64_t offset,  \
                                           std::uint64_t index) {                              \
        auto* const place = buffer(header().table, header().count, index);                     \
        if (isMadeFor(place)) *place = BufferPlace{source, offset}.address();                  \
    }                                                                                          \
    std::uint64_t RenderCommand::get##Stage##BufferAddressAtIndex(std::uint64_t index) const { \
        const auto* const place = buffer(header().table, header().count, index);               \
        return place ? *place : 0;                                                             \
    }
BUFFER(Fragment, fragmentBuffers, fragmentBufferCount)
BUFFER(Object, objectBuffers, objectBufferCount)
BUFFER(Mesh, meshBuffers, meshBufferCount)
#undef BUFFER

std::uint32_t* RenderCommand::attributeStride(std::uint64_t index) const {
    return index < header().vertexBufferCount && has(header().attributeStrides)
               ? &at<std::uint32_t>(header().attributeStrides) + index
               : nullptr;
}

void RenderCommand::setVertexBuffer(GantrelTellanBuffer* source, std::uint64_t offset,
                                    std::uint64_t index) {
    setVertexBuffer(source, offset, noAttributeStride, index);
}
void RenderCommand::setVertexBuffer(GantrelTellanBuffer* source, std::uint64_t offset,
                                    std::uint64_t stride, std::uint64_t index) {
    auto* const place = buffer(header().vertexBuffers, header().vertexBufferCount, index);
    // The address and the stride have separate tables with separate checks; only a missing place
    // for the address is reported.
    if (isMadeFor(place)) *place = BufferPlace{source, offset}.address();
    if (auto* const place = attributeStride(index)) *place = std::uint32_t(stride);
}
std::uint64_t RenderCommand::getVertexBufferAddressAtIndex(std::uint64_t index) const {
    const auto* const place = buffer(header().vertexBuffers, header().vertexBufferCount, index);
    return place ? *place : 0;
}
std::int64_t RenderCommand::getVertexAttributeStrideAtIndex(std::uint64_t index) const {
    const auto* const stride = attributeStride(index);
    return stride && *stride != noAttributeStride ? std::int64_t(*stride) : -1;
}

void RenderCommand::setObjectThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) {
    constexpr auto count = IndirectRenderHeader::objectThreadgroupBuffers;
    if (index >= count || !has(header().objectThreadgroupLengths)) return;
    auto* const lengths = &at<std::uint32_t>(header().objectThreadgroupLengths);
    auto* const offsets = &at<std::uint32_t>(header().objectThreadgroupOffsets);
    lengths[index + 1] = std::uint32_t(length);  // the first is where they begin
    // Offsets are running sums that start with entry 0, the beginning of this memory. With 16
    // there and lengths of 32 and 64, the first offsets are 16, 48 and 112. All are worked out
    // again, since one length moves what lies behind it.
    std::uint32_t end = 0;
    for (std::uint32_t i = 0; i < count; ++i) offsets[i] = end += lengths[i];
}

std::uint64_t RenderCommand::getObjectThreadgroupMemoryLengthAtIndex(std::uint64_t index) const {
    const bool exists = index < IndirectRenderHeader::objectThreadgroupBuffers &&
                        has(header().objectThreadgroupLengths);
    return exists ? (&at<std::uint32_t>(header().objectThreadgroupLengths))[index + 1] : 0;
}

void RenderCommand::setToolsDispatchBufferSPI(std::uint64_t address, std::uint64_t index,
                                              std::uint64_t stages) {
    // Each stage is one bit, so 3 writes to vertex and fragment and 24 to object and mesh. The
    // index counts 8-byte words of the record, and the address replaces whatever argument lies in
    // that word.
    const std::pair<std::uint64_t, Section> records[] = {{1, header().vertexArguments},
                                                         {2, header().fragmentArguments},
                                                         {8, header().objectArguments},
                                                         {16, header().meshArguments}};
    if (index >= sizeof(IndirectStageArguments) / sizeof address) return;
    for (const auto& [stage, section] : records) {
        if (stages & stage && has(section)) (&at<std::uint64_t>(section))[index] = address;
    }
}

// ---- State that depends on what is drawn

namespace {

RasterObject objectOf(std::uint64_t primitiveType) {
    switch (primitiveType) {
        case TLQPrimitiveTypeTriangle:
        case TLQPrimitiveTypeTriangleStrip:
            return RasterObject::triangles;
        case TLQPrimitiveTypeLine:
        case TLQPrimitiveTypeLineStrip:
            return RasterObject::lines;
        default:
            // The draws turn away types above triangle strips before they come here, so this is
            // for points.
            return RasterObject::points;
    }
}

void setObject(FaceControl& face, RasterObject object) {
    face.set<FaceControl::ObjectType>(std::uint64_t(object));
    if (object == RasterObject::triangles) face.set<FaceControl::FillMode>(0);
}

}  // namespace

/// Answers where the rest of the stream's launch words goes.
std::uint32_t RenderCommand::beginStream(std::uint64_t primitiveType, bool launches) {
    const auto object = objectOf(primitiveType);
    if (!header().flags.get<IndirectBufferFlags::InheritsPipeline>()) {
        // With a pipeline of its own, the front of the stream is left to `setRenderPipelineState`,
        // and only the state record is changed to suit the primitive. It is copied out and back,
        // as `at` is meant for aligned records.
        auto state = load<IndirectPipelineState>(record(header().states));
        auto& primitive = state.primitive;
        setObject(primitive.front, object);
        setObject(primitive.back, object);
        primitive.control.set<RasterControl::MidRenderCompute>(0);
        if (object != RasterObject::triangles) {
            primitive.control.set<RasterControl::TriangleMergeDisable>();
        }
        store(record(header().states), state);
        return header().launchOffset + std::uint32_t(sizeof(IndirectVertexLaunch));
    }

    // Without a pipeline of its own the command has just the faces and its fragment state-load
    // program to give, so a fresh state is built here each time.
    IndirectInheritedState state;
    state.program.set<FragmentStageProgram::Address>(address(header().fragmentStateLoads));
    setObject(state.front, object);
    setObject(state.back, object);
    store(record(header().states), state);
    // Rounded down to a multiple of 4, so 0x1006 would become 0x1004. The two addresses that
    // follow split the record at `faceKinds`: the first covers what lies before it, the second
    // starts there and covers the rest.
    const auto place = address(header().states) / 4 * 4;
    constexpr auto firstBytes = offsetof(IndirectInheritedState, faceKinds);
    auto* const stream = record(header().streams);
    store(stream, PrimitiveStateAddress::of(place, firstBytes));
    store(stream + sizeof(PrimitiveStateAddress),
          PrimitiveStateAddress::of(place + firstBytes, sizeof state - firstBytes));
    if (!launches) return header().launchOffset;
    // Points the vertex stage at the command's own state-load program. What follows in the stream
    // goes behind this setting, hence the larger offset that is answered.
    store(
        stream + header().launchOffset,
        VertexStateSetting{
            StateUpdate{}.set<StateUpdate::ProgramOnly>(),
            VertexProgram{}.set<VertexProgram::Address>(address(header().vertexStateLoads)).raw()});
    return header().launchOffset + std::uint32_t(sizeof(VertexStateSetting));
}

// ---- The pipeline

/// Lets the command's program for a stage go on in that of the pipeline.
void RenderCommand::startProgram(Section stateLoads, std::uint32_t branchOffset,
                                 const BranchInstruction& branch) {
    auto* const program = record(stateLoads);
    // The words before the branch stay. Those behind it are filled up to the full size with end
    // words, so nothing of earlier contents remains there to run.
    store(program + branchOffset, branch);
    const auto end = branchOffset + std::uint32_t(sizeof branch);
    fillMemory(program + end, IndirectStateLoad::size - end, stateLoadEnd);
}

void RenderCommand::setRenderPipelineState(_TLQRenderPipelineState* pipelineState) {
    const bool inherits = header().flags.get<IndirectBufferFlags::InheritsPipeline>();
    if (inherits || !has(header().vertexArguments)) return;
    const auto* const ours = dynamic_cast<ZarnFenworFamilyRenderPipeline*>(pipelineState);
    const auto* const indirect = ours ? ours->indirect() : nullptr;
    // Refused before the state or the stream is touched; only the identifier changes to the
    // marker.
    if (!indirect || !ours->impl().vertex.variant) {
        store(record(header().pipelines), noPipeline);
        return TLQReportFailure(0, __func__, "Indirect commands cannot draw with the pipeline");
    }
    const auto& pipeline = indirect->record<IndirectRenderPipelineRecord>();

    auto state = load<IndirectPipelineState>(record(header().states));
    // The shape of what is drawn stays.
    const auto faceOf = [](FaceControl face, const FaceControl& drawn) {
        // Only the object type outlives the change of pipeline. A draw encoded earlier chose it in
        // `beginStream`; the rest of the face comes from the pipeline.
        return face.set<FaceControl::ObjectType>(drawn.get<FaceControl::ObjectType>());
    };
    const auto front = faceOf(pipeline.primitive.front, state.primitive.front),
               back = faceOf(pipeline.primitive.back, state.primitive.back);
    state.primitive = pipeline.primitive;
    state.primitive.front = front;
    state.primitive.back = back;

    constexpr auto fragmentBytes = sizeof state.fragment;
    const auto place = address(header().states) / 4 * 4;
    auto* const stream = record(header().streams);
    if (pipeline.flags.get<IndirectRenderPipelineRecord::Flags::HasFragmentProgram>()) {
        state.fragment = pipeline.fragment;
        // The address in the pipeline's record is replaced by that of the command's own state-load
        // program, which goes on in the pipeline by the branch that `startProgram` stores.
        state.fragment.program.set<FragmentStageProgram::Address>(
            address(header().fragmentStateLoads));
        store(stream, PrimitiveStateAddress::of(place, fragmentBytes));
        startProgram(header().fragmentStateLoads, header().fragmentBranchOffset,
                     pipeline.fragmentBranch);
        store(record(header().fragmentPipelines),
              IndirectPipelineWords{{pipeline.links.fragment, pipeline.constructors.fragment}});
    } else {
        // Idle words take the place of the address, so the fragment part of the state record,
        // which stays as it was, is not pointed to.
        fillMemory(stream, sizeof(PrimitiveStateAddress), RenderBarrier{});
    }
    store(record(header().states), state);
    // Stored in both cases, behind the first address or the words that stand in for it. The
    // primitive state begins right after the fragment state.
    store(stream + sizeof(PrimitiveStateAddress),
          PrimitiveStateAddress::of(place + fragmentBytes, sizeof state.primitive));

    auto launch = pipeline.launch;
    launch.program.set<VertexStageProgram::Address>(address(header().vertexStateLoads));
    store(stream + header().launchOffset, launch);
    startProgram(header().vertexStateLoads, header().vertexBranchOffset, pipeline.vertexBranch);
    store(record(header().vertexPipelines),
          IndirectPipelineWords{{pipeline.links.vertex, pipeline.constructors.vertex}});
    store(record(header().pipelines), ours->uniqueIdentifier());
}

// ---- Draws

void RenderCommand::setDrawBase(std::int64_t vertex, std::uint64_t instance) {
    // The programs get the base in three ways: the address of the record, the address of the
    // instance within it, and the instance as a value, which the getters read back.
    const auto base = address(header().drawBases);
    at<IndirectDrawBase>(header().drawBases) = {vertex, instance};
    auto& arguments = at<IndirectStageArguments>(header().vertexArguments);
    arguments.drawBase = base;
    arguments.baseInstanceInDrawBase = base + offsetof(IndirectDrawBase, instance);
    arguments.baseInstance = instance;
}

/// The launch words up to `end` stand already; what is free behind them, and behind the draw, does
/// nothing.
template <class Draw>
void RenderCommand::finishStream(std::uint32_t end, const Draw& draw) {
    auto* const stream = record(header().streams);
    // With launch words up to 40, a draw of 16 bytes at 52 and an end at 80, bytes 40 to 51 and 68
    // to 79 are filled. The draw has to sit at the fixed offset, where the getters look for it.
    // `end` must not exceed that offset, since the difference is unsigned.
    fillMemory(stream + end, header().drawOffset - end, RenderBarrier{});
    store(stream + header().drawOffset, draw);
    const auto drawEnd = header().drawOffset + std::uint32_t(sizeof draw);
    fillMemory(stream + drawEnd, header().endOffset - drawEnd, RenderBarrier{});
}

/// Whether the buffer was made for such draws.
template <class Draw>
bool RenderCommand::hasRoomFor() const {
    return has(header().vertexArguments) &&
           header().endOffset - header().drawOffset >= sizeof(Draw);
}

void RenderCommand::drawPrimitives(std::uint64_t type, std::uint64_t vertexStart,
                                   std::uint64_t vertexCount, std::uint64_t instanceCount,
                                   std::uint64_t baseInstance) {
    // Checked before the first write, so a refused draw leaves the command as it was. The type
    // must be bounded, as `objectOf` would take a higher value for points.
    if (!isMadeFor(hasRoomFor<PrimitiveDraw>() && type <= TLQPrimitiveTypeTriangleStrip)) return;
    const auto end = beginStream(type, true);
    // The start goes to the programs here and into the draw words below; the base instance travels
    // through the arguments alone.
    setDrawBase(std::int64_t(vertexStart), baseInstance);
    finishStream(end, PrimitiveDraw{.word = DrawWord::direct(type),
                                    .vertexCount = std::uint32_t(vertexCount),
                                    .instanceCount = std::uint32_t(instanceCount),
                                    .firstVertex = std::uint32_t(vertexStart)});
}

void RenderCommand::drawIndexedPrimitives(std::uint64_t type, std::uint64_t indexCount,
                                          std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
                                          std::uint64_t indexBufferOffset,
                                          std::uint64_t instanceCount, std::int64_t baseVertex,
                                          std::uint64_t baseInstance) {
    if (!isMadeFor(hasRoomFor<IndexedDraw>() && type <= TLQPrimitiveTypeTriangleStrip)) return;
    const MemoryToEnd indices(BufferPlace{indexBuffer, indexBufferOffset});
    // Also ahead of the first write, so that indices found unfit do not leave half a draw behind.
    if (const auto* const reason = reasonAgainstIndices(indices, indexType, indexCount)) {
        return TLQReportFailure(0, __func__, "%s", reason);
    }
    auto end = beginStream(type, true);
    setDrawBase(baseVertex, baseInstance);
    // The index that cuts a strip is the largest of its type. It is set for each indexed draw,
    // while the switch in the draw word is on for strips alone.
    const std::uint32_t restart = indexType == TLQIndexTypeUInt16 ? 0xFFFF : 0xFFFFFFFF;
    store(record(header().streams) + end,
          VertexStateSetting{StateUpdate{}.set<StateUpdate::RestartIndex>(), restart});
    end += sizeof(VertexStateSetting);

    const bool isStrip = type == TLQPrimitiveTypeLineStrip || type == TLQPrimitiveTypeTriangleStrip;
    finishStream(end, IndexedDraw{.word = DrawWord::directIndexed(type, indexType)
                                              .set<DrawWord::Restart>(isStrip)
                                              .set<AddressHighBits>(indices.address),
                                  .addressLow = std::uint32_t(indices.address),
                                  .indexCount = std::uint32_t(indexCount),
                                  .instanceCount = std::uint32_t(instanceCount),
                                  .baseVertex = std::int32_t(baseVertex),
                                  .lastWord = indices.lastWord()});
}

void RenderCommand::draw(const Patches& patches, PatchDraw draw,
                         const TLQTessellationFactors& factors) {
    if (!isMadeFor(hasRoomFor<PatchDraw>() && has(header().patches))) return;
    auto end = beginStream(TLQPrimitiveTypeTriangle, true);
    setDrawBase(0, draw.baseInstance);
    const auto indicesAt = [](const BufferPlace& place) {
        // A marker rather than 0 for absent indices; `getCommandType` tells patches with and
        // without control point indices apart by it.
        return place.buffer ? place.address() : IndirectStageArguments::noIndices;
    };
    auto& arguments = at<IndirectStageArguments>(header().vertexArguments);
    arguments.patchIndices = indicesAt(patches.indices);
    arguments.controlPointIndices = indicesAt(patches.controlPointIndices);
    arguments.hasPatchIndices = patches.indices.buffer != nullptr;
    arguments.controlPoints = patches.controlPoints;

    // The scale is kept twice, in the patch record, which the getter reads, and in the stream.
    // Both hold the bits of a half, so 1.0 is 0x3C00.
    const std::uint32_t scale = halfBits(factors.scale);
    store(record(header().patches) + offsetof(IndirectPatch, scale), scale);
    const bool inherits = header().flags.get<IndirectBufferFlags::InheritsPipeline>();
    // Behind the launch words of a command's own pipeline lie 12 more bytes for the tessellator.
    // Skipping them keeps both the scale and the filler from overwriting them; an inherited
    // pipeline has none here.
    if (!inherits) end += tessellatorBytes;
    store(record(header().streams) + end,
          VertexStateSetting{StateUpdate{}.set<StateUpdate::TessellationScale>(), scale});
    end += sizeof(VertexStateSetting);

    const MemoryToEnd memory(BufferPlace{factors.buffer, factors.offset});
    // `draw` is a copy handed over by value with the address, stride and last word still open;
    // they are completed here from the factors.
    draw.word.set<AddressHighBits>(memory.address);
    draw.addressLow = std::uint32_t(memory.address);
    draw.stride.set<FactorStride::Bytes>(factors.instanceStride);
    draw.lastWord = memory.lastWord();
    finishStream(end, draw);
}

void RenderCommand::drawPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                                std::uint64_t patchCount, GantrelTellanBuffer* patchIndexBuffer,
                                std::uint64_t patchIndexBufferOffset, std::uint64_t instanceCount,
                                std::uint64_t baseInstance, const TLQTessellationFactors& factors) {
    // Without a buffer of control point indices `draw` stores the marker, and the command later
    // reads as plain patches.
    drawIndexedPatches(controlPoints, patchStart, patchCount, patchIndexBuffer,
                       patchIndexBufferOffset, nullptr, 0, instanceCount, baseInstance, factors);
}

void RenderCommand::drawIndexedPatches(std::uint64_t controlPoints, std::uint64_t patchStart,
                                       std::uint64_t patchCount,
                                       GantrelTellanBuffer* patchIndexBuffer,
                                       std::uint64_t patchIndexBufferOffset,
                                       GantrelTellanBuffer* controlPointIndexBuffer,
                                       std::uint64_t controlPointIndexBufferOffset,
                                       std::uint64_t instanceCount, std::uint64_t baseInstance,
                                       const TLQTessellationFactors& factors) {
    draw({std::uint32_t(controlPoints),
          {patchIndexBuffer, patchIndexBufferOffset},
          {controlPointIndexBuffer, controlPointIndexBufferOffset}},
         {.word = {},
          .patchCount = std::uint32_t(patchCount),
          .instanceCount = std::uint32_t(instanceCount),
          .firstPatch = std::uint32_t(patchStart),
          .baseInstance = std::uint32_t(baseInstance),
          .stride = {}},
         factors);
}

void RenderCommand::drawMesh(const IndirectMeshSize& size) {
    if (!isMadeFor(has(header().meshSizes))) return;
    if (header().flags.get<IndirectBufferFlags::InheritsPipeline>()) {
        // Mesh draws launch no vertex program, so only the inherited state and its addresses are
        // written; the offset that is answered is not needed.
        beginStream(TLQPrimitiveTypeTriangle, false);
    }
    at<IndirectMeshSize>(header().meshSizes) = size;
    auto& arguments = at<IndirectStageArguments>(header().objectArguments);
    // The stages get addresses into the size record, not copies, so a later change of the record
    // reaches them too.
    arguments.meshGrid = address(header().meshSizes);
    arguments.meshThreads =
        arguments.meshGrid + offsetof(IndirectMeshSize, threadsPerObjectThreadgroup);
    // What an earlier draw of vertices left.
    fillMemory(record(header().streams) + header().launchOffset,
               header().endOffset - header().launchOffset, RenderBarrier{});
}

void RenderCommand::drawMeshThreadgroups(TLQSize threadgroups, TLQSize threadsPerObjectThreadgroup,
                                         TLQSize threadsPerMeshThreadgroup) {
    IndirectMeshSize size;
    storeSize(size.grid, threadgroups);
    storeSize(size.threadgroups, threadgroups);
    storeSize(size.threadsPerObjectThreadgroup, threadsPerObjectThreadgroup);
    storeSize(size.threadsPerMeshThreadgroup, threadsPerMeshThreadgroup);
    drawMesh(size);
}

void RenderCommand::drawMeshThreads(TLQSize threads, TLQSize, TLQSize threadsPerMeshThreadgroup) {
    IndirectMeshSize size;
    storeSize(size.grid, threads);
    // 96 threads in groups of 32 are 3 threadgroups. The size given for object threadgroups is not
    // used; one thread each is stored instead, and `countsThreads` tells the two kinds of draw
    // apart.
    storeSize(size.threadgroups, threadgroupsOf(threads, threadsPerMeshThreadgroup));
    storeSize(size.threadsPerObjectThreadgroup, {1, 1, 1});
    storeSize(size.threadsPerMeshThreadgroup, threadsPerMeshThreadgroup);
    size.countsThreads = 1;
    drawMesh(size);
}

void RenderCommand::reset() {
    _commands.resetCommands(_index, 1);
    // These tables are cleared in addition to what the buffer resets for one command; sections
    // that it does not have are passed over.
    for (const auto& section :
         {header().objectBuffers, header().meshBuffers, header().attributeStrides}) {
        if (has(section)) std::memset(record(section), 0, section.stride);
    }
}

// ---- What was encoded

template <class Draw>
Draw RenderCommand::drawWords() const {
    return hasRoomFor<Draw>() ? load<Draw>(record(header().streams) + header().drawOffset) : Draw{};
}

std::uint64_t RenderCommand::getCommandType() const {
    if (!has(header().vertexArguments)) return 0;
    // Each kind of draw starts with this word at the same offset, so it can be read before the
    // kind is known.
    const auto word = load<DrawWord>(record(header().streams) + header().drawOffset);
    const auto item = RenderItem(word.get<DrawWord::Item>());
    if (item == RenderItem::draw) {
        return word.get<DrawWord::Indexed>() ? TLQIndirectCommandTypeDrawIndexed
                                             : TLQIndirectCommandTypeDraw;
    }
    const auto indices = at<IndirectStageArguments>(header().vertexArguments).controlPointIndices;
    // Patches need an entry for control point indices as well: 0 means no type, the marker means
    // plain patches, and another address means indexed ones.
    if (item != RenderItem::patches || indices == 0) return 0;
    return indices == IndirectStageArguments::noIndices ? TLQIndirectCommandTypeDrawPatches
                                                        : TLQIndirectCommandTypeDrawIndexedPatches;
}

std::uint64_t RenderCommand::getPipelineStateUniqueIdentifier() const {
    return load<std::uint64_t>(record(header().pipelines));
}

_TLQIndirectDrawArguments RenderCommand::drawArguments() const {
    // Needed besides the test in `drawWords`, because the base instance is read from arguments
    // that the buffer may not have.
    if (!hasRoomFor<PrimitiveDraw>()) return {};
    const auto draw = drawWords<PrimitiveDraw>();
    return {draw.word.primitiveType(), draw.firstVertex, draw.vertexCount, draw.instanceCount,
            at<IndirectStageArguments>(header().vertexArguments).baseInstance};
}

_TLQIndirectDrawIndexedArguments RenderCommand::drawIndexedArguments() const {
    if (!hasRoomFor<IndexedDraw>()) return {};
    const auto draw = drawWords<IndexedDraw>();
    // The code in the draw word is one higher than the index type that is answered.
    return {.primitiveType = draw.word.primitiveType(),
            .indexCount = draw.indexCount,
            .indexType = draw.word.get<DrawWord::IndexCode>() - 1,
            .indexBufferAddress = addressIn(draw),
            .instanceCount = draw.instanceCount,
            .baseInstance = at<IndirectStageArguments>(header().vertexArguments).baseInstance,
            .baseVertex = draw.baseVertex};
}

_TLQIndirectDrawPatchesArguments RenderCommand::drawPatchesArguments() const {
    // The conversion drops the control point indices, which are just the marker for such a draw.
    return drawIndexedPatchesArguments();
}

_TLQIndirectDrawIndexedPatchesArguments RenderCommand::drawIndexedPatchesArguments() const {
    if (!hasRoomFor<PatchDraw>()) return {};
    const auto draw = drawWords<PatchDraw>();
    const auto& arguments = at<IndirectStageArguments>(header().vertexArguments);
    return {{arguments.controlPoints, draw.firstPatch, draw.patchCount, arguments.patchIndices,
             draw.instanceCount, draw.baseInstance},
            arguments.controlPointIndices};
}

_TLQIndirectTessellationFactorArguments RenderCommand::getTessellationFactorArguments() const {
    if (!hasRoomFor<PatchDraw>() || !has(header().patches)) return {};
    const auto draw = drawWords<PatchDraw>();
    const auto patch = load<IndirectPatch>(record(header().patches));
    return {addressIn(draw), draw.stride.get<FactorStride::Bytes>(),
            halfValue(std::uint16_t(patch.scale))};
}

_TLQIndirectDrawMeshArguments RenderCommand::drawMeshThreadgroupsArguments() const {
    if (!has(header().meshSizes)) return {};
    // The grid comes back in the unit it was given in, threadgroups or threads, which is why one
    // record serves both getters.
    const auto& size = at<IndirectMeshSize>(header().meshSizes);
    return {loadSize(size.grid), loadSize(size.threadsPerObjectThreadgroup),
            loadSize(size.threadsPerMeshThreadgroup)};
}
_TLQIndirectDrawMeshArguments RenderCommand::drawMeshThreadsArguments() const {
    return drawMeshThreadgroupsArguments();
}

// ---- All draws of a buffer

bool ZarnFenworFamilyIndirectRenderCommandEncoder::initWithBuffer(
    GantrelTellanIndirectCommandBuffer* buffer) {
    auto* const ours = dynamic_cast<ZarnFenworFamilyIndirectCommandBuffer*>(buffer);
    // A foreign buffer or one of compute commands is refused and `_buffer` is not set, so
    // subscripts need an init that succeeded.
    if (!ours || !ours->renderCommands()) return false;
    _buffer = ours;
    return true;
}

Ref<GantrelTellanIndirectRenderCommand>
ZarnFenworFamilyIndirectRenderCommandEncoder::objectAtIndexedSubscript(std::uint64_t index) {
    return _buffer->indirectRenderCommandAtIndex(index);
}
