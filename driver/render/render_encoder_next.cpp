/*
 * Encodes render passes for command buffers that draw their memory from an allocator. Setup checks
 * the descriptor, builds the framebuffer and begins the pass, either straight in the command
 * buffer or, if it can be merged with its neighbours, in memory of its own. In between, calls are
 * forwarded to _impl while the encoder is open. Ending either closes the pass or hands it, still
 * unfinished, to the command buffer as a SuspendedPass.
 */
#include "driver/render/render_encoder_next.h"

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/argument_table_next.h"
#include "driver/submission/command_allocator.h"

bool ZarnFenworFamilyRenderContext_tlqnext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer, TLQRenderPassDescriptor* descriptor,
    std::uint64_t options) {
    auto& device = static_cast<ZarnFenworFamilyDevice&>(*commandBuffer->device());
    const auto size = Zarn::checkPass(*descriptor, device);
    auto* const allocator =
        static_cast<ZarnFenworFamilyCommandAllocator_tlqnext*>(commandBuffer->allocator());
    // The size is tested first, so a descriptor that fails the check never touches the allocator.
    // The command buffer is attached only once both steps have succeeded.
    if (!size || !initWithCommandAllocator(allocator)) return false;
    setCommandBuffer(commandBuffer);
    // Stored before isMergeable() is asked, and needed again in suspendPass().
    _options = options;
    auto& blocks = allocator->encoderBlocks;
    Zarn::FramebufferDriverConfig config(*descriptor, device.impl()->options);
    if (!isMergeable()) {
        makeFramebuffer(config, size, blocks.framebuffers);
        beginPass(device.impl()->blocks->encoderContexts, commandBuffer->impl(),
                  *commandBuffer->commandBufferStorage(), *_framebuffer, *descriptor);
        return true;
    }
    // A mergeable pass is recorded apart from the command buffer, because it outlives this
    // encoder: suspendPass() moves this memory out along with the framebuffer and context.
    _memory = platform::make<Zarn::SharedPassMemory>(*commandBuffer);
    // Must come before makeFramebuffer(), which builds from this config.
    config.share();
    makeFramebuffer(config, size, blocks.framebuffers);
    // The context comes from the allocator's suspendedContexts, not from the device's pool as
    // above. With only the suspending bit set, resumes is false and suspends true: the first pass
    // of a chain.
    beginPass(blocks.suspendedContexts, _memory->commandBuffer, *_memory->storage, *_framebuffer,
              *descriptor,
              {.resumes = (options & TLQ4RenderEncoderOptionsResuming) != 0,
               .suspends = (options & TLQ4RenderEncoderOptionsSuspending) != 0});
    return true;
}

void ZarnFenworFamilyRenderContext_tlqnext::endEncoding() {
    if (!isOpen()) return;
    _impl->label = label();
    // Copied now, because _impl is moved away or finished below.
    const auto later = _impl->common.barriers.immediateFrontFacing;
    // A reference of its own keeps the command buffer usable after the base class has ended the
    // encoder.
    const Ref buffer(static_cast<ZarnFenworFamilyCommandBuffer_tlqnext*>(_commandBuffer.get()));
    if (isMergeable()) {
        // endPass() is not called here: the pass stays unfinished so that it can be joined with
        // others.
        buffer->keepMergeableRender(suspendPass());
        return RenderOperations::endEncoding();
    }
    endPass();
    RenderOperations::endEncoding();
    // What must be visible at once to later work needs a pass between the two.
    if (later.any())
        buffer->encodeSyncCompute(later.after, later.before, later.after, later.before);
}

// Empties the encoder: _memory, _framebuffer and _impl are moved out, so nothing that uses them
// may follow except ending the base class.
std::unique_ptr<Zarn::SuspendedPass> ZarnFenworFamilyRenderContext_tlqnext::suspendPass() {
    auto pass = std::make_unique<Zarn::SuspendedPass>();
    pass->allocator = _allocator;
    pass->memory = std::move(_memory);
    pass->framebuffer = std::move(_framebuffer);
    pass->context = std::move(_impl);
    pass->resumes = _options & TLQ4RenderEncoderOptionsResuming;
    pass->suspends = _options & TLQ4RenderEncoderOptionsSuspending;
    return pass;
}

void ZarnFenworFamilyRenderContext_tlqnext::setArgumentTable(_TLQ4ArgumentTable* table,
                                                             std::uint64_t stages) {
    if (!isOpen()) return;
    _impl->common.keep(table);
    _impl->draws.setArgumentTable(static_cast<ZarnFenworFamilyArgumentTable_tlqnext*>(table),
                                  stages);
}

void ZarnFenworFamilyRenderContext_tlqnext::executeCommandsInBuffer(
    GantrelTellanIndirectCommandBuffer* commands, std::uint64_t indirectBuffer) {
    if (!isOpen()) return;
    // The range is given by address, and 0 counts as none. This is checked before the commands are
    // looked at.
    if (indirectBuffer == 0) return fail(__func__, "There is no range");
    if (auto* const draws = drawsIn(commands)) {
        _impl->indirect.execute(*draws, {.address = indirectBuffer});
    }
}

// ---- Order

void ZarnFenworFamilyRenderContext_tlqnext::barrierAfterQueueStages(std::uint64_t after,
                                                                    std::uint64_t before,
                                                                    std::uint64_t options) {
    // The pass waits only if the barrier was accepted; otherwise waitForQueue() is skipped.
    if (isOpen() && _impl->common.barriers.addBackFacingBarrier(after, before, options)) {
        _impl->waitForQueue(before);
    }
}

void ZarnFenworFamilyRenderContext_tlqnext::barrierAfterStages(std::uint64_t after,
                                                               std::uint64_t beforeQueue,
                                                               std::uint64_t options) {
    // Only recorded here. endEncoding() later reads immediateFrontFacing from the same barriers
    // object.
    if (isOpen()) _impl->common.barriers.addFrontFacingBarrier(after, beforeQueue, options);
}

void ZarnFenworFamilyRenderContext_tlqnext::barrierAfterEncoderStages(std::uint64_t after,
                                                                      std::uint64_t before,
                                                                      std::uint64_t options) {
    if (!isOpen()) return;
    // Of the options, only the bit for immediate visibility is passed on.
    _impl->memoryBarrier(after, before, options & TLQ4BarrierOptionsImmediateVisibility);
}

void ZarnFenworFamilyRenderContext_tlqnext::updateFence(GantrelTellanFence* fence,
                                                        std::uint64_t afterStages) {
    if (isOpen() && fence) _impl->updateFence(*fence, afterStages);
}

void ZarnFenworFamilyRenderContext_tlqnext::waitForFence(GantrelTellanFence* fence,
                                                         std::uint64_t beforeStages) {
    if (isOpen() && fence) _impl->waitForFence(*fence, beforeStages);
}

// ---- Timestamps

void ZarnFenworFamilyRenderContext_tlqnext::writeTimestampWithGranularity(std::uint64_t,
                                                                          std::uint64_t afterStage,
                                                                          TLQCounterHeap* heap,
                                                                          std::uint64_t index) {
    if (!isOpen()) return;
    // A heap of 8 entries takes indices 0 to 7. Anything else is dropped without a message, before
    // the index is cut to 32 bits.
    if (!heap || index >= heap->count()) return;
    auto* const buffer = static_cast<ZarnTimestampCounterHeap*>(heap)->buffer();
    _impl->addTimestamp(afterStage, {buffer, heap, std::uint32_t(index)});
}
