/// Acceleration structures as the framework knows them: memory with a tree in it, and what the
/// encoders have in common that build and copy them: the driver's, and the framework's own, see
/// `structure_encoder.h`.
#pragma once

#include <cstdint>
#include <span>

#include "platform/gantrel/command_encoder.h"
#include "platform/gantrel/resource.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_ray_tracing.h"

// Names a tree in GPU memory by the buffer that holds it, and lays out what an encoder can be
// asked to do with such trees: build, refit, copy, compact, serialize, load and take apart for
// tools. A structure has no memory of its own; its size and backing resource come from the buffer.
// The encoder class gives each operation a body that hands its own name to notSupported(), so a
// subclass overrides what it can do and the rest reports itself. Sizes and contents go into
// buffers that the caller supplies, except that two methods for tools fill a struct and answer
// with a bool.
class TLQCounterSampleBuffer;

/// The address behind a reference; 0 for none.
std::uint64_t GantrelDataAddress(const TLQDataReference& data);

// A view of a buffer from an offset on. Several structures may share one buffer, and each holds a
// reference to it, so the memory outlives whichever of them goes first. The virtual getters answer
// for this plain case; a subclass that knows more about its tree can replace them.
class GantrelTellanAccelerationStructure : public GantrelTellanResource {
public:
    /// The buffer from `offset` to its end. Programs know the structure by the index, unless it
    /// is 0.
    bool initWithBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                        std::uint32_t resourceIndex);

    // Borrowed: the structure's own reference keeps the buffer alive, so whoever needs it for
    // longer than the structure has to take a reference of their own. Null as long as no buffer
    // has been set.
    GantrelTellanBuffer* buffer() const { return _buffer.get(); }
    std::uint64_t bufferOffset() const { return _bufferOffset; }
    // The number that setResource() of a version 4 argument table takes for a structure, in place
    // of an address.
    std::uint32_t resourceIndex() const { return _resourceIndex; }
    // What is left of the buffer behind the offset, not the extent of the tree: a buffer of 65536
    // with an offset of 16384 gives 49152. The subtraction is unsigned, so it needs an offset no
    // greater than the length, and it needs the buffer to be set.
    virtual std::uint64_t size() const { return _buffer->length() - _bufferOffset; }
    virtual std::uint64_t accelerationStructureUniqueIdentifier() const { return gpuAddress(); }
    GantrelTellanResource* backingResource() override { return _buffer.get(); }

    /// What the framework itself reads and writes, whatever the storage mode.
    std::span<std::uint8_t> memory() const;

private:
    Ref<GantrelTellanBuffer> _buffer;
    std::uint64_t _bufferOffset = 0;
    // 0 stands for no index, so a structure that has been given none is not mistaken for an entry
    // that programs can look up.
    std::uint32_t _resourceIndex = 0;
};

/// Structures that an instance structure refers to, in the order in which it names them.
using GantrelInstancedStructures = std::span<GantrelTellanAccelerationStructure* const>;

// The parameters of a default body are there for its reader.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

class _TLQAccelerationStructureCommandEncoder : public GantrelTellanCommandEncoder {
public:
    using Structure = GantrelTellanAccelerationStructure;
    using Structures = GantrelInstancedStructures;

    // ---- Builds and copies

