/// The driver's encoder of acceleration structures for the GPU's own traversal. It launches kernels
/// through a compute encoder of its own. Builds, refits and copies wait until the end, so that
/// those that have nothing to do with each other run side by side, unless they use too much for one
/// record; whatever else an application asks for is encoded at once, behind all of them.
#pragma once

#include <optional>

#include "driver/raytracing/builder_stream.h"
#include "driver/raytracing/deferred_batches.h"
#include "platform/gantrel/launching_encoder.h"

class TLQAccelerationStructurePassDescriptor;

class ZarnFenworFamilyRayTracingGPUBuilder final : public GantrelLaunchingStructureEncoder {
public:
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                               TLQAccelerationStructurePassDescriptor* descriptor);
    ~ZarnFenworFamilyRayTracingGPUBuilder() override;
    void endEncoding() override;

    using GantrelLaunchingStructureEncoder::deserializeInstanceAccelerationStructure;
    using GantrelLaunchingStructureEncoder::deserializePrimitiveAccelerationStructure;
    using GantrelLaunchingStructureEncoder::refitAccelerationStructure;
    using GantrelLaunchingStructureEncoder::writeCompactedAccelerationStructureSize;

    // ---- Deferred

    void buildAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    GantrelTellanBuffer* scratchBuffer,
                                    std::uint64_t scratchBufferOffset) override;
    void refitAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    Structure* destination, GantrelTellanBuffer* scratchBuffer,
                                    std::uint64_t scratchBufferOffset,
                                    std::uint64_t options) override;
    void copyAccelerationStructure(Structure* source, Structure* destination) override;
    void copyAndCompactAccelerationStructure(Structure* source, Structure* destination) override;
    void writeCompactedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t offset,
                                                 std::uint64_t sizeDataType) override;

    // ---- At once

    void writeSerializedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                  std::uint64_t sizeBufferOffset) override;
    void writeDeserializedAccelerationStructureSize(GantrelTellanBuffer* serialized,
                                                    std::uint64_t serializedOffset,
                                                    GantrelTellanBuffer* buffer,
                                                    std::uint64_t sizeBufferOffset) override;
    void serializePrimitiveAccelerationStructure(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t serializedBufferOffset) override;
    void serializeInstanceAccelerationStructure(Structure* structure,
                                                Structures primitiveAccelerationStructures,
                                                GantrelTellanBuffer* buffer,
                                                std::uint64_t serializedBufferOffset) override;
    void deserializePrimitiveAccelerationStructure(Structure* structure,
                                                   GantrelTellanBuffer* buffer,
                                                   std::uint64_t serializedBufferOffset) override;
    void deserializeInstanceAccelerationStructure(Structure* structure,
                                                  Structures primitiveAccelerationStructures,
                                                  GantrelTellanBuffer* buffer,
                                                  std::uint64_t serializedBufferOffset) override;
    void writeAccelerationStructureSerializationData(Structure* structure,
                                                     GantrelTellanBuffer* buffer,
                                                     std::uint64_t offset) override;
    void writeAccelerationStructureTraversalDepth(Structure* structure, GantrelTellanBuffer* buffer,
                                                  std::uint64_t offset) override;

    bool writeGenericBVHStructureSizesOfAccelerationStructure(Structure* structure,
                                                              TLQGenericBVHSizes* into) override;
    bool writeGenericBVHStructureOfAccelerationStructure(Structure* structure,
                                                         TLQGenericBVHBuffers* into) override;

private:
    /// Encodes what waits; nothing follows. Also when the command buffer ends its encoder.
    void finish();
    void flush();
    void encodeBatch(Zarn::DeferredBatch& batch);
    /// Between two batches everything waits for everything.
    void encodeBoundary();
    /// What a command is sure to touch of a buffer.
    struct Bytes {
        GantrelTellanBuffer* buffer;
        std::uint64_t offset = 0, size = 0;
    };
    /// False when one of them is missing or ends before.
    bool use(const Bytes& read, const Bytes& written, const char* method);
    /// For a command that does not wait.
    bool useNow(const Bytes& read, const Bytes& written, const char* method) {
        if (_commandBuffer) flush();
        return use(read, written, method);
    }
    void addCopy(Structure* source, Structure* destination, bool compacts, const char* method);
    void serialize(Structure* structure, const Structures* children, GantrelTellanBuffer* buffer,
                   std::uint64_t offset, const char* method);
    void deserialize(Structure* structure, const Structures* children, GantrelTellanBuffer* buffer,
                     std::uint64_t offset, const char* method);

    Ref<ZarnFenworFamilyComputeContext> _encoder;
    std::optional<Zarn::BuilderStream> _stream;
    Zarn::DeferredBatches _batches;
    std::uint32_t _substreams = 0, _progress = 0;
};

namespace Zarn {

void addAccelerationStructureEncoder(EncoderFactories& factories);

}  // namespace Zarn
