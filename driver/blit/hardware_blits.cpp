#include "driver/blit/hardware_blits.h"

#include <algorithm>
#include <cstring>

#include "driver/blit/hardware_launch.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compiler/framebuffer_compiler_config.h"
#include "driver/compute/compute_context.h"
#include "driver/device/device.h"
#include "driver/programs/compute_variant.h"
#include "driver/resources/textures/fast_clear.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn::Fenwo {
namespace {

using Program = BlitComputeWord;

/// Several samples take a render pass.
bool refusesSamples(const ContextCommon& context, const BlitImage& image) {
    if (image.texture.params.sampleCount < 2) return false;
    context.commandBuffer.owner->fail("blits of multisampled textures", "not supported");
    return true;
}

bool isInterchange(const BlitImage& image) {
    return image.texture.layout.order == ZarnHardwareTextureMemoryOrder::interchange;
}

std::uint8_t codeOfElement(std::uint32_t bytes) {
    return BlitUtil::getTextureViewFormat({bytes, 1, 0}, BlitFormatAliasType::size).commandCode;
}
std::uint8_t codeOf(const Texture& view) {
    return BlitUtil::getTextureViewFormat({0, 1, view.params.pixelFormat},
                                          BlitFormatAliasType::values)
        .commandCode;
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
    _body = &_common.record.newCommand<ZarnComputeCommandRec>(CommandType::compute);
    _body->isBlit = 1;
    _body->boundsBit5 = processOptions().bounds.get<ShaderBufferBounds::Checked5>();
    _spill = SpillInfoGen2();
    _common.contextSwitcher.setupComputeCommand(*_body, _common.buffers);
    _body->controlStream = _common.buffers.reserveStream(poolComputeStream, sizeof(ComputeEnd)).gpu;
    _common.barriers.workKindA |= std::uint32_t(_stage);
    _isEmpty = true;
}

void BlitDispatchContext::beginComputePassIfNeeded() {
    dispatchCoalescedSparseTextureShaderBatch();
    openRecord();
}

/// A list that is full would drop the record, so the encoder goes on in a new one before.
void BlitDispatchContext::openRecord() {
    constexpr std::uint64_t blitResources = 96;  // more than any blit needs
    const bool hasWork = !_isEmpty || _sparseBatch.count() != 0;
    if (_body && hasWork && _common.storage.resourceList->room() < blitResources) {
        endPreviousBlitCommand({}, false);
    }
    if (!_body) beginComputePass();
}

void BlitDispatchContext::endPreviousBlitCommand(const std::string& label, bool isLast) {
    if (!_body) return;
    dispatchCoalescedSparseTextureShaderBatch();
    if (_usesSparseTextures) {
        _common.buffers.writeStream(poolComputeStream, _hasMapped
                                                           ? synchronise::sparseTexturesMapped
                                                           : synchronise::sparseTextures);
    }
    _usesSparseTextures = _hasMapped = false;
    if (_isEmpty) barrier();
    finishComputeCommand(_common, *_body, poolComputeStream, _spill, _encoderIdentifier, _samples);
    _samples.startOfEncoderSampleIndex = TLQCounterDontSample;
    _body = nullptr;
    _tracker.clear();
    _common.record.endCommand(label, isLast);
}

void BlitDispatchContext::commit(const std::string& label) {
    if (!_body && _common.hasOrder()) beginComputePass();
    endPreviousBlitCommand(label, true);
}

void BlitDispatchContext::takeSamples() {
    beginComputePassIfNeeded();
    endPreviousBlitCommand({}, false);
}

void BlitDispatchContext::countBatches(std::uint32_t first, std::uint32_t last) {
    beginComputePassIfNeeded();
    _body->identification.firstBatch = first;
    _body->identification.lastBatch = last;
}

// ---- Resources

void BlitDispatchContext::bindTrackedProxyResource(std::uint32_t usage) {
    constexpr std::size_t any = 16;
    _common.buffers.reserve(poolProxyResource, any);
    GantrelResourceListAddResource(_common.storage.resourceList,
                                   _common.storage.blocks[poolProxyResource].resource->_res, usage);
}

/// The kernel does not look after the order of records that use untracked resources.
void BlitDispatchContext::bindComputeResource(GantrelTellanResource& resource,
                                              std::uint32_t usage) {
    _common.useResourceCommon(resource, usage, usage);
    const bool isTracked = TLQResourceOptionsHazardTrackingMode(resource.resourceOptions()) !=
                           TLQHazardTrackingModeUntracked;
    if (!isTracked || (usage & usageWrite && _samples.sampleBuffer)) {
        bindTrackedProxyResource(usage);
    }
}

std::uint64_t BlitDispatchContext::copyOf(std::span<const std::uint8_t> bytes) {
    const auto room = _common.buffers.allocate(poolRecords, bytes.size(), mostElementBytes);
    std::copy(bytes.begin(), bytes.end(), room.cpu);
    return room.gpu;
}

BlitMemory BlitDispatchContext::bounceBuffer() {
    if (!_bounceBuffer.resource) {
        beginComputePassIfNeeded();
        const auto room = _common.buffers.allocate(poolBounceBuffer, bounceBytes, 1);
        _bounceBuffer = {_common.storage.blocks[poolBounceBuffer].resource, room.gpu};
    }
    return _bounceBuffer;
}

// ---- Launches

void BlitDispatchContext::barrier() {
    _common.buffers.writeStream(poolComputeStream, synchronise::barrier);
    _isEmpty = false;
}

void BlitDispatchContext::launch(const ComputePipeline& program, Tables& tables,
                                 std::uint32_t extraMemory) {
    const auto& variant = *program.variant;
    _common.useProgram(program);
    auto& driver = tables.driver;
    const auto& threads = driver.threadsPerThreadgroup;
    _spill.checkSpillParamsForCompute(program.spill, std::uint32_t(threads.count()));
    _loader.imageWidth = threads.x;
    _loader.imageHeight = threads.y;
    driver.imageBlockMemory = _loader.imageBlockMemory(variant);
    driver.threadgroupMemory = variant.threadgroupMemory;
    if (extraMemory != 0) driver.extraMemoryOffset = variant.threadgroupMemory;

    const auto array = [](const auto& table) {
        return ArgumentSources::Array{&table, std::uint32_t(sizeof table)};
    };
    auto& arguments = tables.arguments;
    const LaunchTables all{
        {{{array(driver), array(arguments), array(tables.textures), array(tables.samplers)}},
         &arguments.readTextures,
         &arguments.writtenTextures,
         &arguments.samplers,
         nullptr,  // nothing is ever linked to these programs
         &driver.values},
        driver.grid,
        threads};
    _loader.emit(variant, all,
                 {.stream = poolComputeStream,
                  .threadgroupMemory = variant.threadgroupMemory + extraMemory});
    ++_common.batches;
    _isEmpty = false;
}

// ---- Buffers

void BlitDispatchContext::copyBuffer(const BlitMemory& destination, const BlitMemory& source,
                                     std::uint64_t size) {
    if (size == 0) return;
    beginComputePassIfNeeded();
    bindComputeResource(*source.resource, usageRead);
    bindComputeResource(*destination.resource, usageRead | usageWrite);
    if (_tracker.checkDependentBlits({{source.address, size}, {destination.address, size}})) {
        barrier();
    }
    blitCDMBuffer(Program{}.set<Program::SourceKind>(Program::buffer), destination.address,
                  source.address, size, elementOfCopy(destination.address, source.address));
}

void BlitDispatchContext::fillBuffer(const BlitMemory& destination, std::uint64_t size,
                                     std::span<const std::uint8_t> pattern) {
    if (size == 0) return;
    beginComputePassIfNeeded();
    bindComputeResource(*destination.resource, usageRead | usageWrite);
    if (_tracker.checkDependentBlits({{}, {destination.address, size}})) barrier();

    // What every aligned element looks like; single bytes find theirs by their address.
    std::array<std::uint8_t, mostElementBytes> element;
    for (std::size_t i = 0; i < element.size(); ++i) {
        element[(destination.address + i) % element.size()] = pattern[i % pattern.size()];
    }
    blitCDMBuffer(Program{}
                      .set<Program::SourceKind>(Program::none)
                      .set<Program::LongPattern>(pattern.size() > 1),
                  destination.address, copyOf(element), size, mostElementBytes);
}

void BlitDispatchContext::blitCDMBuffer(Program program, std::uint64_t destination,
                                        std::uint64_t source, std::uint64_t size,
                                        std::uint32_t elementBytes) {
    const bool isCopy = program.get<Program::SourceKind>() == Program::buffer;
    const bool isLongPattern = program.get<Program::LongPattern>();
    program.set<Program::ToBuffer>();
    eachPiece(destination, size, elementBytes,
              [&](std::uint64_t offset, std::uint64_t bytes, std::uint32_t element) {
                  program.set<Program::Format>(codeOfElement(element))
                      .set<Program::LongPattern>(isLongPattern && element == 1);
                  const auto& pipeline = _common.device.driverPipelines->hardwareBlit(
                      BlitComputeProgramKey(program.raw()));
                  const auto threads = std::uint32_t(bytes / element);
                  Tables tables;
                  tables.setThreads({threads, 1, 1},
                                    {std::min(threads, pipeline.variant->maximumThreads), 1, 1});
                  tables.driver.size = threads;
                  tables.driver.sourceAddress = source + (isCopy ? offset : 0);
                  tables.driver.destinationAddress = destination + offset;
                  launch(pipeline, tables);
              });
}

/// The program knows one offset: between two pages, the element goes through other memory.
void BlitDispatchContext::copyPackedElement(const BlitElement& destination,
                                            const BlitElement& source, std::uint32_t elementBytes) {
    if (destination.isInPage && source.isInPage) {
        const BlitElement between{bounceBuffer()};
        copyPackedElement(between, source, elementBytes);
        return copyPackedElement(destination, between, elementBytes);
    }
    beginComputePassIfNeeded();
    bindComputeResource(*source.memory.resource, usageRead);
    bindComputeResource(*destination.memory.resource, usageRead | usageWrite);
    setupSparseStateForCompute(true);
    if (_tracker.hasWrites()) barrier();
    _tracker.clear();
    const auto program = Program{}
                             .set<Program::SourceKind>(Program::buffer)
                             .set<Program::ToBuffer>()
                             .set<Program::Format>(codeOfElement(elementBytes))
                             .set<Program::DestinationInPage>(destination.isInPage)
                             .set<Program::SourceInPage>(source.isInPage);
    Tables tables;
    tables.setThreads({1, 1, 1}, {1, 1, 1});
    tables.driver.size = 1;
    tables.driver.rowTexels = destination.offsetInPage | source.offsetInPage;
    tables.driver.sourceAddress = source.memory.address;
    tables.driver.destinationAddress = destination.memory.address;
    launch(_common.device.driverPipelines->hardwareBlit(BlitComputeProgramKey(program.raw())),
           tables);
    barrier();
}

// ---- Textures

void BlitDispatchContext::blitCDM(Program program, Tables& tables, const BlitImage& destination,
                                  const BlitRegion& region, const BlitImage* source,
                                  const GPUVirtualAddressRange& sourceRange) {
    const auto [x, y] = DispatchSides(destination.texture, region);
    auto& driver = tables.driver;
    tables.setThreads({x.grid, y.grid, 1}, {x.group, y.group, 1});
    driver.sourceOrigin = TexelPair::of(region.sourceX, region.sourceY);
    driver.destinationOrigin = TexelPair::of(region.destinationX, region.destinationY);
    driver.firstTexel =
        TexelPair::of(region.destinationX - x.offsetInBlock, region.destinationY - y.offsetInBlock);
    driver.size = TexelPair::of(region.width, region.height).raw();
    driver.level = destination.texture.params.baseLevel;
    driver.destinationSlice = destination.slice;
    program.set<Program::Texels>()
        .set<Program::SourceHasOffset>((region.sourceX | region.sourceY) != 0)
        .set<Program::WholeBlocks>(x.grid != region.width || y.grid != region.height)
        .set<Program::DestinationIsInterchange>(isInterchange(destination));
    if (source) {
        bindComputeResource(*source->resource, usageRead);
        tables.setTexture(BlitTextureSlots::source, *source);
        program.set<Program::SourceIsInterchange>(isInterchange(*source));
    }
    bindComputeResource(*destination.resource, usageRead | usageWrite);
    tables.setTexture(BlitTextureSlots::destination, destination);

    const BlitAccess access(&destination, source, sourceRange);
    setupSparseStateForCompute(access.isSparse);
    if (access.waits(_tracker)) barrier();
    launch(_common.device.driverPipelines->hardwareBlit(keyOf(program, destination.texture)),
           tables);
    if (access.isSparse) {
        barrier();
        _tracker.clear();
    }
}

void BlitDispatchContext::copyTexture(const BlitImage& destination, const BlitImage& source,
                                      const BlitRegion& region) {
    if (refusesSamples(_common, destination) || refusesSamples(_common, source)) return;
    beginComputePassIfNeeded();
    Tables tables;
    tables.driver.sourceSlice = source.slice;
    tables.samplers[0] = blitSampler(false);
    blitCDM(Program{}
                .set<Program::SourceKind>(Program::texture)
                .set<Program::HasSource>()
                .set<Program::HasRegion>()
                .set<Program::Format>(codeOf(destination.texture)),
            tables, destination, region, &source);
}

void BlitDispatchContext::scaleTexture(const BlitImage& destination, const BlitImage& source) {
    if (refusesSamples(_common, destination) || refusesSamples(_common, source)) return;
    beginComputePassIfNeeded();
    const auto from = source.texture.levelSize(source.texture.params.baseLevel);
    const auto to = destination.texture.levelSize(destination.texture.params.baseLevel);
    Tables tables;
    tables.driver.sourceSlice = destination.slice;
    tables.driver.scaleX = float(from.width) / float(to.width);
    tables.driver.scaleY = float(from.height) / float(to.height);
    tables.driver.scaleDepth = float(from.depth) / float(to.depth);
    tables.samplers[0] = blitSampler(true);
    blitCDM(Program{}
                .set<Program::SourceKind>(Program::texture)
                .set<Program::HasSource>()
                .set<Program::Scaled>()
                .set<Program::Format>(codeOf(destination.texture)),
            tables, destination, {to.width, to.height}, &source);
}

void BlitDispatchContext::copyBufferToTexture(const BlitImage& destination,
                                              const BlitMemory& source, const BlitRows& rows,
                                              const BlitRegion& region) {
    if (refusesSamples(_common, destination)) return;
    beginComputePassIfNeeded();
    bindComputeResource(*source.resource, usageRead);
    Tables tables;
    tables.driver.sourceAddress = source.address;
    tables.driver.rowTexels = std::uint32_t(rows.rowBytes / rows.texelBytes);
    blitCDM(Program{}
                .set<Program::SourceKind>(Program::buffer)
                .set<Program::HasSource>()
                .set<Program::HasRegion>()
                .set<Program::Format>(rows.format.commandCode),
            tables, destination, region, nullptr, rangeOfRows(source, rows, region));
}

void BlitDispatchContext::fillTexture(const BlitImage& destination,
                                      std::span<const std::uint8_t> texel, const BlitFormat& format,
                                      const BlitRegion& region) {
    if (refusesSamples(_common, destination)) return;
    beginComputePassIfNeeded();
    Tables tables;
    tables.driver.sourceAddress = copyOf(texel);
    blitCDM(Program{}
                .set<Program::SourceKind>(Program::none)
                .set<Program::HasRegion>()
                .set<Program::Format>(format.commandCode),
            tables, destination, region, nullptr);
}

void BlitDispatchContext::copyTextureToBuffer(const BlitMemory& destination,
                                              const BlitImage& source, const BlitRows& rows,
                                              const BlitRegion& region) {
    if (refusesSamples(_common, source)) return;
    beginComputePassIfNeeded();
    bindComputeResource(*source.resource, usageRead);
    bindComputeResource(*destination.resource, usageRead | usageWrite);
    const BlitAccess access(nullptr, &source, rangeOfRows(destination, rows, region));
    setupSparseStateForCompute(access.isSparse);
    if (access.waits(_tracker)) barrier();
    Tables tables;
    tables.setThreads({region.width, region.height, 1},
                      {std::min(region.width, groupSide), std::min(region.height, groupSide), 1});
    tables.driver.sourceOrigin = TexelPair::of(region.sourceX, region.sourceY);
    tables.driver.size = TexelPair::of(region.width, region.height).raw();
    tables.driver.sourceSlice = source.slice;
    tables.driver.destinationAddress = destination.address;
    tables.driver.rowTexels = std::uint32_t(rows.rowBytes / rows.texelBytes);
    tables.setTexture(BlitTextureSlots::source, source);
    tables.samplers[0] = blitSampler(false);
    const auto program = Program{}
                             .set<Program::SourceKind>(Program::texture)
                             .set<Program::ToBuffer>()
                             .set<Program::HasSource>()
                             .set<Program::HasRegion>()
                             .set<Program::Texels>()
                             .set<Program::SourceHasOffset>((region.sourceX | region.sourceY) != 0)
                             .set<Program::SourceIsInterchange>(isInterchange(source))
                             .set<Program::Format>(rows.format.commandCode);
    launch(_common.device.driverPipelines->hardwareBlit(BlitComputeProgramKey(program.raw())),
           tables);
    if (access.isSparse) {
        barrier();
        _tracker.clear();
    }
}

void BlitDispatchContext::clearMacroblocks(const FastClear& clear, const MacroblockArea& area,
                                           const BlitMemory& data, const BlitMemory& metadata) {
    beginComputePassIfNeeded();
    // Which addresses the programs write follows from the compression.
    if (_tracker.hasWrites()) barrier();
    _tracker.clear();
    bindComputeResource(*data.resource, usageRead | usageWrite);
    bindComputeResource(*metadata.resource, usageRead | usageWrite);
    Tables tables;
    tables.arguments.buffers[0] =
        copyOf({reinterpret_cast<const std::uint8_t*>(&clear.arguments), sizeof clear.arguments});
    const auto run = [&](FastClearWord program, const BlitMemory& memory, std::uint32_t columns) {
        tables.arguments.buffers[1] = memory.address;
        tables.setThreads({columns, area.rows, 1}, {groupSide, 1, 1});
        launch(_common.device.driverPipelines->hardwareFastClear(program), tables);
    };
    run(FastClearWord{}.set<FastClearWord::Metadata>(), metadata,
        area.columns * clear.headersPerBlock);
    run(FastClearWord{}.set<FastClearWord::TexelSize>(clear.texelSize), data,
        area.columns * clear.threadsPerBlock);
    barrier();
}

}  // namespace Zarn::Fenwo
