#include "driver/submission/command_buffer.h"

#include <cstdio>
#include <cstring>
#include <utility>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/device/shader_sampling.h"
#include "driver/resources/counters.h"
#include "driver/resources/mempool.h"
#include "driver/resources/resource_group.h"
#include "driver/submission/command_queue.h"
#include "driver/submission/deadline_profile.h"
#include "driver/submission/debug_encoder.h"
#include "driver/submission/kernel_command.h"
#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"

using Zarn::ProgramSampling;
using Zarn::Fenwo::EncoderComputeServiceConfigA;

namespace {

constexpr std::uint64_t encoderExecutionStatus = 1;  ///< an error option

// --- Debug buffer: a count, then one word for each status ---------------------------------------

constexpr std::size_t debugBufferFront = 8;
constexpr std::size_t debugBytesPerEncoder = 2 * sizeof(Zarn::EncoderStatus);

/// What the application learns, by the status of the kernel.
constexpr std::uint64_t errorStates[] = {3, 2, 2, 4};
constexpr std::uint64_t errorStateUnknown = 1;

// --- Encoders that go on -----------------------------------------------------------------------

bool preferenceSet(const char* key) { return platform::preference("Tellan", key).as<bool>(); }

bool blitCoalescingDisabled(const GantrelTellanDevice& device) {
    static const bool disabled =
        preferenceSet("disableBlitEncoderCoalescing") || preferenceSet("disableEncoderCoalescing");
    return disabled || device.disableBlitEncoderCoalescing || device.disableEncoderCoalescing;
}

bool computeCoalescingDisabled(const GantrelTellanDevice& device) {
    static const bool disabled = preferenceSet("disableComputeEncoderCoalescing") ||
                                 preferenceSet("disableEncoderCoalescing");
    return disabled || device.disableComputeEncoderCoalescing || device.disableEncoderCoalescing;
}

template <class PassDescriptor>
TLQSampleBufferAttachment samplesOf(const PassDescriptor* descriptor) {
    if (!descriptor) return {};
    return Zarn::samplesOfEncoder(descriptor->sampleBufferAttachments);
}

/// A record is sampled when it starts and when it ends, into one buffer. So a request with a sample
/// of its start cannot join, and nothing can join behind a sample of an end.
bool joinSamples(TLQSampleBufferAttachment& open, const TLQSampleBufferAttachment& next) {
    const bool sameBuffer =
        !open.sampleBuffer || !next.sampleBuffer || open.sampleBuffer == next.sampleBuffer;
    if (!sameBuffer || next.startOfEncoderSampleIndex != TLQCounterDontSample ||
        open.endOfEncoderSampleIndex != TLQCounterDontSample) {
        return false;
    }
    if (next.sampleBuffer) open.sampleBuffer = next.sampleBuffer;
    open.endOfEncoderSampleIndex = next.endOfEncoderSampleIndex;
    return true;
}

EncoderComputeServiceConfigA configOf(TLQComputePassDescriptor* descriptor) {
    if (!descriptor) return {};
    return {.dispatchType = descriptor->dispatchType,
            .passDescriptor = descriptor,
            .substreamCount = std::uint32_t(descriptor->substreamCount),
            .allowCoalescing = descriptor->allowCommandEncoderCoalescing};
}

}  // namespace

std::unordered_map<std::uint64_t, std::uint8_t> Zarn::encoderStatuses(
    std::span<const std::uint8_t> debugBuffer, const std::vector<ProgressMarker>& markers) {
    std::unordered_map<std::uint64_t, std::uint8_t> statuses;
    std::uint32_t count = 0;
    if (debugBuffer.size() >= debugBufferFront) {
        std::memcpy(&count, debugBuffer.data(), sizeof count);
        const auto room = (debugBuffer.size() - debugBufferFront) / sizeof(EncoderStatus);
        if (count > room) count = 0;
    }
    for (std::size_t i = 0; i < count; ++i) {
        EncoderStatus word;
        std::memcpy(&word, debugBuffer.data() + debugBufferFront + i * sizeof word, sizeof word);
        auto& status = statuses[word.get<EncoderStatus::Identifier>()];
        status = std::max(status, std::uint8_t(word.get<EncoderStatus::Status>()));
    }

    // The record came in under its last encoder. When the GPU did not get that far, the status is
    // that of the encoder before, and those after it did not start.
    for (auto marker = markers.begin(); marker != markers.end();) {
        if (*marker->reached) {
            ++marker;
            continue;
        }
        const auto reporting = marker->reportingEncoder;
        const auto reported = statuses.extract(reporting);
        std::uint8_t status = reported ? reported.mapped() : 0;
        for (; marker != markers.end() && marker->reportingEncoder == reporting; ++marker) {
            if (reported && !*marker->reached) statuses.emplace(marker->earlierEncoder, status);
            status = 0;
        }
    }
    return statuses;
}

