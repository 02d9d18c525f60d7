/// How hardware blits map the pages of sparse textures.
#include <algorithm>
#include <new>
#include <tuple>

#include "driver/blit/hardware_launch.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/device/device.h"
#include "driver/hardware/compute_words.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/command_queue.h"

namespace Zarn::Fenwo {
namespace {

using Kind = eZarnSparseTextureDispatchType;
using Slots = SparseProgramSlots;

template <class Record>
std::span<const std::uint8_t> bytesOf(const Record& record) {
    return {reinterpret_cast<const std::uint8_t*>(&record), sizeof record};
}

}  // namespace

/// What a texture blit needs to see of mappings before it in the same record.
void BlitDispatchContext::setupSparseStateForCompute(bool isSparse) {
    if (_hasMapped) {
        _common.buffers.writeStream(poolComputeStream, synchronise::sparseTexturesMapped);
    }
    _hasMapped = false;
    _usesSparseTextures |= isSparse;
}

void BlitDispatchContext::sparseTexture(const SparseTextureCommand& command) {
    const TracedBlit traced(_common, _encoderIdentifier);
    const auto& counters = command.counters.memory;
    const bool writes = command.kind != Kind::counters || command.counters.reset;
    const auto& target = command.destination;
    const auto requests = sparseTextureRequests(command);
    for (const auto& request : requests) {
        openRecord();
        waitForAll();
        use(command.place.texture, writes ? usageRead | usageWrite : usageRead);
        if (target) use(target->texture, usageRead | usageWrite);
        if (counters.resource) use(*counters.resource, usageRead | usageWrite);
        _usesSparseTextures = true;
        if (command.heap) {
            mapToHeap(request);
        } else {
            addToBatch(command, request);
        }
    }
    if (target && !command.heap && !requests.empty()) moveHeaders(command);
}

namespace {

/// A region of pages, in macroblocks of the level.
struct HeaderRegion {
    HeaderRegion(const BlitTexturePlace& place, std::uint32_t level, const TLQSize& pages,
                 bool isTail) {
        const auto& texture = place.impl();
        const auto block = texture.getMacroblockDimensions();
        const auto size = texture.levelSize(level);
        whole = {divideUp(size.width, block.width), divideUp(size.height, block.height)};
        end = whole;
        if (isTail) return;
        const auto [width, height, depth] = texture.sparseTile;
        start = {std::uint32_t(divideUp(place.origin.x * width, block.width)),
                 std::uint32_t(divideUp(place.origin.y * height, block.height))};
        const auto right = (place.origin.x + pages.width) * width;
        const auto bottom = (place.origin.y + pages.height) * height;
        if (right < size.width) end.columns = std::uint32_t(right / block.width);
        if (bottom < size.height) end.rows = std::uint32_t(bottom / block.height);
    }
    std::uint32_t columns() const { return end.columns - std::min(start.columns, end.columns); }
    std::uint32_t rows() const { return end.rows - std::min(start.rows, end.rows); }

