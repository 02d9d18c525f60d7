/*
 * Turns the calls of the application's render encoder into work for the RenderContext in _impl,
 * which writes the draws, barriers and splits. An encoder either owns its pass, with a framebuffer
 * made in initWithCommandBuffer, or encodes one share of a pass that several encoders have in
 * common, and then _pass is set. That difference runs through the code: changes to an own pass
 * take effect at once, while changes to a shared one are queued with changeLater. Draws,
 * declarations of resources and calls for order return without effect unless the encoder is open.
 * An own pass may end later than its encoder, so that its store actions can be settled with the
 * next pass in view. At the end, addRenderEncoders fills the table of factories through which
 * these encoders and their relatives are made.
 */
#include "driver/render/render_encoder.h"

#include <utility>

#include "driver/common/log.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/render/geometry_context.h"
#include "driver/render/render_encoder_next.h"
#include "driver/render/sampled_encoders.h"
#include "driver/render/suspended_passes.h"
#include "driver/render/threaded_render_pass.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/tellan/tlq_require.h"

// ---- Its life

bool ZarnFenworFamilyRenderContext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer, const Zarn::RenderEncoderRequest& request) {
    // A shared pass brings its framebuffer along, so the descriptor is checked and measured for an
    // own pass alone; an empty size means that the check has refused it. This comes before
    // anything is set up, so a refused descriptor leaves no pass begun.
    auto& device = commandBuffer->fenworDevice();
    const auto& descriptor = *request.descriptor;
    const auto size = request.pass ? Zarn::PassSize() : Zarn::checkPass(descriptor, device);
    if (!request.pass && !size) return false;
    if (!RenderEncoder::initWithCommandBuffer(commandBuffer)) return false;
    _owner = commandBuffer;
    _pass = request.pass;
    auto& impl = *device.impl();
    // For a shared pass _framebuffer is not made here, so code that wants the framebuffer has to
    // look at _pass first, as changeFramebuffer, deferredEndEncoding and setCleared do.
    if (!_pass) makeFramebuffer({descriptor, impl.options}, size, impl.blocks->framebuffers);
    // Share 0 begins the pass and later ones resume it: number 2 of a shared pass gets resumes and
    // suspends both true. Each share of a shared pass suspends, even the last, since no encoder
    // can tell here whether another follows. An own pass with index 0 does neither.
    const Share share{.number = request.subEncoderIndex,
                      .resumes = request.subEncoderIndex != 0,
                      .suspends = _pass != nullptr};
    beginPass(impl.blocks->encoderContexts, commandBuffer->impl(),
              *commandBuffer->commandBufferStorage(), _pass ? _pass->framebuffer : *_framebuffer,
              descriptor, share);
    return true;
}

void ZarnFenworFamilyRenderContext::changeFramebuffer(
    std::function<void(Zarn::Framebuffer&)> change) {
    // Other encoders may still be at work on a shared pass, so the change is queued and later
    // applied to the framebuffer of the context that the pass hands in, not to the one that this
    // encoder sees now.
    if (_pass) {
        return _pass->changeLater(
            [change = std::move(change)](Zarn::RenderContext& last) { change(last.framebuffer); });
    }
    RenderOperations::changeFramebuffer(std::move(change));
}

void ZarnFenworFamilyRenderContext::endEncoding() {
    if (!isOpen()) return;
    // The context outlives the encoding when its end is deferred, so it gets the label now, before
    // either way of ending the pass.
    _impl->label = label();
    // A share does not end the pass; the other encoders may not be done. Only the encoder itself
    // is closed.
    if (_pass) return RenderEncoder::endEncoding();
    // Without deferral the pass ends here and its store actions are settled with no next pass
    // known. Otherwise the command buffer gets this encoder, so that deferredEndEncoding can still
    // be called with the descriptor of the pass that comes next.
    if (_owner->disableDeferredEndEncoding() || _owner->captureProgramAddressTable()) {
        deferredEndEncoding(nullptr);
    } else {
        _owner->setPreviousRenderCommandEncoder(this);
    }
    RenderEncoder::endEncoding();
}

// Settling comes before endPass, because the end of the pass is what stores the attachments: a
// decision made afterwards would come too late. `next` is null when nothing is known of a
// following pass. Shares of a common pass return at once, as they have no _framebuffer of their
// own to settle.
void ZarnFenworFamilyRenderContext::deferredEndEncoding(TLQRenderPassDescriptor* next) {
    if (!_impl || _pass) return;
    _framebuffer->storeActions.settle(_framebuffer->config, next);
    endPass();
}

