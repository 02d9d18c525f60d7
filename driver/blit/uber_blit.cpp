#include "driver/blit/uber_blit.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "driver/blit/fast_clear.h"
#include "driver/blit/tensor_copy.h"
#include "driver/common/bits.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compute/compute_context.h"
#include "driver/device/device.h"
#include "driver/programs/compute_variant.h"
#include "driver/resources/sampler.h"
#include "driver/resources/textures/compression_metadata.h"
#include "platform/gantrel/command_storage.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {
namespace {

using Slots = UberBlitSlots;

constexpr std::uint32_t usageRead = 1, usageWrite = 2;
constexpr std::uint64_t blitResources = 96;  ///< more than any blit needs
constexpr std::uint32_t groupSide = 32;      ///< most threads of a threadgroup in each direction

bool isVolume(const Texture& texture) {
    return texture.layout.dimension == ZarnHardwareTextureDimension::d3;
}

// ---- What a blit of a texture reads or writes

struct ImageRanges {
    GPUVirtualAddressRange data, metadata;

    explicit ImageRanges(const BlitImage& image)
        : data(levelRange(image.texture,
                          {.level = image.texture.params.baseLevel, .depthSlice = image.slice})),
          metadata(metadataRange(image.texture, {.level = image.texture.params.baseLevel,
                                                 .depthSlice = image.slice})) {}
};

// ---- Threads

/// Compressed and sparse textures are written in whole blocks.
MacroblockSize blockOf(const Texture& texture) {
    constexpr std::uint32_t least = 16;
    if (texture.isSparse()) return {least, least};
    if (texture.params.baseLevel >= texture.compressedLevelCount()) return {1, 1};
    const auto macroblock = texture.getMacroblockDimensions();
    return {std::max(macroblock.width, least), std::max(macroblock.height, least)};
}

struct DispatchSide {
    std::uint32_t grid, group, blocksOfGroup, offsetInBlock;

    DispatchSide(std::uint32_t start, std::uint32_t size, std::uint32_t block)
        : grid(roundUp(start + size, block) - start / block * block),
          group(std::min(grid, groupSide)),
          blocksOfGroup(roundUp(group, block)),
          offsetInBlock(start % block) {}
};

// ---- States

/// One level of one slice, as the kernel reads and writes it.
TextureRecord describeImage(const BlitImage& image) {
    const auto& texture = image.texture;
    const auto level = texture.params.baseLevel;
    const auto address = texture.gpuAddress() + image.slice * texture.extraDepthSliceBytes();
    auto state = texture.imageState();
    state[0] = ImageShape::fromRaw(state[0])
                   .set<ImageShape::FirstLevel>(level)
                   .set<ImageShape::LastLevel>(level)
                   .raw();
    state[1] = ImageMemory::fromRaw(state[1])
                   .set<ImageMemory::Address>(address)
                   .set<ImageMemory::Mipmapped>(texture.levelCount >= 2)
                   .raw();
    auto store = texture.pixelBackEndState();
    store[1] = StoreMemory::fromRaw(store[1]).set<StoreMemory::Address>(address).raw();
    return describeTexture(0, state, store);
}

/// Linear, and clamped to the edge.
SamplerRecord scalingSampler() {
    TLQSamplerDescriptor descriptor;
    descriptor.minFilter = descriptor.magFilter = TLQSamplerFilterLinear;
    descriptor.normalizedCoordinates = false;
    return {0, samplerStateFields(SamplerDescriptor(descriptor)).raw(), {}};
}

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

/// The kernel reads some formats through another slot.
std::uint32_t sourceSlotOf(std::uint32_t format) {
    constexpr std::uint32_t formats = 25;
    constexpr std::uint32_t inSecond =
        1u << 7 | 1u << 8 | 1u << 15 | 1u << 16 | 1u << 21 | 1u << 22;
    const bool isKnown = format >= 1 && format <= formats;
    return isKnown && !(inSecond >> format & 1) ? Slots::destinationTexture : Slots::sourceTexture;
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
                                    const ComputeSize& threads) {
    launch(_context.common.device.driverPipelines->uberBlit(kind), grid, threads);
}

void QSLBlitDispatchContext::launch(const ComputePipeline& kernel, const ComputeSize& grid,
                                    const ComputeSize& threads) {
    const auto array = [](const auto& entries) {
        return ArgumentSources::Array{entries.data(), std::uint32_t(sizeof entries)};
    };
    _context.executeKernelThreads(
        kernel,
        {{{ArgumentSources::Array{}, array(_buffers), array(_textures), array(_samplers)}},
         &_compressedTextures},
        grid, threads);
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
    // The largest element to which both sides are aligned at once.
    constexpr std::uint64_t largest = 16;
    const auto distance = (destination.address - source.address) | largest;
    blitCDMBuffer(destination, source, size, 1u << std::countr_zero(distance), 0);
}

void QSLBlitDispatchContext::fillBuffer(const BlitMemory& destination, std::uint64_t size,
                                        std::span<const std::uint8_t> pattern) {
    constexpr std::uint32_t elementBytes = 16;
    const auto repetitions = std::max<std::size_t>(elementBytes / pattern.size(), 1);
    blitCDMBuffer(destination, copyOf(pattern, repetitions), size, elementBytes,
                  std::uint32_t(pattern.size()));
}

/// Elements as far as the destination is aligned to them, and single bytes in front and behind.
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

