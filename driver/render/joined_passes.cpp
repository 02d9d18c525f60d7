#include "driver/render/joined_passes.h"

#include <algorithm>
#include <cstring>

#include "driver/render/geometry_context.h"
#include "driver/render/render_context.h"
#include "driver/submission/command_buffer_state.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {

// ---- One record takes what is in another

/// A context that has ended a record before left work that must run first. So has one whose object
/// and mesh functions run in front of its record.
bool RenderContext::canTake(const RenderContext& next) const {
    const auto goTogether = [](const auto* mine, const auto* its) {
        return !mine || !its || mine == its;
    };
    const bool sameResults =
        goTogether(framebuffer.config.visibilityResults, next.framebuffer.config.visibilityResults);
    // Rather than a draw, a pass loses a sample.
    const bool sameSamples =
        goTogether(samples.storage.get(), next.samples.storage.get()) || !canSplit();
    const bool runsFunctions = next._geometry && next._geometry->hasDraws();
    // Command buffers say for themselves whether they render, and on which cores.
    const bool runsAlike =
        next._skips == _skips && next.common.buffers.coreMode == common.buffers.coreMode;
    return !next._continues && !runsFunctions && sameSamples && sameResults && runsAlike &&
           framebuffer.hasTilesFor(next.framebuffer) && scissors.hasRoomFor(next.scissors) &&
           depthBiases.hasRoomFor(next.depthBiases);
}

bool RenderContext::take(RenderContext& next) {
    if (next._skips && !_skips && !next._continues) {
        common.merge(next.common);  // it does nothing, but others may wait for it
        return true;
    }
    if (!canTake(next)) return false;
    // Its streams end with jumps. If these take new blocks, the record must know of them.
    next.endDriverDraws();
    next.common.buffers.reserveStream(poolRenderStream, sizeof(RenderJump));
    auto& list = *common.storage.resourceList;
    const auto& others = *next.common.storage.resourceList;
    const auto isNew = [&](const auto& use) { return !list.holds(use.resource); };
    const auto added = std::uint64_t(std::ranges::count_if(others.entries(), isNew));
    // The end of the record needs some, too: for samples, times and new blocks.
    if (canSplit() && list.room() < added + otherResources) return false;
    if (!GantrelResourceListMergeLists(&list, &others)) return false;
    auto& last = open.streamEnd ? *open.streamEnd : *this;
    last.common.buffers.writeStream(poolRenderStream,
                                    RenderJump::to(next.open.body->tiling.controlStream));
    open.streamEnd = &next;
    framebuffer.shareTilesWith(next.framebuffer);
    takeTables(next);
    takeMarks(*next.open.body, *open.body);
    open.merge(next.open);
    common.merge(next.common);
    samples.endLike(next.samples);
    fragment.merge(next.fragment);
    state.merge(next.state);
    loader.merge(next.loader);
    next._soFar.goOnBehind(_soFar);
    _soFar = next._soFar;
    useDepthCopy();
    copySampledDepth();
    return true;
}

void RenderContext::keepVisibilityResults(UsedResults& used) {
    if (!_skips) _visibilityClear.goOnBehind(used[framebuffer.config.visibilityResults]);
}

/// Draws name the entries by their index, scissors are corrected by their address.
void RenderContext::takeTables(RenderContext& next) {
    const auto before = next.scissors.address();
    const auto firstScissor = scissors.append(next.scissors);
    // Without any, draws name entry 0 all the same.
    const auto firstDepthBias =
        next.depthBiases.count() != 0 ? depthBiases.append(next.depthBiases) : 0;
    for (auto* const words : next.open.sentTableIndices) {
        auto& indices = words->indices;
        indices.set<TableIndices::Scissor>(indices.get<TableIndices::Scissor>() + firstScissor)
            .set<TableIndices::DepthBias>(indices.get<TableIndices::DepthBias>() + firstDepthBias);
    }
    next.patches.moveScissors(scissors.address() +
                              firstScissor * sizeof(IPFEncoderGen4::ScissorBits) - before);
}

// ---- The records of a pass

void RenderContext::goOnBehind(RenderContext& last) {
    _soFar.goOnBehind(last._soFar);
    useDepthCopy();
    copySampledDepth();
}

/// That one may have ended records already. The first of them that runs waits, and those behind it
/// wait for that one.
void RenderContext::runBefore(RenderContext& next) {
    leadOn();
    // Work between the two waits for this record, and all others for the last one.
    next.common.fences.merge(common.fences);
    auto& storage = next.common.storage;
    const auto& shared = _shared->_res.info;
    for (auto& ended : std::span(storage.segments).first(storage.segments.size() - 1)) {
        ended.resources.push_back({shared.resourceID, resourceUsagePassRead | shared.usage});
        if (!recordAt(storage, ended.start).skip) return;
    }
    GantrelResourceListAddResource(storage.resourceList, _shared->_res, resourceUsagePassRead);
    next._shared = _shared;  // if the next record is lost, the one behind it waits for this one
}