// ---- Draws

namespace {

// That the GPU reads of a draw in memory.
constexpr std::uint64_t drawBytes = 16, indexedDrawBytes = 20, threadgroupCountBytes = 12;

// The memory runs from the offset to the end of the buffer, not just over the indices of one draw,
// which an indirect draw could not tell beforehand.
Zarn::IndexBuffer indicesIn(GantrelTellanBuffer& buffer, std::uint64_t offset, std::uint64_t type) {
    return {Zarn::MemoryToEnd(Zarn::BufferPlace{&buffer, offset}), type, &buffer};
}

}  // namespace

void ZarnFenworFamilyRenderContext::drawPrimitivesIndirectBuffer(
    std::uint64_t type, GantrelTellanBuffer* indirectBuffer, std::uint64_t indirectBufferOffset) {
    // The GPU reads its arguments by bare address, so the range is checked here, on the CPU,
    // before the address is formed: for offset 32 that is bytes 32 to 47. The buffer goes along
    // with the address as the resource that it belongs to.
    if (!isOpen() || !reaches(indirectBuffer, indirectBufferOffset, drawBytes)) return;
    _impl->draws.drawPrimitives(
        type, {indirectBuffer->gpuAddress() + indirectBufferOffset, indirectBuffer});
}

void ZarnFenworFamilyRenderContext::drawIndexedPrimitives(
    std::uint64_t type, std::uint64_t indexCount, std::uint64_t indexType,
    GantrelTellanBuffer* indexBuffer, std::uint64_t indexBufferOffset, std::uint64_t instanceCount,
    std::int64_t baseVertex, std::uint64_t baseInstance) {
    // An offset and a length of 0 ask about the buffer alone. Whether the indices fit is left to
    // takesIndices, which knows the offset, the type and the count.
    if (!isOpen() || !reaches(indexBuffer, 0, 0)) return;
    const auto indices = indicesIn(*indexBuffer, indexBufferOffset, indexType);
    if (!takesIndices(indices, indexCount)) return;
    // Counts pass through drawCount to become what the draw takes, but baseVertex is cast to a
    // signed 32-bit number, since it may be negative.
    _impl->draws.drawIndexedPrimitives(type, indices, Zarn::drawCount(indexCount),
                                       Zarn::drawCount(instanceCount), std::int32_t(baseVertex),
                                       Zarn::drawCount(baseInstance));
}

void ZarnFenworFamilyRenderContext::drawIndexedPrimitivesIndirectBuffer(
    std::uint64_t type, std::uint64_t indexType, GantrelTellanBuffer* indexBuffer,
    std::uint64_t indexBufferOffset, GantrelTellanBuffer* indirectBuffer,
    std::uint64_t indirectBufferOffset) {
    if (!isOpen() || !reaches(indexBuffer, 0, 0) ||
        !reaches(indirectBuffer, indirectBufferOffset, indexedDrawBytes)) {
        return;
    }
    const auto indices = indicesIn(*indexBuffer, indexBufferOffset, indexType);
    // The count of indices is in GPU memory and not known yet, so takesIndices judges the place
    // and the type without one.
    if (!takesIndices(indices)) return;
    _impl->draws.drawIndexedPrimitives(
        type, indices, {indirectBuffer->gpuAddress() + indirectBufferOffset, indirectBuffer});
}

void ZarnFenworFamilyRenderContext::drawIndexedPatches(
    std::uint64_t controlPoints, std::uint64_t patchStart, std::uint64_t patchCount,
    GantrelTellanBuffer* patchIndexBuffer, std::uint64_t patchIndexBufferOffset,
    GantrelTellanBuffer* controlPointIndexBuffer, std::uint64_t controlPointIndexBufferOffset,
    std::uint64_t instanceCount, std::uint64_t baseInstance) {
    if (!isOpen()) return;
    _impl->draws.drawPatches({Zarn::drawCount(controlPoints),
                              {patchIndexBuffer, patchIndexBufferOffset},
                              {controlPointIndexBuffer, controlPointIndexBufferOffset}},
                             Zarn::drawCount(patchStart), Zarn::drawCount(patchCount),
                             Zarn::drawCount(instanceCount), Zarn::drawCount(baseInstance));
}

