#include "driver/blit/uber_blit.h"

#include <algorithm>

#include "driver/blit/blit_launch.h"
#include "driver/blit/tensor_copy.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compute/compute_context.h"
#include "driver/device/device.h"
#include "driver/programs/compute_variant.h"
#include "driver/resources/textures/fast_clear.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {
namespace {

using Slots = UberBlitSlots;

constexpr std::uint32_t usageRead = 1, usageWrite = 2;
constexpr std::uint64_t blitResources = 96;  ///< more than any blit needs

/// The kernel that converts does it for all texels that are not signed.
UberBlit kernelForTexels(std::uint32_t format, std::uint64_t pixelFormat) {
    constexpr std::uint8_t converted[] = {1,  2,  3,  4,  5,  6,  9,  10, 11, 12,
                                          13, 14, 17, 18, 19, 20, 23, 24, 25};
    constexpr std::uint16_t kept[] = {10, 12, 22, 32, 62, 72, 112};
    const auto contains = [](const auto& list, std::uint64_t value) {
        return std::find(std::begin(list), std::end(list), value) != std::end(list);
    };
    return contains(converted, format) && !contains(kept, pixelFormat)
               ? UberBlit::convertingBufferToTexture
               : UberBlit::bufferToTexture;
}

}  // namespace

// ---- Arguments

template <class T>
void QSLBlitDispatchContext::bindRecord(std::uint32_t slot, const T& value) {
    const auto room = _context.allocateDataBuffer(sizeof value);
    std::memcpy(room.cpu, &value, sizeof value);
    _buffers[slot] = room.gpu;
}

BlitMemory QSLBlitDispatchContext::copyOf(std::span<const std::uint8_t> bytes,
                                          std::size_t repetitions) {
    const auto room = _context.allocateDataBuffer(bytes.size() * repetitions);
    for (std::size_t i = 0; i < repetitions; ++i) {
        std::copy(bytes.begin(), bytes.end(), room.cpu + i * bytes.size());
    }
    return {_context.recordsResource(), room.gpu};
}

void QSLBlitDispatchContext::bindBuffer(std::uint32_t slot, const BlitMemory& memory,
                                        std::uint32_t usage) {
    // Version 4 knows some memory by its address alone, and has it resident anyway.
    if (memory.resource) _context.useResource(*memory.resource, usage);
    _buffers[slot] = memory.address;
}

void QSLBlitDispatchContext::bindTexture(std::uint32_t slot, const BlitImage& image,
                                         std::uint32_t usage) {
    _context.useResource(*image.resource, usage);
    const auto place = slot + isVolume(image.texture);
    _textures[place] = describeImage(image);
    if (image.texture.compressedLevelCount() != 0) _compressedTextures.add(place);
}

void QSLBlitDispatchContext::launch(UberBlit kind, const ComputeSize& grid,
                                    const ComputeSize& threads, const ComputeSize& image) {
    launch(_context.common.device.driverPipelines->uberBlit(kind), grid, threads, image);
}

void QSLBlitDispatchContext::launch(const ComputePipeline& kernel, const ComputeSize& grid,
                                    const ComputeSize& threads, const ComputeSize& image) {
    const auto array = [](const auto& entries) {
        return ArgumentSources::Array{entries.data(), std::uint32_t(sizeof entries)};
    };
    _context.launch({.kernel = kernel,
                     .size = LaunchSize::ofThreads(grid, threads),
                     .arguments = {{{ArgumentSources::Array{}, array(_buffers), array(_textures),
                                     array(_samplers)}},
                                   &_compressedTextures},
                     .image = image,
                     .stage = WorkStage::blit});
}

// ---- Order

void QSLBlitDispatchContext::barrier() { _context.encodeBarrier(); }

void QSLBlitDispatchContext::order() {
    if (_bufferOrder == BufferOrder::byApplication) barrier();
}

BlitMemory QSLBlitDispatchContext::bounceBuffer() {
    if (!_bounceBuffer.resource) {
        auto& common = _context.common;
        const auto room = common.buffers.allocate(poolBounceBuffer, bounceBytes, 1);
        _bounceBuffer = {common.storage.blocks[poolBounceBuffer].resource, room.gpu};
    }
    return _bounceBuffer;
}

// ---- Buffers

void QSLBlitDispatchContext::copyBuffer(const BlitMemory& destination, const BlitMemory& source,
                                        std::uint64_t size) {
    blitCDMBuffer(destination, source, size, elementOfCopy(destination.address, source.address), 0);
}

void QSLBlitDispatchContext::fillBuffer(const BlitMemory& destination, std::uint64_t size,
                                        std::span<const std::uint8_t> pattern) {
    const auto repetitions = std::max<std::size_t>(mostElementBytes / pattern.size(), 1);
    blitCDMBuffer(destination, copyOf(pattern, repetitions), size, mostElementBytes,
                  std::uint32_t(pattern.size()));
}

