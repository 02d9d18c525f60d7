/*
 * Encodes compute work, copies and acceleration structure programs for the next API in one
 * concurrent pass. The application orders the work itself, so barriers and fences name stages, and
 * the tracker in _impl->common.barriers collects them along with the kinds of work done. Arguments
 * come from a table and indirect arguments as bare addresses. Copies run as kernels in the same
 * pass or, for some textures, as hardware commands for which the pass is suspended. Unlike the
 * classic encoder, endEncoding ends the pass and drops the context at once.
 */
#include "driver/compute/compute_encoder_next.h"

#include <array>

#include "driver/blit/render_blits.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/argument_table_next.h"
#include "driver/resources/counters.h"
#include "driver/submission/command_allocator.h"
#include "platform/gantrel/texture.h"
#include "platform/runtime/within.h"
#include "platform/tellan/pack_color.h"

using Zarn::BarrierTracker;
using Zarn::ComputeContext;
using Zarn::WorkStage;

bool ZarnFenworFamilyComputeContext_tlqnext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer) {
    auto* const allocator =
        static_cast<ZarnFenworFamilyCommandAllocator_tlqnext*>(commandBuffer->allocator());
    // The base class starts from the allocator alone, so the command buffer is set separately
    // afterwards.
    if (!initWithCommandAllocator(allocator)) return false;
    setCommandBuffer(commandBuffer);
    auto& device = *static_cast<ZarnFenworFamilyDevice*>(commandBuffer->device())->impl();
    // The blocks for the context come from the command allocator, where the classic encoder uses
    // those of the device.
    _impl = Zarn::makeRecycled<Zarn::EncoderComputeContext>(
        allocator->encoderBlocks.computeContexts, device, commandBuffer->impl(),
        ComputeContext::Configuration{.encoderIdentifier = globalTraceObjectID(),
                                      .concurrent = true,
                                      .sampled = _sampled.get()});
    // The device, allocator and command buffer have all been put to use by now; from here on
    // commands can be encoded.
    _impl->beginComputePass();
    return true;
}

// Ends encoder and pass together. The order matters: what is needed later is copied out first, and
// helpers that refer to the context go before it.
void ZarnFenworFamilyComputeContext_tlqnext::endEncoding() {
    if (!isOpen()) return;
    // Copied now because the tracker disappears with _impl. After the end, its stages are given
    // for both sides of the extra pass, so that it waits for the earlier work and holds back the
    // later.
    const auto later = _impl->common.barriers.immediateFrontFacing;
    // Copies make the encoder part of the blit stage; this must be said before the encoder ends.
    if (_hasBlits) _impl->takePartAs(WorkStage::blit);
    _impl->endEncoder();
    _impl->endComputePass(label());
    // The copy helpers are built on the context and its common state, so they are released before
    // _impl.
    _blits.reset();
    _hardwareBlits.reset();
    _impl.reset();
    _table = nullptr;
    // Taken before the base class ends, because the command buffer is still needed afterwards for
    // the extra pass.
    const Ref buffer(static_cast<ZarnFenworFamilyCommandBuffer_tlqnext*>(_commandBuffer.get()));
    ComputeEncoderNext::endEncoding();
    // What must be visible at once to later work needs a pass between the two.
    if (later.any())
        buffer->encodeSyncCompute(later.after, later.before, later.after, later.before);
}

// ---- Dispatches

void ZarnFenworFamilyComputeContext_tlqnext::setArgumentTable(_TLQ4ArgumentTable* table) {
    if (!isOpen()) return;
    // The table is kept because the GPU work and setToolsDispatchBufferSPI go on using it after
    // this call.
    _impl->common.keep(table);
    _table = static_cast<ZarnFenworFamilyArgumentTable_tlqnext*>(table);
    // A null table is allowed and replaces the former arguments with empty ones.
    _impl->setArgumentTable(_table ? _table->arguments() : Zarn::BoundArguments());
}

/// The application's slots are those of its table.
void ZarnFenworFamilyComputeContext_tlqnext::setToolsDispatchBufferSPI(std::uint64_t address,
                                                                       std::int32_t index) {
    if (!isOpen()) return;
    const auto slot = Zarn::toolsSlot(index);
    // Slots from firstDriverSlot upwards are the driver's and live in the context's bindings, so
    // they need no table.
    if (slot && *slot >= Zarn::firstDriverSlot) {
        _impl->bindings.replaceAddress(*slot, address);
    } else if (slot && _table && *slot < _table->bufferBindingCount()) {
        // The table itself is changed. With 8 buffer bindings slot 7 is the last one accepted;
        // slot 8, if below the driver's slots, is reported as missing.
        _table->setAddress(address, *slot);
    } else {
        fail(__func__, "There is no such slot");
    }
}