void ZarnFenworFamilyRenderContext::drawIndexedPatches(std::uint64_t controlPoints,
                                                       GantrelTellanBuffer* patchIndexBuffer,
                                                       std::uint64_t patchIndexBufferOffset,
                                                       GantrelTellanBuffer* controlPointIndexBuffer,
                                                       std::uint64_t controlPointIndexBufferOffset,
                                                       GantrelTellanBuffer* indirectBuffer,
                                                       std::uint64_t indirectBufferOffset) {
    if (!isOpen() || !reaches(indirectBuffer, indirectBufferOffset, drawBytes)) return;
    _impl->draws.drawPatches({Zarn::drawCount(controlPoints),
                              {patchIndexBuffer, patchIndexBufferOffset},
                              {controlPointIndexBuffer, controlPointIndexBufferOffset}},
                             {indirectBuffer->gpuAddress() + indirectBufferOffset, indirectBuffer});
}

void ZarnFenworFamilyRenderContext::executeCommandsInBuffer(
    GantrelTellanIndirectCommandBuffer* commands, GantrelTellanBuffer* rangeBuffer,
    std::uint64_t offset) {
    // The range to execute is itself in a buffer and is read by the GPU, so the size of the API's
    // own struct decides how many bytes must be there behind the offset.
    constexpr auto rangeBytes = sizeof(TLQIndirectCommandBufferExecutionRange);
    if (!isOpen() || !reaches(rangeBuffer, offset, rangeBytes)) return;
    // A null result from drawsIn means that there is nothing here to execute, and the call ends
    // without touching the pass.
    if (auto* const draws = drawsIn(commands)) {
        const auto address = rangeBuffer->gpuAddress() + offset;
        _impl->indirect.execute(*draws, {.address = address, .resource = rangeBuffer});
    }
}

void ZarnFenworFamilyRenderContext::drawMeshThreadgroupsWithIndirectBuffer(
    GantrelTellanBuffer* indirectBuffer, std::uint64_t indirectBufferOffset,
    TLQSize threadsPerObjectThreadgroup, TLQSize threadsPerMeshThreadgroup) {
    if (!isOpen() || !reaches(indirectBuffer, indirectBufferOffset, threadgroupCountBytes)) return;
    drawMeshes({indirectBuffer->gpuAddress() + indirectBufferOffset, indirectBuffer},
               threadsPerObjectThreadgroup, threadsPerMeshThreadgroup);
}

// ---- Object and mesh functions

Zarn::StageSetters ZarnFenworFamilyRenderContext::object() {
    // Asking for the bindings is already a use of geometry(), which sets up the part of the
    // context for object and mesh functions when it is first needed. Needs an encoder with a
    // context, as _impl is dereferenced at once.
    return {_impl->common, _impl->geometry().object.bindings, Zarn::poolRecords};
}

Zarn::StageSetters ZarnFenworFamilyRenderContext::mesh() {
    return {_impl->common, _impl->geometry().mesh.bindings, Zarn::poolRecords};
}

// ---- Residency

