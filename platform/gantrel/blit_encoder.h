/// Bases of the encoders that copy and fill, and of those that map sparse textures. What the driver
/// does not override is an error of the command buffer.
#pragma once

#include "platform/gantrel/command_encoder.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_types.h"

// Sets out copies, fills, upkeep and the mapping of sparse textures as two bases without data,
// GantrelTellanCopies and GantrelTellanSparseMappings, and joins them with the command encoder.
// The blit encoder takes both, the resource state encoder just the mappings. Each operation has a
// body that passes its name to notSupported(); in the two bases that function is pure, and the
// encoder classes override it to lead to the one of GantrelTellanCommandEncoder. A subclass
// overrides what it can do and leaves the rest to report itself.
class GantrelTellanFence;
class GantrelTellanIndirectCommandBuffer;
class GantrelTellanResource;
class GantrelTellanTensor;
class TLQCounterSampleBuffer;
class _TLQHeap;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

/// What blit encoders have in common with the compute encoders of version 4.
class GantrelTellanCopies {
public:
    // ---- Copies

    virtual void copyFromBuffer(GantrelTellanBuffer* source, std::uint64_t sourceOffset,
                                GantrelTellanBuffer* destination, std::uint64_t destinationOffset,
                                std::uint64_t size) {
        // Goes through the pure notSupported() below, which the finished object supplies. So a
        // constructor or destructor of this base must not call such a method: there would be no
        // override to reach.
        notSupported(__func__);
    }
    // A default argument of a virtual method comes from the type through which it is called, so an
    // override with another default for options would act differently through its own type. As for
    // the layout, 64 by 64 texels of 4 bytes, tightly packed, have 256 bytes per row and 16384 per
    // image.
    virtual void copyFromBuffer(GantrelTellanBuffer* source, std::uint64_t sourceOffset,
                                std::uint64_t bytesPerRow, std::uint64_t bytesPerImage,
                                TLQSize size, GantrelTellanTexture* destination,
                                std::uint64_t slice, std::uint64_t level, TLQOrigin origin,
                                std::uint64_t options = 0) {
        notSupported(__func__);
    }
    virtual void copyFromTexture(GantrelTellanTexture* source, std::uint64_t slice,
                                 std::uint64_t level, TLQOrigin origin, TLQSize size,
                                 GantrelTellanBuffer* destination, std::uint64_t destinationOffset,
                                 std::uint64_t bytesPerRow, std::uint64_t bytesPerImage,
                                 std::uint64_t options = 0) {
        notSupported(__func__);
    }
    // One size serves both sides, so the copy cannot scale; just the origins, slices and levels
    // differ.
    virtual void copyFromTexture(GantrelTellanTexture* source, std::uint64_t sourceSlice,
                                 std::uint64_t sourceLevel, TLQOrigin sourceOrigin, TLQSize size,
                                 GantrelTellanTexture* destination, std::uint64_t destinationSlice,
                                 std::uint64_t destinationLevel, TLQOrigin destinationOrigin,
                                 std::uint64_t options = 0) {
        notSupported(__func__);
    }
    // No origin and no size: whole slices and levels, sliceCount times levelCount of them. 6
    // slices with 3 levels each make 18 images.
    virtual void copyFromTexture(GantrelTellanTexture* source, std::uint64_t sourceSlice,
                                 std::uint64_t sourceLevel, GantrelTellanTexture* destination,
                                 std::uint64_t destinationSlice, std::uint64_t destinationLevel,
                                 std::uint64_t sliceCount, std::uint64_t levelCount) {
        notSupported(__func__);
    }
    virtual void copyFromTexture(GantrelTellanTexture* source, GantrelTellanTexture* destination) {
        notSupported(__func__);
    }

    virtual void copyFromTensor(GantrelTellanTensor* source, TLQTensorSlice sourceSlice,
                                GantrelTellanTensor* destination, TLQTensorSlice destinationSlice) {
        notSupported(__func__);
    }

    // ---- Fills

    virtual void fillBuffer(GantrelTellanBuffer* buffer, TLQRange range, std::uint8_t value) {
        notSupported(__func__);
    }
    // A name of its own, because an overload of fillBuffer() with another integer type would make
    // a call with a plain literal such as 0 ambiguous. The pattern is 4 bytes wide where
    // fillBuffer() repeats a single one.
    virtual void fillBufferPattern4(GantrelTellanBuffer* buffer, TLQRange range,
                                    std::uint32_t pattern) {
        notSupported(__func__);
    }
    // Level comes before slice here, while the copies and optimizeContentsForGPUAccess() have
    // slice before level. Both are 64-bit integers, so a mix-up compiles. bytes points to length
    // bytes of the caller's memory.
    virtual void fillTexture(GantrelTellanTexture* texture, std::uint64_t level,
                             std::uint64_t slice, TLQRegion region, const void* bytes,
                             std::uint64_t length) {
        notSupported(__func__);
    }

