/*
 * Records blits into a command buffer, most as dispatches of blit programs that share one compute
 * record, the rest as drawing records of their own. A launch fills the tables of one dispatch,
 * picks a program by its word and the format it writes, and emits both into the compute stream.
 * `_body` is set while a compute record is open; a blit that draws ends that record first, and
 * finish() then names what the new one uses. Records end through endPreviousBlitCommand(), which
 * sends batched sparse work, closes the stream and takes samples, and commit() comes last.
 */
#include "driver/blit/hardware_blits.h"

#include <algorithm>

#include "driver/blit/downsample.h"
#include "driver/blit/hardware_launch.h"
#include "driver/blit/point_blits.h"
#include "driver/blit/render_blits.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compiler/framebuffer_compiler_config.h"
#include "driver/compute/compute_context.h"
#include "driver/device/device.h"
#include "driver/programs/compute_variant.h"
#include "driver/resources/textures/fast_clear.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn::Fenwo {
namespace {

using Program = BlitComputeWord;

bool isInterchange(const BlitImage& image) {
    return image->layout.order == ZarnHardwareTextureMemoryOrder::interchange;
}

std::uint8_t codeOfElement(std::uint32_t bytes) {
    // Only the byte count goes in, so elements of one size share a code, and with it a program.
    return BlitUtil::getTextureViewFormat({bytes, 1, 0}, BlitFormatAliasType::size).commandCode;
}

/// For texels, wherever they go.
Program programOf(const Blit& blit) {
    const auto& region = blit.region;
    // A source image wins, then a fill, and what is left reads a buffer. Either offset alone sets
    // `SourceHasOffset`: 0 and 8 give 8. Nothing is said of the destination yet; launch() adds
    // those bits once it knows whether texels go to a buffer or a texture.
    return Program{}
        .set<Program::Texels>()
        .set<Program::SourceKind>(blit.source     ? Program::texture
                                  : blit.isFill() ? Program::none
                                                  : Program::buffer)
        .set<Program::SourceIsInterchange>(blit.source && isInterchange(blit.source))
        .set<Program::HasSource>(!blit.isFill())
        .set<Program::HasRegion>(!blit.isScaled)
        .set<Program::Scaled>(blit.isScaled)
        .set<Program::SourceHasOffset>((region.sourceX | region.sourceY) != 0)
        .set<Program::Format>(blit.format.commandCode);
}

/// Programs store a texel as a render target would be.
BlitComputeProgramKey keyOf(Program program, const Texture& destination) {
    BlitComputeProgramKey key(program.raw());
    FramebufferCompilerConfig target;
    target.targets[0].format = &destination.format;
    key.drawBuffers = target.buildDrawBufferState().state;
    return key;
}

}  // namespace

// ---- Records

void BlitDispatchContext::beginComputePass() {
    // No other record may be open here: openRecord() ends it first, and commit() comes here only
    // when there is none.
    _body = &_common.record.newCommand<ZarnComputeCommandRec>(CommandType::compute);
    _body->isBlit = 1;
    _body->boundsBit5 = processOptions().bounds.get<ShaderBufferBounds::Checked5>();
    // Spill needs are gathered for each record: launches add theirs, and endComputePass() hands
    // the sum of them on.
    _spill = SpillInfoGen2();
    _common.contextSwitcher.setupComputeCommand(*_body, _common.buffers);
    _body->controlStream = _common.buffers.reserveStream(poolComputeStream, sizeof(ComputeEnd)).gpu;
    _common.barriers.workKindA |= std::uint32_t(_stage);
    _isEmpty = true;
}

// Sparse work gathered so far goes out before the record is looked at, so it stays ahead of the
// blit that is about to be launched.
void BlitDispatchContext::beginComputePassIfNeeded() {
    dispatchCoalescedSparseTextureShaderBatch();
    openRecord();
}

