/*
 * Carries out an application's blits either as hardware commands or as compute kernels, both built
 * on one recycled compute context. Blits ask for a way through `commandsFor`, `kernels` or
 * `mappings`, and all three go through `switchContextIfNeeded`, which closes the pass of one way
 * before it opens that of the other. Ending has two steps: `endEncoding` ends the encoder for the
 * application, while `deferredEndEncoding` closes the record, possibly later, so that more blits
 * can still join it. Where counters are sampled is kept in `samples`, which the context reaches by
 * address.
 */
#include "driver/blit/blit_encoder.h"

#include "driver/blit/render_blits.h"
#include "driver/common/log.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/counters.h"
#include "driver/resources/textures/fenwor_texture.h"

using Zarn::ComputeContext;

// ---- Its life

bool ZarnFenworFamilyBlitContext::initWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer, TLQBlitPassDescriptor* descriptor) {
    // A failure here leaves `_context` empty, so the later `deferredEndEncoding` of the destructor
    // returns at once.
    if (!BlitEncoder::initWithCommandBuffer(commandBuffer)) return false;
    _owner = commandBuffer;
    auto& device = *commandBuffer->fenworDevice().impl();
    const bool serial = device.options.get<Zarn::DeviceOptions::SerialDispatches>();
    _context = Zarn::makeRecycled<Zarn::EncoderComputeContext>(
        device.blocks->encoderContexts, device, commandBuffer->impl(),
        ComputeContext::Configuration{.encoderIdentifier = globalTraceObjectID(),
                                      .concurrent = !serial,
                                      .onlyBlits = true,
                                      .samples = &samples});
    _context->common.barriers.countAs(TLQ4StagesBlit);
    // Both ways are built from `_context`, so neither may outlive it; `deferredEndEncoding` takes
    // them down first.
    _kernels.emplace(*_context, Zarn::QSLBlitDispatchContext::BufferOrder::tracked);
    _hardwareBlits.emplace(_context->common, samples, globalTraceObjectID());
    // The context got the address of `samples` above, so it also reaches what is assigned only
    // now.
    if (descriptor) samples = Zarn::samplesOfEncoder(descriptor->sampleBufferAttachments);
    return true;
}

// A second call does nothing. Unless the command buffer has deferring disabled, the record stays
// open here and the command buffer is handed this encoder, to close it with `deferredEndEncoding`
// or to go on with it.
void ZarnFenworFamilyBlitContext::endEncoding() {
    if (!isOpen()) return;
    if (_owner->disableDeferredEndEncoding()) {
        deferredEndEncoding();
    } else {
        _owner->setPreviousBlitCommandEncoder(this);
    }
    BlitEncoder::endEncoding();
}

// May be called repeatedly, from `endEncoding`, the command buffer or the destructor: the first
// call empties `_context`, and later ones stop at that.
void ZarnFenworFamilyBlitContext::deferredEndEncoding() {
    if (!_context) return;
    // Only the way that is current has an open pass, since a switch has already closed the other
    // one. The label goes to this last pass; passes closed by a switch got an empty one.
    if (encodingLegacyBlit) {
        _hardwareBlits->commit(label());
    } else {
        _context->endComputePass(label());
    }
    _hardwareBlits.reset();
    _kernels.reset();
    _context.reset();
}

// Opens the encoder again for further blits. Only the base class starts anew: the context, both
// ways, the current way and `_fenceUpdated` stay as they were, so new blits follow the earlier
// ones in the same record.
void ZarnFenworFamilyBlitContext::reInitWithCommandBuffer(
    ZarnFenworFamilyCommandBuffer* commandBuffer) {
    BlitEncoder::initWithCommandBuffer(commandBuffer);
    setLabel({});
}

// ---- The two ways

namespace Zarn::BlitUtil {
namespace {

// On a host that does not blit with kernels every texture needs hardware commands, elsewhere only
// one that takes a render pass.
bool requireLegacyBlit(const Device& device, const GantrelTellanTexture* texture) {
    return !device.host.blitsWithKernels || takesRenderPass(texture);
}

}  // namespace
}  // namespace Zarn::BlitUtil

// One texture that needs hardware commands is enough to send the whole copy that way, as a single
// copy cannot be split between the two. The call may switch passes, so it belongs directly before
// the blit.
Zarn::BlitWay ZarnFenworFamilyBlitContext::commandsFor(const GantrelTellanTexture* texture,
                                                       const GantrelTellanTexture* other) {
    const auto& device = _context->common.device;
    if (Zarn::BlitUtil::requireLegacyBlit(device, texture) ||
        Zarn::BlitUtil::requireLegacyBlit(device, other)) {
        return Zarn::BlitWay(mappings());
    }
    return Zarn::BlitWay(kernels());
}