    // ---- Upkeep

    /// Textures of blocks stay as they are.
    virtual void generateMipmapsForTexture(GantrelTellanTexture* texture) {
        notSupported(__func__);
    }
    virtual void optimizeContentsForGPUAccess(GantrelTellanTexture* texture) {
        notSupported(__func__);
    }
    virtual void optimizeContentsForGPUAccess(GantrelTellanTexture* texture, std::uint64_t slice,
                                              std::uint64_t level) {
        notSupported(__func__);
    }
    virtual void optimizeContentsForCPUAccess(GantrelTellanTexture* texture) {
        notSupported(__func__);
    }
    virtual void optimizeContentsForCPUAccess(GantrelTellanTexture* texture, std::uint64_t slice,
                                              std::uint64_t level) {
        notSupported(__func__);
    }
    virtual void resetCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                       TLQRange range) {
        notSupported(__func__);
    }
    // The range counts commands of the source, destinationIndex is the place of the first in the
    // destination: 8 commands from 4 on, copied to index 0, land in places 0 to 7.
    virtual void copyIndirectCommandBuffer(GantrelTellanIndirectCommandBuffer* source,
                                           TLQRange range,
                                           GantrelTellanIndirectCommandBuffer* destination,
                                           std::uint64_t destinationIndex) {
        notSupported(__func__);
    }
    virtual void optimizeIndirectCommandBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                               TLQRange range) {
        notSupported(__func__);
    }

protected:
    // Pure, since this base knows no command buffer to report to. The signature, const included,
    // has to stay the same as in GantrelTellanSparseMappings: that is how one override in the blit
    // encoder serves both bases at once.
    virtual platform::Nothing notSupported(const char* method) const = 0;
    // Protected and not virtual: outside code cannot delete an encoder through a pointer to this
    // base, which has no say in the object's lifetime.
    ~GantrelTellanCopies() = default;
};

/// How a region of a sparse texture stands in a buffer; it counts pages. Nobody checks that the
/// texture has the slice: another one can change pages of other textures.
struct TLQSparseMappingArguments {
    // The GPU reads these numbers from the buffer, so order and width are a fixed layout: eight
    // 32-bit fields, 32 bytes in all, the origin at byte 0 and the extent at byte 12. x = 2 with
    // width = 3 means pages 2, 3 and 4.
    std::uint32_t x = 0, y = 0, z = 0;
    std::uint32_t width = 0, height = 0, depth = 0;
    std::uint32_t level = 0, slice = 0;
};

/// What blit encoders have in common with those that only map sparse textures. Regions count pages;
/// a mode maps or unmaps them, see `TLQSparseMappingMode`.
class GantrelTellanSparseMappings {
public:
    // The three arrays run in parallel: regions[i] lies in level levels[i] of slice slices[i].
    // Each needs count elements; one level for many regions has to be repeated.
    virtual void updateTextureMappings(GantrelTellanTexture* texture, std::uint64_t mode,
                                       const TLQRegion* regions, const std::uint64_t* levels,
                                       const std::uint64_t* slices, std::uint64_t count) {
        notSupported(__func__);
    }
    virtual void updateTextureMapping(GantrelTellanTexture* texture, std::uint64_t mode,
                                      const TLQRegion& region, std::uint64_t level,
                                      std::uint64_t slice) {
        notSupported(__func__);
    }
    /// The region stands in the buffer, see `TLQSparseMappingArguments`. Only the GPU reads it.
    virtual void updateTextureMapping(GantrelTellanTexture* texture, std::uint64_t mode,
                                      GantrelTellanBuffer* indirectBuffer, std::uint64_t offset) {
        // From offset on, the buffer has to hold the 32 bytes of a TLQSparseMappingArguments by
        // the time the GPU gets here, not yet when this is encoded.
        notSupported(__func__);
    }
    /// Pages that the destination had go to the source.
    virtual void moveTextureMappingsFromTexture(
        GantrelTellanTexture* source, std::uint64_t sourceSlice, std::uint64_t sourceLevel,
        TLQOrigin sourceOrigin, TLQSize sourceSize, GantrelTellanTexture* destination,
        std::uint64_t destinationSlice, std::uint64_t destinationLevel,
        TLQOrigin destinationOrigin) {
        notSupported(__func__);
    }

protected:
    virtual platform::Nothing notSupported(const char* method) const = 0;
    ~GantrelTellanSparseMappings() = default;
};

