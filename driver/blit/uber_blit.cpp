/*
 * Runs fills, copies, texture blits, fast clears, tensor copies and blits of indirect commands as
 * compute dispatches in the stream of a ComputeContext. Each kind of blit writes addresses,
 * texture records and a small argument record into the tables _buffers, _textures and _samplers,
 * picks a kernel and ends in the one launch that hands those tables to the context. The tables are
 * members, so entries that a blit does not set keep what an earlier one left there. Around the
 * launches stand beginSeen and endSeen, which place barriers and take back those that turn out to
 * be needless.
 */
#include "driver/blit/uber_blit.h"

#include <algorithm>
#include <utility>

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

/// The kernel that converts does it for all texels that are not signed.
UberBlit kernelForTexels(std::uint32_t format, std::uint64_t pixelFormat) {
    // Both lists decide: code 9 with pixel format 63 converts, code 9 with pixel format 62 does
    // not, and code 7 does not convert whatever its pixel format is.
    constexpr std::uint8_t converted[] = {1,  2,  3,  4,  5,  6,  9,  10, 11, 12,
                                          13, 14, 17, 18, 19, 20, 23, 24, 25};
    constexpr std::uint16_t kept[] = {10, 12, 22, 32, 62, 72, 112, 576, 578, 603, 605};
    // The value stays 64 bits wide, so that a large pixel format cannot be cut down to one that
    // happens to be in a list.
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
    // The slot receives only the GPU address of a copy, so `value` may be a temporary that is gone
    // before the kernel runs.
    const auto room = _context.allocateDataBuffer(sizeof value);
    std::memcpy(room.cpu, &value, sizeof value);
    _buffers[slot] = room.gpu;
}

// The copy lies in the same memory as the argument records, hence their resource is returned with
// it and callers can treat it like other blit memory.
BlitMemory QSLBlitDispatchContext::copyOf(std::span<const std::uint8_t> bytes) {
    const auto room = _context.allocateDataBuffer(bytes.size());
    std::copy(bytes.begin(), bytes.end(), room.cpu);
    return {_context.recordsResource(), room.gpu};
}

// Slots come in pairs: a volume goes to the one behind `slot`, because the bool adds 1. The volume
// flag in the argument record must come from the same texture, or the kernel would look at the
// wrong one of the two.
void QSLBlitDispatchContext::bindTexture(std::uint32_t slot, const BlitImage& image) {
    const auto place = slot + image.texture->isVolume();
    _textures[place] = describeImage(image);
    if (image->compressedLevelCount() != 0) _compressedTextures.add(place);
}

void QSLBlitDispatchContext::makeRoom() { _context.makeRoom(blitResources); }

void QSLBlitDispatchContext::use(GantrelTellanResource& resource, std::uint32_t usage) {
    _context.useResource(resource, usage);
}

void QSLBlitDispatchContext::useSamples(GantrelTellanResource& samples) {
    useSampleBuffer(_context.common, samples);
}

const ComputePipeline& QSLBlitDispatchContext::kernelOf(UberBlit kind) const {
    return _context.common.device.driverPipelines->uberBlit(kind);
}

// All specific launches end here. The tables go over whole, with their size in bytes, and the
// first of the four stays empty. The mask of compressed textures goes by address, so it must be
// complete before the call and may be reset only after it.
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

void QSLBlitDispatchContext::trace(EncoderEvent event) const { _context.trace(event); }

// Reserving zero bytes takes no room and gives the place where the next command will be written.
// The type makes `last + 1` mean the end of one synchronise command.
Synchronise* QSLBlitDispatchContext::endOfStream() const {
    return reinterpret_cast<Synchronise*>(_context.common.buffers.reserve(_context.stream, 0).cpu);
}

/// Of blits that follow each other directly, only the last one needs its barrier, unless they
/// depend on each other.
void QSLBlitDispatchContext::beginSeen(Accesses accesses, const BlitUtil::WrittenPart& part) {
    // The exchange forgets the old barrier at once, so that it is considered for removal by one
    // blit only. If the stream ends right behind it, nothing was encoded since: an independent
    // blit overwrites it with `nothing` and relies on the barrier that its own endSeen adds for
    // both. A dependent blit leaves it in place. In any other case, and always with tracked
    // buffers, where no barrier is remembered, waitFor decides.
    auto* const last = std::exchange(_barrierForDispatches, nullptr);
    const bool isInFront = last && last + 1 == endOfStream();
    if (!isInFront) return waitFor(accesses, part);
    if (!_tracker.checkDependentBlits(accesses, part)) *last = synchronise::nothing;
}

// With tracked order there is no barrier here, as waitFor puts one in front of a later blit if
// needed. Otherwise the barrier just encoded is the last command, one Synchronise before the end.
// It is not remembered while substreams are being recorded, so beginSeen will not overwrite one
// written then.
void QSLBlitDispatchContext::endSeen() {
    if (_bufferOrder == BufferOrder::tracked) return;
    barrier();
    if (!_context.substreams.isRecording()) _barrierForDispatches = endOfStream() - 1;
}