/// Only hardware commands map the pages of sparse textures.
Zarn::Fenwo::BlitDispatchContext& ZarnFenworFamilyBlitContext::mappings() {
    switchContextIfNeeded(false);
    return *_hardwareBlits;
}

Zarn::QSLBlitDispatchContext& ZarnFenworFamilyBlitContext::kernels() {
    switchContextIfNeeded(true);
    return *_kernels;
}

// The flag names the hardware way and the parameter the kernels, so a switch is due when both are
// equal. At the start the flag is true: asking for hardware commands returns at once, while asking
// for kernels goes on and sets it to false.
void ZarnFenworFamilyBlitContext::switchContextIfNeeded(bool useKernels) {
    if (encodingLegacyBlit != useKernels) return;
    encodingLegacyBlit = !useKernels;
    // The records on both sides use the proxy, so they stay in order.
    if (_context->common.record.isOpen())
        _context->common.bindTrackedProxyResource(Zarn::resourceUsageReadWrite);
    if (useKernels) {
        _hardwareBlits->endPreviousBlitCommand({}, false);
        _context->beginComputePass();
    } else {
        _context->endComputePass({}, false);
        // `_kernels` lives on across switches, so what it remembers of blits must go with the pass
        // that held them.
        _kernels->forgetBlits();
        _hardwareBlits->beginComputePassIfNeeded();
    }
    // This second binding is made in the newly opened record; the one above was made in the old
    // record, before it closed.
    _context->common.bindTrackedProxyResource(Zarn::resourceUsageReadWrite);
}

// ---- Compressed textures

void ZarnFenworFamilyBlitContext::invalidateCompressedTexture(GantrelTellanTexture* texture) {
    if (isOpen()) onAllLevels(texture, &Zarn::BlitContext::invalidateCompressedTexture);
}

void ZarnFenworFamilyBlitContext::invalidateCompressedTexture(GantrelTellanTexture* texture,
                                                              std::uint64_t slice,
                                                              std::uint64_t level) {
    if (!isOpen()) return;
    onLevel(texture, slice, level, &Zarn::BlitContext::invalidateCompressedTexture);
}

namespace {

// Who reads the texture next: `none` leaves the contents as they are, `doesNot` has them rewritten
// for uncompressed access, and `knowsCompression` for compressed access.
enum class Reader { none, knowsCompression, doesNot };

/// From what the application says of the next reads.
Reader readerOf(std::uint64_t accessPattern, std::uint64_t accessor) {
    constexpr std::uint64_t cpu = 1, gpu = 2, uncompressedReads = 2;
    // The CPU counts as unaware of compression whatever the pattern. For the GPU the pattern
    // decides: accessor 2 with pattern 2 gives `doesNot`, accessor 2 with pattern 0 gives
    // `knowsCompression`. An accessor of 0 or 3 gives `none`.
    if (accessor == cpu) return Reader::doesNot;
    if (accessor != gpu) return Reader::none;
    return accessPattern == uncompressedReads ? Reader::doesNot : Reader::knowsCompression;
}

}  // namespace

void ZarnFenworFamilyBlitContext::optimizeContentsForTexture(GantrelTellanTexture* texture,
                                                             std::uint64_t readAccessPattern,
                                                             std::uint64_t readAccessor) {
    if (!isOpen()) return;
    const auto reader = readerOf(readAccessPattern, readAccessor);
    if (reader == Reader::doesNot) optimizeContentsForCPUAccess(texture);
    if (reader == Reader::knowsCompression) optimizeContentsForGPUAccess(texture);
}

void ZarnFenworFamilyBlitContext::optimizeContentsForTexture(GantrelTellanTexture* texture,
                                                             std::uint64_t readAccessPattern,
                                                             std::uint64_t readAccessor,
                                                             std::uint64_t slice,
                                                             std::uint64_t level) {
    if (!isOpen()) return;
    const auto reader = readerOf(readAccessPattern, readAccessor);
    if (reader == Reader::doesNot) optimizeContentsForCPUAccess(texture, slice, level);
    if (reader == Reader::knowsCompression) optimizeContentsForGPUAccess(texture, slice, level);
}

// ---- Sparse textures

void ZarnFenworFamilyBlitContext::getTextureAccessCounters(
    GantrelTellanTexture* texture, const TLQRegion& region, std::uint64_t level,
    std::uint64_t slice, bool reset, GantrelTellanBuffer* counters, std::uint64_t offset) {
    // Lives until the end of the method, so that it spans the whole mapping command.
    const Zarn::UserCommand command(toldContext());
    map({.kind = Zarn::eZarnSparseTextureDispatchType::counters,
         .pages = {texture, slice, level, region.origin},
         .size = region.size,
         .counters = {counters, offset, reset}});
}