/// A list that is full would drop the record, so the encoder goes on in a new one before.
void BlitDispatchContext::openRecord() {
    // Batched sparse work counts although it is not in the stream yet. A record with neither
    // launches nor a batch is kept however little room is left, so no empty record is split off.
    const bool hasWork = !_isEmpty || _sparseBatch.count() != 0;
    if (_body && hasWork && _common.storage.resourceList->room() < blitResources) {
        endPreviousBlitCommand({}, false);
    }
    if (_body) return;
    // Without a compute record, one that draws may still be open. If none is, this only forgets
    // the last uses.
    endPreviousBlitCommand({}, false);
    beginComputePass();
}

void BlitDispatchContext::endPreviousBlitCommand(const std::string& label, bool isLast) {
    // Has to be worked out before endComputePass(), which clears `_body`: afterwards a compute
    // record would look like one that draws, and its header would be read as the wrong kind.
    const bool draws = !_body && _common.record.isOpen();
    if (_body) endComputePass();
    if (draws) sampleDraws();
    // The shortcut in use() holds within one record. Kept any longer, it would leave a resource
    // out of the next record that needs it.
    _lastUses = {};
    if (!_common.record.isOpen()) return;
    if (_common.commandBuffer.owner->skipRender()) _common.record.skip();
    // Whoever waits for points waits for the whole command.
    const bool hasPoints = _common.record.header().type == CommandType::render;
    if (isLast && hasPoints) std::swap(_common.fences.updates[0], _common.fences.updates[1]);
    _common.record.endCommand(label, isLast);
}

// The order matters: batched sparse work is sent while the record can still take it, what follows
// it is synchronised next, and only then is the stream closed and the record forgotten.
void BlitDispatchContext::endComputePass() {
    dispatchCoalescedSparseTextureShaderBatch();
    if (_usesSparseTextures) {
        _common.buffers.writeStream(poolComputeStream, _hasMapped
                                                           ? synchronise::sparseTexturesMapped
                                                           : synchronise::sparseTextures);
    }
    _usesSparseTextures = _hasMapped = false;
    // A record opened just for its order or its samples has had no launch. The barrier gives its
    // stream something before the end.
    if (_isEmpty) barrier();
    finishComputeCommand(_common, *_body, poolComputeStream, _spill, _samples);
    _body = nullptr;
    _tracker.clear();
}

void BlitDispatchContext::commit(const std::string& label) {
    // An encoder without blits still needs a record if others wait for its place in the order, or
    // if it is to be sampled. Otherwise nothing is recorded at all.
    const bool isNeeded = _common.hasOrder() || isSampled(_samples);
    if (!_common.record.isOpen() && isNeeded) beginComputePass();
    endPreviousBlitCommand(label, true);
}

// A compute record is opened even if no blit has asked for one, so there is something to carry the
// sample. It is not the last of the encoder, and later blits open another.
void BlitDispatchContext::takeSamples() {
    beginComputePassIfNeeded();
    endPreviousBlitCommand({}, false);
}

/// An encoder that has joined since may want a sample of the end.
void BlitDispatchContext::sampleDraws() {
    // The command lies right behind its header, hence `&record + 1`, and the header's type says
    // how to read it. For points the sample belongs to the tiling half, as their rendering half is
    // skipped.
    auto& record = _common.record.header();
    const auto sample = takeCounterSample(_common, _samples);
    if (record.type == CommandType::fastRender) {
        reinterpret_cast<ZarnFastRenderCommandRec*>(&record + 1)->common.counterSample = sample;
    } else {
        reinterpret_cast<ZarnRenderCommandRec*>(&record + 1)->tiling.counterSample = sample;
    }
}

// ---- Resources

