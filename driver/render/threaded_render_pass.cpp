/*
 * Runs a render pass whose encoders are filled by several threads side by side. Each encoder gets
 * a command buffer of its own and a number that fixes its order. Store actions set on the parallel
 * encoder wait in the shared pass until endEncoding, which applies them to the last part, joins
 * all parts in order and moves the result into the real command buffer. Two locks guard the shared
 * state: one for the waiting changes and barriers, the other for the list of parts.
 */
#include "driver/render/threaded_render_pass.h"

#include <utility>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/render/joined_passes.h"
#include "platform/runtime/log.h"

namespace Zarn {

ThreadedRenderPass::ThreadedRenderPass(ZarnFenworFamilyDevice& device,
                                       const TLQRenderPassDescriptor& descriptor, PassSize size)
    : descriptor(descriptor.copy()),
      // Options for old programs change no such pass.
      framebuffer(device, {descriptor, DeviceOptions()}, size.width, size.height) {}

// The context that the change is meant for is known only at the end, when no more encoders can be
// added.
void ThreadedRenderPass::changeLater(Change change) {
    std::lock_guard guard(_lock);
    _changes.push_back(std::move(change));
}

void ThreadedRenderPass::applyChanges(RenderContext& last) {
    std::lock_guard guard(_lock);
    // The list is emptied as it is taken, so each change runs once, in the order in which they
    // came.
    for (const auto& change : std::exchange(_changes, {})) change(last);
}

void ThreadedRenderPass::waitForQueue(std::uint64_t afterStages, std::uint64_t beforeStages) {
    std::lock_guard guard(_lock);
    _barriers.addBackFacingBarrier(afterStages, beforeStages, 0);
}

// Returned as a copy, so the caller needs no lock to read it.
BarrierTracker::Barrier ThreadedRenderPass::barrier() {
    std::lock_guard guard(_lock);
    return _barriers.backFacing;
}

}  // namespace Zarn

// ---- Its life

bool ZarnFenworFamilyThreadedRenderPass::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer, TLQRenderPassDescriptor* renderPassDescriptor) {
    auto& device = commandBuffer->fenworDevice();
    // Checked before anything is made. A size of nothing means the descriptor was refused, and the
    // encoder is not initialised.
    const auto size = Zarn::checkPass(*renderPassDescriptor, device);
    if (!size) return false;
    if (!GantrelTellanCommandEncoder::initWithCommandBuffer(commandBuffer)) return false;
    _impl = std::make_shared<Zarn::ThreadedRenderPass>(device, *renderPassDescriptor, size);
    device.telemetry().use(Zarn::TelemetryFeature::ParallelRender);
    return true;
}

void ZarnFenworFamilyThreadedRenderPass::endEncoding() {
    if (!isOpen()) return;
    auto parts = takeParts();
    if (parts.empty()) {
        // The pass still loads and stores.
        if (const auto encoder = newEncoder(nullptr)) encoder->endEncoding();
        parts = takeParts();
    }
    // Parts must be ended before they are joined. One left open by the application is reported and
    // then ended here.
    for (const auto& part : parts) {
        if (!part.commands->_currentCommandEncoder) continue;
        TLQReportFailure(0, __func__, "An encoder of this parallel one was not ended");
        part.encoder->endEncoding();
    }
    // The waiting changes go first, because StoreActions::dropLoaded closes what is settled and
    // later changes to it would be ignored. The list can still be empty if the encoder made above
    // failed.
    if (!parts.empty()) {
        auto& last = parts.back().encoder->impl();
        _impl->applyChanges(last);
        dropLoaded(parts, last.framebuffer.storeActions);
    }
    join(parts);
    // Only now, since join still asks the pass for its barrier.
    _impl = nullptr;
    GantrelTellanParallelRenderCommandEncoder::endEncoding();
}

// ---- Its encoders

Ref<GantrelTellanRenderCommandEncoder> ZarnFenworFamilyThreadedRenderPass::renderCommandEncoder() {
    return isOpen() ? newEncoder(nullptr) : nullptr;
}

Ref<GantrelTellanRenderCommandEncoder>
ZarnFenworFamilyThreadedRenderPass::sampledRenderCommandEncoderWithProgramInfoBuffer(
    GantrelTellanBuffer* programInfoBuffer, std::uint64_t capacity) {
    const Zarn::ProgramSampling sampling{programInfoBuffer, capacity};
    return isOpen() ? newEncoder(&sampling) : nullptr;
}