namespace {

// The pass has two halves, vertex work and then fragment work. Object and mesh functions belong to
// the first, tile functions to the second.
constexpr std::uint64_t beforePixels =
    TLQRenderStagesVertex | TLQRenderStagesObject | TLQRenderStagesMesh;
constexpr std::uint64_t ofPixels = TLQRenderStagesFragment | TLQRenderStagesTile;

constexpr std::uint32_t usedAnywhere = Zarn::vertexStage.readUsage | Zarn::fragmentStage.readUsage;

bool writes(std::uint64_t usage) { return usage & TLQResourceUsageWrite; }
// A write counts as a use too, so a resource that is declared as written alone still gets the read
// bits of its stages.
bool uses(std::uint64_t usage) {
    return usage & (TLQResourceUsageRead | TLQResourceUsageWrite | TLQResourceUsageSample);
}

/// Writes count for the last half of the pass that makes them.
std::uint32_t usageIn(std::uint64_t stages, std::uint64_t usage) {
    const auto& vertex = Zarn::vertexStage;
    const auto& fragment = Zarn::fragmentStage;
    std::uint32_t result = 0;
    if (uses(usage) && stages & beforePixels) result |= vertex.readUsage;
    if (uses(usage) && stages & ofPixels) result |= fragment.readUsage;
    // The test for pixels has to come first. A write by vertex and fragment stages together gives
    // the read bits of both halves but the write bit of fragments alone; with the tests swapped it
    // would count as finished after vertex work, while fragments still write.
    if (writes(usage) && stages & ofPixels) return result | fragment.writeUsage;
    if (writes(usage) && stages & beforePixels) return result | vertex.writeUsage;
    return result;
}

// Heaps are declared as read, never as written. Object and mesh stages have a bit of their own
// here, whereas usageIn counts them as vertex work.
std::uint32_t heapUsageIn(std::uint64_t stages) {
    return (stages & TLQRenderStagesVertex ? Zarn::vertexStage.readUsage : 0) |
           (stages & ofPixels ? Zarn::fragmentStage.readUsage : 0) |
           (stages & (TLQRenderStagesObject | TLQRenderStagesMesh) ? +Zarn::resourceUsageMeshRead
                                                                   : 0);
}

/// A list that is full drops the whole record, so the pass goes on in a new one before. When what
/// was declared so far fills that one too, nothing helps.
Zarn::DeclaredResources& withRoom(Zarn::RenderContext& pass) {
    const auto& list = *pass.common.storage.resourceList;
    // One resource can take up to partsOfAResource entries, so there must be room for all of them
    // before the first is added; exactly that many is enough. Once the list has refused something,
    // no further split is tried.
    if (list.room() < Zarn::ContextCommon::partsOfAResource && !list.refused()) {
        pass.restartRenderPass(Zarn::RenderContext::splitByResources);
    }
    // Returned whether or not the pass could be split. Callers must fetch it anew for each
    // resource and declare through it at once, so that the entries land in the record that is open
    // now.
    return pass.declared;
}

}  // namespace

void ZarnFenworFamilyRenderContext::useResource(GantrelTellanResource* resource,
                                                std::uint64_t usage) {
    if (!isOpen() || !resource) return;
    // No stages are named, so a write is put down to fragments, the last half that could make it.
    // This matches what usageIn gives for all stages together.
    const auto written = writes(usage) ? Zarn::fragmentStage.writeUsage : 0;
    withRoom(*_impl).use(_impl->common, *resource, usedAnywhere | written,
                         (uses(usage) ? usedAnywhere : 0) | written);
}

void ZarnFenworFamilyRenderContext::useResource(GantrelTellanResource* resource,
                                                std::uint64_t usage, std::uint64_t stages) {
    if (!isOpen() || !resource) return;
    // No stages, or a usage of 0, give an access of 0. Otherwise both arguments are the same,
    // unlike in the call without stages, where the first names both halves as readers whatever the
    // usage is.
    const auto access = usageIn(stages, usage);
    withRoom(*_impl).use(_impl->common, *resource, access, access);
}

void ZarnFenworFamilyRenderContext::useResources(GantrelTellanResource* const* resources,
                                                 std::uint64_t count, std::uint64_t usage) {
    // Each resource goes through the check for room on its own, so the pass may be split in the
    // middle of the array. Null entries are passed over.
    for (std::uint64_t i = 0; i < count; ++i) useResource(resources[i], usage);
}

void ZarnFenworFamilyRenderContext::useResources(GantrelTellanResource* const* resources,
                                                 std::uint64_t count, std::uint64_t usage,
                                                 std::uint64_t stages) {
    for (std::uint64_t i = 0; i < count; ++i) useResource(resources[i], usage, stages);
}

void ZarnFenworFamilyRenderContext::useHeap(_TLQHeap* heap) {
    // Stands for the read bits of vertices and fragments, the latter covering tile functions as
    // well. Object and mesh functions are not included; for them the caller has to name the
    // stages.
    if (isOpen()) useHeap(heap, TLQRenderStagesVertex | TLQRenderStagesFragment);
}

void ZarnFenworFamilyRenderContext::useHeap(_TLQHeap* heap, std::uint64_t stages) {
    if (isOpen() && heap) withRoom(*_impl).useHeap(_impl->common, *heap, heapUsageIn(stages));
}

void ZarnFenworFamilyRenderContext::useHeaps(_TLQHeap* const* heaps, std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) useHeap(heaps[i]);
}

void ZarnFenworFamilyRenderContext::useHeaps(_TLQHeap* const* heaps, std::uint64_t count,
                                             std::uint64_t stages) {
    for (std::uint64_t i = 0; i < count; ++i) useHeap(heaps[i], stages);
}