    virtual void buildAccelerationStructure(Structure* structure,
                                            TLQAccelerationStructureDescriptor* descriptor,
                                            GantrelTellanBuffer* scratchBuffer,
                                            std::uint64_t scratchBufferOffset) {
        // __func__ is the bare name of the method, here buildAccelerationStructure. It carries no
        // parameter types, so overloads of one name report themselves alike.
        notSupported(__func__);
    }
    // Two overloads share this name. A subclass that declares just one of them hides the other
    // from calls through the subclass type, unless it repeats it or has a using declaration; calls
    // through this base reach both.
    virtual void refitAccelerationStructure(Structure* structure,
                                            TLQAccelerationStructureDescriptor* descriptor,
                                            Structure* destination,
                                            GantrelTellanBuffer* scratchBuffer,
                                            std::uint64_t scratchBufferOffset) {
        notSupported(__func__);
    }
    /// `options`: what has changed, see `TLQAccelerationStructureRefitOptions`.
    virtual void refitAccelerationStructure(Structure* structure,
                                            TLQAccelerationStructureDescriptor* descriptor,
                                            Structure* destination,
                                            GantrelTellanBuffer* scratchBuffer,
                                            std::uint64_t scratchBufferOffset,
                                            std::uint64_t options) {
        // Neither overload falls back on the other here: a subclass that overrides the one without
        // options still gets the report when a caller passes some.
        notSupported(__func__);
    }
    virtual void copyAccelerationStructure(Structure* source, Structure* destination) {
        notSupported(__func__);
    }
    virtual void copyAndCompactAccelerationStructure(Structure* source, Structure* destination) {
        notSupported(__func__);
    }
    // The size goes into a buffer and is not returned, because an encoder records work for later:
    // the number can be read there once the GPU has got that far.
    virtual void writeCompactedAccelerationStructureSize(Structure* structure,
                                                         GantrelTellanBuffer* buffer,
                                                         std::uint64_t offset) {
        notSupported(__func__);
    }
    virtual void writeCompactedAccelerationStructureSize(Structure* structure,
                                                         GantrelTellanBuffer* buffer,
                                                         std::uint64_t offset,
                                                         std::uint64_t sizeDataType) {
        notSupported(__func__);
    }

    // ---- Serialized structures

    virtual void writeSerializedAccelerationStructureSize(Structure* structure,
                                                          GantrelTellanBuffer* buffer,
                                                          std::uint64_t sizeBufferOffset) {
        notSupported(__func__);
    }
    // Takes a buffer and an offset where its counterpart takes a structure: before loading, no
    // structure exists yet, and its size is needed in order to create it.
    virtual void writeDeserializedAccelerationStructureSize(GantrelTellanBuffer* serialized,
                                                            std::uint64_t serializedOffset,
                                                            GantrelTellanBuffer* buffer,
                                                            std::uint64_t sizeBufferOffset) {
        notSupported(__func__);
    }
    virtual void writeDeserializedPrimitiveAccelerationStructureSizes(
        GantrelTellanBuffer* serialized, std::uint64_t serializedOffset,
        GantrelTellanBuffer* buffer, std::uint64_t sizesBufferOffset) {
        notSupported(__func__);
    }
    virtual void serializePrimitiveAccelerationStructure(Structure* structure,
                                                         GantrelTellanBuffer* buffer,
                                                         std::uint64_t serializedBufferOffset) {
        notSupported(__func__);
    }
    // The span only views the caller's array of pointers. An override that needs the list after it
    // returns has to copy it, and keep the structures alive itself.
    virtual void serializeInstanceAccelerationStructure(Structure* structure,
                                                        Structures primitiveAccelerationStructures,
                                                        GantrelTellanBuffer* buffer,
                                                        std::uint64_t serializedBufferOffset) {
        notSupported(__func__);
    }
    virtual void serializeAccelerationStructure(Structure* structure, GantrelTellanBuffer* buffer,
                                                std::uint64_t serializedBufferOffset) {
        notSupported(__func__);
    }
    virtual void deserializePrimitiveAccelerationStructure(Structure* structure,
                                                           GantrelTellanBuffer* buffer,
                                                           std::uint64_t serializedBufferOffset) {
        notSupported(__func__);
    }
    // The position in the list is what ties a reference to a structure: element 0 takes the place
    // of the first structure that the instance structure names, element 2 that of the third. A
    // list in another order yields instances with the wrong geometry.
    virtual void deserializeInstanceAccelerationStructure(
        Structure* structure, Structures primitiveAccelerationStructures,
        GantrelTellanBuffer* buffer, std::uint64_t serializedBufferOffset) {
        notSupported(__func__);
    }
    virtual void deserializeAccelerationStructure(Structure* structure, GantrelTellanBuffer* buffer,
                                                  std::uint64_t serializedBufferOffset) {
        notSupported(__func__);
    }
    virtual void deserializeAccelerationStructure(Structure* structure,
                                                  Structures primitiveAccelerationStructures,
                                                  GantrelTellanBuffer* buffer,
                                                  std::uint64_t serializedBufferOffset) {
        notSupported(__func__);
    }