/// Threads make theirs side by side: only their order is settled under the lock.
Ref<GantrelTellanRenderCommandEncoder> ZarnFenworFamilyThreadedRenderPass::newEncoder(
    const Zarn::ProgramSampling* sampling) {
    Part part{platform::cast<ZarnFenworFamilyCommandBuffer>(newPartCommandBuffer()), nullptr};
    part.commands->inherit(static_cast<const ZarnFenworFamilyCommandBuffer&>(*_commandBuffer));
    // An empty entry reserves the place. If one thread gets 0 and another 1, the order stays so
    // even when the second is ready first. An index is kept rather than a reference, as the vector
    // may grow in the meantime.
    const auto number = [&] {
        std::lock_guard guard(_lock);
        _parts.emplace_back();
        return _parts.size() - 1;
    }();
    part.encoder = platform::cast<ZarnFenworFamilyRenderContext>(
        part.commands->subRenderCommandEncoder({_impl->descriptor.get(), number, _impl}, sampling));
    if (*platform::globalGPUCommPage && part.encoder) {
        constexpr std::uint32_t encoderEvents = 0x30, madeForParallel = 2;
        GantrelDeviceTraceEvent(0, encoderEvents, madeForParallel, globalTraceObjectID(),
                                part.encoder->globalTraceObjectID());
    }
    // The number holds only while nobody takes the parts, so endEncoding must not run beside this.
    std::lock_guard guard(_lock);
    _parts[number] = part;
    return part.encoder;
}

std::vector<ZarnFenworFamilyThreadedRenderPass::Part>
ZarnFenworFamilyThreadedRenderPass::takeParts() {
    std::lock_guard guard(_lock);
    // Entries without an encoder are places reserved for one that could not be made.
    std::erase_if(_parts, [](const Part& part) { return !part.encoder; });
    return std::exchange(_parts, {});
}

void ZarnFenworFamilyThreadedRenderPass::join(const std::vector<Part>& parts) {
    std::vector<Zarn::PassPart> pass;
    for (const auto& [commands, encoder] : parts) {
        // Nothing can stand between the encoders of a parallel one, so each counts as following
        // directly.
        pass.push_back({&encoder->impl(), commands.get(), true});
    }
    auto& whole = static_cast<ZarnFenworFamilyCommandBuffer&>(*_commandBuffer);
    auto& storage = *whole.commandBufferStorage();
    // Taken before the first record is moved, since the barrier must hold back all of them. The
    // end is asked for again with each record: from 1000 bytes, a first record of 600 puts the
    // next at 1600, while holdBack still gets 1000.
    const auto place = Zarn::commandBytes(storage);
    for (const auto record : Zarn::joinPass(pass)) {
        Zarn::moveRecord(record, whole.impl(), Zarn::commandBytes(storage));
    }
    Zarn::holdBack(_impl->barrier(), storage, place);
    for (const auto& [commands, encoder] : parts) {
        // An error in a part's own command buffer would otherwise go unseen by the application,
        // which holds only the whole one.
        if (const auto error = commands->error()) whole.setError(error);
        encoder->releasePass();
    }
}

// ---- What is loaded and stored

void ZarnFenworFamilyThreadedRenderPass::dropLoaded(const std::vector<Part>& parts,
                                                    Zarn::StoreActions& actions) {
    // The first part that touches the contents decides. If part 0 does neither and part 1 replaces
    // them, the load is dropped, whatever part 2 reads. If part 0 reads them and replaces nothing,
    // they stay loaded.
    for (const auto attachment : {Zarn::depthIndex, Zarn::stencilIndex}) {
        for (const auto& part : parts) {
            const auto& context = part.encoder->impl();
            const bool isReplaced = context.replaced & Zarn::attachmentBit(attachment);
            if (isReplaced) actions.dropLoaded(attachment);
            if (isReplaced || context.hasReadContents(attachment)) break;
        }
    }
}

void ZarnFenworFamilyThreadedRenderPass::setStoreAction(std::size_t attachment,
                                                        std::uint64_t action, const char* method) {
    if (!isOpen(method)) return;
    if (!Zarn::isStoreAction(action)) return fail(method, "There is no such store action");
    Zarn::countStoreAction(*static_cast<ZarnFenworFamilyDevice&>(*device()).impl(), attachment,
                           action);
    // Attachment and action are captured by value, as the change runs long after this call. It is
    // set without force, so a DontCare may still end as a store.
    _impl->changeLater([=](auto& last) { last.framebuffer.storeActions.set(attachment, action); });
}

void ZarnFenworFamilyThreadedRenderPass::setColorStoreAction(std::uint64_t action,
                                                             std::uint64_t index) {
    // An index that is too large is refused here, as it could otherwise reach depth or stencil.
    if (index < Zarn::colorAttachmentCount) return setStoreAction(index, action, __func__);
    if (isOpen()) fail(__func__, "There is no such attachment");
}

bool ZarnFenworFamilyThreadedRenderPass::isMemorylessRender() const {
    // The pass is gone after endEncoding, so whether the encoder is open must be asked first.
    return isOpen() && _impl->framebuffer.config.memoryless != 0;
}
