/// Acceleration structures of version 4, whose encoder for compute work also builds them. The
/// framework does it itself, with a program of its own; the driver only launches that.
#pragma once

#include <vector>

#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellan4CommandBuffer;
class GantrelTellanAccelerationStructure;
class GantrelTellanBuffer;
class TLQAccelerationStructureDescriptor;
class TLQGenericBVHBuffers;
class TLQGenericBVHSizes;
class _TLQComputePipelineState;

class GantrelTellan4StructureCommands {
public:
    using Structure = GantrelTellanAccelerationStructure;
    using Structures = std::vector<Structure*>;

    void buildAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    TLQ4BufferRange scratchBuffer);
    void refitAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    Structure* destination, TLQ4BufferRange scratchBuffer,
                                    std::uint64_t options = ~0ull);
    void copyAccelerationStructure(Structure* source, Structure* destination);
    void copyAndCompactAccelerationStructure(Structure* source, Structure* destination);

    // Sizes have 64 bits, or 32 where there is no more room.

    void writeCompactedAccelerationStructureSize(Structure* structure, TLQ4BufferRange buffer);

    // ---- Serialized structures

    void serializePrimitiveAccelerationStructure(Structure* structure, TLQ4BufferRange buffer);
    void serializeInstanceAccelerationStructure(Structure* structure,
                                                const Structures& referencedAccelerationStructures,
                                                TLQ4BufferRange buffer);
    void deserializePrimitiveAccelerationStructure(Structure* structure, TLQ4BufferRange buffer);
    void deserializeInstanceAccelerationStructure(
        Structure* structure, const Structures& referencedAccelerationStructures,
        TLQ4BufferRange buffer);
    void writeSerializedAccelerationStructureSize(Structure* structure, TLQ4BufferRange buffer);
    void writeDeserializedAccelerationStructureSize(TLQ4BufferRange serialized,
                                                    TLQ4BufferRange buffer);
    void writeAccelerationStructureSerializationData(Structure* structure, TLQ4BufferRange buffer);

    // ---- For tools. This host knows no generic layout for trees.

    void writeAccelerationStructureTraversalDepth(Structure* structure, TLQ4BufferRange buffer);
    void writeGenericBVHStructureSizesOfAccelerationStructure(Structure*, TLQ4BufferRange) {
        notSupported(__func__);
    }
    bool writeGenericBVHStructureSizesOfAccelerationStructure(Structure*, TLQGenericBVHSizes*) {
        return notSupported(__func__);
    }
    bool writeGenericBVHStructureOfAccelerationStructure(Structure*, TLQGenericBVHBuffers*) {
        return notSupported(__func__);
    }

protected:
    ~GantrelTellan4StructureCommands() = default;

    virtual platform::Nothing notSupported(const char* method) const = 0;
    /// None, and a report, after the encoder's end.
    virtual GantrelTellan4CommandBuffer* openCommandBuffer(const char* method) const = 0;
    /// Runs one thread of the program, in the stage for acceleration structures; later work waits.
    /// What the application has set stays. `argument`: of slot 0; its memory becomes resident.
    virtual void launchStructureProgram(_TLQComputePipelineState& program,
                                        GantrelTellanBuffer& argument) = 0;

private:
    class Builder;
};
