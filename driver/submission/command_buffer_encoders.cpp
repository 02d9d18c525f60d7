/// The encoders that a command buffer makes. Where the one before can do what a new one is asked
/// for, it goes on in its record instead.
#include <utility>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/device/shader_sampling.h"
#include "driver/resources/counters.h"
#include "driver/submission/command_buffer.h"
#include "driver/submission/debug_encoder.h"
#include "platform/runtime/settings.h"

using Zarn::ProgramSampling;
using Zarn::Fenwo::EncoderComputeServiceConfigA;

namespace {

bool preferenceSet(const char* key) { return platform::preference("Tellan", key).as<bool>(); }

// The preferences are read once, at the first call, and the result holds for the life of the
// process. The fields of the device are read at each call, so a change to them takes effect at the
// next request.
bool blitCoalescingDisabled(const GantrelTellanDevice& device) {
    static const bool disabled =
        preferenceSet("disableBlitEncoderCoalescing") || preferenceSet("disableEncoderCoalescing");
    return disabled || device.disableBlitEncoderCoalescing || device.disableEncoderCoalescing;
}

// Works as for blits, with its own switch. The common switch, `disableEncoderCoalescing`, is read
// by both functions, so setting it stops joining for blit and compute alike.
bool computeCoalescingDisabled(const GantrelTellanDevice& device) {
    static const bool disabled = preferenceSet("disableComputeEncoderCoalescing") ||
                                 preferenceSet("disableEncoderCoalescing");
    return disabled || device.disableComputeEncoderCoalescing || device.disableEncoderCoalescing;
}

template <class PassDescriptor>
TLQSampleBufferAttachment samplesOf(const PassDescriptor* descriptor) {
    // Requests without a descriptor come through here too and get a default attachment, so callers
    // need no null check of their own.
    if (!descriptor) return {};
    return Zarn::samplesOfEncoder(descriptor->sampleBufferAttachments);
}

/// A record is sampled when it starts and when it ends, into one buffer. So a request with a sample
/// of its start cannot join, and nothing can join behind a sample of an end.
bool joinSamples(TLQSampleBufferAttachment& open, const TLQSampleBufferAttachment& next) {
    // A side without a buffer goes with any other; only two different buffers keep the records
    // apart.
    const bool sameBuffer =
        !open.sampleBuffer || !next.sampleBuffer || open.sampleBuffer == next.sampleBuffer;
    // All tests come before the first write, so a refusal leaves `open` as it was. For example, an
    // open record with start sample 0 and no end sample can take a request that samples only its
    // end, at 1, and then has 0 and 1. A request with a start sample of 2 is refused.
    if (!sameBuffer || next.startOfEncoderSampleIndex != TLQCounterDontSample ||
        open.endOfEncoderSampleIndex != TLQCounterDontSample) {
        return false;
    }
    // A request without a buffer must not clear the one that the start sample of the open record
    // is written to.
    if (next.sampleBuffer) open.sampleBuffer = next.sampleBuffer;
    // Nothing is lost by overwriting, as the test above lets only records without an end sample
    // get here.
    open.endOfEncoderSampleIndex = next.endOfEncoderSampleIndex;
    return true;
}

// Without a descriptor the defaults of the config apply. The descriptor itself goes along in the
// config because its sample attachments are read later, when joining is tried.
EncoderComputeServiceConfigA configOf(TLQComputePassDescriptor* descriptor) {
    if (!descriptor) return {};
    return {.dispatchType = descriptor->dispatchType,
            .passDescriptor = descriptor,
            .substreamCount = std::uint32_t(descriptor->substreamCount),
            .allowCoalescing = descriptor->allowCommandEncoderCoalescing};
}

}  // namespace

// --- Ended encoders ----------------------------------------------------------------------------

void ZarnFenworFamilyCommandBuffer::commitEncoder() {
    // The member is emptied before the encoder ends, so a call that leads back here meanwhile
    // finds nothing to end twice. The local reference holds the encoder until its end is done.
    if (const auto encoder = std::exchange(_previousBlit, nullptr)) encoder->deferredEndEncoding();
    if (const auto encoder = std::exchange(_previousCompute, nullptr)) {
        encoder->deferredEndEncoding();
    }
    // No next pass is known here, so the render encoder ends without a hint about what follows.
    endPreviousRender(nullptr);
}

// `next` is the descriptor of the pass that follows directly, or null if there is none or it is
// not known. The encoder gets it while ending, which is the last moment at which its record can
// still be shaped by it.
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
    // On success the samples of the request have already been merged into the encoder. It leaves
    // `_previousBlit`, because it is in use again and has to be ended by the application once more
    // before it can be remembered. `commitEncoder` is skipped on this path, as it would close the
    // very record that goes on.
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
    // `joinSamples` has to stay last: it changes the samples of the remembered encoder when it
    // succeeds. If a later test could still fail, that record would end with samples of a request
    // that it never took.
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
    // Resource state encoders never join an earlier record, so whatever is still open ends first.
    commitEncoder();
    return encoders().resourceState(*this, descriptor);
}

Ref<GantrelTellanDebugCommandEncoder> ZarnFenworFamilyCommandBuffer::debugCommandEncoder() {
    if (!takesCommands(__func__)) return nullptr;
    // Made here and not by one of the factories of the device. If its initialization fails, the
    // caller gets null.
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
    // Counted before the choice below, so that uses of the framework's encoder are counted as
    // well.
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
    // Only a concurrent request on a device without the serial option stays concurrent. Any other
    // value, even an unknown one, becomes serial, so the encoders see just these two types.
    const bool serial = fenworDevice().impl()->options.get<Zarn::DeviceOptions::SerialDispatches>();
    return type == TLQDispatchTypeConcurrent && !serial ? TLQDispatchTypeConcurrent
                                                        : TLQDispatchTypeSerial;
}