/// The kernel does not look after the order of records that use untracked resources. In version 4,
/// dispatches reach theirs by address alone.
void BlitDispatchContext::use(GantrelTellanResource& resource, std::uint32_t usage) {
    const std::pair<const GantrelTellanResource*, std::uint32_t> asked(&resource, usage);
    const bool writes = (usage & resourceUsageShaderWrites) != 0;
    // Reads and writes are remembered apart. Copies from A to B ask for A, B, A, B; with a single
    // entry each would push out the other and nothing would ever match.
    const auto last = std::exchange(_lastUses[writes], asked);
    // Samples and groups can have come since.
    const bool isPlain = !_samples.sampleBuffer && !_common.commandBuffer.groupUsage->hasGroups();
    // The usage has to match as well as the resource: a texture read by a dispatch and then by a
    // fragment program is told twice.
    if (last == asked && isPlain) return;
    _common.useResourceCommon(resource, usage, usage);
    const bool isTracked = _common.commandBuffer.commandBuffer &&
                           TLQResourceOptionsHazardTrackingMode(resource.resourceOptions()) !=
                               TLQHazardTrackingModeUntracked;
    // While samples are taken, a write binds the proxy even if its resource is tracked.
    if (!isTracked || (writes && _samples.sampleBuffer)) {
        _common.bindTrackedProxyResource(usage);
    }
}

void BlitDispatchContext::useSamples(GantrelTellanResource& samples) {
    useSampleBuffer(_common, samples);
}

// The bytes are copied at once, so the caller's need not outlive the call. The result has an
// address but no resource, so there is nothing in it to hand to use().
BlitMemory BlitDispatchContext::copyOf(std::span<const std::uint8_t> bytes) {
    const auto room = _common.buffers.allocate(poolRecords, bytes.size(), mostElementBytes);
    std::copy(bytes.begin(), bytes.end(), room.cpu);
    return {nullptr, room.gpu};
}

// Opening a record can end the one before it, so that is done before the memory is made.
BlitMemory BlitDispatchContext::allocateBounceBuffer(std::uint64_t bytes) {
    beginComputePassIfNeeded();
    return makeBounceBuffer(_common, bytes);
}

// ---- Launches

void BlitDispatchContext::barrier() {
    // A barrier counts as content: a record that holds nothing else gets no second one when it
    // ends.
    _common.buffers.writeStream(poolComputeStream, synchronise::barrier);
    _isEmpty = false;
}

void BlitDispatchContext::launch(const ComputePipeline& program, Tables& tables) {
    launch(program, tables, program.variant->threadgroupMemory, 0);
}

// setThreads() must have been called on `tables`: spill needs, image block memory and thread
// memory are all derived from the threadgroup. The driver table is completed here, before emit()
// reads it.
void BlitDispatchContext::launch(const ComputePipeline& program, Tables& tables,
                                 std::uint32_t memory, std::uint32_t extraMemory) {
    const auto& variant = *program.variant;
    _common.useProgram(program);
    auto& driver = tables.driver;
    const auto& threads = driver.threadsPerThreadgroup;
    _spill.checkSpillParamsForCompute(program.spill, std::uint32_t(threads.count()));
    // Both sides have to be set before imageBlockMemory() is asked, and again for each launch,
    // since the loader outlives it.
    _loader.imageWidth = threads.x;
    _loader.imageHeight = threads.y;
    driver.imageBlockMemory = std::uint32_t(_loader.imageBlockMemory(variant));
    driver.threadgroupMemory = memory;
    // The extra memory starts where the program's ends. With 256 bytes and 64 extra, the offset is
    // 256, and emit() is asked for 320 plus what the threads need.
    if (extraMemory != 0) driver.extraMemoryOffset = memory;

    const auto array = [](const auto& table) {
        return ArgumentSources::Array{&table, std::uint32_t(sizeof table)};
    };
    auto& arguments = tables.arguments;
    // Tables are told apart by their position here, not by name. They are passed by address, so
    // `tables` has to stay in place until emit() returns.
    const StageTables all{
        {{{array(driver), array(arguments), array(tables.textures), array(tables.samplers)}}},
        &arguments.readTextures,
        &arguments.writtenTextures,
        &arguments.samplers,
        nullptr,  // nothing is ever linked to these programs
        &driver.values};
    const auto ofThreads = std::uint32_t(program.memoryOfThreads(threads.count()));
    _loader.emit(
        variant, all, driver.grid, threads,
        {.stream = poolComputeStream, .threadgroupMemory = memory + extraMemory + ofThreads});
    ++_common.batches;
    _isEmpty = false;
}