void ZarnFenworFamilyComputeContext_tlqnext::dispatchThreadgroupsWithIndirectBuffer(
    std::uint64_t address, TLQSize threadsPerThreadgroup) {
    if (!isOpen() || !takesThreads(threadsPerThreadgroup)) return;
    // No buffer comes with the address, so its range cannot be checked and nothing is kept; the
    // null resource says so.
    _impl->dispatchThreadgroupsFromMemory(address, nullptr, Zarn::sizeOf(threadsPerThreadgroup));
}

void ZarnFenworFamilyComputeContext_tlqnext::dispatchThreadsWithIndirectBuffer(
    std::uint64_t address) {
    // The threads per threadgroup are read by the GPU, so the check uses one thread.
    if (isOpen() && takesThreads({1, 1, 1})) _impl->dispatchThreadsFromMemory(address, nullptr);
}

void ZarnFenworFamilyComputeContext_tlqnext::executeCommandsInBuffer(
    GantrelTellanIndirectCommandBuffer* commands, std::uint64_t rangeAddress) {
    if (!isOpen()) return;
    // An address of 0 stands for a missing range and is the only thing about it that can be
    // checked here.
    if (rangeAddress == 0) return fail(__func__, "There is no range");
    execute(commands, {.address = rangeAddress});
}

// ---- Acceleration structures

void ZarnFenworFamilyComputeContext_tlqnext::launchStructureProgram(
    _TLQComputePipelineState& program, GantrelTellanBuffer& argument) {
    constexpr std::uint64_t resources = 32;
    // The launch receives a pointer to this local, as it does to the empty texture mask, so both
    // have to live until launch returns.
    const auto address = argument.gpuAddress();
    const Zarn::SlotMask noTextures;
    // Room is made before the first resource is used, so that the use and the launch find it
    // already there.
    _impl->makeRoom(resources);
    _impl->useResource(argument, Zarn::resourceUsageRead);
    _impl->launch(
        {.kernel = static_cast<ZarnFenworFamilyComputePipeline&>(program).impl(),
         .size = Zarn::LaunchSize::ofThreads({1, 1, 1}, {1, 1, 1}),
         .arguments = {{{Zarn::ArgumentSources::Array{}, {&address, sizeof address}}}, &noTextures},
         .stage = WorkStage::accelerationStructure,
         .barrier = true});
    // The launch came with a barrier, so what the copy kernels noted of earlier copies no longer
    // applies.
    if (_blits) _blits->forgetBlits();
}

// ---- Order

void ZarnFenworFamilyComputeContext_tlqnext::barrierAfterQueueStages(std::uint64_t after,
                                                                     std::uint64_t before,
                                                                     std::uint64_t options) {
    // The tracker decides whether the barrier needs a command at this point; if it says no,
    // nothing is encoded.
    if (isOpen() && _impl->common.barriers.addBackFacingBarrier(after, before, options)) {
        _impl->synchronise(Zarn::synchronise::barrierAllStages);
    }
}

void ZarnFenworFamilyComputeContext_tlqnext::barrierAfterStages(std::uint64_t after,
                                                                std::uint64_t beforeQueue,
                                                                std::uint64_t options) {
    // Nothing is encoded here. The barrier is only noted, and endEncoding looks at the part that
    // must be visible at once.
    if (isOpen()) _impl->common.barriers.addFrontFacingBarrier(after, beforeQueue, options);
}

/// Work on acceleration structures has barriers of its own, so there is nothing to wait for.
void ZarnFenworFamilyComputeContext_tlqnext::barrierAfterEncoderStages(std::uint64_t after,
                                                                       std::uint64_t,
                                                                       std::uint64_t options) {
    if (!isOpen()) return;
    // Leaves if no stage but acceleration structures is named: that stage alone or 0 returns here,
    // while dispatch together with it goes on to the barrier.
    if (!(after & ~std::uint64_t(TLQ4StagesAccelerationStructure))) return;
    // The stages to hold back are not looked at, so the barrier applies to whatever follows.
    _impl->memoryBarrier(options & TLQ4BarrierOptionsImmediateVisibility);
    if (_blits) _blits->forgetBlits();
}

