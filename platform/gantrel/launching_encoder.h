/// What encoders of acceleration structures have in common that launch programs through a compute
/// encoder of their own: the short forms of their calls, and everything that is a matter of the
/// compute encoder.
#pragma once

#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/compute_encoder.h"

// Splits the work of a structure encoder in two: short forms of its calls are completed with
// defaults and go to the full overloads of the same name, and calls about resources, fences,
// barriers and counters go to a compute encoder held in `_launcher`. Those forwarded calls first
// pass through `takes`, which wants both encoders open, and are dropped otherwise. The short forms
// do not ask it and leave such checks to the full ones. A derived class has to set `_launcher`
// before any other use.
class GantrelLaunchingStructureEncoder : public _TLQAccelerationStructureCommandEncoder {
public:
    /// Tools see its work under the name of the encoder that launches it.
    std::uint64_t globalTraceObjectID() const override { return _launcher->globalTraceObjectID(); }

    // ---- Short forms. Descriptors tell nothing new of what is loaded.

    using _TLQAccelerationStructureCommandEncoder::deserializeInstanceAccelerationStructure;
    using _TLQAccelerationStructureCommandEncoder::deserializePrimitiveAccelerationStructure;
    using _TLQAccelerationStructureCommandEncoder::refitAccelerationStructure;
    using _TLQAccelerationStructureCommandEncoder::writeCompactedAccelerationStructureSize;

    // Only the number of arguments tells this from the full form that it calls. The `using` lines
    // above are needed for that: without them this declaration would hide the overloads of the
    // base, and the call would not compile.
    void refitAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    Structure* destination, GantrelTellanBuffer* scratchBuffer,
                                    std::uint64_t scratchBufferOffset) final {
        // All 64 bits set, so no option is left out of the refit. A caller that wants fewer uses
        // the full form.
        constexpr std::uint64_t everything = ~0ull;
        refitAccelerationStructure(structure, descriptor, destination, scratchBuffer,
                                   scratchBufferOffset, everything);
    }
    void writeCompactedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t offset) final {
        // The short form fixes the type in which the size is written. For another type, callers
        // use the form that takes one.
        writeCompactedAccelerationStructureSize(structure, buffer, offset, TLQDataTypeUInt);
    }
    void deserializePrimitiveAccelerationStructure(Structure* structure,
                                                   GantrelTellanBuffer* buffer,
                                                   std::uint64_t serializedBufferOffset,
                                                   TLQAccelerationStructureDescriptor*) final {
        // The descriptor is dropped without a look, so it may be null.
        deserializePrimitiveAccelerationStructure(structure, buffer, serializedBufferOffset);
    }
    void deserializeInstanceAccelerationStructure(Structure* structure,
                                                  Structures primitiveAccelerationStructures,
                                                  GantrelTellanBuffer* buffer,
                                                  std::uint64_t serializedBufferOffset,
                                                  TLQAccelerationStructureDescriptor*) final {
        deserializeInstanceAccelerationStructure(structure, primitiveAccelerationStructures, buffer,
                                                 serializedBufferOffset);
    }

    // ---- Of the compute encoder

    void useResource(GantrelTellanResource* resource, std::uint64_t usage) final {
        // When `takes` is false the call ends here and the compute encoder does not hear of it.
        if (takes()) _launcher->useResource(resource, usage);
    }
    void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                      std::uint64_t usage) final {
        if (takes()) _launcher->useResources(resources, count, usage);
    }
    void useHeap(_TLQHeap* heap) final {
        if (takes()) _launcher->useHeap(heap);
    }
    void useHeaps(_TLQHeap* const* heaps, std::uint64_t count) final {
        if (takes()) _launcher->useHeaps(heaps, count);
    }
    void updateFence(GantrelTellanFence* fence) final {
        if (takes()) _launcher->updateFence(fence);
    }
    void waitForFence(GantrelTellanFence* fence) final {
        if (takes()) _launcher->waitForFence(fence);
    }
    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) final {
        if (takes()) _launcher->barrierAfterQueueStages(after, before);
    }
    void sampleCountersInBuffer(TLQCounterSampleBuffer* buffer, std::uint64_t sampleIndex,
                                bool barrier) final {
        if (takes()) _launcher->sampleCountersInBuffer(buffer, sampleIndex, barrier);
    }

protected:
    /// Also false when the command buffer has ended the compute encoder.
    bool takes(const char* method = __builtin_FUNCTION()) const {
        // The default argument is evaluated where `takes` is called, so `method` is the name of
        // the public method, such as `useHeap`, and both encoders are asked under that name. Call
        // it directly from there: from a helper it would carry the helper's name. Its own state is
        // tested first, and a closed encoder does not touch `_launcher`.
        return isOpen(method) && _launcher->isOpen(method);
    }

    // Nothing in this class assigns it, and it is used without a test for null, in
    // `globalTraceObjectID` even without asking `takes`.
    Ref<GantrelTellanComputeCommandEncoder> _launcher;
};