void QSLBlitDispatchContext::blitCDMBuffer(const BlitMemory& destination, const BlitMemory& source,
                                           std::uint64_t size, std::uint32_t elementBytes,
                                           std::uint32_t patternBytes) {
    _context.makeRoom(blitResources);
    bindBuffer(Slots::sourceBuffer, source, usageRead);
    bindBuffer(Slots::destinationBuffer, destination, usageRead | usageWrite);
    if (_bufferOrder == BufferOrder::tracked) {
        const GPUVirtualAddressRange read{source.address, patternBytes ? 0 : size};
        if (_tracker.checkDependentBlits({read, {destination.address, size}})) barrier();
    }

    const auto mostThreads = _context.common.device.driverPipelines->uberBlit(UberBlit::toBuffer)
                                 .variant->maximumThreads;
    eachPiece(
        destination.address, size, elementBytes,
        [&](std::uint64_t offset, std::uint64_t bytes, std::uint32_t element) {
            const auto base = offset / mostBytesOfLaunch * mostBytesOfLaunch;
            const auto inBase = std::uint32_t(offset - base);
            _buffers[Slots::destinationBuffer] = destination.address + base;
            _buffers[Slots::sourceBuffer] = source.address + (patternBytes ? 0 : base);
            bindRecord(Slots::bufferRecord, BufferBlitArguments{.sourceOffset = inBase,
                                                                .destinationOffset = inBase,
                                                                .elementBytes = element,
                                                                .patternBytes = patternBytes});
            const auto threads = std::uint32_t(bytes / element);
            launch(UberBlit::toBuffer, {threads, 1, 1}, {std::min(threads, mostThreads), 1, 1});
        });
}

void QSLBlitDispatchContext::copyPackedElement(const BlitElement& destination,
                                               const BlitElement& source,
                                               std::uint32_t elementBytes) {
    _context.makeRoom(blitResources);
    bindBuffer(Slots::sourceBuffer, source.memory, usageRead);
    bindBuffer(Slots::destinationBuffer, destination.memory, usageRead | usageWrite);
    bindRecord(Slots::bufferRecord,
               MipTailBlitArguments{source.offsetInPage, destination.offsetInPage, elementBytes,
                                    source.isInPage, destination.isInPage});
    barrier();
    _tracker.clear();
    launch(UberBlit::sparseMipTail, {1, 1, 1}, {1, 1, 1});
    barrier();
}

// ---- Textures

void QSLBlitDispatchContext::blitToTexture(UberBlit kind, TextureBlitArguments record,
                                           const BlitImage& destination, const BlitRegion& region,
                                           const BlitImage* source,
                                           const GPUVirtualAddressRange& sourceRange) {
    const auto [x, y] = DispatchSides(destination.texture, region);
    record.x = region.destinationX;
    record.y = region.destinationY;
    record.blockX = x.offsetInBlock;
    record.blockY = y.offsetInBlock;
    record.width = region.width;
    record.height = region.height;
    record.groupWidth = x.blocksOfGroup;
    record.groupHeight = y.blocksOfGroup;
    record.slice = destination.slice;
    record.destinationIsVolume = isVolume(destination.texture);

    const BlitAccess access(&destination, source, sourceRange);
    if (access.waits(_tracker)) barrier();
    bindRecord(Slots::textureRecord, record);
    bindTexture(Slots::destinationTexture, destination, usageRead | usageWrite);
    launch(kind, {x.grid, y.grid, 1}, {x.group, y.group, 1}, {x.blocksOfGroup, y.blocksOfGroup, 1});
    _compressedTextures = {};
    if (access.isSparse) {
        barrier();
        _tracker.clear();
    }
}

void QSLBlitDispatchContext::copyTexture(const BlitImage& destination, const BlitImage& source,
                                         const BlitRegion& region) {
    TextureBlitArguments record;
    record.sourceX = region.sourceX;
    record.sourceY = region.sourceY;
    record.sourceSlice = source.slice;
    record.sourceIsVolume = isVolume(source.texture);
    _context.makeRoom(blitResources);
    bindTexture(Slots::sourceTexture, source, usageRead);
    blitToTexture(UberBlit::textureToTexture, record, destination, region, &source, {});
}

void QSLBlitDispatchContext::scaleTexture(const BlitImage& destination, const BlitImage& source) {
    const auto from = source.texture.levelSize(source.texture.params.baseLevel);
    const auto to = destination.texture.levelSize(destination.texture.params.baseLevel);
    const auto scale = [](std::uint32_t larger, std::uint32_t size) {
        return float(larger) / float(size);
    };
    TextureBlitArguments record;
    record.sourceSlice = destination.slice;
    record.scaleX = scale(from.width, to.width);
    record.scaleY = scale(from.height, to.height);
    record.scaleDepth = scale(from.depth, to.depth);
    record.sourceIsVolume = isVolume(source.texture);
    record.isScaled = 1;
    _samplers[0] = blitSampler(true);
    _context.makeRoom(blitResources);
    bindTexture(Slots::sourceTexture, source, usageRead);
    blitToTexture(UberBlit::scaledTextureToTexture, record, destination, {to.width, to.height},
                  &source, {});
}