    // A launch counts threads, and the kernel offsets, with 32 bits.
    constexpr std::uint64_t most = std::uint64_t(1) << 31;
    const auto start = destination.address;
    const auto head = std::min(size, alignUp(start, elementBytes) - start);
    const auto body = (size - head) & -std::uint64_t(elementBytes);
    const auto mostThreads = _context.common.device.driverPipelines->uberBlit(UberBlit::toBuffer)
                                 .variant->maximumThreads;
    const auto run = [&](std::uint64_t offset, std::uint64_t bytes, std::uint32_t element) {
        for (std::uint64_t done = 0; done < bytes; done += most) {
            const auto from = offset + done;
            const auto base = from / most * most;
            const auto inBase = std::uint32_t(from - base);
            _buffers[Slots::destinationBuffer] = start + base;
            _buffers[Slots::sourceBuffer] = source.address + (patternBytes ? 0 : base);
            bindRecord(Slots::bufferRecord, BufferBlitArguments{.sourceOffset = inBase,
                                                                .destinationOffset = inBase,
                                                                .elementBytes = element,
                                                                .patternBytes = patternBytes});
            const auto threads = std::uint32_t(std::min(bytes - done, most) / element);
            launch(UberBlit::toBuffer, {threads, 1, 1}, {std::min(threads, mostThreads), 1, 1});
        }
    };
    run(0, head, 1);
    run(head, body, elementBytes);
    run(head + body, size - head - body, 1);
}

// ---- Textures

void QSLBlitDispatchContext::blitToTexture(UberBlit kind, TextureBlitArguments record,
                                           const BlitImage& destination, const BlitRegion& region,
                                           const BlitImage* source,
                                           const GPUVirtualAddressRange& sourceRange) {
    const auto block = blockOf(destination.texture);
    const DispatchSide x(region.destinationX, region.width, block.width);
    const DispatchSide y(region.destinationY, region.height, block.height);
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
    _context.loader.imageWidth = x.blocksOfGroup;
    _context.loader.imageHeight = y.blocksOfGroup;

    // Nobody knows which pages of a sparse texture are the same.
    const bool isSparse = destination.texture.isSparse() || (source && source->texture.isSparse());
    if (isSparse) {
        if (_tracker.hasWrites()) barrier();
    } else {
        const ImageRanges written(destination);
        BlitUtil::ResourceOverlappingTracker::Access data{sourceRange, written.data};
        BlitUtil::ResourceOverlappingTracker::Access metadata{{}, written.metadata};
        if (source) {
            const ImageRanges read(*source);
            data.read = read.data;
            metadata.read = read.metadata;
        }
        if (_tracker.checkDependentBlits(data, metadata)) barrier();
    }
    bindRecord(Slots::textureRecord, record);
    bindTexture(Slots::destinationTexture, destination, usageRead | usageWrite);
    launch(kind, {x.grid, y.grid, 1}, {x.group, y.group, 1});
    _compressedTextures = {};
    if (isSparse) {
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
    _samplers[0] = scalingSampler();
    _context.makeRoom(blitResources);
    bindTexture(Slots::sourceTexture, source, usageRead);
    blitToTexture(UberBlit::scaledTextureToTexture, record, destination, {to.width, to.height},
                  &source, {});
}

namespace {

GPUVirtualAddressRange rangeOfRows(const BlitMemory& memory, const BlitRows& rows,
                                   const BlitRegion& region) {
    return {memory.address, region.height < 2 ? std::uint64_t(rows.texelBytes) * region.width
                                              : rows.rowBytes * region.height};
}

}  // namespace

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
    const bool isSparse = source.texture.isSparse();
    const ImageRanges read(source);
    if (isSparse ? _tracker.hasWrites()
                 : _tracker.checkDependentBlits({read.data, rangeOfRows(destination, rows, region)},
                                                {read.metadata, {}})) {
        barrier();
    }
    _context.makeRoom(blitResources);
    bindBuffer(Slots::destinationBuffer, destination, usageRead | usageWrite);
    bindTexture(sourceSlotOf(rows.format.kernelCode), source, usageRead);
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
    if (isSparse) {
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
        launch(pipelines.fastClear(program.set<FastClearWord::Compute>()), {columns, area.rows, 1},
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