void ZarnFenworFamilyRenderContext::useResidencySet(GantrelTellanResidencySet* set) {
    if (!isOpen() || !set) return;
    _impl->common.keep(set);
    // A set comes without stages, so it is declared for all of them: the read bits of vertices and
    // fragments and the one for object and mesh functions.
    withRoom(*_impl).useResidencySet(_impl->common, *set, heapUsageIn(beforePixels | ofPixels));
}

void ZarnFenworFamilyRenderContext::useResidencySets(GantrelTellanResidencySet* const* sets,
                                                     std::uint64_t count) {
    for (std::uint64_t i = 0; i < count; ++i) useResidencySet(sets[i]);
}

// ---- Attachments

namespace {

/// The attachments of an open pass as its descriptor would name them.
TLQRenderPassDescriptor describe(const Zarn::FramebufferDriverConfig& config) {
    // Filled in just far enough for checkPass: layers, images and resolve targets. Load and store
    // actions keep the defaults of the descriptor. Attachments that the pass lacks come out with
    // null textures.
    TLQRenderPassDescriptor pass;
    pass.renderTargetArrayLength = config.layerCount;
    for (std::size_t i = 0; i < Zarn::attachmentCount; ++i) {
        auto& attachment = i == Zarn::depthIndex     ? pass.depthAttachment
                           : i == Zarn::stencilIndex ? pass.stencilAttachment
                                                     : pass.colorAttachments[i];
        // std::tie holds references, so both names stand for the images in `config` itself and
        // nothing is copied.
        const auto& [image, resolve] =
            std::tie(config.attachments[i].image, config.attachments[i].resolve);
        attachment.texture = static_cast<GantrelTellanTexture*>(image.resource);
        attachment.slice = image.slice;
        attachment.level = image.level;
        attachment.depthPlane = image.depthPlane;
        attachment.resolveTexture = static_cast<GantrelTellanTexture*>(resolve.resource);
        attachment.resolveSlice = resolve.slice;
        attachment.resolveLevel = resolve.level;
        attachment.resolveDepthPlane = resolve.depthPlane;
        // The descriptor has one flag where the configuration has one for each image. The resolve
        // target's counts if there is one, and the image's own otherwise.
        attachment.verticalFlip = (resolve.resource ? resolve : image).flipped;
    }
    return pass;
}

/// Whether the pass could have had the target from its beginning.
bool canAddTarget(const Zarn::FramebufferDriverConfig& config, std::size_t attachment,
                  const Zarn::AttachmentImage& target, ZarnFenworFamilyDevice& device) {
    // The check works on a copy, so a target that is refused leaves the open pass as it was. A
    // resolve target that the attachment already has is replaced in it, not added to.
    auto changed = config;
    changed.attachments[attachment].resolve = target;
    return bool(Zarn::checkPass(describe(changed), device));
}

}  // namespace

void ZarnFenworFamilyRenderContext::setResolveTexture(const char* method, std::uint64_t attachment,
                                                      GantrelTellanTexture* texture,
                                                      std::uint64_t slice, std::uint64_t depthPlane,
                                                      std::uint64_t level,
                                                      std::optional<bool> flipped) {
    if (!isOpen(method)) return;
    const auto& config = _impl->framebuffer.config;
    // The range is tested first because the shift needs an index within the mask. With `present`
    // 5, which is binary 101, attachment 1 gives 5 >> 1 & 1 = 0 and fails, while attachment 2
    // gives 1 and goes on.
    if (attachment >= Zarn::attachmentCount || !(config.present >> attachment & 1)) {
        return fail(method, "There is no such attachment");
    }
    if (!texture) return fail(method, "The texture cannot be resolved to");
    // When the caller does not say whether the target is flipped, it takes over the flag of the
    // resolve target that the attachment has now.
    const Zarn::AttachmentImage target{
        texture,
        static_cast<ZarnFenworFamilyTexture*>(texture)->impl(),
        Zarn::drawCount(slice),
        Zarn::drawCount(level),
        Zarn::drawCount(depthPlane),
        flipped.value_or(config.attachments[attachment].resolve.flipped)};
    auto& device = static_cast<ZarnFenworFamilyDevice&>(*_device);
    if (!canAddTarget(config, attachment, target, device)) {
        return fail(method, "The texture cannot be resolved to");
    }
    // Captures copies, as it may run long after this call has returned. For the same reason it
    // reports a lack of room to the command buffer of the context that it gets, and not through
    // this encoder.
    const auto add = [=](Zarn::RenderContext& context) {
        if (context.addResolveTarget(attachment, target)) return;
        context.common.commandBuffer.fail(
            "The pass has no room for another texture, and cannot be split");
    };
    if (!_pass) return add(*_impl);
    // The queued change names the texture when this call is long over, so the texture is handed to
    // keep before that.
    _impl->common.keep(texture);
    // `device` is itself a reference to the encoder's device, so capturing it by reference leads
    // to that object and not to a local variable that is gone by then.
    _pass->changeLater([=, &device](Zarn::RenderContext& last) {
        // Other encoders of the pass may have added theirs since.
        if (canAddTarget(last.framebuffer.config, attachment, target, device)) return add(last);
        last.common.commandBuffer.fail("The texture cannot be resolved to any more");
    });
}

