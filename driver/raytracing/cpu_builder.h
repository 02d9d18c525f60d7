/// Copies, compacts and serializes trees for the GPU's own traversal at once, on the CPU, where an
/// encoder would have the GPU do it. The caller keeps the GPU away from their memory. The driver
/// has no use for it itself: it is for tools, and only tests make one here.
#pragma once

#include <cstdint>

#include "platform/gantrel/acceleration_structure.h"

// Can stand where an encoder is expected, but its work is done when a method returns, not after
// endEncoding(). Its overrides come in three groups: those that work on mapped memory at once,
// those that do nothing, and those that throw. It has no members of its own, so no call depends on
// an earlier one.
class ZarnFenworFamilyRayTracingCPUBuilder final : public _TLQAccelerationStructureCommandEncoder {
public:
    static TLQAccelerationStructureSizes calcAllocSizesFromDescriptor(
        const TLQAccelerationStructureDescriptor*) {
        // The descriptor is not read, so the answer is the same for each one, even for null. That
        // fits buildAccelerationStructure(), which builds nothing.
        return {0, 16, 16};
    }

    // ---- What it does. The buffers are mapped. Without room nothing is written.

    void writeCompactedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t offset) override;
    // The destination needs room for the size that writeCompactedAccelerationStructureSize()
    // reports, and for at least a header. It keeps its own unique identifier. Both structures may
    // share a buffer.
    void copyAndCompactAccelerationStructure(Structure* source, Structure* destination) override;
    // Counts the header in front of the tree too, so the result is the room that
    // serializePrimitiveAccelerationStructure() needs. It is written as 64 bits.
    void writeSerializedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                  std::uint64_t sizeBufferOffset) override;
    // Takes the size from the header at serializedOffset, as it was stored when the tree was
    // serialized.
    void writeDeserializedAccelerationStructureSize(GantrelTellanBuffer* serialized,
                                                    std::uint64_t serializedOffset,
                                                    GantrelTellanBuffer* buffer,
                                                    std::uint64_t sizeBufferOffset) override;
    // Puts a header and the tree directly behind it into the buffer. The way back is not offered
    // here: the methods that deserialize throw.
    void serializePrimitiveAccelerationStructure(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t serializedBufferOffset) override;

    // ---- What makes no difference here: nothing is encoded, and a structure keeps its tree

    void endEncoding() override {}
    // Leaves the structure and the scratch buffer as they are. The other methods need a tree that
    // something else has put there.
    void buildAccelerationStructure(Structure*, TLQAccelerationStructureDescriptor*,
                                    GantrelTellanBuffer*, std::uint64_t) override {}
    // Making resources resident matters to the GPU only; the methods above go through the CPU's
    // mapping.
    void useResource(GantrelTellanResource*, std::uint64_t) override {}
    void useResources(GantrelTellanResource* const*, std::uint64_t, std::uint64_t) override {}
    void useHeap(_TLQHeap*) override {}
    void useHeaps(_TLQHeap* const*, std::uint64_t) override {}
    // The fence is not signalled, and waitForFence() returns at once. Ordering against work of the
    // GPU is left to the caller.
    void updateFence(GantrelTellanFence*) override {}
    void waitForFence(GantrelTellanFence*) override {}
    void barrierAfterQueueStages(std::uint64_t, std::uint64_t) override {}
    // No sample is written, so the buffer keeps what it held.
    void sampleCountersInBuffer(TLQCounterSampleBuffer*, std::uint64_t, bool) override {}

    // ---- What it does not have: each throws

    void refitAccelerationStructure(Structure*, TLQAccelerationStructureDescriptor*, Structure*,
                                    GantrelTellanBuffer*, std::uint64_t) override;
    void copyAccelerationStructure(Structure*, Structure*) override;
    // Only this overload with a data type throws. The one with three parameters works and writes
    // 64 bits.
    void writeCompactedAccelerationStructureSize(Structure*, GantrelTellanBuffer*, std::uint64_t,
                                                 std::uint64_t) override;
    void writeDeserializedPrimitiveAccelerationStructureSizes(GantrelTellanBuffer*, std::uint64_t,
                                                              GantrelTellanBuffer*,
                                                              std::uint64_t) override;
    void serializeInstanceAccelerationStructure(Structure*, Structures, GantrelTellanBuffer*,
                                                std::uint64_t) override;
    void serializeAccelerationStructure(Structure*, GantrelTellanBuffer*, std::uint64_t) override;
    void deserializePrimitiveAccelerationStructure(Structure*, GantrelTellanBuffer*,
                                                   std::uint64_t) override;
    void deserializeInstanceAccelerationStructure(Structure*, Structures, GantrelTellanBuffer*,
                                                  std::uint64_t) override;
    void deserializeAccelerationStructure(Structure*, GantrelTellanBuffer*, std::uint64_t) override;
    // Differs from the one above by the list of primitive structures; neither is supported.
    void deserializeAccelerationStructure(Structure*, Structures, GantrelTellanBuffer*,
                                          std::uint64_t) override;
    void writeGeometrySizeOfAccelerationStructure(Structure*, GantrelTellanBuffer*,
                                                  std::uint64_t) override;
    void writeGeometryOfAccelerationStructure(Structure*, GantrelTellanBuffer*,
                                              std::uint64_t) override;
    void writeGenericBVHStructureSizesOfAccelerationStructure(Structure*, GantrelTellanBuffer*,
                                                              std::uint64_t) override;
    // The seven references stand for the seven pairs of buffer and offset that its selector names,
    // from the header to the control points.
    void writeGenericBVHStructureOfAccelerationStructure(
        Structure*, std::span<const TLQDataReference, 7>) override;
};