// --- Life --------------------------------------------------------------------------------------

bool ZarnFenworFamilyCommandBuffer::initWithQueue(ZarnFenworFamilyCommandQueue* queue,
                                                  bool retainedReferences) {
    if (!GantrelTellanCommandBuffer::initWithQueue(queue, retainedReferences)) return false;
    auto& device = fenworDevice();
    _impl.owner = _impl.commandBuffer = this;
    _impl.priority = queue->currentPriority();
    _impl.groupUsage = &_groupUsage;
    useInternalResidencySet(device.impl()->pools->imageStates.residencySet());
    device.alertCommandBufferActivityStart();
    return true;
}

void ZarnFenworFamilyCommandBuffer::configWithCommandBufferDescriptor(
    TLQCommandBufferDescriptor* descriptor) {
    GantrelTellanCommandBuffer::configWithCommandBufferDescriptor(descriptor);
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
    _groupUsage = whole._groupUsage;
    _captureProgramAddressTable = whole._captureProgramAddressTable;
}

ZarnFenworFamilyCommandBuffer::~ZarnFenworFamilyCommandBuffer() {
    if (!_impl.owner) return;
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
    if (status() != TLQCommandBufferStatusEncoding) {
        return GantrelTellanCommandBuffer::commit();  // which reports it
    }
    GantrelTellanCommandBuffer::validate();
    fenworQueue().countCommit();
    checkPriority();
    commitEncoder();
    if (reportsEncoders()) prepareDebugBuffer();
    auto& imageStates = fenworDevice().impl()->pools->imageStates;
    useInternalResidencySet(imageStates.residencySet());  // which may be newer than this
    imageStates.flushMappings();
    _impl.groupUsage = nullptr;
    GantrelTellanCommandBuffer::commit();
}

void ZarnFenworFamilyCommandBuffer::commitWithDeadline(std::uint64_t deadline) {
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
    if (!_impl.hasComputeEncoder || _impl.priority == current) return;
    char text[256];
    std::snprintf(text, sizeof text,
                  "Zarn: TLQComputeEncoder encoded with priority %u, but TLQCommandQueue is "
                  "currently set to priority %u, could result in suboptimal perf or higher than "
                  "expected memory footprint!\n",
                  _impl.priority, current);
    for (const auto level : {platform::LogLevel::error, platform::LogLevel::info}) {
        if (platform::logEnabled(level)) platform::systemLog(level, text);
    }
}

// --- What became of the encoders ---------------------------------------------------------------

std::uint64_t ZarnFenworFamilyCommandBuffer::getSupportedAndEnabledErrorOptions() {
    return errorOptions() & device()->getSupportedCommandBufferErrorOptions();
}

bool ZarnFenworFamilyCommandBuffer::reportsEncoders() {
    return getSupportedAndEnabledErrorOptions() & encoderExecutionStatus;
}

std::span<const std::uint8_t> ZarnFenworFamilyCommandBuffer::debugBuffer() {
    std::uint8_t *start, *end;
    getDebugBufferPointerStart(start, end);
    return {start, end};
}

void ZarnFenworFamilyCommandBuffer::prepareDebugBuffer() {
    allocDebugBuffer();
    const auto size = debugBuffer().size();
    const auto needed =
        debugBufferFront + debugBytesPerEncoder * commandBufferStorage()->encoderCount;
    if (size == 0 || size >= needed) return;
    growDebugBuffer(std::uint32_t(needed - size));
    if (debugBuffer().size() < needed) {
        platform::fatal("DebugBuffer Shmem's allocation (and grow) failed.\n");
    }
}

void ZarnFenworFamilyCommandBuffer::getDriverEncoderInfoData(
    const std::vector<Ref<TLQCommandBufferEncoderInfo>>& infos) {
    const auto statuses = Zarn::encoderStatuses(debugBuffer(), _impl.progressMarkers);
    for (const auto& info : infos) {
        const auto status = statuses.find(info->uniqueID());
        info->setErrorState(status == statuses.end() ? errorStateUnknown
                                                     : errorStates[status->second]);
    }
}

// --- Ended encoders ----------------------------------------------------------------------------

