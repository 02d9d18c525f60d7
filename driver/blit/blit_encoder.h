/// The blit encoder of the classic API. It has both ways of running blits, in records of their own,
/// of which one is open at a time.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/blit/blit_operations.h"
#include "driver/blit/hardware_blits.h"
#include "driver/blit/sparse_operations.h"
#include "driver/blit/uber_blit.h"
#include "driver/compute/compute_context.h"
#include "driver/resources/pooled_allocator.h"
#include "driver/submission/command_buffer.h"

// Adds to the shared blit and sparse operations what depends on the record: opening, switching and
// closing it, fences, barriers and counters. The operations in the base classes reach the two ways
// only through the private overrides below, so these are the one place where the open pass
// changes.
class ZarnFenworFamilyBlitContext final
    : public Zarn::SparseOperations<Zarn::BlitOperations<Zarn::BlitEncoder>> {
public:
    /// Applications may forget to end it: its record is closed all the same.
    ~ZarnFenworFamilyBlitContext() override {
        // Also closes a record whose end was deferred and never came. If it is already closed,
        // `_context` is empty and the call does nothing.
        if (_commandBuffer) deferredEndEncoding();
    }
    // Must succeed before anything else is called, as it makes the context and both ways. The
    // descriptor may be null; then no samples are set up.
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                               TLQBlitPassDescriptor* descriptor);
    void reInitWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer) override;
    void endEncoding() override;
    void deferredEndEncoding() override;
    bool canContinue() const override {
        // More blits may join only while the record is there, has updated no fence and counts all
        // batches. Otherwise they would share a fence update or a batch filter that was not meant
        // for them.
        return _context && !_fenceUpdated && _context->common.countsAllBatches();
    }

    // ---- Compressed textures

    void invalidateCompressedTexture(GantrelTellanTexture* texture) override;
    void invalidateCompressedTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                     std::uint64_t level) override;
    void optimizeContentsForTexture(GantrelTellanTexture* texture, std::uint64_t readAccessPattern,
                                    std::uint64_t readAccessor) override;
    void optimizeContentsForTexture(GantrelTellanTexture* texture, std::uint64_t readAccessPattern,
                                    std::uint64_t readAccessor, std::uint64_t slice,
                                    std::uint64_t level) override;
    // CPU and GPU share their memory.
    void synchronizeResource(GantrelTellanResource*) override {}
    void synchronizeTexture(GantrelTellanTexture*, std::uint64_t, std::uint64_t) override {}

    // ---- How often pages of sparse textures are used

    void getTextureAccessCounters(GantrelTellanTexture* texture, const TLQRegion& region,
                                  std::uint64_t level, std::uint64_t slice, bool reset,
                                  GantrelTellanBuffer* counters, std::uint64_t offset) override;
    void resetTextureAccessCounters(GantrelTellanTexture* texture, const TLQRegion& region,
                                    std::uint64_t level, std::uint64_t slice) override;

    // ---- Order and counters

    void updateFence(GantrelTellanFence* fence) override;
    void waitForFence(GantrelTellanFence* fence) override;
    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) override;

    void sampleCountersInBuffer(TLQCounterSampleBuffer* buffer, std::uint64_t sampleIndex,
                                bool barrier) override;
    bool setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer* buffer,
                                               std::uint64_t startIndex,
                                               std::uint64_t endIndex) override;
    void resolveCounters(TLQCounterSampleBuffer* buffer, TLQRange range,
                         GantrelTellanBuffer* destination, std::uint64_t offset) override;
    void filterCounterRangeWithFirstBatch(std::uint32_t first, std::uint32_t last,
                                          std::uint32_t filterIndex) override;
    bool commandBatchIdRangeMin(std::uint32_t* minimum, std::uint32_t* maximum) override {
        // Once the encoder has ended this is false, and the two results are left untouched.
        return isOpen() && _context->common.userDrawTokenIndex(minimum, maximum);
    }
    std::uint32_t commandBatchIdOffset() const override { return 0; }

private:
    Zarn::BlitWay commandsFor(const GantrelTellanTexture* texture,
                              const GantrelTellanTexture* other) override;
    // More than a getter: it closes an open hardware pass and starts one for kernels. Do not keep
    // the reference over a call of `mappings`, which closes the kernel pass again.
    Zarn::QSLBlitDispatchContext& kernels() override;
    Zarn::Fenwo::BlitDispatchContext& mappings() override;
    // Null before the encoder is set up and after its record is closed.
    Zarn::ContextCommon* toldContext() override { return _context ? &_context->common : nullptr; }
    void switchContextIfNeeded(bool useKernels);

    ZarnFenworFamilyCommandBuffer* _owner = nullptr;  ///< keeps this encoder
    // Empty means that there is no record to close; `deferredEndEncoding` and `canContinue` rely
    // on this. Declared before the two ways built on it, so that it is destroyed after them.
    Zarn::Recycled<Zarn::EncoderComputeContext> _context{nullptr, {nullptr}};
    std::optional<Zarn::QSLBlitDispatchContext> _kernels;
    std::optional<Zarn::Fenwo::BlitDispatchContext> _hardwareBlits;
    // Starts as true, so the first hardware blit needs no switch, while the first kernel blit
    // does. Only `switchContextIfNeeded` may change it, since it also decides how the record is
    // closed.
    bool encodingLegacyBlit = true;  ///< hardware commands, not kernels
    // Stays true for the rest of the encoder's life once a fence is updated.
    bool _fenceUpdated = false;
};

namespace Zarn {

/// Enters who makes blit encoders.
void addBlitEncoder(EncoderFactories& factories);

}  // namespace Zarn
