/*
 * Executes indirect command buffers in a render pass by having the GPU prepare their commands
 * before the pass reaches them. Each execute adds a point draw to a patch stream, which runs the
 * preparing program, and then calls the prepared commands from the render stream. Ranges that lie
 * in memory first pass through a range stream, whose program reads them. Several executes share
 * one detour: begin leaves an empty jump in the render stream, and patchVDMControlStreamAndReset
 * later links it to the ranges, the patches and back. That function must run before the streams
 * are submitted, or nothing is prepared.
 */
#include "driver/render/indirect_execution.h"

#include <array>
#include <cstddef>
#include <cstring>

#include "driver/compiler/indirect_pipeline.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/indirect/command_buffer.h"
#include "driver/indirect/pass_program.h"
#include "driver/programs/device_usc_state_loader.h"
#include "driver/render/render_context.h"
#include "platform/gantrel/command_buffer.h"

namespace Zarn {
namespace {

constexpr auto patchStream = poolRenderPatchStream, rangeStream = poolRenderRangeStream;
constexpr std::uint64_t points = TLQPrimitiveTypePoint;

template <class Block>
DataBufferSpan store(DataBufferAllocator& buffers, eZarnDataBufferPools pool, const Block& block) {
    const auto room = buffers.allocate(pool, sizeof block, 8);
    std::memcpy(room.cpu, &block, sizeof block);
    return room;
}

}  // namespace

// ---- Preparation

void RenderIndirectExecutionContextGen4::begin(const GPUVirtualAddressRange& commands) {
    // Preparing the same commands twice at once would leave only the last range.
    if (_prepared.overlaps(commands)) patchVDMControlStreamAndReset();
    // Comes after the test above, because patching clears the set and would drop this range with
    // it.
    _prepared.add(commands);
    // An open link is used again: everything prepared since then runs at that one place, ahead of
    // all the commands that share it.
    if (_link) return;
    auto& common = _context.common;
    common.useProgram(*common.device.uscStateLoader->drawPreparation);
    auto& buffers = common.buffers;
    // An empty jump for now. The CPU pointer is kept so that its target can be written once the
    // side streams are complete.
    _link = buffers.reserveStream(poolRenderStream, sizeof(RenderJump)).cpu;
    buffers.writeStream(poolRenderStream, RenderJump{});
    // Where the patch stream returns to, directly behind the jump.
    _behindLink = buffers.reserveStream(poolRenderStream, 0).gpu;
    _patches = buffers.reserveStream(patchStream, 0).gpu;
}

// Binds the program and writes the draw into the given side stream, not into the render stream.
// The answer points to the words of the draw in CPU memory, which lets addRange raise the vertex
// count afterwards.
template <class Draw>
std::uint8_t* RenderIndirectExecutionContextGen4::draw(eZarnDataBufferPools stream,
                                                       const RenderPipeline& program,
                                                       std::span<const std::uint64_t> arguments,
                                                       const Draw& words) {
    auto& common = _context.common;
    bindPointProgram(_context.loader, common.buffers, *program.vertex.variant, arguments, stream);
    _context.open.vertexSpill.checkSpillParams(program.vertexSpill);
    ++common.batches;
    return writeDriverDraw(common.buffers, words, stream);
}

/// Answers where the control stream finds the commands of the range. `execution`: address of what
/// the program is told.
std::uint64_t RenderIndirectExecutionContextGen4::prepare(std::uint64_t commands,
                                                          IndirectSection streams,
                                                          const IndirectRange& range,
                                                          std::uint64_t execution) {
    auto& common = _context.common;
    const auto& program = *common.device.uscStateLoader->drawPreparation;
    const std::uint64_t arguments[] = {commands, execution};
    // An address of zero means that the range is known now.
    if (range.address == 0) {
        // One point for each command, so the program runs once for each. Which command the first
        // point stands for is told in `execution`.
        draw(patchStream, program, arguments,
             PrimitiveDraw{
                 .word = DrawWord::direct(points), .vertexCount = range.count, .instanceCount = 1});
        // The stream starts at the first command of the range. With an offset of 256, a stride of
        // 64 and 3 as the first command, that is 256 + 3 * 64 = 448 behind the start of the
        // commands.
        return commands + streams.offset + std::uint64_t(streams.stride) * range.first;
    }

    // Until it is read, nothing is in it.
    constexpr std::array<std::uint32_t, 4> noVertices{0, 1, 0, 0};
    // The entry begins as a plain return, so a call into it comes straight back until the range
    // reader has written something else.
    const std::array entry{renderBarriers::callEnd, RenderBarrier{}};
    const auto numbers = store(common.buffers, poolArguments, noVertices).gpu;
    const auto called = store(common.buffers, poolArguments, entry).gpu;
    // Tells the range reader where the commands and the range are, and the two places that it has
    // to fill.
    addRange({commands, range.address, numbers, called});
    draw(patchStream, program, arguments,
         PrimitiveDrawFromMemory{DrawWord::fromMemory(points),
                                 AddressHigh{}.set<AddressHighBits>(numbers),
                                 std::uint32_t(numbers)});
    // The CPU does not know the first command, so the render stream calls this small entry instead
    // of the commands themselves.
    return called;
}

// Ranges whose records lie next to each other are read by one draw with a point for each. Three
// records in a row give one draw of three vertices; a gap, as when the pool moves to another
// buffer, starts a new draw.
void RenderIndirectExecutionContextGen4::addRange(const IndirectRangeRecord& record) {
    auto& common = _context.common;
    auto& buffers = common.buffers;
    // Zero stands for no range so far, and patchVDMControlStreamAndReset relies on that to leave
    // the range stream out.
    if (_ranges == 0) _ranges = buffers.reserveStream(rangeStream, 0).gpu;
    // Only reserved at first, since the address decides whether the batch goes on. The room is
    // taken by the advance below.
    const auto place = buffers.reserve(poolRangeRecords, sizeof record);
    if (place.gpu != _batch.end) {
        const auto& program = *common.device.uscStateLoader->rangeReader;
        common.useProgram(program);
        // The program is told only where the batch begins, so the other records have to follow
        // without gaps.
        const std::uint64_t arguments[] = {place.gpu};
        auto* const words =
            draw(rangeStream, program, arguments,
                 PrimitiveDraw{.word = DrawWord::direct(points), .instanceCount = 1});
        // Starts the count at zero again; the increment below makes it one for the record being
        // added.
        _batch = {.countPlace = words + offsetof(PrimitiveDraw, vertexCount)};
    }
    std::memcpy(place.cpu, &record, sizeof record);
    buffers.advance(poolRangeRecords, sizeof record);
    _batch.end = place.gpu + sizeof record;
    ++_batch.count;
    // The count is written into a draw that is already in the stream, which works as long as the
    // stream has not been submitted.
    std::memcpy(_batch.countPlace, &_batch.count, sizeof _batch.count);
}

// Closes the detour. With ranges, control goes from the link to the range stream, then to the
// patches, then behind the link; without them, the link leads directly to the patches. Calling it
// with no link open does nothing.
void RenderIndirectExecutionContextGen4::patchVDMControlStreamAndReset() {
    if (!_link) return;
    constexpr auto untilRead = RenderBarrier{}.set<RenderBarrier::Effects>(0x1000160);
    const auto end = [&](eZarnDataBufferPools stream, RenderBarrier barrier, std::uint64_t next) {
        _context.common.buffers.writeStream(stream, barrier);
        _context.common.buffers.writeStream(stream, RenderJump::to(next));
        ++_context.open.barriers;
    };
    const auto first = RenderJump::to(_ranges ? _ranges : _patches);
    std::memcpy(_link, &first, sizeof first);
    // The barrier stands between reading the ranges and patching, because the patch draws take
    // their vertex counts from what the range reader wrote.
    if (_ranges) end(rangeStream, untilRead, _patches);
    // The second barrier holds back the render stream until the commands it is about to call have
    // been prepared.
    end(patchStream, renderBarriers::betweenVertices, _behindLink);

    _link = nullptr;
    _ranges = 0;
    // Without this, a later record that happens to lie right behind the last one would raise the
    // count of a draw in a stretch that is already closed.
    _batch = {};
    _prepared.clear();
}

// ---- What commands take from their pass

namespace {

/// Why the pass cannot run such commands; none when it can.
const char* faultOf(const IndirectRenderHeader& header, const RenderPipeline* pipeline) {
    if (header.kinds.get<IndirectRenderKinds::Meshes>()) {
        return "Draws of meshes are not supported in indirect command buffers";
    }
    // Commands that bring their own pipelines need none from the pass, so what is set there is not
    // looked at.
    if (!header.flags.get<IndirectBufferFlags::InheritsPipeline>()) return nullptr;
    if (!pipeline) return "There is no pipeline to inherit";
    const bool supports = pipeline->supportsIndirectCommandBuffers && pipeline->vertex.variant;
    return supports ? nullptr : "The pipeline does not support indirect command buffers";
}

}  // namespace

// Prepares the range in the side streams, then sets the state of the pass and calls the commands
// from the render stream. A fault fails the whole command buffer; a buffer that is not executable
// or holds no draws is passed over.
void RenderIndirectExecutionContextGen4::execute(ZarnFenworFamilyIndirectCommandBuffer& buffer,
                                                 const IndirectRange& range) {
    const auto& header = buffer.renderCommands()->header;
    const auto commands = buffer.renderCommands()->memory.gpuAddress;
    auto& state = _context.state;
    auto& common = _context.common;
    common.beginUserCommand();
    if (const auto* const fault = faultOf(header, state.pipeline())) {
        return common.commandBuffer.owner->fail("executeCommandsInBuffer", fault);
    }
    if (!buffer.isExecutable() || !header.kinds.get<IndirectRenderKinds::Draws>()) return;
    // Room for the buffers of both stages, because the commands may inherit all of them.
    _context.draws.makeRoom(RenderContext::otherResources + 2 * StageBindings::bufferSlots);
    // begin must come before prepare, since it marks where the patches start and where the render
    // stream goes on.
    begin(range.partOf(header.streams, header.commandCount, commands));
    use(buffer, range);
    state.choosePrimitives(TLQPrimitiveTypeTriangle);

    const auto execution = store(common.buffers, poolRecords, describe(header.flags, range)).gpu;
    const auto entry = prepare(commands, header.streams, range, execution);
    state.emitForCommands();
    // Written between the state and the call, so that the tables of the pass are in place when the
    // first command runs.
    startPrograms(header.flags);
    common.buffers.writeStream(
        poolRenderStream,
        RenderJump{RenderLink{}.set<RenderLink::Call>().set<AddressHighBits>(entry),
                   std::uint32_t(entry)});
    _context.draws.count();
    common.endUserCommand();  // also of sampled encoders
}

/// Only the GPU knows what commands use that bring their pipelines along.
void RenderIndirectExecutionContextGen4::use(ZarnFenworFamilyIndirectCommandBuffer& buffer,
                                             const IndirectRange& range) {
    // The driver's program that prepares them writes into them.
    constexpr std::uint32_t commandUsage = resourceUsageIndirectDraws | resourceUsageWrite,
                            rangeUsage = resourceUsageDrawNumbers;
    const auto flags = buffer.renderCommands()->header.flags;
    auto& common = _context.common;
    common.keep(&buffer);
    common.useResourceCommon(*buffer.buffer(), commandUsage, commandUsage);
    if (range.resource) common.useResourceCommon(*range.resource, rangeUsage, rangeUsage);

    const bool inheritsPipeline = flags.get<IndirectBufferFlags::InheritsPipeline>();
    _context.draws.useBindingsForCommands(flags.get<IndirectBufferFlags::InheritsBuffers>(),
                                          inheritsPipeline);
    // The draw state knows an inherited pipeline. For the others the worst is assumed below:
    // programs that are unknown, vertices that are unknown, and stores.
    if (inheritsPipeline) return;
    _context.noticeUnknownPrograms();
    markUnknownVertices(*_context.open.body);
    markStores(common.writesCompressed, common.writesCompressed, *_context.open.body);
}

IndirectDrawExecution RenderIndirectExecutionContextGen4::describe(
    IndirectBufferFlags flags, const IndirectRange& range) const {
    using Execution = IndirectDrawExecution;
    const auto& state = _context.state;
    const bool inheritsPipeline = flags.get<IndirectBufferFlags::InheritsPipeline>();
    Execution execution;
    execution.inheritsBuffers = flags.get<IndirectBufferFlags::InheritsBuffers>();
    // An inherited pipeline has already been matched with the attachments; otherwise only those of
    // the encoder can be told.
    execution.attachments = inheritsPipeline ? state.attachments() : state.encoderAttachments();
    execution.drawBuffers = _context.framebuffer.layout.state;
    execution.blendColor = _context.fragment.driver.blendColor;
    if (range.address != 0) {
        execution.rangeKind = Execution::inMemory;
        execution.range = range.address;
    } else {
        // The last command is included: 3 commands from number 4 on end at 6. The sum is made in
        // 64 bits so that it cannot overflow 32.
        const auto last = std::uint64_t(range.first) + range.count - 1;
        using Known = Execution::KnownRange;
        execution.range = Known{}.set<Known::First>(range.first).set<Known::Last>(last).raw();
    }
    // Everything below comes from the inherited pipeline. Commands with their own leave these
    // fields at their defaults.
    if (!inheritsPipeline) return execution;

    const auto pipeline = indirectRecord(*state.pipeline());
    execution.pipeline = Execution::inherited;
    execution.launch = pipeline.launch;
    // Cleared in the words for the single commands, while startInherited sets the same bit in the
    // token of the pass.
    execution.launch.program.set<VertexStageProgram::IndirectCommand>(0);
    execution.fragment = pipeline.fragment;
    execution.raster = state.pipelineWords();
    execution.fragmentMemory = pipeline.fragmentMemory;
    execution.fragmentHeader = pipeline.fragmentHeader;
    execution.vertexBranch = pipeline.vertexBranch;
    execution.fragmentBranch = pipeline.fragmentBranch;
    return execution;
}

/// What stands in front of the commands: programs that hand over the tables of the pass.
void RenderIndirectExecutionContextGen4::startPrograms(IndirectBufferFlags flags) {
    auto& buffers = _context.common.buffers;
    const auto& vertex = _context.vertex.driver;
    const auto& fragment = _context.fragment.driver;
    PassProgram vertices(buffers, poolRecords), pixels(buffers, poolFragmentTables);
    vertices.addStage(vertex);
    pixels.addStage(fragment);
    pixels.setTileMemory(_context.loader.tileMemory);
    // Commands that do not inherit buffers bring their own, so the programs then hand over only
    // the tables of the driver. Strides exist for vertices alone.
    if (flags.get<IndirectBufferFlags::InheritsBuffers>()) {
        const auto& sources = _context.draws.vertexTables().sources;
        vertices.addBuffers(sources, vertex);
        vertices.addAttributeStrides(sources);
        pixels.addBuffers(_context.draws.fragmentTables().sources, fragment);
    }
    const auto views = VertexStageAmplification{}.set<VertexStageAmplification::ViewsMinusOne>(
        vertex.viewCount - 1);
    flags.get<IndirectBufferFlags::InheritsPipeline>() ? startInherited(vertices, pixels, views)
                                                       : startOwn(vertices, pixels, views);
}

/// Commands name their programs themselves. That of the pass runs before.
void RenderIndirectExecutionContextGen4::startOwn(PassProgram& vertices, PassProgram& pixels,
                                                  VertexStageAmplification views) {
    using Kinds = PrimitiveStateKinds;
    // These settings go directly into the render stream, while those for the fragment stage go
    // through sendState.
    const auto update = [&](StateUpdate word, std::uint32_t value) {
        _context.common.buffers.writeStream(poolRenderStream, VertexStateSetting{word, value});
    };
    update(StateUpdate{}.set<StateUpdate::Amplification>(), views.raw());
    // Writing the program yields its address, so everything that it hands over must have been
    // added before this.
    update(StateUpdate{}.set<StateUpdate::ProgramOnly>(),
           VertexProgram{}.set<VertexProgram::Address>(vertices.write(poolPrograms)).raw());
    _context.sendState(PrimitiveStateSetting{
        Kinds{}.set<CommandFragmentProgram>(),
        FragmentStageProgram{}
            .set<FragmentStageProgram::Address>(pixels.write(poolFragmentPrograms))
            .raw()});
    // The number of views is told a second time, since the vertex and the fragment side each keep
    // their own.
    _context.sendState(PrimitiveStateSetting{Kinds{}.set<Kinds::Amplification>(), views.raw()});
}

/// That of the pass goes on in the pipeline's, and those of the commands run before.
void RenderIndirectExecutionContextGen4::startInherited(PassProgram& vertices, PassProgram& pixels,
                                                        VertexStageAmplification views) {
    auto& buffers = _context.common.buffers;
    const auto& pipeline = *_context.state.pipeline();
    const auto& program = *pipeline.vertex.variant;
    const auto mode = _context.state.provokingVertexMode();
    // Makes the program of the pass continue at the pipeline's code for indirect execution instead
    // of ending. It has to be called before the program is written.
    const auto start = [](PassProgram& program, const auto& stage) {
        program.goOnAt(stage.variant->loadState.executeIndirect->memory().gpuAddress(),
                       stage.linked.indirectWords(), PassProgram::ABI::program);
    };
    start(vertices, pipeline.vertex);
    auto token = program.executeIndirectToken(pipeline.isRasterizationEnabled, mode);
    // The token comes from the pipeline but starts at the program of the pass, which then goes on
    // into the pipeline's own.
    token.program.set<VertexStageProgram::Address>(vertices.write(poolPrograms))
        .set<VertexStageProgram::IndirectCommand>();
    token.amplification = views;
    buffers.writeStream(poolRenderStream, token);
    buffers.writeStream(poolRenderStream, program.outputLayout);
    // Without a fragment function there is nothing to go on to, so the fragment program of the
    // pass is not written and its state is not sent.
    if (!pipeline.fragment.variant) return;
    start(pixels, pipeline.fragment);
    auto words = pipeline.fragment.variant->executeIndirectWords;
    words.program.set<FragmentStageProgram::Address>(pixels.write(poolFragmentPrograms));
    // The table of varyings depends on which vertex provokes, so it is taken for the same mode as
    // the vertex token above.
    words.inputs.set<FragmentStageInputs::Address>(pipeline.varyingTable()->address(mode));
    _context.sendState(words);
}

}  // namespace Zarn
