/*
 * Gathers the barriers of an encoder as masks of stages and writes them into a kernel record,
 * along with the kinds of work the record does. The add methods translate the API's stages and
 * keep barriers that must be visible at once apart from the others. `merge` joins the state of a
 * following part of the same record. `encode` fills in the record and decides what carries over to
 * the next one.
 */
#include "driver/submission/barrier_tracker.h"

#include "platform/tellan/tlq_types.h"

namespace Zarn {

std::uint32_t internalStages(std::uint64_t stages) {
    struct Stage {
        std::uint64_t named;
        WorkStage internal;
    };
    constexpr Stage table[] = {
        {TLQRenderStagesVertex, WorkStage::vertex},
        {TLQRenderStagesFragment, WorkStage::fragment},
        {TLQRenderStagesTile, WorkStage::tile},
        {TLQRenderStagesObject, WorkStage::object},
        {TLQRenderStagesMesh, WorkStage::mesh},
        {TLQ4StagesResourceState, WorkStage::resourceState},
        {TLQ4StagesDispatch, WorkStage::dispatch},
        {TLQ4StagesBlit, WorkStage::blit},
        {TLQ4StagesAccelerationStructure, WorkStage::accelerationStructure},
        {TLQ4StagesMachineLearning, WorkStage::machineLearning},
    };
    std::uint32_t result = 0;
    // A mask may name several stages, so all rows are tested and their bits collected; an empty
    // mask gives 0.
    for (const auto& stage : table) {
        if (stages & stage.named) result |= std::uint32_t(stage.internal);
    }
    return result;
}

bool BarrierTracker::addBackFacingBarrier(std::uint64_t afterStages, std::uint64_t beforeStages,
                                          std::uint64_t options) {
    // The encoder stands on the waiting side of a back-facing barrier, so the before stages are
    // its own. For a front-facing one they are the after stages.
    countAs(beforeStages);
    const bool immediate = options & TLQ4BarrierOptionsImmediateVisibility;
    (immediate ? immediateBackFacing : backFacing).add(afterStages, beforeStages);
    // Has to be read before the next line sets the flag. Only the first immediate barrier since
    // the last `encode` gives true.
    const bool first = immediate && !immediateUsed;
    immediateUsed |= immediate;
    return first;
}

void BarrierTracker::addFrontFacingBarrier(std::uint64_t afterStages, std::uint64_t beforeStages,
                                           std::uint64_t options) {
    countAs(afterStages);
    const bool immediate = options & TLQ4BarrierOptionsImmediateVisibility;
    (immediate ? immediateFrontFacing : frontFacing).add(afterStages, beforeStages);
}

/// What the record has done so far is earlier work for the barriers of the next part.
void BarrierTracker::merge(const BarrierTracker& next) {
    backFacing.merge(next.backFacing);
    frontFacing.merge(next.backFacing);
    frontFacing.merge(next.frontFacing);
    immediateBackFacing.merge(next.immediateBackFacing);
    immediateFrontFacing.merge(next.immediateFrontFacing);
    workKindA |= next.workKindA;
    workKindB |= next.workKindB;
    countedAs |= next.countedAs;
}

/// What must be visible at once also holds for later work, as if the record had done some itself.
void BarrierTracker::encode(ZarnStreamHardwareCommandRec& record) {
    // These are copies, so the masks can be merged and cleared below without changing them.
    const auto [after, before] = immediateBackFacing;
    backFacing.merge(immediateBackFacing);
    frontFacing.merge(immediateBackFacing);
    // Both sides count as work done: an immediate barrier from vertex to fragment puts both bits
    // into both words.
    workKindA |= after | before;
    workKindB |= after | before;
    // Pixels are work of passes alone, whose second word names them anyway.
    record.workKindA = workKindA | (countedAs & ~pixelStages);
    record.workKindB = workKindB;
    // Without a barrier, the fields of the record keep the values they came with.
    if (backFacing.any()) {
        record.backFacingAfterStages = backFacing.after;
        record.backFacingBeforeStages = backFacing.before;
    }
    if (frontFacing.any()) {
        record.frontFacingAfterStages = frontFacing.after;
        record.frontFacingBeforeStages = frontFacing.before;
    }
    // A record that is passed over makes nobody wait, so its back-facing barriers stay for the
    // next one. Front-facing barriers and work kinds are kept in either case.
    if (!record.skip) backFacing = immediateBackFacing = {};
    immediateUsed = false;
}

}  // namespace Zarn
