/// What the version-4 encoder for compute work says of acceleration structures. The runtime builds
/// them itself, with programs of its own, since the device asks it to; an application that asks the
/// encoder is told "not supported".
#pragma once

#include <vector>

#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanAccelerationStructure;
class TLQAccelerationStructureDescriptor;
class TLQGenericBVHBuffers;
class TLQGenericBVHSizes;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

class GantrelTellan4StructureCommands {
public:
    using Structure = GantrelTellanAccelerationStructure;
    using Structures = std::vector<Structure*>;

    virtual void buildAccelerationStructure(Structure* structure,
                                            TLQAccelerationStructureDescriptor* descriptor,
                                            TLQ4BufferRange scratchBuffer) {
        notSupported(__func__);
    }
    virtual void refitAccelerationStructure(Structure* structure,
                                            TLQAccelerationStructureDescriptor* descriptor,
                                            Structure* destination, TLQ4BufferRange scratchBuffer,
                                            std::uint64_t options = ~0ull) {
        notSupported(__func__);
    }
    virtual void copyAccelerationStructure(Structure* source, Structure* destination) {
        notSupported(__func__);
    }
    virtual void copyAndCompactAccelerationStructure(Structure* source, Structure* destination) {
        notSupported(__func__);
    }
    virtual void writeCompactedAccelerationStructureSize(Structure* structure,
                                                         TLQ4BufferRange buffer) {
        notSupported(__func__);
    }

    // ---- Serialized structures

    virtual void serializePrimitiveAccelerationStructure(Structure* structure,
                                                         TLQ4BufferRange buffer) {
        notSupported(__func__);
    }
    virtual void serializeInstanceAccelerationStructure(
        Structure* structure, const Structures& referencedAccelerationStructures,
        TLQ4BufferRange buffer) {
        notSupported(__func__);
    }
    virtual void deserializePrimitiveAccelerationStructure(Structure* structure,
                                                           TLQ4BufferRange buffer) {
        notSupported(__func__);
    }
    virtual void deserializeInstanceAccelerationStructure(
        Structure* structure, const Structures& referencedAccelerationStructures,
        TLQ4BufferRange buffer) {
        notSupported(__func__);
    }
    virtual void writeSerializedAccelerationStructureSize(Structure* structure,
                                                          TLQ4BufferRange buffer) {
        notSupported(__func__);
    }
    virtual void writeDeserializedAccelerationStructureSize(TLQ4BufferRange serialized,
                                                            TLQ4BufferRange buffer) {
        notSupported(__func__);
    }
    virtual void writeAccelerationStructureSerializationData(Structure* structure,
                                                             TLQ4BufferRange buffer) {
        notSupported(__func__);
    }

    // ---- For tools

    virtual void writeAccelerationStructureTraversalDepth(Structure* structure,
                                                          TLQ4BufferRange buffer) {
        notSupported(__func__);
    }
    virtual void writeGenericBVHStructureSizesOfAccelerationStructure(Structure* structure,
                                                                      TLQ4BufferRange buffer) {
        notSupported(__func__);
    }
    virtual bool writeGenericBVHStructureSizesOfAccelerationStructure(Structure* structure,
                                                                      TLQGenericBVHSizes* into) {
        return notSupported(__func__);
    }
    virtual bool writeGenericBVHStructureOfAccelerationStructure(Structure* structure,
                                                                 TLQGenericBVHBuffers* into) {
        return notSupported(__func__);
    }

protected:
    virtual platform::Nothing notSupported(const char* method) const = 0;
    ~GantrelTellan4StructureCommands() = default;
};

#pragma GCC diagnostic pop