void ZarnFenworFamilyCommandBuffer::commitEncoder() {
    if (const auto encoder = std::exchange(_previousBlit, nullptr)) encoder->deferredEndEncoding();
    if (const auto encoder = std::exchange(_previousCompute, nullptr)) {
        encoder->deferredEndEncoding();
    }
    endPreviousRender(nullptr);
}

void ZarnFenworFamilyCommandBuffer::endPreviousRender(TLQRenderPassDescriptor* next) {
    if (const auto encoder = std::exchange(_previousRender, nullptr)) {
        encoder->deferredEndEncoding(next);
    }
}

// --- Blit and resource state -------------------------------------------------------------------

Ref<GantrelTellanBlitCommandEncoder> ZarnFenworFamilyCommandBuffer::blitCommandEncoder() {
    return blitCommandEncoderWithDescriptor(nullptr);
}

Ref<GantrelTellanBlitCommandEncoder>
ZarnFenworFamilyCommandBuffer::blitCommandEncoderWithDescriptor(TLQBlitPassDescriptor* descriptor) {
    if (!encoders().blit) return notSupported(__func__);
    if (!takesCommands(__func__)) return nullptr;
    if (tryCoalescingPreviousBlitCommandEncoder(descriptor)) {
        const auto encoder = std::exchange(_previousBlit, nullptr);
        encoder->reInitWithCommandBuffer(this);
        return encoder;
    }
    commitEncoder();
    return encoders().blit(*this, descriptor);
}

/// With execution status each blit encoder reports on its own.
bool ZarnFenworFamilyCommandBuffer::tryCoalescingPreviousBlitCommandEncoder(
    TLQBlitPassDescriptor* descriptor) {
    return _previousBlit && _previousBlit->canContinue() && !blitCoalescingDisabled(*device()) &&
           !reportsEncoders() && joinSamples(_previousBlit->samples, samplesOf(descriptor));
}

Ref<GantrelTellanResourceStateCommandEncoder>
ZarnFenworFamilyCommandBuffer::resourceStateCommandEncoder() {
    return resourceStateCommandEncoderWithDescriptor(nullptr);
}

Ref<GantrelTellanResourceStateCommandEncoder>
ZarnFenworFamilyCommandBuffer::resourceStateCommandEncoderWithDescriptor(
    TLQResourceStatePassDescriptor* descriptor) {
    if (!encoders().resourceState) return notSupported(__func__);
    if (!takesCommands(__func__)) return nullptr;
    commitEncoder();
    return encoders().resourceState(*this, descriptor);
}

Ref<GantrelTellanDebugCommandEncoder> ZarnFenworFamilyCommandBuffer::debugCommandEncoder() {
    if (!takesCommands(__func__)) return nullptr;
    auto encoder = platform::make<ZarnFenworFamilyDebugContext>();
    return encoder->initWithCommandBuffer(this) ? encoder : nullptr;
}

// --- Acceleration structures: the framework's encoder, unless the driver builds them ------------

Ref<_TLQAccelerationStructureCommandEncoder>
ZarnFenworFamilyCommandBuffer::accelerationStructureCommandEncoder() {
    return accelerationStructureCommandEncoderWithDescriptor(nullptr);
}

Ref<_TLQAccelerationStructureCommandEncoder>
ZarnFenworFamilyCommandBuffer::accelerationStructureCommandEncoderWithDescriptor(
    TLQAccelerationStructurePassDescriptor* descriptor) {
    fenworDevice().telemetry().use(Zarn::TelemetryFeature::AccelerationStructure);
    if (!fenworDevice().buildBVHForRIA()) {
        return GantrelTellanCommandBuffer::accelerationStructureCommandEncoderWithDescriptor(
            descriptor);
    }
    if (!takesCommands(__func__)) return nullptr;
    commitEncoder();
    return encoders().accelerationStructure(*this, descriptor);
}

// --- Compute -----------------------------------------------------------------------------------

std::uint64_t ZarnFenworFamilyCommandBuffer::allowedDispatchType(std::uint64_t type) const {
    const bool serial = fenworDevice().impl()->options.get<Zarn::DeviceOptions::SerialDispatches>();
    return type == TLQDispatchTypeConcurrent && !serial ? TLQDispatchTypeConcurrent
                                                        : TLQDispatchTypeSerial;
}