/// All threads share the device's programs, so each is asked for once.
const ComputePipeline& BlitDispatchContext::pipelineOf(Program program, const Texture* written) {
    // The word alone is not enough, because a program that writes texels also depends on their
    // format. Null stands for programs that write no texture. Formats match by address, not by
    // content.
    const auto* const format = written ? &written->format : nullptr;
    for (const auto& used : _programs) {
        if (used.program == program.raw() && used.format == format) return *used.pipeline;
    }
    const auto& pipeline = _common.device.driverPipelines->hardwareBlit(
        written ? keyOf(program, *written) : BlitComputeProgramKey(program.raw()));
    _programs.push_back({program.raw(), format, &pipeline});
    return pipeline;
}

// ---- Buffers

/// What every aligned element looks like; single bytes find theirs by their address.
BlitMemory BlitDispatchContext::patternFor(const BlitMemory& destination,
                                           std::span<const std::uint8_t> pattern) {
    // Bytes are placed by address, so an element looks the same wherever it is aligned. If
    // elements had 16 bytes, a pattern ABCD at an address 3 past alignment would put A at index 3;
    // byte 13 of the fill, a B, would wrap to index 0, just what the next aligned element starts
    // with. The pattern must not be empty, and its length has to divide the element's for this to
    // repeat.
    std::array<std::uint8_t, mostElementBytes> element;
    for (std::size_t i = 0; i < element.size(); ++i) {
        element[(destination.address + i) % element.size()] = pattern[i % pattern.size()];
    }
    return copyOf(element);
}

// The base class does the work; `traced` only has to live until it returns.
void BlitDispatchContext::run(const BufferBlit& blit, std::uint32_t elementBytes) {
    const TracedBlit traced(*this);
    BlitCommands::run(blit, elementBytes);
}

void BlitDispatchContext::launch(const BufferBlit& blit, std::uint64_t offset,
                                 std::uint32_t elements, std::uint32_t elementBytes) {
    // `LongPattern` is for patterns that are written byte by byte: 4 bytes of pattern with
    // elements of 1 set it, but 4 with 4 or 1 with 1 do not, since there one element holds the
    // whole pattern.
    const auto program =
        Program{}
            .set<Program::SourceKind>(blit.patternBytes ? Program::none : Program::buffer)
            .set<Program::ToBuffer>()
            .set<Program::Format>(codeOfElement(elementBytes))
            .set<Program::LongPattern>(blit.patternBytes > 1 && elementBytes == 1);
    const auto& pipeline = pipelineOf(program);
    Tables tables;
    // One thread for each element. The group shrinks to the grid: if a program allows 512 threads,
    // 10 elements make a group of 10, and 1000 make groups of 512.
    tables.setThreads({elements, 1, 1},
                      {std::min(elements, pipeline.variant->maximumThreads), 1, 1});
    tables.driver.size = elements;
    tables.driver.sourceAddress = blit.sourceAt(offset);
    tables.driver.destinationAddress = blit.destination.address + offset;
    launch(pipeline, tables);
}

void BlitDispatchContext::copyPackedElement(const BlitElement& destination,
                                            const BlitElement& source, std::uint32_t elementBytes) {
    const TracedBlit traced(*this);
    BlitCommands::copyPackedElement(destination, source, elementBytes);
}