Ref<GantrelTellanComputeCommandEncoder> ZarnFenworFamilyCommandBuffer::computeCommandEncoder() {
    // All variants for compute meet in `computeCommandEncoderWithConfig`. They pass their own
    // `__func__`, so that a failure is reported under the name that the application called.
    return computeCommandEncoderWithConfig(__func__, {});
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::computeCommandEncoderWithDispatchType(std::uint64_t type) {
    return computeCommandEncoderWithConfig(__func__, {.dispatchType = type});
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::computeCommandEncoderWithDispatchType(std::uint64_t type,
                                                                     std::uint64_t substreamCount) {
    // A count other than zero also means a new record, since such a request is not allowed to join
    // one.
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
    // This lives on the stack until the method returns. An encoder that needs the buffer or the
    // capacity later has to copy them and must not keep the pointer.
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
    // Unlike the other two sampled variants, this one begins a record of its own each time, even
    // behind one that samples programs, too.
    return computeCommandEncoderWithConfig(__func__, {.allowCoalescing = false}, &sampling);
}

Ref<GantrelTellanComputeCommandEncoder>
ZarnFenworFamilyCommandBuffer::computeCommandEncoderWithConfig(const char* method,
                                                               EncoderComputeServiceConfigA config,
                                                               const ProgramSampling* sampling) {
    if (!encoders().compute) return notSupported(method);
    _impl.hasComputeEncoder = true;
    // Done before joining is tried, so a continued encoder gets the permitted type in the same way
    // as a new one.
    config.dispatchType = allowedDispatchType(config.dispatchType);
    if (sampling) {
        if (!fenworDevice().impl()->shaderSampling->isEnabled()) {
            TLQReportFailure(0, method, "Sampling not enabled on ComputeCommand.device");
        }
        // These two settings of the command buffer matter only to sampled encoders; for others the
        // config keeps its defaults.
        config.captureProgramAddressTable = _captureProgramAddressTable;
        config.cloneIntersectionFunctionTablesPerDispatch =
            _cloneIntersectionFunctionTablesPerDispatch;
    }
    // A refused request returns before any remembered encoder is touched, so their records stay
    // open.
    if (!takesCommands(method, sampling != nullptr)) return nullptr;
    if (tryCoalescingPreviousComputeCommandEncoder(config, sampling != nullptr)) {
        const auto encoder = std::exchange(_previousCompute, nullptr);
        // The dispatch type is not compared when joining, so a serial request may go on in a
        // record that began as concurrent. That is why the encoder is given the new config and
        // sampling here, which a blit encoder does not need.
        encoder->reInitWithCommandBuffer(this, config, sampling);
        return encoder;
    }
    commitEncoder();
    return encoders().compute(*this, config, sampling);
}

/// A record has streams of the hardware from its beginning, or none.
bool ZarnFenworFamilyCommandBuffer::tryCoalescingPreviousComputeCommandEncoder(
    const EncoderComputeServiceConfigA& config, bool samplesPrograms) {
    // Sampled and unsampled work never share a record. A request with, say, 2 substreams always
    // gets a new one. As with blits, `joinSamples` comes last because it changes the remembered
    // encoder.
    return config.allowCoalescing && config.substreamCount == 0 && _previousCompute &&
           _previousCompute->canContinue() &&
           _previousCompute->samplesPrograms() == samplesPrograms &&
           !computeCoalescingDisabled(*device()) &&
           joinSamples(_previousCompute->samples, samplesOf(config.passDescriptor));
}

// --- Render ------------------------------------------------------------------------------------

Ref<GantrelTellanRenderCommandEncoder>
ZarnFenworFamilyCommandBuffer::renderCommandEncoderWithDescriptor(
    TLQRenderPassDescriptor* descriptor) {
    // Only the descriptor is set. The `pass` of the request stays empty, which marks it below as a
    // whole pass and not as a piece of one.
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
    // Has to come before anything is ended: a refused pass will not follow, so the previous render
    // encoder must not be told of it.
    if (!takesCommands(method, sampling != nullptr)) return nullptr;
    // Only a whole pass can spare the one before it a store.
    const bool isWholePass = !request.pass && !sampling;
    // Must stand before `commitEncoder`, which would end the same encoder without the descriptor.
    // After this call `_previousRender` is empty, and `commitEncoder` has only blit and compute
    // left to end. For pieces and sampled passes this step is skipped, and the previous render
    // encoder ends with null.
    if (isWholePass) endPreviousRender(request.descriptor);
    commitEncoder();
    return encoders().render(*this, request, sampling);
}

Ref<GantrelTellanParallelRenderCommandEncoder>
ZarnFenworFamilyCommandBuffer::parallelRenderCommandEncoderWithDescriptor(
    TLQRenderPassDescriptor* descriptor) {
    if (!encoders().parallelRender) return notSupported(__func__);
    if (!takesCommands(__func__)) return nullptr;
    // Here the previous render encoder is not told of the descriptor. The pieces of the pass come
    // later, through `subRenderCommandEncoder`.
    commitEncoder();
    return encoders().parallelRender(*this, descriptor);
}