void QSLBlitDispatchContext::copyBufferToTexture(const BlitImage& destination,
                                                 const BlitMemory& source, const BlitRows& rows,
                                                 const BlitRegion& region) {
    TextureBlitArguments record;
    record.texelBytes = rows.texelBytes;
    record.rowBytes = std::uint32_t(rows.rowBytes);
    record.format = rows.format.kernelCode;
    record.sourceIsBuffer = 1;
    _context.makeRoom(blitResources);
    bindBuffer(Slots::sourceBuffer, source, usageRead);
    blitToTexture(kernelForTexels(rows.format.kernelCode, destination.texture.params.pixelFormat),
                  record, destination, region, nullptr, rangeOfRows(source, rows, region));
}

void QSLBlitDispatchContext::fillTexture(const BlitImage& destination,
                                         std::span<const std::uint8_t> texel,
                                         const BlitFormat& format, const BlitRegion& region) {
    TextureBlitArguments record;
    record.format = format.kernelCode;
    record.sourceIsBuffer = 1;
    _context.makeRoom(blitResources);
    bindBuffer(Slots::sourceBuffer, copyOf(texel), usageRead);
    blitToTexture(kernelForTexels(format.kernelCode, destination.texture.params.pixelFormat),
                  record, destination, region, nullptr, {});
}

void QSLBlitDispatchContext::copyTextureToBuffer(const BlitMemory& destination,
                                                 const BlitImage& source, const BlitRows& rows,
                                                 const BlitRegion& region) {
    const BlitAccess access(nullptr, &source, rangeOfRows(destination, rows, region));
    if (access.waits(_tracker)) barrier();
    _context.makeRoom(blitResources);
    bindBuffer(Slots::destinationBuffer, destination, usageRead | usageWrite);
    bindTexture(Slots::sourceOfFormat(rows.format.kernelCode), source, usageRead);
    bindRecord(Slots::bufferRecord,
               TextureToBufferArguments{.x = region.sourceX,
                                        .y = region.sourceY,
                                        .slice = source.slice,
                                        .texelBytes = rows.texelBytes,
                                        .rowBytes = std::uint32_t(rows.rowBytes),
                                        .format = rows.format.kernelCode,
                                        .sourceIsVolume = isVolume(source.texture)});
    launch(UberBlit::toBuffer, {region.width, region.height, 1},
           {std::min(region.width, groupSide), std::min(region.height, groupSide), 1});
    _compressedTextures = {};
    if (access.isSparse) {
        barrier();
        _tracker.clear();
    }
}

void QSLBlitDispatchContext::clearMacroblocks(const FastClear& clear, const MacroblockArea& area,
                                              const BlitMemory& data, const BlitMemory& metadata) {
    // Which addresses the programs write follows from the compression.
    barrier();
    _tracker.clear();
    _context.makeRoom(blitResources);
    bindRecord(Slots::sourceBuffer, clear.arguments);
    auto& pipelines = *_context.common.device.driverPipelines;
    const auto run = [&](FastClearWord program, const BlitMemory& memory, std::uint32_t columns) {
        bindBuffer(Slots::destinationBuffer, memory, usageRead | usageWrite);
        launch(pipelines.fastClear(program), {columns, area.rows, 1},
               {std::min(columns, groupSide), std::min(area.rows, groupSide), 1});
    };
    run(FastClearWord{}.set<FastClearWord::Metadata>(), metadata,
        area.columns * clear.headersPerBlock);
    run(FastClearWord{}.set<FastClearWord::TexelSize>(clear.texelSize), data,
        area.columns * clear.threadsPerBlock);
    barrier();
}

// ---- Tensors

void QSLBlitDispatchContext::copyTensor(const BlitMemory& destination, const BlitMemory& source,
                                        const TensorCopy& copy) {
    if (_tracker.hasWrites()) barrier();
    _tracker.clear();
    _context.makeRoom(blitResources);
    bindBuffer(Slots::sourceBuffer, source, usageRead);
    bindBuffer(Slots::destinationBuffer, destination, usageRead | usageWrite);
    bindRecord(Slots::bufferRecord, copy.arguments);
    const auto& kernel = _context.common.device.driverPipelines->tensorBlit(0);
    const auto threads = std::uint32_t(copy.threads);
    launch(kernel, {threads, 1, 1}, {std::min(threads, kernel.variant->maximumThreads), 1, 1});
    barrier();
}

}  // namespace Zarn