BlitMemory QSLBlitDispatchContext::allocateBounceBuffer(std::uint64_t bytes) {
    return makeBounceBuffer(_context.common, bytes);
}

// ---- Buffers

BlitMemory QSLBlitDispatchContext::patternFor(const BlitMemory&,
                                              std::span<const std::uint8_t> pattern) {
    // Repeats the pattern until it fills the largest element: of 4 pattern bytes, byte 5 of the
    // element is pattern[1]. The pattern must not be empty, since its size is the divisor.
    std::array<std::uint8_t, mostElementBytes> element;
    for (std::size_t i = 0; i < element.size(); ++i) element[i] = pattern[i % pattern.size()];
    return copyOf(element);
}

void QSLBlitDispatchContext::launch(const BufferBlit& blit, std::uint64_t offset,
                                    std::uint32_t elements, std::uint32_t elementBytes) {
    // Addresses move by whole multiples of mostBytesOfLaunch and the record carries the rest,
    // which keeps the offset within 32 bits. Were the limit 1000, offset 2500 would give base 2000
    // and 500 in the record. Source and destination advance alike.
    const auto base = offset / mostBytesOfLaunch * mostBytesOfLaunch;
    const auto inBase = std::uint32_t(offset - base);
    _buffers[Slots::destinationBuffer] = blit.destination.address + base;
    _buffers[Slots::sourceBuffer] = blit.sourceAt(base);
    bindRecord(Slots::bufferRecord, BufferBlitArguments{.sourceOffset = inBase,
                                                        .destinationOffset = inBase,
                                                        .elementBytes = elementBytes,
                                                        .patternBytes = blit.patternBytes});
    const auto& kernel = kernelOf(UberBlit::toBuffer);
    // A group is never wider than the grid: 10 elements with a maximum of 64 threads make one
    // group of 10.
    launch(kernel, {elements, 1, 1}, {std::min(elements, kernel.variant->maximumThreads), 1, 1});
}

void QSLBlitDispatchContext::launch(const BlitElement& destination, const BlitElement& source,
                                    std::uint32_t elementBytes) {
    // The slots hold the start of each memory. Where the element lies is left to the offsets and
    // flags in the record, and a single thread copies it.
    _buffers[Slots::sourceBuffer] = source.memory.address;
    _buffers[Slots::destinationBuffer] = destination.memory.address;
    bindRecord(Slots::bufferRecord,
               MipTailBlitArguments{source.offsetInPage, destination.offsetInPage, elementBytes,
                                    source.isInPage, destination.isInPage});
    launch(kernelOf(UberBlit::sparseMipTail), {1, 1, 1}, {1, 1, 1});
}

// ---- Textures

void QSLBlitDispatchContext::launch(const Blit& blit) {
    const auto& [destination, source, region, format, rows, texel, samples, isScaled] = blit;
    // Without a destination texture the rows in memory are the destination. Behind this line a
    // missing source texture means that the rows are the source.
    if (!destination) return launchToBuffer(blit);
    const auto& kernel =
        kernelOf(isScaled ? UberBlit::scaledTextureToTexture
                 : source ? UberBlit::textureToTexture
                          : kernelForTexels(format.kernelCode, destination->params.pixelFormat));
    const TexelThreads threads(*destination.texture, region);
    const auto group = threads.groupOf(kernel.variant->maximumThreads, {destination, source});
    // The group's share of texels is rounded up to whole blocks: a group 6 wide with blocks of 4
    // keeps 8 texels. The same size goes into the record and to launch, so the kernel's layout
    // agrees with the memory it gets.
    const ComputeSize image{roundUp(group.x, threads.block.x), roundUp(group.y, threads.block.y),
                            1};
    TextureBlitArguments record{.x = region.destinationX,
                                .y = region.destinationY,
                                .blockX = threads.xInBlock,
                                .blockY = threads.yInBlock,
                                .width = region.width,
                                .height = region.height,
                                .groupWidth = image.x,
                                .groupHeight = image.y,
                                .slice = destination.slice,
                                .destinationIsVolume = destination.texture->isVolume(),
                                .isScaled = isScaled};
    if (source) {
        record.sourceX = region.sourceX;
        record.sourceY = region.sourceY;
        // A scaled blit passes the slice of the destination, together with scaleDepth below.
        // Otherwise the source has a slice of its own.
        record.sourceSlice = isScaled ? destination.slice : source.slice;
        record.sourceIsVolume = source.texture->isVolume();
        bindTexture(Slots::sourceTexture, source);
    } else {
        record.texelBytes = rows.texelBytes;
        record.rowBytes = std::uint32_t(rows.rowBytes);
        record.format = format.kernelCode;
        record.sourceIsBuffer = 1;
        _buffers[Slots::sourceBuffer] = rows.start.address;
    }
    // Only the scaled kernel gets scales and a sampler. For the others the scales in the record
    // keep their initial values.
    if (isScaled) {
        const BlitScale scale(blit);
        record.scaleX = scale.x;
        record.scaleY = scale.y;
        record.scaleDepth = scale.depth;
        _samplers[0] = blitSampler(true);
    }
    bindRecord(Slots::textureRecord, record);
    bindTexture(Slots::destinationTexture, destination);
    launch(kernel, threads.grid, group, image);
    // The next blit starts with an empty mask, otherwise slots of this one would still count as
    // compressed.
    _compressedTextures = {};
}