void RenderContext::endJoinedPass(RenderContext* next, bool isOver) {
    using Behind = DepthStencilPlan::Behind;
    if (auto* const last = std::exchange(open.streamEnd, nullptr)) {
        // The end of the pass is written here again.
        const auto place = common.buffers.reserveStream(poolRenderStream, sizeof(RenderEnd));
        last->common.buffers.writeStream(poolRenderStream, RenderJump::to(place.gpu));
    }
    if (next) runBefore(*next);
    _behind = isOver ? Behind::nothing : next->_continues ? Behind::completeRecord : Behind::record;
    endRenderPass();
    if (!next) return;
    // A record that is lost keeps its barriers and waits, for the next one. If that context has
    // ended records already, the first of them waits for everything.
    const auto& barrier = common.barriers.backFacing;
    const auto& waits = common.fences.waits;
    const bool keeps = barrier.any() || waits[0].count() + waits[1].count() != 0;
    if (next->_continues && keeps) {
        BarrierTracker::Barrier everything;
        everything.add(TLQ4StagesAll, TLQ4StagesAll);
        holdBack(everything, next->common.storage, 0);
    }
    next->common.barriers.backFacing.merge(barrier);
}

std::vector<std::span<const PassPart>> joinPass(std::span<const PassPart> parts) {
    RenderContext::UsedResults used;
    for (const auto& part : parts) {
        part.context->keepVisibilityResults(used);
        part.context->framebuffer.storeActions.finalize();
    }
    const auto rendersFrom = [&](std::size_t first) {
        return std::ranges::any_of(parts.subspan(first),
                                   [](const PassPart& part) { return !part.context->skips(); });
    };
    std::vector<std::span<const PassPart>> records;
    while (!parts.empty()) {
        auto& head = *parts.front().context;
        if (!records.empty()) head.goOnBehind(*records.back().front().context);
        std::size_t count = 1;
        for (; count < parts.size(); ++count) {
            if (parts[count].followsDirectly && head.take(*parts[count].context)) continue;
            if (head.canSplit()) break;
            // Another record would look for the targets in memory, where they are not.
            head.common.commandBuffer.fail("The render pass cannot be split");
        }
        head.endJoinedPass(count < parts.size() ? parts[count].context : nullptr,
                           !rendersFrom(count));
        // What the others wrote is known, too: whoever takes their memory next clears no more.
        for (const auto& part : parts.first(count).subspan(1)) {
            part.context->common.buffers.endCommand();
            part.context->common.storage.segmentOpen = false;
        }
        records.push_back(parts.first(count));
        parts = parts.subspan(count);
    }
    return records;
}

// ---- Their commands

std::size_t commandBytes(const GantrelTellanCommandBufferStorage& storage) {
    return std::size_t(storage.kernelCommandPosition - storage.kernelCommands.data());
}

namespace {

using Storage = GantrelTellanCommandBufferStorage;

/// What the records find beside them. Answers where it begins now.
std::uint64_t moveSideband(const Storage& from, Storage& into) {
    const auto size = std::uint32_t(from.sideband.position - from.sideband.base);
    if (size == 0) return 0;
    const auto room = allocateSideband(into, size, 8);
    std::memcpy(room.cpu, from.sideband.base, size);
    return room.offset;
}

/// The first record that runs is marked, in version 4 every one.
void markFirst(CommandBuffer& commandBuffer, ZarnStreamHardwareCommandRec& record) {
    if (!commandBuffer.commandBuffer) return;
    const bool isFirst = commandBuffer.firstCommand && !record.skip;
    record.flags = isFirst ? record.firstCommand : 0;
    if (isFirst) commandBuffer.firstCommand = false;
}

}  // namespace

void moveCommands(const Storage& from, CommandBuffer& into, std::size_t place) {
    auto& storage = *into.owner->commandBufferStorage();
    const auto size = commandBytes(from), behind = commandBytes(storage) - place;
    GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(&storage, size);
    auto* const start = storage.kernelCommands.data() + place;
    std::memmove(start + size, start, behind);
    std::memcpy(start, from.kernelCommands.data(), size);
    storage.kernelCommandPosition += size;

    const auto sideband = moveSideband(from, storage);
    auto& segments = storage.segments;
    const auto later = std::ranges::lower_bound(segments, place, {}, &Storage::Segment::start);
    std::for_each(later, segments.end(), [&](auto& segment) { segment.start += size; });
    auto moved = from.segments;
    for (auto& segment : moved) {
        segment.start += place;
        segment.sidebandOffset += sideband;
        markFirst(into, recordAt(storage, segment.start));
    }
    segments.insert(later, moved.begin(), moved.end());
    storage.encoderCount += from.encoderCount;
}

void moveRecord(std::span<const PassPart> record, CommandBuffer& into, std::size_t place) {
    moveCommands(record.front().context->common.storage, into, place);
    for (const auto& part : record) {
        into.owner->commandBufferStorage()->apiResources.add(part.memory);
    }
}

void holdBack(const BarrierTracker::Barrier& barrier, Storage& storage, std::size_t place) {
    for (auto segment =
             std::ranges::lower_bound(storage.segments, place, {}, &Storage::Segment::start);
         segment != storage.segments.end(); ++segment) {
        auto& record = recordAt(storage, segment->start);
        eachHeader(record, [&](auto& header) {
            header.backFacingAfterStages |= barrier.after;
            header.backFacingBeforeStages |= barrier.before;
        });
        if (!record.skip) return;
    }
}

}  // namespace Zarn
