/// What command buffers know of encoders: how they are made, and how one that the application has
/// ended goes on. The classes of encoders derive from those here and stay unknown to the command
/// buffers; the device's table says who makes them.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/tellan/tlq_descriptors.h"

class GantrelTellan4CommandBuffer;
class GantrelTellanFence;
class GantrelTellanHeap;
class TLQAccelerationStructurePassDescriptor;
class TLQCounterHeap;
class TLQRenderPassDescriptor;
class ZarnFenworFamilyCommandBuffer;
class ZarnFenworFamilyCommandBuffer_tlqnext;
class _TLQAccelerationStructureCommandEncoder;
struct TLQ4TextureMappingCopy;
struct TLQ4TextureMappingOperation;

namespace Zarn {

class ThreadedRenderPass;

/// Tools find out where programs spend their time: the encoder lists its programs in the buffer.
struct ProgramSampling {
    GantrelTellanBuffer* programInfoBuffer = nullptr;
    std::uint64_t capacity = 0;
};

// --- Classic API -------------------------------------------------------------------------------

/// When the application ends it, the record may stay open. The command buffer remembers the encoder
/// and either opens it again for the next request of its kind or ends it in earnest.
class ContinuedEncoder {
public:
    virtual void deferredEndEncoding() = 0;
    /// False when later work must not join: a fence was updated, or there are substreams.
    virtual bool canContinue() const = 0;

    /// Of the whole record. The command buffer adds what a joining request asks for.
    TLQSampleBufferAttachment samples;

protected:
    ~ContinuedEncoder() = default;
};

class BlitEncoder : public GantrelTellanBlitCommandEncoder, public ContinuedEncoder {
public:
    virtual void reInitWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer) = 0;
};

namespace Fenwo {

struct EncoderComputeServiceConfigA {
    std::uint64_t dispatchType = TLQDispatchTypeSerial;
    TLQComputePassDescriptor* passDescriptor = nullptr;
    std::uint32_t substreamCount = 0;
    bool allowCoalescing = true;
    /// Only for encoders with program sampling; others leave these two alone.
    bool captureProgramAddressTable = false;
    bool cloneIntersectionFunctionTablesPerDispatch = false;
};

}  // namespace Fenwo

class ComputeEncoder : public GantrelTellanComputeCommandEncoder, public ContinuedEncoder {
public:
    virtual bool samplesPrograms() const = 0;
    /// After concurrent dispatches, a barrier stands before what follows. The encoder keeps the
    /// dispatch type and the kinds of work of what came before, to find out at its end whether the
    /// barrier was needed. `sampling` is there when this encoder samples.
    virtual void reInitWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                                         const Fenwo::EncoderComputeServiceConfigA& config,
                                         const ProgramSampling* sampling) = 0;
};

/// Never opened again. Its end compares the attachments with those of the next pass.
class RenderEncoder : public GantrelTellanRenderCommandEncoder {
public:
    virtual void deferredEndEncoding(TLQRenderPassDescriptor* next) = 0;
};

struct RenderEncoderRequest {
    TLQRenderPassDescriptor* descriptor;
    /// For an encoder of a parallel one: which of them it is, and what they share.
    std::uint64_t subEncoderIndex = 0;
    std::shared_ptr<ThreadedRenderPass> pass = nullptr;
};

// --- Version 4 ---------------------------------------------------------------------------------

/// What an ended render encoder leaves of a pass that others began or go on with: its context, its
/// framebuffer and the memory that it wrote into.
class MergeableRender {
public:
    virtual ~MergeableRender() = default;

    bool suspends = true;  ///< a later encoder goes on with it

    /// Bytes of its command buffer's kernel commands that come before it.
    std::size_t place = 0;
};

using RenderEncoderNext = GantrelTellan4RenderCommandEncoder;

class ComputeEncoderNext : public GantrelTellan4ComputeCommandEncoder {
public:
    virtual void encodeSyncCompute(std::uint32_t backFacingAfter, std::uint32_t backFacingBefore,
                                   std::uint32_t frontFacingAfter,
                                   std::uint32_t frontFacingBefore) = 0;

    /// `offset` and `size` in bytes of the heap. The buffer becomes resident, when there is one.
    virtual void internalResolveCounterHeap(TLQCounterHeap* heap, std::uint64_t offset,
                                            std::uint64_t size, std::uint64_t address,
                                            GantrelTellanBuffer* buffer) = 0;
    /// The time at which everything before it in the command buffer is done.
    virtual void writeCommandBufferTimestamp(TLQCounterHeap* heap, std::uint32_t index) = 0;
};

/// Maps sparse textures on the GPU, on behalf of a queue.
class SparseMappingEncoder : public GantrelTellan4ComputeCommandEncoder {
public:
    virtual void updateTextureMappings(GantrelTellanTexture* texture, GantrelTellanHeap* heap,
                                       const TLQ4TextureMappingOperation* operations,
                                       std::uint64_t count) = 0;
    virtual void copyTextureMappingsFromTexture(GantrelTellanTexture* source,
                                                GantrelTellanTexture* destination,
                                                const TLQ4TextureMappingCopy* operations,
                                                std::uint64_t count) = 0;
    /// Closes the open record. Fences that wait for one get an empty one.
    virtual void commitRecord() = 0;
    /// Releases everything but the object.
    virtual void destroyImpl() = 0;
};

// --- Who makes them ----------------------------------------------------------------------------

/// Each makes an encoder and opens it, or answers none. Where no function stands, the request is
/// "not supported". `sampling` is null for ordinary encoders.
struct EncoderFactories {
    using Classic = ZarnFenworFamilyCommandBuffer&;
    using Next = ZarnFenworFamilyCommandBuffer_tlqnext&;

    Ref<BlitEncoder> (*blit)(Classic, TLQBlitPassDescriptor*) = nullptr;
    Ref<GantrelTellanResourceStateCommandEncoder> (*resourceState)(
        Classic, TLQResourceStatePassDescriptor*) = nullptr;
    Ref<ComputeEncoder> (*compute)(Classic, const Fenwo::EncoderComputeServiceConfigA&,
                                   const ProgramSampling*) = nullptr;
    Ref<RenderEncoder> (*render)(Classic, const RenderEncoderRequest&,
                                 const ProgramSampling*) = nullptr;
    Ref<GantrelTellanParallelRenderCommandEncoder> (*parallelRender)(
        Classic, TLQRenderPassDescriptor*) = nullptr;
    Ref<_TLQAccelerationStructureCommandEncoder> (*accelerationStructure)(
        Classic, TLQAccelerationStructurePassDescriptor*) = nullptr;

    Ref<RenderEncoderNext> (*renderNext)(Next, TLQRenderPassDescriptor*, std::uint64_t options,
                                         bool samplesPrograms) = nullptr;
    Ref<ComputeEncoderNext> (*computeNext)(Next, bool samplesPrograms) = nullptr;
    Ref<SparseMappingEncoder> (*sparseMappingNext)(Next) = nullptr;
    Ref<GantrelTellan4MachineLearningCommandEncoder> (*machineLearningNext)(Next) = nullptr;

    /// Joins the render passes that go on from one encoder to the next, and removes the command
    /// buffers that became empty. Or it leaves all as they are and answers what is wrong.
    const char* (*mergeRenderEncoders)(std::vector<GantrelTellan4CommandBuffer*>& buffers) =
        nullptr;
};

}  // namespace Zarn