// Three bases bring a notSupported(), so a call by the plain name would be ambiguous in here
// without the override at the end of the class.
class GantrelTellanBlitCommandEncoder : public GantrelTellanCommandEncoder,
                                        public GantrelTellanCopies,
                                        public GantrelTellanSparseMappings {
public:
    // ---- How often pages of sparse textures are used

    virtual void getTextureAccessCounters(GantrelTellanTexture* texture, const TLQRegion& region,
                                          std::uint64_t level, std::uint64_t slice, bool reset,
                                          GantrelTellanBuffer* counters, std::uint64_t offset) {
        notSupported(__func__);
    }
    virtual void resetTextureAccessCounters(GantrelTellanTexture* texture, const TLQRegion& region,
                                            std::uint64_t level, std::uint64_t slice) {
        notSupported(__func__);
    }

    // ---- Compressed textures

    virtual void invalidateCompressedTexture(GantrelTellanTexture* texture) {
        notSupported(__func__);
    }
    virtual void invalidateCompressedTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                             std::uint64_t level) {
        notSupported(__func__);
    }
    virtual void optimizeContentsForTexture(GantrelTellanTexture* texture,
                                            std::uint64_t readAccessPattern,
                                            std::uint64_t readAccessor) {
        notSupported(__func__);
    }
    virtual void optimizeContentsForTexture(GantrelTellanTexture* texture,
                                            std::uint64_t readAccessPattern,
                                            std::uint64_t readAccessor, std::uint64_t slice,
                                            std::uint64_t level) {
        notSupported(__func__);
    }
    virtual void synchronizeResource(GantrelTellanResource* resource) { notSupported(__func__); }
    virtual void synchronizeTexture(GantrelTellanTexture* texture, std::uint64_t slice,
                                    std::uint64_t level) {
        notSupported(__func__);
    }

    // ---- Order

    virtual void updateFence(GantrelTellanFence* fence) { notSupported(__func__); }
    virtual void waitForFence(GantrelTellanFence* fence) { notSupported(__func__); }
    virtual void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) {
        notSupported(__func__);
    }

    // ---- Counters

    virtual void sampleCountersInBuffer(TLQCounterSampleBuffer* buffer, std::uint64_t sampleIndex,
                                        bool barrier) {
        notSupported(__func__);
    }
    virtual bool setTLQCounterSampleLocationWithBuffer(TLQCounterSampleBuffer* buffer,
                                                       std::uint64_t startIndex,
                                                       std::uint64_t endIndex) {
        return notSupported(__func__);
    }
    virtual void resolveCounters(TLQCounterSampleBuffer* buffer, TLQRange range,
                                 GantrelTellanBuffer* destination, std::uint64_t offset) {
        notSupported(__func__);
    }
    virtual void filterCounterRangeWithFirstBatch(std::uint32_t first, std::uint32_t last,
                                                  std::uint32_t filterIndex) {
        notSupported(__func__);
    }
    /// Those of the last operation; false without any, or when they have been told.
    virtual bool commandBatchIdRangeMin(std::uint32_t* minimum, std::uint32_t* maximum) {
        // minimum and maximum are not written here; callers must go by the result before they read
        // them.
        return notSupported(__func__);
    }
    // A const method, and so one reason why notSupported() has to be const as well.
    virtual std::uint32_t commandBatchIdOffset() const { return notSupported(__func__); }

protected:
    // The qualified name calls the encoder's version directly. Without it the call would be
    // dispatched to this very override again and never end.
    platform::Nothing notSupported(const char* method) const override {
        return GantrelTellanCommandEncoder::notSupported(method);
    }
};

/// Does nothing but map sparse textures.
class GantrelTellanResourceStateCommandEncoder : public GantrelTellanCommandEncoder,
                                                 public GantrelTellanSparseMappings {
public:
    using GantrelTellanSparseMappings::updateTextureMapping;
    /// To pages of a heap, from that one on.
    virtual void updateTextureMapping(GantrelTellanTexture* texture, std::uint64_t mode,
                                      const TLQRegion& region, std::uint64_t level,
                                      std::uint64_t slice, _TLQHeap* heap,
                                      std::uint64_t rangeOffset) {
        // This overload alone would hide those of GantrelTellanSparseMappings; the using
        // declaration brings them back, so that a call without a heap still finds its method.
        notSupported(__func__);
    }

    virtual void updateFence(GantrelTellanFence* fence) { notSupported(__func__); }
    virtual void waitForFence(GantrelTellanFence* fence) { notSupported(__func__); }
    virtual void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) {
        notSupported(__func__);
    }

protected:
    // Gives the pure function of the mappings its body; with an unqualified call it would end up
    // in itself.
    platform::Nothing notSupported(const char* method) const override {
        return GantrelTellanCommandEncoder::notSupported(method);
    }
};

#pragma GCC diagnostic pop