    HeaderCopyArguments::Pair whole, start, end;
};

TexturePlace headersAt(const BlitTexturePlace& place, std::uint32_t level, std::uint32_t slice) {
    return {place.slice, level, std::uint32_t(place.origin.z) + slice, place.plane};
}

}  // namespace

/// Headers of compressed macroblocks are no part of the pages.
void BlitDispatchContext::moveHeaders(const SparseTextureCommand& command) {
    const auto& [from, to] = std::tie(command.place, *command.destination);
    const auto &source = from.impl(), &destination = to.impl();
    const auto compressed =
        std::min(source.compressedLevelCount(), destination.compressedLevelCount());
    const bool isTail = from.layoutLevel() == source.firstMipInTail(true);
    const auto last = isTail ? source.levelCount : from.layoutLevel() + 1;
    for (auto level = from.layoutLevel(); level < std::min(last, compressed); ++level) {
        const auto into = to.layoutLevel() + (level - from.layoutLevel());
        if (into >= compressed) break;
        const HeaderRegion read(from, level, command.size, isTail);
        const HeaderRegion written(to, into, command.size, isTail);
        const auto columns = std::min(read.columns(), written.columns());
        const auto rows = std::min(read.rows(), written.rows());
        if (columns == 0 || rows == 0) continue;
        const HeaderCopyArguments arguments{.sourceLevel = read.whole,
                                            .destinationLevel = written.whole,
                                            .source = read.start,
                                            .destination = written.start,
                                            .isLargeInterchange = source.isLargeMacroblock()};
        openRecord();
        use(from.texture, usageRead);
        use(to.texture, usageRead | usageWrite);
        Tables tables;
        tables.arguments.buffers[0] = copyOf(bytesOf(arguments)).address;
        tables.setThreads({columns, rows, 1}, {groupSide, 1, 1});
        const auto depth = isVolume(source) ? std::uint32_t(command.size.depth) : 1;
        for (std::uint32_t i = 0; i < depth; ++i) {
            tables.arguments.buffers[1] = metadataRange(destination, headersAt(to, into, i)).start;
            tables.arguments.buffers[2] = metadataRange(source, headersAt(from, level, i)).start;
            launch(_common.device.driverPipelines->copyHeaders(), tables);
        }
    }
    barrier();
}

// ---- Batches

void BlitDispatchContext::addToBatch(const SparseTextureCommand& command,
                                     const SparseTextureRequest& request) {
    using Record = ZarnSparseTextureConstInputs;
    const auto room = _common.buffers.allocate(poolSparseBindings, sizeof(Record), alignof(Record));
    auto& record = *new (room.cpu) Record(request.source);
    if (command.kind == Kind::move)
        record.destination = copyOf(bytesOf(request.destination)).address;
    const auto join = [&] {
        return _sparseBatch.tryCoalesce(command.kind, record, room.gpu, request.destination);
    };
    if (!join()) {
        dispatchCoalescedSparseTextureShaderBatch();
        join();
    }
    if (_sparseBatch.overlapsItself()) dispatchCoalescedSparseTextureShaderBatch();
}

void BlitDispatchContext::dispatchCoalescedSparseTextureShaderBatch() {
    const auto count = _sparseBatch.count();
    if (count == 0) return;
    Tables tables;
    tables.arguments.buffers[Slots::requests] = _sparseBatch.address();
    if (_sparseBatch.kind() == Kind::counters) {
        const auto columns = _sparseBatch.columns(), rows = _sparseBatch.rows();
        _common.buffers.writeStream(poolComputeStream, synchronise::sparseTextures);
        tables.setThreads({columns, rows, count},
                          {std::min(columns, groupSide), std::min(rows, groupSide), 1});
        launchMapping(SparseProgram::countPages, tables);
    } else {
        if (_sparseBatch.kind() == Kind::map) {
            const SparseTileTotal total{.pages = _sparseBatch.pages()};
            const auto room =
                _common.buffers.allocate(poolArguments, sizeof total, alignof(std::uint64_t));
            std::memcpy(room.cpu, &total, sizeof total);
            _sparseBatch.firstRecord().tileTotal = room.gpu;
        }
        tables.arguments.buffers[Slots::batchCount] =
            copyOf(bytesOf(SparseBatchCount{count})).address;
        tables.setThreads({groupSide, groupSide, count}, {groupSide, groupSide, 1});
        launchMapping(SparseProgram::mapPages, tables);
        _hasMapped = true;
    }
    _sparseBatch.clear();
}

void BlitDispatchContext::launchMapping(SparseProgram program, Tables& tables,
                                        std::uint32_t extraMemory) {
    launch(_common.device.driverPipelines->sparseTextures(program), tables, extraMemory);
    barrier();
    _body->sparseKernels = 1;
}

// ---- Requests that run alone

void BlitDispatchContext::mapToHeap(const SparseTextureRequest& request) {
    dispatchCoalescedSparseTextureShaderBatch();
    auto record = request.source;
    if (record.moves) record.destination = copyOf(bytesOf(request.destination)).address;
    Tables tables;
    tables.arguments.buffers[Slots::requests] = copyOf(bytesOf(record)).address;
    // A single threadgroup can read all entries before it writes the first.
    const bool overlaps = record.overlap != SparseOverlap::none;
    const ComputeSize all{record.columns, record.rows, 1}, group{groupSide, groupSide, 1};
    tables.setThreads(overlaps ? group : all,
                      {std::min(all.x, groupSide), std::min(all.y, groupSide), 1});
    launchMapping(SparseProgram::mapToHeap, tables,
                  overlaps ? groupSide * groupSide * sizeof(SparsePageEntry) : 0);
    _hasMapped = true;
}

void BlitDispatchContext::sparseTextureIndirect(ZarnFenworFamilyTexture& texture,
                                                std::uint64_t mode, const BlitMemory& arguments) {
    const auto& impl = *texture.impl();
    if (impl.sparseTier != SparseTier::pageTable) return;
    const TracedBlit traced(_common, _encoderIdentifier);
    beginComputePassIfNeeded();
    waitForAll();
    use(texture, usageRead | usageWrite);
    use(*arguments.resource, usageRead);

    const auto description = impl.describe();
    SparseTextureRecord record{};
    record.pageBytes = description.sparsePageBytes;
    record.width = description.width;
    record.height = description.height;
    record.depth = description.depth;
    record.blockWidth = description.blockWidth;
    record.blockHeight = description.blockHeight;
    record.elementBytes = description.bytesPerElement * description.sampleCount;
    record.levelCount = description.levelCount;
    record.firstLevelBelowPage = description.firstMipInTail;
    record.firstLevelInTail = description.firstMipInTailAlt;
    record.tailBytes = std::uint32_t(description.tailSize);
    record.mode = std::uint32_t(mode);
    record.powerOfTwoLevels = description.powerOfTwoLevels;
    record.isVolume = isVolume(impl);
    record.one = 1;
    record.freePages = description.freePageRing;
    record.pageTable = description.gpuAddress;

    constexpr ComputeSize threads{32, 16, 1};
    constexpr std::uint32_t workBytes = 4100;  // of the threadgroup, beside what its threads have
    Tables tables;
    tables.arguments.buffers[Slots::scratch] =
        copyOf(bytesOf(ZarnSparseTextureConstInputs{})).address;
    tables.arguments.buffers[Slots::texture] = copyOf(bytesOf(record)).address;
    tables.arguments.buffers[Slots::arguments] = arguments.address;
    tables.setThreads(threads, threads);
    launchMapping(SparseProgram::fromBuffer, tables, workBytes);
    _usesSparseTextures = _hasMapped = true;
}

}  // namespace Zarn::Fenwo