Ref<GantrelTellanComputeCommandEncoder> ZarnFenworFamilyCommandBuffer::computeCommandEncoder() {
    return computeCommandEncoderWithConfig(__func__, {});
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::computeCommandEncoderWithDispatchType(std::uint64_t type) {
    return computeCommandEncoderWithConfig(__func__, {.dispatchType = type});
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::computeCommandEncoderWithDispatchType(std::uint64_t type,
                                                                     std::uint64_t substreamCount) {
    return computeCommandEncoderWithConfig(
        __func__, {.dispatchType = type, .substreamCount = std::uint32_t(substreamCount)});
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::computeCommandEncoderWithDescriptor(
    TLQComputePassDescriptor* descriptor) {
    return computeCommandEncoderWithConfig(__func__, configOf(descriptor));
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::sampledComputeCommandEncoderWithDescriptor(
    TLQComputePassDescriptor* descriptor, GantrelTellanBuffer* programInfoBuffer,
    std::uint64_t capacity) {
    const ProgramSampling sampling{programInfoBuffer, capacity};
    return computeCommandEncoderWithConfig(__func__, configOf(descriptor), &sampling);
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::sampledComputeCommandEncoderWithDispatchType(
    std::uint64_t type, GantrelTellanBuffer* programInfoBuffer, std::uint64_t capacity) {
    const ProgramSampling sampling{programInfoBuffer, capacity};
    return computeCommandEncoderWithConfig(__func__, {.dispatchType = type}, &sampling);
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::sampledComputeCommandEncoderWithProgramInfoBuffer(
    GantrelTellanBuffer* programInfoBuffer, std::uint64_t capacity) {
    const ProgramSampling sampling{programInfoBuffer, capacity};
    return computeCommandEncoderWithConfig(__func__, {.allowCoalescing = false}, &sampling);
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::computeCommandEncoderWithConfig(const char* method,
                                                               EncoderComputeServiceConfigA config,
                                                               const ProgramSampling* sampling) {
    if (!encoders().compute) return notSupported(method);
    _impl.hasComputeEncoder = true;
    config.dispatchType = allowedDispatchType(config.dispatchType);
    if (sampling) {
        if (!fenworDevice().impl()->shaderSampling->isEnabled()) {
            TLQReportFailure(0, method, "Sampling not enabled on ComputeCommand.device");
        }
        config.captureProgramAddressTable = _captureProgramAddressTable;
        config.cloneIntersectionFunctionTablesPerDispatch =
            _cloneIntersectionFunctionTablesPerDispatch;
    }
    if (!takesCommands(method, sampling != nullptr)) return nullptr;
    if (tryCoalescingPreviousComputeCommandEncoder(config, sampling != nullptr)) {
        const auto encoder = std::exchange(_previousCompute, nullptr);
        encoder->reInitWithCommandBuffer(this, config, sampling);
        return encoder;
    }
    commitEncoder();
    return encoders().compute(*this, config, sampling);
}

bool ZarnFenworFamilyCommandBuffer::tryCoalescingPreviousComputeCommandEncoder(
    const EncoderComputeServiceConfigA& config, bool samplesPrograms) {
    return config.allowCoalescing && _previousCompute && _previousCompute->canContinue() &&
           _previousCompute->samplesPrograms() == samplesPrograms &&
           !computeCoalescingDisabled(*device()) &&
           joinSamples(_previousCompute->samples, samplesOf(config.passDescriptor));
}

// --- Render ------------------------------------------------------------------------------------

Ref<GantrelTellanRenderCommandEncoder>
ZarnFenworFamilyCommandBuffer::renderCommandEncoderWithDescriptor(
    TLQRenderPassDescriptor* descriptor) {
    return renderCommandEncoder(__func__, {descriptor}, nullptr);
}

Ref<GantrelTellanRenderCommandEncoder>
ZarnFenworFamilyCommandBuffer::sampledRenderCommandEncoderWithDescriptor(
    TLQRenderPassDescriptor* descriptor, GantrelTellanBuffer* programInfoBuffer,
    std::uint64_t capacity) {
    const ProgramSampling sampling{programInfoBuffer, capacity};
    return renderCommandEncoder(__func__, {descriptor}, &sampling);
}

Ref<GantrelTellanRenderCommandEncoder> ZarnFenworFamilyCommandBuffer::subRenderCommandEncoder(
    const Zarn::RenderEncoderRequest& piece, const ProgramSampling* sampling) {
    return renderCommandEncoder(__func__, piece, sampling);
}

Ref<GantrelTellanRenderCommandEncoder> ZarnFenworFamilyCommandBuffer::renderCommandEncoder(
    const char* method, const Zarn::RenderEncoderRequest& request,
    const ProgramSampling* sampling) {
    if (!encoders().render) return notSupported(method);
    if (sampling && !fenworDevice().impl()->shaderSampling->isEnabled()) {
        TLQReportFailure(0, method, "Sampling not enabled on RenderCommand.device");
    }
    if (!takesCommands(method, sampling != nullptr)) return nullptr;
    // Only a whole pass can spare the one before it a store.
    const bool isWholePass = !request.pass && !sampling;
    if (isWholePass) endPreviousRender(request.descriptor);
    commitEncoder();
    return encoders().render(*this, request, sampling);
}

Ref<GantrelTellanParallelRenderCommandEncoder>
ZarnFenworFamilyCommandBuffer::parallelRenderCommandEncoderWithDescriptor(
    TLQRenderPassDescriptor* descriptor) {
    if (!encoders().parallelRender) return notSupported(__func__);
    if (!takesCommands(__func__)) return nullptr;
    commitEncoder();
    return encoders().parallelRender(*this, descriptor);
}

// --- Resource groups ---------------------------------------------------------------------------

namespace {

constexpr std::uint64_t keepingTag = 1;  ///< writes to such groups count as theirs

std::uint8_t numberOf(const TLQResourceGroup& group) {
    return std::uint8_t(static_cast<const ZarnFenworFamilyResourceGroup&>(group).identifier());
}

}  // namespace

void ZarnFenworFamilyCommandBuffer::setResourceGroups(TLQResourceGroup* const* groups,
                                                      std::uint64_t count) {
    encodeCacheHintTag(keepingTag, groups, count);
}

void ZarnFenworFamilyCommandBuffer::encodeCacheHintTag(std::uint64_t tag,
                                                       TLQResourceGroup* const* groups,
                                                       std::uint64_t count) {
    if (!_impl.groupUsage) return;
    for (const auto* group : std::span(groups, count)) {
        if (group) _impl.groupUsage->setResourceGroup(numberOf(*group), tag == keepingTag);
    }
}

void ZarnFenworFamilyCommandBuffer::dropResourceGroups(TLQResourceGroup* const* groups,
                                                       std::uint64_t count) {
    finalizeGroups(__func__, keepingTag, groups, count);
}

void ZarnFenworFamilyCommandBuffer::encodeCacheHintFinalize(std::uint64_t tag,
                                                            TLQResourceGroup* const* groups,
                                                            std::uint64_t count) {
    finalizeGroups(__func__, tag, groups, count);
}

void ZarnFenworFamilyCommandBuffer::finalizeGroups(const char* method, std::uint64_t tag,
                                                   TLQResourceGroup* const* groups,
                                                   std::uint64_t count) {
    if (!takesCommands(method)) return;
    commitEncoder();
    for (const auto* group : std::span(groups, count)) {
        if (!group) continue;
        _impl.groupUsage->dropResourceGroup(numberOf(*group));
        if (tag != keepingTag) continue;
        const Zarn::DropGroupCommand command{
            {Zarn::KernelCommand::dropGroup, sizeof command}, numberOf(*group), {}};
        std::memcpy(Zarn::reserveKernelCommandBufferSpace(*this, sizeof command), &command,
                    sizeof command);
    }
}

void ZarnFenworFamilyCommandBuffer::encodeDashboardTagForResourceGroup(TLQResourceGroup* group) {
    if (group && _impl.groupUsage) _impl.groupUsage->useResourceGroup(numberOf(*group), true);
}

void ZarnFenworFamilyCommandBuffer::encodeDashboardFinalizeForResourceGroup(TLQResourceGroup* group,
                                                                            std::uint64_t dashboard,
                                                                            std::uint64_t value,
                                                                            std::uint64_t index) {
    encodeDashboardFinalizeForResourceGroup(group, dashboard, &value, &index, 1);
}

void ZarnFenworFamilyCommandBuffer::encodeDashboardFinalizeForResourceGroup(
    TLQResourceGroup* group, std::uint64_t /*dashboard*/, const std::uint64_t* values,
    const std::uint64_t* indices, std::uint64_t count) {
    if (!takesCommands(__func__)) return;
    commitEncoder();
    if (!group) return;
    _impl.groupUsage->useResourceGroup(numberOf(*group), false);
    Zarn::DashboardFinalizeCommand command{
        {Zarn::KernelCommand::dashboardFinalize, sizeof command}, {}, {}};
    for (std::size_t i = 0; i < std::size(command.values); ++i) {
        command.values[i] = i < count ? values[i] : 0;
        command.indices[i] = i < count ? std::uint16_t(indices[i]) : command.noIndex;
    }
    std::memcpy(Zarn::reserveKernelCommandBufferSpace(*this, sizeof command), &command,
                sizeof command);
}