void ZarnFenworFamilyRenderContext::setCleared(std::size_t attachment) {
    // Once draws have tested against the old contents, these are needed and nothing may be
    // dropped. That is why this must be asked before the contents are marked as replaced or their
    // loading is given up.
    if (!isOpen() || _impl->hasReadContents(attachment)) return;
    // A share can speak for its own draws alone, so it just leaves a mark in its context. An own
    // pass has no other readers and changes its framebuffer directly.
    if (_pass) {
        _impl->replaced |= Zarn::attachmentBit(attachment);
    } else {
        _framebuffer->storeActions.dropLoaded(attachment);
    }
}

// ---- Order

void ZarnFenworFamilyRenderContext::textureBarrier() {
    // Later draws wait from their vertices on until the fragments of earlier ones are done.
    if (isOpen()) _impl->memoryBarrier(TLQRenderStagesFragment, TLQRenderStagesVertex);
}

void ZarnFenworFamilyRenderContext::memoryBarrierWithScope(std::uint64_t scope,
                                                           std::uint64_t afterStages,
                                                           std::uint64_t beforeStages) {
    // The scope is compared as a whole, not bit by bit. If it names buffers or textures beside the
    // render targets, the stages of the caller stand, because vertices may touch those.
    if (!isOpen()) return;
    // Only fragments touch the attachments.
    if (scope == TLQBarrierScopeRenderTargets) afterStages = beforeStages = TLQRenderStagesFragment;
    _impl->memoryBarrier(afterStages, beforeStages);
}

void ZarnFenworFamilyRenderContext::memoryBarrierWithResources(GantrelTellanResource* const*,
                                                               std::uint64_t,
                                                               std::uint64_t afterStages,
                                                               std::uint64_t beforeStages) {
    // The list of resources is not looked at: the barrier holds for all memory between these
    // stages, which is more than was asked for but covers it.
    if (isOpen()) _impl->memoryBarrier(afterStages, beforeStages);
}

void ZarnFenworFamilyRenderContext::updateFence(GantrelTellanFence* fence,
                                                std::uint64_t afterStages) {
    if (isOpen() && fence) _impl->updateFence(*fence, afterStages);
}

void ZarnFenworFamilyRenderContext::waitForFence(GantrelTellanFence* fence,
                                                 std::uint64_t beforeStages) {
    if (isOpen() && fence) _impl->waitForFence(*fence, beforeStages);
}

void ZarnFenworFamilyRenderContext::barrierAfterQueueStages(std::uint64_t after,
                                                            std::uint64_t before) {
    if (isOpen()) _impl->common.barriers.addBackFacingBarrier(after, before, 1);
}

void ZarnFenworFamilyRenderContext::insertSplit() {
    // A closed encoder returns quietly through the first half of the condition. An open one fails
    // only if restartRenderPass returns false, which means that the contents of the tiles could
    // not be carried over into a new record.
    if (!isOpen() || _impl->restartRenderPass(Zarn::RenderContext::splitByApplication)) return;
    fail(__func__, "The render pass cannot be split");
}

void ZarnFenworFamilyRenderContext::addSplitHandler(SplitHandler handler) {
    if (!isOpen()) return;
    auto& handlers = _impl->splitHandlers;
    // New handlers go to the front: after adding A and then B the list is B, A. The entry holds a
    // bare `this`, so the encoder must be there for as long as its pass can be split.
    handlers.insert(handlers.begin(), [this, handler = std::move(handler)](std::uint64_t reasons) {
        handler(*this, reasons);
    });
}

// ---- Counters