// Translates the tracker's kinds of work into stages of the API. They are gathered in _stages, so
// a closed encoder, which has no tracker, still answers what was found while it was open.
std::uint64_t ZarnFenworFamilyComputeContext_tlqnext::stages() {
    constexpr std::pair<WorkStage, std::uint64_t> named[] = {
        {WorkStage::dispatch, TLQ4StagesDispatch},
        {WorkStage::blit, TLQ4StagesBlit},
        {WorkStage::accelerationStructure, TLQ4StagesAccelerationStructure},
    };
    if (!isOpen()) return _stages;
    for (const auto& [internal, stage] : named) {
        if (_impl->common.barriers.workKindA & std::uint32_t(internal)) _stages |= stage;
    }
    return _stages;
}

void ZarnFenworFamilyComputeContext_tlqnext::waitForFence(GantrelTellanFence* fence,
                                                          std::uint64_t beforeStages) {
    if (!isOpen() || !fence) return;
    // The stages are counted before the wait, so that the wait is recorded for them. A null fence
    // returns earlier and leaves the tracker untouched.
    _impl->common.barriers.countAs(beforeStages);
    _impl->waitForFence(*fence);
}

void ZarnFenworFamilyComputeContext_tlqnext::updateFence(GantrelTellanFence* fence,
                                                         std::uint64_t afterStages) {
    if (!isOpen() || !fence) return;
    // Here too the stages come first, this time those whose work the fence follows.
    _impl->common.barriers.countAs(afterStages);
    _impl->updateFence(*fence);
}

// Makes this encoder a pure synchronisation between earlier and later work; it launches nothing.
void ZarnFenworFamilyComputeContext_tlqnext::encodeSyncCompute(std::uint32_t backFacingAfter,
                                                               std::uint32_t backFacingBefore,
                                                               std::uint32_t frontFacingAfter,
                                                               std::uint32_t frontFacingBefore) {
    if (!isOpen()) return;
    _impl->synchronise(Zarn::synchronise::barrierAllStages);
    auto& barriers = _impl->common.barriers;
    // Both barriers are replaced, not added to, so anything noted before this call is lost.
    barriers.backFacing = {backFacingAfter, backFacingBefore};
    barriers.frontFacing = {frontFacingAfter, frontFacingBefore};
    barriers.workKindA |= backFacingAfter | backFacingBefore | frontFacingAfter | frontFacingBefore;
}

// ---- Copies

/// Dispatches may wait for it, and with it for others: whatever record they are in counts as blits.
void ZarnFenworFamilyComputeContext_tlqnext::noticeBlit() {
    _impl->common.barriers.countAs(TLQ4StagesBlit);
    // Read by endEncoding, which then counts the encoder as part of the blit stage.
    _hasBlits = true;
}

Zarn::QSLBlitDispatchContext& ZarnFenworFamilyComputeContext_tlqnext::kernels() {
    if (!_blits) {
        // Made at the first copy and used for all later ones, so that it can remember them. The
        // order of buffer copies is left to the application and its barriers.
        _blits.emplace(*_impl, Zarn::QSLBlitDispatchContext::BufferOrder::byApplication);
    }
    return *_blits;
}

/// Hardware commands have records of their own: the pass ends before them and goes on behind. All
/// of these use the proxy, so they stay in order.
Zarn::BlitWay ZarnFenworFamilyComputeContext_tlqnext::commandsFor(
    const GantrelTellanTexture* texture, const GantrelTellanTexture* other) {
    using Zarn::BlitUtil::takesRenderPass;
    // One texture that takes a render pass is enough to send the copy to the hardware; otherwise
    // it stays in the compute pass as a kernel.
    if (!takesRenderPass(texture) && !takesRenderPass(other)) return Zarn::BlitWay(kernels());
    // Made once and used again for later copies of this kind.
    if (!_hardwareBlits) {
        _hardwareBlits.emplace(_impl->common, _noSamples, globalTraceObjectID());
    }
    // The compute pass has to stop before the hardware commands open a record of their own.
    _impl->suspendComputePass();
    // The notes of the copy kernels belong to the pass just suspended.
    if (_blits) _blits->forgetBlits();
    // The callback is for the time after the hardware commands. It uses this encoder and its
    // context, so it must run before endEncoding.
    return Zarn::BlitWay(*_hardwareBlits, [this] {
        // The proxy can be bound only if a record was really opened. Binding it as read-write
        // makes these records depend on one another, even if they share no texture.
        if (_impl->common.record.isOpen()) {
            _impl->common.bindTrackedProxyResource(Zarn::resourceUsageReadWrite);
        }
        // The hardware record is ended first, then the compute pass goes on.
        _hardwareBlits->endPreviousBlitCommand({}, false);
        _impl->resumeComputePass();
    });
}