// The same command without a buffer to write to: counters are only reset.
void ZarnFenworFamilyBlitContext::resetTextureAccessCounters(GantrelTellanTexture* texture,
                                                             const TLQRegion& region,
                                                             std::uint64_t level,
                                                             std::uint64_t slice) {
    getTextureAccessCounters(texture, region, level, slice, true, nullptr, 0);
}

// ---- Order

void ZarnFenworFamilyBlitContext::updateFence(GantrelTellanFence* fence) {
    if (!isOpen() || !fence) return;
    _context->updateFence(*fence);
    // Nothing sets this back, not even `reInitWithCommandBuffer`, so from here on `canContinue` is
    // false and no later encoder's blits join a record that updates a fence.
    _fenceUpdated = true;
}

void ZarnFenworFamilyBlitContext::waitForFence(GantrelTellanFence* fence) {
    if (isOpen() && fence) _context->waitForFence(*fence);
}

void ZarnFenworFamilyBlitContext::barrierAfterQueueStages(std::uint64_t after,
                                                          std::uint64_t before) {
    if (!isOpen()) return;
    // Blits of the encoder before may be in the open record. Not all that hardware commands do can
    // be ordered in there.
    if (encodingLegacyBlit) {
        _hardwareBlits->endPreviousBlitCommand({}, false);
    } else {
        _kernels->waitForAll();
    }
    // Reached by both ways, after the blits so far have been closed off or waited for.
    _context->waitForQueue(after, before);
}

// ---- Counters

void ZarnFenworFamilyBlitContext::sampleCountersInBuffer(TLQCounterSampleBuffer*, std::uint64_t,
                                                         bool) {
    // Only reports the call; no sample is taken in the middle of an encoder.
    Zarn::reportSampleInEncoder("TLQBlitCommandEncoder");
}

// Fills the same `samples` that the context points to and that `resolveCounters` compares with.
// False once the encoder has ended.
bool ZarnFenworFamilyBlitContext::setTLQCounterSampleLocationWithBuffer(
    TLQCounterSampleBuffer* buffer, std::uint64_t startIndex, std::uint64_t endIndex) {
    return isOpen() && Zarn::setCounterSampleLocation(samples, buffer, startIndex, endIndex);
}

void ZarnFenworFamilyBlitContext::resolveCounters(TLQCounterSampleBuffer* buffer, TLQRange range,
                                                  GantrelTellanBuffer* destination,
                                                  std::uint64_t offset) {
    if (!isOpen() || range.length == 0) return;
    if (!buffer) return fail(__func__, "There is no buffer with samples");
    const auto count = buffer->sampleCount();
    // Subtracting instead of adding keeps huge values from wrapping round, and the first test
    // keeps the difference from going below zero. With 8 samples, location 6 and length 3, only 2
    // are left, so the range is refused.
    if (range.location > count || range.length > count - range.location) {
        Zarn::logLine({"zarna_blit_legacy_template", 3602, "resolveCounters"},
                      "Cannot resolve TLQCounter data: out of bounds access");
        return;
    }
    const auto size = buffer->sampleSize();
    if (!reaches(destination, offset, range.length * size)) return;
    // Samples are always copied by hardware commands, so an open kernel pass is closed here.
    auto& blits = mappings();
    // What this very record samples is only there behind it.
    if (samples.sampleBuffer.get() == buffer &&
        samples.startOfEncoderSampleIndex - range.location < range.length) {
        // One unsigned comparison tests both ends of the range. For location 4 and length 2, a
        // start index of 5 gives 1 and is inside; 3 wraps to a huge number and is outside.
        blits.takeSamples();
    }
    auto* const source = static_cast<ZarnTLQCounterSampleBuffer*>(buffer)->buffer();
    // The range counts samples and the addresses count bytes, so location and length are both
    // multiplied by the sample size.
    blits.copySamples({destination, destination->gpuAddress() + offset},
                      {source, source->gpuAddress() + range.location * size}, range.length * size);
}

// Narrows which batches are counted, which `canContinue` asks about afterwards. The third argument
// has no effect.
void ZarnFenworFamilyBlitContext::filterCounterRangeWithFirstBatch(std::uint32_t first,
                                                                   std::uint32_t last,
                                                                   std::uint32_t) {
    if (isOpen()) _context->common.countBatches(first, last);
}

// ---- Who makes it

namespace Zarn {

void addBlitEncoder(EncoderFactories& factories) {
    factories.blit = [](ZarnFenworFamilyCommandBuffer& commandBuffer,
                        TLQBlitPassDescriptor* descriptor) -> Ref<BlitEncoder> {
        auto encoder = platform::make<ZarnFenworFamilyBlitContext>();
        // Callers get null when the encoder cannot be set up, never one that is half made.
        if (!encoder->initWithCommandBuffer(&commandBuffer, descriptor)) return nullptr;
        return encoder;
    };
}

}  // namespace Zarn