    virtual void deserializePrimitiveAccelerationStructure(
        Structure* structure, GantrelTellanBuffer* buffer, std::uint64_t serializedBufferOffset,
        TLQAccelerationStructureDescriptor* descriptor) {
        notSupported(__func__);
    }
    virtual void deserializeInstanceAccelerationStructure(
        Structure* structure, Structures primitiveAccelerationStructures,
        GantrelTellanBuffer* buffer, std::uint64_t serializedBufferOffset,
        TLQAccelerationStructureDescriptor* descriptor) {
        notSupported(__func__);
    }
    /// Which devices can load the serialized form.
    virtual void writeAccelerationStructureSerializationData(Structure* structure,
                                                             GantrelTellanBuffer* buffer,
                                                             std::uint64_t offset) {
        notSupported(__func__);
    }
    virtual void writeAccelerationStructureTraversalDepth(Structure* structure,
                                                          GantrelTellanBuffer* buffer,
                                                          std::uint64_t offset) {
        notSupported(__func__);
    }

    // ---- Their contents, for tools

    virtual void writeGeometrySizeOfAccelerationStructure(Structure* structure,
                                                          GantrelTellanBuffer* buffer,
                                                          std::uint64_t sizeBufferOffset) {
        notSupported(__func__);
    }
    virtual void writeGeometryOfAccelerationStructure(Structure* structure,
                                                      GantrelTellanBuffer* buffer,
                                                      std::uint64_t geometryBufferOffset) {
        notSupported(__func__);
    }
    virtual void writeGenericBVHStructureSizesOfAccelerationStructure(
        Structure* structure, GantrelTellanBuffer* buffer, std::uint64_t sizesBufferOffset) {
        notSupported(__func__);
    }
    /// Header, inner nodes, leaf nodes, primitives, geometries, instance transforms, control
    /// points.
    virtual void writeGenericBVHStructureOfAccelerationStructure(
        Structure* structure, std::span<const TLQDataReference, 7> buffers) {
        // The extent of 7 is part of the type: an array of 6 references does not compile, so a
        // part that is not wanted still needs its place. An empty reference has the address 0, see
        // GantrelDataAddress().
        notSupported(__func__);
    }

    /// False when nothing is encoded.
    virtual bool writeGenericBVHStructureSizesOfAccelerationStructure(Structure* structure,
                                                                      TLQGenericBVHSizes* into) {
        // notSupported() returns a value that converts to the result type, which lets bodies with
        // and without a result be written alike. The struct behind into stays untouched here, so
        // look at the result before reading it.
        return notSupported(__func__);
    }
    virtual bool writeGenericBVHStructureOfAccelerationStructure(Structure* structure,
                                                                 TLQGenericBVHBuffers* into) {
        return notSupported(__func__);
    }

    // ---- Residency, order, counters

    virtual void useResource(GantrelTellanResource* resource, std::uint64_t usage) {
        notSupported(__func__);
    }
    virtual void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                              std::uint64_t usage) {
        notSupported(__func__);
    }
    virtual void useHeap(_TLQHeap* heap) { notSupported(__func__); }
    virtual void useHeaps(_TLQHeap* const* heaps, std::uint64_t count) { notSupported(__func__); }
    virtual void updateFence(GantrelTellanFence* fence) { notSupported(__func__); }
    virtual void waitForFence(GantrelTellanFence* fence) { notSupported(__func__); }
    // Both sides are plain integers, so swapped arguments compile: the stages to wait for come
    // first, those that wait come second.
    virtual void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) {
        notSupported(__func__);
    }
    virtual void sampleCountersInBuffer(TLQCounterSampleBuffer* buffer, std::uint64_t sampleIndex,
                                        bool barrier) {
        notSupported(__func__);
    }
};

#pragma GCC diagnostic pop