void ZarnFenworFamilyComputeContext_tlqnext::fillTexture(GantrelTellanTexture* texture,
                                                         std::uint64_t level, std::uint64_t slice,
                                                         TLQRegion region,
                                                         const TLQClearColor& color,
                                                         std::uint64_t pixelFormat) {
    if (!isOpen()) return;
    if (!texture) return fail(__func__, "There is no texture");
    // 16 bytes hold a texel of four 32-bit channels.
    std::array<std::uint8_t, 16> texel;
    // A pixel format of 0 means the texture's own. The result is the number of bytes written, so
    // four 8-bit channels give 4, and 0 means that the colour cannot be packed.
    const auto size =
        TLQPackColor(pixelFormat ? pixelFormat : texture->pixelFormat(), color, texel.data());
    if (size == 0) return fail(__func__, "No colour is a texel of that format");
    // Goes on to the overload that takes a ready texel; only the first size bytes are used.
    fillTexture(texture, level, slice, region, texel.data(), size);
}

// ---- Counters

void ZarnFenworFamilyComputeContext_tlqnext::addTimestamp(ComputeContext::TimestampPlace place,
                                                          TLQCounterHeap* heap,
                                                          std::uint64_t index) {
    // A missing heap or entry is passed over silently: of 4 entries index 3 is the last. The check
    // precedes the cut to 32 bits below.
    if (!heap || index >= heap->count()) return;
    auto* const buffer = static_cast<ZarnTimestampCounterHeap*>(heap)->buffer();
    _impl->addTimestamp(place, {buffer, heap, std::uint32_t(index)});
}

void ZarnFenworFamilyComputeContext_tlqnext::writeTimestampWithGranularity(
    std::uint64_t granularity, TLQCounterHeap* heap, std::uint64_t index) {
    if (!isOpen()) return;
    using Place = ComputeContext::TimestampPlace;
    constexpr std::uint64_t precise = 1;
    // Asked once, so that the place of the sample and the decision to restart the pass agree.
    const bool behind = _impl->hasDispatched();
    // Without dispatches the sample goes to the beginning and the pass stays whole. Behind
    // dispatches only the precise granularity pays for a restart.
    addTimestamp(behind ? Place::behindDispatches : Place::beforeDispatches, heap, index);
    // The sample is taken between two records.
    if (behind && granularity == precise) _impl->restartComputePass();
}

void ZarnFenworFamilyComputeContext_tlqnext::writeCommandBufferTimestamp(TLQCounterHeap* heap,
                                                                         std::uint32_t index) {
    if (!isOpen()) return;
    _impl->markProgress();  // the GPU takes no time of a record without work
    addTimestamp(ComputeContext::TimestampPlace::commandBuffer, heap, index);
}

void ZarnFenworFamilyComputeContext_tlqnext::internalResolveCounterHeap(
    TLQCounterHeap* heap, std::uint64_t offset, std::uint64_t size, std::uint64_t address,
    GantrelTellanBuffer* buffer) {
    constexpr std::uint64_t entrySize = 8;
    if (!isOpen()) return;
    // Offset and size are bytes of 8-byte entries. A heap of 4 has 32 bytes, so offset 8 with size
    // 24 fits and with size 32 does not.
    if (!heap || !platform::isWithin(offset, size, entrySize * heap->count())) {
        return fail(__func__, "The heap has no such samples");
    }
    // The buffer is optional, and without it the address is not checked. An address below the
    // buffer's start wraps round to a huge offset.
    if (buffer && !reaches(buffer, address - buffer->gpuAddress(), size)) return;
    _impl->takePartAs(WorkStage::blit);  // whatever there is to copy
    auto* const source = static_cast<ZarnTimestampCounterHeap*>(heap)->buffer();
    // The samples are copied by a kernel, from the heap's own buffer to the address given.
    kernels().copySamples({buffer, address}, {source, source->gpuAddress() + offset}, size);
    _impl->markCounterHeapResolve();
}