void ZarnFenworFamilyRenderContext::sampleCountersInBuffer(TLQCounterSampleBuffer*, std::uint64_t,
                                                           bool) {
    // Counters cannot be sampled in the middle of a render encoder; the call is reported and no
    // sample is taken.
    Zarn::reportSampleInEncoder("TLQRenderCommandEncoder");
}

bool ZarnFenworFamilyRenderContext::setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer*,
                                                                          std::uint64_t,
                                                                          std::uint64_t,
                                                                          std::uint64_t) {
    // This form with one pair of indices is not supported. The log names the form to use instead,
    // and then the call ends in the exception that an unknown method would raise, so it never
    // returns a value.
    Zarn::logLine({"zarna_tlq_render", __LINE__, __func__},
                  "Please use setTLQCounterSampleLocationWithBuffer:vertexStartIndex:"
                  "vertexEndIndex:fragmentStartIndex:fragmentEndIndex:");
    throw TLQException::unrecognizedSelector(
        "setTLQCounterSampleLocationWithBuffer:startIndex:endIndex:dm:");
}

bool ZarnFenworFamilyRenderContext::setTLQCounterSampleLocationWithBuffer(
    TLQCounterSampleBuffer* buffer, std::uint64_t vertexStartIndex, std::uint64_t vertexEndIndex,
    std::uint64_t fragmentStartIndex, std::uint64_t fragmentEndIndex) {
    // The four indices keep their order: start and end of vertex work, then start and end of
    // fragment work. False also when the encoder is not open.
    return isOpen() &&
           _impl->samples.addAttachment(
               buffer, {Zarn::drawCount(vertexStartIndex), Zarn::drawCount(vertexEndIndex),
                        Zarn::drawCount(fragmentStartIndex), Zarn::drawCount(fragmentEndIndex)});
}

// ---- Who makes them

namespace Zarn {

void addRenderEncoders(EncoderFactories& factories) {
    // Static, so that the lambdas below can use it without capturing anything.
    static constexpr char method[] = "renderCommandEncoderWithDescriptor";
    factories.render = [](ZarnFenworFamilyCommandBuffer& commandBuffer,
                          const RenderEncoderRequest& request,
                          const ProgramSampling* sampling) -> Ref<RenderEncoder> {
        // Without a descriptor there is nothing to begin, so this is asked before an encoder is
        // made. In this factory and the two below, null also tells the caller that
        // initWithCommandBuffer has refused; the encoder made for it goes away with its last
        // reference.
        if (!TLQRequire(request.descriptor, nullptr, method)) return nullptr;
        // `sampling` decides the kind of encoder: null gives the ordinary one, anything else the
        // one for tools, which takes the settings as a further argument.
        if (sampling) {
            auto encoder = platform::make<ZarnFenworFamilySampledRenderContext>();
            const bool isReady = encoder->initWithCommandBuffer(&commandBuffer, request, *sampling);
            return isReady ? encoder : nullptr;
        }
        auto encoder = platform::make<ZarnFenworFamilyRenderContext>();
        if (!encoder->initWithCommandBuffer(&commandBuffer, request)) return nullptr;
        return encoder;
    };
    factories.parallelRender =
        [](ZarnFenworFamilyCommandBuffer& commandBuffer,
           TLQRenderPassDescriptor* descriptor) -> Ref<GantrelTellanParallelRenderCommandEncoder> {
        if (!TLQRequire(descriptor, nullptr, method)) return nullptr;
        auto encoder = platform::make<ZarnFenworFamilyThreadedRenderPass>();
        return encoder->initWithCommandBuffer(&commandBuffer, descriptor) ? encoder : nullptr;
    };
    factories.renderNext = [](ZarnFenworFamilyCommandBuffer_tlqnext& commandBuffer,
                              TLQRenderPassDescriptor* descriptor, std::uint64_t options,
                              bool samplesPrograms) -> Ref<RenderEncoderNext> {
        if (!TLQRequire(descriptor, nullptr, method)) return nullptr;
        if (samplesPrograms) {
            auto encoder = platform::make<ZarnFenworFamilySampledRenderContext_tlqnext>();
            return encoder->initWithCommandBuffer(&commandBuffer, descriptor) ? encoder : nullptr;
        }
        auto encoder = platform::make<ZarnFenworFamilyRenderContext_tlqnext>();
        if (!encoder->initWithCommandBuffer(&commandBuffer, descriptor, options)) return nullptr;
        return encoder;
    };
    factories.mergeRenderEncoders = joinSuspendedPasses;
}

}  // namespace Zarn