void QSLBlitDispatchContext::launchToBuffer(const Blit& blit) {
    const auto& [destination, source, region, format, rows, texel, samples, isScaled] = blit;
    // Shares the toBuffer kernel and the record slot with buffer blits, but the record has another
    // type. The texture's slot depends on the format's kernel code, and bindTexture adds 1 for a
    // volume.
    _buffers[Slots::destinationBuffer] = rows.start.address;
    bindTexture(Slots::sourceOfFormat(format.kernelCode), source);
    bindRecord(Slots::bufferRecord,
               TextureToBufferArguments{.x = region.sourceX,
                                        .y = region.sourceY,
                                        .slice = source.slice,
                                        .texelBytes = rows.texelBytes,
                                        .rowBytes = std::uint32_t(rows.rowBytes),
                                        .format = format.kernelCode,
                                        .sourceIsVolume = source.texture->isVolume()});
    const auto& kernel = kernelOf(UberBlit::toBuffer);
    const TexelThreads threads(region.width, region.height);
    launch(kernel, threads.grid, threads.groupOf(kernel.variant->maximumThreads));
    _compressedTextures = {};
}

void QSLBlitDispatchContext::launch(FastClearWord program, const BlitMemory& arguments,
                                    const BlitMemory& memory, const ComputeSize& grid) {
    // No record is bound: the caller's arguments are already in GPU memory and take the source
    // slot.
    _buffers[Slots::sourceBuffer] = arguments.address;
    _buffers[Slots::destinationBuffer] = memory.address;
    const auto& kernel = _context.common.device.driverPipelines->fastClear(program);
    launch(kernel, grid, TexelThreads(grid.x, grid.y).groupOf(kernel.variant->maximumThreads));
}

// ---- Tensors

void QSLBlitDispatchContext::copyTensor(const BlitMemory& destination, const BlitMemory& source,
                                        const TensorCopy& copy) {
    makeRoom();
    use(*source.resource, resourceUsageRead);
    use(*destination.resource, resourceUsageReadWrite);
    // The ranges of a TensorCopy count from the start of its tensor. The tracker compares
    // addresses, so offset 64 in a tensor at 4096 becomes 4160. The range comes by value, which
    // leaves `copy` unchanged.
    const auto in = [](const BlitMemory& tensor, GPUVirtualAddressRange range) {
        range.start += tensor.address;
        return range;
    };
    const BlitUtil::ResourceOverlappingTracker::Access access{in(source, copy.source),
                                                              in(destination, copy.destination)};
    beginSeen({&access, 1}, {});
    _buffers[Slots::sourceBuffer] = source.address;
    _buffers[Slots::destinationBuffer] = destination.address;
    bindRecord(Slots::bufferRecord, copy.arguments);
    const auto& kernel = _context.common.device.driverPipelines->tensorBlit(0);
    const auto threads = std::uint32_t(copy.threads);
    launch(kernel, {threads, 1, 1}, {std::min(threads, kernel.variant->maximumThreads), 1, 1});
    endSeen();
}

// ---- Indirect command buffers

void QSLBlitDispatchContext::blitICBCommon(const BlitMemory& commands, const BlitMemory& source,
                                           const IndirectBlitArguments& record,
                                           std::uint32_t count) {
    makeRoom();
    use(*commands.resource, resourceUsageReadWrite);
    // A blit may have no source. Its range below then has length 0 and cannot overlap anything.
    if (source.resource) use(*source.resource, resourceUsageRead);
    // No other blit touches this memory, so that a byte of it can stand for each command.
    const BlitUtil::ResourceOverlappingTracker::Access access{
        {source.address + record.sourceFirst, source.resource ? count : 0},
        {commands.address + record.first, count}};
    // Commands 8 to 11 are tracked as the bytes 8 to 11 behind the buffer's address, so a blit
    // that begins at command 12 does not depend on them. The slots below get the plain addresses,
    // as the record already holds the first indices.
    beginSeen({&access, 1}, {});
    _buffers[IndirectBlitSlots::commands] = commands.address;
    _buffers[IndirectBlitSlots::source] = source.address;
    bindRecord(IndirectBlitSlots::record, record);
    const auto& kernel = kernelOf(UberBlit::indirectCommands);
    launch(kernel, {count, 1, 1}, {std::min(count, kernel.variant->maximumThreads), 1, 1});
    endSeen();
}

}  // namespace Zarn