/// The program knows one offset: between two pages, the element goes through other memory.
void BlitDispatchContext::launch(const BlitElement& destination, const BlitElement& source,
                                 std::uint32_t elementBytes) {
    // Each of the two launches has `between` on one side, which is in no page, so this goes one
    // level deep. The barrier lets the second read what the first has written.
    if (destination.isInPage && source.isInPage) {
        const BlitElement between{bounceBuffer()};
        use(*between.memory.resource, resourceUsageReadWrite);
        launch(between, source, elementBytes);
        barrier();
        return launch(destination, between, elementBytes);
    }
    setupSparseStateForCompute(true);
    const auto program = Program{}
                             .set<Program::SourceKind>(Program::buffer)
                             .set<Program::ToBuffer>()
                             .set<Program::Format>(codeOfElement(elementBytes))
                             .set<Program::DestinationInPage>(destination.isInPage)
                             .set<Program::SourceInPage>(source.isInPage);
    Tables tables;
    tables.setThreads({1, 1, 1}, {1, 1, 1});
    tables.driver.size = 1;
    // One field serves both sides, as at most one of them is in a page here. The other's offset
    // has to be 0: 0 | 96 is 96.
    tables.driver.rowTexels = destination.offsetInPage | source.offsetInPage;
    tables.driver.sourceAddress = source.memory.address;
    tables.driver.destinationAddress = destination.memory.address;
    launch(pipelineOf(program), tables);
}

// ---- Textures

/// Several samples take a render pass, or at least its vertices.
void BlitDispatchContext::blit(const Blit& blit) {
    const TracedBlit traced(*this);
    // Only blits of one sample go on to the compute launches below. The others get a record of
    // their own, so the open one ends first.
    if (blit.samples == 1) return BlitCommands::blit(blit);
    endPreviousBlitCommand({}, false);
    if (!blit.destination) {
        finish(blitTextureToBufferWithTA(_common, blit, _encoderIdentifier), blit.rows.start,
               {blit.source.resource});
        return;
    }
    // The source can be a texture, a buffer or nothing; finish() takes null for the last.
    finish(renderBlit(_common, blit, _encoderIdentifier), *blit.destination.resource,
           blit.source ? blit.source.resource : blit.rows.start.resource);
}

void BlitDispatchContext::trace(EncoderEvent event) const {
    traceEncoder(_common, _encoderIdentifier, event);
}

bool BlitDispatchContext::drawMipmaps(GantrelTellanResource& texture, const Texture& view,
                                      std::uint32_t levelCount) {
    // Each pass is a record of its own, so whatever is open ends first, be it dispatches or the
    // pass before. Source and destination are the same texture, hence no second resource.
    for (const auto& pass : mipmapPasses(view, levelCount)) {
        const TracedBlit traced(*this);
        endPreviousBlitCommand({}, false);
        finish(renderMRCDownsample(_common, texture, view, pass, _encoderIdentifier), texture,
               nullptr);
    }
    return true;
}

// Called once the record has been made and is still open, because use() adds to the open one.
void BlitDispatchContext::finish(ZarnFastRenderCommandRec& body, GantrelTellanResource& destination,
                                 GantrelTellanResource* source) {
    body.identification = _common.identification;
    use(destination, resourceUsageRenderTarget);
    if (source) use(*source, resourceUsageFragmentRead);
    _common.barriers.workInBothHalves(_stage);
}

void BlitDispatchContext::blitICBCommon(const BlitMemory& commands, const BlitMemory& source,
                                        const IndirectBlitArguments& record, std::uint32_t count) {
    const TracedBlit traced(*this);
    endPreviousBlitCommand({}, false);
    // Whatever is not a copy is a reset. The source is passed to finish() in either case, which
    // leaves it out if it has no resource.
    auto& points =
        record.operation == IndirectBlitArguments::copy
            ? blitCopyICBWithTA(_common, commands, source, record, count, _encoderIdentifier)
            : blitResetICBWithTA(_common, commands, record, count, _encoderIdentifier);
    finish(points, commands, source);
}

void BlitDispatchContext::finish(ZarnRenderCommandRec& points, const BlitMemory& destination,
                                 const BlitMemory& source) {
    points.rendering.identification = _common.identification;
    // Vertices write this memory directly, so it is used for reading and writing, not as a render
    // target.
    use(*destination.resource, resourceUsageReadWrite);
    if (source.resource) use(*source.resource, resourceUsageRead);
    _common.barriers.workInBothHalves(_stage);
}

