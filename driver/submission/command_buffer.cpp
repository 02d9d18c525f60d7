/*
 * Takes a command buffer from its creation on a queue to its commit. Settings from the queue and
 * the descriptor go into `_impl`, the state that encoders work with. `commit` ends the open
 * encoder, completes the records and only then hands over to the base class. `initWithQueue` comes
 * before the rest, and the destructor undoes its work only if it succeeded.
 */
#include "driver/submission/command_buffer.h"

#include <cstdio>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/submission/command_queue.h"
#include "driver/submission/deadline_profile.h"
#include "driver/submission/kernel_record.h"
#include "platform/runtime/log.h"

// --- Life --------------------------------------------------------------------------------------

bool ZarnFenworFamilyCommandBuffer::initWithQueue(ZarnFenworFamilyCommandQueue* queue,
                                                  bool retainedReferences) {
    if (!GantrelTellanCommandBuffer::initWithQueue(queue, retainedReferences)) return false;
    auto& device = fenworDevice();
    // The owner also marks a successful start: the destructor does nothing while it is null, so
    // the device gets no end without a start.
    _impl.owner = _impl.commandBuffer = this;
    // Remembered as it is now, because the queue's priority may change before the commit;
    // `checkPriority` compares the two.
    _impl.priority = queue->currentPriority();
    _impl.groupUsage = &_groupUsage;
    device.alertCommandBufferActivityStart();
    return true;
}

void ZarnFenworFamilyCommandBuffer::configWithCommandBufferDescriptor(
    TLQCommandBufferDescriptor* descriptor) {
    GantrelTellanCommandBuffer::configWithCommandBufferDescriptor(descriptor);
    // Without a profile of this class, the profile and the namespace stay as they were.
    if (const auto profile =
            platform::cast<ZarnFenworFamilyDeadlineProfile>(descriptor->deadlineProfile)) {
        _deadlineProfile = profile;
        _impl.deadlineNamespaceID = profile->identifier();
    }
    _impl.finePreemptionDisabled = descriptor->disableFineGrainedComputePreemption;
    _captureProgramAddressTable = descriptor->captureProgramAddressTable;
    _cloneIntersectionFunctionTablesPerDispatch =
        descriptor->cloneIntersectionFunctionTablesPerDispatch;
}

void ZarnFenworFamilyCommandBuffer::inherit(const ZarnFenworFamilyCommandBuffer& whole) {
    // Copies the values only. `_impl.groupUsage` goes on pointing at this buffer's own member, not
    // at that of `whole`.
    _groupUsage = whole._groupUsage;
    _captureProgramAddressTable = whole._captureProgramAddressTable;
    _impl.finePreemptionDisabled = whole._impl.finePreemptionDisabled;
    // Programs may write to what they hold, so caches are flushed.
    commandBufferStorage()->residencySets = whole.commandBufferStorage()->residencySets;
}

ZarnFenworFamilyCommandBuffer::~ZarnFenworFamilyCommandBuffer() {
    if (!_impl.owner) return;
    // Runs while the device still counts this buffer as active; the end is reported last.
    endPreviousRender(nullptr);
    fenworDevice().alertCommandBufferActivityComplete();
}

ZarnFenworFamilyDevice& ZarnFenworFamilyCommandBuffer::fenworDevice() const {
    return static_cast<ZarnFenworFamilyDevice&>(*device());
}

ZarnFenworFamilyCommandQueue& ZarnFenworFamilyCommandBuffer::fenworQueue() const {
    return static_cast<ZarnFenworFamilyCommandQueue&>(*commandQueue());
}

const Zarn::EncoderFactories& ZarnFenworFamilyCommandBuffer::encoders() const {
    return *fenworDevice().impl()->encoders;
}

// --- Commit ------------------------------------------------------------------------------------

void ZarnFenworFamilyCommandBuffer::commit() {
    // A buffer that is no longer encoding skips all steps below, so a second commit is not counted
    // and its records are not completed twice.
    if (status() != TLQCommandBufferStatusEncoding) {
        return GantrelTellanCommandBuffer::commit();  // which reports it
    }
    GantrelTellanCommandBuffer::validate();
    fenworQueue().countCommit();
    checkPriority();
    // The open encoder ends before `completeRecords` goes through the storage, so that its last
    // record is there too.
    commitEncoder();
    if (reportsEncoders()) prepareDebugBuffer();
    Zarn::completeRecords(*fenworDevice().impl(), *commandBufferStorage());
    // `_groupUsage` is final from here on. Clearing the pointer keeps later users of `_impl` from
    // adding to it.
    _impl.groupUsage = nullptr;
    GantrelTellanCommandBuffer::commit();
}

void ZarnFenworFamilyCommandBuffer::commitWithDeadline(std::uint64_t deadline) {
    // The deadline travels through these members to `fillCommandBufferArgs`, so they are set
    // before `commit`. A plain `commit` leaves them alone, even if the descriptor brought a
    // deadline profile.
    _deadline = deadline;
    _deadlineNamespaceID = _impl.deadlineNamespaceID;
    commit();
}

void ZarnFenworFamilyCommandBuffer::fillCommandBufferArgs(
    GantrelCommandQueueCommandBufferArgs& args, GantrelTellanCommandQueue* queue) {
    args.deadline = _deadline;
    args.deadlineNamespaceID = _deadlineNamespaceID;
    GantrelTellanCommandBuffer::fillCommandBufferArgs(args, queue);
}

/// Compute encoders size their memory by the priority that the queue had when they were made.
void ZarnFenworFamilyCommandBuffer::checkPriority() const {
    const auto current = fenworQueue().currentPriority();
    // Only buffers with a compute encoder are concerned. If one was made at priority 1 and the
    // queue is now at 2, the message is logged and the commit goes on as usual.
    if (!_impl.hasComputeEncoder || _impl.priority == current) return;
    char text[256];
    std::snprintf(text, sizeof text,
                  "Zarn: TLQComputeEncoder encoded with priority %u, but TLQCommandQueue is "
                  "currently set to priority %u, could result in suboptimal perf or higher than "
                  "expected memory footprint!\n",
                  _impl.priority, current);
    // The same text goes out once for each of the two levels that is enabled, so it can appear
    // twice.
    for (const auto level : {platform::LogLevel::error, platform::LogLevel::info}) {
        if (platform::logEnabled(level)) platform::systemLog(level, text);
    }
}
