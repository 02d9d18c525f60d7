/// How hardware blits map the pages of sparse textures.
#include <algorithm>
#include <new>

#include "driver/blit/hardware_launch.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/device/device.h"
#include "driver/hardware/compute_words.h"
#include "driver/programs/compute_variant.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/runtime/within.h"

namespace Zarn::Fenwo {
namespace {

using Kind = eZarnSparseTextureDispatchType;
using Slots = SparseProgramSlots;

// The span points into the record itself. Calls here hand it straight to copyOf, so even a
// temporary lasts until that call returns.
template <class Record>
std::span<const std::uint8_t> bytesOf(const Record& record) {
    return {reinterpret_cast<const std::uint8_t*>(&record), sizeof record};
}

}  // namespace

/// What a texture blit needs to see of mappings before it in the same record.
void BlitDispatchContext::setupSparseStateForCompute(bool isSparse) {
    // A mapping launched earlier leaves _hasMapped set. The first setup after it writes the
    // synchronisation and clears the flag, so later blits write none until something is mapped
    // again.
    if (_hasMapped) {
        _common.buffers.writeStream(poolComputeStream, synchronise::sparseTexturesMapped);
    }
    _hasMapped = false;
    // Only ever added to here: one blit with a sparse texture is enough, and a later one without
    // must not take it back.
    _usesSparseTextures |= isSparse;
}

// Returns the plan's fault text before any record is opened, or null. Requests with a heap are
// launched alone by mapToHeap, the others are gathered by addToBatch, and header copies follow
// once all requests were handed on.
const char* BlitDispatchContext::sparseTexture(const SparseTextureCommand& command) {
    const TracedBlit traced(*this);
    const auto plan = planSparseTexture(command);
    if (plan.fault) return plan.fault;
    const auto& counters = command.counters;
    // Counters that are read without a reset leave the pages' texture unchanged, so it is declared
    // as read. Every other command may write it.
    const bool writes = command.kind != Kind::counters || counters.reset;
    auto* const target = command.destination.texture;
    for (const auto& request : plan.requests) {
        openRecord();
        waitForAll();
        use(*command.pages.texture, writes ? resourceUsageReadWrite : resourceUsageRead);
        if (target) use(*target, resourceUsageReadWrite);
        if (counters.buffer) use(*counters.buffer, resourceUsageReadWrite);
        _usesSparseTextures = true;
        if (command.heap) {
            mapToHeap(request);
        } else {
            addToBatch(command, request);
        }
    }
    for (const auto& copy : plan.headers) {
        // Header copies need a destination texture: target is dereferenced here, while the loop
        // above accepts null.
        openRecord();
        use(*command.pages.texture, resourceUsageRead);
        use(*target, resourceUsageReadWrite);
        copyHeaders(copy);
    }
    return nullptr;
}

void BlitDispatchContext::copyHeaders(const SparseHeaderCopy& copy) {
    Tables tables;
    tables.arguments.buffers[0] = copyOf(bytesOf(copy.arguments)).address;
    tables.arguments.buffers[1] = copy.destination.start;
    tables.arguments.buffers[2] = copy.source.start;
    tables.setThreads({copy.columns, copy.rows, 1}, {groupSide, 1, 1});
    // Both ranges are known, so the copy waits by range where the requests above wait for
    // everything. This has to come before the launch that it protects.
    const BlitUtil::ResourceOverlappingTracker::Access access{copy.source, copy.destination};
    waitFor({&access, 1});
    launch(_common.device.driverPipelines->copyHeaders(), tables);
}

// ---- Batches

void BlitDispatchContext::addToBatch(const SparseTextureCommand& command,
                                     const SparseTextureRequest& request) {
    using Record = ZarnSparseTextureConstInputs;
    // A batch is launched with one address and a count. The request is therefore built in place in
    // the pool for sparse bindings, and its GPU address goes to tryCoalesce along with it.
    const auto room = _common.buffers.allocate(poolSparseBindings, sizeof(Record), alignof(Record));
    auto& record = *new (room.cpu) Record(request.source);
    // Only a move has a second set of pages. They are copied to memory of their own, and the
    // request holds the address.
    if (command.kind == Kind::move)
        record.destination = copyOf(bytesOf(request.destination)).address;
    const auto join = [&] {
        return _sparseBatch.tryCoalesce(command.kind, record, room.gpu, request.destination);
    };
    // A refusal means that the request does not fit the waiting batch. Launching that batch
    // empties it, and the second join starts a new one. Its result is not looked at, so an empty
    // batch has to take whatever request comes.
    if (!join()) {
        dispatchCoalescedSparseTextureShaderBatch();
        join();
    }
    // Launched at once, so that no further request joins a batch whose own ranges already overlap.
    if (_sparseBatch.overlapsItself()) dispatchCoalescedSparseTextureShaderBatch();
}

// Launches what addToBatch has gathered, as one dispatch. An empty batch records nothing, so
// callers need not ask first. Kind, address and extent are read from the batch, which is why it is
// cleared last.
void BlitDispatchContext::dispatchCoalescedSparseTextureShaderBatch() {
    const auto count = _sparseBatch.count();
    if (count == 0) return;
    Tables tables;
    tables.arguments.buffers[Slots::requests] = _sparseBatch.address();
    if (_sparseBatch.kind() == Kind::counters) {
        // One thread for each page of each request: 5 columns, 3 rows and 4 requests make 60
        // threads, with z telling the requests apart. One extent serves the whole batch, so its
        // requests must share it.
        const auto columns = _sparseBatch.columns(), rows = _sparseBatch.rows();
        _common.buffers.writeStream(poolComputeStream, synchronise::sparseTextures);
        tables.setThreads({columns, rows, count},
                          {std::min(columns, groupSide), std::min(rows, groupSide), 1});
        launchMapping(SparseProgram::countPages, tables);
    } else {
        if (_sparseBatch.kind() == Kind::map) {
            // The page total of the whole batch is known only now that nothing more can join. It
            // is written once and reached through the first record alone, which has to be patched
            // before the launch.
            const SparseTileTotal total{.pages = _sparseBatch.pages()};
            const auto room =
                _common.buffers.allocate(poolArguments, sizeof total, alignof(std::uint64_t));
            std::memcpy(room.cpu, &total, sizeof total);
            _sparseBatch.firstRecord().tileTotal = room.gpu;
        }
        tables.arguments.buffers[Slots::batchCount] =
            copyOf(bytesOf(SparseBatchCount{count})).address;
        // One full threadgroup for each request, whatever its extent: three requests make three
        // groups of groupSide by groupSide threads.
        tables.setThreads({groupSide, groupSide, count}, {groupSide, groupSide, 1});
        launchMapping(SparseProgram::mapPages, tables);
        // Makes the next setupSparseStateForCompute synchronise. Counting does not set it, as it
        // maps nothing.
        _hasMapped = true;
    }
    _sparseBatch.clear();
}

// Common end of all sparse launches. Work memory comes on top of what the variant itself declares,
// and the barrier follows the launch so that the next dispatch is ordered behind it.
void BlitDispatchContext::launchMapping(SparseProgram program, Tables& tables,
                                        std::uint32_t workMemory, std::uint32_t extraMemory) {
    const auto& pipeline = _common.device.driverPipelines->sparseTextures(program);
    launch(pipeline, tables, pipeline.variant->staticThreadgroupMemory + workMemory, extraMemory);
    barrier();
    _body->sparseKernels = 1;
}

// ---- Requests that run alone

void BlitDispatchContext::mapToHeap(const SparseTextureRequest& request) {
    // Requests that were gathered earlier go first, or this one would overtake them.
    dispatchCoalescedSparseTextureShaderBatch();
    // A copy, because the address of the destination is filled in below and the plan's request is
    // constant.
    auto record = request.source;
    if (record.moves) record.destination = copyOf(bytesOf(request.destination)).address;
    Tables tables;
    tables.arguments.buffers[Slots::requests] = copyOf(bytesOf(record)).address;
    // A single threadgroup can read all entries before it writes the first.
    const bool overlaps = record.overlap != SparseOverlap::none;
    const ComputeSize all{record.columns, record.rows, 1}, group{groupSide, groupSide, 1};
    tables.setThreads(overlaps ? group : all,
                      {std::min(all.x, groupSide), std::min(all.y, groupSide), 1});
    launchMapping(SparseProgram::mapToHeap, tables, 0,
                  overlaps ? groupSide * groupSide * sizeof(SparsePageEntry) : 0);
    _hasMapped = true;
}

// Checks everything before it records, and returns the text of the first fault or null. The plan
// made here serves only to find faults; its requests are dropped.
const char* BlitDispatchContext::sparseTextureIndirect(GantrelTellanTexture* texture,
                                                       std::uint64_t mode,
                                                       GantrelTellanBuffer* buffer,
                                                       std::uint64_t offset) {
    // Which pages are meant, the program finds out: any level will do here.
    if (const auto* const fault =
            planSparseTexture({.kind = sparseDispatchOf(mode), .pages = {texture}, .size = {}})
                .fault) {
        return fault;
    }
    const auto& impl = *static_cast<ZarnFenworFamilyTexture&>(*texture).impl();
    // The program counts levels from the texture's first one, whatever the view shows.
    if (impl.params.baseLevel != 0) return "The view begins behind the first level";
    // The arguments are read when the program runs. Only their place can be checked now: the whole
    // structure has to lie inside the buffer.
    if (!buffer ||
        !platform::isWithin(offset, sizeof(TLQSparseMappingArguments), buffer->length())) {
        return "The buffer ends before";
    }
    const TracedBlit traced(*this);
    beginComputePassIfNeeded();
    // Which pages are touched is decided by the buffer's contents, so there are no ranges to wait
    // for.
    waitForAll();
    use(*texture, resourceUsageReadWrite);
    use(*buffer, resourceUsageRead);

    const auto description = impl.describe();
    SparseTextureRecord record{};
    record.pageBytes = description.sparsePageBytes;
    record.width = description.width;
    record.height = description.height;
    record.depth = description.depth;
    record.blockWidth = description.blockWidth;
    record.blockHeight = description.blockHeight;
    // Counts all samples: 4 bytes with 4 samples give 16.
    record.elementBytes = description.bytesPerElement * description.sampleCount;
    record.levelCount = description.levelCount;
    record.firstLevelBelowPage = description.firstMipInTail;
    record.firstLevelInTail = description.firstMipInTailAlt;
    record.tailBytes = std::uint32_t(description.tailSize);
    record.mode = std::uint32_t(mode);
    record.powerOfTwoLevels = description.powerOfTwoLevels;
    record.isVolume = impl.isVolume();
    record.one = 1;
    record.freePages = description.freePageRing;
    record.pageTable = description.gpuAddress;

    constexpr ComputeSize threads{32, 16, 1};
    Tables tables;
    tables.arguments.buffers[Slots::scratch] =
        copyOf(bytesOf(ZarnSparseTextureConstInputs{})).address;
    tables.arguments.buffers[Slots::texture] = copyOf(bytesOf(record)).address;
    tables.arguments.buffers[Slots::arguments] = buffer->gpuAddress() + offset;
    // Threads and group have the same size, so exactly one threadgroup of 512 threads runs.
    tables.setThreads(threads, threads);
    launchMapping(SparseProgram::fromBuffer, tables, sparseWorkBytes);
    // Set by hand, since this path passes neither through sparseTexture nor through the batch.
    _usesSparseTextures = _hasMapped = true;
    return nullptr;
}

}  // namespace Zarn::Fenwo