// `rows` is the buffer side, whichever side that is: the source when there is no source image, the
// destination when there is no destination image. Program word and tables are filled side by side
// and have to agree.
void BlitDispatchContext::launch(const Blit& blit) {
    setupSparseStateForCompute(blit.isSparse());
    const auto& [destination, source, region, format, rows, texel, samples, isScaled] = blit;
    Tables tables;
    auto& driver = tables.driver;
    auto program = programOf(blit);
    driver.size = TexelPair::of(region.width, region.height).raw();
    // Rows are counted in texels: 1024 bytes of 4 each are 256. Between two textures there may be
    // no rows, and the check avoids dividing by zero.
    if (rows.texelBytes != 0) driver.rowTexels = std::uint32_t(rows.rowBytes / rows.texelBytes);
    if (source) {
        driver.sourceOrigin = TexelPair::of(region.sourceX, region.sourceY);
        // When scaling, this field carries the destination's slice, and `scaleDepth` below goes
        // with it.
        driver.sourceSlice = isScaled ? destination.slice : source.slice;
        tables.setTexture(BlitTextureSlots::source, source);
    } else {
        driver.sourceAddress = rows.start.address;
    }
    if (isScaled) {
        const BlitScale scale(blit);
        driver.scaleX = scale.x;
        driver.scaleY = scale.y;
        driver.scaleDepth = scale.depth;
    }
    // What lies around the region is read, too, where whole blocks are written.
    const auto threads = !destination || isScaled ? TexelThreads(region.width, region.height)
                                                  : TexelThreads(*destination.texture, region);
    // A grid larger than the region means that threads also cover texels around it: 8 columns for
    // a region 5 wide leave 3 that only fill up blocks. Those are read from the destination, so a
    // sampler is needed even without a source image.
    const bool writesBlocks = threads.grid.x != region.width || threads.grid.y != region.height;
    if (source || writesBlocks) tables.samplers[0] = blitSampler(isScaled);
    if (!destination) {
        program.set<Program::ToBuffer>();
        driver.destinationAddress = rows.start.address;
        // No written texture is named, so the key stays free of any target format.
        const auto& pipeline = pipelineOf(program);
        tables.setThreads(threads.grid, threads.groupOf(pipeline.variant->maximumThreads));
        return launch(pipeline, tables);
    }

    program.set<Program::WholeBlocks>(writesBlocks)
        .set<Program::DestinationIsInterchange>(isInterchange(destination));
    // The two differ when whole blocks are written: with a region that starts at 6, 2 texels into
    // its block, the origin is 6 and the first texel 4.
    driver.destinationOrigin = TexelPair::of(region.destinationX, region.destinationY);
    driver.firstTexel = TexelPair::of(region.destinationX - threads.xInBlock,
                                      region.destinationY - threads.yInBlock);
    driver.level = destination->params.baseLevel;
    driver.destinationSlice = destination.slice;
    tables.setTexture(BlitTextureSlots::destination, destination);
    const auto& pipeline = pipelineOf(program, destination.texture);
    // The pipeline has to be known by now, since its thread limit bounds the group.
    tables.setThreads(threads.grid,
                      threads.groupOf(pipeline.variant->maximumThreads, {destination, source}));
    launch(pipeline, tables);
}

void BlitDispatchContext::launch(FastClearWord program, const BlitMemory& arguments,
                                 const BlitMemory& memory, const ComputeSize& grid) {
    // Only addresses go in. Nothing here calls use(), so the resources behind them have to be made
    // known separately.
    Tables tables;
    tables.arguments.buffers[0] = arguments.address;
    tables.arguments.buffers[1] = memory.address;
    tables.setThreads(grid, {groupSide, 1, 1});
    launch(_common.device.driverPipelines->hardwareFastClear(program), tables);
}

}  // namespace Zarn::Fenwo
